// What all locks share: headers, misuse reports, the host's hooks; and the exclusive and recursive
// locks.
#include "thread/mxUser.h"

#include <time.h>

#include "base/owned.h"
#include "base/str.h"
#include "platform/log.h"
#include "thread/mxUserInt.h"

// Calls into the host's recursive mutexes. MXUserInstallMxHooks sets them together, and
// MXUser_BindMXMutexRec refuses to bind unless all five are there, so the lock functions below
// call them without a test.
void (*MXUserMX_LockRec)(void* mutex);
void (*MXUserMX_UnlockRec)(void* mutex);
bool (*MXUserMX_TryLockRec)(void* mutex);
bool (*MXUserMX_IsLockedByCurThreadRec)(const void* mutex);
const char* (*MXUserMX_NameRec)(const void* mutex);

namespace {

void (*setInPanicHook)(void);
bool (*inPanicHook)(void);
// Stored without being called; they only help to tell that hooks are already installed.
void* unusedHooks[2];
std::atomic<bool> inPanic;
std::atomic<uint32_t> misuses;

// The kind goes into the top four bits, the time of the first call into the other 28, so the low
// part is the same for every lock of a process. Kind 2 with the time 0x65432100 gives 0x25432100.
uint32_t Signature(MXUserKind kind) {
    static const auto stamp = static_cast<uint32_t>(time(nullptr));
    return static_cast<uint32_t>(kind) << 28 | ((stamp == 0 ? 1 : stamp) & 0x0FFFFFFF);
}

uint64_t NewSerialNumber() {
    // The atomic step gives each caller its own number, starting at 1, so 0 can only come from
    // running through all 64 bits.
    static std::atomic<uint64_t> last;
    const uint64_t number = ++last;
    if (number == 0) {
        Panic("%s: too many locks!\n", "MXUserAllocSerialNumber");
    }
    return number;
}

// The downcast holds because only MXUser_CreateExclLock hands this function to a header.
void DumpExclLock(const MXUserLockHeader* header) {
    const auto* lock = static_cast<const MXUserExclLock*>(header);
    lock->DumpCommon("MXUserDumpExclLock", "Exclusive lock");
    Warning("\tlock count %d\n", lock->mutex.count());
    Warning("\taddress of owner data %p\n", lock->mutex.ownerData());
}

void DumpRecLock(const MXUserLockHeader* header) {
    const auto* lock = static_cast<const MXUserRecLock*>(header);
    lock->DumpCommon("MXUserDumpRecLock", "Recursive lock");
    Warning("\treference count %u\n", lock->references.load());
    // A bound lock leaves its own mutex unused, so the count and owner below would say nothing.
    if (lock->outsideMutex != nullptr) {
        Warning("\tvmmLock %p\n", lock->outsideMutex);
        return;
    }
    Warning("\tlock count %d\n", lock->mutex.count());
    Warning("\taddress of owner data %p\n", lock->mutex.ownerData());
}

}  // namespace

MXUserLockHeader::MXUserLockHeader(const char* givenName, const char* prefix, const void* creator,
                                   MXUserKind kind, MX_Rank lockRank,
                                   void (*dumpFunction)(const MXUserLockHeader* lock))
    : signature(Signature(kind)),
      rank(lockRank),
      dump(dumpFunction),
      serialNumber(NewSerialNumber()) {
    if (givenName != nullptr) {
        name = givenName;
    } else {
        // An unnamed lock is called after the code that created it: "X-" or "R-" and the return
        // address of the create call.
        const Owned<char> made(Str_SafeAsprintf(nullptr, "%s-%p", prefix, creator));
        name = made.get();
    }
}

void MXUserLockHeader::DumpCommon(const char* function, const char* kind) const {
    Warning("%s: %s @ %p\n", function, kind, static_cast<const void*>(this));
    Warning("\tsignature 0x%X\n", signature);
    Warning("\tname %s\n", name.c_str());
    Warning("\trank 0x%X\n", rank);
    Warning("\tserial number %lu\n", serialNumber);
}

