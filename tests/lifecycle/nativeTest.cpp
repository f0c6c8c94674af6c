// Snapshots and copies that the storage makes, compared with plain copies of what the disks hold.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <map>
#include <memory>

#include "base/owned.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibNative.h"
#include "disk/diskLinkNativeInt.h"
#include "extent/diskPluginInt.h"
#include "lifecycle/diskLibNativeInt.h"
#include "support/brelStore.h"
#include "support/garnFixture.h"
#include "support/outcome.h"

namespace {

// Counted in sectors: tests that need the size in bytes multiply it by DISKLIB_SECTOR_SIZE.
constexpr uint64_t capacity = 2000;
// The same flags go to the snapshot and then to DiskLib_FinalizeCopiedChild, which ends what the
// snapshot began.
constexpr DiskLibCreateFlags filled = CREATE_NATIVE_SNAPSHOT | CREATE_FINALIZE_COPIED_CHILD;

// Pairs disks on a simulated volume with models in memory. Make, Write and SnapClosed change a
// disk and its model together, and ExpectAllHold compares them. Snap leaves the models alone, so a
// test that calls it directly has to add the child's model itself. FailInTurn and KillInTurn run
// the same steps again and again, and disturb one request later in each round; Begin and End mark
// the stretch in which requests are counted.
class NativeTest : public GarnDiskTest {
protected:
    void SetUp() override {
        GarnDiskTest::SetUp();
        // A skip in the base's SetUp only returns from that function. Without this check the lines
        // below would go on and use a kernel that may not have been set up.
        if (IsSkipped()) {
            return;
        }
        store = std::make_unique<BrelStore>();
        home = kernel->AddVolume("datastore", "brel") + "/machine";
        std::filesystem::create_directory(home);
    }
    void TearDown() override {
        store.reset();
    }

    std::string Path(const std::string& name) const {
        return home + "/" + name + ".qld";
    }

    // A disk that holds what its model says.
    void Make(const std::string& name, int writes = 20) {
        // The asserts in these helpers leave only the helper. A test goes on after a failed one
        // unless it asks HasFailure, as FailInTurn and KillInTurn do.
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, Path(name), capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        // The number is the count of models before this one: 0 for the first disk, 1 for the
        // second. emplace keeps an entry that is there already, so a name that is made again must
        // be erased from the models first, or the new disk would be compared with the old
        // contents.
        models.emplace(name, DiskModel(capacity, static_cast<uint32_t>(models.size())));
        Write(name, writes);
    }
    void Write(const std::string& name, int writes = 5) {
        // The disk is opened and closed for this alone, so no handle of the test may hold it in a
        // way that keeps others out.
        DiskLibHandle disk = Open(Path(name));
        ASSERT_NE(disk, nullptr);
        models.at(name).WriteRandomly(disk, writes);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }

    DiskLibError Snap(DiskLibHandle parent, const std::string& name,
                      DiskLibCreateFlags flags = CREATE_NATIVE_SNAPSHOT) {
        const std::string path = Path(name);
        DiskLibCreateParam param = {};
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(parent, path.c_str(), &param));
        // Replaces the flags that the call above may have set, rather than adding to them. A
        // caller that passes flags of its own must therefore name CREATE_NATIVE_SNAPSHOT too.
        param.flags = flags;
        return DiskLib_CreateChild(parent, &param, nullptr, nullptr);
    }
    void SnapClosed(const std::string& parent, const std::string& name,
                    DiskLibCreateFlags flags = CREATE_NATIVE_SNAPSHOT) {
        DiskLibHandle disk = Open(Path(parent));
        ASSERT_NE(disk, nullptr);
        ASSERT_DISK_OK(Snap(disk, name, flags));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // The child starts with a copy of the parent's model as it is now. Later writes to either
        // change one model only, so a disk that shows the other's writes fails the comparison.
        models.emplace(name, models.at(parent));
    }

