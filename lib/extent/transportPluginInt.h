// Disks that plug-ins serve: a path is the name of the plug-in, "://", and what it makes of the
// rest.
#pragma once

#include "disk/diskPluginsInt.h"

extern "C" {

// NULL without a "://", before the library is initialized, or when no plug-in has the name. The
// result is given back with the detach function.
DiskLibTransportPluginAttachment* DiskLibTransportPluginAttach(const char* path);
void DiskLibTransportPluginDetach(DiskLibTransportPluginAttachment* attachment);
DiskLibTransportPluginAttachment* DiskLibTransportPluginGetInstance(const Extent* extent);
DiskLibError DiskLibTransportPluginOpen(Descriptor* descriptor, DiskLibOpenFlags flags,
                                        void* argument, Extent** extent);
// Success with a NULL value means that there is no such key.
DiskLibError DiskLibTransportPluginDDBGet(const DiskLibTransportPluginAttachment* attachment,
                                          const char* key, char** value);
DiskLibError DiskLibTransportPluginDDBSet(const DiskLibTransportPluginAttachment* attachment,
                                          const char* key, const char* value);
// The array ends with NULL; it and its strings belong to the caller.
char** DiskLibTransportPluginDDBEnumerate(const DiskLibTransportPluginAttachment* attachment);
// The database ends up with the disk's values, whether the plug-in agreed or not.
DiskLibError DiskLibTransportPluginUpdateGeometry(
    const DiskLibTransportPluginAttachment* attachment, DDB* ddb);
char* DiskLibTransportPluginSanitize(const DiskLibTransportPluginAttachment* attachment,
                                     const char* path);
char* DiskLibTransportPluginGetList(void);  // "file:nbdssl:nbd" and the plug-ins
}
