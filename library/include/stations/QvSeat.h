#pragma once

#include "Qv/QvID.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/InterfaceFieldArray.h"
#include "extensions/IExtension.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "stations/IDevice.h"

#include <string>

namespace QvSim {

/// One operator station of a simulator: the modules and the devices with which one operator works. Belongs to the
/// simulation thread.
class QvSeat : public IExtension
{
public:
    static QvFactoryKey const kFactoryKey;

    explicit QvSeat(QvExtension* proxy);
    ~QvSeat() override;

    /// That of the seat's name.
    Qv::QvID getID() const;

    /// Each module once.
    void addModule(QvSmartInterface<ISimulatorModule> const& module);
    void removeModule(QvSmartInterface<ISimulatorModule> const& module);
    void clearModules();

    QvData::Field<QvExtension*> m_activeRole;
    QvData::FieldArray<QvData::Field<ISimulatorModule*>> m_modules;
    /// Handled by the modules of this seat and by no others.
    QvData::FieldArray<QvData::Field<IDevice*>> m_devices;
    QvData::Field<bool> m_applyFirstRole;
    /// As "parent.role", the most wanted first.
    QvData::FieldArray<QvData::Field<std::string>> m_preferredRoles;
};

} // namespace QvSim
