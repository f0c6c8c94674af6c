#include "base/hashTable.h"

#include <ctype.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <bit>
#include <new>

#include "base/hashTableInt.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

// Each byte goes in with hash = rotate-left(hash ^ byte, 5). Four of them at a time come to the
// same and wait for each other only once.
template <typename Map>
uint32_t HashText(const void* key, const Map& map) {
    auto* text = static_cast<const unsigned char*>(key);
    const unsigned char* end = text + strlen(static_cast<const char*>(key));
    uint32_t hash = 0;
    for (; end - text >= 4; text += 4) {
        hash = std::rotl(hash, 20) ^ map(text[0]) << 20 ^ map(text[1]) << 15 ^ map(text[2]) << 10 ^
               map(text[3]) << 5;
    }
    for (; text != end; text++) {
        hash = std::rotl(hash ^ map(*text), 5);
    }
    return hash;
}

}  // namespace

struct HashTable {
    uint32_t buckets;
    uint32_t bits;
    uint32_t keyKind;
    bool atomic;
    bool copyKeys;
    HashTableFreeEntryFn freeValue;
    std::atomic<HashTableEntry*>* heads;
    std::atomic<size_t> count;

    uint32_t BucketOf(const void* key) const {
        switch (keyKind) {
            case HASH_STRING_KEY:
                return FoldHash(HashText(key, [](unsigned char c) { return uint32_t{c}; }), bits);
            case HASH_ISTRING_KEY:
                return FoldHash(
                    HashText(key,
                             [](unsigned char c) { return static_cast<uint32_t>(tolower(c)); }),
                    bits);
            case HASH_INT_KEY:
                return FoldHash(HashWord(key), bits);
            default:
                NOT_REACHED();
        }
    }

    bool Matches(const void* a, const void* b) const {
        switch (keyKind) {
            case HASH_STRING_KEY:
                return strcmp(static_cast<const char*>(a), static_cast<const char*>(b)) == 0;
            case HASH_ISTRING_KEY:
                return strcasecmp(static_cast<const char*>(a), static_cast<const char*>(b)) == 0;
            default:
                return a == b;
        }
    }

    HashTableEntry* Search(HashTableEntry* entry, const void* key) const {
        while (entry != nullptr && !Matches(entry->key, key)) {
            entry = entry->next;
        }
        return entry;
    }

    HashTableEntry* Find(const void* key) const {
        return Search(heads[BucketOf(key)].load(std::memory_order_acquire), key);
    }

    HashTableEntry* NewEntry(const void* key, void* value) const {
        if (copyKeys) {
            key = UtilSafeStrdup0(static_cast<const char*>(key));
        }
        return new (UtilSafeMalloc0(sizeof(HashTableEntry))) HashTableEntry{nullptr, key, value};
    }

    void FreeEntry(HashTableEntry* entry) const {
        if (copyKeys) {
            free(const_cast<void*>(entry->key));
        }
        free(entry);
    }

    void Drop(void* value) const {
        if (freeValue != nullptr) {
            freeValue(value);
        }
    }

    // The entry that was there, or NULL after a new one was added.
    HashTableEntry* FindOrInsert(const void* key, void* value) {
        std::atomic<HashTableEntry*>& head = heads[BucketOf(key)];
        HashTableEntry* prepared = nullptr;
        HashTableEntry* first = head.load(std::memory_order_acquire);
        for (;;) {
            if (HashTableEntry* found = Search(first, key)) {
                if (prepared != nullptr) {
                    FreeEntry(prepared);
                }
                return found;
            }
            if (prepared == nullptr) {
                prepared = NewEntry(key, value);
            }
            prepared->next = first;
            if (!atomic) {
                head.store(prepared, std::memory_order_relaxed);
                count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
                return nullptr;
            }
            // Another thread that got in first may have brought the same key.
            if (head.compare_exchange_strong(first, prepared)) {
                count++;
                return nullptr;
            }
        }
    }

    // A new array with one word of each entry.
    template <typename Word, typename Get>
    void ToArray(Word** array, size_t* size, const Get& get) const {
        *size = count;
        *array = nullptr;
        if (*size == 0) {
            return;
        }
        *array = static_cast<Word*>(UtilSafeCalloc0(*size, sizeof(Word)));
        Word* next = *array;
        for (uint32_t i = 0; i < buckets; i++) {
            for (const HashTableEntry* entry = heads[i]; entry != nullptr; entry = entry->next) {
                *next++ = get(entry);
            }
        }
    }
};

