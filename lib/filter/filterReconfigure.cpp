// Giving a disk that is in use other filters, and asking whether it could have them.
//
// Some filters must see the data in the clear: they can't stand beside one that encrypts it unless
// that one says so.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>

#include "disk/ioFiltersInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/notificationInt.h"
#include "system/msgList.h"
#include "system/preference.h"

namespace {

constexpr FiltLibDiskFilterClass cleartextClasses[] = {FILTLIB_DISK_FILTER_CLASS_INSPECTION,
                                                       FILTLIB_DISK_FILTER_CLASS_REPLICATION,
                                                       FILTLIB_DISK_FILTER_CLASS_COMPRESSION};

std::span<FiltLibFilterEntry* const> EntriesOf(const FiltLibFilterConfig* config) {
    const uint32_t count = FiltLibConfigCount(config);
    return {count != 0 ? config->entries : nullptr, count};
}

std::vector<FiltLibDiskFilter*> FiltersOf(const FiltLibContext* context) {
    std::vector<FiltLibDiskFilter*> filters;
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter != nullptr && filter->info != nullptr) {
            filters.push_back(filter);
        }
    }
    return filters;
}

// --- Questions about data in the clear

// `handle` is NULL for a filter that the disk doesn't have.
bool SaysYes(FiltLibDiskFilter* filter, FiltLibDiskFilter* handle,
             DULSE_DiskProperty* const* properties, DULSE_EnvironmentKind kind) {
    if (filter->ops.environmentValid == nullptr) {
        return false;
    }
    DULSE_DiskEnvironment environment = {.descriptor = {.kind = kind}};
    environment.question = &environment.descriptor;
    const FiltLibCurrentFilter running(filter);
    return filter->ops.environmentValid(handle, properties, &environment) == DULSE_SUCCESS &&
           environment.answer != 0;
}

bool HasCleartextFilter(const FiltLibContext* context) {
    return context != nullptr &&
           std::any_of(std::begin(cleartextClasses), std::end(cleartextClasses),
                       [=](uint32_t each) { return context->filters[each] != nullptr; });
}

// Whether the disk's encryption, if it has any, lets others see the data in the clear.
bool AllowsCleartext(const FiltLibContext* context) {
    FiltLibDiskFilter* filter =
        context != nullptr ? context->filters[FILTLIB_DISK_FILTER_CLASS_ENCRYPTION] : nullptr;
    return filter == nullptr || SaysYes(filter, filter, FiltLibFilterProperties(filter).get(),
                                        DULSE_ENVIRONMENT_CLEARTEXT);
}

// --- Comparing properties

// What a filter changes by itself counts for nothing.
bool IsMutable(const FiltLibDiskFilter* filter, const DULSE_DiskProperty* property) {
    return strcmp(filter->name, "rovizodod") == 0 && (strcmp(property->key, "filterDiskId") == 0 ||
                                                      strcmp(property->key, "managedSnapId") == 0);
}

bool MatchProperties(FiltLibDiskFilter* filter, DULSE_DiskProperty* const* wanted,
                     MsgList** messages) {
    const FiltLibFilterProperties current(filter);
    const auto isMutable = [=](const auto* property) { return IsMutable(filter, property); };
    const auto numCurrent = std::distance(current.begin(), current.end());
    const auto numCurrentMutable = std::count_if(current.begin(), current.end(), isMutable);
    int64_t numWanted = 0;
    bool isMatch = true;
    for (; wanted[numWanted] != nullptr; numWanted++) {
        const DULSE_DiskProperty* property = wanted[numWanted];
        const bool isFound =
            numCurrent == 0 || isMutable(property) ||
            std::any_of(current.begin(), current.end(), [=](const DULSE_DiskProperty* each) {
                return strcmp(each->key, property->key) == 0 &&
                       strcmp(each->value, property->value) == 0;
            });
        if (!isFound) {
            FiltLibTell(messages,
                        "@&!*@*@(msg.iofilter.matchProperties)Failed to match IO Filter property "
                        "for %s: %s.\n",
                        filter->name, property->key);
            isMatch = false;
        }
    }
    if (isMatch && numCurrent != numWanted && numCurrent - numCurrentMutable != numWanted) {
        FiltLibTell(messages,
                    "@&!*@*@(msg.iofilter.matchProperties.count)IO Filter property count does not "
                    "match for %s.",
                    filter->name);
        return false;
    }
    return isMatch;
}

