/*
 * Holds settings by name: a list owns the entries and a hash index finds an entry by its name.
 * Text given as "name=value" goes in untyped, and Dictionary_GetEx converts it in place at its
 * first typed read, after which the entry keeps that type. A read of a missing name may store the
 * caller's default as an entry marked `isDefault`, which a later write turns into a real setting.
 * Changes to existing entries go through DictionaryModifyEntry, which decides whether they count
 * as modified. The printf-style calls at the end format a name and forward to the plain functions.
 */
#include "system/dictionary.h"

#include <errno.h>
#include <limits.h>
#include <locale.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "base/verify.h"
#include "system/dictionaryInt.h"
#include "system/utilPath.h"

namespace {

constexpr uint32_t defaultBuckets = 512;
// Separates the type from the flags above it: 0x2002, a secure bool, gives 2, which is DICT_BOOL.
constexpr DictValueType typeMask = 0xFFF;

DictValueType TypeOf(DictValueType typeAndFlags) {
    const DictValueType type = typeAndFlags & typeMask;
    if (type > DICT_INT64) {
        NOT_REACHED();
    }
    return type;
}

// These two types own heap text in `value.text`; for all others the cell holds a number and there
// is nothing to free.
bool IsTextType(DictValueType type) {
    return type == DICT_ANY || type == DICT_STRING;
}

DictionaryCell ReadCell(const void* value, DictValueType type) {
    // Cleared first so that the bytes that a bool or an int32 doesn't fill are zero too, since
    // Equal compares the whole `int64` for those types. A null `value` thus reads as 0, FALSE or a
    // null text.
    DictionaryCell cell = {.int64 = 0};
    if (value == nullptr) {
        return cell;
    }
    switch (type) {
        case DICT_BOOL:
            cell.boolean = *static_cast<const bool*>(value);
            break;
        case DICT_LONG:
        case DICT_TRISTATE:
            cell.int32 = *static_cast<const int32_t*>(value);
            break;
        default:
            // Pointers, doubles and 64-bit integers alike.
            memcpy(&cell, value, sizeof cell);
            break;
    }
    return cell;
}

// Null and empty text count as equal, and text is compared with case. Only the member that belongs
// to `type` is meaningful, so both cells must hold that same type.
bool Equal(DictValueType type, DictionaryCell a, DictionaryCell b) {
    switch (type) {
        case DICT_ANY:
        case DICT_STRING:
            return strcmp(a.text == nullptr ? "" : a.text, b.text == nullptr ? "" : b.text) == 0;
        case DICT_DOUBLE:
            return a.real == b.real;
        default:
            return a.int64 == b.int64;
    }
}

// Only 0, 1 and -1 may be stored as a tristate. Dictionary_SetEx doesn't check the number, so
// another one ends here when the entry is turned into text.
const char* TriStateText(int32_t value) {
    switch (value) {
        case 0:
            return "FALSE";
        case 1:
            return "TRUE";
        case -1:
            return "DEFAULT";
        default:
            NOT_REACHED();
    }
}

// Numbers are written with a '.', but older files may hold the decimal point of some locale.
double ParseDouble(const char* text, char** end) {
    // Made once, at the first call, and kept for the life of the process.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    errno = 0;
    const double value = strtod_l(text, end, plain);
    if (**end == '\0') {
        return value;
    }
    // The second attempt starts afresh, because the caller takes ERANGE in errno as the verdict on
    // the value returned. With "1,5" the first attempt stops at the comma; this one gives 1.5 if
    // the current locale has a decimal comma, and otherwise leaves `end` at the comma, so that the
    // caller rejects the text.
    errno = 0;
    return strtod(text, end);
}

// Turns text into a value of the type; FALSE, with a message, when it doesn't fit. The message
// names `fallback` as the value used instead.
bool Convert(const DictionaryEntry& entry, const char* text, DictValueType type,
             DictionaryCell fallback, DictionaryCell* value, MsgList** messages) {
    const char* name = entry.name.get();
    // The messages print this instead of the text, so that a secret value doesn't end up in them.
    const char* shown = DictionaryShown(name, entry.secure, text);
    // Null text is treated as empty. As a boolean or tristate that means TRUE; as a number it
    // gives 0, because `end` then already stands at the terminator, unless the library reports
    // EINVAL.
    const char* source = text == nullptr ? "" : text;
    char* end = const_cast<char*>(source);
    bool error = false;
    *value = {.int64 = 0};
    switch (type) {
        case DICT_BOOL:
            value->boolean = Dictionary_StringToBool(source, &error);
            if (error) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.dictionary.notBoolean)Value \"%s\" for variable \"%s\" "
                               "is not a valid boolean value. Using value \"%s\".\n",
                               shown, name, fallback.boolean ? "TRUE" : "FALSE");
            }
            return !error;
        case DICT_TRISTATE:
            value->int32 = Dictionary_StringToTriState(source, &error);
            if (error) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.dictionary.notTristate)Value \"%s\" for variable "
                               "\"%s\" is not a valid tristate value. Using value \"%s\".\n",
                               shown, name,
                               fallback.int32 == 0   ? "FALSE"
                               : fallback.int32 == 1 ? "TRUE"
                                                     : "default");
            }
            return !error;
        case DICT_LONG: {
            errno = 0;
            // Base 0 lets the prefix choose: "0x10" is 16 and "010" is 8.
            int64_t number = strtoll(source, &end, 0);
            if (errno == ERANGE) {
                // A negative number may have been written as an unsigned one of 64 bits.
                errno = 0;
                // "0xFFFFFFFFFFFFFFFF" is too big for strtoll, but as an unsigned number its bits
                // are those of -1, which passes the range check below. Text too big even for this
                // sets ERANGE again and is refused.
                number = static_cast<int64_t>(strtoull(source, &end, 0));
            }
            // Unsigned 32-bit values are taken too and keep their bits.
            if (errno == ERANGE || number < INT32_MIN || number > int64_t{UINT32_MAX}) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.dictionary.integerOutOfRange)Value \"%s\" for variable "
                               "\"%s\" is out of range. Using value \"%d\".\n",
                               shown, name, fallback.int32);
                return false;
            }
            // 4294967295 becomes -1 here. The result is written before the check for trailing
            // characters, so callers must ignore `*value` when the function returns false.
            value->int32 = static_cast<int32_t>(number);
            // The whole text must be used up: "12abc" stops at 'a' and is refused, as is "12 "
            // with a blank at its end.
            if (*end == '\0' && errno != EINVAL) {
                return true;
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notInteger)Value \"%s\" for variable \"%s\" is "
                           "not a valid integer value. Using value \"%d\".\n",
                           shown, name, fallback.int32);
            return false;
        }
        case DICT_DOUBLE:
            value->real = ParseDouble(source, &end);
            // "1e999" lands here. The range is tested before trailing characters, so text with
            // both problems gives this message.
            if (errno == ERANGE) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.dictionary.doubleOutOfRange)Value \"%s\" for variable "
                               "\"%s\" is out of range. Using value \"%f\".\n",
                               shown, name, fallback.real);
                return false;
            }
            if (*end == '\0') {
                return true;
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notFloat)Value \"%s\" for variable \"%s\" is "
                           "not a valid floating point value. Using value \"%f\".\n",
                           shown, name, fallback.real);
            return false;
        default:
            errno = 0;
            // The unsigned parse covers both halves of the range: "-5" wraps round and comes back
            // as -5 after the cast, and "0xFFFFFFFFFFFFFFFF" gives -1. Only text beyond 64 bits
            // sets ERANGE.
            value->int64 = static_cast<int64_t>(strtoull(source, &end, 0));
            if (errno == ERANGE) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.dictionary.integer64OutOfRange)Value \"%s\" for "
                               "variable \"%s\" is out of range. Using value \"%ld\".\n",
                               shown, name, fallback.int64);
                return false;
            }
            if (*end == '\0' && errno != EINVAL) {
                return true;
            }
            MsgList_Append(messages,
                           "@&!*@*@(msg.dictionary.notInteger64)Value \"%s\" for variable \"%s\" "
                           "is not a valid integer value. Using value \"%ld\".\n",
                           shown, name, fallback.int64);
            return false;
    }
}

