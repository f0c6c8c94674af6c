/*
 * Asks the daemon about storage containers, storage arrays and protocol endpoints, and has it add,
 * change or remove containers. Answers are turned from IPC messages into records by nested
 * converters: a container takes its arrays, an array its endpoints and subsystems, an endpoint its
 * in-band id. Texts pass from the message to the record, and the public Free functions release
 * them again from the outside in. A converter that fails leaves a record filled in part but fit to
 * be freed, and the public function then drops the whole result. This works because pointer arrays
 * start out zeroed and each record is hung into its parent before it is filled.
 */
#include "plox/ploxLibContainers.h"

#include <memory>
#include <vector>

#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibProvidersInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

using OwnedPEInfo = std::unique_ptr<PloxLibPEInfo, PloxRecordDeleter<PloxLib_FreePEInfo>>;

// The zeroed slots matter: FreeAll() skips NULL entries, so an array can be freed at whatever
// point its filling stopped.
template <typename T>
T** NewPointers(size_t count) {
    return static_cast<T**>(UtilSafeCalloc0(count, sizeof(T*)));
}

// Only the outer array is new. The texts in it come out of the message and belong to the result
// from then on, to be freed with FreeTexts().
char** TakeTexts(char** texts, size_t count) {
    char** taken = NewPointers<char>(count);
    for (size_t i = 0; i < count; i++) {
        taken[i] = PloxTake(texts[i]);
    }
    return taken;
}

// Also fits a list that was never filled: with a count of 0 the loop doesn't run, and free()
// accepts NULL.
void FreeTexts(char** texts, uint32_t count) {
    for (uint32_t i = 0; i < count; i++) {
        free(texts[i]);
    }
    free(texts);
}

// Frees an array of records, also one that was only filled in part.
template <typename T, typename Free>
void FreeAll(T** records, uint32_t count, Free&& freeRecord) {
    // `count` is the planned number, not the number reached. If the second of 3 endpoints was bad,
    // the slots hold a record, NULL, NULL, and only the first is passed to `freeRecord`.
    for (uint32_t i = 0; i < count; i++) {
        if (records[i] != nullptr) {
            freeRecord(records[i]);
        }
    }
    free(records);
}

void FreeSubsystem(PloxLibNvmeSubsystemInfo* info) {
    free(info->nqn);
    free(info->storageArrayId);
    free(info);
}

void FreeSyncState(PloxLibArraySyncState* state) {
    free(state->arrayUuid);
    free(state->syncState);
    free(state);
}

// Must cope with a record fresh from PloxNewRecord(), whose counts are 0 and pointers NULL, as
// well as with one that TakeArray() gave up on. `providers` is set by PloxLib_GetStorageArrays()
// alone and stays empty in the arrays of a container.
void PloxLibFreeStorageArrayInfo(PloxLibStorageArrayInfo* info) {
    free(info->uuid);
    free(info->name);
    free(info->vendorId);
    free(info->modelId);
    FreeAll(info->endpoints, info->endpointCount, PloxLib_FreePEInfo);
    FreeAll(info->nvmeSubsystems, info->nvmeSubsystemCount, FreeSubsystem);
    FreeTexts(info->providers, info->providerCount);
    free(info);
}

// Releases the whole tree below a container, so pointers to its arrays or endpoints are dead
// afterwards. A new owned field in the record needs its free() here, or it leaks with each query.
void PloxLibFreeStorageContainerInfo(PloxLibStorageContainerInfo* info) {
    free(info->name);
    free(info->providerUrl);
    free(info->uuid);
    free(info->endpointType);
    FreeAll(info->arrays, info->arrayCount, PloxLibFreeStorageArrayInfo);
    FreeTexts(info->stretchedEndpoints, info->stretchedEndpointCount);
    FreeAll(info->syncStates, info->syncStateCount, FreeSyncState);
    free(info);
}

// `kind` and `id` say in the log what it is about.
uint32_t TakeStretched(bool isPresent, int value, const char* kind, const char* id) {
    // A property that the daemon didn't send counts as not stretched, without a warning. A value
    // that is neither Yes nor No is treated the same but is logged.
    if (!isPresent || value == PLOXD__PROTO__STRETCHED_PROPERTY__No) {
        return 0;
    }
    if (value == PLOXD__PROTO__STRETCHED_PROPERTY__Yes) {
        return 1;
    }
    PLOX_WARN("Bad stretched value %d for %s %s", value, kind, id);
    return 0;
}

