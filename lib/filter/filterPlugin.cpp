// Loading filters, and what each of them must bring.
#include <cctype>
#include <cstring>
#include <deque>
#include <memory>
#include <utility>

#include "disk/diskLib.h"
#include "filter/filtLibInt.h"
#include "system/dictionary.h"
#include "system/msgList.h"
#include "thread/mxUser.h"

namespace {

// By class. No plug-in can be of the first two.
constexpr const char* classNames[filtLibNumClasses] = {
    nullptr,       nullptr,       "dataProvider", "inspection", "dataCapture",
    "replication", "compression", "encryption",   "cache",      "datastoreIoControl"};

// The newest first.
struct Interface {
    const char* name;
    const char* versionText;
    FiltLibInterfaceVersion version;
};
#define INTERFACE(text, version) \
    { DULSE_FILTER_INFO_INTERFACE(text), text, version }
constexpr Interface interfaces[] = {
    INTERFACE("2.9", FILTLIB_INTERFACE_2_9), INTERFACE("2.8", FILTLIB_INTERFACE_2_8),
    INTERFACE("2.7", FILTLIB_INTERFACE_2_7), INTERFACE("2.5", FILTLIB_INTERFACE_2_5),
    INTERFACE("2.0", FILTLIB_INTERFACE_2_0), INTERFACE("1.0", FILTLIB_INTERFACE_1_0),
};

// --- The plug-ins that are loaded. Their lock also serialises loading and unloading.

std::vector<std::unique_ptr<FiltLibPluginEntry>>& entries =
    *new std::vector<std::unique_ptr<FiltLibPluginEntry>>;

// A plug-in that serves other disks, too, may still answer for one that is closed: it finds the
// record for a while, without a context.
constexpr size_t mostRetired = 100;
std::deque<std::unique_ptr<FiltLibDiskFilter>>& retired =
    *new std::deque<std::unique_ptr<FiltLibDiskFilter>>;

MXUserRecLock* PluginsLock() {
    static std::atomic<MXUserRecLock*> storage;
    return MXUser_CreateSingletonRecLockInt(&storage, "filtLibPluginsLock", RANK_LEAF);
}

FiltLibPluginEntry* GetEntry(const DULSE_DiskFilterInfo* info) {
    for (const auto& entry : entries) {
        if (entry->info == info) {
            entry->references++;
            return entry.get();
        }
    }
    entries.push_back(std::make_unique<FiltLibPluginEntry>());
    FiltLibPluginEntry* entry = entries.back().get();
    entry->info = info;
    entry->references = 1;
    entry->maxGlobalHeapBytes = UINT64_MAX;
    return entry;
}

// TRUE when no other filter uses it. It stays as long as the plug-in, which may be loaded anew.
bool ReleaseEntry(FiltLibPluginEntry* entry) {
    const MXUserRecGuard guard(PluginsLock());
    return entry != nullptr && --entry->references == 0;
}

void DropUnusedEntry(const FiltLibPluginEntry* entry) {
    std::erase_if(entries,
                  [=](const auto& each) { return each.get() == entry && each->references == 0; });
}

// --- Checks of a plug-in's information

bool IsValidName(const char* name) {
    for (; *name != '\0'; name++) {
        if (!isalnum(static_cast<unsigned char>(*name)) && *name != '-') {
            return false;
        }
    }
    return true;
}

// The first of the operations that is missing, as a condition.
struct Condition {
    bool holds;
    const char* text;
};
template <size_t count>
const char* FirstOf(const Condition (&conditions)[count]) {
    for (const Condition& condition : conditions) {
        if (condition.holds) {
            return condition.text;
        }
    }
    return nullptr;
}
#define MISSING(operation) \
    { ops->operation == nullptr, "info->ops->" #operation " == NULL" }

const char* FindEnvironmentFault(const DULSE_DiskFilterOps* ops, const FiltLibDiskFilter* filter) {
    const bool encrypts = filter->filterClass == FILTLIB_DISK_FILTER_CLASS_ENCRYPTION;
    const bool alone = ops->diskEnvironmentValid != nullptr && ops->diskPropertiesValid == nullptr;
    if (filter->version > FILTLIB_INTERFACE_2_0) {
        return alone ? "info->ops->diskEnvironmentValid != NULL && "
                       "info->ops->diskPropertiesValid == NULL"
                     : nullptr;
    }
    return FirstOf({
        {encrypts && alone,
         "filter->class == FILTLIB_DISK_FILTER_CLASS_ENCRYPTION && "
         "info->ops->diskEnvironmentValid != NULL && info->ops->diskPropertiesValid == NULL"},
        {!encrypts && ops->diskEnvironmentValid != nullptr,
         "filter->class != FILTLIB_DISK_FILTER_CLASS_ENCRYPTION && "
         "info->ops->diskEnvironmentValid != NULL"},
    });
}
const char* FindEnvironmentFault(const DULSE_DiskFilterOpsV1*, const FiltLibDiskFilter*) {
    return nullptr;
}

template <typename Ops>
const char* FindOpsFault(const Ops* ops, const FiltLibDiskFilter* filter) {
    const char* fault =
        FirstOf({MISSING(diskAttach), MISSING(diskDetach), MISSING(diskOpen), MISSING(diskClose),
                 MISSING(diskPropertiesSet), MISSING(diskPropertiesGet)});
    if (fault == nullptr) {
        fault = FindEnvironmentFault(ops, filter);
    }
    if (fault == nullptr && filter->version != FILTLIB_INTERFACE_2_0) {
        fault = FirstOf({MISSING(diskRequirements)});
    }
    if (fault == nullptr) {
        fault = FirstOf({MISSING(diskIOStart), MISSING(diskIOAbort), MISSING(diskIOsReset)});
    }
    const bool isHalf = (ops->diskExtentGetPre == nullptr) != (ops->diskExtentGetPost == nullptr);
    return fault == nullptr && isHalf ? "(info->ops->diskExtentGetPre == NULL) != "
                                        "(info->ops->diskExtentGetPost == NULL)"
                                      : fault;
}

bool IsEmpty(const char* text) {
    return text != nullptr && *text == '\0';
}

// What is wrong with the filter's information, or NULL. Finds the filter's class.
const char* FindFault(FiltLibDiskFilter* filter) {
    const DULSE_DiskFilterInfo* info = filter->info;
    const char* fault = FirstOf({
        {info->name == nullptr, "info->name == NULL"},
        {IsEmpty(info->name), "strlen(info->name) == 0"},
        {info->vendor == nullptr, "info->vendor == NULL"},
        {IsEmpty(info->vendor), "strlen(info->vendor) == 0"},
        {info->version == nullptr, "info->version == NULL"},
        {IsEmpty(info->version), "strlen(info->version) == 0"},
        {info->filterClass == nullptr, "info->filterClass == NULL"},
    });
    if (fault != nullptr) {
        return fault;
    }
    if (!FiltLibSupportedClass(info->filterClass, &filter->filterClass)) {
        return "!FiltLibSupportedClass(info->filterClass, &filter->class)";
    }
    if (info->ops == nullptr) {
        return "info->ops == NULL";
    }
    return filter->version == FILTLIB_INTERFACE_1_0
               ? FindOpsFault(static_cast<const DULSE_DiskFilterOpsV1*>(info->ops), filter)
               : FindOpsFault(static_cast<const DULSE_DiskFilterOps*>(info->ops), filter);
}

// Asks for the newest information that the plug-in has. Whether it can be used.
bool GetInfo(FiltLibDiskFilter* filter, const char* name, MsgList** messages) {
    for (const Interface& interface : interfaces) {
        const void* answer = PluginLdr_Query(filter->plugin, interface.name);
        if (answer == nullptr) {
            continue;
        }
        filter->info = static_cast<const DULSE_DiskFilterInfo*>(answer);
        filter->version = interface.version;
        if (const char* fault = FindFault(filter)) {
            Log("FiltLib: %s: %s.\n", name, fault);
            MsgList_Append(messages,
                           "@&!*@*@(msg.iofilter.load.invalid)%s is not a valid disk filter.",
                           filter->info->name != nullptr ? filter->info->name : name);
            return false;
        }
        Log_Level(logDetail, "FiltLib:  %s Filter %s uses DULSE version %s.\n", __func__, name,
                  interface.versionText);
        return true;
    }
    return false;
}

PluginLdrPlugin* LoadPlugin(const std::string& name, MsgList** messages) {
    const std::string entryName = name + "_DulseInitDiskFilter";
    MsgList* failures = nullptr;
    PluginLdrPlugin* plugin = nullptr;
    for (const char* prefix : {"libdulse-disk-", "lib"}) {
        plugin = PluginLdr_Load((prefix + name + ".so").c_str(), entryName.c_str(), FiltLib_GetApi,
                                &failures);
        if (plugin != nullptr) {
            MsgList_Free(failures);
            return plugin;
        }
    }
    MsgList_AppendMsgList(messages, failures);
    return nullptr;
}

}  // namespace

bool FiltLibSupportedClass(const char* name, FiltLibDiskFilterClass* filterClass) {
    for (uint32_t i = 0; i < filtLibNumClasses; i++) {
        if (classNames[i] != nullptr && strcmp(name, classNames[i]) == 0) {
            *filterClass = static_cast<FiltLibDiskFilterClass>(i);
            return true;
        }
    }
    Log("FiltLib: Invalid filter class: \"%s\".\n", name);
    return false;
}

std::vector<FiltLibListedFilter> FiltLibSplitFilterList(const char* filters) {
    std::vector<FiltLibListedFilter> list;
    const char* next = filters != nullptr ? filters : "";
    while (*next != '\0') {
        const char* end = strchrnul(next, ',');
        if (end != next) {
            const std::string item(next, end);
            bool specList = false;
            const char* name = DiskLib_SkipSpifPrefix(item.c_str(), &specList);
            list.push_back({name, specList});
        }
        next = *end != '\0' ? end + 1 : end;
    }
    return list;
}

DulseStatus FiltLibDiskLoadFilter(const char* name, bool specList, FiltLibContext* context,
                                  FiltLibDiskFilter** result, MsgList** messages) {
    if (!IsValidName(name)) {
        Log("FiltLib: Invalid filter name \"%s\".\n", name);
        return DULSE_INVALID_FILTER_NAME;
    }
    const MXUserRecGuard guard(PluginsLock());
    auto filter = std::make_unique<FiltLibDiskFilter>();
    filter->plugin = LoadPlugin(name, messages);
    if (filter->plugin == nullptr) {
        Log("FiltLib: %s: Failed to load plugin.\n", name);
        return DULSE_PLUGIN_ERROR;
    }
    if (!GetInfo(filter.get(), name, messages)) {
        Log("FiltLib: %s: Missing DULSE_DiskFilterInfo.\n", name);
        PluginLdr_Unload(filter->plugin);
        return DULSE_PLUGIN_ERROR;
    }
    FiltLibTraceWrapFilterOperations(filter.get());
    filter->context = context;
    filter->name = filter->info->name;
    filter->specList = specList;
    filter->maxHeapBytes = UINT64_MAX;
    filter->entry = GetEntry(filter->info);
    *result = filter.release();
    return DULSE_SUCCESS;
}

void FiltLibDiskUnloadFilter(FiltLibDiskFilter* filter) {
    {
        const MXUserRecGuard guard(FiltLibPollGetLock());
        FiltLibForgetCallbacks(filter, ReleaseEntry(filter->entry));
    }
    const MXUserRecGuard guard(PluginsLock());
    DropUnusedEntry(filter->entry);
    PluginLdr_Unload(filter->plugin);
    filter->context = nullptr;
    retired.emplace_back(filter);
    if (retired.size() > mostRetired) {
        retired.pop_front();
    }
}

DulseStatus FiltLib_QueryDiskRequirements(const char* name, DULSE_DiskRequirements* requirements,
                                          MsgList** messages) {
    *requirements = {};
    FiltLibDiskFilter* filter = nullptr;
    const DulseStatus status = FiltLibDiskLoadFilter(name, false, nullptr, &filter, messages);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    if (filter->ops.requirements != nullptr) {
        const FiltLibCurrentFilter running(filter);
        filter->ops.requirements(requirements);
    }
    FiltLibDiskUnloadFilter(filter);
    return DULSE_SUCCESS;
}

DulseStatus FiltLib_QueryAllDiskRequirements(const char* filters, Dictionary* dictionary) {
    for (const FiltLibListedFilter& filter : FiltLibSplitFilterList(filters)) {
        if (Dictionary_IsDefined(dictionary, (filter.name + ".per-mb").c_str())) {
            continue;
        }
        DULSE_DiskRequirements requirements;
        MsgList* messages = nullptr;
        const DulseStatus status =
            FiltLib_QueryDiskRequirements(filter.name.c_str(), &requirements, &messages);
        MsgList_Log(messages);
        MsgList_Free(messages);
        if (status != DULSE_SUCCESS) {
            continue;
        }
        const std::pair<const char*, int64_t> values[] = {
            {".per-mb", requirements.perMB},
            {".per-io", requirements.perIO},
            {".static", requirements.fixed},
            {".global", requirements.global},
        };
        for (const auto& [key, value] : values) {
            const std::string name = filter.name + key;
            const std::string text = std::to_string(value);
            Dict_SetString(dictionary, text.c_str(), "%s", name.c_str());
            Log("FiltLib: IOFilter param \"%s\" = \"%s\".\n", name.c_str(), text.c_str());
        }
    }
    return DULSE_SUCCESS;
}
