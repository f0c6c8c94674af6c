#include "quellix/quellix.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "base/bitVector.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "companion/diskLibDigest.h"
#include "companion/diskLibSidecar.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibFilters.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNative.h"
#include "io/file.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "system/featureState.h"

namespace {

// Bits of the flags for children and clones.
constexpr uint32_t wantSeSparse = 0x4000;
constexpr uint32_t withoutDigest = 0x20000;
constexpr uint32_t nativeSnapshot = 0x80000;
constexpr uint32_t newIdentity = 0x200000;
constexpr uint32_t withoutFilters = 0x400000;
constexpr uint32_t keepObject = 0x800000;
constexpr uint32_t finalizeObject = 0x1000000;
constexpr uint32_t passedOn = 0x10;  // as the create flag 0x2000, which the chain reads

constexpr uint32_t defaultGarnGrain = 128;

DiskLibCreateParam Param(DiskLibCreateType type, DiskLibAdapterType adapter,
                         DiskLibCryptoCreateParam* crypto, const char* fileName,
                         uint64_t capacity) {
    DiskLibCreateParam param = {};
    param.createType = type;
    param.adapterType = adapter;
    param.crypto = crypto;
    param.fileName = const_cast<char*>(fileName);
    param.capacity = capacity;
    return param;
}

void SetSectorSizes(DiskLibCreateParam* param, uint32_t logicalSize, uint32_t physicalSize) {
    if (FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        param->logicalSectorSize = logicalSize;
        param->physicalSectorSize = physicalSize;
    }
}

DiskLibError GetInfo(DiskLibHandle handle, OwnedDiskLibInfo* info) {
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &record);
    info->reset(record);
    return error;
}

// Information of a disk that is opened for it alone.
DiskLibError GetInfoByPath(const char* path, OwnedDiskLibInfo* info) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    const DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, nullptr, &handle, &record);
    info->reset(record);
    return DiskLibOk(error) ? DiskLib_Close(handle) : error;
}

bool IsGiven(const char* text) {
    return text != nullptr && *text != '\0';
}

DiskLibError CreateGarn(DiskLibCreateParam* param, bool digest, uint32_t flags,
                        DiskLibProgressFunc progress, void* progressData, const char* objectPolicy,
                        const char* policy) {
    param->cowGran = defaultGarnGrain;
    param->spifSpecList = policy;
    if ((flags & withoutFilters) != 0) {
        param->flags = CREATE_NO_FILTERS;
    }
    const auto make = digest ? DiskLib_CreateDigestObjExtParams : DiskLib_CreateObjExtParams;
    DiskLibError error =
        make(param->fileName, param->createType, 0, objectPolicy, nullptr, &param->objParams);
    if (DiskLibOk(error)) {
        error = DiskLib_Create(param, progress, progressData);
        DiskLib_FreeObjExtParams(&param->objParams);
    }
    return error;
}

// What both clones of the hypervisor's disks do before they copy.
DiskLibError PrepareClone(DiskLibHandle handle, const char* objectPolicy, const char* policy,
                          DiskLibCreateParam* param) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    param->spifSpecList = policy;
    SetSectorSizes(param, info->logicalSectorSize, info->physicalSectorSize);
    return DiskLib_CloneCreateObjExtParams(info.get(), param->fileName, param->createType, 0,
                                           objectPolicy, nullptr, param->flags, &param->objParams);
}

uint32_t CloneFlags(uint32_t flags) {
    return ((flags & withoutFilters) == 0 ? CREATE_CHANGE_CONFIG : 0) |
           ((flags & passedOn) != 0 ? 0x2000 : 0) |
           ((flags & finalizeObject) != 0 ? CREATE_FINALIZE_OBJECT_CHILD : 0);
}

// Collects what an enumeration names.
struct Names {
    std::vector<char*> keys;
    std::vector<char*> values;

