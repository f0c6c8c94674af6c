/*
 * Keeps a dictionary of strings as a linked list, sorted by key in strcmp order, with each key
 * present once. Find serves lookup, insertion and removal alike by returning the link at which a
 * key is or belongs. The set owns its entries with their keys and values, and whoever adds or
 * removes an entry must keep `count` in step, because DDBEnumerate sizes its array by it.
 */
#include "base/ddb.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

// Holding the link rather than the entry makes the head of the list no special case.
struct Place {
    DDBEntry** link;  // what points, or would point, to the key's entry
    bool present;
};

// Stops at the first key that isn't smaller. With "a" and "c" in the list, "b" yields the link to
// "c", just where the new entry has to go in.
Place Find(DDBEntry** link, const char* key) {
    int order = 1;
    while (*link != nullptr && (order = strcmp((*link)->key, key)) < 0) {
        link = &(*link)->next;
    }
    return {link, *link != nullptr && order == 0};
}

// The key's value, which stays the set's, or NULL.
const char* Value(const DDB* ddb, const char* key) {
    if (ddb == nullptr) {
        return nullptr;
    }
    // Find wants a link it could change, so it gets a copy of the head. The place may point to
    // this local and must not outlive the function.
    DDBEntry* first = ddb->entries;
    const Place place = Find(&first, key);
    return place.present ? (*place.link)->value : nullptr;
}

// Doesn't touch `count`; that is left to the caller.
void Remove(DDBEntry** link) {
    DDBEntry* entry = *link;
    *link = entry->next;
    free(entry->key);
    free(entry->value);
    free(entry);
}

}  // namespace

DDB* DDBCreate() {
    return static_cast<DDB*>(UtilSafeCalloc0(1, sizeof(DDB)));
}

void DDBDestroy(DDB* ddb) {
    if (ddb == nullptr) {
        return;
    }
    while (ddb->entries != nullptr) {
        Remove(&ddb->entries);
    }
    free(ddb);
}

void DDBSet(DDB* ddb, const char* key, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // Formatted before anything changes, so that an argument may point to the very value being
    // replaced.
    Owned<char> value(Str_SafeVasprintf(nullptr, format, arguments));
    va_end(arguments);

    const Place place = Find(&ddb->entries, key);
    if (place.present) {
        DDBEntry* entry = *place.link;
        // An equal value changes and logs nothing. Otherwise the old value is logged first and
        // freed after.
        if (strcmp(entry->value, value.get()) != 0) {
            Log("DDB: \"%s\" = \"%s\" (was \"%s\")\n", key, value.get(), entry->value);
            free(entry->value);
            entry->value = value.release();
        }
        return;
    }
    auto* entry = static_cast<DDBEntry*>(UtilSafeMalloc0(sizeof(DDBEntry)));
    *entry = {UtilSafeStrdup0(key), value.release(), *place.link};
    *place.link = entry;
    ddb->count++;
    // Stops when the 32-bit count has wrapped round to 0.
    VERIFY(ddb->count != 0);
}

void DDBEntryRemove(DDB* ddb, const char* key) {
    const Place place = Find(&ddb->entries, key);
    if (place.present) {
        Remove(place.link);
        ddb->count--;
    }
}

// The caller owns the copy, so later changes to the set don't affect it.
char* DDBGet(const DDB* ddb, const char* key) {
    return UtilSafeStrdup0(Value(ddb, key));
}

// Numbers too large for the type keep their low bits: "4026531841" may stand for a negative one.
bool DDBGetUint32(const DDB* ddb, const char* key, uint32_t* value) {
    // An absent key or text without a leading number gives false and leaves `*value` as it was;
    // anything behind the number is ignored.
    const char* text = Value(ddb, key);
    return text != nullptr && sscanf(text, "%d", reinterpret_cast<int32_t*>(value)) == 1;
}

bool DDBGetUint64(const DDB* ddb, const char* key, uint64_t* value) {
    const char* text = Value(ddb, key);
    return text != nullptr && sscanf(text, "%lu", value) == 1;
}

char** DDBEnumerate(const DDB* ddb) {
    if (ddb == nullptr) {
        return nullptr;
    }
    VERIFY(ddb->count != UINT32_MAX);
    // The extra zeroed element is the NULL that ends the array. The caller owns both the array and
    // the copied keys.
    auto** keys = static_cast<char**>(UtilSafeCalloc0(size_t{ddb->count} + 1, sizeof(char*)));
    char** next = keys;
    for (const DDBEntry* entry = ddb->entries; entry != nullptr; entry = entry->next) {
        *next++ = UtilSafeStrdup0(entry->key);
    }
    return keys;
}

// NULL equals nothing, not even another NULL.
bool DDBCompare(const DDB* a, const DDB* b) {
    if (a == nullptr || b == nullptr || a->count != b->count) {
        return false;
    }
    const DDBEntry* other = b->entries;
    // Both lists are sorted, so the order of insertion doesn't matter, and equal counts keep
    // `other` from running out first.
    for (const DDBEntry* entry = a->entries; entry != nullptr; entry = entry->next) {
        if (strcmp(entry->key, other->key) != 0 || strcmp(entry->value, other->value) != 0) {
            return false;
        }
        other = other->next;
    }
    return true;
}

void DDBDumpToLog(const DDB* ddb) {
    if (ddb == nullptr) {
        return;
    }
    for (const DDBEntry* entry = ddb->entries; entry != nullptr; entry = entry->next) {
        Log("DDB: %20s = '%s'\n", entry->key, entry->value);
    }
}
