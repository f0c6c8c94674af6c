// Requests on their way from the kernel through the filters and back.
#include <cerrno>
#include <thread>

#include "filteredDisk.h"
#include "platform/kernelFiltersInt.h"
#include "support/logCapture.h"
#include "system/mlbStatus.h"
#include "system/msgList.h"

namespace {

// XOR with the same byte twice gives the first byte back, so one key and one function serve both
// ways. A stored 3 becomes 3 ^ 0x5A = 0x59, and 0x59 ^ 0x5A is 3 again.
constexpr uint8_t key = 0x5A;

// Works in place on the buffers that the request points to, whatever their number and lengths.
// Whoever still needs the old content has to pass a copy.
void Crypt(DULSE_DiskIO* request) {
    for (uint32_t i = 0; i < request->numVectors; i++) {
        auto* data = static_cast<uint8_t*>(request->vectors[i].data);
        std::for_each(data, data + request->vectors[i].length, [](uint8_t& byte) { byte ^= key; });
    }
}

// Encrypt installs the callbacks, which act once a disk is opened with the filter. Reads go on
// unchanged and come back through Decrypt. A write is held back while its copy is under way, and
// CopyWritten then answers for it.
class IOPathTest : public FilteredDiskTest {
protected:
    // Writes go on as encrypted copies; what is read is decrypted on its way up.
    void Encrypt(const std::string& filter) {
        GiveHeap(filter);
        filters->On(filter + " ioStart", [this](const TestFilterCall& call) {
            auto* request = call.Get<DULSE_DiskIO>();
            // What isn't a write has no data to encrypt yet. It keeps its own buffers, and
            // returning success sends it on, so that Decrypt runs when the data is there.
            if ((request->flags & DULSE_IO_WRITE) == 0) {
                api->SetCompletion(call.handle, request, Decrypt, nullptr);
                return DULSE_SUCCESS;
            }
            // Crypt on the original would change the data of whoever sent the write, so the
            // encrypted bytes need buffers of their own.
            DULSE_DiskIO* copy = nullptr;
            const DulseStatus status = api->AllocIOWithBuffers(call.handle, heap, request, &copy);
            if (status != DULSE_SUCCESS) {
                // Without a copy the write must not go on in the clear. The original is answered
                // here with the failure, and DULSE_ASYNC says that no answer is to be taken from
                // the return value.
                api->Complete(call.handle, request, status);
                return DULSE_ASYNC;
            }
            Crypt(copy);
            // The original travels as the completion's data. This has to be set before PassOn,
            // since the copy may complete as soon as it is on its way.
            api->SetCompletion(call.handle, copy, CopyWritten, request);
            api->PassOn(call.handle, copy);
            return DULSE_ASYNC;
        });
    }
    // Returning success doesn't hide a failure from below: RequestsGoDownAndComeUpInOrder shows
    // that an earlier error stays with the request.
    static DulseStatus Decrypt(FiltLibDiskFilter*, DULSE_DiskIO* request, void*, DulseStatus) {
        Crypt(request);
        return DULSE_SUCCESS;
    }
    // Ends the original write with the status of its copy, so a failed copy makes the write fail
    // too. Being static, it has no fixture at hand and gets the API from the library.
    static DulseStatus CopyWritten(FiltLibDiskFilter* filter, DULSE_DiskIO*, void* request,
                                   DulseStatus status) {
        static_cast<const DULSE_DiskApiV1*>(FiltLib_GetApi(DULSE_DISK_API_V1))
            ->Complete(filter, static_cast<DULSE_DiskIO*>(request), status);
        return DULSE_SUCCESS;
    }
};

TEST_F(IOPathTest, AnEncryptingFilterLeavesNothingInTheClear) {
    for (const std::string filter : {"cache-29", "cache-10"}) {
        SCOPED_TRACE(filter);
        Encrypt(filter);
        ASSERT_EQ(OpenWith(filter + ",inspection-20"), DULSE_SUCCESS);
        DiskModel model(capacity, 1);
        // Sectors never written would hold plain zeros instead of 0x5A. Filling the whole disk
        // through the filter first lets the comparison below cover every byte.
        ASSERT_DISK_OK(Write(0, capacity, 0));
        model.WriteRandomly(disk, 60);
        model.ExpectEqual(disk);
        std::string expected(model.data.begin(), model.data.end());
        for (char& byte : expected) {
            byte = static_cast<char>(byte ^ key);
        }
        // Compares what is stored beneath the filters with the model's bytes, each XORed with the
        // key. Reading through the filter alone couldn't tell encryption from no encryption at
        // all.
        EXPECT_TRUE(Stored() == expected);
        EXPECT_GT(module->numOwn, 60);
        // The second opening leaves out the inspection filter and reads everything from storage
        // again, so the data depends on the encrypting filter only.
        ASSERT_EQ(OpenWith(filter), DULSE_SUCCESS);
        model.ExpectEqual(disk);
        Close();
    }
}

// From a plain disk's copy, over a snapshot of that and its copy, back to one link that grows.
TEST_F(IOPathTest, AnEncryptedDiskStaysSoAllItsLife) {
    Encrypt("cache-29");
    DiskModel model(capacity, 1);
    // No filter list is given here, so the first data is stored plain and becomes encrypted only
    // when it is cloned.
    disk = Open(path);
    model.WriteRandomly(disk, 60);
    // With a list, the copy gets those filters and the flag for a changed configuration. With
    // null, neither is set, and the copy is expected to keep the filters of its source. The lambda
    // returns nothing, as ASSERT macros require, and a failure ends just the lambda.
    const auto clone = [&](const std::string& name, const char* list) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, volume + "/" + name, capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        param.spifSpecList = list;
        param.flags |= list != nullptr ? CREATE_CHANGE_CONFIG : 0;
        ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    };
    // Given flags replace OPEN_LOCK rather than add to it, so callers repeat it. The disk that is
    // still open holds its lock and is closed first, as it may be a parent of the next one.
    const auto reopen = [&](const std::string& name, DiskLibOpenFlags flags = OPEN_LOCK) {
        Close();
        disk = Open(volume + "/" + name, flags | OPEN_PARENT);
        ASSERT_NE(disk, nullptr);
    };
    // Compares each sector of the model with the bytes at the same offset of the flat extent;
    // equal ones were stored in the clear. Sectors of zeros are let pass, because a disk allocated
    // on demand may have zeros where nothing was written.
    const auto expectEncrypted = [&](const std::string& name) {
        const std::string stored = ReadFile(volume + "/" + name);
        const std::string clear(model.data.begin(), model.data.end());
        const std::string zeros(DISKLIB_SECTOR_SIZE, '\0');
        for (size_t i = 0; i < clear.size(); i += DISKLIB_SECTOR_SIZE) {
            const std::string sector = clear.substr(i, DISKLIB_SECTOR_SIZE);
            ASSERT_TRUE(sector == zeros || stored.compare(i, DISKLIB_SECTOR_SIZE, sector) != 0)
                << name << " " << i / DISKLIB_SECTOR_SIZE;
        }
    };
    clone("base.qld", "cache-29");
    reopen("base.qld");
    model.ExpectEqual(disk);
    expectEncrypted("base-flat.qld");

