// What a copy of a disk is to be like, and the space that it takes.
#include <algorithm>
#include <memory>

#include "base/bitVector.h"
#include "disk/digestsInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibInfoInt.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCloneInt.h"
#include "object/objLib.h"

namespace {

// Works out the parameters for a copy of a disk and estimates the bytes that it will take.
// DiskLib_CloneCreateParam fills in the create parameters from the source, from the caller's
// choices or as for a child disk, depending on mode. DiskLibCloneCreateObjExtParamsInt settles the
// object type and then has the object library build the matching parameters.
// DiskLib_SpaceNeededForClone measures the disk and its digest disk through SpaceNeeded, which
// takes the full capacity, a count of allocated chunks or the reported sizes. These three do not
// call one another.
constexpr uint64_t defaultGrain = 128;
// With one bit for a chunk, the bitmap of a window takes 0x2000000 / 8 bytes, or 4 MiB, however
// large the disk is. With chunks of 128 sectors a window spans 0x100000000 sectors.
constexpr uint64_t chunksPerWindow = 0x2000000;
constexpr uint64_t tableShare = 100;  // tables take up to a hundredth of the data

// These are the values of mode in DiskLib_CloneCreateParam. Its range check names only the first
// and the last, so they must stay consecutive.
constexpr uint32_t likeTheSource = 1;
constexpr uint32_t asTold = 2;
constexpr uint32_t asChild = 3;

DiskLibError CheckChoice(DiskLibAdapterType adapterType, DiskLibCreateType createType,
                         DiskLibAllocateType allocType) {
    if (createType < DISKLIB_CREATE_CUSTOM || createType >= DISKLIB_CREATE_INVALID) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Invalid create type.\n");
    }
    if (adapterType < DISKLIB_ADAPTER_IDE || adapterType > DISKLIB_ADAPTER_NONE) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Invalid adapter type.\n");
    }
    if (allocType > DISKLIB_ALLOCATE_ZEROED) {
        return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Invalid alloc type.\n");
    }
    // These types lie inside the range accepted above, so they have to be ruled out by name.
    switch (createType) {
        case DISKLIB_CREATE_GARN_LEGACY:
        case DISKLIB_CREATE_GARN_LEGACY_SPARSE:
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
            return DiskLibRefuse(DISKLIB_INVAL, "DISKLIB-LIB_CLONE   : Unsupported legacy type.\n");
        case DISKLIB_CREATE_PLUGIN:
            return DiskLibRefuse(DISKLIB_INVAL,
                                 "DISKLIB-LIB_CLONE   : Unsupported plugin create type.\n");
        default:
            return DISKLIB_SUCCESS;
    }
}

// Decides whether DiskLib_CloneCreateParam sets allocType at all; for other types it returns
// before choosing one.
bool HasAllocateType(DiskLibCreateType type) {
    return type == DISKLIB_CREATE_MONOLITHIC_FLAT || DiskLib_IsGarn(type) ||
           type == DISKLIB_CREATE_SE_SPARSE;
}

// A thin copy needs a back end of its own; elsewhere its blocks are zeroed on first use.
DiskLibAllocateType AllocateTypeOf(const DiskLibInfo* source) {
    const DiskLibAllocateType type = DiskLib_FileAllocTypeToAllocType(source->fileAllocType);
    return type == DISKLIB_ALLOCATE_EAGER_ZEROED ? DISKLIB_ALLOCATE_SCRUBBED : type;
}

