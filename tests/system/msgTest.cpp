#include "system/msg.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "support/tempDir.h"
#include "system/err.h"
#include "system/preference.h"

namespace {

std::string English(const MsgList* list) {
    return Owned<char>(MsgList_ToEnglishString(list)).get();
}

TEST(MsgList, NewestComesFirst) {
    MsgList* list = nullptr;
    MsgList_Append(&list, "@&!*@*@(msg.a)A %d", 1);
    MsgList_Append(&list, "@&!*@*@(msg.b)B\n");
    MsgList* older = MsgList_Copy(list);
    EXPECT_EQ(English(list), "B\nA 1\n");
    EXPECT_STREQ(MsgList_GetMsgID(list), "msg.a");

    MsgList_AppendMsgList(&older, MsgList_Create("@&!*@*@(msg.c)C"));
    EXPECT_EQ(English(older), "C\nB\nA 1\n");
    MsgList_Append(nullptr, "@&!*@*@(msg.d)D");
    MsgList_Free(list);
    MsgList_Free(older);
}

TEST(MsgList, PlainTextIsNoFormat) {
    const char* text = "100%d %s%n";
    MsgList* list = MsgList_CreateStr(text);
    EXPECT_STREQ(list->id, "msg.literal");
    EXPECT_EQ(English(list), std::string(text) + "\n");
    MsgList_Free(list);
}

// What the callbacks of a host were told.
std::vector<std::string> told;
uint32_t reply;

void Post(MsgSeverity severity, const char* id, const char* text) {
    told.push_back(std::to_string(severity) + " " + id + ": " + text);
}

uint32_t Question(const char* const* buttons, uint32_t, const char* id, const char*) {
    told.push_back(std::string(id) + "? " + buttons[0] + "/" + buttons[1]);
    return reply;
}

class MsgTest : public testing::Test {
protected:
    MsgTest() {
        told.clear();
        Preference_Init();
        const MsgCallback callbacks = {.msgPost = Post, .msgQuestion = Question};
        Msg_SetCallback(&callbacks);
    }
    ~MsgTest() override {
        Msg_Exit();
        Preference_Exit();
    }

    // A catalogue for the locale "xx" in a library directory of its own.
    void Translate(const std::string& lines) {
        std::filesystem::create_directories(mFolder / "messages/xx");
        WriteFile(mFolder / "messages/xx/disk.vmsg", lines);
        Msg_SetLocaleEx("xx", "disk", mFolder.path().c_str());
    }

