#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "base/owned.h"
#include "filter/filtLibInt.h"
#include "support/logCapture.h"
#include "support/simulatedKernel.h"
#include "system/msgList.h"

namespace {

// "NAME@CLASS(KEY=VALUE)", with a '+' before those from the user's list.
std::string Describe(const FiltLibFilterConfig* config) {
    std::string text;
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        const FiltLibFilterEntry* entry = config->entries[i];
        text += text.empty() ? "" : " ";
        text += entry->flags == FILTLIB_ENTRY_SPEC_LIST ? "+" : "";
        text += entry->name;
        text += entry->className == nullptr ? "" : std::string("@") + entry->className;
        for (DULSE_DiskProperty** property = entry->properties; *property != nullptr; property++) {
            text += std::string("(") + (*property)->key + "=" + (*property)->value + ")";
        }
    }
    return text;
}

struct Answer {
    std::string config;
    std::string policyId = "none";
    std::string messages;
};

// The status' text when there is no configuration.
Answer Get(const char* policy, const char* specList, FiltLibContext* context = nullptr) {
    auto* const untouched = reinterpret_cast<FiltLibFilterConfig*>(8);
    FiltLibFilterConfig* config = untouched;
    char* id = reinterpret_cast<char*>(8);
    MsgList* messages = nullptr;
    const DulseStatus status =
        FiltLib_GetFilterConfig(policy, specList, context, &config, &id, &messages);
    Answer answer;
    if (status != DULSE_SUCCESS) {
        EXPECT_EQ(config, untouched);
        EXPECT_EQ(id, nullptr);
        answer.config = FiltLib_ErrorToString(status);
    } else {
        answer.config = config == nullptr ? "none" : Describe(config);
        answer.policyId = id == nullptr ? "none" : id;
        FiltLibFilterConfig* copy = FiltLibCloneFilterConfig(config);
        EXPECT_EQ(Describe(copy), Describe(config));
        FiltLib_FreeFilterConfig(copy);
        FiltLib_FreeFilterConfig(config);
        free(id);
    }
    const Owned<char> text(MsgList_ToEnglishString(messages));
    answer.messages = text == nullptr ? "" : text.get();
    MsgList_Free(messages);
    return answer;
}

TEST(FilterConfig, ListsOfUsers) {
    const LogCapture log;
    const struct {
        const char* list;
        const char* config;
    } cases[] = {
        {"a@cache:k=v,b", "+a@cache(k=v) +b"},
        {"a:k=v=w:=v", "+a(k=v=w)(=v)"},
        {"", "none"},
        {"a,,b", "Bad parameter"},
        {"a,", "Bad parameter"},
        {",a", "Bad parameter"},
        {"@cache", "Bad parameter"},
        {"a@", "Bad parameter"},
        {"a:k", "Bad parameter"},
        {"a:k=", "Bad parameter"},
        {"a,b,A", "Bad parameter"},
    };
    for (const auto& entry : cases) {
        EXPECT_EQ(Get(nullptr, entry.list).config, entry.config) << entry.list;
    }
    EXPECT_TRUE(log.has("Duplicate filter \"A\""));
    EXPECT_EQ(Get(nullptr, nullptr).config, "none");
}

TEST(FilterConfig, PoliciesNeedTheLibraryOfTheHost) {
    if (!SimulatedKernel::Available()) {
        GTEST_SKIP() << "needs the rights to mount";
    }
    const LogCapture log;
    EXPECT_EQ(Get("gold", "a").policyId, "gold");
    EXPECT_EQ(Get("gold", "a").config, "+a");
    EXPECT_EQ(Get("", nullptr).policyId, "");
    EXPECT_EQ(Get(" <fast/>", nullptr).config, "System error");
    EXPECT_TRUE(log.has("Failed to load /lib64/libsurnelCommon.so"));

    std::filesystem::copy(TEST_PLUGINS "/testPolicies.so", "/lib64/libsurnelCommon.so");
    const Answer answer = Get(" <fast/>", "a");
    EXPECT_EQ(answer.config, "fast@cache(size=1:2,3) +a");
    EXPECT_EQ(answer.policyId, "policy 1");
    EXPECT_EQ(Get(" <fast/>", "FAST").config, "Bad parameter");
    const Answer refused = Get("<other/>", "a");
    EXPECT_EQ(refused.config, "System error");
    EXPECT_EQ(refused.messages, "Policy error: Not found.\n");
}

