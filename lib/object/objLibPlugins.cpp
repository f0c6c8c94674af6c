// Back ends from plug-ins.
#include <cerrno>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "io/file.h"
#include "object/objLibInt.h"
#include "object/objLibPlugin.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

constexpr ObjLibPluginApi pluginApi = {
#define OBJLIB_PLUGIN_ENTRY_OF(name) .name = ::name,
    OBJLIB_PLUGIN_FUNCTIONS(OBJLIB_PLUGIN_ENTRY_OF)
#undef OBJLIB_PLUGIN_ENTRY_OF
};

void ObjLibLoadPlugin(const std::string& name) {
    Log("OBJLIB-LIB: %s: Loading plugin '%s'\n", __func__, name.c_str());
    PluginLdrPlugin* plugin =
        PluginLdr_Load(name.c_str(), OBJLIB_PLUGIN_ENTRY, ObjLibPluginGetAPI, nullptr);
    if (plugin == nullptr) {
        Log("OBJLIB-LIB: %s: Unable to load plugin %s\n", __func__, name.c_str());
        return;
    }
    const auto* backEnd =
        static_cast<const ObjLibBE*>(PluginLdr_Query(plugin, OBJLIB_BACKEND_API_NAME));
    if (backEnd == nullptr) {
        Log("OBJLIB-LIB: %s: Error loading functions in %s for api %s\n", __func__, name.c_str(),
            OBJLIB_BACKEND_API_NAME);
        PluginLdr_Unload(plugin);
    } else if (!ObjLib_RegisterDynamicBE(backEnd, plugin)) {
        Log("OBJLIB-LIB: %s: Error registering plugin %s\n", __func__, name.c_str());
        PluginLdr_Unload(plugin);
    }
}

}  // namespace

void ObjLibSetLogLevels(ObjLibLogLevelSetter) {}

const void* ObjLibPluginGetAPI(const char* interfaceName) {
    if (strcmp(interfaceName, OBJLIB_API_NAME) == 0) {
        return &pluginApi;
    }
    Log("OBJLIB-LIB: %s: Request for unknown API '%s'\n", __func__, interfaceName);
    return nullptr;
}

void ObjLibPlugins_Load() {
    const Owned<char> folder(PluginLdr_GetPluginPath("objLib"));
    if (folder == nullptr) {
        Log("OBJLIB-LIB: %s: Error getting plugin path\n", __func__);
        return;
    }
    char** list = nullptr;
    const int count = File_ListDirectory(folder.get(), &list);
    const Owned<char*> names(list);
    if (count < 0) {
        Log("OBJLIB-LIB: %s: Error Loading plugin directory '%s' : %s\n", __func__, folder.get(),
            Err_ErrString());
        return;
    }
    for (int i = 0; i < count; i++) {
        const Owned<char> entry(list[i]);
        const std::string name = entry.get();
        if (name.size() > 3 && name.ends_with(".so")) {
            ObjLibLoadPlugin("objLib/" + name);
        }
    }
}
