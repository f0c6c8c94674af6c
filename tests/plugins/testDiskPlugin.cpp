// Disk plug-ins: "mem" and "lazymem" serve disks in memory, the second from a thread of its own and
// the newest request first; "copier" is a file server that copies files.
#include <condition_variable>
#include <cstring>
#include <fstream>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "extent/diskPlugin.h"
#include "net/quvError.h"

namespace {

struct Disk : DiskPluginDisk {
    std::vector<char> data;
    std::map<std::string, std::string> database;
};

// By their names; they stay for the next one who opens them.
std::map<std::string, Disk> disks;

uint64_t Open(const char* name, uint32_t, void*, DiskPluginDisk** result) {
    constexpr uint64_t capacity = 8192;
    if (strcmp(name, "missing") == 0) {
        return QUV_E_FILE_NOT_FOUND;
    }
    Disk& disk = disks[name];
    if (disk.data.empty()) {
        disk.capacity = capacity;
        disk.adapterType = 3;
        disk.contentID = 0x1234;
        disk.virtualHWVersion = 7;
        disk.data.resize(capacity * 512);
        disk.database["owner"] = "test";
    }
    *result = &disk;
    return QUV_OK;
}

uint64_t Close(DiskPluginDisk*) {
    return QUV_OK;
}

void Transfer(DiskPluginDisk* disk, uint32_t read, uint64_t start, uint64_t count, void* buffer) {
    char* data = static_cast<Disk*>(disk)->data.data() + start * 512;
    memcpy(read != 0 ? buffer : data, read != 0 ? data : buffer, count * 512);
}

uint64_t IO(DiskPluginDisk* disk, uint32_t read, uint64_t start, uint64_t count, void* buffer,
            DiskPluginCompletionFn, void*) {
    Transfer(disk, read, start, count, buffer);
    return QUV_OK;
}

// --- Requests that another thread answers

struct Request {
    DiskPluginDisk* disk;
    uint32_t read;
    uint64_t start;
    uint64_t count;
    void* buffer;
    DiskPluginCompletionFn completion;
    void* data;
};

class Server {
public:
    Server() : mThread([this] { Run(); }) {}
    ~Server() {
        {
            const std::lock_guard guard(mLock);
            mIsEnding = true;
        }
        mChanged.notify_all();
        mThread.join();
    }
    void Add(const Request& request) {
        const std::lock_guard guard(mLock);
        mRequests.push_back(request);
        mChanged.notify_all();
    }

private:
    void Run() {
        std::unique_lock lock(mLock);
        for (;;) {
            mChanged.wait(lock, [this] { return mIsEnding || !mRequests.empty(); });
            if (mRequests.empty()) {
                return;
            }
            const Request next = mRequests.back();
            mRequests.pop_back();
            lock.unlock();
            Transfer(next.disk, next.read, next.start, next.count, next.buffer);
            next.completion(next.data, QUV_OK);
            lock.lock();
        }
    }

