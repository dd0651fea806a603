#include "modules/ConfigurationContainer.h"

#include "Qv/QvEnum.h"
#include "QvData/ContainerDiff.h"
#include "QvData/FieldArray.inl"

template class QvData::FieldArray<QvContent::ConfigurationContainer>;

namespace QvContent {

namespace {

Qv::QvEnum::Register const sActions(
    QvSim::QvEnumTable::EnumType(&typeid(eConfigurationAction), "Configuration::eExtensionAction")
        .addValue(eConfigurationAction::kModify, "Modify")
        .addValue(eConfigurationAction::kRemoveOnActivation, "Remove on activation")
        .addValue(eConfigurationAction::kAddOnActivation, "Add on activation"));

} // namespace

ConfigurationContainer::ConfigurationContainer(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_extension("Extension", this)
    , m_action("Action", eConfigurationAction::kModify, this)
{
    m_extension.enableStrongReference(true);
    for (char const* const changes :
        {"ApplyInputsData", "ApplyParametersData", "UnapplyInputsData", "UnapplyParametersData"}) {
        (new QvData::ContainerDiff(changes, this))->_setDeletable(true);
    }
}

ConfigurationContainer::~ConfigurationContainer() = default;

} // namespace QvContent
