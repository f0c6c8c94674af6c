// What a Parallels disk says of itself, as a descriptor.
#include <memory>

#include "base/util.h"
#include "disk/diskLinkInt.h"
#include "disk/imageFormatsInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/parallelsInt.h"
#include "extent/parallelsParserInt.h"
#include "io/filePath.h"

namespace {

// Drops the lock flag from the caller's flags and lets only flat extents be written. Sizes and
// start sectors stay 0 unless the caller fills them in.
ExtentOpenParams OpenParams(const DiskLibOpenParam* request, ExtentType type) {
    ExtentOpenParams params = {};
    params.openFlags = request->flags & ~OPEN_LOCK;
    params.access = type == EXTENT_FLAT ? EXTENT_RW : EXTENT_RDONLY;
    params.type = type;
    params.ioMgrName = request->aioMgrName;
    return params;
}

// Takes over the open extents, whose lines have no text that could be written.
DiskLibError Finish(Descriptor* descriptor, DiskLibError error, Extent* first, Extent** extents) {
    if (DiskLibOk(error)) {
        descriptor->createType = DISKLIB_CREATE_PARALLELS;
        descriptor->numExtents = 0;
        // Counted first, as the array is allocated in one piece; the second walk fills it in the
        // order of the chain.
        for (const Extent* extent = first; extent != nullptr; extent = extent->next) {
            descriptor->numExtents++;
        }
        descriptor->extents = static_cast<DescriptorExtent*>(
            UtilSafeCalloc0(descriptor->numExtents, sizeof(DescriptorExtent)));
        DescriptorExtent* entry = descriptor->extents;
        for (const Extent* extent = first; extent != nullptr; extent = extent->next) {
            *entry++ = {extent->params.type, extent->params.access, extent->params.size, nullptr};
        }
    }
    // A caller that passes no place for the extents wants the descriptor alone. The chain is
    // closed then as on an error, but the entries made above stay.
    if (!DiskLibOk(error) || extents == nullptr) {
        DiskLinkCloseExtents(first);
        return error;
    }
    *extents = first;
    return DISKLIB_SUCCESS;
}

// Fixed values for images from which no such facts are read. The geometry stays zero here; version
// 3 puts in the one from its descriptor.
DiskLibLegacyInfo FactsOfFlat() {
    DiskLibLegacyInfo info = {};
    info.toolsVersion = 1;
    info.virtualHWVersion = 1;
    info.adapterType = DISKLIB_ADAPTER_BUSLOGIC;
    return info;
}

// One stretch of the disk. Only the first has the padding before its data.
DiskLibError OpenStretch(const DiskLibOpenParam* request, const ParallelsDescriptorData& data,
                         const ParallelsExtentData& stretch, bool isLast, const char* directory,
                         Extent** extent) {
    // Every boundary between two stretches moves forward by the padding, and the end of the last
    // one by a whole block if there is padding at all. With padding 8, blocks of 100 and stretches
    // 0 to 1000 and 1000 to 2000, the first covers 0 to 992 and the second 992 to 1900, so they
    // still meet.
    const uint64_t padding = data.padding;
    const bool isFirst = stretch.start == 0;
    const uint64_t behind = isLast && padding != 0 ? stretch.blockSize : padding;
    // Keeps the unsigned subtractions below from wrapping around.
    if ((!isFirst && stretch.start < padding) || stretch.end < behind) {
        return DISKLIB_INVALIDDISK;
    }
    const uint64_t start = isFirst ? 0 : stretch.start - padding;
    // Nothing would be left of the stretch after the shift.
    if (stretch.end - behind <= start) {
        return DISKLIB_INVALIDDISK;
    }
    const uint64_t length = stretch.end - behind - start;
    // In the first file the data lies behind the padding, so reading starts that many sectors in;
    // the others start at 0.
    const uint32_t offset = isFirst ? data.padding : 0;
    // Any other type is opened as a flat file.
    const bool expanding = stretch.type == "Compressed";
    ExtentOpenParams params =
        OpenParams(request, expanding ? EXTENT_PARALLELS_SPARSE : EXTENT_FLAT);
    params.startSector = start;
    params.size = length;
    DiskLibError error = DISKLIB_SUCCESS;
    if (expanding) {
        error =
            ParallelsSparseExtentOpen(&params, stretch.fileName.c_str(), directory, offset, extent);
    } else {
        // The flat interface takes its file in the form of a descriptor line, for example `
        // "disk.hds" 8`, with the offset in sectors last.
        const std::string text = " \"" + stretch.fileName + "\" " + std::to_string(offset);
        error = flatExtentInterface.Open(&params, text.c_str(), directory, nullptr, extent);
    }
    // The file must be as long as the descriptor led us to expect. On a mismatch the extent stays
    // open and linked in, and Finish closes it with the rest of the chain.
    if (DiskLibOk(error) && (*extent)->params.size != length) {
        DESCRIPTOR_LOG(logError, "Length of %s changed from %lu to %lu. Disk corrupted.",
                       stretch.fileName.c_str(), length, (*extent)->params.size);
        error = DISKLIB_INVALIDDISK;
    }
    return error;
}

}  // namespace

