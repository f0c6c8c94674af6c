// Ranges of pages for heaps: reserved whole, and usable from the start to a last page that moves.
#include <sys/mman.h>

#include <functional>
#include <map>
#include <mutex>

#include "base/hostType.h"
#include "base/verify.h"
#include "filter/heap.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/mlbStatus.h"

namespace {

constexpr uint64_t pageSize = 4096;

uint64_t Pages(uint64_t bytes) {
    return (bytes + pageSize - 1) / pageSize;
}

void* AddressOf(uint64_t page) {
    return reinterpret_cast<void*>(page * pageSize);
}

// Who has the pages.
struct PageSource {
    MLB_ReturnStatus (*Reserve)(uint64_t numPages, uint64_t maxPages, uint64_t* firstPage);
    MLB_ReturnStatus (*Commit)(const HeapMgr& range, uint64_t minPages, uint64_t numPages,
                               uint64_t* granted);
    MLB_ReturnStatus (*GiveBack)(const HeapMgr& range, uint64_t numPages);  // the last ones
    MLB_ReturnStatus (*Release)(const HeapMgr& range);
};

}  // namespace

struct HeapMgr {
    const PageSource* source;
    uint64_t firstPage;  // by which the kernel knows the range
    uint64_t limitPage;  // the last one that may be used
    uint64_t lastPage;   // the last one that can be used now
    std::mutex lock;
};

namespace {

MLB_ReturnStatus KernelReserve(uint64_t numPages, uint64_t maxPages, uint64_t* firstPage) {
    return Kernel_Syscall(SYSCALL_PAGES_RESERVE, numPages, maxPages, firstPage);
}

MLB_ReturnStatus KernelCommit(const HeapMgr& range, uint64_t minPages, uint64_t numPages,
                              uint64_t* granted) {
    return Kernel_Syscall(SYSCALL_PAGES_COMMIT, range.firstPage, minPages, numPages, granted);
}

MLB_ReturnStatus KernelGiveBack(const HeapMgr& range, uint64_t numPages) {
    return Kernel_Syscall(SYSCALL_PAGES_GIVE_BACK, range.firstPage, numPages);
}

MLB_ReturnStatus KernelRelease(const HeapMgr& range) {
    return Kernel_Syscall(SYSCALL_PAGES_RELEASE, range.firstPage);
}

constexpr PageSource kernelPages = {
    .Reserve = KernelReserve,
    .Commit = KernelCommit,
    .GiveBack = KernelGiveBack,
    .Release = KernelRelease,
};

MLB_ReturnStatus Allow(uint64_t firstPage, uint64_t numPages, int access) {
    return mprotect(AddressOf(firstPage), numPages * pageSize, access) == 0 ? MLB_OK
                                                                            : MLB_NO_MEMORY;
}

MLB_ReturnStatus LinuxReserve(uint64_t numPages, uint64_t maxPages, uint64_t* firstPage) {
    void* range = mmap(nullptr, maxPages * pageSize, PROT_NONE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (range == MAP_FAILED) {
        return MLB_NO_MEMORY;
    }
    *firstPage = reinterpret_cast<uintptr_t>(range) / pageSize;
    const MLB_ReturnStatus status = Allow(*firstPage, numPages, PROT_READ | PROT_WRITE);
    if (status != MLB_OK) {
        munmap(range, maxPages * pageSize);
    }
    return status;
}

MLB_ReturnStatus LinuxCommit(const HeapMgr& range, uint64_t, uint64_t numPages, uint64_t* granted) {
    *granted = numPages;
    return Allow(range.lastPage + 1, numPages, PROT_READ | PROT_WRITE);
}

MLB_ReturnStatus LinuxGiveBack(const HeapMgr& range, uint64_t numPages) {
    const uint64_t page = range.lastPage + 1 - numPages;
    madvise(AddressOf(page), numPages * pageSize, MADV_DONTNEED);
    return Allow(page, numPages, PROT_NONE);
}

MLB_ReturnStatus LinuxRelease(const HeapMgr& range) {
    const uint64_t numPages = range.limitPage + 1 - range.firstPage;
    return munmap(AddressOf(range.firstPage), numPages * pageSize) == 0 ? MLB_OK : MLB_BAD_PARAM;
}

constexpr PageSource linuxPages = {
    .Reserve = LinuxReserve,
    .Commit = LinuxCommit,
    .GiveBack = LinuxGiveBack,
    .Release = LinuxRelease,
};

// All ranges, by their first pages, where a debugger finds every heap.
std::mutex rangesLock;
std::map<uint64_t, HeapMgr, std::greater<>>& Ranges() {
    static auto& ranges = *new std::map<uint64_t, HeapMgr, std::greater<>>;
    return ranges;
}

}  // namespace

uint32_t HeapMgr_InitialRequest(uint64_t initialSize, uint64_t maxSize, HeapMgr** manager,
                                void** base, uint64_t* size) {
    const PageSource* source = HostType_OSIsMlb() ? &kernelPages : &linuxPages;
    const uint64_t numPages = Pages(initialSize);
    const uint64_t maxPages = Pages(maxSize);
    uint64_t firstPage = 0;
    const MLB_ReturnStatus status = source->Reserve(numPages, maxPages, &firstPage);
    if (status != MLB_OK) {
        return status;
    }
    const std::lock_guard locked(rangesLock);
    HeapMgr& range = Ranges()[firstPage];
    range.source = source;
    range.firstPage = firstPage;
    range.limitPage = firstPage + maxPages - 1;
    range.lastPage = firstPage + numPages - 1;
    *manager = &range;
    *base = AddressOf(firstPage);
    *size = numPages * pageSize;
    return MLB_OK;
}

uint32_t HeapMgr_Request(HeapMgr* manager, uint64_t minSize, uint64_t wantedSize, void** address,
                         uint64_t* size) {
    const std::lock_guard locked(manager->lock);
    const uint64_t numPages = Pages(wantedSize);
    if (numPages > manager->limitPage - manager->lastPage) {
        Warning("Heap cannot grow past VPN %p, but requesting up to VPN %p.\n",
                reinterpret_cast<void*>(manager->limitPage),
                reinterpret_cast<void*>(manager->lastPage + numPages));
        return MLB_NO_MEMORY;
    }
    uint64_t granted = 0;
    const MLB_ReturnStatus status =
        manager->source->Commit(*manager, Pages(minSize), numPages, &granted);
    if (status == MLB_OK) {
        *address = AddressOf(manager->lastPage + 1);
        *size = granted * pageSize;
        manager->lastPage += granted;
    }
    return status;
}

uint32_t HeapMgr_Free(HeapMgr* manager, void* address, uint64_t size, bool, uint64_t* released) {
    const std::lock_guard locked(manager->lock);
    const MLB_ReturnStatus status = manager->source->GiveBack(*manager, Pages(size));
    if (status == MLB_OK) {
        *released = Pages(size) * pageSize;
        manager->lastPage = reinterpret_cast<uintptr_t>(address) / pageSize - 1;
    }
    return status;
}

void HeapMgr_Cleanup(HeapMgr* manager) {
    // The address range may be another heap's as soon as it is released.
    const std::lock_guard locked(rangesLock);
    if (manager->source->Release(*manager) != MLB_OK) {
        NOT_IMPLEMENTED();
    }
    Ranges().erase(manager->firstPage);
}
