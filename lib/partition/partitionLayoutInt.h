// Partition tables as they lie on disks, little-endian like the machine.
#pragma once

#include <string.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/hexDigit.h"

// Records are copied out of sectors and back: they lie there at any alignment.
template <typename Record>
Record LoadRecord(const char* bytes) {
    Record record;
    memcpy(&record, bytes, sizeof record);
    return record;
}
template <typename Record>
void StoreRecord(char* bytes, const Record& record) {
    memcpy(bytes, &record, sizeof record);
}

struct MbrAddress {
    uint8_t head;
    uint8_t sector;    // from 1, in the low six bits; above them the top bits of the cylinder
    uint8_t cylinder;  // its low eight bits
};

struct __attribute__((packed)) MbrSlot {
    uint8_t bootIndicator;
    MbrAddress start;
    uint8_t systemId;  // 0 when the slot is empty
    MbrAddress end;
    uint32_t firstSector;
    uint32_t size;
};
static_assert(sizeof(MbrSlot) == 16);

// Of extended boot records too. It begins a sector of any size.
struct __attribute__((packed)) Mbr {
    uint8_t code[440];
    uint32_t diskSignature;
    uint16_t reserved;
    MbrSlot slots[4];
    uint16_t magic;
};
static_assert(sizeof(Mbr) == 512 && offsetof(Mbr, slots) == 446);

constexpr uint16_t mbrMagic = 0xAA55;
constexpr uint8_t protectiveId = 0xEE;  // covers the disk for systems that don't know GPT

struct BsdPartition {
    uint32_t size;
    uint32_t offset;  // from the start of the disk
    uint32_t fragmentSize;
    uint8_t type;  // 0 when unused
    uint8_t rest[3];
};
static_assert(sizeof(BsdPartition) == 16);

// Followed by its partitions.
struct __attribute__((packed)) BsdLabel {
    uint32_t magic;
    uint8_t geometry[128];
    uint32_t secondMagic;
    uint16_t checksum;
    uint16_t partitionCount;
    uint8_t areaSizes[8];
};
static_assert(sizeof(BsdLabel) == 148 && offsetof(BsdLabel, partitionCount) == 138);

constexpr uint32_t bsdMagic = 0x82564557;

using Guid = std::array<uint8_t, 16>;

struct __attribute__((packed)) GptHeader {
    char signature[8];
    uint32_t revision;
    uint32_t headerSize;
    uint32_t headerCrc;
    uint32_t reserved;
    uint64_t myLba;
    uint64_t alternateLba;
    uint64_t firstUsableLba;
    uint64_t lastUsableLba;
    Guid diskGuid;
    uint64_t arrayLba;
    uint32_t entryCount;
    uint32_t entrySize;
    uint32_t arrayCrc;
};
static_assert(sizeof(GptHeader) == 92 && offsetof(GptHeader, arrayLba) == 72);

constexpr char gptSignature[] = {'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'};

struct GptEntry {
    Guid type;  // all zero when unused
    Guid unique;
    uint64_t firstLba;
    uint64_t lastLba;
    uint64_t attributes;
    uint16_t name[36];
};
static_assert(sizeof(GptEntry) == 128 && offsetof(GptEntry, name) == 56);

// The bytes on disk of a GUID in the usual form: its first three numbers are little-endian.
consteval Guid MakeGuid(const char* text) {
    constexpr uint8_t places[] = {6, 4, 2, 0, 11, 9, 16, 14, 19, 21, 24, 26, 28, 30, 32, 34};
    Guid guid{};
    for (size_t i = 0; i < guid.size(); i++) {
        guid[i] = static_cast<uint8_t>(HexNumber(text + places[i], 2));
    }
    return guid;
}

constexpr Guid unusedGuid{};
constexpr Guid efiSystemGuid = MakeGuid("C12A7328-F81F-11D2-BA4B-00A0C93EC93B");
constexpr Guid basicDataGuid = MakeGuid("EBD0A0A2-B9E5-4433-87C0-68B6B72699C7");

// What a hidden partition is marked with, in an MBR and in a GPT.
constexpr uint8_t hiddenId = 0x2D;
constexpr Guid hiddenGuid = MakeGuid("E6B3159C-7A40-4D28-81FE-5D2C9B07A3E6");
