#include "net/quvMsg.h"

#include <stdlib.h>
#include <string.h>

#include "base/util.h"

namespace {

bool HasCredential(int type) {
    switch (type) {
        case 1:
        case 6:
        case 7:
        case 9:
        case 10:
        case 11:
        case 12:
            return true;
        default:
            return false;
    }
}

// Lengths may be anything: their sum needs 64 bits.
uint64_t LengthOfParts(const QuvMsgHeader& header) {
    return uint64_t{header.headerLength} + header.bodyLength + header.credentialLength;
}

// Where the body ends.
uint64_t BodyEnd(const QuvMsgRequest& request) {
    return uint64_t{request.common.headerLength} + request.common.bodyLength;
}

}  // namespace

QuvMsgRequest* QuvMsg_AllocRequestMsg(size_t length, int opCode, uint64_t cookie,
                                      int credentialType, const char* credential) {
    size_t credentialLength = 0;
    if (HasCredential(credentialType)) {
        credential = credential == nullptr ? "" : credential;
        credentialLength = strlen(credential) + 1;
    }
    if (length < sizeof(QuvMsgRequest) || length > QUV_MSG_MAX_REQUEST ||
        credentialLength > QUV_MSG_MAX_REQUEST - length) {
        return nullptr;
    }
    const size_t total = length + credentialLength;
    auto* request = static_cast<QuvMsgRequest*>(UtilSafeCalloc0(1, total));
    *request = {
        .common = {.magic = QUV_MSG_MAGIC,
                   .version = QUV_MSG_VERSION,
                   .totalLength = static_cast<uint32_t>(total),
                   .headerLength = sizeof(QuvMsgRequest),
                   .bodyLength = static_cast<uint32_t>(length - sizeof(QuvMsgRequest)),
                   .credentialLength = static_cast<uint32_t>(credentialLength),
                   .commonFlags = QUV_MSG_IS_REQUEST},
        .opCode = opCode,
        .reserved1 = UINT32_MAX,
        .cookie = cookie,
        .credentialType = credentialType,
    };
    if (credentialLength != 0) {
        memcpy(reinterpret_cast<char*>(request) + length, credential, credentialLength);
    }
    return request;
}

QuvError QuvMsg_AllocUserRequestMsg(size_t length, int opCode, uint64_t cookie, int credentialType,
                                    const char* credential, void** request) {
    *request = nullptr;
    if (length > QUV_MSG_MAX_USER_REQUEST) {
        return QUV_E_ARGUMENT_TOO_BIG;
    }
    *request = QuvMsg_AllocRequestMsg(length, opCode, cookie, credentialType, credential);
    return *request == nullptr ? QUV_E_FAIL : QUV_OK;
}

QuvError QuvMsg_AllocGenericRequestMsg(int opCode, uint64_t cookie, int credentialType,
                                       const char* credential, int options,
                                       const QuvPropertyList* properties, void** request) {
    if (request == nullptr) {
        return QUV_E_FAIL;
    }
    *request = nullptr;
    char* bytes = nullptr;
    size_t length = 0;
    if (properties != nullptr) {
        const QuvError error = QuvPropertyList_Serialize(properties, false, &length, &bytes);
        if (error != QUV_OK) {
            return error;
        }
    }
    auto* generic = reinterpret_cast<QuvMsgGenericRequest*>(QuvMsg_AllocRequestMsg(
        sizeof(QuvMsgGenericRequest) + length, opCode, cookie, credentialType, credential));
    if (generic != nullptr) {
        generic->options = options;
        generic->propertyListLength = static_cast<uint32_t>(length);
        if (bytes != nullptr) {
            memcpy(generic + 1, bytes, length);
        }
    }
    if (bytes != nullptr) {
        explicit_bzero(bytes, length);  // a password may be among the properties
        free(bytes);
    }
    *request = generic;
    return generic == nullptr ? QUV_E_FAIL : QUV_OK;
}

QuvMsgResponse* QuvMsg_AllocResponseMsg(const QuvMsgRequest* request, QuvError error,
                                        uint32_t additionalError, size_t bodyLength,
                                        const void* body, size_t* responseLength) {
    if (bodyLength > QUV_MSG_MAX_RESPONSE - sizeof(QuvMsgResponse)) {
        return nullptr;
    }
    const size_t total = sizeof(QuvMsgResponse) + bodyLength;
    auto* response = static_cast<QuvMsgResponse*>(UtilSafeCalloc0(1, total));
    QuvMsg_InitResponseMsg(response, request, error, additionalError, total);
    if (body != nullptr) {
        memcpy(response + 1, body, bodyLength);
    }
    if (responseLength != nullptr) {
        *responseLength = total;
    }
    return response;
}

