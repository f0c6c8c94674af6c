// Virtual disks: start here.
//
//     DiskLib_Init();
//     DiskLibHandle disk;
//     DiskLib_Open("/disks/data.qld", OPEN_LOCK | OPEN_PARENT, NULL, &disk);
//     DiskLib_Read(disk, 0, 8, buffer, NULL, NULL);
//     DiskLib_Close(disk);
//     DiskLib_Exit();
//
// Any thread may open, read and write; one disk must not be closed while it is in use. Before
// DiskLib_Init calls give DISKLIB_NOINIT. What exactly was wrong stands in the log (platform/log.h;
// examples/reasonAndRepair.cpp shows how to keep its last lines for a user). Texts and records
// returned through pointers are new and freed by the caller, with free() unless another function is
// named.
#pragma once

#include <cstddef>
#include <cstdint>

#include "disk/diskLibCreateParam.h"
#include "disk/diskLibTypes.h"

struct BitVector;
struct CryptoSectorCipherCtx;
struct DDB;
struct DynArray;
struct IOVector;
struct KeySafe;
struct DiskLibHandleInt;

typedef DiskLibHandleInt* DiskLibHandle;

constexpr uint32_t DISKLIB_UNLINK_FORCED = 0x1;  // also objects that something else still uses
constexpr uint32_t DISKLIB_UNLINK_MARKED = 0x2;  // told to the disk's I/O filters

