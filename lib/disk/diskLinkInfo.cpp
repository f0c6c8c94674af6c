// What a link tells about itself, and changes of its identity.
#include <strings.h>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLinkLockInt.h"
#include "object/objLib.h"
#include "platform/cryptoSector.h"

namespace {

// Gathers what a link's descriptor, its database and its extents say into one DiskLinkInfo, and
// takes such a record back to change the link. DiskLinkSetInfo compares the record with the
// descriptor and writes when something differs. DiskLinkUpdateContentID reads a record, puts a new
// content ID into it and sets it again. The attach check reads the parent the same way and may
// correct the parent ID in the child. The lock is taken inside these steps, not across a whole
// content ID update.
constexpr char parentHintKey[] = "nativeParentHint";
constexpr char parentCIDKey[] = "nativeParentCID";
constexpr char digestFileKey[] = "digestFilename";
constexpr char immutableLengthKey[] = "immutableLength";
constexpr char alternateCIDKey[] = "alternateParentCID";

// An empty text becomes null, so readers of the copy have one case for "not set". The caller frees
// the copy.
char* CopyOrNull(const char* text) {
    return text != nullptr && *text != '\0' ? UtilSafeStrdup0(text) : nullptr;
}

// Null equals only null; an empty string is a different value.
bool Same(const char* a, const char* b) {
    return a == nullptr || b == nullptr ? a == b : strcmp(a, b) == 0;
}

// A number of the database in the given base; 0 when it is absent or isn't one.
uint64_t ReadNumber(const DDB* ddb, const char* key, int base) {
    const Owned<char> text(DDBGet(ddb, key));
    if (text == nullptr) {
        return 0;
    }
    char* end = nullptr;
    const uint64_t value = strtoull(text.get(), &end, base);
    // No digit was consumed. Text after the digits is accepted, so "128abc" in base 10 gives 128;
    // "0000001f" in base 16 gives 31.
    if (end == text.get()) {
        Log("DISKLIB-LINK  : %s: %s = '%s' (didn't parse!)\n", "DiskLinkGetInfo", key, text.get());
        return 0;
    }
    return value;
}

// Extent infos belong to the record once they are pushed. After a failure the caller frees those
// gathered so far with DiskLinkFreeInfo.
DiskLibError AddExtentInfos(const DiskLink* link, DiskLinkInfo* info) {
    const uint32_t grain = static_cast<uint32_t>(ReadNumber(link->descriptor->ddb, "grain", 10));
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next) {
        ExtentInfo* one = nullptr;
        const DiskLibError error = ExtentGetInfo(extent, &one);
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to get extent info: %s", DiskLib_Err2String(error));
            return error;
        }
        one->capacity = extent->params.size;
        one->access = extent->params.access;
        // An extent that doesn't know its grain size gets the one from the link's database, which
        // is 0 if there is no such entry.
        if (one->grainSize == 0) {
            one->grainSize = grain;
        }
        info->extents.push_back(one);
    }
    return DISKLIB_SUCCESS;
}

// All objects of a link are of one type; the first real one speaks for them. A link without any
// takes what its first extent tells.
DiskLibError AddObjParams(const DiskLink* link, DiskLinkInfo* info) {
    // Borrowed from one of the extent infos; the record gets its own copy at the end.
    const ObjExtParams* params = nullptr;
    for (const ExtentInfo* extent : info->extents) {
        // Zero extents and those without parameters have no say in the comparison of types.
        if (extent->type == EXTENT_ZERO || extent->objParams == nullptr) {
            continue;
        }
        if (params == nullptr) {
            params = extent->objParams;
        } else if (params->objType != extent->objParams->objType) {
            LINK_LOG(logError, "Disk extents backed by different object types.");
            return DISKLIB_INVALIDDISK;
        }
    }
    if (params == nullptr && !info->extents.empty()) {
        params = info->extents.front()->objParams;
    }
    if (params == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // For an info-only link the type is all that is passed on; the other fields stay zero.
    if ((link->openFlags & OPEN_INFO_ONLY) != 0) {
        info->objParams = static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams)));
        info->objParams->objType = params->objType;
        return DISKLIB_SUCCESS;
    }
    return DiskLib_CopyObjExtParams(params, &info->objParams);
}

