// A backup program: copies a disk in full, later only what changed since, and restores it.
#include <algorithm>
#include <vector>

#include "companion/diskLibBlockTrack.h"
#include "support.h"

namespace {

// Backs up a disk twice, restores the backup to a new disk and compares the two. Backup asks the
// tracker which extents changed since the epoch of the last run, and Copy moves each of them in
// pieces. Tracking has to be on before the first write, and the epoch moves forward only once a
// backup is complete. A failed call ends the program through Check.
constexpr uint64_t capacity = 2048 * 100;  // sectors: 100 MiB
constexpr uint64_t piece = 2048;           // that are copied at a time

DiskLibHandle Open(const std::string& path) {
    DiskLibHandle disk = nullptr;
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk), "open a disk");
    return disk;
}

DiskLibHandle Create(std::string path) {
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    // The parameter takes a writable pointer, which is why the path comes by value.
    param.fileName = path.data();
    param.capacity = capacity;
    Check(DiskLib_Create(&param, nullptr, nullptr), "create a disk");
    return Open(path);
}

void Write(DiskLibHandle disk, uint64_t sector, std::string text) {
    // A write takes whole sectors, so the text is filled up with zero bytes.
    text.resize(DISKLIB_SECTOR_SIZE);
    Check(DiskLib_Write(disk, sector, 1, text.data(), nullptr, nullptr), "write");
}

std::vector<char> Read(DiskLibHandle disk, uint64_t sector, uint64_t count) {
    std::vector<char> data(count * DISKLIB_SECTOR_SIZE);
    Check(DiskLib_Read(disk, sector, count, data.data(), nullptr, nullptr), "read");
    return data;
}

// Sector numbers are the same on both disks. An extent of 5000 sectors goes in pieces of 2048,
// 2048 and 904; an empty one copies nothing.
void Copy(DiskLibHandle source, DiskLibHandle destination, BlockTrackExtent extent) {
    const uint64_t end = extent.offset + extent.length;
    for (uint64_t sector = extent.offset; sector < end; sector += piece) {
        const uint64_t count = std::min(piece, end - sector);
        const std::vector<char> data = Read(source, sector, count);
        Check(DiskLib_Write(destination, sector, count, data.data(), nullptr, nullptr), "write");
    }
}

// Brings the backup up to date. `last` is the point in the disk's history that it shows; a real
// program keeps it with the backup. Nobody writes to the disk meanwhile: one in use is read from a
// snapshot.
void Backup(DiskLibHandle disk, const std::string& path, BlockTrackEpoch* last) {
    // Taken before the copying and stored in *last only after the backup is closed, so the next
    // run starts from the state that was copied.
    BlockTrackEpoch now = {};
    Check(DiskLib_BlockTrackFlush(disk), "flush the changes");
    Check(DiskLib_BlockTrackGetEpoch(disk, &now), "get the epoch");
    BlockTrackChangeInfo* changes = nullptr;
    DiskLibHandle backup = nullptr;
    if (DiskLibOk(DiskLib_BlockTrackComputeChanges(disk, last, &changes))) {
        backup = Open(path);
    } else {  // the first time, or nobody knows what changed, as after a crash: start afresh
        // An old backup may hold data where the disk now holds none; the list below wouldn't name
        // those places, so the file can't be reused.
        if (std::filesystem::exists(path)) {
            Check(DiskLib_Unlink(path.c_str(), nullptr), "delete the old backup");
        }
        backup = Create(path);
        Check(DiskLib_BlockTrackMapAllChanges(disk, &changes), "list what the disk holds");
    }
    // Two sectors make one KiB.
    std::printf("%lu KiB to copy\n", changes->changedSectors / 2);

    BlockTrackExtent extents[16];
    uint32_t count = 0;
    uint64_t covered = 0;
    // A call lists at most 16 extents and tells in covered how many sectors it dealt with.
    // Stepping by covered also passes stretches without changes; it must be above zero for the
    // loop to move on.
    for (uint64_t start = 0; start < capacity; start += covered) {
        Check(DiskLib_BlockTrackGetChanges(changes, start, 16, extents, &count, &covered),
              "list changes");
        for (uint32_t i = 0; i < count; i++) {
            Copy(disk, backup, extents[i]);
        }
    }
    DiskLib_BlockTrackFreeChangeInfo(changes);
    Check(DiskLib_Close(backup), "close the backup");
    *last = now;
}

}  // namespace

int main() {
    const ExampleFolder folder;
    if (!DiskLib_Init()) {
        return 1;
    }
    DiskLibHandle disk = Create(folder / "disk.qld");
    Check(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL), "track changes");
    for (uint64_t sector = 0; sector < capacity; sector += 1000) {
        Write(disk, sector, "first " + std::to_string(sector));
    }
    BlockTrackEpoch last = {};
    Backup(disk, folder / "backup.qld", &last);
    Write(disk, 5000, "second");
    Backup(disk, folder / "backup.qld", &last);

    DiskLibHandle backup = Open(folder / "backup.qld");
    DiskLibHandle restored = Create(folder / "restored.qld");
    Copy(backup, restored, {0, capacity});
    // The capacity is exactly 100 pieces, so the last read doesn't run past the end.
    for (uint64_t sector = 0; sector < capacity; sector += piece) {
        if (Read(disk, sector, piece) != Read(restored, sector, piece)) {
            std::printf("The restored disk differs at sector %lu.\n", sector);
            return 1;
        }
    }
    for (DiskLibHandle open : {disk, backup, restored}) {
        Check(DiskLib_Close(open), "close a disk");
    }
    DiskLib_Exit();
    return 0;
}
