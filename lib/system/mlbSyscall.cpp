/*
 * Asks the kernel for its API checksum, compares it with the library's own and remembers a match
 * for the life of the process, whereas after a failure the next call checks again.
 */
#include "system/mlbSyscall.h"

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>

#include <atomic>

#include "base/hostType.h"
#include "base/str.h"
#include "platform/kernelCalls.h"
#include "system/err.h"
#include "system/mlbStatus.h"

namespace {

bool Check(char* errorText, size_t size) {
    uint32_t checksum = 0;
    // Cleared first, so that an EPERM left over from an earlier call can't be reported as the
    // cause of this one's failure.
    errno = 0;
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_GET_API_CHECKSUM, &checksum);
    if (status != MLB_OK && errno == EPERM) {
        Str_Snprintf(errorText, size, "Failed to get molbane version: %s (running as non-root?)",
                     Err_Errno2String(EPERM));
    } else if (status != MLB_OK) {
        Str_Snprintf(errorText, size, "Failed to get molbane version: %#x", status);
    } else if (checksum != kernelApiChecksum) {
        Str_Snprintf(errorText, size,
                     "The system call API checksum does not match (%#x [kernel] != %#x [user]).",
                     checksum, kernelApiChecksum);
    }
    return status == MLB_OK && checksum == kernelApiChecksum;
}

}  // namespace

bool MlbSyscall_Init(bool exitOnError, char* errorText, size_t size) {
    static std::atomic<bool> passed;
    if (errorText != nullptr && size != 0) {
        *errorText = '\0';
    }
    if (passed) {
        return true;
    }
    // This comes before the failure handling, so on such a host exitOnError doesn't end the
    // process and the caller's buffer stays empty.
    if (!HostType_OSIsMlb() || HostType_OSIsSimulator()) {
        return false;
    }
    char ownText[128];
    const bool hasPassed =
        errorText == nullptr ? Check(ownText, sizeof ownText) : Check(errorText, size);
    if (hasPassed) {
        passed = true;
        return true;
    }
    if (errorText == nullptr) {
        fprintf(stderr, "Error during version check: %s\n", ownText);
    }
    if (exitOnError) {
        exit(-1);
    }
    return false;
}
