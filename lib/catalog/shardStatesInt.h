// How far this host has read the shard files, and up to which stamp it knows all changes.
//
// Every change and every shard has a stamp of its own from the shared clock. A writer holds a
// shard's lock from before it draws a stamp until the change is written, so the stamps in a shard
// rise, and a shard in which stamp n was read has no unread change up to n.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <vector>

namespace HrbLib {

struct ShardState {
    uint64_t offset = 0;     // records up to here have been read
    uint32_t lastPts = 0;    // no unread record has a stamp up to this one
    uint32_t firstWord = 0;  // of the file: tells it from another one of the same name
    bool full = false;       // retired and read to its end
    bool torn = false;  // what follows the offset is no whole record: the next writer cuts it off
    bool reading = false;  // by some thread
};

// A set of stamps, kept as intervals that don't touch.
class PtsIntervals {
public:
    void Add(uint32_t first, uint32_t last);
    void Add(const PtsIntervals& other);
    // The last stamp that is reached from this one over members alone.
    uint32_t Reach(uint32_t pts) const;
    void DropBelow(uint32_t pts);
    void Clear() {
        mIntervals.clear();
    }

private:
    std::map<uint32_t, uint32_t> mIntervals;  // the last one by the first
};

// Not locked by itself.
class ShardStates {
public:
    void Clear();

    // FALSE when the shard is known.
    bool Add(uint32_t pts);
    void Drop(uint32_t pts);
    ShardState* Find(uint32_t pts);

    // Ends the reading of a shard: `seen` are the stamps that were read.
    void Finish(uint32_t pts, ShardState state, const PtsIntervals& seen);

    // After a look at the shard folder that began when the clock stood at `clock`. Shards that show
    // up later hold no change up to there.
    void SetListed(uint32_t clock);
    // A tidy holds all changes up to this stamp.
    void SetTidy(uint32_t index);
    // This host has written a change at this place in a shard whose end it knew. FALSE when a
    // thread reads it already.
    bool Wrote(uint32_t shard, uint64_t offset, uint64_t size, uint32_t pts);
    // While a shard is locked and read to its end: its next change comes after `clock`.
    void Settle(uint32_t pts, uint32_t clock);

    // All changes up to this stamp are known.
    uint32_t LastSafePts();
    uint32_t LastKnownPts() const;

    // By their stamps.
    std::vector<uint32_t> Active() const;
    size_t NumActive() const {
        return mNumActive;
    }
    // Retired, read, and without a change after `index`.
    std::vector<uint32_t> DoneAt(uint32_t index) const;

private:
    std::map<uint32_t, ShardState> mStates;
    size_t mNumActive = 0;  // that aren't full
    PtsIntervals mSeen;
    uint32_t mListedPts = 0;
    uint32_t mTidyIndex = 0;
};

}  // namespace HrbLib
