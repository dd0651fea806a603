/*
 * Offers QvPlatform::Mutex through free functions; the caller owns the created mutex until it is
 * destroyed.
 */
#include "QvPlatform/QvThreadMutex.h"

namespace Qv {

QvThreadMutex QvThreadMutexCreate()
{
    return new QvPlatform::Mutex;
}

void QvThreadMutexLock(QvThreadMutex mutex)
{
    mutex->lock();
}

void QvThreadMutexUnlock(QvThreadMutex mutex)
{
    mutex->unlock();
}

void QvThreadMutexDestroy(QvThreadMutex mutex)
{
    delete mutex;
}

} // namespace Qv
