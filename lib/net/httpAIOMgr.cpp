// Files on the same server share up to two connections, over which their reads are spread.
//
// All connections share one lock, under which the HTTP client works. No other lock is held while
// the client is called, and callers' completions run without any: they may wait for locks that
// others hold while they queue reads.
#include "net/httpAIOMgr.h"

#include <errno.h>
#include <string.h>
#include <strings.h>

#include <algorithm>
#include <deque>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/iov.h"
#include "base/util.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "net/http.h"
#include "net/httpURI.h"
#include "thread/mxUser.h"
#include "thread/poll.h"

namespace {

// Carries out an I/O manager's operations as HTTP requests, for reading only. Opening a file finds
// a server already in use or connects to a new one, and the last close ends it. An asynchronous
// read becomes a Request, which goes from `pending` through Dispatch to the client, comes back
// through Complete into `answered`, and ends in Deliver, run by the poll timer or by a waiting
// thread. Calls that wait go through AskAndWait instead. Both ways move on to another connection
// when theirs breaks. A file has to stay open until its reads have been called back.
constexpr size_t connectionLimit = 2;
// Compared with the average of the usable connections: with one connection, 4096 outstanding bytes
// still add none, 4097 do.
constexpr uint64_t busyBytes = 4096;  // outstanding on each connection, before one is added
constexpr AIOMgrError disconnected = AIOMgr_MakeError(AIOMGR_HTTP, HTTP_DISCONNECTED);

struct Manager {
    // Guards the list of servers and the number of handles of each.
    MXUserExclLock* lock = MXUser_CreateExclLock("aioHttpMgrLock", 0xFEFFFFFE);
    MXUserRecLock* clientLock = MXUser_CreateRecLock("aioHttpCnxLock", RANK_LEAF);
    std::list<struct Server*> servers;
    std::atomic<bool> isSync = false;
    std::atomic<uint64_t> lastConnectionId = 0;
    std::atomic<uint64_t> lastRequestId = 0;

    // Connections work under `clientLock`, so all files have to be closed before this runs.
    ~Manager() {
        MXUser_DestroyRecLock(clientLock);
        MXUser_DestroyExclLock(lock);
    }
};

struct Connection {
    uint64_t id;
    std::string host;
    HttpConnection* http;
    // Atomic because Dispatch adds to it without a lock, Complete subtracts under the client's
    // lock, and PickLeastBusy reads it under the server's.
    std::atomic<uint64_t> outstanding = 0;  // bytes
    bool isClosing = false;                 // under the server's lock, as all references

    Connection(uint64_t number, const std::string& server, HttpConnection* connection)
        : id(number), host(server), http(connection) {}
    // A copy would close the same HTTP connection a second time.
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection() {
        if (Http_Close(http) != HTTP_SUCCESS) {
            Log("AIOHTTP: Failed to close connection connId = %lu to '%s'.\n", id, host.c_str());
        }
    }
};
using ConnectionRef = std::shared_ptr<Connection>;

struct Request {
    uint64_t id;
    Server* server;
    // Borrowed from the OpenFile, which therefore has to outlive the request.
    const char* url;
    uint64_t offset;
    uint64_t size;
    // The caller's memory if there is a single entry, otherwise `bounce`.
    char* buffer;
    Owned<char> bounce;  // where several entries are read at once
    AIOMgrEntries entries;
    uint32_t token;
    AIOMgrCmplFn completion;
    void* clientData;
    // Set only while the client has the request. Pending and answered requests hold none, so that
    // they don't keep a closing connection alive.
    ConnectionRef connection;
    uint64_t received;
    AIOMgrError error;
};

// What tells servers apart. Files whose URLs say whom to trust share with their like alone.
struct Address {
    std::string host;
    uint16_t port;
    bool secure;
    // The URL's text from "#" on, or empty. It is compared as text, so the same options in another
    // order make another server.
    std::string trust;

    bool operator==(const Address& other) const {
        return port == other.port && secure == other.secure && trust == other.trust &&
               strcasecmp(host.c_str(), other.host.c_str()) == 0;
    }
};

// Shared by all files with the same address. It is deleted by whoever gives up the last reference,
// which may be the timer after the last file was closed.
struct Server {
    Manager* manager;
    Address address;
    uint32_t handles = 1;                  // under the manager's lock
    std::atomic<uint32_t> references = 1;  // one of all handles, one of the armed timer
    // Never reset. FindServer passes such a server over, so a later open connects afresh, while
    // files that are already open keep the failed one.
    std::atomic<bool> hasFailed = false;   // for good

