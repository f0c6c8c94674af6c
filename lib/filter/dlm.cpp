// Chunks lie side by side in segments of memory and know their neighbours, so that free ones are
// joined at once. Small free chunks are kept in a list for each size, the others in one tree. The
// newest segment ends with the top, a free chunk that serves what nothing else can.
#include "filter/dlm.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "platform/log.h"

// Manages heaps in memory that the caller provides and in what a callback adds. DLM_malloc and
// DLM_memalign go through Allocate, which takes the best fitting free chunk, else a piece of the
// top, and grows the heap only when both fail. DLM_free checks the chunk against its neighbours,
// joins it with free ones through Release and may shrink the top through Trim. The state of a heap
// stands in the first chunk of its own memory. Nothing here takes a lock, so callers have to keep
// calls for the same space apart.
#define USAGE_ERROR() Panic("PANIC %s:%d - Usage error in dlmalloc", __FILE_NAME__, __LINE__)
#define CORRUPTION() Panic("PANIC %s:%d - Corruption in dlmalloc", __FILE_NAME__, __LINE__)

namespace {

constexpr uint64_t blockAlignment = 16;
// Only the head counts, because a block in use also covers the `previousSize` of the next chunk.
constexpr uint64_t overheadInUse = 8;
constexpr uint64_t smallestChunk = 32;
// Below this there is a list for each multiple of 16, so 64 lists at most, and a single 64-bit
// mask can tell which are filled.
constexpr uint64_t firstLargeSize = 1024;
constexpr uint64_t stateSize = 944;     // of the first chunk, which holds the space
constexpr uint64_t footerSize = 80;     // kept free behind the top, for the record of its segment
constexpr uint64_t granularity = 4096;  // of requests for more memory
constexpr uint64_t trimThreshold = 0x200000;
// Low enough that adding overhead, rounding and an alignment can't wrap around.
constexpr uint64_t largestRequest = uint64_t{1} << 62;
constexpr uint64_t spaceMagic = 0x5350414345444C4D;

// Sizes are multiples of 16, which leaves the low bits of `head` free for these.
constexpr uint64_t previousInUse = 1;
constexpr uint64_t inUse = 2;
constexpr uint64_t flags = 7;
constexpr uint64_t fencepost = 8 | inUse | previousInUse;  // ends a segment that isn't the newest

// A block in use begins at `links` and ends behind the next chunk's `previousSize`.
struct Chunk {
    uint64_t previousSize;  // only while the chunk before is free
    uint64_t head;          // the size and the flags
    // Only while it is free: the next and previous of its list, or the smaller and larger ones in
    // the tree.
    Chunk* links[2];

    uint64_t size() const {
        return head & ~flags;
    }
    Chunk* At(uint64_t offset) {
        return reinterpret_cast<Chunk*>(reinterpret_cast<char*>(this) + offset);
    }
    void* block() {
        return links;
    }
};
static_assert(sizeof(Chunk) == smallestChunk);

Chunk* ChunkOf(const void* block) {
    return reinterpret_cast<Chunk*>(const_cast<char*>(static_cast<const char*>(block)) -
                                    offsetof(Chunk, links));
}

// Rounds up to a multiple of 16: memory at 0x1008 has its first chunk at 0x1010. The bytes skipped
// stay unused.
Chunk* FirstChunk(char* memory) {
    return reinterpret_cast<Chunk*>(memory + -reinterpret_cast<uintptr_t>(memory) % blockAlignment);
}

struct Segment {
    char* base;
    uint64_t size;
    Segment* older;     // whose record stands at its own end
    uint64_t external;  // provided by the caller: never made longer or given back

