// I/O filters: plug-ins that see, and may change, what is read and written. This is what the disk
// needs of it.
#pragma once

#include <memory>

#include "disk/diskChainInt.h"

struct FiltLibConfig;
struct FiltLibContext;

extern "C" {

DiskLibError DiskLibVDFMInit(DiskLibHandle handle, const ChainInfo* info, const char* aioMgrName);
void DiskLibVDFMShutdown(DiskLibHandle handle);
// Kernel filters let go of a parent while its child is made. `detached` says whether to attach them
// again.
DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle handle, bool* detached);
DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle handle);
DiskLibError DiskLibFiltLibInit(DiskLibHandle handle, const DiskLibInfo* info, bool force);
DiskLibError DiskLibFiltLibExit(DiskLibHandle handle);
// Asks the filters of a locked disk to let go of it. Whether they did.
bool DiskLibNotifyDiskLocked(const DiskLibOpenParam* param);
// A storage policy or a list of filters, as the configuration of a new disk's I/O filters; NULL for
// none. The policy may come back in another form, malloc'ed. Freed with DiskLibFilterConfigFree.
DiskLibError DiskLibGetFilterConfig(const char* policy, const char* specList,
                                    FiltLibContext* parentFilters, char** normalisedPolicy,
                                    FiltLibConfig** config);
void DiskLibFilterConfigFree(FiltLibConfig* config);
bool DiskLibFilterConfigEncrypts(const FiltLibConfig* config);
// What a new disk's own database asks for. `force`: also on a disk open without I/O.
DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle handle, const DiskLibInfo* info,
                                           bool force);
DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle handle, const FiltLibConfig* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc progress,
                                     void* progressData);
DiskLibError DiskLibNotifySnapshot(DiskLibHandle destination, const char* filters,
                                   const DiskLibInfo* destinationInfo, uint32_t kind);
// Tells the I/O filters, and copies sidecars to the destination.
DiskLibError DiskLibNotifyCollapse(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                   DiskLibProgressFunc progress, void* progressData);
}

struct FiltLibConfigDeleter {
    void operator()(FiltLibConfig* config) const {
        DiskLibFilterConfigFree(config);
    }
};
using OwnedFiltLibConfig = std::unique_ptr<FiltLibConfig, FiltLibConfigDeleter>;
