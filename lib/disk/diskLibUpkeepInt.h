// Maintenance of open disks, for the library's own use.
#pragma once

#include "disk/diskLib.h"

struct DiskLibRestorePolicyCtx {
    DiskLibCompletionCB callback;
    void* clientData;
    DiskLibHandle handle;
};

extern "C" {

// Completes an operation during which the disk had another performance hint: it gets the normal one
// back, then the caller hears.
void DiskLibRestoreDiskPolicyCB(void* context, DiskLibError error);
}
