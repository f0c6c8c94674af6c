/*
 * Plays the kernel's side of an I/O filter module inside the test process, with an I/O manager
 * that sends the disk's reads and writes through it. An operation goes from Queue to the node's
 * attachment, whose thread posts it in a ring, performs what the library issues on the file behind
 * the node, and takes back what is finished; a separate completer thread then runs the callbacks.
 * Operations on nodes without an attachment are performed by the completer itself. The library has
 * to call Attach before Join. Locks nest in the order openLock, mLock, attachment lock.
 */
#include "support/filterModule.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "disk/diskLib.h"
#include "filter/dulse.h"
#include "io/aioMgr.h"
#include "platform/kernelCalls.h"
#include "support/tempDir.h"
#include "system/mlbStatus.h"

namespace fs = std::filesystem;

namespace {

constexpr char folder[] = "/garn/devices/vdfm";
constexpr uint32_t ringEntries = 64;
// Below ringEntries, so the posted ring can't fill up: at most 50 of its 64 places can still wait
// to be taken.
constexpr uint32_t mostInFlight = 50;
constexpr uint32_t numSlots = 20;
constexpr uint32_t stateSize = 224;

template <typename Function, typename... Arguments>
void CallAt(uint64_t function, Arguments... arguments) {
    reinterpret_cast<Function>(function)(arguments...);
}
using Handler = void (*)(void*);

template <typename T>
T* ArgumentOf(uint64_t address) {
    return reinterpret_cast<T*>(address);
}

// Loads and stores through this are sequentially consistent, so whoever sees a new state also sees
// the entry's contents that were written before it.
template <typename Entry>
std::atomic_ref<uint8_t> StateOf(Entry* entry) {
    return std::atomic_ref<uint8_t>(entry->state);
}

// Zeroed memory that both sides use.
template <typename T>
struct Area {
    explicit Area(size_t size) : block(static_cast<T*>(calloc(1, size))) {}
    ~Area() {
        free(block);
    }
    Area(const Area&) = delete;
    Area& operator=(const Area&) = delete;
    T* const block;
};

// A ring with the kernel's place in it.
template <typename Entry>
struct Ring {
    // The starting state tells the direction. Rings the kernel posts to begin as
    // KERNEL_RING_TAKEN, which Post asks for; rings it takes from begin as KERNEL_RING_FREE, until
    // the library fills them.
    explicit Ring(KernelRingState state) : area(ringEntries * sizeof(Entry)) {
        for (uint32_t i = 0; i < ringEntries; i++) {
            area.block[i].state = state;
        }
    }
    KernelRing<Entry> Shared() const {
        return {area.block, ringEntries};
    }
    void Post(const Entry& entry) {
        Entry* next = &area.block[place];
        if (StateOf(next).load() != KERNEL_RING_TAKEN) {
            abort();  // the library didn't take what it should have
        }
        // The copy overwrites the slot's state with the entry's, so the old one is put back. The
        // atomic store after it is what announces the entry, once its contents are complete.
        const uint8_t state = next->state;
        *next = entry;
        next->state = state;
        StateOf(next).store(KERNEL_RING_POSTED);
        place = (place + 1) % ringEntries;
    }
    bool Take(Entry* entry) {
        Entry* next = &area.block[place];
        if (StateOf(next).load() != KERNEL_RING_FILLED) {
            return false;
        }
        *entry = *next;
        StateOf(next).store(KERNEL_RING_FREE);
        place = (place + 1) % ringEntries;
        return true;
    }

    Area<Entry> area;
    uint32_t place = 0;
};

}  // namespace

// A node and its attachment hold each other by shared pointers. Release clears both, so that the
// node can close its file once mNodes and the operations let go of it as well.
struct FilterModule::Node {
    ~Node() {
        close(file);
    }
    uint64_t fileID;
    int file;
    std::atomic<bool> isStunned = false;
    std::map<uint32_t, std::string> filters;  // by handle
    std::shared_ptr<Attachment> attachment;
};

// One connection of the library to a node: the shared memory, the thread that plays the kernel,
// and the operations on their way. The ring positions and `done` are used by the serving thread
// alone; other threads hand it work through the members behind `lock`.
struct FilterModule::Attachment {
    explicit Attachment(FilterModule* owner) : module(owner) {
        for (uint32_t i = 0; i < mostInFlight; i++) {
            // The numbers lie 100 apart, from KERNEL_FILTMOD_REQUESTS - 1 down to 4900 below that.
            // The table therefore needs at least 4901 requests, or the subtraction would wrap.
            freeNumbers.push_back(KERNEL_FILTMOD_REQUESTS - 1 - i * 100);
        }
        statistics.block->numSlots = numSlots;
        submissions.block->control = KernelSubmissionRing::numEntries;
    }

