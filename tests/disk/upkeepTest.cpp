// What open disks tell about their data, and what gives room back.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <filesystem>
#include <thread>

#include "base/bitVector.h"
#include "base/isZeroInt.h"
#include "disk/extentInt.h"
#include "object/objLib.h"
#include "support/diskFixture.h"
#include "support/testAIOMgr.h"

namespace {

// Counted in sectors. 20000 is no multiple of 64 or 128, so with those grains the last one is cut
// short (20000 = 156 * 128 + 32), while grains of 8, 16 and 32 fit exactly.
constexpr uint64_t capacity = 20000;

class UpkeepTest : public DiskTest {
protected:
    std::string Path(const std::string& name) {
        return folder / name + ".qld";
    }
};

// Writes to random places, and says which grains that has touched.
std::vector<bool> Scatter(DiskLibHandle disk, uint64_t grain, int count) {
    // Rounded up so that a partial last grain has its own entry: with grains of 128 sectors the
    // disk needs 157.
    std::vector<bool> touched((capacity + grain - 1) / grain);
    std::mt19937_64 random(7);
    // The bytes aren't zero, so what counts as touched doesn't hang on how a disk treats zeros.
    const std::vector<uint8_t> data(100 * DISKLIB_SECTOR_SIZE, 0x5A);
    for (int i = 0; i < count; i++) {
        const uint64_t length = 1 + random() % 100;
        // The start stays below capacity - length, so no write passes the end of the disk.
        const uint64_t start = random() % (capacity - length);
        EXPECT_DISK_OK(DiskLib_Write(disk, start, length, data.data(), nullptr, nullptr));
        for (uint64_t sector = start; sector < start + length; sector++) {
            touched[sector / grain] = true;
        }
    }
    return touched;
}

// Compares the library's answer with what Scatter noted, for chunks smaller and larger than a
// grain. The split size 4096 is a multiple of its grain 16, so grains counted from the start of
// the disk are also grains of the extents. A split size without that property would make the
// expected bits wrong.
TEST_F(UpkeepTest, AllocatedChunksAreWhatWasWritten) {
    const struct {
        DiskLibCreateType type;
        uint64_t grain;
        uint64_t splitSize;
    } kinds[] = {
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 128, 0},
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 8, 0},
        {DISKLIB_CREATE_TWOGB_SPARSE, 16, 4096},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.grain);
        const std::string path = Path("disk" + std::to_string(kind.grain));
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        param.grainSize = kind.grain;
        param.splitSize = kind.splitSize;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path);
        const std::vector<bool> touched = Scatter(disk, kind.grain, 30);
        for (const uint64_t chunk : {1, 8, 64, 128, 256, 4096}) {
            for (const uint64_t from : {0, 3, 77}) {
                const uint64_t start = from * chunk;
                // This skips one pair: 77 * 4096 lies beyond the disk. 77 * 256 = 19712 is still
                // inside and leaves 288 sectors.
                if (start >= capacity) {
                    continue;
                }
                SCOPED_TRACE(std::to_string(chunk) + " from " + std::to_string(start));
                // Asks for more chunks than there are. The call has to lower the count to those up
                // to the end, a partial last one included: for chunks of 256 from 19712 that is
                // (288 + 255) / 256 = 2.
                uint64_t count = UINT64_MAX;
                BitVector* chunks = nullptr;
                ASSERT_DISK_OK(DiskLib_GetAllocatedChunks(disk, 0, 1, chunk, start, 0, nullptr,
                                                          nullptr, &count, &chunks));
                ASSERT_EQ(count, (capacity - start + chunk - 1) / chunk);
                for (uint64_t i = 0; i < count; i++) {
                    const uint64_t first = start + i * chunk;
                    const uint64_t end = std::min(first + chunk, capacity);
                    bool expected = false;
                    // One written grain is enough to make a chunk that overlaps it allocated. With
                    // grains of 128, the chunk of 8 at sector 24 looks at grain 0 alone, and the
                    // chunk of 256 at sector 768 looks at grains 6 and 7.
                    for (uint64_t g = first / kind.grain; g * kind.grain < end; g++) {
                        expected |= touched[g];
                    }
                    ASSERT_EQ(BitVector_GetBit(chunks, i), expected) << "chunk " << i;
                }
                BitVector_Free(chunks);
            }
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// What can be done to a disk without changing what it holds.
struct Upkeep {
    const char* name;
    DiskLibError (*run)(DiskLibHandle disk, DiskLibProgressFunc progress, void* data);
    // Picks the size check: either the grains of zeros must be gone afterwards, or the files
    // merely must not have grown.
    bool dropsZeros;
};

// With the mode as a template argument, each mode is a plain function. It fits the pointer in
// Upkeep and can be compared with it, which is how a test recognizes the entry that shrinks in
// place.
template <uint32_t mode>
DiskLibError Shrink(DiskLibHandle disk, DiskLibProgressFunc progress, void* data) {
    return DiskLib_Shrink(disk, progress, data, nullptr, nullptr, mode, nullptr);
}

constexpr Upkeep upkeeps[] = {
    {"defragment",
     [](DiskLibHandle disk, DiskLibProgressFunc progress, void* data) {
         return DiskLib_Defragment(disk, progress, data, nullptr);
     },
     false},
    {"shrink", Shrink<0>, true},
    {"shrink in place", Shrink<1>, true},
};

// Leaves old data and zeros in many places.
void Use(DiskLibHandle disk, DiskModel* model) {
    // The random writes come first, so that the zeros below can land on grains that already hold
    // data.
    model->WriteRandomly(disk, 60);
    std::mt19937_64 random(3);
    const uint64_t sectors = model->data.size() / DISKLIB_SECTOR_SIZE;
    for (int i = 0; i < 6; i++) {
        // From 300 to 1199 sectors. Even 300 sectors from an odd place cover a whole grain of 128.
        // The model must have at least 1200 sectors, or the remainder below could be taken of zero
        // or a wrapped number.
        const uint64_t length = 300 + random() % 900;
        const uint64_t start = random() % (sectors - length);
        // The model is zeroed first and the disk then written from the model's own bytes, so both
        // get the same data.
        uint8_t* piece = model->data.data() + start * DISKLIB_SECTOR_SIZE;
        std::fill_n(piece, length * DISKLIB_SECTOR_SIZE, 0);
        ASSERT_DISK_OK(DiskLib_Write(disk, start, length, piece, nullptr, nullptr));
    }
}

// Adds up file lengths, holes included, and not the blocks in use. Subfolders aren't entered.
// Files of other disks in the folder count too, so two sums can be compared only if those files
// stayed the same.
uint64_t FileSizes(const std::filesystem::path& folder) {
    uint64_t sum = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        sum += file.is_regular_file() ? file.file_size() : 0;
    }
    return sum;
}

