// Storage of the catalog: what all hosts have changed.
#include <algorithm>

#include "catalog/raStorageInt.h"
#include "catalog/shardRecordInt.h"
#include "catalog/traceInt.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

constexpr uint64_t readAtOnce = 16 << 20;  // far above the size that shards grow to
constexpr char shardPrefix[] = "shard_";
constexpr std::string_view activeEnd = ".dat";
constexpr std::string_view retiredEnd = ".dat.full";

// What one pass over a shard has found. It is gathered apart from the shared state, so that a
// failed read can be thrown away whole and repeated from the old offset.
struct ShardNews {
    std::vector<std::pair<CatalogKey, CacheItem>> items;
    std::vector<uint32_t> shards;
    PtsIntervals seen;
    uint32_t last = 0;
};

void Take(::Proto::ShardItem& item, ShardNews& news) {
    const auto pts = static_cast<uint32_t>(item.pts());
    // Counted for every record, also for new shards and for keys that are skipped below. A stamp
    // left out would look like a change still to come and hold back the last safe stamp.
    news.seen.Add(pts, pts);
    news.last = std::max(news.last, pts);
    CatalogKey key;
    if (item.action() == ::Proto::kShardActionNewShard) {
        news.shards.push_back(pts);
    } else if (CatalogKey::FromBytes(item.key(), key) && !CatalogKey::FilterKey(key)) {
        news.items.push_back({key, {pts, item.action(), std::move(*item.mutable_value())}});
    }
}

// Reads the records from the state's offset to the end of the file.
ECode ReadRecords(const FSFile& file, uint64_t size, ShardState& state, ShardNews& news) {
    std::string bytes;
    ::Proto::ShardItem item;
    uint64_t suspect = UINT64_MAX;
    // Each round reads at most readAtOnce bytes and moves the offset behind the last whole record.
    // A record cut off by the end of the buffer is thus read again from its start in the next
    // round. With 1000 bytes, offset 600 and whole records up to 900, the first round goes to 900
    // and the second looks at the last 100 bytes alone.
    while (state.offset < size) {
        bytes.resize(std::min(size - state.offset, readAtOnce));
        const ECode result = file.Read(state.offset, bytes.size(), bytes.data());
        if (result != ECode::Success) {
            return result;
        }
        size_t done = 0;
        while (const size_t length =
                   DecodeShardRecord(bytes.data() + done, bytes.size() - done, item)) {
            Take(item, news);
            done += length;
        }
        state.offset += done;
        if (done > 0 || state.offset == size) {
            continue;
        }
        // Nothing could be decoded at the offset. If no record follows either, this is an
        // unfinished end: the offset stays in front of it and the next read tries again.
        const size_t next = FindShardRecord(bytes.data(), bytes.size());
        if (next == bytes.size()) {
            state.torn = true;  // its writer is at work, or died
            break;
        }
        // A record further on means damage or a write that is only partly visible. The first time
        // at an offset it is read once more after a pause; the second time the bytes up to the
        // next record are skipped. The start value UINT64_MAX matches no offset that gets here, as
        // each is below `size`.
        if (suspect != state.offset) {
            suspect = state.offset;  // not every file system shows a write at once
            PauseUpTo(5);
            continue;
        }
        tse::SetError(ECode::InvalidData, "HRB shard damaged, going on behind the damage");
        tse::gErr->message << ": path = " << file.Path() << ", offset = " << state.offset
                           << ", bytes = " << next;
        tse::LogAndHandleError(ECode::InvalidData);
        state.offset += next;
    }
    return ECode::Success;
}

}  // namespace

uint32_t ExtractShardPts(const std::string& path) {
    std::string_view name = path;
    for (const std::string_view end : {activeEnd, retiredEnd}) {
        if (name.ends_with(end)) {
            name.remove_suffix(end.size());
            // "x/shard_57.dat.full" is cut to "shard_57" and gives 57. Without a slash rfind
            // returns npos, and npos + 1 is 0, so a bare name loses nothing.
            name.remove_prefix(name.rfind('/') + 1);
            return name.starts_with(shardPrefix) ? DecimalOf(name.substr(strlen(shardPrefix))) : 0;
        }
    }
    return 0;
}

std::string RAStorage::ShardPath(uint32_t pts) const {
    return Folder("shard/") + shardPrefix + std::to_string(pts) + std::string(activeEnd);
}

ECode RAStorage::Sync() {
    uint64_t generation = 0;
    return Sync(generation);
}

// `generation` ends up as the one in which the news was read completely. BadState leads to
// LoadAgain, which changes the generation, so another round follows; a load by another thread has
// the same effect. Only a round without such a change, or a failure, ends this before the eight
// attempts are used up.
ECode RAStorage::Sync(uint64_t& generation) {
    const Borrowing work(mWork);
    for (int attempt = 0; attempt < 8; attempt++) {
        generation = mGeneration;
        ECode result = ReadNews();
        if (result == ECode::BadState) {
            tse::LogAndHandleError(result);
            result = LoadAgain(generation);
        }
        if (result != ECode::Success || generation == mGeneration) {
            return result;
        }
    }
    tse::SetError(ECode::Overload, "The catalog is being reset again and again");
    return ECode::Overload;
}

