// The disk database as hosts use it.
#include <strings.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

#include "base/hashTable.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIdentityInt.h"
#include "io/file.h"

namespace {

// Reads and writes the key and value entries stored with a disk. Arguments are checked here and
// the work then goes to the handle's chain through the DiskChainDB calls; several DiskLib_
// functions just forward to a DiskLibDB one with its flags filled in. On top of this sit a copy
// between two open disks, a walk that opens a disk and its parents by path to set one key, and
// lists kept as delimited text in one entry. A read can succeed with a null value, which means
// that the key is absent, and the caller frees what it reads.
constexpr char hostKeyPrefix[] = "hrb.";

// Keeps null away from the %s conversions in the log calls, where a null pointer is undefined
// behaviour.
const char* OrNull(const char* text) {
    return text != nullptr ? text : "(null)";
}

// Sets the key on one disk of a chain and finds that disk's parent.
DiskLibError SetOnOneDisk(const char* path, const char* key, const char* value, bool baseOnly,
                          Owned<char>* parent) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* info = nullptr;
    DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_INFO_ONLY, nullptr, &handle, &info);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to open '%s': %s", path, DiskLib_Err2String(error));
        return error;
    }
    // The parent is looked up whether or not this disk will be written, because the caller needs
    // it to walk on.
    char* parentPath = nullptr;
    error = DiskLibGetParentPath(info->linkFileNames[0], info->parentFileNameHint,
                                 info->nativeParentHint, &parentPath);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get parent path of '%s': %s", path,
                 DiskLib_Err2String(error));
    } else {
        parent->reset(parentPath);
        // With baseOnly, a disk that has a parent is passed over: in a chain of three, the first
        // two are just opened and closed, and the third is written.
        if (!baseOnly || *parent == nullptr) {
            error = DiskLib_DBSet(handle, key, value);
            if (!DiskLibOk(error)) {
                MISC_LOG(logError, "Failed to set DDB: {path='%s', key='%s', val='%s'}: %s", path,
                         key, value, DiskLib_Err2String(error));
            }
        }
    }
    // Success and failure of the steps above both come through here, so the record is freed and
    // the handle closed either way.
    DiskLib_FreeInfo(info);
    const DiskLibError closeError = DiskLib_Close(handle);
    if (!DiskLibOk(closeError)) {
        MISC_LOG(logError, "Failed to close disk '%s': %s", path, DiskLib_Err2String(closeError));
    }
    // The earlier failure wins over a failed close. A failed close on its own is still returned,
    // and it stops the walk at this disk.
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

// The value pointer itself must not be null, as it is read for the log after a success. What it
// points to may be null then, so callers have to test the result and the string separately.
DiskLibError DiskLibDBGet(DiskLibHandle handle, const char* key, bool wholeChain, char** value) {
    if (!DiskLibIsInitialized()) {
        MISC_LOG(logError, "DiskLib not initialized.");
        return DISKLIB_INVAL;
    }
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Invalid handle.");
        return DISKLIB_INVAL;
    }
    if (key == nullptr) {
        MISC_LOG(logError, "Invalid (null) key.");
        return DISKLIB_INVAL;
    }
    const DiskLibError error = DiskChainDBGet(handle->chain, key, wholeChain, value);
    if (DiskLibOk(error)) {
        MISC_LOG(logEverything, "DBGet for id %s is: %s.", key,
                 *value != nullptr ? *value : "NULL");
    }
    return error;
}

DiskLibError DiskLib_DBGet(DiskLibHandle handle, const char* key, char** value) {
    return DiskLibDBGet(handle, key, true, value);
}

DiskLibError DiskLibDBSet(DiskLibHandle handle, const char* key, const char* value, bool wholeChain,
                          bool delayed) {
    if (!DiskLibIsInitialized()) {
        MISC_LOG(logError, "Called on uninitialized DiskLib.");
        return DISKLIB_INVAL;
    }
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Invalid handle.");
        return DISKLIB_INVAL;
    }
    // The null tests come first so that DescriptorIsEntryStorable gets two real strings. An entry
    // that it turns down is refused before the chain is touched.
    if (key == nullptr || value == nullptr || !DescriptorIsEntryStorable(key, value)) {
        MISC_LOG(logError, "Invalid parameters: '%s' = '%s'.", OrNull(key), OrNull(value));
        return DISKLIB_INVAL;
    }
    return DiskChainDBSet(handle->chain, key, value, wholeChain, delayed);
}

DiskLibError DiskLib_DBSet(DiskLibHandle handle, const char* key, const char* value) {
    return DiskLibDBSet(handle, key, value, true, false);
}

// Meant for a run of changes: follow it with one that isn't delayed when the entry must be written
// now.
DiskLibError DiskLib_DBSetDelayed(DiskLibHandle handle, const char* key, const char* value) {
    return DiskLibDBSet(handle, key, value, true, true);
}

