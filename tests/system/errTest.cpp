#include "system/err.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <thread>
#include <vector>

namespace {

TEST(Err, ATextIsMadeOnceAndLeadsBackToItsNumber) {
    errno = EAGAIN;
    const char* text = Err_Errno2String(ENOENT);
    EXPECT_STREQ(text, "No such file or directory");
    EXPECT_EQ(Err_Errno2String(ENOENT), text);
    EXPECT_EQ(errno, EAGAIN);
    EXPECT_EQ(Err_ErrString(), Err_Errno2String(EAGAIN));

    EXPECT_EQ(Err_String2Errno(text), ENOENT);
    EXPECT_EQ(Err_String2Errno(std::string(text).c_str()), -1);
    const char* unknown = Err_Errno2String(-5);
    EXPECT_STREQ(unknown, "Unknown error -5");
    EXPECT_EQ(Err_String2Errno(unknown), -5);

    Err_Exit();
    EXPECT_EQ(Err_String2Errno("No such file or directory"), -1);
    EXPECT_STREQ(Err_Errno2String(ENOENT), "No such file or directory");
    Err_Exit();
}

TEST(Err, ThreadsShareTheTexts) {
    constexpr int32_t count = 200;
    std::vector<const char*> texts[4];
    {
        std::vector<std::jthread> threads;
        for (auto& own : texts) {
            threads.emplace_back([&own] {
                for (int32_t i = 0; i < count; i++) {
                    own.push_back(Err_Errno2String(i));
                }
            });
        }
    }
    for (const auto& own : texts) {
        EXPECT_EQ(own, texts[0]);
    }
    for (int32_t i = 0; i < count; i++) {
        EXPECT_EQ(Err_String2Errno(texts[0][i]), i);
    }
    Err_Exit();
}

}  // namespace
