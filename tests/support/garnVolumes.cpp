/*
 * Plays the kernel's drivers for delta disks, change tracking and mirrors, with ordinary files and
 * hard links in place of device nodes. The constructor hooks node creation, device mapping and
 * ioctls into the simulated kernel, and the destructor takes them out again. A delta disk's node
 * is a flat file, merged from its links when it is made. Writes to it stay there until WriteBack
 * compares it with the last settled copy and carries the changed grains into the uppermost link.
 * This happens before another delta disk is made and before requests that need the links up to
 * date. The DeltaFile classes hide the links' formats, so that merging and combining deal in
 * grains alone.
 */
#include "support/garnVolumes.h"

#include <fcntl.h>
#include <linux/falloc.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "extent/seSparseFormatInt.h"
#include "extent/sparseUtil.h"
#include "platform/kernelCalls.h"
#include "support/tempDir.h"
#include "system/mlbStatus.h"

namespace fs = std::filesystem;

namespace {

constexpr char folder[] = "/garn/devices/deltadisks";
constexpr char trackingFolder[] = "/garn/devices/cbt";
constexpr char mirrorFolder[] = "/garn/devices/svm";
constexpr char disksFolder[] = "/garn/devices/disks";
// A node's data has a second name in here, so that it outlives the node's own name: Settle can
// still write back a node that has been deleted.
constexpr char contentsFolder[] = "/garn/devices/.deltadisks";
// In 64 bits, so that products with 32-bit sector numbers and grain sizes don't overflow: sector
// 8388608 is at byte 4294967296, which would be 0 in 32 bits.
constexpr uint64_t sectorSize = 512;

// Owns its descriptor and can't be copied, as a second owner would close it twice. A file that
// can't be opened reads as zeros, because pread fails on its descriptor.
class File {
public:
    explicit File(const std::string& path) : mDescriptor(open(path.c_str(), O_RDWR | O_CLOEXEC)) {}
    ~File() {
        close(mDescriptor);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    // Takes the bytes as they lie in the file, so T must be a plain number or record. Behind the
    // end of the file the value is zero, which the formats below take for "absent".
    template <typename T>
    T Get(uint64_t position) const {
        T value = {};
        Read(&value, sizeof value, position);
        return value;
    }
    template <typename T>
    void Put(uint64_t position, T value) const {
        Write(&value, sizeof value, position);
    }
    // What isn't there is zeros.
    void Read(void* data, uint64_t length, uint64_t position) const {
        // At the end of the file fewer bytes come, and on failure -1, which counts as none. Of 512
        // bytes wanted at position 256 of a 600-byte file, 344 are read and the other 168 cleared.
        const ssize_t done = pread(mDescriptor, data, length, static_cast<off_t>(position));
        const uint64_t present = std::max<ssize_t>(done, 0);
        memset(static_cast<char*>(data) + present, 0, length - present);
    }
    void Write(const void* data, uint64_t length, uint64_t position) const {
        if (pwrite(mDescriptor, data, length, static_cast<off_t>(position)) < 0) {
            perror("the simulated kernel can't write");
        }
    }
    int descriptor() const {
        return mDescriptor;
    }

private:
    int mDescriptor;
};

// A grain is a single sector here, so the capacity in sectors is also the number of grains. Read
// reports each grain as held, so in Merge a flat link covers whatever lies below it.
class FlatFile : public DeltaFile {
public:
    FlatFile(const std::string& path, uint64_t capacity) : mFile(path) {
        numGrains = capacity;
    }
    bool Read(uint64_t grain, char* data) override {
        mFile.Read(data, sectorSize, grain * sectorSize);
        return true;
    }
    void Write(uint64_t grain, const char* data) override {
        mFile.Write(data, sectorSize, grain * sectorSize);
    }

private:
    File mFile;
};

// The old copy-on-write format, as hosted programs read it.
class CowFile : public DeltaFile {
public:
    explicit CowFile(const std::string& path) : mFile(path) {
        const auto header = mFile.Get<SparseLegacyHeader>(0);
        grainSize = header.grainSize;
        // Rounded up, so that a last grain that is partly used counts too: 1000 sectors in grains
        // of 128 make 8 grains.
        numGrains = (header.numSectors + grainSize - 1) / grainSize;
        mRoot = header.rootOffset * sectorSize;
    }
    // An entry of 0 means that the link doesn't hold the grain; then `data` stays as it was, and
    // the caller has to look at the result. Sector 0 can't be a grain's place, since the header is
    // there.
    bool Read(uint64_t grain, char* data) override {
        const uint32_t sector = mFile.Get<uint32_t>(EntryOf(grain, false));
        if (sector != 0) {
            mFile.Read(data, grainSize * sectorSize, sector * sectorSize);
        }
        return sector != 0;
    }
    // The first write to a grain gives it a place and records that in its table; later ones go to
    // the same place. `data` must be a whole grain.
    void Write(uint64_t grain, const char* data) override {
        const uint64_t entry = EntryOf(grain, true);
        uint32_t sector = mFile.Get<uint32_t>(entry);
        if (sector == 0) {
            sector = Allocate(grainSize);
            mFile.Put(entry, sector);
        }
        mFile.Write(data, grainSize * sectorSize, sector * sectorSize);
    }

private:
    static constexpr uint32_t entries = 4096;
    // Also the largest position that off_t can express. Get finds zeros there, so a grain whose
    // table is missing looks the same as one whose entry is 0.
    static constexpr uint64_t nothing = UINT64_MAX / 2;  // behind the end of every file

