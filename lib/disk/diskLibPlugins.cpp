// Plug-ins that bring disks of their own, of which there are none yet.
#include "disk/diskLibInt.h"

const char* DiskLib_TransportPluginGetList() {
    return "file:nbdssl:nbd";
}

DiskLibError DiskLib_GetNASNelkSupportStatus(const char* path, bool*, bool*) {
    DISKLIB_LOG(logDetail, "LIB_MISC   ", "Getting NELK support status for %s", path);
    return DISKLIB_NOTSUPPORTED;  // told by plug-ins for network storage, of which there are none
}
