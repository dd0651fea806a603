/*
 * Decides which configurations are switched on and applies or takes back their references. Wishes
 * are gathered in two request sets, and processRequests() carries them out in turns until a turn
 * raises no new ones. Switching a configuration goes through its references one by one and enters
 * in m_extensions what each does to its extension. Observers run in between and may remove or
 * switch other configurations, so the steps work on copies, hold what they use and check again
 * before they go on. follow() bypasses the requests and brings configurations directly to given
 * states.
 */
#include "ConfigurationsState.h"

#include "Qv/AllSteps.h"
#include "Qv/DepthGuard.h"
#include "Qv/FlagGuard.h"
#include "Qv/HoldIfOwned.h"
#include "QvPlatform/Log.h"
#include "ReferenceIndex.h"
#include "distribution/UnownedChanges.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace QvContent {

using QvSim::implementationAs;
using QvSim::QvExtension;

namespace {

/// Sorts the requests alike in all processes, so that of two conflicting configurations all activate the same one. A
/// configuration comes after those that switch it, as it does on the master: slaves get all requests at once.
std::vector<QvSim::QvSmartInterface<Configuration>> inCommonOrder(ConfigurationsState::Configurations const& requests)
{
    std::vector<QvSim::QvSmartInterface<Configuration>> ordered(requests.begin(), requests.end());
    // The runtime ids give the basic order. The partition below is stable, so configurations that
    // are settled in the same round stay sorted by id.
    std::ranges::sort(ordered, {},
        [](auto const& configuration) { return configuration.getExtension()->getContentID().getRuntimeIDAsWords(); });
    // Each round collects what the remaining configurations switch and moves those that none of
    // them switches to the front. If A switches B and B switches C, the sorted list C, B, A
    // becomes A, C, B in the first round and A, B, C in the second.
    for (auto first = ordered.begin(); first != ordered.end();) {
        std::set<QvExtension const*> switched;
        for (auto configuration = first; configuration != ordered.end(); ++configuration) {
            for (ConfigurationContainer const* const reference :
                (*configuration)->getExtensionConfigurations().items()) {
                switched.insert(reference->getExtensionField().getValue());
            }
        }
        auto const next = std::stable_partition(first, ordered.end(),
            [&](auto const& configuration) { return !switched.contains(configuration.getExtension()); });
        if (next == first) {
            break; // The rest switch each other in a circle.
        }
        first = next;
    }
    return ordered;
}

} // namespace

ConfigurationsState::ConfigurationsState() = default;
ConfigurationsState::~ConfigurationsState() = default;

void ConfigurationsState::addDispatcher(QvSim::QvContentDispatcher const* dispatcher)
{
    m_extensions.addDispatcher(dispatcher);
}

void ConfigurationsState::removeDispatcher(QvSim::QvContentDispatcher const* dispatcher)
{
    m_extensions.removeDispatcher(dispatcher);
}

// Configurations that come and go

void ConfigurationsState::onAddConfiguration(Configuration* configuration)
{
    configuration->m_state = this;
    mConfigurations.emplace(configuration);
    configuration->_enableObservers(mEditing);
    // resume() takes the flag from the stored field, so it must not run for a configuration that
    // is switched on already.
    if (!configuration->m_isSwitchedOn) {
        resume(*configuration);
    }
    Qv::AllSteps steps;
    enter(*configuration, steps);
    // A configuration that arrives with its wish set is handled at once. Forcing this means that
    // it is not refused outside editing mode.
    if (configuration->m_activate.getValue()) {
        steps.run([&] { processRequests(true); });
    }
    steps.finish();
}

// Differs from onAddConfiguration() in that the stored field decides in any case whether the
// configuration is on, and that requests are only queued, not processed.
void ConfigurationsState::onRestored(Configuration* configuration)
{
    m_hasUntoldChanges = true;
    resume(*configuration);
    Qv::AllSteps steps;
    enter(*configuration, steps);
    steps.finish();
}

/// Fields that were loaded, received or restored may say that the configuration is active. Then its extensions have the
/// changes already.
void ConfigurationsState::resume(Configuration& configuration)
{
    configuration.m_isSwitchedOn = configuration.m_activated.getValue();
    for (ConfigurationContainer* const reference : configuration.m_extensionConfigurations.items()) {
        reference->_resume(configuration.m_isSwitchedOn);
    }
}

