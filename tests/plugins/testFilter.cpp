// Filters of every class and of three interfaces, in one library: "cache-10", "cache-20" and so on.
// They leave everything to the test that loads them.
#include <atomic>
#include <cstdlib>
#include <cstring>

#include "testFilterHost.h"

namespace {

std::atomic<const TestFilterHost*> host;  // set by each load

template <size_t size>
struct Text {
    char characters[size];
    constexpr Text(const char (&text)[size]) {
        for (size_t i = 0; i < size; i++) {
            characters[i] = text[i];
        }
    }
};

void Add(TestFilterCall* call, DULSE_DiskProperty* const* properties) {
    call->properties = properties;
}
void Add(TestFilterCall* call, const void* argument) {
    call->argument = const_cast<void*>(argument);
}
void Add(TestFilterCall* call, uint64_t number) {
    call->number = number;
}

template <Text name, Text operation, typename Result, typename... Arguments>
Result Call(FiltLibDiskFilter* handle, Arguments... arguments) {
    TestFilterCall call = {
        .filter = name.characters, .operation = operation.characters, .handle = handle};
    (Add(&call, arguments), ...);
    return static_cast<Result>(host.load()->Call(&call));
}

template <Text name>
DulseStatus CallRequirements(DULSE_DiskRequirements* requirements) {
    const TestFilterCall call = {
        .filter = name.characters, .operation = "requirements", .argument = requirements};
    return host.load()->Call(&call);
}

template <typename Ops, Text name>
constexpr Ops MakeOps() {
    return {
        .diskAttach = Call<name, "attach">,
        .diskDetach = Call<name, "detach">,
        .diskOpen = Call<name, "open">,
        .diskClose = Call<name, "close">,
        .diskRelease = Call<name, "release">,
        .diskPropertiesSet = Call<name, "propertiesSet">,
        .diskPropertiesGet = Call<name, "propertiesGet">,
        .diskPropertiesFree = Call<name, "propertiesFree">,
        .diskPropertiesValid = Call<name, "propertiesValid">,
        .diskRequirements = CallRequirements<name>,
        .diskSnapshot = Call<name, "snapshot">,
        .diskCollapse = Call<name, "collapse">,
        .diskGrow = Call<name, "grow">,
        .diskClone = Call<name, "clone">,
        .diskVmMigration = Call<name, "migration">,
        .diskIOStart = Call<name, "ioStart">,
        .diskIOAbort = Call<name, "ioAbort">,
        .diskIOsReset = Call<name, "iosReset">,
        .diskStun = Call<name, "stun">,
        .diskUnstun = Call<name, "unstun">,
        .diskDeleteBlocksPrepare = Call<name, "deleteBlocksPrepare">,
        .diskDeletedBlocks = Call<name, "deletedBlocks">,
        .diskExtentGetPre = Call<name, "extentGetPre">,
        .diskExtentGetPost = Call<name, "extentGetPost">,
    };
}

template <Text name, Text className, int version>
const void* Query(const char* interfaceName) {
    static constexpr DULSE_DiskFilterOpsV1 oldOps = MakeOps<DULSE_DiskFilterOpsV1, name>();
    static constexpr DULSE_DiskFilterOps newOps = [] {
        auto ops = MakeOps<DULSE_DiskFilterOps, name>();
        if (version != 20 || strcmp(className.characters, "encryption") == 0) {
            ops.diskEnvironmentValid = Call<name, "environmentValid">;
        }
        if (version != 20) {
            ops.diskPrivateOp = Call<name, "privateOp">;
        }
        return ops;
    }();
    static constexpr DULSE_DiskFilterInfo info = {
        name.characters, "tests", "1", className.characters,
        version == 10 ? static_cast<const void*>(&oldOps) : &newOps};
    static constexpr const char* ownName = version == 10   ? DULSE_FILTER_INFO_INTERFACE("1.0")
                                           : version == 20 ? DULSE_FILTER_INFO_INTERFACE("2.0")
                                                           : DULSE_FILTER_INFO_INTERFACE("2.9");
    return host.load()->Query(name.characters, interfaceName,
                              strcmp(interfaceName, ownName) == 0 ? &info : nullptr);
}

PluginLdrQueryFn Start(PluginLdrQueryFn query) {
    const char* address = getenv(testFilterHostVariable);
    host = address != nullptr
               ? reinterpret_cast<const TestFilterHost*>(strtoull(address, nullptr, 10))
               : nullptr;
    return host != nullptr ? query : nullptr;
}

}  // namespace

// The names of the entry points hold hyphens.
#define FILTER(className, version)                                                           \
    extern "C" PluginLdrQueryFn className##version(PluginLdrPlugin*, PluginLdrGetApiFn) asm( \
        "\"" #className "-" #version "_DulseInitDiskFilter\"");                              \
    PluginLdrQueryFn className##version(PluginLdrPlugin*, PluginLdrGetApiFn) {               \
        return Start(Query<#className "-" #version, #className, version>);                   \
    }
#define FILTERS(className) \
    FILTER(className, 10)  \
    FILTER(className, 20)  \
    FILTER(className, 29)

FILTERS(dataProvider)
FILTERS(inspection)
FILTERS(dataCapture)
FILTERS(replication)
FILTERS(compression)
FILTERS(encryption)
FILTERS(cache)
FILTERS(datastoreIoControl)
