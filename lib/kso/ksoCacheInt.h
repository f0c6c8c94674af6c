// The records of a sys-info cache file, and how to get at them.
#pragma once

#include <cstdint>

#include "kso/ksoCache.h"
#include "kso/ksoParamList.h"

// What a call was recorded with, from its last argument to its first.
struct [[gnu::packed]] KsoCacheArgument {
    uint32_t previous;
    uint32_t param;  // a KSO_Param whose string stands at its offset of the file
};

struct [[gnu::packed]] KsoCacheGet {
    uint32_t arguments;
    uint32_t status;
    uint32_t data;
    uint32_t next;
};

struct [[gnu::packed]] KsoCacheList {
    uint32_t arguments;
    uint32_t status;
    uint32_t firstInstance;
    uint32_t instances;
    uint32_t next;
};

struct [[gnu::packed]] KsoCacheInstance {
    uint32_t unused;
    uint32_t param;
    uint32_t next;
};

// KSO_Type, KSO_Field and KSO_Element with offsets in place of addresses.
struct [[gnu::packed]] KsoCacheType {
    uint64_t name;
    uint32_t kind;
    uint32_t size;
    uint64_t text;
    uint64_t countOrElementType;
    uint64_t partsOrElementTypeId;
    uint32_t attribute;
};

struct [[gnu::packed]] KsoCacheField {
    uint64_t name;
    uint64_t type;
    uint32_t typeId;
    uint32_t offset;
    uint64_t description;
};

struct [[gnu::packed]] KsoCacheElement {
    uint64_t name;
    int64_t value;
    uint64_t description;
};

static_assert(sizeof(KsoCacheArgument) == 8 && sizeof(KsoCacheGet) == 16 &&
              sizeof(KsoCacheList) == 20 && sizeof(KsoCacheInstance) == 12 &&
              sizeof(KsoCacheType) == 44 && sizeof(KsoCacheField) == 32 &&
              sizeof(KsoCacheElement) == 24);

// What stands at an offset of the open file; NULL for offset 0, which means none, and when not all
// of it lies before the main header. Nothing else follows an offset.
const void* KsoCacheBytes(uint64_t offset, uint64_t size);

template <typename Record>
const Record* KsoCacheRecord(uint64_t offset) {
    static_assert(alignof(Record) == 1);
    return static_cast<const Record*>(KsoCacheBytes(offset, sizeof(Record)));
}

// Writes a message for the user to standard error when the log level is at least this one.
[[gnu::format(printf, 3, 4)]] void KsoCacheReport(int32_t level, const char* function,
                                                  const char* format, ...);
