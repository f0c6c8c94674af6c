// Disks on the hypervisor's volumes, with a simulated kernel, compared with a plain copy.
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "base/bitVector.h"
#include "extent/sparseUtil.h"
#include "io/file.h"
#include "io/genericAIOMgr.h"
#include "platform/hostRuntime.h"
#include "platform/kernelCalls.h"
#include "support/diskFixture.h"
#include "support/garnFixture.h"
#include "support/garnVolumes.h"
#include "support/outcome.h"

namespace {

// In sectors. The last grain of a disk is often a partial one: with grains of 128, 2000 sectors
// make 15 whole grains and 80 sectors more.
constexpr uint64_t capacity = 2000;

class GarnTest : public GarnDiskTest {
protected:
    // Returns the path of the descriptor, by which the tests open, rename and unlink the disk. The
    // data goes to a file beside it, such as disk-flat.qld for a flat disk called "disk".
    std::string Make(const std::string& name, DiskLibCreateType type,
                     DiskLibAllocateType allocType = DISKLIB_ALLOCATE_ON_DEMAND) {
        const std::string path = volume + "/" + name + ".qld";
        DiskLibCreateParam param = Param(type, path, capacity);
        param.allocType = allocType;
        // EXPECT and not ASSERT, because a failed ASSERT returns without a value, which a function
        // that returns a string can't do.
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return path;
    }
};

TEST_F(GarnTest, FlatDisksHoldWhatIsWritten) {
    for (const DiskLibAllocateType type :
         {DISKLIB_ALLOCATE_ON_DEMAND, DISKLIB_ALLOCATE_SCRUBBED, DISKLIB_ALLOCATE_EAGER_ZEROED}) {
        SCOPED_TRACE(type);
        const std::string path = Make("flat" + std::to_string(type), DISKLIB_CREATE_GARN, type);
        DiskModel model(capacity, type);
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        model.WriteRandomly(disk, 30);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // The data is compared through a new read-only handle, so it has to have outlived the one
        // that wrote it.
        disk = Open(path, OPEN_RDONLY | OPEN_LOCK);
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->createType, DISKLIB_CREATE_GARN);
        // The info tells the allocation type of the file, which is turned back into the type that
        // was asked for at creation.
        EXPECT_EQ(DiskLib_FileAllocTypeToAllocType(info->fileAllocType), type);
        DiskLib_FreeInfo(info);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Opening a disk sets up nodes in the simulated kernel, and closing it has to take them
        // down again.
        EXPECT_EQ(volumes->NumNodes(), 0);
    }
}

