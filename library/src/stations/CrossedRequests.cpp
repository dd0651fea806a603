#include "CrossedRequests.h"

#include "application/SimulatorMonitor.h"
#include "events/EventData.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"

#include <utility>

namespace QvSim {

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
    if (event.isFromMe() || !m_context.getSimulatorMonitor()->isMaster()) {
        return;
    }
    // Others may have arrived with it: what holds is known when all of them have been carried out.
    m_context.executeLater(
        [answers = std::weak_ptr(m_answers), request = event.ID(), data = EventData(event.constData())] {
            if (auto const held = answers.lock()) {
                held->at(request)(data);
            }
        });
}

} // namespace QvSim
