// Changing the filters of an open disk.
#include "filterFixture.h"
#include "system/preference.h"
#include "thread/poll.h"

namespace {

class ReconfigureTest : public FilterTest {
protected:
    void TearDown() override {
        MsgList_Free(messages);
        FilterTest::TearDown();
    }

    std::string TakeMessages() {
        const Owned<char> text(MsgList_ToEnglishString(messages));
        MsgList_Free(std::exchange(messages, nullptr));
        return text != nullptr ? text.get() : "";
    }
    DulseStatus Reconfigure(const std::string& list) {
        filters->TakeCalls();
        return FiltLib_Reconfigure(context, Config(list).get(), nullptr, nullptr, nullptr, nullptr,
                                   &messages);
    }
    // Lets encryption filters answer the question with yes.
    void AllowInEnvironment(DULSE_EnvironmentKind kind) {
        filters->On("environmentValid", [=](const TestFilterCall& call) {
            auto* environment = call.Get<DULSE_DiskEnvironment>();
            environment->answer = environment->question->kind == kind ? 1 : 0;
            return DULSE_SUCCESS;
        });
    }

    MsgList* messages = nullptr;
};

TEST_F(ReconfigureTest, ConfigurationsMatchByNamesAndProperties) {
    using Properties = TestFilters::Properties;
    struct Case {
        Properties current;
        const char* wanted;
        DulseStatus status;
    };
    const Case cases[] = {
        {{}, "cache-29", DULSE_SUCCESS},
        {{{"a", "1"}, {"b", "2"}}, "CACHE-29:b=2:a=1", DULSE_SUCCESS},
        {{{"a", "1"}}, "cache-29:a=2", DULSE_SYSTEM_ERROR},
        {{{"a", "1"}}, "cache-29", DULSE_SYSTEM_ERROR},
        {{{"a", "1"}, {"b", "2"}}, "cache-29:a=1", DULSE_SYSTEM_ERROR},
        {{}, "cache-29:a=1", DULSE_SYSTEM_ERROR},
        {{}, "compression-29", DULSE_SYSTEM_ERROR},
        {{}, "cache-29,compression-29", DULSE_SYSTEM_ERROR},
        {{}, "", DULSE_SYSTEM_ERROR},
        {{{"managedSnapId", "1"}}, "cache-29", DULSE_SYSTEM_ERROR},
    };
    ASSERT_EQ(Use("cache-29"), DULSE_SUCCESS);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.wanted);
        filters->properties["cache-29"] = each.current;
        EXPECT_EQ(FiltLib_MatchConfig(context, Config(each.wanted).get(), &messages), each.status);
        EXPECT_EQ(TakeMessages().empty(),
                  each.status == DULSE_SUCCESS ||
                      std::string(each.wanted).find(',') != std::string::npos);
    }
    EXPECT_EQ(FiltLib_MatchConfig(nullptr, nullptr, nullptr), DULSE_NO_IO);

    // This one changes some properties by itself.
    filters->query = [](auto&, auto&, const void* answer) -> const void* {
        static DULSE_DiskFilterInfo info;
        if (answer == nullptr) {
            return nullptr;
        }
        info = *static_cast<const DULSE_DiskFilterInfo*>(answer);
        info.name = "rovizodod";
        return &info;
    };
    ASSERT_EQ(Use("cache-29"), DULSE_SUCCESS);
    filters->properties["cache-29"] = {{"a", "1"}, {"managedSnapId", "1"}};
    EXPECT_EQ(FiltLib_MatchConfig(context, Config("rovizodod:a=1").get(), nullptr), DULSE_SUCCESS);
}

TEST_F(ReconfigureTest, FiltersMayAllowChangesBelowSnapshots) {
    ASSERT_EQ(Use("cache-29,encryption-20"), DULSE_SUCCESS);
    const OwnedFilterConfig config = Config("cache-29:a=1,encryption-20");
    const auto ask = [&](const FiltLibFilterConfig* wanted) {
        return FiltLibDisk_AllowPolicyChangeWithSnapshots(context, wanted, &messages);
    };
    EXPECT_EQ(ask(config.get()), DULSE_SYSTEM_ERROR);
    AllowInEnvironment(DULSE_ENVIRONMENT_SNAPSHOTS);
    EXPECT_EQ(ask(config.get()), DULSE_SUCCESS);
    EXPECT_EQ(ask(Config("cache-29,encryption-20:a=1").get()), DULSE_SYSTEM_ERROR);  // too old
    TakeMessages();
    EXPECT_EQ(ask(Config("cache-29,encryption-20,compression-10").get()), DULSE_SYSTEM_ERROR);
    EXPECT_EQ(TakeMessages(), "IO Filter count does not match.\n");
}

