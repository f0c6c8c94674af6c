// Counting and binary semaphores.
#include <errno.h>
#include <semaphore.h>

#include "base/deadlineInt.h"
#include "platform/log.h"
#include "thread/mxUserInt.h"

// Wraps POSIX semaphores and builds binary ones on top. The ways of going down all run through
// Down, which repeats interrupted waits and sorts results into success, an expected refusal and
// fatal errors. It also keeps the number of threads inside, which must be 0 when the semaphore is
// destroyed. The binary kind puts a flag in front of the counting one, so that repeated ups leave
// at most one count.
struct MXUserSemaphore : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;
    std::atomic<uint32_t> waiters = 0;
    sem_t native;
};

namespace {

void DumpSemaphore(const MXUserLockHeader* header) {
    const auto* semaphore = static_cast<const MXUserSemaphore*>(header);
    semaphore->DumpCommon("MXUserDumpSemaphore", "semaphore");
    Warning("\treference count %u\n", semaphore->waiters.load());
    Warning("\taddress of native semaphore %p\n", static_cast<const void*>(&semaphore->native));
}

// Calls `wait` until it isn't interrupted. FALSE when it gave up with `refusal`; everything else is
// fatal.
template <typename Wait>
bool Down(MXUserSemaphore* semaphore, const char* function, int refusal, const Wait& wait) {
    semaphore->waiters++;
    int error = 0;
    do {
        // errno is read only after a failure and kept at once, before anything else can change it.
        error = wait() == 0 ? 0 : errno;
    } while (error == EINTR);
    semaphore->waiters--;
    // With EAGAIN as refusal, a trywait that fails with EAGAIN returns FALSE, while EINVAL is
    // fatal. A refusal of 0 makes every error fatal, since 0 is success.
    if (error != 0 && error != refusal) {
        MXUserDumpAndPanic(semaphore, "%s: Internal error (%d)\n", function, error);
    }
    return error == 0;
}

}  // namespace

MXUserSemaphore* MXUser_CreateSemaphore(const char* name, MX_Rank rank) {
    auto* semaphore = new MXUserSemaphore(name, "Sema", __builtin_return_address(0),
                                          MXUserKind::semaphore, rank, DumpSemaphore);
    // Private to the process and with a count of 0, so the first down waits until somebody goes
    // up.
    if (sem_init(&semaphore->native, 0, 0) != 0) {
        Panic("%s: native lock initialization routine failed\n", "MXUser_CreateSemaphore");
    }
    MXUserAddToList(semaphore);
    return semaphore;
}

void MXUser_DestroySemaphore(MXUserSemaphore* semaphore) {
    if (semaphore == nullptr) {
        return;
    }
    if (semaphore->waiters != 0) {
        MXUserDumpAndPanic(semaphore, "%s: Attempted destroy on semaphore while in use\n",
                           "MXUser_DestroySemaphore");
    }
    if (sem_destroy(&semaphore->native) != 0) {
        MXUserDumpAndPanic(semaphore, "%s: Internal error (%d)\n", "MXUser_DestroySemaphore",
                           errno);
    }
    MXUserRemoveFromList(semaphore);
    delete semaphore;
}

void MXUser_DownSemaphore(MXUserSemaphore* semaphore) {
    Down(semaphore, "MXUser_DownSemaphore", 0, [&] { return sem_wait(&semaphore->native); });
}

bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t milliseconds) {
    // Widened before the multiplication: 5000 ms are 5000000000 ns, which 32 bits can't hold.
    return MXUser_TimedDownSemaphoreNS(semaphore, uint64_t{milliseconds} * 1000000);
}

bool MXUser_TimedDownSemaphoreNS(MXUserSemaphore* semaphore, uint64_t nanoseconds) {
    // Worked out once, as a point in time: a wait that is interrupted and repeated still ends at
    // the same moment. The wait uses the monotonic clock, so setting the wall clock doesn't shift
    // it.
    const timespec deadline = DeadlineAfter(nanoseconds, 1000000000);
    return Down(semaphore, "MXUser_TimedDownSemaphoreNS", ETIMEDOUT,
                [&] { return sem_clockwait(&semaphore->native, CLOCK_MONOTONIC, &deadline); });
}

bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore) {
    return Down(semaphore, "MXUser_TryDownSemaphore", EAGAIN,
                [&] { return sem_trywait(&semaphore->native); });
}

void MXUser_UpSemaphore(MXUserSemaphore* semaphore) {
    if (sem_post(&semaphore->native) != 0) {
        MXUserDumpAndPanic(semaphore, "%s: Internal error (%d)\n", "MXUser_UpSemaphore", errno);
    }
}

MXUserSemaphore* MXUser_CreateSingletonSemaphore(std::atomic<MXUserSemaphore*>* storage,
                                                 const char* name, MX_Rank rank) {
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateSemaphore(name, rank); }, MXUser_DestroySemaphore);
}

// `isUp` goes from FALSE to TRUE with each count of the inner semaphore, and back when it is taken.
struct MXUserBinSemaphore {
    MXUserSemaphore* semaphore;
    std::atomic<bool> isUp = false;

    // Follows every attempt to go down. A failed one leaves the flag alone, because a count may
    // have arrived since and the flag stands for it.
    bool Taken(bool isDown) {
        if (isDown) {
            // Cleared only after the count was taken; earlier, another up could post a second one.
            // An up that comes in between finds TRUE and posts nothing, and the exchange, which
            // also reads, lets this thread see what that one wrote before.
            isUp.exchange(false);
        }
        return isDown;
    }
};

MXUserBinSemaphore* MXUser_CreateBinSemaphore(const char* name, MX_Rank rank) {
    return new MXUserBinSemaphore{MXUser_CreateSemaphore(name, rank)};
}

void MXUser_DestroyBinSemaphore(MXUserBinSemaphore* semaphore) {
    if (semaphore != nullptr) {
        // The wrapper owns the inner semaphore, whose own checks run before either is freed.
        MXUser_DestroySemaphore(semaphore->semaphore);
        delete semaphore;
    }
}

void MXUser_DownBinSemaphore(MXUserBinSemaphore* semaphore) {
    MXUser_DownSemaphore(semaphore->semaphore);
    semaphore->Taken(true);
}

bool MXUser_TimedDownBinSemaphore(MXUserBinSemaphore* semaphore, uint32_t milliseconds) {
    return semaphore->Taken(MXUser_TimedDownSemaphore(semaphore->semaphore, milliseconds));
}

bool MXUser_TimedDownBinSemaphoreNS(MXUserBinSemaphore* semaphore, uint64_t nanoseconds) {
    return semaphore->Taken(MXUser_TimedDownSemaphoreNS(semaphore->semaphore, nanoseconds));
}

bool MXUser_TryDownBinSemaphore(MXUserBinSemaphore* semaphore) {
    return semaphore->Taken(MXUser_TryDownSemaphore(semaphore->semaphore));
}

void MXUser_UpBinSemaphore(MXUserBinSemaphore* semaphore) {
    // Only the step from FALSE to TRUE posts. After two ups in a row one down succeeds, and a try
    // after it returns FALSE.
    if (!semaphore->isUp.exchange(true)) {
        MXUser_UpSemaphore(semaphore->semaphore);
    }
}
