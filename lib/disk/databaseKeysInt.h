// The keys of the disk database that mean something to the library, a row a key: what becomes of
// them in a chain, a copy, a child or a combine. A companion that keeps a key of its own adds its
// row here and nowhere else. All other keys are the host's: they are read from the nearest link
// that has them, copied, and kept by a combine.
#pragma once

#include <cstdint>

// --- In a chain. "Partial" is one whose parents aren't open.

constexpr uint32_t DBKEY_PER_LINK = 1 << 0;      // read from the disk itself alone
constexpr uint32_t DBKEY_MAY_MISS = 1 << 1;      // on a partial chain a miss is no failure
constexpr uint32_t DBKEY_SET_PARTIAL = 1 << 2;   // may be set on a partial chain
constexpr uint32_t DBKEY_NOT_COMBINED = 1 << 3;  // stays out of the link that a combine writes to

// --- In copies and children

constexpr uint32_t DBKEY_COMPANION = 1 << 4;   // belongs to what is attached to one disk
constexpr uint32_t DBKEY_CHILD = 1 << 5;       // a child on the hypervisor's volumes takes it over
constexpr uint32_t DBKEY_LINK_COPY = 1 << 6;   // the copy of a single link takes it over
constexpr uint32_t DBKEY_DEVICE_MAP = 1 << 7;  // so does that of a map of a raw device
constexpr uint32_t DBKEY_LINK_KEEPS_OWN = 1 << 8;  // but not over its own
constexpr uint32_t DBKEY_KEEPS_OWN = 1 << 9;       // nor does the copy of a whole disk

// As the copy flag of a key that no copy takes over.
constexpr uint32_t DBKEY_NEVER_COPIED = UINT32_MAX;

struct DatabaseKey {
    const char* name;  // of a row for many keys, what they begin with and a '*'
    uint32_t rules;
    uint32_t copyFlag = 0;    // DiskLib_DBCopy takes the key over only with this flag; 0: always
    uint32_t minVersion = 1;  // of a descriptor that holds the key
};

// The row of a key, whatever its case; one without rules for the host's own.
const DatabaseKey& DatabaseKeyOf(const char* name);
// The names that have a rule, ending with NULL.
const char* const* DatabaseKeysWith(uint32_t rule);