/// Reads from the fields of the configuration whether it asks to be switched, and what it does to its extensions.
void ConfigurationsState::enter(Configuration& configuration, Qv::AllSteps& steps)
{
    // Older requests and errors belong to earlier field values, so they go before the fields are
    // read.
    clearRequests(&configuration);
    configuration.m_errors.clear();
    onReferencesChanged(&configuration);
    bool const isWanted = configuration.m_activate.getValue();
    // Only a difference makes a request: wanted but inactive asks for activation, active but not
    // wanted asks for deactivation. If both agree there is nothing to do.
    if (isWanted != configuration.isActive()) {
        onActivateChanged(&configuration, isWanted);
    }
    steps.run([&] { m_extensions.setAll(&configuration, usesOf(configuration)); });
}

void ConfigurationsState::onRemoveConfiguration(Configuration* configuration)
{
    // The sets below may hold the last other pointers to the configuration, which is still used
    // after it has been erased from them.
    QvSim::QvSmartInterface<Configuration> const held(configuration);
    Qv::AllSteps steps;
    if (configuration->isActive()) {
        // Has to come before m_state is taken away below. forEachReference() skips the references
        // of a configuration that is not in the content, so its changes would stay in the
        // extensions.
        steps.run([&] { deactivate(configuration); });
    }
    clearRequests(configuration);
    m_changedConfigurations.erase(held);
    mConfigurations.erase(held);
    // The configuration can stand in this map both as the one that was switched and as the one
    // that switched others. Either kind of entry would otherwise name a configuration that is
    // gone.
    std::erase_if(mParentConfigurations,
        [&](auto const& entry) { return entry.first == configuration || entry.second == configuration; });
    configuration->_enableObservers(false);
    // From here on isInContent() is false for the configuration. The local pointer keeps this
    // object alive until the end of the method, even if the configuration held the last one.
    Qv::QvSmartPtr<ConfigurationsState> const state(std::move(configuration->m_state));
    steps.run([&] { m_extensions.setAll(configuration, {}); });
    steps.finish();
}

void ConfigurationsState::_enableObservers()
{
    // Loops over a copy, so that the set may change during the calls.
    for (auto const& configuration : Configurations(mConfigurations)) {
        configuration->_enableObservers(mEditing);
    }
}

void ConfigurationsState::onStartingEditing()
{
    mEditing = true;
    // Requests refused outside editing mode are still in their sets. Raising the flag makes the
    // next processRequests() try them again.
    mHasRequests = true;
    _enableObservers();
}

void ConfigurationsState::onLeavingEditing()
{
    mEditing = false;
    _enableObservers();
}

// Requests

void ConfigurationsState::onActivateChanged(Configuration* configuration, bool activate)
{
    // The latest wish wins. If a configuration is switched on and then off before the requests are
    // processed, only the request to switch it off is left.
    clearRequests(configuration);
    (activate ? mActivationRequests : mDeactivationRequests).emplace(configuration);
    mHasRequests = true;
}

void ConfigurationsState::clearRequests(Configuration* configuration)
{
    QvSim::QvSmartInterface<Configuration> const held(configuration);
    mActivationRequests.erase(held);
    mDeactivationRequests.erase(held);
}

void ConfigurationsState::setRequests(Requests const& requests)
{
    mActivationRequests = requests.activation;
    mDeactivationRequests = requests.deactivation;
    mHasRequests = requests.areNew;
}

// With force the requests are carried out whether or not editing mode is on, and no new frame is
// started in m_extensions. Without it, requests made outside editing mode are refused and wait.
void ConfigurationsState::processRequests(bool force)
{
    Qv::DepthGuard const applying(mApplyingCount);
    if (mProcessing) {
        return; // The call in progress finds the new requests.
    }
    Qv::FlagGuard const processing(mProcessing);
    Qv::AllSteps steps;
    if (!force) {
        steps.run([&] { m_extensions.startFrame(); });
    }
    // The set is emptied before the loop, so references that change during an update are noted for
    // the next call.
    for (auto const& configuration : std::exchange(m_changedConfigurations, {})) {
        steps.run([&] { updateReferences(*configuration); });
    }
    if (!force && !mEditing) {
        letRequestsWait(steps);
        // letRequestsWait() leaves the flag down unless something in that call has raised a new
        // request. A flag that is up here therefore means that the turns below have work to do.
        m_hasUntoldChanges |= mHasRequests; // These are carried out now.
    }
    processTurns(steps);
    steps.finish();
}

