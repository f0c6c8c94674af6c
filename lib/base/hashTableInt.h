// How keys find their bucket, for both kinds of hash tables.
#pragma once

#include <bit>
#include <cstdint>

#include "platform/log.h"

inline uint32_t HashWord(const void* key) {
    const auto word = reinterpret_cast<uint64_t>(key);
    return static_cast<uint32_t>((word >> 32) ^ word) * 48271U;
}

inline uint32_t FoldHash(uint32_t hash, uint32_t bits) {
    if (bits == 0) {
        return 0;
    }
    const uint32_t mask = (1U << bits) - 1;
    while (hash > mask) {
        hash = (hash >> bits) ^ (hash & mask);
    }
    return hash;
}

inline uint32_t BucketBits(uint32_t buckets, const char* caller) {
    if (!std::has_single_bit(buckets)) {
        Panic("%s only takes powers of 2 \n", caller);
    }
    return static_cast<uint32_t>(std::countr_zero(buckets));
}
