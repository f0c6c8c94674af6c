// Content IDs, UUIDs, and the paths by which disks name each other.
#pragma once

#include <cstring>

#include "disk/diskLib.h"

extern "C" {

DiskLibError DiskLibUpdateContentIDInt(DiskLibHandle handle, uint32_t contentID);
bool DiskLibIsValidUUIDText(const char* text);
DiskLibError DiskLibGetParentFullPathInt(const char* childPath, const char* parentName,
                                         bool canonicalise, char** path);
DiskLibError DiskLibGetParentPath(const char* childPath, const char* parentFileNameHint,
                                  const char* nativeParentHint, char** path);
DiskLibError DiskLibGetRelativeFilePath(const char* reference, const char* file, char** name);
char* DiskLibSanitizeFileName(const char* path);  // safe for logs
// Whether the path is one of those that only a plug-in understands.
inline bool DiskLibIsPluginPath(const char* path) {
    return strstr(path, "://") != nullptr;
}
void DiskLibSetLastBrokenFile(const char* name);
// A content ID for a change of the disk: never one with a meaning of its own, nor one of the
// others.
uint32_t DiskLibGenerateContentID(uint32_t current, uint32_t parentCID);
// 32 hexadecimal digits that end with the content ID.
void DiskLibGenerateLongContentID(uint32_t contentID, char text[33]);
}
