#include "plox/ploxLibError.h"

#include <iterator>

#include "base/str.h"
#include "io/fileIO.h"
#include "system/msgId.h"

namespace {

constexpr const char* texts[] = {
#define TEXT(name, english) "@&!*@*@(msg.ploxlib." name ")" english
    TEXT("SUCCESS", "Success"),
    TEXT("BAD_PARAM", "Bad Parameter"),
    TEXT("TASK", "The Plox task will complete asynchronously"),
    TEXT("SESSION_INVALID", "The Qlxi host Plox session is invalid"),
    TEXT("PERMISSION_DENIED", "No permission for the Plox operation"),
    TEXT("NOT_FOUND", "No Plox found for the specified Plox ID"),
    TEXT("NOT_SUPPORTED", "The Plox operation is not supported"),
    TEXT("NOT_IMPLEMENTED", "The Plox operation is not implemented"),
    TEXT("RESOURCE_IN_USE", "The Plox-related resource is busy and cannot be used"),
    TEXT("STORAGE_FAULT", "The Plox target encountered a vendor specific error"),
    TEXT("TRANSPORT", "The Gort transport encountered an error"),
    TEXT("SYSTEM", "Plox system error"),
    TEXT("RUNTIME", "Plox runtime error"),
    TEXT("CANCELED", "The Plox operation was cancelled by the user"),
    TEXT("NO_MEMORY", "The Plox operation failed due to memory constraint"),
    TEXT("TOO_BIG", "The Plox operation result is too large to fit in the allocated space"),
    TEXT("INACTIVE_ARRAY", "The Plox Gort Provider is inactive for the storage array"),
    TEXT("INACCESSIBLE_ARRAY", "The Plox Gort Provider cannot access the storage array"),
    TEXT("NOT_CANCELLABLE", "The Plox operation is not cancellable"),
    TEXT("OUT_OF_RESOURSE", "The Plox operation failed due to resource constraint"),
    TEXT("TOO_MANY", "The Plox operation result is too large for Gort Provider"),
    TEXT("SNAP_TOO_MANY", "The Plox operation resulted in too many snapshots"),
    TEXT("TIMEOUT", "The Plox operation timed out"),
    TEXT("INCOMPAT_VOLUME", "The Plox specified is not compatible for this operation"),
    TEXT("INVALID_PROFILE", "The Plox storage profile is invalid"),
    TEXT("EXISTS", "The Plox-related object already exists"),
    TEXT("BAD_RESPONSE", "The Plox Gort Provider returned an incomplete response"),
    TEXT("LOST_EVENT", "The Plox Gort Provider reported a lost event"),
    TEXT("INVALID_SIZE", "The requested size is not a multiple of 1MB"),
    TEXT("OUT_OF_RESOURCE_EX",
         "Error creating Plox Object. This may be due to insufficient available space on the "
         "datastore or the datastore's inability to support the selected provisioning type"),
    TEXT("UNKNOWN", "Unknown Plox error code"),
#undef TEXT
};
static_assert(std::size(texts) == PLOXLIB_UNKNOWN + 1);

}  // namespace

const char* PloxLib_Err2MsgString(PloxLibError error) {
    return error < std::size(texts) ? texts[error] : "Unknown Plox Library Error";
}

const char* PloxLib_Err2String(PloxLibError error) {
    return SplitMsgId(PloxLib_Err2MsgString(error)).english;
}

const char* PloxLib_ErrorExStr(PloxLibErrorEx error) {
    thread_local char text[256];
    Str_Snprintf(text, sizeof text, "(error type: %s ) with message: %s",
                 PloxLib_Err2String(error.code), error.message);
    return text;
}

bool PloxLib_ErrorExIsSuccess(PloxLibErrorEx error) {
    return error.code == PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_ErrorExCode(PloxLibErrorEx error) {
    return error.code;
}

PloxLibError PloxLib_MakeErrorFromSystem(int error) {
    return error == 0 ? PLOXLIB_SUCCESS : PLOXLIB_SYSTEM;
}

PloxLibError PloxLib_MakeErrorFromFileIO(uint32_t result) {
    return result == FILEIO_SUCCESS     ? PLOXLIB_SUCCESS
           : result == FILEIO_NOT_FOUND ? PLOXLIB_NOT_FOUND
                                        : PLOXLIB_SYSTEM;
}
