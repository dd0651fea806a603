#include "QvData/FieldUtilities.h"

#include "QvData/FieldArray.h"
#include "extensions/QvExtension.h"

#include <typeinfo>
#include <vector>

namespace QvData::FieldUtilities {

std::unique_ptr<Container> cloneAsData(Container const& container)
{
    std::unique_ptr<Container> copy(static_cast<Container*>(container.clone(nullptr)));
    _checkAndChangeFieldArrayifNecessary(copy.get());
    return copy;
}

void _checkAndChangeFieldArrayifNecessary(Container* container)
{
    const std::vector<FieldBase*> children = container->getChildren();
    for (FieldBase* const child : children) {
        if (child->getType() != Types::kContainerType)
            continue;
        auto* const array = dynamic_cast<FieldArrayBase*>(child);
        if (!array) {
            _checkAndChangeFieldArrayifNecessary(static_cast<Container*>(child));
            continue;
        }
        if (array->getItemType() != Types::kContainerType || typeid(*array) == typeid(FieldArray<Container>) ||
            !array->isDeletable())
            continue;

        const std::unique_ptr<FieldArrayBase> replaced(array);
        array->setParent(nullptr);
        _checkAndChangeFieldArrayifNecessary(array->_cloneForSerialization(array->getID(), container));
    }
}

bool isTopLevelContainer(FieldBase const* field)
{
    QvSim::QvExtension const* const extension = field->getOwnerExtension();
    return extension && (field == extension->getInputContainer() || field == extension->getOutputContainer() ||
                            field == extension->getParameterContainer());
}

} // namespace QvData::FieldUtilities
