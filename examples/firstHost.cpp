// A host in one page: makes a disk, writes to it, takes a snapshot, copies it, folds it
// back and tidies up.
#include "support.h"

namespace {

constexpr uint64_t capacity = 2048 * 1024;  // sectors: 1 GiB

DiskLibHandle Open(const std::string& path, DiskLibOpenFlags flags = 0) {
    DiskLibHandle disk = nullptr;
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT | flags, nullptr, &disk),
          "open a disk");
    return disk;
}

void Write(DiskLibHandle disk, uint64_t sector, std::string text) {
    text.resize(DISKLIB_SECTOR_SIZE);
    Check(DiskLib_Write(disk, sector, 1, text.data(), nullptr, nullptr), "write");
}

std::string Read(DiskLibHandle disk, uint64_t sector) {
    std::string text(DISKLIB_SECTOR_SIZE, '\0');
    Check(DiskLib_Read(disk, sector, 1, text.data(), nullptr, nullptr), "read");
    return text.c_str();
}

void Describe(const std::string& path) {
    DiskLibHandle disk = Open(path);
    DiskLibInfo* info = nullptr;
    Check(DiskLib_GetInfo(disk, &info), "describe a disk");
    DiskLibSizeInfo size = {};
    Check(DiskLib_GetSize(disk, 0, 1, &size), "measure a disk");
    std::printf("%s: %s, %lu MiB, %lu KiB of them in files, %d link(s), says \"%s\"\n",
                std::filesystem::path(path).filename().c_str(),
                DiskLib_CreateTypeStr(info->topCreateType),
                info->capacity * DISKLIB_SECTOR_SIZE >> 20, size.sizes[1] >> 10, info->numLinks,
                Read(disk, 100).c_str());
    DiskLib_FreeInfo(info);
    Check(DiskLib_Close(disk), "close a disk");
}

}  // namespace

int main() {
    const ExampleFolder folder;
    if (!DiskLib_Init()) {
        return 1;
    }
    std::string base = folder / "disk.qld";
    std::string copy = folder / "copy.qld";
    const std::string snapshot = folder / "snapshot.qld";

    // A disk that takes space as it is written to.
    DiskLibCreateParam create = {};
    create.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    create.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    create.fileName = base.data();
    create.capacity = capacity;
    Check(DiskLib_Create(&create, nullptr, nullptr), "create a disk");
    DiskLibHandle disk = Open(base);
    Write(disk, 100, "first");

    // From here on the disk stays as it is, and what is written goes to a child.
    DiskLibCreateParam child = {};
    Check(DiskLib_CreateChildCreateParam(disk, snapshot.c_str(), &child), "prepare a child");
    Check(DiskLib_CreateChild(disk, &child, nullptr, nullptr), "create a child");
    Check(DiskLib_Close(disk), "close a disk");
    disk = Open(snapshot);
    Write(disk, 100, "second");

    // The child with its parent, as one disk with all its space in place.
    DiskLibCreateParam clone = {};
    clone.createType = DISKLIB_CREATE_MONOLITHIC_FLAT;
    clone.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    clone.fileName = copy.data();
    Check(DiskLib_Clone(disk, &clone, nullptr, nullptr), "copy a disk");
    Check(DiskLib_Close(disk), "close a disk");

    for (const std::string& path : {base, snapshot, copy}) {
        Describe(path);
    }

    // The snapshot has served: what the child holds goes into its parent, and the child goes.
    disk = Open(snapshot, OPEN_MULTIWRITER);
    Check(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr), "combine two disks");
    Check(DiskLib_Close(disk), "close a disk");
    Check(DiskLib_Unlink(snapshot.c_str(), nullptr), "remove a disk");
    Describe(base);

    for (const std::string& path : {base, copy}) {
        Check(DiskLib_Unlink(path.c_str(), nullptr), "remove a disk");
    }
    DiskLib_Exit();
    return 0;
}
