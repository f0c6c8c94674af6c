#include "plox/ploxLibVolumes.h"

#include <algorithm>
#include <filesystem>

#include "plox/ploxFixture.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

using OwnedResult = std::unique_ptr<PloxQueryResult, PloxRecordDeleter<PloxLib_FreeQueryResult>>;

class PloxVolumesTest : public PloxTest {
protected:
    std::string DataOf(const std::string& id) const {
        return daemon.folder() + "/volumes/" + id;
    }
    static std::string MetadataOf(const std::string& id, const char* key) {
        DDB* found;
        EXPECT_EQ(PloxLib_GetPloxMetadata(container, id.c_str(), &found), PLOXLIB_SUCCESS);
        const OwnedDDB metadata(found);
        const Owned<char> value(DDBGet(metadata.get(), key));
        return value == nullptr ? "<none>" : value.get();
    }

    PloxLibTaskParams params = {.maxPollMs = 10};
};

// The whole life of a volume, as the array sees it.
TEST_F(PloxVolumesTest, LiveAndDie) {
    const std::string disk = Create("disk", 2);
    EXPECT_EQ(MetadataOf(disk, "ZDR_PloxType"), "Data");
    WriteFile(DataOf(disk), "first" + std::string((2 << 20) - 5, '\0'));

    EXPECT_EQ(PloxLib_PrepareToSnapshotPlox(container, disk.c_str(), nullptr, &params, false),
              PLOXLIB_SUCCESS);
    const Owned<char> snapshot(params.newId);
    PloxLib_FreePloxInfo(params.parentInfo);
    PloxLib_FreePloxSpaceStatsInfo(params.parentStats);
    const OwnedDDB metadata(DDBCreate());
    DDBSet(metadata.get(), "ZDR_PloxName", "%s", "snapshot");
    EXPECT_EQ(PloxLib_SnapshotPlox(container, snapshot.get(), nullptr, metadata.get(), 5000),
              PLOXLIB_SUCCESS);
    EXPECT_EQ(MetadataOf(snapshot.get(), "ZDR_PloxName"), "snapshot");

    WriteFile(DataOf(disk), "again" + std::string((2 << 20) - 5, '\0'));
    BitVector* found;
    EXPECT_EQ(PloxLib_UnsharedBitmapPlox(container, disk.c_str(), snapshot.get(), 0, 2 << 20, 65536,
                                         &found),
              PLOXLIB_SUCCESS);
    const OwnedBitVector changed(found);
    EXPECT_EQ(BitVector_NumBitsSet(changed.get()), 1u);

    EXPECT_EQ(PloxLib_ClonePlox(container, disk.c_str(), nullptr, nullptr, metadata.get(), &params),
              PLOXLIB_SUCCESS);
    const Owned<char> clone(params.newId);
    EXPECT_EQ(ReadFile(DataOf(clone.get())).substr(0, 5), "again");
    EXPECT_EQ(PloxLib_RevertPlox(container, disk.c_str(), snapshot.get(), &params),
              PLOXLIB_SUCCESS);
    EXPECT_EQ(ReadFile(DataOf(disk)).substr(0, 5), "first");
    EXPECT_EQ(
        PloxLib_CopyDiffsToPlox(container, clone.get(), snapshot.get(), disk.c_str(), &params),
        PLOXLIB_SUCCESS);
    EXPECT_EQ(ReadFile(DataOf(disk)).substr(0, 5), "again");
    EXPECT_EQ(PloxLib_FastClonePlox(container, disk.c_str(), "gold", nullptr, &params),
              PLOXLIB_SUCCESS);
    const Owned<char> fastClone(params.newId);
    EXPECT_EQ(PloxLib_ResizePlox(container, disk.c_str(), 5, &params), PLOXLIB_SUCCESS);
    EXPECT_EQ(std::filesystem::file_size(DataOf(disk)), 5u << 20);
    EXPECT_EQ(PloxLib_UpdatePloxStorageProfile(container, disk.c_str(), "silver", &params),
              PLOXLIB_SUCCESS);

    DDBSet(metadata.get(), "ZDR_PloxName", "%s", "");
    DDBSet(metadata.get(), "ZDR_VmID", "%s", "vm");
    EXPECT_EQ(PloxLib_UpdatePloxMetadata(container, disk.c_str(), metadata.get()), PLOXLIB_SUCCESS);
    EXPECT_EQ(MetadataOf(disk, "ZDR_PloxName"), "<none>");
    EXPECT_EQ(MetadataOf(disk, "ZDR_VmID"), "vm");

    // It outlives the daemon, and once deleted it is no failure to delete it again.
    daemon.Kill();
    daemon.Start();
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(PloxLib_DeletePlox(container, disk.c_str(), false), PLOXLIB_SUCCESS);
        EXPECT_FALSE(std::filesystem::exists(DataOf(disk)));
    }
}

