// Keys for tests of what is encrypted.
#pragma once

#include <string>

#include "platform/cryptoKey.h"

// A new key of the named cipher.
OwnedCryptoKey GenerateKey(const std::string& cipherName);

// The key's own bytes.
std::string KeyData(const CryptoKey* key);