// Whether the disk has exactly these filters, and each of them passes the test.
template <typename Test>
DulseStatus MatchFilters(FiltLibContext* context, const FiltLibFilterConfig* config,
                         MsgList** messages, const Test& test, bool* allPassed) {
    *allPassed = true;
    uint32_t count = 0;
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        const FiltLibFilterEntry* entry = FiltLibConfigFind(config, filter->name, messages);
        if (entry != nullptr && test(filter, entry->properties)) {
            count++;
        } else {
            *allPassed = false;
        }
    }
    return *allPassed && count == FiltLibConfigCount(config) ? DULSE_SUCCESS : DULSE_SYSTEM_ERROR;
}

// --- Whether a configuration could be used

struct Validation {
    MsgList** messages;
    bool hasCleartextFilter = false;
    bool hasEncryption = false;
    bool allowsCleartext = true;  // the encryption does
};

DulseStatus ValidateProperties(FiltLibDiskFilter* filter, FiltLibDiskFilter* handle,
                               const FiltLibFilterEntry* entry, Validation* validation) {
    const bool encrypts = filter->filterClass == FILTLIB_DISK_FILTER_CLASS_ENCRYPTION;
    validation->hasEncryption |= encrypts;
    validation->hasCleartextFilter |=
        std::find(std::begin(cleartextClasses), std::end(cleartextClasses), filter->filterClass) !=
        std::end(cleartextClasses);
    if (filter->ops.propertiesValid != nullptr) {
        const FiltLibCurrentFilter running(filter);
        const DulseStatus status = FiltLibNotDeferred(
            FiltLibCheckedStatus(filter->ops.propertiesValid(handle, entry->properties)));
        if (status != DULSE_SUCCESS) {
            FiltLibTell(validation->messages,
                        "@&!*@*@(msg.iofilter.validProperties.error)Properties are not valid for "
                        "IO Filter %s: %s.\n",
                        entry->name, FiltLib_ErrorToString(status));
            return status;
        }
    }
    if (encrypts) {
        validation->allowsCleartext =
            SaysYes(filter, handle, entry->properties, DULSE_ENVIRONMENT_CLEARTEXT);
    }
    return DULSE_SUCCESS;
}

DulseStatus ValidateEntry(FiltLibContext* context, const FiltLibFilterEntry* entry,
                          Validation* validation) {
    if (Preference_GetBool(false, "qlxi.inQUORV")) {
        if (strcmp(entry->name, "zandorhalvex") == 0) {
            FiltLibTell(validation->messages,
                        "@&!*@*@(msg.iofilter.validate.enc.support)Virtual disk encryption is not "
                        "supported.");
            return DULSE_NOT_SUPPORTED;
        }
        if (strcmp(entry->name, "spm") == 0) {
            FiltLibTell(validation->messages,
                        "@&!*@*@(msg.iofilter.validate.spm.support)This datastore I/O control "
                        "policy is not supported.");
            return DULSE_NOT_SUPPORTED;
        }
    }
    if (FiltLibDiskFilter* filter = FiltLibDiskFindFilter(context, entry->name)) {
        return ValidateProperties(filter, filter, entry, validation);
    }
    FiltLibDiskFilter* filter = nullptr;
    DulseStatus status =
        FiltLibDiskLoadFilter(entry->name, false, nullptr, &filter, validation->messages);
    if (status == DULSE_SUCCESS) {
        status = ValidateProperties(filter, nullptr, entry, validation);
        FiltLibDiskUnloadFilter(filter);
    }
    return status;
}

