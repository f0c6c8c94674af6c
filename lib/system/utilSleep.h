// Sleeping for at least as long as asked, whatever signals arrive.
#pragma once

#include <cstdint>

extern "C" {
// Returns at once below 0.
void Util_Usleep(int64_t microseconds);
void Util_Sleep(uint32_t seconds);
}
