// Disks whose data lies on virtual volumes.
#include "disk/diskLib.h"
#include "plox/ploxObjFixture.h"
#include "support/diskFixture.h"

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
    EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), nullptr));
    EXPECT_EQ(VolumeCount(), before);
}

}  // namespace
