/*
 * Grows virtual disks, by name or through an open handle, and checks that old data survives and
 * that a grow which is refused, cancelled, killed or out of room leaves a usable disk. Each test
 * keeps a DiskModel beside the disk, and after a grow the test resizes the model itself before
 * comparing. ExpectHolds opens the disk afresh, so it judges what reached the files, not what a
 * handle remembers. Several tests also compare a Files() snapshot taken before the grow.
 */
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <map>
#include <thread>

#include "support/diskFixture.h"
#include "support/killedProcess.h"

namespace {

namespace fs = std::filesystem;

// Counted in sectors: 64 grains of 128, so the first sector added to a sparse disk starts a new
// grain.
constexpr uint64_t capacity = 8192;

class GrowTest : public DiskTest {
protected:
    // With random data.
    void Create(DiskLibCreateParam* param, bool encrypted, DiskModel* model) {
        if (encrypted) {
            Encrypt(param);
        }
        ASSERT_DISK_OK(DiskLib_Create(param, nullptr, nullptr));
        Write(param->fileName, Keys(encrypted), model);
    }

    // A disk in one file, as they were made once.
    void CreateOneFile(bool encrypted, DiskModel* model) {
        // The extent file is the disk itself: it gets the disk's own path, and param.fileName is
        // null because no separate descriptor is wanted. Later calls open path directly.
        DiskLibExtentCreateParam extent = {};
        extent.backingFile = path.data();
        extent.perm = EXTENT_RW;
        extent.length = capacity;
        extent.create = true;
        extent.extentType = 0;
        extent.sparse.grainSize = 16;
        extent.sparse.embeddedDescSize = 20;
        extent.sparse.sparseLegacyType = SPARSE_KIND_NEW;
        ASSERT_DISK_OK(DiskLib_CreateObjExtParams(path.c_str(), DISKLIB_CREATE_MONOLITHIC_SPARSE, 0,
                                                  nullptr, nullptr, &extent.objParams));
        DiskLibCreateParam param = Param(DISKLIB_CREATE_CUSTOM, path, 0);
        param.fileName = nullptr;
        param.extents = &extent;
        param.numExtents = 1;
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        // Only now, because the extent still points to these parameters while the disk is created.
        DiskLib_FreeObjExtParams(&extent.objParams);
        DiskLibHandle disk = Open(path, OPEN_LOCK, Keys(encrypted));
        ASSERT_NE(disk, nullptr);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        info->createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
        EXPECT_DISK_OK(DiskLib_SetInfo(disk, info));
        DiskLib_FreeInfo(info);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        Write(path, Keys(encrypted), model);
    }