    char* end() const {
        return base + size;
    }
};
constexpr uint64_t recordSize = sizeof(Segment) + blockAlignment;
static_assert(recordSize + smallestChunk == footerSize);

// Free chunks by size, and by address where sizes are equal. Of a node and those below it, the node
// has the highest priority, which is as good as random: so the tree stays flat.
class ChunkTree {
public:
    // Goes down past the nodes of higher priority and puts the chunk there. The subtree that stood
    // in that place is split between the two sides of the chunk.
    void Insert(Chunk* chunk) {
        Chunk** link = &mRoot;
        while (*link != nullptr && Priority(*link) > Priority(chunk)) {
            link = &(*link)->links[Before(*link, chunk)];
        }
        Chunk* rest = std::exchange(*link, chunk);
        Chunk** ends[] = {&chunk->links[0], &chunk->links[1]};
        // `ends` are the open links of the smaller and the larger part. Each node is hung on one
        // of them together with one side, and the walk goes on in its other side, which may still
        // hold nodes for both parts.
        while (rest != nullptr) {
            const bool smaller = Before(rest, chunk);
            *ends[!smaller] = rest;
            ends[!smaller] = &rest->links[smaller];
            rest = rest->links[smaller];
        }
        *ends[0] = nullptr;
        *ends[1] = nullptr;
    }

    // Finds the chunk by its size and address, so its head must not change before it is removed.
    void Remove(Chunk* chunk) {
        Chunk** link = &mRoot;
        while (*link != chunk) {
            if (*link == nullptr) {
                CORRUPTION();
            }
            link = &(*link)->links[Before(*link, chunk)];
        }
        Chunk* smaller = chunk->links[0];
        Chunk* larger = chunk->links[1];
        // Joins the two subtrees: the root of higher priority moves up, and its inner side is then
        // compared with the other subtree.
        while (smaller != nullptr && larger != nullptr) {
            if (Priority(smaller) > Priority(larger)) {
                *link = smaller;
                link = &smaller->links[1];
                smaller = *link;
            } else {
                *link = larger;
                link = &larger->links[0];
                larger = *link;
            }
        }
        *link = smaller != nullptr ? smaller : larger;
    }

    // A node that fits is noted and the search goes on among smaller ones, else among larger ones.
    // With 1040, 2048 and 4096 in the tree, 1504 gives 2048. Of equal sizes the lowest address
    // wins.
    Chunk* SmallestOf(uint64_t size) const {
        Chunk* best = nullptr;
        for (Chunk* chunk = mRoot; chunk != nullptr;) {
            const bool fits = chunk->size() >= size;
            best = fits ? chunk : best;
            chunk = chunk->links[!fits];
        }
        return best;
    }

    uint64_t LargestSize() const {
        uint64_t size = 0;
        for (const Chunk* chunk = mRoot; chunk != nullptr; chunk = chunk->links[1]) {
            size = chunk->size();
        }
        return size;
    }

private:
    static bool Before(const Chunk* a, const Chunk* b) {
        return a->size() != b->size() ? a->size() < b->size() : a < b;
    }
    // Depends only on the address, so it takes no room in the chunk and stays the same while the
    // chunk is in the tree.
    static uint64_t Priority(const Chunk* chunk) {
        constexpr uint64_t factor = 0x9E3779B97F4A7C15;
        const uint64_t mixed = reinterpret_cast<uintptr_t>(chunk) * factor;
        return (mixed ^ mixed >> 32) * factor;
    }

    Chunk* mRoot;
};

}  // namespace

// Free memory is in the lists, the tree and the top. Two free chunks are never neighbours, nor are
// a free chunk and the top, because Release joins them. Changes have to keep this: Insert and
// SetTop set `previousInUse` without looking.
struct DLMSpace {
    uint64_t magic;
    Segment newest;
    Chunk* top;
    uint64_t trimCheck;  // the size of the top from which a free tries to give memory back
    uint64_t footprint;
    uint64_t maxFootprint;
    uint64_t freeBytes;  // these two without the top
    uint64_t freeChunks;
    DLMMoreCoreFunc moreCore;
    void* context;
    // Whether memory from `moreCore` may be joined with a segment that it touches.
    bool contiguous;
    ChunkTree large;
    uint64_t smallSizes;  // bit n: the list of chunks of 16 * n bytes isn't empty
    Chunk* small[firstLargeSize / blockAlignment];

    // The top reaches to the footer. It is always preceded by a chunk in use.
    void SetTop(Chunk* chunk) {
        const auto room = static_cast<uint64_t>(newest.end() - reinterpret_cast<char*>(chunk));
        // With 1000 bytes of room the top gets 912, which is 920 rounded down. Where only the
        // footer fits, its size is 0.
        const uint64_t size = room > footerSize ? (room - footerSize) & -blockAlignment : 0;
        chunk->head = size | previousInUse;
        top = chunk;
    }