void ConfigurationsState::letRequestsWait(Qv::AllSteps& steps)
{
    if (mHasRequests) {
        steps.run([&] { refuseRequests(); });
    }
    // With one exception: configurations that a waiting one had switched on are switched off now. This starts a turn,
    // which carries out the waiting requests as well.
    for (auto const& configuration : Configurations(mDeactivationRequests)) {
        // The loop uses a copy of the set, because switching others off may add requests to it.
        _deactivateSubConfigs(*configuration, steps);
    }
}

// Each turn may raise requests for another one. With three configurations the limit is 2 * 3 + 2 =
// 8 turns.
void ConfigurationsState::processTurns(Qv::AllSteps& steps)
{
    // Mostly each configuration goes off and on at most once. The limit ends the loop for configurations that switch
    // each other in a circle.
    for (std::size_t turns = 2 * mConfigurations.size() + 2; mHasRequests && turns > 0; --turns) {
        processTurn(steps);
    }
    if (mHasRequests) {
        Qv::LogWarn("ConfigurationsState: configurations switch each other on and off without end.\n");
        // Only the requests to switch off are dropped. Those for activation stay in their set and
        // are tried again when something raises the flag.
        mDeactivationRequests.clear();
        mHasRequests = false;
    }
}

// Takes the given states as decided: switchOn() is called without asking canActivate() first. A
// configuration that is in its given state already is left alone, and so are its requests.
void ConfigurationsState::follow(std::map<QvSim::QvSmartInterface<Configuration>, bool> const& wanted)
{
    // Indexed by the wanted state: 0 holds those to switch off, 1 those to switch on.
    Configurations switched[2];
    for (auto const& [configuration, isOn] : wanted) {
        if (configuration->isActive() != isOn) {
            switched[isOn].insert(configuration);
            clearRequests(configuration.get());
        }
    }
    // Nothing that waits here is carried out. What the configurations ask of each other waits as well: the other
    // processes have refused it, and try again when the conflict ends.
    Requests waiting = getRequests();
    // The sets start empty here, so what the switching raises can be told apart from what was
    // waiting before.
    setRequests({});
    Qv::AllSteps steps;
    for (bool const isOn : {false, true}) { // Switches off first: an active configuration could prevent an activation.
        for (auto const& configuration : inCommonOrder(switched[isOn])) {
            switchTo(*configuration, isOn, steps);
        }
    }
    // Of the new requests only the activations are kept. setRequests() then overwrites the
    // deactivations and the flag, so the new requests do not start a turn by themselves.
    waiting.activation.merge(mActivationRequests);
    setRequests(waiting);
    steps.finish();
}

void ConfigurationsState::switchTo(Configuration& configuration, bool on, Qv::AllSteps& steps)
{
    // Observers of a configuration switched earlier in the same loop may have removed this one.
    if (!isInContent(configuration)) {
        return;
    }
    configuration.m_errors.clear();
    steps.run([&] {
        // Raises the same counter as processRequests(), because follow() gets here without going
        // through that method.
        Qv::DepthGuard const applying(mApplyingCount);
        on ? switchOn(&configuration) : deactivate(&configuration);
    });
    steps.run([&] { configuration._updateExtensionErrors(); });
    // In editing mode the master may still be asked for what it has refused: its next frame says so.
    QvSim::UnownedChanges const scope;
    steps.run([&] { configuration.m_activate = on; });
    // The given state has settled the matter for this configuration, so requests that the steps
    // above raised for it are dropped.
    clearRequests(&configuration);
}

void ConfigurationsState::refuseRequests()
{
    // Only the flag goes down, the sets keep their contents. The refused requests are carried out
    // when editing starts or when a new request starts a turn.
    mHasRequests = false;
    Configurations waiting = mDeactivationRequests;
    waiting.insert(mActivationRequests.begin(), mActivationRequests.end());
    for (auto const& configuration : waiting) {
        configuration->m_errors = ConfigurationError(eConfigurationErrorType::kEditingModeOnly, configuration.get());
        configuration->_updateExtensionErrors();
    }
}

