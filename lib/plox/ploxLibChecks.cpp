/*
 * Puts questions about virtual volumes to the daemon and brings its answers into the caller's
 * records. The public functions share one path: a request is filled from the caller's texts,
 * building a PloxExchange from it carries it out, and that object then holds the error and the
 * reply, if there is one. The accessibility check does more around this: it refuses bad or
 * repeated ids, holds user locks through a VolumeLocks object for as long as the exchange lasts,
 * and leaves volumes that it couldn't lock unconfirmed. No state is kept here between calls.
 */
#include "plox/ploxLibChecks.h"

#include <errno.h>
#include <string.h>

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/owned.h"
#include "io/fileIO.h"
#include "platform/log.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibOpen.h"
#include "plox/ploxLibRecordsInt.h"
#include "plox/ploxLibTimeInt.h"
#include "system/utilSleep.h"

namespace {

constexpr uint32_t maximumVolumes = 32768;
// The first pass starts at once and each later one after a second's sleep, so ten passes sleep for
// nine seconds at most, besides the time that the locking itself takes.
constexpr int lockPasses = 10;

// Takes the user lock of a volume, whose device is created when it is missing.
bool LockVolume(const char* containerId, const char* ploxId, int pass) {
    // Tried without a device first, since only ENOENT shows that the node is missing. Other errors
    // go straight to the warning below and are left to the next pass.
    AIOMgrError error = PloxLib_UserLockPlox(ploxId, nullptr, 0);
    if (PloxLibIsErrno(error, ENOENT)) {
        // PLOX_TYPE_NONE opens just the device, which is enough to have its node created. The
        // handle is closed whether the second try worked or not; the lock has to outlast it, as
        // ~VolumeLocks unlocks by id alone.
        AIOHandle* device;
        error = PloxLib_Open(ploxId, containerId, PLOX_TYPE_NONE, 0, FILEIO_OPEN_ACCESS_READ,
                             FILEIO_OPEN, nullptr, PLOX_NO_LOCK_FILE, 0, &device, nullptr, nullptr,
                             nullptr);
        if (!PloxLibIsOk(error)) {
            PLOX_REPORT("Failed to create Plox device node (%s) for locking: %s", ploxId,
                        AIOMgr_Err2String(error));
        } else {
            error = PloxLib_UserLockPlox(ploxId, device, 0);
            const AIOMgrError closed = PloxLib_Close(device, ploxId);
            if (!PloxLibIsOk(closed)) {
                Panic("Could not close the Plox '%s': %s\n", ploxId, AIOMgr_Err2String(closed));
            }
        }
    }
    if (!PloxLibIsOk(error)) {
        PLOX_WARN("Could not lock Plox '%s' in pass#%d: %s", ploxId, pass,
                  AIOMgr_Err2String(error));
    }
    return PloxLibIsOk(error);
}

// The user locks of many volumes, as far as they are to be had.
class VolumeLocks {
public:
    // Goes over the volumes until each is locked or the passes run out, then settles for what it
    // has, so users must ask has() for each volume. When one of 3 volumes is held elsewhere, pass
    // 0 leaves `missing` at 1 and the later passes try that one alone.
    VolumeLocks(const char* containerId, const char* const* ploxIds, uint32_t count)
        : mPloxIds(ploxIds), mIsLocked(count) {
        uint32_t missing = count;
        for (int pass = 0; pass < lockPasses && missing > 0; pass++) {
            if (pass > 0) {
                PLOX_WARN("Could not lock %d/%d Ploxs in pass#%d, retrying in 1 sec", missing,
                          count, pass - 1);
                Util_Sleep(1);
            }
            for (uint32_t i = 0; i < count; i++) {
                if (!mIsLocked[i] && LockVolume(containerId, ploxIds[i], pass)) {
                    mIsLocked[i] = true;
                    missing--;
                }
            }
        }
        if (missing > 0) {
            PLOX_WARN("Could not lock %d/%d Ploxs, will mark them accessible!", missing, count);
        }
        mLockedCount = count - missing;
    }
    // Unlocks just what this object has locked, so the lock of another holder stays. `mPloxIds` is
    // still the caller's array, which must therefore outlive this object.
    ~VolumeLocks() {
        for (size_t i = 0; i < mIsLocked.size(); i++) {
            if (mIsLocked[i]) {
                PloxLib_UserUnlockPlox(mPloxIds[i], nullptr);
            }
        }
    }
    // A copy would unlock the same volumes a second time.
    VolumeLocks(const VolumeLocks&) = delete;
    VolumeLocks& operator=(const VolumeLocks&) = delete;

