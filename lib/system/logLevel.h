// Log levels for each module, which this library doesn't have: all of these do nothing. Use
// Log_SetMaximumLevel of platform/log.h.
#pragma once

extern "C" {

void LogLevel_UserExtensionCreate(void);
void LogLevel_UserExtensionDestroy(void);
void LogLevel_Configure(void);
int LogLevel_Set(const char* extension, const char* module, int level);  // returns -1
}
