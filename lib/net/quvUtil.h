// Small helpers around the automation interface: names of options, hashes, logging of errors.
// Constant texts and results in the caller's buffer need no freeing. Any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/quvError.h"
#include "platform/log.h"

enum QuvHashAlgorithm : int32_t {
    QUV_HASH_SHA1 = 1,
    QUV_HASH_SHA256 = 2,
};

extern "C" {

// TRUE for NULL and for valid UTF-8.
bool Quv_IsValidString(const char* text);

// The digest in Base64, now the caller's.
QuvError QuvCrypto_ComputeHash(int algorithm, const void* data, size_t length, char** digest);

// The names of the bits that are set and known, with " | " between them, as far as they fit into
// `size` bytes. These return the buffer.
char* QuvHostOptionName(char* buffer, int size, int options);
char* QuvVmOpenOptionName(char* buffer, int size, int options);
char* QuvVmPowerOpOptionName(char* buffer, int size, int options);
const char* QuvServiceProviderName(int provider);

// Logs the error with its name, and with its text unless there is another one, and returns it.
QuvError QuvLogError(QuvError error, const char* function, unsigned line, const char* file,
                     const char* format, ...) QUELLIXER_PRINTF(5, 6);

// For hosts that read these settings; nothing in the library does.
extern uint32_t quvDebugGlobalSpewLevel;
extern uint32_t quvApiTraceGlobalSpewLevel;
extern uint8_t quvDebugGlobalPanicOnQuvAssert;
void QuvDebugInit(uint32_t spewLevel, uint32_t apiTraceLevel, bool panicOnAssert);
void QuvAssert(...);  // does nothing
// What follows the last slash; an empty text for NULL.
const char* QuvDebug_GetFileBaseName(const char* path);
// A new text, freed by the caller.
char* QuvAllocDebugString(const char* format, ...) QUELLIXER_PRINTF(1, 2);
}
