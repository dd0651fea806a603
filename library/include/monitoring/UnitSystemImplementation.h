#pragma once

#include "Qv/SharedListeners.h"
#include "QvData/EnumField.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/UnitSystem.h"

#include <atomic>
#include <memory>

namespace QvSim {

class CrossedRequests;
class EventData;

/// The application's unit system. A request made on any process reaches all of them by an event, so all show the same
/// units. A process that joins later is told by the others which units are in force.
class UnitSystemImplementation : public UnitSystem, public IExtension, public IApplicationInternal
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<UnitSystemImplementation> create();

    explicit UnitSystemImplementation(QvExtension* proxy);
    ~UnitSystemImplementation() override;

    eType getPreferred() const override;
    void setPreferred(eType type) override;
    double convertToPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const override;
    double convertFromPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const override;
    double convertFrom(double value, ePhysicalDimension dimension, eType type, eDimensionHint hint) const override;
    char const* getPreferredUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint) const override;
    void registerListener(Listener* listener) override;
    void unregisterListener(Listener* listener) override;

    void onActive() override;
    void onInactive() override;

private:
    void request(eType type);
    void sendRequest();
    void _onPreferredChanged(EventData const& data);
    EventData describePreference() const;
    void tellNewcomer() const;

    QvData::Field<eType> m_requested;
    QvData::Field<eType> m_preferred;
    EventListenerList m_eventListeners;
    std::unique_ptr<CrossedRequests> m_crossedRequests;
    Qv::SharedListeners<Listener> m_listeners;
    /// The preference in force, for any thread. The fields belong to the simulation thread.
    std::atomic<eType> m_toldPreference = kMetric;
    /// True while no process has chosen the units, as far as this one knows.
    bool m_isPreferenceOpen = true;
    /// From sending a request until the next change of the preference arrives.
    bool m_requestUnderWay = false;
};

} // namespace QvSim
