#include "kso/ksoCache.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <vector>

#include "kso/ksoCacheInt.h"
#include "kso/ksoInt.h"
#include "support/ksoRecording.h"
#include "support/tempDir.h"

namespace {

OwnedParamList Arguments(const Keys& keys) {
    OwnedParamList list(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 0));
    for (const Key& key : keys) {
        if (const int* number = std::get_if<int>(&key)) {
            KSO_ParamListAddInt(list.get(), static_cast<uint64_t>(*number));
        } else {
            KSO_ParamListAddString(list.get(), std::get<std::string>(key).c_str());
        }
    }
    return list;
}

constexpr uint32_t optionLength = 16;

uint32_t AddOptionType(KsoRecording* file) {
    const uint32_t number = file->add(
        KsoCacheType{.name = file->addText("uint32"), .size = 4, .text = file->addText("%u")});
    const uint32_t element = file->add(KsoCacheElement{file->addText("up"), 1, 0});
    const uint32_t state = file->add(KsoCacheType{.name = file->addText("state"),
                                                  .kind = KSO_TYPE_ENUM,
                                                  .size = 4,
                                                  .countOrElementType = 1,
                                                  .partsOrElementTypeId = element});
    const uint32_t numbers = file->add(KsoCacheType{.name = file->addText("numbers"),
                                                    .kind = KSO_TYPE_ARRAY,
                                                    .size = 8,
                                                    .countOrElementType = number,
                                                    .partsOrElementTypeId = 9});
    const uint32_t names[] = {file->addText("state"), file->addText("counts")};
    const uint32_t fields = file->add(KsoCacheField{names[0], state, 3, 0, 0});
    file->add(KsoCacheField{names[1], numbers, 4, 4, names[0]});
    return file->add(KsoCacheType{.name = file->addText("stats"),
                                  .kind = KSO_TYPE_STRUCT,
                                  .size = 12,
                                  .countOrElementType = 2,
                                  .partsOrElementTypeId = fields});
}

// Options, groups, and a module with the instance node "ports" and its leaf "stats".
std::string MakeRecording() {
    KsoRecording file;
    const uint32_t failedGet =
        file.addGet({"Digest", "Broken"}, MLB_BUSY, std::string(optionLength, 'b'));
    file.addNode({.effectiveId = KSO_NODE_config_intOpts,
                  .signature = ksoNodesLookupTab[KSO_NODE_config_intOpts].signature,
                  .firstGet = file.addGet({"Digest", "BlockSize"}, MLB_OK,
                                          std::string(optionLength, 'a'), failedGet),
                  .gets = 2,
                  .getLength = optionLength});
    file.addNode({.effectiveId = KSO_NODE_resourceGroups,
                  .signature = ksoNodesLookupTab[KSO_NODE_resourceGroups].signature,
                  .firstList = file.addList({5}, {"one", "two", "three"}),
                  .lists = 1,
                  .firstGet = file.addGet({5, "two"}, MLB_OK, "12345678"),
                  .gets = 1,
                  .getLength = 8});
    file.addNode({.effectiveId = KSO_NODE_world_name, .signature = 1, .getLength = 128});
    file.addModule(0, "kernel");

    const auto describe = [&file](KSO_NodeInfo info, const char* name, uint32_t type) {
        // These two are offsets in the file.
        info.name = reinterpret_cast<const char*>(uintptr_t{file.addText(name)});
        info.getOutputType = reinterpret_cast<const KSO_Type*>(uintptr_t{type});
        return file.add(info);
    };
    file.addNode({.effectiveId = 0,
                  .info = describe(
                      {.id = 5000, .parent = 5000, .nextSibling = KSO_NO_NODE, .firstChild = 5001},
                      "root", 0)});
    file.addNode({.effectiveId = 1,
                  .signature = 77,
                  .firstList = file.addList({}, {3, 4}),
                  .lists = 1,
                  .info = describe({.id = 5001,
                                    .isInstanceNode = 1,
                                    .hasIntegerKeys = 1,
                                    .parent = 5000,
                                    .nextSibling = KSO_NO_NODE,
                                    .firstChild = 5002,
                                    .signature = 77},
                                   "ports", 0)});
    file.addNode({.effectiveId = 2,
                  .signature = 78,
                  .firstGet = file.addGet({4}, MLB_OK, "twelve bytes"),
                  .gets = 1,
                  .getLength = 12,
                  .info = describe({.id = 5002,
                                    .isLeaf = 1,
                                    .parent = 5001,
                                    .nextSibling = KSO_NO_NODE,
                                    .firstChild = KSO_NO_NODE,
                                    .signature = 78},
                                   "stats", AddOptionType(&file))});
    file.addModule(7, "driver_tcp");
    return file.finish();
}

