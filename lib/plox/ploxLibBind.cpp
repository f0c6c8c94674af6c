#include "plox/ploxLibBind.h"

#include <errno.h>
#include <string.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "io/aioMgrInt.h"
#include "io/file.h"
#include "platform/kernel.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibOpen.h"
#include "system/err.h"

namespace {

constexpr uint32_t peTagBase = 0x0DEADEB0;
constexpr uint32_t lockTimeout = 60;  // seconds
constexpr uint32_t deviceAccess = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_UNBUFFERED;

// What PLOX_UNBIND_FINISH is told.
constexpr uint32_t unbound = 0;
constexpr uint32_t daemonRefused = 2;

const char* KindOf(bool isConfig) {
    return isConfig ? "Config " : "";
}

// As much of the text as there is room for; the rest of the field is zero.
template <size_t size>
void Fill(char (&field)[size], const char* text) {
    memset(field, 0, size);
    if (text != nullptr) {
        memcpy(field, text, strnlen(text, size));
    }
}

template <size_t size>
char* TextOf(const char (&field)[size]) {
    return UtilSafeStrndup0(field, size);
}

OwnedBindHandle ToBindHandle(const PloxLibHandleInfo& info) {
    uint32_t type = info.peTag - peTagBase;
    if (type > PLOXLIB_PE_NVME) {
        PLOX_WARN("Bad PE type in Plox Handle: %u", info.peTag);
        type = PLOXLIB_PE_SCSI;
    }
    return OwnedBindHandle(PloxNewRecord(PloxBindHandle{
        .peType = static_cast<PloxLibPEType>(type),
        .peHostId = type == PLOXLIB_PE_NVME ? TextOf(info.nvmeHostId) : TextOf(info.peHostId),
        .ploxId = TextOf(info.ploxId),
        .secondaryId = TextOf(info.secondaryId)}));
}

AIOMgrError FinishUnbind(AIOHandle* device, uint32_t status) {
    PloxLibUnbindArgs args = {.status = status};
    const AIOMgrError error = PloxLibDeviceIoctl(device, PLOX_UNBIND_FINISH, &args, sizeof args);
    if (!PloxLibIsOk(error)) {
        PLOX_WARN("Could not finish unbind: %s", AIOMgr_Err2String(error));
    }
    return error;
}

// With the user lock held. What was begun in the kernel is ended there, too, whatever the daemon
// says.
AIOMgrError UnbindDevice(AIOHandle* device, const char* ploxId, const char* containerId,
                         bool isConfig) {
    PloxLibUnbindArgs args = {.request = 1};
    const AIOMgrError error = PloxLibDeviceIoctl(device, PLOX_UNBIND_START, &args, sizeof args);
    if (!PloxLibIsOk(error)) {
        if (PloxLibIsErrno(error, EPERM)) {
            PLOX_REPORT("Plox %s is not available for unbind!", ploxId);
        } else {
            PLOX_REPORT("Could not start an unbind : %s", AIOMgr_Err2String(error));
        }
        return error;
    }
    if (args.status == 0) {
        PLOX_WARN("Plox ended up being unbound already!");
        return AIOMGR_SUCCESS;
    }
    const PloxLibError answer =
        PloxLib_UnbindPlox(containerId, ToBindHandle(args.handle).get(), isConfig);
    switch (answer) {
        case PLOXLIB_NOT_FOUND:
            PLOX_WARN("Plox %s was not found for unbind", ploxId);
            [[fallthrough]];
        case PLOXLIB_SUCCESS:
            return FinishUnbind(device, unbound);
        case PLOXLIB_SESSION_INVALID:
        case PLOXLIB_STORAGE_FAULT:
        case PLOXLIB_TRANSPORT:
        case PLOXLIB_TIMEOUT:
        case PLOXLIB_BAD_RESPONSE:
            PLOX_REPORT("Unbind request to Plox: %s failed (%u)", ploxId, answer);
            break;
        default:
            PLOX_REPORT("Could not unbind Plox: %s (%u)", ploxId, answer);
            break;
    }
    const AIOMgrError finished = FinishUnbind(device, daemonRefused);
    return PloxLibIsOk(finished) ? AIOMgrFromErrno(PloxLibToErrno(answer)) : finished;
}

}  // namespace

std::string PloxLibDevicePath(const char* ploxId) {
    return std::string("/garn/devices/plox/") + ploxId;
}

