// Storage policies: XML documents whose rules name filters.
//
// A library of the host's reads them, so the host may well have none. Any text that isn't such a
// document is the id of a policy that somebody else knows.
#include <dlfcn.h>

#include <cstring>
#include <mutex>

#include "base/owned.h"
#include "base/util.h"
#include "filter/filtLibInt.h"
#include "system/mlbStatus.h"
#include "system/msgList.h"
#include "system/posix.h"

namespace {

constexpr char policyLibrary[] = "/lib64/libsurnelCommon.so";

// The configuration is the library's. The id is the caller's, from malloc.
using EvaluateFn = MLB_ReturnStatus (*)(const char* policy, FiltLibFilterConfig** config,
                                        char** policyId);
using FreeConfigFn = void (*)(FiltLibFilterConfig* config);

// A library that was missing may come later; one that was found stays.
void* Library() {
    static std::mutex lock;
    static void* library;
    const std::lock_guard guard(lock);
    if (library == nullptr) {
        library = Posix_Dlopen(policyLibrary, RTLD_LAZY);
        if (library == nullptr) {
            Log("FiltLib: Failed to load %s: \"%s\".\n", policyLibrary, dlerror());
        }
    }
    return library;
}

template <typename Function>
Function Find(const char* name) {
    void* library = Library();
    void* function = library == nullptr ? nullptr : dlsym(library, name);
    if (function == nullptr) {
        Log("FiltLib: Not found: %s.\n", name);
    }
    return reinterpret_cast<Function>(function);
}

bool IsXml(const char* text) {
    return text[strspn(text, " \t\r\n\v\f")] == '<';
}

}  // namespace

DulseStatus FiltLibSOAP_GetFilterConfig(const char* policy, FiltLibFilterConfig** config,
                                        char** policyId, MsgList** messages) {
    *config = nullptr;
    Owned<char> id;
    if (policy == nullptr || !IsXml(policy)) {
        id.reset(UtilSafeStrdup0(policy));
    } else {
        const auto evaluate = Find<EvaluateFn>("Surnel_EvaluateStorageProfile");
        if (evaluate == nullptr) {
            return DULSE_SYSTEM_ERROR;
        }
        FiltLibFilterConfig* found = nullptr;
        char* foundId = nullptr;
        const MLB_ReturnStatus status = evaluate(policy, &found, &foundId);
        if (status != MLB_OK) {
            MsgList_Append(messages, "@&!*@*@(msg.iofilter.soap.error)Policy error: %s.",
                           MLB_ReturnStatusToMsg(status));
            Log("FiltLib: Failed to parse policy, '%s': \"%s\" (%d).\n", policy,
                MLB_ReturnStatusToString(status), status);
            return DULSE_SYSTEM_ERROR;
        }
        *config = found;
        id.reset(foundId);
    }
    if (policyId != nullptr) {
        *policyId = id.release();
    }
    return DULSE_SUCCESS;
}

void FiltLibSOAP_FreeFilterConfig(FiltLibFilterConfig* config) {
    const auto freeConfig =
        config == nullptr ? nullptr : Find<FreeConfigFn>("Surnel_FreeFilterConfig");
    if (freeConfig != nullptr) {
        freeConfig(config);
    }
}

bool FiltLibSOAP_IsFilterPolicy(const char* text) {
    return text != nullptr && IsXml(text) &&
           strstr(text, "<namespace>IOFILTERS</namespace>") != nullptr;
}