    // --- The thread that serves the disk

    void Loop() {
        while (true) {
            if (Serve()) {
                continue;
            }
            // The flag is set before a second look. Work that the library added after the first
            // look, but before it could see the flag, would otherwise stay unnoticed, since it had
            // no reason to wake this thread.
            wake.isAsleep = 1;
            if (Serve()) {
                continue;
            }
            std::unique_lock guard(lock);
            changed.wait(guard, [this] { return isSignalled || isEnding; });
            isSignalled = false;
            if (isEnding) {
                return;
            }
        }
    }
    void Signal() {
        const std::lock_guard guard(lock);
        isSignalled = true;
        changed.notify_all();
    }

    // One pass through all stages; true if any of them found work, so that Loop goes on until a
    // pass is idle. The library's handler runs on this thread right after new posts, so what it
    // issues in answer can be performed in the same pass.
    bool Serve() {
        bool any = RunUpcalls();
        if (PostNew()) {
            any = true;
            CallAt<Handler>(ringHandler, context);
        }
        bool completed = false;
        for (KernelRingEntry entry; issued.Take(&entry);) {
            auto* request = RequestAt(entry.request);
            done.push_back({.request = entry.request, .status = Perform(request)});
        }
        // Results wait in `done` because the next place of the ring may still hold an entry that
        // the library hasn't taken, and Post would abort on it. What doesn't fit stays for a later
        // pass.
        while (!done.empty() &&
               StateOf(&this->completed.area.block[this->completed.place]).load() ==
                   KERNEL_RING_TAKEN) {
            this->completed.Post(done.front());
            done.pop_front();
            completed = true;
        }
        completed |= PerformOwn();
        if (completed) {
            any = true;
            CallAt<Handler>(ringHandler, context);
        }
        for (KernelDoneEntry entry; finished.Take(&entry);) {
            any = true;
            Finish(entry);
        }
        return any;
    }

