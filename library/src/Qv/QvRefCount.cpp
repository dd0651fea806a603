#include "Qv/QvRefCount.h"

#include "Qv/CallsUnderWay.h"

#include <mutex>

namespace Qv {
namespace {

/// The callbacks of all objects that are dying: one list for each object would take memory in all of them.
struct Callbacks
{
    QvPlatform::Mutex mutex;
    CallsUnderWay<QvRefCount::Subscriber> underWay;
};

Callbacks& callbacks()
{
    static auto& all = *new Callbacks;
    return all;
}

} // namespace

void QvRefCount::RefCountData::runCallback(Subscriber const* subscriber, std::function<void()> const& callback)
{
    std::unique_lock lock(callbacks().mutex);
    m_mutex.unlock();
    callbacks().underWay.call(lock, subscriber, callback);
    lock.unlock();
    m_mutex.lock();
}

void QvRefCount::RefCountData::waitForCallback(Subscriber const* subscriber)
{
    std::unique_lock lock(callbacks().mutex);
    callbacks().underWay.waitForOthers(lock, subscriber);
}

} // namespace Qv
