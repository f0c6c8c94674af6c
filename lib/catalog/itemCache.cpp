/*
 * Holds the changes of each key in the order of their stamps and works out from them what the key
 * amounts to at a given stamp. Add also queues a notice of just stamp and key, and TakeNotice
 * later looks the item up again in the map. Rebase drops what a tidy has taken over and sets a
 * flag for a full replay when untold notices go with it. Readers share the mutex; writers hold it
 * alone.
 */
#include "catalog/itemCacheInt.h"

#include <algorithm>
#include <mutex>

namespace HrbLib {

namespace {

KeyOutcome OutcomeOf(const std::vector<CacheItem>& items, uint32_t pts) {
    KeyState state = KeyState::Untouched;
    const std::string* value = nullptr;
    for (const CacheItem& item : items) {
        // The items are in the order of stamps, so the first later one ends the walk. With Add at
        // 5, Remove at 8 and Update at 9, stamp 6 gives Present, while 8 and 9 both give Removed.
        if (item.pts > pts) {
            break;
        }
        switch (item.action) {
            case ::Proto::kShardActionUpdate:
                if (state == KeyState::Removed) {
                    break;  // its writer missed the removal
                }
                [[fallthrough]];
            case ::Proto::kShardActionAdd:
                state = KeyState::Present;
                value = &item.value;
                break;
            case ::Proto::kShardActionMoveOut:
            case ::Proto::kShardActionRemove:
                state = KeyState::Removed;
                value = nullptr;
                break;
            default:  // written by a later version
                break;
        }
    }
    return {state, value != nullptr ? *value : std::string()};
}

}  // namespace

void ItemCache::Add(const CatalogKey& key, CacheItem item) {
    const std::unique_lock lock(mMutex);
    std::vector<CacheItem>& items = mItems[key];
    // Inserting at the lower bound keeps the list sorted, which OutcomeOf and the search in
    // TakeNotice rely on. A second item with the same stamp adds no second notice either.
    const auto place = std::ranges::lower_bound(items, item.pts, {}, &CacheItem::pts);
    if (place == items.end() || place->pts != item.pts) {
        mDue.push({item.pts, key});
        items.insert(place, std::move(item));
    }
}

void ItemCache::Clear() {
    const std::unique_lock lock(mMutex);
    mItems.clear();
    mDue = {};
    mReplay = false;
}

void ItemCache::Rebase(uint32_t pts) {
    const std::unique_lock lock(mMutex);
    for (auto entry = mItems.begin(); entry != mItems.end();) {
        std::erase_if(entry->second, [pts](const CacheItem& item) { return item.pts <= pts; });
        // A key without items has to go, because PutBack takes a missing key as the sign that a
        // replay is needed.
        entry = entry->second.empty() ? mItems.erase(entry) : std::next(entry);
    }
    // With notices due at 3, 5 and 9, Rebase(5) drops the first two and asks for a replay; the one
    // at 9 stays.
    while (!mDue.empty() && mDue.top().pts <= pts) {
        mDue.pop();
        mReplay = true;
    }
}

KeyOutcome ItemCache::Find(const CatalogKey& key, uint32_t pts) const {
    const std::shared_lock lock(mMutex);
    const auto entry = mItems.find(key);
    return entry == mItems.end() ? KeyOutcome() : OutcomeOf(entry->second, pts);
}

std::unordered_map<CatalogKey, KeyOutcome> ItemCache::All(uint32_t pts) const {
    const std::shared_lock lock(mMutex);
    std::unordered_map<CatalogKey, KeyOutcome> outcomes;
    outcomes.reserve(mItems.size());
    for (const auto& [key, items] : mItems) {
        KeyOutcome outcome = OutcomeOf(items, pts);
        if (outcome.state != KeyState::Untouched) {
            outcomes.emplace(key, std::move(outcome));
        }
    }
    return outcomes;
}

std::vector<KeyChange> ItemCache::Changes(uint32_t first, uint32_t last) const {
    std::vector<KeyChange> changes;
    {
        const std::shared_lock lock(mMutex);
        for (const auto& [key, items] : mItems) {
            for (const CacheItem& item : items) {
                const bool tells = item.action == ::Proto::kShardActionAdd ||
                                   item.action == ::Proto::kShardActionUpdate ||
                                   item.action == ::Proto::kShardActionMoveOut ||
                                   item.action == ::Proto::kShardActionRemove;
                if (tells && item.pts >= first && item.pts <= last) {
                    changes.push_back({key, item.pts, item.action});
                }
            }
        }
    }
    // The map has no order of its own, so the sort is needed. It works on copies, after the lock
    // is released.
    std::ranges::sort(changes, {}, &KeyChange::pts);
    return changes;
}

bool ItemCache::TakeNotice(uint32_t pts, Notice& notice) {
    const std::unique_lock lock(mMutex);
    while (!mDue.empty() && mDue.top().pts <= pts) {
        const Due due = mDue.top();
        mDue.pop();
        const auto entry = mItems.find(due.key);
        if (entry == mItems.end()) {
            continue;
        }
        const auto item = std::ranges::lower_bound(entry->second, due.pts, {}, &CacheItem::pts);
        if (item != entry->second.end() && item->pts == due.pts) {
            notice = {due.key, *item};
            return true;
        }
    }
    return false;
}

void ItemCache::PutBack(const Notice& notice) {
    const std::unique_lock lock(mMutex);
    // Between TakeNotice and this call a Rebase may have removed the key, and then only a replay
    // can still tell the change.
    if (mItems.contains(notice.key)) {
        mDue.push({notice.item.pts, notice.key});
    } else {
        mReplay = true;
    }
}

bool ItemCache::TakeReplay() {
    const std::unique_lock lock(mMutex);
    // Reading and resetting under one lock gives each TRUE to a single caller, who can restore it
    // with PutBackReplay.
    return std::exchange(mReplay, false);
}

void ItemCache::PutBackReplay() {
    const std::unique_lock lock(mMutex);
    mReplay = true;
}

}  // namespace HrbLib
