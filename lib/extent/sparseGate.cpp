// Keeps requests out of a hosted sparse extent while its data moves.
//
// Requests that come meanwhile wait in a list and are served when the gate opens; no thread is held
// up for them.
#include "extent/sparseInt.h"

namespace {

bool Admits(const SparseExtent* extent, bool write) {
    return extent->gate + (write ? 1 : 0) < SPARSE_GATE_SHUT;
}

// Whether only those who wait outside are left. The lock is held.
bool IsQuiet(SparseExtent* extent) {
    uint32_t visitors = 0;
    for (const SparseVisitors& slot : extent->visitors) {
        visitors += slot.count;
    }
    return visitors == 0 && extent->parked == extent->outside.size() && extent->busy.empty() &&
           BitVector_IsZero(extent->tables.writing) &&
           BitVector_IsZero(extent->redundantTables.writing);
}

void WaitUntilQuiet(SparseExtent* extent) {
    for (bool quiet = false; !quiet || ObjLib_Wait(extent->handle, 0, 0) != 0;) {
        ObjLib_Wait(extent->handle, 0, 0);
        std::unique_lock lock(extent->lock);
        quiet = IsQuiet(extent);
        if (!quiet) {
            extent->changed.wait_for(lock, std::chrono::milliseconds(1));
        }
    }
}

}  // namespace

bool SparseExtentEnter(SparseExtent* extent, bool write) {
    // In this order: whoever shuts the gate looks at the visitors after that.
    std::atomic<uint32_t>& count = extent->visitors.Own().count;
    count++;
    if (Admits(extent, write)) {
        return true;
    }
    count--;
    return false;
}

void SparseExtentLeave(SparseExtent* extent) {
    extent->visitors.Own().count--;
}

void SparseExtentWaitOutside(SparseExtent* extent, bool write, std::function<void()> request) {
    {
        const std::lock_guard lock(extent->lock);
        if (!Admits(extent, write)) {
            extent->outside.push_back({write, std::move(request)});
            extent->parked++;
            return;
        }
    }
    request();
}

void SparseExtentSetGate(SparseExtent* extent, SparseGate gate) {
    std::vector<SparseOutsider> admitted;
    {
        const std::lock_guard lock(extent->lock);
        extent->gate = gate;
        std::erase_if(extent->outside, [&](SparseOutsider& outsider) {
            if (!Admits(extent, outsider.write)) {
                return false;
            }
            admitted.push_back(std::move(outsider));
            return true;
        });
        extent->changed.notify_all();
    }
    for (const SparseOutsider& outsider : admitted) {
        outsider.request();
        SparseExtentUnpark(extent, 1);
    }
    if (gate == SPARSE_GATE_SHUT) {
        WaitUntilQuiet(extent);
    }
}

SparseVisit::SparseVisit(Extent* base) : extent(SparseOf(base)) {
    while (!SparseExtentEnter(extent, false)) {
        std::unique_lock lock(extent->lock);
        extent->changed.wait(lock, [this] { return Admits(extent, false); });
    }
}

SparseVisit::~SparseVisit() {
    SparseExtentLeave(extent);
}
