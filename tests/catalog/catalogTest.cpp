// The catalog as a host uses it, on datastores with real disks.
#include "catalog/catalog.h"

#include <unistd.h>

#include <filesystem>
#include <thread>

#include "catalog/catalogInt.h"
#include "catalog/diskInventory.h"
#include "support/diskFixture.h"
#include "support/logCapture.h"
#include "support/simulatedKernel.h"

namespace {

using namespace HrbLib;
namespace fs = std::filesystem;

constexpr char volume[] = "/garn/volumes/ds1";

std::shared_ptr<DiskUuid> UuidOf(uint8_t number) {
    UUID uuid = {};
    uuid.bytes[0] = static_cast<uint8_t>(number * 37);
    uuid.bytes[15] = number;
    uuid.bytes[1] = 1;
    return DiskUuid::Create(uuid);
}

class HostCatalogTest : public DiskTest {
protected:
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "no rights to mount";
        }
        fs::create_directories(volume);
        Kernel_SetHost(KernelHost::LockingLinux);
        ASSERT_EQ(DatastorePath::Create(volume, mDatastore), ECode::Success);
        HrbCatalog_Init();
    }
    void TearDown() override {
        HrbCatalog_Reset();
        Kernel_SetHost(KernelHost::Detected);
        tse::IgnoreError();
        if (mDatastore != nullptr) {
            fs::remove_all(volume);
        }
    }

    static std::shared_ptr<DiskPath> PathOf(const std::string& name) {
        std::shared_ptr<DiskPath> path;
        EXPECT_EQ(DiskPath::Create(std::string(volume) + "/" + name, path), ECode::Success);
        return path;
    }
    // The path that the catalog has for a disk, without its datastore, or "".
    std::string Recorded(uint8_t number) {
        std::shared_ptr<StorageData> record;
        std::shared_ptr<DiskPath> path;
        const ECode result = gCatalog->Get(mDatastore, UuidOf(number), record);
        tse::IgnoreError();
        if (result != ECode::Success) {
            EXPECT_EQ(result, ECode::NotFound);
            return "";
        }
        EXPECT_EQ(record->DiskPath(path), ECode::Success);
        return path->Value().substr(sizeof volume);
    }

    ECode Subscribe() {
        return gCatalog->SubscribeDatastore(mDatastore);
    }

    void MakeDisk(const std::string& name, uint8_t number) {
        const std::string path = PathOf(name)->Value();
        fs::create_directories(fs::path(path).parent_path());
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 16);
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        Label(name, number);
    }
    void MakeChild(const std::string& parent, const std::string& name) {
        const DiskLibHandle disk = Open(PathOf(parent)->Value(), OPEN_PARENT | OPEN_LOCK);
        DiskLibCreateParam param = {};
        std::string path = PathOf(name)->Value();
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
        EXPECT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    void Label(const std::string& name, uint8_t number) {
        const DiskLibHandle disk = Open(PathOf(name)->Value(), OPEN_LOCK);
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "hrb.uuid", UuidOf(number)->AsString().c_str()));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    ECode Reconcile(bool deep = false, bool reportOnly = false) {
        DatastoreReconcileParam param;
        param.datastore = mDatastore;
        param.deepCleansing = deep;
        param.reportOnly = reportOnly;
        return gCatalog->ReconcileInventory(param);
    }

    std::shared_ptr<DatastorePath> mDatastore;
    uint64_t mPts = 0;
};

TEST_F(HostCatalogTest, KeepsRecords) {
    const auto uuid = UuidOf(1);
    std::shared_ptr<StorageData> record;
    EXPECT_EQ(gCatalog->Get(mDatastore, uuid, record), ECode::NotFound);
    EXPECT_TRUE(fs::is_empty(volume));
    EXPECT_EQ(gCatalog->Add(mDatastore, uuid, PathOf("a.kelp"), 0, mPts), ECode::NotFound);

    ASSERT_EQ(Subscribe(), ECode::Success);
    ASSERT_EQ(Subscribe(), ECode::Success);
    EXPECT_EQ(gCatalog->Add(mDatastore, uuid, PathOf("a.kelp"), 1, mPts), ECode::Success);
    EXPECT_EQ(gCatalog->Add(mDatastore, uuid, PathOf("b.kelp"), 1, mPts), ECode::Exists);
    EXPECT_EQ(gCatalog->PatchPath(mDatastore, uuid, PathOf("b.kelp"), mPts), ECode::Success);
    EXPECT_EQ(Recorded(1), "b.kelp");
    ASSERT_EQ(gCatalog->Get(mDatastore, uuid, record), ECode::Success);
    EXPECT_EQ(record->TentativeState(), 1);
    EXPECT_EQ(gCatalog->SetTentative(mDatastore, uuid, 0, 1, mPts), ECode::Success);
    ASSERT_EQ(gCatalog->Get(mDatastore, uuid, record), ECode::Success);
    EXPECT_EQ(record->TentativeState(), 0);
    EXPECT_EQ(gCatalog->UpdatePath(mDatastore, UuidOf(2), PathOf("b.kelp"), mPts), ECode::NotFound);
    EXPECT_EQ(gCatalog->MoveOut(mDatastore, UuidOf(2)), ECode::Db);
    EXPECT_EQ(gCatalog->MoveOut(mDatastore, uuid), ECode::Success);
    EXPECT_EQ(gCatalog->Remove(mDatastore, uuid, mPts), ECode::NotFound);
}

