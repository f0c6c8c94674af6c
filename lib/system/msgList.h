// Messages for the user, collected by the operation that fails and shown by its caller.
//
// A list belongs to one owner, has no lock, and begins with the newest message; NULL is the empty
// list. Texts are message-id texts (see msgId.h); any other text is kept as it stands, as the
// argument of a literal message. A format whose arguments can't be collected ends the process.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "platform/log.h"
#include "system/msgFmt.h"

extern "C" {

struct MsgList {
    MsgList* next;  // the older message
    char* id;
    char* format;  // in English
    MsgFmt_Arg* args;
    uint32_t numArgs;
};

// Put a new message at the front; a NULL `list` drops it.
void MsgList_Append(MsgList** list, const char* idFormat, ...) QUELLIXER_PRINTF(2, 3);
void MsgList_VAppend(MsgList** list, const char* idFormat, va_list arguments)
    QUELLIXER_PRINTF(2, 0);
// The text takes no arguments, but is still a format when it carries an id.
void MsgList_AppendStr(MsgList** list, const char* idText);
// Puts the other list, which is consumed, in front.
void MsgList_AppendMsgList(MsgList** list, MsgList* other);

MsgList* MsgList_Create(const char* idFormat, ...) QUELLIXER_PRINTF(1, 2);
MsgList* MsgList_VCreate(const char* idFormat, va_list arguments) QUELLIXER_PRINTF(1, 0);
MsgList* MsgList_CreateStr(const char* idText);
MsgList* MsgList_Copy(const MsgList* list);
void MsgList_Free(MsgList* list);

bool MsgList_Present(const MsgList* list);
// The id of the oldest message, owned by the list; NULL for the empty list.
const char* MsgList_GetMsgID(const MsgList* list);
// A new text with a line or more for each message, newest first; NULL for the empty list.
char* MsgList_ToEnglishString(const MsgList* list);
void MsgList_Log(const MsgList* list);
}
