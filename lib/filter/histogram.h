// Histograms of 64-bit values, each one flat record: in a heap, in shared memory, or in another
// record.
//
// The kernel's filter module reads them, too. `limits` are the largest values of all buckets but
// the last, ascending; they stay the caller's as long as the histogram is used. Inserts that aren't
// atomic need the caller's lock.
#pragma once

#include <cstdint>

struct Heap;

enum HistogramKind : uint32_t {
    HISTOGRAM_POWERS_OF_TWO = 11,  // the limits are 2^e - 1, 2^(e+1) - 1 and so on
    HISTOGRAM_LIMITS = 42,         // what Histogram_Init makes
};

struct Histogram {
    int64_t minimum;
    int64_t maximum;
    int64_t total;
    uint64_t count;
    uint32_t kind;
    uint8_t limits[8];  // by the kind: the address of the limits, or e in the first four bytes
    uint32_t numBuckets;
    uint64_t buckets[];
};
static_assert(sizeof(Histogram) == 48);

extern "C" {

void Histogram_Init(Histogram* histogram, uint32_t numBuckets, const int64_t* limits);
void Histogram_Reset(Histogram* histogram);
// NULL when the heap is full.
Histogram* Histogram_NewWithRA(Heap* heap, uint32_t numBuckets, const int64_t* limits,
                               uint64_t caller);
void Histogram_Delete(Heap* heap, Histogram* histogram);
uint64_t Histogram_NeededHeapSpace(uint32_t numBuckets);

void Histogram_Insert(Histogram* histogram, int64_t value);
void Histogram_InsertN(Histogram* histogram, int64_t value, uint64_t count);
void Histogram_InsertAtomic(Histogram* histogram, int64_t value);
void Histogram_InsertNAtomic(Histogram* histogram, int64_t value, uint64_t count);

uint32_t Histogram_NumBuckets(const Histogram* histogram);
int64_t Histogram_Min(const Histogram* histogram);
int64_t Histogram_Max(const Histogram* histogram);
uint64_t Histogram_Count(const Histogram* histogram);
int64_t Histogram_Total(const Histogram* histogram);
int64_t Histogram_Mean(const Histogram* histogram);
uint64_t Histogram_BucketCount(const Histogram* histogram, uint32_t bucket);
int64_t Histogram_BucketLimit(const Histogram* histogram, uint32_t bucket);
}