    std::mutex mLock;
    std::condition_variable mChanged;
    std::vector<Request> mRequests;
    bool mIsEnding = false;
    std::thread mThread;
};
Server* server;

uint64_t Start(DiskPluginLogFn, DiskPluginLogFn, DiskPluginLogFn) {
    server = new Server;
    return QUV_OK;
}

void Stop() {
    delete server;
}

uint64_t LazyIO(DiskPluginDisk* disk, uint32_t read, uint64_t start, uint64_t count, void* buffer,
                DiskPluginCompletionFn completion, void* data) {
    server->Add({disk, read, start, count, buffer, completion, data});
    return QUV_ASYNC;
}

// --- The database

uint64_t Answer(const std::string& text, char* buffer, size_t size, size_t* needed) {
    *needed = text.size() + 1;
    if (size < *needed) {
        return QUV_E_BUFFER_TOOSMALL;
    }
    memcpy(buffer, text.c_str(), *needed);
    return QUV_OK;
}

uint64_t DDBGet(DiskPluginDisk* disk, const char* key, char* buffer, size_t size, size_t* needed) {
    const auto& database = static_cast<Disk*>(disk)->database;
    const auto found = database.find(key);
    return found != database.end() ? Answer(found->second, buffer, size, needed)
                                   : QUV_E_DISK_KEY_NOTFOUND;
}

uint64_t DDBSet(DiskPluginDisk* disk, const char* key, const char* value) {
    static_cast<Disk*>(disk)->database[key] = value;
    return QUV_OK;
}

uint64_t DDBEnumerate(DiskPluginDisk* disk, char* buffer, size_t size, size_t* needed) {
    std::string keys;
    for (const auto& [key, value] : static_cast<Disk*>(disk)->database) {
        keys += key + '\0';
    }
    return Answer(keys, buffer, size, needed);
}

uint64_t Sanitize(const char* name, char* buffer, size_t size, size_t* needed) {
    return Answer(std::string(strlen(name), '*'), buffer, size, needed);
}

// --- The file server

uint64_t StartSession(const DiskPluginMount* mount, uint32_t, uint32_t* session) {
    *session = 5;
    return strcmp(mount->remoteServer, "server") == 0 ? QUV_OK : QUV_E_NOT_SUPPORTED;
}

uint64_t EndSession(uint32_t session) {
    return session == 5 ? QUV_OK : QUV_E_INVALID_ARG;
}

void ExecPrimitive(uint32_t, NasPluginRequest* request) {
    *request->result = {.error = QUV_E_NOT_SUPPORTED};
    if (request->primitive == NAS_PRIMITIVE_CLONE) {
        std::ifstream source(request->path, std::ios::binary);
        std::ofstream(request->destination, std::ios::binary) << source.rdbuf();
        request->progress->done = request->progress->step;
        request->result->error =
            request->progress->report(request->progress) != 0 ? QUV_OK : QUV_E_CANCELLED;
    } else if (request->primitive == NAS_PRIMITIVE_EXT_STATS) {
        *request->result = {
            .error = QUV_OK, .logicalBytes = 10, .allocatedBytes = 20, .uniqueBytes = 30};
    } else if (strstr(request->path, "huge") != nullptr) {
        request->result->error = 8;  // no space
    }
}

uint64_t SupportStatus(uint32_t, uint32_t primitive) {
    return primitive == NAS_PRIMITIVE_RESERVE_SPACE ? QUV_E_NOT_SUPPORTED : QUV_OK;
}

constexpr QuvDiskLibPlugin unnamed = {.version = 1};
constexpr QuvDiskLibPlugin tooNew = {.version = 2, .name = "new"};
constexpr QuvDiskLibPlugin incomplete = {.version = 1, .name = "incomplete"};
constexpr QuvDiskLibPlugin mem = {
    .version = 1,
    .type = DISKPLUGIN_TRANSPORT,
    .name = "mem",
    .transport = {.Open = Open, .Close = Close, .IO = IO},
};
constexpr QuvDiskLibPlugin lazyMem = {
    .version = 1,
    .type = DISKPLUGIN_TRANSPORT,
    .name = "lazymem",
    .Init = Start,
    .Exit = Stop,
    .transport = {.Open = Open,
                  .Close = Close,
                  .IO = LazyIO,
                  .Sanitize = Sanitize,
                  .DDBEnumerate = DDBEnumerate,
                  .DDBGet = DDBGet,
                  .DDBSet = DDBSet},
};
constexpr QuvDiskLibPlugin copier = {
    .version = 1,
    .type = DISKPLUGIN_NAS,
    .name = "copier",
    .nas = {.StartSession = StartSession,
            .EndSession = EndSession,
            .ExecPrimitive = ExecPrimitive,
            .SupportStatus = SupportStatus},
};
const QuvDiskLibPlugin* plugins[] = {&unnamed, &tooNew, &incomplete, &mem,
                                     &lazyMem, &copier, &mem,        nullptr};

}  // namespace

extern "C" {
extern const QuvDiskLibPlugin** const QuvDiskLibPlugin_EntryPoint;
const QuvDiskLibPlugin** const QuvDiskLibPlugin_EntryPoint = plugins;
}
