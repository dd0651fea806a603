#include "Qv/QvSimQueuedConnection.h"

#include "Qv/QvConnectionFunctor.h"
#include "QvData/FieldBase.h"
#include "QvData/Reference.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/QvAssert.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "events/QvSimEventListener.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace Qv {

namespace {

/// A value on its way to its sink.
struct QueuedConnectionData
{
    QvData::Reference<QvData::FieldBase> sink;
    std::unique_ptr<QvData::FieldBase> value;
};

/// Keeps the values that are on their way and hands them to their sinks. Values that still wait when the last queued
/// connection ends are dropped. The handler itself is never destroyed: connections end on any thread, and another one
/// may be delivering an event to it.
///
/// Events carry tickets, not addresses: other processes could send any number.
class EventHandler : public QvSim::QvSimEventListener
{
public:
    static EventHandler& instance()
    {
        static auto& handler = *new EventHandler;
        return handler;
    }

    void addConnection()
    {
        std::lock_guard const lock(m_mutex);
        ++m_connectionCount;
    }

    void removeConnection()
    {
        std::unordered_map<std::uint64_t, QueuedConnectionData> dropped; // Destroyed after the unlock.
        std::lock_guard const lock(m_mutex);
        if (--m_connectionCount == 0) {
            dropped.swap(m_waiting);
        }
    }

    void post(QvData::FieldBase const& source, QvData::Reference<QvData::FieldBase> const& sink)
    {
        QueuedConnectionData data{sink, std::unique_ptr<QvData::FieldBase>(source.clone(nullptr))};
        std::uint64_t ticket;
        {
            std::lock_guard const lock(m_mutex);
            ticket = ++m_lastTicket;
            m_waiting.emplace(ticket, std::move(data));
        }
        QvSim::QvEventDispatcher::sendEventLocally(
            QvSim::QvSimEvent(QvSimQueuedConnection::kQueuedConnectionEvent, sizeof ticket, &ticket));
    }

    void listenEvent(QvSim::QvSimEvent const& event) override
    {
        std::uint64_t ticket;
        // Events of other senders may carry any data under this id. They are ignored: an exception would end the frame.
        if (event.ID() != QvSimQueuedConnection::kQueuedConnectionEvent || !event.isFromMe() ||
            event.constData().size() != sizeof ticket || !event.getValue(ticket)) {
            return;
        }
        QueuedConnectionData const data = take(ticket);
        if (data.value && data.sink) {
            data.sink->copyValue(*data.value);
        }
    }

private:
    EventHandler() { QvSim::QvEventDispatcher::registerListener(QvSimQueuedConnection::kQueuedConnectionEvent, this); }

    /// Empty for a ticket that nobody gave out.
    QueuedConnectionData take(std::uint64_t ticket)
    {
        std::lock_guard const lock(m_mutex);
        auto const node = m_waiting.extract(ticket);
        return node ? std::move(node.mapped()) : QueuedConnectionData();
    }

    QvPlatform::Mutex m_mutex;
    std::unordered_map<std::uint64_t, QueuedConnectionData> m_waiting;
    std::uint64_t m_lastTicket = 0;
    int m_connectionCount = 0;
};

class QueuedConnectionFunctor : public QvConnectionFunctor
{
public:
    QueuedConnectionFunctor(QvData::FieldBase& source, QvData::FieldBase& sink)
        : m_source(source)
        , m_sink(sink)
    {
        EventHandler::instance().addConnection();
    }

    ~QueuedConnectionFunctor() override { EventHandler::instance().removeConnection(); }

    void disable() override { m_enabled = false; }

    void enable() override { m_enabled = true; }

    bool isEnabled() const override { return m_enabled; }

    void transfer(QvData::FieldBase const*) override { EventHandler::instance().post(m_source, &m_sink); }

    virtual QvData::FieldBase* getSource() const { return &m_source; }

    virtual QvData::FieldBase* getSink() const { return &m_sink; }

private:
    QvData::FieldBase& m_source;
    QvData::FieldBase& m_sink;
};

void assertGiven(void const* field, char const* message)
{
    QvAssertImplementation("library/src/Qv/QvSimQueuedConnection", __LINE__, field != nullptr, message, 999);
}

} // namespace

std::int32_t const QvSimQueuedConnection::kQueuedConnectionEvent =
    QvSim::QvSimEventID::create("QvSimQueuedConnection::kQueuedConnectionEvent", false);

QvSimQueuedConnection::QvSimQueuedConnection(QvData::FieldBase* source, QvData::FieldBase* sink)
    : QvConnectionBase(true)
{
    assertGiven(source, "QvSimQueuedConnection::ctor received a NULL source field.\n");
    assertGiven(sink, "QvSimQueuedConnection::ctor received a NULL sink field.\n");
    try {
        if (source && sink) {
            init(*source, *sink);
        }
        _addToSorter();
    } catch (...) {
        // The destructor does not run when the constructor throws.
        release();
        throw;
    }
}

QvSimQueuedConnection::~QvSimQueuedConnection()
{
    release();
}

void QvSimQueuedConnection::release()
{
    _removeFromSorter();
    delete std::exchange(m_functor, nullptr);
}

char const* QvSimQueuedConnection::getClassName() const
{
    return "QvSimQueuedConnection";
}

QvSim::QvExtension* QvSimQueuedConnection::getSourceNode() const
{
    return nullptr;
}

QvSim::QvExtension* QvSimQueuedConnection::getSinkNode() const
{
    return nullptr;
}

QvData::FieldBase* QvSimQueuedConnection::getSource() const
{
    return m_functor ? static_cast<QueuedConnectionFunctor*>(m_functor)->getSource() : nullptr;
}

QvData::FieldBase* QvSimQueuedConnection::getSink() const
{
    return m_functor ? static_cast<QueuedConnectionFunctor*>(m_functor)->getSink() : nullptr;
}

void QvSimQueuedConnection::init(QvData::FieldBase& source, QvData::FieldBase& sink)
{
    m_functor = createFunctor(source, sink);
    if (m_functor) {
        // Where there is no application the value arrives at once, and its observers may end the fields.
        QvData::Reference<QvData::FieldBase> const sourceReference(&source);
        QvData::Reference<QvData::FieldBase> const sinkReference(&sink);
        transferNow(nullptr);
        if (!sourceReference || !sinkReference) {
            delete std::exchange(m_functor, nullptr);
        }
    } else {
        LogDebug("QvSimQueuedConnection: could not create connection from %s -> %s. Check that types match. \n",
            source.getPath().c_str(), sink.getPath().c_str());
    }
}

QvConnectionFunctor* QvSimQueuedConnection::createFunctor(QvData::FieldBase& source, QvData::FieldBase& sink)
{
    using QvData::Types::kContainerType;
    bool const areContainers = source.getType() == kContainerType && sink.getType() == kContainerType;
    return areContainers || source.canConvertTo(sink) ? new QueuedConnectionFunctor(source, sink) : nullptr;
}

} // namespace Qv
