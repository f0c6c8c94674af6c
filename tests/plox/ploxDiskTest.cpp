// Disks whose data lies on virtual volumes.
#include <future>

#include "disk/diskLibFilters.h"
#include "disk/diskLibNative.h"
#include "plox/ploxObjFixture.h"
#include "support/diskFixture.h"

namespace {

// The base set-up can leave kernel null. The disk library is then neither started nor stopped, so
// SetUp and TearDown must test the same pointer to keep init and exit paired.
class PloxDiskTest : public PloxObjTest {
protected:
    void SetUp() override {
        PloxObjTest::SetUp();
        if (kernel != nullptr) {
            ASSERT_TRUE(DiskLib_Init());
        }
    }
    void TearDown() override {
        if (kernel != nullptr) {
            // The disk library goes first, while what the base fixture set up still stands.
            DiskLib_Exit();
        }
        PloxObjTest::TearDown();
    }
    // A new disk in the namespace; its path.
    std::string MakeDisk() const {
        // The name is the same at each call, so a test has to unlink the disk before it makes
        // another.
        std::string path = nameSpace + "/disk.vd";
        DiskLibCreateParam param = {};
        param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
        param.createType = DISKLIB_CREATE_GARN;
        param.fileName = path.data();
        param.capacity = capacity;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }
    static DiskLibHandle OpenDisk(const std::string& path) {
        DiskLibHandle disk = nullptr;
        // A failed open is recorded but does not stop the test, so the caller may get a null
        // handle.
        EXPECT_DISK_OK(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
        return disk;
    }
    // For a promise.
    static void Done(void* data, MsgList*, DiskLibError error) {
        // The data must point to a promise that outlives the operation, and a promise takes a
        // value only once, so each asynchronous call needs its own.
        static_cast<std::promise<DiskLibError>*>(data)->set_value(error);
    }

    // In sectors.
    static constexpr uint64_t capacity = 8192;
};

TEST_F(PloxDiskTest, ADiskLivesOnAVolume) {
    const size_t before = VolumeCount();
    const std::string path = MakeDisk();
    EXPECT_EQ(VolumeCount(), before + 1);
    DiskModel model(capacity, 1);
    // The model outlives the handle, so the second round also checks that what the first one wrote
    // survives a close and a new open.
    for (int i = 0; i < 2; i++) {
        DiskLibHandle disk = OpenDisk(path);
        model.WriteRandomly(disk, 50);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 16384, false, nullptr, nullptr));
    // The added bytes of the model are zeros, so the grown half of the disk must read as zeros
    // wherever none of the next 50 writes lands.
    model.data.resize(16384 * DISKLIB_SECTOR_SIZE);
    DiskLibHandle disk = OpenDisk(path);
    model.WriteRandomly(disk, 50);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_DISK_OK(DiskLib_GlidoraHintBegin(path.c_str(), "host", nullptr));
    EXPECT_GT(CountRequests(PLOX_FUNCTION(PrepareForBindingChange)), 0u);
    EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    EXPECT_EQ(VolumeCount(), before);
}

// At once, or prepared by another thread while the disk is still written.
TEST_F(PloxDiskTest, TheArraySnapshotsADisk) {
    const PloxLongTasks tasks;
    const size_t before = VolumeCount();
    for (const bool ahead : {false, true}) {
        const std::string path = MakeDisk();
        const std::string child = nameSpace + "/child.vd";
        DiskModel model(capacity, 1);
        DiskLibHandle disk = OpenDisk(path);
        DiskLibCreateParam param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
        // Set after the library has filled the parameters from the parent, and before both calls
        // that take them.
        param.flags = CREATE_NATIVE_SNAPSHOT;
        if (ahead) {
            std::promise<DiskLibError> result;
            EXPECT_EQ(DiskLib_PrepareChild(disk, &param, Done, &result, nullptr, nullptr),
                      DISKLIB_ASYNC);
            // Blocks until Done has run. The promise lives in this block, so leaving earlier would
            // give the callback a dead object.
            EXPECT_DISK_OK(result.get_future().get());
        }
        // These writes come after the preparation, yet the child must contain them: its model
        // starts below as a copy of this one.
        model.WriteRandomly(disk, 50);
        ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        EXPECT_EQ(VolumeCount(), before + 2);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // From here the two models part. The child's writes go into the copy only, so comparing
        // the parent with the old model shows that none of them reached it.
        DiskModel childModel = model;
        disk = OpenDisk(child);
        childModel.WriteRandomly(disk, 50);
        childModel.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenDisk(path);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        for (const std::string& name : {child, path}) {
            EXPECT_DISK_OK(DiskLib_Unlink(name.c_str(), nullptr));
        }
        EXPECT_EQ(VolumeCount(), before);
    }
}

TEST_F(PloxDiskTest, AVolumesPolicyChangesMeanwhile) {
    const PloxLongTasks tasks;
    const std::string path = MakeDisk();
    DiskLibHandle disk = OpenDisk(path);
    char* text = nullptr;
    ASSERT_DISK_OK(DiskLib_GetObjectId(disk, &text));
    const Owned<char> uri(text);
    // The first round sets "new". In the second the daemon refuses "newer", so the failure must
    // reach the callback and the volume must keep "new", which is why both rounds expect the same
    // policy.
    for (const bool succeeds : {true, false}) {
        if (!succeeds) {
            daemon.Refuse(PLOX_FUNCTION(UpdateProfileForVirtualVolume), PLOX_FAULT(STORAGE_FAULT));
        }
        std::promise<DiskLibError> result;
        EXPECT_EQ(DiskLib_ChangePolicyWithHandle(disk, succeeds ? "new" : "newer", nullptr, nullptr,
                                                 Done, &result, nullptr),
                  DISKLIB_ASYNC);
        EXPECT_EQ(DiskLibOk(result.get_future().get()), succeeds);
        EXPECT_EQ(PolicyOf(uri.get() + Uri("").size()), "new");
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