int PloxLibToErrno(PloxLibError error) {
    static constexpr int numbers[] = {0,     EINVAL, EIO, EINVAL, EPERM, EINVAL, EINVAL, EINVAL,
                                      EBUSY, EIO,    EIO, EIO,    EIO,   EINTR,  ENOMEM};
    return error < std::size(numbers) ? numbers[error] : EIO;
}

AIOMgrError PloxLibDeviceIoctl(AIOHandle* device, PloxLibCommand command, void* data,
                               uint32_t length) {
    PloxLibDeviceCommand envelope = {.command = command, .length = length, .data = data};
    return AIOMgr_SyncPosixIoctl(device, IOCTLCMD_GARN_PLOX,
                                 reinterpret_cast<uintptr_t>(&envelope));
}

AIOMgrError PloxLibBindIoctl(AIOHandle* device, const char* ploxId, PloxLibBindArgs* args,
                             PloxLibCommand command) {
    const AIOMgrError error = PloxLibDeviceIoctl(device, command, args, sizeof *args);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Bind IOCTL failed for ploxId %s with error %s", ploxId,
                    AIOMgr_Err2String(error));
    }
    return error;
}

PloxBindHandle* PloxLibBindInfoToBindHandle(Ploxd__Proto__BindPloxInfo* message) {
    // The daemon counts the types from 1.
    const uint32_t type = static_cast<uint32_t>(message->pe_type) - 1;
    return PloxNewRecord(PloxBindHandle{
        .peType = type > PLOXLIB_PE_NVME ? PLOXLIB_PE_SCSI : static_cast<PloxLibPEType>(type),
        .peHostId = PloxTake(message->pe_host_id),
        .ploxId = PloxTake(message->plox_uuid),
        .secondaryId = PloxTake(message->secondary_identifier),
        .info = message->plox_info == nullptr
                    ? nullptr
                    : PloxLibIpcToPloxInfo("PloxLib_BindPlox", message->plox_info),
        .logicalSizeMB = message->has_plox_logical_size_in_mb
                             ? static_cast<uint64_t>(message->plox_logical_size_in_mb)
                             : 0});
}

AIOMgrError PloxLibBindHandleToBindArgs(const char* ploxId, uint32_t type,
                                        const PloxBindHandle* handle, PloxLibBindArgs* args) {
    if (handle->peType > PLOXLIB_PE_NVME) {
        PLOX_REPORT("Invalid PE type for Plox %s: 0x%x", ploxId, handle->peType);
        return AIOMgrFromErrno(EINVAL);
    }
    const bool isNvme = handle->peType == PLOXLIB_PE_NVME;
    PloxLibHandleInfo& info = args->handle;
    Fill(info.ploxId, ploxId);
    Fill(info.peHostId, isNvme ? nullptr : handle->peHostId);
    Fill(info.secondaryId, handle->secondaryId);
    Fill(info.nvmeHostId, isNvme ? handle->peHostId : nullptr);
    info.peTag = peTagBase + handle->peType;
    args->type = type;
    if (handle->logicalSizeMB != 0) {
        args->logicalSize = handle->logicalSizeMB << 20;
    }
    return AIOMGR_SUCCESS;
}

void PloxLib_FreePloxBindHandle(PloxBindHandle* handle) {
    if (handle == nullptr) {
        return;
    }
    free(handle->peHostId);
    free(handle->ploxId);
    free(handle->secondaryId);
    PloxLib_FreePloxInfo(handle->info);
    free(handle);
}

