#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvID.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/InterfaceFieldArray.h"
#include "extensions/IExtension.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionList.h"
#include "objects/QvContentID.h"
#include "stations/IDevice.h"

#include <iosfwd>
#include <string>
#include <vector>

namespace QvSim {

class QvContentDispatcher;
class QvRole;

/// One operator station of a simulator: the modules and the devices with which one operator works. The role and seat
/// module hides the features of roles and the listed devices from the application's modules and gives them to a seat:
/// only the modules of the seat are offered them. Belongs to the simulation thread.
class QvSeat : public IExtension
{
public:
    static QvFactoryKey const kFactoryKey;

    explicit QvSeat(QvExtension* proxy);
    ~QvSeat() override;

    void onActive() override;
    void onInactive() override;
    /// Clears the active role of a seat that comes from a file: nobody plays the role of that time.
    void onLoaded(std::istream& stream, int version) override;

    /// Made from the seat's name. Any thread may ask for it.
    Qv::QvID getID() const;
    /// Offers this seat's extensions to its modules.
    QvContentDispatcher* getContentDispatcher() const;
    /// All extensions that are offered to the modules of this seat.
    Qv::QvArray<QvExtension*> getExtensions() const;
    /// The devices whose id names this seat.
    std::vector<QvContentID> getReferencedDevices() const;
    /// Whether the seat lists the device.
    bool isDeviceExclusive(QvSmartInterface<IDevice> const& device) const;

    /// Does nothing for a module that is listed already.
    void addModule(QvSmartInterface<ISimulatorModule> const& module);
    void removeModule(QvSmartInterface<ISimulatorModule> const& module);
    void clearModules();

    // For the role and seat module. A seat takes an extension once, and gives back only extensions that it has taken.

    bool _hasExtension(QvExtension const* extension) const;
    /// The devices that the seat has taken, without those that came with its role.
    std::vector<QvSmartInterface<IDevice>> _getTakenDevices();
    void _addExtension(QvExtension* extension);
    void _removeExtension(QvExtension* extension);
    void _applyRole(QvRole* role);
    /// Gives back the features that the role listed when it was applied.
    void _clearRole();
    /// Gives back one of the features.
    void _removeFeature(Qv::QvSmartPtr<QvExtension> const& feature);
    /// Takes the device if the seat lists it.
    void _applyDevice(QvSmartInterface<IDevice> const& device);
    void _clearDevice(QvSmartInterface<IDevice> const& device);
    /// Registers the listed modules that are in the application with the seat's dispatcher, and unregisters all others.
    void _onUpdateModules();
    /// The module is leaving the application.
    void _onRemoveModule(QvSmartInterface<ISimulatorModule> const& module);

    QvData::Field<QvExtension*> m_activeRole;
    QvData::FieldArray<QvData::Field<ISimulatorModule*>> m_modules;
    /// Handled by the modules of this seat and by no others.
    QvData::FieldArray<QvData::Field<IDevice*>> m_devices;
    QvData::Field<bool> m_applyFirstRole;
    /// Texts like "parent.role", the most wanted role first. The parent goes by its name in the simulation, which may
    /// differ from that in its file. A text that fits no role has no effect.
    QvData::FieldArray<QvData::Field<std::string>> m_preferredRoles;

private:
    using Modules = std::vector<QvSmartInterface<ISimulatorModule>>;

    void _onUpdateDevices();
    void _onUpdatePreferredRoles();

    Qv::QvSmartPtr<QvContentDispatcher> m_contentDispatcher;
    Modules m_registeredModules;
    std::vector<QvContentID> m_referencedDevices;
    QvData::DelegateConnection m_modulesObserver;
    QvData::DelegateConnection m_nameObserver;
    /// The extensions that the seat has taken.
    ExtensionList<Qv::QvSmartPtr<QvExtension>> m_taken;
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> m_roleFeatures;
};

} // namespace QvSim
