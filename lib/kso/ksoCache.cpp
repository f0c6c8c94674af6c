/*
 * Answers sys-info queries from the mapped recording instead of the kernel. A query finds its node
 * by module and effective id, checks the node's kind, its signature and the arguments against the
 * node's description, and then walks the chain of recorded calls for one with equal arguments,
 * whose status and data become the answer. Offsets taken from the file are checked against its
 * bounds before anything is read there. The functions only read the shared state that
 * KsoCache_Init sets up, so that call must have succeeded first; until then the lookups find no
 * module.
 */
#include "kso/ksoCache.h"

#include <cstring>
#include <string_view>

#include "base/str.h"
#include "kso/ksoCacheInt.h"
#include "kso/ksoInt.h"

namespace {

// How the two kinds of calls are named in messages.
struct CallKind {
    const char* function;
    const char* nodeCheck;
    const char* nodeKind;
    const char* records;
};
// CheckNode and CheckArguments compare the address of a call's kind with these two objects. Pass
// them on by reference: a copy would match neither, and the test for a leaf or an instance node
// would be skipped.
constexpr CallKind getCall = {"KsoCache_Get", "KsoCacheCheckValidLeaf", "leaf", "GET"};
constexpr CallKind listCall = {"KsoCache_GetInstanceList", "KsoCacheCheckValidInstanceNode",
                               "instance", "LIST"};

// --- Finding nodes

struct Located {
    const KsoCacheNode* node = nullptr;  // NULL when it wasn't recorded, as the next
    // Also NULL for a recorded node whose record has no description, so it needs a test of its
    // own.
    const KSO_NodeInfo* info = nullptr;
};

// Searches the modules one by one, then indexes the arrays of the one found. On failure `located`
// keeps its defaults, which lets callers drop the status and test the pointers for NULL.
MLB_ReturnStatus Locate(uint32_t node, int32_t module, Located* located) {
    const KsoCacheModule* entry = cacheModuleList;
    while (entry != nullptr && entry->header->id != module) {
        entry = entry->next;
    }
    if (entry == nullptr) {
        return MLB_NOT_FOUND;
    }
    // Both arrays have indexSize entries: with 10 of them, the indexes 0 to 9 pass and 10 is
    // refused.
    const uint32_t index = KSO_GetEffectiveNodeID(node);
    if (index >= entry->header->indexSize) {
        return MLB_BAD_PARAM;
    }
    *located = {entry->nodes[index], entry->infos[index]};
    return MLB_OK;
}

// What the library knows of a node, or NULL: of its own catalogue, or of a module's node that the
// file describes.
const KSO_NodeInfo* InfoOf(uint32_t node, int32_t module) {
    // For these ids the library's own table answers whatever the module. A file recorded with
    // other definitions therefore shows up in CheckNode, where the recorded signature differs from
    // the one in the table.
    if (node < KSO_FIRST_MODULE_NODE) {
        return node < ksoMaxNodes ? &ksoNodesLookupTab[node] : nullptr;
    }
    Located located;
    Locate(node, module, &located);
    return located.info;
}

// --- Checking calls

// The arguments must name an instance for each instance node on the path; a list call leaves out
// the node itself.
MLB_ReturnStatus CheckArguments(const CallKind& kind, uint32_t node, int32_t module,
                                const KSO_ParamList* arguments) {
    constexpr const char* name = "KsoCacheVerifyInstanceArgs";
    constexpr uint32_t deepest = 0x10000;  // parents could form a circle
    if (KSO_ParamListGetType(arguments) != KSO_PARAM_LIST_INSTANCES) {
        KsoCacheReport(0, name, "expecting instance list");
        return MLB_BAD_PARAM_TYPE;
    }
    // Arguments are used up from the last to the first, because the walk goes from the node up to
    // the root. For a leaf below two instance nodes and the arguments (a, b), the nearer instance
    // node is matched with b and the outer one with a, which leaves 0.
    const auto given = static_cast<int32_t>(KSO_ParamListUsedCount(arguments));
    int32_t left = given;
    bool isNumberFixed = true;
    uint32_t depth = 0;
    for (uint32_t ancestor = node; ancestor != 0 && ancestor != KSO_FIRST_MODULE_NODE; depth++) {
        // After 65536 steps the lookup is replaced by NULL, so a circle of parents ends with
        // MLB_BAD_PARAM instead of looping forever.
        const KSO_NodeInfo* info = depth == deepest ? nullptr : InfoOf(ancestor, module);
        if (info == nullptr) {
            return MLB_BAD_PARAM;
        }
        // One node on the path with this option is enough to allow surplus arguments. Too few are
        // refused in any case, by the test of `left` below.
        isNumberFixed &= (info->instanceOptions & KSO_VARIABLE_ARGUMENTS) == 0;
        if (info->isInstanceNode && !(depth == 0 && &kind == &listCall)) {
            if (left == 0) {
                KsoCacheReport(1, name, "Got %d args, expecting more\n", given);
                return MLB_BAD_PARAM_COUNT;
            }
            left--;
            const bool isInteger =
                KSO_ParamListGetParam(arguments, static_cast<uint32_t>(left))->type ==
                KSO_PARAM_INT;
            if (isInteger != (info->hasIntegerKeys != 0)) {
                KsoCacheReport(1, name, "Arg %d is type %d, expecting type %d\n", left, isInteger,
                               info->hasIntegerKeys);
                return MLB_BAD_PARAM_TYPE;
            }
        }
        ancestor = info->parent;
    }
    // The arguments still left are the surplus. With 3 given and 2 instance nodes on the path, 1
    // is left and the message says that 3 - 1 = 2 were expected.
    if (left != 0 && isNumberFixed) {
        KsoCacheReport(1, name, "Expecting %d args, got %d args\n", given - left, given);
        return MLB_BAD_PARAM_COUNT;
    }
    return MLB_OK;
}

// Checks the kind of the node first, then the signature and last the arguments, since their check
// relies on a description that fits the recording. `signature` is the one stored in the node's
// record.
MLB_ReturnStatus CheckNode(const CallKind& kind, uint32_t node, int32_t module, uint64_t signature,
                           const KSO_ParamList* arguments) {
    const KSO_NodeInfo* info = InfoOf(node, module);
    const auto id = static_cast<int32_t>(node);
    if (info == nullptr) {
        return MLB_BAD_PARAM;
    }
    if (&kind == &getCall && !info->isLeaf) {
        KsoCacheReport(1, kind.nodeCheck, "Node %d isn't a leaf\n", id);
        return MLB_IS_A_DIRECTORY;
    }
    if (&kind == &listCall && !info->isInstanceNode) {
        KsoCacheReport(1, kind.nodeCheck, "Node %d is not an instance node", id);
        return MLB_NOT_FOUND;
    }
    const uint64_t known = info->signature;
    if (signature != known) {
        KsoCacheReport(1, kind.nodeCheck, "KSO iface mismatch on node %d, client=%#lx server=%#lx",
                       id, signature, known);
        return MLB_CHECKSUM_MISMATCH;
    }
    return CheckArguments(kind, node, module, arguments);
}

// The record of a node that can be asked in this way.
MLB_ReturnStatus FindNode(const CallKind& kind, uint32_t node, int32_t module,
                          const KSO_ParamList* arguments, const KsoCacheNode** found) {
    if (!initialized) {
        return MLB_NOT_INITIALIZED;
    }
    const auto id = static_cast<int32_t>(node);
    Located located;
    // An unknown module and an id beyond the index both become MLB_NOT_FOUND here, whatever Locate
    // returned.
    if (Locate(node, module, &located) != MLB_OK) {
        KsoCacheReport(1, kind.function, "Invalid node %d\n", id);
        return MLB_NOT_FOUND;
    }
    // The id lies within the module's index, but the file has no record for it.
    if (located.node == nullptr) {
        return MLB_BAD_PARAM;
    }
    *found = located.node;
    const MLB_ReturnStatus status =
        CheckNode(kind, node, module, located.node->signature, arguments);
    if (status != MLB_OK) {
        KsoCacheReport(0, kind.function, "Node %d failed validation checks for %s node\n", id,
                       kind.nodeKind);
    }
    // `found` is already set when a check fails, so callers must go by the status.
    return status;
}

// --- Finding recorded calls

// A string's address is that of its place in the file.
bool ReadParam(uint32_t offset, KSO_Param* param) {
    // The record is copied because a string parameter gets a new `value` below, and the file is
    // mapped read-only.
    const void* record = KsoCacheBytes(offset, sizeof *param);
    if (record == nullptr) {
        return false;
    }
    memcpy(param, record, sizeof *param);
    if (param->type == KSO_PARAM_STRING) {
        // The stored offset counts from the start of the file. With the file's address as the
        // base, base and offset together lead to the text, and the next line makes sure that all
        // its bytes lie within the file.
        param->value = reinterpret_cast<uintptr_t>(mmapOffset);
        return KsoCacheBytes(param->offset, param->length) != nullptr;
    }
    return param->type == KSO_PARAM_INT;
}

// Tells through `areEqual` whether the chain of recorded arguments equals the caller's list; the
// status only reports damage. The chain leads from the last argument to the first, so the list is
// read backwards too.
MLB_ReturnStatus CompareArguments(uint32_t recorded, const KSO_ParamList* arguments,
                                  bool* areEqual) {
    *areEqual = false;
    // The caller's count limits the walk, so a chain that runs in a circle still ends.
    for (uint32_t i = KSO_ParamListUsedCount(arguments); i != 0; i--) {
        // The recorded call has fewer arguments than the caller gave. That is a mismatch and no
        // error, so the search can go on with the next call.
        if (recorded == 0) {
            return MLB_OK;
        }
        const auto* argument = KsoCacheRecord<KsoCacheArgument>(recorded);
        KSO_Param param;
        if (argument == nullptr || !ReadParam(argument->param, &param)) {
            return MLB_READ_ERROR;
        }
        if (!KSO_ParamCompare(KSO_ParamListGetParam(arguments, i - 1), &param)) {
            return MLB_OK;
        }
        recorded = argument->previous;
    }
    *areEqual = recorded == 0;
    return MLB_OK;
}

// The call that was recorded with these arguments; returns its recorded status.
template <typename Record>
MLB_ReturnStatus FindCall(const CallKind& kind, uint32_t node, uint32_t offset, uint32_t count,
                          const KSO_ParamList* arguments, const Record** call) {
    *call = nullptr;
    // The node passed all checks but has no call of this kind in the file, which is told apart
    // from arguments that weren't recorded.
    if (count == 0) {
        KsoCacheReport(0, kind.function,
                       "WARNING: Possibly corrupted cache file: no %s calls for node %d\n",
                       kind.records, static_cast<int32_t>(node));
        return MLB_READ_ERROR;
    }
    // The count ends the walk, not an offset of 0, so a circle of `next` offsets can't hold it up.
    // ReadNodes has limited the count by the size of the file.
    for (; count != 0; count--) {
        const auto* record = KsoCacheRecord<Record>(offset);
        if (record == nullptr) {
            return MLB_READ_ERROR;
        }
        bool areEqual;
        const MLB_ReturnStatus status = CompareArguments(record->arguments, arguments, &areEqual);
        if (status != MLB_OK) {
            return status;
        }
        if (areEqual) {
            *call = record;
            // May be an error, if the kernel refused the call during the recording. The caller
            // then gets the same refusal, and `call` is set all the same.
            return record->status;
        }
        offset = record->next;
    }
    // The node was recorded, but not with these arguments.
    return MLB_BAD_PARAM;
}

// Each instance goes to the front, so the list ends up in the reverse order of the chain: the
// records c, b, a give the list a, b, c.
MLB_ReturnStatus AddInstance(uint32_t offset, KSO_ParamList* list) {
    KSO_Param param;
    if (!ReadParam(offset, &param)) {
        return MLB_READ_ERROR;
    }
    if (param.type == KSO_PARAM_INT) {
        return KSO_ParamListAddIntAtFront(list, param.value);
    }
    const char* text = KSO_ParamGetString(&param);
    // The list takes a terminated string, so a zero byte must lie within the recorded length.
    // "abc" with its terminator has length 4 and is found to be 3 long, which is accepted; four
    // letters without one give 4 and are refused.
    return Str_Strlen(text, param.length) == param.length
               ? MLB_READ_ERROR
               : KSO_ParamListAddStringAtFront(list, text);
}

// --- Types

bool ReadText(uint64_t offset, std::string* text) {
    // Offset 0 stands for no text. It counts as success and leaves `text` as it was.
    if (offset == 0) {
        return true;
    }
    const auto* start = static_cast<const char*>(KsoCacheBytes(offset, 1));
    if (start == nullptr) {
        return false;
    }
    // The text may reach up to the main header at most. If no zero byte is found before it, the
    // length equals the room and the text is refused.
    const auto room = static_cast<size_t>(reinterpret_cast<const char*>(mainCacheHeader) - start);
    const size_t length = Str_Strlen(start, room);
    text->assign(start, length);
    return length != room;
}

// Types are named by their offsets.
class CachedTypes final : public KsoTypeSource {
public:
    MLB_ReturnStatus GetType(uint64_t type, Type* answer) override {
        const auto* record = KsoCacheRecord<KsoCacheType>(type);
        if (record == nullptr || !ReadText(record->name, &answer->name) ||
            !ReadText(record->text, &answer->text)) {
            return MLB_READ_ERROR;
        }
        answer->kind = record->kind;
        answer->size = record->size;
        // Two members of the record have a double meaning. Both readings are filled in without a
        // look at the kind, so whoever uses the answer must pick the one that fits the kind.
        answer->count = static_cast<uint32_t>(record->countOrElementType);
        answer->attribute = record->attribute;
        answer->elementType = record->countOrElementType;
        answer->elementTypeId = static_cast<uint32_t>(record->partsOrElementTypeId);
        return MLB_OK;
    }