// Takes over `value`, including its text, which must therefore be a copy and not the text that the
// entry already holds. It leaves the modified flags alone, so that a mere change of type doesn't
// count as a change of the setting.
void Replace(DictionaryEntry* entry, DictValueType type, DictionaryCell value) {
    // Must come before the type is overwritten, because the old type tells whether the cell holds
    // a text to wipe and free.
    if (entry->isText()) {
        DictionaryFreeText(entry->value.text);
    }
    entry->type = type;
    entry->value = value;
    entry->raw = false;
    entry->standsIn = false;
}

// Gives an entry a text of its own, which it will free later; numbers pass through unchanged.
DictionaryCell CopyCell(DictValueType type, DictionaryCell value) {
    if (IsTextType(type)) {
        value.text = UtilSafeStrdup0(value.text);
    }
    return value;
}

// Gives untyped text the type that it is read with.
void Narrow(DictionaryEntry* entry, DictValueType type, DictionaryCell fallback,
            MsgList** messages) {
    // The text can stay where it is, so pointers to it that were handed out earlier remain good.
    if (type == DICT_STRING) {
        entry->type = type;
        return;
    }
    DictionaryCell value;
    // Converted into a separate cell because the text must outlive the parsing; Replace then wipes
    // it.
    const bool fits = Convert(*entry, entry->value.text, type, fallback, &value, messages);
    // A misfit is replaced for good: "abc" read as DICT_LONG with default 5 leaves the number 5,
    // and later reads return it without another message.
    Replace(entry, type, fits ? value : fallback);
    // Set after Replace, which clears it. It tells DictionaryModifyEntry that the stored value
    // isn't what the text said, so that setting 5 explicitly still counts as a change.
    entry->standsIn = !fits;
}