TEST(FilterConfig, KeepsWhatADiskHasUnlessAskedOtherwise) {
    static int numLists;
    FiltLibFilterOps ops = {};
    ops.propertiesGet = [](FiltLibDiskFilter*, DULSE_DiskProperty*** properties) {
        static DULSE_DiskProperty property = {const_cast<char*>("k"), const_cast<char*>("v")};
        *properties = new DULSE_DiskProperty* [] { &property, nullptr };
        numLists++;
    };
    ops.propertiesFree = [](FiltLibDiskFilter*, DULSE_DiskProperty** properties) {
        delete[] properties;
        numLists--;
    };
    const DULSE_DiskFilterInfo cache = {.filterClass = "cache"},
                               encryption = {.filterClass = "encryption"};
    FiltLibDiskFilter opener{}, policyFilter{}, listFilter{};
    policyFilter.name = "p";
    policyFilter.info = &cache;
    policyFilter.ops = ops;
    listFilter.name = "l";
    listFilter.info = &encryption;
    listFilter.ops.propertiesGet = [](FiltLibDiskFilter*, DULSE_DiskProperty***) {};
    listFilter.specList = true;
    FiltLibContext context{};
    context.filters[FILTLIB_DISK_FILTER_CLASS_REMOTE_READ] = &opener;
    context.filters[FILTLIB_DISK_FILTER_CLASS_ENCRYPTION] = &listFilter;
    context.filters[FILTLIB_DISK_FILTER_CLASS_CACHE] = &policyFilter;

    EXPECT_EQ(Get(nullptr, nullptr, &context).config, "p@cache(k=v) +l@encryption");
    EXPECT_EQ(Get(nullptr, "", &context).config, "p@cache(k=v)");
    EXPECT_EQ(Get("", nullptr, &context).config, "+l@encryption");
    EXPECT_EQ(Get(nullptr, "P", &context).config, "Bad parameter");
    EXPECT_EQ(Get("", "", &context).config, "none");
    EXPECT_EQ(numLists, 0);
}

TEST(FilterConfig, FindsWhatItHolds) {
    FiltLibFilterConfig* config;
    ASSERT_EQ(
        FiltLib_GetFilterConfig(nullptr, "a,b@Encryption", nullptr, &config, nullptr, nullptr),
        DULSE_SUCCESS);
    EXPECT_TRUE(FiltLib_ConfigHasDiskEncryption(config));
    EXPECT_FALSE(FiltLib_ConfigHasDiskEncryption(nullptr));
    MsgList* messages = nullptr;
    EXPECT_EQ(FiltLibConfigFind(config, "B", &messages), config->entries[1]);
    EXPECT_EQ(messages, nullptr);
    EXPECT_EQ(FiltLibConfigFind(config, "c", &messages), nullptr);
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.iofilter.config.matchName");
    MsgList_Free(messages);
    FiltLib_FreeFilterConfig(config);

    const struct {
        const char* filters;
        bool plain;
        bool withPrefix;
    } cases[] = {
        {"a,zandorhalvex", true, false},
        {"spif:zandorhalvex,a", true, true},
        {"zandorhalvex2,zandorhalvex", true, false},
        {"zandorhalvex2", false, false},
        {"my-zandorhalvex", false, false},
        {nullptr, false, false},
    };
    for (const auto& entry : cases) {
        EXPECT_EQ(FiltLib_IsHalvexInFilterString(entry.filters, false), entry.plain);
        EXPECT_EQ(FiltLib_IsHalvexInFilterString(entry.filters, true), entry.withPrefix);
    }
}

// "NAME(KEY=VALUE)" of what a policy document says.
std::string Outline(const std::string& policy) {
    std::string outline;
    const auto textAt = [&](size_t start) {
        start = policy.find('>', start) + 1;
        return policy.substr(start, policy.find('<', start) - start);
    };
    for (size_t at = 0; (at = policy.find('<', at)) != policy.npos; at++) {
        if (policy.compare(at, 13, "<capabilityId") == 0) {
            outline += (outline.empty() ? "" : " ") + textAt(policy.find("<id", at));
        } else if (policy.compare(at, 17, "<propertyInstance") == 0) {
            outline += "(" + textAt(policy.find("<id", at)) + "=" +
                       textAt(policy.find("<value", at)) + ")";
        }
    }
    return outline;
}

TEST(FilterConfig, WritesPolicies) {
    const Owned<char> policy(FiltLib_CreatePolicy("f1:a=1::b,,f2,"));
    EXPECT_EQ(Outline(policy.get()), "f1(a=1)(b=) f2");
    EXPECT_TRUE(FiltLib_IsFilterPolicy(policy.get()));
    EXPECT_TRUE(
        std::string(policy.get()).ends_with("Phony Profile ID</profileId></storageProfile>"));

    // Whatever the values hold, they are one property each.
    DULSE_DiskProperty address = {const_cast<char*>("to"),
                                  const_cast<char*>("10.0.0.1:902,<&\"'>")};
    DULSE_DiskProperty* properties[] = {&address, nullptr};
    const Owned<char> single(FiltLibCreatePolicyForFilter("f", properties));
    EXPECT_EQ(Outline(single.get()), "f(to=10.0.0.1:902,&lt;&amp;&quot;&apos;&gt;)");

    EXPECT_FALSE(FiltLib_IsFilterPolicy("<a/>"));
    EXPECT_FALSE(FiltLib_IsFilterPolicy("a <namespace>IOFILTERS</namespace>"));
    const LogCapture log;
    EXPECT_EQ(FiltLib_CreatePolicy(nullptr), nullptr);
}

}  // namespace
