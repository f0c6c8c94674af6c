#include "kso/kso.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "kso/ksoInt.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernelCalls.h"
#include "support/syscallHost.h"

namespace {

// The parameters of a list buffer as texts, with blanks between them.
std::string Describe(uint64_t buffer) {
    KSO_ParamList list = {ArgumentAt<KSO_ParamListHeader>(buffer)};
    std::string text;
    for (uint32_t i = 0; i < KSO_ParamListUsedCount(&list); i++) {
        const KSO_Param* param = KSO_ParamListGetParam(&list, i);
        text += (i == 0 ? "" : " ") + (param->type == KSO_PARAM_INT ? std::to_string(param->value)
                                                                    : KSO_ParamGetString(param));
    }
    return text;
}

OwnedParamList Arguments(const std::vector<std::string>& texts) {
    OwnedParamList list(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 0));
    for (const std::string& text : texts) {
        KSO_ParamListAddString(list.get(), text.c_str());
    }
    return list;
}

// Fills a list buffer in the way of the kernel, which can't make it larger.
MLB_ReturnStatus ListInstances(const KsoListBlock& block, const std::vector<std::string>& names) {
    KSO_ParamList list = {static_cast<KSO_ParamListHeader*>(block.buffer)};
    list.buffer->flags = KSO_PARAM_LIST_FIXED | KSO_PARAM_LIST_AREA_ONLY;
    for (const std::string& name : names) {
        if (KSO_ParamListAddString(&list, name.c_str()) == MLB_NO_MEMORY_RETRY) {
            return MLB_NO_MEMORY_RETRY;
        }
    }
    return MLB_OK;
}

TEST(KSO, IsNotForLinux) {
    char stamp[21];
    const char* ownStamp;
    EXPECT_EQ(KSO_CheckSig(stamp, sizeof stamp, &ownStamp), MLB_FAILURE);
    EXPECT_STREQ(stamp, "_Unknown_");
    EXPECT_EQ(strlen(ownStamp), 20u);
    uint32_t value;
    EXPECT_EQ(KSO_Get(KSO_NODE_world_name, nullptr, &value, sizeof value), MLB_NOT_SUPPORTED);
}

TEST(KSO, ReadsAndWritesValues) {
    const KSO_NodeInfo& option = ksoNodesLookupTab[KSO_NODE_config_intOpts];
    std::vector<std::string> calls;
    const SyscallHost host([&](uint32_t number, const uint64_t* a) -> MLB_ReturnStatus {
        EXPECT_EQ(a[0], KSO_NODE_config_intOpts);
        EXPECT_EQ(a[1], 0u);
        EXPECT_EQ(a[2], option.signature);
        std::string call = std::to_string(number) + ": " + Describe(a[3]);
        if (number == KSO_SYSCALL_GET_DATA_LENGTH) {
            *ArgumentAt<uint32_t>(a[5]) = 12;
        } else if (number == KSO_SYSCALL_GET) {
            const auto* block = ArgumentAt<KsoGetBlock>(a[5]);
            memset(block->output, 0x11, block->length);
            call += ", " + std::to_string(block->operation);
        } else {
            const auto* block = ArgumentAt<KsoSetBlock>(a[5]);
            call += ", " + std::to_string(block->operation) + ", " +
                    std::to_string(block->inputLength) + ", " + std::to_string(block->length);
            if (block->operation == KSO_OPERATION_SET) {
                call += ", " + Describe(reinterpret_cast<uintptr_t>(block->input));
            }
        }
        calls.push_back(call);
        return MLB_OK;
    });
    const OwnedParamList arguments = Arguments({"Digest", "BlockSize"});
    uint8_t value[549] = {};
    uint32_t length;
    const KsoOwned<KSOData> data(KSOData_Create(8, "abc", 3));
    const uint32_t node = KSO_NODE_config_intOpts;
    EXPECT_EQ(KSO_Get(node, arguments.get(), value, sizeof value), MLB_OK);
    EXPECT_EQ(value[548], 0x11);
    EXPECT_EQ(KSO_GetDataLength(node, arguments.get(), &length), MLB_OK);
    EXPECT_EQ(length, 12u);
    EXPECT_EQ(KSO_Set(node, arguments.get(), arguments.get(), nullptr, 0), MLB_OK);
    EXPECT_EQ(KSO_SetStruct(node, nullptr, value, 5, value, 6), MLB_OK);
    EXPECT_EQ(KSO_SetData(node, nullptr, data.get(), nullptr), MLB_OK);
    // The kernel wrote nonsense over the whole buffer.
    EXPECT_EQ(KSO_GetData(node, nullptr, data.get()), MLB_READ_ERROR);
    EXPECT_EQ(KSOData_GetSize(data.get()), 16u);
    EXPECT_EQ(KSOData_GetDataLength(data.get()), 0u);
    EXPECT_EQ(calls,
              (std::vector<std::string>{"1194: Digest BlockSize, 0", "1195: Digest BlockSize",
                                        "1196: Digest BlockSize, 1, 145, 0, Digest BlockSize",
                                        "1196: , 2, 5, 6", "1196: , 4, 16, 0", "1194: , 3"}));

    calls.clear();
    EXPECT_EQ(KSO_Get(node, nullptr, nullptr, 4), MLB_BAD_PARAM);
    EXPECT_EQ(KSO_Set(node, nullptr, nullptr, nullptr, 4), MLB_BAD_PARAM);
    EXPECT_EQ(KSO_SetStruct(node, nullptr, nullptr, 4, nullptr, 0), MLB_BAD_PARAM);
    EXPECT_TRUE(calls.empty());
}

