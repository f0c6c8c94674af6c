#include "kso/ksoParamList.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "kso/ksoData.h"
#include "kso/ksoInt.h"

namespace {

std::vector<std::string> Strings(const KSO_ParamList* list) {
    std::vector<std::string> strings;
    for (uint32_t i = 0; i < KSO_ParamListUsedCount(list); i++) {
        const char* text = "not a string";
        KSO_ParamListGetString(list, i, &text);
        strings.push_back(text);
    }
    return strings;
}

using Texts = std::vector<std::string>;

TEST(KSOParamList, GrowsWithItsStrings) {
    const OwnedParamList list(KSO_ParamListCreateAndAllocateParams(KSO_PARAM_LIST_PLAIN, 2, 8));
    EXPECT_EQ(KSO_ParamListUsedSize(list.get()), KSO_ParamListSizeNeeded(2));
    for (const char* text : {"abc", "def", "own buffer", "", "last"}) {
        ASSERT_EQ(KSO_ParamListAddString(list.get(), text), MLB_OK);
    }
    ASSERT_EQ(KSO_ParamListAddStringAtFront(list.get(), "first"), MLB_OK);
    EXPECT_EQ(KSO_ParamListAllocCount(list.get()), 8u);
    EXPECT_EQ(Strings(list.get()), (Texts{"first", "abc", "def", "own buffer", "", "last"}));
    EXPECT_EQ(KSO_ParamListNumInstances(list.get()), 0u);
}

TEST(KSOParamList, CopiesHoldAllTheirStrings) {
    const OwnedParamList list(
        KSO_ParamListCreateAndAllocateParams(KSO_PARAM_LIST_INSTANCES, 4, 10));
    KSO_ParamListAddString(list.get(), "abc");
    KSO_ParamListAddString(list.get(), "defgh");
    EXPECT_TRUE(KSO_ParamListIsPreAllocated(list.get()));
    KSO_ParamListAddString(list.get(), "ijk");
    EXPECT_FALSE(KSO_ParamListIsPreAllocated(list.get()));

    const OwnedParamList copy(KSO_ParamListCopy(list.get(), 1));
    EXPECT_TRUE(KSO_ParamListIsPreAllocated(copy.get()));
    EXPECT_EQ(Strings(copy.get()), (Texts{"defgh", "ijk"}));
    EXPECT_EQ(KSO_ParamListNumInstances(copy.get()), 2u);
    EXPECT_EQ(KSO_ParamListCopy(list.get(), 4), nullptr);
}

TEST(KSOParamList, ClosesTheGapsOfWhatIsRemoved) {
    const OwnedParamList list(
        KSO_ParamListCreateAndAllocateParams(KSO_PARAM_LIST_INSTANCES, 4, 20));
    for (const char* text : {"abc", "a text with its own buffer", "def", "ghi"}) {
        KSO_ParamListAddString(list.get(), text);
    }
    EXPECT_EQ(KSO_ParamListRemoveParam(list.get(), 0), MLB_OK);
    EXPECT_EQ(Strings(list.get()), (Texts{"a text with its own buffer", "def", "ghi"}));
    EXPECT_EQ(KSO_ParamListRemoveParam(list.get(), 0), MLB_OK);
    EXPECT_TRUE(KSO_ParamListIsPreAllocated(list.get()));
    // The room of what was removed can be used again.
    KSO_ParamListAddString(list.get(), "eleven char");
    EXPECT_TRUE(KSO_ParamListIsPreAllocated(list.get()));
    EXPECT_EQ(Strings(list.get()), (Texts{"def", "ghi", "eleven char"}));
    EXPECT_EQ(KSO_ParamListNumInstances(list.get()), 3u);

    EXPECT_EQ(KSO_ParamListRemoveParam(list.get(), 3), MLB_BAD_PARAM);
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(KSO_ParamListRemoveLastParam(list.get()), MLB_OK);
    }
    EXPECT_EQ(KSO_ParamListRemoveLastParam(list.get()), MLB_LIMIT_EXCEEDED);
}

TEST(KSOParamList, AFullListTellsHowMuchWasMissing) {
    const OwnedParamList list(KSO_ParamListCreateAndAllocateParams(KSO_PARAM_LIST_INSTANCES, 2, 4));
    list->buffer->flags = KSO_PARAM_LIST_FIXED | KSO_PARAM_LIST_AREA_ONLY;
    EXPECT_EQ(KSO_ParamListAddInt(list.get(), 1), MLB_OK);
    EXPECT_EQ(KSO_ParamListAddStringAtFront(list.get(), "long"), MLB_NO_MEMORY_RETRY);
    EXPECT_EQ(KSO_ParamListAddString(list.get(), "abc"), MLB_OK);
    EXPECT_EQ(KSO_ParamListAddIntAtFront(list.get(), 2), MLB_LIMIT_EXCEEDED);
    EXPECT_EQ(KSO_ParamListUsedCount(list.get()), 2u);
    EXPECT_EQ(KSO_ParamListNumInstances(list.get()), 4u);
    EXPECT_EQ(KSO_ParamGetInt(KSO_ParamListGetParam(list.get(), 0)), 1u);
}

