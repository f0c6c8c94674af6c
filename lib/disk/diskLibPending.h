// Operations on disks that this library doesn't have yet. All of them answer
// DISKLIB_NOTSUPPORTED, or NULL.
#pragma once

#include "disk/diskLib.h"

struct BitVector;
struct DiskLibDigestInfo;

typedef void (*DiskLibSidecarCB)(void* data, const char* key, const char* fileName, uint32_t count,
                                 uint32_t index);

extern "C" {

// --- Copies
DiskLibError DiskLib_FinalizeCopiedChild(DiskLibHandle handle, DiskLibCreateFlags flags,
                                         void* function, void* data);

// --- Digests
DiskLibError DiskLib_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest);
DiskLibError DiskLib_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options,
                                      DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle handle, uint32_t count, uint64_t first,
                                           BitVector* valid, uint8_t* hashes);
DiskLibError DiskLib_CreateDigestObjExtParams(const char* path, DiskLibCreateType type,
                                              uint32_t objType, const char* policy, DDB* keys,
                                              ObjExtParams** params);

// --- Change tracking and sidecars
char* DiskLib_BlockTrackFileName(DiskLibHandle handle);
char* DiskLib_BlockTrackMakeFileName(const char* path);
DiskLibError DiskLib_BlockTrackSetFileName(DiskLibHandle handle);
DiskLibError DiskLib_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination);
char* DiskLib_SidecarMakeFileName(const char* path, const char* key);
DiskLibError DiskLib_SidecarUpdateDDB(DiskLibHandle handle);
DiskLibError DiskLib_SidecarEnum(DiskLibHandle handle, DiskLibSidecarCB callback, void* data);

// --- The hypervisor's own
DiskLibError DiskLib_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       char** scrubbedPolicy, MsgList** messages, bool* match);
DiskLibError DiskLib_EnableRero(const char* path, char** archiveURI);
DiskLibError DiskLib_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI);
DiskLibError DiskLib_GlidoraHintBegin(const char* path, uint32_t hostID, void* context);
DiskLibError DiskLib_GlidoraHintComplete(const char* path);
}