    // Notes in the next chunk, too, that this one is free: from `previousSize` there, Release
    // finds the way back to its start.
    void Insert(Chunk* chunk, uint64_t size) {
        chunk->head = size | previousInUse;
        Chunk* next = chunk->At(size);
        next->previousSize = size;
        next->head &= ~previousInUse;
        freeBytes += size;
        freeChunks++;
        if (size >= firstLargeSize) {
            large.Insert(chunk);
            return;
        }
        Chunk*& first = small[size / blockAlignment];
        chunk->links[0] = first;
        chunk->links[1] = nullptr;
        if (first != nullptr) {
            first->links[1] = chunk;
        }
        first = chunk;
        smallSizes |= uint64_t{1} << size / blockAlignment;
    }

    // Leaves the head and the next chunk's flags as they are, for the caller to set.
    void Remove(Chunk* chunk) {
        const uint64_t size = chunk->size();
        freeBytes -= size;
        freeChunks--;
        if (size >= firstLargeSize) {
            large.Remove(chunk);
            return;
        }
        Chunk*& first = small[size / blockAlignment];
        const auto [next, previous] = chunk->links;
        Chunk*& before = previous != nullptr ? previous->links[0] : first;
        // Both neighbours in the list have to point back at the chunk before anything is written
        // through its links.
        if (before != chunk || (next != nullptr && next->links[1] != chunk)) {
            CORRUPTION();
        }
        before = next;
        if (next != nullptr) {
            next->links[1] = previous;
        }
        if (first == nullptr) {
            smallSizes &= ~(uint64_t{1} << size / blockAlignment);
        }
    }

    // The shift clears the bits of lists that are too small, and the lowest one left is the best.
    // With chunks of 48 and 96 bytes, bits 3 and 6 are set; for 64 bytes bit 6 remains. The tree
    // is asked when no list fits.
    Chunk* BestFit(uint64_t size) const {
        const uint64_t index = size / blockAlignment;
        const uint64_t fitting = size < firstLargeSize ? smallSizes >> index << index : 0;
        return fitting != 0 ? small[std::countr_zero(fitting)] : large.SmallestOf(size);
    }

    // Makes two of a chunk in use; the second one.
    static Chunk* Cut(Chunk* chunk, uint64_t size) {
        // The rest is marked as in use, so that it can go to Release like a block given back.
        Chunk* rest = chunk->At(size);
        rest->head = (chunk->size() - size) | inUse | previousInUse;
        chunk->head = size | (chunk->head & flags);
        return rest;
    }

    // A chunk that is free now; TRUE when it became a part of the top.
    bool Release(Chunk* chunk) {
        uint64_t size = chunk->size();
        Chunk* next = chunk->At(size);
        chunk->head &= ~inUse;  // for a second free to be noticed
        // Only with this bit clear is `previousSize` valid; otherwise those bytes belong to the
        // block before.
        if ((chunk->head & previousInUse) == 0) {
            chunk = chunk->At(-chunk->previousSize);
            size += chunk->size();
            Remove(chunk);
        }
        // Has to come before the test of `inUse`: the top lacks that bit, too, but is in no list,
        // so Remove couldn't take it out.
        if (next == top) {
            SetTop(chunk);
            return true;
        }
        if ((next->head & inUse) == 0) {
            size += next->size();
            Remove(next);
        }
        Insert(chunk, size);
        return false;
    }

    // The top is never used up.
    Chunk* Take(uint64_t size) {
        Chunk* chunk = BestFit(size);
        if (chunk == nullptr) {
            // An equal size isn't enough, since nothing would be left: a top of 64 bytes serves 48
            // but not 64.
            if (size >= top->size()) {
                return nullptr;
            }
            chunk = top;
            SetTop(chunk->At(size));
            chunk->head = size | inUse | previousInUse;
            return chunk;
        }
        Remove(chunk);
        chunk->head |= inUse;
        chunk->At(chunk->size())->head |= previousInUse;
        // A rest of 16 bytes is too small for a chunk and stays with the block: 64 bytes taken
        // from a chunk of 80 keep all 80.
        if (chunk->size() - size >= smallestChunk) {
            Release(Cut(chunk, size));
        }
        return chunk;
    }