extern "C" {

// --- Start and end. Calls pair up; the last DiskLib_Exit closes what is still open.

bool DiskLib_Init(void);
void DiskLib_Exit(void);
void DiskLib_Periodic(void);  // to be called now and then while disks are open

// --- Open and close

DiskLibError DiskLib_Open(const char* fileName, DiskLibOpenFlags flags,
                          KeySafeUserRing* cryptoParams, DiskLibHandle* handle);
DiskLibError DiskLib_OpenWithInfo(const char* fileName, DiskLibOpenFlags flags,
                                  KeySafeUserRing* cryptoParams, DiskLibHandle* handle,
                                  DiskLibInfo** info);
DiskLibError DiskLib_OpenEx(const DiskLibOpenParam* param, DiskLibHandle* handle);
DiskLibError DiskLib_OpenExWithInfo(const DiskLibOpenParam* param, DiskLibHandle* handle,
                                    DiskLibInfo** info);
// The handle is gone afterwards whatever this returns.
DiskLibError DiskLib_Close(DiskLibHandle handle);

struct DiskLibCheckResults {
    bool needsRepair;
    bool unrepairable;
    bool dataLoss;
    bool headerUnusable;
    int64_t sectorsLost;
    int64_t sectorsMaybeLost;
    void* chainResults;
};

// For a disk that doesn't open after a crash (DISKLIB_NEEDSREPAIR). Check says what a repair would
// cost before Repair does it; a disk that needs none is left as it is.
DiskLibError DiskLib_Check(const char* fileName, KeySafeUserRing* cryptoParams,
                           DiskLibCheckResults** results);
DiskLibError DiskLib_Repair(const char* fileName, KeySafeUserRing* cryptoParams,
                            DiskLibCheckResults* results);
void DiskLib_CheckResultsFree(DiskLibCheckResults* results);

// --- Reading and writing, in sectors of 512 bytes. Without a callback the result is the outcome.
// With one it is always DISKLIB_ASYNC, and the callback gets the outcome, on any thread and perhaps
// before the call returns; the buffers must live until then.

DiskLibError DiskLib_RWv(DiskLibHandle handle, const IOVector* vector, DiskLibCompletionCB callback,
                         void* clientData);
DiskLibError DiskLib_Read(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibCompletionCB callback, void* clientData);
DiskLibError DiskLib_Write(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibCompletionCB callback, void* clientData);
DiskLibError DiskLib_Wait(DiskLibHandle handle);  // for every request in flight
// What was written is on storage afterwards. Synchronous only: the callback must be NULL.
DiskLibError DiskLib_Sync(DiskLibHandle handle, DiskLibCompletionCB callback, void* clientData);

// --- Information

DiskLibError DiskLib_GetInfo(DiskLibHandle handle, DiskLibInfo** info);
void DiskLib_FreeInfo(DiskLibInfo* info);
DiskLibError DiskLib_SetInfo(DiskLibHandle handle, const DiskLibInfo* info);
DiskLibError DiskLib_GetGeometry(DiskLibHandle handle, DiskLibGeometry* geometry, bool bios);
DiskLibError DiskLib_UpdateGptHeader(DiskLibHandle handle, bool* changed);
DiskLibError DiskLib_SetExtentCallback(DiskLibHandle handle, uint32_t kind, void* callback);
bool DiskLib_IsDiskEmptyChild(const DiskLibInfo* info);
bool DiskLib_IsDiskSBD(const DiskLibInfo* info);
int32_t DiskLib_GetMaxDescVersionSupported(void);

DiskLibError DiskLib_GetCipher(DiskLibHandle handle, const CryptoCipher** cipher);
DiskLibError DiskLib_GetCompressAlgorithm(DiskLibHandle handle, uint32_t* algorithm);
DiskLibError DiskLib_GetKeyID(DiskLibHandle handle, uint32_t* keyID);
DiskLibError DiskLib_GetFragmentation(DiskLibHandle handle, uint32_t* percent);
DiskLibError DiskLib_GetUnmapInfo(DiskLibHandle handle, DiskLibUnmapInfo* info);
DiskLibError DiskLib_RefreshDescriptor(DiskLibHandle handle, KeySafeUserRing* cryptoParams);
DiskLibError DiskLib_SetPerformanceHint(DiskLibHandle handle, uint32_t hint);
DiskLibError DiskLib_GetNASNelkSupportStatus(const char* path, bool* offload, bool* clone);
bool DiskLib_IsDescriptorFile(const char* path);
const char* DiskLib_TransportPluginGetList(void);

// The partitions of a block device, for a disk that maps some of them.
DiskLibError DiskLib_GetPartitionListFromDevice(const char* device, DiskLibPartitionList** list);
void DiskLib_FreePartitionList(DiskLibPartitionList* list);

// --- Disk database: named texts kept with the disk. A missing key reads as NULL with success.

DiskLibError DiskLib_DBGet(DiskLibHandle handle, const char* key, char** value);
// Blanks at the end of a value are lost; a key can't end in one.
DiskLibError DiskLib_DBSet(DiskLibHandle handle, const char* key, const char* value);
// Written with the next change, or at the close.
DiskLibError DiskLib_DBSetDelayed(DiskLibHandle handle, const char* key, const char* value);
DiskLibError DiskLib_DBRemove(DiskLibHandle handle, const char* key);
DiskLibError DiskLib_DBRemoveDelayed(DiskLibHandle handle, const char* key);
DiskLibError DiskLib_DBEntriesSet(DiskLibHandle handle, const DiskLibDBEntry* entries,
                                  uint32_t count);
DiskLibError DiskLib_DBEntriesRemove(DiskLibHandle handle, const char* const* keys, uint32_t count);
char** DiskLib_DBEnum(DiskLibHandle handle);  // ends with NULL
bool DiskLib_DBGetUint32(DiskLibHandle handle, const char* key, uint32_t* value);
DiskLibError DiskLib_DBCopy(DiskLibHandle source, DiskLibHandle destination, uint32_t copyFlags);
bool DiskLib_DBCopyIgnoreKey(const char* key, uint32_t copyFlags);
DiskLibError DiskLib_ChainDBSet(const char* path, const char* key, const char* value);
DiskLibError DiskLib_BaseDBSet(const char* path, const char* key, const char* value);
DiskLibError DiskLib_DBSetDelimited(DiskLibHandle handle, bool add, const char* key, char delimiter,
                                    const char* item);
DiskLibError DiskLib_IsDirty(DiskLibHandle handle, bool* dirty);

// --- Types and conversions

const char* DiskLib_CreateTypeStr(DiskLibCreateType type);
bool DiskLib_IsLegacy(DiskLibCreateType type);
bool DiskLib_AllowedAsChild(DiskLibCreateType type);
bool DiskLib_IsSparse(DiskLibCreateType type);
bool DiskLib_IsGrowable(DiskLibCreateType type);
bool DiskLib_DeleteExtentsOnUnlink(DiskLibCreateType type);
bool DiskLib_IsMonolithic(DiskLibCreateType type);
bool DiskLib_IsFlat(DiskLibCreateType type);
bool DiskLib_IsGarn(DiskLibCreateType type);
bool DiskLib_IsRaw(DiskLibCreateType type);
bool DiskLib_IsWipable(DiskLibCreateType type);
bool DiskLib_IsWipableAsChild(DiskLibCreateType type);
bool DiskLib_UseLegacyCID(DiskLibCreateType type);
bool DiskLib_AllowedAsParent(DiskLibCreateType type);
bool DiskLib_IsTrackable(DiskLibCreateType type);
bool DiskLib_SupportVmIsAVm(DiskLibCreateType type);
bool DiskLib_HostedSparseOnly(DiskLibCreateType type);
bool DiskLib_SupportPreZero(DiskLibCreateType type);
bool DiskLib_SupportDigest(DiskLibCreateType type);
bool DiskLib_CanFilter(DiskLibCreateType type);
bool DiskLib_CanBulkCombine(DiskLibCreateType type);
bool DiskLib_AllowedAsChildOf(DiskLibCreateType child, DiskLibCreateType parent);

DiskLibError DiskLib_GetAdapterType(DiskLibHandle handle, DiskLibAdapterType* type);
DiskLibAllocateType DiskLib_FileAllocTypeToAllocType(DiskLibFileAllocationType type);
bool DiskLib_FileAllocTypeIsThin(DiskLibFileAllocationType type);
DiskLibFileAllocationType DiskLib_ObjToFileAllocType(uint32_t objAllocType);
DiskLibAllocateType DiskLib_ObjToDiskAllocType(uint32_t objAllocType);
uint32_t DiskLib_DiskToObjAllocType(DiskLibAllocateType type);
DiskLibError DiskLib_CopyObjExtParams(const ObjExtParams* params, ObjExtParams** copy);
void DiskLib_FreeObjExtParams(ObjExtParams** params);

// --- Identity

DiskLibError DiskLib_GetContentID(DiskLibHandle handle, uint32_t* contentID);
DiskLibError DiskLib_UpdateContentID(DiskLibHandle handle);
DiskLibError DiskLib_SetContentID(DiskLibHandle handle, uint32_t contentID);  // 0: a new one
char* DiskLib_GenerateUUID(void);
DiskLibError DiskLib_SetUUID(const char* path, const char* uuid, bool force);
DiskLibError DiskLib_GetParentFullPath(const char* childPath, const char* parentName, char** path);
char* DiskLib_GetLastBrokenFile(void);
DiskLibError DiskLib_GetNativeParent(const char* path, KeySafeUserRing* cryptoParams,
                                     char** parentHint);
DiskLibError DiskLib_GetUniqueID(const char* path, char** uniqueID, uint32_t* objType);
DiskLibError DiskLib_GetObjectIdByLinkOffset(DiskLibHandle handle, uint32_t link, char** objectID);

// Calls back for every extent of the disk itself, with its file or object id, how many there are
// and which this is. `ioMgrName` may be NULL.
typedef void (*DiskLibExtentCB)(void* clientData, const char* name, uint32_t count, uint32_t index);
DiskLibError DiskLib_EnumExtents(const char* path, const char* ioMgrName, DiskLibExtentCB callback,
                                 void* clientData);
// The same, but not at all for a disk that lies in other objects than files.
DiskLibError DiskLib_EnumExtentsFilesOnly(const char* path, const char* ioMgrName,
                                          DiskLibExtentCB callback, void* clientData);
// For a disk that was opened without its parents.
DiskLibError DiskLib_EnumExtentsFromHandle(DiskLibHandle handle, bool filesOnly,
                                           DiskLibExtentCB callback, void* clientData);

// The object with the data of a disk that was opened alone and has a single extent. The second is
// for disks on virtual volumes and distributed storage.
DiskLibError DiskLib_GetObjectId(DiskLibHandle handle, char** objectID);
DiskLibError DiskLib_GetObjectIdByFilename(const char* path, KeySafeUserRing* cryptoParams,
                                           char** objectID);
// Lets the disk name another object. `changeObject`: it is the same one, which gets that id.
DiskLibError DiskLib_SetObjectId(DiskLibHandle handle, const char* objectID, bool changeObject);
// Of distributed storage: makes a snapshot that may be written an ordinary one.
DiskLibError DiskLib_DemoteWritableSnapshot(const char* path);

// --- Sizes and space. Links count from the disk itself (0) down to its base.

DiskLibError DiskLib_SuggestSplitExtentSize(const char* path, uint64_t capacity, uint64_t* sectors);
DiskLibError DiskLib_HostMaxVirtualDiskCapacity(uint64_t* bytes);
DiskLibError DiskLib_GetSizeEx(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                               uint32_t flags, DiskLibSizeInfo* size);
DiskLibError DiskLib_GetSize(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                             DiskLibSizeInfo* size);
DiskLibError DiskLib_DiskSpaceUsed(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                                   bool excludeDigest, DynArray** nodes);
DiskLibError DiskLib_BottomLinkSpaceUsed(DiskLibHandle handle, bool excludeDigest, uint64_t* bytes);
void DiskLib_FreeSpaceUsedNodeArray(DynArray* nodes);
// Counts what a disk holds itself, where its database has only an estimate.
DiskLibError DiskLib_RefreshDeltaBytes(const char* path, const char* ioMgrName,
                                       DiskLibProgressFunc progress, void* progressData);

// --- Allocation. A chunk is a power of two of sectors; bit i stands for the chunk at start + i *
// chunk size. A number of links of 0 means all from the first one down to the base. Bitmaps are
// freed with BitVector_Free.

// The natural chunk size of the links.
DiskLibError DiskLib_GetSectorChunkSize(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t* chunkSize);
// Sets the bits of chunks that hold data. `numChunks` is the most that are wanted, then how many
// there are.
DiskLibError DiskLib_GetAllocatedChunks(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t chunkSize, uint64_t start, uint32_t flags,
                                        DiskLibProgressFunc progress, void* progressData,
                                        uint64_t* numChunks, BitVector** chunks);
DiskLibError DiskLib_GetAllocatedChunksAll(DiskLibHandle handle, uint32_t firstLink,
                                           uint32_t numLinks, uint64_t* chunkSize,
                                           BitVector** chunks);
// Around a series of such questions.
DiskLibError DiskLib_GetAllocatedChunksBeginHint(DiskLibHandle handle, uint64_t startSector);
DiskLibError DiskLib_GetAllocatedChunksEndHint(DiskLibHandle handle);
// Drops the data of the marked chunks, as far as whole grains are marked.
DiskLibError DiskLib_InvalidateSectorChunks(DiskLibHandle handle, uint32_t firstLink,
                                            uint32_t numLinks, DiskLibProgressFunc progress,
                                            void* progressData, uint64_t chunkSize,
                                            const BitVector* chunks);
// Of the first sparse link from the disk itself down.
DiskLibError DiskLib_GetSparseDiskInfo(DiskLibHandle handle, bool* sparse, DiskLibCreateType* type,
                                       uint32_t* grain);
DiskLibError DiskLib_HasSectorGrainSparseLink(DiskLibHandle handle, bool* found);

// --- Encryption

DiskLibError DiskLib_GetKeySafe(DiskLibHandle handle, KeySafe** keySafe);
DiskLibError DiskLib_GetEncryptionKey(DiskLibHandle handle, char** keySafeText, uint32_t* keyID);
DiskLibError DiskLib_SetEncryptionKey(DiskLibHandle handle, const char* keySafeText,
                                      uint32_t keyID);
DiskLibError DiskLib_CleanupCryptoCreateParams(DiskLibCreateParam* param);

// --- Properties

DiskLibError DiskLib_GetStorageSectorSizeSupport(const char* path, uint32_t* mask);
DiskLibError DiskLib_CheckSectorSizeSupport(DiskLibCreateType type, uint64_t capacity,
                                            uint32_t logicalSize, uint32_t physicalSize,
                                            uint32_t mask, const char* path);
bool DiskLib_IsGarnSparseSupported(const char* path);
DiskLibError DiskLib_GetStorageBlockSizes(DiskLibHandle handle, uint32_t sizes[3]);
DiskLibError DiskLib_IsDeletable(DiskLibHandle handle, bool* deletable);
DiskLibError DiskLib_IsDigest(DiskLibHandle handle, bool* digest);
bool DiskLib_IsDiskReadOnly(DiskLibHandle handle);
const char* DiskLib_SkipSpifPrefix(const char* text, bool* skipped);
DiskLibError DiskLib_ConvertAllocationType(DiskLibHandle handle, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData);
// Lets other hosts write to the open disk, or not any more: `flags` are those of the open with
// OPEN_MULTIWRITER changed.
DiskLibError DiskLib_SetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set);