TEST(KSOParamList, ReadsOnlyWhatFits) {
    const OwnedParamList list(KSO_ParamListCreate(KSO_PARAM_LIST_PLAIN, 0));
    KSO_ParamListAddInt(list.get(), 256);
    KSO_ParamListAddInt(list.get(), UINT64_MAX);
    KSO_ParamListAddString(list.get(), "text");
    uint8_t byte;
    uint16_t word;
    int32_t number;
    uint64_t large;
    const char* text;
    EXPECT_EQ(KSO_ParamListGetUInt8(list.get(), 0, &byte), MLB_BAD_PARAM);
    EXPECT_EQ(KSO_ParamListGetUInt16(list.get(), 0, &word), MLB_OK);
    EXPECT_EQ(word, 256);
    EXPECT_EQ(KSO_ParamListGetInt32(list.get(), 1, &number), MLB_OK);
    EXPECT_EQ(number, -1);
    EXPECT_EQ(KSO_ParamListGetUInt64(list.get(), 2, &large), MLB_BAD_PARAM_TYPE);
    EXPECT_EQ(KSO_ParamListGetUInt64(list.get(), 3, &large), MLB_BAD_PARAM_COUNT);
    EXPECT_EQ(KSO_ParamListGetString(list.get(), 0, &text), MLB_BAD_PARAM_TYPE);
    EXPECT_TRUE(KSO_ParamListContainsInt32(list.get(), -1));
    EXPECT_TRUE(KSO_ParamListContainsString(list.get(), "text"));
    EXPECT_FALSE(KSO_ParamListContainsString(list.get(), "text and more"));
    EXPECT_FALSE(KSO_ParamListContainsString(list.get(), "tex"));

    EXPECT_EQ(KSO_ParamListAddString(list.get(), std::string(2047, 'x').c_str()), MLB_OK);
    EXPECT_EQ(KSO_ParamListAddString(list.get(), std::string(2048, 'x').c_str()),
              MLB_LIMIT_EXCEEDED);
}

TEST(KSOParamList, CutsLongTextsIntoPieces) {
    const OwnedParamList list(KSO_ParamListCreate(KSO_PARAM_LIST_PLAIN, 0));
    const std::string text(5000, 'x');
    ASSERT_EQ(KSO_ParamListAddLongString(list.get(), text.c_str()), MLB_OK);
    ASSERT_EQ(KSO_ParamListUsedCount(list.get()), 4u);
    EXPECT_EQ(KSO_ParamListGetParam(list.get(), 3)->length, 905u);

    std::string read(5001, '-');
    uint32_t next;
    EXPECT_EQ(KSO_ParamListGetLongString(list.get(), 0, 5001, &next, read.data()), MLB_OK);
    EXPECT_EQ(read.c_str(), text);
    EXPECT_EQ(next, 4u);
    EXPECT_EQ(KSO_ParamListGetLongString(list.get(), 0, 5000, &next, read.data()),
              MLB_LIMIT_EXCEEDED);
    EXPECT_EQ(next, UINT32_MAX);
    EXPECT_EQ(KSO_ParamListGetLongString(list.get(), 0, 0, nullptr, nullptr), MLB_LIMIT_EXCEEDED);
    EXPECT_EQ(KSO_ParamListGetLongString(list.get(), 3, 5001, nullptr, read.data()), MLB_BAD_PARAM);

    // Less text than was announced.
    KSO_ParamListRemoveParam(list.get(), 2);
    EXPECT_EQ(KSO_ParamListGetLongString(list.get(), 0, 5001, nullptr, read.data()),
              MLB_BAD_PARAM_COUNT);
    EXPECT_STREQ(read.c_str(), "");
}

TEST(KSOParamList, ARecordAloneCanHoldAText) {
    KSO_Param a = {};
    KSO_Param b = {};
    EXPECT_EQ(KSO_ParamSetString(&a, "text"), MLB_OK);
    EXPECT_EQ(KSO_ParamSetString(&b, "text"), MLB_OK);
    EXPECT_TRUE(KSO_ParamCompare(&a, &b));
    KSO_ParamFreeString(&b);
    EXPECT_FALSE(KSO_ParamCompare(&a, &b));
    KSO_ParamFreeString(&a);
    KSO_Param number = {.value = 1, .type = KSO_PARAM_INT};
    KSO_ParamFreeString(&number);
    EXPECT_EQ(number.type, 0u);
}

TEST(KSOData, TakesWhatFits) {
    EXPECT_EQ(KSOData_Create(2, "abc", 3), nullptr);
    const KsoOwned<KSOData> data(KSOData_Create(16, "abcdefgh", 8));
    EXPECT_EQ(KSOData_GetSize(data.get()), 24u);
    EXPECT_EQ(KSOData_AppendData(data.get(), "0123456789", 10), nullptr);
    EXPECT_EQ(KSOData_GetDataLength(data.get()), 8u);
    EXPECT_NE(KSOData_AppendData(data.get(), "01234567", 8), nullptr);
    EXPECT_EQ(memcmp(KSOData_GetData(data.get()), "abcdefgh01234567", 16), 0);
    EXPECT_NE(KSOData_SetData(data.get(), "x", 1), nullptr);
    EXPECT_EQ(memcmp(data->data, "x\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16), 0);
}

}  // namespace
