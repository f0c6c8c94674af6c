// Memory that many threads write to all the time. Each thread has a slot of its own, as a rule, so
// that no cache line travels between processors; whoever wants the whole looks at every slot.
#pragma once

#include <cstddef>
#include <cstdint>

// The slot of the calling thread among 64. Goes by where the system keeps the thread's data: asking
// for a variable of the thread would take longer than most of what the slots are for.
inline size_t ThreadSlotNumber() {
    constexpr uint64_t golden = 0x9E3779B97F4A7C15;  // spreads neighbours
    return (reinterpret_cast<uintptr_t>(__builtin_thread_pointer()) >> 12) * golden >> 58;
}

// Two threads can meet in a slot, so what it holds changes atomically.
template <typename Slot>
class ThreadSlots {
    struct alignas(64) Line : Slot {};

public:
    Slot& Own() {
        return mLines[ThreadSlotNumber() % count];
    }
    Line* begin() {
        return mLines;
    }
    Line* end() {
        return mLines + count;
    }

private:
    static constexpr size_t count = 16;

    Line mLines[count] = {};
};
