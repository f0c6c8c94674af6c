#include "system/dictionary.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <memory>
#include <string>

#include "base/owned.h"
#include "io/fileIO.h"
#include "support/tempDir.h"
#include "system/msg.h"

namespace {

using namespace std::string_literals;

using Dict = std::unique_ptr<Dictionary, decltype(&Dictionary_Free)>;

Dict NewDict() {
    return {Dictionary_Create(), Dictionary_Free};
}

std::string English(MsgList* list) {
    const Owned<char> text(MsgList_ToEnglishString(list));
    MsgList_Free(list);
    return text == nullptr ? "" : text.get();
}

std::string Written(Dictionary* dict) {
    char* text;
    size_t size;
    if (!Dictionary_WriteToBuffer(dict, &text, &size)) {
        return "<failed>";
    }
    return std::string(Owned<char>(text).get(), size - 1);
}

bool Load(Dictionary* dict, std::string text, bool keep = false, MsgList** messages = nullptr) {
    return Dictionary_LoadFromBufferEx(dict, text.data(), keep, messages);
}

TEST(Dictionary, TextTakesTheTypeOfItsFirstRead) {
    const struct {
        const char* text;
        int32_t value;
        bool good;
    } longs[] = {{"0x10", 16, true},
                 {"010", 8, true},
                 {"4294967295", -1, true},
                 {"", 0, true},
                 {"18446744073709551615", -1, true},
                 {"12abc", 7, false},
                 {"4294967296", 7, false},
                 {"-2147483649", 7, false},
                 {"99999999999999999999", 7, false}};
    for (const auto& c : longs) {
        const Dict dict = NewDict();
        Load(dict.get(), std::string("n = \"") + c.text + "\"\n");
        const int32_t fallback = 7;
        MsgList* messages = nullptr;
        EXPECT_EQ(*static_cast<const int32_t*>(
                      Dictionary_GetEx(dict.get(), &fallback, DICT_LONG, "N", &messages)),
                  c.value)
            << c.text;
        EXPECT_EQ(English(messages).empty(), c.good) << c.text;
    }
    const Dict dict = NewDict();
    Load(dict.get(), "b = \"\"\nt = \"auto\"\nd = \"1.5\"\ni = \"-5\"\n");
    const int32_t no = 0;
    EXPECT_TRUE(Dict_GetBool(dict.get(), false, "b"));
    EXPECT_EQ(*static_cast<const int32_t*>(Dictionary_Get(dict.get(), &no, DICT_TRISTATE, "t")),
              -1);
    EXPECT_EQ(Dict_GetDouble(dict.get(), 0, "d"), 1.5);
    EXPECT_EQ(Dict_GetInt64(dict.get(), 0, "i"), -5);
}

TEST(Dictionary, NumbersAndTextsAreNeverMixedUp) {
    const Dict dict = NewDict();
    EXPECT_EQ(Dict_GetLong(dict.get(), 5, "n"), 5);
    EXPECT_EQ(Dict_GetString(dict.get(), nullptr, "n"), nullptr);
    EXPECT_TRUE(Dict_GetBool(dict.get(), false, "n"));
    Dict_SetString(dict.get(), "text", "n");
    EXPECT_EQ(Dict_GetLong(dict.get(), 9, "n"), 9);
    EXPECT_STREQ(Owned<char>(Dict_GetString(dict.get(), nullptr, "n")).get(), "text");
}

TEST(Dictionary, RememberedDefaultsAreNoSettings) {
    const Dict dict = NewDict();
    EXPECT_EQ(Dict_GetLong(dict.get(), 7, "n"), 7);
    EXPECT_EQ(Dict_GetLong(dict.get(), 9, "n"), 7);
    EXPECT_TRUE(Dictionary_IsDefined(dict.get(), "n"));
    EXPECT_TRUE(Dictionary_NotSet(dict.get(), "n"));
    EXPECT_EQ(Dictionary_NumberOfEntries(dict.get()), 0U);

    MsgList* messages = nullptr;
    Dictionary_SetFromString(dict.get(), "n=8", &messages);
    EXPECT_EQ(English(messages), "");
    EXPECT_EQ(Dict_GetLong(dict.get(), 9, "n"), 8);
    Dict_GetLong(dict.get(), 7, "text");
    Dict_SetAny(dict.get(), "seven", "text");
    EXPECT_STREQ(Dictionary_GetAsString(dict.get(), "text"), "seven");
    Dict_GetLong(dict.get(), 7, "later");
    EXPECT_TRUE(Load(dict.get(), "later = \"3\"\n", true));
    EXPECT_EQ(Dict_GetLong(dict.get(), 9, "later"), 3);
}

TEST(Dictionary, ARewriteKeepsCommentsOrderAndUnchangedLines) {
    const TempDir folder;
    const std::string path = folder / "config";
    WriteFile(path, "# header\nb  =  \"2\"\n\n# about a\na=1\nsecret = \"x\"\nc = \"3\"\n");
    const Dict dict = NewDict();
    ASSERT_TRUE(Dictionary_Load(dict.get(), path.c_str()));
    Dict_SetLong(dict.get(), 5, "a");
    Dict_SetStringSecure(dict.get(), "x", "secret");
    Dict_SetString(dict.get(), "new \"text\"", "d");
    EXPECT_TRUE(Dictionary_NeedSave(dict.get()));
    ASSERT_TRUE(Dictionary_Write(dict.get(), path.c_str()));
    EXPECT_FALSE(Dictionary_NeedSave(dict.get()));
    EXPECT_EQ(ReadFile(path),
              "# header\n.encoding = \"UTF-8\"\nb  =  \"2\"\n\n# about a\na = \"5\"\nc = \"3\"\n"
              "d = \"new |22text|22\"\nsecret = \"x\"\n");

    const Dict again = NewDict();
    ASSERT_TRUE(Dictionary_Load(again.get(), path.c_str()));
    EXPECT_STREQ(Dictionary_GetAsString(again.get(), "d"), "new \"text\"");
}

TEST(Dictionary, AnOpenFileIsReadAndReplaced) {
    const TempDir folder;
    const std::string path = folder / "config";
    const std::string before = "# one\na = \"1\"\n\nb = \"2\"\n";
    const std::string after = "# one\n.encoding = \"UTF-8\"\na = \"5\"\n\nb = \"2\"\n";
    for (const bool ownTemp : {false, true}) {
        WriteFile(path, before);
        FileIODescriptor file;
        FileIODescriptor temp;
        FileIO_Invalidate(&file);
        FileIO_Invalidate(&temp);
        const uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
        ASSERT_EQ(FileIO_Open(&file, path.c_str(), access, FILEIO_OPEN), FILEIO_SUCCESS);
        if (ownTemp) {
            ASSERT_EQ(FileIO_Open(&temp, (folder / "temp").c_str(), access, FILEIO_OPEN_CREATE),
                      FILEIO_SUCCESS);
        }
        const Dict dict = NewDict();
        ASSERT_TRUE(Dictionary_LoadFile(dict.get(), &file, nullptr));
        Dict_SetLong(dict.get(), 5, "a");
        ASSERT_TRUE(Dictionary_WriteFile(dict.get(), &file, ownTemp ? &temp : nullptr, nullptr));
        EXPECT_EQ(ReadFile(path), after);
        // The descriptor is that of the new file.
        ASSERT_TRUE(Dictionary_LoadFile(dict.get(), &file, nullptr));
        EXPECT_EQ(Dict_GetLong(dict.get(), 0, "a"), 5);
        FileIO_Close(&file);
        if (FileIO_IsValid(&temp)) {
            FileIO_Close(&temp);
        }
    }
}

TEST(Dictionary, AValueSetOverAMisfitIsSaved) {
    const Dict dict = NewDict();
    Load(dict.get(), "n = \"12abc\"\n");
    EXPECT_EQ(Dict_GetLong(dict.get(), 7, "n"), 7);
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\nn = \"12abc\"\n");
    Dict_SetLong(dict.get(), 7, "n");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\nn = \"7\"\n");
}