ECode RAStorage::ReadNews() {
    // Read before the clock. The other way round, another thread could move the safe stamp past a
    // clock value that is already old, and that would look like a reset.
    const uint32_t safe = LastSafePts();
    uint32_t clock = 0;
    for (int attempt = 0; attempt < 2; attempt++) {
        const ECode result = mVClock.Current(clock);
        if (result != ECode::Success) {
            return result;
        }
        if (clock >= safe) {
            break;
        }
        PauseUpTo(5);
    }
    CATALOG_TRACE("Sync(): lastSafePts=%u and currentPts=%u", safe, clock);
    // A safe stamp of 140 with a clock still at 35 after a second look means that the catalog
    // began anew. Equal values mean that there is nothing to read, so no shard is opened.
    if (clock < safe) {
        tse::SetError(ECode::BadState, "HRB Reset Error");
        tse::gErr->message << ": currentPts = " << clock << ", lastSafePts = " << safe;
        return ECode::BadState;
    }
    if (clock == safe) {
        return ECode::Success;
    }
    const ECode result = ReadShards(clock, false);
    if (result == ECode::Success) {
        SettleIfStuck(clock);
    }
    return result;
}

uint32_t RAStorage::LastSafePts() {
    const std::lock_guard lock(mShardMutex);
    return mShards.LastSafePts();
}

// `first`: after everything was forgotten.
ECode RAStorage::ReadShards(uint32_t clock, bool first) {
    ECode result = DiscoverNewShards(clock);
    if (result != ECode::Success) {
        return result;
    }
    std::vector<uint32_t> shards;
    {
        const std::lock_guard lock(mShardMutex);
        shards = mShards.Active();
    }
    for (int pass = 0; pass < 512; pass++) {
        // ReadShard appends shards that it discovers to this same vector, hence the index instead
        // of iterators. A finished entry is replaced by the last one, so `i` stays: from 57, 80,
        // reading 57 may find 95, and 95, 80 remain. Busy entries are left for the next pass.
        for (size_t i = 0; i < shards.size();) {
            result = ReadShard(shards[i], first, shards);
            if (result == ECode::Busy) {
                tse::IgnoreError();
                i++;
            } else if (result == ECode::Success) {
                shards[i] = shards.back();
                shards.pop_back();
            } else {
                return result;
            }
        }
        if (shards.empty()) {
            return ECode::Success;
        }
        PauseUpTo(pass < 10 ? 5 : 100);
    }
    tse::SetError(ECode::Overload, "HRB exceeded read attempts");
    return ECode::Overload;
}

ECode RAStorage::DiscoverNewShards(uint32_t clock) {
    std::vector<std::string> names;
    const ECode result = mFs->List(FS::kNameOnly, Folder("shard"), shardPrefix, names);
    if (result != ECode::Success) {
        return result;
    }
    std::vector<uint32_t> present;
    for (const std::string& name : names) {
        present.push_back(ExtractShardPts(name));
    }
    // Sorted for the binary search below. Names that are no shards give 0 and are passed over.
    std::ranges::sort(present);
    const uint32_t tidyIndex = TidyIndex();
    const std::lock_guard lock(mShardMutex);
    for (const uint32_t pts : present) {
        if (pts != 0) {
            mShards.Add(pts);
        }
    }
    // Shards that the tidy covers are forgotten only when their files are gone too.
    for (const uint32_t pts : mShards.DoneAt(tidyIndex)) {
        if (!std::ranges::binary_search(present, pts)) {
            mShards.Drop(pts);
        }
    }
    // The caller read this clock before the folder was listed. A later value would vouch for
    // shards that the list may have missed.
    mShards.SetListed(clock);
    return ECode::Success;
}

// Busy when it has to be tried again.
ECode RAStorage::ReadShard(uint32_t pts, bool first, std::vector<uint32_t>& found) {
    // The active name goes first: a shard that is retired between the two attempts is then found
    // under its second name. In the reverse order it could be missed under both.
    for (const bool retired : {false, true}) {
        std::shared_ptr<FSFile> file;
        const std::string path = ShardPath(pts) + (retired ? ".full" : "");
        const ECode result =
            mFs->Open(path, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_NONBLOCK, file);
        if (result == ECode::Success) {
            return ReadAppendedItems(pts, *file, retired, found);
        }
        if (result != ECode::NotFound) {
            // Any other failure to open counts as passing, and ReadShards tries again until its
            // passes run out.
            return ECode::Busy;
        }
        tse::IgnoreError();
    }
    return MissingShard(pts, first);
}

