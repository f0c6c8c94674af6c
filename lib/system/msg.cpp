/*
 * Delivers messages, questions, hints and progress to callbacks of the host, or to defaults that
 * use the console and the log. Appended messages collect in a list of the calling thread; posting
 * or asking detaches that list, logs it, looks for a configured answer and otherwise turns to the
 * callbacks, then frees it. Hints and progress build a message of their own and leave the pending
 * list alone. The process's callback table sits in state behind MsgLocked, and a thread can
 * override members of it. Msg_Exit resets the process's state and outdates what threads hold.
 */
#include "system/msg.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "system/config.h"
#include "system/msgId.h"
#include "system/msgInt.h"
#include "system/productState.h"

// Indexed by MsgSeverity. A null entry is a severity without a title, which fails the VERIFY in
// SeverityTitle. The titles carry a message id in parentheses before the English text; SplitMsgId
// takes them apart.
const char* const Msg_Severities[9] = {
    "@&!*@*@(msg.msg.info)Information",
    "@&!*@*@(msg.msg.info)Information",
    "@&!*@*@(msg.msg.warning)Warning",
    "@&!*@*@(msg.msg.error)Error",
    "@&!*@*@(msg.msg.configEditor)Configuration editor",
    nullptr,
    nullptr,
    nullptr,
    "@&!*@*@(msg.msg.homePageInfo)Home page information",
};

// A button list ends with a null pointer, and an answer is an index into it, so 0 means OK here.
const char* const Msg_OKButtons[] = {"@&!*@*@(button.ok)OK", nullptr};
const char* const Msg_OKCancelButtons[] = {"@&!*@*@(button.ok)OK", "@&!*@*@(button.cancel)Cancel",
                                           nullptr};
const char* const Msg_YesNoButtons[] = {"@&!*@*@(button.yes)_Yes", "@&!*@*@(button.no)_No",
                                        nullptr};
const char* const Msg_RetryCancelButtons[] = {"@&!*@*@(button.retry)_Retry",
                                              "@&!*@*@(button.cancel)Cancel", nullptr};
const char* const Msg_RetryAbortButtons[] = {"@&!*@*@(button.retry)_Retry",
                                             "@&!*@*@(button.abort)Cancel", nullptr};

namespace {

// Bounds the arrays in Msg_Question, which ignores buttons beyond the ninth.
constexpr uint32_t maxButtons = 9;

const char* SeverityTitle(MsgSeverity severity) {
    VERIFY(severity < std::size(Msg_Severities) && Msg_Severities[severity] != nullptr);
    return SplitMsgId(Msg_Severities[severity]).english;
}

void MsgPostDefault(MsgSeverity severity, const char*, const char* text) {
    fprintf(stderr, "\n%s %s:\n%s\n", ProductState_GetName(), SeverityTitle(severity), text);
}

uint32_t MsgQuestionDefault(const char* const* buttons, uint32_t defaultAnswer, const char* id,
                            const char*) {
    Log("%s: No Msg_Question callback provided, automatically returning the default answer of '%s' "
        "for '%s'.\n",
        "MsgQuestionDefault", buttons[defaultAnswer], id);
    return defaultAnswer;
}

HintResult MsgHintDefault(uint32_t, const char* id, const char*) {
    Log("%s: No Msg_Hint callback provided, automatically returning HINT_NOT_SHOWN for '%s'.\n",
        "MsgHintDefault", id);
    return HINT_NOT_SHOWN;
}

// One line on the console, drawn over the one before.
int MsgProgressDefault(const char*, const char* text, int32_t percent, bool) {
    // Set by a call with a negative percentage and kept for the later ones, whose text is ignored.
    // Each thread has its own.
    static thread_local std::string caption;
    if (percent < 0) {
        caption.assign(text, strnlen(text, 79));
    }
    // The longest result just fits: 64 bytes of caption, 4 of punctuation, 11 for a number such as
    // -2147483648 and the terminator make 80.
    char line[80];
    snprintf(line, sizeof line, "%.64s (%d%%)", caption.c_str(), percent);
    // Padding to 79 columns wipes what a longer line left behind. The line stays open until a
    // percentage above 100 ends it.
    printf("\r%-79.79s", line);
    if (percent > 100) {
        putchar('\n');
    }
    fflush(stdout);
    return 0;
}

constexpr MsgCallback defaultCallback = {
    .msgPost = MsgPostDefault,
    .msgQuestion = MsgQuestionDefault,
    .msgProgress = MsgProgressDefault,
    .msgHint = MsgHintDefault,
};

// Shared by all threads and reached through MsgLocked, except in Msg_Exit. It owns the catalogue.
MsgState state = {
    .callback = defaultCallback, .locale = {}, .hasLocale = false, .catalogue = nullptr};
std::atomic<MXUserRecLock*> lockStorage;

// Counts the calls of Msg_Exit: what a thread kept from before one is gone.
std::atomic<uint32_t> generation;

// What a thread has of its own. It has no destructor, so that what runs after ThreadEnd, such as
// exit handlers of the host, finds it empty but usable.
struct ThreadState {
    MsgCallback callback;
    MsgList* pending;        // oldest first
    // Meaningful only while pending isn't null; Take leaves it stale.
    MsgList* newest;         // the last of them
    char* messages;          // what Msg_GetMessages returned
    char* messagesAndReset;  // what Msg_GetMessagesAndReset returned
    // The value of generation when this was last cleared; Thread discards the contents once the
    // two differ.
    uint32_t bornIn;