    bool has(size_t i) const {
        return mIsLocked[i];
    }
    uint32_t count() const {
        return mLockedCount;
    }

private:
    const char* const* mPloxIds;
    std::vector<bool> mIsLocked;
    uint32_t mLockedCount;
};

// The keys are views of the caller's strings. emplace() keeps the first entry when an id comes
// again: for A, B, A the third call yields the entry of index 0, and the log names 0 and 2.
// Repeated ids must be refused, since VolumeLocks would try to lock the same volume twice.
bool AreDifferentVolumes(const char* const* ploxIds, uint32_t count) {
    std::unordered_map<std::string_view, uint32_t> seen;
    for (uint32_t i = 0; i < count; i++) {
        if (!PloxLibIsVolumeId(ploxIds[i])) {
            PLOX_REPORT("Invalid Plox Id (%s)", ploxIds[i]);
            return false;
        }
        const auto [entry, isNew] = seen.emplace(ploxIds[i], i);
        if (!isNew) {
            PLOX_LOG_AT(10,
                        "Duplicate Ploxs (%s @ index %d and %d) passed to "
                        "PloxLib_ArePloxsAccessible().",
                        ploxIds[i], entry->second, i);
            return false;
        }
    }
    return true;
}

// The daemon counts them from 1.
PloxLibAccessibility ToAccessibility(int value) {
    // The range is checked before the subtraction, so that a stray value can't pass for a real
    // state: a 2 becomes 1, PLOXLIB_ACCESS_UNCONFIRMED, but a 0 becomes PLOXLIB_ACCESS_INVALID.
    return value >= PLOXD__PROTO__PLOX_ACCESSIBILITY_TYPE__PLOX_ACCESS_NONEXISTENT &&
                   value <= PLOXD__PROTO__PLOX_ACCESSIBILITY_TYPE__PLOX_ACCESS_ACCESSIBLE
               ? static_cast<PloxLibAccessibility>(value - 1)
               : PLOXLIB_ACCESS_INVALID;
}

// FALSE when the result is for none of the caller's volumes.
bool TakePolicy(Ploxd__Proto__QueryPolicyResult* result, uint32_t count,
                PloxLibQueryPolicyInfo* infos) {
    // Results are matched by id and not by place, so their order in the answer doesn't matter.
    PloxLibQueryPolicyInfo* info =
        std::find_if(infos, infos + count, [&](const PloxLibQueryPolicyInfo& candidate) {
            return strcmp(candidate.ploxId, result->plox_uuid) == 0;
        });
    if (info == infos + count) {
        PLOX_REPORT("BAD RESPONSE: Unable to find Plox Id '%s'  in qpInfo.\n", result->plox_uuid);
        return false;
    }
    free(info->policy);  // of a volume that the answer names twice
    info->policy = nullptr;
    info->error = result->fault == nullptr
                      ? PLOXLIB_SUCCESS
                      : PloxLib_IpcErrorTypeToPloxLibError(result->fault->error_type);
    // In the other branch a fault is surely there, since without one the error is PLOXLIB_SUCCESS.
    // TRUE is returned for it too: the volume was known, and its own `error` tells the rest.
    if (info->error == PLOXLIB_SUCCESS) {
        info->policy = PloxTake(result->policy);
    } else {
        PLOX_REPORT("QueryPolicy for Plox Id '%s' returned error '%s [%s]'", info->ploxId,
                    PloxLib_IpcErrorTypeToString(result->fault->error_type), result->fault->error);
    }
    return true;
}

}  // namespace