    // Grows once at most; if the new memory doesn't serve the request either, the answer is NULL.
    Chunk* Allocate(uint64_t size, uint64_t tag1, void* tag2) {
        Chunk* chunk = Take(size);
        return chunk == nullptr && Grow(size, tag1, tag2) ? Take(size) : chunk;
    }

    bool Grow(uint64_t size, uint64_t tag1, void* tag2);
    bool Trim(uint64_t pad);
    void AddMemory(char* memory, uint64_t size);
    void AddSegment(char* memory, uint64_t size, bool external);

    void CountMemory(uint64_t size) {
        footprint += size;
        maxFootprint = std::max(maxFootprint, footprint);
    }

    const Segment* SegmentOf(const void* chunk) const {
        const Segment* segment = &newest;
        while (segment != nullptr && (chunk < segment->base || chunk >= segment->end())) {
            segment = segment->older;
        }
        return segment;
    }
};
// The space is a block like others, and may use its chunk except for the overhead.
static_assert(sizeof(DLMSpace) <= stateSize - overheadInUse);

namespace {

// Whether a chunk in use and its neighbours agree about it.
bool IsSound(Chunk* chunk, const Segment* segment) {
    const auto before = static_cast<uint64_t>(reinterpret_cast<char*>(chunk) - segment->base);
    const uint64_t size = chunk->size();
    const uint64_t room = segment->size - before;
    // `room` is tested before the subtraction so that this can't wrap. The 32 bytes left behind
    // the chunk make sure that the next head lies within the segment.
    if (size % blockAlignment != 0 || size < smallestChunk || room < smallestChunk ||
        size > room - smallestChunk || (chunk->At(size)->head & previousInUse) == 0) {
        return false;
    }
    if ((chunk->head & previousInUse) != 0) {
        return true;
    }
    // The chunk before has to lie in the same segment, and its head has to show the same size and
    // the flags of a free chunk.
    const uint64_t previousSize = chunk->previousSize;
    return previousSize % blockAlignment == 0 && previousSize <= before &&
           chunk->At(-previousSize)->head == (previousSize | previousInUse);
}

void CheckSpace(const DLMSpace* space) {
    if (space->magic != spaceMagic) {
        USAGE_ERROR();
    }
}

// To the next multiple above, never the size itself.
uint64_t CoreSize(uint64_t size) {
    // 4095 gives 4096, but 4096 gives 8192.
    return (size + granularity) & -granularity;
}

}  // namespace

// Memory that goes on where the newest segment ends only has to hold what the top lacks.
bool DLMSpace::Grow(uint64_t size, uint64_t tag1, void* tag2) {
    if (moreCore == nullptr) {
        return false;
    }
    // The footer has to fit behind the top, and the top must be larger than the request, hence the
    // 1.
    const uint64_t whole = size + footerSize + 1;
    if (contiguous && !newest.external) {
        uint64_t obtained = 0;
        // Take has just failed, so the top isn't larger than `size` and the difference is
        // positive. For 4992 bytes and a top of 1008, 4065 are lacking and 4096 are asked for.
        const uintptr_t start = moreCore(
            context, static_cast<int64_t>(CoreSize(whole - top->size())), tag1, tag2, &obtained);
        if (start == DLM_REFUSED) {
            return false;
        }
        // Memory elsewhere is enough only if it holds the whole request. It is added in either
        // case, and the next attempt then asks for everything.
        const bool enough = start == reinterpret_cast<uintptr_t>(newest.end()) || obtained >= whole;
        AddMemory(reinterpret_cast<char*>(start), obtained);
        if (enough) {
            return true;
        }
    }
    const uintptr_t start =
        moreCore(context, static_cast<int64_t>(CoreSize(whole)), tag1, tag2, nullptr);
    // A request of 0 is taken to answer with the present end, so the length is what was really
    // obtained.
    const uintptr_t end =
        start == DLM_REFUSED ? DLM_REFUSED : moreCore(context, 0, tag1, tag2, nullptr);
    if (end == DLM_REFUSED || start >= end || end - start < whole) {
        return false;
    }
    AddMemory(reinterpret_cast<char*>(start), end - start);
    return true;
}

