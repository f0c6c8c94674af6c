// Hash tables over records of the caller's, which the table never allocates or frees. One thread at
// a time.
#pragma once

#include <cstddef>
#include <cstdint>

struct PtrHash;

extern "C" {

// What the records begin with.
struct PtrHashEntry {
    PtrHashEntry* next;
    const void* key;
};

typedef int (*PtrHashForEachCallback)(PtrHashEntry* entry, void* clientData);

// The number of buckets must be a power of two.
PtrHash* PtrHash_Alloc(uint32_t buckets);
// The bytes that the table takes.
size_t PtrHash_AllocSize(const PtrHash* table);
void PtrHash_Free(PtrHash* table);

PtrHashEntry* PtrHash_Lookup(const PtrHash* table, const void* key);
// FALSE, and nothing changed, when the entry's key is present.
bool PtrHash_Insert(PtrHash* table, PtrHashEntry* entry);
PtrHashEntry* PtrHash_LookupAndDelete(PtrHash* table, const void* key);
bool PtrHash_Delete(PtrHash* table, const void* key);
size_t PtrHash_GetNumElements(const PtrHash* table);
// Stops at the first result that isn't 0 and returns it. The callback may remove and free the entry
// that it is given.
int PtrHash_ForEach(PtrHash* table, PtrHashForEachCallback callback, void* clientData);
}