PloxLibErrorEx PloxLib_ArePloxsAccessible(const char* containerId, const char* const* ploxIds,
                                          uint32_t count, PloxLibAccessibility* results) {
    const int32_t start = PloxLibGetCurrentSeconds();
    // An empty list is no error, and `results` isn't touched.
    if (count == 0) {
        PLOX_WARN("No Ploxs passed to %s!", __func__);
        return {};
    }
    if (count > maximumVolumes) {
        PLOX_REPORT("%u (> %u) Ploxs passed to %s", count, maximumVolumes, __func__);
        return {.code = PLOXLIB_BAD_PARAM};
    }
    if (!AreDifferentVolumes(ploxIds, count)) {
        return {.code = PLOXLIB_BAD_PARAM};
    }
    PloxLibError error = PLOXLIB_SUCCESS;
    // Declared outside the block because the summary is logged after the locks are gone.
    uint32_t lockedCount;
    {
        // Nobody binds or unbinds a volume while the daemon looks at it.
        const VolumeLocks locks(containerId, ploxIds, count);
        lockedCount = locks.count();
        std::vector<char*> ids(count);
        for (uint32_t i = 0; i < count; i++) {
            // A volume without a lock still takes up its place in the request, so that result i of
            // the answer belongs to ploxIds[i].
            ids[i] = PloxText(locks.has(i) ? ploxIds[i] : "");
            if (!locks.has(i)) {
                results[i] = PLOXLIB_ACCESS_UNCONFIRMED;
            }
        }
        // With no lock there is nothing to ask: each result is PLOXLIB_ACCESS_UNCONFIRMED by now.
        if (lockedCount == 0) {
            return {};
        }
        auto request = PloxMessage(ploxd__proto__are_ploxs_accessible_request__init);
        request.container_uuid = PloxText(containerId);
        request.n_plox_uuid = count;
        request.plox_uuid = ids.data();
        const PloxExchange answer(request, ploxd__proto__are_ploxs_accessible_response__init);
        error = answer.error;
        // An error doesn't end the function: values that came with a reply are still taken over,
        // and the code is returned at the end.
        if (error != PLOXLIB_SUCCESS) {
            PLOX_REPORT("failed with error (%d, %s)", error, PloxLib_Err2String(error));
        }
        const size_t told = answer.reply == nullptr ? 0 : answer.reply->n_result;
        PLOX_LOG_AT(10, "success with %zu values", told);
        // The smaller number bounds the loop. A longer answer can't write past `results`, and a
        // shorter one, say 2 values for 3 locked volumes, leaves results[2] alone.
        for (size_t i = 0; i < std::min<size_t>(told, count); i++) {
            if (locks.has(i)) {
                results[i] = ToAccessibility(answer.reply->result[i]);
            }
        }
    }
    PLOX_LOG_AT(10, "Processed %d/%d Ploxs in %d secs!", lockedCount, count,
                PloxLibSecondsSince(start));
    return {.code = error};
}

