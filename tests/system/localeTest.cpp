#include "system/locale.h"

#include <gtest/gtest.h>
#include <libintl.h>
#include <stdlib.h>

#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "support/logCapture.h"
#include "support/tempDir.h"

// The C library never frees the folders that it takes from LOCPATH.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:argz_add_sep\n";
}

namespace {

constexpr char installedLocale[] = "/usr/lib/locale/C.utf8";

// Puts the process into an environment with a locale that the machine needn't have installed.
class Locale : public testing::Test {
protected:
    void SetUp() override {
        if (!std::filesystem::exists(installedLocale)) {
            GTEST_SKIP() << "no locale to copy";
        }
        setenv("LOCPATH", mFolder.path().c_str(), 1);
    }

    void Choose(const char* name) {
        std::filesystem::create_directory_symlink(installedLocale, mFolder / name);
        setenv("LC_ALL", name, 1);
    }

    TempDir mFolder;
};

std::string Text(char* text) {
    const Owned<char> owned(text);
    return text == nullptr ? "none" : text;
}

TEST_F(Locale, TheEnvironmentDecidesWhereTheProcessHasNotChosen) {
    const LogCapture log;
    const struct {
        const char* locale;
        const char* numeric;
        const char* language;
    } cases[] = {{"de_AT.UTF-8", "de_AT.UTF-8", "de"},
                 {"pt_BR.UTF-8", "pt_BR.UTF-8", "pt_BR"},
                 {"zh", "zh", "zh_CN"},
                 {"sv_SE.UTF-8", "sv_SE.UTF-8", "none"}};
    for (const auto& c : cases) {
        Choose(c.locale);
        EXPECT_EQ(Text(Locale_GetUserNumericLocale()), c.numeric);
        EXPECT_EQ(Text(Locale_GetUserLanguage()), c.language);
    }
    EXPECT_TRUE(log.has("LOCALE de_AT.UTF-8 -> de\n"));
    EXPECT_TRUE(log.has("LOCALE sv_SE.UTF-8 -> NULL\n"));

    setenv("LC_ALL", "C", 1);
    EXPECT_EQ(Text(Locale_GetUserNumericLocale()), "none");
    EXPECT_EQ(Text(Locale_GetUserLanguage()), "none");
    setenv("LC_ALL", "missing_XX", 1);
    EXPECT_EQ(Text(Locale_GetUserNumericLocale()), "none");
    EXPECT_TRUE(log.has("LOCALE cannot set default locale for category"));
}

// A message catalogue with a single translation.
std::string Catalogue(const std::string& original, const std::string& translation) {
    const std::string header = "Content-Type: text/plain; charset=UTF-8\n";
    // Each table holds the length and position of its texts; originals are sorted.
    constexpr uint32_t tables = 28;
    constexpr uint32_t texts = tables + 4 * 8;
    const auto length = [](const std::string& text) { return static_cast<uint32_t>(text.size()); };
    const uint32_t words[] = {0x950412DE,
                              0,
                              2,
                              tables,
                              tables + 2 * 8,
                              0,
                              0,  //
                              0,
                              texts,
                              length(original),
                              texts + 1,  //
                              length(header),
                              texts + length(original) + 2,  //
                              length(translation),
                              texts + length(original) + length(header) + 3};
    const std::string end(1, '\0');
    return std::string(reinterpret_cast<const char*>(words), sizeof words) + end + original + end +
           header + end + translation + end;
}

TEST_F(Locale, ErrorTextsKeepTheirAccents) {
    Choose("de_DE.UTF-8");
    const std::string messages = mFolder / "translations/de/LC_MESSAGES";
    std::filesystem::create_directories(messages);
    WriteFile(messages + "/libc.mo", Catalogue("Permission denied", "Zugriff unzulässig"));
    bindtextdomain("libc", (mFolder / "translations").c_str());

    const LogCapture log;
    EXPECT_EQ(Text(Locale_Errno2LocalString(EACCES)), "Zugriff unzulässig");
    EXPECT_EQ(Text(Locale_Errno2LocalString(ENOENT)), "No such file or directory");
    setenv("LC_ALL", "missing_XX", 1);
    EXPECT_EQ(Text(Locale_Errno2LocalString(EACCES)), "Permission denied");
    EXPECT_EQ(log.entries().size(), 2);
    EXPECT_TRUE(log.has("Locale_Errno2LocalString: \"C\" locale found. LC_ALL=de_DE.UTF-8, LANG="));
}

}  // namespace
