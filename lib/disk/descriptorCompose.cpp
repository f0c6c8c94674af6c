// Writing the text of descriptors.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/unicode.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/imageFormatsInt.h"
#include "object/keySafe.h"

namespace {

std::string Hex(uint32_t value) {
    char text[9];
    snprintf(text, sizeof text, "%08x", value);
    return text;
}

// The extent's text, with ids of objects in the form of today.
std::string ExtentText(const Descriptor* descriptor, const DescriptorExtent& extent) {
    if (const Owned<char> uri = DescriptorCurrentUri(descriptor, extent)) {
        return '"' + std::string(uri.get()) + '"';
    }
    return extent.text != nullptr ? extent.text : "";
}

// All texts in the descriptor's encoding or, when that can't represent one of them, all in UTF-8.
DiskLibError ConvertTexts(Descriptor* descriptor, std::vector<std::string>* texts) {
    std::vector<std::string> converted = *texts;
    bool upgraded = false;
    for (std::string& text : converted) {
        const DiskLibError error = DescriptorStrWriteHandleEncoding(
            &text, static_cast<StringEncoding>(descriptor->encoding), &upgraded);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    if (upgraded) {
        DESCRIPTOR_LOG(logWarning, "Upgraded disk encoding to utf-8.");
        descriptor->encoding = STRING_ENCODING_UTF8;
        return DISKLIB_SUCCESS;
    }
    *texts = std::move(converted);
    return DISKLIB_SUCCESS;
}

// Geometries of raw device maps follow the size of the device.
std::string DatabaseValue(const Descriptor* descriptor, const DDBEntry* entry) {
    if (descriptor->numExtents == 0 || descriptor->extents[0].type != EXTENT_GARN_RDM ||
        strcmp(entry->key, "geometry.cylinders") != 0) {
        return entry->value;
    }
    uint64_t heads = 0;
    uint64_t sectors = 0;
    DDBGetUint64(descriptor->ddb, "geometry.heads", &heads);
    DDBGetUint64(descriptor->ddb, "geometry.sectors", &sectors);
    if (heads == 0 || sectors == 0) {
        DESCRIPTOR_LOG(logWarning, "could not recompute geometry for RDM: heads=%lu, sectors=%lu.",
                       heads, sectors);
        return entry->value;
    }
    const uint64_t cylinders = descriptor->extents[0].size / heads / sectors;
    return std::to_string(cylinders < 0x8000000 ? cylinders : INT32_MAX);
}

}  // namespace

const char* DescriptorExtentKeyword(ExtentType type) {
    const ExtentFormat* format = ExtentFormatOfType(type);
    return format != nullptr ? format->keyword : "EMPTY";
}

DiskLibError DescriptorStrWriteHandleEncoding(std::string* text, StringEncoding encoding,
                                              bool* upgraded) {
    if (!Unicode_IsStringValidUTF8(text->c_str())) {
        DESCRIPTOR_LOG(logError, "'%s' is not in utf-8 encoding.", text->c_str());
        return DISKLIB_ENCODING;
    }
    if (encoding >= STRING_ENCODING_UTF16_LE && encoding <= STRING_ENCODING_UTF32) {
        return DISKLIB_ENCODING;
    }
    if (encoding == STRING_ENCODING_UTF8) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> bytes(Unicode_GetAllocBytes(text->c_str(), encoding));
    if (bytes == nullptr) {
        DESCRIPTOR_LOG(logInfo, "Upgrading encoding to utf-8 for string '%s'.", text->c_str());
        *upgraded = true;
        return DISKLIB_SUCCESS;
    }
    *text = bytes.get();
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorCompose(Descriptor* descriptor, std::string* result) {
    if (!Unicode_IsEncodingValid(static_cast<StringEncoding>(descriptor->encoding))) {
        descriptor->encoding = STRING_ENCODING_UTF8;  // not read from a text
    }
    const auto orEmpty = [](const char* text) { return std::string(text != nullptr ? text : ""); };
    std::vector<std::string> texts = {orEmpty(descriptor->parentFileNameHint),
                                      orEmpty(descriptor->changeTrackPath)};
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        texts.push_back(ExtentText(descriptor, descriptor->extents[i]));
    }
    bool storable = true;
    for (const std::string& text : texts) {
        storable &= !DescriptorHasLineEnd(text.c_str());
    }
    for (const DDBEntry* entry = descriptor->ddb->entries; entry != nullptr; entry = entry->next) {
        storable &= !DescriptorHasLineEnd(entry->key) && strchr(entry->key, '=') == nullptr &&
                    !DescriptorHasLineEnd(entry->value);
    }
    if (!storable) {
        DESCRIPTOR_LOG(logError, "A text holds the end of a line.");
        return DISKLIB_INVAL;
    }
    const DiskLibError error = ConvertTexts(descriptor, &texts);
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* encoding =
        Unicode_EncodingEnumToName(static_cast<StringEncoding>(descriptor->encoding));

    std::string text =
        "# Disk DescriptorFile\nversion=" + std::to_string(descriptor->version) + '\n';
    if (descriptor->encodingExplicit) {
        text += "encoding=\"" + std::string(encoding) + "\"\n";
    } else {
        DDBSet(descriptor->ddb, "encoding", "%s", encoding);
    }
    text += "CID=" + Hex(descriptor->CID) + "\nparentCID=" + Hex(descriptor->parentCID) + '\n';
    // An empty name would not be read back; the whole line may be missing.
    if (const char* createType = DiskLibCreateTypeStr(descriptor->createType)) {
        text += "createType=\"" + std::string(createType) + "\"\n";
    }
    if (descriptor->keyID != 0) {
        text += "keyID=" + Hex(descriptor->keyID) + '\n';
    }
    if (descriptor->keySafe != nullptr) {
        char* exported = nullptr;
        size_t length = 0;
        const KeySafeError keyError = KeySafe_Export(descriptor->keySafe, &exported, &length);
        const Owned<char> keys(exported);
        if (keyError != KEYSAFE_ERROR_SUCCESS) {
            DESCRIPTOR_LOG(logError, "Failed to export key safe: %s",
                           KeySafeError_ToString(keyError));
            return DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
        }
        text += "encryptionKeys=\"" + std::string(keys.get()) + "\"\n";
    }
    text += descriptor->parentFileNameHint == nullptr ? "\n"
                                                      : "parentFileNameHint=\"" + texts[0] + "\"\n";

    text += "# Extent description\n";
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        const DescriptorExtent& extent = descriptor->extents[i];
        text += std::string(DescriptorAccessName(extent.access)) + ' ' +
                std::to_string(extent.size) + ' ' + DescriptorExtentKeyword(extent.type) + ' ' +
                texts[2 + i] + '\n';
    }
    if (descriptor->changeTrackPath != nullptr) {
        text += "\n# Change Tracking File\nchangeTrackPath=\"" + texts[1] + "\"\n";
    }
    text += "\n# The Disk Data Base \n#DDB\n\n";
    for (const DDBEntry* entry = descriptor->ddb->entries; entry != nullptr; entry = entry->next) {
        text +=
            "ddb." + std::string(entry->key) + " = \"" + DatabaseValue(descriptor, entry) + "\"\n";
    }
    *result = std::move(text);
    return DISKLIB_SUCCESS;
}