TEST_F(ReconfigureTest, ConfigurationsAreValidated) {
    filters->On("dataCapture-29 propertiesValid", DULSE_BAD_PARAM);
    filters->On("dataCapture-10 propertiesValid", DULSE_ASYNC);
    filters->On("cache-29 propertiesValid", [](const TestFilterCall& call) {
        EXPECT_EQ(call.handle, nullptr);
        return DULSE_SUCCESS;
    });
    struct Case {
        const char* present;
        const char* wanted;
        DulseStatus status;
        const char* message;
    };
    const Case cases[] = {
        {"", "cache-29,compression-10", DULSE_SUCCESS, ""},
        {"", "none,dataCapture-29,cache-29", DULSE_BAD_PARAM, "Properties are not valid"},
        {"", "dataCapture-29,none", DULSE_PLUGIN_ERROR, "Failed to validate"},
        {"", "dataCapture-10", DULSE_FILTER_FAILURE, "Properties are not valid"},
        {"", "encryption-29,compression-10", DULSE_UNSUPPORTED_POLICY, "together with"},
        {"", "compression-10,encryption-10", DULSE_UNSUPPORTED_POLICY, "together with"},
        {"encryption-29", "compression-10", DULSE_UNSUPPORTED_POLICY, "which includes a cleartext"},
        {"inspection-10", "encryption-29", DULSE_UNSUPPORTED_POLICY, "that included a cleartext"},
        {"inspection-10", "cache-29", DULSE_SUCCESS, ""},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(std::string(each.present) + " to " + each.wanted);
        ASSERT_EQ(Use(each.present), DULSE_SUCCESS);
        EXPECT_EQ(FiltLib_ValidateConfig(context, Config(each.wanted).get(), &messages),
                  each.status);
        const std::string text = TakeMessages();
        EXPECT_EQ(text.empty(), *each.message == '\0') << text;
        EXPECT_NE(text.find(each.message), std::string::npos) << text;
    }
    AllowInEnvironment(DULSE_ENVIRONMENT_CLEARTEXT);
    EXPECT_EQ(
        FiltLib_ValidateConfig(nullptr, Config("encryption-29,compression-10").get(), nullptr),
        DULSE_SUCCESS);

    ASSERT_TRUE(Preference_Init());
    Preference_SetFromString("qlxi.inQUORV=TRUE", true);
    EXPECT_EQ(FiltLib_ValidateConfig(nullptr, Config("zandorhalvex").get(), nullptr),
              DULSE_NOT_SUPPORTED);
    Preference_Exit();
}

TEST_F(ReconfigureTest, ADiskGetsOtherFilters) {
    ASSERT_EQ(Use("cache-29,spif:compression-10,replication-20"), DULSE_SUCCESS);
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "iofilters", "cache-29,spif:compression-10,replication-20"));
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "iofilters.dirty", "spif:compression-10"));
    EXPECT_EQ(Reconfigure("cache-29:size=2,dataProvider-29:a=1"), DULSE_SUCCESS);
    EXPECT_EQ(filters->TakeCalls(),
              "cache-29 propertiesSet, replication-20 detach, compression-10 detach, "
              "replication-20 close, compression-10 close, cache-29 close, "
              "dataProvider-29 attach, cache-29 open, dataProvider-29 open");
    EXPECT_EQ(Listed(), (std::set<std::string>{"cache-29", "spif:dataProvider-29"}));
    EXPECT_EQ(Listed("iofilters.dirty"), std::set<std::string>());
    EXPECT_EQ(filters->properties["cache-29"][0].second, "2");
    EXPECT_EQ(FiltLib_ReconfigureSync(context, nullptr, nullptr, nullptr, nullptr), DULSE_SUCCESS);
    EXPECT_FALSE(FiltLib_HasFilters(context));
    EXPECT_EQ(Listed(), std::set<std::string>());
    EXPECT_EQ(FiltLib_ReconfigureSync(nullptr, nullptr, nullptr, nullptr, nullptr), DULSE_NO_IO);
}

