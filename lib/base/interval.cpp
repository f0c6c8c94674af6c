#include "base/interval.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/bitVector.h"
#include "base/str.h"
#include "base/util.h"

namespace {

constexpr uint64_t freeTag = 0;
constexpr uint64_t usedTag = 1;
constexpr int32_t applyAgain = 0;

uint64_t Lower(const Interval& interval) {
    return std::min(interval.first, interval.second);
}

uint64_t Upper(const Interval& interval) {
    return std::max(interval.first, interval.second);
}

bool CoversSomething(const Interval& interval) {
    return interval.tag == usedTag && interval.first != interval.second;
}

bool SameKind(const Interval& a, const Interval& b) {
    return (a.first > a.second) == (b.first > b.second);
}

// An interval of the same kind with other bounds.
Interval WithBounds(const Interval& interval, uint64_t lower, uint64_t upper) {
    return interval.first > interval.second ? Interval{usedTag, upper, lower}
                                            : Interval{usedTag, lower, upper};
}

// The slots for intervals, without the header.
template <typename Slot>
std::span<Slot> SlotsOf(Slot* list) {
    if (list == nullptr) {
        return {};
    }
    return list->tag > usedTag ? std::span(list + 1, list->tag - 1) : std::span(list, 1);
}

// A list with more free slots. Those in use keep their places.
Interval* Grow(Interval* list) {
    if (list == nullptr) {
        return static_cast<Interval*>(UtilSafeCalloc0(1, sizeof(Interval)));
    }
    const uint64_t before = std::max(list->tag, usedTag);
    const uint64_t after = (8 * before + 8) / 5;
    list = static_cast<Interval*>(UtilSafeRealloc0(list, after * sizeof(Interval)));
    std::fill(list + before, list + after, Interval{});
    if (before == 1) {
        list[1] = list[0];
    }
    list[0] = {after, 0, 0};
    return list;
}

// FALSE when all slots are in use.
bool Insert(Interval* position, Interval* end, const Interval& interval) {
    if (end[-1].tag != freeTag) {
        return false;
    }
    std::copy_backward(position, end - 1, end);
    *position = interval;
    return true;
}

void Remove(Interval* position, Interval* end) {
    std::copy(position + 1, end, position);
    end[-1] = {};
}

// Brings an interval whose lower bound has grown back into the order of the list.
void Settle(Interval* position, Interval* end) {
    while (position + 1 != end && position[1].tag == usedTag &&
           Lower(position[1]) < Lower(*position)) {
        std::swap(position[0], position[1]);
        position++;
    }
}

void CutFront(Interval* position, Interval* end, uint64_t lower) {
    if (Upper(*position) <= lower) {
        Remove(position, end);
    } else {
        *position = WithBounds(*position, lower, Upper(*position));
        Settle(position, end);
    }
}

// Gives what the interval covers from the bound on a slot of its own, further on in the list. FALSE
// when there is no slot for it.
bool SplitOff(Interval* position, Interval* end, uint64_t bound) {
    if (Upper(*position) <= bound) {
        return true;
    }
    if (!Insert(position + 1, end, WithBounds(*position, bound, Upper(*position)))) {
        return false;
    }
    *position = WithBounds(*position, Lower(*position), bound);
    Settle(position + 1, end);
    return true;
}

// Whether `a` starts before the end of `b`; for two of a kind, touching it is enough.
bool ReachesBackTo(const Interval& a, const Interval& b) {
    return SameKind(a, b) ? Lower(a) <= Upper(b) : Lower(a) < Upper(b);
}

int32_t Layer(const Interval* source, Interval* position, Interval* end) {
    if (!CoversSomething(*source)) {
        return INTERVAL_DONE;
    }
    if (position->tag == usedTag) {
        if (!ReachesBackTo(*source, *position)) {
            return INTERVAL_NEXT_SLOT;
        }
        if (!SameKind(*source, *position) && Lower(*position) < Lower(*source)) {
            if (!SplitOff(position, end, Upper(*source))) {
                return INTERVAL_GROW;
            }
            *position = WithBounds(*position, Lower(*position), Lower(*source));
            return INTERVAL_NEXT_SLOT;
        }
    }
    Interval laid = *source;
    while (position->tag == usedTag && ReachesBackTo(*position, laid)) {
        if (SameKind(*position, laid)) {
            laid = WithBounds(laid, std::min(Lower(*position), Lower(laid)),
                              std::max(Upper(*position), Upper(laid)));
            Remove(position, end);
        } else {
            CutFront(position, end, Upper(laid));
        }
    }
    return Insert(position, end, laid) ? INTERVAL_DONE : INTERVAL_GROW;
}

// What the position holds was left by all earlier source intervals, which lie further down: what of
// it comes before this one is wanted by none.
int32_t Sift(const Interval* source, Interval* position, Interval* end) {
    if (!CoversSomething(*source) || position->tag != usedTag ||
        Lower(*position) >= Upper(*source)) {
        return INTERVAL_DONE;
    }
    if (!SameKind(*source, *position) || Upper(*position) <= Lower(*source)) {
        CutFront(position, end, Upper(*source));
        return applyAgain;
    }
    if (!SplitOff(position, end, Upper(*source))) {
        return INTERVAL_GROW;
    }
    *position = WithBounds(*position, std::max(Lower(*position), Lower(*source)), Upper(*position));
    return INTERVAL_NEXT_SLOT;
}

struct ListSource : IntervalOperations {
    const Interval* list;
    const Interval* end;
};

const Interval* FirstOfList(IntervalOperations* operations, const Interval*, uint64_t, uint64_t) {
    auto* const source = static_cast<ListSource*>(operations);
    const auto slots = SlotsOf(source->list);
    source->end = slots.data() + slots.size();
    return slots.data();
}

const Interval* NextOfList(IntervalOperations* operations, const Interval* interval) {
    return interval + 1 == static_cast<ListSource*>(operations)->end ? nullptr : interval + 1;
}

struct BitSource : IntervalOperations {
    Interval run;
    const BitVector* bits;
    uint64_t granularity;
    uint64_t nextBit;
};

const Interval* NextRun(IntervalOperations* operations, const Interval*) {
    auto* const source = static_cast<BitSource*>(operations);
    uint64_t first;
    uint64_t length;
    if (!BitVector_NextExtent64(source->bits, source->nextBit, true, &first, &length)) {
        return nullptr;
    }
    source->nextBit = first + length;
    source->run = {usedTag, first * source->granularity, source->nextBit * source->granularity};
    return &source->run;
}

const Interval* FirstRun(IntervalOperations* operations, const Interval*, uint64_t, uint64_t) {
    return NextRun(operations, nullptr);
}

}  // namespace

