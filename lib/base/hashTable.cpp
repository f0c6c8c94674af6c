#include "base/hashTable.h"

#include <ctype.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <bit>
#include <new>

#include "base/util.h"
#include "base/verify.h"

namespace {

struct Entry {
    Entry* next;
    const void* key;
    std::atomic<void*> value;
};

uint32_t HashInteger(const void* key) {
    const auto word = reinterpret_cast<uint64_t>(key);
    return static_cast<uint32_t>((word >> 32) ^ word) * 48271U;
}

template <typename Map>
uint32_t HashText(const void* key, const Map& map) {
    uint32_t hash = 0;
    for (auto* text = static_cast<const unsigned char*>(key); *text != 0; text++) {
        hash = std::rotl(hash ^ map(*text), 5);
    }
    return hash;
}

uint32_t Fold(uint32_t hash, uint32_t bits) {
    if (bits == 0) {
        return 0;
    }
    const uint32_t mask = (1U << bits) - 1;
    while (hash > mask) {
        hash = (hash >> bits) ^ (hash & mask);
    }
    return hash;
}

uint32_t BitsOf(uint32_t buckets, const char* caller) {
    if (!std::has_single_bit(buckets)) {
        Panic("%s only takes powers of 2 \n", caller);
    }
    return static_cast<uint32_t>(std::countr_zero(buckets));
}

}  // namespace

struct HashTable {
    uint32_t buckets;
    uint32_t bits;
    uint32_t keyKind;
    bool atomic;
    bool copyKeys;
    HashTableFreeEntryFn freeValue;
    std::atomic<Entry*>* heads;
    std::atomic<size_t> count;

