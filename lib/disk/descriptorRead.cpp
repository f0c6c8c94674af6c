// Reading the text of descriptors.
#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/imageFormatsInt.h"
#include "io/file.h"
#include "object/keySafe.h"

namespace {

// Turns the text of a descriptor into a filled Descriptor. DescriptorParse pulls lines from a
// DescriptorLines, which hides whether they come from an open object or from memory, and passes
// the meaningful ones to a Parser. Header values go straight into the descriptor, while extents
// and database entries are collected until Finish, which stores them, converts the texts from
// their encoding and opens the keys. The first Refusal ends the work and may leave the descriptor
// partly filled, so it is of no use after an error.
constexpr char blanks[] = " \t";
constexpr int32_t newestVersion = 7;
// Keeps the size of the whole disk in bytes within a signed 64-bit number.
constexpr uint64_t largestDisk = INT64_MAX / DISKLIB_SECTOR_SIZE;  // in sectors
constexpr uint64_t textLimit = 16 << 20;                           // more is no descriptor

// --- Lines

class ObjectLines : public DescriptorLines {
public:
    ObjectLines(ObjHandle object, uint64_t offset, uint64_t size)
        : handle(object), position(offset), left(size) {}

    // Lines may end with LF, CR or CR LF, and a last line without an end counts too. The bytes
    // `a`, CR, LF, LF, `b` give "a", an empty line and "b", then FALSE.
    bool Next(std::string* line) override {
        line->clear();
        while (Refill()) {
            const char c = buffer[next++];
            // Ends the text for good: with nothing left and an empty buffer, later calls find no
            // byte either.
            if (c == '\0') {
                left = 0;
                next = filled = 0;
                return !line->empty();
            }
            // The LF may be the first byte of the next block, so the buffer is refilled before
            // looking. If nothing follows, the CR alone ends the line.
            if (c == '\r' && Refill() && buffer[next] == '\n') {
                next++;
            }
            if (c == '\r' || c == '\n') {
                return true;
            }
            *line += c;
            // Bounds the memory for a file without line ends. What follows the limit comes as the
            // next line.
            if (line->size() == descriptorLineLimit) {
                return true;
            }
        }
        return !line->empty();
    }

    // Next gives FALSE at the end and after a failed read alike, so this has to be asked once the
    // loop is over.
    bool Failed() const override {
        return failed;
    }

private:
    // Whether there is a byte to take.
    bool Refill() {
        if (next < filled) {
            return true;
        }
        if (left == 0 || failed) {
            return false;
        }
        // With 20000 bytes left the first read takes 16384 and the second 3616.
        const size_t length = std::min<uint64_t>(left, sizeof buffer);
        // Bytes that a short read doesn't deliver are then NUL and not leftovers of the block
        // before.
        memset(buffer, 0, length);
        const ObjLibError error = ObjLib_Pread(handle, buffer, length, position);
        // Another process may just have cut the file: then the text ends with it, at a NUL.
        failed = (error != OBJLIB_SUCCESS && ObjLib_GetErrorType(error) != OBJLIB_READ_EOF) ||
                 length > allowed;
        if (failed) {
            return false;
        }
        position += length;
        left -= length;
        allowed -= length;
        next = 0;
        filled = length;
        return true;
    }

    ObjHandle handle;
    uint64_t position;
    uint64_t left;
    // A budget for the whole text, whatever size was passed in. It allows 1024 full buffers, and a
    // read beyond that sets `failed` instead of wrapping this number.
    uint64_t allowed = textLimit;
    size_t next = 0;
    size_t filled = 0;
    bool failed = false;
    char buffer[16384];
};

class TextLines : public DescriptorLines {
public:
    // Cut at the first NUL, as in ObjectLines. Only a view is kept, so the content has to outlive
    // this object.
    explicit TextLines(std::string_view content) : text(content.substr(0, content.find('\0'))) {}