    DiskLibCreateParam param = {};
    const std::string child = volume + "/child.qld";
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    reopen("child.qld");
    // These writes belong to the child, so the copy made next has to gather data from both links,
    // each encrypted.
    model.WriteRandomly(disk, 30);
    clone("copy.qld", nullptr);
    model.ExpectEqual(disk);
    reopen("copy.qld");
    model.ExpectEqual(disk);
    expectEncrypted("copy-flat.qld");

    reopen("child.qld", OPEN_LOCK | OPEN_LOCKFORNS);
    // Merges the two links, child and base. From here on base.qld by itself has to give the
    // model's data, including the 30 writes made to the child.
    ASSERT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
    model.ExpectEqual(disk);
    Close();
    const std::string base = volume + "/base.qld";
    // Growing takes a path and opens the disk itself, hence the Close before it.
    ASSERT_DISK_OK(DiskLib_Grow(base.c_str(), nullptr, capacity + 1000, false, nullptr, nullptr));
    reopen("base.qld");
    model.ExpectEqual(disk);
    expectEncrypted("base-flat.qld");
    // The sector at index capacity is the first one beyond the old end. Its value 3 has to be
    // stored as 0x59 at byte diskBytes, which shows that the added space is encrypted too.
    EXPECT_DISK_OK(Write(capacity, 1, 3));
    EXPECT_EQ(ReadFile(volume + "/base-flat.qld")[diskBytes], 3 ^ key);
}