TEST(KSO, TheFirstArgumentNamesTheModule) {
    int calls = 0;
    const SyscallHost host([&](uint32_t number, const uint64_t* a) -> MLB_ReturnStatus {
        calls++;
        if (number == KSO_SYSCALL_MODULE_BY_NAME) {
            EXPECT_STREQ(ArgumentAt<char>(a[0]), "driver");
            *ArgumentAt<int32_t>(a[1]) = -7;
            return MLB_OK;
        }
        EXPECT_EQ(a[0], 5003u);
        EXPECT_EQ(static_cast<int64_t>(a[1]), -7);
        EXPECT_EQ(a[2], 0u);
        EXPECT_EQ(Describe(a[3]), "port");
        return MLB_BUSY;
    });
    uint32_t value;
    EXPECT_EQ(KSO_Get(5003, Arguments({"driver", "port"}).get(), &value, sizeof value), MLB_BUSY);
    EXPECT_EQ(calls, 2);

    const OwnedParamList number = Arguments({});
    EXPECT_EQ(KSO_Get(5003, nullptr, &value, sizeof value), MLB_BAD_PARAM_COUNT);
    EXPECT_EQ(KSO_Get(5003, number.get(), &value, sizeof value), MLB_BAD_PARAM_COUNT);
    KSO_ParamListAddInt(number.get(), 1);
    EXPECT_EQ(KSO_Get(5003, number.get(), &value, sizeof value), MLB_BAD_PARAM_TYPE);
    EXPECT_EQ(calls, 2);
}

TEST(KSO, MakesInstanceListsAsLargeAsNeeded) {
    std::vector<std::string> names(150, std::string(200, 'x'));
    std::vector<uint32_t> capacities;
    const SyscallHost host([&](uint32_t, const uint64_t* a) {
        const auto* block = ArgumentAt<KsoListBlock>(a[5]);
        capacities.push_back(static_cast<KSO_ParamListHeader*>(block->buffer)->capacity);
        return ListInstances(*block, names);
    });
    KSO_ParamList* list;
    ASSERT_EQ(KSO_GetInstanceListAlloc(KSO_NODE_resourceGroups, nullptr, &list), MLB_OK);
    EXPECT_EQ(Describe(reinterpret_cast<uintptr_t>(KSO_ParamListGetBuf(list))).size(),
              150 * 201u - 1);
    KSO_ParamListDestroy(list);
    // First the strings didn't fit, then the instances, then the strings again.
    EXPECT_EQ(capacities, (std::vector<uint32_t>{10, 10, 157}));

    KSO_SetMaxHeapAllocation(0x2000000);
    EXPECT_EQ(KSO_GetInstanceListAllocHint(KSO_NODE_resourceGroups, nullptr, 150, &list), MLB_OK);
    KSO_ParamListDestroy(list);
    KSO_SetMaxHeapAllocation(1000);
    for (const uint32_t expected : {0, 150}) {
        EXPECT_EQ(KSO_GetInstanceListAllocHint(KSO_NODE_resourceGroups, nullptr, expected, &list),
                  MLB_LIMIT_EXCEEDED);
        EXPECT_EQ(list, nullptr);
    }
}

