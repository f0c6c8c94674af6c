// Which parts of virtual volumes hold data, or differ from another volume.
//
// The array answers slowly, and in units of its own. Between PloxObjStartBlockAllocTracking and
// PloxObjEndBlockAllocTracking the device records what is written: as far as it tells that nothing
// was, earlier answers still hold, and the array isn't asked again.
#include <algorithm>

#include "platform/kernel.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxObjInt.h"

namespace {

// Caps one request at 32768 units and so its answer at as many bits. With a unit of 1 MiB a single
// question covers at most 32 GiB, and longer ranges take several rounds.
constexpr uint64_t unitsPerRequest = 32768;
// 128 MiB. PloxObjStartBlockAllocTracking raises smaller granularities to this, so a request for 1
// MiB is tracked at 128 MiB.
constexpr uint64_t finestTracking = 0x8000000;
// Has to be told apart before a hint is compared with the volume's size, since it exceeds any size
// and would pass for a corrupted one.
constexpr uint64_t noHint = UINT64_MAX;
constexpr uint32_t segmentTracking = 13;  // the device's command

// The 32-bit underlying type is part of the layout that goes to the device, as are the values.
enum TrackingOperation : uint32_t {
    TRACKING_START = 1,
    TRACKING_NEXT_WRITTEN = 2,  // the first offset that was written since the start or a reset
    TRACKING_RESET = 3,
    TRACKING_STOP = 4,
};

// Goes to the device as raw bytes. Without packing, the compiler would pad after the 4-byte
// operation to align the next field, giving 32 bytes instead of 4 + 3 * 8 = 28.
struct [[gnu::packed]] PloxSegmentTrackingRequest {
    TrackingOperation operation;
    uint64_t granularity;
    uint64_t offset;
    uint64_t length;
};
static_assert(sizeof(PloxSegmentTrackingRequest) == 28);

// The request carries the answer too: for TRACKING_NEXT_WRITTEN the caller reads the result from
// its offset field afterwards.
ObjLibError Track(PloxObj* object, PloxSegmentTrackingRequest* request) {
    PloxLibDeviceCommand command = {segmentTracking, sizeof *request, request};
    return PloxObjAskDevice(object, IOCTLCMD_GARN_PLOX, &command);
}

// The range itself when nothing can be told about it.
uint64_t PloxGetNextAllocatedOffset(PloxObj* object, uint64_t offset, uint64_t length) {
    PloxSegmentTrackingRequest request = {
        .operation = TRACKING_NEXT_WRITTEN, .offset = offset, .length = length};
    const ObjLibError error = Track(object, &request);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to get hint validation error %s, ignoring\n", ObjLib_Err2String(error));
        // Says in effect that the very first byte was written. Callers then find no unwritten
        // stretch and turn to the array, which is slower but right.
        return offset;
    }
    // Callers subtract the offset from this, so a smaller value would wrap around. A result of
    // offset + length means that nothing in the range was written.
    return std::clamp<uint64_t>(request.offset, offset, offset + length);
}

// Leaves the empty range from 0 to 0, which no position lies in, so PloxCalculateOffsetFromHint
// declines until TakeHint stores a new one.
void ResetHint(PloxObjAllocation* allocation) {
    allocation->hintStart = 0;
    allocation->hintOffset = 0;
}

// What the caller asked for, and how far the answer has got.
struct Scan {
    PloxObj* object;
    // The larger of the caller's chunk and the array's. For chunks of 64 KiB and an array that
    // counts in 1 MiB, one bit of the array sets up to 16 of the caller's.
    uint64_t unit;  // of the array, which aligns the next two
    uint64_t position;
    uint64_t end;  // but for the end of the volume
    uint64_t offset;
    uint64_t length;
    uint64_t chunkSize;
    BitVector* bits;

    Scan(PloxObj* scanned, uint64_t from, uint64_t count, uint64_t chunk, void* result)
        : object(scanned),
          unit(std::max(chunk, PloxObjGetChunkSize(scanned))),
          offset(from),
          chunkSize(chunk),
          bits(static_cast<BitVector*>(result)) {
        const uint64_t size = scanned->size;
        // Subtracting first avoids the overflow that from + count could have. A start at or past
        // the end of the volume leaves nothing to scan.
        length = from < size ? std::min(count, size - from) : 0;
        // Widens the range to whole units: with a unit of 1 MiB, a request for 1 MiB from 1.5 MiB
        // on scans from 1 MiB to 3 MiB. Set() later cuts off what wasn't asked for.
        position = from / unit * unit;
        end = std::min((from + length + unit - 1) / unit * unit, size);
        // Everything starts out clear, and only Set() adds bits. Whatever is skipped as empty
        // therefore needs no further work.
        if (bits->numBits != 0) {
            BitVector_SetExtent(bits, 0, bits->numBits, false);
        }
        // Without this, an empty request in the middle of a unit would still scan that unit,
        // because the rounding makes its end larger than its position.
        if (length == 0) {
            end = position;
        }
    }