TEST_F(HostCatalogTest, SuspendsAndLeavesDatastores) {
    std::string time, host, status, reason;
    uint64_t clock = 0;
    const auto health = [&] {
        EXPECT_EQ(gCatalog->GetCatalogHealthInfo(mDatastore, time, host, clock, status, reason),
                  ECode::Success);
        return status;
    };
    EXPECT_EQ(health(), "uninitialized");
    ASSERT_EQ(Subscribe(), ECode::Success);
    EXPECT_EQ(health(), "healthy");
    EXPECT_GT(clock, 0);

    gCatalog->SuspendDatastore(mDatastore);
    std::shared_ptr<StorageData> record;
    EXPECT_EQ(gCatalog->Add(mDatastore, UuidOf(1), PathOf("a.kelp"), 0, mPts), ECode::Suspended);
    EXPECT_EQ(Subscribe(), ECode::Suspended);
    gCatalog->ScheduleReconcileInventory(mDatastore, true);
    gCatalog->ScheduleReconcileInventory(mDatastore, false);
    gCatalog->Prophylactica();
    EXPECT_EQ(gCatalog->GetScheduledForReconcileDatastoreInventorySize(), 1);
    gCatalog->ResumeDatastore(mDatastore);
    gCatalog->Prophylactica();
    EXPECT_EQ(gCatalog->GetScheduledForReconcileDatastoreInventorySize(), 0);
    EXPECT_EQ(gCatalog->Add(mDatastore, UuidOf(1), PathOf("a.kelp"), 0, mPts), ECode::Success);

    std::shared_ptr<TreeLayout> layout;
    std::string path;
    ASSERT_EQ(gCatalog->GetDiskLayout(mDatastore, layout), ECode::Success);
    ASSERT_EQ(layout->Obtain("new.kelp", path), ECode::Success);
    EXPECT_EQ(path, std::string(volume) + "/hrb/new.kelp");
    EXPECT_TRUE(gCatalog->IsDiskLayoutPath(PathOf("hrb/new.kelp")));
    EXPECT_FALSE(gCatalog->IsDiskLayoutPath(PathOf("hrb2/new.kelp")));

    struct Closed : IOperationalProvider {
        bool IsEnvironmentOperational() const override {
            return false;
        }
    } closed;
    gCatalog->SetOperationalProvider(&closed);
    EXPECT_EQ(Subscribe(), ECode::Suspended);
    EXPECT_FALSE(gCatalog->IsDatastoreSubscribed(mDatastore));
    gCatalog->SetOperationalProvider(nullptr);

    // A provider can subscribe a datastore when it is needed.
    struct Subscriber : IValidatorProvider {
        ECode ValidateDatastore(const std::shared_ptr<DatastorePath>& datastore) const override {
            return gCatalog->SubscribeDatastore(datastore);
        }
    };
    EXPECT_EQ(gCatalog->RegisterTentativeProvider(std::make_shared<Subscriber>()), ECode::Success);
    EXPECT_EQ(Recorded(1), "a.kelp");
}

