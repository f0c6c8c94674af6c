// New disks: what is refused, what lies on the volume afterwards, and disks over devices.
#include <fcntl.h>
#include <linux/fs.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>

#include "io/file.h"
#include "quellix/quellix.h"
#include "support/diskFixture.h"

namespace {

namespace fs = std::filesystem;

// Each check for leftovers relies on the folder holding nothing but what the test made, so that an
// empty Files() proves that a refused or deleted disk left no file behind.
class CreateTest : public DiskTest {
protected:
    std::string Path(const std::string& name) {
        return folder / name + ".qld";
    }
    // Names and sizes of all files.
    std::map<std::string, uintmax_t> Files() {
        // The keys are bare names without the folder, so they can be compared with fixed tables.
        std::map<std::string, uintmax_t> files;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder.path())) {
            files[entry.path().filename()] = entry.file_size();
        }
        return files;
    }
    // A key that is missing is no error: DiskLib_DBGet succeeds and leaves null, which becomes
    // "(none)" here. The value belongs to the caller and is freed after it was copied.
    std::string Value(DiskLibHandle disk, const char* key) {
        char* value = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &value));
        const std::string text = value != nullptr ? value : "(none)";
        free(value);
        return text;
    }
};

// Reads the raw bytes of the whole file, binary ones too. A file that can't be opened gives an
// empty string.
std::string Contents(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(CreateTest, RefusedRecordsLeaveNothing) {
    // Static because the functions in the table capture nothing, as they must to become plain
    // function pointers, and so reach only what is static.
    static DiskLibExtentCreateParam extents[2];
    static ObjExtParams* objParams;
    const std::string path = Path("disk");
    ASSERT_DISK_OK(DiskLib_CreateObjExtParams(path.c_str(), DISKLIB_CREATE_CUSTOM, 0, nullptr,
                                              nullptr, &objParams));
    // The extents point into these strings, so they have to live as long as the loop. Both files
    // would lie in the folder that Files() lists.
    const std::string names[] = {folder / "a.qld", folder / "b.qld"};
    // Each case spoils one thing in a record that is made anew. Some sizes are chosen to wrap: a
    // capacity of 2^55 + 8 sectors is 2^64 + 4096 bytes, which would look like 4096 bytes in 64
    // bits.
    const struct {
        const char* what;
        DiskLibCreateType type;
        void (*adjust)(DiskLibCreateParam* param);
        DiskLibError expected;
    } cases[] = {
        {"no type", 0, nullptr, DISKLIB_INVAL},
        {"beyond the types", 29, nullptr, DISKLIB_INVAL},
        {"far beyond", 0xFFFFFFFF, nullptr, DISKLIB_INVAL},
        {"legacyPlain", DISKLIB_CREATE_LEGACY_PLAIN, nullptr, DISKLIB_INVAL},
        {"nameless", 18, nullptr, DISKLIB_INVAL},
        {"garnLegacy", DISKLIB_CREATE_GARN_LEGACY, nullptr, DISKLIB_NOTSUPPORTED},
        {"plugin", DISKLIB_CREATE_PLUGIN, nullptr, DISKLIB_INVAL},
        {"vhdx", DISKLIB_CREATE_VHDX, nullptr, DISKLIB_INVAL},
        {"vpcSparse", DISKLIB_CREATE_VPC_SPARSE, nullptr, DISKLIB_INVAL},
        {"no adapter type", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) { param->adapterType = 0; }, DISKLIB_INVAL},
        {"unknown adapter", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) { param->adapterType = 6; }, DISKLIB_INVAL},
        {"no name", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) { param->fileName = nullptr; }, DISKLIB_INVAL},
        {"no capacity", DISKLIB_CREATE_MONOLITHIC_SPARSE,
         [](DiskLibCreateParam* param) { param->capacity = 0; }, DISKLIB_INVAL},
        {"more than any volume holds", DISKLIB_CREATE_MONOLITHIC_SPARSE,
         [](DiskLibCreateParam* param) { param->capacity = 1ULL << 40; }, DISKLIB_TOOBIGFORFS},
        {"a capacity whose bytes wrap", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) { param->capacity = (1ULL << 55) + 8; },
         DISKLIB_TOOBIGFORFS},
        {"grains of odd size", DISKLIB_CREATE_TWOGB_SPARSE,
         [](DiskLibCreateParam* param) { param->grainSize = 100; }, DISKLIB_INVAL},
        {"large sectors", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) {
             param->logicalSectorSize = param->physicalSectorSize = 4096;
         },
         DISKLIB_INVAL},
        {"mixed sectors", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) {
             param->logicalSectorSize = 512;
             param->physicalSectorSize = 4096;
         },
         DISKLIB_INVAL},
        {"legacy without a legacy adapter", DISKLIB_CREATE_LEGACY_SPARSE, nullptr, DISKLIB_INVAL},
        {"too large for legacy", DISKLIB_CREATE_LEGACY_SPARSE,
         [](DiskLibCreateParam* param) {
             // Needed to get to the capacity at all, because the legacy type is already refused
             // without a legacy adapter, as the case before shows.
             param->adapterType = DISKLIB_ADAPTER_IDE;
             // One sector more than 2^28, which is 128 GiB.
             param->capacity = 0x10000001;
         },
         DISKLIB_INVAL},
        {"too small for legacy", DISKLIB_CREATE_LEGACY_SPARSE,
         [](DiskLibCreateParam* param) {
             param->adapterType = DISKLIB_ADAPTER_IDE;
             // Less than one cylinder of 16 * 63 = 1008 sectors, so rounding down to whole
             // cylinders would leave nothing.
             param->capacity = 1000;
         },
         DISKLIB_INVAL},
        {"no device", DISKLIB_CREATE_FULL_DEVICE, nullptr, DISKLIB_INVAL},
        {"a file as device", DISKLIB_CREATE_FULL_DEVICE,
         [](DiskLibCreateParam* param) { param->devicePath = "/etc/passwd"; },
         DISKLIB_INVALIDDEVICE},
        {"no partitions", DISKLIB_CREATE_PARTITIONED_DEVICE, nullptr, DISKLIB_INVAL},
        {"no raw device", DISKLIB_CREATE_GARN_RAW, nullptr, DISKLIB_INVAL},
        {"no extents", DISKLIB_CREATE_CUSTOM, nullptr, DISKLIB_INVAL},
        {"an empty extent", DISKLIB_CREATE_CUSTOM,
         [](DiskLibCreateParam* param) {
             param->extents = extents;
             // The first extent is fine and the second is not. A file made for the first before
             // the second was looked at would be found in the folder.
             extents[1].length = 0;
         },
         DISKLIB_INVAL},
        {"extents whose sum wraps", DISKLIB_CREATE_CUSTOM,
         [](DiskLibCreateParam* param) {
             param->extents = extents;
             // Twice 2^63 + 4 is 2^64 + 8, so the sum would look like 8 sectors in 64 bits.
             extents[0].length = extents[1].length = (1ULL << 63) + 4;
         },
         DISKLIB_TOOBIGFORFS},
        {"an extent that nobody may use", DISKLIB_CREATE_CUSTOM,
         [](DiskLibCreateParam* param) {
             param->extents = extents;
             extents[1].perm = 4;
         },
         DISKLIB_INVAL},
        {"a type of extent that doesn't exist", DISKLIB_CREATE_CUSTOM,
         [](DiskLibCreateParam* param) {
             param->extents = extents;
             extents[1].extentType = 13;
         },
         DISKLIB_NOTSUPPORTED},
        {"a descriptor in a flat extent", DISKLIB_CREATE_CUSTOM,
         [](DiskLibCreateParam* param) {
             param->extents = extents;
             param->fileName = nullptr;
         },
         DISKLIB_INVAL},
        {"encryption without keys", DISKLIB_CREATE_MONOLITHIC_FLAT,
         [](DiskLibCreateParam* param) {
             // The record keeps a pointer to this after the function has returned, so it can't be
             // an ordinary local variable. It is cleared first, which leaves the keys out.
             static DiskLibCryptoCreateParam crypto;
             crypto = {};
             crypto.mode = 1;
             param->crypto = &crypto;
         },
         DISKLIB_NOKEY},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        DiskLibCreateParam param = Param(one.type, path, 20000);
        param.numExtents = 2;
        for (int i = 0; i < 2; i++) {
            // Clears what the case before has changed, such as a length of 0, so that the cases
            // don't depend on their order.
            extents[i] = {};
            extents[i].backingFile = const_cast<char*>(names[i].c_str());
            extents[i].perm = EXTENT_RW;
            extents[i].length = 100;
            extents[i].create = true;
            extents[i].extentType = 1;
            // Both extents share the one set of parameters, which stays the test's own and is
            // freed after the loop.
            extents[i].objParams = objParams;
            extents[i].flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
        }
        if (one.adjust != nullptr) {
            one.adjust(&param);
        }
        const ObjExtParams* const given = param.objParams;
        EXPECT_EQ(DiskLib_Create(&param, nullptr, nullptr), one.expected);
        // Creating may not leave another pointer in the caller's record, not even when it fails.
        EXPECT_EQ(param.objParams, given);
        EXPECT_TRUE(Files().empty());
    }
    DiskLib_FreeObjExtParams(&objParams);

    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 20000);
    Encrypt(&param);
    param.flags = 0;  // then the storage policy has to ask for encryption
    EXPECT_EQ(DiskLib_Create(&param, nullptr, nullptr), DISKLIB_INVAL);
    EXPECT_TRUE(Files().empty());
    EXPECT_EQ(DiskLib_Create(nullptr, nullptr, nullptr), DISKLIB_INVAL);
}

