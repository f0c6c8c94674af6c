// Dictionaries as files: reading lines, encodings, and writing back what was changed.
//
// In memory every value is UTF-8. Until a file has named its encoding, values stay as raw bytes and
// are converted once it is known.
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

#include "base/dynBuf.h"
#include "base/hostType.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/unicode.h"
#include "base/util.h"
#include "base/verify.h"
#include "io/fileCopy.h"
#include "io/fileIO.h"
#include "platform/dictLL.h"
#include "system/dictionary.h"
#include "system/dictionaryInt.h"
#include "system/err.h"
#include "system/msg.h"
#include "system/posix.h"

namespace {

// How a line or a whole source was read. Reading goes on after a soft error.
enum class Read { accepted, softError, hardError };

// Up to 100 soft errors are read past; the 101st ends the read of a stream. Buffer loads don't use
// this limit.
constexpr int maxSoftErrors = 100;

// One text in three forms: with file name and line number, with the file name alone, and bare.
struct Variants {
    // Takes the file name and line number ahead of the arguments of the message. The three forms
    // must name those remaining arguments in the same order, since Report passes one argument list
    // to whichever form it picks.
    const char* line;
    const char* noLine;
    const char* noFile;
};

constexpr Variants syntaxError = {
    "@&!*@*@(msg.dictionary.read.syntaxError)File \"%s\" line %d: Syntax error.\n",
    "@&!*@*@(msg.dictionary.read.syntaxErrorNoLine)File \"%s\": Syntax error.\n",
    "@&!*@*@(msg.dictionary.read.syntaxErrorNoFile)Syntax error.\n",
};
constexpr Variants alreadyDefined = {
    "@&!*@*@(msg.dictionary.alreadyDefined)File \"%s\" line %d: Variable \"%s\" is already "
    "defined.\n",
    "@&!*@*@(msg.dictionary.alreadyDefinedNoLine)File \"%s\": Variable \"%s\" is already "
    "defined.\n",
    "@&!*@*@(msg.dictionary.alreadyDefinedNoFile)Variable \"%s\" is already defined.\n",
};
constexpr Variants badEncodedInput = {
    "@&!*@*@(msg.dictionary.badEncodedInput)File \"%s\" line %d: Value \"%s\" for variable \"%s\" "
    "is not valid in encoding \"%s\".\n",
    "@&!*@*@(msg.dictionary.badEncodedInputNoLine)File \"%s\": Value \"%s\" for variable \"%s\" is "
    "not valid in encoding \"%s\".\n",
    "@&!*@*@(msg.dictionary.badEncodedInputNoFile)Value \"%s\" for variable \"%s\" is not valid in "
    "encoding \"%s\".\n",
};
constexpr Variants unknownEncoding = {
    "@&!*@*@(msg.dictionary.unknownEncoding)File \"%s\" (line %d) specifies a character encoding "
    "(%s) that is not supported.\n",
    "@&!*@*@(msg.dictionary.unknownEncodingNoLine)File \"%s\": Character encoding \"%s\" is not "
    "supported.\n",
    "@&!*@*@(msg.dictionary.unknownEncodingNoFile)Character encoding \"%s\" is not supported.\n",
};
constexpr Variants hasEncoding = {
    "@&!*@*@(msg.dictionary.hasEncoding)File \"%s\" (line %d) already has encoding \"%s\".\n",
    "@&!*@*@(msg.dictionary.hasEncodingNoLine)File \"%s\" already has encoding \"%s\".\n",
    "@&!*@*@(msg.dictionary.hasEncodingNoFile)The dictionary already has encoding \"%s\".\n",
};

// The file name is tested before the line number, so a buffer load, whose source name is empty,
// gets the bare form although its lines are counted. A named file with line number 0 gets the form
// without a line. That is the state DictionaryReadLines sets up once the last line is read.
template <typename... Arguments>
void Report(const Dictionary* dict, MsgList** messages, const Variants& variants,
            Arguments... arguments) {
    if (dict->fileName.empty()) {
        MsgList_Append(messages, variants.noFile, arguments...);
    } else if (dict->lineNumber < 1) {
        MsgList_Append(messages, variants.noLine, dict->fileName.c_str(), arguments...);
    } else {
        MsgList_Append(messages, variants.line, dict->fileName.c_str(), dict->lineNumber,
                       arguments...);
    }
}

// A buffer that may hold secrets.
class WipedBuf {
public:
    WipedBuf() {
        DynBuf_Init(&mBuf);
    }
    ~WipedBuf() {
        // The bytes are wiped before DynBuf_Destroy, since freed memory would keep them.
        // explicit_bzero is used because a compiler may drop a plain memset on memory that is
        // about to be freed.
        if (mBuf.data != nullptr) {
            explicit_bzero(mBuf.data, mBuf.size);
        }
        DynBuf_Destroy(&mBuf);
    }
    // Two copies would share one allocation and both destroy it.
    WipedBuf(const WipedBuf&) = delete;
    WipedBuf& operator=(const WipedBuf&) = delete;

