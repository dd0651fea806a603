#pragma once

#include "QvPlatform/QvConditionVariable.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace Qv {

class ThreadWait;

} // namespace Qv

namespace QvSim {

/// An event on its way: id, payload, sender, an optional delay, and a signal for senders that wait until the event is
/// delivered. Copies share the signal. One thread at a time, but for the done signal.
class QvSimEvent
{
public:
    /// These three are sent by this process.
    explicit QvSimEvent(std::int32_t id);
    QvSimEvent(std::int32_t id, std::vector<std::uint8_t> payload);
    QvSimEvent(std::int32_t id, std::size_t count, void const* bytes);
    QvSimEvent(std::int32_t id, std::string const& sender, std::vector<std::uint8_t> payload);

    QvSimEvent(QvSimEvent const& other);
    /// A copy whose payload takes the place of the old contents of `memory`.
    QvSimEvent(QvSimEvent const& other, std::vector<std::uint8_t>&& memory);
    QvSimEvent(QvSimEvent&& other) noexcept;
    /// Copies everything but the done signal.
    QvSimEvent& operator=(QvSimEvent const& other);
    ~QvSimEvent();

    std::int32_t ID() const { return m_id; }

    void setID(std::int32_t id) { m_id = id; }

    std::string const& nameForID() const;

    /// The identity text of the sending process.
    std::string const& sender() const { return *m_sender; }

    void setSender(std::string const& sender);
    /// The identity text of this process.
    static std::string const& me();

    bool isFromMe() const { return m_sender == sharedMe() || *m_sender == me(); }

    std::vector<std::uint8_t> const& constData() const { return m_payload; }

    std::vector<std::uint8_t>& data() { return m_payload; }

    /// The payload as one value. Another size is an error: it is logged, the answer is false and the value unchanged.
    template <class T>
    bool getValue(T& value) const
    {
        return readValue(&value, sizeof value, typeid(T).name());
    }

    /// The size that the network counts for the event.
    std::uint32_t bytes() const;

    /// Seconds from sending to delivery; a negative delay is none.
    void setDelay(double delay) { m_delay = delay > 0 ? delay : 0; }

    double getDelay() const { return m_delay; }

    /// The sender calls prepareDoneSignal, sends, and waits. The dispatcher gives the signal once the listeners have
    /// run, unless one of them disabled that: it then gives the signal itself when its work is done.
    /// The signal also ends `wait`, which may be null.
    void prepareDoneSignal(std::shared_ptr<Qv::ThreadWait> wait = {}) const;
    void waitForDoneSignal() const;
    void signalDone() const;

    void disableAutomaticDoneSignal() const { m_automaticDone = false; }

    bool isDoneSignalAutomatic() const { return m_automaticDone; }

private:
    friend class EventManagerImplementation;

    struct DoneSignal;

    static std::shared_ptr<std::string const> const& sharedMe();
    bool readValue(void* value, std::size_t size, char const* typeName) const;

    mutable bool m_automaticDone = false;
    mutable Qv::QvConditionVariable m_doneCondition = nullptr;
    mutable Qv::QvMutex m_doneMutex = nullptr;
    std::int32_t m_id;
    /// Empty while EventManagerImplementation delivers the event: it moves the bytes into the EventData of the
    /// callbacks, and back.
    mutable std::vector<std::uint8_t> m_payload;
    std::shared_ptr<std::string const> m_sender;
    double m_delay = 0;
    /// Owns the condition and the mutex above: they live as long as any copy.
    mutable std::shared_ptr<DoneSignal> m_doneSignal;
};

} // namespace QvSim
