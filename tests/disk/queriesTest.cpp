/*
 * Asks a chain of two disks, a flat base and a child on it, about its single links. SetUp makes
 * both and leaves the chain open in disk, and TearDown closes it, so a test that closes disk has
 * to put an open one in its place. Offsets count from the child down: 0 is the child, 1 the base.
 */
#include "base/owned.h"
#include "support/diskFixture.h"

namespace {

class QueriesTest : public DiskTest {
protected:
    void SetUp() override {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, base, 2048);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle parent = Open(base);
        ASSERT_NE(parent, nullptr);
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(parent, child.c_str(), &param));
        ASSERT_DISK_OK(DiskLib_CreateChild(parent, &param, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(parent));
        disk = Open(child, OPEN_LOCK | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
    }
    void TearDown() override {
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    const std::string base = folder / "base.qld";
    const std::string child = folder / "child.qld";
    DiskLibHandle disk = nullptr;
};

TEST_F(QueriesTest, LinksAreFoundByTheirOffset) {
    const std::string paths[] = {child, base};
    for (int32_t offset = -1; offset <= 2; offset++) {
        SCOPED_TRACE(offset);
        const bool exists = offset >= 0 && offset < 2;
        char* path = nullptr;
        // The odd start value of 77 shows that a failed call leaves the type alone.
        DiskLibFileAllocationType type = 77;
        bool allowed = false;
        uint64_t handleID = 0;
        EXPECT_EQ(DiskLib_GetDiskPathAtOffset(disk, offset, &path),
                  exists ? DISKLIB_SUCCESS : DISKLIB_INVAL);
        const Owned<char> owned(path);
        EXPECT_EQ(path != nullptr ? path : "", exists ? paths[offset] : "");
        EXPECT_EQ(DiskLib_GetFileAllocTypeAtOffset(disk, offset, &type),
                  exists ? DISKLIB_SUCCESS : DISKLIB_INVAL);
        EXPECT_EQ(type, exists ? DISKLIB_FILE_ALLOCATION_UNKNOWN : 77);
        EXPECT_EQ(DiskLib_GetDiskFHIDAtOffset(disk, offset, &handleID, nullptr),
                  exists ? DISKLIB_NOTSUPPORTED : DISKLIB_INVAL);
        EXPECT_EQ(DiskLib_IsPromoteAllowed(disk, offset, 1, &allowed),
                  exists ? DISKLIB_SUCCESS : DISKLIB_INVAL);
        EXPECT_EQ(allowed, exists);
    }
    bool allowed = false;
    // The link exists, but 1 + INT32_MAX doesn't fit into an int32_t, so a check that adds the two
    // would overflow.
    EXPECT_EQ(DiskLib_IsPromoteAllowed(disk, 1, INT32_MAX, &allowed), DISKLIB_INVAL);
}

TEST_F(QueriesTest, ANativeChildIsPromotedAlone) {
    DiskLibHandle alone = nullptr;
    // The hint goes into the child's own database, through a handle on the child without its
    // parent. The chain is closed before, as both opens take the lock.
    EXPECT_DISK_OK(DiskLib_Close(disk));
    ASSERT_DISK_OK(DiskLib_Open(child.c_str(), OPEN_LOCK, nullptr, &alone));
    EXPECT_DISK_OK(DiskLib_DBSet(alone, "nativeParentHint", "base.qld"));
    EXPECT_DISK_OK(DiskLib_Close(alone));
    disk = Open(child, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    const struct {
        int32_t offset;
        int32_t numLinks;
        bool allowed;
    } cases[] = {{0, 1, true}, {0, 2, false}, {1, 1, true}};
    for (const auto& one : cases) {
        // Starts as the opposite of what is expected, so that an answer that isn't written fails.
        bool allowed = !one.allowed;
        EXPECT_DISK_OK(DiskLib_IsPromoteAllowed(disk, one.offset, one.numLinks, &allowed));
        EXPECT_EQ(allowed, one.allowed) << one.offset << ", " << one.numLinks;
    }
}

}  // namespace
