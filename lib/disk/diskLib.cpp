// Start and end of the disk library, its options and the list of open disks.
#include "disk/diskLib.h"

#include <sys/mman.h>

#include <atomic>

#include "base/unicode.h"
#include "base/verify.h"
#include "disk/companionsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskPluginsInt.h"
#include "object/objLib.h"
#include "system/err.h"
#include "system/featureState.h"
#include "thread/mxUser.h"

// Counts the users of the disk library and sets up or tears down what they share: the options, a
// buffer of zeros, the shrink lock and the plugins. The first DiskLib_Init runs Start, and the
// DiskLib_Exit that brings the count back to 0 runs Stop, which first closes the disks still on
// the list. The count and the list change under one recursive lock, which InitLock takes for the
// length of a scope.
extern const DiskLibMiscOptions defaultDiskLibMiscOptions = {
    .zeroChunkSectors = 128,
    .spaceReserveSectors = 8192,
    .embeddedDescSectors = 20,
    .numGTEsPerGT = 512,
    .gtCacheSizeKB = 1024,
    .aioMgrName = "Simple",
    .aioMgrDirectName = nullptr,
    .tmpSuffix = "-bgvmipugh-wce",
    .objLockOnOpenLock = true,
    .sparseRedundantGT = true,
    .sparseCheckerDisabled = false,
    .ignoreExtentAccess = false,
    .ioTraceLevel = 0,
    .sparseHintNormal = {0, 0},
    .sparseHintSequential = {1, 1},
    .sparseAllocSwitch = true,
    .maxMergedGrains = 10,
    .sparseAllocThreshold = 32,
    .copyChunkSectors = 16384,
    .moveDataChunk = 65536,
    .cipherName = "XTS-AES-256",
    .macName = "HMAC-SHA-256",
    .sparseMaxIOSectors = 0,
    .legacyIgnoreHoles = true,
    .capacityRoundSectors = 128,
    .sparseCheckOnClose = false,
    .checkFileSizeSupport = true,
    .combineChunkSectors = 1280,
    .sparsePreallocSize = 102400,
    .sparsePreallocMode = "auto",
    .reserved1 = 0,
    .createObjMode = 0,
    .flatExtendStep = 0x280000000,
    .lockRetries = 5,
    .deflateLevel = 1,
    .adjustOverheadMem = nullptr,
    .reserved2 = 0,
};

DiskLibMiscOptions diskLibMiscOptions = defaultDiskLibMiscOptions;

const void* diskLibZeroBuffer;

namespace {

constexpr MX_Rank initLockRank = 0xF0005001;

// Filled by the first InitLock and not destroyed by Stop, since DiskLib_Init needs the lock before
// anything else is set up.
std::atomic<MXUserRecLock*> initLockStorage;
// Atomic because DiskLibIsInitialized reads it without the lock.
std::atomic<uint32_t> references;  // changes under the init lock
DiskLibHandle openHandles;         // under the init lock
MXUserExclLock* shrinkLock;

class InitLock {
public:
    InitLock()
        : lock(MXUser_CreateSingletonRecLockInt(&initLockStorage, "diskLibLock", initLockRank)) {
        MXUser_AcquireRecLock(lock);
    }
    ~InitLock() {
        MXUser_ReleaseRecLock(lock);
    }
    InitLock(const InitLock&) = delete;
    InitLock& operator=(const InitLock&) = delete;

private:
    MXUserRecLock* lock;
};

bool Start() {
    FeatureState_InitSilentMode();
    // Options set before the first DiskLib_Init, or left from an earlier run, are lost here, so a
    // host sets its own after it.
    diskLibMiscOptions = defaultDiskLibMiscOptions;
    if (!ObjLib_Init()) {
        return false;
    }
    // Anonymous pages read as zeros, and PROT_READ makes a stray write fault instead of spoiling
    // the buffer for all its users.
    void* zeros =
        mmap(nullptr, diskLibZeroBufferSize, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (zeros == MAP_FAILED) {
        Log("DISKLIB-LIB   : Failed to allocate zero buffer: %s\n", Err_ErrString());
        ObjLib_Exit();
        return false;
    }
    diskLibZeroBuffer = zeros;
    shrinkLock = MXUser_CreateExclLock("diskLibShrinkLock", RANK_LEAF);
    diskPlugins.Init();
    Unicode_Init();  // descriptors may be written in any encoding
    Log_Level(logDetail, "DISKLIB-LIB   : init done.\n");
    return true;
}

// Hosts that leave without closing their disks still get their data written.
void CloseOpenHandles() {
    int count = 0;
    while (openHandles != nullptr) {
        DiskLibHandle handle = openHandles;
        // Unlinked before the close, so the loop moves on to the next disk even when this one
        // fails.
        openHandles = handle->next;
        DiskLibStopCompanions(handle);
        const DiskLibError error = DiskLibCloseChainOfHandle(handle);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-LIB   : Failed to close a disk: %s (%d).\n", DiskLib_Err2String(error),
                error);
        }
        count++;
    }
    if (count > 0) {
        Log_Level(logDetail, "DISKLIB-LIB   : %d DiskHandle%s not closed.\n", count,
                  count > 1 ? "s" : "");
    }
}