/// Checks each request again before it is carried out, because observers of one configuration may remove or switch
/// another.
void ConfigurationsState::processTurn(Qv::AllSteps& steps)
{
    // Lowered before the work, not after it: a request raised during this turn sets the flag again
    // and so gets a turn of its own.
    mHasRequests = false;
    for (auto const& configuration : std::exchange(mDeactivationRequests, {})) {
        // If observers have meanwhile asked for the configuration to be on, this newer wish counts
        // and it is not switched off.
        if (isInContent(*configuration) && !mActivationRequests.contains(configuration)) {
            steps.run([&] { deactivate(configuration.get()); });
        }
    }
    if (!mDeactivationRequests.empty()) {
        return; // These deactivations come first, in the next turn: active configurations could prevent an activation.
    }
    for (auto const& configuration : inCommonOrder(std::exchange(mActivationRequests, {}))) {
        auto const isStillWanted = [&] {
            return isInContent(*configuration) && !mDeactivationRequests.contains(configuration);
        };
        if (isStillWanted()) {
            steps.run([&] { activate(configuration.get()); });
        }
        // A refused configuration goes back into the set, but the flag stays down, so it is not
        // tried again without end. Suppose A prevents B: B waits here until a request to switch A
        // off starts a turn, which deactivates A first and can then activate B.
        if (isStillWanted() && !configuration->isActive()) {
            mActivationRequests.insert(configuration);
        }
    }
}

// Activation

ConfigurationErrors ConfigurationsState::activate(Configuration* configuration)
{
    QvSim::QvSmartInterface<Configuration> const held(configuration);
    configuration->m_errors = canActivate(configuration);
    Qv::AllSteps steps;
    // Errors from canActivate() leave the configuration switched off. Conflicts that turn up
    // later, in activateReferences(), only leave out single references, so the returned errors can
    // also belong to a configuration that is active.
    if (configuration->m_errors.empty()) {
        steps.run([&] { switchOn(configuration); });
    }
    steps.run([&] { configuration->_updateExtensionErrors(); });
    steps.finish();
    return configuration->m_errors;
}

void ConfigurationsState::switchOn(Configuration* configuration)
{
    if (configuration->isActive()) {
        return;
    }
    QvSim::QvSmartInterface<Configuration> const held(configuration);
    Qv::AllSteps steps;
    // Set before the references are applied, since activateReference() does nothing for an
    // inactive configuration. The m_activated field follows after them.
    configuration->m_isSwitchedOn = true;
    activateReferences(*configuration, steps);
    // An observer may have removed the configuration.
    if (configuration->isActive()) {
        steps.run([&] { configuration->m_activated = true; });
    }
    steps.finish();
}

void ConfigurationsState::deactivate(Configuration* configuration)
{
    QvSim::QvSmartInterface<Configuration> const held(configuration);
    Qv::AllSteps steps;
    if (configuration->isActive()) {
        // Cleared first, so that the configuration counts as inactive while its observers run and
        // its references are taken back.
        configuration->m_isSwitchedOn = false;
        steps.run([&] { configuration->m_activated = false; });
        forEachReference(
            *configuration, steps, [&](Reference const& reference) { deactivateReference(*configuration, reference); });
    }
    // This also runs for a configuration that was not active: one that had been refused loses its
    // errors when its wish is withdrawn.
    configuration->m_errors.clear();
    steps.run([&] { configuration->_updateExtensionErrors(); });
    steps.finish();
}

// Takes back only those references whose extension is itself a configuration. The configuration
// stays switched on and its other references stay applied.
void ConfigurationsState::_deactivateSubConfigs(Configuration& configuration, Qv::AllSteps& steps)
{
    if (configuration.getIndex().configurationCount == 0) {
        return;
    }
    forEachReference(configuration, steps, [&](Reference const& reference) {
        if (implementationAs<Configuration>(reference->getExtensionField().getValue())) {
            deactivateReference(configuration, reference);
        }
    });
}

// References

bool ConfigurationsState::isInContent(Configuration const& configuration) const
{
    // True between onAddConfiguration(), which sets the pointer, and onRemoveConfiguration(),
    // which takes it away.
    return configuration.m_state.get() == this;
}