    bool Next(std::string* line) override {
        if (text.empty()) {
            return false;
        }
        const size_t end = text.find_first_of("\r\n");
        *line = text.substr(0, end);
        if (end == std::string_view::npos) {
            text = {};
        } else {
            // For `a`, CR, LF, `b` the end is at 1 and 3 bytes are removed, which leaves "b".
            // Taking one byte of the pair would produce an extra empty line.
            text.remove_prefix(end + (text.substr(end).starts_with("\r\n") ? 2 : 1));
        }
        return true;
    }

private:
    std::string_view text;
};

// --- One line

std::string_view Trim(std::string_view text) {
    const size_t start = text.find_first_not_of(blanks);
    if (start == std::string_view::npos) {
        return {};
    }
    // For "  a b " the first letter is at 2 and the last at 4, so 3 characters remain: "a b".
    return text.substr(start, text.find_last_not_of(blanks) - start + 1);
}

// Takes the first word off the text.
std::string_view TakeWord(std::string_view* text) {
    // A search without a hit gives npos, which is cut down to the size. A blank text thus yields
    // an empty word and is used up.
    const size_t start = std::min(text->find_first_not_of(blanks), text->size());
    const size_t end = std::min(text->find_first_of(blanks, start), text->size());
    const std::string_view word = text->substr(start, end - start);
    // The blank behind the word stays and is skipped by the next call: "RW 2048" becomes " 2048".
    text->remove_prefix(end);
    return word;
}

// The sizes are compared first, because a view has no NUL at its end and the comparison must not
// run past it.
bool IsWord(std::string_view text, const char* word) {
    return text.size() == strlen(word) && strncasecmp(text.data(), word, text.size()) == 0;
}

// Takes unsigned decimal digits. An empty word, a minus sign or a number beyond 64 bits gives
// FALSE.
bool ReadSize(std::string_view text, uint64_t* value) {
    return std::from_chars(text.data(), text.data() + text.size(), *value).ec == std::errc();
}

// An extent's line; FALSE when the line isn't one.
bool ParseExtentLine(std::string_view line, DescriptorExtent* extent, std::string* text) {
    const std::string_view access = TakeWord(&line);
    uint32_t accessValue = 0;
    for (const uint32_t value : {EXTENT_RDONLY, EXTENT_RW, EXTENT_NOACCESS}) {
        // The words come from the table in DescriptorAccessName, so a change there also changes
        // what is read.
        if (IsWord(access, DescriptorAccessName(value))) {
            accessValue = value;
        }
    }
    // The order of the two tests matters: the size is only taken off the line once the access word
    // is known.
    if (accessValue == 0 || !ReadSize(TakeWord(&line), &extent->size)) {
        return false;
    }
    const std::string_view keyword = TakeWord(&line);
    // The keyword is copied into a string, since the lookup needs a NUL at its end.
    const ExtentFormat* format = ExtentFormatOfKeyword(std::string(keyword).c_str());
    if (format == nullptr) {
        return false;
    }
    extent->access = accessValue;
    extent->type = format->type;
    // The rest is kept as it stands, quotes included. In `RW 2048 K "d" 0`, with K a known
    // keyword, it is `"d" 0`.
    line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
    *text = line;
    return true;
}

// Key and value of any other line; FALSE when it has no such form.
bool ParseKeyLine(std::string_view line, std::string* key, std::string* value) {
    // The first equals sign divides the line, so a value may contain more of them: `a = "b=c "`
    // gives the key `a` and the value `b=c`.
    const size_t equals = line.find('=');
    if (equals == std::string_view::npos) {
        return false;
    }
    *key = Trim(line.substr(0, equals));
    std::string_view rest = Trim(line.substr(equals + 1));
    if (!rest.empty() && (rest[0] == '"' || rest[0] == '\'')) {
        // The last quote of the same kind closes the value, and what stands behind it is dropped.
        // When that is the opening quote itself, the value was never closed.
        const size_t last = rest.rfind(rest[0]);
        if (last == 0) {
            return false;
        }
        rest = rest.substr(1, last - 1);
        // Blanks before the closing quote go, those after the opening one stay. If nothing else is
        // there, npos + 1 is 0 and the value is empty.
        rest = rest.substr(0, rest.find_last_not_of(blanks) + 1);
    }
    *value = rest;
    return true;
}

// --- The whole text

struct Refusal {
    DiskLibError error = DISKLIB_SUCCESS;
    // Only the pointer is kept, so reasons have to be literals or live equally long.
    const char* reason = "";
    // True means refused, so `if (refusal)` is the failure branch.
    explicit operator bool() const {
        return !DiskLibOk(error);
    }
};

Refusal Invalid(const char* reason) {
    return {DISKLIB_INVALIDDISK, reason};
}

// Takes ParseLine for each meaningful line and then Finish once. Texts of extents belong to the
// parser until Finish hands them to the descriptor, and the destructor frees those that never got
// there.
class Parser {
public:
    Parser(Descriptor* result, DiskLibOpenFlags openFlags) : descriptor(result), flags(openFlags) {}

