// Identifiers of 16 bytes, in binary and in two text forms: spaced, as disks keep them
// ("00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f"), and packed
// ("00010203-0405-0607-0809-0a0b0c0d0e0f").
//
// Texts returned are new and freed by the caller. What is created from random bytes is NULL or
// FALSE when there are none.
#pragma once

#include <cstddef>
#include <cstdint>

struct UUID {
    uint8_t bytes[16];
};

// Who made an identifier, read from its first bytes.
enum UUIDStyle : uint32_t {
    UUID_STYLE_LOCATION = 0,
    UUID_STYLE_RANDOM = 1,
    UUID_STYLE_SERVER_B = 2,  // these two carry the low byte of a management server's id
    UUID_STYLE_SERVER_P = 3,
    UUID_STYLE_OTHER = 4,
};

extern "C" {

char* UUID_ConvertToText(const UUID* uuid);
// FALSE for NULL, and for anything but the spaced form.
bool UUID_ConvertToBin(UUID* uuid, const char* text);
// Turns the spaced into the packed form, cut to the buffer. NULL when the text isn't spaced.
char* UUID_PackText(const char* text, char* buffer, size_t size);
// From the packed form: with the first three fields as firmware stores them, little-endian; and
// with the bytes in the order of the text.
bool UUID_ConvertPackedToBin(UUID* uuid, const char* text);
bool UUID_ConvertPackedToUUIDRFC4122(UUID* uuid, const char* text);

UUIDStyle UUID_GetStyle(const UUID* uuid);
bool UUID_IsUUIDGeneratedByThatWpqd(const UUID* uuid, uint32_t serverID);

char* UUID_CreateRandom(void);
char* UUID_CreateRandomWpqStyle(uint32_t serverID, UUIDStyle style);
bool UUID_CreateRandomRFC4122V4(UUID* uuid);
bool UUID_CreateRandomEFI(UUID* uuid);  // the same in the byte order of firmware

// The same for one path every time. Schemes 0 and 1 tell hosts apart, lower ones and 2 do not; a
// higher one gives NULL.
char* UUID_CreateLocation(const char* path, int32_t scheme);

// The identity of this host.
char* UUID_GetHostUUID(void);
char* UUID_GetRealHostUUID(void);
char* UUID_ProperHostUUID(void);  // from its name and hardware address alone
}