// Each link of the chain gets some of the data, and only the uppermost one.
TEST_F(GarnTest, TheKernelReadsAndCombinesChains) {
    for (const DiskLibCreateType type : {DISKLIB_CREATE_GARN_SPARSE, DISKLIB_CREATE_SE_SPARSE}) {
        SCOPED_TRACE(type);
        const std::string number = std::to_string(type) + "-";
        std::vector<std::string> paths = {Make("base" + number, DISKLIB_CREATE_GARN)};
        DiskModel model(capacity, type);
        // Rounds 0 to 2 write to the uppermost link and then put a child on it; round 3 writes to
        // the last child and adds none. That leaves four links, the base and children 0 to 2, and
        // the one model holds the sum of their writes.
        for (int i = 0; i < 4; i++) {
            DiskLibHandle disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT);
            ASSERT_NE(disk, nullptr);
            model.WriteRandomly(disk, 10);
            model.ExpectEqual(disk);
            if (i < 3) {
                const std::string child = volume + "/child" + number + std::to_string(i) + ".qld";
                DiskLibCreateParam param = {};
                ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
                // The first parent is a flat disk, so the type derived from it is replaced by the
                // one under test, and the grain size is chosen to go with that type.
                param.createType = type;
                param.cowGran = type == DISKLIB_CREATE_GARN_SPARSE ? 128 : 8;
                ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
                paths.push_back(child);
            }
            ASSERT_DISK_OK(DiskLib_Close(disk));
            EXPECT_EQ(volumes->NumNodes(), 0);
        }
        DiskLibHandle disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->topCreateType, type);
        EXPECT_EQ(info->numLinks, 4);
        DiskLib_FreeInfo(info);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        volumes->Settle();
        Kernel_SetHost(KernelHost::Linux);
        // Cleared because the handle was just closed: if the open below fails, the old value would
        // lead into the block that reads and closes the disk.
        disk = nullptr;
        // With the host set to Linux, a chain of the first type still has to read the same, while
        // one with SE sparse links is turned down.
        EXPECT_EQ(DiskLib_Open(paths.back().c_str(), OPEN_LOCK | OPEN_PARENT | OPEN_RDONLY, nullptr,
                               &disk),
                  type == DISKLIB_CREATE_GARN_SPARSE ? DISKLIB_SUCCESS : DISKLIB_NOTSUPPORTED);
        if (disk != nullptr) {
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        // The combining below is again done as the hypervisor.
        Kernel_SetHost(KernelHost::Hypervisor);
        while (paths.size() > 1) {
            disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT | OPEN_LOCKFORNS);
            ASSERT_NE(disk, nullptr);
            // Links are counted from the top, so 0 and 2 mean the uppermost link and its parent.
            // The parent takes up the data, after which the upper link can be unlinked; three
            // rounds bring the four links down to the base.
            ASSERT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            ASSERT_DISK_OK(DiskLib_Unlink(paths.back().c_str(), nullptr));
            paths.pop_back();
            // The shortened chain is opened anew from what was the parent, to show that the data
            // no longer depends on the link that was removed.
            disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
        ASSERT_DISK_OK(DiskLib_Unlink(paths.back().c_str(), nullptr));
        EXPECT_TRUE(std::filesystem::is_empty(volume));
    }
}

// Links are combined anywhere in a chain, in any order.
TEST_F(GarnTest, MiddlesOfChainsAreCombined) {
    // The fixed seed makes a failure repeatable. The numbers are reduced with % because the
    // standard fixes what the engine yields, but not what its distributions make of it. Both types
    // draw from the same sequence, so they go through different combinations.
    std::mt19937 random(7);
    for (const DiskLibCreateType type : {DISKLIB_CREATE_GARN_SPARSE, DISKLIB_CREATE_SE_SPARSE}) {
        SCOPED_TRACE(type);
        const std::string prefix = std::to_string(type) + "-";
        std::vector<std::string> paths = {Make(prefix + "0", type)};
        DiskModel model(capacity, type);
        // Builds seven links, named by their place in the chain, with 0 for the base. The last
        // link gets no writes, as it is added after the sixth round's. The base already has the
        // type under test, so the parameters derived from a parent are used unchanged.
        while (paths.size() < 7) {
            DiskLibHandle disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT);
            ASSERT_NE(disk, nullptr);
            model.WriteRandomly(disk, 5);
            paths.push_back(volume + "/" + prefix + std::to_string(paths.size()) + ".qld");
            DiskLibCreateParam param = {};
            ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, paths.back().c_str(), &param));
            ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
        while (paths.size() > 1) {
            // Picks the link that takes up the data, and the uppermost of the one or two links
            // that are merged into it. With 7 paths, a lowest of 4 can give 5 or 6, while 5 gives
            // 6 either way, since the minimum stops at the top.
            const size_t lowest = random() % (paths.size() - 1);
            const size_t highest = std::min(lowest + 1 + random() % 2, paths.size() - 1);
            // Parents that were opened with the disk could only be read.
            DiskLibHandle disk = Open(paths.back());
            // The condition lowers i before the body runs, so this goes from the link just below
            // the top down to the base, and attaches each as the parent of what is there already.
            // The attached handles are not closed on their own; closing disk has to cover them, as
            // the count of nodes below confirms.
            for (size_t i = paths.size() - 1; i-- > 0;) {
                ASSERT_DISK_OK(DiskLib_Attach(Open(paths[i]), disk));
            }
            // SyncCombine counts from the top and paths from the base. With 7 paths, lowest 2 and
            // highest 4, it begins at link 7 - 1 - 4 = 2 and takes 4 - 2 + 1 = 3 links.
            ASSERT_DISK_OK(DiskLib_SyncCombine(disk, paths.size() - 1 - highest,
                                               highest - lowest + 1, nullptr, nullptr));
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            // The links above lowest have given their data to it, so their files can go. The disk
            // must be closed by then.
            for (size_t i = lowest + 1; i <= highest; i++) {
                ASSERT_DISK_OK(DiskLib_Unlink(paths[i].c_str(), nullptr));
            }
            // The link above the merged ones still names a removed file as its parent, and has to
            // be pointed at lowest. If the top itself was merged, there is no such link.
            if (highest + 1 < paths.size()) {
                ASSERT_DISK_OK(DiskLib_Reparent(paths[highest + 1].c_str(), paths[lowest].c_str(),
                                                nullptr, false));
            }
            // Erases lowest + 1 up to and including highest, so paths matches the chain again. As
            // highest is greater than lowest, at least one link goes in each round, and the loop
            // ends.
            paths.erase(paths.begin() + lowest + 1, paths.begin() + highest + 1);
            disk = Open(paths.back(), OPEN_LOCK | OPEN_PARENT);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            EXPECT_EQ(volumes->NumNodes(), 0);
        }
    }
}