    DynBuf* get() {
        return &mBuf;
    }
    // Adds the characters without their NUL, so that successive texts join into one. Code that
    // needs a terminated text goes through Copy or appends the NUL itself, as
    // Dictionary_WriteToBuffer does.
    void Append(const char* text) {
        VERIFY(DynBuf_Append(&mBuf, text, strlen(text)));
    }
    // A text of its own with what was appended so far.
    DictionaryText Copy() const {
        return DictionaryText(UtilSafeStrndup0(static_cast<const char*>(mBuf.data), mBuf.size));
    }

private:
    DynBuf mBuf;
};

// Values are texts with one NUL at their end, which the 16- and 32-bit encodings don't have.
bool IsUsableEncoding(StringEncoding encoding) {
    return Unicode_IsEncodingValid(encoding) && !(encoding >= 1 && encoding <= 6) &&
           encoding != 133 && encoding != 134;
}

// Turns text of a possibly unknown encoding into plain ASCII, so that a name or value can be put
// into a log or message before it is known how to decode it. The length -1 means that the text
// ends at its NUL.
DictionaryText Escaped(const char* text) {
    return DictionaryText(Unicode_EscapeBuffer(text, -1, STRING_ENCODING_US_ASCII));
}

void ReportBadInput(const Dictionary* dict, MsgList** messages, const char* name, bool secure,
                    const char* value, StringEncoding encoding) {
    const DictionaryText escaped = Escaped(value);
    Report(dict, messages, badEncodedInput, DictionaryShown(name, secure, escaped.get()), name,
           Unicode_EncodingEnumToName(encoding));
}

// Makes the encoding that of the dictionary and converts the values read so far. Without a name the
// default is taken.
bool DictionaryAdoptEncoding(Dictionary* dict, const char* name, StringEncoding defaultEncoding,
                             MsgList** messages) {
    // A named encoding goes through the name lookup and a default through Unicode_ResolveEncoding.
    // Both then meet the same usability test, so a default can be refused just as a name in a file
    // can.
    const StringEncoding encoding = name == nullptr ? Unicode_ResolveEncoding(defaultEncoding)
                                                    : Unicode_EncodingNameToEnum(name);
    if (!IsUsableEncoding(encoding)) {
        Report(dict, messages, unknownEncoding,
               name != nullptr                     ? name
               : Unicode_IsEncodingValid(encoding) ? Unicode_EncodingEnumToName(encoding)
                                                   : "");
        return false;
    }
    // Naming the same encoding again is harmless and succeeds. A different one is refused, because
    // values already converted to UTF-8 no longer have the bytes they were read from.
    if (dict->encoding == encoding) {
        return true;
    }
    if (dict->encoding != STRING_ENCODING_UNKNOWN) {
        Report(dict, messages, hasEncoding, Unicode_EncodingEnumToName(dict->encoding));
        return false;
    }
    // All raw values are checked before the first is converted. A refusal therefore leaves the
    // values and the encoding as they were, which lets DictionaryReadLines try a second encoding
    // after the first has failed.
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.raw && !Unicode_IsBufferValid(entry.value.text, -1, encoding)) {
            ReportBadInput(dict, messages, entry.name.get(), entry.secure, entry.value.text,
                           encoding);
            return false;
        }
    }
    for (DictionaryEntry& entry : dict->entries) {
        if (entry.raw) {
            // The converted text is made before the old one is freed, as it is built from it.
            // Clearing raw keeps the value from being decoded a second time.
            char* converted = Unicode_AllocWithLength(entry.value.text, -1, encoding);
            DictionaryFreeText(entry.value.text);
            entry.value.text = converted;
            entry.raw = false;
        }
    }
    dict->encoding = encoding;
    return true;
}

// Appends a line in the form the codec writes, so that MarshalDictionary can later copy it out
// unchanged. The returned reference lets the caller tie the line to an entry or mark it as a
// repeat. Failure to marshal is fatal, so callers have no error to handle.
DictionaryLine& AddLine(Dictionary* dict, const char* text) {
    WipedBuf line;
    if (!DictLL_MarshalLine(line.get(), nullptr, text)) {
        Panic("Failed to marshal line: %s\n", "out of memory");
    }
    DictionaryLine& added = dict->lines.emplace_back();
    added.text = line.Copy();
    return added;
}

// Compares without regard to case, so ".Encoding" counts too. On writing, MarshalDictionary uses
// only ".encoding", so a file that used one of the other names comes out with that one instead.
bool IsEncodingName(const char* name) {
    for (const char* alias : {".encoding", "config.encoding", "preferences.encoding",
                              "vmlist.encoding", "snapshot.encoding"}) {
        if (strcasecmp(name, alias) == 0) {
            return true;
        }
    }
    return false;
}

bool IsASCII(const char* text) {
    return Unicode_IsBufferValid(text, -1, STRING_ENCODING_US_ASCII);
}

