/*
 * Counts the processors in a fixed-size bit set, writes the set as text and reads it back. Both
 * writers build the whole text first and let CopyOut fit it into the caller's buffer.
 * CpuSet_FromString understands what CpuSet_ToString writes for a set that isn't empty, provided
 * the numbers lie below its limit, but not the hexadecimal form.
 */
#include "base/cpuSet.h"

#include <string.h>

#include <algorithm>
#include <bit>
#include <string>

#include "base/str.h"

namespace {

// Has to match the 16 words of 64 bits in CpuSet.
constexpr uint32_t maximumCpus = 1024;

bool Has(const CpuSet* set, uint32_t cpu) {
    // The bound lets CpuSet_ToString ask for the processor behind the last one.
    return cpu < maximumCpus && (set->words[cpu / 64] >> (cpu % 64) & 1) != 0;
}

// Processors `first` to `end` - 1.
void Add(CpuSet* set, uint32_t first, uint32_t end) {
    for (uint32_t cpu = first; cpu < end; cpu++) {
        set->words[cpu / 64] |= uint64_t{1} << (cpu % 64);
    }
}

bool CopyOut(const std::string& text, char* buffer, size_t size) {
    return size != 0 && Str_Snprintf(buffer, size, "%s", text.c_str()) >= 0;
}

// Reads a number below `limit` and moves on behind it.
bool ReadNumber(const char*& text, uint32_t limit, uint32_t* number) {
    const char* start = text;
    for (*number = 0; *text >= '0' && *text <= '9'; text++) {
        *number = *number * 10 + static_cast<uint32_t>(*text - '0');
        // Testing after each digit also prevents overflow: the number stays below 1024, so the
        // next step reaches 10239 at most.
        if (*number >= limit) {
            return false;
        }
    }
    return text != start;
}

}  // namespace

uint32_t CpuSet_PopulationCount(const CpuSet* set) {
    uint32_t count = 0;
    for (const uint64_t word : set->words) {
        count += std::popcount(word);
    }
    return count;
}

bool CpuSet_ToString(const CpuSet* set, char* buffer, size_t size, bool ranges) {
    std::string text;
    for (uint32_t cpu = 0; cpu < maximumCpus; cpu++) {
        if (!Has(set, cpu)) {
            continue;
        }
        if (!text.empty()) {
            text += ',';
        }
        text += std::to_string(cpu);
        uint32_t last = cpu;
        while (ranges && Has(set, last + 1)) {
            last++;
        }
        // A run of two is written as "4,5": `cpu` stays put and the loop meets 5 by itself. From
        // three on, the loop goes on behind the run.
        if (last >= cpu + 2) {
            text += '-' + std::to_string(last);
            cpu = last;
        }
    }
    return CopyOut(text, buffer, size);
}

bool CpuSet_ToHex(const CpuSet* set, char* buffer, size_t size) {
    std::string text;
    for (size_t i = std::size(set->words); i-- > 0;) {
        char word[20] = "";
        // Leading zero words are skipped, later ones get all 16 digits: 2 in word 1 and 1 in word
        // 0 give "0x2 0000000000000001". An empty set gives empty text.
        if (!text.empty()) {
            Str_Sprintf(word, sizeof word, " %016lx", set->words[i]);
        } else if (set->words[i] != 0) {
            Str_Sprintf(word, sizeof word, "0x%lx", set->words[i]);
        }
        text += word;
    }
    return CopyOut(text, buffer, size);
}

bool CpuSet_FromString(const char* text, uint32_t numCpus, CpuSet* set) {
    const uint32_t limit = std::min(numCpus, maximumCpus);
    // Collected apart, so that a mistake late in the text leaves the caller's set alone.
    CpuSet result = {};
    if (strcmp(text, "default") == 0 || strcmp(text, "all") == 0) {
        Add(&result, 0, limit);
    } else if (strcmp(text, "none") != 0) {
        do {
            uint32_t first;
            if (!ReadNumber(text, limit, &first)) {
                return false;
            }
            uint32_t last = first;
            // A range has to rise, so "3-3" is refused.
            if (*text == '-' && (!ReadNumber(++text, limit, &last) || last <= first)) {
                return false;
            }
            Add(&result, first, last + 1);
            // Any mix of commas and spaces separates, also at the end: "1, 2," is fine, but " 1"
            // isn't.
            const size_t separators = strspn(text, " ,");
            if (separators == 0 && *text != '\0') {
                return false;
            }
            text += separators;
        } while (*text != '\0');
    }
    *set = result;
    return true;
}
