// Images of other programs, as disks.
#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "extent/vpcUtil.h"
#include "support/diskFixture.h"
#include "support/images.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr DiskLibOpenFlags reading = OPEN_LOCK | OPEN_PARENT | OPEN_RDONLY;

class ImagesTest : public DiskTest {
protected:
    // Random data for the blocks, and what the image should read as over the parent's data.
    ImageShape Shape(uint64_t sectors, std::vector<Block> blocks, uint64_t blockSize,
                     const std::vector<uint8_t>* parent = nullptr) {
        // All sectors get random data, even those that the image won't hold, so a reader that
        // takes a sector from the wrong place gets noise instead of plausible zeros. The result
        // for a reader goes to the expected member, which the next call overwrites. Callers
        // therefore copy it before making a child, and the parent passed in must be such a copy.
        ImageShape shape;
        shape.blocks = std::move(blocks);
        shape.data.resize(sectors * sectorSize);
        for (uint8_t& byte : shape.data) {
            byte = static_cast<uint8_t>(random());
        }
        expected = shape.data;
        for (uint64_t i = 0; i < sectors; i++) {
            const uint64_t place = i * sectorSize;
            // Needs an entry for the last block too, even if the disk ends within it. With blocks
            // of 63 sectors, sector 70 is number 7 of block 1.
            const Block block = shape.blocks[place / blockSize];
            const bool held =
                block == Block::Whole ||
                (block == Block::Partial && ImageShape::IsPartOf(place % blockSize / sectorSize));
            // What isn't held shows the parent's data, except in a zero block, which hides the
            // parent. Without a parent it reads as zeros.
            if (!held && block != Block::Zero && parent != nullptr) {
                memcpy(&expected[place], &(*parent)[place], sectorSize);
            } else if (!held) {
                memset(&expected[place], 0, sectorSize);
            }
        }
        return shape;
    }

    void ExpectReads(const std::string& name, const std::vector<uint8_t>& data) {
        DiskLibHandle disk = Open(folder / name, reading);
        ASSERT_NE(disk, nullptr);
        // The seed doesn't matter, as the model's data is replaced at once.
        DiskModel model(data.size() / sectorSize, 1);
        model.data = data;
        model.ExpectEqual(disk);

        // A copy takes no more room than the data.
        std::string path = folder / "copy.qld";
        DiskLibCreateParam param = {};
        param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
        param.fileName = path.data();
        EXPECT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = Open(path, reading);
        model.ExpectEqual(disk);
        DiskLibSizeInfo size = {};
        EXPECT_DISK_OK(DiskLib_GetSize(disk, 0, 1, &size));
        // Half a mebibyte is left for the copy's own tables.
        EXPECT_LT(size.sizes[DISKLIB_SIZE_ALLOCATED], data.size() + mebibyte / 2);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Makes room for the next call, which creates a copy of the same name.
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }

