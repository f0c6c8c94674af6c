// Block lists: where a file or disk lies on the storage, for hosts that read it from there. The
// service is the host's own; these functions hand requests on to it.
#pragma once

#include <cstdint>

typedef uint32_t BlkListError;
constexpr BlkListError BLKLIST_SUCCESS = 0;
constexpr BlkListError BLKLIST_UNSPECIFIED = 1;
constexpr BlkListError BLKLIST_NOT_FOUND = 4;
constexpr BlkListError BLKLIST_LOCKED = 5;
constexpr BlkListError BLKLIST_OUT_OF_RANGE = 20;
constexpr BlkListError BLKLIST_NO_FILE_HANDLE = 21;
constexpr BlkListError BLKLIST_NOT_INITIALIZED = 23;
constexpr BlkListError BLKLIST_INVALID_ARGUMENT = 24;
constexpr BlkListError BLKLIST_INVALID_DEVICE_ID = 26;

// What an operation takes and returns is between the host and its service: integers and pointers,
// as many as the operation has.
typedef uint64_t BlkListFunction(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e,
                                 uint64_t f);

struct BlkListInterface {
    BlkListFunction* ConnectToServer;
    BlkListFunction* Disconnect;
    BlkListFunction* Init;
    BlkListFunction* Done;
    BlkListFunction* StartIO;
    BlkListFunction* EndIO;
    BlkListFunction* GetSize;
    BlkListFunction* GetMinBlockSize;
    BlkListFunction* GetCBData;
    BlkListFunction* PerformIO;
    BlkListFunction* Sync;
    BlkListFunction* EnumProperties;
    BlkListFunction* GetProperty;
};

extern "C" {

// Set by the host before it calls any function but BlkList_Err2String. Until then all of them
// return BLKLIST_NOT_INITIALIZED.
extern const BlkListInterface* blkListService;

const char* BlkList_Err2String(BlkListError error);

// Without the first argument, which the service doesn't take.
uint64_t BlkList_ConnectToServer(uint64_t unused, uint64_t a, uint64_t b, uint64_t c, uint64_t d);
uint64_t BlkList_Done(uint64_t unused, uint64_t a);
uint64_t BlkList_Init(uint64_t a, uint64_t b, uint64_t c, bool d, uint64_t e = 0, uint64_t f = 0);

#define BLKLIST_FUNCTION(name)                                                              \
    uint64_t BlkList_##name(uint64_t a = 0, uint64_t b = 0, uint64_t c = 0, uint64_t d = 0, \
                            uint64_t e = 0, uint64_t f = 0)
BLKLIST_FUNCTION(Disconnect);
BLKLIST_FUNCTION(StartIO);
BLKLIST_FUNCTION(EndIO);
BLKLIST_FUNCTION(GetSize);
BLKLIST_FUNCTION(GetMinBlockSize);
BLKLIST_FUNCTION(GetCBData);
BLKLIST_FUNCTION(PerformIO);
BLKLIST_FUNCTION(Sync);
BLKLIST_FUNCTION(EnumProperties);
BLKLIST_FUNCTION(GetProperty);
#undef BLKLIST_FUNCTION
}
