#include "plox/ploxLibOpen.h"

#include <errno.h>
#include <string.h>

#include <optional>
#include <string>

#include "io/aioMgrInt.h"
#include "io/file.h"
#include "platform/kernelCalls.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibTimeInt.h"
#include "system/err.h"
#include "system/mlbStatus.h"
#include "system/utilSleep.h"

namespace {

constexpr uint32_t openRetries = 400;
constexpr int32_t lockLimit = 60;  // seconds, as the next one
constexpr int32_t openLimit = 119;
constexpr AIOMgrError timedOut = AIOMgr_MakeError(AIOMGR_ERRNO, ETIMEDOUT);
constexpr AIOMgrError notFound = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NOT_FOUND);

// What PLOX_BIND_FINISH is told.
constexpr uint32_t cancelBinding = 0;
constexpr uint32_t commitBinding = 1;

struct [[gnu::packed]] DeviceData {
    uint8_t ploxId[16];
    uint32_t type;
    char containerId[64];
};
static_assert(sizeof(DeviceData) == 84);

struct [[gnu::packed]] DeviceRequest {
    char name[128];
    uint32_t unused1;
    uint32_t dataLength;
    const DeviceData* data;
    uint8_t unused2[7187];
};
static_assert(sizeof(DeviceRequest) == sizeof(KernelNodeRequest) &&
              offsetof(DeviceRequest, dataLength) == 132);

DDB* MetadataOfSize(uint64_t sizeMB) {
    DDB* metadata = DDBCreate();
    DDBSet(metadata, PLOX_KEY_SIZE_LOGICAL_MB, "%lu", sizeMB);
    return metadata;
}

struct Request {
    const char* ploxId;
    const char* containerId;
    PloxType type;
    uint32_t openFlags;
    uint32_t access;
    uint32_t action;
    const char* managerName;
    uint64_t lockFileId;
    uint64_t sizeMB;
};

// One call of PloxLib_Open. It may take several passes, while others create the device, hold its
// lock or unbind the volume.
class Opening {
public:
    explicit Opening(const Request& request)
        : mRequest(request), mPath(PloxLibDevicePath(request.ploxId)) {}

    AIOMgrError Run() {
        std::optional<AIOMgrError> result;
        while (!(result = Pass())) {
            if (mDevice != nullptr) {
                Close();
                Util_Sleep(1);
                mArgs = {};
            }
        }
        if (*result != AIOMGR_SUCCESS) {
            GiveUp();
        } else if (mIsLocked && (mRequest.openFlags & PLOX_OPEN_KEEP_LOCK) == 0) {
            PloxLib_UserUnlockPlox(mRequest.ploxId, nullptr);
        }
        return *result;
    }

