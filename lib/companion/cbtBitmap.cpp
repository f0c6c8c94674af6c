#include "companion/cbtBitmap.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace {

constexpr uint32_t capacity = 0x800000;
constexpr uint32_t bitsPerChunk = 4096;
constexpr uint32_t numChunks = capacity / bitsPerChunk;
constexpr uint32_t chunkBytes = bitsPerChunk / 8;
constexpr uint32_t wordsPerChunk = bitsPerChunk / 64;
constexpr uint32_t emptySize = sizeof(CBTBitmap) + numChunks * sizeof(uint64_t);

constexpr uint64_t allSet = UINT64_MAX;  // a word, and a directory entry

// Of a stream: a chunk's number in the lower half, the bytes that follow in the upper one.
constexpr uint32_t streamEnd = 0x0000FFFF;

constexpr CBTBitmapAllocator defaultAllocator = {
    .allocate = [](void*, size_t size) { return malloc(size); },
    .free = [](void*, void* block) { free(block); },
    .context = nullptr,
};
CBTBitmapAllocator allocator = defaultAllocator;
bool installed;

void* Allocate(size_t size) {
    void* block = allocator.allocate(allocator.context, size);
    if (block != nullptr) {
        memset(block, 0, size);
    }
    return block;
}

void Free(void* block) {
    if (block != nullptr) {
        allocator.free(allocator.context, block);
    }
}

bool HasWords(uint64_t entry) {
    return entry != 0 && entry != allSet;
}

uint64_t* WordsOf(uint64_t entry) {
    return reinterpret_cast<uint64_t*>(entry);
}

uint32_t CountOf(uint64_t entry) {
    if (!HasWords(entry)) {
        return entry == allSet ? bitsPerChunk : 0;
    }
    uint32_t count = 0;
    for (uint32_t i = 0; i < wordsPerChunk; i++) {
        count += std::popcount(WordsOf(entry)[i]);
    }
    return count;
}

void Fill(CBTBitmap* bitmap, uint32_t chunk) {
    uint64_t& entry = bitmap->directory[chunk];
    if (entry == allSet) {
        return;
    }
    bitmap->numSet += bitsPerChunk - CountOf(entry);
    bitmap->numFullChunks++;
    if (entry != 0) {
        Free(WordsOf(entry));
        bitmap->memoryInUse -= chunkBytes;
    }
    entry = allSet;
}

// Gives an empty chunk its words. Without memory it may become all set instead.
CBTBitmapError Provide(CBTBitmap* bitmap, uint32_t chunk) {
    uint64_t& entry = bitmap->directory[chunk];
    if (entry != 0) {
        return CBTBITMAP_SUCCESS;
    }
    entry = reinterpret_cast<uint64_t>(Allocate(chunkBytes));
    if (entry != 0) {
        bitmap->memoryInUse += chunkBytes;
    } else if ((bitmap->flags & CBTBITMAP_SET_WITHOUT_MEMORY) != 0) {
        Fill(bitmap, chunk);
    } else {
        return CBTBITMAP_NO_MEMORY;
    }
    return CBTBITMAP_SUCCESS;
}

void Add(CBTBitmap* bitmap, uint32_t chunk, uint32_t word, uint64_t bits) {
    uint64_t* words = WordsOf(bitmap->directory[chunk]);
    bitmap->numSet += std::popcount(bits & ~words[word]);
    words[word] |= bits;
}

void FillWhenWhole(CBTBitmap* bitmap, uint32_t chunk) {
    const uint64_t* words = WordsOf(bitmap->directory[chunk]);
    if (std::all_of(words, words + wordsPerChunk, [](uint64_t word) { return word == allSet; })) {
        Fill(bitmap, chunk);
    }
}

// Positions count from the chunk's start; both are set.
CBTBitmapError SetInChunk(CBTBitmap* bitmap, uint32_t chunk, uint32_t first, uint32_t last) {
    if (first == 0 && last == bitsPerChunk - 1) {
        Fill(bitmap, chunk);
        return CBTBITMAP_SUCCESS;
    }
    const CBTBitmapError error = Provide(bitmap, chunk);
    if (error != CBTBITMAP_SUCCESS || bitmap->directory[chunk] == allSet) {
        return error;
    }
    for (uint32_t word = first / 64; word <= last / 64; word++) {
        const uint64_t from = word == first / 64 ? allSet << first % 64 : allSet;
        const uint64_t to = word == last / 64 ? allSet >> (63 - last % 64) : allSet;
        Add(bitmap, chunk, word, from & to);
    }
    if (WordsOf(bitmap->directory[chunk])[first / 64] == allSet) {
        FillWhenWhole(bitmap, chunk);
    }
    return CBTBITMAP_SUCCESS;
}

