// What the hypervisor's storage does with space and whole objects for an extent.
#include <atomic>
#include <cerrno>
#include <functional>
#include <list>
#include <memory>

#include "base/util.h"
#include "disk/diskLinkInt.h"
#include "extent/garnInt.h"
#include "io/fileIO.h"
#include "support/brelStore.h"
#include "support/diskFixture.h"
#include "support/hypervisorHost.h"
#include "support/outcome.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

class GarnStorageTest : public DiskTest {
protected:
    // These extents have no interface to close them through, so only their handles are closed
    // here; the list then destroys the extents themselves.
    ~GarnStorageTest() override {
        for (GarnExtent& extent : mExtents) {
            ObjLib_Close(&extent.objHandle);
        }
    }

    GarnExtent* OpenExtent(const std::string& name) {
        GarnExtent& extent = mExtents.emplace_back();
        const ObjOpenParams open = {.objectID = name.c_str(),
                                    .openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                                    .objClass = OBJ_CLASS_VDISK};
        EXPECT_EQ(ObjLib_Open(&open, &extent.objHandle), OBJLIB_SUCCESS);
        extent.handle = extent.objHandle;
        extent.fileName = name;
        extent.objParams.reset(Params(name));
        return &extent;
    }
    // The caller owns the result, which comes from the C allocator: an extent keeps it in its own
    // parameters, and a Request frees it.
    static ObjExtParams* Params(const std::string& name) {
        auto* params = static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams)));
        ObjLib_GetObjType(name.c_str(), &params->objType);
        params->objClass = OBJ_CLASS_VDISK;
        params->allocType = OBJ_ALLOC_THIN;
        return params;
    }

private:
    // A list, because its elements never move: the pointers handed out by OpenExtent stay valid
    // when more extents are opened.
    std::list<GarnExtent> mExtents;
};

// --- Space

std::function<int(uint32_t command, void* argument)> answer;
int Ioctl(int, uint32_t command, void* argument) {
    errno = answer(command, argument);
    return errno == 0 ? 0 : -1;
}
constexpr KernelInterface kernel = {.Ioctl = Ioctl};

// The layout of the kernel's unmap request, 24 bytes in this order. The test reads the start and
// the count and writes back how much was done.
struct Unmapped {
    uint64_t start;
    uint32_t count;
    uint32_t sectorSize;
    uint32_t done;
    uint32_t reserved;
};

TEST_F(GarnStorageTest, UnmapsAsMuchAsTheKernelTakes) {
    WriteFile(folder / "file", "data");
    GarnExtent* extent = OpenExtent(folder / "file");
    const HypervisorHost host(&kernel);
    std::vector<std::pair<uint64_t, uint32_t>> pieces;
    answer = [&](uint32_t, void* argument) {
        auto* request = static_cast<Unmapped*>(argument);
        pieces.emplace_back(request->start, request->count);
        // The piece is already in the list here, so it is the second request that gets only 10
        // sectors done.
        request->done = pieces.size() == 2 ? 10 : request->count;
        return 0;
    };
    Accounted all(200000 * sectorSize);
    ASSERT_EQ(GarnExtentCommonUnmap(extent, 100, 200000, nullptr, &all.record), DISKLIB_ASYNC);
    // The record is complete without waiting, as the work is done within the call.
    EXPECT_EQ(all.error, DISKLIB_SUCCESS);
    // No piece is longer than 65536 sectors, and each starts where the kernel stopped, not where
    // the last one was meant to end. So 65636 + 10 = 65646 follows the short one, then 131182 and
    // 196718. The range ends at 100 + 200000 = 200100, which leaves 3382.
    EXPECT_EQ(pieces,
              (std::vector<std::pair<uint64_t, uint32_t>>{
                  {100, 65536}, {65636, 65536}, {65646, 65536}, {131182, 65536}, {196718, 3382}}));
    // A kernel that does nothing isn't asked for ever.
    for (const int error : {0, ENOSPC}) {
        // Leaves the count of finished sectors alone, so even the answer 0 means no progress and
        // has to become an error.
        answer = [=](uint32_t, void*) { return error; };
        Accounted none(sectorSize);
        const DiskLibError result = GarnExtentCommonUnmap(extent, 0, 1, nullptr, &none.record);
        EXPECT_FALSE(DiskLibOk(result));
        EXPECT_NE(result, DISKLIB_ASYNC);
        // A call that fails at once reports it by its result only. The record stays untouched, so
        // the caller doesn't hear of the same failure twice.
        EXPECT_EQ(none.error, DISKLIB_ASYNC);
    }
}