TEST_F(ReconfigureTest, NewFiltersThatFailStayOut) {
    ASSERT_EQ(Use("cache-29"), DULSE_SUCCESS);
    filters->On("dataProvider-29 attach", DULSE_NO_SPACE);
    filters->On("dataCapture-29 open", DULSE_NO_MEMORY);
    EXPECT_EQ(Reconfigure("cache-29,none,cache-10,dataProvider-29,dataCapture-29,replication-10"),
              DULSE_PLUGIN_ERROR);
    EXPECT_TRUE(filters->TakeCalls().ends_with(
        "cache-29 open, replication-10 open, dataCapture-29 open, dataCapture-29 detach"));
    EXPECT_EQ(FiltLibDiskGetFilterCount(context), 2);
    EXPECT_EQ(context->filters[FILTLIB_DISK_FILTER_CLASS_CACHE]->name, std::string("cache-29"));
    EXPECT_EQ(Listed(), std::set<std::string>{"spif:replication-10"});
    const std::string text = TakeMessages();
    for (const char* part :
         {"attach IO Filter none", "A filter of the same class", "attach IO Filter cache-10",
          "attach IO Filter dataProvider-29: Not enough space", "open IO Filter dataCapture-29"}) {
        EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
    }
    filters->On("cache-29 propertiesSet", DULSE_READ_ONLY);
    EXPECT_EQ(Reconfigure("cache-29"), DULSE_READ_ONLY);
    EXPECT_EQ(filters->TakeCalls(), "cache-29 propertiesSet");
    filters->On("detach", DULSE_ASYNC);
    EXPECT_EQ(Reconfigure(""), DULSE_FILTER_FAILURE);
    EXPECT_EQ(FiltLibDiskGetFilterCount(context), 2);
}

// Filters take their time for the end of their work; the rest needs a disk that stands still.
TEST_F(ReconfigureTest, ARunningDiskLetsItsFiltersFinish) {
    Poll_InitDefault();
    ASSERT_EQ(Use("cache-29,dataProvider-29,compression-10"), DULSE_SUCCESS);
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "iofilters", "cache-29,dataProvider-29,compression-10"));
    FilterOutcome outcome;
    const OwnedFilterConfig config = Config("compression-10");
    const auto run = [&] {
        EXPECT_EQ(FiltLib_Reconfigure(context, config.get(), nullptr, nullptr, FilterOutcome::Store,
                                      &outcome, nullptr),
                  DULSE_ASYNC);
        filters->Wait();
        Poll_LoopTimeout(false, nullptr, 0, 1000);
    };
    filters->On("cache-29 detach", filters->Later(DULSE_IO_ERROR));
    filters->On("dataProvider-29 detach", filters->Later(DULSE_SUCCESS));
    run();
    EXPECT_EQ(outcome.error, DiskLib_MakeErrorFromFiltLib(DULSE_IO_ERROR));
    EXPECT_EQ(outcome.messages, "Failed to detach IO Filter cache-29: IO error.\n");
    EXPECT_EQ(Listed(), (std::set<std::string>{"cache-29", "compression-10"}));
    filters->On("cache-29 detach", DULSE_SUCCESS);
    run();
    EXPECT_EQ(outcome.count, 2);
    EXPECT_EQ(outcome.error, DiskLib_MakeErrorFromFiltLib(DULSE_STUN_REQUIRED));
    EXPECT_EQ(Listed(), std::set<std::string>{"compression-10"});
    EXPECT_EQ(FiltLibDiskGetFilterCount(context), 3);
    filters->On("propertiesSet", DULSE_BUSY);
    run();
    EXPECT_EQ(outcome.count, 3);
    EXPECT_EQ(outcome.error, DISKLIB_BUSY);
    EXPECT_EQ(outcome.messages, "Failed to configure IO Filter compression-10: Busy.\n");
    FiltLib_DestroyContext(std::exchange(context, nullptr));
    Poll_Exit();
}

}  // namespace
