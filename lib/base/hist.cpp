#include "base/hist.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "base/logFixed.h"
#include "platform/log.h"

namespace {

struct Bucket {
    uint64_t count = 0;
    uint64_t sum = 0;
    uint64_t smallest = UINT64_MAX;
    uint64_t largest = 0;

    void Add(const Bucket& other) {
        count += other.count;
        sum += other.sum;
        smallest = std::min(smallest, other.smallest);
        largest = std::max(largest, other.largest);
    }
};

// The base-2 logarithm with 8 bits behind the point.
uint32_t Logarithm(uint64_t value) {
    uint32_t numerator;
    uint32_t denominator;
    LogFixed_Base2(value, &numerator, &denominator);
    return numerator * 256 / denominator;
}

constexpr uint32_t logarithmOfZero = 0xFF00;

// The value that has such a logarithm.
uint64_t Power(uint32_t logarithm) {
    if (logarithm == logarithmOfZero) {
        return 0;
    }
    const uint32_t exponent = std::min(logarithm / 256, 63U);
    const auto mantissa =
        static_cast<uint64_t>(std::lround(256 * std::exp2(logarithm % 256 / 256.0)));
    return exponent < 8 ? mantissa >> (8 - exponent) : mantissa << (exponent - 8);
}

uint64_t IntegerPower(uint64_t base, uint32_t exponent) {
    uint64_t result = 1;
    while (exponent-- > 0) {
        result *= base;
    }
    return result;
}

}  // namespace

struct Hist {
    std::string name;
    std::vector<Bucket> buckets;
    uint64_t minimum;
    uint64_t width;
    bool mergeSmall;
    uint32_t threshold;
    uint64_t total = 0;
    uint64_t base = 0;  // of a logarithmic scale

    void LogLine(uint32_t tag, uint32_t first, uint32_t end, const Bucket& bucket) const {
        if (bucket.count == 0) {
            return;
        }
        const char* open = end == buckets.size() ? "+" : " ";
        const float percent = static_cast<float>(bucket.count) * 100 / static_cast<float>(total);
        if (base == 0) {
            Log("%s %u %5ld [%5ld -%6ld%s) count:%5ld (%3.2f%%) min/avg/max: %ld/%3.2f/%ld\n",
                name.c_str(), tag, total, first * width, end * width, open, bucket.count, percent,
                bucket.smallest, static_cast<float>(bucket.sum) / static_cast<float>(bucket.count),
                bucket.largest);
        } else {
            Log("%s %u %5ld [%7ld -%8ld%s) count:%5ld (%3.2f%%) min/gavg/max: %ld/%ld/%ld\n",
                name.c_str(), tag, total, IntegerPower(base, first), IntegerPower(base, end), open,
                bucket.count, percent, Power(static_cast<uint32_t>(bucket.smallest)),
                Power(static_cast<uint32_t>(bucket.sum / bucket.count)),
                Power(static_cast<uint32_t>(bucket.largest)));
        }
    }
};

Hist* Hist_Init(const char* name, uint64_t minimum, uint64_t maximum, uint32_t buckets,
                bool mergeSmall, uint32_t threshold) {
    const uint32_t count = buckets == 0 ? 2 : buckets;
    const uint64_t range = maximum - minimum + 1;
    return new Hist{
        .name = name,
        .buckets = std::vector<Bucket>(count),
        .minimum = minimum,
        .width = std::max<uint64_t>(range / count, 1),
        .mergeSmall = mergeSmall,
        .threshold = threshold == 0 ? 10 : threshold,
    };
}

void Hist_AddEntry(uint64_t value, Hist* histogram) {
    if (value < histogram->minimum) {
        return;
    }
    const uint64_t bucket = std::min<uint64_t>((value - histogram->minimum) / histogram->width,
                                               histogram->buckets.size() - 1);
    histogram->buckets[bucket].Add({1, value, value, value});
    histogram->total++;
}

void Hist_Log(const Hist* histogram, uint32_t tag) {
    const auto& buckets = histogram->buckets;
    for (uint32_t first = 0; first < buckets.size();) {
        Bucket group = buckets[first];
        uint32_t end = first + 1;
        while (histogram->mergeSmall && end < buckets.size() &&
               buckets[end].count < histogram->threshold) {
            group.Add(buckets[end++]);
        }
        histogram->LogLine(tag, first, end, group);
        first = end;
    }
}

void Hist_Cleanup(Hist* histogram) {
    delete histogram;
}

Hist* HistLog_Init(const char* name, uint64_t minimum, uint32_t base, uint32_t buckets,
                   bool mergeSmall, uint32_t threshold) {
    const uint64_t top = minimum * IntegerPower(base, buckets);
    Hist* histogram =
        Hist_Init(name, Logarithm(minimum), Logarithm(top), buckets, mergeSmall, threshold);
    histogram->base = base;
    return histogram;
}

void HistLog_AddEntry(uint64_t value, Hist* histogram) {
    Hist_AddEntry(Logarithm(value), histogram);
}

void HistLog_Log(const Hist* histogram, uint32_t tag) {
    Hist_Log(histogram, tag);
}

void HistLog_Cleanup(Hist* histogram) {
    Hist_Cleanup(histogram);
}
