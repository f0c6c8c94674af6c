/*
 * Runs I/O requests on three worker threads that share one state object under one lock. Queue puts
 * a request with a completion into the waiting list; a worker takes a random one, performs it and
 * calls the completion. Requests without a completion are performed at once on the caller's
 * thread. Counts of queued and finished requests for each handle tell Wait when to return. The
 * state lives from the constructor of TestAIOMgr to its destructor, so only one object can exist
 * at a time.
 */
#include "support/testAIOMgr.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <random>
#include <thread>
#include <utility>
#include <vector>

namespace {

struct Request {
    AIOHandle* handle;
    std::vector<struct iovec> entries;
    bool write;
    uint64_t offset;
    uint64_t bytes;
    uint32_t token;
    AIOMgrCmplFn completion;
    void* clientData;
};

struct State {
    TestAIOMgr::Outcome outcome;
    std::mutex lock;
    std::condition_variable changed;
    std::vector<Request> waiting;
    struct Load {
        uint64_t queued;
        uint64_t finished;
    };
    std::map<AIOHandle*, Load> loads;
    std::mt19937 random;
    bool ending = false;
    std::vector<std::thread> threads;
};
State* state = nullptr;

// The outcome function gets a copy, so lowering its bytes from 4096 to 512 makes the completion
// hear 512 while the whole 4096 are still carried out. An error skips the I/O and reports 0 bytes.
AIOMgrError Perform(const Request& request, uint64_t* done) {
    AIOMgrError error = AIOMGR_SUCCESS;
    TestRequest described = {request.write, request.offset, request.bytes};
    if (state->outcome != nullptr) {
        error = state->outcome(described);
    }
    *done = error == AIOMGR_SUCCESS ? described.bytes : 0;
    return error != AIOMGR_SUCCESS
               ? error
               : gSimpleAIOMgr.Queue(request.handle, request.entries.data(),
                                     static_cast<uint32_t>(request.entries.size()), request.write,
                                     request.offset, request.bytes, 0, nullptr, nullptr);
}

void Work() {
    std::unique_lock lock(state->lock);
    for (;;) {
        state->changed.wait(lock, [] { return state->ending || !state->waiting.empty(); });
        // Ending alone doesn't stop a worker: it leaves only once the list is empty, so requests
        // still queued get their completions.
        if (state->waiting.empty()) {
            return;
        }
        std::swap(state->waiting[state->random() % state->waiting.size()], state->waiting.back());
        const Request request = std::move(state->waiting.back());
        state->waiting.pop_back();
        lock.unlock();
        uint64_t done = 0;
        const AIOMgrError error = Perform(request, &done);
        // Runs without the lock, so a completion may queue more requests. The request counts as
        // finished only after this returns.
        request.completion(request.clientData, request.token, done, error);
        lock.lock();
        state->loads[request.handle].finished++;
        state->changed.notify_all();
    }
}

AIOMgrError Queue(AIOHandle* handle, const struct iovec* entries, uint32_t count, bool write,
                  uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                  void* clientData) {
    // Copies the iovec array, which the caller may drop after the return; the buffers it points to
    // must stay until the completion.
    Request request = {
        handle, {entries, entries + count}, write, offset, bytes, token, completion, clientData};
    if (completion == nullptr) {
        uint64_t done = 0;
        return Perform(request, &done);
    }
    const std::lock_guard lock(state->lock);
    state->loads[handle].queued++;
    state->waiting.push_back(std::move(request));
    state->changed.notify_all();
    return AIOMGR_ASYNC;
}

bool Wait(AIOHandle* handle) {
    std::unique_lock lock(state->lock);
    // The target is fixed here, so requests queued later don't raise it.
    const uint64_t end = state->loads[handle].queued;
    const bool any = state->loads[handle].finished != end;
    state->changed.wait(lock, [=] { return state->loads[handle].finished >= end; });
    return any;
}

bool IsHandleAsync(AIOHandle*) {
    return true;
}

const AIOMgrInterface& Interface() {
    // A single static copy gives AIOMgr_AddMgr and AIOMgr_DelMgr the same address; what isn't
    // replaced here stays as in gSimpleAIOMgr.
    static const AIOMgrInterface interface = [] {
        AIOMgrInterface changed = gSimpleAIOMgr;
        changed.name = TestAIOMgr::name;
        changed.Queue = Queue;
        changed.Wait = Wait;
        changed.IsHandleAsync = IsHandleAsync;
        return changed;
    }();
    return interface;
}

}  // namespace

TestAIOMgr::TestAIOMgr(Outcome outcome) {
    state = new State{.outcome = std::move(outcome)};
    for (int i = 0; i < 3; i++) {
        state->threads.emplace_back(Work);
    }
    AIOMgr_AddMgr(&Interface());
}

TestAIOMgr::~TestAIOMgr() {
    AIOMgr_DelMgr(&Interface());
    {
        const std::lock_guard lock(state->lock);
        state->ending = true;
        state->changed.notify_all();
    }
    for (std::thread& thread : state->threads) {
        thread.join();
    }
    delete std::exchange(state, nullptr);
}