    Refusal ParseLine(const std::string& line) {
        DescriptorExtent extent = {};
        std::string text;
        // Tried before the form with a key, since the name of an extent's file may itself contain
        // an equals sign.
        if (ParseExtentLine(line, &extent, &text)) {
            // Written as a subtraction so that nothing can overflow: the total never exceeds the
            // limit. If the limit were 100 and the total 90, a size of 10 would pass and 11 would
            // not.
            if (extent.size > largestDisk - total) {
                return Invalid("An extent is too large.");
            }
            total += extent.size;
            extent.text = text.empty() ? nullptr : UtilSafeStrdup0(text.c_str());
            extents.push_back(extent);
            return {};
        }
        std::string key;
        std::string value;
        if (!ParseKeyLine(line, &key, &value)) {
            return Invalid("Wrong line format.");
        }
        return SetKey(key, value);
    }

    Refusal Finish(KeySafeUserRing* ring, DiskLibDataKeys* keys) {
        // The extents come first because SettleEncoding converts their texts in the descriptor.
        // The database has to be filled before it as well, since the encoding may be named there.
        StoreExtents();
        // Backwards, since each entry is looked for from the first one on.
        for (auto entry = database.rbegin(); entry != database.rend(); ++entry) {
            // Passed through "%s", so that a percent sign in a value isn't read as a format.
            DDBSet(descriptor->ddb, entry->first.c_str(), "%s", entry->second.c_str());
        }
        if (const Refusal refusal = SettleEncoding()) {
            return refusal;
        }
        if (descriptor->numExtents == 0) {
            return Invalid("Descriptor file contains no extents.");
        }
        // The extent is the very file that holds this text, whatever its name was.
        if (descriptor->createType == DISKLIB_CREATE_MONOLITHIC_SPARSE ||
            descriptor->createType == DISKLIB_CREATE_STREAM_OPTIMIZED) {
            char* base = nullptr;
            // Done after SettleEncoding on purpose: this name comes from the path and not from the
            // text, so it must not be converted from the text's encoding. The check above makes
            // sure that there is a first extent.
            File_GetPathName(descriptor->fileName, nullptr, &base);
            const Owned<char> name(base);
            free(descriptor->extents[0].text);
            descriptor->extents[0].text =
                UtilSafeStrdup0(('"' + std::string(name.get()) + '"').c_str());
        }
        // Without the keys step the key safe stays locked and no cipher is set.
        return (flags & OPEN_DESCRIPTOR_ONLY) != 0 ? Refusal() : OpenKeys(ring, keys);
    }

    ~Parser() {
        for (const DescriptorExtent& extent : extents) {
            free(extent.text);
        }
    }
    Parser(const Parser&) = delete;
    Parser& operator=(const Parser&) = delete;

private:
    void StoreExtents() {
        descriptor->numExtents = static_cast<int32_t>(extents.size());
        // One entry more than needed, so the array is never of size zero and ends with a zeroed
        // entry.
        descriptor->extents = static_cast<DescriptorExtent*>(
            UtilSafeCalloc0(extents.size() + 1, sizeof(DescriptorExtent)));
        std::copy(extents.begin(), extents.end(), descriptor->extents);
        // The texts now belong to the descriptor. Left in the list, they would be freed a second
        // time by the destructor.
        extents.clear();
    }

    Refusal SetHex(uint32_t* field, bool* seen, const std::string& value, const char* invalid,
                   const char* multiple) {
        // A separate mark is needed because 0 is a valid value here, unlike for the version or the
        // create type, where 0 means not given yet.
        if (*seen) {
            return Invalid(multiple);
        }
        *seen = true;
        // Reads at most eight hex digits, which just fill 32 bits: "ffffffff" is 4294967295.
        return sscanf(value.c_str(), "%8x", field) == 1 ? Refusal() : Invalid(invalid);
    }

