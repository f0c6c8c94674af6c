// A heap's own record stands at the start of its range, and behind it the space of its allocator
// (dlm.h), whose memory grows and shrinks at the end. Each heap has a lock, which is held around
// every call of the allocator.
#include "filter/heap.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>

#include "base/str.h"
#include "filter/dlm.h"
#include "platform/log.h"
#include "system/mlbStatus.h"
#include "system/utilSleep.h"

// Hands out aligned blocks from a range of memory that grows on demand up to a limit fixed at
// creation. Heap_Create gets the range from the heap manager, builds the record at its base and
// gives the allocator the rest, with MoreCore as its callback. When an allocation or a free
// changes the amount of memory, MoreCore passes the call to Grow or Shrink while the lock is
// already held, so neither may take it. Both keep size in step with the manager and tune
// growthFactor, which sets the next growth together with the average from CountRequest.
// Heap_DetermineMaxSize needs no heap and can compute the limit beforehand.
struct Heap {
    char name[32];
    std::mutex lock;
    DLMSpace* space;
    HeapMgr* manager;
    FiltLibDiskFilter* filter;
    FiltLibPluginEntry* plugin;
    // In bytes, without this record. The requested ones are the creator's.
    uint32_t requestedInitialSize;
    uint32_t requestedMaxSize;
    uint32_t size;
    // The whole reserved range less the record, so it is larger than requestedMaxSize.
    uint32_t maxSize;
    // What the heap has seen. The next growth is so many average requests.
    std::atomic<uint32_t> numRequests;
    std::atomic<uint32_t> numFailures;
    uint32_t averageRequest;
    uint32_t growthFactor;
    uint32_t numGrowths;
    uint32_t numShrinks;
    uint64_t bytesGrown;
    uint64_t bytesReleased;
};

namespace {

constexpr uint64_t pageSize = 4096;
constexpr uint64_t headerSize = 192;
constexpr uint32_t smallestGrowthFactor = 40;
// The allocator's space starts headerSize bytes after the record's address, so a larger record
// would overlap it.
static_assert(sizeof(Heap) <= headerSize);

// The mask works because pageSize is a power of two: 0 stays 0, 1 becomes 4096 and 4097 becomes
// 8192.
constexpr uint64_t PageUp(uint64_t size) {
    return (size + pageSize - 1) & -pageSize;
}

uintptr_t EndOf(const Heap* heap) {
    return reinterpret_cast<uintptr_t>(heap) + headerSize + heap->size;
}

// The division rounds down, so 40 goes to 44 and then 48 at 110 percent, while 44 at 90 percent
// gives 39 and is lifted back to 40. The lower bound also keeps growth moving, as a factor of 9
// would stay 9 at 110 percent.
void AdaptGrowth(Heap* heap, uint32_t percent) {
    const uint64_t factor = uint64_t{heap->growthFactor} * percent / 100;
    heap->growthFactor =
        static_cast<uint32_t>(std::clamp<uint64_t>(factor, smallestGrowthFactor, HEAP_MAX_SIZE));
}

uintptr_t Grow(Heap* heap, uint64_t increment, uint64_t* obtained) {
    if (heap->size == heap->maxSize) {
        Warning("Heap %s already at its maximum size. Cannot expand.\n", heap->name);
        return DLM_REFUSED;
    }
    // With an average of 100, a factor of 40 and a large enough heap this is 4000 bytes, later
    // rounded up to 4096. No wish exceeds a twentieth of the maximum or doubles the heap, before
    // rounding. During the first allocation the average is still 0, so the increment alone
    // decides.
    const uint64_t wanted = std::min({uint64_t{heap->averageRequest} * heap->growthFactor,
                                      uint64_t{heap->maxSize} / 20, uint64_t{heap->size}});
    const uint64_t growth =
        std::min(std::max(PageUp(wanted), increment), PageUp(heap->maxSize - heap->size));
    // Only the room left in the range can push growth below the increment.
    if (growth < increment) {
        Warning("Heap %s (%d/%d): Maximum allowed growth (%d) too small for size (%zd)\n",
                heap->name, static_cast<int>(heap->size), static_cast<int>(heap->maxSize),
                static_cast<int>(growth), static_cast<ssize_t>(increment));
        return DLM_REFUSED;
    }
    void* address;
    uint64_t granted;
    const MLB_ReturnStatus status =
        HeapMgr_Request(heap->manager, increment, growth, &address, &granted);
    if (status != MLB_OK) {
        Warning("Could not allocate %d bytes for dynamic heap %s. Request returned %x\n",
                static_cast<int>(growth), heap->name, status);
        return DLM_REFUSED;
    }
    // The granted amount is booked, not the wished one, because EndOf derives the end of the heap
    // from size.
    heap->size += static_cast<uint32_t>(granted);
    heap->bytesGrown += granted;
    heap->numGrowths++;
    AdaptGrowth(heap, 110);
    if (obtained != nullptr) {
        *obtained = granted;
    }
    return reinterpret_cast<uintptr_t>(address);
}

void Shrink(Heap* heap, uint64_t size) {
    uint64_t released;
    const MLB_ReturnStatus status = HeapMgr_Free(
        heap->manager, reinterpret_cast<void*>(EndOf(heap) - size), size, false, &released);
    if (status != MLB_OK) {
        // A busy manager is not logged. After either failure size is unchanged, so the heap simply
        // keeps the memory.
        if (status != MLB_BUSY) {
            Log("Unable to free %u bytes in heap %s.\n", static_cast<uint32_t>(size), heap->name);
        }
        return;
    }
    heap->size -= static_cast<uint32_t>(released);
    heap->bytesReleased += released;
    heap->numShrinks++;
    AdaptGrowth(heap, 90);
}

uintptr_t MoreCore(void* context, int64_t increment, uint64_t, void*, uint64_t* obtained) {
    auto* heap = static_cast<Heap*>(context);
    if (increment > 0) {
        return Grow(heap, static_cast<uint64_t>(increment), obtained);
    }
    if (increment < 0) {
        Shrink(heap, static_cast<uint64_t>(-increment));
    }
    if (obtained != nullptr) {
        *obtained = 0;
    }
    // A shrink may release nothing or a different amount, so the end is computed afterwards from
    // the updated size. An increment of 0 just asks for it.
    return EndOf(heap);
}

// Recent requests weigh more than old ones.
void CountRequest(Heap* heap, uint64_t size) {
    // The first request sets the average outright. From the 49th on a request weighs 2 in 50: an
    // average of 100 and a request of 600 give (4800 + 1200) / 50 = 120.
    const uint64_t before = std::min(heap->numRequests++, 48U);
    heap->averageRequest =
        static_cast<uint32_t>((heap->averageRequest * before + 2 * size) / (before + 2));
}

// The free bytes of a heap that holds nothing.
uint64_t FreeWhenEmpty(const Heap* heap) {
    return heap->size - DLM_GetOverhead(heap->space);
}

}  // namespace

