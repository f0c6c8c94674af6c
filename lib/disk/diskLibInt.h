// What the pieces of the disk library share behind its interface.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/poolCtx.h"
#include "disk/diskLib.h"
#include "disk/diskLibProgressInt.h"
#include "platform/log.h"

struct ChainInfo;
struct DiskChain;
struct DiskLinkInfo;
struct DiskLibLegacyInfo;
struct DynArray;
struct HashTable;
struct IOVector;
struct KeySafeUserRing;
struct ObjCreateParams;

// An open disk. The pointers to companions belong to companionHooksInt.h.
struct DiskLibHandleInt {
    DiskChain* chain;
    DiskLibOpenFlags openFlags;
    uint32_t numIOs;  // these three change atomically
    uint32_t numSplitIOs;
    uint32_t numMergedIOs;
    PoolCtx requestPool;
    void* changeTracker;
    void* vdfm;
    DiskLibHandleInt* digest;
    void* filtLib;
    void* sidecars;
    DiskLibHandleInt* next;
    bool mwHandoff;
};

// Sectors needed on one file system by an operation.
struct DiskLibSpaceReqList {
    char* fileSystemID;
    char* path;
    uint64_t sectors;
    DiskLibSpaceReqList* next;
};

struct DiskLibSpaceUsedNode {
    char* key;  // the file system
    uint64_t bytes;
};

struct DiskLibRestorePolicyCtx {
    DiskLibCompletionCB callback;
    void* clientData;
    DiskLibHandle handle;
};

// 2 MiB that read as zeros, while the library is started.
constexpr size_t diskLibZeroBufferSize = 0x200000;
extern const void* diskLibZeroBuffer;
// Lets a vector write zeros: over this one stretch of them, however long it is.
void DiskLibPointAtZeros(IOVector* vector);

