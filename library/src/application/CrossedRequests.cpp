/*
 * Brings processes back into agreement when their requests have crossed on the way. The master
 * hears a request from another process, waits until the postponed functions run, and then sends
 * out statements of what holds, each written as a request with its data. Every process that hears
 * a statement compares it with its own state and, if it differs, raises that request locally. The
 * functions given to answer supply the state on both sides, so they must be registered under the
 * same requests in each process.
 */
#include "application/CrossedRequests.h"

#include "application/SimulatorMonitor.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"

#include <algorithm>
#include <utility>

namespace QvSim {

namespace {

/// Its data are the id of a request, followed by the data of that request.
EventId statementEvent()
{
    static EventId const id = EventManagerInternal::createInternalEventId("Crossed Requests: What Holds");
    return id;
}

EventData write(CrossedRequests::Statement const& statement)
{
    EventData data;
    data << statement.request.getValue();
    data._insertData(statement.data.data().data(), statement.data.data().size());
    return data;
}

CrossedRequests::Statement read(QvSimEvent const& event)
{
    EventData const bytes(event.constData());
    std::int32_t request = 0;
    bytes >> request;
    // The id has been consumed by now, so the remaining size covers just the data of the request.
    // The order must match that in write.
    std::vector<std::uint8_t> data(bytes._getRemainingSize());
    bytes._getData(data.data(), data.size());
    return {EventId(request), EventData(std::move(data))};
}

} // namespace

CrossedRequests::CrossedRequests(ApplicationContext const& context)
    : m_context(context)
{
    QvEventDispatcher::registerListener(statementEvent().getValue(), this);
}

CrossedRequests::~CrossedRequests()
{
    QvEventDispatcher::unregisterListener(statementEvent().getValue(), this);
    for (auto const& [request, answer] : *m_answers) {
        QvEventDispatcher::unregisterListener(request, this);
    }
}

void CrossedRequests::answer(EventId request, Answer answer)
{
    // Stored before the listener is registered, because answerLater looks the request up with
    // at(), which throws for an unknown id.
    m_answers->emplace(request.getValue(), std::move(answer));
    QvEventDispatcher::registerListener(request.getValue(), this);
}

void CrossedRequests::listenEvent(QvSimEvent const& event)
{
    if (event.ID() == statementEvent().getValue()) {
        carryOut(event);
    } else if (!event.isFromMe() && m_context.getSimulatorMonitor()->isMaster()) {
        answerLater(event);
    }
}

/// Other requests may have arrived in the same frame: what holds is known when all of them have been carried out.
void CrossedRequests::answerLater(QvSimEvent const& request) const
{
    // The event is only borrowed during the call, so its id and data are copied. The weak pointer
    // lets the function run after this object is gone: lock() then gives null and no statement is
    // sent.
    m_context.executeLater([context = m_context, answers = std::weak_ptr(m_answers), id = request.ID(),
                               data = EventData(request.constData())] {
        auto const held = answers.lock();
        for (Statement const& statement : held ? held->at(id)(data) : std::vector<Statement>()) {
            // Also to the master itself: it may have sent a request that the others hear before this.
            context.getEventManager()->sendEvent(statementEvent(), write(statement));
        }
    });
}

void CrossedRequests::carryOut(QvSimEvent const& event) const
{
    Statement const statement = read(event);
    auto const answer = m_answers->find(statement.request.getValue());
    // A statement about a request that has no answer here cannot be compared, so it is ignored.
    if (answer == m_answers->end()) {
        return;
    }
    auto const present = answer->second(statement.data);
    // Both the id and the bytes have to match. If the master states a request with data 5 and this
    // process holds it with data 4, holdsHere is false and the request is carried out with 5.
    bool const holdsHere = std::any_of(present.begin(), present.end(), [&](Statement const& other) {
        return other.request == statement.request && other.data.data() == statement.data.data();
    });
    if (!holdsHere) {
        EventManagerInternal::sendEventLocallyImmediately(statement.request, statement.data);
    }
}

} // namespace QvSim
