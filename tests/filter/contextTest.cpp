// The filters of a disk, from its creation to its deletion.
#include "filterFixture.h"
#include "thread/poll.h"

namespace {

using ContextTest = FilterTest;

TEST_F(ContextTest, FiltersAreOpenedDownAndClosedUp) {
    filters->On("open", [this](const TestFilterCall& call) {
        const bool isOld = std::string(call.filter).ends_with("10");
        const auto* params = call.Get<const DULSE_DiskOpenParams>();
        const auto& v1 = isOld ? *call.Get<const DULSE_DiskOpenParamsV1>() : params->v1;
        EXPECT_EQ(v1.capacity, capacity * 512);
        EXPECT_EQ(v1.numLinks, 1);
        EXPECT_EQ(v1.linkNames[0], folder / "disk.qld");
        EXPECT_EQ(v1.flags, DULSE_OPEN_NO_IO);
        EXPECT_TRUE(isOld || (params->capacity == v1.capacity && params->logicalSectorSize == 512));
        return DULSE_SUCCESS;
    });
    ASSERT_EQ(Use("dataProvider-10,,spif:replication-20,cache-29"), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(), "cache-29 open, replication-20 open, dataProvider-10 open");
    EXPECT_TRUE(context->filters[FILTLIB_DISK_FILTER_CLASS_REPLICATION]->specList);
    EXPECT_FALSE(context->filters[FILTLIB_DISK_FILTER_CLASS_CACHE]->specList);
    EXPECT_EQ(context->stunCount, 1);
    EXPECT_EQ(FiltLib_GetDiskPath(context), folder / "disk.qld");
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-10 close, replication-20 close, cache-29 close");

    filters->On("replication-20 open", DULSE_NO_RESOURCES);
    EXPECT_EQ(Use("dataProvider-10,replication-20,cache-29"), DULSE_NO_RESOURCES);
    EXPECT_EQ(filters->TakeCalls(), "cache-29 open, replication-20 open, cache-29 close");
    EXPECT_EQ(context, nullptr);
}

TEST_F(ContextTest, NoDiskIsOpenedWithoutOneOfItsFilters) {
    const DiskLibInfo good = *info;
    EXPECT_EQ(Use("cache-29,none"), DULSE_PLUGIN_ERROR);
    EXPECT_EQ(Use("cache-29,cache-10"), DULSE_FILTER_FAILURE);  // one of a class
    info->hasKeySafe = false;
    EXPECT_EQ(Use("encryption-29"), DULSE_INVALID_DISK);
    *info = good;
    info->logicalSectorSize = 1;
    EXPECT_EQ(Use("cache-29"), DULSE_NOT_SUPPORTED);
    *info = good;
    EXPECT_EQ(filters->TakeCalls(), "");
    EXPECT_EQ(Use(""), DULSE_SUCCESS);
    EXPECT_FALSE(FiltLib_HasFilters(context));

    EXPECT_DISK_OK(DiskLib_DBSet(disk, "iofilters", "cache-29"));
    FiltLibContext* other = nullptr;
    ASSERT_EQ(FiltLib_CreateContext(disk, info, &other), DULSE_SUCCESS);
    EXPECT_TRUE(FiltLib_HasFilters(other));
    FiltLib_DestroyContext(other);
}

// There is no kernel here that would lead its requests through them.
TEST_F(ContextTest, NoDiskIsOpenForIOBesideItsFilters) {
    DiskLibHandle usable = Open(folder / "disk.qld", OPEN_LOCK, ring);
    DiskLibInfo* usableInfo = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(usable, &usableInfo));
    EXPECT_EQ(FiltLib_CreateContextFromFilters(usable, usableInfo, "cache-29", &context),
              DULSE_NOT_SUPPORTED);
    EXPECT_EQ(filters->TakeCalls(), "");
    ASSERT_EQ(FiltLib_CreateContextFromFilters(usable, usableInfo, nullptr, &context),
              DULSE_SUCCESS);
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    DiskLib_FreeInfo(usableInfo);
    DiskLib_Close(usable);
}

