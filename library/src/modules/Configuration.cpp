#include "modules/Configuration.h"

#include "QvData/Metadata.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const Configuration::kFactoryKey{
    QvSim::QvUuid("{48e129a4-935b-4ead-8d55-6cb58c6bad92}"), "Simulation", "Configuration", "QvFoundationPlugin"};

namespace {

/// Data of 20161023 and before has another layout.
constexpr int kInterfaceVersion = 20161024;

} // namespace

Configuration::Configuration(QvSim::QvExtension* proxy)
    : IExtension(proxy, kInterfaceVersion)
    , m_activate("Activate", false, proxy->getInputContainer())
    , m_activated("Activated", false, proxy->getOutputContainer())
    , m_extensionConfigurations("ExtensionConfigurations", proxy->getParameterContainer())
{
    QvSim::QvObject::setInstanceData(m_activate);
    QvSim::QvObject::setInstanceData(m_activated);
    m_activate.setMetadata(QvData::kMetadataReplicated, true);
}

Configuration::~Configuration() = default;

int Configuration::getRestoreStatePriority() const
{
    return 1;
}

Qv::QvArray<Configuration::ReferencedExtension> const& Configuration::getReferencedExtensions() const
{
    m_referencedExtensions.clear();
    m_referencedExtensions.reserve(m_extensionConfigurations.size());
    for (ConfigurationContainer* const container : m_extensionConfigurations.items()) {
        ReferencedExtension& reference = m_referencedExtensions.emplace_back();
        reference.extension.enableStrongReference(true);
        reference.extension = container->getExtensionField().getValue();
        reference.action = container->getActionField().getValue();
    }
    return m_referencedExtensions;
}

} // namespace QvContent
