/*
 * Sets up an application whose only inserted module keeps a set of the extensions that are
 * present, so that tests can see what configurations add and remove. The helpers make pumps and
 * configurations, hand them out as small handles, and carry out requests by writing a field and
 * updating the application. Since the constructor switches to editing mode, a change made while a
 * configuration is active is recorded by it.
 */
#pragma once

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "application/QvSimulatorModule.h"
#include "modules/Configuration.h"

#include <gtest/gtest.h>

#include <functional>
#include <set>

/// An application in editing mode, with configurations of pumps.
class ConfiguredApplication : public testing::Test
{
protected:
    using Action = QvContent::eConfigurationAction;

    /// Notes the extensions that it is offered.
    class Watcher : public QvSim::ISimulatorModule
    {
    public:
        explicit Watcher(QvSim::QvSimulatorModule* proxy)
            : ISimulatorModule(proxy, 0)
        {
        }

        void onExtensionAdded(QvSim::QvExtension* extension) override
        {
            present.insert(extension);
            onChange();
        }

        void onExtensionRemoved(QvSim::QvExtension* extension) override
        {
            present.erase(extension);
            onChange();
        }

        std::set<QvSim::QvExtension*> present;
        // Is called after the set has been brought up to date. The default does nothing, so the
        // calls need no check for an empty function.
        std::function<void()> onChange = [] {};
    };

    // Shares the ownership of an extension, so that a test can remove it from the application and
    // add it again. A handle made by default holds nothing, and the accessors of the derived types
    // must not be used on it.
    struct Content
    {
        Content() = default;

        explicit Content(Qv::QvSmartPtr<QvSim::QvExtension> const& made)
            : extension(made)
        {
        }

        // Lets a handle be passed wherever the application or the set of the watcher expects the
        // bare extension.
        operator QvSim::QvExtension*() const { return extension.get(); }

        Qv::QvSmartPtr<QvSim::QvExtension> extension;
    };

    struct Pump : Content
    {
        using Content::Content;

        TestContent::Pump* operator->() const { return &TestContent::pumpOf(extension.get()); }

        double speed() const { return TestContent::pumpOf(extension.get()).speed.getValue(); }
    };

    struct Configuration : Content
    {
        using Content::Content;

        QvContent::Configuration* get() const
        {
            return QvSim::implementationAs<QvContent::Configuration>(extension.get());
        }

        QvContent::Configuration* operator->() const { return get(); }

        bool isActivated() const { return get()->getActivatedField().getValue(); }
    };

    ConfiguredApplication()
    {
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
        // The watcher is attached to its node, and the plain pointer kept here is only for looking
        // into it.
        m_watcher = new Watcher(node.get());
        m_application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
        m_application->_setApplicationMode(QvSim::eApplicationMode::kEditing);
    }

    Pump makePump(char const* name)
    {
        Pump const pump(TestContent::makePump(name));
        m_application->add(pump);
        return pump;
    }

    static Configuration makeUnusedConfiguration(char const* name)
    {
        // The configuration is not in the application yet, so a test can set its fields or put it
        // into a box first.
        Configuration const configuration(Qv::QvSmartPtr<QvSim::QvExtension>(new QvSim::QvExtension));
        new QvContent::Configuration(configuration);
        configuration.extension->_setCreationKey(QvContent::Configuration::kFactoryKey);
        configuration.extension->setName(name);
        return configuration;
    }

    Configuration makeConfiguration(char const* name)
    {
        Configuration const configuration = makeUnusedConfiguration(name);
        m_application->add(configuration);
        return configuration;
    }

    void activate(Configuration const& configuration, bool on = true)
    {
        // This field holds only the request. Whether it was granted shows after the update in the
        // Activated field.
        configuration->getActivateField() = on;
        m_application->update();
    }

    /// Lets the configuration set the speed and the size of the pump, as a user would make it do so.
    void record(Configuration const& configuration, Pump const& pump, double speed)
    {
        // Needs the editing mode. The values must change while the configuration is active, and
        // the update has to see them before the configuration ends. Afterwards the pump has its
        // old values again.
        configuration->addReference(pump.extension, Action::kModify);
        activate(configuration);
        pump->speed = speed;
        pump->size = speed;
        m_application->update();
        activate(configuration, false);
    }

    bool isPresent(Content const& content) const { return m_watcher->present.contains(content); }

    TestApplication m_application;
    Watcher* m_watcher = nullptr;
};
