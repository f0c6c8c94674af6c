// The text of the ids that the hypervisor's kernel gives to volumes and hosts.
#pragma once

#include <cstdint>
#include <cstring>

#include "base/str.h"

constexpr size_t volumeUuidSize = 16;
constexpr size_t volumeUuidTextSize = 36;  // with its NUL

inline void VolumeUuidToText(const void* uuid, char (&text)[volumeUuidTextSize]) {
    struct {
        uint32_t first;
        uint32_t second;
        uint16_t third;
        uint8_t rest[6];
    } id;
    static_assert(sizeof id == volumeUuidSize);
    memcpy(&id, uuid, sizeof id);
    Str_Sprintf(text, sizeof text, "%08x-%08x-%04hx-%02hhx%02hhx%02hhx%02hhx%02hhx%02hhx", id.first,
                id.second, id.third, id.rest[0], id.rest[1], id.rest[2], id.rest[3], id.rest[4],
                id.rest[5]);
}
