// Object descriptors: small text files that stand in the file system for objects kept elsewhere.
//
// On datastores whose objects aren't plain files, swap files, memory images, sidecars and the like
// are such objects. The descriptor records the object's id, its class and a few keys. Every call
// reads it again.
#pragma once

#include "object/objLib.h"

extern "C" {

// What a descriptor's name says about its object.
ObjClass ObjDescLib_PathToClass(const char* path);
ObjAllocType ObjDescLib_ClassToAllocType(ObjClass objClass);
// Whether a new file of this name is to be an object with a descriptor; with `anyDatastore` by its
// class alone.
bool ObjDescLib_IsSupportedEx(const char* path, bool anyDatastore);
bool ObjDescLib_IsSupported(const char* path);

// The object together with its descriptor. `policy` and `keyRing` may be NULL.
ObjLibError ObjDescLib_CreateEx(const char* path, const char* policy, ObjClass objClass,
                                ObjAllocType allocType, uint64_t size, KeySafeUserRing* keyRing);
ObjLibError ObjDescLib_Create(const char* path, const char* policy, ObjClass objClass,
                              ObjAllocType allocType, uint64_t size);
ObjLibError ObjDescLib_OpenEx(const char* path, uint32_t openFlags, KeySafeUserRing* keyRing,
                              ObjHandle* handle);
ObjLibError ObjDescLib_Open(const char* path, uint32_t openFlags, ObjHandle* handle);

// Both go, or with `force` at least the descriptor. `keys`, which may be NULL, gets those of the
// descriptor, and NULL when it has none.
ObjLibError ObjDescLib_Unlink(const char* path, bool force, DDB** keys);
ObjLibError ObjDescLib_UnlinkWithFlags(const char* path, bool force, uint32_t flags, DDB** keys);
ObjLibError ObjDescLib_UnlinkIfExists(const char* path, bool force, DDB** keys);

ObjLibError ObjDescLib_CreateIODevice(const char* path, ObjClass objClass, char** device,
                                      DDB** keys);
ObjLibError ObjDescLib_DestroyIODevice(const char* path);

// With `moveIdentity` the object itself gets the id, too.
ObjLibError ObjDescLib_SetObjectURI(const char* path, const char* objectID, bool moveIdentity);
ObjLibError ObjDescLib_GetObjectURI(const char* path, char** objectID);
ObjLibError ObjDescLib_GetUniqueID(const char* path, char** uniqueID);
ObjLibError ObjDescLib_SetPolicy(const char* path, const char* policy);
ObjLibError ObjDescLib_GetPolicy(const char* path, char** policy);
ObjLibError ObjDescLib_SetSize(const char* path, uint64_t size);
ObjLibError ObjDescLib_GetLogicalAndAllocSize(const char* path, uint64_t* logicalSize,
                                              uint64_t* allocatedSize);
ObjLibError ObjDescLib_GetSize(const char* path, uint64_t* size);
ObjLibError ObjDescLib_CheckAccessibility(const char* path);  // success: the object can be reached

ObjLibError ObjDescLib_GlidoraHintBegin(const char* path, const char* destinationHost);
ObjLibError ObjDescLib_GlidoraHintCancel(const char* path);
ObjLibError ObjDescLib_GlidoraHintComplete(const char* path);

// The progress record may be NULL.
ObjLibError ObjDescLib_Clone(const char* source, const char* destination, const char* policy,
                             uint32_t cloneFlags, const ObjProgress* progress);
}