// Sorts one decoded line into the dictionary. The order of the tests matters: encoding names come
// before the check for a leading dot, as one of them starts with a dot, and the search for an
// earlier definition comes before a new entry is made. A hard error ends the read; a soft one lets
// it go on but makes the whole load return false.
Read DictionaryParseReadLine(Dictionary* dict, const char* line, const char* name,
                             const char* value, MsgList** messages) {
    dict->lineNumber++;
    if (name == nullptr) {
        // The codec found no name, so the line must be blank or a comment. Leading blanks and tabs
        // are skipped for this test: "  # note" is accepted as a comment and kept as a line.
        const char first = line[strspn(line, " \t")];
        if (first == '\0' || first == '#') {
            AddLine(dict, line);
            return Read::accepted;
        }
        // The line may hold a secret, whatever it was meant to define.
        Log("%s: syntax error in line %d of \"%s\".\n", "DictionaryParseReadLine", dict->lineNumber,
            dict->fileName.c_str());
        Report(dict, messages, syntaxError);
        return Read::hardError;
    }
    // No line is stored for the encoding, since MarshalDictionary writes a fresh one from
    // dict->encoding. Storing it would put the encoding into the file twice.
    if (IsEncodingName(name)) {
        return DictionaryAdoptEncoding(dict, value, STRING_ENCODING_UNKNOWN, messages)
                   ? Read::accepted
                   : Read::softError;
    }
    // An unknown name with a leading dot is logged and passed over without an entry or a stored
    // line, so it is gone when the dictionary is written back.
    if (*name == '.') {
        Log("%s: \"%s\" line %d: unrecognized metavariable \"%s\"\n", "DictionaryParseReadLine",
            dict->fileName.c_str(), dict->lineNumber, Escaped(name).get());
        return Read::accepted;
    }
    DictionaryEntry* entry = DictionaryFind(dict, name);
    // The first definition wins. With a = "1" followed by a = "2", the value stays "1"; the second
    // line is stored with the name in repeats, so that writing can tell it from a comment and
    // decide whether to keep it.
    if (entry != nullptr && !entry->isDefault) {
        Report(dict, messages, alreadyDefined, name);
        AddLine(dict, line).repeats = name;
        return Read::softError;
    }
    if (!IsASCII(name)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.nameNotASCII)File \"%s\" line %d: Variable \"%s\" "
                       "is not valid ASCII.\n",
                       dict->fileName.c_str(), dict->lineNumber, Escaped(name).get());
        return Read::hardError;
    }

    // While no encoding is known, the bytes are stored as they are and checked later by
    // DictionaryAdoptEncoding. Once it is known, each value is checked here and converted at once,
    // so an encoding line partway down the file serves both the values above it and those below.
    const bool raw = dict->encoding == STRING_ENCODING_UNKNOWN;
    if (!raw && !Unicode_IsBufferValid(value, -1, dict->encoding)) {
        ReportBadInput(dict, messages, name, false, value, dict->encoding);
        return Read::hardError;
    }
    // A default that a read left behind gives way to the definition.
    if (entry != nullptr) {
        Dictionary_Unset(dict, name);
    }
    entry =
        DictionaryCreateEntry(dict, DictionaryText(UtilSafeStrdup0(name)), DICT_ANY,
                              {.text = raw ? UtilSafeStrdup0(value)
                                           : Unicode_AllocWithLength(value, -1, dict->encoding)});
    entry->raw = raw;
    // Line and entry are tied both ways: the line leads MarshalDictionary to the entry, and the
    // entry leads DictionaryMarshalEntry to the text it may reuse. The new line is the last in the
    // list, hence std::prev of the end. Later insertions elsewhere in the list leave this iterator
    // valid.
    AddLine(dict, line).entry = entry;
    entry->line = std::prev(dict->lines.end());
    entry->hasLine = true;
    return Read::accepted;
}

// The strings of one line as the codec returns them.
struct CodecLine {
    // The pointers start as null because the codec may have no name or value to give, as with a
    // comment. The destructor then frees whatever was set, on every way out of the reading loops.
    char* line = nullptr;
    char* name = nullptr;
    char* value = nullptr;

    CodecLine() = default;
    CodecLine(const CodecLine&) = delete;
    CodecLine& operator=(const CodecLine&) = delete;
    ~CodecLine() {
        DictionaryFreeText(line);
        DictionaryFreeText(name);
        DictionaryFreeText(value);
    }
};

// The name of the source, for messages, while it is read.
class Source {
public:
    // Sets the name and restarts the line count for one read. The destructor clears both, so that
    // a message reported after the read doesn't point to a file that is no longer being read.
    Source(Dictionary* dict, const char* name) : mDict(dict) {
        dict->fileName = name;
        dict->lineNumber = 0;
    }
    ~Source() {
        mDict->fileName.clear();
        mDict->lineNumber = 0;
    }
    Source(const Source&) = delete;
    Source& operator=(const Source&) = delete;

private:
    Dictionary* mDict;
};

// Reads the stream to its end, then settles the encoding. An encoding named in the file takes
// precedence over a byte order mark, and the mark over the default. If the dictionary already had
// an encoding, as it may when a file is appended, neither mark nor default is consulted.
bool DictionaryReadLines(Dictionary* dict, FILE* stream, const char* fileName,
                         StringEncoding defaultEncoding, MsgList** messages) {
    const Source source(dict, fileName);
    const bool hasMark = DictLL_ReadUTF8BOM(stream);
    int softErrors = 0;
    for (;;) {
        CodecLine read;
        const int status = DictLL_ReadLine(stream, &read.line, &read.name, &read.value);
        // The codec returns 1 at the end of the stream, 0 on a read error and 2 for a line. Other
        // values are treated as a programming error.
        if (status == 1) {
            break;
        }
        if (status == 0) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.read.readError)File \"%s\" line %d: %s.\n",
                           fileName, dict->lineNumber, Err_ErrString());
            return false;
        }
        if (status != 2) {
            NOT_IMPLEMENTED();
        }
        const Read result =
            DictionaryParseReadLine(dict, read.line, read.name, read.value, messages);
        if (result == Read::hardError) {
            return false;
        }
        if (result == Read::softError && ++softErrors > maxSoftErrors) {
            Log("%s: \"%s\" line %d: too many duplicate entries in dictionary, quitting.\n",
                "DictionaryReadLines", fileName, dict->lineNumber);
            return false;
        }
    }

    // What follows concerns the file as a whole. Without the reset, a failure to decode would be
    // reported with the number of the last line.
    dict->lineNumber = 0;
    if (dict->encoding == STRING_ENCODING_UNKNOWN) {
        const bool adopted =
            (hasMark && DictionaryAdoptEncoding(dict, nullptr, STRING_ENCODING_UTF8, nullptr)) ||
            DictionaryAdoptEncoding(dict, nullptr, defaultEncoding, messages);
        if (!adopted) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.badDefaultEncoding)An error occurred while "
                           "decoding file \"%s\" using the default character encoding.\n",
                           fileName);
            return false;
        }
    }
    // After soft errors the result is false even though the entries that were accepted are in the
    // dictionary and converted.
    return softErrors == 0;
}

