// First-class disks that are encrypted, and snapshots that the storage takes.
#include <algorithm>

#include "firstClassDisks.h"
#include "keyProvider.h"
#include "support/testFilters.h"

namespace {

constexpr char plainPolicy[] = " <fast/>";
constexpr char secretPolicy[] = " <secret/>";
const std::string secretDisk = std::string(volume) + "/secret.kelp";

class CryptoTest : public FirstClassDiskTest {
protected:
    // A skip in the base SetUp returns only from that function, so this one has to ask before it
    // goes on.
    void SetUp() override {
        FirstClassDiskTest::SetUp();
        if (!IsSkipped()) {
            TestFilters::KnowPolicies();
        }
    }

    KeyProvider mKeys;
};

// Takes one disk from its first key to a second and then to none, and compares the data after each
// change. A key is lost as soon as it has been replaced, so the checks after that can't succeed
// with its help.
TEST_F(CryptoTest, KeysChangeAndGo) {
    const auto uuid = CreateEncrypted(secretDisk);
    DiskModel model(capacity, 1);
    Write(uuid, model);
    EXPECT_EQ(KeyOf(uuid), "provider/first");
    const std::string path = PathOf(uuid);
    const DiskCrypto second = {DiskCrypto::kShallowRecrypt, "second", "provider"};
    // A disk that is encrypted already can't be encrypted again, not even with another key.
    // Recrypt is the call that changes keys.
    EXPECT_EQ(mDisks.Encrypt(mDatastore, uuid, {DiskCrypto::kEncrypt, "second", "provider"},
                             secretPolicy, "", nullptr, nullptr),
              ECode::BadState);
    // The shallow recrypt has to leave the disk at its path, which is compared below. Decrypt, in
    // contrast, puts the disk into another file and the old path goes away.
    ASSERT_EQ(mDisks.Recrypt(mDatastore, uuid, second, "", "", nullptr, nullptr), ECode::Success)
        << Reason();
    mKeys.Lose("first");
    EXPECT_EQ(KeyOf(uuid), "provider/second");
    EXPECT_EQ(PathOf(uuid), path);
    Check(uuid, model);

    // The copy in the clear is the same disk for all who know it.
    std::string machineUuids[2];
    // Read now, since this file no longer exists once Decrypt has succeeded.
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(path, machineUuids[0]), ECode::Success);
    // The lock of this reader makes Decrypt fail. The disk then has to be where it was.
    const DiskLibHandle reader = Open(path, OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK);
    EXPECT_NE(mDisks.Decrypt(mDatastore, uuid, "", "", nullptr, nullptr), ECode::Success);
    EXPECT_DISK_OK(DiskLib_Close(reader));
    EXPECT_EQ(PathOf(uuid), path);
    // The encrypted disk still exists but isn't among those counted, so 0 means that the failed
    // attempt left no copy.
    EXPECT_EQ(NumDescriptors(), 0);
    ASSERT_EQ(mDisks.Decrypt(mDatastore, uuid, "", "thin", nullptr, nullptr), ECode::Success)
        << Reason();
    mKeys.Lose("second");
    // KeyOf gives the provider and the key with a slash between them, so a lone slash means that
    // there is neither.
    EXPECT_EQ(KeyOf(uuid), "/");
    EXPECT_FALSE(fs::exists(path));
    Check(uuid, model);
    EXPECT_EQ(mDisks.QueryDiskDDBUuid(PathOf(uuid), machineUuids[1]), ECode::Success);
    EXPECT_EQ(machineUuids[0], machineUuids[1]);
    EXPECT_EQ(mDisks.Decrypt(mDatastore, uuid, "", "", nullptr, nullptr), ECode::BadState);
}

// Tries each pair of disk and policy with a range of crypto types, then shows the same rule at
// work in a clone.
TEST_F(CryptoTest, CopiesNeedAPolicyThatFits) {
    const auto secret = CreateEncrypted(secretDisk);
    const auto plain = Create("plain")->uuid;
    DiskModel model(capacity, 1);
    Write(secret, model);
    using Type = DiskCrypto::CryptoType;
    struct {
        // A reference to one of the two locals above, which outlive the table.
        const std::shared_ptr<DiskUuid>& uuid;
        const char* policy;
        std::vector<Type> allowed;
    } const cases[] = {
        {plain, plainPolicy, {DiskCrypto::kNoChange}},
        {plain, secretPolicy, {DiskCrypto::kEncrypt}},
        {secret, "", {DiskCrypto::kDecrypt}},
        {secret,
         secretPolicy,
         {DiskCrypto::kNoChange, DiskCrypto::kDeepRecrypt, DiskCrypto::kShallowRecrypt}}};
    for (const auto& [uuid, policy, allowed] : cases) {
        std::shared_ptr<DiskPath> path;
        ASSERT_EQ(DiskPath::Create(PathOf(uuid), path), ECode::Success);
        // Each number from 0 to 5 is tried as a type. Those in the row's list have to pass and the
        // others have to be refused, so a type that is wrongly let through is noticed too.
        for (uint32_t type = 0; type <= 5; type++) {
            const bool fits = std::ranges::find(allowed, Type(type)) != allowed.end();
            EXPECT_EQ(Util::ValidateCryptoParam(path, policy, Type(type)),
                      fits ? ECode::Success : ECode::InvalidArgument)
                << policy << " " << type;
        }
    }

    DiskCloneParam param;
    param.datastore = mOther;
    param.diskType = DiskType::kThin;
    param.name = NameOf("clone");
    std::shared_ptr<DiskInfo> clone;
    // No policy is set, and for an encrypted disk the third row above allows only kDecrypt with
    // that. The default type is refused, and the same call passes once the type is changed.
    EXPECT_EQ(mDisks.Clone(mDatastore, secret, param, clone, mPts), ECode::InvalidArgument);
    param.crypto.type = DiskCrypto::kDecrypt;
    ASSERT_EQ(mDisks.Clone(mDatastore, secret, param, clone, mPts), ECode::Success) << Reason();
    // Without this key the clone can be read only if it really lies there in the clear.
    mKeys.Lose("first");
    Check(clone->uuid, model, mOther);
}

