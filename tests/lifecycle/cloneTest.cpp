#include <signal.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

#include "io/fileIO.h"
#include "platform/cryptoKey.h"
#include "platform/keyLocator.h"
#include "support/diskFixture.h"
#include "support/logCapture.h"

namespace {

constexpr uint64_t capacity = 20000;

// A base with two children, whose parents were left alone since.
class CloneTest : public DiskTest {
protected:
    void MakeChain(bool encrypted) {
        DiskLibCreateParam param =
            Param(DISKLIB_CREATE_TWOGB_SPARSE, folder / "base.qld", capacity);
        param.grainSize = 16;
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        KeySafeUserRing* keys = encrypted ? ring : nullptr;
        for (const char* name : {"child1.qld", "child2.qld"}) {
            DiskLibHandle disk = Open(top, OPEN_LOCK | OPEN_PARENT, keys);
            ASSERT_NE(disk, nullptr);
            model.WriteRandomly(disk, 25);
            DiskLibCreateParam child = {};
            const std::string path = folder / name;
            ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &child));
            if (encrypted) {
                Encrypt(&child);
            }
            ASSERT_DISK_OK(DiskLib_CreateChild(disk, &child, nullptr, nullptr));
            ASSERT_DISK_OK(DiskLib_Close(disk));
            top = path;
        }
        source = Open(top, OPEN_LOCK | OPEN_PARENT, keys);
        ASSERT_NE(source, nullptr);
        model.WriteRandomly(source, 25);
    }
    ~CloneTest() override {
        if (source != nullptr) {
            EXPECT_DISK_OK(DiskLib_Close(source));
        }
    }

    void ExpectHolds(const std::string& path, KeySafeUserRing* keys, int32_t links) {
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT, keys);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->numLinks, links);
        EXPECT_EQ(info->cipher != nullptr, keys != nullptr);
        DiskLib_FreeInfo(info);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    std::string top = folder / "base.qld";
    DiskModel model{capacity, 7};
    DiskLibHandle source = nullptr;
};

struct Progress {
    uint64_t done = 0;
    uint64_t total = 0;
    int callsLeft = -1;
};

bool Report(void* data, uint64_t done, uint64_t total) {
    auto* progress = static_cast<Progress*>(data);
    EXPECT_GE(done, progress->done);
    EXPECT_LE(done, total);
    progress->done = done;
    progress->total = total;
    return progress->callsLeft < 0 || progress->callsLeft-- > 0;
}

TEST_F(CloneTest, AChainBecomesADiskOfAnyKind) {
    MakeChain(false);
    for (const DiskKind& kind : diskKinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            const std::string path = folder / "copy.qld";
            DiskLibCreateParam param = Param(kind.type, path, 0);
            kind.Adjust(&param);
            if (encrypted) {
                Encrypt(&param);
                param.flags |= CREATE_CHANGE_CONFIG;
            }
            Progress progress;
            ASSERT_DISK_OK(DiskLib_Clone(source, &param, Report, &progress));
            EXPECT_EQ(progress.done, progress.total);
            ExpectHolds(path, encrypted ? ring : nullptr, 1);
            ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), encrypted ? ring : nullptr));
        }
    }
}

// Zeros that hide data of the parents come along, also where the sibling has larger grains.
TEST_F(CloneTest, ALinkBecomesASibling) {
    MakeChain(false);
    std::fill_n(model.data.begin() + 1000 * DISKLIB_SECTOR_SIZE, 9000 * DISKLIB_SECTOR_SIZE, 0);
    ASSERT_DISK_OK(DiskLib_Write(source, 1000, 9000, model.data.data() + 1000 * DISKLIB_SECTOR_SIZE,
                                 nullptr, nullptr));
    for (const uint64_t grain : {8, 128, 1024}) {
        SCOPED_TRACE(grain);
        const std::string path = folder / "sibling.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, 0);
        param.grainSize = grain;
        ASSERT_DISK_OK(DiskLib_CloneChild(source, &param, nullptr, nullptr));
        ExpectHolds(path, nullptr, 3);
        ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    }
}

