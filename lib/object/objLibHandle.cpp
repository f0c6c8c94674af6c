// Open objects: the table of handles, opening and closing, and requests on them.
#include "object/objLib.h"
#include "object/objLibInt.h"
#include "platform/log.h"
#include "thread/mxUser.h"
#include "thread/rbtInt32.h"

namespace {

// Opens and closes objects and carries calls on a handle to the back end behind it. ObjLib_Open
// enters the record of the back end's object in a tree; later calls build an ObjLibUse, which
// finds the record and counts it in use, and then go through a slot of the back end's interface.
// Requests with a completion pass through Submit, which puts ObjLibRequestDone in its place so
// that the handle stays counted until the result arrives. The state's lock covers the tree and the
// open counts, and is released before a back end is called.
constexpr uint32_t verbose = 11;

// Under the lock.
ObjLibHandleRecord* Find(const ObjLibState* state, ObjHandle handle) {
    // The tree has signed keys, so a handle above 0x7FFFFFFF becomes a negative one. Inserting and
    // closing cast in the same way, which is what lets such a handle be found again.
    const RbtInt32Node* node = RbtInt32_Find(state->handles, static_cast<int32_t>(handle));
    return node == nullptr ? nullptr : static_cast<ObjLibHandleRecord*>(node->value);
}

// Looks at the type byte alone, so OBJLIB_QUEUED (1 << 16 | 1 = 0x10001) and OBJLIB_PENDING (15)
// count as failures too. Where a request may be under way, test for those two first.
bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Logs a failed call on a handle; the format takes the function's name, the handle, the text and
// the number of the error.
ObjLibError Logged(ObjLibError error, const char* format, const char* function, ObjHandle handle) {
    // Without its exception, a request that was merely queued would be logged as failed.
    // OBJLIB_PENDING has no exception here, so ObjLib_SetAllocSize returns it without coming this
    // way.
    if (Failed(error) && error != OBJLIB_QUEUED && error != OBJLIB_NOT_INITED) {
        Log(format, function, handle, ObjLib_Err2String(error), error);
    }
    return error;
}

// Takes the wrapper from the handle's own pool, so it has to go back while the record still
// exists. The handle must already be counted in use, and that count passes to the completion if
// the request goes on.
ObjLibCompletionWrapper* Wrap(ObjLibHandleRecord* record, ObjCompletionFn completion,
                              void* clientData) {
    auto* wrapper = static_cast<ObjLibCompletionWrapper*>(PoolCtx_Get(&record->wrappers));
    *wrapper = {completion, record, clientData};
    return wrapper;
}

// True when ObjLibRequestDone has run or is going to, so that the wrapper and the use count are
// its to give back. After any other result the caller must give them back itself.
bool WillComplete(ObjLibError error) {
    return error == OBJLIB_QUEUED || error == OBJLIB_PENDING;
}

// Hands a request to the back end, a copy of it with this layer's completion when it has one.
template <typename Request, typename Slot>
ObjLibError Submit(ObjHandle handle, const Request* request, Slot ObjLibBEInterface::*slot) {
    ObjLibUse use(handle);
    // The interface is reached through the record, so it may be asked for only once error() has
    // shown that there is one.
    const Slot operation = use.error() == OBJLIB_SUCCESS ? use.interface()->*slot : nullptr;
    if (operation == nullptr) {
        const ObjLibError error = use.error() != OBJLIB_SUCCESS ? use.error() : OBJLIB_UNSUPPORTED;
        return ObjLibAnswer(error, request->token, request->completion, request->clientData);
    }
    // With no completion to replace, the back end gets the caller's own request, and `use` covers
    // the handle until the call returns.
    if (request->completion == nullptr) {
        return operation(use.object(), request);
    }
    ObjLibCompletionWrapper* wrapper = Wrap(use.record(), request->completion, request->clientData);
    // The caller's request is const and keeps its own completion. The copy lives on this stack, so
    // a back end that goes on after returning can't hold on to its address.
    Request own = *request;
    own.completion = ObjLibRequestDone;
    own.clientData = wrapper;
    const ObjLibError error = operation(use.object(), &own);
    // The completion may already have run on another thread or inside the call, so the wrapper
    // must not be touched on this path. Keep only forgets the record and leaves the count to
    // ObjLibRequestDone.
    if (WillComplete(error)) {
        use.Keep();
    } else {
        PoolCtx_Release(wrapper);
    }
    return error;
}

}  // namespace

