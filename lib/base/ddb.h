// Sets of keys with one text each, kept in the byte order of the keys: a disk's database, and other
// metadata and options.
//
// A set has one owner, who serialises access. Running out of memory ends the process.
#pragma once

#include <cstdint>

#include "platform/log.h"

extern "C" {

struct DDBEntry {
    char* key;
    char* value;
    DDBEntry* next;
};

// The entries may be walked; only the functions below change them.
struct DDB {
    DDBEntry* entries;
    uint32_t count;
};

DDB* DDBCreate();
void DDBDestroy(DDB* ddb);

// Any value that comes from elsewhere goes in as ("%s", value).
void DDBSet(DDB* ddb, const char* key, const char* format, ...) QUELLIXER_PRINTF(3, 4);
void DDBEntryRemove(DDB* ddb, const char* key);

// A new copy, freed by the caller, or NULL when the key is absent.
char* DDBGet(const DDB* ddb, const char* key);
// FALSE when the key is absent or its value doesn't begin with a number.
bool DDBGetUint32(const DDB* ddb, const char* key, uint32_t* value);
bool DDBGetUint64(const DDB* ddb, const char* key, uint64_t* value);
// New copies of all keys in a new array that ends with NULL. The caller frees each of them.
char** DDBEnumerate(const DDB* ddb);

// Whether both hold the same keys with the same values; FALSE for a missing set.
bool DDBCompare(const DDB* a, const DDB* b);
void DDBDumpToLog(const DDB* ddb);
}