class KsoCache : public testing::Test {
protected:
    MLB_ReturnStatus use(const std::string& contents, int32_t logLevel = -1) {
        WriteFile(dir / "cache", contents);
        return KSO_UseCache((dir / "cache").c_str(), logLevel);
    }
    void TearDown() override {
        KSO_CacheCleanup();
    }

    const TempDir dir;
};

TEST_F(KsoCache, AnswersForTheKernel) {
    ASSERT_EQ(use(MakeRecording()), MLB_OK);
    std::string option(optionLength, '-');
    const struct {
        uint32_t node;
        Keys arguments;
        uint32_t length;
        MLB_ReturnStatus status;
    } cases[] = {
        {KSO_NODE_config_intOpts, {"Digest", "BlockSize"}, optionLength, MLB_OK},
        {KSO_NODE_config_intOpts, {"Digest", "BlockSize"}, 4, MLB_KSO_DATA_LENGTH_MISMATCH},
        {KSO_NODE_config_intOpts, {"Digest", "Blocks"}, optionLength, MLB_BAD_PARAM},
        {KSO_NODE_config_intOpts, {"Digest", "Broken"}, optionLength, MLB_BUSY},
        {KSO_NODE_config_intOpts, {"BlockSize"}, optionLength, MLB_BAD_PARAM_COUNT},
        {KSO_NODE_config_intOpts, {"x", "Digest", "BlockSize"}, optionLength, MLB_BAD_PARAM_COUNT},
        {KSO_NODE_config_intOpts, {"Digest", 1}, optionLength, MLB_BAD_PARAM_TYPE},
        {KSO_NODE_config, {"Digest"}, 4, MLB_BAD_PARAM},
        {KSO_NODE_world_name, {1}, 128, MLB_CHECKSUM_MISMATCH},
        {KSO_NODE_resourceGroups, {5, "two"}, 8, MLB_OK},
        {KSO_NODE_system_fsSwitch_volumes, {"x"}, 8, MLB_NOT_FOUND},
        {5002, {"driver_tcp", 4}, 12, MLB_OK},
        {5002, {"other", 4}, 12, MLB_NOT_FOUND},
        {5001, {"driver_tcp"}, 12, MLB_IS_A_DIRECTORY},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(KSO_Get(c.node, Arguments(c.arguments).get(), option.data(), c.length), c.status)
            << c.node;
    }
    EXPECT_EQ(option, "twelve bytes" + std::string(optionLength - 12, 'a'));
    EXPECT_EQ(KSO_SetStruct(KSO_NODE_config_intOpts, nullptr, "x", 1, nullptr, 0),
              MLB_NOT_SUPPORTED);

    char stamp[21];
    const char* ownStamp;
    EXPECT_EQ(KSO_CheckSig(stamp, sizeof stamp, &ownStamp), MLB_OK);
    EXPECT_STREQ(stamp, "Jan 02 2020 03:04:05");
    EXPECT_EQ(KSO_CheckSig(stamp, 20, &ownStamp), MLB_BAD_PARAM);
    EXPECT_EQ(KSO_UseCache((dir / "cache").c_str(), 0), MLB_EXISTS);
}

TEST_F(KsoCache, ListsInstancesInReverse) {
    ASSERT_EQ(use(MakeRecording()), MLB_OK);
    KSO_ParamList* list;
    ASSERT_EQ(KSO_GetInstanceListAllocHint(KSO_NODE_resourceGroups, Arguments({5}).get(), 1, &list),
              MLB_OK);
    const OwnedParamList groups(list);
    ASSERT_EQ(KSO_ParamListUsedCount(list), 3u);
    for (uint32_t i = 0; i < 3; i++) {
        const char* const names[] = {"three", "two", "one"};
        EXPECT_STREQ(KSO_ParamGetString(KSO_ParamListGetParam(list, i)), names[i]);
    }
    ASSERT_EQ(KSO_GetInstanceListAlloc(5001, Arguments({"driver_tcp"}).get(), &list), MLB_OK);
    const OwnedParamList ports(list);
    EXPECT_EQ(KSO_ParamGetInt(KSO_ParamListGetParam(list, 0)), 4u);
    EXPECT_EQ(KSO_GetInstanceListAlloc(5002, Arguments({"driver_tcp"}).get(), &list),
              MLB_NOT_FOUND);
}