    void Write(const std::string& name, KeySafeUserRing* keys, DiskModel* model) {
        DiskLibHandle disk = Open(name, OPEN_LOCK, keys);
        ASSERT_NE(disk, nullptr);
        model->WriteRandomly(disk, 30);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    // Takes the expected size from the model, so after a grow model->data must be resized before
    // this is called. A model of 16384 sectors, for example, fails against a disk still at 8192.
    void ExpectHolds(KeySafeUserRing* keys, DiskModel* model) {
        DiskLibHandle disk = Open(path, OPEN_LOCK, keys);
        ASSERT_NE(disk, nullptr);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->capacity, model->data.size() / DISKLIB_SECTOR_SIZE);
        DiskLib_FreeInfo(info);
        model->ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    // The disk's files and their lengths.
    std::map<std::string, uintmax_t> Files() {
        std::map<std::string, uintmax_t> files;
        for (const auto& entry : fs::directory_iterator(folder.path())) {
            // Directories count as 0, since file_size has no portable meaning for them. Comparing
            // two maps thus notices added, missing and resized files, but not changed bytes;
            // ExpectHolds has to cover those.
            files[entry.path().filename()] = entry.is_regular_file() ? entry.file_size() : 0;
        }
        return files;
    }

    KeySafeUserRing* Keys(bool encrypted) {
        return encrypted ? ring : nullptr;
    }

    std::string path = folder / "disk.qld";
};

struct Kind {
    const char* name;
    DiskLibCreateType type;  // "custom": in one file
    DiskLibAllocateType allocType;
};

constexpr Kind kinds[] = {
    {"one sparse file", DISKLIB_CREATE_CUSTOM, 0},
    {"monolithicSparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, 0},
    {"twoGbMaxExtentSparse", DISKLIB_CREATE_TWOGB_SPARSE, 0},
    {"monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, DISKLIB_ALLOCATE_ZEROED},
    {"thin monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, DISKLIB_ALLOCATE_ON_DEMAND},
    {"twoGbMaxExtentFlat", DISKLIB_CREATE_TWOGB_FLAT, 0},
};

TEST_F(GrowTest, EveryKindKeepsItsDataAndGetsRoom) {
    for (const Kind& kind : kinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            DiskModel model(capacity, 1);
            if (kind.type == DISKLIB_CREATE_CUSTOM) {
                CreateOneFile(encrypted, &model);
            } else {
                DiskLibCreateParam param = Param(kind.type, path, capacity);
                param.allocType = kind.allocType;
                Create(&param, encrypted, &model);
            }
            KeySafeUserRing* keys = Keys(encrypted);
            // 8192, 16384 and 40960 sectors. The first equals the present size and must succeed
            // and keep the data; the others each grow the result of the round before, so the last
            // starts from an already grown disk.
            for (const uint64_t size : {capacity, 2 * capacity, 5 * capacity}) {
                SCOPED_TRACE(size);
                const auto before = Files();
                const auto stop = [](void*, uint64_t, uint64_t) { return false; };
                if (size != capacity) {
                    EXPECT_EQ(DiskLib_Grow(path.c_str(), keys, size, false, stop, nullptr),
                              DISKLIB_CANCELLED);
                    EXPECT_EQ(Files(), before);
                    ExpectHolds(keys, &model);
                }
                ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), keys, size, false, nullptr, nullptr));
                // resize appends zero bytes, so the comparison also demands that the new room
                // reads as zeros.
                model.data.resize(size * DISKLIB_SECTOR_SIZE);
                ExpectHolds(keys, &model);
                Write(path, keys, &model);
                ExpectHolds(keys, &model);
            }
            const std::string other = folder / "other.qld";
            // There and back, because a rename has to know each file the grow added. So does
            // Unlink: a file it missed would keep the folder from being empty for the next kind.
            EXPECT_DISK_OK(DiskLib_Rename(path.c_str(), other.c_str(), keys));
            EXPECT_DISK_OK(DiskLib_Rename(other.c_str(), path.c_str(), keys));
            ExpectHolds(keys, &model);
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
            EXPECT_TRUE(fs::is_empty(folder.path()));
        }
    }
}

TEST_F(GrowTest, WhatCannotGrowStaysAsItIs) {
    DiskModel model(capacity, 2);
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, capacity);
    Create(&param, false, &model);
    const auto before = Files();
    // One size below the present one, then three near the limit of 64 bits. Rounded up to a grain
    // of 128 sectors, UINT64_MAX - 100 wraps around; UINT64_MAX / 512 is 2^55 - 1, which rounds up
    // to 2^55 sectors, and that times 512 bytes is 2^64, or 0 in 64 bits.
    for (const uint64_t size : {capacity - 1, UINT64_MAX, UINT64_MAX - 100, UINT64_MAX / 512}) {
        EXPECT_EQ(DiskLib_Grow(path.c_str(), nullptr, size, false, nullptr, nullptr), DISKLIB_INVAL)
            << size;
    }
    EXPECT_EQ(Files(), before);
    // One sector more than 64 grains: 8193 is rounded up to 65 grains, 8320 sectors, and the grow
    // succeeds at that size.
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, capacity + 1, false, nullptr, nullptr));
    model.data.resize((capacity + 128) * DISKLIB_SECTOR_SIZE);  // a whole grain
    ExpectHolds(nullptr, &model);

    DiskLibHandle parent = Open(path);
    ASSERT_NE(parent, nullptr);
    const std::string child = folder / "child.qld";
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(parent, child.c_str(), &param));
    ASSERT_DISK_OK(DiskLib_CreateChild(parent, &param, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(parent));
    EXPECT_EQ(DiskLib_Grow(child.c_str(), nullptr, 2 * capacity, false, nullptr, nullptr),
              DISKLIB_PARTIALCHAIN);
}

TEST_F(GrowTest, AFullDiskEndsTheGrow) {
    for (const bool oneFile : {true, false}) {
        SCOPED_TRACE(oneFile);
        DiskModel model(capacity, 6);
        if (oneFile) {
            CreateOneFile(false, &model);
        } else {
            DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, capacity);
            Create(&param, false, &model);
        }
        const auto before = Files();
        // A file size limit plays the full disk. Going past it raises SIGXFSZ, which by default
        // ends the process; when ignored, the write fails with EFBIG and the grow sees an ordinary
        // error.
        signal(SIGXFSZ, SIG_IGN);
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // The flat disk holds 8192 sectors and needs 16384, so a limit of 9192 admits the old
        // length but not the new one. Only the soft limit is lowered; the hard one stays, so an
        // unprivileged process can raise it back.
        const rlimit small = {oneFile ? 1 << 20 : (capacity + 1000) * DISKLIB_SECTOR_SIZE,
                              limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        const DiskLibError error =
            DiskLib_Grow(path.c_str(), nullptr, 2 * capacity, false, nullptr, nullptr);
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_FALSE(DiskLibOk(error));
        EXPECT_EQ(Files(), before);
        ExpectHolds(nullptr, &model);
        EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
}

// Files that a killed grow left behind, or that happen to have a name that the grow wants.
TEST_F(GrowTest, LeftoversAreNoObstacle) {
    DiskModel model(capacity, 3);
    CreateOneFile(false, &model);
    const std::string leftover = path + diskLibMiscOptions.tmpSuffix;
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, leftover, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 2 * capacity, false, nullptr, nullptr));
    WriteFile(folder / "disk-s002.qld", "somebody's");
    model.data.resize(2 * capacity * DISKLIB_SECTOR_SIZE);
    ExpectHolds(nullptr, &model);
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 3 * capacity, false, nullptr, nullptr));
    model.data.resize(3 * capacity * DISKLIB_SECTOR_SIZE);
    ExpectHolds(nullptr, &model);
    EXPECT_EQ(ReadFile(folder / "disk-s002.qld"), "somebody's");
    EXPECT_EQ(Files().size(), 4U);
}

