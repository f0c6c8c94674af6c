// URLs as the HTTP client takes, escapes and builds them.
//
// New texts belong to the caller. Outputs may be NULL; after a failure they hold nothing to free.
#pragma once

#include <cstdint>

#include "base/uri.h"

extern "C" {

// The functions of base/uri.h by the names that hosts of the client know.
int32_t HttpURI_URLDecode(char* text);
void HttpURI_InfoInit(URIInfo* info, const char* text);
void HttpURI_InfoInitNoCopy(URIInfo* info, char* text);
void HttpURI_InfoRelease(URIInfo* info);
bool HttpURI_ParseNetLoc(URIInfo* info);
bool HttpURI_ParseURL(URIInfo* info);
bool HttpURI_ParseAndDecodeURL(URIInfo* info);
bool HttpURI_ForEachFragmentOption(const char* text, URIFragmentOptionFn callback, void* data);
const char* HttpURI_GetDefaultPort(const char* scheme);

// 0 to 15, or -1.
int32_t HttpGetHexDigit(int32_t character);
// Whether a URL can't hold the character as it is.
bool Http_CharNeedsEscaping(int32_t character);
// Escapes one part of a path or the like; unless `strict`, what has a meaning in URLs stays.
char* Http_EscapeUriSegment(const char* segment, bool strict);
// Escapes what has to be, and writes existing escapes in one way.
char* HttpEscapeUrl(const char* url);

// Without the port for 0.
char* Http_CreateUri(const char* scheme, const char* host, uint16_t port, const char* path);

// A text without "://" counts as "http://" and the text. The path comes decoded, with the query.
// The port is 0 when none is given.
bool Http_ParseUri(const char* uri, char** scheme, char** host, uint16_t* port, char** path);
bool Http_ParseUriEx(const char* uri, char** scheme, char** host, uint16_t* port, char** path,
                     bool* isIPv6, char** zone);
// Only http and https, whose default ports are filled in.
bool Http_ParseUrl(const char* url, char** scheme, char** host, uint16_t* port, char** path,
                   bool* secure);
bool Http_ParseUrlEx(const char* url, char** scheme, char** host, uint16_t* port, char** path,
                     bool* secure, bool* isIPv6, char** zone);
}