TEST_F(CreateTest, FilesFollowTheLayoutOfTheirType) {
    // Marks the files whose size isn't compared, only their presence.
    constexpr uintmax_t any = UINTMAX_MAX;
    const struct {
        const char* what;
        DiskLibCreateType type;
        uint64_t capacity;
        void (*adjust)(DiskLibCreateParam* param);
        // The sizes of flat extents are exact: 5000 sectors are 2560000 bytes and 3000 are
        // 1536000. With 10001 sectors split at 5000, the third file holds the one sector that is
        // left.
        std::map<std::string, uintmax_t> files;
        // This part must appear in the file word for word. The type written there can differ from
        // the one asked for: the first case asks for DISKLIB_CREATE_MONOLITHIC_SPARSE and finds
        // twoGbMaxExtentSparse.
        const char* lines;  // of the descriptor
    } cases[] = {
        {"one sparse file",
         DISKLIB_CREATE_MONOLITHIC_SPARSE,
         20971520,
         nullptr,
         {{"disk.qld", any}, {"disk-s001.qld", any}},
         "createType=\"twoGbMaxExtentSparse\"\n"
         "\n# Extent description\nRW 20971520 SPARSE \"disk-s001.qld\"\n\n"},
        {"two halves",
         DISKLIB_CREATE_TWOGB_SPARSE,
         10000,
         [](DiskLibCreateParam* param) { param->splitSize = 5000; },
         {{"disk.qld", any}, {"disk-s001.qld", any}, {"disk-s002.qld", any}},
         "RW 5000 SPARSE \"disk-s001.qld\"\nRW 5000 SPARSE \"disk-s002.qld\"\n\n"},
        {"two halves and a sector",
         DISKLIB_CREATE_TWOGB_FLAT,
         10001,
         [](DiskLibCreateParam* param) { param->splitSize = 5000; },
         {{"disk.qld", any},
          {"disk-f001.qld", 2560000},
          {"disk-f002.qld", 2560000},
          {"disk-f003.qld", 512}},
         "RW 5000 FLAT \"disk-f001.qld\" 0\nRW 5000 FLAT \"disk-f002.qld\" 0\n"
         "RW 1 FLAT \"disk-f003.qld\" 0\n\n"},
        {"flat",
         DISKLIB_CREATE_MONOLITHIC_FLAT,
         3000,
         nullptr,
         {{"disk.qld", any}, {"disk-flat.qld", 1536000}},
         "createType=\"monolithicFlat\"\n"
         "\n# Extent description\nRW 3000 FLAT \"disk-flat.qld\" 0\n\n"},
        {"a stream with its descriptor",
         DISKLIB_CREATE_STREAM_OPTIMIZED,
         20000,
         nullptr,
         {{"disk.qld", any}},
         "createType=\"streamOptimized\"\n\n# Extent description\nRW 20000 SPARSE "
         "\"disk.qld\"\n\n"},
        {"legacy, rounded to whole cylinders",
         DISKLIB_CREATE_LEGACY_SPARSE,
         8388608,
         [](DiskLibCreateParam* param) { param->adapterType = DISKLIB_ADAPTER_IDE; },
         {{"disk.qld", any}, {"disk-02.qld", any}, {"disk-03.qld", any}},
         ""},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        const std::string path = Path("disk");
        DiskLibCreateParam param = Param(one.type, path, one.capacity);
        if (one.adjust != nullptr) {
            one.adjust(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        std::map<std::string, uintmax_t> files = Files();
        // Replaces the real size where the table has any, so that the maps can be compared as a
        // whole. A file too many or too few still makes them differ.
        for (auto& [name, size] : files) {
            const auto expected = one.files.find(name);
            if (expected != one.files.end() && expected->second == any) {
                size = any;
            }
        }
        EXPECT_EQ(files, one.files);
        // Searched in the raw bytes because a descriptor may lie inside a binary file: the stream
        // has nothing but disk.qld.
        EXPECT_NE(Contents(path).find(one.lines), std::string::npos) << Contents(path);

        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // The legacy disk is rounded down to cylinders of 16 * 63 = 1008 sectors: 8388608 / 1008
        // is 8322 with 32 left over, and 8322 * 1008 is 8388576.
        EXPECT_EQ(info->capacity,
                  one.type == DISKLIB_CREATE_LEGACY_SPARSE ? 8388576 : one.capacity);
        DiskLib_FreeInfo(info);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Has to remove the extents along with the descriptor. The next case uses the same name
        // and needs an empty folder.
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
        EXPECT_TRUE(Files().empty());
    }
}

TEST_F(CreateTest, TheDatabaseOfANewDisk) {
    const struct {
        DiskLibAdapterType adapter;
        DiskLibAllocateType allocType;
        // Left at zero, it is worked out from the adapter and the 204800 sectors: IDE gives 204800
        // / (16 * 63) = 203, rounded down, and BusLogic 204800 / (64 * 32) = 100. One that is
        // given is stored as it is, even if it doesn't match the capacity: 7 * 8 * 9 is only 504.
        DiskLibGeometry geometry;
        std::map<std::string, std::string> entries;
    } cases[] = {
        {DISKLIB_ADAPTER_IDE,
         DISKLIB_ALLOCATE_ON_DEMAND,
         {},
         {{"adapterType", "ide"},
          {"thinProvisioned", "1"},
          {"geometry.cylinders", "203"},
          {"geometry.heads", "16"},
          {"geometry.sectors", "63"},
          {"geometry.biosCylinders", "(none)"},
          {"virtualHWVersion", "14"}}},
        {DISKLIB_ADAPTER_BUSLOGIC,
         DISKLIB_ALLOCATE_ZEROED,
         {},
         {{"adapterType", "buslogic"},
          {"thinProvisioned", "(none)"},
          {"geometry.cylinders", "100"},
          {"geometry.heads", "64"},
          {"geometry.sectors", "32"},
          {"logicalSectorSize", "(none)"}}},
        {DISKLIB_ADAPTER_NONE,
         DISKLIB_ALLOCATE_NONE,
         {7, 8, 9},
         {{"adapterType", "(none)"},
          {"thinProvisioned", "(none)"},
          {"geometry.cylinders", "7"},
          {"geometry.heads", "8"},
          {"geometry.sectors", "9"}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.adapter);
        // These disks aren't deleted between the cases, so the number of the adapter keeps their
        // names apart.
        const std::string path = Path("disk" + std::to_string(one.adapter));
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 204800);
        param.adapterType = one.adapter;
        param.allocType = one.allocType;
        param.geometry = one.geometry;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path, OPEN_NOIO | OPEN_RDONLY);
        for (const auto& [key, value] : one.entries) {
            EXPECT_EQ(Value(disk, key.c_str()), value) << key;
        }
        // The first ten characters end in the middle of the fourth byte, so only its upper digit
        // is fixed.
        EXPECT_EQ(Value(disk, "uuid").substr(0, 10), "60 0D 7E 1");
        // What follows the first 24 characters must be these eight, so the whole ID has 32.
        EXPECT_EQ(Value(disk, "longContentID").substr(24), "fffffffe");
        DiskLibAdapterType adapter = 0;
        EXPECT_DISK_OK(DiskLib_GetAdapterType(disk, &adapter));
        // Without an adapter there is no entry in the database, and the library still has to
        // answer with DISKLIB_ADAPTER_NONE.
        EXPECT_EQ(adapter, one.adapter);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(CreateTest, AFailureHalfWayTakesBackWhatWasMade) {
    // 20000 sectors split at 5000 make four extents, disk-f001.qld to disk-f004.qld, besides the
    // descriptor.
    const auto prepare = [&](DiskLibCreateType type) {
        DiskLibCreateParam param = Param(type, Path("disk"), 20000);
        param.splitSize = 5000;
        param.allocate = true;
        return param;
    };
    // Files of others are in the way and stay.
    for (const char* name : {"disk.qld", "disk-f003.qld"}) {
        SCOPED_TRACE(name);
        // Four bytes, which the comparison below expects to find again. An emptied or overwritten
        // file would have another size. With the third extent in the way, whatever was made for
        // the other extents has to be gone.
        std::ofstream(folder / name) << "mine";
        DiskLibCreateParam param = prepare(DISKLIB_CREATE_TWOGB_FLAT);
        EXPECT_EQ(DiskLib_Create(&param, nullptr, nullptr), DISKLIB_FILEEXISTS);
        EXPECT_EQ(Files(), (std::map<std::string, uintmax_t>{{name, 4}}));
        fs::remove(folder / name);
    }
    // The host stops it in the third extent.
    static uint64_t seen;
    DiskLibCreateParam param = prepare(DISKLIB_CREATE_TWOGB_FLAT);
    // The total is that of the whole disk and not of one extent. Two extents end at 10000 sectors
    // and the third at 15000, so 12000 falls into the third.
    const DiskLibProgressFunc stop = [](void*, uint64_t done, uint64_t total) {
        EXPECT_EQ(total, 20000U);
        seen = done;
        return done < 12000;
    };
    EXPECT_EQ(DiskLib_Create(&param, stop, nullptr), DISKLIB_CANCELLED);
    EXPECT_GE(seen, 12000U);
    EXPECT_TRUE(Files().empty());
    // A folder that isn't there.
    param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, folder / "missing/disk.qld", 20000);
    // Any error will do here, as long as nothing is left behind.
    EXPECT_NE(DiskLib_Create(&param, nullptr, nullptr), DISKLIB_SUCCESS);
    EXPECT_TRUE(Files().empty());
}

TEST_F(CreateTest, WhatCannotFitIsNotBegun) {
    // In sectors, since the capacity below is counted in them.
    const uint64_t free = File_GetFreeSpace(folder.path().c_str(), false) / DISKLIB_SECTOR_SIZE;
    for (const DiskLibAllocateType type :
         {DISKLIB_ALLOCATE_SCRUBBED, DISKLIB_ALLOCATE_EAGER_ZEROED, DISKLIB_ALLOCATE_ZEROED}) {
        SCOPED_TRACE(type);
        // Twice the free space leaves a wide margin, so the result stays the same if the free
        // space changes a little meanwhile.
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, Path("disk"), 2 * free);
        param.allocType = type;
        // If the writing began all the same, this would stop it at the first report instead of
        // filling the volume, and the result would be DISKLIB_CANCELLED rather than
        // DISKLIB_NOSPACE.
        const DiskLibProgressFunc stop = [](void*, uint64_t, uint64_t) { return false; };
        EXPECT_EQ(DiskLib_Create(&param, stop, nullptr), DISKLIB_NOSPACE);
        EXPECT_TRUE(Files().empty());
    }
}

TEST_F(CreateTest, NewFilesGetThePermissionsAskedFor) {
    const std::string hint = folder / "hint";
    std::ofstream(hint).put('x');
    fs::permissions(hint, fs::perms(0755));
    // Only mode 2 looks at the hint, and it takes the rights without those to execute: 0755
    // becomes 0644. With mode 0, or without a hint, only the owner may read and write.
    const struct {
        uintptr_t mode;
        const char* hint;
        unsigned expected;
    } cases[] = {{0, hint.c_str(), 0600}, {2, hint.c_str(), 0644}, {2, nullptr, 0600}};
    for (const auto& one : cases) {
        diskLibMiscOptions.createObjMode = one.mode;
        const std::string path = Path("disk");
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 100);
        param.hintFile = one.hint;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        // Both the descriptor and the extent must have these rights, as each is a file of its own.
        for (const std::string& file : {path, std::string(folder / "disk-flat.qld")}) {
            EXPECT_EQ(static_cast<unsigned>(fs::status(file).permissions()), one.expected) << file;
        }
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
    // The option is global and would apply to the disks of later tests too.
    diskLibMiscOptions.createObjMode = 0;
}

TEST_F(CreateTest, RecordsAreReadAndWrittenByField) {
    DiskLibExtentCreateParam extents[2] = {};
    extents[0].backingFile = const_cast<char*>("first");
    extents[0].length = 10;
    extents[1].length = 5;
    const struct {
        DiskLibCreateType type;
        // The results show the bits: 1 asks for the capacity, 2 for the file name, 4 for the grain
        // size, and 8 sets the capacity.
        uint32_t mask;
        // The bits that were carried out, which can be fewer than asked for. A flat disk has no
        // grain size, so 4 | 1 gives 1. When the capacity is set it isn't returned as well, so 1 |
        // 8 gives 8.
        uint32_t done;
        // For the custom type this is the sum of the extents, 10 + 5 = 15, and not the 77 of the
        // record.
        uint64_t capacity;
        // For DISKLIB_CREATE_GARN_SPARSE it comes from cowGran, which is 3, and not from
        // grainSize.
        uint64_t grainSize;
        const char* name;
    } cases[] = {
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 1 | 8, 8, 0, 0, ""},
        {DISKLIB_CREATE_MONOLITHIC_SPARSE, 7, 7, 77, 16, "disk"},
        {DISKLIB_CREATE_MONOLITHIC_FLAT, 4 | 1, 1, 77, 0, ""},
        {DISKLIB_CREATE_GARN_SPARSE, 4, 4, 0, 3, ""},
        {DISKLIB_CREATE_FULL_DEVICE, 7, 2, 0, 0, "disk"},
        {DISKLIB_CREATE_PARTITIONED_DEVICE, 7, 2, 0, 0, "disk"},  // without its partitions
        {DISKLIB_CREATE_PLUGIN, 63, 0, 0, 0, ""},
        {DISKLIB_CREATE_CUSTOM, 7 | 8, 2, 0, 0, "disk"},
        {DISKLIB_CREATE_CUSTOM, 7, 3, 15, 0, "disk"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.type << " with " << one.mask);
        DiskLibCreateParam param = {};
        param.createType = one.type;
        param.fileName = const_cast<char*>("disk");
        param.capacity = 77;
        param.grainSize = 16;
        param.cowGran = 3;
        param.extents = extents;
        param.numExtents = 2;
        // 4711 goes in as the capacity to set. Where no capacity is returned the field must come
        // back as 0, so 4711 may not stay there.
        DiskLibCreateParamQuery query = {one.mask, 4711, nullptr, 0};
        EXPECT_DISK_OK(DiskLib_CreateParamGetOrSet(&param, &query));
        EXPECT_EQ(query.mask, one.done);
        EXPECT_EQ(query.capacity, one.capacity);
        EXPECT_EQ(query.grainSize, one.grainSize);
        EXPECT_STREQ(query.fileName != nullptr ? query.fileName : "", one.name);
        // The record changes only if bit 8 was carried out. The custom type is asked for it too
        // but doesn't do it, and keeps its 77.
        EXPECT_EQ(param.capacity, (one.done & 8) != 0 ? 4711U : 77U);
    }
}