    void ExpectAllHold() {
        for (auto& [name, model] : models) {
            SCOPED_TRACE(name);
            // Disks are opened one at a time, and closed before the next. A test that still has
            // one of them open relies on a second open being possible.
            DiskLibHandle disk = Open(Path(name));
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
    }

    static std::string Value(DiskLibHandle disk, const char* key) {
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &text));
        // Takes over the text, which is freed on return after the result has been copied into the
        // string. A null text becomes "", so callers can't tell a missing key from an empty one.
        const Owned<char> value(text);
        return value != nullptr ? value.get() : "";
    }

    // Calls the function until each request to storage and kernel between Begin and End has failed
    // once: alone, and with all that came after it.
    template <typename Function>
    void FailInTurn(Function attempt, std::initializer_list<bool> modes = {false, true}) {
        // With 8 requests, numbered 0 to 7, the rounds run with failing from 0 to 8. In the last
        // one count is 8, which is not above failing, so nothing was disturbed and the loop ends.
        // An attempt must therefore cope with success as well as failure, and leave things so that
        // it can run again. It must also call Begin, which resets the count.
        for (const bool lasting : modes) {
            for (failing = 0;; failing++) {
                SCOPED_TRACE((lasting ? "from request " : "request ") + std::to_string(failing));
                isLasting = lasting;
                what.clear();
                attempt();
                // An assert inside the attempt only leaves the attempt. Without this check the
                // rounds would go on from a broken state, and the request that caused it would be
                // lost among later messages.
                if (HasFailure()) {
                    FAIL() << "failed: " << what;
                }
                if (count <= failing) {  // nothing was left to fail
                    break;
                }
            }
            // Guards against a test that tests nothing: if the hooks were never called, count
            // would stay 0 and the loop would end in its first round without a complaint.
            EXPECT_GT(failing, 5);
        }
    }
    // With false the numbering goes on from the last stretch, so that one attempt can have several
    // stretches with undisturbed steps between them. Storage and kernel draw from the same count,
    // and their requests form one sequence in the order in which they come.
    void Begin(bool isFirst = true) {
        count = isFirst ? 0 : count;
        store->interfere = [this](const std::string& operation) {
            return Fails(operation) ? OBJLIB_NO_PERMISSION : OBJLIB_SUCCESS;
        };
        kernel->interfere = [this](uint32_t number) -> uint32_t {
            return Fails(std::to_string(number)) ? EIO : 0;
        };
    }
    void End() const {
        // Requests after this are neither counted nor failed, so the checks that follow see the
        // real state. The count stays, since FailInTurn reads it when the attempt is over.
        store->interfere = nullptr;
        kernel->interfere = nullptr;
    }
    // Lets processes of their own do the work; each is killed at one more request than the one
    // before, until one gets through. `check` sees what each has left.
    template <typename Work, typename Check>
    void KillInTurn(Work work, Check check) {
        isLasting = false;
        // Any value but 0 will do: it lets the first round start. Afterwards it is what waitpid
        // reports, and 0 means that a process got through all its requests.
        int status = 1;
        for (failing = 0; status != 0; failing++) {
            SCOPED_TRACE("killed at request " + std::to_string(failing));
            // The process gets a copy of this one's memory. Its changes to models, count and
            // isKilled are lost with it, so `check` sees the models from before the work, and
            // whatever must be judged has to be on disk.
            const pid_t process = fork();
            if (process == 0) {
                isKilled = true;
                work();
                // _exit skips destructors and exit handlers, which would otherwise clean up in the
                // parent's name, and keeps the process from running the remaining tests. A failed
                // assert in the work gives status 1, which the parent doesn't accept.
                _exit(HasFailure() ? 1 : 0);
            }
            ASSERT_EQ(waitpid(process, &status, 0), process);
            ASSERT_TRUE(status == 0 || WIFSIGNALED(status));
            check();
            ASSERT_FALSE(HasFailure());
        }
        // failing is raised once more after the round that got through, so here it is the number
        // of rounds: with 8 requests there are 9.
        EXPECT_GT(failing, 5);
    }
    bool Fails(const std::string& request) {
        // Counts the request whether it fails or not. With failing at 3, requests 0 to 2 pass and
        // 3 fails; 4 and later pass again unless isLasting is set.
        const int number = count++;
        const bool fails = number == failing || (isLasting && number > failing);
        if (fails && isKilled) {
            // Doesn't return, and can't be caught: no destructor runs and nothing is flushed, as
            // if the process had been stopped from outside at this very request.
            raise(SIGKILL);
        }
        what += fails ? request + " " : "";
        return fails;
    }

    std::unique_ptr<BrelStore> store;
    std::string home;
    // By the name that Path takes. The order of the names matters where disks are deleted from the
    // end: "x-1" sorts after "x", so children go before their parents.
    std::map<std::string, DiskModel> models;
    // The number of the request to fail, from 0. It is compared with count, the number of requests
    // since the last Begin that started anew.
    int failing = 0;
    int count = 0;
    bool isLasting = false;
    // Set only in the processes of KillInTurn, never in the one that runs the tests.
    bool isKilled = false;
    std::string what;  // has failed
};

