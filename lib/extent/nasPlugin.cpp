#include "extent/nasPluginInt.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "base/owned.h"
#include "disk/diskLib.h"
#include "disk/diskLibInt.h"
#include "disk/snapshotErrorInt.h"
#include "extent/diskPluginInt.h"
#include "io/file.h"
#include "io/fileVolume.h"
#include "kso/kso.h"
#include "net/quvError.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr char pluginFolder[] = "/usr/lib/zandor/nas_plugins/lib64";
constexpr size_t maxServers = 32;
constexpr size_t longestServer = 39;
constexpr auto refusalTime = std::chrono::seconds(1200);  // then a server is asked again
constexpr auto statisticsTime = std::chrono::hours(1);    // between two entries in the log

// --- Which plug-in serves which server

enum class Stats { Unknown, Supported, NotSupported, Failed };

struct Server {
    std::string name;
    PluginNode* node;  // in use; NULL: no plug-in claims it
    Clock::time_point since;
    Stats stats = Stats::Unknown;

    ~Server() {
        if (node != nullptr) {
            PluginRelease(node);
        }
    }
};

struct Counters {
    uint32_t reserve[2];  // successes and failures, as the others
    uint32_t clone[2];
    uint32_t lazy[2];
    uint32_t dryRun[2];
    uint32_t stats[2];
};

// Nothing that takes time is done under the lock: servers answer when they like.
struct {
    std::mutex lock;
    bool isLoaded = false;
    std::list<std::shared_ptr<Server>> servers;  // the one used last first
    std::map<std::string, Counters> counters;
    Clock::time_point lastDump;
    uint32_t numUses = 0;
} state;

std::shared_ptr<Server> FindServer(const std::string& name) {
    const std::lock_guard guard(state.lock);
    for (auto server = state.servers.begin(); server != state.servers.end(); ++server) {
        if ((*server)->name != name) {
            continue;
        }
        if ((*server)->node == nullptr && Clock::now() - (*server)->since >= refusalTime) {
            Log("DISKLIB-PLUGIN :Removing stale entry for: %s.\n", name.c_str());
            state.servers.erase(server);
            return nullptr;
        }
        state.numUses++;
        state.servers.splice(state.servers.begin(), state.servers, server);
        return state.servers.front();
    }
    return nullptr;
}

void ForgetServer(const std::shared_ptr<Server>& server) {
    const std::lock_guard guard(state.lock);
    state.servers.remove(server);
}

// With a use of the node, which it takes.
void RememberServer(const std::string& name, PluginNode* node) {
    auto server = std::make_shared<Server>(name, node, Clock::now());
    std::shared_ptr<Server> oldest;  // goes when the lock is free
    const std::lock_guard guard(state.lock);
    const auto isSame = [&](const auto& other) { return other->name == name; };
    if (name.size() > longestServer || std::ranges::any_of(state.servers, isSame)) {
        return;
    }
    if (state.servers.size() == maxServers) {
        Log("DISKLIB-PLUGIN :Removing LRU entry from mapping[%zu].\n", maxServers);
        oldest = state.servers.back();
        state.servers.pop_back();
    }
    Log("DISKLIB-PLUGIN :Adding %s to mapping[%zu].\n", name.c_str(), state.servers.size());
    state.servers.push_front(std::move(server));
}

// --- Sessions

// Where a file lies.
struct Mount : DiskPluginMount {
    explicit Mount(const char* path) : DiskPluginMount{} {
        isKnown = File_GetFSMountInfo(path, &fsType, &version, &remoteServer, &remoteMountPoint,
                                      &localMountPoint) == 0;
    }
    ~Mount() {
        for (char* text : {fsType, remoteServer, remoteMountPoint, localMountPoint}) {
            free(text);
        }
    }
    Mount(const Mount&) = delete;
    Mount& operator=(const Mount&) = delete;

    std::string ServerName() const {
        return remoteServer != nullptr ? remoteServer : "GARNv" + std::to_string(version);
    }

    bool isKnown;
};