// FALSE for an endpoint of a type that isn't known here.
bool TakeInbandId(Ploxd__Proto__ProtocolEndpointInfo* message, PloxLibPEInfo* info) {
    // The texts go into `info` even when FALSE is returned in the end, so the caller has to free
    // the record in both cases.
    Ploxd__Proto__ProtocolEndpointInbandId* source = message->in_band_id;
    info->inbandId = PloxNewRecord(PloxLibPEInbandId{});
    PloxLibPEInbandId& id = *info->inbandId;
    // SCSI, NFS and NFS 4.x are the types taken. SCSI and NFS are finished inside the switch; NFS
    // 4.x leaves it by `break`, as it alone needs the authentication and address fields below.
    switch (source->pe_type) {
        case PLOXD__PROTO__PLOX_PETYPE__PETypeScsi:
            id.kind = PLOXLIB_PE_SCSI;
            id.scsi.lunId = PloxTake(source->lun_id);
            return true;
        case PLOXD__PROTO__PLOX_PETYPE__PETypeNfs:
            id.kind = PLOXLIB_PE_NFS;
            id.nfs.ipAddress = PloxTake(source->ip_address);
            id.nfs.serverMount = PloxTake(source->server_mount);
            return true;
        case PLOXD__PROTO__PLOX_PETYPE__PETypeNfs4x:
            break;
        default:
            PLOX_REPORT("Bad PE type %d from VP", source->pe_type);
            return false;
    }
    id.kind = PLOXLIB_PE_NFS4X;
    id.nfs4x.serverMount = PloxTake(source->server_mount);
    id.nfs4x.serverScope = PloxTake(source->server_scope);
    id.nfs4x.serverMajor = PloxTake(source->server_major);
    id.nfs4x.serverMinor = PloxTake(source->server_minor);
    // FALSE also for an NFS 4.x endpoint whose authentication is neither system nor Kerberos 5,
    // although its type is known.
    if (message->auth_type != PLOXD__PROTO__PROTOCOL_ENDPOINT_AUTH__PEAuthSystem &&
        message->auth_type != PLOXD__PROTO__PROTOCOL_ENDPOINT_AUTH__PEAuthKerberos5) {
        PLOX_WARN("Bad AuthType type (%d) from ploxd", message->auth_type);
        return false;
    }
    // The cast relies on both enumerations giving system and Kerberos 5 the same numbers; a change
    // to either must keep that.
    info->authType = static_cast<PloxLibNFSAuthType>(message->auth_type);
    info->user = PloxTake(message->user);
    info->ipAddressCount = static_cast<uint32_t>(message->n_ip_address_array);
    info->ipAddresses = TakeTexts(message->ip_address_array, message->n_ip_address_array);
    return true;
}

// NULL when the message makes no sense.
PloxLibPEInfo* PloxLibIpcToProtocolEndpointInfo(Ploxd__Proto__ProtocolEndpointInfo* message) {
    // Held by a smart pointer until the end, so that the early return frees what was taken so far
    // by way of PloxLib_FreePEInfo().
    OwnedPEInfo info(
        PloxNewRecord(PloxLibPEInfo{.uuid = PloxTake(message->uuid),
                                    .hostId = PloxTake(message->host_id),
                                    .storageArrayId = PloxTake(message->storage_array_id),
                                    .accessible = message->is_accessible != 0,
                                    .configured = message->is_configured != 0}));
    if (!TakeInbandId(message, info.get())) {
        return nullptr;
    }
    info->arrayIdCount = static_cast<uint32_t>(message->n_pe_array_ids);
    info->arrayIds = TakeTexts(message->pe_array_ids, message->n_pe_array_ids);
    // The id for the log comes from the record, because the text has been taken over from the
    // message above.
    info->stretched = TakeStretched(message->has_is_used_by_stretched_container,
                                    message->is_used_by_stretched_container, "pe", info->uuid);
    // From here on the caller owns the record and must free it with PloxLib_FreePEInfo().
    return info.release();
}

