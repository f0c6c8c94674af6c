// Creating disks.
#include <cerrno>
#include <chrono>
#include <cstring>
#include <memory>
#include <string>

#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibKeysInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/ioFiltersInt.h"
#include "io/file.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCreateInt.h"
#include "lifecycle/diskLibLayoutInt.h"
#include "object/hostDisk.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "partition/geometry.h"
#include "system/featureState.h"
#include "system/id.h"

namespace {

constexpr uint32_t freshDiskCID = 0xFFFFFFFE;
constexpr uint64_t smallPassthroughCapacity = 8192;  // sectors, for a device without a size
constexpr uint32_t supports512 = 0x1;
constexpr uint32_t supports4096 = 0x4;

// What a creation found out for the new disk's database.
struct Facts {
    DiskLibGeometry geometry;
    DiskLibGeometry biosGeometry;
    bool thin;
    std::string shadowFile;  // beside a partitioned device
};

// What the pipeline itself put into the caller's record, taken out again when it is done.
class Borrowed {
public:
    explicit Borrowed(DiskLibCreateParam* record) : param(record) {}
    ~Borrowed() {
        if (madeObjParams) {
            DiskLib_FreeObjExtParams(&param->objParams);
            param->objParams = nullptr;
        }
        if (madeDataKeys) {
            DiskLibDataKeysDestroy(param->crypto->dataKeys);
            param->crypto->dataKeys = nullptr;
        }
    }
    Borrowed(const Borrowed&) = delete;
    Borrowed& operator=(const Borrowed&) = delete;

    bool madeObjParams = false;
    bool madeDataKeys = false;
    OwnedFiltLibConfig filters;

private:
    DiskLibCreateParam* param;
};

bool IsEncrypted(const DiskLibCreateParam* param) {
    return param->crypto != nullptr && param->crypto->mode != 0;
}

DiskLibError CheckRecord(const DiskLibCreateParam* param) {
    const char* type = DiskLib_CreateTypeStr(param->createType);
    if (param->createType < DISKLIB_CREATE_CUSTOM || param->createType >= DISKLIB_CREATE_INVALID) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid create type %s\n",
                             type);
    }
    if (param->createType == DISKLIB_CREATE_LEGACY_PLAIN ||
        param->createType == DISKLIB_CREATE_LEGACY_SAFE_RAW) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Unsupported create type %s\n",
                             type);
    }
    if (param->adapterType < DISKLIB_ADAPTER_IDE || param->adapterType > DISKLIB_ADAPTER_NONE) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid adapter type %s\n",
                             "Invalid");
    }
    switch (param->createType) {
        case DISKLIB_CREATE_GARN_LEGACY:
        case DISKLIB_CREATE_GARN_LEGACY_SPARSE:
            return DiskLibRefuse(
                DISKLIB_NOTSUPPORTED,
                "DISKLIB-LIB_CREATE   : Creating legacy disks is no longer supported.\n");
        case DISKLIB_CREATE_PLUGIN:
            return DiskLibRefuse(
                DISKLIB_INVAL,
                "DISKLIB-LIB_CREATE   : Creating disks backed by plugins is not supported.\n");
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
        case DISKLIB_CREATE_VPC_FLAT:
        case DISKLIB_CREATE_VPC_SPARSE:
        case DISKLIB_CREATE_PARALLELS:
        case DISKLIB_CREATE_VHDX:
            return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Unknown create type.\n");
        default:
            break;
    }
    return type != nullptr
               ? DISKLIB_SUCCESS
               : DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Unknown create type.\n");
}