    void Clear() {
        MsgList_Free(pending);
        free(messages);
        free(messagesAndReset);
        *this = {};
        // Without this stamp the zero from the reset would differ from a raised generation, and
        // Thread would clear the state on every call.
        bornIn = generation;
    }

    // Hands the list to the caller, who must free it.
    MsgList* Take() {
        return std::exchange(pending, nullptr);
    }

    // Takes ownership of one message, whose next pointer must be null, as it becomes the end of
    // the list.
    MsgList* Add(MsgList* message) {
        (pending == nullptr ? pending : newest->next) = message;
        newest = message;
        return message;
    }
};

constinit thread_local ThreadState threadState = {};

struct ThreadEnd {
    ~ThreadEnd() {
        threadState.Clear();
    }
};

ThreadState& Thread() {
    // Constructed on a thread's first call, which registers the destructor that frees the thread's
    // state when the thread ends.
    static thread_local const ThreadEnd end;
    if (threadState.bornIn != generation) {
        threadState.Clear();
    }
    return threadState;
}

// The process's callbacks, with those that the thread has of its own in their place.
MsgCallback MsgGetCallbacks() {
    MsgCallback callbacks;
    Msg_GetCallback(&callbacks);
    const MsgCallback& own = Thread().callback;
    // Saved because the loop below would replace it too: a thread can't override this member, in
    // keeping with Msg_ForceUnblock, which looks at the process's table alone.
    void (*const forceUnblock)(void) = callbacks.forceUnblock;

    using Slot = void (*)(void);
    // Treats the table as an array of function pointers, so MsgCallback must hold nothing else. A
    // member of another type or size would be merged in pieces.
    constexpr size_t slots = sizeof(MsgCallback) / sizeof(Slot);
    Slot result[slots];
    Slot overrides[slots];
    memcpy(result, &callbacks, sizeof result);
    memcpy(overrides, &own, sizeof overrides);
    for (size_t i = 0; i < slots; i++) {
        // Null means that the thread inherits the process's callback, so a thread can't switch one
        // off this way.
        if (overrides[i] != nullptr) {
            result[i] = overrides[i];
        }
    }
    memcpy(&callbacks, result, sizeof callbacks);
    callbacks.forceUnblock = forceUnblock;
    return callbacks;
}

void MsgLogList(const char* heading, const char* title, const MsgList* list) {
    Log("%s:%s%s\n", heading, *title == '\0' ? "" : " ", title);
    MsgList_Log(list);
    Log("%s", "----------------------------------------\n");
}

// The source of an answer matters to MsgHint, which reports a hint answered by default as not
// shown but follows a configured answer.
enum class Answered { no, byDefault, byConfiguration };

// Looks for a setting named "answer." plus the id and compares it with the English button texts:
// "yes" picks index 0 of Msg_YesNoButtons. A setting that names no button is passed over, and
// msg.autoAnswer then decides whether the default is taken. When the result is Answered::no, the
// answer is left unset.
Answered MsgIsAnswered(const char* const* buttons, uint32_t defaultAnswer, const char* id,
                       uint32_t* answer) {
    Owned<char> setting(Config_GetString(nullptr, "answer.%s", id));
    for (uint32_t i = 0; setting != nullptr && buttons[i] != nullptr; i++) {
        if (Msg_CompareAnswer(buttons, i, setting.get()) == 0) {
            Log("%s: Using config default '%s' as the answer for '%s'\n", "MsgIsAnswered",
                setting.get(), id);
            *answer = i;
            return Answered::byConfiguration;
        }
    }
    if (!Config_GetBool(false, "msg.autoAnswer")) {
        return Answered::no;
    }
    Owned<char> button(Msg_GetString(buttons[defaultAnswer]));
    Log("%s: Using builtin default '%s' as the answer for '%s'\n", "MsgIsAnswered", button.get(),
        id);
    *answer = defaultAnswer;
    return Answered::byDefault;
}

// Posts everything pending on the thread, not just the message that the id belongs to. The id may
// point into that list, so the list is freed last.
void MsgPostList(MsgSeverity severity, const char* id) {
    const MsgCallback callbacks = MsgGetCallbacks();
    // Detached before any callback runs, so what a callback appends starts a new list instead of
    // joining the one freed below.
    MsgList* list = Msg_GetMsgListAndReset();
    MsgLogList("Msg_Post", SeverityTitle(severity), list);
    // Told of the post even when configuration answers it or suppresses the display.
    if (callbacks.msgPostNotify != nullptr) {
        callbacks.msgPostNotify(severity, list);
    }

    uint32_t answer;
    const bool answered = MsgIsAnswered(Msg_OKButtons, 0, id, &answer) != Answered::no;
    // msg.noOK keeps messages from waiting for a click, but errors are still shown. The text goes
    // to Warning instead, unless msg.noOKnoWarning is set as well.
    if (!answered && severity != MSG_ERROR && Config_GetBool(false, "msg.noOK")) {
        if (!Config_GetBool(false, "msg.noOKnoWarning")) {
            Owned<char> text(Msg_LocalizeList(list));
            Warning("MSG: %s\n", text.get());
        }
    } else if (!answered) {
        // The two forms don't exclude each other: a table with both set gets the message twice,
        // first as a list and then as text.
        if (callbacks.msgPostMsgList != nullptr) {
            callbacks.msgPostMsgList(severity, list);
        }
        if (callbacks.msgPost != nullptr) {
            Owned<char> text(Msg_LocalizeList(list));
            callbacks.msgPost(severity, id, text.get());
        }
    }
    MsgList_Free(list);
}

// Asks again once when the reply names no button.
template <typename Ask>
uint32_t AskTwice(uint32_t buttons, const Ask& ask) {
    const uint32_t reply = ask();
    if (reply < buttons) {
        return reply;
    }
    Log("%s: Invalid reply: %u (max = %u). Reposting question.\n", "MsgQuestion", reply,
        buttons - 1);
    // The second reply is returned unchecked; Msg_Question tests the range itself.
    return ask();
}

// Leaves the list to its caller. Any nonzero options add a Cancel button to the configured answers
// that are accepted.
HintResult MsgHint(uint32_t options, const MsgList* list) {
    const MsgCallback callbacks = MsgGetCallbacks();
    {
        Owned<char> english(MsgList_ToEnglishString(list));
        Log("%s: %s\n%s---------------------------------------\n", "MsgHint", list->id,
            english.get());
    }
    uint32_t answer;
    switch (
        MsgIsAnswered(options != 0 ? Msg_OKCancelButtons : Msg_OKButtons, 0, list->id, &answer)) {
        case Answered::byDefault:
            return HINT_NOT_SHOWN;
        case Answered::byConfiguration:
            // Index 0 is OK in both button lists; 1 can only be Cancel.
            return answer == 0 ? HINT_CONTINUE : HINT_CANCEL;
        case Answered::no:
            break;
    }
    if (Config_GetBool(false, "msg.noOK")) {
        Log("%s: Not showing hint %s (%s).\n", "MsgHint", list->id, "msg.noOK");
        return HINT_NOT_SHOWN;
    }
    HintResult result = HINT_NOT_SHOWN;
    if (callbacks.msgHint != nullptr) {
        Owned<char> text(Msg_LocalizeList(list));
        result = callbacks.msgHint(options, list->id, text.get());
    }
    // With both forms set both are called, and this one's result counts.
    if (callbacks.msgHintMsgList != nullptr) {
        result = callbacks.msgHintMsgList(options, list);
    }
    return result;
}

// The message of a progress call, which may have none.
class ProgressMessage {
public:
    ProgressMessage(const char* idFormat, va_list arguments)
        : mList(idFormat == nullptr ? nullptr : MsgList_VCreate(idFormat, arguments)) {
        // The text is an empty string rather than null when there is no message, since
        // MsgProgressDefault may measure it. The id, by contrast, is null then.
        mText.reset(mList == nullptr ? UtilSafeStrdup0("") : Msg_LocalizeList(mList));
    }
    ~ProgressMessage() {
        MsgList_Free(mList);
    }
    // A copy would free the same list a second time.
    ProgressMessage(const ProgressMessage&) = delete;
    ProgressMessage& operator=(const ProgressMessage&) = delete;

