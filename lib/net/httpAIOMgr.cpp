#include "net/httpAIOMgr.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "base/iov.h"
#include "base/owned.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "net/http.h"
#include "platform/log.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

constexpr uint32_t retries = 3;
constexpr uint32_t ioTimeoutMs = 15000;
constexpr size_t maximumConnections = 2;
constexpr uint64_t busyBytes = 4096;  // outstanding for each connection, before another is added
constexpr AIOMgrError disconnected = AIOMgr_MakeError(AIOMGR_HTTP, HTTP_DISCONNECTED);

// Locks are taken in this order: that of the HTTP connections, which is held while reads complete,
// then the manager's, then a server's. So no function of the HTTP client is called under the last
// two.
struct Manager {
    MXUserExclLock* lock;
    MXUserRecLock* httpLock;  // one for all, so that a completion may read elsewhere
    std::vector<struct Server*> servers;
    std::atomic<bool> isSync;
    uint64_t lastConnectionId;
    uint64_t lastRequestId;
};

// Everything below belongs to the server's lock.
struct Connection {
    HttpConnection* http;
    uint64_t id;
    uint64_t outstanding;  // bytes
    uint32_t references;   // one of the server, one of each user
    bool isClosing;        // it broke, and goes with its last user
};

struct Request {
    struct Server* server;
    Connection* connection;
    uint64_t id;
    std::string url;
    uint64_t offset;
    uint64_t size;
    std::vector<iovec> entries;
    Owned<char> bounce;  // for several entries
    void* buffer;
    uint32_t token;
    AIOMgrCmplFn completion;
    void* clientData;
};
using OwnedRequest = std::unique_ptr<Request>;

struct Server {
    Manager* manager;
    MXUserExclLock* lock;
    std::string host;
    uint16_t port;
    bool secure;
    std::string options;  // of the URL, for the checks of TLS
    std::vector<Connection*> connections;
    size_t connecting;    // places taken by connections that are being made
    uint32_t references;  // one of each handle, one of the retry timer
    std::atomic<bool> failed;
    bool hasAllConnections;  // no other could be made
    bool retryArmed;
    std::deque<OwnedRequest> pending;
    size_t active;      // requests that are pending or under way
    size_t completing;  // completions that are running

    bool IsSame(const Server& other) const {
        return port == other.port && secure == other.secure && options == other.options &&
               strcasecmp(host.c_str(), other.host.c_str()) == 0;
    }
    // When one breaks, is there another?
    bool hasOthers() const {
        return connections.size() >= maximumConnections;
    }
};

struct OpenFile {
    std::string url;
    Server* server;
};

Manager* ManagerOf(AIOMgrEntry* entry) {
    return static_cast<Manager*>(entry->area);
}

OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

AIOMgrError ErrorOf(HttpError error) {
    return error == HTTP_SUCCESS ? AIOMGR_SUCCESS : AIOMgr_MakeError(AIOMGR_HTTP, error);
}

bool IsRetryable(HttpError error) {
    return error == HTTP_IO || error == HTTP_DISCONNECTED;
}

// A new connection with two references, one of them the caller's.
AIOMgrError Connect(Server* server, const char* url, Connection** connection) {
    HttpConnection* http = nullptr;
    const HttpError error =
        Http_Connect(url, retries, ioTimeoutMs, server->manager->httpLock, nullptr, 0, &http);
    if (error != HTTP_SUCCESS) {
        Log("AIOHTTP: Failed to connect for url '%s' : %s (%d).\n", url, Http_Err2String(error),
            error);
        return ErrorOf(error);
    }
    *connection = new Connection{.http = http, .references = 2};
    {
        const MXUserExclGuard locked(server->manager->lock);
        (*connection)->id = ++server->manager->lastConnectionId;
    }
    const MXUserExclGuard locked(server->lock);
    server->connections.push_back(*connection);
    return AIOMGR_SUCCESS;
}

void Release(Server* server, Connection* connection) {
    {
        const MXUserExclGuard locked(server->lock);
        connection->references--;
        if (connection->references > 1 || (connection->references == 1 && !connection->isClosing)) {
            return;
        }
        std::erase(server->connections, connection);
    }
    if (Http_Close(connection->http) != HTTP_SUCCESS) {
        Log("AIOHTTP: Failed to close connection connId = %lu to '%s'.\n", connection->id,
            server->host.c_str());
    }
    delete connection;
}