// The first bit from `position` on that is set, or else clear; bitsPerChunk when there is none.
uint32_t Find(const uint64_t* words, uint32_t position, bool set) {
    while (position < bitsPerChunk) {
        const uint64_t word = set ? words[position / 64] : ~words[position / 64];
        const uint64_t rest = word >> position % 64;
        if (rest != 0) {
            return position + std::countr_zero(rest);
        }
        position = (position / 64 + 1) * 64;
    }
    return bitsPerChunk;
}

CBTBitmapError CheckRange(const CBTBitmap* bitmap, uint64_t first, uint64_t* last) {
    if (bitmap == nullptr || *last < first) {
        return CBTBITMAP_INVALID;
    }
    *last = std::min<uint64_t>(*last, capacity - 1);
    return first < capacity ? CBTBITMAP_SUCCESS : CBTBITMAP_OUT_OF_RANGE;
}

// Calls `visit` for every stretch of set bits within a chunk. FALSE when that said so.
template <typename Visit>
bool VisitStretches(const CBTBitmap* bitmap, uint64_t first, uint64_t last, Visit visit) {
    for (uint64_t chunk = first / bitsPerChunk; chunk <= last / bitsPerChunk; chunk++) {
        const uint64_t entry = bitmap->directory[chunk];
        const uint64_t base = chunk * bitsPerChunk;
        const uint64_t end = std::min(last + 1, base + bitsPerChunk);
        uint64_t start = std::max(first, base);
        if (entry == allSet) {
            if (!visit(start, end - 1)) {
                return false;
            }
            continue;
        }
        while (entry != 0 && start < end) {
            start = base + Find(WordsOf(entry), start - base, true);
            if (start < end) {
                const uint64_t next = base + Find(WordsOf(entry), start - base, false);
                if (!visit(start, std::min(next, end) - 1)) {
                    return false;
                }
                start = next;
            }
        }
    }
    return true;
}

// Reads a stream into an empty bitmap.
CBTBitmapError Read(CBTBitmap* bitmap, const char* stream, uint32_t length) {
    uint32_t position = 0;
    while (position < length) {
        uint32_t header = 0;
        if (length - position < sizeof header) {
            return CBTBITMAP_OUT_OF_RANGE;
        }
        memcpy(&header, stream + position, sizeof header);
        position += sizeof header;
        const uint32_t chunk = header & 0xFFFF;
        if (chunk == streamEnd) {
            break;
        }
        if (chunk >= numChunks) {
            return CBTBITMAP_OUT_OF_RANGE;
        }
        if (bitmap->directory[chunk] != 0) {
            return CBTBITMAP_DUPLICATE;
        }
        if (header >> 16 == 0) {
            Fill(bitmap, chunk);
            continue;
        }
        if (length - position < chunkBytes) {
            return CBTBITMAP_OUT_OF_RANGE;
        }
        const CBTBitmapError error = Provide(bitmap, chunk);
        if (error != CBTBITMAP_SUCCESS) {
            return error;
        }
        if (bitmap->directory[chunk] != allSet) {
            memcpy(WordsOf(bitmap->directory[chunk]), stream + position, chunkBytes);
            bitmap->numSet += CountOf(bitmap->directory[chunk]);
            FillWhenWhole(bitmap, chunk);
        }
        position += chunkBytes;
    }
    return CBTBITMAP_SUCCESS;
}

}  // namespace

CBTBitmapError CBTBitmap_Init(const CBTBitmapAllocator* own) {
    if (installed) {
        return CBTBITMAP_ALREADY_INITIALIZED;
    }
    if (own != nullptr && (own->allocate == nullptr || own->free == nullptr)) {
        return CBTBITMAP_INVALID;
    }
    allocator = own != nullptr ? *own : defaultAllocator;
    installed = true;
    return CBTBITMAP_SUCCESS;
}

void CBTBitmap_Exit() {
    allocator = defaultAllocator;
    installed = false;
}

