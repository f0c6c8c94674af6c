#include "net/quvMsg.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/owned.h"
#include "net/quvMsgParser.h"
#include "support/fuzz.h"
#include "support/logCapture.h"

namespace {

using namespace std::string_literals;

constexpr size_t headerSize = sizeof(QuvMsgRequest);
constexpr int withCredential = 1;
constexpr int without = 2;

// --- Building

TEST(QuvMsg, RequestsCarryCredentials) {
    const struct {
        size_t length;
        int type;
        const char* credential;
        size_t total;  // 0: refused
    } cases[] = {
        {51, withCredential, nullptr, 52},
        {51, without, "x", 51},
        {60, 12, "secret", 67},
        {65536, without, nullptr, 65536},
        {65536, withCredential, "x", 0},
        {65534, withCredential, "x", 65536},
        {50, without, nullptr, 0},
        {SIZE_MAX, withCredential, "x", 0},
    };
    for (const auto& one : cases) {
        const Owned<QuvMsgRequest> request(QuvMsg_AllocRequestMsg(
            one.length, QUV_COMMAND_VM_POWEROFF, 7, one.type, one.credential));
        ASSERT_EQ(request != nullptr, one.total != 0) << &one - cases;
        if (request == nullptr) {
            continue;
        }
        EXPECT_EQ(+request->common.totalLength, one.total);
        EXPECT_EQ(+request->common.bodyLength, one.length - 51);
        EXPECT_EQ(+request->common.credentialLength, one.total - one.length);
        EXPECT_EQ(QuvMsg_ValidateRequestMsg(request.get(), one.total), QUV_OK);
        if (one.total != one.length) {
            EXPECT_STREQ(reinterpret_cast<char*>(request.get()) + one.length,
                         one.credential == nullptr ? "" : one.credential);
        }
    }
    void* request = nullptr;
    EXPECT_EQ(QuvMsg_AllocUserRequestMsg(60537, 0, 0, without, nullptr, &request), 44U);
    EXPECT_EQ(request, nullptr);
    EXPECT_EQ(QuvMsg_AllocUserRequestMsg(60536, 0, 0, without, nullptr, &request), QUV_OK);
    free(request);
}

TEST(QuvMsg, HeadersLieAsPeersExpect) {
    const Owned<QuvMsgRequest> request(
        QuvMsg_AllocRequestMsg(52, QUV_COMMAND_VM_RESET, 0x1122334455667788, withCredential, "ab"));
    EXPECT_EQ(std::string(reinterpret_cast<char*>(request.get()), 55),
              "\1\0\15\xD0\5\0\67\0\0\0\63\0\0\0\1\0\0\0\3\0\0\0\1"s
              "\2\0\0\0\0\0\0\0\xFF\xFF\xFF\xFF\x88\x77\x66\x55\x44\x33\x22\x11\0\0\0\0\1\0\0\0"s
              "\0ab\0"s);
    size_t length;
    const Owned<QuvMsgResponse> response(
        QuvMsg_AllocResponseMsg(request.get(), QUV_E_SUSPEND_ERROR, 9, 2, nullptr, &length));
    EXPECT_EQ(
        std::string(reinterpret_cast<char*>(response.get()), length),
        "\1\0\15\xD0\5\0\65\0\0\0\63\0\0\0\2\0\0\0\0\0\0\0\0"s
        "\x88\x77\x66\x55\x44\x33\x22\x11\0\0\0\0\xFF\xFF\xFF\xFF\xC4\13\0\0\11\0\0\0\0\0\0\0"s
        "\0\0"s);
    EXPECT_EQ(QuvMsg_ValidateResponseMsg(response.get(), length), QUV_OK);
    EXPECT_EQ(QuvMsg_ValidateRequestMsg(response.get(), length), QUV_E_INVALID_MESSAGE_HEADER);
    EXPECT_EQ(QuvMsg_AllocResponseMsg(nullptr, 0, 0, 0x1000000 - 50, nullptr, nullptr), nullptr);
}

// --- Checking

TEST(QuvMsg, HeadersThatContradictThemselvesAreRefused) {
    const Owned<QuvMsgRequest> request(QuvMsg_AllocRequestMsg(151, 0, 0, withCredential, "x"));
    const struct {
        const char* what;
        void (*damage)(QuvMsgRequest* request);
    } cases[] = {
        {"magic", [](QuvMsgRequest* request) { request->common.magic++; }},
        {"version", [](QuvMsgRequest* request) { request->common.version = 4; }},
        {"short", [](QuvMsgRequest* request) { request->common.totalLength--; }},
        {"long", [](QuvMsgRequest* request) { request->common.totalLength = 0x10001; }},
        {"header", [](QuvMsgRequest* request) { request->common.headerLength = 50; }},
        {"sum of 2^32",
         [](QuvMsgRequest* request) { request->common.credentialLength = -151 - 51 + 1; }},
        {"response", [](QuvMsgRequest* request) { request->common.commonFlags = 0; }},
        {"no room for a trailer",
         [](QuvMsgRequest* request) { request->requestFlags = QUV_MSG_HAS_TRAILER; }},
    };
    EXPECT_EQ(QuvMsg_ValidateRequestMsg(request.get(), 153), QUV_OK);
    EXPECT_EQ(QuvMsg_ValidateRequestMsg(request.get(), 50), QUV_E_INVALID_MESSAGE_HEADER);
    EXPECT_EQ(QuvMsg_ValidateMessage(request.get(), 22), QUV_E_INVALID_MESSAGE_HEADER);
    EXPECT_EQ(QuvMsg_ValidateMessage(nullptr, 100), QUV_E_INVALID_MESSAGE_HEADER);
    for (const auto& one : cases) {
        QuvMsgRequest damaged = *request;
        one.damage(&damaged);
        EXPECT_EQ(QuvMsg_ValidateRequestMsg(&damaged, 153), QUV_E_INVALID_MESSAGE_HEADER)
            << one.what;
    }
}

// --- Reading

// A request or response with this body.
std::string Message(const std::string& body, bool isRequest = false) {
    std::string message;
    if (isRequest) {
        const Owned<QuvMsgRequest> request(
            QuvMsg_AllocRequestMsg(headerSize + body.size(), 0, 0, withCredential, "secret"));
        message.assign(reinterpret_cast<char*>(request.get()), request->common.totalLength);
        message.replace(headerSize, body.size(), body);
    } else {
        size_t length;
        const Owned<QuvMsgResponse> response(
            QuvMsg_AllocResponseMsg(nullptr, 0, 0, body.size(), body.data(), &length));
        message.assign(reinterpret_cast<char*>(response.get()), length);
    }
    return message;
}

#define CALLER "caller", 1

TEST(QuvMsgParser, NothingIsReadBeyondTheBody) {
    const LogCapture log;
    const std::string message = Message("0123456789");
    VMAutomationMsgParser parser;
    const char* data;
    ASSERT_EQ(__VMAutomationMsgParserInitResponse(CALLER, &parser, message.data(), 51), QUV_OK);
    EXPECT_EQ(__VMAutomationMsgParserGetData(CALLER, &parser, 10, &data), QUV_OK);
    EXPECT_EQ(std::string(data, 10), "0123456789");
    EXPECT_EQ(__VMAutomationMsgParserGetData(CALLER, &parser, 1, &data), 10001U);
    EXPECT_TRUE(log.has(
        "caller(1): Message has only 0 bytes available when looking for 1 bytes od data.\n"));
    EXPECT_EQ(__VMAutomationMsgParserInitResponse(CALLER, &parser, message.data(), 62), 10000U);
    ASSERT_EQ(__VMAutomationMsgParserInitResponse(CALLER, &parser, message.data(), 59), QUV_OK);
    size_t length;
    data = VMAutomationMsgParserGetRemainingData(&parser, &length);
    EXPECT_EQ(std::string(data, length), "89");

    const std::string request = Message("0123456789", true);
    EXPECT_EQ(VMAutomation_VerifyRequestLength(request.data(), 61), QUV_OK);
    EXPECT_EQ(VMAutomation_VerifyRequestLength(request.data(), 62), 10000U);
}

TEST(QuvMsgParser, TextsAreWholeAndUtf8) {
    const struct {
        std::string body;
        uint32_t count;  // 0: one text
        QuvError error;
        const char* logged;
    } cases[] = {
        {"ab\0"s, 0, 0, ""},
        {"ab"s, 0, 10001, "not NUL terminated"},
        {"ab\0c"s, 0, 10001, "\"ab\" with trailing garbage"},
        {"a\xFF\0"s, 0, 27, "not an UTF8 string"},
        {"ab\0cd\0"s, 2, 0, ""},
        {"ab\0cd\0e"s, 2, 10001, "an array of string with trailing garbage"},
        {"ab\0cd\0"s, 3, 10001, "too short to contain string"},
        {"ab\0cd"s, 2, 10001, "not NUL terminated"},
        {"ab\0\xFF\0"s, 2, 27, "not an UTF8 string"},
    };
    for (const auto& one : cases) {
        const LogCapture log;
        const std::string message = Message(one.body);
        VMAutomationMsgParser parser;
        ASSERT_EQ(__VMAutomationMsgParserInitResponse(CALLER, &parser, message.data(), 51), QUV_OK);
        const char* text = nullptr;
        EXPECT_EQ(one.count == 0 ? QuvMsg_ParseSimpleResponseWithString(message.data(), &text)
                                 : __VMAutomationMsgParserGetOptionalStrings(
                                       CALLER, &parser, one.count, one.body.size(), &text),
                  one.error);
        EXPECT_STREQ(text, one.error == 0 ? "ab" : nullptr);
        EXPECT_TRUE(log.has(one.logged)) << one.logged;
    }
    const std::string message = Message("ab\0"s);
    VMAutomationMsgParser parser;
    const char* text;
    ASSERT_EQ(__VMAutomationMsgParserInitResponse(CALLER, &parser, message.data(), 51), QUV_OK);
    EXPECT_EQ(__VMAutomationMsgParserGetString(CALLER, &parser, SIZE_MAX, &text), 3U);
    EXPECT_EQ(__VMAutomationMsgParserGetString(CALLER, &parser, 2, &text), QUV_OK);
    EXPECT_STREQ(text, "ab");
    EXPECT_EQ(__VMAutomationMsgParserGetOptionalString(CALLER, &parser, 0, &text), QUV_OK);
    EXPECT_EQ(text, nullptr);
}

std::string WriteVariable(uint32_t nameLength, uint32_t valueLength) {
    const uint32_t numbers[] = {1, 2, nameLength, valueLength};
    return std::string(reinterpret_cast<const char*>(numbers), sizeof numbers) + "name\0value\0"s;
}

TEST(QuvMsg, VariablesMustFitTheirRequest) {
    const char* name;
    const char* value;
    ASSERT_EQ(
        QuvMsg_ParseWriteVariableRequest(Message(WriteVariable(4, 5), true).data(), &name, &value),
        QUV_OK);
    for (const auto& [nameLength, valueLength] :
         {std::pair(4U, 6U), {3U, 6U}, {4U, 4U}, {UINT32_MAX, 10U}, {4U, UINT32_MAX - 3}}) {
        const std::string message = Message(WriteVariable(nameLength, valueLength), true);
        EXPECT_EQ(QuvMsg_ParseWriteVariableRequest(message.data(), &name, &value), 10001U);
        EXPECT_EQ(name, nullptr);
    }
    EXPECT_EQ(QuvMsg_ParseWriteVariableRequest(Message("short", true).data(), &name, &value),
              10001U);
}

TEST(QuvMsg, GenericRequestsCarryPropertyLists) {
    QuvPropertyList list = {};
    QuvPropertyList_SetStringSensitive(&list, 1, "password");
    void* request;
    ASSERT_EQ(QuvMsg_AllocGenericRequestMsg(QUV_COMMAND_OPEN_VM, 1, withCredential, "x", 0x30,
                                            &list, &request),
              QUV_OK);
    QuvPropertyList_RemoveAllWithoutHandles(&list);
    const Owned<QuvMsgGenericRequest> owner(static_cast<QuvMsgGenericRequest*>(request));
    int options;
    ASSERT_EQ(QuvMsg_ParseGenericRequestMsg(request, &options, &list), QUV_OK);
    EXPECT_EQ(options, 0x30);
    EXPECT_EQ(QuvPropertyList_NumItems(&list), 1);
    QuvPropertyList_RemoveAllWithoutHandles(&list);
    owner->propertyListLength++;
    EXPECT_EQ(QuvMsg_ParseGenericRequestMsg(request, &options, &list), 10001U);
    EXPECT_EQ(options, 0);

    QuvPropertyList_SetPtr(&list, 1, &list);
    EXPECT_EQ(QuvMsg_AllocGenericRequestMsg(0, 1, without, nullptr, 0, &list, &request), 3U);
    EXPECT_EQ(request, nullptr);
    QuvPropertyList_RemoveAllWithoutHandles(&list);
    EXPECT_EQ(QuvMsg_AllocGenericRequestMsg(0, 1, without, nullptr, 0, nullptr, &request), QUV_OK);
    free(request);
}

// --- Texts

std::string Decode(const char* encoded) {
    char* text;
    const QuvError error = QuvMsg_DecodeString(encoded, &text);
    const Owned<char> owner(text);
    return text == nullptr ? "error " + std::to_string(error) : text;
}

TEST(QuvMsg, TextsAreArmoured) {
    for (const std::string text : {"", "a", "abc", "line\nline", "\xFF\xFE '\"\\"}) {
        char* encoded;
        ASSERT_EQ(QuvMsg_EncodeString(text.c_str(), &encoded), QUV_OK);
        const Owned<char> owner(encoded);
        EXPECT_EQ(Decode(encoded), text);
    }
    char* encoded;
    ASSERT_EQ(QuvMsg_EncodeString(nullptr, &encoded), QUV_OK);
    EXPECT_STREQ(encoded, "a");
    free(encoded);
    EXPECT_EQ(Decode("aYWJj"), "abc");
    EXPECT_EQ(Decode("aYW\\5\\6Jj"), "abc");  // a line end that was escaped
    for (const char* damaged : {"aYW\\8Jj", "aYW\\", "aYW*j"}) {
        EXPECT_EQ(Decode(damaged), "error 0") << damaged;
    }
    EXPECT_EQ(Decode("YWJj"), "error 3");
    EXPECT_EQ(Decode(nullptr), "error 3");
}

TEST(QuvMsg, CredentialsAreScrambled) {
    char* text;
    ASSERT_EQ(QuvMsg_ObfuscateNamePassword("root", "pass word", &text), QUV_OK);
    const Owned<char> owner(text);
    EXPECT_EQ(strspn(text, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/="),
              strlen(text));
    char* name;
    char* password;
    ASSERT_EQ(QuvMsg_DeObfuscateNamePassword(text, &name, &password), QUV_OK);
    EXPECT_STREQ(name, "root");
    EXPECT_STREQ(password, "pass word");
    free(name);
    free(password);
    ASSERT_EQ(QuvMsg_DeObfuscateNamePassword(text, nullptr, &password), QUV_OK);
    free(password);
    for (const std::string damaged : {"", "AAAA", "*", static_cast<const char*>(text + 4)}) {
        EXPECT_EQ(QuvMsg_DeObfuscateNamePassword(damaged.c_str(), &name, &password),
                  QUV_E_INVALID_ARG);
        EXPECT_EQ(name, nullptr);
        EXPECT_EQ(password, nullptr);
    }
}

// --- Commands

TEST(QuvMsg, CommandsHaveNamesAndCategories) {
    EXPECT_TRUE(QuvMsg_ValidateCommandInfoTable());
    const struct {
        int opCode;
        const char* name;
        uint32_t category;
    } cases[] = {
        {-2, "Unrecognized op", 0},        {-1, "QUV_COMMAND_UNKNOWN", 0},
        {5, "Unrecognized op", 0},         {89, "QUV_COMMAND_WRITE_VARIABLE", 3},
        {208, "Unrecognized op", 0},       {207, "QUV_COMMAND_REMOVE_AUTH_ALIAS_BY_CERT", 1},
        {INT32_MAX, "Unrecognized op", 0},
    };
    for (const auto& one : cases) {
        EXPECT_STREQ(QuvAsyncOp_GetDebugStrForOpCode(one.opCode), one.name);
        EXPECT_EQ(QuvMsg_GetCommandSecurityCategory(one.opCode), one.category);
    }
}

// --- Hostile peers

void ReadRequest(const char* bytes, size_t size) {
    if (QuvMsg_ValidateRequestMsg(bytes, size) != QUV_OK ||
        reinterpret_cast<const QuvMsgHeader*>(bytes)->totalLength > size) {
        return;
    }
    const char* name;
    const char* value;
    if (QuvMsg_ParseWriteVariableRequest(bytes, &name, &value) == QUV_OK) {
        EXPECT_LE(strlen(name) + strlen(value), size);
    }
    int options;
    QuvPropertyList list;
    QuvMsg_ParseGenericRequestMsg(bytes, &options, &list);
    QuvPropertyList_RemoveAllWithoutHandles(&list);
    VMAutomationMsgParser parser;
    if (__VMAutomationMsgParserInitRequest(CALLER, &parser, bytes, 59) == QUV_OK) {
        __VMAutomationMsgParserGetOptionalStrings(CALLER, &parser, 2, 11, &name);
        __VMAutomationMsgParserGetString(CALLER, &parser, 4, &name);
        __VMAutomationMsgParserGetPropertyList(CALLER, &parser, 16, &list);
        QuvPropertyList_RemoveAllWithoutHandles(&list);
    }
}

TEST(QuvMsg, NoRequestHarmsTheReader) {
    FuzzMessage(Message(WriteVariable(4, 5), true), ReadRequest);
    const uint32_t numbers[] = {0, 29, 5, 1, 4, 7, 6, 3, 1, 1};
    FuzzMessage(Message(std::string(reinterpret_cast<const char*>(numbers), 37), true),
                ReadRequest);
}

TEST(QuvMsg, NoResponseHarmsTheReader) {
    FuzzMessage(Message("the result\0"s), [](const char* bytes, size_t size) {
        const char* text;
        if (QuvMsg_ValidateResponseMsg(bytes, size) == QUV_OK &&
            reinterpret_cast<const QuvMsgHeader*>(bytes)->totalLength <= size &&
            QuvMsg_ParseSimpleResponseWithString(bytes, &text) == QUV_OK && text != nullptr) {
            EXPECT_LT(strlen(text), size);
        }
    });
}

}  // namespace
