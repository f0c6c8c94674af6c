/*
 * Makes the system calls directly, because ids belong to single threads in the kernel and it is
 * the library's wrappers that spread a change to the others. The super user pair touches the
 * effective id alone, while the real and saved ones stay. What the first returns must go to the
 * second on the same thread, with `unchanged` meaning that there is nothing to undo.
 */
#include "system/id.h"

#include <sys/auxv.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/verify.h"

namespace {

constexpr uid_t unchanged = static_cast<uid_t>(-1);

template <typename... Ids>
int SetIds(long call, Ids... ids) {
    return static_cast<int>(syscall(call, ids...));
}

}  // namespace

int Id_SetUid(uid_t uid) {
    return SetIds(SYS_setuid, uid);
}

int Id_SetGid(gid_t gid) {
    return SetIds(SYS_setgid, gid);
}

int Id_SetREUid(uid_t real, uid_t effective) {
    return SetIds(SYS_setreuid, real, effective);
}

int Id_SetREGid(gid_t real, gid_t effective) {
    return SetIds(SYS_setregid, real, effective);
}

int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved) {
    return SetIds(SYS_setresuid, real, effective, saved);
}

int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved) {
    return SetIds(SYS_setresgid, real, effective, saved);
}

uid_t Id_BeginSuperUser() {
    const uid_t previous = geteuid();
    VERIFY(previous != unchanged);
    if (previous == 0) {
        return unchanged;
    }
    Id_SetRESUid(unchanged, 0, unchanged);
    return previous;
}

void Id_EndSuperUser(uid_t previous) {
    // The second test also covers a failed attempt to become root: user 1000 is still 1000 then.
    if (previous == unchanged || previous == geteuid()) {
        return;
    }
    // Going on as root would give every later call of this thread rights that it must not have.
    VERIFY(Id_SetRESUid(unchanged, previous, unchanged) == 0 || geteuid() != 0);
}

bool Id_IsSetUGid() {
    uid_t realUser, effectiveUser, savedUser;
    gid_t realGroup, effectiveGroup, savedGroup;
    // A failed call ends the chain before its unset ids are compared.
    return getresuid(&realUser, &effectiveUser, &savedUser) != 0 ||
           getresgid(&realGroup, &effectiveGroup, &savedGroup) != 0 || getauxval(AT_SECURE) != 0 ||
           realUser != effectiveUser || realUser != savedUser || realGroup != effectiveGroup ||
           realGroup != savedGroup;
}
