#include "QvData/FieldArrayBase.h"

#include "ForEachChild.h"
#include "OwnerExtension.h"
#include "Qv/FindFromEnds.h"
#include "Qv/QvEnumTable.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldVisitor.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <set>
#include <typeinfo>

namespace QvData {

namespace {

/// The names of elements. Every shifted element gets another name, so the names are made once and found without a lock.
struct IndexIds
{
    std::vector<Qv::QvID> ids;
    /// The smaller table before this one. It is never deleted, because another thread may still read it.
    IndexIds const* former;
};

constinit std::atomic<IndexIds const*> sIndexIds = nullptr;

/// Makes the names up to that index, and some more.
IndexIds const& makeIndexIds(std::size_t index)
{
    static auto& mutex = *new std::mutex;
    std::lock_guard const lock(mutex);
    IndexIds const* const former = sIndexIds;
    if (former && index < former->ids.size()) {
        return *former;
    }
    auto* const more = new IndexIds{former ? former->ids : std::vector<Qv::QvID>(), former};
    std::size_t const count = std::max<std::size_t>(64, index + index / 2 + 1);
    more->ids.reserve(count);
    while (more->ids.size() < count) {
        more->ids.emplace_back(std::to_string(more->ids.size()));
    }
    sIndexIds.store(more, std::memory_order_release);
    return *more;
}

void initializeElement(FieldBase const& from, FieldBase& to)
{
    NotificationScope const scope(&to, &from);
    // The fields of a plain container were all added at run time, so the new element has none of them yet.
    bool const isPlainContainer = typeid(to) == typeid(Container);
    if (to.initializeFrom(from) && isPlainContainer && scope.goesOn()) {
        static_cast<Container const&>(from).copyFieldsTo(static_cast<Container*>(&to));
    }
}

} // namespace

/// Lets the array rename or release one of its elements. An observer that is told of that may destroy the element or
/// take it away.
class FieldArrayBase::Unlocked : public NotificationScope
{
public:
    Unlocked(FieldArrayBase const& array, FieldBase& element)
        : NotificationScope(&array, &element)
        , m_array(array)
        , m_element(element)
    {
        m_element._setDeletable(true);
    }