    bool RunUpcalls() {
        std::unique_lock guard(lock);
        if (question == nullptr) {
            return false;
        }
        *upcall.block = *question;
        // The handler runs without the lock, since calls it makes back into the module, such as
        // KERNEL_FILTMOD_SUBMIT, take the same lock on this thread.
        guard.unlock();
        CallAt<Handler>(requestHandler, context);
        if (upcall.block->kind == KERNEL_UPCALL_STUN ||
            upcall.block->kind == KERNEL_UPCALL_UNSTUN) {
            // A stun takes effect only once the library has handled it. From then on PostNew holds
            // operations back in `waiting`, until an unstun has been handled too.
            node->isStunned = upcall.block->kind == KERNEL_UPCALL_STUN;
        }
        guard.lock();
        *question = *upcall.block;
        question = nullptr;
        changed.notify_all();
        return true;
    }
    // Puts a question to the serving thread and blocks until RunUpcalls has written the answer
    // into `asked`, so it must not be called on that thread. One question is out at a time;
    // further askers wait until the slot is empty.
    uint32_t Ask(KernelUpcall asked) {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return question == nullptr; });
        question = &asked;
        isSignalled = true;
        changed.notify_all();
        // Another asker may fill the slot before this one wakes, so it compares with its own
        // address and not with null.
        changed.wait(guard, [&] { return question != &asked; });
        return asked.result;
    }

    // --- Requests

    DULSE_DiskIO* RequestAt(uint32_t number) const {
        return reinterpret_cast<DULSE_DiskIO*>(requests.block +
                                               size_t{number} * KERNEL_FILTMOD_REQUEST_SIZE);
    }
    bool PostNew() {
        const std::lock_guard guard(lock);
        bool any = false;
        // Needs a node that isn't stunned, something to send, and a free number. If 60 operations
        // wait and none is in flight, 50 go out and 10 stay until Finish returns numbers.
        while (!node->isStunned && !waiting.empty() && !freeNumbers.empty()) {
            const uint32_t number = freeNumbers.front();
            freeNumbers.pop_front();
            Operation& operation = inFlight[number] = std::move(waiting.front());
            waiting.pop_front();
            DULSE_DiskIO* request = RequestAt(number);
            request->flags = operation.write ? DULSE_IO_WRITE : 0;
            request->numVectors = static_cast<uint32_t>(operation.entries.size());
            request->offset = operation.offset;
            for (size_t i = 0; i < operation.entries.size(); i++) {
                request->vectors[i] = {operation.entries[i].iov_base, operation.entries[i].iov_len};
            }
            module->numCarried++;
            posted.Post({.request = static_cast<uint16_t>(number)});
            any = true;
        }
        return any;
    }
    uint32_t Perform(const DULSE_DiskIO* request) const {
        std::vector<struct iovec> entries;
        for (uint32_t i = 0; i < request->numVectors; i++) {
            entries.push_back({request->vectors[i].data, request->vectors[i].length});
        }
        return module->Perform(*node, (request->flags & DULSE_IO_WRITE) != 0, request->offset,
                               entries.data(), request->numVectors);
    }
    // Carries out I/O that the library starts itself and that isn't in `inFlight`. The addresses
    // come from the shared submission entries and from `submitted`, which KERNEL_FILTMOD_SUBMIT
    // fills. Each pass overwrites the batch with its results, so Serve calls the handler before
    // the next one.
    bool PerformOwn() {
        uint32_t count = 0;
        const auto perform = [&](uint64_t address) {
            const uint32_t status = Perform(reinterpret_cast<const DULSE_DiskIO*>(address));
            batch.block->entries[count++] = {.request = address, .status = status};
            module->numOwn++;
        };
        for (KernelSubmissionRing::Entry& entry : submissions.block->entries) {
            // Reading the address and clearing the entry are one atomic step, so a request is
            // neither run twice nor lost when the library fills the entry at the same time.
            const uint64_t address = entry.request.exchange(0);
            if (address != 0) {
                perform(address);
                submissions.block->control++;
            }
        }
        {
            const std::lock_guard guard(lock);
            for (const uint64_t address : submitted) {
                perform(address);
            }
            submitted.clear();
        }
        batch.block->count = count;
        return count != 0;
    }
    void Finish(const KernelDoneEntry& entry) {
        std::unique_lock guard(lock);
        const auto found = inFlight.find(entry.request);
        if (found == inFlight.end()) {
            abort();  // it came back twice
        }
        const Operation operation = std::move(found->second);
        const uint32_t status = entry.status;
        if (status == MLB_OK && entry.bytes != operation.bytes) {
            abort();
        }
        inFlight.erase(found);
        freeNumbers.push_back(entry.request);
        // The lock goes first because Complete takes mLock, while FilterModule::Queue holds mLock
        // when it asks for this lock. Holding both here could leave the two threads waiting for
        // each other.
        guard.unlock();
        module->Complete([=] { operation.done(status); });
    }

    FilterModule* const module;
    std::shared_ptr<Node> node;
    uint64_t ringHandler = 0;
    uint64_t requestHandler = 0;
    void* context = nullptr;
    std::thread thread;

    Area<KernelRingPlaces> places{sizeof(KernelRingPlaces)};
    Area<uint8_t> requests{size_t{KERNEL_FILTMOD_REQUESTS} * KERNEL_FILTMOD_REQUEST_SIZE};
    Area<uint8_t> states{size_t{KERNEL_FILTMOD_REQUESTS} * stateSize};
    Ring<KernelRingEntry> posted{KERNEL_RING_TAKEN};
    Ring<KernelRingEntry> issued{KERNEL_RING_FREE};
    Ring<KernelCompletionEntry> completed{KERNEL_RING_TAKEN};
    Ring<KernelDoneEntry> finished{KERNEL_RING_FREE};
    Area<KernelUpcall> upcall{sizeof(KernelUpcall)};
    Area<KernelFilterStatistics> statistics{sizeof(KernelFilterStatistics) +
                                            numSlots * sizeof(KernelFilterStatistics::Slot)};
    Area<KernelSubmissionRing> submissions{sizeof(KernelSubmissionRing)};
    Area<KernelCompletionBatch> batch{sizeof(KernelCompletionBatch) +
                                      10000 * sizeof(KernelCompletionBatch::Entry)};
    KernelWakeEntry wake = {};
    std::deque<KernelCompletionEntry> done;

    std::mutex lock;  // around what follows
    std::condition_variable changed;
    bool isSignalled = false;
    bool isEnding = false;
    bool hasEnded = false;  // of a thread that was lent
    KernelUpcall* question = nullptr;
    std::deque<Operation> waiting;
    std::map<uint32_t, Operation> inFlight;
    std::deque<uint32_t> freeNumbers;
    std::vector<uint64_t> submitted;
};

// --- The I/O manager

