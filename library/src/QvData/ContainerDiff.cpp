#include "QvData/ContainerDiff.h"

#include "Qv/AllSteps.h"
#include "QvData/FieldArray.inl"
#include "QvData/NotificationScope.h"

#include <algorithm>
#include <typeinfo>

namespace QvData {

namespace {

Container* asContainer(FieldBase* field)
{
    return field && field->getType() == Types::kContainerType ? static_cast<Container*>(field) : nullptr;
}

/// Null also for arrays, which are compared as a whole.
Container* asGroup(FieldBase* field)
{
    Container* const container = asContainer(field);
    return dynamic_cast<FieldArrayBase*>(container) ? nullptr : container;
}

/// Arrays and groups have the same type. What the elements of an array are is not compared: JSON does not tell.
bool isSameKind(FieldBase& left, FieldBase& right)
{
    return left.getType() == right.getType() && !asGroup(&left) == !asGroup(&right);
}

/// Proxies have no values to copy: the fields that they link belong to other containers.
bool areProxies(FieldBase const& left, FieldBase const& right)
{
    return left.getType() == Types::kProxyType && right.getType() == Types::kProxyType;
}

/// What stands before the relative paths of the fields in a container. The fields of an extension have no such prefix.
std::string prefixOf(Container const& container)
{
    return !container.getParent() && container.getOwnerExtension() ? "" : container.getPath() + ".";
}

std::string relativePath(FieldBase const& field, std::string const& prefix)
{
    return field.getPath().substr(prefix.size());
}

/// The container of the field that has the path below the target. A field's own name may hold dots, too.
Container* findParent(Container& target, std::string const& prefix, std::string const& path, FieldBase const& field)
{
    std::string const name = field.getID().str();
    if (path == name) {
        return &target;
    }
    std::size_t const end = path.ends_with("." + name) ? path.size() - name.size() - 1 : path.rfind('.');
    return end == std::string::npos ? &target : asContainer(target.findFieldFromPath(prefix + path.substr(0, end)));
}

Qv::QvID const& fieldPathId()
{
    static auto const& id = *new Qv::QvID("fieldPath");
    return id;
}

} // namespace

// One recorded field

ContainerDiff::Item::Item(Qv::QvID const& id, Container* parent)
    : Container(id, parent)
    , m_fieldPath(fieldPathId(), this)
{
}

ContainerDiff::Item::~Item() = default;

void ContainerDiff::Item::set(FieldBase const& field, std::string const& prefix)
{
    store(field);
    m_fieldPath = relativePath(field, prefix);
}

void ContainerDiff::Item::store(FieldBase const& field)
{
    // By position: a recorded field may bear the name of the path.
    auto const stored = std::find(begin(), end(), getField());
    if (stored != end()) {
        erase(stored);
    }
    m_storedField = field.clone(this);
}

FieldBase* ContainerDiff::Item::getField() const
{
    if (!m_storedField.get() && m_children.size() == 2) {
        m_storedField = m_children[1];
    }
    return m_storedField.get();
}

bool ContainerDiff::Item::initializeFrom(FieldBase const& source)
{
    if (source.getType() != Types::kContainerType) {
        return false;
    }
    // A recorded field may bear the name of the path, which comes first.
    FieldBase const& path = source[m_fieldPath.getID()];
    for (FieldBase const* const child : source.getChildren()) {
        if (child == &path) {
            m_fieldPath.initializeFrom(path);
            continue;
        }
        FieldBase* const stored = getField();
        if (!stored || !(stored->getID() == child->getID()) || !stored->initializeFrom(*child)) {
            store(*child);
        }
    }
    return true;
}

// Recording

ContainerDiff::ContainerDiff(Qv::QvID const& id, Container* parent)
    : Container(id, parent)
    , m_addedFields("AddedFields", this)
    , m_removedFields("RemovedFields", this)
    , m_modifiedFields("ModifiedFields", this)
{
}

ContainerDiff::~ContainerDiff() = default;

void ContainerDiff::diff(Container const& from, Container const& to)
{
    m_addedFields.getSizeField() = 0u;
    m_removedFields.getSizeField() = 0u;
    m_modifiedFields.getSizeField() = 0u;
    _diff(from, to, prefixOf(from), prefixOf(to));
}

void ContainerDiff::_diff(
    Container const& from, Container const& to, std::string const& fromPrefix, std::string const& toPrefix)
{
    auto const& oldFields = from.getChildren();
    for (std::size_t i = 0; i < oldFields.size(); ++i) {
        FieldBase* const field = oldFields[i];
        FieldBase* const found = to.findLike(field->getID(), i);
        if (!found) {
            _addFieldRemoved(*field, fromPrefix);
            continue;
        }
        Container const* const group = asGroup(field);
        Container const* const counterpart = asGroup(found);
        if (group && counterpart) {
            _diff(*group, *counterpart, fromPrefix, toPrefix);
        } else if (!areProxies(*field, *found) && !field->isEqual(*found)) {
            _addFieldModified(*found, toPrefix);
        }
    }
    auto const& newFields = to.getChildren();
    for (std::size_t i = 0; i < newFields.size(); ++i) {
        if (!from.findLike(newFields[i]->getID(), i)) {
            _addFieldAdded(*newFields[i], toPrefix);
        }
    }
}

void ContainerDiff::_addFieldRemoved(FieldBase const& field, std::string const& prefix)
{
    m_removedFields.add() = relativePath(field, prefix);
}

void ContainerDiff::_addFieldAdded(FieldBase const& field, std::string const& prefix)
{
    m_addedFields.add().set(field, prefix);
}

void ContainerDiff::_addFieldModified(FieldBase const& field, std::string const& prefix)
{
    m_modifiedFields.add().set(field, prefix);
}

// Replaying

namespace {

// Each answers false for an entry that has no place in the target.

bool applyRemoval(Container& target, std::string const& prefix, Field<std::string> const& removed)
{
    std::string const path = removed.getValue();
    if (path.empty() || path == FieldBase::getInvalidField().getPath()) {
        return true;
    }
    FieldBase* const field = target.findFieldFromPath(prefix + path);
    return field && field->getParent()->removeField(field->getID());
}

/// The new field stands where the former one was.
bool replaceField(FieldBase& former, FieldBase const& stored)
{
    Container& parent = *former.getParent();
    NotificationScope const scope(&parent, &stored);
    auto const place = parent.erase(std::find(parent.begin(), parent.end(), &former));
    if (scope.goesOn()) {
        parent._addField(stored.clone(nullptr), place);
    }
    return scope.goesOn();
}

bool applyAddition(Container& target, std::string const& prefix, ContainerDiff::Item const& added)
{
    FieldBase* const field = added.getField();
    if (!field || !field->isValid()) {
        return true;
    }
    Container* const parent = findParent(target, prefix, added.getFieldPath(), *field);
    if (!parent) {
        return false;
    }
    // Another diff, or a user, may have added a field of the same name: a second one could not be found by that.
    auto const present = parent->find(field->getID());
    if (present == parent->end()) {
        return field->clone(parent);
    }
    if (!isSameKind(**present, *field)) {
        return (*present)->isDeletable() && replaceField(**present, *field);
    }
    if (Container* const group = asContainer(*present)) {
        static_cast<Container const*>(field)->copyFieldsTo(group);
        return true;
    }
    return areProxies(**present, *field) || (*present)->copyValue(*field);
}

/// Where no class declares the fields of a table's rows, these come and go, too.
bool restoreRows(FieldArrayBase& table, FieldArrayBase const& stored)
{
    bool complete = true;
    NotificationScope const scope(&table, &stored);
    for (std::size_t i = 0; scope.goesOn() && i < table.size() && i < stored.size(); ++i) {
        Container* const row = asContainer(&table.at(i));
        auto const* const storedRow = dynamic_cast<Container const*>(&stored.at(i));
        if (row && storedRow && typeid(*row) == typeid(Container) && !row->isEqual(*storedRow)) {
            ContainerDiff changes({}, nullptr);
            changes.diff(*row, *storedRow);
            complete &= changes.apply(*row);
        }
    }
    return complete && scope.goesOn();
}

bool applyModification(Container& target, std::string const& prefix, ContainerDiff::Item const& modified)
{
    FieldBase* const field = modified.getField();
    if (!field || !field->isValid()) {
        return true;
    }
    FieldBase* const counterpart = target.findFieldFromPath(prefix + modified.getFieldPath());
    if (!counterpart) {
        return false;
    }
    // Only a field that was added can be one of another type.
    if (counterpart->isDeletable() && !isSameKind(*counterpart, *field)) {
        return replaceField(*counterpart, *field);
    }
    NotificationScope const scope(counterpart, field);
    counterpart->copyValue(*field);
    auto* const table = scope.goesOn() ? dynamic_cast<FieldArrayBase*>(counterpart) : nullptr;
    auto const* const storedTable = table ? dynamic_cast<FieldArrayBase const*>(field) : nullptr;
    return !storedTable || restoreRows(*table, *storedTable);
}

} // namespace

bool ContainerDiff::apply(Container& target) const
{
    std::string const prefix = prefixOf(target);
    bool complete = true;
    // Stops when an observer destroys the target or this diff. When an observer only throws, the other entries are
    // applied all the same, and the exception goes on at the end.
    NotificationScope const scope(this, &target);
    Qv::AllSteps steps;
    auto const applyAll = [&](auto const& entries, auto applyEntry) {
        for (std::size_t i = 0; scope.goesOn() && i < entries.size(); ++i) {
            steps.run([&] { complete &= applyEntry(target, prefix, *entries[i]); });
        }
    };
    applyAll(m_removedFields.items(), applyRemoval);
    applyAll(m_addedFields.items(), applyAddition);
    applyAll(m_modifiedFields.items(), applyModification);
    steps.finish();
    return complete && scope.goesOn();
}

template class FieldArray<ContainerDiff::Item>;

} // namespace QvData
