/*
 * Allocates, copies and compares memory, and checks IP addresses. The UtilSafe functions end the
 * process when memory runs out, so their callers needn't test for it: what the C library returned
 * goes through Checked, for strings by way of Duplicate, together with the place to name in the
 * message. Util_Memdup returns NULL instead. The blocks come from the C heap and are released by
 * free().
 */
#include "base/util.h"

#include <arpa/inet.h>
#include <stdlib.h>
#include <string.h>

#include "platform/log.h"

namespace {

// Where an allocation was asked for; the "0" forms have no caller to name.
struct Caller {
    // -1 for none, which leaves it out of the message.
    int32_t bugNumber;
    const char* file;
    int32_t line;
};

constexpr Caller unknownCaller = {-1, nullptr, 0};

[[noreturn]] void OutOfMemory(const Caller& caller) {
    if (caller.file == nullptr) {
        Panic("Unrecoverable memory allocation failure\n");
    }
    if (caller.bugNumber == -1) {
        Panic("Unrecoverable memory allocation failure at %s:%d\n", caller.file, caller.line);
    }
    Panic("Unrecoverable memory allocation failure at %s:%d.  Bug number: %d\n", caller.file,
          caller.line, caller.bugNumber);
}

// `wanted` is false for a size of zero, for which the C library may return NULL without having
// failed.
void* Checked(void* block, bool wanted, const Caller& caller) {
    if (block == nullptr && wanted) [[unlikely]] {
        OutOfMemory(caller);
    }
    return block;
}

char* Duplicate(const char* text, size_t length, const Caller& caller) {
    // Adding 1 would wrap to 0, and the copy would run far beyond the block.
    if (length == SIZE_MAX) {
        OutOfMemory(caller);
    }
    char* copy = static_cast<char*>(Checked(malloc(length + 1), true, caller));
    memcpy(copy, text, length);
    copy[length] = '\0';
    return copy;
}

}  // namespace

void* UtilSafeMalloc0(size_t size) {
    return Checked(malloc(size), size != 0, unknownCaller);
}

void* UtilSafeRealloc0(void* block, size_t size) {
    return Checked(realloc(block, size), size != 0, unknownCaller);
}

void* UtilSafeCalloc0(size_t count, size_t size) {
    // calloc itself returns NULL when the product overflows, which ends the process here like any
    // lack of memory.
    return Checked(calloc(count, size), count != 0 && size != 0, unknownCaller);
}

char* UtilSafeStrdup0(const char* text) {
    return text == nullptr ? nullptr : Duplicate(text, strlen(text), unknownCaller);
}

char* UtilSafeStrndup0(const char* text, size_t maximum) {
    // Reads at most `maximum` bytes, so the text needs no terminator within them.
    return text == nullptr ? nullptr : Duplicate(text, strnlen(text, maximum), unknownCaller);
}

void* UtilSafeMalloc1(size_t size, int32_t bugNumber, const char* file, int32_t line) {
    return Checked(malloc(size), size != 0, {bugNumber, file, line});
}

void* UtilSafeRealloc1(void* block, size_t size, int32_t bugNumber, const char* file,
                       int32_t line) {
    return Checked(realloc(block, size), size != 0, {bugNumber, file, line});
}

void* UtilSafeCalloc1(size_t count, size_t size, int32_t bugNumber, const char* file,
                      int32_t line) {
    return Checked(calloc(count, size), count != 0 && size != 0, {bugNumber, file, line});
}

char* UtilSafeStrdup1(const char* text, int32_t bugNumber, const char* file, int32_t line) {
    return text == nullptr ? nullptr : Duplicate(text, strlen(text), {bugNumber, file, line});
}

char* UtilSafeStrndup1(const char* text, size_t maximum, int32_t bugNumber, const char* file,
                       int32_t line) {
    return text == nullptr ? nullptr
                           : Duplicate(text, strnlen(text, maximum), {bugNumber, file, line});
}

// The platform's memcpy already copies by the widest words that the addresses allow.
void* Util_Memcpy(void* destination, const void* source, size_t length) {
    return memcpy(destination, source, length);
}

void* Util_Memdup(const void* source, size_t length) {
    // NULL means either an empty source or a lack of memory; the length tells which.
    void* copy = length == 0 ? nullptr : malloc(length);
    return copy == nullptr ? nullptr : memcpy(copy, source, length);
}

void Util_Memfree(void* block) {
    free(block);
}

bool UtilConstTimeMemDiff(const void* a, const void* b, size_t length, size_t* count) {
    // Volatile makes the compiler do each read, so the loop can't stop at the first difference.
    // The number of rounds depends on the length and not on the contents; "abcd" and "abxy" count
    // 2.
    const auto* first = static_cast<const volatile unsigned char*>(a);
    const auto* second = static_cast<const volatile unsigned char*>(b);
    size_t different = 0;
    for (size_t i = 0; i < length; i++) {
        different += first[i] != second[i];
    }
    if (count != nullptr) {
        *count = different;
    }
    return different != 0;
}

bool Util_ConstTimeMemDiff(const void* a, const void* b, size_t length) {
    return UtilConstTimeMemDiff(a, b, length, nullptr);
}

// Walks the whole of the first text; an exhausted second one goes on answering with its NUL.
bool UtilConstTimeStrDiff(const char* a, const char* b, size_t* count) {
    const volatile char* first = a;
    const volatile char* second = b;
    size_t different = 0;
    char current;
    // Takes strlen(a) + 1 rounds whatever `b` holds. "ab" against "abcde" counts 1, for the NUL
    // against 'c'; "abcde" against "ab" counts 3.
    do {
        current = *first++;
        const char other = *second;
        different += current != other;
        second += other != '\0';
    } while (current != '\0');
    if (count != nullptr) {
        *count = different;
    }
    return different != 0;
}

bool Util_ConstTimeStrDiff(const char* a, const char* b) {
    return UtilConstTimeStrDiff(a, b, nullptr);
}

bool Util_IPv4AddrValid(const char* text) {
    in_addr address;
    return inet_pton(AF_INET, text, &address) == 1;
}

bool Util_IPv6AddrValid(const char* text) {
    // One byte longer than the copy can get and all zero, so it is terminated in any case.
    // "fe80::1%eth0" is checked as "fe80::1"; the zone itself isn't looked at.
    char withoutZone[INET6_ADDRSTRLEN + 1] = {};
    for (size_t i = 0; i < INET6_ADDRSTRLEN && text[i] != '\0' && text[i] != '%'; i++) {
        withoutZone[i] = text[i];
    }
    in6_addr address;
    return inet_pton(AF_INET6, withoutZone, &address) == 1;
}

bool Util_IPAddrValid(const char* text) {
    return Util_IPv4AddrValid(text) || Util_IPv6AddrValid(text);
}