TEST(KSO, DamagedInstanceListsAreRefused) {
    using Header = KSO_ParamListHeader;
    const struct {
        const char* name;
        void (*damage)(Header*, KSO_Param*);
    } cases[] = {
        {"too many", [](Header* header, KSO_Param*) { header->used = header->capacity + 1; }},
        {"type", [](Header*, KSO_Param* param) { param->type = 3; }},
        {"address", [](Header*, KSO_Param* param) { param->value += 8; }},
        {"before the strings", [](Header*, KSO_Param* param) { param->offset = 64; }},
        {"behind the strings", [](Header*, KSO_Param* param) { param->offset += 1280; }},
        {"length", [](Header*, KSO_Param* param) { param->length = 1281; }},
        {"no length", [](Header*, KSO_Param* param) { param->length = 0; }},
        {"no end", [](Header*, KSO_Param* param) { param->length--; }},
    };
    for (const auto& c : cases) {
        const SyscallHost host([&](uint32_t, const uint64_t* a) {
            const auto* block = ArgumentAt<KsoListBlock>(a[5]);
            ListInstances(*block, {"one"});
            auto* header = static_cast<Header*>(block->buffer);
            c.damage(header, reinterpret_cast<KSO_Param*>(header + 1));
            return MLB_OK;
        });
        KSO_ParamList* list;
        EXPECT_EQ(KSO_GetInstanceListAlloc(KSO_NODE_system_fsSwitch_volumes, nullptr, &list),
                  MLB_READ_ERROR)
            << c.name;
    }
}

TEST(KSO, FindsNodesOfKernelsThatNumberThemOtherwise) {
    bool hasDefinitions = false;
    uint64_t nodeAsked = 0;
    const SyscallHost host([&](uint32_t number, const uint64_t* a) -> MLB_ReturnStatus {
        switch (number) {
            case SYSCALL_GET_API_CHECKSUM:
                *ArgumentAt<uint32_t>(a[0]) = kernelApiChecksum;
                return MLB_OK;
            case KSO_SYSCALL_CHECK_DEFINITIONS:
                EXPECT_STREQ(ArgumentAt<char>(a[0]), KSO_DefsMD5Sum);
                memset(ArgumentAt<char>(a[1]), 'x', a[2]);
                return MLB_CHECKSUM_MISMATCH;
            default:
                nodeAsked = a[0];
        }
        if (a[0] == KSO_NODE_definitions) {
            const auto* block = ArgumentAt<KsoGetBlock>(a[5]);
            uint64_t signatures[3000] = {};
            signatures[70] = ksoNodesLookupTab[KSO_NODE_world_name].signature;
            const uint32_t count = hasDefinitions ? 71 : 3001;
            EXPECT_EQ(block->length, 24004u);
            memcpy(block->output, signatures, sizeof signatures);
            memcpy(static_cast<char*>(block->output) + sizeof signatures, &count, sizeof count);
        }
        return MLB_OK;
    });
    char stamp[21];
    const char* ownStamp;
    bool usesCompatibility;
    EXPECT_EQ(KSO_CheckSig2(stamp, sizeof stamp, &ownStamp, &usesCompatibility),
              MLB_CHECKSUM_MISMATCH);
    EXPECT_FALSE(usesCompatibility);
    EXPECT_EQ(stamp, std::string(20, 'x'));

    hasDefinitions = true;
    EXPECT_EQ(KSO_CheckSig2(stamp, sizeof stamp, &ownStamp, &usesCompatibility), MLB_OK);
    EXPECT_TRUE(usesCompatibility);
    EXPECT_EQ(KSO_CheckSig(stamp, sizeof stamp, &ownStamp), MLB_CHECKSUM_MISMATCH);
    char name[128];
    KSO_Get(KSO_NODE_world_name, nullptr, name, sizeof name);
    EXPECT_EQ(nodeAsked, 70u);
    KSO_Get(KSO_NODE_system_fsSwitch_volumes, nullptr, name, sizeof name);
    EXPECT_EQ(nodeAsked, KSO_NODE_system_fsSwitch_volumes);
}