// Who may open a copy is known when the source's key can be asked for again. Else there is none.
// The copy opens its parents, too.
TEST_F(CloneTest, ASourceThatKeepsTheParentsIsRefusedAtOnce) {
    MakeChain(false);
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, folder / "copy.qld", 0);
    const auto clone = [&](const std::string& parent) {
        const LogCapture log;
        const DiskLibError error = DiskLib_CloneChildWithDestParent(
            source, parent.empty() ? nullptr : parent.c_str(), &param, nullptr, nullptr, 0);
        EXPECT_FALSE(log.has("Lock timed out"));
        return error;
    };
    EXPECT_EQ(clone(top), DISKLIB_LOCKED);
    EXPECT_DISK_OK(DiskLib_Close(source));
    source = Open(top, OPEN_LOCK | OPEN_PARENT | OPEN_MULTIWRITER);
    EXPECT_EQ(clone(""), DISKLIB_LOCKED);
    EXPECT_EQ(clone(folder / "base.qld"), DISKLIB_LOCKED);
    EXPECT_DISK_OK(DiskLib_Close(source));
    source = Open(folder / "base.qld", OPEN_LOCK | OPEN_PARENT | OPEN_MULTIWRITER);
    EXPECT_EQ(clone(""), DISKLIB_INVAL);
}

TEST_F(CloneTest, ACopyIsEncryptedLikeItsSource) {
    static CryptoKey* key;
    const CryptoCipher* cipher = nullptr;
    ASSERT_EQ(CryptoCipher_FromString("AES-256", &cipher), CRYPTO_ERROR_SUCCESS);
    ASSERT_EQ(CryptoKey_Generate(cipher, &key), CRYPTO_ERROR_SUCCESS);
    for (const bool named : {false, true}) {
        SCOPED_TRACE(named);
        if (named) {
            ASSERT_EQ(KeySafeUserRing_Create(&ring), KEYSAFE_ERROR_SUCCESS);
            ASSERT_EQ(KeySafeUserRing_AddFQID(ring, "provider", "key", key), KEYSAFE_ERROR_SUCCESS);
            KeyLocator_SetSource([](const KeyLocator*, CryptoKey** found) {
                *found = CryptoKey_Clone(key);
                return KEYLOC_ERROR_SUCCESS;
            });
        }
        MakeChain(true);
        for (const bool whole : {true, false}) {
            const std::string path = folder / "copy.qld";
            DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, path, 0);
            const DiskLibError error = whole ? DiskLib_Clone(source, &param, nullptr, nullptr)
                                             : DiskLib_CloneChild(source, &param, nullptr, nullptr);
            if (named) {
                ASSERT_DISK_OK(error);
                ExpectHolds(path, ring, whole ? 1 : 3);
                ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), ring));
            } else {
                EXPECT_EQ(DiskLibErrorCode(error), DISKLIB_NOKEY);
                EXPECT_FALSE(std::filesystem::exists(path));
            }
        }
        EXPECT_DISK_OK(DiskLib_Close(source));
        source = nullptr;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            std::filesystem::remove_all(entry);
        }
        top = folder / "base.qld";
        model = DiskModel(capacity, 8);
        KeySafeUserRing_Destroy(ring);
        ring = nullptr;
    }
    KeyLocator_SetSource(nullptr);
    CryptoKey_Free(key);
}

TEST_F(CloneTest, NothingOldShowsThroughACopy) {
    MakeChain(false);
    std::string data = folder / "data.img";
    std::ofstream(data) << std::string(capacity * DISKLIB_SECTOR_SIZE, 'x');
    const std::string path = folder / "copy.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_CUSTOM, path, 0);
    ObjExtParams* objParams = nullptr;
    ASSERT_DISK_OK(DiskLib_CreateObjExtParams(path.c_str(), DISKLIB_CREATE_MONOLITHIC_FLAT, 0,
                                              nullptr, nullptr, &objParams));
    DiskLibExtentCreateParam extent = {};
    extent.backingFile = data.data();
    extent.perm = 2;
    extent.length = capacity;
    extent.extentType = 1;
    extent.objParams = objParams;
    extent.flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
    param.descriptorCreateType = DISKLIB_CREATE_MONOLITHIC_FLAT;
    param.extents = &extent;
    param.numExtents = 1;
    Progress progress;
    progress.callsLeft = 0;
    EXPECT_EQ(DiskLib_Clone(source, &param, Report, &progress), DISKLIB_CANCELLED);
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(std::filesystem::exists(data));  // was there before
    const DiskLibError error = DiskLib_Clone(source, &param, nullptr, nullptr);
    DiskLib_FreeObjExtParams(&objParams);
    ASSERT_DISK_OK(error);
    ExpectHolds(path, nullptr, 1);
}

TEST_F(CloneTest, PiecesOfAnySizeMakeWholeGrains) {
    MakeChain(false);
    const int32_t usual = diskLibMiscOptions.copyChunkSectors;
    diskLibMiscOptions.copyChunkSectors = 100;
    const std::string path = folder / "copy.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_STREAM_OPTIMIZED, path, 0);
    const DiskLibError error = DiskLib_Clone(source, &param, nullptr, nullptr);
    diskLibMiscOptions.copyChunkSectors = usual;
    ASSERT_DISK_OK(error);
    ExpectHolds(path, nullptr, 1);
}

