// The clocks of the virtual-volume client. -1 is a clock that can't be read.
#pragma once

#include <cstdint>

int64_t PloxLibGetCurrentRawNS();
int64_t PloxLibGetCurrentMS();  // corrected by time services, as the daemon's own

// The raw clock in whole seconds.
int32_t PloxLibGetCurrentSeconds();

// The seconds since a reading of that clock: 0 when it went back, -1 when a reading failed.
int32_t PloxLibSecondsSince(int32_t start);