DiskLibError DiskLibDBRemove(DiskLibHandle handle, const char* key, bool delayed) {
    if (!DiskLibHandleIsValid(handle) || key == nullptr) {
        MISC_LOG(logError, "incorrect remove operation '%s'.", OrNull(key));
        return DISKLIB_INVAL;
    }
    return DiskChainDBRemove(handle->chain, key, delayed);
}

DiskLibError DiskLib_DBRemove(DiskLibHandle handle, const char* key) {
    return DiskLibDBRemove(handle, key, false);
}

DiskLibError DiskLib_DBRemoveDelayed(DiskLibHandle handle, const char* key) {
    return DiskLibDBRemove(handle, key, true);
}

DiskLibError DiskLib_DBEntriesSet(DiskLibHandle handle, const DiskLibDBEntry* entries,
                                  uint32_t count) {
    if (!DiskLibIsInitialized()) {
        MISC_LOG(logError, "Called on uninitialized DiskLib.");
        return DISKLIB_INVAL;
    }
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // The full list is checked before any of it is passed on, so a bad third entry out of five
    // keeps the other four from being written too.
    for (uint32_t i = 0; i < count; i++) {
        const char* key = entries[i].key;
        const char* value = entries[i].value;
        if (key == nullptr || value == nullptr || !DescriptorIsEntryStorable(key, value)) {
            MISC_LOG(logError, "incorrect set operation '%s' = '%s'.", OrNull(key), OrNull(value));
            return DISKLIB_INVAL;
        }
    }
    return DiskChainDBEntriesSet(handle->chain, entries, count, true);
}

DiskLibError DiskLib_DBEntriesRemove(DiskLibHandle handle, const char* const* keys,
                                     uint32_t count) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // As with setting, one null key refuses the list before anything is removed.
    for (uint32_t i = 0; i < count; i++) {
        if (keys[i] == nullptr) {
            MISC_LOG(logError, "incorrect remove operation 'NULL'.");
            return DISKLIB_INVAL;
        }
    }
    return DiskChainDBEntriesRemove(handle->chain, keys, count);
}

// The array ends with a null pointer. The caller frees each string and then the array, as
// DiskLibDBCopy does. Null is returned for a refused call as well as for a disk without keys, so a
// caller that must tell them apart has to check the handle first.
char** DiskLib_DBEnum(DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        MISC_LOG(logError, "Called on uninitialized DiskLib.");
        return nullptr;
    }
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Called with invalid handle.");
        return nullptr;
    }
    return DiskChainDBEnum(handle->chain, true);
}

// False covers a failed read, an absent key and text that isn't a decimal number. The output is
// left alone in these cases, so a default that the caller put there survives.
bool DiskLibDBGetUint32(DiskLibHandle handle, const char* key, bool wholeChain, uint32_t* value) {
    char* text = nullptr;
    if (!DiskLibOk(DiskLibDBGet(handle, key, wholeChain, &text)) || text == nullptr) {
        return false;
    }
    const Owned<char> owned(text);
    char* end = nullptr;
    const unsigned long number = strtoul(text, &end, 10);
    // The first test catches text without a number, such as "" or "abc", where strtoul doesn't
    // move end. The second catches leftovers: for "12k" end stops at the k, while for "12" it
    // reaches the terminator.
    if (end == text || *end != '\0') {
        return false;
    }
    *value = static_cast<uint32_t>(number);
    return true;
}

bool DiskLib_DBGetUint32(DiskLibHandle handle, const char* key, uint32_t* value) {
    return DiskLibDBGetUint32(handle, key, true, value);
}

bool DiskLib_DBCopyIgnoreKey(const char* key, uint32_t copyFlags) {
    if (key == nullptr) {
        return true;
    }
    // A flag of 0 means that the key is copied whatever the caller asks. Otherwise the caller must
    // have set the key's bit: for a flag of 4, copyFlags 6 gives 6 & 4 = 4 and the key is copied,
    // while copyFlags 3 gives 0 and it is ignored.
    const uint32_t flag = DatabaseKeyOf(key).copyFlag;
    return flag == DBKEY_NEVER_COPIED || (flag != 0 && (copyFlags & flag) == 0);
}

