// Converts counts between clocks of different rates by one multiplication and one shift.
#pragma once

#include <cstdint>

// y = ((x * multiplier) >> shift) + addend, with the product in more than 64 bits.
struct RateConvParams {
    uint32_t multiplier;
    uint32_t shift;
    int64_t addend;
};

// The same without an addend.
struct RateConvRatio {
    uint32_t multiplier;
    uint32_t shift;
};

extern "C" {

// The conversion that takes `sourceBase` to `targetBase`. FALSE when a rate is 0 or the two are too
// far apart.
bool RateConv_ComputeParams(uint64_t sourceRate, uint64_t sourceBase, uint64_t targetRate,
                            uint64_t targetBase, RateConvParams* params);
bool RateConv_ComputeRatio(uint64_t sourceRate, uint64_t targetRate, RateConvRatio* ratio);

void RateConv_LogParams(const char* prefix, uint64_t sourceRate, uint64_t sourceBase,
                        uint64_t targetRate, uint64_t targetBase, const RateConvParams* params);
void RateConv_LogRatio(const char* prefix, uint64_t sourceRate, uint64_t targetRate,
                       const RateConvRatio* ratio);
}
