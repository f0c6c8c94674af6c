#include "thread/syncWaitQ.h"

#include <inttypes.h>
#include <sys/stat.h>

#include <mutex>
#include <string>

#include "base/owned.h"
#include "base/str.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"
#include "thread/wakeFdInt.h"

// Every wake leaves the object readable whose descriptors were handed out until then, and starts a
// fresh one. The mutex keeps each waiter on one side of it.
struct SyncWaitQState {
    std::mutex mutex;
    bool hasWaiters = false;

    WakeFd fd;  // of a queue without a name

    std::string pathName;  // of a queue of FIFOs, else empty
    uint64_t wakes = 0;    // the number in the name of the current one

    std::string FifoName() const {
        const Owned<char> name(Str_SafeAsprintf(nullptr, "%s.%" PRIx64, pathName.c_str(), wakes));
        return name.get();
    }
};

namespace {

// Passes `succeeded` on, but doesn't return when the descriptors have run out.
bool CheckLimit(bool succeeded) {
    if (!succeeded && errno == ENFILE) {
        Panic("%s: The system limit on the total number of open files has been reached.\n",
              "SyncWaitQPanicOnFdLimit");
    }
    if (!succeeded && errno == EMFILE) {
        Panic("%s: Too many file descriptors are in use by the process.\n",
              "SyncWaitQPanicOnFdLimit");
    }
    return succeeded;
}

bool WakeNamed(SyncWaitQState* queue) {
    const std::string name = queue->FifoName();
    // Open for reading too, the FIFO always has a reader: writing to it never raises SIGPIPE.
    const int fifo = Posix_Open(name.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (!CheckLimit(fifo != -1)) {
        if (errno == ENOENT) {
            return true;  // nobody waits
        }
        Warning("%s: open failed, %s (%d)\n", "SyncWaitQWakeUpNamed", Err_ErrString(), errno);
        return false;
    }
    Posix_Unlink(name.c_str());
    queue->wakes++;
    const bool woken = write(fifo, "X", 1) == 1;
    if (!woken) {
        Warning("%s: write failed, %s (%d)\n", "SyncWaitQWakeUpNamed", Err_ErrString(), errno);
    }
    close(fifo);
    return woken;
}

bool WakeAnonymous(SyncWaitQState* queue) {
    WakeFd fresh;
    if (!CheckLimit(fresh.Open())) {
        return false;
    }
    const bool woken = queue->fd.Signal();
    if (!woken) {
        Warning("%s: %s failed, %s (%d)\n", "SyncWaitQWakeUpAnon",
                queue->fd.wait == queue->fd.signal ? "eventfd_write" : "write to pipe",
                Err_ErrString(), errno);
    }
    queue->fd.Close();
    queue->fd = fresh;
    return woken;
}

}  // namespace

bool SyncWaitQ_Init(SyncWaitQ* queue, const char* pathName) {
    auto* state = new SyncWaitQState;
    if (pathName != nullptr) {
        state->pathName = pathName;
    } else if (!CheckLimit(state->fd.Open())) {
        delete state;
        state = nullptr;
    }
    queue->state = state;
    return state != nullptr;
}

void SyncWaitQ_Destroy(SyncWaitQ* queue) {
    SyncWaitQState* state = queue->state;
    if (state == nullptr) {
        return;
    }
    if (state->pathName.empty()) {
        state->fd.Close();
    } else {
        Posix_Unlink(state->FifoName().c_str());
    }
    delete state;
    queue->state = nullptr;
}

int SyncWaitQ_Add(SyncWaitQ* queue) {
    SyncWaitQState* state = queue->state;
    const std::lock_guard guard(state->mutex);
    state->hasWaiters = true;
    int descriptor;
    if (state->pathName.empty()) {
        descriptor = fcntl(state->fd.wait, F_DUPFD_CLOEXEC, 0);
    } else {
        const std::string name = state->FifoName();
        if (Posix_Mkfifo(name.c_str(), 0600) != 0 && errno != EEXIST) {
            return -1;
        }
        descriptor = Posix_Open(name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    }
    CheckLimit(descriptor != -1);
    return descriptor;
}

bool SyncWaitQ_Remove(SyncWaitQ* queue, int descriptor) {
    return queue->state != nullptr && close(descriptor) == 0;
}

bool SyncWaitQ_WakeUp(SyncWaitQ* queue) {
    SyncWaitQState* state = queue->state;
    const std::lock_guard guard(state->mutex);
    if (!state->hasWaiters) {
        return true;
    }
    // After a failure they still wait for the next attempt.
    const bool woken = state->pathName.empty() ? WakeAnonymous(state) : WakeNamed(state);
    state->hasWaiters = !woken;
    return woken;
}
