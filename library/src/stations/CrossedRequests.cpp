#include "CrossedRequests.h"

#include "application/SimulatorMonitor.h"
#include "events/EventManager.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace QvSim {

namespace {

/// Ends what a master says. A second master, which there may be for a while, must not answer that: the two would never
/// come to an end. Those who carry it out only read what stands before.
constexpr std::string_view kMark = "what holds";

bool isStatement(std::vector<std::uint8_t> const& data)
{
    return data.size() >= kMark.size() && std::equal(kMark.rbegin(), kMark.rend(), data.rbegin());
}

void send(ApplicationContext const& context, CrossedRequests::Statement const& statement)
{
    std::vector<std::uint8_t> data = statement.data.data();
    data.insert(data.end(), kMark.begin(), kMark.end());
    context.getEventManager()->sendEvent(statement.request, EventData(std::move(data)));
}

} // namespace

CrossedRequests::CrossedRequests(ApplicationContext const& context)
    : m_context(context)
{
}

CrossedRequests::~CrossedRequests()
{
    for (auto const& [request, answer] : *m_answers) {
        QvEventDispatcher::unregisterListener(request, this);
    }
}

void CrossedRequests::answer(EventId request, Answer answer)
{
    m_answers->emplace(request.getValue(), std::move(answer));
    QvEventDispatcher::registerListener(request.getValue(), this);
}

void CrossedRequests::listenEvent(QvSimEvent const& event)
{
    if (event.isFromMe() || isStatement(event.constData()) || !m_context.getSimulatorMonitor()->isMaster()) {
        return;
    }
    // Others may have arrived with it: what holds is known when all of them have been carried out.
    m_context.executeLater([context = m_context, answers = std::weak_ptr(m_answers), request = event.ID(),
                               data = EventData(event.constData())] {
        auto const held = answers.lock();
        if (auto const statement = held ? held->at(request)(data) : std::nullopt) {
            send(context, *statement);
        }
    });
}

} // namespace QvSim