void LoadPlugins() {
    const std::lock_guard guard(state.lock);
    if (!state.isLoaded) {
        state.isLoaded = true;
        DiskLib_PluginLoadFromPath(pluginFolder);
    }
}

class Session {
public:
    ~Session() {
        if (node == nullptr) {
            return;
        }
        const uint64_t error = node->plugin->nas.EndSession(id);
        if (error != QUV_OK) {
            Log("DISKLIB-PLUGIN :Plugin %s: Cannot end session 0x%x with error: %s. Returning "
                "anyway. \n",
                node->plugin->name, id, Quv_GetErrorText(error, nullptr));
        }
        PluginRelease(node);
    }
    Session() = default;
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    uint64_t Start(const Mount& mount) {
        LoadPlugins();
        const std::string name = mount.ServerName();
        if (const std::shared_ptr<Server> known = FindServer(name)) {
            if (known->node == nullptr) {
                Log("DISKLIB-PLUGIN :Match found for [%s : NULL].\n", name.c_str());
                return QUV_E_NOT_SUPPORTED;
            }
            PluginAddUse(known->node);
            if (Open(known->node, mount) == QUV_OK) {
                server = known;
                return QUV_OK;
            }
            Log("DISKLIB-PLUGIN :Session init failed, deleting: %s.\n", name.c_str());
            ForgetServer(known);
        }
        PluginIterator iterator;
        for (PluginNode* next = PluginIteratorInit(&iterator, DISKPLUGIN_NAS); next != nullptr;
             next = PluginIteratorNext(&iterator)) {
            PluginAddUse(next);
            if (Open(next, mount) == QUV_OK) {
                PluginAddUse(next);
                RememberServer(name, next);
                PluginIteratorDoneEarly(&iterator, true);
                server = FindServer(name);
                return QUV_OK;
            }
        }
        RememberServer(name, nullptr);
        return QUV_E_NOT_SUPPORTED;
    }

    uint64_t Execute(NasPluginRequest* request, NasPluginResult* result) const {
        request->result = result;
        node->plugin->nas.ExecPrimitive(id, request);
        return result->error;
    }

    PluginNode* node = nullptr;      // in use
    std::shared_ptr<Server> server;  // NULL when its name is too long
    uint32_t id = 0;

private:
    // With a use of the node, which stays only with a session.
    uint64_t Open(PluginNode* claimed, const Mount& mount) {
        static std::mutex oneAtATime;  // one plug-in can't start two sessions at once
        std::unique_lock lock(oneAtATime, std::defer_lock);
        if (strcmp(claimed->plugin->name, "EMCNasPlugin") == 0) {
            lock.lock();
        }
        const uint64_t error = claimed->plugin->nas.StartSession(&mount, 0, &id);
        if (error == QUV_OK) {
            node = claimed;
            return QUV_OK;
        }
        Log("DISKLIB-PLUGIN :Session init failed for NAS plugin '%s' for '%s': %s.\n",
            claimed->plugin->name, mount.localMountPoint, Quv_GetErrorText(error, nullptr));
        PluginRelease(claimed);
        return error;
    }
};

// --- Results

void LogCounters(const char* name, const Counters& counters) {
    constexpr const char* outcomes[] = {"SUCCESS", "FAILURE"};
    for (int i = 0; i < 2; i++) {
        Log("NAS plugin stats: %s: %s: RESV[%u] CLONE[%u] LAZY[%u] DRYRUN[%u] STATX[%u]\n", name,
            outcomes[i], counters.reserve[i], counters.clone[i], counters.lazy[i],
            counters.dryRun[i], counters.stats[i]);
    }
}