// Does for a text in memory what DictionaryReadLines does for a stream, with no mark to look for.
// With keep, the lines are added to what is there, and a name that is already defined counts as a
// soft error. A null text succeeds, leaving the dictionary empty or, with keep, unchanged.
bool DictionaryLoadFromBuffer(Dictionary* dict, const char* text, bool keep,
                              StringEncoding defaultEncoding, MsgList** messages) {
    if (!keep) {
        Dictionary_Clear(dict);
    }
    if (text == nullptr) {
        return true;
    }
    const Source source(dict, "");
    bool good = true;
    for (size_t left = strlen(text); left > 0;) {
        CodecLine read;
        const char* next = DictLL_UnmarshalLine(text, left, &read.line, &read.name, &read.value);
        if (next == nullptr) {
            break;
        }
        // The text and the count of bytes left move together by the length of the line just taken.
        // If a text of 30 bytes starts with a line that takes up 12, the next round starts at byte
        // 12 with 18 left.
        left -= static_cast<size_t>(next - text);
        text = next;
        const Read result =
            DictionaryParseReadLine(dict, read.line, read.name, read.value, messages);
        if (result == Read::hardError) {
            return false;
        }
        // A soft error is remembered but doesn't stop the loop, so later lines still get their own
        // messages.
        good &= result == Read::accepted;
    }
    if (!good) {
        return false;
    }
    if (dict->encoding == STRING_ENCODING_UNKNOWN &&
        !DictionaryAdoptEncoding(dict, nullptr, defaultEncoding, messages)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.badDefaultEncodingNoFile)Failed to decode the "
                       "dictionary in the default character encoding.\n");
        return false;
    }
    // Marking the entry as secure moves it to the end of the file on writing and has its value
    // pass through DictionaryShown as a secure one in messages.
    if (DictionaryEntry* entry = DictionaryFind(dict, "encryption.unspecified.default")) {
        entry->secure = true;
    }
    return true;
}

using Stream = std::unique_ptr<FILE, int (*)(FILE*)>;

// The dictionary is cleared only after the file was opened and found not to be a directory. A
// wrong path therefore leaves the old contents in place, while a failure during reading doesn't. A
// null path means no file: it succeeds, with an empty dictionary if clear is set.
bool DictionaryLoad(Dictionary* dict, const char* path, bool clear, StringEncoding defaultEncoding,
                    MsgList** messages) {
    if (path == nullptr) {
        if (clear) {
            Dictionary_Clear(dict);
        }
        return true;
    }
    if (strcmp(path, "-") == 0) {
        if (clear) {
            Dictionary_Clear(dict);
        }
        // Standard input is passed on directly rather than held in a Stream, which would close it
        // for the whole process.
        return DictionaryReadLines(dict, stdin, "<stdin>", defaultEncoding, messages);
    }

    // The stream is closed on each return below. If the open failed, the pointer is null and
    // fclose isn't called. The "e" in the mode keeps the descriptor from being inherited by
    // programs the process executes.
    const Stream stream(Posix_Fopen(path, "re"), fclose);
    struct stat status;
    if (stream == nullptr) {
        // The error text is fetched before anything else is called, since logging could change
        // errno.
        const char* error = Err_ErrString();
        Log("%s: Cannot open file \"%s\": %s.\n", "DictionaryLoad", path, error);
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.load.openFailed)Cannot open file \"%s\": %s.\n",
                       path, error);
        return false;
    }
    if (fstat(fileno(stream.get()), &status) != 0) {
        const char* error = Err_ErrString();
        Log("%s: Unable to get information about file \"%s\": %s.\n", "DictionaryLoad", path,
            error);
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.load.statFailed)Unable to get information about "
                       "file \"%s\": %s.\n",
                       path, error);
        return false;
    }
    // On Linux a directory can be opened for reading and fails only at the first read, so it is
    // caught here with a message of its own. The check is made on the open descriptor and so
    // concerns the very file that will be read.
    if (S_ISDIR(status.st_mode)) {
        Log("%s: \"%s\" is a directory.\n", "DictionaryLoad", path);
        MsgList_Append(messages, "@&!*@*@(msg.dictionary.load.isDirectory)\"%s\" is a directory.\n",
                       path);
        return false;
    }
    if (clear) {
        Dictionary_Clear(dict);
    }
    return DictionaryReadLines(dict, stream.get(), path, defaultEncoding, messages);
}

// Runs a load whose messages go to the thread's pending ones.
template <typename LoadFunc>
bool LoadWithPending(bool log, const LoadFunc& load) {
    // The list belongs to this function: the messages are handed on, and then the list is freed
    // whether the call succeeded or not. Dictionary_Write uses the same path for writing. With log
    // set, the messages go to the log as well.
    MsgList* messages = nullptr;
    const bool loaded = load(&messages);
    if (log) {
        MsgList_Log(messages);
    }
    Msg_AppendMsgList(messages);
    MsgList_Free(messages);
    return loaded;
}

// A value outside the encoding is kept apart from other failures, because Dictionary_WriteToBuffer
// can answer it by moving to UTF-8 and starting again.
enum class Marshalled { done, failed, notInEncoding };

