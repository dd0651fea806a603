/*
 * Carries what fields of any type have in common: name, place in the tree of containers, watchers,
 * and the path a change takes. A changed value enters at _notifyChanged(), goes out over the
 * field's connections, climbs to the parents and then reaches the field's own observers. The lists
 * of watchers sit in one object made on first use, and flags handed down from the containers tell
 * whether a change has to climb at all. Code that is called on the way may delete the field or its
 * source, so a NotificationScope or Walk is held across such calls and asked before members are
 * touched again.
 */
#include "QvData/FieldBase.h"

#include "FieldWatchers.h"
#include "OwnerExtension.h"
#include "Qv/AllSteps.h"
#include "Qv/FindFromEnds.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/Container.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldListener.h"
#include "QvData/NotificationScope.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "extensions/CallPlugin.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <unordered_set>
#include <utility>

namespace QvData {

namespace {

// Gives the address that a field without a description points at. The string is allocated once and
// not freed, so it outlasts static destruction.
std::string const& emptyDescription()
{
    static auto const& empty = *new std::string;
    return empty;
}

/// Equal descriptions share one text. Texts are never removed: fields point at them. Each tree has its thread, but all
/// trees share the texts.
std::string const& pooledDescription(std::string const& text)
{
    // Neither object is destroyed at exit, so a field that lives until then still points at a
    // valid text.
    static auto& mutex = *new std::mutex;
    static auto& pool = *new std::unordered_set<std::string>(10);
    std::lock_guard const lock(mutex);
    // insert() yields the element that is already there when the text is known. Elements of an
    // unordered_set keep their address when it grows, so the reference stays good after the lock
    // is released.
    return *pool.insert(text).first;
}

/// Calls the listener and logs what it throws: most connections end in their destructor, which must not throw.
auto tellOfEnd(void (FieldListener::*operation)(Qv::QvConnectionBase*), Qv::QvConnectionBase* connection)
{
    return [=](FieldListener& listener) {
        static constexpr QvSim::PluginFault kFault{Qv::LogWarn,
            "FieldListener: fatal error when a connection ended [%s]\n",
            "FieldListener: unhandled exception when a connection ended\n"};
        QvSim::callPlugin(kFault, [&] { (listener.*operation)(connection); });
    };
}

// Lets the getters return a reference even for a field that has no Watchers object.
std::vector<Qv::QvConnectionBase*> const& noConnections()
{
    static auto const& none = *new std::vector<Qv::QvConnectionBase*>;
    return none;
}

/// Takes an entry out of a list that may be walked at this moment: then it leaves a gap.
template <class T>
void removeFrom(std::vector<T*>& list, T* entry, bool walked, bool& hasGaps)
{
    auto const found = Qv::findFromEnds(list.begin(), list.end(), entry);
    if (found == list.end()) {
        return;
    }
    // Walks go by index, so an erase would move later entries forward and one would be skipped. If
    // A leaves [A, B, C] while A is being called, the list becomes [null, B, C] and B is still
    // found at index 1.
    if (walked) {
        *found = nullptr;
        hasGaps = true;
    } else {
        list.erase(found);
    }
}

} // namespace

/// Keeps the lists of connections and listeners in place while their entries are called.
class FieldBase::Walk : public NotificationScope
{
public:
    // The field must already have its Watchers object, which is dereferenced here. Callers test
    // m_watchers first.
    Walk(FieldBase const& field, FieldBase const& source)
        : NotificationScope(&field, &source)
        , m_watchers(*field.m_watchers)
    {
        // A count and not a flag, because a called entry may change the field again and start a
        // second walk inside the first.
        ++m_watchers.walks;
    }

    ~Walk()
    {
        // ownerLives() has to be asked first: if the field was deleted during the walk, m_watchers
        // refers to a destroyed object. Only the outermost walk closes the gaps; an inner one
        // lowers the count from 2 to 1 and leaves the list as it is.
        if (ownerLives() && --m_watchers.walks == 0 && m_watchers.hasGaps) {
            std::erase(m_watchers.outgoingConnections, nullptr);
            std::erase(m_watchers.listeners, nullptr);
            m_watchers.hasGaps = false;
        }
    }

