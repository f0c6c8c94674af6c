#include "object/objLibVec.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/util.h"
#include "object/moveDataInt.h"
#include "object/objLibInt.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"

namespace {

bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// The back end that all objects share.
template <typename IdOf>
ObjLibError CommonBackEnd(uint32_t count, const char* caller, IdOf idOf,
                          const ObjLibBEInterface** interface) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (count == 0) {
        return OBJLIB_INVALID;
    }
    const ObjType type = ObjLibTypeOfID(idOf(0));
    for (uint32_t i = 1; i < count; i++) {
        const ObjType other = ObjLibTypeOfID(idOf(i));
        if (other != type) {
            Warning(
                "OBJLIB-LIB: %s : failed as objects belong to different ObjLib backends (%s : "
                "%s)\n",
                caller, ObjLib_Type2Str(type), ObjLib_Type2Str(other));
            return OBJLIB_INVALID;
        }
    }
    *interface = ObjLib_GetInterface(type);
    return *interface != nullptr ? OBJLIB_SUCCESS : OBJLIB_INVALID;
}

template <typename Slot, typename... Arguments>
ObjLibError Hint(const char* caller, const char* const* objectIDs, uint32_t count,
                 ObjLibError withoutSlot, Slot ObjLibBEInterface::*slot, Arguments... arguments) {
    if (objectIDs == nullptr && ObjLibGetState() != nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjLibBEInterface* interface = nullptr;
    ObjLibError error = CommonBackEnd(
        count, caller, [&](uint32_t i) { return objectIDs[i]; }, &interface);
    if (Failed(error)) {
        return error;
    }
    const Slot operation = interface->*slot;
    if (operation == nullptr) {
        return withoutSlot;
    }
    error = operation(objectIDs, count, arguments...);
    if (Failed(error)) {
        Log("OBJLIB-LIB: %s : failed for %u objects with %s : (%lu).\n", caller, count,
            ObjLib_Err2String(error), error);
    }
    return error;
}

template <typename Slot>
Slot Operation(ObjType type, Slot ObjLibBEInterface::*slot) {
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    return interface != nullptr ? interface->*slot : nullptr;
}

// --- Moving data

ObjLibError Ask(ObjHandle handle, uint32_t command, void* data) {
    const ObjIoctlRequest request = {.command = command, .data = data};
    return ObjLib_Ioctl(handle, &request);
}

ObjLibError GetFileHandle(ObjHandle handle, const char* which, uint64_t* fileHandle) {
    const ObjLibError error = Ask(handle, IOCTLCMD_GARN_GET_FILE_HANDLE, fileHandle);
    if (Failed(error)) {
        Log("OBJLIB-LIB: %s: Can't get %s object file handle: %s\n", "ObjLib_MoveData", which,
            ObjLib_Err2String(error));
    }
    return error;
}

// What one call to the kernel may move.
uint64_t Budget(ObjHandle source, ObjHandle destination, uint64_t maximum) {
    uint32_t sizes[2] = {};
    if (source == 0 || Failed(Ask(source, IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE, &sizes[0]))) {
        sizes[0] = 0;
    }
    if (Failed(Ask(destination, IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE, &sizes[1]))) {
        sizes[1] = 0;
    }
    return std::max<uint64_t>(maximum, std::min(sizes[0], sizes[1]));
}

// How far the extents have been moved.
struct Position {
    const ObjMoveDataExtent* extents;
    uint32_t count;
    uint32_t index = 0;
    uint64_t offset = 0;  // in that extent

    void Fill(KernelMoveData* block, uint64_t budget) const {
        block->numEntries = 0;
        uint64_t start = offset;
        for (uint32_t i = index;
             i < count && block->numEntries < std::size(block->entries) && budget > 0; i++) {
            const ObjMoveDataExtent& extent = extents[i];
            const uint64_t length = std::min(extent.length - start, budget);
            block->entries[block->numEntries++] = {length, extent.sourceOffset + start,
                                                   extent.destinationOffset + start};
            budget -= length;
            start = 0;
        }
    }

    // How many of the bytes belong to the entries that were worked on.
    uint64_t Advance(const KernelMoveData& block) {
        uint64_t left = block.bytesMoved;
        const uint32_t done = std::min<uint32_t>(block.entriesDone, block.numEntries);
        for (uint32_t i = 0; i < done; i++) {
            const uint64_t step = std::min<uint64_t>(block.entries[i].length, left);
            left -= step;
            offset += step;
            if (offset < extents[index].length) {
                break;
            }
            index++;
            offset = 0;
        }
        return block.bytesMoved - left;
    }
};

}  // namespace

