// Reading the body of an automation message piece by piece, never beyond its end.
//
// A message must have passed the checks of net/quvMsg.h. The parser starts behind the fixed part of
// a command, whose length the caller gives. What doesn't fit is QUV_E_INVALID_MESSAGE_BODY and a
// log line with the caller's name and line. Results lie in the message.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/quvError.h"
#include "net/quvPropertyList.h"

struct VMAutomationMsgParser {
    const char* current;
    const char* end;
};

extern "C" {

// Whether a parser for the request could be set up.
QuvError VMAutomation_VerifyRequestLength(const void* request, size_t fixedLength);

QuvError __VMAutomationMsgParserInitRequest(const char* caller, unsigned line,
                                            VMAutomationMsgParser* parser, const void* message,
                                            size_t fixedLength);
QuvError __VMAutomationMsgParserInitResponse(const char* caller, unsigned line,
                                             VMAutomationMsgParser* parser, const void* message,
                                             size_t fixedLength);

// `data` may be NULL, to pass over the bytes.
QuvError __VMAutomationMsgParserGetData(const char* caller, unsigned line,
                                        VMAutomationMsgParser* parser, size_t length,
                                        const char** data);
// Texts are UTF-8, or else QUV_E_INVALID_UTF8_STRING. This length doesn't count the NUL.
QuvError __VMAutomationMsgParserGetString(const char* caller, unsigned line,
                                          VMAutomationMsgParser* parser, size_t length,
                                          const char** string);
// These lengths do; 0, or no strings, is NULL.
QuvError __VMAutomationMsgParserGetOptionalString(const char* caller, unsigned line,
                                                  VMAutomationMsgParser* parser, size_t length,
                                                  const char** string);
QuvError __VMAutomationMsgParserGetOptionalStrings(const char* caller, unsigned line,
                                                   VMAutomationMsgParser* parser, uint32_t count,
                                                   size_t length, const char** strings);
// Sets the properties of a list that the caller has initialised.
QuvError __VMAutomationMsgParserGetPropertyList(const char* caller, unsigned line,
                                                VMAutomationMsgParser* parser, size_t length,
                                                QuvPropertyList* properties);
const char* VMAutomationMsgParserGetRemainingData(VMAutomationMsgParser* parser, size_t* length);

// A response whose body is one text, or nothing.
QuvError QuvMsg_ParseSimpleResponseWithString(const void* response, const char** string);
}
