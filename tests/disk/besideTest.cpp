// One disk, several handles: what one changes the others don't undo.
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/bitVector.h"
#include "base/owned.h"
#include "io/fileIO.h"
#include "quellix/quellix.h"
#include "support/chainFixture.h"
#include "support/keys.h"
#include "support/ownVolume.h"

namespace {

// Opens the same disk through several handles. Those with OPEN_NOIO reach just the descriptor and
// take no lasting lock, so they may stay open while another handle writes. The helpers separate
// what a handle believes from what the file holds.
class BesideTest : public ChainTest {
protected:
    std::string Get(DiskLibHandle disk, const char* key) {
        char* text = nullptr;
        // The result is not looked at: a missing key leaves the pointer null, which becomes
        // "(none)".
        DiskLib_DBGet(disk, key, &text);
        const Owned<char> value(text);
        return value != nullptr ? value.get() : "(none)";
    }
    // Opens the disk anew each time, so it tells what is stored and not what an older handle
    // remembers.
    uint32_t ContentID(const std::string& name) {
        DiskLibHandle disk = Open(Path(name), OPEN_NOIO | OPEN_RDONLY, ring);
        uint32_t id = 0;
        EXPECT_DISK_OK(DiskLib_GetContentID(disk, &id));
        DiskLib_Close(disk);
        return id;
    }
    void WriteSector(DiskLibHandle disk, uint64_t sector, char value) {
        const std::string data(DISKLIB_SECTOR_SIZE, value);
        EXPECT_DISK_OK(DiskLib_Write(disk, sector, 1, data.data(), nullptr, nullptr));
    }
};

TEST_F(BesideTest, AChangeWithoutTheLockKeepsWhatOthersWrote) {
    for (const bool encrypted : {false, true}) {
        SCOPED_TRACE(encrypted);
        const std::string name = encrypted ? "secret" : "plain";
        CreateBase(name, DISKLIB_CREATE_MONOLITHIC_SPARSE, encrypted);
        // Opened before the writer, so from here on its copy of the descriptor grows old.
        DiskLibHandle describing = Open(Path(name), OPEN_NOIO, ring);
        const uint32_t before = ContentID(name);

        DiskLibHandle writer = OpenChain(name);
        WriteSector(writer, 1, 'a');
        EXPECT_DISK_OK(DiskLib_DBSet(writer, "writers", "1"));
        // The writer has the disk locked, so a change to the descriptor is refused, and not kept
        // for later.
        EXPECT_EQ(DiskLib_DBSet(describing, "mine", "1"), DISKLIB_LOCKED);
        EXPECT_DISK_OK(DiskLib_Close(writer));
        const uint32_t after = ContentID(name);
        EXPECT_NE(after, before);

        // The same handle works again once the writer is gone. It still remembers the old content
        // ID, and writing its copy back would undo what the writer stored.
        EXPECT_DISK_OK(DiskLib_DBSet(describing, "mine", "1"));
        EXPECT_DISK_OK(DiskLib_Close(describing));
        EXPECT_EQ(ContentID(name), after);
        writer = OpenChain(name);
        // One value from each handle, joined to "11". If either was lost, "(none)" would appear in
        // it.
        EXPECT_EQ(Get(writer, "writers") + Get(writer, "mine"), "11");
        EXPECT_DISK_OK(DiskLib_Close(writer));
    }
}

TEST_F(BesideTest, ChangesAtTheSameTimeAllLast) {
    constexpr int numThreads = 4;
    constexpr int rounds = 10;
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle reader = OpenChain("disk", OPEN_LOCK | OPEN_RDONLY);  // who isn't in their way
    // Numbers the keys without overlap: thread 2 in round 3 gets key23.
    const auto key = [](int thread, int round) {
        return "key" + std::to_string(thread * rounds + round);
    };
    std::vector<std::thread> threads;
    for (int thread = 0; thread < numThreads; thread++) {
        threads.emplace_back([&, thread] {
            // Each thread has its own handle. Threads that meet must wait for each other, as being
            // told that the disk is locked would fail the test.
            DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO);
            for (int round = 0; round < rounds; round++) {
                EXPECT_DISK_OK(DiskLib_DBSet(disk, key(thread, round).c_str(), "1"));
            }
            EXPECT_DISK_OK(DiskLib_Close(disk));
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_DISK_OK(DiskLib_Close(reader));
    DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO);
    for (int i = 0; i < numThreads * rounds; i++) {
        // With thread 0 the round alone is the number, so 0 to 39 covers the keys of all four
        // threads.
        EXPECT_EQ(Get(disk, key(0, i).c_str()), "1") << i;
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(BesideTest, WhatAHandleKnowsMayBeOld) {
    CreateBase("disk", DISKLIB_CREATE_STREAM_OPTIMIZED);
    DiskLibHandle first = Open(Path("disk"), OPEN_NOIO);
    DiskLibHandle second = Open(Path("disk"), OPEN_NOIO);
    // Looks through a fresh handle, because the two under test may remember something else.
    const auto expectStored = [&](const std::string& values) {
        DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO);
        EXPECT_EQ(Get(disk, "a") + Get(disk, "b"), values);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    };
    EXPECT_DISK_OK(DiskLib_DBSet(first, "a", "1"));
    EXPECT_DISK_OK(DiskLib_DBSet(second, "a", "2"));
    // This handle still believes that a is 1 and could take the call for no change. It has to be
    // stored all the same, over the 2 of the other handle.
    EXPECT_DISK_OK(DiskLib_DBSet(first, "a", "1"));
    EXPECT_DISK_OK(DiskLib_DBSet(first, "b", "1"));
    expectStored("11");
    // What doesn't fit changes nothing, now or later.
    const std::string longValue(7000, 'x');
    EXPECT_DISK_OK(DiskLib_DBSet(second, "c", longValue.c_str()));
    // One long value fits and two don't. This handle hasn't seen c yet, so the room must be judged
    // by what the file holds now.
    EXPECT_EQ(DiskLib_DBSet(first, "a", longValue.c_str()), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_DBSet(second, "a", "3"));
    // Must write b alone. Neither the long value that was refused nor the old 1 may come back over
    // the 3 in a.
    EXPECT_DISK_OK(DiskLib_DBSet(first, "b", "2"));
    expectStored("32");
    EXPECT_DISK_OK(DiskLib_Close(first));
    EXPECT_DISK_OK(DiskLib_Close(second));
}

TEST_F(BesideTest, ADescriptorGetsAnotherKeyWithoutTheLock) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    const OwnedKeySafeUserRing first = GenerateKeyRing();
    const OwnedKeySafeUserRing second = GenerateKeyRing();
    KeySafeUserRing* current = nullptr;
    // Goes from plain to the first ring, on to the second and back to plain. The loop only borrows
    // the rings, which their owners above keep until the end.
    for (KeySafeUserRing* next :
         {first.get(), second.get(), static_cast<KeySafeUserRing*>(nullptr)}) {
        DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO, current);
        DiskLibHandle other = Open(Path("disk"), OPEN_NOIO, current);
        ASSERT_NE(disk, nullptr);
        EXPECT_DISK_OK(DiskLib_ReencryptDescriptor(disk, next));
        // The handle that changed the key goes on with the new one without being opened again.
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "key", "1"));
        if (next != nullptr) {  // which only this one knows
            // The other handle can't read the descriptor any more, and has to say so instead of
            // writing over it with the old key.
            EXPECT_EQ(DiskLib_DBSet(other, "key", "2"), DISKLIB_NEEDKEY);
        }
        DiskLib_Close(other);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        current = next;
    }
}

