// Children that hold what is written after they were made, in a sparse extent over their parent.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "companion/diskLibBlockTrack.h"
#include "disk/changeTrackingInt.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorInt.h"
#include "disk/digestsInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"
#include "io/file.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibLayoutInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"
#include "system/err.h"

namespace {

// Creates a child with a sparse extent of its own over an existing parent, and completes its
// descriptor. DiskLibCreateChildSparse works on a copy of the caller's record: it checks parent,
// chain length and types, lays out and creates the files in Build, then opens the child through
// DiskLibPostCreateChild so that Describe can write parent hint, content IDs, digest and filters.
// The Parent struct carries what was read at the start through all these steps. Later steps rely
// on changes earlier ones made to the record, such as type, grain and capacity, so their order
// matters. If describing fails, the half-made files are deleted.
constexpr uint32_t mostLinks = 255;  // of a chain
// Goes along with DISKLIB_SUCCESS as an extra code: the child was made, but the chain is now full.
constexpr uint32_t linkLimitReached = 1;

// The parent as it is open: one of its links if it was opened alone.
struct Parent {
    DiskLibHandle handle;
    // Its capacity is replaced in CheckParent by what the descriptor says, so read it only after
    // that.
    OwnedDiskLibInfo info;
    OwnedChainInfo chain;
    uint32_t numLinks;  // down to the base, whether they are open or not

    // The links run from the newest at the front towards the base at the back. The list must not
    // be empty.
    const DiskLinkInfo* Top() const {
        return chain->links.front();
    }
};

DiskLibError ReadInfo(DiskLibHandle handle, OwnedDiskLibInfo* info, OwnedChainInfo* chain) {
    DiskLibInfo* record = nullptr;
    ChainInfo* chainRecord = nullptr;
    // One call fetches both records. They go to their owners before the error is looked at, so a
    // failure leaks nothing.
    const DiskLibError error = DiskLibGetInfo(handle, &record, false, false, &chainRecord);
    info->reset(record);
    chain->reset(chainRecord);
    return DiskLibOk(error)
               ? error
               : DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to get disk info: %s\n",
                               DiskLib_Err2String(error));
}

// Objects with snapshots of their own may not take a child beside those.
DiskLibError CheckObject(const Parent& parent, DiskLibCreateType childType) {
    const ObjExtParams* params = parent.info->objParams;
    bool native = false;
    bool sparse = false;
    // A disk without object parameters has no object that could object.
    if (params == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Both capabilities are asked for, and a failing query ends the check. It isn't taken as a no,
    // since a missing answer about native snapshots would let an unsuitable child through.
    for (const auto& [name, capable] :
         {std::pair("nativePossible", &native), std::pair("allowSparseChild", &sparse)}) {
        const ObjLibError error =
            ObjLib_IsCapabilitySupportedByObjID(nullptr, params, name, capable);
        if (error != OBJLIB_SUCCESS) {
            return DiskLibRefuse(DiskLib_MakeErrorFromObj(error),
                                 "DISKLIB-LIB_CREATE   : Failed to get the capability %s: %s\n",
                                 name, ObjLib_Err2String(error));
        }
    }
    // Refused in one case of four: the object can make native snapshots and doesn't allow a sparse
    // child.
    return !native || sparse
               ? DISKLIB_SUCCESS
               : DiskLibRefuse(
                     DISKLIB_INVAL,
                     "DISKLIB-LIB_CREATE   : %s cannot be a child of native snapshot capable "
                     "disk.\n",
                     DiskLib_CreateTypeStr(childType));
}

DiskLibError CountLinks(const DiskLibCreateParam* param, Parent* parent) {
    parent->numLinks = static_cast<uint32_t>(parent->chain->links.size());
    // The open links are the whole chain if the disk was opened with its parents, or if the last
    // link names no parent. Otherwise the rest has to be opened to be counted: one open link over
    // a parent with four gives five.
    if ((parent->handle->openFlags & OPEN_PARENT) != 0 ||
        parent->chain->links.back()->parentFileNameHint == nullptr) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    // The hint can be relative, as ParentHint writes it, so it is resolved against the disk's own
    // file name.
    DiskLibError error = DiskLib_GetParentFullPath(
        parent->Top()->fileName, parent->chain->links.back()->parentFileNameHint, &text);
    const Owned<char> path(text);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to get parent full path: %s\n",
                             DiskLib_Err2String(error));
    }
    DiskLibOpenParam request = {};
    request.fileName = path.get();
    // Opens the parent with all its own parents, so that numLinks covers everything below, but
    // read-only and without I/O, as just the count is wanted.
    request.flags = OPEN_NOIO | OPEN_PARENT | OPEN_RDONLY;
    // Uses the keys given for the child, if any, to open the links further down.
    request.cryptoParams = param->crypto != nullptr ? param->crypto->userRing : nullptr;
    DiskLibHandle rest = nullptr;
    DiskLibInfo* record = nullptr;
    error = DiskLibOpenInt(&request, false, true, &rest, &record, nullptr);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to open parent: %s\n",
                             DiskLib_Err2String(error));
    }
    parent->numLinks += static_cast<uint32_t>(info->numLinks);
    // An error on closing fails the whole check, although the count is complete by then.
    return DiskLib_Close(rest);
}

