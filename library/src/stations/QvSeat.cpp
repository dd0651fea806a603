/*
 * Keeps a seat's dispatcher in step with its listed modules and with the extensions that reach it
 * through a role or as exclusive devices. Field observers start the update methods, which compare
 * a list with what was registered or referenced before. Roles and devices go through _addExtension
 * and _removeExtension, which share m_taken: what is in it has been unignored in the registry and
 * offered to the dispatcher. m_roleFeatures tells what came with the role from what came as a
 * device. One role must be cleared before the next is applied.
 */
#include "stations/QvSeat.h"

#include "ExtensionPointers.h"
#include "Qv/AllSteps.h"
#include "QvData/WholeWork.h"
#include "application/ApplicationContext.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "stations/QvRole.h"

#include <algorithm>
#include <utility>

namespace QvSim {

QvFactoryKey const QvSeat::kFactoryKey{QvUuid(TypeUuids::kSeat), "Simulation", "Seat", "QvFoundationPlugin"};

namespace {

void describe(QvData::FieldArrayBase& array, char const* description)
{
    array.setDescription(description);
    array.setMetadata(QvData::kMetadataFieldArray, true);
}

void markElements(ExtensionPointers& array)
{
    auto prototype = makePrototype(array);
    prototype->setMetadata(QvData::kMetadataArrayItem, true);
    array.setPrototype(std::move(prototype));
}

template <class List, class Value>
bool contains(List const& list, Value const& value)
{
    return std::find(list.begin(), list.end(), value) != list.end();
}

IDevice* findDevice(QvContentID const& id)
{
    return implementationAs<IDevice>(QvContentRegistry::getExtension(id));
}

} // namespace

QvSeat::QvSeat(QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_activeRole("Active role", proxy->getOutputContainer())
    , m_modules("Modules", proxy->getParameterContainer())
    , m_devices("Devices", proxy->getParameterContainer())
    , m_applyFirstRole("Apply first role", false, proxy->getParameterContainer())
    , m_preferredRoles("Preferred Roles", proxy->getParameterContainer())
    , m_contentDispatcher(new QvContentDispatcher)
{
    m_activeRole.setDescription("Role currently applied to this seat.");
    describe(m_modules.getArray(), "Modules of this seat.");
    markElements(m_modules.getArray());
    describe(m_devices.getArray(), "Devices handled exclusively by the modules on this seat.");
    markElements(m_devices.getArray());
    m_applyFirstRole.setDescription("The first role added to the application will be applied to this seat.");
    describe(m_preferredRoles, "Role to be applied to this seat, in order of priority.");

    m_preferredRoles.FieldBase::addObserver([this](QvData::FieldBase const&) { _onUpdatePreferredRoles(); });
    auto const updateDevices = [this](QvData::FieldBase const&) { _onUpdateDevices(); };
    m_devices.getArray().addObserver(updateDevices);
    // A new name must reach the devices as well, because _onUpdateDevices writes it into them.
    m_nameObserver = proxy->getFieldsContainer()->getNameField().addObserver(updateDevices);
}

// The name field belongs to the proxy, and its observer holds a pointer to this seat.
QvSeat::~QvSeat()
{
    m_nameObserver.destroy();
}

void QvSeat::onActive()
{
    // Keeps a second activation from leaving two observers. The update afterwards catches up on
    // changes made while none was listening.
    m_modulesObserver.destroy();
    m_modulesObserver = m_modules.getArray().addObserver([this](QvData::FieldBase const&) { _onUpdateModules(); });
    _onUpdateModules();
}

void QvSeat::onInactive()
{
    m_modulesObserver.destroy();
}

void QvSeat::onLoaded(std::istream&, int)
{
    // A loaded active role was only read, not applied through _applyRole, so outside an
    // application it is dropped.
    if (!getApplicationContext().isInApplication()) {
        m_activeRole = static_cast<QvExtension*>(nullptr);
    }
}

// Made from the name on each call, so renaming the seat changes its id.
Qv::QvID QvSeat::getID() const
{
    return Qv::QvID(getProxy()->getFieldsContainer()->_getNameOnAnyThread());
}

// Modules

void QvSeat::addModule(QvSmartInterface<ISimulatorModule> const& module)
{
    ExtensionPointers& modules = m_modules.getArray();
    if (module && indexOf(modules, module.getExtension()) == modules.size()) {
        QvData::WholeWork work;
        modules.add() = module.getExtension();
        // Called directly because a seat that isn't active has no observer on the list.
        _onUpdateModules();
        work.finish();
    }
}

void QvSeat::removeModule(QvSmartInterface<ISimulatorModule> const& module)
{
    if (module) {
        m_modules.getArray().remove(indexOf(m_modules.getArray(), module.getExtension()));
        _onUpdateModules();
    }
}

void QvSeat::clearModules()
{
    m_modules.getArray().clear();
    _onUpdateModules();
}

// Modules without an application and repeated entries are left out. With A and B registered and B
// and C listed, A is unregistered, then B and C are registered, B once more. If unregistering A
// leads to a nested call with an empty list, B and C are skipped here.
void QvSeat::_onUpdateModules()
{
    Modules listed;
    for (ExtensionPointer const* const item : m_modules.getArray().items()) {
        QvSmartInterface<ISimulatorModule> const module(item->getValue());
        if (module && module->getApplication() && !contains(listed, module)) {
            listed.push_back(module);
        }
    }
    // The calls below reach modules, which may change the list of modules. So each call asks what the list says by
    // then.
    Modules const former = std::exchange(m_registeredModules, listed);
    for (auto const& module : former) {
        if (!contains(m_registeredModules, module)) {
            m_contentDispatcher->unRegisterModule(module);
        }
    }
    for (auto const& module : listed) {
        if (contains(m_registeredModules, module)) {
            m_contentDispatcher->registerModule(module);
        }
    }
}

// Leaves the entry in the Modules list; erasing from m_registeredModules first makes a repeated
// call do nothing.
void QvSeat::_onRemoveModule(QvSmartInterface<ISimulatorModule> const& module)
{
    if (std::erase(m_registeredModules, module) > 0) {
        m_contentDispatcher->unRegisterModule(module);
    }
}

// Devices

bool QvSeat::isDeviceExclusive(QvSmartInterface<IDevice> const& device) const
{
    auto const& items = m_devices.getArray().items();
    return device && std::any_of(items.begin(), items.end(), [&](ExtensionPointer const* item) {
        return item->getContentId() == device.getExtension()->getContentID();
    });
}

// Former and listed ids are walked together, so dropped devices lose the seat name. With D1 and D2
// before and D2 and D3 now, D1 gets an empty string and the others the name; D2 is written twice.
// Ids are kept instead of pointers, so a device is looked up anew before it is touched.
void QvSeat::_onUpdateDevices()
{
    std::vector<QvContentID> listed;
    for (ExtensionPointer const* const item : m_devices.getArray().items()) {
        if (findDevice(item->getContentId())) {
            listed.push_back(item->getContentId());
        }
    }
    // The devices have observers, which may change the list of devices. So each device gets what the list says by then.
    auto changed = std::exchange(m_referencedDevices, listed);
    changed.insert(changed.end(), listed.begin(), listed.end());
    for (QvContentID const& id : changed) {
        if (IDevice* const device = findDevice(id)) {
            device->m_deviceID.m_seatId = contains(m_referencedDevices, id) ? getName() : std::string();
        }
    }
}

void QvSeat::_onUpdatePreferredRoles()
{
    // Cleared first, so that a corrected name loses its message. Only a dot is looked for: "Pilot"
    // is reported, "Cockpit.Pilot" isn't. A reported name stays in the list.
    getProxy()->clearErrors();
    for (std::size_t i = 0; i < m_preferredRoles.size(); ++i) {
        std::string const& role = m_preferredRoles[i].getValue();
        if (role.find('.') == std::string::npos) {
            getProxy()->addError("Error: preferred Role at index " + std::to_string(i) + " '" + role +
                                     "' is malformed, it should be in the form <Parent>.<role>",
                false);
        }
    }
}

// What the role and seat module gives

QvContentDispatcher* QvSeat::getContentDispatcher() const
{
    return m_contentDispatcher.get();
}

Qv::QvArray<QvExtension*> QvSeat::getExtensions() const
{
    return m_contentDispatcher->getAllExtensions();
}

std::vector<QvContentID> QvSeat::getReferencedDevices() const
{
    return m_referencedDevices;
}

bool QvSeat::_hasExtension(QvExtension const* extension) const
{
    return m_taken.contains(extension);
}

std::vector<QvSmartInterface<IDevice>> QvSeat::_getTakenDevices()
{
    std::vector<QvSmartInterface<IDevice>> devices;
    for (auto const& extension : m_taken.get()) {
        if (!contains(m_roleFeatures, extension)) {
            devices.emplace_back(extension);
        }
    }
    return devices;
}

void QvSeat::_addExtension(QvExtension* extension)
{
    if (!extension || _hasExtension(extension)) {
        return;
    }
    // Recorded first, so a nested call for the same extension returns early.
    m_taken.add(extension);
    // The registry first: modules that are offered the extension look up references to it. Its count of ignores may be
    // below zero until the application's dispatcher ignores the extension, too.
    Qv::AllSteps steps;
    steps.run([&] { QvContentRegistry::unignoreExtension(extension); });
    // An extension whose owner was added before is in the dispatcher already.
    if (!m_contentDispatcher->_contains(extension)) {
        steps.run([&] { m_contentDispatcher->addExtension(extension); });
    }
    steps.finish();
}

// Undoes _addExtension in reverse order: the dispatcher gives up the extension before the registry
// ignores it. An extension that wasn't taken is left alone, so calling twice doesn't upset the
// count of ignores.
void QvSeat::_removeExtension(QvExtension* extension)
{
    if (auto const taken = m_taken.take(extension)) {
        Qv::AllSteps steps;
        steps.run([&] { m_contentDispatcher->removeExtension(extension); });
        steps.run([&] { QvContentRegistry::ignoreExtension(extension); });
        steps.finish();
    }
}

// Expects a non-null role and a seat without one: m_roleFeatures is overwritten, and features of a
// former role would stay taken.
void QvSeat::_applyRole(QvRole* role)
{
    m_roleFeatures = role->_getFeaturesForSeats();
    // The loop uses a copy, as _removeFeature may change the member while features are being
    // added.
    auto const features = m_roleFeatures;
    Qv::AllSteps steps;
    for (auto const& feature : features) {
        steps.run([&] { _addExtension(feature.get()); });
    }
    // Set last, so whoever observes the active role finds its features already handled.
    steps.run([&] { m_activeRole = role->getProxy(); });
    steps.finish();
}

void QvSeat::_clearRole()
{
    auto const features = std::exchange(m_roleFeatures, {});
    Qv::AllSteps steps;
    for (auto const& feature : features) {
        steps.run([&] { _removeExtension(feature.get()); });
    }
    steps.run([&] { m_activeRole = static_cast<QvExtension*>(nullptr); });
    steps.finish();
}

// Takes away one feature while the role stays active; without the first step it would still be
// listed as the role's.
void QvSeat::_removeFeature(Qv::QvSmartPtr<QvExtension> const& feature)
{
    m_roleFeatures.eraseAll(feature);
    _removeExtension(feature.get());
}

void QvSeat::_applyDevice(QvSmartInterface<IDevice> const& device)
{
    if (isDeviceExclusive(device)) {
        _addExtension(device.getExtension());
    }
}

// Doesn't ask isDeviceExclusive: a device struck off the list meanwhile must still be given back.
void QvSeat::_clearDevice(QvSmartInterface<IDevice> const& device)
{
    _removeExtension(device.getExtension());
}

} // namespace QvSim
