// The text of HTTP requests, and headers in the text of responses.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/uri.h"

enum HttpMethod : uint32_t {
    HTTP_GET = 0,
    HTTP_HEAD = 1,
    HTTP_POST = 2,
    HTTP_PUT = 3,
    HTTP_DELETE = 4,
    HTTP_CONNECT_METHOD = 5,
};

extern "C" {

// A new text with a NUL that `length` doesn't count. The URL has been escaped. A count of 0 asks
// for the whole resource; the body may be NULL.
bool HttpFormatRequest(const URIInfo* url, bool http11, uint64_t offset, uint64_t count,
                       bool noCache, bool throughProxy, uint32_t method, const void* body,
                       uint64_t bodyLength, char** text, size_t* length);
// For the whole of a URL. All texts are new; the agent may be NULL.
bool HttpCreateGetRequest(const char* url, const char* userAgent, char** host, uint16_t* port,
                          bool* secure, char** text);

bool HttpIsStatusSuccess(int32_t status);  // of a request for data

// Look for a header in the head of a response. A value has no NUL, and ends with its line.
bool HttpGetStringFromHeader(const char* head, uint64_t length, const char* name,
                             const char** value);
bool HttpGetUInt64FromHeader(const char* head, uint64_t length, const char* name, uint64_t* value);
bool HttpGetRangeFromHeader(const char* head, uint64_t length, const char* name, uint64_t* first,
                            uint64_t* last);

bool Http_IsTextSafeForHeader(const char* text);
}
