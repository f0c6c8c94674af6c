// What an entry of the catalog is about: 20 bytes, stored as they lie in memory.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string>

#include "system/uuid.h"

namespace HrbLib {

class CatalogKey {
public:
    enum EType : uint8_t {
        kNone = '!',
        kDisk = 'd',
    };

    CatalogKey() : mType(kNone), mUuid{} {}
    CatalogKey(EType type, const UUID& uuid) : mType(type), mUuid(uuid) {}

    EType Type() const {
        return mType;
    }
    const UUID& Uuid() const {
        return mUuid;
    }
    // As it is stored. FALSE when there are fewer than 20 bytes; more are ignored.
    static bool FromBytes(const std::string& bytes, CatalogKey& key);
    std::string Bytes() const;
    // For messages: the type, ":" and the identifier in its spaced form.
    std::string ToString() const;
    // Names the lock files that all hosts share, so it must never change.
    uint64_t Hash() const;
    // Whether the catalog has no use for this kind of key.
    static bool FilterKey(const CatalogKey& key);

    // The type takes no part in these.
    bool operator==(const CatalogKey& other) const {
        return memcmp(&mUuid, &other.mUuid, sizeof mUuid) == 0;
    }
    bool operator<(const CatalogKey& other) const {
        return memcmp(&mUuid, &other.mUuid, sizeof mUuid) < 0;
    }

private:
    EType mType;
    uint8_t mReserved[3] = {};
    UUID mUuid;
};
static_assert(sizeof(CatalogKey) == 20);

}  // namespace HrbLib

template <>
struct std::hash<HrbLib::CatalogKey> {
    size_t operator()(const HrbLib::CatalogKey& key) const {
        return key.Hash();
    }
};
