#include "plox/ploxLibProfile.h"

#include <iterator>
#include <vector>

#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

struct Command {
    const char* name;
    Ploxd__Proto__SPMCommandType type;
};

constexpr Command commandTable[] = {
    {"InvalidCmd", {}},
    {"SpaceEfficiencyThin", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencySetThin},
    {"SpaceEfficiencyThick", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencySetThick},
    {"GetIdAndGenNumber", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMGetIdAndGenerationNumber},
    {"GetReplicationDeviceId", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMGetReplicationDeviceGroupID},
    {"SetReplicationDeviceId", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSetReplicationDeviceGroupID},
    {"SpaceEfficiencyOverride ", PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencyAllowOverride},
};

constexpr const char* statusNames[] = {"SUCCESS", "FAILURE", "EXIST_WITH_DIFF", "EXIST_WITH_MATCH",
                                       "DISABLED"};

// What isn't known is no success.
PloxLibSPMStatus ToStatus(int status, uint32_t index) {
    switch (status) {
        case PLOXD__PROTO__SPMCOMMAND_STATUS__SUCCESS:
            return PLOXLIB_SPM_SUCCESS;
        case PLOXD__PROTO__SPMCOMMAND_STATUS__EEXIST_MATCHING:
            return PLOXLIB_SPM_EXISTS_MATCHING;
        case PLOXD__PROTO__SPMCOMMAND_STATUS__EEXIST_DIFFERENT:
            return PLOXLIB_SPM_EXISTS_DIFFERENT;
        case PLOXD__PROTO__SPMCOMMAND_STATUS__FUNCTION_DISABLED:
            return PLOXLIB_SPM_DISABLED;
        case PLOXD__PROTO__SPMCOMMAND_STATUS__FAILURE:
            return PLOXLIB_SPM_FAILURE;
        default:
            PLOX_REPORT("Invalid spmCmdStatus: %d at index %d", status, index);
            return PLOXLIB_SPM_FAILURE;
    }
}

void LogOutcome(const Command& command, const PloxLibSPMEntry& entry) {
    const auto text = [](const char* value) { return value == nullptr ? "" : value; };
    switch (entry.status) {
        case PLOXLIB_SPM_SUCCESS:
            PLOX_LOG_AT(10, "SPM operation '%s' successful with value '%s'", command.name,
                        text(entry.value));
            break;
        case PLOXLIB_SPM_FAILURE:
            PLOX_REPORT("SPM operation '%s' failed with error '%s'", command.name,
                        text(entry.error));
            break;
        default:
            PLOX_REPORT("SPM operation '%s' failed with Status '%s'", command.name,
                        statusNames[entry.status]);
            break;
    }
}

}  // namespace

bool PloxLib_StorageProfileManipulate(const char* profile, const PloxLibSPMCommand* commands,
                                      uint32_t count, PloxLibSPMResult** result) {
    if (profile == nullptr) {
        PLOX_REPORT("NULL StorageProfile");
        return false;
    }
    if (commands == nullptr || count == 0) {
        PLOX_REPORT("Invalid spmCmdVec details , spmCmdVecSize = %u", count);
        return false;
    }
    if (result == nullptr) {
        PLOX_REPORT("NULL spmResult");
        return false;
    }
    *result = nullptr;
    std::vector<Ploxd__Proto__SPMCommand> messages(count);
    std::vector<Ploxd__Proto__SPMCommand*> pointers(count);
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t type = commands[i].type;
        if (type == 0 || type >= std::size(commandTable)) {
            PLOX_REPORT("Invalid spmCmd %d", type);
            return false;
        }
        messages[i] = PloxMessage(ploxd__proto__spmcommand__init);
        messages[i].command = commandTable[type].type;
        if (type == PLOXLIB_SPM_SET_REPLICATION_GROUP) {
            messages[i].param = PloxText(commands[i].parameter);
        }
        pointers[i] = &messages[i];
    }
    auto request = PloxMessage(ploxd__proto__storage_profile_manipulate_request__init);
    request.profile = PloxText(profile);
    request.n_commands = count;
    request.commands = pointers.data();
    const PloxExchange answer(request, ploxd__proto__storage_profile_manipulate_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    if (answer.reply == nullptr) {
        return false;
    }
    PLOX_LOG_AT(10, "Successful");
    *result = PloxNewRecord(PloxLibSPMResult{
        .profile = PloxTake(answer.reply->profile),
        .count = count,
        .entries = static_cast<PloxLibSPMEntry*>(UtilSafeCalloc0(count, sizeof(PloxLibSPMEntry)))});
    bool succeeded = true;
    for (uint32_t i = 0; i < count; i++) {
        PloxLibSPMEntry& entry = (*result)->entries[i];
        if (i < answer.reply->n_command_results) {
            Ploxd__Proto__SPMCommandResult* message = answer.reply->command_results[i];
            entry = {.status = ToStatus(message->status, i),
                     .value = PloxTake(message->value),
                     .error = PloxTake(message->error)};
        } else {
            entry.status = PLOXLIB_SPM_FAILURE;
        }
        LogOutcome(commandTable[commands[i].type], entry);
        succeeded = succeeded && entry.status == PLOXLIB_SPM_SUCCESS;
    }
    return succeeded;
}

void PloxLib_CleanupSPMResult(PloxLibSPMResult* result) {
    if (result == nullptr) {
        return;
    }
    for (uint32_t i = 0; i < result->count; i++) {
        free(result->entries[i].value);
        free(result->entries[i].error);
    }
    free(result->entries);
    free(result->profile);
    free(result);
}

PloxLibError PloxLib_SetSPMSpaceEfficiencyManipulationEnabled(bool enable) {
    auto request =
        PloxMessage(ploxd__proto__set_spmspace_efficiency_modification_enabled_request__init);
    request.enable = enable;
    const PloxExchange answer(
        request, ploxd__proto__set_spmspace_efficiency_modification_enabled_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("%s Failed with error: %s", __func__, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "%s Successfully %s fault SPM Space Efficiency Manipulation", __func__,
                    enable ? "enabled" : "disabled");
    }
    return answer.error;
}