    AIOHandle* device() const {
        return mDevice;
    }
    const std::string& path() const {
        return mPath;
    }
    const PloxLibHandleInfo& handleInfo() const {
        return mArgs.handle;
    }
    DDB* TakeMetadata() {
        return mMetadata.release();
    }

private:
    // Nothing for another pass.
    std::optional<AIOMgrError> Pass() {
        AIOMgrError error =
            AIOMgr_OpenWithRetry(&mDevice, mPath.c_str(), mRequest.access, mRequest.action,
                                 mRequest.managerName, openRetries);
        if (error == notFound) {
            return CreateDevice();
        }
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("can't open '%s': %s", mPath.c_str(), AIOMgr_Err2String(error));
            return error;
        }
        if (mRequest.type == PLOX_TYPE_NONE) {
            return AIOMGR_SUCCESS;
        }
        if (mRequest.lockFileId != PLOX_NO_LOCK_FILE) {
            error = AIOMgr_SyncPosixIoctl(mDevice, IOCTLCMD_GARN_SET_LOCK_FID,
                                          reinterpret_cast<uintptr_t>(&mRequest.lockFileId));
            if (!PloxLibIsOk(error)) {
                PLOX_REPORT("Could not set lock file FID for Plox %s: %s", mRequest.ploxId,
                            AIOMgr_Err2String(error));
                return error;
            }
        }
        if (!mLockStart) {
            mLockStart = PloxLibGetCurrentSeconds();
        }
        return mIsLocked ? Bind() : Lock();
    }

    std::optional<AIOMgrError> CreateDevice() {
        DeviceData data = {.type = mRequest.type};
        DeviceRequest request = {.dataLength = sizeof data, .data = &data};
        char container[PLOXLIB_CONTAINER_ID_SIZE];
        if (strlen(mRequest.ploxId) >= sizeof request.name) {
            PLOX_REPORT("devName is too long %s", mRequest.ploxId);
            return AIOMgrFromErrno(EINVAL);
        }
        if (!PloxLib_ConvertUUIDStrToBin(mRequest.ploxId, data.ploxId)) {
            PLOX_REPORT("could not convert to binary");
            return AIOMgrFromErrno(EINVAL);
        }
        if (!PloxLib_NormalizeContainerIdString(mRequest.containerId, container)) {
            PLOX_REPORT("container Id string normalization failed");
            return AIOMgrFromErrno(EINVAL);
        }
        PLOX_LOG_AT(10, "container Id passed: %s Normalized: %s", mRequest.containerId, container);
        strcpy(request.name, mRequest.ploxId);
        memcpy(data.containerId, container, sizeof container);

        const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAKE_NODE, "plox", &request);
        if (status == MLB_OK) {
            PLOX_LOG_AT(10, "created devFS node '%s' (objType %d)", mPath.c_str(), mRequest.type);
            mIsCreated = true;
            mIsLocked = true;  // by having created it
            return std::nullopt;
        }
        const int32_t elapsed = PloxLibSecondsSince(mStart);
        if (status == MLB_EXISTS && elapsed >= 0 && elapsed <= openLimit) {
            PLOX_WARN("Makedev failed with EEXIST for %s, d&r [%d]", mRequest.ploxId, elapsed);
            Util_Sleep(1);
            return std::nullopt;
        }
        PLOX_REPORT("could not make device node '%s'", mPath.c_str());
        return AIOMgrFromErrno(MLB_ReturnStatusToErrno(status));
    }

    std::optional<AIOMgrError> Lock() {
        const AIOMgrError error = PloxLib_UserLockPlox(mRequest.ploxId, mDevice, 0);
        if (PloxLibIsOk(error)) {
            mIsLocked = true;
            return Bind();
        }
        if (error != timedOut) {
            PLOX_REPORT("Failed to acquire user lock for Plox %s: %s", mRequest.ploxId,
                        AIOMgr_Err2String(error));
            return error;
        }
        const int32_t waited = PloxLibSecondsSince(*mLockStart);
        if (waited < 0 || waited >= lockLimit) {
            PLOX_REPORT("Timed out waiting for user lock for Plox %s, waited for %d secs.",
                        mRequest.ploxId, waited);
            return error;
        }
        PLOX_WARN("Retrying open->lock on Plox %s (elapsed %d secs)", mRequest.ploxId,
                  PloxLibSecondsSince(mStart));
        return std::nullopt;
    }

    std::optional<AIOMgrError> Bind() {
        const AIOMgrError error =
            PloxLibDeviceIoctl(mDevice, PLOX_BIND_START, &mArgs, sizeof mArgs);
        if (PloxLibIsErrno(error, EBUSY)) {
            return WaitForUnbind();
        }
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("Could not get Plox binding for Plox %s: %s", mRequest.ploxId,
                        AIOMgr_Err2String(error));
            return error;
        }
        return mArgs.status != 0 ? UseBinding() : MakeBinding();
    }

    // Whoever unbinds the volume needs the lock.
    std::optional<AIOMgrError> WaitForUnbind() {
        if (!mIsCreated) {
            PloxLib_UserUnlockPlox(mRequest.ploxId, mDevice);
            mIsLocked = false;
        }
        const int32_t elapsed = PloxLibSecondsSince(mStart);
        if (elapsed < 0 || elapsed > openLimit) {
            PLOX_REPORT(
                "Timed out waiting for unbind to complete for Plox (%s), waited for %d secs.",
                mRequest.ploxId, elapsed);
            return timedOut;
        }
        PLOX_LOG_AT(10, "Unbind in progress (%s), d&r [%d]", mRequest.ploxId, elapsed);
        return std::nullopt;
    }

    // Another host may have grown the volume since it was bound here.
    AIOMgrError UseBinding() {
        uint64_t sizeMB = mRequest.sizeMB;
        if (sizeMB == 0) {
            const PloxLibError answer =
                PloxLibGetLogicalSize(mRequest.containerId, mRequest.ploxId, &sizeMB);
            if (answer != PLOXLIB_SUCCESS) {
                PLOX_REPORT("Could not get logical size for Plox %s failed with error (%s)",
                            mRequest.ploxId, PloxLib_Err2String(answer));
                return AIOMgrFromErrno(PloxLibToErrno(answer));
            }
            mMetadata.reset(MetadataOfSize(sizeMB));
        }
        PLOX_LOG_AT(10, "VP size for Plox %s: %luMB", mRequest.ploxId, sizeMB);
        KernelFileLength length = {.length = sizeMB << 20, .flags = 0};
        const AIOMgrError error = AIOMgr_SyncPosixIoctl(mDevice, IOCTLCMD_GARN_SET_FILE_LENGTH,
                                                        reinterpret_cast<uintptr_t>(&length));
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("Could not set new size for Plox %s: %s", mRequest.ploxId,
                        AIOMgr_Err2String(error));
            return error;
        }
        return AIOMGR_SUCCESS;
    }

    AIOMgrError MakeBinding() {
        const bool isConfig = mRequest.type == PLOX_TYPE_CONFIG;
        PloxBindHandle* bound;
        const PloxLibError answer =
            PloxLib_BindPlox(mRequest.containerId, mRequest.ploxId, isConfig, &bound);
        const OwnedBindHandle handle(bound);
        if (answer != PLOXLIB_SUCCESS) {
            PLOX_REPORT("Could not bind Plox %s failed with error (%s)", mRequest.ploxId,
                        PloxLib_Err2String(answer));
            const bool isMissing = answer == PLOXLIB_BAD_PARAM || answer == PLOXLIB_NOT_FOUND;
            return Cancel(AIOMgrFromErrno(isMissing ? ENOENT : PloxLibToErrno(answer)));
        }
        AIOMgrError error =
            PloxLibBindHandleToBindArgs(mRequest.ploxId, mRequest.type, handle.get(), &mArgs);
        if (!PloxLibIsOk(error)) {
            return Cancel(error);
        }
        PLOX_LOG_AT(10, "Bound Plox %s to (%s, %s)", mRequest.ploxId, handle->peHostId,
                    handle->secondaryId);
        mArgs.option = (mRequest.openFlags & PLOX_OPEN_BIND_OPTION) != 0;
        error = FinishBinding(commitBinding);
        if (!PloxLibIsOk(error)) {
            const PloxLibError undone =
                PloxLib_UnbindPlox(mRequest.containerId, handle.get(), isConfig);
            if (undone != PLOXLIB_SUCCESS) {
                PLOX_REPORT("Could not unbind %s on failure: %s", mRequest.ploxId,
                            PloxLib_Err2String(undone));
            }
            return error;
        }
        mMetadata.reset(PloxLib_ExtractPloxInfoMetadata(handle->info));
        if (mMetadata == nullptr && handle->logicalSizeMB != 0) {
            mMetadata.reset(MetadataOfSize(handle->logicalSizeMB));
        }
        return AIOMGR_SUCCESS;
    }

    AIOMgrError FinishBinding(uint32_t status) {
        mArgs.status = status;
        const AIOMgrError error =
            PloxLibDeviceIoctl(mDevice, PLOX_BIND_FINISH, &mArgs, sizeof mArgs);
        if (!PloxLibIsOk(error)) {
            PLOX_WARN("Could not set or cancel Plox %s's Binding: %s", mRequest.ploxId,
                      AIOMgr_Err2String(error));
        }
        return error;
    }

    AIOMgrError Cancel(AIOMgrError reason) {
        const AIOMgrError error = FinishBinding(cancelBinding);
        return PloxLibIsOk(error) ? reason : error;
    }

    // The handle is gone also when this fails.
    void Close() {
        const AIOMgrError error = AIOMgr_Close(mDevice);
        mDevice = nullptr;
        if (!PloxLibIsOk(error)) {
            PLOX_WARN("Could not close handle for Plox %s: %s", mRequest.ploxId,
                      AIOMgr_Err2String(error));
        }
    }

    void GiveUp() {
        if (mDevice != nullptr) {
            Close();
        }
        if (mIsCreated) {
            if (File_Unlink(mPath.c_str()) == 0) {
                return;  // and the lock went with it
            }
            PLOX_REPORT("Plox's (%s) device could not be deleted [%s]", mRequest.ploxId,
                        Err_ErrString());
        }
        if (mIsLocked) {
            PloxLib_UserUnlockPlox(mRequest.ploxId, nullptr);
        }
    }

    const Request mRequest;
    const std::string mPath;
    const int32_t mStart = PloxLibGetCurrentSeconds();
    std::optional<int32_t> mLockStart;
    AIOHandle* mDevice = nullptr;
    bool mIsLocked = false;
    bool mIsCreated = false;
    PloxLibBindArgs mArgs = {};
    OwnedDDB mMetadata;
};

