// The extents that a descriptor names.
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLinkInt.h"
#include "disk/imageFormatsInt.h"
#include "io/file.h"

namespace {

// Which type's operations open an extent here, with which text. The hypervisor's own flat files are
// plain ones elsewhere, and the other way round.
struct Opener {
    // Picks the operations that do the opening. The params still carry the line's own type, so the
    // two can differ.
    ExtentType type;
    std::string text;
};

// Starts from the line's own type and text and swaps them for what this platform can open. It may
// also clear a bit in the flags, so `flags` has to be the copy that goes on to Open. After an
// error the opener isn't for use.
DiskLibError ChooseOpener(const Descriptor* descriptor, const DescriptorExtent& extent,
                          DiskLibOpenFlags* flags, Opener* opener) {
    *opener = {extent.type, extent.text != nullptr ? extent.text : ""};
    if (!HostType_OSIsMlb()) {
        switch (extent.type) {
            // A flat text ends in a start offset and this type's line has none, so 0 is added:
            // "d.img" becomes "d.img" 0.
            case EXTENT_GARN:
                *opener = {EXTENT_FLAT, opener->text + " 0"};
                break;
            // Both sparse kinds go to the EXTENT_SPARSE operations. The create type's name at the
            // end of the text is what still tells them apart there.
            case EXTENT_GARN_SPARSE:
                *opener = {EXTENT_SPARSE,
                           opener->text + DiskLibCreateTypeStr(DISKLIB_CREATE_GARN_SPARSE)};
                break;
            case EXTENT_SE_SPARSE:
                *opener = {EXTENT_SPARSE,
                           opener->text + DiskLibCreateTypeStr(DISKLIB_CREATE_SE_SPARSE)};
                break;
            default:
                break;
        }
        return DISKLIB_SUCCESS;
    }
    // This depends on the disk's create type and not on the extent, so it holds for each extent of
    // such a disk.
    if (DiskLib_HostedSparseOnly(descriptor->createType)) {
        *flags &= ~OPEN_DIRECT;
    }
    // The code is a request to open the disk again with OPEN_HOSTEDIO. It goes up to the caller of
    // DescriptorOpenExtents unchanged, after the extents opened so far are closed.
    if (extent.type == EXTENT_SPARSE && (*flags & OPEN_HOSTEDIO) == 0 &&
        (descriptor->createType == DISKLIB_CREATE_TWOGB_SPARSE ||
         descriptor->createType == DISKLIB_CREATE_MONOLITHIC_SPARSE)) {
        DESCRIPTOR_LOG(logInfo,
                       "Not opening hosted sparse extents on QLX without OPEN_HOSTEDIO. Force the "
                       "caller to retry.");
        return DISKLIB_OBJ_HOSTEDIO_REQUIRED;
    }
    if (extent.type == EXTENT_FLAT) {
        // The blank belongs to the test: an offset of 100 ends in "0" as well, but not in " 0".
        if (!opener->text.ends_with(" 0")) {
            DESCRIPTOR_LOG(logError,
                           "Cannot open hosted monoFlat disk with non-zero extent offset!");
            return DISKLIB_NOTSUPPORTED;
        }
        // The text keeps its " 0"; just the operations change.
        opener->type = EXTENT_GARN;
    }
    return DISKLIB_SUCCESS;
}

// `params` is a copy, so flags that ChooseOpener clears for one extent stay set for the next.
DiskLibError OpenExtent(const Descriptor* descriptor, const DescriptorExtent& line,
                        ExtentOpenParams params, const char* directory, Extent** extent) {
    Opener opener;
    DiskLibError error = ChooseOpener(descriptor, line, &params.openFlags, &opener);
    // A refusal leaves before the filler step, so even with OPEN_FILLER_EXTENTS the caller learns
    // that it must retry.
    if (!DiskLibOk(error)) {
        return error;
    }
    const ExtentInterface* interface = ExtentGetInterface(opener.type);
    if (interface != nullptr && interface->Open != nullptr) {
        error =
            interface->Open(&params, opener.text.c_str(), directory, descriptor->cipher, extent);
    } else {
        DESCRIPTOR_LOG(logError, "Extents of type %s are not supported.",
                       DescriptorExtentKeyword(line.type));
        error = DISKLIB_NOTSUPPORTED;
    }
    // Covers a type without operations as well as a failed Open. The filler gets the same params,
    // with the line's start and size, and its result replaces the earlier error.
    if (!DiskLibOk(error) && (params.openFlags & OPEN_FILLER_EXTENTS) != 0) {
        DESCRIPTOR_LOG(logInfo, "Failed to open the extent. Creating a filler extent.");
        error = ExtentGetInterface(EXTENT_ZERO)->Open(&params, line.text, nullptr, nullptr, extent);
    }
    return error;
}

}  // namespace