DiskLibError PrepareCrypto(DiskLibCryptoCreateParam* crypto, Borrowed* borrowed) {
    if (crypto->userRing == nullptr) {
        return DiskLibRefuse(DISKLIB_NOKEY, "DISKLIB-LIB_CREATE   : No user ring given.\n");
    }
    const KeySafeError error = KeySafeUserRing_FollowAllLocators(nullptr, crypto->userRing);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        return DiskLibRefuse(DiskLib_MakeError(DISKLIB_KEYSAFE, error),
                             "DISKLIB-LIB_CREATE   : Failed to follow key locators: %s\n",
                             KeySafeError_ToString(error));
    }
    if (crypto->cipher == nullptr) {
        const DiskLibError cipherError =
            DiskLibGetAppropriateCipher(crypto->userRing, &crypto->cipher);
        if (!DiskLibOk(cipherError)) {
            return DiskLibRefuse(cipherError,
                                 "DISKLIB-LIB_CREATE   : Failed to get appropriate cipher: %s\n",
                                 DiskLib_Err2String(cipherError));
        }
    }
    if (KeySafeUserRing_IsEmpty(crypto->userRing)) {
        return DISKLIB_NOKEY;
    }
    if (crypto->dataKeys == nullptr) {
        crypto->dataKeys = DiskLibDataKeysCreate();
        borrowed->madeDataKeys = true;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SettleSectorSizes(DiskLibCreateParam* param, uint64_t capacity, const char* name) {
    uint32_t mask = 0;
    const DiskLibError error = DiskLib_GetStorageSectorSizeSupport(name, &mask);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(
            error,
            "DISKLIB-LIB_CREATE   : Failed to get storage sector size support for \"%s\": "
            "%s\n",
            name, DiskLib_Err2String(error));
    }
    if (param->logicalSectorSize == 0) {
        const bool raw = DiskLib_IsGarn(param->createType) && DiskLib_IsRaw(param->createType);
        uint32_t size = 0;
        if (raw || (mask & supports512) != 0) {
            size = DISKLIB_SECTOR_SIZE;
        } else if ((mask & supports4096) != 0) {
            size = 4096;
        }
        if (size != 0) {
            param->logicalSectorSize = param->physicalSectorSize = size;
        }
    }
    return DiskLib_CheckSectorSizeSupport(param->createType, capacity, param->logicalSectorSize,
                                          param->physicalSectorSize, mask, nullptr);
}

// --- From the record to files

DiskLibError SettleRawCapacity(DiskLibCreateParam* param) {
    if (param->devicePath == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : No device name given.\n");
    }
    if (param->capacity != 0) {
        return DISKLIB_SUCCESS;
    }
    const uid_t user = Id_BeginSuperUser();
    const int64_t bytes = File_GetSize(param->devicePath);
    Id_EndSuperUser(user);
    param->capacity = bytes > 0 ? bytes / DISKLIB_SECTOR_SIZE : 0;
    if (param->capacity == 0 && param->createType == DISKLIB_CREATE_GARN_PASSTHROUGH_RDM) {
        param->capacity = smallPassthroughCapacity;
    }
    return DISKLIB_SUCCESS;
}

// The disk works all the same.
void WarnOfOtherAdapter(const DiskLibCreateParam* param, bool ideDevice) {
    const bool ide = param->adapterType == DISKLIB_ADAPTER_IDE;
    if (param->adapterType != DISKLIB_ADAPTER_NONE && ide != ideDevice) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Mismatched adapter type (adapter=%s, device=%s)",
                    ide ? "IDE" : "SCSI", ideDevice ? "IDE" : "SCSI");
    }
}

DiskLibError ReadDevice(const DiskLibCreateParam* param, uint64_t* sectors, Facts* facts) {
    if (param->devicePath == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : No full device name given.\n");
    }
    uint64_t bytes = 0;
    uint32_t logicalSize = 0;
    uint32_t physicalSize = 0;
    Geometry physical = {};
    Geometry bios = {};
    bool ide = false;
    const ObjLibError error = HostDisk_GetDeviceFacts(param->devicePath, &bytes, &logicalSize,
                                                      &physicalSize, &physical, &bios, &ide);
    if (error != OBJLIB_SUCCESS) {
        return DiskLibRefuse(DiskLib_MakeErrorFromObj(error),
                             "DISKLIB-LIB_CREATE   : Failed to get device facts: %s\n",
                             ObjLib_Err2String(error));
    }
    WarnOfOtherAdapter(param, ide);
    *sectors = bytes / DISKLIB_SECTOR_SIZE;
    facts->geometry = {physical.cylinders, physical.heads, physical.sectors};
    facts->biosGeometry = {bios.cylinders, bios.heads, bios.sectors};
    return DISKLIB_SUCCESS;
}

