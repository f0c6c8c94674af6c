// Recorded answers of the hypervisor kernel's sys-info interface, read from a file.
//
// The file is checked where it is read: a damaged one gives an error. Initialise and clean up while
// no other thread uses the cache; between the two, all queries may run on any thread. Messages go
// to standard error, the more of them the higher the log level.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kso/ksoNode.h"
#include "kso/ksoParamList.h"
#include "system/mlbStatus.h"

// The last bytes of the file.
struct [[gnu::packed]] KsoCacheMainHeader {
    int32_t modules;
    char stamp[21];   // when the recorded kernel was built
    char digest[33];  // of the sys-info definitions
    uint8_t unused[4];
    uint32_t firstModule;  // these and all other offsets count from the start of the file
};
static_assert(sizeof(KsoCacheMainHeader) == 66);

struct [[gnu::packed]] KsoCacheModuleHeader {
    int32_t id;
    char name[32];
    uint32_t nodes;
    uint32_t indexSize;  // one more than the largest effective node id
    uint32_t firstNode;
    uint32_t next;
};
static_assert(sizeof(KsoCacheModuleHeader) == 52);

struct [[gnu::packed]] KsoCacheNode {
    uint32_t effectiveId;
    uint64_t signature;
    uint32_t firstList;
    uint32_t lists;
    uint32_t firstGet;
    uint32_t gets;
    uint32_t getLength;
    uint32_t info;
    uint32_t next;
};
static_assert(sizeof(KsoCacheNode) == 40);

// A module of the file; both arrays are indexed by the effective node id and hold NULL for nodes
// that weren't recorded.
struct KsoCacheModule {
    KsoCacheModule* next;
    const KsoCacheModuleHeader* header;
    const KsoCacheNode** nodes;
    const KSO_NodeInfo** infos;  // with offsets in place of addresses
};

extern "C" {

MLB_ReturnStatus KsoCache_Init(const char* path, int32_t logLevel);
MLB_ReturnStatus KsoCache_Cleanup();

MLB_ReturnStatus KsoCache_Get(uint32_t node, int32_t module, const KSO_ParamList* arguments,
                              void* output, uint32_t length);
MLB_ReturnStatus KsoCache_GetInstanceList(uint32_t node, int32_t module,
                                          const KSO_ParamList* arguments, KSO_ParamList* list);

bool KsoCache_NodeExists(uint32_t node, int32_t module);
// Fills the record up to its signature. The name is cut to the buffer.
MLB_ReturnStatus KsoCache_NodeInfoLookup(uint32_t node, int32_t module, KSO_NodeInfo* info,
                                         char* name, size_t nameSize);
// Released with KSO_ReleaseType; NULL for a node without a type.
MLB_ReturnStatus KsoCache_LookupOutputType(uint32_t node, int32_t module, const KSO_Type** type);
// The first module whose name begins with this one.
MLB_ReturnStatus KsoCache_GetModuleID(const char* name, int32_t* module);
MLB_ReturnStatus KsoCache_GetModFirstNodeID(int32_t module, uint32_t* node);
// Whether the file was recorded with the library's definitions. The buffer, of at least 21 bytes,
// gets the build date of the recorded kernel.
MLB_ReturnStatus KsoCache_CheckSig(char* stamp, size_t size);

// A recording can't be changed: MLB_NOT_SUPPORTED.
MLB_ReturnStatus KsoCache_Set(uint32_t node, int32_t module, const KSO_ParamList* arguments,
                              const KSO_ParamList* input, void* output, uint32_t length);
MLB_ReturnStatus KsoCache_SetStructData(uint32_t node, int32_t module,
                                        const KSO_ParamList* arguments, const void* input,
                                        uint32_t inputLength, void* output, uint32_t length);
MLB_ReturnStatus KsoCache_GetDataLength(uint32_t node, int32_t module,
                                        const KSO_ParamList* arguments, uint32_t* length);

// The state of the cache, for tools that inspect it.
extern const void* mmapOffset;
extern size_t mmapLength;
extern const KsoCacheMainHeader* mainCacheHeader;
extern uint8_t initialized;
extern KsoCacheModule* cacheModuleList;
extern int32_t ksoCacheLogLevel;
}
