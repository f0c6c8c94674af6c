#include "system/msgList.h"

#include <stdlib.h>
#include <string.h>

#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "system/msgId.h"

namespace {

constexpr const char* literalFormat = "@&!*@*@(msg.literal)%s";

MsgList* NewMessage(const MsgIdText& text, MsgFmt_Arg* args, int count) {
    auto* message = static_cast<MsgList*>(UtilSafeMalloc0(sizeof(MsgList)));
    *message = {
        .next = nullptr,
        .id = UtilSafeStrndup0(text.id.data(), text.id.size()),
        .format = UtilSafeStrdup0(text.english),
        .args = args,
        .numArgs = static_cast<uint32_t>(count),
    };
    return message;
}

std::string EnglishText(const MsgList* message) {
    Owned<char> made(MsgFmt_Asprintf(nullptr, message->format, message->args,
                                     static_cast<int>(message->numArgs)));
    std::string text = made == nullptr ? "(null)" : made.get();
    if (!text.ends_with('\n')) {
        text += '\n';
    }
    return text;
}

}  // namespace

MsgList* MsgList_VCreate(const char* idFormat, va_list arguments) {
    const MsgIdText text = idFormat == nullptr ? MsgIdText{} : SplitMsgId(idFormat);
    if (!text) {
        return MsgList_Create(literalFormat, idFormat);
    }
    MsgFmt_Arg* args;
    int count;
    char* error;
    if (!MsgFmt_GetArgs(text.english, arguments, &args, &count, &error)) {
        Panic("%s error: %s\nformat <%s>\n", "MsgList_VAppend", error, text.english);
    }
    return NewMessage(text, args, count);
}

MsgList* MsgList_Create(const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    MsgList* message = MsgList_VCreate(idFormat, arguments);
    va_end(arguments);
    return message;
}

MsgList* MsgList_CreateStr(const char* idText) {
    const MsgIdText text = idText == nullptr ? MsgIdText{} : SplitMsgId(idText);
    return text ? NewMessage(text, nullptr, 0) : MsgList_Create(literalFormat, idText);
}

void MsgList_VAppend(MsgList** list, const char* idFormat, va_list arguments) {
    if (list != nullptr) {
        MsgList_AppendMsgList(list, MsgList_VCreate(idFormat, arguments));
    }
}

void MsgList_Append(MsgList** list, const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    MsgList_VAppend(list, idFormat, arguments);
    va_end(arguments);
}

void MsgList_AppendStr(MsgList** list, const char* idText) {
    if (list != nullptr) {
        MsgList_AppendMsgList(list, MsgList_CreateStr(idText));
    }
}

void MsgList_AppendMsgList(MsgList** list, MsgList* other) {
    if (list == nullptr || other == nullptr) {
        MsgList_Free(other);
        return;
    }
    MsgList* oldest = other;
    while (oldest->next != nullptr) {
        oldest = oldest->next;
    }
    oldest->next = *list;
    *list = other;
}

MsgList* MsgList_Copy(const MsgList* list) {
    MsgList* copies = nullptr;
    MsgList** end = &copies;
    for (; list != nullptr; list = list->next) {
        MsgFmt_Arg* args = MsgFmt_CopyArgs(list->args, static_cast<int>(list->numArgs));
        VERIFY(args != nullptr || list->numArgs == 0);
        const MsgIdText text = {list->id, list->format};
        *end = NewMessage(text, args, static_cast<int>(list->numArgs));
        end = &(*end)->next;
    }
    return copies;
}

void MsgList_Free(MsgList* list) {
    while (list != nullptr) {
        MsgList* next = list->next;
        MsgFmt_FreeArgs(list->args, static_cast<int>(list->numArgs));
        free(list->format);
        free(list->id);
        free(list);
        list = next;
    }
}

bool MsgList_Present(const MsgList* list) {
    return list != nullptr;
}

const char* MsgList_GetMsgID(const MsgList* list) {
    const char* id = nullptr;
    for (; list != nullptr; list = list->next) {
        id = list->id;
    }
    return id;
}

char* MsgList_ToEnglishString(const MsgList* list) {
    if (list == nullptr) {
        return nullptr;
    }
    std::string text;
    for (; list != nullptr; list = list->next) {
        text += EnglishText(list);
    }
    return UtilSafeStrdup0(text.c_str());
}

void MsgList_Log(const MsgList* list) {
    for (; list != nullptr; list = list->next) {
        Log("[%s] %s", list->id, EnglishText(list).c_str());
    }
}
