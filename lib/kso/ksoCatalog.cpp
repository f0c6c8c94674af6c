/*
 * Builds two constant tables, one of nodes and one of types, from the short lists `nodes` and
 * `types`. An id is the index of its row, so a lookup needs no search. MakeNodes links each
 * described node into its parent's chain of children, and MakeTypes puts the described types at
 * the front of their table. The tables refer to each other by address: node rows and fields point
 * to type rows, and struct types point to the field arrays. Rows that the lists don't mention keep
 * filler contents, so every index within a table can be read.
 */
#include "kso/ksoCatalog.h"

#include <algorithm>
#include <string_view>

const uint16_t KSO_NODE_definitions = 1;
const uint16_t KSO_NODE_config = 2;
const uint16_t KSO_NODE_config_intOpts = 3;
const uint16_t KSO_NODE_iofilters = 4;
const uint16_t KSO_NODE_iofilters_statusDisabledEvent = 5;
const uint16_t KSO_NODE_modules = 6;
const uint16_t KSO_NODE_system = 7;
const uint16_t KSO_NODE_system_fsSwitch = 8;
const uint16_t KSO_NODE_userworld = 9;
const uint16_t KSO_NODE_userworld_cartel = 10;
const uint16_t KSO_NODE_world = 11;
const uint16_t KSO_NODE_world_name = 12;
const uint16_t KSO_NODE_resourceGroups = 1223;
const uint16_t KSO_NODE_system_fsSwitch_volumes = 1753;

namespace {

// --- Types

enum TypeId : uint32_t {
    // These values are positions in `types`, and both lists must keep the same order. For example,
    // typeHex64 is 13 and "hex64" is row 13. An entry put into only one of them would shift every
    // later type.
    typeString,
    typeChar,
    typeBool,
    typeUint8,
    typeHex8,
    typeInt16,
    typeUint16,
    typeHex16,
    typeInt32,
    typeUint32,
    typeHex32,
    typeInt64,
    typeUint64,
    typeHex64,
    typeNoOutput,
    typeNoInput,
    typeSignatures,
    typeDefinitions,
    typeFilterFailure,
    typeIntOption,
    typeVolume,
    noType = KSO_NO_TYPE,
};

// Only the address of the type row is taken, which is a constant although the table itself is
// defined further down.
constexpr KSO_Field Field(const char* name, TypeId type, uint32_t offset) {
    return {.name = name, .type = &ksoTypeDefsLookupTab[type], .typeId = type, .offset = offset};
}

constexpr KSO_Type Basic(const char* name, uint32_t size, const char* format) {
    return {.name = name, .kind = KSO_TYPE_BASIC, .size = size, .text = format};
}

// The number of fields comes from the array itself, so the two can't disagree.
template <size_t count>
constexpr KSO_Type Struct(const char* name, uint32_t size, const KSO_Field (&fields)[count]) {
    return {.name = name, .kind = KSO_TYPE_STRUCT, .size = size, .count = count, .fields = fields};
}

}  // namespace

// Only the fields that the library knows of.
const KSO_Field ksoDefinitionsFields[] = {
    Field("signatures", typeSignatures, 0),
    Field("count", typeUint32, 24000),
};
const KSO_Field ksoFilterFailureFields[] = {
    Field("filter", typeString, 0),
    Field("reason", typeString, 64),
};
const KSO_Field ksoIntOptionFields[] = {Field("current", typeInt64, 24)};
// Offsets are bytes into a packed record: fsType at 14 isn't aligned to its 4 bytes, so it must
// not be read through a plain uint32_t pointer.
const KSO_Field ksoVolumeFields[] = {
    Field("fsType", typeHex32, 14),
    Field("name", typeString, 42),
};