TEST_F(PloxVolumesTest, SnapshotsCanBeTakenTogether) {
    const std::string ids[] = {Create("a"), Create("b")};
    std::vector<Owned<char>> snapshots;
    std::vector<PloxLibVectoredSnapEntry> entries;
    const OwnedDDB metadata(DDBCreate());
    DDBSet(metadata.get(), "ZDR_PloxName", "%s", "snapshot");
    for (const std::string& id : ids) {
        EXPECT_EQ(PloxLib_PrepareToSnapshotPlox(container, id.c_str(), nullptr, &params, false),
                  PLOXLIB_SUCCESS);
        snapshots.emplace_back(params.newId);
        PloxLib_FreePloxInfo(params.parentInfo);
        PloxLib_FreePloxSpaceStatsInfo(params.parentStats);
        entries.push_back({container, snapshots.back().get(), nullptr, metadata.get()});
        WriteFile(DataOf(id), id);
    }
    const PloxLibVectoredSnapArgs args = {5000, 2, entries.data()};
    EXPECT_EQ(PloxLib_VectoredSnapshotPlox(&args), PLOXLIB_SUCCESS);
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(ReadFile(DataOf(snapshots[i].get())).substr(0, ids[i].size()), ids[i]);
        EXPECT_EQ(MetadataOf(snapshots[i].get(), "ZDR_PloxName"), "snapshot");
    }
    daemon.Refuse(PLOX_FUNCTION(VectoredSnapshotVirtualVolume), PLOX_FAULT(TIMEOUT));
    EXPECT_EQ(PloxLib_VectoredSnapshotPlox(&args), PLOXLIB_TIMEOUT);
}

