// Taking the snapshots of several volumes together.
//
// A context collects the snapshots that are prepared for one virtual machine, whose disks are then
// snapshotted at one moment. It is in the list between its first notice and its last one; whoever
// found it there may go on using it, but it takes no more snapshots once it has left.
#include <algorithm>

#include "base/hostType.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibVolumes.h"
#include "plox/ploxObjInt.h"
#include "thread/mxUser.h"

namespace {

constexpr uint32_t failureLevel = logError;
constexpr uint32_t detailLevel = 5;
constexpr uint32_t verboseLevel = logInfo;
constexpr uint32_t timeoutMs = 5000;

struct PloxObjVecSnapItem {
    PloxObjId snapshot;
    std::string policy;
    OwnedDDB metadata;
};

struct PloxObjVecSnapCtx {
    const void* word;  // of the object layer, which holds this record's address
    const bool isEnabled;
    MXUserExclLock* const lock = MXUser_CreateExclLock("ploxVecSnapLock", RANK_LEAF);
    // Under the lock.
    bool isComplete = false;  // takes no more items
    bool isTaken = false;     // all items have their snapshots
    std::vector<PloxObjVecSnapItem> items;

    PloxObjVecSnapCtx(const void* objectLayerWord, bool enabled)
        : word(objectLayerWord), isEnabled(enabled) {}
    ~PloxObjVecSnapCtx() {
        MXUser_DestroyExclLock(lock);
    }
    PloxObjVecSnapCtx(const PloxObjVecSnapCtx&) = delete;
    PloxObjVecSnapCtx& operator=(const PloxObjVecSnapCtx&) = delete;
};
using Context = std::shared_ptr<PloxObjVecSnapCtx>;

std::atomic<MXUserExclLock*> listLock;
// Under the lock, which is never held while a context's own is taken.
std::vector<Context> contexts;

std::atomic<MXUserExclLock*> memCacheLock;
uint32_t memCacheUsers;  // under the lock

MXUserExclLock* ListLock() {
    return MXUser_CreateSingletonExclLockInt(&listLock, "ploxObjVecSnapInfoLock", RANK_LEAF);
}

MXUserExclLock* MemCacheLock() {
    return MXUser_CreateSingletonExclLockInt(&memCacheLock, "ploxObjMemCacheLock", 0xF0005092);
}

Context Find(uint64_t handle, const char* caller) {
    const auto* address = reinterpret_cast<const void*>(handle);
    {
        const MXUserExclGuard locked(ListLock());
        for (const Context& context : contexts) {
            if (context.get() == address || context->word == address) {
                return context;
            }
        }
    }
    Log_Level(failureLevel, "%s: Invalid snapCtxHandle: %p \n", caller, address);
    return nullptr;
}

Context FindByWord(const void* word, const char* caller) {
    return Find(reinterpret_cast<uint64_t>(word), caller);
}

// The metadata of the volume behind the namespace is needed for each snapshot.
void PloxObjSnapPrepCfgPloxMetdataInMemCache(const DDB* parent) {
    const std::string nameSpace = PloxObjGet(parent, PLOX_KV_KEY_NAMESPACE);
    if (nameSpace.empty()) {
        Log_Level(detailLevel, "%s: Namespace Path missing in plox metadata. \n", __func__);
        return;
    }
    const std::string config = nameSpace.substr(nameSpace.rfind('/') + 1);
    if (PloxLibMetaCache_MemIsCached(config.c_str())) {
        Log_Level(detailLevel, "%s: Cache already present for plox:%s, namespace:%s. \n", __func__,
                  config.c_str(), nameSpace.c_str());
        return;
    }
    Log_Level(detailLevel, "%s: Getting Cfg plox Metadata for Path: %s \n", __func__,
              nameSpace.c_str());
    if (PloxObjGetConfigPloxMetadata(nameSpace.c_str()) == nullptr) {
        Log_Level(failureLevel, "%s: Unable to get config plox id: %s \n", __func__,
                  nameSpace.c_str());
    }
}

}  // namespace

// --- The cache in memory

void PloxObjUseMemCache() {
    const MXUserExclGuard locked(MemCacheLock());
    if (memCacheUsers++ == 0 && PloxLibMetaCache_BuildMemCache(nullptr, nullptr, 0)) {
        Log_Level(verboseLevel, "%s: Building in-mem cache", __func__);
    }
}

// What is cached goes with the last user: other hosts change volumes, too.
void PloxObjLeaveMemCache() {
    const MXUserExclGuard locked(MemCacheLock());
    if (memCacheUsers != 0 && --memCacheUsers == 0) {
        PloxLibMetaCache_TearDownMemCache();
    }
}

// --- Snapshots of one context