    // Guards the members below. Only a server that isn't in the manager's list yet is filled
    // without it.
    MXUserExclLock* lock = MXUser_CreateExclLock("aioHttpSrvLock", 0xFEFFFFFF);
    MXUserCondVar* changed = MXUser_CreateCondVarExclLock(lock);  // fewer are unfinished
    // Includes closing connections until their last user drops them, and these count towards the
    // limit.
    std::vector<ConnectionRef> connections = {};
    bool isConnecting = false;
    bool takesNoMore = false;  // connections
    bool isTimerArmed = false;
    std::deque<Request*> pending = {};
    std::deque<Request*> answered = {};  // but not yet called back
    // Counts a request from ReadAsync to the end of its completion, whichever queue it is in or if
    // the client has it. HttpWait relies on this.
    uint64_t unfinished = 0;             // requests whose completion hasn't returned

    ~Server() {
        MXUser_DestroyCondVar(changed);
        MXUser_DestroyExclLock(lock);
    }
};

struct OpenFile {
    Server* server;
    Owned<char> url;
};

OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

Manager* ManagerOf(const AIOHandle* handle) {
    return static_cast<Manager*>(handle->manager->area);
}

// A completion that runs on this thread. One that waits for the server doesn't wait for itself.
struct RunningCompletion {
    const Server* server;
    const RunningCompletion* outer;
};
// The innermost completion on this thread, NULL outside of any. The entries lie on the stack of
// Deliver and are linked through `outer`.
thread_local const RunningCompletion* runningCompletion;

// Completions can nest when one waits and so delivers others. Two nested ones of this server and
// one of another give 2.
uint64_t OwnCompletions(const Server* server) {
    uint64_t count = 0;
    for (const auto* each = runningCompletion; each != nullptr; each = each->outer) {
        count += each->server == server;
    }
    return count;
}

// Failures of the connection, which another one may not have. Any other error goes to the caller
// without a further attempt.
bool IsBroken(HttpError error) {
    return error == HTTP_IO || error == HTTP_DISCONNECTED;
}

// The decrement is atomic, so exactly one caller sees 0 and deletes. Callers must not touch the
// server afterwards.
void Release(Server* server) {
    if (--server->references == 0) {
        delete server;
    }
}

// --- Connections

// References are given up under the server's lock, and connections are closed without it.
void Drop(Server* server, ConnectionRef&& connection) {
    // Declared before the guard and so destroyed after it: the lock is free again when the
    // connection closes.
    ConnectionRef closed;
    const MXUserExclGuard locked(server->lock);
    connection.reset();
    // A use count of 1 means that only the list still holds it. No new user can appear meanwhile,
    // since references are taken from the list under this lock and Pick skips closing connections.
    const auto unused =
        std::find_if(server->connections.begin(), server->connections.end(),
                     [](const auto& each) { return each->isClosing && each.use_count() == 1; });
    if (unused != server->connections.end()) {
        closed = std::move(*unused);
        server->connections.erase(unused);
    }
}

// Can block for as long as the client tries, so no lock may be held. `connection` is left as it
// was on failure.
AIOMgrError Connect(const Server* server, const char* url, ConnectionRef* connection) {
    HttpConnection* http;
    const HttpError error =
        Http_Connect(url, 3, 15000, server->manager->clientLock, nullptr, 0, &http);
    if (error != HTTP_SUCCESS) {
        Log("AIOHTTP: Failed to connect for url '%s' : %s (%d).\n", url, Http_Err2String(error),
            error);
        return AIOMgr_MakeError(AIOMGR_HTTP, error);
    }
    *connection = std::make_shared<Connection>(++server->manager->lastConnectionId,
                                               server->address.host, http);
    return AIOMGR_SUCCESS;
}

// The usable connection with the least to do; none fails the server.
ConnectionRef PickLeastBusy(Server* server, uint64_t* average) {
    ConnectionRef best;
    uint64_t sum = 0;
    uint64_t usable = 0;
    // Among equally busy connections the last one wins. With 3000 and 6000 bytes outstanding the
    // first is picked, and the average is 4500.
    for (const ConnectionRef& each : server->connections) {
        if (!each->isClosing) {
            sum += each->outstanding;
            usable++;
            best = best == nullptr || each->outstanding <= best->outstanding ? each : best;
        }
    }
    *average = usable == 0 ? 0 : sum / usable;
    // Keeps an earlier failure even if there is a usable connection.
    server->hasFailed = server->hasFailed || usable == 0;
    return best;
}

// NULL when the server has failed. Where all connections are busy this adds one.
ConnectionRef Pick(Server* server, const char* url) {
    ConnectionRef best;
    {
        const MXUserExclGuard locked(server->lock);
        uint64_t average;
        best = PickLeastBusy(server, &average);
        // Any of these settles for the least busy one. `isConnecting` keeps a second thread from
        // adding a connection while the lock is released below.
        if (average <= busyBytes || server->connections.size() >= connectionLimit ||
            server->isConnecting || server->takesNoMore) {
            return best;
        }
        server->isConnecting = true;
    }
    ConnectionRef added;
    const bool isConnected = Connect(server, url, &added) == AIOMGR_SUCCESS;
    {
        const MXUserExclGuard locked(server->lock);
        server->isConnecting = false;
        // A failed attempt is the last one for this server, otherwise every read under load would
        // wait for another.
        server->takesNoMore = !isConnected;
        if (isConnected) {
            server->connections.push_back(added);
        }
    }
    if (!isConnected) {
        Log("AIOHTTP: Failed to add another connection to server '%s' during load balancing.\n",
            server->address.host.c_str());
        // Failing to add one does no harm to the request, which goes over the busy connection.
        return best;
    }
    // Not just reset: while this thread was connecting, `best` may have been given up by others,
    // and this may be its last reference.
    Drop(server, std::move(best));
    return added;
}

// Gives the broken connection up, if there is another one to go on with.
bool GiveUp(Server* server, const ConnectionRef& broken) {
    const MXUserExclGuard locked(server->lock);
    const bool hasOther =
        std::any_of(server->connections.begin(), server->connections.end(),
                    [&broken](const auto& each) { return each != broken && !each->isClosing; });
    broken->isClosing = broken->isClosing || hasOther;
    return hasOther;
}

// --- Requests that wait

// Asks over one connection after the other until one works.
template <typename Ask>
AIOMgrError AskAndWait(Server* server, const char* url, const Ask& ask) {
    while (!server->hasFailed) {
        ConnectionRef connection = Pick(server, url);
        if (connection == nullptr) {
            break;
        }
        const HttpError error = ask(connection->http);
        // Has to come before Drop: the connection must be marked as closing for Drop to remove it
        // from the list.
        const bool goesOn = IsBroken(error) && GiveUp(server, connection);
        Drop(server, std::move(connection));
        if (!goesOn) {
            return error == HTTP_SUCCESS ? AIOMGR_SUCCESS : AIOMgr_MakeError(AIOMGR_HTTP, error);
        }
    }
    return disconnected;
}

AIOMgrError ReadSync(const OpenFile* open, const iovec* entries, uint32_t count, uint64_t offset,
                     uint64_t size) {
    const char* url = open->url.get();
    Owned<char> bounce;
    // The client fills one contiguous buffer, so several entries are read into a temporary one and
    // spread afterwards.
    if (count != 1) {
        bounce = AIOMgrAlignedBuffer(size);
        VERIFY(bounce != nullptr);
    }
    void* buffer = bounce == nullptr ? entries[0].iov_base : bounce.get();
    const AIOMgrError result = AskAndWait(open->server, url, [&](HttpConnection* http) {
        const HttpError error = Http_Read(http, url, offset, buffer, size, nullptr, nullptr);
        if (error != HTTP_SUCCESS) {
            Log("AIOHTTP: %s: Sync request failed for url = '%s', startOffset = %lu, numBytes = "
                "%lu : %s (%d).\n",
                "HttpAIOMgrQueue", url, offset, size, Http_Err2String(error), error);
        }
        return error;
    });
    // After a failure the caller's entries stay untouched.
    if (result == AIOMGR_SUCCESS && bounce != nullptr) {
        IOV_WriteBufToIov(bounce.get(), size, entries, static_cast<int>(count));
    }
    return result;
}

// --- Requests with completions

void Kick(void* data);

// Under the server's lock.
void ArmTimer(Server* server) {
    if (!std::exchange(server->isTimerArmed, true)) {
        server->references++;
        VERIFY(Poll_CB_RTime(Kick, server, 0, false, nullptr) == POLL_REGISTERED);
    }
}

// Only queues the result, as the caller may hold the client's lock, under which no completion may
// run. Once the request is in the queue and the lock is free, another thread may deliver and
// delete it.
void Answer(Request* request, uint64_t received, AIOMgrError error) {
    Server* server = request->server;
    request->received = received;
    request->error = error;
    const MXUserExclGuard locked(server->lock);
    server->answered.push_back(request);
    ArmTimer(server);
}

// Lets another connection do it. Without one the server has failed.
bool Retry(Request* request) {
    Server* server = request->server;
    if (!GiveUp(server, request->connection)) {
        server->hasFailed = true;
        return false;
    }
    Drop(server, std::move(request->connection));
    const MXUserExclGuard locked(server->lock);
    server->pending.push_back(request);
    // The request can't be sent from here, since Complete runs under the client's lock. Kick does
    // it later.
    ArmTimer(server);
    return true;
}

// Called by the client, under its lock.
void Complete(void* data, uint64_t received, HttpError error) {
    auto* request = static_cast<Request*>(data);
    // First of all, because both ways below give the connection away.
    request->connection->outstanding -= request->size;
    if (error != HTTP_SUCCESS || received != request->size) {
        Log("AIOHTTP: Failed to complete async request ioId = %lu, totalBytes = %lu, "
            "bytesProcessed = %lu : %s (%d).\n",
            request->id, request->size, received, Http_Err2String(error), error);
    }
    if (IsBroken(error) && Retry(request)) {
        return;
    }
    // Before Answer, after which the request may be gone. This may close the connection from
    // within its own completion, which the client allows.
    Drop(request->server, std::move(request->connection));
    Answer(request, received,
           error == HTTP_SUCCESS ? AIOMGR_SUCCESS : AIOMgr_MakeError(AIOMGR_HTTP, error));
}

// Taking and removing are one step under the lock, so no two threads get the same request. The
// lock is free again on return, as the client and the completions need it to be.
Request* TakeFirst(Server* server, std::deque<Request*>& queue) {
    const MXUserExclGuard locked(server->lock);
    if (queue.empty()) {
        return nullptr;
    }
    Request* first = queue.front();
    queue.pop_front();
    return first;
}

// Hands the pending requests to the client.
void Dispatch(Server* server) {
    while (Request* request = TakeFirst(server, server->pending)) {
        request->connection = Pick(server, request->url);
        if (request->connection == nullptr) {
            // The loop goes on, so that everything pending on a failed server is answered and
            // nobody waits for it in vain.
            Answer(request, 0, disconnected);
            continue;
        }
        // The request may be over, and gone, before the call returns.
        request->connection->outstanding += request->size;
        const HttpError error = Http_Read(request->connection->http, request->url, request->offset,
                                          request->buffer, request->size, Complete, request);
        if (error == HTTP_SUCCESS) {
            continue;
        }
        // Complete won't be called after a failed Http_Read, so the request still belongs to this
        // function and the count is taken back here.
        request->connection->outstanding -= request->size;
        Log("AIOHTTP: %s: Couldn't queue async request for url = '%s', startOffset = %lu, "
            "numBytes = %lu : %s (%d).\n",
            "HttpAIOMgrQueueAsyncInt", request->url, request->offset, request->size,
            Http_Err2String(error), error);
        // The request is at the end of the queue again and the timer is armed. Kick goes on with
        // it and with whatever else is pending.
        if (IsBroken(error) && Retry(request)) {
            return;
        }
        Drop(server, std::move(request->connection));
        Answer(request, 0, AIOMgr_MakeError(AIOMGR_HTTP, error));
    }
}

// Runs the completions of answered requests. TRUE when there were any.
bool Deliver(Server* server) {
    bool hasRun = false;
    while (Request* next = TakeFirst(server, server->answered)) {
        const std::unique_ptr<Request> request(next);
        if (request->bounce != nullptr) {
            // Entries are filled only from a complete read. With a single entry there is nothing
            // to copy, as the client wrote straight into it.
            if (request->error == AIOMGR_SUCCESS && request->received == request->size) {
                IOV_WriteBufToIov(request->bounce.get(), request->size, request->entries.entries(),
                                  request->entries.count());
            }
            request->entries.Forget();
        }
        // Lets HttpWait, when called from this completion, leave out the request that can't finish
        // before it returns.
        const RunningCompletion running = {server, runningCompletion};
        runningCompletion = &running;
        request->completion(request->clientData, request->token, request->received, request->error);
        runningCompletion = running.outer;
        hasRun = true;
        // Only now is the request over. Counting it earlier would let HttpWait return, and the
        // file be closed, while the completion still runs.
        const MXUserExclGuard locked(server->lock);
        server->unfinished--;
        MXUser_BroadcastCondVar(server->changed);
    }
    return hasRun;
}

void Kick(void* data) {
    auto* server = static_cast<Server*>(data);
    {
        const MXUserExclGuard locked(server->lock);
        // Cleared before the queues are emptied. A request queued from now on arms a new timer;
        // were it cleared last, one that came in between could be left lying.
        server->isTimerArmed = false;
    }
    Deliver(server);
    Dispatch(server);
    // Gives up the timer's reference, perhaps the last one, so nothing may use the server after
    // it.
    Release(server);
}

// Returns without waiting for the answer. The completion may already run on another thread by
// then, and the memory behind the entries has to stay until it does.
void ReadAsync(const AIOHandle* handle, const OpenFile* open, const iovec* entries, uint32_t count,
               uint64_t offset, uint64_t size, uint32_t token, AIOMgrCmplFn completion,
               void* clientData) {
    Server* server = open->server;
    auto* request = new Request{.id = ++ManagerOf(handle)->lastRequestId,
                                .server = server,
                                .url = open->url.get(),
                                .offset = offset,
                                .size = size,
                                .token = token,
                                .completion = completion,
                                .clientData = clientData};
    if (count == 1) {
        request->buffer = static_cast<char*>(entries[0].iov_base);
    } else {
        request->bounce = AIOMgrAlignedBuffer(size);
        VERIFY(request->bounce != nullptr);
        request->buffer = request->bounce.get();
        request->entries.Keep(entries, count);
    }
    {
        const MXUserExclGuard locked(server->lock);
        server->pending.push_back(request);
        // Raised in the same locked step that queues the request, so that no thread can finish it
        // before it is counted.
        server->unfinished++;
    }
    // Sends at once from this thread, along with anything else that is pending, instead of waiting
    // for the timer.
    Dispatch(server);
}

// --- Servers

Server* FindServer(const Manager* manager, const Address& address) {
    const auto found = std::find_if(
        manager->servers.begin(), manager->servers.end(),
        [&address](const Server* each) { return !each->hasFailed && each->address == address; });
    return found == manager->servers.end() ? nullptr : *found;
}

// A server that nobody else uses: the last request is over.
void EndServer(Server* server) {
    std::vector<ConnectionRef> connections;
    bool hadTimer;
    {
        const MXUserExclGuard locked(server->lock);
        connections.swap(server->connections);
        hadTimer = server->isTimerArmed;
    }
    // Closes the connections, without the server's lock.
    connections.clear();
    // If the timer is removed, Kick won't run and its reference is given up here: 2, then 1, then
    // 0 below. If Kick has already begun, it gives up its own, and the server lives until then.
    if (hadTimer && Poll_CB_RTimeRemove(Kick, server, false)) {
        Release(server);
    }
    Release(server);
}

AIOMgrError FindOrConnect(Manager* manager, const char* url, Address&& address, Server** result) {
    {
        const MXUserExclGuard locked(manager->lock);
        *result = FindServer(manager, address);
        if (*result != nullptr) {
            (*result)->handles++;
            return AIOMGR_SUCCESS;
        }
    }
    // Connecting may take long, so it happens without the manager's lock and other files can be
    // opened meanwhile. The list is therefore searched again afterwards.
    auto* made = new Server{.manager = manager, .address = std::move(address)};
    ConnectionRef connection;
    const AIOMgrError error = Connect(made, url, &connection);
    if (error != AIOMGR_SUCCESS) {
        Log("AIOHTTP: Failed to open new connection to '%s' : %s (%lx).\n",
            made->address.host.c_str(), AIOMgr_Err2String(error), error);
        // Nobody else knows this server yet, so its only reference goes and it is deleted.
        Release(made);
        return error;
    }
    made->connections.push_back(std::move(connection));
    {
        const MXUserExclGuard locked(manager->lock);
        *result = FindServer(manager, made->address);
        if (*result == nullptr) {
            // Its one handle, counted from the start, is that of the caller.
            manager->servers.push_back(made);
            *result = made;
            return AIOMGR_SUCCESS;
        }
        (*result)->handles++;  // somebody was faster
    }
    // The other thread's server is used, and the connection made here is closed again.
    EndServer(made);
    return AIOMGR_SUCCESS;
}

// --- The manager's slots

void HttpGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = sizeof(Manager);
    *handleSize = sizeof(OpenFile);
}

