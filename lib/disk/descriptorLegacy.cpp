/*
 * Fills a Descriptor from older kinds of disk. Two line-based texts, one that names files and one
 * that names ranges of a device, are told apart by their marker words and go line by line through
 * LegacyParser, whose Finish hands the collected extents over. Data files that carry their facts
 * inside take the other way: they are opened as extents first, asked for their legacy info, and
 * the extent lines are made from what was opened. The text path needs the descriptor's
 * `objectHandle`, the other one its `fileName`, and both need its `ddb`.
 */
#include "disk/descriptorLegacyInt.h"

#include <strings.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLinkInt.h"
#include "disk/imageFormatsInt.h"
#include "object/hostDisk.h"
#include "partition/geometry.h"

namespace {

// Comment lines count too, so a marker word further down isn't found.
constexpr int linesToLookAt = 22;
// Also bounds the member count of a split sparse disk, so that both counts fit the descriptor's
// int32_t.
constexpr uint32_t largestExtentCount = 10000;
constexpr size_t longestDevicePath = 64;
// Up to this many sectors, the size in bytes still fits a signed 64-bit number.
constexpr uint64_t largestDisk = INT64_MAX / DISKLIB_SECTOR_SIZE;  // in sectors

// The two numbers depend on the form: start and length for a file, first and last sector, both
// included, for a device range.
struct LegacyLine {
    uint32_t access;
    std::string name;
    uint64_t first;
    uint64_t second;
};

const char* SkipBlanks(const char* text) {
    return text + strspn(text, " \t");
}

// Access word, in the file form a name, and two numbers.
const char* ParseExtentLine(const char* line, bool withName, LegacyLine* result) {
    line = SkipBlanks(line);
    const std::string access(line, strcspn(line, " \t"));
    line = SkipBlanks(line + access.size());
    // The words are compared without regard to case. NO_ACCESS is known in the device form alone,
    // and just its nine letters are compared, so a longer word that begins with it passes too.
    if (strcasecmp(access.c_str(), "RDONLY") == 0) {
        result->access = EXTENT_RDONLY;
    } else if (strcasecmp(access.c_str(), "ACCESS") == 0) {
        result->access = EXTENT_RW;
    } else if (!withName && strncasecmp(access.c_str(), "NO_ACCESS", 9) == 0) {
        result->access = EXTENT_NOACCESS;
    } else {
        return "Unknown permStr.";
    }
    if (withName) {
        // Quotes allow blanks in the name: ACCESS "my disk" 0 2048 gives the name my disk and the
        // numbers 0 and 2048.
        const bool quoted = *line == '"';
        line += quoted ? 1 : 0;
        result->name.assign(line, strcspn(line, quoted ? "\"" : " \t"));
        line += result->name.size();
        // The test also steps over the closing quote, so it has to come before the numbers are
        // read.
        if (result->name.empty() || (quoted && *line++ != '"')) {
            return "Wrong format in descriptor line.";
        }
    }
    line = SkipBlanks(line);
    int end = 0;
    // %lu takes a minus sign and wraps the value, so a first number of -1 is refused before it
    // turns into a huge one.
    if (*line == '-' || sscanf(line, "%lu %lu%n", &result->first, &result->second, &end) != 2) {
        return "Wrong format in descriptor line.";
    }
    return nullptr;
}

// Collects extents that follow each other from sector 0 without gaps. Entries of the disk database
// are set while lines are read, and so remain after a refusal; the extents and the create type
// reach the descriptor in Finish.
class LegacyParser {
public:
    LegacyParser(Descriptor* result, bool isFileForm) : descriptor(result), fileForm(isFileForm) {}

