#include "filter/histogram.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "filter/heap.h"

namespace {

template <typename T>
T LimitsOf(const Histogram* histogram) {
    T value;
    memcpy(&value, histogram->limits, sizeof value);
    return value;
}

uint32_t BucketOf(const Histogram* histogram, int64_t value) {
    const uint32_t last = histogram->numBuckets - 1;
    if (histogram->kind == HISTOGRAM_POWERS_OF_TWO) {
        const auto width = static_cast<uint32_t>(std::bit_width(static_cast<uint64_t>(value)));
        const auto exponent = LimitsOf<uint32_t>(histogram);
        return value <= 0 || width <= exponent ? 0 : std::min(width - exponent, last);
    }
    const auto* limits = LimitsOf<const int64_t*>(histogram);
    return static_cast<uint32_t>(std::lower_bound(limits, limits + last, value) - limits);
}

// The total wraps around, as it does when it is added atomically.
int64_t Product(int64_t value, uint64_t count) {
    return static_cast<int64_t>(static_cast<uint64_t>(value) * count);
}

}  // namespace

void Histogram_Init(Histogram* histogram, uint32_t numBuckets, const int64_t* limits) {
    if (histogram == nullptr) {
        return;
    }
    histogram->kind = HISTOGRAM_LIMITS;
    memcpy(histogram->limits, &limits, sizeof limits);
    histogram->numBuckets = numBuckets;
    Histogram_Reset(histogram);
}

void Histogram_Reset(Histogram* histogram) {
    histogram->minimum = INT64_MAX;
    histogram->maximum = INT64_MIN;
    histogram->total = 0;
    histogram->count = 0;
    std::fill_n(histogram->buckets, histogram->numBuckets, 0);
}

Histogram* Histogram_NewWithRA(Heap* heap, uint32_t numBuckets, const int64_t* limits,
                               uint64_t caller) {
    auto* histogram = static_cast<Histogram*>(
        Heap_AlignWithRA(heap, sizeof(Histogram) + sizeof(uint64_t) * numBuckets, 0, caller));
    Histogram_Init(histogram, numBuckets, limits);
    return histogram;
}

void Histogram_Delete(Heap* heap, Histogram* histogram) {
    Heap_Free(heap, histogram);
}

uint64_t Histogram_NeededHeapSpace(uint32_t numBuckets) {
    return Heap_Request2Size(sizeof(Histogram) + sizeof(uint64_t) * numBuckets, 0);
}

void Histogram_Insert(Histogram* histogram, int64_t value) {
    Histogram_InsertN(histogram, value, 1);
}

void Histogram_InsertN(Histogram* histogram, int64_t value, uint64_t count) {
    histogram->minimum = std::min(histogram->minimum, value);
    histogram->maximum = std::max(histogram->maximum, value);
    histogram->total = static_cast<int64_t>(static_cast<uint64_t>(histogram->total) +
                                            static_cast<uint64_t>(Product(value, count)));
    histogram->count += count;
    histogram->buckets[BucketOf(histogram, value)] += count;
}

void Histogram_InsertAtomic(Histogram* histogram, int64_t value) {
    Histogram_InsertNAtomic(histogram, value, 1);
}

void Histogram_InsertNAtomic(Histogram* histogram, int64_t value, uint64_t count) {
    const std::atomic_ref minimum(histogram->minimum);
    for (int64_t before = minimum;
         value < before && !minimum.compare_exchange_weak(before, value);) {
    }
    const std::atomic_ref maximum(histogram->maximum);
    for (int64_t before = maximum;
         value > before && !maximum.compare_exchange_weak(before, value);) {
    }
    std::atomic_ref(histogram->total) += Product(value, count);
    std::atomic_ref(histogram->count) += count;
    std::atomic_ref(histogram->buckets[BucketOf(histogram, value)]) += count;
}

uint32_t Histogram_NumBuckets(const Histogram* histogram) {
    return histogram->numBuckets;
}

int64_t Histogram_Min(const Histogram* histogram) {
    return histogram->minimum;
}

int64_t Histogram_Max(const Histogram* histogram) {
    return histogram->maximum;
}

uint64_t Histogram_Count(const Histogram* histogram) {
    return histogram->count;
}

int64_t Histogram_Total(const Histogram* histogram) {
    return histogram->total;
}

int64_t Histogram_Mean(const Histogram* histogram) {
    const auto count = static_cast<int64_t>(histogram->count);
    return count == 0 ? 0 : histogram->total / count;
}

uint64_t Histogram_BucketCount(const Histogram* histogram, uint32_t bucket) {
    return histogram->buckets[bucket];
}

int64_t Histogram_BucketLimit(const Histogram* histogram, uint32_t bucket) {
    if (bucket >= histogram->numBuckets - 1) {
        return INT64_MAX;
    }
    if (histogram->kind == HISTOGRAM_POWERS_OF_TWO) {
        const uint64_t exponent = uint64_t{LimitsOf<uint32_t>(histogram)} + bucket;
        return exponent >= 63 ? INT64_MAX : (int64_t{1} << exponent) - 1;
    }
    return LimitsOf<const int64_t*>(histogram)[bucket];
}
