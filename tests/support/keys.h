// Keys for tests of what is encrypted.
#pragma once

#include <string>

#include "object/keySafeUserRing.h"
#include "platform/cryptoKey.h"

// A new key of the named cipher.
OwnedCryptoKey GenerateKey(const std::string& cipherName);

// The key's own bytes.
std::string KeyData(const CryptoKey* key);

// A ring with a new key.
OwnedKeySafeUserRing GenerateKeyRing();