    ~Names() {
        Free(&keys);
        Free(&values);
    }
    static void Free(std::vector<char*>* list) {
        for (char* text : *list) {
            free(text);
        }
        list->clear();
    }
    // Hands the texts to the caller, who may not want them.
    static void Give(std::vector<char*>* list, char*** result) {
        if (result == nullptr) {
            return;
        }
        *result = static_cast<char**>(UtilSafeCalloc0(list->size() + 1, sizeof(char*)));
        std::copy(list->begin(), list->end(), *result);
        list->clear();
    }
};

void AddSidecar(void* data, const char* key, const char* fileName, uint32_t, uint32_t) {
    auto* names = static_cast<Names*>(data);
    names->keys.push_back(UtilSafeStrdup0(key));
    names->values.push_back(UtilSafeStrdup0(fileName));
}

void AddExtent(void* data, const char* name, uint32_t, uint32_t) {
    static_cast<Names*>(data)->values.push_back(UtilSafeStrdup0(name));
}

}  // namespace

// --- Start

bool Quellix_Init() {
    if (!DiskLib_Init()) {
        return false;
    }
    Unicode_Init();
    return true;
}

void Quellix_InitAsync() {
    diskLibMiscOptions.aioMgrName = "Generic";
}

void Quellix_InitDirect() {
    diskLibMiscOptions.aioMgrDirectName = "Kernel";
}

// --- Errors

bool Quellix_IsSuccess(DiskLibError error) {
    return DiskLibOk(error);
}

uint32_t Quellix_GetErrorType(DiskLibError error) {
    return DiskLibErrorCode(error);
}

uint32_t Quellix_ExtractFileIOErr(DiskLibError error) {
    return error >> 12 & 0xF;
}

uint32_t Quellix_ExtractSystemErr(DiskLibError error) {
    return error >> 16;
}

// --- The same as in diskLib.h

const char* Quellix_Err2String(DiskLibError error) {
    return DiskLib_Err2String(error);
}

const char* Quellix_Err2MsgString(DiskLibError error) {
    return DiskLib_Err2MsgString(error);
}

void Quellix_Exit() {
    DiskLib_Exit();
}

DiskLibError Quellix_Open(const char* fileName, DiskLibOpenFlags flags, KeySafeUserRing* ring,
                          DiskLibHandle* handle) {
    return DiskLib_Open(fileName, flags, ring, handle);
}

DiskLibError Quellix_OpenWithInfo(const char* fileName, DiskLibOpenFlags flags,
                                  KeySafeUserRing* ring, DiskLibHandle* handle,
                                  DiskLibInfo** info) {
    return DiskLib_OpenWithInfo(fileName, flags, ring, handle, info);
}

DiskLibError Quellix_Close(DiskLibHandle handle) {
    return DiskLib_Close(handle);
}

DiskLibError Quellix_Read(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibCompletionCB callback, void* clientData) {
    return DiskLib_Read(handle, startSector, numSectors, buffer, callback, clientData);
}

DiskLibError Quellix_Write(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibCompletionCB callback, void* clientData) {
    return DiskLib_Write(handle, startSector, numSectors, buffer, callback, clientData);
}

DiskLibError Quellix_Sync(DiskLibHandle handle, DiskLibCompletionCB callback, void* clientData) {
    return DiskLib_Sync(handle, callback, clientData);
}

DiskLibError Quellix_Unlink(const char* fileName, KeySafeUserRing* ring) {
    return DiskLib_Unlink(fileName, ring);
}

DiskLibError Quellix_Rename(const char* oldName, const char* newName, KeySafeUserRing* ring) {
    return DiskLib_Rename(oldName, newName, ring);
}

DiskLibError Quellix_GetInfo(DiskLibHandle handle, DiskLibInfo** info) {
    return DiskLib_GetInfo(handle, info);
}

void Quellix_FreeInfo(DiskLibInfo* info) {
    DiskLib_FreeInfo(info);
}

DiskLibError Quellix_GetSparseDiskInfo(DiskLibHandle handle, bool* sparse, DiskLibCreateType* type,
                                       uint32_t* grain) {
    return DiskLib_GetSparseDiskInfo(handle, sparse, type, grain);
}