// FALSE when an endpoint makes no sense; the array may then be filled in part.
bool TakeArray(Ploxd__Proto__StorageArrayInfo* message, PloxLibStorageArrayInfo* info) {
    *info = {.uuid = PloxTake(message->uuid),
             .name = PloxTake(message->name),
             .vendorId = PloxTake(message->vendor_id),
             .modelId = PloxTake(message->model_id),
             .endpointCount = static_cast<uint32_t>(message->n_pe),
             .endpoints = NewPointers<PloxLibPEInfo>(message->n_pe),
             .nvmeSubsystemCount = static_cast<uint32_t>(message->n_nvme_subsystems),
             .nvmeSubsystems = NewPointers<PloxLibNvmeSubsystemInfo>(message->n_nvme_subsystems)};
    // `endpointCount` already has the full number. That is harmless on the early return, because
    // the slots not reached are still NULL.
    for (size_t i = 0; i < message->n_pe; i++) {
        info->endpoints[i] = PloxLibIpcToProtocolEndpointInfo(message->pe[i]);
        if (info->endpoints[i] == nullptr) {
            return false;
        }
    }
    // Unlike endpoints, subsystems have nothing that could be refused, so this loop can't fail.
    for (size_t i = 0; i < message->n_nvme_subsystems; i++) {
        Ploxd__Proto__NvmeSubsystemInfo* subsystem = message->nvme_subsystems[i];
        info->nvmeSubsystems[i] = PloxNewRecord(
            PloxLibNvmeSubsystemInfo{.nqn = PloxTake(subsystem->nqn),
                                     .storageArrayId = PloxTake(subsystem->storage_array_id),
                                     .online = subsystem->is_online != 0});
    }
    return true;
}

// Arrays into `arrays`, which has room for them all. FALSE as above.
bool TakeArrays(Ploxd__Proto__StorageArrayInfo** messages, size_t count,
                PloxLibStorageArrayInfo** arrays) {
    // The record is stored in its slot before TakeArray() fills it. If that fails, the caller's
    // Free function finds it there, and nothing needs to be undone here.
    for (size_t i = 0; i < count; i++) {
        arrays[i] = PloxNewRecord(PloxLibStorageArrayInfo{});
        if (!TakeArray(messages[i], arrays[i])) {
            return false;
        }
    }
    return true;
}

// Errs on the side of access: a missing, uninitialized or unknown value counts as accessible, and
// only an explicit Degraded or Unaccessible says otherwise. An unknown value is logged as well.
PloxLibContainerAccessibility TakeAccessibility(const Ploxd__Proto__StorageContainerInfo& message) {
    if (!message.has_accessibility) {
        return PLOXLIB_ACCESSIBLE;
    }
    switch (message.accessibility) {
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Accessible:
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Uninitialized:
            return PLOXLIB_ACCESSIBLE;
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Degraded:
            return PLOXLIB_DEGRADED;
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Unaccessible:
            return PLOXLIB_INACCESSIBLE;
        default:
            PLOX_WARN("Bad accessibility value %d for container %s", message.accessibility,
                      message.container_uuid);
            return PLOXLIB_ACCESSIBLE;
    }
}

// Keeps two cases apart: PLOXLIB_REASON_NONE means the daemon said that there is no reason,
// PLOXLIB_REASON_UNKNOWN that it sent none or one not known here.
PloxLibContainerInaccessibleReason TakeReason(const Ploxd__Proto__StorageContainerInfo& message) {
    if (!message.has_inaccessiblereason) {
        return PLOXLIB_REASON_UNKNOWN;
    }
    switch (message.inaccessiblereason) {
        case PLOXD__PROTO__INACCESSIBLE_REASON__None:
            return PLOXLIB_REASON_NONE;
        case PLOXD__PROTO__INACCESSIBLE_REASON__ApdStart:
            return PLOXLIB_REASON_APD_START;
        case PLOXD__PROTO__INACCESSIBLE_REASON__ApdTimeout:
            return PLOXLIB_REASON_APD_TIMEOUT;
        case PLOXD__PROTO__INACCESSIBLE_REASON__Pdl:
            return PLOXLIB_REASON_PDL;
        default:
            PLOX_WARN("Bad inaccessible reason %d for container %s", message.inaccessiblereason,
                      message.container_uuid);
            return PLOXLIB_REASON_UNKNOWN;
    }
}