// --- Upkeep. Without a callback these wait for the end. With one they return DISKLIB_ASYNC, and it
// gets the outcome. Meanwhile writes to a sparse disk wait, so `progress` must not make any.

// Gives the sectors back to the volume, where that is supported.
DiskLibError DiskLib_Unmap(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB callback, void* clientData);
// Gives back what the disk doesn't use: in place with mode 1, else by way of a copy, which may lie
// in another folder.
DiskLibError DiskLib_Shrink(DiskLibHandle handle, DiskLibProgressFunc progress, void* progressData,
                            DiskLibCompletionCB callback, void* clientData, uint32_t mode,
                            const char* alternateDirectory);
DiskLibError DiskLib_ShrinkCancel(DiskLibHandle handle, DiskLibCompletionCB callback,
                                  void* clientData);
bool DiskLib_IsShrinkable(DiskLibHandle handle);
DiskLibError DiskLib_Defragment(DiskLibHandle handle, DiskLibProgressFunc progress,
                                void* progressData, const char* alternateDirectory);
// Locks the disk's keys for other users. Its data stays as it is.
DiskLibError DiskLib_Rekey(DiskLibHandle handle, KeySafeUserRing* ring);
DiskLibError DiskLib_RekeyByFQID(DiskLibHandle handle, const char* providerID, const char* keyID);
// Encrypts the descriptors themselves, or without a ring writes them in the clear.
DiskLibError DiskLib_ReencryptDescriptor(DiskLibHandle handle, KeySafeUserRing* ring);