// --- Devices

// A file as a block device, where the system and our rights allow that.
class LoopDevice {
public:
    explicit LoopDevice(const std::string& backing) {
        // If a file can't be opened, for want of rights for example, -1 goes on to Take. The
        // system calls there fail, the loop ends and path stays empty.
        const int control = open("/dev/loop-control", O_RDWR | O_CLOEXEC);
        const int file = open(backing.c_str(), O_RDWR | O_CLOEXEC);
        // Somebody else may take the free one first.
        for (int attempt = 0; attempt < 100 && path.empty() && Take(control, file); attempt++) {
        }
        // The kernel holds on to the file behind a configured device by itself, so this descriptor
        // isn't needed any longer.
        close(file);
        close(control);
    }
    ~LoopDevice() {
        // This may be the last user of the device, and then the kernel detaches it. Without a
        // device the descriptor is -1 and the call does nothing.
        close(descriptor);
    }
    // A copy would close the same descriptor a second time.
    LoopDevice(const LoopDevice&) = delete;
    LoopDevice& operator=(const LoopDevice&) = delete;

    std::string path;  // empty when there is none

private:
    // Whether another attempt may help.
    bool Take(int control, int file) {
        // This names a free device but doesn't reserve it. Another process can configure it before
        // the call below does.
        const int number = ioctl(control, LOOP_CTL_GET_FREE);
        const std::string device = "/dev/loop" + std::to_string(number);
        descriptor = number >= 0 ? open(device.c_str(), O_RDWR | O_CLOEXEC) : -1;
        if (descriptor < 0) {
            return false;
        }
        loop_config config = {};
        config.fd = static_cast<uint32_t>(file);
        config.info.lo_flags = LO_FLAGS_AUTOCLEAR;  // gone with its last user
        if (ioctl(descriptor, LOOP_CONFIGURE, &config) == 0) {
            path = device;
            return true;
        }
        // Read before close, which may change errno. Only a device that was taken meanwhile is
        // worth another attempt. Any other error would come again.
        const bool taken = errno == EBUSY;
        close(descriptor);
        descriptor = -1;
        return taken;
    }

