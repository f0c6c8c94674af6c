// Creation of a link's extents and descriptor, and growth.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkLockInt.h"
#include "io/file.h"
#include "object/objLib.h"
#include "platform/cryptoSector.h"

namespace {

struct CipherCtxDeleter {
    void operator()(CryptoSectorCipherCtx* context) const {
        CryptoSector_CipherCtxRelease(context);
    }
};
using OwnedCipherCtx = std::unique_ptr<CryptoSectorCipherCtx, CipherCtxDeleter>;

// Whether creating the extent makes its file. Some types can also describe what is there already,
// and zeros have no file.
bool MakesBacking(const DiskLibExtentCreateParam& extent) {
    switch (extent.extentType) {
        case EXTENT_ZERO:
        case EXTENT_GARN_RAW:
            return false;
        case EXTENT_FLAT:
        case EXTENT_GARN:
        case EXTENT_GARN_LEGACY:
        case EXTENT_GARN_SPARSE:
        case EXTENT_GARN_RDM:
        case EXTENT_GARN_LEGACY_SPARSE:
        case EXTENT_GARN_LEGACY_RDM:
        case EXTENT_SE_SPARSE:
            return extent.create;
        default:
            return true;
    }
}

DiskLibError FailExisting(const char* operation, const char* kind, const char* name) {
    Log("DISKLIB-LINK  : %s: %s '%s' already exists.\n", operation, kind, name);
    return DISKLIB_FILEEXISTS;
}

void UnlinkExtent(const DiskLibExtentCreateParam& extent, const char* basePath) {
    const char* name = extent.backingFile != nullptr ? extent.backingFile : extent.backingName;
    const bool isAdopted = extent.objParams != nullptr && extent.objParams->backEndText != nullptr;
    if (!MakesBacking(extent) || isAdopted || name == nullptr ||
        (ObjLib_IsFile(name) && !File_IsFile(name))) {
        return;
    }
    Log("DISKLIB-LINK  : %s: unlinking '%s'\n", "DiskLinkCreate", name);
    const ObjLibError error = ObjLib_Unlink(name, 0, basePath);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-LINK  : %s: Failed to unlink '%s': %s\n", "DiskLinkCreate", name,
            ObjLib_Err2String(error));
    }
}

uint64_t TotalLength(const DiskLibExtentCreateParam* extents, int32_t count) {
    uint64_t total = 0;
    for (int32_t i = 0; i < count; i++) {
        total += extents[i].length;
    }
    return total;
}

// The two ways in which a disk can be described: by a descriptor, or in old headers. All its
// extents follow one of them.
DiskLibError ClassifyExtent(const DiskLibExtentCreateParam& extent, bool holdsDescriptor,
                            bool* legacy) {
    const bool sparse = extent.extentType == EXTENT_SPARSE;
    const uint32_t kind = extent.sparse.sparseLegacyType;
    const uint64_t embedded = extent.sparse.embeddedDescSize;
    if (holdsDescriptor) {
        if (extent.extentType == EXTENT_GARN_LEGACY) {
            *legacy = false;
            return DISKLIB_SUCCESS;
        }
        if (sparse && (embedded > 1 || kind == SPARSE_KIND_LEGACY)) {
            *legacy = kind != SPARSE_KIND_NEW;
            return DISKLIB_SUCCESS;
        }
        LINK_LOG(logInfo, "Incompatible descriptor types %d <> %d.", extent.extentType, kind);
        return DISKLIB_INVAL;
    }
    if (sparse && embedded != 0) {
        LINK_LOG(logInfo, "Invalid descriptor type %d.", kind);
        return DISKLIB_INVAL;
    }
    *legacy = sparse && kind != SPARSE_KIND_NEW;
    return DISKLIB_SUCCESS;
}

DiskLibError CheckExtent(const DiskLibExtentCreateParam& extent, int32_t index) {
    if (extent.objParams == nullptr) {
        LINK_LOG(logInfo, "Invalid object create parameters for extent %d.", index);
        return DISKLIB_INVAL;
    }
    if (extent.backingFile == nullptr && extent.extentType != EXTENT_ZERO &&
        ObjLib_IsCapabilitySupported(extent.objParams->objType, "namespaceFileNeeded")) {
        LINK_LOG(logInfo, "Invalid backing file for extent %d.", index);
        return DISKLIB_INVAL;
    }
    if (extent.perm < EXTENT_RDONLY || extent.perm > EXTENT_NOACCESS) {
        LINK_LOG(logInfo, "Invalid permission (%d) for extent %d.", extent.perm, index);
        return DISKLIB_INVAL;
    }
    if (extent.length == 0) {
        LINK_LOG(logInfo, "Invalid length==0 for extent %d.", index);
        return DISKLIB_INVAL;
    }
    return ExtentIsCreateParamValid(&extent);
}

