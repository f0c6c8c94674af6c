// Parameter lists: the arguments and the instances of the hypervisor kernel's sys-info nodes.
//
// A list is one buffer, handed to the kernel as it stands: a header, an array of records and an
// area for the strings. A string that finds no room in the area gets a buffer of its own, which
// the list frees. A list belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

#include "system/mlbStatus.h"

// Kinds of lists. An instance list counts the parameters that were meant to be added, also those
// for which there was no room.
constexpr uint32_t KSO_PARAM_LIST_PLAIN = 0;
constexpr uint32_t KSO_PARAM_LIST_INSTANCES = 1;

constexpr uint32_t KSO_PARAM_INT = 1;
constexpr uint32_t KSO_PARAM_STRING = 2;

// The longest string of one parameter, its NUL included.
constexpr uint32_t KSO_MAX_STRING_SIZE = 2048;

constexpr uint8_t KSO_PARAM_LIST_FIXED = 1;      // never grows
constexpr uint8_t KSO_PARAM_LIST_AREA_ONLY = 2;  // no string gets a buffer of its own

struct KSO_Param {
    uint64_t value;  // the integer; of a string, the address that its offset counts from
    uint64_t unused;
    uint64_t offset;
    uint32_t length;  // of a string, its NUL included
    uint32_t type;
};
static_assert(sizeof(KSO_Param) == 32);

// The start of a list's buffer. Its records follow, and then the string area.
struct KSO_ParamListHeader {
    uint32_t type;
    uint8_t flags;
    uint8_t unused1[3];
    uint32_t used;
    uint32_t instances;
    uint32_t capacity;
    uint32_t paramEnd;     // where the string area begins
    uint32_t stringBytes;  // of all strings, also of those with a buffer of their own
    uint32_t stringAreaSize;
    uint64_t nextString;  // where the next string goes; 0 without a string area
    uint64_t address;     // the buffer's own
    uint8_t unused2[16];
};
static_assert(sizeof(KSO_ParamListHeader) == 64 && offsetof(KSO_ParamListHeader, address) == 40);

struct KSO_ParamList {
    KSO_ParamListHeader* buffer;  // replaced when the list grows
};