ECode RAStorage::ReadAppendedItems(uint32_t pts, const FSFile& file, bool retired,
                                   std::vector<uint32_t>& found) {
    ShardState before;
    uint64_t generation = 0;
    {
        const std::lock_guard lock(mShardMutex);
        ShardState* const state = mShards.Find(pts);
        if (state == nullptr) {
            return ECode::Success;  // dropped, or everything was forgotten: Sync looks after that
        }
        if (state->reading) {
            tse::SetError(ECode::Busy);
            return ECode::Busy;
        }
        // Copied before `reading` is set, so both copies carry the flag cleared. The flag keeps a
        // second thread off this shard while the file is read without the lock, and the generation
        // taken here shows later whether the state still counts.
        before = *state;
        state->reading = true;
        generation = mGeneration;
    }
    ShardState state = before;
    ShardNews news;
    uint64_t size = 0;
    ECode result = file.Size(size);
    state.torn = false;
    state.full = retired;
    // A reset may bring back a file of the same name. Its first word shows that, but only if
    // something was read before; with offset 0 there is nothing to compare. When the size equals
    // the offset there is no news, and the read is saved.
    if (result == ECode::Success && size != state.offset && size >= sizeof state.firstWord) {
        result = file.Read(0, sizeof state.firstWord, &state.firstWord);
        if (result == ECode::Success && before.offset > 0 && state.firstWord != before.firstWord) {
            tse::SetError(ECode::BadState, "HRB Reset Error");
            tse::gErr->message << ": path = " << file.Path();
            result = ECode::BadState;
        }
    }
    if (result == ECode::Success) {
        // The file may have become shorter. With offset 900 and size 700, reading goes on at 700;
        // otherwise records appended between the two would be passed over.
        state.offset = std::min(state.offset, size);
        result = ReadRecords(file, size, state, news);
    }
    if (result == ECode::Success) {
        state.lastPts = std::max(state.lastPts, news.last);
        CATALOG_TRACE("ReadAppendedItems(): shardStateCopy.mLastPts of pts %u updating to %u", pts,
                      state.lastPts);
        const std::shared_lock lock(mTidyMutex);
        for (auto& [key, item] : news.items) {
            // Changes up to the tidy's stamp are in the tidy already. After a change of generation
            // nothing is added, because the cache has been started anew.
            if (generation == mGeneration && item.pts > mTidyIndex) {
                mCache.Add(key, std::move(item));
            }
        }
    } else {
        state = before;
        news = ShardNews();
    }
    const std::lock_guard lock(mShardMutex);
    // Comes after the cache was filled: Finish reports the stamps as seen, and the safe stamp must
    // not pass a change that the cache doesn't have yet. After a failure it runs with the old
    // state and no news, so that the shard can be read again.
    if (generation == mGeneration) {
        for (const uint32_t shard : news.shards) {
            if (mShards.Add(shard)) {
                found.push_back(shard);
            }
        }
        mShards.Finish(pts, state, news.seen);
    }
    return result;
}

// Shards go once a tidy holds all that is in them.
ECode RAStorage::MissingShard(uint32_t pts, bool first) {
    std::shared_ptr<const Tidy> tidy;
    ECode result = OpenNewestTidy(tidy);
    if (result != ECode::Success) {
        return result;
    }
    result = Install(tidy);
    if (result == ECode::InvalidArgument) {
        tse::IgnoreError();
    } else if (result != ECode::Success) {
        return result;
    }
    // InvalidArgument from Install was ignored above but still counts here. With the tidy at 120
    // newly installed, a missing shard 57 is dropped, while a missing 130 means a reset and has
    // Sync load everything. During such a load `first` is set and the shard is dropped in any
    // case, or loading would call for itself again.
    if (!first && (pts > tidy->Index() || result != ECode::Success)) {
        tse::SetError(ECode::BadState, "HRB Reset Error");
        tse::gErr->message << ": missing shard = " << pts << ", tidy = " << tidy->Index();
        return ECode::BadState;
    }
    const std::lock_guard lock(mShardMutex);
    mShards.Drop(pts);
    return ECode::Success;
}

// A host that died between drawing a stamp and writing its change leaves a gap, which looks like a
// change that is still being written. Nobody is writing to a shard whose lock can be had.
void RAStorage::SettleIfStuck(uint32_t clock) {
    std::vector<uint32_t> shards;
    {
        const std::lock_guard lock(mShardMutex);
        const uint32_t safe = mShards.LastSafePts();
        const Clock::time_point now = Clock::now();
        // The time starts anew whenever the safe stamp has moved. With it at 140 and the clock at
        // 150, the first call only notes the time; a call at least a second later that still finds
        // 140 goes on.
        if (safe != mStuckPts) {
            mStuckPts = safe;
            mStuckSince = now;
        }
        if (safe >= clock || now - mStuckSince < std::chrono::seconds(1)) {
            return;
        }
        shards = mShards.Active();
    }
    for (const uint32_t pts : shards) {
        std::shared_ptr<FSFile> file;
        // `file` lives until the end of the round, so the shard's lock is still held while Settle
        // runs. A shard that can't be had is left as it is, and a later call tries it again.
        if (OpenForWriting(pts, file) == ECode::Success) {
            const std::lock_guard lock(mShardMutex);
            mShards.Settle(pts, clock);
        }
        tse::IgnoreError();
    }
}

}  // namespace HrbLib
