// Plug-ins, and a back end from one.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "base/owned.h"
#include "object/objLib.h"
#include "support/simulatedKernel.h"
#include "system/msgList.h"
#include "system/pluginLdr.h"

namespace {

// Gives a test a folder holding one plug-in and removes it afterwards. GoogleTest runs TearDown
// even when SetUp has skipped, so the folder may not exist by then; remove_all accepts that.
class PluginTest : public testing::Test {
protected:
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "mounting isn't allowed here";
        }
        std::filesystem::create_directories(folder);
        // A run that died before TearDown may have left a copy, and without overwrite_existing
        // copy_file would throw.
        std::filesystem::copy_file(TEST_PLUGINS "/testBackEnd.so", folder + "/testBackEnd.so",
                                   std::filesystem::copy_options::overwrite_existing);
    }
    void TearDown() override {
        std::filesystem::remove_all("/usr/lib64/zandor");
        unsetenv("TEST_PLUGIN_FAILS");
    }

    const std::string folder = "/usr/lib64/zandor/plugin/objLib";
};

TEST_F(PluginTest, ABackEndComesAndGoesWithTheObjectLayer) {
    ASSERT_TRUE(ObjLib_Init());
    // The environment is how the test sees into the plug-in: "loaded" is expected once the layer
    // has started, "gone" once it has exited.
    EXPECT_STREQ(getenv("TEST_PLUGIN"), "loaded");
    const ObjType type = ObjLib_Str2Type("testplugin");
    EXPECT_GE(type, OBJ_TYPE_FIRST_PLUGIN);
    const ObjOpenParams open = {.objectID = "testplugin://here", .openFlags = 1};
    ObjHandle handle = 0;
    ASSERT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
    char text[5] = {};
    EXPECT_EQ(ObjLib_Pread(handle, text, 4, 13), OBJLIB_SUCCESS);
    EXPECT_STREQ(text, "here");
    EXPECT_STREQ(ObjLib_Err2String(ObjLib_Pread(handle, text, 5, 13)), "Not in the name");
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    ObjLib_Exit();
    EXPECT_STREQ(getenv("TEST_PLUGIN"), "gone");

    setenv("TEST_PLUGIN_FAILS", "1", 1);
    ASSERT_TRUE(ObjLib_Init());  // without it
    EXPECT_EQ(ObjLib_Str2Type("testplugin"), OBJ_TYPE_NONE);
    EXPECT_STREQ(getenv("TEST_PLUGIN"), "gone");
    ObjLib_Exit();
}

TEST_F(PluginTest, NamesStayInTheFolder) {
    EXPECT_EQ(Owned<char>(PluginLdr_GetPluginPath("objLib/testBackEnd.so")).get(),
              folder + "/testBackEnd.so");
    // In turn: a step out through "..", an absolute path, a wrong ending, a space, and a file that
    // doesn't exist.
    for (const char* name :
         {"../plugin/objLib/testBackEnd.so", "/usr/lib64/zandor/plugin/objLib",
          "objLib/testBackEnd.so.1", "objLib/test BackEnd.so", "objLib/none.so"}) {
        EXPECT_EQ(PluginLdr_GetPluginPath(name), nullptr) << name;
    }
    // Starts as null and gathers the reports of both failed loads, so the text below must mention
    // both.
    MsgList* messages = nullptr;
    EXPECT_EQ(PluginLdr_Load("objLib/none.so", "Entry", nullptr, &messages), nullptr);
    EXPECT_EQ(PluginLdr_Load("objLib/testBackEnd.so", "Entry", nullptr, &messages), nullptr);
    const Owned<char> text(MsgList_ToEnglishString(messages));
    EXPECT_NE(strstr(text.get(), "does not export symbol 'Entry'"), nullptr);
    EXPECT_NE(strstr(text.get(), "Unable to load plugin 'objLib/none.so'"), nullptr);
    MsgList_Free(messages);
}

}  // namespace
