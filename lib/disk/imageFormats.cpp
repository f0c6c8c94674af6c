#include "disk/imageFormatsInt.h"

#include <strings.h>

#include <algorithm>

#include "disk/diskPluginsInt.h"
#include "extent/diskPluginInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/garnInt.h"
#include "extent/nbd.h"
#include "extent/parallelsInt.h"
#include "extent/sparseUtil.h"
#include "extent/transportPluginInt.h"
#include "extent/vhdx.h"
#include "extent/vpcUtil.h"

namespace {

// The first row of a type has the keyword that is written.
constexpr ExtentFormat extentFormats[] = {
    {EXTENT_SPARSE, "SPARSE", &sparseExtentInterface},
    {EXTENT_FLAT, "FLAT", &flatExtentInterface},
    {EXTENT_ZERO, "ZERO", &zeroExtentInterface},
    {EXTENT_GARN, "GARN", &garnExtentInterface},
    {EXTENT_VPC_SPARSE, "VPCSPARSE", &vpcSparseExtentInterface},
    {EXTENT_VHDX, "VHDX", &vhdxExtentInterface},
    {EXTENT_NBD, "NBD", &nbdExtentInterface, false},
    {EXTENT_VPC_FLAT, "VPCFLAT", &vpcFlatExtentInterface},
    {EXTENT_GARN_LEGACY, "LEGACYGARN", &garnLegacyExtentInterface},
    {EXTENT_GARN_SPARSE, "GARNSPARSE", &garnSparseExtentInterface},
    {EXTENT_GARN_RDM, "GARNRDM", &garnRDMExtentInterface},
    {EXTENT_GARN_RAW, "GARNRAW", &garnRawExtentInterface},
    {EXTENT_GARN_LEGACY_SPARSE, "LEGACYGARNSPARSE", &garnLegacySparseExtentInterface},
    {EXTENT_GARN_LEGACY_RDM, "LEGACYGARNRDM", &garnLegacyRDMExtentInterface},
    {EXTENT_PARALLELS_SPARSE, "PARALLELSSPARSE", &parallelsSparseExtentInterface},
    {EXTENT_V2I, "THIRDPARTY", &thirdPartyExtentInterface, false},
    {EXTENT_V2I, "V2I", &thirdPartyExtentInterface},
    {EXTENT_V2I, "TIB", &thirdPartyExtentInterface},
    {EXTENT_V2I, "SPF", &thirdPartyExtentInterface},
    {EXTENT_PLUGIN, "PLUGIN", &pluginExtentInterface, false},
    {EXTENT_SE_SPARSE, "SESPARSE", &seSparseExtentInterface},
    {EXTENT_BREL_SPARSE, "BRELSPARSE", &brelSparseExtentInterface},
};

template <bool (*isImage)(ObjHandle handle)>
bool ByContents(ObjHandle handle, const char*) {
    return isImage(handle);
}
template <bool (*isImage)(const char* path)>
bool ByPath(ObjHandle, const char* path) {
    return isImage(path);
}

// Old disks of the hypervisor's volumes are told by their last sector.
bool IsGarnLegacy(ObjHandle handle, const char*) {
    return GarnExtentIsLegacyDisk(handle);
}
bool IsGarnLegacySparse(ObjHandle handle, const char*) {
    return GarnExtentIsLegacyDisk(handle) && GarnSparseIsLegacyDisk(handle);
}
bool IsGarnLegacyRDM(ObjHandle handle, const char* path) {
    return GarnExtentIsLegacyDisk(handle) && GarnRDMIsLegacyMapping(path);
}

// In the order in which a file is looked at. Those with a tail come before the sparse files.
constexpr ImageFormat imageFormats[] = {
    {DESCRIPTOR_LEGACY_GARN_RDM, DISKLIB_CREATE_GARN_LEGACY_RDM, EXTENT_GARN_LEGACY_RDM,
     IsGarnLegacyRDM, DescriptorOpenImage, true},
    {DESCRIPTOR_LEGACY_GARN_SPARSE, DISKLIB_CREATE_GARN_LEGACY_SPARSE, EXTENT_GARN_LEGACY_SPARSE,
     IsGarnLegacySparse, DescriptorOpenImage, true},
    {DESCRIPTOR_LEGACY_GARN, DISKLIB_CREATE_GARN_LEGACY, EXTENT_GARN_LEGACY, IsGarnLegacy,
     DescriptorOpenImage, true},
    {DESCRIPTOR_VHDX, DISKLIB_CREATE_VHDX, EXTENT_VHDX, ByContents<VhdxExtentIsVhdxExtent>,
     DescriptorOpenImage},
    {DESCRIPTOR_VPC_SPARSE, DISKLIB_CREATE_VPC_SPARSE, EXTENT_VPC_SPARSE,
     ByContents<VpcSparseExtentIsSparseExtent>, DescriptorOpenImage},
    {DESCRIPTOR_VPC_FLAT, DISKLIB_CREATE_VPC_FLAT, EXTENT_VPC_FLAT,
     ByContents<VpcFlatExtentIsFlatExtent>, DescriptorOpenImage},
    {DESCRIPTOR_PARALLELS3, DISKLIB_CREATE_PARALLELS, EXTENT_PARALLELS_SPARSE,
     ByPath<ParallelsExtentIsParallels3xExtent>, DescriptorOpenParallels3x},
    {DESCRIPTOR_PARALLELS2_SPARSE, DISKLIB_CREATE_PARALLELS, EXTENT_PARALLELS_SPARSE,
     ByContents<ParallelsExtentIsParallels2xSparseExtent>, DescriptorOpenParallels2xSparse},
    {DESCRIPTOR_NBD, DISKLIB_CREATE_CUSTOM, EXTENT_NBD, ByPath<NbdExtentIsNbdExtent>,
     DescriptorOpenImage},
    {DESCRIPTOR_PARALLELS2_FLAT, DISKLIB_CREATE_PARALLELS, EXTENT_FLAT,
     ByPath<ParallelsExtentIsParallels2xFlatExtent>, DescriptorOpenParallels2xFlat},
};

}  // namespace