    // Stays open as long as the object lives. With LO_FLAGS_AUTOCLEAR the device would vanish when
    // its last descriptor is closed.
    int descriptor = -1;
};

// A partition of an MBR, in sectors.
struct MbrPartition {
    uint8_t type;
    uint32_t start;
    uint32_t size;
    // An MBR knows 0 and 0x80 here. Anything else makes the table invalid, which the case with a
    // bad flag uses.
    uint8_t active = 0;
};

class DeviceTest : public CreateTest {
protected:
    // 16384 sectors of 512 bytes are 8 MiB.
    static constexpr uint64_t sectors = 16384;

    void SetUp() override {
        std::ofstream(backing).close();
        fs::resize_file(backing, sectors * DISKLIB_SECTOR_SIZE);
        device = std::make_unique<LoopDevice>(backing);
        if (device->path.empty()) {
            // Skipping in SetUp keeps the test itself from running, so the tests can rely on a
            // device.
            GTEST_SKIP() << "no loop devices here";
        }
    }
    // Goes to the device directly and not through a disk, so tests can prepare or change what lies
    // under one.
    void Write(uint64_t sector, const std::string& data) {
        const int file = open(device->path.c_str(), O_RDWR | O_CLOEXEC);
        EXPECT_EQ(pwrite(file, data.data(), data.size(),
                         static_cast<off_t>(sector * DISKLIB_SECTOR_SIZE)),
                  static_cast<ssize_t>(data.size()));
        close(file);
    }
    std::string Read(uint64_t sector) {
        std::string data(DISKLIB_SECTOR_SIZE, '\0');
        const int file = open(device->path.c_str(), O_RDONLY | O_CLOEXEC);
        EXPECT_EQ(
            pread(file, data.data(), data.size(), static_cast<off_t>(sector * DISKLIB_SECTOR_SIZE)),
            static_cast<ssize_t>(data.size()));
        close(file);
        return data;
    }
    void Partition(const std::vector<MbrPartition>& partitions) {
        std::string table(DISKLIB_SECTOR_SIZE, '\0');
        for (size_t i = 0; i < partitions.size(); i++) {
            // The four slots of an MBR start at byte 446 and take 16 bytes each, so they end at
            // 510, where the signature begins. More than four partitions would run over it.
            char* slot = table.data() + 446 + i * 16;
            slot[0] = static_cast<char>(partitions[i].active);
            slot[4] = static_cast<char>(partitions[i].type);
            // The table holds these numbers with the low byte first. They are copied as they lie
            // in memory, so this needs a host with the same byte order.
            memcpy(slot + 8, &partitions[i].start, 4);
            memcpy(slot + 12, &partitions[i].size, 4);
        }
        table[510] = '\x55';
        table[511] = '\xAA';
        // Replaces the whole sector, so partitions from an earlier call are gone.
        Write(0, table);
    }
    std::string ReadDisk(DiskLibHandle disk, uint64_t sector) {
        // Filled with a character that no test expects, so a read that leaves the buffer alone
        // can't pass for a sector of zeros.
        std::string data(DISKLIB_SECTOR_SIZE, '?');
        EXPECT_DISK_OK(DiskLib_Read(disk, sector, 1, data.data(), nullptr, nullptr));
        return data;
    }