TEST_F(HostCatalogTest, BecomesWhatIsOnTheDatastore) {
    ASSERT_EQ(Subscribe(), ECode::Success);
    constexpr uint8_t count = 24;
    const auto name = [](uint8_t i) {
        return "d" + std::to_string(i % 4) + "/" + std::to_string(i) + ".kelp";
    };
    for (uint8_t i = 0; i < count; i++) {
        MakeDisk(name(i), i);
    }
    ASSERT_EQ(Reconcile(false, true), ECode::Success);
    EXPECT_EQ(Recorded(0), "");
    ASSERT_EQ(Reconcile(), ECode::Success);
    for (uint8_t i = 0; i < count; i++) {
        EXPECT_EQ(Recorded(i), name(i));
    }

    const std::string root = std::string(volume) + "/";
    fs::remove(root + name(0));
    fs::rename(root + "d1", root + "moved");
    fs::create_directories(root + "copy");  // that carries the identity of its original
    fs::copy(root + name(2), root + "copy/2.kelp");
    MakeChild(name(3), "d3/child.kelp");  // a new running point
    fs::remove(root + name(4));           // can't be read for a while
    fs::create_symlink(root + name(4), root + name(4));
    fs::remove(root + name(6));
    WriteFile(root + name(6), "no descriptor");
    Label(name(7), 77);  // another disk has its place
    ASSERT_EQ(Reconcile(true), ECode::Success);
    EXPECT_EQ(Recorded(0), "");
    EXPECT_EQ(Recorded(1), "moved/1.kelp");
    EXPECT_EQ(Recorded(2), name(2));
    EXPECT_EQ(Recorded(3), "d3/child.kelp");
    EXPECT_EQ(Recorded(4), name(4));
    EXPECT_EQ(Recorded(6), "");
    EXPECT_EQ(Recorded(7), "");
    EXPECT_EQ(Recorded(77), name(7));
    for (uint8_t i = 8; i < count; i++) {
        EXPECT_EQ(Recorded(i), i % 4 == 1 ? "moved/" + std::to_string(i) + ".kelp" : name(i));
    }

    gCatalog->Cancel();
    EXPECT_EQ(Reconcile(), ECode::Canceled);
}

// The operations that made these records a minute ago never ended.
TEST_F(HostCatalogTest, SettlesTentativeRecords) {
    ASSERT_EQ(Subscribe(), ECode::Success);
    MakeDisk("there.kelp", 1);
    const auto since = std::chrono::system_clock::now() - std::chrono::seconds(59);
    const char* const names[] = {"", "there.kelp", "missing.kelp", "copying.kelp"};
    for (uint8_t i = 1; i <= 3; i++) {
        ASSERT_EQ(gCatalog->Add(mDatastore, UuidOf(i), PathOf(names[i]), 1, mPts), ECode::Success);
        uint32_t pts = 0;
        const StorageGuard guard = gCatalog->State().GetDiskStorage(mDatastore);
        ASSERT_EQ(
            guard->storage.Patch(
                UuidOf(i)->AsCatalogKey(),
                [&](const HrbLib::Proto::StorageData& before, HrbLib::Proto::StorageData& after) {
                    after.CopyFrom(before);
                    return StorageData::SetTentative(1, 1, since, after);
                },
                pts),
            ECode::Success);
        ASSERT_EQ(guard->storage.Sync(), ECode::Success);
    }
    gCatalog->BeginCopy(mDatastore, UuidOf(3));
    gCatalog->Prophylactica();
    EXPECT_EQ(Recorded(2), names[2]);
    std::this_thread::sleep_for(std::chrono::milliseconds(2100));
    gCatalog->Prophylactica();
    EXPECT_EQ(Recorded(1), names[1]);
    EXPECT_EQ(Recorded(2), "");
    EXPECT_EQ(Recorded(3), names[3]);
    std::shared_ptr<StorageData> record;
    ASSERT_EQ(gCatalog->Get(mDatastore, UuidOf(1), record), ECode::Success);
    EXPECT_EQ(record->TentativeState(), 0);
    gCatalog->EndCopy(mDatastore, UuidOf(3));

    const auto minutes = [](int past) {
        const Validator::Time start{};
        const auto due = Validator::ScheduleDelay(start, start + std::chrono::seconds(past));
        return std::chrono::duration_cast<std::chrono::minutes>(due - start).count();
    };
    EXPECT_EQ(minutes(0), 1);
    EXPECT_EQ(minutes(59), 1);
    EXPECT_EQ(minutes(61), 2);
    EXPECT_EQ(minutes(250), 8);
}

TEST_F(HostCatalogTest, RefillsACatalogThatCantBeRead) {
    ASSERT_EQ(Subscribe(), ECode::Success);
    MakeDisk("a.kelp", 1);
    ASSERT_EQ(Reconcile(), ECode::Success);
    ASSERT_EQ(gCatalog->TidyInventory(mDatastore), ECode::Success);
    ASSERT_EQ(gCatalog->UnsubscribeDatastore(mDatastore), ECode::Success);
    for (const auto& tidy : fs::directory_iterator(std::string(volume) + "/catalog/tidy/v1")) {
        WriteFile(tidy.path(), std::string(100, '\0'));
    }
    ASSERT_EQ(Subscribe(), ECode::Success);
    EXPECT_EQ(Recorded(1), "");
    gCatalog->Prophylactica();
    EXPECT_EQ(Recorded(1), "a.kelp");
}