// How much a disk takes whose file was written once, from the start to the end.
uint64_t SmallestSize(const DiskModel& model, uint64_t grain) {
    const uint64_t grainBytes = grain * DISKLIB_SECTOR_SIZE;
    uint64_t size = 0;
    for (uint64_t start = 0; start < model.data.size(); start += grainBytes) {
        const uint64_t bytes = std::min<uint64_t>(grainBytes, model.data.size() - start);
        // A grain with a single byte other than zero counts in full, and so does a short last one:
        // with grains of 128 it holds 32 sectors of the disk but adds 128. The sum leaves out what
        // an empty disk takes, which the caller has to add.
        size += IsZero(&model.data[start], bytes) ? 0 : grainBytes;
    }
    return size;
}

// Each round fills a new disk, works on it, compares it while it is open, writes on, and compares
// again after closing and reopening. The second comparison matters because an open disk could
// answer from memory what its files don't hold.
TEST_F(UpkeepTest, KeepsEveryByteAndGivesRoomBack) {
    const struct {
        const char* name;
        DiskLibCreateType type;
        uint64_t grain;
        uint64_t splitSize;
        bool encrypted;
    } kinds[] = {
        {"mono", DISKLIB_CREATE_MONOLITHIC_SPARSE, 128, 0, false},
        {"monoEncrypted", DISKLIB_CREATE_MONOLITHIC_SPARSE, 16, 0, true},
        {"split", DISKLIB_CREATE_TWOGB_SPARSE, 8, 5000, false},
        {"splitEncrypted", DISKLIB_CREATE_TWOGB_SPARSE, 64, 5120, true},
    };
    for (const auto& kind : kinds) {
        for (const Upkeep& upkeep : upkeeps) {
            SCOPED_TRACE(std::string(kind.name) + ", " + upkeep.name);
            // The works on one kind share this path, which is possible because each round unlinks
            // its disk at the end.
            const std::string path = Path(kind.name);
            DiskLibCreateParam param = Param(kind.type, path, capacity);
            param.grainSize = kind.grain;
            param.splitSize = kind.splitSize;
            if (kind.encrypted) {
                Encrypt(&param);
            }
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
            KeySafeUserRing* keys = kind.encrypted ? ring : nullptr;
            // Taken before there is any data, this is what the files need by themselves. The size
            // expected after shrinking is built on it.
            const uint64_t emptySize = FileSizes(folder.path());
            DiskLibHandle disk = Open(path, OPEN_LOCK, keys);
            DiskModel model(capacity, 5);
            Use(disk, &model);
            const uint64_t usedSize = FileSizes(folder.path());

            ASSERT_DISK_OK(upkeep.run(disk, nullptr, nullptr));
            model.ExpectEqual(disk);
            if (upkeep.dropsZeros) {
                EXPECT_LT(FileSizes(folder.path()), usedSize);
                EXPECT_NEAR(FileSizes(folder.path()), emptySize + SmallestSize(model, kind.grain),
                            1024);
            } else {
                // Starts at the worst value, so that a call that leaves the variable alone can't
                // pass for a result of 0.
                uint32_t fragmentation = 100;
                EXPECT_DISK_OK(DiskLib_GetFragmentation(disk, &fragmentation));
                EXPECT_EQ(fragmentation, 0U);
                EXPECT_LE(FileSizes(folder.path()), usedSize);
            }
            // The disk goes on as if nothing had been.
            EXPECT_DISK_OK(DiskLib_DBSet(disk, "after", upkeep.name));
            // New writes must find their way into the files that are in use after the work. The
            // comparison after reopening would show writes that went to a replaced file.
            model.WriteRandomly(disk, 30);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            ExpectSound(path, keys);
            disk = Open(path, OPEN_LOCK, keys);
            model.ExpectEqual(disk);
            char* value = nullptr;
            EXPECT_DISK_OK(DiskLib_DBGet(disk, "after", &value));
            EXPECT_STREQ(value, upkeep.name);
            free(value);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
            // A leftover of the work would show here, and it would also spoil the sizes measured
            // in the next round.
            EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
        }
    }
}