    bool isDone() const {
        return position >= end;
    }
    // The position stays on a unit boundary until the end is reached, so only a piece that ends
    // with the volume can have a length that isn't a whole number of units.
    uint64_t next() const {
        return std::min(end - position, unit * unitsPerRequest);
    }
    // Rounds up, so that a cut last unit counts: 2.5 MiB in units of 1 MiB are 3.
    uint64_t UnitsIn(uint64_t bytes) const {
        return (bytes + unit - 1) / unit;
    }
    void Skip(uint64_t units) {
        position = std::min(end, position + units * unit);
    }

    // Takes over `units` bits from `first` on, which stand for what is at the position.
    void PloxObjMergeUnitBitmap(const BitVector& told, uint64_t first, uint64_t units) {
        // Bits past the end of the vector are not read. Callers with a fresh answer also limit the
        // units to its bits, so the position moves only past what was answered.
        const uint64_t last = std::min(first + units, told.numBits);
        uint64_t start = first;
        uint64_t count = 0;
        // The next extent may begin behind the last wanted bit, hence the second look at start. It
        // may also run beyond it, hence the cut below.
        while (start < last && BitVector_NextExtent64(&told, start, true, &start, &count) &&
               start < last) {
            count = std::min(count, last - start);
            // Bit numbers count from the first one, which stands for the position. With a unit of
            // 1 MiB, position 4 MiB, first 2, start 5 and count 2, this marks 7 MiB to 9 MiB.
            Set(position + (start - first) * unit, position + (start - first + count) * unit);
            start += count;
        }
        Skip(units);
    }

    void Set(uint64_t from, uint64_t to) {
        from = std::max(from, offset);
        to = std::min(to, offset + length);
        if (from >= to) {
            return;
        }
        // The caller's chunks count from its own offset, not from the start of the volume. A chunk
        // that is touched only in part is set as a whole. The limit by numBits keeps a short
        // vector from being overrun.
        const uint64_t first = (from - offset) / chunkSize;
        const uint64_t last = std::min((to - 1 - offset) / chunkSize + 1, bits->numBits);
        if (first < last) {
            BitVector_SetExtent(bits, first, last - first, true);
        }
    }
};

// The hint may be null, which the untracked path uses. On failure the position is unchanged, and
// the caller has to end the scan.
ObjLibError Ask(const Scan& scan, uint64_t length, OwnedBitVector* bits, uint64_t* hint) {
    PloxObj* object = scan.object;
    BitVector* told = nullptr;
    const PloxLibError error = PloxLib_AllocatedBitmapPlox(
        object->id.c(), object->id.v(), static_cast<int64_t>(scan.position),
        static_cast<int64_t>(length), static_cast<int64_t>(scan.unit), &told, hint);
    // Taken over before the error is looked at, so that a bitmap that came with a failure is
    // released too.
    bits->reset(told);
    if (error != PLOXLIB_SUCCESS) {
        Log("OBJLIB-PLOXOBJ : %s: Failed GetAllocatedBitmap PLOX %s error %s.\n",
            "PloxObjGetAllocatedBitmap", object->id.v(), PloxLib_Err2String(error));
        // PloxResetIOTrack may have reset the device just before. Writes from before that are no
        // longer reported, so an older hint or bitmap could miss them.
        PloxObjForgetAllocation(object);
    }
    return PloxLibToObjLibError(error);
}

// --- With the help of the device

