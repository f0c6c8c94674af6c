// The sizes of virtual volumes, what they take of their array, and how they change.
//
// The cache of a volume's metadata also holds its sizes. While one changes they are marked: who
// finds the mark asks the array.
#include <algorithm>

#include "object/objLibInt.h"
#include "platform/kernelCalls.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibContainers.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;
constexpr uint32_t defaultChunkSize = 65536;
constexpr uint64_t largestDefault = 0x3e0000000000;
constexpr double trustedSeconds = 900;

using OwnedSpaceStats =
    std::unique_ptr<PloxSpaceStatsInfo, PloxRecordDeleter<PloxLib_FreePloxSpaceStatsInfo>>;

// Selectors of the size that is asked for.
constexpr uint32_t onlyLogical = 0x1;
constexpr uint32_t mayBeCached = 0x8;

PloxLibError AskForSpace(const PloxObjId& id, bool cached, OwnedSpaceStats* stats) {
    PloxSpaceStatsInfo* found = nullptr;
    const PloxLibError error = cached ? PloxLib_CachedSpaceStatsForPlox(id.c(), id.v(), &found)
                                      : PloxLib_SpaceStatsForPlox(id.c(), id.v(), &found);
    stats->reset(found);
    return error == PLOXLIB_SUCCESS && found == nullptr ? PLOXLIB_BAD_RESPONSE : error;
}

void SetSizes(DDB* cached, const PloxSpaceStatsInfo& stats) {
    char* now = nullptr;
    PloxLib_GetUtcTimeString(&now);
    const Owned<char> time(now);
    DDBSet(cached, PLOX_KEY_SIZE_LOGICAL_MB, "%ld", stats.logicalMB);
    DDBSet(cached, PLOX_KEY_SIZE_COMMITTED_MB, "%lu", PloxObjAllocatedMB(stats));
    if (time != nullptr) {
        DDBSet(cached, PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME, "%s", time.get());
    } else {
        DDBEntryRemove(cached, PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME);
    }
}

void TellSizes(uint64_t logicalMB, uint64_t allocatedMB, ObjAllocSizeInfo* info) {
    *info = {.logicalSize = logicalMB * mebibyte, .allocatedSize = allocatedMB * mebibyte};
}

// FALSE when the cached sizes are missing or too old.
bool TellCachedSizes(const DDB* cached, ObjAllocSizeInfo* info) {
    const std::string updated = PloxObjGet(cached, PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME);
    if (updated.empty()) {
        Log("OBJLIB-PLOXOBJ : %s: Could not find key Size_CommittedLastUpdateTime, populating "
            "cache again. \n",
            "PloxObjGetAllocSize");
        return false;
    }
    char* text = nullptr;
    PloxLib_GetUtcTimeString(&text);
    const Owned<char> now(text);
    double age = 0;
    if (now == nullptr || PloxLib_DiffUtcTimeString(text, updated.c_str(), &age) != 0) {
        Log("OBJLIB-PLOXOBJ : %s: Could not get current time, consider cache as expired. \n",
            "PloxObjGetAllocSize");
        return false;
    }
    if (age < 0 || age >= trustedSeconds) {
        Log("OBJLIB-PLOXOBJ : %s: cache expired lastUpdateTime: %s currTime: %s \n",
            "PloxObjGetAllocSize", updated.c_str(), text);
        return false;
    }
    uint64_t logicalMB = 0;
    uint64_t allocatedMB = 0;
    if (!DDBGetUint64(cached, PLOX_KEY_SIZE_LOGICAL_MB, &logicalMB) || logicalMB == 0 ||
        !DDBGetUint64(cached, PLOX_KEY_SIZE_COMMITTED_MB, &allocatedMB)) {
        return false;
    }
    TellSizes(logicalMB, allocatedMB, info);
    return true;
}

const char* NameOfPadded(ObjClass objClass) {
    return objClass >= OBJ_CLASS_MEMORY && objClass <= OBJ_CLASS_QEBPERSIST
               ? ObjLib_ObjClassToString(objClass)
               : nullptr;
}

