// The client of the hypervisor kernel's sys-info interface: reads and writes the values of nodes
// and lists their instances.
//
// Every function returns a status, 0 for success. Arguments name the instances on the path of a
// node, and may be NULL for none; for a node of a kernel module the name of the module comes first.
// The caller's argument list is never changed. Calls may run on any thread; the switch to a cache
// file and back is made while no other thread calls.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kso/ksoCatalog.h"
#include "kso/ksoData.h"
#include "kso/ksoNode.h"
#include "kso/ksoParamList.h"
#include "system/mlbStatus.h"

extern "C" {

// What all sys-info code allocates and frees with: malloc and free, unless a host sets both before
// the first call.
extern void* (*ksoAllocFunc)(size_t size);
extern void (*ksoFreeFunc)(void* block);

// The output length must be the one of the node's value.
MLB_ReturnStatus KSO_Get(uint32_t node, const KSO_ParamList* arguments, void* output,
                         uint32_t length);
MLB_ReturnStatus KSO_GetData(uint32_t node, const KSO_ParamList* arguments, KSOData* data);
// The value of an integer option of the kernel's configuration.
MLB_ReturnStatus KSO_GetIntOption(const char* group, const char* name, uint32_t* value);
MLB_ReturnStatus KSO_GetDataLength(uint32_t node, const KSO_ParamList* arguments, uint32_t* length);

// The input list and the outputs may be NULL.
MLB_ReturnStatus KSO_Set(uint32_t node, const KSO_ParamList* arguments, const KSO_ParamList* input,
                         void* output, uint32_t length);
MLB_ReturnStatus KSO_SetStruct(uint32_t node, const KSO_ParamList* arguments, const void* input,
                               uint32_t inputLength, void* output, uint32_t length);
MLB_ReturnStatus KSO_SetData(uint32_t node, const KSO_ParamList* arguments, const KSOData* input,
                             KSOData* output);

// Fills an instance list of the caller; MLB_KSO_LIST_OVERFLOW when it is too small, and
// KSO_ParamListNumInstances then tells how many there are.
MLB_ReturnStatus KSO_GetInstanceList(uint32_t node, const KSO_ParamList* arguments,
                                     KSO_ParamList* list);
// A new list that is large enough, released with KSO_ParamListDestroy. The expected number of
// instances may be 0.
MLB_ReturnStatus KSO_GetInstanceListAlloc(uint32_t node, const KSO_ParamList* arguments,
                                          KSO_ParamList** list);
MLB_ReturnStatus KSO_GetInstanceListAllocHint(uint32_t node, const KSO_ParamList* arguments,
                                              uint32_t expected, KSO_ParamList** list);
// The most that a new instance list may take, less than 32 MiB; other values are ignored.
void KSO_SetMaxHeapAllocation(uint32_t bytes);

// Reads a leaf for every combination of the instances of `depth` nested instance nodes. Combination
// i has the arguments lists[i], the value at i times the leaf's length in `results`, and the status
// statuses[i]. The caller destroys each list and frees the three arrays with ksoFreeFunc.
MLB_ReturnStatus KSO_GetAllInstanceNodeResults(uint32_t depth, const uint32_t* instanceNodes,
                                               const KSO_ParamList* arguments, int32_t module,
                                               uint32_t leaf, KSO_ParamList*** lists,
                                               void** results, uint32_t** statuses,
                                               uint32_t* count);

// Whether the running kernel has the sys-info definitions that the library was built with. The
// buffer gets the build date of the kernel, of up to 20 characters, and `ownStamp` that of the
// library, which stays valid. Kernels whose nodes only have other numbers can be used all the
// same: the second form succeeds with them and says so, the first returns MLB_CHECKSUM_MISMATCH.
MLB_ReturnStatus KSO_CheckSig(char* kernelStamp, size_t size, const char** ownStamp);
MLB_ReturnStatus KSO_CheckSig2(char* kernelStamp, size_t size, const char** ownStamp,
                               bool* usesCompatibility);
// What identifies those definitions, 32 hexadecimal digits.
extern const char* const KSO_DefsMD5Sum;

// From here on a recorded file answers (ksoCache.h) instead of the kernel, and back.
MLB_ReturnStatus KSO_UseCache(const char* path, int32_t logLevel);
MLB_ReturnStatus KSO_CacheCleanup();

// There is no remote sys-info service: 0.
uint32_t KSO_RemotePort();

// Called after every call that the kernel refused, for a debugger to stop at.
void KSOKrov_CallFailed(uint32_t node, int32_t module, uint32_t operation, MLB_ReturnStatus status);
}
