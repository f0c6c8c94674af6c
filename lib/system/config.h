// Reads a setting in one call: a default, then the key, formatted.
//
// The default is returned when no layer of the preferences (preference.h) defines the key. Keys are
// cut at 1023 bytes. Texts returned are new and belong to the caller. The library never writes
// settings: every call that would do so ends the process.
#pragma once

#include <cstdint>

#include "platform/log.h"

extern "C" {

char* Config_GetString(const char* defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
char* Config_GetStringPlain(const char* defaultValue, const char* keyFormat, ...)
    QUELLIXER_PRINTF(2, 3);
char* Config_GetPathName(const char* defaultValue, const char* keyFormat, ...)
    QUELLIXER_PRINTF(2, 3);
bool Config_GetBool(bool defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
int32_t Config_GetLong(int32_t defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
int64_t Config_GetInt64(int64_t defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
int32_t Config_GetTriState(int32_t defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
double Config_GetDouble(double defaultValue, const char* keyFormat, ...) QUELLIXER_PRINTF(2, 3);
bool Config_NotSet(const char* keyFormat, ...) QUELLIXER_PRINTF(1, 2);
// The default when the tri-state is -1.
bool Config_TriToBool(bool defaultValue, int32_t triState);

[[noreturn]] void Config_Set(void);
[[noreturn]] void Config_Get(void);
[[noreturn]] void Config_SetString(void);
[[noreturn]] void Config_SetStringPlain(void);
[[noreturn]] void Config_SetStringSecure(void);
[[noreturn]] void Config_SetBool(void);
[[noreturn]] void Config_SetBoolPlain(void);
[[noreturn]] void Config_SetLong(void);
[[noreturn]] void Config_SetLongPlain(void);
[[noreturn]] void Config_SetInt64(void);
[[noreturn]] void Config_SetDouble(void);
[[noreturn]] void Config_GetBoolPlain(void);
[[noreturn]] void Config_GetLongPlain(void);
[[noreturn]] void Config_GetStringSecure(void);
[[noreturn]] void Config_WriteNoMsg(void);
[[noreturn]] void Config_GetDataFileKey(void);
}
