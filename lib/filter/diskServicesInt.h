// The services for disks that other tables of services offer, too.
#pragma once

#include "filter/filtLibInt.h"

// --- Scans (filterScan.cpp). Of what the filters let see: a question passes those from the owner
// of the scan on.

// `scan` points to a record of the caller's, or to NULL for one from the heap. Sizes of 0 are the
// defaults. A chunk is a multiple of the disk's logical sector.
DulseStatus FiltLibDulseDiskScanBeginEx(FiltLibDiskFilter* filter, Heap* heap, uint32_t chunkSize,
                                        uint32_t maxChunks, FiltLibDiskScan** scan);
// The next extent at or behind the offset. Its length is 0 when there is none up to the new offset.
DulseStatus FiltLibDiskScanGetExtent(FiltLibDiskScan* scan, uint32_t firstLink, uint32_t numLinks,
                                     uint32_t flags, uint64_t* offset, uint64_t* length);
void FiltLibDiskScanEnd(FiltLibDiskScan* scan);
uint64_t FiltLibDiskScanSize();  // that a scan takes of a heap

// --- New disks (diskServices.cpp)

// Fills the record for a disk on the hypervisor's volumes. FALSE: there is no such type.
bool FiltLibInitializeDiskParam(uint32_t type, uint64_t capacity, const char* path,
                                DiskLibCreateParam* param);

// --- Sidecars (sidecarServices.cpp). DULSE_BAD_PARAM for those that aren't open.

typedef void (*FiltLibSidecarIOFn)(DulseStatus status, void* buffer, void* data);

DulseStatus FiltLibCreateSidecarEx(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                   uint32_t zeroed, FiltLibSidecar** sidecar);
DulseStatus FiltLibCreateSidecar(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                 FiltLibSidecar** sidecar);
DulseStatus FiltLibDeleteSidecar(FiltLibDiskFilter* filter, uint32_t key);
DulseStatus FiltLibOpenSidecar(FiltLibDiskFilter* filter, uint32_t key, FiltLibSidecar** sidecar);
DulseStatus FiltLibCloseSidecar(FiltLibSidecar* sidecar);
DulseStatus FiltLibReadSidecar(FiltLibSidecar* sidecar, void* buffer, uint64_t length,
                               uint64_t offset);
DulseStatus FiltLibWriteSidecar(FiltLibSidecar* sidecar, const void* buffer, uint64_t length,
                                uint64_t offset);
DulseStatus FiltLibGetSidecarSize(FiltLibSidecar* sidecar, uint64_t* size);
DulseStatus FiltLibSetSidecarSize(FiltLibSidecar* sidecar, uint64_t size);
bool FiltLibSidecarAsyncIoSupported(FiltLibSidecar* sidecar);
uint64_t FiltLibSidecarAsyncIoAllocSize();
DulseStatus FiltLibReadSidecarAsync(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                    void* buffer, uint64_t length, uint64_t offset,
                                    FiltLibSidecarIOFn callback, void* data);
DulseStatus FiltLibWriteSidecarAsync(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                     const void* buffer, uint64_t length, uint64_t offset,
                                     FiltLibSidecarIOFn callback, void* data);
// Closes what the filters of a disk that is being closed have left open.
void FiltLibForgetSidecars(FiltLibContext* context);