TEST_F(KsoCache, DescribesModules) {
    ASSERT_EQ(use(MakeRecording()), MLB_OK);
    int32_t module;
    EXPECT_EQ(KSO_GetModuleIDForModule("driver", &module), MLB_OK);
    EXPECT_EQ(module, 7);
    EXPECT_EQ(KSO_GetModuleIDForModule("driver_tcp_udp", &module), MLB_NOT_FOUND);
    EXPECT_TRUE(KSO_NodeExists(5002, 7));
    EXPECT_FALSE(KSO_NodeExists(5003, 7));
    EXPECT_EQ(KSO_GetChildNodeID(&ksoNodesLookupTab[KSO_NODE_modules], 7), 5001u);
    char* path = KSO_GetNodePath(5002, 7);
    EXPECT_STREQ(path, "KSO_MODULE_NODE_ports_stats");
    KSO_FreeNodePath(path);

    const KSO_Type* type;
    ASSERT_EQ(KSO_LookupOutputTypeOfGet(5002, 7, &type), MLB_OK);
    EXPECT_STREQ(type->fields[0].type->elements[0].name, "up");
    EXPECT_STREQ(type->fields[1].description, "state");
    EXPECT_EQ(type->fields[1].type->elementTypeId, 9u);
    EXPECT_STREQ(type->fields[1].type->elementType->text, "%u");
    KSO_ReleaseType(type);
}

TEST_F(KsoCache, RefusesFilesThatWereCut) {
    const std::string whole = MakeRecording();
    const auto chunk = [](uint32_t length, bool isLast) {
        const uint32_t word = length << 1 | (isLast ? 1 : 0);
        return std::string(reinterpret_cast<const char*>(&word), sizeof word);
    };
    const struct {
        std::string contents;
        MLB_ReturnStatus status;
        const char* message;
    } cases[] = {
        {"", mlbGenericStatus + EINVAL, "Failed to mmap("},
        {"abc", MLB_FAILURE, "truncated-1"},
        {whole + "x", MLB_FAILURE, "truncated-2"},
        {whole.substr(0, whole.size() - 1), MLB_FAILURE, "truncated-2"},
        {chunk(0, false) + whole, MLB_FAILURE, "truncated-1"},
        {chunk(4, false) + chunk(0x7FFFFFFF, false) + whole, MLB_FAILURE, "truncated-1"},
        {chunk(8, false) + "1234" + chunk(4, true) + std::string(66, '\0'), MLB_OK, ""},
    };
    for (const auto& c : cases) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(use(c.contents), c.status) << c.message;
        EXPECT_NE(testing::internal::GetCapturedStderr().find(c.message), std::string::npos)
            << c.message;
        EXPECT_EQ(mmapOffset == nullptr, c.status != MLB_OK);
    }
    KSO_CacheCleanup();
    EXPECT_EQ(KSO_UseCache((dir / "missing").c_str(), 0), mlbGenericStatus + ENOENT);
}

// Asks everything that the recording answers, whatever comes of it.
void AskAll() {
    char data[optionLength];
    const struct {
        uint32_t node;
        Keys arguments;
        uint32_t length;
    } gets[] = {{KSO_NODE_config_intOpts, {"Digest", "Broken"}, optionLength},
                {KSO_NODE_resourceGroups, {5, "two"}, 8},
                {5002, {"driver_tcp", 4}, 12}};
    for (const auto& get : gets) {
        KSO_Get(get.node, Arguments(get.arguments).get(), data, get.length);
    }
    KSO_ParamList* list = nullptr;
    KSO_GetInstanceListAlloc(KSO_NODE_resourceGroups, Arguments({5}).get(), &list);
    KSO_ParamListDestroy(list);
    KSO_GetInstanceListAlloc(5001, Arguments({"driver_tcp"}).get(), &list);
    KSO_ParamListDestroy(list);
    const KSO_Type* type;
    KSO_LookupOutputTypeOfGet(5002, 7, &type);
    KSO_ReleaseType(type);
    KSO_FreeNodePath(KSO_GetNodePath(5002, 7));
    uint32_t count;
    KSO_GetNumChildrenInt(5000, 7, &count);
    const char* ownStamp;
    KSO_CheckSig(data, sizeof data, &ownStamp);
}

TEST_F(KsoCache, SurvivesEveryDamagedByte) {
    const std::string whole = MakeRecording();
    const std::string path = dir / "cache";
    WriteFile(path, whole);
    const int file = open(path.c_str(), O_WRONLY);
    testing::internal::CaptureStderr();
    for (size_t i = 0; i < whole.size(); i++) {
        for (const int change : {1, 4, 0x80, 0xFF, 0}) {
            const char damaged = static_cast<char>(whole[i] ^ change);
            ASSERT_EQ(pwrite(file, &damaged, 1, static_cast<off_t>(i)), 1);
            if (change != 0 && KSO_UseCache(path.c_str(), -1) == MLB_OK) {
                AskAll();
                KSO_CacheCleanup();
            }
        }
    }
    testing::internal::GetCapturedStderr();
    close(file);
}

}  // namespace
