// How the framework calls filters: through wrappers that name the thread's current filter and look
// at what comes back.
#include "filter/filtLibInt.h"

namespace {

thread_local FiltLibDiskFilter* currentFilter;

enum class Answer {
    AtOnce,
    MayBeDeferred,
};

// Calls one operation of the plug-in's table.
template <auto operation, Answer answer>
struct Wrapper;

template <typename Ops, typename Result, typename... Arguments,
          Result (*Ops::*operation)(FiltLibDiskFilter*, Arguments...), Answer answer>
struct Wrapper<operation, answer> {
    static Result Call(FiltLibDiskFilter* filter, Arguments... arguments) {
        const FiltLibCurrentFilter running(filter);
        const auto function = static_cast<const Ops*>(filter->info->ops)->*operation;
        if constexpr (std::is_void_v<Result>) {
            function(filter, arguments...);
        } else {
            const DulseStatus status = FiltLibCheckedStatus(function(filter, arguments...));
            if (answer == Answer::AtOnce && status == DULSE_ASYNC) {
                Log("FiltLib: %s: Filter deferred what must be done at once.\n", filter->name);
                return DULSE_FILTER_FAILURE;
            }
            return status;
        }
    }
};

// The wrapper, or NULL when the filter doesn't have the operation.
template <auto operation, Answer answer = Answer::AtOnce, typename Ops>
auto Wrap(const Ops* ops) {
    return ops->*operation != nullptr ? Wrapper<operation, answer>::Call : nullptr;
}

// What all interfaces have.
template <typename Ops>
FiltLibFilterOps WrapAll(const Ops* ops) {
    return {
        .detach = Wrap<&Ops::diskDetach, Answer::MayBeDeferred>(ops),
        .close = Wrap<&Ops::diskClose>(ops),
        .release = Wrap<&Ops::diskRelease>(ops),
        .propertiesSet = Wrap<&Ops::diskPropertiesSet>(ops),
        .propertiesGet = Wrap<&Ops::diskPropertiesGet>(ops),
        .propertiesFree = Wrap<&Ops::diskPropertiesFree>(ops),
        .snapshot = Wrap<&Ops::diskSnapshot, Answer::MayBeDeferred>(ops),
        .collapse = Wrap<&Ops::diskCollapse>(ops),
        .grow = Wrap<&Ops::diskGrow>(ops),
        .clone = Wrap<&Ops::diskClone>(ops),
        .vmMigration = Wrap<&Ops::diskVmMigration, Answer::MayBeDeferred>(ops),
        .ioStart = Wrap<&Ops::diskIOStart, Answer::MayBeDeferred>(ops),
        .ioAbort = Wrap<&Ops::diskIOAbort, Answer::MayBeDeferred>(ops),
        .iosReset = Wrap<&Ops::diskIOsReset>(ops),
        .stun = Wrap<&Ops::diskStun>(ops),
        .unstun = Wrap<&Ops::diskUnstun>(ops),
        .deleteBlocksPrepare = Wrap<&Ops::diskDeleteBlocksPrepare>(ops),
        .deletedBlocks = Wrap<&Ops::diskDeletedBlocks>(ops),
        .extentGetPre = Wrap<&Ops::diskExtentGetPre>(ops),
        .extentGetPost = Wrap<&Ops::diskExtentGetPost>(ops),
        .propertiesValid = ops->diskPropertiesValid,
        .requirements = ops->diskRequirements,
    };
}

DulseStatus RefuseRequest(FiltLibDiskFilter* filter, DULSE_DiskIO* request) {
    dulseDiskApiV1.Complete(filter, request, DULSE_IO_ERROR);
    return DULSE_ASYNC;
}

}  // namespace

FiltLibDiskFilter* FiltLibTraceGetCurrentFilter() {
    return currentFilter;
}

void FiltLibTraceSetCurrentFilter(FiltLibDiskFilter* filter) {
    currentFilter = filter;
}

void FiltLibTraceBlockFilterOperations(FiltLibDiskFilter* filter) {
    const FiltLibFilterOps all = filter->ops;
    filter->ops = {
        .detach = all.detach,
        .propertiesSet = all.propertiesSet,
        .propertiesGet = all.propertiesGet,
        .propertiesFree = all.propertiesFree,
        .ioStart = RefuseRequest,
        .propertiesValid = all.propertiesValid,
        .requirements = all.requirements,
        .attachV1 = all.attachV1,
        .openV1 = all.openV1,
        .attach = all.attach,
        .open = all.open,
        .environmentValid = all.environmentValid,
    };
}

void FiltLibTraceWrapFilterOperations(FiltLibDiskFilter* filter) {
    if (filter->version == FILTLIB_INTERFACE_1_0) {
        const auto* ops = static_cast<const DULSE_DiskFilterOpsV1*>(filter->info->ops);
        filter->ops = WrapAll(ops);
        filter->ops.attachV1 = Wrap<&DULSE_DiskFilterOpsV1::diskAttach>(ops);
        filter->ops.openV1 = Wrap<&DULSE_DiskFilterOpsV1::diskOpen>(ops);
        return;
    }
    const auto* ops = static_cast<const DULSE_DiskFilterOps*>(filter->info->ops);
    filter->ops = WrapAll(ops);
    filter->ops.attach = Wrap<&DULSE_DiskFilterOps::diskAttach>(ops);
    filter->ops.open = Wrap<&DULSE_DiskFilterOps::diskOpen>(ops);
    filter->ops.environmentValid = ops->diskEnvironmentValid;
    if (filter->version >= FILTLIB_INTERFACE_2_5) {  // older tables end before it
        filter->ops.privateOp =
            Wrap<&DULSE_DiskFilterOps::diskPrivateOp, Answer::MayBeDeferred>(ops);
    }
}
