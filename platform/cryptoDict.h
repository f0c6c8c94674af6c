// Small dictionaries of names and values that travel as one line of text.
//
// Values are wiped when they are replaced, removed or freed. Outputs are NULL and 0 after a
// failure.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/cryptoError.h"

struct CryptoDict;

extern "C" {

CryptoError CryptoDict_Create(CryptoDict** dictionary);
// A text that was changed is refused. The length may count the NUL.
CryptoError CryptoDict_CreateAndImport(const void* text, size_t length, CryptoDict** dictionary);
void CryptoDict_Free(CryptoDict* dictionary);

// Each replaces the value of a name that is already there.
CryptoError CryptoDict_Set(CryptoDict* dictionary, const char* name, const char* value);
CryptoError CryptoDict_SetBase64(CryptoDict* dictionary, const char* name, const void* data,
                                 size_t length);
CryptoError CryptoDict_SetUint32(CryptoDict* dictionary, const char* name, uint32_t value);
// Removing a name that isn't there succeeds.
CryptoError CryptoDict_Unset(CryptoDict* dictionary, const char* name);
// Whether any of these calls on the dictionary has failed so far.
bool CryptoDict_HadSetError(const CryptoDict* dictionary);

// CryptoDict_NotFound for a name that isn't there. The text belongs to the dictionary and is valid
// until the next change.
CryptoError CryptoDict_Get(const CryptoDict* dictionary, const char* name, const char** value);
// New bytes, freed with Crypto_Free.
CryptoError CryptoDict_GetBase64(const CryptoDict* dictionary, const char* name, uint8_t** data,
                                 size_t* length);
CryptoError CryptoDict_GetUint32(const CryptoDict* dictionary, const char* name, uint32_t* value);

// A new text, freed with Crypto_Free, with a NUL that the length leaves out. It is as secret as the
// values. `form` is 0 or 1, which are the same.
CryptoError CryptoDict_Export(const CryptoDict* dictionary, uint32_t form, char** text,
                              size_t* length);
}
