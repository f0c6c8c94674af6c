/*
 * Tests the services that the host offers filters beyond plain disk I/O: the identity of the
 * virtual machine, snapshots of storage objects, light-weight disks for a filter's own data, and
 * the kernel's resource groups. Each part calls the service tables directly and replaces what lies
 * below by a simulation, such as an object store, a volume or a system call handler. Besides the
 * results, the tests check what a failed call leaves behind, and whether the layer below was asked
 * at all.
 */
#include <filesystem>

#include "base/ddb.h"
#include "filter/dulseInternal.h"
#include "filter/filtLibInt.h"
#include "filter/heap.h"
#include "kso/ksoCatalog.h"
#include "kso/ksoKernelInt.h"
#include "kso/ksoParamList.h"
#include "platform/kernelCalls.h"
#include "platform/keyLocator.h"
#include "support/brelStore.h"
#include "support/garnFixture.h"
#include "support/keys.h"
#include "support/logCapture.h"
#include "support/syscallHost.h"

namespace {

TEST(VmIdentity, IsKnownWhileTheHostHasToldAValidOne) {
    const LogCapture log;
    uint8_t uuid[16] = {};
    EXPECT_EQ(dulseVmApiV1.GetVmUUID(uuid), DULSE_NOT_FOUND);
    FiltLib_VMUUIDSet("00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f");
    EXPECT_EQ(dulseVmApiV1.GetVmUUID(uuid), DULSE_SUCCESS);
    for (uint8_t i = 0; i < 16; i++) {
        EXPECT_EQ(uuid[i], i);
    }
    // An invalid text doesn't keep the earlier UUID but removes it, so a filter never gets an
    // identity that the host has since tried to replace.
    FiltLib_VMUUIDSet("00 01");
    EXPECT_EQ(dulseVmApiV1.GetVmUUID(uuid), DULSE_NOT_FOUND);
    // The UUID is kept outside this test, so it is cleared for those that follow.
    FiltLib_VMUUIDSet(nullptr);
    EXPECT_TRUE(log.has("FiltLib: Invalid UUID: 00 01\n"));
}

// --- Objects on the storage

class NativeSnapshotTest : public DiskTest {
protected:
    ~NativeSnapshotTest() override {
        // The handle is null if the test never called `FilterOn`. The heap must be empty at the
        // end, so every text that a service put there has to go through `Take`.
        DiskLib_Close(mContext.disk);
        EXPECT_TRUE(Heap_IsEmpty(heap));
        Heap_Destroy(heap);
    }

    // A filter on a disk over such an object.
    FiltLibDiskFilter* FilterOn(const std::string& object, const std::string& keys = "") {
        const std::string path = folder / "disk.qld";
        WriteFile(
            path,
            "version=1\nCID=0000000a\nparentCID=ffffffff\ncreateType=\"garn\"\nRW 16 GARN \"" +
                object + "\"\n" + keys);
        DiskLib_Close(mContext.disk);
        mContext.disk = Open(path);
        mContext.diskPath = path;
        mFilter.context = &mContext;
        return &mFilter;
    }
    std::string Take(char* text) {
        // Copied before the heap gets the text back, so that the result outlives it.
        const std::string copy = text;
        Heap_Free(heap, text);
        return copy;
    }

