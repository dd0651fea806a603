/*
 * Holds an ordered list of child fields and implements finding, adding, moving, removing, copying
 * and comparing them. Children come in through adopt(), which settles their identifier, enters
 * them in the list and the index and hands down the container's state; detach() undoes this when
 * they go. Lookups by name pass through findChild(), which asks the index once a large container
 * has one and searches the list otherwise. Listeners can run in the middle of many changes and
 * destroy the container or the field, so a NotificationScope is asked with goesOn() before either
 * is touched again.
 */
#include "QvData/Container.h"

#include "ChildIndex.h"
#include "ForEachChild.h"
#include "OwnerExtension.h"
#include "Qv/FindFromEnds.h"
#include "QvData/FieldArray.inl"
#include "QvData/FieldInternal.h"
#include "QvData/FieldProducers.h"
#include "QvData/FieldVisitor.h"
#include "QvData/NotificationScope.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Crc32.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/UniqueNamesCollection.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>

namespace QvData {

namespace {

Container const* asContainer(FieldBase const& field)
{
    // The type tag decides, without a dynamic_cast. Arrays carry the same tag and are therefore
    // returned as containers, too.
    return field.getType() == Types::kContainerType ? static_cast<Container const*>(&field) : nullptr;
}

Container* asContainer(FieldBase& field)
{
    return field.getType() == Types::kContainerType ? static_cast<Container*>(&field) : nullptr;
}

FieldBase* findBelow(FieldBase& container, char const* path);

/// The field at the path when this child lies on the way there, or null.
FieldBase* followPath(FieldBase& child, char const* path)
{
    char const* const name = child.getID().str();
    std::size_t const length = std::strlen(name);
    if (std::strncmp(path, name, length) != 0) {
        return nullptr;
    }
    // The name has to end where a step of the path ends. For the path "ab.c", a child "ab" is
    // followed with the rest "c", while a child "a" is refused because 'b' comes after it.
    if (path[length] == '\0') {
        return &child;
    }
    return path[length] == '.' ? findBelow(child, path + length + 1) : nullptr;
}

/// The only child whose name the path can begin with; null when there is none or more than one.
FieldBase* findFirstStep(FieldBase& container, char const* path)
{
    FieldBase* step = nullptr;
    for (std::size_t length = 0;; ++length) {
        // Tries each beginning of the path that ends at a dot or at the end: "a.b.c" gives the
        // lengths 1, 3 and 5, and the ++length of the loop steps over the dot. The ID is made from
        // the checksum of these characters, so that no string has to be built. followPath()
        // compares the real text afterwards.
        length += std::strcspn(path + length, ".");
        FieldBase& child = container[Qv::QvID(static_cast<int>(Qv::calculateCRC32(path, length, 0)))];
        if (child.isValid()) {
            if (step) {
                return nullptr;
            }
            step = &child;
        }
        if (path[length] == '\0') {
            return step;
        }
    }
}

/// Follows the names along the path. A name may hold dots itself, so that several children can fit its beginning.
FieldBase* findBelow(FieldBase& container, char const* path)
{
    std::vector<FieldBase*> const& children = container.getChildren();
    if (children.size() >= ChildIndex::kManyChildren) {
        FieldBase* const step = findFirstStep(container, path);
        // This is only a shortcut. When the first step is ambiguous or leads nowhere, the loop
        // below still tries the children in their order, and the first one that holds the whole
        // path wins.
        if (FieldBase* const found = step ? followPath(*step, path) : nullptr) {
            return found;
        }
    }
    for (FieldBase* const child : children) {
        if (FieldBase* const found = followPath(*child, path)) {
            return found;
        }
    }
    return nullptr;
}

/// A child that is being removed. At the end of the scope a deletable one is deleted, unless an observer of the removal
/// has deleted it or given it a new parent.
class Leaver : NotificationScope
{
public:
    explicit Leaver(FieldBase& field)
        : NotificationScope(&field)
        , m_field(&field)
        , m_isDeletable(field.isDeletable())
    {
    }

    ~Leaver()
    {
        // The order of the tests matters: getParent() may be called only after goesOn() has told
        // that the field still exists.
        if (m_isDeletable && goesOn() && !m_field->getParent()) {
            delete m_field;
        }
    }