// Replaces a text of the descriptor; whether it was another one.
bool Replace(char** place, const char* text) {
    // Also covers a text that is the very string in place: it returns here, before the free below
    // would take it away.
    if (Same(*place, text)) {
        return false;
    }
    free(*place);
    *place = CopyOrNull(text);
    return true;
}

bool ReplaceEntry(DDB* ddb, const char* key, const char* text) {
    const Owned<char> current(DDBGet(ddb, key));
    if (Same(current.get(), text)) {
        return false;
    }
    // The text goes through "%s" because DDBSet takes a format; a percent sign in a file name
    // would otherwise be read as a conversion.
    DDBSet(ddb, key, "%s", text);
    return true;
}

// Both arguments must have exactly the same type, as T is deduced from each.
template <typename T>
bool ReplaceNumber(T* place, T value) {
    const bool differs = *place != value;
    *place = value;
    return differs;
}

// Texts that could not be read back would cost the disk: refuse them before anything changes.
bool IsStorable(const DiskLinkInfo* info) {
    const auto storable = [](const char* text) {
        return text == nullptr || DescriptorIsValueStorable(text);
    };
    return storable(info->parentFileNameHint) && storable(info->nativeParentHint) &&
           storable(info->digestFilename);
}

// Lets the extents take over what concerns them, and follows the names that they have then.
DiskLibError UpdateExtents(DiskLink* link, const DiskLinkInfo* info, bool* changed) {
    Descriptor* descriptor = link->descriptor;
    int32_t i = 0;
    for (Extent* extent = link->extents; extent != nullptr; extent = extent->next, i++) {
        // The record may list fewer extents than the link has. Those beyond its end aren't given
        // an info, but their lines are still compared.
        ExtentInfo* one =
            static_cast<size_t>(i) < info->extents.size() ? info->extents[i] : nullptr;
        if (one != nullptr) {
            // The link's content ID goes into each extent's info before the extent sees it. The
            // record is const, but the infos it points to are changed here.
            one->contentID = info->cid;
            const DiskLibError error = ExtentSetInfo(extent, one);
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        // Asked for after ExtentSetInfo, so that the line already shows what the extent took over.
        const Owned<char> line = ExtentGetLine(extent);
        // Types that don't tell their line leave it as it is.
        if (i < descriptor->numExtents && *line != '\0') {
            *changed |= Replace(&descriptor->extents[i].text, line.get());
        }
    }
    return DISKLIB_SUCCESS;
}

// Asks the object library whether the parent's object can be attached below a child. Parents not
// opened for I/O and objects of other types than OBJ_TYPE_BREL pass without the question.
DiskLibError CheckObjectsAttachable(DiskLink* parent, const DiskLinkInfo* info,
                                    const DiskLink* child) {
    const bool forIO = (parent->openFlags & (OPEN_NOIO | OPEN_INFO_ONLY)) == 0;
    if (!forIO || info->objParams == nullptr || info->objParams->objType != OBJ_TYPE_BREL) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> abandoned(DDBGet(parent->descriptor->ddb, "consolidateAbandonedFile"));
    if (abandoned != nullptr || (parent->openOptions & DISKLIB_LINK_IS_ABANDONED) != 0) {
        // Set before the query, which gets these parameters and has to see that the parent was
        // abandoned. Either the database entry or the open option is enough.
        info->objParams->backEndFlags = OBJ_PARENT_ABANDONED;
    }
    bool capable = false;
    const ObjLibError error = ObjLib_IsCapabilitySupportedByObjID(
        nullptr, info->objParams, "isAttachedAsParentPossible", &capable);
    if (error == OBJLIB_SUCCESS && capable) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LINK  :%s: can't attach %s as the parent of disk %s.\n", __func__,
        parent->descriptor->logName, child->descriptor->logName);
    // A parent opened with filler extents is let through in spite of the refusal, which is logged
    // all the same.
    return (parent->openFlags & OPEN_FILLER_EXTENTS) != 0 ? DISKLIB_SUCCESS
                                                          : DISKLIB_PARENT_NOTALLOWED;
}

