#pragma once

#include "../plugins/JoystickKey.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvSmartInterface.h"
#include "stations/IDevice.h"

#include <functional>
#include <set>
#include <string>

/// Devices and modules for tests of operator stations.
namespace TestStations {

/// Makes an extension of the type by the plug-in that provides it.
template <class T>
QvSim::QvSmartInterface<T> make(char const* name, QvSim::QvFactoryKey const& key)
{
    auto const extension = QvSim::QvExtensionFactory::create(key);
    extension->setName(name);
    return QvSim::QvSmartInterface<T>(extension);
}

template <class T>
QvSim::QvSmartInterface<T> make(char const* name)
{
    return make<T>(name, T::kFactoryKey);
}

inline QvSim::QvSmartInterface<QvSim::IDevice> makeJoystick(char const* name)
{
    auto const joystick = make<QvSim::IDevice>(name, TestPlugins::kJoystickKey);
    joystick->m_deviceID.m_identifier = name;
    return joystick;
}

/// A module that manages all extensions that it is offered, and keeps their names.
class Screen : public QvSim::ISimulatorModule
{
public:
    using Names = std::multiset<std::string>;

    static QvSim::QvSmartInterface<Screen> create(char const* name)
    {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const proxy(new QvSim::QvSimulatorModule);
        auto* const screen = new Screen(proxy.get());
        proxy->setName(name);
        return screen;
    }

    explicit Screen(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    ~Screen() override = default;

    void onExtensionAdded(QvSim::QvExtension* extension) override
    {
        shown.insert(extension->getName());
        _addManagedExtension(extension);
        if (onShown) {
            onShown(*extension);
        }
    }

    void onExtensionRemoved(QvSim::QvExtension* extension) override
    {
        auto const name = shown.find(extension->getName());
        if (name != shown.end()) { // The extension may have got another name.
            shown.erase(name);
        }
        _removeManagedExtension(extension);
        if (onLost) {
            onLost(*extension);
        }
    }

    Names shown;
    std::function<void(QvSim::QvExtension&)> onShown;
    std::function<void(QvSim::QvExtension&)> onLost;
};

} // namespace TestStations