// Without a state or a matching handle the record stays NULL: the destructor then does nothing,
// but object() and interface() would go through a null pointer. Check error() before using them.
ObjLibUse::ObjLibUse(ObjHandle handle) {
    const ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        mError = OBJLIB_NOT_INITED;
        return;
    }
    // Finding and counting happen under one hold of the lock, so ObjLib_Close can't take the
    // handle out of the tree between the two.
    const MXUserExclGuard locked(state->lock);
    mRecord = Find(state, handle);
    mError = mRecord == nullptr ? OBJLIB_INVALID : OBJLIB_SUCCESS;
    if (mRecord != nullptr) {
        mRecord->inUse++;
    }
}

// With a completion, the error is reported there with 0 bytes and the caller sees OBJLIB_QUEUED,
// just as for a request that fails later. The completion runs on the calling thread before this
// returns, so it must not need a lock that the caller holds.
ObjLibError ObjLibAnswer(ObjLibError error, uint32_t token, ObjCompletionFn completion,
                         void* clientData) {
    if (completion == nullptr) {
        return error;
    }
    completion(clientData, token, 0, error);
    return OBJLIB_QUEUED;
}

void ObjLibRequestDone(void* clientData, uint32_t token, uint64_t bytes, ObjLibError error) {
    // Copied first, because the wrapper is gone before the caller's completion is called.
    const ObjLibCompletionWrapper wrapper = *static_cast<ObjLibCompletionWrapper*>(clientData);
    if (wrapper.record == nullptr) {
        delete static_cast<ObjLibCompletionWrapper*>(clientData);
    } else {
        // The pool lies in the record, so the wrapper goes back while the handle still counts as
        // in use. After the decrement the record isn't touched again, and the caller's completion
        // runs with this request no longer counted.
        PoolCtx_Release(clientData);
        wrapper.record->inUse--;
    }
    wrapper.completion(wrapper.clientData, token, bytes, error);
}

