// Replacing a disk by a copy of itself in another format.
#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNamesInt.h"
#include "io/file.h"
#include "lifecycle/diskLibRenameInt.h"
#include "object/keySafeUserRing.h"

// Converts a disk by writing a complete copy under a temporary name and then swapping that copy
// into the source's place. A start call opens and locks the source, copies it and hands back a
// context; a commit or a cancel then takes that context and frees it. The context carries what the
// second step needs: both names, clones of both key rings and the content ID by which commit
// notices that the source was written to in between. During the swap the old disk waits under a
// suffixed name, and a later start that can't open the disk uses those names to undo a swap that
// was cut short. Re-encryption builds a creation record of its own and then takes the same path.
struct DiskLibConvertContext {
    std::string source;
    std::string copy;
    OwnedKeySafeUserRing sourceRing;
    OwnedKeySafeUserRing copyRing;
    uint32_t contentID;  // of the source when it was copied
};

namespace {

constexpr uint32_t ownIdentity = 0x2;  // for DiskLib_DBCopyIgnoreKey: the disk keeps its UUID
constexpr uint64_t defaultGrain = 128;
// Recovery finds a half-moved disk by this suffix alone, so a different value would strand disks
// whose conversion was killed under the old one.
constexpr char asideSuffix[] = "-convertold";  // the old disk while the new one takes its place

// Logs and hands the same error back, so that a caller can report and return in one statement.
DiskLibError Failed(DiskLibError error, const char* path, const char* what) {
    Log("DISKLIB-MIGRATE   : \"%s\" : failed to convert (%d) %s.\n", path, error, what);
    return error;
}

// A null ring isn't an error: the copy is then empty and the result is success.
DiskLibError CloneRing(const KeySafeUserRing* ring, OwnedKeySafeUserRing* copy) {
    KeySafeUserRing* result = nullptr;
    const KeySafeError error =
        ring != nullptr ? KeySafeUserRing_Clone(ring, &result) : KEYSAFE_ERROR_SUCCESS;
    copy->reset(result);
    return error == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                          : DiskLib_MakeError(DISKLIB_KEYSAFE, error);
}

// Types that aren't listed are refused before the disk is even opened. Custom is accepted because
// TemporaryRecord can give each of its extents a new name.
bool CanConvertTo(DiskLibCreateType type) {
    switch (type) {
        case DISKLIB_CREATE_CUSTOM:
        case DISKLIB_CREATE_MONOLITHIC_SPARSE:
        case DISKLIB_CREATE_MONOLITHIC_FLAT:
        case DISKLIB_CREATE_LEGACY_SPARSE:
        case DISKLIB_CREATE_TWOGB_SPARSE:
        case DISKLIB_CREATE_TWOGB_FLAT:
        case DISKLIB_CREATE_STREAM_OPTIMIZED:
            return true;
        default:
            return false;
    }
}

DiskLibError CheckSpace(DiskLibHandle source, const DiskLibInfo* info,
                        const DiskLibCreateParam* param) {
    uint64_t needed = info->capacity * DISKLIB_SECTOR_SIZE;
    // A flat copy takes the full capacity whatever the source holds. For other types the figure is
    // replaced by the space that the source's bottom link uses.
    if (!DiskLib_IsFlat(param->createType)) {
        const DiskLibError error = DiskLib_BottomLinkSpaceUsed(source, false, &needed);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    const uint64_t free = File_GetFreeSpace(param->fileName, false);
    return free < needed || free - needed < diskLibMiscOptions.spaceReserveSectors
               ? DISKLIB_NOSPACE
               : DISKLIB_SUCCESS;
}

// What the source says of itself, where a copied link has only taken what describes its data.
DiskLibError DescribeLink(DiskLibHandle source, const char* copyName, KeySafeUserRing* ring) {
    DiskLink* link = source->chain->links;
    DiskLibHandle copy = nullptr;
    DiskLibInfo* record = nullptr;
    // Opened without I/O, since only the descriptor's entries and the info are changed here, not
    // the data.
    DiskLibError error = DiskLib_OpenWithInfo(copyName, OPEN_NOIO, ring, &copy, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    const Owned<char*> keys(DiskLinkDDBEnum(link));
    // The loop goes on after an error, because each key string is owned separately and is freed
    // only when its turn comes. After a failure the remaining rounds do nothing but free.
    for (char** next = keys.get(); next != nullptr && *next != nullptr; next++) {
        const Owned<char> key(*next);
        if (!DiskLibOk(error) || DiskLib_DBCopyIgnoreKey(key.get(), ownIdentity)) {
            continue;
        }
        char* text = nullptr;
        error = DiskLinkDDBGet(link, key.get(), &text);
        // Owned before the error is looked at, so the text is freed on each way out of the round.
        // A key without a value is passed over.
        const Owned<char> value(text);
        if (DiskLibOk(error) && value != nullptr) {
            error = DiskLibDBSet(copy, key.get(), value.get(), false, true);
        }
    }
    if (DiskLibOk(error)) {
        // The info frees its hint when it goes, so the old string is released and a duplicate put
        // in, rather than a pointer into the source's descriptor.
        free(info->parentFileNameHint);
        info->parentFileNameHint = UtilSafeStrdup0(link->descriptor->parentFileNameHint);
        error = DiskLib_SetInfo(copy, info.get());
    }
    // The copy is closed after a failure too. The earlier error wins, and a close error is
    // reported only when all else went well.
    const DiskLibError closeError = DiskLib_Close(copy);
    return DiskLibOk(error) ? closeError : error;
}

// The record for the copy, with names of its own.
class TemporaryRecord {
public:
    // The record keeps a pointer into the caller's string, so that string must outlive it and stay
    // unmodified. Convert passes the context's copy name, which meets this.
    TemporaryRecord(const DiskLibCreateParam* source, std::string* name) : param(*source) {
        param.fileName = name->data();
        param.ddbCopyMask |= ownIdentity;
        if (param.crypto != nullptr) {
            // New crypto parameters force the changed-configuration path in Convert, even if the
            // caller didn't set the flag.
            param.flags |= CREATE_CHANGE_CONFIG | CREATE_NO_FILTERS;
        }
        // Other types need no extent list of their own. A custom one would otherwise still name
        // the caller's backing files, so the array is copied and each entry gets a generated name.
        if (param.createType != DISKLIB_CREATE_CUSTOM || param.extents == nullptr) {
            return;
        }
        extents.assign(param.extents, param.extents + param.numExtents);
        for (uint32_t i = 0; i < extents.size(); i++) {
            names.emplace_back(DiskLibGenerateName(name->c_str(), i, "c"));
            extents[i].backingFile = names.back().get();
        }
        // Set last, once the vector has its final size: growing it later would leave this pointer
        // dangling.
        param.extents = extents.data();
    }

    DiskLibCreateParam param;

private:
    std::vector<DiskLibExtentCreateParam> extents;
    std::deque<Owned<char>> names;
};

DiskLibError Convert(DiskLibHandle source, const DiskLibInfo* info,
                     const DiskLibCreateParam* target, KeySafeUserRing* sourceRing,
                     DiskLibProgressFunc progress, void* progressData,
                     DiskLibConvertContext* context) {
    const char* path = context->source.c_str();
    TemporaryRecord record(target, &context->copy);
    DiskLibCreateParam* param = &record.param;
    KeySafeUserRing* copyRing = sourceRing;
    // Without a configuration change the copy shares the source's keys. With one it has the ring
    // of the new crypto parameters, or none if there are no such parameters.
    if ((param->flags & CREATE_CHANGE_CONFIG) != 0) {
        copyRing = param->crypto != nullptr ? param->crypto->userRing : nullptr;
    }
    if (File_Exists(param->fileName)) {  // of a conversion that was never finished
        Log("DISKLIB-MIGRATE   : Convert: temporary target disk '%s' already exists. Removing.\n",
            param->fileName);
        const DiskLibError error = DiskLib_Unlink(param->fileName, sourceRing);
        // The leftover may have been written with either ring, so both are tried. If both fail,
        // the error of the first attempt is returned.
        if (!DiskLibOk(error) && !DiskLibOk(DiskLib_Unlink(param->fileName, copyRing))) {
            return Failed(error, path, "Couldn't remove the temporary disk");
        }
    }
    DiskLibError error = CheckSpace(source, info, param);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Not enough disk space for conversion");
    }
    const DiskLink* link = source->chain->links;
    const bool child = link->descriptor->parentCID != DISKLIB_NO_PARENT;
    // Keeping the keys needs its own copy routine. Otherwise a disk with a parent is cloned as a
    // child, so that it stays a link instead of taking in its parent's data.
    if ((param->flags & CREATE_CHANGE_CONFIG) == 0) {
        error = DiskLibCopyKeepingKeys(source, param, sourceRing, false, progress, progressData);
    } else {
        error = child ? DiskLib_CloneChild(source, param, progress, progressData)
                      : DiskLib_Clone(source, param, progress, progressData);
    }
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Clone failed");
    }
    if (child) {
        error = DescribeLink(source, param->fileName, copyRing);
    }
    // Read when the source was opened, before the copying. Commit compares it with the disk's ID
    // at that time.
    context->contentID = info->CID;
    if (DiskLibOk(error)) {
        // The context outlives this call, so it keeps clones and the caller may free its rings
        // after the start.
        error = CloneRing(sourceRing, &context->sourceRing);
    }
    if (DiskLibOk(error)) {
        error = CloneRing(copyRing, &context->copyRing);
    }
    if (!DiskLibOk(error)) {
        // The caller gets no context after a failure and so couldn't cancel; the finished copy has
        // to be removed here.
        DiskLib_Unlink(param->fileName, copyRing);
        return Failed(error, path, "Couldn't describe the new disk");
    }
    return DISKLIB_SUCCESS;
}

// A conversion that was killed before it had deleted the old disk leaves that. It may have had
// another key.
bool RemoveLeftover(const DiskLibConvertContext* context, const std::string& path) {
    return DiskLibOk(DiskLib_Unlink(path.c_str(), context->sourceRing.get())) ||
           DiskLibOk(DiskLib_Unlink(path.c_str(), context->copyRing.get()));
}

// The files of a disk, as its descriptor names them: some may be missing.
std::vector<std::string> DataFiles(const std::string& path, KeySafeUserRing* ring) {
    DiskLibOpenParam request = {};
    request.fileName = path.c_str();
    request.flags = OPEN_NOIO | OPEN_RDONLY;
    request.cryptoParams = ring;
    Descriptor* descriptor = nullptr;
    std::vector<std::string> names;
    // A missing or unreadable descriptor gives an empty list, which callers treat as having
    // nothing to move.
    if (!File_Exists(path.c_str()) ||
        !DiskLibOk(DescriptorOpen(&request, nullptr, &descriptor, nullptr))) {
        return names;
    }
    // With "/vm/a.vmdk" the last slash is at 3, so the first 4 characters, "/vm/", are kept.
    // Without a slash rfind gives npos, and adding 1 wraps to 0, which leaves an empty folder.
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        char* text = nullptr;
        DescriptorExtractExtentName(descriptor->extents[i].text, &text);
        const Owned<char> name(text);
        if (name != nullptr && *name.get() != '\0') {
            names.push_back(File_IsFullPath(name.get()) ? name.get() : folder + name.get());
        }
    }
    DescriptorFree(descriptor);
    return names;
}