    ~Unlocked()
    {
        if (goesOn() && m_element.getParent() == &m_array) {
            bindElement(m_element);
        }
    }

private:
    FieldArrayBase const& m_array;
    FieldBase& m_element;
};

FieldArrayBase::FieldArrayBase(Qv::QvID const& id, Types::DataTypeEnum itemType, Container* parent)
    : Container(id, parent)
    , m_size("size", this, *this, &FieldArrayBase::followCount)
    , m_itemType(itemType)
{
    nameChildrenByPosition();
    _setAlwaysCallObservers(m_size, true);
}

FieldArrayBase::~FieldArrayBase() = default;

void FieldArrayBase::accept(FieldVisitor& visitor)
{
    visitor.visit(*this);
    Container::accept(visitor);
}

bool FieldArrayBase::initializeFrom(FieldBase const& source)
{
    auto const* const array = dynamic_cast<FieldArrayBase const*>(&source);
    if (!array) {
        return takeComponents(source);
    }
    NotificationScope const scope(this, array);
    WholeWork work;
    array->_copyFieldInternalsTo(*this, false);
    resize(array->size());
    if (!scope.goesOn()) {
        return false;
    }
    bool complete = true;
    forEachChild(*array, *this, [&](FieldBase const& child, std::size_t index) {
        FieldBase* const counterpart = complete ? findLike(child.getID(), index) : nullptr;
        complete = counterpart != nullptr;
        if (complete) {
            initializeElement(child, *counterpart);
        }
    });
    work.finish();
    return complete;
}

/// Object files in JSON do not tell a numeric array of 2, 3, 4 or 16 elements from a vector or transform.
bool FieldArrayBase::takeComponents(FieldBase const& source)
{
    bool const isNumeric = m_itemType == Types::kIntegerType || m_itemType == Types::kUnsignedIntegerType ||
                           m_itemType == Types::kShortType || m_itemType == Types::kUnsignedShortType ||
                           m_itemType == Types::kDoubleType;
    auto const take = [&](auto const& value, std::size_t count) {
        NotificationScope const scope(this, &source);
        if (!isNumeric || !resize(count)) {
            return false;
        }
        for (std::size_t i = 0; scope.goesOn() && i < count && i < size(); ++i) {
            at(i).setValue<double>(value[i]);
        }
        if (scope.goesOn()) {
            FieldInternal::copyFieldInternals(&source, this, false);
        }
        return scope.goesOn();
    };
    switch (source.getType()) {
    case Types::kVector2Type:
        return take(source.toVector2(), 2);
    case Types::kVector3Type:
        return take(source.toVector3(), 3);
    case Types::kVector4Type:
        return take(source.toVector4(), 4);
    case Types::kTransformType:
        return take(source.toTransform(), 16);
    default:
        return false;
    }
}

void FieldArrayBase::_notifyChanged(FieldBase const& source) const
{
    if (&source != this && &source != &m_size && &source != m_removing) {
        FieldBase::_notifyChanged(source);
    }
}

void FieldArrayBase::_clearObservers()
{
    if (m_itemDelegate) {
        m_itemDelegate->clear();
    }
    Container::_clearObservers();
}

DelegateConnection FieldArrayBase::addItemObserver(std::function<void(ItemEvent)> observer)
{
    if (!m_itemDelegate) {
        m_itemDelegate = std::make_unique<Delegate<ItemEvent>>();
    }
    return m_itemDelegate->add(std::move(observer));
}

std::size_t FieldArrayBase::indexOf(FieldBase const& element) const
{
    // Its name may be outdated, but most elements stay where they are, or leave from an end.
    std::size_t const named = std::strtoul(element.m_id.str(), nullptr, 10);
    if (named < size() && &at(named) == &element) {
        return named;
    }
    auto const child = Qv::findFromEnds(m_children.begin(), m_children.end(), &element);
    auto const index = static_cast<std::size_t>(child - m_children.begin()) - 1;
    return index < size() && &at(index) == &element ? index : size();
}

void FieldArrayBase::_copyFieldInternalsTo(FieldArrayBase& target, bool recursive) const
{
    FieldInternal::copyFieldInternals(this, &target, false);
    if (recursive) {
        std::size_t const count = std::min(size(), target.size());
        for (std::size_t i = 0; i < count; ++i) {
            FieldInternal::copyFieldInternals(&at(i), &target.at(i), true);
        }
    }
}

bool FieldArrayBase::admitsChange(int change) const
{
    return m_size.isInRange(m_size.getValue() + static_cast<unsigned int>(change));
}

bool FieldArrayBase::updateCount()
{
    NotificationScope const scope(this);
    m_size = static_cast<unsigned int>(size());
    if (scope.goesOn()) {
        notifyArrayChanged(m_size);
    }
    if (scope.goesOn()) {
        notifyArrayChanged(*this);
    }
    return scope.goesOn();
}

bool FieldArrayBase::tellItemObservers(eItemEventType type, FieldBase* element, std::size_t position)
{
    // Few arrays have item observers: no event is made for the others.
    if (!m_itemDelegate || m_itemDelegate->callsNobody()) {
        return true;
    }
    NotificationScope const scope(this);
    (*m_itemDelegate)({this, type, element, position});
    return scope.goesOn();
}

Qv::QvID const& FieldArrayBase::indexId(std::size_t index)
{
    IndexIds const* const known = sIndexIds.load(std::memory_order_acquire);
    return (known && index < known->ids.size() ? *known : makeIndexIds(index)).ids[index];
}

void FieldArrayBase::bindElement(FieldBase& child)
{
    child._setDeletable(false);
    child.m_isElement = true;
}

void FieldArrayBase::nameByIndex(FieldBase& element, std::size_t index)
{
    Unlocked const unlocked(*this, element);
    element.setID(indexId(index));
}

bool FieldArrayBase::mustRename(std::size_t& first, std::size_t& last)
{
    std::size_t const lowest = std::min({first, last, m_firstOutdatedName});
    if (!_tellsOfNamesBelow()) {
        m_firstOutdatedName = lowest;
        return false;
    }
    if (m_firstOutdatedName != kNone) {
        // Names were postponed while there was no observer: the present ones have to be told of these as well.
        first = lowest;
        last = size() - 1;
        m_firstOutdatedName = kNone;
    }
    return true;
}

void FieldArrayBase::updateNames() const
{
    if (m_firstOutdatedName != kNone) {
        for (std::size_t i = std::exchange(m_firstOutdatedName, kNone); i < size(); ++i) {
            at(i).m_id = indexId(i);
        }
    }
}

bool FieldArrayBase::adoptElement(FieldBase& element)
{
    NotificationScope const scope(this, &element);
    bool const wasDeletable = element.isDeletable();
    element._setDeletable(true);
    bool const adopted = element.setParent(this);
    if (scope.subjectLives()) {
        element._setDeletable(wasDeletable);
        if (adopted) {
            bindElement(element);
        }
    }
    return adopted;
}

bool FieldArrayBase::releaseElement(FieldBase& element, std::size_t index)
{
    // The element may have been removed from the children already, by a function of Container.
    bool const isChild = element.getParent() == this;
    Unlocked const unlocked(*this, element);
    // The element keeps its present name when it leaves; the others need not be named for that.
    if (index >= m_firstOutdatedName) {
        element.m_id = indexId(index);
    }
    element.m_isElement = false;
    return !isChild || (detach(&element, index + 1) && unlocked.goesOn());
}

void FieldArrayBase::moveChild(std::size_t from, std::size_t to)
{
    // There are fewer children than elements when a function of Container has removed one.
    if (std::max(from, to) >= m_children.size()) {
        return;
    }
    auto const first = m_children.begin() + static_cast<std::ptrdiff_t>(std::min(from, to));
    auto const last = m_children.begin() + static_cast<std::ptrdiff_t>(std::max(from, to)) + 1;
    std::rotate(first, from < to ? first + 1 : last - 1, last);
}

void FieldArrayBase::takeElements(Container const& source, void (*take)(FieldBase const& from, FieldBase& to))
{
    FieldBase const& count = source[m_size.getID()];
    if (&source == this || !count.isValid()) {
        return;
    }
    NotificationScope const scope(this, &source);
    WholeWork work;
    // Use size(), not the count field: an observer may copy the source during its resize(), when the count field still
    // has the old value.
    auto const* const array = dynamic_cast<FieldArrayBase const*>(&source);
    std::int64_t const newCount = array ? static_cast<std::int64_t>(array->size()) : count.toInteger();
    // The count field would take a negative count for a huge one. It moves one outside its range to the nearest inside.
    if (newCount >= 0 && !resize(static_cast<std::size_t>(newCount)) && scope.goesOn()) {
        m_size = static_cast<unsigned int>(newCount);
    }
    if (!scope.goesOn()) {
        return;
    }
    forEachChild(source, *this, [&](FieldBase const& child, std::size_t index) {
        // The elements of another array stand at the same places: their names need not be compared.
        bool const isLike = isElement(child) && index <= size() && index < m_children.size();
        FieldBase* const counterpart = isLike ? m_children[index] : findLike(child.getID(), index);
        if (counterpart && counterpart != &m_size) {
            take(child, *counterpart);
        }
    });
    work.finish();
}

void FieldArrayBase::copyElements(Container const& source)
{
    takeElements(source, [](FieldBase const& from, FieldBase& to) { to.copyValue(from); });
}

void FieldArrayBase::_mergeElements(Container const& source)
{
    takeElements(source, mergeField);
}

void FieldArrayBase::checkClone(FieldArrayBase const& copy) const
{
    if (m_children.size() == copy.m_children.size()) {
        return;
    }
    std::set<Qv::QvID> ids;
    for (FieldBase const* const child : m_children) {
        ids.insert(child->getID());
    }
    if (ids.size() != copy.m_children.size()) {
        QvSim::QvExtension const* const owner = getOwnerExtension();
        Qv::LogError("Detected a problem in the initialisation of field \"%s\" (class name:\"%s\", parent extension: "
                     "\"%s\"). Please validate that this field and its children are properly initialized.\n",
            getPath().c_str(), Qv::getTypeName(typeid(*this)), owner ? OwnerExtension::nameOf(*owner) : "None");
    }
}

FieldArrayBase* FieldArrayBase::finishClone(std::unique_ptr<FieldArrayBase> copy, Container* parent) const
{
    for (std::size_t i = size() + 1; i < m_children.size(); ++i) {
        m_children[i]->clone(copy.get());
    }
    _copyFieldInternalsTo(*copy, true);
    for (std::size_t i = 0; i < std::min(size(), copy->size()); ++i) {
        copy->at(i).m_physicalDimension = at(i).m_physicalDimension;
        copy->at(i).m_description = at(i).m_description;
    }
    checkClone(*copy);
    FieldArrayBase* const array = copy.release();
    NotificationScope const scope(array);
    if (parent && parent->_addField(array) && scope.goesOn()) {
        array->updateCount();
    }
    return scope.goesOn() ? array : nullptr;
}

template class Delegate<FieldArrayBase::ItemEvent>;

} // namespace QvData
