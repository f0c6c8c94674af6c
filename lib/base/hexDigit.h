// Reading hexadecimal numbers in the middle of a text.
#pragma once

#include <cstdint>

// The value of a digit in either case, or -1.
constexpr int HexDigit(char c) {
    return c >= '0' && c <= '9'   ? c - '0'
           : c >= 'A' && c <= 'F' ? c - 'A' + 10
           : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                  : -1;
}

// The value of the next `count` digits, or -1 when another character, such as the NUL, comes first.
constexpr int64_t HexNumber(const char* digits, int count) {
    int64_t value = 0;
    for (; count > 0; --count, ++digits) {
        const int digit = HexDigit(*digits);
        if (digit < 0) {
            return -1;
        }
        value = value * 16 + digit;
    }
    return value;
}