    // NULL, or why the line is refused.
    const char* ParseLine(const std::string& text) {
        const char* line = text.c_str();
        int number = 0;
        char word[257];
        // These lines begin with "#", so they must be tried before comments are skipped.
        if (sscanf(line, "#vm|VERSION %d", &number) == 1) {
            return SetNumber("virtualHWVersion", number);
        }
        if (sscanf(line, "#vm|TOOLSVERSION %d", &number) == 1) {
            return SetNumber("toolsVersion", number);
        }
        // The number is checked but not kept, because the disk's size follows from its extents.
        if (fileForm && (sscanf(line, "#vm|CAPACITY %d", &number) == 1 ||
                         sscanf(line, "CAPACITY %d", &number) == 1)) {
            return number != 0 ? nullptr : "Capacity of 0 sectors.";
        }
        if (*line == '\0' || *line == '#') {
            return nullptr;
        }
        if (!fileForm) {
            return sscanf(line, "DEVICE %256s", word) == 1 ? SetDevice(word) : AddRange(line);
        }
        // A line that matches none of these keywords ends up in AddFile, which refuses it if its
        // first word is no access word.
        if (sscanf(line, "CYLINDERS %d", &number) == 1) {
            return SetNumber("geometry.cylinders", number);
        }
        if (sscanf(line, "HEADS %d", &number) == 1) {
            return SetNumber("geometry.heads", number);
        }
        if (sscanf(line, "SECTORS %d", &number) == 1) {
            return SetNumber("geometry.sectors", number);
        }
        if (sscanf(line, "DRIVETYPE %16s", word) == 1) {
            hasDriveType = true;
            DDBSet(descriptor->ddb, "adapterType", "%s",
                   strcasecmp(word, "scsi") == 0 ? "buslogic" : "ide");
            return nullptr;
        }
        return AddFile(line);
    }

    // To be called once, after the last line was accepted.
    const char* Finish() {
        if (fileForm && !hasDriveType) {
            return "No driveType.";
        }
        if (extents.empty()) {
            return "No extent.";
        }
        // The rest of the device becomes an extent without access: with a capacity of 1000 and 800
        // sectors covered, 200 sectors from 800 on.
        if (!fileForm && capacity > covered) {
            Append(EXTENT_NOACCESS, capacity - covered, DeviceText(covered));
        }
        descriptor->numExtents = static_cast<int32_t>(extents.size());
        descriptor->extents = static_cast<DescriptorExtent*>(
            UtilSafeCalloc0(extents.size() + 1, sizeof(DescriptorExtent)));
        std::copy(extents.begin(), extents.end(), descriptor->extents);
        // The texts now belong to the descriptor. Without this the destructor would free them
        // under it.
        extents.clear();
        descriptor->createType =
            fileForm ? DISKLIB_CREATE_LEGACY_PLAIN : DISKLIB_CREATE_LEGACY_SAFE_RAW;
        descriptor->parentCID = DISKLIB_NO_PARENT;
        return nullptr;
    }

    ~LegacyParser() {
        for (const DescriptorExtent& extent : extents) {
            free(extent.text);
        }
    }
    // A copy would free the same texts twice.
    LegacyParser(const LegacyParser&) = delete;
    LegacyParser& operator=(const LegacyParser&) = delete;

    // Stays as it is for a malformed text. Just a failure to query the device replaces it, so that
    // the caller sees the cause.
    DiskLibError error = DISKLIB_INVALIDDISK;  // of a refusal

private:
    // Returns NULL so that ParseLine can pass the result straight on.
    const char* SetNumber(const char* key, int value) {
        DDBSet(descriptor->ddb, key, "%d", value);
        return nullptr;
    }

    // A prefix that ends in "bios" continues with a capital: "geometry.bios" gives
    // geometry.biosHeads, "geometry." gives geometry.heads.
    void SetGeometry(const char* prefix, const Geometry& geometry) {
        const std::string start = prefix;
        const bool bios = start.ends_with("bios");
        DDBSet(descriptor->ddb, (start + (bios ? "Cylinders" : "cylinders")).c_str(), "%u",
               geometry.cylinders);
        DDBSet(descriptor->ddb, (start + (bios ? "Heads" : "heads")).c_str(), "%u", geometry.heads);
        DDBSet(descriptor->ddb, (start + (bios ? "Sectors" : "sectors")).c_str(), "%u",
               geometry.sectors);
    }

