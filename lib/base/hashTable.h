// Maps from texts or integers to pointer-sized values.
//
// The number of buckets is chosen once, a power of two. A plain table belongs to one thread at a
// time. An atomic one may be searched, added to and have values replaced by many threads at once;
// entries are removed, and arrays taken, only while no other thread uses it. Running out of memory
// ends the process.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct HashTable;

extern "C" {

// The kind of key, and how the table deals with it.
constexpr uint32_t HASH_STRING_KEY = 0;
constexpr uint32_t HASH_ISTRING_KEY = 1;  // ignores case
constexpr uint32_t HASH_INT_KEY = 2;      // the pointer itself
constexpr uint32_t HASH_FLAG_ATOMIC = 0x08;
constexpr uint32_t HASH_FLAG_COPYKEY = 0x10;  // else texts must live as long as their entries

// One key with its value, as HashTableLookupOrInsert returns it. Only the value may be changed.
struct HashTableEntry {
    HashTableEntry* next;
    const void* key;
    std::atomic<void*> value;
};

typedef void (*HashTableFreeEntryFn)(void* value);
typedef int (*HashTableForEachCallback)(const void* key, void* value, void* clientData);

// Values that the table drops go to the free function, which may be NULL.
HashTable* HashTable_Alloc(uint32_t buckets, uint32_t flags, HashTableFreeEntryFn freeValue);
// The table in `variable`, made by the first of all callers.
HashTable* HashTable_AllocOnce(std::atomic<HashTable*>* variable, uint32_t buckets, uint32_t flags,
                               HashTableFreeEntryFn freeValue);
void HashTable_Free(HashTable* table);
void HashTable_FreeUnsafe(HashTable* table);
void HashTable_Clear(HashTable* table);

bool HashTable_Lookup(const HashTable* table, const void* key, void** value);
// The entry that has the key already, or NULL when the pair was added.
HashTableEntry* HashTableLookupOrInsert(HashTable* table, const void* key, void* value);
// FALSE, and nothing changed, when the key is present.
bool HashTable_Insert(HashTable* table, const void* key, void* value);
// The value that the table holds afterwards.
void* HashTable_LookupOrInsert(HashTable* table, const void* key, void* value);
// TRUE when a value was replaced.
bool HashTable_ReplaceOrInsert(HashTable* table, const void* key, void* value);
bool HashTable_ReplaceIfEqual(HashTable* table, const void* key, void* expected, void* value);
// The value goes to the caller, or without an out-pointer to the free function.
bool HashTable_LookupAndDelete(HashTable* table, const void* key, void** value);
bool HashTable_Delete(HashTable* table, const void* key);

size_t HashTable_GetNumElements(const HashTable* table);
// New arrays, freed by the caller; NULL for an empty table.
void HashTable_KeyArray(const HashTable* table, const void*** keys, size_t* count);
void HashTable_ToArray(const HashTable* table, void*** values, size_t* count);
// Stops at the first result that isn't 0 and returns it. The callback must not remove its entry.
int HashTable_ForEach(const HashTable* table, HashTableForEachCallback callback, void* clientData);
}