// The name that a file of the old disk has when it isn't aside, or the other way round.
std::string OtherName(const std::string& name) {
    // The suffix has 11 characters: "a-convertold" has 12, so the first 1 is kept and gives "a".
    // Applied to "a" it gives "a-convertold" again.
    return name.ends_with(asideSuffix) ? name.substr(0, name.size() - strlen(asideSuffix))
                                       : name + asideSuffix;
}

// Files that were on their way to the disk's other name come back. Whether there were any.
bool CollectFiles(const std::vector<std::string>& files) {
    bool any = false;
    for (const std::string& name : files) {
        const std::string other = OtherName(name);
        // Moves a file only when its proper name is vacant, so an existing file isn't overwritten.
        // Running this again after another interruption is harmless for files already in place.
        if (!File_Exists(name.c_str()) && File_Exists(other.c_str())) {
            any |= File_Rename(other.c_str(), name.c_str()) == 0;
        }
    }
    return any;
}

// Gives the old disk its name back if a conversion was killed before the new one had it.
void TakeBack(const std::string& path, KeySafeUserRing* ring) {
    const std::string aside = path + asideSuffix;
    // First case: the descriptor still has its own name but some of its files had already moved.
    // Bringing back even one shows that the disk at this path is the old one.
    if (CollectFiles(DataFiles(path, ring))) {
        File_UnlinkIfExists(aside.c_str());  // only a descriptor: the files are back
        return;
    }
    // A new descriptor is empty until the files that it names are there.
    if (!File_Exists(aside.c_str()) ||
        (File_Exists(path.c_str()) && File_GetSize(path.c_str()) != 0)) {
        return;
    }
    Log("DISKLIB-MIGRATE   : Convert: '%s' is still '%s'. Renaming.\n", path.c_str(),
        aside.c_str());
    // Second case: the old descriptor is aside and names suffixed files. Those that hadn't got
    // their suffix yet are moved there first, so that the disk is whole before it is renamed.
    const std::vector<std::string> files = DataFiles(aside, ring);
    CollectFiles(files);
    for (const std::string& name : files) {
        // The suffixed file is there, so whatever has the plain name isn't the old disk's and
        // would block the rename below.
        if (name.ends_with(asideSuffix) && File_Exists(name.c_str())) {
            File_UnlinkIfExists(OtherName(name).c_str());  // of the copy
        }
    }
    if (File_Exists(aside.c_str())) {
        // Clears the empty descriptor out of the way, so that the old disk can have its name.
        File_UnlinkIfExists(path.c_str());
        DiskLib_Rename(aside.c_str(), path.c_str(), ring);
    }
}

