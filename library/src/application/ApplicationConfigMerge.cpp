// How a setup takes over the content and the changed settings of another one.

#include "Counterparts.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/ContainerDiff.h"
#include "QvData/WholeWork.h"
#include "application/ApplicationConfigImplementation.h"
#include "connections/ConnectionContainerExtension.h"
#include "connections/ConnectionRecords.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvExtensionSorter.h"
#include "modules/Configuration.h"
#include "objects/ExtensionTree.h"
#include "stations/QvSeat.h"

#include <algorithm>
#include <vector>

namespace QvSim {

namespace {

using HeldExtensions = std::vector<Qv::QvSmartPtr<QvExtension>>;
using Connections = QvContent::ConnectionContainerExtension;

void mergeChanges(
    char const* name, QvData::Container const& defaults, QvData::Container const& from, QvData::Container& to)
{
    QvData::ContainerDiff changes(name, nullptr);
    changes.diff(defaults, from);
    changes.apply(to);
}

/// Copies the settings in which `from` differs from its defaults. Not for connections: see mergeConnections().
void mergeSettings(QvExtension const& from, QvExtension& to)
{
    if (implementationAs<Connections>(&from)) {
        return;
    }
    auto const fresh = QvExtensionFactory::tryCreate(from.getCreationKey());
    if (fresh) {
        mergeChanges("inputsDiff", *fresh->getInputContainer(), *from.getInputContainer(), *to.getInputContainer());
        mergeChanges("appConfigParamsDiff", *fresh->getParameterContainer(), *from.getParameterContainer(),
            *to.getParameterContainer());
        // Connected fields show the values of their sources again.
        Qv::transferValues(QvExtensionSorter::instance().getConnectionsTo(&to));
    }
}

/// Adds the connections of `from` that `to` lacks. To be called when the content at their ends has been merged.
void mergeConnections(QvExtension const& from, QvExtension const& to)
{
    auto* const source = implementationAs<Connections>(&from);
    auto* const target = implementationAs<Connections>(&to);
    if (!source || !target) {
        return;
    }
    for (auto const* const record : source->getConnections().items()) {
        auto& known = target->getConnections();
        if (std::none_of(known.items().begin(), known.items().end(),
                [&](auto const* candidate) { return candidate->hasSameEnds(*record); })) {
            insertRecord(known, known.size(), [&](auto& added) { added.copyValue(*record); });
        }
    }
}

/// Each configuration has a list of its own, and so may each of several devices.
bool isKnownByName(QvExtension const& child)
{
    return implementationAs<QvContent::Configuration>(&child) ||
           (!implementationAs<Connections>(&child) &&
               child.getOwner()->findExtensionsByKey(child.getCreationKey(), false).size() > 1);
}

/// The extensions of this setup with the same type as `child`, to which merge() copies its settings. If there are none,
/// as for every node and seat, merge() moves the child itself.
HeldExtensions findCounterparts(QvExtension const& child, QvObject const& setup)
{
    QvFactoryKey const& key = child.getCreationKey();
    if (key.uuid.isNull() || implementationAs<ApplicationConfig>(&child) || implementationAs<QvSeat>(&child)) {
        return {};
    }
    // Connections extensions are searched at the top only: that of a node cannot connect the content of the main setup.
    bool const isSearchedBelow = !implementationAs<Connections>(&child);
    auto const found = setup.findExtensionsByKey(key, isSearchedBelow);
    HeldExtensions counterparts(found.begin(), found.end());
    if (isKnownByName(child)) {
        std::erase_if(counterparts, [&](auto const& other) { return other->getName() != child.getName(); });
    }
    return counterparts;
}

/// Inside an object that was merged, the same thing has the same type and name.
HeldExtensions findNamesake(QvExtension const& child, QvObject const& object)
{
    QvExtension* const found = object.findExtensionByName(child.getName(), false);
    return found && found->getCreationKey() == child.getCreationKey() ? HeldExtensions{found} : HeldExtensions{};
}

struct MovedChild
{
    Qv::QvSmartPtr<QvExtension> extension;
    Qv::QvSmartPtr<QvObject> target;
};

/// Copies the settings of the children of `from`, and lists those that have no counterpart in the setup.
void mergeChildren(QvObject const& from, QvObject& to, HeldExtensions& merged, Counterparts& counterparts,
    std::vector<MovedChild>& moved)
{
    bool const isInSetup = implementationAs<ApplicationConfig>(&to);
    for (auto const& child : holdChildren(from)) {
        HeldExtensions const found = isInSetup ? findCounterparts(*child, to) : findNamesake(*child, to);
        if (found.empty()) {
            moved.push_back({child, &to});
            continue;
        }
        for (auto const& counterpart : found) {
            mergeSettings(*child, *counterpart);
        }
        merged.push_back(child);
        counterparts[child.get()] = found.back();
        // Of several machines of one type only the same one takes over what the child holds.
        auto const same = std::find_if(
            found.begin(), found.end(), [&](auto const& other) { return other->getName() == child->getName(); });
        if (child->toObject() && same != found.end() && (*same)->toObject()) {
            mergeChildren(*child->toObject(), *(*same)->toObject(), merged, counterparts, moved);
        }
    }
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
    QvData::WholeWork work;
    mergeSettings(*source.getExtension(), *getProxy());

    QvObject& target = *getObjectProxy();
    HeldExtensions merged;
    // Also the other setup itself, each with the extension here that took over its settings.
    Counterparts counterparts{{source.getExtension(), getProxy()}};
    std::vector<MovedChild> moved;
    mergeChildren(*source.getObject(), target, merged, counterparts, moved);
    for (auto const& [child, newOwner] : moved) {
        if (QvObject* const owner = child->getOwner()) {
            owner->remove(child.get());
        }
        if (implementationAs<QvSeat>(child.get())) {
            Seat const present = getSeat(child->getName());
            if (!addSeat(child) && present) {
                counterparts[child.get()] = present.getExtension();
            }
        } else {
            newOwner->add(child.get());
        }
    }
    redirectPointers(&target, counterparts);
    for (auto const& child : merged) {
        redirectPointers(child.get(), counterparts);
        mergeConnections(*child, *counterparts.at(child.get()));
    }
    work.finish();
}

} // namespace QvSim