void PloxObjPrepareSnapAddItem(const ObjExtParams* ext, uint32_t flags, const PloxObjId& source,
                               const PloxObjId& snapshot, const DDB* prepared) {
    if (ext->backEndLong == 0) {
        Log_Level(verboseLevel, "%s: Not a Hot VM snapshot. \n", __func__);
        return;
    }
    const Context context = Find(ext->backEndLong, __func__);
    if (context == nullptr || !context->isEnabled) {
        return;
    }
    PloxObjVecSnapItem item = {.snapshot = snapshot,
                               .policy = ext->policy == nullptr ? "" : ext->policy};
    // Without metadata the volume is snapshotted by itself, which tells what is wrong.
    if (PloxObjFailed(PloxObjSnapshotGetKVPairs(ext, flags, source, prepared, &item.metadata))) {
        return;
    }
    PloxObjSnapPrepCfgPloxMetdataInMemCache(prepared);
    const MXUserExclGuard locked(context->lock);
    if (!context->isComplete) {
        context->items.push_back(std::move(item));
        Log_Level(detailLevel,
                  "%s: Processing plox: %s, container-id: %s, snapUUID: %s, numObjects:%zu \n",
                  __func__, source.v(), source.c(), snapshot.v(), context->items.size());
    }
}

bool PloxObjCheckIfSnapped(const ObjExtParams* ext, const PloxObjId& snapshot) {
    if (ext->backEndLong == 0) {
        Log_Level(verboseLevel, "%s: Not a Hot-VM Snapshot \n", __func__);
        return false;
    }
    const Context context = Find(ext->backEndLong, __func__);
    if (context == nullptr) {
        return false;
    }
    const MXUserExclGuard locked(context->lock);
    const bool isSnapped =
        context->isTaken && std::any_of(context->items.begin(), context->items.end(),
                                        [&](const PloxObjVecSnapItem& item) {
                                            return item.snapshot.volume == snapshot.volume;
                                        });
    Log_Level(detailLevel, "%s: Checked plox: %s, retVal: %d.\n", __func__, snapshot.v(),
              isSnapped);
    return isSnapped;
}

// --- Notices

ObjLibError PloxObjNotifySnapshotPrepare(void* word) {
    if (!HostType_OSIsMlb()) {
        return OBJLIB_SUCCESS;
    }
    const auto context =
        std::make_shared<PloxObjVecSnapCtx>(word, PloxLib_IsVectoredSnapSupported() != 0);
    Log_Level(verboseLevel, "%s: isEnabled: %d", __func__, context->isEnabled);
    if (context->isEnabled) {
        Log_Level(detailLevel, "%s: Changing state to VEC_SNAP_PREPARE_IN_PROG.\n", __func__);
    }
    *static_cast<void**>(word) = context.get();
    {
        const MXUserExclGuard locked(ListLock());
        contexts.push_back(context);
    }
    PloxObjUseMemCache();
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjNotifySnapshot(void* word) {
    if (!HostType_OSIsMlb()) {
        return OBJLIB_SUCCESS;
    }
    const Context context = FindByWord(word, __func__);
    if (context == nullptr || !context->isEnabled) {
        return OBJLIB_SUCCESS;
    }
    // The items stay as they are from here on: nothing is prepared any more.
    std::vector<PloxLibVectoredSnapEntry> entries;
    {
        const MXUserExclGuard locked(context->lock);
        context->isComplete = true;
        Log_Level(detailLevel, "%s: State changed to VEC_SNAP_SNAPSHOT_IN_PROG.\n", __func__);
        for (const PloxObjVecSnapItem& item : context->items) {
            entries.push_back({.containerId = item.snapshot.c(),
                               .snapshotId = item.snapshot.v(),
                               .profile = item.policy.c_str(),
                               .metadata = item.metadata.get()});
        }
    }
    if (entries.empty()) {
        return OBJLIB_SUCCESS;
    }
    Log_Level(verboseLevel, "%s: Processing %zu objects.\n", __func__, entries.size());
    const PloxLibVectoredSnapArgs args = {.timeoutMs = timeoutMs,
                                          .count = static_cast<uint32_t>(entries.size()),
                                          .entries = entries.data()};
    const PloxLibError error = PloxLib_VectoredSnapshotPlox(&args);
    if (error != PLOXLIB_SUCCESS) {
        Log_Level(failureLevel, "OBJLIB-PLOXOBJ : %s: Could not take vectored snapshot.\n",
                  __func__);
        return PloxLibToObjLibError(error);
    }
    const MXUserExclGuard locked(context->lock);
    context->isTaken = true;
    return OBJLIB_SUCCESS;
}

void PloxObjNotifySnapshotDone(void* word) {
    if (!HostType_OSIsMlb()) {
        return;
    }
    const Context context = FindByWord(word, __func__);
    if (context == nullptr) {
        return;
    }
    *static_cast<void**>(word) = nullptr;
    {
        const MXUserExclGuard locked(ListLock());
        std::erase(contexts, context);
    }
    {
        const MXUserExclGuard locked(context->lock);
        Log_Level(detailLevel, "%s: isEnabled: %d", __func__, context->isEnabled);
        context->isComplete = true;
        Log_Level(verboseLevel, "%s: State changed to VEC_SNAP_INIT.\n", __func__);
    }
    PloxObjLeaveMemCache();
}