HashTable* HashTable_Alloc(uint32_t buckets, uint32_t flags, HashTableFreeEntryFn freeValue) {
    const uint32_t bits = BucketBits(buckets, "HashTable_Alloc");
    return new HashTable{
        .buckets = buckets,
        .bits = bits,
        .keyKind = flags & 0x7,
        .atomic = (flags & HASH_FLAG_ATOMIC) != 0,
        .copyKeys = (flags & HASH_FLAG_COPYKEY) != 0,
        .freeValue = freeValue,
        .heads = new std::atomic<HashTableEntry*>[buckets] {},
        .count = 0,
    };
}

HashTable* HashTable_AllocOnce(std::atomic<HashTable*>* variable, uint32_t buckets, uint32_t flags,
                               HashTableFreeEntryFn freeValue) {
    HashTable* installed = variable->load(std::memory_order_acquire);
    if (installed == nullptr) {
        HashTable* table = HashTable_Alloc(buckets, flags, freeValue);
        if (variable->compare_exchange_strong(installed, table)) {
            return table;
        }
        HashTable_FreeUnsafe(table);
    }
    return installed;
}

void HashTable_Free(HashTable* table) {
    if (table != nullptr) {
        HashTable_Clear(table);
        delete[] table->heads;
        delete table;
    }
}

void HashTable_FreeUnsafe(HashTable* table) {
    HashTable_Free(table);
}

void HashTable_Clear(HashTable* table) {
    table->count = 0;
    for (uint32_t i = 0; i < table->buckets; i++) {
        while (HashTableEntry* entry = table->heads[i]) {
            table->heads[i] = entry->next;
            void* value = entry->value;
            table->FreeEntry(entry);
            table->Drop(value);
        }
    }
}

bool HashTable_Lookup(const HashTable* table, const void* key, void** value) {
    const HashTableEntry* entry = table->Find(key);
    if (entry != nullptr && value != nullptr) {
        *value = entry->value.load(std::memory_order_acquire);
    }
    return entry != nullptr;
}

HashTableEntry* HashTableLookupOrInsert(HashTable* table, const void* key, void* value) {
    return table->FindOrInsert(key, value);
}

bool HashTable_Insert(HashTable* table, const void* key, void* value) {
    return table->FindOrInsert(key, value) == nullptr;
}

void* HashTable_LookupOrInsert(HashTable* table, const void* key, void* value) {
    const HashTableEntry* entry = table->FindOrInsert(key, value);
    return entry == nullptr ? value : entry->value.load(std::memory_order_acquire);
}

bool HashTable_ReplaceOrInsert(HashTable* table, const void* key, void* value) {
    HashTableEntry* entry = table->FindOrInsert(key, value);
    if (entry != nullptr) {
        table->Drop(entry->value.exchange(value));
    }
    return entry != nullptr;
}

bool HashTable_ReplaceIfEqual(HashTable* table, const void* key, void* expected, void* value) {
    HashTableEntry* entry = table->Find(key);
    void* current = expected;
    if (entry == nullptr || !entry->value.compare_exchange_strong(current, value)) {
        return false;
    }
    table->Drop(expected);
    return true;
}

bool HashTable_LookupAndDelete(HashTable* table, const void* key, void** value) {
    std::atomic<HashTableEntry*>& head = table->heads[table->BucketOf(key)];
    HashTableEntry* previous = nullptr;
    HashTableEntry* entry = head;
    while (entry != nullptr && !table->Matches(entry->key, key)) {
        previous = entry;
        entry = entry->next;
    }
    if (entry == nullptr) {
        return false;
    }
    if (previous == nullptr) {
        head = entry->next;
    } else {
        previous->next = entry->next;
    }
    table->count--;
    void* dropped = entry->value;
    table->FreeEntry(entry);
    if (value != nullptr) {
        *value = dropped;
    } else {
        table->Drop(dropped);
    }
    return true;
}

bool HashTable_Delete(HashTable* table, const void* key) {
    return HashTable_LookupAndDelete(table, key, nullptr);
}

size_t HashTable_GetNumElements(const HashTable* table) {
    return table->count;
}

void HashTable_KeyArray(const HashTable* table, const void*** keys, size_t* count) {
    table->ToArray(keys, count, [](const HashTableEntry* entry) { return entry->key; });
}

void HashTable_ToArray(const HashTable* table, void*** values, size_t* count) {
    table->ToArray(values, count, [](const HashTableEntry* entry) { return entry->value.load(); });
}

int HashTable_ForEach(const HashTable* table, HashTableForEachCallback callback, void* clientData) {
    for (uint32_t i = 0; i < table->buckets; i++) {
        for (HashTableEntry* entry = table->heads[i]; entry != nullptr; entry = entry->next) {
            if (const int result = callback(entry->key, entry->value, clientData)) {
                return result;
            }
        }
    }
    return 0;
}
