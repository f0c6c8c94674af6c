// A back end from a plug-in: every object holds its own name.
#include <cstdlib>
#include <cstring>

#include "object/objLibPlugin.h"

namespace {

const ObjLibPluginApi* api;
const PluginLdrApi_1* loader;

extern const ObjLibBE backEnd;

struct Handle : ObjLibObject {
    char name[100];
};

ObjLibError Open(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object) {
    auto* handle = static_cast<Handle*>(loader->calloc(1, sizeof(Handle) + recordSize + 16));
    auto* rest = reinterpret_cast<char*>(handle) + (sizeof(Handle) + 15) / 16 * 16;
    handle->record = reinterpret_cast<ObjLibHandleRecord*>(rest);
    *reinterpret_cast<ObjLibObject**>(rest) = handle;
    handle->backEnd = &backEnd;
    strncpy(handle->name, params->objectID, sizeof handle->name - 1);
    *object = handle;
    return OBJLIB_SUCCESS;
}

ObjLibError Close(ObjLibObject* object) {
    loader->free(object);
    return OBJLIB_SUCCESS;
}

uint32_t GetOpenFlags(ObjLibObject*) {
    return 3;
}

ObjLibError Queue(ObjLibObject* object, const ObjIORequest* request) {
    const char* name = static_cast<Handle*>(object)->name;
    if (request->write != 0 || request->offset + request->length > strlen(name)) {
        return api->ObjLib_MakeBEError("testplugin", 5);
    }
    memcpy(request->entries->iov_base, name + request->offset, request->length);
    return OBJLIB_SUCCESS;
}

const char* Text(uint64_t) {
    return "@&!*@*@(msg.test)Not in the name";
}

const ObjLibBEInterface interface = {
    .Open = Open,
    .Close = Close,
    .GetOpenFlags = GetOpenFlags,
    .Queue = Queue,
    .Err2MsgString = Text,
};

const ObjLibBE backEnd = {"testplugin", &interface, nullptr, nullptr, nullptr};

const void* Query(const char* name) {
    return strcmp(name, OBJLIB_BACKEND_API_NAME) == 0 ? &backEnd : nullptr;
}

}  // namespace

extern "C" PluginLdrQueryFn ObjLibPluginInit(PluginLdrPlugin* self, PluginLdrGetApiFn getApi) {
    loader = static_cast<const PluginLdrApi_1*>(getApi(self, PLUGINLDR_API_NAME));
    api = static_cast<const ObjLibPluginApi*>(getApi(self, OBJLIB_API_NAME));
    loader->RegisterCleanup(self, [] { setenv("TEST_PLUGIN", "gone", 1); });
    setenv("TEST_PLUGIN", "loaded", 1);
    return getenv("TEST_PLUGIN_FAILS") == nullptr ? Query : nullptr;
}