// Opens the extents in the order of their lines and brings each line up to date with what was
// really opened. It is all or nothing: on an error the opened extents are closed and `result`
// isn't touched. Without lines it succeeds with an empty list.
DiskLibError DescriptorOpenExtents(Descriptor* descriptor, DiskLibOpenFlags openFlags,
                                   const char* ioMgrName, MsgList** messages, Extent** result) {
    // A filler hides that an extent couldn't be opened, so it is accepted just for a disk whose
    // data won't be read or written.
    if ((openFlags & OPEN_FILLER_EXTENTS) != 0 && (openFlags & OPEN_NOIO) == 0) {
        DESCRIPTOR_LOG(logError, "Invalid disk open flags (0x%x)", openFlags);
        return DISKLIB_INVAL;
    }
    const std::string directory = ExtentDirectoryOf(descriptor->fileName);
    // The descriptor's lock covers its extents.
    const DiskLibOpenFlags extentFlags = HostType_OSIsMlb() ? openFlags : openFlags & ~OPEN_LOCK;

    Extent* first = nullptr;
    // Points at the link to fill next, first the head and then the last extent's `next`, which
    // keeps the list in line order.
    Extent** place = &first;
    uint64_t start = 0;
    DiskLibError error = DISKLIB_SUCCESS;
    for (int32_t i = 0; i < descriptor->numExtents && DiskLibOk(error); i++) {
        DescriptorExtent& line = descriptor->extents[i];
        // An extent of this type contradicts a sparse create type, so the create type gives way.
        // This comes before OpenExtent, because ChooseOpener looks at the create type.
        if (line.type == EXTENT_GARN && (descriptor->createType == DISKLIB_CREATE_TWOGB_SPARSE ||
                                         descriptor->createType == DISKLIB_CREATE_GARN_SPARSE ||
                                         descriptor->createType == DISKLIB_CREATE_SE_SPARSE)) {
            descriptor->createType = DISKLIB_CREATE_GARN;
            descriptor->changed = true;
        }
        // A zero extent has no file to name. For other types ChooseOpener would turn the missing
        // text into an empty one, so they are stopped here.
        if (line.text == nullptr && line.type != EXTENT_ZERO) {
            DESCRIPTOR_LOG(logError, "Cannot open type %u disk without an extent line.", line.type);
            error = DISKLIB_INVAL;
            break;
        }
        const ExtentOpenParams params = {extentFlags, line.access, start, line.size,
                                         line.type,   ioMgrName,   0,     messages};
        Extent* extent = nullptr;
        error = OpenExtent(descriptor, line, params, directory.c_str(), &extent);
        if (!DiskLibOk(error)) {
            break;
        }
        *place = extent;
        // Linked before the size is checked, so that an extent refused below is closed with the
        // others.
        place = &extent->next;
        const uint64_t size = extent->params.size;
        // The last extent may differ from its line, since nothing follows it. With lines of 100
        // and 50 sectors, a second extent of 60 is accepted, while a first one of 110 would push
        // the second from sector 100 to 110.
        if (size != line.size) {
            if (i != descriptor->numExtents - 1) {
                DESCRIPTOR_LOG(logError,
                               "Capacity of [%d]: %s changed from %lu to %lu. Disk corrupted.", i,
                               line.text != nullptr ? line.text : "", line.size, size);
                error = DISKLIB_INVALIDDISK;
                break;
            }
            descriptor->changed = true;
        }
        line.access = extent->params.access;
        line.size = size;
        start += size;
        if ((openFlags & OPEN_NOIO) == 0) {
            DESCRIPTOR_LOG(logDetail, "Opened [%d]: %s (%#x)", i,
                           line.text != nullptr ? line.text : "", openFlags);
        }
    }
    if (!DiskLibOk(error)) {
        DiskLinkCloseExtents(first);
        DESCRIPTOR_LOG(logError, "Failed to open extents for %sdescriptor file in normal mode",
                       descriptor->embeddedOffset != 0 ? "embedded " : "");
        return error;
    }
    *result = first;
    return DISKLIB_SUCCESS;
}