DiskLibError CheckCapacity(const DiskLibCreateParam* param, Facts* facts) {
    DiskLibCreateParamQuery query = {};
    query.mask = CREATE_PARAM_GET_CAPACITY | CREATE_PARAM_GET_FILE_NAME;
    DiskLib_CreateParamGetOrSet(const_cast<DiskLibCreateParam*>(param), &query);
    Geometry geometry = {};
    if (!Geometry_Capacity2CHS(param->adapterType, query.capacity, false, &geometry)) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Invalid disk size of %lu sectors specified\n",
                             query.capacity);
    }
    facts->geometry = {geometry.cylinders, geometry.heads, geometry.sectors};
    return DiskLibIsCapacitySupported(query.capacity, param->createType, true, query.fileName);
}

DiskLibError LayOut(DiskLibCreateParam* param, bool cloneTarget, DiskLibLayout* layout,
                    Facts* facts) {
    switch (param->createType) {
        case DISKLIB_CREATE_TWOGB_SPARSE:
            return DiskLibLayOutSplitSparse(param, layout);
        case DISKLIB_CREATE_STREAM_OPTIMIZED:
            DiskLibLayOutStreamOptimized(param, layout);
            return DISKLIB_SUCCESS;
        case DISKLIB_CREATE_MONOLITHIC_FLAT:
            facts->thin = param->allocType == DISKLIB_ALLOCATE_ON_DEMAND;
            DiskLibLayOutMonoFlat(param, cloneTarget, layout);
            return DISKLIB_SUCCESS;
        case DISKLIB_CREATE_TWOGB_FLAT:
            return DiskLibLayOutSplitFlat(param, cloneTarget, layout);
        case DISKLIB_CREATE_LEGACY_SPARSE:
            return DiskLibLayOutLegacySparse(param, true, layout);
        case DISKLIB_CREATE_FULL_DEVICE: {
            uint64_t sectors = 0;
            const DiskLibError error = ReadDevice(param, &sectors, facts);
            if (DiskLibOk(error)) {
                DiskLibLayOutFullDevice(param, sectors, layout);
            }
            return error;
        }
        case DISKLIB_CREATE_PARTITIONED_DEVICE:
            if (param->partitions == nullptr) {
                return DISKLIB_INVAL;
            }
            WarnOfOtherAdapter(param, param->partitions->facts.ide);
            facts->geometry = param->partitions->facts.geometry;
            facts->biosGeometry = param->partitions->facts.biosGeometry;
            return DiskLibLayOutPartitionedDevice(param, layout, &facts->shadowFile);
        default:
            if (param->cowGran == 0 && !DiskLib_IsRaw(param->createType)) {
                param->cowGran = param->createType == DISKLIB_CREATE_GARN_SPARSE ? 1 : 8;
            }
            facts->thin = param->createType == DISKLIB_CREATE_BREL_SPARSE ||
                          (param->createType == DISKLIB_CREATE_GARN &&
                           param->allocType == DISKLIB_ALLOCATE_ON_DEMAND);
            return DiskLibLayOutGarn(param, layout);
    }
}