    // A folder apart from the one for the disks, so that Files() doesn't count the device's file.
    // It has to come before backing, which uses it, and being declared before device it is removed
    // after the device is closed.
    TempDir other;
    std::string backing = other / "device";
    std::unique_ptr<LoopDevice> device;
};

TEST_F(DeviceTest, AFullDeviceIsADisk) {
    const std::string path = Path("disk");
    // The capacity is 0 because it comes from the device. The model below has all of the device's
    // sectors.
    DiskLibCreateParam param = Param(DISKLIB_CREATE_FULL_DEVICE, path, 0);
    param.devicePath = device->path.c_str();
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    // Just the descriptor, since the device itself serves as the extent.
    EXPECT_EQ(Files().size(), 1U);

    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    DiskModel model(sectors, 1);
    model.WriteRandomly(disk, 50);
    model.ExpectEqual(disk);
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    EXPECT_STREQ(info->devicePath, device->path.c_str());
    DiskLib_FreeInfo(info);
    // Disks over devices have this entry, while the IDE disk in TheDatabaseOfANewDisk has none.
    EXPECT_NE(Value(disk, "geometry.biosCylinders"), "(none)");
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Read from the device after the close, so the data must have got there. The last sector also
    // shows that the disk reaches to the very end.
    EXPECT_EQ(Read(sectors - 1), std::string(reinterpret_cast<const char*>(model.data.data()) +
                                                 (sectors - 1) * DISKLIB_SECTOR_SIZE,
                                             DISKLIB_SECTOR_SIZE));
    EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    EXPECT_TRUE(Files().empty());
    // Deleting the disk removes its descriptor but must leave the device alone.
    EXPECT_TRUE(fs::exists(device->path));
}