DiskLibError Quellix_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest) {
    return DiskLib_DigestGetInfo(handle, info, digest);
}

char* Quellix_BlockTrackFileName(DiskLibHandle handle) {
    return DiskLib_BlockTrackFileName(handle);
}

DiskLibError Quellix_BlockTrackSetFileName(DiskLibHandle handle) {
    return DiskLib_BlockTrackSetFileName(handle);
}

char* Quellix_BlockTrackMakeFileName(const char* path) {
    return DiskLib_BlockTrackMakeFileName(path);
}

DiskLibError Quellix_BlockTrackRdmClone(const char* sourceTrackFile, DiskLibHandle destination) {
    return DiskLib_BlockTrackRdmClone(sourceTrackFile, destination);
}

char* Quellix_SidecarMakeFileName(const char* path, const char* key) {
    return DiskLib_SidecarMakeFileName(path, key);
}

DiskLibError Quellix_SidecarUpdateDDB(DiskLibHandle handle) {
    return DiskLib_SidecarUpdateDDB(handle);
}

DiskLibError Quellix_PostCloneRDM(const char* source, const char* destination,
                                  DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_PostCloneRDM(source, destination, progress, progressData);
}

DiskLibError Quellix_EnableRero(const char* path, char** archiveURI) {
    return DiskLib_EnableRero(path, archiveURI);
}

DiskLibError Quellix_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI) {
    return DiskLib_DisableRero(path, flag, snapshotURI, progress, progressData, baseURI);
}

DiskLibError Quellix_GetSectorChunkSize(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                        uint64_t* chunkSize) {
    return DiskLib_GetSectorChunkSize(handle, firstLink, numLinks, chunkSize);
}

DiskLibError Quellix_GetAllocatedSectorChunks(DiskLibHandle handle, uint32_t firstLink,
                                              uint32_t numLinks, uint64_t* chunkSize,
                                              BitVector** chunks) {
    return DiskLib_GetAllocatedChunksAll(handle, firstLink, numLinks, chunkSize, chunks);
}

DiskLibError Quellix_GetAllocatedSectorChunksInRangeWithFlags(
    DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks, uint64_t chunkSize, uint64_t start,
    uint32_t flags, DiskLibProgressFunc progress, void* progressData, uint64_t* numChunks,
    BitVector** chunks) {
    return DiskLib_GetAllocatedChunks(handle, firstLink, numLinks, chunkSize, start, flags,
                                      progress, progressData, numChunks, chunks);
}

DiskLibError Quellix_GetAllocatedSectorChunksInRange(DiskLibHandle handle, uint32_t firstLink,
                                                     uint32_t numLinks, uint64_t chunkSize,
                                                     uint64_t start, DiskLibProgressFunc progress,
                                                     void* progressData, uint64_t* numChunks,
                                                     BitVector** chunks) {
    return DiskLib_GetAllocatedChunks(handle, firstLink, numLinks, chunkSize, start, 0, progress,
                                      progressData, numChunks, chunks);
}

DiskLibError Quellix_GetAllocatedChunksBeginHint(DiskLibHandle handle, uint64_t startSector) {
    return DiskLib_GetAllocatedChunksBeginHint(handle, startSector);
}

DiskLibError Quellix_GetAllocatedChunksEndHint(DiskLibHandle handle) {
    return DiskLib_GetAllocatedChunksEndHint(handle);
}

DiskLibError Quellix_SetPerformanceHint(DiskLibHandle handle, uint32_t hint) {
    return DiskLib_SetPerformanceHint(handle, hint);
}

DiskLibError Quellix_DBGet(DiskLibHandle handle, const char* key, char** value) {
    return DiskLib_DBGet(handle, key, value);
}

DiskLibError Quellix_DBSet(DiskLibHandle handle, const char* key, const char* value) {
    return DiskLib_DBSet(handle, key, value);
}

DiskLibError Quellix_DBRemove(DiskLibHandle handle, const char* key) {
    return DiskLib_DBRemove(handle, key);
}

