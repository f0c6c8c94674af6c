#include "base/threadSlots.h"

#include <atomic>

uint32_t ThreadSlotNumber() {
    static std::atomic<uint32_t> last;
    static thread_local uint32_t number;  // 0 until the thread has one
    if (number == 0) {
        number = last.fetch_add(1, std::memory_order_relaxed) + 1;
    }
    return number;
}