// The line of an entry, made anew only when the entry was changed.
Marshalled DictionaryMarshalEntry(Dictionary* dict, DictionaryEntry* entry, WipedBuf* output,
                                  MsgList** messages) {
    // The text lives with the line if the entry came from one and otherwise with the entry itself.
    // As a reference, it is both the place to reuse from and the place where the new text is
    // stored below. Reusing it keeps an unchanged line exactly as it was stored.
    DictionaryText& kept = entry->hasLine ? entry->line->text : entry->marshalled;
    if (!entry->modified && kept != nullptr) {
        output->Append(kept.get());
        return Marshalled::done;
    }

    // A load stops at such a name and would miss all that follows it.
    if (!IsASCII(entry->name.get())) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.nameNotASCIINoFile)Variable \"%s\" is not valid "
                       "ASCII.\n",
                       Escaped(entry->name.get()).get());
        return Marshalled::failed;
    }

    char number[dictionaryNumberSize];
    DictionaryText converted;
    const char* text;
    if (entry->type == DICT_DOUBLE) {
        // The C locale keeps the decimal point a point, whatever the user's locale writes. Nine
        // significant digits are kept, without trailing zeros: 0.5 becomes "0.5" and 10000000000
        // becomes "1e+10".
        Str_Sprintf_C_Locale(number, sizeof number, "%.9g", entry->value.real);
        text = number;
    } else {
        text = DictionaryValueText(*entry, number);
    }
    // A missing value is written as an empty one. Empty texts and numbers skip the conversion;
    // other texts go from UTF-8 to the encoding of the file.
    if (text == nullptr) {
        text = "";
    } else if (entry->isText() && *text != '\0') {
        // Text that isn't valid UTF-8 is not handed to the converter. It leaves converted null and
        // ends in the same result as a character the encoding lacks.
        if (Unicode_IsBufferValid(text, -1, STRING_ENCODING_UTF8)) {
            converted.reset(Unicode_GetAllocBytes(text, dict->encoding));
        }
        if (converted == nullptr) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.badEncodedOutput)Value \"%s\" for variable "
                           "\"%s\" is not valid in the \"%s\" encoding.\n",
                           DictionaryShown(entry->name.get(), entry->secure, text),
                           entry->name.get(), Unicode_EncodingEnumToName(dict->encoding));
            return Marshalled::notInEncoding;
        }
        text = converted.get();
    }

    WipedBuf line;
    if (!DictLL_MarshalLine(line.get(), entry->name.get(), text)) {
        return Marshalled::failed;
    }
    // The new line is kept even though modified stays set: only a successful Dictionary_WriteFile
    // clears that flag, so until then each export makes the line anew.
    kept = line.Copy();
    output->Append(kept.get());
    return Marshalled::done;
}

// Builds the whole file text: leading comments, the encoding, the stored lines in their order,
// then entries that have no place yet. The written flags carry the state between these steps, so
// that an entry comes out once. On failure the output holds only part of the text and must be
// dropped.
Marshalled MarshalDictionary(Dictionary* dict, WipedBuf* output, MsgList** messages) {
    auto line = dict->lines.begin();
    // Lines that start with '#' at the very top stay above the encoding, which keeps a "#!" line
    // first, where the system looks for it. The block ends at the first other line, a blank one or
    // an indented comment included.
    for (; line != dict->lines.end() && line->text.get()[0] == '#'; line++) {
        output->Append(line->text.get());
    }
    if (!DictLL_MarshalLine(output->get(), ".encoding",
                            Unicode_EncodingEnumToName(dict->encoding))) {
        return Marshalled::failed;
    }
    for (DictionaryEntry& entry : dict->entries) {
        // Defaults count as written from the start, which keeps them out of the file.
        entry.written = entry.isDefault;
    }

    for (; line != dict->lines.end(); line++) {
        DictionaryEntry* entry = line->entry;
        if (entry == nullptr) {
            const DictionaryEntry* first =
                line->repeats.empty() ? nullptr : DictionaryFind(dict, line->repeats.c_str());
            // Comments and blank lines go out as they are. A repeated definition goes out only
            // after the first one: were it alone or ahead, the next load would take its value
            // instead. Entries marked secure are held back in this loop, so the repeats of one of
            // them are left out.
            if (line->repeats.empty() || (first != nullptr && first->written)) {
                output->Append(line->text.get());
            }
        } else if (!entry->written && !entry->secure) {
            const Marshalled result = DictionaryMarshalEntry(dict, entry, output, messages);
            if (result != Marshalled::done) {
                return result;
            }
            entry->written = true;
        }
    }

    // What has no place in the file yet; secure entries come last.
    for (const bool secure : {false, true}) {
        // The first round writes new entries that aren't secure, the second the secure ones. If
        // the file has secure b and then c, and a was added, the order becomes c, a, b.
        for (DictionaryEntry& entry : dict->entries) {
            if (!entry.written && entry.secure == secure) {
                const Marshalled result = DictionaryMarshalEntry(dict, &entry, output, messages);
                if (result != Marshalled::done) {
                    return result;
                }
                entry.written = true;
            }
        }
    }
    return Marshalled::done;
}

