// What the virtual-volume client tells of volumes, and of the space that they and their containers
// take. All records own what they point to; the free functions take NULL.
#pragma once

#include <cstdint>

#include "base/ddb.h"
#include "plox/ploxLibError.h"

struct PloxInfo {
    char* uuid;
    char* containerUuid;  // may be NULL, as the two that follow
    char* profile;
    DDB* metadata;
};

struct PloxQueryResult {
    int32_t count;
    PloxInfo* infos[];
};

struct PloxSpaceStatsInfo {
    char* objectIdentifier;
    int64_t logicalMB;
    int64_t committedMB;
    int64_t unsharedMB;
    bool hasUnshared;
};

struct PloxContainerSpaceStatsInfo {
    char* objectIdentifier;
    int64_t logicalLimitMB;
    int64_t logicalFreeMB;
    int64_t logicalUsedMB;
    int64_t physicalTotalMB;
    int64_t physicalFreeMB;
    int64_t physicalUsedMB;
};

// Of volumes or of containers, as the call that filled it says.
struct PloxSpaceStatsResult {
    int32_t count;
    union {
        PloxSpaceStatsInfo* volume;
        PloxContainerSpaceStatsInfo* container;
    } infos[];
};

// One result for each volume that a request named.
struct PloxLibBatchResult {
    PloxLibError* codes;
    int32_t count;
    int32_t unused;
};

extern "C" {

void PloxLib_FreePloxInfo(PloxInfo* info);
void PloxLib_FreeQueryResult(PloxQueryResult* result);
void PloxLib_FreePloxSpaceStatsInfo(PloxSpaceStatsInfo* info);
void PloxLib_FreeContainerSpaceStatsInfo(PloxContainerSpaceStatsInfo* info);
void PloxLib_FreeSpaceStatsResult(PloxSpaceStatsResult* result, bool ofContainers);
void PloxLib_FreeBatchResult(PloxLibBatchResult* result);

// The metadata of a volume: taken out of the record, still in it, or as a copy. NULL where there is
// none.
DDB* PloxLib_ExtractPloxInfoMetadata(PloxInfo* info);
DDB* PloxLib_GetPloxInfoMetadata(const PloxInfo* info);
DDB* PloxLib_CopyPloxInfoMetadata(const PloxInfo* info);
void PloxLib_FreePloxMetadata(DDB* metadata);
}