// Gives the entry a new value, which is copied, unless it has it already.
void DictionaryModifyEntry(Dictionary* dict, DictionaryEntry* entry, DictValueType type,
                           DictionaryCell value, MsgList** messages) {
    // Nothing is compared on this path, so the entry is marked modified even when the new text
    // says the same as the default did.
    if (type == DICT_ANY && entry->isDefault) {
        // What a default was read as says nothing about the setting that takes its place.
        entry->isDefault = false;
        Replace(entry, type, CopyCell(type, value));
        DictionaryMarkModified(dict, entry);
        return;
    }
    // Untyped text adopts the type that the entry already has: "7" set on a DICT_LONG entry is
    // stored as the number 7. The present value serves as the fallback named in the message.
    // Convert may write over `value` although it held the text, since it got that pointer as a
    // separate argument.
    if (type == DICT_ANY && entry->type != DICT_ANY) {
        if (entry->type != DICT_STRING &&
            !Convert(*entry, value.text, entry->type, entry->value, &value, messages)) {
            return;  // the value that it has stays
        }
        type = entry->type;
    } else if (type != DICT_ANY && entry->type == DICT_ANY) {
        // The stored text is given the new type first, so that the comparison below can recognise
        // the same value. Setting DICT_LONG 16 over the text "0x10" finds 16 on both sides and
        // leaves the entry unmodified. If the text doesn't fit, the entry stays DICT_ANY, the
        // types differ and the new value replaces it.
        DictionaryCell current = entry->value;
        if (type == DICT_STRING ||
            Convert(*entry, entry->value.text, type, value, &current, messages)) {
            // For a string only the label changes; Replace would free the very text that it is
            // meant to store.
            type == DICT_STRING ? void(entry->type = type) : Replace(entry, type, current);
        }
    }
    // Cleared before the comparison, so that an entry explicitly given its default value counts as
    // set from now on.
    entry->isDefault = false;
    if (entry->type == type && !entry->standsIn && Equal(type, entry->value, value)) {
        return;
    }
    // The copy is made before Replace frees the old text, so `value` may point into this same
    // entry.
    Replace(entry, type, CopyCell(type, value));
    DictionaryMarkModified(dict, entry);
}

void Remove(Dictionary* dict, DictionaryEntry* entry) {
    // The index goes first and the entry last: the lookup needs the name, which is destroyed
    // together with the entry.
    HashTable_Delete(dict->index, entry->name.get());
    // `line` may be used only while `hasLine` is set.
    if (entry->hasLine) {
        dict->lines.erase(entry->line);
    }
    // Dropping a remembered default doesn't ask for a save, since it wasn't a setting.
    dict->modified |= !entry->isDefault;
    dict->entries.erase(entry->self);
}

// Ignores case even in a dictionary whose index is case-sensitive. The match needn't end at a dot:
// "disk" also covers "disk2.size", and an empty prefix covers every entry.
bool HasPrefix(const DictionaryEntry& entry, const char* prefix) {
    return strncasecmp(entry.name.get(), prefix, strlen(prefix)) == 0;
}

DictionaryText Text(const char* begin, size_t length) {
    return DictionaryText(UtilSafeStrndup0(begin, length));
}

