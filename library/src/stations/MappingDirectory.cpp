/*
 * Copies the ids of control interfaces and the targets of device mappings into two maps, so that
 * queries need only the mutex and do not touch the content. Extensions that arrive are copied and
 * then observed, and each change of an observed field runs update() again. Removal ends the
 * observers before it erases the copies.
 */
#include "MappingDirectory.h"

#include "EndObservers.h"
#include "Names.h"
#include "extensions/QvInputOutputContainer.h"
#include "stations/ControlInterface.h"
#include "stations/DeviceMapping.h"

#include <mutex>

namespace QvSim {

MappingDirectory::~MappingDirectory()
{
    // The observers call update() on this object and must not outlive it.
    for (auto& [extension, observers] : m_observers) {
        endObservers(observers);
    }
}

void MappingDirectory::onExtensionAdded(QvExtension* extension)
{
    if (implementationAs<ControlInterface>(extension) || implementationAs<DeviceMapping>(extension)) {
        update(extension);
        observe(extension);
    }
}

void MappingDirectory::onExtensionUnignored(QvExtension* extension)
{
    update(extension);
}

void MappingDirectory::onExtensionRemoved(QvExtension* extension)
{
    // An extension that was never observed has no entry here, and the maps are left alone.
    auto observers = m_observers.extract(extension);
    if (observers.empty()) {
        return;
    }
    // Ended first, so that no late change can write a copy back after the erase.
    endObservers(observers.mapped());
    std::lock_guard const lock(m_mutex);
    // For an extension of the other type the key is null, which erases nothing, as update() stores
    // no null keys.
    m_controlInterfaces.erase(implementationAs<ControlInterface>(extension));
    m_mappings.erase(implementationAs<DeviceMapping>(extension));
}

void MappingDirectory::observe(QvExtension* extension)
{
    auto& observers = m_observers[extension];
    auto const follow = [&](QvData::FieldBase const& field) {
        observers.push_back(field.addObserver([this, extension](QvData::FieldBase const&) { update(extension); }));
    };
    follow(extension->getParameter("Control ID"));
    QvObject const* const owner = extension->getOwner();
    // Only the copy of a control interface holds the owner's name. That of a mapping holds just
    // the pointer to the owner.
    if (owner && implementationAs<ControlInterface>(extension)) {
        follow(owner->getFieldsContainer()->getNameField());
    }
}

void MappingDirectory::update(QvExtension const* extension)
{
    if (auto const* const controlInterface = implementationAs<ControlInterface>(extension)) {
        ControlInterfaceID const id{controlInterface->getControlID(), parentNameOf(*controlInterface, "")};
        std::lock_guard const lock(m_mutex);
        m_controlInterfaces[controlInterface] = id;
    } else if (auto const* const mapping = implementationAs<DeviceMapping>(extension)) {
        std::lock_guard const lock(m_mutex);
        m_mappings[mapping] = {extension->getOwner(), mapping->m_controlID.getValue()};
    }
}

std::optional<ControlInterfaceID> MappingDirectory::identify(ControlInterface const* controlInterface) const
{
    std::lock_guard const lock(m_mutex);
    auto const found = m_controlInterfaces.find(controlInterface);
    return found != m_controlInterfaces.end() ? std::optional(found->second) : std::nullopt;
}

std::set<QvExtension const*> MappingDirectory::findPresetsFor(std::string const& controlID) const
{
    std::set<QvExtension const*> presets;
    std::lock_guard const lock(m_mutex);
    for (auto const& [mapping, target] : m_mappings) {
        // An empty id matches nothing, even if some mappings have an empty one too. A preset with
        // two fitting mappings is in the set once.
        if (!controlID.empty() && target.controlID == controlID) {
            presets.insert(target.preset);
        }
    }
    return presets;
}

} // namespace QvSim
