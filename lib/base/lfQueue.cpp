/*
 * Implements two queues. LFQueue copies items into pool elements and chains them from an element
 * without an item at the head; an enqueue links its element behind the last one and then moves the
 * tail, and a thread that finds the tail lagging moves it on itself. SLFQueue chains the caller's
 * own elements and keeps both ends in a single word, so an enqueue first claims the tail and only
 * then links its predecessor, and a dequeue may have to wait for that link.
 */
#include "base/lfQueue.h"

#include <string.h>

#include <algorithm>
#include <bit>

#include "base/lfPoolInt.h"
#include "base/verify.h"

namespace {

// A reader that is late copies an item that others write already, and then drops its copy. Word by
// word that is no data race.
void CopyIn(LFPool* pool, uint32_t index, const void* item) {
    uint64_t* words = &LFPoolLink(pool, index) + 1;
    // The last word may be partial: of 12 bytes the second word carries 4, the rest being zero.
    // The stride of the pool leaves room for whole words.
    for (size_t done = 0; done < pool->elementSize; done += sizeof(uint64_t)) {
        uint64_t word = 0;
        memcpy(&word, static_cast<const char*>(item) + done,
               std::min<size_t>(sizeof word, pool->elementSize - done));
        std::atomic_ref(*words++).store(word, std::memory_order_relaxed);
    }
}

void CopyOut(const LFPool* pool, uint32_t index, void* item) {
    uint64_t* words = &LFPoolLink(pool, index) + 1;
    for (size_t done = 0; done < pool->elementSize; done += sizeof(uint64_t)) {
        const uint64_t word = std::atomic_ref(*words++).load(std::memory_order_relaxed);
        memcpy(static_cast<char*>(item) + done, &word,
               std::min<size_t>(sizeof word, pool->elementSize - done));
    }
}

void SetLink(LFPool* pool, uint32_t index, uint32_t next) {
    // Only the index is replaced. Appending raises the count of a link, so a thread that still
    // expects the empty link from an earlier use of this element fails its exchange instead of
    // appending to the wrong place.
    uint64_t& link = LFPoolLink(pool, index);
    std::atomic_ref(link).store(LFWord{next, LFWord::Load(link).changes}.value());
}

// The state of an SLFQueue in one word.
struct State {
    // 21 bits hold indices up to 0x1FFFFE, as SLFQUEUE_NONE is the largest value that fits. The
    // count wraps after 2^22 enqueues.
    uint64_t head : 21;
    uint64_t tail : 21;
    uint64_t changes : 22;
};

State LoadState(const SLFQueue* queue) {
    return std::bit_cast<State>(std::atomic_ref(const_cast<uint64_t&>(queue->state)).load());
}

bool ReplaceState(SLFQueue* queue, State from, State to) {
    uint64_t expected = std::bit_cast<uint64_t>(from);
    return std::atomic_ref(queue->state)
        .compare_exchange_strong(expected, std::bit_cast<uint64_t>(to));
}

std::atomic_ref<uint32_t> LinkOf(const SLFQueue* queue, uint64_t index) {
    char* field = static_cast<char*>(queue->base) + queue->linkOffset +
                  static_cast<uint32_t>(index) * queue->stride;
    return std::atomic_ref(*reinterpret_cast<uint32_t*>(field));
}

}  // namespace

size_t LFQueue_Init(LFQueue* queue, uint32_t capacity, uint32_t itemSize, void* area,
                    size_t areaSize) {
    // One element more, because the one at the head never holds an item that is still to be read.
    // For UINT32_MAX the sum would wrap to 0.
    const size_t size = capacity == UINT32_MAX
                            ? 0
                            : LFPool_Init(&queue->pool, capacity + 1, itemSize, area, areaSize);
    if (size != 0) {
        const uint32_t first = LFPool_AllocIndex(&queue->pool);
        LFPoolLink(&queue->pool, first) = LFPOOL_NONE;
        queue->head = queue->tail = first;
    }
    return size;
}

