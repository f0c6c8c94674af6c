// Conversion between character sets, and what is needed to read UTF-8.
//
// ICU converts every character set that it knows once CodeSet_Init has found it in working order.
// Until then, without it, and after CodeSet_DontUseIcu, the library's own conversions
// (codeSetOld.h) serve, which know UTF-8, UTF-16, US-ASCII and ISO-8859-1.
//
// Conversions give FALSE, and no output, for text that can't be converted. Each returns a new
// buffer, freed by the caller, with its length in bytes, which doesn't count the terminator: four
// zero bytes. Forms that end in Db append to a DynBuf instead, without a terminator, and leave it
// as it was when they fail. A NULL buffer counts as empty. Any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>

struct DynBuf;

extern "C" {

// What a conversion does at a character that can't be converted.
constexpr uint32_t CODESET_STOP = 0;  // fail
constexpr uint32_t CODESET_SUBSTITUTE = 1;
constexpr uint32_t CODESET_SKIP = 2;

// Takes ICU's data from its file in the directory when there is one (NULL: the default directory),
// else from ICU itself. Always TRUE. Unicode_Init calls this once.
bool CodeSet_Init(const char* dataDirectory);
// For the rest of the process, whether called before CodeSet_Init or after it.
void CodeSet_DontUseIcu();

// The character set that the process speaks with the system: always "UTF-8".
const char* CodeSet_GetCurrentCodeSet();
// Always NULL: this platform has no second names for files.
char* CodeSet_GetAltPathName(const void* path);

bool CodeSet_GenericToGenericDb(const char* codeIn, const char* buffer, size_t size,
                                const char* codeOut, uint32_t mode, DynBuf* out);
bool CodeSet_GenericToGeneric(const char* codeIn, const char* buffer, size_t size,
                              const char* codeOut, uint32_t mode, char** out, size_t* outSize);

// Between UTF-8 and the current character set, which are the same: plain copies that check nothing
// and end with a single zero byte.
bool CodeSet_Utf8ToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_CurrentToUtf8(const char* buffer, size_t size, char** out, size_t* outSize);

bool CodeSet_Utf16leToUtf8Db(const char* buffer, size_t size, DynBuf* out);
bool CodeSet_Utf16leToUtf8(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_Utf8ToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_CurrentToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_Utf16leToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_Utf16beToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);

// Not available: each call ends the process.
bool CodeSet_Utf8FormDToUtf8FormC(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSet_Utf8FormCToUtf8FormD(const char* buffer, size_t size, char** out, size_t* outSize);

bool CodeSet_IsEncodingSupported(const char* name);
// Whether the buffer is valid text in the encoding, which must be a supported one.
bool CodeSet_Validate(const char* buffer, size_t size, const char* code);

// The length of the character at the position, 1 to 4 bytes, or 0 when there is none. The character
// goes to `codePoint` unless that is NULL. More lenient than the checks below: surrogates and
// values up to 0x13FFFF pass.
int CodeSet_GetUtf8(const char* position, const char* end, uint32_t* codePoint);
// These judge characters as CodeSet_GetUtf8 does, and give -1 for anything else; the second one
// also for a count that is negative or beyond the end.
int64_t CodeSet_LengthInCodePoints(const char* text);
int64_t CodeSet_CodePointOffsetToByteOffset(const char* text, int64_t codePoints);
// To and from a new array or text that ends with a 0. FALSE and NULL for a character that
// CodeSet_GetUtf8 refuses, or one above 0x10FFFF; TRUE and NULL for NULL.
bool CodeSet_UTF8ToUTF32(const char* text, uint32_t** out);
bool CodeSet_UTF32ToUTF8(const uint32_t* codePoints, char** out);

// Whether the text is well-formed UTF-8. NUL bytes are characters like others to the second one;
// the third refuses them.
bool CodeSet_IsStringValidUTF8(const char* text);
bool CodeSet_IsValidUTF8(const char* buffer, size_t size);
bool CodeSet_IsValidUTF8String(const char* buffer, size_t size);

// A new text with the escapes of JSON strings, without quotes around it, and the way back. NULL for
// NULL, invalid UTF-8 and bad escapes; an escaped NUL is one.
char* CodeSet_JsonEscape(const char* text);
char* CodeSet_JsonUnescape(const char* text);
}
