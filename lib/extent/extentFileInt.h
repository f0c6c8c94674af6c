// The object that holds an extent's data, and how requests get to it.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "disk/extentInt.h"
#include "extent/cryptoSectorIOInt.h"
#include "io/aioMgrInt.h"

struct DiskLinkCompletionRecord;
struct IOVector;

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

struct ExtentFile {
    ObjHandle handle = 0;           // 0: closed, or opened without I/O
    ObjLibObject* plain = nullptr;  // the same, when it is what ObjLibPlainFile finds
    AIOHandle* io = nullptr;        // of `plain`
    bool asynchronous = true;       // the handle's requests may be done by others

    // Once the handle is there.
    void Opened();
    // For direct requests, with their answer. When nobody waits, and the file's requests are done
    // by others, then the calling thread does no more than to read what is in memory.
    bool ReadsAhead(const ExtentAnswer* answer) const {
        return answer != nullptr && asynchronous;
    }
    bool ReadFromMemory(const ExtentIO& request) const;
    bool TransferDirectly(const ExtentIO& request, const ExtentAnswer* answer) const;
    ExtentDirect FinishDirectly(const ExtentAnswer* answer, bool merged) const;
};

ObjLibError ExtentTransfer(const ExtentFile& file, const ExtentIO& io);  // on the calling thread

// The slot of that name, for files.
void ExtentWriteBehind(const ExtentFile& file);

// The completion always follows. When somebody waits for it and the file allows that, this thread
// does it all before the function returns.
void ExtentQueue(const ExtentFile& file, const ExtentIO& io, bool awaited,
                 ObjCompletionFn completion, void* clientData);
// Reads or writes a piece, and accounts it.
void ExtentServe(const ExtentFile& file, CryptoSectorCipherCtx* cipher, uint64_t cipherSector,
                 const IOVector* piece, uint64_t offset, DiskLinkCompletionRecord* record);

// Here, because after a system call the processor has forgotten where its callers are: each further
// one on the way back takes longer than all that is done here.
inline bool ExtentFile::TransferDirectly(const ExtentIO& request,
                                         const ExtentAnswer* answer) const {
    if (plain == nullptr) {
        return false;
    }
    if (ReadsAhead(answer)) {
        return !request.write && ReadFromMemory(request);
    }
    return request.cipher != nullptr
               ? ExtentTransfer(*this, request) == OBJLIB_SUCCESS
               : io->interface->Queue(io, request.entries, request.count, request.write,
                                      request.offset, request.bytes, 0, nullptr,
                                      nullptr) == AIOMGR_SUCCESS;
}

inline ExtentDirect ExtentFile::FinishDirectly(const ExtentAnswer* answer, bool merged) const {
    if (ReadsAhead(answer)) {
        answer->Send(answer, static_cast<AIOMgrQueueingFile*>(io->area), merged);
        return ExtentDirect::Answered;
    }
    return merged ? ExtentDirect::DoneMerged : ExtentDirect::Done;
}