CBTBitmapError CBTBitmap_Create(CBTBitmap** result, uint16_t flags) {
    if (result == nullptr) {
        return CBTBITMAP_INVALID;
    }
    *result = nullptr;
    auto* bitmap = static_cast<CBTBitmap*>(Allocate(sizeof(CBTBitmap)));
    auto* directory = static_cast<uint64_t*>(Allocate(numChunks * sizeof(uint64_t)));
    if (bitmap == nullptr || directory == nullptr) {
        Free(bitmap);
        Free(directory);
        return CBTBITMAP_NO_MEMORY;
    }
    *bitmap = {.directory = directory,
               .capacity = capacity,
               .bitsPerChunk = bitsPerChunk,
               .memoryInUse = emptySize,
               .flags = flags};
    *result = bitmap;
    return CBTBITMAP_SUCCESS;
}

void CBTBitmap_Destroy(CBTBitmap* bitmap) {
    if (bitmap == nullptr) {
        return;
    }
    for (uint32_t chunk = 0; chunk < numChunks; chunk++) {
        if (HasWords(bitmap->directory[chunk])) {
            Free(WordsOf(bitmap->directory[chunk]));
        }
    }
    Free(bitmap->directory);
    Free(bitmap);
}

CBTBitmapError CBTBitmap_SetAt(CBTBitmap* bitmap, uint64_t bit, bool* wasSet) {
    bool set = false;
    CBTBitmapError error = CBTBitmap_IsSet(bitmap, bit, &set);
    if (error == CBTBITMAP_SUCCESS && !set) {
        const auto position = static_cast<uint32_t>(bit % bitsPerChunk);
        error = SetInChunk(bitmap, static_cast<uint32_t>(bit / bitsPerChunk), position, position);
    }
    if (error == CBTBITMAP_SUCCESS && wasSet != nullptr) {
        *wasSet = set;
    }
    return error;
}

CBTBitmapError CBTBitmap_SetInRange(CBTBitmap* bitmap, uint64_t first, uint64_t last) {
    CBTBitmapError error = CheckRange(bitmap, first, &last);
    while (error == CBTBITMAP_SUCCESS && first <= last) {
        const auto chunk = static_cast<uint32_t>(first / bitsPerChunk);
        const uint64_t end = std::min<uint64_t>(last, (chunk + 1) * uint64_t{bitsPerChunk} - 1);
        error = SetInChunk(bitmap, chunk, static_cast<uint32_t>(first % bitsPerChunk),
                           static_cast<uint32_t>(end % bitsPerChunk));
        first = end + 1;
    }
    return error;
}

CBTBitmapError CBTBitmap_IsSet(const CBTBitmap* bitmap, uint64_t bit, bool* set) {
    if (bitmap == nullptr || set == nullptr) {
        return CBTBITMAP_INVALID;
    }
    if (bit >= capacity) {
        return CBTBITMAP_OUT_OF_RANGE;
    }
    const uint64_t entry = bitmap->directory[bit / bitsPerChunk];
    const uint64_t word =
        HasWords(entry) ? WordsOf(entry)[bit % bitsPerChunk / 64] : entry;  // of one value
    *set = (word >> bit % 64 & 1) != 0;
    return CBTBITMAP_SUCCESS;
}

CBTBitmapError CBTBitmap_TraverseByBit(const CBTBitmap* bitmap, uint64_t first, uint64_t last,
                                       CBTBitmapBitCB callback, void* context) {
    const CBTBitmapError error =
        callback != nullptr ? CheckRange(bitmap, first, &last) : CBTBITMAP_INVALID;
    if (error != CBTBITMAP_SUCCESS) {
        return error;
    }
    const bool all = VisitStretches(bitmap, first, last, [&](uint64_t start, uint64_t end) {
        for (; start <= end; start++) {
            if (!callback(context, start)) {
                return false;
            }
        }
        return true;
    });
    return all ? CBTBITMAP_SUCCESS : CBTBITMAP_STOPPED;
}