    // The next free sector is kept in the file's header and not in this object, because links are
    // opened anew for each task and must go on where the last one stopped.
    uint32_t Allocate(uint32_t sectors) const {
        constexpr uint64_t freeSector = offsetof(SparseLegacyHeader, freeSector);
        const auto first = mFile.Get<uint32_t>(freeSector);
        mFile.Put(freeSector, first + sectors);
        return first;
    }
    // Two levels: the root names tables, and a table names the sectors of 4096 grains. Grain 5000
    // is found through root slot 1, at entry 904 of that table, which is 3616 bytes into it.
    // Without `make` nothing in the file changes.
    uint64_t EntryOf(uint64_t grain, bool make) const {
        const uint64_t place = mRoot + grain / entries * sizeof(uint32_t);
        uint32_t table = mFile.Get<uint32_t>(place);
        if (table == 0 && !make) {
            return nothing;
        }
        if (table == 0) {
            // A table takes 4096 * 4 bytes, which is 32 sectors. It is filled with zeros before
            // the root names it, so that none of its grains seems to be held.
            table = Allocate(entries * sizeof(uint32_t) / sectorSize);
            mFile.Write(std::string(entries * sizeof(uint32_t), '\0').data(),
                        entries * sizeof(uint32_t), table * sectorSize);
            mFile.Put(place, table);
        }
        return table * sectorSize + grain % entries * sizeof(uint32_t);
    }

    File mFile;
    uint64_t mRoot;
};

// Of the space-efficient format only the grain tables are used, each entry with the number of the
// grain's place.
class SpaceEfficientFile : public DeltaFile {
public:
    // The grain tables are treated as one array of 8-byte entries, indexed by the grain, with no
    // directory above them. The header gives the offsets of the regions in sectors.
    explicit SpaceEfficientFile(const std::string& path) : mFile(path) {
        const auto header = mFile.Get<SESparseConstHeader>(0);
        grainSize = static_cast<uint32_t>(header.grainSize);
        numGrains = (header.capacity + grainSize - 1) / grainSize;
        mTables = header.regions[SESPARSE_GRAIN_TABLES].offset * sectorSize;
        mGrains = header.regions[SESPARSE_GRAINS].offset * sectorSize;
    }
    bool Read(uint64_t grain, char* data) override {
        const auto place = mFile.Get<uint64_t>(mTables + grain * sizeof(uint64_t));
        if (place != 0) {
            mFile.Read(data, grainSize * sectorSize, PositionOf(place));
        }
        return place != 0;
    }
    void Write(uint64_t grain, const char* data) override {
        const uint64_t entry = mTables + grain * sizeof(uint64_t);
        auto place = mFile.Get<uint64_t>(entry);
        if (place == 0) {
            // The volatile header counts them.
            constexpr uint64_t counter =
                sectorSize + offsetof(SESparseVolatileHeader, freeGTNumber);
            // The counter holds the number given out last, so places begin at 1 and 0 stays free
            // to mean "absent".
            place = mFile.Get<uint64_t>(counter) + 1;
            mFile.Put(counter, place);
            mFile.Put(entry, place);
        }
        mFile.Write(data, grainSize * sectorSize, PositionOf(place));
    }

private:
    // Place 1 is the start of the grain region; with grains of 8 sectors, place 3 is 8192 bytes
    // into it. Place 0 would wrap around, so callers rule it out first.
    uint64_t PositionOf(uint64_t place) const {
        return mGrains + (place - 1) * grainSize * sectorSize;
    }

