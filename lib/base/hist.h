// Histograms of sizes and times, printed to the host's log. One thread at a time.
#pragma once

#include <cstdint>

struct Hist;

extern "C" {

// Buckets of equal width from `minimum` to `maximum`; values above count in the last one, values
// below not at all. With `mergeSmall`, buckets of fewer than `threshold` values are printed
// together with the one before. 0 buckets mean 2, a threshold of 0 means 10.
Hist* Hist_Init(const char* name, uint64_t minimum, uint64_t maximum, uint32_t buckets,
                bool mergeSmall, uint32_t threshold);
void Hist_AddEntry(uint64_t value, Hist* histogram);
// The tag is printed behind the name.
void Hist_Log(const Hist* histogram, uint32_t tag);
void Hist_Cleanup(Hist* histogram);

// The same on a logarithmic scale: each bucket spans one factor of `base`.
Hist* HistLog_Init(const char* name, uint64_t minimum, uint32_t base, uint32_t buckets,
                   bool mergeSmall, uint32_t threshold);
void HistLog_AddEntry(uint64_t value, Hist* histogram);
void HistLog_Log(const Hist* histogram, uint32_t tag);
void HistLog_Cleanup(Hist* histogram);
}