void QuvMsg_InitResponseMsg(QuvMsgResponse* response, const QuvMsgRequest* request, QuvError error,
                            uint32_t additionalError, size_t totalLength) {
    *response = {
        .common = {.magic = QUV_MSG_MAGIC,
                   .version = QUV_MSG_VERSION,
                   .totalLength = static_cast<uint32_t>(totalLength),
                   .headerLength = sizeof(QuvMsgResponse),
                   .bodyLength = static_cast<uint32_t>(totalLength - sizeof(QuvMsgResponse))},
        .cookie = request == nullptr ? 0 : request->cookie,
        .reserved1 = UINT32_MAX,
        .error = static_cast<uint32_t>(error),
        .additionalError = additionalError,
    };
}

void* QuvMsg_MallocClientData(size_t size) {
    return malloc(size);
}

void* QuvMsg_ReallocClientData(void* block, size_t size) {
    return realloc(block, size);
}

char* QuvMsg_StrdupClientData(const char* text, bool* failed) {
    if (text == nullptr || failed == nullptr) {
        return nullptr;
    }
    char* copy = strdup(text);
    if (copy == nullptr) {
        *failed = true;
    }
    return copy;
}

QuvError QuvMsg_ValidateMessage(const void* message, size_t length) {
    const auto* header = static_cast<const QuvMsgHeader*>(message);
    return header != nullptr && length >= sizeof *header && header->magic == QUV_MSG_MAGIC &&
                   header->version == QUV_MSG_VERSION && header->headerLength >= sizeof *header &&
                   header->totalLength >= LengthOfParts(*header) &&
                   header->totalLength <= QUV_MSG_MAX_RESPONSE
               ? QUV_OK
               : QUV_E_INVALID_MESSAGE_HEADER;
}

QuvError QuvMsg_ValidateRequestMsg(const void* message, size_t length) {
    const auto* request = static_cast<const QuvMsgRequest*>(message);
    if (length < sizeof *request || QuvMsg_ValidateMessage(message, length) != QUV_OK) {
        return QUV_E_INVALID_MESSAGE_HEADER;
    }
    const QuvMsgHeader& header = request->common;
    const uint32_t trailer =
        (request->requestFlags & QUV_MSG_HAS_TRAILER) != 0 ? QUV_MSG_TRAILER_SIZE : 0;
    return header.headerLength >= sizeof *request && header.totalLength <= QUV_MSG_MAX_REQUEST &&
                   (header.commonFlags & QUV_MSG_IS_REQUEST) != 0 &&
                   header.totalLength >= LengthOfParts(header) + trailer
               ? QUV_OK
               : QUV_E_INVALID_MESSAGE_HEADER;
}

QuvError QuvMsg_ValidateResponseMsg(const void* message, size_t length) {
    const auto* response = static_cast<const QuvMsgResponse*>(message);
    return length >= sizeof *response && QuvMsg_ValidateMessage(message, length) == QUV_OK &&
                   response->common.headerLength >= sizeof *response &&
                   (response->common.commonFlags & QUV_MSG_IS_REQUEST) == 0
               ? QUV_OK
               : QUV_E_INVALID_MESSAGE_HEADER;
}

QuvError QuvMsg_ParseWriteVariableRequest(const void* request, const char** name,
                                          const char** value) {
    if (request == nullptr || name == nullptr || value == nullptr) {
        return QUV_E_FAIL;
    }
    *name = nullptr;
    *value = nullptr;
    const auto& write = *static_cast<const QuvMsgWriteVariableRequest*>(request);
    const QuvMsgHeader& header = write.request.common;
    const QuvError error = QuvMsg_ValidateRequestMsg(request, header.totalLength);
    if (error != QUV_OK) {
        return error;
    }
    constexpr uint32_t terminators = 2;
    if (header.totalLength < sizeof write ||
        sizeof write + uint64_t{write.nameLength} + write.valueLength + terminators >
            BodyEnd(write.request)) {
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    const char* nameText = reinterpret_cast<const char*>(&write + 1);
    const char* valueText = nameText + write.nameLength + 1;
    if (nameText[write.nameLength] != '\0' || valueText[write.valueLength] != '\0') {
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    *name = nameText;
    *value = valueText;
    return QUV_OK;
}

QuvError QuvMsg_ParseGenericRequestMsg(const void* request, int* options,
                                       QuvPropertyList* properties) {
    if (request == nullptr || options == nullptr || properties == nullptr) {
        return QUV_E_FAIL;
    }
    *options = 0;
    QuvPropertyList_Initialize(properties);
    const auto& generic = *static_cast<const QuvMsgGenericRequest*>(request);
    const QuvMsgHeader& header = generic.request.common;
    QuvError error = QuvMsg_ValidateRequestMsg(request, header.totalLength);
    if (error != QUV_OK) {
        return error;
    }
    if (header.totalLength < sizeof generic ||
        sizeof generic + uint64_t{generic.propertyListLength} > BodyEnd(generic.request)) {
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    if (generic.propertyListLength != 0) {
        error = QuvPropertyList_Deserialize(properties, reinterpret_cast<const char*>(&generic + 1),
                                            generic.propertyListLength, QUV_BAD_STRING_REFUSE);
    }
    if (error == QUV_OK) {
        *options = static_cast<int>(generic.options);
    }
    return error;
}
