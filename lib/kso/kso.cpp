/*
 * Reads and changes numbered kernel nodes through system calls, or answers the reads from a cache.
 * The public functions check their pointers; Prepare then copies the arguments and resolves a
 * module name, and AskKernel makes the call. While ksoCacheInUse is set, reads go to the cache and
 * changes are refused. KSO_CheckSig2 compares the definitions of both sides and, if they differ,
 * loads a map of node numbers that AskKernel applies to later calls. It also initializes the
 * system calls, so it belongs before the other requests to a kernel.
 */
#include "kso/kso.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <unordered_map>

#include "base/hostType.h"
#include "base/str.h"
#include "kso/ksoCache.h"
#include "kso/ksoInt.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernel.h"
#include "system/mlbSyscall.h"

// These two are a pair: replace both together and before anything is allocated, or memory from one
// allocator reaches the release function of another.
void* (*ksoAllocFunc)(size_t) = malloc;
void (*ksoFreeFunc)(void*) = free;
const char* const KSO_DefsMD5Sum = kernelDefinitionsDigest;
std::atomic<bool> ksoCacheInUse;

namespace {

// --- Kernels whose nodes have other numbers

// Where the running kernel has the node of each signature; NULL while both number them alike.
std::atomic<const std::unordered_map<uint64_t, uint32_t>*> kernelNodes;

// Asks the kernel for its list of signatures, in which the position of a signature is its node
// number. The request itself is sent while no map exists, so the definitions node must have the
// same number on both sides. If a signature occurs twice, emplace keeps the lower number.
bool LoadKernelNodes() {
    struct Definitions {
        std::array<uint64_t, 3000> signatures;
        uint32_t count;
    };
    // 3000 signatures of 8 bytes and a count of 4 make 24004. sizeof would give 24008, because the
    // structure is padded to a multiple of 8.
    constexpr uint32_t definitionsSize = 24004;
    static_assert(ksoNodesLookupTab.size() < std::tuple_size_v<decltype(Definitions::signatures)>);
    if (kernelNodes != nullptr) {
        return true;
    }
    const auto kernel = std::make_unique<Definitions>();
    // The count comes from the kernel and bounds the loop below, so 3000 is accepted and 3001 is
    // not.
    if (KSO_Get(KSO_NODE_definitions, nullptr, kernel.get(), definitionsSize) != MLB_OK ||
        kernel->count > kernel->signatures.size()) {
        return false;
    }
    auto nodes = std::make_unique<std::unordered_map<uint64_t, uint32_t>>();
    for (uint32_t i = 0; i < kernel->count; i++) {
        nodes->emplace(kernel->signatures[i], i);
    }
    const std::unordered_map<uint64_t, uint32_t>* none = nullptr;
    // Only the first of several racing threads publishes its map; the others free theirs and still
    // succeed. A published map is never freed or changed, which lets AskKernel read it without a
    // lock.
    if (kernelNodes.compare_exchange_strong(none, nodes.get())) {
        nodes.release();
    }
    return true;
}

// --- Calls

struct Call {
    MLB_ReturnStatus status;
    int32_t module = 0;
    OwnedParamList arguments{};
};

// The arguments as the kernel takes them: a copy that holds all its strings, without the name of
// the module.
Call Prepare(uint32_t node, const KSO_ParamList* arguments) {
    const bool isModuleNode = node >= KSO_FIRST_MODULE_NODE;
    Call call = {MLB_OK};
    // The first argument of a module node names the module. It becomes the id in the call and is
    // left out of the copy: ("a", "b") turns into the id of "a" and the list ("b").
    if (isModuleNode) {
        const char* name;
        call.status = KSO_ParamListGetString(arguments, 0, &name);
        if (call.status == MLB_OK) {
            call.status = KSO_GetModuleIDForModule(name, &call.module);
        }
        if (call.status != MLB_OK) {
            return call;
        }
    }
    // A NULL list becomes an empty one, so a successful Call always has a buffer to pass on.
    call.arguments.reset(arguments == nullptr ? KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 0)
                                              : KSO_ParamListCopy(arguments, isModuleNode ? 1 : 0));
    if (call.arguments == nullptr) {
        call.status = MLB_NO_MEMORY;
    }
    return call;
}

MLB_ReturnStatus AskKernel(KsoSyscall number, KsoOperation operation, uint32_t node,
                           const Call& call, void* block) {
    const uint64_t signature = node < ksoMaxNodes ? ksoNodesLookupTab[node].signature : 0;
    uint32_t kernelNode = node;
    const auto* nodes = kernelNodes.load();
    // A node is looked up by its signature: if node 120 here has the signature that the kernel
    // lists at 118, the kernel is asked for 118. An unknown signature keeps its own number, and
    // module nodes are not translated. Failures are reported under the number used here.
    if (nodes != nullptr && node < KSO_FIRST_MODULE_NODE) {
        const auto found = nodes->find(signature);
        kernelNode = found == nodes->end() ? node : found->second;
    }
    const MLB_ReturnStatus status = Kernel_Syscall(
        number, kernelNode, call.module, signature, KSO_ParamListGetBuf(call.arguments.get()),
        KSO_ParamListUsedSize(call.arguments.get()), block);
    if (status != MLB_OK) {
        KSOKrov_CallFailed(node, call.module, operation, status);
    }
    return status;
}

