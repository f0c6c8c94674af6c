// What a plug-in that brings a back end of its own sees of this library.
//
// It lies in the folder objLib of the plug-ins, its name ends in ".so", and it exports
// ObjLibPluginInit, a PluginLdrEntryFn (system/pluginLdr.h). The function that this returns answers
// OBJLIB_BACKEND_API_NAME with an ObjLibBE (object/objBackEnd.h).
#pragma once

#include "io/aioMgr.h"
#include "object/objBackEnd.h"
#include "object/objLibVec.h"
#include "system/pluginLdr.h"

constexpr char OBJLIB_PLUGIN_ENTRY[] = "ObjLibPluginInit";
constexpr char OBJLIB_API_NAME[] = PLUGIN_INTERFACE("plugin.objlib.api", "1.0");
constexpr char OBJLIB_BACKEND_API_NAME[] = PLUGIN_INTERFACE("plugin.objlib.backend.api", "1.0");

// The order is part of the interface.
#define OBJLIB_PLUGIN_FUNCTIONS(X)               \
    X(AIOMgr_Cleanup)                            \
    X(AIOMgr_Close)                              \
    X(AIOMgr_Err2MsgString)                      \
    X(AIOMgr_Err2String)                         \
    X(AIOMgr_ForceSyncMode)                      \
    X(AIOMgr_GetFD)                              \
    X(AIOMgr_GetFlags)                           \
    X(AIOMgr_GetSize)                            \
    X(AIOMgr_Init)                               \
    X(AIOMgr_IsHandleAsync)                      \
    X(AIOMgr_Open)                               \
    X(AIOMgr_OpenWithRetry)                      \
    X(AIOMgr_PosixIoctl)                         \
    X(AIOMgr_Queue)                              \
    X(AIOMgr_Sync)                               \
    X(AIOMgr_SyncPosixIoctl)                     \
    X(AIOMgr_Wait)                               \
    X(ObjLibSetLogLevels)                        \
    X(ObjLib_Close)                              \
    X(ObjLib_CopyExtParams)                      \
    X(ObjLib_Create)                             \
    X(ObjLib_CreateExtParams)                    \
    X(ObjLib_CreateIODevice)                     \
    X(ObjLib_DestroyIODevice)                    \
    X(ObjLib_Err2MsgString)                      \
    X(ObjLib_Err2String)                         \
    X(ObjLib_Exists)                             \
    X(ObjLib_FreeExtParams)                      \
    X(ObjLib_GenerateURI)                        \
    X(ObjLib_GetAllocSize)                       \
    X(ObjLib_GetAllocSizeByPath)                 \
    X(ObjLib_GetAllocatedBitmap)                 \
    X(ObjLib_GetBEErrorType)                     \
    X(ObjLib_GetBlockSizes)                      \
    X(ObjLib_GetErrorType)                       \
    X(ObjLib_GetInterface)                       \
    X(ObjLib_GetNameSpaceObjectUniqueIdFromPath) \
    X(ObjLib_GetObjType)                         \
    X(ObjLib_GetPolicy)                          \
    X(ObjLib_GetSize)                            \
    X(ObjLib_GetURIPrefix)                       \
    X(ObjLib_GetUniqueID)                        \
    X(ObjLib_InitBatchResult)                    \
    X(ObjLib_Ioctl)                              \
    X(ObjLibIoctlCmdToString)                    \
    X(ObjLib_IsErrorBEType)                      \
    X(ObjLib_IsType)                             \
    X(ObjLib_IsTypeValid)                        \
    X(ObjLib_ObjClassToString)                   \
    X(ObjLib_ObjClassValid)                      \
    X(ObjLib_ObjClassValidForBackend)            \
    X(ObjLib_MakeBEError)                        \
    X(ObjLib_Open)                               \
    X(ObjLib_PrepareSnapshot)                    \
    X(ObjLib_Snapshot)                           \
    X(ObjLib_PathToType)                         \
    X(ObjLib_Pread)                              \
    X(ObjLib_Pwrite)                             \
    X(ObjLib_Queue)                              \
    X(ObjLib_Str2Type)                           \
    X(ObjLib_StringToObjClass)                   \
    X(ObjLib_Sync)                               \
    X(ObjLib_Truncate)                           \
    X(ObjLib_Type2Str)                           \
    X(ObjLib_Unlink)                             \
    X(ObjLib_Wait)                               \
    X(ObjLib_GetExtParams)

extern "C" {

// Tells a plug-in the log level of each of this library's modules, of which none has its own.
typedef void (*ObjLibLogLevelSetter)(uint32_t extension, const char* module, int32_t level);
void ObjLibSetLogLevels(ObjLibLogLevelSetter setter);

struct ObjLibPluginApi {
#define OBJLIB_PLUGIN_FIELD(name) decltype(&::name) name;
    OBJLIB_PLUGIN_FUNCTIONS(OBJLIB_PLUGIN_FIELD)
#undef OBJLIB_PLUGIN_FIELD
};
static_assert(sizeof(ObjLibPluginApi) == 67 * sizeof(void*));

// The table for OBJLIB_API_NAME, and NULL for any other name.
const void* ObjLibPluginGetAPI(const char* interfaceName);
}
