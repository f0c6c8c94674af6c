// Rings and ciphers that fit a disk's own.
#pragma once

#include "disk/diskLib.h"

extern "C" {

DiskLibError DiskLibGetAppropriateCipher(const KeySafeUserRing* ring, const CryptoCipher** cipher);
DiskLibError DiskLibCreateUserRingFromCipherCtx(const CryptoSectorCipherCtx* context,
                                                KeySafeUserRing** ring);
}
