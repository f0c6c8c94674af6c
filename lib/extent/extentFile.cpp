#include <fcntl.h>

#include "base/iov.h"
#include "disk/diskLinkInt.h"
#include "extent/extentFileInt.h"
#include "object/plainFileInt.h"

void ExtentFile::Opened() {
    plain = ObjLibPlainFile(handle);
    io = plain != nullptr ? ObjLibPlainIO(plain) : nullptr;
    asynchronous = true;
    ObjLib_IsHandleAsync(handle, &asynchronous);
}

bool ExtentFile::ReadFromMemory(const ExtentIO& request) const {
    const bool isEncrypted = request.cipher != nullptr;
    if ((isEncrypted && !CryptoSectorAreWhole(request.entries, request.count, request.bytes)) ||
        !AIOMgrReadFromMemory(static_cast<AIOMgrQueueingFile*>(io->area), request.entries,
                              request.count, request.offset, request.bytes)) {
        return false;
    }
    if (isEncrypted) {
        CryptoSectorDecrypt(request.cipher, request.entries, request.count, request.cipherSector);
    }
    return true;
}

void ExtentWriteBehind(const ExtentFile& file) {
    const int descriptor = file.plain != nullptr ? ObjLib_GetPosixFD(file.handle) : -1;
    if (descriptor >= 0) {
        sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
        posix_fadvise(descriptor, 0, 0, POSIX_FADV_DONTNEED);
    }
}

ObjLibError ExtentTransfer(const ExtentFile& file, const ExtentIO& io) {
    return file.plain != nullptr
               ? CryptoSectorTransfer(io.cipher, file.plain, io.entries, io.count, io.write,
                                      io.offset, io.bytes, io.cipherSector)
               : CryptoSectorCipherCtxRWv(io.cipher, file.handle, io.entries, io.count, io.write,
                                          io.offset, io.bytes, nullptr, nullptr, io.cipherSector);
}

void ExtentQueue(const ExtentFile& file, const ExtentIO& io, bool awaited,
                 ObjCompletionFn completion, void* clientData) {
    const uint64_t bytes = io.bytes;  // the completion may free what it lies in
    const ObjLibError error =
        awaited && file.plain != nullptr
            ? ExtentTransfer(file, io)
            : CryptoSectorCipherCtxRWv(io.cipher, file.handle, io.entries, io.count, io.write,
                                       io.offset, io.bytes, completion, clientData,
                                       io.cipherSector);
    if (error != OBJLIB_QUEUED) {
        completion(clientData, 0, error == OBJLIB_SUCCESS ? bytes : 0, error);
    }
}

void ExtentServe(const ExtentFile& file, CryptoSectorCipherCtx* cipher, uint64_t cipherSector,
                 const IOVector* piece, uint64_t offset, DiskLinkCompletionRecord* record) {
    const ExtentIO io = {cipher,       cipherSector, piece->entries, piece->numEntries,
                         !piece->read, offset,       piece->numBytes};
    if (!file.asynchronous || (record->awaited && file.plain != nullptr)) {
        DiskLinkCompletionRecordUpdate(record, io.bytes,
                                       DiskLib_MakeErrorFromObj(ExtentTransfer(file, io)));
    } else {
        ExtentQueue(file, io, false, DiskLinkSafeQueueDone,
                    DiskLinkAllocSafeQueueParam(record, io.bytes));
    }
}
