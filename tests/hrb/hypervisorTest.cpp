// First-class disks on the hypervisor: those that a filter encrypts, and those that are raw devices
// of the host.
#include "keyProvider.h"
#include "onHypervisor.h"

namespace {

using OnHypervisorTest = OnHypervisor<FirstClassDiskTest>;

// Takes a disk through encryption, other keys and decryption, then moves a map of a raw device and
// turns it into a thin disk. In both tests a DiskModel is written first and compared after the
// changes, so a change that loses data shows. Old keys are lost on purpose once they are no longer
// needed, which proves that the data doesn't depend on them. Steps that must be refused come
// before the same steps done right.
TEST_F(OnHypervisorTest, DisksAreEncryptedAndGetOtherKeys) {
    KeyProvider keys;
    const std::string policy = EncryptionPolicy();
    const auto uuid = Create("disk")->uuid;
    const std::string plain = PathOf(uuid);
    DiskModel model(capacity, 1);
    Write(uuid, model);
    std::string machineUuids[2];
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(plain, machineUuids[0]), ECode::Success);

    // The filter doesn't want it.
    const DiskCrypto first = {DiskCrypto::kEncrypt, "first", "provider"};
    const DiskCrypto second = {DiskCrypto::kDeepRecrypt, "second", "provider"};
    mFilters->On("encryption-29 attach", DULSE_NO_SPACE);
    EXPECT_EQ(mDisks.Encrypt(mDatastore, uuid, first, policy, "", nullptr, nullptr), ECode::Disk);
    // The answer set above stays in force until it is replaced, so the encryption below would fail
    // too.
    mFilters->On("encryption-29 attach", DULSE_SUCCESS);
    // A second descriptor would be the copy that the failed encryption had begun.
    EXPECT_EQ(NumDescriptors(), 1);
    Check(uuid, model);

    ASSERT_EQ(mDisks.Encrypt(mDatastore, uuid, first, policy, "", nullptr, nullptr), ECode::Success)
        << Reason();
    EXPECT_EQ(KeyOf(uuid), "provider/first");
    // The encrypted disk lies under another path and the plain file is gone, so later steps ask
    // PathOf again.
    EXPECT_FALSE(fs::exists(plain));
    Write(uuid, model);
    ASSERT_EQ(mDisks.Recrypt(mDatastore, uuid, second, policy, "", nullptr, nullptr),
              ECode::Success)
        << Reason();
    keys.Lose("first");
    EXPECT_EQ(KeyOf(uuid), "provider/second");
    Check(uuid, model);
    ASSERT_EQ(mDisks.Decrypt(mDatastore, uuid, "", "", nullptr, nullptr), ECode::Success)
        << Reason();
    keys.Lose("second");
    Check(uuid, model);
    EXPECT_EQ(KeyOf(uuid), "/");
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(PathOf(uuid), machineUuids[1]), ECode::Success);
    // The identity in the descriptor has outlived three changes of the disk, though its path and
    // its keys changed.
    EXPECT_EQ(machineUuids[0], machineUuids[1]);
    EXPECT_EQ(NumDescriptors(), 1);
}

TEST_F(OnHypervisorTest, MapsOfDevicesMove) {
    const std::string device = mVolumes->AddDisk("naa.1", capacity * DISKLIB_SECTOR_SIZE);
    DiskCreateParam request;
    request.datastore = mDatastore;
    request.name = NameOf("map");
    request.devicePath = device;
    request.diskType = DiskType::kRawDeviceMap;
    std::shared_ptr<DiskInfo> info;
    ASSERT_EQ(mDisks.Create(request, info, mPts, nullptr, nullptr), ECode::Success) << Reason();
    EXPECT_EQ(info->diskType, DiskType::kRawDeviceMap);
    const auto uuid = info->uuid;
    DiskModel model(capacity, 1);
    Write(uuid, model);

    // Another map of the same device, then a disk with the data.
    DiskRelocateParam param;
    param.datastore = mOther;
    param.diskType = DiskType::kRawDeviceMap;
    // A map needs a device to point to, so the move is refused without a name. The disk stays
    // where it was, as the next call moves it from there.
    EXPECT_EQ(mDisks.Relocate(mDatastore, uuid, param, info), ECode::InvalidArgument);
    param.deviceName = device;
    ASSERT_EQ(mDisks.Relocate(mDatastore, uuid, param, info), ECode::Success) << Reason();
    EXPECT_EQ(info->diskType, DiskType::kRawDeviceMap);
    Check(uuid, model, mOther);
    // Also clears the name of the device, which a thin disk doesn't take.
    param = {};
    param.datastore = mDatastore;
    param.diskType = DiskType::kThin;
    ASSERT_EQ(mDisks.Relocate(mOther, uuid, param, info), ECode::Success) << Reason();
    EXPECT_EQ(info->diskType, DiskType::kThin);
    Check(uuid, model);
}

}  // namespace