// A child may also name the content ID that its parent was about to get when an operation on both
// was interrupted.
DiskLibError AcceptAlternateCID(DiskLink* child, uint32_t parentCID) {
    const DiskLinkLock lock(child);
    Descriptor* descriptor = child->descriptor;
    const Owned<char> alternate(DDBGet(descriptor->ddb, alternateCIDKey));
    // The entry is hexadecimal: "0000001f" accepts a parent with the ID 31. A missing entry or
    // another ID is the plain mismatch that the caller logs.
    if (alternate == nullptr || strtoul(alternate.get(), nullptr, 16) != parentCID) {
        return DISKLIB_CID_MISMATCH;
    }
    const uint32_t old = descriptor->parentCID;
    // Set before the read-only check, so that even a child that can't be written matches its
    // parent in memory.
    descriptor->parentCID = parentCID;
    if ((child->openFlags & OPEN_RDONLY) != 0) {
        return DISKLIB_SUCCESS;  // repaired for good by the next one who may write
    }
    // The entry goes in the same write that stores the new parent ID, so the file doesn't keep an
    // alternate that has been used up.
    DDBEntryRemove(descriptor->ddb, alternateCIDKey);
    descriptor->changed = true;
    const DiskLibError error = DescriptorWrite(descriptor, child->extents, false);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to set child link info: %s", DiskLib_Err2String(error));
        // Memory goes back to the old ID and the alternate entry together, so that a later attempt
        // finds the same state and can accept the parent again.
        descriptor->parentCID = old;
        DDBSet(descriptor->ddb, alternateCIDKey, "%s", alternate.get());
        return error;
    }
    LINK_LOG(logInfo,
             "Content ID mismatch (parentCID %08X != %08x) but parentCID == alternateParentCID "
             "-- parentCID has been set to %08x. Disk open should not fail.",
             parentCID, old, parentCID);
    return DISKLIB_SUCCESS;
}

}  // namespace

// On success the caller owns the record and frees it with DiskLinkFreeInfo. On failure *result
// isn't set.
DiskLibError DiskLinkGetInfo(DiskLink* link, DiskLinkInfo** result) {
    const DiskLinkLock lock(link);
    const Descriptor* descriptor = link->descriptor;
    const DDB* ddb = descriptor->ddb;
    auto* info = new DiskLinkInfo();
    DiskLibError error = AddExtentInfos(link, info);
    if (DiskLibOk(error)) {
        error = AddObjParams(link, info);
    }
    if (!DiskLibOk(error)) {
        DiskLinkFreeInfo(info);
        return error;
    }
    info->fileName = UtilSafeStrdup0(descriptor->fileName);
    info->trackFileName = CopyOrNull(link->trackFileName);
    info->encodingExplicit = descriptor->encodingExplicit;
    info->encoding = descriptor->encoding;
    info->capacity = link->capacity;
    info->createType = descriptor->createType;
    info->parentFileNameHint = CopyOrNull(descriptor->parentFileNameHint);
    info->nativeParentHint = DDBGet(ddb, parentHintKey);
    info->digestFilename = DDBGet(ddb, digestFileKey);
    info->digestType = DDBGet(ddb, "digestType");
    // Where the content ID comes from depends on the create type: types with the legacy ID report
    // 0, the legacy types that DiskLib_IsGarn picks take it from their first extent and so need
    // one, and the rest use the descriptor's own.
    if (DiskLib_UseLegacyCID(descriptor->createType)) {
        info->cid = 0;
    } else if (DiskLib_IsLegacy(descriptor->createType) && DiskLib_IsGarn(descriptor->createType)) {
        info->cid = info->extents.front()->contentID;
    } else {
        info->cid = descriptor->CID;
    }
    info->parentCID = descriptor->parentCID;
    info->nativeParentCID = static_cast<uint32_t>(ReadNumber(ddb, parentCIDKey, 16));
    const Owned<char> deletable(DDBGet(ddb, "deletable"));
    // A disk without the entry is deletable; any value but "true", in whatever case, makes it not
    // so.
    info->deletable = deletable == nullptr || strcasecmp(deletable.get(), "true") == 0;
    info->immutableLength = ReadNumber(ddb, immutableLengthKey, 10);
    info->keyID = descriptor->keyID;
    if (descriptor->cipher != nullptr) {
        // The record holds a reference of its own, which DiskLinkFreeInfo releases.
        info->cipherCtx = CryptoSector_CipherCtxGrab(descriptor->cipher);
    }
    info->encrypted = descriptor->type == DESCRIPTOR_ENCRYPTED;
    info->hasKeySafe = descriptor->keySafe != nullptr;
    info->version = descriptor->version;
    *result = info;
    return DISKLIB_SUCCESS;
}

