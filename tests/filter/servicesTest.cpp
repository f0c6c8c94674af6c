#include <fcntl.h>
#include <gtest/gtest.h>
#include <scsi/sg.h>
#include <sys/eventfd.h>
#include <sys/mount.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "filter/filtLibInt.h"
#include "filter/heap.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "kso/kso.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernelCalls.h"
#include "support/action.h"
#include "support/logCapture.h"
#include "support/simulatedKernel.h"
#include "support/syscallHost.h"
#include "support/tempDir.h"
#include "system/mlbStatus.h"
#include "thread/mxUser.h"
#include "thread/vThread.h"
#include "thread/worker.h"

namespace {

TEST(DulseStatus, HasTexts) {
    EXPECT_STREQ(FiltLib_ErrorToString(DULSE_STUN_REQUIRED), "Stun required");
    EXPECT_STREQ(FiltLib_ErrorToMsgString(DULSE_NO_MEMORY),
                 "@&!*@*@(msg.iofilter.noMemory)Memory allocation failed");
    // 33 is the last known status, as the FiltLibCheckedStatus rows below show. For 34 the text
    // lookup ends the process, while FiltLibCheckedStatus turns the same number into
    // DULSE_FAILURE, so a foreign number has to go through the latter first.
    EXPECT_DEATH(FiltLib_ErrorToString(static_cast<DulseStatus>(34)), "NOT_REACHED");
}

TEST(DulseStatus, IsMadeOfOtherResults) {
    const auto aioMgr = [](AIOMgrError type, uint32_t code) {
        return FiltLibAIOMgrErrorToDULSEStatus(AIOMgr_MakeError(type, code));
    };
    const auto object = [](ObjLibError type, uint64_t code) {
        return FiltLibObjLibErrorToDULSEStatus(ObjLib_MakeError(type, code));
    };
    // Disk errors are packed by hand in the table: the kind sits in the low bits and the detail
    // starts at a bit that depends on the kind. It is bit 8 for a filter or object status, 12 for
    // a file error and 16 for an errno, so EIO (5) adds 0x50000.
    const auto disk = FiltLibDiskLibErrorToDULSEStatus;
    const struct {
        DulseStatus status;
        DulseStatus expected;
    } cases[] = {
        {FiltLibErrnoToDULSEStatus(ERANGE), DULSE_OUT_OF_RANGE},
        {FiltLibErrnoToDULSEStatus(ETIMEDOUT), DULSE_TIMEOUT},
        {FiltLibErrnoToDULSEStatus(ECONNREFUSED), DULSE_FAILURE},
        {aioMgr(AIOMGR_ASYNC, 0), DULSE_ASYNC},
        {aioMgr(AIOMGR_FILEIO, FILEIO_QUOTA_EXCEEDED), DULSE_NO_SPACE},
        {aioMgr(AIOMGR_FILEIO, FILEIO_NOT_IMPLEMENTED), DULSE_FAILURE},
        {aioMgr(200, 0), DULSE_FAILURE},
        {object(OBJLIB_CANCELLED, 0), DULSE_CANCELLED},
        {object(OBJLIB_AIOMGR, AIOMgr_MakeError(AIOMGR_ERRNO, EBUSY)), DULSE_BUSY},
        {object(OBJLIB_FIRST_DYNAMIC + 3, 7), DULSE_FAILURE},  // of a plug-in's back end
        {disk(DISKLIB_FILEIO | FILEIO_LOCK_FAILED << 12), DULSE_BUSY},
        {disk(DISKLIB_SYSTEM | EIO << 16), DULSE_IO_ERROR},
        {disk(DISKLIB_FILTLIB | DULSE_FILTER_FAILURE << 8), DULSE_FILTER_FAILURE},
        {disk(DISKLIB_FILTLIB | 77 << 8), DULSE_FAILURE},
        {disk(DISKLIB_OBJLIB | OBJLIB_NO_PERMISSION << 8), DULSE_NO_ACCESS},
        {disk(DISKLIB_DIRTY), DULSE_FAILURE},
        {FiltLibZandorStatusToDULSEStatus(POLL_LIMIT_REACHED), DULSE_NO_RESOURCES},
        {FiltLibDiskMLBToDULSECompletionStatus(MLB_GARN_ABORTED), DULSE_IO_ABORTED},
        {FiltLibDiskMLBToDULSECompletionStatus(mlbGenericStatus), DULSE_FAILURE},
        {FiltLibCheckedStatus(33), DULSE_STUN_REQUIRED},
        {FiltLibCheckedStatus(34), DULSE_FAILURE},
    };
    for (const auto& entry : cases) {
        // The rows have no names, so a failure prints the row's index, counted from 0.
        EXPECT_EQ(entry.status, entry.expected) << &entry - cases;
    }
}

// The test's thread runs the poll loop.
class FilterServices : public testing::Test {
protected:
    // The loop must exist before a service registers with it. Destructors of derived fixtures run
    // before this class's, so they can still release contexts while the loop is there.
    FilterServices() {
        Poll_InitDefault();
    }
    ~FilterServices() override {
        Poll_Exit();
    }