Heap* Heap_Create(const char* name, uint32_t initialSize, uint32_t maxSize,
                  FiltLibDiskFilter* filter, FiltLibPluginEntry* plugin) {
    if (initialSize > maxSize) {
        Warning("initial %u > maximum %u\n", initialSize, maxSize);
        return nullptr;
    }
    if (maxSize > HEAP_MAX_SIZE) {
        Warning("Heap size must be less than %u (name=%s init=%u max=%u)\n", HEAP_MAX_SIZE + 1,
                name, initialSize, maxSize);
        return nullptr;
    }
    // The first piece does not depend on initialSize, which is only checked and recorded.
    const uint64_t firstSize = PageUp(headerSize + DLM_GetStateSize() + pageSize);
    // The first piece comes on top of maxSize, so the record and the allocator's state do not eat
    // into what the creator asked for.
    const uint64_t reserved = PageUp(firstSize + maxSize);
    HeapMgr* manager;
    void* base;
    uint64_t size;
    const MLB_ReturnStatus status =
        HeapMgr_InitialRequest(firstSize, reserved, &manager, &base, &size);
    if (status != MLB_OK) {
        Warning("Could not allocate %u bytes for heap %s: status=%x\n",
                static_cast<uint32_t>(firstSize), name, status);
        return nullptr;
    }
    // Members not named here start at zero, including the average and the counters.
    auto* heap = new (base) Heap{
        .manager = manager,
        .filter = filter,
        .plugin = plugin,
        .requestedInitialSize = initialSize,
        .requestedMaxSize = maxSize,
        .size = static_cast<uint32_t>(size - headerSize),
        .maxSize = static_cast<uint32_t>(reserved - headerSize),
        .growthFactor = smallestGrowthFactor,
    };
    Str_Strncpy(heap->name, sizeof heap->name, name, sizeof heap->name - 1);
    // The record must be filled in first, since the allocator gets it as the context for MoreCore.
    heap->space =
        DLM_InitHeap(static_cast<char*>(base) + headerSize, heap->size, heap, MoreCore, true);
    return heap;
}

