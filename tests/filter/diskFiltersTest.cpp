// Filters throughout the life of their disk.
#include "disk/diskLibFilters.h"

#include "base/bitVector.h"
#include "companion/diskLibBlockTrack.h"
#include "filterFixture.h"
#include "filteredDisk.h"
#include "support/brelStore.h"
#include "support/chainFixture.h"

namespace {

constexpr DiskLibOpenFlags unfiltered = OPEN_LOCK | OPEN_NOFILTERS;

std::string Joined(const std::set<std::string>& names) {
    std::string text;
    for (const std::string& name : names) {
        text += (text.empty() ? "" : " ") + name;
    }
    return text;
}

std::string FiltersOf(DiskLibHandle disk) {
    char* value = nullptr;
    EXPECT_DISK_OK(DiskLib_DBGet(disk, "iofilters", &value));
    const Owned<char> text(value);
    std::set<std::string> names;
    for (const FiltLibListedFilter& filter : FiltLibSplitFilterList(text.get())) {
        names.insert(filter.name);
    }
    return Joined(names);
}

// As a host without the hypervisor's kernel has them: nobody can read through the filters.
class DiskFiltersTest : public ChainTest {
protected:
    void SetUp() override {
        if (!TestFilters::Available()) {
            GTEST_SKIP() << "mounting isn't allowed here";
        }
        filters = std::make_unique<TestFilters>();
    }

    DiskLibError Create(const std::string& name, const char* list) {
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, Path(name), capacity);
        param.spifSpecList = list;
        return DiskLib_Create(&param, nullptr, nullptr);
    }
    std::string FiltersAt(const std::string& name) {
        DiskLibHandle disk = Open(Path(name), OPEN_NOIO | OPEN_NOFILTERS);
        const std::string list = FiltersOf(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        return list;
    }
    DiskLibError OpenResult(const std::string& name, DiskLibOpenFlags flags) {
        DiskLibHandle disk = nullptr;
        const DiskLibError error = DiskLib_Open(Path(name).c_str(), flags, nullptr, &disk);
        if (DiskLibOk(error)) {
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
        return error;
    }

    std::unique_ptr<TestFilters> filters;
};

TEST_F(DiskFiltersTest, ADiskIsNeverReadWithoutItsFilters) {
    ASSERT_DISK_OK(Create("disk", "cache-29,dataProvider-10"));
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 propertiesValid, dataProvider-10 propertiesValid, cache-29 attach, "
              "dataProvider-10 attach, cache-29 open, dataProvider-10 open, dataProvider-10 close, "
              "cache-29 close");
    EXPECT_EQ(FiltersAt("disk"), "cache-29 dataProvider-10");
    EXPECT_EQ(OpenResult("disk", OPEN_LOCK), DISKLIB_NOTSUPPORTED);
    EXPECT_EQ(OpenResult("disk", OPEN_LOCK | OPEN_RDONLY), DISKLIB_NOTSUPPORTED);
    EXPECT_DISK_OK(OpenResult("disk", OPEN_NOIO));
    EXPECT_DISK_OK(OpenResult("disk", unfiltered));

    DiskLibHandle disk = Open(Path("disk"), unfiltered);
    EXPECT_EQ(DiskLib_ForceLoadFilters(disk, false), DISKLIB_NOTSUPPORTED);
    EXPECT_NE(disk->openFlags & OPEN_NOFILTERS, 0);
    EXPECT_EQ(DiskLib_GetFiltLibContext(disk), nullptr);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Nothing is left of a disk whose filters refuse it.
    filters->On("cache-29 attach", DULSE_NO_SPACE);
    EXPECT_FALSE(DiskLibOk(Create("refused", "cache-29")));
    EXPECT_FALSE(DiskLibOk(Create("refused", "unknown")));
    EXPECT_FALSE(std::filesystem::exists(Path("refused")));
}

TEST_F(DiskFiltersTest, AreComparedAndListed) {
    ASSERT_DISK_OK(Create("disk", "cache-29:size=1"));
    ASSERT_DISK_OK(Create("plain", nullptr));
    const struct {
        const char* disk;
        const char* list;
        bool match;
    } cases[] = {
        {"disk", "cache-29:size=1", true},
        {"disk", "cache-29:size=2", false},
        {"disk", "compression-29", false},
        {"disk", "", false},
        {"plain", "", true},
        {"plain", "cache-29", false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.disk) + " " + each.list);
        bool match = !each.match;
        EXPECT_DISK_OK(DiskLib_MatchFilterConfig(Path(each.disk).c_str(), nullptr, each.list,
                                                 nullptr, nullptr, &match));
        EXPECT_EQ(match, each.match);
    }

