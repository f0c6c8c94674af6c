// Copies of the metadata of virtual volumes, so that the daemon needn't be asked each time.
//
// Each volume has a small file in the folder of its namespace, and a place in memory while the
// cache in memory is on. Sets that are handed out are new, those that are taken in stay the
// caller's. What can't be trusted is deleted, and the metadata is asked for again.
//
// The cache in memory takes care of itself; who writes the file of a volume keeps others off it.
#pragma once

#include <cstdint>

#include "base/ddb.h"
#include "plox/ploxLibError.h"

struct PloxLibMetaCacheHolder {
    DDB* metadata;
};

extern "C" {

// --- A volume. The namespace is the path of a folder.

PloxLibError PloxLibMetaCache_ReadData(const char* ploxId, const char* nameSpace, DDB** metadata);
// Without `replace` the file must exist: who changes what was read before leaves a cache alone that
// somebody has deleted meanwhile. The set gets a version.
PloxLibError PloxLibMetaCache_WriteData(const char* ploxId, const char* nameSpace, DDB* metadata,
                                        bool replace);
// Deletes the file. What is in memory stays: see PloxLibMetaCache_PurgeCache.
PloxLibError PloxLibMetaCache_InvalidateCache(const char* ploxId, const char* nameSpace);
// NULL when one of them is missing.
char* PloxLibMetaCache_GetFilePath(const char* ploxId, const char* nameSpace);
// The path of a name in a container's datastore.
bool PloxLibMetaCache_GetRepoPath(const char* containerId, const char* name, char** path);

// --- A file

PloxLibError PloxLibMetaCache_Read(const char* path, DDB** metadata);
PloxLibError PloxLibMetaCache_Write(const char* path, const DDB* metadata, bool replace);

// --- Sets

// Brings the changes into the destination; an empty value removes its key.
PloxLibError PloxLibMetaCache_Copy(const DDB* source, DDB* destination);
// The destination is like the source afterwards.
void PloxLibMetaCache_CopyDDB(const DDB* source, DDB* destination);
DDB* PloxLibMetaCache_DuplicatedDDB(const DDB* metadata);
void PloxLibMetaCache_Log(const char* ploxId, const DDB* metadata);

// --- In memory

void PloxLibMetaCache_InitMemCache(void);
// Turns it on, with these sets to begin with, which it takes over. Both arrays may be NULL. TRUE.
bool PloxLibMetaCache_BuildMemCache(const char* const* ploxIds, PloxLibMetaCacheHolder** holders,
                                    uint32_t count);
// Turns it off and forgets everything. TRUE.
bool PloxLibMetaCache_TearDownMemCache(void);
// TRUE when the volume was there before.
bool PloxLibMetaCache_MemInsertDDB(const char* ploxId, const DDB* metadata);
bool PloxLibMetaCache_MemGetDDB(const char* ploxId, DDB** metadata);
bool PloxLibMetaCache_MemIsCached(const char* ploxId);
void PloxLibMetaCache_PurgeCache(const char* ploxId);
}