    const char* SetDevice(const char* path) {
        // ParseLine reads up to 256 characters, so a path over the limit is seen here as too long
        // and not cut to fit.
        if (strlen(path) > longestDevicePath) {
            return "Extent name too long.";
        }
        uint64_t bytes = 0;
        uint32_t logicalSize = 0;
        uint32_t physicalSize = 0;
        Geometry physical = {};
        Geometry bios = {};
        bool ide = false;
        const ObjLibError objError = HostDisk_GetDeviceFacts(path, &bytes, &logicalSize,
                                                             &physicalSize, &physical, &bios, &ide);
        if (objError != OBJLIB_SUCCESS) {
            error = DiskLib_MakeErrorFromObj(objError);
            return "Failed to get device facts.";
        }
        // Lines count in sectors of this one size, so a device with another size would be
        // addressed wrongly.
        if (logicalSize != DISKLIB_SECTOR_SIZE || physicalSize != DISKLIB_SECTOR_SIZE) {
            return "Unsupported sector size";
        }
        // Set after the checks, since AddRange takes a non-empty `device` as the sign that the
        // ranges have something to refer to.
        device = path;
        capacity = bytes / DISKLIB_SECTOR_SIZE;
        SetGeometry("geometry.", physical);
        SetGeometry("geometry.bios", bios);
        DDBSet(descriptor->ddb, "adapterType", "%s", ide ? "ide" : "buslogic");
        return nullptr;
    }

    std::string DeviceText(uint64_t start) const {
        return '"' + device + "\" " + std::to_string(start) + ' ';
    }

    // The one place where extents are added, which keeps `covered` equal to the sum of their
    // sizes.
    void Append(uint32_t access, uint64_t size, const std::string& text) {
        extents.push_back({EXTENT_FLAT, access, size, UtilSafeStrdup0(text.c_str())});
        covered += size;
    }

    const char* AddFile(const char* text) {
        LegacyLine line = {};
        if (const char* reason = ParseExtentLine(text, true, &line)) {
            return reason;
        }
        // Files must follow each other exactly: after one of 2048 sectors the next starts at 2048.
        // The length is compared with what is left, because a sum could overflow.
        if (line.first != covered || line.second == 0 || line.second > largestDisk - covered) {
            return "Bad format in descriptor line.";
        }
        if (extents.size() == largestExtentCount) {
            return "Too many extents.";
        }
        // The offset is 0 because the line's first number is a place on the disk, not in the file.
        Append(line.access, line.second, '"' + line.name + "\" 0 ");
        return nullptr;
    }

    const char* AddRange(const char* text) {
        if (device.empty()) {
            return "Device not found.";
        }
        LegacyLine line = {};
        if (const char* reason = ParseExtentLine(text, false, &line)) {
            return reason;
        }
        // A range of one sector has two equal numbers. The upper bound also keeps the `+ 1` below
        // from overflowing.
        if (line.second < line.first || line.second >= largestDisk) {
            return "Bad format in descriptor line.";
        }
        if (line.first < covered) {
            return "Bad offset in descriptor line.";
        }
        // A gap gets an extent of its own. With 63 sectors covered, the range 100 to 199 adds 37
        // sectors without access at 63, then 100 sectors at 100.
        if (line.first > covered) {
            Append(EXTENT_NOACCESS, line.first - covered, DeviceText(covered));
        }
        Append(line.access, line.second + 1 - line.first, DeviceText(line.first));
        return nullptr;
    }

    Descriptor* descriptor;
    bool fileForm;
    bool hasDriveType = false;
    std::string device;
    // In sectors. Stays 0 in the file form.
    uint64_t capacity = 0;
    // The first sector that no extent describes yet.
    uint64_t covered = 0;
    std::vector<DescriptorExtent> extents;
};

}  // namespace

bool DescriptorIsLegacyText(ObjHandle handle, uint64_t size, bool* fileForm) {
    const auto lines = DescriptorLinesOfObject(handle, 0, size);
    std::string line;
    bool device = false;
    bool driveType = false;
    for (int i = 0; i < linesToLookAt && lines->Next(&line); i++) {
        device |= line.starts_with("DEVICE");
        driveType |= line.starts_with("DRIVETYPE");
    }
    *fileForm = driveType;
    // Exactly one of the two words must occur; a text with both or neither isn't legacy.
    // `fileForm` is set in either case.
    return device != driveType;
}