PloxLibError PloxLib_QueryPolicy(const char* containerId, uint32_t count,
                                 PloxLibQueryPolicyInfo* infos) {
    if (containerId == nullptr) {
        PLOX_REPORT("NULL containerId");
        return PLOXLIB_BAD_PARAM;
    }
    if (count == 0 || infos == nullptr) {
        PLOX_REPORT("Invalid parameters given (numPloxs = %u, queryPolicyInfo = %p)\n", count,
                    static_cast<void*>(infos));
        return PLOXLIB_BAD_PARAM;
    }
    std::vector<char*> ids(count);
    // Reset before the exchange, because TakePolicy() frees whatever `policy` holds; an old text
    // of the caller's isn't freed here. A volume that the answer doesn't name keeps
    // PLOXLIB_SUCCESS with a NULL policy.
    for (uint32_t i = 0; i < count; i++) {
        ids[i] = PloxText(infos[i].ploxId);
        infos[i].policy = nullptr;
        infos[i].error = PLOXLIB_SUCCESS;
    }
    auto request = PloxMessage(ploxd__proto__query_policy_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_plox_uuid_vec = count;
    request.plox_uuid_vec = ids.data();
    const PloxExchange answer(request, ploxd__proto__query_policy_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    }
    // Without a reply the exchange's error is the outcome. With one, that error is only logged and
    // the results decide.
    if (answer.reply == nullptr) {
        return answer.error;
    }
    bool areAllKnown = answer.reply->n_result > 0;
    if (!areAllKnown) {
        PLOX_REPORT("Invalid qpRes (%p) or qpInfo (%p)\n", static_cast<void*>(answer.reply->result),
                    static_cast<void*>(infos));
        PLOX_REPORT("Failed to process response");
    }
    for (size_t i = 0; i < answer.reply->n_result; i++) {
        // The call stands before the && so that the remaining results are still taken after an
        // unknown one.
        areAllKnown = TakePolicy(answer.reply->result[i], count, infos) && areAllKnown;
    }
    // A fault of a single volume doesn't show here; callers must look at `error` of each record.
    return areAllKnown ? PLOXLIB_SUCCESS : PLOXLIB_BAD_RESPONSE;
}

PloxLibError PloxLib_GetBatchPloxInfo(const char* containerId, const char* const* ploxIds,
                                      uint32_t count, PloxQueryResult** result) {
    if (result == nullptr) {
        return PLOXLIB_BAD_PARAM;
    }
    *result = nullptr;
    // `*result` is NULL by now and stays so on each failure below. A `count` of 0 passes, as
    // all_of() holds for an empty range, and the request then goes out without ids.
    if (containerId == nullptr || !std::all_of(ploxIds, ploxIds + count, PloxLibIsVolumeId)) {
        return PLOXLIB_BAD_PARAM;
    }
    auto request = PloxMessage(ploxd__proto__query_virtual_volume_info_request__init);
    request.container_uuid = PloxText(containerId);
    request.n_plox_uuid = count;
    request.plox_uuid = PloxTexts(ploxIds);
    PloxExchange answer(request, ploxd__proto__query_virtual_volume_info_response__init);
    // An answer without entries becomes PLOXLIB_NOT_FOUND and takes the common error path below,
    // which is why `answer` isn't const here.
    if (answer.error == PLOXLIB_SUCCESS &&
        (answer.reply == nullptr || answer.reply->n_plox_info == 0)) {
        PLOX_REPORT("Result not found");
        answer.error = PLOXLIB_NOT_FOUND;
    }
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
        return answer.error;
    }
    const size_t found = answer.reply->n_plox_info;
    PLOX_LOG_AT(10, "IPC returned %zu entries.", found);
    *result = PloxLibIpcToQueryResult(__func__, answer.reply->plox_info, found);
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_NotifyPloxClose(const char* containerId, const char* ploxId) {
    auto request = PloxMessage(ploxd__proto__notify_virtual_volume_close_request__init);
    request.container_id = PloxText(containerId);
    request.plox_uuid = PloxText(ploxId);
    const PloxExchange answer(request, ploxd__proto__notify_virtual_volume_close_response__init);
    if (answer.error == PLOXLIB_SUCCESS) {
        return PLOXLIB_SUCCESS;
    }
    PLOX_REPORT("Failed with error (%d) %s", answer.error, PloxLib_Err2String(answer.error));
    // Only an error that comes with a fault is passed on as it is; other failures become
    // PLOXLIB_BAD_RESPONSE.
    return answer.fault == nullptr ? PLOXLIB_BAD_RESPONSE : answer.error;
}
