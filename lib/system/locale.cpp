#include "system/locale.h"

#include <langinfo.h>
#include <locale.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <string_view>
#include <type_traits>

#include "base/owned.h"
#include "base/util.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

struct LocaleDeleter {
    void operator()(locale_t locale) const {
        freelocale(locale);
    }
};
using OwnedLocale = std::unique_ptr<std::remove_pointer_t<locale_t>, LocaleDeleter>;

// The languages that messages are translated to, with the locales that use them.
struct Language {
    const char* name;
    const char* locales[21];
};

constexpr Language languages[] = {
    {"de", {"de_AT", "de_BE", "de_CH", "de_DE", "de_LI", "de_LU"}},
    {"es", {"es_AR", "es_BO", "es_CL", "es_CO", "es_CR", "es_CU", "es_DO",
            "es_EC", "es_ES", "es_GT", "es_HN", "es_MX", "es_NI", "es_PA",
            "es_PE", "es_PR", "es_PY", "es_SV", "es_US", "es_UY", "es_VE"}},
    {"fr", {"fr_BE", "fr_CA", "fr_CH", "fr_FR", "fr_LU"}},
    {"it", {"it_CH", "it_IT"}},
    {"ja", {"ja_JP"}},
    {"ko", {"ko_KR"}},
    {"nl", {"nl_AW", "nl_BE", "nl_NL"}},
    {"pt_BR", {"pt_BR"}},
    {"ru", {"ru_RU", "ru_UA"}},
    {"zh_CN", {"zh_CN"}},
    {"zh_TW", {"zh_TW"}},
};

bool IsPlain(const char* locale) {
    return strcmp(locale, "C") == 0 || strcmp(locale, "POSIX") == 0;
}

// The name of the category's locale: the process's own, or else the one that the environment asks
// for. Looked up without setting it, which other threads would notice.
Owned<char> UserLocale(int category, int mask, nl_item name) {
    const char* current = setlocale(category, nullptr);
    if (current == nullptr) {
        Log("LOCALE cannot get initial locale for category %d.\n", category);
        return nullptr;
    }
    if (!IsPlain(current)) {
        return Owned<char>(UtilSafeStrdup0(current));
    }
    const OwnedLocale environment(newlocale(mask, "", nullptr));
    if (environment == nullptr) {
        Log("LOCALE cannot set default locale for category %d.\n", category);
        return nullptr;
    }
    const char* wanted = nl_langinfo_l(name, environment.get());
    return Owned<char>(IsPlain(wanted) ? nullptr : UtilSafeStrdup0(wanted));
}

const char* LanguageOf(std::string_view locale) {
    // A bare "pt" or "zh" is taken for the first language that begins so.
    const auto begins = [&](const char* name) {
        return name != nullptr && strncasecmp(locale.data(), name, locale.size()) == 0;
    };
    for (const Language& language : languages) {
        if (begins(language.name) || std::ranges::any_of(language.locales, begins)) {
            return language.name;
        }
    }
    return nullptr;
}

void LogLocales() {
    constexpr char prefix[] = "Locale_Errno2LocalString";
    Log("%s: \"%s\" locale found. LC_ALL=%s, LANG=%s\n", prefix, setlocale(LC_ALL, nullptr),
        getenv("LC_ALL"), getenv("LANG"));
    Log("%s: locale(LC_ALL)=%s locale(LC_MESSAGES)=%s\n", prefix, setlocale(LC_ALL, nullptr),
        setlocale(LC_MESSAGES, nullptr));
}

}  // namespace

char* Locale_GetUserNumericLocale() {
    return UserLocale(LC_NUMERIC, LC_NUMERIC_MASK, NL_LOCALE_NAME(LC_NUMERIC)).release();
}

char* Locale_GetUserLanguage() {
    const Owned<char> locale =
        UserLocale(LC_MESSAGES, LC_MESSAGES_MASK, NL_LOCALE_NAME(LC_MESSAGES));
    if (locale == nullptr) {
        return nullptr;
    }
    const char* language = LanguageOf({locale.get(), strcspn(locale.get(), ".")});
    Log("LOCALE %s -> %s\n", locale.get(), language == nullptr ? "NULL" : language);
    return UtilSafeStrdup0(language);
}

char* Locale_Errno2LocalString(int32_t errorNumber) {
    static std::atomic<bool> logged = false;
    if (!logged.exchange(true)) {
        LogLocales();
    }
    // The encoding of the text is that of LC_CTYPE; without one it would lose its accents.
    OwnedLocale locale(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr));
    const locale_t user = newlocale(LC_MESSAGES_MASK, "", locale.get());
    if (user == nullptr) {
        return UtilSafeStrdup0(Err_Errno2String(errorNumber));
    }
    // The new locale has taken over the one that it was made from.
    static_cast<void>(locale.release());
    locale.reset(user);
    return UtilSafeStrdup0(strerror_l(errorNumber, locale.get()));
}
