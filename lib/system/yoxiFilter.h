// Filters on the communication interface of virtual machines, as records and as text.
//
// A text holds filters separated by ";", each made of four pairs in any order:
//     action=d,protocol=s,direction=g,dstport=1000-2000
#pragma once

#include <cstddef>
#include <cstdint>

struct YoxiFilterDesc {
    uint8_t action;      // position in "ad": allow, deny
    uint8_t protocol;    // position in "hqnds*"
    uint8_t direction;   // position in "gh*"
    uint32_t firstPort;  // or resource id
    uint32_t lastPort;   // included
};

// As the last port: no upper bound. The value above it is never valid.
constexpr uint32_t yoxiFilterNoLastPort = 0xFFFFFFFE;

extern "C" {

// The filters become a new array, the error a new text; the caller frees both. Any of the three
// pointers may be NULL. An empty text has no filters: TRUE, a NULL array and count 0.
bool YOXIFilterParseConfigString(const char* text, YoxiFilterDesc** filters, uint32_t* count,
                                 char** error);

// The reverse. Records that no text could stand for give FALSE without an error text. Ports that
// are reserved for the hypervisor are taken out of the records, in place.
bool YOXIFilterParseFilterDescs(YoxiFilterDesc* filters, uint32_t count, char** text, char** error);
}