namespace {

FilterModule* module;

struct OpenNode {
    std::string path;
    uint32_t inFlight = 0;
};
std::mutex openLock;
std::condition_variable openChanged;
std::map<AIOHandle*, OpenNode> openNodes;

AIOMgrError Open(AIOMgrEntry* entry, AIOHandle* handle, const char* path, uint32_t access,
                 uint32_t action) {
    const AIOMgrError error = gSimpleAIOMgr.Open(entry, handle, path, access, action);
    const std::string name = path;
    if (error == AIOMGR_SUCCESS &&
        (name.starts_with(folder) || name.starts_with("/garn/devices/cbt"))) {
        const std::lock_guard guard(openLock);
        openNodes[handle].path = path;
    }
    return error;
}

AIOMgrError Close(AIOHandle* handle) {
    {
        const std::lock_guard guard(openLock);
        openNodes.erase(handle);
    }
    return gSimpleAIOMgr.Close(handle);
}

// Finds the node for an operation and counts the operation under the same lock, so that Wait can't
// miss it. Null, with nothing counted, means that gSimpleAIOMgr serves it. Each other result needs
// one End.
std::shared_ptr<FilterModule::Node> Begin(AIOHandle* handle) {
    const std::lock_guard guard(openLock);
    const auto found = openNodes.find(handle);
    if (found == openNodes.end()) {
        return nullptr;
    }
    std::shared_ptr<FilterModule::Node> node = module->NodeBehind(found->second.path);
    found->second.inFlight += node != nullptr ? 1 : 0;
    return node;
}

void End(AIOHandle* handle) {
    const std::lock_guard guard(openLock);
    openNodes[handle].inFlight--;
    openChanged.notify_all();
}

AIOMgrError Queue(AIOHandle* handle, const struct iovec* entries, uint32_t count, bool write,
                  uint64_t offset, uint64_t bytes, uint32_t token, AIOMgrCmplFn completion,
                  void* clientData) {
    const std::shared_ptr<FilterModule::Node> node = Begin(handle);
    if (node == nullptr) {
        return gSimpleAIOMgr.Queue(handle, entries, count, write, offset, bytes, token, completion,
                                   clientData);
    }
    const auto errorOf = [](uint32_t status) {
        return status == MLB_OK
                   ? AIOMGR_SUCCESS
                   : AIOMgr_MakeError(AIOMGR_ERRNO,
                                      static_cast<uint32_t>(MLB_ReturnStatusToErrno(status)));
    };
    FilterModule::Operation operation = {
        .entries = {entries, entries + count}, .write = write, .offset = offset, .bytes = bytes};
    if (completion != nullptr) {
        operation.done = [=](uint32_t status) {
            completion(clientData, token, status == MLB_OK ? bytes : 0, errorOf(status));
            // Comes after the completion, so that Wait returns only when the caller's function has
            // run.
            End(handle);
        };
        module->Queue(node, std::move(operation));
        return AIOMGR_ASYNC;
    }
    // UINT32_MAX means no answer yet, so no status may have that value. The answer comes from the
    // completer thread; a call without a completion made on that thread would wait for itself.
    std::atomic<uint32_t> result = UINT32_MAX;
    operation.done = [&](uint32_t status) {
        result = status;
        result.notify_all();
    };
    module->Queue(node, std::move(operation));
    result.wait(UINT32_MAX);
    End(handle);
    return errorOf(result);
}

bool Wait(AIOHandle* handle) {
    std::unique_lock guard(openLock);
    const auto found = openNodes.find(handle);
    if (found == openNodes.end() || found->second.inFlight == 0) {
        return false;
    }
    openChanged.wait(guard, [&] { return found->second.inFlight == 0; });
    return true;
}

bool IsHandleAsync(AIOHandle* handle) {
    const std::lock_guard guard(openLock);
    return openNodes.count(handle) != 0;
}

// A copy of gSimpleAIOMgr with its name and five functions replaced. It is one static object, so
// the module's constructor and destructor pass the same address when they add and remove it.
const AIOMgrInterface& Interface() {
    static const AIOMgrInterface interface = [] {
        AIOMgrInterface changed = gSimpleAIOMgr;
        changed.name = FilterModule::aioMgrName;
        changed.Open = Open;
        changed.Close = Close;
        changed.Queue = Queue;
        changed.Wait = Wait;
        changed.IsHandleAsync = IsHandleAsync;
        return changed;
    }();
    return interface;
}

}  // namespace

// --- The module