    const MsgList* list() const {
        return mList;
    }
    const char* id() const {
        return mList == nullptr ? nullptr : mList->id;
    }
    const char* text() const {
        return mText.get();
    }

private:
    MsgList* mList;
    Owned<char> mText;
};

}  // namespace

// Holds the lock for as long as the object lives. In an expression such as MsgLocked()->callback
// that is until the full expression ends, so a table is copied under the lock but its callbacks
// run without it.
MsgLocked::MsgLocked()
    : mLock(MXUser_CreateSingletonRecLockInt(&lockStorage, "msgLock", 0xFEFFFFFF)) {
    MXUser_AcquireRecLock(mLock);
}

MsgLocked::~MsgLocked() {
    MXUser_ReleaseRecLock(mLock);
}

MsgState* MsgLocked::operator->() const {
    return &state;
}

// Drops single underscores and turns a double one into one: "_Yes" becomes "Yes" and "a__b"
// becomes "a_b".
std::string MsgStripUnderscores(const char* text) {
    std::string plain;
    for (; *text != '\0'; text++) {
        if (*text == '_' && text[1] != '_') {
            continue;
        }
        if (*text == '_') {
            text++;
        }
        plain += *text;
    }
    return plain;
}

// The message returned still belongs to the thread's list and is valid until that list is freed.
MsgList* Msg_VAppend(const char* idFormat, va_list arguments) {
    return Thread().Add(MsgList_VCreate(idFormat, arguments));
}

