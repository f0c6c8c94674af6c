// What the table of threads needs of POSIX threads.
#include <string.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <atomic>

#include "base/str.h"
#include "base/verify.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/msg.h"
#include "thread/mxUser.h"
#include "thread/vThreadInt.h"

namespace {

std::atomic<size_t> totalStackSize;
// What this thread added to the total, so that its exit subtracts the same amount; 0 in a thread
// that was never made known.
thread_local size_t ownPartOfTotal;

struct Stack {
    uintptr_t base = 0;
    size_t size = 0;  // 0 when unknown
};

// The calling thread's, without its guard pages, which the system doesn't count.
Stack FindStack() {
    Stack stack;
    pthread_attr_t attributes;
    // On failure the size stays 0: the thread adds nothing to the total, and VThread_IsStackAddr
    // returns false.
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        void* base;
        if (pthread_attr_getstack(&attributes, &base, &stack.size) == 0) {
            stack.base = reinterpret_cast<uintptr_t>(base);
        }
        pthread_attr_destroy(&attributes);
    }
    return stack;
}

// The name under which the system's tools show the thread; the kernel keeps its first 15 bytes.
void SetVisibleName() {
    const char* mainName = VThreadGetMainThreadName();
    char name[64];
    // Main name "app" and thread "io" give "app-io". Without a main name the text is "-io", and
    // prctl gets it from the second character on.
    Str_Snprintf(name, sizeof name, "%s-%s", mainName == nullptr ? "" : mainName,
                 VThreadBase_CurName());
    prctl(PR_SET_NAME, mainName == nullptr ? name + 1 : name);
}

// The interval timers need no copying: they are the process's.
void* RunThread(void* data) {
    // A copy, because the creator's structure is gone soon after `started` is raised. The id and
    // the record must be in place before that, as the creator returns with the thread known.
    const VThreadStartParams params = *static_cast<VThreadStartParams*>(data);
    if (params.name != nullptr) {
        VThreadBase_SetName(params.name);
    } else {
        VThreadBase_SetNamePrefix("vthread");
    }
    *params.id = VThreadBase_CurID();
    VThreadHostInitThread();
    MXUser_UpSemaphore(params.started);

    // Signals held back since the start can come in from here on, now that the thread has its
    // name, id and record.
    pthread_sigmask(SIG_SETMASK, &params.signalMask, nullptr);
    Sig_InitThread();
    SetVisibleName();
    if (params.childHook != nullptr) {
        params.childHook();
    }
    params.start(params.data);
    VThread_ExitThread(true);
}

}  // namespace

void VThreadHostInitThread(void) {
    VERIFY(pthread_self() != 0);
    auto* record = new VThreadRecord{pthread_self(), VThreadBase_CurID(), VThreadBase_CurName()};
    ownPartOfTotal = FindStack().size;
    totalStackSize += ownPartOfTotal;
    // Logged before the record goes to the table, which then owns it and may free it.
    Log("VTHREAD %ld \"%s\" wid %d\n", record->id, record->name.c_str(),
        static_cast<int>(VThreadBase_GetKernelID()));
    VThreadEnroll(record);
}

bool VThreadHostCreateThread(VThreadStartParams* params) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (params->stackSize != 0) {
        if (const int error = pthread_attr_setstacksize(&attributes, params->stackSize)) {
            Warning("Could not set child thread stack size to %zu: %s\n", params->stackSize,
                    Err_Errno2String(error));
        }
    }
    // The new thread must not run a signal's handler before it knows itself.
    sigset_t all;
    sigfillset(&all);
    // A new thread inherits its creator's mask, so blocking here covers its first steps. The old
    // mask travels in params for RunThread to set, and is restored here even when pthread_create
    // fails.
    pthread_sigmask(SIG_SETMASK, &all, &params->signalMask);
    pthread_t handle;
    const int error = pthread_create(&handle, &attributes, RunThread, params);
    pthread_sigmask(SIG_SETMASK, &params->signalMask, nullptr);
    pthread_attr_destroy(&attributes);
    if (error != 0) {
        Msg_Append("@&!*@*@(msg.vthreadPosix.createThreadFailed)Cannot start thread: %s\n",
                   Err_Errno2String(error));
        return false;
    }
    MXUser_DownSemaphore(params->started);
    return true;
}

void VThreadHostWaitThread(const VThreadRecord* record) {
    pthread_join(record->handle, nullptr);
}

void VThreadHostDestroyThread(const VThreadRecord* record) {
    pthread_detach(record->handle);
}

void VThreadHostExitThread(bool clean, bool last) {
    totalStackSize -= ownPartOfTotal;
    ownPartOfTotal = 0;
    sigset_t all;
    sigfillset(&all);
    // Keeps handlers from starting on this thread while pthread_exit or exit takes its state
    // apart.
    pthread_sigmask(SIG_SETMASK, &all, nullptr);
    if (!last) {
        pthread_exit(reinterpret_cast<void*>(clean ? 0L : 1L));
    }
    if (clean) {
        exit(0);
    }
    _exit(1);
}

bool VThreadHostSetThreadPriority(int32_t) {
    return false;
}

size_t VThread_GetTotalStackSize(void) {
    return totalStackSize;
}

bool VThread_IsStackAddr(const void* address) {
    static thread_local const Stack stack = FindStack();
    // The subtraction is unsigned, so one comparison tests both ends: with base 0x7000 and size
    // 0x1000, 0x7800 gives 0x800 and passes, 0x8000 gives 0x1000 and fails, and 0x6fff wraps to a
    // huge number and fails.
    return reinterpret_cast<uintptr_t>(address) - stack.base < stack.size;
}
