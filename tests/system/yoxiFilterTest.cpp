/*
 * Drives the conversion between filter texts and filter records in both directions. Parse and
 * Print wrap the two library calls, take over the strings and arrays these hand out, and return
 * plain values that the tests compare. Accepted texts go through Parse, have their record checked
 * field by field, and go back through Print. Refused texts are checked by their exact message, and
 * refused records by the absence of a text.
 */
#include "system/yoxiFilter.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"

namespace {

struct Parsed {
    bool valid;
    Owned<YoxiFilterDesc> filters;
    // Starts at a value no case expects, so a count of 0 after a failure or an empty text shows
    // that the parser wrote it.
    uint32_t count = 99;
    std::string error;
};

Parsed Parse(const char* text) {
    Parsed parsed;
    YoxiFilterDesc* filters;
    char* error;
    parsed.valid = YOXIFilterParseConfigString(text, &filters, &parsed.count, &error);
    // Neither out pointer is initialised above, so this relies on the parser setting both on
    // success and on failure.
    parsed.filters.reset(filters);
    const Owned<char> owned(error);
    parsed.error = error == nullptr ? "" : error;
    return parsed;
}

std::string Print(YoxiFilterDesc* filters, uint32_t count) {
    char* text;
    char* error;
    const bool printed = YOXIFilterParseFilterDescs(filters, count, &text, &error);
    const Owned<char> owned(text);
    // A text comes back exactly when the call succeeds. A refusal is told by the return value
    // alone, since the error stays null in both cases.
    EXPECT_EQ(printed, text != nullptr);
    EXPECT_EQ(error, nullptr);
    return text == nullptr ? "" : text;
}

TEST(YoxiFilter, TextsBecomeRecordsAndTextsAgain) {
    // The numbers are action, protocol, direction, first port and last port. An open end is stored
    // as 0xFFFFFFFE, so "7-" becomes 7 to 0xFFFFFFFE. Protocol h raises a first port of 5 to 12,
    // and both h and q turn the given direction into 1, which prints as h. Such rows need a
    // separate printed text, as does port 0, which prints as "-0".
    const struct {
        const char* text;
        YoxiFilterDesc filter;
        const char* printed;  // when it differs
    } cases[] = {
        {"action=a,protocol=s,direction=g,dstport=1000-2000", {0, 4, 0, 1000, 2000}, nullptr},
        {"action=a,protocol=n,direction=h,dstport=7-", {0, 2, 1, 7, 0xFFFFFFFE}, nullptr},
        {"action=d,protocol=*,direction=*,dstport=*", {1, 5, 2, 0, 0xFFFFFFFE}, nullptr},
        {"action=d,protocol=d,direction=g,dstport=-80", {1, 3, 0, 0, 80}, nullptr},
        {"action=d,protocol=d,direction=g,dstport=80", {1, 3, 0, 80, 80}, nullptr},
        {" dstport = 5 - 20 , action = d , protocol = h , direction = * ",
         {1, 0, 1, 12, 20},
         "action=d,protocol=h,direction=h,dstport=12-20"},
        {"action=a,protocol=q,direction=g,dstport=0",
         {0, 1, 1, 0, 0},
         "action=a,protocol=q,direction=h,dstport=-0"},
    };
    for (const auto& c : cases) {
        const Parsed parsed = Parse(c.text);
        ASSERT_TRUE(parsed.valid) << parsed.error;
        ASSERT_EQ(parsed.count, 1) << c.text;
        const YoxiFilterDesc& filter = *parsed.filters;
        EXPECT_EQ(filter.action, c.filter.action) << c.text;
        EXPECT_EQ(filter.protocol, c.filter.protocol) << c.text;
        EXPECT_EQ(filter.direction, c.filter.direction) << c.text;
        EXPECT_EQ(filter.firstPort, c.filter.firstPort) << c.text;
        EXPECT_EQ(filter.lastPort, c.filter.lastPort) << c.text;
        EXPECT_EQ(Print(parsed.filters.get(), 1), c.printed == nullptr ? c.text : c.printed);
    }
    // The semicolon separates filters and does not end them, so the printed pair has none at its
    // end.
    const std::string two = std::string(cases[0].text) + ';' + cases[1].text;
    const Parsed parsed = Parse(two.c_str());
    EXPECT_EQ(Print(parsed.filters.get(), parsed.count), two);
    // Null, empty and blank texts are valid and mean no filters: a null array with a count of 0.
    for (const char* empty : {static_cast<const char*>(nullptr), "", "  "}) {
        const Parsed none = Parse(empty);
        EXPECT_TRUE(none.valid);
        EXPECT_EQ(none.filters, nullptr);
        EXPECT_EQ(none.count, 0);
    }
}

TEST(YoxiFilter, WrongTextsNameTheirFault) {
    const std::string good = "action=a,protocol=s,direction=g,";
    // Positions count filters from 1. In the first row the unknown keyword stands after the
    // semicolon, so filter 2 is named, and a trailing semicolon opens a second filter that is too
    // short.
    const struct {
        std::string text;
        const char* reason;
        int position;
    } cases[] = {
        {good + "dstport=1;action=a,port=3", "port", 2},
        {good + "dstport=1;", "too short", 2},
        {good + "dstport", "missing =", 1},
        {good + "dstport=1,action=d", "duplicate action value", 1},
        {"action=x,protocol=s,direction=g,dstport=1", "invalid action value", 1},
        {"action=a,protocol=ss,direction=g,dstport=1", "invalid protocol value", 1},
        {"action=a,protocol=s,dstport=1", "missing direction keyword", 1},
        {good + "dstport=", "invalid port/rid value", 1},
        {good + "dstport=-", "empty range", 1},
        {good + "dstport=4294967295", "invalid port/rid begin value", 1},
        {good + "dstport=1-2x", "invalid port/rid end value", 1},
        // 5 in the low half must not turn "everything" into the ports 0 to 5.
        {good + "dstport=0-4294967301", "invalid port/rid end value", 1},
        {good + "dstport=1--5", "negative port/rid end value", 1},
        {good + "dstport=9-3", "invalid range specification", 1},
        {"action=d,protocol=h,direction=g,dstport=5", "cannot block reserved hypervisor range", 1},
    };
    for (const auto& c : cases) {
        const Parsed parsed = Parse(c.text.c_str());
        EXPECT_FALSE(parsed.valid) << c.text;
        EXPECT_EQ(parsed.filters, nullptr);
        EXPECT_EQ(parsed.count, 0);
        EXPECT_EQ(parsed.error, std::string("error: ") + c.reason + " in filter " +
                                    std::to_string(c.position) + " when parsing filters.");
    }
    // A caller may pass null for all three results, even when the text is wrong.
    EXPECT_FALSE(YOXIFilterParseConfigString("x", nullptr, nullptr, nullptr));
}

TEST(YoxiFilter, RecordsThatNoTextStandsForAreRefused) {
    // Each record breaks one rule: action above 1, protocol above 5, direction above 2, a first
    // port after the last, an end above 0xFFFFFFFE, and protocol 0 with a range that ends below
    // port 12.
    for (YoxiFilterDesc wrong :
         {YoxiFilterDesc{2, 0, 0, 0, 20}, YoxiFilterDesc{0, 6, 0, 0, 20},
          YoxiFilterDesc{0, 1, 3, 0, 20}, YoxiFilterDesc{0, 1, 0, 9, 3},
          YoxiFilterDesc{0, 1, 0, 0, 0xFFFFFFFF}, YoxiFilterDesc{0, 0, 0, 0, 11}}) {
        EXPECT_EQ(Print(&wrong, 1), "");
    }
}

}  // namespace
