// Filters inside the hypervisor's kernel.
#include <cerrno>

#include "base/owned.h"
#include "filteredDisk.h"
#include "support/logCapture.h"

namespace {

// Tests start with an open disk and compare the requests that reach the kernel module as text.
// Taking them also empties the list, so each check covers what happened since the one before.
class KernelFilterTest : public FilteredDiskTest {
protected:
    void SetUp() override {
        FilteredDiskTest::SetUp();
        // The base class may leave kernel null, and then no disk is opened.
        if (kernel != nullptr) {
            disk = Open(path);
        }
    }
    // Reads the disk's own database, so it shows just the filters attached for good. A disk
    // without an entry gives an empty string.
    std::string Listed() const {
        char* value = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, "KMFilters", &value));
        const Owned<char> text(value);
        return text != nullptr ? text.get() : "";
    }
    // Closing must remove the disk's node. Its requests are dropped, so that the next TakeRequests
    // shows only what opening sent.
    void Reopen(DiskLibOpenFlags flags = OPEN_LOCK) {
        ASSERT_DISK_OK(DiskLib_Close(disk));
        EXPECT_EQ(module->NumNodes(), 0);
        module->TakeRequests();
        disk = Open(path, flags);
        ASSERT_NE(disk, nullptr);
    }
};

TEST_F(KernelFilterTest, AreAttachedForNowOrForGood) {
    EXPECT_FALSE(DiskLib_VDFMIsFiltering(disk));
    EXPECT_DISK_OK(DiskLib_VDFMNotifyStun(disk));
    EXPECT_EQ(module->TakeRequests(), "");

    // Names are compared without regard to case, so both spellings mean one filter, attached under
    // the module's spelling. The false keeps it out of the database, as the empty list shows.
    EXPECT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "filtmod, FiltMod", false));  // once
    EXPECT_EQ(module->TakeRequests(), "attach FiltMod 0");
    EXPECT_EQ(Listed(), "");
    EXPECT_EQ(DiskLib_VDFMFilterAttach(disk, "FiltMod", false), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_VDFMFilterAttach(disk, "unknown", true), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "TestNoOp", true));
    EXPECT_EQ(Listed(), "TestNoOp");
    EXPECT_TRUE(DiskLib_VDFMIsFilterAttached(disk, "testnoop"));
    std::string all;
    EXPECT_DISK_OK(DiskLib_VDFMEnumFilters(
        disk,
        [](void* data, const char* filter, uint32_t count, uint32_t position) {
            *static_cast<std::string*>(data) +=
                filter + std::to_string(position) + "/" + std::to_string(count) + " ";
        },
        &all));
    EXPECT_EQ(all, "FiltMod1/2 TestNoOp2/2 ");

    Reopen(OPEN_LOCK | OPEN_RDONLY);
    // FiltMod was attached for now and is gone. TestNoOp comes back from the database, with 2
    // instead of 0 for a read-only disk.
    EXPECT_EQ(module->TakeRequests(), "attach TestNoOp 2");
    Reopen(OPEN_LOCK | OPEN_NOFILTERS);
    EXPECT_FALSE(DiskLib_VDFMIsFiltering(disk));
    Reopen();
    // FiltMod isn't attached any more, which gives the error, but TestNoOp is detached and struck
    // from the list all the same. The disk still counts as filtering without any filter.
    EXPECT_EQ(DiskLib_VDFMFilterDetach(disk, "FiltMod,TestNoOp", true), DISKLIB_INVAL);
    EXPECT_FALSE(DiskLib_VDFMIsAnyFilterAttached(disk));
    EXPECT_TRUE(DiskLib_VDFMIsFiltering(disk));
    EXPECT_EQ(Listed(), "");
}

