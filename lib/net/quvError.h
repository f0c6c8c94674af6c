// The errors of the automation interface, which plug-ins of the disk library speak too.
//
// A code names an error by its low 16 bits; a code that isn't known counts as QUV_E_FAIL. What
// other layers report is translated by net/quvTranslate.h and disk/quvTranslateDisk.h. Any thread
// may call.
#pragma once

#include <cstdint>

#include "net/quvErrorList.h"

typedef uint64_t QuvError;

// QUV_OK = 0 and so on.
#define QUV_ERROR_CONSTANT(name, code, text) constexpr QuvError name = code;
QUV_ERROR_LIST(QUV_ERROR_CONSTANT)
#undef QUV_ERROR_CONSTANT

extern "C" {

// Texts live as long as the process. The first is in the language of the first call for this error;
// `locale` has no effect.
const char* Quv_GetErrorText(QuvError error, const char* locale);
const char* Quv_GetErrorMsg(QuvError error);   // as a message-id text (system/msgId.h)
const char* Quv_GetErrorName(QuvError error);  // "QUV_E_FILE_NOT_FOUND"

// Whether exactly this value, not only its low bits, is an error of a file.
bool Quv_CheckForFileError(QuvError error);
}