// Sees the child's type after a possible adjustment to the parent, but before monolithic sparse is
// turned into its split form. The first test that fails decides the message.
DiskLibError CheckTypes(DiskLibCreateType childType, DiskLibCreateType parentType) {
    const char* childName = DiskLib_CreateTypeStr(childType);
    const char* parentName = DiskLib_CreateTypeStr(parentType);
    if (!DiskLib_AllowedAsChildOf(childType, parentType)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : %s cannot be a child of %s.\n",
                             childName, parentName);
    }
    if (!DiskLib_AllowedAsParent(parentType)) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Type %s not allowed as parent.\n", parentName);
    }
    if (DiskLib_IsLegacy(childType) && !DiskLib_IsLegacy(parentType)) {
        return DiskLibRefuse(
            DISKLIB_INVAL,
            "DISKLIB-LIB_CREATE   : Type %s not allowed as child of legacy parent.\n", parentName);
    }
    return DISKLIB_SUCCESS;
}

DiskLibAdapterType AdapterOf(DiskLibHandle parent, DiskLibCreateType childType) {
    // The parent's adapter matters only for a legacy sparse child. Other types get IDE, and a
    // legacy child whose parent has no adapter entry gets 0.
    if (childType != DISKLIB_CREATE_LEGACY_SPARSE) {
        return DISKLIB_ADAPTER_IDE;
    }
    char* text = nullptr;
    DiskLib_DBGet(parent, "adapterType", &text);
    const Owned<char> name(text);
    return name != nullptr ? DiskLibStr2AdapterType(name.get()) : 0;
}

DiskLibError LayOut(DiskLibCreateParam* param, DiskLibLayout* layout) {
    // A grain outside the range becomes the smallest one, not the nearest: for seSparse, 4096
    // turns into 8 and not into 2048. The new value is stored in the record, from where
    // InheritKeys later writes it to the child's database.
    const auto clampGrain = [&](uint32_t smallest, uint32_t largest) {
        if (param->cowGran < smallest || param->cowGran > largest) {
            param->cowGran = smallest;
        }
        return DiskLibLayOutGarn(param, layout);
    };
    switch (param->createType) {
        // Serves monolithic sparse too, which arrives as this type with singleExtent set.
        case DISKLIB_CREATE_TWOGB_SPARSE:
            return DiskLibLayOutSplitSparse(param, layout);
        case DISKLIB_CREATE_STREAM_OPTIMIZED:
            DiskLibLayOutStreamOptimized(param, layout);
            return DISKLIB_SUCCESS;
        case DISKLIB_CREATE_LEGACY_SPARSE:
            return DiskLibLayOutLegacySparse(param, false, layout);
        case DISKLIB_CREATE_GARN_SPARSE:
            return clampGrain(1, 128);
        case DISKLIB_CREATE_SE_SPARSE:
            return clampGrain(8, 2048);
        case DISKLIB_CREATE_BREL_SPARSE:
            // Leaves no choice: the grain is 1, whatever the record asked for.
            return clampGrain(1, 1);
        default:
            return DiskLibRefuse(
                DISKLIB_NOTSUPPORTED,
                "DISKLIB-LIB_CREATE   : Creating children of type %s is not supported.\n",
                DiskLib_CreateTypeStr(param->createType));
    }
}

