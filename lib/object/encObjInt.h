// Encrypted objects: a header, the key safe with the object's key, and the data in encrypted
// blocks, all of it inside another object.
#pragma once

#include <shared_mutex>
#include <string>

#include "object/objBackEnd.h"
#include "platform/cryptoKey.h"
#include "platform/cryptoSector.h"
#include "platform/log.h"

constexpr uint64_t ENCOBJ_BLOCK = 4096;

constexpr uint64_t EncObjRoundUp(uint64_t size) {
    return (size + ENCOBJ_BLOCK - 1) / ENCOBJ_BLOCK * ENCOBJ_BLOCK;
}

// At the start of the inner object; the key safe's text follows in the next block. All numbers are
// little-endian.
struct __attribute__((packed)) EncObjStoredHeader {
    char magic[8];
    uint32_t version;
    uint64_t dataStart;
    uint64_t size;  // of the data
    uint64_t keySafeSize;
    uint32_t kind;
    uint8_t mac[32];
    uint64_t hashedLength;  // of this header and the text together, which the MAC covers
};
static_assert(sizeof(EncObjStoredHeader) == 80);

struct EncObjHeader {
    EncObjStoredHeader stored;
    std::string keySafe;  // with its NUL
};

struct CryptoSectorDeleter {
    void operator()(CryptoSectorCipherCtx* context) const {
        CryptoSector_CipherCtxRelease(context);
    }
};
using OwnedSectorCipher = std::unique_ptr<CryptoSectorCipherCtx, CryptoSectorDeleter>;

// An open object. Reads share the lock; what changes its size or parts of blocks has it alone.
struct EncObj {
    ObjHandle inner = 0;
    uint32_t openFlags = 0;
    EncObjHeader header = {};
    OwnedCryptoKey key;  // NULL for an object opened without I/O, here and below
    OwnedSectorCipher cipher;
    std::shared_mutex lock;
};

#define ENCOBJ_LOG(format, ...) \
    Log("OBJLIB-encObjBE : %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

constexpr bool EncObjFailed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Brings the header on storage up to date, signed with the object's key.
ObjLibError EncObjWriteHeader(EncObj* object);

ObjLibError EncObjRead(EncObj* object, void* buffer, uint64_t length, uint64_t offset);
ObjLibError EncObjWrite(EncObj* object, const void* data, uint64_t length, uint64_t offset);
// With an ioctl that sets the length of a file, the inner object gets its length through that.
ObjLibError EncObjSetSize(EncObj* object, uint64_t size, const ObjIoctlRequest* ioctl = nullptr);
