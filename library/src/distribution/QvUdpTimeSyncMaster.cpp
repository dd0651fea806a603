/*
 * Sends the master's time over UDP, once on construction and then after each period, from a timer
 * on the shared I/O service. The time is a base value plus what the stopwatch has measured, and
 * every packet also carries a constant offset. Each send arms the timer for the next one, and
 * stop() breaks this chain by dropping the channel. Sending and the clock have separate mutexes,
 * so reading or setting the time need not wait for a send.
 */
#include "distribution/QvUdpTimeSyncMaster.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/Timer.h"
#include "SyncTime.h"
#include "distribution/BoostIoServiceManager.h"
#include "distribution/UdpChannelFactory.h"
#include "distribution/UdpTxChannelInterface.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <mutex>

namespace QvSim {

namespace {

/// Whole milliseconds. A shorter period would keep the I/O thread busy with nothing else.
std::chrono::milliseconds timerPeriod(double seconds)
{
    constexpr double kLongest = 3'600'000;
    double const milliseconds = 1000 * seconds;
    // The limit is applied before the cast, so the value fits an int. A period of 0.5 s gives 500
    // ms, 0.0004 s gives 1 ms, and 7200 s is cut to 3,600,000 ms.
    return std::chrono::milliseconds(milliseconds >= 1 ? static_cast<int>(std::min(milliseconds, kLongest)) : 1);
}

void record(SyncTime_t const& packet)
{
    static std::ofstream file("c:\\Temp\\MasterSentSimTime.csv");
    file << packet.masterTime << ", " << packet.totalOffset << std::endl;
}

} // namespace

/// Shared with the next call of the timer, which may come after the clock has ended.
class QvUdpTimeSyncMaster::Impl : public std::enable_shared_from_this<Impl>
{
public:
    Impl(QvTimeSyncConfig const& config, double timeStep)
        : m_channel(UdpChannelFactory().createTxChannel(config.channelAddress, config.port, timeSyncInterface(config)))
        , m_period(timerPeriod(config.period))
        , m_totalOffset(timeStep + config.offset)
        , m_timer(BoostIoServiceManager::instance().getIoService())
        , m_records(config.record)
    {
        m_stopwatch.start();
    }

    /// Sends the time, now and after each period.
    void sendSyncTime()
    {
        std::lock_guard const lock(m_senderMutex);
        // Cancelling does not recall a callback that is already queued without an error. Such a
        // late call ends here and does not arm the timer again.
        if (!m_channel) {
            return;
        }
        SyncTime_t packet{getTime(), m_totalOffset};
        m_channel->send(reinterpret_cast<char*>(&packet), sizeof packet);
        if (m_records) {
            record(packet);
        }
        m_timer.expires_after(m_period);
        // The callback owns a share of this object, which keeps the members alive until it has
        // run, even if the master is destroyed meanwhile.
        m_timer.async_wait([self = shared_from_this()](boost::system::error_code const& error) {
            if (!error) {
                self->sendSyncTime();
            }
        });
    }

    void stop()
    {
        std::lock_guard const lock(m_senderMutex);
        m_channel.reset();
        m_timer.cancel();
    }

    double getTime()
    {
        std::lock_guard const lock(m_timeMutex);
        return m_baseTime + m_stopwatch.elapsed();
    }

    void setTime(double time)
    {
        // Base and stopwatch change under one lock, so getTime() cannot add the old elapsed time
        // to the new base.
        std::lock_guard const lock(m_timeMutex);
        m_baseTime = time;
        m_stopwatch.reset();
    }

private:
    /// Null after stop().
    std::unique_ptr<UdpTxChannelInterface> m_channel;
    std::chrono::milliseconds const m_period;
    // Slaves subtract this from the master's time. With a time step of 0.02 and an offset of 0.08
    // it is 0.1, so a master time of 10 arrives as 9.9.
    double const m_totalOffset;
    double m_baseTime = 0;
    Timer::Timer m_stopwatch;
    boost::asio::steady_timer m_timer;
    bool const m_records;
    std::mutex m_senderMutex;
    std::mutex m_timeMutex;
};

QvUdpTimeSyncMaster::QvUdpTimeSyncMaster(QvTimeSyncConfig const& config, Profiler*, double timeStep)
    : m_impl(std::make_shared<Impl>(config, timeStep))
{
    Qv::LogInfo("Successfully created sync module for master: channel=%s:%d, interface=%s, total "
                "offset=%.3f+%.3f(specified offset + simulation time step), period=%f\n",
        config.channelAddress.c_str(), config.port, timeSyncInterface(config).c_str(), config.offset, timeStep,
        config.period);
    if (config.record) {
        Qv::LogInfo("QvUdpTimeSyncMaster: Simulation Time recording enabled\n");
    }
    // This cannot move into the constructor of Impl, because shared_from_this() works only after
    // make_shared has taken ownership.
    m_impl->sendSyncTime();
}

QvUdpTimeSyncMaster::~QvUdpTimeSyncMaster()
{
    m_impl->stop();
}

double QvUdpTimeSyncMaster::getTime() const
{
    return m_impl->getTime();
}

void QvUdpTimeSyncMaster::setTime(double time)
{
    m_impl->setTime(time);
}

} // namespace QvSim