    MLB_ReturnStatus GetField(uint64_t type, uint32_t index, Field* answer) override {
        // The record of the type itself isn't checked again in Part, so GetType must have
        // succeeded for this type before its fields or elements are read.
        const auto* record = Part<KsoCacheField>(type, index);
        if (record == nullptr || !ReadText(record->name, &answer->name) ||
            !ReadText(record->description, &answer->description)) {
            return MLB_READ_ERROR;
        }
        answer->type = record->type;
        answer->typeId = record->typeId;
        answer->offset = record->offset;
        return MLB_OK;
    }

    MLB_ReturnStatus GetElement(uint64_t type, uint32_t index, Element* answer) override {
        const auto* record = Part<KsoCacheElement>(type, index);
        if (record == nullptr || !ReadText(record->name, &answer->name) ||
            !ReadText(record->description, &answer->description)) {
            return MLB_READ_ERROR;
        }
        answer->value = record->value;
        return MLB_OK;
    }

private:
    template <typename Record>
    static const Record* Part(uint64_t type, uint32_t index) {
        // Fields and elements lie one after another from this offset, unlike the calls and
        // instances, which are chained.
        const uint64_t first = KsoCacheRecord<KsoCacheType>(type)->partsOrElementTypeId;
        // Checks everything from the first part through the wanted one: index 2 needs the bytes of
        // three records. The index is widened before 1 is added, so the largest one can't wrap to
        // 0.
        const auto* parts = static_cast<const Record*>(
            KsoCacheBytes(first, (uint64_t{index} + 1) * sizeof(Record)));
        return parts == nullptr ? nullptr : parts + index;
    }
};

}  // namespace

