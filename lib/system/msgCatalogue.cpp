// Message catalogues: translated formats by message id, and everything that renders with them.
//
// A catalogue is a file from outside. Its formats are filled in only through MsgFmt, which checks
// each conversion against the arguments that the English format took; where it fits badly, the
// English text is shown.
#include <math.h>
#include <string.h>

#include <string>
#include <vector>

#include "base/owned.h"
#include "base/str.h"
#include "base/unicode.h"
#include "base/util.h"
#include "system/locale.h"
#include "system/msgId.h"
#include "system/msgInt.h"
#include "system/preference.h"

namespace {

constexpr size_t maxIdLength = 127;

// The catalogue's text for an id, or NULL. It belongs to the catalogue.
const char* Translation(Dictionary* catalogue, std::string_view id) {
    if (catalogue == nullptr || id.size() > maxIdLength) {
        return nullptr;
    }
    const char* none = nullptr;
    return *static_cast<const char* const*>(
        Dictionary_Get(catalogue, &none, DICT_STRING, std::string(id).c_str()));
}

const char* MsgLocalizeId(const char* idText, Dictionary* catalogue) {
    const MsgIdText text = SplitMsgId(idText);
    const char* translation = text ? Translation(catalogue, text.id) : nullptr;
    return translation == nullptr ? text.english : translation;
}

// What is shown in place of an argument; NULL shows the argument itself.
char* LocalText(const MsgFmt_Arg& arg, Dictionary* catalogue) {
    const char* english = arg.value.string8;
    if (arg.type == MSGFMT_ARG_STRING8 && english != nullptr && SplitMsgId(english)) {
        const char* text = MsgLocalizeId(english, catalogue);
        return SplitMsgId(english).id.starts_with("button.")
                   ? UtilSafeStrdup0(MsgStripUnderscores(text).c_str())
                   : UtilSafeStrdup0(text);
    }
    if (arg.type != MSGFMT_ARG_ERRNO) {
        return nullptr;
    }
    if (char* local = arg.errorKind == 1 ? Locale_Errno2LocalString(arg.errorCode) : nullptr) {
        return local;
    }
    if (catalogue == nullptr) {
        return UtilSafeStrdup0(english);
    }
    if (arg.errorKind == 2) {
        return Msg_Format("@&!*@*@(msg.msg.systemErrorWindows)Error %d (0x%x) [%s]", arg.errorCode,
                          arg.errorCode, english);
    }
    return Msg_Format("@&!*@*@(msg.msg.systemError)Error %d [%s]", arg.errorCode, english);
}

std::string MsgFormatMessage(const MsgList* message, Dictionary* catalogue) {
    std::vector<MsgFmt_Arg> args(message->args, message->args + message->numArgs);
    std::vector<Owned<char>> localTexts;
    for (MsgFmt_Arg& arg : args) {
        arg.localText = LocalText(arg, catalogue);
        localTexts.emplace_back(arg.localText);
    }
    for (const char* format :
         {Translation(catalogue, message->id), static_cast<const char*>(message->format)}) {
        if (format == nullptr) {
            continue;
        }
        Owned<char> text(
            MsgFmt_Asprintf(nullptr, format, args.data(), static_cast<int>(args.size())));
        if (text != nullptr) {
            return text.get();
        }
    }
    return message->format;
}

Owned<char> CatalogueFile(const char* locale, const char* name, const char* directory) {
    Owned<char> libraryDirectory;
    if (directory == nullptr) {
        libraryDirectory.reset(Preference_GetPathName("/usr/lib/zandor", "libdir"));
        directory = libraryDirectory.get();
        if (directory == nullptr || *directory == '\0') {
            return nullptr;
        }
    }
    return Owned<char>(
        Str_SafeAsprintf(nullptr, "%s/messages/%s/%s.vmsg", directory, locale, name));
}

// A new dictionary, or NULL after the failure was logged, unless `quiet`.
Dictionary* LoadCatalogue(const char* path, bool quiet) {
    Dictionary* catalogue = Dictionary_Create();
    MsgList* messages = nullptr;
    const bool loaded = Dictionary_LoadWithDefaultUtf8(catalogue, path, &messages);
    if (!loaded) {
        if (!quiet) {
            MsgList_Log(messages);
            Warning("Cannot load message dictionary \"%s\".\n", path);
        }
        Dictionary_Free(catalogue);
        catalogue = nullptr;
    }
    MsgList_Free(messages);
    return catalogue;
}

}  // namespace

void Msg_SetLocale(const char* locale, const char* name) {
    Msg_SetLocaleEx(locale, name, nullptr);
}

