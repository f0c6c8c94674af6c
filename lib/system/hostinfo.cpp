// Names, paths and other processes.
#include "system/hostinfo.h"

#include <dlfcn.h>
#include <errno.h>
#include <pwd.h>
#include <signal.h>
#include <unistd.h>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/id.h"
#include "system/mlbStatus.h"
#include "system/posix.h"
#include "system/posixInt.h"

// Holds nothing, as Hostinfo_QueryProcessSnapshot ignores it and asks the system anew for each
// pid.
struct HostinfoProcessSnapshot {};

namespace {

HostinfoProcessSnapshot theSnapshot;

}  // namespace

// Threads that come at once may each look the name up. The first to store it wins; the others drop
// their copy and return the stored one, which the failed exchange has put in `name`. A stored name
// is never freed. If the lookup gives NULL, the next call tries again.
const char* Hostinfo_NameGet() {
    static std::atomic<const char*> known;
    const char* name = known;
    if (name != nullptr) {
        return name;
    }
    Owned<char> found(Hostinfo_HostName());
    if (known.compare_exchange_strong(name, found.get())) {
        return found.release();
    }
    return name;
}

char* Hostinfo_GetUser() {
    char buffer[8192];
    struct passwd entry;
    struct passwd* found = nullptr;
    // A user without an entry counts as success with `found` NULL, so both are tested. The name
    // lies in `buffer` and must be copied before returning.
    if (Posix_Getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 &&
        found != nullptr && found->pw_name != nullptr) {
        return UtilSafeStrdup0(found->pw_name);
    }
    return UtilSafeStrdup0(Posix_Getenv("USER"));
}

char* Hostinfo_GetModulePath(HostinfoPrivilege privilege) {
    if (privilege != HOSTINFO_AS_SUPER_USER && privilege != HOSTINFO_AS_CALLER) {
        Warning("%s: invalid privilege parameter\n", __func__);
        return nullptr;
    }
    if (HostType_OSIsMlb()) {
        return nullptr;
    }
    const bool asSuperUser = privilege == HOSTINFO_AS_SUPER_USER;
    const uid_t previous = asSuperUser ? Id_BeginSuperUser() : 0;
    char* path = Posix_ReadLink("/proc/self/exe");
    // Kept at once, since giving the rights back may change errno.
    const int error = errno;
    if (asSuperUser) {
        Id_EndSuperUser(previous);
    }
    if (path == nullptr) {
        Warning("HOSTINFO: %s: readlink failed: %s\n", __func__, Err_Errno2String(error));
    }
    return path;
}

char* Hostinfo_GetLibraryPath(const void* address) {
    Dl_info info;
    return dladdr(address, &info) != 0 ? TextFromSystem(info.dli_fname) : nullptr;
}

HostinfoProcessQuery Hostinfo_QueryProcessExistence(int pid) {
    // Signal 0 only checks and delivers nothing. EPERM means that the process is there but the
    // caller may not signal it.
    if (kill(pid, 0) == 0 || errno == EPERM) {
        return HOSTINFO_PROCESS_EXISTS;
    }
    return errno == ESRCH ? HOSTINFO_PROCESS_GONE : HOSTINFO_PROCESS_UNKNOWN;
}

HostinfoProcessQuery Hostinfo_QueryProcessReaped(int pid) {
    switch (Kernel_Syscall(SYSCALL_WAIT_FOR_REAPING, pid, 1)) {
        case MLB_OK:
        case MLB_BAD_PARAM:
            return HOSTINFO_PROCESS_GONE;
        // The wait ran out, so the process is still kept.
        case MLB_TIMEOUT:
            return HOSTINFO_PROCESS_EXISTS;
        default:
            return HOSTINFO_PROCESS_UNKNOWN;
    }
}

HostinfoProcessSnapshot* Hostinfo_AcquireProcessSnapshot() {
    return &theSnapshot;
}

void Hostinfo_ReleaseProcessSnapshot(HostinfoProcessSnapshot* snapshot) {
    // Only the shared object or NULL may come back, and there is nothing to free.
    VERIFY(snapshot == nullptr || snapshot == &theSnapshot);
}

HostinfoProcessQuery Hostinfo_QueryProcessSnapshot(HostinfoProcessSnapshot*, int pid) {
    return Hostinfo_QueryProcessExistence(pid);
}
