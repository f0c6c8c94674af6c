// Writing compressed grains.
//
// They can only be added behind the last one, which alone may change. So they are written one at a
// time, in the order in which the requests came.
#include <atomic>
#include <utility>

#include "base/iov.h"
#include "extent/sparseInt.h"

namespace {

struct StreamGrain {
    std::shared_ptr<SparseExtent> extent;
    DiskLinkCompletionRecord record;
    uint64_t bytes;
    bool more;  // there is another one after it
    // Set by the call that starts it when that returns, and by its completion. Who comes second
    // goes on with the next one.
    std::atomic<bool> halfDone;
};

void StreamGrainDone(void* clientData, DiskLibError error);

void WriteStream(const std::shared_ptr<SparseExtent>& extent) {
    for (bool more = true; more;) {
        std::unique_lock lock(extent->lock);
        SparseStreamWrite& write = extent->stream.front();
        const uint64_t grainSize = extent->layout.grainSize;
        const uint64_t count = grainSize - (write.piece->startSector & (grainSize - 1));
        IOVector* part = count >= write.piece->numSectors
                             ? std::exchange(write.piece, nullptr)
                             : IOV_Split(write.piece, count, DISKLIB_SECTOR_SIZE);
        DiskRequest request = write.request;
        lock.unlock();
        auto* grain = new StreamGrain{extent, {}, part->numBytes, false, false};
        DiskLinkCompletionRecordInit(&grain->record, part->numBytes, StreamGrainDone, grain,
                                     request.record->awaited);
        request.record = &grain->record;
        SparseExtentRoute(extent, request, part);
        if (!grain->halfDone.exchange(true)) {
            return;
        }
        more = grain->more;
        delete grain;
    }
}

void StreamGrainDone(void* clientData, DiskLibError error) {
    auto* grain = static_cast<StreamGrain*>(clientData);
    const std::shared_ptr<SparseExtent> extent = grain->extent;
    uint64_t bytes = grain->bytes;
    std::unique_lock lock(extent->lock);
    const SparseStreamWrite write = extent->stream.front();
    if (write.piece != nullptr && !DiskLibOk(error)) {  // the rest isn't tried
        bytes += write.piece->numBytes;
        IOV_Free(write.piece);
    }
    if (write.piece == nullptr || !DiskLibOk(error)) {
        extent->stream.pop_front();
    }
    const bool more = !extent->stream.empty();
    lock.unlock();
    grain->more = more;
    DiskLinkCompletionRecordUpdate(write.request.record, bytes, error);
    if (grain->halfDone.exchange(true)) {
        delete grain;
        if (more) {
            WriteStream(extent);
        }
    }
}

}  // namespace

void SparseExtentWriteStream(const std::shared_ptr<SparseExtent>& extent,
                             const DiskRequest& request, IOVector* piece) {
    std::unique_lock lock(extent->lock);
    extent->stream.push_back({request, piece});
    const bool first = extent->stream.size() == 1;
    lock.unlock();
    if (first) {
        WriteStream(extent);
    }
}
