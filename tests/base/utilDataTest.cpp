#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>

#include "base/util.h"

namespace {

TEST(UtilData, ChecksumsIgnoreHowTheDataIsCut) {
    // On the heap, in its exact size, so that a read beyond the end is noticed.
    const std::unique_ptr<unsigned char[]> data(new unsigned char[7]{1, 2, 3, 4, 5, 0x86, 7});
    constexpr uint32_t whole = 0x04030201 ^ 0x00078605;
    EXPECT_EQ(Util_Checksum(data.get(), 7), whole);
    EXPECT_EQ(Util_Checksum32(data.get(), 7), whole);
    EXPECT_EQ(Util_Checksum32(data.get(), 4), 0x04030201);
    EXPECT_EQ(Util_Checksum(data.get(), 0), 0);
    for (int32_t cut = 0; cut <= 7; cut++) {
        const UtilVector pieces[] = {{data.get(), cut}, {nullptr, 0}, {data.get() + cut, 7 - cut}};
        EXPECT_EQ(Util_Checksumv(pieces, 3), whole) << cut;
    }
}

TEST(UtilData, PublishedCheckValues) {
    EXPECT_EQ(CRC_Compute("123456789", 9), 0xCBF43926);
    EXPECT_EQ(CRC_Compute(nullptr, 0), 0);
    EXPECT_EQ(Util_HashString(""), 5381);
    EXPECT_EQ(Util_HashString("a\xFF"), (5381u * 33 + 'a') * 33 - 1);
}

TEST(UtilData, RepeatedEventsAreLoggedEverMoreRarely) {
    for (const uint32_t count : {0u, 99u, 100u, 200u, 20000u, 1000000u, 3000000u}) {
        EXPECT_TRUE(Util_Throttle(count)) << count;
    }
    for (const uint32_t count : {101u, 10100u, 1010000u, 3000001u}) {
        EXPECT_FALSE(Util_Throttle(count)) << count;
    }
}

TEST(UtilData, HexDumpsHoldWhatFits) {
    const unsigned char data[] = {0x0A, 0xFF, 0x10};
    const struct {
        size_t size;
        char separator;
        bool complete;
        const char* text;
    } cases[] = {{16, ' ', true, "0A FF 10"},
                 {9, ' ', true, "0A FF 10"},
                 {8, ' ', false, "0A FF"},
                 {2, ' ', false, ""},
                 {7, 0, true, "0AFF10"},
                 {6, 0, false, "0AFF"},
                 {1, 0, false, ""}};
    for (const auto& c : cases) {
        const std::unique_ptr<char[]> buffer(new char[c.size]);
        EXPECT_EQ(Util_Data2BufferEx(buffer.get(), c.size, data, 3, c.separator), c.complete);
        EXPECT_STREQ(buffer.get(), c.text) << c.size;
    }
    EXPECT_FALSE(Util_Data2Buffer(nullptr, 0, data, 3));
}

TEST(UtilData, VersionsCompareByNumber) {
    const struct {
        const char* a;
        const char* b;
        int32_t order;
    } cases[] = {{"1.10", "1.9", 1},
                 {"1.2", "1.2.0", 0},
                 {"x", "1", 0},
                 {"1.0.0.0.1", "1", 1},
                 {"1.2", "4294967297", -1}};
    for (const auto& c : cases) {
        EXPECT_EQ(Util_CompareDotted(c.a, c.b), c.order) << c.a << ' ' << c.b;
        EXPECT_EQ(Util_CompareDotted(c.b, c.a), -c.order) << c.a << ' ' << c.b;
    }
}

}  // namespace
