#include "base/poolCtx.h"

#include <stdlib.h>

#include "base/util.h"

namespace {

// Stands in front of every record. While the record is in use it names its pool, or NULL for one
// that is freed when it comes back; on the free list it leads to the next one.
struct Header {
    void* link;
};

Header* HeaderOf(void* object) {
    return static_cast<Header*>(object) - 1;
}

// Always the whole list: taking single records would need to know that the first one wasn't taken
// and given back in between.
Header* TakeAll(PoolCtx* pool) {
    return static_cast<Header*>(pool->free.exchange(nullptr, std::memory_order_acquire));
}

void GiveBack(PoolCtx* pool, Header* list) {
    void* expected = nullptr;
    while (list != nullptr &&
           !pool->free.compare_exchange_strong(expected, list, std::memory_order_release,
                                               std::memory_order_relaxed)) {
        // Others released records meanwhile: put those in front.
        Header* const released = TakeAll(pool);
        if (released != nullptr) {
            Header* last = released;
            while (last->link != nullptr) {
                last = static_cast<Header*>(last->link);
            }
            last->link = list;
            list = released;
        }
        expected = nullptr;
    }
}

}  // namespace

int32_t PoolCtx_Init(PoolCtx* pool, uint64_t objectSize) {
    pool->objectSize = objectSize;
    pool->cached = 0;
    pool->free = nullptr;
    return 0;
}

void* PoolCtx_Get(PoolCtx* pool) {
    Header* header = TakeAll(pool);
    if (header != nullptr) {
        pool->cached.fetch_sub(1, std::memory_order_relaxed);
        GiveBack(pool, static_cast<Header*>(header->link));
        header->link = pool;
        return header + 1;
    }
    header = static_cast<Header*>(UtilSafeMalloc0(sizeof(Header) + pool->objectSize));
    // With records cached, the list was only empty because another thread had it in its hands. What
    // is allocated to bridge that moment shouldn't make the pool larger for good.
    header->link = pool->cached.load(std::memory_order_relaxed) == 0 ? pool : nullptr;
    return header + 1;
}

void PoolCtx_Release(void* object) {
    if (object == nullptr) {
        return;
    }
    Header* const header = HeaderOf(object);
    auto* const pool = static_cast<PoolCtx*>(header->link);
    if (pool == nullptr) {
        free(header);
        return;
    }
    pool->cached.fetch_add(1, std::memory_order_relaxed);
    header->link = pool->free.load(std::memory_order_relaxed);
    while (!pool->free.compare_exchange_weak(header->link, header, std::memory_order_release,
                                             std::memory_order_relaxed)) {
    }
}

void PoolCtx_FreeAll(PoolCtx* pool) {
    Header* header = TakeAll(pool);
    while (header != nullptr) {
        Header* const next = static_cast<Header*>(header->link);
        free(header);
        pool->cached.fetch_sub(1, std::memory_order_relaxed);
        header = next;
    }
}
