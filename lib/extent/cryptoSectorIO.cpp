#include "extent/cryptoSectorIOInt.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "base/owned.h"
#include "base/verify.h"

namespace {

constexpr size_t bufferAlignment = 4096;  // for files opened unbuffered

// Hands out a caller's data in sectors, from a byte offset up to the request's length, which the
// entries may exceed.
class Sectors {
public:
    Sectors(const struct iovec* first, uint64_t length, uint64_t start = 0)
        : entry(first), offset(start), left(length - start) {}

    // The next sector where it lies in one piece, else NULL: then Copy moves it through a buffer.
    uint8_t* Whole() {
        if (left < cryptoSectorSize) {
            return nullptr;
        }
        SkipUsedEntries();
        return entry->iov_len - offset < cryptoSectorSize ? nullptr : Take(cryptoSectorSize);
    }

    // Copies what is left of the next sector between the caller's data and the buffer.
    void Copy(uint8_t* buffer, bool toBuffer) {
        for (size_t rest = std::min<uint64_t>(cryptoSectorSize, left); rest > 0;) {
            SkipUsedEntries();
            const size_t count = std::min(rest, entry->iov_len - offset);
            uint8_t* data = Take(count);
            memcpy(toBuffer ? buffer : data, toBuffer ? data : buffer, count);
            buffer += count;
            rest -= count;
        }
    }

private:
    void SkipUsedEntries() {
        while (offset >= entry->iov_len) {
            offset -= entry->iov_len;
            entry++;
        }
    }
    uint8_t* Take(size_t count) {
        uint8_t* data = static_cast<uint8_t*>(entry->iov_base) + offset;
        offset += count;
        left -= count;
        return data;
    }

    const struct iovec* entry;
    uint64_t offset;  // in the entry, or behind it
    uint64_t left;
};

void CryptSectors(bool encrypt, const CryptoSectorCipherCtx* cipher, uint64_t first, uint64_t count,
                  const void* input, void* output) {
    VERIFY(CryptoSector_CryptMany(encrypt, cipher, first, count, input, output) ==
           CRYPTO_ERROR_SUCCESS);
}

Owned<uint8_t> AlignedBuffer(size_t size) {
    void* buffer = nullptr;
    VERIFY(posix_memalign(&buffer, bufferAlignment, size) == 0);
    return Owned<uint8_t>(static_cast<uint8_t*>(buffer));
}

// Where the data is: behind a handle, or at once in a plain file.
struct Target {
    ObjHandle handle;
    ObjLibObject* file = nullptr;

    ObjLibError Queue(const ObjIORequest& io) const {
        return file != nullptr ? ObjLibPlainTransfer(file, &io) : ObjLib_Queue(handle, &io);
    }
};

// A request and the encrypted form of its data, which fills whole sectors.
struct Request {
    CryptoSectorCipherCtx* cipher;
    Target target;
    const struct iovec* entries;
    uint64_t offset;
    uint64_t length;
    uint64_t firstSector;
    uint64_t wholeSectors = length / cryptoSectorSize;
    bool hasTail = length % cryptoSectorSize != 0;  // a last sector of which only the start counts
    uint64_t bufferLength = (wholeSectors + hasTail) * cryptoSectorSize;
    Owned<uint8_t> buffer = AlignedBuffer(bufferLength);

    uint8_t* Sector(uint64_t index) const {
        return buffer.get() + index * cryptoSectorSize;
    }

    void Crypt(bool encrypt, uint64_t index, const void* input, void* output) const {
        CryptSectors(encrypt, cipher, firstSector + index, 1, input, output);
    }

    void EncryptWholeSectors() const {
        Sectors sectors(entries, length);
        for (uint64_t i = 0; i < wholeSectors; i++) {
            const uint8_t* source = sectors.Whole();
            if (source == nullptr) {
                sectors.Copy(Sector(i), true);
                source = Sector(i);
            }
            Crypt(true, i, source, Sector(i));
        }
    }

    // The last sector was read: its start is replaced, its rest kept.
    void EncryptTail() const {
        uint8_t* tail = Sector(wholeSectors);
        Crypt(false, wholeSectors, tail, tail);
        Sectors(entries, length, wholeSectors * cryptoSectorSize).Copy(tail, true);
        Crypt(true, wholeSectors, tail, tail);
    }

    // The number of bytes that the caller got: a sector that was read in part can't be decrypted.
    uint64_t Decrypt(uint64_t bytesRead) const {
        const uint64_t count = std::min(bytesRead, bufferLength) / cryptoSectorSize;
        Sectors sectors(entries, length);
        for (uint64_t i = 0; i < count; i++) {
            if (uint8_t* target = sectors.Whole()) {
                Crypt(false, i, Sector(i), target);
            } else {
                Crypt(false, i, Sector(i), Sector(i));
                sectors.Copy(Sector(i), false);
            }
        }
        return std::min(count * cryptoSectorSize, length);
    }

