// Condition variables, and the barriers made of them.
#include <errno.h>

#include "base/deadlineInt.h"
#include "base/verify.h"
#include "thread/mxUserInt.h"

// Lets threads sleep until another thread wakes them, and builds on that a barrier which lets
// threads go in groups. Each condition variable is tied for life to the mutex of one lock. The
// public waits all end in Wait, which checks that tie and sleeps through the mutex's Suspend;
// signal and broadcast end in Wake. A barrier guards its counters with one lock and has two
// condition variables of that lock, used by alternate rounds.
struct MXUserCondVar {
    const MXUserLockHeader* lock;
    MXUserOwnedMutex* mutex;
    // Lowered only once the mutex is held again, so a thread that was woken but still queues for
    // the mutex counts too. Atomic because MXUser_DestroyCondVar reads it without the lock.
    std::atomic<uint32_t> waiters = 0;
    pthread_cond_t native = PTHREAD_COND_INITIALIZER;
};

namespace {

void Wait(const MXUserLockHeader* lock, const MXUserOwnedMutex* mutex, MXUserCondVar* condVar,
          uint32_t milliseconds) {
    if (condVar->mutex != mutex) {
        MXUserDumpAndPanic(lock, "%s: invalid use of lock %s with condVar (0x%p; %s)\n",
                           "MXUserWaitCondVar", lock->name.c_str(),
                           static_cast<const void*>(condVar), condVar->lock->name.c_str());
    }
    condVar->waiters++;
    // The native wait unlocks the mutex just once, so Suspend sets the further holds aside. With 3
    // holds, mMore goes from 2 to 0 for the sleep and back to 2 after it, and the caller still
    // owes 3 releases.
    const int error = condVar->mutex->Suspend([&](pthread_mutex_t* native) {
        if (milliseconds == MXUSER_WAIT_INFINITE) {
            return pthread_cond_wait(&condVar->native, native);
        }
        const timespec deadline = DeadlineAfter(milliseconds, 1000);
        return pthread_cond_clockwait(&condVar->native, native, CLOCK_MONOTONIC, &deadline);
    });
    // A time-out is a normal end. As the waits return nothing, the caller can't tell it from a
    // signal.
    if (error != 0 && error != ETIMEDOUT) {
        MXUserDumpAndPanic(lock, "%s: failure %d on condVar (0x%p; %s)\n", "MXUserWaitInternal",
                           error, static_cast<const void*>(condVar), lock->name.c_str());
    }
    condVar->waiters--;
}

void Wake(MXUserCondVar* condVar, const char* function, int (*wake)(pthread_cond_t*)) {
    if (const int error = wake(&condVar->native)) {
        MXUserDumpAndPanic(condVar->lock, "%s: failure %d on condVar (0x%p; %s) \n", function,
                           error, static_cast<const void*>(condVar), condVar->lock->name.c_str());
    }
}

}  // namespace

MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock) {
    return new MXUserCondVar{lock, &lock->mutex};
}

MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock) {
    VERIFY(lock->outsideMutex == nullptr);  // nothing is known of how to wait with it
    return new MXUserCondVar{lock, &lock->mutex};
}

void MXUser_DestroyCondVar(MXUserCondVar* condVar) {
    if (condVar == nullptr) {
        return;
    }
    if (condVar->waiters != 0) {
        MXUserDumpAndPanic(condVar->lock, "%s: Attempted destroy on active condVar (0x%p; %s)\n",
                           "MXUser_DestroyCondVar", static_cast<const void*>(condVar),
                           condVar->lock->name.c_str());
    }
    pthread_cond_destroy(&condVar->native);
    delete condVar;
}

void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar) {
    Wait(lock, &lock->mutex, condVar, MXUSER_WAIT_INFINITE);
}

void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar) {
    Wait(lock, &lock->mutex, condVar, MXUSER_WAIT_INFINITE);
}

void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar,
                                     uint32_t milliseconds) {
    Wait(lock, &lock->mutex, condVar, milliseconds);
}

void MXUser_TimedWaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar,
                                    uint32_t milliseconds) {
    Wait(lock, &lock->mutex, condVar, milliseconds);
}

void MXUser_SignalCondVar(MXUserCondVar* condVar) {
    Wake(condVar, "MXUser_SignalCondVar", pthread_cond_signal);
}