// --- Creation and deletion

DiskLibError DiskLib_Create(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                            void* progressData);
DiskLibError DiskLib_CreateParamGetOrSet(DiskLibCreateParam* param, DiskLibCreateParamQuery* query);
DiskLibError DiskLib_CreateChildCreateParam(DiskLibHandle parent, const char* childFileName,
                                            DiskLibCreateParam* param);
DiskLibError DiskLib_CreateObjExtParams(const char* path, DiskLibCreateType createType,
                                        uint32_t objType, const char* policy, DDB* initialKeys,
                                        ObjExtParams** params);
// Puts a new, empty disk on top of an open one, which must not be written to any more: a child
// whose parent has changed can't be opened. Fill the parameter with DiskLib_CreateChildCreateParam.
// The code is DISKLIB_SUCCESS with sub-error 1 (ask DiskLibOk) when the chain has its last link
// now.
DiskLibError DiskLib_CreateChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                 DiskLibProgressFunc progress, void* progressData);
// Another child of the parent of a child that was opened with OPEN_PARENT.
DiskLibError DiskLib_CreateSibling(DiskLibHandle child, DiskLibCreateParam* param,
                                   DiskLibProgressFunc progress, void* progressData);
// Lets a child or a clone be encrypted as its source is, with the keys to read all of its chain.
// A record that this makes is freed with DiskLib_CleanupCryptoCreateParams.
DiskLibError DiskLib_CreateChildOrCloneCrypto(DiskLibHandle source, DiskLibCreateParam* param);
// Hands filters, sidecars and change tracking of a disk on to its copy or child, whose information
// is written too.
DiskLibError DiskLib_CloneFilters(const char* childName, DiskLibHandle source,
                                  DiskLibHandle destination, const DiskLibInfo* destinationInfo,
                                  DiskLibProgressFunc progress, void* progressData);