    std::string seen;
    const DiskLibFilterCB note = [](void* text, const char* filter, const char* className,
                                    uint8_t fromList, const char* key, const char* value) {
        *static_cast<std::string*>(text) += std::string(filter) + "@" + className +
                                            (fromList != 0 ? "+" : "") + ":" + key + "=" + value;
    };
    EXPECT_DISK_OK(DiskLib_EnumIOFilters(Path("plain").c_str(), note, &seen));
    EXPECT_EQ(seen, "");
    EXPECT_DISK_OK(DiskLib_EnumIOFilters(Path("disk").c_str(), note, &seen));
    EXPECT_EQ(seen, "cache-29@cache+:size=1");
}

TEST_F(DiskFiltersTest, ChangeWithTheirDisk) {
    ASSERT_DISK_OK(Create("disk", nullptr));
    DiskLibHandle disk = Open(Path("disk"), OPEN_NOIO);
    const auto set = [&](const char* list) {
        return DiskLib_SetSpifFilters(disk, list, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_DISK_OK(set(""));
    EXPECT_EQ(filters->TakeCalls(), "");
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(Path("disk"), OPEN_NOIO | OPEN_FORCE_FILTERS);
    EXPECT_DISK_OK(set("cache-29"));
    EXPECT_EQ(FiltersOf(disk), "cache-29");
    EXPECT_DISK_OK(set("cache-29"));
    EXPECT_DISK_OK(set(""));
    EXPECT_EQ(FiltersOf(disk), "");
    EXPECT_DISK_OK(DiskLib_Close(disk));

    FilterOutcome outcome;
    EXPECT_EQ(DiskLib_SetSpifFilters(nullptr, "cache-29", nullptr, nullptr, FilterOutcome::Store,
                                     &outcome, nullptr),
              DISKLIB_ASYNC);
    EXPECT_EQ(outcome.count, 1);
    EXPECT_EQ(outcome.error, DISKLIB_INVAL);

    // What the parent holds was written without the filter.
    disk = Open(Path("disk"));
    ASSERT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("child", OPEN_NOIO | OPEN_FORCE_FILTERS);
    EXPECT_EQ(DiskLib_SetSpifFilters(disk, "cache-29", nullptr, nullptr, FilterOutcome::Store,
                                     &outcome, nullptr),
              DISKLIB_ASYNC);
    EXPECT_EQ(outcome.error, DISKLIB_INVAL);
    EXPECT_NE(outcome.messages.find("snapshot disks are present"), std::string::npos);
    EXPECT_EQ(FiltersOf(disk), "");
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(DiskFiltersTest, GoWhereTheirDiskGoes) {
    ASSERT_DISK_OK(Create("disk", "cache-29"));
    DiskLibHandle disk = Open(Path("disk"), unfiltered);
    const std::string data(DISKLIB_SECTOR_SIZE, 'x');
    EXPECT_DISK_OK(DiskLib_Write(disk, 5, 1, data.data(), nullptr, nullptr));
    filters->TakeCalls();
    ASSERT_DISK_OK(CreateChild(disk, "child"));
    EXPECT_EQ(filters->TakeCalls(), "cache-29 open, cache-29 snapshot, cache-29 close");
    EXPECT_EQ(FiltersAt("child"), "cache-29");

    // A copy has the data as the filter left it, and the filter.
    const std::string copy = Path("copy");
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, copy, capacity);
    EXPECT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 open, cache-29 clone, cache-29 close, cache-29 open, cache-29 close");
    EXPECT_EQ(FiltersAt("copy"), "cache-29");
    EXPECT_EQ(ReadFile(folder / "copy-flat.qld").substr(5 * DISKLIB_SECTOR_SIZE, 512), data);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // A filter that doesn't want a larger disk keeps it as it is.
    filters->On("cache-29 grow", DULSE_NO_SPACE);
    EXPECT_FALSE(
        DiskLibOk(DiskLib_Grow(copy.c_str(), nullptr, 2 * capacity, false, nullptr, nullptr)));
    EXPECT_EQ(std::filesystem::file_size(folder / "copy-flat.qld"), capacity * 512);

    disk = OpenChain("child", unfiltered | OPEN_MULTIWRITER);
    filters->TakeCalls();
    EXPECT_DISK_OK(DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr));
    EXPECT_EQ(filters->TakeCalls(), "cache-29 open, cache-29 collapse, cache-29 close");
    EXPECT_DISK_OK(DiskLib_Close(disk));

    EXPECT_DISK_OK(DiskLib_Unlink(copy.c_str(), nullptr));
    EXPECT_EQ(filters->TakeCalls(), "cache-29 open, cache-29 detach, cache-29 close");
    EXPECT_FALSE(std::filesystem::exists(copy));
}

// The object's policy and the filters change together or not at all.
TEST_F(DiskFiltersTest, ComeWithAStoragePolicy) {
    BrelStore store;
    TestFilters::KnowPolicies();
    const std::string object = store.Add(std::string(16 * DISKLIB_SECTOR_SIZE, 'a'));
    const std::string path = Path("disk");
    WriteFile(path,
              "version=1\nCID=0000000a\nparentCID=ffffffff\ncreateType=\"garn\"\nRW 16 GARN \"" +
                  object + "\"\n");
    store.policies[object] = "old";
    const Owned<char> policy(FiltLibCreatePolicyForFilter("cache-29", nullptr));
    const auto change = [&](const char* text) {
        return DiskLib_ChangePolicy(path.c_str(), text, nullptr, nullptr, nullptr);
    };
    EXPECT_DISK_OK(change("new"));
    EXPECT_EQ(store.policies[object], "new");

    filters->On("cache-29 attach", DULSE_NO_SPACE);
    EXPECT_FALSE(DiskLibOk(change(policy.get())));
    EXPECT_EQ(store.policies[object], "new");
    EXPECT_EQ(FiltersAt("disk"), "");
    filters->On("cache-29 attach", DULSE_SUCCESS);
    store.interfere = [](const std::string& operation) {
        return operation == "SetExtParams" ? OBJLIB_INVALID : OBJLIB_SUCCESS;
    };
    EXPECT_FALSE(DiskLibOk(change(policy.get())));
    EXPECT_EQ(FiltersAt("disk"), "");
    store.interfere = nullptr;
    EXPECT_DISK_OK(change(policy.get()));
    EXPECT_EQ(store.policies[object], "cache-29");
    EXPECT_EQ(FiltersAt("disk"), "cache-29");
}

// On the hypervisor's host, whose kernel leads the requests through the filters.
class FilteredLifeTest : public FilteredDiskTest {
protected:
    void SetUp() override {
        FilteredDiskTest::SetUp();
        if (filters != nullptr) {
            filtered = volume + "/filtered.qld";
            DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, filtered, capacity);
            param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
            param.spifSpecList = "cache-29";
            ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
            disk = Open(filtered);
            ASSERT_NE(disk, nullptr);
        }
    }
    // TRUE if the filter saw it.
    bool WriteSeen() {
        filters->TakeCalls();
        EXPECT_DISK_OK(Write(0, 1, 7));
        return filters->TakeCalls().find("cache-29 ioStart") != std::string::npos;
    }

    DiskLibError Set(const char* list) {
        return DiskLib_SetSpifFilters(disk, list, nullptr, nullptr, nullptr, nullptr, nullptr);
    }

    std::string filtered;
};

