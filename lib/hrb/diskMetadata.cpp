/*
 * Keeps a map of texts in a sidecar that consists of a header block and two sections. A write puts
 * the whole map into the section that the header doesn't name, syncs it, and then writes a header
 * that names it. A read follows the header to the current section, so a write that fails before
 * the header leaves the old entries readable. The checks of keys and values stand apart and have
 * to be called before.
 */
#include "hrb/diskMetadata.h"

#include <cstring>

#include "catalog/metadata.pb.h"
#include "hrb/diskUtilInt.h"

namespace HrbLib {

namespace {

constexpr size_t sectionSize = 0x10000;  // of each of the two, which take turns
constexpr int64_t firstSection = 0x1000;
// The header takes 0 to 0xFFF, the first section 0x1000 to 0x10FFF, and the second starts at
// 0x11000.
constexpr int64_t secondSection = firstSection + sectionSize;

constexpr size_t longestKey = 256;
constexpr size_t longestValue = 4096;

// The layout in the sidecar, copied byte by byte. The fields take 24 + 1 bytes and the filler
// 4071, which makes 4096, a whole block up to the first section.
struct Header {
    uint64_t reserved;
    uint64_t dataSize;
    uint64_t numEntries;
    uint8_t usesSecond;
    uint8_t unused[4071];
};
static_assert(sizeof(Header) == firstSection);

// A sidecar without a header is a new one.
ECode ReadHeader(IObjLibHandle& sidecar, Header* header) {
    AlignedBuffer buffer(sizeof(Header));
    const ObjLibError error = sidecar.Read(buffer, 0, sizeof(Header));
    *header = {};
    // The zeroed header then stands for no data, and as it doesn't name the second section, the
    // first write goes there.
    if (error == OBJLIB_READ_EOF || ObjLib_GetErrorType(error) == OBJLIB_INVALID) {
        return ECode::Success;
    }
    if (error != OBJLIB_SUCCESS) {
        return ObjectFailure(error, "IObjLibHandle::Read");
    }
    memcpy(header, buffer.data(), sizeof *header);
    return ECode::Success;
}

ECode Write(IObjLibHandle& sidecar, const AlignedBuffer& buffer, int64_t offset) {
    ObjLibError error = sidecar.Write(buffer, offset);
    if (error == OBJLIB_SUCCESS) {
        error = sidecar.Sync();  // the header must not arrive before what it names
    }
    if (error != OBJLIB_SUCCESS) {
        Warning("HRBLIB-Util:Failed to write the metadata: %s\n", ObjLib_Err2String(error));
        return ObjectFailure(error, "IObjLibHandle::Write");
    }
    return ECode::Success;
}

ECode Unreadable(const char* text) {
    tse::SetError(ECode::UnreadableMetadata, text);
    return ECode::UnreadableMetadata;
}

}  // namespace

ECode Util::ValidateDiskMetadata(const DiskMetadata& toSet,
                                 const std::vector<std::string>& toDelete) {
    for (const auto& [key, value] : toSet) {
        if (key.empty()) {
            return Refuse("One metadata key to be updated is an empty string");
        }
        // Sizes count bytes: 256 still pass, 257 don't. A value may be empty, a key may not.
        if (key.size() > longestKey) {
            return Refuse("One metadata key to be updated is beyond the size limit");
        }
        if (value.size() > longestValue) {
            return Refuse("One metadata value to be updated is beyond the size limit");
        }
    }
    for (const std::string& key : toDelete) {
        if (key.empty()) {
            return Refuse("One metadata key to be deleted is a empty string");
        }
        if (key.size() > longestKey) {
            return Refuse("One metadata key to be deleted is beyond the size limit");
        }
    }
    return ECode::Success;
}

// Adds to `entries`: keys that are already there are overwritten and others stay. An empty sidecar
// changes nothing.
ECode Util::GetMetadata(IObjLibHandle& sidecar, DiskMetadata& entries) {
    Header header;
    const ECode result = ReadHeader(sidecar, &header);
    if (result != ECode::Success || header.dataSize == 0) {
        return result;
    }
    AlignedBuffer section(sectionSize);
    const ObjLibError error =
        sidecar.Read(section, header.usesSecond != 0 ? secondSection : firstSection, sectionSize);
    if (error != OBJLIB_SUCCESS) {
        return ObjectFailure(error, "IObjLibHandle::Read");
    }
    Proto::Metadata message;
    // The size comes from the sidecar, so it is checked before the parser may go that far into the
    // buffer; it also keeps the cast to int in range.
    if (header.dataSize > sectionSize ||
        !message.ParseFromArray(section.data(), static_cast<int>(header.dataSize))) {
        return Unreadable("ParseFromArray error");
    }
    for (const Proto::MapEntry& entry : message.entry()) {
        entries[entry.key()] = entry.val();
    }
    return ECode::Success;
}

// Replaces all that was stored, so the caller has to pass the entries to be kept too.
ECode Util::SetMetadata(IObjLibHandle& sidecar, const DiskMetadata& entries) {
    Proto::Metadata message;
    for (const auto& [key, value] : entries) {
        Proto::MapEntry* entry = message.add_entry();
        entry->set_key(key);
        entry->set_val(value);
    }
    const size_t size = message.ByteSizeLong();
    // Checked before any access to the sidecar, which stays as it was.
    if (size > sectionSize) {
        tse::SetError(ECode::MetadataTooLarge);
        tse::gErr->message << "Input metadata (" << size << " bytes) is outof the predefined size ("
                           << sectionSize << " bytes).";
        return ECode::MetadataTooLarge;
    }
    Header header;
    ECode result = ReadHeader(sidecar, &header);
    if (result != ECode::Success) {
        return result;
    }
    AlignedBuffer section(sectionSize);
    if (!message.SerializeToArray(section.data(), sectionSize)) {
        return Unreadable("SerializeToArray error");
    }
    // The section that isn't in use, so the current entries survive a failure here.
    const bool toSecond = header.usesSecond == 0;
    result = Write(sidecar, section, toSecond ? secondSection : firstSection);
    if (result != ECode::Success) {
        return result;
    }
    // Fields not named become zero. An empty map gives the size 0, which GetMetadata takes for no
    // entries.
    header = {.dataSize = size, .numEntries = entries.size(), .usesSecond = toSecond};
    AlignedBuffer block(sizeof header);
    memcpy(block.data(), &header, sizeof header);
    return Write(sidecar, block, 0);
}

}  // namespace HrbLib
