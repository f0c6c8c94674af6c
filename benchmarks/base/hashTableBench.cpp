// HashTable beside std::unordered_map, both with as many buckets as keys. Texts are looked up as
// the library does it, by `const char*`, so the standard container is spared the copy of the key.
#include "base/hashTable.h"

#include <benchmark/benchmark.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

// Times lookups of present keys and fills of a new table, for HashTable and std::unordered_map,
// over short texts, long paths and integers. A key type supplies what the four templates need: the
// flags for HashTable_Alloc, the Map of the standard side, and an operator[] that gives the i-th
// key. Keys are built before the timed loop, and the key object outlives the table, because for
// texts operator[] hands out pointers into its own strings.
struct TextKeys {
    static constexpr uint32_t flags = HASH_STRING_KEY | HASH_FLAG_COPYKEY;
    // Lookup by another type than the key needs is_transparent here and in std::equal_to<> as
    // well. Without either one, find would build a std::string for each call.
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Map = std::unordered_map<std::string, void*, Hash, std::equal_to<>>;

    std::vector<std::string> texts;

    explicit TextKeys(int64_t count, const std::string& prefix = "scsi0:") {
        for (int64_t i = 0; i < count; i++) {
            texts.push_back(prefix + std::to_string(i * 7919) + ".fileName");
        }
    }
    const char* operator[](size_t i) const {
        return texts[i].c_str();
    }
};

// Only the prefix differs from TextKeys. It is about 70 characters long, so hashing and comparing
// a key weigh more here.
struct PathKeys : TextKeys {
    explicit PathKeys(int64_t count)
        : TextKeys(count,
                   "/volumes/datastore-0123456789abcdef/machines/production/database/disk-") {}
};

struct IntegerKeys {
    static constexpr uint32_t flags = HASH_INT_KEY;
    using Map = std::unordered_map<const void*, void*>;

    // The count is not needed, since operator[] computes a key from its index.
    explicit IntegerKeys(int64_t) {}
    const void* operator[](size_t i) const {
        // The number itself is the pointer and is not dereferenced: 0, 4096, 8192 and so on. The
        // low 12 bits are zero in every key, so a hash gets nothing from them.
        return reinterpret_cast<const void*>(i * 4096);
    }
};

template <typename Keys>
void HashTableLookup(benchmark::State& state) {
    const Keys keys(state.range(0));
    HashTable* table = HashTable_Alloc(state.range(0), Keys::flags, nullptr);
    for (int64_t i = 0; i < state.range(0); i++) {
        HashTable_Insert(table, keys[i], nullptr);
    }
    size_t i = 0;
    for (auto _ : state) {
        void* value;
        benchmark::DoNotOptimize(HashTable_Lookup(table, keys[i], &value));
        // Keys are asked for in the order of their insertion, starting over after the last one, so
        // each lookup finds its key.
        i = (i + 1) % state.range(0);
    }
    HashTable_Free(table);
}

template <typename Keys>
void StandardLookup(benchmark::State& state) {
    const Keys keys(state.range(0));
    typename Keys::Map map(state.range(0));
    for (int64_t i = 0; i < state.range(0); i++) {
        map.emplace(keys[i], nullptr);
    }
    size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(map.find(keys[i]));
        i = (i + 1) % state.range(0);
    }
}

template <typename Keys>
void HashTableFill(benchmark::State& state) {
    const Keys keys(state.range(0));
    for (auto _ : state) {
        // Allocation and release belong to the timed work here, as they do in StandardFill, where
        // the map is built and destroyed within each round.
        HashTable* table = HashTable_Alloc(state.range(0), Keys::flags, nullptr);
        for (int64_t i = 0; i < state.range(0); i++) {
            HashTable_Insert(table, keys[i], nullptr);
        }
        HashTable_Free(table);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

template <typename Keys>
void StandardFill(benchmark::State& state) {
    const Keys keys(state.range(0));
    for (auto _ : state) {
        typename Keys::Map map(state.range(0));
        for (int64_t i = 0; i < state.range(0); i++) {
            map.emplace(keys[i], nullptr);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(HashTableLookup<TextKeys>)->Arg(64)->Arg(4096);
BENCHMARK(StandardLookup<TextKeys>)->Arg(64)->Arg(4096);
BENCHMARK(HashTableLookup<PathKeys>)->Arg(4096);
BENCHMARK(StandardLookup<PathKeys>)->Arg(4096);
BENCHMARK(HashTableLookup<IntegerKeys>)->Arg(64)->Arg(4096);
BENCHMARK(StandardLookup<IntegerKeys>)->Arg(64)->Arg(4096);
BENCHMARK(HashTableFill<TextKeys>)->Arg(4096);
BENCHMARK(StandardFill<TextKeys>)->Arg(4096);
BENCHMARK(HashTableFill<IntegerKeys>)->Arg(4096);
BENCHMARK(StandardFill<IntegerKeys>)->Arg(4096);

}  // namespace