// Puts the copy into the source's place. Until it is there the source is somewhere.
DiskLibError Replace(const DiskLibConvertContext* context) {
    const char* source = context->source.c_str();
    std::string aside = context->source + asideSuffix;
    // A leftover that neither ring can delete is left alone and a longer name is tried:
    // "a-convertold", then "a-convertold-convertold", until one is free.
    while (File_Exists(aside.c_str()) && !RemoveLeftover(context, aside)) {
        aside += asideSuffix;
    }
    DiskLibError error = DiskLib_Rename(source, aside.c_str(), context->sourceRing.get());
    // Only this error means that the type can't be renamed. Any other failure leaves the loop of
    // steps at once, with the copy not yet moved.
    const bool movable = error != DISKLIB_NOTSUPPORTED;
    if (!movable) {  // an old type, which has to go first
        error = DiskLib_Unlink(source, context->sourceRing.get());
    }
    if (!DiskLibOk(error)) {
        return Failed(error, source, "Failed to move the old disk");
    }
    error = DiskLib_Rename(context->copy.c_str(), source, context->copyRing.get());
    if (!DiskLibOk(error)) {
        Failed(error, source, "Failed to rename temp file");
        // The old disk can be put back only if it was moved aside. If it was deleted, the copy is
        // all that remains, and commit must keep it.
        if (movable) {
            DiskLib_Rename(aside.c_str(), source, context->sourceRing.get());
        }
        return error;
    }
    if (movable) {
        const DiskLibError unlinkError = DiskLib_Unlink(aside.c_str(), context->sourceRing.get());
        if (!DiskLibOk(unlinkError)) {  // the conversion itself is done
            Failed(unlinkError, source, "Couldn't remove the old disk");
        }
    }
    return DISKLIB_SUCCESS;
}