TEST_F(CloneTest, AFullDiskEndsTheCopy) {
    MakeChain(false);
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small = {1 << 20, limit.rlim_max};
    for (const DiskLibCreateType type :
         {DISKLIB_CREATE_MONOLITHIC_SPARSE, DISKLIB_CREATE_MONOLITHIC_FLAT}) {
        const std::string path = folder / "copy.qld";
        DiskLibCreateParam param = Param(type, path, 0);
        setrlimit(RLIMIT_FSIZE, &small);
        const DiskLibError error = DiskLib_Clone(source, &param, nullptr, nullptr);
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_FALSE(DiskLibOk(error));
        EXPECT_FALSE(std::filesystem::exists(path));
    }
    model.ExpectEqual(source);
}

// Only what is there takes time.
TEST_F(CloneTest, AHugeDiskIsCopiedByItsData) {
    constexpr uint64_t sectors = (uint64_t{5} << 31) + 77;  // 5 TiB
    const std::string path = folder / "huge.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_SPARSE, path, sectors);
    param.splitSize = sectors / 4;
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    source = Open(path);
    ASSERT_NE(source, nullptr);
    const std::string data(7 * DISKLIB_SECTOR_SIZE, 'x');
    const uint64_t places[] = {0, sectors / 2, sectors - 7};
    for (const uint64_t place : places) {
        ASSERT_DISK_OK(DiskLib_Write(source, place, 7, data.data(), nullptr, nullptr));
    }
    const std::string copyPath = folder / "copy.qld";
    DiskLibCreateParam copy = Param(DISKLIB_CREATE_TWOGB_SPARSE, copyPath, 0);
    copy.splitSize = sectors / 4;
    Progress progress;
    ASSERT_DISK_OK(DiskLib_Clone(source, &copy, Report, &progress));
    EXPECT_EQ(progress.done, progress.total);
    DiskLibHandle disk = Open(copyPath);
    ASSERT_NE(disk, nullptr);
    for (const uint64_t place : places) {
        std::string held(data.size(), '-');
        EXPECT_DISK_OK(DiskLib_Read(disk, place, 7, held.data(), nullptr, nullptr));
        EXPECT_EQ(held, data);
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(CloneTest, AStoppedCopyLeavesNothing) {
    MakeChain(false);
    const auto countFiles = [&] {
        return std::distance(std::filesystem::directory_iterator(folder.path()), {});
    };
    const auto before = countFiles();
    for (const DiskKind& kind : diskKinds) {
        for (int calls = 0; calls < 4; calls++) {
            DiskLibCreateParam param = Param(kind.type, folder / "copy.qld", 0);
            kind.Adjust(&param);
            Progress progress;
            progress.callsLeft = calls;
            const DiskLibError error = DiskLib_Clone(source, &param, Report, &progress);
            if (error == DISKLIB_SUCCESS) {  // all had been reported
                ASSERT_DISK_OK(DiskLib_Unlink(param.fileName, nullptr));
            } else {
                EXPECT_EQ(error, DISKLIB_CANCELLED);
            }
            EXPECT_EQ(countFiles(), before) << kind.name << ", stopped after " << calls;
        }
    }
}

TEST_F(CloneTest, RangesAreCheckedBeforeAnythingIsCopied) {
    MakeChain(false);
    const std::string path = folder / "target.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, path, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle target = Open(path);
    ASSERT_NE(target, nullptr);
    const auto copy = [&](std::vector<DiskLibCopyRange> ranges) {
        return DiskLib_CopyData(source, target, ranges.data(), static_cast<uint32_t>(ranges.size()),
                                false, 0, nullptr, nullptr);
    };
    EXPECT_EQ(copy({{0, 10, 0}, {100, 10, 9}}), DISKLIB_INVAL);
    EXPECT_EQ(copy({{0, 10, 0}, {9, 10, 100}}), DISKLIB_INVAL);
    EXPECT_EQ(copy({{capacity - 5, 6, 0}}), DISKLIB_INVAL);
    EXPECT_EQ(copy({{5, UINT64_MAX - 3, 0}}), DISKLIB_INVAL);
    EXPECT_DISK_OK(copy({}));
    EXPECT_DISK_OK(copy({{capacity / 2, capacity / 2, capacity / 2}, {0, capacity / 2, 0}}));
    model.ExpectEqual(target);
    EXPECT_DISK_OK(DiskLib_Close(target));
}

}  // namespace