void Count(const Session& session, uint32_t primitive, uint32_t cloneFlags, uint64_t error) {
    const int outcome = error == QUV_OK ? 0 : 1;
    const std::lock_guard guard(state.lock);
    Counters& counters = state.counters[session.node->plugin->name];
    if (primitive == NAS_PRIMITIVE_CLONE) {
        ((cloneFlags & NAS_CLONE_LAZY) != 0 ? counters.lazy : counters.clone)[outcome]++;
        counters.dryRun[outcome] += (cloneFlags & NAS_CLONE_DRY_RUN) != 0 ? 1 : 0;
    } else {
        (primitive == NAS_PRIMITIVE_EXT_STATS ? counters.stats : counters.reserve)[outcome]++;
    }
    if (Clock::now() - state.lastDump >= statisticsTime) {
        state.lastDump = Clock::now();
        for (const auto& [name, all] : state.counters) {
            LogCounters(name.c_str(), all);
        }
        Log("NAS plugin mapping used %u times\n", state.numUses);
    }
}

void LogOutcome(const Session& session, const char* what, const char* path, uint64_t error) {
    const char* server = session.server != nullptr ? session.server->name.c_str() : "";
    if (error == QUV_OK) {
        Log("NELK-NAS [%s : %s] : %s [%s] succeeded.\n", session.node->plugin->name, server, what,
            path);
    } else {
        Log("NELK-NAS [%s : %s] : %s [%s] failed: %s.\n", session.node->plugin->name, server, what,
            path, Quv_GetErrorText(error, nullptr));
    }
}

DiskLibError ErrorOf(uint64_t error) {
    switch (error) {
        case QUV_OK:
            return DISKLIB_SUCCESS;
        case 3:
            return DISKLIB_INVAL;
        case 4:
        case 25:
            return DISKLIB_FILENOTFOUND;
        case 5:
            return DISKLIB_BUSY;
        case QUV_E_NOT_SUPPORTED:
            return DISKLIB_NOTSUPPORTED;
        case 8:
            return DISKLIB_NOSPACE;
        case 10:
            return DISKLIB_CANCELLED;
        case 11:
            return DISKLIB_OPENRDONLY;
        case 12:
            return DISKLIB_FILEEXISTS;
        case 13:
            return DISKLIB_FILENOPERMISSION;
        case 21:
            return DISKLIB_TOOBIGFORFS;
        case 22:
            return DISKLIB_NAMETOOLONG;
        case 13019:
            return DiskLib_MakeError(DISKLIB_SNAPSHOT, SNAPSHOT_ERROR_TOO_MANY_SNAPSHOTS);
        case 13021:
            return DiskLib_MakeError(DISKLIB_SNAPSHOT, SNAPSHOT_ERROR_TOO_MANY_LEVELS);
        default:
            return DiskLib_MakeErrorFromPlugin(error);
    }
}

// --- Progress

struct WeightedProgress : NasPluginProgress {
    WeightedProgress(DiskLibProgressRecord* target, uint32_t percent)
        : NasPluginProgress{}, record(target), weight(percent) {
        context = this;
        step = record != nullptr ? record->step * DISKLIB_SECTOR_SIZE : 0;
        report = [](NasPluginProgress* progress) -> uint32_t {
            const auto* self = static_cast<const WeightedProgress*>(progress);
            DiskLibProgressRecordUpdate(self->record, self->done / 100 * self->weight);
            return self->record == nullptr || !self->record->cancel ? 1 : 0;
        };
    }

    DiskLibProgressRecord* record;
    uint32_t weight;
};

// --- The daemon

// Whether the hypervisor leaves that work to its daemon.
bool UsesDaemon() {
    char kernelStamp[64];
    const char* ownStamp = nullptr;
    if (KSO_CheckSig(kernelStamp, sizeof kernelStamp, &ownStamp) != MLB_OK) {
        return false;
    }
    uint32_t isEnabled = 0;
    return KSO_GetIntOption("NFS", "NelkNasDaemonEnabled", &isEnabled) == MLB_OK && isEnabled == 1;
}

// Starts a session for a file, unless it lies where nobody would take one.
DiskLibError StartFor(const char* path, const Mount& mount, const char* what, Session* session) {
    if (!mount.isKnown) {
        Log("DISKLIB-PLUGIN :%s: Cannot get mount info for: '%s'.\n", what, path);
        return DISKLIB_NOTSUPPORTED;
    }
    const uint64_t error = session->Start(mount);
    if (error != QUV_OK) {
        Log("DISKLIB-PLUGIN :%s: Cannot find NAS plugin for: %s.\n", what, path);
    }
    return ErrorOf(error);
}

}  // namespace

