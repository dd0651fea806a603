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
/// Others hear of every step, and may change or send away any configuration: the next step goes by what it finds then.
/// What they throw reaches the caller when all is done.
class ConfigurationsState : public Qv::QvRefCount
{
public:
    using Configurations = std::set<QvSim::QvSmartInterface<Configuration>>;

    ConfigurationsState();
    ~ConfigurationsState() override;

    /// Not owned: a dispatcher is removed before it goes.
    void addDispatcher(QvSim::QvContentDispatcher const* dispatcher);
    void removeDispatcher(QvSim::QvContentDispatcher const* dispatcher);

    /// One that arrives switched on is activated at once, in every mode.
    void onAddConfiguration(Configuration* configuration);
    /// Takes back what the configuration does.
    void onRemoveConfiguration(Configuration* configuration);
    /// The fields of a configuration have been restored, and those of all other content follow: it is active from now
    /// on if it was then, in every mode, and nothing is applied or taken back.
    void onRestored(Configuration* configuration);
    /// Whether that has happened since the last time.
    bool takeRestored() { return std::exchange(m_isRestored, false); }

    Configurations const& getConfigurations() const { return mConfigurations; }

    /// One of these.
    bool isInContent(Configuration const& configuration) const;

    void onActivateChanged(Configuration* configuration, bool activate);
    void clearRequests(Configuration* configuration);

    /// Something has come up since the last pass.
    bool hasRequests() const { return mHasRequests; }

    /// Outside editing mode requests have to wait, unless they are forced.
    void processRequests(bool force);
    /// Switches these on or off in every mode, as other processes have them. What they switch follows.
    void follow(std::map<QvSim::QvSmartInterface<Configuration>, bool> const& wanted);
    /// True during every call of processRequests() and follow().
    bool isApplyingConfigurations() const { return mApplyingCount > 0; }

    /// The errors say why the configuration stays inactive.
    ConfigurationErrors activate(Configuration* configuration);
    void deactivate(Configuration* configuration);

    /// The configuration starts or stops to list an extension. A reference that is not activated only keeps out of the
    /// simulation what it would add.
    void onHandleConfigurationExtensionChanged(Configuration* configuration, QvSim::QvExtension* extension,
        eConfigurationAction action, bool added, bool activated);
    /// References have changed in another way, or have found their extensions: the next frame looks after them.
    void onReferencesChanged(Configuration* configuration);

    // What stands against each step.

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
    void refuseRequests();
    void processTurn(Qv::AllSteps& steps);
    bool isListed(Configuration const& configuration, Reference const& reference) const;
    template <class Function>
    void forEachReference(Configuration& configuration, Qv::AllSteps& steps, Function const& function) const;
    void activateReferences(Configuration& configuration, Qv::AllSteps& steps);
    void activateReference(Configuration& configuration, Reference const& reference);
    void deactivateReference(Configuration& configuration, Reference const& reference);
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
    /// For each configuration that another one has switched on, that one.
    std::map<Configuration const*, Configuration*> mParentConfigurations;
    bool mHasRequests = false;
    Configurations mActivationRequests;
    Configurations mDeactivationRequests;
    bool mEditing = true;
    bool mProcessing = false;
    int mApplyingCount = 0;
    Configurations m_changedConfigurations;
    bool m_isRestored = false;
};

} // namespace QvContent
