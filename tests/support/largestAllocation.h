// How much memory something asks for at once. Only the address sanitizer can tell; without it the
// answer is always 0.
#pragma once

#include <cstddef>

// The largest block that any thread allocated since the last call.
size_t TakeLargestAllocation();