// Many requests at once, more than the rings hold, and some that fail.
TEST_F(IOPathTest, RequestsOfManyThreadsFindTheirWay) {
    Encrypt("cache-29");
    ASSERT_EQ(OpenWith("cache-29,dataProvider-29"), DULSE_SUCCESS);
    // Gives every sector a known value before errors are switched on, which matters for the one
    // write that fails later.
    ASSERT_DISK_OK(Write(0, capacity, 0));
    // Exactly one of the 2800 single-sector writes starts at sector 13: number 13 of thread 0.
    // That is why one failure is expected in the end.
    module->interfere = [](bool, uint64_t offset) {
        return offset == 13 * DISKLIB_SECTOR_SIZE ? MLB_NO_SPACE : MLB_OK;
    };
    // Completions may run on several threads at once, so the counter has to be atomic.
    std::atomic<int> failures = 0;
    std::vector<std::thread> threads;
    for (uint8_t thread = 0; thread < 4; thread++) {
        threads.emplace_back([&, thread] {
            // Each thread fills its own 700 sectors with its number: thread 2 writes sectors 1400
            // to 2099 with the value 2. The ranges don't overlap, so the order among threads
            // doesn't matter.
            std::vector<uint8_t> data(700 * DISKLIB_SECTOR_SIZE, thread);
            for (uint64_t i = 0; i < 700; i++) {
                DiskLib_Write(
                    disk, thread * 700 + i, 1, &data[i * DISKLIB_SECTOR_SIZE],
                    [](void* count, DiskLibError error) {
                        *static_cast<std::atomic<int>*>(count) += DiskLibOk(error) ? 0 : 1;
                    },
                    &failures);
            }
            // The writes are asynchronous and use data, which ends with this function, so they
            // have to be finished first.
            DiskLib_Wait(disk);
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(failures, 1);
    module->interfere = nullptr;
    std::vector<uint8_t> data(2800 * DISKLIB_SECTOR_SIZE);
    ASSERT_DISK_OK(Read(0, 2800, data.data()));
    for (size_t i = 0; i < 2800; i++) {
        // Sector 1405 must hold 1405 / 700 = 2. Sector 13 fits as well despite its failed write:
        // thread 0 writes zeros, and the disk was filled with zeros before.
        ASSERT_EQ(data[i * DISKLIB_SECTOR_SIZE], i / 700) << i;
    }
}

TEST_F(IOPathTest, RequestsGoDownAndComeUpInOrder) {
    // Static, so that the completion can use it without a capture; only a lambda that captures
    // nothing converts to a function pointer.
    static std::string way;
    const DULSE_IOCompletionFn up = [](FiltLibDiskFilter* filter, DULSE_DiskIO*, void* data,
                                       DulseStatus status) {
        way += std::string(filter->name) + " " + std::to_string(status) + ", ";
        return data == nullptr ? DULSE_SUCCESS : *static_cast<DulseStatus*>(data);
    };
    // Without a filter's name the callback is for all of them. One set later for a named filter
    // takes its place there.
    filters->On("ioStart", [=, this](const TestFilterCall& call) {
        api->SetCompletion(call.handle, call.Get<DULSE_DiskIO>(), up, nullptr);
        return DULSE_IO_ERROR;  // only a deferred answer holds a request back
    });
    ASSERT_EQ(OpenWith("cache-29,dataProvider-10,replication-20"), DULSE_SUCCESS);
    filters->TakeCalls();
    EXPECT_DISK_OK(Read(0));
    // The order comes from the filters' classes, not from the list given to OpenWith. The first
    // request also ends the stun of opening, and unstun runs in the opposite direction to ioStart.
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 unstun, replication-20 unstun, dataProvider-10 "
              "unstun, dataProvider-10 ioStart, replication-20 ioStart, "
              "cache-29 ioStart");
    EXPECT_EQ(way, "cache-29 0, replication-20 0, dataProvider-10 0, ");

    // Who defers answers from another thread; what went wrong below stays.
    way.clear();
    std::thread answering;
    // This callback replaces the general one and sets no completion, so replication-20 is missing
    // from the way back.
    filters->On("replication-20 ioStart", [&](const TestFilterCall& call) {
        // The capture by value copies the call, since the reference is good only until the
        // callback returns. The pause makes it likely that DULSE_ASYNC is returned before the
        // answer comes.
        answering = std::thread([=, this] {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            api->PassOn(call.handle, call.Get<DULSE_DiskIO>());
        });
        return DULSE_ASYNC;
    });
    module->interfere = [](bool, uint64_t) { return MLB_NO_CONNECT; };
    EXPECT_FALSE(DiskLibOk(Read(0)));
    // A std::thread that is still joinable when destroyed ends the program, so it is joined before
    // anything else can go wrong.
    answering.join();
    module->interfere = nullptr;
    // The kernel's MLB_NO_CONNECT arrives as 19. The completion of cache-29 returns success, yet
    // dataProvider-10 still sees 19 and the read fails.
    EXPECT_EQ(way, "cache-29 19, dataProvider-10 19, ");

    // Who completes a request keeps it from those above.
    way.clear();
    filters->On("replication-20 ioStart", [&](const TestFilterCall& call) {
        api->Complete(call.handle, call.Get<DULSE_DiskIO>(), DULSE_NO_SPACE);
        return DULSE_ASYNC;
    });
    EXPECT_FALSE(DiskLibOk(Read(0)));
    // On the way down cache-29 comes after replication-20, so the request never reaches it. Just
    // dataProvider-10, which had let the request pass, hears of status 7.
    EXPECT_EQ(way, "dataProvider-10 7, ");
}

// Neither the host nor other requests suffer from a filter that answers again.
TEST_F(IOPathTest, SecondAnswersDoNothing) {
    // The first PassOn is the answer that counts. The other two refer to a request the filter has
    // already given away; if the last were heeded, writes would fail with DULSE_IO_ERROR.
    const auto answerTwice = [this](const TestFilterCall& call) {
        auto* request = call.Get<DULSE_DiskIO>();
        api->PassOn(call.handle, request);
        api->PassOn(call.handle, request);
        api->Complete(call.handle, request, DULSE_IO_ERROR);
        return DULSE_ASYNC;
    };
    // Here the return value is the second answer: success would normally send on a request that
    // has just been completed.
    const auto answerAndLetPass = [this](const TestFilterCall& call) {
        api->Complete(call.handle, call.Get<DULSE_DiskIO>(), DULSE_SUCCESS);
        return DULSE_SUCCESS;
    };
    ASSERT_EQ(OpenWith("cache-29,replication-20"), DULSE_SUCCESS);
    LogCapture log;
    filters->On("cache-29 ioStart", answerTwice);
    for (uint8_t i = 0; i < 100; i++) {
        ASSERT_DISK_OK(Write(i, 1, i));
    }
    EXPECT_TRUE(log.has("answered for a request that it doesn't have"));
    filters->On("cache-29 ioStart", answerAndLetPass);
    EXPECT_DISK_OK(Read(5));
    filters->On("cache-29 ioStart", DULSE_SUCCESS);
    uint8_t data[DISKLIB_SECTOR_SIZE];
    // Sector 99 got the value 99 in the last write, so passing a request on twice left the data
    // intact.
    EXPECT_DISK_OK(Read(99, 1, data));
    EXPECT_EQ(data[0], 99);

    // The disk may be closed by then.
    TestFilterCall last = {};
    filters->On("cache-29 ioStart", [&](const TestFilterCall& call) {
        last = call;
        return DULSE_SUCCESS;
    });
    EXPECT_DISK_OK(Read(0));
    Close();
    // The handle and request come from a read that is long over. The late answer has to be
    // recognised by its closed disk and end in a log message.
    api->Complete(last.handle, last.Get<DULSE_DiskIO>(), DULSE_SUCCESS);
    EXPECT_TRUE(log.has("a disk that is closed"));
}

TEST_F(IOPathTest, TheKernelAsksAllFilters) {
    ASSERT_EQ(OpenWith("cache-29,dataProvider-29,replication-29"), DULSE_SUCCESS);
    EXPECT_DISK_OK(Read(0));
    filters->TakeCalls();
    EXPECT_EQ(module->Ask(KERNEL_UPCALL_SPAN), MLB_NOT_SUPPORTED);
    module->Ask(KERNEL_UPCALL_RESET, 7);
    // A reset is told in the order in which requests go down, while deletedBlocks below goes the
    // other way round.
    EXPECT_EQ(filters->TakeCalls(),
              "dataProvider-29 iosReset, replication-29 iosReset, cache-29 iosReset");
    module->Ask(KERNEL_UPCALL_DELETED_BLOCKS, 7, MLB_OK);
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 deletedBlocks, replication-29 deletedBlocks, "
              "dataProvider-29 deletedBlocks");
    EXPECT_EQ(module->Ask(KERNEL_UPCALL_DELETE_BLOCKS, 7), MLB_OK);
    filters->TakeCalls();
    // The last filter asked refuses. Those that had agreed are told in reverse order that the
    // matter is over; cache-29, which refused, isn't, and the kernel gets the filter's status as
    // MLB_BUSY.
    filters->On("cache-29 deleteBlocksPrepare", DULSE_BUSY);
    EXPECT_EQ(module->Ask(KERNEL_UPCALL_DELETE_BLOCKS, 7), MLB_BUSY);
    EXPECT_EQ(filters->TakeCalls(),
              "dataProvider-29 deleteBlocksPrepare, replication-29 deleteBlocksPrepare, cache-29 "
              "deleteBlocksPrepare, replication-29 deletedBlocks, dataProvider-29 deletedBlocks");

    // A request that nobody has is no matter for the filters.
    EXPECT_EQ(module->Ask(KERNEL_UPCALL_ABORT, 5), 0);
    EXPECT_EQ(filters->TakeCalls(), "");
    static std::atomic<DULSE_DiskIO*> held;
    // A static is initialised just once, so a repeated run of the test would otherwise find the
    // pointer of the run before.
    held = nullptr;
    filters->On("replication-29 ioStart", [](const TestFilterCall& call) {
        held = call.Get<DULSE_DiskIO>();
        held.notify_all();
        return DULSE_ASYNC;
    });
    filters->On("replication-29 ioAbort", [this](const TestFilterCall& call) {
        api->Complete(call.handle, held, DULSE_IO_ABORTED);
        return DULSE_IO_ABORTED;
    });
    // The read blocks until its request is answered, which happens only through the abort, so it
    // needs a thread of its own.
    std::thread reader([this] { EXPECT_FALSE(DiskLibOk(Read(0))); });
    // Blocks while held is null. Without it the abort could come before the filter has the request
    // and would find nothing.
    held.wait(nullptr);
    EXPECT_EQ(module->Ask(KERNEL_UPCALL_ABORT, module->NumberOf(held)), 1);
    reader.join();
    // The request stopped at replication-29, so cache-29 sees neither its start nor its abort.
    EXPECT_EQ(filters->TakeCalls(),
              "dataProvider-29 ioStart, replication-29 ioStart, dataProvider-29 ioAbort, "
              "replication-29 ioAbort");
}

TEST_F(IOPathTest, StunsAddUp) {
    ASSERT_EQ(OpenWith("cache-29,dataProvider-29"), DULSE_SUCCESS);
    FiltLibContext* context = disk->filtLib;
    EXPECT_TRUE(FiltLib_FiltersStunned(context));  // until the first request
    EXPECT_DISK_OK(Read(0));
    EXPECT_FALSE(FiltLib_FiltersStunned(context));
    filters->TakeCalls();
    // Stuns are counted: two stuns and one unstun leave one, so the disk stays stunned. The
    // filters hear only of the first stun and the last unstun, and one unstun too many changes
    // nothing.
    EXPECT_EQ(FiltLib_DiskStun(context, true, nullptr, nullptr, nullptr), DULSE_SUCCESS);
    EXPECT_EQ(FiltLib_DiskStun(context, true, nullptr, nullptr, nullptr), DULSE_SUCCESS);
    FiltLib_DiskUnstun(context);
    EXPECT_TRUE(FiltLib_FiltersStunned(context));
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-29 stun, cache-29 stun");
    FiltLib_DiskUnstun(context);
    FiltLib_DiskUnstun(context);  // one too many
    EXPECT_FALSE(FiltLib_FiltersStunned(context));
    EXPECT_EQ(filters->TakeCalls(), "cache-29 unstun, dataProvider-29 unstun");

    filters->On("dataProvider-29 stun", DULSE_BUSY);
    MsgList* messages = nullptr;
    // The refusal ends the round before cache-29 is asked. The messages belong to the caller, who
    // frees them. The disk counts as stunned even so, until the next request.
    EXPECT_EQ(FiltLib_DiskStun(context, true, nullptr, nullptr, &messages), DULSE_BUSY);
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.iofilter.stun.error");
    MsgList_Free(messages);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-29 stun");
    EXPECT_TRUE(FiltLib_FiltersStunned(context));
    EXPECT_DISK_OK(Read(0));  // requests end a stun
    EXPECT_FALSE(FiltLib_FiltersStunned(context));
    EXPECT_EQ(FiltLib_DiskStun(nullptr, false, nullptr, nullptr, nullptr), DULSE_SUCCESS);
}

TEST_F(IOPathTest, OldKernelsAreLentAThread) {
    module->version = 3;
    module->busyAnswers = 3;
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    ASSERT_DISK_OK(Write(0, 100, 1));
    Close();
    // The three busy answers must have been used up, which shows that they were met and retried
    // without the write failing.
    EXPECT_LT(module->busyAnswers, 1);
    module->lendsNoThread = true;
    module->threadStatus = MLB_LIMIT_EXCEEDED;  // others serve the disk
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    EXPECT_DISK_OK(Read(0));
    // Unlike the status before, this one makes opening fail, and the attachment made by then has
    // to be undone.
    module->threadStatus = MLB_NO_MEMORY;
    EXPECT_NE(OpenWith("cache-29"), DULSE_SUCCESS);
    EXPECT_EQ(module->NumAttachments(), 0);
    EXPECT_EQ(disk, nullptr);
    // Each of the two calls is refused in turn, with the current version set again so that a
    // missing thread can't be the cause.
    for (const uint32_t call : {KERNEL_FILTMOD_ATTACH, KERNEL_FILTMOD_JOIN}) {
        module->version = KERNEL_FILTMOD_VERSION;
        kernel->interfere = [=](uint32_t number) { return number == call ? MLB_NO_MEMORY : 0; };
        EXPECT_NE(OpenWith("cache-29"), DULSE_SUCCESS);
        kernel->interfere = nullptr;
        EXPECT_EQ(module->NumAttachments(), 0);
    }
    FiltLib_SetPlatformFunctions(nullptr);  // waits for the threads
}

TEST_F(IOPathTest, TheKernelSeesWhereTimeGoes) {
    module->measures = true;
    filters->On("cache-29 ioStart", [](const TestFilterCall&) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return DULSE_SUCCESS;
    });
    filters->On("replication-29 ioStart", [this](const TestFilterCall& call) {
        api->Complete(call.handle, call.Get<DULSE_DiskIO>(), DULSE_IO_ERROR);
        return DULSE_ASYNC;
    });
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    for (int i = 0; i < 50; i++) {
        EXPECT_DISK_OK(Read(0));
    }
    const KernelFilterStatistics* statistics = module->Statistics();
    EXPECT_EQ(statistics->openClasses, 1U << FILTLIB_DISK_FILTER_CLASS_CACHE);
    // 50 reads of at least 1 ms each make 50 ms in the filter, which is more than 1'000'000 ticks
    // at any rate above 20 MHz.
    EXPECT_GT(statistics->ticks[FILTLIB_DISK_FILTER_CLASS_CACHE].value, 1'000'000);
    // The failing callback is installed already, but its filter isn't on this disk, so nothing may
    // be counted for its class yet.
    EXPECT_EQ(statistics->errors[FILTLIB_DISK_FILTER_CLASS_REPLICATION], 0);
    ASSERT_EQ(OpenWith("replication-29"), DULSE_SUCCESS);
    EXPECT_FALSE(DiskLibOk(Read(0)));
    EXPECT_EQ(module->Statistics()->errors[FILTLIB_DISK_FILTER_CLASS_REPLICATION], 1);
}

}  // namespace
