// The settings of the process, in layers: the settings file in the library directory goes before
// values set at run time, and those before "/etc/zandor/config".
//
// The host loads them with Preference_Init; until then every read returns its default. All calls
// may be made from any thread, but Preference_Exit must not race with reads. Texts returned are
// new.
#pragma once

#include <cstdint>

extern "C" {

bool Preference_Init(void);
// Loads without per-user settings; only has an effect before Preference_Init.
void Preference_DisableUserPreferences(void);
void Preference_Exit(void);

bool Preference_GetBool(bool defaultValue, const char* name);
int32_t Preference_GetTriState(int32_t defaultValue, const char* name);
int32_t Preference_GetLong(int32_t defaultValue, const char* name);
int64_t Preference_GetInt64(int64_t defaultValue, const char* name);
double Preference_GetDouble(double defaultValue, const char* name);
char* Preference_GetString(const char* defaultValue, const char* name);
// With "~" and "$" expanded.
char* Preference_GetPathName(const char* defaultValue, const char* name);
bool Preference_NotSet(const char* name);

// "name=value", kept in memory. An existing value is replaced only with `restore`.
void Preference_SetFromString(const char* text, bool restore);
void Preference_Log(void);
}
