// Making, changing and deleting virtual volumes at the storage array.
//
// Operations that take a PloxLibTaskParams are tasks (plox/ploxLibTask.h). Profiles are documents
// of the storage policy; a NULL one is left to the array, as is missing metadata.
#pragma once

#include <cstdint>

#include "base/ddb.h"
#include "plox/ploxLibTask.h"

struct PloxLibVectoredSnapEntry {
    const char* containerId;
    const char* snapshotId;
    const char* profile;  // not used: it was given when the snapshot was prepared
    const DDB* metadata;  // may be NULL
};

struct PloxLibVectoredSnapArgs {
    uint32_t timeoutMs;
    uint32_t count;
    const PloxLibVectoredSnapEntry* entries;
};

extern "C" {

// --- Tasks

// The metadata names the volume (PLOX_KV_KEY_NAME) and gets its type, which is one of the
// PLOX_KV_VALUE_TYPE_ texts; "Other" needs a hint, too.
PloxLibError PloxLib_CreatePlox(const char* containerId, uint64_t sizeMB, const char* type,
                                const char* profile, DDB* metadata, PloxLibTaskParams* params);
// Without a destination the clone gets into the same container.
PloxLibError PloxLib_ClonePlox(const char* containerId, const char* ploxId,
                               const char* destinationId, const char* profile, const DDB* metadata,
                               PloxLibTaskParams* params);
PloxLibError PloxLib_FastClonePlox(const char* containerId, const char* ploxId, const char* profile,
                                   const DDB* metadata, PloxLibTaskParams* params);
PloxLibError PloxLib_ResizePlox(const char* containerId, const char* ploxId, uint64_t sizeMB,
                                PloxLibTaskParams* params);
// Brings what differs between a volume and its base into a third one.
PloxLibError PloxLib_CopyDiffsToPlox(const char* containerId, const char* sourceId,
                                     const char* baseId, const char* destinationId,
                                     PloxLibTaskParams* params);
PloxLibError PloxLib_UpdatePloxStorageProfile(const char* containerId, const char* ploxId,
                                              const char* profile, PloxLibTaskParams* params);

// A snapshot is prepared at leisure and then taken in an instant, alone or together with others.
PloxLibError PloxLib_PrepareToSnapshotPlox(const char* containerId, const char* ploxId,
                                           const char* snapshotProfile, PloxLibTaskParams* params,
                                           bool isWritable);
PloxLibError PloxLib_RevertPlox(const char* containerId, const char* ploxId, const char* snapshotId,
                                PloxLibTaskParams* params);

// --- At once

PloxLibError PloxLib_SnapshotPlox(const char* containerId, const char* snapshotId,
                                  const char* profile, const DDB* metadata, uint32_t timeoutMs);
PloxLibError PloxLib_VectoredSnapshotPlox(const PloxLibVectoredSnapArgs* args);

// Keys with an empty value are removed, those not named stay.
PloxLibError PloxLib_UpdatePloxMetadata(const char* containerId, const char* ploxId,
                                        const DDB* metadata);

// Also unbinds the volume from this host, and waits up to two minutes for others that use it. A
// missing volume is a success.
PloxLibError PloxLib_DeletePlox(const char* containerId, const char* ploxId, bool isConfig);
}
