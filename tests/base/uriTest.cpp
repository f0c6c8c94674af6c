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

}  // namespace
