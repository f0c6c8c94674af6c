// Changes of a link's descriptor as a whole.
#include <cstdlib>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLinkLockInt.h"
#include "io/file.h"

// Changes the descriptor that a link has in memory and carries the change to its file, or, in a
// refresh, takes the file's text back into memory. The functions that touch the descriptor record
// directly hold the link's lock meanwhile. A change to a field sets the changed flag before
// DescriptorWrite gets the record together with the link's extents. The sector at which a
// consolidation resumes lives twice, in the link and in the descriptor's database, and is dropped
// from both when the destination is another one.
DiskLibError DiskLinkSetTrackFileName(DiskLink* link, const char* path) {
    if (path != nullptr && !DescriptorIsValueStorable(path)) {
        return DISKLIB_INVAL;
    }
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    Owned<char> base;
    if (path != nullptr) {
        char* name = nullptr;
        File_GetPathName(path, nullptr, &name);
        base.reset(name);
    }
    const char* current = descriptor->changeTrackPath;
    // With a null on either side the pointers are compared, so two nulls are equal and null
    // against "a.ctk" is a change; strcmp only sees two real strings.
    if (base == nullptr || current == nullptr ? base.get() != current
                                              : strcmp(base.get(), current) != 0) {
        free(descriptor->changeTrackPath);
        descriptor->changeTrackPath = base.release();
        descriptor->changed = true;
    }
    // The link keeps the whole path, while the descriptor got the name part alone.
    free(link->trackFileName);
    link->trackFileName = path != nullptr ? UtilSafeStrdup0(path) : nullptr;
    return DescriptorWrite(descriptor, link->extents, false);
}

// Links opened without OPEN_MULTIWRITER return at once and keep the descriptor they have. If the
// file can't be opened and parsed, the link's record stays untouched.
DiskLibError DiskLinkRefreshDescriptor(DiskLink* link, KeySafeUserRing* ring) {
    if ((link->openFlags & OPEN_MULTIWRITER) == 0) {
        return DISKLIB_SUCCESS;
    }
    const DiskLinkLock lock(link);
    DiskLibOpenParam request = {};
    request.fileName = DiskLinkFileName(link);
    request.flags = link->openFlags & ~(OPEN_LOCK | OPEN_SESSION_LOCK);  // the link has the lock
    request.cryptoParams = ring;
    Descriptor* fresh = nullptr;
    const DiskLibError error = DescriptorOpen(&request, nullptr, &fresh, nullptr);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to refresh descriptor CID: %s", DiskLib_Err2String(error));
        return error;
    }
    // Requests on their way look at the record, and names were lent out: both stay. So does what
    // holds the file, whichever text describes it.
    Descriptor* descriptor = link->descriptor;
    // Swapping contents keeps the address of link->descriptor valid. From here on, fresh holds the
    // old contents, and the swaps below hand the names, lock file and plugin back to the record
    // that stays.
    std::swap(*descriptor, *fresh);
    std::swap(descriptor->fileName, fresh->fileName);
    std::swap(descriptor->logName, fresh->logName);
    std::swap(descriptor->lockFile, fresh->lockFile);
    std::swap(descriptor->plugin, fresh->plugin);
    descriptor->directWrite = fresh->directWrite;
    // This asks whether the old contents had an asRead, since fresh holds them now; if so, the new
    // contents are remembered in the same way.
    if (fresh->asRead != nullptr) {
        DescriptorRemember(descriptor);
    }
    DescriptorFree(fresh);
    return DISKLIB_SUCCESS;
}

// The extents learn the new path before the descriptor moves. If either step fails, the extents
// that already took the new path are told the old one again, and the caller gets the error of the
// step that failed.
DiskLibError DiskLinkMoveDescriptor(DiskLink* link, const char* oldPath, const char* newPath) {
    const DiskLinkLock lock(link);
    const auto tellExtents = [&](const char* path, const Extent* end) {
        for (Extent* extent = link->extents; extent != end; extent = extent->next) {
            ExtentInfo info = {};
            info.descriptorPath = path;
            const DiskLibError error = ExtentSetInfo(extent, &info);
            if (!DiskLibOk(error)) {
                return std::pair(error, extent);
            }
        }
        // The cast gives both returns the same pair type, which the deduced return type of the
        // lambda requires.
        return std::pair(DISKLIB_SUCCESS, static_cast<Extent*>(nullptr));
    };
    auto [error, failed] = tellExtents(newPath, nullptr);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to update extent info with new descriptor '%s': %s", newPath,
                 DiskLib_Err2String(error));
    } else {
        error = DescriptorMove(link->descriptor, oldPath, newPath);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to move descriptor %s: %s", oldPath,
                     DiskLib_Err2String(error));
        }
    }
    if (!DiskLibOk(error)) {
        // The walk stops before the failed extent: if the second of three refused, the first alone
        // is told again. After a failed move, failed is null and the walk covers them all. Errors
        // of this way back are ignored in favour of the first one.
        tellExtents(oldPath, failed);
    }
    return error;
}

// Keeps the recorded resume sector when the recorded destination is this one. A missing entry or
// one without digits reads as 0, which means there is nothing to resume.
void DiskLinkUpdateConsolidateInfo(DiskLink* link, const char* destination) {
    const Owned<char> sector = DiskLinkValue(link, "resumeConsolidateSector");
    link->resumeConsolidateSector = sector != nullptr ? strtoull(sector.get(), nullptr, 10) : 0;
    if (link->resumeConsolidateSector == 0) {
        return;
    }
    const Owned<char> recorded = DiskLinkValue(link, "consolidateDestFileName");
    if (recorded != nullptr && strcmp(recorded.get(), destination) == 0) {
        return;
    }
    // The link forgets the sector first, so a database that can't be updated costs a log line and
    // this consolidation still starts from 0.
    link->resumeConsolidateSector = 0;
    const DiskLibError error = DiskLinkDDBSet(link, "resumeConsolidateSector", "0", false);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to clear DDB resume consolidate sector: %s",
                 DiskLib_Err2String(error));
    }
}

uint64_t DiskLinkGetResumeConsolidateSector(const DiskLink* link) {
    return link->resumeConsolidateSector;
}

void DiskLinkSetResumeConsolidateSector(DiskLink* link, uint64_t sector) {
    link->resumeConsolidateSector = sector;
}

// Needs a link with a parent attached. Equal IDs return before any write.
DiskLibError DiskLinkFollowParent(DiskLink* link) {
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    const uint32_t old = descriptor->parentCID;
    const uint32_t contentID = link->parent->descriptor->CID;
    if (old == contentID) {
        return DISKLIB_SUCCESS;
    }
    descriptor->parentCID = contentID;
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        // With the old ID back in place, the next call sees the difference again and retries
        // instead of returning early.
        descriptor->parentCID = old;
    }
    return error;
}