MLB_ReturnStatus Get(KsoOperation operation, uint32_t node, const KSO_ParamList* arguments,
                     void* output, uint32_t length) {
    const Call call = Prepare(node, arguments);
    if (call.status != MLB_OK) {
        return call.status;
    }
    if (ksoCacheInUse) {
        return KsoCache_Get(node, call.module, call.arguments.get(), output, length);
    }
    KsoGetBlock block = {operation, output, length};
    return AskKernel(KSO_SYSCALL_GET, operation, node, call, &block);
}

MLB_ReturnStatus Set(KsoOperation operation, uint32_t node, const KSO_ParamList* arguments,
                     const void* input, uint32_t inputLength, void* output, uint32_t length) {
    const Call call = Prepare(node, arguments);
    if (call.status != MLB_OK) {
        return call.status;
    }
    // Checked after Prepare, so a bad module name is reported before the refusal.
    if (ksoCacheInUse) {
        return MLB_NOT_SUPPORTED;
    }
    KsoSetBlock block = {operation, input, inputLength, output, length};
    return AskKernel(KSO_SYSCALL_SET, operation, node, call, &block);
}

// Checks a data buffer that was written as a whole.
MLB_ReturnStatus CheckData(MLB_ReturnStatus status, KSOData* data, uint32_t capacity) {
    if (data == nullptr) {
        return status;
    }
    // The call may have overwritten the whole buffer, header included, so the caller's capacity is
    // put back even after a failure.
    data->capacity = capacity;
    // A length beyond the buffer is cleared so that no reader runs past the end: capacity 100 with
    // length 120 gives length 0 and MLB_READ_ERROR. An earlier error is kept.
    if (data->length > capacity) {
        data->length = 0;
        return status == MLB_OK ? MLB_READ_ERROR : status;
    }
    return status;
}

}  // namespace

MLB_ReturnStatus KSO_Get(uint32_t node, const KSO_ParamList* arguments, void* output,
                         uint32_t length) {
    return output == nullptr && length != 0
               ? MLB_BAD_PARAM
               : Get(KSO_OPERATION_GET, node, arguments, output, length);
}

MLB_ReturnStatus KSO_GetIntOption(const char* group, const char* name, uint32_t* value) {
    struct [[gnu::packed]] {
        uint8_t unused1[24];
        uint32_t value;
        uint8_t unused2[521];
    } option;
    // 24 + 4 + 521 bytes. Without packing, the size would be rounded up to 552.
    static_assert(sizeof option == 549);
    const OwnedParamList arguments(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 2));
    if (arguments == nullptr) {
        return MLB_NO_MEMORY;
    }
    for (const char* text : {group, name}) {
        if (const MLB_ReturnStatus status = KSO_ParamListAddString(arguments.get(), text)) {
            return status;
        }
    }
    const MLB_ReturnStatus status =
        KSO_Get(KSO_NODE_config_intOpts, arguments.get(), &option, sizeof option);
    if (status == MLB_OK) {
        *value = option.value;
    }
    return status;
}

MLB_ReturnStatus KSO_GetData(uint32_t node, const KSO_ParamList* arguments, KSOData* data) {
    if (data == nullptr) {
        return MLB_BAD_PARAM;
    }
    // Must be read before the call, which can overwrite it.
    const uint32_t capacity = data->capacity;
    return CheckData(Get(KSO_OPERATION_GET_DATA, node, arguments, data, KSOData_GetSize(data)),
                     data, capacity);
}

MLB_ReturnStatus KSO_GetDataLength(uint32_t node, const KSO_ParamList* arguments,
                                   uint32_t* length) {
    const Call call = Prepare(node, arguments);
    if (call.status != MLB_OK) {
        return call.status;
    }
    // Here the kernel's block is the caller's result itself, not a structure that points to it.
    return ksoCacheInUse ? KsoCache_GetDataLength(node, call.module, call.arguments.get(), length)
                         : AskKernel(KSO_SYSCALL_GET_DATA_LENGTH, KSO_OPERATION_GET_DATA_LENGTH,
                                     node, call, length);
}

MLB_ReturnStatus KSO_Set(uint32_t node, const KSO_ParamList* arguments, const KSO_ParamList* input,
                         void* output, uint32_t length) {
    if (output == nullptr && length != 0) {
        return MLB_BAD_PARAM;
    }
    const OwnedParamList copy(input == nullptr ? KSO_ParamListCreate(KSO_PARAM_LIST_PLAIN, 0)
                                               : KSO_ParamListCopy(input, 0));
    return copy == nullptr
               ? MLB_NO_MEMORY
               : Set(KSO_OPERATION_SET, node, arguments, KSO_ParamListGetBuf(copy.get()),
                     KSO_ParamListUsedSize(copy.get()), output, length);
}

