// What became of a call to the virtual-volume client.
#pragma once

#include <cstdint>

enum PloxLibError : uint32_t {
    PLOXLIB_SUCCESS = 0,
    PLOXLIB_BAD_PARAM = 1,
    PLOXLIB_TASK = 2,  // the task's completion has the result, or will
    PLOXLIB_SESSION_INVALID = 3,
    PLOXLIB_PERMISSION_DENIED = 4,
    PLOXLIB_NOT_FOUND = 5,
    PLOXLIB_NOT_SUPPORTED = 6,
    PLOXLIB_NOT_IMPLEMENTED = 7,
    PLOXLIB_RESOURCE_IN_USE = 8,
    PLOXLIB_STORAGE_FAULT = 9,
    PLOXLIB_TRANSPORT = 10,
    PLOXLIB_SYSTEM = 11,
    PLOXLIB_RUNTIME = 12,
    PLOXLIB_CANCELED = 13,
    PLOXLIB_NO_MEMORY = 14,
    PLOXLIB_TOO_BIG = 15,
    PLOXLIB_INACTIVE_ARRAY = 16,
    PLOXLIB_INACCESSIBLE_ARRAY = 17,
    PLOXLIB_NOT_CANCELLABLE = 18,
    PLOXLIB_OUT_OF_RESOURSE = 19,
    PLOXLIB_TOO_MANY = 20,
    PLOXLIB_SNAP_TOO_MANY = 21,
    PLOXLIB_TIMEOUT = 22,
    PLOXLIB_INCOMPAT_VOLUME = 23,
    PLOXLIB_INVALID_PROFILE = 24,
    PLOXLIB_EXISTS = 25,
    PLOXLIB_BAD_RESPONSE = 26,
    PLOXLIB_LOST_EVENT = 27,
    PLOXLIB_INVALID_SIZE = 28,
    PLOXLIB_OUT_OF_RESOURCE_EX = 29,
    PLOXLIB_UNKNOWN = 30,
};

struct PloxLibErrorEx {
    PloxLibError code;
    char message[128];  // often empty
};
static_assert(sizeof(PloxLibErrorEx) == 132);

extern "C" {

// Constant texts: as a message-id text (system/msgId.h), and in English alone.
const char* PloxLib_Err2MsgString(PloxLibError error);
const char* PloxLib_Err2String(PloxLibError error);

// Code and message in one text, which the thread's next call overwrites.
const char* PloxLib_ErrorExStr(PloxLibErrorEx error);
bool PloxLib_ErrorExIsSuccess(PloxLibErrorEx error);
PloxLibError PloxLib_ErrorExCode(PloxLibErrorEx error);

// The first from an errno value, the second from a FileIOResult.
PloxLibError PloxLib_MakeErrorFromSystem(int error);
PloxLibError PloxLib_MakeErrorFromFileIO(uint32_t result);
}
