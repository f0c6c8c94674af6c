// Copying, moving, rotating and finding whole files and folders.
//
// Copies and moves add a message for the user to the thread's pending ones when they fail
// (system/msg.h), and leave the reason in errno. All functions may be called from any thread.
#pragma once

struct FileIODescriptor;

extern "C" {

// --- Copying. Where `overwriteExisting` is FALSE an existing file makes the copy fail. No copy
// ever touches the file that it reads from, under whatever name that is the destination.

// From the current position to the end, to the current position.
bool File_CopyFromFdToFd(FileIODescriptor* src, FileIODescriptor* dst);
// New files are for their owner alone. After a failure no part of the copy is left.
bool File_CopyFromFd(const char* dstName, bool overwriteExisting, FileIODescriptor* src);
bool File_Copy(const char* src, const char* dst, bool overwriteExisting);
// What is in one folder into the other; both must exist. Links are copied as links unless they are
// followed.
bool File_CopyTree(const char* srcDir, const char* dstDir, bool overwriteExisting,
                   bool followSymlinks);

// --- Moving: by renaming or, to another file system, by copying and deleting.

// Replaces an existing file. `asRename`, which may be NULL, tells whether renaming did it.
bool File_Move(const char* from, const char* to, bool* asRename);
// Into `dstDir` when that exists. `asMove`, which may be NULL, as above.
bool File_MoveTree(const char* srcDir, const char* dstDir, bool overwriteExisting, bool* asMove);
// Puts `newFile` in the place of `oldFile`, with the permissions of the old one.
bool File_Replace(const char* oldFile, const char* newFile);

// Makes room for a new file at `path` and keeps at most `n` old ones: app.log becomes app-0.log,
// that one app-1.log and so on; with `noRename` it becomes app-7.log after app-6.log, and the
// others keep their names. The new name goes to `newFileName`, which may be NULL, as a new text or
// NULL.
void File_Rotate(const char* path, int n, bool noRename, char** newFileName);

// --- Finding

// Looks for `file` from the folder `cwd` and then, unless it names a folder itself, in those of the
// search path, a list separated by ";". The full path goes to `result`, which may be NULL, as a new
// text.
bool File_FindFileInSearchPath(const char* file, const char* searchPath, const char* cwd,
                               char** result);
// The path with "~" and variables expanded, as a new text; NULL unless it is a folder in which the
// process may create files.
char* File_ExpandAndCheckDir(const char* dir);
// Whether the path or one of the folders in it is a symbolic link.
bool File_ContainSymLink(const char* path);
// Whether the absolute `path` begins with the text of the absolute `base`: "/a/bc" does with
// "/a/b".
bool File_IsSubPathOf(const char* base, const char* path);
}