MLB_ReturnStatus KsoCache_Get(uint32_t node, int32_t module, const KSO_ParamList* arguments,
                              void* output, uint32_t length) {
    const KsoCacheNode* record;
    MLB_ReturnStatus status = FindNode(getCall, node, module, arguments, &record);
    if (status != MLB_OK) {
        return status;
    }
    // Compared before any data is copied, so exactly the recorded number of bytes is written to
    // `output`.
    if (record->getLength != length) {
        KsoCacheReport(1, getCall.function, "Data length mismatch for get on node %d (%d,%d)\n",
                       static_cast<int32_t>(node), static_cast<int32_t>(record->getLength),
                       static_cast<int32_t>(length));
        return MLB_KSO_DATA_LENGTH_MISMATCH;
    }
    const KsoCacheGet* call;
    status = FindCall(getCall, node, record->firstGet, record->gets, arguments, &call);
    // A recorded refusal has no data to copy. With length 0 `output` isn't touched either.
    if (status != MLB_OK || length == 0) {
        return status;
    }
    const void* data = KsoCacheBytes(call->data, length);
    if (data == nullptr) {
        return MLB_READ_ERROR;
    }
    memcpy(output, data, length);
    return MLB_OK;
}

MLB_ReturnStatus KsoCache_GetInstanceList(uint32_t node, int32_t module,
                                          const KSO_ParamList* arguments, KSO_ParamList* list) {
    constexpr const char* fillName = "KsoCacheCreateKsoInstanceList";
    const KsoCacheNode* record;
    MLB_ReturnStatus status = FindNode(listCall, node, module, arguments, &record);
    if (status != MLB_OK) {
        return status;
    }
    const KsoCacheList* call;
    status = FindCall(listCall, node, record->firstList, record->lists, arguments, &call);
    if (status != MLB_OK) {
        return status;
    }
    // Only reports the shortage and goes on. The status comes from adding the instances below.
    if (KSO_ParamListAllocCount(list) < call->instances) {
        KsoCacheReport(1, fillName, "List too small (%d vs %d)",
                       static_cast<int32_t>(KSO_ParamListAllocCount(list)),
                       static_cast<int32_t>(call->instances));
    }
    uint32_t offset = call->firstInstance;
    // Stops at the first failure; the instances added before it stay in the list.
    for (uint32_t i = 0; i < call->instances; i++) {
        const auto* instance = KsoCacheRecord<KsoCacheInstance>(offset);
        status = instance == nullptr ? MLB_READ_ERROR : AddInstance(instance->param, list);
        if (status != MLB_OK) {
            KsoCacheReport(0, fillName, "Failed to add param to list: %#x", status);
            return status;
        }
        offset = instance->next;
    }
    return MLB_OK;
}

