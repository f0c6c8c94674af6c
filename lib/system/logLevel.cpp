/*
 * Does nothing; LogLevel_Set returns -1 whatever its arguments are.
 */
#include "system/logLevel.h"

void LogLevel_UserExtensionCreate(void) {}
void LogLevel_UserExtensionDestroy(void) {}
void LogLevel_Configure(void) {}

int LogLevel_Set(const char*, const char*, int) {
    return -1;
}
