/*
 * Tests heaps at three levels: the chunk allocator that divides memory, the heap that adds limits
 * and pages to it, and the heap services that charge filters for what they take. `RandomUse`
 * drives both the allocator and the heap with a reproducible mix of requests and notices blocks
 * that overlap. `PagesKernel` and `ScatteredMemory` stand below them and supply memory, the first
 * by counting pages, the second by giving pieces in awkward places. Many expected values are
 * exact, so a change of chunk layout or bookkeeping size shows up here.
 */
#include "filter/heap.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "filter/dlm.h"
#include "filter/filtLibInt.h"
#include "platform/kernelCalls.h"
#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "system/mlbStatus.h"

namespace {

// Random use of an allocator: every block is filled with a pattern of its own, up to its last
// usable byte, and must still hold it when it is freed.
class RandomUse {
public:
    using Allocate = std::function<void*(uint64_t size, uint64_t alignment)>;
    using Free = std::function<void(void* block)>;

    RandomUse(uint32_t seed, Allocate allocate, Free free)
        : mRandom(seed), mAllocate(std::move(allocate)), mFree(std::move(free)) {}

    // Phases of 512 steps alternate between growing and shrinking. In steps 0 to 511 a block is
    // added with a chance of 11 in 16, in steps 512 to 1023 with 5 in 16, so the allocator sees
    // both a filling and an emptying heap.
    void Run(int numSteps, uint64_t largest) {
        for (int i = 0; i < numSteps; i++) {
            if (mRandom() % 16 < (i / 512 % 2 == 0 ? 11 : 5)) {
                // About one size in eight may reach `largest`, the others stay within 300 bytes.
                // The 1 keeps sizes above zero, which `Remove` relies on when it reads the first
                // byte and compares `size - 1` others.
                Add(1 + mRandom() % (mRandom() % 8 == 0 ? largest : 300));
            } else if (!blocks.empty()) {
                Remove(
                    std::next(blocks.begin(), static_cast<ptrdiff_t>(mRandom() % blocks.size())));
            }
        }
    }
    void Clear() {
        while (!blocks.empty()) {
            Remove(blocks.begin());
        }
    }

    std::map<void*, uint64_t> blocks;  // with their usable sizes
    // Looks beside the block, where other threads may be at work. Without it, what was asked for is
    // used.
    uint64_t (*usableSize)(const void* block) = nullptr;

private:
    void Add(uint64_t size) {
        // A quarter of the requests want an alignment, a power of two from 8 to 4096 (8 << 9).
        // Zero leaves it to the allocator.
        const uint64_t alignment = mRandom() % 4 == 0 ? uint64_t{8} << mRandom() % 10 : 0;
        void* block = mAllocate(size, alignment);
        // Running out of memory is an allowed answer here, so the step is just skipped. Tests that
        // expect no refusal look at the log.
        if (block == nullptr) {
            return;
        }
        // Blocks are aligned to 16 bytes even when less or nothing was asked for.
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max<uint64_t>(alignment, 16), 0U);
        const uint64_t usable = usableSize != nullptr ? usableSize(block) : size;
        EXPECT_GE(usable, size);
        memset(block, Pattern(block), usable);
        // Insertion fails if the address is already in the map, which means that a block still in
        // use was handed out again.
        EXPECT_TRUE(blocks.emplace(block, usable).second);
    }
    void Remove(std::map<void*, uint64_t>::iterator entry) {
        // A copy, since `entry` is no longer valid after the erase below.
        const auto [block, size] = *entry;
        const auto* bytes = static_cast<const uint8_t*>(block);
        EXPECT_EQ(bytes[0], Pattern(block));
        // Comparing the block with itself shifted by one byte shows that all bytes equal the first
        // one, without a second buffer. For a block of one byte nothing is compared.
        EXPECT_EQ(memcmp(bytes, bytes + 1, size - 1), 0);
        blocks.erase(entry);
        mFree(block);
    }
    static uint8_t Pattern(const void* block) {
        // Blocks start at multiples of 16, so dividing by 16 loses nothing. Neighbouring addresses
        // differ by 31 modulo 256, and a pattern comes back only after 256 * 16 = 4096 bytes, so
        // an overlap of near blocks is noticed.
        return static_cast<uint8_t>(reinterpret_cast<uintptr_t>(block) / 16 * 31);
    }