// The connection with the least to do, or another one when all have much. NULL when none is left.
Connection* Pick(Server* server, const char* url) {
    Connection* best = nullptr;
    {
        const MXUserExclGuard locked(server->lock);
        uint64_t sum = 0;
        size_t usable = 0;
        for (Connection* connection : server->connections) {
            if (!connection->isClosing) {
                sum += connection->outstanding;
                usable++;
                if (best == nullptr || connection->outstanding <= best->outstanding) {
                    best = connection;
                }
            }
        }
        if (best == nullptr) {
            return nullptr;
        }
        best->references++;
        if (sum / usable <= busyBytes || server->hasAllConnections ||
            server->connections.size() + server->connecting >= maximumConnections) {
            return best;
        }
        server->connecting++;
    }
    Connection* added = nullptr;
    const bool isAdded = Connect(server, url, &added) == AIOMGR_SUCCESS;
    if (!isAdded) {
        Log("AIOHTTP: Failed to add another connection to server '%s' during load balancing.\n",
            server->host.c_str());
    }
    {
        const MXUserExclGuard locked(server->lock);
        server->connecting--;
        server->hasAllConnections |= !isAdded;
    }
    if (!isAdded) {
        return best;
    }
    Release(server, best);
    return added;
}

// Whether a read that broke with its connection may go to another one.
bool MayRetryElsewhere(Server* server, Connection* connection, HttpError error) {
    const MXUserExclGuard locked(server->lock);
    const bool mayRetry = IsRetryable(error) && server->hasOthers();
    connection->isClosing |= mayRetry;
    return mayRetry;
}

void DropServer(Server* server) {
    {
        const MXUserExclGuard managerLocked(server->manager->lock);
        const MXUserExclGuard locked(server->lock);
        if (--server->references != 0) {
            return;
        }
        std::erase(server->manager->servers, server);
    }
    Log("AIOHTTP:Closing ServerHandle for '%s'\n", server->host.c_str());
    while (!server->connections.empty()) {
        server->connections.front()->isClosing = true;
        server->connections.front()->references++;
        Release(server, server->connections.front());
    }
    MXUser_DestroyExclLock(server->lock);
    delete server;
}

// Tells the caller. The request is no longer active then, so that the caller may wait for others.
void Complete(OwnedRequest request, uint64_t bytes, AIOMgrError error) {
    Server* server = request->server;
    {
        const MXUserExclGuard locked(server->lock);
        server->active--;
        server->completing++;
        server->references++;
    }
    request->completion(request->clientData, request->token, bytes, error);
    {
        const MXUserExclGuard locked(server->lock);
        server->completing--;
    }
    DropServer(server);
}

void Dispatch(Server* server);

void RetryTimer(void* data) {
    auto* server = static_cast<Server*>(data);
    {
        const MXUserExclGuard locked(server->lock);
        server->retryArmed = false;
    }
    Dispatch(server);
    DropServer(server);
}

// Puts a request whose connection broke back to the pending ones. FALSE when there is no other
// connection: then the server has failed.
bool Retry(Request* request) {
    Server* server = request->server;
    {
        const MXUserExclGuard locked(server->lock);
        if (!server->hasOthers()) {
            server->failed = true;
            return false;
        }
        request->connection->isClosing = true;
    }
    Release(server, std::exchange(request->connection, nullptr));
    const MXUserExclGuard locked(server->lock);
    server->pending.emplace_back(request);
    if (!server->retryArmed) {
        server->retryArmed = true;
        server->references++;
        VERIFY(Poll_CB_RTime(RetryTimer, server, 0, false, nullptr) == POLL_REGISTERED);
    }
    return true;
}

// Takes the request's bytes off its connection.
void Unbook(const Request* request) {
    const MXUserExclGuard locked(request->server->lock);
    request->connection->outstanding -= request->size;
}

