/*
 * Remembers the size of the largest block allocated, as told by a hook of the address sanitizer,
 * and hands it out while resetting it to 0 in one atomic step.
 */
#include "support/largestAllocation.h"

#include <atomic>

namespace {

std::atomic<size_t> largest;

[[maybe_unused]] void Allocated(const volatile void*, size_t size) {
    if (size > largest) {
        largest = size;
    }
}

}  // namespace

#ifdef __SANITIZE_ADDRESS__
extern "C" int __sanitizer_install_malloc_and_free_hooks(
    void (*allocated)(const volatile void* block, size_t size),
    void (*freed)(const volatile void* block));
#endif

size_t TakeLargestAllocation() {
#ifdef __SANITIZE_ADDRESS__
    // The hook is set by the first call, once per process. Earlier allocations are not seen, so
    // call this before the work to be measured too.
    static const int installed =
        __sanitizer_install_malloc_and_free_hooks(Allocated, [](const volatile void*) {});
    (void)installed;
#endif
    return largest.exchange(0);
}
