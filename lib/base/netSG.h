// Scatter/gather lists of network packets.
#pragma once

#include <cstdint>

struct NetSGEntry {
    uint32_t addressLow;
    uint16_t addressHigh;  // bits 32 to 47
    uint16_t length;
};

// A head, followed by its entries.
struct NetSG {
    uint16_t reserved;
    uint16_t count;
    NetSGEntry entries[];
};

extern "C" {

uint64_t NetSG_GetTotalLength(const NetSG* list);

// The destination has room for the entries of the source.
void NetSG_Copy(NetSG* destination, const NetSG* source);

// Removes the bytes from `start` up to, not including, `end`. A hole inside one entry splits it:
// the list must have room for one entry more.
void NetSG_Drop(NetSG* list, uint64_t start, uint64_t end);
}
