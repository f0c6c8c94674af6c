// What an open disk tells about itself, for the library's own use.
#pragma once

#include <memory>

#include "disk/diskLib.h"

struct ChainInfo;

extern "C" {

DiskLibError DiskLibGetInfo(DiskLibHandle handle, DiskLibInfo** info, bool wantPartitions,
                            bool skipObjParams, ChainInfo** chainInfo);
DiskLibError DiskLibSetGeometry(DiskLibHandle handle, const DiskLibGeometry* geometry, bool bios,
                                bool wholeChain, bool delayed);
}

struct DiskLibInfoDeleter {
    void operator()(DiskLibInfo* info) const {
        DiskLib_FreeInfo(info);
    }
};
using OwnedDiskLibInfo = std::unique_ptr<DiskLibInfo, DiskLibInfoDeleter>;
