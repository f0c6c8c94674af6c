#include "companion/blkList.h"

#include <iterator>

namespace {

uint64_t Refuse(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {
    return BLKLIST_NOT_INITIALIZED;
}
constexpr BlkListInterface noService = {Refuse, Refuse, Refuse, Refuse, Refuse, Refuse, Refuse,
                                        Refuse, Refuse, Refuse, Refuse, Refuse, Refuse};

constexpr const char* texts[] = {
    "Operation success",
    "Unspecified error",
    "Connect to RPC server failed",
    "RPC Protocol version mismatch",
    "No file/virt. disk/datastore with the specified name exists",
    "Specified file/virt disk is locked exclusively by another process or virtual machine",
    "Operation timed out",
    "Invalid block list handle",
    "The specified request is invalid",
    "Block list lease expired already",
    "Invalid RPC reply received",
    "Block map does not describe all blocks",
    "Out of memory",
    "Invalid map type (file or virt. disk expected)",
    "RPC communication failure",
    "Lease renewal failed",
    "Need to call EndIO before attempting this operation",
    "StartIO has been called successfully on this handle already",
    "Cannot access a SAN/iSCSI LUN backing this virtual disk",
    "One LUN could not be closed",
    "Specified offset is beyond the end of the file/virt. disk",
    "Attempt to map a file that is not handled by the molbane (no Fs_FileHandleID for it)",
    "Could not open entire COW hierarchy (redo logs/base disk missing or corrupted?)",
    "Backend is not initialized",
    "Invalid argument in initialization",
    "Attempt to initialize more than once",
    "Invalid SCSI disk ID specified",
    "Invalid Adapter input specified",
    "I/O Operation failed",
};

}  // namespace

const BlkListInterface* blkListService = &noService;

const char* BlkList_Err2String(BlkListError error) {
    return error < std::size(texts) ? texts[error] : "Unknown error code";
}

uint64_t BlkList_ConnectToServer(uint64_t, uint64_t a, uint64_t b, uint64_t c, uint64_t d) {
    return blkListService->ConnectToServer(a, b, c, d, 0, 0);
}

uint64_t BlkList_Done(uint64_t, uint64_t a) {
    return blkListService->Done(a, 0, 0, 0, 0, 0);
}

uint64_t BlkList_Init(uint64_t a, uint64_t b, uint64_t c, bool d, uint64_t e, uint64_t f) {
    return blkListService->Init(a, b, c, d ? 1 : 0, e, f);
}

#define HAND_ON(name)                                                                   \
    uint64_t BlkList_##name(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, \
                            uint64_t f) {                                               \
        return blkListService->name(a, b, c, d, e, f);                                  \
    }
HAND_ON(Disconnect)
HAND_ON(StartIO)
HAND_ON(EndIO)
HAND_ON(GetSize)
HAND_ON(GetMinBlockSize)
HAND_ON(GetCBData)
HAND_ON(PerformIO)
HAND_ON(Sync)
HAND_ON(EnumProperties)
HAND_ON(GetProperty)