    // With a timeout of 0 the turn handles what is ready and does not wait.
    static void Turn(int32_t timeoutUs = 0) {
        Poll_LoopTimeout(false, nullptr, 0, timeoutUs);
    }
    // Gives up after 1000 turns of at most 10 ms, roughly ten seconds. The condition may do work
    // of its own, as the bulk test does with Deliver, and is evaluated once more at the end. A
    // failed ASSERT leaves this helper but not the calling test.
    static void TurnUntil(const std::function<bool()>& condition) {
        for (int i = 0; i < 1000 && !condition(); i++) {
            Turn(10000);
        }
        ASSERT_TRUE(condition());
    }

    // The tests compare its address and nothing else, so it needs no contents.
    FiltLibDiskFilter filter{};
};

TEST_F(FilterServices, CallbacksRunForTheirFilterUntilTheyAreRemoved) {
    // The counter starts at 1 and nobody reads it, so the descriptor stays readable throughout. A
    // callback that remained registered would therefore run again on the second turn.
    const int event = eventfd(1, 0);
    // Slot 0 is the poll callback; slots 1 to 5 are timers with an interval too long to fire
    // during the test.
    DULSE_PollHandle handles[6];
    int runs = 0;
    FiltLibDiskFilter* runsFor = nullptr;
    Action more;
    Action once = [&] {
        runs++;
        runsFor = FiltLibTraceGetCurrentFilter();
        // The table grows while one of it runs.
        for (int i = 1; i < 6; i++) {
            EXPECT_EQ(dulseTimerApiV1.Add(INT32_MAX, Act, &more, &handles[i]), DULSE_SUCCESS);
        }
        // A callback may remove itself while it runs, even after the additions above have made the
        // table grow.
        EXPECT_EQ(dulsePollApiV1.Remove(handles[0]), DULSE_SUCCESS);
    };
    {
        // This scope closes before the loop turns. The filter seen inside the callback must
        // therefore have been remembered by Add, and is unset again once the callback returns.
        const FiltLibCurrentFilter current(&filter);
        EXPECT_EQ(dulsePollApiV1.Add(event, DULSE_POLL_READ, Act, &once, &handles[0]),
                  DULSE_SUCCESS);
    }
    Turn();
    Turn();
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(runsFor, &filter);
    EXPECT_EQ(FiltLibTraceGetCurrentFilter(), nullptr);
    EXPECT_EQ(dulsePollApiV1.Remove(handles[0]), DULSE_NOT_FOUND);
    EXPECT_EQ(dulsePollApiV1.Remove(handles[1]), DULSE_NOT_FOUND);  // a timer's
    // The host may change its mind about the class of new callbacks.
    FiltLib_SetPollClassSet(2);
    // These timers were added under the earlier class set. Removal has to find them by what was
    // recorded at that time, not by the set in force now.
    for (int i = 1; i < 6; i++) {
        EXPECT_EQ(dulseTimerApiV1.Remove(handles[i]), DULSE_SUCCESS);
    }
    FiltLib_ClearPollClassSet();
    EXPECT_EQ(FiltLib_GetPollClassSet(), 1u);
    close(event);
}

TEST_F(FilterServices, RefuseWhatThePollLoopCannotDo) {
    const LogCapture log;
    DULSE_PollHandle handle;
    for (const uint32_t event : {0, 1, 6}) {
        EXPECT_EQ(dulsePollApiV1.Add(0, event, Act, nullptr, &handle), DULSE_BAD_PARAM);
    }
    // 0x80000000 is INT32_MAX + 1, the first interval that no longer fits a signed 32-bit number.
    // INT32_MAX itself is accepted in the test above.
    EXPECT_EQ(dulseTimerApiV1.Add(0x80000000, Act, nullptr, &handle), DULSE_BAD_PARAM);
}

TEST_F(FilterServices, TimersRunAgainAndAgain) {
    int runs = 0;
    Action count = [&] { runs++; };
    DULSE_PollHandle handle;
    EXPECT_EQ(dulseTimerApiV1.Add(100, Act, &count, &handle), DULSE_SUCCESS);
    // One Add leads to three runs or more: a timer stays registered until Remove. The extra turn
    // further down would raise the count if it were still there.
    TurnUntil([&] { return runs >= 3; });
    EXPECT_EQ(dulseTimerApiV1.Remove(handle), DULSE_SUCCESS);
    const int before = runs;
    Turn(1000);
    EXPECT_EQ(runs, before);
}

TEST_F(FilterServices, WorkRunsForTheFilterInThePool) {
    ASSERT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
    WorkerGroup* group = dulseWorkApiV1.AllocateGroup(2);
    // Atomic because a thread of the pool writes it while the test's thread reads it.
    std::atomic<FiltLibDiskFilter*> runsFor = nullptr;
    Action work = [&] { runsFor = FiltLibTraceGetCurrentFilter(); };
    {
        // The scope may end before the pool picks up the work, so Queue has to note the current
        // filter for the later run.
        const FiltLibCurrentFilter current(&filter);
        EXPECT_EQ(dulseWorkApiV1.Queue(group, Act, &work), DULSE_SUCCESS);
    }
    dulseWorkApiV1.WaitForGroup(group);
    EXPECT_EQ(runsFor, &filter);
    std::atomic<bool> isDone = false;
    Action slowWork = [&] {
        usleep(10000);
        isDone = true;
    };
    EXPECT_EQ(dulseWorkApiV1.Queue(group, Act, &slowWork), DULSE_SUCCESS);
    // FreeGroup waits for queued work. The work sleeps for 10 ms first, so a return without
    // waiting would find isDone still false, and the work would go on using locals of this test.
    dulseWorkApiV1.FreeGroup(group);
    EXPECT_TRUE(isDone);
    Worker_Exit();
}

TEST(FilterQueue, GivesTheLastElementFirst) {
    FiltLibQueue queue;
    FiltLibQueueInit(&queue);
    void* first = nullptr;
    void* second = nullptr;
    FiltLibQueueEnqueue(&queue, &first);
    FiltLibQueueEnqueue(&queue, &second);
    // Last in, first out, despite the queue's name. Dequeue returns the very address that was
    // enqueued, and nullptr once the queue is empty.
    EXPECT_EQ(FiltLibQueueDequeue(&queue), &second);
    EXPECT_EQ(FiltLibQueueDequeue(&queue), &first);
    EXPECT_EQ(FiltLibQueueDequeue(&queue), nullptr);
}

// A filter's memory.
class TestHeap {
public:
    ~TestHeap() {
        Heap_Destroy(mHeap);
    }
    // Lets a TestHeap be passed wherever the services take a Heap*. The heap goes away with this
    // object, so whatever was allocated from it must be released earlier.
    operator Heap*() const {
        return mHeap;
    }

private:
    Heap* const mHeap = Heap_Create("test", 0, 1 << 20, nullptr, nullptr);
};

// --- Files

constexpr auto unanswered = static_cast<DulseStatus>(99);

struct AioRequest : DULSE_AioRequest {
    AioRequest(uint32_t which, int file, uint64_t start, void* data, uint64_t size)
        : DULSE_AioRequest{} {
        operation = which;
        descriptor = file;
        offset = start;
        length = size;
        buffer = data;
        // Requests that keep this value still succeed, as the reads and the bulk writes below
        // show. The write that wants RWF_DSYNC sets its own flags.
        flags = UINT32_MAX;
        // The lambda captures nothing, so it converts to the plain function pointer the library
        // calls. It finds its request through the data pointer set below.
        completion = [](void* request, DulseStatus status) {
            static_cast<AioRequest*>(request)->status = status;
            static_cast<AioRequest*>(request)->answers++;
        };
        // Qualified because the parameter named data hides the member. The pointer refers to this
        // very object, so a copy of the request must have it set anew.
        DULSE_AioRequest::data = this;
    }
    // The initial 99 lies beyond the known statuses, so a request that was not answered can't be
    // mistaken for one that was.
    DulseStatus status = unanswered;
    // A count rather than a flag, so that a request completed twice is noticed.
    int answers = 0;
};

class FilterAio : public FilterServices {
protected:
    ~FilterAio() override {
        // The context goes before the descriptor its requests use, and before the heap it was made
        // from, which is a member and so outlives this body.
        dulseAioApiV1.Destroy(context);
        close(file);
    }