// An entry that the source lacks counts as success, and the destination then keeps whatever it has
// under that key. The wholeChain flag applies to the read and the write alike.
DiskLibError DiskLibDBCopyEntry(DiskLibHandle source, DiskLibHandle destination, const char* key,
                                bool wholeChain, bool delayed) {
    char* text = nullptr;
    DiskLibError error = DiskLibDBGet(source, key, wholeChain, &text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to read DDB entry '%s' from source disk: %s", key,
                 DiskLib_Err2String(error));
        return error;
    }
    if (text == nullptr) {
        MISC_LOG(logDetail, "The source disk has no DDB entry '%s'.", key);
        return DISKLIB_SUCCESS;
    }
    const Owned<char> value(text);
    error = DiskLibDBSet(destination, key, value.get(), wholeChain, delayed);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to set DDB entry '%s' on destination disk: %s", key,
                 DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskLibDBCopy(DiskLibHandle source, DiskLibHandle destination, bool allDelayed,
                           uint32_t copyFlags) {
    // Checked before the enumeration, which would also return null for an invalid source and so
    // look like a disk without keys.
    if (!DiskLibHandleIsValid(source) || !DiskLibHandleIsValid(destination)) {
        return DISKLIB_INVAL;
    }
    char** keys = DiskLib_DBEnum(source);
    if (keys == nullptr) {  // a disk without any key
        return DISKLIB_SUCCESS;
    }
    DiskLibError error = DISKLIB_SUCCESS;
    for (char** next = keys; *next != nullptr; next++) {
        // Takes over the string so that each continue below frees it. The array that held it is
        // freed after the loop.
        const Owned<char> key(*next);
        char* text = nullptr;
        error = DiskLib_DBGet(source, key.get(), &text);
        // Owned before the error is looked at, so the early continue can't leak the text.
        const Owned<char> value(text);
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to get source DDB entry '%s': %s", key.get(),
                     DiskLib_Err2String(error));
            continue;
        }
        if (value == nullptr || DiskLib_DBCopyIgnoreKey(key.get(), copyFlags)) {
            continue;
        }
        bool kept = false;
        // For keys with this rule the destination's value has priority: if it holds "a" and the
        // source "b", "a" stays. The source's value is used just where the destination has none.
        if ((DatabaseKeyOf(key.get()).rules & DBKEY_KEEPS_OWN) != 0) {
            char* present = nullptr;
            const DiskLibError readError = DiskLib_DBGet(destination, key.get(), &present);
            if (!DiskLibOk(readError)) {
                MISC_LOG(logError, "Failed to get DDB entry '%s': %s", key.get(),
                         DiskLib_Err2String(readError));
            }
            kept = present != nullptr;
            free(present);
        }
        if (kept) {
            continue;
        }
        // Looking one element ahead stays inside the array, because the current element isn't the
        // closing null.
        const bool last = next[1] == nullptr;
        error = DiskLibDBSet(destination, key.get(), value.get(), true, allDelayed || !last);
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to set DDB entry '%s': %s", key.get(),
                     DiskLib_Err2String(error));
        }
    }
    free(keys);
    return error;
}

DiskLibError DiskLib_DBCopy(DiskLibHandle source, DiskLibHandle destination, uint32_t copyFlags) {
    return DiskLibDBCopy(source, destination, false, copyFlags);
}