TEST_F(FilteredLifeTest, RequestsPassTheFiltersWhateverHappens) {
    EXPECT_TRUE(WriteSeen());
    const std::string child = volume + "/child.qld";
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    EXPECT_TRUE(WriteSeen());

    DiskLibHandle grown = nullptr;
    bool closed = false;
    EXPECT_DISK_OK(DiskLib_GrowWithHandle(disk, nullptr, capacity + 1000, false, nullptr, nullptr,
                                          &grown, &closed));
    disk = closed ? grown : disk;
    ASSERT_NE(disk, nullptr);
    EXPECT_TRUE(WriteSeen());
    EXPECT_DISK_OK(DiskLib_Close(std::exchange(disk, nullptr)));

    // Without any filters first, as its other writer still has them.
    disk = Open(filtered, unfiltered);
    EXPECT_FALSE(WriteSeen());
    filters->On("cache-29 open", DULSE_NO_MEMORY);
    EXPECT_FALSE(DiskLibOk(DiskLib_ForceLoadFilters(disk, false)));
    EXPECT_FALSE(WriteSeen());
    filters->On("cache-29 open", DULSE_SUCCESS);
    EXPECT_DISK_OK(DiskLib_ForceLoadFilters(disk, false));
    EXPECT_TRUE(WriteSeen());
    module->TakeRequests();
    EXPECT_DISK_OK(DiskLib_MapDiskToAdapter(disk, 1, 3, nullptr, nullptr, nullptr));
    EXPECT_EQ(module->TakeRequests(), "map 1:3");
    EXPECT_DISK_OK(DiskLib_FlushFilters(disk, nullptr, nullptr, nullptr));
    EXPECT_DISK_OK(DiskLib_SyncFilters(disk));
    EXPECT_DISK_OK(DiskLib_Close(std::exchange(disk, nullptr)));

    filters->On("cache-29 open", DULSE_FAILURE);
    DiskLibHandle refused = nullptr;
    EXPECT_FALSE(DiskLibOk(DiskLib_Open(filtered.c_str(), OPEN_LOCK, nullptr, &refused)));
}