    // With a descriptor of the test's, which then delivers by itself.
    void Create(int eventFd = -1) {
        // With -1 the flag stays clear and completions arrive through turns of the poll loop. With
        // a descriptor of its own, a test has to call Deliver to get them.
        const DULSE_AioParams params = {heap, eventFd == -1 ? 0 : DULSE_AIO_OWN_EVENTFD, eventFd};
        ASSERT_EQ(dulseAioApiV1.Create(&params, &context), DULSE_SUCCESS);
    }

    TempDir folder;
    // Relies on folder being declared above it, since members are initialized in that order.
    const int file = open((folder / "file").c_str(), O_RDWR | O_CREAT, 0600);
    const TestHeap heap;
    FiltLibAioContext* context = nullptr;
};

TEST_F(FilterAio, ReadsAndWritesFiles) {
    Create();
    std::string data(4096, 'd');
    char first[1000] = {};
    char rest[3096] = {};
    iovec vectors[] = {{first, sizeof first}, {rest, sizeof rest}};
    AioRequest write(DULSE_AIO_WRITE, file, 0, data.data(), data.size());
    write.flags = RWF_DSYNC;
    DULSE_AioRequest* requests[4] = {&write};
    uint32_t submitted;
    EXPECT_EQ(dulseAioApiV1.Submit(context, requests, 1, &submitted), DULSE_SUCCESS);
    TurnUntil([&] { return write.answers == 1; });
    EXPECT_EQ(write.status, DULSE_SUCCESS);

    // For a vectored request the length counts vectors, not bytes: 2 here, which together cover
    // 1000 + 3096 = 4096 bytes.
    AioRequest read(DULSE_AIO_READV, file, 0, vectors, 2);
    // The file has 4096 bytes, so from 4000 just 96 of the 100 can be read. Such a short read is
    // reported as DULSE_OUT_OF_RANGE, while the read of length 0 below succeeds. These requests
    // share the buffer rest, which does no harm as the file holds the same letter throughout.
    AioRequest tooFar(DULSE_AIO_READ, file, 4000, rest, 100);
    AioRequest closed(DULSE_AIO_READ, -1, 0, rest, 100);
    AioRequest last(DULSE_AIO_READ, file, 0, rest, 0);
    requests[0] = &read;
    // The bad descriptor is second in the batch on purpose: the two requests behind it must still
    // be submitted, and its failure comes through its completion, not from Submit.
    requests[1] = &closed;
    requests[2] = &tooFar;
    requests[3] = &last;
    EXPECT_EQ(dulseAioApiV1.Submit(context, requests, 4, &submitted), DULSE_SUCCESS);
    EXPECT_EQ(submitted, 4u);
    TurnUntil([&] { return read.answers + closed.answers + tooFar.answers + last.answers == 4; });
    EXPECT_EQ(read.status, DULSE_SUCCESS);
    EXPECT_EQ(std::string(first, sizeof first) + std::string(rest, sizeof rest), data);
    EXPECT_EQ(closed.status, DULSE_FAILURE);
    EXPECT_EQ(tooFar.status, DULSE_OUT_OF_RANGE);
    EXPECT_EQ(last.status, DULSE_SUCCESS);
}

TEST_F(FilterAio, RefusesAllOfABadBatch) {
    const int event = eventfd(0, EFD_NONBLOCK);
    Create(event);
    char byte = 0;
    AioRequest good(DULSE_AIO_WRITE, file, 0, &byte, 1);
    AioRequest unknown(4, file, 0, &byte, 1);
    AioRequest mute(DULSE_AIO_READ, file, 0, &byte, 1);
    mute.completion = nullptr;
    for (AioRequest* bad : {&unknown, &mute}) {
        // The good request stands first, so this shows that the batch is checked as a whole before
        // a part of it is started.
        DULSE_AioRequest* requests[] = {&good, bad};
        EXPECT_EQ(dulseAioApiV1.Submit(context, requests, 2, nullptr), DULSE_BAD_PARAM);
    }
    // Gives the good write a chance to answer, had it been started after all.
    dulseAioApiV1.Deliver(context, 10);
    EXPECT_EQ(good.answers, 0);
    // Claiming a descriptor of one's own without giving a valid one is refused.
    const DULSE_AioParams none = {heap, DULSE_AIO_OWN_EVENTFD, -1};
    FiltLibAioContext* other;
    EXPECT_EQ(dulseAioApiV1.Create(&none, &other), DULSE_BAD_PARAM);
    close(event);
}

TEST_F(FilterAio, CancelsWhatTheKernelDoesNotHave) {
    const int event = eventfd(0, EFD_NONBLOCK);
    Create(event);
    char byte = 0;
    AioRequest refused(DULSE_AIO_READ, -1, 0, &byte, 1);
    AioRequest underWay(DULSE_AIO_WRITE, file, 0, &byte, 1);
    DULSE_AioRequest* requests[] = {&refused, &underWay};
    DulseStatus status = unanswered;
    EXPECT_EQ(dulseAioApiV1.Cancel(context, &underWay, &status), DULSE_NOT_FOUND);
    EXPECT_EQ(dulseAioApiV1.Submit(context, requests, 2, nullptr), DULSE_SUCCESS);
    // The kernel turned this read down, so its failure waits in the context to be delivered.
    // Cancel takes it from there: it hands over the status, and the completion does not run, as
    // the check of refused.answers confirms.
    EXPECT_EQ(dulseAioApiV1.Cancel(context, &refused, &status), DULSE_SUCCESS);
    EXPECT_EQ(status, DULSE_FAILURE);
    // The write is already with the kernel. DULSE_ASYNC tells the caller that the completion will
    // still come, so the request must stay alive until then.
    EXPECT_EQ(dulseAioApiV1.Cancel(context, &underWay, &status), DULSE_ASYNC);
    while (underWay.answers == 0) {
        dulseAioApiV1.Deliver(context, 2);
    }
    EXPECT_EQ(dulseAioApiV1.Cancel(context, &underWay, &status), DULSE_NOT_FOUND);
    EXPECT_EQ(refused.answers, 0);
    close(event);
}

TEST_F(FilterAio, TakesMoreThanTheKernelDoes) {
    const int event = eventfd(0, EFD_NONBLOCK);
    Create(event);
    constexpr uint32_t count = 50000;
    char byte = 0;
    std::vector<AioRequest> all(count, AioRequest(DULSE_AIO_WRITE, file, 0, &byte, 1));
    std::vector<DULSE_AioRequest*> requests;
    for (AioRequest& request : all) {
        // The vector's elements are copies of one temporary, whose data pointer they inherited.
        // Without this line the completions would write to that temporary, which is gone. The
        // addresses stay valid because the vector is not resized afterwards.
        request.data = &request;
        requests.push_back(&request);
    }
    const auto isAnswered = [&](int answers) {
        return std::ranges::all_of(all, [&](const AioRequest& request) {
            return request.answers == answers && request.status == DULSE_SUCCESS;
        });
    };
    // Some callers come again with the rest...
    uint32_t submitted;
    ASSERT_EQ(dulseAioApiV1.Submit(context, requests.data(), count, &submitted), DULSE_SUCCESS);
    // When the caller asks for the number submitted, Submit may take just the beginning of the
    // batch and still report success. The rest remains the caller's, which is why the last request
    // is unknown to Cancel.
    EXPECT_LT(submitted, count);
    DulseStatus status;
    EXPECT_EQ(dulseAioApiV1.Cancel(context, requests.back(), &status), DULSE_NOT_FOUND);
    for (uint32_t done = submitted; done < count; done += submitted) {
        // Delivering first makes room for the next part. If 1000 had been taken so far, the next
        // call would start at request 1000 with 49000 left.
        dulseAioApiV1.Deliver(context, count);
        ASSERT_EQ(dulseAioApiV1.Submit(context, requests.data() + done, count - done, &submitted),
                  DULSE_SUCCESS);
    }
    TurnUntil([&] {
        dulseAioApiV1.Deliver(context, count);
        return isAnswered(1);
    });
    // ... others rely on a single call.
    ASSERT_EQ(dulseAioApiV1.Submit(context, requests.data(), count, nullptr), DULSE_SUCCESS);
    // With nullptr there is no way to report a partial batch, so the library has to keep what the
    // kernel has no room for and send it later. The requests are the same ones as before, hence
    // two answers each.
    TurnUntil([&] {
        dulseAioApiV1.Deliver(context, count);
        return isAnswered(2);
    });
    close(event);
}

// --- The hypervisor's kernel

TEST(FilterKernel, HearsOfFiltersOutOfWork) {
    LogCapture log;
    // No kernel answers yet: the report fails but is still logged, and the two crossfd calls have
    // error codes of their own.
    EXPECT_EQ(dulseFailureApiV1.Report("f", "r"), DULSE_FAILURE);
    EXPECT_TRUE(log.has("f has stopped functioning due to an unrecoverable error. Reason: r."));
    EXPECT_EQ(dulseCrossfdApiV1.Create(1, 2, 3), DULSE_NO_RESOURCES);
    EXPECT_EQ(dulseCrossfdApiV1.Take(1, 2, 3), DULSE_BAD_PARAM);

    // Captured by reference, so the test can change the kernel's reply to the event between two
    // reports.
    uint32_t answer = MLB_OK;
    std::string event;
    const SyscallHost host([&](uint32_t number, const uint64_t* a) -> uint32_t {
        if (number == SYSCALL_GET_API_CHECKSUM) {
            *ArgumentAt<uint32_t>(a[0]) = kernelApiChecksum;
        } else if (number == KSO_SYSCALL_SET) {
            EXPECT_EQ(a[0], KSO_NODE_iofilters_statusDisabledEvent);
            const auto* block = ArgumentAt<KsoSetBlock>(a[5]);
            event.assign(static_cast<const char*>(block->input), block->inputLength);
            return answer;
        } else if (number == SYSCALL_CROSS_FD_SHARE) {
            // 1 + 2 + 3 = 6, so MLB_EXISTS comes back just when the three arguments have arrived.
            return a[0] + a[1] + a[2] == 6 ? MLB_EXISTS : MLB_FAILURE;
        }
        return MLB_OK;
    });
    EXPECT_EQ(dulseFailureApiV1.Report(std::string(70, 'f').c_str(), "reason"), DULSE_SUCCESS);
    ASSERT_EQ(event.size(), 508u);
    // The name has a field of 64 bytes: 70 letters are cut to 63 and a terminator, and the reason
    // starts at byte 64. The block has 508 bytes however short the texts are.
    EXPECT_EQ(event.substr(0, 71), std::string(63, 'f') + '\0' + "reason" + '\0');
    answer = MLB_NOT_FOUND;
    EXPECT_EQ(dulseFailureApiV1.Report("f", "r"), DULSE_FAILURE);
    EXPECT_TRUE(log.has("brackd not running?"));
    EXPECT_EQ(dulseCrossfdApiV1.Share(1, 2, 3), DULSE_ALREADY_EXISTS);
}

// A disk of the hypervisor's, whose commands the test ends.
class FilterScsi : public FilterServices {
protected:
    void SetUp() override {
        // The empty file system hides the real /dev, so a directory of disks can be put there. The
        // mount is tried only if the simulated kernel is available, and isMounted is set after it
        // worked, so the destructor undoes no mount that wasn't made here.
        if (!SimulatedKernel::Available() || mount("none", "/dev", "tmpfs", 0, nullptr) != 0) {
            GTEST_SKIP() << "needs the rights to mount";
        }
        isMounted = true;
        std::filesystem::create_directory_symlink(folder.path(), "/dev/disks");
        // An ordinary empty file is enough to be opened as the disk, because the commands go to
        // Take and don't reach it.
        WriteFile(folder / "disk", "");
        ASSERT_EQ(dulseScsiApiV1.Open(heap, "disk", &device), DULSE_SUCCESS);
    }
    ~FilterScsi() override {
        if (isMounted) {
            // Detaching works even if something below /dev is still open.
            umount2("/dev", MNT_DETACH);
        }
    }

