#pragma once

#include "Qv/QvArray.h"
#include "application/eApplicationMode.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationListener.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "stations/IAcceptRoleFeature.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace QvSim {

class ApplicationModeManager;
class NetworkConfiguration;

/// The module that runs before all others and after them. It leads changes of the application mode, calls the hooks of
/// the application extensions, tells the application listeners of modes, pauses and errors, and manages the extensions
/// that no other module manages. One of the application's own modules; belongs to the simulation thread.
class ApplicationModule : public ISimulatorModule, public IApplicationInternal, public IAcceptRoleFeature
{
public:
    struct AppListener
    {
        /// Empty for a listener that is no extension.
        QvSmartInterface<IApplicationListener> handle;
        IApplicationListener* listener = nullptr;

        bool operator==(AppListener const& other) const { return listener == other.listener; }
    };

    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<ApplicationModule> create();

    explicit ApplicationModule(QvSimulatorModule* proxy);
    ~ApplicationModule() override;

    void onAddToApplication(QvApplication* application) override;
    void onPreUpdate(eApplicationMode mode) override;
    void onPostUpdate(eApplicationMode mode) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    /// Asks every process for the change; see ApplicationModeManager.
    bool requestApplicationModeChange(eApplicationMode mode);

    /// A listener that a callback removes is not called any more; one that a callback adds is called from the next time
    /// on. Inactive extensions are left out.
    void notifyOnApplicationModeChangeToListeners(eApplicationMode previous, eApplicationMode next);
    void onSimulationPauseChanged(bool paused);
    void onError(std::string const& text);
    /// Logs the text as a warning, then tells the listeners. Longer texts are cut to 511 characters.
    void onError(char const* format, ...) __attribute__((format(printf, 2, 3)));

    /// A listener that is registered already is not added again.
    void registerListener(IApplicationListener* listener);
    void unregisterListener(IApplicationListener* listener);

    /// Whether there is a network configuration that works.
    bool isNetworkInitialized() const { return m_networkInitialized; }

    // Start and end the network when the extension is its configuration. They do nothing for other extensions.
    void _addExtension(QvExtension* extension);
    void _removeExtension(QvExtension* extension);

private:
    template <class Call>
    void notifyListeners(char const* operation, Call const& call);
    void callApplicationExtensions(char const* hookName, void (IApplicationExtension::*hook)());
    /// False when the listener is there already.
    bool addListener(AppListener const& entry);
    bool isAlwaysManaged(QvExtension const& extension) const;
    bool isConcerned(QvExtension const& extension) const;

    /// How many content dispatchers offer an extension: that of the application, and those of the seats that show it.
    std::unordered_map<QvExtension const*, int> m_offers;
    Qv::QvArray<QvSmartInterface<IApplicationExtension>> m_applicationExtensions;
    Qv::QvArray<AppListener> m_listeners;
    bool m_networkInitialized = false;
    std::unique_ptr<ApplicationModeManager> m_modeManager;
    std::vector<QvFactoryKey> m_managedKeys;
    QvSmartInterface<NetworkConfiguration> m_networkConfiguration;
    int m_errorReportDepth = 0;
    /// Empty between the calls of the hooks: only its memory is used again.
    Qv::QvArray<QvSmartInterface<IApplicationExtension>> m_calledExtensions;
};

} // namespace QvSim