// Skips what the array said to be empty.
bool PloxCalculateOffsetFromHint(Scan* scan) {
    PloxObj* object = scan->object;
    const PloxObjAllocation& known = object->allocation;
    // The hint covers hintStart up to but not including hintOffset, where the next data is
    // expected.
    if (known.hintOffset == noHint || scan->position < known.hintStart ||
        scan->position >= known.hintOffset) {
        return false;
    }
    const uint64_t length = scan->next();
    // Two limits apply: where the array expects data, and where the device saw the first write
    // since.
    const uint64_t upTo =
        std::min(known.hintOffset, PloxGetNextAllocatedOffset(object, scan->position, length));
    const uint64_t empty = std::min(upTo - scan->position, length);
    // The last unit may be cut by the end of the volume.
    const uint64_t units = empty == length ? scan->UnitsIn(empty) : empty / scan->unit;
    // Less than a quarter of the piece isn't taken; the cached bitmap or a new question then deals
    // with all of it.
    if (empty < length / 4 || units == 0) {
        return false;
    }
    PLOXOBJ_LOG("Using hint upto offset %lu for %s\n", upTo, object->id.v());
    Log("OBJLIB-PLOXOBJ :Found nonAllocated %lu chunks fromoffset %lu for %s\n", units,
        scan->position, object->id.v());
    scan->Skip(units);
    return true;
}

bool PloxGetCachedBitmap(Scan* scan) {
    PloxObj* object = scan->object;
    const PloxObjAllocation& known = object->allocation;
    const uint64_t length = scan->next();
    // The whole piece must lie within the cached range and be counted in the same unit. An overlap
    // in part isn't used.
    if (known.bits == nullptr || known.unit != scan->unit || scan->position < known.start ||
        scan->position + length > known.end) {
        return false;
    }
    const uint64_t written = PloxGetNextAllocatedOffset(object, scan->position, length);
    const uint64_t unwritten = written - scan->position;
    // Only units wholly before the first write are taken. The next round starts at the written
    // unit, gets 0 here, and so ends up in PloxResetIOTrack, which replaces the cache from that
    // position on.
    const uint64_t units = unwritten == length ? scan->UnitsIn(length) : unwritten / scan->unit;
    if (units == 0) {
        return false;
    }
    Log("OBJLIB-PLOXOBJ :Using cached bitmap offset %lu length %lu for plox %s\n", scan->position,
        unwritten, object->id.v());
    // Both offsets are multiples of the unit, so the division is exact: a cache from 4 MiB and a
    // position of 9 MiB give bit 5 for units of 1 MiB.
    scan->PloxObjMergeUnitBitmap(*known.bits, (scan->position - known.start) / scan->unit, units);
    return true;
}

void TakeHint(PloxObj* object, uint64_t hint, uint64_t end) {
    PloxObjAllocation& known = object->allocation;
    if (hint == noHint) {
        known.hintStart = known.hintOffset = noHint;
    } else if (hint > object->size) {
        Log("OBJLIB-PLOXOBJ :[POSSIBLE VP BUG] Hint=%lu for plox %s is corrupted.\n", hint,
            object->id.v());
        ResetHint(&known);
    } else {
        // The range begins where the bitmap just read ends. If the hint lies before that, the
        // range is empty and never matches.
        known.hintStart = end;
        known.hintOffset = hint;
    }
}

// More than is asked for, so that later questions find it. The device starts anew for that range
// before the array is asked: what is written meanwhile counts.
ObjLibError PloxResetIOTrack(Scan* scan) {
    PloxObj* object = scan->object;
    PloxObjAllocation& known = object->allocation;
    // Limited by the volume, not by the end of the scan: a question about 1 GiB in units of 1 MiB
    // may fetch 32 GiB.
    const uint64_t length = std::min(scan->unit * unitsPerRequest, object->size - scan->position);
    Log("OBJLIB-PLOXOBJ :Caching bitmap and resetting IO tracking fromoffset %lu length %lu for "
        "%s\n",
        scan->position, length, object->id.v());
    PloxSegmentTrackingRequest request = {
        .operation = TRACKING_RESET, .offset = scan->position, .length = length};
    const ObjLibError reset = Track(object, &request);
    OwnedBitVector bits;
    uint64_t hint = 0;
    if (PloxObjFailed(reset)) {
        PLOXOBJ_LOG("Could not reset IO tracking for %s error %s,falling back to non-cached.\n",
                    object->id.v(), ObjLib_Err2String(reset));
        // Only the piece that is needed now is asked for, and neither its bits nor its hint are
        // kept.
        const uint64_t asked = scan->next();
        const ObjLibError error = Ask(*scan, asked, &bits, &hint);
        if (!PloxObjFailed(error)) {
            scan->PloxObjMergeUnitBitmap(*bits, 0, std::min(scan->UnitsIn(asked), bits->numBits));
        }
        return error;
    }
    // The device has forgotten the earlier writes in this range, so the old bitmap would look
    // current. It must go even if the next question fails.
    known.bits.reset();
    const ObjLibError error = Ask(*scan, length, &bits, &hint);
    if (PloxObjFailed(error)) {
        return error;
    }
    const uint64_t units = std::min(scan->UnitsIn(length), bits->numBits);
    // Kept because merging moves the position, and the cache has to be recorded from where it
    // began.
    const uint64_t start = scan->position;
    // The last unit may stick out of the volume: with 10.5 MiB left and units of 1 MiB, 11 bits
    // describe a range that ends at 10.5 MiB.
    const uint64_t end = std::min(start + units * scan->unit, start + length);
    TakeHint(object, hint, end);
    // May cover more than the scan wants. Set() clips the bits to the request, and Skip() stops at
    // its end.
    scan->PloxObjMergeUnitBitmap(*bits, 0, units);
    Log("OBJLIB-PLOXOBJ :Setting cached bitmap at offset  %lu length  %lu for ploxId %s\n", start,
        end - start, object->id.v());
    known.bits = std::move(bits);
    known.unit = scan->unit;
    known.start = start;
    known.end = end;
    return OBJLIB_SUCCESS;
}

