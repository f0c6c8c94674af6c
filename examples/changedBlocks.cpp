// A backup program: copies a disk in full, later only what changed since, and restores it.
#include <vector>

#include "companion/diskLibBlockTrack.h"
#include "support.h"

namespace {

constexpr uint64_t capacity = 2048 * 100;  // sectors: 100 MiB

DiskLibHandle Create(std::string path) {
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.fileName = path.data();
    param.capacity = capacity;
    Check(DiskLib_Create(&param, nullptr, nullptr), "create a disk");
    DiskLibHandle disk = nullptr;
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk), "open a disk");
    return disk;
}

void Write(DiskLibHandle disk, uint64_t sector, std::string text) {
    text.resize(DISKLIB_SECTOR_SIZE);
    Check(DiskLib_Write(disk, sector, 1, text.data(), nullptr, nullptr), "write");
}

// Copies the changed extents; the number of sectors.
uint64_t Copy(DiskLibHandle source, DiskLibHandle destination,
              const BlockTrackChangeInfo* changes) {
    std::vector<char> buffer;
    uint64_t copied = 0;
    BlockTrackExtent extents[16];
    uint32_t count = 0;
    uint64_t covered = 0;
    for (uint64_t start = 0; start < capacity; start += covered) {
        Check(DiskLib_BlockTrackGetChanges(changes, start, 16, extents, &count, &covered),
              "list changes");
        for (uint32_t i = 0; i < count; i++) {
            const auto [offset, length] = extents[i];
            buffer.resize(length * DISKLIB_SECTOR_SIZE);
            Check(DiskLib_Read(source, offset, length, buffer.data(), nullptr, nullptr), "read");
            Check(DiskLib_Write(destination, offset, length, buffer.data(), nullptr, nullptr),
                  "write");
            copied += length;
        }
    }
    return copied;
}

// Brings the backup up to date. `last` says what is in it, and gets what is in it then. Nobody
// writes to the disk meanwhile; one in use would be read from a snapshot.
void Backup(DiskLibHandle disk, DiskLibHandle backup, BlockTrackEpoch* last) {
    BlockTrackEpoch now = {};
    Check(DiskLib_BlockTrackFlush(disk), "flush the changes");
    Check(DiskLib_BlockTrackGetEpoch(disk, &now), "get the epoch");
    BlockTrackChangeInfo* changes = nullptr;
    const char* kind = "changes";
    if (!DiskLibOk(DiskLib_BlockTrackComputeChanges(disk, last, &changes))) {
        // The first time, and after a crash. The backup must be empty then.
        kind = "everything";
        Check(DiskLib_BlockTrackMapAllChanges(disk, &changes), "list what the disk holds");
    }
    std::printf("%s: %lu KiB\n", kind, Copy(disk, backup, changes) / 2);
    DiskLib_BlockTrackFreeChangeInfo(changes);
    *last = now;
}

}  // namespace

int main() {
    const ExampleFolder folder;
    if (!DiskLib_Init()) {
        return 1;
    }
    DiskLibHandle disk = Create(folder / "disk.qld");
    DiskLibHandle backup = Create(folder / "backup.qld");
    Check(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL), "track changes");
    BlockTrackEpoch last = {};  // a real host keeps this with the backup

    for (uint64_t sector = 0; sector < capacity; sector += 1000) {
        Write(disk, sector, "first " + std::to_string(sector));
    }
    Backup(disk, backup, &last);
    Write(disk, 5000, "second");
    Backup(disk, backup, &last);

    DiskLibHandle restored = Create(folder / "restored.qld");
    BlockTrackEpoch none = {};
    Check(DiskLib_BlockTrackActivate(backup, 0, true, CHANGETRACKER_TYPE_NORMAL), "track changes");
    Backup(backup, restored, &none);
    for (uint64_t sector = 0; sector < capacity; sector += 1000) {
        char text[2][DISKLIB_SECTOR_SIZE];
        Check(DiskLib_Read(disk, sector, 1, text[0], nullptr, nullptr), "read");
        Check(DiskLib_Read(restored, sector, 1, text[1], nullptr, nullptr), "read");
        if (std::string(text[0]) != text[1]) {
            std::printf("Sector %lu differs.\n", sector);
            return 1;
        }
    }
    for (DiskLibHandle open : {disk, backup, restored}) {
        Check(DiskLib_Close(open), "close a disk");
    }
    DiskLib_Exit();
    return 0;
}
