#include "support/diskFixture.h"

namespace {

struct Kind {
    const char* name;
    DiskLibCreateType type;
    void (*adjust)(DiskLibCreateParam* param);
};

void Nothing(DiskLibCreateParam*) {}

constexpr Kind kinds[] = {
    {"monolithicSparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, Nothing},
    {"twoGbMaxExtentSparse", DISKLIB_CREATE_TWOGB_SPARSE,
     [](DiskLibCreateParam* param) {
         param->splitSize = 5000;
         param->grainSize = 16;
     }},
    {"streamOptimized", DISKLIB_CREATE_STREAM_OPTIMIZED, Nothing},
    {"monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT, Nothing},
    {"thin monolithicFlat", DISKLIB_CREATE_MONOLITHIC_FLAT,
     [](DiskLibCreateParam* param) { param->allocType = DISKLIB_ALLOCATE_ON_DEMAND; }},
    {"twoGbMaxExtentFlat", DISKLIB_CREATE_TWOGB_FLAT,
     [](DiskLibCreateParam* param) { param->splitSize = 5000; }},
    {"monolithicSparse", DISKLIB_CREATE_MONOLITHIC_SPARSE, Nothing},
    {"twoGbMaxExtentSparse", DISKLIB_CREATE_TWOGB_SPARSE,
     [](DiskLibCreateParam* param) {
         param->splitSize = 5000;
         param->grainSize = 8;
     }},
};

TEST_F(DiskTest, EveryKindKeepsWhatWasWritten) {
    constexpr uint64_t capacity = 20000;
    for (const Kind& kind : kinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            const std::string path = folder / kind.name + (encrypted ? "-e" : "") + ".qld";
            DiskLibCreateParam param = Param(kind.type, path, capacity);
            kind.adjust(&param);
            if (encrypted) {
                Encrypt(&param);
            }
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));

            KeySafeUserRing* keys = encrypted ? ring : nullptr;
            DiskModel model(capacity, 1);
            DiskLibHandle disk = Open(path, OPEN_LOCK, keys);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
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
            EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
        }
    }
}

}  // namespace