DiskLibError Build(DiskLibCreateParam* param, bool cloneTarget, bool writeEncoding,
                   uint32_t encoding, DiskLibProgressFunc progress, void* progressData,
                   Facts* facts) {
    DiskLibError error = DISKLIB_SUCCESS;
    if (DiskLib_IsGarn(param->createType) && DiskLib_IsRaw(param->createType)) {
        error = SettleRawCapacity(param);
    }
    if (DiskLibOk(error) && param->createType != DISKLIB_CREATE_FULL_DEVICE &&
        param->createType != DISKLIB_CREATE_PARTITIONED_DEVICE) {
        error = CheckCapacity(param, facts);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (param->createType == DISKLIB_CREATE_CUSTOM) {
        param->descriptorCreateType = DISKLIB_CREATE_CUSTOM;
        return DiskLibCreateCustom(param, progress, progressData);
    }
    DiskLibLayout layout(param, writeEncoding, encoding);
    error = LayOut(param, cloneTarget, &layout, facts);
    if (DiskLibOk(error)) {
        error = layout.Create(progress, progressData);
    }
    if (!DiskLibOk(error) && !facts->shadowFile.empty()) {
        File_Unlink(facts->shadowFile.c_str());
    }
    return error;
}

// --- The new disk's database

// Writes the database of a new disk entry by entry, up to the first that fails.
class Stamp {
public:
    explicit Stamp(DiskLibHandle disk) : handle(disk) {}

    void Set(const char* key, const char* value) {
        Then(key, [&] { return DiskLibDBSet(handle, key, value, false, true); });
    }
    void Set(const char* key, uint32_t value) {
        Set(key, std::to_string(value).c_str());
    }
    void SetGeometry(const DiskLibGeometry& geometry, bool bios) {
        Then(bios ? "geometry.bios..." : "geometry...",
             [&] { return DiskLibSetGeometry(handle, &geometry, bios, false, true); });
    }
    DiskLibError Result() const {
        return error;
    }

private:
    template <typename Step>
    void Then(const char* key, Step step) {
        if (!DiskLibOk(error)) {
            return;
        }
        error = step();
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to set DDB '%s': %s", key,
                        DiskLib_Err2String(error));
        }
    }

    DiskLibHandle handle;
    DiskLibError error = DISKLIB_SUCCESS;
};

DiskLibError FillDatabase(DiskLibHandle handle, const DiskLibCreateParam* param,
                          const Facts& facts) {
    char longID[33];
    DiskLibGenerateLongContentID(freshDiskCID, longID);
    const Owned<char> uuid(DiskLib_GenerateUUID());
    if (uuid == nullptr) {
        return DiskLib_MakeErrorFromSystem(EIO);
    }
    const bool ownGeometry = param->geometry.sectors != 0 &&
                             param->createType != DISKLIB_CREATE_FULL_DEVICE &&
                             param->createType != DISKLIB_CREATE_PARTITIONED_DEVICE;
    Stamp stamp(handle);
    stamp.Set("longContentID", longID);
    stamp.Set("uuid", uuid.get());
    stamp.SetGeometry(ownGeometry ? param->geometry : facts.geometry, false);
    if (facts.biosGeometry.cylinders != 0) {
        stamp.SetGeometry(facts.biosGeometry, true);
    }
    if (param->logicalSectorSize != DISKLIB_SECTOR_SIZE && param->logicalSectorSize != 0) {
        stamp.Set("logicalSectorSize", param->logicalSectorSize);
    }
    if (param->physicalSectorSize != DISKLIB_SECTOR_SIZE && param->physicalSectorSize != 0) {
        stamp.Set("physicalSectorSize", param->physicalSectorSize);
    }
    if (facts.thin) {
        stamp.Set("thinProvisioned", 1);
    }
    if (param->createType == DISKLIB_CREATE_SE_SPARSE ||
        param->createType == DISKLIB_CREATE_GARN_SPARSE) {
        stamp.Set("grain", param->cowGran);
    }
    if (param->adapterType != DISKLIB_ADAPTER_NONE) {
        const Owned<char> name(DiskLibAdapterType2Str(param->adapterType));
        stamp.Set("adapterType", name.get());
    }
    stamp.Set("virtualHWVersion", 14);
    return stamp.Result();
}

