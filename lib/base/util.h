// Allocation that never fails, constant-time comparisons and checks of IP address texts.
//
// Running out of memory is fatal everywhere in the library, so that no caller passes it on. Every
// block returned here belongs to the caller, who frees it with free().
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// As malloc, realloc, calloc, strdup and strndup, but a request that can't be met ends the process.
// A request of size 0 gives what the platform gives for it; a NULL string gives NULL.
void* UtilSafeMalloc0(size_t size);
void* UtilSafeRealloc0(void* block, size_t size);
void* UtilSafeCalloc0(size_t count, size_t size);
char* UtilSafeStrdup0(const char* text);
char* UtilSafeStrndup0(const char* text, size_t maximum);

// The same, naming the caller in the panic text. A bug number of -1 is left out of it.
void* UtilSafeMalloc1(size_t size, int32_t bugNumber, const char* file, int32_t line);
void* UtilSafeRealloc1(void* block, size_t size, int32_t bugNumber, const char* file, int32_t line);
void* UtilSafeCalloc1(size_t count, size_t size, int32_t bugNumber, const char* file, int32_t line);
char* UtilSafeStrdup1(const char* text, int32_t bugNumber, const char* file, int32_t line);
char* UtilSafeStrndup1(const char* text, size_t maximum, int32_t bugNumber, const char* file,
                       int32_t line);

void* Util_Memcpy(void* destination, const void* source, size_t length);
// NULL for length 0 and, unlike the safe allocators, when memory runs out.
void* Util_Memdup(const void* source, size_t length);
void Util_Memfree(void* block);

// TRUE when the two differ. The time taken depends on the length alone, never on where the first
// difference lies. The number of differing bytes goes to `count` unless it is NULL.
bool UtilConstTimeMemDiff(const void* a, const void* b, size_t length, size_t* count);
bool Util_ConstTimeMemDiff(const void* a, const void* b, size_t length);
bool UtilConstTimeStrDiff(const char* a, const char* b, size_t* count);
bool Util_ConstTimeStrDiff(const char* a, const char* b);

bool Util_IPv4AddrValid(const char* text);
// A zone suffix ("%eth0") is allowed and ignored.
bool Util_IPv6AddrValid(const char* text);
bool Util_IPAddrValid(const char* text);
}
