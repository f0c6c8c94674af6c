// Requests of the library itself.
#pragma once

#include "disk/diskLib.h"

struct IOVector;

extern "C" {

uint32_t DiskLibRequestSize(void);  // of a record in a handle's request pool
void DiskLibCountRequests(DiskLibHandle handle, uint32_t* all, uint32_t* merged, uint32_t* split);
// Until no request is in flight, whose callback may still be running.
void DiskLibWaitForRequests(DiskLibHandle handle);
bool DiskLibIOVIsValid(const IOVector* vector);
void DiskLibAsyncDone(void* result, DiskLibError error);  // stores the error in *result
// Synchronous, with the signatures that partition tables are read and written through.
bool DiskLibReadSectors(void* handle, uint64_t sector, uint64_t count, void* buffer);
bool DiskLibWriteSectors(void* handle, uint64_t sector, uint64_t count, const void* buffer);
}