TEST_F(CryptoTest, PoliciesChange) {
    const std::shared_ptr<DiskInfo> info = Create("disk");
    DiskModel model(capacity, 1);
    Write(info->uuid, model);
    // Compares the data after every call, whether it was refused or not, and leaves it to the
    // caller to judge the result.
    const auto change = [&](const char* policy, const char* provisioning) {
        const ECode result =
            mDisks.UpdatePolicy(info->path, policy, provisioning, nullptr, nullptr);
        Check(info->uuid, model);
        return result;
    };
    EXPECT_EQ(change("", ""), ECode::Success) << Reason();
    // Decrypt takes "thin" in the test above, but here it is refused as not supported, while
    // "thick" is refused as an argument.
    EXPECT_EQ(change("", "thin"), ECode::NotSupported);
    EXPECT_EQ(change("", "thick"), ECode::InvalidArgument);
    EXPECT_EQ(change("<unknown/>", ""), ECode::Disk);
    // The policy asks for a filter that this host doesn't have.
    EXPECT_NE(mDisks.Encrypt(mDatastore, info->uuid, {DiskCrypto::kEncrypt, "key", "provider"},
                             secretPolicy, "", nullptr, nullptr),
              ECode::Success);
    Check(info->uuid, model);
    // Only the disk itself is left, and no half-made encrypted copy.
    EXPECT_EQ(NumDescriptors(), 1);
}

// Such a link has all of its data, and names the snapshot only for those who ask.
TEST_F(CryptoTest, SnapshotsOfTheStorageGoWithoutACombine) {
    const auto uuid = Create("disk")->uuid;
    DiskModel model(capacity, 1);
    Write(uuid, model);
    std::shared_ptr<SnapshotUuid> snapshot;
    const std::string base = PathOf(uuid);
    std::shared_ptr<DiskPath> path, child;
    ASSERT_EQ(DiskPath::Create(base, path), ECode::Success);
    // The disk is stamped before it is cloned, so it is the base that carries the identity of the
    // snapshot. The child has its entry removed below.
    ASSERT_EQ(mDisks.StampNewSnapshotInfo(path, "of the storage", snapshot), ECode::Success);
    const std::string top = std::string(volume) + "/child.kelp";
    ASSERT_EQ(DiskPath::Create(top, child), ECode::Success);
    {
        const DiskLibHandle source = Open(base, OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK);
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, top, capacity);
        EXPECT_DISK_OK(DiskLib_Clone(source, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(source));
        const DiskLibHandle disk = Open(top, OPEN_INFO_ONLY);
        // These entries alone make the clone a child of the base. It was copied in full and needs
        // no data from there.
        const DiskLibDBEntry entries[] = {{"nativeParentHint", base.c_str()},
                                          {"nativeParentCID", "12345678"}};
        EXPECT_DISK_OK(DiskLib_DBEntriesSet(disk, entries, 2));
        EXPECT_DISK_OK(DiskLib_DBRemove(disk, "hrb.snap.Id"));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    // From here on the uuid leads to the child, and the snapshot is found through the parent that
    // the child names.
    ASSERT_EQ(mDisks.UpdatePath(mDatastore, uuid, child, mPts), ECode::Success);
    EXPECT_EQ(Descriptions(uuid), "of the storage;");
    Write(uuid, model);

    // The base can't be removed while this reader has it locked. The snapshot has to stay listed,
    // so that the second attempt can succeed.
    const DiskLibHandle reader = Open(base, OPEN_LOCK | OPEN_RDONLY);
    EXPECT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, snapshot, mPts), ECode::Disk);
    EXPECT_DISK_OK(DiskLib_Close(reader));
    EXPECT_EQ(Descriptions(uuid), "of the storage;");
    ASSERT_EQ(mDisks.DeleteSnapshot(mDatastore, uuid, snapshot, mPts), ECode::Success) << Reason();
    EXPECT_FALSE(fs::exists(base));
    EXPECT_EQ(Descriptions(uuid), "");
    // The model has writes from before and after the snapshot, and the base is gone, so the child
    // must hold both.
    Check(uuid, model);
    std::shared_ptr<DiskInfo> info;
    EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kAll, info), ECode::Success) << Reason();
    EXPECT_EQ(info->uuid->AsString(), uuid->AsString());
    EXPECT_EQ(info->name->Value(), "disk");
}

}  // namespace
