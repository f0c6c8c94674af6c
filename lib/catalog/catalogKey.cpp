#include "catalog/catalogKey.h"

#include "base/owned.h"

namespace HrbLib {

bool CatalogKey::FromBytes(const std::string& bytes, CatalogKey& key) {
    if (bytes.size() < sizeof key) {
        return false;
    }
    memcpy(&key, bytes.data(), sizeof key);
    return true;
}

std::string CatalogKey::Bytes() const {
    return {reinterpret_cast<const char*>(this), sizeof *this};
}

std::string CatalogKey::ToString() const {
    const Owned<char> text(UUID_ConvertToText(&mUuid));
    return std::string(1, static_cast<char>(mType)) + ":" + (text != nullptr ? text.get() : "");
}

uint64_t CatalogKey::Hash() const {
    constexpr uint64_t factor = 0xC6A4A7935BD1E995;
    uint64_t words[2];
    static_assert(sizeof words == sizeof mUuid);
    memcpy(words, &mUuid, sizeof words);
    uint64_t hash = 0;
    for (uint64_t word : words) {
        word *= factor;
        word ^= word >> 47;
        word *= factor;
        hash = (hash ^ word) * factor + 0xE6546B64;
    }
    return hash;
}

bool CatalogKey::FilterKey(const CatalogKey& key) {
    return key.mType != kDisk;
}

}  // namespace HrbLib