// Takes the daemon's raw value and not the converted one, so the log still shows an uninitialized
// container, which TakeAccessibility() reports as accessible.
const char* AccessibilityText(int value) {
    switch (value) {
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Accessible:
            return PLOXLIB_CONTAINER_ACCESSIBLE;
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Degraded:
            return PLOXLIB_CONTAINER_DEGRADED;
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Unaccessible:
            return PLOXLIB_CONTAINER_UNACCESSIBLE;
        case PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Uninitialized:
            return PLOXLIB_CONTAINER_ACCESSIBILITY_UNINITIALIZED;
        default:
            return PLOXLIB_CONTAINER_ACCESSIBILITY_INVALID;
    }
}

// For the log line of a container. A value outside the four known ones gets a text too, so the
// result is fit for %s in each case.
const char* PloxLibIpcSCInaccessibleReasonToString(int value) {
    switch (value) {
        case PLOXD__PROTO__INACCESSIBLE_REASON__None:
            return PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NONE;
        case PLOXD__PROTO__INACCESSIBLE_REASON__ApdStart:
            return PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_START;
        case PLOXD__PROTO__INACCESSIBLE_REASON__ApdTimeout:
            return PLOXLIB_CONTAINER_INACCESSIBLE_REASON_APD_TIMEOUT;
        case PLOXD__PROTO__INACCESSIBLE_REASON__Pdl:
            return PLOXLIB_CONTAINER_INACCESSIBLE_REASON_PDL;
        default:
            PLOX_WARN("Invalid Container Inaccessible reason is specified.");
            return PLOXLIB_CONTAINER_INACCESSIBLE_REASON_NOTSET;
    }
}

// FALSE as above.
bool PloxLibIpcToStorageContainerInfo(Ploxd__Proto__StorageContainerInfo* message,
                                      PloxLibStorageContainerInfo* info) {
    *info = {
        .name = PloxTake(message->container_name),
        .providerUrl = PloxTake(message->current_vp_url),
        .uuid = message->container_uuid,
        .endpointType = PloxTake(message->container_pe_type),
        .arrayCount = static_cast<uint32_t>(message->n_array),
        .maxPloxSizeMB = message->max_plox_size_mb,
        .stretched = TakeStretched(message->has_isstretched, message->isstretched, "container",
                                   message->container_uuid),
        .accessibility = TakeAccessibility(*message),
        .inaccessibleReason = TakeReason(*message),
        .arrays = NewPointers<PloxLibStorageArrayInfo>(message->n_array),
        .stretchedEndpointCount = static_cast<uint32_t>(message->n_stretched_pe_uuid),
        .stretchedEndpoints = TakeTexts(message->stretched_pe_uuid, message->n_stretched_pe_uuid),
        .syncStateCount = static_cast<uint32_t>(message->n_array_sync),
        .syncStates = NewPointers<PloxLibArraySyncState>(message->n_array_sync)};
    // The record took this pointer over directly, so the message must let go of it or both would
    // free it. That can't happen earlier: TakeStretched(), TakeAccessibility() and TakeReason()
    // read the id from the message for their warnings while the record is being built.
    message->container_uuid = nullptr;
    PLOX_LOG_AT(12, "numStretchedPeIds  = %d container %s", info->stretchedEndpointCount,
                info->uuid);
    for (uint32_t i = 0; i < info->stretchedEndpointCount; i++) {
        PLOX_LOG_AT(12, "stretchedPeUuid %s for container %s", info->stretchedEndpoints[i],
                    info->uuid);
    }
    // Serves the log only; `info` already has what TakeAccessibility() made of the value. A
    // missing value is passed on as 0.
    const int accessibility = message->has_accessibility ? message->accessibility : 0;
    // Containers reported as accessible are logged at level 12, and those in other states at 10,
    // so that the two can be told apart by level.
    const int logLevel =
        accessibility == PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Accessible ? 12 : 10;
    PLOX_LOG_AT(logLevel, "SC name: %s, VP URL: %s, MaxPloxSize: %luMB, %s %s.\n\n", info->name,
                info->providerUrl, info->maxPloxSizeMB, AccessibilityText(accessibility),
                PloxLibIpcSCInaccessibleReasonToString(
                    message->has_inaccessiblereason ? message->inaccessiblereason : 0));
    for (size_t i = 0; i < message->n_array_sync; i++) {
        info->syncStates[i] = PloxNewRecord(
            PloxLibArraySyncState{.arrayUuid = PloxTake(message->array_sync[i]->uuid),
                                  .syncState = PloxTake(message->array_sync[i]->sync_state)});
    }
    // Comes last as the one step that can fail. The other fields are complete by then, and the
    // slots of `info->arrays` that weren't reached are NULL.
    return TakeArrays(message->array, message->n_array, info->arrays);
}

