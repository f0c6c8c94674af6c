// Steering the virtual-volume daemon: providers, events of this host, and the daemon's debugging.
//
// Results with a message text leave it empty here.
#pragma once

#include <cstdint>

#include "plox/ploxLibTask.h"

// What happened to the paths to a protocol endpoint.
enum PloxLibPEEvent : uint32_t {
    PLOXLIB_PE_APD_START = 0,  // all are down
    PLOXLIB_PE_APD_TIMEOUT = 1,
    PLOXLIB_PE_APD_END = 2,
    PLOXLIB_PE_PDL_START = 3,  // the device is lost for good
    PLOXLIB_PE_PDL_END = 4,
};

enum PloxLibChapEvent : uint32_t {
    PLOXLIB_CHAP_RESET_CONTEXT = 0,
    PLOXLIB_CHAP_HOST_REFRESH = 1,
};

struct PloxLibStorageContainerIdResult {
    int32_t count;
    char* ids[];
};

extern "C" {

// --- The daemon and its providers

PloxLibError PloxLib_IsPloxdReady(bool* isReady);
PloxLibErrorEx PloxLib_ScheduleHostRefresh(void);
PloxLibErrorEx PloxLib_IncreaseContainersEventPollerFrequency(uint32_t count,
                                                              const char* const* containerIds);
// A task (plox/ploxLibTask.h). The provider that is active now may be NULL.
PloxLibError PloxLib_ActivateProvider(const char* arrayId, const char* providerId,
                                      const char* activeProviderUrl, PloxLibTaskParams* params);

// --- Events. The first answers with the containers that can't be reached any more, or again.

PloxLibErrorEx PloxLib_NotifyPeApdEvent(const char* endpointHostId, PloxLibPEEvent event,
                                        PloxLibStorageContainerIdResult** result);
void PloxLib_FreeStorageContainerIdResult(PloxLibStorageContainerIdResult* result);
PloxLibError PloxLib_NotifyChapEvent(PloxLibChapEvent event);
// Both texts may be NULL.
PloxLibError PloxLib_DiscoverNvmeSubsystem(const char* arrayId, const char* adapterName);

// --- Debugging. What is NULL stays as it is. TRUE when the daemon has done it.

PloxLibError PloxLib_DebugCommand(const int32_t* logLevel, const int32_t* dumpObjects,
                                  const int32_t* unbindIntervalSeconds, const int32_t* flushCache);
bool PloxLib_SetFaultInjectionEnabled(bool enabled);
bool PloxLib_AddFaultInjectionRule(const char* operation, const char* fault, int32_t frequency,
                                   int32_t maximumMs);
bool PloxLib_ModifyFaultInjectionRule(const char* operation, const char* fault, int32_t frequency,
                                      int32_t maximumMs);
}