TEST_F(DeviceTest, ADiskShowsOnlyTheSelectedPartitions) {
    // They take up sectors 2048 to 6143 and 8192 to 12287, so 100 lies before the first and 7000
    // between the two.
    Partition({{0x83, 2048, 4096}, {0x07, 8192, 4096}});
    const std::string first(DISKLIB_SECTOR_SIZE, '1');
    const std::string second(DISKLIB_SECTOR_SIZE, '2');
    const std::string between(DISKLIB_SECTOR_SIZE, '-');
    const std::string zeros(DISKLIB_SECTOR_SIZE, '\0');
    Write(2048, first);
    Write(8192, second);
    Write(7000, between);
    Write(100, between);

    DiskLibPartitionList* partitions = nullptr;
    ASSERT_DISK_OK(DiskLib_GetPartitionListFromDevice(device->path.c_str(), &partitions));
    ASSERT_EQ(partitions->count, 2);
    EXPECT_EQ(partitions->partitions[0].start, 2048U);
    EXPECT_EQ(partitions->partitions[1].size, 4096U);
    partitions->partitions[0].selected = true;
    const std::string path = Path("disk");
    DiskLibCreateParam param = Param(DISKLIB_CREATE_PARTITIONED_DEVICE, path, 0);
    param.partitions = partitions;
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    // The new disk must not depend on this list. Further down it is read back from the disk's own
    // information.
    DiskLib_FreePartitionList(partitions);
    EXPECT_EQ(Files().size(), 2U);

    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    // The disk is as large as the device, including the parts that it hides.
    EXPECT_EQ(info->capacity, sectors);
    ASSERT_EQ(info->partitionList->count, 2);
    EXPECT_TRUE(info->partitionList->partitions[0].selected);
    EXPECT_FALSE(info->partitionList->partitions[1].selected);
    DiskLib_FreeInfo(info);

    EXPECT_EQ(ReadDisk(disk, 100), between);  // before the first partition the device shows
    EXPECT_EQ(ReadDisk(disk, 2048), first);
    // The device has other data at both places. Between the partitions and in one that wasn't
    // selected the disk shows zeros instead.
    EXPECT_EQ(ReadDisk(disk, 7000), zeros);
    EXPECT_EQ(ReadDisk(disk, 8192), zeros);
    // Its own copy of the partition table has the second one hidden.
    const std::string table = ReadDisk(disk, 0);
    // The slot of the selected partition is the same as on the device. In the second slot at least
    // the type differs, which is byte 4 of its 16.
    EXPECT_EQ(table.substr(446, 16), Read(0).substr(446, 16));
    EXPECT_NE(table[446 + 16 + 4], Read(0)[446 + 16 + 4]);

    const std::string fresh(DISKLIB_SECTOR_SIZE, 'n');
    EXPECT_DISK_OK(DiskLib_Write(disk, 2049, 1, fresh.data(), nullptr, nullptr));
    // What the disk shows from before the first partition can be read but not written, and the
    // device keeps its contents there.
    EXPECT_EQ(DiskLib_Write(disk, 100, 1, fresh.data(), nullptr, nullptr), DISKLIB_PERMISSIONS);
    EXPECT_DISK_OK(DiskLib_Write(disk, 8192, 1, fresh.data(), nullptr, nullptr));  // goes nowhere
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Only the write to the selected partition has arrived. The one to sector 8192 was reported as
    // done, yet the device still has its old data there.
    EXPECT_EQ(Read(2049), fresh);
    EXPECT_EQ(Read(100), between);
    EXPECT_EQ(Read(8192), second);

    // Somebody changes the partitions behind the disk's back.
    Partition({{0x83, 2048, 4000}, {0x07, 8192, 4096}});
    // The first partition has shrunk from 4096 to 4000 sectors, so the disk no longer matches the
    // device and won't open.
    EXPECT_EQ(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk),
              DISKLIB_PARTMISMATCH);
    // Deleting must work even when the disk can't be opened any more.
    EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    EXPECT_TRUE(Files().empty());
}