void Stop() {
    // Comes first, while the plugins, the object library and the zero buffer still exist.
    CloseOpenHandles();
    diskPlugins.Exit();
    ObjLib_Exit();
    DiskLibSetLastBrokenFile(nullptr);
    munmap(const_cast<void*>(diskLibZeroBuffer), diskLibZeroBufferSize);
    diskLibZeroBuffer = nullptr;
    MXUser_DestroyExclLock(shrinkLock);
    shrinkLock = nullptr;
    Log_Level(logDetail, "DISKLIB-LIB   : cleanup done.\n");
}

}  // namespace

bool DiskLib_Init() {
    const InitLock lock;
    // A failed Start leaves the count at 0: the caller owes no DiskLib_Exit, and the next call
    // tries again.
    if (references == 0 && !Start()) {
        return false;
    }
    references++;
    return true;
}

void DiskLib_Exit() {
    const InitLock lock;
    // Without this check a surplus call would wrap the count from 0 to 4294967295.
    if (references == 0) {
        Warning("DiskLib_Exit called on uninitialized DiskLib\n");
        return;
    }
    // The count is 0 before Stop runs, so DiskLibIsInitialized already says no while the remaining
    // disks are closed.
    if (--references == 0) {
        Stop();
    }
}

[[gnu::hot]] bool DiskLibIsInitialized() {
    return references != 0;
}

void DiskLib_Periodic() {
    const InitLock lock;
    if (references == 0) {
        return;
    }
    // The lock is held for the whole walk, so other threads can't add or remove handles until it
    // ends.
    for (DiskLibHandle handle = openHandles; handle != nullptr; handle = handle->next) {
        DiskChainPeriodic(handle->chain);
    }
}

uint64_t DiskLibAdjOvhdMem(int64_t amount) {
    const auto adjust = diskLibMiscOptions.adjustOverheadMem;
    return adjust != nullptr ? adjust(amount) : 0;
}

// Puts the newest handle first. One that is already listed must not be added again, as its next
// would then lead back into a loop.
void DiskLibAddHandleToList(DiskLibHandle handle) {
    const InitLock lock;
    handle->next = openHandles;
    openHandles = handle;
}

void DiskLibRemoveDiskHandle(DiskLibHandle handle) {
    const InitLock lock;
    // Walks the links rather than the handles, so the head needs no special case. With C, B, A
    // listed and B to be removed, place ends at C's next, which then gets A.
    for (DiskLibHandle* place = &openHandles; *place != nullptr; place = &(*place)->next) {
        if (*place == handle) {
            *place = handle->next;
            return;
        }
    }
    NOT_REACHED();
}

// Tells only null apart; the list isn't searched.
[[gnu::hot]] bool DiskLibHandleIsValid(DiskLibHandle handle) {
    return handle != nullptr;
}

// The lock exists only from the first DiskLib_Init to the last DiskLib_Exit.
void DiskLibShrinkLockAcquire() {
    MXUser_AcquireExclLock(shrinkLock);
}

void DiskLibShrinkLockRelease() {
    MXUser_ReleaseExclLock(shrinkLock);
}

bool DiskLib_RegisterPyxStats() {
    return false;
}

void DiskLib_UnregisterPyxStats() {}

void DiskLib_UpdatePyxStats(uint32_t, uint64_t, uint64_t) {}

int diskHandle_StatsLog(uint32_t, void (*)(const char* format, ...), ...) {
    return 0;
}
