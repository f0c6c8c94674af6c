// The space that virtual volumes and containers take, and their blocks.
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

using SpaceStatsExchange = PloxExchange<Ploxd__Proto__SpaceStatsForVirtualVolumeResponse>;

// Puts all ids into one request and returns the exchange, whose reply the callers read in place.
// Only PloxLib_CachedSpaceStatsForPlox ends up here with `fresh` false; the other ways in pass
// true.
SpaceStatsExchange AskForSpace(const char* containerId, uint32_t count, const char* const* ploxIds,
                               bool fresh) {
    auto request = PloxMessage(ploxd__proto__space_stats_for_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_uuid = count;
    request.uuid = PloxTexts(ploxIds);
    request.get_fresh = fresh;
    return {request, ploxd__proto__space_stats_for_virtual_volume_response__init};
}

// `result` stays NULL when the daemon has nothing to tell.
PloxLibError PloxLibSpaceStatsInt(const char* containerId, uint32_t count,
                                  const char* const* ploxIds, bool fresh,
                                  PloxSpaceStatsResult** result) {
    const SpaceStatsExchange answer = AskForSpace(containerId, count, ploxIds, fresh);
    // A missing reply isn't always a failure: if the error is PLOXLIB_SUCCESS, the caller gets
    // success together with a NULL result.
    if (answer.reply == nullptr) {
        return answer.error;
    }
    const size_t received = answer.reply->n_space_stats;
    // There must be one entry for each id that was asked for. With 3 ids and 2 entries nothing is
    // allocated, and the caller's pointer stays as it was.
    if (received != count) {
        PLOX_REPORT("Wrong number of object(s): %zu", received);
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "Successful, returns object(s) %zu ", received);
    *result = PloxNewList<PloxSpaceStatsResult>(received);
    // Record i is made from entry i of the reply, in the order in which the daemon sent them. The
    // ids aren't compared with those of the request; objectIdentifier tells which volume a record
    // is about.
    for (size_t i = 0; i < received; i++) {
        (*result)->infos[i].volume = PloxLibIpcToSpaceStats(answer.reply->space_stats[i]);
    }
    return PLOXLIB_SUCCESS;
}

// Asks for a list of one and unpacks it, so that the caller gets a single record to release with
// PloxLib_FreePloxSpaceStatsInfo. *info is NULL after a failed exchange, and also after a success
// without a reply.
PloxLibError SpaceOfOne(const char* containerId, const char* ploxId, bool fresh,
                        PloxSpaceStatsInfo** info) {
    if (containerId == nullptr || info == nullptr || !PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("One of the params is NULL or Invalid ");
        return PLOXLIB_BAD_PARAM;
    }
    *info = nullptr;
    PloxSpaceStatsResult* result = nullptr;
    const PloxLibError error = PloxLibSpaceStatsInt(containerId, 1, &ploxId, fresh, &result);
    // The list may be missing even without an error. If it is there, it has exactly one element,
    // as PloxLibSpaceStatsInt has compared the count with the 1 passed to it.
    if (result != nullptr) {
        *info = result->infos[0].volume;
        // Frees the list alone. The record in it now belongs to the caller, so
        // PloxLib_FreeSpaceStatsResult would be wrong here.
        free(result);
    }
    return error;
}

// For questions about the blocks of one volume.
bool AreGiven(const char* containerId, const char* ploxId, const void* result,
              const char* resultMissing) {
    // The result pointer is checked first, so its message wins when several arguments are missing.
    // After TRUE the callers may write through it and use both ids.
    if (result == nullptr) {
        PLOX_REPORT("%s", resultMissing);
    } else if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
    } else if (!PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("NULL or Invalid ploxId ");
    } else {
        return true;
    }
    return false;
}

// Turns the reply of either bitmap question into a BitVector that the caller owns. The reply's
// type is a parameter because the two messages share nothing but the name of the `bitmap` field.
template <typename Reply>
PloxLibError TakeBitmap(const PloxExchange<Reply>& answer, BitVector** bits) {
    if (answer.error != PLOXLIB_SUCCESS) {
        return answer.error;
    }
    // A bitmap of no bytes counts as a failure, so success comes only with at least 8 bits in
    // *bits.
    if (answer.reply == nullptr || answer.reply->bitmap.len == 0) {
        PLOX_REPORT("Failed, Empty response");
        return PLOXLIB_STORAGE_FAULT;
    }
    *bits = PloxLibIpcToBitVector(answer.reply->bitmap);
    return PLOXLIB_SUCCESS;
}