// The new filters among themselves, and beside those that see the change.
DulseStatus ValidateCleartext(const FiltLibContext* context, const Validation& validation) {
    if (!validation.hasCleartextFilter) {
        if (validation.allowsCleartext || !HasCleartextFilter(context)) {
            return DULSE_SUCCESS;
        }
        FiltLibTell(validation.messages,
                    "@&!*@*@(msg.iofilter.validate.unsupportedPolicy.cleartext)Unsupported IO "
                    "Filter policy change. Configuration change from policy that included a "
                    "cleartext filter to a policy that includes a non-cleartext compatible "
                    "encryption filter is not supported.");
        return DULSE_UNSUPPORTED_POLICY;
    }
    if (!validation.allowsCleartext) {
        FiltLibTell(validation.messages,
                    "@&!*@*@(msg.iofilter.validate.unsupportedPolicy.active)Unsupported IO Filter "
                    "policy change. Non-cleartext compatible encryption filter policy specified "
                    "together with cleartext filter.");
        return DULSE_UNSUPPORTED_POLICY;
    }
    if (!validation.hasEncryption && !AllowsCleartext(context)) {
        FiltLibTell(validation.messages,
                    "@&!*@*@(msg.iofilter.validate.unsupportedPolicy.encryption)Unsupported IO "
                    "Filter policy change. Configuration change from policy that included "
                    "non-cleartext compatible encryption filter configuration to a policy which "
                    "includes a cleartext filter is not supported.");
        return DULSE_UNSUPPORTED_POLICY;
    }
    return DULSE_SUCCESS;
}

// --- The change

struct InfoDeleter {
    void operator()(DiskLibInfo* info) const {
        DiskLib_FreeInfo(info);
    }
};

// What a caller has asked for.
struct Change {
    FiltLibContext* context;
    const FiltLibFilterConfig* config;
    DiskLibProgressFunc progress;
    void* progressData;
    FiltLibCompletionFunc completion;  // NULL: do all of it now
    void* completionData;
    MsgList** messages;

    bool Keeps(const FiltLibDiskFilter* filter) const {
        return FiltLibConfigFind(config, filter->name, nullptr) != nullptr;
    }
};

// What can fail for one filter.
struct Step {
    const char* message;
    const char* verb;
};
constexpr Step configuring = {
    "@&!*@*@(msg.iofilter.setProperties.error)Failed to configure IO Filter %s: %s.\n",
    "configure"};
constexpr Step detaching = {
    "@&!*@*@(msg.iofilter.detach.error)Failed to detach IO Filter %s: %s.\n", "detach"};
constexpr Step attaching = {
    "@&!*@*@(msg.iofilter.attach.error)Failed to attach IO Filter %s: %s.\n", "attach"};
constexpr Step opening = {"@&!*@*@(msg.iofilter.open.error)Failed to open IO Filter %s: %s.\n",
                          "open"};

void TellFailure(MsgList** messages, const Step& step, const char* name, DulseStatus status) {
    const char* text = FiltLib_ErrorToString(status);
    MsgList_Append(messages, step.message, name, text);
    Log("FiltLib: Failed to %s %s: \"%s\" (%d).\n", step.verb, name, text, status);
}

void RemoveFromList(const FiltLibDiskFilter* filter, const char* key, const char* what) {
    const DiskLibError error = FiltLibDiskSetListed(filter, key, false);
    if (!DiskLibOk(error)) {
        Warning("FiltLib: Failed to remove %s%s from DDB: \"%s\" (%d).\n", filter->name, what,
                DiskLib_Err2String(error), error);
    }
}

DulseStatus SetProperties(const Change& change) {
    DulseStatus result = DULSE_SUCCESS;
    change.context->state |= FILTLIB_STATE_SET_PROPERTIES;
    for (FiltLibDiskFilter* filter : FiltersOf(change.context)) {
        const FiltLibFilterEntry* entry = FiltLibConfigFind(change.config, filter->name, nullptr);
        const DulseStatus status =
            entry != nullptr ? filter->ops.propertiesSet(filter, entry->properties) : DULSE_SUCCESS;
        if (status != DULSE_SUCCESS) {
            TellFailure(change.messages, configuring, filter->name, status);
            result = status;
        }
    }
    change.context->state &= ~uint32_t{FILTLIB_STATE_SET_PROPERTIES};
    return result;
}

