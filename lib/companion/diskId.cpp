/*
 * Turns a disk's INQUIRY data and vital product data into a type and up to 44 identifying bytes,
 * and turns such bytes or volume UUIDs into printable names. Detection tries the Symmetrix layout,
 * then an NAA designator from page 0x83, then the serial number from page 0x80; the first that
 * yields bytes is completed by one helper that adds part of the product's name and zeroes the
 * rest. Comparison relies on that zeroed tail and on a first byte that is not 0. The text
 * functions share a last step that writes to the caller's buffer or to a new allocation.
 */
#include "companion/diskId.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "base/str.h"
#include "base/util.h"
#include "base/volumeUuid.h"
#include "platform/log.h"

namespace {

constexpr char logName[] = "ZANDOR SCSI Id";
constexpr char zeroDevice[] = "<ZERO>/00000";
// Covers just "<ZERO>", so the slash and the number after it play no part in the test.
constexpr size_t zeroMark = 6;  // of it, which tells it from others
// A text id gives at most 105 characters; with a slash and five digits that makes 111, which fits
// diskIdTextSize.
constexpr size_t nameSize = 106;

// Of INQUIRY data.
constexpr size_t versionAt = 2;
constexpr size_t vendorAt = 8;
constexpr size_t productAt = 16;
constexpr size_t symmetrixAt = 124;

// Of pages of vital product data.
constexpr size_t pageHeader = 4;
constexpr size_t pageCode(const uint8_t* page) {
    return page[1];
}
// One byte is read, so a page counts as at most 255 bytes after its header.
constexpr size_t pageLength(const uint8_t* page) {
    return page[3];
}

constexpr char hexDigits[] = "0123456789abcdef";

// Two digits for each byte, the high half first: 0x5A gives "5a".
std::string Hex(const uint8_t* bytes, size_t count) {
    std::string text;
    for (size_t i = 0; i < count; i++) {
        text += hexDigits[bytes[i] >> 4];
        text += hexDigits[bytes[i] & 15];
    }
    return text;
}

// Empty: nothing to name.
std::string DiskIdFormatScsiName(uint32_t type, uint32_t length, const uint8_t* id) {
    if (type == DISKID_NONE) {
        return {};
    }
    if (type == DISKID_TEXT) {
        // The text need not end with a NUL: the scan stops at length or after 105 characters. If
        // it comes out empty, MakeScsiText returns NULL.
        const size_t room = std::min<size_t>(length, nameSize - 1);
        const auto* text = reinterpret_cast<const char*>(id);
        return {text, strnlen(text, room)};
    }
    // An unknown type shows its low byte alone: 0x105 gives "UNKNOWN_05".
    const auto low = static_cast<uint8_t>(type);
    const std::string name = type == DISKID_SERIAL_NUM ? "SERIAL_NUM"
                             : type == DISKID_NAA      ? "NAA"
                             : type == DISKID_SYMM     ? "SYMM"
                                                       : "UNKNOWN_" + Hex(&low, 1);
    return name + ":" + Hex(id, std::min<size_t>(length, diskIdSize));
}

// A new allocation has the given size and belongs to the caller. The size limits the text in both
// cases, so it must count the NUL, too.
char* Deliver(const char* text, char* buffer, size_t size) {
    if (buffer == nullptr) {
        buffer = static_cast<char*>(UtilSafeMalloc0(size));
    }
    Str_Snprintf(buffer, size, "%s", text);
    return buffer;
}

char* MakeScsiText(uint32_t type, uint32_t length, const uint8_t* id, int32_t logicalUnit,
                   bool withUnit, char* buffer) {
    const std::string name = DiskIdFormatScsiName(type, length, id);
    if (name.empty()) {
        return nullptr;
    }
    char unit[16] = "";
    if (withUnit) {
        // Padded to five digits: unit 3 gives "/00003". Even the lowest int32_t takes 12
        // characters, so 16 bytes are enough.
        Str_Sprintf(unit, sizeof unit, "/%05d", logicalUnit);
    }
    return Deliver((name + unit).c_str(), buffer, diskIdTextSize);
}

// A prefix test without the NUL: a shorter text matches whatever follows it in the field. The
// inquiry data must reach to the end of the compared part.
bool Begins(const uint8_t* inquiry, size_t offset, const char* text) {
    return memcmp(inquiry + offset, text, strlen(text)) == 0;
}

// The disk's own name: the first designator of type NAA that belongs to the logical unit.
size_t FindDesignator(const uint8_t* page, uint8_t* id) {
    // Compared with the whole byte, in which the upper half also says what the name belongs to:
    // 0x13, the NAA name of a target port, does not match.
    constexpr uint8_t naaOfUnit = 3;
    const size_t end = pageHeader + pageLength(page);
    // A designator is a header of four bytes and its data. With a page length of 24 the end is 28;
    // a first one of 8 data bytes leads from 4 to 16, where another header still fits. Each step
    // adds at least 4, so the walk ends even with empty designators.
    for (size_t at = pageHeader; at + pageHeader <= end;) {
        const size_t length = page[at + 3];
        const size_t next = at + pageHeader + length;
        if (page[at + 1] == naaOfUnit && next <= end) {
            const size_t found = std::min(length, diskIdSize);
            memcpy(id, page + at + pageHeader, found);
            return found;
        }
        at = next;
    }
    return 0;
}

void LogBytes(const uint8_t* bytes, size_t count) {
    for (size_t i = 0; i < count; i++) {
        Log("0x%02x ", bytes[i]);
    }
    Log("\n");
}

// Part of the product's name makes ids of different makers differ.
uint32_t Finish(const char* device, const uint8_t* inquiry, uint32_t type, size_t suffix,
                uint8_t* id, size_t found, uint32_t* length) {
    // Keeps room for the suffix: with 6 bytes of it, a serial number of 44 bytes is cut to 38.
    found = std::min(found, diskIdSize - suffix);
    memcpy(id + found, inquiry + productAt, suffix);
    *length = static_cast<uint32_t>(found + suffix);
    // scsi_zandor_disk_id_equal compares the full 44 bytes, so leftovers of a longer serial number
    // would make equal ids differ.
    memset(id + *length, 0, diskIdSize - *length);
    Log("%s: Id for %s ", logName, device);
    LogBytes(id, *length);
    // A first byte of 0 means that there is no id, so an id that really starts with 0 gets a space
    // there.
    if (id[0] == 0) {
        id[0] = ' ';
    }
    return type;
}

}  // namespace