    struct Command : DULSE_ScsiCommand {
        explicit Command(uint8_t size = 6) : DULSE_ScsiCommand{} {
            // Static because the command stores a pointer to it. A test passes a size of 17, one
            // more than this block has, to be refused.
            static const uint8_t block[16] = {0x12};
            completion = [](void* command, DulseStatus status) {
                static_cast<Command*>(command)->status = status;
                static_cast<Command*>(command)->answers++;
            };
            data = this;
            length = 100;
            flags = 2;
            command = block;
            commandLength = size;
            sense = senseData;
            senseLength = sizeof senseData;
        }
        DulseStatus status = unanswered;
        int answers = 0;
        uint8_t senseData[18] = {};
    };

    // What the host has.
    static inline std::vector<sg_io_hdr*> taken;
    // The errno with which Take refuses, or 0 to accept. Take is a plain function in a table, so
    // this and the list above are static and outlive a test: each test has to end its commands and
    // reset this.
    static inline int refusal;
    static int Take(int, uint32_t command, void* argument) {
        EXPECT_EQ(command, IOCTLCMD_SCSI);
        auto* header = static_cast<sg_io_hdr*>(argument);
        if (refusal != 0) {
            errno = refusal;
            return -1;
        }
        // Nobody passes a count: the headers lie in a row and the one flagged 0x10 is the last.
        // Without that flag the loop would run past the batch.
        for (;; header++) {
            EXPECT_EQ(header->interface_id, 'V');
            EXPECT_EQ(header->dxfer_direction, SG_DXFER_FROM_DEV);
            header->info = 1;
            // The header still belongs to the library and must remain valid until End has filled
            // it in.
            taken.push_back(header);
            if ((header->flags & 0x10) != 0) {
                return 0;
            }
        }
    }
    static void End(uint8_t status, uint16_t hostStatus = 0, int residual = 40) {
        sg_io_hdr* header = taken.front();
        taken.erase(taken.begin());
        // Copied out beforehand, because once info is 3 the library may finish the command on
        // another thread and reuse the header. For the same reason that store comes after the
        // results, and the header isn't touched after it.
        const int eventFd = header->pack_id;
        header->status = status;
        header->host_status = hostStatus;
        header->resid = residual;
        header->sbp[0] = status;
        std::atomic_ref(header->info).store(3);
        eventfd_write(eventFd, 1);
    }