// Filters may take their time for it when the caller waits for a completion.
DulseStatus DetachFilters(const Change& change) {
    const bool isAsync = change.completion != nullptr;
    const auto answered = [=, messages = change.messages](FiltLibDiskFilter* filter,
                                                          DulseStatus status, MsgList** later) {
        if (status == DULSE_SUCCESS) {
            RemoveFromList(filter, "iofilters.dirty", " dirty status");
            RemoveFromList(filter, "iofilters", "");
        } else {
            TellFailure(isAsync ? later : messages, detaching, filter->name, status);
        }
    };
    auto notification =
        FiltLibNotification::Begin(change.context, {.kind = FILTLIB_STATE_DETACH,
                                                    .progress = change.progress,
                                                    .progressData = change.progressData,
                                                    .completion = change.completion,
                                                    .completionData = change.completionData,
                                                    // The rest needs a disk that stands still.
                                                    .success = DULSE_STUN_REQUIRED,
                                                    .answered = answered});
    if (notification == nullptr) {
        return DULSE_BUSY;
    }
    const auto* params = notification->Keep(
        DULSE_DiskDetachParams{.progress = isAsync ? FiltLibNotification::Progress : nullptr,
                               .completion = isAsync ? FiltLibNotification::Complete : nullptr});
    for (FiltLibDiskFilter* filter : FiltersOf(change.context)) {
        if (!change.Keeps(filter)) {
            notification->Invoke(filter, filter->ops.detach, params);
        }
    }
    return FiltLibNotification::End(std::move(notification));
}

void Unload(FiltLibDiskFilter* filter) {
    filter->context->filters[filter->filterClass] = nullptr;
    FiltLibDiskUnloadFilter(filter);
}

DulseStatus AddFilter(const Change& change, const FiltLibFilterEntry* entry,
                      const DULSE_DiskOpenParams& params) {
    FiltLibContext* context = change.context;
    FiltLibDiskFilter* filter = nullptr;
    DulseStatus status = FiltLibDiskLoadFilter(entry->name, entry->flags == FILTLIB_ENTRY_SPEC_LIST,
                                               context, &filter, change.messages);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    if (context->filters[filter->filterClass] != nullptr) {
        FiltLibTell(change.messages,
                    "@&!*@*@(msg.iofilter.load.exists)Failed to load IO Filter %s: A filter of the "
                    "same class is already present.",
                    filter->name);
        FiltLibDiskUnloadFilter(filter);
        return DULSE_FAILURE;
    }
    context->filters[filter->filterClass] = filter;
    status = FiltLibDiskAttachFilter(filter, entry->properties, &params);
    if (status == DULSE_SUCCESS) {
        const DiskLibError error = FiltLibDiskSetListed(filter, "iofilters", true);
        if (DiskLibOk(error)) {
            return DULSE_SUCCESS;
        }
        Log("FiltLib: Failed to add %s from DDB: \"%s\" (%d).\n", filter->name,
            DiskLib_Err2String(error), error);
        FiltLibDiskDetachFilter(filter, false);
        status = FiltLibDiskLibErrorToDULSEStatus(error);
    }
    Unload(filter);
    return status;
}

void KeepFirst(DulseStatus* first, DulseStatus status) {
    *first = *first == DULSE_SUCCESS ? status : *first;
}

// Attaches what is new and opens all filters.
DulseStatus AddFilters(const Change& change, const DiskLibInfo* info) {
    FiltLibContext* context = change.context;
    const std::vector<FiltLibDiskFilter*> old = FiltersOf(context);
    const DULSE_DiskOpenParams params = FiltLibDiskGetOpenParams(context, info, false);
    DulseStatus result = DULSE_SUCCESS;
    context->stunCount = 1;
    for (const FiltLibFilterEntry* entry : EntriesOf(change.config)) {
        if (FiltLibDiskFindFilter(context, entry->name) != nullptr) {
            continue;
        }
        const DulseStatus status = AddFilter(change, entry, params);
        if (status != DULSE_SUCCESS) {
            TellFailure(change.messages, attaching, entry->name, status);
            KeepFirst(&result, status);
        }
    }

    std::vector<FiltLibDiskFilter*> failed;
    for (uint32_t i = filtLibNumClasses - 1; i > 0; i--) {
        FiltLibDiskFilter* filter = context->filters[i];
        if (filter == nullptr || filter->info == nullptr) {
            continue;
        }
        const DulseStatus status = FiltLibDiskOpenFilter(filter, &params);
        if (status == DULSE_SUCCESS) {
            if (filter->ops.close == nullptr) {  // it failed the last time
                FiltLibTraceWrapFilterOperations(filter);
            }
            continue;
        }
        TellFailure(change.messages, opening, filter->name, status);
        KeepFirst(&result, status);
        if (std::find(old.begin(), old.end(), filter) == old.end()) {
            failed.push_back(filter);
        } else {
            // The disk's data has gone through the filter so far, and mustn't go past it now.
            Warning(
                "FiltLib: Filter %s failed to reopen disk: it can't be used until a change "
                "opens it.\n",
                filter->name);
            FiltLibTraceBlockFilterOperations(filter);
        }
    }
    for (FiltLibDiskFilter* filter : failed) {
        RemoveFromList(filter, "iofilters", "");
        FiltLibDiskDetachFilter(filter, false);
        Unload(filter);
    }
    return result;
}

