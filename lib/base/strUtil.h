// Small operations on texts: tokens, numbers, sizes with units, lists of items, building.
//
// New strings belong to the caller, who frees them with free(). Running out of memory is fatal
// except where a function says that it reports it.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "platform/log.h"

struct DynBuf;

extern "C" {

// The next run of characters that aren't delimiters, from `*index` on, as a new string; the index
// is left behind it. NULL when there is none.
char* StrUtil_GetNextToken(uint32_t* index, const char* text, const char* delimiters);

// The next token as a number, by the rules of the functions below. FALSE when there is no token or
// it isn't one.
bool StrUtil_GetNextIntToken(int32_t* value, uint32_t* index, const char* text,
                             const char* delimiters);
bool StrUtil_GetNextUintToken(uint32_t* value, uint32_t* index, const char* text,
                              const char* delimiters);
bool StrUtil_GetNextInt64Token(int64_t* value, uint32_t* index, const char* text,
                               const char* delimiters);

// Reads the decimal number at the position and moves the position behind it. FALSE, with nothing
// changed, when there is none or it needs more than 32 bits.
bool StrUtil_DecimalStrToUint(uint32_t* value, const char** position);

// The whole text as one number: decimal, hexadecimal after "0x", octal after "0". FALSE when the
// text is anything else or the number is out of range; `*value` may have changed by then. The
// 32-bit forms take whatever fits in 32 bits with or without a sign: "0xFFFFFFFF" is -1 to the
// first, "-1" is 0xFFFFFFFF to the second.
bool StrUtil_StrToInt(int32_t* value, const char* text);
bool StrUtil_StrToUint(uint32_t* value, const char* text);
bool StrUtil_StrToInt64(int64_t* value, const char* text);
bool StrUtil_StrToUint64(uint64_t* value, const char* text);
bool StrUtil_StrToSizet(size_t* value, const char* text);
// A decimal point is read as such under every locale; the locale's own is understood too.
bool StrUtil_StrToDouble(double* value, const char* text);

// A size such as "1.5 GB" in bytes, or in sectors of 512 bytes, rounded to the nearest. Units are
// B, S (sectors), and K, M, G, T with or without a B, in either case; without one the number counts
// in `defaultUnit` bytes. FALSE, with nothing changed, for any other text.
bool StrUtil_CapacityToBytes(uint64_t* bytes, const char* text, uint64_t defaultUnit);
bool StrUtil_CapacityToSectorType(uint64_t* sectors, const char* text, uint64_t defaultUnit);

// A new string such as "1.5 GB", the same under every locale.
char* StrUtil_FormatSizeInBytesUnlocalized(uint64_t bytes);

bool StrUtil_StartsWith(const char* text, const char* prefix);
bool StrUtil_CaselessStartsWith(const char* text, const char* prefix);
bool StrUtil_EndsWith(const char* text, const char* suffix);
bool StrUtil_CaselessEndsWith(const char* text, const char* suffix);
// As strstr() but ignoring case. A NULL or empty needle is found at once; a NULL text gives NULL.
char* StrUtil_CaselessStrstr(const char* text, const char* needle);
bool StrUtil_IsASCII(const char* text);
// The length of the longest line, its line feed included.
size_t StrUtil_GetLongestLineLength(const char* buffer, size_t length);

// Append formatted text, without a NUL. FALSE when memory runs out or the text can't be formatted;
// the buffer is then unchanged. The Safe form ends the process instead.
bool StrUtil_VDynBufPrintf(DynBuf* buffer, const char* format, va_list arguments)
    QUELLIXER_PRINTF(2, 0);
bool StrUtil_DynBufPrintf(DynBuf* buffer, const char* format, ...) QUELLIXER_PRINTF(2, 3);
void StrUtil_SafeDynBufPrintf(DynBuf* buffer, const char* format, ...) QUELLIXER_PRINTF(2, 3);

// Append to the string in `*text`, a block of the heap or NULL, which may move.
void StrUtil_SafeStrcat(char** text, const char* more);
void StrUtil_SafeStrcatF(char** text, const char* format, ...) QUELLIXER_PRINTF(2, 3);
void StrUtil_SafeStrcatFV(char** text, const char* format, va_list arguments)
    QUELLIXER_PRINTF(2, 0);

// New strings: without white space at either end, and with each `from`, which isn't empty,
// replaced.
char* StrUtil_TrimWhitespace(const char* text);
char* StrUtil_ReplaceAll(const char* text, const char* from, const char* to);

// Lists of items with one delimiter character between them. These two cut an item off the list in
// place and return it: the first one, or the last one. `*list` becomes what remains, or NULL after
// the only item; a NULL list gives NULL.
char* StrUtil_GetNextItem(char** list, char delimiter);
char* StrUtil_GetLastItem(char** list, char delimiter);

// A NULL list has no items.
bool StrUtil_HasListItem(const char* list, char delimiter, const char* item);
bool StrUtil_HasListItemCase(const char* list, char delimiter, const char* item);
// A new list. A NULL list gives one with this item alone.
char* StrUtil_AppendListItem(const char* list, char delimiter, const char* item);
// Removes the first such item in place; the Case form ignores case.
void StrUtil_RemoveListItem(char* list, char delimiter, const char* item);
void StrUtil_RemoveListItemCase(char* list, char delimiter, const char* item);
}
