// What hosts ask the daemon to manage.
#include <algorithm>

#include "kso/kso.h"
#include "kso/ksoKernelInt.h"
#include "plox/ploxFixture.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibContainers.h"
#include "plox/ploxLibDaemon.h"
#include "plox/ploxLibMigration.h"
#include "plox/ploxLibProfile.h"
#include "plox/ploxLibProviders.h"
#include "plox/ploxLibStats.h"
#include "support/syscallHost.h"

namespace {

class PloxAdminTest : public PloxTest {
protected:
    PloxdRequest Last() const {
        std::vector<PloxdRequest> requests = daemon.TakeRequests();
        return requests.empty() ? PloxdRequest{.function = UINT32_MAX} : requests.back();
    }
};

// An endpoint that is reached in this way.
struct Endpoint {
    explicit Endpoint(Ploxd__Proto__PloxPEType type) {
        inbandId.pe_type = type;
        inbandId.server_mount = PloxText("mount");
        inbandId.server_minor = PloxText("1");
        info.uuid = PloxText("endpoint");
        info.host_id = PloxText("host");
        info.storage_array_id = PloxText("array");
        info.in_band_id = &inbandId;
        info.n_ip_address_array = 1;
        info.ip_address_array = addresses;
    }

    char* addresses[1] = {PloxText("10.0.0.1")};
    Ploxd__Proto__ProtocolEndpointInbandId inbandId =
        PloxMessage(ploxd__proto__protocol_endpoint_inband_id__init);
    Ploxd__Proto__ProtocolEndpointInfo info =
        PloxMessage(ploxd__proto__protocol_endpoint_info__init);
};

TEST_F(PloxAdminTest, ContainersAreToldInFull) {
    Endpoint good(PLOXD__PROTO__PLOX_PETYPE__PETypeNfs);
    Endpoint bad(PLOXD__PROTO__PLOX_PETYPE__PETypeNVMe);
    Ploxd__Proto__ProtocolEndpointInfo* endpoints[] = {&good.info, &good.info};
    auto array = PloxMessage(ploxd__proto__storage_array_info__init);
    array.uuid = PloxText("array");
    array.n_pe = 2;
    array.pe = endpoints;
    Ploxd__Proto__StorageArrayInfo* arrays[] = {&array};
    auto sync = PloxMessage(ploxd__proto__array_sync_state__init);
    sync.uuid = PloxText("array");
    sync.sync_state = PloxText("in sync");
    Ploxd__Proto__ArraySyncState* syncs[] = {&sync};
    auto info = PloxMessage(ploxd__proto__storage_container_info__init);
    info.container_uuid = PloxText(container);
    info.max_plox_size_mb = 1000;
    info.has_accessibility = true;
    info.accessibility = PLOXD__PROTO__STORAGE_CONTAINER_ACCESSIBILITY__Uninitialized;
    info.n_array = 1;
    info.array = arrays;
    info.n_array_sync = 1;
    info.array_sync = syncs;
    Ploxd__Proto__StorageContainerInfo* infos[] = {&info};
    auto response = PloxMessage(ploxd__proto__get_container_response__init);
    response.n_sc_info = 1;
    response.sc_info = infos;

    PloxLibStorageContainerResult* result;
    daemon.Reply(PLOX_FUNCTION(GetContainer), response);
    EXPECT_EQ(PloxLib_GetStorageContainer(false, container, &result).code, PLOXLIB_SUCCESS);
    ASSERT_EQ(result->count, 1u);
    const PloxLibStorageContainerInfo& told = *result->containers[0];
    EXPECT_STREQ(told.uuid, container);
    EXPECT_EQ(told.maxPloxSizeMB, 1000);
    EXPECT_EQ(told.accessibility, PLOXLIB_ACCESSIBLE);
    EXPECT_EQ(told.inaccessibleReason, PLOXLIB_REASON_UNKNOWN);
    EXPECT_STREQ(told.arrays[0]->endpoints[1]->inbandId->nfs.serverMount, "mount");
    EXPECT_STREQ(told.syncStates[0]->syncState, "in sync");
    EXPECT_TRUE(log.has("MaxPloxSize: 1000MB, Uninitialized None.\n"));
    PloxLib_FreeStorageContainerResult(result);

    endpoints[1] = &bad.info;  // so half of the result has to go again
    daemon.Reply(PLOX_FUNCTION(ListContainers), response);
    EXPECT_EQ(PloxLib_GetStorageContainer(false, "", &result).code, PLOXLIB_STORAGE_FAULT);
    EXPECT_EQ(result, nullptr);
    EXPECT_EQ(PloxLib_GetStorageContainer(true, container, &result).code, PLOXLIB_SUCCESS);
    EXPECT_EQ(Last().function, PLOX_FUNCTION(DiscoverContainers));
    EXPECT_EQ(result->count, 0u);
    PloxLib_FreeStorageContainerResult(result);
}

TEST_F(PloxAdminTest, ContainersComeAndGo) {
    const char* arrays[] = {"one", "two"};
    EXPECT_EQ(PloxLib_AddStorageContainer("name", container, 2, arrays, 1).code, PLOXLIB_SUCCESS);
    const auto added = Last().As(ploxd__proto__add_container_request__init);
    EXPECT_STREQ(added->sc_info->array[1]->uuid, "two");
    EXPECT_EQ(added->sc_info->isstretched, PLOXD__PROTO__STRETCHED_PROPERTY__Yes);
    daemon.Refuse(PLOX_FUNCTION(AddContainer), PLOX_FAULT(EXISTS));
    EXPECT_EQ(PloxLib_AddStorageContainer("name", container, 0, nullptr, 0).code, PLOXLIB_EXISTS);
    daemon.Refuse(PLOX_FUNCTION(RemoveContainer), PLOX_FAULT(NOT_FOUND));
    EXPECT_EQ(PloxLib_RemoveStorageContainer(container, 2, arrays).code, PLOXLIB_SUCCESS);
    daemon.Refuse(PLOX_FUNCTION(RemoveContainer), PLOX_FAULT(RESOURCE_BUSY));
    EXPECT_EQ(PloxLib_RemoveStorageContainer(container, 2, arrays).code, PLOXLIB_RESOURCE_IN_USE);
    EXPECT_EQ(PloxLib_UpdateStorageContainer(container, arrays, 1, nullptr, 3).code,
              PLOXLIB_SUCCESS);
    EXPECT_EQ(Last().As(ploxd__proto__update_container_request__init)->n_vp_info, 0u);
}

TEST_F(PloxAdminTest, EndpointsAreOfKnownKinds) {
    const struct {
        Ploxd__Proto__PloxPEType type;
        Ploxd__Proto__ProtocolEndpointAuth authentication;
        PloxLibError error;
    } cases[] = {
        {PLOXD__PROTO__PLOX_PETYPE__PETypeScsi, {}, PLOXLIB_SUCCESS},
        {PLOXD__PROTO__PLOX_PETYPE__PETypeNfs4x,
         PLOXD__PROTO__PROTOCOL_ENDPOINT_AUTH__PEAuthKerberos5, PLOXLIB_SUCCESS},
        {PLOXD__PROTO__PLOX_PETYPE__PETypeNfs4x, static_cast<Ploxd__Proto__ProtocolEndpointAuth>(3),
         PLOXLIB_STORAGE_FAULT},
        {PLOXD__PROTO__PLOX_PETYPE__PEUnknown, {}, PLOXLIB_STORAGE_FAULT},
    };
    for (const auto& c : cases) {
        Endpoint endpoint(c.type);
        endpoint.info.has_auth_type = true;
        endpoint.info.auth_type = c.authentication;
        auto response = PloxMessage(ploxd__proto__get_peinfo_response__init);
        response.pe_info = &endpoint.info;
        daemon.Reply(PLOX_FUNCTION(GetPEInfo), response);
        PloxLibPEInfo* info;
        EXPECT_EQ(PloxLib_GetPEInfo("host", PLOXLIB_PE_NFS, &info), c.error);
        EXPECT_EQ(info == nullptr, c.error != PLOXLIB_SUCCESS);
        if (info != nullptr && info->inbandId->kind == PLOXLIB_PE_NFS4X) {
            EXPECT_STREQ(info->inbandId->nfs4x.serverMinor, "1");
            EXPECT_STREQ(info->ipAddresses[0], "10.0.0.1");
            EXPECT_STREQ(PloxLib_NFSSecTypeToStr(info->authType), "Kerberos5");
        }
        PloxLib_FreePEInfo(info);
    }
    PloxLibPEInfo* info;
    EXPECT_EQ(PloxLib_GetPEInfo("host", PLOXLIB_PE_NVME, &info), PLOXLIB_BAD_PARAM);
    EXPECT_STREQ(PloxLib_NFSSecTypeToStr(static_cast<PloxLibNFSAuthType>(3)), "__Bad_Auth__");
}

TEST_F(PloxAdminTest, ProvidersTravelBothWays) {
    PloxLibRelatedArray array = {.arrayId = PloxText("array"), .active = true, .priority = 3};
    PloxLibVirtualHostConfig host = {.serviceHost = "service", .port = 8443};
    const PloxLibVPInfo sent = {.name = PloxText("name"),
                                .url = PloxText("https://provider"),
                                .status = static_cast<PloxLibVPStatus>(7),
                                .virtualHost = &host,
                                .relatedArrays = &array,
                                .version = 2,
                                .relatedArrayCount = 1};
    EXPECT_EQ(PloxLib_UpdateVendorProvider(&sent, 0).code, PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_UpdateVendorProvider(&sent, 1).code, PLOXLIB_SUCCESS);
    const auto request = Last().As(ploxd__proto__update_gort_provider_request__init);
    EXPECT_EQ(request->vp_info[0]->status, PLOXD__PROTO__VENDOR_PROVIDER_STATUS__VP_STATUS_UNKNOWN);

    auto sizes = PloxMessage(ploxd__proto__gort_batch_size__init);
    sizes.has_default_max = true;
    sizes.default_max = 50;
    const std::string longName(300, 'x');
    request->vp_info[0]->batch_size = &sizes;
    char* name = std::exchange(request->vp_info[0]->virtual_host_config->virtual_host_name,
                               PloxText(longName.c_str()));
    auto response = PloxMessage(ploxd__proto__list_gort_provider_response__init);
    response.n_vp_info = 1;
    response.vp_info = request->vp_info;
    daemon.Reply(PLOX_FUNCTION(ListGortProvider), response);
    request->vp_info[0]->batch_size = nullptr;
    request->vp_info[0]->virtual_host_config->virtual_host_name = name;

    PloxLibVPInfoResult* result;
    EXPECT_EQ(PloxLib_GetVendorProviders(nullptr, &result).code, PLOXLIB_SUCCESS);
    ASSERT_EQ(result->count, 1u);
    const PloxLibVPInfo& told = result->infos[0];
    EXPECT_STREQ(told.url, "https://provider");
    EXPECT_EQ(told.status, PLOXLIB_VP_UNKNOWN);
    EXPECT_EQ(told.version, 2);
    EXPECT_EQ(told.virtualHost->port, 8443);
    EXPECT_EQ(strlen(told.virtualHost->virtualHostName), 255u);
    EXPECT_EQ(told.relatedArrays[0].priority, 3);
    EXPECT_EQ(told.batchSizes.standard, 50u);
    EXPECT_EQ(told.batchSizes.bind, PLOXLIB_NO_BATCH_SIZE);
    PloxLib_FreeVendorProviderResult(result);

    daemon.Refuse(PLOX_FUNCTION(UnregisterGortProvider), PLOX_FAULT(NOT_FOUND));
    EXPECT_EQ(PloxLib_UnregisterVendorProvider("name").code, PLOXLIB_SUCCESS);
    EXPECT_EQ(PloxLib_VendorProviderInjectFault("name", "url", PLOXLIB_VP_OFFLINE, 1, &array),
              PLOXLIB_SUCCESS);
    daemon.TakeRequests();
    EXPECT_EQ(PloxLib_UpdateHostInfo(nullptr, nullptr), PLOXLIB_SUCCESS);
    EXPECT_TRUE(daemon.TakeRequests().empty());
}

TEST_F(PloxAdminTest, ArraysHaveProviders) {
    Endpoint endpoint(PLOXD__PROTO__PLOX_PETYPE__PETypeScsi);
    Ploxd__Proto__ProtocolEndpointInfo* endpoints[] = {&endpoint.info};
    char* providers[] = {PloxText("provider")};
    auto array = PloxMessage(ploxd__proto__storage_array_info__init);
    array.uuid = PloxText("array");
    array.n_pe = 1;
    array.pe = endpoints;
    array.n_vp_identifiers = 1;
    array.vp_identifiers = providers;
    Ploxd__Proto__StorageArrayInfo* arrays[] = {&array};
    auto response = PloxMessage(ploxd__proto__get_storage_array_response__init);
    response.n_array = 1;
    response.array = arrays;
    daemon.Reply(PLOX_FUNCTION(GetStorageArray), response);
    for (const uint32_t count : {1u, 0u}) {
        PloxLibStorageArrayInfoResult* result;
        EXPECT_EQ(PloxLib_GetStorageArrays(&result), PLOXLIB_SUCCESS);
        ASSERT_EQ(result->count, count);
        if (count == 1) {
            EXPECT_STREQ(result->arrays[0]->providers[0], "provider");
        }
        PloxLib_FreeStorageArrayInfoResult(result);
    }
}

// Results come by position. None is written past the caller's array, and a missing one is no
// success.
TEST_F(PloxAdminTest, FailoversHaveAResultForEachVolume) {
    std::vector<Ploxd__Proto__BatchResult> results(5);
    std::vector<Ploxd__Proto__BatchResult*> pointers;
    for (Ploxd__Proto__BatchResult& result : results) {
        result = PloxMessage(ploxd__proto__batch_result__init);
        result.unique_id = PloxText("id");
        result.error_result = PLOX_FAULT(NOT_FOUND);
        pointers.push_back(&result);
    }
    auto response = PloxMessage(ploxd__proto__failover_fix_metadata_response__init);
    response.result = pointers.data();
    for (const size_t count : {size_t{5}, size_t{1}}) {
        response.n_result = count;
        daemon.Reply(PLOX_FUNCTION(FailoverFixMetadata), response);
        std::vector<PloxLibFailoverMapEntry> map(2, {.sourceId = "a", .targetId = "b"});
        EXPECT_EQ(PloxLib_FailoverFixMetadata(container, 2, map.data()), PLOXLIB_SUCCESS);
        EXPECT_EQ(map[0].result, PLOXLIB_NOT_FOUND);
        EXPECT_EQ(map[1].result, count == 5 ? PLOXLIB_NOT_FOUND : PLOXLIB_BAD_RESPONSE);
    }
    PloxLibFailoverMapEntry entry = {.sourceId = "a", .targetId = "b"};
    EXPECT_EQ(PloxLib_FailoverFixMetadata(container, 1, &entry), PLOXLIB_BAD_RESPONSE);
    EXPECT_EQ(PloxLib_FailoverFixMetadata(nullptr, 0, nullptr), PLOXLIB_SUCCESS);

    daemon.TakeRequests();
    daemon.Refuse(PLOX_FUNCTION(ResolveDuplicateNSForSC), PLOX_FAULT(TOO_MANY), 3);
    EXPECT_EQ(PloxLib_ResolveDuplicateNSForSC(container, 1, &entry), PLOXLIB_BAD_RESPONSE);
    EXPECT_EQ(daemon.TakeRequests().size(), 4u);
    daemon.Refuse(PLOX_FUNCTION(ResolveDuplicateNSForSC), PLOX_FAULT(TOO_MANY), 200);
    EXPECT_EQ(PloxLib_ResolveDuplicateNSForSC(container, 1, &entry), PLOXLIB_TOO_MANY);
    EXPECT_EQ(daemon.TakeRequests().size(), 100u);

    const char* ids[] = {volumeA};
    PloxLibBatchResult* batch;
    EXPECT_EQ(PloxLib_CancelBindingChange(container, ids, 1, &batch), PLOXLIB_BAD_RESPONSE);
    EXPECT_EQ(batch, nullptr);
    auto complete = PloxMessage(ploxd__proto__binding_change_complete_response__init);
    complete.n_result = 1;
    complete.result = pointers.data();
    daemon.Reply(PLOX_FUNCTION(BindingChangeComplete), complete);
    EXPECT_EQ(PloxLib_BindingChangeComplete(container, ids, 1, &batch), PLOXLIB_SUCCESS);
    EXPECT_EQ(batch->codes[0], PLOXLIB_NOT_FOUND);
    PloxLib_FreeBatchResult(batch);
}

TEST_F(PloxAdminTest, ProfilesAreEditedByCommands) {
    const PloxLibSPMCommand commands[] = {{PLOXLIB_SPM_THIN, nullptr},
                                          {PLOXLIB_SPM_SET_REPLICATION_GROUP, "group"},
                                          {PLOXLIB_SPM_THICK, "unused"}};
    const int statuses[] = {PLOXD__PROTO__SPMCOMMAND_STATUS__SUCCESS,
                            PLOXD__PROTO__SPMCOMMAND_STATUS__EEXIST_MATCHING, 9};
    std::vector<Ploxd__Proto__SPMCommandResult> results(3);
    std::vector<Ploxd__Proto__SPMCommandResult*> pointers;
    for (int i = 0; i < 3; i++) {
        results[i] = PloxMessage(ploxd__proto__spmcommand_result__init);
        results[i].status = static_cast<Ploxd__Proto__SPMCommandStatus>(statuses[i]);
        pointers.push_back(&results[i]);
    }
    auto response = PloxMessage(ploxd__proto__storage_profile_manipulate_response__init);
    response.profile = PloxText("new");
    response.command_results = pointers.data();
    for (const size_t answered : {size_t{1}, size_t{3}, size_t{0}}) {
        response.n_command_results = answered;
        daemon.Reply(PLOX_FUNCTION(StorageProfileManipulate), response);
        PloxLibSPMResult* result;
        EXPECT_EQ(PloxLib_StorageProfileManipulate("old", commands, answered == 1 ? 1 : 3, &result),
                  answered == 1);
        EXPECT_STREQ(result->profile, "new");
        if (answered == 3) {
            EXPECT_EQ(result->entries[1].status, PLOXLIB_SPM_EXISTS_MATCHING);
            EXPECT_EQ(result->entries[2].status, PLOXLIB_SPM_FAILURE);
        }
        PloxLib_CleanupSPMResult(result);
    }
    const auto request = Last().As(ploxd__proto__storage_profile_manipulate_request__init);
    EXPECT_EQ(request->commands[0]->command, 2);
    EXPECT_STREQ(request->commands[1]->param, "group");
    EXPECT_EQ(request->commands[2]->command, 1);
    EXPECT_EQ(request->commands[2]->param, nullptr);
    const PloxLibSPMCommand unknown = {static_cast<PloxLibSPMCommandType>(7), nullptr};
    PloxLibSPMResult* result;
    EXPECT_FALSE(PloxLib_StorageProfileManipulate("old", &unknown, 1, &result));
    EXPECT_EQ(PloxLib_SetSPMSpaceEfficiencyManipulationEnabled(true), PLOXLIB_SUCCESS);
}

TEST_F(PloxAdminTest, StatisticsAreATree) {
    auto pair = PloxMessage(ploxd__proto__stats_key_value_pair__init);
    pair.key = PloxText("requests");
    pair.value = 7;
    Ploxd__Proto__StatsKeyValuePair* pairs[] = {&pair};
    auto leaf = PloxMessage(ploxd__proto__stats_node__init);
    leaf.name = PloxText("leaf");
    leaf.n_node_stats = 1;
    leaf.node_stats = pairs;
    Ploxd__Proto__StatsNode* leaves[] = {&leaf};
    auto root = PloxMessage(ploxd__proto__stats_node__init);
    root.n_child_nodes = 1;
    root.child_nodes = leaves;
    auto fault = PloxMessage(ploxd__proto__storage_fault__init);
    auto response = PloxMessage(ploxd__proto__stats_response__init);
    char* names[] = {PloxText("one"), PloxText("two")};
    response.error_result = &fault;
    response.stats = &root;
    response.n_statnode_list = 2;
    response.statnode_list = names;
    daemon.Reply(PLOX_FUNCTION(ExecuteStatsOp), response, 3);

    PloxLibStatsHolder* holder;
    PloxLibStatsOpArgs args = {.op = PLOXLIB_STATS_GET};
    EXPECT_STREQ(PloxLib_RunStatsOp(&args, &holder).message, "Success");
    EXPECT_STREQ(holder->node->children[0]->pairs[0].key, "requests");
    EXPECT_EQ(holder->node->children[0]->pairs[0].value, 7);
    PloxLib_FreeStatsNode(holder);
    args.op = PLOXLIB_STATS_LIST;
    EXPECT_EQ(PloxLib_RunStatsOp(&args, &holder).code, PLOXLIB_SUCCESS);
    ASSERT_EQ(holder->list->count, 2);
    EXPECT_STREQ(holder->list->names[1], "two");
    PloxLib_FreeListStatsVec(holder);
    args.op = 2;
    EXPECT_EQ(PloxLib_RunStatsOp(&args, &holder).code, PLOXLIB_SUCCESS);
    EXPECT_EQ(holder, nullptr);

    fault.error_type = PLOX_FAULT(NOT_FOUND);  // within an answer that says nothing is wrong
    daemon.Reply(PLOX_FUNCTION(ExecuteStatsOp), response);
    args.op = PLOXLIB_STATS_GET;
    EXPECT_EQ(PloxLib_RunStatsOp(&args, &holder).code, PLOXLIB_NOT_FOUND);
    EXPECT_EQ(holder, nullptr);
    args.entity = "entity";
    EXPECT_STREQ(PloxLib_RunStatsOp(&args, &holder).message, "Namespace not specified");
    args.op = 7;
    EXPECT_STREQ(PloxLib_RunStatsOp(&args, &holder).message, "Invalid stats operation");
}

TEST_F(PloxAdminTest, EventsAreNumberedFromOne) {
    char* affected[] = {PloxText(container)};
    auto response = PloxMessage(ploxd__proto__notify_pe_apd_event_response__init);
    response.n_affected_container_uuid = 1;
    response.affected_container_uuid = affected;
    daemon.Reply(PLOX_FUNCTION(NotifyPeApdEvent), response);
    PloxLibStorageContainerIdResult* result;
    EXPECT_EQ(PloxLib_NotifyPeApdEvent("host", PLOXLIB_PE_APD_START, &result).code,
              PLOXLIB_SUCCESS);
    EXPECT_STREQ(result->ids[0], container);
    PloxLib_FreeStorageContainerIdResult(result);
    EXPECT_EQ(Last().As(ploxd__proto__notify_pe_apd_event_request__init)->pe_event_type,
              PLOXD__PROTO__PROTOCOL_ENDPOINT_APDEVENT_TYPE__PLOX_PE_APD_START);
    EXPECT_EQ(PloxLib_NotifyChapEvent(PLOXLIB_CHAP_HOST_REFRESH), PLOXLIB_SUCCESS);
    EXPECT_EQ(Last().As(ploxd__proto__notify_chap_event_request__init)->notify_event_type, 2);
    EXPECT_EQ(PloxLib_NotifyPeApdEvent("host", static_cast<PloxLibPEEvent>(5), &result).code,
              PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_NotifyChapEvent(static_cast<PloxLibChapEvent>(2)), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLib_IncreaseContainersEventPollerFrequency(0, nullptr).code, PLOXLIB_BAD_PARAM);
    EXPECT_TRUE(daemon.TakeRequests().empty());
    EXPECT_EQ(PloxLib_ScheduleHostRefresh().code, PLOXLIB_SUCCESS);
    EXPECT_EQ(PloxLib_DiscoverNvmeSubsystem(nullptr, "adapter"), PLOXLIB_SUCCESS);
}

TEST_F(PloxAdminTest, DebuggingIsConfirmed) {
    const int32_t interval = -3;
    EXPECT_EQ(PloxLib_DebugCommand(nullptr, nullptr, &interval, nullptr), PLOXLIB_SUCCESS);
    const auto request = Last().As(ploxd__proto__debug_command_request__init);
    EXPECT_FALSE(request->has_log_level);
    EXPECT_EQ(request->unbind_interval_sec, -3);

    auto added = PloxMessage(ploxd__proto__add_fault_injection_rule_response__init);
    for (const bool result : {true, false}) {
        added.result = result;
        daemon.Reply(PLOX_FUNCTION(AddFaultInjectionRule), added);
        EXPECT_EQ(PloxLib_AddFaultInjectionRule("operation", "fault", 1, 2), result);
    }
    EXPECT_FALSE(PloxLib_ModifyFaultInjectionRule("operation", "fault", 1, 2));
    EXPECT_FALSE(PloxLib_SetFaultInjectionEnabled(true));
    daemon.Kill();
    EXPECT_FALSE(PloxLib_SetFaultInjectionEnabled(true));
}

TEST_F(PloxAdminTest, PoliciesFindTheirVolumes) {
    const std::string id = Create("disk");
    PloxLibQueryPolicyInfo infos[] = {{.ploxId = volumeA}, {.ploxId = id.c_str()}};
    EXPECT_EQ(PloxLib_QueryPolicy(container, 1, &infos[1]), PLOXLIB_SUCCESS);
    const Owned<char> policy(infos[1].policy);
    EXPECT_STREQ(policy.get(), "profile");

    auto fault = PloxMessage(ploxd__proto__storage_fault__init);
    fault.error_type = PLOX_FAULT(NOT_FOUND);
    auto known = PloxMessage(ploxd__proto__query_policy_result__init);
    known.plox_uuid = PloxText(volumeA);
    known.fault = &fault;
    auto unknown = PloxMessage(ploxd__proto__query_policy_result__init);
    unknown.plox_uuid = PloxText(volumeB);
    Ploxd__Proto__QueryPolicyResult* results[] = {&unknown, &known};
    auto response = PloxMessage(ploxd__proto__query_policy_response__init);
    response.n_result = 2;
    response.result = results;
    daemon.Reply(PLOX_FUNCTION(QueryPolicy), response);
    EXPECT_EQ(PloxLib_QueryPolicy(container, 2, infos), PLOXLIB_BAD_RESPONSE);
    EXPECT_EQ(infos[0].error, PLOXLIB_NOT_FOUND);
    EXPECT_EQ(infos[0].policy, nullptr);

    const char* ids[] = {id.c_str(), volumeA};
    PloxQueryResult* found;
    EXPECT_EQ(PloxLib_GetBatchPloxInfo(container, ids, 2, &found), PLOXLIB_SUCCESS);
    EXPECT_EQ(found->count, 1);
    PloxLib_FreeQueryResult(found);
    EXPECT_EQ(PloxLib_GetBatchPloxInfo(container, &ids[1], 1, &found), PLOXLIB_NOT_FOUND);
    EXPECT_EQ(PloxLib_NotifyPloxClose(container, id.c_str()), PLOXLIB_SUCCESS);
}

// What the kernel's sys-info tree answers.
MLB_ReturnStatus AnswerSysInfo(uint32_t number, const uint64_t* arguments) {
    const KSO_ParamList list = {ArgumentAt<KSO_ParamListHeader>(arguments[3])};
    if (number == KSO_SYSCALL_GET_INSTANCE_LIST) {
        KSO_ParamList processes = {
            static_cast<KSO_ParamListHeader*>(ArgumentAt<KsoListBlock>(arguments[5])->buffer)};
        processes.buffer->flags = KSO_PARAM_LIST_FIXED | KSO_PARAM_LIST_AREA_ONLY;
        KSO_ParamListAddInt(&processes, 5);
        return KSO_ParamListAddInt(&processes, 6);
    }
    if (number != KSO_SYSCALL_GET) {
        return MLB_NOT_SUPPORTED;
    }
    auto* output = static_cast<char*>(ArgumentAt<KsoGetBlock>(arguments[5])->output);
    const KSO_Param* first = KSO_ParamListGetParam(&list, 0);
    if (arguments[0] == KSO_NODE_world_name) {
        strcpy(output, KSO_ParamGetInt(first) == 6 ? "daemon" : "init");
        return MLB_OK;
    }
    if (strcmp(KSO_ParamGetString(first), "PLOX") != 0 ||
        strcmp(KSO_ParamGetString(KSO_ParamListGetParam(&list, 1)), "ploxVectoredSnapEnabled") !=
            0) {
        return MLB_NOT_FOUND;
    }
    output[24] = 1;
    return MLB_OK;
}

TEST_F(PloxAdminTest, TheKernelHasOptionsAndProcesses) {
    const SyscallHost host(AnswerSysInfo);
    EXPECT_EQ(PloxLib_IsVectoredSnapSupported() & 0xFF, 1u);
    EXPECT_EQ(PloxLib_GetConfigOpt("other"), UINT32_MAX);
    EXPECT_EQ(PloxLib_ProcessLookup("daemon"), 0u);
    EXPECT_EQ(PloxLib_ProcessLookup("dae"), PLOXLIB_NOT_FOUND);
}

}  // namespace
