// The library's flat interface for hosts that keep to one set of functions across versions. Most
// functions are those of diskLib.h by another name, which says more about them; what is explained
// here exists only here.
#pragma once

#include "companion/diskLibBlockTrack.h"
#include "companion/diskLibDigest.h"
#include "companion/diskLibSidecar.h"
#include "disk/diskLib.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibNative.h"

extern "C" {

// Parameters of a space-efficient sparse disk; the first two words aren't used.
struct QuellixSeSparseParams {
    uint32_t reserved[2];
    uint32_t grain;  // in sectors
};

struct QuellixDestParent {
    DiskLibHandle handle;
    uint32_t grain;
};

// --- Start

bool Quellix_Init(void);
// After Quellix_Init and before the first open: lets disks be read and written asynchronously by
// the I/O manager "Generic", and those opened with OPEN_DIRECT without the system's cache by
// "Kernel". Both only choose: until the host has started that manager (AIOGeneric_Init,
// AioKernel_PowerOn, with a poll loop and a worker pool; platform/hostRuntime.h has both) every
// open fails.
void Quellix_InitAsync(void);
void Quellix_InitDirect(void);

// --- Errors

bool Quellix_IsSuccess(DiskLibError error);
uint32_t Quellix_GetErrorType(DiskLibError error);
uint32_t Quellix_ExtractFileIOErr(DiskLibError error);  // of a DISKLIB_FILEIO
uint32_t Quellix_ExtractSystemErr(DiskLibError error);  // the errno of a DISKLIB_SYSTEM

const char* Quellix_Err2String(DiskLibError error);
const char* Quellix_Err2MsgString(DiskLibError error);
void Quellix_Exit(void);
DiskLibError Quellix_Open(const char* fileName, DiskLibOpenFlags flags, KeySafeUserRing* ring,
                          DiskLibHandle* handle);
DiskLibError Quellix_OpenWithInfo(const char* fileName, DiskLibOpenFlags flags,
                                  KeySafeUserRing* ring, DiskLibHandle* handle, DiskLibInfo** info);
DiskLibError Quellix_Close(DiskLibHandle handle);
DiskLibError Quellix_Read(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibCompletionCB callback, void* clientData);
DiskLibError Quellix_Write(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibCompletionCB callback, void* clientData);
DiskLibError Quellix_Sync(DiskLibHandle handle, DiskLibCompletionCB callback, void* clientData);
DiskLibError Quellix_Unlink(const char* fileName, KeySafeUserRing* ring);
DiskLibError Quellix_Rename(const char* oldName, const char* newName, KeySafeUserRing* ring);
DiskLibError Quellix_GetInfo(DiskLibHandle handle, DiskLibInfo** info);
void Quellix_FreeInfo(DiskLibInfo* info);
DiskLibError Quellix_GetSparseDiskInfo(DiskLibHandle handle, bool* sparse, DiskLibCreateType* type,
                                       uint32_t* grain);
DiskLibError Quellix_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest);
char* Quellix_BlockTrackFileName(DiskLibHandle handle);
DiskLibError Quellix_BlockTrackSetFileName(DiskLibHandle handle);
char* Quellix_BlockTrackMakeFileName(const char* path);
DiskLibError Quellix_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination);
char* Quellix_SidecarMakeFileName(const char* path, const char* key);
DiskLibError Quellix_SidecarUpdateDDB(DiskLibHandle handle);
DiskLibError Quellix_PostCloneRDM(const char* source, const char* destination,
                                  DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_EnableRero(const char* path, char** archiveURI);
DiskLibError Quellix_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI);
DiskLibError Quellix_GetSectorChunkSize(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t* chunkSize);
DiskLibError Quellix_GetAllocatedSectorChunks(DiskLibHandle handle, uint32_t firstLink,
                                              uint32_t numLinks, uint64_t* chunkSize,
                                              BitVector** chunks);
DiskLibError Quellix_GetAllocatedSectorChunksInRangeWithFlags(
    DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks, uint64_t chunkSize, uint64_t start,
    uint32_t flags, DiskLibProgressFunc progress, void* progressData, uint64_t* numChunks,
    BitVector** chunks);
