#pragma once

#include "ListedExtensions.h"
#include "Qv/QvRefCount.h"
#include "extensions/QvSmartInterface.h"
#include "modules/Configuration.h"

#include <map>
#include <set>
#include <utility>
#include <vector>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvContent {

/// Activates and deactivates the configurations of an application, and finds what conflicts between them.
///
/// A configuration asks through its "Activate" field; the requests wait for the next frame. One that lists another
/// configuration switches that one through the same field.
///
/// The configuration module makes it, and each configuration in the content holds it. Belongs to the simulation thread.
/// Observers are told of every step and may change or remove any configuration, so each step checks again what is
/// wanted. What observers throw reaches the caller after the last step.
class ConfigurationsState : public Qv::QvRefCount
{
public:
    using Configurations = std::set<QvSim::QvSmartInterface<Configuration>>;

    struct Requests
    {
        Configurations activation;
        Configurations deactivation;
        bool areNew = false;
    };

    ConfigurationsState();
    ~ConfigurationsState() override;

    /// Not owned: a dispatcher has to be removed before it is destroyed.
    void addDispatcher(QvSim::QvContentDispatcher const* dispatcher);
    void removeDispatcher(QvSim::QvContentDispatcher const* dispatcher);

    /// A configuration that is switched on when it is added is activated at once, in every mode.
    void onAddConfiguration(Configuration* configuration);
    /// Takes back what the configuration does.
    void onRemoveConfiguration(Configuration* configuration);
    /// To be called when the fields of a configuration have been restored, before those of other content. The
    /// configuration is active from now on if it was in the restored state. Nothing is applied or taken back, because
    /// the other content is restored, too.
    void onRestored(Configuration* configuration);
    /// True if configurations were switched, since the last call of this function, in a way that other processes do not
    /// hear of: by a restored state, or by requests that were carried out outside editing mode.
    bool takeUntoldChanges() { return std::exchange(m_hasUntoldChanges, false); }

    Configurations const& getConfigurations() const { return mConfigurations; }

    /// True for each of getConfigurations().
    bool isInContent(Configuration const& configuration) const;

    void onActivateChanged(Configuration* configuration, bool activate);
    void clearRequests(Configuration* configuration);
    /// For code that switches configurations for a moment: afterwards the same requests wait as before.
    Requests getRequests() const { return {mActivationRequests, mDeactivationRequests, mHasRequests}; }
    void setRequests(Requests const& requests);

    /// True when there are requests that no frame has looked at.
    bool hasRequests() const { return mHasRequests; }

    /// Carries out the requests. Once a frame without `force`: then they wait outside editing mode. With it for events
    /// that cannot wait.
    void processRequests(bool force);
    /// Switches the configurations on or off as other processes have them, in every mode and whatever asks for
    /// activation here. Those that are not named stay as they are.
    void follow(std::map<QvSim::QvSmartInterface<Configuration>, bool> const& wanted);
    /// True while configurations are activated or deactivated.
    bool isApplyingConfigurations() const { return mApplyingCount > 0; }

    /// The errors say why the configuration stays inactive.
    ConfigurationErrors activate(Configuration* configuration);
    /// Without a question: for a configuration that was active together with the others.
    void switchOn(Configuration* configuration);
    void deactivate(Configuration* configuration);
    void deactivateReference(Configuration& configuration, QvData::Reference<ConfigurationContainer> const& reference);

    /// The configuration starts or stops to list an extension. A reference that is not activated only keeps out of the
    /// simulation what it would add.
    void onHandleConfigurationExtensionChanged(Configuration* configuration, QvSim::QvExtension* extension,
        eConfigurationAction action, bool added, bool activated);
    /// References have changed in another way, or have found their extensions. The next frame updates the
    /// configuration.
    void onReferencesChanged(Configuration* configuration);

    // What prevents each of these steps.

    ConfigurationErrors canActivate(Configuration const* configuration) const;
    ConfigurationErrors canAddToConfiguration(
        Configuration const* configuration, QvSim::QvExtension* extension, eConfigurationAction action) const;
    ConfigurationErrors canChangeActionInConfiguration(
        Configuration const* configuration, QvSim::QvExtension* extension, eConfigurationAction action) const;

    void onStartingEditing();
    void onLeavingEditing();

    bool isEditing() const { return mEditing; }

private:
    using Use = ListedExtensions::Use;
    using Reference = QvData::Reference<ConfigurationContainer>;
    using ExtensionsByAction = std::map<eConfigurationAction, std::set<QvSim::QvExtension*>>;

    // ConfigurationsState.cpp

    static void resume(Configuration& configuration);
    void enter(Configuration& configuration, Qv::AllSteps& steps);
    void _enableObservers();
    void switchTo(Configuration& configuration, bool on, Qv::AllSteps& steps);
    void refuseRequests();
    void letRequestsWait(Qv::AllSteps& steps);
    void processTurns(Qv::AllSteps& steps);
    void processTurn(Qv::AllSteps& steps);
    bool isListed(Configuration const& configuration, Reference const& reference) const;
    template <class Function>
    void forEachReference(Configuration& configuration, Qv::AllSteps& steps, Function const& function) const;
    void activateReferences(Configuration& configuration, Qv::AllSteps& steps);
    void activateReference(Configuration& configuration, Reference const& reference);
    void updateParent(ConfigurationContainer const& reference, Configuration& parent);
    void forgetParent(QvSim::QvExtension const& extension, Configuration const& parent);
    void _deactivateSubConfigs(Configuration& configuration, Qv::AllSteps& steps);
    void updateReferences(Configuration& configuration);
    static Use useOf(eConfigurationAction action, bool active);
    static Use useOf(Configuration const& configuration, QvSim::QvExtension const& extension,
        eConfigurationAction action, bool active);
    static ListedExtensions::Uses usesOf(Configuration const& configuration);

    // ConfigurationConflicts.cpp

    static bool isPermitted(
        Configuration const& configuration, QvSim::QvExtension const& extension, eConfigurationAction action);
    static ExtensionsByAction extensionsOf(Configuration const& configuration);
    ConfigurationErrors _evaluate(eConfigurationErrorType type, Configuration const* configuration,
        QvSim::QvExtension* extension, eConfigurationAction action) const;
    ConfigurationErrors _evaluateAdd(eConfigurationErrorType type, Configuration const* configuration,
        QvSim::QvExtension* extension, eConfigurationAction action) const;
    void addConflicts(eConfigurationErrorType type, Configuration const& configuration,
        ExtensionsByAction const& extensions, ConfigurationErrors& errors) const;
    std::vector<Configuration const*> _findConfigurations(QvSim::QvExtension const* extension,
        eConfigurationAction action, bool active, Configuration const* excluded) const;

    Configurations mConfigurations;
    ListedExtensions m_extensions;
    /// From each configuration that another one has switched on to that other one.
    std::map<Configuration const*, Configuration*> mParentConfigurations;
    bool mHasRequests = false;
    Configurations mActivationRequests;
    Configurations mDeactivationRequests;
    bool mEditing = true;
    bool mProcessing = false;
    int mApplyingCount = 0;
    Configurations m_changedConfigurations;
    bool m_hasUntoldChanges = false;
};

} // namespace QvContent
