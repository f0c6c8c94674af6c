// Splitting, joining and changing path names. Nothing here looks at the file system.
//
// Texts returned are new and freed by the caller. Where a path can have a volume, it is always the
// empty text.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

bool File_IsFullPath(const char* path);  // FALSE for NULL

// The folder keeps its last "/", so that the three parts joined are the path again. Each of the
// out-pointers may be NULL, here and below.
void File_SplitName(const char* path, char** volume, char** dir, char** base);
// The folder without any "/" at its end: "" for a path without a "/", but also for "/name".
void File_GetPathName(const char* path, char** dir, char** base);

char* File_StripSlashes(const char* path);     // "/" at the end; "/" itself gives ""
char* File_StripFwdSlashes(const char* path);  // repeated "/" anywhere
char* File_PathJoin(const char* dir, const char* name);

// The path with the first of the old prefixes that names one of its folders, or the path itself,
// replaced by the new prefix at the same place. NULL when none does.
char* File_MapPathPrefix(const char* path, const char** oldPrefixes, const char** newPrefixes,
                         size_t count);

// A list of folders separated by ";" with one more at its front, and no longer further back.
char* File_PrependToPath(const char* searchPath, const char* elem);

// Extensions include their ".". The new one replaces the old one when that is among the
// `numExtensions` texts that follow, or in any case when there are none; else it is added. A name
// without an extension always gets it added.
char* File_ReplaceExtension(const char* path, const char* newExtension, uint32_t numExtensions,
                            ...);
char* File_RemoveExtension(const char* path);
}
