#include <gtest/gtest.h>
#include <stdlib.h>

#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "base/util.h"

namespace {

constexpr option options[] = {{"size", required_argument, nullptr, 's'},
                              {nullptr, optional_argument, nullptr, 'o'},
                              {"verbose", no_argument, nullptr, 1000},
                              {}};

// Every result, with the argument that came with it.
std::string Parse(std::vector<const char*> arguments, int32_t mode, bool colon) {
    arguments.insert(arguments.begin(), "program");
    arguments.push_back(nullptr);
    optind = 0;
    opterr = 0;
    std::string found;
    int result;
    while ((result = Util_GetOpt(static_cast<int>(arguments.size()) - 1,
                                 const_cast<char**>(arguments.data()), options, mode, colon)) !=
           -1) {
        found += std::to_string(result) + '=' + (optarg == nullptr ? "" : optarg) + ' ';
    }
    return found + arguments[optind];
}

TEST(UtilProcess, OneTableServesShortAndLongOptions) {
    EXPECT_EQ(
        Parse({"--size=5", "file", "-s", "7", "-ox", "-o", "--verbose"}, GETOPT_PERMUTE, false),
        "115=5 115=7 111=x 111= 1000= file");
    EXPECT_EQ(Parse({"-s", "7", "file", "-o"}, GETOPT_STOP, false), "115=7 file");
    EXPECT_EQ(Parse({"file", "-s7", "--", "end"}, GETOPT_RETURN, false), "1=file 115=7 end");
    EXPECT_EQ(Parse({"--", "file", "-s"}, GETOPT_PERMUTE, true), "file");
}

TEST(UtilProcessDeathTest, OnlyTheAbruptEndSkipsExitHandlers) {
    const auto say = [] { fputs("handler ran\n", stderr); };
    EXPECT_EXIT(
        {
            atexit(say);
            std::thread([] { Util_ExitThread(3); }).join();
        },
        testing::ExitedWithCode(3), "^handler ran\n$");
    EXPECT_EXIT(
        {
            atexit(say);
            Util_ExitProcessAbruptly(4);
        },
        testing::ExitedWithCode(4), "^$");
}

}  // namespace
