/*
 * Finds node records and walks the node tree. Ids below KSO_FIRST_MODULE_NODE are answered from
 * the built-in table, while higher ones come from the cache file or the kernel, as ksoCacheInUse
 * tells, and are copied to the heap. Child lists, searches by name and paths all rest on
 * KSO_NodeInfoLookup. Each record found goes back through KSO_NodeInfoRelease, which tells by the
 * id whether there is anything to free.
 */
#include "kso/ksoNode.h"

#include "kso/ksoCache.h"
#include "kso/ksoInt.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernel.h"

namespace {

// Visits the children of a node until `visit` returns FALSE. It may take the record that it gets.
template <typename Visit>
MLB_ReturnStatus VisitChildren(const KSO_NodeInfo& parent, int32_t module, Visit visit) {
    // Modules describe their own nodes: the siblings could form a circle.
    constexpr uint32_t mostChildren = 0x2000;
    // When a module's first node can't be found, this is KSO_NO_NODE, so the walk ends with MLB_OK
    // as if there were no children.
    uint32_t child = KSO_GetChildNodeID(&parent, module);
    for (uint32_t i = 0; child != KSO_NO_NODE; i++) {
        OwnedNodeInfo info;
        const MLB_ReturnStatus status =
            i == mostChildren ? MLB_LIMIT_EXCEEDED : KsoLookupNode(child, module, &info);
        if (status != MLB_OK) {
            return status;
        }
        // Must be read before the visit, which may take the record and leave `info` empty.
        child = info->nextSibling;
        if (!visit(info)) {
            break;
        }
    }
    return MLB_OK;
}

}  // namespace

MLB_ReturnStatus KsoLookupNode(uint32_t node, int32_t module, OwnedNodeInfo* info) {
    const KSO_NodeInfo* found;
    const MLB_ReturnStatus status = KSO_NodeInfoLookup(node, module, &found);
    // The old record is freed only after the lookup, and a failed lookup leaves `info` empty.
    info->reset(found);
    return status;
}

MLB_ReturnStatus KSO_NodeInfoLookup(uint32_t node, int32_t module, const KSO_NodeInfo** info) {
    *info = nullptr;
    // The module plays no part here, and the caller gets the table row itself, not a copy.
    if (node < KSO_FIRST_MODULE_NODE) {
        if (node >= ksoMaxNodes) {
            return MLB_BAD_PARAM;
        }
        *info = &ksoNodesLookupTab[node];
        return MLB_OK;
    }
    KsoOwned<KSO_NodeInfo> found = KsoAllocZeroed<KSO_NodeInfo>();
    if (found == nullptr) {
        return MLB_NO_MEMORY;
    }
    char name[ksoNameSize] = {};
    const MLB_ReturnStatus status =
        ksoCacheInUse
            ? KsoCache_NodeInfoLookup(node, module, found.get(), name, sizeof name)
            : Kernel_Syscall(KSO_SYSCALL_NODE_INFO, node, module, found.get(), name, sizeof name);
    if (status != MLB_OK) {
        return status;
    }
    // The source may have filled the whole buffer without a NUL, and KsoCopyText needs one.
    name[sizeof name - 1] = '\0';
    // KSO_NodeInfoRelease frees by this id, so it must be the requested one whatever the source
    // wrote.
    found->id = node;
    found->name = KsoCopyText(name);
    // Addresses from outside this process would mean nothing here; only the type ids are kept.
    found->getOutputType = nullptr;
    found->setInputType = nullptr;
    found->setOutputType = nullptr;
    if (found->name == nullptr) {
        return MLB_NO_MEMORY;
    }
    *info = found.release();
    return MLB_OK;
}

void KSO_NodeInfoRelease(const KSO_NodeInfo* info) {
    if (info != nullptr && info->id >= KSO_FIRST_MODULE_NODE) {
        KsoDeleter()(info->name);
        KsoDeleter()(info);
    }
}

uint32_t KSO_GetEffectiveNodeID(uint32_t node) {
    return node >= KSO_FIRST_MODULE_NODE ? node - KSO_FIRST_MODULE_NODE : node;
}

bool KSO_NodeExists(uint32_t node, int32_t module) {
    if (ksoCacheInUse) {
        return KsoCache_NodeExists(node, module);
    }
    return KSO_GetEffectiveNodeID(node) <
           (node < KSO_FIRST_MODULE_NODE ? ksoMaxNodes : KSO_GetMaxNodes(module));
}

uint32_t KSO_GetMaxNodes(int32_t module) {
    uint32_t count = 0;
    // A failed call counts as no nodes, so KSO_NodeExists then denies every node of that module.
    return Kernel_Syscall(KSO_SYSCALL_MAX_NODES, module, &count) == MLB_OK ? count : 0;
}

MLB_ReturnStatus KSO_GetNumChildren(uint32_t node, uint32_t* count) {
    return KSO_GetNumChildrenInt(node, 0, count);
}

MLB_ReturnStatus KSO_GetNumChildrenInt(uint32_t node, int32_t module, uint32_t* count) {
    *count = 0;
    OwnedNodeInfo info;
    const MLB_ReturnStatus status = KsoLookupNode(node, module, &info);
    return status != MLB_OK ? status : VisitChildren(*info, module, [count](OwnedNodeInfo&) {
        ++*count;
        return true;
    });
}

MLB_ReturnStatus KSO_GetChildren(uint32_t node, uint32_t* children, uint32_t capacity) {
    return KSO_GetChildrenInt(node, 0, children, capacity);
}

