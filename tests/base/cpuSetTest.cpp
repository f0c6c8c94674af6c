/*
 * Turns texts such as "0,2-4" into CPU sets and back into lists, ranges and hexadecimal. Numbers
 * must lie below both the given CPU count and the 1024 bits of a set. Refused texts leave the set
 * alone, and texts too long for a buffer are cut but still terminated.
 */
#include "base/cpuSet.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(CpuSet, Texts) {
    // Ranges must ascend, so "1-1" is refused, and only three or more neighbours are written as
    // one. Hexadecimal puts the highest word first: CPU 64 is bit 0 of the second word. 4294967297
    // would become 1 if it were cut to 32 bits.
    const struct {
        const char* text;
        uint32_t numCpus;
        const char* list;  // NULL when the text is refused
        const char* ranges;
        const char* hex;
    } cases[] = {
        {"0,2-4", 8, "0,2,3,4", "0,2-4", "0x1d"},
        {"3 , 2,,0-1 10 11 8 ", 16, "0,1,2,3,8,10,11", "0-3,8,10,11", "0xd0f"},
        {"64", 100, "64", "64", "0x1 0000000000000000"},
        {"none", 8, "", "", ""},
        {"default", 3, "0,1,2", "0-2", "0x7"},
        {"1023", 5000, "1023", "1023", nullptr},
        {"1-1", 8},
        {"3-2", 8},
        {"8", 8},
        {"", 8},
        {",1", 8},
        {"1-", 8},
        {"1- 2", 8},
        {"1-2-3", 8},
        {"1 -2", 8},
        {"x", 8},
        {"1x", 8},
        {"all ", 8},
        {"4294967297", 8},
        {"1024", 5000},
        {"0", 0},
    };
    for (const auto& c : cases) {
        const CpuSet before = {{42}};
        CpuSet set = before;
        ASSERT_EQ(CpuSet_FromString(c.text, c.numCpus, &set), c.list != nullptr) << c.text;
        if (c.list == nullptr) {
            EXPECT_EQ(set.words[0], before.words[0]) << c.text;
            continue;
        }
        char buffer[400];
        EXPECT_TRUE(CpuSet_ToString(&set, buffer, sizeof buffer, false));
        EXPECT_STREQ(buffer, c.list);
        EXPECT_TRUE(CpuSet_ToString(&set, buffer, sizeof buffer, true));
        EXPECT_STREQ(buffer, c.ranges);
        EXPECT_TRUE(CpuSet_ToHex(&set, buffer, sizeof buffer));
        if (c.hex != nullptr) {
            EXPECT_STREQ(buffer, c.hex);
        }
    }
}

TEST(CpuSet, AllStaysWithinTheSet) {
    CpuSet set;
    EXPECT_TRUE(CpuSet_FromString("all", 70, &set));
    EXPECT_EQ(CpuSet_PopulationCount(&set), 70U);
    // Of 70 CPUs, 64 fill the first word and six remain, hence 0x3F.
    EXPECT_EQ(set.words[1], 0x3FU);
    EXPECT_TRUE(CpuSet_FromString("all", 4096, &set));
    EXPECT_EQ(CpuSet_PopulationCount(&set), 1024U);
}

TEST(CpuSet, CutsTextsThatDontFit) {
    const CpuSet set = {{0xF00}};
    char buffer[5];
    EXPECT_FALSE(CpuSet_ToString(&set, buffer, sizeof buffer, false));
    // Five bytes hold four characters and the terminator, even if that cuts an entry.
    EXPECT_STREQ(buffer, "8,9,");
    EXPECT_FALSE(CpuSet_ToHex(&set, buffer, sizeof buffer));
    EXPECT_STREQ(buffer, "0xf0");
    EXPECT_FALSE(CpuSet_ToString(&set, buffer, 0, true));
}

}  // namespace
