// Steps of the catalog's storage, in the host's log, and the numbers in the names of its files.
#pragma once

#include <charconv>
#include <cstdint>
#include <string_view>

#include "platform/log.h"

#define CATALOG_TRACE(format, ...) \
    Log_Level(logDetail, "Rastorage:: " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

// 0 for a text that is anything but a number of 32 bits.
inline uint32_t DecimalOf(std::string_view text) {
    uint32_t number = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && rest == end ? number : 0;
}

}  // namespace HrbLib
