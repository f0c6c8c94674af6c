// What the files of the virtual-volume back end share.
//
// A volume lies on a storage array. The folder of its namespace holds what hosts keep of it: a lock
// file, which is held while the volume is open or being deleted, the cache of its metadata, and the
// placement map with the objects that have the policy of the namespace. A volume without a
// namespace has none of them. Where a namespace is a parameter it may be NULL.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/bitVector.h"
#include "base/ddb.h"
#include "base/owned.h"
#include "base/poolCtx.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "object/objBackEnd.h"
#include "object/objLibVec.h"
#include "platform/log.h"
#include "plox/ploxLibBind.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTask.h"

// Each line begins with the function that writes it.
#define PLOXOBJ_LOG(format, ...) \
    Log("OBJLIB-PLOXOBJ : %s: " format, __func__ __VA_OPT__(, ) __VA_ARGS__)
#define PLOXOBJ_WARN(format, ...) \
    Warning("OBJLIB-PLOXOBJ : %s: " format, __func__ __VA_OPT__(, ) __VA_ARGS__)

// --- Errors

inline bool PloxObjFailed(ObjLibError error) {
    return (error & 0xFF) != 0;
}
ObjLibError PloxLibToObjLibError(PloxLibError error);
ObjLibError PloxObjAIOMgrToObjLibError(AIOMgrError error);
// One result for each of `count` objects, those that aren't told being OBJLIB_UNKNOWN.
ObjLibBatchResult* PloxObjBatchResultToObjLib(const PloxLibError* codes, uint32_t codeCount,
                                              uint32_t count);

// --- Names

struct PloxObjId {
    std::string container;
    std::string volume;

    const char* c() const {
        return container.c_str();
    }
    const char* v() const {
        return volume.c_str();
    }
    // Stands for an object that isn't there, such as a disk that wasn't replicated.
    bool isNull() const;
};

ObjLibError PloxObjParseURI(const char* uri, PloxObjId* id);
char* PloxObjBuildURI(const PloxObjId& id);  // new

// "" when there is none.
std::string PloxObjGetNSPathFromUri(const char* uri);
std::string PloxObjGetNSObjUriFromPath(const char* path);
bool PloxObjIsPathPloxNamespace(const char* path);
// Of a file that isn't there yet, its folder's.
Owned<char> PloxObjCanonicalPath(const char* path);
bool PloxObjIsNamespaceDirPath(const char* path);

// --- Open objects

enum PloxObjAllocTrackState : uint32_t {
    PLOXOBJ_TRACK_NEVER = 0,
    PLOXOBJ_TRACK_FAILED = 1,
    PLOXOBJ_TRACK_RUNNING = 2,
    PLOXOBJ_TRACK_ENDED = 3,
};

// What the array told of the allocation last, while the device records what is written since.
struct PloxObjAllocation {
    PloxObjAllocTrackState state;
    uint64_t hintStart;   // nothing is allocated from here on
    uint64_t hintOffset;  // up to here; 0 or all bits set: not known
    OwnedBitVector bits;  // of units from `start` to `end`, or NULL
    uint64_t unit;
    uint64_t start;
    uint64_t end;
};

struct PloxObj : ObjLibObject {
    PloxObjId id;
    uint32_t openFlags;
    ObjClass objClass;
    AIOHandle* io;          // NULL for an object opened without I/O
    std::string nameSpace;  // "" when none was given
    std::string lockPath;   // "" without a lock
    FileIODescriptor lock;
    std::atomic<bool> isLockLost;     // a change of the lock failed, and so did the way back
    std::atomic<uint64_t> size;       // in bytes
    std::atomic<uint32_t> chunkSize;  // 0: not asked for yet
    PloxObjAllocation allocation;
    PoolCtx wrappers;                 // of requests with a completion
    std::atomic<uint32_t> sentAgain;  // those that the device has refused, until they complete
};

inline PloxObj* PloxObjOf(ObjLibObject* object) {
    return static_cast<PloxObj*>(object);
}
inline const char* PloxObjNamespaceOf(const PloxObj& object) {
    return object.nameSpace.empty() ? nullptr : object.nameSpace.c_str();
}

ObjLibError PloxObjOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object);
ObjLibError PloxObjClose(ObjLibObject* object);
uint32_t PloxObjGetOpenFlags(ObjLibObject* object);
ObjLibError PloxObjSetOpenFlags(ObjLibObject* object, uint32_t flags, bool deleteLock);
ObjLibError PloxObjCreateIODevice(const char* uri, ObjClass objClass, char** device);
ObjLibError PloxObjDeleteIODevice(const char* uri);

// --- Lock files

