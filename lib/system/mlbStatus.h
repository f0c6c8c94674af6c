// Statuses of the hypervisor kernel's calls, and what they mean in other schemes.
//
// Besides the named statuses below there are generic ones, which carry an errno value of the host.
// All functions may be called from any thread and answer for every number; the texts are never
// freed by the caller.
#pragma once

#include <cstdint>

#include "system/mlbStatusList.h"

using MLB_ReturnStatus = uint32_t;

// What the names are counted from; itself no status.
constexpr MLB_ReturnStatus mlbFirstStatus = 0xBAD0000;

// A generic status is this one plus the errno value that it carries.
constexpr MLB_ReturnStatus mlbGenericStatus = 0x2BAD0000;

enum class MlbStatusNumber : uint32_t {
    None,
#define MLB_STATUS_NUMBER(name, errorNumber, text) name,
    MLB_STATUS_LIST(MLB_STATUS_NUMBER)
#undef MLB_STATUS_NUMBER
};

constexpr MLB_ReturnStatus MLB_OK = 0;
// MLB_FAILURE = 0xBAD0001 and so on.
#define MLB_STATUS_CONSTANT(name, errorNumber, text) \
    constexpr MLB_ReturnStatus name = mlbFirstStatus + static_cast<uint32_t>(MlbStatusNumber::name);
MLB_STATUS_LIST(MLB_STATUS_CONSTANT)
#undef MLB_STATUS_CONSTANT

extern "C" {

// "Not found". The text of a generic status stays valid until Err_Exit.
const char* MLB_ReturnStatusToString(MLB_ReturnStatus status);
// "MLB_NOT_FOUND"
const char* MLB_ReturnStatusToCodeStr(MLB_ReturnStatus status);
// 0 for success, EINVAL for an unknown status.
int32_t MLB_ReturnStatusToErrno(MLB_ReturnStatus status);
// The text with its message id, for the user's language: "@&!*@*@(msg.mlb.status...)Not found".
const char* MLB_ReturnStatusToMsg(MLB_ReturnStatus status);
}