PloxLibError PloxLib_BindPlox(const char* containerId, const char* ploxId, bool isConfig,
                              PloxBindHandle** handle) {
    if (handle == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    *handle = nullptr;
    if (containerId == nullptr || !PloxLibIsVolumeId(ploxId)) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__bind_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.context = PLOXD__PROTO__PLOX_BIND_CONTEXT__BindContextNormal;
    request.plox_uuid = PloxText(ploxId);
    request.is_config_plox = isConfig;
    PloxExchange answer(request, ploxd__proto__bind_virtual_volume_response__init);
    // Callers rely on a handle after a success.
    if (answer.error == PLOXLIB_SUCCESS && answer.reply == nullptr) {
        answer.error = PLOXLIB_BAD_RESPONSE;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s for %sPlox %s", answer.error,
                    PloxLib_Err2String(answer.error), KindOf(isConfig), ploxId);
        return answer.error;
    }
    PloxBindHandle* bound = PloxLibBindInfoToBindHandle(answer.reply->bind_info);
    PLOX_LOG_AT(10, "Bind on %sPlox %s successful: logicalSizeInMB = %lu (%d, %s:%s)",
                KindOf(isConfig), ploxId, bound->logicalSizeMB, answer.reply->bind_info->pe_type,
                bound->peHostId, bound->secondaryId);
    *handle = bound;
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_UnbindPlox(const char* containerId, const PloxBindHandle* handle,
                                bool isConfig) {
    if (containerId == nullptr || handle == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    if (handle->peType > PLOXLIB_PE_NVME) {
        PLOX_REPORT("Invalid peType %d", handle->peType);
        return PLOXLIB_SYSTEM;
    }
    auto info = PloxMessage(ploxd__proto__bind_plox_info__init);
    info.plox_uuid = handle->ploxId;
    info.pe_type = static_cast<Ploxd__Proto__PloxPEType>(handle->peType + 1);
    info.pe_host_id = handle->peHostId;
    info.secondary_identifier = handle->secondaryId;
    auto request = PloxMessage(ploxd__proto__unbind_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.context = PLOXD__PROTO__PLOX_BIND_CONTEXT__BindContextNormal;
    request.bind_info = &info;
    request.is_config_plox = isConfig;
    const PloxExchange answer(request, ploxd__proto__unbind_virtual_volume_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s for %sPlox %s", answer.error,
                    PloxLib_Err2String(answer.error), KindOf(isConfig), handle->ploxId);
        return answer.error;
    }
    PLOX_LOG_AT(10, "successful on %sPlox %s", KindOf(isConfig), handle->ploxId);
    return PLOXLIB_SUCCESS;
}

PloxLibErrorEx PloxLib_ForceUnbindPloxs(const char* const* ploxIds, uint32_t count) {
    if (ploxIds == nullptr || count == 0) {
        PLOX_REPORT("Input Plox array is NULL or number of Ploxs is zero");
        return {.code = PLOXLIB_BAD_PARAM};
    }
    auto request = PloxMessage(ploxd__proto__force_unbind_ploxs_request__init);
    request.n_plox_uuid = count;
    request.plox_uuid = PloxTexts(ploxIds);
    const PloxExchange answer(request, ploxd__proto__force_unbind_ploxs_response__init);
    const PloxLibErrorEx result = {.code = answer.error};
    if (result.code != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", result.code, PloxLib_ErrorExStr(result));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return result;
}

PloxLibErrorEx PloxLib_UnbindAllPloxsFromHost(const char* hostId) {
    if (hostId == nullptr) {
        PLOX_REPORT("NULL hostId ");
        return {.code = PLOXLIB_BAD_PARAM};
    }
    auto request = PloxMessage(ploxd__proto__unbind_all_virtual_volumes_from_host_request__init);
    request.host_uuid = PloxText(hostId);
    const PloxExchange answer(request,
                              ploxd__proto__unbind_all_virtual_volumes_from_host_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return {.code = answer.error};
}

AIOMgrError PloxLibUnbind(const char* ploxId, const char* containerId, bool isConfig) {
    char container[PLOXLIB_CONTAINER_ID_SIZE];
    if (!PloxLib_NormalizeContainerIdString(containerId, container)) {
        return AIOMgrFromErrno(EINVAL);
    }
    const std::string path = PloxLibDevicePath(ploxId);
    AIOHandle* device;
    AIOMgrError error = AIOMgr_Open(&device, path.c_str(), deviceAccess, FILEIO_OPEN, nullptr);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Can't open '%s' : %s %lu CID:%s pathToDevice:%s", ploxId,
                    AIOMgr_Err2String(error), error, container, path.c_str());
        return error;
    }
    error = PloxLib_UserLockPlox(ploxId, device, lockTimeout);
    const bool isLocked = PloxLibIsOk(error);
    if (isLocked) {
        error = UnbindDevice(device, ploxId, container, isConfig);
    } else {
        PLOX_REPORT("Failed to acquire user lock for Plox %s: %s", ploxId,
                    AIOMgr_Err2String(error));
    }
    const AIOMgrError closed = AIOMgr_Close(device);
    if (!PloxLibIsOk(closed)) {
        PLOX_REPORT("%s: Could not close Plox %s : %s", __func__, ploxId,
                    AIOMgr_Err2String(closed));
    } else if (PloxLibIsOk(error)) {
        if (File_Unlink(path.c_str()) == 0) {
            return AIOMGR_SUCCESS;  // and the lock went with the device
        }
        PLOX_WARN("Plox's (%s) device could not be deleted [%s]", ploxId, Err_ErrString());
    }
    if (isLocked) {
        PloxLib_UserUnlockPlox(ploxId, nullptr);
    }
    return PloxLibIsOk(error) ? AIOMGR_SUCCESS : error;
}
