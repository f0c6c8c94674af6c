// Operations on ranges of code points.
//
// They work on the bytes: in UTF-8, searching, joining and ordering texts gives the same either
// way.
#include <string.h>

#include <string>
#include <string_view>

#include "base/codeSetInt.h"
#include "base/unicodeInt.h"
#include "base/util.h"

namespace {

// Starts and lengths count as unsigned, so that negative ones lie beyond the end.
std::string_view Range(const char* function, const char* string, size_t start, size_t length) {
    // The check comes first because the walk below relies on each character being whole.
    RequireUtf8(function, string);
    // Moves over `count` characters and stops at the end. In "aéz", start 1 and length 1 lead from
    // byte 1 to byte 3, which is "é"; a start of -1 becomes SIZE_MAX and gives the end.
    const auto skip = [end = string + strlen(string)](const char* at, size_t count) {
        if (count >= static_cast<size_t>(end - at)) {
            return end;  // no text has more characters than bytes
        }
        for (; at != end && count > 0; --count) {
            at += CodeSet_GetUtf8(at, end, nullptr);
        }
        return at;
    };
    const char* const first = skip(string, start);
    // The view points into the caller's string and needn't have a terminator where the range ends.
    return {first, static_cast<size_t>(skip(first, length) - first)};
}

using Find = size_t (*)(std::string_view text, std::string_view wanted);

ssize_t FindInRange(const char* function, Find find, const char* string, ssize_t start,
                    ssize_t length, std::string_view wanted) {
    const std::string_view searched = Range(function, string, start, length);
    const size_t found = find(searched, wanted);
    // Turns the byte position back into an index from the start of the whole string, not of the
    // range: "a" in "éa" lies at byte 2 and gives 1.
    return found == std::string_view::npos ? -1 : CountLeadBytes(string, searched.data() + found);
}

int CompareIgnoringCase(std::string_view a, std::string_view b) {
    const auto next = [](std::string_view& text) {
        uint32_t codePoint = 0;
        text.remove_prefix(CodeSet_GetUtf8(text.data(), text.data() + text.size(), &codePoint));
        return FoldCodePoint(codePoint);
    };
    while (!a.empty() && !b.empty()) {
        const uint32_t left = next(a);
        const uint32_t right = next(b);
        if (left != right) {
            return left < right ? -1 : 1;
        }
    }
    // One text is a beginning of the other, or both are equal. With `a` empty, b.empty() - 1 is 0
    // when `b` is empty too and -1 when it goes on.
    return a.empty() ? b.empty() - 1 : 1;
}

}  // namespace

char* Unicode_Substr(const char* string, ssize_t start, ssize_t length) {
    const std::string_view range = Range(__func__, string, start, length);
    return UtilSafeStrndup0(range.data(), range.size());
}

ssize_t Unicode_FindSubstrInRange(const char* string, ssize_t start, ssize_t length,
                                  const char* find, ssize_t findStart, ssize_t findLength) {
    return FindInRange(
        __func__, [](std::string_view text, std::string_view wanted) { return text.find(wanted); },
        string, start, length, Range(__func__, find, findStart, findLength));
}

ssize_t Unicode_FindLastSubstrInRange(const char* string, ssize_t start, ssize_t length,
                                      const char* find, ssize_t findStart, ssize_t findLength) {
    return FindInRange(
        __func__, [](std::string_view text, std::string_view wanted) { return text.rfind(wanted); },
        string, start, length, Range(__func__, find, findStart, findLength));
}

char* Unicode_ReplaceRange(const char* destination, ssize_t start, ssize_t length,
                           const char* source, ssize_t sourceStart, ssize_t sourceLength) {
    const std::string_view whole = destination;
    // The start serves as a length here, so -1 takes the whole text; the replaced range is then
    // empty, which makes the call append.
    const std::string_view before = Range(__func__, destination, 0, start);
    const std::string_view replaced = Range(__func__, destination, start, length);
    std::string result(before);
    result += Range(__func__, source, sourceStart, sourceLength);
    // In "héllo" with start 1 and length 1, 1 byte lies before and 2 are replaced, so the rest
    // begins at byte 3, "llo".
    result += whole.substr(before.size() + replaced.size());
    return UtilSafeStrdup0(result.c_str());
}

int Unicode_CompareRange(const char* string1, ssize_t start1, ssize_t length1, const char* string2,
                         ssize_t start2, ssize_t length2, bool ignoreCase) {
    const std::string_view a = Range(__func__, string1, start1, length1);
    const std::string_view b = Range(__func__, string2, start2, length2);
    if (ignoreCase) {
        return CompareIgnoringCase(a, b);
    }
    const int order = a.compare(b);
    // compare() may return a number of any size, of which only the sign counts.
    return (order > 0) - (order < 0);
}