TEST_F(GrowTest, AKilledGrowLosesNothing) {
    std::mt19937 random(5);
    for (int i = 0; i < 12; i++) {
        SCOPED_TRACE(i);
        DiskModel model(capacity, i);
        if (i % 2 == 0) {
            CreateOneFile(false, &model);
        } else {
            DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, capacity);
            Create(&param, false, &model);
        }
        // The fixed seed repeats the same delays in each run: below 150 ms in even rounds, with
        // the one-file disk, and below 5 ms in odd ones.
        const std::chrono::microseconds time(random() % (i % 2 == 0 ? 150000 : 5000));
        KillAfter(time, [&](const Action& begin) {
            // Opened before begin(), so that after it only the grow is left to run. Its results go
            // unchecked, as it may never return.
            DiskLibHandle disk = Open(path);
            DiskLibHandle next = nullptr;
            bool closed = false;
            begin();
            DiskLib_GrowWithHandle(disk, nullptr, 2 * capacity, false, nullptr, nullptr, &next,
                                   &closed);
        });

        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_CHECK_REPAIR);
        ASSERT_NE(disk, nullptr);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // Both sizes are right: 8192 if the kill came before the new size took effect, 16384 if
        // after. The old data must be there either way, and any added room must be zeros.
        if (info->capacity != capacity) {
            model.data.resize(2 * capacity * DISKLIB_SECTOR_SIZE);
        }
        DiskLib_FreeInfo(info);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 3 * capacity, false, nullptr, nullptr));
        model.data.resize(3 * capacity * DISKLIB_SECTOR_SIZE);
        ExpectHolds(nullptr, &model);
        // By hand and not with Unlink, since the kill may leave files that are not part of the
        // disk.
        for (const auto& entry : fs::directory_iterator(folder.path())) {
            fs::remove_all(entry.path());
        }
    }
}

TEST_F(GrowTest, AnOpenDiskComesBack) {
    DiskModel model(capacity, 4);
    CreateOneFile(false, &model);
    DiskLibHandle disk = Open(path);
    DiskLibHandle grown = nullptr;
    bool closed = false;
    ASSERT_DISK_OK(DiskLib_GrowWithHandle(disk, nullptr, 2 * capacity, false, nullptr, nullptr,
                                          &grown, &closed));
    // closed tells who owns the old handle: when true, disk is gone and must be neither used nor
    // closed again, and grown takes its place.
    ASSERT_TRUE(closed);
    ASSERT_NE(grown, nullptr);
    model.data.resize(2 * capacity * DISKLIB_SECTOR_SIZE);
    model.ExpectEqual(grown);
    DiskLibGeometry geometry = {};
    EXPECT_DISK_OK(DiskLib_GetGeometry(grown, &geometry, false));
    EXPECT_EQ(uint64_t{geometry.cylinders} * geometry.heads * geometry.sectors, 2 * capacity);
    EXPECT_DISK_OK(DiskLib_Close(grown));
}

// It has its old size itself until it is opened again.
TEST_F(GrowTest, AnOpenDiskGetsChildrenOfItsNewSize) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(path);
    DiskLibHandle grown = nullptr;
    bool closed = false;
    ASSERT_DISK_OK(DiskLib_GrowWithHandle(disk, nullptr, 2 * capacity, false, nullptr, nullptr,
                                          &grown, &closed));
    // Unlike the one-file disk, this one keeps its handle open through the grow, so the test goes
    // on with disk and closes it itself.
    ASSERT_FALSE(closed);
    const std::string childPath = folder / "child.qld";
    DiskLibCreateParam child = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, childPath.c_str(), &child));
    EXPECT_DISK_OK(DiskLib_CreateChild(disk, &child, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(childPath, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    // Nothing was written to the parent, so a fresh model of 16384 zeroed sectors describes the
    // child.
    DiskModel model(2 * capacity, 7);
    model.WriteRandomly(disk, 10);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
