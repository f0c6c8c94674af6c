#include "plox/ploxLibDaemon.h"

#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTaskInt.h"

namespace {

template <typename Number>
void SetOptional(const int32_t* value, protobuf_c_boolean* has, Number* field) {
    if (value != nullptr) {
        *has = true;
        *field = *value;
    }
}

// New rules and changed ones travel alike.
template <typename Request, typename Response>
bool SendRule(const char* operation, const char* fault, int32_t frequency, int32_t maximumMs,
              void (*initRequest)(Request*), void (*initResponse)(Response*), const char* refusal) {
    auto request = PloxMessage(initRequest);
    request.gort_operation = PloxText(operation);
    request.fault = PloxText(fault);
    request.target_freq_in_requests = frequency;
    request.max_time_ms = maximumMs;
    const PloxExchange answer(request, initResponse);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
        return false;
    }
    if (answer.reply == nullptr || !answer.reply->result) {
        PLOX_REPORT("%s", refusal);
        return false;
    }
    PLOX_LOG_AT(10, "Successful");
    return true;
}

}  // namespace

PloxLibError PloxLib_IsPloxdReady(bool* isReady) {
    if (isReady == nullptr) {
        PLOX_REPORT("NULL isReady");
        return PLOXLIB_BAD_PARAM;
    }
    PloxExchange answer(PloxMessage(ploxd__proto__ploxd_is_ready_request__init),
                        ploxd__proto__ploxd_is_ready_response__init);
    if (answer.error == PLOXLIB_SUCCESS && answer.reply == nullptr) {
        answer.error = PLOXLIB_BAD_RESPONSE;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("IsPloxdReady failed with error %d msg %s", answer.error,
                    PloxLib_Err2String(answer.error));
        return answer.error;
    }
    *isReady = answer.reply->is_ready != 0;
    PLOX_LOG_AT(10, "IsPloxdReady operation successful");
    return PLOXLIB_SUCCESS;
}