bool AreInOneContainer(const char* caller, const PloxObj& object, const PloxObj* base) {
    // No base is allowed: the library is then given a null ID instead of a second volume.
    if (base == nullptr || base->id.container == object.id.container) {
        return true;
    }
    Log("OBJLIB-PLOXOBJ : %s: Can't Diff PLOXs in different containers: %s in %s with %s in %s.\n",
        caller, object.id.v(), object.id.c(), base->id.v(), base->id.c());
    return false;
}

}  // namespace

// Leaves the tracking state alone. While tracking runs, the next question simply starts over with
// a reset and a new bitmap.
void PloxObjForgetAllocation(PloxObj* object) {
    object->allocation.bits.reset();
    ResetHint(&object->allocation);
}

ObjLibError PloxObjStartBlockAllocTracking(ObjLibObject* tracked, uint64_t granularity) {
    PloxObj* object = PloxObjOf(tracked);
    if (object->allocation.state == PLOXOBJ_TRACK_RUNNING) {
        PLOXOBJ_LOG("Allocation scan is already running: %s \n", object->id.v());
        return OBJLIB_INVALID;
    }
    PloxSegmentTrackingRequest request = {.operation = TRACKING_START,
                                          .granularity = std::max(granularity, finestTracking)};
    PLOXOBJ_LOG("Segment tracking Op %d at %lu granuality for %s\n", request.operation,
                std::max(granularity, finestTracking), object->id.v());
    const ObjLibError error = Track(object, &request);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to start allocation scan tracking: %s \n", ObjLib_Err2String(error));
    }
    // A device that can't track isn't an error for the caller. The failed state makes
    // PloxObjGetAllocatedBitmap ask the array for everything.
    object->allocation.state = PloxObjFailed(error) ? PLOXOBJ_TRACK_FAILED : PLOXOBJ_TRACK_RUNNING;
    PloxObjForgetAllocation(object);
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjEndBlockAllocTracking(ObjLibObject* tracked) {
    PloxObj* object = PloxObjOf(tracked);
    ObjLibError error = OBJLIB_SUCCESS;
    // The device is told to stop only if it was started. The state ends and the cache goes even
    // when stopping fails, but that error is returned.
    if (object->allocation.state == PLOXOBJ_TRACK_RUNNING) {
        PloxSegmentTrackingRequest request = {.operation = TRACKING_STOP};
        error = Track(object, &request);
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Failed to stop allocation tracking: %s \n", ObjLib_Err2String(error));
        }
    }
    object->allocation.state = PLOXOBJ_TRACK_ENDED;
    PloxObjForgetAllocation(object);
    return error;
}

