// Editing documents of the storage policy through the array's provider.
#pragma once

#include <cstdint>

#include "plox/ploxLibError.h"

enum PloxLibSPMCommandType : uint32_t {
    PLOXLIB_SPM_THIN = 1,
    PLOXLIB_SPM_THICK = 2,
    PLOXLIB_SPM_GET_ID_AND_GENERATION = 3,
    PLOXLIB_SPM_GET_REPLICATION_GROUP = 4,
    PLOXLIB_SPM_SET_REPLICATION_GROUP = 5,
    PLOXLIB_SPM_ALLOW_OVERRIDE = 6,
};

struct PloxLibSPMCommand {
    PloxLibSPMCommandType type;
    const char* parameter;  // only the replication group to set has one
};

enum PloxLibSPMStatus : uint32_t {
    PLOXLIB_SPM_SUCCESS = 0,
    PLOXLIB_SPM_FAILURE = 1,
    PLOXLIB_SPM_EXISTS_DIFFERENT = 2,
    PLOXLIB_SPM_EXISTS_MATCHING = 3,
    PLOXLIB_SPM_DISABLED = 4,
};

struct PloxLibSPMEntry {
    PloxLibSPMStatus status;
    char* value;  // both may be NULL
    char* error;
};

struct PloxLibSPMResult {
    char* profile;  // the document after all commands
    uint32_t count;
    PloxLibSPMEntry* entries;  // one for each command
};

extern "C" {

// TRUE when every command succeeded. There may be a result also when it returns FALSE.
bool PloxLib_StorageProfileManipulate(const char* profile, const PloxLibSPMCommand* commands,
                                      uint32_t count, PloxLibSPMResult** result);
void PloxLib_CleanupSPMResult(PloxLibSPMResult* result);

// For tests: whether the daemon carries out the first two commands.
PloxLibError PloxLib_SetSPMSpaceEfficiencyManipulationEnabled(bool enable);
}
