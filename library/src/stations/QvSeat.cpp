#include "stations/QvSeat.h"

#include "QvData/Metadata.h"
#include "extensions/QvExtension.h"

#include <algorithm>
#include <memory>

namespace QvSim {

QvFactoryKey const QvSeat::kFactoryKey{
    QvUuid("2af5f045-d4e6-495a-acba-567a455b6c54"), "Simulation", "Seat", "QvFoundationPlugin"};

namespace {

using ExtensionFields = QvData::FieldArray<QvData::Field<QvExtension*>>;

void describe(QvData::FieldArrayBase& array, char const* description)
{
    array.setDescription(description);
    array.setMetadata(QvData::kMetadataFieldArray, true);
}

void markElements(ExtensionFields& array)
{
    auto prototype = std::make_unique<QvData::Field<QvExtension*>>("default", nullptr);
    prototype->setInterfaceId(array.getInterfaceId());
    prototype->setMetadata(QvData::kMetadataArrayItem, true);
    array.setPrototype(std::move(prototype));
}

/// The index of the first element that points at the extension, or the number of elements.
std::size_t indexOf(ExtensionFields const& array, QvExtension const* extension)
{
    auto const& items = array.items();
    auto const item =
        std::find_if(items.begin(), items.end(), [&](auto const* field) { return field->getValue() == extension; });
    return static_cast<std::size_t>(item - items.begin());
}

} // namespace

QvSeat::QvSeat(QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_activeRole("Active role", proxy->getOutputContainer())
    , m_modules("Modules", proxy->getParameterContainer())
    , m_devices("Devices", proxy->getParameterContainer())
    , m_applyFirstRole("Apply first role", false, proxy->getParameterContainer())
    , m_preferredRoles("Preferred Roles", proxy->getParameterContainer())
{
    m_activeRole.setDescription("Role currently applied to this seat.");
    describe(m_modules.getArray(), "Modules of this seat.");
    markElements(m_modules.getArray());
    describe(m_devices.getArray(), "Devices handled exclusively by the modules on this seat.");
    markElements(m_devices.getArray());
    m_applyFirstRole.setDescription("The first role added to the application will be applied to this seat.");
    describe(m_preferredRoles, "Role to be applied to this seat, in order of priority.");
}

QvSeat::~QvSeat() = default;

Qv::QvID QvSeat::getID() const
{
    return Qv::QvID(getName());
}

void QvSeat::addModule(QvSmartInterface<ISimulatorModule> const& module)
{
    ExtensionFields& modules = m_modules.getArray();
    if (module && indexOf(modules, module.getExtension()) == modules.size()) {
        modules.add() = module.getExtension();
    }
}

void QvSeat::removeModule(QvSmartInterface<ISimulatorModule> const& module)
{
    if (module) {
        m_modules.getArray().remove(indexOf(m_modules.getArray(), module.getExtension()));
    }
}

void QvSeat::clearModules()
{
    m_modules.getArray().clear();
}

} // namespace QvSim
