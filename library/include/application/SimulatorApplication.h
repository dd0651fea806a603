#pragma once

#include "QvData/Field.h"
#include "QvData/InterfaceField.h"
#include "application/ApplicationConfig.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <string>

namespace QvSim {

/// One application of a simulator description: on which host it runs and with which setup. An unsuitable setup is an
/// error of the extension. Belongs to the thread that edits the description.
class SimulatorApplication : public IExtension
{
public:
    static QvFactoryKey const kFactoryKey;
    static Qv::QvID const kFieldTypeId;

    explicit SimulatorApplication(QvExtension* proxy, int version = 0);
    ~SimulatorApplication() override;

    QvData::Field<std::string> m_hostname;
    /// A setup node, or a setup that has none.
    QvData::Field<ApplicationConfig*> m_setup;

private:
    void _validate();
};

} // namespace QvSim
