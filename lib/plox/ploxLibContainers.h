// Storage containers, the arrays that they lie on, and the protocol endpoints that lead there.
//
// All records own what they point to. Results with a message text leave it empty here.
#pragma once

#include <cstdint>

#include "plox/ploxLibBind.h"
#include "plox/ploxLibError.h"

enum PloxLibNFSAuthType : uint32_t {
    PLOXLIB_NFS_AUTH_NONE = 0,
    PLOXLIB_NFS_AUTH_SYSTEM = 1,
    PLOXLIB_NFS_AUTH_KERBEROS5 = 2,
};

// How an endpoint is called on its network, by the kind of endpoint.
struct PloxLibPEInbandId {
    PloxLibPEType kind;
    union {
        struct {
            char* lunId;
        } scsi;
        struct {
            char* ipAddress;
            char* serverMount;
        } nfs;
        struct {
            char* serverMount;
            char* serverScope;
            char* serverMajor;
            char* serverMinor;
        } nfs4x;
        char* texts[4];
    };
};

struct PloxLibPEInfo {
    char* uuid;
    char* hostId;
    char* storageArrayId;
    char** ipAddresses;  // these four for NFS 4.x only
    uint32_t ipAddressCount;
    PloxLibNFSAuthType authType;
    char* user;
    PloxLibPEInbandId* inbandId;
    uint8_t accessible;
    uint8_t configured;
    uint32_t stretched;  // 1: leads to a container on several sites
    uint32_t arrayIdCount;
    char** arrayIds;
};

struct PloxLibNvmeSubsystemInfo {
    char* nqn;
    char* storageArrayId;
    bool online;
};

struct PloxLibStorageArrayInfo {
    char* uuid;
    char* name;
    char* vendorId;
    char* modelId;
    uint32_t endpointCount;
    PloxLibPEInfo** endpoints;
    uint32_t nvmeSubsystemCount;
    PloxLibNvmeSubsystemInfo** nvmeSubsystems;
    uint32_t providerCount;  // 0 for the arrays of a container
    char** providers;
};

struct PloxLibArraySyncState {
    char* arrayUuid;
    char* syncState;
};

enum PloxLibContainerAccessibility : uint32_t {
    PLOXLIB_ACCESSIBLE = 0,
    PLOXLIB_DEGRADED = 1,
    PLOXLIB_INACCESSIBLE = 2,
};

enum PloxLibContainerInaccessibleReason : uint32_t {
    PLOXLIB_REASON_NONE = 0,
    PLOXLIB_REASON_UNKNOWN = 1,
    PLOXLIB_REASON_APD_START = 2,    // all paths are down
    PLOXLIB_REASON_APD_TIMEOUT = 3,  // and have been for long
    PLOXLIB_REASON_PDL = 4,          // the device is lost for good
};

struct PloxLibStorageContainerInfo {
    char* name;
    char* providerUrl;
    char* uuid;
    char* endpointType;
    uint32_t arrayCount;
    int64_t maxPloxSizeMB;
    uint32_t stretched;
    PloxLibContainerAccessibility accessibility;
    PloxLibContainerInaccessibleReason inaccessibleReason;
    PloxLibStorageArrayInfo** arrays;
    uint32_t stretchedEndpointCount;
    char** stretchedEndpoints;
    uint32_t syncStateCount;
    PloxLibArraySyncState** syncStates;
};

struct PloxLibStorageContainerResult {
    uint32_t count;
    PloxLibStorageContainerInfo** containers;
};

struct PloxLibStorageArrayInfoResult {
    uint32_t count;
    PloxLibStorageArrayInfo** arrays;
};

struct PloxLibVPInfo;

extern "C" {

// --- Containers

// The one with this id, or for NULL or "" all that the host has. With `discover` all that the
// providers know of. There is a result, perhaps an empty one, after every success.
PloxLibErrorEx PloxLib_GetStorageContainer(bool discover, const char* containerId,
                                           PloxLibStorageContainerResult** result);
void PloxLib_FreeStorageContainerResult(PloxLibStorageContainerResult* result);

PloxLibErrorEx PloxLib_AddStorageContainer(const char* name, const char* containerId,
                                           uint32_t arrayCount, const char* const* arrayIds,
                                           uint32_t stretched);
PloxLibErrorEx PloxLib_UpdateStorageContainer(const char* containerId, const char* const* arrayIds,
                                              uint32_t arrayCount, const PloxLibVPInfo* providers,
                                              uint32_t providerCount);
// An unknown one is a success.
PloxLibErrorEx PloxLib_RemoveStorageContainer(const char* containerId, uint32_t arrayCount,
                                              const char* const* arrayIds);

// --- Arrays and endpoints

PloxLibError PloxLib_GetStorageArrays(PloxLibStorageArrayInfoResult** result);
void PloxLib_FreeStorageArrayInfoResult(PloxLibStorageArrayInfoResult* result);

PloxLibError PloxLib_GetPEInfo(const char* hostId, PloxLibPEType type, PloxLibPEInfo** info);
void PloxLib_FreePEInfo(PloxLibPEInfo* info);
const char* PloxLib_NFSSecTypeToStr(PloxLibNFSAuthType type);
}