TEST_F(GarnStorageTest, TellsHowToUnmap) {
    WriteFile(folder / "file", "data");
    GarnExtent* extent = OpenExtent(folder / "file");
    const HypervisorHost host(&kernel);
    constexpr struct {
        uint32_t granularity, alignment;
        uint8_t isAlignmentValid;
        uint32_t readBack;
        DiskLibUnmapInfo expected;
    } cases[] = {{256, 8, 1, 1, {1, 1 << 20, 32768, 1}},
                 {256, 8, 0, 0, {1, 1 << 20, 1 << 20, 0}},
                 {0, 0, 1, 2, {1, 4096, 4096, 0}}};
    for (const auto& c : cases) {
        answer = [&](uint32_t, void* argument) {
            // Reaches the fields by their position as 32-bit words; those that aren't set here
            // keep what the caller put there.
            auto* words = static_cast<uint32_t*>(argument);
            words[0] = 4096;
            words[3] = c.granularity;
            words[4] = c.alignment;
            words[5] = c.isAlignmentValid;
            words[6] = c.readBack;
            return 0;
        };
        DiskLibUnmapInfo info = {};
        EXPECT_DISK_OK(GarnExtentCommonGetUnmapInfo(extent, &info));
        EXPECT_EQ(info.supported, 1);
        EXPECT_EQ(info.granularity, c.expected.granularity);
        EXPECT_EQ(info.alignment, c.expected.alignment);
        EXPECT_EQ(info.readsZeros, c.expected.readsZeros);
    }
    // Starts with everything set, so the check shows that support is actively cleared.
    DiskLibUnmapInfo info = {1, 1, 1, 1};
    // A device that doesn't know the question merely can't unmap, which is a successful answer.
    // Another error, such as EIO, is passed on as a failure.
    answer = [](uint32_t, void*) { return ENOTTY; };
    EXPECT_DISK_OK(GarnExtentCommonGetUnmapInfo(extent, &info));
    EXPECT_EQ(info.supported, 0);
    answer = [](uint32_t, void*) { return EIO; };
    EXPECT_FALSE(DiskLibOk(GarnExtentCommonGetUnmapInfo(extent, &info)));
}

// --- Objects

// A request for a snapshot or a clone, as the disk's link fills it.
struct Request : DiskLibExtentCreateParam {
    // The empty parentheses after the base zero all its fields, so tests set only what they need.
    // The request takes over the parameters.
    explicit Request(ObjExtParams* params) : DiskLibExtentCreateParam() {
        objParams = params;
    }
    ~Request() {
        // The name is put there by the call under test and is null if that failed, which free
        // accepts.
        free(backingName);
        ObjLib_FreeExtParams(&objParams);
    }
};

// Its data is an int that counts the calls; returning true lets the work go on.
bool Count(void* calls, uint64_t done, uint64_t total) {
    EXPECT_LE(done, total);
    ++*static_cast<int*>(calls);
    return true;
}

class GarnObjectsTest : public GarnStorageTest {
protected:
    // The order of these members matters: the text is added to the store to get the id, and the
    // extent is opened by that id.
    BrelStore store;
    std::string text = std::string(4 * sectorSize, 'a');
    std::string id = store.Add(text);
    GarnExtent* extent = OpenExtent(id);
};

TEST_F(GarnObjectsTest, ClonesBecomeObjectsOfTheirOwn) {
    int calls = 0;
    const std::unique_ptr<DiskLibProgressRecord> progress(
        DiskLibProgressRecordCreate(4, Count, &calls));
    Request request(Params(id));
    request.flat.allocateType = DISKLIB_ALLOCATE_EAGER_ZEROED;
    ASSERT_DISK_OK(GarnExtentCommonCloneObject(extent, &request, 0, progress.get()));
    EXPECT_EQ(ReadFile(store.FileOf(request.backingName)), text);
    EXPECT_EQ(store.lastFlags, 0);
    // The allocation type asked for wins over the thin one in the object's parameters.
    EXPECT_EQ(store.lastAllocType, OBJ_ALLOC_EAGER_ZEROED_THICK);
    EXPECT_EQ(calls, 1);

    ASSERT_DISK_OK(GarnExtentCommonCloneObject(extent, &request, 0x20, nullptr));
    EXPECT_EQ(store.lastFlags, OBJ_CLONE_FAST);
    // A fast clone is thin even though the request still asks for eager zeroing.
    EXPECT_EQ(store.lastAllocType, OBJ_ALLOC_THIN);
}

