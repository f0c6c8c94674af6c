// Texts on their way to the system and back.
#pragma once

#include <errno.h>

#include <type_traits>

#include "base/owned.h"
#include "base/unicode.h"

// A copy of a text in the encoding of the locale, made without touching errno.
class LocalText {
public:
    explicit LocalText(const char* text) : LocalText(text, 0) {}
    // For calls that would crash on NULL.
    static LocalText Needed(const char* text) {
        return {text, EFAULT};
    }

    operator char*() const {
        return mText.get();
    }
    // Why the system can't be given this text, or 0.
    int error() const {
        return mError;
    }

private:
    LocalText(const char* text, int errorForNull) : mError(errorForNull) {
        if (text != nullptr) {
            const int kept = errno;
            mText.reset(Unicode_GetAllocBytes(text, STRING_ENCODING_DEFAULT));
            mError = mText == nullptr ? ERANGE : 0;
            errno = kept;
        }
    }

    Owned<char> mText;
    int mError;
};

// The same for a list that ends with NULL; all of it or nothing.
class LocalList {
public:
    explicit LocalList(char* const* texts) {
        if (texts != nullptr) {
            const int kept = errno;
            mTexts.reset(Unicode_GetAllocList(texts, -1, STRING_ENCODING_DEFAULT));
            mError = mTexts == nullptr ? ERANGE : 0;
            errno = kept;
        }
    }
    ~LocalList() {
        for (char** text = mTexts.get(); text != nullptr && *text != nullptr; text++) {
            free(*text);
        }
    }
    LocalList(const LocalList&) = delete;
    LocalList& operator=(const LocalList&) = delete;

    operator char* const*() const {
        return mTexts.get();
    }
    int error() const {
        return mError;
    }

private:
    Owned<char*> mTexts;
    int mError = 0;
};

// Calls a function of the system unless one of its texts can't be given to it; then errno says why
// and the result is NULL or -1.
template <typename Function, typename... Arguments>
auto CallSystem(Function function, const Arguments&... arguments) {
    using Result = decltype(function(arguments...));
    int error = 0;
    const auto check = [&error](const auto& argument) {
        if constexpr (requires { argument.error(); }) {
            error = error == 0 ? argument.error() : error;
        }
    };
    (check(arguments), ...);
    if (error == 0) {
        return function(arguments...);
    }
    errno = error;
    if constexpr (std::is_pointer_v<Result>) {
        return Result{nullptr};
    } else {
        return Result{-1};
    }
}

// A new UTF-8 text from one of the system's, with errno untouched. NULL for NULL, and with ENOMEM
// for bytes that aren't text in the encoding of the locale.
char* TextFromSystem(const char* text);
