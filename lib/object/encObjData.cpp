// Reading, writing and resizing encrypted objects.
#include <algorithm>
#include <cstring>
#include <mutex>
#include <vector>

#include "base/byteReader.h"
#include "object/encObjInt.h"

namespace {

constexpr uint64_t sectorSize = 512;

// Encrypts or decrypts whole blocks; `offset` is that of the inner object.
ObjLibError Crypt(const EncObj* object, bool encrypt, uint64_t offset, const void* input,
                  void* output, uint64_t length) {
    const auto* from = static_cast<const char*>(input);
    auto* to = static_cast<char*>(output);
    for (uint64_t done = 0; done < length; done += sectorSize) {
        // A sector that was never written stays zero.
        if (!encrypt && from[done] == 0 &&
            memcmp(from + done, from + done + 1, sectorSize - 1) == 0) {
            memset(to + done, 0, sectorSize);
            continue;
        }
        const CryptoError error = CryptoSector_Crypt(
            encrypt, object->cipher.get(), (offset + done) / sectorSize, from + done, to + done);
        if (error != CRYPTO_ERROR_SUCCESS) {
            ENCOBJ_LOG("Failed to encrypt/decrypt block: %s.", CryptoError_ToString(error));
            return OBJLIB_ENCOBJ;
        }
    }
    return OBJLIB_SUCCESS;
}

// Whole blocks of the data.
ObjLibError ReadBlocks(const EncObj* object, void* buffer, uint64_t length, uint64_t offset) {
    const uint64_t place = object->header.stored.dataStart + offset;
    const ObjLibError error = ObjLib_Pread(object->inner, buffer, length, place);
    if (EncObjFailed(error)) {
        ENCOBJ_LOG("Failed to read object data : %s (%lu)", ObjLib_Err2String(error), error);
        return error;
    }
    return Crypt(object, false, place, buffer, buffer, length);
}

ObjLibError WriteBlocks(const EncObj* object, void* data, uint64_t length, uint64_t offset) {
    const uint64_t place = object->header.stored.dataStart + offset;
    ObjLibError error = Crypt(object, true, place, data, data, length);
    if (EncObjFailed(error)) {
        return error;
    }
    error = ObjLib_Pwrite(object->inner, data, length, place);
    if (EncObjFailed(error)) {
        ENCOBJ_LOG("Failed to write object : %s (%lu)", ObjLib_Err2String(error), error);
    }
    return error;
}

// A block as it is; zeros where the object doesn't reach.
ObjLibError ReadOldBlock(const EncObj* object, char* block, uint64_t offset) {
    if (offset < object->header.stored.size) {
        return ReadBlocks(object, block, ENCOBJ_BLOCK, offset);
    }
    memset(block, 0, ENCOBJ_BLOCK);
    return OBJLIB_SUCCESS;
}

ObjLibError TruncateInner(const EncObj* object, uint64_t size) {
    const ObjLibError error =
        ObjLib_Truncate(object->inner, object->header.stored.dataStart + EncObjRoundUp(size), 0);
    if (EncObjFailed(error)) {
        Warning("OBJLIB-encObjBE : %s: Failed to truncate object: %s (%lu)\n", __func__,
                ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError SetInnerLength(const EncObj* object, uint64_t size, const ObjIoctlRequest* ioctl) {
    if (ioctl == nullptr) {
        return TruncateInner(object, size);
    }
    // The kernel's record goes on behind the length, so it has to be the caller's.
    auto* length = static_cast<uint64_t*>(ioctl->data);
    const uint64_t asked = *length;
    *length = object->header.stored.dataStart + EncObjRoundUp(size);
    ObjIoctlRequest inner = *ioctl;
    inner.completion = nullptr;
    const ObjLibError error = ObjLib_Ioctl(object->inner, &inner);
    *length = asked;
    return error;
}

ObjLibError RecordSize(EncObj* object, uint64_t size) {
    const uint64_t old = object->header.stored.size;
    object->header.stored.size = size;
    const ObjLibError error = EncObjWriteHeader(object);
    if (EncObjFailed(error)) {
        object->header.stored.size = old;
    }
    return error;
}

// What a failed cut may have left behind the data must not come back with the next growth.
ObjLibError CutLeftovers(const EncObj* object, uint64_t nextByte) {
    const uint64_t size = object->header.stored.size;
    return nextByte > EncObjRoundUp(size) ? TruncateInner(object, size) : OBJLIB_SUCCESS;
}

// Zeros behind a new end that lies within a block.
ObjLibError ClearTail(const EncObj* object, uint64_t size) {
    const uint64_t inBlock = size % ENCOBJ_BLOCK;
    if (inBlock == 0) {
        return OBJLIB_SUCCESS;
    }
    char block[ENCOBJ_BLOCK];
    const uint64_t offset = size - inBlock;
    const ObjLibError error = ReadBlocks(object, block, ENCOBJ_BLOCK, offset);
    if (EncObjFailed(error)) {
        return error;
    }
    memset(block + inBlock, 0, ENCOBJ_BLOCK - inBlock);
    return WriteBlocks(object, block, ENCOBJ_BLOCK, offset);
}

// With the lock held.
ObjLibError WriteData(const EncObj* object, const void* data, uint64_t length, uint64_t offset) {
    constexpr uint64_t pieceSize = 1 << 20;
    const auto* from = static_cast<const char*>(data);
    const uint64_t end = offset + length;
    std::vector<char> buffer(std::min(EncObjRoundUp(length + offset % ENCOBJ_BLOCK), pieceSize));
    while (offset < end) {
        const uint64_t start = offset / ENCOBJ_BLOCK * ENCOBJ_BLOCK;
        const uint64_t stop = std::min(start + buffer.size(), EncObjRoundUp(end));
        const uint64_t count = std::min(stop, end) - offset;
        ObjLibError error = OBJLIB_SUCCESS;
        if (offset != start) {
            error = ReadOldBlock(object, buffer.data(), start);
        }
        const uint64_t last = stop - ENCOBJ_BLOCK;
        if (!EncObjFailed(error) && end < stop && (last != start || offset == start)) {
            error = ReadOldBlock(object, buffer.data() + (last - start), last);
        }
        if (!EncObjFailed(error)) {
            memcpy(buffer.data() + (offset - start), from, count);
            error = WriteBlocks(object, buffer.data(), stop - start, start);
        }
        if (EncObjFailed(error)) {
            return error;
        }
        from += count;
        offset += count;
    }
    return OBJLIB_SUCCESS;
}

}  // namespace

ObjLibError EncObjRead(EncObj* object, void* buffer, uint64_t length, uint64_t offset) {
    const std::shared_lock lock(object->lock);
    if (!LiesWithin(offset, length, object->header.stored.size)) {
        ENCOBJ_LOG("Failed to read : %s (%lu)", ObjLib_Err2String(OBJLIB_READ_EOF),
                   OBJLIB_READ_EOF);
        return OBJLIB_READ_EOF;
    }
    auto* to = static_cast<char*>(buffer);
    const uint64_t end = offset + length;
    while (offset < end) {
        const uint64_t inBlock = offset % ENCOBJ_BLOCK;
        uint64_t count = (end - offset) / ENCOBJ_BLOCK * ENCOBJ_BLOCK;
        if (inBlock == 0 && count > 0) {
            const ObjLibError error = ReadBlocks(object, to, count, offset);
            if (EncObjFailed(error)) {
                return error;
            }
        } else {
            char block[ENCOBJ_BLOCK];
            const ObjLibError error = ReadBlocks(object, block, ENCOBJ_BLOCK, offset - inBlock);
            if (EncObjFailed(error)) {
                return error;
            }
            count = std::min(ENCOBJ_BLOCK - inBlock, end - offset);
            memcpy(to, block + inBlock, count);
        }
        to += count;
        offset += count;
    }
    return OBJLIB_SUCCESS;
}

ObjLibError EncObjWrite(EncObj* object, const void* data, uint64_t length, uint64_t offset) {
    if (offset > INT64_MAX - length) {
        return OBJLIB_INVALID;
    }
    const uint64_t end = offset + length;
    if (offset % ENCOBJ_BLOCK == 0 && length % ENCOBJ_BLOCK == 0) {
        const std::shared_lock lock(object->lock);
        if (end <= object->header.stored.size) {
            return WriteData(object, data, length, offset);
        }
    }
    const std::lock_guard lock(object->lock);
    ObjLibError error = CutLeftovers(object, offset);
    if (!EncObjFailed(error)) {
        error = WriteData(object, data, length, offset);
    }
    return EncObjFailed(error) || end <= object->header.stored.size ? error
                                                                    : RecordSize(object, end);
}

ObjLibError EncObjSetSize(EncObj* object, uint64_t size, const ObjIoctlRequest* ioctl) {
    const std::lock_guard lock(object->lock);
    if (size > INT64_MAX - object->header.stored.dataStart - ENCOBJ_BLOCK) {
        return OBJLIB_INVALID;
    }
    if (size >= object->header.stored.size) {
        ObjLibError error = CutLeftovers(object, size);
        if (!EncObjFailed(error)) {
            error = SetInnerLength(object, size, ioctl);
        }
        return EncObjFailed(error) ? error : RecordSize(object, size);
    }
    ObjLibError error = ClearTail(object, size);
    if (!EncObjFailed(error)) {
        error = RecordSize(object, size);
    }
    if (!EncObjFailed(error)) {
        SetInnerLength(object, size, ioctl);  // what stays is cut before the object grows again
    }
    return error;
}