char** Quellix_DBEnum(DiskLibHandle handle) {
    return DiskLib_DBEnum(handle);
}

bool Quellix_DBCopyIgnoreKey(const char* key, uint32_t copyFlags) {
    return DiskLib_DBCopyIgnoreKey(key, copyFlags);
}

DiskLibError Quellix_SpaceNeededForClone(DiskLibHandle handle, const DiskLibCreateType* type,
                                         uint64_t* bytes) {
    return DiskLib_SpaceNeededForClone(handle, type, bytes);
}

DiskLibError Quellix_GetContentID(DiskLibHandle handle, uint32_t* contentID) {
    return DiskLib_GetContentID(handle, contentID);
}

DiskLibError Quellix_GetUnmapInfo(DiskLibHandle handle, DiskLibUnmapInfo* info) {
    return DiskLib_GetUnmapInfo(handle, info);
}

DiskLibError Quellix_Unmap(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB callback, void* clientData) {
    return DiskLib_Unmap(handle, startSector, numSectors, progress, progressData, callback,
                         clientData);
}

DiskLibError Quellix_NotifyClone(DiskLibHandle handle, const char* filters,
                                 DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_NotifyClone(handle, filters, progress, progressData);
}

DiskLibError Quellix_GlidoraHintBegin(const char* path, const char* destinationHost,
                                      void* context) {
    return DiskLib_GlidoraHintBegin(path, destinationHost, context);
}

DiskLibError Quellix_GlidoraHintComplete(const char* path) {
    return DiskLib_GlidoraHintComplete(path);
}

DiskLibError Quellix_GetEncryptionKey(DiskLibHandle handle, char** keySafeText, uint32_t* keyID) {
    return DiskLib_GetEncryptionKey(handle, keySafeText, keyID);
}

DiskLibError Quellix_SetEncryptionKey(DiskLibHandle handle, const char* keySafeText,
                                      uint32_t keyID) {
    return DiskLib_SetEncryptionKey(handle, keySafeText, keyID);
}

DiskLibError Quellix_Reparent(const char* child, const char* parent, KeySafeUserRing* ring) {
    return DiskLib_Reparent(child, parent, ring, false);
}

DiskLibError Quellix_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options) {
    return DiskLib_DigestDiskAttach(path, digestPath, ring, options, nullptr, nullptr);
}

DiskLibError Quellix_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       bool* match) {
    return DiskLib_MatchFilterConfig(path, policy, specList, nullptr, nullptr, match);
}

// --- Creation

DiskLibError Quellix_CreateMonoSparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                      const char* fileName, uint64_t capacity, uint64_t grain,
                                      uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                      DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, adapter, crypto, fileName, capacity);
    param.grainSize = grain;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateMonoFlat(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                    const char* fileName, uint64_t capacity, bool zeroed,
                                    uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                    DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_MONOLITHIC_FLAT, adapter, crypto, fileName, capacity);
    param.allocType = zeroed ? DISKLIB_ALLOCATE_ZEROED : DISKLIB_ALLOCATE_ON_DEMAND;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateTwoGBSparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                       const char* fileName, uint64_t capacity, uint64_t grain,
                                       uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                       DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_TWOGB_SPARSE, adapter, crypto, fileName, capacity);
    param.grainSize = grain;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateTwoGBFlat(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                     const char* fileName, uint64_t capacity, bool allocate,
                                     uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                     DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_TWOGB_FLAT, adapter, crypto, fileName, capacity);
    param.allocate = allocate;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateStreamOptimized(DiskLibAdapterType adapter,
                                           DiskLibCryptoCreateParam* crypto, const char* fileName,
                                           uint64_t capacity, uint64_t grain,
                                           uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                           DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_STREAM_OPTIMIZED, adapter, crypto, fileName, capacity);
    param.grainSize = grain;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateSESparse(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                    const char* fileName, uint64_t capacity, uint32_t grain,
                                    uint32_t logicalSectorSize, uint32_t physicalSectorSize,
                                    DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_SE_SPARSE, adapter, crypto, fileName, capacity);
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    param.cowGran = grain;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateRDM(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                               const char* fileName, uint64_t capacity, uint32_t logicalSectorSize,
                               uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                               void* progressData, bool passthrough, const char* devicePath) {
    DiskLibCreateParam param =
        Param(passthrough ? DISKLIB_CREATE_GARN_PASSTHROUGH_RDM : DISKLIB_CREATE_GARN_RDM, adapter,
              crypto, fileName, capacity);
    param.devicePath = devicePath;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return DiskLib_Create(&param, progress, progressData);
}