// Opens the source afresh and read-only. A disk that can't be opened or has no readable ID counts
// as a failure too, and stops the commit.
DiskLibError IsUnchanged(const DiskLibConvertContext* context) {
    DiskLibHandle handle = nullptr;
    DiskLibError error = DiskLib_Open(context->source.c_str(), OPEN_NOIO | OPEN_RDONLY,
                                      context->sourceRing.get(), &handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    uint32_t contentID = 0;
    error = DiskLib_GetContentID(handle, &contentID);
    DiskLib_Close(handle);
    return DiskLibOk(error) && contentID != context->contentID ? DISKLIB_CID_MISMATCH : error;
}

}  // namespace

DiskLibError DiskLib_ConvertStart(const char* path, KeySafeUserRing* ring,
                                  const DiskLibCreateParam* param, DiskLibProgressFunc progress,
                                  void* progressData, DiskLibConvertContext** result) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr || param == nullptr || result == nullptr ||
        !CanConvertTo(param->createType)) {
        return DISKLIB_INVAL;
    }
    *result = nullptr;
    DiskLibHandle source = nullptr;
    DiskLibInfo* record = nullptr;
    // Shared by both attempts. The lock keeps the source from changing while it is copied, and the
    // parents are opened along with it.
    const auto open = [&] {
        return DiskLib_OpenWithInfo(path, OPEN_PARENT | OPEN_LOCK | OPEN_RDONLY, ring, &source,
                                    &record);
    };
    DiskLibError error = open();
    if (!DiskLibOk(error)) {
        // An ordinary open comes first; recovery is tried only when that fails, and then the disk
        // gets one more chance.
        TakeBack(path, ring);
        error = open();
    }
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open disk and get info");
    }
    auto context = std::make_unique<DiskLibConvertContext>();
    context->source = path;
    context->copy = context->source + "-converttmp";
    error = Convert(source, info.get(), param, ring, progress, progressData, context.get());
    const DiskLibError closeError = DiskLib_Close(source);
    if (DiskLibOk(error) && !DiskLibOk(closeError)) {
        // Cancel deletes both the copy and the context, so ownership is released to it.
        DiskLib_ConvertCancel(context.release());
        return Failed(closeError, path, "Couldn't close the old disk");
    }
    if (DiskLibOk(error)) {
        *result = context.release();
    }
    return error;
}