    BrelStore store;
    Heap* heap = Heap_Create("texts", 0, 1 << 16, nullptr, nullptr);

private:
    FiltLibContext mContext = {};
    FiltLibDiskFilter mFilter = {};
};

TEST_F(NativeSnapshotTest, IsTakenWithTheKeysOfFilterAndDisk) {
    const std::string data(16 * DISKLIB_SECTOR_SIZE, 'a');
    FiltLibDiskFilter* filter = FilterOn(store.Add(data));
    char key[] = "brel.color";
    char value[] = "green";
    // The second pair has no key. It isn't looked at while `numPairs` is 1, and makes the request
    // unsound below when it is 2.
    DULSE_DiskProperty pairs[] = {{key, value}, {nullptr, value}};
    DULSE_NativeSnapshotRequest request = {.flags = 0xF, .numPairs = 1, .pairs = pairs};
    char* text = nullptr;
    ASSERT_EQ(dulseInternalApi.TakeNativeSnapshot(filter, heap, &request, nullptr, &text),
              DULSE_SUCCESS);
    const std::string snapshot = Take(text);
    EXPECT_EQ(ReadFile(store.FileOf(snapshot)), data);
    // The request's flags aren't passed on as they are: the four bits of 0xF reach the store as
    // 0xA3.
    EXPECT_EQ(store.lastFlags, 0x1U | 0x2 | 0x20 | 0x80);
    EXPECT_NE(store.lastKeys.find("brel.color=green "), std::string::npos);
    EXPECT_EQ(dulseInternalApi.UnlinkNativeSnapshot(snapshot.c_str(), 0, nullptr, nullptr),
              DULSE_SUCCESS);
    EXPECT_FALSE(std::filesystem::exists(store.FileOf(snapshot)));

    const LogCapture log;
    // Stays in place if the store isn't called, which shows that the requests below are refused
    // before anything is taken.
    store.lastKeys = "none";
    // A pair without a key, a count without pairs, and pairs without a count.
    const DULSE_NativeSnapshotRequest unsound[] = {
        {.numPairs = 2, .pairs = pairs}, {.numPairs = 1}, {.pairs = pairs}};
    for (const DULSE_NativeSnapshotRequest& refused : unsound) {
        EXPECT_EQ(dulseInternalApi.TakeNativeSnapshot(filter, heap, &refused, nullptr, &text),
                  DULSE_BAD_PARAM);
    }
    EXPECT_EQ(store.lastKeys, "none");

    // A snapshot whose name doesn't reach the filter doesn't stay.
    Heap* full = Heap_Create("full", 0, 0, nullptr, nullptr);
    // A heap that can't grow is filled with the smallest blocks until not even one byte fits, so
    // the text of the snapshot's name can't be stored.
    while (Heap_AlignWithRA(full, 1, 0, 0) != nullptr) {
    }
    request.flags = 0;
    int unlinks = 0;
    store.interfere = [&](const std::string& operation) {
        // Counts the calls and lets each go on. The snapshot is taken first and must then be
        // removed once, since the filter has no name by which it could do that itself.
        unlinks += operation == "Unlink";
        return OBJLIB_SUCCESS;
    };
    EXPECT_EQ(dulseInternalApi.TakeNativeSnapshot(filter, full, &request, nullptr, &text),
              DULSE_NO_MEMORY);
    EXPECT_EQ(unlinks, 1);
    Heap_Destroy(full);
}

TEST_F(NativeSnapshotTest, IsForDistributedStorage) {
    const LogCapture log;
    WriteFile(folder / "data", std::string(16 * DISKLIB_SECTOR_SIZE, 'a'));
    const DULSE_NativeSnapshotRequest request = {};
    char* text;
    // The same kind of disk, but its extent is an ordinary file beside the descriptor and not an
    // object of the store.
    EXPECT_EQ(dulseInternalApi.TakeNativeSnapshot(FilterOn("data"), heap, &request, nullptr, &text),
              DULSE_NOT_SUPPORTED);
    EXPECT_TRUE(log.has("FiltLib:  Failed to take native snapshot on non-BREL disk"));
}

TEST_F(NativeSnapshotTest, OnlyObjectsWithoutAParentAreWrittenTo) {
    WriteFile(folder / "data", std::string(16 * DISKLIB_SECTOR_SIZE, 'a'));
    const std::string object = store.Add(std::string(16 * DISKLIB_SECTOR_SIZE, 'a'));
    const std::string parent = "ddb.objectParentUri = \"brel://1\"\n";
    const struct {
        std::string object, keys;
        bool expected;
    } cases[] = {{"data", "", false},
                 {object, "", true},
                 {object, parent, false},
                 {object, parent + "ddb.isNativeLinkedClone = \"true\"\n", true}};
    for (const auto& [name, keys, expected] : cases) {
        // Starts with the wrong answer, so a call that succeeds without setting it fails the test.
        bool isRunningPoint = !expected;
        EXPECT_EQ(dulseInternalApi.IsRunningPoint(FilterOn(name, keys), &isRunningPoint),
                  DULSE_SUCCESS);
        EXPECT_EQ(isRunningPoint, expected) << name << ' ' << keys;
    }
}

// --- Light-weight disks

class LightWeightDiskTest : public GarnDiskTest {
protected:
    // The disk that the filter works on.
    std::string MakeReference(bool encrypted) {
        const std::string path = volume + "/reference.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, 100);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        if (encrypted) {
            Encrypt(&param);
        }
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }
};

