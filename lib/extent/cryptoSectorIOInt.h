// Object I/O through a sector cipher.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "object/objLib.h"
#include "object/plainFileInt.h"
#include "platform/cryptoSector.h"

extern "C" {

// Reads or writes like ObjLib_Queue, encrypting what is written and decrypting what was read.
// `firstSector` is the number that the cipher gives to the first sector, whatever the offset.
// Without a cipher the request goes straight to the object; without a completion function the
// result is final. The caller's buffers are never changed by a write.
ObjLibError CryptoSectorCipherCtxRWv(CryptoSectorCipherCtx* cipher, ObjHandle handle,
                                     const struct iovec* entries, uint32_t count, bool write,
                                     uint64_t offset, uint64_t length, ObjCompletionFn completion,
                                     void* clientData, uint64_t firstSector);
// The same on the calling thread, for what ObjLibPlainFile finds.
ObjLibError CryptoSectorTransfer(CryptoSectorCipherCtx* cipher, ObjLibObject* file,
                                 const struct iovec* entries, uint32_t count, bool write,
                                 uint64_t offset, uint64_t length, uint64_t firstSector);

// For those who read sectors into the caller's buffers themselves: whether no sector lies in two of
// them, and their decryption in place.
bool CryptoSectorAreWhole(const struct iovec* entries, uint32_t count, uint64_t length);
void CryptoSectorDecrypt(const CryptoSectorCipherCtx* cipher, const struct iovec* entries,
                         uint32_t count, uint64_t firstSector);
}
