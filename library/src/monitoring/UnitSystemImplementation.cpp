/*
 * Keeps the unit system, metric or US customary, in which an application and its joined processes
 * show values. A wish passes from setPreferred() through the input field to a change event, and
 * the preference changes only when _onPreferredChanged() receives an event with a usable value.
 * That method updates the remembered preference, then the output field, then the listeners. Events
 * are heard between onActive() and onInactive(), and a process whose preference is settled passes
 * it on to newcomers.
 */
#include "monitoring/UnitSystemImplementation.h"

#include "ConvertFromDisplayed.h"
#include "Qv/AllSteps.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "application/CrossedRequests.h"
#include "application/QvApplication.h"
#include "events/EventData.h"
#include "events/EventManagerInternal.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvWeakInterface.h"

namespace QvSim {
namespace {

EventId changeEvent()
{
    static EventId const id = EventManagerInternal::createInternalEventId("UnitSystem: Unit System changed");
    return id;
}

/// Tells a process that has joined which units are in force.
EventId presentPreferenceEvent()
{
    static EventId const id = EventManagerInternal::createInternalEventId("UnitSystem: Unit System in force");
    return id;
}

} // namespace

QvFactoryKey const UnitSystemImplementation::kInternalFactoryKey(
    QvUuid("{4BD8F5A6-60E3-4801-A84F-8F2C8B4B2925}"), "Application", "Unit System", "");

QvSmartInterface<UnitSystemImplementation> UnitSystemImplementation::create()
{
    return createInternal<UnitSystemImplementation>();
}

// Both fields start as metric. The observer turns a change of the input field into a request,
// whether request() or other code has set it.
UnitSystemImplementation::UnitSystemImplementation(QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_requested("Local Requested Unit System", kMetric, proxy->getInputContainer())
    , m_preferred("Preferred Unit System", kMetric, proxy->getOutputContainer())
{
    m_requested.addObserver([this](QvData::Field<eType> const&) { sendRequest(); });
}

UnitSystemImplementation::~UnitSystemImplementation() = default;

// Until the change event arrives this still gives the former preference, even right after
// setPreferred().
UnitSystem::eType UnitSystemImplementation::getPreferred() const
{
    return m_toldPreference;
}

void UnitSystemImplementation::setPreferred(eType type)
{
    ApplicationContext const context = getProxy()->getFieldsContainer()->_getApplicationContextOnAnyThread();
    if (context.getSimulationThreadID() == Qv::QvThreadGetID()) {
        request(type);
        return;
    }
    // The extension may be gone by the time the simulation thread runs this, hence the weak
    // interface.
    context.executeLater([self = QvWeakInterface<UnitSystemImplementation>(getProxy()), type] {
        if (self) {
            self->request(type);
        }
    });
}

// A new value reaches sendRequest() through the field's observer. Setting an equal value would not
// do so: if this process asked for US customary and another one then chose metric, the field still
// says US customary, and a second wish for it must be sent directly.
void UnitSystemImplementation::request(eType type)
{
    if (m_requested.getValue() != type) {
        m_requested.setValue(type);
    } else if (getPreferred() != type && !m_requestUnderWay) {
        sendRequest(); // Another process has changed the preference since this one asked.
    }
}

void UnitSystemImplementation::sendRequest()
{
    EventData data;
    data << static_cast<int>(m_requested.getValue());
    // Set before sending: if the event arrives during sendEvent(), _onPreferredChanged() clears
    // the flag, and setting it afterwards would block repeated requests.
    m_requestUnderWay = true;
    getApplicationContext().getEventManager()->sendEvent(changeEvent(), data);
}

double UnitSystemImplementation::convertToPreferred(
    double value, ePhysicalDimension dimension, eDimensionHint hint) const
{
    return convertTo(value, dimension, getPreferred(), hint);
}

double UnitSystemImplementation::convertFromPreferred(
    double value, ePhysicalDimension dimension, eDimensionHint hint) const
{
    return convertFrom(value, dimension, getPreferred(), hint);
}

double UnitSystemImplementation::convertFrom(
    double value, ePhysicalDimension dimension, eType type, eDimensionHint hint) const
{
    return convertFromDisplayed(value, dimension, type, hint);
}

char const* UnitSystemImplementation::getPreferredUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint) const
{
    return getUnitSymbol(dimension, getPreferred(), hint);
}

void UnitSystemImplementation::registerListener(Listener* listener)
{
    if (!m_listeners.add(listener)) {
        return;
    }
    // The simulation thread may tell the listener of a change at the same time. Repeat the call until the listener was
    // told the present preference last.
    eType told;
    auto const tell = [&](Listener*) { listener->onPreferredUnitSystemChanged(told); };
    try {
        do {
            // Example: this thread reads metric, the simulation thread then stores US customary
            // and tells the listener, and the metric call comes last. The values differ, so the
            // listener is called again with US customary.
            told = m_toldPreference;
        } while (m_listeners.call(listener, tell) && told != m_toldPreference);
    } catch (...) {
        // A listener that throws here is not registered, and will not unregister itself.
        unregisterListener(listener);
        throw;
    }
}

void UnitSystemImplementation::unregisterListener(Listener* listener)
{
    m_listeners.remove(listener);
}

void UnitSystemImplementation::onActive()
{
    m_requestUnderWay = false; // The answer to an earlier request could not arrive.
    // Registrations left from an earlier activation would handle each event twice.
    m_eventListeners.unregister();
    EventManager& events = *getApplicationContext().getEventManager();
    m_eventListeners << events.registerListener(changeEvent(), this, &UnitSystemImplementation::_onPreferredChanged)
                     << events.registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
                            EventManager::Callback([this](EventData const&) { tellNewcomer(); }))
                     << events.registerListener(
                            presentPreferenceEvent(), EventManager::Callback([this](EventData const& data) {
                                // The first usable statement closes the preference, so answers
                                // from further processes change nothing.
                                if (m_isPreferenceOpen) {
                                    _onPreferredChanged(data);
                                }
                            }));
    m_crossedRequests = std::make_unique<CrossedRequests>(getApplicationContext());
    m_crossedRequests->answer(changeEvent(), [this](EventData const&) {
        return std::vector<CrossedRequests::Statement>{{changeEvent(), describePreference()}};
    });
}

