// One handle-based interface to storage, over interchangeable back ends.
//
// An object is named by an id: a plain path, which the file back end serves, or a URI that begins
// with the name of its back end and "://". Opened, it is a number. Any thread may call everything
// here; completions run on whatever thread the back end completes on, and no lock of this layer is
// held while a back end or a completion runs.
//
// A call for which the object's back end has no operation gives OBJLIB_UNSUPPORTED, one before
// ObjLib_Init OBJLIB_NOT_INITED. Results returned through pointers are new and belong to the caller
// unless said otherwise.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

#include "base/ddb.h"
#include "object/objLibError.h"

struct KeySafeUserRing;
struct MsgList;
struct ObjLibBE;
struct ObjLibBEInterface;
struct PluginLdrPlugin;

typedef uint32_t ObjHandle;  // 0 is never one

typedef uint32_t ObjType;
constexpr ObjType OBJ_TYPE_FILE = 1;
constexpr ObjType OBJ_TYPE_PLOX = 2;
constexpr ObjType OBJ_TYPE_BREL = 3;
constexpr ObjType OBJ_TYPE_ENCFILE = 4;
constexpr ObjType OBJ_TYPE_RERO = 5;
constexpr ObjType OBJ_TYPE_PMEM = 6;
constexpr ObjType OBJ_TYPE_ENCOBJ = 7;
constexpr ObjType OBJ_TYPE_FIRST_PLUGIN = 8;
constexpr ObjType OBJ_TYPE_NONE = UINT32_MAX;

// What an object is for. Back ends may add classes behind these.
typedef uint32_t ObjClass;
constexpr ObjClass OBJ_CLASS_INVALID = 0;
constexpr ObjClass OBJ_CLASS_VDISK = 1;
constexpr ObjClass OBJ_CLASS_SNAPSHOT = 2;
constexpr ObjClass OBJ_CLASS_NAMESPACE = 3;
constexpr ObjClass OBJ_CLASS_SWAP = 4;
constexpr ObjClass OBJ_CLASS_GENERIC = 5;
constexpr ObjClass OBJ_CLASS_MEMORY = 6;
constexpr ObjClass OBJ_CLASS_DIGEST = 7;
constexpr ObjClass OBJ_CLASS_SIDECAR = 8;
constexpr ObjClass OBJ_CLASS_QEBPERSIST = 9;

typedef uint32_t ObjAllocType;
constexpr ObjAllocType OBJ_ALLOC_NONE = 0;
constexpr ObjAllocType OBJ_ALLOC_THICK = 1;
constexpr ObjAllocType OBJ_ALLOC_EAGER_ZEROED_THICK = 2;
constexpr ObjAllocType OBJ_ALLOC_ZEROED_THICK = 3;
constexpr ObjAllocType OBJ_ALLOC_THIN = 4;

// Flags of an open beside the access bits of FileIO.
constexpr uint32_t OBJ_OPEN_NO_IO = 0x20000;  // a handle without storage behind it
constexpr uint32_t OBJ_OPEN_NO_LOCK = 0x800000;
constexpr uint32_t OBJ_OPEN_SESSION_LOCK = 0x1000000;
constexpr uint32_t OBJ_OPEN_RELEASE_ON_CLOSE = 0x2000000;

