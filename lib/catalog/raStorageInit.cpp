// Storage of the catalog: its start, and its health.
#include "catalog/raStorageInt.h"
#include "catalog/traceInt.h"
#include "io/file.h"

namespace HrbLib {

namespace {

constexpr std::chrono::seconds clockHold(2);
// Five times clockHold, so that a waiter outlasts a host that died with the lock: its file may be
// removed after 2 s, long before the 10 s are over.
constexpr std::chrono::seconds clockTimeout(10);

constexpr char unhealthyEvent[] = "com.quellixer.problem.catalog.unhealthy";

}  // namespace

// Members are initialised in the order in which the header declares them, not in the order written
// here. mRoot has to ask the member mObj, because the parameter obj has been moved from by then,
// and the logger, the clock and the health rely on mRoot and mFs being set before them.
RAStorage::RAStorage(std::shared_ptr<IObj> obj, EventLogger eventLogger, std::shared_ptr<FS> fs)
    : mObj(std::move(obj)),
      mRoot(mObj->GetRootDirectory()),
      mEventLogger(eventLogger),
      mFs(std::move(fs)),
      mLogger(std::make_shared<Logger>("rastorage", mRoot, "catalog", Logger::kSysLog)),
      mVClock(mFs),
      mHealth(mRoot, "catalog-health.txt") {
    mVClock.Attach(Folder("vclock"), std::make_shared<Logger>("vclock", mLogger));
}

ECode RAStorage::Init(EInitFeedback& feedback) {
    if (!mObj->SupportsLocks()) {
        tse::SetError(ECode::BadEnvironment, "The FS does not support needed locks");
        return ECode::BadEnvironment;
    }
    // Held to the end, so that a LoadAgain from another thread waits until the start is complete.
    // The steps build on each other: the clock's lock lies in a folder that PrepareFolders makes,
    // and Load reads the clock.
    const std::lock_guard load(mLoadMutex);
    ECode result = PrepareFolders(feedback);
    if (result == ECode::Success) {
        result = PrepareClock(0);
    }
    if (result == ECode::Success) {
        result = Load();
    }
    if (result != ECode::Success) {
        return result;
    }
    // A catalog that was only half deleted may have lost its clock.
    uint32_t known = 0;
    size_t numActive = 0;
    {
        const std::lock_guard lock(mShardMutex);
        known = mShards.LastKnownPts();
        numActive = mShards.NumActive();
    }
    // When the files know of stamp 57 but the clock says 40, it is raised to 57 before anything
    // new is written. Otherwise new changes would get stamps that are already in use.
    result = PrepareClock(known);
    if (result == ECode::Success && numActive == 0) {
        std::shared_ptr<FSFile> created;
        result = CreateNewShard(nullptr, created);
    }
    uint32_t clock = 0;
    if (result == ECode::Success) {
        // Read only after a shard may have been created, so that ReadShards lists the folder again
        // and takes that shard in as well.
        result = mVClock.Current(clock);
    }
    if (result == ECode::Success) {
        result = ReadShards(clock, true);
    }
    if (result != ECode::Success || SelectMigrationTidy() != 1) {
        return result;
    }
    // Set before the tidy is made, so it holds even if that fails. Storage that was created just
    // now stays kNewStorage.
    feedback = feedback == kExistingStorage ? kFirstTidyGenerated : feedback;
    result = GenerateTidy(1);
    if (result == ECode::Success) {
        result = SwitchTidy(1);
    }
    if (SetHealthStatus(1, result) == ECode::InvalidArgument) {
        tse::IgnoreError();  // another host has gone further
        return ECode::Success;
    }
    return result;
}

ECode RAStorage::PrepareFolders(EInitFeedback& feedback) {
    ECode result = mObj->Ensure();
    if (result != ECode::Success) {
        return result;
    }
    // Must be asked before the loop below creates the folder, or new storage would pass for
    // existing storage.
    feedback = File_Exists(Folder("shard").c_str()) ? kExistingStorage : kNewStorage;
    mLogger->LogMessage(__func__, __LINE__, Logger::kInfo, "Initializing catalog");
    CATALOG_TRACE("Initializing catalog");
    result = mFs->EnsureDirectory(Folder("tidy"));
    std::vector<std::string> versions;
    if (result == ECode::Success) {
        result = mFs->List(FS::kNameOnly, Folder("tidy"), "", versions);
    }
    if (result != ECode::Success) {
        return result;
    }
    // A lone entry "v1" gives 1, and an empty folder gives 0, which passes. With several entries
    // no single version can be told, so they are refused like one that is too new.
    const uint32_t version = versions.size() == 1 ? DecimalOf(versions[0].substr(1)) : 0;
    if (versions.size() > 1 || version > tidyVersion) {
        tse::SetError(ECode::BadVersion, "hrb version mismatch");
        if (versions.size() > 1) {
            tse::gErr->message << ": mTidyVersion = " << tidyVersion;
        } else {
            tse::gErr->message << ": ver = " << version;
        }
        return ECode::BadVersion;
    }
    for (const std::string& folder :
         {Folder("tidy/v") + std::to_string(tidyVersion), Folder("shard"), Folder("mutex")}) {
        result = mFs->EnsureDirectory(folder);
        if (result != ECode::Success) {
            return result;
        }
    }
    return ECode::Success;
}

// One host at a time makes or mends the clock.
ECode RAStorage::PrepareClock(uint32_t atLeast) {
    uint32_t clock = 0;
    // With 0 the lock is taken in any case and Init runs. Otherwise a look without the lock comes
    // first: for 57, a clock at 60 is enough, while one at 40 leads on to Raise(57). The mutex is
    // given back by its destructor, after that call has returned.
    if (atLeast > 0) {
        const ECode result = mVClock.Current(clock);
        if (result != ECode::Success || clock >= atLeast) {
            return result;
        }
    }
    OptimisticFileMutex mutex(Folder("mutex"), "vclock", mFs);
    const ECode result = mutex.Lock(clockHold, clockTimeout);
    if (result != ECode::Success) {
        return tse::Modified(result, ECode::Fs);
    }
    return atLeast > 0 ? mVClock.Raise(atLeast) : mVClock.Init();
}

ECode RAStorage::Load() {
    std::shared_ptr<const Tidy> tidy;
    ECode result = OpenNewestTidy(tidy);
    if (result != ECode::Success) {
        return SetHealthStatus(0, result);
    }
    {
        // View and ReadAppendedItems compare mGeneration under one of these two locks. Holding
        // both here lets them see either the old state or the new one, and the raised counter
        // tells them that what they read earlier no longer counts.
        const std::unique_lock lock(mTidyMutex);
        const std::lock_guard shardLock(mShardMutex);
        mGeneration++;
        mTidyIndex = tidy->Index();
        mTidy = tidy;
        mShards.Clear();
        mShards.SetTidy(mTidyIndex);
        mCache.Clear();
        if (mTidyIndex != 0) {
            mCache.PutBackReplay();  // nobody has been told of its records yet
        }
    }
    if (tidy->Index() != 0) {
        SetHealthStatus(tidy->Index(), ECode::Success);
    }
    uint32_t clock = 0;
    result = mVClock.Current(clock);
    return result == ECode::Success ? ReadShards(clock, true) : result;
}

ECode RAStorage::LoadAgain(uint64_t generation) {
    const std::lock_guard lock(mLoadMutex);
    // Two threads may both fail at generation 4. The first loads and makes it 5; the second, which
    // waited for the lock, finds 5 and has nothing left to do.
    return generation == mGeneration ? Load() : ECode::Success;
}

ECode RAStorage::Reset() {
    if (!mObj->SupportsLocks()) {
        tse::SetError(ECode::BadEnvironment, "The FS does not support needed locks");
        return ECode::BadEnvironment;
    }
    ECode result;
    {
        // Released before Init, because Load takes the same lock exclusively and would wait for
        // itself.
        const std::unique_lock lock(mTidyMutex);
        result = mObj->Clear();
    }
    if (result != ECode::Success) {
        return result;
    }
    CATALOG_TRACE("Resetting");
    EInitFeedback feedback;
    return Init(feedback);
}

ECode RAStorage::SetHealthStatus(uint32_t index, ECode result) {
    const std::string name = std::to_string(index);
    if (result == ECode::Success) {
        mLogger->LogMessage(__func__, __LINE__, Logger::kInfo,
                            "Catalog health is set: healthy " + name);
        const std::unique_lock lock(mHealthMutex);
        mHealth.SetHealthStatus(name, "healthy", "");
        return result;
    }
    const std::string reason = CodeName(result);
    // Too early or too late for a tidy: that says nothing about the catalog.
    const bool skipped = result == ECode::InvalidArgument;
    const std::string message = std::string("Catalog health is ") + (skipped ? "skipped" : "set") +
                                ": unhealthy " + reason + ' ' + name;
    mLogger->LogMessage(__func__, __LINE__, skipped ? Logger::kInfo : Logger::kWarning, message);
    if (!skipped) {
        const std::unique_lock lock(mHealthMutex);
        std::string ignored;
        std::string status;
        // The event marks the change to unhealthy: it is sent when no status can be read or the
        // last one was healthy. A second failure in a row only rewrites the status.
        if (mEventLogger != nullptr &&
            (!mHealth.GetHealthStatus(ignored, ignored, ignored, status, ignored) ||
             status == "healthy")) {
            mEventLogger(unhealthyEvent, mRoot);
        }
        mHealth.SetHealthStatus(name, "unhealthy", reason);
    }
    tse::AddErrorContext(message.c_str());
    return result;
}

bool RAStorage::GetHealthStatus(std::string& time, std::string& host, std::string& name,
                                std::string& status, std::string& reason) {
    const std::shared_lock lock(mHealthMutex);
    return mHealth.GetHealthStatus(time, host, name, status, reason);
}

}  // namespace HrbLib