// Deletes the disk with everything that is its own; its parents stay.
DiskLibError DiskLib_Unlink(const char* fileName, KeySafeUserRing* cryptoParams);
DiskLibError DiskLib_UnlinkWithFlags(const char* fileName, KeySafeUserRing* cryptoParams,
                                     uint32_t flags);  // DISKLIB_UNLINK_...
// Gives the disk's descriptor another path, which nothing may have yet, and its data files the
// names that go with it. Children don't follow, and the disk itself keeps the name of its parent as
// it is. After a failure the disk is whole under its old name. DISKLIB_X_FS: the new one lies on
// another file system.
DiskLibError DiskLib_Rename(const char* source, const char* destination,
                            KeySafeUserRing* cryptoParams);
// The same, but copies the disk where it can't be renamed. For that a child must find its parents:
// move it before them.
DiskLibError DiskLib_Move(const char* source, const char* destination,
                          KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                          void* progressData);

// --- Growing, to a capacity in sectors. Only disks without a parent grow; sparse ones by whole
// grains. When it fails or is stopped the disk is as it was. `flag` has no effect. A disk that has
// children is lost to them: they don't open over a larger parent, and nothing makes it smaller
// again.

DiskLibError DiskLib_Grow(const char* fileName, KeySafeUserRing* cryptoParams, uint64_t newCapacity,
                          bool flag, DiskLibProgressFunc progress, void* progressData);
