#include "net/quvMsgParser.h"

#include <string.h>

#include "base/unicode.h"
#include "net/quvMsg.h"
#include "platform/log.h"

namespace {

struct Caller {
    const char* function;
    unsigned line;
};

QuvError Init(const Caller& caller, VMAutomationMsgParser* parser, const void* message,
              size_t fixedLength, bool isRequest) {
    const auto& header = *static_cast<const QuvMsgHeader*>(message);
    const bool hasTrailer = isRequest && (static_cast<const QuvMsgRequest*>(message)->requestFlags &
                                          QUV_MSG_HAS_TRAILER) != 0;
    const uint64_t bodyEnd = uint64_t{header.headerLength} + header.bodyLength;
    if (bodyEnd + header.credentialLength + (hasTrailer ? QUV_MSG_TRAILER_SIZE : 0) !=
        header.totalLength) {
        Log("%s:%d, header information mismatch.\n", __FILE_NAME__, __LINE__);
        return QUV_E_INVALID_MESSAGE_HEADER;
    }
    const char* kind = isRequest ? "request" : "response";
    if (bodyEnd < fixedLength) {
        Log("%s:%d, %s too short.\n", __FILE_NAME__, __LINE__, kind);
        return QUV_E_INVALID_MESSAGE_HEADER;
    }
    if (header.headerLength != sizeof(QuvMsgRequest)) {
        Log("%s(%u): %s header length %u is not supported (%zu is required).\n", caller.function,
            caller.line, kind, header.headerLength, sizeof(QuvMsgRequest));
        return QUV_E_INVALID_MESSAGE_HEADER;
    }
    const char* bytes = static_cast<const char*>(message);
    *parser = {bytes + fixedLength, bytes + bodyEnd};
    return QUV_OK;
}

QuvError TooShort(const Caller& caller) {
    Log("%s(%u): Message body too short to contain string.\n", caller.function, caller.line);
    return QUV_E_INVALID_MESSAGE_BODY;
}

// The end of the text that starts the region, its NUL included.
QuvError CheckText(const Caller& caller, const char* text, size_t length, const char** end) {
    if (length == 0) {
        return TooShort(caller);
    }
    const void* terminator = memchr(text, '\0', length);
    if (terminator == nullptr) {
        Log("%s(%u): Variable string is not NUL terminated before message end.\n", caller.function,
            caller.line);
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    *end = static_cast<const char*>(terminator) + 1;
    return QUV_OK;
}

QuvError CheckUtf8(const Caller& caller, const char* text) {
    if (!Unicode_IsBufferValid(text, -1, STRING_ENCODING_UTF8)) {
        Log("%s(%u): Variable string is not an UTF8 string.\n", caller.function, caller.line);
        return QUV_E_INVALID_UTF8_STRING;
    }
    return QUV_OK;
}

// The next `length` bytes, which are one text with its NUL.
QuvError GetText(const Caller& caller, VMAutomationMsgParser* parser, size_t length,
                 const char** string) {
    const char* text;
    const char* end;
    QuvError error =
        __VMAutomationMsgParserGetData(caller.function, caller.line, parser, length, &text);
    if (error == QUV_OK) {
        error = CheckText(caller, text, length, &end);
    }
    if (error != QUV_OK) {
        return error;
    }
    if (end != text + length) {
        Log("%s(%u): Retrieved fixed string \"%s\" with trailing garbage.\n", caller.function,
            caller.line, text);
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    error = CheckUtf8(caller, text);
    if (error == QUV_OK) {
        *string = text;
    }
    return error;
}

}  // namespace

QuvError VMAutomation_VerifyRequestLength(const void* request, size_t fixedLength) {
    VMAutomationMsgParser parser;
    return Init({"VMAutomation_VerifyRequestLength", __LINE__}, &parser, request, fixedLength,
                true);
}

QuvError __VMAutomationMsgParserInitRequest(const char* caller, unsigned line,
                                            VMAutomationMsgParser* parser, const void* message,
                                            size_t fixedLength) {
    return Init({caller, line}, parser, message, fixedLength, true);
}

QuvError __VMAutomationMsgParserInitResponse(const char* caller, unsigned line,
                                             VMAutomationMsgParser* parser, const void* message,
                                             size_t fixedLength) {
    return Init({caller, line}, parser, message, fixedLength, false);
}

QuvError __VMAutomationMsgParserGetData(const char* caller, unsigned line,
                                        VMAutomationMsgParser* parser, size_t length,
                                        const char** data) {
    const size_t left = parser->end - parser->current;
    if (length > left) {
        Log("%s(%u): Message has only %zu bytes available when looking for %zu bytes od data.\n",
            caller, line, left, length);
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    if (data != nullptr) {
        *data = parser->current;
    }
    parser->current += length;
    return QUV_OK;
}

QuvError __VMAutomationMsgParserGetString(const char* caller, unsigned line,
                                          VMAutomationMsgParser* parser, size_t length,
                                          const char** string) {
    if (length == SIZE_MAX) {
        Log("%s(%u): String is too long.\n", caller, line);
        return QUV_E_INVALID_ARG;
    }
    return GetText({caller, line}, parser, length + 1, string);
}

QuvError __VMAutomationMsgParserGetOptionalString(const char* caller, unsigned line,
                                                  VMAutomationMsgParser* parser, size_t length,
                                                  const char** string) {
    if (length == 0) {
        *string = nullptr;
        return QUV_OK;
    }
    return GetText({caller, line}, parser, length, string);
}

QuvError __VMAutomationMsgParserGetOptionalStrings(const char* caller, unsigned line,
                                                   VMAutomationMsgParser* parser, uint32_t count,
                                                   size_t length, const char** strings) {
    if (count == 0) {
        *strings = nullptr;
        return QUV_OK;
    }
    const char* first;
    QuvError error = __VMAutomationMsgParserGetData(caller, line, parser, length, &first);
    if (error != QUV_OK) {
        return error;
    }
    const char* end = first + length;
    const char* text = first;
    for (uint32_t i = 0; i < count; i++) {
        const char* next;
        error = CheckText({caller, line}, text, end - text, &next);
        if (error == QUV_OK) {
            error = CheckUtf8({caller, line}, text);
        }
        if (error != QUV_OK) {
            return error;
        }
        text = next;
    }
    if (text != end) {
        Log("%s(%u): Retrieved an array of string with trailing garbage.\n", caller, line);
        return QUV_E_INVALID_MESSAGE_BODY;
    }
    *strings = first;
    return QUV_OK;
}

QuvError __VMAutomationMsgParserGetPropertyList(const char* caller, unsigned line,
                                                VMAutomationMsgParser* parser, size_t length,
                                                QuvPropertyList* properties) {
    if (length == 0) {
        return QUV_OK;
    }
    const char* bytes;
    const QuvError error = __VMAutomationMsgParserGetData(caller, line, parser, length, &bytes);
    return error == QUV_OK
               ? QuvPropertyList_Deserialize(properties, bytes, length, QUV_BAD_STRING_REFUSE)
               : error;
}

const char* VMAutomationMsgParserGetRemainingData(VMAutomationMsgParser* parser, size_t* length) {
    const char* data = parser->current;
    *length = parser->end - data;
    parser->current = parser->end;
    return data;
}

QuvError QuvMsg_ParseSimpleResponseWithString(const void* response, const char** string) {
    const Caller caller = {"QuvMsg_ParseSimpleResponseWithString", __LINE__};
    VMAutomationMsgParser parser;
    const QuvError error = Init(caller, &parser, response, sizeof(QuvMsgResponse), false);
    return error == QUV_OK
               ? __VMAutomationMsgParserGetOptionalString(caller.function, caller.line, &parser,
                                                          parser.end - parser.current, string)
               : error;
}