// True also for a recorded node without a description, for which KsoCache_NodeInfoLookup fails.
// False for an unknown module.
bool KsoCache_NodeExists(uint32_t node, int32_t module) {
    Located located;
    Locate(node, module, &located);
    return located.node != nullptr;
}

// Takes the description from the file even for nodes of the library's own catalogue, so it shows
// the node as it was recorded.
MLB_ReturnStatus KsoCache_NodeInfoLookup(uint32_t node, int32_t module, KSO_NodeInfo* info,
                                         char* name, size_t nameSize) {
    Located located;
    const MLB_ReturnStatus status = Locate(node, module, &located);
    if (status != MLB_OK) {
        return status;
    }
    if (located.info == nullptr) {
        return MLB_BAD_PARAM;
    }
    std::string text;
    // Here `name` holds an offset into the file, not an address. The text is read before anything
    // is written, so a failure leaves the caller's record and buffer alone.
    if (!ReadText(reinterpret_cast<uintptr_t>(located.info->name), &text)) {
        return MLB_READ_ERROR;
    }
    // Copies just the members that lie before `name`; the rest of the caller's record keeps its
    // content.
    memcpy(info, located.info, offsetof(KSO_NodeInfo, name));
    Str_Snprintf(name, nameSize, "%s", text.c_str());
    return MLB_OK;
}