uint32_t DeviceAccess(uint32_t openFlags, uint32_t accessFlags) {
    if ((openFlags & PLOX_OPEN_NO_ACCESS) != 0) {
        return 0;
    }
    constexpr uint32_t kept =
        FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK;
    uint32_t access = (accessFlags & kept) | FILEIO_OPEN_ACCESS_UNBUFFERED;
    if ((accessFlags & FILEIO_OPEN_ACCESS_EXCLUSIVE_READ) != 0) {
        access |= FILEIO_OPEN_ACCESS_READ;
    }
    if ((accessFlags & FILEIO_OPEN_ACCESS_EXCLUSIVE_WRITE) != 0) {
        access |= FILEIO_OPEN_ACCESS_WRITE;
    }
    return access;
}

}  // namespace

AIOMgrError PloxLib_Open(const char* ploxId, const char* containerId, PloxType type,
                         uint32_t openFlags, uint32_t accessFlags, uint32_t action,
                         const char* managerName, uint64_t lockFileId, uint64_t sizeMB,
                         AIOHandle** device, void* handleInfo, char** devicePath, DDB** metadata) {
    Opening opening({.ploxId = ploxId,
                     .containerId = containerId,
                     .type = type,
                     .openFlags = openFlags,
                     .access = DeviceAccess(openFlags, accessFlags),
                     .action = action,
                     .managerName = managerName,
                     .lockFileId = lockFileId,
                     .sizeMB = sizeMB});
    const AIOMgrError error = opening.Run();
    if (!PloxLibIsOk(error)) {
        return error;
    }
    *device = opening.device();
    if (devicePath != nullptr) {
        *devicePath = UtilSafeStrdup0(opening.path().c_str());
    }
    if (handleInfo != nullptr && type != PLOX_TYPE_NONE) {
        memcpy(handleInfo, &opening.handleInfo(), PLOX_HANDLE_INFO_SIZE);
    }
    if (metadata != nullptr) {
        if (DDB* found = opening.TakeMetadata()) {
            *metadata = found;
        }
    }
    return AIOMGR_SUCCESS;
}

AIOMgrError PloxLib_Close(AIOHandle* device, const char* ploxId) {
    const AIOMgrError error = AIOMgr_Close(device);
    if (!PloxLibIsOk(error)) {
        PLOX_REPORT("Could not close handle for %s (%s)", ploxId, AIOMgr_Err2String(error));
    }
    return error;
}
