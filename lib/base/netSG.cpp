/*
 * Measures, copies and cuts lists whose entries pair a 48-bit address with a 16-bit length.
 * Cutting works on byte offsets into the whole list and changes only the entries, never the packet
 * data.
 */
#include "base/netSG.h"

#include <string.h>

#include "base/verify.h"

namespace {

// The part of the entry from `offset` on.
NetSGEntry Tail(const NetSGEntry& entry, uint64_t offset) {
    // Joined first, so that a carry out of the low 32 bits reaches the high part.
    const uint64_t address = (uint64_t{entry.addressHigh} << 32 | entry.addressLow) + offset;
    return {
        .addressLow = static_cast<uint32_t>(address),
        .addressHigh = static_cast<uint16_t>(address >> 32),
        .length = static_cast<uint16_t>(entry.length - offset),
    };
}

}  // namespace

uint64_t NetSG_GetTotalLength(const NetSG* list) {
    uint64_t total = 0;
    for (int i = 0; i < list->count; i++) {
        total += list->entries[i].length;
    }
    return total;
}

void NetSG_Copy(NetSG* destination, const NetSG* source) {
    memcpy(destination, source, sizeof(NetSG) + source->count * sizeof(NetSGEntry));
}

// Dropping 50 to 150 from two entries of 100 bytes leaves the first 50 of one and the last 50 of
// the other. An entry that is dropped whole stays in the list with length 0.
void NetSG_Drop(NetSG* list, uint64_t start, uint64_t end) {
    uint64_t offset = 0;  // of the current entry in the list as it was
    for (int i = 0; i < list->count && offset < end; i++) {
        NetSGEntry& entry = list->entries[i];
        const uint64_t next = offset + entry.length;
        if (start < next && start < end) {
            const bool keepsHead = offset < start;
            const bool keepsTail = end < next;
            // Worked out before the entry is shortened, as it needs the old length.
            const NetSGEntry tail = keepsTail ? Tail(entry, end - offset) : NetSGEntry{};
            if (keepsHead && keepsTail) {
                // One more entry would wrap the 16-bit count to 0. The new one isn't visited: the
                // hole ends inside this entry, so the loop ends too.
                VERIFY(list->count < UINT16_MAX);
                memmove(&entry + 2, &entry + 1, (list->count - i - 1) * sizeof entry);
                list->count++;
                list->entries[i + 1] = tail;
            }
            if (keepsHead) {
                entry.length = static_cast<uint16_t>(start - offset);
            } else if (keepsTail) {
                entry = tail;
            } else {
                entry.length = 0;
            }
        }
        offset = next;
    }
}