MLB_ReturnStatus KsoCache_LookupOutputType(uint32_t node, int32_t module, const KSO_Type** type) {
    *type = nullptr;
    Located located;
    const MLB_ReturnStatus status = Locate(node, module, &located);
    if (status != MLB_OK) {
        return status;
    }
    if (located.info == nullptr) {
        return MLB_BAD_PARAM;
    }
    // An offset in the file as well, which CachedTypes takes as the name of the type. 0 means that
    // the node has no type, which is a success with NULL.
    const auto offset = reinterpret_cast<uintptr_t>(located.info->getOutputType);
    CachedTypes types;
    return offset == 0 ? MLB_OK : KsoBuildType(types, offset, type);
}

MLB_ReturnStatus KsoCache_GetModuleID(const char* name, int32_t* module) {
    *module = KSO_NO_MODULE;
    // The list holds the modules in the reverse order of the file, so of several matches the one
    // latest in the file wins. Asking for "net" also finds a module called "netcore".
    for (const KsoCacheModule* entry = cacheModuleList; entry != nullptr; entry = entry->next) {
        const char* recorded = entry->header->name;
        // The name may fill all 32 bytes without a terminator, so its length is measured within
        // the array.
        if (std::string_view(recorded, Str_Strlen(recorded, sizeof entry->header->name))
                .starts_with(name)) {
            *module = entry->header->id;
            return MLB_OK;
        }
    }
    return MLB_NOT_FOUND;
}

