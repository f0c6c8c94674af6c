// Copies of whole disks that the storage or a file server makes.
#include "base/hostType.h"
#include "base/owned.h"
#include "disk/digestsInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLinkNativeInt.h"
#include "lifecycle/diskLibCloneInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "object/objLib.h"

namespace {

// Copies a disk by asking the layer below for the whole copy. DiskLibCloneNative serves disks made
// of a single object: it reads the source's info, lets CheckSource refuse unsuitable pairs, has
// the chain cloned, and opens the result in Complete so that Describe can write its metadata. A
// failure in that last part, or a dry run, ends with the new disk unlinked. DiskLibNativeGarnClone
// clones to a path or to an open handle, and DiskLibCloneNative calls it for the dry run of file
// objects.
DiskLibError Failed(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CLONE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}

// Only an object of the same kind becomes another one.
DiskLibError CheckSource(const ChainInfo* chain, const DiskLibCreateParam* param) {
    // The first test that fails sets the reason, and a reason still null at the end means success.
    // Both sides must be DISKLIB_CREATE_GARN; two equal types of another kind are refused as well.
    const char* reason = nullptr;
    const DiskLinkInfo* link = chain->links.front();
    if (chain->links.size() != 1) {
        reason = "Cannot native clone from multi-link source chain.";
    } else if (param->createType != DISKLIB_CREATE_GARN || link->createType != param->createType) {
        reason = "Source create type differs from destination.";
    } else if (param->objParams == nullptr || link->objParams == nullptr ||
               link->objParams->objType != param->objParams->objType ||
               !DiskLibIsObjTypeSupported(param->createType, param->objParams->objType)) {
        reason = "Source object type differs from destination.";
    }
    return reason == nullptr ? DISKLIB_SUCCESS
                             : DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : %s\n", reason);
}

// The copy gets what the source's database says, and an identity of its own.
DiskLibError Describe(DiskLibHandle source, DiskLibHandle copy, DiskLibInfo* info,
                      const DiskLinkInfo* link, const DiskLibCreateParam* param,
                      DiskLibProgressFunc progress, void* progressData) {
    info->createType = link->createType;
    info->parentCID = DISKLIB_NO_PARENT;
    DiskLibError error = DiskLib_SetInfo(copy, info);
    if (DiskLibOk(error)) {
        error = DiskLibDBCopy(source, copy, true, param->ddbCopyMask);
    }
    if (DiskLibOk(error)) {
        error = DiskLibDBSet(copy, "deletable", "true", true, true);
    }
    if (DiskLibOk(error)) {
        error = DiskLib_DigestPostClone(source, copy, param, nullptr, nullptr);
    }
    char* text = nullptr;
    if (DiskLibOk(error)) {
        // The result of the lookup is not examined. What counts is whether text is null or empty
        // afterwards, and either case gets the copy a new uuid.
        DiskLib_DBGet(copy, "uuid", &text);
    }
    const Owned<char> uuid(text);
    if (DiskLibOk(error) && (uuid == nullptr || *uuid == '\0')) {
        const Owned<char> made(DiskLib_GenerateUUID());
        error =
            made != nullptr ? DiskLibDBSet(copy, "uuid", made.get(), true, true) : DISKLIB_INVAL;
    }
    // Each step above runs only while error is good, so the first failure falls through to here
    // and is logged as "copy DDB" whichever step it came from.
    return DiskLibOk(error) ? DiskLibCloneDone(source, copy, link->cid, progress, progressData)
                            : Failed(error, "copy DDB");
}

// Opens the new disk with OPEN_NOIO, since only its metadata is to be written, and closes it
// whatever Describe returns. An error from Describe wins over one from the close, but a failed
// close alone still fails the clone.
DiskLibError Complete(DiskLibHandle source, const DiskLinkInfo* link,
                      const DiskLibCreateParam* param, DiskLibProgressFunc progress,
                      void* progressData) {
    DiskLibHandle copy = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error =
        DiskLib_OpenWithInfo(param->fileName, OPEN_NOIO, DiskLibRingOf(param), &copy, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Failed(error, "open the new disk");
    }
    error = Describe(source, copy, info.get(), link, param, progress, progressData);
    const DiskLibError closeError = DiskLib_Close(copy);
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

DiskLibError DiskLibCloneNative(DiskLibHandle source, DiskLibCreateParam* param,
                                DiskLibProgressFunc progress, void* progressData) {
    const bool isDryRun = (param->flags & CREATE_NATIVE_NO_POSTPROCESS) != 0;
    if (!HostType_OSIsMlb()) {
        return DiskLibRefuse(DISKLIB_UNSUPPORTEDFEATURE,
                             "DISKLIB-LIB_CLONE   : Cannot do native clone on non-Qlx platform.\n");
    }
    DiskLibInfo* infoRecord = nullptr;
    ChainInfo* chainRecord = nullptr;
    DiskLibError error = DiskLibGetInfo(source, &infoRecord, false, true, &chainRecord);
    // The records get owners before the error is looked at, so that each return below frees them.
    // The link taken from chain further down must not outlive it.
    const OwnedDiskLibInfo info(infoRecord);
    const OwnedChainInfo chain(chainRecord);
    if (!DiskLibOk(error)) {
        return Failed(error, "retrieve source info");
    }
    // For file objects only a dry run is passed on, by path and with no destination handle; a real
    // clone gets DISKLIB_NOTSUPPORTED.
    if (param->objParams != nullptr && param->objParams->objType == OBJ_TYPE_FILE) {
        return isDryRun
                   ? DiskLibNativeGarnClone(source, nullptr, param->fileName, NATIVE_CLONE_DRY_RUN,
                                            param->crypto, progress, progressData)
                   : DISKLIB_NOTSUPPORTED;
    }
    error = CheckSource(chain.get(), param);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* link = chain->links.front();
    // The chain layer works from record.param, built with the source's create type and encoding.
    // Complete and the unlink below go on with the caller's param.
    DiskLibNativeRecord record(param, link->createType, info->encodingExplicit, info->encoding);
    error = record.CopyObjParams(param->objParams);
    if (DiskLibOk(error)) {
        error = DiskChainNativeClone(source->chain, &record.param, progress, progressData);
    }
    if (!DiskLibOk(error)) {
        return Failed(error, "do native clone");
    }
    error = Complete(source, link, param, progress, progressData);
    // A dry run takes all the steps above too and removes the result here, so its outcome is that
    // of the unlink. After a failed Complete the unlink's outcome is dropped and the first error
    // is returned.
    if (!DiskLibOk(error) || isDryRun) {
        const DiskLibError unlinkError = DiskLib_Unlink(param->fileName, DiskLibRingOf(param));
        return DiskLibOk(error) ? unlinkError : error;
    }
    Log("DISKLIB-LIB_CLONE   : Object clone %s created successfully.\n", param->fileName);
    return error;
}

DiskLibError DiskLibNativeGarnClone(DiskLibHandle source, DiskLibHandle destination,
                                    const char* path, uint32_t flags,
                                    const DiskLibCryptoCreateParam* crypto,
                                    DiskLibProgressFunc progress, void* progressData) {
    if (!HostType_OSIsMlb()) {
        return DiskLibRefuse(DISKLIB_UNSUPPORTEDFEATURE,
                             "DISKLIB-LIB_CLONE   : Cannot native clone on non-Qlx platform.\n");
    }
    // Exactly one of destination and path must be given. The comparison holds when both are null
    // (true == true) and when both are set (false == false), and either way the call is refused.
    if (!DiskLibHandleIsValid(source) || (destination == nullptr) == (path == nullptr) ||
        (destination != nullptr && !DiskLibHandleIsValid(destination))) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CLONE   : Invalid destination handle or path.\n");
    }
    // A parent behind the first link means a destination of more than one link. The source is not
    // held to this; only its first link's create type is tested below.
    if (destination != nullptr && destination->chain->links->parent != nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CLONE   : Cannot native clone a to a multi-link "
                             "destination chain.\n");
    }
    const DiskLibCreateType type = source->chain->links->descriptor->createType;
    if (!DiskLib_IsSparse(type) && !DiskLib_IsFlat(type) && type != DISKLIB_CREATE_GARN) {
        return DiskLibRefuse(
            DISKLIB_INVAL,
            "DISKLIB-LIB_CLONE   : Only sparse/flat/garn disks can be native cloned.\n");
    }
    const DiskLibError error = DiskChainNativeGarnClone(
        source->chain, destination != nullptr ? destination->chain : nullptr, path, flags, crypto,
        progress, progressData);
    if (DiskLibOk(error)) {
        Log("DISKLIB-LIB_CLONE   : Native clone %s created successfully.\n",
            path != nullptr ? path : "on destination handle");
    }
    return error;
}