std::string NasDestinationPath(const char* path) {
    char* folderText = nullptr;
    char* nameText = nullptr;
    File_GetPathName(path, &folderText, &nameText);
    const Owned<char> folder(folderText);
    const Owned<char> name(nameText);
    const Owned<char> full(File_FullPath(*folder != '\0' ? folder.get()
                                         : *path == '/'  ? "/"
                                                         : "."));
    if (full == nullptr) {
        return "";
    }
    return (strcmp(full.get(), "/") == 0 ? "" : full.get()) + ('/' + std::string(name.get()));
}

DiskLibError DiskLibNasPluginClone(const char* source, const char* destination, uint32_t flags,
                                   DiskLibProgressRecord* progress) {
    if (UsesDaemon()) {
        return ErrorOf(NasPluginIpcClone(source, destination, flags, progress));
    }
    if ((flags & NAS_CLONE_DAEMON_ONLY) != 0) {
        return DISKLIB_INVAL;
    }
    const Owned<char> from(File_FullPath(source));
    const std::string to = NasDestinationPath(destination);
    if (from == nullptr || to.empty()) {
        return DISKLIB_NOTSUPPORTED;
    }
    const Mount sourceMount(from.get());
    const Mount mount(to.substr(0, to.rfind('/') + 1).c_str());  // the file isn't there yet
    Session session;
    const DiskLibError error =
        sourceMount.isKnown ? StartFor(to.c_str(), mount, "CLONE", &session) : DISKLIB_NOTSUPPORTED;
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool isSameMount = strcmp(sourceMount.localMountPoint, mount.localMountPoint) == 0;
    WeightedProgress reports(progress, 100);
    NasPluginRequest request = {
        .primitive = NAS_PRIMITIVE_CLONE,
        .progress = &reports,
        .path = from.get(),
        .destination = to.c_str(),
        .flags = ((flags & NAS_CLONE_LAZY) != 0 ? 3U : 0) |
                 ((flags & NAS_CLONE_DRY_RUN) != 0 ? 8U : 0) |
                 ((flags & NAS_CLONE_FOURTH) != 0 ? 16U : 0) | (isSameMount ? 0 : 4U),
        .sourceMount = isSameMount ? nullptr : &sourceMount,
    };
    NasPluginResult result = {};
    const uint64_t outcome = session.Execute(&request, &result);
    LogOutcome(session, "CLONE", to.c_str(), outcome);
    Count(session, request.primitive, flags, outcome);
    return ErrorOf(outcome);
}

DiskLibError DiskLibNasPluginReserveSpace(const char* path, uint32_t weight,
                                          DiskLibProgressRecord* progress) {
    if (UsesDaemon()) {
        return ErrorOf(NasPluginIpcReserveSpace(path, weight, progress));
    }
    const Mount mount(path);
    if (mount.isKnown && strncmp(mount.fsType, "NFS", 3) != 0) {
        Log("DISKLIB-PLUGIN :File '%s' is not on NFS.\n", path);
        return DISKLIB_SUCCESS;
    }
    Session session;
    const DiskLibError error = StartFor(path, mount, "RESERVE SPACE", &session);
    if (!DiskLibOk(error)) {
        return error;
    }
    WeightedProgress reports(progress, weight);
    NasPluginRequest request = {
        .primitive = NAS_PRIMITIVE_RESERVE_SPACE, .progress = &reports, .path = path};
    NasPluginResult result = {};
    const uint64_t outcome = session.Execute(&request, &result);
    LogOutcome(session, "RESERVE SPACE", path, outcome);
    Count(session, request.primitive, 0, outcome);
    return ErrorOf(outcome);
}