ObjLibError ObjLibCloseObject(ObjLibHandleRecord* record) {
    ObjLibObject* object = record->object;
    const auto Close = object->backEnd->interface->Close;
    if (Close == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    // The wrappers' pool is part of the record, which goes away with the object in Close, so it
    // has to be emptied before that call.
    PoolCtx_FreeAll(&record->wrappers);
    const ObjLibError error = Close(object);
    if (Failed(error)) {
        Log("OBJLIB-LIB: Failed to close object %p : %s (%lu).\n", static_cast<void*>(object),
            ObjLib_Err2String(error), error);
    }
    return error;
}

// Takes one record at a time out of the tree and closes it with the lock released, so a back end
// that closes another handle on the way can take the lock itself. Open counts are ignored: a
// handle with three references is closed once, for good.
void ObjLibCloseAll(ObjLibState* state) {
    for (;;) {
        ObjLibHandleRecord* record;
        {
            // The newest first: an encrypted object before the one that it wraps.
            const MXUserExclGuard locked(state->lock);
            RbtInt32Node* node = RbtInt32_Prev(state->handles, nullptr);
            if (node == nullptr) {
                return;
            }
            record = static_cast<ObjLibHandleRecord*>(node->value);
            RbtInt32_Remove(state->handles, node);
        }
        const auto Wait = record->object->backEnd->interface->Wait;
        // Lets requests that are still under way finish before their object and wrappers are
        // freed.
        if (record->inUse > 0 && Wait != nullptr) {
            Wait(record->object, 0, 0);
        }
        ObjLibCloseObject(record);
    }
}

// Chooses the back end, has it open the object, and only then gives out a handle. On failure
// `*handle` is left as it was.
ObjLibError ObjLib_Open(const ObjOpenParams* params, ObjHandle* handle) {
    ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (params == nullptr || params->objectID == nullptr) {
        return OBJLIB_INVALID;
    }
    ObjType type = ObjLibTypeOfID(params->objectID);
    Log_Level(verbose,
              "OBJLIB-LIB: Opening '%s': basePath='%s' type=%s class=%s openFlags=%#x "
              "openAction=%#x\n",
              params->objectID, params->basePath, ObjLib_Type2Str(type),
              ObjLib_ObjClassToString(params->objClass), params->openFlags, params->openAction);
    // A key ring for an object that isn't of an encrypted type selects the encrypting back end
    // instead. The lock checks below see the new type, so OBJ_OPEN_NO_LOCK on a plox object with a
    // key ring is refused.
    if (params->keyRing != nullptr && type != OBJ_TYPE_ENCFILE && type != OBJ_TYPE_ENCOBJ) {
        type = OBJ_TYPE_ENCOBJ;
    }
    if ((params->openFlags & OBJ_OPEN_NO_LOCK) != 0) {
        if (type != OBJ_TYPE_PLOX) {
            Log("OBJLIB-LIB: OBJ_OPEN_NO_LOCK is not supported for type '%s'\n",
                ObjLib_Type2Str(type));
            return OBJLIB_UNSUPPORTED;
        }
    } else if ((params->openFlags & OBJ_OPEN_SESSION_LOCK) != 0 && type != OBJ_TYPE_BREL) {
        Log("OBJLIB-LIB: OBJ_OPEN_SESSION_LOCK is not supported for type '%s'\n",
            ObjLib_Type2Str(type));
        return OBJLIB_UNSUPPORTED;
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    if (interface == nullptr || interface->Open == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    ObjLibObject* object;
    // The back end allocates its object with this many extra bytes for the record, so one block
    // holds both and Close frees them together.
    const ObjLibError error = interface->Open(params, sizeof(ObjLibHandleRecord), &object);
    if (Failed(error)) {
        return error;
    }
    ObjLibHandleRecord* record = object->record;
    // Called without a check for NULL, so a back end that can open must also provide GetOpenFlags.
    record->openFlags = interface->GetOpenFlags(object);
    record->inUse = 0;
    record->openCount = 1;
    PoolCtx_Init(&record->wrappers, sizeof(ObjLibCompletionWrapper));
    {
        const MXUserExclGuard locked(state->lock);
        // Skips 0, which stands for no handle, and numbers still in the tree. After 0xFFFFFFFF the
        // counter wraps to 0 and moves on to 1, or to the next free number if 1 is still open.
        do {
            state->lastHandle++;
        } while (state->lastHandle == 0 || Find(state, state->lastHandle) != nullptr);
        RbtInt32_Insert(state->handles, static_cast<int32_t>(state->lastHandle), record);
        *handle = state->lastHandle;
    }
    Log_Level(verbose, "OBJLIB-LIB: Opened '%s': handle=%d\n", params->objectID, *handle);
    return OBJLIB_SUCCESS;
}

// Drops one reference, and closes the object with the last. `*handle` becomes 0 only then, and
// does so even if the back end's Close fails, since the handle has left the tree by that time.
ObjLibError ObjLib_Close(ObjHandle* handle) {
    ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (handle == nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjHandle closed = *handle;
    Log_Level(verbose, "OBJLIB-LIB: Closing handle=%d\n", closed);
    ObjLibHandleRecord* record;
    {
        const MXUserExclGuard locked(state->lock);
        RbtInt32Node* node = RbtInt32_Find(state->handles, static_cast<int32_t>(closed));
        if (node == nullptr) {
            return OBJLIB_INVALID;
        }
        record = static_cast<ObjLibHandleRecord*>(node->value);
        // After one open and one ObjLib_RefObjectHandle the count is 2: the first close makes it 1
        // and returns here, the second makes it 0 and goes on.
        if (--record->openCount > 0) {
            return OBJLIB_SUCCESS;
        }
        RbtInt32_Remove(state->handles, node);
    }
    *handle = 0;
    const ObjLibError error = ObjLibCloseObject(record);
    if (!Failed(error)) {
        Log_Level(verbose, "OBJLIB-LIB: Closed handle=%d\n", closed);
    }
    return error;
}

// Each success needs a further ObjLib_Close on the same number, as no new handle is made.
ObjLibError ObjLib_RefObjectHandle(ObjHandle handle) {
    const ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    const MXUserExclGuard locked(state->lock);
    ObjLibHandleRecord* record = Find(state, handle);
    if (record == nullptr) {
        return OBJLIB_INVALID;
    }
    record->openCount++;
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_Queue(ObjHandle handle, const ObjIORequest* request) {
    return Submit(handle, request, &ObjLibBEInterface::Queue);
}

ObjLibError ObjLib_Ioctl(ObjHandle handle, const ObjIoctlRequest* request) {
    return Submit(handle, request, &ObjLibBEInterface::Ioctl);
}

// Returns 0 for an unknown handle and for a back end that has no Wait, so 0 alone doesn't show
// that anything was waited for.
uint32_t ObjLib_Wait(ObjHandle handle, uint32_t argument1, uint64_t argument2) {
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s: %s : %d\n", "ObjLib_Wait", ObjLib_Err2String(use.error()), handle);
        return 0;
    }
    const auto Wait = use.interface()->Wait;
    return Wait == nullptr ? 0 : static_cast<uint32_t>(Wait(use.object(), argument1, argument2));
}

// Builds a request of one segment without a completion, which Submit passes on unwrapped. The
// request and its segment live on this stack and are valid only until the call returns.
ObjLibError ObjLib_Pread(ObjHandle handle, void* buffer, uint64_t length, uint64_t offset) {
    const struct iovec entry = {buffer, length};
    const ObjIORequest request = {
        .entries = &entry, .count = 1, .write = 0, .offset = offset, .length = length};
    return ObjLib_Queue(handle, &request);
}

ObjLibError ObjLib_Pwrite(ObjHandle handle, const void* buffer, uint64_t length, uint64_t offset) {
    // An iovec has one pointer type for both directions, hence the cast; `write = 1` marks the
    // buffer as a source.
    const struct iovec entry = {const_cast<void*>(buffer), length};
    const ObjIORequest request = {
        .entries = &entry, .count = 1, .write = 1, .offset = offset, .length = length};
    return ObjLib_Queue(handle, &request);
}

ObjLibError ObjLib_Truncate(ObjHandle handle, uint64_t size, uint64_t mode) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::Truncate, size, mode),
                  "OBJLIB-LIB: %s: Failed to truncate handle %d: %s (0x%lx).\n", "ObjLib_Truncate",
                  handle);
}

ObjLibError ObjLib_GetAllocSize(ObjHandle handle, uint32_t flags, ObjAllocSizeInfo* info) {
    if (info == nullptr) {
        return OBJLIB_INVALID;
    }
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::GetAllocSize, flags, info),
                  "OBJLIB-LIB: %s: Failed to get size of backend object %d : %s(%lu).\n",
                  "ObjLib_GetAllocSize", handle);
}

