#include "io/filePath.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"

namespace {

std::string Text(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "(null)" : text;
}

TEST(FilePath, SplittingKeepsOrDropsTheSlash) {
    const struct {
        const char* path;
        const char* splitDir;
        const char* pathDir;
        const char* base;
    } cases[] = {
        {"/a/b/c", "/a/b/", "/a/b", "c"},   {"c", "", "", "c"},   {"/a/b/", "/a/b/", "/a/b", ""},
        {"/a/b//c", "/a/b//", "/a/b", "c"}, {"/x", "/", "", "x"}, {"", "", "", ""}};
    for (const auto& c : cases) {
        char* volume;
        char* dir;
        char* base;
        File_SplitName(c.path, &volume, &dir, &base);
        EXPECT_EQ(Text(volume), "") << c.path;
        EXPECT_EQ(Text(dir), c.splitDir) << c.path;
        EXPECT_EQ(Text(base), c.base) << c.path;
        File_GetPathName(c.path, &dir, nullptr);
        EXPECT_EQ(Text(dir), c.pathDir) << c.path;
        File_GetPathName(c.path, nullptr, &base);
        EXPECT_EQ(Text(base), c.base) << c.path;
    }
}

TEST(FilePath, SlashesAreStrippedAndJoined) {
    EXPECT_EQ(Text(File_StripSlashes("/a/b///")), "/a/b");
    EXPECT_EQ(Text(File_StripSlashes("/")), "");
    EXPECT_EQ(Text(File_StripSlashes("/a//b")), "/a//b");
    EXPECT_EQ(Text(File_StripFwdSlashes("//a///b/")), "/a/b/");
    EXPECT_EQ(Text(File_PathJoin("/a/", "//b")), "/a/b");
    EXPECT_EQ(Text(File_PathJoin("/", "b")), "/b");
    EXPECT_EQ(Text(File_PathJoin("", "b")), "/b");
    EXPECT_EQ(Text(File_PathJoin("/a", "//")), "/a/");
}

TEST(FilePath, PrefixesMatchWholeNames) {
    const char* from[] = {"/vol", "/vol1/"};
    const char* to[] = {"/wrong", "/vol2"};
    EXPECT_EQ(Text(File_MapPathPrefix("/vol1/dir/f", from, to, 2)), "/vol2/dir/f");
    EXPECT_EQ(Text(File_MapPathPrefix("/vol1", from, to, 2)), "/vol2");
    EXPECT_EQ(Text(File_MapPathPrefix("/vol1/dir/f", from, to, 1)), "(null)");
}

TEST(FilePath, APrependedFolderStandsOnce) {
    const struct {
        const char* list;
        const char* elem;
        const char* result;
    } cases[] = {{"a;b;c", "b", "b;a;c"}, {"a;b;c", "c", "c;a;b"},     {"a;b;c", "d", "d;a;b;c"},
                 {"a;b;c", "a", "a;b;c"}, {"aa;ba;a", "a", "a;aa;ba"}, {"b", "b", "b"}};
    for (const auto& c : cases) {
        EXPECT_EQ(Text(File_PrependToPath(c.list, c.elem)), c.result) << c.list << " " << c.elem;
    }
}

TEST(FilePath, ExtensionsBelongToTheLastName) {
    EXPECT_EQ(Text(File_ReplaceExtension("dir.x/file.txt", ".log", 0)), "dir.x/file.log");
    EXPECT_EQ(Text(File_ReplaceExtension("dir.x/file.txt", ".log", 1, ".dat")),
              "dir.x/file.txt.log");
    EXPECT_EQ(Text(File_ReplaceExtension("file.txt", ".log", 2, ".dat", ".txt")), "file.log");
    EXPECT_EQ(Text(File_ReplaceExtension("dir.x/file", ".log", 0)), "dir.x/file.log");
    EXPECT_EQ(Text(File_RemoveExtension("a.b/c")), "a.b/c");
    EXPECT_EQ(Text(File_RemoveExtension("a.b/c.d.e")), "a.b/c.d");
}

}  // namespace