    /// Calls each entry that stood in the list at the start and has not left it since.
    template <class T, class Call>
    void forEach(std::vector<T*> const& list, Call call) const
    {
        // The count is taken once, so entries added during the walk wait for the next one. The
        // list itself is read afresh at each index, since adding may move its storage, and
        // goesOn() is asked before each read because the list ends with the field.
        std::size_t const count = list.size();
        for (std::size_t i = 0; i < count && goesOn(); ++i) {
            if (T* const entry = list[i]) {
                call(*entry);
            }
        }
    }

private:
    Watchers& m_watchers;
};

FieldBase::FieldBase(Types::DataTypeEnum type)
    : FieldBase(Qv::QvID::INVALID, type, nullptr)
{
}

FieldBase::FieldBase(Qv::QvID const& id, Types::DataTypeEnum type, Container* parent)
    : m_id(id)
    , m_dataType(type)
    , m_description(&emptyDescription())
{
    // The derived part of the field is not constructed yet, so appendNewField() can rely on
    // nothing but the base members set above.
    if (parent) {
        parent->appendNewField(this);
    }
}

// The copy belongs to no container, has no watchers and starts with the empty description. It gets
// its own FieldInternal, so later changes to one field's internals do not reach the other.
FieldBase::FieldBase(FieldBase const& other)
    : FieldBase(other.getID(), other.m_dataType, nullptr)
{
    m_physicalDimension = other.m_physicalDimension;
    if (other.m_internal) {
        m_internal = std::make_unique<FieldInternal>(*other.m_internal);
    }
}

FieldBase::~FieldBase()
{
    // Comes before anything is taken apart, so that scopes further up the call stack learn that
    // they must not touch this field again.
    NotificationScope::reportEnd(this);
    // A listener that is told of the end of a connection may remove the field from its parent. Not deletable any more,
    // or the parent would delete it a second time.
    _setDeletable(false);
    FieldBase::_clearObservers();
    // Set before the token is taken out. Otherwise a listener called below could have
    // makeRefCheck() make a new token, whose reference nobody would release.
    m_isDying = true;
    if (RefCheck const* const token = m_refCheck.exchange(nullptr)) {
        token->_getRefCountData()->unref();
    }
    // The connections take themselves off the lists, so that each count is lowered once.
    if (m_watchers) {
        OwnerExtension::destroyConnections(*this);
        m_watchers->incomingConnections.clear();
        m_watchers->outgoingConnections.clear();
    }
    // The parent is left last: getFieldType() and getOwnerExtension() ask it, and
    // countConnectedOutput() needs both while connections are ending.
    if (m_parent) {
        m_parent->removeDyingField(this);
    }
}

// Makes the token at the first demand and returns the same one afterwards. Once the field is dying
// and its token has been taken out, the result is null.
RefCheck* FieldBase::makeRefCheck() const
{
    // Another thread may ask for the token at the same time as the field's own thread.
    static std::mutex& mutex = *new std::mutex;
    std::lock_guard const lock(mutex);
    if (!m_isDying && !m_refCheck) {
        auto* const token = new RefCheck;
        // This reference belongs to the field itself and is given back in the destructor.
        token->ref();
        // Release order makes the finished token visible to a thread that loads the pointer with
        // acquire order and without the mutex.
        m_refCheck.store(token, std::memory_order_release);
    }
    return m_refCheck;
}

// Takes over the value first and the internals second. The result tells of the value alone: it is
// true even when an observer of the new value deleted one of the two fields and the internals were
// therefore left out.
bool FieldBase::initializeFrom(FieldBase const& source)
{
    NotificationScope const scope(this, &source);
    if (!copyValue(source)) {
        return false;
    }
    if (scope.goesOn()) {
        FieldInternal::copyFieldInternals(&source, this, false);
    }
    return true;
}

// The question climbs until a container answers it for itself; a field without a parent has no
// owner.
QvSim::QvExtension* FieldBase::getOwnerExtension() const
{
    return m_parent ? m_parent->getOwnerExtension() : nullptr;
}

std::vector<FieldBase*> const& FieldBase::getChildren() const
{
    static auto const& none = *new std::vector<FieldBase*>;
    return none;
}

// A field in a container takes the container's kind, so a field nested deep inside an output still
// counts as an output.
Types::FieldTypeEnum FieldBase::getFieldType() const
{
    return m_parent ? m_parent->getFieldType() : Types::kField;
}

void FieldBase::setDescription(std::string const& description)
{
    // The texts are compared before the pool is asked, so setting the same description again takes
    // no lock and tells nobody.
    if (*m_description != description && isValid()) {
        m_description = &pooledDescription(description);
        _notifyPropertyChangedToParents(*this);
    }
}

bool FieldBase::isEqual(FieldBase const&) const
{
    // The base knows no value to compare, so the answer is false even for a field compared with
    // itself. Types with a value have to override this.
    return false;
}

void FieldBase::refreshObservers() const {}

bool FieldBase::canConvertTo(FieldBase const& other) const
{
    return CanConvert(*this, other);
}

bool FieldBase::canConvertTo(Types::DataTypeEnum type) const
{
    return CanConvert(*this, type);
}

bool FieldBase::getRawValue(void*) const
{
    return false;
}

bool FieldBase::setRawValue(void const*)
{
    return false;
}

FieldBase const& FieldBase::operator[](Qv::QvID const&) const
{
    // A plain field has no children. The answer is the invalid field instead of an exception, so
    // the caller has to check isValid().
    return getInvalidField();
}

FieldBase& FieldBase::operator[](Qv::QvID const&)
{
    return getInvalidField();
}

// Names and places

std::string FieldBase::getPath() const
{
    std::string path;
    // The outermost field of an extension has an empty path, and appendPathPrefix() leaves its
    // name out of the paths below it.
    if (!m_parent && getOwnerExtension()) {
        return path;
    }
    char const* const name = getID().str();
    // For "b" in "a" in an extension's outermost field, "a" is asked with following = 1 and passes
    // on 1 + 1 + 1 = 3. The outermost field reserves 3, then "a." and "b" are appended, which
    // gives "a.b" without a second allocation.
    if (m_parent) {
        m_parent->appendPathPrefix(path, std::strlen(name));
    }
    path.append(name);
    return path;
}

/// Appends the names down to this field, each followed by ".". `following` is the length of what comes behind them:
/// the outermost field reserves the whole text.
void FieldBase::appendPathPrefix(std::string& path, std::size_t following) const
{
    if (!m_parent && getOwnerExtension()) {
        path.reserve(following);
        return;
    }
    char const* const name = getID().str();
    std::size_t const length = std::strlen(name);
    if (m_parent) {
        m_parent->appendPathPrefix(path, length + 1 + following);
    } else {
        path.reserve(length + 1 + following);
    }
    // Appended after the call to the parent has returned, so outer names stand before inner ones.
    path.append(name, length).push_back('.');
}

// Renames a deletable field; others refuse. Setting the name it already has succeeds without
// telling anybody.
bool FieldBase::setID(Qv::QvID const& id)
{
    if (!isDeletable()) {
        return false;
    }
    if (!(m_id == id)) {
        // The new name is in place before the parent hears of it. The former one is handed over
        // too, so that the parent can still find what it keeps under that name.
        Qv::QvID const formerName = std::exchange(m_id, id);
        if (m_parent) {
            m_parent->onChildRenamed(*this, formerName);
        }
        _notifyPathChanged();
    }
    return true;
}

// Moves the field to another container, or out of any when `parent` is null. True means that the
// field has left its old place, or was already in the wanted one.
bool FieldBase::setParent(Container* parent)
{
    if (!isDeletable()) {
        return false;
    }
    if (parent == m_parent) {
        return true;
    }
    // A field must not end up below itself: the tree would close into a ring, and loops that
    // follow m_parent upwards would not end.
    if (parent && parent->_isSelfOrBelow(*this)) {
        return false;
    }
    // Observers of the removal may delete this field or the new parent, so the scope watches both.
    // Without a new parent the field stands in for it.
    NotificationScope const scope(this, parent ? static_cast<FieldBase*>(parent) : this);
    Qv::AllSteps steps;
    bool hasLeft = false;
    if (!steps.run([&] { hasLeft = leaveParentFor(parent); })) {
        // An observer threw after the field had left its old parent. Add it to the new one all the same: without a
        // parent nothing would delete it.
        hasLeft = scope.goesOn() && !m_parent && !(parent && parent->_isSelfOrBelow(*this));
    }
    // This may throw as well: an application that queues nothing has observers called at once.
    if (hasLeft && parent) {
        steps.run([&] { parent->_addField(this); });
    }
    // Asks for this field alone, since the new parent is not needed any more and may be gone.
    if (hasLeft && scope.ownerLives()) {
        steps.run([&] { _notifyPathChanged(); });
    }
    // Comes last, so that a failure noted in one step does not keep the later steps from running.
    steps.finish();
    return hasLeft;
}

// Takes the field out of its parent and tells whether it may now be added to `next`.
bool FieldBase::leaveParentFor(Container* next)
{
    if (!m_parent) {
        return true;
    }
    NotificationScope const scope(this, next ? static_cast<FieldBase*>(next) : this);
    m_parent->_removeField(this);
    // Observers have run meanwhile. They may have deleted either field, put this one into some
    // other container, or moved `next` below it, so each condition is checked again.
    return scope.goesOn() && !m_parent && !(next && next->_isSelfOrBelow(*this));
}

void FieldBase::updateElementNames() const
{
    // An element that is read from a file has no parent at first.
    if (m_parent) {
        // The cast is unchecked: this may be called only on fields whose parent is a field array.
        static_cast<FieldArrayBase const*>(m_parent)->updateNames();
    }
}

// A new name or parent changes the path of this field and of everything below it, so both
// directions are told. An observer further up may delete the field, hence the question before
// going down.
void FieldBase::_notifyPathChanged() const
{
    NotificationScope const scope(this);
    // Connections and links follow the field also when somebody before them throws.
    WholeWork work;
    _notifyPropertyChangedToParents(*this);
    if (scope.goesOn()) {
        _notifyPropertyChangedToChildren(*this);
    }
    work.finish();
}

// Climbs from this field to the outermost one, so the cost is the depth and not the size of the
// tree. The field itself counts as well.
bool FieldBase::_isSelfOrBelow(FieldBase const& field) const
{
    for (FieldBase const* ancestor = this; ancestor; ancestor = ancestor->m_parent) {
        if (ancestor == &field) {
            return true;
        }
    }
    return false;
}

// Gives this field the same origin number as the other, where 0 means none yet. If neither has one
// and sLast is 4, both get 5; a later copy of the copy gets 5 too.
void FieldBase::_takeOriginOf(FieldBase const& other)
{
    static constinit std::atomic<std::uint32_t> sLast{0};
    std::uint32_t origin = other._getOrigin();
    if (origin == 0) {
        // When the exchange fails, `origin` receives the number the other thread stored, and the
        // one drawn here stays unused.
        std::uint32_t const next = ++sLast;
        // Another thread may have given the other field an origin meanwhile, which stays.
        origin = other.m_origin.compare_exchange_strong(origin, next, std::memory_order_relaxed) ? next : origin;
    }
    m_origin.store(origin, std::memory_order_relaxed);
}

void FieldBase::setPhysicalDimension(Qv::QvPhysicalDimension::ePhysicalDimension dimension)
{
    if (m_physicalDimension != dimension && isValid()) {
        m_physicalDimension = dimension;
        _notifyPropertyChangedToParents(*this);
    }
}

void FieldBase::_cloneFrom(FieldBase const& other)
{
    _setDeletable(true);
    _takeOriginOf(other);
    m_physicalDimension = other.m_physicalDimension;
    // Sharing the pointer is enough, because a description is either the static empty text or a
    // pooled one that is not removed. It stays valid after the other field is gone.
    m_description = other.m_description;
    if (other.m_internal) {
        m_internal = std::make_unique<FieldInternal>(*other.m_internal);
    }
    // Children that are copied in their order have the same numbers already, which spares a search of the container.
    if (m_internalIdentifier == other.m_internalIdentifier) {
        return;
    }
    // A container has to make the change itself, since it looks its children up by this number.
    if (m_parent) {
        m_parent->changeInternalIdentifier(*this, other.m_internalIdentifier);
    } else {
        m_internalIdentifier = other.m_internalIdentifier;
    }
}

// Observers and notifications

FieldBase::Watchers& FieldBase::watchers() const
{
    // Made on first demand, so a field that nobody watches pays for one null pointer. Const
    // methods call this too, because being watched does not change a field's value.
    if (!m_watchers) {
        m_watchers = std::make_unique<Watchers>();
    }
    return *m_watchers;
}

bool FieldBase::hasObservers() const
{
    return m_watchers && m_watchers->observers && m_watchers->observers->hasRegistrations();
}

bool FieldBase::hasConnectedObservers() const
{
    return m_watchers && m_watchers->observers && !m_watchers->observers->empty();
}

DelegateConnection FieldBase::addObserver(std::function<void(FieldBase const&)> observer) const
{
    if (!isValid()) {
        return {};
    }
    // Tells the children that a change of theirs has to climb to this field; without the flag
    // _notifyChanged() would stop at them.
    for (FieldBase* const child : getChildren()) {
        child->_setParentHasObservers(true);
    }
    // Checked before the observer is added, so that only the first one raises the owner's count.
    // onLastObserverRemoved() lowers it again.
    if (!hasConnectedObservers() && getFieldType() == Types::kOutput) {
        if (QvSim::QvExtension* const owner = getOwnerExtension()) {
            OwnerExtension::countObservedOutputs(*owner, 1);
        }
    }
    auto& observers = watchers().observers;
    if (!observers) {
        observers = std::make_unique<Observers>();
        observers->setOnEmpty([this] { onLastObserverRemoved(); });
    }
    return observers->add(std::move(observer));
}

void FieldBase::onLastObserverRemoved() const
{
    if (getFieldType() == Types::kOutput) {
        if (QvSim::QvExtension* const owner = getOwnerExtension()) {
            OwnerExtension::countObservedOutputs(*owner, -1);
        }
    }
    for (FieldBase* const child : getChildren()) {
        // The children stay marked when an observer further up remains, which this field knows
        // from its own flag.
        child->_setParentHasObservers(hasAny(kParentHasObservers));
    }
}

DelegateConnection FieldBase::addPropertyObserver(std::function<void(FieldBase const&)> observer) const
{
    if (isValid()) {
        // This class sets the mark and does not take it back. It lets hasNameObservers() answer
        // quickly for fields that had no such observer.
        m_hadNameObservers = true;
    }
    if (m_parent) {
        m_parent->setHasNameObserversBelow();
    }
    // Both kinds of observer share one list. One added directly by _addPlaceObserver() is called
    // as well but does not set the mark for names.
    return _addPlaceObserver(std::move(observer));
}

void FieldBase::setHasNameObserversBelow() const
{
    // An ancestor that already has the mark ends the climb, since the call that marked it went on
    // upwards from there.
    for (FieldBase const* field = this; field && !field->m_hadNameObserversBelow; field = field->m_parent) {
        field->m_hadNameObserversBelow = true;
    }
}

// Tells whether a change of names here or below may matter to anybody: to an observer further
// down, or to one on this field or an ancestor. The answer may stay true after the last observer
// below has gone.
bool FieldBase::_tellsOfNamesBelow() const
{
    if (m_hadNameObserversBelow) {
        return true;
    }
    FieldBase const* field = this;
    while (field && !field->hasNameObservers()) {
        field = field->m_parent;
    }
    return field != nullptr;
}

bool FieldBase::hasNameObservers() const
{
    return m_hadNameObservers && m_watchers && m_watchers->propertyObservers &&
           !m_watchers->propertyObservers->callsNobody();
}

DelegateConnection FieldBase::_addPlaceObserver(std::function<void(FieldBase const&)> observer) const
{
    if (!isValid()) {
        return {};
    }
    auto& observers = watchers().propertyObservers;
    if (!observers) {
        observers = std::make_unique<Observers>();
    }
    return observers->add(std::move(observer));
}

void FieldBase::_clearObservers()
{
    if (m_watchers) {
        m_watchers->observers = nullptr;
        m_watchers->propertyObservers = nullptr;
    }
}

void FieldBase::_notifyChanged(FieldBase const& source) const
{
    // The usual case of a field nobody watches ends here, after one pointer and a few flags.
    if (!m_watchers && !hasAny(kParentHasObservers | kParentHasConnections | kExtensionIsAccumulating)) {
        return;
    }
    // Inside a larger piece of work the outer WholeWork already sees to it that the rest is told,
    // so no second one is made.
    if (WholeWork::isUnderWay()) {
        tellOfChange(source);
        return;
    }
    // Other processes, and all that is connected, hear of the value also when somebody before them throws.
    WholeWork work;
    tellOfChange(source);
    work.finish();
}

/// Inlined into both branches: every change of a watched value comes through here.
[[gnu::always_inline]] inline void FieldBase::tellOfChange(FieldBase const& source) const
{
    // Connections come first and do not depend on whether the owner is active. If x in container p
    // changes, x's connections go first, then p's connections, p's parents and p's observers, and
    // x's own observers last. Each of them receives x as the source.
    if (m_watchers && !m_watchers->outgoingConnections.empty()) {
        Walk const walk(*this, source);
        walk.forEach(m_watchers->outgoingConnections, [&](auto& connection) { connection.transferValue(&source); });
        if (!walk.goesOn()) {
            return;
        }
    }
    if (hasAny(kApplicationModeIsEditing | kOwnerIsActive | kAlwaysCallObservers)) {
        if (hasAny(kParentHasObservers | kParentHasConnections)) {
            NotificationScope const scope(this, &source);
            // Relies on the two flags being set only while the field has a parent, as there is no
            // test for null here.
            m_parent->_notifyChanged(source);
            if (!scope.goesOn()) {
                return;
            }
        }
        if (m_watchers && m_watchers->observers) {
            (*m_watchers->observers)(source);
        }
    } else if (hasAny(kParentHasConnections | kExtensionIsAccumulating) && m_parent) {
        // The extension is inactive: its observers are not called. Parents still pass the value to their connections,
        // and an ignored extension notes the change for later.
        m_parent->_notifyChanged(source);
    }
}

// Answers, without calling anybody, whether tellOfChange() would find somebody to tell. Its
// conditions follow the branches there, so a change to one of the two needs the same change in the
// other.
bool FieldBase::hasWatchers() const
{
    if (hasAny(kParentHasConnections) || _hasOutgoingConnections()) {
        return true;
    }
    if (hasAny(kApplicationModeIsEditing | kOwnerIsActive | kAlwaysCallObservers)) {
        return hasAny(kParentHasObservers) || hasConnectedObservers();
    }
    return hasAny(kExtensionIsAccumulating);
}

// Calls the field's own observers before the parents', the reverse of _notifyChanged(). An
// observer here may delete the field, after which m_parent must not be read.
void FieldBase::_notifyPropertyChangedToParents(FieldBase const& source) const
{
    NotificationScope const scope(this, &source);
    WholeWork work;
    if (m_watchers && m_watchers->propertyObservers) {
        (*m_watchers->propertyObservers)(source);
    }
    if (scope.goesOn() && m_parent) {
        m_parent->_notifyPropertyChangedToParents(source);
    }
    work.finish();
}

void FieldBase::_notifyPropertyChangedToChildren(FieldBase const& source) const
{
    auto const& children = getChildren();
    if (children.empty()) {
        return;
    }
    NotificationScope const scope(this, &source);
    // Observers may add and remove children.
    for (std::size_t i = 0; scope.goesOn() && i < children.size(); ++i) {
        FieldBase const& child = *children[i];
        // Nothing is called on such a child itself, so it needs no scope of its own and the
        // descent goes straight on.
        if (!child.m_watchers || !child.m_watchers->propertyObservers) {
            child._notifyPropertyChangedToChildren(source);
            continue;
        }
        // An observer may delete this child while its parent lives on. Then only what was below
        // the child is skipped, and the loop continues with the next one.
        NotificationScope const childScope(&child, &source);
        (*child.m_watchers->propertyObservers)(source);
        if (childScope.goesOn()) {
            child._notifyPropertyChangedToChildren(source);
        }
    }
}

// Listeners and connections

void FieldBase::registerListener(FieldListener* listener)
{
    if (!isValid()) {
        return;
    }
    auto& listeners = watchers().listeners;
    // A listener that registers twice is kept once, so one unregisterListener() is enough to
    // remove it.
    if (std::find(listeners.begin(), listeners.end(), listener) == listeners.end()) {
        listeners.push_back(listener);
    }
}

void FieldBase::unregisterListener(FieldListener* listener)
{
    if (m_watchers) {
        removeFrom(m_watchers->listeners, listener, m_watchers->walks > 0, m_watchers->hasGaps);
    }
}

std::vector<Qv::QvConnectionBase*> const& FieldBase::_getIncomingConnections() const
{
    return m_watchers ? m_watchers->incomingConnections : noConnections();
}

std::vector<Qv::QvConnectionBase*> const& FieldBase::_getOutgoingConnections() const
{
    return m_watchers ? m_watchers->outgoingConnections : noConnections();
}

bool FieldBase::_hasOutgoingConnections() const
{
    if (!m_watchers || m_watchers->outgoingConnections.empty()) {
        return false;
    }
    auto const& connections = m_watchers->outgoingConnections;
    // After removals during a walk the list may hold nothing but nulls, for example [null, null],
    // and must then count as empty. hasGaps covers the listeners too, so the search may also run
    // when this list has no gap.
    return !m_watchers->hasGaps || std::any_of(connections.begin(), connections.end(),
                                       [](auto const* connection) { return connection != nullptr; });
}

void FieldBase::countConnectedOutput(int change) const
{
    if (getFieldType() == Types::kOutput) {
        if (QvSim::QvExtension* const owner = getOwnerExtension()) {
            OwnerExtension::countConnectedOutputs(*owner, change);
        }
    }
}

// Adds to the totals passed in instead of setting them, so the caller chooses the start values.
// Each output counts at most once in each total, however many connections or observers it has.
void FieldBase::countWatchedOutputs(int& connected, int& observed) const
{
    if (getFieldType() == Types::kOutput) {
        connected += _hasOutgoingConnections();
        observed += hasObservers();
    }
    for (FieldBase const* const child : getChildren()) {
        child->countWatchedOutputs(connected, observed);
    }
}

template <class Tell>
void FieldBase::tellListeners(Tell const& tell) const
{
    if (m_watchers && !m_watchers->listeners.empty()) {
        Walk const walk(*this, *this);
        walk.forEach(
            m_watchers->listeners, [&](FieldListener& listener) { WholeWork::callObserver([&] { tell(listener); }); });
    }
}

// The field finds out by itself which end of the connection it is. Adding the same connection
// again does not list it twice, but listeners are told again.
void FieldBase::_addConnection(Qv::QvConnectionBase* connection)
{
    if (connection->getSource() == this) {
        // Has to be read before the connection is listed, or no connection would look like the
        // first. The owner counts connected outputs, not connections.
        bool const isFirst = !_hasOutgoingConnections();
        if (!std::exchange(connection->m_isListedBySource, true)) {
            watchers().outgoingConnections.push_back(connection);
        }
        if (isFirst) {
            countConnectedOutput(1);
            // A change of a child is also a change of this field's value, so it has to climb here
            // to reach the connection.
            for (FieldBase* const child : getChildren()) {
                child->_setParentHasConnections(true);
            }
        }
        tellListeners([&](FieldListener& listener) { listener.onOutgoingConnectionAdded(connection); });
    } else if (connection->getSink() == this) {
        if (!std::exchange(connection->m_isListedBySink, true)) {
            watchers().incomingConnections.push_back(connection);
        }
        tellListeners([&](FieldListener& listener) { listener.onIncomingConnectionAdded(connection); });
    } else {
        Qv::LogDebug(
            "FieldBase::_addConnection: Field '%s' received a connection that is irrevelant!\n", getID().str());
    }
}

void FieldBase::_removeConnection(Qv::QvConnectionBase* connection)
{
    if (connection->getSource() == this) {
        // Clearing the mark first means that a second removal leaves list and count alone. The
        // mark also proves that m_watchers exists, since the connection was put on its list.
        bool const wasListed = std::exchange(connection->m_isListedBySource, false);
        if (wasListed) {
            removeFrom(m_watchers->outgoingConnections, connection, m_watchers->walks > 0, m_watchers->hasGaps);
        }
        if (wasListed && !_hasOutgoingConnections()) {
            for (FieldBase* const child : getChildren()) {
                // The children remain marked when a container further up still has a connection.
                child->_setParentHasConnections(hasAny(kParentHasConnections));
            }
            countConnectedOutput(-1);
        }
        tellListeners(tellOfEnd(&FieldListener::onOutgoingConnectionRemoved, connection));
    } else if (connection->getSink() == this) {
        if (std::exchange(connection->m_isListedBySink, false)) {
            // No walk goes over the incoming connections, so the entry can be erased at once.
            removeFrom(m_watchers->incomingConnections, connection, false, m_watchers->hasGaps);
        }
        tellListeners(tellOfEnd(&FieldListener::onIncomingConnectionRemoved, connection));
    }
}

// State inherited from the containers

void FieldBase::_setOwnerIsActive(bool active)
{
    setFlag(kOwnerIsActive, active);
    // Goes through the whole subtree even when the flag was set before, unlike the setters below
    // that stop at an equal flag.
    for (FieldBase* const child : getChildren()) {
        child->_setOwnerIsActive(active);
    }
}

void FieldBase::_setApplicationModeIsEditing(bool editing)
{
    setFlag(kApplicationModeIsEditing, editing);
    for (FieldBase* const child : getChildren()) {
        child->_setApplicationModeIsEditing(editing);
    }
}

void FieldBase::_setParentHasObservers(bool observed)
{
    // An equal flag means that the children were told already, which spares a pass through the
    // subtree.
    if (hasAny(kParentHasObservers) == observed) {
        return;
    }
    setFlag(kParentHasObservers, observed);
    auto const& children = getChildren();
    if (!children.empty()) {
        // The flag stands for any ancestor, not just the nearest. When this field loses its
        // observed parent but has an observer itself, its children stay marked.
        bool const childIsObserved = observed || hasObservers();
        for (FieldBase* const child : children) {
            child->_setParentHasObservers(childIsObserved);
        }
    }
}

void FieldBase::_setParentHasConnections(bool connected)
{
    if (hasAny(kParentHasConnections) == connected) {
        return;
    }
    setFlag(kParentHasConnections, connected);
    // As with observers, a connection of this field keeps the children marked even when none
    // further up is left.
    bool const childIsConnected = connected || _hasOutgoingConnections();
    for (FieldBase* const child : getChildren()) {
        child->_setParentHasConnections(childIsConnected);
    }
}

void FieldBase::_setExtensionIsAccumulatingNotifications(bool accumulating)
{
    if (hasAny(kExtensionIsAccumulating) == accumulating) {
        return;
    }
    setFlag(kExtensionIsAccumulating, accumulating);
    for (FieldBase* const child : getChildren()) {
        child->_setExtensionIsAccumulatingNotifications(accumulating);
    }
}

} // namespace QvData
