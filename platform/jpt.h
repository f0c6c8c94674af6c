// The host's copy service for disks, as first-class disks use it when they are cloned or moved.
//
// Disks are copied link by link, the base first. This service copies within the process, with the
// disk library; a host that has one for copies between machines defines these functions itself.
// Results are 0 for a success. A session is used by one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

#include "disk/diskLibTypes.h"

struct JptSession;

enum JptFileType : uint32_t {
    JPT_FILE_BASE = 2,
    JPT_FILE_DELTA = 3,
    JPT_FILE_DEVICE_MAP = 6,
};

enum JptCopyFlags : uint32_t {
    JPT_COPY_ALWAYS = 0x20018,
    JPT_COPY_EAGER_ZEROED = 0x40,
    JPT_COPY_THIN = 0x80,
    JPT_COPY_LAZY_ZEROED = 0x1000,
    JPT_COPY_SE_SPARSE = 0x4000,  // wanted of a delta, like the last one
    JPT_COPY_DEVICE_MAP = 0x8000,
    JPT_COPY_MOVE = 0x10000,  // the source goes; else the copy is another disk for those who use it
    JPT_COPY_VIRTUAL_VOLUME = 0x80000,
};

struct JptParams {
    uint32_t isLocal;  // 1
    uint32_t reserved[63];
};

// For Jpt_Init; -1 and 0: none.
struct JptLimits {
    int64_t limits[3];
    uint32_t flags;
};

struct JptCloneSpec {
    uint32_t fileType;
    uint32_t flags;
    const char* policy;  // of the storage; "" or NULL: none
    uint64_t reserved1[2];
    const char* keyId;  // to encrypt the copy with, else NULL; so is the next
    const char* keyProviderId;
    uint64_t reserved2[2];
    union {
        const char* parent;  // of a delta's copy
        bool isPhysical;     // of a map: commands pass through it
    };
    const char* deviceName;  // that a map is to name
};
static_assert(sizeof(JptCloneSpec) == 80);

struct JptProgress {
    uint64_t reserved[2];
    void* data;
    DiskLibProgressFunc function;  // may be NULL
};
static_assert(sizeof(JptProgress) == 32);

// The size in bytes stands in the reply, at a place that goes by the type.
struct JptFileInfo {
    uint32_t status;  // 0: the reply is there
    uint32_t fileType;
    uint32_t pathSize;  // with its NUL
    const char* path;
    uint8_t reply[40];
};
static_assert(sizeof(JptFileInfo) == 64);

constexpr size_t JptSizeOffset(uint32_t fileType) {
    return fileType == JPT_FILE_DELTA ? 28 : 20;
}

extern "C" {

// Once before the first session.
bool Jpt_Init(uint32_t mode, uint32_t reserved1, uint32_t reserved2, uint32_t reserved3,
              JptLimits limits);

int Jpt_AllocateSession(JptSession** session);
void Jpt_InitParams(JptParams* params);
int Jpt_NewClient(const JptParams* params, JptSession* session);
void Jpt_CloseSession(JptSession* session);
const char* Jpt_GetLastError(JptSession* session);  // lives until the next call

int Jpt_GetLocalFileInfo(JptSession* session, JptFileInfo* info);
// Copies one link. The copy is no snapshot, and only a disk that moves stays the same for machines:
// who knows the source by another identity gives that to the whole copy.
int Jpt_CloneFileExt(JptSession* session, const char* source, const char* destination,
                     const JptCloneSpec* spec, uint32_t count, const JptProgress* progress);
}
