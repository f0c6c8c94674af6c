// The create types and what each of them can do.
#include <strings.h>

#include <initializer_list>

#include "disk/diskLibConvertInt.h"
#include "disk/diskLibInt.h"

namespace {

enum Property : uint32_t {
    legacy = 1 << 0,
    child = 1 << 1,  // may be one
    sparse = 1 << 2,
    growable = 1 << 3,
    ownsExtents = 1 << 4,  // they are deleted with the disk
    monolithic = 1 << 5,
    flat = 1 << 6,
    garn = 1 << 7,
    raw = 1 << 8,
    wipable = 1 << 9,
    wipableAsChild = 1 << 10,
    legacyCID = 1 << 11,
    parent = 1 << 12,  // may be one
    trackable = 1 << 13,
    nested = 1 << 14,
    hostedSparse = 1 << 15,
    preZero = 1 << 16,
    digest = 1 << 17,
    filters = 1 << 18,
    bulkCombine = 1 << 19,
};

struct CreateType {
    const char* name;
    uint32_t properties;
};

constexpr CreateType createTypes[] = {
    {nullptr, 0},
    {"custom", wipable | wipableAsChild | parent | digest | filters},
    {"monolithicSparse", child | sparse | growable | ownsExtents | monolithic | wipable |
                             wipableAsChild | parent | trackable | nested | hostedSparse | digest |
                             filters},
    {"monolithicFlat",
     growable | ownsExtents | monolithic | flat | parent | trackable | nested | digest | filters},
    {"legacySparse", legacy | child | sparse | ownsExtents | wipable | parent | digest | filters},
    {"legacyPlain", legacy | ownsExtents | flat | legacyCID | parent | digest | filters},
    {"legacySafeRaw", legacy | raw | legacyCID | parent},
    {"twoGbMaxExtentSparse", child | sparse | growable | ownsExtents | wipable | wipableAsChild |
                                 parent | trackable | nested | hostedSparse | digest | filters},
    {"twoGbMaxExtentFlat",
     growable | ownsExtents | flat | parent | trackable | nested | digest | filters},
    {"fullDevice", raw | parent | trackable},
    {"partitionedDevice", raw | parent | trackable},
    {"garn",
     growable | ownsExtents | monolithic | garn | parent | trackable | preZero | digest | filters},
    {"garnSparse", child | sparse | ownsExtents | monolithic | garn | parent | trackable | preZero |
                       digest | filters},
    {"garnLegacy", legacy | ownsExtents | garn | parent | preZero | digest | filters},
    {"garnLegacySparse",
     legacy | child | sparse | ownsExtents | garn | parent | preZero | digest | filters},
    {nullptr, legacy | ownsExtents | garn | raw | parent | filters},
    {"garnRawDeviceMap", ownsExtents | garn | raw | parent | trackable | filters},
    {"garnPassthroughRawDeviceMap", ownsExtents | garn | raw},
    {nullptr, 0},
    {"garnRaw", garn | raw},
    {"vpcFlat", ownsExtents | monolithic | flat | parent | digest | filters},
    {"vpcSparse", child | sparse | ownsExtents | monolithic | parent | digest | filters},
    {"streamOptimized", child | sparse | ownsExtents | monolithic | wipable | wipableAsChild |
                            parent | trackable | hostedSparse | digest | filters},
    {"parallels", child | ownsExtents | flat | parent | digest | filters},
    {"plugin", parent | digest | filters},
    {nullptr, 0},
    {"seSparse", child | sparse | ownsExtents | monolithic | garn | wipable | wipableAsChild |
                     parent | trackable | digest | filters},
    {"brelSparse", child | sparse | ownsExtents | monolithic | garn | parent | trackable | digest |
                       filters | bulkCombine},
    {"vhdx", child | sparse | ownsExtents | monolithic | parent | digest | filters},
};
static_assert(std::size(createTypes) == DISKLIB_CREATE_INVALID);

bool Has(DiskLibCreateType type, Property property) {
    return type < std::size(createTypes) && (createTypes[type].properties & property) != 0;
}

}  // namespace