std::string PloxObjLockPath(const char* nameSpace, const std::string& volume);
// `flags` are those of an open object. The id is the kernel's for the file; it may be NULL.
ObjLibError PloxObjLock(const std::string& path, uint32_t flags, uint32_t action, uint32_t retries,
                        FileIODescriptor* lock, uint64_t* fileId);
ObjLibError PloxObjBECreateLockFile(const std::string& volume, const char* nameSpace);

// --- Requests

ObjLibError PloxObjQueue(ObjLibObject* object, const ObjIORequest* request);
ObjLibError PloxObjIoctl(ObjLibObject* object, const ObjIoctlRequest* request);
uint64_t PloxObjWait(ObjLibObject* object, uint32_t argument1, uint64_t argument2);
ObjLibError PloxObjIsHandleAsync(ObjLibObject* object, bool* async);
ObjLibError PloxObjSync(ObjLibObject* object);
ObjLibError PloxObjForceSyncMode(ObjLibObject* object, bool on);
ObjLibError PloxObjGetPosixFD(ObjLibObject* object, int32_t* descriptor);
size_t PloxObjWrapperSize();
// An ioctl that is done when the call returns.
ObjLibError PloxObjAskDevice(PloxObj* object, uint32_t command, void* data);

// --- Sizes

// Volumes have whole megabytes: rounds the size up for the classes whose callers don't mind.
ObjLibError PloxObjCheckSize(ObjClass objClass, uint64_t* size);
uint64_t PloxObjGetChunkSize(PloxObj* object);
ObjLibError PloxObjGetBlockSizes(ObjLibObject* object, uint32_t sizes[3]);
ObjLibError PloxObjGetMaxSize(const char* path, uint64_t* maxObjectSize, uint64_t* maxCapacity);
ObjLibError PloxObjSupportsSize(const char* path, uint64_t size);
ObjLibError PloxObjGetAllocSize(ObjLibObject* object, uint32_t flags, ObjAllocSizeInfo* info);
ObjLibError PloxObjGetAllocSizeByPath(const char* uri, uint32_t flags, ObjAllocSizeInfo* info);
ObjLibError PloxObjTruncate(ObjLibObject* object, uint64_t size, uint64_t progress);
ObjLibError PloxObjTruncateByObjID(const char* uri, uint64_t size, ObjClass objClass,
                                   uint64_t progress);
uint64_t PloxObjAllocatedMB(const PloxSpaceStatsInfo& stats);

// --- Tasks of the daemon

// A record for a task that tells the progress, if there is a record for that and it is used.
PloxLibTaskParams PloxObjTask(ObjProgress* progress);
bool PloxObjTaskProgressCB(PloxLibTaskParams* params);

// --- Metadata

PloxType PloxObjClassToPloxType(ObjClass objClass);
ObjLibError PloxObjClassToPloxKVMetadata(ObjClass objClass, DDB* metadata);
ObjClass PloxObjKVTypeToObjClass(const DDB* metadata);

ObjLibError PloxObjGetMetadata(const PloxObjId& id, const char* nameSpace, OwnedDDB* metadata);
// Of the array, without a look at the cache.
ObjLibError PloxObjFetchMetadata(const PloxObjId& id, OwnedDDB* metadata);
// Keys with an empty value are removed, those not named stay.
ObjLibError PloxObjSetMetadata(const PloxObjId& id, const char* nameSpace, const DDB* update);
PloxLibError PloxObjForgetMetadata(const std::string& volume, const char* nameSpace);

// Whether there is a parent, as for snapshots and fast clones.
bool PloxObjHasParent(const DDB* metadata);
// Which form the namespace of a path has, 1 or 2.
ObjLibError PloxObjGetObjTypeVersion(const char* path, uint32_t* version);
// The cached metadata, or NULL.
OwnedDDB PloxObjReadCache(const std::string& volume, const char* nameSpace);
// Early caches have none; FALSE also for NULL.
bool PloxObjHoldsSizes(const DDB* cached);
// Lets `change` alter what is cached now; it returns whether that is to be written. Does nothing,
// with success, where no sizes are cached.
PloxLibError PloxObjChangeSizes(const std::string& volume, const char* nameSpace,
                                const std::function<bool(DDB*)>& change);

// --- Extended parameters. The keys that back ends give them have numbers.

