#pragma once

#include "Qv/QvArray.h"
#include "QvData/Field.h"
#include "extensions/IExtension.h"
#include "extensions/IExtensionState.h"
#include "extensions/QvFactoryKey.h"
#include "modules/ConfigurationContainer.h"
#include "objects/QvContentReference.h"

namespace QvContent {

/// Names a set of extensions and says what happens to each of them while it is active. Belongs to the simulation
/// thread.
class Configuration : public QvSim::IExtension, public QvSim::IExtensionState
{
public:
    struct ReferencedExtension
    {
        /// Strong: it finds the extension also while the content leaves it out.
        QvSim::QvContentReference extension;
        eConfigurationAction action = eConfigurationAction::kModify;
    };

    static QvSim::QvFactoryKey const kFactoryKey;

    explicit Configuration(QvSim::QvExtension* proxy);
    ~Configuration() override;

    /// Before all content but the one that loads the others.
    int getRestoreStatePriority() const override;

    /// In the order of addition. The array stays valid until the next call.
    Qv::QvArray<ReferencedExtension> const& getReferencedExtensions() const;

    /// Set it to ask for activation or deactivation.
    QvData::Field<bool>& getActivateField() { return m_activate; }

    QvData::Field<bool>& getActivatedField() { return m_activated; }

    QvData::FieldArray<ConfigurationContainer>& getExtensionConfigurations() { return m_extensionConfigurations; }

private:
    QvData::Field<bool> m_activate;
    QvData::Field<bool> m_activated;
    QvData::FieldArray<ConfigurationContainer> m_extensionConfigurations;
    mutable Qv::QvArray<ReferencedExtension> m_referencedExtensions;
};

} // namespace QvContent
