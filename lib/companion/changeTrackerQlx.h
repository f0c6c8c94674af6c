// Change tracking by the hypervisor's kernel.
//
// On its volumes the kernel itself writes to disks, too. A node before a disk's data file tells
// what was written there; it stands while a tracked disk is open for writing. Elsewhere there is
// none, and everything here does nothing.
#pragma once

#include <cstdint>

#include "disk/diskLib.h"
#include "object/objLibError.h"

struct ChangeTracker;
struct ChangeTrackerMirror;
struct ChangeTrackerProgress;
struct FileIODescriptor;
struct KernelTarget;

extern "C" {

// The disk's requests go through the node from here on. After a failure they don't, and the history
// can't be trusted any more.
DiskLibError ChangeTrackerQlx_Attach(DiskLibHandle handle);
void ChangeTrackerQlx_Detach(DiskLibHandle handle);
bool ChangeTrackerQlx_IsActive(DiskLibHandle handle);
// Takes over what the kernel found since the last time. Two numbers come with that, for sessions;
// the pointers may be NULL.
DiskLibError ChangeTrackerQlx_UpdateChangeInfo(DiskLibHandle handle, uint64_t* first,
                                               uint64_t* second);
// Counts all that the disk holds as changed.
bool ChangeTrackerQlx_MarkAllUsedAreas(DiskLibHandle handle, ChangeTracker* tracker);
// For the object handle of a node: the file behind it has another length, in bytes.
ObjLibError ChangeTrackerQlx_ChangeDiskCapacity(uint32_t objHandle, uint64_t capacity,
                                                uint32_t flag);
// The node stands before another file, by the kernel's number.
ObjLibError ChangeTrackerQlx_UpdateHandle(DiskLibHandle handle, uint64_t fileHandle);
// Where the disk's requests go behind the node, if there is one. FALSE for disks that the kernel
// doesn't know. Those in flight are waited for before they go elsewhere.
bool ChangeTrackerQlx_GetTarget(DiskLibHandle handle, KernelTarget* target);
DiskLibError ChangeTrackerQlx_SetTarget(DiskLibHandle handle, const KernelTarget* target);
// The number of the tracking file's descriptor, for hosts that hand it on.
uint32_t ChangeTrackerQlx_GetFD(DiskLibHandle handle);
bool ChangeTrackerQlx_SetFD(DiskLibHandle handle, uint32_t descriptor);

// A node that writes to two files, and copies the first into the second. Both files stay open and
// belong to the mirror, until that is destroyed and gives them back.
bool ChangeTrackerQlx_CreateMirror(ChangeTrackerMirror** mirror, FileIODescriptor* node,
                                   const FileIODescriptor* source,
                                   const FileIODescriptor* destination);
bool ChangeTrackerQlx_MirrorCopyStart(ChangeTrackerMirror* mirror);
bool ChangeTrackerQlx_MirrorCopyEnd(ChangeTrackerMirror* mirror);
bool ChangeTrackerQlx_GetMirrorCopyProgress(ChangeTrackerMirror* mirror,
                                            ChangeTrackerProgress* progress);
bool ChangeTrackerQlx_DestroyMirror(ChangeTrackerMirror** mirror, FileIODescriptor* source,
                                    FileIODescriptor* destination);
}