    static constexpr KernelInterface table = {.Ioctl = Take};
    const TestHeap heap;  // made before the host, which would be asked for its pages
    HypervisorHost host{&table};
    TempDir folder;
    bool isMounted = false;
    FiltLibScsiDevice* device = nullptr;
};

TEST_F(FilterScsi, SendsCommandsUpToTheFirstBadOne) {
    Command good, bad(17), behind;
    DULSE_ScsiCommand* commands[] = {&good, &bad, &behind};
    uint32_t accepted;
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands, 3, &accepted), DULSE_BAD_PARAM);
    // The first command goes out, the second is refused and the third isn't tried. The caller
    // learns from accepted where to resume, even though the call as a whole reports an error.
    EXPECT_EQ(accepted, 1u);
    ASSERT_EQ(taken.size(), 1u);
    Turn();
    EXPECT_EQ(good.answers, 0);
    End(0);
    Turn();
    EXPECT_EQ(good.status, DULSE_SUCCESS);
    // Length less residual: 100 - 40 = 60.
    EXPECT_EQ(good.transferred, 60u);
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands + 1, 2, &accepted), DULSE_BAD_PARAM);
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands, 0, &accepted), DULSE_SUCCESS);
    EXPECT_EQ(accepted, 0u);
    EXPECT_EQ(good.answers + bad.answers + behind.answers, 1);

    FiltLibScsiDevice* other;
    // The name has to be a plain one. A path is refused as a parameter, whereas a plain name
    // without a file is merely not found.
    EXPECT_EQ(dulseScsiApiV1.Open(heap, "../disk", &other), DULSE_BAD_PARAM);
    EXPECT_EQ(dulseScsiApiV1.Open(heap, "missing", &other), DULSE_NOT_FOUND);
    EXPECT_EQ(dulseScsiApiV1.Close(device), DULSE_SUCCESS);
}