// Replaces what the file holds; each step's failure has a message of its own.
bool DictionaryWriteToFD(FileIODescriptor* file, const char* text, size_t length,
                         MsgList** messages) {
    const char* path = FileIO_Filename(file);
    // errno is read while the stream is still open, as closing it on return could replace the
    // error.
    auto fail = [&](const char* idFormat) {
        MsgList_Append(messages, idFormat, path, Err_ErrString());
        return false;
    };
    const Stream stream(FileIO_DescriptorToStream(file, true), fclose);
    if (stream == nullptr) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.descToStream)An error occurred while "
            "converting the descriptor of file \"%s\" while it is open: %s.\n");
    }
    // The old text is overwritten from the start rather than cut off first, so the length must be
    // set afterwards.
    if (fseek(stream.get(), 0, SEEK_SET) != 0) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.seek)An error occurred while seeking within "
            "configuration file \"%s\":%s.\n");
    }
    if (fwrite(text, 1, length, stream.get()) != length) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.write)An error occurred while writing "
            "configuration file \"%s\": %s.\n");
    }
    // Flushed first: a full disk must not have shortened the old text already.
    if (fflush(stream.get()) != 0) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.flush)An error occurred while flushing "
            "configuration file \"%s\": %s.\n");
    }
    // Removes what is left of a longer old text. With 500 bytes before and 300 now, the last 200
    // would otherwise stay behind the new text and be read as further lines.
    if (ftruncate(fileno(stream.get()), static_cast<off_t>(length)) != 0) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.truncate)An error occurred while truncating "
            "configuration file \"%s\":%s.\n");
    }
    // fsync covers only what has reached the kernel, so it has to come after fflush. It also makes
    // the new length durable.
    if (fsync(fileno(stream.get())) != 0) {
        return fail(
            "@&!*@*@(msg.dictionary.writefile.sync)An error occurred while syncing "
            "configuration file \"%s\": %s.\n");
    }
    return true;
}

// Puts the temporary file in the place of the other, or writes the text straight into it where the
// host can't exchange files.
bool ReplaceFile(FileIODescriptor* file, FileIODescriptor* temp, const char* text, size_t length,
                 MsgList** messages) {
    // The temporary file is complete and synced before the exchange is tried. If writing it fails,
    // the real file hasn't been touched.
    if (!DictionaryWriteToFD(temp, text, length, messages)) {
        return false;
    }
    if (FileIO_AtomicUpdate(temp, file)) {
        return true;
    }
    // On such a host a failed exchange is an error. On others it leads to the direct write below,
    // which overwrites the file in place with the same text.
    if (HostType_OSIsMlb()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.writefile.atomicUpdate)An error occurred while "
                       "writing dictionary file \"%s\": %s.",
                       FileIO_Filename(file), Err_ErrString());
        return false;
    }
    return DictionaryWriteToFD(file, text, length, messages);
}

// Defaults don't count, since they aren't written to the file.
bool HasSecureEntries(const Dictionary* dict) {
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.secure && !entry.isDefault) {
            return true;
        }
    }
    return false;
}

bool WritePath(Dictionary* dict, const char* path, MsgList** messages) {
    struct stat status;
    // An existing file passes on its own permission bits. A new one gets no access for group and
    // others if a secure entry will be written to it.
    const int mode = Posix_Stat(path, &status) == 0 ? static_cast<int>(status.st_mode & 07777)
                     : HasSecureEntries(dict)       ? 0700
                                                    : 0754;
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    if (FileIO_Create(&file, path, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                      FILEIO_OPEN_CREATE, mode) != FILEIO_SUCCESS) {
        // errno is saved at once, because the calls that build the message could change it.
        const int error = errno;
        const char* text = Err_Errno2String(error);
        if (error == ENAMETOOLONG) {
            MsgList_Append(messages, "@&!*@*@(msg.dictionary.nameTooLong)%s", text);
        } else if (error == EPERM || error == EACCES || error == EROFS) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.permissions)Access to \"%s\" failed due to file "
                           "system permissions issues\n",
                           path);
        } else {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.open)Cannot open configuration file \"%s\": "
                           "%s.\n",
                           path, text);
        }
        return false;
    }
    const bool written = Dictionary_WriteFile(dict, &file, nullptr, messages);
    // The exchange may have left the descriptor invalid, so it is closed only if it still is
    // valid. A failed close makes the result false even when the write succeeded.
    if (FileIO_IsValid(&file) && FileIO_Close(&file) != FILEIO_SUCCESS) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.close)An error occurred while closing configuration "
                       "file \"%s\": %s.\n",
                       path, Err_ErrString());
        return false;
    }
    return written;
}

void InsertRawLine(Dictionary* dict, std::list<DictionaryLine>::iterator before, const char* text) {
    AddLine(dict, text);
    // AddLine can only append, so the new line is moved from the end to its place. Moving a list
    // node leaves other iterators valid, which matters because entries hold iterators to their
    // lines. If the place is the end itself, the move does nothing.
    dict->lines.splice(before, dict->lines, std::prev(dict->lines.end()));
    dict->modified = true;
}

}  // namespace

bool Dictionary_Load(Dictionary* dict, const char* path) {
    return LoadWithPending(false, [&](MsgList** messages) {
        return DictionaryLoad(dict, path, true, STRING_ENCODING_DEFAULT, messages);
    });
}

bool Dictionary_LoadEx(Dictionary* dict, const char* path, MsgList** messages) {
    return DictionaryLoad(dict, path, true, STRING_ENCODING_DEFAULT, messages);
}

bool Dictionary_LoadWithDefaultUtf8(Dictionary* dict, const char* path, MsgList** messages) {
    return DictionaryLoad(dict, path, true, STRING_ENCODING_UTF8, messages);
}

// Unlike the other loads from a path, this one keeps what is there. A name the dictionary already
// defines keeps its value, and the result is then false.
bool Dictionary_Append(Dictionary* dict, const char* path, MsgList** messages) {
    return DictionaryLoad(dict, path, false, STRING_ENCODING_DEFAULT, messages);
}

bool Dictionary_LoadFile(Dictionary* dict, FileIODescriptor* file, MsgList** messages) {
    return Dictionary_LoadFileWithEncoding(dict, file, STRING_ENCODING_DEFAULT, messages);
}

