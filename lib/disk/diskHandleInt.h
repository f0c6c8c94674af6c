// Opening behind the interface.
#pragma once

#include "disk/diskLib.h"

struct ChainInfo;

extern "C" {

// `checkCapacity`: refuse what the host can't use. `info` and `chainInfo` may be NULL.
DiskLibError DiskLibOpenInt(const DiskLibOpenParam* param, bool checkCapacity, bool skipObjParams,
                            DiskLibHandle* handle, DiskLibInfo** info, ChainInfo** chainInfo);
// Closes the chain, if it still has one, and frees the handle, which is on no list any more.
DiskLibError DiskLibCloseChainOfHandle(DiskLibHandle handle);
}
