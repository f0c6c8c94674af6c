// Names and numbers of text encodings, and the set-up of the layer.
#include <algorithm>
#include <atomic>
#include <charconv>
#include <iterator>
#include <mutex>
#include <string_view>

#include "base/codeSet.h"
#include "base/hashTable.h"
#include "base/unicode.h"
#include "base/unicodeEncodingsInt.h"
#include "base/verify.h"

namespace {

constexpr uint32_t cacheBuckets = 128;

// The rows of names that were found before. Only names that are known get in.
std::atomic<HashTable*> cache;

bool IsLetterOrDigit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Compares letters and digits, without case.
bool IsSameName(std::string_view a, std::string_view b) {
    // Gives the next letter or digit in lower case, or '\0' at the end of the name. "UTF-8" and
    // "utf8" both yield u, t, f, 8 and then '\0', so they match.
    const auto next = [](std::string_view& name) {
        while (!name.empty() && !IsLetterOrDigit(name.front())) {
            name.remove_prefix(1);
        }
        if (name.empty()) {
            return '\0';
        }
        const char c = name.front();
        name.remove_prefix(1);
        return static_cast<char>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c);
    };
    char c;
    do {
        c = next(a);
        if (c != next(b)) {
            return false;
        }
    } while (c != '\0');
    return true;
}

bool HasName(const EncodingRow& row, std::string_view name) {
    if (IsSameName(row.name, name)) {
        return true;
    }
    std::string_view aliases = row.aliases;
    while (!aliases.empty()) {
        const std::string_view alias = aliases.substr(0, aliases.find(' '));
        if (IsSameName(alias, name)) {
            return true;
        }
        // The last alias has no space behind it; without the minimum the step would go beyond the
        // end.
        aliases.remove_prefix(std::min(alias.size() + 1, aliases.size()));
    }
    return false;
}

// The number in "windows-1252", or -1.
int32_t CodePage(std::string_view name) {
    if (!name.starts_with("windows-") && !name.starts_with("Windows-")) {
        return -1;
    }
    uint16_t number;
    // The 8 is the length of the prefix. Both checks below are needed: "windows-70000" overflows
    // 16 bits and sets the error, while "windows-1252x" stops before the end.
    const auto [end, error] = std::from_chars(name.begin() + 8, name.end(), number);
    return error == std::errc() && end == name.end() ? number : -1;
}

const EncodingRow* FindRow(std::string_view name) {
    const int32_t codePage = CodePage(name);
    // Starts as not found, so that a name without a code page, or with one that no row has, goes
    // on to the comparison of names.
    const auto* row = std::end(encodingRows);
    if (codePage >= 0) {
        row = std::find_if(std::begin(encodingRows), std::end(encodingRows),
                           [=](const EncodingRow& known) { return known.codePage == codePage; });
    }
    if (row == std::end(encodingRows)) {
        row = std::find_if(std::begin(encodingRows), std::end(encodingRows),
                           [=](const EncodingRow& known) { return HasName(known, name); });
    }
    return row == std::end(encodingRows) ? nullptr : row;
}

}  // namespace

StringEncoding Unicode_EncodingNameToEnum(const char* name) {
    // Keys ignore case and are copied, since the name belongs to the caller. The values point into
    // encodingRows and not to the heap, hence no function to free them.
    HashTable* const known = HashTable_AllocOnce(
        &cache, cacheBuckets, HASH_ISTRING_KEY | HASH_FLAG_ATOMIC | HASH_FLAG_COPYKEY, nullptr);
    void* value;
    if (!HashTable_Lookup(known, name, &value)) {
        const EncodingRow* const row = FindRow(name);
        if (row == nullptr) {
            Log("%s: Did not find an IANA match for encoding \"%s\"\n", "UnicodeIANALookup", name);
            return STRING_ENCODING_UNKNOWN;
        }
        value = const_cast<EncodingRow*>(row);
        HashTable_Insert(known, name, value);
    }
    const auto* const row = static_cast<const EncodingRow*>(value);
    // The position of a row is its number in StringEncoding, so the order of encodingRows must
    // follow the enum. A row that is known but not supported is cached too, and still answers
    // unknown.
    return row->isSupported ? static_cast<StringEncoding>(row - encodingRows)
                            : STRING_ENCODING_UNKNOWN;
}

const char* Unicode_EncodingEnumToName(StringEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    if (!Unicode_IsEncodingValid(encoding)) {
        Log("%s: Unknown encoding %d.\n", __func__, encoding);
        NOT_REACHED();
    }
    return encodingRows[encoding].name;
}

StringEncoding Unicode_GetCurrentEncoding() {
    // Looked up at the first call and kept for the rest of the process, so every later call gives
    // the same answer.
    static const StringEncoding current = Unicode_EncodingNameToEnum(CodeSet_GetCurrentCodeSet());
    return current;
}

StringEncoding Unicode_ResolveEncoding(StringEncoding encoding) {
    return encoding == STRING_ENCODING_DEFAULT ? Unicode_GetCurrentEncoding() : encoding;
}

bool Unicode_IsEncodingValid(StringEncoding encoding) {
    return encoding >= 0 && static_cast<size_t>(encoding) < std::size(encodingRows);
}

void Unicode_Init() {
    Unicode_InitEx(nullptr, nullptr, nullptr, nullptr);
}

void Unicode_InitW() {
    Unicode_Init();
}

void Unicode_InitEx(const void*, const void*, const void*, const char* dataDirectory) {
    static std::once_flag once;
    // The first call decides: the directories of later calls are ignored.
    std::call_once(once, CodeSet_Init, dataDirectory);
}

void Unicode_Shutdown() {
    // Taking the pointer out in one step means that a second call finds nothing to free.
    if (HashTable* const old = cache.exchange(nullptr)) {
        HashTable_Free(old);
    }
}
