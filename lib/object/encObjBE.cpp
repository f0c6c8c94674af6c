// The back end of encrypted objects. The inner object is reached through the object layer again,
// without the ring, so that its own back end serves it.
#include <algorithm>
#include <cstring>
#include <new>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/fileIO.h"
#include "io/filePath.h"
#include "object/encObjInt.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "platform/cryptoCipher.h"
#include "platform/cryptoKeyedHash.h"
#include "platform/cryptoRandom.h"
#include "platform/kernel.h"

namespace {

constexpr char fileMagic[] = "ENCOBJBE";
constexpr uint32_t fileVersion = 1;
constexpr uint64_t largestPart = 10 << 20;  // of the header, and of the key safe in it
constexpr uint32_t unknownKind = 0;
constexpr const char* kinds[] = {"unknown", "generic", "vmem", "vmss", "vmsn", "nvram", "vmfd"};
constexpr char prefix[] = "encobj://";

constexpr uint32_t readAccess = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_SYNC;
constexpr uint32_t writeAccess = readAccess | FILEIO_OPEN_ACCESS_WRITE;

struct EncObjBEHandle : ObjLibObject {
    EncObj* object;
};

EncObj* Of(ObjLibObject* object) {
    return static_cast<EncObjBEHandle*>(object)->object;
}

const char* PathOf(const char* objectID) {
    const size_t length = strlen(prefix);
    return strncmp(objectID, prefix, length) == 0 ? objectID + length : objectID;
}

ObjLibError Failed(const char* what, ObjLibError error) {
    Log("OBJLIB-encObjBE : Failed to %s: %s (%lu).\n", what, ObjLib_Err2String(error), error);
    return error;
}

// --- The header

bool HasMac(const EncObjStoredHeader& header) {
    return header.kind != unknownKind && header.hashedLength != 0;
}

// The header without its MAC, and the key safe as far as the MAC covers it.
ObjLibError ComputeMac(const EncObjHeader& header, const CryptoKey* key, uint8_t mac[32]) {
    const uint64_t length = header.stored.hashedLength;
    if (length > ENCOBJ_BLOCK || length > sizeof header.stored + header.keySafe.size()) {
        ENCOBJ_LOG(
            "The input size to keyed hash is %lu. This is beyond header size and looks "
            "incorrect.",
            length);
        return OBJLIB_INVALID;
    }
    EncObjStoredHeader stored = header.stored;
    memset(stored.mac, 0, sizeof stored.mac);
    std::string image(reinterpret_cast<const char*>(&stored), sizeof stored);
    image += header.keySafe;
    const CryptoKeyedHash* hash = nullptr;
    const uint8_t* data = nullptr;
    size_t dataLength = 0;
    CryptoError error = CryptoKeyedHash_FromString("HMAC-SHA-256", &hash);
    if (error == CRYPTO_ERROR_SUCCESS) {
        CryptoKey_GetKeyData(key, &data, &dataLength);
        error = CryptoKeyedHash_Compute(hash, data, dataLength, image.data(), length, mac, 32);
    }
    if (error != CRYPTO_ERROR_SUCCESS) {
        ENCOBJ_LOG("Failed to compute crypto keyed hash: %s.", CryptoError_ToString(error));
        return OBJLIB_ENCOBJ;
    }
    return OBJLIB_SUCCESS;
}

ObjLibError Verify(const EncObjHeader& header, const CryptoKey* key) {
    if (!HasMac(header.stored)) {
        return OBJLIB_SUCCESS;
    }
    uint8_t mac[32];
    const ObjLibError error = ComputeMac(header, key, mac);
    if (!EncObjFailed(error) && memcmp(mac, header.stored.mac, sizeof mac) != 0) {
        Warning("OBJLIB-encObjBE :%s: Failed to verify header integrity.\n", __func__);
        return OBJLIB_ENCOBJ;
    }
    return error;
}

ObjLibError CheckHeader(const EncObjStoredHeader& stored) {
    const auto refuse = [](const char* what, uint64_t value) {
        ENCOBJ_LOG("Wrong %s in the header: (%lu). This does not look like an encrypted file.",
                   what, value);
        return OBJLIB_ENCOBJ;
    };
    if (memcmp(stored.magic, fileMagic, sizeof stored.magic) != 0) {
        return refuse("magic", 0);
    }
    if (stored.version != fileVersion) {
        return refuse("version", stored.version);
    }
    if (stored.keySafeSize == 0 || stored.keySafeSize > largestPart) {
        return refuse("key safe size", stored.keySafeSize);
    }
    if (stored.dataStart < 2 * ENCOBJ_BLOCK || stored.dataStart > largestPart ||
        stored.dataStart % ENCOBJ_BLOCK != 0 ||
        stored.dataStart < ENCOBJ_BLOCK + stored.keySafeSize) {
        return refuse("data start", stored.dataStart);
    }
    return stored.size <= INT64_MAX - stored.dataStart - ENCOBJ_BLOCK ? OBJLIB_SUCCESS
                                                                      : refuse("size", stored.size);
}

// With a ring the key is unlocked, and the header verified with it.
ObjLibError EncObjReadHeader(ObjHandle inner, const KeySafeUserRing* ring, OwnedCryptoKey* key,
                             EncObjHeader* header) {
    EncObjStoredHeader& stored = header->stored;
    ObjLibError error = ObjLib_Pread(inner, &stored, sizeof stored, 0);
    if (EncObjFailed(error)) {
        return Failed("read the header", error);
    }
    error = CheckHeader(stored);
    if (EncObjFailed(error)) {
        return error;
    }
    header->keySafe.resize(stored.keySafeSize);
    error = ObjLib_Pread(inner, header->keySafe.data(), stored.keySafeSize, ENCOBJ_BLOCK);
    if (EncObjFailed(error)) {
        return Failed("read the key safe", error);
    }
    if (ring == nullptr) {
        return OBJLIB_SUCCESS;
    }
    CryptoKey* found = nullptr;
    const KeySafeError unsealed =
        KeySafe_Unseal(nullptr, header->keySafe.data(), stored.keySafeSize, ring, nullptr, &found);
    key->reset(found);
    if (unsealed != KEYSAFE_ERROR_SUCCESS) {
        ENCOBJ_LOG("Failed to unseal keySafe: %s (%d).", KeySafeError_ToString(unsealed), unsealed);
        return OBJLIB_ENCOBJ;
    }
    return Verify(*header, found);
}

ObjLibError StoreHeader(ObjHandle inner, const EncObjHeader& header, bool withKeySafe) {
    std::string text(withKeySafe ? header.stored.dataStart : ENCOBJ_BLOCK, '\0');
    memcpy(text.data(), &header.stored, sizeof header.stored);
    if (withKeySafe) {
        memcpy(text.data() + ENCOBJ_BLOCK, header.keySafe.data(), header.keySafe.size());
    }
    const ObjLibError error = ObjLib_Pwrite(inner, text.data(), text.size(), 0);
    return EncObjFailed(error) ? Failed("write the header", error) : error;
}

ObjLibError Sign(EncObjHeader* header, const CryptoKey* key) {
    return HasMac(header->stored) ? ComputeMac(*header, key, header->stored.mac) : OBJLIB_SUCCESS;
}

// --- Creating

uint32_t KindOf(const char* path) {
    const char* dot = strrchr(path, '.');
    const char* extension = dot != nullptr ? dot + 1 : path;
    const auto* end = kinds + std::size(kinds);
    const auto* found =
        std::find_if(kinds, end, [&](const char* kind) { return strcmp(kind, extension) == 0; });
    return found != end ? static_cast<uint32_t>(found - kinds) : 1;
}

// The object's key under a safe for the ring, in a header for an object of the given size.
ObjLibError MakeHeader(KeySafeUserRing* ring, const char* path, uint64_t size, OwnedCryptoKey* key,
                       EncObjHeader* header) {
    if (ring == nullptr || KeySafeUserRing_IsEmpty(ring)) {
        ENCOBJ_LOG("There is no key for '%s'.", path);
        return OBJLIB_ENCOBJ;
    }
    CryptoKey* made = nullptr;
    char* text = nullptr;
    size_t length = 0;
    const KeySafeError error = KeySafe_Seal(ring, &made, nullptr, &text, &length);
    const Owned<char> keySafe(text);
    key->reset(made);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        ENCOBJ_LOG("Failed to seal keySafe: %s (%d).", KeySafeError_ToString(error), error);
        return OBJLIB_ENCOBJ;
    }
    header->keySafe.assign(text, length);
    memcpy(header->stored.magic, fileMagic, sizeof header->stored.magic);
    header->stored.version = fileVersion;
    header->stored.dataStart = ENCOBJ_BLOCK + EncObjRoundUp(length);
    header->stored.size = size;
    header->stored.keySafeSize = length;
    header->stored.kind = KindOf(path);
    header->stored.hashedLength = sizeof header->stored;
    return Sign(header, made);
}