extern "C" {

// New lists, released with KSO_ParamListDestroy; NULL when memory runs out or the sizes make no
// sense.
KSO_ParamList* KSO_ParamListCreate(uint32_t type, uint32_t capacity);
KSO_ParamList* KSO_ParamListCreateAndAllocateParams(uint32_t type, uint32_t capacity,
                                                    uint32_t stringAreaSize);
// Copies leave out the parameters before the first index and hold all their strings in their string
// area.
KSO_ParamList* KSO_ParamListCopy(const KSO_ParamList* list, uint32_t firstIndex);
KSO_ParamList* KSO_ParamListCopyAndAllocateParams(const KSO_ParamList* list, uint32_t firstIndex,
                                                  uint32_t extraParams, uint32_t extraStringBytes);
MLB_ReturnStatus KSO_ParamListDestroy(KSO_ParamList* list);

// Not supported: these end the process.
KSO_ParamList* KSO_ParamListCreateFixed(uint32_t type, uint32_t capacity);
KSO_ParamList* KSO_ParamListCreateAndAllocateParamsFixed(uint32_t type, uint32_t capacity,
                                                         uint32_t stringAreaSize);
KSO_ParamList* KSO_ParamListBuild(void* buffer);
MLB_ReturnStatus KSO_ParamListDiscard(KSO_ParamList* list);

// 0, NULL or FALSE for a NULL list. The used size is what the kernel reads, the allocated size what
// it may write.
uint32_t KSO_ParamListSizeNeeded(uint32_t count);
uint32_t KSO_ParamListHeaderSize();
uint32_t KSO_ParamListGetType(const KSO_ParamList* list);
void* KSO_ParamListGetBuf(const KSO_ParamList* list);
uint32_t KSO_ParamListUsedCount(const KSO_ParamList* list);
uint32_t KSO_ParamListAllocCount(const KSO_ParamList* list);
uint32_t KSO_ParamListNumInstances(const KSO_ParamList* list);
uint32_t KSO_ParamListUsedSize(const KSO_ParamList* list);
uint32_t KSO_ParamListAllocSize(const KSO_ParamList* list);
// Whether the buffer alone holds the whole list.
bool KSO_ParamListIsPreAllocated(const KSO_ParamList* list);

// A failed add leaves the list as it was, but for the number of instances. Texts are copied.
MLB_ReturnStatus KSO_ParamListAddInt(KSO_ParamList* list, uint64_t value);
MLB_ReturnStatus KSO_ParamListAddIntAtFront(KSO_ParamList* list, uint64_t value);
MLB_ReturnStatus KSO_ParamListAddString(KSO_ParamList* list, const char* text);
MLB_ReturnStatus KSO_ParamListAddStringAtFront(KSO_ParamList* list, const char* text);
// A text of any length, as its size and then as many strings as it takes.
MLB_ReturnStatus KSO_ParamListAddLongString(KSO_ParamList* list, const char* text);

// The index isn't checked.
KSO_Param* KSO_ParamListGetParam(const KSO_ParamList* list, uint32_t index);
uint64_t KSO_ParamGetInt(const KSO_Param* param);
const char* KSO_ParamGetString(const KSO_Param* param);

// The unsigned forms refuse a value that doesn't fit, the signed ones cut it.
MLB_ReturnStatus KSO_ParamListGetUInt64(const KSO_ParamList* list, uint32_t index, uint64_t* value);
MLB_ReturnStatus KSO_ParamListGetUInt32(const KSO_ParamList* list, uint32_t index, uint32_t* value);
MLB_ReturnStatus KSO_ParamListGetUInt16(const KSO_ParamList* list, uint32_t index, uint16_t* value);
MLB_ReturnStatus KSO_ParamListGetUInt8(const KSO_ParamList* list, uint32_t index, uint8_t* value);
MLB_ReturnStatus KSO_ParamListGetInt64(const KSO_ParamList* list, uint32_t index, int64_t* value);
MLB_ReturnStatus KSO_ParamListGetInt32(const KSO_ParamList* list, uint32_t index, int32_t* value);
// The text stays in the list.
MLB_ReturnStatus KSO_ParamListGetString(const KSO_ParamList* list, uint32_t index,
                                        const char** text);
// A text added with KSO_ParamListAddLongString, by the index of its size. The length counts the
// NUL; `next`, which may be NULL, gets the index after the text.
MLB_ReturnStatus KSO_ParamListGetLongStringLength(const KSO_ParamList* list, uint32_t index,
                                                  uint32_t* length);
MLB_ReturnStatus KSO_ParamListGetLongString(const KSO_ParamList* list, uint32_t index,
                                            uint32_t capacity, uint32_t* next, char* text);

bool KSO_ParamListContainsInt64(const KSO_ParamList* list, int64_t value);
bool KSO_ParamListContainsInt32(const KSO_ParamList* list, int32_t value);
bool KSO_ParamListContainsString(const KSO_ParamList* list, const char* text);
bool KSO_ParamCompare(const KSO_Param* a, const KSO_Param* b);

MLB_ReturnStatus KSO_ParamListSetInt(KSO_ParamList* list, uint32_t index, uint64_t value);
MLB_ReturnStatus KSO_ParamListRemoveParam(KSO_ParamList* list, uint32_t index);
MLB_ReturnStatus KSO_ParamListRemoveLastParam(KSO_ParamList* list);

// For a record outside of any list: gives it a copy of the text, and takes it away again.
MLB_ReturnStatus KSO_ParamSetString(KSO_Param* param, const char* text);
void KSO_ParamFreeString(KSO_Param* param);
}