TEST_F(FilterScsi, TellsWhatFailed) {
    Command refused, checked, lost;
    DULSE_ScsiCommand* commands[] = {&checked, &lost};
    uint32_t accepted;
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands, 2, &accepted), DULSE_SUCCESS);
    End(2);
    Turn();
    EXPECT_EQ(checked.status, DULSE_FAILURE);
    EXPECT_EQ(checked.scsiStatus, 2);
    // End wrote the status into the first sense byte, so finding 2 here shows that sense data gets
    // back to the caller's buffer.
    EXPECT_EQ(checked.senseData[0], 2);
    EXPECT_EQ(lost.answers, 0);
    // The disk's status is 0, yet the host status alone makes the command fail.
    End(0, 1);  // it never reached the disk
    Turn();
    EXPECT_EQ(lost.status, DULSE_FAILURE);

    refusal = EBUSY;
    commands[0] = &refused;
    // A refusal by the kernel doesn't show in Send: the command counts as accepted, and its error
    // arrives through the completion on the next turn. Callers thus have one place to handle
    // failures.
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands, 1, &accepted), DULSE_SUCCESS);
    refusal = 0;
    EXPECT_EQ(accepted, 1u);
    EXPECT_EQ(refused.answers, 0);
    Turn();
    EXPECT_EQ(refused.status, DULSE_BUSY);
    EXPECT_EQ(checked.answers, 1);
    EXPECT_EQ(dulseScsiApiV1.Close(device), DULSE_SUCCESS);
}

