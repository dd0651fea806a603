/*
 * Gives the rest of the library one static entry point to the content registry. Nearly every call
 * goes straight to the single ContentRegistryImplementation instance, so callers share one set of
 * extensions, ignore states and listeners. The lookups by raw ID add logic of their own: they
 * build on getExtensionsFromRawID, which also tries the other form of the ID.
 */
#include "objects/QvContentRegistry.h"

#include "ContentRegistryImplementation.h"
#include "application/ApplicationContext.h"
#include "extensions/QvExtension.h"

#include <algorithm>

namespace QvSim {

QvContentRegistry::Listener::~Listener() = default;

// The hooks have empty bodies, so a listener needs to supply only those for the events it cares
// about.
void QvContentRegistry::Listener::onExtensionRegistered(QvExtension*) {}

void QvContentRegistry::Listener::onExtensionIDChanged(QvExtension*, QvContentID const&) {}

void QvContentRegistry::Listener::onExtensionUnregistered(QvExtension*) {}

void QvContentRegistry::Listener::onIgnoreChanged(QvExtension*, bool) {}

void QvContentRegistry::Listener::onExtensionReplaced(QvExtension*, QvExtension*) {}

bool QvContentRegistry::registerExtension(QvExtension* extension)
{
    return ContentRegistryImplementation::instance().registerExtension(extension);
}

void QvContentRegistry::unregisterExtension(QvExtension* extension)
{
    ContentRegistryImplementation::instance().unregisterExtension(extension);
}

bool QvContentRegistry::updateExtensionId(QvExtension* extension, QvContentID const& previousID)
{
    return ContentRegistryImplementation::instance().updateExtensionId(extension, previousID);
}

void QvContentRegistry::replaceExtension(QvExtension* replaced, QvExtension* replacing)
{
    ContentRegistryImplementation::instance().replaceExtension(replaced, replacing);
}

void QvContentRegistry::ignoreExtension(QvExtension* extension)
{
    // Ignoring and unignoring share one method, and only the sign tells them apart: 1 here, -1 in
    // unignoreExtension.
    ContentRegistryImplementation::instance().ignoreExtension(extension, 1);
}

void QvContentRegistry::unignoreExtension(QvExtension* extension)
{
    ContentRegistryImplementation::instance().ignoreExtension(extension, -1);
}

// QvObject calls this after it has changed the owner, so the former one can no longer be read from
// the extension and has to be passed: null after an addition, the object itself after a removal.
void QvContentRegistry::_updateOwner(QvExtension* extension, QvObject const* formerOwner)
{
    ContentRegistryImplementation::instance().updateOwner(extension, formerOwner);
}

bool QvContentRegistry::isIgnored(QvExtension* extension)
{
    return ContentRegistryImplementation::instance().isIgnored(extension);
}

bool QvContentRegistry::isRegistered(QvContentID const& id)
{
    return getExtension(id) != nullptr;
}

QvExtension* QvContentRegistry::getExtension(QvContentID const& id)
{
    return ContentRegistryImplementation::instance().getExtension(id);
}

std::vector<QvExtension*> QvContentRegistry::getExtensionsFromRawID(
    std::pair<std::uint64_t, std::uint64_t> const& rawID)
{
    auto& registry = ContentRegistryImplementation::instance();
    auto const extensions = registry.getExtensionsFromRawID(rawID);
    // The other form is tried only when the first finds nothing, and the two results are never
    // merged. With one match for rawID and two for its other form, the caller gets just the one.
    return extensions.empty() ? registry.getExtensionsFromRawID(registry.getOtherRawID(rawID)) : extensions;
}

QvExtension* QvContentRegistry::getOnlyExtension(std::pair<std::uint64_t, std::uint64_t> const& rawID)
{
    auto const found = getExtensionsFromRawID(rawID);
    // Null means none or several: two extensions with the same raw ID give null, just as no match
    // does.
    return found.size() == 1 ? found.front() : nullptr;
}

bool QvContentRegistry::isInApplication(std::pair<std::uint64_t, std::uint64_t> const& rawID)
{
    auto const found = getExtensionsFromRawID(rawID);
    // One match inside an application is enough; without any match the answer is false.
    return std::any_of(found.begin(), found.end(),
        [](QvExtension const* extension) { return extension->getApplicationContext().isInApplication(); });
}

// Callers of getExtensionsFromRawID need not convert first, as it does so itself when the given
// form has no match.
std::pair<std::uint64_t, std::uint64_t> QvContentRegistry::getOtherRawID(
    std::pair<std::uint64_t, std::uint64_t> const& rawID)
{
    return ContentRegistryImplementation::instance().getOtherRawID(rawID);
}

void QvContentRegistry::addListener(Listener* listener, QvContentID const& id)
{
    ContentRegistryImplementation::instance().addListener(listener, id);
}

void QvContentRegistry::removeListener(Listener* listener, QvContentID const& id)
{
    ContentRegistryImplementation::instance().removeListener(listener, id);
}

} // namespace QvSim