uint32_t Heap_Destroy(Heap* heap) {
    if (!Heap_IsEmpty(heap)) {
        Warning("Non-empty heap (%s) being destroyed (avail is %d, should be %d).\n", heap->name,
                static_cast<int>(DLM_Avail(heap->space)), static_cast<int>(FreeWhenEmpty(heap)));
    }
    // The heap's record goes with its pages.
    HeapMgr* manager = heap->manager;
    // Manager and size are copied out before the destructor runs, as the record must not be read
    // after it. Whatever status is returned, the caller can no longer use the heap.
    const uint64_t size = headerSize + heap->size;
    heap->~Heap();
    MLB_ReturnStatus status = MLB_BUSY;
    // Retries only while the manager is busy, for about 15 seconds at most (600 times 25 ms).
    for (int attempt = 0; attempt < 600 && status == MLB_BUSY; attempt++) {
        uint64_t released;
        status = HeapMgr_Free(manager, heap, size, false, &released);
        if (status == MLB_BUSY) {
            Util_Usleep(25000);
        }
    }
    if (status == MLB_OK) {
        HeapMgr_Cleanup(manager);
    }
    return status;
}

void* Heap_AlignWithRA(Heap* heap, uint64_t size, uint64_t alignment, uint64_t caller) {
    // An empty request yields null but counts as a request, not as a failure.
    if (size == 0) {
        heap->numRequests++;
        return nullptr;
    }
    if (size > HEAP_MAX_SIZE) {
        heap->numFailures++;
        return nullptr;
    }
    alignment = alignment == 0 ? 8 : alignment;
    {
        // The lock covers CountRequest too, since averageRequest is a plain field that Grow reads.
        // It is released before the warning below.
        const std::lock_guard locked(heap->lock);
        void* block = DLM_memalign(heap->space, alignment, size, 0, nullptr);
        if (block != nullptr) {
            CountRequest(heap, size);
            return block;
        }
    }
    heap->numFailures++;
    Warning("Heap_Align(%s, %d/%d bytes, %d align) failed. caller: %p\n", heap->name,
            static_cast<int>(size), static_cast<int>(size), static_cast<int>(alignment),
            caller != 0 ? reinterpret_cast<void*>(caller) : __builtin_return_address(0));
    return nullptr;
}

void Heap_Free(Heap* heap, void* block) {
    const std::lock_guard locked(heap->lock);
    DLM_free(heap->space, block, true);
}

uint64_t Heap_Avail(Heap* heap) {
    const std::lock_guard locked(heap->lock);
    // Adds the room the heap can still grow into. This is a total, so a single block of that size
    // may still fail.
    return DLM_Avail(heap->space) + heap->maxSize - heap->size;
}

bool Heap_IsEmpty(Heap* heap) {
    const std::lock_guard locked(heap->lock);
    // Both sides are read under one lock, because growing or shrinking changes them together.
    return DLM_Avail(heap->space) == FreeWhenEmpty(heap);
}

uint64_t Heap_Request2Size(uint64_t size, uint64_t alignment) {
    return DLM_Request2SizeAligned(size, alignment);
}

uint32_t Heap_DetermineMaxSize(const HeapRequest* requests, uint32_t count, uint32_t* maxSize) {
    // Room for the allocator's state, for a last page that is half used, and for the ends of 20
    // pieces of memory.
    uint64_t total = ((DLM_GetStateSize() + headerSize + pageSize - 1) & -pageSize) + pageSize - 1 +
                     20 * DLM_GetSegmentSize();
    for (uint32_t i = 0; i < count; i++) {
        const HeapRequest& request = requests[i];
        if (request.size > HEAP_MAX_SIZE) {
            return MLB_BAD_PARAM;
        }
        uint64_t size;
        // The product is checked first, so the sum only ever sees a valid size. On any error
        // maxSize is left untouched.
        if (__builtin_mul_overflow(Heap_Request2Size(request.size, request.alignment),
                                   request.count, &size) ||
            __builtin_add_overflow(total, size, &total)) {
            return MLB_LIMIT_EXCEEDED;
        }
    }
    // Rounding down after the pageSize - 1 added above amounts to rounding up: 8193 + 4095 =
    // 12288, which is three pages.
    total &= -pageSize;
    if (total > HEAP_MAX_SIZE) {
        return MLB_LIMIT_EXCEEDED;
    }
    *maxSize = static_cast<uint32_t>(total);
    return MLB_OK;
}

uint32_t Heap_GetRequestedMaxSize(const Heap* heap, FiltLibDiskFilter** filter,
                                  FiltLibPluginEntry** plugin) {
    *filter = heap->filter;
    *plugin = heap->plugin;
    return heap->requestedMaxSize;
}
