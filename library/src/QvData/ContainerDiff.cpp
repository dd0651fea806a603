#include "QvData/ContainerDiff.h"

#include "QvData/FieldArray.inl"

namespace QvData {

namespace {

Container* asContainer(FieldBase* field)
{
    return field && field->getType() == Types::kContainerType ? static_cast<Container*>(field) : nullptr;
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

} // namespace

// One recorded field

ContainerDiff::Item::Item(Qv::QvID const& id, Container* parent)
    : Container(id, parent)
    , m_fieldPath("fieldPath", this)
{
}

ContainerDiff::Item::~Item() = default;

void ContainerDiff::Item::set(FieldBase const& field, std::string const& prefix)
{
    if (FieldBase* const stored = m_storedField.get()) {
        // By position: a recorded field may bear the name of the path.
        for (iterator position = begin(); position != end(); ++position) {
            if (*position == stored) {
                erase(position);
                break;
            }
        }
    }
    m_storedField = field.clone(this);
    m_fieldPath = relativePath(field, prefix);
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
    auto const& children = source.getChildren();
    for (std::size_t i = 0; i < children.size(); ++i) {
        FieldBase* const counterpart = findLike(children[i]->getID(), i);
        // A recorded field may bear the name of the path, which comes first.
        if (counterpart && (counterpart != &m_fieldPath || i == 0)) {
            counterpart->initializeFrom(*children[i]);
        } else {
            m_storedField = children[i]->clone(this);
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
    for (FieldBase* const field : from.getChildren()) {
        auto const found = to.findField(field->getID());
        if (found == to.end()) {
            _addFieldRemoved(*field, fromPrefix);
            continue;
        }
        Container const* const container = asContainer(field);
        Container const* const counterpart = asContainer(*found);
        if (container && counterpart && !dynamic_cast<FieldArrayBase const*>(container)) {
            _diff(*container, *counterpart, fromPrefix, toPrefix);
        } else if (!field->isEqual(**found)) {
            _addFieldModified(**found, toPrefix);
        }
    }
    for (FieldBase const* const field : to.getChildren()) {
        if (from.findField(field->getID()) == from.end()) {
            _addFieldAdded(*field, toPrefix);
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

bool ContainerDiff::apply(Container& target) const
{
    std::string const prefix = prefixOf(target);
    bool complete = true;

    for (Field<std::string> const* const removed : m_removedFields.items()) {
        std::string const path = removed->getValue();
        if (path.empty() || path == getInvalidField().getPath()) {
            continue;
        }
        FieldBase* const field = target.findFieldFromPath(prefix + path);
        complete &= field && field->getParent()->removeField(field->getID());
    }

    for (Item const* const added : m_addedFields.items()) {
        FieldBase const* const field = added->getField();
        if (!field || !field->isValid()) {
            continue;
        }
        std::string const path = added->getFieldPath();
        std::size_t const lastDot = path.rfind('.');
        Container* const parent = lastDot == std::string::npos
                                      ? &target
                                      : asContainer(target.findFieldFromPath(prefix + path.substr(0, lastDot)));
        complete &= parent && field->clone(parent);
    }

    for (Item const* const modified : m_modifiedFields.items()) {
        FieldBase const* const field = modified->getField();
        if (!field || !field->isValid()) {
            continue;
        }
        FieldBase* const counterpart = target.findFieldFromPath(prefix + modified->getFieldPath());
        if (counterpart) {
            counterpart->copyValue(*field);
        }
        complete &= counterpart != nullptr;
    }
    return complete;
}

template class FieldArray<ContainerDiff::Item>;

} // namespace QvData