    Refusal SetVersion(const std::string& value) {
        if (descriptor->version != 0) {
            return Invalid("Multiple descriptor versions specified.");
        }
        // Text that isn't a number gives 0 and is refused with the negative ones. The range is
        // checked before the cast to 32 bits, so a huge number can't turn into a valid version.
        const long version = strtol(value.c_str(), nullptr, 10);
        if (version <= 0) {
            return Invalid("Invalid version string.");
        }
        if (version > newestVersion) {
            return {DISKLIB_UNSUPPORTEDDISKVERSION, "Descriptor version too new."};
        }
        descriptor->version = static_cast<int32_t>(version);
        return {};
    }

    Refusal SetCreateType(const std::string& value) {
        // The old place in the database leads here too, so a text that has both is refused as a
        // duplicate.
        if (descriptor->createType != 0) {
            return Invalid("Multiple create types specified.");
        }
        descriptor->createType = DiskLibStr2CreateType(value.c_str());
        return descriptor->createType != DISKLIB_CREATE_INVALID ? Refusal()
                                                                : Invalid("Invalid create type.");
    }

    Refusal SetParentHint(const std::string& value) {
        if (descriptor->parentFileNameHint != nullptr) {
            return Invalid("Multiple parents specified.");
        }
        descriptor->parentFileNameHint = UtilSafeStrdup0(value.c_str());
        return {};
    }

    Refusal SetKeySafe(const std::string& value) {
        if (descriptor->keySafe != nullptr) {
            return Invalid("Multiple encryption keys specified.");
        }
        const KeySafeError error =
            KeySafe_Import(value.c_str(), value.size(), &descriptor->keySafe);
        return error == KEYSAFE_ERROR_SUCCESS ? Refusal()
                                              : Refusal{DiskLib_MakeError(DISKLIB_KEYSAFE, error),
                                                        "Error parsing encryption keys."};
    }

    Refusal SetEncoding(const std::string& value) {
        const StringEncoding encoding = Unicode_EncodingNameToEnum(value.c_str());
        if (encoding == STRING_ENCODING_UNKNOWN) {
            return {DISKLIB_ENCODING, "Invalid encoding tag value in descriptor file."};
        }
        descriptor->encoding = static_cast<uint32_t>(encoding);
        // Makes the header's value win over an `encoding` entry in the database.
        descriptor->encodingExplicit = true;
        return {};
    }

    // Two entries of the database are the old places of what now stands in the header.
    Refusal SetDatabaseEntry(const char* key, const std::string& value) {
        const auto moved = [&](Refusal refusal) {
            // The value now lives in a header field and no longer in the database, so the
            // descriptor differs from its file.
            descriptor->changed = true;
            return refusal;
        };
        if (strcasecmp(key, "createType") == 0) {
            return moved(SetCreateType(value));
        }
        if (strcasecmp(key, "parentFileName") == 0) {
            return moved(SetParentHint(value));
        }
        // When an entry occurs twice the later one stays, where most header keys would be refused.
        database[key] = value;
        return {};
    }

