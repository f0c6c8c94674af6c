#include <errno.h>

#include "base/owned.h"
#include "base/str.h"
#include "io/fileIO.h"
#include "platform/log.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibOpen.h"
#include "plox/ploxLibTimeInt.h"
#include "system/utilSleep.h"

namespace {

constexpr uint32_t unlockRetries = 400;

// The device that a lock command goes to: the caller's, or the one that serves all volumes.
class LockDevice {
public:
    LockDevice(const char* ploxId, AIOHandle* device, uint32_t retries)
        : mPloxId(ploxId), mDevice(device), mIsOwn(device == nullptr) {
        if (!mIsOwn) {
            return;
        }
        error = AIOMgr_OpenWithRetry(&mDevice, ploxControlNode, FILEIO_OPEN_ACCESS_READ,
                                     FILEIO_OPEN, "Simple", retries);
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("AIOMgr_OpenWithRetry (%s) failed: %s", ploxControlNode,
                        AIOMgr_Err2String(error));
            return;
        }
        Str_Snprintf(mName, sizeof mName, "%s", ploxId);
    }
    ~LockDevice() {
        if (!mIsOwn || mDevice == nullptr) {
            return;
        }
        const AIOMgrError closed = AIOMgr_Close(mDevice);
        if (!PloxLibIsOk(closed)) {
            PLOX_WARN("Could not close handle for %s: %s", mPloxId, AIOMgr_Err2String(closed));
        }
    }
    AIOMgrError Send(PloxLibCommand command) {
        return PloxLibDeviceIoctl(mDevice, command, mName, sizeof mName);
    }

    AIOMgrError error = AIOMGR_SUCCESS;  // of opening it

private:
    const char* mPloxId;
    AIOHandle* mDevice;
    bool mIsOwn;
    char mName[64] = {};  // empty for a device that is the volume's own
};

}  // namespace

AIOMgrError PloxLib_UserLockPlox(const char* ploxId, AIOHandle* handle, uint32_t timeoutSeconds) {
    const int32_t start = PloxLibGetCurrentSeconds();
    LockDevice device(ploxId, handle, static_cast<uint32_t>(uint64_t{timeoutSeconds} * 1000 / 300));
    if (!PloxLibIsOk(device.error)) {
        return device.error;
    }
    for (;;) {
        const AIOMgrError error = device.Send(PLOX_USER_LOCK);
        const int32_t now = PloxLibGetCurrentSeconds();
        const Owned<char> times(Str_SafeAsprintf(nullptr, "(curTime:%d startTime:%d timeoutSec:%u)",
                                                 now, start, timeoutSeconds));
        if (PloxLibIsOk(error)) {
            PLOX_LOG_AT(10, "Successfully acquired user lock on Plox %s %s", ploxId, times.get());
            return AIOMGR_SUCCESS;
        }
        if (PloxLibIsErrno(error, ENOENT)) {
            PLOX_WARN("Plox (%s) not found, while acquiring user lock", ploxId);
            return error;
        }
        if (!PloxLibIsErrno(error, EBUSY)) {
            PLOX_REPORT("Unexpected error (%s) while acquiring user lock on Plox %s %s",
                        AIOMgr_Err2String(error), ploxId, times.get());
            return error;
        }
        if (now == -1 || start == -1 || now < start ||
            static_cast<uint32_t>(now - start) >= timeoutSeconds) {
            PLOX_LOG_AT(10, "Plox (%s) timeout (%d, %d, %d", ploxId, now, start, timeoutSeconds);
            if (timeoutSeconds != 0) {
                PLOX_WARN("Timed out acquiring user lock on Plox %s %s", ploxId, times.get());
            }
            return AIOMgr_MakeError(AIOMGR_ERRNO, ETIMEDOUT);
        }
        PLOX_WARN("Re-trying user lock on Plox %s %s", ploxId, times.get());
        Util_Sleep(1);
    }
}

void PloxLib_UserUnlockPlox(const char* ploxId, AIOHandle* handle) {
    LockDevice device(ploxId, handle, unlockRetries);
    AIOMgrError error = device.error;
    if (PloxLibIsOk(error)) {
        error = device.Send(PLOX_USER_UNLOCK);
        if (PloxLibIsOk(error)) {
            PLOX_LOG_AT(10, "Successfully released user lock on Plox %s", ploxId);
            return;
        }
        PLOX_REPORT("AIOMgr_SyncPosixIoctl(PLOX_USER_UNLOCK) failed for Plox %s: %s", ploxId,
                    AIOMgr_Err2String(error));
    }
    // Nobody on this host could ever open the volume again.
    Panic("Failed to release user lock for Plox '%s' (userPassedHandle %d): %s\n", ploxId,
          handle != nullptr, AIOMgr_Err2String(error));
}
