// How the library talks to a person through its host: messages, questions, hints and progress.
//
// Code appends messages to the pending list of its thread; posting hands them all to the host's
// callbacks, localised through the message catalogue. Settings can answer in advance. Callbacks are
// always called without the library's lock, on the thread that posts.
//
// Unless said otherwise, texts returned here are new and belong to the caller, and formats are
// message-id texts (see msgId.h).
#pragma once

#include <cstdarg>
#include <cstdint>

#include "platform/log.h"
#include "system/msgList.h"

extern "C" {

typedef uint32_t MsgSeverity;
constexpr MsgSeverity MSG_INFO = 1;
constexpr MsgSeverity MSG_WARNING = 2;
constexpr MsgSeverity MSG_ERROR = 3;
constexpr MsgSeverity MSG_CONFIG_EDITOR = 4;
constexpr MsgSeverity MSG_HOME_PAGE_INFO = 8;

enum HintResult : int32_t {
    HINT_CONTINUE = 0,
    HINT_CANCEL = 1,
    HINT_NOT_SHOWN = 2,
};

// The host's side. NULL means absent. Lists and texts are valid during the call only.
struct MsgCallback {
    void (*msgPost)(MsgSeverity severity, const char* id, const char* text);
    uint32_t (*msgQuestion)(const char* const* buttons, uint32_t defaultAnswer, const char* id,
                            const char* text);
    int (*msgProgress)(const char* id, const char* text, int32_t percent, bool cancelButton);
    HintResult (*msgHint)(uint32_t options, const char* id, const char* text);
    void* (*lazyProgressStart)(const char* id, const char* text, bool cancelButton);
    int (*lazyProgress)(void* handle, const char* id, const char* text, bool cancelButton,
                        int32_t percent);
    int (*lazyProgressEnd)(void* handle);
    void (*msgPostMsgList)(MsgSeverity severity, const MsgList* list);
    uint32_t (*msgQuestionMsgList)(const char* const* buttons, uint32_t defaultAnswer,
                                   const MsgList* list);
    int (*msgProgressMsgList)(const MsgList* list, int32_t percent, bool cancelButton);
    HintResult (*msgHintMsgList)(uint32_t options, const MsgList* list);
    void* (*lazyProgressStartMsgList)(const MsgList* list);
    void (*forceUnblock)(void);
    void (*msgPostNotify)(MsgSeverity severity, const MsgList* list);
};

// Titles by severity; NULL where there is no such severity.
extern const char* const Msg_Severities[9];

// Buttons of questions, ended by NULL.
extern const char* const Msg_OKButtons[];
extern const char* const Msg_OKCancelButtons[];
extern const char* const Msg_YesNoButtons[];
extern const char* const Msg_RetryCancelButtons[];
extern const char* const Msg_RetryAbortButtons[];

// Pending messages of the calling thread, oldest first. The pointers returned by the append calls
// belong to the pending list.
MsgList* Msg_Append(const char* idFormat, ...) QUELLIXER_PRINTF(1, 2);
MsgList* Msg_VAppend(const char* idFormat, va_list arguments) QUELLIXER_PRINTF(1, 0);
MsgList* Msg_AppendStr(const char* idText);
void Msg_AppendMsgList(const MsgList* list);  // copies of its messages
bool Msg_Present(void);
const MsgList* Msg_GetMsgList(void);
MsgList* Msg_GetMsgListAndReset(void);  // now the caller's
void Msg_Reset(bool log);
void Msg_LogAndReset(void);
// The pending messages as text; owned by the thread and valid until its next call of the same.
const char* Msg_GetMessages(void);
const char* Msg_GetMessagesAndReset(void);

void Msg_Post(MsgSeverity severity, const char* idFormat, ...) QUELLIXER_PRINTF(2, 3);
void Msg_PostMsgList(MsgSeverity severity, const MsgList* list);
// The index of the button chosen.
uint32_t Msg_Question(const char* const* buttons, uint32_t defaultAnswer, const char* idFormat, ...)
    QUELLIXER_PRINTF(3, 4);
bool Msg_IsAnswered(const char* const* buttons, uint32_t defaultAnswer, const char* id,
                    uint32_t* answer);
// 0 when the text names that button, whatever its case and mnemonics.
int Msg_CompareAnswer(const char* const* buttons, uint32_t index, const char* answer);
// Options 0 offer OK, any other value OK and Cancel. `defaultShow` has no effect.
HintResult Msg_Hint(bool defaultShow, uint32_t options, const char* idFormat, ...)
    QUELLIXER_PRINTF(3, 4);
HintResult Msg_HintMsgList(bool defaultShow, uint32_t options, const MsgList* list);

// Progress goes to the callbacks at once and leaves the pending messages alone. The format may be
// NULL. The result is the host's: not 0 asks to cancel.
int Msg_Progress(int32_t percent, bool cancelButton, const char* idFormat, ...)
    QUELLIXER_PRINTF(3, 4);
// `percent` of one step, scaled to step `done` of `total`.
int Msg_ProgressScaled(int32_t percent, int32_t done, int32_t total, bool cancelButton);
void* Msg_LazyProgressStart(bool cancelButton, const char* idFormat, ...) QUELLIXER_PRINTF(2, 3);
int Msg_LazyProgress(void* handle, bool cancelButton, int32_t percent, const char* idFormat, ...)
    QUELLIXER_PRINTF(4, 5);
int Msg_LazyProgressEnd(void* handle);
void Msg_ForceUnblock(void);

// The table for the whole process, and the calling thread's own, whose slots go first.
void Msg_SetCallback(const MsgCallback* table);
void Msg_GetCallback(MsgCallback* table);
void Msg_SetThreadCallback(const MsgCallback* table);
void Msg_GetThreadCallback(MsgCallback* table);

void Msg_ExitThread(void);
// No other thread may use the module meanwhile.
void Msg_Exit(void);

// The catalogue "<directory>/messages/<locale>/<name>.vmsg"; a NULL directory is the library's. A
// NULL locale goes back to English. A catalogue that can't be read changes nothing.
void Msg_SetLocale(const char* locale, const char* name);
void Msg_SetLocaleEx(const char* locale, const char* name, const char* directory);
char* Msg_GetLocale(void);
bool Msg_LoadMessageFile(const char* locale, const char* path);

char* Msg_GetString(const char* idText);
char* Msg_GetStringSafe(const char* text);  // takes any text, and NULL
char* Msg_GetPlainButtonText(const char* idText);
char* Msg_Format(const char* idFormat, ...) QUELLIXER_PRINTF(1, 2);
char* Msg_VFormat(const char* idFormat, va_list arguments) QUELLIXER_PRINTF(1, 0);
char* Msg_LocalizeList(const MsgList* list);
char* Msg_FormatFloat(uint32_t precision, double value);
char* Msg_FormatSizeInBytes(uint64_t size);
}
