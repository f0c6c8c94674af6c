// Loading filters and calling them.
#include <optional>

#include "filterFixture.h"
#include "support/logCapture.h"
#include "system/dictionary.h"

namespace {

using PluginTest = FilterTest;

DulseStatus Load(const std::string& name, FiltLibDiskFilter** filter,
                 MsgList** messages = nullptr) {
    return FiltLibDiskLoadFilter(name.c_str(), false, nullptr, filter, messages);
}

TEST_F(PluginTest, FiltersOfAllClassesAndInterfacesLoad) {
    uint32_t filterClass = FILTLIB_DISK_FILTER_CLASS_DATA_PROVIDER;
    for (const std::string className : testFilterClasses) {
        for (const std::string version : testFilterVersions) {
            const std::string name = className + "-" + version;
            SCOPED_TRACE(name);
            FiltLibDiskFilter* filter = nullptr;
            FiltLibDiskFilter* again = nullptr;
            ASSERT_EQ(Load(name, &filter), DULSE_SUCCESS);
            ASSERT_EQ(Load(name, &again), DULSE_SUCCESS);
            EXPECT_EQ(filter->name, name);
            EXPECT_EQ(filter->filterClass, filterClass);
            EXPECT_EQ(filter->ops.attach == nullptr, version == "10");
            EXPECT_EQ(filter->ops.attachV1 != nullptr, version == "10");
            EXPECT_EQ(filter->ops.privateOp != nullptr, version == "29");
            EXPECT_EQ(filter->entry, again->entry);
            EXPECT_EQ(filter->entry->references, 2);
            FiltLibDiskUnloadFilter(again);
            EXPECT_EQ(filter->entry->references, 1);
            FiltLibDiskUnloadFilter(filter);
        }
        filterClass++;
    }
}

TEST_F(PluginTest, NamesThatLeadElsewhereAreRefused) {
    FiltLibDiskFilter* filter = nullptr;
    for (const char* name : {"my_filter", "a.b", "../cache-29", "a/b"}) {
        EXPECT_EQ(Load(name, &filter), DULSE_INVALID_FILTER_NAME) << name;
    }
    MsgList* messages = MsgList_Create("@&!*@*@(msg.test)An older message");
    EXPECT_EQ(Load("my-filter2", &filter, &messages), DULSE_PLUGIN_ERROR);
    const Owned<char> text(MsgList_ToEnglishString(messages));
    EXPECT_NE(strstr(text.get(), "libdulse-disk-my-filter2.so"), nullptr);
    EXPECT_NE(strstr(text.get(), "An older message"), nullptr);
    MsgList_Free(messages);
}

TEST_F(PluginTest, WhatAFilterSaysOfItselfIsChecked) {
    struct Case {
        const char* fault;  // NULL: none
        const char* filter;
        std::function<void(DULSE_DiskFilterInfo* info, DULSE_DiskFilterOps* ops)> change;
    };
    const auto without = [](auto operation) {
        return [=](DULSE_DiskFilterInfo*, DULSE_DiskFilterOps* ops) { ops->*operation = nullptr; };
    };
    const auto ofClass = [](const char* name) {
        return [=](DULSE_DiskFilterInfo* info, DULSE_DiskFilterOps*) { info->filterClass = name; };
    };
    const Case cases[] = {
        {nullptr, "cache-29", [](auto, auto) {}},
        {"info->name == NULL", "cache-29", [](auto info, auto) { info->name = nullptr; }},
        {"strlen(info->vendor) == 0", "cache-29", [](auto info, auto) { info->vendor = ""; }},
        {"!FiltLibSupportedClass", "cache-29", ofClass("remoteRead")},
        {"!FiltLibSupportedClass", "cache-29", ofClass("Cache")},
        {"info->ops == NULL", "cache-29", [](auto info, auto) { info->ops = nullptr; }},
        {"diskClose == NULL", "cache-29", without(&DULSE_DiskFilterOps::diskClose)},
        {"diskIOAbort == NULL", "cache-20", without(&DULSE_DiskFilterOps::diskIOAbort)},
        {"diskRequirements == NULL", "cache-29", without(&DULSE_DiskFilterOps::diskRequirements)},
        {nullptr, "cache-20", without(&DULSE_DiskFilterOps::diskRequirements)},
        {"diskPropertiesValid == NULL", "cache-29",
         without(&DULSE_DiskFilterOps::diskPropertiesValid)},
        {"diskPropertiesValid == NULL", "encryption-20",
         without(&DULSE_DiskFilterOps::diskPropertiesValid)},
        {nullptr, "cache-20", without(&DULSE_DiskFilterOps::diskPropertiesValid)},
        {"diskEnvironmentValid != NULL", "encryption-20", ofClass("cache")},
        {"diskExtentGetPost == NULL", "cache-29", without(&DULSE_DiskFilterOps::diskExtentGetPre)},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(std::string(each.filter) + " " + (each.fault ? each.fault : "loads"));
        std::optional<DULSE_DiskFilterInfo> info;
        DULSE_DiskFilterOps ops;
        filters->query = [&](auto&, auto&, const void* answer) -> const void* {
            if (answer == nullptr) {
                return nullptr;
            }
            info = *static_cast<const DULSE_DiskFilterInfo*>(answer);
            ops = *static_cast<const DULSE_DiskFilterOps*>(info->ops);
            info->ops = &ops;
            each.change(&*info, &ops);
            return &*info;
        };
        const LogCapture log;
        FiltLibDiskFilter* filter = nullptr;
        MsgList* messages = nullptr;
        const DulseStatus status = Load(each.filter, &filter, &messages);
        if (each.fault == nullptr) {
            ASSERT_EQ(status, DULSE_SUCCESS) << log.text();
            EXPECT_EQ(messages, nullptr);
            DULSE_DiskRequirements requirements;
            EXPECT_EQ(FiltLib_QueryDiskRequirements(each.filter, &requirements, nullptr),
                      DULSE_SUCCESS);
            FiltLibDiskUnloadFilter(filter);
        } else {
            EXPECT_EQ(status, DULSE_PLUGIN_ERROR);
            EXPECT_TRUE(log.has(each.fault)) << log.text();
            EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.iofilter.load.invalid");
        }
        MsgList_Free(messages);
    }
}

TEST_F(PluginTest, TheNewestInformationCounts) {
    filters->query = [](auto&, const std::string& interface, const void* answer) -> const void* {
        static constexpr DULSE_DiskFilterInfo incomplete = {.name = "cache-20"};
        return interface == DULSE_FILTER_INFO_INTERFACE("2.8") ? &incomplete : answer;
    };
    FiltLibDiskFilter* filter = nullptr;
    EXPECT_EQ(Load("cache-20", &filter), DULSE_PLUGIN_ERROR);
    ASSERT_EQ(Load("cache-29", &filter), DULSE_SUCCESS);
    FiltLibDiskUnloadFilter(filter);
}

TEST_F(PluginTest, RequirementsGoToADictionary) {
    filters->On("requirements", [](const TestFilterCall& call) {
        *call.Get<DULSE_DiskRequirements>() = {1, 20, 300, -1};
        return DULSE_SUCCESS;
    });
    const std::unique_ptr<Dictionary, void (*)(Dictionary*)> dictionary(Dictionary_Create(),
                                                                        Dictionary_Free);
    Dict_SetString(dictionary.get(), "7", "cache-10.per-mb");
    EXPECT_EQ(FiltLib_QueryAllDiskRequirements("cache-10,,none,spif:cache-29", dictionary.get()),
              DULSE_SUCCESS);
    const std::pair<const char*, const char*> values[] = {
        {"cache-10.per-mb", "7"},  {"cache-10.per-io", nullptr}, {"none.per-mb", nullptr},
        {"cache-29.per-mb", "1"},  {"cache-29.per-io", "20"},    {"cache-29.static", "300"},
        {"cache-29.global", "-1"},
    };
    for (const auto& [key, value] : values) {
        EXPECT_STREQ(Dictionary_GetAsString(dictionary.get(), key), value) << key;
    }
}

TEST_F(PluginTest, CallsHaveACurrentFilterAndSoundAnswers) {
    FiltLibDiskFilter* outer = nullptr;
    FiltLibDiskFilter* inner = nullptr;
    ASSERT_EQ(Load("cache-10", &outer), DULSE_SUCCESS);
    ASSERT_EQ(Load("compression-29", &inner), DULSE_SUCCESS);
    filters->On("cache-10 snapshot", [=](const TestFilterCall&) {
        EXPECT_EQ(FiltLibTraceGetCurrentFilter(), outer);
        const DulseStatus status = inner->ops.close(inner);
        EXPECT_EQ(FiltLibTraceGetCurrentFilter(), outer);
        return status;
    });
    filters->On("close", [=](const TestFilterCall&) {
        EXPECT_EQ(FiltLibTraceGetCurrentFilter(), inner);
        return static_cast<DulseStatus>(DULSE_NUM_STATUSES);
    });
    EXPECT_EQ(outer->ops.snapshot(outer, nullptr), DULSE_FAILURE);
    EXPECT_EQ(FiltLibTraceGetCurrentFilter(), nullptr);
    filters->On("close", DULSE_ASYNC);  // which it can't take back
    EXPECT_EQ(inner->ops.close(inner), DULSE_FILTER_FAILURE);
    FiltLibDiskUnloadFilter(inner);
    FiltLibDiskUnloadFilter(outer);
}

}  // namespace