void ReadCompleted(void* data, uint64_t bytes, HttpError error) {
    auto* request = static_cast<Request*>(data);
    Unbook(request);
    if (error != HTTP_SUCCESS || bytes != request->size) {
        Log("AIOHTTP: Failed to complete async request ioId = %lu, totalBytes = %lu, "
            "bytesProcessed = %lu : %s (%d).\n",
            request->id, request->size, bytes, Http_Err2String(error), error);
        if (IsRetryable(error) && Retry(request)) {
            return;
        }
    } else if (request->bounce != nullptr) {
        IOV_WriteBufToIov(request->bounce.get(), request->size, request->entries.data(),
                          static_cast<int>(request->entries.size()));
    }
    Release(request->server, request->connection);
    Complete(OwnedRequest(request), bytes, ErrorOf(error));
}

// Hands pending requests to connections.
void Dispatch(Server* server) {
    while (true) {
        OwnedRequest request;
        {
            const MXUserExclGuard locked(server->lock);
            if (server->pending.empty()) {
                return;
            }
            request = std::move(server->pending.front());
            server->pending.pop_front();
        }
        request->connection = server->failed ? nullptr : Pick(server, request->url.c_str());
        if (request->connection == nullptr) {
            server->failed = true;
            Complete(std::move(request), 0, disconnected);
            continue;
        }
        {
            // Before the read: it may be completed, and gone, when the call returns.
            const MXUserExclGuard locked(server->lock);
            request->connection->outstanding += request->size;
        }
        Request* given = request.release();
        const HttpError error =
            Http_Read(given->connection->http, given->url.c_str(), given->offset, given->buffer,
                      given->size, ReadCompleted, given);
        if (error == HTTP_SUCCESS) {
            continue;
        }
        Unbook(given);
        Log("AIOHTTP: %s: Couldn't queue async request for url = '%s', startOffset = %lu, numBytes "
            "= %lu : %s (%d).\n",
            "HttpAIOMgrQueueAsyncInt", given->url.c_str(), given->offset, given->size,
            Http_Err2String(error), error);
        if (IsRetryable(error) && Retry(given)) {
            return;
        }
        Release(server, given->connection);
        Complete(OwnedRequest(given), 0, ErrorOf(error));
    }
}

AIOMgrError ReadNow(const OpenFile* open, uint64_t offset, void* buffer, uint64_t size) {
    Server* server = open->server;
    const char* url = open->url.c_str();
    while (true) {
        Connection* connection = server->failed ? nullptr : Pick(server, url);
        if (connection == nullptr) {
            return disconnected;
        }
        const HttpError error =
            Http_Read(connection->http, url, offset, buffer, size, nullptr, nullptr);
        const bool again = error != HTTP_SUCCESS && MayRetryElsewhere(server, connection, error);
        Release(server, connection);
        if (error == HTTP_SUCCESS) {
            return AIOMGR_SUCCESS;
        }
        Log("AIOHTTP: %s: Sync request failed for url = '%s', startOffset = %lu, numBytes = %lu : "
            "%s (%d).\n",
            "HttpAIOMgrQueue", url, offset, size, Http_Err2String(error), error);
        if (!again) {
            return ErrorOf(error);
        }
    }
}

void HttpGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = sizeof(Manager);
    *handleSize = sizeof(OpenFile);
}

bool HttpInit(AIOMgrEntry* entry) {
    new (entry->area) Manager{.lock = MXUser_CreateExclLock("aioHttpMgrLock", 0xFEFFFFFE),
                              .httpLock = MXUser_CreateRecLock("aioHttpCnxLock", 0xFEFFFFFD)};
    return Http_Init();
}

void HttpExit(AIOMgrEntry* entry) {
    Manager* manager = ManagerOf(entry);
    MXUser_DestroyExclLock(manager->lock);
    MXUser_DestroyRecLock(manager->httpLock);
    manager->~Manager();
}

// The server in the manager's list that is the same, with one more reference, or NULL.
Server* FindServer(Manager* manager, const Server& wanted) {
    const auto found = std::find_if(manager->servers.begin(), manager->servers.end(),
                                    [&wanted](const Server* each) { return each->IsSame(wanted); });
    if (found == manager->servers.end()) {
        return nullptr;
    }
    const MXUserExclGuard locked((*found)->lock);
    (*found)->references++;
    return *found;
}

