#include "extent/cryptoSectorIOInt.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "base/verify.h"

namespace {

constexpr size_t bufferAlignment = 4096;

// Hands out the caller's data in sectors.
class Sectors {
public:
    explicit Sectors(const std::vector<struct iovec>* vector) : entries(vector) {}

    // The next sector where it lies in one piece, else NULL: then Copy() moves it through a buffer.
    uint8_t* Whole() {
        Skip();
        if (index == entries->size() || (*entries)[index].iov_len - offset < cryptoSectorSize) {
            return nullptr;
        }
        uint8_t* piece = static_cast<uint8_t*>((*entries)[index].iov_base) + offset;
        offset += cryptoSectorSize;
        return piece;
    }

    // Copies up to a sector between the caller's data and the buffer; the number of bytes.
    size_t Copy(uint8_t* buffer, bool toBuffer) {
        size_t done = 0;
        for (Skip(); done < cryptoSectorSize && index < entries->size(); Skip()) {
            uint8_t* data = static_cast<uint8_t*>((*entries)[index].iov_base) + offset;
            const size_t count =
                std::min(cryptoSectorSize - done, (*entries)[index].iov_len - offset);
            memcpy(toBuffer ? buffer + done : data, toBuffer ? data : buffer + done, count);
            done += count;
            offset += count;
        }
        return done;
    }

private:
    void Skip() {
        while (index < entries->size() && offset == (*entries)[index].iov_len) {
            index++;
            offset = 0;
        }
    }

    const std::vector<struct iovec>* entries;
    size_t index = 0;
    size_t offset = 0;
};

struct FreeBuffer {
    void operator()(void* buffer) const {
        free(buffer);
    }
};

// One request on its way, with the encrypted form of its data.
struct EncryptedRequest {
    CryptoSectorCipherCtx* cipher;
    ObjHandle handle;
    uint64_t firstSector;
    uint64_t offset;
    uint64_t length;
    uint64_t roundedLength;
    bool write;
    std::vector<struct iovec> entries;
    std::unique_ptr<uint8_t, FreeBuffer> buffer;
    ObjCompletionFn completion;
    void* clientData;
    std::atomic<bool>* finished;  // of a synchronous call
    ObjLibError* result;