char* DiskId_MakeSCSIId(uint32_t type, uint32_t length, const uint8_t* id, int32_t logicalUnit,
                        char* buffer) {
    return MakeScsiText(type, length, id, logicalUnit, type != DISKID_NAA, buffer);
}

char* DiskId_MakeLegacySCSIId(uint32_t type, uint32_t length, const uint8_t* id,
                              int32_t logicalUnit, char* buffer) {
    return MakeScsiText(type, length, id, logicalUnit, true, buffer);
}

char* DiskId_MakeZeroDeviceId(char* buffer) {
    return Deliver(zeroDevice, buffer, sizeof zeroDevice);
}

bool DiskId_IsZeroDeviceId(const char* text) {
    return text != nullptr && strncmp(text, zeroDevice, zeroMark) == 0;
}

char* DiskId_MakeGarnId(const uint8_t* volumeUuid, char* buffer) {
    if (volumeUuid == nullptr) {
        return nullptr;
    }
    char uuid[volumeUuidTextSize];
    VolumeUuidToText(volumeUuid, uuid);
    return Deliver((std::string("GARN:") + uuid).c_str(), buffer, garnIdTextSize);
}

char* DiskId_MakeLVMId(const uint8_t* groupUuid, const uint8_t* logicalVolume, char* buffer) {
    if (groupUuid == nullptr || logicalVolume == nullptr) {
        return nullptr;
    }
    char group[volumeUuidTextSize];
    char volume[volumeUuidTextSize];
    uint32_t number;
    VolumeUuidToText(groupUuid, group);
    VolumeUuidToText(logicalVolume, volume);
    // Copied, not read through a pointer, as the number's address need not be aligned for it.
    memcpy(&number, logicalVolume + volumeUuidSize, sizeof number);
    char text[lvmIdTextSize + 4];
    Str_Snprintf(text, sizeof text, "LVID:%s/%s/%x", group, volume, number);
    return Deliver(text, buffer, lvmIdTextSize);
}

