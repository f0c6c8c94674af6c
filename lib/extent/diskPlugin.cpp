#include <dlfcn.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "base/str.h"
#include "disk/diskLibInt.h"
#include "extent/diskPluginInt.h"
#include "extent/nasPluginInt.h"
#include "io/file.h"
#include "net/quvError.h"
#include "platform/log.h"
#include "thread/mxUser.h"

struct PluginLibrary {
    void* handle;
    int32_t numPlugins = 0;
    bool isOurs;         // to close
    bool stays = false;  // one of its plug-ins wants that
};

namespace {

constexpr MX_Rank lockRank = 0xF0005010;
constexpr uint32_t supportedVersion = 1;

MXUserExclLock* registryLock;
PluginNode* registry;  // the newest first

class Locked {
public:
    Locked() {
        PluginLock();
    }
    ~Locked() {
        PluginUnlock();
    }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;
};

// --- What plug-ins get to log with

template <void (*Output)(const char* format, ...)>
void Forward(const char* format, va_list arguments) {
    char text[1024];
    Str_Vsnprintf(text, sizeof text, format, arguments);
    Output("%s", text);
}

void PanicOut(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char text[1024];
    Str_Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Panic("%s", text);
}

// --- Registration

const char* MissingOperation(const QuvDiskLibPlugin& plugin) {
    if (plugin.type == DISKPLUGIN_NAS) {
        return plugin.nas.StartSession == nullptr    ? "Nas Plugin must provide a StartSession"
               : plugin.nas.EndSession == nullptr    ? "Nas Plugin must provide an EndSession"
               : plugin.nas.ExecPrimitive == nullptr ? "Nas Plugin must provide an ExecPrimitive"
               : plugin.nas.SupportStatus == nullptr ? "Nas Plugin must provide an SupportStatus"
                                                     : nullptr;
    }
    return plugin.transport.Open == nullptr    ? "Transport Plugin must provide an Open"
           : plugin.transport.Close == nullptr ? "Transport Plugin must provide a Close"
           : plugin.transport.IO == nullptr    ? "Transport Plugin must provide an IO"
                                               : nullptr;
}

bool CheckRecord(const QuvDiskLibPlugin& plugin, const char* libraryName) {
    if (plugin.name == nullptr) {
        Log("DISKLIB-PLUGIN : A plugin in library \"%s\" does not specify a name; not registering "
            "the unnamed plugin.\n",
            libraryName);
        return false;
    }
    if (plugin.version != supportedVersion) {
        Log("DISKLIB-PLUGIN : Version mismatch: This version of disklib only supports plugins of "
            "version %d, but plugin \"%s\" in library \"%s\" is version %d.\n",
            supportedVersion, plugin.name, libraryName, plugin.version);
        return false;
    }
    if (plugin.minorVersion < 0) {
        Log("DISKLIB-PLUGIN : Plugins for this version of DiskLib must be at least version %d.%d, "
            "but plugin \"%s\" in library \"%s\" is version %d.%d.\n",
            supportedVersion, 0, plugin.name, libraryName, supportedVersion, plugin.minorVersion);
        return false;
    }
    return true;
}

bool Register(const QuvDiskLibPlugin* plugin, PluginLibrary* library) {
    if (plugin->type > DISKPLUGIN_TRANSPORT_RESIDENT) {
        Log("DISKLIB-PLUGIN : Warning: Attempted to register plugin of unsupported type!\n");
        return false;
    }
    if (const char* missing = MissingOperation(*plugin)) {
        Log("DISKLIB-PLUGIN : %s: %s function.\n", "PluginRegister", missing);
        return false;
    }
    const Locked locked;
    if (*PluginFindNodeLocked(&registry, plugin->name, plugin->type) != nullptr) {
        Log("DISKLIB-PLUGIN : Plugin with name %s is already registered.\n", plugin->name);
        return false;
    }
    const uint64_t started = plugin->Init != nullptr
                                 ? plugin->Init(Forward<Log>, Forward<Warning>, Forward<PanicOut>)
                                 : QUV_OK;
    if (started != QUV_OK) {
        Log("DISKLIB-PLUGIN : Plugin %s failed to initialize: %s. Not loading plugin.\n",
            plugin->name, DiskLib_Err2String(DiskLib_MakeErrorFromPlugin(started)));
        return false;
    }
    registry = new PluginNode{plugin, 0, library, registry};
    library->numPlugins++;
    library->stays |= plugin->type == DISKPLUGIN_TRANSPORT_RESIDENT;
    return true;
}

// Registers what the library offers. Takes it, and closes it again when that is nothing.
DiskLibError RegisterLibrary(void* handle, bool isOurs, const char* name) {
    auto* library = new PluginLibrary{.handle = handle, .isOurs = isOurs};
    auto* const* entryPoint = static_cast<const QuvDiskLibPlugin* const* const*>(
        dlsym(handle, "QuvDiskLibPlugin_EntryPoint"));
    const bool isPlugin = entryPoint != nullptr && *entryPoint != nullptr;
    if (!isPlugin) {
        Log("DISKLIB-PLUGIN : Could not find entry point for loadable module \"%s\". Not "
            "registering plugins.\n",
            name);
    }
    for (auto* plugin = isPlugin ? *entryPoint : nullptr; plugin != nullptr && *plugin != nullptr;
         plugin++) {
        if (CheckRecord(**plugin, name)) {
            Log(Register(*plugin, library)
                    ? "DISKLIB-PLUGIN : Registered plugin \"%s\" from library \"%s\".\n"
                    : "DISKLIB-PLUGIN : Could not register plugin \"%s\" from library \"%s\".\n",
                (*plugin)->name, name);
        }
    }
    if (library->numPlugins == 0) {
        if (isOurs) {
            dlclose(handle);
        }
        delete library;
    }
    return isPlugin ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

void Unload(const PluginNode* node) {
    PluginLibrary* library = node->library;
    if (node->plugin->Exit != nullptr) {
        node->plugin->Exit();
    }
    if (--library->numPlugins == 0) {
        if (library->isOurs && !library->stays) {
            dlclose(library->handle);
        }
        delete library;
    }
}

}  // namespace

bool DiskLibPluginInit() {
    registryLock = MXUser_CreateExclLock("diskLibPluginLock", lockRank);
    return true;
}

void DiskLibPluginExit() {
    DiskLibNasPluginCleanup();
    for (;;) {
        PluginNode* node;
        {
            const Locked locked;
            node = registry;
            registry = node != nullptr ? node->next : nullptr;
        }
        if (node == nullptr) {
            break;
        }
        if (node->uses > 0) {  // so its users may go on
            Log("DISKLIB-PLUGIN : Warning: plugin %s is still in use when unloading.\n",
                node->plugin->name);
            continue;
        }
        Unload(node);
        delete node;
    }
    MXUser_DestroyExclLock(registryLock);
    registryLock = nullptr;
}

DiskLibError DiskLibPluginLoadFromPath(const char* path) {
    if (!std::string_view(path).ends_with(".so")) {
        Log("DISKLIB-PLUGIN : Not loading plugin %s: Not a shared library.\n", path);
        return DISKLIB_INVAL;
    }
    void* library = dlopen(path, RTLD_LAZY);
    if (library == nullptr) {
        Log("DISKLIB-PLUGIN : Could not load plugin %s: Cannot open library: %s.\n", path,
            dlerror());
        return DISKLIB_INVAL;
    }
    return RegisterLibrary(library, true, path);
}

DiskLibError DiskLibPluginLoadFromHandle(void* library) {
    return RegisterLibrary(library, false, "(Zandor internal)");
}

void PluginLock() {
    MXUser_AcquireExclLock(registryLock);
}

void PluginUnlock() {
    MXUser_ReleaseExclLock(registryLock);
}

PluginNode** PluginFindNodeLocked(PluginNode** head, const char* name, uint32_t type) {
    while (*head != nullptr &&
           ((*head)->plugin->type != type || strcmp((*head)->plugin->name, name) != 0)) {
        head = &(*head)->next;
    }
    return head;
}

PluginNode* PluginUse(const char* name, uint32_t type) {
    const Locked locked;
    PluginNode* node = *PluginFindNodeLocked(&registry, name, type);
    if (node != nullptr) {
        node->uses++;
    }
    return node;
}

void PluginAddUse(PluginNode* node) {
    const Locked locked;
    node->uses++;
}

void PluginRelease(PluginNode* node) {
    const Locked locked;
    node->uses--;
}

PluginNode* PluginIteratorInit(PluginIterator* iterator, uint32_t type) {
    *iterator = {nullptr, type};
    return PluginIteratorNext(iterator);
}

PluginNode* PluginIteratorNext(PluginIterator* iterator) {
    const Locked locked;
    PluginNode* node = registry;
    if (iterator->current != nullptr) {
        iterator->current->uses--;
        node = iterator->current->next;
    }
    while (node != nullptr && node->plugin->type != iterator->type) {
        node = node->next;
    }
    if (node != nullptr) {
        node->uses++;
    }
    iterator->current = node;
    return node;
}

void PluginIteratorDoneEarly(PluginIterator* iterator, bool release) {
    if (release && iterator->current != nullptr) {
        PluginRelease(iterator->current);
    }
    iterator->current = nullptr;
}

DiskLibError DiskLib_PluginLoadFromPath(const char* path) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr) {
        MISC_LOG(logError, "Invalid (null) path");
        return DISKLIB_INVAL;
    }
    if (!File_IsDirectory(path)) {
        return DiskLibPluginLoadFromPath(path);
    }
    char** names = nullptr;
    const int count = File_ListDirectory(path, &names);
    const int error = errno;
    if (count == -1) {
        MISC_LOG(logInfo, "Plugin dir not found or not accessible. Not loading any plugins.");
    }
    for (int i = 0; i < count; i++) {
        const Owned<char> name(names[i]);
        DiskLibPluginLoadFromPath((std::string(path) + '/' + name.get()).c_str());
    }
    free(names);
    errno = error;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_PluginLoadFromHandle(void* library) {
    return !DiskLibIsInitialized() ? DISKLIB_NOINIT
           : library == nullptr    ? DISKLIB_INVAL
                                   : DiskLibPluginLoadFromHandle(library);
}