DiskLibError Build(const Parent& parent, DiskLibCreateParam* param) {
    ObjExtParams* made = nullptr;
    // Without object parameters from the caller, a set is derived from the parent and lent to the
    // record while the files are made.
    if (param->objParams == nullptr) {
        const DiskLibError error =
            DiskLib_CloneCreateObjExtParams(parent.info.get(), param->fileName, param->createType,
                                            0, nullptr, nullptr, param->flags, &made);
        if (!DiskLibOk(error)) {
            return DiskLibRefuse(
                error, "DISKLIB-LIB_CREATE   : Failed to get create clone object params: %s\n",
                DiskLib_Err2String(error));
        }
        param->objParams = made;
    }
    DiskLibError error = DISKLIB_INVAL;
    // Checked here because the parameters may come from the caller. The error stays DISKLIB_INVAL,
    // and no layout is started.
    if (!ObjLib_IsTypeValid(param->objParams->objType)) {
        Log("DISKLIB-LIB_CREATE   : Invalid object backing type '%u'.\n",
            param->objParams->objType);
    } else {
        Log("DISKLIB-LIB_CREATE   : Creating disk backed by '%s'.\n",
            ObjLib_Type2Str(param->objParams->objType));
        // The encoding comes from the parent's top link and not from the record, so that names are
        // stored the same way in both disks.
        DiskLibLayout layout(param, parent.Top()->encodingExplicit, parent.Top()->encoding);
        error = LayOut(param, &layout);
        if (DiskLibOk(error)) {
            error = layout.Create(nullptr, nullptr);
        }
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LIB_CREATE   : Failed to create child: %s\n", DiskLib_Err2String(error));
        }
    }
    // The lent set is freed and the pointer cleared, or the record would refer to freed memory in
    // Describe, which reads objParams to find the kind of notification.
    if (made != nullptr) {
        DiskLib_FreeObjExtParams(&made);
        param->objParams = nullptr;
    }
    return error;
}

// --- The new child's description

std::string DirectoryOf(const char* path) {
    char* text = nullptr;
    File_GetPathName(path, &text, nullptr);
    const Owned<char> directory(text);
    // The slash makes the prefix end at a folder: with "/a/vm/" a parent in "/a/vm2" isn't
    // mistaken for one that lies below.
    return std::string(directory.get()) + "/";
}

// How the child names its parent: from its own folder on, when the parent lies there or below, so
// that both can be moved together.
DiskLibError ParentHint(const char* childName, const char* parentName, std::string* hint) {
    // A plugin path isn't a path in the file system, so it is stored as it stands.
    if (DiskLibIsPluginPath(parentName)) {
        *hint = parentName;
        return DISKLIB_SUCCESS;
    }
    // Both are made full paths first, since a relative one and a full one can't be compared by
    // their beginnings.
    const Owned<char> child(File_FullPath(childName));
    const Owned<char> parent(File_FullPath(parentName));
    if (child == nullptr || parent == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Failed to get full path.\n");
    }
    const std::string directory = DirectoryOf(child.get());
    *hint = parent.get();
    // For a child /v/vm/c and a parent /v/vm/base/p the hint becomes "base/p"; for a parent
    // /v/other/p the full path stays.
    if (hint->starts_with(directory)) {
        hint->erase(0, directory.size());
    }
    return DISKLIB_SUCCESS;
}

DiskLibError InheritKeys(const Parent& parent, DiskLibHandle child,
                         const DiskLibCreateParam* param) {
    // The list of entries a child takes from its parent ends with a null pointer.
    for (const char* const* key = DatabaseKeysWith(DBKEY_CHILD); *key != nullptr; key++) {
        DiskLibDBCopyEntry(parent.handle, child, *key, false, true);
    }
    const bool hasGrain = param->createType == DISKLIB_CREATE_SE_SPARSE ||
                          param->createType == DISKLIB_CREATE_GARN_SPARSE;
    // Writes the grain that LayOut settled on, so this must come after Build. A seSparse child
    // asked for with 4096 gets the entry "8".
    if (hasGrain && param->cowGran != 0) {
        return DiskLibDBSet(child, "grain", std::to_string(param->cowGran).c_str(), false, true);
    }
    return DISKLIB_SUCCESS;
}

