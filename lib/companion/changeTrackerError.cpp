/*
 * Turns the numeric error codes of change tracking into text. A table holds one message for each
 * code below CHANGETRACKER_FAILED, and the code itself is the index. One function hands out the
 * entry together with its message id; the other builds on it and passes on only the English part
 * that SplitMsgId finds.
 */
#include <iterator>

#include "companion/changeTracker.h"
#include "system/msgId.h"

namespace {

// The id and the text join to one literal at compile time, so callers get a pointer to static
// storage that they must not free.
#define CTK_MESSAGE(name, text) "@&!*@*@(msg.changetracker." #name ")" text
constexpr const char* messages[] = {
    CTK_MESSAGE(OK, "Change tracking encountered no errors"),
    CTK_MESSAGE(ALREADYTRACKING, "Change tracking is already active for this disk"),
    CTK_MESSAGE(NOTRACKING, "Change tracking is not active for this disk"),
    CTK_MESSAGE(NOMEM, "Not enough memory for change tracking"),
    CTK_MESSAGE(MAPTOOBIG, "The size of the track map exceeds the maximum limit"),
    CTK_MESSAGE(INVALIDUUID, "Nonmatching change UUID"),
    CTK_MESSAGE(INVALIDEPOCH, "Unknown change epoch"),
    CTK_MESSAGE(PASTEND, "Attempted to map past end of disk"),
    CTK_MESSAGE(NOTOPEN, "Could not open or create change tracking file"),
    CTK_MESSAGE(IO, "I/O error accessing change tracking file"),
    CTK_MESSAGE(CTKUNLINK, "Could not delete change tracking file"),
    CTK_MESSAGE(INVALIDRANGE, "Invalid change tracking range "),
    CTK_MESSAGE(INVSIGNATURE, "Invalid signature in change tracking file"),
    CTK_MESSAGE(UNKNOWNVERSION, "Unknown change tracking version"),
    CTK_MESSAGE(NEEDREINIT, "Change tracking invalid or disk in use"),
    CTK_MESSAGE(FILEEXISTS, "Change tracking target file already exists"),
    CTK_MESSAGE(RENAME, "Could not rename change tracking file"),
    CTK_MESSAGE(NOATTACH, "Attach is not permitted"),
    CTK_MESSAGE(NEEDRESIZE, "Change tracking size mismatch on read only disk"),
    CTK_MESSAGE(NOFILTER, "Qlxi tracking filter not available"),
    CTK_MESSAGE(ERRFILTER, "Qlxi tracking filter failed"),
    CTK_MESSAGE(LEGACYDISK, "Change tracking not supported on this disk type"),
    CTK_MESSAGE(INVALIDSIZE, "Nonmatching disk size"),
    CTK_MESSAGE(CREATEMIRROR, "Could not create mirror of change tracking file"),
    CTK_MESSAGE(STARTMIRRORCOPY, "Could not start mirror copy procedure"),
    CTK_MESSAGE(MIRRORCOPYSTATUS, "Could not get mirror copy status"),
    CTK_MESSAGE(ENDMIRRORCOPY, "Could not end mirror copy procedure"),
    CTK_MESSAGE(DESTROYMIRROR, "Could not destroy mirror of change tracking file"),
};
// Catches a code that was added without its text, but not two entries in the wrong order, which
// would give the wrong message.
static_assert(std::size(messages) == CHANGETRACKER_FAILED);

}  // namespace

const char* ChangeTracker_Err2MsgString(uint32_t error) {
    // CHANGETRACKER_FAILED equals the size of the table, so it gets the fallback like every larger
    // value. The fallback has no message id in front.
    return error < std::size(messages) ? messages[error] : "Invalid change tracker error code";
}

const char* ChangeTracker_Err2String(uint32_t error) {
    return SplitMsgId(ChangeTracker_Err2MsgString(error)).english;
}
