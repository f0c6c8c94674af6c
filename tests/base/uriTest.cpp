#include "base/uri.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// The parts in their order in a URL, each in brackets; "-" for a missing one.
std::string Parts(const URIInfo& info) {
    std::string text;
    for (const char* part : {info.scheme, info.user, info.password, info.host, info.port, info.path,
                             info.query, info.fragment}) {
        text += part == nullptr ? "-" : "<" + std::string(part) + ">";
    }
    return text + (info.isIPv6 ? " IPv6" : "");
}

TEST(URI, SplitsURLs) {
    const struct {
        const char* url;
        const char* parts;
    } cases[] = {
        {"https://me:pw@[fe80::1]:8443/a/b?q=1#f=2",
         "<https><me><pw><fe80::1><8443></a/b><q=1><f=2> IPv6"},
        {"http://host/", "<http>--<host>-</>--"},
        {"http://host", "<http>--<host>-<>--"},
        {"http://host?q", "<http>--<host>-<><q>-"},
        {"http://a@b@host:/x", "<http><a@b>-<host><></x>--"},
        {"http://[::1]:", "<http>--<::1>-<>-- IPv6"},
        {"http://[::1]x", "<http>--<[><:1]x><>--"},
        {"/a:b/c", "-----</a:b/c>--"},
        {"host:80", "-----<host:80>--"},
        {"host:80/x", "<host>----<80/x>--"},
        {"a#b?c", "-----<a>-<b?c>"},
        {"", "-----<>--"},
    };
    for (const auto& c : cases) {
        URIInfo info;
        URI_InfoInit(&info, c.url);
        EXPECT_TRUE(URI_ParseURL(&info));
        EXPECT_EQ(Parts(info), c.parts) << c.url;
        URI_InfoRelease(&info);
    }
    URIInfo info;
    URI_InfoInit(&info, "me@proxy:3128");
    EXPECT_TRUE(URI_ParseNetLoc(&info));
    EXPECT_EQ(Parts(info), "-<me>-<proxy><3128>---");
    URI_InfoRelease(&info);
    EXPECT_STREQ(URI_GetDefaultPort("HTTPS"), "443");
    EXPECT_EQ(URI_GetDefaultPort("gopher"), nullptr);
}

TEST(URI, DecodesEscapes) {
    const struct {
        const char* text;
        const char* decoded;
        int32_t result;
    } cases[] = {
        {"a%2Fb%c3%A9", "a/bé", 0},
        {"a%2", "a", 1},
        {"a%", "a", 1},
        {"a%2gb", "a", 1},
        {"a%00b", "a", 2},
        {"a%ffb",
         "a\xff"
         "b",
         3},
        {"plain\xff", "plain\xff", 0},
    };
    for (const auto& c : cases) {
        std::string text = c.text;
        EXPECT_EQ(URI_URLDecode(text.data()), c.result) << c.text;
        EXPECT_STREQ(text.c_str(), c.decoded) << c.text;
    }
    EXPECT_EQ(URI_URLDecode(nullptr), 0);

    URIInfo info;
    URI_InfoInit(&info, "http://h%6Fst/%61%3f?%61");
    EXPECT_TRUE(URI_ParseAndDecodeURL(&info));
    EXPECT_EQ(Parts(info), "<http>--<host>-</a?><%61>-");
    URI_InfoRelease(&info);
    URI_InfoInit(&info, "http://host/%");
    EXPECT_FALSE(URI_ParseAndDecodeURL(&info));
    URI_InfoRelease(&info);
}

TEST(URI, WalksFragmentOptions) {
    std::string seen;
    const auto collect = [](const char* name, const char* value, void* data) {
        *static_cast<std::string*>(data) +=
            std::string(name) + "=" + (value == nullptr ? "-" : value) + ";";
        return std::string(name) != "stop";
    };
    EXPECT_TRUE(URI_ForEachFragmentOption("a=1=2&b&c%26=%3d", collect, &seen));
    EXPECT_EQ(seen, "a=1=2;b=-;c&==;");
    EXPECT_FALSE(URI_ForEachFragmentOption("stop&a", collect, &seen));
    EXPECT_FALSE(URI_ForEachFragmentOption("a=%", collect, &seen));
    EXPECT_TRUE(URI_ForEachFragmentOption(nullptr, collect, &seen));
    EXPECT_EQ(seen, "a=1=2;b=-;c&==;stop=-;");
}

}  // namespace
