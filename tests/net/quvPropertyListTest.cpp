#include "net/quvPropertyList.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "support/fuzz.h"

namespace {

using namespace std::string_literals;

class QuvPropertyListTest : public testing::Test {
protected:
    QuvPropertyListTest() {
        QuvPropertyList_Initialize(&list);
    }
    ~QuvPropertyListTest() override {
        QuvPropertyList_RemoveAllWithoutHandles(&list);
    }

    std::string Serialize(bool dirtyOnly = false) {
        size_t size = 1;
        char* buffer = nullptr;
        EXPECT_EQ(QuvPropertyList_Serialize(&list, dirtyOnly, &size, &buffer), QUV_OK);
        const Owned<char> owner(buffer);
        return std::string(buffer, size);
    }

    QuvError Deserialize(const std::string& bytes, uint32_t badStringAction = 0) {
        return QuvPropertyList_Deserialize(&list, bytes.data(), bytes.size(), badStringAction);
    }

    std::string GetString(uint32_t id, int index = 0) {
        char* text = nullptr;
        EXPECT_EQ(QuvPropertyList_GetString(&list, id, index, &text), QUV_OK);
        const Owned<char> owner(text);
        return text == nullptr ? "(none)" : text;
    }

    void Fill() {
        QuvPropertyList_SetInteger(&list, 5, 7);
        QuvPropertyList_SetString(&list, 6, "ab");
        QuvPropertyList_SetBool(&list, 7, true);
        QuvPropertyList_SetInt64(&list, 8, -2);
        QuvPropertyList_SetBlobSensitive(&list, 9, 3, "x\0y");
    }

    QuvPropertyList list;
};

const std::string wire =
    "\5\0\0\0\1\0\0\0\4\0\0\0\7\0\0\0"s
    "\6\0\0\0\2\0\0\0\3\0\0\0ab\0"s
    "\7\0\0\0\3\0\0\0\1\0\0\0\1"s
    "\10\0\0\0\5\0\0\0\10\0\0\0\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s
    "\11\0\0\0\6\0\0\0\3\0\0\0x\0y"s;

TEST_F(QuvPropertyListTest, EveryTypeTravels) {
    Fill();
    EXPECT_EQ(Serialize(), wire);
    QuvPropertyList_RemoveAllWithoutHandles(&list);
    EXPECT_TRUE(QuvPropertyList_Empty(&list));
    EXPECT_EQ(Serialize(), "");

    ASSERT_EQ(Deserialize(wire + "less than one"s.substr(0, 12)), QUV_OK);
    EXPECT_EQ(QuvPropertyList_NumItems(&list), 5);
    int32_t integer;
    bool boolean;
    int64_t int64;
    int size;
    void* blob;
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 5, 0, &integer), QUV_OK);
    EXPECT_EQ(QuvPropertyList_GetBool(&list, 7, 0, &boolean), QUV_OK);
    EXPECT_EQ(QuvPropertyList_GetInt64(&list, 8, 0, &int64), QUV_OK);
    EXPECT_EQ(QuvPropertyList_GetBlob(&list, 9, 0, &size, &blob), QUV_OK);
    const Owned<void> owner(blob);
    EXPECT_EQ(integer, 7);
    EXPECT_TRUE(boolean);
    EXPECT_EQ(int64, -2);
    EXPECT_EQ(std::string(static_cast<char*>(blob), size), "x\0y"s);
    EXPECT_EQ(GetString(6), "ab");

    list.first->dirty = false;
    EXPECT_EQ(Serialize(true), wire.substr(16));
}

TEST_F(QuvPropertyListTest, IdsAreFoundByOccurrenceAndType) {
    Fill();
    const std::string nine = "\5\0\0\0\1\0\0\0\4\0\0\0\11\0\0\0"s;
    int32_t integer = 0;
    ASSERT_EQ(Deserialize(nine), QUV_OK);
    EXPECT_EQ(QuvPropertyList_NumItems(&list), 5);
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 5, 0, &integer), QUV_OK);
    EXPECT_EQ(integer, 9);
    ASSERT_EQ(QuvPropertyList_DeserializeNoClobber(&list, nine.data(), nine.size(), 0), QUV_OK);
    EXPECT_EQ(QuvPropertyList_NumItems(&list), 6);
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 5, 1, &integer), QUV_OK);
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 5, 2, &integer), QUV_E_UNRECOGNIZED_PROPERTY);
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 6, 0, &integer), QUV_E_TYPE_MISMATCH);
    EXPECT_EQ(QuvPropertyList_SetInteger(&list, 6, 0), QUV_E_TYPE_MISMATCH);
    EXPECT_EQ(QuvPropertyList_GetInteger(&list, 5, 0, nullptr), QUV_E_INVALID_ARG);
    EXPECT_TRUE(QuvPropertyList_PropertyExists(&list, 6, QUV_PROPERTY_ANY));

    QuvPropertyList_SetString(&list, 6, nullptr);
    EXPECT_EQ(GetString(6), "(none)");
    QuvPropertyList_SetBlob(&list, 9, 0, "x");
    int size = 1;
    void* blob = &list;
    EXPECT_EQ(QuvPropertyList_GetBlob(&list, 9, 0, &size, &blob), QUV_OK);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(blob, nullptr);
}

