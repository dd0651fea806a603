/*
 * Clones containers as plain data and copies descriptions, dimensions and valid ranges between
 * fields. cloneAsData() makes a parentless clone and then has specialised arrays of containers
 * replaced throughout the tree. copyDescription() changes a field that may be observed, so it asks
 * its NotificationScope after each step whether both fields still exist.
 */
#include "QvData/FieldUtilities.h"

#include "QvData/FieldArray.h"
#include "QvData/NotificationScope.h"
#include "QvData/ValueTypeList.h"
#include "extensions/QvExtension.h"

#include <typeinfo>
#include <utility>
#include <vector>

namespace QvData::FieldUtilities {

namespace {

/// Tried on a copy, which nobody observes.
template <class T>
bool holdsValue(std::pair<T, T> const& range, Field<T> const& field)
{
    // With a range of 0 to 10 and a value of 12, the test fails if setting the range moves the
    // copy's value.
    Field<T> copy(field);
    copy.setValidRange(range.first, range.second);
    return copy.getValue() == field.getValue();
}

template <class T>
void copyRange(Field<T> const& source, Field<T>& target, bool keepsValue)
{
    // For value types without ranges the whole body drops out at compile time.
    if constexpr (requires { target.clearValidRange(); }) {
        std::pair<T, T> range, former;
        bool const isOn = source.getValidRange(range.first, range.second);
        bool const wasOn = target.getValidRange(former.first, former.second);
        if (!isOn) {
            // A range equal to the target's is not set again. If keepsValue is set and the range
            // would alter the value, the target keeps the range it had.
            target.clearValidRange();
        } else if ((!wasOn || !(range == former)) && (!keepsValue || holdsValue(range, target))) {
            target.setValidRange(range.first, range.second);
        }
    }
}

} // namespace

std::unique_ptr<Container> cloneAsData(Container const& container)
{
    std::unique_ptr<Container> copy(static_cast<Container*>(container.clone(nullptr)));
    _checkAndChangeFieldArrayifNecessary(copy.get());
    return copy;
}

void _checkAndChangeFieldArrayifNecessary(Container* container)
{
    // A copy of the list, because replacing an array below changes the container's own list during
    // the loop.
    const std::vector<FieldBase*> children = container->getChildren();
    for (FieldBase* const child : children) {
        if (child->getType() != Types::kContainerType)
            continue;
        auto* const array = dynamic_cast<FieldArrayBase*>(child);
        if (!array) {
            _checkAndChangeFieldArrayifNecessary(static_cast<Container*>(child));
            continue;
        }
        // Arrays that are plain already stay, and so do those not marked deletable, since the code
        // below deletes the old array.
        if (array->getItemType() != Types::kContainerType || typeid(*array) == typeid(FieldArray<Container>) ||
            !array->isDeletable())
            continue;

        // The order matters: the old array leaves the container before its clone enters under the
        // same ID, and it is deleted at the end of the pass, when the clone no longer needs it.
        // The recursion then treats arrays inside the clone.
        const std::unique_ptr<FieldArrayBase> replaced(array);
        array->setParent(nullptr);
        _checkAndChangeFieldArrayifNecessary(array->_cloneForSerialization(array->getID(), container));
    }
}

bool copyDescription(FieldBase const& source, FieldBase& target, bool keepsValue)
{
    NotificationScope const scope(&target, &source);
    target.setDescription(source.getDescription());
    if (scope.goesOn()) {
        target.setPhysicalDimension(source.getPhysicalDimension());
    }
    // The visitor finds T from the source alone, so the cast of the target is valid only if both
    // have the same class.
    if (scope.goesOn() && typeid(source) == typeid(target)) {
        FieldValueTypes::visit(source,
            [&]<class T>(Field<T> const& typed) { copyRange(typed, static_cast<Field<T>&>(target), keepsValue); });
    }
    // False tells the caller that an observer ended the work and the fields must not be touched.
    return scope.goesOn();
}

bool isTopLevelContainer(FieldBase const* field)
{
    QvSim::QvExtension const* const extension = field->getOwnerExtension();
    return extension && (field == extension->getInputContainer() || field == extension->getOutputContainer() ||
                            field == extension->getParameterContainer());
}

} // namespace QvData::FieldUtilities