// The child's own object isn't what the chain's snapshots are taken of.
DiskLibError ForbidNativeSnapshots(DiskLibHandle child, const DiskLibInfo* info) {
    // Concerns only seSparse children on OBJ_TYPE_BREL; for the rest there is nothing to take
    // away.
    if (info->topCreateType != DISKLIB_CREATE_SE_SPARSE || info->objParams == nullptr ||
        info->objParams->objType != OBJ_TYPE_BREL) {
        return DISKLIB_SUCCESS;
    }
    bool capable = false;
    const ObjLibError error =
        ObjLib_IsCapabilitySupportedByObjID(nullptr, info->objParams, "nativeRpUriConst", &capable);
    // An object without the capability ends here as well. The query itself succeeded then, so the
    // converted result is success.
    if (error != OBJLIB_SUCCESS || !capable) {
        return DiskLib_MakeErrorFromObj(error);
    }
    char* text = nullptr;
    // Offset 0 is the top link, which is the child itself and not one of its parents.
    const DiskLibError idError = DiskLib_GetObjectIdByLinkOffset(child, 0, &text);
    const Owned<char> objectID(text);
    return DiskLibOk(idError) ? DiskLibSetNativeCapability(info->linkFileNames[0], objectID.get(),
                                                           info->objParams, false)
                              : idError;
}

DiskLibError Describe(const Parent& parent, DiskLibHandle child, DiskLibInfo* info,
                      const DiskLibCreateParam* param, DiskLibProgressFunc progress,
                      void* progressData) {
    // Combines the child's type and capacity with the parent's sector sizes. It comes first, like
    // the hint, so that a failure leaves the child's descriptor untouched.
    DiskLibError error = DiskLib_CheckSectorSizeSupport(
        param->createType, param->capacity, parent.info->logicalSectorSize,
        parent.info->physicalSectorSize, 0, param->fileName);
    std::string hint;
    if (DiskLibOk(error)) {
        error = ParentHint(param->fileName, parent.Top()->fileName, &hint);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (HostType_OSIsMlb()) {
        InheritKeys(parent, child, param);
        // Uses the info as it was read when the child was opened, before its fields are changed
        // below.
        error = ForbidNativeSnapshots(child, info);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    free(info->parentFileNameHint);
    // A copy on the heap, because the info outlives the local string and its hint is released with
    // free.
    info->parentFileNameHint = UtilSafeStrdup0(hint.c_str());
    // A new child holds no data of its own, so its content is the parent's and it starts with the
    // same ID. parentCID keeps that value, by which a later change of the parent can be noticed.
    info->parentCID = info->CID = parent.Top()->cid;
    info->createType = param->createType;
    if ((param->flags & CREATE_NO_DIGEST) == 0) {
        error = DiskLibDigestAttachToChild(parent.handle, child, param);
    }
    if (DiskLibOk(error) && (param->flags & CREATE_NEW_IDENTITY) != 0) {
        error = DiskLibDBSet(child, "hrb.uuid", "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00",
                             false, true);
    }
    // Must follow the changes to `info` above, because DiskLibCloneFiltersInt writes it to the
    // child before it notifies the filters.
    if (DiskLibOk(error) && (param->flags & CREATE_NO_FILTERS) == 0) {
        error = DiskLibCloneFiltersInt(param->fileName, parent.handle, child, info, progress,
                                       progressData,
                                       DiskLibSnapshotNotifyKind(param->flags, param->objParams));
    }
    // Written even if a step above failed, and the earlier error takes precedence. With
    // CREATE_NO_FILTERS this is where the parent hint and the content IDs reach the descriptor.
    const DiskLibError infoError = DiskLib_SetInfo(child, info);
    return DiskLibOk(error) ? infoError : error;
}

// Reports a failure by its result and a log line, so that callers can go on with the remaining
// files.
bool UnlinkFile(const char* path) {
    if (File_Unlink(path) == 0) {
        return true;
    }
    Log("DISKLIB-LIB_CREATE   : Could not unlink '%s': %s\n", path, Err_ErrString());
    return false;
}

// Without a free file descriptor a disk can't be opened to find its files: they go by their names.
DiskLibError UnlinkByName(const DiskLibCreateParam* param) {
    bool gone = true;
    if (param->createType == DISKLIB_CREATE_TWOGB_SPARSE) {
        // The extents are numbered from 0 without gaps, so the first name with no file ends the
        // search: with files 0 to 2, the loop stops at 3.
        for (uint32_t i = 0;; i++) {
            const Owned<char> name(DiskLibSplitSparseExtentName(param->fileName, i));
            if (!File_Exists(name.get())) {
                break;
            }
            // The call on the right runs even if `gone` is already false, which && would prevent:
            // one stubborn file doesn't keep the others.
            gone &= UnlinkFile(name.get());
        }
    } else if (DiskLib_IsGarn(param->createType)) {
        // A garn type has a single extent file, whose name follows from the type and the disk's
        // name.
        const Owned<char> name(DiskLibGarnExtentName(param->createType, param->fileName));
        gone = UnlinkFile(name.get());
    }
    // The descriptor goes last, after the extents that belong to it.
    gone &= UnlinkFile(param->fileName);
    return gone ? DISKLIB_SUCCESS : DISKLIB_SYSTEM;
}

void UnlinkHalfMade(const DiskLibCreateParam* param, DiskLibError reason) {
    // The usual way opens the disk to find its files, which would fail again for want of a
    // descriptor; that one error therefore chooses deletion by name.
    const DiskLibError error = reason == DISKLIB_TOOMANYOPENFILES
                                   ? UnlinkByName(param)
                                   : DiskLib_Unlink(param->fileName, DiskLibRingOf(param));
    // Logged only, since the caller returns the error that spoiled the child.
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CREATE   : Failed to clean up the failed create: %s\n",
            DiskLib_Err2String(error));
    }
}