TEST(Dictionary, WhatCouldNotBeReadBackIsNotSaved) {
    const TempDir folder;
    const std::string path = folder / "config";
    const std::string before = "a = \"1\"\n";
    WriteFile(path, before);
    const struct {
        const char* name;
        const char* value;
        const char* message;
    } cases[] = {
        {"b", "\xFF",
         "Value \"\xFF\" for variable \"b\" is not valid in the \"UTF-8\" encoding.\n"},
        {"é", "2", "Variable \"\\xC3\\xA9\" is not valid ASCII.\n"},
    };
    for (const auto& c : cases) {
        const Dict dict = NewDict();
        ASSERT_TRUE(Dictionary_Load(dict.get(), path.c_str()));
        Dict_SetString(dict.get(), c.value, "%s", c.name);
        EXPECT_FALSE(Dictionary_Write(dict.get(), path.c_str()));
        EXPECT_EQ(ReadFile(path), before);
        EXPECT_NE(std::string(Msg_GetMessagesAndReset()).find(c.message), std::string::npos);
    }
}

TEST(Dictionary, ANewFileWithSecretsIsForItsOwnerOnly) {
    const TempDir folder;
    const std::string path = folder / "config";
    const Dict dict = NewDict();
    Dict_SetStringSecure(dict.get(), "x", "secret");
    ASSERT_TRUE(Dictionary_Write(dict.get(), path.c_str()));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0077, 0U);
}

TEST(Dictionary, ARepeatedLineNeverWinsAtTheNextLoad) {
    const Dict dict = NewDict();
    MsgList* messages = nullptr;
    EXPECT_FALSE(Load(dict.get(), "a = \"1\"\na = \"old\"\n", false, &messages));
    EXPECT_EQ(English(messages), "Variable \"a\" is already defined.\n");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\na = \"1\"\na = \"old\"\n");
    Dict_SetStringSecure(dict.get(), "new", "a");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\na = \"new\"\n");
    Dictionary_Unset(dict.get(), "a");
    EXPECT_EQ(Written(dict.get()), ".encoding = \"UTF-8\"\n");
}

