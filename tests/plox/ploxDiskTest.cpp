// Disks whose data lies on virtual volumes.
#include <atomic>
#include <future>
#include <thread>

#include "disk/diskLibNative.h"
#include "object/objLibVec.h"
#include "plox/ploxObjFixture.h"
#include "support/diskFixture.h"
#include "thread/poll.h"
#include "thread/vThread.h"
#include "thread/worker.h"

namespace {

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
            DiskLib_Exit();
        }
        PloxObjTest::TearDown();
    }
};

TEST_F(PloxDiskTest, ADiskLivesOnAVolume) {
    std::string path = nameSpace + "/disk.vd";
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_GARN;
    param.fileName = path.data();
    param.capacity = 8192;
    const size_t before = VolumeCount();
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    EXPECT_EQ(VolumeCount(), before + 1);
    DiskModel model(param.capacity, 1);
    for (int i = 0; i < 2; i++) {
        DiskLibHandle disk = nullptr;
        ASSERT_DISK_OK(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
        model.WriteRandomly(disk, 50);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, 16384, false, nullptr, nullptr));
    model.data.resize(16384 * DISKLIB_SECTOR_SIZE);
    DiskLibHandle disk = nullptr;
    EXPECT_DISK_OK(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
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
    Poll_InitDefault();
    ASSERT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
    ASSERT_TRUE(ObjLib_InitAsync());
    std::atomic<bool> isEnding = false;
    std::thread loop([&] {
        while (!isEnding) {
            Poll_LoopTimeout(false, nullptr, 0, 10000);
        }
    });
    const size_t before = VolumeCount();
    for (const bool ahead : {false, true}) {
        std::string path = nameSpace + "/disk.vd";
        const std::string child = nameSpace + "/child.vd";
        DiskLibCreateParam param = {};
        param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
        param.createType = DISKLIB_CREATE_GARN;
        param.fileName = path.data();
        param.capacity = 8192;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskModel model(param.capacity, 1);
        DiskLibHandle disk = nullptr;
        ASSERT_DISK_OK(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
        param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
        param.flags = CREATE_NATIVE_SNAPSHOT;
        if (ahead) {
            std::promise<DiskLibError> result;
            const auto done = [](void* data, MsgList*, DiskLibError error) {
                static_cast<std::promise<DiskLibError>*>(data)->set_value(error);
            };
            EXPECT_EQ(DiskLib_PrepareChild(disk, &param, done, &result, nullptr, nullptr),
                      DISKLIB_ASYNC);
            EXPECT_DISK_OK(result.get_future().get());
        }
        model.WriteRandomly(disk, 50);
        ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        EXPECT_EQ(VolumeCount(), before + 2);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        DiskModel childModel = model;
        ASSERT_DISK_OK(DiskLib_Open(child.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
        childModel.WriteRandomly(disk, 50);
        childModel.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        ASSERT_DISK_OK(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk));
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        for (const std::string& name : {child, path}) {
            EXPECT_DISK_OK(DiskLib_Unlink(name.c_str(), nullptr));
        }
        EXPECT_EQ(VolumeCount(), before);
    }
    EXPECT_EQ(ObjLib_ExitAsync(), OBJLIB_SUCCESS);
    isEnding = true;
    loop.join();
    Worker_Exit();
    Poll_Exit();
}

}  // namespace
