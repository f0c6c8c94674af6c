// What the disk library and its plug-ins have in common.
//
// A plug-in library exports QuvDiskLibPlugin_EntryPoint, a variable that points to a list of
// records, ended by NULL. Transport plug-ins serve disks whose paths begin with their name and
// "://"; NAS plug-ins let file servers clone files, reserve room for them and tell their sizes.
// Results are the errors of the automation interface, 0 for success.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "disk/diskLibError.h"

constexpr uint32_t DISKPLUGIN_TRANSPORT = 0;
constexpr uint32_t DISKPLUGIN_NAS = 1;
constexpr uint32_t DISKPLUGIN_TRANSPORT_RESIDENT = 2;  // its library stays loaded

extern "C" {

typedef void (*DiskPluginLogFn)(const char* format, va_list arguments);

struct DiskPluginGeometry {
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;
};

// What a plug-in's handle of an open disk points to.
struct DiskPluginDisk {
    uint64_t capacity;     // in sectors
    uint32_t adapterType;  // 1 ide, 2 buslogic, 3 lsilogic, 256 unknown
    DiskPluginGeometry geometry;
    DiskPluginGeometry biosGeometry;
    uint32_t contentID;
    uint16_t virtualHWVersion;  // 0: none
};

typedef void (*DiskPluginCompletionFn)(void* data, uint64_t error);

// Open, Close and IO are always there. Texts are asked for twice, first without a buffer:
// QUV_E_BUFFER_TOOSMALL then comes with the size.
struct DiskPluginTransport {
    uint64_t (*Open)(const char* name, uint32_t mode, void* argument, DiskPluginDisk** disk);
    uint64_t (*Close)(DiskPluginDisk* disk);
    // QUV_ASYNC: the completion function follows, or was called already.
    uint64_t (*IO)(DiskPluginDisk* disk, uint32_t read, uint64_t startSector, uint64_t numSectors,
                   void* buffer, DiskPluginCompletionFn completion, void* data);
    uint64_t (*Sanitize)(const char* name, char* buffer, size_t size, size_t* needed);
    uint64_t (*Wait)(DiskPluginDisk* disk);
    uint64_t (*DDBEnumerate)(DiskPluginDisk* disk, char* buffer, size_t size, size_t* needed);
    uint64_t (*DDBGet)(DiskPluginDisk* disk, const char* key, char* buffer, size_t size,
                       size_t* needed);
    uint64_t (*DDBSet)(DiskPluginDisk* disk, const char* key, const char* value);
    uint64_t (*UpdateGeometry)(DiskPluginDisk* disk, uint32_t adapterType,
                               DiskPluginGeometry geometry, DiskPluginGeometry biosGeometry);
};

struct DiskPluginMount {
    char* fsType;
    uint32_t version;
    char* remoteServer;
    char* remoteMountPoint;
    char* localMountPoint;
};

constexpr uint32_t NAS_PRIMITIVE_CLONE = 0x4E415331;
constexpr uint32_t NAS_PRIMITIVE_RESERVE_SPACE = 0x4E415332;
constexpr uint32_t NAS_PRIMITIVE_EXT_STATS = 0x4E415333;

struct NasPluginProgress {
    void* context;
    uint64_t step;                                    // in bytes
    uint64_t done;                                    // since the last report
    uint32_t (*report)(NasPluginProgress* progress);  // 0: stop
};

struct NasPluginResult {
    uint64_t error;
    uint64_t logicalBytes;  // these three for statistics
    uint64_t allocatedBytes;
    uint64_t uniqueBytes;
};

struct NasPluginRequest {
    uint32_t primitive;
    NasPluginProgress* progress;  // NULL for statistics
    NasPluginResult* result;
    const char* path;         // or that of the source
    const char* destination;  // of a clone, like the next two
    uint32_t flags;
    const DiskPluginMount* sourceMount;  // when the source lies on another one
};

struct DiskPluginNas {
    uint64_t (*StartSession)(const DiskPluginMount* mount, uint32_t reserved, uint32_t* session);
    uint64_t (*EndSession)(uint32_t session);
    void (*ExecPrimitive)(uint32_t session, NasPluginRequest* request);
    uint64_t (*SupportStatus)(uint32_t session, uint32_t primitive);  // 0: supported
};

struct QuvDiskLibPlugin {
    uint32_t version;  // 1
    int32_t minorVersion;
    uint32_t type;
    const char* name;
    // Both may be NULL. Must not load plug-ins itself.
    uint64_t (*Init)(DiskPluginLogFn log, DiskPluginLogFn warning, DiskPluginLogFn panic);
    void (*Exit)(void);
    union {
        DiskPluginTransport transport;
        DiskPluginNas nas;
    };
};
static_assert(offsetof(QuvDiskLibPlugin, transport.UpdateGeometry) == 104);

// One plug-in library, or every one in a folder, where those that fail are left out. The library
// must be initialised. Plug-ins stay until it ends.
DiskLibError DiskLib_PluginLoadFromPath(const char* path);
// A library that the caller has opened, and keeps open.
DiskLibError DiskLib_PluginLoadFromHandle(void* library);
}
