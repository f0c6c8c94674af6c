#include "plox/ploxLibQueries.h"

#include <string.h>

#include <algorithm>

#include "base/owned.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

using OwnedQueryResult =
    std::unique_ptr<PloxQueryResult, PloxRecordDeleter<PloxLib_FreeQueryResult>>;

char** NewTexts(size_t count) {
    return static_cast<char**>(UtilSafeCalloc0(count, sizeof(char*)));
}

// What the user calls a volume; its id for one without a name.
char* NameOf(const char* containerId, const PloxInfo& info) {
    if (info.metadata == nullptr) {
        PLOX_WARN("no metadata from VP on Plox (CID: %s PloxId: %s).", containerId, info.uuid);
    } else if (char* name = DDBGet(info.metadata, PLOX_KV_KEY_NAME)) {
        return name;
    } else {
        PLOX_WARN("[POSSIBLE VP BUG] No friendlyName from VP on Plox (CID: %s PloxId: %s).",
                  containerId, info.uuid);
    }
    return UtilSafeStrdup0(info.uuid);
}

auto ReferenceRequest(const char* containerId, const char* parentId, bool siblings,
                      bool countOnly) {
    auto request = PloxMessage(ploxd__proto__query_reference_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.parent_uuid = PloxText(parentId);
    request.ref_sibling = siblings;
    request.count_only = countOnly;
    return request;
}

}  // namespace

PloxLibError PloxLib_GetPloxInfo(const char* containerId, const char* ploxId, PloxInfo** info) {
    if (info == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    *info = nullptr;
    if (containerId == nullptr || !PloxLibIsVolumeId(ploxId)) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__query_virtual_volume_info_request__init);
    char* ids[] = {PloxText(ploxId)};
    request.container_uuid = PloxText(containerId);
    request.n_plox_uuid = 1;
    request.plox_uuid = ids;
    PloxExchange answer(request, ploxd__proto__query_virtual_volume_info_response__init);
    if (answer.reply != nullptr) {
        const size_t count = answer.reply->n_plox_info;
        PLOX_LOG_AT(10, "IPC returned %zu entries.", count);
        if (count == 1) {
            *info = PloxLibIpcToPloxInfo("client.PloxLib_GetPloxInfo", answer.reply->plox_info[0]);
            return PLOXLIB_SUCCESS;
        }
        if (count == 0) {
            PLOX_REPORT("Result not found");
        } else {
            PLOX_REPORT("Result not unique %zu ", count);
        }
        answer.error = PLOXLIB_NOT_FOUND;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    return answer.error;
}

PloxLibError PloxLib_GetPloxMetadata(const char* containerId, const char* ploxId, DDB** metadata) {
    *metadata = nullptr;
    PloxInfo* found;
    const PloxLibError error = PloxLib_GetPloxInfo(containerId, ploxId, &found);
    const OwnedPloxInfo info(found);
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("%s failed with error (%d)", __func__, error);
        return error;
    }
    if (info == nullptr) {
        return PLOXLIB_SUCCESS;
    }
    *metadata = PloxLib_ExtractPloxInfoMetadata(info.get());
    if (*metadata == nullptr) {
        PLOX_REPORT("Failed to retrieve metadata from VP for Plox '%s' in container '%s'", ploxId,
                    containerId);
        return PLOXLIB_NOT_FOUND;
    }
    return PLOXLIB_SUCCESS;
}

bool PloxLib_IsRepoPlox(const char* containerPath, const char* ploxId) {
    const Owned<char> containerId(PloxLib_GetContainerIDByPath(containerPath));
    if (containerId == nullptr) {
        PLOX_REPORT("%s: Failed to get containerId from  containerGarnPath %s.", __func__,
                    containerPath);
        return false;
    }
    char container[PLOXLIB_CONTAINER_ID_SIZE];
    if (!PloxLib_NormalizeContainerIdString(containerId.get(), container)) {
        PLOX_REPORT("%s:Couldn't normalize containerId %s", __func__, containerId.get());
        return false;
    }
    DDB* found;
    const PloxLibError error = PloxLib_GetPloxMetadata(container, ploxId, &found);
    const OwnedDDB metadata(found);
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("%s: Couldn't get meta-data for containerId:%s, config PLOX:%s.", __func__,
                    container, ploxId);
        return false;
    }
    const Owned<char> type(DDBGet(metadata.get(), PLOX_KV_KEY_CONFIG_TYPE));
    return type != nullptr && strcmp(type.get(), "Repository") == 0;
}