// Whatever way a snapshot takes, it and its disk hold the same, and go their own ways then.
TEST_F(NativeTest, SnapshotsHoldWhatTheDiskDid) {
    // The names serve as disk names too, so the disks of earlier cases stay and are compared again
    // after each later case.
    const struct {
        const char* name;
        DiskLibCreateFlags flags;
        bool prepares;
        DiskLibOpenFlags open;
    } cases[] = {{"two-steps", 0, true, OPEN_LOCK},
                 {"one-step", 0, false, OPEN_LOCK},
                 {"description", 0, true, OPEN_NOIO},
                 {"keep", CREATE_NATIVE_KEEP_OBJECT, true, OPEN_LOCK},
                 {"ahead", CREATE_NATIVE_FORCE | CREATE_FINALIZE_COPIED_CHILD, false, OPEN_LOCK},
                 {"clone", CREATE_NEW_IDENTITY, false, OPEN_LOCK}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string name = c.name;
        store->prepares = c.prepares;
        Make(name);
        DiskLibHandle disk = Open(Path(name), c.open);
        ASSERT_NE(disk, nullptr);
        const size_t before = store->Objects().size();
        ASSERT_DISK_OK(Snap(disk, name + "-1", c.flags | CREATE_NATIVE_SNAPSHOT));
        // A snapshot costs one object, whichever way it is made. One more would be a leftover of a
        // preparation, one less would mean that disk and snapshot share theirs.
        EXPECT_EQ(store->Objects().size(), before + 1);
        // Copied before the writes below, so the snapshot must not show them.
        models.emplace(name + "-1", models.at(name));
        if (c.open == OPEN_LOCK) {  // through the handle that was there before
            models.at(name).WriteRandomly(disk, 5);
            models.at(name).ExpectEqual(disk);
        }
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        const uint32_t contentID = info->CID;
        DiskLib_FreeInfo(info);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        DiskLibHandle snapshot = Open(Path(name + "-1"));
        ASSERT_NE(snapshot, nullptr);
        ASSERT_DISK_OK(DiskLib_GetInfo(snapshot, &info));
        EXPECT_STREQ(info->nativeParentHint, (name + ".qld").c_str());
        // The writes through the open handle gave the disk a new content ID, while the snapshot
        // kept the one from before. With OPEN_NOIO nothing was written, and the two are still
        // equal.
        EXPECT_EQ(info->CID == contentID, c.open != OPEN_LOCK);
        EXPECT_EQ(info->nativeParentCID, info->CID);
        DiskLib_FreeInfo(info);
        // The mark of a preparation must not outlive the snapshot that used it.
        EXPECT_EQ(Value(snapshot, "nativeSnapPrepareID"), "");
        ASSERT_DISK_OK(DiskLib_Close(snapshot));
        Write(name + "-1");
        if ((c.flags & (CREATE_NATIVE_KEEP_OBJECT | CREATE_NEW_IDENTITY)) == 0) {
            // A snapshot can be the parent of another one. This time the parent is opened anew and
            // has been written to since it was made.
            SnapClosed(name + "-1", name + "-2", c.flags | CREATE_NATIVE_SNAPSHOT);
            Write(name + "-2");
        }
        ExpectAllHold();
    }
    // Each can go without the others.
    while (!models.empty()) {
        // Goes from the last name to the first, such as "two-steps-2", "two-steps-1", "two-steps".
        // What remains is compared after each deletion, so an object that went with the wrong disk
        // shows at once.
        const auto last = std::prev(models.end());
        ASSERT_DISK_OK(DiskLib_Unlink(Path(last->first).c_str(), nullptr));
        models.erase(last);
        ExpectAllHold();
    }
    // Deleting a disk takes its object along. Anything still here would be an object that no disk
    // refers to.
    EXPECT_TRUE(store->Objects().empty());
}

TEST_F(NativeTest, WhateverFailsTheRunningDiskIsWhole) {
    for (const bool prepares : {true, false}) {
        store->prepares = prepares;
        const std::string name = prepares ? "two-steps" : "one-step";
        Make(name);
        DiskModel& model = models.at(name);
        FailInTurn([&] {
            DiskLibHandle disk = Open(Path(name));
            ASSERT_NE(disk, nullptr);
            // Counted anew in each round, because a round in which the cleanup itself failed may
            // leave an object behind that the next round must not be blamed for.
            const auto objects = store->Objects();
            // Comes after the disk is opened: the handle of a running disk is given, and only the
            // snapshot is disturbed.
            Begin();
            const DiskLibError error =
                Snap(disk, "child", CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_CLONE_OPTION);
            End();
            // Taken before the writes, since the child, if there is one, must hold what the disk
            // held at the snapshot.
            const DiskModel before = model;
            model.WriteRandomly(disk, 2);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            // The first comparison went through the old handle, which may know things that never
            // reached the disk's file. This one sees what a later start would find.
            disk = Open(Path(name));
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            const std::string deletable = Value(disk, "deletable");
            ASSERT_DISK_OK(DiskLib_Close(disk));
            if (DiskLibOk(error)) {
                EXPECT_EQ(deletable, "false");
                disk = Open(Path("child"));
                ASSERT_NE(disk, nullptr);
                DiskModel(before).ExpectEqual(disk);
                ASSERT_DISK_OK(DiskLib_Close(disk));
                ASSERT_DISK_OK(DiskLib_Unlink(Path("child").c_str(), nullptr));
                // The disk is its own again, and not a snapshot of what is gone.
                disk = Open(Path(name), OPEN_NOIO);
                // Without this the next round would ask for a snapshot of a disk that is marked as
                // one itself, which is refused with DISKLIB_INVAL.
                ASSERT_DISK_OK(DiskLib_DBRemove(disk, "objectParentUri"));
                ASSERT_DISK_OK(DiskLib_DBRemove(disk, "deletable"));
                ASSERT_DISK_OK(DiskLib_Close(disk));
            } else if (!isLasting && what.find("Unlink") == std::string::npos) {
                EXPECT_EQ(store->Objects().size(), objects.size());
                EXPECT_FALSE(std::filesystem::exists(Path("child")));
                EXPECT_EQ(deletable, "");
            }
            // Removes just the file that a failed round may have left, so that the name is free
            // again. It is no error if there is none.
            std::filesystem::remove(Path("child"));
        });
    }
}