namespace {

// The sizes must agree with the fields: ksoSignatures has 24000 bytes, which is 3000 elements of 8
// bytes, and the 4 bytes of the count behind it make 24004 for ksoDefinitions.
constexpr KSO_Type types[] = {
    Basic("string", 1, "%s"),
    Basic("char", 1, "%c"),
    Basic("bool", 1, "%u"),
    Basic("uint8", 1, "%u"),
    Basic("hex8", 1, "0x%02x"),
    Basic("int16", 2, "%d"),
    Basic("uint16", 2, "%u"),
    Basic("hex16", 2, "0x%04x"),
    Basic("int32", 4, "%d"),
    Basic("uint32", 4, "%u"),
    Basic("hex32", 4, "0x%08x"),
    Basic("int64", 8, "%Ld"),
    Basic("uint64", 8, "%Lu"),
    Basic("hex64", 8, "0x%016Lx"),
    {.name = "noOutput", .kind = KSO_TYPE_STRUCT},
    {.name = "noInput", .kind = KSO_TYPE_STRUCT},
    {.name = "ksoSignatures",
     .kind = KSO_TYPE_ARRAY,
     .size = 24000,
     .elementType = &ksoTypeDefsLookupTab[typeHex64],
     .elementTypeId = typeHex64},
    Struct("ksoDefinitions", 24004, ksoDefinitionsFields),
    Struct("ksoFilterFailure", 508, ksoFilterFailureFields),
    Struct("ksoIntOption", 549, ksoIntOptionFields),
    Struct("ksoVolume", 1455, ksoVolumeFields),
};

// --- Nodes

enum class Instances { None, ByText, ByInteger };

// The defaults describe an inner node without instances or a value. A length other than 0 is what
// makes a node a leaf.
struct Node {
    uint32_t id;
    uint32_t parent;
    const char* name;
    Instances instances = Instances::None;
    uint32_t getLength = 0;
    TypeId getType = noType;
    uint32_t setLength = 0;
    TypeId setType = noType;
};

// Parents stand before their children.
constexpr Node nodes[] = {
    {KSO_NODE_definitions, 0, "definitions", Instances::None, 24004, typeDefinitions},
    {KSO_NODE_config, 0, "config", Instances::ByText},
    {KSO_NODE_config_intOpts, KSO_NODE_config, "intOpts", Instances::ByText, 549, typeIntOption},
    {KSO_NODE_iofilters, 0, "iofilters"},
    {KSO_NODE_iofilters_statusDisabledEvent, KSO_NODE_iofilters, "statusDisabledEvent",
     Instances::None, 0, noType, 508, typeFilterFailure},
    {KSO_NODE_modules, 0, "modules", Instances::ByText},
    {KSO_NODE_resourceGroups, 0, "resourceGroups", Instances::ByText, 8, typeUint64},
    {KSO_NODE_system, 0, "system"},
    {KSO_NODE_system_fsSwitch, KSO_NODE_system, "fsSwitch"},
    {KSO_NODE_system_fsSwitch_volumes, KSO_NODE_system_fsSwitch, "volumes", Instances::ByText, 1455,
     typeVolume},
    {KSO_NODE_userworld, 0, "userworld"},
    {KSO_NODE_userworld_cartel, KSO_NODE_userworld, "cartel", Instances::ByInteger},
    {KSO_NODE_world, 0, "world", Instances::ByInteger},
    {KSO_NODE_world_name, KSO_NODE_world, "name", Instances::None, 128, typeString},
};

constexpr const KSO_Type* TypeAt(uint32_t id) {
    return id == noType ? nullptr : &ksoTypeDefsLookupTab[id];
}

// Depends on what the node is called and holds, not on its number: the kernel may number its nodes
// otherwise.
constexpr uint64_t Signature(uint64_t parent, const Node& node) {
    // Starting from the parent's signature makes a changed name or length show in all descendants
    // too. The mixing is that of FNV-1a, except that each length goes in as one value and not byte
    // by byte.
    uint64_t hash = parent ^ 0xCBF29CE484222325;
    const auto add = [&hash](uint64_t value) { hash = (hash ^ value) * 0x100000001B3; };
    for (const char character : std::string_view(node.name)) {
        add(static_cast<uint8_t>(character));
    }
    add(node.getLength);
    add(node.setLength);
    return hash;
}

// Both links must start as KSO_NO_NODE: MakeNodes copies a parent's firstChild into its first
// child's nextSibling, which is how each chain gets its end.
constexpr KSO_NodeInfo emptyLeaf = {
    .isLeaf = 1,
    .nextSibling = KSO_NO_NODE,
    .firstChild = KSO_NO_NODE,
    .getOutputTypeId = noType,
    .setInputTypeId = noType,
    .setOutputTypeId = noType,
    .reserved = UINT32_MAX,
    .name = "unused",
};

constexpr auto MakeNodes() {
    std::array<KSO_NodeInfo, ksoNodesLookupTab.size()> table;
    table.fill(emptyLeaf);
    for (uint32_t id = 0; id < table.size(); id++) {
        table[id].id = id;
    }
    table[0].isLeaf = 0;
    table[0].name = "root";
    // The parent's signature is read here, so a child listed before its parent would be hashed
    // from the filler's signature.
    for (const Node& node : nodes) {
        KSO_NodeInfo& info = table[node.id];
        KSO_NodeInfo& parent = table[node.parent];
        info.isLeaf = node.getLength != 0 || node.setLength != 0;
        info.hasSetInput = node.setLength != 0;
        info.isInstanceNode = node.instances != Instances::None;
        info.hasIntegerKeys = node.instances == Instances::ByInteger;
        info.parent = node.parent;
        // Each child goes to the front of the chain, so siblings end up in the reverse order of
        // `nodes`: the root leads to world, then userworld, system and so on, down to definitions.
        info.nextSibling = parent.firstChild;
        parent.firstChild = node.id;
        info.getOutputLength = node.getLength;
        info.getOutputTypeId = node.getType;
        info.setInputLength = node.setLength;
        info.setInputTypeId = node.setType;
        info.signature = Signature(parent.signature, node);
        info.name = node.name;
        info.getOutputType = TypeAt(node.getType);
        info.setInputType = TypeAt(node.setType);
    }
    // Makes KSO_GetChildNodeID ask for the first node of a given module and not use firstChild.
    table[KSO_NODE_modules].isModuleNode = 1;
    // Groups are named by the number of their parent and their name.
    table[KSO_NODE_resourceGroups].instanceOptions = KSO_VARIABLE_ARGUMENTS;
    return table;
}

constexpr auto MakeTypes() {
    std::array<KSO_Type, ksoTypeDefsLookupTab.size()> table;
    table.fill({.name = "unused", .kind = KSO_TYPE_STRUCT});
    std::copy(std::begin(types), std::end(types), table.begin());
    return table;
}

}  // namespace

// constinit demands that the tables are finished at compile time, so code that runs during static
// initialization can already read them. It also turns a node id outside the table into a compile
// error.
constinit const std::array<KSO_NodeInfo, 2839> ksoNodesLookupTab = MakeNodes();
constinit const std::array<KSO_Type, 1646> ksoTypeDefsLookupTab = MakeTypes();
const uint32_t ksoMaxNodes = ksoNodesLookupTab.size();
const uint32_t ksoMaxTypeDefs = ksoTypeDefsLookupTab.size();
