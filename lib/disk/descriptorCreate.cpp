// The first descriptor of a disk, and descriptors that move.
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/imageFormatsInt.h"
#include "io/file.h"
#include "object/keySafe.h"
#include "platform/cryptoSector.h"

namespace {

struct Texts {
    char** lines;
    int32_t count;
    ~Texts() {
        for (int32_t i = 0; i < count; i++) {
            free(lines[i]);
        }
        free(lines);
    }
};

// Seals the disk's key for its users. A key without an id gets one that no other has.
DiskLibError ExportKeys(DiskLibCryptoCreateParam* crypto, CryptoSectorCipherCtx* cipher,
                        uint32_t* keyID, Owned<char>* keys) {
    *keyID = crypto->keyID;
    if (crypto->dataKeys == nullptr) {
        crypto->dataKeys = DiskLibDataKeysCreate();
    }
    while (*keyID == 0) {
        const uint32_t id = DiskLibGenerateContentID(0, 0);
        CryptoSectorCipherCtx* used = DiskLibDataKeysGetCipherCtx(crypto->dataKeys, id);
        CryptoSector_CipherCtxRelease(used);
        if (used == nullptr) {
            *keyID = id;
            DiskLibDataKeysAdd(crypto->dataKeys, id, cipher);
        }
    }
    KeySafe* safe = nullptr;
    const DiskLibError error =
        DiskLibExportEncryptionKeys(crypto->userRing, crypto->dataKeys, &safe);
    const OwnedKeySafe keySafe(safe);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to export encryption keys: %s", DiskLib_Err2String(error));
        return error;
    }
    char* text = nullptr;
    size_t length = 0;
    const KeySafeError keyError = KeySafe_Export(safe, &text, &length);
    keys->reset(text);
    return keyError == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                             : DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
}

DiskLibError Compose(const DiskLibCreateParam* param, const char* path,
                     CryptoSectorCipherCtx* cipher, const char* changeTrackPath, bool objectVersion,
                     std::string* result) {
    uint32_t keyID = 0;
    Owned<char> keys;
    int version = 1;
    if (cipher != nullptr) {
        const DiskLibError error = ExportKeys(param->crypto, cipher, &keyID, &keys);
        if (!DiskLibOk(error)) {
            return error;
        }
        version = 2;
    }
    if (changeTrackPath != nullptr) {
        version = 3;
    }
    if (objectVersion) {
        uint32_t typeVersion = 0;
        const bool second =
            ObjLib_GetObjTypeVersion(path, nullptr, &typeVersion) == OBJLIB_SUCCESS &&
            typeVersion == 2;
        version = second ? 7 : 4;
    }
    auto encoding = static_cast<StringEncoding>(param->encoding);
    if (!Unicode_IsEncodingValid(encoding)) {
        encoding = Unicode_GetCurrentEncoding();
    }
    char** lineTexts = nullptr;
    DiskLibError error = DescriptorComposeExtentLines(param, path, false, &lineTexts);
    if (!DiskLibOk(error)) {
        return error;
    }
    const Texts lines = {lineTexts, param->numExtents};

    std::string track = changeTrackPath != nullptr ? changeTrackPath : "";
    std::string extents;
    bool storable = !DescriptorHasLineEnd(track.c_str());
    for (int32_t i = 0; i < lines.count; i++) {
        const std::string line = lines.lines[i];
        storable &= line.find_first_of("\r\n") == line.size() - 1;
        extents += line;
    }
    if (!storable) {
        DESCRIPTOR_LOG(logError, "A name holds the end of a line.");
        return DISKLIB_INVAL;
    }
    bool upgraded = false;
    std::string converted[] = {extents, track};
    for (std::string& text : converted) {
        error = DescriptorStrWriteHandleEncoding(&text, encoding, &upgraded);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    if (upgraded) {
        DESCRIPTOR_LOG(logInfo, "Upgrading disk encoding to utf-8.");
        encoding = STRING_ENCODING_UTF8;
    } else {
        extents = converted[0];
        track = converted[1];
    }
    const std::string encodingName = Unicode_EncodingEnumToName(encoding);
    const char* createType = DiskLibCreateTypeStr(param->descriptorCreateType);

    std::string text = "# Disk Descriptor file\nversion=" + std::to_string(version) + '\n';
    if (param->writeEncoding) {
        text += "encoding=\"" + encodingName + "\"\n";
    }
    text += "createType=\"" + std::string(createType != nullptr ? createType : "") + "\"\n";
    if (keys != nullptr) {
        char id[9];
        snprintf(id, sizeof id, "%08x", keyID);
        text += "keyID=" + std::string(id) + "\nencryptionKeys=\"" + keys.get() + "\"\n";
    }
    text += "# Extent description\n" + extents;
    if (!track.empty()) {
        text += "\n# Change Tracking File\nchangeTrackPath=\"" + track + "\"\n";
    }
    text += "\n# The Disk Data Base \n#DDB\n\n";
    if (!param->writeEncoding) {
        text += "ddb.encoding = \"" + encodingName + "\"\n";
    }
    const ObjExtParams* objParams = param->extents[0].objParams;
    if (objParams != nullptr && objParams->objClass == OBJ_CLASS_DIGEST) {
        text += "ddb.isDigest = \"true\"\n";
    }
    *result = std::move(text);
    return DISKLIB_SUCCESS;
}

DiskLibError Encrypt(KeySafeUserRing* keyRing, std::string* text) {
    KeySafe* safe = nullptr;
    DiskLibError error = DiskLibNewKeySafeFromUserRing(keyRing, &safe);
    const OwnedKeySafe keySafe(safe);
    std::string package;
    if (DiskLibOk(error)) {
        error = DescriptorFileEncrypt(*text, {}, safe, &package);
    }
    *text = std::move(package);
    return error;
}

// --- Moving

// Expresses the name of a parent relative to a descriptor that moves.
DiskLibError FixParentName(const char* oldPath, const char* newPath, const char* name,
                           Owned<char>* result) {
    Owned<char> full;
    if (File_IsFullPath(name) || DiskLibIsPluginPath(name)) {
        full.reset(UtilSafeStrdup0(name));
    } else {
        char* text = nullptr;
        File_GetPathName(oldPath, &text, nullptr);
        const Owned<char> directory(text);
        full.reset(File_PathJoin(directory.get(), name));
    }
    char* relative = nullptr;
    const DiskLibError error = DiskLibGetRelativeFilePath(newPath, full.get(), &relative);
    result->reset(relative);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to get relative path: %s", DiskLib_Err2String(error));
    }
    return error;
}