// Lets the filters write out what they hold, and keeps all requests from them.
DulseStatus HaltFilters(const Change& change) {
    FiltLibContext* context = change.context;
    DulseStatus status = FiltLib_DiskStun(context, true, nullptr, nullptr, change.messages);
    if (status == DULSE_SUCCESS) {
        status = FiltLibDiskLibErrorToDULSEStatus(DiskLib_VDFMNotifyStun(context->disk));
    }
    return status == DULSE_SUCCESS && !FiltLibWaitForFilters(context) ? DULSE_BUSY : status;
}

// `info` is NULL when no filter is to stay.
DulseStatus ExchangeFilters(const Change& change, const DiskLibInfo* info) {
    FiltLibContext* context = change.context;
    FiltLibDiskCloseFilters(context, 1);
    for (FiltLibDiskFilter* filter : FiltersOf(context)) {
        if (!change.Keeps(filter)) {
            Unload(filter);
        }
    }
    if (info != nullptr) {
        return AddFilters(change, info);
    }
    context->stunCount = 0;  // nobody is left to be woken
    if (!context->openedWithoutIO) {
        FiltLibDisableDiskIO(context);
    }
    return DULSE_SUCCESS;
}

// Requests that come meanwhile wait in the kernel.
DulseStatus ExchangeFiltersInUse(const Change& change, const DiskLibInfo* info) {
    FiltLibContext* context = change.context;
    DiskLibVDFMBeginChange(context->disk);
    DulseStatus status = info != nullptr ? FiltLibEnableDiskIO(context) : DULSE_SUCCESS;
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: Failed to enable disk IO: \"%s\" (%d).\n", FiltLib_ErrorToString(status),
            status);
    } else if (context->channel != nullptr) {
        status = HaltFilters(change);
    }
    if (status == DULSE_SUCCESS) {
        status = ExchangeFilters(change, info);
    } else {
        context->stunCount = 1;
    }
    DiskLibVDFMEndChange(context->disk);
    return status;
}

// All that can fail without harm comes before the filters that stay are closed.
DulseStatus FinishChange(const Change& change) {
    FiltLibContext* context = change.context;
    std::unique_ptr<DiskLibInfo, InfoDeleter> info;
    if (FiltLibConfigCount(change.config) != 0) {
        DiskLibInfo* answer = nullptr;
        const DiskLibError error = DiskLib_GetInfo(context->disk, &answer);
        info.reset(answer);
        if (!DiskLibOk(error)) {
            Log("FiltLib: Failed to get disk info: \"%s\" (%d).\n", DiskLib_Err2String(error),
                error);
            return FiltLibDiskLibErrorToDULSEStatus(error);
        }
        if (info->logicalSectorSize == 1) {
            Log("FiltLib: IO filters are not supported on persistent-memory disks.\n");
            return DULSE_NOT_SUPPORTED;
        }
    }
    return context->openedWithoutIO ? ExchangeFilters(change, info.get())
                                    : ExchangeFiltersInUse(change, info.get());
}