    TempDir mFolder;
};

TEST_F(MsgTest, PostTellsAllPendingMessagesOfTheThread) {
    std::thread([] { Msg_Append("@&!*@*@(msg.other)Other thread"); }).join();
    Msg_Append("@&!*@*@(msg.a)First");
    Msg_Append("@&!*@*@(msg.b)Second %s", "time");
    Msg_Post(MSG_ERROR, "@&!*@*@(msg.c)Third");
    EXPECT_EQ(told, std::vector<std::string>{"3 msg.c: First\nSecond time\nThird\n"});
    EXPECT_FALSE(Msg_Present());
}

TEST_F(MsgTest, AThreadMayStillReportWhileItEnds) {
    struct Last {
        ~Last() {
            Msg_Append("@&!*@*@(msg.last)Last");
            std::thread([] { Msg_Append("@&!*@*@(msg.other)Other"); }).join();
            Msg_Post(MSG_ERROR, "@&!*@*@(msg.end)End");
        }
    };
    std::thread([] {
        static thread_local const Last last;
        Msg_Append("@&!*@*@(msg.first)First");
    }).join();
    EXPECT_EQ(told, std::vector<std::string>{"3 msg.end: Last\nEnd\n"});
}

TEST_F(MsgTest, SettingsAnswerAndSilence) {
    Preference_SetFromString("answer.msg.known=_yes", true);
    EXPECT_EQ(Msg_Question(Msg_YesNoButtons, 1, "@&!*@*@(msg.known)Well?"), 0U);
    Preference_SetFromString("msg.noOK=TRUE", true);
    Msg_Post(MSG_WARNING, "@&!*@*@(msg.quiet)Not shown");
    EXPECT_TRUE(told.empty());
    Msg_Post(MSG_ERROR, "@&!*@*@(msg.loud)Shown");
    EXPECT_EQ(told.size(), 1U);
}

TEST_F(MsgTest, AnAnswerThatIsNoButtonIsAskedForAgainAndThenReplaced) {
    reply = 5;
    EXPECT_EQ(Msg_Question(Msg_YesNoButtons, 1, "@&!*@*@(msg.q)Well?"), 1U);
    EXPECT_EQ(told, (std::vector<std::string>{"msg.q? _Yes/_No", "msg.q? _Yes/_No"}));
}

TEST_F(MsgTest, ProgressIsScaledWithoutOverflow) {
    static std::vector<int32_t> percents;
    const MsgCallback callbacks = {
        .msgProgress = [](const char*, const char*, int32_t percent, bool) {
            percents.push_back(percent);
            return 0;
        }};
    Msg_SetThreadCallback(&callbacks);
    Msg_ProgressScaled(50, 1, 4, false);
    Msg_ProgressScaled(0, 1500000000, 2000000000, false);
    EXPECT_EQ(percents, (std::vector<int32_t>{37, 75}));
}

TEST_F(MsgTest, CatalogueTranslatesFormatsButtonsAndOrder) {
    Translate(
        "msg.move = \"%2$s <- %1$s\"\n"
        "button.yes = \"_Oui\"\n");
    EXPECT_STREQ(Owned<char>(Msg_Format("@&!*@*@(msg.move)%s to %s", "a", "b")).get(), "b <- a");
    EXPECT_STREQ(Owned<char>(Msg_GetPlainButtonText(Msg_YesNoButtons[0])).get(), "Oui");
    EXPECT_STREQ(Owned<char>(Msg_GetPlainButtonText("@&!*@*@(button.x)_A__B")).get(), "A_B");
    Msg_SetLocale(nullptr, "disk");
    EXPECT_STREQ(Owned<char>(Msg_Format("@&!*@*@(msg.move)%s to %s", "a", "b")).get(), "a to b");
}

TEST_F(MsgTest, AHostileCatalogueFallsBackToEnglish) {
    Translate(
        "msg.size = \"%s %n\"\n"
        "msg.name = \"%2$s\"\n");
    EXPECT_STREQ(Owned<char>(Msg_Format("@&!*@*@(msg.size)%d blocks", 7)).get(), "7 blocks");

    // Neither a long id nor a format without its arguments may stop the process.
    const std::string longId = "@&!*@*@(" + std::string(500, 'x') + ")long";
    Msg_Append("@&!*@*@(msg.name)%s", longId.c_str());
    Msg_AppendStr("@&!*@*@(msg.odd)50% done");
    EXPECT_STREQ(Msg_GetMessagesAndReset(), "long\n50% done\n");
}

TEST_F(MsgTest, ADamagedCatalogueKeepsTheOneInUse) {
    Translate("msg.a = \"un\"\n");
    const std::string more = mFolder / "messages/xx/more.vmsg";
    const auto text = [](const char* idText) {
        return std::string(Owned<char>(Msg_GetString(idText)).get());
    };
    WriteFile(more, "msg.b = \"deux\"\nno definition\n");
    Msg_SetLocaleEx("xx", "more", mFolder.path().c_str());
    EXPECT_EQ(text("@&!*@*@(msg.a)one"), "un");
    EXPECT_EQ(text("@&!*@*@(msg.b)two"), "two");
    EXPECT_FALSE(Msg_LoadMessageFile("xx", more.c_str()));

    WriteFile(more, "msg.c = \"trois\"\n");
    EXPECT_TRUE(Msg_LoadMessageFile("xx", more.c_str()));
    EXPECT_EQ(text("@&!*@*@(msg.a)one") + text("@&!*@*@(msg.c)three"), "untrois");
}

TEST_F(MsgTest, SizesInBytes) {
    const struct {
        uint64_t size;
        const char* text;
    } cases[] = {
        {0, "0 bytes"},   {1, "1 byte"},     {512, "512 bytes"},     {1025, "1 KB"},
        {1536, "1.5 KB"}, {1048576, "1 MB"}, {1610612736, "1.5 GB"}, {uint64_t{5} << 40, "5 TB"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(Owned<char>(Msg_FormatSizeInBytes(c.size)).get(), c.text);
    }
}

}  // namespace