// Writes a copy of the descriptor under the new path, then removes the old file.
DiskLibError MoveByCopy(Descriptor* descriptor, const char* oldPath, const char* newPath) {
    if (descriptor->embeddedOffset != 0 ||
        (descriptor->type != DESCRIPTOR_NORMAL && descriptor->type != DESCRIPTOR_ENCRYPTED)) {
        return DISKLIB_NOTSUPPORTED;  // the file holds more than the text
    }
    const auto work = DescriptorCopy(descriptor, true);
    free(work->fileName);
    free(work->logName);
    work->fileName = UtilSafeStrdup0(newPath);
    work->logName = DiskLibSanitizeFileName(newPath);
    DiskLibError error = DescriptorUpdateParent(work.get(), oldPath, newPath);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (descriptor->changeTrackPath != nullptr) {
        char* text = nullptr;
        File_GetPathName(newPath, &text, nullptr);
        const Owned<char> directory(text);
        const Owned<char> track(File_PathJoin(directory.get(), descriptor->changeTrackPath));
        if (!File_Exists(track.get())) {
            DESCRIPTOR_LOG(logError, "Change track file must be changed before descriptor move.");
            return DISKLIB_INVAL;
        }
        work->changeTrackPath = UtilSafeStrdup0(descriptor->changeTrackPath);
    }
    for (const auto& [source, copy] :
         {std::pair(descriptor->keySafe, &work->keySafe),
          std::pair(descriptor->descriptorKeySafe, &work->descriptorKeySafe)}) {
        const KeySafeError keyError =
            source != nullptr ? KeySafe_Clone(source, copy) : KEYSAFE_ERROR_SUCCESS;
        if (keyError != KEYSAFE_ERROR_SUCCESS) {
            return DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
        }
    }
    work->changed = true;
    error = DescriptorWrite(work.get(), nullptr, true);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to generate new descriptor: %s",
                       DiskLib_Err2String(error));
        return error;
    }
    if (const int systemError = File_UnlinkIfExists(oldPath); systemError != 0) {
        DESCRIPTOR_LOG(logError, "Cannot remove old disk descriptor '%s'", oldPath);
        File_UnlinkIfExists(newPath);
        return DiskLib_MakeErrorFromSystem(systemError > 0 ? systemError : EIO);
    }
    std::swap(descriptor->fileName, work->fileName);
    std::swap(descriptor->logName, work->logName);
    std::swap(descriptor->parentFileNameHint, work->parentFileNameHint);
    const Owned<char> nativeHint(DDBGet(work->ddb, "nativeParentHint"));
    if (nativeHint != nullptr) {
        DDBSet(descriptor->ddb, "nativeParentHint", "%s", nativeHint.get());
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DescriptorWriteFromCreateParam(const DiskLibCreateParam* param,
                                            CryptoSectorCipherCtx* dataKeyCipher,
                                            const char* changeTrackPath, KeySafeUserRing* keyRing,
                                            bool objectVersion, bool* createdFile) {
    *createdFile = false;
    const DiskLibExtentCreateParam& first = param->extents[0];
    if (first.extentType == EXTENT_GARN_LEGACY || first.extentType == EXTENT_GARN_LEGACY_SPARSE ||
        first.extentType == EXTENT_GARN_LEGACY_RDM) {
        DESCRIPTOR_LOG(logWarning, "Disk type does not have descriptor file.");
        return DISKLIB_SUCCESS;
    }
    DescriptorTarget target = {};
    target.directWrite = true;
    target.path = param->fileName;
    if (param->fileName == nullptr) {
        if (first.extentType != EXTENT_SPARSE) {
            return DISKLIB_INVAL;  // no other type has room for a descriptor
        }
        if (first.sparse.embeddedDescSize == 0) {
            return DISKLIB_SUCCESS;
        }
        target.path = first.backingFile;
        target.embeddedOffset =
            ExtentGetInterface(EXTENT_SPARSE)->EmbeddedDescriptorOffset(&first) *
            DISKLIB_SECTOR_SIZE;
        target.embeddedSize = first.sparse.embeddedDescSize * DISKLIB_SECTOR_SIZE;
    }
    std::string text;
    DiskLibError error =
        Compose(param, target.path, dataKeyCipher, changeTrackPath, objectVersion, &text);
    if (DiskLibOk(error) && keyRing != nullptr) {
        error = Encrypt(keyRing, &text);
    }
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to compose descriptor: %s", DiskLib_Err2String(error));
        return error;
    }
    if (param->fileName != nullptr) {
        error = DiskLibCreateFile(param->fileName, param->hintFile, false);
        if (!DiskLibOk(error)) {
            DESCRIPTOR_LOG(logError, "Failed to create descriptor: %s", DiskLib_Err2String(error));
            return error;
        }
    }
    target.isPackage = keyRing != nullptr;
    error = DescriptorWriteFromBuffer(target, text);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to write descriptor: %s", DiskLib_Err2String(error));
        if (param->fileName != nullptr) {
            File_Unlink(param->fileName);
        }
        return error;
    }
    *createdFile = param->fileName != nullptr;
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorUpdateParent(Descriptor* descriptor, const char* oldPath,
                                    const char* newPath) {
    const Owned<char> nativeHint(DDBGet(descriptor->ddb, "nativeParentHint"));
    Owned<char> name;
    if (nativeHint != nullptr && *nativeHint != '\0') {
        const DiskLibError error = FixParentName(oldPath, newPath, nativeHint.get(), &name);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (strcmp(name.get(), nativeHint.get()) != 0) {
            DDBSet(descriptor->ddb, "nativeParentHint", "%s", name.get());
            descriptor->changed = true;
        }
    }
    const char* hint = descriptor->parentFileNameHint;
    if (hint != nullptr && *hint != '\0') {
        const DiskLibError error = FixParentName(oldPath, newPath, hint, &name);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (strcmp(name.get(), hint) != 0) {
            free(descriptor->parentFileNameHint);
            descriptor->parentFileNameHint = name.release();
            descriptor->changed = true;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorMove(Descriptor* descriptor, const char* oldPath, const char* newPath) {
    const bool oldExists = File_Exists(oldPath);
    const bool newExists = File_Exists(newPath);
    if (oldExists && newExists && strcmp(descriptor->fileName, newPath) != 0) {
        return DISKLIB_FILEEXISTS;
    }
    if (oldExists && !newExists) {
        return MoveByCopy(descriptor, oldPath, newPath);
    }
    DiskLibError error = DescriptorUpdateParent(descriptor, oldPath, newPath);
    if (DiskLibOk(error)) {
        error = DescriptorWriteCompareDDB(descriptor, nullptr);
    }
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to generate new descriptor: %s",
                       DiskLib_Err2String(error));
        return error;
    }
    if (const int systemError = File_UnlinkIfExists(oldPath); systemError != 0) {
        DESCRIPTOR_LOG(logError, "Cannot remove old disk descriptor '%s'", oldPath);
        DescriptorUpdateParent(descriptor, newPath, oldPath);
        DescriptorWriteCompareDDB(descriptor, nullptr);
        return DiskLib_MakeErrorFromSystem(systemError > 0 ? systemError : EIO);
    }
    return DISKLIB_SUCCESS;
}
