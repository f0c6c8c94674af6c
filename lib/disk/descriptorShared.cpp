// Changes of a descriptor whose disk isn't locked. Others may have written it since it was read:
// what was changed here goes into the text as it is now.
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorLockInt.h"
#include "disk/descriptorTextInt.h"
#include "object/keySafe.h"
#include "system/posix.h"
#include "system/utilSleep.h"

namespace {

using OwnedDescriptor = std::unique_ptr<Descriptor, void (*)(Descriptor*)>;

// Those who change a descriptor beside the disk's readers do so one after the other.
class Turn {
public:
    // Each round opens the path anew, so that the lock falls on the file that bears the name now.
    // A busy round sleeps 5 ms first, while one that locked a replaced file goes on at once. 2000
    // busy rounds make about 10 seconds before DISKLIB_LOCKED.
    DiskLibError Take(const char* path) {
        constexpr uint32_t pause = 5000;  // microseconds
        constexpr uint32_t attempts = 2000;
        for (uint32_t i = 0; i < attempts; i++) {
            file = Posix_Open(path, O_RDWR | O_CLOEXEC);
            if (file == -1) {
                return DiskLib_MakeErrorFromSystem(errno);
            }
            const bool busy = flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
            if (!busy && IsStill(path)) {
                return DISKLIB_SUCCESS;
            }
            Give();
            if (busy) {
                Util_Usleep(pause);
            }
        }
        return DISKLIB_LOCKED;
    }
    ~Turn() {
        Give();
    }
    Turn() = default;
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    // The one before may have put a new file in the place of the old one.
    bool IsStill(const char* path) const {
        // A lock on the replaced file would keep nobody out, since the next one to come opens the
        // new file. Device and inode together tell whether the handle and the name mean one file.
        struct stat open;
        struct stat named;
        return fstat(file, &open) == 0 && Posix_Stat(path, &named) == 0 &&
               open.st_dev == named.st_dev && open.st_ino == named.st_ino;
    }
    // Closing drops the flock too. The -1 lets the destructor call this again after a failed Take.
    void Give() {
        if (file != -1) {
            close(file);
        }
        file = -1;
    }

    int file = -1;
};

// NULL equals only NULL: an absent text and an empty one count as different.
bool IsSame(const char* a, const char* b) {
    return a == nullptr || b == nullptr ? a == b : strcmp(a, b) == 0;
}

bool HaveSameExtents(const Descriptor* a, const Descriptor* b) {
    for (int32_t i = 0; i < a->numExtents && i < b->numExtents; i++) {
        const DescriptorExtent& one = a->extents[i];
        const DescriptorExtent& other = b->extents[i];
        if (one.type != other.type || one.access != other.access || one.size != other.size ||
            !IsSame(one.text, other.text)) {
            return false;
        }
    }
    return a->numExtents == b->numExtents;
}

template <typename T>
void Merge(const T& own, const T& base, T* fresh) {
    if (own != base) {
        *fresh = own;
    }
}

void MergeText(const char* own, const char* base, char** fresh) {
    if (!IsSame(own, base)) {
        free(*fresh);
        *fresh = own != nullptr ? UtilSafeStrdup0(own) : nullptr;
    }
}

// Only differences from `base` reach `fresh`. With base {a=1, b=2}, own {a=1, c=3} and fresh {a=9,
// b=2}, the first loop sets c=3, the second removes b, and a=9 from another writer stays.
void MergeDatabase(const DDB* own, const DDB* base, DDB* fresh) {
    for (const DDBEntry* entry = own->entries; entry != nullptr; entry = entry->next) {
        if (!IsSame(entry->value, Owned<char>(DDBGet(base, entry->key)).get())) {
            DDBSet(fresh, entry->key, "%s", entry->value);
        }
    }
    for (const DDBEntry* entry = base->entries; entry != nullptr; entry = entry->next) {
        if (Owned<char>(DDBGet(own, entry->key)) == nullptr) {
            DDBEntryRemove(fresh, entry->key);
        }
    }
}

bool HasNewKey(const Descriptor* descriptor) {
    return descriptor->descriptorKeySafe != descriptor->asRead->descriptorKeySafe;
}

// A failure leaves `fresh` half merged, fit only to be freed.
DiskLibError MergeInto(Descriptor* fresh, const Descriptor* own) {
    const Descriptor* base = own->asRead;
    fresh->directWrite = own->directWrite;
    // Without a new descriptor key the type in the file stands, even if it differs from the one
    // here.
    fresh->type = HasNewKey(own) ? own->type : fresh->type;
    Merge(own->CID, base->CID, &fresh->CID);
    Merge(own->parentCID, base->parentCID, &fresh->parentCID);
    Merge(own->createType, base->createType, &fresh->createType);
    MergeText(own->parentFileNameHint, base->parentFileNameHint, &fresh->parentFileNameHint);
    MergeText(own->changeTrackPath, base->changeTrackPath, &fresh->changeTrackPath);
    MergeDatabase(own->ddb, base->ddb, fresh->ddb);
    if (!HaveSameExtents(own, base)) {
        // Extents merge only as a whole list. When both sides have changed it, neither can be kept
        // without losing the other.
        if (!HaveSameExtents(fresh, base)) {
            DESCRIPTOR_LOG(logError, "Others have changed the files of '%s' meanwhile.",
                           own->logName);
            return DISKLIB_LOCKED;
        }
        const OwnedDescriptor copy = DescriptorCopy(own, true);
        // The old list goes to `copy`, which frees it; the counts must go along, so that each list
        // keeps its own.
        std::swap(fresh->extents, copy->extents);
        std::swap(fresh->numExtents, copy->numExtents);
    }
    if (own->keySafe != base->keySafe) {
        KeySafe_Destroy(fresh->keySafe);
        fresh->keySafe = nullptr;
        fresh->keyID = own->keyID;
        const KeySafeError error = own->keySafe != nullptr
                                       ? KeySafe_Clone(own->keySafe, &fresh->keySafe)
                                       : KEYSAFE_ERROR_SUCCESS;
        if (error != KEYSAFE_ERROR_SUCCESS) {
            return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
        }
    }
    return DISKLIB_SUCCESS;
}

// What the file holds now, with what was changed here. `differs` tells whether that is anything.
DiskLibError ReadMerged(const Descriptor* own, OwnedDescriptor* merged, bool* differs) {
    Descriptor* fresh = nullptr;
    DiskLibError error = DescriptorReread(own, &fresh);
    merged->reset(fresh);
    std::string before;
    std::string after;
    if (DiskLibOk(error)) {
        // Composed before the merge, from the same reading, so that `after` differs from it only
        // by what was changed here. A new key counts as a difference by itself, because it needn't
        // show in the plain text.
        error = DescriptorCompose(fresh, &before);
    }
    if (DiskLibOk(error)) {
        error = MergeInto(fresh, own);
    }
    if (DiskLibOk(error)) {
        error = DescriptorCompose(fresh, &after);
    }
    *differs = HasNewKey(own) || after != before;
    return error;
}

}  // namespace