bool ConfigurationsState::isListed(Configuration const& configuration, Reference const& reference) const
{
    // The reference may be null by now, or have moved out of this list. The test for null has to
    // come first.
    return reference && reference->getParent() == &configuration.m_extensionConfigurations &&
           isInContent(configuration);
}

template <class Function>
void ConfigurationsState::forEachReference(
    Configuration& configuration, Qv::AllSteps& steps, Function const& function) const
{
    auto const& items = configuration.m_extensionConfigurations.items();
    // Copies the list, because the function may change it. A reference that an earlier call has
    // taken out is skipped, and one that was added meanwhile is not visited.
    for (Reference const& reference : std::vector<Reference>(items.begin(), items.end())) {
        if (isListed(configuration, reference)) {
            steps.run([&] { function(reference); });
        }
    }
}

/// Leaves out references that conflict with other configurations by now: observers may have changed these since
/// canActivate().
void ConfigurationsState::activateReferences(Configuration& configuration, Qv::AllSteps& steps)
{
    forEachReference(configuration, steps, [&](Reference const& reference) {
        QvExtension* const extension = reference->getExtensionField().getValue();
        // References that are applied already are skipped, so updateReferences() can call this for
        // an active configuration and only the others are applied.
        if (!extension || reference->isApplied()) {
            return;
        }
        ConfigurationErrors const conflicts = _evaluate(eConfigurationErrorType::kActivationConflict, &configuration,
            extension, reference->getActionField().getValue());
        if (conflicts.empty()) {
            activateReference(configuration, reference);
        }
        // A conflict does not stop the loop. It is reported with the configuration, and the
        // remaining references are still tried.
        configuration.m_errors.add(conflicts);
    });
}

void ConfigurationsState::activateReference(Configuration& configuration, Reference const& reference)
{
    QvExtension* const extension = reference->getExtensionField().getValue();
    eConfigurationAction const action = reference->getActionField().getValue();
    if (!extension || !configuration.isActive() || reference->isApplied() ||
        !isPermitted(configuration, *extension, action)) {
        return;
    }
    // Keeps an owned extension alive during the calls below, which may take it out of its place.
    auto const held = Qv::holdIfOwned(extension);
    Qv::AllSteps steps;
    // The use is entered before the change is made, and deactivateReference() updates it only
    // after the change is taken back. So the entry covers the whole time in which the change has
    // an effect.
    steps.run([&] { m_extensions.set(&configuration, extension, useOf(action, true)); });
    auto const isStillActive = [&] { return configuration.isActive() && isListed(configuration, reference); };
    // Tested again after each step that runs other code, since that may have switched the
    // configuration off or removed the reference.
    if (isStillActive()) {
        steps.run([&] { reference->onActivate(); });
    }
    if (!mEditing && reference) {
        // Outside editing mode the simulation changes the extension, which must not be recorded.
        reference->enableAutoUpdate(false);
    }
    if (isStillActive()) {
        reference->normalizeSubConfigInfo();
        updateParent(*reference, configuration);
    }
    steps.finish();
}

void ConfigurationsState::deactivateReference(Configuration& configuration, Reference const& reference)
{
    if (!reference->isActive()) {
        return;
    }
    // Read and held before onDeactivate(), because the extension is still needed afterwards.
    QvExtension* const extension = reference->getExtensionField().getValue();
    auto const held = extension ? Qv::holdIfOwned(extension) : nullptr;
    Qv::AllSteps steps;
    steps.run([&] { reference->onDeactivate(); });
    // If the configuration or the reference has gone meanwhile, no use is written, as this would
    // make a new entry for something that is no longer listed.
    if (extension && isListed(configuration, reference)) {
        forgetParent(*extension, configuration);
        Use const use = useOf(configuration, *extension, reference->getActionField().getValue(), false);
        steps.run([&] { m_extensions.set(&configuration, extension, use); });
    }
    steps.finish();
}

void ConfigurationsState::onHandleConfigurationExtensionChanged(
    Configuration* configuration, QvExtension* extension, eConfigurationAction action, bool added, bool activated)
{
    if (!extension) {
        return;
    }
    if (!added) {
        forgetParent(*extension, *configuration);
    }
    // A reference that was taken out leaves no use behind. One that was added while inactive may
    // still have one, see useOf().
    m_extensions.set(
        configuration, extension, added ? useOf(*configuration, *extension, action, activated) : Use::kNone);
}