TEST_F(LightWeightDiskTest, HoldsTheFiltersData) {
    const std::string reference = MakeReference(false);
    const std::string path = volume + "/own.qld";
    // The index is the type that a filter passes. 3 gives the same allocation as 0, and 4 is the
    // first number that is refused.
    constexpr DiskLibAllocateType allocTypes[] = {
        DISKLIB_ALLOCATE_EAGER_ZEROED, DISKLIB_ALLOCATE_ON_DEMAND, DISKLIB_ALLOCATE_SCRUBBED,
        DISKLIB_ALLOCATE_EAGER_ZEROED};
    for (uint32_t type = 0; type < std::size(allocTypes); type++) {
        SCOPED_TRACE(type);
        ASSERT_EQ(
            dulseInternalApi.CreateLwdDisk(path.c_str(), type, 1 << 20, "", reference.c_str()),
            DULSE_SUCCESS);
        DiskLibHandle disk = nullptr;
        int32_t descriptor = -1;
        ASSERT_EQ(dulseInternalApi.OpenLwdDisk(path.c_str(), &disk, &descriptor), DULSE_SUCCESS);
        EXPECT_GE(descriptor, 0);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // The size is given in bytes, and 1 MiB makes 2048 sectors of 512.
        EXPECT_EQ(info->capacity, 2048U);
        EXPECT_EQ(DiskLib_FileAllocTypeToAllocType(info->fileAllocType), allocTypes[type]);
        DiskLib_FreeInfo(info);
        EXPECT_EQ(dulseInternalApi.CloseLwdDisk(path.c_str(), &disk), DULSE_SUCCESS);
        // Closing takes the address of the handle and clears it, so it can't be closed twice by
        // mistake.
        EXPECT_EQ(disk, nullptr);
        // The next type is created under the same path, which must be free again.
        EXPECT_EQ(dulseInternalApi.DeleteDisk(path.c_str(), 0), DULSE_SUCCESS);
    }
    const LogCapture log;
    EXPECT_EQ(dulseInternalApi.CreateLwdDisk(path.c_str(), 4, 1 << 20, "", reference.c_str()),
              DULSE_BAD_PARAM);
    EXPECT_EQ(log.text(), "FiltLib: Invalid virtual disk type: 4\n");
}

TEST_F(LightWeightDiskTest, IsEncryptedLikeTheFiltersDisk) {
    // The host finds the key by its name.
    static CryptoKey* key;
    const OwnedCryptoKey owned = GenerateKey("AES-256");
    key = owned.get();
    ASSERT_EQ(KeySafeUserRing_Create(&ring), KEYSAFE_ERROR_SUCCESS);
    ASSERT_EQ(KeySafeUserRing_AddFQID(ring, "provider", "key", key), KEYSAFE_ERROR_SUCCESS);
    // Each caller gets a clone of its own, so releasing it doesn't touch the key that the test
    // holds.
    KeyLocator_SetSource([](const KeyLocator*, CryptoKey** found) {
        *found = CryptoKey_Clone(key);
        return KEYLOC_ERROR_SUCCESS;
    });
    const std::string reference = MakeReference(true);
    for (const std::string& filters : {std::string(), std::string("own@cache")}) {
        // The filter that encrypts isn't on this host, so the disk isn't made without it.
        const LogCapture log;
        EXPECT_NE(dulseInternalApi.CreateLwdDisk((volume + "/own.qld").c_str(), DULSE_DISK_THIN,
                                                 1 << 20, filters.c_str(), reference.c_str()),
                  DULSE_SUCCESS);
        // The encrypting filter comes after those that were asked for, with a comma only if there
        // are any. The log is the place to see this list, as the creation itself fails.
        EXPECT_TRUE(log.has("spifSpecList: " + (filters.empty() ? "" : filters + ",") +
                            "zandorhalvex@encryption at "))
            << log.text();
        // A failed creation must not leave a disk behind that isn't encrypted.
        EXPECT_FALSE(std::filesystem::exists(volume + "/own.qld"));
    }
    // The key is destroyed at the end of this test, and the source must not be asked for it
    // afterwards.
    KeyLocator_SetSource(nullptr);
}