bool HttpInit(AIOMgrEntry* manager) {
    if (!Http_Init()) {
        return false;
    }
    // Built in memory that the caller provides, of the size HttpGetSizes told. HttpExit therefore
    // runs only the destructor and frees nothing.
    new (manager->area) Manager;
    return true;
}

void HttpExit(AIOMgrEntry* manager) {
    static_cast<Manager*>(manager->area)->~Manager();
}

AIOMgrError HttpOpen(AIOMgrEntry* manager, AIOHandle* handle, const char* url, uint32_t, uint32_t) {
    char* host = nullptr;
    Address address;
    if (!Http_ParseUrl(url, nullptr, &host, &address.port, nullptr, &address.secure)) {
        Log("AIOHTTP: Failed to parse url '%s'.\n", url);
        return AIOMgr_MakeError(AIOMGR_HTTP, HTTP_INVAL);
    }
    // The parser hands over a text of its own, which is freed on return.
    const Owned<char> owned(host);
    address.host = host == nullptr ? "" : host;
    const char* fragment = strchr(url, '#');
    address.trust = fragment == nullptr ? "" : fragment;
    Server* server;
    const AIOMgrError error =
        FindOrConnect(static_cast<Manager*>(manager->area), url, std::move(address), &server);
    if (error == AIOMGR_SUCCESS) {
        // Only after success is there an OpenFile in the handle, so HttpClose must not be called
        // after a failed open.
        new (handle->area) OpenFile{server, Owned<char>(UtilSafeStrdup0(url))};
    }
    return error;
}

