// Which filters a disk has: asking, comparing and changing.
#include "filter/diskLibFilterConfigInt.h"

#include <utility>

#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibInfoInt.h"
#include "filter/diskLibVDFM.h"

namespace {

// Compares, lists and changes the filters of a disk. A change travels in a FilterChange: the
// wanted configuration is read from a policy or a list of specs, and DiskLibApplyFilterConfig
// passes it to FiltLib_Reconfigure. That either ends at once or answers DULSE_ASYNC, and then
// ConfigDone ends it and frees the record. Comparing and listing borrow the disk's filter context
// through BorrowedFilters; the variants that take a path open the disk just for the question.
// Failed logs an error and hands it on, so calls are wrapped in it.
constexpr char filtersKey[] = "iofilters";

// Returns the error as it came. DISKLIB_ASYNC isn't a failure but an answer that comes later, so
// it isn't logged.
DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error) && error != DISKLIB_ASYNC) {
        Log("DISKLIB-LIB_MISC   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    }
    return error;
}

// Translates first, so that the log and the result have the codes of this library.
DiskLibError Failed(const char* what, DulseStatus status) {
    return Failed(what, DiskLib_MakeErrorFromFiltLib(status));
}

DiskLibError CheckHandle(const char* operation, DiskLibHandle handle) {
    if (DiskLibHandleIsValid(handle)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_MISC   : %s: Invalid handle.\n", operation);
    return DISKLIB_INVAL;
}

// The configuration may be null on success, which stands for no filters wanted; callers have to
// allow for it.
DiskLibError GetConfig(const char* policy, const char* specList, FiltLibContext* context,
                       OwnedFiltLibConfig* config, Owned<char>* scrubbedPolicy,
                       MsgList** messages) {
    FiltLibFilterConfig* record = nullptr;
    char* text = nullptr;
    const DulseStatus status =
        FiltLib_GetFilterConfig(policy, specList, context, &record, &text, messages);
    // Both are taken over before the status is looked at, so whatever was filled in is freed, on
    // errors too.
    config->reset(record);
    scrubbedPolicy->reset(text);
    return Failed("get filter config", status);
}

// A disk without filters has none of them, and no context.
DulseStatus Match(FiltLibContext* context, const FiltLibFilterConfig* config, MsgList** messages) {
    if (context == nullptr) {
        // DULSE_SYSTEM_ERROR means here that the two differ. DiskLib_MatchFilterConfigWithHandle
        // reads it so, and not as a failure.
        return FiltLibConfigCount(config) == 0 ? DULSE_SUCCESS : DULSE_SYSTEM_ERROR;
    }
    return FiltLib_MatchConfig(context, config, messages);
}

DiskLibError CheckSnapshots(DiskLibHandle handle, const DiskLibInfo* info,
                            const FiltLibFilterConfig* config, MsgList** messages) {
    // Refused unless the filters agree. They are asked only when the disk has filters and some are
    // wanted: giving a disk with snapshots its first filters, or taking away all of them, fails
    // without a question.
    DiskLibError error = DISKLIB_INVAL;
    if (info->numIOFilters > 0 && config != nullptr) {
        error = DiskLib_MakeErrorFromFiltLib(
            FiltLibDisk_AllowPolicyChangeWithSnapshots(handle->filtLib, config, messages));
    }
    // Reached for both kinds of refusal, so the user gets the same message for each.
    if (!DiskLibOk(error)) {
        MsgList_AppendStr(messages,
                          "@&!*@*@(msg.disklib.policy.noFilterSnap)The IO Filter policy cannot be "
                          "changed when snapshot disks are present.");
        Log("DISKLIB-LIB_MISC   : The IO Filter config cannot be changed when snapshot disks are "
            "present.\n");
    }
    return error;
}

bool IsStunRequired(DiskLibError error) {
    return error == DiskLib_MakeErrorFromFiltLib(DULSE_STUN_REQUIRED);
}

void ConfigDone(void* data, MsgList* messages, DiskLibError error) {
    // Takes back the record that DiskLibApplyFilterConfig let go. It lives until this returns, as
    // the completion's pointers are read from it.
    const std::unique_ptr<FilterChange> change(static_cast<FilterChange*>(data));
    if (!DiskLibOk(error) && !IsStunRequired(error)) {  // that one asks for the rest
        // Before the completion, so that the caller finds the old policies in place when it hears
        // of the failure.
        DiskLibRevertPolicies(*change);
    }
    change->completion(change->completionData, messages, error);
}

// Owns the change for its whole run. On each early return the record is freed here, and only
// DiskLibApplyFilterConfig may take it out.
DiskLibError SetSpifFilters(DiskLibHandle handle, const char* specList,
                            std::unique_ptr<FilterChange> change, MsgList** messages) {
    DiskLibError error = CheckHandle("DiskLib_SetSpifFilters", handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibInfo* record = nullptr;
    ChainInfo* chainRecord = nullptr;
    error = Failed("get disk info", DiskLibGetInfo(handle, &record, false, false, &chainRecord));
    // Both records are wrapped before the error is checked, so that nothing leaks if only one was
    // filled in.
    const OwnedDiskLibInfo info(record);
    const OwnedChainInfo chain(chainRecord);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Looks at the first link of the chain only.
    if (chain->links.front()->extents.size() > 1) {
        Log("DISKLIB-LIB_MISC   : Multi-extent disks not supported.\n");
        return DISKLIB_INVAL;
    }
    error = DiskLibValidateFilterConfig(handle, info.get(), chain->links.size(), nullptr,
                                        specList != nullptr ? specList : "", &change->config,
                                        nullptr, messages);
    // Passed by address, since the callee decides whether the record stays here or goes to the
    // completion.
    return DiskLibOk(error) ? DiskLibApplyFilterConfig(&change, messages) : error;
}

}  // namespace

// --- Changing

DiskLibError DiskLibFinishWithMessages(DiskLibError error, FilterMessages* own,
                                       DiskLibMessageCB completion, void* completionData,
                                       MsgList** messages) {
    // The caller waits for the result, so the messages move to its list. The exchange leaves null
    // behind, so that they have one owner.
    if (completion == nullptr) {
        MsgList_AppendMsgList(messages, std::exchange(own->list, nullptr));
        return error;
    }
    // With a completion the caller sees DISKLIB_ASYNC in any case, and the real result comes
    // through the completion. For an invalid handle, the completion gets DISKLIB_INVAL before this
    // returns. When the work still runs, the completion is left to ConfigDone; calling it here too
    // would report the change twice.
    if (error != DISKLIB_ASYNC) {
        completion(completionData, own->list, error);
    }
    return DISKLIB_ASYNC;
}

void DiskLibRevertPolicies(const FilterChange& change) {
    // A policy that can't be put back is logged, and the others are still tried.
    for (const FilterChange::Policy& before : change.policies) {
        const ObjLibError error = ObjLib_SetPolicy(before.objectID.c_str(), before.policy.c_str(),
                                                   nullptr, nullptr, nullptr);
        Failed("revert object policy", DiskLib_MakeErrorFromObj(error));
    }
}

DiskLibError DiskLibValidateFilterConfig(DiskLibHandle handle, const DiskLibInfo* info,
                                         size_t numLinks, const char* policy, const char* specList,
                                         OwnedFiltLibConfig* config, Owned<char>* scrubbedPolicy,
                                         MsgList** messages) {
    // Kept in locals until all checks have passed: on an error the caller's variables are
    // unchanged.
    OwnedFiltLibConfig wanted;
    Owned<char> scrubbed;
    DiskLibError error = GetConfig(policy, specList, handle->filtLib, &wanted, &scrubbed, messages);
    if (DiskLibOk(error) && wanted != nullptr) {
        error = Failed("validate filter config",
                       FiltLib_ValidateConfig(handle->filtLib, wanted.get(), messages));
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    // A disk that has no filters and shall get none needs no further check, however it was opened.
    const bool isEmpty = info->numIOFilters == 0 && wanted == nullptr;
    if (!isEmpty) {
        // Opened in a way that loads no filters, so there is nothing to compare the wanted ones
        // with.
        if (handle->filtLib == nullptr && (handle->openFlags & (OPEN_NOIO | OPEN_NOFILTERS)) != 0) {
            return DISKLIB_NOIO;
        }
        // Comes before the checks for sharing and snapshots, so that a configuration equal to the
        // present one passes on such disks too. No list of messages is given, as a difference is
        // nothing to tell the user about here.
        if (Match(handle->filtLib, wanted.get(), nullptr) == DULSE_SUCCESS) {
            Log("DISKLIB-LIB_MISC   : IO filter config is not changing.\n");
        } else if ((handle->openFlags & OPEN_MULTIWRITER) != 0) {
            Log("DISKLIB-LIB_MISC   : I/O filter config cannot be changed on disk opened "
                "shared.\n");
            return DISKLIB_UNSUPPORTEDFEATURE;
        } else if (numLinks > 1 || info->nativeParentHint != nullptr ||
                   info->parentFileNameHint != nullptr) {
            // Either sign of a parent is enough: a disk opened without its parents has one link,
            // but its hints still name them.
            error = CheckSnapshots(handle, info, wanted.get(), messages);
            if (!DiskLibOk(error)) {
                return error;
            }
        }
    }
    *config = std::move(wanted);
    // Callers without interest in the policy pass null, and the text is freed on return.
    if (scrubbedPolicy != nullptr) {
        *scrubbedPolicy = std::move(scrubbed);
    }
    return DISKLIB_SUCCESS;
}

// The record stays with the caller unless the filters answer DULSE_ASYNC. After that `*change` is
// null, and the record must not be touched any more.
DiskLibError DiskLibApplyFilterConfig(std::unique_ptr<FilterChange>* change, MsgList** messages) {
    DiskLibHandle handle = (*change)->disk;
    char* text = nullptr;
    const DiskLibError readError =
        Failed("get I/O filters", DiskLib_DBGet(handle, filtersKey, &text));
    const Owned<char> filters(text);
    // Nothing stored and nothing wanted is a success with no work. Nothing wanted while something
    // is stored goes on, since those filters have to be removed.
    if (!DiskLibOk(readError) || ((*change)->config == nullptr && filters == nullptr)) {
        return readError;
    }
    BorrowedFilters context(handle);
    if (!DiskLibOk(context.error)) {
        return context.error;
    }
    DiskLib_VDFMNotifyUnstun(handle);         // the filters' answer tells whether they could change
    FilterChange* begun = change->release();  // which the completion frees
    // The record was let go before this call because ConfigDone may run before it returns, and
    // would free a record that the caller's pointer still held. Without a completion no callback
    // is passed.
    const DulseStatus status = FiltLib_Reconfigure(
        handle->filtLib, begun->config.get(), begun->progress, begun->progressData,
        begun->completion != nullptr ? ConfigDone : nullptr, begun, messages);
    // ConfigDone doesn't come for any other answer, so the record goes back to its owner.
    if (status != DULSE_ASYNC) {
        change->reset(begun);
    }
    // Requests look at the context of a disk that is open for them.
    context.keep = status == DULSE_ASYNC || FiltLib_HasFilters(handle->filtLib) ||
                   (handle->openFlags & (OPEN_NOIO | OPEN_NOFILTERS)) == 0;
    return DiskLib_MakeErrorFromFiltLib(status);
}

DiskLibError DiskLib_SetSpifFilters(DiskLibHandle handle, const char* specList,
                                    DiskLibProgressFunc progress, void* progressData,
                                    DiskLibMessageCB completion, void* completionData,
                                    MsgList** messages) {
    // Messages are gathered here first, because it depends on the completion whether they go to it
    // or to the caller's list.
    FilterMessages own;
    std::unique_ptr<FilterChange> change(new FilterChange{.disk = handle,
                                                          .progress = progress,
                                                          .progressData = progressData,
                                                          .completion = completion,
                                                          .completionData = completionData});
    // The record is moved in, but completion and its data are also passed separately below: by
    // then the record may be gone.
    const DiskLibError error =
        Failed("set SPIFs", SetSpifFilters(handle, specList, std::move(change), &own.list));
    return DiskLibFinishWithMessages(error, &own, completion, completionData, messages);
}

DiskLibError DiskLib_ChangeFilterPolicy(DiskLibHandle handle, const char* policy,
                                        DiskLibProgressFunc progress, void* progressData,
                                        MsgList** messages) {
    DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Refused here whatever the policy says, while DiskLibValidateFilterConfig lets an equal
    // configuration pass on a shared disk.
    if ((handle->openFlags & OPEN_MULTIWRITER) != 0) {
        Log("DISKLIB-LIB_MISC   : Cannot change filter policy when disk is opened shared.\n");
        return DISKLIB_UNSUPPORTEDFEATURE;
    }
    // Has no completion, so the result is the return value, and messages go straight to the
    // caller's list.
    std::unique_ptr<FilterChange> change(
        new FilterChange{.disk = handle, .progress = progress, .progressData = progressData});
    Owned<char> scrubbed;
    error = GetConfig(policy != nullptr ? policy : "", nullptr, handle->filtLib, &change->config,
                      &scrubbed, messages);
    return DiskLibOk(error) ? Failed("reconfigure", DiskLibApplyFilterConfig(&change, messages))
                            : error;
}

// --- Comparing and listing

DiskLibError DiskLib_MatchFilterConfigWithHandle(DiskLibHandle handle, const char* policy,
                                                 const char* specList, char** scrubbedPolicy,
                                                 MsgList** messages, bool* match) {
    DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Held until the return, so that the context is there for the comparison.
    const BorrowedFilters filters(handle);
    if (!DiskLibOk(filters.error)) {
        return filters.error;
    }
    OwnedFiltLibConfig config;
    Owned<char> scrubbed;
    // Read without the disk's context, unlike in DiskLibValidateFilterConfig: the disk comes into
    // play only in the comparison.
    error = GetConfig(policy, specList, nullptr, &config, &scrubbed, messages);
    if (!DiskLibOk(error)) {
        return error;
    }
    const DulseStatus status = Match(handle->filtLib, config.get(), messages);
    // Different filters are an answer and not an error: the call then succeeds with `*match`
    // false. Other codes mean that the comparison itself didn't work, and `*match` isn't written.
    if (status != DULSE_SUCCESS && status != DULSE_SYSTEM_ERROR) {
        return Failed("compare IO filters", status);
    }
    if (match != nullptr) {
        *match = status == DULSE_SUCCESS;
    }
    // Given out only for a match, and the caller then owns it. In all other cases the caller's
    // pointer isn't written, so it should be set to null beforehand.
    if (scrubbedPolicy != nullptr && status == DULSE_SUCCESS) {
        *scrubbedPolicy = scrubbed.release();
    }
    return DISKLIB_SUCCESS;
}

namespace {

// Asks a disk that is opened for it.
template <typename Question>
DiskLibError Ask(const char* path, Question question) {
    DiskLibHandle handle = nullptr;
    // Read-only and without I/O, which is enough for questions about the configuration.
    DiskLibError error =
        Failed("open disk", DiskLib_Open(path, OPEN_NOIO | OPEN_RDONLY, nullptr, &handle));
    if (!DiskLibOk(error)) {
        return error;
    }
    error = question(handle);
    // Closed also when the question failed. Its error counts for more than one from closing, which
    // is returned only if the question succeeded.
    const DiskLibError closeError = DiskLib_Close(handle);
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

DiskLibError DiskLib_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       char** scrubbedPolicy, MsgList** messages, bool* match) {
    // Capturing by reference works because Ask runs the question before it returns.
    return Ask(path, [&](DiskLibHandle handle) {
        return DiskLib_MatchFilterConfigWithHandle(handle, policy, specList, scrubbedPolicy,
                                                   messages, match);
    });
}

DiskLibError DiskLib_EnumIOFiltersWithHandle(DiskLibHandle handle, DiskLibFilterCB callback,
                                             void* clientData) {
    const DiskLibError error = CheckHandle(__func__, handle);
    // A missing callback is treated like an invalid handle, but only the handle leaves a line in
    // the log.
    if (!DiskLibOk(error) || callback == nullptr) {
        return DISKLIB_INVAL;
    }
    // Stays in scope while the callback runs, so the context is there for the whole enumeration.
    const BorrowedFilters filters(handle);
    return DiskLibOk(filters.error)
               ? Failed("enumerate filters",
                        FiltLib_EnumFilters(handle->filtLib, callback, clientData))
               : filters.error;
}

DiskLibError DiskLib_EnumIOFilters(const char* path, DiskLibFilterCB callback, void* clientData) {
    return Ask(path, [&](DiskLibHandle handle) {
        return DiskLib_EnumIOFiltersWithHandle(handle, callback, clientData);
    });
}

// Goes by what the disk's database has stored and not by open filters, so it needs no context.
DiskLibError DiskLib_QueryAllDiskRequirements(DiskLibHandle handle, Dictionary* requirements) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, filtersKey, &text);
    const Owned<char> filters(text);
    // A disk without a stored value, or with an empty one, has no requirements: the dictionary
    // stays as it is, and the result is success.
    return DiskLibOk(error) && filters != nullptr && *filters != '\0'
               ? Failed("get requirements for disk",
                        FiltLib_QueryAllDiskRequirements(filters.get(), requirements))
               : error;
}

// --- Filters that are open

DiskLibError DiskLib_DoFilterPrivateOp(DiskLibHandle handle, const char* filter, void* buffer,
                                       uint64_t size, DiskLibProgressFunc progress,
                                       void* progressData, DiskLibMessageCB completion,
                                       void* completionData, MsgList** messages) {
    if (!DiskLibHandleIsValid(handle) || filter == nullptr || *filter == '\0') {
        Log("DISKLIB-LIB_MISC   : Invalid parameter.\n");
        // There is nothing to tell but the error, and it takes the usual way: to the completion if
        // there is one, else to the caller.
        FilterMessages none;
        return DiskLibFinishWithMessages(DISKLIB_INVAL, &none, completion, completionData,
                                         messages);
    }
    return Failed("do private operation on filter",
                  FiltLib_PrivateOp(handle->filtLib, filter, buffer, size, progress, progressData,
                                    completion, completionData));
}

DiskLibError DiskLib_SyncFilters(DiskLibHandle handle) {
    const DiskLibError error = CheckHandle(__func__, handle);
    return DiskLibOk(error) ? Failed("sync filters", FiltLib_DiskSync(handle->filtLib)) : error;
}

DiskLibError DiskLib_FlushFilters(DiskLibHandle handle, DiskLibProgressFunc progress,
                                  void* progressData, MsgList** messages) {
    const DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLib_VDFMNotifyUnstun(handle);
    // No completion is taken here, unlike for a private operation, so progress and messages are
    // all that the caller gets besides the result.
    return Failed("flush filters",
                  FiltLib_DiskStun(handle->filtLib, true, progress, progressData, messages));
}

DiskLibError DiskLib_MapDiskToAdapter(DiskLibHandle handle, uint32_t adapter, uint32_t target,
                                      void* unused1, void* unused2, void* unused3) {
    // Only the handle is checked; adapter, target and the three pointers go on as they came.
    const DiskLibError error = CheckHandle(__func__, handle);
    return DiskLibOk(error) ? Failed("map disk to adapter",
                                     FiltLib_MapDiskToAdapter(handle->filtLib, adapter, target,
                                                              unused1, unused2, unused3))
                            : error;
}