FilterModule::FilterModule(SimulatedKernel* kernel)
    : mKernel(kernel),
      mAIOMgrBefore(diskLibMiscOptions.aioMgrName != nullptr ? diskLibMiscOptions.aioMgrName : "") {
    module = this;
    fs::create_directories(folder);
    kernel->createDevice = [this, others = kernel->createDevice](const std::string& driver,
                                                                 const void* request) -> uint32_t {
        if (driver != "vdfm") {
            return others ? others(driver, request) : MLB_NOT_FOUND;
        }
        const std::string name = static_cast<const char*>(request);
        // The node's name is its file ID in hexadecimal: "1f" stands for 31. A name that doesn't
        // begin with a number makes std::stoull throw.
        return CreateNode(std::stoull(name, nullptr, 16), name);
    };
    // What nodes are asked beside that is for the file behind them.
    kernel->deviceIoctl = [this, others = kernel->deviceIoctl](const std::string& path,
                                                               uint32_t command, void* argument) {
        const std::shared_ptr<Node> node = NodeAt(path);
        const std::string behind =
            node != nullptr
                ? fs::read_symlink("/proc/self/fd/" + std::to_string(node->file)).string()
                : path;
        return others ? others(behind, command, argument) : ENOTTY;
    };
    kernel->filterCall = [this](uint32_t number, const uint64_t* arguments) {
        return Call(number, arguments);
    };
    kernel->filterRequest = [this](const std::string& path, const void* request) {
        return Request(path, static_cast<const KernelFilterRequest*>(request));
    };
    mCompleter = std::thread([this] { RunCompletions(); });
    AIOMgr_AddMgr(&Interface());
    diskLibMiscOptions.aioMgrName = aioMgrName;
}

FilterModule::~FilterModule() {
    diskLibMiscOptions.aioMgrName = mAIOMgrBefore.empty() ? nullptr : mAIOMgrBefore.c_str();
    AIOMgr_DelMgr(&Interface());
    {
        const std::lock_guard guard(mLock);
        mIsEnding = true;
        mChanged.notify_all();
    }
    // RunCompletions leaves only when its queue is empty, so callbacks that still wait are run
    // before the join returns. `module` is cleared after that, because Begin uses it.
    mCompleter.join();
    mKernel->createDevice = nullptr;
    mKernel->deviceIoctl = nullptr;
    mKernel->filterCall = nullptr;
    mKernel->filterRequest = nullptr;
    fs::remove_all(folder);
    module = nullptr;
}

// Joins the recorded requests in their order, as in "attach FiltMod 0, stun", and empties the
// record, so each call tells only what is new.
std::string FilterModule::TakeRequests() {
    const std::lock_guard guard(mLock);
    std::string text;
    for (const std::string& request : mRequests) {
        text += (text.empty() ? "" : ", ") + request;
    }
    mRequests.clear();
    return text;
}

size_t FilterModule::NumNodes() const {
    return static_cast<size_t>(std::distance(fs::directory_iterator(folder), {}));
}

size_t FilterModule::NumAttachments() const {
    const std::lock_guard guard(mLock);
    return mAttachments.size();
}

// Needs an attachment whose thread is serving, and asks the first one. mLock is let go before the
// question, since the serving thread may need it in Complete before it gets to answer.
uint32_t FilterModule::Ask(KernelUpcallKind kind, uint64_t argument, uint32_t result) {
    std::shared_ptr<Attachment> attachment;
    {
        const std::lock_guard guard(mLock);
        attachment = mAttachments.begin()->second;
    }
    return attachment->Ask({.kind = kind, .argument = argument, .result = result});
}

// The reverse of RequestAt: the distance from the table's start, divided by the size of a request.
// A pointer seven sizes in gives 7, and so does one into the middle of that request.
uint64_t FilterModule::NumberOf(const void* request) const {
    const std::lock_guard guard(mLock);
    const uint8_t* first = mAttachments.begin()->second->requests.block;
    return static_cast<uint64_t>(static_cast<const uint8_t*>(request) - first) /
           KERNEL_FILTMOD_REQUEST_SIZE;
}

const KernelFilterStatistics* FilterModule::Statistics() const {
    const std::lock_guard guard(mLock);
    return mAttachments.begin()->second->statistics.block;
}

std::shared_ptr<FilterModule::Node> FilterModule::NodeAt(const std::string& path) const {
    const std::lock_guard guard(mLock);
    const auto found = mNodes.find(path);
    return found != mNodes.end() ? found->second : nullptr;
}

// Compares files and not strings, so another path to the same file, such as a symbolic link, finds
// the node too. Because of the error code, a path that can't be looked up is no match instead of
// an exception.
std::shared_ptr<FilterModule::Node> FilterModule::NodeBehind(const std::string& path) const {
    const std::lock_guard guard(mLock);
    for (const auto& [nodePath, node] : mNodes) {
        std::error_code error;
        if (fs::equivalent(path, nodePath, error)) {
            return node;
        }
    }
    return nullptr;
}