    Refusal SetKey(const std::string& key, const std::string& value) {
        constexpr char databasePrefix[] = "ddb.";
        const char* name = key.c_str();
        // Tested first, so `ddb.encoding` becomes the database's `encoding` and isn't mixed up
        // with the header's key of that name.
        if (strncasecmp(name, databasePrefix, strlen(databasePrefix)) == 0) {
            return SetDatabaseEntry(name + strlen(databasePrefix), value);
        }
        if (strcasecmp(name, "version") == 0) {
            return SetVersion(value);
        }
        if (strcasecmp(name, "CID") == 0) {
            return SetHex(&descriptor->CID, &hasCID, value, "CID invalid",
                          "Multiple CIDs specified.");
        }
        if (strcasecmp(name, "parentCID") == 0) {
            return SetHex(&descriptor->parentCID, &hasParentCID, value, "parent CID invalid",
                          "Multiple parentCIDs specified.");
        }
        if (strcasecmp(name, "createType") == 0) {
            return SetCreateType(value);
        }
        if (strcasecmp(name, "parentFileNameHint") == 0) {
            return SetParentHint(value);
        }
        if (strcasecmp(name, "keyID") == 0) {
            const Refusal refusal =
                SetHex(&descriptor->keyID, &hasKeyID, value, "", "Multiple key IDs specified.");
            // An empty reason stands for a value that isn't a hex number, which is let pass with
            // keyID as it was. Only a second keyID is refused.
            return *refusal.reason != '\0' ? refusal : Refusal();
        }
        if (strcasecmp(name, "encryptionKeys") == 0) {
            return SetKeySafe(value);
        }
        if (strcasecmp(name, "changeTrackPath") == 0) {
            // May occur repeatedly. The last one counts, so the earlier text is freed.
            free(descriptor->changeTrackPath);
            descriptor->changeTrackPath = UtilSafeStrdup0(value.c_str());
            return {};
        }
        if (strcasecmp(name, "encoding") == 0) {
            return SetEncoding(value);
        }
        // Unknown keys are logged and skipped, so a text with additional keys can still be opened.
        DESCRIPTOR_LOG(logDetail, "Unrecognized ddb entry. ID='%s' Val='%s'", name, value.c_str());
        return {};
    }

    Refusal SettleEncoding() {
        auto encoding = static_cast<StringEncoding>(descriptor->encoding);
        // The header's key comes first, then the database's entry, and the encoding of the running
        // system only if neither is there.
        if (!descriptor->encodingExplicit) {
            const Owned<char> name(DDBGet(descriptor->ddb, "encoding"));
            encoding = name != nullptr ? Unicode_EncodingNameToEnum(name.get())
                                       : Unicode_GetCurrentEncoding();
            if (encoding == STRING_ENCODING_UNKNOWN) {
                DESCRIPTOR_LOG(logError, "Invalid encoding tag in DDB.");
                return {DISKLIB_ENCODING};
            }
        }
        encoding = Unicode_ResolveEncoding(encoding);
        descriptor->encoding = static_cast<uint32_t>(encoding);
        // Addresses are collected and not the strings, since the conversion puts a new string in
        // place of the old one.
        std::vector<char**> texts = {&descriptor->parentFileNameHint, &descriptor->changeTrackPath};
        for (int32_t i = 0; i < descriptor->numExtents; i++) {
            texts.push_back(&descriptor->extents[i].text);
        }
        for (char** text : texts) {
            const DiskLibError error = DescriptorStrReadHandleEncoding(text, encoding);
            if (!DiskLibOk(error)) {
                return {error};
            }
        }
        // Stores the encoding that was really used, so an entry with another name for it is
        // replaced too.
        if (!descriptor->encodingExplicit) {
            DDBSet(descriptor->ddb, "encoding", "%s", Unicode_EncodingEnumToName(encoding));
        }
        return {};
    }

    Refusal OpenKeys(KeySafeUserRing* ring, DiskLibDataKeys* keys) {
        const bool forIO = (flags & OPEN_NOIO) == 0;
        if (descriptor->keySafe == nullptr) {
            // Without its keys an encrypted disk would take plain data.
            return descriptor->keyID != 0 && forIO
                       ? Refusal{DISKLIB_NEEDKEY, " Encryption key not available."}
                       : Refusal();
        }
        // A caller that wants no keys still needs the cipher, so a set is made for the time of
        // this call.
        DiskLibDataKeys* temporary = keys == nullptr ? DiskLibDataKeysCreate() : nullptr;
        DiskLibDataKeys* all = keys != nullptr ? keys : temporary;
        const DiskLibError error = DiskLibUnlockKeySafe(descriptor->keySafe, ring, all);
        // Fetched before the temporary set is destroyed, and also when unlocking failed. A null
        // cipher is what the last check goes by.
        descriptor->cipher = DiskLibDataKeysGetCipherCtx(all, descriptor->keyID);
        DiskLibDataKeysDestroy(temporary);
        // A locked key safe is no refusal in itself: with OPEN_NOIO the disk can still be opened
        // and its descriptor looked at. For I/O the missing cipher leads to DISKLIB_NEEDKEY below.
        if (error == DiskLib_MakeError(DISKLIB_KEYSAFE, KEYSAFE_ERROR_NEED_KEY)) {
            Warning("DISKLIB-DSCPTR:Could not unlock KeySafe. Need Key.\n");
        } else if (!DiskLibOk(error)) {
            return {error, " Failed to interpret encryption keys."};
        }
        return descriptor->cipher == nullptr && forIO
                   ? Refusal{DISKLIB_NEEDKEY, " Encryption key not available."}
                   : Refusal();
    }