// No chunk with data may be missing, wherever a query begins.
TEST_F(GarnTest, AllocationIsKnownOfEachLink) {
    const std::string base = Make("base", DISKLIB_CREATE_GARN);
    for (const DiskLibCreateType type :
         {DISKLIB_CREATE_GARN, DISKLIB_CREATE_GARN_SPARSE, DISKLIB_CREATE_SE_SPARSE}) {
        SCOPED_TRACE(type);
        // The flat disk is queried by itself, the sparse types as a child on top of it. The flat
        // case comes first and writes to the base, so the later chains have data in both links.
        std::string path = base;
        if (type != DISKLIB_CREATE_GARN) {
            DiskLibHandle parent = Open(base);
            path = volume + "/child" + std::to_string(type) + ".qld";
            DiskLibCreateParam param = {};
            ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(parent, path.c_str(), &param));
            param.createType = type;
            param.cowGran = type == DISKLIB_CREATE_GARN_SPARSE ? 128 : 8;
            ASSERT_DISK_OK(DiskLib_CreateChild(parent, &param, nullptr, nullptr));
            ASSERT_DISK_OK(DiskLib_Close(parent));
        }
        DiskLibHandle disk = Open(path, OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        const std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE, static_cast<uint8_t>(type));
        // The first and the last sector, and two between them that don't begin a chunk. With
        // chunks of 16 sectors they lie in chunks 0, 8, 48 and 124.
        const uint64_t written[] = {0, 130, 777, capacity - 1};
        for (const uint64_t sector : written) {
            ASSERT_DISK_OK(DiskLib_Write(disk, sector, 1, data.data(), nullptr, nullptr));
        }
        constexpr uint64_t chunk = 16;
        for (const uint64_t start : {uint64_t{0}, 3 * chunk, 48 * chunk}) {
            // Rounded up, so that a partial chunk at the end would count too. From sector 768, the
            // 1232 sectors left make 77 chunks.
            uint64_t numChunks = (capacity - start + chunk - 1) / chunk;
            BitVector* chunks = nullptr;
            const uint32_t numLinks = type == DISKLIB_CREATE_GARN ? 1 : 2;
            ASSERT_DISK_OK(DiskLib_GetAllocatedChunks(disk, 0, numLinks, chunk, start, 0, nullptr,
                                                      nullptr, &numChunks, &chunks));
            // Bits are counted from start and not from the beginning of the disk. From sector 768,
            // sector 777 is bit 0 and sector 1999 is bit 76, the last one. Sectors before start
            // are skipped, as their unsigned difference would wrap around to a huge index.
            for (const uint64_t sector : written) {
                if (sector >= start) {
                    EXPECT_TRUE(BitVector_GetBit(chunks, (sector - start) / chunk)) << sector;
                }
            }
            // An answer that calls the whole disk allocated would pass the checks above, so fewer
            // than half of the bits may be set: of 77 chunks, at most 37.
            EXPECT_LT(BitVector_NumBitsSet(chunks), numChunks / 2);
            // The vector comes from the library, but it is for the caller to free.
            BitVector_Free(chunks);
        }
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
}