DiskLibError Quellix_CreateGarn(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                const char* fileName, uint64_t capacity, bool thin, bool digest,
                                uint32_t flags, uint32_t logicalSectorSize,
                                uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                                void* progressData, const char* objectPolicy, const char* policy) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, adapter, crypto, fileName, capacity);
    param.allocType = thin ? DISKLIB_ALLOCATE_ON_DEMAND : DISKLIB_ALLOCATE_SCRUBBED;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return CreateGarn(&param, digest, flags, progress, progressData, objectPolicy, policy);
}

DiskLibError Quellix_CreateGarnClone(DiskLibAdapterType adapter, DiskLibCryptoCreateParam* crypto,
                                     const char* fileName, uint64_t capacity, bool thin,
                                     bool digest, uint32_t flags, uint32_t logicalSectorSize,
                                     uint32_t physicalSectorSize, DiskLibProgressFunc progress,
                                     void* progressData, const char* objectPolicy,
                                     const char* policy) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, adapter, crypto, fileName, capacity);
    param.allocType = thin ? DISKLIB_ALLOCATE_ON_DEMAND : DISKLIB_ALLOCATE_ZEROED;
    SetSectorSizes(&param, logicalSectorSize, physicalSectorSize);
    return CreateGarn(&param, digest, flags, progress, progressData, objectPolicy, policy);
}

// --- Children and clones

DiskLibError Quellix_CreateChild(DiskLibHandle handle, DiskLibAdapterType adapter,
                                 DiskLibCryptoCreateParam* crypto, const char* fileName,
                                 DiskLibProgressFunc progress, void* progressData) {
    return Quellix_CreateChildExt(handle, adapter, crypto, fileName, 0, nullptr, progress,
                                  progressData);
}

DiskLibError Quellix_CreateChildExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint32_t flags, const QuellixSeSparseParams* seSparse,
                                    DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param = {};
    const DiskLibError error = DiskLib_CreateChildCreateParam(handle, fileName, &param);
    if (!DiskLibOk(error)) {
        return error;
    }
    param.adapterType = adapter;
    param.crypto = crypto;
    if ((flags & wantSeSparse) != 0 && seSparse != nullptr) {
        param.createType = DISKLIB_CREATE_SE_SPARSE;
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        param.cowGran = seSparse->grain;
    }
    if ((flags & nativeSnapshot) != 0) {
        param.flags = CREATE_NATIVE_FORCE | CREATE_FINALIZE_COPIED_CHILD | CREATE_NATIVE_SNAPSHOT |
                      ((flags & keepObject) != 0 ? CREATE_NATIVE_KEEP_OBJECT : 0);
    }
    param.flags |= ((flags & newIdentity) != 0 ? CREATE_NEW_IDENTITY : 0) |
                   ((flags & withoutDigest) != 0 ? CREATE_NO_DIGEST : 0) |
                   ((flags & withoutFilters) != 0 ? CREATE_NO_FILTERS : 0) |
                   ((flags & passedOn) != 0 ? 0x2000 : 0);
    return DiskLib_CreateChild(handle, &param, progress, progressData);
}

DiskLibError Quellix_IsCloneChildSupported(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError Quellix_FinalizeCopiedChild(DiskLibHandle handle, uint32_t flags, void* function,
                                         void* data) {
    const DiskLibCreateFlags createFlags =
        CREATE_FINALIZE_COPIED_CHILD |
        ((flags & finalizeObject) != 0 ? CREATE_FINALIZE_OBJECT_CHILD : 0);
    return DiskLib_FinalizeCopiedChild(handle, createFlags, function, data);
}

DiskLibError Quellix_CloneTwoGBFlat(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint64_t capacity, bool allocate, DiskLibProgressFunc progress,
                                    void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_TWOGB_FLAT, adapter, crypto, fileName, capacity);
    param.allocate = allocate;
    return DiskLib_Clone(handle, &param, progress, progressData);
}

