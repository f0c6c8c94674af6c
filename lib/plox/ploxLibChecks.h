// Checks of virtual volumes, and questions to the hypervisor kernel about them.
#pragma once

#include <cstdint>

#include "plox/ploxLibRecords.h"

enum PloxLibAccessibility : uint32_t {
    PLOXLIB_ACCESS_NONEXISTENT = 0,
    PLOXLIB_ACCESS_UNCONFIRMED = 1,  // also for a volume that others hold locked
    PLOXLIB_ACCESS_INACCESSIBLE = 2,
    PLOXLIB_ACCESS_ACCESSIBLE = 3,
    PLOXLIB_ACCESS_INVALID = 0xFFFFFFFF,
};

struct PloxLibQueryPolicyInfo {
    const char* ploxId;
    char* policy;        // new
    PloxLibError error;  // of this volume
};

constexpr uint32_t PLOX_CONFIG_BINDING_SIZE = 2506;

extern "C" {

// --- Volumes

// At most 32768 different volumes. Takes the user lock of each meanwhile, for which it may wait ten
// seconds. What the daemon doesn't tell stays as it was.
PloxLibErrorEx PloxLib_ArePloxsAccessible(const char* containerId, const char* const* ploxIds,
                                          uint32_t count, PloxLibAccessibility* results);
PloxLibError PloxLib_QueryPolicy(const char* containerId, uint32_t count,
                                 PloxLibQueryPolicyInfo* infos);
PloxLibError PloxLib_GetBatchPloxInfo(const char* containerId, const char* const* ploxIds,
                                      uint32_t count, PloxQueryResult** result);
PloxLibError PloxLib_NotifyPloxClose(const char* containerId, const char* ploxId);

// Which form the file system of a namespace has, 1 or 2. `path` is any path in its datastore.
PloxLibError PloxLib_GetNSVersion(const char* ploxId, const char* path, uint32_t* version);

// --- Their devices

// The binding as the kernel has it, of PLOX_CONFIG_BINDING_SIZE bytes; PLOXLIB_STORAGE_FAULT for a
// broken one.
PloxLibError PloxLib_ConfigPloxBindingIoctl(const char* ploxId, void* binding);
PloxLibError PloxLib_IsUnmapSupported(const char* ploxId, bool* isSupported);

// --- The kernel

// Not 0 when snapshots of several volumes can be taken together.
uint32_t PloxLib_IsVectoredSnapSupported(void);
// All bits set when there is no such option.
uint32_t PloxLib_GetConfigOpt(const char* name);
// 0 when a process of this name runs, PLOXLIB_NOT_FOUND when none does, or a status of the kernel
// (system/mlbStatus.h).
uint32_t PloxLib_ProcessLookup(const char* name);
}