extern const DiskPlugins diskPlugins = {
    .Init = DiskLibPluginInit,
    .Exit = DiskLibPluginExit,
    .Attach = DiskLibTransportPluginAttach,
    .Detach = DiskLibTransportPluginDetach,
    .Open = DiskLibTransportPluginOpen,
    .Sanitize = DiskLibTransportPluginSanitize,
    .DDBGet = DiskLibTransportPluginDDBGet,
    .DDBSet = DiskLibTransportPluginDDBSet,
    .DDBEnumerate = DiskLibTransportPluginDDBEnumerate,
    .UpdateGeometry = DiskLibTransportPluginUpdateGeometry,
    .IsNetworkBlockDevice = NbdExtentIsNbdExtent,
    .NetworkBlockDeviceError = NBD_Err2MsgString,
    .ThirdPartyError = ThirdPartyErrorToMsgString,
};

extern const SparseFileFormat sparseFileFormat = {
    .IsLegacy = SparseExtentIsLegacyExtent,
    .IsSparse = SparseExtentIsSparseExtent,
    .IsDescriptorAreaValid = SparseExtentIsDescriptorAreaValid,
};

const ExtentFormat* ExtentFormatOfType(ExtentType type) {
    const auto* format = std::find_if(std::begin(extentFormats), std::end(extentFormats),
                                      [=](const ExtentFormat& each) { return each.type == type; });
    return format != std::end(extentFormats) ? format : nullptr;
}

const ExtentFormat* ExtentFormatOfKeyword(const char* keyword) {
    const auto* format = std::find_if(
        std::begin(extentFormats), std::end(extentFormats), [=](const ExtentFormat& each) {
            return each.isRead && strcasecmp(each.keyword, keyword) == 0;
        });
    return format != std::end(extentFormats) ? format : nullptr;
}

const ExtentInterface* ExtentGetInterface(ExtentType type) {
    const ExtentFormat* format = ExtentFormatOfType(type);
    return format != nullptr ? format->interface : nullptr;
}

const ImageFormat* ImageFormatOfFile(ObjHandle handle, const char* path, bool hasTail) {
    const auto* format = std::find_if(
        std::begin(imageFormats), std::end(imageFormats), [=](const ImageFormat& each) {
            return each.hasTail == hasTail && each.IsImage(handle, path);
        });
    return format != std::end(imageFormats) ? format : nullptr;
}

const ImageFormat* ImageFormatOfType(DescriptorType type) {
    const auto* format = std::find_if(std::begin(imageFormats), std::end(imageFormats),
                                      [=](const ImageFormat& each) { return each.type == type; });
    return format != std::end(imageFormats) ? format : nullptr;
}
