// The providers through which the daemon manages storage arrays, and what it knows of this host.
//
// Results with a message text leave it empty here. Texts of records that are passed in may be NULL.
#pragma once

#include <cstdint>

#include "plox/ploxLibError.h"

enum PloxLibVPStatus : uint32_t {
    PLOXLIB_VP_ONLINE = 0,
    PLOXLIB_VP_OFFLINE = 1,
    PLOXLIB_VP_SYNC_ERROR = 2,
    PLOXLIB_VP_TRANSPORT_ERROR = 3,
    PLOXLIB_VP_SSL_ERROR = 4,
    PLOXLIB_VP_UNKNOWN = 5,
};

struct PloxLibVirtualHostConfig {
    char serviceHost[256];
    char virtualHostName[256];
    int32_t port;
};

struct PloxLibRelatedArray {
    char* arrayId;
    bool active;
    int32_t priority;
};

constexpr uint32_t PLOXLIB_NO_BATCH_SIZE = 0xFFFFFFFF;

// The most volumes that one request of a kind may name.
struct PloxLibBatchSizes {
    uint32_t standard;
    uint32_t snapshot;
    uint32_t bind;
    uint32_t unbind;
    uint32_t taskUpdate;
    uint32_t spaceStats;
    uint32_t volumeInfo;
    uint32_t metadataUpdate;
};

struct PloxLibVPInfo {
    char* name;
    char* url;
    char* uuid;
    PloxLibVPStatus status;
    char* statusMessage;
    char* selfSignedCertificate;
    PloxLibVirtualHostConfig* virtualHost;  // may be NULL
    PloxLibRelatedArray* relatedArrays;
    int32_t version;
    int32_t relatedArrayCount;
    uint32_t connections;          // told by the daemon, like the next
    PloxLibBatchSizes batchSizes;  // PLOXLIB_NO_BATCH_SIZE where there is no limit
};

struct PloxLibVPInfoResult {
    uint32_t count;
    PloxLibVPInfo infos[];
};

extern "C" {

// --- Providers

PloxLibErrorEx PloxLib_UpdateVendorProvider(const PloxLibVPInfo* providers, uint32_t count);
// All of them, or the one of that name.
PloxLibErrorEx PloxLib_GetVendorProviders(const char* name, PloxLibVPInfoResult** result);
void PloxLib_FreeVendorProviderResult(PloxLibVPInfoResult* result);
// An unknown one is a success.
PloxLibErrorEx PloxLib_UnregisterVendorProvider(const char* name);
// For tests: the daemon takes the provider to be in this state.
PloxLibError PloxLib_VendorProviderInjectFault(const char* name, const char* url,
                                               PloxLibVPStatus status, int32_t relatedArrayCount,
                                               const PloxLibRelatedArray* relatedArrays);

// --- This host. Each text may be NULL.

PloxLibError PloxLib_UpdateHostInfo(const char* managementGuid, const char* hostNqn);
}