TEST_F(BesideTest, AnOpenChildKeepsItsParent) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle disk = OpenChain("base");
    EXPECT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // A plain copy has the content ID of the base, so the child can accept it as a parent.
    std::filesystem::copy_file(Path("base"), folder / "copy.qld");
    disk = OpenChain("child");
    // The open child holds its lock, so its parent can't be exchanged under it. After the close
    // below the same change goes through.
    EXPECT_EQ(
        DiskLib_Reparent(Path("child").c_str(), (folder / "copy.qld").c_str(), nullptr, false),
        DISKLIB_LOCKED);
    WriteSector(disk, 1, 'a');
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_DISK_OK(DiskLib_ReparentSkipSpaceEstimates(Path("child").c_str(),
                                                      (folder / "copy.qld").c_str(), nullptr));
}

TEST_F(BesideTest, DroppedDataIsAChange) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle disk = OpenChain("base");
    WriteSector(disk, 1, 'a');
    EXPECT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Taken after the write and the child's creation: this is the content the child relies on.
    const uint32_t before = ContentID("base");

    // One bit for each chunk of 128 sectors, and one more so that a last chunk that isn't full is
    // covered.
    BitVector* all = BitVector_SafeAlloc(capacity / 128 + 1);
    BitVector_SetExtent(all, 0, all->numBits, true);
    for (const auto& [name, type] : {std::pair("flat", DISKLIB_CREATE_MONOLITHIC_FLAT),
                                     std::pair("stream", DISKLIB_CREATE_STREAM_OPTIMIZED)}) {
        CreateBase(name, type);
        disk = OpenChain(name);
        EXPECT_DISK_OK(CreateChild(disk, name + std::string("sChild")));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    // One has its parent only to be read, those of the others can't drop anything.
    constexpr DiskLibOpenFlags withParent = OPEN_LOCK | OPEN_MULTIWRITER;
    // The braces open all three chains before the first one is tried.
    for (DiskLibHandle child : {OpenChain("child"), OpenChain("flatsChild", withParent),
                                OpenChain("streamsChild", withParent)}) {
        // Sector 300 lies in chunk 2, whose bit is set like the others. It would be lost if the
        // refused call had begun to drop data.
        WriteSector(child, 300, 'b');
        EXPECT_FALSE(
            DiskLibOk(DiskLib_InvalidateSectorChunks(child, 0, 0, nullptr, nullptr, 128, all)));
        std::string data(DISKLIB_SECTOR_SIZE, '\0');
        EXPECT_DISK_OK(DiskLib_Read(child, 300, 1, data.data(), nullptr, nullptr));
        EXPECT_EQ(data[0], 'b');
        EXPECT_DISK_OK(DiskLib_Close(child));
    }
    // The refused call must leave the parent as the child expects it, or the chain would not open
    // again.
    EXPECT_DISK_OK(DiskLib_Close(OpenChain("streamsChild")));

    disk = OpenChain("base");
    EXPECT_DISK_OK(DiskLib_InvalidateSectorChunks(disk, 0, 1, nullptr, nullptr, 128, all));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    BitVector_Free(all);
    EXPECT_NE(ContentID("base"), before);
    // The child was made from data that the base no longer has, so opening it with its parent must
    // fail.
    EXPECT_EQ(DiskLib_Open(Path("child").c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_CID_MISMATCH);
}

TEST_F(BesideTest, DelayedValuesFitTheRoomInsideAFile) {
    CreateBase("stream", DISKLIB_CREATE_STREAM_OPTIMIZED);
    DiskLibHandle disk = OpenChain("stream");
    const std::string value(3000, 'x');
    DiskLibError error = DISKLIB_SUCCESS;
    int stored = 0;
    for (; DiskLibOk(error) && stored < 100; stored++) {
        // The failing call is counted too: if the third value is refused, stored ends at 3 with
        // two accepted. More than 1 therefore means that at least one fitted.
        error = DiskLib_DBSetDelayed(disk, ("key" + std::to_string(stored)).c_str(), value.c_str());
    }
    EXPECT_EQ(error, DISKLIB_INVAL);
    EXPECT_GT(stored, 1);
    WriteSector(disk, 1, 'a');
    EXPECT_EQ(DiskLib_DBSet(disk, "blank ", "1"), DISKLIB_INVAL);
    // The values that were accepted still have to fit when the disk is closed. Room must be
    // checked when a value is set, not here.
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// There is no room for a lock then. Files are what runs out here, which every file system notices.
TEST_F(BesideTest, AFullVolumeDoesNotOpenTheWayToADisk) {
    const OwnVolume volume(folder.path(), "32m,nr_inodes=40");
    if (!volume.IsThere()) {
        GTEST_SKIP() << "may not mount";
    }
    // Created after the mount, so that the disk lies on the small volume.
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    int opened[2];
    ASSERT_EQ(pipe(opened), 0);
    const pid_t other = fork();
    if (other == 0) {
        OpenChain("base");
        // Tells the parent that the disk is open and then keeps it open until killed.
        if (write(opened[1], "", 1) == 1) {
            pause();
        }
        // Leaves without running destructors, which would take the volume away from the parent,
        // and without going on with the test.
        _exit(0);
    }
    char byte = 0;
    EXPECT_EQ(read(opened[0], &byte, 1), 1);
    // Empty files use up the 40 inodes until one can't be created. The stream then counts as false
    // and ends the loop.
    for (int i = 0; std::ofstream(folder / std::to_string(i)); i++) {
    }
    // Failing to make a lock must not be taken to mean that nobody holds the disk.
    EXPECT_EQ(DiskLib_Unlink(Path("base").c_str(), nullptr), DISKLIB_LOCKED);
    EXPECT_TRUE(std::filesystem::exists(Path("base")));
    // Nobody has it any more: the volume can be given room.
    kill(other, SIGKILL);
    // A killed process keeps its ID until it is waited for, and could still pass for a living
    // owner of the lock.
    waitpid(other, nullptr, 0);
    EXPECT_DISK_OK(DiskLib_Unlink(Path("base").c_str(), nullptr));
    close(opened[0]);
    close(opened[1]);
}

}  // namespace