// A disk that grew while it is open has its new size only in its descriptor, which is what a child
// has to fit.
uint64_t CapacityOnDisk(const Parent& parent) {
    // Only the top link's extents are added up. Two extents of 4 sectors give 8, which wins over a
    // capacity of 6 from the time of opening; a smaller sum leaves the known capacity in place.
    const Descriptor* descriptor = parent.handle->chain->links->descriptor;
    uint64_t capacity = 0;
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        capacity += descriptor->extents[i].size;
    }
    return std::max(capacity, parent.info->capacity);
}

// Fills in the rest of `parent`, of which just the handle is set before. The tests that need no
// access to the disk come first.
DiskLibError CheckParent(const DiskLibCreateParam* param, Parent* parent) {
    if (!DiskLib_AllowedAsChild(param->createType)) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Disk type '%s' not allowed as child.\n",
                             DiskLib_CreateTypeStr(param->createType));
    }
    if (param->fileName == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid create param.\n");
    }
    DiskLibError error = ReadInfo(parent->handle, &parent->info, &parent->chain);
    if (DiskLibOk(error)) {
        // The child later takes its capacity from here.
        parent->info->capacity = CapacityOnDisk(*parent);
        error = CheckObject(*parent, param->createType);
    }
    if (DiskLibOk(error)) {
        error = CountLinks(param, parent);
    }
    // The new child must still fit: with 254 links it becomes number 255 and is allowed, with 255
    // it is refused. allowExtraLink moves this by one, so 255 passes and 256 doesn't.
    if (DiskLibOk(error) && parent->numLinks >= mostLinks + (param->allowExtraLink ? 1 : 0)) {
        error = DiskLibRefuse(DISKLIB_TOOMANYREDO,
                              "DISKLIB-LIB_CREATE   : Too many redo logs (%d) for device.\n",
                              parent->numLinks);
    }
    return error;
}

}  // namespace