// A descriptor may come from anywhere; its data lies beside it.
TEST_F(GarnTest, DescriptorsNameNoFilesOfOthers) {
    const std::string victim = Make("victim", DISKLIB_CREATE_GARN);
    const std::string path = Make("disk", DISKLIB_CREATE_GARN);
    const std::string text = ReadFile(path);
    const std::string own = "\"disk-flat.qld\"";
    std::filesystem::create_directory(volume + "/elsewhere");
    // The copies are data files of the right size, so that a refusal is due to the name in the
    // descriptor and not to a file that is absent or too short.
    std::filesystem::copy(volume + "/victim-flat.qld", volume + "/elsewhere/data");
    std::filesystem::copy(volume + "/victim-flat.qld", volume + "/login.PYX");
    // A name in a subfolder, one that climbs out of the folder and back, an absolute path, and a
    // name right beside the descriptor that is still not acceptable as disk data.
    for (const std::string name : {"elsewhere/data", "../datastore/elsewhere/data",
                                   "/garn/volumes/datastore/elsewhere/data", "login.PYX"}) {
        std::string changed = text;
        // Each round starts from the unchanged text. The quotes belong to what is searched for, so
        // the whole name is exchanged; if it weren't found, replace would throw.
        changed.replace(changed.find(own), own.size(), '"' + name + '"');
        WriteFile(path, changed);
        DiskLibHandle disk = nullptr;
        EXPECT_EQ(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &disk),
                  DISKLIB_INVALIDDEVICE)
            << name;
    }
}