DictionaryEntry* FromText(Dictionary* dict, const char* text, bool restore, MsgList** messages) {
    // Splits at the first '=' only, so "a=b=c" gives the name "a" and the value "b=c". Without a
    // '=' the whole text is the name and the value is empty. Blanks are not trimmed: "a = b" names
    // "a ".
    const char* equals = strchrnul(text, '=');
    DictionaryText name = Text(text, static_cast<size_t>(equals - text));
    const DictionaryText value(UtilSafeStrdup0(*equals == '=' ? equals + 1 : equals));
    DictionaryEntry* entry = DictionaryFind(dict, name.get());
    // A remembered default doesn't count as already defined. A refused text still returns the
    // existing entry, not null.
    if (entry != nullptr && !entry->isDefault && !restore) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.alreadyDefined.string)Variable \"%s\" is already "
                       "defined.\n",
                       name.get());
        return entry;
    }
    const DictionaryCell cell = {.text = value.get()};
    if (entry != nullptr) {
        DictionaryModifyEntry(dict, entry, DICT_ANY, cell, messages);
        return entry;
    }
    entry = DictionaryCreateEntry(dict, std::move(name), DICT_ANY, CopyCell(DICT_ANY, cell));
    DictionaryMarkModified(dict, entry);
    return entry;
}

}  // namespace

void DictionaryFreeText(char* text) {
    if (text != nullptr) {
        // A plain memset just before free may be optimised away; explicit_bzero may not. It covers
        // the text up to its NUL.
        explicit_bzero(text, strlen(text));
        free(text);
    }
}

DictionaryEntry::~DictionaryEntry() {
    // The cell can't tell by itself whether it holds a text, so `type` must always agree with it.
    if (isText()) {
        DictionaryFreeText(value.text);
    }
}

DictionaryEntry* DictionaryFind(const Dictionary* dict, const char* name) {
    void* entry;
    return HashTable_Lookup(dict->index, name, &entry) ? static_cast<DictionaryEntry*>(entry)
                                                       : nullptr;
}

// Takes over the name and the text in `value`. It doesn't look for an existing entry, so callers
// search first, and it doesn't mark anything as modified, because remembered defaults are made
// here too.
DictionaryEntry* DictionaryCreateEntry(Dictionary* dict, DictionaryText name, DictValueType type,
                                       DictionaryCell value) {
    DictionaryEntry& entry = dict->entries.emplace_back();
    entry.self = std::prev(dict->entries.end());
    entry.name = std::move(name);
    entry.type = type;
    entry.value = value;
    // The index keeps the entry's address and `self` its place in the list, so an entry must not
    // be moved or copied while it is in the dictionary.
    HashTable_Insert(dict->index, entry.name.get(), &entry);
    return &entry;
}

// The dictionary's flag is needed besides the entry's because a removal leaves no entry behind to
// carry a mark.
void DictionaryMarkModified(Dictionary* dict, DictionaryEntry* entry) {
    entry->modified = true;
    dict->modified = true;
}

const char* DictionaryShown(const char* name, bool secure, const char* text) {
    const size_t length = strlen(name);
    // Besides entries marked secure, some names are secret by themselves, whatever their case.
    // "disk.key" is one through its last four characters, but a bare ".key" isn't, as something
    // must come before them.
    const bool secret = secure || strcasecmp(name, "dataFileKey") == 0 ||
                        strcasecmp(name, "ancestorDataFileKeys") == 0 ||
                        strcasecmp(name, "annotation") == 0 ||
                        strncasecmp(name, "guestinfo.", 10) == 0 ||
                        (length > 4 && strcasecmp(name + length - 4, ".key") == 0);
    // Text that isn't secret must come back as the same pointer, because Dictionary_LogNotDefault
    // compares addresses to learn the answer.
    return secret ? "<not printed>" : text;
}

// The result points to the entry's own text, to a literal or into `buffer`, so it is good only
// while both the entry and the buffer last. It can be null for a text entry.
const char* DictionaryValueText(const DictionaryEntry& entry,
                                char (&buffer)[dictionaryNumberSize]) {
    switch (entry.type) {
        case DICT_ANY:
        case DICT_STRING:
            return entry.value.text;
        case DICT_BOOL:
            return entry.value.boolean ? "TRUE" : "FALSE";
        case DICT_TRISTATE:
            return TriStateText(entry.value.int32);
        case DICT_LONG:
            Str_Sprintf(buffer, sizeof buffer, "%d", entry.value.int32);
            return buffer;
        case DICT_DOUBLE:
            // %g keeps six significant digits, so 0.1234567 is written as 0.123457, with a '.' in
            // any locale.
            Str_Sprintf_C_Locale(buffer, sizeof buffer, "%g", entry.value.real);
            return buffer;
        default:
            Str_Sprintf(buffer, sizeof buffer, "%ld", entry.value.int64);
            return buffer;
    }
}