AIOMgrError HttpClose(AIOHandle* handle) {
    Manager* manager = ManagerOf(handle);
    OpenFile* open = Of(handle);
    Server* server = open->server;
    bool isLast;
    {
        const MXUserExclGuard locked(manager->lock);
        // Counted down and taken off the list under one lock. Otherwise FindOrConnect could hand
        // out a server that is about to end.
        isLast = --server->handles == 0;
        if (isLast) {
            manager->servers.remove(server);
        }
    }
    if (isLast) {
        Log("AIOHTTP:Closing ServerHandle for '%s'\n", server->address.host.c_str());
        EndServer(server);
    }
    // Last, as it frees the URL that requests point to.
    open->~OpenFile();
    return AIOMGR_SUCCESS;
}

AIOMgrError HttpQueue(AIOHandle* handle, const iovec* entries, uint32_t count, bool write,
                      uint64_t offset, uint64_t size, uint32_t token, AIOMgrCmplFn completion,
                      void* clientData) {
    // Refused without calling the completion.
    if (write) {
        return AIOMgrFromErrno(EPERM);
    }
    const OpenFile* open = Of(handle);
    // In sync mode a completion is still called, but from here, after a read that waited.
    const bool isAsync = completion != nullptr && !ManagerOf(handle)->isSync;
    if (isAsync && size != 0 && !open->server->hasFailed) {
        ReadAsync(handle, open, entries, count, offset, size, token, completion, clientData);
        return AIOMGR_ASYNC;
    }
    // Reading nothing succeeds without asking the server, even one that has failed.
    const AIOMgrError error = size == 0 ? AIOMGR_SUCCESS
                              : isAsync ? disconnected
                                        : ReadSync(open, entries, count, offset, size);
    if (completion == nullptr) {
        return error;
    }
    // Runs before this function returns. The result is AIOMGR_ASYNC all the same, since the
    // outcome has already gone to the completion and must not be reported twice.
    completion(clientData, token, error == AIOMGR_SUCCESS ? size : 0, error);
    return AIOMGR_ASYNC;
}

