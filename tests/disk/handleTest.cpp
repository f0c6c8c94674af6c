/*
 * Puts open disk handles of the DiskLib C interface through their rules: flags and locks, stored
 * info and values, content IDs, keys, request ranges and buffers, chains of links, and starting
 * and ending the library. A test makes a disk through the fixture or with DiskLib_Create, opens
 * it, acts on the handle and compares error codes, where 0 in the tables means success. To tell
 * what reached storage from what the handle merely remembers, many tests close the disk and open
 * it again, or look at it through a second handle. Where contents matter, a DiskModel or a plain
 * byte vector holds the expected data beside the disk. Calls without a callback return their
 * result directly, while those given Outcome::Store return DISKLIB_ASYNC and report later.
 */
#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <random>
#include <set>
#include <thread>

#include "base/bitVector.h"
#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "io/genericAIOMgr.h"
#include "platform/hostRuntime.h"
#include "support/chainFixture.h"
#include "support/keys.h"
#include "support/outcome.h"

namespace {

// Thin wrappers that turn the library's out parameters into return values. They use EXPECT checks,
// so a failed call is recorded but the test goes on with a null pointer, a zero or an empty
// string.
class HandleTest : public ChainTest {
protected:
    using Info = std::unique_ptr<DiskLibInfo, void (*)(DiskLibInfo*)>;

    // The caller owns the result, which DiskLib_FreeInfo releases when it goes out of scope. It is
    // null if the call failed, so dereferencing it directly relies on that call succeeding.
    static Info GetInfo(DiskLibHandle disk) {
        DiskLibInfo* info = nullptr;
        EXPECT_DISK_OK(DiskLib_GetInfo(disk, &info));
        return {info, DiskLib_FreeInfo};
    }
    static uint32_t ContentID(DiskLibHandle disk) {
        uint32_t id = 0;
        EXPECT_DISK_OK(DiskLib_GetContentID(disk, &id));
        return id;
    }
    // The library's text is copied into the returned string before its owner releases it. A null
    // result becomes "", so callers can't tell a missing key from an empty value.
    static std::string Value(DiskLibHandle disk, const char* key) {
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &text));
        const Owned<char> value(text);
        return value != nullptr ? value.get() : "";
    }
    // Writes sectors filled with ones. The buffer is cut to the size of the disk, so a huge count
    // doesn't allocate a huge buffer; a request beyond the end therefore relies on being refused
    // before its data is read.
    static DiskLibError Write(DiskLibHandle disk, uint64_t start = 0, uint64_t count = 1) {
        const std::vector<uint8_t> data(std::min(count, capacity) * DISKLIB_SECTOR_SIZE, 1);
        return DiskLib_Write(disk, start, count, data.data(), nullptr, nullptr);
    }
    static DiskLibError Read(DiskLibHandle disk, uint64_t start = 0, uint64_t count = 1) {
        std::vector<uint8_t> data(std::min(count, capacity) * DISKLIB_SECTOR_SIZE);
        return DiskLib_Read(disk, start, count, data.data(), nullptr, nullptr);
    }
    // Only the result of opening is of interest, so a disk that did open is closed at once and
    // leaves no lock behind for the next attempt. OPEN_NO_LOCK_RETRY is added to whatever flags
    // are passed.
    DiskLibError TryOpen(const std::string& path, DiskLibOpenFlags flags,
                         KeySafeUserRing* keys = nullptr) {
        DiskLibHandle disk = nullptr;
        const DiskLibError error =
            DiskLib_Open(path.c_str(), flags | OPEN_NO_LOCK_RETRY, keys, &disk);
        if (error == DISKLIB_SUCCESS) {
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        return error;
    }
};