Dictionary* Dictionary_Create(void) {
    return Dictionary_CreateEx(defaultBuckets, false);
}

Dictionary* Dictionary_CreateEx(uint32_t buckets, bool caseSensitive) {
    auto* dict = new Dictionary;
    dict->index = HashTable_Alloc(buckets == 0 ? defaultBuckets : buckets,
                                  caseSensitive ? HASH_STRING_KEY : HASH_ISTRING_KEY, nullptr);
    return dict;
}

void Dictionary_Free(Dictionary* dict) {
    if (dict != nullptr) {
        Dictionary_Clear(dict);
        HashTable_Free(dict->index);
        delete dict;
    }
}

void Dictionary_Clear(Dictionary* dict) {
    // Emptied before the entries that it points to are destroyed. `modified` keeps its state here,
    // while the encoding is reset.
    HashTable_Clear(dict->index);
    dict->entries.clear();
    dict->lines.clear();
    dict->encoding = STRING_ENCODING_UNKNOWN;
}

void Dictionary_ClearPreserveKeys(Dictionary* dict) {
    // The keys go too; the effect is that of Dictionary_Clear.
    Dictionary_Clear(dict);
}

const void* Dictionary_Get(Dictionary* dict, const void* defaultValue, DictValueType type,
                           const char* name) {
    return Dictionary_GetEx(dict, defaultValue, type, name, nullptr);
}

const void* Dictionary_GetEx(Dictionary* dict, const void* defaultValue, DictValueType typeAndFlags,
                             const char* name, MsgList** messages) {
    // These shared constants answer for the commonest defaults, so that reading a missing name
    // with one of them adds no entry.
    static constexpr DictionaryCell empty = {.int64 = 0};
    static constexpr DictionaryCell yes = {.boolean = true};
    static constexpr DictionaryCell minusOne = {.int32 = -1};
    const DictValueType type = TypeOf(typeAndFlags);
    const DictionaryCell fallback = ReadCell(defaultValue, type);

    if (DictionaryEntry* entry = DictionaryFind(dict, name)) {
        if (entry->type == DICT_ANY && type != DICT_ANY) {
            Narrow(entry, type, fallback, messages);
        }
        // A number is never handed out as the address of a text, nor the other way round.
        if (entry->isText() != IsTextType(type)) {
            return defaultValue == nullptr ? &empty : defaultValue;
        }
        // The first byte of another number needn't be a valid truth value.
        if (type == DICT_BOOL && entry->type != DICT_BOOL) {
            // Looks at the whole cell: the number 256 has a zero lowest byte but still has to read
            // as TRUE.
            return entry->value.int64 != 0 ? &yes : &empty;
        }
        // Nothing is converted between the other number types; the caller sees the cell's bytes as
        // they are, so an entry should be read with the type that it was set with.
        return &entry->value;
    }

    // For text only a null default counts as empty. Equal would treat "" like null, and a caller
    // that passed "" would get a null pointer back.
    if (IsTextType(type) ? fallback.text == nullptr : Equal(type, fallback, empty)) {
        return &empty;
    }
    if (type == DICT_BOOL) {
        return &yes;
    }
    if ((type == DICT_LONG || type == DICT_TRISTATE) && fallback.int32 == -1) {
        return &minusOne;
    }
    // Any other default is remembered: after a read with default 5, a read with default 7 also
    // gives 5. The entry isn't marked modified, and Dictionary_NotSet still returns true for it.
    DictionaryEntry* entry = DictionaryCreateEntry(dict, DictionaryText(UtilSafeStrdup0(name)),
                                                   type, CopyCell(type, fallback));
    entry->isDefault = true;
    entry->secure = (typeAndFlags & DICT_SECURE) != 0;
    return &entry->value;
}

void Dictionary_Set(Dictionary* dict, const void* value, DictValueType type, const char* name) {
    Dictionary_SetEx(dict, value, type, name, nullptr);
}