void HttpQueueReserved() {
    NOT_REACHED();
}

AIOMgrError HttpPosixIoctl(AIOHandle*, int32_t, uint64_t, uint32_t, AIOMgrCmplFn, void*) {
    return AIOMGR_UNSUPPORTED;
}

// Works through the stages on this thread instead of relying on the poll loop: send what is
// pending, let the client finish, run the completions. FALSE when there was nothing to wait for.
bool HttpWait(AIOHandle* handle) {
    constexpr uint32_t pauseMs = 10;
    Server* server = Of(handle)->server;
    const uint64_t own = OwnCompletions(server);
    for (bool hasWaited = false;; hasWaited = true) {
        std::vector<ConnectionRef> connections;
        {
            const MXUserExclGuard locked(server->lock);
            // Called from a completion of this server, `own` is 1: with 3 unfinished it waits
            // until only that one is left.
            if (server->unfinished <= own) {
                return hasWaited;
            }
        }
        Dispatch(server);
        {
            const MXUserExclGuard locked(server->lock);
            // Copied, because the client must be called without the server's lock. The references
            // keep the connections open meanwhile.
            connections = server->connections;
        }
        bool hasWorked = false;
        for (ConnectionRef& each : connections) {
            // The call stands first so that it is made for each connection, even after another one
            // had work. The same goes for Deliver below.
            hasWorked = Http_Wait(each->http) || hasWorked;
            Drop(server, std::move(each));
        }
        if (Deliver(server) || hasWorked) {
            continue;
        }
        // Others are at the rest.
        const MXUserExclGuard locked(server->lock);
        // Checked again under the lock that the wait gives up, so a completion that has just ended
        // isn't missed.
        if (server->unfinished > own) {
            // Limited to 10 ms because `changed` only tells of finished requests. One that becomes
            // pending or answered meanwhile is found on the next round.
            MXUser_TimedWaitCondVarExclLock(server->lock, server->changed, pauseMs);
        }
    }
}

