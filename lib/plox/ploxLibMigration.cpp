#include "plox/ploxLibMigration.h"

#include <string.h>

#include <algorithm>
#include <vector>

#include "base/str.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTaskInt.h"

namespace {

constexpr int resolveTries = 100;

// Both ways to end a change of binding have requests and answers of the same form.
template <typename Request, typename Response>
PloxLibError EndBindingChange(const char* containerId, const char* const* ploxIds, uint32_t count,
                              PloxLibBatchResult** result, void (*initRequest)(Request*),
                              void (*initResponse)(Response*)) {
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
        return PLOXLIB_BAD_PARAM;
    }
    if (ploxIds == nullptr || count == 0) {
        PLOX_REPORT("Bad ploxIdvec information");
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    auto request = PloxMessage(initRequest);
    request.container_uuid = PloxText(containerId);
    request.n_plox_uuid = count;
    request.plox_uuid = PloxTexts(ploxIds);
    PloxExchange answer(request, initResponse);
    if (answer.error == PLOXLIB_SUCCESS &&
        (answer.reply == nullptr || answer.reply->n_result == 0)) {
        answer.error = PLOXLIB_BAD_RESPONSE;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
        return answer.error;
    }
    PLOX_LOG_AT(10, "Successful");
    *result = PloxNewRecord(PloxLibBatchResult{});
    PloxLibCopyBatchResultIpc(answer.reply->result, answer.reply->n_result, *result);
    return PLOXLIB_SUCCESS;
}

// The daemon's results by position. What it leaves out is no success, and what it adds is ignored.
bool PloxLibBatchResultToFailoverMap(Ploxd__Proto__BatchResult** results, size_t resultCount,
                                     uint32_t count, PloxLibFailoverMapEntry* entries) {
    if (resultCount == 0) {
        PLOX_REPORT("Failed to convert response vector to batchResult");
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        entries[i].result = PLOXLIB_BAD_RESPONSE;
    }
    PloxLibBatchResult codes;
    PloxLibCopyBatchResultIpc(results, std::min<size_t>(resultCount, count), &codes);
    for (int32_t i = 0; i < codes.count; i++) {
        entries[i].result = codes.codes[i];
    }
    free(codes.codes);
    return true;
}

template <typename Request, typename Response>
PloxLibError SendFailoverMap(const char* containerId, uint32_t count,
                             PloxLibFailoverMapEntry* entries, void (*initRequest)(Request*),
                             void (*initResponse)(Response*)) {
    std::vector<Ploxd__Proto__FailoverMapping> mappings(count);
    std::vector<Ploxd__Proto__FailoverMapping*> pointers(count);
    for (uint32_t i = 0; i < count; i++) {
        mappings[i] = PloxMessage(ploxd__proto__failover_mapping__init);
        mappings[i].src_id = PloxText(entries[i].sourceId);
        mappings[i].tgt_id = PloxText(entries[i].targetId);
        pointers[i] = &mappings[i];
    }
    auto request = PloxMessage(initRequest);
    request.container_uuid = PloxText(containerId);
    request.n_failover_map = pointers.size();
    request.failover_map = pointers.data();
    const PloxExchange answer(request, initResponse);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        return answer.error;
    }
    const size_t received = answer.reply == nullptr ? 0 : answer.reply->n_result;
    if (!PloxLibBatchResultToFailoverMap(received == 0 ? nullptr : answer.reply->result, received,
                                         count, entries)) {
        PLOX_REPORT("Failed to process response");
        return PLOXLIB_BAD_RESPONSE;
    }
    return PLOXLIB_SUCCESS;
}

void Store(char** target, const char* text, size_t length) {
    if (target != nullptr) {
        *target = UtilSafeStrndup0(text, length);
    }
}

}  // namespace

PloxLibError PloxLib_PrepareForBindingChange(const char* containerId, const char* const* ploxIds,
                                             uint32_t count, const char* destinationHostId,
                                             PloxLibTaskParams* params) {
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
        return PLOXLIB_BAD_PARAM;
    }
    if (ploxIds == nullptr || count == 0) {
        PLOX_REPORT("Bad PloxIdVec information");
        return PLOXLIB_BAD_PARAM;
    }
    if (destinationHostId == nullptr || *destinationHostId == '\0') {
        PLOX_REPORT("%s : NULL destHostId provided.Failing request", __func__);
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__prepare_for_binding_change_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_plox_uuid_vec = count;
    request.plox_uuid_vec = PloxTexts(ploxIds);
    request.dest_host_id = PloxText(destinationHostId);
    return PloxLibStartTask(request, params);
}

PloxLibError PloxLib_CancelBindingChange(const char* containerId, const char* const* ploxIds,
                                         uint32_t count, PloxLibBatchResult** result) {
    return EndBindingChange(containerId, ploxIds, count, result,
                            ploxd__proto__cancel_binding_change_request__init,
                            ploxd__proto__cancel_binding_change_response__init);
}

PloxLibError PloxLib_BindingChangeComplete(const char* containerId, const char* const* ploxIds,
                                           uint32_t count, PloxLibBatchResult** result) {
    return EndBindingChange(containerId, ploxIds, count, result,
                            ploxd__proto__binding_change_complete_request__init,
                            ploxd__proto__binding_change_complete_response__init);
}

PloxLibError PloxLib_FailoverFixMetadata(const char* containerId, uint32_t count,
                                         PloxLibFailoverMapEntry* entries) {
    if (count == 0) {
        return PLOXLIB_SUCCESS;
    }
    if (containerId == nullptr || entries == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    return SendFailoverMap(containerId, count, entries,
                           ploxd__proto__failover_fix_metadata_request__init,
                           ploxd__proto__failover_fix_metadata_response__init);
}

PloxLibError PloxLib_ResolveDuplicateNSForSC(const char* containerId, uint32_t count,
                                             PloxLibFailoverMapEntry* entries) {
    if (count == 0) {
        return PLOXLIB_SUCCESS;
    }
    if (containerId == nullptr || entries == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    // The daemon deals with some at a time.
    PloxLibError error = PLOXLIB_TOO_MANY;
    for (int i = 0; i < resolveTries && error == PLOXLIB_TOO_MANY; i++) {
        error = SendFailoverMap(containerId, count, entries,
                                ploxd__proto__resolve_duplicate_nsfor_screquest__init,
                                ploxd__proto__resolve_duplicate_nsfor_scresponse__init);
    }
    return error;
}

char* PloxLib_EncodeLastFailoverInfo(const char* first, const char* second, const char* third,
                                     char** info) {
    *info = Str_SafeAsprintf(nullptr, "%s/%s/%s", first, second, third);
    return *info;
}

int32_t PloxLib_DecodeLastFailoverInfo(const char* info, char** first, char** second,
                                       char** third) {
    const char* firstEnd = info == nullptr ? nullptr : strchr(info, '/');
    const char* secondEnd = firstEnd == nullptr ? nullptr : strchr(firstEnd + 1, '/');
    if (secondEnd == nullptr) {
        PLOX_REPORT("Invalid ZDR_LastFailoverInfo, can't decode %s\n", info);
        return 1;
    }
    Store(first, info, static_cast<size_t>(firstEnd - info));
    Store(second, firstEnd + 1, static_cast<size_t>(secondEnd - firstEnd - 1));
    Store(third, secondEnd + 1, strlen(secondEnd + 1));
    return 0;
}