// Pairs lines and extents by position, so the list must still have the order in which
// DescriptorOpenExtents linked it. The shorter of the two ends the walk.
void DescriptorRefreshExtentLengths(const Descriptor* descriptor, Extent* extents) {
    for (int32_t i = 0; i < descriptor->numExtents && extents != nullptr; i++) {
        extents->params.size = descriptor->extents[i].size;
        extents = extents->next;
    }
}

bool DescriptorNeedsUriUpdate(const Descriptor* descriptor) {
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        const DescriptorExtent& extent = descriptor->extents[i];
        const Owned<char> uri = DescriptorCurrentUri(descriptor, extent);
        // An extent without a current URI doesn't count as a difference.
        if (uri != nullptr && strcmp(uri.get(), DescriptorExtentName(extent).get()) != 0) {
            return true;
        }
    }
    return false;
}

DiskLibError DescriptorComposeExtentLines(const DiskLibCreateParam* param,
                                          const char* descriptorPath, bool namesOnly,
                                          char*** result) {
    char* text = nullptr;
    File_GetPathName(descriptorPath, &text, nullptr);
    const Owned<char> directory(text);
    // The zeroed array has one slot more than there are extents, so it ends in NULL. The caller
    // owns the array and the texts.
    auto** lines = static_cast<char**>(UtilSafeCalloc0(param->numExtents + 1, sizeof(char*)));
    DiskLibError error = DISKLIB_SUCCESS;
    for (int32_t i = 0; i < param->numExtents && DiskLibOk(error); i++) {
        const DiskLibExtentCreateParam& extent = param->extents[i];
        error = ExtentWriteDescriptorLine(&extent, directory.get(), &text);
        if (!DiskLibOk(error)) {
            break;
        }
        // `text` is used again in the next round, so its buffer gets an owner at once.
        const Owned<char> part(text);
        std::string line = part.get();
        if (namesOnly) {
            // Line ends go first, then the keyword with its blank: FLAT "a.img" 0 leaves "a.img"
            // 0. A keyword alone leaves an empty text.
            line = line.substr(0, line.find_last_not_of('\n') + 1);
            const size_t keywordEnd = line.find(' ');
            line = keywordEnd != std::string::npos ? line.substr(keywordEnd + 1) : "";
        } else {
            line = std::string(DescriptorAccessName(extent.perm)) + ' ' +
                   std::to_string(extent.length) + ' ' + line;
        }
        lines[i] = UtilSafeStrdup0(line.c_str());
    }
    if (!DiskLibOk(error)) {
        // Slots that weren't reached are still NULL, which free() accepts.
        for (int32_t i = 0; i < param->numExtents; i++) {
            free(lines[i]);
        }
        free(lines);
        DESCRIPTOR_LOG(logError, "Failed to compose extent lines.");
        return error;
    }
    *result = lines;
    return DISKLIB_SUCCESS;
}