MsgList* Msg_Append(const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    MsgList* message = Msg_VAppend(idFormat, arguments);
    va_end(arguments);
    return message;
}

MsgList* Msg_AppendStr(const char* idText) {
    return Thread().Add(MsgList_CreateStr(idText));
}

void Msg_AppendMsgList(const MsgList* list) {
    // The list begins with its newest message, the pending ones end with theirs.
    std::vector<MsgList*> copies;
    // The copies are collected first because the loop below cuts the links this one follows.
    for (MsgList* copy = MsgList_Copy(list); copy != nullptr; copy = copy->next) {
        copies.push_back(copy);
    }
    // Backwards, so that the oldest goes in first: a list C, B, A appended to a pending X gives X,
    // A, B, C.
    for (size_t i = copies.size(); i-- > 0;) {
        copies[i]->next = nullptr;
        Thread().Add(copies[i]);
    }
}

bool Msg_Present(void) {
    return Thread().pending != nullptr;
}

const MsgList* Msg_GetMsgList(void) {
    return Thread().pending;
}

// The caller owns the result, which is null if nothing was pending.
MsgList* Msg_GetMsgListAndReset(void) {
    return Thread().Take();
}

void Msg_Reset(bool log) {
    MsgList* list = Msg_GetMsgListAndReset();
    if (log && list != nullptr) {
        MsgLogList("Msg_Reset", "", list);
    }
    MsgList_Free(list);
}

void Msg_LogAndReset(void) {
    MsgList* list = Msg_GetMsgListAndReset();
    MsgList_Log(list);
    MsgList_Free(list);
}

// The string belongs to the thread and lasts until its next call of this function or until its
// state is cleared. Msg_GetMessagesAndReset has a buffer of its own, so neither function
// invalidates the other's result.
const char* Msg_GetMessages(void) {
    ThreadState& thread = Thread();
    free(thread.messages);
    return thread.messages = Msg_LocalizeList(thread.pending);
}

const char* Msg_GetMessagesAndReset(void) {
    ThreadState& thread = Thread();
    free(thread.messagesAndReset);
    // The text must be made before the messages are taken and freed.
    thread.messagesAndReset = Msg_LocalizeList(thread.pending);
    MsgList_Free(thread.Take());
    return thread.messagesAndReset;
}

