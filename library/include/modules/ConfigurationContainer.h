#pragma once

#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "modules/eConfigurationAction.h"

namespace QvContent {

/// The record that a configuration keeps of one extension: what happens to it, and the recorded changes of its inputs
/// and parameters, both ways. Belongs to the simulation thread.
class ConfigurationContainer : public QvData::Container
{
public:
    ConfigurationContainer(Qv::QvID const& id, QvData::Container* parent);
    ~ConfigurationContainer() override;

    using QvData::Container::operator=;

    QvData::Field<QvSim::QvExtension*>& getExtensionField() { return m_extension; }

    QvData::Field<eConfigurationAction>& getActionField() { return m_action; }

private:
    QvData::Field<QvSim::QvExtension*> m_extension;
    QvData::Field<eConfigurationAction> m_action;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConfigurationContainer>;
