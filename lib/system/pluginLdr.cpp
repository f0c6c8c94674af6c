#include "system/pluginLdr.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "platform/log.h"
#include "system/msgList.h"
#include "system/utilPath.h"

struct PluginLdrPlugin {
    void* library = nullptr;
    std::string name;
    PluginLdrQueryFn query = nullptr;
    const void* (*getApi)(const char* interfaceName) = nullptr;
    std::vector<void (*)(void)> cleanups;  // the last one runs first
};

namespace {

constexpr char pluginFolder[] = "/usr/lib64/zandor/plugin/";

void PluginLdrRegisterCleanup(PluginLdrPlugin* self, void (*function)(void)) {
    if (self != nullptr) {
        self->cleanups.push_back(function);
    }
}

void* PluginLdrLookupSymbol(PluginLdrPlugin* self, const char* name) {
    return self != nullptr ? dlsym(self->library, name) : nullptr;
}

constexpr PluginLdrApi_1 loaderApi = {
    .Log_Level = Log_Level,
    .LogV = LogV,
    .Panic = Panic,
    .malloc = malloc,
    .calloc = calloc,
    .realloc = realloc,
    .free = free,
    .RegisterCleanup = PluginLdrRegisterCleanup,
    .LookupSymbol = PluginLdrLookupSymbol,
};

const void* PluginLdrGetApi(PluginLdrPlugin* self, const char* interfaceName) {
    if (interfaceName == nullptr) {
        return nullptr;
    }
    if (strcmp(interfaceName, PLUGINLDR_API_NAME) == 0) {
        return &loaderApi;
    }
    return self != nullptr && self->getApi != nullptr ? self->getApi(interfaceName) : nullptr;
}

// Nothing that could lead out of the folder or name an older version of a library.
bool IsAllowed(const char* name) {
    for (const char* next = name; *next != '\0'; next++) {
        const char c = *next;
        const bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                           (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '/';
        if (!plain && (c != '.' || strncmp(next + 1, "so", 2) != 0)) {
            return false;
        }
    }
    return true;
}

// Runs the entry point.
bool PluginLdrImport(PluginLdrPlugin* plugin, const char* entryName, MsgList** messages) {
    const char* name = plugin->name.c_str();
    const auto entry = reinterpret_cast<PluginLdrEntryFn>(dlsym(plugin->library, entryName));
    if (entry == nullptr) {
        Log("%s: Unable to load symbol %s: %s\n", __func__, entryName, dlerror());
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.symbol.missing)Plugin '%s' does not export symbol '%s'.",
                       name, entryName);
        return false;
    }
    plugin->query = entry(plugin, PluginLdrGetApi);
    if (plugin->query == nullptr) {
        Log("%s: unable to initialize plugin %s:%s\n", __func__, name, entryName);
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.init.error)Unable to initialize plugin '%s' with entry "
                       "point '%s'.",
                       name, entryName);
    }
    return plugin->query != nullptr;
}

struct PluginDeleter {
    void operator()(PluginLdrPlugin* plugin) const {
        PluginLdr_Unload(plugin);
    }
};

PluginLdrPlugin* Load(const char* name, const char* entryName,
                      const void* (*getApi)(const char* interfaceName), MsgList** messages,
                      int scope) {
    const std::unique_ptr<char, FreeDeleter> path(PluginLdr_GetPluginPath(name));
    std::unique_ptr<PluginLdrPlugin, PluginDeleter> plugin(new PluginLdrPlugin());
    plugin->name = name;
    plugin->getApi = getApi;
    plugin->library = path != nullptr ? dlopen(path.get(), RTLD_LAZY | scope) : nullptr;
    if (plugin->library == nullptr) {
        Log("PluginLdr_Load: Unable to load library '%s': \"%s\".\n", name,
            path != nullptr ? dlerror() : "path could not be determined");
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.load.error)Unable to load plugin '%s' from '%s'.", name,
                       path != nullptr ? path.get() : "<null>");
        return nullptr;
    }
    Log("PluginLdr_Load: Loaded plugin '%s' from '%s'\n", name, path.get());
    return PluginLdrImport(plugin.get(), entryName, messages) ? plugin.release() : nullptr;
}

}  // namespace

char* PluginLdr_GetPluginPath(const char* name) {
    if (Util_IsAbsolutePath(name)) {
        Log("%s: Absolute path (\"%s\") is not allowed.\n", __func__, name);
        return nullptr;
    }
    if (!IsAllowed(name)) {
        Log("%s: non-alpha-numeric characters in \"%s\" are not allowed.\n", __func__, name);
        return nullptr;
    }
    return Util_GetCanonicalPath((std::string(pluginFolder) + name).c_str());
}

PluginLdrPlugin* PluginLdr_Load(const char* name, const char* entryName,
                                const void* (*getApi)(const char* interfaceName),
                                MsgList** messages) {
    return Load(name, entryName, getApi, messages, RTLD_LOCAL);
}

PluginLdrPlugin* PluginLdr_LoadShared(const char* name, const char* entryName,
                                      const void* (*getApi)(const char* interfaceName),
                                      MsgList** messages) {
    return Load(name, entryName, getApi, messages, RTLD_GLOBAL);
}

const void* PluginLdr_Query(PluginLdrPlugin* plugin, const char* interfaceName) {
    return plugin != nullptr && plugin->query != nullptr && interfaceName != nullptr
               ? plugin->query(interfaceName)
               : nullptr;
}

void PluginLdr_Unload(PluginLdrPlugin* plugin) {
    if (plugin == nullptr) {
        return;
    }
    while (!plugin->cleanups.empty()) {
        const auto cleanup = plugin->cleanups.back();
        plugin->cleanups.pop_back();
        cleanup();
    }
    if (plugin->library != nullptr) {
        dlclose(plugin->library);
    }
    delete plugin;
}