// Of an answer that holds a number which the caller can't do without.
template <typename Reply>
PloxLibError CheckNumber(const PloxExchange<Reply>& answer) {
    // Success is returned only when there is a reply, so callers may read answer.reply after it
    // without a check of their own.
    if (answer.reply != nullptr) {
        PLOX_LOG_AT(10, "Successful");
        return PLOXLIB_SUCCESS;
    }
    // An exchange without an error but also without a reply must not pass for a success, or the
    // callers would read through NULL.
    return answer.error == PLOXLIB_SUCCESS ? PLOXLIB_BAD_RESPONSE : answer.error;
}

}  // namespace

PloxLibError PloxLib_SpaceStatsForPloxs(const char* containerId, uint32_t count,
                                        const char* const* ploxIds, PloxSpaceStatsResult** result) {
    // Cleared before the other arguments are checked, so that the caller finds NULL after a
    // refusal as well.
    if (result != nullptr) {
        *result = nullptr;
    }
    if (containerId == nullptr || ploxIds == nullptr || result == nullptr) {
        PLOX_REPORT("One of the params is NULL ");
        return PLOXLIB_BAD_PARAM;
    }
    // An empty request isn't refused: with a count of 0 and a reply without entries the caller
    // gets a list of length 0, which still has to be freed.
    return PloxLibSpaceStatsInt(containerId, count, ploxIds, true, result);
}

PloxLibError PloxLib_SpaceStatsForPlox(const char* containerId, const char* ploxId,
                                       PloxSpaceStatsInfo** info) {
    return SpaceOfOne(containerId, ploxId, true, info);
}

PloxLibError PloxLib_CachedSpaceStatsForPlox(const char* containerId, const char* ploxId,
                                             PloxSpaceStatsInfo** info) {
    return SpaceOfOne(containerId, ploxId, false, info);
}

