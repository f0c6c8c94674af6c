// Allocation that never fails, and small helpers: comparisons in constant time, checks of IP
// addresses, checksums, hex dumps, version numbers, command lines and the end of the process.
//
// Running out of memory is fatal everywhere in the library, so that no caller passes it on. Every
// block returned here belongs to the caller, who frees it with free().
#pragma once

#include <getopt.h>

#include <cstddef>
#include <cstdint>

// A piece of the data of Util_Checksumv.
struct UtilVector {
    const void* base;
    int32_t length;
};

// What Util_GetOpt does at an argument that isn't an option.
enum UtilGetOptMode : int32_t {
    GETOPT_PERMUTE = 0,  // leaves it for the end
    GETOPT_STOP = 1,
    GETOPT_RETURN = 2,  // returns 1, with the argument in optarg
};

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

// The XOR of the 32-bit little-endian words of the data, which missing bytes fill up with zeros; of
// pieces, the same as if they stood end to end. 0 for a length below 1.
uint32_t Util_Checksum32(const void* data, int64_t length);
uint32_t Util_Checksum(const void* data, int64_t length);
uint32_t Util_Checksumv(const UtilVector* entries, int32_t count);

// The standard CRC-32, as in zip files; 0 for a length below 1.
uint32_t CRC_Compute(const void* data, int64_t length);

// The hash h * 33 + c from 5381 on. Bytes from 0x80 on count as negative numbers.
uint32_t Util_HashString(const char* text);

// The next number of a simple sequence; see Random_Simple.
int32_t Util_FastRand(int32_t seed);

// Whether to log the event that happened for the `count`th time: ever more rarely as it repeats.
bool Util_Throttle(uint32_t count);

// Writes bytes as upper-case hex pairs with `separator` between them, 0 for none. FALSE when not
// all fit; those that do are written, and the text is always terminated unless the size is 0.
bool Util_Data2BufferEx(char* buffer, size_t size, const void* data, size_t length, char separator);
// The same with spaces.
bool Util_Data2Buffer(char* buffer, size_t size, const void* data, size_t length);

// -1, 0 or 1 for up to five numbers in each text: "1.9" comes before "1.10", "1.2" equals "1.2.0".
int32_t Util_CompareDotted(const char* a, const char* b);

// As getopt_long() with one table for both kinds of options: an entry with a name is a long option,
// one whose value is a character a short option too. An entry with neither ends the table. `colon`
// makes a missing argument return ':'.
int Util_GetOpt(int argc, char* const* argv, const struct option* options, int32_t mode,
                bool colon);

bool Util_Init();
bool Util_HasAdminPriv();
// Ends the process without running its exit handlers.
[[noreturn]] void Util_ExitProcessAbruptly(int32_t status);
// Despite its name this ends the whole process, with its exit handlers.
[[noreturn]] void Util_ExitThread(int32_t status);
}
