// How a setup takes over the content and the changed settings of another one.

#include "Counterparts.h"
#include "QvData/ContainerDiff.h"
#include "application/ApplicationConfigImplementation.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/ExtensionTree.h"
#include "stations/QvSeat.h"

#include <vector>

namespace QvSim {

namespace {

using HeldExtensions = std::vector<Qv::QvSmartPtr<QvExtension>>;

void mergeChanges(
    char const* name, QvData::Container const& defaults, QvData::Container const& from, QvData::Container& to)
{
    QvData::ContainerDiff changes(name, nullptr);
    changes.diff(defaults, from);
    changes.apply(to);
}

/// Hands over what the one extension changed of its defaults.
void mergeSettings(QvExtension const& from, QvExtension& to)
{
    auto const fresh = QvExtensionFactory::create(from.getCreationKey());
    if (fresh) {
        mergeChanges("inputsDiff", *fresh->getInputContainer(), *from.getInputContainer(), *to.getInputContainer());
        mergeChanges("appConfigParamsDiff", *fresh->getParameterContainer(), *from.getParameterContainer(),
            *to.getParameterContainer());
    }
}

/// Those that take the settings of the other setup's child. Without any it comes over itself, as nodes and seats do.
HeldExtensions findCounterparts(QvExtension const& child, QvObject const& setup)
{
    QvFactoryKey const& key = child.getCreationKey();
    if (key.uuid.isNull() || implementationAs<ApplicationConfig>(&child) || implementationAs<QvSeat>(&child)) {
        return {};
    }
    auto const found = setup.findExtensionsByKey(key, true);
    return {found.begin(), found.end()};
}

} // namespace

void ApplicationConfigImplementation::merge(Handle other)
{
    if (!other) {
        return;
    }
    Handle const source(other.getObject()->clone());
    if (!source) {
        return;
    }
    mergeSettings(*source.getExtension(), *getProxy());

    QvObject& target = *getObjectProxy();
    HeldExtensions moved;
    // Those here that took the settings of a child.
    Counterparts counterparts;
    for (auto const& child : holdChildren(*source.getObject())) {
        HeldExtensions const found = findCounterparts(*child, target);
        for (auto const& counterpart : found) {
            mergeSettings(*child, *counterpart);
            counterparts[child.get()] = counterpart;
        }
        if (found.empty()) {
            moved.push_back(child);
        }
    }
    for (auto const& child : moved) {
        source.getObject()->remove(child.get());
        if (implementationAs<QvSeat>(child.get())) {
            addSeat(child);
        } else {
            target.add(child.get());
        }
    }
    redirectPointers(&target, counterparts);
}

} // namespace QvSim