ObjLibError PloxObjGetAllocatedBitmap(ObjLibObject* asked, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, void* bits, uint64_t) {
    if (chunkSize == 0 || bits == nullptr) {
        return OBJLIB_INVALID;
    }
    Scan scan(PloxObjOf(asked), offset, length, chunkSize, bits);
    const bool isTracked = scan.object->allocation.state == PLOXOBJ_TRACK_RUNNING;
    while (!scan.isDone()) {
        ObjLibError error = OBJLIB_SUCCESS;
        // Keeps nothing from the answer, since no later write would be noticed without the device.
        if (!isTracked) {
            OwnedBitVector told;
            const uint64_t next = scan.next();
            error = Ask(scan, next, &told, nullptr);
            if (!PloxObjFailed(error)) {
                scan.PloxObjMergeUnitBitmap(*told, 0, std::min(scan.UnitsIn(next), told->numBits));
            }
        } else if (!PloxCalculateOffsetFromHint(&scan) && !PloxGetCachedBitmap(&scan)) {
            // Last resort after the hint and the cache. Each of the three moves the position when
            // it succeeds, which is what ends the loop.
            error = PloxResetIOTrack(&scan);
        }
        if (PloxObjFailed(error)) {
            return error;
        }
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjDiffAllocatedChunksBV(ObjLibObject* asked, ObjLibObject* other, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bits) {
    const PloxObj* base = PloxObjOf(other);
    PloxObj* object = PloxObjOf(asked);
    if (chunkSize == 0 || bits == nullptr || !AreInOneContainer(__func__, *object, base)) {
        return OBJLIB_INVALID;
    }
    const char* baseId = base == nullptr ? nullptr : base->id.v();
    Scan scan(object, offset, length, chunkSize, bits);
    while (!scan.isDone()) {
        BitVector* found = nullptr;
        const uint64_t next = scan.next();
        const PloxLibError error = PloxLib_UnsharedBitmapPlox(
            object->id.c(), object->id.v(), baseId, static_cast<int64_t>(scan.position),
            static_cast<int64_t>(next), static_cast<int64_t>(scan.unit), &found);
        // Owns the bitmap from here on, so the early return below releases it as well.
        const OwnedBitVector told(found);
        if (error != PLOXLIB_SUCCESS) {
            PLOXOBJ_LOG("Failed Diff PLOX %s with %s error %s.\n", object->id.v(), baseId,
                        PloxLib_Err2String(error));
            return PloxLibToObjLibError(error);
        }
        scan.PloxObjMergeUnitBitmap(*told, 0, std::min(scan.UnitsIn(next), told->numBits));
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjDiffAllocatedChunks(ObjLibObject* asked, ObjLibObject* other, uint64_t offset,
                                       uint64_t length, uint64_t chunkSizeResult, void* count) {
    const PloxObj* base = PloxObjOf(other);
    const PloxObj* object = PloxObjOf(asked);
    if (!AreInOneContainer(__func__, *object, base)) {
        return OBJLIB_INVALID;
    }
    const char* baseId = base == nullptr ? nullptr : base->id.v();
    // The parameter is an address passed as an integer; the chunk size is written through it. For
    // a length of 0 it stays untouched while the count becomes 0.
    auto* chunkSize = reinterpret_cast<uint64_t*>(chunkSizeResult);
    auto* unshared = static_cast<uint64_t*>(count);
    *unshared = 0;
    while (length != 0) {
        PloxUnsharedChunks told = {};
        PloxLibError error = PloxLib_UnsharedChunksPlox(object->id.c(), object->id.v(), baseId,
                                                        static_cast<int64_t>(offset),
                                                        static_cast<int64_t>(length), &told);
        // An answer about nothing would be asked for again and again.
        if (error == PLOXLIB_SUCCESS &&
            (told.chunkSizeBytes <= 0 || told.scannedChunks <= 0 || told.unsharedChunks < 0)) {
            error = PLOXLIB_BAD_RESPONSE;
        }
        if (error != PLOXLIB_SUCCESS) {
            PLOXOBJ_LOG("Failed UnsharedChunks PLOX %s with %s error %s.\n", object->id.v(), baseId,
                        PloxLib_Err2String(error));
            return PloxLibToObjLibError(error);
        }
        const auto size = static_cast<uint64_t>(told.chunkSizeBytes);
        const auto scanned = static_cast<uint64_t>(told.scannedChunks);
        *chunkSize = size;
        *unshared += static_cast<uint64_t>(told.unsharedChunks);
        // Rounding up recognises a cut last chunk and keeps the subtraction below from wrapping.
        // For 10 MiB in chunks of 4 MiB, 3 chunks finish the job; after 2, another 2 MiB are asked
        // for.
        if (scanned >= (length + size - 1) / size) {
            break;
        }
        offset += scanned * size;
        length -= scanned * size;
    }
    return OBJLIB_SUCCESS;
}