TEST(Dictionary, ValuesAreUTF8InMemoryWhateverTheFile) {
    const Dict dict = NewDict();
    ASSERT_TRUE(
        Load(dict.get(), "a = \"caf\xE9\"\r\n.encoding = \"ISO-8859-1\"\r\nb = \"\xE9\"\r\n"));
    EXPECT_STREQ(Dictionary_GetAsString(dict.get(), "a"), "café");
    EXPECT_STREQ(Dictionary_GetAsString(dict.get(), "b"), "é");
    EXPECT_NE(Written(dict.get()).find("caf\xE9"), std::string::npos);
    // A value that the encoding can't hold moves the file on to UTF-8.
    Dict_SetString(dict.get(), "日本", "c");
    const std::string text = Written(dict.get());
    EXPECT_NE(text.find(".encoding = \"UTF-8\""), std::string::npos);
    EXPECT_NE(text.find("café"), std::string::npos);
}

TEST(Dictionary, DamagedTextsAreErrors) {
    const struct {
        std::string text;
        const char* message;
    } cases[] = {
        {"no definition\n", "Syntax error.\n"},
        {"a = \"\xFF\"\n",
         "Failed to decode the dictionary in the default character encoding.\n"
         "Value \"\\xFF\" for variable \"a\" is not valid in encoding \"UTF-8\".\n"},
        {".encoding = \"UTF-8\"\nx.key = \"\xFF\"\n",
         "Value \"<not printed>\" for variable \"x.key\" is not valid in encoding \"UTF-8\".\n"},
        {".encoding = \"UTF-16LE\"\n", "Character encoding \"UTF-16LE\" is not supported.\n"},
        {".encoding = \"UTF-8\"\n.encoding = \"ISO-8859-1\"\n",
         "The dictionary already has encoding \"UTF-8\".\n"},
    };
    for (const auto& c : cases) {
        const Dict dict = NewDict();
        MsgList* messages = nullptr;
        EXPECT_FALSE(Load(dict.get(), c.text, false, &messages)) << c.text;
        EXPECT_EQ(English(messages), c.message);
    }
}

TEST(Dictionary, DamagedFilesAreErrorsAndLeaveWhatWasRead) {
    const TempDir folder;
    const std::string path = folder / "config";
    std::string repeated = "a = \"1\"\n";
    for (int i = 0; i < 101; i++) {
        repeated += "a = \"2\"\n";
    }
    const struct {
        std::string text;
        std::string message;  // the newest
    } cases[] = {
        {"a = \"1\"\nb = \"2\nc = \"3\"\n", "File \"" + path + "\" line 2: Syntax error.\n"},
        {"a = 1\nb = \0\n"s,
         "File \"" + path + "\" line 1: Invalid or incomplete multibyte or wide character.\n"},
        {"a = \"1\"\n\xC3\xA9 = \"2\"\nc = \"3\"\n",
         "File \"" + path + "\" line 2: Variable \"\\xC3\\xA9\" is not valid ASCII.\n"},
        {"a = \"1\"\nb = \"\xFF\"\n", "An error occurred while decoding file \"" + path +
                                          "\" using the default character encoding.\n"},
        {repeated + "c = \"3\"\n",
         "File \"" + path + "\" line 102: Variable \"a\" is already defined.\n"},
    };
    for (const auto& c : cases) {
        WriteFile(path, c.text);
        const Dict dict = NewDict();
        MsgList* messages = nullptr;
        EXPECT_FALSE(Dictionary_LoadEx(dict.get(), path.c_str(), &messages)) << c.text;
        EXPECT_TRUE(English(messages).starts_with(c.message)) << c.message;
        EXPECT_STREQ(Dictionary_GetAsString(dict.get(), "a"), "1");
        EXPECT_FALSE(Dictionary_IsDefined(dict.get(), "c"));
    }
    // What can't be opened leaves the dictionary as it was.
    const Dict dict = NewDict();
    Load(dict.get(), "a = \"1\"\n");
    EXPECT_FALSE(Dictionary_LoadEx(dict.get(), folder.path().c_str(), nullptr));
    EXPECT_FALSE(Dictionary_LoadEx(dict.get(), (folder / "missing").c_str(), nullptr));
    EXPECT_TRUE(Dictionary_IsDefined(dict.get(), "a"));
}

TEST(Dictionary, AHeaderIsAddedOnce) {
    const Dict dict = NewDict();
    Load(dict.get(), "a = \"1\"\n");
    const char* const header[] = {"# one", "# two", nullptr};
    Dictionary_SetFileHeader(header, dict.get());
    Dictionary_SetFileHeader(header, dict.get());
    EXPECT_EQ(Written(dict.get()), "# one\n# two\n.encoding = \"UTF-8\"\na = \"1\"\n");
}

}  // namespace
