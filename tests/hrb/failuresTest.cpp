// First-class disks whose storage fails: at every inner step in turn, the disk keeps its data, no
// file stays that nobody knows, and the record is right.
#include <sys/wait.h>
#include <unistd.h>

#include <map>
#include <set>

#include "catalog/catalogInt.h"
#include "catalog/diskInventory.h"
#include "failingCalls.h"
#include "hrb/diskRecordsInt.h"
#include "keyProvider.h"
#include "onHypervisor.h"

namespace {

// Runs a change of a disk again and again while one inner call fails or the process ends there,
// then compares the disk with a model of its data and the files with the records. FailAtEachStep
// fails a call within this process and goes on by one step until a run meets no failure.
// EndAtSteps runs the change in a forked process that ends at the step, and lets the catalog
// reconcile before it looks. Both build the disk with Prepare from mMake, mDescriptions and
// mLinksWithData, so a test sets these members first. Both loops stop once an expectation has
// failed.
class FailuresTest : public FirstClassDiskTest {
protected:
    using Run = std::function<ECode(const std::shared_ptr<DiskUuid>&)>;

    // The first parts of the names of all files that belong to disks, which are those of their
    // links.
    std::set<std::string> KnownFiles(const std::shared_ptr<DatastorePath>& datastore,
                                     bool mayBeTentative) {
        std::set<std::string> names;
        std::vector<std::shared_ptr<DiskUuid>> disks;
        EXPECT_EQ(DiskInventoryImpl(&mDisks).List(datastore, disks), ECode::Success) << Reason();
        for (const auto& uuid : disks) {
            std::shared_ptr<DiskPath> path;
            std::shared_ptr<StorageData> record;
            EXPECT_EQ(FindDisk(datastore, uuid, path, &record), ECode::Success) << Reason();
            // A call that failed in the catalog can leave a tentative record without a file. There
            // is no chain to walk then, and no file to know.
            if (mayBeTentative && record->TentativeState() != 0 && !fs::exists(path->Value())) {
                continue;
            }
            EXPECT_TRUE(record->TentativeState() == 0 || mayBeTentative);
            std::vector<std::string> links;
            EXPECT_EQ(WalkDiskChain(path, links, [](const DiskLink&) { return ECode::Success; }),
                      ECode::Success)
                << Reason();
            for (const std::string& link : links) {
                // The stem of a link is what StemOf finds at the start of the names of its other
                // files.
                names.insert(fs::path(link).stem());
            }
        }
        return names;
    }
    static std::string StemOf(const fs::path& path) {
        const std::string name = path.filename();
        // Cuts at the first dot or hyphen: abc.kelp and abc-flat.kelp both give abc, so an extent
        // is matched with its descriptor. A name with neither stays whole.
        return name.substr(0, name.find_first_of(".-"));
    }
    void ExpectInOrder(const std::shared_ptr<DiskUuid>& uuid, DiskModel& model,
                       const std::string& failed) {
        // The catalog settles those records by itself whose end it didn't take.
        const bool mayBeTentative = failed.find("/catalog/") != std::string::npos;
        for (const auto& datastore : {mDatastore, mOther}) {
            const std::set<std::string> known = KnownFiles(datastore, mayBeTentative);
            for (const auto& file : fs::recursive_directory_iterator(datastore->Value())) {
                const std::string name = file.path().filename();
                // Hidden files, locks and whatever lies outside an hrb directory don't count.
                // Names that end in ~deleted are excused only if mLeavesRemains is set.
                const bool isOfDisk = file.is_regular_file() && !name.starts_with('.') &&
                                      !name.ends_with(".lck") &&
                                      !(mLeavesRemains && name.ends_with("~deleted")) &&
                                      file.path().string().find("/hrb/") != std::string::npos;
                EXPECT_TRUE(!isOfDisk || known.contains(StemOf(name)))
                    << "unknown: " << file.path();
            }
        }
        CheckWhereItIs(uuid, model);
    }
    void CheckWhereItIs(const std::shared_ptr<DiskUuid>& uuid, DiskModel& model) {
        std::shared_ptr<DiskPath> path;
        // A move keeps the identity, so whether mOther knows the disk decides where its data is
        // compared. For a disk that stayed, this search fails as expected, and its error is
        // dropped.
        const bool hasMoved = FindDisk(mOther, uuid, path) == ECode::Success;
        tse::IgnoreError();
        Check(uuid, model, hasMoved ? mOther : mDatastore);
    }
    // The only disk.
    std::shared_ptr<DiskUuid> Prepare(DiskModel& model) {
        DeleteAll();
        const auto uuid = mMake();
        // One round more than there are snapshots, since the top link comes after the last of
        // them. With the default members the order is write, snapshot one, write, snapshot two,
        // write.
        for (size_t link = 0; link <= mDescriptions.size(); link++) {
            if (link < mLinksWithData) {
                // The path is asked for in each round, as a snapshot can put another file on top.
                const DiskLibHandle disk = Open(PathOf(uuid), OPEN_PARENT | OPEN_LOCK);
                model.WriteRandomly(disk, 3);
                EXPECT_DISK_OK(DiskLib_Close(disk));
            }
            if (link < mDescriptions.size()) {
                // A new disk brings new identities, which replace those of the disk before. Runs
                // must therefore look them up when they are called, not when they are set up.
                mSnapshots[mDescriptions[link]] = Snap(uuid, mDescriptions[link]);
            }
        }
        return uuid;
    }
    // Before anybody takes the other host for dead.
    void GoOn(const std::shared_ptr<DiskUuid>& uuid, DiskModel& model) {
        // The other process ended without closing the disk, hence the flag for check and repair.
        // The disk must open and take writes before the catalog has tidied anything.
        const DiskLibHandle disk = Open(PathOf(uuid), OPEN_PARENT | OPEN_LOCK | OPEN_CHECK_REPAIR);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 3);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        DatastoreReconcileParam param;
        param.datastore = mDatastore;
        EXPECT_EQ(gCatalog->ReconcileInventory(param), ECode::Success) << Reason();
    }
    // What another host does here may end at any moment. `goesOn`: the disk is used at once.
    void EndAtSteps(int stride, const Run& run, bool goesOn = false) {
        // Not 0, so that the loop is entered. A status of 0 means that the change was over before
        // the step came, which leaves no later step to try.
        int status = -1;
        for (int step = 1; !HasFailure() && status != 0; step += stride) {
            SCOPED_TRACE(step);
            DiskModel model(smallest, step);
            const auto uuid = Prepare(model);
            // The fork comes after Prepare, so the child knows the disk and its snapshots. What it
            // changes in memory is lost with it, and this process sees the outcome only in the
            // storage.
            const pid_t host = fork();
            if (host == 0) {
                const FailingCall call(step, true);
                // The child must not return into the test, where it would check and clean up the
                // same datastores as its parent. _exit also skips the exit handlers it inherited.
                _exit(run(uuid) == ECode::Success ? 0 : 1);
            }
            ASSERT_EQ(waitpid(host, &status, 0), host);
            // Accepted are a run that succeeded and one that ended at the step, but not one that
            // came back with an error.
            ASSERT_TRUE(status == 0 || WEXITSTATUS(status) == FailingCall::kExitStatus) << status;
            if (goesOn) {
                GoOn(uuid, model);
            }
            for (const auto& datastore : {mDatastore, mOther}) {
                DatastoreReconcileParam param;
                param.datastore = datastore;
                // Records must be aged before ReconcileInventory, which could otherwise take a
                // fresh tentative record for the work of a host that still lives.
                EXPECT_EQ(gCatalog->TidyInventory(datastore), ECode::Success) << Reason();
                LetTimePass(datastore);
                EXPECT_EQ(gCatalog->ReconcileInventory(param), ECode::Success) << Reason();
            }
            if (goesOn) {  // a child that was made in vain may stay
                CheckWhereItIs(uuid, model);
                continue;
            }
            ExpectInOrder(uuid, model, "");
        }
    }
    // Whoever left a tentative record did so an hour ago.
    static void LetTimePass(const std::shared_ptr<DatastorePath>& datastore) {
        const StorageGuard guard = gCatalog->State().GetDiskStorage(datastore);
        std::vector<CatalogKey> keys;
        EXPECT_EQ(guard->storage.List(keys), ECode::Success) << Reason();
        for (const CatalogKey& key : keys) {
            uint32_t pts = 0;
            // The new record starts as a copy of the old one, so that nothing else in it changes.
            // One that isn't tentative is written back as it was.
            const auto age = [](const HrbLib::Proto::StorageData& before,
                                HrbLib::Proto::StorageData& after) {
                after.CopyFrom(before);
                const auto then = std::chrono::system_clock::now() - std::chrono::hours(1);
                return before.has_tentative_existance()
                           ? StorageData::SetTentative(1, 1, then, after)
                           : ECode::Success;
            };
            EXPECT_EQ(guard->storage.Patch(key, age, pts), ECode::Success) << Reason();
        }
    }
    void FailAtEachStep(const Run& run) {
        std::shared_ptr<DiskUuid> uuid;
        DiskModel model(smallest, 1);
        // Step 1 concerns the first inner call, step 2 the second, and so on. How many there are
        // isn't known beforehand, so the loop has no upper limit of its own.
        for (int step = 1; !HasFailure(); step++) {
            // A disk whose change failed serves for the next step too, so damage from one failure
            // would also show later. After a change that went through, a new disk and a new model
            // are made.
            if (uuid == nullptr) {
                model = DiskModel(smallest, step);
                uuid = Prepare(model);
            }
            ECode result = ECode::Success;
            std::string failed;
            {
                // Lives only in this block, so that the checks below work with storage that no
                // longer fails. Its name has to be read before it goes.
                const FailingCall call(step);
                result = run(uuid);
                failed = call.Name();
            }
            SCOPED_TRACE(std::to_string(step) + ": " + failed + ", " + CodeName(result) + " " +
                         Reason());
            tse::IgnoreError();
            ExpectInOrder(uuid, model, failed);
            // No call failed, so the step lies past the end of the change, which must then have
            // succeeded.
            if (failed.empty()) {
                EXPECT_EQ(result, ECode::Success);
                return;
            }
            // A change can succeed although a call failed. The disk is then no longer in the state
            // from which the next step has to start.
            if (result == ECode::Success) {
                uuid.reset();
            }
        }
    }
    void DeleteAll() {
        for (const auto& datastore : {mDatastore, mOther}) {
            std::vector<std::shared_ptr<DiskUuid>> disks;
            EXPECT_EQ(DiskInventoryImpl(&mDisks).List(datastore, disks), ECode::Success);
            for (const auto& disk : disks) {
                if (mDisks.Delete(datastore, disk, mPts) != ECode::Success) {  // it isn't there
                    EXPECT_EQ(mDisks.Unregister(datastore, disk), ECode::Success) << Reason();
                }
            }
        }
    }

