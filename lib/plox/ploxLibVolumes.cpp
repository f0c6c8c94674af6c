#include "plox/ploxLibVolumes.h"

#include <deque>

#include "base/owned.h"
#include "io/fileIO.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTaskInt.h"
#include "plox/ploxLibTimeInt.h"
#include "system/utilSleep.h"

namespace {

constexpr int32_t deleteLimit = 119;  // seconds
constexpr uint32_t deletePause = 5;

// Whether what every task on a volume needs is there.
bool IsTaskGiven(const char* containerId, const char* ploxId, const PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("ContainerId is NULL.");
    } else if (!PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("Valid source Plox ID needs to be passed");
    } else if (params == nullptr) {
        PLOX_REPORT("Callback params not provided");
    } else {
        return true;
    }
    return false;
}

// Metadata lists of all messages have the same two fields.
template <typename Count, typename Entries>
void SetMetadata(PloxLibEncodeKVPairsIpc* metadata, Count* count, Entries* entries) {
    *count = metadata->count();
    *entries = metadata->entries();
}

const char* KindOf(bool isConfig) {
    return isConfig ? "Config " : "";
}

}  // namespace

PloxLibError PloxLib_CreatePlox(const char* containerId, uint64_t sizeMB, const char* type,
                                const char* profile, DDB* metadata, PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_WARN("NULL containerId specified.");
    }
    const Owned<char> name(DDBGet(metadata, PLOX_KV_KEY_NAME));
    if (!PloxLib_FriendlyNameIsValid(name.get())) {
        PLOX_REPORT("Invalid friendly name (%s) for Plox in container (%s)",
                    name == nullptr ? "<nil>" : name.get(), containerId);
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__create_virtual_volume_request__init);
    if (!PloxLibTypeFromText(type, &request.plox_type)) {
        PLOX_REPORT("PloxType passed is Unknown");
        return PLOXLIB_BAD_PARAM;
    }
    DDBSet(metadata, PLOX_KV_KEY_TYPE, "%s", type);
    const Owned<char> hint(DDBGet(metadata, PLOX_KV_KEY_TYPE_HINT));
    if (request.plox_type == PLOXD__PROTO__VIRTUAL_VOLUME_TYPE__Other && hint == nullptr) {
        PLOX_REPORT("Plox type 'Other' specified without a type hint!");
        return PLOXLIB_BAD_PARAM;
    }
    PloxLibEncodeKVPairsIpc entries(metadata, PloxMetadataMode::Create);
    request.container_uuid = PloxText(containerId);
    request.size_in_mb = static_cast<int64_t>(sizeMB);
    request.profile = PloxText(profile);
    SetMetadata(&entries, &request.n_metadata, &request.metadata);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_ClonePlox(const char* containerId, const char* ploxId,
                               const char* destinationId, const char* profile, const DDB* metadata,
                               PloxLibTaskParams* params) {
    if (!IsTaskGiven(containerId, ploxId, params)) {
        return PLOXLIB_BAD_PARAM;
    }
    const char* destination = destinationId == nullptr ? containerId : destinationId;
    PLOX_LOG_AT(10, "%s containerID=%s ploxId=%s destContainerID=%s", __func__, containerId, ploxId,
                destination);
    PloxLibEncodeKVPairsIpc entries(metadata, PloxMetadataMode::Create);
    auto request = PloxMessage(ploxd__proto__clone_virtual_volume_request__init);
    request.src_container_uuid = PloxText(containerId);
    request.src_plox_uuid = PloxText(ploxId);
    request.dst_container_uuid = PloxText(destination);
    request.dst_profile = PloxText(profile);
    SetMetadata(&entries, &request.n_dst_metadata, &request.dst_metadata);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_FastClonePlox(const char* containerId, const char* ploxId, const char* profile,
                                   const DDB* metadata, PloxLibTaskParams* params) {
    if (!IsTaskGiven(containerId, ploxId, params)) {
        return PLOXLIB_BAD_PARAM;
    }
    PloxLibEncodeKVPairsIpc entries(metadata, PloxMetadataMode::Create);
    auto request = PloxMessage(ploxd__proto__fast_clone_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.src_plox_uuid = PloxText(ploxId);
    request.dst_profile = PloxText(profile);
    SetMetadata(&entries, &request.n_dst_metadata, &request.dst_metadata);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_ResizePlox(const char* containerId, const char* ploxId, uint64_t sizeMB,
                                PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("ContainerId is NULL.");
        return PLOXLIB_BAD_PARAM;
    }
    if (!PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("Valid Plox ID needs to be passed");
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "ContainerId=%s, PloxId=%s size=%lu MB", containerId, ploxId, sizeMB);
    auto request = PloxMessage(ploxd__proto__resize_virtual_volume_request__init);
    request.plox_uuid = PloxText(ploxId);
    request.container_uuid = PloxText(containerId);
    request.size_in_mb = static_cast<int64_t>(sizeMB);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_CopyDiffsToPlox(const char* containerId, const char* sourceId,
                                     const char* baseId, const char* destinationId,
                                     PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("ContainerId is NULL.");
        return PLOXLIB_BAD_PARAM;
    }
    if (!PloxLibIsVolumeId(sourceId) || !PloxLibIsVolumeId(baseId) ||
        !PloxLibIsVolumeId(destinationId)) {
        PLOX_REPORT("Base PloxID, snapshot ID & Destination Plox ID all need to be passed");
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "ContainerId=%s, ploxId=%s basePloxId=%s destPloxId=%s", containerId, sourceId,
                baseId, destinationId);
    auto request = PloxMessage(ploxd__proto__copy_diffs_to_virtual_volume_request__init);
    request.src_plox_uuid = PloxText(sourceId);
    request.src_base_plox_uuid = PloxText(baseId);
    request.dst_plox_uuid = PloxText(destinationId);
    request.container_uuid = PloxText(containerId);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_UpdatePloxStorageProfile(const char* containerId, const char* ploxId,
                                              const char* profile, PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId specified.");
        return PLOXLIB_BAD_PARAM;
    }
    if (!PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("NULL or Invalid PloxId specified.");
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "containerId=%s, ploxId=%s", containerId, ploxId);
    PLOX_LOG_AT(10, "storage profile = %s", profile);
    auto request = PloxMessage(ploxd__proto__update_profile_for_virtual_volume_request__init);
    request.plox_uuid = PloxText(ploxId);
    request.container_uuid = PloxText(containerId);
    request.new_profile = PloxText(profile);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_PrepareToSnapshotPlox(const char* containerId, const char* ploxId,
                                           const char* snapshotProfile, PloxLibTaskParams* params,
                                           bool isWritable) {
    if (!IsTaskGiven(containerId, ploxId, params)) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__prepare_to_snapshot_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    request.is_writable = isWritable;
    request.snap_profile = PloxText(snapshotProfile);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_RevertPlox(const char* containerId, const char* ploxId, const char* snapshotId,
                                PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("ContainerId is NULL.");
        return PLOXLIB_BAD_PARAM;
    }
    if (!PloxLibIsVolumeId(ploxId) || !PloxLibIsVolumeId(snapshotId)) {
        PLOX_REPORT("Source & Snapshot Plox ID need to be passed");
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "ContainerId=%s, PloxId=%s SnapshotId=%s", containerId, ploxId, snapshotId);
    auto request = PloxMessage(ploxd__proto__revert_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    request.snapshot_uuid = PloxText(snapshotId);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_SnapshotPlox(const char* containerId, const char* snapshotId, const char*,
                                  const DDB* metadata, uint32_t timeoutMs) {
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
        return PLOXLIB_BAD_PARAM;
    }
    if (!PloxLibIsVolumeId(snapshotId)) {
        PLOX_REPORT("NULL or Invalid ploxId ");
        return PLOXLIB_BAD_PARAM;
    }
    PloxLibEncodeKVPairsIpc entries(metadata, PloxMetadataMode::Create);
    auto request = PloxMessage(ploxd__proto__snapshot_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.snap_plox_uuid = PloxText(snapshotId);
    request.timeout_ms = timeoutMs;
    SetMetadata(&entries, &request.n_snap_metadata, &request.snap_metadata);
    const int64_t start = PloxLibGetCurrentMS();
    const PloxExchange answer(request, ploxd__proto__snapshot_virtual_volume_response__init);
    const int64_t end = PloxLibGetCurrentMS();
    if (start != -1 && end != -1 && end - start > int64_t{timeoutMs}) {
        PLOX_WARN(
            "[POSSIBLE VP BUG] snapshotVirtualVolume(%s@%s) took %ld msec, which is more than the "
            "limit (%d msec)",
            snapshotId, containerId, end - start, timeoutMs);
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        PLOX_REPORT("PloxSnapshot failed (%s@%s) timeoutMS (%d): %s", snapshotId, containerId,
                    timeoutMs, PloxLib_Err2String(answer.error));
        return answer.error;
    }
    PLOX_LOG_AT(10, "Successful : %s@%s", snapshotId, containerId);
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_VectoredSnapshotPlox(const PloxLibVectoredSnapArgs* args) {
    std::deque<PloxLibEncodeKVPairsIpc> metadata;  // whose members stay where they are
    std::vector<Ploxd__Proto__VectoredSnapshotEntry> entries(args->count);
    std::vector<Ploxd__Proto__VectoredSnapshotEntry*> pointers(args->count);
    for (uint32_t i = 0; i < args->count; i++) {
        const PloxLibVectoredSnapEntry& source = args->entries[i];
        PloxLibEncodeKVPairsIpc& pairs =
            metadata.emplace_back(source.metadata, PloxMetadataMode::Create);
        entries[i] = PloxMessage(ploxd__proto__vectored_snapshot_entry__init);
        entries[i].container_uuid = PloxText(source.containerId);
        entries[i].snap_plox_uuid = PloxText(source.snapshotId);
        SetMetadata(&pairs, &entries[i].n_snap_metadata, &entries[i].snap_metadata);
        pointers[i] = &entries[i];
    }
    auto request = PloxMessage(ploxd__proto__vectored_snapshot_virtual_volume_request__init);
    request.timeout_ms = args->timeoutMs;
    request.n_plox_to_snap = pointers.size();
    request.plox_to_snap = pointers.data();
    const PloxExchange answer(request,
                              ploxd__proto__vectored_snapshot_virtual_volume_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        PLOX_REPORT("Vectored PloxSnapshot failed: %s.", PloxLib_Err2String(answer.error));
        return answer.error;
    }
    PLOX_LOG_AT(10, "Vectored PloxSnapshot Successful.");
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_UpdatePloxMetadata(const char* containerId, const char* ploxId,
                                        const DDB* metadata) {
    if (containerId == nullptr) {
        PLOX_WARN("NULL containerId specified.");
    }
    if (!PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("NULL Invalid PloxId specified.");
        return PLOXLIB_BAD_PARAM;
    }
    PloxLibEncodeKVPairsIpc entries(metadata, PloxMetadataMode::Update);
    auto request = PloxMessage(ploxd__proto__update_virtual_volume_metadata_request__init);
    request.plox_uuid = PloxText(ploxId);
    request.container_uuid = PloxText(containerId);
    SetMetadata(&entries, &request.n_dst_metadata, &request.dst_metadata);
    const PloxExchange answer(request, ploxd__proto__update_virtual_volume_metadata_response__init);
    if (answer.error == PLOXLIB_SUCCESS) {
        PLOX_LOG_AT(10, "Successful.");
    }
    return answer.error;
}

PloxLibError PloxLib_DeletePlox(const char* containerId, const char* ploxId, bool isConfig) {
    constexpr AIOMgrError isntBoundHere = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NOT_FOUND);
    if (containerId == nullptr || !PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("One of the params is NULL or Invalid ");
        return PLOXLIB_BAD_PARAM;
    }
    const AIOMgrError unbound = PloxLibUnbind(ploxId, containerId, isConfig);
    if (!PloxLibIsOk(unbound) && unbound != isntBoundHere) {
        PLOX_REPORT("Could not unbind %sPlox (%s) on the host: %s", KindOf(isConfig), ploxId,
                    AIOMgr_Err2String(unbound));
        return PLOXLIB_SYSTEM;
    }
    auto request = PloxMessage(ploxd__proto__delete_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    const int32_t start = PloxLibGetCurrentSeconds();
    for (;;) {
        const PloxExchange answer(request, ploxd__proto__delete_virtual_volume_response__init);
        if (answer.error == PLOXLIB_SUCCESS) {
            PLOX_LOG_AT(10, "%sPlox: %s CID: %s delete successful", KindOf(isConfig), ploxId,
                        containerId);
            return PLOXLIB_SUCCESS;
        }
        if (answer.error == PLOXLIB_NOT_FOUND) {
            return PLOXLIB_SUCCESS;
        }
        if (answer.error != PLOXLIB_RESOURCE_IN_USE) {
            return answer.error;
        }
        const int32_t elapsed = PloxLibSecondsSince(start);
        if (elapsed < 0 || elapsed > deleteLimit) {
            PLOX_REPORT("%sPlox: %s CID: %s delete timed out!", KindOf(isConfig), ploxId,
                        containerId);
            return answer.error;
        }
        PLOX_REPORT(
            "%sPlox: %s CID: %s, delete Gort call failed with ResourceInUse fault, retrying (time "
            "elapsed %d secs)...",
            KindOf(isConfig), ploxId, containerId, elapsed);
        Util_Sleep(deletePause);
    }
}
