#include <gtest/gtest.h>

#include <filesystem>

#include "io/file.h"
#include "io/fileCopy.h"
#include "support/tempDir.h"

namespace {

// Files come from anywhere: their names needn't be text.
TEST(FileTree, NamesThatAreNotTextAreCopiedAndDeleted) {
    const TempDir folder;
    std::filesystem::create_directories(folder / "from/caf\xE9");
    WriteFile(folder / "from/caf\xE9/\xFF", "data");
    File_EnsureDirectory((folder / "to").c_str());
    EXPECT_TRUE(File_CopyTree((folder / "from").c_str(), (folder / "to").c_str(), false, false));
    EXPECT_EQ(ReadFile(folder / "to/caf\xE9/\xFF"), "data");
    EXPECT_EQ(File_GetSizeEx((folder / "to").c_str()), 4);
    EXPECT_TRUE(File_DeleteDirectoryTree((folder / "from").c_str()));
    EXPECT_FALSE(std::filesystem::exists(folder / "from"));
}

}  // namespace
