/*
 * Tracks how far each shard has been read and derives the stamp up to which all changes are known.
 * Stamps met in reading, in writing and as names of shards gather in one set of intervals.
 * LastSafePts starts from the active shard that is least far, walks on over that set, and stops at
 * the last listing of the folder; a tidy lifts the result to at least its own stamp.
 */
#include <algorithm>

#include "catalog/shardStatesInt.h"

namespace HrbLib {

void PtsIntervals::Add(uint32_t first, uint32_t last) {
    if (!mIntervals.empty() && mIntervals.rbegin()->second + 1 == first) {  // as most come
        mIntervals.rbegin()->second = last;
        return;
    }
    // Merges with the interval before and then with those behind, so that none touch. With 1-4 and
    // 8-9 in the set, adding 5-7 first grows to 1-7, then takes in 8-9 and is stored as 1-9.
    auto next = mIntervals.upper_bound(first);
    if (next != mIntervals.begin()) {
        const auto before = std::prev(next);
        if (before->second >= first || before->second + 1 == first) {
            first = before->first;
            last = std::max(last, before->second);
            next = mIntervals.erase(before);
        }
    }
    while (next != mIntervals.end() && (next->first <= last || next->first == last + 1)) {
        last = std::max(last, next->second);
        next = mIntervals.erase(next);
    }
    mIntervals.emplace(first, last);
}

void PtsIntervals::Add(const PtsIntervals& other) {
    for (const auto& [first, last] : other.mIntervals) {
        Add(first, last);
    }
}

uint32_t PtsIntervals::Reach(uint32_t pts) const {
    // Looks for `pts + 1`, as the interval may begin right behind the stamp: with 5-9 in the set,
    // 4 reaches 9, but 3 stays 3.
    const auto after = mIntervals.upper_bound(pts + 1);
    return after == mIntervals.begin() ? pts : std::max(pts, std::prev(after)->second);
}

void PtsIntervals::DropBelow(uint32_t pts) {
    while (!mIntervals.empty() && mIntervals.begin()->second < pts) {
        mIntervals.erase(mIntervals.begin());
    }
}

void ShardStates::Clear() {
    *this = ShardStates();
}

bool ShardStates::Add(uint32_t pts) {
    const auto [place, isNew] = mStates.try_emplace(pts);
    if (isNew) {
        // A shard that shows up after a listing holds no change up to it, so it needn't hold the
        // safe stamp back. Its own stamp is no change, but must count as seen or it would leave a
        // gap.
        place->second.lastPts = std::max(pts, mListedPts);
        mSeen.Add(pts, pts);
        mNumActive++;
    }
    return isNew;
}

void ShardStates::Drop(uint32_t pts) {
    const auto place = mStates.find(pts);
    if (place != mStates.end()) {
        // A full shard has left the count in Finish already.
        mNumActive -= !place->second.full;
        mStates.erase(place);
    }
}

ShardState* ShardStates::Find(uint32_t pts) {
    const auto place = mStates.find(pts);
    return place == mStates.end() ? nullptr : &place->second;
}

void ShardStates::Finish(uint32_t pts, ShardState state, const PtsIntervals& seen) {
    ShardState* const current = Find(pts);
    if (current == nullptr) {
        return;
    }
    // One always stays active: it says how far the changes are known.
    state.full = current->full || (state.full && mNumActive > 1);
    mNumActive -= state.full && !current->full;
    // The stored stamp may be ahead of the given one, after Settle for instance, and must not
    // fall.
    state.lastPts = std::max(state.lastPts, current->lastPts);
    state.reading = false;
    *current = state;
    mSeen.Add(seen);
}

void ShardStates::SetListed(uint32_t clock) {
    mListedPts = std::max(mListedPts, clock);
}

void ShardStates::SetTidy(uint32_t index) {
    mTidyIndex = index;
    // With 0 there is no tidy, and 1-0 would be no valid interval.
    if (index > 0) {
        mSeen.Add(1, index);
    }
}

bool ShardStates::Wrote(uint32_t shard, uint64_t offset, uint64_t size, uint32_t pts) {
    ShardState* const state = Find(shard);
    // Only a write that begins just where reading ended may move the offset; otherwise the records
    // in between would be skipped.
    if (state == nullptr || state->reading || state->offset != offset || offset == 0) {
        return false;
    }
    // Must be asked before the new stamp goes in. If 41 was safe and 42 is written, the listing
    // moves to 42 too; else it would hold the safe stamp at 41 until the next look at the folder.
    const bool knewAll = LastSafePts() + 1 == pts;
    state->offset += size;
    state->lastPts = std::max(state->lastPts, pts);
    mSeen.Add(pts, pts);
    if (knewAll) {
        SetListed(pts);  // the stamp between was ours
    }
    return true;
}

void ShardStates::Settle(uint32_t pts, uint32_t clock) {
    ShardState* const state = Find(pts);
    if (state != nullptr) {
        state->lastPts = std::max(state->lastPts, clock);
    }
}

uint32_t ShardStates::LastSafePts() {
    // Example: active shards at 10 and 14, 11-12 seen, listed at 20, no tidy. Reading is complete
    // up to 10, the set leads on to 12, and 13 is unknown, so the result is 12. Without an active
    // shard, the walk starts at the tidy.
    uint32_t read = mNumActive > 0 ? UINT32_MAX : 0;
    for (const auto& [pts, state] : mStates) {
        read = state.full ? read : std::min(read, state.lastPts);
    }
    read = std::max(read, mTidyIndex);
    mSeen.DropBelow(read);
    // A shard that nobody has seen yet may hold what comes after the last look at the folder.
    return std::max(std::min(mSeen.Reach(read), mListedPts), mTidyIndex);
}

uint32_t ShardStates::LastKnownPts() const {
    uint32_t last = mTidyIndex;
    for (const auto& [pts, state] : mStates) {
        last = std::max(last, state.lastPts);
    }
    return last;
}

std::vector<uint32_t> ShardStates::Active() const {
    std::vector<uint32_t> active;
    for (const auto& [pts, state] : mStates) {
        if (!state.full) {
            active.push_back(pts);
        }
    }
    return active;
}

std::vector<uint32_t> ShardStates::DoneAt(uint32_t index) const {
    std::vector<uint32_t> done;
    for (const auto& [pts, state] : mStates) {
        if (state.full && !state.reading && state.lastPts <= index) {
            done.push_back(pts);
        }
    }
    return done;
}

}  // namespace HrbLib
