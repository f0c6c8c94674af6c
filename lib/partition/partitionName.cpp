// What partitions are called, and how they are listed.
#include <algorithm>
#include <span>

#include "base/verify.h"
#include "partition/partitionInt.h"

namespace {

struct IdName {
    uint32_t id;
    const char* name;
};

constexpr IdName mbrNames[] = {
    {0x01, "FAT12"},
    {0x02, "XENIX root"},
    {0x03, "XENIX usr"},
    {0x04, "FAT16 <32M"},
    {0x05, "Extended"},
    {0x06, "FAT16"},
    {0x07, "HPFS/NTFS"},
    {0x08, "AIX"},
    {0x09, "AIX bootable"},
    {0x0A, "OS/2 Boot Manager"},
    {0x0B, "Win95 FAT32"},
    {0x0C, "Win95 FAT32 (LBA)"},
    {0x0E, "Win95 FAT16 (LBA)"},
    {0x0F, "Win95 Ext'd (LBA)"},
    {0x10, "OPUS"},
    {0x11, "Hidden FAT12"},
    {0x12, "Compaq diagnostics"},
    {0x14, "Hidden FAT16 <32M"},
    {0x16, "Hidden FAT16"},
    {0x17, "Hidden HPFS/NTFS"},
    {0x18, "AST Windows swapfile"},
    {0x24, "NEC DOS"},
    {0x2D, "Zandor Hidden"},
    {0x3C, "PartitionMagic recovery"},
    {0x40, "Venix 80286"},
    {0x41, "PPC PReP Boot"},
    {0x42, "SFS"},
    {0x4D, "QNX4.x"},
    {0x4E, "QNX4.x 2nd part"},
    {0x4F, "QNX4.x 3rd part"},
    {0x50, "OnTrack DM"},
    {0x51, "OnTrack DM6 Aux1"},
    {0x52, "CP/M"},
    {0x53, "OnTrack DM6 Aux3"},
    {0x54, "OnTrackDM6"},
    {0x55, "EZ-Drive"},
    {0x56, "Golden Bow"},
    {0x5C, "Priam Edisk"},
    {0x61, "SpeedStor"},
    {0x63, "GNU HURD or SysV"},
    {0x64, "Novell Netware 286"},
    {0x65, "Novell Netware 386"},
    {0x70, "DiskSecure Multi-Boot"},
    {0x75, "PC/IX"},
    {0x80, "Old Minix"},
    {0x81, "Minix / old Linux"},
    {0x82, "Linux swap"},
    {0x83, "Linux"},
    {0x84, "OS/2 hidden C: drive"},
    {0x85, "Linux extended"},
    {0x86, "NTFS volume set"},
    {0x87, "NTFS volume set"},
    {0x93, "Amoeba"},
    {0x94, "Amoeba BBT"},
    {0xA0, "IBM Thinkpad hibernation"},
    {0xA5, "BSD/386"},
    {0xA6, "OpenBSD"},
    {0xA7, "NeXTSTEP"},
    {0xAF, "HFS+"},
    {0xB7, "BSDI fs"},
    {0xB8, "BSDI swap"},
    {0xC1, "DRDOS/sec (FAT-12)"},
    {0xC4, "DRDOS/sec (FAT-16 < 32M)"},
    {0xC6, "DRDOS/sec (FAT-16)"},
    {0xC7, "Syrinx"},
    {0xDB, "CP/M / CTOS / ..."},
    {0xE1, "DOS access"},
    {0xE3, "DOS R/O"},
    {0xE4, "SpeedStor"},
    {0xEB, "BeOS fs"},
    {0xF1, "SpeedStor"},
    {0xF4, "SpeedStor"},
    {0xF2, "DOS secondary"},
    {0xF8, "Garn System"},
    {0xFB, "garn"},
    {0xFC, "mlbCore"},
    {0xFE, "LANstep"},
    {0xFF, "BBT"},
};

constexpr IdName bsdNames[] = {
    {1, "Swap"},      {2, "Version 6"}, {3, "Version 7"}, {4, "System V"}, {5, "4.1BSD"},
    {6, "Version 8"}, {7, "4.2BSD"},    {8, "MSDOS"},     {9, "4.4LFS"},   {10, "Unknown"},
    {11, "HPFS"},     {12, "ISO9660"},  {13, "Boot"},     {14, "Vinum"},   {17, "Linux"},
};

constexpr struct {
    Guid guid;
    const char* name;
} gptNames[] = {
    {MakeGuid("5C1E7A20-3B9D-4F06-A2C8-71D0E4B95F13"), "garn"},
    {MakeGuid("8E42B7D1-06CA-4B5F-9D31-C2A57F0E6B84"), "Garn System"},
    {MakeGuid("37F0C9A5-D214-4E7B-B6E2-09A8C3D51F7A"), "mlbCore"},
    {hiddenGuid, "Zandor Reserved"},
    {basicDataGuid, "Basic Data"},
    {MakeGuid("0657FD6D-A4AB-43C4-84E5-0933C84B4F4F"), "Linux Swap"},
    {MakeGuid("E6D6D379-F507-44C2-A23C-238F2A3DF928"), "Linux Lvm"},
    {MakeGuid("A19D880F-05FC-4D3B-A006-743F0F84911E"), "Linux Raid"},
    {MakeGuid("8DA63339-0007-60C0-C436-083AC8230908"), "Linux Reserved"},
    {efiSystemGuid, "Efi System"},
    {MakeGuid("E3C9E316-0B5C-4DB8-817D-F92DF00215AE"), "Microsoft Reserved"},
    {MakeGuid("AF9B60A0-1431-4F62-BC68-3311714A69AD"), "Windows LDM Data"},
    {MakeGuid("5808C8AA-7E8F-42E0-85D2-E1E90434CFB3"), "Windows LDM Metadata"},
    {MakeGuid("024DEE41-33E7-11D3-9D69-0008C781F39F"), "Legacy Mbr"},
    {MakeGuid("E2A1E728-32E3-11D6-A682-7B03A0000000"), "HP Service"},
    {MakeGuid("48465300-0000-11AA-AA11-00306543ECAC"), "Apple HFS"},
    {unusedGuid, "Empty"},
    {MakeGuid("0FC63DAF-8483-4772-8E79-3D69D8477DE4"), "Linux FS"},
};

const char* FindName(std::span<const IdName> names, uint32_t id) {
    if (id == 0) {
        return "Empty";
    }
    const auto found = std::ranges::find(names, id, &IdName::id);
    return found == names.end() ? "Unknown" : found->name;
}

}  // namespace