    std::mt19937 mRandom;
    Allocate mAllocate;
    Free mFree;
};

TEST(Heap, SeveralThreadsNeverGetTheSameMemory) {
    const LogCapture log;
    Heap* heap = Heap_Create("shared", 0, 24 << 20, nullptr, nullptr);
    const uint64_t whole = Heap_Avail(heap);
    std::vector<std::thread> threads;
    for (uint32_t seed = 1; seed <= 4; seed++) {
        threads.emplace_back([=] {
            // Each thread has its own `RandomUse` with its own seed; just the heap is shared.
            // `usableSize` stays unset for the reason given at its declaration.
            RandomUse use(
                seed,
                [=](uint64_t size, uint64_t alignment) {
                    return Heap_AlignWithRA(heap, size, alignment, 0);
                },
                [=](void* block) { Heap_Free(heap, block); });
            use.Run(20000, 1 << 17);
            use.Clear();
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_TRUE(Heap_IsEmpty(heap));
    EXPECT_EQ(Heap_Avail(heap), whole - DLM_GetSegmentSize());  // of the one piece that was added
    EXPECT_EQ(Heap_Destroy(heap), MLB_OK);
    // A refused request would have been logged, so an empty log also shows that 24 MiB were enough
    // for all four threads.
    EXPECT_EQ(log.text(), "");
}

TEST(Heap, TakesNoMoreThanItsCreatorAllowed) {
    LogCapture log;
    EXPECT_EQ(Heap_Create("h", 10, 5, nullptr, nullptr), nullptr);
    EXPECT_EQ(Heap_Create("h", 0, HEAP_MAX_SIZE + 1, nullptr, nullptr), nullptr);
    // The bound in the message is HEAP_MAX_SIZE + 1, the very value that was refused, so a maximum
    // must be at most HEAP_MAX_SIZE.
    EXPECT_EQ(log.text(),
              "initial 10 > maximum 5\n"
              "Heap size must be less than 2143289344 (name=h init=0 max=2143289344)\n");
    log.clear();

    // What exists from the start can be used even if nothing more is allowed.
    Heap* heap =
        Heap_Create("a name that is much longer than a heap keeps", 0, 0, nullptr, nullptr);
    EXPECT_NE(Heap_AlignWithRA(heap, 6000, 0, 0), nullptr);
    // A new heap with nothing to grow into has 8192 - 192 - 944 = 7056 bytes. The first block
    // takes a chunk of 6016, and the 1040 that remain can't hold another 6000.
    EXPECT_EQ(Heap_AlignWithRA(heap, 6000, 0, 0x1234), nullptr);
    // The name is cut to 31 characters. The caller's address, passed as the last argument, is
    // printed in hexadecimal so that a failure can be traced to its place.
    EXPECT_EQ(log.text(),
              "Heap a name that is much longer than already at its maximum size. Cannot expand.\n"
              "Heap_Align(a name that is much longer than, 6000/6000 bytes, 8 align) failed. "
              "caller: 1234\n");
    log.clear();
    // One block is still in use. That is reported with the heap's name but doesn't prevent the
    // destruction.
    Heap_Destroy(heap);
    EXPECT_TRUE(log.has("Non-empty heap (a name that is much longer than) being destroyed"));

    // A request that fails costs nothing: the heap can still be filled to the last page.
    heap = Heap_Create("full", 0, 1 << 20, nullptr, nullptr);
    EXPECT_EQ(Heap_Avail(heap), (1 << 20) + 8192 - 192 - DLM_GetStateSize());
    // Four ways to fail: no size at all, a size and an alignment that would overflow when rounded
    // up, and a size that is valid but larger than the whole heap. If one of them used up memory
    // or expanded the heap, the count of blocks below would be too low.
    EXPECT_EQ(Heap_AlignWithRA(heap, 0, 0, 0), nullptr);
    EXPECT_EQ(Heap_AlignWithRA(heap, UINT64_MAX, 0, 0), nullptr);
    EXPECT_EQ(Heap_AlignWithRA(heap, 64, UINT64_MAX, 0), nullptr);
    EXPECT_EQ(Heap_AlignWithRA(heap, 2 << 20, 0, 0), nullptr);
    std::vector<void*> blocks;
    while (void* block = Heap_AlignWithRA(heap, 100000, 0, 0)) {
        blocks.push_back(block);
    }
    // A block of 100000 bytes takes 100016 with its header and rounding. 1048576 / 100016 gives 10
    // blocks, and what is left over can't hold an eleventh.
    EXPECT_EQ(blocks.size(), (1 << 20) / 100016);
    for (void* block : blocks) {
        Heap_Free(heap, block);
    }
    EXPECT_TRUE(Heap_IsEmpty(heap));
    EXPECT_EQ(Heap_Destroy(heap), MLB_OK);
}

TEST(Heap, OfADeterminedSizeHoldsWhatItWasDeterminedFor) {
    const std::vector<HeapRequest> cases[] = {
        {},
        {{1, 0, 10000}},
        {{4096, 4096, 300}},
        {{1 << 20, 0, 1}, {100, 64, 5000}},
        {{65536, 512, 16}, {24, 0, 3}, {5000, 0, 200}},
    };
    for (const std::vector<HeapRequest>& requests : cases) {
        uint32_t size = 0;
        ASSERT_EQ(
            Heap_DetermineMaxSize(requests.data(), static_cast<uint32_t>(requests.size()), &size),
            MLB_OK);
        // Initial and maximum size are the same, so the heap can't grow and the determined size
        // alone must do, including the heap's own bookkeeping.
        Heap* heap = Heap_Create("h", size, size, nullptr, nullptr);
        std::vector<void*> blocks;
        // The second round asks for the same again after everything was freed. It succeeds only if
        // the freed chunks are joined again, as otherwise a large request could find nothing but
        // small pieces.
        for (int round = 0; round < 2; round++) {
            for (const HeapRequest& request : requests) {
                for (uint64_t i = 0; i < request.count; i++) {
                    blocks.push_back(Heap_AlignWithRA(heap, request.size, request.alignment, 0));
                    ASSERT_NE(blocks.back(), nullptr) << request.size << " number " << i;
                }
            }
            for (void* block : blocks) {
                Heap_Free(heap, block);
            }
            blocks.clear();
        }
        EXPECT_EQ(Heap_Destroy(heap), MLB_OK);
    }
    uint32_t size;
    // The three fail in different ways. One size is over the limit by itself, which is a bad
    // parameter. 2048 blocks of 1 MiB add up to 2 GiB, more than a heap may have. 16 * 2^60 is
    // 2^64, which wraps to 0 in 64 bits and would look small if the product weren't checked.
    const HeapRequest tooLarge[] = {
        {HEAP_MAX_SIZE + 1U, 0, 1}, {1 << 20, 0, 2048}, {16, 0, 1ULL << 60}};
    EXPECT_EQ(Heap_DetermineMaxSize(&tooLarge[0], 1, &size), MLB_BAD_PARAM);
    EXPECT_EQ(Heap_DetermineMaxSize(&tooLarge[1], 1, &size), MLB_LIMIT_EXCEEDED);
    EXPECT_EQ(Heap_DetermineMaxSize(&tooLarge[2], 1, &size), MLB_LIMIT_EXCEEDED);
}

// The hypervisor kernel's ranges of pages.
class PagesKernel {
public:
    PagesKernel() {
        current = this;
    }

    uint64_t committed = 0;
    uint64_t reserved = 0;
    int busy = 0;  // answers when pages are given back

private:
    // The table holds plain function pointers without room for an object, so calls find the kernel
    // by `current`. Just one `PagesKernel` can be in use at a time.
    static uint32_t Syscall(uint32_t number, const uint64_t* arguments, int32_t*) {
        return current->Answer(number, arguments);
    }
    uint32_t Answer(uint32_t number, const uint64_t* arguments) {
        switch (number) {
            case SYSCALL_PAGES_RESERVE: {
                committed = arguments[0];
                reserved = arguments[1];
                // The whole range is mapped readable and writable at once. Committing later is
                // therefore mere counting, and the kernel's answer is a page number, not an
                // address.
                mPages = mmap(nullptr, reserved * 4096, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
                *reinterpret_cast<uint64_t*>(arguments[2]) =
                    reinterpret_cast<uintptr_t>(mPages) / 4096;
                return MLB_OK;
            }
            case SYSCALL_PAGES_COMMIT:
                *reinterpret_cast<uint64_t*>(arguments[3]) = arguments[1];  // no more than it must
                committed += arguments[1];
                return MLB_OK;
            case SYSCALL_PAGES_GIVE_BACK:
                // Each refusal uses up one of `busy`, so a caller that tries often enough succeeds
                // in the end.
                if (busy > 0) {
                    busy--;
                    return MLB_BUSY;
                }
                committed -= arguments[1];
                return MLB_OK;
            case SYSCALL_PAGES_RELEASE:
                // `committed` is left as it is. A heap that releases its range without giving its
                // pages back first is thus noticed when the test adds both numbers up.
                munmap(mPages, reserved * 4096);
                reserved = 0;
                return MLB_OK;
            default:
                return MLB_NOT_SUPPORTED;
        }
    }

    inline static PagesKernel* current;
    static constexpr KernelInterface table = {.Syscall = Syscall};
    const HypervisorHost mHost{&table};
    void* mPages = nullptr;
};

TEST(Heap, GivesThePagesAtItsEndBack) {
    PagesKernel kernel;
    Heap* heap = Heap_Create("h", 0, 64 << 20, nullptr, nullptr);
    // The heap begins with two pages, 8192 bytes. The range reserved for it has these and the
    // 16384 pages of its 64 MiB, so it can grow in place.
    EXPECT_EQ(kernel.committed, 2U);
    EXPECT_EQ(kernel.reserved, 2U + (64 << 20) / 4096);
    std::vector<void*> blocks;
    for (int i = 0; i < 100; i++) {
        blocks.push_back(Heap_AlignWithRA(heap, 100000, 0, 0));
    }
    // 100 blocks of 100000 bytes need more than 10000000 / 4096 = 2441 pages.
    EXPECT_GT(kernel.committed, 10000000U / 4096);
    const auto freeAll = [&] {
        for (void* block : blocks) {
            Heap_Free(heap, block);
        }
        blocks.clear();
    };
    freeAll();
    // The limit of 3 MiB is 768 pages. The heap may keep some free memory for later requests, so
    // the test doesn't ask for the original two pages.
    EXPECT_LT(kernel.committed, (3U << 20) / 4096);
    EXPECT_TRUE(Heap_IsEmpty(heap));

    // A busy kernel keeps the pages, and the heap goes on with them.
    kernel.busy = 1;
    for (int i = 0; i < 100; i++) {
        blocks.push_back(Heap_AlignWithRA(heap, 100000, 0, 0));
    }
    freeAll();
    // After one refusal `busy` is 0 and another attempt would succeed. That the pages are still
    // there shows that the heap doesn't try again during these frees.
    EXPECT_GT(kernel.committed, 10000000U / 4096);
    EXPECT_TRUE(Heap_IsEmpty(heap));
    kernel.busy = 2;
    EXPECT_EQ(Heap_Destroy(heap), MLB_OK);
    // Destroying has to get past two busy answers. The sum is zero only if every committed page
    // was given back and the range was released.
    EXPECT_EQ(kernel.committed + kernel.reserved, 0U);
}

// What filters take by their services counts against what they have said that they need.
TEST(FilterHeaps, AreBoundedByTheNeedsOfTheFilter) {
    LogCapture log;
    FiltLibContext context = {};
    context.capacity = 10 << 20;
    FiltLibPluginEntry plugin = {};
    plugin.maxGlobalHeapBytes = UINT64_MAX;
    const auto prepare = [&](FiltLibDiskFilter* filter) {
        filter->context = &context;
        filter->entry = &plugin;
        filter->name = "cache";
        filter->maxHeapBytes = UINT64_MAX;
        // The limits come from here, not from the UINT64_MAX set above. With a capacity of 10 MiB
        // and 4096 bytes per MiB the filter may have 40960 bytes of its own, and 10000 in global
        // heaps.
        filter->ops.requirements = [](DULSE_DiskRequirements* needs) {
            *needs = {.perMB = 4096, .global = 10000};
            return DULSE_SUCCESS;
        };
    };
    FiltLibDiskFilter filter = {};
    FiltLibDiskFilter other = {};
    // Both filters have the same context and plugin entry. Their own heaps are counted in each
    // filter, the global ones in the entry, and so against one limit for both.
    prepare(&filter);
    prepare(&other);
    Heap* heaps[4];
    {
        // While this object lives, heap services are charged to the filter it names. Outside such
        // a scope they work for the host.
        const FiltLibCurrentFilter current(&filter);
        EXPECT_EQ(dulseHeapApiV1.CreateHeap(40000, &heaps[0]), DULSE_SUCCESS);
        // 40000 + 960 is exactly the limit of 40960 and still allowed. The single byte after it is
        // refused.
        EXPECT_EQ(dulseHeapApiV1.CreateHeap(960, &heaps[1]), DULSE_SUCCESS);
        EXPECT_EQ(log.text(), "");
        EXPECT_EQ(dulseHeapApiV1.CreateHeap(1, &heaps[2]), DULSE_LIMIT_EXCEEDED);
        EXPECT_EQ(log.text(),
                  "FiltLib: cache: Heap creation prohibited: total size 40961 would exceed maximum "
                  "advertised size 40960.\n");
        dulseHeapApiV1.DestroyHeap(heaps[1]);
        // 40000 bytes are in use after the destruction above. UINT64_MAX - 39999 is 2^64 - 40000,
        // so the sum wraps to 0 and would pass a plain comparison with the limit.
        EXPECT_EQ(dulseHeapApiV1.CreateHeap(UINT64_MAX - 39999, &heaps[2]), DULSE_LIMIT_EXCEEDED);
        EXPECT_EQ(dulseHeapApiV2.CreateGlobalHeap(6000, &heaps[1]), DULSE_SUCCESS);
    }
    {
        const FiltLibCurrentFilter current(&other);
        // Another 6000 would make 12000 in the shared entry, more than the 10000 allowed, although
        // this filter has taken nothing yet.
        EXPECT_EQ(dulseHeapApiV2.CreateGlobalHeap(6000, &heaps[2]), DULSE_LIMIT_EXCEEDED);
        dulseHeapApiV1.DestroyHeap(heaps[1]);
        // Destroying the first filter's global heap from here has lowered the common count to 0,
        // so the full 10000 fit.
        EXPECT_EQ(dulseHeapApiV2.CreateGlobalHeap(10000, &heaps[1]), DULSE_SUCCESS);
        log.clear();
        dulseHeapApiV1.DestroyHeap(heaps[0]);
        EXPECT_TRUE(log.has("/cache is destroying shared heap."));
    }
    log.clear();
    dulseHeapApiV1.DestroyHeap(heaps[1]);
    EXPECT_EQ(plugin.globalHeapBytes, 0U);
    EXPECT_EQ(filter.heapBytes, 40000U);  // the filter may be gone when another one tidies up
    {
        const FiltLibCurrentFilter current(&filter);
        filter.heapBytes = 0;
        EXPECT_EQ(dulseHeapApiV1.CreateHeap(40000, &heaps[0]), DULSE_SUCCESS);
        filter.heapBytes = 0;  // as for a new filter in the same place
        dulseHeapApiV1.DestroyHeap(heaps[0]);
        // Taking 40000 from a count of 0 would wrap to a huge number, and the filter could then
        // create nothing more. The count stays at 0.
        EXPECT_EQ(filter.heapBytes, 0U);
    }

    // The host's own have no limit but that of all heaps.
    EXPECT_EQ(dulseHeapApiV1.CreateHeap(1 << 20, &heaps[0]), DULSE_SUCCESS);
    void* block = dulseHeapApiV1.AllocateAligned(heaps[0], 1000, 512, 0);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 512, 0U);
    dulseHeapApiV1.Free(heaps[0], block);
    dulseHeapApiV1.Free(heaps[0], nullptr);
    dulseHeapApiV1.DestroyHeap(heaps[0]);
    EXPECT_EQ(log.text(), "");
    // Cut to 32 bits this size would be 4096 and succeed, so it must be checked in its full width.
    EXPECT_EQ(dulseHeapApiV1.CreateHeap((uint64_t{1} << 32) + 4096, &heaps[0]), DULSE_NO_MEMORY);
    // 4096 blocks of 1 MiB make 4 GiB. `GetHeapSize` has just a size to answer with, so for
    // impossible needs it must be one that `CreateHeap` refuses.
    const HeapRequest tooMuch = {.size = 1 << 20, .count = 4096};
    EXPECT_EQ(dulseHeapApiV1.CreateHeap(dulseHeapApiV1.GetHeapSize(&tooMuch, 1), &heaps[0]),
              DULSE_NO_MEMORY);

    // A filter may have no needs to tell.
    other.ops.requirements = nullptr;
    const FiltLibCurrentFilter current(&other);
    // Without the function the needs count as zero, and a single byte is already too much.
    EXPECT_EQ(dulseHeapApiV1.CreateHeap(1, &heaps[0]), DULSE_LIMIT_EXCEEDED);
}

TEST(ChunkAllocator, Sizes) {
    EXPECT_EQ(DLM_GetStateSize(), 944U);
    EXPECT_EQ(DLM_GetSegmentSize(), 80U);
    // A chunk has 8 bytes more than was asked for, is rounded up to 16 and has at least 32: 24 + 8
    // is 32, but 25 + 8 becomes 48. An alignment above 16 adds itself and 24 bytes to find a place
    // in: 100 bytes take 112, and with an alignment of 64 they take 112 + 64 + 24 = 200.
    const struct {
        uint64_t size, alignment, taken;
    } cases[] = {
        {0, 0, 32},   {22, 0, 32}, {23, 0, 32},    {24, 0, 32},    {25, 0, 48},
        {40, 16, 48}, {41, 0, 64}, {100, 64, 200}, {100, 32, 168}, {4096, 4096, 4112 + 4120},
    };
    for (const auto& [size, alignment, taken] : cases) {
        EXPECT_EQ(DLM_Request2SizeAligned(size, alignment), taken) << size << ' ' << alignment;
        EXPECT_EQ(Heap_Request2Size(size, alignment), taken);
    }

    alignas(16) char memory[8000];
    // State and segment record take 944 + 80 = 1024 bytes, and a space needs more than that. With
    // 1025 it exists at every misalignment from 0 to 15 but has nothing to give.
    EXPECT_EQ(create_mspace_with_base(memory, 1024), nullptr);
    for (int shift = 0; shift < 16; shift++) {
        DLMSpace* space = create_mspace_with_base(memory + shift, 1025);
        ASSERT_NE(space, nullptr);
        EXPECT_EQ(DLM_malloc(space, 1, 0, nullptr), nullptr);
    }

    DLMSpace* space = create_mspace_with_base(memory, sizeof memory);
    EXPECT_EQ(DLM_GetOverhead(space), 944U);
    EXPECT_EQ(DLM_Avail(space), 8000U - 944);
    // The 80 bytes kept for a segment record are part of `DLM_Avail` but can't be given out, so
    // the fast count leaves them out.
    EXPECT_EQ(DLM_FastAvail(space), 8000U - 944 - 80);
    void* block = DLM_malloc(space, 100, 0, nullptr);
    EXPECT_EQ(DLM_malloc_size(block), 112U);
    EXPECT_EQ(DLM_malloc_usable_size(block), 104U);
    const DLMInfo info = mspace_mallinfo(space);
    EXPECT_EQ(info.arena, 8000U);
    EXPECT_EQ(info.freeChunks, 1U);
    EXPECT_EQ(info.outsideChunks, 0U);
    EXPECT_EQ(info.maxFootprint, 8000U);
    // The block's chunk of 112 counts as used along with the state. That leaves 8000 - 1056 = 6944
    // free, of which 6864 are in the top chunk, and the largest free size is reported as 6863.
    EXPECT_EQ(info.used, 944U + 112);
    EXPECT_EQ(info.free, 8000U - 944 - 112);
    EXPECT_EQ(info.top, info.free - 80);
    EXPECT_EQ(info.largestFree, info.top - 1);
    // Starts at 1 so that a function that doesn't write the result is noticed. Results that aren't
    // wanted may be null.
    uint64_t releasable = 1;
    DLM_Mallinfo(space, nullptr, nullptr, &releasable, nullptr);
    EXPECT_EQ(releasable, 0U);
    DLM_free(space, block, true);
    DLM_free(space, nullptr, true);
    // The size of a block that isn't in use is 0, and so is that of no block at all.
    EXPECT_EQ(DLM_malloc_size(block), 0U);
    EXPECT_EQ(DLM_malloc_usable_size(nullptr), 0U);
}

// Memory for a space that comes from all over the place.
struct ScatteredMemory {
    std::vector<char> arena = std::vector<char>(96 << 20);
    // Starting in the middle leaves 48 MiB on each side, as pieces are added before `low` as well
    // as behind `high`.
    char* low = arena.data() + arena.size() / 2;
    char* high = low;
    char* end = low;  // of what was given last
    std::mt19937 random{7};

    static uintptr_t MoreCore(void* context, int64_t increment, uint64_t, void*,
                              uint64_t* obtained) {
        auto* memory = static_cast<ScatteredMemory*>(context);
        // A request for zero bytes goes to `TakeBack` too, which then changes nothing and tells
        // where the last piece ends.
        return increment > 0 ? memory->Give(static_cast<uint64_t>(increment), obtained)
                             : memory->TakeBack(increment);
    }
    uintptr_t Give(uint64_t size, uint64_t* obtained) {
        const uint32_t choice = random() % 8;
        char* start = end;
        if (choice == 0) {
            return DLM_REFUSED;
        }
        if (choice == 1) {  // right before everything else
            // `end` becomes the old `low` here, which normally isn't `high`. The next piece then
            // starts behind a gap instead of over memory that was already given.
            start = low -= size;
        } else if (choice <= 3 || end != high) {  // behind a gap
            start = high + 4096;
        }
        // Up to two pages more than asked for, if the caller can be told. A piece before
        // everything else gets none, because it would run into the one behind it.
        size += obtained != nullptr ? 4096 * (random() % 3) * (choice != 1) : 0;
        if (obtained != nullptr) {
            *obtained = size;
        }
        end = start + size;
        high = std::max(high, end);
        return reinterpret_cast<uintptr_t>(start);
    }
    uintptr_t TakeBack(int64_t increment) {
        // `high` moves only if the last piece is also the highest. The increment is negative, so
        // adding it shortens that piece.
        high = end == high ? high + increment : high;
        end += increment;
        return reinterpret_cast<uintptr_t>(end);
    }
};

TEST(ChunkAllocator, KnowsItsChunksWhereverItsMemoryComesFrom) {
    for (const bool contiguous : {true, false}) {
        ScatteredMemory memory;
        alignas(16) char first[4096];
        DLMSpace* space =
            DLM_InitHeap(first, sizeof first, &memory, ScatteredMemory::MoreCore, contiguous);
        RandomUse use(
            3,
            [=](uint64_t size, uint64_t alignment) {
                return DLM_memalign(space, alignment, size, 0, nullptr);
            },
            [=](void* block) { DLM_free(space, block, true); });
        // Just one thread uses this space, so looking beside a block is allowed and each block is
        // filled to its last usable byte.
        use.usableSize = DLM_malloc_usable_size;
        std::vector<char> own(50000);
        for (int round = 0; round < 20; round++) {
            use.Run(1000, 200000);
            if (round == 10) {
                // Half way through the space also gets memory from outside `MoreCore`, at an odd
                // address so that its start has to be aligned.
                DLM_AddSegment(space, own.data() + 1, own.size() - 1);
            }
            struct Seen {
                std::map<void*, uint64_t> used;
                uint64_t freeBytes = 0, freeChunks = 0;
            } seen;
            DLM_ForEachChunk(
                space, false,
                [](void*, uint32_t inUse, void* block, uint64_t size, void* data) {
                    auto* chunks = static_cast<Seen*>(data);
                    if (inUse != 0) {
                        // A chunk's size includes 8 bytes that the user can't have. Without them
                        // it must equal the usable size that `RandomUse` noted for the same
                        // address.
                        chunks->used[block] = size - 8;
                    } else {
                        chunks->freeBytes += size;
                        chunks->freeChunks++;
                    }
                },
                &seen);
            const DLMInfo info = mspace_mallinfo(space);
            // Comparing the whole maps finds chunks that the walk missed or invented, and wrong
            // sizes as well.
            ASSERT_EQ(seen.used, use.blocks);
            ASSERT_EQ(seen.freeBytes + DLM_GetSegmentSize(), info.free);
            ASSERT_EQ(seen.freeChunks, info.freeChunks);
        }
        use.Clear();
        const uint64_t unaligned = 15;  // at the start of `own`
        // When nothing is in use, available memory, overhead and the bytes lost to alignment must
        // add up to the largest footprint, or memory was lost on the way.
        EXPECT_EQ(DLM_Avail(space) + unaligned + DLM_GetOverhead(space),
                  mspace_mallinfo(space).maxFootprint);
    }
}

TEST(ChunkAllocatorDeathTest, StopsWhenItIsMisused) {
    alignas(16) char memory[8000];
    DLMSpace* space = create_mspace_with_base(memory, sizeof memory);
    auto* first = static_cast<char*>(DLM_malloc(space, 100, 0, nullptr));
    auto* second = static_cast<char*>(DLM_malloc(space, 100, 0, nullptr));
    char foreign[64] = {};
    // Each death statement runs in a child process, so the damage it does isn't there for the next
    // one and both blocks are still in use in the parent.
    const auto freeTwice = [&] {
        DLM_free(space, first, false);
        DLM_free(space, second, false);
        DLM_free(space, second, false);
    };
    EXPECT_DEATH(freeTwice(), "PANIC dlm.cpp:[0-9]+ - Usage error in dlmalloc");
    EXPECT_DEATH(DLM_free(space, foreign + 32, false), "Usage error in dlmalloc");
    const auto overrun = [&] {
        // The blocks lie 112 bytes apart and `first` has 104 usable bytes. Writing 120 also covers
        // the 8 bytes before `second`, where its size is kept, and freeing `second` finds that.
        memset(first, 0x5A, 120);
        DLM_free(space, second, false);
    };
    EXPECT_DEATH(overrun(), "PANIC dlm.cpp:[0-9]+ - Corruption in dlmalloc");
}

}  // namespace
