// The object that holds an extent's data, and how requests get to it.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "extent/cryptoSectorIOInt.h"

struct DiskLinkCompletionRecord;
struct IOVector;

struct ExtentFile {
    ObjHandle handle = 0;           // 0: closed, or opened without I/O
    ObjLibObject* plain = nullptr;  // the same, when it is what ObjLibPlainFile finds
    bool asynchronous = true;       // the handle's requests may be done by others

    // Once the handle is there.
    void Opened();
    // Whether a request may be done on the calling thread, which waits for it or doesn't.
    bool MayServeAtOnce(bool awaited) const {
        return plain != nullptr && (awaited || !asynchronous);
    }
};

// The slot of that name, for files.
void ExtentWriteBehind(const ExtentFile& file);

// Some bytes of an object. With a cipher they are sectors, the first of which has that number.
struct ExtentIO {
    CryptoSectorCipherCtx* cipher;
    uint64_t cipherSector;
    const struct iovec* entries;
    uint32_t count;
    bool write;
    uint64_t offset;
    uint64_t bytes;
};

ObjLibError ExtentTransfer(const ExtentFile& file, const ExtentIO& io);  // on the calling thread
// The completion always follows. When somebody waits for it and the file allows that, this thread
// does it all before the function returns.
void ExtentQueue(const ExtentFile& file, const ExtentIO& io, bool awaited,
                 ObjCompletionFn completion, void* clientData);
// Reads or writes a piece, and accounts it.
void ExtentServe(const ExtentFile& file, CryptoSectorCipherCtx* cipher, uint64_t cipherSector,
                 const IOVector* piece, uint64_t offset, DiskLinkCompletionRecord* record);
