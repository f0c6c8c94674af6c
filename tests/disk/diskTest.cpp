/*
 * Creates a disk for each entry of diskKinds, first plain and then encrypted, writes to it and
 * compares it with a DiskModel held in memory. The comparison runs on the fresh disk, after the
 * writes, and again through a read-only handle, so that what is read last comes from a disk that
 * was closed in between.
 */
#include "support/diskFixture.h"

namespace {

TEST_F(DiskTest, EveryKindKeepsWhatWasWritten) {
    constexpr uint64_t capacity = 20000;
    for (const DiskKind& kind : diskKinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            const std::string path = folder / kind.name + (encrypted ? "-e" : "") + ".qld";
            DiskLibCreateParam param = Param(kind.type, path, capacity);
            kind.Adjust(&param);
            if (encrypted) {
                Encrypt(&param);
            }
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));

            KeySafeUserRing* keys = encrypted ? ring : nullptr;
            DiskModel model(capacity, 1);
            DiskLibHandle disk = Open(path, OPEN_LOCK, keys);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            // Stream-optimized disks get their data in order, while the other kinds take writes at
            // random places.
            if (kind.type == DISKLIB_CREATE_STREAM_OPTIMIZED) {
                model.WriteInOrder(disk);
            } else {
                model.WriteRandomly(disk, 200);
            }
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));

            disk = Open(path, OPEN_LOCK | OPEN_RDONLY, keys);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            EXPECT_EQ(DiskLib_Write(disk, 0, 1, model.data.data(), nullptr, nullptr),
                      DISKLIB_RDONLY);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
            // Unlink has to remove each file that Create made, not just the one at path.
            EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
        }
    }
}

}  // namespace