PloxLibError PloxLibGetLogicalSize(const char* containerId, const char* ploxId, uint64_t* sizeMB) {
    if (containerId == nullptr || sizeMB == nullptr || !PloxLibIsVolumeId(ploxId)) {
        PLOX_REPORT("One of the params is NULL or Invalid");
        return PLOXLIB_BAD_PARAM;
    }
    const SpaceStatsExchange answer = AskForSpace(containerId, 1, &ploxId, true);
    // The error goes first here, and a missing reply is then counted as 0 objects. Unlike the list
    // functions, this one therefore never reports success without a value, and *sizeMB is written
    // only on success.
    if (answer.error != PLOXLIB_SUCCESS) {
        return answer.error;
    }
    const size_t received = answer.reply == nullptr ? 0 : answer.reply->n_space_stats;
    if (received != 1) {
        PLOX_REPORT("Wrong number of objects: %zu", received);
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "Successful");
    *sizeMB = static_cast<uint64_t>(answer.reply->space_stats[0]->logical_mb);
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_SpaceStatsForContainer(const char* containerId, const char* profile,
                                            PloxSpaceStatsResult** result) {
    if (result == nullptr) {
        PLOX_REPORT("NULL result");
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__space_stats_for_storage_container_request__init);
    request.container_uuid = PloxText(containerId);
    // The profile isn't among the arguments checked above, so a caller may leave it out; only the
    // container is required.
    request.profile = PloxText(profile);
    const PloxExchange answer(request,
                              ploxd__proto__space_stats_for_storage_container_response__init);
    // As for volumes, this can be a success that leaves *result NULL.
    if (answer.reply == nullptr) {
        return answer.error;
    }
    const size_t count = answer.reply->n_space_stats;
    // A reply without any entry is refused, while several are fine: each becomes a record of its
    // own in the list.
    if (count == 0) {
        PLOX_REPORT("Wrong number of objects %zu ", count);
        return PLOXLIB_BAD_PARAM;
    }
    PLOX_LOG_AT(10, "Successful, returns %zu objects.", count);
    *result = PloxNewList<PloxSpaceStatsResult>(count);
    // Fills the `container` member of the union, so the list has to be freed with ofContainers set
    // to true.
    for (size_t i = 0; i < count; i++) {
        (*result)->infos[i].container =
            PloxLibIpcToContainerSpaceStats(answer.reply->space_stats[i]);
    }
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_UnsharedBitmapPlox(const char* containerId, const char* ploxId,
                                        const char* baseId, int64_t start, int64_t length,
                                        int64_t chunkSize, BitVector** bits) {
    if (!AreGiven(containerId, ploxId, bits, "NULL bv")) {
        return PLOXLIB_BAD_PARAM;
    }
    *bits = nullptr;
    auto request = PloxMessage(ploxd__proto__unshared_bitmap_for_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    // The base is passed on unchecked; AreGiven looks only at the container, the volume and the
    // result.
    request.base_plox_uuid = PloxText(baseId);
    request.segment_start_offset = start;
    request.segment_length = length;
    request.chunk_size = chunkSize;
    // The exchange is a temporary that lives until TakeBitmap has returned. That is long enough,
    // because the bits are copied out of the reply.
    return TakeBitmap(
        PloxExchange(request, ploxd__proto__unshared_bitmap_for_virtual_volume_response__init),
        bits);
}

PloxLibError PloxLib_AllocatedBitmapPlox(const char* containerId, const char* ploxId, int64_t start,
                                         int64_t length, int64_t chunkSize, BitVector** bits,
                                         uint64_t* nextChunk) {
    if (!AreGiven(containerId, ploxId, bits, "NULL bv")) {
        return PLOXLIB_BAD_PARAM;
    }
    *bits = nullptr;
    auto request = PloxMessage(ploxd__proto__allocated_bitmap_for_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    request.segment_start_offset = start;
    request.segment_length = length;
    request.chunk_size = chunkSize;
    // Kept in a variable, unlike in PloxLib_UnsharedBitmapPlox, because nextchunk is read from the
    // reply after the bitmap has been taken.
    const PloxExchange answer(request,
                              ploxd__proto__allocated_bitmap_for_virtual_volume_response__init);
    const PloxLibError error = TakeBitmap(answer, bits);
    // UINT64_MAX tells the caller that the daemon named no next chunk. After a failure *nextChunk
    // isn't written at all, and callers who don't need it pass NULL.
    if (error == PLOXLIB_SUCCESS && nextChunk != nullptr) {
        *nextChunk = answer.reply->has_nextchunk ? answer.reply->nextchunk : UINT64_MAX;
    }
    return error;
}

PloxLibError PloxLib_UnsharedChunksPlox(const char* containerId, const char* ploxId,
                                        const char* baseId, int64_t start, int64_t length,
                                        PloxUnsharedChunks* result) {
    if (!AreGiven(containerId, ploxId, result, "NULL result")) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__unshared_chunks_for_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    request.base_plox_uuid = PloxText(baseId);
    request.segment_start_offset = start;
    request.segment_length = length;
    const PloxExchange answer(request,
                              ploxd__proto__unshared_chunks_for_virtual_volume_response__init);
    const PloxLibError error = CheckNumber(answer);
    // The three numbers are written together or not at all; after a failure the caller's struct is
    // unchanged.
    if (error == PLOXLIB_SUCCESS) {
        *result = {.chunkSizeBytes = answer.reply->chunk_size_bytes,
                   .unsharedChunks = answer.reply->unshared_chunks,
                   .scannedChunks = answer.reply->scanned_chunks};
    }
    return error;
}

PloxLibError PloxLib_BlockSizePlox(const char* containerId, const char* ploxId,
                                   PloxBlockSize* result) {
    if (!AreGiven(containerId, ploxId, result, "NULL result")) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__block_size_for_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    const PloxExchange answer(request, ploxd__proto__block_size_for_virtual_volume_response__init);
    const PloxLibError error = CheckNumber(answer);
    // CheckNumber has made sure of the reply. On failure result->bytes keeps the value that the
    // caller had in it.
    if (error == PLOXLIB_SUCCESS) {
        result->bytes = static_cast<uint32_t>(answer.reply->block_size);
    }
    return error;
}
