// Sidecars of open disks: files that belong to a disk and go where it goes.
//
// Their owner names them by a key, whose case doesn't matter and which can't hold ',' or ';' or
// begin or end with a blank. Their data is read and written with ObjLib_Pread and ObjLib_Pwrite, in
// aligned blocks of 4096 bytes. Those of an encrypted disk are encrypted, too. A handle that was
// opened without I/O has no sidecars until DiskLib_SidecarInit.
#pragma once

#include "companion/sidecar.h"
#include "disk/diskLib.h"

typedef void (*DiskLibSidecarCB)(void* data, const char* key, const char* fileName, uint32_t count,
                                 uint32_t index);

extern "C" {

DiskLibError DiskLib_SidecarInit(DiskLibHandle handle);

// `action` is a SidecarOpenAction: Create takes all but SIDECAR_OPEN, Open the two that open.
DiskLibError DiskLib_SidecarCreate(DiskLibHandle handle, const char* key, uint64_t size,
                                   uint32_t action, ObjHandle* object);
DiskLibError DiskLib_SidecarOpen(DiskLibHandle handle, const char* key, uint32_t action,
                                 ObjHandle* object);
DiskLibError DiskLib_SidecarOpenAll(DiskLibHandle handle, uint32_t action);
DiskLibError DiskLib_SidecarClose(DiskLibHandle handle, const char* key, ObjHandle* object);
DiskLibError DiskLib_SidecarDelete(DiskLibHandle handle, const char* key);
DiskLibError DiskLib_SidecarDeleteAll(DiskLibHandle handle);

// DISKLIB_FILENOTFOUND without one. `path` may be NULL.
DiskLibError DiskLib_SidecarExists(DiskLibHandle handle, const char* key, char** path);
// Of an open sidecar, in bytes.
DiskLibError DiskLib_SidecarGetSize(DiskLibHandle handle, const char* key, uint64_t* size);
DiskLibError DiskLib_SidecarTruncate(DiskLibHandle handle, const char* key, uint64_t size);
DiskLibError DiskLib_SidecarEnum(DiskLibHandle handle, DiskLibSidecarCB callback, void* data);
DiskLibError DiskLib_SidecarChangeHandle(DiskLibHandle handle, const char* key, ObjHandle object);

// The flags of the object layer with which a disk's sidecars are opened, and changing them for new
// flags of the disk.
DiskLibError DiskLib_SidecarGetObjOpenFlags(DiskLibHandle handle, uint32_t* openFlags);
DiskLibError DiskLib_SidecarSetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set);

// The name that a sidecar gets for a disk. After its files were renamed by somebody else, the disk
// then names them so.
char* DiskLib_SidecarMakeFileName(const char* path, const char* key);
DiskLibError DiskLib_SidecarUpdateDDB(DiskLibHandle handle);

// Copy the sidecars to another disk, in whose place they come.
DiskLibError DiskLib_SidecarClone(DiskLibHandle source, const char* destination,
                                  KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                                  void* progressData);
DiskLibError DiskLib_SidecarCloneWithDstHandle(DiskLibHandle source, DiskLibHandle destination,
                                               DiskLibProgressFunc progress, void* progressData);

DiskLibError DiskLib_SidecarOpenWithoutDisk(const char* path, uint32_t action, uint64_t size,
                                            uint32_t openFlags, ObjHandle* object);
// Of those that are objects elsewhere; a new array of new texts.
DiskLibError DiskLib_SidecarGetAllObjURIs(DiskLibHandle handle, char*** uris, uint32_t* count);
}