DiskLibCreateType DiskLibStr2CreateType(const char* name) {
    for (uint32_t type = 0; type < std::size(createTypes); type++) {
        if (createTypes[type].name != nullptr && strcasecmp(createTypes[type].name, name) == 0) {
            return type;
        }
    }
    DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Unknown disk create type '%s'", name);
    return DISKLIB_CREATE_INVALID;
}

const char* DiskLibCreateTypeStr(DiskLibCreateType type) {
    return type < std::size(createTypes) ? createTypes[type].name : nullptr;
}

const char* DiskLib_CreateTypeStr(DiskLibCreateType type) {
    return type < std::size(createTypes) ? createTypes[type].name : "INVALID";
}

bool DiskLib_IsLegacy(DiskLibCreateType type) {
    return Has(type, legacy);
}

bool DiskLib_AllowedAsChild(DiskLibCreateType type) {
    return Has(type, child);
}

bool DiskLib_IsSparse(DiskLibCreateType type) {
    return Has(type, sparse);
}

bool DiskLib_IsGrowable(DiskLibCreateType type) {
    return Has(type, growable);
}

bool DiskLib_DeleteExtentsOnUnlink(DiskLibCreateType type) {
    return Has(type, ownsExtents);
}

bool DiskLib_IsMonolithic(DiskLibCreateType type) {
    return Has(type, monolithic);
}

bool DiskLib_IsFlat(DiskLibCreateType type) {
    return Has(type, flat);
}

bool DiskLib_IsGarn(DiskLibCreateType type) {
    return Has(type, garn);
}

bool DiskLib_IsRaw(DiskLibCreateType type) {
    return Has(type, raw);
}

bool DiskLib_IsWipable(DiskLibCreateType type) {
    return Has(type, wipable);
}

bool DiskLib_IsWipableAsChild(DiskLibCreateType type) {
    return Has(type, wipableAsChild);
}

bool DiskLib_UseLegacyCID(DiskLibCreateType type) {
    return Has(type, legacyCID);
}

bool DiskLib_AllowedAsParent(DiskLibCreateType type) {
    return Has(type, parent);
}

bool DiskLib_IsTrackable(DiskLibCreateType type) {
    return Has(type, trackable);
}

bool DiskLib_SupportVmIsAVm(DiskLibCreateType type) {
    return Has(type, nested);
}

bool DiskLib_HostedSparseOnly(DiskLibCreateType type) {
    return Has(type, hostedSparse);
}

bool DiskLib_SupportPreZero(DiskLibCreateType type) {
    return Has(type, preZero);
}

bool DiskLib_SupportDigest(DiskLibCreateType type) {
    return Has(type, digest);
}

bool DiskLib_CanFilter(DiskLibCreateType type) {
    return Has(type, filters);
}

bool DiskLib_CanBulkCombine(DiskLibCreateType type) {
    return Has(type, bulkCombine);
}

bool DiskLib_AllowedAsChildOf(DiskLibCreateType childType, DiskLibCreateType parentType) {
    switch (childType) {
        case DISKLIB_CREATE_SE_SPARSE:
            return parentType == DISKLIB_CREATE_GARN || parentType == DISKLIB_CREATE_GARN_RDM ||
                   parentType == DISKLIB_CREATE_SE_SPARSE;
        case DISKLIB_CREATE_BREL_SPARSE:
            return parentType == DISKLIB_CREATE_GARN || parentType == DISKLIB_CREATE_BREL_SPARSE;
        default:
            return parentType != DISKLIB_CREATE_SE_SPARSE &&
                   parentType != DISKLIB_CREATE_BREL_SPARSE && DiskLib_AllowedAsChild(childType);
    }
}
