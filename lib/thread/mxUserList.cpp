// The list of all locks and its report.
#include <string>
#include <vector>

#include "thread/mxUserInt.h"

namespace {

// Keeps the locks in a ring, linked both ways, and reports them to a function that the host sets.
// One mutex guards the ring, the output function with its context, and the reported flag of each
// lock; it has no lock header, so it isn't in the ring itself. The head is the oldest lock still
// listed. The statistics calls at the end are stubs.
struct List {
    MXUserOwnedMutex mutex;
    MXUserLockHeader* head = nullptr;

    MXUserStatsFunc output = nullptr;
    void* outputContext = nullptr;
};

// Alive as long as any static lock may still be destroyed.
List& AllLocks() {
    static auto* list = new List;
    return *list;
}

void Print(MXUserStatsFunc output, void* context, const char* format, ...) QUELLIXER_PRINTF(3, 4);
void Print(MXUserStatsFunc output, void* context, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    output(context, format, arguments);
    va_end(arguments);
}

}  // namespace

// Behind the head, so that the way along the previous links is the order of creation.
void MXUserAddToList(MXUserLockHeader* lock) {
    List& list = AllLocks();
    list.mutex.Acquire();
    if (list.head == nullptr) {
        lock->next = lock->previous = lock;
        list.head = lock;
    } else {
        // With A as the head, adding B and then C gives A, C, B along next and A, B, C along
        // previous.
        lock->next = list.head->next;
        lock->previous = list.head;
        lock->next->previous = lock;
        list.head->next = lock;
    }
    list.mutex.Release();
}

void MXUserRemoveFromList(MXUserLockHeader* lock) {
    List& list = AllLocks();
    list.mutex.Acquire();
    if (lock->next == lock) {
        list.head = nullptr;
    } else {
        lock->next->previous = lock->previous;
        lock->previous->next = lock->next;
        if (list.head == lock) {
            // The next oldest lock becomes the head, which keeps the order of creation.
            list.head = lock->previous;
        }
    }
    list.mutex.Release();
}

// The reported flags stay as they are, so a new function isn't given what an earlier one already
// got. A report that has already released the mutex still calls the old function.
void MXUser_SetStatsFunc(void* context, uint32_t, bool, MXUserStatsFunc output) {
    List& list = AllLocks();
    list.mutex.Acquire();
    list.output = output;
    list.outputContext = context;
    list.mutex.Release();
}

// The host's function may need a lock whose holder is just creating another one, so it is called
// only when the list is free again.
void MXUser_PerLockData(void) {
    struct Line {
        std::string name;
        uint64_t serialNumber;
        MX_Rank rank;
    };
    std::vector<Line> lines;
    List& list = AllLocks();
    // While another thread has the list, the report is skipped, not delayed. Nothing is marked
    // then, so a later call can make up for it.
    if (!list.mutex.TryAcquire()) {
        return;
    }
    const MXUserStatsFunc output = list.output;
    void* const context = list.outputContext;
    // Without an output function nothing is walked or marked, so the locks stay due for a later
    // one.
    MXUserLockHeader* lock = output == nullptr ? nullptr : list.head;
    while (lock != nullptr) {
        if (!lock->reported) {
            // The name is copied because the lock may be destroyed once the mutex is released.
            lines.push_back({lock->name, lock->serialNumber, lock->rank});
            lock->reported = true;
        }
        lock = lock->previous == list.head ? nullptr : lock->previous;
    }
    list.mutex.Release();

    for (const Line& line : lines) {
        Print(output, context, "MXUser: n n=%s l=%lu r=0x%x\n", line.name.c_str(),
              line.serialNumber, line.rank);
    }
}

void MXUser_StatisticsControl(double, uint64_t, uint64_t) {}

// Neither this nor the calls below look at the lock they are given.
bool MXUser_EnableStatsExclLock(MXUserExclLock*, bool, bool) {
    return false;
}

bool MXUser_DisableStatsExclLock(MXUserExclLock*) {
    return false;
}

bool MXUser_SetContentionRatioFloorExclLock(MXUserExclLock*, double) {
    return false;
}

bool MXUser_SetContentionCountFloorExclLock(MXUserExclLock*, uint64_t) {
    return false;
}

bool MXUser_SetContentionDurationFloorExclLock(MXUserExclLock*, uint64_t) {
    return false;
}

bool MXUser_EnableStatsRecLock(MXUserRecLock*, bool, bool) {
    return false;
}

bool MXUser_DisableStatsRecLock(MXUserRecLock*) {
    return false;
}

bool MXUser_SetContentionRatioFloorRecLock(MXUserRecLock*, double) {
    return false;
}

bool MXUser_SetContentionCountFloorRecLock(MXUserRecLock*, uint64_t) {
    return false;
}

bool MXUser_SetContentionDurationFloorRecLock(MXUserRecLock*, uint64_t) {
    return false;
}