// Disks that describe themselves inside the file that is replaced.
TEST_F(UpkeepTest, DescriptorsInsideTheFileStay) {
    DiskLibExtentCreateParam extent = {};
    const struct {
        const char* name;
        DiskLibCreateType type;
        bool inOrder;
        // What shrinking in place answers for this kind; the other two works must succeed for all
        // three. Even a refusal is followed by the full comparison, since it must not have changed
        // the data.
        DiskLibError inPlace;
    } kinds[] = {
        {"embedded", DISKLIB_CREATE_CUSTOM, false, DISKLIB_SUCCESS},
        {"stream", DISKLIB_CREATE_STREAM_OPTIMIZED, true, DISKLIB_INVAL},
        {"legacy", DISKLIB_CREATE_LEGACY_SPARSE, false, DISKLIB_INVAL},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.name);
        std::string path = Path(kind.name);
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        param.adapterType = DISKLIB_ADAPTER_BUSLOGIC;
        if (kind.type == DISKLIB_CREATE_CUSTOM) {
            // The extent points into the buffer of path, and param points to the extent. Neither
            // may change or go away before DiskLib_Create has returned.
            extent.backingFile = path.data();
            extent.perm = EXTENT_RW;
            extent.length = capacity;
            extent.extentType = EXTENT_SPARSE;
            extent.sparse.grainSize = 32;
            extent.sparse.sparseLegacyType = SPARSE_KIND_NEW;
            extent.sparse.embeddedDescSize = 20;
            ASSERT_DISK_OK(DiskLib_CreateObjExtParams(path.c_str(), kind.type, OBJ_TYPE_FILE,
                                                      nullptr, nullptr, &extent.objParams));
            param.fileName = nullptr;
            param.numExtents = 1;
            param.extents = &extent;
            param.descriptorCreateType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        ObjLib_FreeExtParams(&extent.objParams);
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        DiskLibInfo* before = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &before));
        // The size comes from the disk itself, so the model fits even if the disk reports another
        // capacity than the one asked for.
        DiskModel model(before->capacity, 5);
        if (kind.inOrder) {
            // A stream-optimized disk is written from start to end, so Use, which jumps about and
            // overwrites, would not suit it.
            model.WriteInOrder(disk);
        } else {
            Use(disk, &model);
        }
        for (const Upkeep& upkeep : upkeeps) {
            SCOPED_TRACE(upkeep.name);
            // One entry is set before the work and one after it. The first shows that the
            // descriptor was carried over, the second that later changes go to the file that is
            // now in use. Both are read back after reopening.
            EXPECT_DISK_OK(DiskLib_DBSet(disk, "toolsVersion", "77"));
            EXPECT_EQ(upkeep.run(disk, nullptr, nullptr),
                      upkeep.run == Shrink<1> ? kind.inPlace : DISKLIB_SUCCESS);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_DBSet(disk, "virtualHWVersion", "5"));
            EXPECT_DISK_OK(DiskLib_Close(disk));
            ExpectSound(path, nullptr);
            // The disk stays open for the next work, so the works pile up on one disk. The last
            // handle is closed after the loop.
            disk = Open(path);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            uint32_t tools = 0;
            uint32_t hardware = 0;
            EXPECT_TRUE(DiskLib_DBGetUint32(disk, "toolsVersion", &tools));
            EXPECT_TRUE(DiskLib_DBGetUint32(disk, "virtualHWVersion", &hardware));
            EXPECT_EQ(tools, 77U);
            EXPECT_EQ(hardware, 5U);
            DiskLibInfo* after = nullptr;
            EXPECT_DISK_OK(DiskLib_GetInfo(disk, &after));
            EXPECT_EQ(after->createType, before->createType);
            EXPECT_EQ(after->extentValue, before->extentValue);
            DiskLib_FreeInfo(after);
        }
        DiskLib_FreeInfo(before);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// Where a child has no data of its own, a read goes on to the parent. Grains of zeros therefore