Interval* IntervalOperate(IntervalOperations* operations, Interval* target, bool sift,
                          uint64_t value1, uint64_t value2) {
    size_t position = 0;
    const Interval* source = operations->first(operations, target, value1, value2);
    while (source != nullptr) {
        if (position == SlotsOf(target).size()) {
            target = Grow(target);
        }
        const auto slots = SlotsOf(target);
        const int32_t step =
            operations->apply(source, slots.data() + position, slots.data() + slots.size());
        if (step == INTERVAL_GROW) {
            target = Grow(target);
        }
        if (step == INTERVAL_NEXT_SLOT || step == INTERVAL_DONE_AND_NEXT) {
            position++;
        }
        if (step == INTERVAL_DONE || step == INTERVAL_DONE_AND_NEXT) {
            source = operations->next(operations, source);
        }
    }
    if (sift) {
        const auto slots = SlotsOf(target);
        std::fill(slots.begin() + position, slots.end(), Interval{});
    }
    return target;
}

Interval* Interval_Layer(const Interval* source, Interval* target, uint64_t, uint64_t value1,
                         uint64_t value2) {
    ListSource operations = {{FirstOfList, NextOfList, Layer}, source, nullptr};
    return IntervalOperate(&operations, target, false, value1, value2);
}

Interval* Interval_Sift(const Interval* source, Interval* target, uint64_t, uint64_t value1,
                        uint64_t value2) {
    ListSource operations = {{FirstOfList, NextOfList, Sift}, source, nullptr};
    return IntervalOperate(&operations, target, true, value1, value2);
}

Interval* Interval_LayerBitVector(const BitVector* bits, uint64_t granularity, Interval* target) {
    BitSource operations = {{FirstRun, NextRun, Layer}, {}, bits, granularity, 0};
    return IntervalOperate(&operations, target, false, 0, 0);
}

Interval* Interval_Coalesce(Interval* list) {
    Interval* kept = nullptr;
    for (Interval& slot : SlotsOf(list)) {
        const Interval interval = slot;
        if (interval.tag != usedTag) {
            break;
        }
        if (kept != nullptr && SameKind(interval, *kept) && Lower(interval) <= Upper(*kept)) {
            *kept = WithBounds(*kept, Lower(*kept), std::max(Upper(*kept), Upper(interval)));
            slot = {};
        } else {
            kept = kept == nullptr ? &slot : kept + 1;
            std::swap(*kept, slot);
        }
    }
    return list;
}

char* Interval_String(char* buffer, size_t size, const Interval* list) {
    const auto slots = SlotsOf(list);
    const auto used =
        std::find_if(slots.begin(), slots.end(),
                     [](const Interval& interval) { return interval.tag == freeTag; }) -
        slots.begin();
    const uint64_t capacity = list == nullptr ? 0 : std::max(list->tag, usedTag);
    char* end = buffer;
    int length = Str_Snprintf(end, size, "%luof%lu:", used, capacity);
    for (auto interval = slots.begin(); interval != slots.end() && length >= 0; interval++) {
        end += length;
        size -= length;
        length = Str_Snprintf(end, size, " %lu,%lu..%lu", interval->tag, interval->first,
                              interval->second);
    }
    return buffer;
}