    static constexpr uint64_t smallest = 2048;  // sectors

    // How the disk is made, its snapshots, and how many of its links get data of their own, from
    // the base on.
    std::function<std::shared_ptr<DiskUuid>()> mMake = [this] {
        return Create("disk", DiskType::kThin, smallest)->uuid;
    };
    std::vector<std::string> mDescriptions = {"one", "two"};
    // A value above the number of links means all of them: with one snapshot, 3 gives data to both
    // links.
    size_t mLinksWithData = 3;
    bool mLeavesRemains = false;  // data of the link whose deletion broke off
    std::map<std::string, std::shared_ptr<SnapshotUuid>> mSnapshots;
};

// The disk from Prepare takes no part in this. It stands by to show that a failed creation leaves
// other disks alone.
TEST_F(FailuresTest, Create) {
    DiskCreateParam request;
    request.datastore = mDatastore;
    request.name = NameOf("new");
    request.capacityBytes = 1 << 20;
    request.diskType = DiskType::kThin;
    FailAtEachStep([&](const auto&) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Create(request, info, mPts, nullptr, nullptr);
    });
}

TEST_F(FailuresTest, CreateSnapshot) {
    FailAtEachStep([&](const auto& uuid) {
        std::shared_ptr<SnapshotUuid> snapshot;
        return mDisks.CreateSnapshot(mDatastore, uuid, "three", snapshot, mPts);
    });
}

