#pragma once

/// A signal between threads. It is remembered: each signal lets one wait pass, whether that wait began before or after
/// it. Several signals before a wait count as one.
namespace Qv {

struct QvMutexData;
struct QvConditionVariableData;

/// The mutex that a waiter holds around its wait. Not re-entrant.
using QvMutex = QvMutexData*;
using QvConditionVariable = QvConditionVariableData*;

QvMutex QvMutexCreate();
void QvMutexLock(QvMutex mutex);
void QvMutexUnlock(QvMutex mutex);

/// Null is ignored.
void QvMutexDestroy(QvMutex mutex);

QvConditionVariable QvConditionVariableCreate();

/// Returns once a signal was given. The caller holds the mutex; it is free while the call waits.
void QvConditionVariableWait(QvConditionVariable condition, QvMutex mutex);

/// The caller need not hold the mutex.
void QvConditionVariableSignal(QvConditionVariable condition);

/// Null is ignored. No thread may wait any more.
void QvConditionVariableDestroy(QvConditionVariable condition);

} // namespace Qv
