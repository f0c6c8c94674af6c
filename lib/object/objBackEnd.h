// What a storage back end implements. Plug-ins are built apart from the library: the order of the
// fields is part of the interface.
//
// An operation that a back end doesn't offer is NULL; the object layer then answers in its place.
#pragma once

#include "object/objLib.h"

struct PoolCtx;
struct ObjLibHandleRecord;

// Word 0 and 1 of every object that Open returns. The back end allocates it together with as many
// bytes as it is told for the object layer's record, points `record` to them, and begins them with
// the address of the object.
struct ObjLibObject {
    // Leads from an open object back to the functions that serve it, by way of the interface
    // pointer in ObjLibBE.
    const ObjLibBE* backEnd;
    // Points into the same allocation as the object, so it is never freed on its own and ends with
    // the object. Since its bytes begin with the object's address, either of the two leads to the
    // other.
    ObjLibHandleRecord* record;
};

// The table below only passes pointers to these types around, so a back end can be compiled
// against it without knowing their layout.
struct ObjLibBatchResult;
struct ObjListSetExtParamsEntry;
struct ObjPreOpenList;

extern "C" {

// A back end fills in one constant table of this type. A caller finds an operation by its offset
// alone, so inserting, removing or moving a field would make a plug-in built earlier answer the
// wrong call. Operations that take an ObjLibObject need an earlier Open; those that take an ID or
// a path work without one.
struct ObjLibBEInterface {
    bool (*Init)(void);
    void (*Exit)(void);
    // The parameters are not const because results come back in them: after ObjLib_Create,
    // objDesc.cpp reads the new object's ID from the same structure and frees it.
    ObjLibError (*Create)(ObjCreateParams* params);
    // The recordSize is what the object layer needs on top of the back end's own structure. With
    // an own structure of 64 bytes and a recordSize of 200, the back end allocates 264 bytes and
    // points `record` to byte 64. The own structure has to start with ObjLibObject, or words 0 and
    // 1 would be something else.
    ObjLibError (*Open)(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object);
    // An error therefore doesn't mean that the object is still open: a second Close, or a look at
    // its record, would touch freed memory.
    ObjLibError (*Close)(ObjLibObject* object);  // frees it in any case
    uint32_t (*GetOpenFlags)(ObjLibObject* object);
    // The string goes over to the caller: objDesc.cpp puts what ObjLib_GetUniqueID hands out into
    // an Owned.
    ObjLibError (*GetUniqueID)(const char* objectID, char** uniqueID);
    ObjLibError (*Unlink)(const char* objectID, uint32_t flags, const char* basePath);
    ObjLibError (*Queue)(ObjLibObject* object, const ObjIORequest* request);
    ObjLibError (*Ioctl)(ObjLibObject* object, const ObjIoctlRequest* request);
    uint64_t (*Wait)(ObjLibObject* object, uint32_t argument1, uint64_t argument2);
    ObjLibError (*Truncate)(ObjLibObject* object, uint64_t size, uint64_t mode);
    ObjLibError (*TruncateByObjID)(const char* objectID, uint64_t size, ObjClass objClass,
                                   uint64_t argument);
    // Bit 0 of the flags: only the logical size is needed.
    ObjLibError (*GetAllocSize)(ObjLibObject* object, uint32_t flags, ObjAllocSizeInfo* info);
    ObjLibError (*GetAllocSizeByPath)(const char* objectID, uint32_t flags, ObjAllocSizeInfo* info);
    ObjLibError (*SetAllocSize)(ObjLibObject* object, uint64_t size, ObjCompletionFn completion,
                                void* clientData);
    ObjLibError (*SupportsSize)(const char* pathOrID, uint64_t size);
    ObjLibError (*SupportsNativeSparse)(const char* path, const ObjExtParams* parent);
    ObjLibError (*IsHandleAsync)(ObjLibObject* object, bool* async);
    ObjLibError (*Sync)(ObjLibObject* object);
    ObjLibError (*ForceSyncMode)(ObjLibObject* object, bool on);
    bool (*Exists)(const char* objectID);
    ObjLibError (*CreateExtParams)(const char* path, DDB* extraKeys, ObjExtParams* params);
    ObjLibError (*GetExtParams)(const char* objectID, uint64_t flags, ObjExtParams* params);
    ObjLibError (*CopyExtParams)(const ObjExtParams* source, ObjExtParams* destination);
    ObjLibError (*CloneExtParams)(const ObjExtParams* source, const char* destinationPath,
                                  DDB* keys, uint32_t flags, ObjExtParams* destination);
    ObjLibError (*SetExtParams)(const char* objectID, uint32_t mask, ObjExtParams* values,
                                void* argument, ObjPolicyCompletion* completion,
                                MsgList** messages);
    void (*FreeExtParams)(ObjExtParams* params);  // its own part only
    ObjLibError (*PrepareSnapshot)(ObjLibObject* object, ObjSnapshotParams* params,
                                   ObjExtParams* destination);
    ObjLibError (*Snapshot)(ObjLibObject* object, ObjSnapshotParams* params,
                            ObjExtParams* destination);
    ObjLibError (*RevertSnapshot)(ObjLibObject* object, ObjLibObject* snapshot, uint64_t argument);
    ObjLibError (*GetSnapshotList)(const char* objectID, void** list);
    ObjLibError (*FreeSnapshotList)(void** list, uint64_t argument);
    ObjLibError (*GetAllocatedBitmap)(ObjLibObject* object, uint64_t offset, uint64_t length,
                                      uint64_t blockSize, void* bitmap, uint64_t argument);
    ObjLibError (*DiffAllocatedChunksBV)(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bitVector);
    ObjLibError (*DiffAllocatedChunks)(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                       uint64_t length, uint64_t chunkSize, void* chunks);
    ObjLibError (*CopyDiffs)(ObjLibObject* a, ObjLibObject* b, ObjLibObject* c, uint64_t argument);
    ObjLibError (*Clone)(ObjLibObject* object, ObjCloneParams* params, ObjExtParams* destination);
    ObjLibError (*CreateIODevice)(const char* objectID, ObjClass objClass, char** device);
    ObjLibError (*DestroyIODevice)(const char* objectID);
    ObjLibError (*GetDefaultPolicy)(const char* path, ObjClass objClass, char** policy);
    // The 3 is only a note to the reader, as an array parameter is a plain pointer in C and C++.
    // The caller has to bring room for three values, and the compiler doesn't check it.
    ObjLibError (*GetBlockSizes)(ObjLibObject* object, uint32_t sizes[3]);
    ObjLibError (*GetMaxSizeInfo)(const char* path, uint64_t* maxObjectSize, uint64_t* maxCapacity);
    ObjLibError (*SetReadMirror)(const char* objectID, uint32_t index);
    ObjLibError (*ListSetExtParams)(ObjListSetExtParamsEntry* entries, uint32_t count,
                                    void* argument);
    ObjLibError (*SetOpenFlags)(ObjLibObject* object, uint32_t flags, bool set);
    ObjLibError (*GenerateURI)(const char* path, const char* uuid, char** uri);
    ObjLibError (*CreateFinalize)(const char* objectID, void* argument);
    // The three operations of this group can succeed as a call and still fail for an object. The
    // returned error covers the call, while the errors of the objects are in the result, which the
    // caller releases with ObjLib_FreeBatchResult. With a single ID, as in objDesc.cpp, the one to
    // look at is errors[0].
    ObjLibError (*GlidoraHintBegin)(const char* const* objectIDs, uint32_t count,
                                    const char* destinationHost, void* context,
                                    ObjLibBatchResult** result);
    ObjLibError (*GlidoraHintCancel)(const char* const* objectIDs, uint32_t count,
                                     ObjLibBatchResult** result);
    ObjLibError (*GlidoraHintComplete)(const char* const* objectIDs, uint32_t count,
                                       ObjLibBatchResult** result);
    const char* (*Err2MsgString)(uint64_t code);
    ObjLibError (*SnapshotHint)(uint32_t objectNumber, bool begin);
    ObjLibError (*SetObjectId)(ObjSetIdentityParams* params);
    ObjLibError (*GetPolicy)(const char* objectID, char** policy);
    ObjLibError (*IoctlByObjectID)(const char* objectID, const ObjIoctlRequest* request);
    ObjLibError (*IoctlByObjectIDVec)(const char* const* objectIDs, uint32_t count,
                                      const ObjIoctlRequest* request, ObjLibBatchResult** result);
    bool (*InitAsync)(void);
    void (*ExitAsync)(void);
    ObjLibError (*SetWrappedHandle)(ObjLibObject* object, ObjHandle wrapped);
    ObjLibError (*GetWrappedHandle)(ObjLibObject* object, ObjHandle* wrapped);
    void (*ThreadExit)(void);
    ObjLibError (*IsCapabilitySupportedByObjID)(const char* objectID, const ObjExtParams* params,
                                                const char* capability, bool* capable);
    // Unlike the batch operations above, this one and PlatformHintEnd have no result list, so one
    // error has to speak for all the IDs.
    ObjLibError (*PlatformHintBegin)(const char* const* objectIDs, uint32_t count, uint32_t hint);
    ObjLibError (*PlatformHintEnd)(const char* const* objectIDs, uint32_t count, uint32_t hint);
    ObjLibError (*GetCryptoKey)(ObjLibObject* object, void* argument1, void* argument2,
                                void* argument3);
    ObjLibError (*GetDataOffset)(ObjLibObject* object, uint64_t* offset);
    ObjLibError (*GetPosixFD)(ObjLibObject* object, int32_t* descriptor);
    ObjLibError (*IsLegacyUri)(const char* objectID, bool* legacy);
    ObjLibError (*LegacyUri2New)(const char* path, const char* legacyID, char** newID);
    ObjLibError (*StartBlockAllocTracking)(ObjLibObject* object, uint64_t argument);
    ObjLibError (*EndBlockAllocTracking)(ObjLibObject* object);
    ObjLibError (*PreOpenVec)(ObjPreOpenList* list, ObjLibBatchResult** result, void* progress);
    bool (*AreInSameDatastore)(const char* fileSystemID1, const char* fileSystemID2);
    ObjLibError (*NotifySnapshotPrepare)(void* context);
    ObjLibError (*NotifySnapshot)(void* context);
    // Has no return value, so a back end can't refuse at this point; an objection has to come from
    // one of the two calls before.
    void (*NotifySnapshotDone)(void* context);
    ObjLibError (*DemoteWritableSnapshot)(const char* objectID);
    ObjLibError (*GetObjectUuidFromUniqueId)(const char* uniqueID, char** uuid);
    ObjLibError (*GetObjTypeVersion)(const char* path, uint32_t* version);
    ObjLibError (*GetNsObjUsageByPath)(const char* path, uint64_t* used, uint64_t* provisioned);
    ObjLibError (*Resize)(const char* objectID, uint64_t size);
    // An operation added after this one leaves all earlier offsets as they are.
    ObjLibError (*UnlinkExt)(void* record);
};
// With pointers of 8 bytes the table has 664 bytes. This catches a field that was added or dropped
// by accident, but not two fields that changed places, because the size stays the same then.
static_assert(sizeof(ObjLibBEInterface) == 83 * sizeof(void*));

// Ties a name to a table of functions. It holds bare pointers, so the strings, lists and table
// behind them must live as long as the back end is in use; for the built-in ones they are
// constants with static lifetime.
struct ObjLibBE {
    const char* name;
    const ObjLibBEInterface* interface;
    const char* const* capabilities;  // ended by NULL, or NULL itself
    // The five built-in back ends set it to nullptr.
    void* reserved;
    const char* const* classes;  // the same; without any the back end takes every class
};

// In C++ a const object at namespace scope is private to its source file unless it was declared
// extern before. These declarations make the definitions in objBackEnds.cpp visible to the rest of
// the program.
extern const ObjLibBE fileBE;
extern const ObjLibBE encFileBE;
extern const ObjLibBE encObjBE;
extern const ObjLibBE pmemObjBE;
extern const ObjLibBE ploxObjBE;
}