// Adds up the allocated chunks window by window, then turns them into bytes with the reserve and a
// hundredth for tables on top. For 1000 chunks of 128 sectors, no reserve and 512-byte sectors
// that is 65536000 + 655360 = 66191360 bytes.
DiskLibError CountAllocated(DiskLibHandle handle, uint64_t* bytes) {
    uint64_t chunk = 0;
    DiskLibError error = DiskLib_GetSectorChunkSize(handle, 0, 0, &chunk);
    // A chunk size of zero would keep start from ever advancing in the loop below, so it is an
    // error even when the call itself succeeded.
    if (!DiskLibOk(error) || chunk == 0) {
        Log("DISKLIB-LIB_CLONE   : Failed to get sector chunk size: %s\n",
            DiskLib_Err2String(error));
        return DiskLibOk(error) ? DISKLIB_INVAL : error;
    }
    uint64_t count = 0;
    const uint64_t capacity = handle->chain->capacity;
    for (uint64_t start = 0; start < capacity; start += chunk * chunksPerWindow) {
        uint64_t numBits = chunksPerWindow;
        BitVector* bits = nullptr;
        error = DiskLib_GetAllocatedChunks(handle, 0, 0, chunk, start, 0, nullptr, nullptr,
                                           &numBits, &bits);
        if (!DiskLibOk(error)) {
            return DiskLibRefuse(
                error,
                "DISKLIB-LIB_CLONE   : Failed to get allocated chunks in cloned disk: "
                "%s\n",
                DiskLib_Err2String(error));
        }
        count += BitVector_NumBitsSet(bits);
        BitVector_Free(bits);
    }
    const uint64_t data =
        (count * chunk + diskLibMiscOptions.spaceReserveSectors) * DISKLIB_SECTOR_SIZE;
    *bytes = data + data / tableShare;
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_CloneCreateParam(DiskLibHandle source, uint32_t mode, const char* fileName,
                                      DiskLibAdapterType adapterType, DiskLibCreateType createType,
                                      DiskLibAllocateType allocType,
                                      DiskLibCryptoCreateParam* crypto, DiskLibCreateParam* param) {
    if (param == nullptr || !DiskLibHandleIsValid(source) || mode < likeTheSource ||
        mode > asChild) {
        return DISKLIB_INVAL;
    }
    if (mode == asChild) {
        return DiskLib_CreateChildCreateParam(source, fileName, param);
    }
    DiskLibInfo* record = nullptr;
    const DiskLibError infoError = DiskLib_GetInfo(source, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(infoError)) {
        return infoError;
    }
    *param = {};
    // A failed adapter lookup does not stop the work: param is still filled in, with adapter type
    // 0, and the error is returned at the end. A caller can thus get an error together with a
    // filled param.
    DiskLibError adapterError = DISKLIB_SUCCESS;
    if (mode == likeTheSource) {
        createType = info->createType;
        // Only a value to get through CheckChoice; the allocation type for this mode is chosen
        // further down.
        allocType = DISKLIB_ALLOCATE_NONE;
        adapterError = DiskLib_GetAdapterType(source, &adapterType);
        if (!DiskLibOk(adapterError)) {
            Log("DISKLIB-LIB_CLONE   : Failed to get adapter type: %s\n",
                DiskLib_Err2String(adapterError));
            adapterType = 0;
        }
    }
    // After a failed lookup the check gets DISKLIB_ADAPTER_NONE, the highest value that it
    // accepts, so that only the other two choices can fail it.
    const DiskLibError error = CheckChoice(
        DiskLibOk(adapterError) ? adapterType : DISKLIB_ADAPTER_NONE, createType, allocType);
    if (!DiskLibOk(error)) {
        return error;
    }
    param->createType = createType;
    param->adapterType = adapterType;
    param->crypto = crypto;
    DiskLibCreateParamQuery query = {};
    query.mask =
        CREATE_PARAM_SET_CAPACITY | CREATE_PARAM_SET_FILE_NAME | CREATE_PARAM_SET_GRAIN_SIZE;
    query.capacity = info->capacity;
    query.fileName = const_cast<char*>(fileName);
    query.grainSize = defaultGrain;
    DiskLib_CreateParamGetOrSet(param, &query);
    if (!HasAllocateType(createType)) {
        return adapterError;
    }
    if (mode == asTold) {
        param->allocType = allocType;
    } else if (createType == DISKLIB_CREATE_MONOLITHIC_FLAT) {
        param->allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    } else {
        param->allocType = AllocateTypeOf(info.get());
        if (createType == DISKLIB_CREATE_GARN_SPARSE || createType == DISKLIB_CREATE_SE_SPARSE) {
            // The default of 8 or 1 goes in first, because the result of the lookup of "grain" is
            // not checked; a value found in the source's database takes its place.
            param->cowGran = createType == DISKLIB_CREATE_SE_SPARSE ? 8 : 1;
            DiskLib_DBGetUint32(source, "grain", &param->cowGran);
        }
    }
    return adapterError;
}

DiskLibError DiskLibCloneCreateObjExtParamsInt(const DiskLibInfo* source, const char* fileName,
                                               DiskLibCreateType createType, uint32_t objType,
                                               uint32_t objClass, const char* policy, DDB* keys,
                                               DiskLibCreateFlags flags, ObjExtParams** params) {
    if (params == nullptr || fileName == nullptr || source == nullptr) {
        return DISKLIB_INVAL;
    }
    *params = nullptr;
    // A valid type named by the caller is used or refused, never replaced. Zero or an invalid type
    // leaves the choice to the branches below.
    if (objType != 0 && ObjLib_IsTypeValid(objType)) {
        if (!DiskLibIsObjTypeSupported(createType, objType)) {
            return DiskLibRefuse(DISKLIB_INVAL,
                                 "DISKLIB-LIB_CLONE   : %s is not supported on %s.\n",
                                 ObjLib_Type2Str(objType), DiskLib_CreateTypeStr(createType));
        }
    } else if ((flags & (CREATE_NO_NATIVE_CLONE | CREATE_NEW_IDENTITY)) != CREATE_NO_NATIVE_CLONE &&
               source->objParams != nullptr && source->objParams->objType == OBJ_TYPE_RERO) {
        // The source's type is kept unless CREATE_NO_NATIVE_CLONE is set without
        // CREATE_NEW_IDENTITY. With neither flag or with both, the masked value differs from that
        // single bit; only the lone flag leads to the default type.
        objType = OBJ_TYPE_RERO;
    } else {
        const DiskLibError error = DiskLibGetDefaultObjType(fileName, createType, &objType);
        if (!DiskLibOk(error) || !ObjLib_IsTypeValid(objType)) {
            // The lookup can succeed and still yield an invalid type. That becomes DISKLIB_INVAL,
            // so that success is not reported while params is still null.
            return DiskLibRefuse(
                DiskLibOk(error) ? DISKLIB_INVAL : error,
                "DISKLIB-LIB_CLONE   : Could not get default Object Type for %s: %s\n", fileName,
                DiskLib_Err2String(error));
        }
    }
    const ObjLibError error = ObjLib_CloneExtParams(
        source->objParams, source->linkFileNames[0], fileName, objType, objClass, policy, keys,
        (flags & CREATE_NEW_IDENTITY) != 0 ? 1 : 0, params);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-LIB_CLONE   : Failed to get clone params: %s\n", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// Fixes the object class to OBJ_CLASS_VDISK. classData is cast without a check, so it must really
// point to a DDB or be null.
DiskLibError DiskLib_CloneCreateObjExtParams(const DiskLibInfo* source, const char* fileName,
                                             DiskLibCreateType createType, uint32_t objType,
                                             const char* policy, void* classData,
                                             DiskLibCreateFlags flags, ObjExtParams** params) {
    return DiskLibCloneCreateObjExtParamsInt(source, fileName, createType, objType, OBJ_CLASS_VDISK,
                                             policy, static_cast<DDB*>(classData), flags, params);
}

namespace {

DiskLibError SpaceNeeded(DiskLibHandle handle, const DiskLibCreateType* type, uint64_t* bytes) {
    ChainInfo* record = nullptr;
    DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    const OwnedChainInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DiskLinkInfo* bottom = info->links.back();
    const bool staysSparse = type == nullptr || DiskLib_IsSparse(*type);
    const bool sparse = DiskLib_IsSparse(bottom->createType);
    const bool thin =
        bottom->createType == DISKLIB_CREATE_GARN && DiskLibIsLinkThinlyAllocated(bottom);
    const uint64_t full = info->links.front()->capacity * DISKLIB_SECTOR_SIZE;
    // Full capacity is the answer when the copy will not be sparse or the bottom link is neither
    // sparse nor thin. A sparse disk copied to a flat type gets it, as does a flat disk with a
    // null type; a sparse disk with a null type is measured below.
    if (!staysSparse || (!sparse && !thin)) {
        *bytes = full;
        return DISKLIB_SUCCESS;
    }
    // A disk opened with OPEN_NOIO is not asked for its chunks. It goes by the sizes from
    // DiskLib_GetSize, capped at the full capacity.
    if (DiskLib_HostedSparseOnly(bottom->createType) && (handle->openFlags & OPEN_NOIO) == 0) {
        error = CountAllocated(handle, bytes);
    } else {
        DiskLibSizeInfo size = {};
        error = DiskLib_GetSize(handle, 0, static_cast<uint32_t>(info->links.size()), &size);
        *bytes = std::min(size.sizes[DISKLIB_SIZE_ALLOCATED], full);
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CLONE   : Failed to get space for clone operation: %s\n",
            DiskLib_Err2String(error));
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_SpaceNeededForClone(DiskLibHandle handle, const DiskLibCreateType* type,
                                         uint64_t* bytes) {
    if (!DiskLibHandleIsValid(handle) || bytes == nullptr) {
        return DISKLIB_INVAL;
    }
    uint64_t digestBytes = 0;
    // A digest disk that cannot be measured does not fail the estimate. The reset matters because
    // the failed call may have left a value behind.
    if (DiskLibDigestDisk(handle) != nullptr &&
        !DiskLibOk(SpaceNeeded(DiskLibDigestDisk(handle), type, &digestBytes))) {
        digestBytes = 0;
    }
    const DiskLibError error = SpaceNeeded(handle, type, bytes);
    *bytes += DiskLibOk(error) ? digestBytes : 0;
    return error;
}