DiskLibError Quellix_CloneTwoGBSparse(DiskLibHandle handle, DiskLibAdapterType adapter,
                                      DiskLibCryptoCreateParam* crypto, const char* fileName,
                                      uint64_t capacity, uint64_t grain,
                                      DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_TWOGB_SPARSE, adapter, crypto, fileName, capacity);
    param.grainSize = grain;
    return DiskLib_Clone(handle, &param, progress, progressData);
}

DiskLibError Quellix_CloneGarn(DiskLibHandle handle, DiskLibAdapterType adapter,
                               DiskLibCryptoCreateParam* crypto, const char* fileName,
                               uint64_t capacity, DiskLibProgressFunc progress, void* progressData,
                               const char* objectPolicy, const char* policy) {
    return Quellix_CloneGarnEx2(handle, adapter, crypto, fileName, capacity,
                                DISKLIB_ALLOCATE_SCRUBBED, 0, nullptr, progress, progressData,
                                objectPolicy, policy);
}

DiskLibError Quellix_CloneGarnExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                  DiskLibCryptoCreateParam* crypto, const char* fileName,
                                  uint64_t capacity, bool thin, DiskLibProgressFunc progress,
                                  void* progressData, const char* objectPolicy,
                                  const char* policy) {
    return Quellix_CloneGarnEx2(handle, adapter, crypto, fileName, capacity,
                                thin ? DISKLIB_ALLOCATE_ON_DEMAND : DISKLIB_ALLOCATE_SCRUBBED, 0,
                                nullptr, progress, progressData, objectPolicy, policy);
}

DiskLibError Quellix_CloneGarnEx2(DiskLibHandle handle, DiskLibAdapterType adapter,
                                  DiskLibCryptoCreateParam* crypto, const char* fileName,
                                  uint64_t capacity, DiskLibAllocateType allocType, uint32_t flags,
                                  const QuellixSeSparseParams* seSparse,
                                  DiskLibProgressFunc progress, void* progressData,
                                  const char* objectPolicy, const char* policy) {
    constexpr uint32_t copySomeKeys = 0x10000;
    const bool isSeSparse = (flags & wantSeSparse) != 0 && seSparse != nullptr;
    DiskLibCreateParam param = Param(isSeSparse ? DISKLIB_CREATE_SE_SPARSE : DISKLIB_CREATE_GARN,
                                     adapter, crypto, fileName, capacity);
    param.allocType = isSeSparse ? DISKLIB_ALLOCATE_ON_DEMAND : allocType;
    param.cowGran = isSeSparse ? seSparse->grain : 0;
    param.ddbCopyMask = (flags & copySomeKeys) != 0 ? 2 : 0;
    param.flags = CloneFlags(flags) | ((flags & withoutDigest) != 0 ? CREATE_NO_DIGEST : 0);
    DiskLibError error = PrepareClone(handle, objectPolicy, policy, &param);
    if (DiskLibOk(error)) {
        error = DiskLib_Clone(handle, &param, progress, progressData);
        DiskLib_FreeObjExtParams(&param.objParams);
    }
    return error;
}

DiskLibError Quellix_CloneChildGarn(DiskLibHandle handle, DiskLibAdapterType adapter,
                                    DiskLibCryptoCreateParam* crypto, const char* fileName,
                                    uint64_t capacity, DiskLibProgressFunc progress,
                                    void* progressData, const char* objectPolicy,
                                    const char* policy) {
    return Quellix_CloneChildGarnExt(handle, adapter, crypto, fileName, capacity, 0, nullptr,
                                     progress, progressData, objectPolicy, policy);
}