// Disk and snapshot never share an object, wherever the process ends: what happens to one leaves
// the other alone.
TEST_F(NativeTest, AKilledSnapshotLeavesTheDiskWhole) {
    for (const bool prepares : {true, false}) {
        store->prepares = prepares;
        Make("disk");
        KillInTurn(
            [&] {
                DiskLibHandle disk = Open(Path("disk"));
                Begin();
                // The result doesn't matter and the disk stays open: the process ends right after
                // this, if it gets that far.
                Snap(disk, "child");
            },
            [&] {
                if (std::filesystem::exists(Path("child"))) {
                    // If the file is there at all, it must be a complete snapshot. Both disks are
                    // then written to, because a shared object would still compare equal until one
                    // of them changes.
                    models.emplace("child", models.at("disk"));
                    Write("child");
                    Write("disk");
                    ExpectAllHold();
                    ASSERT_DISK_OK(DiskLib_Unlink(Path("child").c_str(), nullptr));
                    models.erase("child");
                }
                Write("disk");
                ExpectAllHold();
                // Each round needs a disk that is not a snapshot yet, so it is made anew. The
                // models are cleared first, because Make wouldn't replace the old one.
                ASSERT_DISK_OK(DiskLib_Unlink(Path("disk").c_str(), nullptr));
                models.clear();
                Make("disk");
            });
        ASSERT_DISK_OK(DiskLib_Unlink(Path("disk").c_str(), nullptr));
        models.clear();
    }
}

TEST_F(NativeTest, ArchivesAreSnapshotted) {
    Make("disk");
    // The model isn't touched here, so the change must leave the contents as they are.
    ASSERT_DISK_OK(DiskLib_EnableRero(Path("disk").c_str(), nullptr));
    SnapClosed("disk", "child");
    Write("disk");
    Write("child");
    ExpectAllHold();
}

// The snapshot goes back to what the disk holds now. What fails can be done again.
TEST_F(NativeTest, AnInterruptedSnapshotIsResumed) {
    Make("disk");
    SnapClosed("disk", "child");
    FailInTurn(
        [&] {
            // Both get a write of their own in each round. The child then differs from the disk,
            // and a resumed snapshot that did nothing would be noticed.
            Write("child", 1);
            Write("disk", 1);
            DiskLibHandle disk = Open(Path("disk"));
            ASSERT_NE(disk, nullptr);
            constexpr DiskLibCreateFlags flags = CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_RESUME;
            Begin();
            DiskLibError error = Snap(disk, "child", flags);
            End();
            if (!DiskLibOk(error)) {
                // The hooks are gone by now, so the second try with the same flags must succeed
                // whatever the first one left behind.
                error = Snap(disk, "child", flags);
            }
            ASSERT_DISK_OK(error);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            // Only the contents are taken over; the rest of the child's model stays its own.
            models.at("child").data = models.at("disk").data;
            ExpectAllHold();
        },
        {false});
}

// A name that is taken is never touched, whatever lies there.
TEST_F(NativeTest, OtherFilesAreLeftAlone) {
    Make("disk");
    Make("other");
    DiskLibHandle disk = Open(Path("disk"));
    ASSERT_NE(disk, nullptr);
    for (const bool prepares : {true, false}) {
        store->prepares = prepares;
        // With the two values of prepares this makes six refusals. They must leave no mark on the
        // disk, or the snapshot after the loops would be refused as well.
        for (const DiskLibCreateFlags flags : {0U, CREATE_NEW_IDENTITY, filled}) {
            EXPECT_EQ(Snap(disk, "other", flags | CREATE_NATIVE_SNAPSHOT), DISKLIB_FILEEXISTS);
        }
    }
    ASSERT_DISK_OK(Snap(disk, "child"));
    EXPECT_EQ(Snap(disk, "another"), DISKLIB_INVAL);  // the disk is a snapshot itself now
    ASSERT_DISK_OK(DiskLib_Close(disk));
    models.emplace("child", models.at("disk"));
    ExpectAllHold();
}

// --- Preparations

