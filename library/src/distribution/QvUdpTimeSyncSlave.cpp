/*
 * Follows the master's clock from the UDP packets it sends. handlePacket stores the master's time
 * less its offset and restarts a stopwatch; getTime adds the age of that packet and moves the
 * local time forward, never back. m_mutex guards only what the packets change, while m_time and
 * m_isHeld belong to getTime, which therefore has to be called from one thread at a time. Until a
 * packet with a positive time arrives, the clock stays at 0.
 */
#include "distribution/QvUdpTimeSyncSlave.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/Timer.h"
#include "SyncTime.h"
#include "distribution/UdpChannelFactory.h"
#include "distribution/UdpDataHandler.h"
#include "distribution/UdpRxChannelInterface.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <mutex>
#include <utility>

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kSection = QvProfiler::registerSection(
    "Slave UDP Time Sync", "Network", "Detailed information about the UDP Time Sync on a slave.");
// Set after kSection, because variables of one file are initialized in order. The constant exists
// to run these registrations at load time; the first one that returns false ends the chain.
bool const kIsDescribed =
    QvProfiler::registerValueDescription(kSection, "Time", "New synchronization time.") &&
    QvProfiler::registerValueDescription(
        kSection, "Master Sync Time", "Latest synchronization time received from the master.") &&
    QvProfiler::registerValueDescription(kSection, "Received Sync Count",
        "Total number of synchronization packets received from the master since the last update of our local "
        "synchronization time.") &&
    QvProfiler::registerValueDescription(kSection, "Almost Went Back In Time",
        "Indicates if the latest synchronization time received from the master almost forced the local time to go back "
        "in time.");

} // namespace

/// Hears the master on the I/O thread, and answers the simulation thread.
class QvUdpTimeSyncSlave::Impl : public UdpDataHandler<SyncTime_t>
{
public:
    Impl(QvTimeSyncConfig const& config, Profiler* profiler)
        : m_channel(UdpChannelFactory().createRxChannel(config.channelAddress, config.port, timeSyncInterface(config)))
        , m_profiler(profiler)
    {
    }

    ~Impl() override { m_channel->unregisterHandler(this); }

    // Separate from the constructor, so that packets can reach handlePacket only once the object
    // is complete.
    void start() { m_channel->registerHandler(this); }

    void handlePacket(SyncTime_t const& packet) override
    {
        std::lock_guard const lock(m_mutex);
        ++m_packetCount;
        // The stopwatch measures the age of the newest packet, so it starts over with each one.
        m_stopwatch.reset();
        m_stopwatch.start();
        m_receivedTime = packet.masterTime - packet.totalOffset;
    }

    double getTime()
    {
        QvScopedProfilingSection section(m_profiler, kSection);
        Heard const heard = takeHeard();
        // Zero or less counts as nothing heard: the time and the held flag keep their last values.
        if (heard.masterTime > 0) {
            double const time = heard.masterTime + heard.age;
            // A packet time of 9.9 with an age of 0.05 gives 9.95. If the clock already shows 9.97
            // it stays there and is held; an equal time counts as held too.
            m_isHeld = !(time > m_time);
            if (!m_isHeld) {
                m_time = time;
            }
        }
        section.addValue("Time", m_time);
        section.addValue("Master Sync Time", heard.masterTime);
        section.addValue("Received Sync Count", heard.packetCount);
        section.addValue("Almost Went Back In Time", m_isHeld ? 1 : 0);
        return m_time;
    }

private:
    struct Heard
    {
        double masterTime;
        double age;
        unsigned int packetCount;
    };

    Heard takeHeard()
    {
        std::lock_guard const lock(m_mutex);
        // The three values are copied in one locked step, so time and age belong to the same
        // packet. The packet count restarts at 0 for the next call.
        return {m_receivedTime, m_stopwatch.elapsed(), std::exchange(m_packetCount, 0)};
    }

    std::unique_ptr<UdpRxChannelInterface> m_channel;
    double m_time = 0;
    double m_receivedTime = 0;
    Timer::Timer m_stopwatch;
    Profiler* m_profiler;
    unsigned int m_packetCount = 0;
    /// The master's last time would have set the clock back, so the clock stands still.
    bool m_isHeld = false;
    /// Guards what the packets change.
    std::mutex m_mutex;
};

QvUdpTimeSyncSlave::QvUdpTimeSyncSlave(QvTimeSyncConfig const& config, Profiler* profiler)
    : m_impl(std::make_shared<Impl>(config, profiler))
{
    Qv::LogInfo("Successfully created sync module for slave: channel=%s:%d, interface=%s, offset=%f, period=%f\n",
        config.channelAddress.c_str(), config.port, timeSyncInterface(config).c_str(), config.offset, config.period);
    m_impl->start();
}

QvUdpTimeSyncSlave::~QvUdpTimeSyncSlave() = default;

double QvUdpTimeSyncSlave::getTime() const
{
    return m_impl->getTime();
}

// A slave takes its time from the master alone, so a time set locally has no effect.
void QvUdpTimeSyncSlave::setTime(double) {}

} // namespace QvSim
