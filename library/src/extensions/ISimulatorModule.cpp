/*
 * Gives simulator modules their base class: empty handlers for the application's events and a
 * field type registered for the interface. Priorities and managed extensions are not kept here but
 * passed on to the QvSimulatorModule proxy.
 */
#include "extensions/ISimulatorModule.h"

#include "QvData/RegisterInterfaceFieldType.h"
#include "application/QvSimulatorModule.h"

namespace QvSim {

namespace {

QvData::Types::RegisterInterfaceFieldType<ISimulatorModule> const sFieldType(
    "QvSim::ISimulatorModule", "Simulator Module");

constexpr int kRestoreStatePriority = 9;

} // namespace

// Must stay below sFieldType: within one source file, dynamic initialization follows the order of
// definition, and the ID is read from that object.
Qv::QvID const ISimulatorModule::kFieldTypeId = sFieldType.getID();

IExtensionState::~IExtensionState() = default;

// The proxy is kept a second time under its derived type, so the calls below need no cast.
ISimulatorModule::ISimulatorModule(QvSimulatorModule* proxy, int version)
    : IExtension(proxy, version)
    , m_moduleProxy(proxy)
{
}

ISimulatorModule::ISimulatorModule(
    QvSimulatorModule* proxy, int preUpdatePriority, int updatePriority, int postUpdatePriority, int version)
    : ISimulatorModule(proxy, version)
{
    // The delegated constructor has already bound the proxy and accepts null, so null is tested
    // here again.
    if (proxy) {
        proxy->_setPriorities(preUpdatePriority, updatePriority, postUpdatePriority);
    }
}

ISimulatorModule::~ISimulatorModule() = default;

void ISimulatorModule::onAddToApplication(QvApplication*) {}

void ISimulatorModule::onPreUpdate(eApplicationMode) {}

void ISimulatorModule::onUpdate(eApplicationMode) {}

void ISimulatorModule::onPostUpdate(eApplicationMode) {}

void ISimulatorModule::onRemoveFromApplication(QvApplication*) {}

void ISimulatorModule::onExtensionAdded(QvExtension*) {}

void ISimulatorModule::onExtensionRemoved(QvExtension*) {}

void ISimulatorModule::onFillSimulationState(Qv::QvSmartPtr<QvSimulationState>) const {}

void ISimulatorModule::onApplicationModeChange(eApplicationMode, eApplicationMode) {}

int ISimulatorModule::getRestoreStatePriority() const
{
    return kRestoreStatePriority;
}

QvApplication* ISimulatorModule::getApplication() const
{
    // Null without a proxy; the three calls below need one.
    return m_moduleProxy ? m_moduleProxy->getApplication() : nullptr;
}

void ISimulatorModule::_addManagedExtension(QvExtension* extension)
{
    m_moduleProxy->_addManagedExtension(extension);
}

void ISimulatorModule::_removeManagedExtension(QvExtension* extension)
{
    m_moduleProxy->_removeManagedExtension(extension);
}

void ISimulatorModule::_sortManagedExtensions()
{
    m_moduleProxy->_sortManagedExtensions();
}

} // namespace QvSim