TEST_F(FailuresTest, DeleteNewestSnapshot) {
    FailAtEachStep([&](const auto& uuid) {
        return mDisks.DeleteSnapshot(mDatastore, uuid, mSnapshots["two"], mPts);
    });
}

// A newer snapshot lies above this one, so the change happens further down the chain and not at
// its top.
TEST_F(FailuresTest, DeleteOldestSnapshot) {
    FailAtEachStep([&](const auto& uuid) {
        return mDisks.DeleteSnapshot(mDatastore, uuid, mSnapshots["one"], mPts);
    });
}

TEST_F(FailuresTest, Clone) {
    mDescriptions = {"one"};
    DiskCloneParam param;
    param.datastore = mOther;
    param.diskType = DiskType::kThin;
    param.name = NameOf("clone");
    FailAtEachStep([&](const auto& uuid) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Clone(mDatastore, uuid, param, info, mPts);
    });
}

// After a failure the disk may be in either datastore, and the files of both must still belong to
// it.
TEST_F(FailuresTest, Relocate) {
    mDescriptions = {"one"};
    DiskRelocateParam param;
    param.datastore = mOther;
    param.diskType = DiskType::kThin;
    FailAtEachStep([&](const auto& uuid) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Relocate(mDatastore, uuid, param, info);
    });
}

TEST_F(FailuresTest, HostsThatEndAmongSnapshots) {
    EndAtSteps(3, [&](const auto& uuid) {
        std::shared_ptr<SnapshotUuid> snapshot;
        return mDisks.CreateSnapshot(mDatastore, uuid, "three", snapshot, mPts);
    });
    for (const char* description : {"one", "two"}) {
        EndAtSteps(3, [&](const auto& uuid) {
            return mDisks.DeleteSnapshot(mDatastore, uuid, mSnapshots[description], mPts);
        });
    }
}

