/*
 * Finds the heads and sectors per track under which the cylinder addresses of an MBR match its
 * sector numbers. The used slots are collected first, and the highest head and sector among them
 * become the lower bounds. That pair is tried as it is, and only if it fails are larger ones
 * searched. The cylinders then come from the capacity, not from the table.
 */
#include "partition/geometryGuess.h"

#include <algorithm>
#include <vector>

#include "partition/partitionLayoutInt.h"

namespace {

// A place on the disk in both forms that a partition table gives it.
struct Place {
    // The two high bits of the sector byte are bits 8 and 9 of the cylinder: sector byte 0xC1 with
    // cylinder byte 0xFF means sector 1 of cylinder 1023.
    Place(const MbrAddress& address, int64_t lba)
        : head(address.head),
          sector(address.sector & 0x3F),
          cylinder((address.sector & 0xC0) << 2 | address.cylinder),
          lba(lba) {}

    // The first sector of its track, if the sector number is right.
    int64_t TrackStart() const {
        // Sector numbers start at 1. With 63 per track, LBA 2048 has sector 33, and its track
        // starts at 2016, a multiple of 63.
        return lba + 1 - sector;
    }

    // Signed, because differences between these values may be negative while a wrong geometry is
    // being tried.
    int64_t head;
    int64_t sector;
    int64_t cylinder;
    int64_t lba;
};

struct Partition {
    Place start;
    Place end;
};

// Cylinders have ten bits. Beyond them, systems write the low ones, or the last address that fits,
// or one cylinder less; some keep a cylinder or two in reserve.
bool Agrees(const Place& place, bool isStart, int64_t heads, int64_t sectors) {
    const int64_t track = place.lba / sectors;
    const int64_t cylinder = track / heads;
    const int64_t missing = cylinder - place.cylinder;
    // Low ten bits: cylinder 1030 may be stored as 6. The head and sector must be exact here.
    if (place.head == track % heads && place.sector == place.lba % sectors + 1 &&
        (place.cylinder == (cylinder & 0x3FF) || (missing >= 0 && missing <= 2))) {
        return true;
    }
    if (place.head == heads - 1 && place.sector == sectors &&
        ((place.cylinder == 1023 && cylinder >= 1024) ||
         (place.cylinder == 1022 && cylinder >= 1023))) {
        return true;
    }
    return isStart && place.head == 0 && place.sector == 1 &&
           ((place.cylinder == 1023 && cylinder >= 1023) ||
            (place.cylinder == 1022 && cylinder >= 1022));
}

bool AllAgree(const std::vector<Partition>& partitions, int64_t heads, int64_t sectors) {
    // A stored head of 255 would need 256 heads; that is refused here, and the search has no
    // candidates then either.
    return heads <= 255 && std::ranges::all_of(partitions, [&](const Partition& partition) {
               return Agrees(partition.start, true, heads, sectors) &&
                      Agrees(partition.end, false, heads, sectors);
           });
}

// Raises heads and sectors to the first pair that agrees with all partitions.
bool Search(const std::vector<Partition>& partitions, int64_t* heads, int64_t* sectors) {
    const Place& start = partitions[0].start;
    const Place& end = partitions[0].end;
    for (int64_t s = *sectors; s <= 63; s++) {
        // Cheap tests on the first partition sort out most candidates before all are compared. Its
        // tracks must start at multiples of s, and the track number less the head must be a whole
        // number of cylinders.
        if (start.TrackStart() % s != 0 || end.TrackStart() % s != 0) {
            continue;
        }
        for (int64_t h = *heads; h <= 255; h++) {
            if ((start.TrackStart() / s - start.head) % h == 0 &&
                (end.TrackStart() / s - end.head) % h == 0 && AllAgree(partitions, h, s)) {
                *heads = h;
                *sectors = s;
                return true;
            }
        }
    }
    return false;
}

}  // namespace

uint32_t GeometryGuess_Partition(const void* sector, uint64_t capacity, Geometry* geometry) {
    const auto mbr = LoadRecord<Mbr>(static_cast<const char*>(sector));
    if (mbr.magic != mbrMagic) {
        return GEOMETRY_GUESS_FAILED;
    }
    std::vector<Partition> partitions;
    int64_t heads = 1;
    int64_t sectors = 1;
    for (const MbrSlot& slot : mbr.slots) {
        if (slot.systemId == 0 || slot.size == 0) {
            continue;
        }
        const int64_t first = slot.firstSector;
        const Partition partition = {{slot.start, first}, {slot.end, first + slot.size - 1}};
        heads = std::max({heads, partition.start.head + 1, partition.end.head + 1});
        sectors = std::max({sectors, partition.start.sector, partition.end.sector});
        partitions.push_back(partition);
    }
    // The first test isn't just a shortcut. An end clipped to 1023/254/63 agrees with 255/63 at
    // LBA 30000000, yet the search would reject it, since 29999938 is no multiple of 63.
    if (partitions.empty() ||
        (!AllAgree(partitions, heads, sectors) && !Search(partitions, &heads, &sectors))) {
        return GEOMETRY_GUESS_FAILED;
    }
    *geometry = {static_cast<uint32_t>(capacity / sectors / heads), static_cast<uint32_t>(heads),
                 static_cast<uint32_t>(sectors)};
    return 0;
}
