#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace QvSim {

class EventManager;

/// Sets the log level and the network dispatch of log messages in any process of the simulation, and hands the log
/// messages of all processes to its listeners: those that pass the log level of their process, and of equal ones in a
/// row only the first. The application owns it. Belongs to the simulation thread.
///
/// A target is the identity text of a process; an empty one means every process.
class ErrorManager
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        /// The kind is 1, a log message; the time is in seconds since the epoch.
        virtual void onMessage(std::int32_t kind, std::int32_t level, std::string const& message,
            std::string const& source, std::int64_t time) = 0;
    };

    explicit ErrorManager(EventManager* eventManager);
    virtual ~ErrorManager();

    ErrorManager(ErrorManager const&) = delete;
    ErrorManager& operator=(ErrorManager const&) = delete;

    std::int32_t getLogLevel() const;
    bool isNetworkDispatchEnabled() const;
    void setLogLevel(std::int32_t level, std::string const& target);
    void enableNetworkDispatch(bool enable, std::string const& target);

    /// Listeners are not owned, and have to be unregistered before they are destroyed.
    void registerListener(Listener* listener);
    void unregisterListener(Listener* listener);

private:
    class Implementation;

    std::unique_ptr<Implementation> m_implementation;
    EventManager* m_eventManager;
};

} // namespace QvSim
