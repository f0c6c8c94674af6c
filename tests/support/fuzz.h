// Feeds readers of messages with damaged ones.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <string>

#include "support/largestAllocation.h"

// Changes something that is likely to matter: a number in either byte order, a bit, the length, or
// the place of some bytes.
inline void DamageMessage(std::string* message, std::mt19937_64& random) {
    constexpr uint32_t values[] = {0,      1,          2,          3,          4,         0x7F,
                                   0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF4, UINT32_MAX};
    const size_t size = message->size();
    const size_t place = size == 0 ? 0 : random() % size;
    const size_t length = std::min<size_t>(random() % 64, size - place);
    uint32_t value = random() % 4 == 0 ? size - place + random() % 8 : values[random() % 11];
    value = random() % 2 == 0 ? value : __builtin_bswap32(value);
    switch (random() % 8) {
        case 0:
            message->resize(place);
            break;
        case 1:
            message->insert(place, message->substr(random() % (size + 1), length));
            break;
        case 2:
            message->erase(place, length);
            break;
        case 3:
            message->append(random() % 16, static_cast<char>(random()));
            break;
        case 4:
            if (size != 0) {
                (*message)[place] ^= static_cast<char>(1 << random() % 8);
            }
            break;
        default:
            if (size >= sizeof value) {
                memcpy(&(*message)[std::min(place, size - sizeof value)], &value, sizeof value);
            }
            break;
    }
}

// Calls `use(bytes, size)` with damaged forms of a valid message for a second, each in a block of
// its exact size. No call may take long or much memory.
template <typename Use>
void FuzzMessage(const std::string& valid, Use use, size_t largestAllocation = 1 << 20) {
    const char* wanted = getenv("HOSTILE_TEST_SECONDS");  // for a long run by hand
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::seconds(wanted != nullptr ? atoi(wanted) : 1);
    std::random_device source;
    int count = 0;
    for (; std::chrono::steady_clock::now() < end && !testing::Test::HasFailure(); count++) {
        const uint64_t seed = source();
        std::mt19937_64 random(seed);
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::string message = valid;
        for (uint64_t changes = random() % 6; changes > 0; changes--) {
            DamageMessage(&message, random);
        }
        const std::unique_ptr<char[]> block(new char[message.size()]);
        memcpy(block.get(), message.data(), message.size());
        TakeLargestAllocation();
        const auto start = std::chrono::steady_clock::now();
        use(block.get(), message.size());
        EXPECT_LE(TakeLargestAllocation(), largestAllocation);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    }
    printf("%d damaged messages\n", count);
}