// Fills a new or emptied inner object.
ObjLibError Prepare(const ObjCreateParams* params, const char* basePath,
                    const EncObjHeader& header) {
    const ObjOpenParams open = {
        .objectID = params->objectID,
        .openFlags = writeAccess,
        .basePath = basePath,
        .objClass = params->extParams->objClass,
    };
    ObjHandle inner = 0;
    ObjLibError error = ObjLib_Open(&open, &inner);
    if (EncObjFailed(error)) {
        return Failed("open the new object", error);
    }
    error = ObjLib_Truncate(inner, header.stored.dataStart, 0);
    if (!EncObjFailed(error)) {
        error = StoreHeader(inner, header, true);
    }
    if (!EncObjFailed(error)) {
        error =
            ObjLib_Truncate(inner, header.stored.dataStart + EncObjRoundUp(header.stored.size), 0);
    }
    const ObjLibError closeError = ObjLib_Close(&inner);
    return EncObjFailed(error) ? error : closeError;
}

// Makes the inner object, whose request this may change, and fills it.
ObjLibError CreateInner(ObjCreateParams* params, ObjExtParams* ext) {
    const bool exists = params->objectID != nullptr && ObjLib_Exists(params->objectID);
    if (exists && params->openAction == FILEIO_OPEN_CREATE) {
        return OBJLIB_SUCCESS;
    }
    if (ext->objType == OBJ_TYPE_ENCOBJ) {
        const ObjLibError error = ObjLib_GetObjType(params->objectID, &ext->objType);
        if (EncObjFailed(error)) {
            return Failed("get the object's type", error);
        }
    }
    const bool named = ObjLib_IsCapabilitySupported(ext->objType, "namespaceFileNeeded");
    const char* name = named || ext->path == nullptr ? params->objectID : ext->path;
    if (name == nullptr) {
        return OBJLIB_INVALID;
    }
    OwnedCryptoKey key;
    EncObjHeader header = {};
    ObjLibError error = MakeHeader(ext->keyRing, name, params->size, &key, &header);
    if (EncObjFailed(error)) {
        return error;
    }
    char* text = nullptr;
    File_GetPathName(name, &text, nullptr);
    const Owned<char> directory(text);
    ext->keyRing = nullptr;
    params->size = header.stored.dataStart + EncObjRoundUp(params->size);
    const bool reuse = exists && params->openAction == FILEIO_OPEN_REPLACE;
    if (!reuse) {
        error = ObjLib_Create(params);
        if (EncObjFailed(error)) {
            return Failed("create the requested object", error);
        }
    }
    error = Prepare(params, directory.get(), header);
    if (EncObjFailed(error) && !reuse) {
        ObjLib_Unlink(params->objectID, 0, directory.get());
    }
    return error;
}