void Dictionary_SetEx(Dictionary* dict, const void* value, DictValueType typeAndFlags,
                      const char* name, MsgList** messages) {
    const DictValueType type = TypeOf(typeAndFlags);
    const bool secure = (typeAndFlags & DICT_SECURE) != 0;
    const DictionaryCell cell = ReadCell(value, type);
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry == nullptr) {
        entry = DictionaryCreateEntry(dict, DictionaryText(UtilSafeStrdup0(name)), type,
                                      CopyCell(type, cell));
        DictionaryMarkModified(dict, entry);
    } else {
        DictionaryModifyEntry(dict, entry, type, cell, messages);
    }
    // The flag follows the latest call, so setting a secure entry without DICT_SECURE makes it an
    // ordinary one. This applies even when the new value equals the old one or was refused.
    if (entry->secure != secure) {
        entry->secure = secure;
        DictionaryMarkModified(dict, entry);
    }
}

bool Dictionary_Unset(Dictionary* dict, const char* name) {
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry != nullptr) {
        Remove(dict, entry);
    }
    return entry != nullptr;
}

bool Dictionary_UnsetWithPrefix(Dictionary* dict, const char* prefix) {
    bool removed = false;
    for (auto next = dict->entries.begin(); next != dict->entries.end();) {
        // Steps on before the removal, which destroys the entry and its place in the list.
        DictionaryEntry& entry = *next++;
        if (HasPrefix(entry, prefix)) {
            Remove(dict, &entry);
            removed = true;
        }
    }
    return removed;
}

bool Dictionary_IsDefined(Dictionary* dict, const char* name) {
    return DictionaryFind(dict, name) != nullptr;
}

bool Dictionary_IsDefinedWithPrefix(Dictionary* dict, const char* prefix) {
    for (const DictionaryEntry& entry : dict->entries) {
        if (HasPrefix(entry, prefix)) {
            return true;
        }
    }
    return false;
}

bool Dictionary_NotSet(Dictionary* dict, const char* name) {
    const DictionaryEntry* entry = DictionaryFind(dict, name);
    return entry == nullptr || entry->isDefault;
}

uint32_t Dictionary_NumberOfEntries(Dictionary* dict) {
    uint32_t count = 0;
    for (const DictionaryEntry& entry : dict->entries) {
        count += !entry.isDefault;
    }
    return count;
}

const char* Dictionary_GetAsString(Dictionary* dict, const char* name) {
    DictionaryEntry* entry = DictionaryFind(dict, name);
    if (entry == nullptr || entry->isText()) {
        return entry == nullptr ? nullptr : entry->value.text;
    }
    char buffer[dictionaryNumberSize];
    // The buffer ends with this call, so the entry keeps a copy. The next call for the same number
    // replaces it, and the pointer returned earlier is then no longer good.
    entry->textCache.reset(UtilSafeStrdup0(DictionaryValueText(*entry, buffer)));
    return entry->textCache.get();
}

const char* Dictionary_GetAsStringPlain(Dictionary* dict, const char* name) {
    return Dictionary_GetAsString(dict, name);
}

const char* Dictionary_GetAsStringSecure(Dictionary* dict, const char* name) {
    return Dictionary_GetAsString(dict, name);
}

DictionaryEntry* Dictionary_SetFromString(Dictionary* dict, const char* text, MsgList** messages) {
    return FromText(dict, text, false, messages);
}

DictionaryEntry* Dictionary_RestoreFromString(Dictionary* dict, const char* text,
                                              MsgList** messages) {
    return FromText(dict, text, true, messages);
}

const char* Dictionary_GetStringEnum(Dictionary* dict, const char* defaultValue,
                                     const char* const* choices, const char* name,
                                     MsgList** messages) {
    // Dereferenced at once, because for an entry that holds a number the result is the address of
    // this function's own parameter.
    const char* value = *static_cast<const char* const*>(
        Dictionary_GetEx(dict, &defaultValue, DICT_STRING, name, messages));
    if (value == nullptr) {
        return nullptr;
    }
    for (; *choices != nullptr; choices++) {
        if (strcasecmp(value, *choices) == 0) {
            // Returns the caller's spelling, not the entry's: "AUTO" gives "auto" if that is the
            // choice. The result therefore doesn't depend on the life of the entry.
            return *choices;
        }
    }
    // An empty value quietly means the default, unless "" is itself one of the choices.
    if (*value == '\0') {
        return defaultValue;
    }
    // The entry keeps its unsuitable value, so each further call adds the message again.
    const DictionaryEntry* entry = DictionaryFind(dict, name);
    const char* shown = DictionaryShown(name, entry != nullptr && entry->secure, value);
    if (defaultValue != nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.notEnum)Value \"%s\" for variable \"%s\" is not a "
                       "valid value. Using value \"%s\".\n",
                       shown, name, defaultValue);
    } else {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dictionary.notEnumAndNoDefault)Value \"%s\" for variable "
                       "\"%s\" is not a valid value.\n",
                       shown, name);
    }
    return defaultValue;
}