void DLMSpace::AddMemory(char* memory, uint64_t size) {
    // The segment gets longer, and SetTop moves the top's end along with the footer.
    if (contiguous && !newest.external && memory == newest.end()) {
        CountMemory(size);
        newest.size += size;
        SetTop(top);
        trimCheck = trimThreshold;
        return;
    }
    // Memory right before a segment becomes a chunk that reaches to the segment's first one. It is
    // made to look in use and then released, which joins it with a free chunk behind it.
    for (Segment* segment = &newest; contiguous && segment != nullptr; segment = segment->older) {
        if (segment->external == 0 && segment->base == memory + size) {
            CountMemory(size);
            Chunk* chunk = FirstChunk(memory);
            chunk->head = static_cast<uint64_t>(reinterpret_cast<char*>(FirstChunk(segment->base)) -
                                                reinterpret_cast<char*>(chunk)) |
                          inUse | previousInUse;
            segment->base = memory;
            segment->size += size;
            Release(chunk);
            return;
        }
    }
    AddSegment(memory, size, false);
}

// What is left of the top becomes a free chunk, and the footer behind it gets the record.
void DLMSpace::AddSegment(char* memory, uint64_t size, bool external) {
    CountMemory(size);
    // A top below 32 bytes can't become a chunk; the record then begins where the top did.
    const uint64_t rest = top->size() >= smallestChunk ? top->size() : 0;
    Chunk* record = top->At(rest);
    record->head = recordSize | inUse | previousInUse;
    record->At(recordSize)->head = fencepost;
    // Copied before `newest` is overwritten below.
    Segment* older = new (record->block()) Segment(newest);
    // Only after the record has its head, in which Insert clears `previousInUse`.
    if (rest != 0) {
        Insert(top, rest);
    }
    newest = {memory, size, older, external};
    SetTop(FirstChunk(memory));
    trimCheck = trimThreshold;
}

// Gives back whole granules from the end of the top, beyond `pad` and the size of a footer. A top
// of 10000 bytes with a `pad` of 0 gives 8192, which is 9919 rounded down.
bool DLMSpace::Trim(uint64_t pad) {
    if (moreCore == nullptr || newest.external || pad >= top->size() ||
        top->size() - pad <= footerSize) {
        return false;
    }
    const uint64_t spare = (top->size() - pad - footerSize - 1) & -granularity;
    const auto end = reinterpret_cast<uintptr_t>(newest.end());
    // If the memory no longer ends where the newest segment does, what would be given back isn't
    // the top's.
    if (spare == 0 || moreCore(context, 0, 0, nullptr, nullptr) != end) {
        return false;
    }
    const uintptr_t newEnd = moreCore(context, -static_cast<int64_t>(spare), 0, nullptr, nullptr);
    if (newEnd >= end) {
        return false;
    }
    newest.size -= end - newEnd;
    footprint -= end - newEnd;
    SetTop(top);
    trimCheck = trimThreshold;
    return true;
}

// The memory given here counts as external, so the first growth adds a segment even if the new
// memory lies right behind.
DLMSpace* DLM_InitHeap(void* memory, uint64_t capacity, void* context, DLMMoreCoreFunc moreCore,
                       bool contiguous) {
    DLMSpace* space = create_mspace_with_base(memory, capacity);
    if (space != nullptr) {
        space->context = context;
        space->moreCore = moreCore;
        space->contiguous = contiguous;
    }
    return space;
}

DLMSpace* create_mspace_with_base(void* memory, uint64_t capacity) {
    // Needs more than 1024 bytes: 944 for the state and 80 for the footer.
    if (capacity <= stateSize + footerSize || capacity > largestRequest) {
        return nullptr;
    }
    auto* base = static_cast<char*>(memory);
    Chunk* first = FirstChunk(base);
    first->head = stateSize | inUse | previousInUse;
    // Members not named here become zero: the lists and the tree are empty, and without a callback
    // Grow fails.
    auto* space = new (first->block()) DLMSpace{
        .magic = spaceMagic,
        .newest = {base, capacity, nullptr, true},
        .trimCheck = trimThreshold,
    };
    space->CountMemory(capacity);
    space->SetTop(first->At(stateSize));
    return space;
}

DLMSpace* create_mspace(uint64_t, int) {
    return nullptr;
}

uint64_t destroy_mspace(DLMSpace*) {
    return 0;
}