enum PloxObjKey : uint32_t {
    PLOXOBJ_FRIENDLY_NAME = 11,
    PLOXOBJ_GOS_TYPE = 12,
    PLOXOBJ_CREATE_TIME = 13,
    PLOXOBJ_PARENT_DESCRIPTOR = 14,  // this and the next are paths
    PLOXOBJ_DESCRIPTOR = 15,
    PLOXOBJ_NAMESPACE = 16,
    PLOXOBJ_PARENT = 17,
    PLOXOBJ_PARENT_CONTAINER = 18,
    PLOXOBJ_HRB_UUID = 31,
    PLOXOBJ_HRB_DESCRIPTION = 32,
    PLOXOBJ_HRB_CREATE_TIME = 33,
    PLOXOBJ_LOGICAL_SECTOR_SIZE = 34,
    PLOXOBJ_PHYSICAL_SECTOR_SIZE = 35,
    PLOXOBJ_ADD_VM = 36,
    PLOXOBJ_REMOVE_VM = 37,
    PLOXOBJ_VM = 38,
    PLOXOBJ_DESCRIPTOR_PATH = 47,  // the folder of the namespace
    PLOXOBJ_CONTAINER = 48,
    PLOXOBJ_SNAP_ID = 49,
    PLOXOBJ_SNAP_DELTA_BYTES = 50,
    PLOXOBJ_SNAP_POLICY = 51,
};
const char* PloxObjExtParamKeyName(uint32_t key);
// A set may be missing, the default may be NULL.
void PloxObjCopyKey(const DDB* source, const char* sourceKey, DDB* target, const char* targetKey,
                    const char* defaultValue);

// What the metadata of a volume gets from its parameters: which virtual machines use it, as a
// change of its present metadata, and all that is the same for new volumes, clones and snapshots.
void PloxObjMergeVmIds(const DDB* keys, const DDB* current, DDB* update);
void PloxObjDescribe(const DDB* keys, DDB* metadata);
void PloxObjCopySectorSizes(const DDB* keys, DDB* metadata, const char* defaultValue);

ObjLibError PloxObjCreateExtParams(const char* path, DDB* keys, ObjExtParams* params);
ObjLibError PloxObjGetExtParams(const char* uri, uint64_t basePath, ObjExtParams* params);
ObjLibError PloxObjGetExtParamsInt(const char* uri, const char* basePath, const DDB* metadata,
                                   ObjExtParams* params);
ObjLibError PloxObjCopyExtParams(const ObjExtParams* source, ObjExtParams* target);
ObjLibError PloxObjCloneExtParams(const ObjExtParams* source, const char* path, DDB* keys,
                                  uint32_t flags, ObjExtParams* target);
ObjLibError PloxObjSetExtParams(const char* uri, uint32_t mask, ObjExtParams* values,
                                void* progress, ObjPolicyCompletion* completion,
                                MsgList** messages);
// The metadata of the volume behind a namespace, or NULL.
OwnedDDB PloxObjGetConfigPloxMetadata(const char* path);

// --- The placement map of a namespace: its policy, and the objects that have it.
//
// The file exists as long as it names objects. It is locked while it is open.

struct PloxObjNPMEntry {
    std::string uri;
    ObjAllocType allocType;
};

struct PloxObjNPM {
    FileIODescriptor file;
    std::string uri;     // of the namespace
    std::string policy;  // "" when there is none
    std::vector<PloxObjNPMEntry> entries;

    PloxObjNPM() {
        FileIO_Invalidate(&file);
    }
    ~PloxObjNPM() {
        Close();
    }
    PloxObjNPM(const PloxObjNPM&) = delete;
    PloxObjNPM& operator=(const PloxObjNPM&) = delete;

    void Close();
};

std::string PloxObjGetNPMPath(const std::string& nameSpaceUri);
// ENOENT when there is no map.
ObjLibError PloxObjReadNPM(const std::string& nameSpaceUri, PloxObjNPM* map);
ObjLibError PloxObjWriteNPM(PloxObjNPM* map);
ObjLibError PloxObjAddNewObjectToNPM(const PloxObjId& id, const char* nameSpace,
                                     ObjAllocType allocType);
// ENOENT when there is no such entry.
ObjLibError PloxObjRemoveObjectFromNPM(const std::string& nameSpaceUri, const std::string& uri);
// Success also when there is no entry.
ObjLibError PloxObjUpdateNPMEntry(const std::string& nameSpaceUri, const std::string& oldUri,
                                  const std::string& newUri);

// --- Policies: documents that the array's provider understands.

ObjLibError PloxObjGetPolicy(const char* uri, char** policy);
ObjLibError PloxObjGetDefaultPolicy(const char* path, ObjClass objClass, char** policy);
ObjLibError PloxObjGetPolicyForNS(const std::string& nameSpaceUri, Owned<char>* policy);
bool PloxObjClassInheritsPolicy(const char* policy, ObjClass objClass, const char* path);
// Gives the parameters the policy of the namespace; it may have none.
ObjLibError PloxObjInheritPolicy(const char* path, ObjExtParams* params);
// A new policy where one names the replication group of its namespace without telling which.
ObjLibError PloxObjHandleRGInheritance(const char* policy, ObjClass objClass, const char* nameSpace,
                                       Owned<char>* changed);