AIOMgrError HttpOpen(AIOMgrEntry* entry, AIOHandle* handle, const char* url, uint32_t, uint32_t) {
    Manager* manager = ManagerOf(entry);
    char* host = nullptr;
    auto made = std::make_unique<Server>();
    if (!Http_ParseUrl(url, nullptr, &host, &made->port, nullptr, &made->secure)) {
        Log("AIOHTTP: Failed to parse url '%s'.\n", url);
        return ErrorOf(HTTP_INVAL);
    }
    const Owned<char> ownedHost(host);
    const char* options = strchr(url, '#');
    made->host = host;
    made->options = options == nullptr ? "" : options;
    made->manager = manager;
    Server* server;
    {
        const MXUserExclGuard locked(manager->lock);
        server = FindServer(manager, *made);
    }
    if (server == nullptr) {
        made->lock = MXUser_CreateExclLock("aioHttpSrvLock", 0xFEFFFFFF);
        made->references = 1;
        Connection* connection;
        const AIOMgrError error = Connect(made.get(), url, &connection);
        if (error != AIOMGR_SUCCESS) {
            Log("AIOHTTP: Failed to open new connection to '%s' : %s (%lx).\n", host,
                AIOMgr_Err2String(error), error);
            MXUser_DestroyExclLock(made->lock);
            return error;
        }
        Release(made.get(), connection);
        {
            const MXUserExclGuard locked(manager->lock);
            server = FindServer(manager, *made);  // somebody else may have been faster
            if (server == nullptr) {
                server = made.release();
                manager->servers.push_back(server);
            }
        }
        if (made != nullptr) {
            DropServer(made.release());
        }
    }
    new (handle->area) OpenFile{url, server};
    return AIOMGR_SUCCESS;
}

AIOMgrError HttpClose(AIOHandle* handle) {
    OpenFile* open = Of(handle);
    Server* server = open->server;
    bool isDisarmed = false;
    {
        const MXUserExclGuard locked(server->lock);
        // Unless its callback is on the way, which then drops the reference itself.
        if (server->retryArmed && server->references == 2 &&
            Poll_CB_RTimeRemove(RetryTimer, server, false)) {
            server->retryArmed = false;
            isDisarmed = true;
        }
    }
    if (isDisarmed) {
        DropServer(server);
    }
    DropServer(server);
    open->~OpenFile();
    return AIOMGR_SUCCESS;
}

AIOMgrError HttpQueue(AIOHandle* handle, const iovec* entries, uint32_t count, bool write,
                      uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                      void* clientData) {
    if (write) {
        return AIOMgr_MakeError(AIOMGR_ERRNO, EPERM);
    }
    const OpenFile* open = Of(handle);
    Server* server = open->server;
    Manager* manager = server->manager;
    const bool isSync = completion == nullptr || manager->isSync;
    Owned<char> bounce;
    if (count != 1) {
        bounce = AIOMgrAlignedBuffer(std::max<uint64_t>(bytes, 1));
        VERIFY(bounce != nullptr);
    }
    void* buffer = bounce != nullptr ? bounce.get() : entries[0].iov_base;
    if (isSync || bytes == 0) {
        const AIOMgrError error =
            bytes == 0 ? AIOMGR_SUCCESS : ReadNow(open, offset, buffer, bytes);
        if (error == AIOMGR_SUCCESS && bounce != nullptr) {
            IOV_WriteBufToIov(bounce.get(), bytes, entries, static_cast<int>(count));
        }
        if (completion == nullptr) {
            return error;
        }
        completion(clientData, token, error == AIOMGR_SUCCESS ? bytes : 0, error);
        return AIOMGR_ASYNC;
    }
    auto request = std::make_unique<Request>();
    *request = {.server = server,
                .url = open->url,
                .offset = offset,
                .size = bytes,
                .entries = {entries, entries + count},
                .bounce = std::move(bounce),
                .buffer = buffer,
                .token = token,
                .completion = completion,
                .clientData = clientData};
    {
        const MXUserExclGuard locked(manager->lock);
        request->id = ++manager->lastRequestId;
    }
    {
        const MXUserExclGuard locked(server->lock);
        server->active++;
        server->references++;  // the completion may close the file
        server->pending.push_back(std::move(request));
    }
    Dispatch(server);
    DropServer(server);
    return AIOMGR_ASYNC;
}

[[noreturn]] void HttpQueueReserved(void) {
    NOT_REACHED();
}

AIOMgrError HttpPosixIoctl(AIOHandle*, int32_t, uint64_t, uint32_t, AIOMgrCmplFn, void*) {
    return AIOMGR_UNSUPPORTED;
}