void MXUserDumpAndPanic(const MXUserLockHeader* lock, const char* format, ...) {
    // A process that keeps failing here may be failing in its panic.
    if (++misuses > 5) {
        // Reached from the sixth misuse on; the first five leave the flag alone.
        MXUser_SetInPanic();
    }
    lock->dump(lock);
    va_list arguments;
    va_start(arguments, format);
    const Owned<char> message(Str_SafeVasprintf(nullptr, format, arguments));
    va_end(arguments);
    // Printed through "%s", so that a percent sign in the finished message isn't read as a format.
    Panic("%s", message.get());
}

void MXUserInstallMxHooks(void* unused1, void* unused2, void (*lock)(void*), void (*unlock)(void*),
                          bool (*tryLock)(void*), bool (*isLockedByCurThread)(const void*),
                          const char* (*name)(const void*), void (*setInPanic)(void),
                          bool (*isInPanic)(void)) {
    // The first installation stays: one hook that is set makes every later call do nothing. A call
    // with only NULLs leaves no trace, so the next one still counts.
    if (unusedHooks[0] != nullptr || unusedHooks[1] != nullptr || MXUserMX_LockRec != nullptr ||
        MXUserMX_UnlockRec != nullptr || MXUserMX_TryLockRec != nullptr ||
        MXUserMX_IsLockedByCurThreadRec != nullptr || MXUserMX_NameRec != nullptr ||
        setInPanicHook != nullptr || inPanicHook != nullptr) {
        return;
    }
    unusedHooks[0] = unused1;
    unusedHooks[1] = unused2;
    MXUserMX_LockRec = lock;
    MXUserMX_UnlockRec = unlock;
    MXUserMX_TryLockRec = tryLock;
    MXUserMX_IsLockedByCurThreadRec = isLockedByCurThread;
    MXUserMX_NameRec = name;
    setInPanicHook = setInPanic;
    inPanicHook = isInPanic;
}

void MXUser_SetInPanic(void) {
    // The own flag comes first, so MXUser_InPanic is already true while the hook runs.
    inPanic = true;
    if (setInPanicHook != nullptr) {
        setInPanicHook();
    }
}

bool MXUser_InPanic(void) {
    return inPanic || (inPanicHook != nullptr && inPanicHook());
}

MXUserExclLock* MXUser_CreateExclLock(const char* name, MX_Rank rank) {
    auto* lock = new MXUserExclLock(name, "X", __builtin_return_address(0), MXUserKind::exclusive,
                                    rank, DumpExclLock);
    MXUserAddToList(lock);
    return lock;
}

void MXUser_DestroyExclLock(MXUserExclLock* lock) {
    if (lock == nullptr) {
        return;
    }
    if (!lock->mutex.isFree()) {
        MXUserDumpAndPanic(lock, "%s: Destroy of an acquired exclusive lock\n",
                           "MXUser_DestroyExclLock");
    }
    // Taken off the list before it is freed, so that the list doesn't keep a pointer to a dead
    // lock.
    MXUserRemoveFromList(lock);
    delete lock;
}

void MXUser_AcquireExclLock(MXUserExclLock* lock) {
    lock->mutex.Acquire();
}

void MXUser_ReleaseExclLock(MXUserExclLock* lock) {
    lock->mutex.Release();
}

bool MXUser_TryAcquireExclLock(MXUserExclLock* lock) {
    return lock->mutex.TryAcquire();
}

bool MXUser_IsCurThreadHoldingExclLock(const MXUserExclLock* lock) {
    return lock->mutex.isHeld();
}

MXUserExclLock* MXUser_CreateSingletonExclLockInt(std::atomic<MXUserExclLock*>* storage,
                                                  const char* name, MX_Rank rank) {
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateExclLock(name, rank); }, MXUser_DestroyExclLock);
}

MXUserRecLock* MXUser_CreateRecLock(const char* name, MX_Rank rank) {
    auto* lock = new MXUserRecLock(name, "R", __builtin_return_address(0), MXUserKind::recursive,
                                   rank, DumpRecLock);
    MXUserAddToList(lock);
    return lock;
}