// Also gets half-filled records when DiskLinkGetInfo fails, so a pointer member added to the
// record has to start as null and be freed here.
void DiskLinkFreeInfo(DiskLinkInfo* info) {
    if (info == nullptr) {
        return;
    }
    for (ExtentInfo* extent : info->extents) {
        ExtentInfoFree(extent);
    }
    for (char* text : {info->fileName, info->trackFileName, info->parentFileNameHint,
                       info->nativeParentHint, info->digestFilename, info->digestType}) {
        free(text);
    }
    DiskLib_FreeObjExtParams(&info->objParams);
    CryptoSector_CipherCtxRelease(info->cipherCtx);
    delete info;
}

// Null or 0 leaves the native parent hint, native parent ID, immutable length and digest name as
// they are, so they can't be removed this way. The parent file name hint, by contrast, is cleared
// by null. All changes go out in one write at the end.
DiskLibError DiskLinkSetInfo(DiskLink* link, const DiskLinkInfo* info) {
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (!IsStorable(info)) {
        return DISKLIB_INVAL;
    }
    bool changed = false;
    const DiskLibError error = UpdateExtents(link, info, &changed);
    if (!DiskLibOk(error)) {
        return error;
    }
    changed |= Replace(&descriptor->parentFileNameHint, info->parentFileNameHint);
    if (info->nativeParentHint != nullptr) {
        changed |= ReplaceEntry(descriptor->ddb, parentHintKey, info->nativeParentHint);
    }
    if (info->nativeParentCID != 0) {
        // Eight hex digits and the terminator; 31 becomes "0000001f". The fixed width keeps the
        // comparison as text equal to one of numbers.
        char text[9];
        snprintf(text, sizeof text, "%08x", info->nativeParentCID);
        changed |= ReplaceEntry(descriptor->ddb, parentCIDKey, text);
    }
    if (info->immutableLength != 0) {
        const std::string length = std::to_string(info->immutableLength);
        changed |= ReplaceEntry(descriptor->ddb, immutableLengthKey, length.c_str());
    }
    if (info->digestFilename != nullptr) {
        changed |= ReplaceEntry(descriptor->ddb, digestFileKey, info->digestFilename);
    }
    changed |= ReplaceNumber(&descriptor->createType, info->createType);
    // Looks at the type just taken over, so the new type decides whether the ID applies.
    // DiskLinkGetInfo reports 0 for legacy-ID types, and that 0 must not replace the stored one.
    if (!DiskLib_UseLegacyCID(descriptor->createType)) {
        changed |= ReplaceNumber(&descriptor->CID, info->cid);
    }
    changed |= ReplaceNumber(&descriptor->parentCID, info->parentCID);
    changed |= ReplaceNumber(&descriptor->keyID, info->keyID);
    LINK_LOG(logDetail + 1, "descFileName : %s changed : %s.", descriptor->logName,
             changed ? "TRUE" : "FALSE");
    // A change still pending from before is written too, even if the record brings nothing new.
    if (!changed && !descriptor->changed) {
        return DISKLIB_SUCCESS;
    }
    descriptor->changed = true;
    return DescriptorWrite(descriptor, link->extents, false);
}