// Whatever the kernel refuses, the disk is as it was, and nothing is left in the kernel.
TEST_F(GarnTest, RefusalsLeaveNothingBehind) {
    const std::string base = Make("base", DISKLIB_CREATE_GARN);
    DiskLibHandle disk = Open(base);
    const std::string child = volume + "/child.qld";
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    DiskModel model(capacity, 1);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = Open(child, OPEN_LOCK | OPEN_PARENT);
    model.WriteRandomly(disk, 10);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Round n lets n kernel calls through and refuses the next one. If opening takes 10 calls,
    // rounds 0 to 9 refuse one each; in round 10 the count is no greater than refused, so nothing
    // was refused and the loop ends.
    for (int refused = 0;; refused++) {
        int count = 0;
        volumes->interfere = [&](uint32_t) { return count++ == refused ? EIO : 0; };
        disk = nullptr;
        const DiskLibError error = DiskLib_Open(
            child.c_str(), OPEN_LOCK | OPEN_PARENT | OPEN_NO_LOCK_RETRY, nullptr, &disk);
        // Taken away before the disk is read and closed, so that only opening meets refusals, and
        // before count, which the lambda refers to, goes out of scope.
        volumes->interfere = nullptr;
        // Opening may succeed in spite of a refused call. The disk must then hold the right data
        // all the same.
        if (DiskLibOk(error)) {
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
        EXPECT_EQ(volumes->NumNodes(), 0) << refused;
        if (count <= refused) {
            // If the hook were not called at all, the loop would end in round 0 and prove nothing.
            // At least four refusals must have been tried.
            EXPECT_GT(refused, 3);
            break;
        }
    }
}

TEST_F(GarnTest, ARunningShrinkEndsWithItsDisk) {
    // The disk is opened with the "Generic" manager by name, so the runtime and that manager have
    // to be up first.
    ASSERT_TRUE(HostRuntime_Start());
    ASSERT_TRUE(AIOGeneric_InitEx(4));
    const std::string path = Make("disk", DISKLIB_CREATE_SE_SPARSE);
    DiskLibOpenParam request = {};
    request.fileName = path.c_str();
    request.flags = OPEN_LOCK;
    request.aioMgrName = "Generic";
    DiskLibHandle disk = nullptr;
    ASSERT_DISK_OK(DiskLib_OpenEx(&request, &disk));
    std::atomic<bool> told = false;
    // Holds the shrink call until a call with IOCTLCMD_GARN_DELTADISKS has come in, and then ends
    // it as cancelled. If that call came earlier, wait returns at once, because told is no longer
    // false. The store alone need not wake a waiting thread, hence notify_all.
    kernel->interfere = [&](uint32_t number) -> uint32_t {
        if (number == IOCTLCMD_GARN_SHRINK_DISK) {
            told.wait(false);
            return ECANCELED;
        }
        if (number == IOCTLCMD_GARN_DELTADISKS) {
            told = true;
            told.notify_all();
        }
        return 0;
    };
    // The shrink is given a pointer to this local, so its result has to arrive before the test
    // returns.
    Outcome outcome;
    ASSERT_EQ(DiskLib_Shrink(disk, nullptr, nullptr, Outcome::Store, &outcome, 0, nullptr),
              DISKLIB_ASYNC);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Read directly after the close, without waiting. Close may therefore return only when the
    // shrink has reported its end, with the kernel's ECANCELED turned into the library's own
    // error.
    EXPECT_EQ(outcome.error, DISKLIB_CANCELLED);
    // The hook refers to told, a local variable, so it is removed before that goes away.
    kernel->interfere = nullptr;
    HostRuntime_Stop();
}

// What lies in further files would read as zeros.
TEST_F(GarnTest, ParentsOfSeveralFilesAreRefused) {
    const std::string split = volume + "/split.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_TWOGB_FLAT, split, capacity);
    // Half the capacity, so the 2000 sectors are spread over two files of 1000 each.
    param.splitSize = capacity / 2;
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    const std::string child = volume + "/child.qld";
    // Gives back just the result of creating the child; the steps around it are checked here.
    const auto snapshot = [&](const std::string& parent) {
        DiskLibHandle disk = Open(parent);
        DiskLibCreateParam childParam = {};
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &childParam));
        childParam.createType = DISKLIB_CREATE_GARN_SPARSE;
        const DiskLibError error = DiskLib_CreateChild(disk, &childParam, nullptr, nullptr);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return error;
    };
    EXPECT_EQ(snapshot(split), DISKLIB_INVAL);

    const std::string base = Make("base", DISKLIB_CREATE_GARN);
    ASSERT_DISK_OK(snapshot(base));
    std::string text = ReadFile(base);
    // The parent was a single file when its child was made, and gets a second one only now, so
    // opening the chain has to check this again. The two extents of 1000 sectors still add up to
    // 2000, and the rest of the descriptor stays as it was.
    const std::string line = "RW 2000 GARN \"base-flat.qld\"";
    text.replace(text.find(line), line.size(),
                 "RW 1000 GARN \"base-flat.qld\"\nRW 1000 GARN \"split-f001.qld\"");
    WriteFile(base, text);
    DiskLibHandle disk = nullptr;
    EXPECT_EQ(DiskLib_Open(child.c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_NOTSUPPORTED);
}