// Stamps the new disk: what describes it beyond its extents.
DiskLibError PostCreate(const DiskLibCreateParam* param, const char* name, const Facts& facts,
                        const FiltLibFilterConfig* filters, DiskLibProgressFunc progress,
                        void* progressData) {
    DiskLibOpenParam request = {};
    request.fileName = name;
    request.flags = OPEN_NOIO | OPEN_SPECIAL_FASTUPDATE;
    request.cryptoParams = IsEncrypted(param) ? param->crypto->userRing : nullptr;
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, false, false, &handle, &record, nullptr);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to open disk: %s\n",
                             DiskLib_Err2String(error));
    }
    const auto then = [&](const char* what, auto step) {
        if (DiskLibOk(error)) {
            error = step();
            if (!DiskLibOk(error)) {
                DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to %s: %s", what,
                            DiskLib_Err2String(error));
            }
        }
    };
    error = FillDatabase(handle, param, facts);
    info->createType = param->createType;
    info->CID = freshDiskCID;
    info->parentCID = DISKLIB_NO_PARENT;
    then("set info", [&] { return DiskLib_SetInfo(handle, info.get()); });
    then("notify filters", [&] {
        return DiskLibNotifyDiskCreate(handle, filters, info.get(), progress, progressData);
    });
    const DiskLibError closeError = DiskLib_Close(handle);
    then("close", [&] { return closeError; });
    return error;
}

// Takes back a disk whose files are there.
void RemoveDisk(const DiskLibCreateParam* param, const char* name, const Facts& facts) {
    const bool isAdopted = param->objParams != nullptr && param->objParams->backEndText != nullptr;
    const DiskLibError error =
        isAdopted ? DiskLibUnlinkDescriptor(name)  // its object was there before
                  : DiskLib_Unlink(name, IsEncrypted(param) ? param->crypto->userRing : nullptr);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to unlink after failed post proc: %s.",
                    DiskLib_Err2String(error));
    }
    if (!facts.shadowFile.empty()) {
        File_UnlinkIfExists(facts.shadowFile.c_str());
    }
    if (param->createType == DISKLIB_CREATE_CUSTOM) {  // whose extents stay when it is deleted
        DiskLinkRemoveExtents(param, param->numExtents);
    }
}

DiskLibError PrepareObjParams(DiskLibCreateParam* param, const char* name, Borrowed* borrowed) {
    const char* policy = nullptr;
    if (param->objParams != nullptr) {
        policy = param->objParams->policy;
    } else {
        const DiskLibError error = DiskLib_CreateObjExtParams(name, param->createType, 0, nullptr,
                                                              nullptr, &param->objParams);
        if (!DiskLibOk(error)) {
            return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to get object params: %s\n",
                                 DiskLib_Err2String(error));
        }
        borrowed->madeObjParams = true;
    }
    ObjExtParams* objParams = param->objParams;
    if (FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS)) {
        if (objParams->keys == nullptr) {
            objParams->keys = DDBCreate();
        }
        DDBSet(objParams->keys, "obj.LogicalSectorSize", "%d", param->logicalSectorSize);
        DDBSet(objParams->keys, "obj.PhysicalSectorSize", "%d", param->physicalSectorSize);
    }
    const DiskLibError error =
        DiskLibHandlePolicyForCreate(policy, nullptr, param, &borrowed->filters);
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-LIB_CREATE   : Failed to handle storage policy: %s\n",
                             DiskLib_Err2String(error));
    }
    if (!ObjLib_IsTypeValid(objParams->objType)) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Invalid object backing type '%u'.\n",
                             objParams->objType);
    }
    return DISKLIB_SUCCESS;
}

