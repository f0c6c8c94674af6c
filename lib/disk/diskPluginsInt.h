// Disks that plug-ins serve, and beside them network block devices and images of backup programs.
// Their code stands in extent/; imageFormats.cpp names it.
#pragma once

#include "disk/descriptorInt.h"

// The disk that a descriptor has from a plug-in.
struct DiskLibTransportPluginAttachment;

struct DiskPlugins {
    bool (*Init)(void);
    void (*Exit)(void);
    DiskLibTransportPluginAttachment* (*Attach)(const char* path);  // NULL: no plug-in serves it
    void (*Detach)(DiskLibTransportPluginAttachment* attachment);
    // Fills the descriptor, which has its attachment.
    DiskLibError (*Open)(Descriptor* descriptor, DiskLibOpenFlags flags, void* argument,
                         Extent** extent);
    char* (*Sanitize)(const DiskLibTransportPluginAttachment* attachment, const char* path);
    DiskLibError (*DDBGet)(const DiskLibTransportPluginAttachment* attachment, const char* key,
                           char** value);  // NULL for an unknown one
    DiskLibError (*DDBSet)(const DiskLibTransportPluginAttachment* attachment, const char* key,
                           const char* value);
    char** (*DDBEnumerate)(const DiskLibTransportPluginAttachment* attachment);
    DiskLibError (*UpdateGeometry)(const DiskLibTransportPluginAttachment* attachment, DDB* ddb);
    bool (*IsNetworkBlockDevice)(const char* path);
    const char* (*NetworkBlockDeviceError)(uint32_t error);  // with its message id, like the next
    const char* (*ThirdPartyError)(uint32_t error);
};
extern const DiskPlugins diskPlugins;