ObjLibError ObjLib_GetSize(ObjHandle handle, uint64_t* size) {
    if (size == nullptr) {
        return OBJLIB_INVALID;
    }
    // Zeroed so that `*size` becomes 0, not a stray value, when the call fails before a back end
    // has filled it in.
    ObjAllocSizeInfo info = {};
    const ObjLibError error =
        Logged(ObjLibCall(handle, &ObjLibBEInterface::GetAllocSize, 1U, &info),
               "OBJLIB-LIB: %s :Failed to get logical size of backend object %d : %s(%lu).\n",
               "ObjLib_GetSize", handle);
    *size = info.logicalSize;
    return error;
}

// Follows the same steps as Submit, but with separate arguments in place of a request, and so with
// token 0 for an early error.
ObjLibError ObjLib_SetAllocSize(ObjHandle handle, uint64_t size, ObjCompletionFn completion,
                                void* clientData) {
    ObjLibUse use(handle);
    const auto SetAllocSize =
        use.error() == OBJLIB_SUCCESS ? use.interface()->SetAllocSize : nullptr;
    if (SetAllocSize == nullptr) {
        return ObjLibAnswer(use.error() != OBJLIB_SUCCESS ? use.error() : OBJLIB_UNSUPPORTED, 0,
                            completion, clientData);
    }
    ObjLibCompletionWrapper* wrapper =
        completion == nullptr ? nullptr : Wrap(use.record(), completion, clientData);
    const ObjLibError error = SetAllocSize(
        use.object(), size, completion == nullptr ? nullptr : ObjLibRequestDone, wrapper);
    if (completion != nullptr && WillComplete(error)) {
        use.Keep();
        return error;
    }
    PoolCtx_Release(wrapper);
    // OBJLIB_PENDING would pass for a failure in Logged, so it is returned without a log line.
    return error == OBJLIB_PENDING
               ? error
               : Logged(error,
                        "OBJLIB-LIB: %s: Failed to allocate more blocks for backend object %d : "
                        "%s(%lu).\n",
                        "ObjLib_SetAllocSize", handle);
}

