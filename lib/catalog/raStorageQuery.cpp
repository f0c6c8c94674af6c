// Storage of the catalog: answers.
#include <algorithm>
#include <unordered_set>

#include "catalog/raStorageInt.h"

namespace HrbLib {

ECode ParseStorageData(const std::string& bytes, Proto::StorageData& value) {
    if (value.ParseFromString(bytes)) {
        return ECode::Success;
    }
    tse::SetError(ECode::InvalidData, "the data is not a valid protobuf");
    tse::gErr->message << ": size = " << bytes.size();
    return ECode::InvalidData;
}

// Long loops call this for each item and pass its result on, which is how Cancel gets them to
// stop.
ECode RAStorage::CheckCancelled() const {
    if (!mCancelled) {
        return ECode::Success;
    }
    tse::SetError(ECode::Canceled);
    return ECode::Canceled;
}

// On success the caller gets `lock` held in shared mode and has to unlock it; on failure it is not
// held. While it is held, the tidy and the cache belong together: the cache has the changes that
// come after just this tidy. The outer loop starts over, with a new Sync if one was asked for,
// when everything was forgotten in the meantime.
ECode RAStorage::View(Freshness freshness, std::shared_lock<std::shared_mutex>& lock,
                      std::shared_ptr<const Tidy>& tidy) {
    for (;;) {
        uint64_t generation = mGeneration;
        if (freshness == Freshness::Synced) {
            const ECode result = Sync(generation);
            if (result != ECode::Success) {
                return result;
            }
        }
        std::shared_ptr<const Tidy> opened;  // keeps it open until the next look
        while (generation == mGeneration) {
            lock = std::shared_lock(mTidyMutex);
            // mTidy is weak, so it yields nothing once nobody holds the tidy any more. Then it is
            // opened again without the lock, and `opened` keeps it alive until this line finds it.
            // Index 0 means that there is no tidy, and an empty one stands in.
            tidy = mTidyIndex == 0 ? std::make_shared<const Tidy>() : mTidy.lock();
            if (tidy != nullptr && generation == mGeneration) {
                return ECode::Success;
            }
            const uint32_t index = mTidyIndex;
            lock.unlock();
            const ECode result = ReopenTidy(index, generation, opened);
            if (result != ECode::Success) {
                return result;
            }
        }
    }
}

ECode RAStorage::Lookup(const CatalogKey& key, uint32_t pts, Freshness freshness,
                        std::string& value) {
    std::shared_lock<std::shared_mutex> lock;
    std::shared_ptr<const Tidy> tidy;
    ECode result = View(freshness, lock, tidy);
    if (result != ECode::Success) {
        return result;
    }
    // A tidy has only the last state of each key. With a tidy at 120, a question for 100 can't be
    // answered, while one for 130 takes the changes up to 130 and then the tidy. `latest` passes
    // for any tidy.
    if (pts < tidy->Index()) {
        tse::SetError(ECode::BadState,
                      "Unable to return value at the asked pts, because the tidy was updated");
        tse::gErr->message << ": itemKey = " << key.ToString() << ", pts = " << pts
                           << ", tidyPts = " << tidy->Index();
        return ECode::BadState;
    }
    KeyOutcome outcome = mCache.Find(key, pts);
    // From here on the pointer alone keeps the tidy on disk, so reading the record doesn't hold up
    // those who want to change the tidy.
    lock.unlock();
    // Must end the search here: the tidy may still have the record from before the removal.
    if (outcome.state == KeyState::Removed) {
        tse::SetError(ECode::NotFound, "Item was removed");
        tse::gErr->message << ": pts = " << pts << ", itemKey = " << key.ToString();
        return ECode::NotFound;
    }
    if (outcome.state == KeyState::Present) {
        value = std::move(outcome.value);
        return ECode::Success;
    }
    bool found = false;
    TidyItem item = {};
    result = tidy->Find(key, found, item);
    if (result != ECode::Success) {
        return result;
    }
    if (!found) {
        tse::SetError(ECode::NotFound, "Item not found in the tidy");
        tse::gErr->message << ": pts = " << pts << ", tidyPts = " << tidy->Index()
                           << ", itemKey = " << key.ToString();
        return ECode::NotFound;
    }
    return tidy->Load(item, value);
}

ECode RAStorage::Get(const CatalogKey& key, Proto::StorageData& value) {
    std::string bytes;
    const ECode result = Lookup(key, latest, Freshness::Synced, bytes);
    return result == ECode::Success ? ParseStorageData(bytes, value) : result;
}

ECode RAStorage::GetAt(uint32_t pts, const CatalogKey& key, Proto::StorageData& value) {
    std::string bytes;
    const ECode result = Lookup(key, pts, Freshness::AsItIs, bytes);
    return result == ECode::Success ? ParseStorageData(bytes, value) : result;
}

ECode RAStorage::Has(const CatalogKey& key, bool& has) {
    std::string bytes;
    const ECode result = Lookup(key, latest, Freshness::Synced, bytes);
    // False after a failure as well, so `has` means something only together with Success. The
    // record isn't parsed, so one that Get refuses as invalid protobuf still counts as present.
    has = result == ECode::Success;
    if (result != ECode::NotFound) {
        return result;
    }
    tse::IgnoreError();
    return ECode::Success;
}

ECode RAStorage::VerifyHasKey(const CatalogKey& key) {
    std::string bytes;
    return Lookup(key, latest, Freshness::Synced, bytes);
}

ECode RAStorage::List(std::vector<CatalogKey>& keys) {
    std::shared_lock<std::shared_mutex> lock;
    std::shared_ptr<const Tidy> tidy;
    const ECode result = View(Freshness::Synced, lock, tidy);
    if (result != ECode::Success) {
        return result;
    }
    // Taken while View's lock is held, so that the changes fit the tidy. The map has removed keys
    // too, and the loop over the tidy needs them: with A and B in the tidy, B removed and C added
    // since, the result is C and A.
    const std::unordered_map<CatalogKey, KeyOutcome> changed = mCache.All(LastSafePts());
    lock.unlock();
    keys.clear();
    keys.reserve(changed.size() + tidy->Count());
    for (const auto& [key, outcome] : changed) {
        if (outcome.state == KeyState::Present) {
            keys.push_back(key);
        }
    }
    return tidy->ForEach(0, tidy->Count(), [&](const TidyItem& item) {
        if (!changed.contains(item.key)) {
            keys.push_back(item.key);
        }
        return CheckCancelled();
    });
}

ECode RAStorage::Delta(uint32_t from, DeltaResult& delta) {
    uint32_t clock = 0;
    ECode result = mVClock.Current(clock);
    std::shared_lock<std::shared_mutex> lock;
    std::shared_ptr<const Tidy> tidy;
    if (result == ECode::Success) {
        result = View(Freshness::AsItIs, lock, tidy);
    }
    if (result != ECode::Success) {
        return result;
    }
    // A stamp that is still to come was given before another host reset the catalog.
    delta.isFull = from == 0 || from < tidy->Index() || from > clock;
    // Never behind `from`, so a caller that passes `next` back doesn't go backwards. With the tidy
    // at 100 and the safe stamp at 140, `from` 120 gives the changes 121 to 140, and 90 gives
    // everything. In both cases `next` is 140.
    delta.next = std::max(LastSafePts(), delta.isFull ? 0 : from);
    delta.changes = mCache.Changes(delta.isFull ? 0 : from + 1, delta.next);
    lock.unlock();

    // Of each disk the last change counts.
    std::unordered_set<CatalogKey> seen;
    // Newest first, so that the first sight of a key is its last change. A at 121, B at 125 and A
    // at 130 become A 130, B 125; the second reversal returns them as B 125, A 130.
    std::ranges::reverse(delta.changes);
    std::erase_if(delta.changes,
                  [&](const KeyChange& change) { return !seen.insert(change.key).second; });
    if (delta.isFull) {
        result = tidy->ForEach(0, tidy->Count(), [&](const TidyItem& item) {
            // Removed keys are in `seen` too, so their old records in the tidy aren't reported as
            // added. Records from the tidy are appended behind the changes and thus come first
            // after the reversal, with the tidy's stamp.
            if (!seen.contains(item.key)) {
                delta.changes.push_back({item.key, tidy->Index(), ::Proto::kShardActionAdd});
            }
            return CheckCancelled();
        });
    }
    std::ranges::reverse(delta.changes);
    return result;
}

ECode RAStorage::Notify(const KeyFn& onRemoved, const RecordFn& onUpdated, const KeyFn& onUnknown) {
    // A record that can't be read would come up again for ever.
    const auto updated = [&](const CatalogKey& key, const std::string& bytes) {
        Proto::StorageData value;
        const ECode result = ParseStorageData(bytes, value);
        if (result != ECode::Success) {
            tse::LogAndHandleError(result);
            return ECode::Success;
        }
        return onUpdated ? onUpdated(key, value) : ECode::Success;
    };
    // Load asks for a replay when it found a tidy. All of the tidy's records are then told as
    // updates before any later change. When that breaks off, the request is put back and the next
    // call starts again at the first record.
    if (mCache.TakeReplay()) {
        std::shared_ptr<const Tidy> tidy;
        ECode result = GetTidy(tidy);
        if (result == ECode::Success) {
            result = tidy->ForEach(0, tidy->Count(), [&](const TidyItem& item) {
                std::string bytes;
                ECode told = tidy->Load(item, bytes);
                if (told == ECode::InvalidData) {
                    tse::LogAndHandleError(told);
                    return ECode::Success;
                }
                told = told == ECode::Success ? updated(item.key, bytes) : told;
                return told == ECode::Success ? CheckCancelled() : told;
            });
        }
        if (result != ECode::Success) {
            mCache.PutBackReplay();
            return result;
        }
    }
    // Fixed once, so that the loop ends even if other threads keep adding changes. Changes above
    // it wait for a later call, since one with a lower stamp may still turn up.
    const uint32_t safe = LastSafePts();
    ItemCache::Notice notice;
    while (mCache.TakeNotice(safe, notice)) {
        ECode result = ECode::Success;
        switch (notice.item.action) {
            case ::Proto::kShardActionAdd:
            case ::Proto::kShardActionUpdate:
                result = updated(notice.key, notice.item.value);
                break;
            case ::Proto::kShardActionMoveOut:
            case ::Proto::kShardActionRemove:
                result = onRemoved ? onRemoved(notice.key) : ECode::Success;
                break;
            case ::Proto::kShardActionUnknown:
                result = onUnknown ? onUnknown(notice.key) : ECode::Success;
                if (result == ECode::NotFound) {  // it has gone since
                    tse::IgnoreError();
                    result = ECode::Success;
                }
                break;
            default:
                break;
        }
        if (result != ECode::Success) {
            // Only this change is told again; those before it in the loop have been dealt with.
            mCache.PutBack(notice);
            return result;
        }
    }
    return ECode::Success;
}

}  // namespace HrbLib