TEST_F(PloxVolumesTest, BadArgumentsAreNeverSent) {
    const OwnedDDB metadata(DDBCreate());
    const auto create = [&](const char* name, const char* type) {
        if (name != nullptr) {
            DDBSet(metadata.get(), "ZDR_PloxName", "%s", name);
        }
        return PloxLib_CreatePlox(container, 1, type, nullptr, metadata.get(), &params);
    };
    EXPECT_EQ(create(nullptr, "Data"), PLOXLIB_BAD_PARAM);
    EXPECT_TRUE(log.has("Invalid friendly name (<nil>)"));
    EXPECT_EQ(create(volumeA, "Data"), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(create("name", "data"), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(create("name", "Other"), PLOXLIB_BAD_PARAM);
    const Owned<char> type(DDBGet(metadata.get(), "ZDR_PloxType"));
    EXPECT_STREQ(type.get(), "Other");

    EXPECT_EQ(PloxLib_ResizePlox(container, volumeA, 1, nullptr), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_ResizePlox(container, "disk", 1, &params), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_RevertPlox(container, volumeA, nullptr, &params), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_ClonePlox(nullptr, volumeA, nullptr, nullptr, nullptr, &params),
              PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_DeletePlox(container, "", false), PLOXLIB_BAD_PARAM);
    EXPECT_TRUE(daemon.TakeRequests().empty());
}

TEST_F(PloxVolumesTest, AreFoundByNameAndParent) {
    const std::string ids[] = {Create("twin"), Create("twin"), Create("single", 1, "Config")};
    char* found = nullptr;
    EXPECT_EQ(PloxLib_FriendlyNameToUUID(container, "single", &found), PLOXLIB_SUCCESS);
    const Owned<char> id(found);
    EXPECT_EQ(found, ids[2]);
    EXPECT_EQ(PloxLib_FriendlyNameToUUID(container, "twin", &found), PLOXLIB_TOO_BIG);
    EXPECT_EQ(PloxLib_FriendlyNameToUUID(container, "none", &found), PLOXLIB_NOT_FOUND);
    EXPECT_EQ(found, nullptr);

    PloxQueryResult* listed;
    EXPECT_EQ(PloxLib_QueryPloxByName(container, "twin", 1, &listed, false), PLOXLIB_SUCCESS);
    const OwnedResult twin(listed);
    ASSERT_EQ(twin->count, 1);
    const Owned<char> name(DDBGet(PloxLib_GetPloxInfoMetadata(twin->infos[0]), "ZDR_PloxName"));
    EXPECT_STREQ(name.get(), "twin");

    EXPECT_EQ(PloxLib_FastClonePlox(container, ids[0].c_str(), nullptr, nullptr, &params),
              PLOXLIB_SUCCESS);
    const Owned<char> clone(params.newId);
    uint32_t count = 7;
    EXPECT_EQ(PloxLib_QueryReferencePlox(container, ids[0].c_str(), false, &count),
              PLOXLIB_SUCCESS);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(PloxLib_QueryReferencePloxInfo(container, ids[0].c_str(), false, &listed),
              PLOXLIB_SUCCESS);
    const OwnedResult references(listed);
    EXPECT_STREQ(references->infos[0]->uuid, clone.get());

    char** names;
    char** configs;
    EXPECT_EQ(PloxLib_QueryAllConfigPloxNamesAndIds(container, &count, &names, &configs),
              PLOXLIB_SUCCESS);
    ASSERT_EQ(count, 1u);
    EXPECT_STREQ(names[0], "single");
    EXPECT_EQ(configs[0], ids[2]);
    for (void* block : {static_cast<void*>(names[0]), static_cast<void*>(configs[0]),
                        static_cast<void*>(names), static_cast<void*>(configs)}) {
        free(block);
    }
}

TEST_F(PloxVolumesTest, ListsComeInParts) {
    std::vector<std::string> ids;
    for (int i = 0; i < 6; i++) {
        ids.push_back(Create("config", 1, "Config"));
    }
    std::sort(ids.begin(), ids.end());
    PloxQueryResult* listed;
    EXPECT_EQ(PloxLib_QueryAllConfigPloxs(container, 3, 2, &listed, false), PLOXLIB_SUCCESS);
    const OwnedResult part(listed);
    ASSERT_EQ(part->count, 3);
    EXPECT_EQ(part->infos[0]->uuid, ids[2]);
    EXPECT_EQ(PloxLib_QueryAllConfigPloxs(container, 3, 9, &listed, false), PLOXLIB_SUCCESS);
    const OwnedResult beyond(listed);
    EXPECT_EQ(beyond->count, 0);
}

// An answer without content leaves no number to chance.
TEST_F(PloxVolumesTest, NumbersAreThereOrTheCallFails) {
    const auto answerNothing = [&](uint32_t function) {
        daemon.Behave({.function = function, .times = 1, .reaction = PloxdReaction::Reply});
    };
    PloxBlockSize size;
    answerNothing(PLOX_FUNCTION(BlockSizeForVirtualVolume));
    EXPECT_EQ(PloxLib_BlockSizePlox(container, volumeA, &size), PLOXLIB_BAD_RESPONSE);
    daemon.Refuse(PLOX_FUNCTION(BlockSizeForVirtualVolume), PLOX_FAULT(SUCCESS));
    EXPECT_EQ(PloxLib_BlockSizePlox(container, volumeA, &size), PLOXLIB_BAD_RESPONSE);
    PloxUnsharedChunks chunks;
    answerNothing(PLOX_FUNCTION(UnsharedChunksForVirtualVolume));
    EXPECT_EQ(PloxLib_UnsharedChunksPlox(container, volumeA, nullptr, 0, 1, &chunks),
              PLOXLIB_BAD_RESPONSE);
    uint32_t count = 7;
    answerNothing(PLOX_FUNCTION(QueryVirtualVolumeWithVMId));
    EXPECT_EQ(PloxLib_QueryPloxByVMId(volumeA, "vm", false, &count), PLOXLIB_SUCCESS);
    EXPECT_EQ(count, 0u);
    PloxInfo* info;
    EXPECT_EQ(PloxLib_GetPloxInfo(container, volumeA, &info), PLOXLIB_SUCCESS);
    EXPECT_EQ(info, nullptr);
    BitVector* bits;
    answerNothing(PLOX_FUNCTION(AllocatedBitmapForVirtualVolume));
    EXPECT_EQ(PloxLib_AllocatedBitmapPlox(container, volumeA, 0, 1, 1, &bits, nullptr),
              PLOXLIB_STORAGE_FAULT);
}

TEST_F(PloxVolumesTest, TellTheirSpace) {
    const std::string id = Create("disk", 4);
    PloxSpaceStatsInfo* info;
    EXPECT_EQ(PloxLib_SpaceStatsForPlox(container, id.c_str(), &info), PLOXLIB_SUCCESS);
    EXPECT_EQ(info->logicalMB, 4);
    EXPECT_EQ(info->committedMB, 2);
    EXPECT_FALSE(info->hasUnshared);
    PloxLib_FreePloxSpaceStatsInfo(info);

    // Results come by position, so there must be as many as were asked for.
    auto stats = PloxMessage(ploxd__proto__space_stats__init);
    Ploxd__Proto__SpaceStats* list[] = {&stats};
    auto response = PloxMessage(ploxd__proto__space_stats_for_virtual_volume_response__init);
    response.n_space_stats = 1;
    response.space_stats = list;
    daemon.Reply(PLOX_FUNCTION(SpaceStatsForVirtualVolume), response);
    const char* ids[] = {volumeA, volumeB};
    PloxSpaceStatsResult* result;
    EXPECT_EQ(PloxLib_SpaceStatsForPloxs(container, 2, ids, &result), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(result, nullptr);
    const char* real[] = {id.c_str(), id.c_str()};
    EXPECT_EQ(PloxLib_SpaceStatsForPloxs(container, 2, real, &result), PLOXLIB_SUCCESS);
    EXPECT_EQ(result->infos[1].volume->logicalMB, 4);
    PloxLib_FreeSpaceStatsResult(result, false);

    auto space = PloxMessage(ploxd__proto__container_space_stats__init);
    space.logical_free_mb = 5;
    Ploxd__Proto__ContainerSpaceStats* spaces[] = {&space};
    auto containers = PloxMessage(ploxd__proto__space_stats_for_storage_container_response__init);
    containers.n_space_stats = 1;
    containers.space_stats = spaces;
    daemon.Reply(PLOX_FUNCTION(SpaceStatsForStorageContainer), containers);
    EXPECT_EQ(PloxLib_SpaceStatsForContainer(container, nullptr, &result), PLOXLIB_SUCCESS);
    EXPECT_EQ(result->infos[0].container->logicalFreeMB, 5);
    PloxLib_FreeSpaceStatsResult(result, true);
}

}  // namespace
