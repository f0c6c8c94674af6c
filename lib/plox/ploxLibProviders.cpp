#include "plox/ploxLibProviders.h"

#include "base/str.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibProvidersInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

// The daemon counts the states from 1.
Ploxd__Proto__VendorProviderStatus StatusToIpc(PloxLibVPStatus status) {
    return status < PLOXLIB_VP_UNKNOWN ? static_cast<Ploxd__Proto__VendorProviderStatus>(status + 1)
                                       : PLOXD__PROTO__VENDOR_PROVIDER_STATUS__VP_STATUS_UNKNOWN;
}

PloxLibVPStatus StatusFromIpc(int status) {
    return status >= PLOXD__PROTO__VENDOR_PROVIDER_STATUS__VP_ONLINE &&
                   status <= PLOXD__PROTO__VENDOR_PROVIDER_STATUS__VP_SSL_ERROR
               ? static_cast<PloxLibVPStatus>(status - 1)
               : PLOXLIB_VP_UNKNOWN;
}

PloxLibBatchSizes TakeBatchSizes(const Ploxd__Proto__GortBatchSize* message) {
    const auto size = [](bool isPresent, int32_t value) {
        return isPresent ? static_cast<uint32_t>(value) : PLOXLIB_NO_BATCH_SIZE;
    };
    const auto absent = PloxMessage(ploxd__proto__gort_batch_size__init);
    const Ploxd__Proto__GortBatchSize& m = message == nullptr ? absent : *message;
    return {
        .standard = size(m.has_default_max, m.default_max),
        .snapshot = size(m.has_snapshot_virtual_volume_max, m.snapshot_virtual_volume_max),
        .bind = size(m.has_bind_virtual_volume_max, m.bind_virtual_volume_max),
        .unbind = size(m.has_unbind_virtual_volume_max, m.unbind_virtual_volume_max),
        .taskUpdate = size(m.has_get_task_update_ex_max, m.get_task_update_ex_max),
        .spaceStats =
            size(m.has_space_stats_for_virtual_volume_max, m.space_stats_for_virtual_volume_max),
        .volumeInfo = size(m.has_query_virtual_volume_info_max, m.query_virtual_volume_info_max),
        .metadataUpdate = size(m.has_update_virtual_volume_metadata_ex_max,
                               m.update_virtual_volume_metadata_ex_max),
    };
}

PloxLibVirtualHostConfig* TakeVirtualHost(const Ploxd__Proto__VirtualHostConfiguration* message) {
    if (message == nullptr) {
        return nullptr;
    }
    auto* host = PloxNewRecord(PloxLibVirtualHostConfig{.port = message->service_port});
    Str_Snprintf(host->serviceHost, sizeof host->serviceHost, "%s", message->service_host);
    if (message->virtual_host_name != nullptr) {
        Str_Snprintf(host->virtualHostName, sizeof host->virtualHostName, "%s",
                     message->virtual_host_name);
    }
    return host;
}

PloxLibVPInfo TakeProvider(Ploxd__Proto__VendorProviderInfo* message) {
    const size_t arrayCount = message->n_related_storage_array;
    auto* arrays =
        static_cast<PloxLibRelatedArray*>(UtilSafeCalloc0(arrayCount, sizeof(PloxLibRelatedArray)));
    for (size_t i = 0; i < arrayCount; i++) {
        Ploxd__Proto__RelatedStorageArray* array = message->related_storage_array[i];
        arrays[i] = {.arrayId = PloxTake(array->array_id),
                     .active = array->active != 0,
                     .priority = array->priority};
    }
    return {.name = PloxTake(message->identifier),
            .url = PloxTake(message->url),
            .uuid = PloxTake(message->uuid),
            .status = StatusFromIpc(message->status),
            .statusMessage = PloxTake(message->status_message),
            .selfSignedCertificate = PloxTake(message->self_signed_cert),
            .virtualHost = TakeVirtualHost(message->virtual_host_config),
            .relatedArrays = arrays,
            .version = message->has_version ? message->version : 0,
            .relatedArrayCount = static_cast<int32_t>(arrayCount),
            .connections = static_cast<uint32_t>(message->number_of_connections),
            .batchSizes = TakeBatchSizes(message->batch_size)};
}

void FreeProvider(const PloxLibVPInfo& provider) {
    for (int32_t i = 0; i < provider.relatedArrayCount; i++) {
        free(provider.relatedArrays[i].arrayId);
    }
    free(provider.relatedArrays);
    free(provider.virtualHost);
    free(provider.selfSignedCertificate);
    free(provider.statusMessage);
    free(provider.uuid);
    free(provider.url);
    free(provider.name);
}

}  // namespace