DiskLibError Quellix_GetAllocatedSectorChunksInRange(DiskLibHandle handle, uint32_t firstLink,
                                                     uint32_t numLinks, uint64_t chunkSize,
                                                     uint64_t start, DiskLibProgressFunc progress,
                                                     void* progressData, uint64_t* numChunks,
                                                     BitVector** chunks);
DiskLibError Quellix_GetAllocatedChunksBeginHint(DiskLibHandle handle, uint64_t startSector);
DiskLibError Quellix_GetAllocatedChunksEndHint(DiskLibHandle handle);
DiskLibError Quellix_SetPerformanceHint(DiskLibHandle handle, uint32_t hint);
DiskLibError Quellix_DBGet(DiskLibHandle handle, const char* key, char** value);
DiskLibError Quellix_DBSet(DiskLibHandle handle, const char* key, const char* value);
DiskLibError Quellix_DBRemove(DiskLibHandle handle, const char* key);
char** Quellix_DBEnum(DiskLibHandle handle);
bool Quellix_DBCopyIgnoreKey(const char* key, uint32_t copyFlags);
DiskLibError Quellix_SpaceNeededForClone(DiskLibHandle handle, const DiskLibCreateType* type,
                                         uint64_t* bytes);
DiskLibError Quellix_GetContentID(DiskLibHandle handle, uint32_t* contentID);
DiskLibError Quellix_GetUnmapInfo(DiskLibHandle handle, DiskLibUnmapInfo* info);
DiskLibError Quellix_Unmap(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB callback, void* clientData);
DiskLibError Quellix_NotifyClone(DiskLibHandle handle, const char* filters,
                                 DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_GlidoraHintBegin(const char* path, const char* destinationHost, void* context);
DiskLibError Quellix_GlidoraHintComplete(const char* path);
DiskLibError Quellix_GetEncryptionKey(DiskLibHandle handle, char** keySafeText, uint32_t* keyID);
DiskLibError Quellix_SetEncryptionKey(DiskLibHandle handle, const char* keySafeText,
                                      uint32_t keyID);
DiskLibError Quellix_Reparent(const char* child, const char* parent, KeySafeUserRing* ring);
DiskLibError Quellix_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options);
DiskLibError Quellix_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       bool* match);
// --- Creation