// Nobody may resize a volume that shares its data, or whose data others share.
ObjLibError CheckRelatives(const PloxObjId& id, const DDB* metadata) {
    if (PloxObjHasParent(metadata)) {
        Warning(
            "OBJLIB-PLOXOBJ : %s: Failing resize of snap plox, plox-id: %s, container-id: %s, "
            "parent-plox-id: %s, parent-container-id: %s. \n",
            "PloxObjTruncateInt", id.v(), id.c(), PloxObjGet(metadata, PLOX_KV_KEY_PARENT).c_str(),
            PloxObjGet(metadata, PLOX_KV_KEY_PARENT_CONTAINER).c_str());
        return OBJLIB_INVALID;
    }
    uint32_t references = 0;
    const PloxLibError error = PloxLib_QueryReferencePlox(id.c(), id.v(), false, &references);
    if (error == PLOXLIB_SUCCESS && references != 0) {
        Warning(
            "OBJLIB-PLOXOBJ : %s: Failing resize request for plox, as it has "
            "referencesContainerId=%s, PloxId=%s",
            "PloxObjTruncateInt", id.c(), id.v());
        return OBJLIB_INVALID;
    }
    return PloxLibToObjLibError(error);
}

// Whether the resize succeeded or not: the array knows.
void CacheNewSizes(const PloxObjId& id, const char* nameSpace) {
    OwnedSpaceStats stats;
    const PloxLibError answer = AskForSpace(id, false, &stats);
    if (answer != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: SpaceStats failed for Plox '%s': %s\n", "PloxObjTruncateInt",
            id.v(), PloxLib_Err2String(answer));
    }
    const PloxLibError error = PloxObjChangeSizes(id.volume, nameSpace, [&](DDB* cached) {
        if (answer == PLOXLIB_SUCCESS) {
            SetSizes(cached, *stats);
        } else {
            DDBEntryRemove(cached, PLOX_KEY_SIZE_LOGICAL_MB);
            DDBEntryRemove(cached, PLOX_KEY_SIZE_COMMITTED_MB);
            DDBEntryRemove(cached, PLOX_KEY_SIZE_COMMITTED_LAST_UPDATE_TIME);
        }
        DDBEntryRemove(cached, PLOX_KEY_SIZE_INCONSISTENT);
        return true;
    });
    if (error != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: Write MetaData Failed to make metadata consistent for Plox '%s': "
            "%s\n",
            "PloxObjTruncateInt", id.v(), PloxLib_Err2String(error));
    }
}

// The size becomes the one that the volume gets.
ObjLibError PloxObjTruncateInt(const PloxObjId& id, const char* nameSpace, ObjClass objClass,
                               uint64_t* size, ObjProgress* progress) {
    if (progress != nullptr && (progress->total == 0 || progress->isUsed == 0)) {
        PLOXOBJ_LOG("Invalid progress record\n");
        return OBJLIB_INVALID;
    }
    ObjLibError error = PloxObjCheckSize(objClass, size);
    if (PloxObjFailed(error)) {
        return error;
    }
    OwnedDDB metadata = PloxObjReadCache(id.volume, nameSpace);
    if (metadata == nullptr) {
        error = PloxObjFetchMetadata(id, &metadata);
    }
    if (!PloxObjFailed(error)) {
        error = CheckRelatives(id, metadata.get());
    }
    if (PloxObjFailed(error)) {
        return error;
    }
    // A cache that kept the old size would have the volume cut to it.
    const std::string home = PloxObjGet(metadata.get(), PLOX_KV_KEY_NAMESPACE);
    if (nameSpace == nullptr && !home.empty()) {
        nameSpace = home.c_str();
    }
    if (nameSpace == nullptr) {
        PLOXOBJ_WARN(
            "Truncating without a namespace,               may leave a stale meta-data cache for "
            "plox '%s'\n",
            id.v());
    }
    const PloxLibError marked = PloxObjChangeSizes(id.volume, nameSpace, [](DDB* cached) {
        DDBSet(cached, PLOX_KEY_SIZE_INCONSISTENT, "%s", "TRUE");
        return true;
    });
    if (marked != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to make metadata consistent for Plox '%s': %s\n", id.v(),
                    PloxLib_Err2String(marked));
        return PloxLibToObjLibError(marked);
    }
    PloxLibTaskParams task = PloxObjTask(progress);
    const PloxLibError resized = PloxLib_ResizePlox(id.c(), id.v(), *size / mebibyte, &task);
    if (nameSpace != nullptr) {
        CacheNewSizes(id, nameSpace);
    }
    if (resized != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to resize Plox '%s' to size %lu (%s)\n", id.v(), *size,
                    PloxLib_Err2String(resized));
    }
    return PloxLibToObjLibError(resized);
}

}  // namespace

// --- Tasks

bool PloxObjTaskProgressCB(PloxLibTaskParams* params) {
    auto* progress = static_cast<ObjProgress*>(params->progressData);
    const uint64_t percent = std::min<uint64_t>(params->lastProgress, 100);
    progress->done = progress->total / 100 * percent + progress->total % 100 * percent / 100;
    return progress->function == nullptr || progress->function(progress);
}