    FieldBase* get() const { return m_field; }

private:
    FieldBase* const m_field;
    // Read at the start, because the field can no longer be asked once an observer has deleted it.
    bool const m_isDeletable;
};

} // namespace

Container::Container()
    : FieldBase(Types::kContainerType)
{
}

Container::Container(Qv::QvID const& id, Container* parent)
    : Container(id, parent, Types::kUndefined)
{
}

Container::Container(Qv::QvID const& id, Container* parent, Types::FieldTypeEnum type)
    : FieldBase(id, Types::kContainerType, parent)
    , m_fieldType(type)
{
}

Container::~Container()
{
    // An observer may remove this container from its parent while the children go. If it were still deletable, the
    // parent would delete it a second time.
    _setDeletable(false);
    Container::_clearObservers();
    while (!m_children.empty()) {
        // Taking the last child moves no other one. The Leaver is made first so that it watches
        // the field during the whole removal and deletes it at the end of the pass.
        Leaver const child(*m_children.back());
        removeDyingField(child.get());
    }
    // Its connections end while the container still knows its role, by which the owner counts connected outputs.
    if (_hasOutgoingConnections()) {
        OwnerExtension::destroyConnections(*this);
    }
}

Container& Container::operator=(Container const& other)
{
    if (this != &other) {
        // Only values are copied, and only into children that exist here. A child without a
        // counterpart keeps its value, and a field that only the other container has is ignored;
        // copyFieldsTo() is the one that adds missing fields.
        forEachChild(*this, other, [&](FieldBase& child, std::size_t index) {
            if (FieldBase const* const source = other.findLike(child.getID(), index)) {
                child.copyValue(*source);
            }
        });
    }
    return *this;
}

// Access

std::vector<FieldBase*> const& Container::getChildren() const
{
    return m_children;
}

Types::FieldTypeEnum Container::getFieldType() const
{
    return m_fieldType == Types::kUndefined ? FieldBase::getFieldType() : m_fieldType;
}

std::size_t Container::size() const
{
    return m_children.size();
}

bool Container::empty() const
{
    return m_children.empty();
}

FieldBase& Container::at(std::size_t index)
{
    // An index beyond the end gives the invalid field, not an exception, so callers have to check
    // isValid() on the result.
    return index < m_children.size() ? *m_children[index] : getInvalidField();
}

FieldBase const& Container::at(std::size_t index) const
{
    return index < m_children.size() ? *m_children[index] : getInvalidField();
}

FieldBase& Container::operator[](std::size_t index)
{
    return at(index);
}

FieldBase const& Container::operator[](std::size_t index) const
{
    return at(index);
}

/// The first child of that name, or null.
FieldBase* Container::findChild(Qv::QvID const& id) const
{
    if (m_index) {
        // A null inside the answer is final: no child has the name. Only an empty optional, for a
        // name that several children have had, leads on to the search of the list.
        if (auto const known = m_index->find(id)) {
            return *known;
        }
    }
    auto const found = searchField(id);
    return found != m_children.end() ? *found : nullptr;
}

Container::const_iterator Container::searchField(Qv::QvID const& id) const
{
    if (hasAny(kNamesArePositions)) {
        // + 1: the first child of an array is the field "size".
        std::size_t const position = std::strtoul(id.str(), nullptr, 10) + 1;
        // The ID "3" is looked for at position 4. The comparison is needed because any text gives
        // some number: "size" is read as 0 and leads to position 1, where the names differ, so
        // that the search below finds it.
        if (position < m_children.size() && m_children[position]->getID() == id) {
            return m_children.begin() + static_cast<std::ptrdiff_t>(position);
        }
    }
    return std::find_if(
        m_children.begin(), m_children.end(), [&](FieldBase const* child) { return child->getID() == id; });
}

Container::const_iterator Container::findField(Qv::QvID const& id) const
{
    if (!m_index) {
        return searchField(id);
    }
    FieldBase* const child = findChild(id);
    // The index knows the child but not its place in the list, which changes with every insertion
    // before it. The place is found by comparing pointers, without asking the children for their
    // names.
    return child ? Qv::findFromEnds(m_children.begin(), m_children.end(), child) : m_children.end();
}

Container::iterator Container::_findField(Qv::QvID const& id)
{
    // Turns the constant iterator into a mutable one by its distance from the beginning; the end
    // stays the end.
    return m_children.begin() + (findField(id) - m_children.cbegin());
}

Container::iterator Container::find(Qv::QvID const& id)
{
    return _findField(id);
}

Container::const_iterator Container::find(Qv::QvID const& id) const
{
    return findField(id);
}

FieldBase const& Container::operator[](Qv::QvID const& id) const
{
    FieldBase const* const child = findChild(id);
    return child ? *child : getInvalidField();
}

FieldBase& Container::operator[](Qv::QvID const& id)
{
    FieldBase* const child = findChild(id);
    return child ? *child : getInvalidField();
}

FieldBase* Container::findLike(Qv::QvID const& id, std::size_t index) const
{
    // Containers of the same layout match at the same index, which saves the lookup by name. It
    // also pairs children that share a name with the one at their own place, where findChild()
    // would give the first each time.
    if (index < m_children.size() && m_children[index]->getID() == id) {
        return m_children[index];
    }
    return findChild(id);
}

FieldBase* Container::findFieldFromPath(std::string const& path)
{
    if (path.empty()) {
        return nullptr;
    }
    std::string prefix;
    // A container without a parent that belongs to an extension does not appear in the paths of
    // its fields, so the prefix stays empty. Otherwise, for the container "a.b", the path "a.b.c"
    // loses "a.b." and "c" is searched below. The container's own path "a.b" lacks the last dot
    // and gives null.
    if (getParent() || !getOwnerExtension()) {
        prefix = getPath() + ".";
    }
    return path.compare(0, prefix.size(), prefix) == 0 ? findBelow(*this, path.c_str() + prefix.size()) : nullptr;
}

FieldBase* Container::getFieldByInternalIdentifier(unsigned int identifier) const
{
    auto const found = std::find_if(m_children.begin(), m_children.end(),
        [&](FieldBase const* child) { return child->m_internalIdentifier == identifier; });
    return found != m_children.end() ? *found : nullptr;
}

Qv::QvID Container::getUniqueFieldId(Qv::QvID const& wanted) const
{
    if (!findChild(wanted)) {
        return wanted;
    }
    // Must come after findChild(), which has made the index read all names: only then does
    // makeUnique() know whether children share one.
    if (m_index) {
        if (auto const unique = m_index->makeUnique(wanted)) {
            return *unique;
        }
    }
    // Without an index, or with shared names, a temporary collection takes in all names. As the
    // wanted one is among them, adding it again gives a variant.
    QvSim::StringUtils::UniqueNamesCollection names(1);
    for (FieldBase const* const child : m_children) {
        names.add(child->getID().str());
    }
    return Qv::QvID(names.add(wanted.str()).c_str());
}

// Children that come

void Container::_validateInternalIdentifier(FieldBase* field)
{
    std::uint32_t& identifier = field->m_internalIdentifier;
    auto const hasOther = [&] {
        return m_index ? m_index->hasOtherWith(identifier, *field)
                       : std::any_of(m_children.begin(), m_children.end(), [&](FieldBase const* child) {
                             return child != field && child->m_internalIdentifier == identifier;
                         });
    };
    // The next number lies above those handed out, so an identifier from there on is free without
    // a search. With 5 as the next number, a field that brings 7 keeps it and the next becomes 8.
    // One that brings 3 keeps it unless another child has it; otherwise it gets 8 and the next
    // becomes 9.
    if (identifier >= m_nextInternalIdentifier) {
        m_nextInternalIdentifier = identifier + 1;
    } else if (identifier == 0 || hasOther()) {
        identifier = m_nextInternalIdentifier++;
        // A second copy of the same field stands for itself.
        field->m_origin = 0;
    }
    // Done when the number is final. hasOtherWith() may just have built its map, and it leaves
    // this field out.
    if (m_index) {
        m_index->setIdentifier(identifier, *field);
    }
}

void Container::changeInternalIdentifier(FieldBase& child, std::uint32_t identifier)
{
    // The former number has to be released while the child still bears it. Its entry would
    // otherwise remain and make the number look taken. The child may end up with a different
    // identifier from the one asked for, if that is in use.
    if (m_index) {
        m_index->releaseIdentifier(child.m_internalIdentifier, child);
    }
    child.m_internalIdentifier = identifier;
    _validateInternalIdentifier(&child);
}

void Container::indexNewChild(FieldBase& child)
{
    if (m_index) {
        m_index->add(child);
    } else if (m_children.size() >= ChildIndex::kManyChildren && !hasAny(kNamesArePositions)) {
        // The child is in the list already, and the index reads the list when it is first asked,
        // so add() is not needed here. Arrays get no index: searchField() works out the place of
        // an element from its name.
        m_index = std::make_unique<ChildIndex>(m_children);
    }
}

void Container::onChildRenamed(FieldBase& child, Qv::QvID const& formerName)
{
    if (m_index) {
        m_index->rename(child, formerName);
    }
}

void Container::dropChild(iterator position)
{
    FieldBase& child = **position;
    if (m_index) {
        m_index->remove(child);
    }
    // Called for its effect: the element gets the name that it still lacks, which nothing would give it afterwards.
    child.getID();
    child.m_isElement = false;
    m_children.erase(position);
}

void Container::dropChild(FieldBase* child)
{
    auto const position = Qv::findFromEnds(m_children.begin(), m_children.end(), child);
    // A child that is not in the list is no error: appendNewField() and removeDyingField() call
    // this without knowing how far the failed step had come.
    if (position != m_children.end()) {
        dropChild(position);
    }
}

/// The owner counts the connected and the observed outputs that come or go with the field.
void Container::countOutputs(FieldBase const& field, int change) const
{
    QvSim::QvExtension* const owner = field.getFieldType() == Types::kOutput ? getOwnerExtension() : nullptr;
    if (!owner) {
        return;
    }
    int connected = 0;
    int observed = 0;
    field.countWatchedOutputs(connected, observed);
    // The change is 1 or -1. A field that leaves with 3 connected and 2 observed outputs changes
    // the counts by -3 and -2.
    OwnerExtension::countConnectedOutputs(*owner, change * connected);
    OwnerExtension::countObservedOutputs(*owner, change * observed);
    if (change < 0 && (connected || observed)) {
        OwnerExtension::traceNegativeCounts(*owner, field);
    }
}

void Container::adopt(FieldBase* field, iterator position)
{
    // Comes before the insertion, so that the field is compared with the children that are already
    // there.
    _validateInternalIdentifier(field);
    m_children.insert(position, field);
    indexNewChild(*field);
    field->m_parent = this;
    // The child takes over the state of this container, including whether the container itself has
    // observers or connections. detach() sets the same five flags back, so the two lists have to
    // be kept alike.
    field->_setApplicationModeIsEditing(hasAny(kApplicationModeIsEditing));
    field->_setOwnerIsActive(hasAny(kOwnerIsActive));
    field->_setParentHasObservers(hasAny(kParentHasObservers) || hasObservers());
    field->_setParentHasConnections(hasAny(kParentHasConnections) || _hasOutgoingConnections());
    field->_setExtensionIsAccumulatingNotifications(hasAny(kExtensionIsAccumulating));
    OwnerExtension::updateConnections(*field);
    if (field->m_hadNameObservers || field->m_hadNameObserversBelow) {
        setHasNameObserversBelow();
    }

    countOutputs(*field, 1);
    if (hasAny(kParentHasObservers) || hasConnectedObservers()) {
        _notifyLater(*this);
    }
}

void Container::appendNewField(FieldBase* field)
{
    try {
        adopt(field, m_children.end());
    } catch (...) {
        // The field's constructor fails: its destructor will not take it out.
        dropChild(field);
        throw;
    }
}

bool Container::_addField(FieldBase* field)
{
    // A field that is already here must be sorted out before leaveParentFor() is called, since the
    // parent it would leave is this container. False means that nothing was added, and the caller
    // still has to look after the field.
    if (!field || field->m_parent == this || !field->leaveParentFor(this)) {
        return false;
    }
    adopt(field, m_children.end());
    return true;
}

Container::iterator Container::_addField(FieldBase* field, iterator position)
{
    // Kept as a number because observers may change the list while the field leaves its former
    // parent, which would invalidate the iterator. If the position was 5 and only 3 children are
    // left, the field goes to the end.
    auto const index = position - m_children.begin();
    NotificationScope const scope(this);
    if (field->m_parent != this && field->leaveParentFor(this)) {
        adopt(field, m_children.begin() + std::min<std::ptrdiff_t>(index, std::ssize(m_children)));
    }
    // A field that was a child before stays where it is, and its present place is returned. The
    // end means that the field was refused, and an empty iterator that this container is gone.
    return scope.goesOn() ? std::find(m_children.begin(), m_children.end(), field) : iterator();
}

FieldBase* Container::addField(Qv::QvID const& id, Types::DataTypeEnum const& type)
{
    return Types::produce(type, id, this);
}

FieldBase* Container::addExtensionField(Qv::QvID const& id, Qv::QvID const& interfaceId)
{
    return Types::produceExtensionField(id, interfaceId, this);
}

Container::iterator Container::insert(iterator position, Qv::QvID const& id, Types::DataTypeEnum const& type)
{
    // Made without a parent and put in place afterwards, because a field that is constructed with
    // a parent is appended at the end.
    FieldBase* const field = Types::produce(type, id, nullptr);
    return field ? _addField(field, position) : m_children.end();
}

Container::iterator Container::insert(iterator position, Qv::QvID const& id, std::type_info const& type)
{
    FieldBase* const field = Types::produce(type, id, nullptr);
    return field ? _addField(field, position) : m_children.end();
}

Container::iterator Container::insertExtensionField(iterator position, Qv::QvID const& id, Qv::QvID const& interfaceId)
{
    FieldBase* const field = Types::produceExtensionField(id, interfaceId, nullptr);
    return field ? _addField(field, position) : m_children.end();
}

Container::iterator Container::moveField(iterator position, Qv::QvID const& id)
{
    auto const from = _findField(id);
    if (from == m_children.end()) {
        return from;
    }
    // The end stands for the last place. Stepping back is valid here, since a child has been found
    // and the list is not empty.
    auto const to = position == m_children.end() ? position - 1 : position;
    if (from < to) {
        // The children in between move up by one. In A B C D, moving A to the place of C gives B C
        // A D, and moving D to the place of B gives A D B C. The index needs no update, as it
        // holds no positions.
        std::rotate(from, from + 1, to + 1);
    } else {
        std::rotate(to, from, from + 1);
    }
    return to;
}

// Children that go

bool Container::detach(FieldBase* field, std::size_t index)
{
    // Observers of the step before may have changed the order of the children.
    auto const find = [&] {
        return index < m_children.size() && m_children[index] == field
                   ? m_children.begin() + static_cast<std::ptrdiff_t>(index)
                   : std::find(m_children.begin(), m_children.end(), field);
    };
    NotificationScope const scope(this, field);
    if (field->isDeletable()) {
        OwnerExtension::destroyConnections(*field);
        // Listeners may run while connections end, so this is checked after each such step. False
        // tells the callers that the field is gone or has been taken out by someone else: they
        // must neither delete it nor report a change.
        if (!scope.goesOn() || find() == m_children.end()) {
            return false;
        }
    }
    countOutputs(*field, -1);
    if (!scope.goesOn() || find() == m_children.end()) {
        return false;
    }
    // Searched once more, because an iterator from before the last step may no longer be valid.
    dropChild(find());
    field->m_parent = nullptr;
    // A field on its own counts as being edited, while the other inherited flags are off.
    field->_setApplicationModeIsEditing(true);
    field->_setOwnerIsActive(false);
    field->_setParentHasObservers(false);
    field->_setParentHasConnections(false);
    field->_setExtensionIsAccumulatingNotifications(false);
    OwnerExtension::updateConnections(*field);
    return true;
}

void Container::_removeField(FieldBase* field)
{
    auto const found = Qv::findFromEnds(m_children.begin(), m_children.end(), field);
    if (found == m_children.end()) {
        Qv::LogDebug(
            "Container::removeField: Field %s doesn't exist in container %s \r\n", field->getID().str(), getID().str());
        return;
    }
    // The field stays alive in this overload, and the caller decides what becomes of it. The
    // overload that takes an iterator deletes a deletable field.
    if (detach(field, static_cast<std::size_t>(found - m_children.begin()))) {
        _notifyChanged(*this);
    }
}

void Container::_removeField(iterator position)
{
    if (position == m_children.end()) {
        return;
    }
    FieldBase* const field = *position;
    if (!detach(field, static_cast<std::size_t>(position - m_children.begin()))) {
        return;
    }
    // The connections of the fields below it end now, too: a listener that hears of that may destroy this container.
    NotificationScope const scope(this);
    // Deleted before the observers are told, so they find the container without it. A field that
    // is not deletable lives on without a parent.
    if (field->isDeletable()) {
        delete field;
    }
    if (scope.goesOn()) {
        _notifyChanged(*this);
    }
}

void Container::removeDyingField(FieldBase* field) noexcept
{
    try {
        _removeField(field);
        return;
    } catch (std::exception const& error) {
        Qv::LogErrorNoThrow("Container: error while field %s was removed from %s: %s\n", field->getID().str(),
            getID().str(), error.what());
    } catch (...) {
        Qv::LogErrorNoThrow(
            "Container: unknown error while field %s was removed from %s.\n", field->getID().str(), getID().str());
    }
    // The exception may have come before the field was taken out. If it stayed in the list, the
    // container would keep a pointer to a field that is about to be destroyed, and the loop in the
    // destructor would not end.
    dropChild(field);
    field->m_parent = nullptr;
}

bool Container::removeField(Qv::QvID const& id)
{
    auto const position = _findField(id);
    if (position == m_children.end()) {
        return false;
    }
    _removeField(position);
    return true;
}

Container::iterator Container::erase(iterator position)
{
    // The iterator does not survive the removal, but the index does: after the child at 2 is
    // erased, 2 is the place of its successor, or the end if there is none. replaceField() inserts
    // the new field there.
    auto const index = position - m_children.begin();
    NotificationScope const scope(this);
    _removeField(position);
    return scope.goesOn() ? m_children.begin() + std::min<std::ptrdiff_t>(index, std::ssize(m_children)) : iterator();
}

void Container::clear()
{
    NotificationScope const scope(this);
    WholeWork work;
    // goesOn() is asked first, since the list is gone, too, when an observer has destroyed the
    // container.
    while (scope.goesOn() && !m_children.empty()) {
        Leaver const leaver(*m_children.back());
        FieldBase* const child = leaver.get();
        if (child->m_parent != this) {
            Qv::LogDebug("QvData::~Container(): Removing the field \"%s\" having parent \"%s\" which is not me \"%s\". "
                         "This should not happen and may cause memory leak or undefined behavior.\n",
                child->getPath().c_str(), child->m_parent ? child->m_parent->getPath().c_str() : "None",
                getPath().c_str());
        }
        _removeField(child);
    }
    work.finish();
}

// Values

bool Container::copyValue(FieldBase const& source)
{
    if (source.getType() == Types::kProxyType) {
        return TransferValueConverter(source, *this);
    }
    if (Container const* const container = asContainer(source)) {
        *this = *container;
        // Tells only that the source was a container. Children without a counterpart, or whose own
        // copying fails, do not change the answer.
        return true;
    }
    // The level is checked beforehand so that the two paths are not built for a message that
    // nobody wants.
    if (Qv::LogGetLevel() >= Qv::eLogDebug) {
        Qv::LogDebug("Container: unable to copy value from %s to %s.\n", source.getPath().c_str(), getPath().c_str());
    }
    return false;
}

bool Container::initializeFrom(FieldBase const& source)
{
    Container const* const container = asContainer(source);
    if (!container) {
        return false;
    }
    FieldInternal::copyFieldInternals(&source, this, false);
    forEachChild(*this, source, [&](FieldBase& child, std::size_t index) {
        // As in the assignment, a field that only the source has is not created here.
        if (FieldBase const* const counterpart = container->findLike(child.getID(), index)) {
            child.initializeFrom(*counterpart);
        }
    });
    return true;
}

void Container::copyFieldsTo(Container* target) const
{
    if (target == this) {
        return;
    }
    if (target->hasAny(kNamesArePositions)) {
        // The cast relies on the flag: only classes derived from FieldArrayBase may set
        // kNamesArePositions.
        static_cast<FieldArrayBase*>(target)->_mergeElements(*this);
        return;
    }
    forEachChild(*this, *target, [&](FieldBase const& child, std::size_t index) {
        if (FieldBase* const existing = target->findLike(child.getID(), index)) {
            mergeField(child, *existing);
        } else {
            child.clone(target);
        }
    });
}

void Container::mergeField(FieldBase const& from, FieldBase& to)
{
    Container const* const source = asContainer(from);
    Container* const target = asContainer(to);
    if (source && target) {
        // Goes down level by level, so that fields missing deep inside the target are added as
        // well. Nothing is taken out of the target.
        source->copyFieldsTo(target);
    } else if (from.getType() != Types::kProxyType || to.getType() != Types::kProxyType) {
        // Two proxies have no values to copy: the fields that they link belong to other containers, and differ.
        to.copyValue(from);
    }
}

bool Container::isEqual(FieldBase const& other) const
{
    if (other.getType() == Types::kProxyType) {
        return other.isEqual(*this);
    }
    Container const* const container = asContainer(other);
    if (!container || container->m_children.size() != m_children.size()) {
        return false;
    }
    for (std::size_t i = 0; i < m_children.size(); ++i) {
        // The order of the children does not count, as findLike() falls back on the name: a, b
        // equals b, a. Comparing the sizes first rules out extra children on the other side.
        FieldBase const* const counterpart = container->findLike(m_children[i]->getID(), i);
        if (!counterpart || !m_children[i]->isEqual(*counterpart)) {
            return false;
        }
    }
    return true;
}

FieldBase* Container::clone(Container* parent) const
{
    return clone(getID(), parent);
}

FieldBase* Container::clone(Qv::QvID const& id, Container* parent) const
{
    // A copy inside its own source would be copied without end.
    if (parent && parent->_isSelfOrBelow(*this)) {
        return nullptr;
    }
    // Owned by the pointer until it is complete, so that a child whose cloning throws does not
    // leave half a copy behind.
    auto copy = std::make_unique<Container>(id, nullptr);
    copy->_cloneFrom(*this);
    for (FieldBase const* const child : m_children) {
        child->clone(copy.get());
    }
    // Only a complete copy goes into the parent: an array would report each element that it gets to the parent's
    // observers.
    FieldBase* const complete = copy.release();
    NotificationScope const scope(complete);
    if (parent) {
        parent->_addField(complete);
    }
    // An observer of the parent may have deleted the copy as soon as it was added; null is
    // returned then. Without a parent, the copy belongs to the caller.
    return scope.goesOn() ? complete : nullptr;
}

void Container::reset()
{
    forEachChild(*this, *this, [](FieldBase& child, std::size_t) { child.reset(); });
}

void Container::accept(FieldVisitor& visitor)
{
    visitor.visit(*this);
    visitor.beginChildren(*this);
    // Counts with an index and reads the size anew each time, because a visitor that adds or
    // removes children would invalidate iterators.
    for (std::size_t i = 0; i < m_children.size(); ++i) {
        m_children[i]->accept(visitor);
    }
    visitor.endChildren(*this);
}

// Observers

void Container::refreshObservers() const
{
    _notifyChanged(*this);
}

void Container::_notifyLater(FieldBase const& field) const
{
    // Passes the same field on from parent to parent. Without a parent, this version does nothing.
    if (Container const* const parent = getParent()) {
        parent->_notifyLater(field);
    }
}

void Container::_clearObservers()
{
    FieldBase::_clearObservers();
    for (FieldBase* const child : m_children) {
        child->_clearObservers();
    }
}

void Container::_setAlwaysCallObservers(FieldBase& field, bool on)
{
    field.setFlag(kAlwaysCallObservers, on);
}

template class FieldArray<Container>;

} // namespace QvData