/// Notes which configuration has switched on another one, or forgets it when that one is switched off.
void ConfigurationsState::updateParent(ConfigurationContainer const& reference, Configuration& parent)
{
    auto const* const switched = implementationAs<Configuration>(reference.getExtensionField().getValue());
    if (switched && isInContent(*switched) && switched->m_activate.getValue()) {
        mParentConfigurations[switched] = &parent;
    } else {
        // Also reached for an extension that is not a configuration. The pointer is null then and
        // the map has no such entry, so nothing is erased.
        mParentConfigurations.erase(switched);
    }
}

void ConfigurationsState::forgetParent(QvExtension const& extension, Configuration const& parent)
{
    auto const entry = mParentConfigurations.find(implementationAs<Configuration>(&extension));
    // Several configurations may list the same one, but only the one noted last may remove the
    // entry. If A and then B switch C on, the entry names B, and switching A off leaves it in
    // place.
    if (entry != mParentConfigurations.end() && entry->second == &parent) {
        mParentConfigurations.erase(entry);
    }
}

void ConfigurationsState::onReferencesChanged(Configuration* configuration)
{
    // Only notes the configuration. Several changes before the next processRequests() lead to a
    // single update there.
    m_changedConfigurations.emplace(configuration);
}

/// Extensions may be added after the configuration that lists them, be removed, or be replaced by others with the same
/// ids.
void ConfigurationsState::updateReferences(Configuration& configuration)
{
    if (!isInContent(configuration)) {
        return;
    }
    // The m_activated field may have become true without switchOn(). The extensions have the
    // changes already in this case, so the flags are only brought in line and nothing is applied
    // twice.
    if (!configuration.m_isSwitchedOn && configuration.m_activated.getValue()) {
        resume(configuration);
    }
    Qv::AllSteps steps;
    if (configuration.isActive()) {
        configuration.m_errors.clear();
        activateReferences(configuration, steps);
        forEachReference(configuration, steps, [&](Reference const& reference) {
            if (reference->isApplied()) {
                reference->_findInitialValues();
                // Follows editing mode in both directions, whereas activateReference() only turns
                // it off.
                reference->enableAutoUpdate(mEditing);
                updateParent(*reference, configuration);
            }
        });
    }
    // Applying references runs observers, which may have removed the configuration, so the test
    // from the start is repeated.
    if (isInContent(configuration)) {
        steps.run([&] { m_extensions.setAll(&configuration, usesOf(configuration)); });
        steps.run([&] { configuration._updateExtensionErrors(); });
    }
    steps.finish();
}

ConfigurationsState::Use ConfigurationsState::useOf(eConfigurationAction action, bool active)
{
    switch (action) {
    case eConfigurationAction::kModify:
        return active ? Use::kModifies : Use::kNone;
    case eConfigurationAction::kRemoveOnActivation:
        return active ? Use::kRemoves : Use::kNone;
    case eConfigurationAction::kAddOnActivation:
        // An addition counts even while it is inactive, as kWouldAdd. The other two actions have
        // no use until they are active.
        return active ? Use::kAdds : Use::kWouldAdd;
    }
    // Reached only for a value that is none of the three actions.
    return Use::kNone;
}

/// A stored reference may have an action that is not permitted. It has no effect.
ConfigurationsState::Use ConfigurationsState::useOf(
    Configuration const& configuration, QvExtension const& extension, eConfigurationAction action, bool active)
{
    return isPermitted(configuration, extension, action) ? useOf(action, active) : Use::kNone;
}

ListedExtensions::Uses ConfigurationsState::usesOf(Configuration const& configuration)
{
    ListedExtensions::Uses uses;
    for (ConfigurationContainer const* const reference : configuration.m_extensionConfigurations.items()) {
        if (QvExtension* const extension = reference->getExtensionField().getValue()) {
            // References without an extension are left out. If two references name the same
            // extension, the use of the later one stands.
            uses[extension] =
                useOf(configuration, *extension, reference->getActionField().getValue(), reference->isActive());
        }
    }
    return uses;
}

} // namespace QvContent
