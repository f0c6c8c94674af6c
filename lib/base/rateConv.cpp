/*
 * Expresses the ratio of two rates as a 32-bit multiplier and a right shift, and derives from a
 * pair of matching counts the addend that lines the two clocks up. The parameters build on the
 * ratio and fail when it does; the log functions print the rates and the formula.
 */
#include "base/rateConv.h"

#include <math.h>

#include "platform/log.h"

bool RateConv_ComputeRatio(uint64_t sourceRate, uint64_t targetRate, RateConvRatio* ratio) {
    if (sourceRate == 0 || targetRate == 0) {
        return false;
    }
    int exponent;
    // The mantissa lies in [0.5, 1), so the multiplier uses all 32 bits. For 1000 to 1500 it is
    // 0.75 with exponent 1: multiplier 3221225472, shift 31, and 2 becomes 3.
    double mantissa =
        frexp(static_cast<double>(targetRate) / static_cast<double>(sourceRate), &exponent);
    auto multiplier = static_cast<uint64_t>(llround(ldexp(mantissa, 32)));
    if (multiplier > UINT32_MAX) {
        // Rounded up to 1.0, which is 0.5 with the next exponent.
        multiplier /= 2;
        exponent++;
    }
    // Keeps the shift within 0 to 63.
    if (exponent > 32 || exponent < -31) {
        return false;
    }
    *ratio = {static_cast<uint32_t>(multiplier), static_cast<uint32_t>(32 - exponent)};
    return true;
}

bool RateConv_ComputeParams(uint64_t sourceRate, uint64_t sourceBase, uint64_t targetRate,
                            uint64_t targetBase, RateConvParams* params) {
    RateConvRatio ratio;
    if (!RateConv_ComputeRatio(sourceRate, targetRate, &ratio)) {
        return false;
    }
    const auto product = static_cast<unsigned __int128>(sourceBase) * ratio.multiplier;
    // Half the divisor rounds to nearest. A shift of 0 has nothing to round, and shifting by -1
    // would be undefined.
    const auto half = ratio.shift == 0 ? 0 : static_cast<unsigned __int128>(1) << (ratio.shift - 1);
    const auto converted = static_cast<uint64_t>((product + half) >> ratio.shift);
    *params = {ratio.multiplier, ratio.shift, static_cast<int64_t>(targetBase - converted)};
    return true;
}

void RateConv_LogParams(const char* prefix, uint64_t sourceRate, uint64_t sourceBase,
                        uint64_t targetRate, uint64_t targetBase, const RateConvParams* params) {
    Log("%s %lu @ %luHz -> %lu @ %luHz\n", prefix, sourceBase, sourceRate, targetBase, targetRate);
    Log("%s ((x * %u) >> %u) + %ld\n", prefix, params->multiplier, params->shift, params->addend);
}

void RateConv_LogRatio(const char* prefix, uint64_t sourceRate, uint64_t targetRate,
                       const RateConvRatio* ratio) {
    Log("%s %luHz -> %luHz\n", prefix, sourceRate, targetRate);
    Log("%s ((x * %u) >> %u)\n", prefix, ratio->multiplier, ratio->shift);
}