DiskLibError DiskLibChainDBSet(const char* path, const char* key, const char* value,
                               bool baseOnly) {
    if (path == nullptr || key == nullptr || value == nullptr) {
        return DISKLIB_INVAL;
    }
    // The comparison is case-sensitive and includes the dot, so "hrb.x" passes and "hrbx" is
    // refused before any disk is opened.
    if (strncmp(key, hostKeyPrefix, strlen(hostKeyPrefix)) != 0) {
        MISC_LOG(logError, "Unsupported key: {path='%s', key='%s', val='%s'}.", path, key, value);
        return DISKLIB_NOTSUPPORTED;
    }
    std::set<std::string> visited;
    Owned<char> current(UtilSafeStrdup0(path));
    while (current != nullptr) {
        const Owned<char> canonical(File_FullPath(current.get()));
        // Full paths are compared so that two spellings of one file count as the same disk; the
        // path as given is used when no full one can be had. Without this check, parents that lead
        // back to an earlier disk would keep the loop running forever.
        if (!visited.insert(canonical != nullptr ? canonical.get() : current.get()).second) {
            MISC_LOG(logError, "'%s' is its own parent.", current.get());
            return DISKLIB_INVALIDDISK;
        }
        MISC_LOG(logDetail, "Updating DDB: {path='%s', key='%s', val='%s'}", current.get(), key,
                 value);
        Owned<char> parent;
        // Disks are handled one by one from the given path towards the base. A failure partway
        // ends the walk with the earlier disks already changed, as nothing is rolled back.
        const DiskLibError error = SetOnOneDisk(current.get(), key, value, baseOnly, &parent);
        if (!DiskLibOk(error)) {
            return error;
        }
        // A disk without a parent leaves this null, which ends the loop after the base.
        current = std::move(parent);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_ChainDBSet(const char* path, const char* key, const char* value) {
    return DiskLibChainDBSet(path, key, value, false);
}

DiskLibError DiskLib_BaseDBSet(const char* path, const char* key, const char* value) {
    return DiskLibChainDBSet(path, key, value, true);
}

// Uses the table as a set: the items are its keys and the values stay null. With a comma as
// delimiter, "a, b,,a" gives a and b: the blank before b is trimmed, the empty piece is skipped
// and the second a replaces the first. The caller frees the table.
HashTable* DiskLibDelimitedStringToHashTable(const char* text, char delimiter, bool stripSpif) {
    // The table must copy its keys, because item is freed at the end of each pass.
    HashTable* items = HashTable_Alloc(64, HASH_ISTRING_KEY | HASH_FLAG_COPYKEY, nullptr);
    while (*text != '\0') {
        const char* end = strchrnul(text, delimiter);
        if (end != text) {
            const std::string piece(text, end);
            const Owned<char> item(StrUtil_TrimWhitespace(piece.c_str()));
            HashTable_ReplaceOrInsert(
                items, stripSpif ? DiskLib_SkipSpifPrefix(item.get(), nullptr) : item.get(),
                nullptr);
        }
        // Steps over the delimiter, or stays on the terminator so that the loop ends; one step
        // further would read past the string.
        text = *end != '\0' ? end + 1 : end;
    }
    return items;
}

// Items come out in the order of the table's key array, which needn't be that of the text they
// were read from. An empty table gives an empty string, which DiskLib_DBSetDelimited takes as a
// sign to remove the entry.
char* DiskLibHashTableToDelimitedString(const HashTable* items, char delimiter) {
    const void** keys = nullptr;
    size_t count = 0;
    HashTable_KeyArray(items, &keys, &count);
    std::string text;
    for (size_t i = 0; i < count; i++) {
        if (i != 0) {
            text += delimiter;
        }
        text += static_cast<const char*>(keys[i]);
    }
    // Frees the array alone, as the strings in it are still the table's keys.
    free(keys);
    return UtilSafeStrdup0(text.c_str());
}

// Adds an item to a list entry or takes one out, by reading the text into a table, changing that
// and writing the text back. With commas, removing a from "a,b" stores "b", and removing b after
// that drops the entry. Adding an item that is there already makes no duplicate.
DiskLibError DiskLib_DBSetDelimited(DiskLibHandle handle, bool add, const char* key, char delimiter,
                                    const char* item) {
    if (!DiskLibIsInitialized()) {
        MISC_LOG(logError, "Called on uninitialized DiskLib.");
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Called with invalid handle.");
        return DISKLIB_INVAL;
    }
    DiskLibError error = DISKLIB_SUCCESS;
    Owned<char> list;
    // A null item skips the read and leaves list null, so the entry is removed as a whole,
    // whatever add says.
    if (item != nullptr) {
        char* current = nullptr;
        // This read refuses a null key, so the code after it in this block can use key as a real
        // string.
        error = DiskLibDBGet(handle, key, false, &current);
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to get DDB entry '%s': %s", OrNull(key),
                     DiskLib_Err2String(error));
            return error;
        }
        const Owned<char> value(current);
        MISC_LOG(logDetail, "Found existing DDB entry %s: \"%s\"", key,
                 current != nullptr ? current : "");
        HashTable* items =
            DiskLibDelimitedStringToHashTable(current != nullptr ? current : "", delimiter, false);
        if (add) {
            HashTable_ReplaceOrInsert(items, item, nullptr);
        } else {
            HashTable_Delete(items, item);
        }
        list.reset(DiskLibHashTableToDelimitedString(items, delimiter));
        HashTable_Free(items);
    }
    // An empty list isn't stored as empty text: the entry goes away instead. The null test must
    // come first, as list is null when no item was given.
    if (list == nullptr || *list == '\0') {
        MISC_LOG(logDetail, "Removing DDB entry %s.", OrNull(key));
        error = DiskLibDBRemove(handle, key, false);
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to remove DDB entry '%s': %s", OrNull(key),
                     DiskLib_Err2String(error));
        }
        return error;
    }
    MISC_LOG(logDetail, "Setting DDB entry to \"%s\"", list.get());
    error = DiskLibDBSet(handle, key, list.get(), true, false);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to set DDB entry '%s = %s': %s", key, list.get(),
                 DiskLib_Err2String(error));
    }
    return error;
}

// The disk counts as dirty when the entry exists and isn't empty; its text doesn't matter
// otherwise. The output is set on success alone.
DiskLibError DiskLibIsDirty(DiskLibHandle handle, bool* dirty) {
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, "iofilters.dirty", false, &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get DDB entry '%s': %s", "iofilters.dirty",
                 DiskLib_Err2String(error));
        return error;
    }
    *dirty = value != nullptr && *value != '\0';
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_IsDirty(DiskLibHandle handle, bool* dirty) {
    return DiskLibIsDirty(handle, dirty);
}