TEST_F(DeviceTest, ImpossiblePartitionTablesAreRefused) {
    const struct {
        const char* what;
        std::vector<MbrPartition> partitions;
        DiskLibError expected;
        // Entries that start at 0 or have no size are left out. Of the three in the second case
        // only the last one counts, with start 100 and size 1.
        int count;
    } cases[] = {
        {"none", {}, DISKLIB_SUCCESS, 0},
        {"empty ones", {{0x83, 2048, 0}, {0x83, 0, 100}, {0x83, 100, 1}}, DISKLIB_SUCCESS, 1},
        {"beyond the end", {{0x83, 2048, sectors}}, DISKLIB_INVALIDPARTITIONTABLE, 0},
        {"start beyond the end", {{0x83, 0xFFFFFFFF, 2}}, DISKLIB_INVALIDPARTITIONTABLE, 0},
        {"a bad flag", {{0x83, 2048, 100, 1}}, DISKLIB_INVALIDPARTITIONTABLE, 0},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        // The reasons for refusal are a range of 2048 + 16384 sectors, which ends past the device,
        // and a start of 0xFFFFFFFF with size 2, whose end would wrap to 1 in 32 bits and seem to
        // fit.
        Partition(one.partitions);
        DiskLibPartitionList* list = nullptr;
        EXPECT_EQ(DiskLib_GetPartitionListFromDevice(device->path.c_str(), &list), one.expected);
        if (list != nullptr) {
            EXPECT_EQ(list->count, one.count);
        }
        DiskLib_FreePartitionList(list);
    }
    // Overlapping partitions can't be laid out.
    Partition({{0x83, 2048, 4096}, {0x07, 4096, 4096}});
    DiskLibPartitionList* partitions = nullptr;
    // Reading the table still works, although both partitions claim sectors 4096 to 6143. It is
    // the creation of a disk that refuses them, before any file is made.
    ASSERT_DISK_OK(DiskLib_GetPartitionListFromDevice(device->path.c_str(), &partitions));
    DiskLibCreateParam param = Param(DISKLIB_CREATE_PARTITIONED_DEVICE, Path("disk"), 0);
    param.partitions = partitions;
    EXPECT_EQ(DiskLib_Create(&param, nullptr, nullptr), DISKLIB_INVAL);
    DiskLib_FreePartitionList(partitions);
    EXPECT_TRUE(Files().empty());
    // An ordinary file is refused, even though it is the one behind the device and holds the same
    // table.
    EXPECT_EQ(DiskLib_GetPartitionListFromDevice(backing.c_str(), &partitions),
              DISKLIB_INVALIDDEVICE);
}

}  // namespace