// One entry of the log in the form of this library: the component as it is written, with its
// blanks ("LIB   ", "LINK  ", "CHAIN "), then the function, then the text.
#define DISKLIB_LOG(level, component, format, ...) \
    Log_Level(level, "DISKLIB-" component ": %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

// Logs why something is refused and returns the error.
template <typename... Arguments>
DiskLibError DiskLibRefuse(DiskLibError error, const char* format, Arguments... arguments) {
    Log(format, arguments...);
    return error;
}

extern "C" {

// --- Start-up (diskLib.cpp)

bool DiskLibIsInitialized(void);
uint64_t DiskLibAdjOvhdMem(int64_t amount);
void DiskLibAddHandleToList(DiskLibHandle handle);
void DiskLibRemoveDiskHandle(DiskLibHandle handle);
bool DiskLibHandleIsValid(DiskLibHandle handle);
// Closes the chain, if it still has one, and frees the handle, which is on no list any more.
DiskLibError DiskLibCloseChainOfHandle(DiskLibHandle handle);
void DiskLibShrinkLockAcquire(void);  // around changes of diskLibMiscOptions.maxMergedGrains
void DiskLibShrinkLockRelease(void);

// --- Opening, reading, information

// `checkCapacity`: refuse what the host can't use. `info` and `chainInfo` may be NULL.
DiskLibError DiskLibOpenInt(const DiskLibOpenParam* param, bool checkCapacity, bool skipObjParams,
                            DiskLibHandle* handle, DiskLibInfo** info, ChainInfo** chainInfo);
DiskLibError DiskLibGetInfo(DiskLibHandle handle, DiskLibInfo** info, bool wantPartitions,
                            bool skipObjParams, ChainInfo** chainInfo);
DiskLibError DiskLibSetGeometry(DiskLibHandle handle, const DiskLibGeometry* geometry, bool bios,
                                bool wholeChain, bool delayed);
uint32_t DiskLibRequestSize(void);  // of a record in a handle's request pool
bool DiskLibIOVIsValid(const IOVector* vector);
// The partitions of the device behind a partitioned device's link, and whether that device still
// has the partitions that the disk was made from.
DiskLibError DiskLibGetPartitionList(const DiskLinkInfo* link, DiskLibPartitionList** list);
DiskLibError DiskLibPartitionedDeviceSanity(DiskLibHandle handle, const ChainInfo* info);
void DiskLibAsyncDone(void* result, DiskLibError error);  // stores the error in *result
// Synchronous, with the signatures that partition tables are read and written through.
bool DiskLibReadSectors(void* handle, uint64_t sector, uint64_t count, void* buffer);
bool DiskLibWriteSectors(void* handle, uint64_t sector, uint64_t count, const void* buffer);

// --- Disk database. `wholeChain`: refuse on a partial chain; `delayed`: write with the next
// change.

DiskLibError DiskLibDBGet(DiskLibHandle handle, const char* key, bool wholeChain, char** value);
DiskLibError DiskLibDBSet(DiskLibHandle handle, const char* key, const char* value, bool wholeChain,
                          bool delayed);
DiskLibError DiskLibDBRemove(DiskLibHandle handle, const char* key, bool delayed);
bool DiskLibDBGetUint32(DiskLibHandle handle, const char* key, bool wholeChain, uint32_t* value);
DiskLibError DiskLibDBCopyEntry(DiskLibHandle source, DiskLibHandle destination, const char* key,
                                bool wholeChain, bool delayed);
DiskLibError DiskLibDBCopy(DiskLibHandle source, DiskLibHandle destination, bool allDelayed,
                           uint32_t copyFlags);
DiskLibError DiskLibChainDBSet(const char* path, const char* key, const char* value, bool baseOnly);
HashTable* DiskLibDelimitedStringToHashTable(const char* text, char delimiter, bool stripSpif);
char* DiskLibHashTableToDelimitedString(const HashTable* items, char delimiter);
DiskLibError DiskLibIsDirty(DiskLibHandle handle, bool* dirty);

// --- Types and conversions

DiskLibCreateType DiskLibStr2CreateType(const char* name);    // DISKLIB_CREATE_INVALID when unknown
const char* DiskLibCreateTypeStr(DiskLibCreateType type);     // NULL for a type without a name
DiskLibAdapterType DiskLibStr2AdapterType(const char* name);  // 0 when unknown
char* DiskLibAdapterType2Str(DiskLibAdapterType type);
const char* DiskLibAllocateType2Str(DiskLibAllocateType type);
bool DiskLibIsLinkThinlyAllocated(const DiskLinkInfo* info);
bool DiskLibIsObjTypeSupported(DiskLibCreateType createType, uint32_t objType);
DiskLibError DiskLibGetDefaultObjType(const char* path, DiskLibCreateType createType,
                                      uint32_t* objType);
uint32_t DiskLibFlagsToObjFlags(DiskLibOpenFlags flags);

// --- Identity and paths

DiskLibError DiskLibUpdateContentIDInt(DiskLibHandle handle, uint32_t contentID);
bool DiskLibIsValidUUIDText(const char* text);
DiskLibError DiskLibGetParentFullPathInt(const char* childPath, const char* parentName,
                                         bool canonicalise, char** path);
DiskLibError DiskLibGetParentPath(const char* childPath, const char* parentFileNameHint,
                                  const char* nativeParentHint, char** path);
DiskLibError DiskLibGetRelativeFilePath(const char* reference, const char* file, char** name);
char* DiskLibSanitizeFileName(const char* path);  // safe for logs
void DiskLibSetLastBrokenFile(const char* name);
// A content ID for a change of the disk: never one with a meaning of its own, nor one of the
// others.
uint32_t DiskLibGenerateContentID(uint32_t current, uint32_t parentCID);
// 32 hexadecimal digits that end with the content ID.
void DiskLibGenerateLongContentID(uint32_t contentID, char text[33]);

// --- Space

void DiskLibInternal_AddToSpaceReqList(DiskLibSpaceReqList** list, const char* path,
                                       uint64_t sectors);
void DiskLibInternal_DeleteSpaceReqList(DiskLibSpaceReqList* list);
DiskLibError DiskLibCheckFreeSpace(const DiskLibCreateParam* param);
bool DiskLibSupportsSize(const char* path, uint64_t bytes, bool useDirectory);
DiskLibError DiskLibGetMaxSizeInfo(const char* path, bool useDirectory, uint64_t* maxFileSize,
                                   uint64_t* maxCapacity);
DiskLibError DiskLibIsCapacitySupported(uint64_t capacity, DiskLibCreateType createType,
                                        bool useDirectory, const char* path);
DiskLibError DiskLibAddToSpaceUsedNodeArray(const char* key, uint64_t bytes, DynArray* nodes);

// --- Properties and small services

DiskLibError DiskLibUnlinkDescriptor(const char* path);  // a missing file is a success
void DiskLibRestoreDiskPolicyCB(void* context, DiskLibError error);
DiskLibError DiskLibFilesExist(uint32_t count, const char* const* paths);
void DiskLibFreeLegacyInfo(DiskLibLegacyInfo* info);
DiskLibError DiskLibGetAppropriateCipher(const KeySafeUserRing* ring, const CryptoCipher** cipher);
DiskLibError DiskLibCreateUserRingFromCipherCtx(const CryptoSectorCipherCtx* context,
                                                KeySafeUserRing** ring);
DiskLibError DiskLibCopySectorSize(DiskLibHandle source, DiskLibHandle destination);
DiskLibError DiskLibIsDeletable(DiskLibHandle handle, const char* key, bool wholeChain,
                                bool* deletable);
DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle handle, const char* filter, bool* dirty);
DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages);

// --- Creation

// The pipeline behind DiskLib_Create. `cloneTarget`: somebody else writes all the data.
DiskLibError DiskLibCreateInt(DiskLibCreateParam* param, bool cloneTarget, bool writeEncoding,
                              uint32_t encoding, DiskLibProgressFunc progress, void* progressData);
void DiskLibDumpCreateParam(DiskLibCreateParam* param, bool asChild);
DiskLibError DiskLibCreateObjExtParamsInt(const char* path, DiskLibCreateType createType,
                                          uint32_t objType, uint32_t objClass, const char* policy,
                                          DDB* initialKeys, ObjExtParams** params);
// A new object, with the permissions that the options ask for; of `replace`, an existing one loses
// its contents. The object's id may change.
DiskLibError DiskLibCreateObj(ObjCreateParams* request, const char* hintFile, bool replace);
// A plain file with the permissions that the options ask for.
DiskLibError DiskLibCreateFile(const char* path, const char* hintFile, bool replace);
}

struct DiskLibInfoDeleter {
    void operator()(DiskLibInfo* info) const {
        DiskLib_FreeInfo(info);
    }
};
using OwnedDiskLibInfo = std::unique_ptr<DiskLibInfo, DiskLibInfoDeleter>;
