// The registry of disk plug-ins.
#pragma once

#include "extent/diskPlugin.h"

struct PluginLibrary;

// A registered plug-in. It stays while somebody uses it.
struct PluginNode {
    const QuvDiskLibPlugin* plugin;
    int32_t uses;  // changes under the lock
    PluginLibrary* library;
    PluginNode* next;
};

// Walks over the plug-ins of a type, and uses the one it stands on.
struct PluginIterator {
    PluginNode* current;
    uint32_t type;
};

extern "C" {

bool DiskLibPluginInit(void);
void DiskLibPluginExit(void);
DiskLibError DiskLibPluginLoadFromPath(const char* path);
DiskLibError DiskLibPluginLoadFromHandle(void* library);

void PluginLock(void);  // around what follows
void PluginUnlock(void);
// The place that points to the plug-in of that type and name, or to the end.
PluginNode** PluginFindNodeLocked(PluginNode** head, const char* name, uint32_t type);

// These take the lock themselves.
PluginNode* PluginUse(const char* name, uint32_t type);  // NULL: there is none
void PluginAddUse(PluginNode* node);
void PluginRelease(PluginNode* node);
PluginNode* PluginIteratorInit(PluginIterator* iterator, uint32_t type);
PluginNode* PluginIteratorNext(PluginIterator* iterator);
void PluginIteratorDoneEarly(PluginIterator* iterator, bool release);
}
