// Lists of ranges of 64-bit numbers, each of one of two kinds, that can be laid over one another.
//
// A list is one heap block of slots, freed by the caller with free(). It is either a single slot,
// or a header whose tag (2 or more) is the number of slots, itself included, followed by the
// intervals in the order of their lower bounds and then by free slots. NULL is an empty list. Lists
// move as they grow: whoever passes one to a function keeps the pointer that comes back. Intervals
// of different kinds in one list don't overlap.
#pragma once

#include <cstddef>
#include <cstdint>

struct BitVector;

// Covers the numbers from the smaller word up to, not including, the larger one. Which of them
// comes first tells the kind: ascending or descending.
struct Interval {
    uint64_t tag;  // 0 free, 1 in use
    uint64_t first;
    uint64_t second;
};

// What an `apply` function says about the source interval and the position in the target.
enum IntervalStep : int32_t {
    INTERVAL_DONE = 1,           // next source interval, same position
    INTERVAL_NEXT_SLOT = 2,      // same source interval, next position
    INTERVAL_DONE_AND_NEXT = 3,  // next source interval, next position
    INTERVAL_GROW = 4,           // the same again in a list with another free slot
    // Anything else: the same again.
};

// Where source intervals come from and what each does to the target. Sources append their own state
// to the record.
struct IntervalOperations {
    // The first source interval and the one after the given one; NULL when there is none.
    const Interval* (*first)(IntervalOperations* operations, const Interval* target,
                             uint64_t value1, uint64_t value2);
    const Interval* (*next)(IntervalOperations* operations, const Interval* interval);
    // Applies the source interval to the target slots from `position` up to `end`.
    int32_t (*apply)(const Interval* source, Interval* position, Interval* end);
};

extern "C" {

// Takes each source interval along the target list. With `sift`, intervals that no source interval
// reached are removed in the end.
Interval* IntervalOperate(IntervalOperations* operations, Interval* target, bool sift,
                          uint64_t value1, uint64_t value2);

// Adds the intervals of the source to the target; where they meet intervals of the other kind, the
// source wins. The three numbers are reserved.
Interval* Interval_Layer(const Interval* source, Interval* target, uint64_t reserved,
                         uint64_t value1, uint64_t value2);

// Keeps of the target only what lies inside intervals of the same kind in the source.
Interval* Interval_Sift(const Interval* source, Interval* target, uint64_t reserved,
                        uint64_t value1, uint64_t value2);

// Adds an ascending interval for each run of set bits, as Interval_Layer does. A bit stands for
// `granularity` numbers, at least 1.
Interval* Interval_LayerBitVector(const BitVector* bits, uint64_t granularity, Interval* target);

// Merges neighbours of one kind that touch or overlap, in place.
Interval* Interval_Coalesce(Interval* list);

// Writes the list for a log, cut at the size of the buffer. Returns the buffer.
char* Interval_String(char* buffer, size_t size, const Interval* list);
}
