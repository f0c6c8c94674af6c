// The statistics of the virtual-volume daemon.
#pragma once

#include <cstdint>

#include "plox/ploxLibError.h"

constexpr uint32_t PLOXLIB_STATS_GET = 0;   // a tree of nodes
constexpr uint32_t PLOXLIB_STATS_LIST = 1;  // the names of the nodes
constexpr uint32_t PLOXLIB_STATS_LAST = 6;  // those in between have no result

// The texts may be NULL. An entity needs its namespace to be read.
struct PloxLibStatsOpArgs {
    uint32_t op;
    const char* namespacePath;
    const char* entity;
    const char* dumpMessage;
};

struct PloxLibStatsPair {
    char* key;
    int64_t value;
};

struct PloxLibStatsNode {
    char* name;
    int32_t pairCount;
    int32_t childCount;
    PloxLibStatsPair* pairs;
    PloxLibStatsNode* children[];
};

struct PloxLibStatsList {
    int32_t count;
    char* names[];
};

struct PloxLibStatsHolder {
    union {
        PloxLibStatsNode* node;  // NULL when there are no statistics
        PloxLibStatsList* list;
    };
};

extern "C" {

// The holder is NULL after a failure, and for operations without a result.
PloxLibErrorEx PloxLib_RunStatsOp(const PloxLibStatsOpArgs* args, PloxLibStatsHolder** holder);
void PloxLib_FreeStatsNode(PloxLibStatsHolder* holder);
void PloxLib_FreeListStatsVec(PloxLibStatsHolder* holder);
}