// The callback must not remove the entry that it is called for, since the loop steps on from it
// afterwards. `index` counts the calls, not the places in the list, and the value may be null.
uint32_t Dictionary_Iterate(Dictionary* dict, DictionaryIterateFunc callback, void* clientData,
                            bool includeDefaults) {
    uint32_t calls = 0;
    for (const DictionaryEntry& entry : dict->entries) {
        if (includeDefaults || !entry.isDefault) {
            char buffer[dictionaryNumberSize];
            callback(entry.name.get(), DictionaryValueText(entry, buffer), entry.secure, calls++,
                     clientData);
        }
    }
    return calls;
}

void Dictionary_LogNotDefault(Dictionary* dict) {
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.isDefault) {
            continue;
        }
        char buffer[dictionaryNumberSize];
        const char* value =
            entry.type == DICT_TRISTATE
                ? (Str_Sprintf(buffer, sizeof buffer, "%i", entry.value.int32), buffer)
                : DictionaryValueText(entry, buffer);
        // A different pointer means that DictionaryShown withheld the value.
        if (DictionaryShown(entry.name.get(), entry.secure, value) != value) {
            Log("DICT %25s = <not printed>\n", entry.name.get());
        } else {
            Log("DICT %25s = \"%s\"\n", entry.name.get(), value == nullptr ? "" : value);
        }
    }
}

// Neither remembering a default nor the first typed read sets a flag, so reading through
// Dictionary_GetEx doesn't by itself call for a save.
bool Dictionary_NeedSave(Dictionary* dict) {
    if (dict->modified) {
        return true;
    }
    for (const DictionaryEntry& entry : dict->entries) {
        if (entry.modified) {
            return true;
        }
    }
    return false;
}

void Dictionary_MarkModified(Dictionary* dict) {
    dict->modified = true;
}

void Dictionary_MarkEntryModified(Dictionary* dict, const char* name) {
    if (DictionaryEntry* entry = DictionaryFind(dict, name)) {
        // A remembered default becomes a real setting here; a name without an entry is ignored.
        entry->isDefault = false;
        DictionaryMarkModified(dict, entry);
    }
}

bool Dictionary_IsEncrypted(Dictionary* dict) {
    // Only the presence of the name counts, not its value.
    return Dictionary_IsDefined(dict, "encryption.keySafe");
}

StringEncoding Dictionary_GetEncoding(Dictionary* dict) {
    return dict->encoding;
}

void Dictionary_SetEncoding(Dictionary* dict, StringEncoding encoding) {
    dict->encoding = encoding;
}

bool Dictionary_StringToBool(const char* text, bool* error) {
    // The empty word is among these, so "name=" reads as TRUE. Null text is different: it is an
    // error and gives FALSE.
    static constexpr const char* yes[] = {"", "true", "t", "yes", "y", "on", "1"};
    static constexpr const char* no[] = {"false", "f", "no", "n", "off", "0"};
    bool ignored;
    bool& failed = error == nullptr ? ignored : *error;
    failed = false;
    if (text != nullptr) {
        for (const char* word : yes) {
            if (strcasecmp(text, word) == 0) {
                return true;
            }
        }
        for (const char* word : no) {
            if (strcasecmp(text, word) == 0) {
                return false;
            }
        }
    }
    failed = true;
    return false;
}

// Unlike in Dictionary_StringToBool, `error` must not be null, because it is read after that call.
// The boolean words come first, giving 1 or 0, and only text that they don't cover is tried as -1.
int32_t Dictionary_StringToTriState(const char* text, bool* error) {
    const bool value = Dictionary_StringToBool(text, error);
    if (!*error || text == nullptr) {
        return value;
    }
    for (const char* word : {"default", "dontcare", "auto"}) {
        if (strcasecmp(text, word) == 0) {
            *error = false;
            return -1;
        }
    }
    return 0;
}

char* Dictionary_DeriveFileName(Dictionary* dict, const char* baseFile, const char* name,
                                const char* suffix) {
    // With a null default, asking for a missing name leaves no entry behind.
    const char* none = nullptr;
    const Owned<char> key(suffix == nullptr ? UtilSafeStrdup0(name)
                                            : Str_SafeAsprintf(nullptr, "%s.%s", name, suffix));
    const char* value =
        *static_cast<const char* const*>(Dictionary_Get(dict, &none, DICT_STRING, key.get()));
    if (value == nullptr || *value == '\0') {
        return nullptr;
    }
    Owned<char> path(Util_DeriveFileName(baseFile, value, nullptr));
    if (path == nullptr || *path == '\0') {
        Warning("%s: couldn't get filename\n", "Dictionary_DeriveFileName");
        return nullptr;
    }
    return path.release();
}

