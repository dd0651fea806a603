#pragma once

#include "application/TestApplication.h"
#include "distribution/NetworkConfiguration.h"
#include "events/EventListenerList.h"
#include "events/EventManager.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionFactory.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <utility>

/// One process of a simulation: an application with the network plug-in. All members of a test find each other, and no
/// other process.
class Member
{
public:
    /// Differs between parallel runs of the tests, so that these do not meet.
    static inline int const kSimulationID = 1 + getpid() % 0x7FFF;

    explicit Member(QvSim::eCommunicationModel role, int simulationID = kSimulationID,
        std::function<void(QvSim::NetworkConfiguration&)> const& changeSettings = {})
    {
        application->getApplicationContext().getData()->m_syncMode = QvSim::eSynchronizationMode::kSWSync;
        application->setSimulationFrameRate(100);
        application->setCommunicationModel(role);
        m_extension = QvSim::QvExtensionFactory::create(QvSim::NetworkConfiguration::kFactoryKey);
        network().setSimulationID(simulationID);
        if (changeSettings) {
            changeSettings(network());
        }
        application->add(m_extension.get());
    }

    QvSim::NetworkConfiguration& network() const
    {
        return *QvSim::implementationAs<QvSim::NetworkConfiguration>(m_extension.get());
    }

    /// Runs frames until the condition is true, one at least.
    void runUntil(std::function<bool()> const& condition)
    {
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        do {
            application->update();
            ASSERT_LT(std::chrono::steady_clock::now(), deadline);
        } while (!condition());
    }

    void listen(QvSim::EventId event, std::function<void(QvSim::EventData const&)> callback)
    {
        m_listeners << application->getApplicationContext().getEventManager()->registerListener(
            event, std::move(callback));
    }

    TestApplication application;

private:
    Qv::QvSmartPtr<QvSim::QvExtension> m_extension;
    QvSim::EventListenerList m_listeners;
};