TEST_F(NativeTest, APreparedSnapshotIsFinishedLater) {
    for (const bool later : {false, true}) {
        SCOPED_TRACE(later);
        store->preparesLater = later;
        const std::string name = later ? "later" : "now";
        Make(name);
        DiskLibHandle disk = Open(Path(name));
        ASSERT_NE(disk, nullptr);
        const std::string path = Path(name + "-1");
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, capacity);
        DiskLibNativeRecord record(&param, DISKLIB_CREATE_GARN, false, 0);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // Has to come before the info is freed, as the parameters are read from it.
        ASSERT_DISK_OK(record.CopyObjParams(info->objParams));
        DiskLib_FreeInfo(info);
        Outcome outcome;
        // Only announces the snapshot. The result comes through Outcome::Store, and has to be
        // waited for before the preparation can be used.
        ASSERT_EQ(DiskChainPrepareNativeSnap(disk->chain, &record.param, Outcome::Store, &outcome,
                                             nullptr, nullptr),
                  DISKLIB_ASYNC);
        EXPECT_DISK_OK(outcome.Wait());
        // Written between preparation and snapshot. The child's model is copied after this, so the
        // snapshot must hold these writes and not what the disk held when it was prepared.
        models.at(name).WriteRandomly(disk, 5);
        const size_t objects = store->Objects().size();
        ASSERT_DISK_OK(Snap(disk, name + "-1"));
        // The prepared object is used: making a second one would raise the count and leave the
        // first behind.
        EXPECT_EQ(store->Objects().size(), objects);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        models.emplace(name + "-1", models.at(name));
        ExpectAllHold();
    }
}

// Records what the callbacks report. The error starts as DISKLIB_ASYNC, so a callback that never
// came can't be mistaken for success.
struct Answer {
    int calls = 0;
    uint64_t progress = 0;
    DiskLibError error = DISKLIB_ASYNC;
    static void Done(void* data, MsgList*, DiskLibError error) {
        static_cast<Answer*>(data)->calls++;
        static_cast<Answer*>(data)->error = error;
    }
    static bool Report(void* data, uint64_t, uint64_t total) {
        static_cast<Answer*>(data)->progress = total;
        return true;
    }
};