PloxLibConvertVPInfo::PloxLibConvertVPInfo(const PloxLibVPInfo* providers, uint32_t count) {
    for (uint32_t i = 0; i < count; i++) {
        const PloxLibVPInfo& source = providers[i];
        PLOX_LOG_AT(14, "vpName: %s, URL : %s", source.name, source.url);
        auto info = PloxMessage(ploxd__proto__vendor_provider_info__init);
        info.identifier = source.name;
        info.uuid = source.uuid;
        info.url = source.url;
        info.has_version = true;
        info.version = source.version;
        info.self_signed_cert = source.selfSignedCertificate;
        info.status = StatusToIpc(source.status);
        info.status_message = source.statusMessage;
        if (source.virtualHost != nullptr) {
            auto host = PloxMessage(ploxd__proto__virtual_host_configuration__init);
            host.service_host = source.virtualHost->serviceHost;
            host.virtual_host_name = source.virtualHost->virtualHostName;
            host.has_service_port = true;
            host.service_port = source.virtualHost->port;
            info.virtual_host_config = &mHosts.emplace_back(host);
        }
        auto& arrays = mArrayLists.emplace_back();
        for (int32_t j = 0; j < source.relatedArrayCount; j++) {
            auto array = PloxMessage(ploxd__proto__related_storage_array__init);
            array.array_id = source.relatedArrays[j].arrayId;
            array.active = source.relatedArrays[j].active;
            array.priority = source.relatedArrays[j].priority;
            arrays.push_back(&mArrays.emplace_back(array));
        }
        info.n_related_storage_array = arrays.size();
        info.related_storage_array = arrays.data();
        mEntries.push_back(&mInfos.emplace_back(info));
    }
}

PloxLibErrorEx PloxLib_UpdateVendorProvider(const PloxLibVPInfo* providers, uint32_t count) {
    if (providers == nullptr || count == 0) {
        PLOX_REPORT("%s called with : (numVp = %d)", __func__, count);
        return {.code = PLOXLIB_BAD_PARAM};
    }
    PloxLibConvertVPInfo infos(providers, count);
    auto request = PloxMessage(ploxd__proto__update_gort_provider_request__init);
    request.n_vp_info = infos.count();
    request.vp_info = infos.entries();
    const PloxExchange answer(request, ploxd__proto__update_gort_provider_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return {.code = answer.error};
}

PloxLibErrorEx PloxLib_GetVendorProviders(const char* name, PloxLibVPInfoResult** result) {
    auto request = PloxMessage(ploxd__proto__list_gort_provider_request__init);
    request.vp_name = PloxText(name);
    const PloxExchange answer(request, ploxd__proto__list_gort_provider_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        return {.code = answer.error};
    }
    PLOX_LOG_AT(10, "Successful");
    const size_t count = answer.reply == nullptr ? 0 : answer.reply->n_vp_info;
    *result = static_cast<PloxLibVPInfoResult*>(
        UtilSafeCalloc0(1, sizeof(PloxLibVPInfoResult) + count * sizeof(PloxLibVPInfo)));
    (*result)->count = static_cast<uint32_t>(count);
    for (size_t i = 0; i < count; i++) {
        (*result)->infos[i] = TakeProvider(answer.reply->vp_info[i]);
    }
    return {};
}

void PloxLib_FreeVendorProviderResult(PloxLibVPInfoResult* result) {
    for (uint32_t i = 0; result != nullptr && i < result->count; i++) {
        FreeProvider(result->infos[i]);
    }
    free(result);
}

PloxLibErrorEx PloxLib_UnregisterVendorProvider(const char* name) {
    auto request = PloxMessage(ploxd__proto__unregister_gort_provider_request__init);
    request.identifier = PloxText(name);
    const PloxExchange answer(request, ploxd__proto__unregister_gort_provider_response__init);
    if (answer.error != PLOXLIB_SUCCESS && answer.error != PLOXLIB_NOT_FOUND) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
        return {.code = answer.error};
    }
    PLOX_LOG_AT(10, "Successful");
    return {};
}

PloxLibError PloxLib_VendorProviderInjectFault(const char* name, const char* url,
                                               PloxLibVPStatus status, int32_t relatedArrayCount,
                                               const PloxLibRelatedArray* relatedArrays) {
    const PloxLibVPInfo provider = {
        .name = PloxText(name),
        .url = PloxText(url),
        .status = status,
        .relatedArrays = const_cast<PloxLibRelatedArray*>(relatedArrays),
        .relatedArrayCount = relatedArrayCount};
    PloxLibConvertVPInfo infos(&provider, 1);
    auto request = PloxMessage(ploxd__proto__gort_provider_inject_fault_request__init);
    request.vp_info = infos.entries()[0];
    const PloxExchange answer(request, ploxd__proto__gort_provider_inject_fault_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful for %s", name);
    }
    return answer.error;
}

PloxLibError PloxLib_UpdateHostInfo(const char* managementGuid, const char* hostNqn) {
    if (managementGuid == nullptr && hostNqn == nullptr) {
        PLOX_WARN("Invalid arguments passed");
        return PLOXLIB_SUCCESS;
    }
    auto request = PloxMessage(ploxd__proto__update_host_info_request__init);
    request.kormesh_guid = PloxText(managementGuid);
    request.host_nqn = PloxText(hostNqn);
    const PloxExchange answer(request, ploxd__proto__update_host_info_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error: %s", PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful.");
    }
    return answer.error;
}