// The three questions about containers have answers of the same form.
template <typename Request, typename Response>
PloxLibErrorEx AskForContainers(const Request& request, void (*initResponse)(Response*),
                                PloxLibStorageContainerResult** result) {
    // Owns the reply while the loop below empties it, so it has to live until the last container
    // is converted.
    const PloxExchange answer(request, initResponse);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
        return {.code = answer.error};
    }
    // No containers is logged but is no error: the caller gets a record with a count of 0, which
    // has to be freed like any other. On an error of the exchange `*result` stays NULL, as
    // PloxLib_GetStorageContainer() set it.
    const size_t count = answer.reply == nullptr ? 0 : answer.reply->n_sc_info;
    if (count == 0) {
        PLOX_REPORT("Failed, did not get container.");
    } else {
        PLOX_LOG_AT(12, "Successful, num container entries: %zu", count);
    }
    *result = PloxNewRecord(PloxLibStorageContainerResult{
        .count = static_cast<uint32_t>(count),
        .containers = NewPointers<PloxLibStorageContainerInfo>(count)});
    for (size_t i = 0; i < count; i++) {
        // Hung into the result before it is filled, so that the free below also reaches a
        // container that failed halfway.
        auto* info = PloxNewRecord(PloxLibStorageContainerInfo{});
        (*result)->containers[i] = info;
        // One bad endpoint spoils the whole answer: containers converted before it are dropped as
        // well. With a bad second container out of 3, the caller gets PLOXLIB_STORAGE_FAULT and
        // not the first one.
        if (!PloxLibIpcToStorageContainerInfo(answer.reply->sc_info[i], info)) {
            // exchange() clears the caller's pointer before the record is freed, so no dangling
            // pointer is left behind.
            PloxLib_FreeStorageContainerResult(std::exchange(*result, nullptr));
            return {.code = PLOXLIB_STORAGE_FAULT};
        }
    }
    return {};
}

}  // namespace

PloxLibErrorEx PloxLib_GetStorageContainer(bool discover, const char* containerId,
                                           PloxLibStorageContainerResult** result) {
    *result = nullptr;
    PLOX_LOG_AT(12, "%s enter", __func__);
    // `discover` goes first, and `containerId` is then ignored.
    if (discover) {
        return AskForContainers(PloxMessage(ploxd__proto__discover_containers_request__init),
                                ploxd__proto__discover_containers_response__init, result);
    }
    // Without an id the known containers are listed, so a caller that means one container must
    // make sure that its id isn't empty.
    if (containerId == nullptr || *containerId == '\0') {
        return AskForContainers(PloxMessage(ploxd__proto__list_containers_request__init),
                                ploxd__proto__list_containers_response__init, result);
    }
    auto request = PloxMessage(ploxd__proto__get_container_request__init);
    request.container_uuid = PloxText(containerId);
    return AskForContainers(request, ploxd__proto__get_container_response__init, result);
}

// Accepts NULL, which is what a failed query leaves in `*result`.
void PloxLib_FreeStorageContainerResult(PloxLibStorageContainerResult* result) {
    if (result != nullptr) {
        FreeAll(result->containers, result->count, PloxLibFreeStorageContainerInfo);
    }
    free(result);
}