    File mFile;
    uint64_t mTables;
    uint64_t mGrains;
};

// Fields of records that only the kernel's driver knows; all of them are packed.
template <typename T>
struct __attribute__((packed)) Field {
    // Being packed, the field has an alignment of 1, so it may be read and written at offsets that
    // don't suit its type, such as a 64-bit number at 132.
    T value;
};
template <typename T>
Field<T>* At(void* record, size_t offset) {
    return reinterpret_cast<Field<T>*>(static_cast<char*>(record) + offset);
}
inline uint8_t* BytesAt(void* record, size_t offset) {
    return static_cast<uint8_t*>(record) + offset;
}

// The system call stands in the argument, so errno is read right after it, before the destructor
// of a File closes the descriptor and may change errno.
int Errno(bool failed) {
    return failed ? errno : 0;
}

}  // namespace

// Whatever has neither magic number at its start is taken for a flat file. Only that one needs
// `capacity`, in sectors; the other formats have their size in the header.
std::unique_ptr<DeltaFile> DeltaFile::Open(const std::string& path, uint64_t capacity) {
    const File file(path);
    if (file.Get<uint32_t>(0) == SPARSE_LEGACY_MAGIC) {
        return std::make_unique<CowFile>(path);
    }
    if (file.Get<uint64_t>(0) == SESPARSE_CONST_MAGIC) {
        return std::make_unique<SpaceEfficientFile>(path);
    }
    return std::make_unique<FlatFile>(path, capacity);
}

GarnVolumes::GarnVolumes(SimulatedKernel* kernel) : mKernel(kernel) {
    fs::create_directories(contentsFolder);
    for (const char* one : {folder, trackingFolder, mirrorFolder}) {
        fs::create_directories(one);
        // The control file is an entry of the folder too, which is why NumNodes and
        // NumTrackingNodes subtract one.
        WriteFile(std::string(one) + "/control", "");
    }
    // The functions hold `this`, so they must not be called once this object is gone.
    kernel->createDevice = [this](const std::string& driver, const void* request) {
        return CreateNode(driver, request);
    };
    kernel->mapDevice = [this](const uint64_t* arguments) { return MapDevice(arguments); };
    kernel->deviceIoctl = [this](const std::string& path, uint32_t command, void* argument) {
        return Ioctl(path, command, argument);
    };
}

GarnVolumes::~GarnVolumes() {
    // The kernel must still exist here. GarnDiskTest sees to that by declaring `volumes` after
    // `kernel`, since members are destroyed in reverse order.
    mKernel->createDevice = nullptr;
    mKernel->deviceIoctl = nullptr;
    mKernel->mapDevice = nullptr;
    fs::remove_all(disksFolder);
    fs::remove_all(folder);
    fs::remove_all(contentsFolder);
    fs::remove_all(trackingFolder);
    fs::remove_all(mirrorFolder);
}

// Requests to a node reach the file that it stands before.
uint32_t GarnVolumes::CreateFront(const std::string& driver, const void* request) {
    auto* record = const_cast<void*>(request);
    const std::string path = "/garn/devices/" + driver + "/" + static_cast<const char*>(request);
    // The record begins with the node's name; the ID of the file behind it is at byte 132, and for
    // a mirror that of the target at 140. Copying starts at 0.
    Front front = {{mKernel->FileOf(At<uint64_t>(record, 132)->value)}, 0};
    if (driver == "svm") {
        front.files.push_back(mKernel->FileOf(At<uint64_t>(record, 140)->value));
    }
    std::error_code error;
    // As a hard link, the node shares its data with the first file, so plain reads and writes
    // reach that file without help from here.
    fs::create_hard_link(front.files.front(), path, error);
    mFronts[path] = front;
    return error ? MLB_NOT_FOUND : MLB_OK;
}

size_t GarnVolumes::NumTrackingNodes() const {
    return std::distance(fs::directory_iterator(trackingFolder), {}) - 1;
}

int GarnVolumes::TrackChanges(const std::string& node, void* argument) {
    constexpr uint32_t fetch = 2;
    constexpr uint32_t disconnect = 4;
    constexpr uint32_t setFile = 6;
    const uint32_t operation = At<uint32_t>(argument, 0)->value;
    auto* data = At<uint8_t*>(argument, 16)->value;
    if (operation == fetch) {
        // One bit for each block, from byte 16 on: block 10 is bit 2 of byte 17. Bits are only
        // added, so the caller's buffer must be clear beforehand. Emptying the set lets the next
        // fetch tell only of later changes.
        for (const uint64_t block : written) {
            data[16 + block / 8] |= static_cast<uint8_t>(1 << block % 8);
        }
        written.clear();
        data[0] = 7;
        data[8] = 8;
    } else if (operation == disconnect) {
        // Refuses as often as the test has asked for, and then lets the disconnect through.
        if (busyDisconnects > 0) {
            busyDisconnects--;
            return EBUSY;
        }
        // The node to remove is named in the data, not by the path to which the request came.
        const std::string path =
            std::string(trackingFolder) + "/" + reinterpret_cast<const char*>(data);
        mFronts.erase(path);
        return fs::remove(path) ? 0 : ENOENT;
    } else if (operation == setFile) {
        const std::string file = mKernel->FileOf(At<uint64_t>(data, 0)->value);
        // A hard link can't be turned to another file, so the name is removed and made again. The
        // entry in mFronts has to follow, because Ioctl passes other requests on by it.
        fs::remove(node);
        fs::create_hard_link(file, node);
        mFronts[node].files = {file};
    }
    return 0;
}

int GarnVolumes::Mirror(const std::string& path, void* argument) {
    constexpr uint32_t disconnect = 0;
    constexpr uint32_t end = 3;
    constexpr uint32_t progress = 4;
    const uint32_t operation = At<uint32_t>(argument, 0)->value;
    auto* data = At<void*>(argument, 8)->value;
    // Comes before the lookup below, which would add an empty front for a path that has none. The
    // node is named through a pointer in the data. What follows needs the path of a mirror that
    // CreateFront made, with both its files.
    if (operation == disconnect) {
        const std::string node = std::string(mirrorFolder) + "/" + At<const char*>(data, 4)->value;
        At<uint32_t>(data, 12)->value = lostWrites;
        mFronts.erase(node);
        return fs::remove(node) ? 0 : ENOENT;
    }
    Front& front = mFronts[path];
    const uint64_t size = fs::file_size(front.files[0]);
    if (operation == end) {
        // The target gets its data here, all at once; the progress reported before is only
        // counted.
        WriteFile(front.files[1], ReadFile(front.files[0]));
    } else if (operation == progress) {
        At<uint64_t>(data, 0)->value = size;
        At<uint64_t>(data, 8)->value = front.copied;
        *BytesAt(data, 25) = front.copied == size;
        // Moves on after reporting, so that a caller sees the copy under way: for 1000 bytes the
        // answers are 0, 501 and 1000, the last one with the flag for completion. An empty file is
        // complete at once.
        front.copied = std::min(size, front.copied + size / 2 + 1);
    }
    return 0;
}

std::string GarnVolumes::AddDisk(const std::string& name, uint64_t size) {
    const std::string path = std::string(disksFolder) + "/" + name;
    fs::create_directories(disksFolder);
    WriteFile(path, "");
    fs::resize_file(path, size);
    return path;
}

// A mapping is one more name of its device.
uint32_t GarnVolumes::MapDevice(const uint64_t* arguments) {
    const auto* path = reinterpret_cast<const char*>(arguments[0]);
    const auto* device = reinterpret_cast<const char*>(arguments[1]);
    std::error_code error;
    // Being the same file under another name, the mapping can be traced back to its disk by
    // fs::equivalent when a raw disk is queried.
    fs::create_hard_link(std::string(disksFolder) + "/" + device, path, error);
    return error ? MLB_FAILURE : MLB_OK;
}

size_t GarnVolumes::NumNodes() const {
    return std::distance(fs::directory_iterator(folder), {}) - 1;
}

// Keeps the node's order, from the base to the uppermost link, on which Merge, WriteBack and
// DeltaDisk rely. The capacity is in bytes and becomes sectors here.
std::vector<std::unique_ptr<DeltaFile>> GarnVolumes::OpenLinks(const Node& node) {
    std::vector<std::unique_ptr<DeltaFile>> links;
    for (const std::string& path : node.links) {
        links.push_back(DeltaFile::Open(path, node.capacity / sectorSize));
    }
    return links;
}

// What the links hold together for a grain of the uppermost one.
void GarnVolumes::Merge(const std::vector<std::unique_ptr<DeltaFile>>& links, uint64_t grain,
                        uint32_t grainSize, char* data) {
    memset(data, 0, grainSize * sectorSize);
    std::vector<char> part;
    // Goes upwards from the base, so that a higher link overwrites what lower ones gave. Sectors
    // that no link holds keep the zeros from above.
    for (const auto& link : links) {
        part.resize(link->grainSize * sectorSize);
        const uint64_t first = grain * grainSize;
        // The link's grain that `part` has now, so that each is read once and not for each sector.
        // Piece 1 of 128 sectors begins at sector 128; in a link with grains of 8 that needs
        // grains 16 to 31. The initial value matches no grain.
        uint64_t inPart = UINT64_MAX;
        bool isHeld = false;
        for (uint64_t sector = first; sector < first + grainSize; sector++) {
            const uint64_t theirs = sector / link->grainSize;
            if (theirs != inPart) {
                // A link may be shorter than the node; behind its end it holds nothing, and lower
                // links show through.
                isHeld = theirs < link->numGrains && link->Read(theirs, part.data());
                inPart = theirs;
            }
            if (isHeld) {
                memcpy(data + (sector - first) * sectorSize,
                       &part[sector % link->grainSize * sectorSize], sectorSize);
            }
        }
    }
}

uint32_t GarnVolumes::CreateNode(const std::string& driver, const void* request) {
    if (interfere && interfere(SYSCALL_MAKE_NODE) != 0) {
        return MLB_FAILURE;
    }
    if (driver == "cbt" || driver == "svm") {
        return CreateFront(driver, request);
    }
    if (driver != "deltadisks") {
        return MLB_NOT_FOUND;
    }
    // The new node's links may have changes that are still in another node's contents; they must
    // be in the files before these are merged. It also forgets deleted nodes, whose entry might
    // otherwise be replaced below with its changes unwritten.
    Settle();
    const auto* record = static_cast<const KernelNodeRequest*>(request);
    Node node;
    node.path = std::string(folder) + "/" + record->name;
    // A number and not the node's name, so that a node made again under an old name gets contents
    // of its own.
    node.contents = std::string(contentsFolder) + "/" + std::to_string(++mNumber);
    node.capacity = record->capacity;
    node.readOnly = record->readOnly != 0;
    for (uint32_t i = 0; i < record->numLinks; i++) {
        const std::string path = mKernel->FileOf(record->links[i].fileID);
        if (path.empty()) {
            return MLB_NOT_FOUND;
        }
        node.links.push_back(path);
    }
    if (fs::exists(node.path)) {
        return MLB_EXISTS;
    }
    WriteFile(node.contents, "");
    fs::resize_file(node.contents, node.capacity);
    fs::create_hard_link(node.contents, node.path);
    const auto links = OpenLinks(node);
    const File contents(node.contents);
    constexpr uint32_t pieceSectors = 128;
    const std::string zeros(pieceSectors * sectorSize, '\0');
    std::string data = zeros;
    for (uint64_t piece = 0; piece * data.size() < node.capacity; piece++) {
        Merge(links, piece, pieceSectors, data.data());
        // Pieces of zeros are left out, which keeps the file sparse. The last piece is cut at the
        // capacity: of 100 KiB, the second piece writes 36 KiB.
        if (data != zeros) {
            contents.Write(data.data(), std::min(data.size(), node.capacity - piece * data.size()),
                           piece * data.size());
        }
    }
    // What the links amount to now; WriteBack finds changes by comparing with it. It is behind a
    // pointer, so that WriteBack can renew it through a const Node.
    node.settled = std::make_shared<std::string>(ReadFile(node.contents));
    mNodes[node.path] = node;
    return MLB_OK;
}

// Needs at least one link. A changed sector brings its whole grain into the uppermost link,
// including what came from lower ones, because a grain that a link holds hides theirs entirely.
// Unchanged grains aren't written, so they don't become allocated.
void GarnVolumes::WriteBack(const Node& node) {
    if (node.readOnly || !fs::exists(node.links.back())) {
        return;
    }
    const std::unique_ptr<DeltaFile> top =
        DeltaFile::Open(node.links.back(), node.capacity / sectorSize);
    const std::string now = ReadFile(node.contents);
    const size_t grainSize = top->grainSize * sectorSize;
    for (uint64_t grain = 0; grain < top->numGrains; grain++) {
        // substr throws if it starts behind the end, so the start is held to the size; grains out
        // there compare as empty and equal.
        std::string data = now.substr(std::min(now.size(), grain * grainSize), grainSize);
        if (data != node.settled->substr(std::min(now.size(), grain * grainSize), grainSize)) {
            // The last grain may be cut off by the capacity, but Write takes a whole one, so the
            // rest is filled with zeros.
            data.resize(grainSize);
            top->Write(grain, data.data());
        }
    }
    *node.settled = now;
}

void GarnVolumes::Settle() {
    for (auto next = mNodes.begin(); next != mNodes.end();) {
        // Steps on before the node may be erased, which would invalidate an iterator that still
        // pointed to it.
        const auto node = next++;
        WriteBack(node->second);
        // Programs delete a node by removing its name. Its last writes have just been saved from
        // the contents, so these can go now.
        if (!fs::exists(node->second.path)) {
            fs::remove(node->second.contents);
            mNodes.erase(node);
        }
    }
}

int GarnVolumes::DeltaDisk(const Node& node, void* argument) {
    auto* request = static_cast<KernelDeltaDiskRequest*>(argument);
    if (request->operation != KERNEL_DELTA_COMBINE || request->combine.position == 0) {
        WriteBack(node);  // a combine that goes on has done so
    }
    const auto links = OpenLinks(node);
    // Requests count links from the uppermost: of four links, offset 0 is links[3] and offset 3 is
    // links[0]. The offset must be checked against the number of links first.
    const auto linkAt = [&](uint32_t offset) { return links[links.size() - 1 - offset].get(); };
    switch (request->operation) {
        case KERNEL_DELTA_COMBINE: {
            // These are copies, so `position` keeps its old value while the request is overwritten
            // with the answer below. As `level` is less than `topLink`, data goes from a higher
            // link to a lower one.
            const auto [level, topLink, position, moved] = request->combine;
            if (level >= topLink || topLink >= links.size()) {
                return EINVAL;
            }
            DeltaFile* from = linkAt(level);
            DeltaFile* to = linkAt(topLink);
            std::string data(from->grainSize * sectorSize, '\0');
            std::string target(to->grainSize * sectorSize, '\0');
            const uint64_t end = std::min(position + combineStep, from->numGrains);
            for (uint64_t grain = position; grain < end; grain++) {
                if (!from->Read(grain, data.data())) {
                    continue;
                }
                // One grain of the source may fill several of the target: with 128 sectors against
                // 8, it takes 16 writes. Those behind the target's end are left out.
                for (uint64_t i = 0; i < from->grainSize; i += to->grainSize) {
                    const uint64_t theirs = (grain * from->grainSize + i) / to->grainSize;
                    if (theirs < to->numGrains) {
                        memcpy(target.data(), &data[i * sectorSize], target.size());
                        to->Write(theirs, target.data());
                    }
                }
            }
            request->combine.moved = (end - position) * data.size();
            // The caller sends the request again with this position until it is UINT64_MAX. With
            // 100 grains and a step of 64, the first answer is 64 and the second the end. Grains
            // that were absent count as moved too.
            request->combine.position = end == from->numGrains ? UINT64_MAX : end;
            return 0;
        }
        case KERNEL_DELTA_ALLOCATED_GRAINS: {
            const auto [first, count, offset] = request->grains;
            if (offset >= links.size() || count > 32768) {
                return EINVAL;
            }
            DeltaFile* link = linkAt(offset);
            std::string data(link->grainSize * sectorSize, '\0');
            memset(request->data, 0, sizeof request->data);
            // Bits count from `first`, not from the start of the link: with `first` at 100, grain
            // 109 is bit 1 of byte 1. Grains behind the link's end stay 0.
            for (uint64_t i = 0; i < count && first + i < link->numGrains; i++) {
                if (link->Read(first + i, data.data())) {
                    request->data[i / 8] |= static_cast<uint8_t>(1 << i % 8);
                }
            }
            return 0;
        }
        case KERNEL_DELTA_SIZE:
            request->size = fs::file_size(node.links.back());
            return 0;
        default:
            return 0;
    }
}

int GarnVolumes::Ioctl(const std::string& path, uint32_t command, void* argument) {
    // Lets a test fail a command: a result other than 0 is returned as the error, and nothing is
    // carried out.
    const int refusal = interfere ? interfere(command) : 0;
    if (refusal != 0) {
        return refusal;
    }
    if (command == IOCTLCMD_GARN_CHANGE_TRACKING) {
        return TrackChanges(path, argument);
    }
    if (command == IOCTLCMD_GARN_MIRROR) {
        return Mirror(path, argument);
    }
    // Tracking and mirror commands were meant for the front itself and are dealt with above;
    // others go to the first file behind it. That may be a front or a delta disk's node in turn,
    // and `interfere` is asked again at each step.
    if (const auto front = mFronts.find(path); front != mFronts.end()) {
        return Ioctl(front->second.files[0], command, argument);
    }
    switch (command) {
        case IOCTLCMD_GARN_DISCONNECT_FH:
            return 0;
        case IOCTLCMD_GARN_DELTADISKS: {
            const auto node = mNodes.find(path);
            return node != mNodes.end() ? DeltaDisk(node->second, argument) : 0;
        }
        case IOCTLCMD_GARN_GET_FSTYPE:
            *static_cast<uint16_t*>(argument) = 0xF530;
            return 0;
        case IOCTLCMD_GARN_GET_MAX_FILE_SIZE:
            *static_cast<uint64_t*>(argument) = uint64_t{64} << 40;
            return 0;
        case IOCTLCMD_GARN_QUERY_VIRTUALDISK: {
            auto* query = static_cast<KernelVirtualDiskQuery*>(argument);
            const std::string file = path + "/" + query->name;
            if (!fs::exists(file)) {
                return ENOENT;
            }
            // A file whose type was never set counts as thin.
            const auto type = fileTypes.find(file);
            const uint32_t set = type != fileTypes.end() ? type->second : KERNEL_FILE_THIN;
            query->allocType = set == KERNEL_FILE_THIN           ? 2
                               : set == KERNEL_FILE_ZEROED_THICK ? 1
                                                                 : 0;
            return 0;
        }
        case IOCTLCMD_GARN_QUERY_RAW_DISK: {
            auto* query = static_cast<KernelRawDiskQuery*>(argument);
            std::error_code error;
            for (const auto& disk : fs::directory_iterator(disksFolder, error)) {
                // Compares the files and not their names, so a mapping is recognised wherever it
                // was put. If there is no folder of disks, the loop has nothing to go through and
                // the answer is ENOTTY.
                if (fs::equivalent(disk.path(), path + "/" + query->name, error)) {
                    memset(query->deviceInfo, 'i', sizeof query->deviceInfo);
                    strcpy(query->deviceID, disk.path().filename().c_str());
                    return 0;
                }
            }
            return ENOTTY;
        }
        case IOCTLCMD_GARN_SET_FILE_TYPE:
            fileTypes[path] = *static_cast<uint32_t*>(argument);
            return 0;
        case IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT: {
            if (mNodes.count(path) != 0) {
                return ENOTTY;
            }
            auto* layout = static_cast<KernelPhysicalLayout*>(argument);
            const File file(path);
            const auto size = static_cast<off_t>(fs::file_size(path));
            const auto offset = static_cast<off_t>(layout->offset);
            if (offset >= size) {
                return EINVAL;
            }
            // Gives the offset itself if there is data, or else where the next data begins: with
            // data from 64 KiB on, offset 0 yields a hole of 65536 bytes. If only a hole follows,
            // lseek fails with -1, and the hole reaches to the end of the file.
            const off_t data = lseek(file.descriptor(), offset, SEEK_DATA);
            const bool isHole = data != offset;
            const off_t end = isHole ? data : lseek(file.descriptor(), offset, SEEK_HOLE);
            layout->place = 2;  // the volume itself
            layout->length = static_cast<uint64_t>((end < 0 ? size : end) - offset);
            layout->isHole = isHole;
            return 0;
        }
        case IOCTLCMD_GARN_GET_UNIQUE_BLOCKS: {
            const File file(path);
            auto* request = static_cast<KernelUniqueBlocks*>(argument);
            const File other(mKernel->FileOf(request->otherFile));
            constexpr uint64_t block = 4096;
            const uint32_t count = 100;
            request->bytesPerBit = block;
            request->numBits = count;
            std::string ours(block, '\0');
            std::string theirs = ours;
            // Bit i tells whether the block at offset + i * 4096 differs, so a request covers
            // 409600 bytes. Behind both files' ends zeros meet zeros and count as equal. Bits are
            // only set, so the caller has to clear them before.
            for (uint32_t i = 0; i < count; i++) {
                file.Read(ours.data(), block, request->offset + i * block);
                other.Read(theirs.data(), block, request->offset + i * block);
                if (ours != theirs) {
                    request->bits[i / 8] |= static_cast<uint8_t>(1 << i % 8);
                }
            }
            return 0;
        }
        case IOCTLCMD_GARN_SHRINK_DISK:
            return 0;
        case IOCTLCMD_GARN_BLOCK_UNMAP: {
            const File file(path);
            auto* request = static_cast<KernelUnmapRequest*>(argument);
            request->numUnmapped = request->numUnits;
            // The range then reads as zeros and shows up as a hole in the layout. Linux demands
            // FALLOC_FL_KEEP_SIZE along with punching, so the file's size stays the same.
            return Errno(fallocate(file.descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE,
                                   static_cast<off_t>(request->firstUnit * sectorSize),
                                   static_cast<off_t>(request->numUnits * sectorSize)) != 0);
        }
        case IOCTLCMD_GARN_CONVERT_ALLOCATION: {
            auto* request = static_cast<KernelConversion*>(argument);
            // Reports all sectors as converted at once; the file itself isn't touched.
            request->numConverted = request->numSectors;
            return 0;
        }
        default:
            return ENOTTY;
    }
}