TEST_F(HandleTest, FlagsDecideWhatADiskIsOpenFor) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    constexpr DiskLibError refused = DISKLIB_INVAL;
    // The third column is what the info reports as openFlags, which may differ from the flags
    // passed. For example OPEN_NOIO | OPEN_RDONLY | OPEN_DIRECT opens and reports no OPEN_DIRECT;
    // reads and writes then fail with DISKLIB_NOIO, while changes to the descriptor fail with
    // DISKLIB_RDONLY. With OPEN_NOIO alone such changes succeed.
    const struct {
        DiskLibOpenFlags flags;
        DiskLibError open;
        DiskLibOpenFlags effective;
        DiskLibError read, write, change;
    } cases[] = {
        {OPEN_LOCK, 0, OPEN_LOCK, 0, 0, 0},
        {0, refused, 0, 0, 0, 0},
        {OPEN_RDONLY, refused, 0, 0, 0, 0},
        {OPEN_LOCK | OPEN_RDONLY, 0, OPEN_LOCK | OPEN_RDONLY, 0, DISKLIB_RDONLY, DISKLIB_RDONLY},
        {OPEN_NOIO, 0, OPEN_NOIO, DISKLIB_NOIO, DISKLIB_NOIO, 0},
        {OPEN_NOIO | OPEN_RDONLY | OPEN_DIRECT, 0, OPEN_NOIO | OPEN_RDONLY, DISKLIB_NOIO,
         DISKLIB_NOIO, DISKLIB_RDONLY},
        {OPEN_INFO_ONLY, 0, OPEN_INFO_ONLY | OPEN_INFO | OPEN_NOIO, DISKLIB_NOIO, DISKLIB_NOIO, 0},
        {OPEN_LOCK | OPEN_BUFFERED | OPEN_WRONLY, 0, OPEN_LOCK, 0, 0, 0},
        {OPEN_LOCK | OPEN_BUFFERED | OPEN_DIRECT, refused, 0, 0, 0, 0},
        {OPEN_LOCK | OPEN_DESCRIPTOR_ONLY, refused, 0, 0, 0, 0},
        {OPEN_LOCK | OPEN_SPECIAL_FASTUPDATE, 0, OPEN_LOCK, 0, 0, 0},
        {OPEN_LOCK | 0x4000000, refused, 0, 0, 0, 0},
    };
    int number = 0;
    for (const auto& expected : cases) {
        SCOPED_TRACE(testing::Message() << "flags " << std::hex << expected.flags);
        DiskLibHandle disk = nullptr;
        ASSERT_EQ(DiskLib_Open(Path("disk").c_str(), expected.flags, nullptr, &disk),
                  expected.open);
        // A refused open leaves the handle null, and the zeros in the rest of such a row aren't
        // compared.
        if (disk == nullptr) {
            continue;
        }
        const Info info = GetInfo(disk);
        EXPECT_EQ(info->openFlags, expected.effective);
        EXPECT_EQ(Read(disk), expected.read);
        EXPECT_EQ(Write(disk), expected.write);
        // The number rises with every disk that opens, so the value differs from the one an
        // earlier row stored and the call has something to change.
        EXPECT_EQ(DiskLib_DBSet(disk, "key", std::to_string(number++).c_str()), expected.change);
        // The info goes back just as it was read, and the call must still be refused on a
        // read-only handle.
        EXPECT_EQ(DiskLib_SetInfo(disk, info.get()), expected.change);
        EXPECT_EQ(DiskLib_ReencryptDescriptor(disk, nullptr), expected.change);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(HandleTest, NamesAndLocksDecideWhetherItOpens) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    const std::string path = Path("disk");
    EXPECT_DISK_OK(TryOpen("fullpath://" + path, OPEN_LOCK));
    EXPECT_EQ(TryOpen("fullpath://" + path + "x", OPEN_LOCK), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(TryOpen("/dev/null", OPEN_LOCK), DISKLIB_INVAL);
    // Only failure is required for a folder, not a particular error.
    EXPECT_NE(TryOpen(folder.path(), OPEN_LOCK), DISKLIB_SUCCESS);
    DiskLibHandle disk = nullptr;
    EXPECT_EQ(DiskLib_Open(nullptr, OPEN_LOCK, nullptr, &disk), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, nullptr), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_Close(nullptr), DISKLIB_INVAL);

    disk = Open(path);
    // The first handle still holds its lock here. Opening with OPEN_NOIO takes no part in that
    // conflict and succeeds beside it.
    EXPECT_DISK_OK(TryOpen(path, OPEN_NOIO));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Locks of read-only handles can be held together, but a handle that wants to write is turned
    // away while one of them is there.
    disk = Open(path, OPEN_LOCK | OPEN_RDONLY);
    EXPECT_DISK_OK(TryOpen(path, OPEN_LOCK | OPEN_RDONLY));
    EXPECT_EQ(TryOpen(path, OPEN_LOCK), DISKLIB_LOCKED);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(HandleTest, ChildProcessesInheritNoFiles) {
    // Collects the numbers of the descriptors that would survive an exec, which are those without
    // FD_CLOEXEC.
    const auto inherited = [] {
        std::set<std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
            const std::string name = entry.path().filename();
            // If a listed descriptor has gone by now, fcntl returns -1, which has the FD_CLOEXEC
            // bit set, so the entry is skipped like one that is closed on exec.
            if ((fcntl(std::stoi(name), F_GETFD) & FD_CLOEXEC) == 0) {
                files.insert(name);
            }
        }
        return files;
    };
    // The process may have inheritable descriptors of its own, such as the standard streams, so
    // the result is compared with this set and not with an empty one.
    const std::set<std::string> before = inherited();
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("base");
    EXPECT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("child");
    // Compared while the chain is open, because closing it first would also close the descriptors
    // in question.
    EXPECT_EQ(inherited(), before);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(HandleTest, WhatMayBeSetIsKeptAndTheRestRefused) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle disk = Open(Path("disk"));
    const DiskLibCreateType createType = GetInfo(disk)->createType;
    // Reads the current info, lets the caller alter it and hands the whole struct back. Fields the
    // caller leaves alone carry their present values, so a refusal comes from the altered one.
    const auto set = [&](auto change) {
        const Info info = GetInfo(disk);
        change(info.get());
        return DiskLib_SetInfo(disk, info.get());
    };
    // The attempt on capacity is ignored, not refused: the call succeeds, and after reopening the
    // capacity is still the old one. The hint is a heap copy because it becomes part of a struct
    // that DiskLib_FreeInfo releases.
    EXPECT_DISK_OK(set([](DiskLibInfo* info) {
        info->CID = 0x12345678;
        info->nativeParentCID = 0xabc;
        info->nativeParentHint = UtilSafeStrdup0("native.qld");
        info->immutableLength = 77;
        info->capacity = 5;  // can't be set
    }));
    // This value is reserved to mean that there is no parent, so a disk can't have it as its own
    // content ID.
    EXPECT_EQ(set([](DiskLibInfo* info) { info->CID = DISKLIB_NO_PARENT; }), DISKLIB_INVAL);
    for (const DiskLibCreateType type : {0U, DISKLIB_CREATE_INVALID, 1000U}) {
        EXPECT_EQ(set([=](DiskLibInfo* info) { info->createType = type; }), DISKLIB_INVAL);
    }
    // The quote and the line break would end the hint's own value in the descriptor text and turn
    // the rest into an extent line, so such a hint has to be refused.
    EXPECT_EQ(set([](DiskLibInfo* info) {
                  info->parentFileNameHint = UtilSafeStrdup0("x\"\nRW 1 FLAT \"/etc/passwd\" 0");
              }),
              DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // A new handle reads the values from storage. The refused calls must have left no trace
    // either, which the null parent hint, the CID and the create type show.
    disk = Open(Path("disk"));
    ASSERT_NE(disk, nullptr);
    const Info info = GetInfo(disk);
    EXPECT_EQ(info->CID, 0x12345678);
    EXPECT_EQ(info->nativeParentCID, 0xabc);
    EXPECT_STREQ(info->nativeParentHint, "native.qld");
    EXPECT_EQ(info->parentFileNameHint, nullptr);
    EXPECT_EQ(info->immutableLength, 77);
    EXPECT_EQ(info->capacity, capacity);
    EXPECT_EQ(info->createType, createType);
    EXPECT_EQ(info->logicalSectorSize, DISKLIB_SECTOR_SIZE);
    EXPECT_FALSE(DiskLib_IsDiskEmptyChild(info.get()));

    // Heads may go up to 256 and sectors up to 63; 257 and 64 are too many. A cylinder count of
    // 2147483648 is one more than an int32_t holds and is cut to INT32_MAX. Zero or text that
    // isn't a number spoils the whole geometry, which then comes back as zeros.
    const struct {
        const char *cylinders, *heads, *sectors;
        DiskLibGeometry expected;
    } geometries[] = {
        {"10", "255", "63", {10, 255, 63}},
        {"2147483648", "256", "1", {INT32_MAX, 256, 1}},
        {"10", "257", "63", {}},
        {"10", "255", "64", {}},
        {"0", "255", "63", {}},
        {"x", "255", "63", {}},
    };
    for (const auto& one : geometries) {
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "geometry.biosCylinders", one.cylinders));
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "geometry.biosHeads", one.heads));
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "geometry.biosSectors", one.sectors));
        // Left uninitialized, so the comparison of the raw bytes below also requires the call to
        // fill in every field when the stored values are unusable. The call itself still succeeds
        // then.
        DiskLibGeometry found;
        EXPECT_DISK_OK(DiskLib_GetGeometry(disk, &found, true));
        EXPECT_EQ(memcmp(&found, &one.expected, sizeof found), 0) << one.cylinders << one.heads;
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// A value that waits is on storage as soon as a call that doesn't wait has succeeded.
TEST_F(HandleTest, DelayedValuesGoWithTheNextChange) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = Open(Path("disk"));
    // Looks through a second handle, since the first would also know values that are still waiting
    // to be stored. OPEN_NOIO lets it open beside the lock of the first.
    const auto stored = [&](const char* key) {
        DiskLibHandle other = Open(Path("disk"), OPEN_NOIO | OPEN_RDONLY);
        const std::string value = Value(other, key);
        EXPECT_DISK_OK(DiskLib_Close(other));
        return value;
    };
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "b", "1"));
    EXPECT_DISK_OK(DiskLib_DBSetDelayed(disk, "a", "1"));
    EXPECT_EQ(stored("a"), "");
    // Storing "b" again with the value it already has must still take the waiting "a" along;
    // leaving the call out as no change would strand it.
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "b", "1"));
    EXPECT_EQ(stored("a"), "1");
    EXPECT_DISK_OK(DiskLib_DBSetDelayed(disk, "a", "2"));
    // The handle already knows "2" as the waiting value, yet this call may not conclude that
    // nothing is left to store.
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "a", "2"));
    EXPECT_EQ(stored("a"), "2");
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(HandleTest, TheFirstWriteGivesANewContentID) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    const std::string path = Path("disk");
    // Opens the disk, runs the given action and checks whether it gave a new content ID. A later
    // write must then change the ID only if the action hasn't done so already and OPEN_KEEP_CID
    // isn't set: one change for each opening. The final ID must also be found after reopening.
    const auto expect = [&](bool changes, DiskLibOpenFlags flags, auto use) {
        DiskLibHandle disk = Open(path, flags);
        ASSERT_NE(disk, nullptr);
        const uint32_t before = ContentID(disk);
        use(disk);
        const uint32_t after = ContentID(disk);
        EXPECT_EQ(after != before, changes);
        if (changes) {
            // The long ID ends in the short one, written as eight hex digits from position 24 on.
            // An ID of 0xabcdef would read 00abcdef, and the ninth byte holds the terminator.
            char text[9];
            snprintf(text, sizeof text, "%08x", after);
            EXPECT_EQ(Value(disk, "longContentID").substr(24), text);
        }
        EXPECT_DISK_OK(Write(disk, 5));
        EXPECT_EQ(ContentID(disk) != after, !changes && (flags & OPEN_KEEP_CID) == 0);
        const uint32_t last = ContentID(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = Open(path, OPEN_NOIO);
        EXPECT_EQ(ContentID(disk), last);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    };
    // Reading, setting a value, writing no sectors and a write that is refused all leave the
    // contents alone, so none of them may use up the change that belongs to the first real write.
    expect(false, OPEN_LOCK, [](DiskLibHandle disk) {
        EXPECT_DISK_OK(Read(disk));
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "key", "value"));
        EXPECT_DISK_OK(DiskLib_Write(disk, 0, 0, "", nullptr, nullptr));
        EXPECT_EQ(Write(disk, capacity), DISKLIB_OUTOFRANGE);
    });
    expect(true, OPEN_LOCK, [](DiskLibHandle disk) { EXPECT_DISK_OK(Write(disk)); });
    // With OPEN_KEEP_CID even the explicit request for a new ID succeeds without changing it.
    expect(false, OPEN_LOCK | OPEN_KEEP_CID, [](DiskLibHandle disk) {
        EXPECT_DISK_OK(Write(disk));
        EXPECT_DISK_OK(DiskLib_UpdateContentID(disk));
    });
    // Eight threads write at sectors 0, 200 and so on up to 1400. Each reads the ID right after
    // its own write, so the new ID must be in place before any of these writes returns, and it
    // must be the same for all.
    expect(true, OPEN_LOCK, [](DiskLibHandle disk) {  // several at once: one change
        std::vector<std::thread> threads;
        std::atomic<uint32_t> seen[8];
        for (uint32_t i = 0; i < std::size(seen); i++) {
            threads.emplace_back([=, &seen] {
                EXPECT_DISK_OK(Write(disk, i * 200));
                seen[i] = ContentID(disk);
            });
        }
        for (std::thread& thread : threads) {
            thread.join();
        }
        for (const std::atomic<uint32_t>& id : seen) {
            EXPECT_EQ(id, seen[0]);
        }
    });
    DiskLibHandle disk = Open(path);
    // Setting a content ID also puts this stored position back to 0, as the check below shows.
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "resumeConsolidateSector", "4096"));
    EXPECT_DISK_OK(DiskLib_SetContentID(disk, 0xabcdef));
    EXPECT_EQ(ContentID(disk), 0xabcdef);
    EXPECT_EQ(Value(disk, "resumeConsolidateSector"), "0");
    EXPECT_EQ(DiskLib_SetContentID(disk, DISKLIB_NO_PARENT), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(HandleTest, KeysAndDescriptorsChangeUnderTheData) {
    for (const DiskKind& kind : diskKinds) {
        SCOPED_TRACE(kind.name);
        const std::string path = Path(kind.name);
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        kind.Adjust(&param);
        Encrypt(&param);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_MULTIWRITER, ring);
        ASSERT_NE(disk, nullptr);
        // Holds the expected contents through the key changes below, which must leave the data
        // readable and equal.
        DiskModel model(capacity, 1);
        model.WriteInOrder(disk);
        EXPECT_DISK_OK(DiskLib_RefreshDescriptor(disk, ring));
        EXPECT_NE(GetInfo(disk)->cipher, nullptr);

        const OwnedKeySafeUserRing fresh = GenerateKeyRing();
        // Without a ring the call fails with DISKLIB_NOKEY, and the disk stays usable for the
        // proper call that follows.
        EXPECT_EQ(DiskLib_Rekey(disk, nullptr), DISKLIB_NOKEY);
        EXPECT_DISK_OK(DiskLib_Rekey(disk, fresh.get()));
        EXPECT_DISK_OK(DiskLib_ReencryptDescriptor(disk, fresh.get()));
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Once the new ring has taken over, neither the old ring nor no ring at all may open the
        // disk. Which error comes back is left open.
        EXPECT_NE(TryOpen(path, OPEN_LOCK, ring), DISKLIB_SUCCESS);
        EXPECT_NE(TryOpen(path, OPEN_LOCK), DISKLIB_SUCCESS);
        disk = Open(path, OPEN_LOCK, fresh.get());
        ASSERT_NE(disk, nullptr);
        EXPECT_TRUE(GetInfo(disk)->encrypted);
        model.ExpectEqual(disk);
        // No ring means that the descriptor is stored in the clear. The disk then opens for
        // OPEN_NOIO without keys and no longer reports itself as encrypted, while its data still
        // reads correctly when the new ring is passed.
        EXPECT_DISK_OK(DiskLib_ReencryptDescriptor(disk, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        EXPECT_DISK_OK(TryOpen(path, OPEN_NOIO));
        disk = Open(path, OPEN_LOCK, fresh.get());
        ASSERT_NE(disk, nullptr);
        EXPECT_FALSE(GetInfo(disk)->encrypted);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(HandleTest, RequestsEndWithTheDisk) {
    // An empty request may start right at the end. UINT64_MAX plus 1 or 2 wraps to 0 or 1, so a
    // check of the sum alone would let those through. A count of UINT64_MAX is invalid because its
    // size in bytes overflows, whereas UINT64_MAX / 512 sectors still fit in 64 bits and are
    // merely out of range.
    const struct {
        uint64_t start, count;
        DiskLibError error;
    } cases[] = {
        {capacity - 1, 1, 0},
        {0, 0, 0},
        {capacity, 0, 0},
        {capacity, 1, DISKLIB_OUTOFRANGE},
        {capacity - 1, 2, DISKLIB_OUTOFRANGE},
        {UINT64_MAX, 1, DISKLIB_OUTOFRANGE},
        {UINT64_MAX, 2, DISKLIB_OUTOFRANGE},
        {1, UINT64_MAX, DISKLIB_INVAL},
        {1, UINT64_MAX / 512, DISKLIB_OUTOFRANGE},
    };
    for (const DiskKind& kind : diskKinds) {
        const std::string path = Path(kind.name);
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        kind.Adjust(&param);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path);
        // One sector is enough even for the larger counts in the table, as those requests must
        // fail before they touch the buffer.
        const std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE, 7);
        std::vector<uint8_t> back(DISKLIB_SECTOR_SIZE);
        for (const auto& one : cases) {
            SCOPED_TRACE(testing::Message() << kind.name << ' ' << one.start << '+' << one.count);
            Outcome outcome;
            EXPECT_EQ(DiskLib_Write(disk, one.start, one.count, data.data(), nullptr, nullptr),
                      one.error);
            // With a callback the range error isn't returned: the call answers DISKLIB_ASYNC, and
            // the callback receives the error, exactly once. The outcome may be looked at only
            // after DiskLib_Wait.
            EXPECT_EQ(
                DiskLib_Read(disk, one.start, one.count, back.data(), Outcome::Store, &outcome),
                DISKLIB_ASYNC);
            EXPECT_DISK_OK(DiskLib_Wait(disk));
            EXPECT_EQ(outcome.calls, 1);
            EXPECT_EQ(outcome.error, one.error);
            // A missing buffer is refused first, whatever the range, and even when no sectors are
            // asked for.
            EXPECT_EQ(DiskLib_Read(disk, one.start, one.count, nullptr, nullptr, nullptr),
                      DISKLIB_INVAL);
            // Unmapping keeps to the same range.
            const DiskLibError unmapped =
                DiskLib_Unmap(disk, one.start, one.count, nullptr, nullptr, nullptr, nullptr);
            // Unmapping reports a bad range as DISKLIB_INVAL where reading says
            // DISKLIB_OUTOFRANGE. Its result for a valid range that isn't empty is left open.
            if (one.count == 0 || one.error != 0) {
                EXPECT_EQ(unmapped, one.count == 0 ? DISKLIB_SUCCESS : DISKLIB_INVAL);
            }
        }
        // Only the first case moves a sector. The data it read must still be there, so the empty
        // and refused reads after it have left the buffer alone.
        EXPECT_EQ(back, data);
        // A callback without the data that goes with it is refused.
        EXPECT_EQ(DiskLib_Sync(disk, Outcome::Store, nullptr), DISKLIB_INVAL);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(HandleTest, BuffersMayBeInAnyPieces) {
    std::mt19937 random(1);
    for (const DiskKind& kind : diskKinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            const std::string path = Path(kind.name + std::to_string(encrypted));
            DiskLibCreateParam param = Param(kind.type, path, capacity);
            kind.Adjust(&param);
            if (encrypted) {
                Encrypt(&param);
            }
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
            DiskLibHandle disk = Open(path, OPEN_LOCK, encrypted ? ring : nullptr);
            ASSERT_NE(disk, nullptr);
            // Room for five rounds of 1800 sectors. The disk has to be larger still, since sectors
            // 9010 and 9011 are written afterwards.
            std::vector<uint8_t> data(9000 * DISKLIB_SECTOR_SIZE);
            std::generate(data.begin(), data.end(), std::ref(random));
            std::vector<uint8_t> back(data.size());
            uint64_t start = 0;
            // Each number of pieces gets its own 1800 sectors, so one round can't cover up a fault
            // of another.
            for (const uint32_t pieces : {1, 2, 128, 129, 700}) {
                const uint64_t count = 1800;
                const uint64_t bytes = count * DISKLIB_SECTOR_SIZE;
                // First gathers from data into the disk, then scatters the same sectors into back,
                // with the buffer cut up differently the second time.
                for (const bool read : {false, true}) {
                    uint8_t* next = (read ? back : data).data() + start * DISKLIB_SECTOR_SIZE;
                    std::vector<iovec> entries(pieces);
                    uint64_t left = bytes;
                    for (iovec& entry : entries) {
                        const bool last = &entry == &entries.back();
                        // Pieces needn't end at a sector, and may be empty. A length stays below
                        // twice the average of left over pieces, and the last entry takes what
                        // remains, so the total is exact. With 2 pieces of 921600 bytes the first
                        // has at most 921599. Even with 700 pieces enough remains that the divisor
                        // doesn't reach zero.
                        entry.iov_len = last ? left : random() % (2 * left / pieces);
                        entry.iov_base = next;
                        next += entry.iov_len;
                        left -= entry.iov_len;
                    }
                    const IOVector vector = {start, count,          bytes,  pieces,
                                             read,  entries.data(), nullptr};
                    ASSERT_DISK_OK(DiskLib_RWv(disk, &vector, nullptr, nullptr));
                }
                start += count;
            }
            EXPECT_TRUE(back == data);

            // The last sector may be written in part, and zeros need no buffer.
            iovec entry = {data.data(), 700};
            // Two sectors hold 1024 bytes but only 700 are given: the first sector is full, the
            // second gets 188 bytes and its other 324 must read as zeros. Start is 9000 by now, so
            // this lies behind the random data.
            const IOVector part = {start + 10, 2, 700, 1, false, &entry, nullptr};
            EXPECT_DISK_OK(DiskLib_RWv(disk, &part, nullptr, nullptr));
            back.resize(2 * DISKLIB_SECTOR_SIZE);
            EXPECT_DISK_OK(DiskLib_Read(disk, start + 10, 2, back.data(), nullptr, nullptr));
            EXPECT_EQ(memcmp(back.data(), data.data(), 700), 0);
            EXPECT_TRUE(std::all_of(back.begin() + 700, back.end(), [](int x) { return x == 0; }));
            if (kind.type != DISKLIB_CREATE_STREAM_OPTIMIZED) {
                // The special address iovNoData stands for zeros, and the entry's length stays 0
                // although the vector as a whole names a size.
                entry = {reinterpret_cast<void*>(iovNoData), 0};
                // Covers sectors 1 to 8998 and so leaves the first and the last of the 9000 with
                // their random data, which shows that the zeros stop at both ends.
                const uint64_t count = 8998;
                const IOVector zeros = {1,      count,  count * DISKLIB_SECTOR_SIZE, 1, false,
                                        &entry, nullptr};
                EXPECT_DISK_OK(DiskLib_RWv(disk, &zeros, nullptr, nullptr));
                std::fill_n(data.begin() + DISKLIB_SECTOR_SIZE, count * DISKLIB_SECTOR_SIZE, 0);
                back.resize(data.size());
                EXPECT_DISK_OK(DiskLib_Read(disk, 0, 9000, back.data(), nullptr, nullptr));
                EXPECT_TRUE(back == data);
            }

            // Vectors that contradict themselves.
            entry = {back.data(), DISKLIB_SECTOR_SIZE};
            IOVector good = {0, 1, DISKLIB_SECTOR_SIZE, 1, true, &entry, nullptr};
            EXPECT_DISK_OK(DiskLib_RWv(disk, &good, nullptr, nullptr));
            // Breaks one thing in a copy of the good vector. The copy still points to the same
            // entry, which two of the changes alter, so the entry is restored for the next one.
            const auto refused = [&](auto change) {
                IOVector bad = good;
                change(&bad);
                EXPECT_EQ(DiskLib_RWv(disk, &bad, nullptr, nullptr), DISKLIB_INVAL);
                entry = {back.data(), DISKLIB_SECTOR_SIZE};
            };
            // A short last sector is allowed, but 512 bytes don't reach into a second sector at
            // all. The next case has the opposite fault, with more bytes than its one sector can
            // hold.
            refused([](IOVector* bad) { bad->numSectors = 2; });
            refused([](IOVector* bad) { bad->numBytes = 1024; });
            refused([](IOVector* bad) { bad->numEntries = 0; });
            refused([&](IOVector*) { entry.iov_base = nullptr; });
            refused([&](IOVector*) { entry.iov_len = 1; });
            EXPECT_EQ(DiskLib_RWv(disk, nullptr, nullptr, nullptr), DISKLIB_INVAL);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
    }
}

TEST_F(HandleTest, AChainAnswersForItsLinks) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("base");
    EXPECT_DISK_OK(Write(disk, 0, 1000));
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "inherited", "base's"));
    // Set in the parent like the key before it, but not passed on: the child answers with nothing
    // for this one and with the parent's value for the other.
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "digestType", "base's"));
    ASSERT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = OpenChain("child");
    ASSERT_NE(disk, nullptr);
    EXPECT_EQ(Value(disk, "inherited"), "base's");
    EXPECT_EQ(Value(disk, "digestType"), "");
    // The parent's future content ID. The child stores it beforehand as eight hex digits, so that
    // it can recognize the parent once that has changed.
    constexpr uint32_t nextCID = 0x00abcdef;
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "alternateParentCID", "00abcdef"));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Zeros hide what a parent holds, also one that isn't open.
    disk = Open(Path("child"));
    // Zeros for sectors 128 to 511, written through the child alone. They can't be dropped as
    // having no effect, because the base holds ones in sectors 0 to 999 that would show through.
    const std::vector<uint8_t> zeros(384 * DISKLIB_SECTOR_SIZE);
    EXPECT_DISK_OK(DiskLib_Write(disk, 128, 384, zeros.data(), nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("child");
    ASSERT_NE(disk, nullptr);
    std::vector<uint8_t> back(1000 * DISKLIB_SECTOR_SIZE);
    EXPECT_DISK_OK(DiskLib_Read(disk, 0, 1000, back.data(), nullptr, nullptr));
    for (uint64_t sector = 0; sector < 1000; sector++) {
        // The first byte of a sector is 1 where the base shows through and 0 where the child's
        // zeros hide it, so it compares directly with the condition.
        ASSERT_EQ(back[sector * DISKLIB_SECTOR_SIZE], sector < 128 || sector >= 512) << sector;
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // An operation on both that was interrupted after it had changed the parent.
    disk = Open(Path("base"));
    // From here on the parent ID recorded in the child no longer fits, but its alternate one does.
    EXPECT_DISK_OK(DiskLib_SetContentID(disk, nextCID));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // A read-only opening accepts the alternate ID but can't record it. The first writable one
    // makes it the child's parent ID, and the second finds the two links already in agreement.
    for (const DiskLibOpenFlags flags : {OPEN_LOCK | OPEN_RDONLY, OPEN_LOCK, OPEN_LOCK}) {
        EXPECT_DISK_OK(TryOpen(Path("child"), flags | OPEN_PARENT));
        disk = Open(Path("child"), OPEN_NOIO);
        EXPECT_EQ(GetInfo(disk)->parentCID == nextCID, (flags & OPEN_RDONLY) == 0);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    disk = Open(Path("base"));
    // This write gives the base yet another content ID, which the child knows neither as its
    // parent's nor as the alternate.
    EXPECT_DISK_OK(Write(disk));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_EQ(TryOpen(Path("child"), OPEN_LOCK | OPEN_PARENT), DISKLIB_CID_MISMATCH);
    // OPEN_LOCKFORNS can't be combined with opening the parent. Without OPEN_PARENT the child
    // opens even though its parent no longer fits.
    EXPECT_EQ(TryOpen(Path("child"), OPEN_LOCK | OPEN_PARENT | OPEN_LOCKFORNS | OPEN_RDONLY),
              DISKLIB_INVAL);
    EXPECT_DISK_OK(TryOpen(Path("child"), OPEN_LOCK | OPEN_LOCKFORNS | OPEN_RDONLY));
}

// Reads find out which link holds what, and must not stay with that when it changes.
TEST_F(HandleTest, SmallReadsFindTheLinkThatHoldsTheData) {
    CreateBase("0", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskModel model(capacity, 1);
    std::mt19937 random(1);
    // The chain grows by a link in each round, and one model follows it through, as a child starts
    // with the contents of its parent.
    for (int i = 0; i < 5; i++) {
        DiskLibHandle disk = OpenChain(std::to_string(i));
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 10, 300);
        for (int j = 0; j < 2000; j++) {
            // Writes between the reads may move sectors into the top link. A read that still
            // relied on what was found earlier would return the parent's old data.
            if (j % 100 == 0) {
                model.WriteRandomly(disk, 1, 10);
            }
            // The highest start is capacity - 9 and the highest count 8, so a read stays within
            // the disk.
            const uint64_t start = random() % (capacity - 8);
            const uint64_t count = 1 + random() % 8;
            std::vector<uint8_t> back(count * DISKLIB_SECTOR_SIZE);
            ASSERT_DISK_OK(DiskLib_Read(disk, start, count, back.data(), nullptr, nullptr));
            ASSERT_EQ(memcmp(back.data(), &model.data[start * DISKLIB_SECTOR_SIZE], back.size()), 0)
                << "link " << i << ", sector " << start;
        }
        // Links 1, 3 and 5 get grains of 8 sectors and the others the default, so neighbouring
        // links differ in how finely they divide the disk. The plus sign below turns the lambda
        // into a function pointer, which the conditional needs to have a common type with nullptr.
        const auto withSmallGrains = [](DiskLibCreateParam* param) { param->grainSize = 8; };
        ASSERT_DISK_OK(
            CreateChild(disk, std::to_string(i + 1), i % 2 == 0 ? +withSmallGrains : nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(HandleTest, ChunksAreAskedForInRanges) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle disk = Open(Path("disk"));
    EXPECT_DISK_OK(Write(disk, 128, 1));
    // Sizes 3 and 0 are refused, as is a start of 12, which isn't a multiple of 8. Starting past
    // the end succeeds with no chunks, and too large a wish is cut to the chunks the disk has,
    // counting a partial last one. The single written sector 128 marks two chunks of 64, as the
    // space given to it is 128 sectors long. A chunk of 2^63 sectors covers the whole disk.
    const struct {
        uint64_t chunk, start, wanted;
        DiskLibError error;
        uint64_t bits, set;
    } cases[] = {
        {3, 0, 9, DISKLIB_INVAL, 0, 0},
        {0, 0, 9, DISKLIB_INVAL, 0, 0},
        {8, 12, 9, DISKLIB_INVAL, 0, 0},
        {128, capacity / 128 * 128 + 128, 9, 0, 0, 0},
        {128, 0, UINT64_MAX, 0, (capacity + 127) / 128, 1},
        {128, 0, 2, 0, 2, 1},
        {128, 0, 0, 0, 0, 0},
        {128, 256, 2, 0, 2, 0},
        {64, 128, 9, 0, 9, 2},
        {uint64_t{1} << 63, 0, 9, 0, 1, 1},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.chunk << " from " << one.start);
        // Goes in as the number of chunks wanted and comes out as the number of bits returned.
        uint64_t count = one.wanted;
        BitVector* chunks = nullptr;
        EXPECT_EQ(DiskLib_GetAllocatedChunks(disk, 0, 0, one.chunk, one.start, 0, nullptr, nullptr,
                                             &count, &chunks),
                  one.error);
        if (one.error == DISKLIB_SUCCESS) {
            EXPECT_EQ(count, one.bits);
            // There may be no vector when there are no chunks to report, which counts as no bits
            // set.
            EXPECT_EQ(chunks != nullptr ? BitVector_NumBitsSet(chunks) : 0, one.set);
        } else {
            EXPECT_EQ(chunks, nullptr);
        }
        BitVector_Free(chunks);
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(HandleTest, TheLibraryStartsAndEndsAsOftenAsItIsAsked) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    ASSERT_TRUE(HostRuntime_Start());
    DiskModel model(capacity, 1);
    for (int round = 0; round < 3; round++) {
        // A nested start and end: the library must still be running after it, since the earlier
        // start hasn't been matched yet.
        ASSERT_TRUE(DiskLib_Init());
        DiskLib_Exit();
        ASSERT_TRUE(AIOGeneric_InitEx(4));
        // Holds only until the library ends. After the next start the name must be back to
        // "Simple".
        diskLibMiscOptions.aioMgrName = "Generic";
        DiskLibHandle disk = Open(Path("disk"));
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 20);
        // Made in full size beforehand, because the callbacks keep pointers to the elements and
        // growing the vector would move them.
        std::vector<Outcome> outcomes(50);
        for (size_t i = 0; i < outcomes.size(); i++) {
            // The write takes its data straight from the model, so these bytes must stay unchanged
            // until the request is done. The sectors are 300 apart, up to 14700, and their value
            // differs in each round.
            uint8_t* sector = &model.data[i * 300 * DISKLIB_SECTOR_SIZE];
            memset(sector, round + 1, DISKLIB_SECTOR_SIZE);
            EXPECT_EQ(DiskLib_Write(disk, i * 300, 1, sector, Outcome::Store, &outcomes[i]),
                      DISKLIB_ASYNC);
        }
        DiskLib_Exit();  // with the disk open and requests on their way
        // Safe to look at without a wait, since DiskLib_Exit may return only after each request
        // has finished and its callback has run once.
        for (const Outcome& outcome : outcomes) {
            EXPECT_EQ(outcome.calls, 1);
            EXPECT_DISK_OK(outcome.error);
        }
        DiskLib_Exit();  // once more than it was started
        // After the end, opening and also closing the handle from before must answer
        // DISKLIB_NOINIT. The old handle isn't to be used again, and the disk is opened anew
        // below.
        EXPECT_EQ(TryOpen(Path("disk"), OPEN_LOCK), DISKLIB_NOINIT);
        EXPECT_EQ(DiskLib_Close(disk), DISKLIB_NOINIT);
        DiskLib_Periodic();
        // Leaves the library started, for the next round as well as for whatever follows the last
        // one.
        ASSERT_TRUE(DiskLib_Init());
        EXPECT_STREQ(diskLibMiscOptions.aioMgrName, "Simple");
        disk = Open(Path("disk"));
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    HostRuntime_Stop();
}

TEST_F(HandleTest, ThreadsStartAndEndTheLibraryWhileDisksAreOpen) {
    CreateBase("disk", DISKLIB_CREATE_MONOLITHIC_FLAT);
    std::vector<std::thread> threads;
    // Every thread pairs its own DiskLib_Init with a DiskLib_Exit, so an end in one thread must
    // not take the library away from another that has the disk open. The handles are read-only, as
    // otherwise their locks would shut each other out.
    for (int i = 0; i < 6; i++) {
        threads.emplace_back([&] {
            for (int round = 0; round < 30; round++) {
                // A failed ASSERT inside the lambda ends only this thread's work; the others go on
                // and are still joined.
                ASSERT_TRUE(DiskLib_Init());
                DiskLibHandle disk = Open(Path("disk"), OPEN_LOCK | OPEN_RDONLY);
                ASSERT_NE(disk, nullptr);
                EXPECT_DISK_OK(Read(disk, 100, 100));
                DiskLib_Periodic();
                EXPECT_DISK_OK(DiskLib_Close(disk));
                DiskLib_Exit();
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

}  // namespace
