/*
 * Tests HashTable, which maps keys of several kinds to pointer values, and PtrHash, which links
 * records that the caller owns. Numbers disguised as pointers serve as keys and values, so
 * expected results can be written as plain integers. Drop records the values that a table releases
 * in the shared vector, and InThreads runs the concurrent case. Tables are freed by hand at the
 * end of each test.
 */
#include "base/hashTable.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/ptrHash.h"

namespace {

void* Word(uint64_t value) {
    return reinterpret_cast<void*>(value);
}

// Shared by all calls of Drop, so a test has to clear it before it counts.
std::vector<uint64_t> dropped;

void Drop(void* value) {
    dropped.push_back(reinterpret_cast<uint64_t>(value));
}

// Gives each thread its index and joins them all before returning, so the caller can then read the
// results without further locking.
template <typename Work>
void InThreads(int count, const Work& work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < count; i++) {
        threads.emplace_back(work, i);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST(HashTable, KindsOfKeys) {
    const std::string copy = "abc";
    // Each row has a stored key, one that must count as equal and one that must not. The string
    // copy has another address than the literal, so content has to decide, and 0x100000000 needs
    // all 64 bits of an integer key to differ from 0.
    const struct {
        uint32_t flags;
        const void* stored;
        const void* same;
        const void* other;
    } cases[] = {
        {HASH_STRING_KEY, "abc", copy.c_str(), "ABC"},
        {HASH_ISTRING_KEY | HASH_FLAG_COPYKEY, "abc", "ABC", "abd"},
        {HASH_INT_KEY, Word(1), Word(1), Word(0x100000000)},
    };
    for (const auto& c : cases) {
        // With a single bucket all keys share one chain, so only the key comparison can tell them
        // apart.
        for (const uint32_t buckets : {1, 64}) {
            HashTable* table = HashTable_Alloc(buckets, c.flags, nullptr);
            EXPECT_TRUE(HashTable_Insert(table, c.stored, Word(7)));
            // An insert never overwrites: the second one fails and the value stays 7.
            EXPECT_FALSE(HashTable_Insert(table, c.same, Word(8)));
            EXPECT_FALSE(HashTable_Lookup(table, c.other, nullptr)) << c.flags;
            void* value = nullptr;
            EXPECT_TRUE(HashTable_Lookup(table, c.same, &value)) << c.flags;
            EXPECT_EQ(value, Word(7));
            HashTable_Free(table);
        }
    }
}

TEST(HashTable, CopiesKeysOnlyWhenAsked) {
    char key[] = "key";
    HashTable* copying = HashTable_Alloc(16, HASH_FLAG_COPYKEY, nullptr);
    HashTable* borrowing = HashTable_Alloc(16, HASH_STRING_KEY, nullptr);
    HashTable_Insert(copying, key, nullptr);
    HashTable_Insert(borrowing, key, nullptr);
    // The entry holds the caller's own pointer, so a borrowed key has to outlive its entry and
    // keep its content. The copying table still finds "key" after the array has been changed.
    EXPECT_EQ(HashTableLookupOrInsert(borrowing, "key", nullptr)->key, key);
    key[0] = 'x';
    EXPECT_TRUE(HashTable_Lookup(copying, "key", nullptr));
    HashTable_Free(copying);
    HashTable_Free(borrowing);
}

// Callers write what they get in this order into files and texts.
TEST(HashTable, WalksBucketByBucket) {
    HashTable* table = HashTable_Alloc(64, HASH_STRING_KEY, nullptr);
    const void** keys;
    // Starts at a value other than 0 to show that an empty table sets the count too.
    size_t count = 9;
    HashTable_KeyArray(table, &keys, &count);
    EXPECT_EQ(keys, nullptr);
    EXPECT_EQ(count, 0U);

    // By bucket: 0, 13, 16, 24, 45, 62.
    const char* const expected[] = {"", "uuid", "a", "longContentID", "abc", "adapterType"};
    // Inserted out of order, so that the sequence checked below can only come from the buckets.
    // Key and value are the same pointer, which lets one list check both arrays.
    for (const size_t i : {3, 5, 0, 4, 2, 1}) {
        HashTable_Insert(table, expected[i], const_cast<char*>(expected[i]));
    }
    void** values;
    HashTable_KeyArray(table, &keys, &count);
    HashTable_ToArray(table, &values, &count);
    ASSERT_EQ(count, std::size(expected));
    for (size_t i = 0; i < count; i++) {
        EXPECT_EQ(keys[i], expected[i]);
        EXPECT_EQ(values[i], expected[i]);
    }
    // Only the arrays belong to the caller; the keys and values in them are still the pointers
    // that were inserted.
    free(keys);
    free(values);

    int calls = 0;
    // A result other than 0 ends the walk and becomes the result of HashTable_ForEach.
    const auto stopAtSecond = [](const void*, void*, void* data) {
        return ++*static_cast<int*>(data) == 2 ? 5 : 0;
    };
    EXPECT_EQ(HashTable_ForEach(table, stopAtSecond, &calls), 5);
    EXPECT_EQ(calls, 2);
    HashTable_Free(table);
}

TEST(HashTable, EveryValueIsDroppedOnce) {
    for (const uint32_t flags : {HASH_INT_KEY, HASH_INT_KEY | HASH_FLAG_ATOMIC}) {
        dropped.clear();
        // Six keys in two buckets force chains, so replacing and deleting also have to work inside
        // them.
        HashTable* table = HashTable_Alloc(2, flags, Drop);
        for (uint64_t i = 1; i <= 6; i++) {
            EXPECT_FALSE(HashTable_ReplaceOrInsert(table, Word(i), Word(i)));
        }
        EXPECT_TRUE(HashTable_ReplaceOrInsert(table, Word(1), Word(10)));
        // The key exists, so its value 10 is returned, and 11 is neither stored nor dropped.
        EXPECT_EQ(HashTable_LookupOrInsert(table, Word(1), Word(11)), Word(10));
        EXPECT_FALSE(HashTable_ReplaceIfEqual(table, Word(2), Word(9), Word(20)));
        EXPECT_TRUE(HashTable_ReplaceIfEqual(table, Word(2), Word(2), Word(20)));
        // A missing key does not count as holding null, so nothing is inserted.
        EXPECT_FALSE(HashTable_ReplaceIfEqual(table, Word(99), nullptr, Word(20)));
        void* value;
        // This hands the value 3 to the caller instead of dropping it, which is why 3 is absent
        // from both lists below.
        EXPECT_TRUE(HashTable_LookupAndDelete(table, Word(3), &value));
        EXPECT_EQ(value, Word(3));
        EXPECT_TRUE(HashTable_Delete(table, Word(4)));
        EXPECT_FALSE(HashTable_Delete(table, Word(4)));
        EXPECT_EQ(dropped, (std::vector<uint64_t>{1, 2, 4}));
        EXPECT_EQ(HashTable_GetNumElements(table), 4U);

        HashTable_Clear(table);
        EXPECT_EQ(HashTable_GetNumElements(table), 0U);
        EXPECT_TRUE(HashTable_Insert(table, Word(1), Word(30)));
        HashTable_Free(table);
        // Clearing drops 5, 6, 10 and 20 in bucket order, and freeing drops 30 last. Sorting makes
        // the check independent of that order.
        std::sort(dropped.begin(), dropped.end());
        EXPECT_EQ(dropped, (std::vector<uint64_t>{1, 2, 4, 5, 6, 10, 20, 30})) << flags;
    }
}

TEST(HashTable, ThreadsFillAnAtomicTableWithoutLosses) {
    constexpr uint64_t keys = 5000;
    std::atomic<HashTable*> shared = nullptr;
    std::atomic<uint64_t> inserted = 0;
    InThreads(4, [&](int thread) {
        // All four threads race to create the table, and each must end up with the same one.
        HashTable* table =
            HashTable_AllocOnce(&shared, 256, HASH_INT_KEY | HASH_FLAG_ATOMIC, nullptr);
        EXPECT_EQ(table, shared);
        for (uint64_t i = 0; i < keys; i++) {
            inserted += HashTable_Insert(table, Word(i), Word(i * 4 + thread));
            void* value = nullptr;
            EXPECT_TRUE(HashTable_Lookup(table, Word(i), &value));
            // Whichever thread wins, dividing its value by 4 gives the key back: thread 2 stores
            // 30 for key 7, and 30 / 4 is 7. Each key has one winner, so the successful inserts
            // add up to 5000.
            EXPECT_EQ(reinterpret_cast<uint64_t>(value) / 4, i);
        }
    });
    EXPECT_EQ(inserted, keys);
    void** values;
    size_t count;
    HashTable_ToArray(shared, &values, &count);
    EXPECT_EQ(count, keys);
    free(values);
    HashTable_Free(shared);
}

TEST(HashTableDeathTest, BucketsComeInPowersOfTwo) {
    EXPECT_DEATH(HashTable_Alloc(0, 0, nullptr), "HashTable_Alloc only takes powers of 2");
    EXPECT_DEATH(PtrHash_Alloc(12), "PtrHash_Alloc only takes powers of 2");
}

TEST(PtrHash, HoldsTheCallersRecords) {
    PtrHash* table = PtrHash_Alloc(4);
    EXPECT_EQ(PtrHash_AllocSize(table), 24U + 4 * 8);
    // The table keeps the addresses of these records, so the vector must not be resized while they
    // are in it.
    std::vector<PtrHashEntry> records(20);
    for (size_t i = 0; i < records.size(); i++) {
        records[i].key = Word(i);
        EXPECT_TRUE(PtrHash_Insert(table, &records[i]));
    }
    PtrHashEntry again = {nullptr, Word(3)};
    EXPECT_FALSE(PtrHash_Insert(table, &again));
    EXPECT_EQ(PtrHash_Lookup(table, Word(3)), &records[3]);
    EXPECT_TRUE(PtrHash_Delete(table, Word(3)));
    EXPECT_EQ(PtrHash_LookupAndDelete(table, Word(3)), nullptr);

    // Each record is unlinked and wiped during the walk, so PtrHash_ForEach must have read the way
    // to the next record before it calls this.
    const auto remove = [](PtrHashEntry* entry, void* data) {
        EXPECT_TRUE(PtrHash_Delete(static_cast<PtrHash*>(data), entry->key));
        *entry = {};
        return 0;
    };
    EXPECT_EQ(PtrHash_ForEach(table, remove, table), 0);
    EXPECT_EQ(PtrHash_GetNumElements(table), 0U);
    PtrHash_Free(table);
}

}  // namespace
