#include "kso/ksoNode.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "kso/ksoInt.h"
#include "kso/ksoKernelInt.h"
#include "support/syscallHost.h"

namespace {

std::string PathOf(uint32_t node, int32_t module) {
    char* path = KSO_GetNodePath(node, module);
    const std::string text = path == nullptr ? "none" : path;
    KSO_FreeNodePath(path);
    return text;
}

TEST(KSONode, EveryNodeIsCalledByItsPath) {
#define NODE(name) \
    { name, #name }
    const struct {
        uint16_t node;
        const char* path;
    } nodes[] = {
        NODE(KSO_NODE_definitions),
        NODE(KSO_NODE_config),
        NODE(KSO_NODE_config_intOpts),
        NODE(KSO_NODE_iofilters),
        NODE(KSO_NODE_iofilters_statusDisabledEvent),
        NODE(KSO_NODE_modules),
        NODE(KSO_NODE_resourceGroups),
        NODE(KSO_NODE_system),
        NODE(KSO_NODE_system_fsSwitch),
        NODE(KSO_NODE_system_fsSwitch_volumes),
        NODE(KSO_NODE_userworld),
        NODE(KSO_NODE_userworld_cartel),
        NODE(KSO_NODE_world),
        NODE(KSO_NODE_world_name),
    };
#undef NODE
    for (const auto& entry : nodes) {
        EXPECT_EQ(PathOf(entry.node, 0), entry.path);
    }
    EXPECT_EQ(PathOf(ksoMaxNodes, 0), "none");
    EXPECT_EQ(KSO_GetEffectiveNodeID(4999), 4999u);
    EXPECT_EQ(KSO_GetEffectiveNodeID(5000), 0u);
}

TEST(KSONode, TheTreeLeadsToItsNodes) {
    const KSO_NodeInfo* root;
    ASSERT_EQ(KSO_NodeInfoLookup(0, 0, &root), MLB_OK);
    EXPECT_STREQ(root->name, "root");
    const KSO_NodeInfo* child;
    ASSERT_EQ(KSO_ChildNodeLookup(root, 0, "system", &child), MLB_OK);
    EXPECT_EQ(child->id, KSO_NODE_system);
    EXPECT_EQ(KSO_ChildNodeLookup(root, 0, "volumes", &child), MLB_NOT_FOUND);
    EXPECT_EQ(child, nullptr);

    uint32_t* children;
    uint32_t count;
    ASSERT_EQ(KSO_GetChildrenAlloc(0, &children, &count), MLB_OK);
    EXPECT_EQ(count, 8u);
    uint32_t room[10] = {};
    EXPECT_EQ(KSO_GetChildren(0, room, 10), MLB_OK);
    EXPECT_EQ(memcmp(room, children, count * sizeof *children), 0);
    EXPECT_EQ(room[8], KSO_NO_NODE);
    EXPECT_EQ(room[9], 0u);
    EXPECT_EQ(KSO_GetChildren(0, room, 0), MLB_OK);
    EXPECT_EQ(KSO_GetChildren(KSO_NODE_world_name, room, 10), MLB_BAD_PARAM);
    KSO_FreeChildren(children);
}

TEST(KSONode, KnownTypesDescribeTheValues) {
    for (uint32_t node = 0; node < ksoMaxNodes; node++) {
        const KSO_Type* type;
        ASSERT_EQ(KSO_LookupOutputTypeOfGet(node, 0, &type), MLB_OK);
        if (type != nullptr && type->kind == KSO_TYPE_STRUCT) {
            EXPECT_EQ(type->size, ksoNodesLookupTab[node].getOutputLength);
            for (uint32_t i = 0; i < type->count; i++) {
                EXPECT_LE(type->fields[i].offset + type->fields[i].type->size, type->size);
            }
        }
        KSO_ReleaseType(type);
    }
    const KSO_Type* type;
    EXPECT_EQ(KSO_LookupInputType(KSO_NODE_iofilters_statusDisabledEvent, 0, &type), MLB_OK);
    EXPECT_EQ(type->size, 508u);
    EXPECT_EQ(KSO_LookupInputType(4000, 0, &type), MLB_BAD_PARAM);
}

// A kernel module with a root, the leaf 5001 and the branch 5002, whose child is 5003.
MLB_ReturnStatus DescribeNode(const uint64_t* a) {
    const struct {
        const char* name;
        uint32_t parent, next, child;
    } nodes[] = {{"root", 5000, KSO_NO_NODE, 5001},
                 {"stats", 5000, 5002, KSO_NO_NODE},
                 {"ports", 5000, KSO_NO_NODE, 5003},
                 {"state", 5002, KSO_NO_NODE, KSO_NO_NODE}};
    const uint64_t index = a[0] - 5000;
    if (index >= std::size(nodes) || a[1] != 7) {
        return MLB_NOT_FOUND;
    }
    auto* info = ArgumentAt<KSO_NodeInfo>(a[2]);
    info->parent = nodes[index].parent;
    info->nextSibling = nodes[index].next;
    info->firstChild = nodes[index].child;
    info->getOutputTypeId = 1;
    info->setInputTypeId = KSO_NO_TYPE;
    info->name = ArgumentAt<char>(1);
    strcpy(ArgumentAt<char>(a[3]), nodes[index].name);
    return MLB_OK;
}

TEST(KSONode, ModulesDescribeTheirNodes) {
    const SyscallHost host([](uint32_t number, const uint64_t* a) -> MLB_ReturnStatus {
        switch (number) {
            case KSO_SYSCALL_MODULE_BY_NAME:
                *ArgumentAt<uint32_t>(a[1]) = 7;
                return strcmp(ArgumentAt<char>(a[0]), "driver") == 0 ? MLB_OK : MLB_NOT_FOUND;
            case KSO_SYSCALL_FIRST_NODE:
                *ArgumentAt<uint32_t>(a[1]) = 5000;
                return MLB_OK;
            case KSO_SYSCALL_MAX_NODES:
                *ArgumentAt<uint32_t>(a[1]) = 4;
                return MLB_OK;
            default:
                return DescribeNode(a);
        }
    });
    KSO_Param name = {};
    KSO_ParamSetString(&name, "driver");
    const KSO_NodeInfo& modules = ksoNodesLookupTab[KSO_NODE_modules];
    const int32_t module = KSO_GetModuleID(&modules, &name);
    EXPECT_EQ(module, 7);
    KSO_ParamFreeString(&name);
    EXPECT_EQ(KSO_GetModuleID(&modules, &name), KSO_NO_MODULE);
    EXPECT_EQ(KSO_GetModuleID(&ksoNodesLookupTab[0], &name), 0);

    EXPECT_EQ(KSO_GetChildNodeID(&modules, module), 5000u);
    EXPECT_EQ(PathOf(5003, module), "KSO_MODULE_NODE_ports_state");
    uint32_t children[3];
    EXPECT_EQ(KSO_GetChildrenInt(5000, module, children, 3), MLB_OK);
    EXPECT_EQ(children[1], 5002u);
    EXPECT_EQ(children[2], KSO_NO_NODE);
    EXPECT_TRUE(KSO_NodeExists(5003, module));
    EXPECT_FALSE(KSO_NodeExists(5004, module));
    const KSO_NodeInfo* info;
    EXPECT_EQ(KSO_NodeInfoLookup(5004, module, &info), MLB_NOT_FOUND);
    EXPECT_EQ(info, nullptr);
}

TEST(KSONode, CirclesOfNodesEnd) {
    const SyscallHost host([](uint32_t, const uint64_t* a) -> MLB_ReturnStatus {
        auto* info = ArgumentAt<KSO_NodeInfo>(a[2]);
        info->parent = 5002;
        info->nextSibling = 5001;
        info->firstChild = 5001;
        memset(ArgumentAt<char>(a[3]), 'x', a[4]);
        return MLB_OK;
    });
    uint32_t count;
    EXPECT_EQ(KSO_GetNumChildrenInt(5000, 1, &count), MLB_LIMIT_EXCEEDED);
    EXPECT_EQ(PathOf(5001, 1), "none");
}

// Type 1 is a structure with an enumeration and an array of structures of type 4.
MLB_ReturnStatus DescribeType(uint32_t number, const uint64_t* a, uint32_t innermost) {
    const KsoTypeAnswer types[] = {{KSO_TYPE_BASIC, 4, 0, 0},
                                   {KSO_TYPE_STRUCT, 12, 2, 0},
                                   {KSO_TYPE_ENUM, 4, 2, 1},
                                   {KSO_TYPE_ARRAY, 8, 4, 0},
                                   {KSO_TYPE_STRUCT, 4, 1, 0}};
    const auto setText = [](const KsoTextBlock& block, const std::string& text) {
        memcpy(block.text, text.c_str(), text.size() + 1);
    };
    const std::string index = std::to_string(a[2]);
    switch (number) {
        case KSO_SYSCALL_NODE_INFO:
            return DescribeNode(a);
        case KSO_SYSCALL_TYPE:
            *ArgumentAt<KsoTypeAnswer>(a[2]) = types[a[1]];
            setText({ArgumentAt<char>(a[3]), 0}, "type" + std::to_string(a[1]));
            setText(*ArgumentAt<KsoTextBlock>(a[5]), a[1] == 0 ? "%u" : "");
            return MLB_OK;
        case KSO_SYSCALL_FIELD:
            *ArgumentAt<uint32_t>(a[3]) = a[1] == 4 ? innermost : static_cast<uint32_t>(a[2] + 2);
            *ArgumentAt<uint32_t>(a[4]) = static_cast<uint32_t>(a[2] * 4);
            setText(ArgumentAt<KsoFieldBlock>(a[5])->name, "field" + index);
            setText(ArgumentAt<KsoFieldBlock>(a[5])->description, "about" + index);
            return MLB_OK;
        default:
            *ArgumentAt<int64_t>(a[3]) = -static_cast<int64_t>(a[2]);
            setText({ArgumentAt<char>(a[4]), 0}, "element" + index);
            return MLB_OK;
    }
}

int allocationsLeft;

TEST(KSONode, RunningOutOfMemoryLeavesNothingOfAType) {
    const SyscallHost host(
        [](uint32_t number, const uint64_t* a) { return DescribeType(number, a, 0); });
    ksoAllocFunc = [](size_t size) { return allocationsLeft-- == 0 ? nullptr : malloc(size); };
    const KSO_Type* type = nullptr;
    for (int i = 0; type == nullptr; i++) {
        allocationsLeft = i;
        const MLB_ReturnStatus status = KSO_LookupOutputTypeOfGet(5001, 7, &type);
        EXPECT_EQ(status, type == nullptr ? MLB_NO_MEMORY : MLB_OK);
    }
    KSO_ReleaseType(type);
    ksoAllocFunc = malloc;
}

TEST(KSONode, ModulesDescribeTheirTypes) {
    uint32_t innermost = 0;
    const SyscallHost host([&innermost](uint32_t number, const uint64_t* a) {
        return DescribeType(number, a, innermost);
    });
    const KSO_Type* type;
    ASSERT_EQ(KSO_LookupOutputTypeOfGet(5001, 7, &type), MLB_OK);
    ASSERT_EQ(type->count, 2u);
    EXPECT_STREQ(type->name, "type1");
    EXPECT_EQ(type->text, nullptr);
    EXPECT_STREQ(type->fields[1].description, "about1");
    EXPECT_EQ(type->fields[1].offset, 4u);
    const KSO_Type* enumeration = type->fields[0].type;
    EXPECT_EQ(enumeration->attribute, 1u);
    ASSERT_EQ(enumeration->count, 2u);
    EXPECT_STREQ(enumeration->elements[1].name, "element1");
    EXPECT_EQ(enumeration->elements[1].value, -1);
    const KSO_Type* array = type->fields[1].type;
    EXPECT_EQ(array->elementTypeId, 4u);
    EXPECT_STREQ(array->elementType->fields[0].type->text, "%u");
    KSO_ReleaseType(type);
    EXPECT_EQ(KSO_LookupInputType(5001, 7, &type), MLB_OK);
    EXPECT_EQ(type, nullptr);

    // A type that holds itself, once and twice over.
    for (const uint32_t self : {4, 1}) {
        innermost = self;
        EXPECT_EQ(KSO_LookupOutputTypeOfGet(5001, 7, &type), MLB_LIMIT_EXCEEDED);
        EXPECT_EQ(type, nullptr);
    }
}

}  // namespace
