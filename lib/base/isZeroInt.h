// Whether memory holds nothing but zeros.
#pragma once

#include <cstddef>
#include <cstring>

// Memory whose first byte is zero and in which every byte equals the one before it. Most data that
// isn't zero shows it in the first bytes, and memcmp() stops there.
inline bool IsZero(const void* data, size_t length) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    return length == 0 || (bytes[0] == 0 && memcmp(bytes, bytes + 1, length - 1) == 0);
}
