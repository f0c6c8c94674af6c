// Memory that many threads write to all the time. Each thread has a slot of its own, so that no
// cache line travels between processors; whoever wants the whole looks at every slot.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" uint32_t ThreadSlotNumber(void);  // of the calling thread; they count up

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
