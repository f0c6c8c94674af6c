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
    uint64_t visitors = 0;
    for (const GTCacheVisitors& slot : extent->visitors) {
        visitors += slot.counts;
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
    std::atomic<uint64_t>& counts = extent->visitors.Own().counts;
    counts += GTCacheVisitors::calls;
    if (Admits(extent, write)) {
        return true;
    }
    counts -= GTCacheVisitors::calls;
    return false;
}

void SparseExtentLeave(SparseExtent* extent) {
    extent->visitors.Own().counts -= GTCacheVisitors::calls;
}

[[gnu::hot]] bool SparseExtentEnterToLook(SparseExtent* extent, bool write) {
    constexpr uint64_t both = GTCacheVisitors::calls + GTCacheVisitors::looks;
    std::atomic<uint64_t>& counts = extent->visitors.Own().counts;
    counts += both;
    if (Admits(extent, write)) {
        return true;
    }
    counts -= both;
    return false;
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