PloxLibTaskParams PloxObjTask(ObjProgress* progress) {
    PloxLibTaskParams task = {.maxPollMs = 5000};
    if (progress != nullptr && progress->total != 0) {
        task.progress = PloxObjTaskProgressCB;
        task.progressData = progress;
    }
    return task;
}

// --- Limits

ObjLibError PloxObjCheckSize(ObjClass objClass, uint64_t* size) {
    const uint64_t rest = *size % mebibyte;
    if (rest == 0) {
        return OBJLIB_SUCCESS;
    }
    PLOXOBJ_WARN("Requested size (%lu) is not an MB multiple.\n", *size);
    const char* name = NameOfPadded(objClass);
    if (name == nullptr || *size > UINT64_MAX - mebibyte) {
        return ObjLib_MakeError(OBJLIB_PLOX, PLOXLIB_INVALID_SIZE);
    }
    Log("OBJLIB-PLOXOBJ : %s: Adding %lu bytes of padding to %s Plox\n", "PloxObjPadSize",
        mebibyte - rest, name);
    *size += mebibyte - rest;
    return OBJLIB_SUCCESS;
}

uint64_t PloxObjGetChunkSize(PloxObj* object) {
    if (object->chunkSize != 0) {
        return object->chunkSize;
    }
    PloxBlockSize told = {};
    const PloxLibError error = PloxLib_BlockSizePlox(object->id.c(), object->id.v(), &told);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to acquire block size of PLOX %s: %s.  defaulting to %dk\n",
                    object->id.v(), PloxLib_Err2String(error), 64);
        return defaultChunkSize;
    }
    if (told.bytes < 512 || told.bytes % 512 != 0) {
        PLOXOBJ_LOG("Array returned invalid block size (%u), for plox '%s', defaulting to %dk\n",
                    told.bytes, object->id.v(), 64);
        told.bytes = defaultChunkSize;
    }
    object->chunkSize = told.bytes;
    return told.bytes;
}

ObjLibError PloxObjGetBlockSizes(ObjLibObject* object, uint32_t sizes[3]) {
    sizes[0] = 4096;
    sizes[1] = 512;
    sizes[2] = static_cast<uint32_t>(PloxObjGetChunkSize(PloxObjOf(object)));
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjGetMaxSize(const char* path, uint64_t* maxObjectSize, uint64_t* maxCapacity) {
    constexpr uint64_t twoTebibytes = uint64_t{2} << 40;
    constexpr uint64_t capacityOfOldDisks = 0x1fc07b00000;
    const Owned<char> container(PloxLib_GetContainerIDByPath(path));
    if (container == nullptr) {
        PLOXOBJ_LOG("Failed to get Container ID for path '%s'\n", path);
        return OBJLIB_INVALID;
    }
    PloxLibStorageContainerResult* told = nullptr;
    const PloxLibErrorEx error = PloxLib_GetStorageContainer(false, container.get(), &told);
    const std::unique_ptr<PloxLibStorageContainerResult,
                          PloxRecordDeleter<PloxLib_FreeStorageContainerResult>>
        result(told);
    if (error.code != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to acquire info for container '%s':  %u\n", container.get(),
                    error.code);
        return PloxLibToObjLibError(error.code);
    }
    if (result == nullptr || result->count == 0) {
        PLOXOBJ_LOG("Lookup failed for container '%s'\n", container.get());
        return OBJLIB_INVALID;
    }
    const auto sizeMB = static_cast<uint64_t>(result->containers[0]->maxPloxSizeMB);
    const bool overflows = sizeMB > UINT64_MAX / mebibyte;
    if (overflows) {
        PLOXOBJ_LOG("Overflow detected - VP returned %ld MB,  default to %ld bytes\n", sizeMB,
                    largestDefault);
    }
    *maxObjectSize = sizeMB == 0 || overflows ? largestDefault : sizeMB * mebibyte;
    *maxCapacity = *maxObjectSize <= twoTebibytes ? std::min(*maxObjectSize, capacityOfOldDisks)
                                                  : *maxObjectSize;
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjSupportsSize(const char* path, uint64_t size) {
    uint64_t largest = 0;
    uint64_t capacity = 0;
    const ObjLibError error = PloxObjGetMaxSize(path, &largest, &capacity);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to acquire max size for path '%s': %s\n", path,
                    ObjLib_Err2String(error));
        return error;
    }
    return size > largest ? OBJLIB_UNSUPPORTED : OBJLIB_SUCCESS;
}

// --- What a volume takes