// NULL after a failure.
Owned<char> PloxObjUpdatePolicyWithAllocType(const char* policy, ObjAllocType allocType,
                                             bool mayOverride);
bool PloxObjAsksForNamespaceGroup(const char* policy);

// A document for volumes that are made without a policy.
std::string PloxObjBuiltInProfile(bool isThin);

// --- Making and deleting

ObjLibError PloxObjCreate(ObjCreateParams* params);
ObjLibError PloxObjCreateFinalize(const char* uri, void* params);
ObjLibError PloxObjClone(ObjLibObject* object, ObjCloneParams* params, ObjExtParams* ext);
ObjLibError PloxObjRevertSnapshot(ObjLibObject* object, ObjLibObject* snapshot, uint64_t progress);
ObjLibError PloxObjCopyDiffs(ObjLibObject* target, ObjLibObject* first, ObjLibObject* second,
                             uint64_t progress);
ObjLibError PloxObjUnlink(const char* uri, uint32_t flags, const char* nameSpace);
ObjLibError PloxObjSetObjectId(ObjSetIdentityParams* params);

// --- Snapshots

ObjLibError PloxObjPrepareSnapshot(ObjLibObject* object, ObjSnapshotParams* params,
                                   ObjExtParams* ext);
ObjLibError PloxObjSnapshot(ObjLibObject* object, ObjSnapshotParams* params, ObjExtParams* ext);
ObjLibError PloxObjGetSnapshotList(const char* uri, void** list);
ObjLibError PloxObjFreeSnapshotList(void** list, uint64_t unused);

// What the array gets with a snapshot. `prepared` is what preparing it told, or NULL.
ObjLibError PloxObjSnapshotGetKVPairs(const ObjExtParams* ext, uint32_t flags,
                                      const PloxObjId& source, const DDB* prepared,
                                      OwnedDDB* metadata);

// Snapshots of several volumes can be taken together: those that are prepared between the first of
// these calls and the second one, which takes them. The word that the object layer passes, or the
// value that it gets here, is given with the parameters of each snapshot.
ObjLibError PloxObjNotifySnapshotPrepare(void* word);
ObjLibError PloxObjNotifySnapshot(void* word);
void PloxObjNotifySnapshotDone(void* word);
void PloxObjPrepareSnapAddItem(const ObjExtParams* ext, uint32_t flags, const PloxObjId& source,
                               const PloxObjId& snapshot, const DDB* prepared);
bool PloxObjCheckIfSnapped(const ObjExtParams* ext, const PloxObjId& snapshot);

// The cache in memory is on as long as somebody uses it.
void PloxObjUseMemCache();
void PloxObjLeaveMemCache();

// --- Allocation

ObjLibError PloxObjStartBlockAllocTracking(ObjLibObject* object, uint64_t granularity);
ObjLibError PloxObjEndBlockAllocTracking(ObjLibObject* object);
ObjLibError PloxObjGetAllocatedBitmap(ObjLibObject* object, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, void* bits, uint64_t unused);
ObjLibError PloxObjDiffAllocatedChunksBV(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bits);
// The size of the chunks and their number go to the last two, which are addresses of uint64_t.
ObjLibError PloxObjDiffAllocatedChunks(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                       uint64_t length, uint64_t chunkSize, void* count);
void PloxObjForgetAllocation(PloxObj* object);

// --- Many volumes at once

ObjLibError PloxObjPreOpenVec(ObjPreOpenList* list, ObjLibBatchResult** result, void* progress);
ObjLibError PloxObjGlidoraHintBegin(const char* const* uris, uint32_t count,
                                    const char* destinationHost, void* progress,
                                    ObjLibBatchResult** result);
ObjLibError PloxObjGlidoraHintCancel(const char* const* uris, uint32_t count,
                                     ObjLibBatchResult** result);
ObjLibError PloxObjGlidoraHintComplete(const char* const* uris, uint32_t count,
                                       ObjLibBatchResult** result);
ObjLibError PloxObjPlatformHintBegin(const char* const* uris, uint32_t count, uint32_t hint);
ObjLibError PloxObjPlatformHintEnd(const char* const* uris, uint32_t count, uint32_t hint);

// An empty text when the key is missing.
inline std::string PloxObjGet(const DDB* set, const char* key) {
    const Owned<char> value(set == nullptr ? nullptr : DDBGet(set, key));
    return value == nullptr ? "" : value.get();
}
inline bool PloxObjHas(const DDB* set, const char* key) {
    return set != nullptr && Owned<char>(DDBGet(set, key)) != nullptr;
}
inline std::string PloxObjParam(const DDB* keys, PloxObjKey key) {
    return PloxObjGet(keys, PloxObjExtParamKeyName(key));
}
