// What storage and the hypervisor's kernel do for a disk by themselves.
#pragma once

#include "disk/diskLib.h"

extern "C" {

// Snapshots that the storage takes come with DiskLib_CreateChild and CREATE_NATIVE_SNAPSHOT. This
// does what takes its time ahead, where storage can. Returns DISKLIB_ASYNC unless `done` is
// missing; the parent stays open until that is called.
DiskLibError DiskLib_PrepareChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                  DiskLibMessageCB done, void* doneData,
                                  DiskLibProgressFunc progress, void* progressData);
// Lets storage and the disk's I/O filters get ready for a snapshot. With `done` the result goes
// there, and this returns DISKLIB_ASYNC. The second one is for a snapshot that wasn't taken then.
DiskLibError DiskLib_NotifySnapshotPrepare(DiskLibHandle handle, DiskLibMessageCB done,
                                           void* doneData, DiskLibProgressFunc progress,
                                           void* progressData);
DiskLibError DiskLib_NotifySnapshotFailure(DiskLibHandle handle);
// Gives a disk the contents of another one, which was snapshotted from it or the other way round.
// Flag 1: it also takes over that one's parent; 2: its descriptor stays as it is. After a failure
// of the storage the contents may be either.
DiskLibError DiskLib_RevertChild(DiskLibHandle child, DiskLibHandle source,
                                 DiskLibProgressFunc progress, void* progressData, uint32_t flags);
// Makes a disk of an object that no disk has. An object type of 0 is found out.
DiskLibError DiskLib_ImportUnmanagedObject(const char* path, uint32_t objType,
                                           const char* objectID);
// For a disk that was filled as a native child of a copied parent.
DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle handle, DiskLibCreateFlags flags,
                                         void* function, void* data);
// Puts an archive in the place of a flat disk's object, which goes on as the archive's base, and
// brings an ordinary object back: the disk as it is, or a snapshot of the archive. What was
// interrupted goes on with the next call. Either result may be NULL.
DiskLibError DiskLib_EnableRero(const char* path, char** archiveURI);
DiskLibError DiskLib_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI);
// Storage that a virtual machine takes its disks from is told that the machine is about to move to
// another host, and that it is there.
DiskLibError DiskLib_GlidoraHintBegin(const char* path, const char* destinationHost, void* context);
DiskLibError DiskLib_GlidoraHintComplete(const char* path);
// Brings a snapshot of the storage and its parent together, after the storage has merged their
// objects: the parent takes over the child's. The child can be deleted afterwards.
DiskLibError DiskLib_ConsolidatePloxDisks(const char* childPath, const char* parentPath,
                                          KeySafeUserRing* cryptoParams);
}