MLB_ReturnStatus KSO_SetStruct(uint32_t node, const KSO_ParamList* arguments, const void* input,
                               uint32_t inputLength, void* output, uint32_t length) {
    return input == nullptr || (output == nullptr && length != 0)
               ? MLB_BAD_PARAM
               : Set(KSO_OPERATION_SET_STRUCT, node, arguments, input, inputLength, output, length);
}

MLB_ReturnStatus KSO_SetData(uint32_t node, const KSO_ParamList* arguments, const KSOData* input,
                             KSOData* output) {
    if (input == nullptr) {
        return MLB_BAD_PARAM;
    }
    const uint32_t capacity = output == nullptr ? 0 : output->capacity;
    return CheckData(Set(KSO_OPERATION_SET_DATA, node, arguments, input, KSOData_GetSize(input),
                         output, KSOData_GetSize(output)),
                     output, capacity);
}

MLB_ReturnStatus KSO_GetInstanceList(uint32_t node, const KSO_ParamList* arguments,
                                     KSO_ParamList* list) {
    if (list == nullptr) {
        return MLB_BAD_PARAM;
    }
    const Call call = Prepare(node, arguments);
    MLB_ReturnStatus status = call.status;
    if (status == MLB_OK && ksoCacheInUse) {
        status = KsoCache_GetInstanceList(node, call.module, call.arguments.get(), list);
    } else if (status == MLB_OK) {
        status = KsoParamListFill(list, [&](KSO_ParamListHeader* buffer, uint32_t size) {
            KsoListBlock block = {buffer, size};
            return AskKernel(KSO_SYSCALL_GET_INSTANCE_LIST, KSO_OPERATION_GET_INSTANCE_LIST, node,
                             call, &block);
        });
    }
    // The list can report more instances than it has room for: 14 with room for 10 gives
    // MLB_KSO_LIST_OVERFLOW.
    return status == MLB_OK && KSO_ParamListNumInstances(list) > KSO_ParamListAllocCount(list)
               ? MLB_KSO_LIST_OVERFLOW
               : status;
}

// For callers that want identical definitions: a kernel reached through the map counts as a
// mismatch. The map stays loaded all the same.
MLB_ReturnStatus KSO_CheckSig(char* kernelStamp, size_t size, const char** ownStamp) {
    bool usesCompatibility;
    const MLB_ReturnStatus status = KSO_CheckSig2(kernelStamp, size, ownStamp, &usesCompatibility);
    return status == MLB_OK && usesCompatibility ? MLB_CHECKSUM_MISMATCH : status;
}

MLB_ReturnStatus KSO_CheckSig2(char* kernelStamp, size_t size, const char** ownStamp,
                               bool* usesCompatibility) {
    if (kernelStamp == nullptr || ownStamp == nullptr || usesCompatibility == nullptr) {
        return MLB_BAD_PARAM;
    }
    *ownStamp = KSO_BUILD_STAMP;
    *usesCompatibility = false;
    // Set first, so that the early returns below leave readable text too.
    Str_Snprintf(kernelStamp, size, "_Unknown_");
    if (ksoCacheInUse) {
        return KsoCache_CheckSig(kernelStamp, size);
    }
    if (!HostType_OSIsMlb() && !HostType_OSIsSimulator()) {
        return MLB_FAILURE;
    }
    MlbSyscall_Init(true, nullptr, 0);
    const MLB_ReturnStatus status =
        Kernel_Syscall(KSO_SYSCALL_CHECK_DEFINITIONS, KSO_DefsMD5Sum, kernelStamp, size);
    // Ends the text even if the kernel filled the buffer; with size 0 the index would wrap.
    if (size != 0) {
        kernelStamp[size - 1] = '\0';
    }
    *usesCompatibility = status != MLB_OK && LoadKernelNodes();
    // A failed comparison becomes MLB_OK once the map is there; otherwise the kernel's own status
    // is returned.
    return *usesCompatibility ? MLB_OK : status;
}

MLB_ReturnStatus KSO_UseCache(const char* path, int32_t logLevel) {
    const MLB_ReturnStatus status = KsoCache_Init(path, logLevel);
    if (status == MLB_OK) {
        ksoCacheInUse = true;
    }
    return status;
}

MLB_ReturnStatus KSO_CacheCleanup() {
    // Cleared before the cleanup, so that new calls no longer enter the cache. Calls already
    // inside are not waited for; the caller must have ended them.
    ksoCacheInUse = false;
    return KsoCache_Cleanup();
}

uint32_t KSO_RemotePort() {
    return 0;
}

void KSOKrov_CallFailed(uint32_t, int32_t, uint32_t, MLB_ReturnStatus) {}
