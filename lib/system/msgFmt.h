// Messages kept as a format and its arguments, so that they can be rendered later and in another
// language, whose format may take the arguments in another order.
//
// The calls hold no state and may be used from any thread.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

extern "C" {

constexpr int MSGFMT_ERROR_NOMEM = -1;
constexpr int MSGFMT_ERROR_FORMAT = -2;

enum MsgFmt_ArgType : int32_t {
    MSGFMT_ARG_INVALID = 0,
    MSGFMT_ARG_INT32 = 1,
    MSGFMT_ARG_INT64 = 2,
    MSGFMT_ARG_PTR32 = 3,
    MSGFMT_ARG_PTR64 = 4,
    MSGFMT_ARG_FLOAT64 = 5,
    MSGFMT_ARG_STRING8 = 6,
    MSGFMT_ARG_STRING16 = 7,
    MSGFMT_ARG_STRING32 = 8,
    MSGFMT_ARG_ERRNO = 9,  // an error number with its text
};

// Arrays of these are moved between processes as they stand.
struct MsgFmt_Arg {
    MsgFmt_ArgType type;
    int32_t reserved;
    union {
        int32_t signed32;
        int64_t signed64;
        uint32_t offset;  // of a string, from the start of the array, in the relocatable form
        void* pointer;
        double float64;
        char* string8;  // also the text of an error number
        char16_t* string16;
        wchar_t* string32;
    } value;
    int32_t errorKind;  // 1 errno, 2 Windows error code
    int32_t errorCode;
    char* localText;  // shown instead of the string while a message is rendered
};
static_assert(sizeof(MsgFmt_Arg) == 32 && offsetof(MsgFmt_Arg, value) == 8 &&
              offsetof(MsgFmt_Arg, errorKind) == 16 && offsetof(MsgFmt_Arg, localText) == 24);

// A negative result stops the parse and becomes its result.
typedef int (*MsgFmt_LiteralFunc)(void* clientData, const char* text, int length);
typedef int (*MsgFmt_SpecFunc)(void* clientData, const char* position, int positionLength,
                               const char* spec, int specLength);

// Split a format into literal pieces and conversions; the second form reads Windows-style formats
// ("%1!d!") and needs a literal function. 0, MSGFMT_ERROR_FORMAT or a callback's negative result.
int MsgFmt_Parse(MsgFmt_LiteralFunc literal, MsgFmt_SpecFunc spec, void* clientData,
                 const char* format);
int MsgFmt_ParseWin32(MsgFmt_LiteralFunc literal, MsgFmt_SpecFunc spec, void* clientData,
                      const char* format);

constexpr int MSGFMT_FLAG_ALT = 0x1;
constexpr int MSGFMT_FLAG_ZERO = 0x2;
constexpr int MSGFMT_FLAG_MINUS = 0x4;
constexpr int MSGFMT_FLAG_SPACE = 0x8;
constexpr int MSGFMT_FLAG_PLUS = 0x10;
constexpr int MSGFMT_FLAG_QUOTE = 0x20;

// One conversion taken apart. Width and precision are -1 when absent. The length modifier comes as
// one letter: 0 none, 'h', 'H' for hh, 'l', 'L' for everything of 64 bits, 'j', 'z', 't'.
int MsgFmt_ParseSpec(const char* position, int positionLength, const char* spec, int specLength,
                     int* positionOut, int* flags, int* width, int* precision, char* lengthModifier,
                     char* conversion);

// Collects the arguments that a format takes. On success *args is a new array (MsgFmt_FreeArgs),
// else *error a new text. With a buffer, array, strings and error text all lie in it and nothing is
// freed; *bufferSize is its size, and on success the bytes used. Each out-pointer may be NULL.
bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmt_Arg** args, int* count,
                    char** error);
bool MsgFmt_GetArgsWithBuf(const char* format, va_list arguments, MsgFmt_Arg** args, int* count,
                           char** error, void* buffer, size_t* bufferSize);
void MsgFmt_FreeArgs(MsgFmt_Arg* args, int count);
// NULL when memory runs out or there are no arguments.
MsgFmt_Arg* MsgFmt_CopyArgs(const MsgFmt_Arg* args, int count);

// The relocatable form: strings are named by their offset in the buffer that begins with the array.
// What comes back from elsewhere is checked: a string that doesn't lie between the array and
// `bufferEnd` becomes NULL, and the result -1.
void MsgFmt_SwizzleArgs(MsgFmt_Arg* args, int count);
int MsgFmt_UnswizzleArgs(MsgFmt_Arg* args, int count, const void* bufferEnd);
int MsgFmt_GetSwizzledString(const MsgFmt_Arg* args, int count, int index, const void* bufferEnd,
                             const char** string);

// The text of a format filled in from an array. A format that asks for other arguments than the
// array holds gives -1 or NULL. The first form stores what fits and returns the full length; the
// text of the second belongs to the caller.
int MsgFmt_Snprintf(char* buffer, size_t size, const char* format, const MsgFmt_Arg* args,
                    int count);
char* MsgFmt_Asprintf(size_t* length, const char* format, const MsgFmt_Arg* args, int count);
}
