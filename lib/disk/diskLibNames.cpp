// Names of the files that belong to a disk, made from its descriptor's.
#include <cstring>
#include <string>

#include "base/str.h"
#include "base/util.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibNamesInt.h"
#include "io/file.h"

namespace {

// The last "." of the file's name, or its end.
size_t ExtensionStart(const std::string& path) {
    const size_t base = path.rfind('/') + 1;  // 0 without any "/"
    const size_t dot = path.rfind('.');
    // A dot before the last "/" belongs to a directory: "/a.b/disk" gives the path's length, so
    // its extension is empty.
    return dot != std::string::npos && dot >= base ? dot : path.size();
}

}  // namespace

char* DiskLibGenerateName(const char* path, uint32_t index, const char* tag) {
    const std::string full = path;
    const size_t extension = ExtensionStart(full);
    const std::string stem = full.substr(0, extension) + '-' + tag;
    const char* end = path + extension;
    // The printed number is one above the index and has at least three digits: "disk.qld" with the
    // tag "f" and the index 11 gives "disk-f012.qld". The addition would wrap only for UINT32_MAX,
    // and that is DISKLIB_NO_INDEX, which takes the branch without a number.
    return index == DISKLIB_NO_INDEX
               ? Str_SafeAsprintf(nullptr, "%s%s", stem.c_str(), end)
               : Str_SafeAsprintf(nullptr, "%s%03u%s", stem.c_str(), index + 1, end);
}

char* DiskLibSplitSparseExtentName(const char* path, uint32_t index) {
    return DiskLibGenerateName(path, index, "s");
}

char* DiskLibSplitFlatExtentName(const char* path, uint32_t index) {
    return DiskLibGenerateName(path, index, "f");
}

char* DiskLibMonoFlatExtentName(const char* path) {
    return DiskLibGenerateName(path, DISKLIB_NO_INDEX, "flat");
}

char* DiskLibGarnExtentName(DiskLibCreateType createType, const char* path) {
    // Types that the switch doesn't name keep this tag.
    const char* tag = "flat";
    switch (createType) {
        case DISKLIB_CREATE_GARN_SPARSE:
            tag = "delta";
            break;
        case DISKLIB_CREATE_GARN_RDM:
            tag = "rdm";
            break;
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
            tag = "rdmp";
            break;
        case DISKLIB_CREATE_SE_SPARSE:
            tag = "sesparse";
            break;
        case DISKLIB_CREATE_BREL_SPARSE:
            tag = "brelsparse";
            break;
        default:
            break;
    }
    return DiskLibGenerateName(path, DISKLIB_NO_INDEX, tag);
}

char* DiskLibLegacyExtentName(const char* path, uint32_t number) {
    if (number == 0) {
        return UtilSafeStrdup0(path);
    }
    const std::string full = path;
    size_t extension = ExtensionStart(full);
    // "disk.dsk.REDO" has the extension ".dsk.REDO".
    if (full.substr(extension) == ".REDO" && extension != 0) {
        // Looks for another dot in front of ".REDO": for "disk.dsk.REDO" the start moves from 8 to
        // 4. "disk.REDO" has no earlier one, so the search returns the shortened length, 4, and
        // the start stays.
        const size_t earlier = ExtensionStart(full.substr(0, extension));
        extension = earlier != extension ? earlier : extension;
    }
    // Member 0 counts as the first, so number 1 gives "disk-02.dsk.REDO".
    return Str_SafeAsprintf(nullptr, "%s-%02u%s", full.substr(0, extension).c_str(), number + 1,
                            path + extension);
}

// Stops at the first path that exists, so the log names just that one. A count of 0 succeeds.
DiskLibError DiskLibFilesExist(uint32_t count, const char* const* paths) {
    for (uint32_t i = 0; i < count; i++) {
        if (File_Exists(paths[i])) {
            MISC_LOG(logError, "File '%s' already exists.", paths[i]);
            return DISKLIB_FILEEXISTS;
        }
    }
    return DISKLIB_SUCCESS;
}