    // Moves sectors between the buffer and the object.
    ObjLibError Queue(bool write, uint64_t first, uint64_t bytes, ObjCompletionFn completion,
                      void* clientData) const {
        const struct iovec entry = {Sector(first), bytes};
        const ObjIORequest io = {&entry, 1, write,      offset + first * cryptoSectorSize,
                                 bytes,  0, completion, clientData};
        return target.Queue(io);
    }
    ObjLibError QueueAll(bool write, ObjCompletionFn completion, void* clientData) const {
        return Queue(write, 0, bufferLength, completion, clientData);
    }
    ObjLibError QueueTailRead(ObjCompletionFn completion, void* clientData) const {
        return Queue(false, wholeSectors, cryptoSectorSize, completion, clientData);
    }
};

// --- On the calling thread

// Into the caller's buffers, which are decrypted there.
ObjLibError ReadInPlace(CryptoSectorCipherCtx* cipher, const Target& target,
                        const struct iovec* entries, uint32_t count, uint64_t offset,
                        uint64_t length, uint64_t sector) {
    const ObjIORequest io = {
        .entries = entries, .count = count, .offset = offset, .length = length};
    const ObjLibError error = target.Queue(io);
    if (error == OBJLIB_SUCCESS) {
        CryptoSectorDecrypt(cipher, entries, count, sector);
    }
    return error;
}

// Through a buffer that stays in the processor's cache.
ObjLibError WriteInPieces(CryptoSectorCipherCtx* cipher, const Target& target,
                          const struct iovec* entries, uint32_t count, uint64_t offset,
                          uint64_t sector) {
    constexpr uint64_t pieceSize = 128 << 10;
    thread_local const Owned<uint8_t> buffer = AlignedBuffer(pieceSize);
    for (uint32_t i = 0; i < count; i++) {
        for (uint64_t done = 0; done < entries[i].iov_len;) {
            const uint64_t length = std::min(entries[i].iov_len - done, pieceSize);
            const uint64_t sectors = length / cryptoSectorSize;
            CryptSectors(true, cipher, sector, sectors,
                         static_cast<const char*>(entries[i].iov_base) + done, buffer.get());
            const struct iovec entry = {buffer.get(), length};
            const ObjIORequest io = {
                .entries = &entry, .count = 1, .write = 1, .offset = offset, .length = length};
            const ObjLibError error = target.Queue(io);
            if (error != OBJLIB_SUCCESS) {
                return error;
            }
            done += length;
            offset += length;
            sector += sectors;
        }
    }
    return OBJLIB_SUCCESS;
}

ObjLibError ReadNow(const Request& request) {
    const ObjLibError error = request.QueueAll(false, nullptr, nullptr);
    if (error == OBJLIB_SUCCESS) {
        request.Decrypt(request.bufferLength);
    }
    return error;
}

ObjLibError WriteNow(const Request& request) {
    request.EncryptWholeSectors();
    if (request.hasTail) {
        const ObjLibError error = request.QueueTailRead(nullptr, nullptr);
        if (error != OBJLIB_SUCCESS) {
            return error;
        }
        request.EncryptTail();
    }
    return request.QueueAll(true, nullptr, nullptr);
}

// --- In the background

// Freed when the caller's completion is called.
struct QueuedRequest {
    std::vector<struct iovec> entries;  // the caller's may go before the data comes
    Request request;
    ObjCompletionFn completion;
    void* clientData;
};

void Finish(QueuedRequest* queued, uint32_t token, uint64_t bytes, ObjLibError error) {
    const ObjCompletionFn completion = queued->completion;
    void* clientData = queued->clientData;
    bytes = std::min(bytes, queued->request.length);
    delete queued;
    completion(clientData, token, bytes, error);
}

void ReadDone(void* data, uint32_t token, uint64_t bytes, ObjLibError error) {
    auto* queued = static_cast<QueuedRequest*>(data);
    Finish(queued, token, error == OBJLIB_SUCCESS ? queued->request.Decrypt(bytes) : 0, error);
}

void WriteDone(void* data, uint32_t token, uint64_t bytes, ObjLibError error) {
    Finish(static_cast<QueuedRequest*>(data), token, bytes, error);
}

// For requests that were refused at once, or done without a word.
void FinishEarly(ObjLibError error, ObjCompletionFn done, QueuedRequest* queued, uint64_t bytes) {
    if (error != OBJLIB_QUEUED) {
        done(queued, 0, error == OBJLIB_SUCCESS ? bytes : 0, error);
    }
}

void QueueWrite(QueuedRequest* queued) {
    const uint64_t bytes = queued->request.bufferLength;
    FinishEarly(queued->request.QueueAll(true, WriteDone, queued), WriteDone, queued, bytes);
}

void TailRead(void* data, uint32_t token, uint64_t bytes, ObjLibError error) {
    auto* queued = static_cast<QueuedRequest*>(data);
    if (error == OBJLIB_SUCCESS && bytes < cryptoSectorSize) {
        error = OBJLIB_READ_EOF;
    }
    if (error != OBJLIB_SUCCESS) {
        Finish(queued, token, 0, error);
        return;
    }
    queued->request.EncryptTail();
    QueueWrite(queued);
}

void Start(QueuedRequest* queued, bool write) {
    const Request& request = queued->request;
    if (!write) {
        const uint64_t bytes = request.bufferLength;
        FinishEarly(request.QueueAll(false, ReadDone, queued), ReadDone, queued, bytes);
        return;
    }
    request.EncryptWholeSectors();
    if (request.hasTail) {
        FinishEarly(request.QueueTailRead(TailRead, queued), TailRead, queued, cryptoSectorSize);
    } else {
        QueueWrite(queued);
    }
}

// Everything here relies on that; a request may come without data.
bool HoldsLength(const struct iovec* entries, uint32_t count, uint64_t length) {
    for (uint32_t i = 0; i < count && length > 0; i++) {
        length -= std::min<uint64_t>(entries[i].iov_len, length);
    }
    return length == 0;
}

ObjLibError RunNow(CryptoSectorCipherCtx* cipher, const Target& target, const struct iovec* entries,
                   uint32_t count, bool write, uint64_t offset, uint64_t length,
                   uint64_t firstSector) {
    if (CryptoSectorAreWhole(entries, count, length)) {
        const ObjLibError error =
            write ? WriteInPieces(cipher, target, entries, count, offset, firstSector)
                  : ReadInPlace(cipher, target, entries, count, offset, length, firstSector);
        if (write || error == OBJLIB_SUCCESS) {
            return error;
        }  // the caller's buffers may not be what the file needs
    }
    const Request request = {cipher, target, entries, offset, length, firstSector};
    return write ? WriteNow(request) : ReadNow(request);
}

}  // namespace