// can't simply be forgotten when the child shrinks: they may give up their room, but must go on
// hiding the parent.
TEST_F(UpkeepTest, AChildHidesItsParentWhereItHoldsZeros) {
    const std::string basePath = Path("base");
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, basePath, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(basePath);
    DiskModel model(capacity, 6);
    model.WriteRandomly(disk, 100);
    const std::string path = Path("child");
    DiskLibCreateParam childParam = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &childParam));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &childParam, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = Open(path, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 5);
    // The parent was written at random places, so these zeros may cover data of it that must stay
    // hidden.
    std::fill(model.data.begin(), model.data.begin() + 1000 * DISKLIB_SECTOR_SIZE, 0);
    ASSERT_DISK_OK(DiskLib_Write(disk, 0, 1000, model.data.data(), nullptr, nullptr));
    // The parent's files are in this sum and in the later one. They aren't written in between, so
    // the difference is the child's alone.
    const uint64_t usedSize = FileSizes(folder.path());
    // Shrinking in place is refused for a child. The copying mode below must work even though the
    // parent isn't open then.
    EXPECT_EQ(Shrink<1>(disk, nullptr, nullptr), DISKLIB_INVAL);
    // Opened alone, it is still a child.
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(path);
    ASSERT_NE(disk, nullptr);
    ASSERT_DISK_OK(Shrink<0>(disk, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // More than 800 of the 1000 sectors of zeros must have left the files.
    EXPECT_LT(FileSizes(folder.path()), usedSize - 800 * DISKLIB_SECTOR_SIZE);

    disk = Open(path, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    // The first round looks at what the shrinking left, the second at what a defragmentation made
    // of it.
    for (const int round : {1, 2}) {
        SCOPED_TRACE(round);
        model.ExpectEqual(disk);
        uint64_t count = 1000;
        BitVector* chunks = nullptr;
        ASSERT_DISK_OK(
            DiskLib_GetAllocatedChunks(disk, 0, 1, 1, 0, 0, nullptr, nullptr, &count, &chunks));
        // The first 1000 sectors take hardly any room now, yet they must all be reported as
        // allocated, because the child still decides what is read there.
        EXPECT_TRUE(BitVector_IsOne(chunks));
        BitVector_Free(chunks);
        ASSERT_DISK_OK(DiskLib_Defragment(disk, nullptr, nullptr, nullptr));
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
    ExpectSound(path, nullptr);
}

// A grain can be dropped only if all chunks that overlap it are marked, for the rest of it would
// be lost too. With grains of 64 and chunks of 16 that takes four chunks, or five where a grain
// doesn't start on a chunk.
TEST_F(UpkeepTest, OnlyWholeGrainsAreInvalidated) {
    constexpr uint64_t grain = 64;
    constexpr uint64_t chunk = 16;
    // 5001 = 78 * 64 + 9, so each full extent ends in a grain of 9 sectors, and the grains of the
    // later extents are out of step with the chunks. A split size of 0 is treated below as one
    // extent.
    for (const uint64_t splitSize : {uint64_t{0}, uint64_t{5001}}) {
        SCOPED_TRACE(splitSize);
        const std::string path = Path("disk" + std::to_string(splitSize));
        DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, capacity);
        param.grainSize = grain;
        param.splitSize = splitSize;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path);
        DiskModel model(capacity, 8);
        for (int i = 0; i < 30; i++) {
            model.WriteRandomly(disk, 20, 1000);
        }
        const uint64_t usedSize = FileSizes(folder.path());
        // More bits than the disk has chunks, and some of them for parts of grains.
        BitVector* chunks = BitVector_SafeAlloc(2 * capacity / chunk);
        std::mt19937_64 random(4);
        for (int i = 0; i < 40; i++) {
            BitVector_SetExtent(chunks, random() % (capacity / chunk), 1 + random() % 20, true);
        }
        // Sets bits 1243 to 2492: the last seven chunks of the disk and many beyond its end, which
        // the call has to put up with.
        BitVector_SetExtent(chunks, capacity / chunk - 7, capacity / chunk, true);
        EXPECT_DISK_OK(DiskLib_InvalidateSectorChunks(disk, 0, 1, nullptr, nullptr, chunk, chunks));
        EXPECT_LT(FileSizes(folder.path()), usedSize);
        std::vector<uint8_t> back(grain * DISKLIB_SECTOR_SIZE);
        for (uint64_t start = 0, length; start < capacity; start += length) {
            const uint64_t inExtent = splitSize != 0 ? start % splitSize : start;
            const uint64_t extentEnd = splitSize != 0 ? start - inExtent + splitSize : capacity;
            // Goes through the disk by the grains of each extent. With extents of 5001, the piece
            // at 4992 has 9 sectors, and the next one starts at 5001 as the first grain of the
            // second extent.
            length = std::min({grain, capacity - start, extentEnd - start});
            const uint64_t bytes = length * DISKLIB_SECTOR_SIZE;
            bool marked = true;
            // Begins with the chunk that holds the first sector. The grain at 5001 needs chunks
            // 312 to 316, since it reaches from 5001 to 5064.
            for (uint64_t i = start / chunk; i * chunk < start + length; i++) {
                marked &= BitVector_GetBit(chunks, i);
            }
            ASSERT_DISK_OK(DiskLib_Read(disk, start, length, back.data(), nullptr, nullptr));
            // Grains that lie across the library's own units may stay.
            const bool kept =
                memcmp(back.data(), &model.data[start * DISKLIB_SECTOR_SIZE], bytes) == 0;
            const bool dropped = IsZero(back.data(), bytes);
            // A grain with an unmarked chunk must be unchanged. A fully marked one must read as
            // zeros, except that with split extents it may also have kept its old bytes, but not a
            // mixture.
            ASSERT_TRUE(marked ? dropped || (kept && splitSize != 0) : kept) << start;
        }
        BitVector_Free(chunks);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        ExpectSound(path, nullptr);
    }
}

// Writes that come during the work wait for it or are in the new file too; reads go on.
TEST_F(UpkeepTest, OthersUseTheDiskMeanwhile) {
    // The disks reach this object through TestAIOMgr::name, so it has to live until they are
    // closed.
    const TestAIOMgr manager;
    for (const char* managerName : {"Simple", TestAIOMgr::name}) {
        const std::string path = Path(managerName);
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, path, capacity);
        param.grainSize = 16;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = OPEN_LOCK;
        request.aioMgrName = managerName;
        DiskLibHandle disk = nullptr;
        ASSERT_DISK_OK(DiskLib_OpenEx(&request, &disk));
        DiskModel model(capacity, 5);
        Use(disk, &model);
        for (const Upkeep& upkeep : upkeeps) {
            SCOPED_TRACE(std::string(managerName) + ", " + upkeep.name);
            std::atomic<bool> done = false;
            // While this thread runs, it alone uses the model, which has no lock. The main thread
            // compares only after the join.
            std::thread writer([&] {
                while (!done) {
                    model.WriteRandomly(disk, 3);
                    model.ExpectEqual(disk);
                }
            });
            std::thread asker([&] {
                while (!done) {
                    uint32_t fragmentation = 0;
                    EXPECT_DISK_OK(DiskLib_GetFragmentation(disk, &fragmentation));
                    EXPECT_DISK_OK(DiskLib_DBSet(disk, "key", "value"));
                    EXPECT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
                }
            });
            for (int i = 0; i < 10; i++) {
                // An assertion that left the test here would destroy running threads, which ends
                // the whole program, so failures are only noted.
                EXPECT_DISK_OK(upkeep.run(disk, nullptr, nullptr));
            }
            // Has to come before the joins, as both loops run until they see it.
            done = true;
            writer.join();
            asker.join();
            model.ExpectEqual(disk);
        }
        EXPECT_DISK_OK(DiskLib_Close(disk));
        ExpectSound(path, nullptr);
        disk = Open(path);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// A copy needs as much room as the file, or another folder that has it: on another volume, since
// folders of one volume share their room.
TEST_F(UpkeepTest, TheCopyGoesWhereThereIsRoom) {
    std::string other = "/dev/shm/quellixer-XXXXXX";
    if (mkdtemp(other.data()) == nullptr) {
        GTEST_SKIP() << "no second volume";
    }
    // The test needs a volume with clearly less room than the one of the test folder. If the
    // difference is 2 GiB or less, only the cleanup below is done.
    const uint64_t room = std::filesystem::space(other).available;
    const uint64_t roomHere = std::filesystem::space(folder.path()).available;
    constexpr uint64_t margin = uint64_t{1} << 30;
    if (room + 2 * margin < roomHere) {
        const std::string path = other + "/disk.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, path, capacity);
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskModel model(capacity, 2);
        DiskLibHandle disk = Open(path);
        model.WriteRandomly(disk, 30);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Rounds to a whole GiB above the free room: 3.5 GiB free gives a file of 4 GiB. It is at
        // most 1 GiB more than the room, so it still fits into the test folder. The added part is
        // a hole and takes no blocks.
        std::filesystem::resize_file(other + "/disk-s001.qld", (room + margin) / margin * margin);

        disk = Open(path);
        EXPECT_EQ(DiskLib_Defragment(disk, nullptr, nullptr, nullptr), DISKLIB_NOSPACE);
        // Another folder is no help if it is on the same full volume. Both refusals must leave the
        // disk as it was.
        EXPECT_EQ(DiskLib_Defragment(disk, nullptr, nullptr, other.c_str()), DISKLIB_NOSPACE);
        model.ExpectEqual(disk);
        const std::string alternate = folder.path();
        EXPECT_DISK_OK(DiskLib_Defragment(disk, nullptr, nullptr, alternate.c_str()));
        // The other folder is only a stopover: the result must be back beside the disk and the
        // copy gone.
        EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
        model.ExpectEqual(disk);
        model.WriteRandomly(disk, 10);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // The file had at least 1 GiB before, so this shows that the grown part went away.
        EXPECT_LT(FileSizes(other), 2 * capacity * DISKLIB_SECTOR_SIZE);
        disk = Open(path);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    std::filesystem::remove_all(other);
}

// Counts a disk's requests, and lets something happen at one of them.
struct Trap {
    std::function<AIOMgrError()> action;
    bool countsReads;
    // INT_MAX stands for a trap that isn't set. Tests set it after opening and lift it before they
    // compare or close, so that only requests made during the work count. It is atomic because
    // requests may come from several threads.
    std::atomic<int> left = INT_MAX;

    AIOMgrError operator()(const TestRequest& request) {
        // Requests that don't count leave the number alone. With 3 left, the third counted request
        // runs the action; later ones go below zero and pass, so it springs once.
        return (request.write || countsReads) && --left == 0 ? action() : AIOMGR_SUCCESS;
    }
};

void RepairIfNeeded(const std::string& path) {
    DiskLibCheckResults* results = nullptr;
    ASSERT_DISK_OK(DiskLib_Check(path.c_str(), nullptr, &results));
    // A disk in need of repair is acceptable here, one beyond repair is not.
    if (results->needsRepair) {
        EXPECT_FALSE(results->unrepairable);
        EXPECT_DISK_OK(DiskLib_Repair(path.c_str(), nullptr, results));
    }
    DiskLib_CheckResultsFree(results);
}

// A small disk that is used, worked on up to some request, mended if need be and compared.
class BrokenUpkeepTest : public UpkeepTest {
protected:
    static constexpr uint64_t smallCapacity = 3000;

    void SetUp() override {
        // Set before the disk is created, so that the creation already goes by it.
        diskLibMiscOptions.numGTEsPerGT = 128;
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, path, smallCapacity);
        param.grainSize = 8;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    }

    // Gives null after noting a failure, so callers that go on with the disk have to check for it.
    DiskLibHandle OpenWith(const char* manager) {
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = OPEN_LOCK | OPEN_NO_LOCK_RETRY;
        request.aioMgrName = manager;
        DiskLibHandle disk = nullptr;
        EXPECT_DISK_OK(DiskLib_OpenEx(&request, &disk));
        return disk;
    }

    void WriteMore() {
        DiskLibHandle disk = OpenWith(nullptr);
        ASSERT_NE(disk, nullptr);
        // Comparing before writing makes this the check of the previous round as well: what that
        // round left must equal the model. That is why tests call it once more after their last
        // round.
        model.ExpectEqual(disk);
        model.WriteRandomly(disk, 20, 200);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    const std::string path = Path("disk");
    DiskModel model{smallCapacity, 9};
};

TEST_F(BrokenUpkeepTest, AFailureAtAnyStepLeavesTheDiskWhole) {
    for (const Upkeep& upkeep : upkeeps) {
        DiskLibError error = DISKLIB_INVAL;
        // Each request up to the tenth gets its turn, then the gaps grow: 10, 12, 14. The loop
        // ends with the first run that succeeds, usually because it needs fewer requests than the
        // step.
        for (int step = 1; !DiskLibOk(error); step += 1 + step / 10) {
            SCOPED_TRACE(std::string(upkeep.name) + ", request " + std::to_string(step));
            WriteMore();
            Trap trap = {[] { return AIOMgr_MakeError(AIOMGR_ERRNO, EIO); }, true};
            // Passed by reference, so that setting the trap later reaches the manager.
            const TestAIOMgr manager(std::ref(trap));
            DiskLibHandle disk = OpenWith(TestAIOMgr::name);
            ASSERT_NE(disk, nullptr);
            trap.left = step;
            error = upkeep.run(disk, nullptr, nullptr);
            EXPECT_TRUE(trap.left <= 0 || DiskLibOk(error));
            // Otherwise the reads of the comparison could spring the trap.
            trap.left = INT_MAX;
            model.ExpectEqual(disk);
            DiskLib_Close(disk);
            EXPECT_FALSE(std::filesystem::exists(path + diskLibMiscOptions.tmpSuffix));
            RepairIfNeeded(path);
            // Assertions inside the helpers leave just the helper. This one ends the test, so that
            // later rounds don't build on a broken disk.
            ASSERT_FALSE(HasFailure());
        }
    }
    WriteMore();
}

TEST_F(BrokenUpkeepTest, ACrashAtAnyStepLosesNothing) {
    for (const Upkeep& upkeep : upkeeps) {
        int status = SIGKILL;
        // A process killed by a signal without a core dump has the signal's number as its status,
        // so the loop goes on while children are killed. It ends once one finishes its work before
        // the given request.
        for (int step = 1; status == SIGKILL; step += 1 + step / 20) {
            SCOPED_TRACE(std::string(upkeep.name) + ", request " + std::to_string(step));
            WriteMore();
            const pid_t child = fork();
            if (child == 0) {
                // Reads aren't counted: dying at one leaves the files as the writes before it left
                // them.
                Trap trap = {[] { return static_cast<AIOMgrError>(raise(SIGKILL)); }, false};
                const TestAIOMgr manager(std::ref(trap));
                DiskLibHandle disk = OpenWith(TestAIOMgr::name);
                trap.left = step;
                const DiskLibError error = upkeep.run(disk, nullptr, nullptr);
                trap.left = INT_MAX;
                DiskLib_Close(disk);
                // The child has to end here and not return into the test. _exit also skips the
                // exit handlers and buffered output it inherited from the parent.
                _exit(DiskLibOk(error) ? 0 : 1);
            }
            ASSERT_EQ(waitpid(child, &status, 0), child);
            ASSERT_TRUE(status == 0 || status == SIGKILL) << status;
            RepairIfNeeded(path);
            ASSERT_FALSE(HasFailure());
        }
    }
    WriteMore();
}

TEST_F(BrokenUpkeepTest, ACancelLeavesTheDiskWhole) {
    for (const Upkeep& upkeep : upkeeps) {
        DiskLibError error = DISKLIB_CANCELLED;
        // The number of progress calls that are answered with "go on" before one says stop. At 0
        // the very first call cancels.
        for (int calls = 0; error == DISKLIB_CANCELLED; calls += 1 + calls / 5) {
            SCOPED_TRACE(std::string(upkeep.name) + ", call " + std::to_string(calls));
            WriteMore();
            DiskLibHandle disk = OpenWith(nullptr);
            ASSERT_NE(disk, nullptr);
            int left = calls;
            const DiskLibProgressFunc progress = [](void* data, uint64_t done, uint64_t total) {
                EXPECT_LE(done, total);
                // With 2 left, the calls return true, true and false, and the number ends at -1.
                // It is below zero exactly when some call asked to stop, which the check of the
                // error relies on.
                return (*static_cast<int*>(data))-- > 0;
            };
            error = upkeep.run(disk, progress, &left);
            EXPECT_EQ(error, left < 0 ? DISKLIB_CANCELLED : DISKLIB_SUCCESS);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            EXPECT_FALSE(std::filesystem::exists(path + diskLibMiscOptions.tmpSuffix));
            // Unlike a failure or a crash, a cancel may not even leave something to repair.
            ExpectSound(path, nullptr);
        }
    }
}

}  // namespace
