// Files and folders by their paths.
//
// Paths are UTF-8 texts. Texts returned are new and freed by the caller. Functions that return
// `bool`, or -1 for a failure, leave the reason in errno. Every function may be called from any
// thread.
#pragma once

#include <cstdint>

#include "io/fileCopy.h"    // copying, moving, rotating and finding
#include "io/filePath.h"    // splitting, joining and changing path names
#include "io/fileVolume.h"  // volumes and the sizes of files that they take

struct FileWalk;

// Makes the name of a temporary file or folder from a number: a new text, or NULL to give up.
typedef char* (*FileTempNameFn)(uint32_t number, void* data);

extern "C" {

// --- What a path names. Links are followed unless the name says otherwise.

bool File_Exists(const char* path);
bool File_IsDirectory(const char* path);
bool File_IsFile(const char* path);
bool File_IsCharDevice(const char* path);
bool File_IsSymLink(const char* path);
bool File_IsEmptyDirectory(const char* path);
// Whether the folder holds nothing but the "*.sf" files of its own volume.
bool File_IsVelmVolumeEmpty(const char* path);
// Whether opening a file can lock it: on the hypervisor's host type, whatever the path.
bool File_SupportsMandatoryLock(const char* path);
bool File_GetFilePermissions(const char* path, int* mode);
int64_t File_GetModTime(const char* path);      // in seconds since 1970, or -1
char* File_GetModTimeString(const char* path);  // date and time, or NULL

// In bytes, or -1. The first two open the file, which a device needs; the last asks by name.
int64_t File_GetSize(const char* path);
int64_t File_GetSizeAlternate(const char* path);
int64_t File_GetSizeByPath(const char* path);
// Also of a folder with all that is in it, as far as it can be read.
int64_t File_GetSizeEx(const char* path);

// --- Removing and renaming: 0 or an errno value, which is also left in errno.

// Of a symbolic link the file that it names goes and the link stays; a link that leads nowhere goes
// itself.
int File_Unlink(const char* path);
int File_UnlinkIfExists(const char* path);  // a missing file is a success
int File_UnlinkNoFollow(const char* path);  // of a link, the link
// Tries again every 300 ms while the file is busy, until `maxWaitMs` have been waited.
int File_UnlinkRetry(const char* path, uint32_t maxWaitMs);
int File_UnlinkDelayed(const char* path);  // -1 after a failure

int File_Rename(const char* from, const char* to);
int File_RenameRetry(const char* from, const char* to);

// --- Folders. Those without a mode let the process's umask decide.

bool File_CreateDirectory(const char* path);
bool File_CreateDirectoryEx(const char* path, int mode);
// An existing folder is a success.
bool File_EnsureDirectory(const char* path);
bool File_EnsureDirectoryEx(const char* path, int mode);
// Creates missing parents too. The uppermost folder created goes to `topmost`, which may be NULL,
// as a new text; NULL when there was nothing to create.
bool File_CreateDirectoryHierarchy(const char* path, char** topmost);
bool File_CreateDirectoryHierarchyEx(const char* path, int mode, char** topmost);

bool File_DeleteEmptyDirectory(const char* path);
// With everything below, never following links; a missing folder is a success. What can't be
// removed doesn't keep the rest. The second keeps the folder itself.
bool File_DeleteDirectoryTree(const char* path);
bool File_DeleteDirectoryContent(const char* path);

// The names in a folder, without "." and "..", in no particular order: their number, or -1. They go
// to `names`, which may be NULL, as a new array of new texts; NULL for an empty folder.
int File_ListDirectory(const char* path, char*** names);

// The same one by one. NULL when the folder can't be read.
FileWalk* File_WalkDirectoryStart(const char* path);
// FALSE at the end, with errno 0, and after a failure. `name` may be NULL.
bool File_WalkDirectoryNext(FileWalk* walk, char** name);
void File_WalkDirectoryEnd(FileWalk* walk);

// Lets everybody who may read the file execute it.
bool File_MakeCfgFileExecutable(const char* path);

// --- Where a path leads

// The current folder. `drive` is ignored.
char* File_Cwd(const char* drive);
// Absolute and without links, as far as the path exists; of an empty or missing text the current
// folder. NULL after a failure.
char* File_FullPath(const char* path);
// Replaces the path by that of its folder, up to "/". Always TRUE.
bool File_GetParent(char** path);
// The target of a symbolic link, else a copy; with `checkEntirePath` links are resolved everywhere.
char* File_GetMountPath(const char* path, bool checkEntirePath);
bool File_IsSameFile(const char* a, const char* b);
// Whether the path lies on a network file system; also when that can't be found out.
bool File_IsRemote(const char* path);

// --- Times and permissions. Times count 100 ns from 1601 on.

// Of a link, its own. What is unknown is -1, the time of creation always.
bool File_GetTimes(const char* path, int64_t* createTime, int64_t* accessTime, int64_t* writeTime,
                   int64_t* attrChangeTime);
// Only the times of access and writing can be set; one that isn't positive stays.
bool File_SetTimes(const char* path, int64_t createTime, int64_t accessTime, int64_t writeTime,
                   int64_t attrChangeTime);
bool File_SetFilePermissions(const char* path, int mode);
bool File_DoesVolumeSupportAcls(const char* path);  // always FALSE

// --- Space of the volume, in bytes; all bits set after a failure.

// For a missing path its nearest existing parent answers, unless `doNotAscend` is set.
uint64_t File_GetFreeSpace(const char* path, bool doNotAscend);
uint64_t File_GetCapacity(const char* path);

// --- Temporary files and folders
//
// They get new names that nothing else has, and only their owner may use them. The path goes to
// `path` as a new text. Files come back open, for reading and writing; -1 after a failure.

int File_MakeTempEx2(const char* dir, bool createTempFile, FileTempNameFn createName, void* data,
                     char** path);  // a folder gives 0
int File_MakeTempEx(const char* dir, const char* prefix, char** path);
// In the safe folder below, or in that of an absolute `tag`, whose last part is the prefix. `tag`
// may be NULL.
int File_MakeSafeTemp(const char* tag, char** path);

// A folder for temporary files that belongs to the user and that nobody else can enter; the same on
// every call, the second one for this process alone. With `useConf` the setting "tmpDirectory" says
// where. NULL after a failure.
char* File_GetSafeTmpDir(bool useConf);
char* File_GetSafeRandomTmpDir(bool useConf);
// A new folder in there. `prefix` may be NULL.
char* File_MakeSafeTempDir(const char* prefix);
// The folder `name` in `dir`, which must itself be safe; an existing safe one is taken.
char* File_MakeSafeTempSubdir(const char* dir, const char* name);
}