DiskLibError CheckNothingExists(const DiskLibCreateParam* param) {
    for (int32_t i = 0; i < param->numExtents; i++) {
        const DiskLibExtentCreateParam& extent = param->extents[i];
        if (MakesBacking(extent) && extent.backingFile != nullptr &&
            ObjLib_Exists(extent.backingFile)) {
            return FailExisting("DiskLinkCreate", "Backing file", extent.backingFile);
        }
    }
    if (param->fileName != nullptr && ObjLib_Exists(param->fileName)) {
        return FailExisting("DiskLinkCreate", "Descriptor file", param->fileName);
    }
    return DISKLIB_SUCCESS;
}

// Creates the extents one after the other; `created` counts those that stand.
DiskLibError CreateExtents(DiskLibCreateParam* param, CryptoSectorCipherCtx* cipher,
                           const char* basePath, DiskLibProgressRecord* progress,
                           int32_t* created) {
    uint64_t start = 0;
    for (int32_t i = 0; i < param->numExtents; i++) {
        DiskLibExtentCreateParam& extent = param->extents[i];
        extent.basePath = basePath;
        extent.logicalSectorSize = param->logicalSectorSize;
        extent.physicalSectorSize = param->physicalSectorSize;
        const DiskLibError error = ExtentCreate(&extent, cipher, start, progress);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LINK  : %s: Failed to create extent: %s\n", "DiskLinkCreate",
                DiskLib_Err2String(error));
            return error;
        }
        start += extent.length;
        ++*created;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLinkGetBasePath(const DiskLibCreateParam* param, char** directory) {
    const char* name = param->fileName != nullptr ? param->fileName : param->extents[0].backingFile;
    const Owned<char> full(name != nullptr ? File_FullPath(name) : nullptr);
    if (full == nullptr) {
        LINK_LOG(logError, "Failed to get the full path for '%s'.",
                 name != nullptr ? name : "(null)");
        return DISKLIB_INVAL;
    }
    File_GetPathName(full.get(), directory, nullptr);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkCreateCipherCtx(const DiskLibCryptoCreateParam* crypto,
                                     CryptoSectorCipherCtx** cipher) {
    *cipher = nullptr;
    if (crypto == nullptr || crypto->mode == 0) {
        return DISKLIB_SUCCESS;
    }
    if (crypto->keyID != 0) {
        *cipher = crypto->dataKeys != nullptr
                      ? DiskLibDataKeysGetCipherCtx(crypto->dataKeys, crypto->keyID)
                      : nullptr;
        if (*cipher == nullptr) {
            LINK_LOG(logError, "Need cipher key.");
            return DISKLIB_NEEDKEY;
        }
        return DISKLIB_SUCCESS;
    }
    const char* name = crypto->cipher != nullptr ? CryptoCipher_ToString(crypto->cipher)
                                                 : diskLibMiscOptions.cipherName;
    const CryptoError error = CryptoSector_CipherCtxGenerate(name, cipher);
    if (error != CRYPTO_ERROR_SUCCESS) {
        LINK_LOG(logError, "Failed to generate cipher context: %s", CryptoError_ToString(error));
        return DiskLib_MakeError(DISKLIB_CRYPTO, error);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkCreateFinalize(const DiskLibCreateParam* param) {
    for (int32_t i = 0; i < param->numExtents && param->extents[i].backingName != nullptr; i++) {
        const ObjLibError error =
            ObjLib_CreateFinalize(param->extents[i].backingName, param->extents[i].objParams);
        if (error != OBJLIB_SUCCESS && ObjLib_GetErrorType(error) != OBJLIB_UNSUPPORTED) {
            LINK_LOG(logError, "Failed to finalize object create: %s", ObjLib_Err2String(error));
            return DiskLib_MakeErrorFromObj(error);
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkIsCreateParamValid(const DiskLibCreateParam* param) {
    if (param->numExtents <= 0) {
        LINK_LOG(logError, "Invalid # of custom extents <= 0.");
        return DISKLIB_INVAL;
    }
    if (param->extents == nullptr) {
        LINK_LOG(logError, "Invalid empty custom extent descriptor list.");
        return DISKLIB_INVAL;
    }
    bool firstIsLegacy = false;
    for (int32_t i = 0; i < param->numExtents; i++) {
        const DiskLibExtentCreateParam& extent = param->extents[i];
        bool legacy = false;
        DiskLibError error = CheckExtent(extent, i);
        if (DiskLibOk(error)) {
            error = ClassifyExtent(extent, i == 0 && param->fileName == nullptr, &legacy);
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        if (i == 0) {
            firstIsLegacy = legacy;
        } else if (legacy != firstIsLegacy) {
            LINK_LOG(logError, "Inconsistent legacy %s %d.", legacy ? "type" : "usage",
                     extent.sparse.sparseLegacyType);
            return DISKLIB_INVAL;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLinkCreateSpaceRequired(const DiskLibCreateParam* param,
                                         DiskLibSpaceReqList** list, bool* supported) {
    *supported = true;
    DiskLibError result = DISKLIB_SUCCESS;
    for (int32_t i = 0; i < param->numExtents; i++) {
        bool one = true;
        const DiskLibError error = ExtentCreateSpaceRequired(&param->extents[i], list, &one);
        if (!DiskLibOk(error)) {
            result = error;
        }
        *supported &= one;
    }
    return result;
}

DiskLibError DiskLinkCreate(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                            void* progressData) {
    DiskLibError error = DiskLinkIsCreateParamValid(param);
    if (DiskLibOk(error)) {
        error = CheckNothingExists(param);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    CryptoSectorCipherCtx* context = nullptr;
    error = DiskLinkCreateCipherCtx(param->crypto, &context);
    const OwnedCipherCtx cipher(context);
    char* directory = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLinkGetBasePath(param, &directory);
    }
    const Owned<char> basePath(directory);
    if (!DiskLibOk(error)) {
        return error;
    }
    const std::unique_ptr<DiskLibProgressRecord> record(DiskLibProgressRecordCreate(
        TotalLength(param->extents, param->numExtents), progress, progressData));
    int32_t created = 0;
    bool createdDescriptor = false;
    error = CreateExtents(param, cipher.get(), basePath.get(), record.get(), &created);
    if (DiskLibOk(error)) {
        error = DescriptorWriteFromCreateParam(param, cipher.get(), nullptr, nullptr, false,
                                               &createdDescriptor);
        if (!DiskLibOk(error)) {
            LINK_LOG(logDetail, "Create failed to write descriptor: %s", DiskLib_Err2String(error));
        }
    }
    if (DiskLibOk(error)) {
        error = DiskLinkCreateFinalize(param);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logInfo, "failed, cleaning up %d extents", created);
        if (createdDescriptor) {
            File_UnlinkIfExists(param->fileName);
        }
        DiskLinkRemoveExtents(param, created);
    }
    for (int32_t i = 0; i < param->numExtents; i++) {  // lent for the time of the call
        param->extents[i].basePath = nullptr;
    }
    return error;
}

void DiskLinkRemoveExtents(const DiskLibCreateParam* param, int32_t count) {
    char* directory = nullptr;
    if (DiskLibOk(DiskLinkGetBasePath(param, &directory))) {
        const Owned<char> basePath(directory);
        for (int32_t i = 0; i < count; i++) {
            UnlinkExtent(param->extents[i], basePath.get());
        }
    }
}

namespace {

// New extents as they are to be written into the descriptor of an open link.
DiskLibError ComposeNewLines(const DiskLink* link, DiskLibExtentCreateParam* extents, int32_t count,
                             std::vector<Owned<char>>* lines) {
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_CUSTOM;
    param.fileName = link->descriptor->fileName;
    param.numExtents = count;
    param.extents = extents;
    param.descriptorCreateType = link->descriptor->createType;
    char** texts = nullptr;
    const DiskLibError error =
        DescriptorComposeExtentLines(&param, DiskLinkFileName(link), true, &texts);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to build create param: %s", DiskLib_Err2String(error));
        return error;
    }
    for (int32_t i = 0; i < count; i++) {
        lines->emplace_back(texts[i]);
    }
    free(texts);
    return DISKLIB_SUCCESS;
}

void RemoveNewExtents(const DiskLibExtentCreateParam* extents, int32_t count,
                      const char* basePath) {
    for (int32_t i = 0; i < count; i++) {
        if (extents[i].create || extents[i].extentType == EXTENT_SPARSE) {
            UnlinkExtent(extents[i], basePath);
        }
    }
}

}  // namespace

DiskLibError DiskLinkGrow(DiskLink* link, DiskLibExtentCreateParam* extents, int32_t count,
                          bool growLast, bool growNow, DiskLibProgressFunc progress,
                          void* progressData) {
    const char* operation = growNow ? "growing" : "pre-growing";
    LINK_LOG(logInfo, "%s disk links.", growNow ? "Growing" : "Pre-growing");
    const DiskLinkLock lock(link);
    Descriptor* descriptor = link->descriptor;
    if (growLast && count != 1 && HostType_OSIsMlb()) {
        LINK_LOG(logError, "Growing a multi-extent disk on Qlx is not supported.");
        return DISKLIB_NOTSUPPORTED;
    }
    DiskLibExtentCreateParam* fresh = extents + (growLast ? 1 : 0);
    const int32_t numFresh = count - (growLast ? 1 : 0);
    for (int32_t i = 0; i < numFresh; i++) {
        if (MakesBacking(fresh[i]) && fresh[i].backingFile != nullptr &&
            ObjLib_Exists(fresh[i].backingFile)) {
            return FailExisting("DiskLinkGrow", "Backing file", fresh[i].backingFile);
        }
    }
    const int32_t last = descriptor->numExtents - 1;
    const uint64_t lastLength = growLast ? descriptor->extents[last].size : 0;
    const uint64_t total = TotalLength(extents, count);
    if (total < lastLength ||
        total - lastLength > INT64_MAX / DISKLIB_SECTOR_SIZE - link->capacity) {
        return DISKLIB_INVAL;
    }
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(total - lastLength, progress, progressData));
    char* directory = nullptr;
    File_GetPathName(DiskLinkFileName(link), &directory, nullptr);
    const Owned<char> basePath(directory);
    const auto create = [&](DiskLibExtentCreateParam* extent, uint64_t start) {
        extent->basePath = basePath.get();
        const DiskLibError error = ExtentCreate(extent, descriptor->cipher, start, record.get());
        extent->basePath = nullptr;
        if (DiskLibOk(error) && extent->extentType == EXTENT_SPARSE) {  // done without a report
            DiskLibProgressRecordUpdate(record.get(), extent->length * DISKLIB_SECTOR_SIZE);
        }
        if (!DiskLibOk(error)) {
            LINK_LOG(logError, "Failed to create extent '%s': %s",
                     extent->backingFile != nullptr ? extent->backingFile : "",
                     DiskLib_Err2String(error));
        }
        return error;
    };
    // The existing extent comes last: it goes back to its old length by itself when that fails.
    uint64_t start = link->capacity - lastLength + (growLast ? extents[0].length : 0);
    DiskLibError error = DISKLIB_SUCCESS;
    int32_t created = 0;
    for (; created < numFresh && DiskLibOk(error); created += DiskLibOk(error) ? 1 : 0) {
        error = create(&fresh[created], start);
        start += fresh[created].length;
    }
    if (DiskLibOk(error) && growLast) {
        error = create(&extents[0], link->capacity - lastLength);
    }
    if (DiskLibOk(error) && record != nullptr && record->cancel) {
        error = DISKLIB_CANCELLED;
    }
    std::vector<Owned<char>> lines;
    if (DiskLibOk(error)) {
        error = ComposeNewLines(link, fresh, numFresh, &lines);
    }
    if (!DiskLibOk(error)) {
        RemoveNewExtents(fresh, created, basePath.get());
        return error;
    }

    // The old lines come back when the new ones can't be written.
    const int32_t oldCount = descriptor->numExtents;
    auto* grown = static_cast<DescriptorExtent*>(
        UtilSafeCalloc0(oldCount + numFresh, sizeof(DescriptorExtent)));
    std::copy_n(descriptor->extents, oldCount, grown);
    if (growLast) {
        grown[last].size = extents[0].length;
    }
    for (int32_t i = 0; i < numFresh; i++) {
        grown[oldCount + i] = {fresh[i].extentType, fresh[i].perm, fresh[i].length,
                               lines[i].release()};
    }
    std::swap(descriptor->extents, grown);
    const Owned<DescriptorExtent> oldLines(grown);
    descriptor->numExtents = oldCount + numFresh;
    descriptor->changed = true;
    error = DescriptorWrite(descriptor, link->extents, false);
    if (!DiskLibOk(error)) {
        for (int32_t i = 0; i < numFresh; i++) {
            free(descriptor->extents[oldCount + i].text);
        }
        descriptor->numExtents = oldCount;
        if (growLast) {
            descriptor->extents[last].size = lastLength;
        }
        RemoveNewExtents(fresh, numFresh, basePath.get());
        return error;
    }
    if (!growNow) {
        DescriptorRefreshExtentLengths(descriptor, link->extents);
        link->capacity += total - lastLength;
    }
    LINK_LOG(logInfo, "Completed %s disk links.", operation);
    return DISKLIB_SUCCESS;
}
