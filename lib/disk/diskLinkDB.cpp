// The disk database of one link, kept in its descriptor.
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLinkLockInt.h"
#include "disk/diskPluginsInt.h"

namespace {

// Values as they were, to be put back when the descriptor can't be written: else the next attempt
// would take them for stored.
class OldValues {
public:
    explicit OldValues(const Descriptor* descriptor) : ddb(descriptor->ddb) {
        shared = descriptor->asRead != nullptr ? descriptor->asRead->ddb : nullptr;
    }
    void Remember(const char* key) {
        entries.push_back({ddb, key, Owned<char>(DDBGet(ddb, key))});
        if (shared != nullptr) {
            entries.push_back({shared, key, Owned<char>(DDBGet(shared, key))});
            DDBSet(shared, key, "\n");  // as no value is: what it gets now was changed here
        }
    }
    void PutBack() {
        for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
            if (entry->value != nullptr) {
                DDBSet(entry->ddb, entry->key.c_str(), "%s", entry->value.get());
            } else {
                DDBEntryRemove(entry->ddb, entry->key.c_str());
            }
        }
    }

private:
    struct Entry {
        DDB* ddb;
        std::string key;
        Owned<char> value;
    };

    DDB* ddb;
    DDB* shared;  // what others may have changed since, or NULL
    std::vector<Entry> entries;
};

bool Holds(const DDB* ddb, const char* key, const char* value) {
    const Owned<char> current(DDBGet(ddb, key));
    return current != nullptr && strcmp(current.get(), value) == 0;
}

// Whether the file is known to say what the descriptor does.
bool IsWritten(const Descriptor* descriptor) {
    return !descriptor->changed && descriptor->asRead == nullptr;
}

DiskLibError CheckWritable(const DiskLink* link) {
    if ((link->openFlags & OPEN_RDONLY) == 0) {
        return DISKLIB_SUCCESS;
    }
    LINK_LOG(logError, "Cannot change DDB of read-only disk.");
    return DISKLIB_RDONLY;
}

// A disk behind a plug-in shares its database with it: adapter and geometry are here, too, and all
// else is the plug-in's.
DiskLibError SetAtPlugin(const Descriptor* descriptor, const char* key, const char* value) {
    if (key == nullptr) {
        return DISKLIB_SUCCESS;
    }
    if (Owned<char>(DDBGet(descriptor->ddb, key)) == nullptr) {
        return diskPlugins.DDBSet(descriptor->plugin, key, value);
    }
    DDBSet(descriptor->ddb, key, "%s", value);
    return diskPlugins.UpdateGeometry(descriptor->plugin, descriptor->ddb);
}

}  // namespace

DiskLibError DiskLinkDDBGet(DiskLink* link, const char* key, char** value) {
    const DiskLinkLock lock(link);
    const Descriptor* descriptor = link->descriptor;
    *value = DDBGet(descriptor->ddb, key);
    return *value == nullptr && descriptor->plugin != nullptr
               ? diskPlugins.DDBGet(descriptor->plugin, key, value)
               : DISKLIB_SUCCESS;
}

Owned<char> DiskLinkValue(DiskLink* link, const char* key) {
    char* value = nullptr;
    DiskLinkDDBGet(link, key, &value);
    return Owned<char>(value);
}