MLB_ReturnStatus KSO_GetChildrenInt(uint32_t node, int32_t module, uint32_t* children,
                                    uint32_t capacity) {
    OwnedNodeInfo info;
    MLB_ReturnStatus status = KsoLookupNode(node, module, &info);
    // A leaf is refused, but a capacity of 0 succeeds with nothing written.
    if (status != MLB_OK || info->isLeaf || capacity == 0) {
        return status == MLB_OK && info->isLeaf ? MLB_BAD_PARAM : status;
    }
    uint32_t count = 0;
    status = VisitChildren(*info, module, [&](const OwnedNodeInfo& child) {
        children[count++] = child->id;
        return count < capacity;
    });
    // The end mark is written only if there is room: 3 children in a buffer of 5 set entry 3 and
    // leave entry 4 alone, while a buffer of 3 gets no mark.
    if (status == MLB_OK && count < capacity) {
        children[count] = KSO_NO_NODE;
    }
    return status;
}

MLB_ReturnStatus KSO_GetChildrenAlloc(uint32_t node, uint32_t** children, uint32_t* count) {
    return KSO_LookupChildren(node, 0, children, count);
}

MLB_ReturnStatus KSO_LookupChildren(uint32_t node, int32_t module, uint32_t** children,
                                    uint32_t* count) {
    *children = nullptr;
    MLB_ReturnStatus status = KSO_GetNumChildrenInt(node, module, count);
    // A built-in leaf ends here with MLB_OK and NULL, unlike in KSO_GetChildrenInt, which refuses
    // it.
    if (status != MLB_OK || *count == 0) {
        return status;
    }
    // Holds exactly the counted ids, so callers must go by the count and not look for KSO_NO_NODE
    // at the end.
    KsoOwned<uint32_t> ids = KsoAllocZeroed<uint32_t>(*count * sizeof(uint32_t));
    if (ids == nullptr) {
        return MLB_NO_MEMORY;
    }
    status = KSO_GetChildrenInt(node, module, ids.get(), *count);
    if (status == MLB_OK) {
        *children = ids.release();
    }
    return status;
}

void KSO_FreeChildren(uint32_t* children) {
    ksoFreeFunc(children);
}

uint32_t KSO_GetChildNodeID(const KSO_NodeInfo* info, int32_t module) {
    if (!info->isModuleNode) {
        return info->firstChild;
    }
    uint32_t node = KSO_NO_NODE;
    const MLB_ReturnStatus status = ksoCacheInUse
                                        ? KsoCache_GetModFirstNodeID(module, &node)
                                        : Kernel_Syscall(KSO_SYSCALL_FIRST_NODE, module, &node);
    return status == MLB_OK ? node : KSO_NO_NODE;
}

// Takes the first child whose name matches exactly, upper and lower case included. The caller owns
// the record and gives it back with KSO_NodeInfoRelease.
MLB_ReturnStatus KSO_ChildNodeLookup(const KSO_NodeInfo* parent, int32_t module, const char* name,
                                     const KSO_NodeInfo** info) {
    *info = nullptr;
    const MLB_ReturnStatus status =
        VisitChildren(*parent, module, [name, info](OwnedNodeInfo& child) {
            if (strcmp(child->name, name) != 0) {
                return true;
            }
            *info = child.release();
            return false;
        });
    return status == MLB_OK && *info == nullptr ? MLB_NOT_FOUND : status;
}

char* KSO_GetNodePath(uint32_t node, int32_t module) {
    // Parents could form a circle.
    constexpr size_t longestPath = 4096;
    OwnedNodeInfo info;
    if (KsoLookupNode(node, module, &info) != MLB_OK) {
        return nullptr;
    }
    std::string path = info->name;
    // Stops below the root, whose name isn't part of the path. For KSO_NODE_config_intOpts the
    // path grows from "intOpts" to "config_intOpts", and the prefix is put before it at the end.
    while (info->parent != 0 && info->parent != KSO_FIRST_MODULE_NODE) {
        // Each step adds at least the underscore, so a circle of parents reaches this limit sooner
        // or later.
        if (path.size() > longestPath) {
            return nullptr;
        }
        if (KsoLookupNode(info->parent, module, &info) != MLB_OK) {
            // When an ancestor can't be found, the part gathered so far is returned without the
            // prefix.
            return KsoCopyText(path.c_str());
        }
        path = info->name + ("_" + path);
    }
    return KsoCopyText(((module != 0 ? "KSO_MODULE_NODE_" : "KSO_NODE_") + path).c_str());
}

void KSO_FreeNodePath(char* path) {
    ksoFreeFunc(path);
}

MLB_ReturnStatus KSO_GetModuleIDForModule(const char* name, int32_t* module) {
    *module = KSO_NO_MODULE;
    return ksoCacheInUse ? KsoCache_GetModuleID(name, module)
                         : Kernel_Syscall(KSO_SYSCALL_MODULE_BY_NAME, name, module);
}

// Gives 0 for a node that isn't a module node, and KSO_NO_MODULE when the instance isn't a string
// or names no module that can be found.
int32_t KSO_GetModuleID(const KSO_NodeInfo* info, const KSO_Param* instance) {
    if (!info->isModuleNode) {
        return 0;
    }
    int32_t module;
    return instance->type == KSO_PARAM_STRING &&
                   KSO_GetModuleIDForModule(KSO_ParamGetString(instance), &module) == MLB_OK
               ? module
               : KSO_NO_MODULE;
}