// Copies go through the kernel, and come out the same.
TEST_F(GarnTest, DisksAreClonedGrownAndConverted) {
    const std::string path = Make("source", DISKLIB_CREATE_GARN);
    DiskModel model(capacity, 2);
    DiskLibHandle disk = Open(path);
    model.WriteRandomly(disk, 20);
    const std::string copy = volume + "/copy.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, copy, capacity);
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    const std::string stream = volume + "/stream.qld";  // which holds its own descriptor
    // With a capacity of 0 the clone takes its size from the source, as the comparison below
    // shows.
    param = Param(DISKLIB_CREATE_STREAM_OPTIMIZED, stream, 0);
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = Open(stream, OPEN_LOCK | OPEN_RDONLY);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    ASSERT_DISK_OK(DiskLib_Grow(copy.c_str(), nullptr, capacity + 3000, false, nullptr, nullptr));
    // Grow makes the copy 5000 sectors long. The vector fills its new elements with zeros, so the
    // added sectors are expected to read as zeros.
    model.data.resize((capacity + 3000) * DISKLIB_SECTOR_SIZE);
    disk = Open(copy);
    ASSERT_NE(disk, nullptr);
    ASSERT_DISK_OK(
        DiskLib_ConvertAllocationType(disk, DISKLIB_ALLOCATE_EAGER_ZEROED, nullptr, nullptr));
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Asks the simulated volume about the data file instead of the library, so the conversion must
    // have reached the kernel and not just the descriptor.
    EXPECT_EQ(volumes->fileTypes[volume + "/copy-flat.qld"], 4);
}

TEST_F(GarnTest, DisksGetOtherNames) {
    const std::string renamed = volume + "/renamed.qld";
    for (const DiskLibCreateType type :
         {DISKLIB_CREATE_GARN, DISKLIB_CREATE_GARN_SPARSE, DISKLIB_CREATE_SE_SPARSE}) {
        SCOPED_TRACE(type);
        const std::string path = Make("disk", type);
        DiskModel model(capacity, type);
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 10);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // The data file has to follow the descriptor to the new name. One left under the old name
        // would show when the volume is checked after Unlink, and would be in the way of the next
        // type, which uses the same names.
        ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), renamed.c_str(), nullptr));
        disk = Open(renamed);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        ASSERT_DISK_OK(DiskLib_Unlink(renamed.c_str(), nullptr));
        EXPECT_TRUE(std::filesystem::is_empty(volume));
    }
}

