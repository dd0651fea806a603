#pragma once

#include <string>

namespace QvSim {

/// What an application sees of the monitor that watches the processes of its simulator. The application's context
/// answers it. Belongs to the simulation thread.
class SimulatorMonitor
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        /// Every application that the simulator expects has become ready.
        virtual void onApplicationsReady() = 0;
    };

    virtual ~SimulatorMonitor() = default;

    /// How many applications the simulator expects.
    virtual unsigned long getApplicationCount() = 0;
    /// Only before the first update of the application.
    virtual void setApplicationCount(unsigned long count) = 0;
    virtual bool areAllApplicationsReady() = 0;
    /// The text of the data-store node's process id; empty when there is none.
    virtual std::string getDataStoreNode() = 0;
    virtual bool isMaster() = 0;
    /// Also true for a process that knows of no node while it is alone or has a data store itself: it then acts for
    /// itself only, as the others may have a node.
    virtual bool isDataStoreNode() = 0;
    /// Listeners are not owned.
    virtual void registerListener(Listener* listener) = 0;
    virtual void unregisterListener(Listener* listener) = 0;
};

} // namespace QvSim