DiskLibError Quellix_CloneChildGarnExt(DiskLibHandle handle, DiskLibAdapterType adapter,
                                       DiskLibCryptoCreateParam* crypto, const char* fileName,
                                       uint64_t capacity, uint32_t flags,
                                       const QuellixDestParent* parent,
                                       DiskLibProgressFunc progress, void* progressData,
                                       const char* objectPolicy, const char* policy) {
    const DiskLibHandle parentDisk = parent != nullptr ? parent->handle : nullptr;
    const char* parentName = parentDisk != nullptr ? DiskChainFileName(parentDisk->chain) : nullptr;
    const bool isSeSparse = parent != nullptr && (flags & wantSeSparse) != 0;
    DiskLibCreateParam param =
        Param(isSeSparse ? DISKLIB_CREATE_SE_SPARSE : DISKLIB_CREATE_GARN_SPARSE, adapter, crypto,
              fileName, capacity);
    if (isSeSparse) {
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        param.cowGran = parent->grain;
    }
    if ((flags & nativeSnapshot) != 0) {
        param.flags = CREATE_NATIVE_FORCE | CREATE_NATIVE_SNAPSHOT |
                      ((flags & keepObject) != 0 ? CREATE_NATIVE_KEEP_OBJECT : 0);
    } else if ((flags & withoutDigest) != 0) {
        param.flags = CREATE_NO_DIGEST;
    }
    param.flags |= CloneFlags(flags) | ((flags & newIdentity) != 0 ? CREATE_NEW_IDENTITY : 0);
    DiskLibError error = PrepareClone(handle, objectPolicy, policy, &param);
    if (DiskLibOk(error)) {
        error =
            DiskLib_CloneChildWithDestParent(handle, parentName, &param, progress, progressData, 0);
        DiskLib_FreeObjExtParams(&param.objParams);
    }
    return error;
}

// --- Questions

DiskLibError Quellix_GetDiskType(DiskLibHandle handle, uint32_t* type) {
    // By create type: the first six keep their numbers, those behind have moved on.
    constexpr uint8_t types[DISKLIB_CREATE_INVALID] = {0,  1,  2,  3,  4,  5,  6,  8,  9, 10,
                                                       11, 12, 13, 14, 15, 16, 17, 18, 0, 20,
                                                       21, 22, 23, 0,  0,  0,  27, 13, 0};
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (DiskLibOk(error)) {
        *type = info->createType < std::size(types) ? types[info->createType] : 0;
    }
    return error;
}

DiskLibError Quellix_GetFileAllocationType(DiskLibHandle handle, DiskLibFileAllocationType* type) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (DiskLibOk(error)) {
        const DiskLibFileAllocationType found = info->fileAllocType;
        *type = found >= DISKLIB_FILE_ALLOCATION_ZEROED && found <= DISKLIB_FILE_ALLOCATION_NFS_THIN
                    ? found
                    : DISKLIB_FILE_ALLOCATION_UNKNOWN;
    }
    return error;
}

DiskLibError Quellix_GetSize(DiskLibHandle handle, uint64_t* capacity, uint64_t* used) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (capacity != nullptr) {
        *capacity = info->capacity;
    }
    return used != nullptr ? DiskLib_BottomLinkSpaceUsed(handle, true, used) : DISKLIB_SUCCESS;
}

DiskLibError Quellix_SetContentID(DiskLibHandle handle, uint32_t contentID) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    info->CID = contentID;
    return DiskLib_SetInfo(handle, info.get());
}

DiskLibError Quellix_SetParentContentID(DiskLibHandle handle, uint32_t contentID) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    info->parentCID = contentID;
    return DiskLib_SetInfo(handle, info.get());
}

DiskLibError Quellix_GetParentContentID(DiskLibHandle handle, uint32_t* contentID) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (DiskLibOk(error) && contentID != nullptr) {
        *contentID = info->parentCID;
    }
    return error;
}

DiskLibError Quellix_IsDescriptorFile(const char* path, bool* result) {
    if (result == nullptr) {
        return DISKLIB_INVAL;
    }
    *result = DiskLib_IsDescriptorFile(path);
    return DISKLIB_SUCCESS;
}