    // Changes bytes of a file in place.
    void Patch(const std::string& name, uint64_t offset, const void* data, size_t size) {
        // Opening for both reading and writing keeps the existing contents; writing alone would
        // empty the file.
        std::fstream file(folder / name, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(static_cast<std::streamoff>(offset));
        file.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
    }

    // Opens and reads the image, whatever comes of it.
    void Use(const std::string& name) {
        // Nothing is checked on purpose: a damaged image may be refused or read as anything, as
        // long as the calls come back.
        DiskLibHandle disk = nullptr;
        if (DiskLibOk(DiskLib_Open((folder / name).c_str(), reading | OPEN_NO_LOCK_RETRY, nullptr,
                                   &disk))) {
            std::vector<uint8_t> buffer(64 * sectorSize);
            DiskLibInfo* info = nullptr;
            if (DiskLibOk(DiskLib_GetInfo(disk, &info))) {
                // A damaged image can claim any capacity, so the limit of 20000 keeps this to 20
                // reads at most.
                for (uint64_t sector = 0; sector + 64 <= info->capacity && sector < 20000;
                     sector += 1000) {
                    DiskLib_Read(disk, sector, 64, buffer.data(), nullptr, nullptr);
                }
                DiskLib_FreeInfo(info);
            }
            DiskLib_Close(disk);
        }
    }

    // A fixed seed, so that a failing run can be repeated with the same data and the same damage.
    std::mt19937_64 random{1};
    std::vector<uint8_t> expected;
};

TEST_F(ImagesTest, VhdxReadsAsItWasWritten) {
    // The defaults, then larger blocks with the table in its place, then small ones with the table
    // in the log.
    for (const VhdxOptions options : {VhdxOptions{}, VhdxOptions{2 * mebibyte, 4096, false},
                                      VhdxOptions{mebibyte, 512, true}}) {
        SCOPED_TRACE(testing::Message() << options.blockSize << ' ' << options.tableInLog);
        // The last block is only partly the disk's.
        const uint64_t sectors = 3 * options.blockSize / sectorSize + 8;
        ImageShape shape = Shape(sectors, {Block::Whole, Block::Absent, Block::Zero, Block::Whole},
                                 options.blockSize);
        WriteFile(folder / "base.vhdx", MakeVhdx(shape, options));
        // Copied because the child's shape overwrites it and also needs it as the parent's data.
        const std::vector<uint8_t> base = expected;
        ExpectReads("base.vhdx", base);

        // The last block of the child is zero over one that the base holds in full, so the base's
        // data must not show through. The second is partial over an absent one, so its gaps read
        // as zeros.
        shape = Shape(sectors, {Block::Partial, Block::Partial, Block::Absent, Block::Zero},
                      options.blockSize, &base);
        shape.parent = "base.vhdx";
        WriteFile(folder / "child.vhdx", MakeVhdx(shape, options));
        ExpectReads("child.vhdx", expected);
    }
    DiskLibHandle disk = nullptr;
    // Asked for without the read-only flag, these images aren't opened for writing.
    EXPECT_EQ(DiskLib_Open((folder / "base.vhdx").c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_OPENRDONLY);
}

TEST_F(ImagesTest, DamagedVhdxIsRefusedOrReadsAsItCan) {
    const ImageShape shape = Shape(2048, {Block::Whole}, mebibyte);
    const std::string sound = MakeVhdx(shape, {mebibyte, 512, true});
    const struct {
        uint64_t start;
        uint64_t length;
    } areas[] = {{64 << 10, 80},  {128 << 10, 80}, {192 << 10, 80},
                 {mebibyte, 160}, {2 << 20, 192},  {(2 << 20) + (64 << 10), 1600},
                 {3 << 20, 16}};
    constexpr uint64_t headers = 192 << 10;
    WriteFile(folder / "disk.vhdx", sound);
    for (const auto& area : areas) {
        for (uint64_t i = 0; i < area.length; i += 4) {
            // Turns between all ones, which is extreme for lengths and offsets, and random values.
            const uint32_t value = i % 8 == 0 ? 0xFFFFFFFF : static_cast<uint32_t>(random());
            if (area.start < headers) {
                // Within the first 192 KiB the damage goes through SealVhdx, which works on the
                // whole stretch, so all of it is written back and not just the four bytes.
                std::string damaged = sound.substr(0, headers);
                memcpy(&damaged[area.start + i], &value, sizeof value);
                SealVhdx(&damaged);
                Patch("disk.vhdx", 0, damaged.data(), damaged.size());
            } else {
                Patch("disk.vhdx", area.start + i, &value, sizeof value);
            }
            Use("disk.vhdx");
            const uint64_t place = area.start < headers ? 0 : area.start;
            // Puts the sound bytes back, so that each turn tests a single damaged word and not the
            // sum of all before it.
            Patch("disk.vhdx", place, &sound[place], area.start < headers ? headers : area.length);
        }
    }
    WriteFile(folder / "disk.vhdx", sound.substr(0, 4 << 20));  // the log says that there was more
    DiskLibHandle disk = nullptr;
    EXPECT_EQ(DiskLib_Open((folder / "disk.vhdx").c_str(), reading, nullptr, &disk),
              DISKLIB_NEEDSREPAIR);
}

TEST_F(ImagesTest, FixedVhdKeepsWhatIsWritten) {
    for (const bool shortFooter : {false, true}) {
        DiskModel model(4000, 3);
        WriteFile(folder / "disk.vhd", MakeFixedVhd(model.data, shortFooter));
        // The data comes first in a fixed image, so whatever follows the 4000 sectors is the
        // footer. It is kept from before the writes, which must not change it.
        const std::string footer = ReadFile(folder / "disk.vhd").substr(4000 * sectorSize);
        DiskLibHandle disk = Open(folder / "disk.vhd", OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 50);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        ExpectReads("disk.vhd", model.data);
        EXPECT_EQ(ReadFile(folder / "disk.vhd").substr(4000 * sectorSize), footer);
    }
    uint32_t geometry[3];
    VpcUtilCalcGeometry(1000000, &geometry[0], &geometry[1], &geometry[2]);
    EXPECT_EQ(geometry[0], 992U);
    VpcUtilCalcGeometry(4096, &geometry[0], &geometry[1], &geometry[2]);
    // Checks two results at once: 60 in the first and 4 in the second give 6004.
    EXPECT_EQ(geometry[0] * 100 + geometry[1], 6004U);
}

TEST_F(ImagesTest, VhdTakesWritesFromSeveralThreads) {
    constexpr uint32_t blockSize = 512 << 10;
    constexpr uint64_t blockSectors = blockSize / sectorSize;
    // 6 * 1024 - 7 = 6137 sectors, so the last block isn't full.
    constexpr uint64_t sectors = 6 * blockSectors - 7;
    ImageShape shape = Shape(
        sectors,
        {Block::Whole, Block::Absent, Block::Partial, Block::Absent, Block::Absent, Block::Whole},
        blockSize);
    WriteFile(folder / "base.vhd", MakeVhd(shape, blockSize));
    const std::vector<uint8_t> base = expected;
    ExpectReads("base.vhd", base);
    shape = Shape(
        sectors,
        {Block::Absent, Block::Partial, Block::Partial, Block::Whole, Block::Absent, Block::Absent},
        blockSize, &base);
    shape.parent = "base.vhd";
    WriteFile(folder / "child.vhd", MakeVhd(shape, blockSize));
    ExpectReads("child.vhd", expected);

    // Each thread has sectors of its own, between those of the others.
    DiskLibHandle disk = Open(folder / "child.vhd", OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        // The number is captured by value, as the loop goes on changing it while the thread runs.
        // The rest is shared by reference and outlives the threads, which are joined below.
        threads.emplace_back([&, i] {
            std::mt19937 own(i);
            std::vector<uint8_t> buffer(3 * sectorSize);
            for (int turn = 0; turn < 150; turn++) {
                // The disk is dealt out in groups of 12 sectors, of which thread i has the three
                // from i * 3 on; thread 2 writes 6 to 8, 18 to 20 and so on. There are 6137 / 12 =
                // 511 groups, so the last write starts at 510 * 12 + 9 = 6129 and stays within the
                // disk. The threads share blocks but no sectors, which makes them compete for
                // adding the absent ones.
                const uint64_t sector = own() % (sectors / 12) * 12 + i * 3;
                std::fill(buffer.begin(), buffer.end(), static_cast<uint8_t>(own()));
                ASSERT_DISK_OK(DiskLib_Write(disk, sector, 3, buffer.data(), nullptr, nullptr));
                // Needs no lock, as the threads write to separate ranges and the vector doesn't
                // change its size.
                std::copy(buffer.begin(), buffer.end(), &expected[sector * sectorSize]);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    ExpectReads("child.vhd", expected);
    // Writes to the child must leave its parent as it was.
    ExpectReads("base.vhd", base);
}

TEST_F(ImagesTest, DamagedVhdIsRefusedOrReadsAsItCan) {
    const std::string sound =
        MakeVhd(Shape(2048, {Block::Whole, Block::Absent}, 512 << 10), 512 << 10);
    // Goes through the start of the image in steps of four bytes and damages one word of a fresh
    // copy each time.
    for (uint64_t i = 0; i < 1700; i += 4) {
        if (i > 64 && i < 512) {
            continue;  // nobody looks there
        }
        std::string damaged = sound;
        const uint32_t value = i % 8 == 0 ? 0xFFFFFFFF : static_cast<uint32_t>(random());
        memcpy(&damaged[i], &value, sizeof value);
        WriteFile(folder / "disk.vhd", damaged);
        Use("disk.vhd");
    }
}

TEST_F(ImagesTest, ParallelsDisksRead) {
    constexpr uint32_t blockSectors = 63;
    const ImageShape shape =
        Shape(4 * blockSectors, {Block::Whole, Block::Absent, Block::Whole, Block::Whole},
              blockSectors * sectorSize);
    WriteFile(folder / "old.hdd2", MakeParallels(shape, blockSectors));
    ExpectReads("old.hdd2", expected);

    // Two snapshots; the disk is made of two stretches, of which the newer snapshot holds a part.
    const std::string start = R"(<Parallels_disk_image><Disk_Parameters><Disk_size>252</Disk_size>
        <Cylinders>4</Cylinders><Heads>1</Heads><Sectors>63</Sectors></Disk_Parameters><StorageData>)";
    std::string text = start;
    for (const auto& [from, to, name] :
         {std::tuple{"0", "126", "1"}, std::tuple{"126", "252", "2"}}) {
        text += std::string("<Storage><Start>") + from + "</Start><End>" + to +
                "</End><Blocksize>63</Blocksize>";
        // Each stretch has an image for both snapshots, named by snapshot and stretch: a1 and b1
        // for the first half, a2 and b2 for the second.
        for (const std::string guid : {"a", "b"}) {
            text += "<Image><GUID>{" + guid + "}</GUID><Type>Compressed</Type><File>" + guid +
                    name + ".hds</File></Image>";
        }
        text += "</Storage>";
    }
    text +=
        "</StorageData><Snapshots><Shot><GUID>{a}</GUID><ParentGUID>"
        "{00000000-0000-0000-0000-000000000000}</ParentGUID></Shot>"
        "<Shot><GUID>{b}</GUID><ParentGUID>{a}</ParentGUID></Shot></Snapshots>"
        "</Parallels_disk_image>";
    WriteFile(folder / "DiskDescriptor.xml", text);
    // Cuts 126 sectors, two blocks of 63, out of the disk's data from the given sector on and
    // makes an image of them.
    const auto stretch = [](const std::vector<uint8_t>& data, size_t from,
                            std::vector<Block> blocks) {
        ImageShape part;
        part.data.assign(data.begin() + from * sectorSize,
                         data.begin() + (from + 126) * sectorSize);
        part.blocks = std::move(blocks);
        return MakeParallels(part, blockSectors);
    };
    const std::vector<uint8_t> base = expected;
    // Stored as whole blocks, even the one that was absent in the single image: its zeros are now
    // real data.
    WriteFile(folder / "a1.hds", stretch(base, 0, {Block::Whole, Block::Whole}));
    WriteFile(folder / "a2.hds", stretch(base, 126, {Block::Whole, Block::Whole}));
    // Naming one image opens the whole disk as of its snapshot, so the data from a2.hds has to
    // follow.
    ExpectReads("a1.hds", base);
    const ImageShape newer =
        Shape(4 * blockSectors, {Block::Absent, Block::Whole, Block::Whole, Block::Absent},
              blockSectors * sectorSize, &base);
    // The blocks marked absent carry random data in the shape, but the reader must get those of
    // the older snapshot instead.
    WriteFile(folder / "b1.hds", stretch(newer.data, 0, {Block::Absent, Block::Whole}));
    WriteFile(folder / "b2.hds", stretch(newer.data, 126, {Block::Whole, Block::Absent}));
    ExpectReads("b1.hds", expected);

    // Takes five characters out of the description in one place after another, so that tags,
    // numbers and names are broken in turn.
    for (size_t cut = 0; cut < text.size(); cut += 7) {
        WriteFile(folder / "DiskDescriptor.xml", text.substr(0, cut) + text.substr(cut + 5));
        Use("b1.hds");
    }
}

}  // namespace
