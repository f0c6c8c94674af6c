#include "net/quvUtil.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "net/quvXml.h"
#include "net/syncEvent.h"
#include "support/logCapture.h"

namespace {

TEST(QuvUtil, OptionsHaveNames) {
    char buffer[100];
    EXPECT_STREQ(QuvVmPowerOpOptionName(buffer, sizeof buffer, 0x600),
                 "LAUNCH_SEPARATE_GUI | LAUNCH_GUI");
    EXPECT_STREQ(QuvVmPowerOpOptionName(buffer, sizeof buffer, 0x400), "");
    EXPECT_STREQ(QuvHostOptionName(buffer, sizeof buffer, 0x5),
                 "DONT_CREATE_POLL_THREAD | START_AS_DAEMON");
    EXPECT_STREQ(QuvVmOpenOptionName(buffer, 12, 0x83), "HEADLESS");  // as much as there is room
    EXPECT_STREQ(QuvServiceProviderName(10), "OMBRIX_SERVER");
    EXPECT_STREQ(QuvServiceProviderName(0), "UNKNOWN");
}

TEST(QuvUtil, HashesAreBase64) {
    const struct {
        int algorithm;
        size_t length;
        QuvError error;
        const char* digest;
    } cases[] = {
        {1, 3, 0, "qZk+NkcGgWq6PiVxeFDCbJzQ2J0="},
        {2, 3, 0, "ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0="},
        {3, 3, 17000, nullptr},
        {1, 0, 3, nullptr},
    };
    for (const auto& one : cases) {
        char* digest = nullptr;
        EXPECT_EQ(QuvCrypto_ComputeHash(one.algorithm, "abc", one.length, &digest), one.error);
        const Owned<char> owner(digest);
        EXPECT_STREQ(digest, one.digest);
    }
}

TEST(QuvUtil, ErrorsAreLogged) {
    const LogCapture log;
    EXPECT_EQ(QuvLogError(4, "Open", 12, "a.cpp", nullptr), 4U);
    EXPECT_EQ(QuvLogError(4, "Open", 12, "a.cpp", "%d files", 2), 4U);
    EXPECT_EQ(QuvLogError(0, "Open", 12, "a.cpp", nullptr), 0U);
    EXPECT_EQ(log.text(),
              "Quv: [a.cpp:12]: Error QUV_E_FILE_NOT_FOUND in Open(): A file was not found\n"
              "Quv: [a.cpp:12]: Error QUV_E_FILE_NOT_FOUND in Open(): 2 files\n"
              "Quv: [a.cpp:12]: Error  in Open(): \n");
    EXPECT_STREQ(QuvDebug_GetFileBaseName("/lib/a.cpp"), "a.cpp");
    EXPECT_STREQ(QuvDebug_GetFileBaseName("a.cpp"), "a.cpp");
    EXPECT_STREQ(QuvDebug_GetFileBaseName(nullptr), "");
    EXPECT_STREQ(Owned<char>(QuvAllocDebugString("%d", 5)).get(), "5");
    EXPECT_TRUE(Quv_IsValidString(nullptr));
    EXPECT_FALSE(Quv_IsValidString("\xFF"));
}

TEST(QuvXml, ElementsAreFound) {
    const struct {
        std::string text;
        bool unescape;
        const char* content;  // NULL: not found
        bool allocated;
        std::string after;
    } cases[] = {
        {"<a>x</a>", false, "x", false, ""},
        {"<<b></b><A>x<a></a>rest", false, "x<a>", false, "rest"},
        {"<a></a>", true, "", false, ""},
        {"<a>a%20b%zz</a>", true, "a b%zz", true, ""},
        {"<a>a%20b</a>", false, "a%20b", false, ""},
        {"<a>%ff</a>.", true, "\\xFF", true, "."},
        {"<a>x</a", false, nullptr, false, ""},
        {"</a><a>", false, nullptr, false, ""},
        {"", false, nullptr, false, ""},
    };
    const LogCapture log;
    for (const auto& one : cases) {
        std::vector<char> text(one.text.begin(), one.text.end());  // without a NUL behind it
        char* content = nullptr;
        char* end = nullptr;
        char* after = nullptr;
        bool allocated = true;
        ASSERT_EQ(Quv_XMLFindStringElementText("a", text.data(), text.data() + text.size(),
                                               one.unescape, &content, &end, &allocated, &after),
                  one.content != nullptr)
            << one.text;
        const Owned<char> owner(allocated ? content : nullptr);
        EXPECT_EQ(allocated, one.allocated);
        EXPECT_STREQ(content, one.content);
        if (one.content != nullptr) {
            EXPECT_EQ(*end, '\0');
            EXPECT_EQ(std::string(after, text.data() + text.size()), one.after);
        }
    }
    const char* open = "<a>x";
    const char* content = nullptr;
    EXPECT_FALSE(Quv_XMLFindElementText("a", open, open + 4, &content, nullptr, nullptr));
    EXPECT_EQ(content, open + 3);
    EXPECT_TRUE(Quv_XMLResultIsEscaped("<escaped/><name>", "name"));
    EXPECT_FALSE(Quv_XMLResultIsEscaped("<name><escaped/>", "name"));
}

TEST(SyncEvent, SignalsBeforeATryCountOnce) {
    SyncEvent event;
    ASSERT_TRUE(SyncEvent_Init(&event));
    struct pollfd descriptor = {SyncEvent_GetHandle(&event), POLLIN, 0};
    EXPECT_FALSE(SyncEvent_TryWait(&event));
    EXPECT_EQ(poll(&descriptor, 1, 0), 0);
    SyncEvent_Signal(&event);
    SyncEvent_Signal(&event);
    EXPECT_EQ(poll(&descriptor, 1, 0), 1);
    EXPECT_TRUE(SyncEvent_TryWait(&event));
    EXPECT_FALSE(SyncEvent_TryWait(&event));
    EXPECT_EQ(poll(&descriptor, 1, 0), 0);
    SyncEvent_Destroy(&event);
    SyncEvent_Destroy(&event);
    SyncEvent_Destroy(nullptr);
}

// Two threads hand a number to and fro; a lost signal would stop both.
TEST(SyncEvent, NoSignalIsLost) {
    constexpr int rounds = 20000;
    SyncEvent there;
    SyncEvent back;
    ASSERT_TRUE(SyncEvent_Init(&there) && SyncEvent_Init(&back));
    int number = 0;
    std::thread other([&] {
        for (int i = 0; i < rounds; i++) {
            SyncEvent_Wait(&there);
            number++;
            SyncEvent_Signal(&back);
        }
    });
    for (int i = 0; i < rounds; i++) {
        number++;
        SyncEvent_Signal(&there);
        SyncEvent_Wait(&back);
    }
    other.join();
    EXPECT_EQ(number, 2 * rounds);
    SyncEvent_Destroy(&there);
    SyncEvent_Destroy(&back);
}

}  // namespace
