// User and group ids of the calling thread.
//
// Unlike the system library's functions of these names, which change all threads of the process,
// these change the calling thread alone: a host's other threads never gain or lose a right by them.
// They return 0, or -1 with errno. An id of -1 stays as it is.
#pragma once

#include <sys/types.h>

extern "C" {

int Id_SetUid(uid_t uid);
int Id_SetGid(gid_t gid);
int Id_SetREUid(uid_t real, uid_t effective);
int Id_SetREGid(gid_t real, gid_t effective);
int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved);
int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved);

// A pair round one privileged call. The first tries to become root and returns what the second
// takes to go back. Without the right to it the call simply runs, and fails, as the present user.
uid_t Id_BeginSuperUser();
void Id_EndSuperUser(uid_t previous);

// Whether the process runs with rights that its caller may not have. TRUE when that isn't known.
bool Id_IsSetUGid();
}