DiskLibError Quellix_IsDeltaDisk(const char* path, bool* result) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfoByPath(path, &info);
    if (DiskLibOk(error)) {
        *result = IsGiven(info->parentFileNameHint) || IsGiven(info->nativeParentHint);
    }
    return error;
}

DiskLibError Quellix_GetParentFilePath(const char* path, char** parentPath) {
    if (!File_IsFullPath(path) || parentPath == nullptr) {
        return DISKLIB_INVAL;
    }
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfoByPath(path, &info);
    return DiskLibOk(error) ? DiskLibGetParentPath(path, info->parentFileNameHint,
                                                   info->nativeParentHint, parentPath)
                            : error;
}

DiskLibError Quellix_SidecarGetFiles(DiskLibHandle handle, char*** keys, char*** fileNames,
                                     uint32_t* count) {
    Names names;
    const DiskLibError error = DiskLib_SidecarEnum(handle, AddSidecar, &names);
    if (!DiskLibOk(error)) {
        return error;
    }
    *count = static_cast<uint32_t>(names.keys.size());
    Names::Give(&names.keys, keys);
    Names::Give(&names.values, fileNames);
    return DISKLIB_SUCCESS;
}

DiskLibError Quellix_EnumerateExtents(const char* path, uint32_t* count, char*** result) {
    Names names;
    const DiskLibError error = DiskLib_EnumExtents(path, nullptr, AddExtent, &names);
    *count = static_cast<uint32_t>(names.values.size());
    Names::Give(&names.values, result);
    return error;
}

DiskLibError Quellix_DigestGetHashByOffset(DiskLibHandle handle, uint32_t count, uint64_t* sectors,
                                           uint32_t* hashSize, uint8_t** hashes) {
    DiskLibDigestInfo* digest = nullptr;
    DiskLibError error = DiskLib_DigestGetInfo(handle, nullptr, &digest);
    if (!DiskLibOk(error) || digest == nullptr) {
        return DiskLibOk(error) ? DISKLIB_DIGEST : error;
    }
    const uint32_t size = digest->entrySize;
    DiskLib_DigestFreeInfo(digest);
    const OwnedBitVector valid(BitVector_Alloc(count));
    Owned<uint8_t> result(static_cast<uint8_t*>(calloc(count, size)));  // zeros where none is valid
    if (valid == nullptr || result == nullptr) {
        return DISKLIB_INVAL;
    }
    error = DiskLib_DigestGetHashByOffset(handle, count, sectors, valid.get(), result.get());
    if (DiskLibOk(error)) {
        *hashSize = size;
        *hashes = result.release();
    }
    return error;
}

DiskLibError Quellix_GetPMemDiskUUID(const char* path, char** uuid, bool* isPMem) {
    uint32_t objType = 0;
    const DiskLibError error = DiskLib_GetUniqueID(path, uuid, &objType);
    if (DiskLibOk(error)) {
        *isPMem = objType == OBJ_TYPE_PMEM;
    }
    return error;
}

// --- Encryption

DiskLibError Quellix_CreateCryptoParam(const char* providerID, const char* keyID,
                                       DiskLibCryptoCreateParam** crypto) {
    KeySafeUserRing* record = nullptr;
    KeySafeError error = KeySafeUserRing_Create(&record);
    OwnedKeySafeUserRing ring(record);
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafeUserRing_AddFQID(record, providerID, keyID, nullptr);
    }
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
    }
    *crypto = DiskLibCryptoCreateParam_Create(1);
    DiskLibCryptoCreateParam_SetUserRing(*crypto, ring.release());
    return DISKLIB_SUCCESS;
}

void Quellix_FreeCryptoParam(DiskLibCryptoCreateParam* crypto) {
    if (crypto != nullptr) {
        KeySafeUserRing_Destroy(DiskLibCryptoCreateParam_GetUserRing(crypto));
        DiskLibCryptoCreateParam_Destroy(crypto);
    }
}
