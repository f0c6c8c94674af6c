// Shared libraries that extend this one at run time.
//
// They lie below /usr/lib64/zandor/plugin and are loaded by their path from there. A plug-in
// exports an entry point, which gets a way to ask for tables of functions by name, and returns one.
// The caller serialises loading and unloading.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct MsgList;
struct PluginLdrPlugin;

// Names of tables carry their version; only the same one is the same table.
#define PLUGIN_INTERFACE(name, version) "com.quellixer." name "@" version

extern "C" {

typedef const void* (*PluginLdrGetApiFn)(PluginLdrPlugin* self, const char* interfaceName);
typedef const void* (*PluginLdrQueryFn)(const char* interfaceName);
// What a plug-in exports; NULL when it can't start.
typedef PluginLdrQueryFn (*PluginLdrEntryFn)(PluginLdrPlugin* self, PluginLdrGetApiFn getApi);

// The loader's own table for plug-ins.
struct PluginLdrApi_1 {
    void (*Log_Level)(uint32_t routing, const char* format, ...);
    void (*LogV)(uint32_t routing, const char* format, va_list arguments);
    void (*Panic)(const char* format, ...);  // doesn't return
    void* (*malloc)(size_t size);
    void* (*calloc)(size_t count, size_t size);
    void* (*realloc)(void* block, size_t size);
    void (*free)(void* block);
    // To be called when the plug-in goes, the last one first.
    void (*RegisterCleanup)(PluginLdrPlugin* self, void (*function)(void));
    void* (*LookupSymbol)(PluginLdrPlugin* self, const char* name);  // of its own library
};

// The path of a plug-in, new and freed by the caller. NULL when the name leads elsewhere or the
// file is missing.
char* PluginLdr_GetPluginPath(const char* name);

// `getApi`, which may be NULL, answers the plug-in's questions for tables other than the loader's.
// What a user should know of a failure goes to the messages. The second lets later libraries see
// its symbols.
PluginLdrPlugin* PluginLdr_Load(const char* name, const char* entryName,
                                const void* (*getApi)(const char* interfaceName),
                                MsgList** messages);
PluginLdrPlugin* PluginLdr_LoadShared(const char* name, const char* entryName,
                                      const void* (*getApi)(const char* interfaceName),
                                      MsgList** messages);
// A table that the plug-in offers, or NULL.
const void* PluginLdr_Query(PluginLdrPlugin* plugin, const char* interfaceName);
void PluginLdr_Unload(PluginLdrPlugin* plugin);
}

constexpr char PLUGINLDR_API_NAME[] = PLUGIN_INTERFACE("plugin.PluginLdrApi_1", "1");
