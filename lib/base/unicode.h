// Text as Unicode. The library's strings are NUL-terminated UTF-8.
//
// New strings and buffers belong to the caller, who frees them with free(). Starts and lengths of
// ranges count code points; a negative length means up to the end of the string. Running out of
// memory ends the process unless a function says otherwise. Any thread may call.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>

#include "base/stringEncoding.h"
#include "platform/log.h"

extern "C" {

// Sets up the layer, once however often it is called; calls that race return when it is ready. The
// directory may hold ICU's data file; NULL and the first two forms mean the default one.
void Unicode_Init();
void Unicode_InitW();
void Unicode_InitEx(const void* unused1, const void* unused2, const void* unused3,
                    const char* dataDirectory);
// Gives back memory at the end of the process. No other thread may be looking up encodings.
void Unicode_Shutdown();

// STRING_ENCODING_UNKNOWN for an encoding that isn't known or not supported. Case and punctuation
// count only to tell apart names that are the same without them.
StringEncoding Unicode_EncodingNameToEnum(const char* name);
// The preferred name, a constant. The encoding must be a valid one or the default.
const char* Unicode_EncodingEnumToName(StringEncoding encoding);
StringEncoding Unicode_GetCurrentEncoding();
// The current encoding in place of STRING_ENCODING_DEFAULT.
StringEncoding Unicode_ResolveEncoding(StringEncoding encoding);
bool Unicode_IsEncodingValid(StringEncoding encoding);

// A new string from text in any encoding. A length of -1 means up to the terminator; NULL gives
// NULL. What isn't valid in the encoding becomes U+FFFD. Where the text can't be converted at all
// the process ends: check outside data with Unicode_IsBufferValid first.
char* Unicode_AllocWithLength(const void* buffer, ssize_t length, StringEncoding encoding);
// The same for each text of a list. A negative count means that NULL ends the list, also the new
// one.
char** Unicode_AllocList(const char* const* array, ssize_t count, StringEncoding encoding);
char* Unicode_Duplicate(const char* string);
// The string made from an ASCII literal, which must live as long as the process. It belongs to the
// library, and each call with the same literal returns the same one. With `unescape`, "\u00e9" and
// "\U0001f600" stand for characters and a backslash makes any other character literal.
const char* Unicode_GetStatic(const char* literal, bool unescape);

// A new buffer with the text in the encoding and a terminator; NULL for NULL and for a string that
// the encoding can't represent. A length counts bytes, -1 for the whole string.
char* Unicode_GetAllocBytes(const char* string, StringEncoding encoding);
char* Unicode_GetAllocBytesWithLength(const char* string, StringEncoding encoding, ssize_t length);
// The same for a list, counted as in Unicode_AllocList. NULL when any string can't be represented.
char** Unicode_GetAllocList(const char* const* array, ssize_t count, StringEncoding encoding);
// TRUE for NULL.
bool Unicode_CanGetBytesWithEncoding(const char* string, StringEncoding encoding);
// Writes the text and a terminator into the caller's buffer. FALSE when the encoding can't
// represent it or not all of it fits; UTF-8 and UTF-16 are then cut between characters. `length`
// may be NULL, and doesn't count the terminator. The size must have room for the terminator.
bool Unicode_CopyBytes(void* destination, const char* string, size_t size, size_t* length,
                       StringEncoding encoding);

// A length of -1 means up to the terminator. NULL is valid.
bool Unicode_IsBufferValid(const void* buffer, ssize_t length, StringEncoding encoding);
bool Unicode_IsStringValidUTF8(const char* string);

// The bytes before the encoding's terminator.
size_t Unicode_LengthInBytes(const void* buffer, StringEncoding encoding);
size_t Unicode_LengthInCodeUnits(const char* string);
// -1 for invalid UTF-8.
ssize_t Unicode_LengthInCodePoints(const char* string);
// A generous estimate of the buffer that the string needs in the encoding.
size_t Unicode_BytesRequired(const char* string, StringEncoding encoding);
size_t Unicode_UTF16Strlen(const uint16_t* units);
uint16_t* Unicode_UTF16Strdup(const uint16_t* units);

// Ranges are cut to the string that they lie in. Strings that aren't valid UTF-8 end the process.
char* Unicode_Substr(const char* string, ssize_t start, ssize_t length);
// The index in `string` of the first or last place where the range to find stands whole within the
// searched range, or -1.
ssize_t Unicode_FindSubstrInRange(const char* string, ssize_t start, ssize_t length,
                                  const char* find, ssize_t findStart, ssize_t findLength);
ssize_t Unicode_FindLastSubstrInRange(const char* string, ssize_t start, ssize_t length,
                                      const char* find, ssize_t findStart, ssize_t findLength);
// A new string with a range of the source in place of a range of the destination. Start -1 with
// length 0 appends.
char* Unicode_ReplaceRange(const char* destination, ssize_t start, ssize_t length,
                           const char* source, ssize_t sourceStart, ssize_t sourceLength);
// -1, 0 or 1, by code points.
int Unicode_CompareRange(const char* string1, ssize_t start1, ssize_t length1, const char* string2,
                         ssize_t start2, ssize_t length2, bool ignoreCase);

// NULL when memory runs out or the text can't be formatted.
char* Unicode_Format(const char* format, ...) QUELLIXER_PRINTF(1, 2);
// All strings up to a NULL in one; NULL when the first is.
char* Unicode_Join(const char* first, ...) __attribute__((sentinel));

// Characters with one counterpart in another case become that of the simple folding; texts that
// differ only in case become equal.
char* Unicode_FoldCase(const char* string);
uint16_t UnicodeSimpleCaseFold(uint16_t unit);

// Without white space at both ends, at the start, or at the end.
char* Unicode_Trim(const char* string);
char* Unicode_TrimLeft(const char* string);
char* Unicode_TrimRight(const char* string);

// A printable form of any bytes, for logs: those that aren't printable ASCII, and backslashes, as
// "\x0A". A length of -1 means up to the encoding's terminator. NULL when memory runs out.
char* Unicode_EscapeBuffer(const void* buffer, ssize_t length, StringEncoding encoding);
}