// What needs the disk without its filters may fail before they are gone, or when they are to come
// back.
TEST_F(FilteredLifeTest, NothingGoesPastFiltersThatAreMissing) {
    const std::string child = volume + "/child.qld";
    int refused = 0;
    bool isOver = false;
    for (; !isOver; refused++) {
        SCOPED_TRACE(refused);
        DiskLibCreateParam param = {};
        ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, child.c_str(), &param));
        int count = 0;
        kernel->interfere = [&](uint32_t number) {
            const bool isFilters = number == IOCTLCMD_GARN_FILTERS ||
                                   number == KERNEL_FILTMOD_ATTACH || number == KERNEL_FILTMOD_JOIN;
            return isFilters && count++ >= refused ? EIO : 0;
        };
        const bool isMade = DiskLibOk(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
        kernel->interfere = nullptr;
        isOver = count <= refused;
        filters->TakeCalls();
        const bool isWritten = DiskLibOk(Write(0, 1, 7));
        EXPECT_TRUE(!isWritten || filters->TakeCalls().find("ioStart") != std::string::npos);
        EXPECT_TRUE(isWritten || !isOver);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        if (isMade) {
            EXPECT_DISK_OK(DiskLib_Unlink(child.c_str(), nullptr));
        }
        disk = Open(filtered);
        ASSERT_NE(disk, nullptr);
    }
    EXPECT_GT(refused, 4);
}

// Both have a node of the kernel before the disk's data, and come and go in any order.
TEST_F(FilteredLifeTest, ChangeTrackingLeadsNoRequestPastTheFilters) {
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(path);
    ASSERT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL));
    EXPECT_DISK_OK(Set("cache-29"));
    EXPECT_TRUE(WriteSeen());
    ASSERT_DISK_OK(DiskLib_BlockTrackDeactivate(disk));
    EXPECT_TRUE(WriteSeen());
    ASSERT_DISK_OK(DiskLib_BlockTrackActivate(disk, 0, true, CHANGETRACKER_TYPE_NORMAL));
    EXPECT_TRUE(WriteSeen());
    EXPECT_DISK_OK(Set(""));
    module->TakeRequests();
    EXPECT_FALSE(WriteSeen());
    EXPECT_EQ(module->TakeRequests(), "");  // nobody is to be woken any more
}

// The host goes on, and the disk's data stays as the filter left it.
TEST_F(FilteredLifeTest, NothingPassesAFilterThatDoesntOpenAgain) {
    EXPECT_TRUE(WriteSeen());
    filters->On("cache-29 open", DULSE_BUSY);
    EXPECT_EQ(Set("cache-29:size=2"), DISKLIB_BUSY);
    EXPECT_FALSE(DiskLibOk(Write(0, 1, 8)));
    EXPECT_FALSE(DiskLibOk(Read(0)));
    filters->On("cache-29 open", DULSE_SUCCESS);
    filters->TakeCalls();
    EXPECT_DISK_OK(Set("cache-29:size=3"));
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 propertiesValid, cache-29 propertiesSet, cache-29 open, cache-29 unstun");
    EXPECT_TRUE(WriteSeen());
}