MLB_ReturnStatus KsoCache_GetModFirstNodeID(int32_t module, uint32_t* node) {
    // The root of a module's nodes has the same id in each module, so the module decides which
    // description is found. Its first child is the answer.
    const KSO_NodeInfo* root = InfoOf(KSO_FIRST_MODULE_NODE, module);
    if (root == nullptr) {
        return MLB_NOT_FOUND;
    }
    *node = root->firstChild;
    return MLB_OK;
}

MLB_ReturnStatus KsoCache_CheckSig(char* stamp, size_t size) {
    if (!initialized) {
        return MLB_NOT_INITIALIZED;
    }
    if (size < sizeof mainCacheHeader->stamp) {
        return MLB_BAD_PARAM;
    }
    const char* recorded = mainCacheHeader->stamp;
    // Copies 20 characters at most, which leaves room for the terminator in a buffer of 21. This
    // comes before the comparison, so the caller gets the date even when the definitions differ.
    Str_Strncpy(stamp, size, recorded, sizeof mainCacheHeader->stamp - 1);
    const char* digest = mainCacheHeader->digest;
    return std::string_view(digest, Str_Strlen(digest, sizeof mainCacheHeader->digest)) ==
                   KSO_DefsMD5Sum
               ? MLB_OK
               : MLB_FAILURE;
}

MLB_ReturnStatus KsoCache_Set(uint32_t, int32_t, const KSO_ParamList*, const KSO_ParamList*, void*,
                              uint32_t) {
    return MLB_NOT_SUPPORTED;
}

MLB_ReturnStatus KsoCache_SetStructData(uint32_t, int32_t, const KSO_ParamList*, const void*,
                                        uint32_t, void*, uint32_t) {
    return MLB_NOT_SUPPORTED;
}

MLB_ReturnStatus KsoCache_GetDataLength(uint32_t, int32_t, const KSO_ParamList*, uint32_t*) {
    return MLB_NOT_SUPPORTED;
}
