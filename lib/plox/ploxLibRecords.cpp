/*
 * Turns the daemon's answers into plain C records, turns DDB metadata into the entries of a
 * request, and frees the records again. Texts are moved out of a message instead of being copied,
 * so a message can be converted only once, and whatever the log needs from it has to be read
 * first. A record owns its texts and metadata, and a list ends in an array of pointers to records;
 * the free functions release the members first and the block last. PloxLibEncodeKVPairsIpc works
 * the other way round and merely borrows keys and values from its DDB.
 */
#include "plox/ploxLibRecords.h"

#include <string.h>

#include "base/util.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

DDB* ToMetadata(const char* caller, const Ploxd__Proto__VirtualVolumeInfo& message) {
    if (message.n_metadata == 0) {
        return nullptr;
    }
    // The owner destroys the dictionary on the early return below; release() hands it to the
    // caller otherwise.
    OwnedDDB metadata(DDBCreate());
    for (size_t i = 0; i < message.n_metadata; i++) {
        const Ploxd__Proto__PloxMetadataInfo& entry = *message.metadata[i];
        PLOX_LOG_AT(14, "%s kv %zu key %s value %s", caller, i, entry.key, entry.value);
        if (entry.key == nullptr || *entry.key == '\0') {
            PLOX_WARN("Encountered empty key in metadata for plox %s", message.uuid);
            continue;
        }
        // The "%s" keeps a percent sign inside the value from being read as a format.
        DDBSet(metadata.get(), entry.key, "%s", entry.value);
    }
    // Entries without a key were skipped above, so a message with two entries that both lack one
    // arrives here with a count of 0 and gives NULL, just like a message without metadata.
    if (metadata->count == 0) {
        PLOX_WARN("Ignoring empty key metadata (%zu) for plox %s", message.n_metadata,
                  message.uuid);
        return nullptr;
    }
    return metadata.release();
}

}  // namespace

PloxInfo* PloxLibIpcToPloxInfo(const char* caller, Ploxd__Proto__VirtualVolumeInfo* message) {
    PLOX_LOG_AT(14, "%s got plox %s keys %zu", caller, message->uuid, message->n_metadata);
    // Has to run before the texts are taken, because ToMetadata still names message->uuid in its
    // warnings.
    DDB* metadata = ToMetadata(caller, *message);
    return PloxNewRecord(PloxInfo{.uuid = PloxTake(message->uuid),
                                  .containerUuid = PloxTake(message->container_uuid),
                                  .profile = PloxTake(message->profile),
                                  .metadata = metadata});
}

PloxQueryResult* PloxLibIpcToQueryResult(const char* caller,
                                         Ploxd__Proto__VirtualVolumeInfo** messages, size_t count) {
    auto* result = PloxNewList<PloxQueryResult>(count);
    for (size_t i = 0; i < count; i++) {
        result->infos[i] = PloxLibIpcToPloxInfo(caller, messages[i]);
    }
    return result;
}

PloxSpaceStatsInfo* PloxLibIpcToSpaceStats(Ploxd__Proto__SpaceStats* message) {
    return PloxNewRecord(
        PloxSpaceStatsInfo{.objectIdentifier = PloxTake(message->object_identifier),
                           .logicalMB = message->logical_mb,
                           .committedMB = message->committed_mb,
                           .unsharedMB = message->unshared_mb,
                           .hasUnshared = message->has_unshared_mb != 0});
}

PloxContainerSpaceStatsInfo* PloxLibIpcToContainerSpaceStats(
    Ploxd__Proto__ContainerSpaceStats* message) {
    return PloxNewRecord(
        PloxContainerSpaceStatsInfo{.objectIdentifier = PloxTake(message->object_identifier),
                                    .logicalLimitMB = message->logical_limit_mb,
                                    .logicalFreeMB = message->logical_free_mb,
                                    .logicalUsedMB = message->logical_used_mb,
                                    .physicalTotalMB = message->physical_total_mb,
                                    .physicalFreeMB = message->physical_free_mb,
                                    .physicalUsedMB = message->physical_used_mb});
}

BitVector* PloxLibIpcToBitVector(const ProtobufCBinaryData& bitmap) {
    // The size is given in bits, so 3 bytes ask for 24. The words then hold at least as many bytes
    // as the bitmap, and the copy fits.
    BitVector* bits = BitVector_SafeAlloc(uint64_t{bitmap.len} * 8);
    memcpy(bits->words, bitmap.data, bitmap.len);
    return bits;
}

// Entry i of the reply becomes codes[i], so the order of the daemon's answer is kept. The
// assignment replaces what `result` held without freeing it, which is why it must not own any
// codes yet.
void PloxLibCopyBatchResultIpc(Ploxd__Proto__BatchResult* const* entries, size_t count,
                               PloxLibBatchResult* result) {
    *result = {.codes = static_cast<PloxLibError*>(UtilSafeCalloc0(count, sizeof(PloxLibError))),
               .count = static_cast<int32_t>(count)};
    for (size_t i = 0; i < count; i++) {
        PLOX_LOG_AT(10, "BatchResult for %s : '%s'", entries[i]->unique_id,
                    PloxLib_IpcErrorTypeToString(entries[i]->error_result));
        result->codes[i] = PloxLib_IpcErrorTypeToPloxLibError(entries[i]->error_result);
    }
}