// The new memory holds the top from now on, and the old top becomes an ordinary free chunk. As
// external memory it isn't given back by Trim.
void DLM_AddSegment(DLMSpace* space, void* memory, uint64_t size) {
    CheckSpace(space);
    if (size >= footerSize + blockAlignment) {  // else it couldn't even hold its own record
        space->AddSegment(static_cast<char*>(memory), size, true);
    }
}

void* DLM_malloc(DLMSpace* space, uint64_t size, uint64_t tag1, void* tag2) {
    CheckSpace(space);
    Chunk* chunk =
        size > largestRequest ? nullptr : space->Allocate(DLM_Request2Size(size), tag1, tag2);
    return chunk == nullptr ? nullptr : chunk->block();
}

// Takes a chunk that is sure to contain an aligned block, then releases what lies in front of that
// block and behind it.
void* DLM_memalign(DLMSpace* space, uint64_t alignment, uint64_t size, uint64_t tag1, void* tag2) {
    if (alignment <= blockAlignment) {
        return DLM_malloc(space, size, tag1, tag2);
    }
    CheckSpace(space);
    if (alignment > largestRequest || size > largestRequest) {
        return nullptr;
    }
    // The mask below needs a power of two: 48 becomes 64.
    alignment = std::bit_ceil(alignment);
    const uint64_t needed = DLM_Request2Size(size);
    // A gap that is too small for a chunk grows by the alignment.
    Chunk* chunk = space->Allocate(needed + alignment + blockAlignment, tag1, tag2);
    if (chunk == nullptr) {
        return nullptr;
    }
    // The distance to the next aligned address. For an alignment of 64 and a block at 0x1030 it is
    // 16, which becomes 80, so the aligned block is at 0x1080. The largest gap is thus the
    // alignment plus 16, as allowed for above.
    uint64_t gap = -reinterpret_cast<uintptr_t>(chunk->block()) & (alignment - 1);
    if (gap == blockAlignment) {
        gap += alignment;
    }
    if (gap != 0) {
        Chunk* aligned = DLMSpace::Cut(chunk, gap);
        space->Release(chunk);
        chunk = aligned;
    }
    if (chunk->size() - needed >= smallestChunk) {
        space->Release(DLMSpace::Cut(chunk, needed));
    }
    return chunk->block();
}

void DLM_free(DLMSpace* space, void* block, bool mayTrim) {
    if (block == nullptr) {
        return;
    }
    CheckSpace(space);
    Chunk* chunk = ChunkOf(block);
    const Segment* segment = space->SegmentOf(chunk);
    // The head is read only once the address is known to lie in a segment and to be aligned.
    // Without `inUse` the block isn't one that can be freed.
    if (segment == nullptr || reinterpret_cast<uintptr_t>(chunk) % blockAlignment != 0 ||
        (chunk->head & inUse) == 0) {
        USAGE_ERROR();
    }
    if (!IsSound(chunk, segment)) {
        CORRUPTION();
    }
    // Trim is tried only when this free has made the top larger and it exceeds `trimCheck`, at
    // first 2 MiB.
    if (space->Release(chunk) && mayTrim && space->top->size() > space->trimCheck &&
        !space->Trim(0)) {
        space->trimCheck = UINT64_MAX;  // until the top is another one
    }
}

int mspace_trim(DLMSpace* space, uint64_t pad) {
    CheckSpace(space);
    return space->Trim(pad) ? 1 : 0;
}

// The newest segment ends at the top, which is reported as a free chunk, and older ones at their
// fencepost. The state and the segments' records are left out.
void DLM_ForEachChunk(DLMSpace* space, bool inUseOnly, DLMChunkFunc function, void* data) {
    CheckSpace(space);
    for (Segment* segment = &space->newest; segment != nullptr; segment = segment->older) {
        // The size is read after the callback to find the next chunk, so the callback must not
        // allocate or free in this space.
        for (Chunk* chunk = FirstChunk(segment->base); chunk->head != fencepost;
             chunk = chunk->At(chunk->size())) {
            const bool used = (chunk->head & inUse) != 0;
            const bool own = chunk->block() == space || chunk->block() == segment;
            if (!own && (used || !inUseOnly)) {
                function(space->context, used, chunk->block(), chunk->size(), data);
            }
            if (chunk == space->top) {
                break;
            }
        }
    }
}