    uint32_t BucketOf(const void* key) const {
        switch (keyKind) {
            case HASH_STRING_KEY:
                return Fold(HashText(key, [](unsigned char c) { return uint32_t{c}; }), bits);
            case HASH_ISTRING_KEY:
                return Fold(
                    HashText(key,
                             [](unsigned char c) { return static_cast<uint32_t>(tolower(c)); }),
                    bits);
            case HASH_INT_KEY:
                return Fold(HashInteger(key), bits);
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

    Entry* Search(Entry* entry, const void* key) const {
        while (entry != nullptr && !Matches(entry->key, key)) {
            entry = entry->next;
        }
        return entry;
    }

    Entry* Find(const void* key) const {
        return Search(heads[BucketOf(key)].load(std::memory_order_acquire), key);
    }

    Entry* NewEntry(const void* key, void* value) const {
        if (copyKeys) {
            key = UtilSafeStrdup0(static_cast<const char*>(key));
        }
        return new (UtilSafeMalloc0(sizeof(Entry))) Entry{nullptr, key, value};
    }

    void FreeEntry(Entry* entry) const {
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
    Entry* FindOrInsert(const void* key, void* value) {
        std::atomic<Entry*>& head = heads[BucketOf(key)];
        Entry* prepared = nullptr;
        Entry* first = head.load(std::memory_order_acquire);
        for (;;) {
            if (Entry* found = Search(first, key)) {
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

    template <typename Use>
    void ForEachEntry(const Use& use) const {
        for (uint32_t i = 0; i < buckets; i++) {
            for (Entry* entry = heads[i]; entry != nullptr; entry = entry->next) {
                use(entry);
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
        ForEachEntry([&](const Entry* entry) { *next++ = get(entry); });
    }
};

HashTable* HashTable_Alloc(uint32_t buckets, uint32_t flags, HashTableFreeEntryFn freeValue) {
    const uint32_t bits = BitsOf(buckets, "HashTable_Alloc");
    return new HashTable{
        .buckets = buckets,
        .bits = bits,
        .keyKind = flags & 0x7,
        .atomic = (flags & HASH_FLAG_ATOMIC) != 0,
        .copyKeys = (flags & HASH_FLAG_COPYKEY) != 0,
        .freeValue = freeValue,
        .heads = new std::atomic<Entry*>[buckets] {},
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
        while (Entry* entry = table->heads[i]) {
            table->heads[i] = entry->next;
            void* value = entry->value;
            table->FreeEntry(entry);
            table->Drop(value);
        }
    }
}

bool HashTable_Lookup(const HashTable* table, const void* key, void** value) {
    const Entry* entry = table->Find(key);
    if (entry != nullptr && value != nullptr) {
        *value = entry->value.load(std::memory_order_acquire);
    }
    return entry != nullptr;
}

bool HashTable_Insert(HashTable* table, const void* key, void* value) {
    return table->FindOrInsert(key, value) == nullptr;
}

void* HashTable_LookupOrInsert(HashTable* table, const void* key, void* value) {
    const Entry* entry = table->FindOrInsert(key, value);
    return entry == nullptr ? value : entry->value.load(std::memory_order_acquire);
}

bool HashTable_ReplaceOrInsert(HashTable* table, const void* key, void* value) {
    Entry* entry = table->FindOrInsert(key, value);
    if (entry != nullptr) {
        table->Drop(entry->value.exchange(value));
    }
    return entry != nullptr;
}

bool HashTable_ReplaceIfEqual(HashTable* table, const void* key, void* expected, void* value) {
    Entry* entry = table->Find(key);
    void* current = expected;
    if (entry == nullptr || !entry->value.compare_exchange_strong(current, value)) {
        return false;
    }
    table->Drop(expected);
    return true;
}

bool HashTable_LookupAndDelete(HashTable* table, const void* key, void** value) {
    std::atomic<Entry*>& head = table->heads[table->BucketOf(key)];
    Entry* previous = nullptr;
    Entry* entry = head;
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
    table->ToArray(keys, count, [](const Entry* entry) { return entry->key; });
}

void HashTable_ToArray(const HashTable* table, void*** values, size_t* count) {
    table->ToArray(values, count, [](const Entry* entry) { return entry->value.load(); });
}

int HashTable_ForEach(const HashTable* table, HashTableForEachCallback callback, void* clientData) {
    for (uint32_t i = 0; i < table->buckets; i++) {
        for (Entry* entry = table->heads[i]; entry != nullptr; entry = entry->next) {
            if (const int result = callback(entry->key, entry->value, clientData)) {
                return result;
            }
        }
    }
    return 0;
}

struct PtrHash {
    uint32_t bits;
    uint32_t buckets;
    PtrHashEntry** heads;
    size_t count;

    // The link that points to the entry with the key, or the one at the end of its chain.
    PtrHashEntry** LinkTo(const void* key) const {
        PtrHashEntry** link = &heads[Fold(HashInteger(key), bits)];
        while (*link != nullptr && (*link)->key != key) {
            link = &(*link)->next;
        }
        return link;
    }
};

PtrHash* PtrHash_Alloc(uint32_t buckets) {
    const uint32_t bits = BitsOf(buckets, "PtrHash_Alloc");
    return new PtrHash{bits, buckets, new PtrHashEntry* [buckets] {}, 0};
}

size_t PtrHash_AllocSize(const PtrHash* table) {
    return sizeof *table + table->buckets * sizeof(PtrHashEntry*);
}

void PtrHash_Free(PtrHash* table) {
    if (table != nullptr) {
        delete[] table->heads;
        delete table;
    }
}

PtrHashEntry* PtrHash_Lookup(const PtrHash* table, const void* key) {
    return *table->LinkTo(key);
}

bool PtrHash_Insert(PtrHash* table, PtrHashEntry* entry) {
    if (*table->LinkTo(entry->key) != nullptr) {
        return false;
    }
    PtrHashEntry** head = &table->heads[Fold(HashInteger(entry->key), table->bits)];
    entry->next = *head;
    *head = entry;
    table->count++;
    return true;
}

PtrHashEntry* PtrHash_LookupAndDelete(PtrHash* table, const void* key) {
    PtrHashEntry** link = table->LinkTo(key);
    PtrHashEntry* entry = *link;
    if (entry != nullptr) {
        *link = entry->next;
        table->count--;
    }
    return entry;
}

bool PtrHash_Delete(PtrHash* table, const void* key) {
    return PtrHash_LookupAndDelete(table, key) != nullptr;
}

size_t PtrHash_GetNumElements(const PtrHash* table) {
    return table->count;
}

int PtrHash_ForEach(PtrHash* table, PtrHashForEachCallback callback, void* clientData) {
    for (uint32_t i = 0; i < table->buckets; i++) {
        for (PtrHashEntry* entry = table->heads[i]; entry != nullptr;) {
            PtrHashEntry* next = entry->next;
            if (const int result = callback(entry, clientData)) {
                return result;
            }
            entry = next;
        }
    }
    return 0;
}