TEST_F(HostCatalogTest, TellsInventoriesWhatChanged) {
    struct Disks : IDiskInfoSource {
        ECode GetInfo(const std::shared_ptr<DatastorePath>&, const std::shared_ptr<DiskUuid>& uuid,
                      DiskInfo::Flags, std::shared_ptr<DiskInfo>& info) const override {
            info = std::make_shared<DiskInfo>();
            info->uuid = uuid;
            info->tentative = false;
            info->capacityBytes = 512;
            return ObjectName::Create(uuid->AsHexString().substr(30), info->name);
        }
    } disks;
    const DiskInventoryImpl inventory(&disks);
    std::vector<std::shared_ptr<DiskUuid>> listed;
    EXPECT_EQ(inventory.List(mDatastore, listed), ECode::Success);
    EXPECT_TRUE(listed.empty());
    ASSERT_EQ(Subscribe(), ECode::Success);

    std::string token;
    const auto delta = [&](std::string from) {
        std::string told;
        uint64_t clock = 0;
        EXPECT_EQ(inventory.GetLastVClock(mDatastore, clock), ECode::Success);
        EXPECT_EQ(inventory.Delta(
                      mDatastore, from,
                      [&](IDiskInventory::EOperation) {
                          told += "all ";
                          return true;
                      },
                      [&](IDiskInventory::EInventoryAction, const auto& uuid) {
                          told += "-" + uuid->AsHexString().substr(30) + " ";
                          return true;
                      },
                      [&](IDiskInventory::EInventoryValueAction, const auto&, const auto& name,
                          uint64_t) {
                          told += name->Value() + " ";
                          return true;
                      },
                      token),
                  ECode::Success);
        return told;
    };
    for (uint8_t i = 1; i <= 3; i++) {
        ASSERT_EQ(gCatalog->Add(mDatastore, UuidOf(i), PathOf("a.kelp"), 0, mPts), ECode::Success);
    }
    EXPECT_EQ(delta(""), "all 01 02 03 ");
    const std::string first = token;
    EXPECT_EQ(delta(first), "");
    EXPECT_EQ(token, first);
    ASSERT_EQ(gCatalog->UpdatePath(mDatastore, UuidOf(1), PathOf("b.kelp"), mPts), ECode::Success);
    ASSERT_EQ(gCatalog->Remove(mDatastore, UuidOf(2), mPts), ECode::Success);
    EXPECT_EQ(delta(first), "01 -02 ");

    std::vector<std::shared_ptr<DiskCatalogInfo>> entries;
    ASSERT_EQ(inventory.ListShard(mDatastore, 0, UINT64_MAX, UINT64_MAX, entries), ECode::Success);
    ASSERT_EQ(entries.size(), 5);
    EXPECT_EQ(entries[4]->state, DiskCatalogInfo::kDeleted);
    ASSERT_EQ(inventory.ListShard(mDatastore, entries[1]->vclock, UINT64_MAX, 2, entries),
              ECode::Success);
    EXPECT_EQ(entries.size(), 2);
    EXPECT_EQ(entries[0]->uuid->AsString(), UuidOf(2)->AsString());

    // A token from before the tidy says nothing any more, nor does one from before a reset.
    ASSERT_EQ(gCatalog->TidyInventory(mDatastore), ECode::Success);
    const std::string late = token;
    EXPECT_EQ(delta(first).substr(0, 4), "all ");
    EXPECT_EQ(delta(late), "");
    bool empty = false;
    EXPECT_EQ(inventory.IsShardEmpty(mDatastore, empty), ECode::Success);
    EXPECT_TRUE(empty);
    ASSERT_EQ(inventory.ListTidy(mDatastore, 1, 5, entries), ECode::Success);
    ASSERT_EQ(entries.size(), 1);
    EXPECT_EQ(entries[0]->vclock, 1);
    uint64_t tidy = 0;
    EXPECT_EQ(inventory.GetTidyVClock(mDatastore, tidy), ECode::Success);
    EXPECT_GT(tidy, 1);
    ASSERT_EQ(gCatalog->Reset(mDatastore), ECode::Success);
    EXPECT_EQ(delta(late), "all ");
    EXPECT_EQ(inventory.Delta(mDatastore, "\x0a\xff", nullptr, nullptr, nullptr, token),
              ECode::InvalidArgument);
}

}  // namespace