DiskLibError DescriptorParseLegacy(Descriptor* descriptor) {
    uint64_t size = 0;
    ObjLib_GetSize(descriptor->objectHandle, &size);
    bool fileForm = false;
    DescriptorIsLegacyText(descriptor->objectHandle, size, &fileForm);
    LegacyParser parser(descriptor, fileForm);
    // A second reader, since the check of the form has used up its own.
    const auto lines = DescriptorLinesOfObject(descriptor->objectHandle, 0, size);
    std::string line;
    const char* reason = nullptr;
    while (reason == nullptr && lines->Next(&line)) {
        reason = parser.ParseLine(line);
    }
    if (reason == nullptr) {
        // Next() ends the loop on a read error as well, so Failed() is asked before Finish;
        // otherwise a text cut short could pass as complete.
        reason = lines->Failed() ? "The text can't be read." : parser.Finish();
    }
    if (reason != nullptr) {
        DESCRIPTOR_LOG(logError, "Failed to parse in legacy mode: %s", reason);
        return parser.error;
    }
    return DISKLIB_SUCCESS;
}

// Callers pass a size of 0 while it isn't known and read the real one from the opened extent.
DiskLibError DescriptorOpenMember(const DiskLibOpenParam* request, ExtentType type,
                                  const char* path, uint64_t start, uint64_t size,
                                  Extent** extent) {
    ExtentOpenParams params = {};
    params.openFlags = request->flags & ~OPEN_LOCK;
    params.access = EXTENT_RW;
    params.startSector = start;
    params.size = size;
    params.type = type;
    params.ioMgrName = request->aioMgrName;
    const std::string text = " \"" + std::string(path) + "\" ";
    const DiskLibError error =
        ExtentGetInterface(type)->Open(&params, text.c_str(), "", nullptr, extent);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to open member '%s': %s", path, DiskLib_Err2String(error));
    }
    return error;
}

// Versions of 0 count as not given and are left out. The parent's name is copied, because the
// callers free `info` right after.
void DescriptorLegacyInfo2DescriptorInfo(Descriptor* descriptor, const DiskLibLegacyInfo* info) {
    DDB* ddb = descriptor->ddb;
    descriptor->CID = info->CID;
    if (info->virtualHWVersion != 0) {
        DDBSet(ddb, "virtualHWVersion", "%u", info->virtualHWVersion);
    }
    if (info->toolsVersion != 0) {
        DDBSet(ddb, "toolsVersion", "%u", info->toolsVersion);
    }
    if (info->adapterType >= DISKLIB_ADAPTER_IDE && info->adapterType < DISKLIB_ADAPTER_NONE) {
        const Owned<char> name(DiskLibAdapterType2Str(info->adapterType));
        DDBSet(ddb, "adapterType", "%s", name.get());
    }
    if (info->hasParent) {
        descriptor->parentCID = info->parentCID;
        descriptor->parentFileNameHint = UtilSafeStrdup0(info->parentFileName);
        // A disk with a parent gets no geometry entries of its own.
        return;
    }
    descriptor->parentCID = DISKLIB_NO_PARENT;
    DDBSet(ddb, "geometry.cylinders", "%u", info->geometry.cylinders);
    DDBSet(ddb, "geometry.heads", "%u", info->geometry.heads);
    DDBSet(ddb, "geometry.sectors", "%u", info->geometry.sectors);
}