// --- Batch results

void ObjLib_InitBatchResult(ObjLibBatchResult** result, int32_t count, ObjLibError initial) {
    if (result == nullptr) {
        return;
    }
    const size_t entries = static_cast<size_t>(std::max(count, 0));
    auto* batch = static_cast<ObjLibBatchResult*>(UtilSafeCalloc0(1, sizeof(ObjLibBatchResult)));
    batch->errors =
        static_cast<ObjLibError*>(UtilSafeCalloc0(std::max<size_t>(entries, 1), sizeof initial));
    batch->count = static_cast<uint32_t>(entries);
    std::fill_n(batch->errors, entries, initial);
    *result = batch;
}

void ObjLib_FreeBatchResult(ObjLibBatchResult* result) {
    if (result != nullptr) {
        free(result->errors);
        free(result);
    }
}

bool ObjLib_IsBatchResultSuccess(ObjLibError overall, const ObjLibError* tolerated,
                                 uint32_t numTolerated, const char* const* objectIDs,
                                 uint32_t count, ObjLibBatchResult* result, const char* operation) {
    const auto isFine = [&](ObjLibError error) {
        return !Failed(error) ||
               std::find(tolerated, tolerated + numTolerated, error) != tolerated + numTolerated;
    };
    bool success = isFine(overall);
    if (success && !Failed(overall) && result != nullptr) {
        for (uint32_t i = 0; i < std::min(count, result->count) && success; i++) {
            success = isFine(result->errors[i]);
            if (!success) {
                Warning("%s: %s returned error for object '%s': %s.\n", __func__, operation,
                        objectIDs[i], ObjLib_Err2String(result->errors[i]));
            }
        }
    }
    ObjLib_FreeBatchResult(result);
    return success;
}

// --- Hints

ObjLibError ObjLib_GlidoraHintBegin(const char* const* objectIDs, uint32_t count,
                                    const char* destinationHost, void* context,
                                    ObjLibBatchResult** result) {
    if (destinationHost == nullptr && ObjLibGetState() != nullptr) {
        return OBJLIB_INVALID;
    }
    return Hint(__func__, objectIDs, count, OBJLIB_UNSUPPORTED,
                &ObjLibBEInterface::GlidoraHintBegin, destinationHost, context, result);
}

ObjLibError ObjLib_GlidoraHintCancel(const char* const* objectIDs, uint32_t count,
                                     ObjLibBatchResult** result) {
    return Hint(__func__, objectIDs, count, OBJLIB_UNSUPPORTED,
                &ObjLibBEInterface::GlidoraHintCancel, result);
}

ObjLibError ObjLib_GlidoraHintComplete(const char* const* objectIDs, uint32_t count,
                                       ObjLibBatchResult** result) {
    return Hint(__func__, objectIDs, count, OBJLIB_UNSUPPORTED,
                &ObjLibBEInterface::GlidoraHintComplete, result);
}

ObjLibError ObjLib_PlatformHintBegin(const char* const* objectIDs, uint32_t count, uint32_t hint) {
    return Hint(__func__, objectIDs, count, OBJLIB_SUCCESS, &ObjLibBEInterface::PlatformHintBegin,
                hint);
}

ObjLibError ObjLib_PlatformHintEnd(const char* const* objectIDs, uint32_t count, uint32_t hint) {
    return Hint(__func__, objectIDs, count, OBJLIB_SUCCESS, &ObjLibBEInterface::PlatformHintEnd,
                hint);
}

ObjLibError ObjLib_SnapshotHint(ObjType type, uint32_t objectNumber, bool begin) {
    if (!ObjLib_IsTypeValid(type)) {
        return OBJLIB_INVALID;
    }
    const auto SnapshotHint = Operation(type, &ObjLibBEInterface::SnapshotHint);
    const ObjLibError error =
        SnapshotHint != nullptr ? SnapshotHint(objectNumber, begin) : OBJLIB_SUCCESS;
    if (Failed(error)) {
        Log("OBJLIB-LIB: %s :SnapshotHint failed for oid 0x%x: %s(%lu).\n", __func__, objectNumber,
            ObjLib_Err2String(error), error);
    }
    return error;
}

// --- One operation for many objects