TEST_F(LightWeightDiskTest, IsGoneWithItsKey) {
    const std::string path = MakeReference(true);
    DiskLibHandle disk = nullptr;
    int32_t descriptor;
    const LogCapture log;
    // No source for keys is set here, so the key can't be found. The service then deletes the
    // disk, descriptor and data alike, because nobody can read it any more.
    EXPECT_EQ(dulseInternalApi.OpenLwdDisk(path.c_str(), &disk, &descriptor), DULSE_NOT_FOUND);
    EXPECT_EQ(disk, nullptr);
    EXPECT_TRUE(std::filesystem::is_empty(volume));
    // Nothing else deletes it.
    const std::string plain = MakeReference(false);
    // Without its extent this disk can't be opened either, but its descriptor has to stay: just a
    // lost key is a reason to delete.
    std::filesystem::remove(volume + "/reference-flat.qld");
    EXPECT_NE(dulseInternalApi.OpenLwdDisk(plain.c_str(), &disk, &descriptor), DULSE_SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(plain));
}

// --- Groups of the host's processes

TEST(ResourceGroups, AreFoundBelowThoseOfTheHost) {
    const LogCapture log;
    int calls = 0;
    const SyscallHost host([&](uint32_t number, const uint64_t* a) -> MLB_ReturnStatus {
        // These two questions come from setting up the connection to the kernel. They are answered
        // before the counter, so `calls` has just the requests about groups.
        if (number == SYSCALL_GET_API_CHECKSUM) {
            *ArgumentAt<uint32_t>(a[0]) = kernelApiChecksum;
            return MLB_OK;
        }
        if (number == KSO_SYSCALL_CHECK_DEFINITIONS) {
            return MLB_OK;
        }
        calls++;
        EXPECT_EQ(a[0], KSO_NODE_resourceGroups);
        KSO_ParamList arguments = {ArgumentAt<KSO_ParamListHeader>(a[3])};
        const uint64_t parent = KSO_ParamGetInt(KSO_ParamListGetParam(&arguments, 0));
        if (number == KSO_SYSCALL_GET_INSTANCE_LIST) {
            KSO_ParamList list = {
                static_cast<KSO_ParamListHeader*>(ArgumentAt<KsoListBlock>(a[5])->buffer)};
            // The names are written into the caller's own buffer, so the list is marked as one of
            // fixed size.
            list.buffer->flags = KSO_PARAM_LIST_FIXED | KSO_PARAM_LIST_AREA_ONLY;
            for (const char* name : {"one", "two"}) {
                // Only group 13 has members. Others get an empty list and still a successful
                // status.
                if (parent == 13) {
                    KSO_ParamListAddString(&list, name);
                }
            }
            return MLB_OK;
        }
        // A group's number is its parent's plus the length of its name, so the number at the end
        // shows which path was taken.
        const std::string name = KSO_ParamGetString(KSO_ParamListGetParam(&arguments, 1));
        *static_cast<uint64_t*>(ArgumentAt<KsoGetBlock>(a[5])->output) = parent + name.size();
        return name == "missing" ? MLB_NOT_FOUND : MLB_OK;
    });
    uint64_t group = 0;
    EXPECT_EQ(dulseInternalApi.GetGroup(nullptr, &group), DULSE_BAD_PARAM);
    EXPECT_EQ(dulseInternalApi.GetGroup(" \t", &group), DULSE_BAD_PARAM);
    // Neither no name nor a blank one gets as far as the kernel.
    EXPECT_EQ(calls, 0);
    EXPECT_EQ(dulseInternalApi.GetGroup(" daemon ", &group), DULSE_SUCCESS);
    // Starting from 0 the path host, management, daemon gives 4 + 10 + 6 = 20. The blanks around
    // the name must be gone, as they would count too.
    EXPECT_EQ(group, strlen("host") + strlen("management") + strlen("daemon"));
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(dulseInternalApi.GetGroup("missing", &group), DULSE_NOT_FOUND);
    // One call more, not three: the groups above are remembered from the first search.
    EXPECT_EQ(calls, 4);

    char** names = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(dulseInternalApi.GetGroupMembers(13, &names, &count), DULSE_SUCCESS);
    ASSERT_EQ(count, 2U);
    EXPECT_STREQ(names[1], "two");
    dulseInternalApi.FreeNames(names, count);
    // The kernel reports success with no names, and the service turns that into not found, so a
    // filter needn't handle an empty array.
    EXPECT_EQ(dulseInternalApi.GetGroupMembers(14, &names, &count), DULSE_NOT_FOUND);
}

}  // namespace