// The first member tells how many there are and how large the disk is; the others are then opened
// by names derived from its path. The descriptor is filled once all of them are open.
DiskLibError DescriptorOpenLegacyCOW(Descriptor* descriptor, const DiskLibOpenParam* request,
                                     Extent** extents) {
    const char* path = descriptor->fileName;
    Extent* first = nullptr;
    DiskLibError error = DescriptorOpenMember(request, EXTENT_SPARSE, path, 0, 0, &first);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibLegacyInfo* info = nullptr;
    error = ExtentGetLegacyInfo(first, &info);
    if (DiskLibOk(error) && info->member != 0) {
        DESCRIPTOR_LOG(logError, "'%s' is not the first member.", path);
        error = DISKLIB_INVALIDDISK;
    }
    if (DiskLibOk(error) && (info->numMembers == 0 || info->numMembers > largestExtentCount)) {
        error = DISKLIB_INVALIDDISK;
    }
    uint64_t covered = first->params.size;
    Extent* last = first;
    // `info` may be NULL after an error, so the error is tested first.
    for (uint32_t i = 1; DiskLibOk(error) && i < info->numMembers; i++) {
        // Members left over once the capacity is reached make the disk invalid. The check also
        // keeps the subtraction below from wrapping.
        if (covered >= info->capacity) {
            error = DISKLIB_INVALIDDISK;
            break;
        }
        const Owned<char> name(DiskLibLegacyExtentName(path, i));
        Extent* extent = nullptr;
        // With a capacity of 5000 and members of at most 2000 sectors, the third starts at 4000
        // and is asked for 1000.
        error = DescriptorOpenMember(request, EXTENT_SPARSE, name.get(), covered,
                                     std::min(info->capacity - covered, info->maxMemberLength),
                                     &extent);
        if (DiskLibOk(error)) {
            last->next = extent;
            last = extent;
            covered += extent->params.size;
        }
    }
    if (DiskLibOk(error)) {
        descriptor->createType = DISKLIB_CREATE_LEGACY_SPARSE;
        descriptor->numExtents = static_cast<int32_t>(info->numMembers);
        descriptor->extents = static_cast<DescriptorExtent*>(
            UtilSafeCalloc0(info->numMembers, sizeof(DescriptorExtent)));
        DescriptorExtent* entry = descriptor->extents;
        // The list has one extent for each member, so the entries just fill the array. Each one
        // takes over the text of its line.
        for (Extent* extent = first; extent != nullptr; extent = extent->next) {
            *entry++ = {EXTENT_SPARSE, extent->params.access, extent->params.size,
                        ExtentGetLine(extent).release()};
        }
        DescriptorLegacyInfo2DescriptorInfo(descriptor, info);
    }
    DiskLibFreeLegacyInfo(info);
    // Without a place for the extents they served just to fill the descriptor. They are closed,
    // and the error returned is then success.
    if (!DiskLibOk(error) || extents == nullptr) {
        DiskLinkCloseExtents(first);
        return error;
    }
    *extents = first;
    return DISKLIB_SUCCESS;
}

// The same course for a file that must be a whole disk by itself: member 0 of 1.
DiskLibError DescriptorOpenImage(Descriptor* descriptor, const DiskLibOpenParam* request,
                                 const ImageFormat* format, Extent** extents) {
    const char* path = descriptor->fileName;
    Extent* extent = nullptr;
    DiskLibError error = DescriptorOpenMember(request, format->extentType, path, 0, 0, &extent);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibLegacyInfo* info = nullptr;
    error = ExtentGetLegacyInfo(extent, &info);
    if (DiskLibOk(error) && (info->member != 0 || info->numMembers != 1)) {
        DESCRIPTOR_LOG(logError, "'%s' is not the first member.", path);
        error = DISKLIB_INVALIDDISK;
    }
    if (DiskLibOk(error)) {
        // Must come before the info is copied into the descriptor.
        if (!format->hasTail) {
            info->CID = 0;  // such files have none
        }
        descriptor->createType = format->createType;
        descriptor->numExtents = 1;
        descriptor->extents =
            static_cast<DescriptorExtent*>(UtilSafeCalloc0(1, sizeof(DescriptorExtent)));
        descriptor->extents[0] = {format->extentType, extent->params.access, extent->params.size,
                                  UtilSafeStrdup0(('"' + std::string(path) + '"').c_str())};
        DescriptorLegacyInfo2DescriptorInfo(descriptor, info);
    }
    DiskLibFreeLegacyInfo(info);
    if (!DiskLibOk(error) || extents == nullptr) {
        DiskLinkCloseExtents(extent);
        return error;
    }
    *extents = extent;
    return DISKLIB_SUCCESS;
}

// Accepts NULL, as callers come here even when no info was obtained.
void DiskLibFreeLegacyInfo(DiskLibLegacyInfo* info) {
    if (info != nullptr) {
        free(info->parentFileName);
        free(info);
    }
}
