// Damages data in every way that changes one byte, for readers that must notice each of them.
#pragma once

#include <gtest/gtest.h>

#include <string>

// `refuses` gets the data with one bit of one byte turned, for every bit, and then cut short by one
// byte.
template <typename Refuses>
void ExpectEveryChangeRefused(const std::string& data, Refuses refuses) {
    for (size_t i = 0; i < data.size(); ++i) {
        for (int bit = 0; bit < 8; ++bit) {
            std::string changed = data;
            changed[i] = static_cast<char>(changed[i] ^ (1 << bit));
            ASSERT_TRUE(refuses(changed)) << "byte " << i << ", bit " << bit;
        }
    }
    ASSERT_TRUE(refuses(data.substr(0, data.size() - 1))) << "cut short";
}
