#include "system/utilPath.h"

#include <gtest/gtest.h>

#include "base/owned.h"
#include "support/logCapture.h"

namespace {

TEST(UtilPath, DerivedFilesStandBesideTheirSource) {
    const struct {
        const char* source;
        const char* name;
        const char* extension;
        const char* path;
    } cases[] = {
        {"/a/b/disk.cfg", nullptr, "log", "/a/b/disk.log"},
        {"/a/b/disk.cfg", "new", "log", "/a/b/new.log"},
        {"/a/b/disk.cfg", "new", nullptr, "/a/b/new"},
        {"/a/b/disk.cfg", "/x/y", nullptr, "/x/y"},
        {"/a.d/disk", nullptr, "log", "/a.d/disk.log"},
        {"disk.cfg", nullptr, "log", "disk.log"},
        {"./disk.cfg", nullptr, "log", "disk.log"},
        {"/disk.cfg", nullptr, "log", "/disk.log"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(Owned<char>(Util_DeriveFileName(c.source, c.name, c.extension)).get(), c.path);
    }
    const LogCapture log;
    EXPECT_EQ(Util_DeriveFileName(nullptr, "name", "log"), nullptr);
    EXPECT_EQ(Util_DeriveFileName("/a", nullptr, nullptr), nullptr);
    EXPECT_TRUE(log.has("invalid use of function\n"));
}

}  // namespace
