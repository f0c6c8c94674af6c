/*
 * Tests the byte buffer DynBuf: how its allocation grows, how bytes are inserted and handed over,
 * and what remains after a failure. The buffer keeps its used size apart from its allocated size,
 * and the tests check both, since detaching and trimming affect them differently. Text copies just
 * the used bytes.
 */
#include "base/dynBuf.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <string.h>

#include <string>

#include "base/owned.h"

namespace {

std::string Text(const DynBuf& buf) {
    return {buf.data, buf.size};
}

TEST(DynBuf, GrowsByDoublingAndThenInSteps) {
    // The allocation starts at 128 and doubles while it is below 262144; from there on it grows by
    // 262144, as in 300000 + 262144 = 562144. A larger minimum wins, so 128 with a minimum of 1000
    // gives 1000 and not 256.
    const struct {
        size_t allocated;
        size_t minimum;
        size_t grown;
    } cases[] = {
        {0, 1, 128},
        {0, 200, 200},
        {128, 1, 256},
        {128, 1000, 1000},
        {262143, 262144, 524286},
        {262144, 262145, 524288},
        {300000, 300001, 562144},
    };
    for (const auto& c : cases) {
        DynBuf buf;
        DynBuf_InitWithMemory(&buf, c.allocated, c.allocated == 0 ? nullptr : malloc(c.allocated));
        EXPECT_TRUE(DynBuf_Enlarge(&buf, c.minimum));
        EXPECT_EQ(buf.allocated, c.grown) << c.allocated << " " << c.minimum;
        EXPECT_EQ(buf.size, 0U);
        DynBuf_Destroy(&buf);
    }
}

TEST(DynBuf, InsertsAppendsAndTrims) {
    DynBuf buf;
    DynBuf_InitWithString(&buf, strdup("held"));
    // The allocation includes the terminating NUL, but the used size does not: the next append
    // continues right after "held".
    EXPECT_EQ(buf.allocated, 5U);
    EXPECT_TRUE(DynBuf_Append(&buf, " it", 3));
    EXPECT_TRUE(DynBuf_Insert(&buf, 0, "with", 4));
    EXPECT_TRUE(DynBuf_Insert(&buf, 4, " me ", 3));
    EXPECT_TRUE(DynBuf_Append(&buf, nullptr, 0));
    EXPECT_EQ(Text(buf), "with meheld it");

    DynBuf copy;
    EXPECT_TRUE(DynBuf_Copy(&buf, &copy));
    EXPECT_EQ(Text(copy), Text(buf));
    EXPECT_NE(copy.data, buf.data);
    DynBuf_Destroy(&copy);

    // Trimming leaves no spare byte, so DynBuf_DetachString has to make room for its NUL.
    EXPECT_TRUE(DynBuf_Trim(&buf));
    EXPECT_EQ(buf.allocated, buf.size);
    EXPECT_STREQ(Owned<char>(DynBuf_DetachString(&buf)).get(), "with meheld it");

    DynBuf_Init(&buf);
    EXPECT_TRUE(DynBuf_Enlarge(&buf, 1));
    EXPECT_TRUE(DynBuf_Trim(&buf));
    EXPECT_EQ(buf.data, nullptr);
}

TEST(DynBuf, WhatWasDetachedNeverComesBackAsGarbage) {
    DynBuf buf;
    DynBuf_Init(&buf);
    const auto detach = [&] {
        EXPECT_TRUE(DynBuf_Append(&buf, "0123456789", 10));
        free(DynBuf_Detach(&buf));
        // Detaching gives the memory away but leaves the size at 10. The next append, enlargement
        // or string detach must therefore restart from 0 instead of treating ten bytes of new
        // memory as content.
        EXPECT_EQ(buf.size, 10U);
    };
    detach();
    EXPECT_TRUE(DynBuf_Append(&buf, "new", 3));
    EXPECT_EQ(Text(buf), "new");
    DynBuf_Destroy(&buf);
    detach();
    EXPECT_TRUE(DynBuf_Enlarge(&buf, 1));
    EXPECT_EQ(buf.size, 0U);
    DynBuf_Destroy(&buf);
    detach();
    EXPECT_STREQ(Owned<char>(DynBuf_DetachString(&buf)).get(), "");
}

TEST(DynBuf, FailuresLeaveTheBufferAsItWas) {
    DynBuf buf;
    DynBuf_InitWithString(&buf, strdup("abc"));
    // 3 + (SIZE_MAX - 1) wraps around to 1, which would seem to fit the 4 allocated bytes.
    // SIZE_MAX / 4 does not wrap, but cannot be allocated.
    EXPECT_FALSE(DynBuf_Append(&buf, "x", SIZE_MAX - 1));
    EXPECT_FALSE(DynBuf_Insert(&buf, 1, "x", SIZE_MAX / 4));
    EXPECT_FALSE(DynBuf_Enlarge(&buf, SIZE_MAX / 4));
    EXPECT_EQ(Text(buf), "abc");
    EXPECT_EQ(buf.allocated, 4U);
    // The death test runs the call in a child process, so the buffer here stays intact and still
    // has to be destroyed.
    EXPECT_DEATH(DynBuf_SafeInternalAppend(&buf, "x", SIZE_MAX / 4, "disk.cpp", 7),
                 "Unrecoverable memory allocation failure at disk.cpp:7");
    DynBuf_Destroy(&buf);
}

}  // namespace