ObjLibError ObjLib_PreOpenVec(ObjPreOpenList* list, ObjLibBatchResult** result, void* progress) {
    if (list == nullptr && ObjLibGetState() != nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjLibBEInterface* interface = nullptr;
    const ObjLibError error = CommonBackEnd(
        list != nullptr ? list->count : 0, __func__,
        [&](uint32_t i) { return list->entries[i].objectID; }, &interface);
    if (Failed(error)) {
        return error;
    }
    return interface->PreOpenVec != nullptr ? interface->PreOpenVec(list, result, progress)
                                            : OBJLIB_UNSUPPORTED;
}

ObjLibError ObjLib_IoctlByObjectIDVec(const char* const* objectIDs, uint32_t count,
                                      const ObjIoctlRequest* request, ObjLibBatchResult** result) {
    const ObjLibBEInterface* interface = nullptr;
    ObjLibError error = CommonBackEnd(
        count, __func__, [&](uint32_t i) { return objectIDs[i]; }, &interface);
    if (!Failed(error) && interface->IoctlByObjectIDVec != nullptr) {
        return interface->IoctlByObjectIDVec(objectIDs, count, request, result);
    }
    error = Failed(error) ? error : OBJLIB_UNSUPPORTED;
    return ObjLibAnswer(error, request->token, request->completion, request->clientData);
}

ObjLibError ObjLib_ListSetExtParams(ObjListSetExtParamsEntry* entries, int32_t count,
                                    void* argument) {
    if (count < 1) {
        return OBJLIB_INVALID;
    }
    const ObjType type = ObjLibTypeOfID(entries->objectID);
    const bool sameType = std::all_of(entries, entries + count, [&](const auto& entry) {
        return ObjLibTypeOfID(entry.objectID) == type;
    });
    const auto ListSet = Operation(type, &ObjLibBEInterface::ListSetExtParams);
    if (sameType && ListSet != nullptr) {
        return ListSet(entries, static_cast<uint32_t>(count), argument);
    }
    if (argument != nullptr) {
        return OBJLIB_INVALID;
    }
    for (ObjListSetExtParamsEntry* entry = entries; entry != entries + count; entry++) {
        entry->result = ObjLib_SetExtParams(entry->objectID, entry->mask, entry->values, nullptr,
                                            nullptr, nullptr);
        if (Failed(entry->result)) {
            Log("OBJLIB-LIB: %s : Failed to set params for object %s: %s (%lu)\n", __func__,
                entry->objectID, ObjLib_Err2String(entry->result), entry->result);
        }
    }
    return OBJLIB_SUCCESS;
}

// --- Every back end

ObjLibError ObjLib_NotifySnapshotPrepare(void** context) {
    *context = nullptr;
    const ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    void* shared = UtilSafeCalloc0(1, sizeof(void*));
    for (ObjType type = 1; type < state->numTypes; type++) {
        const auto Prepare = Operation(type, &ObjLibBEInterface::NotifySnapshotPrepare);
        const ObjLibError error = Prepare != nullptr ? Prepare(shared) : OBJLIB_SUCCESS;
        if (error == OBJLIB_SUCCESS) {
            continue;
        }
        for (ObjType told = 1; told <= type; told++) {
            if (const auto Done = Operation(told, &ObjLibBEInterface::NotifySnapshotDone)) {
                Done(shared);
            }
        }
        free(shared);
        return error;
    }
    *context = shared;
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_NotifySnapshot(void* context) {
    const ObjLibState* state = ObjLibGetState();
    for (ObjType type = 1; state != nullptr && type < state->numTypes; type++) {
        const auto Notify = Operation(type, &ObjLibBEInterface::NotifySnapshot);
        const ObjLibError error = Notify != nullptr ? Notify(context) : OBJLIB_SUCCESS;
        if (error != OBJLIB_SUCCESS) {
            return error;
        }
    }
    return state != nullptr ? OBJLIB_SUCCESS : OBJLIB_NOT_INITED;
}

void ObjLib_NotifySnapshotDone(void* context) {
    const ObjLibState* state = ObjLibGetState();
    for (ObjType type = 1; state != nullptr && type < state->numTypes; type++) {
        if (const auto Done = Operation(type, &ObjLibBEInterface::NotifySnapshotDone)) {
            Done(context);
        }
    }
    free(context);
}

bool ObjLib_InitAsync() {
    const ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        Log("OBJLIB-LIB: %s: Called without first initializing objLib.\n", __func__);
        return false;
    }
    for (ObjType type = 1; type < state->numTypes; type++) {
        const auto InitAsync = Operation(type, &ObjLibBEInterface::InitAsync);
        if (InitAsync == nullptr || InitAsync()) {
            continue;
        }
        while (--type > 0) {
            if (const auto ExitAsync = Operation(type, &ObjLibBEInterface::ExitAsync)) {
                ExitAsync();
            }
        }
        return false;
    }
    return true;
}

ObjLibError ObjLib_ExitAsync() {
    const ObjLibState* state = ObjLibGetState();
    if (state == nullptr) {
        Log("OBJLIB-LIB: %s: Called without first initializing objLib.\n", __func__);
        return OBJLIB_NOT_INITED;
    }
    for (ObjType type = 1; type < state->numTypes; type++) {
        if (const auto ExitAsync = Operation(type, &ObjLibBEInterface::ExitAsync)) {
            ExitAsync();
        }
    }
    return OBJLIB_SUCCESS;
}

// --- Wrapped objects

ObjLibError ObjLib_SetWrappedHandle(ObjHandle wrapping, ObjHandle* inner) {
    ObjType type = OBJ_TYPE_NONE;
    ObjLibError error = ObjLib_GetObjTypeFromHandle(wrapping, &type);
    if (Failed(error) || Operation(type, &ObjLibBEInterface::SetWrappedHandle) == nullptr) {
        return error;
    }
    error = ObjLibCall(wrapping, &ObjLibBEInterface::SetWrappedHandle, *inner);
    if (Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to set mirror handle in EncObjBE %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
    } else {
        *inner = wrapping;
    }
    return error;
}

ObjLibError ObjLib_GetWrappedHandle(ObjHandle wrapping, ObjHandle* inner) {
    ObjType type = OBJ_TYPE_NONE;
    ObjLibError error = ObjLib_GetObjTypeFromHandle(wrapping, &type);
    if (Failed(error)) {
        return error;
    }
    if (Operation(type, &ObjLibBEInterface::GetWrappedHandle) == nullptr) {
        *inner = wrapping;
        return OBJLIB_SUCCESS;
    }
    error = ObjLibCall(wrapping, &ObjLibBEInterface::GetWrappedHandle, inner);
    if (Failed(error)) {
        Log("OBJLIB-LIB: %s: Failed to get object backend handleID %s (%lu).\n", __func__,
            ObjLib_Err2String(error), error);
    }
    return error;
}

// --- Moving data

ObjLibError ObjLib_MoveData(ObjHandle source, ObjHandle destination,
                            const ObjMoveDataExtent* extents, uint32_t count, uint32_t option,
                            ObjMoveProgress* progress, uint32_t flag, uint64_t maximum) {
    return ObjLibMoveData(source, destination, extents, count, option, progress, flag != 0 ? 1 : 0,
                          maximum);
}

ObjLibError ObjLibMoveData(ObjHandle source, ObjHandle destination,
                           const ObjMoveDataExtent* extents, uint32_t count, uint32_t option,
                           ObjMoveProgress* progress, uint32_t flags, uint64_t maximum) {
    KernelMoveData block = {};
    uint64_t fileHandle = 0;
    ObjLibError error = source != 0 ? GetFileHandle(source, "src", &fileHandle) : OBJLIB_SUCCESS;
    block.source = fileHandle;
    if (!Failed(error)) {
        error = GetFileHandle(destination, "dst", &fileHandle);
        block.destination = fileHandle;
    }
    if (Failed(error)) {
        return error;
    }
    block.flags = flags;
    block.option = option;
    const uint64_t budget = Budget(source, destination, maximum);
    uint64_t left = 0;
    for (uint32_t i = 0; i < count; i++) {
        left += extents[i].length;
    }
    Position position = {extents, count};
    while (left > 0) {
        position.Fill(&block, budget);
        block.entriesDone = 0;
        block.bytesMoved = 0;
        error = Ask(source != 0 ? source : destination, IOCTLCMD_GARN_MOVEDATA, &block);
        const uint64_t moved = !Failed(error) ? position.Advance(block) : 0;
        if (!Failed(error) && moved == 0) {
            error = ObjLibFromErrno(EIO);  // it would never end
        }
        if (Failed(error)) {
            if (error != ObjLibFromErrno(ENOSYS)) {
                Log("OBJLIB-LIB: %s : Failed to move data : %s (%lu).\n", __func__,
                    ObjLib_Err2String(error), error);
            }
            return error;
        }
        left -= std::min(left, moved);
        if (progress != nullptr) {
            progress->bytesMoved += moved;
            if (progress->function != nullptr && !progress->function(progress)) {
                Log("OBJLIB-LIB: %s : data move operation cancelled.\n", __func__);
                return OBJLIB_CANCELLED;
            }
        }
    }
    return OBJLIB_SUCCESS;
}