uint32_t FilterModule::CreateNode(uint64_t fileID, const std::string& name) {
    const std::string file = mKernel->FileOf(fileID);
    const std::string path = std::string(folder) + "/" + name;
    if (file.empty()) {
        return MLB_NOT_FOUND;
    }
    if (fs::exists(path)) {
        return MLB_EXISTS;
    }
    WriteFile(path, "");
    // The node's own file has the size of the real one but none of its data; reads and writes go
    // through the descriptor in `node->file`.
    fs::resize_file(path, fs::file_size(file));
    const auto node = std::make_shared<Node>();
    node->fileID = fileID;
    node->file = open(file.c_str(), O_RDWR | O_CLOEXEC);
    const std::lock_guard guard(mLock);
    mNodes[path] = node;
    return MLB_OK;
}

void FilterModule::Queue(const std::shared_ptr<Node>& node, Operation operation) {
    // Held from the test to the push, so that Release, which detaches under the same lock, can't
    // come between them and leave the operation in a queue that nobody serves.
    const std::lock_guard guard(mLock);
    if (node->attachment == nullptr) {
        PerformDirectly(node, std::move(operation));
        return;
    }
    {
        const std::lock_guard attachmentGuard(node->attachment->lock);
        node->attachment->waiting.push_back(std::move(operation));
    }
    node->attachment->Signal();
}

// Call it with mLock held. The I/O runs later, on the completer thread, and the copied pointer
// keeps the node's file open until then.
void FilterModule::PerformDirectly(const std::shared_ptr<Node>& node, Operation operation) {
    mCompletions.push_back([=, this] {
        operation.done(Perform(*node, operation.write, operation.offset, operation.entries.data(),
                               static_cast<uint32_t>(operation.entries.size())));
    });
    mChanged.notify_all();
}

uint32_t FilterModule::Perform(const Node& node, bool write, uint64_t offset,
                               const struct iovec* entries, uint32_t count) const {
    // A non-zero answer becomes the operation's status, and the file stays untouched. The function
    // is called on the completer thread or on a serving thread, so it has to cope with both.
    const uint32_t refusal = interfere ? interfere(write, offset) : 0;
    if (refusal != 0) {
        return refusal;
    }
    const ssize_t done = (write ? pwritev : preadv)(node.file, entries, static_cast<int>(count),
                                                    static_cast<off_t>(offset));
    return done >= 0 ? MLB_OK : MLB_IO_ERROR;
}

void FilterModule::Complete(std::function<void()> function) {
    const std::lock_guard guard(mLock);
    mCompletions.push_back(std::move(function));
    mChanged.notify_all();
}

void FilterModule::RunCompletions() {
    std::unique_lock guard(mLock);
    while (true) {
        mChanged.wait(guard, [this] { return mIsEnding || !mCompletions.empty(); });
        if (mCompletions.empty()) {
            return;
        }
        const std::function<void()> next = std::move(mCompletions.front());
        mCompletions.pop_front();
        // The function runs unlocked, since it may queue further operations, which takes mLock, or
        // call End, which takes openLock, and Begin takes that one before mLock.
        guard.unlock();
        next();
        guard.lock();
    }
}

// Answers in errno values, unlike Call, which uses MLB statuses. Each accepted request leaves a
// text for TakeRequests, written before the library is told, so it's already on record while the
// library's handler runs.
int FilterModule::Request(const std::string& path, const KernelFilterRequest* request) {
    const std::shared_ptr<Node> node = NodeAt(path);
    if (node == nullptr) {
        return ENOTTY;
    }
    std::string text;
    KernelUpcallKind told = {};
    switch (request->type) {
        case KERNEL_FILTER_ATTACH: {
            auto* attach = static_cast<KernelFilterAttach*>(request->payload);
            attach->handle = ++mNumHandles;
            node->filters[attach->handle] = attach->name;
            text = "attach " + std::string(attach->name) + " " + std::to_string(attach->flags);
            break;
        }
        case KERNEL_FILTER_DETACH: {
            const auto found = node->filters.find(*static_cast<uint32_t*>(request->payload));
            if (found == node->filters.end()) {
                return EINVAL;
            }
            text = "detach " + found->second;
            node->filters.erase(found);
            break;
        }
        case KERNEL_FILTER_NOTIFY: {
            const auto* notify = static_cast<const KernelFilterNotify*>(request->payload);
            text = notify->event == KERNEL_FILTER_STUN     ? "stun"
                   : notify->event == KERNEL_FILTER_UNSTUN ? "unstun"
                                                           : "sidecar";
            told = notify->event == KERNEL_FILTER_STUN     ? KERNEL_UPCALL_STUN
                   : notify->event == KERNEL_FILTER_UNSTUN ? KERNEL_UPCALL_UNSTUN
                                                           : told;
            break;
        }
        case KERNEL_FILTER_CONTROL: {
            const auto* control = static_cast<const KernelFilterControl*>(request->payload);
            text =
                "control " + node->filters[control->handle] + " " + std::to_string(control->size);
            break;
        }
        case KERNEL_FILTER_SET_FILE:
            text = "file";
            break;
        case KERNEL_FILTER_SET_SIZE:
            text = "size " + std::to_string(*static_cast<uint64_t*>(request->payload));
            break;
        default:
            return EINVAL;
    }
    {
        const std::lock_guard guard(mLock);
        mRequests.push_back(text);
    }
    if (told != 0) {
        Tell(*node, told);
    }
    return 0;
}