// Encryption hides the data from the filters above, unless it says that it doesn't.
TEST_F(ContextTest, FiltersThatNeedCleartextStandBesideNoOther) {
    EXPECT_EQ(Use("encryption-29,compression-10"), DULSE_UNSUPPORTED_POLICY);
    EXPECT_TRUE(filters->TakeCalls().ends_with("compression-10 close, encryption-29 close"));
    EXPECT_EQ(Use("encryption-10,inspection-29"), DULSE_UNSUPPORTED_POLICY);  // it can't be asked
    EXPECT_EQ(Use("encryption-29,cache-29"), DULSE_SUCCESS);
    filters->On("environmentValid", [](const TestFilterCall& call) {
        auto* environment = call.Get<DULSE_DiskEnvironment>();
        environment->answer = environment->question->kind == DULSE_ENVIRONMENT_CLEARTEXT ? 1 : 0;
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(Use("encryption-29,compression-10"), DULSE_SUCCESS);
}

TEST_F(ContextTest, PropertiesAreEnumerated) {
    filters->properties["cache-29"] = {{"size", "1"}, {"mode", "fast"}};
    filters->properties["replication-29"] = {};
    ASSERT_EQ(Use("cache-29,spif:replication-29,spif:dataProvider-29"), DULSE_SUCCESS);
    std::string text;
    const FiltLibEnumFunc add = [](void* data, const char* filter, const char* className,
                                   uint8_t specList, const char* key, const char* value) {
        *static_cast<std::string*>(data) += std::string(filter) + " " + className + " " +
                                            std::to_string(specList) + " " + (key ? key : "none") +
                                            "=" + (value ? value : "none") + "\n";
    };
    EXPECT_EQ(FiltLib_EnumFilters(context, add, &text), DULSE_SUCCESS);
    EXPECT_EQ(text,
              "dataProvider-29 dataProvider 1 none=none\n"
              "cache-29 cache 0 size=1\n"
              "cache-29 cache 0 mode=fast\n");
}

TEST_F(ContextTest, ANewDiskGetsItsFilters) {
    ASSERT_EQ(Use(""), DULSE_SUCCESS);
    filters->On("attach", [](const TestFilterCall& call) {
        EXPECT_STREQ(call.properties[0]->value, "1");
        EXPECT_EQ(call.Get<const DULSE_DiskOpenParams>()->flags, DULSE_OPEN_CREATING);
        return DULSE_SUCCESS;
    });
    const OwnedFilterConfig config = Config("cache-29:size=1,dataProvider-20:a=1");
    config->entries[1]->flags = 0;
    EXPECT_EQ(FiltLib_NotifyDiskCreate(context, config.get(), info, nullptr, nullptr),
              DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 attach, dataProvider-20 attach, cache-29 open, dataProvider-20 open");
    EXPECT_EQ(Listed(), (std::set<std::string>{"spif:cache-29", "dataProvider-20"}));

    filters->On("detach", [](const TestFilterCall& call) {
        EXPECT_EQ(call.Get<const DULSE_DiskDetachParams>()->deleting, 1);
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(FiltLib_NotifyDiskDelete(context), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-20 detach, cache-29 detach");
    ASSERT_EQ(Use(""), DULSE_SUCCESS);
    EXPECT_EQ(FiltLib_NotifyDiskCreate(context, nullptr, info, nullptr, nullptr), DULSE_SUCCESS);
    EXPECT_EQ(Listed(), std::set<std::string>());
}

TEST_F(ContextTest, ANewDiskThatCantHaveItsFiltersHasNone) {
    const OwnedFilterConfig config = Config("cache-29,dataProvider-20");
    EXPECT_EQ(FiltLib_NotifyDiskCreate(nullptr, config.get(), info, nullptr, nullptr), DULSE_NO_IO);
    const auto create = [&] {
        EXPECT_EQ(Use(""), DULSE_SUCCESS);
        const DulseStatus status =
            FiltLib_NotifyDiskCreate(context, config.get(), info, nullptr, nullptr);
        EXPECT_FALSE(FiltLib_HasFilters(context));
        EXPECT_EQ(Listed(), std::set<std::string>());
        return status;
    };
    filters->On("dataProvider-20 attach", DULSE_ASYNC);  // too late for a disk
    EXPECT_EQ(create(), DULSE_FILTER_FAILURE);
    EXPECT_EQ(filters->TakeCalls(), "cache-29 attach, dataProvider-20 attach, cache-29 detach");
    filters->On("dataProvider-20 attach", DULSE_SUCCESS);

    filters->On("dataProvider-20 open", DULSE_NO_SPACE);
    EXPECT_EQ(create(), DULSE_NO_SPACE);
    EXPECT_TRUE(filters->TakeCalls().ends_with(
        "dataProvider-20 open, cache-29 close, dataProvider-20 detach, cache-29 detach"));
    filters->On("dataProvider-20 open", DULSE_SUCCESS);

    // Its database can't be written.
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    DiskLib_Close(disk);
    disk = Open(folder / "disk.qld", OPEN_NOIO | OPEN_RDONLY, ring);
    EXPECT_EQ(create(), DULSE_SYSTEM_ERROR);
    EXPECT_TRUE(filters->TakeCalls().ends_with(
        "dataProvider-20 detach, cache-29 detach, dataProvider-20 close, cache-29 close"));
}

TEST_F(ContextTest, TheFirstFilterThatLetsGoOfALockedDiskIsEnough) {
    filters->On("release", DULSE_NOT_SUPPORTED);
    EXPECT_EQ(FiltLib_NotifyDiskLocked(disk, "cache-29,dataProvider-20", info), DULSE_FAILURE);
    filters->TakeCalls();
    filters->On("release", DULSE_SUCCESS);
    EXPECT_EQ(FiltLib_NotifyDiskLocked(disk, "cache-29,dataProvider-20", info), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(), "dataProvider-20 release");
    EXPECT_EQ(FiltLib_NotifyDiskLocked(disk, "none", info), DULSE_PLUGIN_ERROR);
}

TEST_F(ContextTest, PrivateOperationsGoToOneFilter) {
    Poll_InitDefault();
    ASSERT_EQ(Use("cache-29,dataProvider-20"), DULSE_SUCCESS);
    FilterOutcome outcome;
    char buffer[] = "request";
    const auto run = [&](const char* name, bool async) {
        return FiltLib_PrivateOp(context, name, buffer, sizeof buffer, nullptr, nullptr,
                                 async ? FilterOutcome::Store : nullptr, &outcome);
    };
    EXPECT_EQ(run("none", false), DULSE_INVALID_FILTER_NAME);
    EXPECT_EQ(run("dataProvider-20", false), DULSE_NOT_SUPPORTED);
    EXPECT_EQ(run("none", true), DULSE_ASYNC);
    EXPECT_EQ(outcome.error, DiskLib_MakeErrorFromFiltLib(DULSE_INVALID_FILTER_NAME));

    filters->On("privateOp", [&](const TestFilterCall& call) {
        const auto* params = call.Get<const DULSE_DiskPrivateOpParams>();
        EXPECT_EQ(params->buffer, buffer);
        EXPECT_EQ(params->size, sizeof buffer);
        return DULSE_TIMEOUT;
    });
    EXPECT_EQ(run("CACHE-29", false), DULSE_TIMEOUT);
    filters->On("privateOp", DULSE_ASYNC);  // with nobody to answer to
    EXPECT_EQ(run("cache-29", false), DULSE_FILTER_FAILURE);

    filters->On("privateOp", filters->Later(DULSE_BUSY));
    EXPECT_EQ(run("cache-29", true), DULSE_ASYNC);
    filters->Wait();
    EXPECT_EQ(outcome.count, 1);
    Poll_LoopTimeout(false, nullptr, 0, 1000);
    EXPECT_EQ(outcome.count, 2);
    EXPECT_EQ(outcome.error, DISKLIB_BUSY);
    EXPECT_EQ(outcome.messages, "Operation failed\n");
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    Poll_Exit();
}

}  // namespace