const char* Partition_GetSysName(const PartitionEntry* entry) {
    switch (entry->kind) {
        case PARTITION_MBR:
            return FindName(mbrNames, entry->systemId);
        case PARTITION_BSD:
            return FindName(bsdNames, entry->systemId);
        case PARTITION_GPT:
            for (const auto& known : gptNames) {
                if (memcmp(entry->typeData, known.guid.data(), sizeof known.guid) == 0) {
                    return known.name;
                }
            }
            return "Unknown";
        default:
            return "Bug!";
    }
}

const char* Partition_Type2String(uint32_t kind) {
    constexpr const char* names[] = {"BIOS", "BSD", "GPT"};
    return kind < std::size(names) ? names[kind] : "Unknown";
}

bool Partition_GetSysGuid(const PartitionEntry* entry, uint8_t guid[16]) {
    if (entry->kind != PARTITION_GPT) {
        return false;
    }
    memcpy(guid, static_cast<const PartitionGptData*>(entry->typeData)->typeGuid, sizeof(Guid));
    return true;
}

bool Partition_IsExtended(const PartitionEntry* entry) {
    switch (entry->kind) {
        case PARTITION_MBR:
            return PartitionIsExtendedId(entry->systemId);
        case PARTITION_BSD:
        case PARTITION_GPT:
            return false;
        default:
            NOT_REACHED();
    }
}

void Partition_Display(FILE* stream, bool skipContainers, const PartitionEntry* first) {
    fprintf(stream,
            "Nr      Start       Size Type Id Sytem                   \n"
            "-- ---------- ---------- ---- -- ------------------------\n");
    for (const PartitionEntry* entry = first; entry != nullptr; entry = entry->next) {
        if (entry->container == 0 || !skipContainers) {
            fprintf(stream, "%2u %10lu %10lu %4s %2X %s\n", entry->number, entry->firstSector,
                    entry->size, Partition_Type2String(entry->kind), entry->systemId,
                    Partition_GetSysName(entry));
        }
    }
}