TEST_F(GarnObjectsTest, OnlyObjectsOfOneKindBecomeEachOther) {
    // Any operation that reaches the store fails the test: a mismatch of object types has to be
    // found before that.
    store.interfere = [](const std::string& operation) {
        ADD_FAILURE() << operation;
        return OBJLIB_SUCCESS;
    };
    // The parameters are those of a plain file, while the extent is an object in the store.
    Request request(Params(folder / "file"));
    EXPECT_EQ(GarnExtentCommonCloneObject(extent, &request, 0, nullptr), DISKLIB_INVAL);
    EXPECT_EQ(GarnExtentCommonSnapObject(extent, &request, 0, nullptr, true), DISKLIB_INVAL);
    EXPECT_EQ(GarnExtentCommonPrepareSnap(extent, &request, 0, nullptr, nullptr, nullptr),
              DISKLIB_INVAL);
}

TEST_F(GarnObjectsTest, ASnapshotIsTakenInOneStepOrTwo) {
    Request atOnce(Params(id));
    atOnce.snapshot.swapped = true;
    // The last argument tells the two ways apart: true takes the whole snapshot now, false
    // completes one that was prepared.
    ASSERT_DISK_OK(GarnExtentCommonSnapObject(extent, &atOnce, 0x10010, nullptr, true));
    EXPECT_EQ(ReadFile(store.FileOf(atOnce.backingName)), text);
    EXPECT_EQ(store.lastFlags, 0xA1);
    EXPECT_EQ(store.lastPriority, 1);

    EXPECT_TRUE(GarnExtentCommonIsPrepareSupported(extent));
    Request request(Params(id));
    // Without a callback the preparation is finished when the call returns, and its result is
    // final.
    ASSERT_DISK_OK(GarnExtentCommonPrepareSnap(extent, &request, 0x10, nullptr, nullptr, nullptr));
    EXPECT_EQ(store.lastFlags, OBJ_SNAPSHOT_WRITABLE);
    // Copied, because the next call gets the request again and could replace the name; it must
    // keep the prepared one.
    const std::string prepared = request.backingName;
    ASSERT_DISK_OK(GarnExtentCommonSnapObject(extent, &request, 0, nullptr, false));
    EXPECT_EQ(request.backingName, prepared);
    EXPECT_EQ(store.lastPriority, 0);
}

TEST_F(GarnObjectsTest, APreparationThatTakesTimeCallsBackOnce) {
    // The store finishes at once or later, and succeeds or fails. In all four cases the call
    // returns DISKLIB_ASYNC, so even an immediate failure is reported through the callback and
    // nowhere else.
    for (const bool later : {false, true}) {
        for (const ObjLibError error : {OBJLIB_SUCCESS, OBJLIB_TOO_MANY_SNAPSHOTS}) {
            store.preparesLater = later;
            store.interfere = [=](const std::string&) { return error; };
            Request request(Params(id));
            Outcome outcome;
            ASSERT_EQ(
                GarnExtentCommonPrepareSnap(extent, &request, 0, nullptr, Outcome::Store, &outcome),
                DISKLIB_ASYNC);
            outcome.Wait();
            EXPECT_EQ(outcome.calls, 1);
            EXPECT_EQ(DiskLibOk(outcome.error), error == OBJLIB_SUCCESS);
            // A failed preparation must leave no name behind.
            EXPECT_EQ(request.backingName != nullptr, error == OBJLIB_SUCCESS);
        }
    }
}

TEST_F(GarnObjectsTest, ObjectsGoBackAndTakeOverDifferences) {
    std::string changed = text;
    // The child differs from its base in sector 1 and the destination in sector 3, so the two
    // changes don't touch.
    changed[sectorSize] = 'b';
    std::string other = text;
    other[3 * sectorSize] = 'c';
    GarnExtent* child = OpenExtent(store.Add(changed));
    GarnExtent* destination = OpenExtent(store.Add(other));
    ASSERT_DISK_OK(GarnExtentCommonCopyDiffs(child, extent, destination, nullptr));
    // Only the difference in sector 1 is carried over; the destination keeps its own change in
    // sector 3.
    other[sectorSize] = 'b';
    EXPECT_EQ(ReadFile(store.FileOf(destination->fileName)), other);

    ASSERT_DISK_OK(GarnExtentCommonRevert(child, extent, nullptr));
    EXPECT_EQ(ReadFile(store.FileOf(child->fileName)), text);
    // An error from the store must come out of the revert and not be swallowed.
    store.interfere = [](const std::string&) { return OBJLIB_READ_ONLY; };
    EXPECT_FALSE(DiskLibOk(GarnExtentCommonRevert(child, extent, nullptr)));
}

}  // namespace