// The same for a disk that is open for writing, which has its new size when it is opened again.
// `closed` says whether the handle is gone; `newHandle` is then the disk, or NULL if it couldn't be
// opened again.
DiskLibError DiskLib_GrowWithHandle(DiskLibHandle handle, KeySafeUserRing* cryptoParams,
                                    uint64_t newCapacity, bool flag, DiskLibProgressFunc progress,
                                    void* progressData, DiskLibHandle* newHandle, bool* closed);
// For disks on the hypervisor's volumes: at once, without telling what belongs to the disk.
DiskLibError DiskLib_PreGrowExtent(DiskLibHandle handle, uint64_t newCapacity,
                                   DiskLibProgressFunc progress, void* progressData);

// --- Combining: folds neighbouring links of a chain into the lowest of them, which then reads as
// the uppermost did. Links count from the disk itself (0). All of them must be open for writing:
// open the disk with OPEN_PARENT, OPEN_LOCK and OPEN_MULTIWRITER. The caller then closes the disk,
// deletes the upper links and lets the disk above them, if there is one, name the lowest as its
// parent. When a combine fails or is stopped the disk reads as before, and the same call goes on
// with it; the links below the uppermost can't be used without it any more.

// With a chunk function this returns DISKLIB_ASYNC: the function is told whenever a piece is done,
// and the next one starts with DiskLib_CombineNextChunk. The completion function gets the outcome.
// Both run on a thread of the combine.
DiskLibError DiskLib_Combine(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                             DiskLibProgressFunc progress, void* progressData,
                             DiskLibCompletionCB completion, void* completionData,
                             DiskLibCompletionCB chunkDone, void* chunkData);