DiskLibError DescriptorOpenParallels2xSparse(Descriptor* descriptor,
                                             const DiskLibOpenParam* request, const ImageFormat*,
                                             Extent** extents) {
    const ExtentOpenParams params = OpenParams(request, EXTENT_PARALLELS_SPARSE);
    Extent* extent = nullptr;
    DiskLibError error = ParallelsSparseExtentOpen(&params, descriptor->fileName, "", 0, &extent);
    // Still null when the open or the query fails, and handed to the release below in either case.
    // The facts must be copied into the descriptor before that.
    DiskLibLegacyInfo* info = nullptr;
    if (DiskLibOk(error)) {
        error = ExtentGetLegacyInfo(extent, &info);
    }
    if (DiskLibOk(error)) {
        DescriptorLegacyInfo2DescriptorInfo(descriptor, info);
    }
    DiskLibFreeLegacyInfo(info);
    return Finish(descriptor, error, extent, extents);
}

DiskLibError DescriptorOpenParallels2xFlat(Descriptor* descriptor, const DiskLibOpenParam* request,
                                           const ImageFormat*, Extent** extents) {
    const ExtentOpenParams params = OpenParams(request, EXTENT_FLAT);
    // Here the single file is the whole disk, so its data starts at offset 0.
    const std::string text = " \"" + std::string(descriptor->fileName) + "\" 0";
    Extent* extent = nullptr;
    const DiskLibError error =
        flatExtentInterface.Open(&params, text.c_str(), "", nullptr, &extent);
    const DiskLibLegacyInfo info = FactsOfFlat();
    DescriptorLegacyInfo2DescriptorInfo(descriptor, &info);
    return Finish(descriptor, error, extent, extents);
}

DiskLibError DescriptorOpenParallels3x(Descriptor* descriptor, const DiskLibOpenParam* request,
                                       const ImageFormat*, Extent** extents) {
    char* directoryText = nullptr;
    char* name = nullptr;
    File_GetPathName(descriptor->fileName, &directoryText, &name);
    const Owned<char> directory(directoryText);
    const Owned<char> baseName(name);
    // The text lies beside the image that was named: "vm/a.hds" leads to "vm/DiskDescriptor.xml",
    // and a bare "a.hds" to "DiskDescriptor.xml".
    const std::string path =
        (*directory != '\0' ? std::string(directory.get()) + '/' : "") + "DiskDescriptor.xml";
    ParallelsDescriptorData data;
    std::vector<ParallelsExtentData> stretches;
    std::string parent;
    const char* reason = nullptr;
    // Each step needs the result of the one before. Taking the first stretch is possible because
    // ParallelsParserGetExtents succeeds only with at least one, and all of them share the same
    // GUID.
    if (!ParallelsParseDiskDescriptor(path.c_str(), &data)) {
        reason = "parse";
    } else if (!ParallelsParserGetExtents(data, baseName.get(), &stretches)) {
        reason = "get extents from";
    } else if (!ParallelsParserGetParent(data, stretches.front().guid, &parent)) {
        reason = "get parent from";
    }
    if (reason != nullptr) {
        DESCRIPTOR_LOG(logError, "Failed to %s descriptor '%s'.", reason, path.c_str());
        return DISKLIB_INVALIDDISK;
    }
    DiskLibLegacyInfo info = FactsOfFlat();
    info.hasParent = !parent.empty();
    // Points into the local string, which therefore has to stay unchanged for as long as `info` is
    // used.
    info.parentFileName = info.hasParent ? parent.data() : nullptr;
    info.geometry = {data.cylinders, data.heads, data.sectors};
    info.numMembers = static_cast<uint32_t>(stretches.size());

    Extent* first = nullptr;
    // The link that the next extent goes into: first the head, then the `next` of the one just
    // opened. This keeps the order of the disk and leaves the extents opened so far reachable for
    // Finish when a later one fails.
    Extent** place = &first;
    DiskLibError error = DISKLIB_SUCCESS;
    for (const ParallelsExtentData& stretch : stretches) {
        error = OpenStretch(request, data, stretch, &stretch == &stretches.back(), directory.get(),
                            place);
        if (!DiskLibOk(error)) {
            break;
        }
        place = &(*place)->next;
    }
    // Only the expanding kind is handed these facts; a chain that starts with a flat extent has
    // them in the descriptor alone.
    if (DiskLibOk(error) && first->interface == &parallelsSparseExtentInterface) {
        error = ExtentSetLegacyInfo(first, &info);
    }
    if (DiskLibOk(error)) {
        DescriptorLegacyInfo2DescriptorInfo(descriptor, &info);
    }
    return Finish(descriptor, error, first, extents);
}