// Uses up any context it is given, whether it succeeds or not; the caller mustn't cancel or commit
// it again.
DiskLibError DiskLib_ConvertCommit(DiskLibConvertContext* context) {
    if (context == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibError error = IsUnchanged(context);
    if (!DiskLibOk(error)) {
        Failed(error, context->source.c_str(), "The disk changed since it was copied");
        DiskLib_ConvertCancel(context);
        return error;
    }
    error = Replace(context);
    // The copy is thrown away only while something still exists under the source's name.
    if (!DiskLibOk(error) && File_Exists(context->source.c_str())) {
        DiskLib_ConvertCancel(context);
        return error;
    }
    delete context;  // without the source, the copy stays: it is the only one
    return error;
}

// Null is accepted. The copy is deleted with the ring it was written with, and the source isn't
// touched.
void DiskLib_ConvertCancel(DiskLibConvertContext* context) {
    if (context != nullptr) {
        DiskLib_Unlink(context->copy.c_str(), context->copyRing.get());
        delete context;
    }
}

DiskLibError DiskLib_ReencryptStart(const char* path, KeySafeUserRing* ring,
                                    DiskLibCryptoCreateParam* crypto,
                                    const DiskLibCreateParam* target, DiskLibProgressFunc progress,
                                    void* progressData, DiskLibConvertContext** context) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    const DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, ring, &handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open disk and get info");
    }
    DiskLib_Close(handle);
    // Without a target the disk's present type decides the shape of the result. From a target only
    // the type and, for two sparse types, the compression are used.
    const DiskLibCreateType kind = target != nullptr ? target->createType : info->topCreateType;
    // A disk with a parent becomes sparse even if a flat type was asked for, since a flat extent
    // has no way to leave blocks to the parent.
    const bool flat = DiskLib_IsFlat(kind) && info->parentCID == DISKLIB_NO_PARENT;
    DiskLibCreateParam param = {};
    param.hintFile = path;
    param.crypto = crypto;
    param.flags = CREATE_CHANGE_CONFIG | CREATE_NO_FILTERS;
    param.grainSize = defaultGrain;
    param.compressAlgorithm = info->extentValue;
    if (target != nullptr &&
        (kind == DISKLIB_CREATE_MONOLITHIC_SPARSE || kind == DISKLIB_CREATE_TWOGB_SPARSE)) {
        param.compressAlgorithm = target->compressAlgorithm;
    } else if (kind == DISKLIB_CREATE_STREAM_OPTIMIZED) {
        // The type itself isn't kept: the result is one of the four types below, and the
        // compression is what carries over.
        param.compressAlgorithm = COMPRESS_DEFLATE;
    }
    if (DiskLib_IsMonolithic(kind)) {
        param.createType = flat ? DISKLIB_CREATE_MONOLITHIC_FLAT : DISKLIB_CREATE_MONOLITHIC_SPARSE;
        param.allocType = flat ? DISKLIB_ALLOCATE_ON_DEMAND : DISKLIB_ALLOCATE_NONE;
    } else {
        param.createType = flat ? DISKLIB_CREATE_TWOGB_FLAT : DISKLIB_CREATE_TWOGB_SPARSE;
    }
    return DiskLib_ConvertStart(path, ring, &param, progress, progressData, context);
}

DiskLibError DiskLib_ReencryptCommit(DiskLibConvertContext* context) {
    // The context comes from an ordinary conversion, so the same check for changes and the same
    // swap apply.
    return DiskLib_ConvertCommit(context);
}

void DiskLib_ReencryptCancel(DiskLibConvertContext* context) {
    DiskLib_ConvertCancel(context);
}