// The order of the tests is the order of precedence: a non-zero backEndByte gives 6 even together
// with CREATE_NEW_IDENTITY. None of the results is 0, so a snapshot is never announced as a clone.
uint32_t DiskLibSnapshotNotifyKind(DiskLibCreateFlags flags, const ObjExtParams* objParams) {
    constexpr DiskLibCreateFlags keptObject = CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_KEEP_OBJECT;
    if (objParams != nullptr && objParams->backEndByte != 0) {
        return 6;
    }
    if ((flags & CREATE_NEW_IDENTITY) != 0) {
        return 4;
    }
    if ((flags & CREATE_FILTER_KIND7) != 0) {
        return 7;
    }
    // CREATE_FILTER_KIND2 counts only together with CREATE_FILTER_KIND3; alone it has no effect.
    if ((flags & CREATE_FILTER_KIND3) != 0) {
        return (flags & CREATE_FILTER_KIND2) != 0 ? 2 : 3;
    }
    // Needs both bits: a native snapshot without CREATE_NATIVE_KEEP_OBJECT still gives 1.
    return (flags & keptObject) == keptObject ? 5 : 1;
}

DiskLibError DiskLibPostCreateChild(const DiskLibCreateParam* param, DiskLibOpenFlags flags,
                                    const DiskLibDescribeChild& describe) {
    DiskLibOpenParam request = {};
    request.fileName = param->fileName;
    // The caller's flags are added to OPEN_NOIO: the descriptor can be written, but no data is
    // read or written through this handle.
    request.flags = OPEN_NOIO | flags;
    request.cryptoParams = DiskLibRingOf(param);
    DiskLibHandle child = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, false, false, &child, &record, nullptr);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to open '%s': %s\n",
                             param->fileName, DiskLib_Err2String(error));
    }
    // The child is closed whatever the function returns, and its error takes precedence over one
    // from closing. The handle and the info are gone afterwards, so the function must not keep
    // them.
    error = describe(child, info.get());
    const DiskLibError closeError = DiskLib_Close(child);
    return DiskLibOk(error) ? closeError : error;
}

DiskLibError DiskLibCloneFiltersInt(const char* childName, DiskLibHandle source,
                                    DiskLibHandle destination, const DiskLibInfo* destinationInfo,
                                    DiskLibProgressFunc progress, void* progressData,
                                    uint32_t kind) {
    Owned<char> filters;
    const char* step = "";
    DiskLibError error = DISKLIB_SUCCESS;
    // Runs a step only if those before it succeeded, and notes its name, so that the message at
    // the end names the one that failed.
    const auto then = [&](const char* name, auto run) {
        if (DiskLibOk(error)) {
            step = name;
            error = run();
        }
    };
    then("hand on change tracking",
         [&] { return DiskLib_BlockTrackClone(source, childName, destination); });
    then("clone sidecars",
         [&] { return DiskLibSidecarClone(source, destination, progress, progressData); });
    then("copy DB entry",
         [&] { return DiskLibDBCopyEntry(source, destination, "KMFilters", false, true); });
    // A clone takes over this entry as it is in the source; a snapshot child goes without it.
    if (kind == DISKLIB_NOTIFY_CLONE) {
        then("copy DB entry", [&] {
            return DiskLibDBCopyEntry(source, destination, "iofilters.dirty", false, true);
        });
    }
    // Written before the sidecars are initialised again and the filters notified, so that both
    // find the destination's descriptor up to date.
    then("set info", [&] { return DiskLib_SetInfo(destination, destinationInfo); });
    then("reinitialize sidecars", [&] { return DiskLibSidecarReInit(destination); });
    // Reads the list from the source. It is stored outside the lambda because the next step passes
    // it on.
    then("read IO filters", [&] {
        char* text = nullptr;
        const DiskLibError result = DiskLibDBGet(source, "iofilters", false, &text);
        filters.reset(text);
        return result;
    });
    // Filters hear of a clone with progress, as a copy; for the other kinds they get the number
    // and no progress function.
    then("notify IO filters", [&] {
        return kind == DISKLIB_NOTIFY_CLONE
                   ? DiskLibNotifyClone(destination, filters.get(), destinationInfo, progress,
                                        progressData)
                   : DiskLibNotifySnapshot(destination, filters.get(), destinationInfo, kind);
    });
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to %s: %s", step, DiskLib_Err2String(error));
    } else if (kind != DISKLIB_NOTIFY_CLONE) {
        DiskLibHandOnHistory(source, destination);
    }
    return error;
}

