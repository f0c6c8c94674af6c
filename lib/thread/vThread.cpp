/*
 * Keeps a table of known threads, keyed by id, and leaves the work with POSIX threads to the
 * VThreadHost functions. A thread enters the table through VThreadEnroll, which the host part
 * calls on the thread itself, and leaves it in VThread_DestroyThread. Ending a thread doesn't
 * remove its record, so a finished one still counts in IsLastThread until somebody destroys it.
 * One recursive lock guards the table, while the settings for new threads are atomics, read when a
 * thread is created.
 */
#include "thread/vThread.h"

#include <stdlib.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <unordered_map>

#include "base/util.h"
#include "base/verify.h"
#include "system/msg.h"
#include "thread/mxUser.h"
#include "thread/vThreadInt.h"

namespace {

std::atomic<char*> mainThreadName;
std::atomic<size_t> defaultStackSize;
std::atomic<void (*)(void)> childHook;

MXUserRecLock* TableLock() {
    static std::atomic<MXUserRecLock*> lock;
    return MXUser_CreateSingletonRecLockInt(&lock, "vThreadHash", RANK_LEAF);
}

// The known threads, used under the lock.
auto& Table() {
    // Never destroyed: threads may outlive static objects.
    static auto* table = new std::unordered_map<VThreadID, std::unique_ptr<VThreadRecord>>;
    return *table;
}

// Without VThread_Init nothing is known of the host's own threads, so that no other is the last.
bool IsLastThread() {
    const MXUserRecGuard guard(TableLock());
    // count() is 1 or 0. With the caller as the sole entry 1 == 1 holds, and so does 0 == 0 when
    // the caller has destroyed its own record and no other is left; a second thread makes it 2 ==
    // 1.
    return mainThreadName != nullptr && Table().size() == Table().count(VThreadBase_CurID());
}

}  // namespace

const char* VThreadGetMainThreadName(void) {
    return mainThreadName;
}

void VThreadEnroll(VThreadRecord* record) {
    const MXUserRecGuard guard(TableLock());
    Table()[VThreadBase_CurID()].reset(record);
}

void VThread_Init(const char* mainName) {
    char* name = UtilSafeStrdup0(mainName);
    char* none = nullptr;
    // The exchange lets one caller win; a later or simultaneous one frees its copy and leaves its
    // thread's name and the table alone.
    if (!mainThreadName.compare_exchange_strong(none, name)) {
        free(name);
        return;
    }
    VThreadBase_SetName(mainName);
    VThreadHostInitThread();
}

bool VThread_CreateThreadWithStack(VThreadStartFn start, void* data, const char* name,
                                   size_t stackSize, VThreadID* id) {
    VThreadID ignored;
    // Can live on this stack, as can `ignored`: VThreadHostCreateThread returns after the new
    // thread has copied the parameters and stored its id.
    VThreadStartParams params = {
        .start = start,
        .data = data,
        .name = name,
        .stackSize = stackSize != 0 ? stackSize : defaultStackSize.load(),
        .id = id != nullptr ? id : &ignored,
        .started = MXUser_CreateSemaphore("VThreadCreate", RANK_LEAF),
        .signalMask = {},
        .childHook = childHook,
    };
    const bool created = VThreadHostCreateThread(&params);
    MXUser_DestroySemaphore(params.started);
    if (!created) {
        *params.id = 0;
    }
    return created;
}

bool VThread_CreateThread(VThreadStartFn start, void* data, const char* name, VThreadID* id) {
    return VThread_CreateThreadWithStack(start, data, name, 0, id);
}

bool VThread_CreateThreadDefault(VThreadStartFn start, void* data, VThreadID* id) {
    return VThread_CreateThreadWithStack(start, data, nullptr, 0, id);
}

void VThread_DestroyThread(VThreadID id) {
    std::unique_ptr<VThreadRecord> record;
    {
        const MXUserRecGuard guard(TableLock());
        const auto found = Table().find(id);
        VERIFY(found != Table().end());
        // Taken out under the lock but joined without it: the ending thread needs the table in
        // IsLastThread, and holding the lock here would block both for good.
        record = std::move(found->second);
        Table().erase(found);
    }
    if (id == VThreadBase_CurID()) {
        VThreadHostDestroyThread(record.get());
    } else {
        VThreadHostWaitThread(record.get());
    }
}

void VThread_ExitThread(bool clean) {
    // Before anything that takes a lock, which the interrupted code may hold.
    if (VThreadBase_IsInSignal()) {
        _exit(1);
    }
    Msg_ExitThread();
    VThreadHostExitThread(clean && mainThreadName != nullptr, IsLastThread());
}

void VThread_SetDefaultStackSize(size_t size) {
    defaultStackSize = size;
}

void VThread_SetChildHook(void (*hook)(void)) {
    childHook = hook;
}

void VThread_SetPriorityLimits(int32_t, int32_t) {}

bool VThread_SetThreadPriority(int32_t priority) {
    return VThreadHostSetThreadPriority(priority);
}

void VThread_LogActiveThreads(void) {
    const MXUserRecGuard guard(TableLock());
    Log("VTHREAD begin active threads\n");
    for (const auto& [id, record] : Table()) {
        Log("VTHREAD   name=%s VThreadID=%lu\n", record->name.c_str(), id);
    }
    Log("VTHREAD end active threads\n");
}