// The disk gets new data while the record of the broken change is still fresh, and must hold that
// data after the catalog has reconciled.
TEST_F(FailuresTest, DisksAreUsedWhenTheirHostHasEnded) {
    EndAtSteps(
        3,
        [&](const auto& uuid) {
            std::shared_ptr<SnapshotUuid> snapshot;
            return mDisks.CreateSnapshot(mDatastore, uuid, "three", snapshot, mPts);
        },
        true);
    EndAtSteps(
        3,
        [&](const auto& uuid) {
            return mDisks.DeleteSnapshot(mDatastore, uuid, mSnapshots["two"], mPts);
        },
        true);
}

// Prepare writes to the disk before the fork, so the key exists by then and both processes hold
// the same one. A key first made in a child would be lost with it.
TEST_F(FailuresTest, HostsThatEndWhileDisksAreDecrypted) {
    KeyProvider keys;
    mDescriptions.clear();
    mMake = [&] {
        std::shared_ptr<DiskPath> path;
        EXPECT_EQ(Util::GenerateDiskPath(mDatastore, path), ECode::Success) << Reason();
        return CreateEncrypted(path->Value(), smallest);
    };
    EndAtSteps(3, [&](const auto& uuid) {
        return mDisks.Decrypt(mDatastore, uuid, "", "thin", nullptr, nullptr);
    });
}

TEST_F(FailuresTest, HostsThatEndWhileDisksMove) {
    mDescriptions = {"one"};
    // A host that ends while it deletes the source can leave data under a name with ~deleted,
    // which the search for unknown files then passes over.
    mLeavesRemains = true;
    DiskRelocateParam param;
    param.datastore = mOther;
    param.diskType = DiskType::kThin;
    EndAtSteps(4, [&](const auto& uuid) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Relocate(mDatastore, uuid, param, info);
    });
}

TEST_F(FailuresTest, HostsThatEndWhileDisksAreMade) {
    mDescriptions = {"one"};
    DiskCloneParam param;
    param.datastore = mDatastore;  // where the copies carry the identity of another disk
    param.diskType = DiskType::kThin;
    param.name = NameOf("clone");
    EndAtSteps(5, [&](const auto& uuid) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Clone(mDatastore, uuid, param, info, mPts);
    });
    DiskCreateParam request;
    request.datastore = mDatastore;
    request.name = NameOf("new");
    request.capacityBytes = 1 << 20;
    EndAtSteps(3, [&](const auto&) {
        std::shared_ptr<DiskInfo> info;
        return mDisks.Create(request, info, mPts, nullptr, nullptr);
    });
}

using FailuresOnHypervisorTest = OnHypervisor<FailuresTest>;

TEST_F(FailuresOnHypervisorTest, ChangesOfDisks) {
    KeyProvider keys;
    const std::string policy = EncryptionPolicy();
    // A copy, because the loop below replaces mMake. If makeSecret called mMake instead, it would
    // end up calling itself.
    const auto makePlain = mMake;
    const Run encrypt = [&](const auto& uuid) {
        return mDisks.Encrypt(mDatastore, uuid, {DiskCrypto::kEncrypt, "first", "provider"}, policy,
                              "", nullptr, nullptr);
    };
    const auto makeSecret = [&] {
        const auto uuid = makePlain();
        // Prepare calls this before a failure is set, so only the change under test meets one, not
        // this first encryption.
        EXPECT_EQ(encrypt(uuid), ECode::Success) << Reason();
        return uuid;
    };
    struct {
        const char* name;
        std::function<std::shared_ptr<DiskUuid>()> make;
        std::vector<std::string> snapshots;
        Run run;
    } const changes[] = {{"encrypt", makePlain, {}, encrypt},
                         {"other keys",
                          makeSecret,
                          {},
                          [&](const auto& uuid) {
                              return mDisks.Recrypt(
                                  mDatastore, uuid,
                                  {DiskCrypto::kDeepRecrypt, "second", "provider"}, policy, "",
                                  nullptr, nullptr);
                          }},
                         {"decrypt",
                          makeSecret,
                          {},
                          [&](const auto& uuid) {
                              return mDisks.Decrypt(mDatastore, uuid, "", "", nullptr, nullptr);
                          }},
                         {"grow",
                          makePlain,
                          {},
                          [&](const auto& uuid) {
                              return mDisks.Extend(mDatastore, uuid, 2 << 20, nullptr, nullptr);
                          }},
                         {"inflate", makePlain, {}, [&](const auto& uuid) {
                              return mDisks.Inflate(mDatastore, uuid, nullptr, nullptr);
                          }}};
    // No change in the table has snapshots, so the base is the only link and gets the data.
    mLinksWithData = 1;
    for (const auto& change : changes) {
        SCOPED_TRACE(change.name);
        mMake = change.make;
        mDescriptions = change.snapshots;
        FailAtEachStep(change.run);
    }
}

}  // namespace
