// Yes and no in the disk database.
#include <strings.h>

#include <cstring>

#include "base/hashTable.h"
#include "base/owned.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInt.h"

// A disk without the entry counts as deletable. The answer is set to true before the lookup, so it
// is also true after a failed lookup or a bad value, and not set at all for a wrong key: check the
// result before using it.
DiskLibError DiskLibIsDeletable(DiskLibHandle handle, const char* key, bool wholeChain,
                                bool* deletable) {
    if (strcmp(key, "deletable") != 0 && strcmp(key, "backingDeletable") != 0) {
        MISC_LOG(logError, "Invalid entry %s", key);
        return DISKLIB_INVAL;
    }
    *deletable = true;
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, key, wholeChain, &text);
    // Takes over the text before the error is looked at, so that the early returns release it too.
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logInfo, "Failed to get %s: %s", key, DiskLib_Err2String(error));
        return error;
    }
    if (value == nullptr || strcasecmp(value.get(), "true") == 0) {
        return DISKLIB_SUCCESS;
    }
    if (strcasecmp(value.get(), "false") != 0) {
        MISC_LOG(logError, "Invalid value of %s = '%s'", key, value.get());
        return DISKLIB_INVALIDDISK;
    }
    *deletable = false;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_IsDeletable(DiskLibHandle handle, bool* deletable) {
    return DiskLibIsDeletable(handle, "deletable", true, deletable);
}

// Only "true", in upper or lower case, means yes. A missing entry or any other word means no and
// is not an error, unlike in DiskLibIsDeletable.
DiskLibError DiskLib_IsDigest(DiskLibHandle handle, bool* digest) {
    *digest = false;
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, "isDigest", &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logInfo, "Failed to get DDB digest flag: %s", DiskLib_Err2String(error));
        return error;
    }
    *digest = value != nullptr && strcasecmp(value.get(), "true") == 0;
    return DISKLIB_SUCCESS;
}

// The entry is a list of filter names with commas between them; without the entry no filter has
// marked the disk.
DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle handle, const char* filter, bool* dirty) {
    *dirty = false;
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, "iofilters.dirty", false, &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get DDB entry '%s': %s", "iofilters.dirty",
                 DiskLib_Err2String(error));
        return error;
    }
    if (value != nullptr) {
        HashTable* names = DiskLibDelimitedStringToHashTable(value.get(), ',', true);
        *dirty = HashTable_Lookup(names, filter, nullptr);
        HashTable_Free(names);
    }
    return DISKLIB_SUCCESS;
}

// Returns a pointer into `text`, not a copy: "spif:abc" gives "abc". The prefix must match in
// case, and `skipped` may be NULL.
const char* DiskLib_SkipSpifPrefix(const char* text, bool* skipped) {
    constexpr char prefix[] = "spif:";
    const bool found = strncmp(text, prefix, strlen(prefix)) == 0;
    if (skipped != nullptr) {
        *skipped = found;
    }
    return found ? text + strlen(prefix) : text;
}