PloxLibErrorEx PloxLib_AddStorageContainer(const char* name, const char* containerId,
                                           uint32_t arrayCount, const char* const* arrayIds,
                                           uint32_t stretched) {
    // The message wants an array of pointers, so the entries and the pointers to them are kept
    // side by side. Both vectors get their full size at once; growing `arrays` later would move
    // its entries and leave `pointers` dangling. Both must also outlive the exchange, which only
    // borrows them.
    std::vector<Ploxd__Proto__StorageArrayInfo> arrays(arrayCount);
    std::vector<Ploxd__Proto__StorageArrayInfo*> pointers(arrayCount);
    for (uint32_t i = 0; i < arrayCount; i++) {
        arrays[i] = PloxMessage(ploxd__proto__storage_array_info__init);
        arrays[i].uuid = PloxText(arrayIds[i]);
        pointers[i] = &arrays[i];
    }
    auto info = PloxMessage(ploxd__proto__storage_container_info__init);
    info.container_name = PloxText(name);
    info.container_uuid = PloxText(containerId);
    info.has_isstretched = true;
    // Only 1 means stretched; another number, such as 2, is sent as No.
    info.isstretched = stretched == 1 ? PLOXD__PROTO__STRETCHED_PROPERTY__Yes
                                      : PLOXD__PROTO__STRETCHED_PROPERTY__No;
    info.n_array = pointers.size();
    info.array = pointers.data();
    auto request = PloxMessage(ploxd__proto__add_container_request__init);
    request.sc_info = &info;
    const PloxExchange answer(request, ploxd__proto__add_container_response__init);
    // PLOXLIB_EXISTS is returned like other errors but not logged, so a caller that adds a
    // container again has to deal with the code itself.
    if (answer.error == PLOXLIB_SUCCESS) {
        PLOX_LOG_AT(10, "Successful");
    } else if (answer.error != PLOXLIB_EXISTS) {
        PLOX_REPORT("Error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    return {.code = answer.error};
}

PloxLibErrorEx PloxLib_UpdateStorageContainer(const char* containerId, const char* const* arrayIds,
                                              uint32_t arrayCount, const PloxLibVPInfo* providers,
                                              uint32_t providerCount) {
    // A NULL `providers` makes the count 0 whatever `providerCount` says. `infos` holds the
    // converted entries that the request points to, so it has to stay alive until the exchange is
    // over.
    PloxLibConvertVPInfo infos(providers, providers == nullptr ? 0 : providerCount);
    auto request = PloxMessage(ploxd__proto__update_container_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_array_id = arrayCount;
    request.array_id = PloxTexts(arrayIds);
    request.n_vp_info = infos.count();
    request.vp_info = infos.entries();
    const PloxExchange answer(request, ploxd__proto__update_container_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    } else {
        PLOX_LOG_AT(10, "Successful");
    }
    return {.code = answer.error};
}

PloxLibErrorEx PloxLib_RemoveStorageContainer(const char* containerId, uint32_t arrayCount,
                                              const char* const* arrayIds) {
    auto request = PloxMessage(ploxd__proto__remove_container_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_array_ids = arrayCount;
    request.array_ids = PloxTexts(arrayIds);
    const PloxExchange answer(request, ploxd__proto__remove_container_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed to remove container %s (error %d) %s", containerId, answer.error,
                    PloxLib_Err2String(answer.error));
        // A container that the daemon doesn't know counts as removed, so removing it twice
        // succeeds both times. The failure is still in the log, followed by the message of
        // success.
        if (answer.error != PLOXLIB_NOT_FOUND) {
            return {.code = answer.error};
        }
    }
    PLOX_LOG_AT(10, "removed container %s successfully", containerId);
    return {};
}

PloxLibError PloxLib_GetStorageArrays(PloxLibStorageArrayInfoResult** result) {
    *result = nullptr;
    const PloxExchange answer(PloxMessage(ploxd__proto__get_storage_array_request__init),
                              ploxd__proto__get_storage_array_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_WARN("Failed to get Storage Arrays: %s", PloxLib_Err2String(answer.error));
        return answer.error;
    }
    // An answer without arrays has no content at all.
    const size_t count = answer.reply == nullptr ? 0 : answer.reply->n_array;
    *result = PloxNewRecord(
        PloxLibStorageArrayInfoResult{.count = static_cast<uint32_t>(count),
                                      .arrays = NewPointers<PloxLibStorageArrayInfo>(count)});
    // Has to come before the code below, which reads `answer.reply`: with no arrays that may be
    // NULL. The caller still gets a record, with a count of 0.
    if (count == 0) {
        return PLOXLIB_SUCCESS;
    }
    // As with containers, a single array that can't be converted costs the whole result.
    if (!TakeArrays(answer.reply->array, count, (*result)->arrays)) {
        PloxLib_FreeStorageArrayInfoResult(std::exchange(*result, nullptr));
        return PLOXLIB_STORAGE_FAULT;
    }
    // The providers are added in a second round, since TakeArray() also serves containers and
    // doesn't fill them. It runs only once the conversion has succeeded, so message i and record i
    // surely belong together.
    for (size_t i = 0; i < count; i++) {
        Ploxd__Proto__StorageArrayInfo* message = answer.reply->array[i];
        PloxLibStorageArrayInfo* array = (*result)->arrays[i];
        array->providerCount = static_cast<uint32_t>(message->n_vp_identifiers);
        array->providers = TakeTexts(message->vp_identifiers, message->n_vp_identifiers);
        for (uint32_t j = 0; j < array->providerCount; j++) {
            PLOX_LOG_AT(12, "vp_identifier %s for array %s", array->providers[j], array->uuid);
        }
    }
    return PLOXLIB_SUCCESS;
}

// Accepts NULL like its counterpart for containers, and frees the arrays with the same function
// that they use.
void PloxLib_FreeStorageArrayInfoResult(PloxLibStorageArrayInfoResult* result) {
    if (result != nullptr) {
        FreeAll(result->arrays, result->count, PloxLibFreeStorageArrayInfo);
    }
    free(result);
}

PloxLibError PloxLib_GetPEInfo(const char* hostId, PloxLibPEType type, PloxLibPEInfo** info) {
    // `*info` is left as it was when this check fails; after it, `*info` is NULL unless the call
    // succeeds.
    if (hostId == nullptr || info == nullptr) {
        PLOX_REPORT("One of the params is NULL");
        return PLOXLIB_BAD_PARAM;
    }
    *info = nullptr;
    // Also refuses PLOXLIB_PE_NVME, which comes after PLOXLIB_PE_NFS4X, just as TakeInbandId() has
    // no case for it.
    if (type > PLOXLIB_PE_NFS4X) {
        PLOX_REPORT("Invalid peType %d", type);
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__get_peinfo_request__init);
    request.pe_host_id = PloxText(hostId);
    // The types count from 0 here and from 1 in the daemon, so PLOXLIB_PE_NFS goes out as 2. The
    // check above keeps the sum between 1 and 3.
    request.pe_type = static_cast<Ploxd__Proto__PloxPEType>(type + 1);
    const PloxExchange answer(request, ploxd__proto__get_peinfo_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s for peHostId = %s", answer.error,
                    PloxLib_Err2String(answer.error), hostId);
        return answer.error;
    }
    // Success without content is no use to the caller, who expects an endpoint, so it becomes an
    // error here, unlike in the queries for lists.
    if (answer.reply == nullptr) {
        return PLOXLIB_BAD_RESPONSE;
    }
    *info = PloxLibIpcToProtocolEndpointInfo(answer.reply->pe_info);
    return *info == nullptr ? PLOXLIB_STORAGE_FAULT : PLOXLIB_SUCCESS;
}

// Used for the result of PloxLib_GetPEInfo(), for the endpoints of an array and for records that a
// conversion gave up on, so each field may still be NULL.
void PloxLib_FreePEInfo(PloxLibPEInfo* info) {
    if (info == nullptr) {
        return;
    }
    free(info->uuid);
    free(info->hostId);
    free(info->storageArrayId);
    free(info->user);
    FreeTexts(info->ipAddresses, info->ipAddressCount);
    FreeTexts(info->arrayIds, info->arrayIdCount);
    if (info->inbandId != nullptr) {
        // Goes over `texts` without asking for `kind`, which may not be set after a failed
        // conversion. Texts that a kind doesn't use must therefore be NULL, as they are in a fresh
        // record.
        for (char* text : info->inbandId->texts) {
            free(text);
        }
    }
    free(info->inbandId);
    free(info);
}

// The results are literals and must not be freed. An unknown value is logged and gets a text as
// well, so callers needn't check for NULL.
const char* PloxLib_NFSSecTypeToStr(PloxLibNFSAuthType type) {
    switch (type) {
        case PLOXLIB_NFS_AUTH_NONE:
            return "None";
        case PLOXLIB_NFS_AUTH_SYSTEM:
            return "System";
        case PLOXLIB_NFS_AUTH_KERBEROS5:
            return "Kerberos5";
        default:
            PLOX_REPORT("Bad NFS4x AuthType value (%d)", type);
            return "__Bad_Auth__";
    }
}