bool LFQueue_Enqueue(LFQueue* queue, const void* item) {
    const uint32_t index = LFPool_AllocIndex(&queue->pool);
    if (index == LFPOOL_NONE) {
        return false;
    }
    // Item and link are complete before the element is linked, since readers can reach it from
    // then on.
    CopyIn(&queue->pool, index, item);
    SetLink(&queue->pool, index, LFPOOL_NONE);
    for (;;) {
        const LFWord tail = LFWord::Load(queue->tail);
        uint64_t& last = LFPoolLink(&queue->pool, tail.index);
        const LFWord link = LFWord::Load(last);
        // With the tail unchanged, the link was read while its element was still in the queue, not
        // after it had been freed and used again.
        if (tail != LFWord::Load(queue->tail)) {
            continue;
        }
        if (link.index != LFPOOL_NONE) {
            // Another thread appended and hasn't moved the tail yet.
            tail.Replace(queue->tail, tail.Next(link.index));
        } else if (link.Replace(last, link.Next(index))) {
            // May fail without harm: then another thread has already moved the tail past this
            // point.
            tail.Replace(queue->tail, tail.Next(index));
            return true;
        }
    }
}

bool LFQueue_Dequeue(LFQueue* queue, void* item) {
    for (;;) {
        const LFWord head = LFWord::Load(queue->head);
        const LFWord tail = LFWord::Load(queue->tail);
        const uint32_t next = LFWord::Load(LFPoolLink(&queue->pool, head.index)).index;
        if (head != LFWord::Load(queue->head)) {
            continue;
        }
        if (head.index != tail.index) {
            // Copied before the head moves, because afterwards other threads may dequeue further,
            // free this element and overwrite it. When the exchange fails the copy is worthless,
            // so `item` may have been written to even if the result is FALSE.
            CopyOut(&queue->pool, next, item);
            if (head.Replace(queue->head, head.Next(next))) {
                // The old head is freed, not the element just read: that one stays as the new head
                // without an item.
                LFPool_FreeIndex(&queue->pool, head.index);
                return true;
            }
        } else if (next == LFPOOL_NONE) {
            return false;
        } else {
            // An item is linked but the tail still points at the head. The tail must go first, or
            // the head would overtake it and free the element it names.
            tail.Replace(queue->tail, tail.Next(next));
        }
    }
}

void LFQueue_Cleanup(LFQueue*) {}

void SLFQueue_Init(SLFQueue* queue, void* base, uint32_t stride, uint32_t linkOffset,
                   uint32_t count) {
    VERIFY(count <= SLFQUEUE_NONE);
    State state = LoadState(queue);
    state.head = state.tail = SLFQUEUE_NONE;
    *queue = {std::bit_cast<uint64_t>(state), base, stride, linkOffset};
}

void SLFQueue_Enqueue(SLFQueue* queue, uint32_t index) {
    // Must precede the exchange: once the element is the tail, another thread may append behind it
    // and set this link, which a later store would erase.
    LinkOf(queue, index).store(SLFQUEUE_NONE);
    State state;
    State changed;
    do {
        state = LoadState(queue);
        changed = state;
        changed.tail = index;
        changed.changes++;
        if (state.head == SLFQUEUE_NONE) {
            changed.head = index;
        }
    } while (!ReplaceState(queue, state, changed));
    // With 3 as the only element, adding 5 turns head and tail from (3, 3) into (3, 5), and then
    // the link of 3 becomes 5. Until then 3 can't be dequeued, so its link is still the queue's to
    // write.
    if (state.tail != SLFQUEUE_NONE) {
        LinkOf(queue, state.tail).store(index);
    }
}

void SLFQueue_EnqueueAtFront(SLFQueue* queue, uint32_t index) {
    State state;
    State changed;
    do {
        state = LoadState(queue);
        // Nobody else sees the element yet, so it can be linked before the exchange, again for
        // each new head. In an empty queue this stores SLFQUEUE_NONE, as the last element needs.
        LinkOf(queue, index).store(state.head);
        changed = state;
        changed.head = index;
        changed.changes++;
        if (state.tail == SLFQUEUE_NONE) {
            changed.tail = index;
        }
    } while (!ReplaceState(queue, state, changed));
}

uint32_t SLFQueue_Dequeue(SLFQueue* queue) {
    for (;;) {
        const State state = LoadState(queue);
        State changed = state;
        if (state.head == SLFQUEUE_NONE) {
            return SLFQUEUE_NONE;
        }
        if (state.head == state.tail) {
            changed.head = changed.tail = SLFQUEUE_NONE;
        } else {
            const uint32_t next = LinkOf(queue, state.head).load();
            if (next == SLFQUEUE_NONE) {
                continue;  // whoever appended behind the head is about to link it
            }
            changed.head = next;
        }
        // The count isn't raised here: without an enqueue the queue only shrinks, so an earlier
        // state can't come back.
        if (ReplaceState(queue, state, changed)) {
            return state.head;
        }
    }
}