ObjLibError EncObjBECreate(ObjCreateParams* params) {
    if (params->extParams->backEndText != nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    ObjExtParams ext = *params->extParams;
    ObjCreateParams inner = *params;
    inner.extParams = &ext;
    const char* path = params->objectID != nullptr ? PathOf(params->objectID) : nullptr;
    inner.objectID = path != nullptr ? UtilSafeStrdup0(path) : nullptr;
    const ObjLibError error = CreateInner(&inner, &ext);
    Owned<char> objectID(inner.objectID);
    if (objectID != nullptr && (path == nullptr || strcmp(path, objectID.get()) != 0)) {
        free(params->objectID);  // the inner back end found another one
        params->objectID = objectID.release();
    }
    return error;
}

// --- Opening

ObjLibError EncObjBEOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** result) {
    const bool withIO = (params->openFlags & OBJ_OPEN_NO_IO) == 0;
    if (withIO && params->keyRing == nullptr) {
        ENCOBJ_LOG("There is no key for '%s'.", params->objectID);
        return OBJLIB_ENCOBJ;
    }
    ObjOpenParams inner = *params;
    inner.objectID = PathOf(params->objectID);
    inner.keyRing = nullptr;
    inner.openAction = FILEIO_OPEN;  // header and key must stay
    if (withIO) {                    // the header isn't read in whole blocks
        inner.openFlags |= FILEIO_OPEN_ACCESS_READ;
        inner.openFlags &= ~FILEIO_OPEN_ACCESS_UNBUFFERED;
    }
    auto object = std::make_unique<EncObj>();
    object->openFlags = params->openFlags;
    ObjLibError error = ObjLib_Open(&inner, &object->inner);
    if (EncObjFailed(error)) {
        return Failed("open the object", error);
    }
    if (withIO) {
        error = EncObjReadHeader(object->inner, params->keyRing, &object->key, &object->header);
    }
    if (withIO && !EncObjFailed(error)) {
        const std::string iv(CryptoCipher_GetIVSize(CryptoKey_GetCipher(object->key.get())), '\0');
        object->cipher.reset(CryptoSector_CipherCtxCreate(
            object->key.get(), reinterpret_cast<const uint8_t*>(iv.data()), iv.size()));
        error = object->cipher != nullptr ? OBJLIB_SUCCESS : OBJLIB_ENCOBJ;
        const bool empty =
            params->openAction == FILEIO_OPEN_TRUNCATE || params->openAction == FILEIO_OPEN_REPLACE;
        if (!EncObjFailed(error) && empty) {
            error = EncObjSetSize(object.get(), 0);
        }
    }
    if (EncObjFailed(error)) {
        ObjLib_Close(&object->inner);
        return error;
    }
    constexpr size_t size = (sizeof(EncObjBEHandle) + 15) & ~size_t{15};
    auto* handle = static_cast<EncObjBEHandle*>(UtilSafeCalloc0(1, size + recordSize));
    handle->backEnd = &encObjBE;
    handle->record = reinterpret_cast<ObjLibHandleRecord*>(reinterpret_cast<char*>(handle) + size);
    handle->record->object = handle;
    handle->object = object.release();
    *result = handle;
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEClose(ObjLibObject* object) {
    const std::unique_ptr<EncObj> own(Of(object));
    free(object);
    const ObjLibError error = ObjLib_Close(&own->inner);
    return EncObjFailed(error) ? Failed("close the object", error) : error;
}

uint32_t EncObjBEGetOpenFlags(ObjLibObject* object) {
    return Of(object)->openFlags;
}

// --- Requests

ObjLibError EncObjBEQueue(ObjLibObject* handle, const ObjIORequest* request) {
    EncObj* object = Of(handle);
    if (object->cipher == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const struct iovec* entry = request->entries;
    if (request->completion != nullptr || request->count != 1 ||
        entry->iov_len != request->length) {
        ENCOBJ_LOG("EncObj backend does not support asynchronous operations");
        return OBJLIB_INVALID;
    }
    return request->write != 0
               ? EncObjWrite(object, entry->iov_base, request->length, request->offset)
               : EncObjRead(object, entry->iov_base, request->length, request->offset);
}

ObjLibError EncObjBEIoctl(ObjLibObject* handle, const ObjIoctlRequest* request) {
    EncObj* object = Of(handle);
    if (request->command != IOCTLCMD_GARN_SET_FILE_LENGTH || object->cipher == nullptr) {
        return ObjLib_Ioctl(object->inner, request);
    }
    const ObjLibError error =
        EncObjSetSize(object, *static_cast<const uint64_t*>(request->data), request);
    if (EncObjFailed(error)) {
        Failed("set the length", error);
    }
    return ObjLibAnswer(error, request->token, request->completion, request->clientData);
}

uint64_t EncObjBEWait(ObjLibObject* object, uint32_t argument1, uint64_t argument2) {
    return ObjLib_Wait(Of(object)->inner, argument1, argument2);
}

ObjLibError EncObjBETruncate(ObjLibObject* object, uint64_t size, uint64_t) {
    return Of(object)->cipher != nullptr ? EncObjSetSize(Of(object), size) : OBJLIB_UNSUPPORTED;
}

ObjLibError EncObjBEGetAllocSize(ObjLibObject* handle, uint32_t flags, ObjAllocSizeInfo* info) {
    constexpr uint32_t onlyLogical = 0x1;
    EncObj* object = Of(handle);
    if (object->cipher == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    if ((flags & onlyLogical) == 0) {
        const ObjLibError error = ObjLib_GetAllocSize(object->inner, flags, info);
        if (EncObjFailed(error)) {
            return Failed("get the object's size", error);
        }
    }
    const std::shared_lock lock(object->lock);
    info->logicalSize = object->header.stored.size;
    return OBJLIB_SUCCESS;
}

// --- What the inner object answers

ObjLibError EncObjBEIsHandleAsync(ObjLibObject* object, bool* async) {
    return ObjLib_IsHandleAsync(Of(object)->inner, async);
}

ObjLibError EncObjBESync(ObjLibObject* object) {
    return ObjLib_Sync(Of(object)->inner);
}

ObjLibError EncObjBEForceSyncMode(ObjLibObject* object, bool on) {
    return ObjLib_ForceSyncMode(Of(object)->inner, on);
}

ObjLibError EncObjBESetOpenFlags(ObjLibObject* object, uint32_t flags, bool set) {
    return ObjLib_SetOpenFlags(Of(object)->inner, flags, set);
}

ObjLibError EncObjBEGetBlockSizes(ObjLibObject* object, uint32_t sizes[3]) {
    return ObjLib_GetBlockSizes(Of(object)->inner, sizes);
}

ObjLibError EncObjBEGetAllocatedBitmap(ObjLibObject* object, uint64_t offset, uint64_t length,
                                       uint64_t blockSize, void* bitmap, uint64_t argument) {
    const uint64_t place = Of(object)->header.stored.dataStart + offset;
    return ObjLib_GetAllocatedBitmap(Of(object)->inner, place, length, blockSize, bitmap, argument);
}

// The object layer compares the destination's type with that of the object that it gets.
template <typename Call>
ObjLibError WithInnerType(ObjLibObject* object, ObjExtParams* destination, Call call) {
    const ObjType type = destination->objType;
    ObjLibError error = ObjLib_GetObjTypeFromHandle(Of(object)->inner, &destination->objType);
    if (!EncObjFailed(error)) {
        error = call(Of(object)->inner);
    }
    destination->objType = type;
    return error;
}

ObjLibError EncObjBEPrepareSnapshot(ObjLibObject* object, ObjSnapshotParams* params,
                                    ObjExtParams* destination) {
    return WithInnerType(object, destination,
                         [&](ObjHandle inner) { return ObjLib_PrepareSnapshot(inner, params); });
}

ObjLibError EncObjBESnapshot(ObjLibObject* object, ObjSnapshotParams* params,
                             ObjExtParams* destination) {
    return WithInnerType(object, destination,
                         [&](ObjHandle inner) { return ObjLib_Snapshot(inner, params); });
}

ObjLibError EncObjBEClone(ObjLibObject* object, ObjCloneParams* params, ObjExtParams* destination) {
    return WithInnerType(object, destination,
                         [&](ObjHandle inner) { return ObjLib_Clone(inner, params); });
}

ObjLibError EncObjBERevertSnapshot(ObjLibObject* object, ObjLibObject* snapshot,
                                   uint64_t argument) {
    return ObjLib_RevertSnapshot(Of(object)->inner, Of(snapshot)->inner, argument);
}

ObjLibError EncObjBESetWrappedHandle(ObjLibObject* object, ObjHandle wrapped) {
    const std::lock_guard lock(Of(object)->lock);
    Of(object)->inner = wrapped;
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetWrappedHandle(ObjLibObject* object, ObjHandle* wrapped) {
    *wrapped = Of(object)->inner;
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetDataOffset(ObjLibObject* object, uint64_t* offset) {
    *offset = Of(object)->header.stored.dataStart;
    return OBJLIB_SUCCESS;
}

// The key's bytes, their number and the cipher's name, which stay the object's.
ObjLibError EncObjBEGetCryptoKey(ObjLibObject* handle, void* data, void* length, void* cipherName) {
    const CryptoKey* key = Of(handle)->key.get();
    if (key == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    CryptoKey_GetKeyData(key, static_cast<const uint8_t**>(data), static_cast<size_t*>(length));
    *static_cast<const char**>(cipherName) = CryptoCipher_ToString(CryptoKey_GetCipher(key));
    return OBJLIB_SUCCESS;
}

// --- Objects by their ids

// Overwrites the key first, so that blocks which outlive the object stay unreadable.
ObjLibError Shred(const char* objectID, const char* basePath) {
    const ObjOpenParams open = {
        .objectID = objectID,
        .openFlags = writeAccess,
        .basePath = basePath,
        .objClass = OBJ_CLASS_GENERIC,
    };
    ObjHandle inner = 0;
    ObjLibError error = ObjLib_Open(&open, &inner);
    if (EncObjFailed(error)) {
        return Failed("open the object before unlinking", error);
    }
    EncObjHeader header = {};
    error = EncObjReadHeader(inner, nullptr, nullptr, &header);
    if (!EncObjFailed(error) &&
        CryptoRandom_GetBytes(header.keySafe.data(), header.keySafe.size()) !=
            CRYPTO_ERROR_SUCCESS) {
        error = Failed("shred the key safe", OBJLIB_ENCOBJ);
    }
    if (!EncObjFailed(error)) {
        error = StoreHeader(inner, header, true);
    }
    const ObjLibError closeError = ObjLib_Close(&inner);
    return EncObjFailed(error) ? error : closeError;
}

ObjLibError EncObjBEUnlink(const char* objectID, uint32_t flags, const char* basePath) {
    const char* path = PathOf(objectID);
    ObjLibError error = Shred(path, basePath);
    if (!EncObjFailed(error)) {
        error = ObjLib_Unlink(path, flags, basePath);
    }
    return EncObjFailed(error) ? Failed("unlink the object", error) : error;
}

ObjLibError EncObjBECreateExtParams(const char* path, DDB* extraKeys, ObjExtParams* params) {
    ObjType type = OBJ_TYPE_NONE;
    const ObjLibError error = ObjLib_PathToType(PathOf(path), &type);
    if (EncObjFailed(error)) {
        return Failed("get the type of the path", error);
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    if (interface == nullptr) {
        return OBJLIB_INVALID_BACKEND;
    }
    return interface->CreateExtParams != nullptr
               ? interface->CreateExtParams(PathOf(path), extraKeys, params)
               : OBJLIB_SUCCESS;
}

ObjLibError EncObjBEGetExtParams(const char* objectID, uint64_t basePath, ObjExtParams* params) {
    const char* path = PathOf(objectID);
    const ObjOpenParams open = {
        .objectID = path,
        .openFlags = readAccess,
        .basePath = reinterpret_cast<const char*>(basePath),
        .objClass = params->objClass,
    };
    ObjHandle inner = 0;
    ObjLibError error = ObjLib_Open(&open, &inner);
    if (EncObjFailed(error)) {
        return Failed("open before GetExtParams", error);
    }
    OwnedCryptoKey key;
    EncObjHeader header = {};
    error = EncObjReadHeader(inner, params->keyRing, &key, &header);
    ObjType type = OBJ_TYPE_NONE;
    if (!EncObjFailed(error)) {
        error = ObjLib_GetObjTypeFromHandle(inner, &type);
    }
    ObjLib_Close(&inner);
    if (EncObjFailed(error)) {
        return error;
    }
    if (header.stored.kind >= std::size(kinds)) {
        ENCOBJ_LOG("Invalid encobj type.");
        return OBJLIB_INVALID;
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    if (interface->GetExtParams != nullptr) {
        error = interface->GetExtParams(path, basePath, params);
    }
    if (params->keys != nullptr) {
        DDBSet(params->keys, "encobj.objType", "%s",
               kinds[HasMac(header.stored) ? header.stored.kind : unknownKind]);
    }
    return error;
}

ObjLibError EncObjBESetExtParams(const char* objectID, uint32_t mask, ObjExtParams* values,
                                 void* argument, ObjPolicyCompletion* completion,
                                 MsgList** messages) {
    return ObjLib_SetExtParams(PathOf(objectID), mask, values, argument, completion, messages);
}

ObjLibError EncObjBEGenerateURI(const char*, const char* name, char** uri) {
    if (name == nullptr || uri == nullptr) {
        return OBJLIB_INVALID;
    }
    *uri = Str_SafeAsprintf(nullptr, "%s%s", prefix, name);
    return OBJLIB_SUCCESS;
}

}  // namespace

ObjLibError EncObjWriteHeader(EncObj* object) {
    const ObjLibError error = Sign(&object->header, object->key.get());
    return EncObjFailed(error) ? error : StoreHeader(object->inner, object->header, false);
}

const ObjLibBEInterface encObjBEInterface = {
    .Create = EncObjBECreate,
    .Open = EncObjBEOpen,
    .Close = EncObjBEClose,
    .GetOpenFlags = EncObjBEGetOpenFlags,
    .Unlink = EncObjBEUnlink,
    .Queue = EncObjBEQueue,
    .Ioctl = EncObjBEIoctl,
    .Wait = EncObjBEWait,
    .Truncate = EncObjBETruncate,
    .GetAllocSize = EncObjBEGetAllocSize,
    .IsHandleAsync = EncObjBEIsHandleAsync,
    .Sync = EncObjBESync,
    .ForceSyncMode = EncObjBEForceSyncMode,
    .CreateExtParams = EncObjBECreateExtParams,
    .GetExtParams = EncObjBEGetExtParams,
    .SetExtParams = EncObjBESetExtParams,
    .PrepareSnapshot = EncObjBEPrepareSnapshot,
    .Snapshot = EncObjBESnapshot,
    .RevertSnapshot = EncObjBERevertSnapshot,
    .GetAllocatedBitmap = EncObjBEGetAllocatedBitmap,
    .Clone = EncObjBEClone,
    .GetBlockSizes = EncObjBEGetBlockSizes,
    .SetOpenFlags = EncObjBESetOpenFlags,
    .GenerateURI = EncObjBEGenerateURI,
    .SetWrappedHandle = EncObjBESetWrappedHandle,
    .GetWrappedHandle = EncObjBEGetWrappedHandle,
    .GetCryptoKey = EncObjBEGetCryptoKey,
    .GetDataOffset = EncObjBEGetDataOffset,
};
