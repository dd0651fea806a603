/*
 * Stores an event's id, payload, sender and delay, and lets a sender wait until the event has been
 * delivered. For that, prepareDoneSignal() has to be called before the event is copied into a
 * queue, because only later copies share the signal. The sender then calls waitForDoneSignal() on
 * its own event, while the delivering thread calls signalDone() on the copy.
 */
#include "events/QvSimEvent.h"

#include "Qv/ThreadWait.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Process.h"
#include "events/QvSimEventID.h"

#include <cstring>
#include <utility>

namespace QvSim {

// Shared by an event and its copies; the last owner destroys the handles. It cannot be copied,
// because two objects would then destroy the same handles.
struct QvSimEvent::DoneSignal
{
    DoneSignal() = default;
    DoneSignal(DoneSignal const&) = delete;
    DoneSignal& operator=(DoneSignal const&) = delete;

    ~DoneSignal()
    {
        Qv::QvConditionVariableDestroy(condition);
        Qv::QvMutexDestroy(mutex);
    }

    Qv::QvConditionVariable condition = Qv::QvConditionVariableCreate();
    Qv::QvMutex mutex = Qv::QvMutexCreate();
    std::shared_ptr<Qv::ThreadWait> wait;
};

QvSimEvent::QvSimEvent(std::int32_t id)
    : QvSimEvent(id, std::vector<std::uint8_t>())
{
}

QvSimEvent::QvSimEvent(std::int32_t id, std::vector<std::uint8_t> payload)
    : m_id(id)
    , m_payload(std::move(payload))
    , m_sender(sharedMe())
{
}

QvSimEvent::QvSimEvent(std::int32_t id, std::size_t count, void const* bytes)
    : m_id(id)
    , m_payload(static_cast<std::uint8_t const*>(bytes), static_cast<std::uint8_t const*>(bytes) + count)
    , m_sender(sharedMe())
{
}

QvSimEvent::QvSimEvent(std::int32_t id, std::string const& sender, std::vector<std::uint8_t> payload)
    : m_id(id)
    , m_payload(std::move(payload))
    , m_sender(std::make_shared<std::string const>(sender))
{
}

QvSimEvent::QvSimEvent(QvSimEvent const& other) = default;

QvSimEvent::QvSimEvent(QvSimEvent const& other, std::vector<std::uint8_t>&& memory)
    : m_automaticDone(other.m_automaticDone)
    , m_doneCondition(other.m_doneCondition)
    , m_doneMutex(other.m_doneMutex)
    , m_id(other.m_id)
    , m_payload(std::move(memory))
    , m_sender(other.m_sender)
    , m_delay(other.m_delay)
    , m_doneSignal(other.m_doneSignal)
{
    // Reuses the memory passed in, whose old contents are overwritten. It allocates only if the
    // capacity is smaller than the payload.
    m_payload.assign(other.m_payload.begin(), other.m_payload.end());
}

// Copies the sender, because sender() of the moved event still needs one.
QvSimEvent::QvSimEvent(QvSimEvent&& other) noexcept
    : m_automaticDone(other.m_automaticDone)
    , m_doneCondition(std::exchange(other.m_doneCondition, nullptr))
    , m_doneMutex(std::exchange(other.m_doneMutex, nullptr))
    , m_id(other.m_id)
    , m_payload(std::move(other.m_payload))
    , m_sender(other.m_sender)
    , m_delay(other.m_delay)
    , m_doneSignal(std::move(other.m_doneSignal))
{
}

// Leaves the done signal of both events as it is, so a thread waiting for `other` is not woken
// through the assigned event.
QvSimEvent& QvSimEvent::operator=(QvSimEvent const& other)
{
    m_id = other.m_id;
    m_payload = other.m_payload;
    m_sender = other.m_sender;
    m_delay = other.m_delay;
    return *this;
}

QvSimEvent::~QvSimEvent() = default;

std::shared_ptr<std::string const> const& QvSimEvent::sharedMe()
{
    // The text is never freed, so the pointer owns nothing: copies of it need no atomic counting.
    static auto const& identity = *new std::shared_ptr<std::string const>(
        std::shared_ptr<void>(), new std::string(Process::getHostNameProcessID()));
    return identity;
}

std::string const& QvSimEvent::me()
{
    return *sharedMe();
}

std::string const& QvSimEvent::nameForID() const
{
    return QvSimEventID::getName(m_id);
}

void QvSimEvent::setSender(std::string const& sender)
{
    // Makes a new string instead of changing the shared one, so copies of the event keep their
    // sender.
    m_sender = std::make_shared<std::string const>(sender);
}

// A sender of 20 characters and a payload of 100 bytes give 132.
std::uint32_t QvSimEvent::bytes() const
{
    // 12 bytes for ids and lengths.
    return static_cast<std::uint32_t>(m_sender->size() + m_payload.size() + 12);
}

bool QvSimEvent::readValue(void* value, std::size_t size, char const* typeName) const
{
    // Compares sizes, not types: a 4-byte float can be read from a payload written as a 4-byte
    // integer. On a mismatch `value` stays untouched, and LogError() may throw before false is
    // returned.
    if (m_payload.size() != size) {
        Qv::LogError("QvSimEvent: Invalid Type requested (%s) that is %i bytes, but we have %i bytes.\n", typeName,
            static_cast<int>(size), static_cast<int>(m_payload.size()));
        return false;
    }
    std::memcpy(value, m_payload.data(), size);
    return true;
}

void QvSimEvent::prepareDoneSignal(std::shared_ptr<Qv::ThreadWait> wait) const
{
    m_automaticDone = true;
    // A repeated call keeps the existing signal, which copies may already share, and replaces only
    // the wait.
    if (!m_doneSignal) {
        m_doneSignal = std::make_shared<DoneSignal>();
        m_doneCondition = m_doneSignal->condition;
        m_doneMutex = m_doneSignal->mutex;
    }
    m_doneSignal->wait = std::move(wait);
}

void QvSimEvent::waitForDoneSignal() const
{
    // Returns at once if no signal was prepared or if an earlier wait on this event has finished.
    if (!m_doneCondition || !m_doneMutex) {
        return;
    }
    Qv::QvMutexLock(m_doneMutex);
    Qv::QvConditionVariableWait(m_doneCondition, m_doneMutex);
    Qv::QvMutexUnlock(m_doneMutex);
    // The handles belong to the signal and may be destroyed with it below, so this event must not
    // keep them. Copies hold their own reference.
    m_doneCondition = nullptr;
    m_doneMutex = nullptr;
    m_doneSignal.reset();
}

void QvSimEvent::signalDone() const
{
    // Holds the signal: the waiting thread may destroy the event before the call returns.
    if (auto const signal = m_doneSignal) {
        if (signal->wait) {
            signal->wait->end();
        }
        Qv::QvConditionVariableSignal(signal->condition);
    }
}

} // namespace QvSim
