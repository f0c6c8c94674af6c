// Lists of instances whose number isn't known beforehand.
#include <algorithm>
#include <vector>

#include "kso/ksoInt.h"

namespace {

// 32 MiB, the most that one instance list may take; KSO_SetMaxHeapAllocation can only choose less.
constexpr uint32_t mostHeap = 0x2000000;
std::atomic<uint32_t> heapLimit{mostHeap};

// The bytes for the strings of one instance.
MLB_ReturnStatus FindStringSpace(uint32_t node, const KSO_ParamList* arguments, uint64_t* space) {
    constexpr uint64_t usualSpace = 128;
    int32_t module = 0;
    MLB_ReturnStatus status = MLB_OK;
    // A module's nodes need the module id, which is found from the module name in the first
    // argument. Other nodes are looked up with module 0.
    if (node >= KSO_FIRST_MODULE_NODE) {
        const char* name;
        status = KSO_ParamListGetString(arguments, 0, &name);
        if (status == MLB_OK) {
            status = KSO_GetModuleIDForModule(name, &module);
        }
    }
    OwnedNodeInfo info;
    if (status == MLB_OK) {
        status = KsoLookupNode(node, module, &info);
    }
    if (status == MLB_OK) {
        *space = info->isInstanceNode && info->hasIntegerKeys ? 0 : usualSpace;
    }
    return status;
}

// Computed in 64 bits, so that a large count exceeds the limit and doesn't wrap around to a small
// size.
uint64_t SizeWithoutStrings(uint64_t count) {
    return sizeof(KSO_ParamListHeader) + count * sizeof(KSO_Param);
}

// The instances of one last instance node, and the arguments that led to them.
struct Branch {
    OwnedParamList arguments;
    OwnedParamList instances;
};

// Walks down the instance nodes, depth first. The arguments are left as they were.
MLB_ReturnStatus CollectBranches(const uint32_t* node, const uint32_t* lastNode,
                                 KSO_ParamList* arguments, std::vector<Branch>* branches) {
    // At the last node this stores the instances with a copy of the arguments. Above it, each
    // instance is appended in turn, the next level is walked and the instance is removed again.
    KSO_ParamList* list;
    MLB_ReturnStatus status = KSO_GetInstanceListAlloc(*node, arguments, &list);
    // Owned at once, so that every return frees it. The call sets the list to NULL before it can
    // fail.
    OwnedParamList instances(list);
    if (status == MLB_OK && node == lastNode) {
        // The copy is needed because the callers go on changing `arguments` after this returns.
        OwnedParamList copy(KSO_ParamListCopy(arguments, 0));
        status = copy == nullptr ? MLB_NO_MEMORY : MLB_OK;
        branches->push_back({std::move(copy), std::move(instances)});
        return status;
    }
    for (uint32_t i = 0; status == MLB_OK && i < KSO_ParamListUsedCount(list); i++) {
        status = KsoParamListAppend(arguments, *KSO_ParamListGetParam(list, i));
        if (status == MLB_OK) {
            status = CollectBranches(node + 1, lastNode, arguments, branches);
            // Runs even when the deeper call failed, which is what keeps the promise that the
            // arguments are left as they were.
            KSO_ParamListRemoveLastParam(arguments);
        }
    }
    return status;
}

// The arguments for each instance, beginning with the branch that was found last.
MLB_ReturnStatus CombineArguments(const std::vector<Branch>& branches,
                                  std::vector<OwnedParamList>* combinations) {
    // Only the branches are reversed, not the instances in them: if x led to 1 and 2, and then y
    // to 3, the result is y 3, x 1, x 2.
    for (auto branch = branches.rbegin(); branch != branches.rend(); ++branch) {
        const KSO_ParamList* instances = branch->instances.get();
        for (uint32_t i = 0; i < KSO_ParamListUsedCount(instances); i++) {
            combinations->emplace_back(KSO_ParamListCopy(branch->arguments.get(), 0));
            const MLB_ReturnStatus status =
                combinations->back() == nullptr
                    ? MLB_NO_MEMORY
                    : KsoParamListAppend(combinations->back().get(),
                                         *KSO_ParamListGetParam(instances, i));
            if (status != MLB_OK) {
                return status;
            }
        }
    }
    return MLB_OK;
}

// A new instance list with the same parameters.
OwnedParamList CopyAsInstances(const KSO_ParamList* arguments) {
    // The walk appends to its list and removes from it again, so it works on this copy and not on
    // the caller's arguments. A failed append gives NULL, never a partial list.
    OwnedParamList copy(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 0));
    for (uint32_t i = 0; copy != nullptr && i < KSO_ParamListUsedCount(arguments); i++) {
        if (KsoParamListAppend(copy.get(), *KSO_ParamListGetParam(arguments, i)) != MLB_OK) {
            copy = nullptr;
        }
    }
    return copy;
}

}  // namespace

MLB_ReturnStatus KSO_GetInstanceListAlloc(uint32_t node, const KSO_ParamList* arguments,
                                          KSO_ParamList** list) {
    return KSO_GetInstanceListAllocHint(node, arguments, 0, list);
}