ObjLibError ObjLib_IsHandleAsync(ObjHandle handle, bool* async) {
    if (async == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::IsHandleAsync, async),
                  "OBJLIB-LIB: %s: Failed to determine if handle '%d' is asynchronous: %s(%lu).\n",
                  "ObjLib_IsHandleAsync", handle);
}

ObjLibError ObjLib_Sync(ObjHandle handle) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::Sync),
                  "OBJLIB-LIB: %s: Failed to sync object %d disk state with memory state: "
                  "%s(%lu).\n",
                  "ObjLib_Sync", handle);
}

ObjLibError ObjLib_ForceSyncMode(ObjHandle handle, bool on) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::ForceSyncMode, on),
                  "OBJLIB-LIB: %s: Failed to set sync mode on handle %d: %s (%lu).\n",
                  "ObjLib_ForceSyncMode", handle);
}

// Asks the back end each time, not the record's copy, which ObjLib_Open fills in once. The slot
// returns flags and not an error, so it can't go through ObjLibCall.
ObjLibError ObjLib_GetOpenFlags(ObjHandle handle, uint32_t* flags) {
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS) {
        return use.error();
    }
    *flags = use.interface()->GetOpenFlags(use.object());
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_SetOpenFlags(ObjHandle handle, uint32_t flags, bool set) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::SetOpenFlags, flags, set),
                  "OBJLIB-LIB: %s: Failed to set open flags handle %d: %s (%lu).\n",
                  "ObjLib_SetOpenFlags", handle);
}

ObjLibError ObjLib_GetBlockSizes(ObjHandle handle, uint32_t sizes[3]) {
    if (sizes == nullptr) {
        return OBJLIB_INVALID;
    }
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::GetBlockSizes, sizes),
                  "OBJLIB-LIB: %s: Failed to get block sizes for handle %d: %s (%lu).\n",
                  "ObjLib_GetBlockSizes", handle);
}

ObjLibError ObjLib_GetDataOffset(ObjHandle handle, uint64_t* offset) {
    return ObjLibCall(handle, &ObjLibBEInterface::GetDataOffset, offset);
}

ObjLibError ObjLib_GetCryptoKey(ObjHandle handle, void* argument1, void* argument2,
                                void* argument3) {
    return ObjLibCall(handle, &ObjLibBEInterface::GetCryptoKey, argument1, argument2, argument3);
}

// Returns -1 for every failure. An object without a descriptor is an ordinary case, so the results
// that a caller may expect when probing are not logged.
int32_t ObjLib_GetPosixFD(ObjHandle handle) {
    int32_t descriptor = -1;
    const ObjLibError error = ObjLibCall(handle, &ObjLibBEInterface::GetPosixFD, &descriptor);
    if (error == OBJLIB_SUCCESS) {
        return descriptor;
    }
    if (error != OBJLIB_UNSUPPORTED && error != OBJLIB_INVALID && error != OBJLIB_NOT_INITED) {
        Log("OBJLIB-LIB:  GetPosixFD failed: %s (0x%lx).\n", ObjLib_Err2String(error), error);
    }
    return -1;
}

ObjLibError ObjLib_StartBlockAllocTracking(ObjHandle handle, uint64_t argument) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::StartBlockAllocTracking, argument),
                  "OBJLIB-LIB:  %s: Start disk allocation tracking of %d failed:: %s (%lu)\n",
                  "ObjLib_StartBlockAllocTracking", handle);
}

ObjLibError ObjLib_EndBlockAllocTracking(ObjHandle handle) {
    return Logged(ObjLibCall(handle, &ObjLibBEInterface::EndBlockAllocTracking),
                  "OBJLIB-LIB:  %s: End disk allocation tracking of %d failed: %s (%lu)\n",
                  "ObjLib_EndBlockAllocTracking", handle);
}

ObjLibError ObjLib_GetObjTypeFromHandle(ObjHandle handle, ObjType* type) {
    if (type == nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s : no object type for handle %d: %s\n", "ObjLib_GetObjTypeFromHandle",
            handle, ObjLib_Err2String(use.error()));
        return use.error();
    }
    *type = ObjLibTypeOfObject(use.object());
    return OBJLIB_SUCCESS;
}
