// Virtual volumes that couldn't be deleted, or that the daemon is to delete later.
//
// They are recorded in a file of their namespace, so that nobody forgets them: the daemon reads it
// when it scans the namespace, and hosts list and remove its entries.
#pragma once

#include <cstdint>

#include "io/fileIO.h"
#include "plox/ploxLibError.h"

extern "C" {

extern const char* PloxLib_TrackingFilename;
// The kinds of entries.
extern const char* AbandonedKeyword;
extern const char* AsyncDeleteKeyword;

// --- Recording. `path` is any path inside the namespace.

// Never fails: what can't be recorded is logged, and the namespace is scanned all the same.
void PloxLib_TrackAbandonedObject(const char* path, const char* objectId);
PloxLibError PloxLib_DeletePloxAsync(const char* path, const char* ploxId);

// --- Scanning. The container or the volume may be NULL.

void PloxLib_InitiateAbandonedObjectScan(const char* containerId);
void PloxLib_QueueNamespaceForAbandonedScan(const char* path, bool asyncDelete, const char* ploxId);

// --- The file, which is locked while it is open. NULL and FALSE outside of any namespace.

char* PloxLib_ObjectTrackingFile(const char* path);
bool PloxLib_OpenObjectTrackingFile(FileIODescriptor* file, const char* path, bool create,
                                    bool append);
// Deletes an empty one.
void PloxLib_CloseObjectTrackingFile(FileIODescriptor* file);

// Entries of one kind, or of both for NULL. The array and its texts are new; it is NULL when there
// are none, or when not all could be read.
void PloxLib_GetAbandonedObjects(FileIODescriptor* file, const char* path, const char* keyword,
                                 uint32_t* count, char*** objects);
void PloxLib_UntrackAbandonedObjects(FileIODescriptor* file, uint32_t count,
                                     const char* const* objects, const char* keyword);
}