TEST_F(FilterScsi, ClosesWhenTheCommandsHaveEnded) {
    Command first, second;
    DULSE_ScsiCommand* commands[] = {&first, &second};
    uint32_t accepted;
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands, 1, &accepted), DULSE_SUCCESS);
    EXPECT_EQ(dulseScsiApiV1.Send(device, commands + 1, 1, &accepted), DULSE_SUCCESS);
    // Ends the commands while the main thread waits in Close. The list needs no lock, as both
    // Sends are over before this thread starts.
    std::thread disk([] {
        usleep(10000);
        End(0, 0, 101);
        usleep(10000);
        End(0, 0, -1);
    });
    // Close runs the outstanding completions itself; the loop isn't turned between here and the
    // checks.
    EXPECT_EQ(dulseScsiApiV1.Close(device), DULSE_SUCCESS);
    EXPECT_EQ(first.status, DULSE_SUCCESS);
    EXPECT_EQ(second.status, DULSE_SUCCESS);
    // The residual is kept within the length: 101 of 100 left over counts as nothing transferred,
    // and -1 as the full 100.
    EXPECT_EQ(first.transferred, 0u);
    EXPECT_EQ(second.transferred, 100u);
    disk.join();
    // A turn after Close must not come upon anything left of the device.
    Turn();
}

// --- Cache files

class FilterCacheFiles : public testing::Test {
protected:
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "needs the rights to mount";
        }
        kernel = std::make_unique<SimulatedKernel>();
        // Blocks of 1 MiB are also the unit in which the tests below give sizes and read free
        // space.
        kernel->fileBlockSize = 1 << 20;
        kernel->sysInfo = [this](uint32_t number, const uint64_t* a) -> uint32_t {
            if (number == KSO_SYSCALL_GET_INSTANCE_LIST) {
                KSO_ParamList list = {
                    static_cast<KSO_ParamListHeader*>(ArgumentAt<KsoListBlock>(a[5])->buffer)};
                for (const std::string& volume : volumes) {
                    KSO_ParamListAddString(&list, volume.c_str());
                }
            } else if (number == KSO_SYSCALL_GET) {
                KSO_ParamList arguments = {ArgumentAt<KSO_ParamListHeader>(a[3])};
                const char* volume;
                KSO_ParamListGetString(&arguments, 0, &volume);
                auto* info = static_cast<char*>(ArgumentAt<KsoGetBlock>(a[5])->output);
                memset(info, 0, 1455);
                // Such a volume is listed but can no longer be queried, as if it had vanished in
                // between.
                if (strcmp(volume, "gone") == 0) {
                    return MLB_NOT_FOUND;
                }
                // A plain volume gets just the first byte of the flash type and zeros for the
                // others, so a comparison of less than the four bytes would take it for flash.
                memcpy(info + 14, &kernelFlashFileSystem, strcmp(volume, "plain") == 0 ? 1 : 4);
                strcpy(info + 42, volume);
            }
            return MLB_OK;
        };
        kernel->deviceIoctl = [this](const std::string& path, uint32_t command, void* argument) {
            switch (command) {
                case IOCTLCMD_GARN_GET_UNMAP_GRANULARITY:
                    // Files other than thin.cf report that they can't be unmapped.
                    static_cast<uint8_t*>(argument)[21] = path.ends_with("thin.cf") ? 1 : 0;
                    return 0;
                case IOCTLCMD_GARN_BLOCK_UNMAP:
                    // Reports as many blocks unmapped as were asked for, so any smaller total
                    // comes from the library's own limits.
                    memcpy(static_cast<char*>(argument) + 16, static_cast<char*>(argument) + 8, 4);
                    return 0;
                case IOCTLCMD_GARN_GET_FREE_SPACE:
                    *static_cast<uint64_t*>(argument) = (7 << 20) + 5;
                    return 0;
                case IOCTLCMD_GARN_ALLOW_LENGTH_CHANGE:
                    return lengthError;
                default:
                    return ENOTTY;
            }
        };
    }

    const TestHeap heap;
    const LogCapture log;
    std::unique_ptr<SimulatedKernel> kernel;
    std::vector<std::string> volumes;
    int lengthError = 0;
};

TEST_F(FilterCacheFiles, NeedAFlashVolume) {
    volumes = {"plain"};
    const DULSE_CacheFileCreateParams params = {"a", 1, 0};
    uint32_t blockSize;
    uint64_t space;
    // Without a flash volume the calls don't agree on one status: some answer DULSE_FAILURE,
    // others DULSE_NOT_FOUND.
    EXPECT_FALSE(dulseCacheFileApiV1.IsVolumePresent());
    EXPECT_EQ(dulseCacheFileApiV1.Create(&params), DULSE_FAILURE);
    EXPECT_EQ(dulseCacheFileApiV1.Delete("a"), DULSE_NOT_FOUND);
    EXPECT_EQ(dulseCacheFileApiV1.GetBlockSize(&blockSize), DULSE_NOT_FOUND);
    EXPECT_EQ(dulseCacheFileApiV1.GetFreeSpace(&space), DULSE_FAILURE);
}

