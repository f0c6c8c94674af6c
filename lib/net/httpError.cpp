/*
 * Turns a result code into a constant text by using it as the index of a table, whose order must
 * follow the values of HttpError. The English form is cut out of the message-id form, so both
 * share the table and the fallback.
 */
#include "net/httpError.h"

#include <iterator>

#include "platform/log.h"
#include "system/msgId.h"

const char* Http_Err2MsgString(uint32_t code) {
    static constexpr const char* texts[] = {
        "@&!*@*@(msg.http.success)Success",
        "@&!*@*@(msg.http.notinited)HTTP library not initialized",
        "@&!*@*@(msg.http.connect)HTTP connection error",
        "@&!*@*@(msg.http.fileNotFound)HTTP file not found error",
        "@&!*@*@(msg.http.inval)Invalid parameters",
        "@&!*@*@(msg.http.io)HTTP I/O failure after all retry attempts",
        "@&!*@*@(msg.http.asock)HTTP socket error",
        "@&!*@*@(msg.http.corruptData)Corrupt server response on connection",
        "@&!*@*@(msg.http.errorResponse)Server sent error response",
        "@&!*@*@(msg.http.ioTimeOut)HTTP I/O timed out",
        "@&!*@*@(msg.http.disconnected)HTTP connection disconnected",
        "@&!*@*@(msg.http.generic)HTTP error",
    };
    // Codes 0 to 11 have a text, and 12 already gets the fallback.
    if (code < std::size(texts)) {
        return texts[code];
    }
    Warning("%s: unknown error code: %d\n", "Http_Err2MsgString", code);
    return "@&!*@*@(msg.http.unknown)Unknown error";
}

const char* Http_Err2String(uint32_t code) {
    return SplitMsgId(Http_Err2MsgString(code)).english;
}
