// I/O filters: plug-ins that see, and may change, what is read and written.
#pragma once

#include "disk/diskLib.h"

extern "C" {

DiskLibError DiskLib_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       char** scrubbedPolicy, MsgList** messages, bool* match);
}