void Msg_SetLocaleEx(const char* locale, const char* name, const char* directory) {
    Log("%s: HostLocale=%s UserLocale=%s\n", "Msg_SetLocaleEx",
        Unicode_EncodingEnumToName(Unicode_GetCurrentEncoding()),
        locale == nullptr ? "NULL" : locale);
    Dictionary* catalogue = nullptr;
    if (locale != nullptr) {
        const Owned<char> path = CatalogueFile(locale, name, directory);
        if (path == nullptr) {
            Warning("Cannot determine message file path for locale \"%s\".\n", locale);
            return;
        }
        catalogue = LoadCatalogue(path.get(), strncmp(locale, "en", 2) == 0);
        if (catalogue == nullptr) {
            return;
        }
    }
    const MsgLocked state;
    Dictionary_Free(state->catalogue);
    state->catalogue = catalogue;
    state->hasLocale = locale != nullptr;
    state->locale = locale == nullptr ? "" : locale;
}

char* Msg_GetLocale(void) {
    const MsgLocked state;
    return state->hasLocale ? UtilSafeStrdup0(state->locale.c_str()) : nullptr;
}

bool Msg_LoadMessageFile(const char* locale, const char* path) {
    if (path == nullptr) {
        return false;
    }
    const MsgLocked state;
    if (state->catalogue == nullptr) {
        state->catalogue = LoadCatalogue(path, false);
        if (state->catalogue == nullptr) {
            return false;
        }
        state->hasLocale = locale != nullptr;
        state->locale = locale == nullptr ? "" : locale;
        return true;
    }
    MsgList* messages = nullptr;
    const bool loaded = Dictionary_Append(state->catalogue, path, &messages);
    if (!loaded) {
        MsgList_Log(messages);
        Warning("Cannot load message dictionary \"%s\".\n", path);
    }
    MsgList_Free(messages);
    return loaded;
}

char* Msg_GetString(const char* idText) {
    const MsgLocked state;
    return UtilSafeStrdup0(MsgLocalizeId(idText, state->catalogue));
}

char* Msg_GetStringSafe(const char* text) {
    return text == nullptr ? nullptr : Msg_GetString(text);
}

char* Msg_GetPlainButtonText(const char* idText) {
    const Owned<char> text(Msg_GetString(idText));
    return UtilSafeStrdup0(MsgStripUnderscores(text.get()).c_str());
}

char* Msg_Format(const char* idFormat, ...) {
    va_list arguments;
    va_start(arguments, idFormat);
    char* text = Msg_VFormat(idFormat, arguments);
    va_end(arguments);
    return text;
}

char* Msg_VFormat(const char* idFormat, va_list arguments) {
    const char* english = SplitMsgId(idFormat).english;
    const Owned<char> format(Msg_GetString(idFormat));
    MsgFmt_Arg* args;
    int count;
    if (strcmp(format.get(), english) != 0 &&
        MsgFmt_GetArgs(english, arguments, &args, &count, nullptr)) {
        char* text = MsgFmt_Asprintf(nullptr, format.get(), args, count);
        MsgFmt_FreeArgs(args, count);
        if (text != nullptr) {
            return text;
        }
    }
    return Str_SafeVasprintf(nullptr, english, arguments);
}

char* Msg_LocalizeList(const MsgList* list) {
    const MsgLocked state;
    std::string text;
    for (; list != nullptr; list = list->next) {
        const std::string message = MsgFormatMessage(list, state->catalogue);
        text += message;
        if (!message.empty() && message.back() != '\n') {
            text += '\n';
        }
    }
    return UtilSafeStrdup0(text.c_str());
}

char* Msg_FormatFloat(uint32_t precision, double value) {
    char format[32];
    Str_Sprintf(format, sizeof format, "%%'.%uf", precision);
    return Str_SafeAsprintf(nullptr, format, value);
}

char* Msg_FormatSizeInBytes(uint64_t size) {
    static constexpr struct {
        uint64_t from;
        uint64_t unit;
        const char* idFormat;
    } units[] = {
        {uint64_t{1} << 40, uint64_t{1} << 40, "@&!*@*@(msg.msg.terabyte.abbreviation)%s TB"},
        {uint64_t{1} << 30, uint64_t{1} << 30, "@&!*@*@(msg.msg.gigabyte.abbreviation)%s GB"},
        {uint64_t{1} << 20, uint64_t{1} << 20, "@&!*@*@(msg.msg.megabyte.abbreviation)%s MB"},
        {uint64_t{1} << 10, uint64_t{1} << 10, "@&!*@*@(msg.msg.kilobyte.abbreviation)%s KB"},
        {2, 1, "@&!*@*@(msg.msg.byte.twoOrMore)%s bytes"},
        {1, 1, "@&!*@*@(msg.msg.byte.one)%s byte"},
        {0, 1, "@&!*@*@(msg.msg.byte.zero)%s bytes"},
    };
    const auto* unit = units;
    while (size < unit->from) {
        unit++;
    }
    double value = static_cast<double>(size) / static_cast<double>(unit->unit);
    const double rounded = floor(value + 0.5);
    uint32_t precision = 1;
    if (fabs(rounded - value) <= 0.01) {
        value = rounded;
        precision = 0;
    }
    const Owned<char> number(Msg_FormatFloat(precision, value));
    return Msg_Format(unit->idFormat, number.get());
}
