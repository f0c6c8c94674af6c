// The tables of services that filters may ask for.
#include <cstring>

#include "filter/dulseInternal.h"
#include "filter/filtLibInt.h"

namespace {

struct Service {
    const char* name;
    const void* table;
};
const Service services[] = {
    {DULSE_AIO_API_V1, &dulseAioApiV1},         {DULSE_CACHEFILE_API_V1, &dulseCacheFileApiV1},
    {DULSE_CROSSFD_API_V1, &dulseCrossfdApiV1}, {DULSE_DISK_API_V1, &dulseDiskApiV1},
    {DULSE_DISK_API_V2, &dulseDiskApiV2},       {DULSE_DISK_API_V25, &dulseDiskApiV25},
    {DULSE_DISK_API_V26, &dulseDiskApiV26},     {DULSE_DISK_API_V27, &dulseDiskApiV27},
    {DULSE_FAILURE_API_V1, &dulseFailureApiV1}, {DULSE_HEAP_API_V1, &dulseHeapApiV1},
    {DULSE_HEAP_API_V2, &dulseHeapApiV2},       {DULSE_POLL_API_V1, &dulsePollApiV1},
    {DULSE_SCSI_API_V1, &dulseScsiApiV1},       {DULSE_TIMER_API_V1, &dulseTimerApiV1},
    {DULSE_VM_API_V1, &dulseVmApiV1},           {DULSE_WORK_API_V1, &dulseWorkApiV1},
    {DULSE_INTERNAL_API, &dulseInternalApi},
};

}  // namespace

const void* FiltLib_GetApi(const char* interfaceName) {
    for (const Service& service : services) {
        if (strcmp(service.name, interfaceName) == 0) {
            return service.table;
        }
    }
    return nullptr;
}