PloxLibError PloxLib_QueryPloxByName(const char* containerId, const char* name, uint32_t maximum,
                                     PloxQueryResult** result, bool includeIncomplete) {
    if (containerId == nullptr || name == nullptr || maximum == 0 || result == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    auto request = PloxMessage(ploxd__proto__query_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.name = PloxText(name);
    request.include_incomplete = includeIncomplete;
    PloxExchange answer(request, ploxd__proto__query_virtual_volume_response__init);
    if (answer.reply != nullptr) {
        size_t count = answer.reply->n_plox_info;
        PLOX_LOG_AT(10, "IPC returned %zu entries for friendlyName '%s' (maxPloxs %u).", count,
                    name, maximum);
        if (count > maximum) {
            PLOX_WARN("result too big %zu (%u) for name %s", count, maximum, name);
            count = maximum;
        }
        if (count > 0) {
            *result = PloxLibIpcToQueryResult("QueryPloxByName", answer.reply->plox_info, count);
            PLOX_LOG_AT(10, "returning %zu Ploxs for name %s.", count, name);
            return PLOXLIB_SUCCESS;
        }
        PLOX_REPORT("%s result not found.", name);
        answer.error = PLOXLIB_NOT_FOUND;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s for name %s", answer.error,
                    PloxLib_Err2String(answer.error), name);
    }
    return answer.error;
}

PloxLibError PloxLib_FriendlyNameToUUID(const char* containerId, const char* name, char** ploxId) {
    if (ploxId != nullptr) {
        *ploxId = nullptr;
    }
    if (containerId == nullptr || name == nullptr || ploxId == nullptr) {
        PLOX_REPORT("One of the params is NULL ");
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__query_uuid_for_friendly_name_request__init);
    request.container_uuid = PloxText(containerId);
    request.friendly_name = PloxText(name);
    const PloxExchange answer(request, ploxd__proto__query_uuid_for_friendly_name_response__init);
    switch (answer.error) {
        case PLOXLIB_SUCCESS:
            if (answer.reply != nullptr) {
                *ploxId = PloxTake(answer.reply->plox_uuid);
            }
            return PLOXLIB_SUCCESS;
        case PLOXLIB_NOT_FOUND:
            PLOX_REPORT("QueryUUIDByName (%s) Failed with not found", name);
            return answer.error;
        case PLOXLIB_TOO_MANY:
            PLOX_REPORT("QueryUUIDByName(%s) has More than one plox ids", name);
            return PLOXLIB_TOO_BIG;
        default:
            PLOX_REPORT("QueryUUIDByName (%s) failed with error (%d) %s", name, answer.error,
                        PloxLib_Err2String(answer.error));
            return answer.error;
    }
}

PloxLibError PloxLib_QueryAllConfigPloxs(const char* containerId, uint32_t maximum, uint32_t first,
                                         PloxQueryResult** result, bool includeIncomplete) {
    if (containerId == nullptr || result == nullptr) {
        PLOX_REPORT("One of the params is NULL ");
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    auto request = PloxMessage(ploxd__proto__query_virtual_volume_request__init);
    request.container_uuid = PloxText(containerId);
    request.has_plox_type = true;
    request.plox_type = PLOXD__PROTO__VIRTUAL_VOLUME_TYPE__Config;
    request.include_incomplete = includeIncomplete;
    request.use_cache = true;
    const PloxExchange answer(request, ploxd__proto__query_virtual_volume_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    if (answer.reply != nullptr) {
        const size_t received = answer.reply->n_plox_info;
        const size_t start = std::min<size_t>(first, received);
        const size_t count = std::min<size_t>(maximum, received - start);
        *result = PloxLibIpcToQueryResult("QueryPloxCatalogForMetaPloxs",
                                          answer.reply->plox_info + start, count);
        PLOX_LOG_AT(10, "returning %zu (%zu) Ploxs.", count, received);
    }
    return answer.error;
}

PloxLibError PloxLib_QueryAllConfigPloxNamesAndIds(const char* containerId, uint32_t* count,
                                                   char*** names, char*** ids) {
    *count = 0;
    *names = nullptr;
    *ids = nullptr;
    PloxQueryResult* found = nullptr;
    const PloxLibError error =
        PloxLib_QueryAllConfigPloxs(containerId, INT32_MAX, 0, &found, false);
    const OwnedQueryResult result(found);
    if (result != nullptr) {
        *count = static_cast<uint32_t>(result->count);
        *names = NewTexts(*count);
        *ids = NewTexts(*count);
        for (uint32_t i = 0; i < *count; i++) {
            (*names)[i] = NameOf(containerId, *result->infos[i]);
            (*ids)[i] = UtilSafeStrdup0(result->infos[i]->uuid);
        }
    }
    PLOX_LOG_AT(10, "containerId:%s returns %d Config Ploxs successfully", containerId, *count);
    return error;
}

PloxLibError PloxLib_QueryReferencePloxInfo(const char* containerId, const char* parentId,
                                            bool siblings, PloxQueryResult** result) {
    if (containerId == nullptr || result == nullptr || !PloxLibIsVolumeId(parentId)) {
        PLOX_REPORT("One of the params is NULL or Invalid ");
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    const PloxExchange answer(ReferenceRequest(containerId, parentId, siblings, false),
                              ploxd__proto__query_reference_virtual_volume_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    if (answer.reply != nullptr) {
        const size_t count = answer.reply->n_plox_info;
        *result = PloxLibIpcToQueryResult("PloxQueryReferenceUuid", answer.reply->plox_info, count);
        PLOX_LOG_AT(10, "returning %zu (%zu) Ploxs.", count, count);
    }
    return answer.error;
}

PloxLibError PloxLib_QueryReferencePlox(const char* containerId, const char* parentId,
                                        bool siblings, uint32_t* count) {
    if (containerId == nullptr || count == nullptr || !PloxLibIsVolumeId(parentId)) {
        PLOX_REPORT("One of the params is NULL or Invalid ");
        return PLOXLIB_BAD_PARAM;
    }
    const PloxExchange answer(ReferenceRequest(containerId, parentId, siblings, true),
                              ploxd__proto__query_reference_virtual_volume_response__init);
    *count = answer.reply == nullptr ? 0 : static_cast<uint32_t>(answer.reply->plox_cnt);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "successful .. analyzing result.");
    }
    return answer.error;
}

PloxLibError PloxLib_QueryPloxByVMId(const char* configPloxId, const char* vmId, bool dataOnly,
                                     uint32_t* count) {
    auto request = PloxMessage(ploxd__proto__query_virtual_volume_with_vmid_request__init);
    request.config_plox_id = PloxText(configPloxId);
    request.vm_id = PloxText(vmId);
    request.data_only = dataOnly;
    request.count_only = true;
    const PloxExchange answer(request, ploxd__proto__query_virtual_volume_with_vmid_response__init);
    *count = answer.reply == nullptr ? 0 : static_cast<uint32_t>(answer.reply->plox_count);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    return answer.error;
}

PloxLibError PloxLib_QueryPlox(void) {
    return PLOXLIB_NOT_SUPPORTED;
}

PloxLibError PloxLib_GetDefaultProfile(const char* containerId, const char* type, char** profile) {
    if (profile == nullptr) {
        PLOX_REPORT("profile is NULL ");
        return PLOXLIB_BAD_PARAM;
    }
    *profile = nullptr;
    if (containerId == nullptr || type == nullptr) {
        PLOX_REPORT("One of the params is NULL ");
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__default_profile_for_storage_container_request__init);
    request.container_uuid = PloxText(containerId);
    if (!PloxLibTypeFromText(type, &request.plox_type)) {
        PLOX_REPORT("PloxType passed is Unknown");
        return PLOXLIB_BAD_PARAM;
    }
    const PloxExchange answer(request,
                              ploxd__proto__default_profile_for_storage_container_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        return answer.error;
    }
    if (answer.reply != nullptr) {
        *profile = PloxTake(answer.reply->profile);
    }
    PLOX_LOG_AT(10, "Successful, Profile %s cid %s", *profile, containerId);
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_QueryPloxErrorCount(PloxLibDiagnosticResult** result) {
    auto request = PloxMessage(ploxd__proto__query_plox_diagnostic_data_request__init);
    request.type =
        PLOXD__PROTO__QUERY_PLOX_DIAGNOSTIC_DATA_REQUEST__DIAGNOSTIC_DATA_TYPE__PloxErrorCount;
    const PloxExchange answer(request, ploxd__proto__query_plox_diagnostic_data_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    if (answer.reply != nullptr) {
        const size_t count = answer.reply->n_data_formated;
        *result = PloxNewRecord(PloxLibDiagnosticResult{.count = static_cast<int32_t>(count),
                                                        .lines = NewTexts(count)});
        for (size_t i = 0; i < count; i++) {
            (*result)->lines[i] = PloxTake(answer.reply->data_formated[i]);
        }
    }
    return answer.error;
}

void PloxLib_FreePloxDiagnosticResult(PloxLibDiagnosticResult* result) {
    if (result == nullptr) {
        return;
    }
    for (int32_t i = 0; i < result->count; i++) {
        free(result->lines[i]);
    }
    free(result->lines);
    free(result);
}