DLMInfo mspace_mallinfo(DLMSpace* space) {
    CheckSpace(space);
    // Becomes the footprint without the bytes that no chunk covers: those skipped at the start of
    // segments and those behind the records of older ones.
    uint64_t arena = space->footprint;
    for (Segment* segment = &space->newest; segment != nullptr; segment = segment->older) {
        arena -= static_cast<uint64_t>(reinterpret_cast<char*>(FirstChunk(segment->base)) -
                                       segment->base);
        if (segment != &space->newest) {
            Chunk* record = ChunkOf(segment);
            arena -= static_cast<uint64_t>(segment->end() -
                                           reinterpret_cast<char*>(record->At(recordSize)));
        }
    }
    const uint64_t top = space->top->size();
    const uint64_t free = DLM_Avail(space);
    // The highest bit belongs to the largest small chunk: bits 2 and 5 give a width of 6, and 5 *
    // 16 makes 80 bytes. The top counts for one byte less below, as Take never uses it up.
    const auto largestSmall = static_cast<uint64_t>(std::bit_width(space->smallSizes));
    return {
        .arena = arena,
        .freeChunks = space->freeChunks + 1,
        .outsideChunks = space->footprint - arena,
        .maxFootprint = space->maxFootprint,
        .used = space->footprint - free,
        .free = free,
        .top = top,
        .largestFree = std::max({top == 0 ? 0 : top - 1, space->large.LargestSize(),
                                 largestSmall == 0 ? 0 : (largestSmall - 1) * blockAlignment}),
    };
}

// Outputs that the caller doesn't need may be NULL.
void DLM_Mallinfo(DLMSpace* space, uint64_t* used, uint64_t* free, uint64_t* releasable,
                  uint64_t* largestFree) {
    const DLMInfo info = mspace_mallinfo(space);
    const std::pair<uint64_t*, uint64_t> answers[] = {
        {used, info.used},
        {free, info.free},
        {releasable, DLM_GetReleasable(space)},
        {largestFree, info.largestFree},
    };
    for (const auto& [output, value] : answers) {
        if (output != nullptr) {
            *output = value;
        }
    }
}

uint64_t DLM_Avail(DLMSpace* space) {
    return space->freeBytes + space->top->size() + footerSize;
}

uint64_t DLM_FastAvail(DLMSpace* space) {
    return space->top->size();
}

uint64_t DLM_GetReleasable(DLMSpace* space) {
    // The first segment is the caller's memory, so while it is the only one nothing can be given
    // back.
    return space->newest.older != nullptr ? space->top->size() : 0;
}

uint64_t DLM_GetOverhead(DLMSpace* space) {
    uint64_t overhead = stateSize;
    const Segment* segment = &space->newest;
    while (segment->older != nullptr) {
        segment = segment->older;
        // `segment` is the address of the record within its own segment, so this counts everything
        // from the record's chunk to the segment's end.
        overhead += static_cast<uint64_t>(segment->end() - reinterpret_cast<const char*>(segment)) +
                    offsetof(Chunk, links);
    }
    return overhead + static_cast<uint64_t>(reinterpret_cast<char*>(FirstChunk(segment->base)) -
                                            segment->base);
}

uint64_t DLM_GetStateSize(void) {
    return stateSize;
}

uint64_t DLM_GetSegmentSize(void) {
    return footerSize;
}

uint64_t DLM_Request2Size(uint64_t size) {
    // Adds the overhead and rounds up to 16: 24 bytes fit into 32, 25 need 48, and 0 still takes
    // 32.
    return std::max(smallestChunk, (size + overheadInUse + blockAlignment - 1) & -blockAlignment);
}

uint64_t DLM_Request2SizeAligned(uint64_t size, uint64_t alignment) {
    return DLM_Request2Size(size) + (alignment > blockAlignment ? alignment + 24 : 0);
}

uint64_t DLM_malloc_size(const void* block) {
    // Gives the size of the chunk, overhead included, and 0 for NULL or a block that is free.
    return block != nullptr && (ChunkOf(block)->head & inUse) != 0 ? ChunkOf(block)->size() : 0;
}

uint64_t DLM_malloc_usable_size(const void* block) {
    const uint64_t size = DLM_malloc_size(block);
    // May be more than was asked for: 100 bytes in a chunk of 112 can use 104.
    return size == 0 ? 0 : size - overheadInUse;
}
