// The words through which the lock-free structures are linked.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/lfPool.h"

// An index in the low half; the high half changes whenever the word does, so that a thread that was
// delayed can't take it for the one that it read.
struct LFWord {
    uint32_t index;
    uint32_t changes;

    static LFWord Load(const uint64_t& word) {
        const uint64_t value = std::atomic_ref(const_cast<uint64_t&>(word)).load();
        return {static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)};
    }
    uint64_t value() const {
        return uint64_t{changes} << 32 | index;
    }
    LFWord Next(uint32_t newIndex) const {
        return {newIndex, changes + 1};
    }
    bool Replace(uint64_t& word, LFWord by) const {
        uint64_t expected = value();
        return std::atomic_ref(word).compare_exchange_strong(expected, by.value());
    }
    bool operator==(const LFWord&) const = default;
};

// The link in front of an element.
uint64_t& LFPoolLink(const LFPool* pool, uint32_t index);