// The kernel only reads chains whose links have grains of one size.
TEST_F(GarnTest, ACopiedLinkFitsItsChain) {
    for (const auto& [type, grain] :
         {std::pair(DISKLIB_CREATE_GARN_SPARSE, 128U), std::pair(DISKLIB_CREATE_SE_SPARSE, 32U)}) {
        SCOPED_TRACE(type);
        const std::string name = volume + "/" + std::to_string(type);
        const std::string paths[] = {name + "-base.qld", name + "-child.qld", name + "-copy.qld"};
        DiskLibCreateParam param = Param(type, paths[0], capacity);
        // Set for the base alone. The child's parameters are derived from its parent, and the
        // copy's are left without a choice of grain.
        param.cowGran = grain;
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(paths[0]);
        ASSERT_NE(disk, nullptr);
        DiskModel model(capacity, type);
        model.WriteRandomly(disk, 10);
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, paths[1].c_str(), &param));
        ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        disk = Open(paths[1], OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 10);
        // The parameters are made anew and no grain size is set here, so CloneChild has to find
        // one that suits the parent.
        param = Param(type, paths[2], 0);
        ASSERT_DISK_OK(DiskLib_CloneChild(disk, &param, nullptr, nullptr));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // The copy takes the child's place on the same base: what was written first is read from
        // the base, the later writes from the copy.
        disk = Open(paths[2], OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(GarnTest, PersistentMemoryHoldsDisks) {
    const std::string memory = kernel->AddVolume("memory", "PMEM");
    const std::string path = memory + "/disk.qld";
    const std::string renamed = memory + "/renamed.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    DiskModel model(capacity, 5);
    model.WriteRandomly(disk, 10);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Growing and renaming work by path, on a closed disk. What was added must again read as
    // zeros, through the new name.
    ASSERT_DISK_OK(DiskLib_Grow(path.c_str(), nullptr, capacity + 3000, false, nullptr, nullptr));
    model.data.resize((capacity + 3000) * DISKLIB_SECTOR_SIZE);
    ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), renamed.c_str(), nullptr));
    disk = Open(renamed);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    const std::string copy = volume + "/copy.qld";
    param = Param(DISKLIB_CREATE_GARN, copy, 0);
    ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    ASSERT_DISK_OK(DiskLib_Unlink(renamed.c_str(), nullptr));
    // The simulated kernel keeps objects for disks in persistent memory, and Unlink has to remove
    // them. The copy is compared after that, so its data can't come from the source.
    EXPECT_TRUE(kernel->objects.empty());
    disk = Open(copy);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(GarnTest, AMappedDeviceIsTheDisk) {
    const std::string device = volumes->AddDisk("naa.1", capacity * DISKLIB_SECTOR_SIZE);
    const std::string path = volume + "/raw.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN_RDM, path, capacity);
    // Points into the string device, which has to stay unchanged until the disk is created.
    param.devicePath = device.c_str();
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskModel model(capacity, 3);
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 10);
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    // The device is reported by its name, not by the path that was given at creation.
    EXPECT_STREQ(info->devicePath, "naa.1");
    EXPECT_EQ(info->rawDeviceInfo[77], 'i');
    DiskLib_FreeInfo(info);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // The device's own content is compared, which shows that the writes went there and not to a
    // file on the volume. The sizes have to match as well.
    EXPECT_EQ(ReadFile(device), std::string(model.data.begin(), model.data.end()));

    // An ordinary file outside the volumes is no device. Mapping it has to fail, and must not
    // leave a descriptor behind.
    const std::string elsewhere = folder / "disk";
    WriteFile(elsewhere, "x");
    const std::string other = volume + "/other.qld";
    param = Param(DISKLIB_CREATE_GARN_RDM, other, capacity);
    param.devicePath = elsewhere.c_str();
    EXPECT_FALSE(DiskLibOk(DiskLib_Create(&param, nullptr, nullptr)));
    EXPECT_FALSE(std::filesystem::exists(other));
}

// --- Old disks, which have no descriptor

std::string LegacyDisk(uint64_t sectors, uint32_t contentID) {
    // The data, all zeros, and one sector behind it that describes the disk. With sectors = 0 that
    // last sector is the whole result.
    std::string file((sectors + 1) * DISKLIB_SECTOR_SIZE, '\0');
    char* tail = &file[sectors * DISKLIB_SECTOR_SIZE];
    const uint32_t magic = 0x83563204;
    const uint32_t hardwareVersion = 3;
    const uint64_t size = 1;  // wrong, and never used to write somewhere
    memcpy(tail, &magic, sizeof magic);
    // The text has 39 characters and a closing zero, so it fills bytes 4 to 43 and ends just where
    // the size begins. That field, at 44, is not aligned for 64 bits, which is why the numbers are
    // copied with memcpy.
    strcpy(tail + 4, "This is a Zandor Qlx Server disk image.");
    memcpy(tail + 44, &size, sizeof size);
    memcpy(tail + 52, &contentID, sizeof contentID);
    memcpy(tail + 64, &hardwareVersion, sizeof hardwareVersion);
    return file;
}