TEST_F(DiskTest, SnapshotsAreAnnouncedOnce) {
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, folder / "disk.qld", 100);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(folder / "disk.qld");
    Answer prepared;
    // The call returns DISKLIB_ASYNC even though a flat disk can't do this; the refusal comes
    // through the callback. That has run before the call returns, which is why the counts are
    // checked without waiting.
    EXPECT_EQ(
        DiskLib_PrepareChild(disk, &param, Answer::Done, &prepared, Answer::Report, &prepared),
        DISKLIB_ASYNC);
    EXPECT_EQ(prepared.calls, 1);
    EXPECT_EQ(prepared.progress, 100);
    EXPECT_EQ(prepared.error, DISKLIB_NOTSUPPORTED);
    // Without a callback there is nobody to tell the result to, and the call is refused.
    EXPECT_EQ(DiskLib_PrepareChild(disk, &param, nullptr, nullptr, nullptr, nullptr),
              DISKLIB_INVAL);
    Answer announced;
    EXPECT_EQ(DiskLib_NotifySnapshotPrepare(disk, Answer::Done, &announced, nullptr, nullptr),
              DISKLIB_ASYNC);
    EXPECT_EQ(announced.calls, 1);
    EXPECT_DISK_OK(announced.error);
    // Here the callback may be missing: the result is then returned directly instead of
    // DISKLIB_ASYNC.
    EXPECT_DISK_OK(DiskLib_NotifySnapshotPrepare(disk, nullptr, nullptr, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_NotifySnapshotFailure(disk));
    DiskLibCreateType type = 0;
    EXPECT_DISK_OK(DiskLib_GetDiskCreateTypeAtOffset(disk, 0, &type));
    EXPECT_EQ(type, DISKLIB_CREATE_MONOLITHIC_FLAT);
    // The disk has one link, at offset 0, so offset 1 is past the end.
    EXPECT_EQ(DiskLib_GetDiskCreateTypeAtOffset(disk, 1, &type), DISKLIB_INVAL);
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// --- Copies

TEST_F(NativeTest, StorageCopiesWholeDisks) {
    Make("disk");
    DiskLibHandle disk = Open(Path("disk"));
    ASSERT_NE(disk, nullptr);
    bool isCloned = false;
    const auto clone = [&] {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, Path("copy"), capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        return DiskLib_Clone(disk, &param, nullptr, nullptr);
    };
    // Lets every request pass and just notes whether "Clone" was among them. Equal contents alone
    // wouldn't show that the storage made the copy, as reading and writing would give the same.
    store->interfere = [&](const std::string& operation) {
        isCloned |= operation == "Clone";
        return OBJLIB_SUCCESS;
    };
    ASSERT_DISK_OK(clone());
    EXPECT_TRUE(isCloned);
    store->interfere = nullptr;
    models.emplace("copy", models.at("disk"));
    Write("copy");
    ASSERT_DISK_OK(DiskLib_Unlink(Path("copy").c_str(), nullptr));
    models.erase("copy");
    FailInTurn([&] {
        Begin();
        const DiskLibError error = clone();
        End();
        // A failed request needn't fail the copy, since there may be another way to make it. But a
        // copy that is reported as done must be complete.
        if (DiskLibOk(error)) {
            DiskLibHandle copy = Open(Path("copy"));
            ASSERT_NE(copy, nullptr);
            models.at("disk").ExpectEqual(copy);
            ASSERT_DISK_OK(DiskLib_Close(copy));
            ASSERT_DISK_OK(DiskLib_Unlink(Path("copy").c_str(), nullptr));
        }
        std::filesystem::remove(Path("copy"));
    });
    // The source stayed open through all the rounds, and its handle must still read what it did at
    // the start.
    models.at("disk").ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// A child goes onto a copy of its parent: only what it changed is copied, and when the parent's
// object is in use, it is only lent for that.
TEST_F(NativeTest, ChildrenAreCopiedByTheirDifferences) {
    Make("base");
    SnapClosed("base", "one");
    Write("one");
    DiskLibHandle disk = Open(Path("base"));
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, Path("copy"), capacity);
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    models.emplace("copy", models.at("base"));
    int copied = 0;
    const auto copy = [&](const std::string& source, const std::string& name,
                          DiskLibCreateFlags flags) {
        store->interfere = [&](const std::string& operation) {
            // Adds up over both calls of `copy`, so the expected values are 1 and then 2: one
            // transfer of differences for each child.
            copied += operation == "CopyDiffs" ? 1 : 0;
            return OBJLIB_SUCCESS;
        };
        DiskLibHandle child = Open(Path(source));
        ASSERT_NE(child, nullptr);
        DiskLibCreateParam record = Param(DISKLIB_CREATE_GARN_SPARSE, Path(name), capacity);
        record.flags = flags | CREATE_NATIVE_SNAPSHOT;
        ASSERT_DISK_OK(DiskLib_CloneChildWithDestParent(child, Path("copy").c_str(), &record,
                                                        nullptr, nullptr, 0));
        ASSERT_DISK_OK(DiskLib_Close(child));
        store->interfere = nullptr;
        models.emplace(name, models.at(source));
        ExpectAllHold();
    };
    copy("one", "copy-1", 0);
    EXPECT_EQ(copied, 1);
    // Changes "copy-1" before the second child is made. If the second took the object's present
    // contents for those of "copy", these writes would show up in "copy-2".
    Write("copy-1");
    const size_t objects = store->Objects().size();
    copy("one", "copy-2", 0);  // whose parent is a snapshot of "copy-1" by now
    EXPECT_EQ(copied, 2);
    // One more object for one more child; the lending must not leave another behind.
    EXPECT_EQ(store->Objects().size(), objects + 1);
    Write("copy-1");
    Write("copy-2");
    ExpectAllHold();
    // A child that isn't a snapshot is announced as such. The test's kernel has no nodes for it.
    DiskLibHandle child = Open(Path("one"));
    param = Param(DISKLIB_CREATE_BREL_SPARSE, Path("sparse"), capacity);
    // The result is left unchecked on purpose. What counts is the keys that reached the storage on
    // the way.
    DiskLib_CloneChildWithDestParent(child, Path("copy").c_str(), &param, nullptr, nullptr, 0);
    EXPECT_NE(store->lastKeys.find("brel.IsZdom=true"), std::string::npos);
    ASSERT_DISK_OK(DiskLib_Close(child));
}

TEST_F(NativeTest, AFilledChildGetsAnObjectOfItsOwn) {
    Make("base");
    SnapClosed("base", "running");
    Write("running");
    const auto expectWhole = [&] {
        // Names the two disks instead of going through the models, because "child" is kept in a
        // local model and may not exist.
        for (const char* name : {"base", "running"}) {
            DiskLibHandle disk = Open(Path(name));
            ASSERT_NE(disk, nullptr);
            models.at(name).ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
    };
    FailInTurn(
        [&] {
            DiskLibHandle base = Open(Path("base"), OPEN_NOIO);
            ASSERT_NE(base, nullptr);
            Begin();
            const DiskLibError error = Snap(base, "child", filled);
            End();
            ASSERT_DISK_OK(DiskLib_Close(base));
            if (!DiskLibOk(error)) {
                expectWhole();
                return;
            }
            DiskLibHandle child = Open(Path("child"));
            ASSERT_NE(child, nullptr);
            DiskModel model = models.at("base");
            model.ExpectEqual(child);
            // Written while the child isn't finished yet, so finishing must carry these writes
            // over and not just copy the base again.
            model.WriteRandomly(child, 3);
            // Goes on counting from the snapshot. If that took 8 requests, numbers 0 to 7, then
            // failing at 10 lets it pass and hits the third request of the finishing.
            Begin(false);
            DiskLibError finished = DiskLib_FinalizeCopiedChild(child, filled, nullptr, nullptr);
            End();
            if (!DiskLibOk(finished)) {  // it can be tried again
                finished = DiskLib_FinalizeCopiedChild(child, filled, nullptr, nullptr);
            }
            ASSERT_DISK_OK(finished);
            model.ExpectEqual(child);
            ASSERT_DISK_OK(DiskLib_Close(child));
            child = Open(Path("child"));
            ASSERT_NE(child, nullptr);
            model.ExpectEqual(child);
            EXPECT_EQ(Value(child, "nativeCopyPrepareID"), "");
            ASSERT_DISK_OK(DiskLib_Close(child));
            expectWhole();
            ASSERT_DISK_OK(DiskLib_Unlink(Path("child").c_str(), nullptr));
        },
        {false});
}

// Until it is finished, deleting the child brings back what it borrowed.
TEST_F(NativeTest, AKilledChildGivesItsObjectBack) {
    Make("base");
    SnapClosed("base", "running");
    Write("running");
    KillInTurn(
        [&] {
            DiskLibHandle base = Open(Path("base"), OPEN_NOIO);
            // There is no End, so opening the child, writing to it and closing it are points to be
            // killed at as well.
            Begin();
            ASSERT_DISK_OK(Snap(base, "child", filled));
            ASSERT_DISK_OK(DiskLib_Close(base));
            DiskLibHandle child = Open(Path("child"));
            // Writes with a temporary copy of the model, as the base's own must keep saying what
            // the base holds.
            DiskModel(models.at("base")).WriteRandomly(child, 3);
            ASSERT_DISK_OK(DiskLib_FinalizeCopiedChild(child, filled, nullptr, nullptr));
            ASSERT_DISK_OK(DiskLib_Close(child));
        },
        [&] {
            if (std::filesystem::exists(Path("child"))) {
                ASSERT_DISK_OK(DiskLib_Unlink(Path("child").c_str(), nullptr));
            }
            // The child never enters the models, so this compares "base" and "running", whose
            // object must be back with its contents.
            ExpectAllHold();
        });
}

// The disk that had the running object gets what that held, and the new disk the object.
TEST_F(NativeTest, TheRunningObjectMovesToANewDisk) {
    FailInTurn(
        [&] {
            Make("base", 5);
            SnapClosed("base", "running");
            Write("running");
            DiskLibHandle disk = Open(Path("running"), OPEN_NOIO);
            ASSERT_NE(disk, nullptr);
            char* text = nullptr;
            ASSERT_DISK_OK(DiskLib_GetObjectIdByLinkOffset(disk, 0, &text));
            const Owned<char> running(text);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            // Enters the path of the disk that uses the object among the object's keys in the
            // storage.
            store->keys[running.get()]["brel.objPath"] = Path("running");
            disk = Open(Path("base"), OPEN_NOIO);
            Begin();
            // The result is ignored. Whether the file exists decides if there is a child to
            // compare, as the call may fail after the child is complete.
            Snap(disk, "child", CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_WRITABLE);
            End();
            ASSERT_DISK_OK(DiskLib_Close(disk));
            if (std::filesystem::exists(Path("child"))) {  // perhaps without what comes after it
                models.emplace("child", models.at("base"));
                Write("child");
            }
            Write("running");
            ExpectAllHold();
            for (const auto& [name, model] : models) {
                ASSERT_DISK_OK(DiskLib_Unlink(Path(name).c_str(), nullptr));
            }
            // The next round makes the same names again, and Make would keep the old models.
            models.clear();
        },
        {false});
}

TEST_F(NativeTest, DisksGoBackToSnapshots) {
    Make("disk");
    SnapClosed("disk", "child");
    Write("child");
    DiskLibHandle child = Open(Path("child"));
    DiskLibHandle source = Open(Path("disk"));
    ASSERT_TRUE(child != nullptr && source != nullptr);
    // Refused before anything is changed, as the comparison below shows. The loop further down
    // uses the accepted values 0, 1 and 2 one by one.
    EXPECT_EQ(DiskLib_RevertChild(child, source, nullptr, nullptr, 3), DISKLIB_INVAL);
    models.at("child").ExpectEqual(child);
    store->interfere = [](const std::string& operation) {
        return operation == "RevertSnapshot" ? OBJLIB_NO_PERMISSION : OBJLIB_SUCCESS;
    };
    EXPECT_FALSE(DiskLibOk(DiskLib_RevertChild(child, source, nullptr, nullptr, 0)));
    store->interfere = nullptr;
    models.at("child").ExpectEqual(child);
    // A mark in the snapshot's own database is enough to refuse the revert. It is removed again,
    // or the loop would fail too.
    ASSERT_DISK_OK(DiskLib_DBSet(source, "iofilters.dirty", "filter"));
    EXPECT_EQ(DiskLib_RevertChild(child, source, nullptr, nullptr, 0), DISKLIB_DIRTY);
    ASSERT_DISK_OK(DiskLib_DBRemove(source, "iofilters.dirty"));
    // 1 comes last because it leaves the child without a parent hint, while after 2 and 0 the hint
    // still names "disk.qld".
    for (const uint32_t flags : {2U, 0U, 1U}) {
        SCOPED_TRACE(flags);
        ASSERT_DISK_OK(DiskLib_RevertChild(child, source, nullptr, nullptr, flags));
        models.at("child").data = models.at("disk").data;
        models.at("child").ExpectEqual(child);
        EXPECT_EQ(Value(child, "nativeParentHint"), flags == 1 ? "" : "disk.qld");
        // Gives the next revert something to undo; without it the later rounds would compare equal
        // even if nothing were done.
        models.at("child").WriteRandomly(child, 3);
    }
    ASSERT_DISK_OK(DiskLib_Close(child));
    ASSERT_DISK_OK(DiskLib_Close(source));
    ExpectAllHold();
}

// By its content ID others know what a disk held before.
TEST_F(NativeTest, AKilledRevertHidesBehindNoFormerID) {
    Make("disk");
    SnapClosed("disk", "child");
    Write("child");
    std::vector<uint8_t> data(capacity * DISKLIB_SECTOR_SIZE);
    // Fills the shared buffer with the whole disk and returns the content ID that goes with it.
    const auto read = [&] {
        DiskLibHandle child = Open(Path("child"));
        uint32_t id = 0;
        EXPECT_DISK_OK(DiskLib_GetContentID(child, &id));
        EXPECT_DISK_OK(DiskLib_Read(child, 0, capacity, data.data(), nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(child));
        return id;
    };
    const uint32_t former = read();
    KillInTurn(
        [&] {
            Begin();
            DiskLibHandle child = Open(Path("child"));
            DiskLibHandle source = Open(Path("disk"));
            DiskLib_RevertChild(child, source, nullptr, nullptr, 0);
        },
        [&] {
            // A killed revert may leave old or new contents or a mixture, and that is accepted
            // under a new ID. Under the former ID the child must still hold exactly what it did,
            // since others would trust it for that.
            if (read() == former) {
                EXPECT_TRUE(data == models.at("child").data);
            }
        });
}

// --- Objects that are there already

TEST_F(NativeTest, AnObjectBecomesADisk) {
    const std::string id = store->Add(std::string(capacity * DISKLIB_SECTOR_SIZE, 'x'));
    // The import takes just the last part of the object's ID, after the final slash.
    const std::string uuid = id.substr(id.rfind('/') + 1);
    EXPECT_EQ(DiskLib_ImportUnmanagedObject(Path("none").c_str(), OBJ_TYPE_BREL, "999999"),
              DISKLIB_FILENOTFOUND);
    EXPECT_FALSE(std::filesystem::exists(Path("none")));
    FailInTurn([&] {
        Begin();
        const DiskLibError error =
            DiskLib_ImportUnmanagedObject(Path("disk").c_str(), 0, uuid.c_str());
        End();
        // The object was there before the import, so a failed import must not delete it while
        // cleaning up.
        ASSERT_TRUE(std::filesystem::exists(store->FileOf(id)));
        if (DiskLibOk(error)) {
            DiskModel model(capacity, 1);
            std::fill(model.data.begin(), model.data.end(), 'x');
            DiskLibHandle disk = Open(Path("disk"));
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
        // Removes the file alone. DiskLib_Unlink would take the object too, and the next round
        // needs it.
        std::filesystem::remove(Path("disk"));
    });
}

// --- File servers

TEST_F(NativeTest, FileServersCopyDisks) {
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(TEST_PLUGINS "/testDiskPlugin.so"));
    home = kernel->AddVolume("share", "NFS41");
    Make("disk");
    DiskLibHandle disk = Open(Path("disk"));
    ASSERT_NE(disk, nullptr);
    DiskLibSizeInfo size = {};
    EXPECT_DISK_OK(DiskLib_GetSize(disk, 0, 1, &size));
    EXPECT_EQ(size.sizes[DISKLIB_SIZE_ALLOCATED], 20);  // as the server says
    // With CREATE_NATIVE_NO_POSTPROCESS the call succeeds but leaves no file, and the disk can
    // still be snapshotted under another name afterwards.
    ASSERT_DISK_OK(Snap(disk, "dry", CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_NO_POSTPROCESS));
    EXPECT_FALSE(std::filesystem::exists(Path("dry")));
    ASSERT_DISK_OK(Snap(disk, "child", CREATE_NATIVE_SNAPSHOT | CREATE_NATIVE_CLONE_OPTION));
    EXPECT_EQ(Value(disk, "deletable"), "false");
    // The disk is marked as a snapshot by now, yet the answer is about the name that is taken.
    EXPECT_EQ(Snap(disk, "child"), DISKLIB_FILEEXISTS);
    models.emplace("child", models.at("disk"));
    // Comes between snapshot and clone: "copy" must hold these writes, and "child" must not.
    models.at("disk").WriteRandomly(disk, 3);
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, Path("copy"), capacity);
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    models.emplace("copy", models.at("disk"));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    ExpectAllHold();
    // Room that isn't there can't be promised.
    param = Param(DISKLIB_CREATE_GARN, Path("huge"), capacity);
    param.allocType = DISKLIB_ALLOCATE_SCRUBBED;
    EXPECT_EQ(DiskLib_Create(&param, nullptr, nullptr), DISKLIB_NOSPACE);
    // Asks for the same 2000 sectors as "huge", so it isn't the capacity that makes the difference
    // between the two.
    param = Param(DISKLIB_CREATE_GARN, Path("thick"), capacity);
    param.allocType = DISKLIB_ALLOCATE_SCRUBBED;
    EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
}

}  // namespace