// A disk in use gets filters and loses them, while requests come from all sides.
TEST_F(FilteredLifeTest, FiltersComeAndGoUnderLoad) {
    ASSERT_DISK_OK(Write(0, capacity, 0));
    filters->On("ioStart", [this](const TestFilterCall& call) {
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        api->PassOn(call.handle, call.Get<DULSE_DiskIO>());
        return DULSE_ASYNC;
    });
    std::atomic<bool> isOver = false;
    std::vector<std::thread> threads;
    for (uint64_t thread = 0; thread < 4; thread++) {
        threads.emplace_back([&, thread] {
            std::vector<uint8_t> data(8 * DISKLIB_SECTOR_SIZE);
            for (uint8_t i = 0; !isOver; i++) {
                const uint64_t sector = thread * 700 + i * 2;
                EXPECT_DISK_OK(Write(sector, 8, i));
                EXPECT_DISK_OK(Read(sector, 8, data.data()));
                EXPECT_EQ(data, std::vector<uint8_t>(data.size(), i));
            }
        });
    }
    Poll_InitDefault();
    for (int round = 0; round < 30; round++) {
        const char* list = round % 3 == 0   ? "cache-29,replication-10"
                           : round % 3 == 1 ? ""
                                            : "cache-29,dataProvider-20";
        FilterOutcome outcome;
        EXPECT_EQ(DiskLib_SetSpifFilters(disk, list, nullptr, nullptr, FilterOutcome::Store,
                                         &outcome, nullptr),
                  DISKLIB_ASYNC);
        while (outcome.count == 0) {
            Poll_LoopTimeout(false, nullptr, 0, 1000);
        }
        EXPECT_EQ(outcome.error, DiskLib_MakeErrorFromFiltLib(DULSE_STUN_REQUIRED));
        EXPECT_DISK_OK(DiskLib_FlushFilters(disk, nullptr, nullptr, nullptr));
        EXPECT_DISK_OK(Set(list));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    isOver = true;
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_DISK_OK(DiskLib_Close(std::exchange(disk, nullptr)));
    Poll_Exit();
}

// The data as the filter shows it, or as it left it.
TEST_F(FilteredLifeTest, CopiesHaveTheFiltersThatTheyAreGiven) {
    EXPECT_TRUE(WriteSeen());
    const std::string copy = volume + "/copy.qld";
    for (const char* list : {static_cast<const char*>(nullptr), "cache-29", ""}) {
        SCOPED_TRACE(list != nullptr ? list : "none");
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, copy, capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        param.spifSpecList = list;
        param.flags |= list != nullptr ? CREATE_CHANGE_CONFIG : 0;
        filters->TakeCalls();
        ASSERT_DISK_OK(DiskLib_Clone(disk, &param, nullptr, nullptr));
        const bool keeps = list == nullptr || *list != '\0';
        const bool wasRead = filters->TakeCalls().find("ioStart") != std::string::npos;
        EXPECT_EQ(wasRead, !keeps);
        DiskLibHandle opened = Open(copy, OPEN_NOIO | OPEN_NOFILTERS);
        EXPECT_EQ(FiltersOf(opened), keeps ? "cache-29" : "");
        EXPECT_DISK_OK(DiskLib_Close(opened));
        EXPECT_TRUE(WriteSeen());
        EXPECT_DISK_OK(DiskLib_Unlink(copy.c_str(), nullptr));
    }
}

TEST_F(FilteredLifeTest, AMirrorTakesTheRequestsForAWhile) {
    uint32_t old = 0;
    uint32_t node = 0;
    uint64_t oldFile = 0;
    uint64_t nodeFile = 0;
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = Open(path);
    EXPECT_DISK_OK(Write(0, 1, 1));
    const std::string mirror = volume + "/mirror";
    std::filesystem::copy(volume + "/disk-flat.qld", mirror);
    EXPECT_FALSE(DiskLibOk(DiskLib_InstallMirrorDriver(disk, (mirror + "x").c_str(), false, &old,
                                                       &oldFile, &node, &nodeFile, nullptr)));
    ASSERT_DISK_OK(DiskLib_InstallMirrorDriver(disk, mirror.c_str(), false, &old, &oldFile, &node,
                                               &nodeFile, nullptr));
    EXPECT_DISK_OK(Write(0, 1, 2));
    EXPECT_DISK_OK(DiskLib_DetachMirrorDriver(disk, old, oldFile, false));
    EXPECT_EQ(ObjLib_Close(&node), OBJLIB_SUCCESS);
    EXPECT_EQ(Stored()[0], 1);
    EXPECT_EQ(ReadFile(mirror)[0], 2);
    EXPECT_DISK_OK(Write(0, 1, 3));
    EXPECT_EQ(Stored()[0], 3);
}

}  // namespace