bool Dictionary_LoadFileWithEncoding(Dictionary* dict, FileIODescriptor* file,
                                     StringEncoding defaultEncoding, MsgList** messages) {
    // Here the dictionary is emptied before the first check, so it is empty even if the file can't
    // be read at all.
    Dictionary_Clear(dict);
    if (file == nullptr) {
        return true;
    }
    const char* path = FileIO_Filename(file);
    auto rewound = [&] {
        if (FileIO_Seek(file, 0, SEEK_SET) == 0) {
            return true;
        }
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.loadFile.seekFailed)Cannot seek file \"%s\": %s.\n",
                       path, Err_ErrString());
        return false;
    };
    if (!rewound()) {
        return false;
    }
    bool loaded;
    {
        // The stream gets a scope of its own so that it is closed before the second rewind:
        // closing an input stream can itself move the file position. The caller's descriptor is
        // still used after that.
        const Stream stream(FileIO_DescriptorToStream(file, true), fclose);
        if (stream == nullptr) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.loadFileStream.failed)Cannot open file stream "
                           "\"%s\": %s.\n",
                           path, Err_ErrString());
            return false;
        }
        loaded = DictionaryReadLines(dict, stream.get(), path, defaultEncoding, messages);
    }
    // The rewind comes first in the condition so that it also happens after a failed load. The
    // caller gets the file back at its start, and a failed rewind makes the result false.
    return rewound() && loaded;
}

bool Dictionary_LoadFromBufferEx(Dictionary* dict, char* text, bool keep, MsgList** messages) {
    return DictionaryLoadFromBuffer(dict, text, keep, STRING_ENCODING_DEFAULT, messages);
}

bool Dictionary_LoadFromBuffer(Dictionary* dict, char* text, bool keep) {
    return Dictionary_LoadFromBufferWithDefaultEncoding(dict, text, keep, STRING_ENCODING_DEFAULT);
}

bool Dictionary_LoadFromBufferWithDefaultEncoding(Dictionary* dict, char* text, bool keep,
                                                  StringEncoding defaultEncoding) {
    return LoadWithPending(true, [&](MsgList** messages) {
        return DictionaryLoadFromBuffer(dict, text, keep, defaultEncoding, messages);
    });
}

// On success the caller owns the text and must free it. The length includes the final NUL, so the
// text proper is one byte shorter. On failure the text is null and the length 0.
bool Dictionary_WriteToBuffer(Dictionary* dict, char** text, size_t* length) {
    *text = nullptr;
    *length = 0;
    // A dictionary that never met an encoding takes the current one of the process, as the file
    // must name one.
    if (dict->encoding == STRING_ENCODING_UNKNOWN) {
        dict->encoding = Unicode_GetCurrentEncoding();
    }
    for (;;) {
        // Each round starts with an empty buffer and message list, since a failed round leaves
        // part of a text behind.
        WipedBuf output;
        MsgList* messages = nullptr;
        const Marshalled result = MarshalDictionary(dict, &output, &messages);
        if (result == Marshalled::done) {
            VERIFY(DynBuf_Append(output.get(), "", 1));
            *length = output.get()->size;
            *text = static_cast<char*>(DynBuf_Detach(output.get()));
            return true;
        }
        // A value that doesn't fit even UTF-8 can't be helped by a change of encoding, so it ends
        // the export like any other failure. The messages then go to the pending ones of the
        // thread.
        if (result == Marshalled::failed || dict->encoding == STRING_ENCODING_UTF8) {
            Msg_AppendMsgList(messages);
            MsgList_Free(messages);
            return false;
        }
        // A value that the file's encoding can't hold: the file moves on to one that can.
        MsgList_Log(messages);
        MsgList_Free(messages);
        Log("%s: upgrading encoding from %s to %s\n", "Dictionary_WriteToBuffer",
            Unicode_EncodingEnumToName(dict->encoding), "UTF-8");
        // The change marks the text entries as modified, so that lines already made in the old
        // encoding are made again. With US-ASCII and the value "é", the first round fails and the
        // second writes the file as UTF-8, which its encoding line then names.
        Dictionary_ChangeEncoding(dict, STRING_ENCODING_UTF8);
    }
}

bool Dictionary_WriteFile(Dictionary* dict, FileIODescriptor* file, FileIODescriptor* temp,
                          MsgList** messages) {
    char* text;
    size_t size;
    if (!Dictionary_WriteToBuffer(dict, &text, &size)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.writefile.export)An error occurred while exporting "
                       "a dictionary to a buffer.\n");
        return false;
    }
    // Takes over the text from the export, so that it is released on each return below.
    const DictionaryText owned(text);

    bool written;
    if (temp != nullptr && FileIO_IsValid(temp)) {
        // Name and flags are noted first because the exchange may close the descriptor. The file
        // is then opened again under them, since the caller passed temp in open and expects to go
        // on using it.
        const Owned<char> path(UtilSafeStrdup0(FileIO_Filename(temp)));
        const uint32_t access = FileIO_GetFlags(temp);
        // The size counts the final NUL, which doesn't belong in the file.
        written = ReplaceFile(file, temp, text, size - 1, messages);
        if (!FileIO_IsValid(temp)) {
            FileIO_Open(temp, path.get(), access, FILEIO_OPEN);
        }
    } else {
        FileIODescriptor own;
        FileIO_Invalidate(&own);
        const FileIOResult result = FileIO_AtomicTempFile(file, &own);
        if (result != FILEIO_SUCCESS) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.writefile.tmpfile.error)An error occurred while "
                           "creating a temporary dictionary file: %s.\n",
                           FileIO_MsgError(result));
            return false;
        }
        written = ReplaceFile(file, &own, text, size - 1, messages);
        // The temporary file is still there if it couldn't be written or the text went straight
        // into the target, and is removed then.
        if (FileIO_IsValid(&own)) {
            FileIO_CloseAndUnlink(&own);
        }
    }
    // Only a completed write clears the marks. After a failure the changes still count as unsaved,
    // and the next attempt makes their lines again.
    if (written) {
        dict->modified = false;
        for (DictionaryEntry& entry : dict->entries) {
            entry.modified = false;
        }
    }
    return written;
}

