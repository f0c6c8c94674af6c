// Configuration dictionaries: typed values by name, and the lines of the file that they came from,
// so that a rewrite keeps comments, order and every unchanged line.
//
// A dictionary has no lock; its owner serialises all calls on it. It owns all that it returns
// unless said otherwise, and wipes every text before freeing it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/stringEncoding.h"
#include "platform/log.h"
#include "system/msgList.h"

struct FileIODescriptor;
struct Dictionary;
struct DictionaryEntry;

extern "C" {

// The low 12 bits are the type. Values read from a file stay DICT_ANY until their first typed read.
typedef uint32_t DictValueType;
constexpr DictValueType DICT_ANY = 0;       // char*
constexpr DictValueType DICT_STRING = 1;    // char*, may be NULL
constexpr DictValueType DICT_BOOL = 2;      // bool
constexpr DictValueType DICT_LONG = 3;      // int32_t
constexpr DictValueType DICT_DOUBLE = 4;    // double
constexpr DictValueType DICT_TRISTATE = 5;  // int32_t: 0, 1 or -1
constexpr DictValueType DICT_INT64 = 6;     // int64_t
constexpr DictValueType DICT_PLAIN = 0x1000;
constexpr DictValueType DICT_SECURE = 0x2000;  // written last, never logged

// Names ignore case unless asked otherwise. 0 buckets mean 512; others must be a power of two.
Dictionary* Dictionary_Create(void);
Dictionary* Dictionary_CreateEx(uint32_t buckets, bool caseSensitive);
void Dictionary_Free(Dictionary* dict);
void Dictionary_Clear(Dictionary* dict);
void Dictionary_ClearPreserveKeys(Dictionary* dict);

// A pointer to the value, good until the entry changes. `defaultValue` points to a value of the
// type asked for. A default that isn't empty is remembered and answers later reads too. Text that
// doesn't fit the type gives the default and a message.
const void* Dictionary_Get(Dictionary* dict, const void* defaultValue, DictValueType type,
                           const char* name);
const void* Dictionary_GetEx(Dictionary* dict, const void* defaultValue, DictValueType type,
                             const char* name, MsgList** messages);
void Dictionary_Set(Dictionary* dict, const void* value, DictValueType type, const char* name);
void Dictionary_SetEx(Dictionary* dict, const void* value, DictValueType type, const char* name,
                      MsgList** messages);
bool Dictionary_Unset(Dictionary* dict, const char* name);
bool Dictionary_UnsetWithPrefix(Dictionary* dict, const char* prefix);

// Remembered defaults count for the first two, not for the others.
bool Dictionary_IsDefined(Dictionary* dict, const char* name);
bool Dictionary_IsDefinedWithPrefix(Dictionary* dict, const char* prefix);
bool Dictionary_NotSet(Dictionary* dict, const char* name);
uint32_t Dictionary_NumberOfEntries(Dictionary* dict);

// The value as text, or NULL without an entry.
const char* Dictionary_GetAsString(Dictionary* dict, const char* name);
const char* Dictionary_GetAsStringPlain(Dictionary* dict, const char* name);
const char* Dictionary_GetAsStringSecure(Dictionary* dict, const char* name);

// "name=value". The first keeps a value that is already defined and says so, the second replaces
// it.
DictionaryEntry* Dictionary_SetFromString(Dictionary* dict, const char* text, MsgList** messages);
DictionaryEntry* Dictionary_RestoreFromString(Dictionary* dict, const char* text,
                                              MsgList** messages);

// One of the choices (ended by NULL) or the default.
const char* Dictionary_GetStringEnum(Dictionary* dict, const char* defaultValue,
                                     const char* const* choices, const char* name,
                                     MsgList** messages);

// The value is valid during the call only; the result is ignored.
typedef int (*DictionaryIterateFunc)(const char* name, const char* value, uint32_t secure,
                                     uint32_t index, void* clientData);
uint32_t Dictionary_Iterate(Dictionary* dict, DictionaryIterateFunc callback, void* clientData,
                            bool includeDefaults);
void Dictionary_LogNotDefault(Dictionary* dict);

bool Dictionary_NeedSave(Dictionary* dict);
void Dictionary_MarkModified(Dictionary* dict);
void Dictionary_MarkEntryModified(Dictionary* dict, const char* name);
bool Dictionary_IsEncrypted(Dictionary* dict);

StringEncoding Dictionary_GetEncoding(Dictionary* dict);
void Dictionary_SetEncoding(Dictionary* dict, StringEncoding encoding);
// FALSE, and nothing changed, when a value can't be written in that encoding.
bool Dictionary_ChangeEncoding(Dictionary* dict, StringEncoding encoding);

bool Dictionary_StringToBool(const char* text, bool* error);
int32_t Dictionary_StringToTriState(const char* text, bool* error);
// A new path beside `baseFile` from the value of "name.suffix", or NULL.
char* Dictionary_DeriveFileName(Dictionary* dict, const char* baseFile, const char* name,
                                const char* suffix);

// Reading. FALSE when a line or the file was bad; what was read before that stays. A NULL source is
// TRUE and loads nothing; the path "-" is standard input. The forms without a message list add to
// the thread's pending messages.
bool Dictionary_Load(Dictionary* dict, const char* path);
bool Dictionary_LoadEx(Dictionary* dict, const char* path, MsgList** messages);
bool Dictionary_LoadWithDefaultUtf8(Dictionary* dict, const char* path, MsgList** messages);
bool Dictionary_Append(Dictionary* dict, const char* path, MsgList** messages);
bool Dictionary_LoadFile(Dictionary* dict, FileIODescriptor* file, MsgList** messages);
bool Dictionary_LoadFileWithEncoding(Dictionary* dict, FileIODescriptor* file,
                                     StringEncoding defaultEncoding, MsgList** messages);
// `keep` adds to what is there.
bool Dictionary_LoadFromBuffer(Dictionary* dict, char* text, bool keep);
bool Dictionary_LoadFromBufferEx(Dictionary* dict, char* text, bool keep, MsgList** messages);
bool Dictionary_LoadFromBufferWithDefaultEncoding(Dictionary* dict, char* text, bool keep,
                                                  StringEncoding defaultEncoding);

// Writing. The text belongs to the caller; `length` counts its NUL.
bool Dictionary_WriteToBuffer(Dictionary* dict, char** text, size_t* length);
// Replaces the open file atomically; `temp` is a temporary file of the caller's, or NULL.
bool Dictionary_WriteFile(Dictionary* dict, FileIODescriptor* file, FileIODescriptor* temp,
                          MsgList** messages);
bool Dictionary_Write(Dictionary* dict, const char* path);
bool Dictionary_WriteSync(Dictionary* dict, const char* path);

// Lines before all others: a "#!" line, or the given header unless it is there already.
bool Dictionary_SetExecPath(Dictionary* dict, const char* path);
void Dictionary_SetFileHeader(const char* const* header, Dictionary* dict);
bool Dictionary_MakeExecutable(const char* path);
void DictionarySaveFileCopy(FileIODescriptor* file);

// The same with a formatted name of at most 1023 bytes. Strings returned are the caller's.
#define DICT_ACCESSORS(Name, Value, Result)                                                      \
    void Dict_Set##Name(Dictionary* dict, Value value, const char* format, ...)                  \
        QUELLIXER_PRINTF(3, 4);                                                                  \
    void Dict_Set##Name##Plain(Dictionary* dict, Value value, const char* format, ...)           \
        QUELLIXER_PRINTF(3, 4);                                                                  \
    void Dict_Set##Name##Secure(Dictionary* dict, Value value, const char* format, ...)          \
        QUELLIXER_PRINTF(3, 4);                                                                  \
    Result Dict_Get##Name(Dictionary* dict, Value defaultValue, const char* format, ...)         \
        QUELLIXER_PRINTF(3, 4);                                                                  \
    Result Dict_Get##Name##Plain(Dictionary* dict, Value defaultValue, const char* format, ...)  \
        QUELLIXER_PRINTF(3, 4);                                                                  \
    Result Dict_Get##Name##Secure(Dictionary* dict, Value defaultValue, const char* format, ...) \
        QUELLIXER_PRINTF(3, 4)

DICT_ACCESSORS(String, const char*, char*);
DICT_ACCESSORS(Bool, bool, bool);
DICT_ACCESSORS(Long, int32_t, int32_t);
DICT_ACCESSORS(Double, double, double);
DICT_ACCESSORS(Int64, int64_t, int64_t);
#undef DICT_ACCESSORS

void Dict_SetAny(Dictionary* dict, const char* value, const char* format, ...)
    QUELLIXER_PRINTF(3, 4);
void Dict_SetAnyPlain(Dictionary* dict, const char* value, const char* format, ...)
    QUELLIXER_PRINTF(3, 4);
void Dict_SetAnySecure(Dictionary* dict, const char* value, const char* format, ...)
    QUELLIXER_PRINTF(3, 4);
char* Dict_GetStringEnum(Dictionary* dict, const char* defaultValue, const char* const* choices,
                         const char* format, ...) QUELLIXER_PRINTF(4, 5);
void Dict_Unset(Dictionary* dict, const char* format, ...) QUELLIXER_PRINTF(2, 3);
}