// Wraps a mutex of the host in a lock with a rank. The new lock isn't added to the list, which is
// why MXUser_DecRefRecLock doesn't remove it. Gives NULL while any of the five hooks is missing.
MXUserRecLock* MXUser_BindMXMutexRec(void* mutex, MX_Rank rank) {
    if (MXUserMX_LockRec == nullptr || MXUserMX_UnlockRec == nullptr ||
        MXUserMX_TryLockRec == nullptr || MXUserMX_IsLockedByCurThreadRec == nullptr ||
        MXUserMX_NameRec == nullptr) {
        return nullptr;
    }
    const char* outsideName = MXUserMX_NameRec(mutex);
    // A host mutex called "foo" gives "foo *"; one without a name gives "MX_" and its address.
    const Owned<char> name(outsideName != nullptr ? Str_SafeAsprintf(nullptr, "%s *", outsideName)
                                                  : Str_SafeAsprintf(nullptr, "MX_%p", mutex));
    auto* lock =
        new MXUserRecLock(name.get(), "R", nullptr, MXUserKind::recursive, rank, DumpRecLock);
    lock->outsideMutex = mutex;
    return lock;
}

void MXUser_IncRefRecLock(MXUserRecLock* lock) {
    lock->references++;
}

// Frees the lock with its last reference. The atomic decrement returns the new count, so of
// several threads only the one that reaches 0 goes on.
void MXUser_DecRefRecLock(MXUserRecLock* lock) {
    if (--lock->references > 0) {
        return;
    }
    // Only a lock with its own mutex is tested and taken off the list. For a bound one just the
    // wrapper goes, and the host's mutex isn't touched.
    if (lock->outsideMutex == nullptr) {
        if (!lock->mutex.isFree()) {
            MXUserDumpAndPanic(lock, "%s: Destroy of an acquired recursive lock\n",
                               "MXUserCondDestroyRecLock");
        }
        MXUserRemoveFromList(lock);
    }
    delete lock;
}

// Gives up one reference, so the lock lives on while others hold one taken with
// MXUser_IncRefRecLock.
void MXUser_DestroyRecLock(MXUserRecLock* lock) {
    if (lock != nullptr) {
        MXUser_DecRefRecLock(lock);
    }
}

// Binding sets outsideMutex before the lock is returned, so acquire and release choose the same
// mutex.
void MXUser_AcquireRecLock(MXUserRecLock* lock) {
    if (lock->outsideMutex != nullptr) [[unlikely]] {
        MXUserMX_LockRec(lock->outsideMutex);
    } else {
        lock->mutex.Acquire();
    }
}

void MXUser_ReleaseRecLock(MXUserRecLock* lock) {
    if (lock->outsideMutex != nullptr) [[unlikely]] {
        MXUserMX_UnlockRec(lock->outsideMutex);
    } else {
        lock->mutex.Release();
    }
}

bool MXUser_TryAcquireRecLock(MXUserRecLock* lock) {
    return lock->outsideMutex != nullptr ? MXUserMX_TryLockRec(lock->outsideMutex)
                                         : lock->mutex.TryAcquire();
}

bool MXUser_IsCurThreadHoldingRecLock(const MXUserRecLock* lock) {
    return lock->outsideMutex != nullptr ? MXUserMX_IsLockedByCurThreadRec(lock->outsideMutex)
                                         : lock->mutex.isHeld();
}

MX_Rank MXUser_GetRecLockRank(const MXUserRecLock* lock) {
    return lock->rank;
}

// NULL for a lock that uses its own mutex.
void* MXUser_GetRecLockVmm(const MXUserRecLock* lock) {
    return lock->outsideMutex;
}

void MXUser_DumpRecLock(const MXUserRecLock* lock) {
    lock->dump(lock);
}

MXUserRecLock* MXUser_CreateSingletonRecLockInt(std::atomic<MXUserRecLock*>* storage,
                                                const char* name, MX_Rank rank) {
    return MXUserSingleton(
        storage, [&] { return MXUser_CreateRecLock(name, rank); }, MXUser_DestroyRecLock);
}