uint32_t scsi_zandor_get_disk_id(const char* device, const uint8_t* inquiry, const uint8_t* page00,
                                 const uint8_t* page83, const uint8_t* page80,
                                 uint8_t id[diskIdSize], uint32_t* length) {
    constexpr size_t suffix = 6;
    // When nothing is found these zeros stay, and the comparison takes the disk for one without an
    // id.
    memset(id, 0, diskIdSize);
    *length = 0;
    if (Begins(inquiry, vendorAt, "EMC     ") && Begins(inquiry, productAt, "SYMMETRIX       ")) {
        constexpr uint8_t symm6 = 2;
        constexpr uint8_t symm7 = 4;
        const uint8_t version = inquiry[versionAt];
        if (version == symm6) {
            Log("%s:  Symmetrix device with a Symm6 device id\n", logName);
            // Five bytes from offset 124 and four from 132 make nine; with the suffix the id has
            // 15.
            memcpy(id, inquiry + symmetrixAt, 5);
            memcpy(id + 5, inquiry + symmetrixAt + 8, 4);
            return Finish(device, inquiry, DISKID_SYMM, suffix, id, 9, length);
        }
        if (version == symm7) {
            Log("%s:  Symmetrix device with a Symm7 device id\n", logName);
        } else {
            Log("%s:  Symmetrix device with an unknown version of 0x%x\n", logName, version);
        }
    }
    const uint8_t* pages = page00 + pageHeader;
    const uint8_t* pagesEnd = pages + pageLength(page00);
    Log("%s: Supported VPD pages for %s : ", logName, device);
    for (const uint8_t* page = pages; page != pagesEnd; page++) {
        Log("0x%x ", *page);
    }
    Log("\n");
    // A page counts when the device lists it and the buffer really holds it, as its own code
    // shows. With an empty list nothing is found.
    const auto has = [=](const uint8_t* page, uint8_t code) {
        return std::find(pages, pagesEnd, code) != pagesEnd && pageCode(page) == code;
    };
    if (has(page83, 0x83) && pageLength(page83) != 0) {
        Log("%s: Device id info for %s: ", logName, device);
        LogBytes(page83, pageHeader + pageLength(page83));
        const size_t found = FindDesignator(page83, id);
        if (found != 0) {
            return Finish(device, inquiry, DISKID_NAA, suffix, id, found, length);
        }
    }
    if (has(page80, 0x80)) {
        const size_t serialLength = pageLength(page80);
        const size_t found = std::min(serialLength, diskIdSize);
        memcpy(id, page80 + pageHeader, found);
        // Such a serial number of 40 bytes and a suffix of 4 fill the 44 exactly; a suffix of 6
        // would cost its last two bytes.
        const bool isNvme = Begins(inquiry, vendorAt, "NVMe") && serialLength == 40;
        return Finish(device, inquiry, DISKID_SERIAL_NUM, isNvme ? 4 : suffix, id, found, length);
    }
    Log("%s: Could not get disk id for %s\n", logName, device);
    *length = 1;
    return DISKID_NONE;
}

uint32_t DiskId_CreateDiskId(const char* device, const uint8_t* inquiry, const uint8_t* page00,
                             const uint8_t* page83, const uint8_t* page80, uint8_t id[diskIdSize],
                             uint32_t* length) {
    return scsi_zandor_get_disk_id(device, inquiry, page00, page83, page80, id, length);
}

bool scsi_zandor_disk_id_equal(const uint8_t* a, uint32_t lengthA, const uint8_t* b,
                               uint32_t lengthB) {
    // Two disks without an id are not equal, although their bytes are.
    return a[0] != 0 && b[0] != 0 && lengthA == lengthB && memcmp(a, b, diskIdSize) == 0;
}

void scsi_zandor_log_disk_id(const uint8_t* id, uint32_t length) {
    LogBytes(id, length);
}

int scsi_zandor_filter_lun(const uint8_t* inquiry) {
    constexpr uint8_t noDevice = 0x7F;
    // The mask drops the top bit, so 0x7F and 0xFF both mean that no device is there.
    if ((inquiry[0] & noDevice) == noDevice) {
        return 1;
    }
    // Units through which an array is managed.
    return Begins(inquiry, vendorAt, "DGC") && Begins(inquiry, productAt, "    ") && inquiry[1] == 0
               ? 1
               : 0;
}
