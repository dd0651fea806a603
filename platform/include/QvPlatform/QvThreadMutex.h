#pragma once

#include "QvPlatform/Mutex.h"

/// Mutexes behind a handle, re-entrant for the thread that holds them. Prefer a QvPlatform::Mutex member where the
/// owner is a class of its own: it needs no heap, and std::lock_guard frees it when an exception passes.
namespace Qv {

using QvThreadMutex = QvPlatform::Mutex*;

/// The caller owns the mutex until it gives it to QvThreadMutexDestroy.
QvThreadMutex QvThreadMutexCreate();
void QvThreadMutexLock(QvThreadMutex mutex);
void QvThreadMutexUnlock(QvThreadMutex mutex);

/// Null is ignored.
void QvThreadMutexDestroy(QvThreadMutex mutex);

} // namespace Qv
