#pragma once

#include "application/ApplicationContext.h"
#include "events/EventData.h"
#include "events/EventId.h"
#include "events/QvSimEventListener.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>

namespace QvSim {

/// Keeps the processes together when two of them ask for different things in one moment.
///
/// A request goes to all processes. Each carries out its own first, and that of another when it arrives: two that cross
/// each other would leave everybody with the other's. So the master says what holds, once it has carried out a request
/// of another process. It does so by a request of its own, which all processes hear in the same order as itself.
///
/// A member of the module whose requests these are. Belongs to the simulation thread.
class CrossedRequests : public QvSimEventListener
{
public:
    /// A request that leaves a process as it is when that has the same already.
    struct Statement
    {
        EventId request;
        EventData data;
    };

    /// Says what holds of that which a request is about. Nothing when there is nothing to say.
    using Answer = std::function<std::optional<Statement>(EventData const& request)>;

    explicit CrossedRequests(ApplicationContext const& context);
    CrossedRequests(CrossedRequests const&) = delete;
    CrossedRequests& operator=(CrossedRequests const&) = delete;
    ~CrossedRequests() override;

    void answer(EventId request, Answer answer);

    void listenEvent(QvSimEvent const& event) override;

private:
    using Answers = std::map<std::int32_t, Answer>;

    ApplicationContext m_context;
    /// Requests that wait for their answer may outlive this.
    std::shared_ptr<Answers> m_answers = std::make_shared<Answers>();
};

} // namespace QvSim