DulseStatus ChangeFilters(const Change& change) {
    if (change.context == nullptr) {
        Log("FiltLib:  %s: Reconfigure failed; no filtlib context.\n", __func__);
        return DULSE_NO_IO;
    }
    DulseStatus status = SetProperties(change);
    if (status == DULSE_SUCCESS) {
        status = DetachFilters(change);
    }
    return status == DULSE_SUCCESS ? FinishChange(change) : status;
}

}  // namespace

bool FiltLibDiskHasCleartextConflict(FiltLibContext* context) {
    return HasCleartextFilter(context) && !AllowsCleartext(context);
}

DulseStatus FiltLib_ValidateConfig(FiltLibContext* context, const FiltLibFilterConfig* config,
                                   MsgList** messages) {
    Validation validation = {.messages = messages};
    DulseStatus result = DULSE_SUCCESS;
    for (const FiltLibFilterEntry* entry : EntriesOf(config)) {
        const DulseStatus status = ValidateEntry(context, entry, &validation);
        if (status != DULSE_SUCCESS) {
            result = status;
        }
    }
    if (result != DULSE_SUCCESS) {
        FiltLibTell(messages,
                    "@&!*@*@(msg.iofilter.validate.error)Failed to validate IO Filter "
                    "configuration: %s.\n",
                    FiltLib_ErrorToString(result));
        return result;
    }
    return ValidateCleartext(context, validation);
}

DulseStatus FiltLib_MatchConfig(FiltLibContext* context, const FiltLibFilterConfig* config,
                                MsgList** messages) {
    if (context == nullptr) {
        Log("FiltLib: Match failed; no filtlib context.\n");
        return DULSE_NO_IO;
    }
    bool allPassed = false;
    return MatchFilters(
        context, config, messages,
        [=](FiltLibDiskFilter* filter, DULSE_DiskProperty* const* wanted) {
            return MatchProperties(filter, wanted, messages);
        },
        &allPassed);
}

DulseStatus FiltLibDisk_AllowPolicyChangeWithSnapshots(FiltLibContext* context,
                                                       const FiltLibFilterConfig* config,
                                                       MsgList** messages) {
    if (context == nullptr) {
        Log("FiltLib: %s: No filtlib context provided.\n", __func__);
        return DULSE_NO_IO;
    }
    bool allPassed = false;
    const DulseStatus status = MatchFilters(
        context, config, messages,
        [=](FiltLibDiskFilter* filter, DULSE_DiskProperty* const* wanted) {
            return MatchProperties(filter, wanted, messages) ||
                   (filter->version >= FILTLIB_INTERFACE_2_5 &&
                    SaysYes(filter, filter, wanted, DULSE_ENVIRONMENT_SNAPSHOTS));
        },
        &allPassed);
    if (status != DULSE_SUCCESS && allPassed) {
        MsgList_AppendStr(messages,
                          "@&!*@*@(msg.iofilter.error.matchCount)IO Filter count does not match.");
    }
    return status;
}

DulseStatus FiltLib_ReconfigureSync(FiltLibContext* context, const FiltLibFilterConfig* config,
                                    DiskLibProgressFunc progress, void* progressData,
                                    MsgList** messages) {
    return ChangeFilters({context, config, progress, progressData, nullptr, nullptr, messages});
}

DulseStatus FiltLib_ReconfigureAsync(FiltLibContext* context, const FiltLibFilterConfig* config,
                                     DiskLibProgressFunc progress, void* progressData,
                                     FiltLibCompletionFunc completion, void* completionData) {
    MsgList* messages = nullptr;
    const DulseStatus status = ChangeFilters(
        {context, config, progress, progressData, completion, completionData, &messages});
    if (status != DULSE_ASYNC) {
        completion(completionData, messages, DiskLib_MakeErrorFromFiltLib(status));
    }
    MsgList_Free(messages);
    return DULSE_ASYNC;
}

DulseStatus FiltLib_Reconfigure(FiltLibContext* context, const FiltLibFilterConfig* config,
                                DiskLibProgressFunc progress, void* progressData,
                                FiltLibCompletionFunc completion, void* completionData,
                                MsgList** messages) {
    return completion == nullptr
               ? FiltLib_ReconfigureSync(context, config, progress, progressData, messages)
               : FiltLib_ReconfigureAsync(context, config, progress, progressData, completion,
                                          completionData);
}
