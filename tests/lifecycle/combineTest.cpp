/*
 * Folds links of disk chains into lower ones and checks that the contents survive, whether the
 * combine finishes, is cancelled, closed, killed or cut off, meets writes meanwhile, or fails to
 * write. Writes go to a chain and to a DiskModel alike, and what the disks show later is compared
 * with that model. Links count from the top, which is 0, and the data moves down into the lowest
 * link of the range. The upper links stay readable until they are unlinked, so tests look through
 * the top as well as at the base alone. DiskLib_Combine calls back between chunks, and the
 * callback asks for the next chunk or cancels.
 */
#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "support/chainFixture.h"
#include "support/killedProcess.h"
#include "support/outcome.h"
#include "support/storageLog.h"
#include "support/testAIOMgr.h"

namespace {

// A combine writes into the parents too. WhatCannotWorkIsRefused shows that a chain opened without
// these flags gets DISKLIB_RDONLY.
constexpr DiskLibOpenFlags forCombine = OPEN_LOCK | OPEN_MULTIWRITER;

// A fatal failure inside these helpers ends only the helper, not the test that called it. Tests
// that loop therefore look at HasFailure themselves before they go on with a damaged chain.
class CombineTest : public ChainTest {
protected:
    // A chain whose links have these names, the base first. Everything written is in the model.
    void BuildChain(const std::vector<std::string>& names, DiskLibCreateType baseType,
                    DiskModel* model, bool encrypted = false) {
        CreateBase(names.front(), baseType, encrypted);
        // The model collects the writes of all links, so at the end it holds what the top link
        // shows. Each child is made after the writes to its parent, because a parent that changes
        // later no longer fits its child.
        for (size_t i = 0; i < names.size(); i++) {
            DiskLibHandle disk = OpenChain(names[i]);
            ASSERT_NE(disk, nullptr);
            model->WriteRandomly(disk, 15);
            if (i + 1 < names.size()) {
                ASSERT_DISK_OK(CreateChild(disk, names[i + 1]));
            }
            ASSERT_DISK_OK(DiskLib_Close(disk));
        }
    }

    // Opens read-only, so that the check itself doesn't write to the chain through this handle.
    // The name may be that of any link, and the chain then begins there: with the base it is the
    // base alone that must hold everything.
    void ExpectContents(const std::string& name, DiskModel* model, DiskLibOpenFlags flags = 0) {
        DiskLibHandle disk = OpenChain(name, OPEN_LOCK | OPEN_RDONLY | flags);
        ASSERT_NE(disk, nullptr);
        model->ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }

    // The first link is counted from the top: in a chain of three, first 0 and count 3 fold
    // everything into the base.
    void Combine(const std::string& top, uint32_t first, uint32_t count) {
        DiskLibHandle disk = OpenChain(top, forCombine);
        ASSERT_NE(disk, nullptr);
        EXPECT_DISK_OK(DiskLib_SyncCombine(disk, first, count, nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
};

TEST_F(CombineTest, LinksFoldInAnyOrder) {
    std::mt19937 random(5);
    const struct {
        DiskLibCreateType baseType;
        bool encrypted;
    } cases[] = {{DISKLIB_CREATE_MONOLITHIC_FLAT, false},
                 {DISKLIB_CREATE_MONOLITHIC_SPARSE, false},
                 {DISKLIB_CREATE_MONOLITHIC_SPARSE, true}};
    for (const auto& one : cases) {
        std::vector<std::string> names;
        for (int i = 0; i < 12; i++) {
            // The three chains lie in one folder. The last two share their base type, so the
            // letter in front is what keeps their names apart.
            names.push_back(std::string(one.encrypted ? "e" : "d") + std::to_string(one.baseType) +
                            "-" + std::to_string(i));
        }
        DiskModel model(capacity, 6);
        BuildChain(names, one.baseType, &model, one.encrypted);
        while (names.size() > 1) {
            // At least one link lies above the lowest, and the range never passes the top. With 12
            // links and lowest 10 there is one link above, so count is 2 + 0 and highest is 11.
            // With lowest 3 the count is 2, 3 or 4.
            const size_t lowest = random() % (names.size() - 1);
            const size_t count = 2 + random() % std::min<size_t>(names.size() - lowest - 1, 3);
            const size_t highest = lowest + count - 1;
            // The names start at the base but the library counts from the top. For 12 links and
            // highest 5 the first link is 12 - 1 - 5 = 6.
            Combine(names.back(), static_cast<uint32_t>(names.size() - 1 - highest),
                    static_cast<uint32_t>(count));
            ExpectContents(names.back(), &model);  // the upper links are still there
            // The data of these links is now in the lowest one, so their files can go.
            for (size_t i = lowest + 1; i <= highest; i++) {
                EXPECT_DISK_OK(DiskLib_Unlink(Path(names[i]).c_str(), ring));
            }
            // The link above the range still names a parent that was just unlinked, so it must be
            // tied to the lowest one. If the range reached the top there is no such link, and the
            // lowest one becomes the new top.
            if (highest + 1 < names.size()) {
                EXPECT_DISK_OK(DiskLib_Reparent(Path(names[highest + 1]).c_str(),
                                                Path(names[lowest]).c_str(), ring, false));
            }
            // Keeps the names in step with the files. With lowest 3 and highest 5 the names 4 and
            // 5 go, and the former 6 follows 3.
            names.erase(names.begin() + lowest + 1, names.begin() + highest + 1);
            ExpectContents(names.back(), &model);
            if (HasFailure()) {
                return;
            }
        }
    }
}

TEST_F(CombineTest, LinksThatWereOpenedAloneCombineToo) {
    DiskModel model(capacity, 16);
    BuildChain({"base", "middle", "top"}, DISKLIB_CREATE_MONOLITHIC_FLAT, &model);
    DiskLibHandle top = Open(Path("top"));
    // The chain grows downwards, so the nearest parent has to be attached first and the base last.
    for (const char* parent : {"middle", "base"}) {
        ASSERT_DISK_OK(DiskLib_Attach(Open(Path(parent)), top));
    }
    EXPECT_DISK_OK(DiskLib_SyncCombine(top, 0, 3, nullptr, nullptr));
    model.ExpectEqual(top);
    EXPECT_DISK_OK(DiskLib_Close(top));
    ExpectContents("base", &model);
}

TEST_F(CombineTest, AStoppedCombineGoesOn) {
    DiskModel model(capacity, 7);
    BuildChain({"base", "middle"}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
    DiskLibHandle disk = OpenChain("middle");
    ASSERT_DISK_OK(CreateChild(disk, "top"));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // The sibling is made while the base is still unchanged. The combine then changes the base,
    // which the sibling has to notice.
    disk = OpenChain("base");
    ASSERT_DISK_OK(CreateChild(disk, "sibling"));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("top");
    model.WriteRandomly(disk, 30);
    ASSERT_DISK_OK(DiskLib_Close(disk));

    // Stops after two chunks.
    struct Steps {
        // left is 2 at first. The first callback lowers it to 1 and asks for another chunk, the
        // second lowers it to 0 and cancels.
        DiskLibHandle disk;
        int left;
        Outcome outcome;
    } steps = {nullptr, 2, {}};
    const auto chunkDone = [](void* data, DiskLibError) {
        auto* s = static_cast<Steps*>(data);
        s->left--;
        EXPECT_EQ(s->left > 0 ? DiskLib_CombineNextChunk(s->disk) : DiskLib_CombineCancel(s->disk),
                  s->left > 0 ? DISKLIB_ASYNC : DISKLIB_SUCCESS);
    };
    // The handle has to be in steps before the combine begins, since chunkDone uses it and may run
    // before DiskLib_Combine returns.
    steps.disk = disk = OpenChain("top", forCombine);
    ASSERT_NE(disk, nullptr);
    ASSERT_EQ(DiskLib_Combine(disk, 0, 3, nullptr, nullptr, Outcome::Store, &steps.outcome,
                              chunkDone, &steps),
              DISKLIB_ASYNC);
    EXPECT_EQ(steps.outcome.Wait(), DISKLIB_CANCELLED);
    // Once the end is reported there is no combine left that could go on.
    EXPECT_EQ(DiskLib_CombineNextChunk(disk), DISKLIB_INVAL);
    char* sector = nullptr;
    // The position is kept in the database of the disk, so it outlives the handle. Two chunks of
    // 1280 sectors make 2560. The caller frees the value.
    EXPECT_DISK_OK(DiskLib_DBGet(disk, "resumeConsolidateSector", &sector));
    EXPECT_STREQ(sector, "2560");
    free(sector);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // The base has changed under its other child.
    EXPECT_EQ(DiskLib_Open(Path("sibling").c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_CID_MISMATCH);

    // The progress starts where the first attempt ended. It is stopped once more.
    std::vector<uint64_t> reports;
    // Returning false cancels the combine, here at the first report of half the capacity or more.
    const auto progress = [](void* data, uint64_t sectorsDone, uint64_t) {
        auto* list = static_cast<std::vector<uint64_t>*>(data);
        list->push_back(sectorsDone);
        return sectorsDone < capacity / 2;
    };
    disk = OpenChain("top", forCombine);
    EXPECT_EQ(DiskLib_SyncCombine(disk, 0, 3, progress, &reports), DISKLIB_CANCELLED);
    ASSERT_FALSE(reports.empty());
    // The first report already counts the 2560 sectors of the attempt before.
    EXPECT_EQ(reports.front(), 2560);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // What was written since must not be skipped.
    disk = OpenChain("top");
    // These writes may hit sectors below the stored position. If the next combine simply went on
    // from there, they would be missing in the base.
    model.WriteRandomly(disk, 5);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    Combine("top", 0, 3);
    ExpectContents("base", &model);
}

TEST_F(CombineTest, ChunksDoneInStepsAreTheWholeDisk) {
    DiskModel model(capacity, 8);
    BuildChain({"base", "top"}, DISKLIB_CREATE_MONOLITHIC_FLAT, &model);
    struct Steps {
        DiskLibHandle disk;
        // Starts at 1 because the callback runs between chunks and not after the last one, whose
        // end goes to the completion callback instead.
        int chunks;
        Outcome outcome;
    } steps = {OpenChain("top", forCombine), 1, {}};
    ASSERT_EQ(DiskLib_Combine(
                  steps.disk, 0, 2, nullptr, nullptr,
                  [](void* data, DiskLibError error) {
                      auto* s = static_cast<Steps*>(data);
                      // The close comes before Store, because the test goes on when Wait returns
                      // and then opens the base again.
                      EXPECT_DISK_OK(DiskLib_Close(s->disk));  // allowed from here
                      Outcome::Store(&s->outcome, error);
                  },
                  &steps,
                  [](void* data, DiskLibError) {
                      auto* s = static_cast<Steps*>(data);
                      s->chunks++;
                      EXPECT_EQ(DiskLib_CombineNextChunk(s->disk), DISKLIB_ASYNC);
                  },
                  &steps),
              DISKLIB_ASYNC);
    EXPECT_DISK_OK(steps.outcome.Wait());
    // Rounds up, as the last chunk may be shorter: 3000 sectors would take (3000 + 1279) / 1280 =
    // 3 chunks.
    EXPECT_EQ(steps.chunks, (capacity + 1279) / 1280);
    ExpectContents("base", &model);
}

TEST_F(CombineTest, ACloseEndsACombineAtAnyTime) {
    DiskModel model(capacity, 17);
    BuildChain({"base", "top"}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
    std::mt19937 random(18);
    for (int i = 0; i < 20; i++) {
        DiskLibHandle disk = OpenChain("top", forCombine);
        // Counts the calls of the completion callback. It lives in this round of the loop only, so
        // the round must not end before the callback has written to it.
        std::atomic<int> calls = 0;
        ASSERT_EQ(
            DiskLib_Combine(
                disk, 0, 2, nullptr, nullptr,
                [](void* data, DiskLibError) { (*static_cast<std::atomic<int>*>(data))++; }, &calls,
                [](void* data, DiskLibError) {
                    DiskLib_CombineNextChunk(static_cast<DiskLibHandle>(data));
                },
                disk),
            DISKLIB_ASYNC);
        // Between 0 and 30 milliseconds, so that the close can fall into different stages of the
        // combine, or come after its end.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 30000));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        while (calls == 0) {
            std::this_thread::yield();
        }
        // Whether the combine was finished or ended by the close, its end must be reported exactly
        // once.
        EXPECT_EQ(calls, 1);
        ExpectContents("top", &model);
    }
}

TEST_F(CombineTest, WritesMeanwhileAreNotLost) {
    for (const bool stops : {true, false}) {
        const std::string base = stops ? "base1" : "base2";
        const std::string top = stops ? "top1" : "top2";
        DiskModel model(capacity, 14);
        BuildChain({base, top}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
        struct Steps {
            DiskLibHandle disk;
            DiskModel* model;
            bool stops;
            int chunks;
            Outcome outcome;
        } steps = {OpenChain(top, forCombine), &model, stops, 0, {}};
        ASSERT_EQ(DiskLib_Combine(
                      steps.disk, 0, 2, nullptr, nullptr, Outcome::Store, &steps.outcome,
                      [](void* data, DiskLibError) {
                          auto* s = static_cast<Steps*>(data);
                          // Sector 0 was in the first chunk, so after three chunks it has been
                          // copied. The model is changed first and then written to the disk, which
                          // keeps both equal.
                          if (++s->chunks == 3) {  // to what was copied already
                              memset(s->model->data.data(), 0x5A, DISKLIB_SECTOR_SIZE);
                              EXPECT_DISK_OK(DiskLib_Write(s->disk, 0, 1, s->model->data.data(),
                                                           nullptr, nullptr));
                          }
                          if (s->chunks == 4 && s->stops) {
                              DiskLib_CombineCancel(s->disk);
                          } else {
                              DiskLib_CombineNextChunk(s->disk);
                          }
                      },
                      &steps),
                  DISKLIB_ASYNC);
        // A combine that runs to its end must not report success, since the base lacks the new
        // sector 0. The top still shows the right contents, and a second combine brings them into
        // the base.
        EXPECT_EQ(steps.outcome.Wait(), stops ? DISKLIB_CANCELLED : DISKLIB_CID_MISMATCH);
        EXPECT_DISK_OK(DiskLib_Close(steps.disk));
        ExpectContents(top, &model);
        Combine(top, 0, 2);
        ExpectContents(base, &model);
    }
}

TEST_F(CombineTest, TheRoomNeededIsWhatOnlyTheUpperLinksHold) {
    constexpr uint64_t grain = 128;
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    const std::vector<uint8_t> data(20 * grain * DISKLIB_SECTOR_SIZE, 1);
    DiskLibHandle disk = OpenChain("base");
    // The base gets grains 10 to 19 and the top below gets 0 to 19. Only grains 0 to 9 are missing
    // in the base, so room for 10 * 128 = 1280 sectors is needed, plus the reserve.
    EXPECT_DISK_OK(DiskLib_Write(disk, 10 * grain, 10 * grain, data.data(), nullptr, nullptr));
    ASSERT_DISK_OK(CreateChild(disk, "top"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("top");
    EXPECT_DISK_OK(DiskLib_Write(disk, 0, 20 * grain, data.data(), nullptr, nullptr));
    uint64_t bytes = 0;
    EXPECT_DISK_OK(DiskLib_SpaceNeededForCombine(disk, 0, 0, true, nullptr, nullptr, &bytes));
    EXPECT_EQ(bytes, (10 * grain + diskLibMiscOptions.spaceReserveSectors) * DISKLIB_SECTOR_SIZE);
    // A progress function that returns false cancels the calculation as well.
    EXPECT_EQ(
        DiskLib_SpaceNeededForCombine(
            disk, 0, 0, true, [](void*, uint64_t, uint64_t) { return false; }, nullptr, &bytes),
        DISKLIB_CANCELLED);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(CombineTest, WhatCannotWorkIsRefused) {
    DiskModel model(capacity, 9);
    BuildChain({"base", "middle", "top"}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
    DiskLibHandle disk = OpenChain("top");
    EXPECT_EQ(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr), DISKLIB_RDONLY);
    uint64_t bytes = 0;
    EXPECT_EQ(DiskLib_SpaceNeededForCombine(disk, 3, 0, false, nullptr, nullptr, &bytes),
              DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("top", forCombine);
    // The chain has links 0 to 2. A count of 0 or 1 leaves nothing to fold, 4 is too many, and
    // below link 2 there is no other. The last two wrap: UINT32_MAX + 2 is 1 in 32 bits and would
    // seem to fit.
    const struct {
        uint32_t first;
        uint32_t count;
    } ranges[] = {{0, 0}, {0, 1}, {0, 4}, {2, 2}, {UINT32_MAX, 2}, {2, UINT32_MAX}};
    for (const auto& range : ranges) {
        EXPECT_EQ(DiskLib_SyncCombine(disk, range.first, range.count, nullptr, nullptr),
                  DISKLIB_INVAL);
        EXPECT_EQ(DiskLib_FixDescriptorAfterCombine(disk, range.first, range.count), DISKLIB_INVAL);
    }
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(CombineTest, AKilledCombineLosesNothing) {
    DiskModel model(capacity, 10);
    BuildChain({"base", "middle", "top"}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
    std::mt19937 random(11);
    for (int i = 0; i < 25; i++) {
        KillAfter(std::chrono::microseconds(random() % 30000), [&](const Action& begin) {
            DiskLibHandle disk = OpenChain("top", forCombine);
            // The chain is open before begin is called, so the combine is what follows it
            // directly.
            begin();
            DiskLib_SyncCombine(disk, 0, 3, nullptr, nullptr);
        });
        // Each attempt starts from what the killed one left behind, so damage would add up over
        // the rounds.
        ExpectContents("top", &model, OPEN_CHECK_REPAIR);
        ASSERT_FALSE(HasFailure()) << "after attempt " << i;
    }
    Combine("top", 0, 3);
    ExpectContents("base", &model);
}

TEST_F(CombineTest, APowerFailureLosesNothing) {
    // The seed differs from run to run. The trace prints it with a failure, so that the same run
    // can be repeated.
    const uint64_t seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937_64 random(seed);
    DiskModel model(capacity, 15);
    BuildChain({"base", "middle", "top"}, DISKLIB_CREATE_MONOLITHIC_SPARSE, &model);
    // The log begins when the chain is complete. It covers the cancelled half and the combine that
    // goes on from there.
    StorageLog log(folder.path());
    DiskLibHandle disk = OpenChain("top", forCombine);
    const auto halfWay = [](void*, uint64_t done, uint64_t total) { return done < total / 2; };
    EXPECT_EQ(DiskLib_SyncCombine(disk, 0, 3, halfWay, nullptr), DISKLIB_CANCELLED);
    EXPECT_DISK_OK(DiskLib_SyncCombine(disk, 0, 3, nullptr, nullptr));
    // Taken before the close: when the combine has reported success, its result must not depend on
    // anything the close still writes.
    const size_t end = log.Count();
    EXPECT_DISK_OK(DiskLib_Close(disk));

    const TempDir elsewhere;
    const StorageLog unused(elsewhere.path());  // instead of the first
    for (int i = 0; i < 25; i++) {
        // The first round takes all events, so the finished state is surely among those tested.
        // The others take any number from 0 to end.
        const size_t events = i == 0 ? end : random() % (end + 1);
        SCOPED_TRACE("after event " + std::to_string(events));
        for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
            std::filesystem::remove_all(file.path());
        }
        log.Restore(events, random, folder.path());
        if (events == end) {  // the links above may be gone by now
            ExpectContents("base", &model, OPEN_CHECK_REPAIR);
        }
        ExpectContents("top", &model, OPEN_CHECK_REPAIR);
        Combine("top", 0, 3);
        ExpectContents("base", &model);
        ASSERT_FALSE(HasFailure());
    }
}

TEST_F(CombineTest, FailedWritesFailTheCombine) {
    DiskModel model(capacity, 12);
    BuildChain({"base", "middle", "top"}, DISKLIB_CREATE_MONOLITHIC_FLAT, &model);
    std::atomic<int> writesLeft = 20;
    const TestAIOMgr manager([&](const TestRequest& request) {
        // Reads don't count, as the decrement is reached for writes only. Writes 1 to 20 succeed,
        // the next finds 0 left and fails, and so do those after it.
        return request.write && writesLeft-- <= 0 ? AIOMGR_INVALID : AIOMGR_SUCCESS;
    });
    const std::string path = Path("top");
    DiskLibOpenParam param = {};
    param.fileName = path.c_str();
    param.flags = forCombine | OPEN_PARENT;
    param.aioMgrName = TestAIOMgr::name;
    for (const bool fails : {true, false}) {
        DiskLibHandle disk = nullptr;
        ASSERT_DISK_OK(DiskLib_OpenEx(&param, &disk));
        EXPECT_EQ(DiskLibOk(DiskLib_SyncCombine(disk, 0, 3, nullptr, nullptr)), !fails);
        model.ExpectEqual(disk);
        // Lets the close and the whole second round write again. That second combine has to
        // succeed on what the failed one left.
        writesLeft = 1 << 20;
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    ExpectContents("base", &model);
}

}  // namespace