uint64_t PloxObjAllocatedMB(const PloxSpaceStatsInfo& stats) {
    return static_cast<uint64_t>(stats.hasUnshared ? stats.unsharedMB : stats.committedMB);
}

ObjLibError PloxObjGetAllocSize(ObjLibObject* asked, uint32_t flags, ObjAllocSizeInfo* info) {
    const PloxObj* object = PloxObjOf(asked);
    if ((flags & onlyLogical) != 0 && object->io != nullptr) {
        *info = {.logicalSize = object->size};
        return OBJLIB_SUCCESS;
    }
    const char* nameSpace = PloxObjNamespaceOf(*object);
    const OwnedDDB cached = PloxObjReadCache(object->id.volume, nameSpace);
    const bool isUsable =
        PloxObjHoldsSizes(cached.get()) && !PloxObjHas(cached.get(), PLOX_KEY_SIZE_INCONSISTENT);
    if (isUsable && TellCachedSizes(cached.get(), info)) {
        return OBJLIB_SUCCESS;
    }
    OwnedSpaceStats stats;
    PloxLibError error = AskForSpace(object->id, false, &stats);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("PloxObjGetAllocSize failed: %s (%d).\n", PloxLib_Err2String(error),
                    (flags & onlyLogical) != 0);
        return PloxLibToObjLibError(error);
    }
    TellSizes(static_cast<uint64_t>(stats->logicalMB), PloxObjAllocatedMB(*stats), info);
    if (!isUsable) {
        return OBJLIB_SUCCESS;
    }
    // Who has resized the volume meanwhile knows better.
    const std::string before = PloxObjGet(cached.get(), PLOX_KEY_SIZE_LOGICAL_MB);
    error = PloxObjChangeSizes(object->id.volume, nameSpace, [&](DDB* now) {
        if (PloxObjHas(now, PLOX_KEY_SIZE_INCONSISTENT) ||
            PloxObjGet(now, PLOX_KEY_SIZE_LOGICAL_MB) != before) {
            return false;
        }
        SetSizes(now, *stats);
        return true;
    });
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG(
            "PloxLibMetaCache_WriteData failed to write                    space stats metadata "
            "to cache : %s, invalidated cache.\n",
            PloxLib_Err2String(error));
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjGetAllocSizeByPath(const char* uri, uint32_t flags, ObjAllocSizeInfo* info) {
    PloxObjId id;
    const ObjLibError parsed = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(parsed)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return parsed;
    }
    *info = {};
    if (id.isNull()) {
        return OBJLIB_SUCCESS;
    }
    OwnedSpaceStats stats;
    const PloxLibError error = AskForSpace(id, (flags & mayBeCached) != 0, &stats);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("PloxLib_SpaceStatsForPlox failed: %s\n", PloxLib_Err2String(error));
        return PloxLibToObjLibError(error);
    }
    TellSizes(static_cast<uint64_t>(stats->logicalMB), PloxObjAllocatedMB(*stats), info);
    return OBJLIB_SUCCESS;
}

// --- Changing the size

ObjLibError PloxObjTruncate(ObjLibObject* truncated, uint64_t size, uint64_t progress) {
    PloxObj* object = PloxObjOf(truncated);
    ObjLibError error =
        PloxObjTruncateInt(object->id, PloxObjNamespaceOf(*object), object->objClass, &size,
                           reinterpret_cast<ObjProgress*>(progress));
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to resize Plox '%s' to size %lu (%s)\n", object->id.v(), size,
                    ObjLib_Err2String(error));
        return error;
    }
    if (object->io != nullptr) {
        KernelFileLength length = {size, 0};
        error = PloxObjAskDevice(object, IOCTLCMD_GARN_SET_FILE_LENGTH, &length);
    }
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to set logical size of Plox '%s' to size %lu (%s)\n", object->id.v(),
                    size, ObjLib_Err2String(error));
        return error;
    }
    object->size = size;
    PloxObjForgetAllocation(object);  // what was cut off is gone, also when the volume grows again
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjTruncateByObjID(const char* uri, uint64_t size, ObjClass objClass,
                                   uint64_t progress) {
    PloxObjId id;
    ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    if (objClass == OBJ_CLASS_INVALID) {
        OwnedDDB metadata;
        error = PloxObjFetchMetadata(id, &metadata);
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Could not acquire Plox info for truncate request, assuming generic...\n");
        } else {
            objClass = PloxObjKVTypeToObjClass(metadata.get());
        }
    }
    return PloxObjTruncateInt(id, nullptr, objClass, &size,
                              reinterpret_cast<ObjProgress*>(progress));
}
