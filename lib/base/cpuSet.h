// Sets of up to 1024 processors and their texts.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// Processor n is bit n % 64 of word n / 64.
struct CpuSet {
    uint64_t words[16];
};

uint32_t CpuSet_PopulationCount(const CpuSet* set);

// "0,1,2,3,8", or with ranges "0-3,8"; and hexadecimal words, the highest first. FALSE when the
// text didn't fit and was cut.
bool CpuSet_ToString(const CpuSet* set, char* buffer, size_t size, bool ranges);
bool CpuSet_ToHex(const CpuSet* set, char* buffer, size_t size);

// Reads "all", "default", "none" or numbers below `numCpus` and ranges of them, separated by
// commas or spaces. FALSE, with the set as it was, for any other text.
bool CpuSet_FromString(const char* text, uint32_t numCpus, CpuSet* set);
}
