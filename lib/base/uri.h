// Splits URLs into their parts and decodes their escapes.
#pragma once

#include <cstdint>

// All parts point into `url`, which is cut in place. A part that the URL doesn't have is NULL; the
// path is then empty.
struct URIInfo {
    char* url;
    char* scheme;
    char* user;
    char* password;
    char* host;  // without the brackets of an IPv6 address
    char* port;
    char* path;  // with its leading '/'
    char* query;
    char* fragment;
    bool isIPv6;  // the host was written in brackets
};

// Returns FALSE to stop. The value is NULL for an option without "=".
using URIFragmentOptionFn = bool (*)(const char* name, const char* value, void* data);

extern "C" {

// Start with a copy of the text, or with the text itself, a block of the heap that then belongs to
// the record. Both are freed by URI_InfoRelease.
void URI_InfoInit(URIInfo* info, const char* text);
void URI_InfoInitNoCopy(URIInfo* info, char* text);
void URI_InfoRelease(URIInfo* info);

// Split the whole URL, or a text that is only "user:password@host:port". They never check what the
// parts hold, and so always return TRUE.
bool URI_ParseURL(URIInfo* info);
bool URI_ParseNetLoc(URIInfo* info);

// Splits the URL and decodes user, password, host, port and path. FALSE when one of them can't be
// decoded.
bool URI_ParseAndDecodeURL(URIInfo* info);

// Decodes "%2F" and the like in place. 0 when all is well, also for NULL; 1 for an escape without
// two hexadecimal digits and 2 for one of a zero byte, where the text is then cut; 3 when the
// result isn't UTF-8.
int32_t URI_URLDecode(char* text);

// Calls back for each option of a text such as "name=value&other", decoded. FALSE when one can't be
// decoded or the callback stopped; a NULL text has no options.
bool URI_ForEachFragmentOption(const char* text, URIFragmentOptionFn callback, void* data);

// "443" for "https" and so on, ignoring case; NULL for an unknown scheme.
const char* URI_GetDefaultPort(const char* scheme);
}