AIOMgrError HttpGetSize(AIOHandle* handle, uint64_t* size) {
    const OpenFile* open = Of(handle);
    const char* url = open->url.get();
    return AskAndWait(open->server, url, [&](HttpConnection* http) {
        const HttpError error = Http_GetFileSize(http, url, size);
        if (error != HTTP_SUCCESS) {
            Log("AIOHTTP: Failed to get file size of '%s', %s (%d).\n", url, Http_Err2String(error),
                error);
        }
        return error;
    });
}

AIOMgrError HttpTruncate(AIOHandle*, uint64_t) {
    return AIOMGR_UNSUPPORTED;
}

AIOMgrError HttpSync(AIOHandle*) {
    return AIOMGR_SUCCESS;  // nothing is ever written
}

bool HttpIsHandleAsync(AIOHandle* handle) {
    return !ManagerOf(handle)->isSync;
}

// For all files, and for good.
void HttpForceSyncMode(AIOHandle* handle, bool) {
    ManagerOf(handle)->isSync = true;
}

bool HttpSupportsFileSize(AIOHandle*, uint64_t) {
    return true;
}

AIOMgrError HttpGetAllocSize(AIOHandle* handle, uint64_t* logicalSize, uint64_t* allocatedSize) {
    // Spares the request to the server when nobody wants the answer.
    if (logicalSize == nullptr && allocatedSize == nullptr) {
        return AIOMGR_SUCCESS;
    }
    uint64_t size;
    const AIOMgrError error = HttpGetSize(handle, &size);
    if (error == AIOMGR_SUCCESS) {
        // The server tells only one size, so it serves for both.
        for (uint64_t* output : {logicalSize, allocatedSize}) {
            if (output != nullptr) {
                *output = size;
            }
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
