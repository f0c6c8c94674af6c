// A virtual-volume daemon for tests, with a storage array in its working folder.
//
// A volume is two files in "volumes": its data, which the kernel of the test gives to hosts as a
// device, and its description, a packed VirtualVolumeInfo. So the array outlives the daemon; only
// tasks and operations under way are forgotten. While a volume is bound there is a third file.
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "plox/ploxLibIpcInt.h"
#include "support/ploxd/control.h"

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<uint8_t>;
using Volume = Ploxd__Proto__VirtualVolumeInfo;
using Type = PloxFaultType;

constexpr uint64_t mib = 1 << 20;

struct Fault {
    Type type;
    std::string text;
};

[[noreturn]] void Refuse(const char* name, const std::string& text = "refused by the test array") {
    const ProtobufCEnumValue* value = protobuf_c_enum_descriptor_get_value_by_name(
        &ploxd__proto__storage_fault__error_type__descriptor, name);
    throw Fault{static_cast<Type>(value->value), text};
}

// --- The array

// Texts and lists that a message points to live until its connection ends.
thread_local std::deque<std::string> keptTexts;
char* Keep(const std::string& text) {
    return keptTexts.emplace_back(text).data();
}
thread_local std::deque<std::vector<void*>> keptLists;
template <typename T>
T** KeepList(const std::vector<T*>& items) {
    return reinterpret_cast<T**>(keptLists.emplace_back(items.begin(), items.end()).data());
}

fs::path DataOf(const std::string& id) {
    return "volumes/" + id;
}
fs::path InfoOf(const std::string& id) {
    return "volumes/" + id + ".info";
}
fs::path BindingOf(const std::string& id) {
    return "volumes/" + id + ".bound";
}

using OwnedVolume = OwnedPloxMessage<Volume>;

OwnedVolume Load(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    const std::string data((std::istreambuf_iterator<char>(file)), {});
    return OwnedVolume(reinterpret_cast<Volume*>(protobuf_c_message_unpack(
        &ploxd__proto__virtual_volume_info__descriptor, &PloxLibIpcAllocator, data.size(),
        reinterpret_cast<const uint8_t*>(data.data()))));
}

OwnedVolume Find(const std::string& id) {
    if (!fs::exists(InfoOf(id))) {
        Refuse("NOT_FOUND", "no volume " + id);
    }
    return Load(InfoOf(id));
}

void Store(const Volume& volume) {
    const Bytes data = PloxLibIpcPack(&volume.base);
    std::ofstream(InfoOf(volume.uuid), std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()),
               static_cast<std::streamsize>(data.size()));
}

std::vector<OwnedVolume> All() {
    std::vector<fs::path> paths;
    for (const auto& entry : fs::directory_iterator("volumes")) {
        if (entry.path().extension() == ".info") {
            paths.push_back(entry.path());
        }
    }
    std::sort(paths.begin(), paths.end());
    std::vector<OwnedVolume> volumes;
    for (const fs::path& path : paths) {
        volumes.push_back(Load(path));
    }
    return volumes;
}

std::string NewId() {
    std::ifstream random("/dev/urandom", std::ios::binary);
    std::string id = "naa.";
    for (int i = 0; i < 16; i++) {
        char pair[3];
        snprintf(pair, sizeof pair, "%02x", random.get());
        id += pair;
    }
    return id;
}

using Metadata = std::map<std::string, std::string>;

Metadata MetadataOf(const Volume& volume) {
    Metadata metadata;
    for (size_t i = 0; i < volume.n_metadata; i++) {
        metadata[volume.metadata[i]->key] = volume.metadata[i]->value;
    }
    return metadata;
}

// What a request changes: a key without a value goes.
void Change(Ploxd__Proto__PloxMetadataInfo** changes, size_t count, Metadata* metadata) {
    for (size_t i = 0; i < count; i++) {
        if (changes[i]->value == nullptr) {
            metadata->erase(changes[i]->key);
        } else {
            (*metadata)[changes[i]->key] = changes[i]->value;
        }
    }
}

void StoreWith(const Metadata& metadata, Volume volume) {
    std::deque<Ploxd__Proto__PloxMetadataInfo> infos;
    std::vector<Ploxd__Proto__PloxMetadataInfo*> pointers;
    for (const auto& [key, value] : metadata) {
        auto info = PloxMessage(ploxd__proto__plox_metadata_info__init);
        info.key = Keep(key);
        info.value = Keep(value);
        pointers.push_back(&infos.emplace_back(info));
    }
    volume.n_metadata = pointers.size();
    volume.metadata = pointers.data();
    Store(volume);
}

