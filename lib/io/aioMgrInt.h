// What the registry gives each manager, and what the managers share.
#pragma once

#include <atomic>

#include "io/aioMgr.h"
#include "io/fileIO.h"

struct AIOMgrEntry {
    const AIOMgrInterface* interface;
    void* area;  // the manager's own state, zero at first
    uint64_t handleSize;
    uint32_t references;  // one of the registry, one of each open handle
    bool enabled;
    bool deleted;
};

struct AIOHandle {
    AIOMgrEntry* manager;
    const AIOMgrInterface* interface;
    void* area;  // the manager's state of this file, zero at first
};

// The errors of the file layer as those of a manager. A failure is never 0, whatever errno holds.
AIOMgrError AIOMgrFromErrno(int error);
AIOMgrError AIOMgrFromFileIO(FileIOResult result);

// An ioctl on the open file, with super-user rights when it was opened for that.
AIOMgrError AIOMgrIoctl(const FileIODescriptor* file, int32_t request, uint64_t argument);
AIOMgrError AIOMgrGetSize(const FileIODescriptor* file, uint64_t* size);
