// Work that network file servers do for the library on their own files: cloning one, reserving its
// room, telling its sizes. A NAS plug-in asks the server, or the hypervisor's daemon does.
//
// On file systems that have neither, all of them answer DISKLIB_NOTSUPPORTED, and the caller does
// the work itself.
#pragma once

#include "disk/nativeSnapshotsInt.h"
#include "extent/diskPlugin.h"

// Kinds of work that a server supports.
constexpr uint32_t NAS_SUPPORTS_CLONE = 0x1;
constexpr uint32_t NAS_SUPPORTS_RESERVE_SPACE = 0x2;
constexpr uint32_t NAS_SUPPORTS_EXT_STATS = 0x4;

// Flags of a clone.
constexpr uint32_t NAS_CLONE_LAZY = 0x1;
constexpr uint32_t NAS_CLONE_DAEMON_ONLY = 0x2;
constexpr uint32_t NAS_CLONE_DRY_RUN = 0x4;
constexpr uint32_t NAS_CLONE_FOURTH = 0x8;

struct NasExtStats {
    uint64_t logicalBytes;
    uint64_t allocatedBytes;
    uint64_t uniqueBytes;
    uint64_t reserved;
    uint32_t isValid;
    uint64_t allocationType;  // set by the caller; only the daemon changes it
};
static_assert(sizeof(NasExtStats) == 48);

extern "C" {

// The progress record advances by `weight` percent of the work. Does nothing for files that aren't
// on such a server.
DiskLibError DiskLibNasPluginReserveSpace(const char* path, uint32_t weight,
                                          DiskLibProgressRecord* progress);
DiskLibError DiskLibNasPluginGetExtStats(const char* path, NasExtStats* stats);
// Bits other than those above keep their values, unless the daemon answers.
DiskLibError DiskLibNasPluginGetNelkSupportStatus(const char* path, uint32_t* flags);
void DiskLibNasPluginCleanup(void);

// The daemon's part. Results are errors of the automation interface.
uint64_t NasPluginIpcClone(const char* source, const char* destination, uint32_t flags,
                           DiskLibProgressRecord* progress);
uint64_t NasPluginIpcReserveSpace(const char* path, uint32_t weight,
                                  DiskLibProgressRecord* progress);
uint64_t NasPluginIpcGetExtStats(const char* path, NasExtStats* stats);
uint64_t NasPluginIpcGetNelkSupportStatus(const char* path, uint32_t* flags);
}

#include <string>

// The full path of a file that need not exist yet; empty when its folder doesn't.
std::string NasDestinationPath(const char* path);