DiskLibError DiskLib_CloneFilters(const char* childName, DiskLibHandle source,
                                  DiskLibHandle destination, const DiskLibInfo* destinationInfo,
                                  DiskLibProgressFunc progress, void* progressData) {
    // The fixed kind 1 is what DiskLibSnapshotNotifyKind gives when no special flag is set. It
    // takes the snapshot path: "iofilters.dirty" isn't copied, and history is handed on.
    return DiskLibCloneFiltersInt(childName, source, destination, destinationInfo, progress,
                                  progressData, 1);
}

DiskLibError DiskLibCreateChildSparse(DiskLibHandle handle, const DiskLibCreateParam* record,
                                      bool isDataDisk, DiskLibProgressFunc progress,
                                      void* progressData) {
    if (!DiskLibIsInitialized()) {
        return DiskLibRefuse(DISKLIB_NOINIT, "DISKLIB-LIB_CREATE   : Library not initialized.\n");
    }
    if (!DiskLibHandleIsValid(handle)) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid disk handle.\n");
    }
    // A copy of the struct alone: type, grain and capacity can change without touching the
    // caller's record, but pointers such as objParams and crypto still lead to the caller's
    // objects.
    DiskLibCreateParam param = *record;
    DiskLibDumpCreateParam(&param, true);
    Parent parent = {};
    parent.handle = handle;
    DiskLibError error = CheckParent(&param, &parent);
    // May change type and grain, so it has to come before the type check and the block tracking,
    // which go by the final choice. The child of a digest keeps the type it was asked for.
    if (DiskLibOk(error) && isDataDisk) {
        error =
            DiskLibAdjustDataDiskCreateType(handle, parent.info.get(), parent.chain.get(), &param);
    }
    if (DiskLibOk(error)) {
        error = CheckTypes(param.createType, parent.info->createType);
    }
    if (DiskLibOk(error) && DiskLib_IsGarn(param.createType) && parent.Top()->extents.size() > 1) {
        error = DiskLibRefuse(DISKLIB_INVAL,
                              "DISKLIB-LIB_CREATE   : The kernel reads no parents of several "
                              "files.\n");
    }
    if (DiskLibOk(error)) {
        error = DiskLibBlockTrackPreChild(handle, param.createType);
    }
    // No file of the child exists up to this point, so there is nothing to delete.
    if (!DiskLibOk(error)) {
        return error;
    }
    // LayOut has no case of its own for monolithic sparse, which is a split sparse disk with one
    // extent. The change waits until CheckTypes has judged the type that was asked for, and
    // UnlinkByName later finds the file by the new one.
    if (param.createType == DISKLIB_CREATE_MONOLITHIC_SPARSE) {
        param.createType = DISKLIB_CREATE_TWOGB_SPARSE;
        param.singleExtent = true;
    }
    param.adapterType = AdapterOf(handle, param.createType);
    // A child is as large as its parent; a capacity in the caller's record is ignored.
    param.capacity = parent.info->capacity;
    error = Build(parent, &param);
    if (!DiskLibOk(error)) {
        return error;
    }
    error = DiskLibPostCreateChild(
        &param, OPEN_SPECIAL_FASTUPDATE, [&](DiskLibHandle child, DiskLibInfo* info) {
            return Describe(parent, child, info, &param, progress, progressData);
        });
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CREATE   : Failed in post processing: %s\n", DiskLib_Err2String(error));
        // Gets the error as the reason, because a shortage of file descriptors needs another way
        // of deleting.
        UnlinkHalfMade(&param, error);
        return error;
    }
    // The child knows the parent by its content ID.
    DiskLinkExpectNewContentID(handle->chain->links);
    // Warns when the child just made fills the chain: over a parent with 254 links it is number
    // 255, over one with 253 nothing is said. With allowExtraLink there is no warning.
    if (!param.allowExtraLink && parent.numLinks + 1 >= mostLinks) {
        Log("DISKLIB-LIB_CREATE   : This virtual machine has %u redo logs in a single branch of "
            "its "
            "snapshot tree. The maximum supported limit has been reached. Creating new snapshots "
            "will not be allowed. To create new snapshots, please delete old snapshots or "
            "consolidate the redo logs.\n",
            parent.numLinks + 1);
        // The child stays and can be used; the extra code lets the caller tell the user that it
        // was the last one.
        return DiskLib_MakeError(DISKLIB_SUCCESS, linkLimitReached);
    }
    return DISKLIB_SUCCESS;
}