extern "C" {

typedef void (*ObjCompletionFn)(void* clientData, uint32_t token, uint64_t bytes,
                                ObjLibError error);

// How far a long operation of a back end is. The caller keeps the record until the operation ends.
struct ObjProgress {
    void* clientData;
    uint64_t isUsed;                          // 0: nobody looks at the record
    uint64_t done;                            // set by the back end
    uint64_t total;                           // what `done` counts up to
    bool (*function)(ObjProgress* progress);  // FALSE cancels; may be NULL
};

struct ObjOpenParams {
    const char* objectID;
    uint32_t openFlags;
    uint32_t openAction;  // FileIOOpenAction
    uint32_t lockRetries;
    const char* ioManager;     // NULL for "Simple"
    const char* basePath;      // where back ends look for files that they keep beside the object
    KeySafeUserRing* keyRing;  // an object behind it is encrypted
    ObjClass objClass;
};

struct ObjIORequest {
    const struct iovec* entries;
    uint32_t count;
    uint32_t write;
    uint64_t offset;
    uint64_t length;
    uint32_t token;  // goes back to the completion
    ObjCompletionFn completion;
    void* clientData;
};

struct ObjIoctlRequest {
    uint64_t reserved;
    uint32_t token;
    ObjCompletionFn completion;
    void* clientData;
    uint32_t command;
    void* data;
};

// What back ends are told of a disk's object.
constexpr uint32_t OBJ_EXTENT_IS_NEW = 0x1;
constexpr uint32_t OBJ_PARENT_ABANDONED = 0x8000000;  // by a combine: others may take it over

// What an object was made with, or is to be made with. Freed with ObjLib_FreeExtParams.
struct ObjExtParams {
    char* policy;
    ObjType objType;
    ObjClass objClass;
    ObjAllocType allocType;
    DDB* keys;  // of the back end: its name, a dot and the key
    uint8_t sparse;
    int64_t backEndNumbers[2];  // -1: not set
    char* backEndText;
    uint32_t backEndFlags;
    char* path;                // for which the record was made
    KeySafeUserRing* keyRing;  // not owned
    uint8_t backEndByte;
    uint64_t backEndLong;
};

struct ObjCreateParams {
    char* objectID;  // a back end may replace it by the id that the object got
    uint64_t size;
    uint64_t extraSize;
    uint32_t openAction;
    uint32_t access;  // also the flags of an open that follows
    uint32_t mode;
    bool applyMode;  // against the umask
    ObjExtParams* extParams;
    ObjProgress progress;
};

struct ObjAllocSizeInfo {
    uint64_t logicalSize;
    uint64_t allocatedSize;
    uint64_t others[5];  // of some back ends; the caller starts with zeros
};

// Flags of a snapshot.
constexpr uint32_t OBJ_SNAPSHOT_WRITABLE = 0x1;
constexpr uint32_t OBJ_SNAPSHOT_DISCARD = 0x2;       // prepared, but not wanted
constexpr uint32_t OBJ_SNAPSHOT_UNREFERENCED = 0x4;  // no descriptor will name it
constexpr uint32_t OBJ_SNAPSHOT_CREATE_LOCK = 0x8;   // of the source, when it is missing
constexpr uint32_t OBJ_SNAPSHOT_REMOVE_LOCK = 0x10;  // of the source, before anything else

// The first step makes the snapshot's object and names it; the second one takes the snapshot.
struct ObjSnapshotParams {
    ObjExtParams* destination;
    uint32_t priority;
    uint32_t flags;
    ObjProgress progress;
    char* objectID;             // of the snapshot: a result of the first step, needed by the second
    uint64_t logicalSize;       // these three are results of the first step, and new
    uint64_t allocatedSize;     // in bytes, as the one before
    DDB* metadata;              // of the object that the snapshot is taken of
    const char* namespacePath;  // the folder where that object will be
    const char* parentPath;     // for the back end
    bool lockFileCreated;       // a result of the second step
    void (*completion)(ObjSnapshotParams* params);
    void* clientData;
    ObjLibError result;
};

constexpr uint32_t OBJ_CLONE_FAST = 0x1;  // shares its data with the source
constexpr uint32_t OBJ_CLONE_UNMANAGED = 0x2;

struct ObjCloneParams {
    char* objectID;  // of the new object, which the back end stores here
    ObjAllocType allocType;
    uint32_t flags;
    ObjExtParams* destination;
    ObjProgress progress;
};

// The snapshots of an object, or what was cloned from it. Freed with ObjLib_FreeSnapshotList.
struct ObjLibSnapshotList {
    ObjType type;
    uint32_t count;
    struct {
        char* objectID;
        ObjExtParams* params;  // NULL when they can't be told
    } entries[];
};

struct ObjSetIdentityParams {
    const char* currentID;
    const char* newID;  // optional, of the same type
    const char* namespacePath;
};

struct ObjBackendNames {
    uint32_t count;
    char** names;
};

struct ObjPolicyCompletion {
    void* clientData;
    void (*function)(void* clientData, uint32_t token, uint64_t bytes, MsgList* messages,
                     ObjLibError error);
};

// --- Start and end. Calls pair up; the last one closes every handle that is still open.

bool ObjLib_Init(void);
ObjLibError ObjLib_Exit(void);

// --- Errors

uint32_t ObjLib_GetErrorType(ObjLibError error);
const char* ObjLib_Err2MsgString(ObjLibError error);
const char* ObjLib_Err2String(ObjLibError error);
uint32_t ObjLib_GetBEErrorType(const char* backEnd);
bool ObjLib_IsErrorBEType(ObjLibError error, const char* backEnd);
ObjLibError ObjLib_MakeBEError(const char* backEnd, uint64_t code);

// --- Back ends, classes and capabilities

bool ObjLib_RegisterBE(const ObjLibBE* backEnd, ObjType type);
bool ObjLib_RegisterDynamicBE(const ObjLibBE* backEnd, PluginLdrPlugin* plugin);
const ObjLibBEInterface* ObjLib_GetInterface(ObjType type);
const char* ObjLib_Type2Str(ObjType type);
ObjType ObjLib_Str2Type(const char* name);  // OBJ_TYPE_NONE when unknown
bool ObjLib_IsType(ObjType type, const char* name);
bool ObjLib_IsTypeValid(ObjType type);
ObjLibError ObjLib_GetBackendNames(ObjBackendNames** names);
void ObjLib_FreeBackendNames(ObjBackendNames** names);
bool ObjLib_ObjClassValid(ObjClass objClass);
const char* ObjLib_ObjClassToString(ObjClass objClass);
ObjClass ObjLib_StringToObjClass(const char* name);
bool ObjLib_ObjClassValidForBackend(ObjClass objClass, ObjType type);
ObjLibError ObjLib_ObjClassValidForBackendByPath(const char* path, DDB* keys, ObjClass objClass,
                                                 ObjType type, bool* valid);
bool ObjLib_IsCapabilitySupported(ObjType type, const char* capability);
// Exactly one of id and parameters is given.
ObjLibError ObjLib_IsCapabilitySupportedByObjID(const char* objectID, const ObjExtParams* params,
                                                const char* capability, bool* capable);
bool ObjLib_TestHooksAvailable(void);

// --- Handles

ObjLibError ObjLib_Open(const ObjOpenParams* params, ObjHandle* handle);
// Sets *handle to 0 with the last reference. Requests in flight must be over.
ObjLibError ObjLib_Close(ObjHandle* handle);
ObjLibError ObjLib_RefObjectHandle(ObjHandle handle);

// Without a completion the request is done when the call returns. With one, OBJLIB_QUEUED means
// that it was or will be called once; any other result is final. The request stays the caller's.
ObjLibError ObjLib_Queue(ObjHandle handle, const ObjIORequest* request);
ObjLibError ObjLib_Ioctl(ObjHandle handle, const ObjIoctlRequest* request);
uint32_t ObjLib_Wait(ObjHandle handle, uint32_t argument1, uint64_t argument2);
ObjLibError ObjLib_Pread(ObjHandle handle, void* buffer, uint64_t length, uint64_t offset);
ObjLibError ObjLib_Pwrite(ObjHandle handle, const void* buffer, uint64_t length, uint64_t offset);

ObjLibError ObjLib_Truncate(ObjHandle handle, uint64_t size, uint64_t mode);
ObjLibError ObjLib_GetAllocSize(ObjHandle handle, uint32_t flags, ObjAllocSizeInfo* info);
ObjLibError ObjLib_GetSize(ObjHandle handle, uint64_t* size);
ObjLibError ObjLib_SetAllocSize(ObjHandle handle, uint64_t size, ObjCompletionFn completion,
                                void* clientData);
ObjLibError ObjLib_IsHandleAsync(ObjHandle handle, bool* async);
ObjLibError ObjLib_Sync(ObjHandle handle);
ObjLibError ObjLib_ForceSyncMode(ObjHandle handle, bool on);
ObjLibError ObjLib_GetOpenFlags(ObjHandle handle, uint32_t* flags);
ObjLibError ObjLib_SetOpenFlags(ObjHandle handle, uint32_t flags, bool set);
ObjLibError ObjLib_GetBlockSizes(ObjHandle handle, uint32_t sizes[3]);
ObjLibError ObjLib_GetDataOffset(ObjHandle handle, uint64_t* offset);
ObjLibError ObjLib_GetCryptoKey(ObjHandle handle, void* argument1, void* argument2,
                                void* argument3);
int32_t ObjLib_GetPosixFD(ObjHandle handle);  // -1 when there is none
ObjLibError ObjLib_StartBlockAllocTracking(ObjHandle handle, uint64_t argument);
ObjLibError ObjLib_EndBlockAllocTracking(ObjHandle handle);
ObjLibError ObjLib_GetObjTypeFromHandle(ObjHandle handle, ObjType* type);

// --- Ids and paths

ObjLibError ObjLib_GetObjType(const char* objectID, ObjType* type);
bool ObjLib_IsFile(const char* objectID);
bool ObjLib_IsPlox(const char* objectID);
bool ObjLib_IsBrel(const char* objectID);
char* ObjLib_GetURIPrefix(ObjType type);
// The volume root of a path on the hypervisor's volumes.
ObjLibError ObjLib_PathToVCFSRoot(const char* path, bool fallBack, char** root);
// The back end that keeps new objects for a path: by the file system of its volume.
ObjLibError ObjLib_PathToType(const char* path, ObjType* type);
int64_t ObjLib_GetFreeSpace(const char* path);  // in bytes, -1 after a failure
ObjLibError ObjLib_GetNameSpaceObjectUniqueIdFromPath(const char* path, char** uniqueID);
bool ObjLib_AreInSameDatastore(const char* path1, const char* path2);
ObjLibError ObjLib_GenerateURI(const char* path, ObjType type, const char* uuid, char** uri);
ObjLibError ObjLib_IsLegacyUri(const char* objectID, bool* legacy);
ObjLibError ObjLib_LegacyUri2New(const char* path, const char* legacyID, char** newID);
ObjLibError ObjLib_GetUniqueID(const char* objectID, char** uniqueID);
ObjLibError ObjLib_GetObjTypeVersion(const char* path, const ObjType* type, uint32_t* version);
ObjLibError ObjLib_GetNsObjUsageByPath(const char* path, uint64_t* used, uint64_t* provisioned);

// --- Extended parameters and policies

ObjLibError ObjLib_CreateExtParams(const char* path, ObjType type, ObjClass objClass,
                                   ObjAllocType allocType, const char* policy, DDB* extraKeys,
                                   ObjExtParams** params);
ObjLibError ObjLib_GetExtParams(const char* objectID, uint64_t flags, ObjExtParams** params);
ObjLibError ObjLib_GetExtParamsEx(const char* objectID, uint64_t flags, ObjExtParams** params);
ObjLibError ObjLib_CopyExtParams(const ObjExtParams* source, ObjExtParams** destination);
// Flag 2 clones the object alone, without paths.
ObjLibError ObjLib_CloneExtParams(const ObjExtParams* source, const char* sourcePath,
                                  const char* destinationPath, ObjType destinationType,
                                  ObjClass destinationClass, const char* policy, DDB* keys,
                                  uint32_t flags, ObjExtParams** params);
void ObjLib_FreeExtParams(ObjExtParams** params);
// Bit 0 of the mask selects the policy, the others are the back end's.
ObjLibError ObjLib_SetExtParams(const char* objectID, uint32_t mask, ObjExtParams* values,
                                void* argument, ObjPolicyCompletion* completion,
                                MsgList** messages);
ObjLibError ObjLib_SetPolicyWithObjClass(const char* objectID, const char* policy,
                                         ObjClass objClass, void* argument,
                                         ObjPolicyCompletion* completion, MsgList** messages);
ObjLibError ObjLib_SetPolicy(const char* objectID, const char* policy, void* argument,
                             ObjPolicyCompletion* completion, MsgList** messages);
ObjLibError ObjLib_GetPolicy(const char* objectID, char** policy);
ObjLibError ObjLib_GetDefaultPolicy(const char* path, ObjType type, ObjClass objClass,
                                    char** policy);
ObjLibError ObjLib_UpdateVmId(const char* sourceID, const char* destinationID);

// --- Management

ObjLibError ObjLib_Create(ObjCreateParams* params);
ObjLibError ObjLib_CreateAndOpen(const char* path, uint32_t action, uint32_t access, uint32_t mode,
                                 ObjClass objClass, ObjAllocType allocType,
                                 KeySafeUserRing* keyRing, ObjHandle* handle);
ObjLibError ObjLib_CreateAndOpenEx(const char* path, uint32_t action, uint32_t access,
                                   uint32_t mode, ObjClass objClass, ObjAllocType allocType,
                                   const char* policy, KeySafeUserRing* keyRing, DDB* keys,
                                   char** objectID, ObjHandle* handle);
// Creates the destination and copies the contents. What a failure leaves of it is deleted.
ObjLibError ObjLib_Copy(ObjHandle source, ObjCreateParams* destination);
ObjLibError ObjLib_Unlink(const char* objectID, uint32_t flags, const char* basePath);
ObjLibError ObjLib_UnlinkExt(void* record);
ObjLibError ObjLib_CreateFinalize(const char* objectID, void* argument);
ObjLibError ObjLib_CreateIODevice(const char* objectID, ObjClass objClass, char** device);
ObjLibError ObjLib_DestroyIODevice(const char* objectID);
bool ObjLib_Exists(const char* objectID);
ObjLibError ObjLib_SetObjectId(ObjSetIdentityParams* params);
ObjLibError ObjLib_SetReadMirror(const char* objectID, uint32_t index);
ObjLibError ObjLib_IoctlByObjectID(const char* objectID, const ObjIoctlRequest* request);
const char* ObjLibIoctlCmdToString(int32_t command);

ObjLibError ObjLib_TruncateByObjID(const char* objectID, uint64_t size, ObjClass objClass,
                                   uint64_t argument);
ObjLibError ObjLib_Resize(const char* objectID, uint64_t size);
ObjLibError ObjLib_GetAllocSizeByPath(const char* objectID, uint32_t flags, ObjAllocSizeInfo* info);
ObjLibError ObjLib_GetAllocSizeFromPathAndUUID(const char* path, const char* uuid,
                                               uint64_t* allocatedSize);
ObjLibError ObjLib_SupportsSize(const char* pathOrID, uint64_t size);
// Either pointer may be NULL.
ObjLibError ObjLib_GetMaxSizeInfo(const char* path, uint64_t* maxObjectSize, uint64_t* maxCapacity);
ObjLibError ObjLib_SupportsNativeSparse(const char* childPath, const ObjExtParams* parent,
                                        ObjType* type);

ObjLibError ObjLib_PrepareSnapshot(ObjHandle handle, ObjSnapshotParams* params);
ObjLibError ObjLib_Snapshot(ObjHandle handle, ObjSnapshotParams* params);
ObjLibError ObjLib_RevertSnapshot(ObjHandle handle, ObjHandle snapshot, uint64_t argument);
ObjLibError ObjLib_GetSnapshotList(const char* objectID, void** list);
ObjLibError ObjLib_FreeSnapshotList(void** list, uint64_t argument);
ObjLibError ObjLib_Clone(ObjHandle handle, ObjCloneParams* params);
ObjLibError ObjLib_DemoteWritableSnapshot(const char* objectID);
ObjLibError ObjLib_GetObjectUuidFromUniqueId(ObjType type, const char* uniqueID, char** uuid);

// The arguments behind the handles are the back end's.
ObjLibError ObjLib_GetAllocatedBitmap(ObjHandle handle, uint64_t offset, uint64_t length,
                                      uint64_t blockSize, void* bitmap, uint64_t argument);
ObjLibError ObjLib_DiffAllocatedChunksBV(ObjHandle handle, ObjHandle base, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bitVector);
ObjLibError ObjLib_DiffAllocatedChunks(ObjHandle handle, ObjHandle base, uint64_t offset,
                                       uint64_t length, uint64_t chunkSize, void* chunks);
ObjLibError ObjLib_CopyDiffs(ObjHandle a, ObjHandle b, ObjHandle c, uint64_t argument);
}