DiskLibError Quellix_CreateMonoSparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                      const char* fileName, uint64_t capacity, uint64_t grain,
                                      uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                      DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateMonoFlat(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                    const char* fileName, uint64_t capacity, bool zeroed,
                                    uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                    DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateTwoGBSparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                       const char* fileName, uint64_t capacity, uint64_t grain,
                                       uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                       DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateTwoGBFlat(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                     const char* fileName, uint64_t capacity, bool allocate,
                                     uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                     DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateStreamOptimized(DiskLibAdapterType adapter,
                                           DiskLibCryptoCreateParam* crypto, const char* fileName,
                                           uint64_t capacity, uint64_t grain,
                                           uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                           DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateSESparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                    const char* fileName, uint64_t capacity, uint32_t grain,
                                    uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                    DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateRDM(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                               const char* fileName, uint64_t capacity, uint32_t logicalSectorSize,
                               uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                               void* progressData, bool passthrough, const char* devicePath);
DiskLibError Quellix_CreateGarn(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                const char* fileName, uint64_t capacity, bool thin, bool digest,
                                uint32_t flags, uint32_t logicalSectorSize,
                                uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                                void* progressData, const char* objectPolicy, const char* policy);
DiskLibError Quellix_CreateGarnClone(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                     const char* fileName, uint64_t capacity, bool thin,
                                     bool digest, uint32_t flags, uint32_t logicalSectorSize,
                                     uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                                     void* progressData, const char* objectPolicy,
                                     const char* policy);

// --- Children and clones. The flags choose between forms of the hypervisor's volumes.

DiskLibError Quellix_CreateChild(DiskLibHandle handle, DiskLibAdapterType adapter,
                                 DiskLibCryptoCreateParam* crypto, const char* fileName,
                                 DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CreateChildExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint32_t flags, const QuellixSeSparseParams* seSparse,
                                    DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_IsCloneChildSupported(DiskLibHandle handle);
DiskLibError Quellix_FinalizeCopiedChild(DiskLibHandle handle, uint32_t flags, void* function,
                                         void* data);
DiskLibError Quellix_CloneTwoGBFlat(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint64_t capacity, bool allocate, DiskLibProgressFunc progress,
                                    void* progressData);
DiskLibError Quellix_CloneTwoGBSparse(DiskLibHandle handle, DiskLibAdapterType adapter,
                                      DiskLibCryptoCreateParam* crypto, const char* fileName,
                                      uint64_t capacity, uint64_t grain,
                                      DiskLibProgressFunc progress, void* progressData);
DiskLibError Quellix_CloneGarn(DiskLibHandle handle, DiskLibAdapterType adapter,
                               DiskLibCryptoCreateParam* crypto, const char* fileName,
                               uint64_t capacity, DiskLibProgressFunc progress, void* progressData,
                               const char* objectPolicy, const char* policy);
DiskLibError Quellix_CloneGarnExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                  DiskLibCryptoCreateParam* crypto, const char* fileName,
                                  uint64_t capacity, bool thin, DiskLibProgressFunc progress,
                                  void* progressData, const char* objectPolicy, const char* policy);
DiskLibError Quellix_CloneGarnEx2(DiskLibHandle handle, DiskLibAdapterType adapter,
                                  DiskLibCryptoCreateParam* crypto, const char* fileName,
                                  uint64_t capacity, DiskLibAllocateType allocType, uint32_t flags,
                                  const QuellixSeSparseParams* seSparse,
                                  DiskLibProgressFunc progress, void* progressData,
                                  const char* objectPolicy, const char* policy);
DiskLibError Quellix_CloneChildGarn(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint64_t capacity, DiskLibProgressFunc progress,
                                    void* progressData, const char* objectPolicy,
                                    const char* policy);
DiskLibError Quellix_CloneChildGarnExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                       DiskLibCryptoCreateParam* crypto, const char* fileName,
                                       uint64_t capacity, uint32_t flags,
                                       const QuellixDestParent* parent,
                                       DiskLibProgressFunc progress, void* progressData,
                                       const char* objectPolicy, const char* policy);

// --- Questions. Texts are new; results that aren't wanted may be NULL.

// The kind of disk in the numbering that hosts know.
DiskLibError Quellix_GetDiskType(DiskLibHandle handle, uint32_t* type);
DiskLibError Quellix_GetFileAllocationType(DiskLibHandle handle, DiskLibFileAllocationType* type);
DiskLibError Quellix_GetSize(DiskLibHandle handle, uint64_t* capacity, uint64_t* used);
DiskLibError Quellix_SetContentID(DiskLibHandle handle, uint32_t contentID);
DiskLibError Quellix_SetParentContentID(DiskLibHandle handle, uint32_t contentID);
DiskLibError Quellix_GetParentContentID(DiskLibHandle handle, uint32_t* contentID);
DiskLibError Quellix_IsDescriptorFile(const char* path, bool* result);
DiskLibError Quellix_IsDeltaDisk(const char* path, bool* result);
// Of a full path; NULL for a disk without a parent.
DiskLibError Quellix_GetParentFilePath(const char* path, char** parentPath);
DiskLibError Quellix_SidecarGetFiles(DiskLibHandle handle, char*** keys, char*** fileNames,
                                     uint32_t* count);
DiskLibError Quellix_EnumerateExtents(const char* path, uint32_t* count, char*** names);
// The hashes of the blocks that begin at these sectors, which are sorted on the way; zeros for
// those without a valid one.
DiskLibError Quellix_DigestGetHashByOffset(DiskLibHandle handle, uint32_t count, uint64_t* sectors,
                                           uint32_t* hashSize, uint8_t** hashes);
DiskLibError Quellix_GetPMemDiskUUID(const char* path, char** uuid, bool* isPMem);

// --- Encryption

DiskLibError Quellix_CreateCryptoParam(const char* providerID, const char* keyID,
                                       DiskLibCryptoCreateParam** crypto);
void Quellix_FreeCryptoParam(DiskLibCryptoCreateParam* crypto);
}
