/*
 * Checks chains of disks: a base and children that are stacked on it or side by side. Each test
 * creates a base in the fixture's folder, opens it, and makes children through the open handle.
 * Where contents matter, a DiskModel writes to the disk and later compares what the chain reads
 * with what was written. A new child has to be opened itself before writes land in it rather than
 * in its parent.
 */
#include <filesystem>

#include "support/chainFixture.h"

namespace {

using ChildTest = ChainTest;

TEST_F(ChildTest, AChainOfThirtyReadsLikeOneDisk) {
    for (const bool encrypted : {false, true}) {
        // The two rounds share a folder, so their names must differ: d0 to d30 and e0 to e30.
        const std::string prefix = encrypted ? "e" : "d";
        CreateBase(prefix + "0", DISKLIB_CREATE_MONOLITHIC_FLAT, encrypted);
        DiskModel model(capacity, 2);
        DiskLibHandle disk = OpenChain(prefix + "0");
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 50);
        for (int i = 1; i <= 30; i++) {
            ASSERT_DISK_OK(CreateChild(disk, prefix + std::to_string(i)));
            EXPECT_DISK_OK(DiskLib_Close(disk));
            // Writing goes on in the newest link, so a sector's latest value may lie in any of the
            // links and reads have to find it there.
            disk = OpenChain(prefix + std::to_string(i));
            ASSERT_NE(disk, nullptr);
            model.WriteRandomly(disk, 10);
        }
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        // The base and its 30 children.
        EXPECT_EQ(info->numLinks, 31);
        DiskLib_FreeInfo(info);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(prefix + "30", OPEN_LOCK | OPEN_RDONLY);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

// Creating the child ties it to the content ID the parent has at that time. The later write
// changes that ID, and opening with OPEN_PARENT notices it.
TEST_F(ChildTest, AParentThatChangedIsRefused) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskModel model(capacity, 3);
    DiskLibHandle base = OpenChain("base");
    model.WriteRandomly(base, 3);
    ASSERT_DISK_OK(CreateChild(base, "child"));
    model.WriteRandomly(base, 1);  // through the handle that gave the parent its content ID
    EXPECT_DISK_OK(DiskLib_Close(base));
    DiskLibHandle disk = nullptr;
    EXPECT_EQ(DiskLib_Open(Path("child").c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_CID_MISMATCH);
}

TEST_F(ChildTest, RefusedChildrenLeaveNothing) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle base = OpenChain("base");
    // Counts the folder's entries afresh at each call, so a leftover descriptor or data file shows
    // as a higher number.
    const auto countFiles = [&] {
        const std::filesystem::directory_iterator files(folder.path());
        return std::distance(begin(files), end(files));
    };
    const auto before = countFiles();
    // Each case spoils one thing in otherwise usable parameters and names the error it must give.
    const struct {
        const char* what;
        void (*adjust)(DiskLibCreateParam* param);
        DiskLibError expected;
    } cases[] = {
        {"other sectors",
         [](DiskLibCreateParam* param) {
             param->logicalSectorSize = param->physicalSectorSize = 4096;
         },
         DISKLIB_INVAL},
        {"a type that can't be a child",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_MONOLITHIC_FLAT; },
         DISKLIB_INVAL},
        {"legacy over new",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_LEGACY_SPARSE; },
         DISKLIB_INVAL},
        {"a type that isn't built",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_VHDX; },
         DISKLIB_NOTSUPPORTED},
        {"the storage's own snapshot",
         [](DiskLibCreateParam* param) { param->flags = CREATE_NATIVE_SNAPSHOT; },
         DISKLIB_NOTSUPPORTED},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        // The same name serves for each case, which also works only while no attempt leaves a file
        // behind.
        EXPECT_EQ(CreateChild(base, "child", one.adjust), one.expected);
        EXPECT_EQ(countFiles(), before);
    }
    EXPECT_EQ(CreateChild(base, "base"), DISKLIB_FILEEXISTS);  // in place of its parent
    EXPECT_DISK_OK(DiskLib_Close(base));
    // Opening the base again shows that the refused child didn't overwrite it.
    base = OpenChain("base");
    EXPECT_NE(base, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(base));
}

TEST_F(ChildTest, SiblingsShareTheirParent) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskModel model(capacity, 4);
    DiskLibHandle disk = OpenChain("base");
    model.WriteRandomly(disk, 20);
    ASSERT_DISK_OK(CreateChild(disk, "one"));
    const std::string path = Path("two");
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
    // A base has no parent that a sibling could share.
    EXPECT_EQ(DiskLib_CreateSibling(disk, &param, nullptr, nullptr), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = Open(Path("one"));
    // Here the parent exists but wasn't opened with the child.
    EXPECT_EQ(DiskLib_CreateSibling(disk, &param, nullptr, nullptr), DISKLIB_PARTIALCHAIN);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // The copy follows the writes to "one", while the first model keeps the state of the parent.
    DiskModel other = model;
    disk = OpenChain("one");
    other.WriteRandomly(disk, 20);
    EXPECT_DISK_OK(DiskLib_CreateSibling(disk, &param, nullptr, nullptr));
    other.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("two");
    ASSERT_NE(disk, nullptr);
    // The sibling shows the parent's data and none of the 20 writes made to "one".
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