void Msg_Post(MsgSeverity severity, const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    const MsgList* message = Msg_VAppend(idFormat, arguments);
    va_end(arguments);
    MsgPostList(severity, message->id);
}

void Msg_PostMsgList(MsgSeverity severity, const MsgList* list) {
    if (list != nullptr) {
        Msg_AppendMsgList(list);
        // The id comes from the head of the caller's list, its newest message, just as Msg_Post
        // uses the one it has just appended.
        MsgPostList(severity, list->id);
    }
}

uint32_t Msg_Question(const char* const* buttons, uint32_t defaultAnswer, const char* idFormat,
                      ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    // Points into the message, which the list detached below keeps alive until the end of the
    // function.
    const char* id = Msg_VAppend(idFormat, arguments)->id;
    va_end(arguments);
    const MsgCallback callbacks = MsgGetCallbacks();
    MsgList* list = Msg_GetMsgListAndReset();
    MsgLogList("Msg_Question", "", list);

    uint32_t count = 0;
    while (count < maxButtons && buttons[count] != nullptr) {
        count++;
    }
    uint32_t reply;
    if (MsgIsAnswered(buttons, defaultAnswer, id, &reply) == Answered::no) {
        // Out of range for any button count, so without a callback the default answer is chosen
        // below.
        reply = UINT32_MAX;
        if (callbacks.msgQuestion != nullptr) {
            Owned<char> localized[maxButtons];
            // One longer than the limit, so the callback finds a null pointer after the last text.
            const char* texts[maxButtons + 1] = {};
            for (uint32_t i = 0; i < count; i++) {
                localized[i].reset(Msg_GetString(buttons[i]));
                texts[i] = localized[i].get();
            }
            Owned<char> text(Msg_LocalizeList(list));
            reply = AskTwice(
                count, [&] { return callbacks.msgQuestion(texts, defaultAnswer, id, text.get()); });
        }
        // Gets the buttons with their ids, not localized, and its reply replaces that of
        // msgQuestion.
        if (callbacks.msgQuestionMsgList != nullptr) {
            reply = AskTwice(
                count, [&] { return callbacks.msgQuestionMsgList(buttons, defaultAnswer, list); });
        }
        // With two buttons a reply of 7 is asked again, and a second 7 ends here as the default
        // answer.
        if (reply >= count) {
            Log("%s: Invalid reply: %u (max = %u).  Using default value.\n", "MsgQuestion", reply,
                count - 1);
            reply = defaultAnswer;
        }
    }
    Log("%s: %s reply=%d\n", "MsgQuestion", id, reply);
    MsgList_Free(list);
    return reply;
}

bool Msg_IsAnswered(const char* const* buttons, uint32_t defaultAnswer, const char* id,
                    uint32_t* answer) {
    return MsgIsAnswered(buttons, defaultAnswer, id, answer) != Answered::no;
}

// Returns 0 for a match, as strcasecmp does. Case and single underscores don't count, so "yes"
// equals "_Yes".
int Msg_CompareAnswer(const char* const* buttons, uint32_t index, const char* answer) {
    const std::string button = MsgStripUnderscores(SplitMsgId(buttons[index]).english);
    return strcasecmp(button.c_str(), MsgStripUnderscores(answer).c_str());
}

// The first argument has no effect. The message bypasses the pending list, so messages waiting
// there aren't shown with the hint.
HintResult Msg_Hint(bool, uint32_t options, const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    MsgList* list = MsgList_VCreate(idFormat, arguments);
    va_end(arguments);
    const HintResult result = MsgHint(options, list);
    MsgList_Free(list);
    return result;
}

HintResult Msg_HintMsgList(bool, uint32_t options, const MsgList* list) {
    return list == nullptr ? HINT_NOT_SHOWN : MsgHint(options, list);
}

// A null idFormat reports a percentage without a message. If both callbacks are set, the result of
// the list form is returned.
int Msg_Progress(int32_t percent, bool cancelButton, const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    const ProgressMessage message(idFormat, arguments);
    va_end(arguments);
    const MsgCallback callbacks = MsgGetCallbacks();
    int result = 0;
    if (callbacks.msgProgress != nullptr) {
        result = callbacks.msgProgress(message.id(), message.text(), percent, cancelButton);
    }
    if (callbacks.msgProgressMsgList != nullptr) {
        result = callbacks.msgProgressMsgList(message.list(), percent, cancelButton);
    }
    return result;
}