void MXUser_BroadcastCondVar(MXUserCondVar* condVar) {
    Wake(condVar, "MXUser_BroadcastCondVar", pthread_cond_broadcast);
}

// Rounds take turns with the two contexts, so that threads of a new round don't mix with those
// that are still leaving the last one.
struct MXUserBarrier : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;

    struct Context {
        uint32_t count = 0;  // threads inside
        MXUserCondVar* condVar;
    };

    MXUserExclLock* lock;
    uint32_t configuredCount;
    uint32_t arrived = 0;  // of the current round
    // Its parity picks the context: rounds 0 and 2 use contexts[0], round 1 uses contexts[1].
    uint64_t round = 0;
    Context contexts[2];
};

namespace {

void DumpBarrier(const MXUserLockHeader* header) {
    const auto* barrier = static_cast<const MXUserBarrier*>(header);
    const uint32_t current = barrier->round % 2;
    barrier->DumpCommon("MXUserDumpBarrier", "Barrier");
    Warning("\tlock 0x%p\n", static_cast<const void*>(barrier->lock));
    Warning("\tconfigured count %u\n", barrier->configuredCount);
    Warning("\tcurrent context %u\n", current);
    for (const uint32_t index : {current, current ^ 1}) {
        const auto& context = barrier->contexts[index];
        Warning("\tcontext[%u] count %u\n", index, context.count);
        Warning("\tcontext[%u] condVar 0x%p\n", index, static_cast<const void*>(context.condVar));
    }
}

}  // namespace

MXUserBarrier* MXUser_CreateBarrier(const char* name, MX_Rank rank, uint32_t count) {
    auto* barrier = new MXUserBarrier(name, "Barrier", __builtin_return_address(0),
                                      MXUserKind::barrier, rank, DumpBarrier);
    // Named after the barrier's own field, as the argument may be NULL while the header has made
    // up a name by now.
    barrier->lock = MXUser_CreateExclLock(barrier->name.c_str(), rank);
    barrier->configuredCount = count;
    for (auto& context : barrier->contexts) {
        context.condVar = MXUser_CreateCondVarExclLock(barrier->lock);
    }
    MXUserAddToList(barrier);
    return barrier;
}

void MXUser_DestroyBarrier(MXUserBarrier* barrier) {
    if (barrier == nullptr) {
        return;
    }
    MXUser_AcquireExclLock(barrier->lock);
    // Threads that were let go but haven't left yet still count, so the end of a round alone
    // doesn't permit destruction.
    const bool used = barrier->contexts[0].count != 0 || barrier->contexts[1].count != 0;
    MXUser_ReleaseExclLock(barrier->lock);
    if (used) {
        MXUserDumpAndPanic(barrier, "%s: Attempted destroy on barrier while in use\n",
                           "MXUser_DestroyBarrier");
    }
    MXUserRemoveFromList(barrier);
    for (const auto& context : barrier->contexts) {
        MXUser_DestroyCondVar(context.condVar);
    }
    MXUser_DestroyExclLock(barrier->lock);
    delete barrier;
}

void MXUser_EnterBarrier(MXUserBarrier* barrier) {
    const MXUserExclGuard guard(barrier->lock);
    const uint64_t round = barrier->round;
    // Kept for the whole visit: the round may move on before this thread leaves, yet the count
    // lowered at the end must be the one raised here.
    auto& context = barrier->contexts[round % 2];
    context.count++;
    // With a count of 3, two threads wait at arrived 1 and 2; the third sets arrived back to 0,
    // moves round from 0 to 1 and wakes them through contexts[0]. A thread that enters next
    // belongs to round 1 and uses contexts[1]. With a count of 1 nobody waits.
    if (++barrier->arrived == barrier->configuredCount) {
        barrier->arrived = 0;
        barrier->round++;
        MXUser_BroadcastCondVar(context.condVar);
    } else {
        // The waiters can't go by arrived, which is back at 0 when they wake. A wake without cause
        // finds the round unchanged and sleeps again.
        while (barrier->round == round) {
            MXUser_WaitCondVarExclLock(barrier->lock, context.condVar);
        }
    }
    context.count--;
}

// When the storage already holds a barrier, the name, rank and count given here are ignored.
MXUserBarrier* MXUser_CreateSingletonBarrier(std::atomic<MXUserBarrier*>* storage, const char* name,
                                             MX_Rank rank, uint32_t count) {
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateBarrier(name, rank, count); }, MXUser_DestroyBarrier);
}