// Guesses a size, asks for the list and tries again with more room for instances or for strings,
// depending on which ran out. Each failed buffer is freed before the next is made. On success the
// caller owns the list; on failure it gets NULL.
MLB_ReturnStatus KSO_GetInstanceListAllocHint(uint32_t node, const KSO_ParamList* arguments,
                                              uint32_t expected, KSO_ParamList** list) {
    if (list == nullptr) {
        return MLB_BAD_PARAM;
    }
    *list = nullptr;
    uint64_t stringSpace;
    MLB_ReturnStatus status = FindStringSpace(node, arguments, &stringSpace);
    if (status != MLB_OK) {
        return status;
    }
    constexpr uint32_t usualCount = 10;
    uint64_t count = expected == 0 ? usualCount : expected;
    uint64_t lastCount = count;
    uint64_t lastSize = 0;
    while (true) {
        const uint64_t limit = heapLimit;
        // A larger count that breaks the limit falls back to the previous one. If the limit was
        // lowered meanwhile, even that may not fit, and the search ends.
        if (SizeWithoutStrings(count) > limit) {
            count = lastCount;
        }
        if (SizeWithoutStrings(count) > limit) {
            return MLB_LIMIT_EXCEEDED;
        }
        // Shares out what the limit leaves after the parameters: with 1000 bytes left for 10
        // instances, each gets 100 and not the usual 128.
        stringSpace = std::min(stringSpace, (limit - SizeWithoutStrings(count)) / count);
        const uint64_t size = SizeWithoutStrings(count) + stringSpace * count;
        // The same size as last time means that nothing could grow, so another attempt would only
        // repeat the failure. This also ends the loop for integer keys, whose string space of 0
        // stays 0 when doubled.
        if (size == lastSize) {
            return MLB_LIMIT_EXCEEDED;
        }
        lastCount = count;
        lastSize = size;
        OwnedParamList instances(KSO_ParamListCreateAndAllocateParams(
            KSO_PARAM_LIST_INSTANCES, static_cast<uint32_t>(count),
            static_cast<uint32_t>(stringSpace * count)));
        if (instances == nullptr) {
            return MLB_NO_MEMORY;
        }
        status = KSO_GetInstanceList(node, arguments, instances.get());
        if (status == MLB_OK) {
            *list = instances.release();
            return MLB_OK;
        }
        if (status == MLB_KSO_LIST_OVERFLOW) {
            // Adds some room for instances that appear before the next attempt: 40 found gives 45,
            // and 200 found gives 210.
            const uint64_t found = KSO_ParamListNumInstances(instances.get());
            count = found + (found > 99 ? found / 20 : 5);
            if (count <= lastCount) {
                return MLB_LIMIT_EXCEEDED;
            }
        } else if (status == MLB_NO_MEMORY_RETRY && stringSpace < KSO_MAX_STRING_SIZE) {
            stringSpace = std::min<uint64_t>(stringSpace * 2, KSO_MAX_STRING_SIZE);
        } else {
            return status == MLB_NO_MEMORY_RETRY ? MLB_LIMIT_EXCEEDED : status;
        }
    }
}

void KSO_SetMaxHeapAllocation(uint32_t bytes) {
    // Values outside the range are ignored, not clamped, and the earlier limit stays.
    if (bytes != 0 && bytes < mostHeap) {
        heapLimit = bytes;
    }
}

// Finds all combinations of instances below the given nodes, then reads the leaf once for each.
// The three arrays run in parallel: entry i of each belongs to the same combination.
MLB_ReturnStatus KSO_GetAllInstanceNodeResults(uint32_t depth, const uint32_t* instanceNodes,
                                               const KSO_ParamList* arguments, int32_t module,
                                               uint32_t leaf, KSO_ParamList*** lists,
                                               void** results, uint32_t** statuses,
                                               uint32_t* count) {
    if (depth == 0 || instanceNodes == nullptr || lists == nullptr || results == nullptr ||
        statuses == nullptr || count == nullptr) {
        return MLB_BAD_PARAM;
    }
    *lists = nullptr;
    *results = nullptr;
    *statuses = nullptr;
    *count = 0;
    const OwnedParamList working = CopyAsInstances(arguments);
    std::vector<Branch> branches;
    std::vector<OwnedParamList> combinations;
    MLB_ReturnStatus status =
        working == nullptr
            ? MLB_NO_MEMORY
            : CollectBranches(instanceNodes, instanceNodes + depth - 1, working.get(), &branches);
    if (status == MLB_OK) {
        status = CombineArguments(branches, &combinations);
    }
    // Finding no instances is no error: the caller gets MLB_OK, a count of 0 and NULL arrays.
    if (status != MLB_OK || combinations.empty()) {
        return status;
    }

    const uint32_t length =
        module == 0 && leaf < ksoMaxNodes ? ksoNodesLookupTab[leaf].getOutputLength : 0;
    // Asks for at least one byte, since an allocation of 0 bytes may return NULL and would look
    // like a lack of memory.
    auto values = KsoAllocZeroed<char>(std::max<size_t>(combinations.size() * length, 1));
    auto valueStatuses = KsoAllocZeroed<uint32_t>(combinations.size() * sizeof(uint32_t));
    auto valueArguments =
        KsoAllocZeroed<KSO_ParamList*>(combinations.size() * sizeof(KSO_ParamList*));
    if (values == nullptr || valueStatuses == nullptr || valueArguments == nullptr) {
        return MLB_NO_MEMORY;
    }
    // A failed read doesn't stop the others; its status is stored beside it. Values lie `length`
    // bytes apart, so with 128 bytes each the third begins at 256.
    for (size_t i = 0; i < combinations.size(); i++) {
        valueStatuses.get()[i] =
            KSO_Get(leaf, combinations[i].get(), values.get() + i * length, length);
        // From here on the list is a bare pointer that nothing frees, so no early return may come
        // before the arrays are handed over.
        valueArguments.get()[i] = combinations[i].release();
    }
    *lists = valueArguments.release();
    *results = values.release();
    *statuses = valueStatuses.release();
    *count = static_cast<uint32_t>(combinations.size());
    return MLB_OK;
}