DiskLibError DiskLibNasPluginGetExtStats(const char* path, NasExtStats* stats) {
    if (UsesDaemon()) {
        return ErrorOf(NasPluginIpcGetExtStats(path, stats));
    }
    const Mount mount(path);
    Session session;
    const DiskLibError error = StartFor(path, mount, "EXT STATS", &session);
    if (!DiskLibOk(error)) {
        return DISKLIB_NOTSUPPORTED;  // so that the caller asks the file itself
    }
    Server* server = session.server.get();
    const auto known = [&] {
        const std::lock_guard guard(state.lock);
        return server != nullptr ? server->stats : Stats::Unknown;
    };
    if (known() == Stats::NotSupported) {
        Log("%s: nas server %s doesn't support extStats.\n", __func__, server->name.c_str());
        return DISKLIB_NOTSUPPORTED;
    }
    NasPluginRequest request = {.primitive = NAS_PRIMITIVE_EXT_STATS, .path = path};
    NasPluginResult result = {};
    const uint64_t outcome = session.Execute(&request, &result);
    LogOutcome(session, "EXT STATS", path, outcome);
    Count(session, request.primitive, 0, outcome);
    if (outcome == QUV_OK) {
        stats->logicalBytes = result.logicalBytes;
        stats->allocatedBytes = result.allocatedBytes;
        stats->uniqueBytes = result.uniqueBytes;
        stats->isValid = 1;
    }
    if (server != nullptr) {
        const std::lock_guard guard(state.lock);
        server->stats = outcome == QUV_OK                ? Stats::Supported
                        : outcome == QUV_E_NOT_SUPPORTED ? Stats::NotSupported
                                                         : Stats::Failed;
    }
    return ErrorOf(outcome);
}

DiskLibError DiskLibNasPluginGetNelkSupportStatus(const char* path, uint32_t* flags) {
    if (UsesDaemon()) {
        return ErrorOf(NasPluginIpcGetNelkSupportStatus(path, flags));
    }
    constexpr struct {
        uint32_t flag;
        uint32_t primitive;
    } all[] = {{NAS_SUPPORTS_CLONE, NAS_PRIMITIVE_CLONE},
               {NAS_SUPPORTS_RESERVE_SPACE, NAS_PRIMITIVE_RESERVE_SPACE},
               {NAS_SUPPORTS_EXT_STATS, NAS_PRIMITIVE_EXT_STATS}};
    const Mount mount(path);
    Session session;
    const DiskLibError error = StartFor(path, mount, "SUPPORT STATUS", &session);
    for (const auto& each : all) {
        const bool supported = DiskLibOk(error) && session.node->plugin->nas.SupportStatus(
                                                       session.id, each.primitive) == QUV_OK;
        *flags = supported ? *flags | each.flag : *flags & ~each.flag;
    }
    Log("DISKLIB-PLUGIN :Support Status for %s: Clone %d ResvSpace %d StatX %d\n", path,
        (*flags & NAS_SUPPORTS_CLONE) != 0, (*flags & NAS_SUPPORTS_RESERVE_SPACE) != 0,
        (*flags & NAS_SUPPORTS_EXT_STATS) != 0);
    return error;
}

void DiskLibNasPluginCleanup() {
    std::list<std::shared_ptr<Server>> servers;
    const std::lock_guard guard(state.lock);
    Log("DISKLIB-PLUGIN :Cleaning up mapping table, entries: %zu.\n", state.servers.size());
    servers.swap(state.servers);
    state.counters.clear();
    state.isLoaded = false;
}

DiskLibError DiskLib_GetNASNelkSupportStatus(const char* path, bool* offload, bool* clone) {
    MISC_LOG(logDetail, "Getting NELK support status for %s", path);
    uint32_t flags = 0;
    const DiskLibError error = DiskLibNasPluginGetNelkSupportStatus(path, &flags);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get support status: %s", DiskLib_Err2String(error));
        return error;
    }
    *clone = (flags & NAS_SUPPORTS_CLONE) != 0;
    *offload = *clone || (flags & NAS_SUPPORTS_RESERVE_SPACE) != 0;
    return DISKLIB_SUCCESS;
}
