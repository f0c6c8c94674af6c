// A host with two datastores for first-class disks.
#pragma once

#include <filesystem>

#include "catalog/catalog.h"
#include "hrb/disk.h"
#include "hrb/diskUtilInt.h"
#include "platform/kernel.h"
#include "support/diskFixture.h"
#include "support/simulatedKernel.h"

using namespace HrbLib;
namespace fs = std::filesystem;

// Sets up two datastores and the library around each test and gives the tests short ways to make,
// write, snapshot and compare disks. SetUp starts the host first, then creates the paths,
// initializes the library and subscribes both datastores, and TearDown undoes this. Helpers that
// take a datastore use mDatastore if they get none. Tests keep the expected data in a DiskModel,
// which Write changes along with the disk and Check compares with it. Failed calls are reported as
// expectations within the helpers, with the text from Reason.
constexpr char volume[] = "/garn/volumes/ds1";
constexpr char otherVolume[] = "/garn/volumes/ds2";
constexpr uint64_t capacity = 8192;  // in sectors

class FirstClassDiskTest : public DiskTest {
protected:
    void SetUp() override {
        // The skip returns from SetUp before mDatastore is set. TearDown relies on this and leaves
        // the library and the volumes alone if the pointer is null.
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "no rights to mount";
        }
        // Has to come first, as the volumes and the kind of host must be settled before the
        // library starts.
        StartHost();
        ASSERT_EQ(DatastorePath::Create(volume, mDatastore), ECode::Success);
        ASSERT_EQ(DatastorePath::Create(otherVolume, mOther), ECode::Success);
        HrbLib_Init();
        ASSERT_EQ(gCatalog->SubscribeDatastore(mDatastore), ECode::Success);
        ASSERT_EQ(gCatalog->SubscribeDatastore(mOther), ECode::Success);
    }
    void TearDown() override {
        if (mDatastore != nullptr) {
            HrbLib_Exit();
            fs::remove_all(volume);
            fs::remove_all(otherVolume);
        }
        // Done after a skipped test too, so that the next one doesn't inherit the host that this
        // one chose.
        Kernel_SetHost(KernelHost::Detected);
        tse::IgnoreError();
    }

    // A plain Linux host needs only directories in place of volumes. Fixtures for another host
    // override this, and SetUp calls their version.
    virtual void StartHost() {
        for (const char* path : {volume, otherVolume}) {
            fs::create_directories(path);
        }
        Kernel_SetHost(KernelHost::LockingLinux);
    }
    static std::string Reason() {
        // Reads the last recorded error, so it has to be called before IgnoreError clears it.
        return tse::gErr != nullptr ? tse::gErr->message.str() : "";
    }
    static std::shared_ptr<ObjectName> NameOf(const std::string& text) {
        std::shared_ptr<ObjectName> name;
        EXPECT_EQ(ObjectName::Create(text, name), ECode::Success);
        return name;
    }
    std::shared_ptr<DiskInfo> Create(const std::string& name, DiskType type = DiskType::kThin,
                                     uint64_t sectors = capacity) {
        DiskCreateParam request;
        request.datastore = mDatastore;
        request.name = NameOf(name);
        // One byte more than whole sectors, so the requested size isn't a multiple of the sector.
        // With sectors of 512 bytes, 8192 of them make a request of 4194305 bytes.
        request.capacityBytes = sectors * DISKLIB_SECTOR_SIZE + 1;
        request.diskType = type;
        request.changeTracking = true;
        std::shared_ptr<DiskInfo> info;
        EXPECT_EQ(mDisks.Create(request, info, mPts, nullptr, nullptr), ECode::Success) << Reason();
        return info;
    }
    // An encrypted one, as a host makes it without I/O filters.
    std::shared_ptr<DiskUuid> CreateEncrypted(const std::string& path,
                                              uint64_t sectors = capacity) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, sectors);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        KeySafeUserRing* made = nullptr;
        EXPECT_EQ(KeySafeUserRing_Create(&made), KEYSAFE_ERROR_SUCCESS);
        EXPECT_EQ(KeySafeUserRing_AddFQID(made, "provider", "first", nullptr),
                  KEYSAFE_ERROR_SUCCESS);
        // The ring names the key only by provider and id. The key itself comes from the source
        // that a KeyProvider has set, so one must exist before this is called.
        param.crypto = DiskLibCryptoCreateParam_Create(1);
        DiskLibCryptoCreateParam_SetUserRing(param.crypto, made);
        param.flags |= CREATE_NO_FILTERS;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        // The parameters hold the ring and are needed by the creation, so they are cleaned up only
        // after it.
        DiskLib_CleanupCryptoCreateParams(&param);
        std::shared_ptr<DiskPath> disk;
        std::shared_ptr<DiskInfo> info;
        EXPECT_EQ(DiskPath::Create(path, disk), ECode::Success);
        // The creation above bypasses mDisks, so the catalog doesn't know the disk yet.
        // Registering gives it the name and the identity that the tests use.
        EXPECT_EQ(mDisks.Register(mDatastore, disk, NameOf("secret"), info, mPts, true),
                  ECode::Success)
            << Reason();
        return info->uuid;
    }
    std::string PathOf(const std::shared_ptr<DiskUuid>& uuid,
                       const std::shared_ptr<DatastorePath>& datastore = nullptr) {
        std::shared_ptr<DiskInfo> info;
        EXPECT_EQ(mDisks.GetInfo(datastore != nullptr ? datastore : mDatastore, uuid,
                                 DiskInfo::kPath, info),
                  ECode::Success)
            << Reason();
        return info != nullptr && info->path != nullptr ? info->path->Value() : "";
    }
    void Check(const std::shared_ptr<DiskUuid>& uuid, DiskModel& model,
               const std::shared_ptr<DatastorePath>& datastore = nullptr) {
        // Takes the lock and allows a repair although it only reads, so a disk that can't be
        // locked or repaired fails here. OPEN_PARENT brings in the links below, whose data the
        // model includes.
        const DiskLibHandle disk = Open(PathOf(uuid, datastore),
                                        OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK | OPEN_CHECK_REPAIR);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    void Write(const std::shared_ptr<DiskUuid>& uuid, DiskModel& model) {
        const DiskLibHandle disk = Open(PathOf(uuid), OPEN_PARENT | OPEN_LOCK);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 20);
        // Compares through the handle that wrote, before the disk is closed. Check does so with a
        // new handle.
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    std::shared_ptr<SnapshotUuid> Snap(const std::shared_ptr<DiskUuid>& uuid,
                                       const std::string& description) {
        std::shared_ptr<SnapshotUuid> snapshot;
        EXPECT_EQ(mDisks.CreateSnapshot(mDatastore, uuid, description, snapshot, mPts),
                  ECode::Success)
            << Reason();
        return snapshot;
    }
    std::string Descriptions(const std::shared_ptr<DiskUuid>& uuid,
                             const std::shared_ptr<DatastorePath>& datastore = nullptr) {
        std::vector<std::shared_ptr<DiskSnapshot>> snapshots;
        EXPECT_EQ(mDisks.GetSnapshotInfo(datastore != nullptr ? datastore : mDatastore, uuid, true,
                                         snapshots),
                  ECode::Success)
            << Reason();
        std::string text;
        for (const auto& snapshot : snapshots) {
            // Each description ends with a semicolon, so two snapshots give a text such as
            // one;two; and none gives an empty one.
            text += snapshot->description + ";";
        }
        return text;
    }
    std::string KeyOf(const std::shared_ptr<DiskUuid>& uuid) {
        std::shared_ptr<DiskInfo> info;
        EXPECT_EQ(mDisks.GetInfo(mDatastore, uuid, DiskInfo::kKey, info), ECode::Success)
            << Reason();
        // A disk without a key gives a lone slash, as both parts are empty. An empty text means
        // that there was no information at all.
        return info != nullptr ? info->keyProviderId + "/" + info->keyId : "";
    }
    static size_t NumDescriptors(const char* path = volume) {
        size_t count = 0;
        for (const auto& file : fs::recursive_directory_iterator(path)) {
            const std::string name = file.path().filename();
            // Counts descriptors with long generated names: 32 characters and .kelp make 37. A
            // short name such as disk.kelp is left out, and so is an extent, whose name has a
            // hyphen. The comparison adds 0 or 1.
            count +=
                name.size() > 32 && name.ends_with(".kelp") && name.find('-') == std::string::npos;
        }
        return count;
    }

    std::shared_ptr<DatastorePath> mDatastore;
    std::shared_ptr<DatastorePath> mOther;
    DiskImpl mDisks;
    uint64_t mPts = 0;
};
