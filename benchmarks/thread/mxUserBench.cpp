// Named locks beside the native ones that they stand on, taken and released by one thread.
#include <benchmark/benchmark.h>
#include <pthread.h>

#include "thread/mxUser.h"

namespace {

// Measures what one uncontended acquire and release costs, for the library's locks and for the
// pthread locks to compare them with. Each function makes its lock before the timed loop and the
// library's are destroyed after it, so neither step counts.
void NativeMutex(benchmark::State& state) {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    for (auto _ : state) {
        pthread_mutex_lock(&mutex);
        pthread_mutex_unlock(&mutex);
    }
}

void ExclusiveLock(benchmark::State& state) {
    MXUserExclLock* lock = MXUser_CreateExclLock("bench", 0);
    for (auto _ : state) {
        MXUser_AcquireExclLock(lock);
        MXUser_ReleaseExclLock(lock);
    }
    MXUser_DestroyExclLock(lock);
}

// The lock is never taken twice at once, so this shows the cost of the first acquisition and not
// of nesting.
void RecursiveLock(benchmark::State& state) {
    MXUserRecLock* lock = MXUser_CreateRecLock("bench", 0);
    for (auto _ : state) {
        MXUser_AcquireRecLock(lock);
        MXUser_ReleaseRecLock(lock);
    }
    MXUser_DestroyRecLock(lock);
}

void NativeReadWriteLock(benchmark::State& state) {
    pthread_rwlock_t lock = PTHREAD_RWLOCK_INITIALIZER;
    for (auto _ : state) {
        pthread_rwlock_rdlock(&lock);
        pthread_rwlock_unlock(&lock);
    }
}

// Takes the read side, as NativeReadWriteLock does, so that the two figures compare.
void ReadWriteLock(benchmark::State& state) {
    MXUserRWLock* lock = MXUser_CreateRWLock("bench", 0);
    for (auto _ : state) {
        MXUser_AcquireForRead(lock);
        MXUser_ReleaseRWLock(lock);
    }
    MXUser_DestroyRWLock(lock);
}

BENCHMARK(NativeMutex);
BENCHMARK(ExclusiveLock);
BENCHMARK(RecursiveLock);
BENCHMARK(NativeReadWriteLock);
BENCHMARK(ReadWriteLock);

}  // namespace
