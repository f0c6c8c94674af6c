/*
 * Checks that a byte range, counted across all entries of a scatter-gather list, can be cut out of
 * it. Each case copies a fresh three-entry list into a larger buffer, drops the range there and
 * compares the remaining entries as text.
 */
#include "base/netSG.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

namespace {

TEST(NetSG, DropsARangeOfBytes) {
    // The entries cover bytes 0 to 10, 10 to 30 and 30 to 35, with `end` exclusive. Dropping 14 to
    // 20 splits the second: 4 bytes stay, and 10 go on at fffffff8 + 10 = 100000002, which carries
    // into the high half. An entry that loses everything stays with length 0.
    const struct {
        uint64_t start;
        uint64_t end;
        const char* left;
    } cases[] = {
        {0, 0, "0+10 fffffff8+20 1000+5"},   {5, 5, "0+10 fffffff8+20 1000+5"},
        {0, 4, "4+6 fffffff8+20 1000+5"},    {5, 32, "0+5 fffffff8+0 1002+3"},
        {10, 30, "0+10 fffffff8+0 1000+5"},  {14, 20, "0+10 fffffff8+4 100000002+10 1000+5"},
        {33, 99, "0+10 fffffff8+20 1000+3"},
    };
    for (const auto& c : cases) {
        alignas(NetSG) char source[sizeof(NetSG) + 3 * sizeof(NetSGEntry)];
        // One entry more than the source, for the split.
        alignas(NetSG) char room[sizeof(NetSG) + 4 * sizeof(NetSGEntry)];
        auto* const original = reinterpret_cast<NetSG*>(source);
        auto* const list = reinterpret_cast<NetSG*>(room);
        original->count = 3;
        original->entries[0] = {0, 0, 10};
        original->entries[1] = {0xFFFFFFF8, 0, 20};
        original->entries[2] = {0x1000, 0, 5};
        NetSG_Copy(list, original);
        NetSG_Drop(list, c.start, c.end);
        std::string left;
        for (int i = 0; i < list->count; i++) {
            const NetSGEntry& entry = list->entries[i];
            char text[64];
            snprintf(text, sizeof text, "%s%lx+%d", i == 0 ? "" : " ",
                     uint64_t{entry.addressHigh} << 32 | entry.addressLow, entry.length);
            left += text;
        }
        EXPECT_EQ(left, c.left) << c.start << " to " << c.end;
    }
}

}  // namespace
