// Calls on several objects at once, which must have the same back end, and on every back end.
#pragma once

#include "object/objLib.h"

// One result for each object, in the order of their ids. Freed with ObjLib_FreeBatchResult.
struct ObjLibBatchResult {
    ObjLibError* errors;
    uint32_t count;
};

struct ObjMoveDataExtent {  // in bytes
    uint64_t sourceOffset;
    uint64_t length;
    uint64_t destinationOffset;
};

struct ObjMoveProgress {
    uint64_t bytesMoved;
    bool (*function)(ObjMoveProgress* progress);  // may be NULL; FALSE cancels
};

struct ObjListSetExtParamsEntry {
    const char* objectID;
    uint32_t mask;
    ObjExtParams* values;
    ObjLibError result;
};

struct ObjPreOpenEntry {
    const char* objectID;
    ObjClass objClass;
};
struct ObjPreOpenList {
    uint32_t count;
    ObjPreOpenEntry entries[];
};

// How many of the objects are ready to be opened.
struct ObjBatchProgress {
    void* clientData;
    uint64_t done;  // set by the back end, as the next
    uint64_t total;
    uint32_t periodMs;                             // between two calls of the function
    uintptr_t pollClasses;                         // where it runs
    void (*function)(ObjBatchProgress* progress);  // may be NULL
};

extern "C" {

void ObjLib_InitBatchResult(ObjLibBatchResult** result, int32_t count, ObjLibError initial);
void ObjLib_FreeBatchResult(ObjLibBatchResult* result);
// Whether the call and each of its parts succeeded, or failed with an error that is tolerated. The
// result is freed.
bool ObjLib_IsBatchResultSuccess(ObjLibError overall, const ObjLibError* tolerated,
                                 uint32_t numTolerated, const char* const* objectIDs,
                                 uint32_t count, ObjLibBatchResult* result, const char* operation);

// --- Hints that objects are about to be used from another host, or in another way

ObjLibError ObjLib_GlidoraHintBegin(const char* const* objectIDs, uint32_t count,
                                    const char* destinationHost, void* context,
                                    ObjLibBatchResult** result);
ObjLibError ObjLib_GlidoraHintCancel(const char* const* objectIDs, uint32_t count,
                                     ObjLibBatchResult** result);
ObjLibError ObjLib_GlidoraHintComplete(const char* const* objectIDs, uint32_t count,
                                       ObjLibBatchResult** result);
ObjLibError ObjLib_PlatformHintBegin(const char* const* objectIDs, uint32_t count, uint32_t hint);
ObjLibError ObjLib_PlatformHintEnd(const char* const* objectIDs, uint32_t count, uint32_t hint);
ObjLibError ObjLib_SnapshotHint(ObjType type, uint32_t objectNumber, bool begin);

// --- One operation for many objects

ObjLibError ObjLib_PreOpenVec(ObjPreOpenList* list, ObjLibBatchResult** result, void* progress);
// The batch result is there when the completion runs.
ObjLibError ObjLib_IoctlByObjectIDVec(const char* const* objectIDs, uint32_t count,
                                      const ObjIoctlRequest* request, ObjLibBatchResult** result);
// Each entry gets a result of its own.
ObjLibError ObjLib_ListSetExtParams(ObjListSetExtParamsEntry* entries, int32_t count,
                                    void* argument);

// --- Every back end

ObjLibError ObjLib_NotifySnapshotPrepare(void** context);
ObjLibError ObjLib_NotifySnapshot(void* context);
void ObjLib_NotifySnapshotDone(void* context);
bool ObjLib_InitAsync(void);
ObjLibError ObjLib_ExitAsync(void);

// --- Wrapped objects. Those that wrap nothing stand for themselves.

// Puts the inner object under the wrapping one, whose handle then takes its place.
ObjLibError ObjLib_SetWrappedHandle(ObjHandle wrapping, ObjHandle* inner);
ObjLibError ObjLib_GetWrappedHandle(ObjHandle wrapping, ObjHandle* inner);

// Lets the hypervisor move data between open objects, at most `maximum` bytes at a time. `source`
// may be 0. What was moved before a failure stays.
ObjLibError ObjLib_MoveData(ObjHandle source, ObjHandle destination,
                            const ObjMoveDataExtent* extents, uint32_t count, uint32_t option,
                            ObjMoveProgress* progress, uint32_t flag, uint64_t maximum);
}
