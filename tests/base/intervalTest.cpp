/*
 * Tests interval lists, in which a range is ascending or descending depending on which end comes
 * first. Interval_Layer puts one list over another, Interval_Sift keeps what both share, and
 * Interval_Coalesce joins neighbours. MakeList and Used convert between plain pairs and the slot
 * layout, and Apply runs one operation on them. Besides fixed cases, random lists are compared
 * with a simple model that holds one number per position.
 */
#include "base/interval.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "base/bitVector.h"
#include "base/owned.h"

namespace {

using Ranges = std::vector<std::pair<uint64_t, uint64_t>>;

// A list without any free slot.
Interval* MakeList(const Ranges& ranges) {
    if (ranges.empty()) {
        return nullptr;
    }
    auto* const list = static_cast<Interval*>(calloc(ranges.size() + 1, sizeof(Interval)));
    // Slot 0 is a header whose tag counts all slots, itself included. One range already gives 2,
    // so a header can't be mistaken for a used slot, whose tag is 1.
    list[0].tag = ranges.size() + 1;
    for (size_t i = 0; i < ranges.size(); i++) {
        list[i + 1] = {1, ranges[i].first, ranges[i].second};
    }
    return list;
}

Ranges Used(const Interval* list) {
    Ranges ranges;
    if (list != nullptr) {
        // A tag of 1 in the first slot means a lone interval without a header. Otherwise the walk
        // starts after the header and skips free slots.
        const bool hasHeader = list->tag > 1;
        for (uint64_t i = hasHeader ? 1 : 0; i < (hasHeader ? list->tag : 1); i++) {
            if (list[i].tag == 1) {
                ranges.emplace_back(list[i].first, list[i].second);
            }
        }
    }
    return ranges;
}

using Operation = Interval* (*)(const Interval*, Interval*, uint64_t, uint64_t, uint64_t);

Ranges Apply(Operation operation, const Ranges& source, const Ranges& target) {
    const Owned<Interval> from(MakeList(source));
    // The operation takes over the target list and returns the one to free, whereas the source
    // stays with the caller.
    return Used(Owned<Interval>(operation(from.get(), MakeList(target), 0, 0, 0)).get());
}

TEST(Interval, LaysAndSifts) {
    // Ranges include their lower end but not their upper one, so {0, 10} and {10, 20} share
    // nothing. Direction counts as well: {5, 10} laid over {30, 0} cuts the descending range into
    // {5, 0} and {30, 10}, and sifting opposite directions leaves nothing. An empty range such as
    // {4, 4} has no effect.
    const struct {
        Operation operation;
        Ranges source;
        Ranges target;
        Ranges result;
    } cases[] = {
        {Interval_Layer, {{0, 10}}, {{20, 30}}, {{0, 10}, {20, 30}}},
        {Interval_Layer, {{0, 25}}, {{20, 30}}, {{0, 30}}},
        {Interval_Layer, {{0, 40}}, {{10, 20}}, {{0, 40}}},
        {Interval_Layer, {{10, 0}}, {{0, 30}}, {{10, 0}, {10, 30}}},
        {Interval_Layer, {{5, 10}}, {{30, 0}}, {{5, 0}, {5, 10}, {30, 10}}},
        {Interval_Layer, {{4, 4}}, {{9, 0}}, {{9, 0}}},
        {Interval_Sift, {{0, 10}, {20, 30}}, {{5, 25}}, {{5, 10}, {20, 25}}},
        {Interval_Sift, {{0, 10}}, {{10, 20}}, {}},
        {Interval_Sift, {{20, 10}}, {{10, 20}}, {}},
        {Interval_Sift, {}, {{10, 20}, {30, 40}}, {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Apply(c.operation, c.source, c.target), c.result) << "case " << &c - cases;
    }
}

// Which kind covers each number: 0 none, 1 ascending, 2 descending.
using Kinds = std::array<int, 30>;

// Cuts the 30 positions into runs of 1 to 8 and gives each run a random kind, so the ranges come
// out sorted and disjoint. Neighbouring runs may get the same kind, which yields touching ranges.
Ranges RandomRanges(std::mt19937& random, Kinds* kinds) {
    Ranges ranges;
    kinds->fill(0);
    for (size_t start = 0; start < kinds->size();) {
        const size_t end = std::min(kinds->size(), start + 1 + random() % 8);
        const int kind = random() % 3;
        std::fill(kinds->begin() + start, kinds->begin() + end, kind);
        if (kind != 0) {
            ranges.emplace_back(kind == 1 ? start : end, kind == 1 ? end : start);
        }
        start = end;
    }
    return ranges;
}

Kinds KindsOf(const Ranges& ranges) {
    Kinds kinds = {};
    for (const auto& [first, second] : ranges) {
        std::fill(kinds.begin() + std::min(first, second), kinds.begin() + std::max(first, second),
                  first < second ? 1 : 2);
    }
    return kinds;
}

TEST(Interval, AgreesWithAnArrayOfNumbers) {
    // The fixed seed makes each round repeatable, so the number printed on failure identifies the
    // input.
    std::mt19937 random(1);
    for (int round = 0; round < 3000; round++) {
        Kinds source;
        Kinds target;
        const Ranges sourceRanges = RandomRanges(random, &source);
        const Ranges targetRanges = RandomRanges(random, &target);
        Kinds layered = target;
        Kinds sifted = target;
        for (size_t i = 0; i < source.size(); i++) {
            // The source wins wherever it covers a position. Sifting keeps a position only if both
            // lists cover it in the same direction.
            layered[i] = source[i] != 0 ? source[i] : target[i];
            sifted[i] = source[i] == target[i] ? target[i] : 0;
        }
        for (const bool layer : {true, false}) {
            const Ranges result =
                Apply(layer ? Interval_Layer : Interval_Sift, sourceRanges, targetRanges);
            ASSERT_EQ(KindsOf(result), layer ? layered : sifted) << round;
            // Sorted by the lower end, which is the second number of a descending range.
            ASSERT_TRUE(std::is_sorted(result.begin(), result.end(), [](auto a, auto b) {
                return std::min(a.first, a.second) < std::min(b.first, b.second);
            })) << round;

            // Joining ranges may change their number but not which positions they cover.
            const Owned<Interval> merged(Interval_Coalesce(MakeList(result)));
            ASSERT_EQ(KindsOf(Used(merged.get())), layer ? layered : sifted) << round;
        }
    }
}

TEST(Interval, LaysRunsOfBits) {
    BitVector* const bits = BitVector_SafeAlloc(70);
    EXPECT_EQ(Interval_LayerBitVector(bits, 10, nullptr), nullptr);
    // Each bit stands for 10 numbers, so the two bits from 1 on cover 10 to 30. The other run
    // reaches the last of the 70 bits and has to be closed at 700.
    BitVector_SetExtentFast(bits, 1, 2);
    BitVector_SetExtentFast(bits, 60, 10);
    const Owned<Interval> list(Interval_LayerBitVector(bits, 10, MakeList({{25, 5}})));
    EXPECT_EQ(Used(list.get()), (Ranges{{10, 5}, {10, 30}, {600, 700}}));
    BitVector_Free(bits);
}

TEST(Interval, ListsGrowAndPrint) {
    Owned<Interval> list;
    std::string capacities;
    for (uint64_t i = 0; i < 7; i++) {
        const Interval single = {1, i * 10, i * 10 + 5};
        // The list is released before the call because the operation takes it over and may return
        // another one.
        list.reset(Interval_Layer(&single, list.release(), 0, 0, 0));
        capacities += std::to_string(list->tag) + " ";
    }
    // The first interval needs no header; two need 3 slots with it. The third needs 4 and gets 6,
    // which lasts for five intervals, and the sixth needs 7 and gets 11.
    EXPECT_EQ(capacities, "1 3 6 6 6 11 11 ");

    char text[64];
    EXPECT_STREQ(Interval_String(text, sizeof text, nullptr), "0of0:");
    Interval three[3] = {{3, 0, 0}, {1, 0, 10}, {0, 0, 0}};
    EXPECT_STREQ(Interval_String(text, sizeof text, three), "1of3: 1,0..10 0,0..0");
    // A size of 10 leaves room for nine characters and the NUL, so the text is cut off there.
    EXPECT_STREQ(Interval_String(text, 10, three), "1of3: 1,0");
}

TEST(Interval, CoalescingKeepsTheFurtherEnd) {
    const Owned<Interval> list(
        Interval_Coalesce(MakeList({{0, 30}, {5, 10}, {30, 31}, {40, 31}, {31, 50}})));
    // {5, 10} lies within {0, 30} and must not pull its end back to 10; {30, 31} then extends it.
    // The descending {40, 31} stays separate, and so does {31, 50} after it.
    EXPECT_EQ(Used(list.get()), (Ranges{{0, 31}, {40, 31}, {31, 50}}));
}

}  // namespace