TEST_F(FilterCacheFiles, LiveOnTheFlashVolume) {
    const std::string folder = kernel->AddVolume("flash", "TRELM") + "/.dulse/";
    // The flash volume comes last, so the search has to get past one of the wrong type and one
    // that can't be queried.
    volumes = {"plain", "gone", "flash"};
    EXPECT_TRUE(dulseCacheFileApiV1.IsVolumePresent());
    uint32_t blockSize = 0;
    uint64_t space = 0;
    EXPECT_EQ(dulseCacheFileApiV1.GetBlockSize(&blockSize), DULSE_SUCCESS);
    EXPECT_EQ(blockSize, 1u << 20);
    EXPECT_EQ(dulseCacheFileApiV1.GetFreeSpace(&space), DULSE_SUCCESS);
    // The handler reports 7 MiB and 5 bytes; what doesn't fill a block is dropped.
    EXPECT_EQ(space, 7u);

    const std::string longest(125, 'n');
    // Sizes are in MiB, and 125 characters is the longest name accepted. The huge one would need
    // 2^44 * 2^20 = 2^64 bytes, which wraps to 0 in 64 bits, so it must be refused before a file
    // is made.
    const struct {
        std::string name;
        uint64_t size;
        DulseStatus status;
    } cases[] = {
        {"thin", 40, DULSE_SUCCESS},
        {"thin", 1, DULSE_ALREADY_EXISTS},
        {"full", 2, DULSE_SUCCESS},
        {longest, 1, DULSE_SUCCESS},
        {longest + "n", 1, DULSE_FAILURE},
        {"../a", 1, DULSE_FAILURE},
        {"huge", uint64_t{1} << 44, DULSE_BAD_PARAM},
    };
    for (const auto& entry : cases) {
        const DULSE_CacheFileCreateParams params = {entry.name.c_str(), entry.size, 0};
        EXPECT_EQ(dulseCacheFileApiV1.Create(&params), entry.status) << entry.name;
    }
    EXPECT_EQ(std::filesystem::file_size(folder + "thin.cf"), 40u << 20);
    EXPECT_FALSE(std::filesystem::exists(folder + "huge.cf"));

    FLCacheFile* file;
    int32_t descriptor = -1;
    uint64_t unmapped = 0;
    ASSERT_EQ(dulseCacheFileApiV1.Open("thin", heap, &file, &descriptor), DULSE_SUCCESS);
    EXPECT_NE(fcntl(descriptor, F_GETFD), -1);
    EXPECT_EQ(dulseCacheFileApiV1.Resize("thin", 50), DULSE_BUSY);
    EXPECT_EQ(dulseCacheFileApiV1.Unmap(file, 0, 40 << 20, &unmapped), DULSE_SUCCESS);
    // One call unmaps 32 MiB at most and still succeeds, so the caller has to look at the result
    // and continue with the remaining 8.
    EXPECT_EQ(unmapped, 32u << 20);
    EXPECT_EQ(dulseCacheFileApiV1.Unmap(file, 39 << 20, 40 << 20, &unmapped), DULSE_SUCCESS);
    // The range is cut at the end of the file: from 39 of 40 MiB just one is left. Starting
    // exactly at the end, as below, is an error instead.
    EXPECT_EQ(unmapped, 1u << 20);
    EXPECT_EQ(dulseCacheFileApiV1.Unmap(file, 512, 1 << 20, &unmapped), DULSE_MISALIGNED);
    EXPECT_EQ(dulseCacheFileApiV1.Unmap(file, 40 << 20, 1 << 20, &unmapped), DULSE_BAD_PARAM);
    dulseCacheFileApiV1.Close(file);
    EXPECT_EQ(dulseCacheFileApiV1.Resize("thin", 50), DULSE_SUCCESS);
    EXPECT_EQ(std::filesystem::file_size(folder + "thin.cf"), 50u << 20);

    // A caller that doesn't need the descriptor may pass nullptr.
    ASSERT_EQ(dulseCacheFileApiV1.Open("full", heap, &file, nullptr), DULSE_SUCCESS);
    EXPECT_EQ(dulseCacheFileApiV1.Unmap(file, 0, 1 << 20, nullptr), DULSE_NOT_SUPPORTED);
    dulseCacheFileApiV1.Close(file);
    EXPECT_EQ(dulseCacheFileApiV1.Open("none", heap, &file, nullptr), DULSE_NOT_FOUND);
    lengthError = EIO;
    EXPECT_EQ(dulseCacheFileApiV1.Open("full", heap, &file, nullptr), DULSE_FAILURE);
    // Deleting works right after the failed Open, so that attempt has left nothing that keeps the
    // file busy.
    EXPECT_EQ(dulseCacheFileApiV1.Delete("full"), DULSE_SUCCESS);
    EXPECT_EQ(dulseCacheFileApiV1.Delete("full"), DULSE_NOT_FOUND);
}

}  // namespace
