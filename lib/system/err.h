// Texts of errno values that may be kept.
//
// Each text is made once and belongs to a process-wide cache, so that a log line, a message or an
// error record can point to it without a copy. All functions but Err_Exit may be called from any
// thread.
#pragma once

#include <cstdint>

extern "C" {

// Never NULL and valid until Err_Exit; the caller's errno stays as it is.
const char* Err_Errno2String(int32_t errorNumber);

// The text of the current errno.
const char* Err_ErrString();

// The errno whose text stands at this very address, or -1: a copy of a text isn't recognised.
int32_t Err_String2Errno(const char* text);

// Frees every text handed out. No other thread may use the cache meanwhile.
void Err_Exit();
}
