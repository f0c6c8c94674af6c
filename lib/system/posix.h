// The system's calls on files, processes, environment, mounts and users, for UTF-8 texts.
//
// Each function is the call of the same name and takes what that takes, in the same order. Texts
// are converted to the encoding of the current locale on the way in and become new UTF-8 texts on
// the way out. A NULL text is passed on as NULL. errno is afterwards what the system's call left,
// with two additions: ERANGE for an argument that the encoding can't hold, in which case the system
// wasn't called, and ENOMEM for a result that isn't text.
//
// Functions that return a record of the process (mounts, accounts and groups without "_r") refill
// it on their next call, so threads have to take turns.
#pragma once

#include <dirent.h>
#include <sys/stat.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdio>

#include "platform/log.h"

struct group;
struct mntent;
struct passwd;
struct statfs;
struct timeval;
struct utimbuf;

extern "C" {

// --- Files

int Posix_Open(const char* path, int flags, ...);  // the mode is read only with O_CREAT
int Posix_Creat(const char* path, mode_t mode);
FILE* Posix_Fopen(const char* path, const char* mode);
FILE* Posix_Freopen(const char* path, const char* mode, FILE* stream);
int Posix_Stat(const char* path, struct stat* status);
int Posix_Lstat(const char* path, struct stat* status);
int Posix_Statfs(const char* path, struct statfs* status);
int Posix_Chmod(const char* path, mode_t mode);
int Posix_Chown(const char* path, uid_t owner, gid_t group);
int Posix_Lchown(const char* path, uid_t owner, gid_t group);
int Posix_Rename(const char* from, const char* to);
int Posix_Link(const char* from, const char* to);
int Posix_Symlink(const char* target, const char* path);
int Posix_Unlink(const char* path);
int Posix_Rmdir(const char* path);
int Posix_Mkdir(const char* path, mode_t mode);
int Posix_Chdir(const char* path);
int Posix_Mknod(const char* path, mode_t mode, dev_t device);
int Posix_Mkfifo(const char* path, mode_t mode);
int Posix_Truncate(const char* path, off_t length);
int Posix_Utime(const char* path, const struct utimbuf* times);
int Posix_Utimes(const char* path, const struct timeval* times);
int Posix_Access(const char* path, int mode);  // goes on after a signal
int Posix_EuidAccess(const char* path, int mode);
long Posix_Pathconf(const char* path, int name);
DIR* Posix_OpenDir(const char* path);

// New texts, or NULL.
char* Posix_RealPath(const char* path);
char* Posix_ReadLink(const char* path);
// A name that no file had a moment ago, made from a template ending in "XXXXXX", which stays as it
// is. The file itself is gone again: whoever creates it has to cope with another one there.
char* Posix_MkTemp(const char* pathTemplate);

// --- Processes, libraries and output

FILE* Posix_Popen(const char* command, const char* mode);
int Posix_System(const char* command);
void* Posix_Dlopen(const char* path, int flags);
// These return only after a failure. Lists end with NULL.
int Posix_Execl(const char* path, const char* arg0, ...);
int Posix_Execlp(const char* path, const char* arg0, ...);
int Posix_Execv(const char* path, char* const* arguments);
int Posix_Execvp(const char* path, char* const* arguments);
int Posix_Execve(const char* path, char* const* arguments, char* const* environment);

void Posix_Perror(const char* prefix);
// Format with the library's own engine.
int Posix_Printf(const char* format, ...) QUELLIXER_PRINTF(1, 2);
int Posix_Fprintf(FILE* stream, const char* format, ...) QUELLIXER_PRINTF(2, 3);

// --- Environment

// The text belongs to the process. It stays valid until the variable has been read with two further
// values. NULL when the variable isn't set.
char* Posix_Getenv(const char* name);
int Posix_Setenv(const char* name, const char* value, int overwrite);
int Posix_Unsetenv(const char* name);
int Posix_Putenv(char* assignment);  // not converted; becomes part of the environment

// --- Mounts

FILE* Posix_Setmntent(const char* path, const char* mode);
struct mntent* Posix_Getmntent(FILE* table);
struct mntent* Posix_Getmntent_r(FILE* table, struct mntent* entry, char* buffer, int size);
int Posix_Mount(const char* source, const char* target, const char* type, unsigned long flags,
                const void* data);
int Posix_Umount(const char* target);

// --- Users and groups
//
// The "_r" forms return 0 or an errno value; an entry that doesn't exist gives 0 and a NULL result.

struct passwd* Posix_Getpwnam(const char* name);
struct passwd* Posix_Getpwuid(uid_t uid);
struct passwd* Posix_Getpwent();
void Posix_Endpwent();
int Posix_Getpwnam_r(const char* name, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** result);
int Posix_Getpwuid_r(uid_t uid, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** result);
struct group* Posix_Getgrnam(const char* name);
int Posix_Getgrnam_r(const char* name, struct group* entry, char* buffer, size_t size,
                     struct group** result);
int Posix_GetGroupList(const char* user, gid_t group, gid_t* groups, int* count);
}