// A contentID of 0 asks for a generated one, made from the old ID and the parent's. The database
// entries are set first and DiskLinkSetInfo comes last; an error in one step skips the following
// ones.
DiskLibError DiskLinkUpdateContentID(DiskLink* link, uint32_t contentID) {
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const uint32_t old = info->cid;
    info->cid = contentID != 0 ? contentID : DiskLibGenerateContentID(old, info->parentCID);
    char longID[33];
    DiskLibGenerateLongContentID(info->cid, longID);
    error = DiskLinkDDBSet(link, "longContentID", longID, true);
    if (DiskLibOk(error)) {
        char* text = nullptr;
        DiskLinkDDBGet(link, "resumeConsolidateSector", &text);
        const Owned<char> sector(text);
        // The entry is reset only if it holds a number other than 0, so a descriptor without it
        // doesn't gain one.
        if (sector != nullptr && strtoull(sector.get(), nullptr, 0) != 0) {
            error = DiskLinkDDBSet(link, "resumeConsolidateSector", "0", true);
        }
    }
    if (DiskLibOk(error)) {
        // Exchanged in one step, which leaves 0 in the link while the descriptor is written and
        // keeps the old value for the way back.
        const uint64_t resumeSector = link->resumeConsolidateSector.exchange(0);
        error = DiskLinkSetInfo(link, info);
        if (!DiskLibOk(error)) {  // the next write tries again, before it changes data
            link->resumeConsolidateSector = resumeSector;
        }
    }
    if (DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "CHAIN ", "old=0x%x, new=0x%x (%s)", old, info->cid, longID);
    } else {
        DISKLIB_LOG(logError, "CHAIN ", "link set info failed: %s", DiskLib_Err2String(error));
    }
    DiskLinkFreeInfo(info);
    return error;
}

// Success means that the child may be opened on top of this parent. The checks run from capacity
// through object and create type to the content IDs, and the last of them may update the child's
// descriptor.
DiskLibError DiskLinkIsAttachPossible(DiskLink* parent, DiskLink* child) {
    if (parent->capacity != child->capacity) {
        LINK_LOG(logError, "Capacities of the links differ (%lu != %lu).", parent->capacity,
                 child->capacity);
        return DISKLIB_CAPACITY_MISMATCH;
    }
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(parent, &info);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get parent CID: %s", DiskLib_Err2String(error));
        return error;
    }
    // Both values are copied out because the record is freed before they are used.
    const uint32_t parentCID = info->cid;
    const DiskLibCreateType parentType = info->createType;
    error = CheckObjectsAttachable(parent, info, child);
    DiskLinkFreeInfo(info);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (!DiskLib_AllowedAsParent(parentType)) {
        LINK_LOG(logError, "base disk type %s not allowed as parent.",
                 DiskLib_CreateTypeStr(parentType));
        return DISKLIB_PARENT_NOTALLOWED;
    }
    const uint32_t expected = child->descriptor->parentCID;
    // A child that names no parent is the root of a chain itself.
    if (expected == DISKLIB_NO_PARENT) {
        LINK_LOG(logError, "Cannot attach 2 root links.");
        return DISKLIB_ATTACH_ROOTLINK;
    }
    // The usual case: the child names the parent's present ID, and its descriptor isn't touched.
    if (expected == parentCID) {
        return DISKLIB_SUCCESS;
    }
    error = AcceptAlternateCID(child, parentCID);
    // Only the mismatch is logged here, with the ID the child named before; a failed write was
    // already logged by AcceptAlternateCID.
    if (error == DISKLIB_CID_MISMATCH) {
        LINK_LOG(logError, "Content ID mismatch (parentCID %08x != %08x) '%s' '%s'.", expected,
                 parentCID, parent->descriptor->logName, child->descriptor->logName);
    }
    return error;
}