PloxLibEncodeKVPairsIpc::PloxLibEncodeKVPairsIpc(const DDB* metadata, PloxMetadataMode mode) {
    const DDBEntry* entry = metadata == nullptr ? nullptr : metadata->entries;
    for (; entry != nullptr; entry = entry->next) {
        const bool isEmpty = *entry->value == '\0';
        // Update sends such a key with a NULL value, while Create drops it with a warning and goes
        // on with the next one.
        if (isEmpty && mode == PloxMetadataMode::Create) {
            PLOX_WARN(
                "Empty metadata value for key [%s]. Creating KV pairs with empty value is not "
                "allowed!",
                entry->key);
            continue;
        }
        auto info = PloxMessage(ploxd__proto__plox_metadata_info__init);
        // Key and value still belong to the DDB, which therefore has to outlive this object and
        // the request.
        info.key = entry->key;
        info.value = isEmpty ? nullptr : entry->value;
        mInfos.push_back(info);
    }
    // Addresses are taken only once mInfos is full: push_back may move the elements and would
    // leave earlier pointers dangling.
    for (Ploxd__Proto__PloxMetadataInfo& info : mInfos) {
        mEntries.push_back(&info);
    }
}

bool PloxLibTypeFromText(const char* text, Ploxd__Proto__VirtualVolumeType* type) {
    const ProtobufCEnumValue* value =
        text == nullptr ? nullptr
                        : protobuf_c_enum_descriptor_get_value_by_name(
                              &ploxd__proto__virtual_volume_type__descriptor, text);
    // Covers both a NULL text and an unknown name; *type keeps its old value then.
    if (value == nullptr) {
        return false;
    }
    *type = static_cast<Ploxd__Proto__VirtualVolumeType>(value->value);
    return true;
}

bool PloxLibIsVolumeId(const char* text) {
    return PloxLib_ConvertUUIDStrToBin(text, nullptr);
}

void PloxLib_FreePloxInfo(PloxInfo* info) {
    if (info == nullptr) {
        return;
    }
    free(info->uuid);
    free(info->containerUuid);
    free(info->profile);
    DDBDestroy(info->metadata);
    free(info);
}

void PloxLib_FreeQueryResult(PloxQueryResult* result) {
    for (int32_t i = 0; result != nullptr && i < result->count; i++) {
        PloxLib_FreePloxInfo(result->infos[i]);
    }
    free(result);
}

void PloxLib_FreePloxSpaceStatsInfo(PloxSpaceStatsInfo* info) {
    if (info != nullptr) {
        free(info->objectIdentifier);
    }
    free(info);
}

void PloxLib_FreeContainerSpaceStatsInfo(PloxContainerSpaceStatsInfo* info) {
    if (info != nullptr) {
        free(info->objectIdentifier);
    }
    free(info);
}

void PloxLib_FreeSpaceStatsResult(PloxSpaceStatsResult* result, bool ofContainers) {
    for (int32_t i = 0; result != nullptr && i < result->count; i++) {
        // The union doesn't record which member was filled. The flag has to be true for a result
        // of PloxLib_SpaceStatsForContainer and false for one of PloxLib_SpaceStatsForPloxs.
        if (ofContainers) {
            PloxLib_FreeContainerSpaceStatsInfo(result->infos[i].container);
        } else {
            PloxLib_FreePloxSpaceStatsInfo(result->infos[i].volume);
        }
    }
    free(result);
}

void PloxLib_FreeBatchResult(PloxLibBatchResult* result) {
    if (result != nullptr) {
        free(result->codes);
    }
    free(result);
}

DDB* PloxLib_ExtractPloxInfoMetadata(PloxInfo* info) {
    // Leaves NULL in the record, so that freeing it later doesn't destroy the DDB that the caller
    // now owns.
    return info == nullptr ? nullptr : std::exchange(info->metadata, nullptr);
}

DDB* PloxLib_GetPloxInfoMetadata(const PloxInfo* info) {
    // The record keeps the ownership: the pointer is good only until the record is freed or its
    // metadata extracted.
    return info == nullptr ? nullptr : info->metadata;
}

DDB* PloxLib_CopyPloxInfoMetadata(const PloxInfo* info) {
    const DDB* metadata = PloxLib_GetPloxInfoMetadata(info);
    if (metadata == nullptr) {
        return nullptr;
    }
    // An empty dictionary gives an empty copy, not NULL; the caller owns it either way.
    DDB* copy = DDBCreate();
    for (const DDBEntry* entry = metadata->entries; entry != nullptr; entry = entry->next) {
        DDBSet(copy, entry->key, "%s", entry->value);
    }
    return copy;
}

void PloxLib_FreePloxMetadata(DDB* metadata) {
    DDBDestroy(metadata);
}
