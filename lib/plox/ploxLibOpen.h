// Opening virtual volumes on this host, and the lock that orders those who do.
#pragma once

#include <cstdint>

#include "base/ddb.h"
#include "io/aioMgr.h"
#include "plox/ploxLibBind.h"

constexpr uint32_t PLOX_OPEN_BIND_OPTION = 0x1;  // passed on to the kernel with a new binding
constexpr uint32_t PLOX_OPEN_KEEP_LOCK = 0x2;    // the caller releases the user lock
constexpr uint32_t PLOX_OPEN_NO_ACCESS = 0x4;    // neither reads nor writes

constexpr uint64_t PLOX_NO_LOCK_FILE = UINT64_MAX;
constexpr uint32_t PLOX_HANDLE_INFO_SIZE = 2500;

extern "C" {

// Opens the volume's device, which is created when it is missing, and binds the volume unless the
// type is PLOX_TYPE_NONE. Waits up to two minutes for others that bind or unbind it. `accessFlags`
// are bits of FileIO_Open, `action` is one of its actions; a NULL manager is the standard one.
// Without a size the array is asked.
//
// The last three results may be NULL. The path and the metadata are new; the metadata stays as it
// was when there is nothing to tell.
AIOMgrError PloxLib_Open(const char* ploxId, const char* containerId, PloxType type,
                         uint32_t openFlags, uint32_t accessFlags, uint32_t action,
                         const char* managerName, uint64_t lockFileId, uint64_t sizeMB,
                         AIOHandle** device, void* handleInfo, char** devicePath, DDB** metadata);
AIOMgrError PloxLib_Close(AIOHandle* device, const char* ploxId);

// Through the volume's open device, or without one by its id. The errors are ETIMEDOUT, at once for
// a time-out of 0, and ENOENT for a volume without a device. A lock that can't be released ends the
// process.
AIOMgrError PloxLib_UserLockPlox(const char* ploxId, AIOHandle* device, uint32_t timeoutSeconds);
void PloxLib_UserUnlockPlox(const char* ploxId, AIOHandle* device);
}