// Maps the percentage of one step onto the whole, where done counts the steps finished before it.
// With done 1, total 4 and percent 50 the step spans 25 to 50, and 25 + 50 * 25 / 100 gives 37. A
// total of 0 passes the percentage on unscaled.
int Msg_ProgressScaled(int32_t percent, int32_t done, int32_t total, bool cancelButton) {
    if (total == 0) {
        return Msg_Progress(percent, cancelButton, nullptr);
    }
    // These values mark the start and end of a step and aren't passed on, as MsgProgressDefault
    // would take a value above 100 for the end of the whole.
    if (percent == -1 || percent == 101) {
        return 0;
    }
    // In 64 bits, because done * 100 would overflow 32 bits from 21474837 on.
    const int64_t low = int64_t{done} * 100 / total;
    const int64_t high = (int64_t{done} * 100 + 100) / total;
    return Msg_Progress(static_cast<int32_t>(low + percent * (high - low) / 100), cancelButton,
                        nullptr);
}

void* Msg_LazyProgressStart(bool cancelButton, const char* idFormat, ...) {
    const MsgCallback callbacks = MsgGetCallbacks();
    // Tested before the message is built, so a host without lazy progress doesn't pay for
    // formatting it.
    if (callbacks.lazyProgressStart == nullptr && callbacks.lazyProgressStartMsgList == nullptr) {
        return nullptr;
    }
    va_list arguments;
    va_start(arguments, idFormat);
    const ProgressMessage message(idFormat, arguments);
    va_end(arguments);
    void* handle = nullptr;
    if (callbacks.lazyProgressStart != nullptr) {
        handle = callbacks.lazyProgressStart(message.id(), message.text(), cancelButton);
    }
    // If both forms are set, this one's handle is the one returned.
    if (callbacks.lazyProgressStartMsgList != nullptr) {
        handle = callbacks.lazyProgressStartMsgList(message.list());
    }
    return handle;
}

// The handle goes to the callback as it is, even if null. Without a callback the result is 0 and
// no message is built.
int Msg_LazyProgress(void* handle, bool cancelButton, int32_t percent, const char* idFormat, ...) {
    const MsgCallback callbacks = MsgGetCallbacks();
    if (callbacks.lazyProgress == nullptr) {
        return 0;
    }
    va_list arguments;
    va_start(arguments, idFormat);
    const ProgressMessage message(idFormat, arguments);
    va_end(arguments);
    return callbacks.lazyProgress(handle, message.id(), message.text(), cancelButton, percent);
}

int Msg_LazyProgressEnd(void* handle) {
    const MsgCallback callbacks = MsgGetCallbacks();
    return callbacks.lazyProgressEnd == nullptr ? 0 : callbacks.lazyProgressEnd(handle);
}

// Reads the process's table directly, so overrides of the calling thread play no part and its
// state isn't touched.
void Msg_ForceUnblock(void) {
    MsgCallback callbacks;
    Msg_GetCallback(&callbacks);
    if (callbacks.forceUnblock != nullptr) {
        callbacks.forceUnblock();
    }
}

// Replaces the whole table, defaults included: a null member turns that callback off instead of
// restoring its default.
void Msg_SetCallback(const MsgCallback* table) {
    MsgLocked()->callback = *table;
}

void Msg_GetCallback(MsgCallback* table) {
    *table = MsgLocked()->callback;
}

// Null members fall back to the process's callbacks, so an all-null table removes the overrides.
void Msg_SetThreadCallback(const MsgCallback* table) {
    Thread().callback = *table;
}

// Gives the thread's overrides alone, not merged with the process's table.
void Msg_GetThreadCallback(MsgCallback* table) {
    *table = Thread().callback;
}

// Also drops the thread's callbacks and frees the strings it got from Msg_GetMessages and
// Msg_GetMessagesAndReset. The thread can go on using the functions afterwards.
void Msg_ExitThread(void) {
    Thread().Clear();
}

// No other thread may be using these functions meanwhile, as the state is reset without the lock
// and the lock itself is destroyed. Threads, this one included, drop their own state on their next
// call that needs it.
void Msg_Exit(void) {
    generation++;
    // Freed before the assignment below overwrites the pointer to it.
    Dictionary_Free(state.catalogue);
    state = {.callback = defaultCallback, .locale = {}, .hasLocale = false, .catalogue = nullptr};
    MXUser_DestroyRecLock(lockStorage.exchange(nullptr));
}