// A new volume with the data of another one, or without any.
std::string Create(const char* container, int64_t sizeMB, const char* profile,
                   const Metadata& metadata, const char* sourceId) {
    const std::string id = NewId();
    if (sourceId == nullptr) {
        std::ofstream data(DataOf(id));
    } else {
        fs::copy_file(DataOf(sourceId), DataOf(id));
    }
    fs::resize_file(DataOf(id), static_cast<uint64_t>(sizeMB) * mib);
    auto volume = PloxMessage(ploxd__proto__virtual_volume_info__init);
    volume.uuid = Keep(id);
    volume.container_uuid = Keep(container);
    volume.has_size_in_mb = true;
    volume.size_in_mb = sizeMB;
    volume.profile = PloxText(profile);
    volume.parent_uuid = PloxText(sourceId);
    StoreWith(metadata, volume);
    return id;
}

std::string ReadData(const std::string& id) {
    std::ifstream file(DataOf(id), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void WriteData(const std::string& id, const std::string& data) {
    std::fstream(DataOf(id), std::ios::binary | std::ios::in | std::ios::out)
        .write(data.data(), static_cast<std::streamsize>(data.size()));
}

// One bit for each chunk that differs from the other data, the first in the lowest bit.
std::string Compare(const std::string& data, const std::string& other, int64_t start,
                    int64_t length, int64_t chunk) {
    const auto at = [](const std::string& text, size_t i) { return i < text.size() ? text[i] : 0; };
    std::string bits(static_cast<size_t>((length + chunk * 8 - 1) / (chunk * 8)), '\0');
    for (int64_t i = 0; i < length && start + i < static_cast<int64_t>(data.size()); i++) {
        const auto position = static_cast<size_t>(start + i);
        if (at(data, position) != at(other, position)) {
            bits[static_cast<size_t>(i / chunk / 8)] |= static_cast<char>(1 << (i / chunk % 8));
        }
    }
    return bits;
}

Ploxd__Proto__SpaceStats* SpaceOf(const Volume& volume) {
    auto* stats = reinterpret_cast<Ploxd__Proto__SpaceStats*>(
        keptLists.emplace_back((sizeof(Ploxd__Proto__SpaceStats) + 7) / 8).data());
    ploxd__proto__space_stats__init(stats);
    stats->object_identifier = Keep(volume.uuid);
    stats->logical_mb = volume.size_in_mb;
    stats->committed_mb = volume.size_in_mb / 2;
    return stats;
}

// --- Answers

struct Answer {
    bool isFault = false;
    Bytes payload;
};

std::map<uint32_t, std::function<Answer(const Bytes&)>> handlers;

template <typename Request>
OwnedPloxMessage<Request> Unpack(const Bytes& payload, void (*init)(Request*)) {
    return OwnedPloxMessage<Request>(reinterpret_cast<Request*>(protobuf_c_message_unpack(
        PloxMessage(init).base.descriptor, &PloxLibIpcAllocator, payload.size(), payload.data())));
}

template <typename Request>
uint32_t FunctionOf(void (*init)(Request*)) {
    const Request request = PloxMessage(init);
    return PloxLibIpcFunctionOf(&request.base);
}

template <typename Request, typename Response, typename Handler>
void On(void (*initRequest)(Request*), void (*initResponse)(Response*), Handler handler) {
    handlers[FunctionOf(initRequest)] = [=](const Bytes& payload) {
        const auto request = Unpack(payload, initRequest);
        if (request == nullptr) {
            Refuse("INVALID_ARGUMENT", "undecodable request");
        }
        auto response = PloxMessage(initResponse);
        handler(*request, response);
        return Answer{false, PloxLibIpcPack(&response.base)};
    };
}

// --- Tasks: done when they have been asked about often enough, and never if they are cancelled.

using TaskResponse = Ploxd__Proto__TaskResponse;

struct Task {
    uint32_t function;
    uint32_t questions = 0;  // so far
    bool isCancelled = false;
    std::function<void(TaskResponse*)> work;
};
std::map<std::string, Task> tasks;
PloxdTasks taskPlan = {.questions = 1, .nextPollMs = 10, .estimatedSeconds = 0};

Answer Report(const std::string& id, Task* task) {
    auto info = PloxMessage(ploxd__proto__plox_task_info__init);
    auto fault = PloxMessage(ploxd__proto__storage_fault__init);
    auto response = PloxMessage(ploxd__proto__task_response__init);
    response.task_info = &info;
    response.container_id = Keep("container");
    info.op_type = static_cast<Ploxd__Proto__PloxTaskOpType>(task->function - 1);
    info.cancelable = true;
    info.cancelled = task->isCancelled;
    info.estimated_secs = taskPlan.estimatedSeconds;
    info.task_id = Keep(id);
    info.array_id = Keep("array");
    info.has_next_poll_ms = taskPlan.nextPollMs != 0;
    info.next_poll_ms = taskPlan.nextPollMs;
    info.task_state = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Running;
    if (!task->isCancelled && task->questions >= taskPlan.questions) {
        try {
            task->work(&response);
            info.task_state = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Success;
        } catch (const Fault& refusal) {
            fault.error_type = refusal.type;
            fault.error = Keep(refusal.text);
            info.fault = &fault;
            info.task_state = PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Error;
        }
    } else {
        info.progress = static_cast<int32_t>(task->questions * 100 / (taskPlan.questions + 1));
        info.progress_update_available = true;
    }
    task->questions++;
    const Bytes payload = PloxLibIpcPack(&response.base);
    if (info.task_state != PLOXD__PROTO__PLOX_TASK_INFO__PLOX_TASK_STATE__Running) {
        tasks.erase(id);
    }
    return {false, payload};
}

template <typename Request, typename Work>
void OnTask(void (*initRequest)(Request*), Work work) {
    const uint32_t function = FunctionOf(initRequest);
    handlers[function] = [=](const Bytes& payload) {
        static int number;
        const std::string id = "task-" + std::to_string(getpid()) + "-" + std::to_string(++number);
        Task& task = tasks[id];
        task.function = function;
        task.work = [=](TaskResponse* response) { work(*Unpack(payload, initRequest), response); };
        return Report(id, &task);
    };
}

void TellNewVolume(const std::string& id, TaskResponse* response) {
    static thread_local Ploxd__Proto__CreateVirtualVolumeResult result;
    result = PloxMessage(ploxd__proto__create_virtual_volume_result__init);
    result.plox_uuid = Keep(id);
    response->create_result = &result;
}

Ploxd__Proto__BatchResult** SuccessFor(char** ids, size_t count) {
    static thread_local std::deque<Ploxd__Proto__BatchResult> results;
    std::vector<Ploxd__Proto__BatchResult*> pointers;
    for (size_t i = 0; i < count; i++) {
        auto result = PloxMessage(ploxd__proto__batch_result__init);
        result.unique_id = Keep(ids[i]);
        result.error_result = static_cast<Type>(fs::exists(InfoOf(ids[i])) ? 0 : 13);
        pointers.push_back(&results.emplace_back(result));
    }
    return KeepList(pointers);
}

void RegisterTasks() {
    OnTask(ploxd__proto__create_virtual_volume_request__init,
           [](const auto& request, TaskResponse* response) {
               Metadata metadata;
               Change(request.metadata, request.n_metadata, &metadata);
               TellNewVolume(Create(request.container_uuid, request.size_in_mb, request.profile,
                                    metadata, nullptr),
                             response);
           });
    OnTask(ploxd__proto__clone_virtual_volume_request__init,
           [](const auto& request, TaskResponse* response) {
               const OwnedVolume source = Find(request.src_plox_uuid);
               Metadata metadata;
               Change(request.dst_metadata, request.n_dst_metadata, &metadata);
               TellNewVolume(Create(request.dst_container_uuid, source->size_in_mb,
                                    request.dst_profile, metadata, source->uuid),
                             response);
           });
    OnTask(ploxd__proto__fast_clone_virtual_volume_request__init,
           [](const auto& request, TaskResponse* response) {
               const OwnedVolume source = Find(request.src_plox_uuid);
               Metadata metadata;
               Change(request.dst_metadata, request.n_dst_metadata, &metadata);
               TellNewVolume(Create(request.container_uuid, source->size_in_mb, request.dst_profile,
                                    metadata, source->uuid),
                             response);
           });
    OnTask(ploxd__proto__prepare_to_snapshot_virtual_volume_request__init,
           [](const auto& request, TaskResponse* response) {
               static thread_local OwnedVolume parent;
               static thread_local Ploxd__Proto__PrepareSnapshotResult result;
               parent = Find(request.plox_uuid);
               result = PloxMessage(ploxd__proto__prepare_snapshot_result__init);
               result.parent_info = parent.get();
               result.parent_stats = SpaceOf(*parent);
               result.snapshot_uuid = Keep(Create(request.container_uuid, parent->size_in_mb,
                                                  request.snap_profile, {}, parent->uuid));
               response->prepare_result = &result;
           });
    OnTask(ploxd__proto__revert_virtual_volume_request__init,
           [](const auto& request, TaskResponse*) {
               Find(request.plox_uuid);
               WriteData(request.plox_uuid, ReadData(Find(request.snapshot_uuid)->uuid));
           });
    OnTask(
        ploxd__proto__resize_virtual_volume_request__init, [](const auto& request, TaskResponse*) {
            const OwnedVolume volume = Find(request.plox_uuid);
            volume->size_in_mb = request.size_in_mb;
            fs::resize_file(DataOf(volume->uuid), static_cast<uint64_t>(request.size_in_mb) * mib);
            Store(*volume);
        });
    OnTask(ploxd__proto__copy_diffs_to_virtual_volume_request__init,
           [](const auto& request, TaskResponse*) {
               const std::string source = ReadData(Find(request.src_plox_uuid)->uuid);
               const std::string base = ReadData(Find(request.src_base_plox_uuid)->uuid);
               std::string target = ReadData(Find(request.dst_plox_uuid)->uuid);
               for (size_t i = 0; i < std::min({source.size(), base.size(), target.size()}); i++) {
                   if (source[i] != base[i]) {
                       target[i] = source[i];
                   }
               }
               WriteData(request.dst_plox_uuid, target);
           });
    OnTask(ploxd__proto__update_profile_for_virtual_volume_request__init,
           [](const auto& request, TaskResponse*) {
               const OwnedVolume volume = Find(request.plox_uuid);
               Volume changed = *volume;
               changed.profile = request.new_profile;
               Store(changed);
           });
    OnTask(ploxd__proto__activate_provider_request__init, [](const auto&, TaskResponse*) {});
    OnTask(ploxd__proto__prepare_for_binding_change_request__init,
           [](const auto& request, TaskResponse* response) {
               response->task_info->n_batch_result = request.n_plox_uuid_vec;
               response->task_info->batch_result =
                   SuccessFor(request.plox_uuid_vec, request.n_plox_uuid_vec);
           });
    handlers[PLOXD__PROTO__PLOXD_FUNCTION_ENUM__GetTaskUpdate] = [](const Bytes& payload) {
        const auto request = Unpack(payload, ploxd__proto__get_task_update_request__init);
        const auto task = tasks.find(request->task_id);
        if (task == tasks.end()) {
            Refuse("NOT_FOUND", "no such task");
        }
        return Report(task->first, &task->second);
    };
    On(ploxd__proto__cancel_task_request__init, ploxd__proto__cancel_task_response__init,
       [](const auto& request, auto&) {
           const auto task = tasks.find(request.task_id);
           if (task == tasks.end()) {
               Refuse("NOT_FOUND", "no such task");
           }
           task->second.isCancelled = true;
       });
}

// --- Binding

Ploxd__Proto__BindPloxInfo Bind(const std::string& id) {
    static thread_local std::deque<OwnedVolume> bound;
    const OwnedVolume& volume = bound.emplace_back(Find(id));
    std::ofstream mark(BindingOf(id));
    auto info = PloxMessage(ploxd__proto__bind_plox_info__init);
    info.plox_uuid = Keep(id);
    info.pe_type = PLOXD__PROTO__PLOX_PETYPE__PETypeNfs;
    info.pe_host_id = Keep("endpoint");
    info.secondary_identifier = Keep("secondary-" + id);
    info.has_plox_logical_size_in_mb = true;
    info.plox_logical_size_in_mb = volume->size_in_mb;
    info.plox_info = volume.get();
    return info;
}

std::map<uint64_t, std::vector<std::string>> operations;  // vectored binds, by their id

void RegisterBinding() {
    On(ploxd__proto__bind_virtual_volume_request__init,
       ploxd__proto__bind_virtual_volume_response__init, [](const auto& request, auto& response) {
           static thread_local Ploxd__Proto__BindPloxInfo info;
           info = Bind(request.plox_uuid);
           response.bind_info = &info;
       });
    On(ploxd__proto__unbind_virtual_volume_request__init,
       ploxd__proto__unbind_virtual_volume_response__init, [](const auto& request, auto&) {
           Find(request.bind_info->plox_uuid);
           fs::remove(BindingOf(request.bind_info->plox_uuid));
       });
    On(ploxd__proto__force_unbind_ploxs_request__init,
       ploxd__proto__force_unbind_ploxs_response__init, [](const auto& request, auto&) {
           for (size_t i = 0; i < request.n_plox_uuid; i++) {
               fs::remove(BindingOf(request.plox_uuid[i]));
           }
       });
    On(ploxd__proto__bind_virtual_volume_vectored_request__init,
       ploxd__proto__ploxd_async_ipcop_response__init, [](const auto& request, auto& response) {
           const uint64_t id = operations.size() + 1;
           for (size_t i = 0; i < request.n_plox_to_bind; i++) {
               operations[id].push_back(request.plox_to_bind[i]->plox_uuid);
           }
           response.status = PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Running;
           response.has_percent_done = true;
           response.percent_done = 50;
           response.has_async_op_id = true;
           response.async_op_id = id;
           response.has_async_op_type = true;
           response.async_op_type = PLOXD__PROTO__PLOXD_FUNCTION_ENUM__BindVirtualVolumeVectored;
       });
    On(ploxd__proto__ploxd_async_ipcop_query_request__init,
       ploxd__proto__ploxd_async_ipcop_response__init, [](const auto& request, auto& response) {
           static thread_local std::deque<Ploxd__Proto__BindPloxInfo> infos;
           static thread_local std::deque<Ploxd__Proto__BindVirtualVolumeResult> results;
           static thread_local Ploxd__Proto__BindVirtualVolumeVectoredResponse bind;
           bind = PloxMessage(ploxd__proto__bind_virtual_volume_vectored_response__init);
           std::vector<Ploxd__Proto__BindVirtualVolumeResult*> pointers;
           for (const std::string& id : operations[request.async_op_id]) {
               auto result = PloxMessage(ploxd__proto__bind_virtual_volume_result__init);
               if (fs::exists(InfoOf(id))) {
                   result.bind_info = &infos.emplace_back(Bind(id));
               } else {
                   result.result = PLOXD__PROTO__STORAGE_FAULT__ERROR_TYPE__NOT_FOUND;
               }
               pointers.push_back(&results.emplace_back(result));
           }
           bind.completed = static_cast<int32_t>(pointers.size());
           bind.n_bind_result = pointers.size();
           bind.bind_result = KeepList(pointers);
           response.status = PLOXD__PROTO__PLOXD_ASYNC_IPCOP_STATUS__Success;
           response.bind = &bind;
       });
}

// --- Volumes

template <typename Response, typename Matches>
void List(Response* response, Matches&& matches) {
    static thread_local std::vector<OwnedVolume> volumes;
    volumes = All();
    std::vector<Volume*> found;
    for (const OwnedVolume& volume : volumes) {
        if (matches(*volume)) {
            found.push_back(volume.get());
        }
    }
    response->n_plox_info = found.size();
    response->plox_info = KeepList(found);
}

void RegisterVolumes() {
    On(ploxd__proto__delete_virtual_volume_request__init,
       ploxd__proto__delete_virtual_volume_response__init, [](const auto& request, auto&) {
           const std::string id = Find(request.plox_uuid)->uuid;
           if (fs::exists(BindingOf(id))) {
               Refuse("RESOURCE_BUSY", "still bound");
           }
           fs::remove(InfoOf(id));
           fs::remove(DataOf(id));
       });
    On(ploxd__proto__update_virtual_volume_metadata_request__init,
       ploxd__proto__update_virtual_volume_metadata_response__init, [](const auto& request, auto&) {
           const OwnedVolume volume = Find(request.plox_uuid);
           Metadata metadata = MetadataOf(*volume);
           Change(request.dst_metadata, request.n_dst_metadata, &metadata);
           StoreWith(metadata, *volume);
       });
    const auto snapshot = [](const char* id, auto** changes, size_t count) {
        const OwnedVolume volume = Find(id);
        WriteData(id, ReadData(volume->parent_uuid));
        Metadata metadata = MetadataOf(*volume);
        Change(changes, count, &metadata);
        StoreWith(metadata, *volume);
    };
    On(ploxd__proto__snapshot_virtual_volume_request__init,
       ploxd__proto__snapshot_virtual_volume_response__init, [=](const auto& request, auto&) {
           snapshot(request.snap_plox_uuid, request.snap_metadata, request.n_snap_metadata);
       });
    On(ploxd__proto__vectored_snapshot_virtual_volume_request__init,
       ploxd__proto__vectored_snapshot_virtual_volume_response__init,
       [=](const auto& request, auto&) {
           for (size_t i = 0; i < request.n_plox_to_snap; i++) {
               const auto& entry = *request.plox_to_snap[i];
               snapshot(entry.snap_plox_uuid, entry.snap_metadata, entry.n_snap_metadata);
           }
       });
    On(ploxd__proto__query_virtual_volume_info_request__init,
       ploxd__proto__query_virtual_volume_info_response__init,
       [](const auto& request, auto& response) {
           List(&response, [&](const Volume& volume) {
               return std::any_of(request.plox_uuid, request.plox_uuid + request.n_plox_uuid,
                                  [&](const char* id) { return strcmp(id, volume.uuid) == 0; });
           });
       });
    On(ploxd__proto__query_virtual_volume_request__init,
       ploxd__proto__query_virtual_volume_response__init, [](const auto& request, auto& response) {
           List(&response, [&](const Volume& volume) {
               Metadata metadata = MetadataOf(volume);
               return (request.name == nullptr || metadata["ZDR_PloxName"] == request.name) &&
                      (!request.has_plox_type || metadata["ZDR_PloxType"] == "Config");
           });
       });
    On(ploxd__proto__query_uuid_for_friendly_name_request__init,
       ploxd__proto__query_uuid_for_friendly_name_response__init,
       [](const auto& request, auto& response) {
           for (const OwnedVolume& volume : All()) {
               if (MetadataOf(*volume)["ZDR_PloxName"] == request.friendly_name) {
                   if (response.plox_uuid != nullptr) {
                       Refuse("TOO_MANY", "several volumes have this name");
                   }
                   response.plox_uuid = Keep(volume->uuid);
               }
           }
           if (response.plox_uuid == nullptr) {
               Refuse("NOT_FOUND", "no volume has this name");
           }
       });
    On(ploxd__proto__query_reference_virtual_volume_request__init,
       ploxd__proto__query_reference_virtual_volume_response__init,
       [](const auto& request, auto& response) {
           List(&response, [&](const Volume& volume) {
               return volume.parent_uuid != nullptr &&
                      strcmp(volume.parent_uuid, request.parent_uuid) == 0;
           });
           if (request.count_only) {
               response.has_plox_cnt = true;
               response.plox_cnt = static_cast<int32_t>(response.n_plox_info);
               response.n_plox_info = 0;
           }
       });
    On(ploxd__proto__query_policy_request__init, ploxd__proto__query_policy_response__init,
       [](const auto& request, auto& response) {
           static thread_local std::deque<Ploxd__Proto__QueryPolicyResult> results;
           std::vector<Ploxd__Proto__QueryPolicyResult*> pointers;
           for (size_t i = 0; i < request.n_plox_uuid_vec; i++) {
               auto result = PloxMessage(ploxd__proto__query_policy_result__init);
               const OwnedVolume volume = Find(request.plox_uuid_vec[i]);
               result.plox_uuid = Keep(volume->uuid);
               result.policy = Keep(volume->profile == nullptr ? "" : volume->profile);
               pointers.push_back(&results.emplace_back(result));
           }
           response.n_result = pointers.size();
           response.result = KeepList(pointers);
       });
    On(ploxd__proto__are_ploxs_accessible_request__init,
       ploxd__proto__are_ploxs_accessible_response__init, [](const auto& request, auto& response) {
           static thread_local std::vector<Ploxd__Proto__PloxAccessibilityType> results;
           results.clear();
           for (size_t i = 0; i < request.n_plox_uuid; i++) {
               results.push_back(
                   fs::exists(InfoOf(request.plox_uuid[i]))
                       ? PLOXD__PROTO__PLOX_ACCESSIBILITY_TYPE__PLOX_ACCESS_ACCESSIBLE
                       : PLOXD__PROTO__PLOX_ACCESSIBILITY_TYPE__PLOX_ACCESS_NONEXISTENT);
           }
           response.n_result = results.size();
           response.result = results.data();
       });
}

void RegisterSpace() {
    On(ploxd__proto__space_stats_for_virtual_volume_request__init,
       ploxd__proto__space_stats_for_virtual_volume_response__init,
       [](const auto& request, auto& response) {
           std::vector<Ploxd__Proto__SpaceStats*> stats;
           for (size_t i = 0; i < request.n_uuid; i++) {
               stats.push_back(SpaceOf(*Find(request.uuid[i])));
           }
           response.n_space_stats = stats.size();
           response.space_stats = KeepList(stats);
       });
    const auto answer = [](const std::string& bits, auto* response) {
        response->bitmap = {.len = bits.size(), .data = reinterpret_cast<uint8_t*>(Keep(bits))};
    };
    On(ploxd__proto__allocated_bitmap_for_virtual_volume_request__init,
       ploxd__proto__allocated_bitmap_for_virtual_volume_response__init,
       [=](const auto& request, auto& response) {
           answer(Compare(ReadData(Find(request.plox_uuid)->uuid), "", request.segment_start_offset,
                          request.segment_length, request.chunk_size),
                  &response);
       });
    On(ploxd__proto__unshared_bitmap_for_virtual_volume_request__init,
       ploxd__proto__unshared_bitmap_for_virtual_volume_response__init,
       [=](const auto& request, auto& response) {
           answer(Compare(ReadData(Find(request.plox_uuid)->uuid),
                          ReadData(Find(request.base_plox_uuid)->uuid),
                          request.segment_start_offset, request.segment_length, request.chunk_size),
                  &response);
       });
    On(ploxd__proto__block_size_for_virtual_volume_request__init,
       ploxd__proto__block_size_for_virtual_volume_response__init,
       [](const auto&, auto& response) { response.block_size = 4096; });
}

// --- Policies: names of properties with their values, "name=value;"

std::string PropertyOf(const std::string& profile, const std::string& name) {
    const size_t start = profile.find(name + "=");
    return start == std::string::npos
               ? ""
               : profile.substr(start + name.size() + 1,
                                profile.find(';', start) - start - name.size() - 1);
}

void SetProperty(std::string* profile, const std::string& name, const std::string& value) {
    const size_t start = profile->find(name + "=");
    if (start != std::string::npos) {
        profile->erase(start, profile->find(';', start) - start + 1);
    }
    *profile += name + "=" + value + ";";
}

Ploxd__Proto__SPMCommandResult Edit(const Ploxd__Proto__SPMCommand& command, std::string* profile) {
    auto result = PloxMessage(ploxd__proto__spmcommand_result__init);
    result.status = PLOXD__PROTO__SPMCOMMAND_STATUS__SUCCESS;
    const std::string present = PropertyOf(*profile, "space");
    const bool isThin = command.command == PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencySetThin;
    switch (command.command) {
        case PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencySetThick:
        case PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSpaceEfficiencySetThin:
            if (present.empty()) {
                SetProperty(profile, "space", isThin ? "thin" : "thick");
            } else {
                result.status = (present == "thin") == isThin
                                    ? PLOXD__PROTO__SPMCOMMAND_STATUS__EEXIST_MATCHING
                                    : PLOXD__PROTO__SPMCOMMAND_STATUS__EEXIST_DIFFERENT;
            }
            break;
        case PLOXD__PROTO__SPMCOMMAND_TYPE__SPMGetReplicationDeviceGroupID:
            result.value = Keep(PropertyOf(*profile, "group"));
            if (*result.value == '\0') {
                result.status = PLOXD__PROTO__SPMCOMMAND_STATUS__FAILURE;
            }
            break;
        case PLOXD__PROTO__SPMCOMMAND_TYPE__SPMSetReplicationDeviceGroupID:
            SetProperty(profile, "group", command.param);
            break;
        default:
            break;
    }
    return result;
}

void RegisterPolicies() {
    On(ploxd__proto__storage_profile_manipulate_request__init,
       ploxd__proto__storage_profile_manipulate_response__init,
       [](const auto& request, auto& response) {
           static thread_local std::deque<Ploxd__Proto__SPMCommandResult> results;
           std::string profile = request.profile;
           std::vector<Ploxd__Proto__SPMCommandResult*> pointers;
           for (size_t i = 0; i < request.n_commands; i++) {
               pointers.push_back(&results.emplace_back(Edit(*request.commands[i], &profile)));
           }
           response.profile = Keep(profile);
           response.n_command_results = pointers.size();
           response.command_results = KeepList(pointers);
       });
}

// --- The socket

std::mutex lock;  // guards the array, the tasks and all that follows
std::deque<std::pair<PloxdBehaviour, Bytes>> behaviours;
Bytes requests;

struct [[gnu::packed]] RequestHeader {
    uint64_t length;
    uint32_t one;
    uint32_t function;
    int32_t processId;
    char caller[129];
};

bool Receive(int peer, void* data, size_t length) {
    return length == 0 || recv(peer, data, length, MSG_WAITALL) == static_cast<ssize_t>(length);
}

void Send(int peer, const Bytes& data, size_t pieceSize) {
    for (size_t done = 0; done < data.size();) {
        const size_t piece = std::min(pieceSize, data.size() - done);
        if (send(peer, data.data() + done, piece, MSG_NOSIGNAL) < 0) {
            return;
        }
        done += piece;
        if (pieceSize != SIZE_MAX) {
            usleep(1000);
        }
    }
}

template <typename T>
T TakeRecord(Bytes* payload) {
    T record;
    memcpy(&record, payload->data(), sizeof record);
    payload->erase(payload->begin(), payload->begin() + sizeof record);
    return record;
}

// Under the lock, as the next two. What the test wants of this request, if anything.
std::pair<PloxdBehaviour, Bytes> BehaviourFor(uint32_t function) {
    for (auto entry = behaviours.begin(); entry != behaviours.end(); ++entry) {
        if (entry->first.function == function) {
            const auto behaviour = *entry;
            if (--entry->first.times == 0) {
                behaviours.erase(entry);
            }
            return behaviour;
        }
    }
    return {};
}

Answer Control(uint32_t function, Bytes payload) {
    if (function == ploxdSetBehaviour) {
        const auto behaviour = TakeRecord<PloxdBehaviour>(&payload);
        behaviours.emplace_back(behaviour, payload);
    } else if (function == ploxdSetTasks) {
        taskPlan = TakeRecord<PloxdTasks>(&payload);
    } else {
        return {false, std::exchange(requests, {})};
    }
    return {};
}

Answer Handle(uint32_t function, const Bytes& payload) {
    const auto handler = handlers.find(function);
    try {
        if (handler == handlers.end()) {
            return {};  // as good as done
        }
        return handler->second(payload);
    } catch (const Fault& refusal) {
        auto fault = PloxMessage(ploxd__proto__storage_fault__init);
        fault.error_type = refusal.type;
        fault.error = PloxText(refusal.text.c_str());
        return {true, PloxLibIpcPack(&fault.base)};
    }
}

void Serve(int peer) {
    RequestHeader header;
    if (!Receive(peer, &header, sizeof header)) {
        return;
    }
    Bytes payload(header.length);
    if (!Receive(peer, payload.data(), payload.size())) {
        return;
    }
    PloxdBehaviour behaviour = {};
    Answer answer;
    {
        const std::lock_guard locked(lock);
        if (header.function >= ploxdSetBehaviour) {
            answer = Control(header.function, payload);
        } else {
            const PloxdRecord record = {header.function, static_cast<uint32_t>(payload.size())};
            const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
            requests.insert(requests.end(), bytes, bytes + sizeof record);
            requests.insert(requests.end(), payload.begin(), payload.end());
            const auto chosen = BehaviourFor(header.function);
            behaviour = chosen.first;
            switch (behaviour.reaction) {
                case PloxdReaction::DieBefore:
                    _exit(0);
                case PloxdReaction::Reply:
                case PloxdReaction::Fault:
                    answer = {behaviour.reaction == PloxdReaction::Fault, chosen.second};
                    break;
                case PloxdReaction::HangUp:
                    return;
                default:
                    answer = Handle(header.function, payload);
                    break;
            }
            if (behaviour.reaction == PloxdReaction::DieAfter) {
                _exit(0);
            }
        }
    }
    usleep(behaviour.delayMs * 1000);
    const uint64_t length =
        behaviour.reaction == PloxdReaction::TooLong ? 0x500001 : answer.payload.size();
    Bytes whole(sizeof length + 1);
    memcpy(whole.data(), &length, sizeof length);
    whole[sizeof length] = answer.isFault;
    whole.insert(whole.end(), answer.payload.begin(), answer.payload.end());
    if (behaviour.reaction == PloxdReaction::CutOff) {
        whole.pop_back();
    }
    Send(peer, whole, behaviour.pieceSize == 0 ? SIZE_MAX : behaviour.pieceSize);
}

}  // namespace

int main() {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // never outlives its test
    fs::create_directory("volumes");
    RegisterTasks();
    RegisterBinding();
    RegisterVolumes();
    RegisterSpace();
    RegisterPolicies();
    unlink("PLOXD_IPC");
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "PLOXD_IPC"};
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 64) != 0) {
        return 1;
    }
    for (;;) {
        const int peer = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (peer >= 0) {
            std::thread([peer] {
                Serve(peer);
                close(peer);
            }).detach();
        }
    }
}
