/*
 * Tests two growable arrays: DynArray, with elements of a fixed width, and DimArray, which also
 * tracks which elements are in use. The first test covers zeroed elements, sorting and the kept
 * allocation, the second the search for free elements.
 */
#include "base/dynArray.h"

#include <gtest/gtest.h>

#include <cstdint>

#include "base/dimArray.h"

namespace {

// The difference fits an int because the test sorts only values from 0 to 99.
int CompareInts(const void* a, const void* b) {
    return *static_cast<const int32_t*>(a) - *static_cast<const int32_t*>(b);
}

TEST(DynArray, KeepsItsAllocationAndSorts) {
    DynArray array;
    ASSERT_TRUE(DynArray_Init(&array, 100, sizeof(int32_t)));
    const auto at = [&](uint32_t i) -> int32_t& {
        return *static_cast<int32_t*>(DynArray_AddressOf(&array, i));
    };
    for (uint32_t i = 0; i < 100; i++) {
        EXPECT_EQ(at(i), 0);
        // 37 shares no factor with 100, so this yields each value from 0 to 99 once, out of order:
        // 0, 37, 74, 11 and so on.
        at(i) = static_cast<int32_t>(i * 37 % 100);
    }
    DynArray_QSort(&array, CompareInts);
    EXPECT_EQ(at(0), 0);
    EXPECT_EQ(at(99), 99);

    const void* data = array.buf.data;
    EXPECT_TRUE(DynArray_SetCount(&array, 3));
    EXPECT_EQ(DynArray_Count(&array), 3U);
    EXPECT_EQ(DynArray_AllocCount(&array), 100U);
    EXPECT_TRUE(DynArray_SetCount(&array, 100));
    EXPECT_EQ(array.buf.data, data);

    // Four elements of this width exceed SIZE_MAX, so the size computation has to notice the
    // overflow instead of wrapping.
    array.width = SIZE_MAX / 2;
    EXPECT_FALSE(DynArray_SetCount(&array, 4));
    DynArray_Destroy(&array);
}

TEST(DimArray, FindsFreeElementsAndGrows) {
    DimArray array;
    ASSERT_TRUE(DimArray_Init(&array, 3, 50));
    uint32_t index;
    for (uint32_t i = 0; i < 10; i++) {
        ASSERT_TRUE(DimArray_GetAvailableEntry(&array, 0, &index));
        EXPECT_EQ(index, i);
        DimArray_SetValid(&array, index, true);
    }
    EXPECT_EQ(DynArray_Count(&array.array), 10U);

    DimArray_SetValid(&array, 4, false);
    EXPECT_TRUE(DimArray_Trim(&array));
    // Finding an element does not reserve it; only DimArray_SetValid does. Element 4 therefore
    // stays free below, yet a search from 5 passes the used elements 5 to 9 and gives 10 without
    // turning back. A start beyond the end is returned as it is, and the count stays 10.
    EXPECT_TRUE(DimArray_GetAvailableEntry(&array, 2, &index));
    EXPECT_EQ(index, 4U);
    EXPECT_TRUE(DimArray_GetAvailableEntry(&array, 99, &index));
    EXPECT_EQ(index, 99U);
    EXPECT_EQ(DynArray_Count(&array.array), 10U);
    EXPECT_TRUE(DimArray_GetAvailableEntry(&array, 5, &index));
    EXPECT_EQ(index, 10U);
    DimArray_Destroy(&array);
}

}  // namespace
