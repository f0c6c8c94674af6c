// The library's own character-set conversions, which need no data files: between UTF-8 and UTF-16,
// and from US-ASCII and ISO-8859-1 to UTF-8.
//
// Callers use codeSet.h, which falls back on these; what it says about buffers holds here.
#pragma once

#include <cstddef>
#include <cstdint>

struct DynBuf;

extern "C" {

bool CodeSetOld_Init();
const char* CodeSetOld_GetCurrentCodeSet();

// Text that stays in its encoding is checked and, where it is UTF-8, mended as the mode says.
bool CodeSetOld_GenericToGenericDb(const char* codeIn, const char* buffer, size_t size,
                                   const char* codeOut, uint32_t mode, DynBuf* out);
bool CodeSetOld_GenericToGeneric(const char* codeIn, const char* buffer, size_t size,
                                 const char* codeOut, uint32_t mode, char** out, size_t* outSize);

bool CodeSetOld_Utf8ToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_CurrentToUtf8(const char* buffer, size_t size, char** out, size_t* outSize);

bool CodeSetOld_Utf16leToUtf8Db(const char* buffer, size_t size, DynBuf* out);
bool CodeSetOld_Utf16leToUtf8(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_Utf16beToUtf8Db(const char* buffer, size_t size, DynBuf* out);
bool CodeSetOld_Utf16beToUtf8(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_Utf8ToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_CurrentToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_Utf16leToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_Utf16beToCurrent(const char* buffer, size_t size, char** out, size_t* outSize);

// For what isn't ASCII, a mode with bit 0 set puts U+FFFD or, writing ASCII, the byte 0x1A; any
// other mode but 0 drops it.
bool CodeSetOld_AsciiToUtf8Db(const char* buffer, size_t size, uint32_t mode, DynBuf* out);
bool CodeSetOld_AsciiToUtf8(const char* buffer, size_t size, uint32_t mode, char** out,
                            size_t* outSize);
bool CodeSetOld_Utf8ToAsciiDb(const char* buffer, size_t size, uint32_t mode, DynBuf* out);
bool CodeSetOld_Utf8ToAscii(const char* buffer, size_t size, uint32_t mode, char** out,
                            size_t* outSize);

// Not available: each call ends the process.
bool CodeSetOld_Utf8FormDToUtf8FormC(const char* buffer, size_t size, char** out, size_t* outSize);
bool CodeSetOld_Utf8FormCToUtf8FormD(const char* buffer, size_t size, char** out, size_t* outSize);

bool CodeSetOld_IsEncodingSupported(const char* name);
bool CodeSetOld_Validate(const char* buffer, size_t size, const char* code);
}
