// Questions about virtual volumes, answered by the daemon.
//
// Containers and volumes are named by their ids (plox/ploxLibIds.h). A result is set to NULL or 0
// first; where the daemon knows nothing to tell it may stay so although the call succeeds.
#pragma once

#include <cstdint>

#include "base/bitVector.h"
#include "plox/ploxLibRecords.h"

struct PloxUnsharedChunks {
    int64_t chunkSizeBytes;
    int64_t unsharedChunks;
    int64_t scannedChunks;
};

struct PloxBlockSize {
    uint32_t bytes;
};

struct PloxLibDiagnosticResult {
    int32_t count;
    char** lines;
};

extern "C" {

// --- Volumes and their metadata

PloxLibError PloxLib_GetPloxInfo(const char* containerId, const char* ploxId, PloxInfo** info);
PloxLibError PloxLib_GetPloxMetadata(const char* containerId, const char* ploxId, DDB** metadata);
// Whether a volume of configuration, in the container of this datastore, is a repository.
bool PloxLib_IsRepoPlox(const char* containerPath, const char* ploxId);

// At most `maximum` volumes of this name.
PloxLibError PloxLib_QueryPloxByName(const char* containerId, const char* name, uint32_t maximum,
                                     PloxQueryResult** result, bool includeIncomplete);
// The only volume of this name; PLOXLIB_TOO_BIG when there are several.
PloxLibError PloxLib_FriendlyNameToUUID(const char* containerId, const char* name, char** ploxId);

// The volumes of configuration from the given index on, as the daemon remembers them.
PloxLibError PloxLib_QueryAllConfigPloxs(const char* containerId, uint32_t maximum, uint32_t first,
                                         PloxQueryResult** result, bool includeIncomplete);
// Two arrays; a volume without a name is called by its id.
PloxLibError PloxLib_QueryAllConfigPloxNamesAndIds(const char* containerId, uint32_t* count,
                                                   char*** names, char*** ids);

// What was made from a volume, or with `siblings` from its own parent.
PloxLibError PloxLib_QueryReferencePloxInfo(const char* containerId, const char* parentId,
                                            bool siblings, PloxQueryResult** result);
PloxLibError PloxLib_QueryReferencePlox(const char* containerId, const char* parentId,
                                        bool siblings, uint32_t* count);
// How many volumes belong to a virtual machine.
PloxLibError PloxLib_QueryPloxByVMId(const char* configPloxId, const char* vmId, bool dataOnly,
                                     uint32_t* count);
PloxLibError PloxLib_QueryPlox(void);  // PLOXLIB_NOT_SUPPORTED

// --- Space

PloxLibError PloxLib_SpaceStatsForPloxs(const char* containerId, uint32_t count,
                                        const char* const* ploxIds, PloxSpaceStatsResult** result);
PloxLibError PloxLib_SpaceStatsForPlox(const char* containerId, const char* ploxId,
                                       PloxSpaceStatsInfo** info);
// As the daemon remembers it.
PloxLibError PloxLib_CachedSpaceStatsForPlox(const char* containerId, const char* ploxId,
                                             PloxSpaceStatsInfo** info);
// The profile may be NULL.
PloxLibError PloxLib_SpaceStatsForContainer(const char* containerId, const char* profile,
                                            PloxSpaceStatsResult** result);

// --- Blocks. Offsets, lengths and sizes are in bytes; a bit stands for a chunk.

// Those that differ from the base.
PloxLibError PloxLib_UnsharedBitmapPlox(const char* containerId, const char* ploxId,
                                        const char* baseId, int64_t start, int64_t length,
                                        int64_t chunkSize, BitVector** bits);
// `nextChunk` is where allocated data goes on behind the answer; all bits set when it isn't known.
PloxLibError PloxLib_AllocatedBitmapPlox(const char* containerId, const char* ploxId, int64_t start,
                                         int64_t length, int64_t chunkSize, BitVector** bits,
                                         uint64_t* nextChunk);
// The base may be NULL.
PloxLibError PloxLib_UnsharedChunksPlox(const char* containerId, const char* ploxId,
                                        const char* baseId, int64_t start, int64_t length,
                                        PloxUnsharedChunks* result);
PloxLibError PloxLib_BlockSizePlox(const char* containerId, const char* ploxId,
                                   PloxBlockSize* result);

// --- Others

// The profile that volumes of a type ("Data") get in a container.
PloxLibError PloxLib_GetDefaultProfile(const char* containerId, const char* type, char** profile);
PloxLibError PloxLib_QueryPloxErrorCount(PloxLibDiagnosticResult** result);
void PloxLib_FreePloxDiagnosticResult(PloxLibDiagnosticResult* result);
}