void UnitSystemImplementation::onInactive()
{
    m_eventListeners.unregister();
    m_crossedRequests = nullptr;
}

EventData UnitSystemImplementation::describePreference() const
{
    return EventData() << static_cast<int>(getPreferred());
}

void UnitSystemImplementation::tellNewcomer() const
{
    // A process whose preference is still open has only its initial value, which must not be
    // imposed on the newcomer.
    if (!m_isPreferenceOpen) {
        EventManagerInternal::sendEventRemotely(presentPreferenceEvent(), describePreference());
    }
}

void UnitSystemImplementation::_onPreferredChanged(EventData const& data)
{
    int value = 0;
    data >> value;
    // The number comes from an event, so it is checked before the cast. Other values leave the
    // preference and the pending request as they are.
    if (value != kMetric && value != kUSCustomary) {
        return;
    }
    m_requestUnderWay = false;
    m_isPreferenceOpen = false;

    // Set first: an observer of the field may call getPreferred() at once.
    m_toldPreference = static_cast<eType>(value);
    Qv::AllSteps steps;
    steps.run([&] { m_preferred.setValue(getPreferred()); });
    // The preference is read anew for each listener. If one of them brings about another change,
    // the rest get the newest value.
    m_listeners.forEachRemaining(
        [&](Listener* listener) { steps.run([&] { listener->onPreferredUnitSystemChanged(getPreferred()); }); });
    steps.finish();
}

} // namespace QvSim