// Uses the plain fixture, so the disk lies in an ordinary folder and not on a simulated volume.
TEST_F(DiskTest, OldDisksKeepTheirContentIdBehindTheirData) {
    const std::string path = folder / "old.qld";
    WriteFile(path, LegacyDisk(capacity, 0x1234));
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    EXPECT_EQ(info->CID, 0x1234);
    // The size field says 1, so the capacity must come from the length of the file: 2001 sectors,
    // less the one behind the data.
    EXPECT_EQ(info->capacity, capacity);
    EXPECT_EQ(info->createType, DISKLIB_CREATE_GARN_LEGACY);
    DiskLib_FreeInfo(info);
    DiskModel model(capacity, 4);
    model.WriteRandomly(disk, 20);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = Open(path, OPEN_LOCK | OPEN_RDONLY);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    EXPECT_NE(info->CID, 0x1234);  // it was written to
    DiskLib_FreeInfo(info);
    ASSERT_DISK_OK(DiskLib_Close(disk));

    const std::string renamed = folder / "renamed.qld";
    ASSERT_DISK_OK(DiskLib_Rename(path.c_str(), renamed.c_str(), nullptr));
    disk = Open(renamed);
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

// An old disk, and a snapshot of it, get descriptors. What fails leaves them as they were.
TEST_F(GarnTest, OldDisksBecomeCurrentOnes) {
    const std::string base = volume + "/old.qld";
    const std::string child = volume + "/redo.qld";
    WriteFile(base, LegacyDisk(capacity, 0x1234));
    DiskModel model(capacity, 6);
    DiskLibHandle disk = Open(base);
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 10);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Opened again after the writes, since they change the content ID. The child's header has to
    // carry the ID that its parent has now.
    disk = Open(base, OPEN_NOIO);
    // Describes a child without data: the root begins at sector 4, and new data goes to sector 8.
    SparseLegacyHeader header = {.magicNumber = SPARSE_LEGACY_MAGIC,
                                 .version = 1,
                                 .flags = SPARSE_LEGACY_CHECKCAPABLE,
                                 .numSectors = capacity,
                                 .grainSize = 1,
                                 .rootOffset = 4,
                                 .numRootEntries = 128,
                                 .freeSector = 8};
    strcpy(header.child.parentFileName, "old.qld");
    ASSERT_DISK_OK(DiskLib_GetContentID(disk, &header.child.parentGeneration));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Eight sectors reach up to freeSector, and the header replaces the zeros at their start. The
    // describing sector comes right behind them, where the child's first data will go.
    std::string file = LegacyDisk(8, 0x77);
    memcpy(file.data(), &header, sizeof header);
    WriteFile(child, file);
    disk = Open(child, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 10);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    volumes->Settle();  // which wrote over the file's end
    // LegacyDisk(0, ...) is the describing sector alone, put behind the data that has replaced the
    // first one. It must be added after Settle, or it could be overwritten again.
    WriteFile(child, ReadFile(child) + LegacyDisk(0, 0x77));

    // The names that migration wants for the data files of the two disks.
    const std::string inTheWay[] = {volume + "/old-flat.qld", volume + "/redo-delta.qld"};
    // In the first pass the names are taken, so migrating must fail and leave both disks readable
    // in their old form. The second pass frees them and tries the same disks again, which also
    // shows that a failed attempt can be repeated.
    for (const bool free : {false, true}) {
        for (const std::string& name : inTheWay) {
            // The comma gives the second branch the value true, as both branches need a common
            // type and remove returns a bool.
            free ? std::filesystem::remove(name) : (WriteFile(name, ""), true);
        }
        for (const std::string& path : {base, child}) {
            EXPECT_EQ(DiskLib_MigrateLegacy(path.c_str(), true, nullptr, nullptr, nullptr),
                      free ? DISKLIB_SUCCESS : DISKLIB_FILEEXISTS);
        }
        disk = Open(child, OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // The child's type tells which form is in use: still the old one after the failure, the
        // current one after the success.
        EXPECT_EQ(info->topCreateType,
                  free ? DISKLIB_CREATE_GARN_SPARSE : DISKLIB_CREATE_GARN_LEGACY_SPARSE);
        DiskLib_FreeInfo(info);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
}

}  // namespace
