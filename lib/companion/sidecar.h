// Sidecars: files in which filters and others keep data of their own beside a disk.
//
// A context holds those of one open disk, by the name of their owner, whose case doesn't matter.
// Their data is read and written through the object layer. The disk's own functions are in
// companion/diskLibSidecar.h. A context belongs to one caller at a time.
#pragma once

#include "object/objLib.h"

struct SidecarContext;

struct SidecarInfo {
    char* key;
    char* path;
    ObjHandle handle;  // 0 while it is closed
};

enum SidecarOpenAction : uint32_t {
    SIDECAR_CREATE = 0,
    SIDECAR_OPEN = 1,
    SIDECAR_OPEN_OR_RECREATE = 2,  // also one whose object is gone
    SIDECAR_CREATE_ZEROED = 3,     // with all of its space in place
};

extern "C" {

SidecarContext* Sidecar_CreateContext(void);
void Sidecar_FreeContext(SidecarContext* context);  // closes what is open; the files stay

ObjLibError Sidecar_Add(SidecarContext* context, const char* key, const char* path);
// `path` gets a new copy and may be NULL, as may `handle`.
bool Sidecar_Exists(const SidecarContext* context, const char* key, char** path, ObjHandle* handle);
// A new array of the context's own records.
void Sidecar_GetInfo(const SidecarContext* context, SidecarInfo*** infos, uint32_t* count);
bool Sidecar_HasSidecars(const SidecarContext* context);

// With a context the sidecar is entered there. Nothing new is left after a failure, and a file that
// was there is never taken for a new one.
ObjLibError Sidecar_Open(SidecarContext* context, const char* key, const char* path, uint64_t size,
                         uint32_t openFlags, uint32_t action, KeySafeUserRing* keyRing,
                         ObjHandle* handle);
ObjLibError Sidecar_Close(SidecarContext* context, const char* key, ObjHandle* handle);

// The file goes, then the entry.
ObjLibError Sidecar_Delete(SidecarContext* context, const char* key, bool* deleted);
ObjLibError Sidecar_DeleteAll(SidecarContext* context, bool* allDeleted);
ObjLibError Sidecar_DeleteByPath(const char* path);
ObjLibError Sidecar_DeleteByInfo(SidecarInfo* info);

// Of an open sidecar.
ObjLibError Sidecar_GetSize(SidecarContext* context, const char* key, uint64_t* size);
ObjLibError Sidecar_Truncate(SidecarContext* context, const char* key, uint64_t size);
ObjLibError Sidecar_SetOpenFlags(SidecarContext* context, const char* key, uint32_t openFlags,
                                 bool set);

// Change what the context says, not the file.
ObjLibError Sidecar_UpdatePath(SidecarContext* context, const char* key, const char* path);
ObjLibError Sidecar_ChangeHandle(SidecarContext* context, const char* key, ObjHandle handle);

// Lets the sidecar's object belong to the machine of the disk's.
ObjLibError Sidecar_UpdateVmId(const char* path, const char* diskObjectID);
}
