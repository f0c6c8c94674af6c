// Memory that many threads write to all the time. Each thread has a slot of its own, as a rule, so
// that no cache line travels between processors; whoever wants the whole looks at every slot.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t threadSlotCount = 16;

// The slot of the calling thread. Goes by where the system keeps the thread's data: asking for a
// variable of the thread would take longer than most of what the slots are for.
inline size_t ThreadSlotNumber() {
    // Gives eight threads eight slots when they were started one after the other, with stacks of
    // any usual size.
    constexpr uint64_t spread = 0x01B87F6AF507C6DD;
    return (reinterpret_cast<uintptr_t>(__builtin_thread_pointer()) >> 12) * spread >> 60;
}

// Two threads can meet in a slot, so what it holds changes atomically.
template <typename Slot>
class ThreadSlots {
    struct alignas(64) Line : Slot {};

public:
    Slot& Own() {
        return mLines[ThreadSlotNumber()];
    }
    Line* begin() {
        return mLines;
    }
    Line* end() {
        return mLines + threadSlotCount;
    }

private:
    Line mLines[threadSlotCount] = {};
};