void DescriptorRemember(Descriptor* descriptor) {
    DescriptorForget(descriptor);
    descriptor->asRead = DescriptorCopy(descriptor, true).release();
    MergeText(descriptor->changeTrackPath, nullptr, &descriptor->asRead->changeTrackPath);
    // Borrowed, so that a later comparison of pointers shows a change. DescriptorForget must clear
    // both before it frees the copy, or the key safes in use would go with it.
    descriptor->asRead->keySafe = descriptor->keySafe;
    descriptor->asRead->descriptorKeySafe = descriptor->descriptorKeySafe;
}

void DescriptorForget(Descriptor* descriptor) {
    if (descriptor->asRead != nullptr) {
        descriptor->asRead->keySafe = nullptr;  // only noted
        descriptor->asRead->descriptorKeySafe = nullptr;
        DescriptorFree(descriptor->asRead);
        descriptor->asRead = nullptr;
    }
}

DiskLibError DescriptorWriteShared(Descriptor* descriptor) {
    Turn turn;
    DescriptorLock lock;
    DiskLibError lockError = turn.Take(descriptor->fileName);
    if (DiskLibOk(lockError)) {
        lockError = lock.Take(descriptor->fileName, true, 0);
    }
    OwnedDescriptor merged(nullptr, DescriptorFree);
    bool differs = false;
    // Goes on even without the lock: when nothing differs, nothing has to be written and
    // `lockError` doesn't matter.
    DiskLibError error = ReadMerged(descriptor, &merged, &differs);
    if (DiskLibOk(error) && differs) {
        error = lockError;
    }
    if (DiskLibOk(error) && differs) {
        merged->changed = true;
        // ComposeForFile needs the key safe to encrypt. It must go back before `merged` is freed,
        // after a failed write too.
        std::swap(merged->descriptorKeySafe, descriptor->descriptorKeySafe);  // lent
        error = DescriptorWrite(merged.get(), nullptr, false);
        std::swap(merged->descriptorKeySafe, descriptor->descriptorKeySafe);
    }
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Can't change '%s', which isn't locked here: %s",
                       descriptor->logName, DiskLib_Err2String(error));
        return error;
    }
    descriptor->version = merged->version;
    descriptor->changed = false;
    // The new base is what this side holds, not the merged text. If others set the CID from 5 to 9
    // while it's 5 here, base and own stay 5, so the next merge leaves the 9 alone.
    DescriptorRemember(descriptor);
    return DISKLIB_SUCCESS;
}