CBTBitmapError CBTBitmap_TraverseByExtent(const CBTBitmap* bitmap, uint64_t first, uint64_t last,
                                          CBTBitmapExtentCB callback, void* context) {
    const CBTBitmapError error =
        callback != nullptr ? CheckRange(bitmap, first, &last) : CBTBITMAP_INVALID;
    if (error != CBTBITMAP_SUCCESS) {
        return error;
    }
    uint64_t openStart = 0;
    uint64_t openEnd = 0;  // behind the last bit of a stretch that may go on; 0: there is none
    const bool all = VisitStretches(bitmap, first, last, [&](uint64_t start, uint64_t end) {
        const bool ended = openEnd != 0 && start != openEnd;
        if (ended && !callback(context, openStart, openEnd - 1)) {
            return false;
        }
        openStart = ended || openEnd == 0 ? start : openStart;
        openEnd = end + 1;
        return true;
    });
    return all && (openEnd == 0 || callback(context, openStart, openEnd - 1)) ? CBTBITMAP_SUCCESS
                                                                              : CBTBITMAP_STOPPED;
}

void CBTBitmap_Swap(CBTBitmap* a, CBTBitmap* b) {
    std::swap(*a, *b);
}

CBTBitmapError CBTBitmap_Merge(CBTBitmap* destination, const CBTBitmap* source) {
    if (destination == nullptr || source == nullptr) {
        return CBTBITMAP_INVALID;
    }
    for (uint32_t chunk = 0; chunk < numChunks; chunk++) {
        const uint64_t entry = source->directory[chunk];
        if (entry == allSet) {
            Fill(destination, chunk);
        } else if (entry != 0) {
            const CBTBitmapError error = Provide(destination, chunk);
            if (error != CBTBITMAP_SUCCESS) {
                return error;
            }
            for (uint32_t i = 0; i < wordsPerChunk && destination->directory[chunk] != allSet;
                 i++) {
                Add(destination, chunk, i, WordsOf(entry)[i]);
            }
            if (destination->directory[chunk] != allSet) {
                FillWhenWhole(destination, chunk);
            }
        }
    }
    return CBTBITMAP_SUCCESS;
}

CBTBitmapError CBTBitmap_Serialize(const CBTBitmap* bitmap, void* buffer, uint32_t size) {
    if (bitmap == nullptr || buffer == nullptr || size < CBTBitmap_GetStreamSize(bitmap)) {
        return CBTBITMAP_INVALID;
    }
    auto* position = static_cast<char*>(buffer);
    const auto put = [&](const void* data, size_t length) {
        memcpy(position, data, length);
        position += length;
    };
    for (uint32_t chunk = 0; chunk < numChunks; chunk++) {
        const uint64_t entry = bitmap->directory[chunk];
        if (entry == 0) {
            continue;
        }
        const uint32_t header = chunk | (HasWords(entry) ? chunkBytes << 16 : 0);
        put(&header, sizeof header);
        if (HasWords(entry)) {
            put(WordsOf(entry), chunkBytes);
        }
    }
    put(&streamEnd, sizeof streamEnd);
    return CBTBITMAP_SUCCESS;
}

CBTBitmapError CBTBitmap_Deserialize(CBTBitmap* destination, const void* buffer, uint32_t length) {
    if (destination == nullptr || buffer == nullptr || length == 0) {
        return CBTBITMAP_INVALID;
    }
    CBTBitmap* read = nullptr;
    CBTBitmapError error = CBTBitmap_Create(&read, destination->flags);
    if (error == CBTBITMAP_SUCCESS) {
        error = Read(read, static_cast<const char*>(buffer), length);
    }
    if (error == CBTBITMAP_SUCCESS) {
        error = CBTBitmap_Merge(destination, read);
    }
    CBTBitmap_Destroy(read);
    return error;
}

uint32_t CBTBitmap_GetStreamSize(const CBTBitmap* bitmap) {
    const uint32_t chunksWithWords = (bitmap->memoryInUse - emptySize) / chunkBytes;
    return (chunksWithWords * chunkBytes + bitmap->numFullChunks + 1) * sizeof(uint32_t);
}

CBTBitmapError CBTBitmap_GetStreamMaxSize(uint32_t numBits, uint32_t* size) {
    if (size == nullptr) {
        return CBTBITMAP_INVALID;
    }
    if (numBits >= capacity) {
        return CBTBITMAP_OUT_OF_RANGE;
    }
    *size = ((numBits + 1) / bitsPerChunk + 1) * chunkBytes;
    return CBTBITMAP_SUCCESS;
}

uint32_t CBTBitmap_GetBitCount(const CBTBitmap* bitmap) {
    return bitmap->numSet;
}

uint32_t CBTBitmap_GetMemoryInUse(const CBTBitmap* bitmap) {
    return bitmap->memoryInUse;
}

uint64_t CBTBitmap_GetCapacity() {
    return capacity;
}
