// The hypervisor kernel's side of a virtual volume: its device node, its binding and its user lock.
//
// The node is a file in the folder of devices. A binding is begun and finished, so that two hosts
// or processes never change it at the same time; the user lock orders those of one host. Errors
// are those of the I/O managers.
#pragma once

#include <memory>
#include <string>

#include "io/aioMgr.h"
#include "plox/ploxLibBind.h"
#include "plox/ploxLibRecordsInt.h"

constexpr char ploxControlNode[] = "/garn/devices/plox/control";

enum PloxLibCommand : uint32_t {
    PLOX_BIND_START = 1,
    PLOX_BIND_FINISH = 2,
    PLOX_BIND_QUERY = 3,
    PLOX_UNBIND_START = 5,
    PLOX_UNBIND_FINISH = 6,
    PLOX_USER_LOCK = 9,
    PLOX_USER_UNLOCK = 10,
    PLOX_GET_CONFIG_BINDING = 14,
    PLOX_GET_NAMESPACE_VERSION = 15,
    PLOX_GET_UNMAP_SUPPORT = 16,
};

// What all commands travel in.
struct PloxLibDeviceCommand {
    uint32_t command;
    uint32_t length;
    void* data;
};

// Texts that fill their field have no end.
struct [[gnu::packed]] PloxLibHandleInfo {
    char ploxId[64];
    char peHostId[128];  // empty for NVMe
    char secondaryId[2048];
    char nvmeHostId[256];  // empty for all others
    uint32_t peTag;
    uint8_t ofKernel[64];
};
static_assert(sizeof(PloxLibHandleInfo) == 2564 && offsetof(PloxLibHandleInfo, peTag) == 2496);

struct [[gnu::packed]] PloxLibBindArgs {
    uint32_t status;
    uint8_t option;
    uint32_t type;
    PloxLibHandleInfo handle;
    uint64_t logicalSize;  // in bytes
};
static_assert(sizeof(PloxLibBindArgs) == 2581 && offsetof(PloxLibBindArgs, handle) == 9);

struct [[gnu::packed]] PloxLibUnbindArgs {
    uint32_t status;
    uint8_t request;
    PloxLibHandleInfo handle;
};
static_assert(sizeof(PloxLibUnbindArgs) == 2569);

using OwnedBindHandle =
    std::unique_ptr<PloxBindHandle, PloxRecordDeleter<PloxLib_FreePloxBindHandle>>;

std::string PloxLibDevicePath(const char* ploxId);

inline bool PloxLibIsOk(AIOMgrError error) {
    return AIOMgr_ErrorType(error) == AIOMGR_SUCCESS;
}
inline bool PloxLibIsErrno(AIOMgrError error, uint32_t number) {
    return error == AIOMgr_MakeError(AIOMGR_ERRNO, number);
}
// The errno value that stands for a refusal of the daemon.
int PloxLibToErrno(PloxLibError error);

AIOMgrError PloxLibDeviceIoctl(AIOHandle* device, PloxLibCommand command, void* data,
                               uint32_t length);
AIOMgrError PloxLibBindIoctl(AIOHandle* device, const char* ploxId, PloxLibBindArgs* args,
                             PloxLibCommand command);

PloxBindHandle* PloxLibBindInfoToBindHandle(Ploxd__Proto__BindPloxInfo* message);
// EINVAL for an endpoint of unknown type.
AIOMgrError PloxLibBindHandleToBindArgs(const char* ploxId, uint32_t type,
                                        const PloxBindHandle* handle, PloxLibBindArgs* args);

// Ends the binding of a volume on this host and removes its device.
AIOMgrError PloxLibUnbind(const char* ploxId, const char* containerId, bool isConfig);

// The size that the array knows.
PloxLibError PloxLibGetLogicalSize(const char* containerId, const char* ploxId, uint64_t* sizeMB);