DiskLibError DiskLinkDDBSet(DiskLink* link, const char* key, const char* value, bool defer) {
    const DiskLibError error = CheckWritable(link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (descriptor->plugin != nullptr) {
        return SetAtPlugin(descriptor, key, value);
    }
    if (key == nullptr) {
        return DescriptorWriteCompareDDB(descriptor, link->extents);
    }
    if (!DescriptorIsEntryStorable(key, value)) {
        return DISKLIB_INVAL;
    }
    // A value that was set before may still wait to be written.
    if (Holds(descriptor->ddb, key, value) && (defer || IsWritten(descriptor))) {
        LINK_LOG(logDetail + 1, "Not writing unchanged DDB value.");
        return DISKLIB_SUCCESS;
    }
    OldValues old(descriptor);
    old.Remember(key);
    DDBSet(descriptor->ddb, key, "%s", value);
    descriptor->changed = true;
    if (defer) {
        // What doesn't fit inside a disk's file would make every later write of it fail.
        if (!DescriptorFits(descriptor)) {
            old.PutBack();
            return DISKLIB_INVAL;
        }
        LINK_LOG(logDetail + 1, "Delaying DDB write.");
        return DISKLIB_SUCCESS;
    }
    const DiskLibError writeError = DescriptorWriteCompareDDB(descriptor, link->extents);
    if (!DiskLibOk(writeError)) {
        old.PutBack();
    }
    return writeError;
}

DiskLibError DiskLinkDDBRemove(DiskLink* link, const char* key, bool defer) {
    const DiskLibError error = CheckWritable(link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (Owned<char>(DDBGet(descriptor->ddb, key)) == nullptr && (defer || IsWritten(descriptor))) {
        LINK_LOG(logDetail + 1, "Not writing unchanged DDB value.");
        return DISKLIB_SUCCESS;
    }
    OldValues old(descriptor);
    old.Remember(key);
    DDBEntryRemove(descriptor->ddb, key);
    descriptor->changed = true;
    if (defer) {
        LINK_LOG(logDetail + 1, "Delaying DDB write.");
        return DISKLIB_SUCCESS;
    }
    const DiskLibError writeError = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(writeError)) {
        old.PutBack();
    }
    return writeError;
}

char** DiskLinkDDBEnum(DiskLink* link) {
    const DiskLinkLock lock(link);
    const Descriptor* descriptor = link->descriptor;
    char** own = DDBEnumerate(descriptor->ddb);
    char** others =
        descriptor->plugin != nullptr ? diskPlugins.DDBEnumerate(descriptor->plugin) : nullptr;
    if (others == nullptr) {
        return own;
    }
    std::vector<char*> keys;
    for (char** list : {own, others}) {
        for (char** key = list; key != nullptr && *key != nullptr; key++) {
            keys.push_back(*key);
        }
        free(list);
    }
    keys.push_back(nullptr);
    auto** all = static_cast<char**>(UtilSafeCalloc0(keys.size(), sizeof(char*)));
    std::ranges::copy(keys, all);
    return all;
}

DiskLibError DiskLinkDDBEntriesSet(DiskLink* link, const DiskLibDBEntry* entries, uint32_t count) {
    const DiskLibError error = CheckWritable(link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (descriptor->plugin != nullptr) {
        DiskLibError result = DISKLIB_SUCCESS;
        for (uint32_t i = 0; i < count && DiskLibOk(result); i++) {
            result = SetAtPlugin(descriptor, entries[i].key, entries[i].value);
        }
        return result;
    }
    OldValues old(descriptor);
    bool changes = false;
    for (uint32_t i = 0; i < count; i++) {
        if (!DescriptorIsEntryStorable(entries[i].key, entries[i].value)) {
            return DISKLIB_INVAL;
        }
        changes |= !Holds(descriptor->ddb, entries[i].key, entries[i].value);
    }
    if (!changes && IsWritten(descriptor)) {
        LINK_LOG(logDetail + 1, "Not writing unchanged DDB values.");
        return DISKLIB_SUCCESS;
    }
    for (uint32_t i = 0; i < count; i++) {
        old.Remember(entries[i].key);
        DDBSet(descriptor->ddb, entries[i].key, "%s", entries[i].value);
    }
    descriptor->changed = true;
    const DiskLibError writeError = DescriptorWriteCompareDDB(descriptor, link->extents);
    if (!DiskLibOk(writeError)) {
        old.PutBack();
    }
    return writeError;
}

DiskLibError DiskLinkDDBEntriesRemove(DiskLink* link, const char* const* keys, uint32_t count) {
    const DiskLibError error = CheckWritable(link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    OldValues old(descriptor);
    const uint32_t before = descriptor->ddb->count;
    for (uint32_t i = 0; i < count; i++) {
        old.Remember(keys[i]);
        DDBEntryRemove(descriptor->ddb, keys[i]);
    }
    if (descriptor->ddb->count == before && IsWritten(descriptor)) {
        LINK_LOG(logDetail + 1, "Not writing unchanged DDB values.");
        return DISKLIB_SUCCESS;
    }
    descriptor->changed = true;
    const DiskLibError writeError = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(writeError)) {
        LINK_LOG(logError, "Failed to write DDB to descriptor: %s", DiskLib_Err2String(writeError));
        old.PutBack();
    }
    return writeError;
}
