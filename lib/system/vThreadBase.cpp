/*
 * Keeps one thread-local record per thread, so none of these calls needs a lock. Its id and name
 * are filled in when first asked for.
 */
#include "system/vThreadBase.h"

#include <pthread.h>
#include <string.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/str.h"

namespace {

constexpr size_t nameSize = 32;

struct Self {
    pid_t process;  // in which `kernelID` was read
    pid_t kernelID;
    char name[nameSize];
    int32_t signalDepth;
};

thread_local Self self;

}  // namespace

VThreadID VThreadBase_CurID(void) {
    return pthread_self();
}

int64_t VThreadBase_GetKernelID(void) {
    const pid_t process = getpid();
    // A new record has process 0 and a forked child finds its parent's here, so either mismatch
    // leads to a new system call.
    if (self.process != process) {
        self.process = process;
        self.kernelID = static_cast<pid_t>(syscall(SYS_gettid));
    }
    return self.kernelID;
}

const char* VThreadBase_CurName(void) {
    if (self.name[0] == '\0') {
        VThreadBase_SetNamePrefix("host");
    }
    return self.name;
}

void VThreadBase_SetName(const char* name) {
    Str_Snprintf(self.name, nameSize, "%s", name);
}

void VThreadBase_SetNamePrefix(const char* prefix) {
    Str_Snprintf(self.name, nameSize, "%s-%lu", prefix,
                 static_cast<uint64_t>(VThreadBase_GetKernelID()));
}

void VThreadBase_ForgetSelf(void) {
    memset(self.name, 0, nameSize);
}

void VThreadBase_SetIsInSignal(bool isInSignal) {
    // A count, since a signal can interrupt another's handler: after TRUE, TRUE, FALSE the depth
    // is still 1.
    self.signalDepth += isInSignal ? 1 : -1;
}

bool VThreadBase_IsInSignal(void) {
    return self.signalDepth > 0;
}