void FilterModule::Tell(const Node& node, KernelUpcallKind kind) {
    std::shared_ptr<Attachment> attachment;
    {
        const std::lock_guard guard(mLock);
        attachment = node.attachment;
    }
    if (attachment != nullptr) {
        attachment->Ask({.kind = kind});
    }
}

std::shared_ptr<FilterModule::Attachment> FilterModule::Find(uint64_t fileID) const {
    const std::lock_guard guard(mLock);
    const auto found = mAttachments.find(fileID);
    return found != mAttachments.end() ? found->second : nullptr;
}

// Connects the library to the node of a file. The node must already have a filter named "FiltMod"
// from KERNEL_FILTER_ATTACH, and the third argument must equal stateSize; otherwise nothing
// changes and the answer is MLB_BAD_PARAM. The library finds its shared memory through the
// addresses in arguments[4] and arguments[5].
uint32_t FilterModule::Attach(const uint64_t* arguments) {
    const uint64_t fileID = arguments[0];
    const auto attachment = std::make_shared<Attachment>(this);
    const std::lock_guard guard(mLock);
    for (const auto& [path, node] : mNodes) {
        const bool hasModule =
            std::any_of(node->filters.begin(), node->filters.end(),
                        [](const auto& filter) { return filter.second == "FiltMod"; });
        if (hasModule && node->fileID == fileID) {
            attachment->node = node;
        }
    }
    if (attachment->node == nullptr || arguments[2] != stateSize) {
        return MLB_BAD_PARAM;
    }
    // From here on, operations for this node are kept in `waiting` until the library has handled
    // an unstun.
    attachment->node->isStunned = true;
    attachment->node->attachment = attachment;
    attachment->statistics.block->measures = measures;
    *ArgumentOf<uint32_t>(arguments[3]) = version;
    *ArgumentOf<KernelFilterRegion>(arguments[4]) = {.places = attachment->places.block,
                                                     .requests = attachment->requests.block,
                                                     .posted = attachment->posted.Shared(),
                                                     .issued = attachment->issued.Shared(),
                                                     .completed = attachment->completed.Shared(),
                                                     .done = attachment->finished.Shared()};
    *ArgumentOf<KernelFilterAreas>(arguments[5]) = {.upcall = attachment->upcall.block,
                                                    .statistics = attachment->statistics.block,
                                                    .states = attachment->states.block,
                                                    .submissions = attachment->submissions.block,
                                                    .batch = attachment->batch.block};
    mAttachments[fileID] = attachment;
    return MLB_OK;
}

uint32_t FilterModule::Release(uint64_t fileID) {
    const std::shared_ptr<Attachment> attachment = Find(fileID);
    if (attachment == nullptr) {
        return MLB_NOT_FOUND;
    }
    {
        std::unique_lock guard(attachment->lock);
        if (busyAnswers > 0 || !attachment->inFlight.empty()) {
            busyAnswers--;
            return MLB_BUSY;
        }
        attachment->isEnding = true;
        attachment->changed.notify_all();
        // A lent thread can't be joined, so this waits for hasEnded, which ServeOnThisThread sets
        // when the loop is over.
        if (!attachment->thread.joinable() && attachment->context != nullptr) {
            attachment->changed.wait(guard, [&] { return attachment->hasEnded; });
        }
    }
    // Joined without the attachment's lock, because Loop needs it to see isEnding.
    if (attachment->thread.joinable()) {
        attachment->thread.join();
    }
    const std::lock_guard guard(mLock);
    attachment->node->attachment = nullptr;
    // What was never posted is now performed without the library, so that its callers still get an
    // answer.
    for (Operation& operation : attachment->waiting) {
        PerformDirectly(attachment->node, std::move(operation));
    }
    attachment->node = nullptr;
    mAttachments.erase(fileID);
    return MLB_OK;
}

