// The messages of the automation interface: commands to whoever runs a virtual machine, and their
// results. This library builds and checks them; it neither sends nor runs any.
//
// A message is a header of 51 bytes, a body, for some commands a credential, and nothing else that
// is read here. Numbers are little-endian and nothing is padded.
//
// Received bytes are checked in this order: QuvMsg_ValidateRequestMsg or ValidateResponseMsg with
// as many bytes as came, then the caller compares totalLength with that number, and only then may
// any function that takes a message without its length see it. New messages belong to the caller,
// who frees them with free(), and wipes those with a credential before.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/quvCommandList.h"
#include "net/quvError.h"
#include "net/quvPropertyList.h"

// QUV_COMMAND_VM_POWERON = 0 and so on.
enum QuvCommand : int32_t {
#define QUV_COMMAND_CONSTANT(opCode, name, category) name = opCode,
    QUV_COMMAND_LIST(QUV_COMMAND_CONSTANT)
#undef QUV_COMMAND_CONSTANT
};

constexpr uint32_t QUV_MSG_MAGIC = 0xD00D0001;
constexpr uint16_t QUV_MSG_VERSION = 5;
constexpr size_t QUV_MSG_MAX_REQUEST = 0x10000;     // credential included
constexpr size_t QUV_MSG_MAX_USER_REQUEST = 60536;  // without it
constexpr size_t QUV_MSG_MAX_RESPONSE = 0x1000000;

constexpr uint8_t QUV_MSG_IS_REQUEST = 0x1;     // of commonFlags
constexpr uint32_t QUV_MSG_HAS_TRAILER = 0x10;  // of requestFlags: 44 bytes more at the end
constexpr uint32_t QUV_MSG_TRAILER_SIZE = 44;

#pragma pack(push, 1)

struct QuvMsgHeader {
    uint32_t magic;
    uint16_t version;
    uint32_t totalLength;
    uint32_t headerLength;
    uint32_t bodyLength;
    uint32_t credentialLength;
    uint8_t commonFlags;
};
static_assert(sizeof(QuvMsgHeader) == 23);

struct QuvMsgRequest {
    QuvMsgHeader common;
    int32_t opCode;
    uint32_t requestFlags;
    uint32_t reserved1;  // all ones
    uint64_t cookie;     // comes back in the response
    uint32_t reserved2;
    int32_t credentialType;
};
static_assert(sizeof(QuvMsgRequest) == 51);

struct QuvMsgResponse {
    QuvMsgHeader common;
    uint64_t cookie;
    uint32_t responseFlags;
    uint32_t reserved1;  // all ones
    uint32_t error;      // the low half of a QuvError
    uint32_t additionalError;
    uint32_t reserved2;
};
static_assert(sizeof(QuvMsgResponse) == 51);

// With a property list behind it.
struct QuvMsgGenericRequest {
    QuvMsgRequest request;
    uint32_t options;
    uint32_t propertyListLength;
};
static_assert(sizeof(QuvMsgGenericRequest) == 59);

// With the name and the value behind it, each ended by a NUL that its length doesn't count.
struct QuvMsgWriteVariableRequest {
    QuvMsgRequest request;
    uint32_t reserved[2];
    uint32_t nameLength;
    uint32_t valueLength;
};
static_assert(sizeof(QuvMsgWriteVariableRequest) == 67);

#pragma pack(pop)

extern "C" {

// --- Building

// `length` is that of header and body. The body is all zeros. The credential is a text, which only
// some types have; NULL is an empty one. NULL when the message would be too long, or shorter than
// its header.
QuvMsgRequest* QuvMsg_AllocRequestMsg(size_t length, int opCode, uint64_t cookie,
                                      int credentialType, const char* credential);
// The same for callers from outside, whose messages must leave room for a credential.
QuvError QuvMsg_AllocUserRequestMsg(size_t length, int opCode, uint64_t cookie, int credentialType,
                                    const char* credential, void** request);
// A request that carries options and a property list, which may be NULL.
QuvError QuvMsg_AllocGenericRequestMsg(int opCode, uint64_t cookie, int credentialType,
                                       const char* credential, int options,
                                       const QuvPropertyList* properties, void** request);

// The answer to a request, which may be NULL. Without `body` its bytes are zeros. The whole length
// goes to `responseLength` unless that is NULL. NULL when the message would be too long.
QuvMsgResponse* QuvMsg_AllocResponseMsg(const QuvMsgRequest* request, QuvError error,
                                        uint32_t additionalError, size_t bodyLength,
                                        const void* body, size_t* responseLength);
// Fills in the header of one in the caller's memory.
void QuvMsg_InitResponseMsg(QuvMsgResponse* response, const QuvMsgRequest* request, QuvError error,
                            uint32_t additionalError, size_t totalLength);

// Memory for what goes to a client's code: malloc, realloc, and a copy of a text, which sets
// `failed` when it can't be made and leaves it alone otherwise.
void* QuvMsg_MallocClientData(size_t size);
void* QuvMsg_ReallocClientData(void* block, size_t size);
char* QuvMsg_StrdupClientData(const char* text, bool* failed);

// --- Checking; see above for what these leave to the caller

// QUV_E_INVALID_MESSAGE_HEADER for a header that contradicts itself or the limits.
QuvError QuvMsg_ValidateMessage(const void* message, size_t length);
QuvError QuvMsg_ValidateRequestMsg(const void* message, size_t length);
QuvError QuvMsg_ValidateResponseMsg(const void* message, size_t length);

// --- Reading; what is returned lies in the message

QuvError QuvMsg_ParseWriteVariableRequest(const void* request, const char** name,
                                          const char** value);
// The list is a new one, which the caller empties.
QuvError QuvMsg_ParseGenericRequestMsg(const void* request, int* options,
                                       QuvPropertyList* properties);

// --- Texts inside messages, in a form without quotes, blanks and line ends

// New texts from QuvMsg_MallocClientData. A damaged text is no error, but gives NULL: look at the
// text, not only at the result.
QuvError QuvMsg_EncodeString(const char* text, char** encoded);
QuvError QuvMsg_DecodeString(const char* encoded, char** text);

// User name and password as one printable text, which hides them from a glance and no more: whoever
// has the text can turn it back. The plain texts are wiped by their owners.
QuvError QuvMsg_ObfuscateNamePassword(const char* userName, const char* password, char** result);
QuvError QuvMsg_DeObfuscateNamePassword(const char* text, char** userName, char** password);

// --- Commands

const char* QuvAsyncOp_GetDebugStrForOpCode(int opCode);  // "QUV_COMMAND_VM_POWERON"
// Which right a sender needs; 0 for a command that isn't known.
uint32_t QuvMsg_GetCommandSecurityCategory(int opCode);
bool QuvMsg_ValidateCommandInfoTable();
}