PloxLibErrorEx PloxLib_ScheduleHostRefresh(void) {
    const PloxExchange answer(PloxMessage(ploxd__proto__schedule_host_refresh_request__init),
                              ploxd__proto__schedule_host_refresh_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return {.code = answer.error};
}

PloxLibErrorEx PloxLib_IncreaseContainersEventPollerFrequency(uint32_t count,
                                                              const char* const* containerIds) {
    if (count == 0) {
        PLOX_REPORT("No ContainerIds passed to%s", __func__);
        return {.code = PLOXLIB_BAD_PARAM};
    }
    auto request =
        PloxMessage(ploxd__proto__increase_container_event_poller_frequency_request__init);
    request.n_container_uuid = count;
    request.container_uuid = PloxTexts(containerIds);
    const PloxExchange answer(
        request, ploxd__proto__increase_container_event_poller_frequency_response__init);
    const PloxLibErrorEx result = {.code = answer.error};
    if (result.code != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", result.code, PloxLib_ErrorExStr(result));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return result;
}

PloxLibError PloxLib_ActivateProvider(const char* arrayId, const char* providerId,
                                      const char* activeProviderUrl, PloxLibTaskParams* params) {
    auto request = PloxMessage(ploxd__proto__activate_provider_request__init);
    request.array_id = PloxText(arrayId);
    request.vp_id = PloxText(providerId);
    request.current_active_vp_url = PloxText(activeProviderUrl);
    return PloxLibStartTask(request, params);
}

PloxLibErrorEx PloxLib_NotifyPeApdEvent(const char* endpointHostId, PloxLibPEEvent event,
                                        PloxLibStorageContainerIdResult** result) {
    if (event > PLOXLIB_PE_PDL_END) {
        return {.code = PLOXLIB_BAD_PARAM};
    }
    auto request = PloxMessage(ploxd__proto__notify_pe_apd_event_request__init);
    request.pe_host_id = PloxText(endpointHostId);
    request.pe_event_type = static_cast<Ploxd__Proto__ProtocolEndpointAPDEventType>(event + 1);
    const PloxExchange answer(request, ploxd__proto__notify_pe_apd_event_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        const PloxLibErrorEx failure = {.code = answer.error};
        PLOX_REPORT("failed with error (%d) %s", failure.code, PloxLib_ErrorExStr(failure));
        return failure;
    }
    const size_t count = answer.reply == nullptr ? 0 : answer.reply->n_affected_container_uuid;
    PLOX_LOG_AT(10, "success with %zu containers", count);
    *result = PloxNewList<PloxLibStorageContainerIdResult>(count);
    for (size_t i = 0; i < count; i++) {
        (*result)->ids[i] = PloxTake(answer.reply->affected_container_uuid[i]);
    }
    return {};
}

void PloxLib_FreeStorageContainerIdResult(PloxLibStorageContainerIdResult* result) {
    for (int32_t i = 0; result != nullptr && i < result->count; i++) {
        free(result->ids[i]);
    }
    free(result);
}

PloxLibError PloxLib_NotifyChapEvent(PloxLibChapEvent event) {
    if (event > PLOXLIB_CHAP_HOST_REFRESH) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__notify_chap_event_request__init);
    request.notify_event_type = static_cast<Ploxd__Proto__NotifyChapEventType>(event + 1);
    const PloxExchange answer(request, ploxd__proto__notify_chap_event_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("NotifyChapEvent failed with error %d msg %s", answer.error,
                    PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "NotifyChapEvent operation successful");
    }
    return answer.error;
}

PloxLibError PloxLib_DiscoverNvmeSubsystem(const char* arrayId, const char* adapterName) {
    auto request = PloxMessage(ploxd__proto__discover_nvme_subsystem_request__init);
    request.array_id = PloxText(arrayId);
    request.adapter_name = PloxText(adapterName);
    const PloxExchange answer(request, ploxd__proto__discover_nvme_subsystem_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("DiscoverNvmeSubsystem Failed with error (%d) %s", answer.error,
                    PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "DiscoverNvmeSubsystem Successful.");
    }
    return answer.error;
}

PloxLibError PloxLib_DebugCommand(const int32_t* logLevel, const int32_t* dumpObjects,
                                  const int32_t* unbindIntervalSeconds, const int32_t* flushCache) {
    auto request = PloxMessage(ploxd__proto__debug_command_request__init);
    SetOptional(logLevel, &request.has_log_level, &request.log_level);
    SetOptional(dumpObjects, &request.has_dump_objects, &request.dump_objects);
    SetOptional(unbindIntervalSeconds, &request.has_unbind_interval_sec,
                &request.unbind_interval_sec);
    SetOptional(flushCache, &request.has_flush_cache, &request.flush_cache);
    const PloxExchange answer(request, ploxd__proto__debug_command_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return answer.error;
}

bool PloxLib_SetFaultInjectionEnabled(bool enabled) {
    auto request = PloxMessage(ploxd__proto__set_fault_injection_enabled_request__init);
    request.enabled = enabled;
    const PloxExchange answer(request, ploxd__proto__set_fault_injection_enabled_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
        return false;
    }
    if (answer.reply == nullptr || !answer.reply->result) {
        PLOX_REPORT("Changing fault injection to %s failed", enabled ? "true" : "false");
        return false;
    }
    PLOX_LOG_AT(10, "Successfully %s fault injection", enabled ? "enabled" : "disabled");
    return true;
}

bool PloxLib_AddFaultInjectionRule(const char* operation, const char* fault, int32_t frequency,
                                   int32_t maximumMs) {
    return SendRule(operation, fault, frequency, maximumMs,
                    ploxd__proto__add_fault_injection_rule_request__init,
                    ploxd__proto__add_fault_injection_rule_response__init,
                    "Rule could not be added");
}

bool PloxLib_ModifyFaultInjectionRule(const char* operation, const char* fault, int32_t frequency,
                                      int32_t maximumMs) {
    return SendRule(operation, fault, frequency, maximumMs,
                    ploxd__proto__modify_fault_injection_rule_request__init,
                    ploxd__proto__modify_fault_injection_rule_response__init,
                    "Rule could not be modified");
}