bool Dictionary_Write(Dictionary* dict, const char* path) {
    return LoadWithPending(false,
                           [&](MsgList** messages) { return WritePath(dict, path, messages); });
}

bool Dictionary_WriteSync(Dictionary* dict, const char* path) {
    // Nothing has to be added for the sync, as DictionaryWriteToFD calls fsync on whatever it
    // writes.
    return Dictionary_Write(dict, path);
}

bool Dictionary_ChangeEncoding(Dictionary* dict, StringEncoding encoding) {
    encoding = Unicode_ResolveEncoding(encoding);
    if (!IsUsableEncoding(encoding)) {
        return false;
    }
    // Every text is tested before anything is changed, so a refusal leaves the dictionary as it
    // was.
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.isText() && !Unicode_CanGetBytesWithEncoding(entry.value.text, encoding)) {
            return false;
        }
    }
    if (dict->encoding != encoding) {
        for (DictionaryEntry& entry : dict->entries) {
            // The values stay UTF-8 in memory; only their stored lines are in the old encoding and
            // must be made anew. Numbers don't depend on the encoding and keep their lines.
            entry.modified |= entry.isText() && entry.value.text != nullptr;
        }
        dict->encoding = encoding;
        // Set even when there are no text entries, as the encoding line of the file changes too.
        dict->modified = true;
    }
    return true;
}

// Puts a "#!" line at the top, unless the first line is one already. That line is then left alone,
// even if it names another path, and the result is false.
bool Dictionary_SetExecPath(Dictionary* dict, const char* path) {
    if (!dict->lines.empty() && strncmp(dict->lines.front().text.get(), "#!", 2) == 0) {
        return false;
    }
    const Owned<char> line(Str_SafeAsprintf(nullptr, "#!%s", path));
    InsertRawLine(dict, dict->lines.begin(), line.get());
    return true;
}

void Dictionary_SetFileHeader(const char* const* header, Dictionary* dict) {
    auto line = dict->lines.begin();
    const char* const* wanted = header;
    for (; *wanted != nullptr && line != dict->lines.end(); wanted++, line++) {
        WipedBuf marshalled;
        // The stored lines are in the codec's form, so a header line must be brought into that
        // form before the two can be compared.
        VERIFY(DictLL_MarshalLine(marshalled.get(), nullptr, *wanted));
        if (strcmp(marshalled.Copy().get(), line->text.get()) != 0) {
            break;
        }
    }
    // The whole header is already at the top, so calling this again with the same header adds
    // nothing and doesn't mark the dictionary as modified. An empty header ends here too.
    if (*wanted == nullptr) {
        return;
    }
    // Each line goes in before the same old first line, which keeps the order of the header. If
    // there were no lines, this is the end of the list, and the header lines follow one another
    // there. Existing lines stay below the new header.
    const auto first = dict->lines.begin();
    for (; *header != nullptr; header++) {
        InsertRawLine(dict, first, *header);
    }
}

bool Dictionary_MakeExecutable(const char* path) {
    struct stat status;
    if (Posix_Stat(path, &status) != 0) {
        Log("%s: cannot stat configuration file %s: %s\n", "Dictionary_MakeExecutable", path,
            Err_ErrString());
        return false;
    }
    const mode_t mode = status.st_mode & 07777;
    // Whoever may read the file may then also execute it: shifting by two moves each read bit onto
    // its execute bit. 0644 becomes 0755 and 0600 becomes 0700. Bits that are already set stay.
    if (Posix_Chmod(path, mode | ((mode >> 2) & 0111)) != 0) {
        Log("%s: cannot change mode of file %s: %s\n", "Dictionary_MakeExecutable", path,
            Err_ErrString());
        return false;
    }
    return true;
}

void DictionarySaveFileCopy(FileIODescriptor* file) {
    static std::atomic<int> copies;
    const char* caller = "DictionarySaveFileCopy";
    const char* path = FileIO_Filename(file);
    // The counter is shared by the whole process and atomic, so calls from several threads get
    // different names. For "a.cfg" the first call makes "a.cfg-copy-0" and the next
    // "a.cfg-copy-1", if no other file was copied in between.
    const Owned<char> copy(Str_SafeAsprintf(nullptr, "%s-%s-%d", path, "copy", copies++));
    const int64_t position = FileIO_Seek(file, 0, SEEK_CUR);
    // Without a known position the file isn't moved at all, because the position couldn't be
    // restored for the caller.
    if (position == -1) {
        Warning("%s: Unable to record the current position of file %s\n", caller, path);
        return;
    }
    if (FileIO_Seek(file, 0, SEEK_SET) == -1) {
        Warning("%s: Unable to get to the begining position of file %s\n", caller, path);
    } else if (!File_CopyFromFd(copy.get(), false, file)) {
        Warning("%s: Unable to save a copy of %s\n", caller, path);
    }
    // The position is put back even if the copy failed. Failures give only warnings, so the caller
    // goes on without learning of them.
    if (FileIO_Seek(file, position, SEEK_SET) == -1) {
        Warning("%s: Unable to restore to original position for file %s\n", caller, path);
    }
}
