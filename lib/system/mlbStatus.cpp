/*
 * Turns a status number into its name, text, message and errno value. Each public function calls
 * Explain() and picks one field of the result. Explain() tests for success, then for the named
 * range, then for the generic one, and answers `unknown` for the rest. The texts of named statuses
 * are literals joined at compile time, while generic ones come from Err_Errno2String().
 */
#include "system/mlbStatus.h"

#include <cerrno>
#include <iterator>

#include "system/err.h"

namespace {

struct Meaning {
    const char* name;
    const char* text;
    const char* message;
    int32_t errorNumber;
};

#define MESSAGE(name, text) "@&!*@*@(msg.mlb.status." name ")" text
#define MEANING(name, errorNumber, text) {#name, text, MESSAGE(#name, text), errorNumber},

constexpr Meaning success = {"MLB_OK", "Success", MESSAGE("MLB_OK", "Success"), 0};
constexpr Meaning unknown = {"UNKNOWN", "Unknown status", MESSAGE("MLB_FAILURE", "Failure"),
                             EINVAL};

// From the status after mlbFirstStatus on.
constexpr Meaning named[] = {MLB_STATUS_LIST(MEANING)};

constexpr uint32_t maximumErrno = 4095;

Meaning Explain(MLB_ReturnStatus status) {
    if (status == MLB_OK || status == mlbGenericStatus) {
        return success;
    }
    // Numbers below a range wrap round to far above it.
    if (status - mlbFirstStatus - 1 < std::size(named)) {
        // 0xBAD0003 gives index 2, the third row of the list, which is MLB_NOT_FOUND.
        return named[status - mlbFirstStatus - 1];
    }
    const uint32_t carried = status - mlbGenericStatus;
    // 0x2BAD0002 carries 2, which is ENOENT. A status below the generic range wraps round and
    // fails this test.
    if (carried <= maximumErrno) {
        const char* text = Err_Errno2String(carried);
        return {"MLB_GENERIC_LINUX_ERROR", text, text, static_cast<int32_t>(carried)};
    }
    return unknown;
}

}  // namespace

const char* MLB_ReturnStatusToString(MLB_ReturnStatus status) {
    return Explain(status).text;
}

const char* MLB_ReturnStatusToCodeStr(MLB_ReturnStatus status) {
    return Explain(status).name;
}

int32_t MLB_ReturnStatusToErrno(MLB_ReturnStatus status) {
    return Explain(status).errorNumber;
}

const char* MLB_ReturnStatusToMsg(MLB_ReturnStatus status) {
    return Explain(status).message;
}
