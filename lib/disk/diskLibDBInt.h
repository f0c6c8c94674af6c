// The disk database of an open disk. `wholeChain`: refuse on a partial chain; `delayed`: write with
// the next change.
#pragma once

#include "disk/diskLib.h"

// Declares the calls by which library code works on a disk's entries with explicit chain and delay
// flags, which the public DiskLib_ functions fill in themselves. Strings and hash tables that they
// return are the caller's to free.
struct HashTable;

extern "C" {

// Test the string even after a success, since it is null for an absent key.
DiskLibError DiskLibDBGet(DiskLibHandle handle, const char* key, bool wholeChain, char** value);
DiskLibError DiskLibDBSet(DiskLibHandle handle, const char* key, const char* value, bool wholeChain,
                          bool delayed);
DiskLibError DiskLibDBRemove(DiskLibHandle handle, const char* key, bool delayed);
bool DiskLibDBGetUint32(DiskLibHandle handle, const char* key, bool wholeChain, uint32_t* value);
DiskLibError DiskLibDBCopyEntry(DiskLibHandle source, DiskLibHandle destination, const char* key,
                                bool wholeChain, bool delayed);
DiskLibError DiskLibDBCopy(DiskLibHandle source, DiskLibHandle destination, bool allDelayed,
                           uint32_t copyFlags);
// Takes a path, not a handle, because it opens and closes each disk of the chain itself.
DiskLibError DiskLibChainDBSet(const char* path, const char* key, const char* value, bool baseOnly);
HashTable* DiskLibDelimitedStringToHashTable(const char* text, char delimiter, bool stripSpif);
char* DiskLibHashTableToDelimitedString(const HashTable* items, char delimiter);
DiskLibError DiskLibIsDirty(DiskLibHandle handle, bool* dirty);
DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle handle, const char* filter, bool* dirty);
DiskLibError DiskLibIsDeletable(DiskLibHandle handle, const char* key, bool wholeChain,
                                bool* deletable);
}