TEST_F(KernelFilterTest, GetControlRequestsAndNews) {
    ASSERT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "TestNoOp,TestEncDec", true));
    module->TakeRequests();
    // One byte more than the largest control request, 0x100000 or 1048576 bytes, to try both sides
    // of the limit.
    std::vector<uint8_t> data(0x100001);
    EXPECT_DISK_OK(DiskLib_VDFMFilterControl(disk, "TestNoOp", data.data(), 0x100000));
    EXPECT_FALSE(DiskLibOk(DiskLib_VDFMFilterControl(disk, "TestNoOp", data.data(), 0x100001)));
    EXPECT_EQ(DiskLib_VDFMFilterControl(disk, "FiltMod", data.data(), 1), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_VDFMNotifyStun(disk));
    EXPECT_DISK_OK(DiskLib_VDFMNotifyUnstun(disk));
    // The two refused control requests are missing here: they never got to the module.
    EXPECT_EQ(module->TakeRequests(), "control TestNoOp 1048576, stun, unstun");

    // What grows or gets a child does without them for a moment.
    DiskLibHandle grown = nullptr;
    bool closed = false;
    EXPECT_DISK_OK(DiskLib_GrowWithHandle(disk, nullptr, capacity + 1000, false, nullptr, nullptr,
                                          &grown, &closed));
    // Growing may close the old handle and hand out another. Only closed tells which of them is
    // valid now.
    disk = closed ? grown : disk;
    ASSERT_NE(disk, nullptr);
    EXPECT_TRUE(DiskLib_VDFMIsFilterAttached(disk, "TestEncDec"));
    EXPECT_DISK_OK(DiskLib_VDFMFilterDetachAll(disk, true));
    EXPECT_EQ(Listed(), "");
}

TEST_F(KernelFilterTest, DataGoesThroughTheNode) {
    DiskModel model(capacity, 1);
    model.WriteRandomly(disk, 10);
    ASSERT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "TestNoOp", false));
    // Data written before the filter was attached must read the same through its node.
    model.ExpectEqual(disk);
    model.WriteRandomly(disk, 20);
    ASSERT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
    // The filter was attached for now, so this reads without it what was written through it.
    Reopen();
    model.ExpectEqual(disk);

    // The kernel reads a chain through a node of its own, which the filters then stand before.
    const std::string child = volume + "/child.qld";
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = Open(child, OPEN_LOCK | OPEN_PARENT);
    ASSERT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "TestNoOp", true));
    model.WriteRandomly(disk, 20);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = Open(child, OPEN_LOCK | OPEN_PARENT);
    model.ExpectEqual(disk);
}

// A disk doesn't open without filters that it needs, and nothing is left of an attempt.
TEST_F(KernelFilterTest, WhatFailsLeavesNothingBehind) {
    // The same call fails on one host and works on the other, so only the host makes the
    // difference.
    Kernel_SetHost(KernelHost::Linux);
    EXPECT_EQ(DiskLib_VDFMFilterAttach(disk, "TestNoOp", true), DISKLIB_NOTSUPPORTED);
    Kernel_SetHost(KernelHost::Hypervisor);
    ASSERT_DISK_OK(DiskLib_VDFMFilterAttach(disk, "TestNoOp", true));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = nullptr;
    // Refuses one kernel call per round: with refused at 2, calls 0 and 1 pass and the third
    // fails. The loop ends when opening makes no more calls than that.
    for (int refused = 0;; refused++) {
        SCOPED_TRACE(refused);
        int count = 0;
        kernel->interfere = [&](uint32_t) { return count++ == refused ? EIO : 0; };
        DiskLibHandle opened = nullptr;
        const DiskLibError error =
            DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &opened);
        // If count didn't get beyond refused, no call was refused in this round and every one has
        // had its turn.
        const bool isOver = count <= refused;
        kernel->interfere = nullptr;
        // Opening may get over a refused call, but then the filter has to be attached all the
        // same.
        if (DiskLibOk(error)) {
            EXPECT_TRUE(DiskLib_VDFMIsFilterAttached(opened, "TestNoOp"));
            EXPECT_DISK_OK(DiskLib_Close(opened));
        }
        EXPECT_EQ(module->NumNodes(), 0);
        if (isOver) {
            // Makes sure that at least four calls were refused in turn, so the loop can't pass
            // without having tried anything.
            EXPECT_GT(refused, 3);
            break;
        }
    }
    // Closing is never refused.
    disk = Open(path);
    kernel->interfere = [](uint32_t number) { return number == IOCTLCMD_GARN_FILTERS ? EIO : 0; };
    EXPECT_DISK_OK(DiskLib_Close(disk));
    kernel->interfere = nullptr;
    disk = nullptr;
}

}  // namespace
