// Each I/O manager beside the plain system calls that it stands on, on one file.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <linux/aio_abi.h>
#include <stdlib.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <semaphore>
#include <string>
#include <vector>

#include "benchmarks/support/sideBySide.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"
#include "platform/hostRuntime.h"
#include "platform/log.h"

namespace {

// Times the I/O managers against pread, pwrite and the kernel's aio calls on one file of 64 MiB.
// The first OpenFile starts the library and writes that file through a static Setting, which lasts
// until the process ends. Synchronous waits for each request on both sides. Kernel_32InFlight sets
// QueuedReads, where each completion queues the next read, against PlainReads, which collects
// events and submits anew. Both sides of a benchmark use the buffers and the counter of one
// OpenFile.
constexpr uint64_t fileSize = 64 << 20;
constexpr int inFlight = 32;
constexpr int64_t small = 4096;
constexpr int64_t large = 1 << 20;

// A started library, and a file that goes with the process.
struct Setting {
    std::string path = "/tmp/quellixer-bench-XXXXXX";

    Setting() {
        Log_SetMaximumLevel(logWarning);
        HostRuntime_Start();
        AIOMgr_Init();
        AIOGeneric_InitEx(4);
        AioKernel_PowerOn();
        // mkstemp replaces the X's within path, which from then on holds the real name for the
        // opens and the unlink.
        const int file = mkstemp(path.data());
        const std::vector<char> data(large, 'x');
        for (uint64_t at = 0; at < fileSize; at += large) {
            if (pwrite(file, data.data(), large, static_cast<off_t>(at)) != large) {
                abort();
            }
        }
        // Brings the data to storage now, so that writing it back does not fall into the measured
        // time.
        fsync(file);
        close(file);
    }
    ~Setting() {
        HostRuntime_Stop();
        AIOMgr_Cleanup();
        unlink(path.c_str());
    }
};

// The file, opened through a manager, with buffers for all requests in flight.
class OpenFile {
public:
    // The buffers are aligned to 4096 bytes because unbuffered access needs aligned memory. Their
    // total is a multiple of that as well, which aligned_alloc asks for.
    OpenFile(const char* manager, uint32_t access, int64_t requestSize)
        : size(static_cast<size_t>(requestSize)),
          buffers(static_cast<char*>(aligned_alloc(small, size * inFlight))) {
        // Set up by the first file that is opened, so nothing is started or written if no
        // benchmark runs.
        static const Setting setting;
        std::fill_n(buffers, size * inFlight, 'x');
        if (AIOMgr_Open(&handle, setting.path.c_str(),
                        access | FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN,
                        manager) != AIOMGR_SUCCESS) {
            return;
        }
        AIOMgr_GetFD(handle, &descriptor);
    }
    ~OpenFile() {
        AIOMgr_Close(handle);
        free(buffers);
    }
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;

    // All over the file for small requests, one after the other for large ones.
    uint64_t NextPlace() {
        // The counter is atomic, since completions may draw places on other threads. For small
        // requests the product scatters neighbouring numbers over 16384 places; large ones count
        // through 64 and start again, so number 64 is at 0.
        const uint64_t number = mNext++;
        return (size == small ? number * 6364136223846793005 >> 33 : number) % (fileSize / size) *
               size;
    }

    AIOHandle* handle = nullptr;
    int descriptor = -1;
    // Has to stay above buffers, whose initialiser uses it: members are set in the order of their
    // declaration.
    const size_t size;
    char* const buffers;

private:
    std::atomic<uint64_t> mNext = 0;
};

void Synchronous(benchmark::State& state, const char* manager, bool write) {
    OpenFile file(manager, 0, state.range(0));
    // 256 small calls move 1 MiB, as much as the single large one.
    const int calls = file.size == small ? 256 : 1;
    SideBySide(
        state,
        [&] {
            const iovec entry = {file.buffers, file.size};
            bool done = true;
            for (int i = 0; i < calls; i++) {
                // No callback is given, so the code that the call returns is the outcome of the
                // request itself.
                done &= AIOMgr_Queue(file.handle, &entry, 1, write, file.NextPlace(), file.size, 0,
                                     nullptr, nullptr) == AIOMGR_SUCCESS;
            }
            return done;
        },
        [&] {
            bool done = true;
            for (int i = 0; i < calls; i++) {
                const auto place = static_cast<off_t>(file.NextPlace());
                // A transfer that falls short counts as a failure, like an error.
                done &= (write ? pwrite(file.descriptor, file.buffers, file.size, place)
                               : pread(file.descriptor, file.buffers, file.size, place)) ==
                        static_cast<ssize_t>(file.size);
            }
            return done;
        },
        file.size == large ? largeGoal : 0.9);
}
BENCHMARK_CAPTURE(Synchronous, Simple_read, "Simple", false)
    ->Arg(small)
    ->Arg(large)
    ->UseManualTime();
BENCHMARK_CAPTURE(Synchronous, Simple_write, "Simple", true)
    ->Arg(small)
    ->Arg(large)
    ->UseManualTime();
BENCHMARK_CAPTURE(Synchronous, Generic_read, "Generic", false)
    ->Arg(small)
    ->Arg(large)
    ->UseManualTime();

// Reads through a manager; every completion queues the next request.
class QueuedReads {
public:
    explicit QueuedReads(OpenFile* file) : mFile(file) {}