AIOMgrError HttpTruncate(AIOHandle*, uint64_t) {
    return AIOMGR_UNSUPPORTED;
}

AIOMgrError HttpSync(AIOHandle*) {
    return AIOMGR_SUCCESS;  // nothing is ever written
}

// Drives what the connections have under way. FALSE when there was nothing.
bool WaitForConnections(Server* server) {
    std::vector<Connection*> connections;
    {
        const MXUserExclGuard locked(server->lock);
        connections = server->connections;
        for (Connection* connection : connections) {
            connection->references++;
        }
    }
    bool hasWaited = false;
    for (Connection* connection : connections) {
        hasWaited |= Http_Wait(connection->http);
        Release(server, connection);
    }
    return hasWaited;
}

bool HttpWait(AIOHandle* handle) {
    Server* server = Of(handle)->server;
    MXUserRecLock* httpLock = server->manager->httpLock;
    const bool isCompletion = MXUser_IsCurThreadHoldingRecLock(httpLock);
    for (bool hasWaited = false;; hasWaited = true) {
        size_t active;
        size_t completing;
        {
            const MXUserExclGuard locked(server->lock);
            active = server->active;
            completing = isCompletion ? 0 : server->completing;
        }
        if (active == 0 && completing == 0) {
            return hasWaited;
        }
        Dispatch(server);
        if (!WaitForConnections(server)) {
            Util_Usleep(100);  // others are about to finish them
        }
    }
}

AIOMgrError HttpGetSize(AIOHandle* handle, uint64_t* size) {
    const OpenFile* open = Of(handle);
    Server* server = open->server;
    while (true) {
        Connection* connection = server->failed ? nullptr : Pick(server, open->url.c_str());
        if (connection == nullptr) {
            return disconnected;
        }
        const HttpError error = Http_GetFileSize(connection->http, open->url.c_str(), size);
        const bool again = error != HTTP_SUCCESS && MayRetryElsewhere(server, connection, error);
        Release(server, connection);
        if (error == HTTP_SUCCESS) {
            return AIOMGR_SUCCESS;
        }
        Log("AIOHTTP: Failed to get file size of '%s', %s (%d).\n", open->url.c_str(),
            Http_Err2String(error), error);
        if (!again) {
            return ErrorOf(error);
        }
    }
}

bool HttpIsHandleAsync(AIOHandle* handle) {
    return !Of(handle)->server->manager->isSync;
}

void HttpForceSyncMode(AIOHandle* handle, bool) {
    Of(handle)->server->manager->isSync = true;
}

bool HttpSupportsFileSize(AIOHandle*, uint64_t) {
    return true;
}

AIOMgrError HttpGetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize) {
    if (logicalSize == nullptr && allocatedSize == nullptr) {
        return AIOMGR_SUCCESS;
    }
    uint64_t size;
    const AIOMgrError error = HttpGetSize(handle, &size);
    for (uint64_t* output : {logicalSize, allocatedSize}) {
        if (error == AIOMGR_SUCCESS && output != nullptr) {
            *output = size;
        }
    }
    return error;
}

AIOMgrError HttpGetFlags(AIOHandle*, uint32_t* access) {
    *access = 0;
    return AIOMGR_SUCCESS;
}

AIOMgrError HttpGetFD(AIOHandle*, int32_t*) {
    return AIOMGR_UNSUPPORTED;
}

}  // namespace

const AIOMgrInterface gHttpAIOMgr = {
    .name = "Http",
    .GetSizes = HttpGetSizes,
    .Init = HttpInit,
    .Exit = HttpExit,
    .Open = HttpOpen,
    .Close = HttpClose,
    .Queue = HttpQueue,
    .QueueReserved = HttpQueueReserved,
    .PosixIoctl = HttpPosixIoctl,
    .Wait = HttpWait,
    .GetSize = HttpGetSize,
    .Truncate = HttpTruncate,
    .Sync = HttpSync,
    .IsHandleAsync = HttpIsHandleAsync,
    .ForceSyncMode = HttpForceSyncMode,
    .LogStats = nullptr,
    .SupportsFileSize = HttpSupportsFileSize,
    .GetAllocSize = HttpGetAllocSize,
    .SetAllocSize = nullptr,
    .GetFlags = HttpGetFlags,
    .GetFD = HttpGetFD,
};
