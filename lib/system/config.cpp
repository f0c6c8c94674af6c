/*
 * Answers typed requests for settings by formatting the key and handing it, with the default, to
 * the matching preference getter. The variadic functions share WITH_KEY, which builds the key in a
 * local buffer and ends the argument list before the getter runs. Nothing is cached here, so each
 * call asks the preferences again. The remaining calls are stubs that end the process.
 */
#include "system/config.h"

#include "base/str.h"
#include "base/verify.h"
#include "system/preference.h"

// Formats the key into `key` and calls a getter with it.
#define WITH_KEY(call)                                    \
    char key[1024];                                       \
    va_list arguments;                                    \
    va_start(arguments, keyFormat);                       \
    Str_Vsnprintf(key, sizeof key, keyFormat, arguments); \
    va_end(arguments);                                    \
    return call

// WITH_KEY needs the last named parameter to be called keyFormat. The key that it passes on lives
// only until the function returns.
char* Config_GetString(const char* defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetString(defaultValue, key));
}

// Gives the same result as Config_GetString; both use the same getter.
char* Config_GetStringPlain(const char* defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetString(defaultValue, key));
}

char* Config_GetPathName(const char* defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetPathName(defaultValue, key));
}

bool Config_GetBool(bool defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetBool(defaultValue, key));
}

int32_t Config_GetLong(int32_t defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetLong(defaultValue, key));
}

int64_t Config_GetInt64(int64_t defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetInt64(defaultValue, key));
}

int32_t Config_GetTriState(int32_t defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetTriState(defaultValue, key));
}

double Config_GetDouble(double defaultValue, const char* keyFormat, ...) {
    WITH_KEY(Preference_GetDouble(defaultValue, key));
}

bool Config_NotSet(const char* keyFormat, ...) {
    WITH_KEY(Preference_NotSet(key));
}

bool Config_TriToBool(bool defaultValue, int32_t triState) {
    // With a default of true, -1 gives true, 0 gives false, and 1 or 2 gives true.
    return triState == -1 ? defaultValue : triState != 0;
}

#define NEVER_WRITES(Function) \
    void Function(void) {      \
        NOT_IMPLEMENTED();     \
    }

// The header declares these [[noreturn]], so NOT_IMPLEMENTED must not come back. Some getters are
// refused here too.
NEVER_WRITES(Config_Set)
NEVER_WRITES(Config_Get)
NEVER_WRITES(Config_SetString)
NEVER_WRITES(Config_SetStringPlain)
NEVER_WRITES(Config_SetStringSecure)
NEVER_WRITES(Config_SetBool)
NEVER_WRITES(Config_SetBoolPlain)
NEVER_WRITES(Config_SetLong)
NEVER_WRITES(Config_SetLongPlain)
NEVER_WRITES(Config_SetInt64)
NEVER_WRITES(Config_SetDouble)
NEVER_WRITES(Config_GetBoolPlain)
NEVER_WRITES(Config_GetLongPlain)
NEVER_WRITES(Config_GetStringSecure)

void Config_WriteNoMsg(void) {
    NOT_REACHED();
}

void Config_GetDataFileKey(void) {
    NOT_REACHED();
}