    // Both counters have to be set before the first Queue, because a completion may come at once.
    // Each of the 32 slots then keeps itself busy. With a count of 64, Queue is called 96 times,
    // 32 times from here and 64 times from completions, and the last 32 find nothing left.
    bool Run(int count) {
        mLeft = count;
        mUnfinished = count;
        for (int i = 0; i < inFlight; i++) {
            Queue(static_cast<uint32_t>(i));
        }
        mFinished.acquire();
        return !mFailed;
    }

private:
    void Queue(uint32_t slot) {
        // fetch_sub returns the value before the step, so 1 still gives a read and 0 does not. The
        // counter may fall below zero; Run sets it anew.
        if (mLeft.fetch_sub(1) <= 0) {
            return;
        }
        // Each slot has its own part of the buffers, and its next read is queued only when the
        // last one is complete, so no two reads share one.
        const iovec entry = {mFile->buffers + slot * mFile->size, mFile->size};
        AIOMgr_Queue(mFile->handle, &entry, 1, false, mFile->NextPlace(), mFile->size, slot,
                     Completed, this);
    }
    static void Completed(void* data, uint32_t slot, uint64_t, AIOMgrError error) {
        auto* reads = static_cast<QueuedReads*>(data);
        if (error != AIOMGR_SUCCESS) {
            reads->mFailed = true;
        }
        // Has to come before the countdown. Once mUnfinished is 0, Run may return and be called
        // again, and a late Queue would then take from the new count.
        reads->Queue(slot);
        // Only one completion can see the step to 0, so the semaphore is released once for each
        // run.
        if (--reads->mUnfinished == 0) {
            reads->mFinished.release();
        }
    }

    OpenFile* const mFile;
    std::atomic<int> mLeft;
    std::atomic<int> mUnfinished;
    std::atomic<bool> mFailed = false;
    std::binary_semaphore mFinished{0};
};

// The same through the kernel's own interface.
class PlainReads {
public:
    explicit PlainReads(OpenFile* file) : mFile(file) {
        syscall(SYS_io_setup, inFlight, &mContext);
    }
    ~PlainReads() {
        syscall(SYS_io_destroy, mContext);
    }
    PlainReads(const PlainReads&) = delete;
    PlainReads& operator=(const PlainReads&) = delete;

    // The count has to be at least 32, as the first loop submits that many in any case; 64 is the
    // smallest passed here. After that each event refills its own slot until all are submitted.
    bool Run(int count) {
        int queued = 0;
        bool done = true;
        for (; queued < inFlight; queued++) {
            Submit(static_cast<uint64_t>(queued));
        }
        for (int finished = 0; finished < count;) {
            io_event events[inFlight];
            // Waits without a time limit for at least one event and takes up to 32 that are ready.
            const long arrived = syscall(SYS_io_getevents, mContext, 1, inFlight, events, nullptr);
            finished += static_cast<int>(arrived);
            for (long i = 0; i < arrived; i++) {
                // res is the number of bytes read or a negative error, so one comparison catches
                // errors and short reads.
                done &= events[i].res == static_cast<int64_t>(mFile->size);
                if (queued < count) {
                    // data brings back the slot number from Submit; its buffer and control block
                    // are free again.
                    Submit(events[i].data);
                    queued++;
                }
            }
        }
        return done;
    }

private:
    void Submit(uint64_t slot) {
        iocb* control = &mControls[slot];
        *control = {.aio_data = slot,
                    .aio_lio_opcode = IOCB_CMD_PREAD,
                    .aio_fildes = static_cast<uint32_t>(mFile->descriptor),
                    .aio_buf = reinterpret_cast<uint64_t>(mFile->buffers + slot * mFile->size),
                    .aio_nbytes = mFile->size,
                    .aio_offset = static_cast<int64_t>(mFile->NextPlace())};
        syscall(SYS_io_submit, mContext, 1, &control);
    }

    OpenFile* const mFile;
    // io_setup demands a zero here and replaces it with the context.
    aio_context_t mContext = 0;
    iocb mControls[inFlight];
};

void Kernel_32InFlight(benchmark::State& state) {
    OpenFile file("Kernel", FILEIO_OPEN_ACCESS_UNBUFFERED, state.range(0));
    // An unbuffered open is refused on some file systems; the benchmark is then skipped and not
    // counted as slow.
    if (file.handle == nullptr) {
        state.SkipWithError("no unbuffered files here");
        return;
    }
    // Both use the same 32 buffers, but never at once, since each Run returns only when all its
    // reads have arrived.
    QueuedReads queued(&file);
    PlainReads plain(&file);
    // 8 MiB in small reads, or 64 MiB in large ones, which is once through the whole file.
    const int count = file.size == small ? 2048 : 64;
    SideBySide(
        state, [&] { return queued.Run(count); }, [&] { return plain.Run(count); },
        file.size == large ? largeGoal : 0.9);
}
BENCHMARK(Kernel_32InFlight)->Arg(small)->Arg(large)->MinTime(2)->UseManualTime();

}  // namespace