// Filters that encrypt and keys to encrypt with come together.
DiskLibError ValidateCrypto(const DiskLibCreateParam* param, const FiltLibFilterConfig* filters) {
    const bool filtersEncrypt = DiskLibFilterConfigEncrypts(filters);
    if ((param->flags & CREATE_NO_FILTERS) != 0 || filtersEncrypt == IsEncrypted(param)) {
        return DISKLIB_SUCCESS;
    }
    return filtersEncrypt ? DiskLibRefuse(DISKLIB_NOKEY,
                                          "DISKLIB-LIB_CREATE   : Invalid create param: must "
                                          "specify encryption parameter with "
                                          "encryption policy.\n")
                          : DiskLibRefuse(DISKLIB_INVAL,
                                          "DISKLIB-LIB_CREATE   : Invalid create param: must "
                                          "specify encryption policy with "
                                          "encryption parameter.\n");
}

DiskLibError PrepareRecord(DiskLibCreateParam* param, const char** name, Borrowed* borrowed) {
    DiskLibError error = CheckRecord(param);
    if (DiskLibOk(error) && IsEncrypted(param)) {
        error = PrepareCrypto(param->crypto, borrowed);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (param->createType == DISKLIB_CREATE_MONOLITHIC_SPARSE) {
        param->createType = DISKLIB_CREATE_TWOGB_SPARSE;
        param->singleExtent = true;
    }
    DiskLibCreateParamQuery query = {};
    query.mask = CREATE_PARAM_GET_CAPACITY | CREATE_PARAM_GET_FILE_NAME;
    DiskLib_CreateParamGetOrSet(param, &query);
    if (query.fileName == nullptr || *query.fileName == '\0') {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid create param.\n");
    }
    *name = query.fileName;
    error = SettleSectorSizes(param, query.capacity, *name);
    if (DiskLibOk(error)) {
        error = PrepareObjParams(param, *name, borrowed);
    }
    return DiskLibOk(error) ? ValidateCrypto(param, borrowed->filters.get()) : error;
}

}  // namespace

DiskLibError DiskLibCreateInt(DiskLibCreateParam* param, bool cloneTarget, bool writeEncoding,
                              uint32_t encoding, DiskLibProgressFunc progress, void* progressData) {
    const auto start = std::chrono::steady_clock::now();
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (param == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CREATE   : Invalid create param.\n");
    }
    if (param->createType == DISKLIB_CREATE_MONOLITHIC_FLAT &&
        param->allocType == DISKLIB_ALLOCATE_NONE) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Invalid allocation type switched to zeroedthick.");
        param->allocType = DISKLIB_ALLOCATE_SCRUBBED;
    }
    DiskLibDumpCreateParam(param, false);
    Borrowed borrowed(param);
    const char* name = nullptr;
    DiskLibError error = PrepareRecord(param, &name, &borrowed);
    if (!DiskLibOk(error)) {
        return error;
    }
    Facts facts = {};
    error = Build(param, cloneTarget, writeEncoding, encoding, progress, progressData, &facts);
    if (!DiskLibOk(error)) {
        return error;
    }
    error = PostCreate(param, name, facts, borrowed.filters.get(), progress, progressData);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed post create processing: %s",
                    DiskLib_Err2String(error));
        RemoveDisk(param, name, facts);
        return error;
    }
    const auto latency = std::chrono::duration_cast<std::chrono::microseconds>(
        std::chrono::steady_clock::now() - start);
    DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Created \"%s\" (type %s, latencyUS %lu).", name,
                DiskLib_CreateTypeStr(param->createType), static_cast<uint64_t>(latency.count()));
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_Create(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                            void* progressData) {
    const StringEncoding encoding = Unicode_GetCurrentEncoding();
    if (!Unicode_IsEncodingValid(encoding)) {
        return DiskLibRefuse(DISKLIB_ENCODING,
                             "DISKLIB-LIB_CREATE   : Current system encoding not supported.\n");
    }
    return DiskLibCreateInt(param, false, true, static_cast<uint32_t>(encoding), progress,
                            progressData);
}
