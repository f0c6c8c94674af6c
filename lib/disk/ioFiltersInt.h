// I/O filters: plug-ins that see, and may change, what is read and written. This is what the disk
// needs of it.
#pragma once

#include <memory>

#include "disk/diskChainInt.h"

struct FiltLibFilterConfig;
struct FiltLibContext;

extern "C" {

// A constant text for what a DISKLIB_FILTLIB goes on with, whatever that is, with its message id.
const char* DiskLibFilterStatusToMsgString(uint32_t status);

DiskLibError DiskLibVDFMInit(DiskLibHandle handle, const ChainInfo* info, const char* aioMgrName);
void DiskLibVDFMShutdown(DiskLibHandle handle);
// Kernel filters let go of a parent while its child is made. `detached` says whether to attach them
// again.
DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle handle, bool* detached);
DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle handle);
// Before a request of a disk that is `filtered`: its filters may be waiting for one.
DiskLibError DiskLibVDFMWake(DiskLibHandle handle);
// Whether the disk has lost filters that it needs: then it can't be read or written.
void DiskLibVDFMSetLacking(DiskLibHandle handle, bool lacksFilters);
// No request wakes the filters while these change: the kernel holds it back until the end.
void DiskLibVDFMBeginChange(DiskLibHandle handle);
void DiskLibVDFMEndChange(DiskLibHandle handle);
// The file behind the kernel filters is another one, or has another size in bytes.
DiskLibError DiskLibVDFMSetNewMetaHandles(DiskLibHandle handle, ObjHandle object, uint64_t fileID);
DiskLibError DiskLibVDFMUpdateFileSize(DiskLibHandle handle, uint64_t size);
// That file, while there are kernel filters.
bool DiskLibVDFMGetMetaHandles(DiskLibHandle handle, ObjHandle* object, uint64_t* fileID);

// The filters of an open disk, without which it must not be used for I/O. Handles without I/O, or
// without filters, get them only by force, and then only to ask and tell them something. The
// information may be NULL.
DiskLibError DiskLibFiltLibInit(DiskLibHandle handle, const DiskLibInfo* info, bool force);
DiskLibError DiskLibFiltLibExit(DiskLibHandle handle);
// The same with the sidecars, in which filters keep what is theirs.
DiskLibError DiskLibFilterAndSidecarInit(DiskLibHandle handle, const DiskLibInfo* info, bool force);
DiskLibError DiskLibFilterAndSidecarExit(DiskLibHandle handle);
DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle handle, const DiskLibInfo* info,
                                           bool force);
// Asks the filters of a locked disk to let go of it. Whether they did.
bool DiskLibNotifyDiskLocked(const DiskLibOpenParam* param);
// A storage policy or a list of filters, as the configuration of a new disk's I/O filters; NULL for
// none. The policy may come back in another form, malloc'ed. Freed with DiskLibFilterConfigFree.
DiskLibError DiskLibGetFilterConfig(const char* policy, const char* specList,
                                    FiltLibContext* parentFilters, char** normalisedPolicy,
                                    FiltLibFilterConfig** config);
void DiskLibFilterConfigFree(FiltLibFilterConfig* config);
bool DiskLibFilterConfigEncrypts(const FiltLibFilterConfig* config);

// What happens to a disk. Where it isn't open with its filters they are loaded for it. The first
// one attaches filters to a new disk, which has none.
DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle handle, const FiltLibFilterConfig* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc progress,
                                     void* progressData);
// These two hand the filters of a disk on to its child, or to its copy.
DiskLibError DiskLibNotifySnapshot(DiskLibHandle destination, const char* filters,
                                   const DiskLibInfo* destinationInfo, uint32_t kind);
DiskLibError DiskLibNotifyClone(DiskLibHandle destination, const char* filters,
                                const DiskLibInfo* destinationInfo, DiskLibProgressFunc progress,
                                void* progressData);
DiskLibError DiskLibNotifyGrow(DiskLibHandle handle, uint64_t capacity,
                               DiskLibProgressFunc progress, void* progressData);
// `marked`: also to the filters of a disk in persistent memory, which can't be used there.
DiskLibError DiskLibNotifyFiltersOfDelete(DiskLibHandle handle, bool marked);

// What is used of a disk, as its filters see it. FALSE: it has none, and the chain is to be asked.
bool DiskLibGetChunksOfFilters(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                               uint64_t chunkSize, uint64_t start, uint64_t numSectors,
                               uint32_t flags, DiskLibProgressFunc progress, void* progressData,
                               BitVector* chunks, DiskLibError* error);
}

struct FiltLibConfigDeleter {
    void operator()(FiltLibFilterConfig* config) const {
        DiskLibFilterConfigFree(config);
    }
};
using OwnedFiltLibConfig = std::unique_ptr<FiltLibFilterConfig, FiltLibConfigDeleter>;
