#include "monitoring/UnitSystemImplementation.h"

#include "ConvertFromDisplayed.h"
#include "Qv/AllSteps.h"
#include "Qv/ForEachRemaining.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "events/EventManagerImplementation.h"

#include <algorithm>
#include <mutex>

namespace QvSim {
namespace {

EventId changeEvent()
{
    static EventId const id = EventManagerImplementation::createInternalEventId("UnitSystem: Unit System changed");
    return id;
}

} // namespace

QvFactoryKey const UnitSystemImplementation::kInternalFactoryKey(
    QvUuid("{4BD8F5A6-60E3-4801-A84F-8F2C8B4B2925}"), "Application", "Unit System", "");

QvSmartInterface<UnitSystemImplementation> UnitSystemImplementation::create()
{
    return createInternal<UnitSystemImplementation>();
}

UnitSystemImplementation::UnitSystemImplementation(QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_requested("Local Requested Unit System", kMetric, proxy->getInputContainer())
    , m_preferred("Preferred Unit System", kMetric, proxy->getOutputContainer())
{
    m_requested.addObserver([this](QvData::Field<eType> const&) { sendRequest(); });
}

UnitSystemImplementation::~UnitSystemImplementation() = default;

UnitSystem::eType UnitSystemImplementation::getPreferred() const
{
    return m_preferred.getValue();
}

void UnitSystemImplementation::setPreferred(eType type)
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
    std::lock_guard const lock(m_mutex);
    if (std::find(m_listeners.begin(), m_listeners.end(), listener) == m_listeners.end()) {
        m_listeners.push_back(listener);
        try {
            listener->onPreferredUnitSystemChanged(getPreferred());
        } catch (...) {
            // Whoever failed to register will not unregister.
            std::erase(m_listeners, listener);
            throw;
        }
    }
}

void UnitSystemImplementation::unregisterListener(Listener* listener)
{
    std::lock_guard const lock(m_mutex);
    std::erase(m_listeners, listener);
}

void UnitSystemImplementation::onActive()
{
    m_requestUnderWay = false; // Nobody heard of a request made before.
    m_changeListener = getApplicationContext().getEventManager()->registerListener(
        changeEvent(), [this](EventData const& data) { _onPreferredChanged(data); });
}

void UnitSystemImplementation::onInactive()
{
    m_changeListener.unregister();
}

void UnitSystemImplementation::_onPreferredChanged(EventData const& data)
{
    int value = 0;
    data >> value;
    if (value != kMetric && value != kUSCustomary) {
        return;
    }
    m_requestUnderWay = false;

    // The lock comes first: a listener that another thread registers meanwhile is told either value whole.
    std::lock_guard const lock(m_mutex);
    Qv::AllSteps steps;
    steps.run([&] { m_preferred.setValue(static_cast<eType>(value)); });
    Qv::forEachRemaining(m_listeners,
        [&](Listener* listener) { steps.run([&] { listener->onPreferredUnitSystemChanged(getPreferred()); }); });
    steps.finish();
}

} // namespace QvSim
