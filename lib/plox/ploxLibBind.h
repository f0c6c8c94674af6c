// Binding virtual volumes to this host: the array chooses the way to a volume, and the hypervisor
// kernel is told of it.
#pragma once

#include <cstdint>

#include "plox/ploxLibError.h"
#include "plox/ploxLibRecords.h"

// The kind of protocol endpoint that a volume is reached through.
enum PloxLibPEType : uint32_t {
    PLOXLIB_PE_SCSI = 0,
    PLOXLIB_PE_NFS = 1,
    PLOXLIB_PE_NFS4X = 2,
    PLOXLIB_PE_NVME = 3,
};

// What a volume is to the host that opens it.
enum PloxType : uint32_t {
    PLOX_TYPE_NONE = 0,  // only its device is opened
    PLOX_TYPE_DATA = 1,
    PLOX_TYPE_MEMORY = 2,
    PLOX_TYPE_CONFIG = 3,
    PLOX_TYPE_SWAP = 4,
    PLOX_TYPE_OTHER = 5,
};

struct PloxBindHandle {
    PloxLibPEType peType;
    char* peHostId;
    char* ploxId;
    char* secondaryId;
    PloxInfo* info;  // may be NULL
    uint64_t logicalSizeMB;
};

extern "C" {

// `isConfig` tells volumes of type PLOX_TYPE_CONFIG.
PloxLibError PloxLib_BindPlox(const char* containerId, const char* ploxId, bool isConfig,
                              PloxBindHandle** handle);
PloxLibError PloxLib_UnbindPlox(const char* containerId, const PloxBindHandle* handle,
                                bool isConfig);
void PloxLib_FreePloxBindHandle(PloxBindHandle* handle);

// On whatever host they are bound.
PloxLibErrorEx PloxLib_ForceUnbindPloxs(const char* const* ploxIds, uint32_t count);
PloxLibErrorEx PloxLib_UnbindAllPloxsFromHost(const char* hostId);
}
