/*
 * Keeps the caller's records in singly linked chains, one per bucket, with the bucket picked by
 * the folded hash of the key. Lookup, insertion and removal share one walk, LinkTo, which yields
 * the link that points to an entry rather than the entry, so removal needs no special case for the
 * head of a chain. The count moves with each insertion and removal.
 */
#include "base/ptrHash.h"

#include "base/hashTableInt.h"

struct PtrHash {
    uint32_t bits;
    uint32_t buckets;
    PtrHashEntry** heads;
    size_t count;

    // The link that points to the entry with the key, or the one at the end of its chain.
    PtrHashEntry** LinkTo(const void* key) const {
        PtrHashEntry** link = &heads[FoldHash(HashWord(key), bits)];
        while (*link != nullptr && (*link)->key != key) {
            link = &(*link)->next;
        }
        return link;
    }
};

PtrHash* PtrHash_Alloc(uint32_t buckets) {
    // The empty braces start each chain out as null, which is what ends the walk in LinkTo.
    const uint32_t bits = BucketBits(buckets, "PtrHash_Alloc");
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
    // LinkTo stopped at the end of the chain; the new entry goes to the front, so the bucket is
    // computed again.
    PtrHashEntry** head = &table->heads[FoldHash(HashWord(entry->key), table->bits)];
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
            // Read before the call, because the callback may free the entry. It must leave the
            // following one in place, which is visited next.
            PtrHashEntry* next = entry->next;
            if (const int result = callback(entry, clientData)) {
                return result;
            }
            entry = next;
        }
    }
    return 0;
}