namespace {

// The formatted name of the convenience calls, cut where it doesn't fit.
class Name {
public:
    Name(const char* format, va_list arguments) {
        // Names that differ only after the first 1023 bytes therefore mean the same entry.
        Str_Vsnprintf(mText, sizeof mText, format, arguments);
    }
    const char* get() const {
        return mText;
    }

private:
    char mText[1024];
};

// What a caller gets: texts are copies, everything else the value itself.
char* Result(char* text) {
    // For char* this overload is preferred to the template below, so the string getters return a
    // copy that outlives the entry's value, while numbers and booleans are returned directly.
    return UtilSafeStrdup0(text);
}

template <typename T>
T Result(T value) {
    return value;
}

}  // namespace

// `Value` must be exactly the C++ type that ReadCell expects for `Type`, because the address of
// the parameter is passed on untyped.
#define DEFINE_SET(Function, Value, Type)                                   \
    void Function(Dictionary* dict, Value value, const char* format, ...) { \
        va_list arguments;                                                  \
        va_start(arguments, format);                                        \
        const Name name(format, arguments);                                 \
        va_end(arguments);                                                  \
        Dictionary_Set(dict, &value, Type, name.get());                     \
    }

// The value is fetched before the function returns, since the pointer may lead to the parameter
// `defaultValue` itself. `Stored` differs from `Value` only for strings, where it selects the
// copying overload of Result.
#define DEFINE_GET(Function, Value, Stored, Type)                                                \
    Stored Function(Dictionary* dict, Value defaultValue, const char* format, ...) {             \
        va_list arguments;                                                                       \
        va_start(arguments, format);                                                             \
        const Name name(format, arguments);                                                      \
        va_end(arguments);                                                                       \
        return Result(                                                                           \
            *static_cast<Stored const*>(Dictionary_Get(dict, &defaultValue, Type, name.get()))); \
    }

// For the kind Bool this defines Dict_SetBool, Dict_SetBoolPlain, Dict_SetBoolSecure and the three
// matching getters. On an existing entry the secure getter doesn't change the flag; only the
// setters do.
#define DEFINE_ACCESSORS(Kind, Value, Stored, Type)                     \
    DEFINE_SET(Dict_Set##Kind, Value, Type)                             \
    DEFINE_SET(Dict_Set##Kind##Plain, Value, Type | DICT_PLAIN)         \
    DEFINE_SET(Dict_Set##Kind##Secure, Value, Type | DICT_SECURE)       \
    DEFINE_GET(Dict_Get##Kind, Value, Stored, Type)                     \
    DEFINE_GET(Dict_Get##Kind##Plain, Value, Stored, Type | DICT_PLAIN) \
    DEFINE_GET(Dict_Get##Kind##Secure, Value, Stored, Type | DICT_SECURE)

DEFINE_ACCESSORS(String, const char*, char*, DICT_STRING)
DEFINE_ACCESSORS(Bool, bool, bool, DICT_BOOL)
DEFINE_ACCESSORS(Long, int32_t, int32_t, DICT_LONG)
DEFINE_ACCESSORS(Double, double, double, DICT_DOUBLE)
DEFINE_ACCESSORS(Int64, int64_t, int64_t, DICT_INT64)
DEFINE_SET(Dict_SetAny, const char*, DICT_ANY)
DEFINE_SET(Dict_SetAnyPlain, const char*, DICT_ANY | DICT_PLAIN)
DEFINE_SET(Dict_SetAnySecure, const char*, DICT_ANY | DICT_SECURE)

char* Dict_GetStringEnum(Dictionary* dict, const char* defaultValue, const char* const* choices,
                         const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const Name name(format, arguments);
    va_end(arguments);
    // Copied because the inner result may be one of the caller's choices or the default, which the
    // caller couldn't free as its own.
    return UtilSafeStrdup0(
        Dictionary_GetStringEnum(dict, defaultValue, choices, name.get(), nullptr));
}

void Dict_Unset(Dictionary* dict, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const Name name(format, arguments);
    va_end(arguments);
    Dictionary_Unset(dict, name.get());
}