TEST_F(QuvPropertyListTest, LocalValuesStayHere) {
    const struct {
        QuvPropertyType type;
        QuvError error;
    } cases[] = {
        {QUV_PROPERTY_HANDLE, QUV_E_UNRECOGNIZED_PROPERTY},
        {QUV_PROPERTY_POINTER, QUV_E_INVALID_ARG},
        {QUV_PROPERTY_STRING, QUV_E_INVALID_ARG},  // without a value
        {QUV_PROPERTY_BLOB, QUV_E_INVALID_ARG},
    };
    for (const auto& one : cases) {
        Fill();
        QuvProperty* property;
        ASSERT_EQ(QuvPropertyListAppendProperty(&list, 20, one.type, &property), QUV_OK);
        size_t size = 1;
        char* buffer = reinterpret_cast<char*>(1);
        EXPECT_EQ(QuvPropertyList_Serialize(&list, false, &size, &buffer), one.error);
        EXPECT_EQ(size, 0U);
        EXPECT_EQ(buffer, nullptr);
        QuvPropertyList_RemoveAllWithoutHandles(&list);
    }
    QuvPropertyList_SetString(&list, 1, "\xFF");
    size_t size;
    char* buffer;
    EXPECT_EQ(QuvPropertyList_Serialize(&list, false, &size, &buffer), QUV_E_INVALID_UTF8_STRING);
}

TEST_F(QuvPropertyListTest, DamageEmptiesTheList) {
    const std::string badText = "\6\0\0\0\2\0\0\0\3\0\0\0a\xFF\0"s;
    const struct {
        std::string bytes;
        QuvError error;
    } cases[] = {
        {"\5\0\0\0\1\0\0\0\0\0\0\0\7\0\0\0"s, 6004},    // no length
        {"\5\0\0\0\1\0\0\0\5\0\0\0\7\0\0\0"s, 6004},    // beyond the end
        {"\5\0\0\0\1\0\0\0\3\0\0\0\7\0\0\0"s, 6004},    // not that of an integer
        {"\6\0\0\0\2\0\0\0\2\0\0\0ab\0"s, 6004},        // no NUL
        {"\5\0\0\0\2\0\0\0\3\0\0\0ab\0"s, 2001},        // 5 is an integer
        {"\24\0\0\0\7\0\0\0\10\0\0\0pointer!"s, 6004},  // as is the address of another process
        {"\24\0\0\0\4\0\0\0\4\0\0\0handle"s, 6000},
        {"\24\0\0\0\10\0\0\0\4\0\0\0????"s, 6000},
        {badText, 27},
    };
    for (const auto& one : cases) {
        Fill();
        EXPECT_EQ(Deserialize(one.bytes), one.error) << &one - cases;
        EXPECT_TRUE(QuvPropertyList_Empty(&list));
    }
    ASSERT_EQ(Deserialize(badText, QUV_BAD_STRING_ESCAPE), QUV_OK);
    EXPECT_EQ(GetString(6), "a\\xFF");
    ASSERT_EQ(Deserialize(badText, 2), QUV_OK);
    EXPECT_EQ(GetString(6), "a\xFF");
}

TEST_F(QuvPropertyListTest, LongListsAreReadInProportion) {
    std::string many;
    for (uint32_t id = 0; id < 200000; id++) {
        many.append(reinterpret_cast<const char*>(&id), sizeof id);
        many += "\3\0\0\0\1\0\0\0\1"s;
    }
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Deserialize(many), QUV_OK);
    EXPECT_EQ(QuvPropertyList_DeserializeNoClobber(&list, many.data(), many.size(), 0), QUV_OK);
    EXPECT_EQ(QuvPropertyList_NumItems(&list), 400000);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(QuvPropertyListTest, NoBytesHarmTheReader) {
    FuzzMessage(wire, [this](const char* bytes, size_t size) {
        Fill();
        if (QuvPropertyList_Deserialize(&list, bytes, size, size % 3) == QUV_OK && size % 3 != 2) {
            const std::string again = Serialize();
            QuvPropertyList_RemoveAllWithoutHandles(&list);
            ASSERT_EQ(Deserialize(again), QUV_OK);
            EXPECT_EQ(Serialize(), again);
        }
        QuvPropertyList_RemoveAllWithoutHandles(&list);
        QuvPropertyList_DeserializeNoClobber(&list, bytes, size, 0);
        QuvPropertyList_RemoveAllWithoutHandles(&list);
    });
}

}  // namespace
