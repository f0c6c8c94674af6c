// Services for filters that only the hypervisor's kernel can do: descriptors that processes share,
// and the news that a filter is out of work.
#include <atomic>

#include "base/str.h"
#include "filter/filtLibInt.h"
#include "kso/kso.h"
#include "platform/kernelCalls.h"

namespace {

DulseStatus FiltLibCrossFdCreate(uint64_t first, uint64_t second, uint64_t third) {
    return Kernel_Syscall(SYSCALL_CROSS_FD_CREATE, first, second, third) == MLB_OK
               ? DULSE_SUCCESS
               : DULSE_NO_RESOURCES;
}

DulseStatus FiltLibCrossFdShare(uint64_t first, uint64_t second, uint64_t third) {
    switch (Kernel_Syscall(SYSCALL_CROSS_FD_SHARE, first, second, third)) {
        case MLB_OK:
            return DULSE_SUCCESS;
        case MLB_EXISTS:
            return DULSE_ALREADY_EXISTS;
        case MLB_NO_MEMORY:
        case MLB_NO_RESOURCES:
            return DULSE_NO_RESOURCES;
        default:
            return DULSE_BAD_PARAM;
    }
}

DulseStatus FiltLibCrossFdTake(uint64_t first, uint64_t second, uint64_t third) {
    return Kernel_Syscall(SYSCALL_CROSS_FD_TAKE, first, second, third) == MLB_OK ? DULSE_SUCCESS
                                                                                 : DULSE_BAD_PARAM;
}

DulseStatus FiltLibReportFailure(const char* filterName, const char* reason) {
    struct {
        char filterName[64];
        char reason[444];
    } event = {};
    static_assert(sizeof event == 508);
    Log("FiltLib: IOFilter %s has stopped functioning due to an unrecoverable error. Reason: "
        "%s.\n",
        filterName, reason);
    if (FiltLibInitKSO() != DULSE_SUCCESS) {
        Log("FiltLib: Unable to initialize KSO.\n");
        return DULSE_FAILURE;
    }
    Str_Snprintf(event.filterName, sizeof event.filterName, "%s", filterName);
    Str_Snprintf(event.reason, sizeof event.reason, "%s", reason);
    switch (KSO_SetStruct(KSO_NODE_iofilters_statusDisabledEvent, nullptr, &event, sizeof event,
                          nullptr, 0)) {
        case MLB_OK:
            return DULSE_SUCCESS;
        case MLB_NOT_FOUND:
        case MLB_IS_DISCONNECTED:
            Log("FiltLib: Event not delivered to brackd. brackd not running?\n");
            return DULSE_FAILURE;
        default:
            Log("FiltLib: Unable to report failure to brackd.\n");
            return DULSE_FAILURE;
    }
}

}  // namespace

DulseStatus FiltLibInitKSO() {
    static std::atomic<bool> isKnown;
    if (isKnown) {
        return DULSE_SUCCESS;
    }
    char kernelStamp[21];
    const char* ownStamp;
    if (KSO_CheckSig(kernelStamp, sizeof kernelStamp, &ownStamp) != MLB_OK) {
        Log("FiltLib: MD5 signature mismatch with running molbane built on %s (FiltLib build date: "
            "%s).\n",
            kernelStamp, ownStamp);
        return DULSE_FAILURE;
    }
    isKnown = true;
    return DULSE_SUCCESS;
}

const DULSE_CrossFdApiV1 dulseCrossfdApiV1 = {
    .Create = FiltLibCrossFdCreate,
    .Share = FiltLibCrossFdShare,
    .Take = FiltLibCrossFdTake,
};

const DULSE_FailureApiV1 dulseFailureApiV1 = {
    .Report = FiltLibReportFailure,
};