bool CryptoSectorAreWhole(const struct iovec* entries, uint32_t count, uint64_t length) {
    uint64_t sum = 0;
    for (uint32_t i = 0; i < count; i++) {
        if (entries[i].iov_len % cryptoSectorSize != 0) {
            return false;
        }
        sum += entries[i].iov_len;
    }
    return sum == length;
}

void CryptoSectorDecrypt(const CryptoSectorCipherCtx* cipher, const struct iovec* entries,
                         uint32_t count, uint64_t firstSector) {
    for (uint32_t i = 0; i < count; i++) {
        const uint64_t sectors = entries[i].iov_len / cryptoSectorSize;
        CryptSectors(false, cipher, firstSector, sectors, entries[i].iov_base, entries[i].iov_base);
        firstSector += sectors;
    }
}

ObjLibError CryptoSectorTransfer(CryptoSectorCipherCtx* cipher, ObjLibObject* file,
                                 const struct iovec* entries, uint32_t count, bool write,
                                 uint64_t offset, uint64_t length, uint64_t firstSector) {
    if (cipher == nullptr) {
        const ObjIORequest io = {
            .entries = entries, .count = count, .write = write, .offset = offset, .length = length};
        return ObjLibPlainTransfer(file, &io);
    }
    return HoldsLength(entries, count, length)
               ? RunNow(cipher, {0, file}, entries, count, write, offset, length, firstSector)
               : OBJLIB_INVALID;
}

ObjLibError CryptoSectorCipherCtxRWv(CryptoSectorCipherCtx* cipher, ObjHandle handle,
                                     const struct iovec* entries, uint32_t count, bool write,
                                     uint64_t offset, uint64_t length, ObjCompletionFn completion,
                                     void* clientData, uint64_t firstSector) {
    if (cipher == nullptr) {
        const ObjIORequest io = {entries, count, write, offset, length, 0, completion, clientData};
        return ObjLib_Queue(handle, &io);
    }
    if (!HoldsLength(entries, count, length)) {
        return OBJLIB_INVALID;
    }
    if (completion == nullptr) {
        return RunNow(cipher, {handle}, entries, count, write, offset, length, firstSector);
    }
    std::vector<struct iovec> copy(entries, entries + count);
    const struct iovec* own = copy.data();
    Start(new QueuedRequest{std::move(copy),
                            {cipher, {handle}, own, offset, length, firstSector},
                            completion,
                            clientData},
          write);
    return OBJLIB_QUEUED;
}
