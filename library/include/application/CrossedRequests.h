#pragma once

#include "application/ApplicationContext.h"
#include "events/EventData.h"
#include "events/EventId.h"
#include "events/QvSimEventListener.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace QvSim {

/// Keeps the processes together when two of them ask for different things in one moment.
///
/// A request goes to all processes. Each process carries out its own requests at once, and those of others when they
/// arrive: when two requests cross, each of the two processes would end with what the other one asked for. So once the
/// master has carried out a request of another process, it sends all processes an event that says what holds now. This
/// event reaches them in order with the requests of the master itself. Where something else holds, it is changed.
///
/// A member of the service whose requests these are. Belongs to the simulation thread.
class CrossedRequests : public QvSimEventListener
{
public:
    /// What holds, as the request that brings it about.
    struct Statement
    {
        EventId request;
        EventData data;
    };

    /// Says what holds here of all that a request may have changed.
    using Answer = std::function<std::vector<Statement>(EventData const& request)>;

    explicit CrossedRequests(ApplicationContext const& context);
    CrossedRequests(CrossedRequests const&) = delete;
    CrossedRequests& operator=(CrossedRequests const&) = delete;
    ~CrossedRequests() override;

    void answer(EventId request, Answer answer);

    void listenEvent(QvSimEvent const& event) override;

private:
    using Answers = std::map<std::int32_t, Answer>;

    void answerLater(QvSimEvent const& request) const;
    void carryOut(QvSimEvent const& statement) const;

    ApplicationContext m_context;
    /// Requests that wait for their answer may outlive this.
    std::shared_ptr<Answers> m_answers = std::make_shared<Answers>();
};

} // namespace QvSim