    Descriptor* descriptor;
    DiskLibOpenFlags flags;
    std::vector<DescriptorExtent> extents;
    // Keys are stored without their `ddb.` prefix.
    std::map<std::string, std::string> database;
    // The sum of the extents' sizes so far, in sectors.
    uint64_t total = 0;
    bool hasCID = false;
    bool hasParentCID = false;
    bool hasKeyID = false;
};

}  // namespace

std::unique_ptr<DescriptorLines> DescriptorLinesOfObject(ObjHandle handle, uint64_t offset,
                                                         uint64_t size) {
    return std::make_unique<ObjectLines>(handle, offset, size);
}

std::unique_ptr<DescriptorLines> DescriptorLinesOfText(std::string_view text) {
    return std::make_unique<TextLines>(text);
}

bool DescriptorIsMeaningful(const std::string& line) {
    // A comment has its `#` in the very first column. With a blank before it the line goes to the
    // parser.
    return !line.starts_with('#') && line.find_first_not_of(blanks) != std::string::npos;
}

const char* DescriptorAccessName(uint32_t access) {
    // The access value is the index, so the order has to follow the EXTENT_ constants. Zero and
    // unknown values give "XXX".
    constexpr const char* names[] = {"XXX", "RDONLY", "RW", "NOACCESS"};
    return access < std::size(names) ? names[access] : "XXX";
}

// The text has to come from malloc, since it is freed and replaced by its UTF-8 form. A missing
// text is fine, and on an error the old one stays.
DiskLibError DescriptorStrReadHandleEncoding(char** text, StringEncoding encoding) {
    if (*text == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // In these a text would hold NUL bytes, which end a descriptor.
    const bool wide = encoding >= STRING_ENCODING_UTF16_LE && encoding <= STRING_ENCODING_UTF32;
    if (wide || !Unicode_IsBufferValid(*text, -1, encoding)) {
        const Owned<char> escaped(Unicode_EscapeBuffer(*text, -1, STRING_ENCODING_UTF8));
        DESCRIPTOR_LOG(logError, "Invalid text '%s' for encoding '%s'",
                       escaped != nullptr ? escaped.get() : "",
                       Unicode_EncodingEnumToName(encoding));
        return DISKLIB_ENCODING;
    }
    if (encoding != STRING_ENCODING_UTF8) {
        // Converted before the old text is freed, because it is the source.
        char* converted = Unicode_AllocWithLength(*text, -1, encoding);
        free(*text);
        *text = converted;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorParse(DescriptorLines* lines, Descriptor* descriptor, DiskLibOpenFlags flags,
                             KeySafeUserRing* ring, DiskLibDataKeys* keys) {
    Parser parser(descriptor, flags);
    Refusal refusal;
    std::string line;
    // The refusal is tested before the next line is fetched, so `line` still holds the refused one
    // for the dump below.
    while (!refusal && lines->Next(&line)) {
        if (DescriptorIsMeaningful(line)) {
            refusal = parser.ParseLine(line);
        }
    }
    // A failed read looks like the end of the text. Without this check a text cut off in the
    // middle could pass as complete.
    if (!refusal && lines->Failed()) {
        refusal = {DISKLIB_INVALIDDISK, "The text can't be read."};
    }
    if (!refusal) {
        refusal = parser.Finish(ring, keys);
    } else {
        Log_HexDumpLevel(logError, "Invalid line:", line.data(), line.size());
    }
    if (refusal) {
        Log("DISKLIB-DSCPTR:%s: Failed to parse %sdescriptor file in normal mode: %s\n", __func__,
            descriptor->embeddedOffset != 0 ? "embedded " : "", refusal.reason);
    }
    return refusal.error;
}
