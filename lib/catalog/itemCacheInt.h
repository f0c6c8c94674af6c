// The changes of the catalog that are newer than its tidy, by their keys. Any thread may use it.
#pragma once

#include <cstdint>
#include <queue>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "catalog/catalogKey.h"
#include "catalog/shard_item.pb.h"

namespace HrbLib {

struct CacheItem {
    uint32_t pts;
    ::Proto::EShardAction action;
    std::string value;  // the record, serialized
};

// What the changes of a key amount to.
enum class KeyState {
    Untouched,  // the tidy knows
    Present,
    Removed,
};

struct KeyOutcome {
    KeyState state = KeyState::Untouched;
    std::string value;  // when present
};

// One change of a disk that says what is there now.
struct KeyChange {
    CatalogKey key;
    uint32_t pts;
    ::Proto::EShardAction action;  // Add, Update, MoveOut or Remove
};

class ItemCache {
public:
    // A change that hasn't been told yet.
    struct Notice {
        CatalogKey key;
        CacheItem item;
    };

    // An item that is there already is left out.
    void Add(const CatalogKey& key, CacheItem item);
    void Clear();
    // For a tidy that holds all changes up to this stamp.
    void Rebase(uint32_t pts);

    // As of the stamp.
    KeyOutcome Find(const CatalogKey& key, uint32_t pts) const;
    std::unordered_map<CatalogKey, KeyOutcome> All(uint32_t pts) const;

    // All changes with stamps from `first` to `last`, by their stamps.
    std::vector<KeyChange> Changes(uint32_t first, uint32_t last) const;

    // Takes the oldest notice up to the stamp. FALSE when there is none.
    bool TakeNotice(uint32_t pts, Notice& notice);
    void PutBack(const Notice& notice);
    // Whether notices went with a tidy that took their items over, so that all of the tidy has to
    // be told; asking takes the answer back.
    bool TakeReplay();
    void PutBackReplay();

private:
    struct Due {
        uint32_t pts;
        CatalogKey key;

        bool operator<(const Due& other) const {
            return pts > other.pts;  // the oldest on top
        }
    };

    mutable std::shared_mutex mMutex;
    std::unordered_map<CatalogKey, std::vector<CacheItem>> mItems;  // each in the order of stamps
    std::priority_queue<Due> mDue;
    bool mReplay = false;
};

}  // namespace HrbLib