uint32_t FilterModule::Join(const uint64_t* arguments) {
    const std::shared_ptr<Attachment> attachment = Find(arguments[0]);
    attachment->ringHandler = arguments[1];
    attachment->requestHandler = arguments[2];
    *ArgumentOf<KernelWakeEntry*>(arguments[4]) = &attachment->wake;
    *ArgumentOf<uint32_t>(arguments[5]) = 0;
    std::unique_lock guard(attachment->lock);
    // Set after the two handlers and under the lock, because a lent thread waits for it and then
    // uses them.
    attachment->context = ArgumentOf<void>(arguments[3]);
    attachment->changed.notify_all();
    // Otherwise the library has to lend a thread, which comes in through ServeOnThisThread.
    if (version >= KERNEL_FILTMOD_VERSION || lendsNoThread) {
        attachment->thread = std::thread([attachment] { attachment->Loop(); });
    }
    return MLB_OK;
}

// The only attachment that has no thread yet.
uint32_t FilterModule::ServeOnThisThread(const uint64_t* arguments) {
    if (threadStatus != MLB_OK) {
        return threadStatus;
    }
    std::shared_ptr<Attachment> attachment;
    {
        const std::lock_guard guard(mLock);
        attachment = mAttachments.begin()->second;
    }
    CallAt<Handler>(arguments[0], ArgumentOf<void>(arguments[1]));
    {
        std::unique_lock guard(attachment->lock);
        attachment->changed.wait(
            guard, [&] { return attachment->context != nullptr || attachment->isEnding; });
    }
    using Trampoline = void (*)(uint64_t, uint64_t, uint64_t);
    // The library's function gets the attachment's address, which KERNEL_FILTMOD_RUN expects as
    // its first argument to run Loop on it. The shared pointer in this function keeps that address
    // good until the call returns.
    CallAt<Trampoline>(arguments[2], reinterpret_cast<uint64_t>(attachment.get()), 2, 3);
    const std::lock_guard guard(attachment->lock);
    attachment->hasEnded = true;
    attachment->changed.notify_all();
    return MLB_OK;
}

uint32_t FilterModule::Call(uint32_t number, const uint64_t* arguments) {
    constexpr uint64_t pageSize = 4096;
    switch (number) {
        case KERNEL_FILTMOD_ATTACH:
            return Attach(arguments);
        case KERNEL_FILTMOD_RELEASE:
            return Release(arguments[0]);
        case KERNEL_FILTMOD_JOIN:
            return Join(arguments);
        case KERNEL_FILTMOD_SERVE:
            return ServeOnThisThread(arguments);
        case KERNEL_FILTMOD_WAKE: {
            const std::lock_guard guard(mLock);
            for (const auto& [fileID, attachment] : mAttachments) {
                // The call is matched by the address of the sleep flag that Join handed out, not
                // by a file ID.
                if (&attachment->wake.isAsleep == ArgumentOf<void>(arguments[2])) {
                    attachment->Signal();
                }
            }
            return MLB_OK;
        }
        case KERNEL_FILTMOD_SUBMIT: {
            const std::shared_ptr<Attachment> attachment = Find(arguments[0]);
            {
                const std::lock_guard guard(attachment->lock);
                attachment->submitted.push_back(arguments[1]);
            }
            attachment->Signal();
            return MLB_OK;
        }
        case KERNEL_FILTMOD_MAP: {
            const std::lock_guard guard(mLock);
            mRequests.push_back("map " + std::to_string(arguments[1]) + ":" +
                                std::to_string(arguments[2]));
            return MLB_OK;
        }
        case KERNEL_FILTMOD_ABORT:
            return MLB_NOT_SUPPORTED;
        case KERNEL_FILTMOD_RUN:
            ArgumentOf<Attachment>(arguments[0])->Loop();
            return MLB_OK;
        case KERNEL_FILTMOD_RETURN:
            return MLB_OK;
        // Pages for heaps, all of which can be used from the start.
        case SYSCALL_PAGES_RESERVE: {
            // Mapped readable and writable at once, so the commit call only has to write back its
            // third argument. The answer is a page number and not an address: 0x5000 becomes 5.
            void* pages = mmap(nullptr, arguments[1] * pageSize, PROT_READ | PROT_WRITE,
                               MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
            *ArgumentOf<uint64_t>(arguments[2]) = reinterpret_cast<uint64_t>(pages) / pageSize;
            return MLB_OK;
        }
        case SYSCALL_PAGES_COMMIT:
            *ArgumentOf<uint64_t>(arguments[3]) = arguments[2];
            return MLB_OK;
        // Nothing is unmapped here, so the contents of these pages stay as they were.
        case SYSCALL_PAGES_GIVE_BACK:
        case SYSCALL_PAGES_RELEASE:
            return MLB_OK;
        default:
            return MLB_NOT_SUPPORTED;
    }
}