// What the nested instances of two nodes are, and what their leaf holds.
MLB_ReturnStatus AnswerNested(uint32_t number, const uint64_t* a) {
    static const std::map<std::string, std::vector<std::string>> instances = {
        {"base", {"a", "b"}}, {"base a", {"1", "2"}}, {"base b", {"3"}}};
    const std::string arguments = Describe(a[3]);
    if (number == KSO_SYSCALL_GET_INSTANCE_LIST) {
        return ListInstances(*ArgumentAt<KsoListBlock>(a[5]), instances.at(arguments));
    }
    const auto* block = ArgumentAt<KsoGetBlock>(a[5]);
    EXPECT_EQ(block->length, 549u);
    memcpy(block->output, arguments.c_str(), arguments.size() + 1);
    return arguments == "base a 2" ? MLB_BUSY : MLB_OK;
}

struct NestedResults {
    explicit NestedResults(uint32_t depth) {
        const uint32_t nodes[] = {KSO_NODE_config, KSO_NODE_config_intOpts};
        const OwnedParamList arguments = Arguments({"base"});
        status = KSO_GetAllInstanceNodeResults(depth, nodes, arguments.get(), 0, nodes[1], &lists,
                                               &results, &statuses, &count);
    }
    ~NestedResults() {
        for (uint32_t i = 0; i < count; i++) {
            KSO_ParamListDestroy(lists[i]);
        }
        free(lists);
        free(results);
        free(statuses);
    }

    MLB_ReturnStatus status;
    KSO_ParamList** lists = nullptr;
    void* results = nullptr;
    uint32_t* statuses = nullptr;
    uint32_t count = 0;
};

TEST(KSO, ReadsALeafForAllNestedInstances) {
    const SyscallHost host(AnswerNested);
    const NestedResults nested(2);
    ASSERT_EQ(nested.status, MLB_OK);
    const std::vector<std::string> expected = {"base b 3", "base a 1", "base a 2"};
    ASSERT_EQ(nested.count, expected.size());
    for (uint32_t i = 0; i < nested.count; i++) {
        EXPECT_EQ(static_cast<char*>(nested.results) + i * 549, expected[i]);
        EXPECT_EQ(Describe(reinterpret_cast<uintptr_t>(KSO_ParamListGetBuf(nested.lists[i]))),
                  expected[i]);
        EXPECT_EQ(nested.statuses[i], i == 2 ? MLB_BUSY : MLB_OK);
    }
    EXPECT_EQ(NestedResults(0).status, MLB_BAD_PARAM);
}

int allocationsLeft;

TEST(KSO, RunningOutOfMemoryLeavesNothingBehind) {
    const SyscallHost host(AnswerNested);
    ksoAllocFunc = [](size_t size) { return allocationsLeft-- == 0 ? nullptr : malloc(size); };
    // The first three make the arguments.
    for (int i = 3; i == 3 || allocationsLeft < 0; i++) {
        allocationsLeft = i;
        const NestedResults nested(2);
        EXPECT_TRUE(nested.status == MLB_NO_MEMORY || nested.count == 3) << i;
    }
    ksoAllocFunc = malloc;
}

}  // namespace
