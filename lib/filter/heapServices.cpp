// Heaps for filters, which take no more memory than they have said that they need.
//
// A heap that a filter makes counts for the disk it works on; a global one counts for its plug-in.
// The limits are asked when the first heap is made.
#include <algorithm>

#include "base/verify.h"
#include "filter/filtLibInt.h"
#include "filter/heap.h"
#include "system/mlbStatus.h"

namespace {

constexpr uint64_t unknown = UINT64_MAX;

void QueryFilterMemoryOverhead(FiltLibDiskFilter* filter, uint64_t* maxSize, uint64_t* maxGlobal) {
    DULSE_DiskRequirements needs = {};
    if (filter->ops.requirements != nullptr) {
        filter->ops.requirements(&needs);
    }
    constexpr uint64_t mebibyte = 1 << 20;
    const uint64_t capacity = filter->context == nullptr ? 0 : filter->context->capacity;
    *maxSize =
        (capacity / mebibyte + (capacity % mebibyte != 0)) * static_cast<uint64_t>(needs.perMB) +
        filtLibMaxOutstandingIOs * static_cast<uint64_t>(needs.perIO) +
        static_cast<uint64_t>(needs.fixed);
    *maxGlobal = static_cast<uint64_t>(needs.global);
}

// FALSE when the bytes would pass the limit; nothing is charged then.
bool Charge(std::atomic<uint64_t>* account, uint64_t size, uint64_t limit) {
    uint64_t before = *account;
    do {
        if (before > limit || size > limit - before) {
            return false;
        }
    } while (!account->compare_exchange_weak(before, before + size));
    return true;
}

// A new filter may stand where the one was that made the heap, and have been charged for less.
void Refund(std::atomic<uint64_t>* account, uint64_t size) {
    uint64_t before = *account;
    while (!account->compare_exchange_weak(before, before - std::min(before, size))) {
    }
}

// A size that is too large for a heap is refused, not cut.
DulseStatus MakeHeap(const char* name, uint64_t size, FiltLibDiskFilter* filter,
                     FiltLibPluginEntry* plugin, Heap** heap) {
    const auto heapSize = static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
    *heap = Heap_Create(name, heapSize, heapSize, filter, plugin);
    if (*heap == nullptr) {
        Log("FiltLib: Unable to allocate memory for %sheap of filter %s\n",
            plugin != nullptr ? "global " : "", name);
        return DULSE_NO_MEMORY;
    }
    return DULSE_SUCCESS;
}

uint64_t GetHeapSize(const HeapRequest* requests, uint32_t count) {
    uint32_t size;
    return Heap_DetermineMaxSize(requests, count, &size) == MLB_OK ? size : UINT64_MAX;
}

DulseStatus CreateHeap(uint64_t size, Heap** heap) {
    FiltLibDiskFilter* filter = FiltLibTraceGetCurrentFilter();
    if (filter == nullptr) {
        return MakeHeap("daemon", size, nullptr, nullptr, heap);
    }
    if (filter->maxHeapBytes == unknown) {
        uint64_t limit;
        uint64_t globalLimit;
        QueryFilterMemoryOverhead(filter, &limit, &globalLimit);
        filter->maxHeapBytes = limit;
    }
    if (!Charge(&filter->heapBytes, size, filter->maxHeapBytes)) {
        Log("FiltLib: %s: Heap creation prohibited: total size %lu would exceed maximum advertised "
            "size %lu.\n",
            filter->name, filter->heapBytes + size, filter->maxHeapBytes.load());
        return DULSE_LIMIT_EXCEEDED;
    }
    const DulseStatus status = MakeHeap(filter->name, size, filter, nullptr, heap);
    if (status != DULSE_SUCCESS) {
        filter->heapBytes -= size;
    }
    return status;
}

DulseStatus CreateGlobalHeap(uint64_t size, Heap** heap) {
    FiltLibDiskFilter* filter = FiltLibTraceGetCurrentFilter();
    if (filter == nullptr) {
        return MakeHeap("daemon", size, nullptr, nullptr, heap);
    }
    FiltLibPluginEntry* plugin = filter->entry;
    if (plugin->maxGlobalHeapBytes == unknown) {
        uint64_t limit;
        uint64_t globalLimit;
        QueryFilterMemoryOverhead(filter, &limit, &globalLimit);
        plugin->maxGlobalHeapBytes = globalLimit;
    }
    if (!Charge(&plugin->globalHeapBytes, size, plugin->maxGlobalHeapBytes)) {
        Log("FiltLib: %s: Global heap creation prohibited: total size %lu would exceed maximum "
            "advertised size %lu.\n",
            filter->name, plugin->globalHeapBytes + size, plugin->maxGlobalHeapBytes.load());
        return DULSE_LIMIT_EXCEEDED;
    }
    const DulseStatus status = MakeHeap(filter->name, size, nullptr, plugin, heap);
    if (status != DULSE_SUCCESS) {
        plugin->globalHeapBytes -= size;
    }
    return status;
}

// The bytes of a heap that somebody else destroys stay charged: its owner may be gone.
void DestroyHeap(Heap* heap) {
    FiltLibDiskFilter* current = FiltLibTraceGetCurrentFilter();
    FiltLibDiskFilter* owner;
    FiltLibPluginEntry* plugin;
    const uint32_t size = Heap_GetRequestedMaxSize(heap, &owner, &plugin);
    if (plugin != nullptr) {
        plugin->globalHeapBytes -= size;
    } else if (owner != current) {
        Log("FiltLib: Filter %p/%s is destroying shared heap.\n", static_cast<void*>(current),
            current != nullptr ? current->name : "daemon");
    } else if (owner != nullptr) {
        Refund(&owner->heapBytes, size);
    }
    VERIFY(Heap_Destroy(heap) == MLB_OK);
}

uint64_t OrReturnAddress(uint64_t caller, void* returnAddress) {
    return caller != 0 ? caller : reinterpret_cast<uintptr_t>(returnAddress);
}

}  // namespace

uint64_t FiltLibAllocationSize(uint64_t size, uint64_t alignment) {
    return Heap_Request2Size(size, alignment);
}

void* FiltLibAllocate(Heap* heap, uint64_t size, uint64_t caller) {
    return Heap_AlignWithRA(heap, size, 0, OrReturnAddress(caller, __builtin_return_address(0)));
}

void* FiltLibAllocateAligned(Heap* heap, uint64_t size, uint64_t alignment, uint64_t caller) {
    return Heap_AlignWithRA(heap, size, alignment,
                            OrReturnAddress(caller, __builtin_return_address(0)));
}

void FiltLibFree(Heap* heap, void* block) {
    if (block != nullptr) {
        Heap_Free(heap, block);
    }
}

const DULSE_HeapApiV1 dulseHeapApiV1 = {
    .GetHeapSize = GetHeapSize,
    .CreateHeap = CreateHeap,
    .DestroyHeap = DestroyHeap,
    .Allocate = FiltLibAllocate,
    .AllocateAligned = FiltLibAllocateAligned,
    .Free = FiltLibFree,
};

const DULSE_HeapApiV2 dulseHeapApiV2 = {
    .CreateGlobalHeap = CreateGlobalHeap,
};