DiskLibError DiskLib_SyncCombine(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                 DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_CombineNextChunk(DiskLibHandle handle);
// The combine completes with DISKLIB_CANCELLED, if it isn't over already.
DiskLibError DiskLib_CombineCancel(DiskLibHandle handle);
// Bytes that the lowest link may grow by. `numLinks` 0: all. A rough figure is quicker, and not
// smaller.
DiskLibError DiskLib_SpaceNeededForCombine(DiskLibHandle handle, uint32_t firstLink,
                                           uint32_t numLinks, bool precise,
                                           DiskLibProgressFunc progress, void* progressData,
                                           uint64_t* bytes);
// DISKLIB_NOSPACE when there isn't enough room.
DiskLibError DiskLib_IsCombinePossible(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                       DiskLibProgressFunc progress, void* progressData);
// What remains to be done when somebody else has merged the data.
DiskLibError DiskLib_FixDescriptorAfterCombine(DiskLibHandle handle, uint32_t firstLink,
                                               uint32_t numLinks);

// --- Copies

// Copies a disk with all that its parents hold into a new disk of the record's type. The source
// must have been opened with its parents. The copy is encrypted as the source is, unless the record
// says otherwise and has the flags CREATE_CHANGE_CONFIG and CREATE_NO_FILTERS.
DiskLibError DiskLib_Clone(DiskLibHandle source, DiskLibCreateParam* param,
                           DiskLibProgressFunc progress, void* progressData);
// Copies only what the disk itself holds into a new child of its parent, or of another disk with
// the same contents.
DiskLibError DiskLib_CloneChild(DiskLibHandle source, DiskLibCreateParam* param,
                                DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_CloneChildWithDestParent(DiskLibHandle source, const char* parent,
                                              DiskLibCreateParam* param,
                                              DiskLibProgressFunc progress, void* progressData,
                                              uint32_t worldID);
// For a world of the hypervisor; 0 is none.
DiskLibError DiskLib_CloneWithWorldID(DiskLibHandle source, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData,
                                      uint32_t worldID);
DiskLibError DiskLib_CloneChildWithWorldID(DiskLibHandle source, DiskLibCreateParam* param,
                                           DiskLibProgressFunc progress, void* progressData,
                                           uint32_t worldID);
// Fills a record for a copy: 1: like the source; 2: of the types named; 3: a child of the source.
DiskLibError DiskLib_CloneCreateParam(DiskLibHandle source, uint32_t mode, const char* fileName,
                                      DiskLibAdapterType adapterType, DiskLibCreateType createType,
                                      DiskLibAllocateType allocType,
                                      DiskLibCryptoCreateParam* crypto, DiskLibCreateParam* param);
DiskLibError DiskLib_CloneCreateObjExtParams(const DiskLibInfo* source, const char* fileName,
                                             DiskLibCreateType createType, uint32_t objType,
                                             const char* policy, void* classData,
                                             DiskLibCreateFlags flags, ObjExtParams** params);
// For a copy of this type; NULL: of the source's.
DiskLibError DiskLib_SpaceNeededForClone(DiskLibHandle handle, const DiskLibCreateType* type,
                                         uint64_t* bytes);
// Between open disks; the ranges may not overlap. With `skipZeros` sectors that are zero in the
// source stay as they are in the destination.
DiskLibError DiskLib_CopyData(DiskLibHandle source, DiskLibHandle destination,
                              const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                              uint32_t worldID, DiskLibProgressFunc progress, void* progressData);
// For copies that a host made by other means.
DiskLibError DiskLib_NotifyClone(DiskLibHandle handle, const char* filters,
                                 DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_PostCloneRDM(const char* source, const char* destination,
                                  DiskLibProgressFunc progress, void* progressData);

// --- Single links of an open chain, by their offset from the disk itself (0)

DiskLibError DiskLib_GetDiskPathAtOffset(DiskLibHandle handle, int32_t offset, char** path);
DiskLibError DiskLib_GetDiskCreateTypeAtOffset(DiskLibHandle handle, int32_t offset,
                                               DiskLibCreateType* type);
DiskLibError DiskLib_GetFileAllocTypeAtOffset(DiskLibHandle handle, int32_t offset,
                                              DiskLibFileAllocationType* type);
// The open file on a volume of the hypervisor. Either result may be NULL.
DiskLibError DiskLib_GetDiskFHIDAtOffset(DiskLibHandle handle, int32_t offset, uint64_t* handleID,
                                         uint32_t* descriptor);
DiskLibError DiskLib_OpenCOWNodeAtOffset(DiskLibHandle handle, int32_t offset, uint64_t argument,
                                         void* record, uint32_t* node, uint64_t* handleID);
// Whether the links can be deleted by letting their parent take their place.
DiskLibError DiskLib_IsPromoteAllowed(DiskLibHandle handle, int32_t offset, int32_t numLinks,
                                      bool* allowed);

// Deletes the object of an archived disk, and its descriptor.
DiskLibError DiskLib_ReleaseManagedObject(const char* fileName);

// --- Parents

// Puts a chain that was opened by itself below an open child of its top link. The parent's handle
// is gone afterwards whatever this returns.
DiskLibError DiskLib_Attach(DiskLibHandle parent, DiskLibHandle child);
DiskLibError DiskLib_IsAttachPossible(DiskLibHandle parent, DiskLibHandle child);
// Lets a child name another parent, which must have the same contents.
DiskLibError DiskLib_Reparent(const char* child, const char* parent, KeySafeUserRing* ring,
                              bool markNative);
DiskLibError DiskLib_ReparentEx(const DiskLibReparentParam* param);
// Without an estimate of the space that a native snapshot shares with its parent.
DiskLibError DiskLib_ReparentSkipSpaceEstimates(const char* child, const char* parent,
                                                KeySafeUserRing* ring);
// Lets a snapshot of the storage stand alone.
DiskLibError DiskLib_RemoveNativeParent(const char* path, KeySafeUserRing* ring);
// After disks were moved to another folder: changes the paths by which a disk, or with
// `followChain` all its parents too, name their parents. `failedPath` may be NULL.
DiskLibError DiskLib_PathPrefixChange(const char* path, KeySafeUserRing* ring,
                                      const char** oldPrefixes, const char** newPrefixes,
                                      size_t count, bool followChain, char** failedPath);

// --- Other formats

// Makes a copy beside the disk: of another type, or encrypted as the record says, if it does. The
// copy takes the disk's place with a commit, or goes with a cancel; both end the context. A disk
// that was written to since the start isn't replaced: DISKLIB_CID_MISMATCH.
DiskLibError DiskLib_ConvertStart(const char* path, KeySafeUserRing* ring,
                                  const DiskLibCreateParam* param, DiskLibProgressFunc progress,
                                  void* progressData, DiskLibConvertContext** context);
DiskLibError DiskLib_ConvertCommit(DiskLibConvertContext* context);
void DiskLib_ConvertCancel(DiskLibConvertContext* context);
// The same into the disk's own type with other keys, or in the clear without any. `target` may name
// another type.
DiskLibError DiskLib_ReencryptStart(const char* path, KeySafeUserRing* ring,
                                    DiskLibCryptoCreateParam* crypto,
                                    const DiskLibCreateParam* target, DiskLibProgressFunc progress,
                                    void* progressData, DiskLibConvertContext** context);
DiskLibError DiskLib_ReencryptCommit(DiskLibConvertContext* context);
void DiskLib_ReencryptCancel(DiskLibConvertContext* context);
// Brings a disk of an old type to a current one.
DiskLibError DiskLib_MigrateLegacy(const char* path, bool monolithic, KeySafeUserRing* ring,
                                   DiskLibProgressFunc progress, void* progressData);

// --- Statistics of a host program; this library keeps none.

bool DiskLib_RegisterPyxStats(void);
void DiskLib_UnregisterPyxStats(void);
void DiskLib_UpdatePyxStats(uint32_t id, uint64_t value, uint64_t average);
// Prints the counters of disk handles, of which there are none. Returns 0.
int diskHandle_StatsLog(uint32_t level, void (*print)(const char* format, ...), ...);
}
