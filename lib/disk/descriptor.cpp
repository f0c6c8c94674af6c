// Descriptors as records: making, copying and freeing them.
#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskPluginsInt.h"
#include "object/keySafe.h"
#include "platform/cryptoSector.h"

namespace {

char* CopyOrNull(const char* text) {
    return text != nullptr ? UtilSafeStrdup0(text) : nullptr;
}

}  // namespace

bool DescriptorHasLineEnd(const char* text) {
    return strpbrk(text, "\r\n") != nullptr;
}

Descriptor* DescriptorNew(const char* path) {
    auto* descriptor = new Descriptor();
    descriptor->fileName = UtilSafeStrdup0(path);
    descriptor->logName = DiskLibSanitizeFileName(path);
    descriptor->encoding = static_cast<uint32_t>(STRING_ENCODING_UNKNOWN);
    descriptor->ddb = DDBCreate();
    FileIO_Invalidate(&descriptor->lockFile);
    return descriptor;
}

void DescriptorFree(Descriptor* descriptor) {
    if (descriptor == nullptr) {
        return;
    }
    if (descriptor->lockFile.path != nullptr) {
        FileIO_Unlock(&descriptor->lockFile);
        FileIO_Cleanup(&descriptor->lockFile);
    }
    if (descriptor->objectOpen) {
        ObjLib_Close(&descriptor->objectHandle);
    }
    diskPlugins.Detach(descriptor->plugin);
    for (int32_t i = 0; i < descriptor->numExtents; i++) {
        free(descriptor->extents[i].text);
    }
    free(descriptor->extents);
    for (char* text : {descriptor->fileName, descriptor->logName, descriptor->parentFileNameHint,
                       descriptor->changeTrackPath}) {
        free(text);
    }
    DescriptorForget(descriptor);
    DDBDestroy(descriptor->ddb);
    CryptoSector_CipherCtxRelease(descriptor->cipher);
    KeySafe_Destroy(descriptor->keySafe);
    KeySafe_Destroy(descriptor->descriptorKeySafe);
    delete descriptor;
}

std::unique_ptr<Descriptor, void (*)(Descriptor*)> DescriptorCopy(const Descriptor* source,
                                                                  bool keepCompanions) {
    std::unique_ptr<Descriptor, void (*)(Descriptor*)> copy(DescriptorNew(source->fileName),
                                                            DescriptorFree);
    copy->encoding = source->encoding;
    copy->encodingExplicit = source->encodingExplicit;
    copy->embeddedOffset = source->embeddedOffset;
    copy->embeddedSize = source->embeddedSize;
    copy->type = source->type;
    copy->changed = source->changed;
    copy->version = source->version;
    copy->CID = source->CID;
    copy->parentCID = source->parentCID;
    copy->keyID = source->keyID;
    copy->parentFileNameHint = CopyOrNull(source->parentFileNameHint);
    copy->createType = source->createType;
    for (const DDBEntry* entry = source->ddb->entries; entry != nullptr; entry = entry->next) {
        if (keepCompanions || (DatabaseKeyOf(entry->key).rules & DBKEY_COMPANION) == 0) {
            DDBSet(copy->ddb, entry->key, "%s", entry->value);
        }
    }
    copy->numExtents = source->numExtents;
    copy->extents = static_cast<DescriptorExtent*>(
        UtilSafeCalloc0(source->numExtents + 1, sizeof(DescriptorExtent)));
    for (int32_t i = 0; i < source->numExtents; i++) {
        copy->extents[i] = source->extents[i];
        copy->extents[i].text = CopyOrNull(source->extents[i].text);
    }
    return copy;
}

DiskLibError DescriptorDuplicate(const Descriptor* descriptor, Descriptor** copy) {
    *copy = DescriptorCopy(descriptor, false).release();
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorExtractExtentName(const char* text, char** name) {
    const char* first = strchr(text, '"');
    const char* last = strrchr(text, '"');
    if (first == nullptr || first == last) {
        DESCRIPTOR_LOG(logError, "Failed to parse %s quote in extent line.",
                       first == nullptr ? "first" : "last");
        return DISKLIB_INVALIDDISK;
    }
    *name = UtilSafeStrdup0(std::string(first + 1, last).c_str());
    return DISKLIB_SUCCESS;
}

Owned<char> DescriptorExtentName(const DescriptorExtent& extent) {
    char* name = nullptr;
    if (extent.text != nullptr && strchr(extent.text, '"') != nullptr) {
        DescriptorExtractExtentName(extent.text, &name);
    }
    return Owned<char>(name);
}

Owned<char> DescriptorCurrentUri(const Descriptor* descriptor, const DescriptorExtent& extent) {
    const Owned<char> name = DescriptorExtentName(extent);
    bool legacy = false;
    if (name == nullptr || ObjLib_IsLegacyUri(name.get(), &legacy) != OBJLIB_SUCCESS || !legacy) {
        return nullptr;
    }
    char* uri = nullptr;
    const ObjLibError error = ObjLib_LegacyUri2New(descriptor->fileName, name.get(), &uri);
    if (error != OBJLIB_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to get new uri for %s: %s", name.get(),
                       ObjLib_Err2String(error));
        return nullptr;
    }
    return Owned<char>(uri);
}

bool DescriptorIsValueStorable(const char* value) {
    // Room for the longest key that a text stands behind, with quotes.
    constexpr size_t frame = sizeof "parentFileNameHint=\"\"\n";
    return !DescriptorHasLineEnd(value) && strlen(value) + frame <= descriptorLineLimit;
}

bool DescriptorIsEntryStorable(const char* key, const char* value) {
    constexpr size_t frame = sizeof "ddb. = \"\"\n" - 1;
    return *key != '\0' && strchr(" \t", key[strlen(key) - 1]) == nullptr &&  // these would go
           !DescriptorHasLineEnd(key) && strchr(key, '=') == nullptr &&
           !DescriptorHasLineEnd(value) && strcasecmp(key, "createType") != 0 &&
           strcasecmp(key, "parentFileName") != 0 &&
           strlen(key) + strlen(value) + frame <= descriptorLineLimit;
}