    uint8_t* Sector(uint64_t index) const {
        return buffer.get() + index * cryptoSectorSize;
    }
    void Crypt(bool encrypt, uint64_t index, const void* input, void* output) const {
        const CryptoError error =
            CryptoSector_Crypt(encrypt, cipher, firstSector + index, input, output);
        VERIFY(error == CRYPTO_ERROR_SUCCESS);
    }
};

void Finish(EncryptedRequest* request, uint32_t token, uint64_t bytes, ObjLibError error) {
    const std::unique_ptr<EncryptedRequest> owned(request);
    bytes = std::min(bytes, request->length);
    if (request->completion != nullptr) {
        request->completion(request->clientData, token, bytes, error);
    } else {
        *request->result =
            error == OBJLIB_SUCCESS && bytes < request->length ? OBJLIB_READ_EOF : error;
        request->finished->store(true, std::memory_order_release);
    }
}

void TransferDone(void* data, uint32_t token, uint64_t bytes, ObjLibError error) {
    auto* request = static_cast<EncryptedRequest*>(data);
    if (!request->write && error == OBJLIB_SUCCESS) {
        Sectors sectors(&request->entries);
        const uint64_t count = std::min(bytes, request->roundedLength) / cryptoSectorSize;
        for (uint64_t i = 0; i < count; i++) {
            if (uint8_t* target = sectors.Whole()) {
                request->Crypt(false, i, request->Sector(i), target);
            } else {
                request->Crypt(false, i, request->Sector(i), request->Sector(i));
                sectors.Copy(request->Sector(i), false);
            }
        }
    }
    Finish(request, token, bytes, error);
}

void Queue(EncryptedRequest* request, uint8_t* buffer, uint64_t offset, uint64_t length, bool write,
           ObjCompletionFn completion) {
    const struct iovec entry = {buffer, length};
    ObjIORequest io = {};
    io.entries = &entry;
    io.count = 1;
    io.write = write;
    io.offset = offset;
    io.length = length;
    io.completion = completion;
    io.clientData = request;
    const ObjLibError error = ObjLib_Queue(request->handle, &io);
    if (error != OBJLIB_QUEUED) {
        completion(request, 0, error == OBJLIB_SUCCESS ? length : 0, error);
    }
}

void WriteAll(EncryptedRequest* request) {
    Queue(request, request->buffer.get(), request->offset, request->roundedLength, true,
          TransferDone);
}

// The last sector is only partly written: its rest was read and is kept.
void TailRead(void* data, uint32_t token, uint64_t bytes, ObjLibError error) {
    auto* request = static_cast<EncryptedRequest*>(data);
    if (error == OBJLIB_SUCCESS && bytes < cryptoSectorSize) {
        error = OBJLIB_READ_EOF;
    }
    if (error != OBJLIB_SUCCESS) {
        Finish(request, token, 0, error);
        return;
    }
    const uint64_t last = request->length / cryptoSectorSize;
    uint8_t* sector = request->Sector(last);
    request->Crypt(false, last, sector, sector);
    Sectors sectors(&request->entries);
    uint8_t ignored[cryptoSectorSize];
    for (uint64_t i = 0; i < last; i++) {
        if (sectors.Whole() == nullptr) {
            sectors.Copy(ignored, true);
        }
    }
    sectors.Copy(sector, true);
    request->Crypt(true, last, sector, sector);
    WriteAll(request);
}

void Start(EncryptedRequest* request) {
    if (!request->write) {
        Queue(request, request->buffer.get(), request->offset, request->roundedLength, false,
              TransferDone);
        return;
    }
    const uint64_t whole = request->length / cryptoSectorSize;
    Sectors sectors(&request->entries);
    for (uint64_t i = 0; i < whole; i++) {
        const uint8_t* source = sectors.Whole();
        if (source == nullptr) {
            sectors.Copy(request->Sector(i), true);
            source = request->Sector(i);
        }
        request->Crypt(true, i, source, request->Sector(i));
    }
    if (request->length == request->roundedLength) {
        WriteAll(request);
    } else {
        Queue(request, request->Sector(whole), request->offset + whole * cryptoSectorSize,
              cryptoSectorSize, false, TailRead);
    }
}

}  // namespace

ObjLibError CryptoSectorCipherCtxRWv(CryptoSectorCipherCtx* cipher, ObjHandle handle,
                                     const struct iovec* entries, uint32_t count, bool write,
                                     uint64_t offset, uint64_t length, ObjCompletionFn completion,
                                     void* clientData, uint64_t firstSector) {
    if (cipher == nullptr) {
        const ObjIORequest io = {entries, count, write, offset, length, 0, completion, clientData};
        return ObjLib_Queue(handle, &io);
    }
    auto* request = new EncryptedRequest();
    request->cipher = cipher;
    request->handle = handle;
    request->firstSector = firstSector;
    request->offset = offset;
    request->length = length;
    request->roundedLength = (length + cryptoSectorSize - 1) / cryptoSectorSize * cryptoSectorSize;
    request->write = write;
    request->entries.assign(entries, entries + count);
    void* buffer = nullptr;
    VERIFY(posix_memalign(&buffer, bufferAlignment, request->roundedLength) == 0);
    request->buffer.reset(static_cast<uint8_t*>(buffer));
    request->completion = completion;
    request->clientData = clientData;
    if (completion != nullptr) {
        Start(request);
        return OBJLIB_QUEUED;
    }
    ObjLibError result = OBJLIB_SUCCESS;
    std::atomic<bool> finished = false;
    request->result = &result;
    request->finished = &finished;
    Start(request);
    while (!finished.load(std::memory_order_acquire)) {
        ObjLib_Wait(handle, 0, 0);
    }
    return result;
}
