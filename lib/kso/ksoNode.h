// What the hypervisor kernel's sys-info interface consists of: a tree of nodes, and the types of
// their values.
//
// The library knows the kernel's own nodes (ksoCatalog.h). Those of loadable kernel modules have
// ids from 5000 up, belong to a module id, and are described by the kernel or by the cache file.
// All functions may be called from any thread. Node records, types, texts and arrays that a
// function hands out are released with the function named beside it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kso/ksoParamList.h"
#include "system/mlbStatus.h"

constexpr uint32_t KSO_FIRST_MODULE_NODE = 5000;  // also the root of each module's nodes
constexpr uint32_t KSO_NO_NODE = UINT32_MAX;
constexpr uint32_t KSO_NO_TYPE = UINT32_MAX;
constexpr int32_t KSO_NO_MODULE = -1;

// A call may name more instances than there are instance nodes on the path.
constexpr uint8_t KSO_VARIABLE_ARGUMENTS = 1;

enum KSO_TypeKind : uint32_t {
    KSO_TYPE_BASIC = 0,
    KSO_TYPE_ARRAY = 1,
    KSO_TYPE_STRUCT = 2,
    KSO_TYPE_ENUM = 3,
};

struct KSO_Type;

struct KSO_Field {
    const char* name;
    const KSO_Type* type;
    uint32_t typeId;
    uint32_t offset;
    const char* description;  // NULL for none
};

struct KSO_Element {
    const char* name;
    int64_t value;
    const char* description;  // NULL for none
};

struct KSO_Type {
    const char* name;
    uint32_t kind;
    uint32_t size;
    const char* text;  // the printf format of a basic type, else a description or NULL
    union {
        uint32_t count;  // of fields or elements
        const KSO_Type* elementType;
    };
    union {
        const KSO_Field* fields;
        const KSO_Element* elements;
        uint32_t elementTypeId;
    };
    uint32_t attribute;  // of an enumeration
};

// Also the form in which the kernel and the cache file describe a node.
struct [[gnu::packed]] KSO_NodeInfo {
    uint32_t id;
    uint8_t isLeaf;  // has a value
    uint8_t hasSetInput;
    uint8_t hasVariableLength;
    uint8_t isInstanceNode;
    uint8_t isModuleNode;     // its instances are the kernel's modules
    uint8_t instanceOptions;  // KSO_VARIABLE_ARGUMENTS or 0
    uint8_t hasIntegerKeys;   // names its instances by numbers, not by texts
    uint32_t parent;          // 0 and 5000 are roots
    uint32_t nextSibling;
    uint32_t firstChild;
    uint32_t getOutputLength;
    uint32_t getOutputTypeId;
    uint32_t setInputLength;
    uint32_t setInputTypeId;
    uint32_t setOutputLength;
    uint32_t setOutputTypeId;
    uint32_t reserved;
    uint64_t signature;  // of the node's definition; the kernel refuses calls with another one
    const char* name;
    const KSO_Type* getOutputType;  // these three are NULL for the nodes of modules
    const KSO_Type* setInputType;
    const KSO_Type* setOutputType;
};
static_assert(sizeof(KSO_NodeInfo) == 91 && offsetof(KSO_NodeInfo, signature) == 51);

extern "C" {

// Module 0 stands for the kernel's own nodes.
MLB_ReturnStatus KSO_NodeInfoLookup(uint32_t node, int32_t module, const KSO_NodeInfo** info);
void KSO_NodeInfoRelease(const KSO_NodeInfo* info);
// The place of a node among those of its module.
uint32_t KSO_GetEffectiveNodeID(uint32_t node);
bool KSO_NodeExists(uint32_t node, int32_t module);
uint32_t KSO_GetMaxNodes(int32_t module);

MLB_ReturnStatus KSO_GetNumChildren(uint32_t node, uint32_t* count);
MLB_ReturnStatus KSO_GetNumChildrenInt(uint32_t node, int32_t module, uint32_t* count);
// KSO_NO_NODE follows the last child when there is room for it.
MLB_ReturnStatus KSO_GetChildren(uint32_t node, uint32_t* children, uint32_t capacity);
MLB_ReturnStatus KSO_GetChildrenInt(uint32_t node, int32_t module, uint32_t* children,
                                    uint32_t capacity);
// New arrays, released with KSO_FreeChildren; NULL when there are no children.
MLB_ReturnStatus KSO_GetChildrenAlloc(uint32_t node, uint32_t** children, uint32_t* count);
MLB_ReturnStatus KSO_LookupChildren(uint32_t node, int32_t module, uint32_t** children,
                                    uint32_t* count);
void KSO_FreeChildren(uint32_t* children);
// The first child, or KSO_NO_NODE.
uint32_t KSO_GetChildNodeID(const KSO_NodeInfo* info, int32_t module);
// The record is released with KSO_NodeInfoRelease.
MLB_ReturnStatus KSO_ChildNodeLookup(const KSO_NodeInfo* parent, int32_t module, const char* name,
                                     const KSO_NodeInfo** info);

// "KSO_NODE_system_fsSwitch", released with KSO_FreeNodePath; NULL when the node is unknown.
char* KSO_GetNodePath(uint32_t node, int32_t module);
void KSO_FreeNodePath(char* path);

// KSO_NO_MODULE when there is no such module.
MLB_ReturnStatus KSO_GetModuleIDForModule(const char* name, int32_t* module);
// The module that an instance of the module node stands for; 0 for all other nodes.
int32_t KSO_GetModuleID(const KSO_NodeInfo* info, const KSO_Param* instance);

// NULL for a node without such a type. Released with KSO_ReleaseType.
MLB_ReturnStatus KSO_LookupInputType(uint32_t node, int32_t module, const KSO_Type** type);
MLB_ReturnStatus KSO_LookupOutputTypeOfGet(uint32_t node, int32_t module, const KSO_Type** type);
MLB_ReturnStatus KSO_LookupOutputTypeOfSet(uint32_t node, int32_t module, const KSO_Type** type);
void KSO_ReleaseType(const KSO_Type* type);
}
