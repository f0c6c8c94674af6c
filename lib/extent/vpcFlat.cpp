// Fixed VHD images: the disk's sectors from the start of the file on, and a footer behind them.
#include <cstring>

#include "extent/extentInterfacesInt.h"
#include "extent/imageFileInt.h"
#include "extent/vpcUtil.h"

namespace {

// Both the footer's place and the conversion from disk sectors to file offsets are worked out with
// this size.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

struct VpcFlatExtent : ImageExtent {
    uint64_t capacity;  // in sectors
};

// Some writers cut the last byte of the footer off.
struct FooterPlace {
    uint64_t offset;
    uint32_t length;
};
// A size that is a multiple of 512 means a footer of 512 bytes, other sizes one of 511: files of
// 10240 and of 10239 bytes both give offset 9728. ReadFooter refuses files below 512 bytes first,
// or the subtraction could wrap.
FooterPlace FindFooter(uint64_t fileSize) {
    const auto length =
        static_cast<uint32_t>(fileSize % sectorSize == 0 ? sectorSize : sectorSize - 1);
    return {fileSize - length, length};
}

// Reads the footer of a fixed image. DISKLIB_INVALIDDISK for other files.
DiskLibError ReadFooter(ObjHandle handle, VpcFooter* footer, uint64_t* dataSize) {
    uint64_t size = 0;
    const ObjLibError objError = ObjLib_GetSize(handle, &size);
    if (objError != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(objError);
    }
    if (size < sectorSize) {
        return DISKLIB_INVAL;
    }
    const FooterPlace place = FindFooter(size);
    *footer = {};
    // The footer was cleared before this read, so its last byte is zero when the file has just 511
    // of them.
    const DiskLibError error = VpcUtilRWBlock(handle, place.length, false, footer, place.offset);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The type is compared as a number of this machine, so the conversion has to come before the
    // check. The cookie is text and stays as it is.
    ConvertFromBigEndianVpcFlatHeader(footer);
    *dataSize = place.offset;
    return footer->diskType == VPC_TYPE_FIXED &&
                   memcmp(footer->cookie, VPC_COOKIE, sizeof footer->cookie) == 0
               ? DISKLIB_SUCCESS
               : DISKLIB_INVALIDDISK;
}

// Until ImageOpen succeeds, the unique_ptr alone disposes of the extent. After that a refusal goes
// through ImageClose, which gets the pointer by release().
DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx*, Extent** result) {
    auto extent = std::make_unique<VpcFlatExtent>();
    extent->component = "DISKLIB-VPCFLAT:";
    DiskLibError error = ImageOpen(extent.get(), &vpcFlatExtentInterface, params, text, directory,
                                   FILEIO_OPEN_ACCESS_READ);
    if (!DiskLibOk(error)) {
        return error;
    }
    VpcFooter footer;
    uint64_t dataSize = 0;
    const char* reason = "Failed to load header.";
    error = ReadFooter(extent->handle, &footer, &dataSize);
    // The data starts at offset 0, so the footer's offset is also the room that there is for it. A
    // disk that needs less is accepted.
    if (DiskLibOk(error) && footer.currentSize > dataSize) {
        reason = "The data isn't in the file.";  // writes would go over the footer
        error = DISKLIB_INVALIDDISK;
    }
    if (!DiskLibOk(error)) {
        ImageRefuse(extent.get(), error, reason);
        ImageClose(extent.release());
        return error;
    }
    extent->capacity = footer.currentSize / sectorSize;
    ImageSettleSize(extent.get(), extent->capacity);
    *result = extent.release();
    return DISKLIB_SUCCESS;
}

// A fixed image has all its sectors in the file, so the piece is passed on as held without a
// lookup.
DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return DiskLinkExtentRWvToChain(extent, request, piece, EXTENT_RUN_HELD);
}

DiskLibError DoRWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    ImageGiveData(piece);
    // Sector 10 of the disk lies at byte 5120 of the file, as nothing comes before the data.
    ImageQueue(ImageOf(extent), piece, piece->startSector * sectorSize, request.record);
    return DISKLIB_ASYNC;
}

DiskLibError GetInfo(Extent* extent, ExtentInfo** info) {
    return ImageMakeInfo(ImageOf(extent), EXTENT_VPC_FLAT,
                         static_cast<VpcFlatExtent*>(extent)->capacity, 0, info);
}

DiskLibError GetLegacyInfo(Extent* extent, DiskLibLegacyInfo** info) {
    constexpr uint32_t virtualHWVersion = 14;
    *info = ImageMakeLegacyInfo(static_cast<VpcFlatExtent*>(extent)->capacity, virtualHWVersion);
    return DISKLIB_SUCCESS;
}

DiskLibError GetSize(Extent* extent, uint32_t flags, DiskLibSizeInfo* size) {
    const DiskLibError error = ImageGetSize(extent, flags, size);
    // The logical size is set from the capacity even when ImageGetSize failed, and its error is
    // still returned.
    size->sizes[DISKLIB_SIZE_LOGICAL] = static_cast<VpcFlatExtent*>(extent)->capacity * sectorSize;
    return error;
}

}  // namespace

// A file that is too short or can't be read gives false, like one with another cookie or type.
bool VpcFlatExtentIsFlatExtent(ObjHandle handle) {
    VpcFooter footer;
    uint64_t dataSize = 0;
    return DiskLibOk(ReadFooter(handle, &footer, &dataSize));
}

const ExtentInterface vpcFlatExtentInterface = {
    .name = "vpcFlat",
    .Open = Open,
    .Close = ImageClose,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .GetInfo = GetInfo,
    .SetInfo = ImageSetInfo,
    .GetLegacyInfo = GetLegacyInfo,
    .Wait = ImageWait,
    .SyncData = ImageSyncData,
    .GetSize = GetSize,
    .GetSpaceUsedInfo = ImageGetSpaceUsedInfo,
};
