// Taking a lock by its folder, where nothing but the file system joins the lockers.
//
// This is Lamport's bakery: everybody takes a number one higher than all numbers in the folder, and
// lets lower ones go first. A marker shows that somebody is choosing. It stands there before the
// members of others are read, and goes when the own member is complete: of two lockers at least one
// then sees the other's number.
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <tuple>
#include <vector>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "io/fileLock.h"
#include "io/fileLockInt.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"
#include "system/utilSleep.h"

namespace {

constexpr int tryAgain = -1;  // beside errno values

// How long to try to get into the folder, and how long a marker passes for that of somebody alive.
constexpr uint64_t progressMs = 8000;

uint64_t NowMs() {
    return Hostinfo_SystemTimerNS() / 1000000;
}

// --- Getting into the folder

// How the names of the entries begin.
constexpr char marker = 'D';
constexpr char unfinishedMember = 'E';
constexpr char member = 'M';

int EntryFailure(const char* step, const std::string& path, int error) {
    Warning("FILE: %s %s '%s': %s\n", "FileLockCreateEntryDirectory", step, path.c_str(),
            Err_Errno2String(error));
    return error;
}

// Everybody who may see the file may lock it, whatever the umask of the process that came first.
void OpenToAll(const std::string& folder) {
    const int descriptor =
        Posix_Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (descriptor != -1) {
        fchmod(descriptor, 0777);
        close(descriptor);
    }
}

// After a success the folder may be missing again: its last user removes it.
int EnsureFolder(const std::string& folder) {
    FileAttributeData attributes;
    int error = FileAttributes(folder.c_str(), &attributes);
    if (error == ENOENT) {
        error = FileCreateDirectory(folder.c_str(), 0777);
        if (error == 0) {
            OpenToAll(folder);
        }
        return error == 0 || error == EEXIST ? 0
                                             : EntryFailure("creation failure on", folder, error);
    }
    if (error != 0) {
        return EntryFailure("stat failure on", folder, error);
    }
    if (attributes.type == FileType::Directory) {
        return 0;
    }
    error = FileDeletion(folder.c_str(), false);
    if (error != 0 && error != ENOENT) {
        Warning("FILE: %s: an attempt to remove '%s' failed: %s\n", "FileLockCreateEntryDirectory",
                folder.c_str(), Err_Errno2String(error));
        return error;
    }
    Warning("FILE: %s: '%s' is not a directory. Removed.\n", "FileLockCreateEntryDirectory",
            folder.c_str());
    return 0;
}

// The entries of one locker, which have a number in common. What is left of them when the object
// goes is removed, unless the lock was granted. While the marker stands nobody else takes the
// number, and afterwards as long as the member does: whichever it is goes last.
class Entries {
public:
    explicit Entries(const std::string& folder) : mFolder(folder) {}
    ~Entries();
    Entries(const Entries&) = delete;
    Entries& operator=(const Entries&) = delete;

    // Puts up the marker.
    int Enter();
    // Puts up the member in its place.
    int Join(const FileLockValues& own);
    // Leaves the member to the caller.
    void Keep() {
        mState = State::Granted;
    }

    std::string Name(char kind) const {
        return kind + mNumber + fileLockSuffix;
    }
    std::string Path(char kind) const {
        return mFolder + "/" + Name(kind);
    }

private:
    enum class State { Outside, Choosing, Joined, Granted };

    int TryToEnter();

    const std::string& mFolder;
    std::string mNumber;
    State mState = State::Outside;
};

Entries::~Entries() {
    if (mState == State::Granted) {
        return;
    }
    if (mState != State::Outside) {
        FileDeletion(Path(member).c_str(), false);
    }
    if (mState == State::Choosing) {
        FileDeletion(Path(unfinishedMember).c_str(), false);
        FileRemoveDirectory(Path(marker).c_str());
    }
    FileRemoveDirectory(mFolder.c_str());  // unless others are in there
}

int Entries::TryToEnter() {
    int error = EnsureFolder(mFolder);
    if (error != 0) {
        return error;
    }
    char number[6];
    Str_Sprintf(number, sizeof number, "%05u", FileSimpleRandom() >> 8 & 0xFFFF);
    mNumber = number;
    error = FileCreateDirectory(Path(marker).c_str(), 0777);
    if (error != 0) {
        return error == EEXIST || error == ENOENT
                   ? tryAgain
                   : EntryFailure("creation failure on", Path(marker), error);
    }
    if (FileAttributes(Path(member).c_str(), nullptr) == ENOENT) {
        mState = State::Choosing;
        return 0;
    }
    error = FileRemoveDirectory(Path(marker).c_str());
    return error == 0 ? tryAgain : EntryFailure("unable to remove", Path(marker), error);
}

int Entries::Enter() {
    const uint64_t start = NowMs();
    do {
        const int error = TryToEnter();
        if (error != tryAgain) {
            return error;
        }
        Util_Usleep(1000);
    } while (NowMs() - start < progressMs);
    Warning("FILE: %s lack of progress on '%s'\n", "FileLockCreateEntryDirectory", mFolder.c_str());
    return EBUSY;
}

int Entries::Join(const FileLockValues& own) {
    int error = FileLockWriteMember(Path(unfinishedMember), own);
    if (error != 0) {
        return error;
    }
    error = File_Rename(Path(unfinishedMember).c_str(), Path(member).c_str());
    if (error != 0) {
        Warning("FILE: %s FileRename of '%s' to '%s' failed: %s\n", "FileLockCreateMemberFile",
                Path(unfinishedMember).c_str(), Path(member).c_str(), Err_Errno2String(error));
        return error;
    }
    // A missing marker is a failure: somebody took this locker for dead, and removed its member.
    error = FileRemoveDirectory(Path(marker).c_str());
    if (error == 0 || error == ENOENT) {
        mState = State::Joined;
    }
    return error;
}

// --- Reading the others

// The names in the folder that belong there. All others are removed.
int ListEntries(const std::string& folder, std::vector<std::string>* entries) {
    std::vector<Owned<char>> names;
    if (!FileReadNames(folder.c_str(), &names)) {
        Log("FILE: %s: Could not read the directory '%s': %d\n", "FileLockScanDirectory",
            folder.c_str(), errno);
        return EDOM;
    }
    for (const auto& name : names) {
        if (FileLockValidName(name.get())) {
            entries->emplace_back(name.get());
            continue;
        }
        Log("FILE: %s discarding %s from %s'; invalid file name.\n", "FileLockScanDirectory",
            name.get(), folder.c_str());
        const int error = FileLockRemoveEntry(folder + "/" + name.get());
        if (error != 0) {
            return error;
        }
    }
    return 0;
}

// Why nobody stands for the member any more; empty when somebody does.
std::string Staleness(const FileLockValues& other, const FileLockValues& own) {
    if (!FileLockMachineIDMatch(own.machineID.c_str(), other.machineID.c_str())) {
        return "";
    }
    if (!FileLockValidExecutionID(other.executionID.c_str())) {
        return "invalid executionID " + other.executionID + ".";
    }
    const bool moved = other.executionID == own.executionID && !other.locationChecksum.empty() &&
                       other.locationChecksum != own.locationChecksum;
    return moved ? "lock file has been moved." : "";
}

// Reads the member of somebody else. A stale one is removed, and gives ENOENT like one that is
// gone.
int ReadOther(const std::string& folder, const std::string& name, const FileLockValues& own,
              FileLockValues* other) {
    int error = FileLockMemberValues(folder, name.c_str(), other);
    if (error != 0) {
        return error;
    }
    const std::string reason = Staleness(*other, own);
    if (reason.empty()) {
        return 0;
    }
    Log("FILE: %s discarding %s from %s': %s\n", "FileLockScanDirectory", name.c_str(),
        folder.c_str(), reason.c_str());
    error = FileLockRemoveEntry(folder + "/" + name);
    return error == 0 ? ENOENT : error;
}

int ReadOthers(const std::string& folder, const FileLockValues& own,
               std::vector<FileLockValues>* others) {
    std::vector<std::string> entries;
    const int listError = ListEntries(folder, &entries);
    if (listError != 0) {
        return listError;
    }
    for (const std::string& name : entries) {
        if (name[0] != member || name == own.memberName) {
            continue;
        }
        FileLockValues other;
        const int error = ReadOther(folder, name, own, &other);
        if (error == 0) {
            others->push_back(std::move(other));
        } else if (error != ENOENT) {
            return error;
        }
    }
    return 0;
}

int ChooseNumber(const std::string& folder, FileLockValues* own) {
    std::vector<FileLockValues> others;
    const int error = ReadOthers(folder, *own, &others);
    if (error != 0) {
        return error;
    }
    uint32_t highest = 0;
    for (const FileLockValues& other : others) {
        highest = std::max(highest, other.number);
    }
    own->number = highest + 1;
    return own->number == 0 ? EOVERFLOW : 0;
}

// --- Waiting for the others

// Somebody died, or hangs, while choosing a number. If it goes on after all, it misses its marker.
int RemoveAbandoned(const std::string& folder, const std::string& markerName) {
    Log("FILE: %s discarding %s data from '%s'.\n", "FileLockScanner", markerName.c_str(),
        folder.c_str());
    const int error = FileRemoveDirectory((folder + "/" + markerName).c_str());
    if (error == ENOENT) {
        return 0;  // its member is complete
    }
    if (error != 0) {
        return error;
    }
    const std::string rest = markerName.substr(1);
    const int memberError = FileLockRemoveEntry(folder + "/" + member + rest);
    const int unfinishedError = FileLockRemoveEntry(folder + "/" + unfinishedMember + rest);
    return memberError != 0 ? memberError : unfinishedError;
}

// Returns when all who were choosing a number have chosen. Whoever comes later sees the own number.
int WaitForMarkers(const std::string& folder) {
    std::vector<std::string> markers;
    const int error = ListEntries(folder, &markers);
    if (error != 0) {
        return error;
    }
    std::erase_if(markers, [](const std::string& name) { return name[0] != marker; });
    constexpr uint64_t longestPauseMs = 200;
    uint64_t pauseMs = 1;
    uint64_t waitedMs = 0;
    while (!markers.empty() && waitedMs <= progressMs) {
        Util_Usleep(static_cast<int64_t>(pauseMs * 1000));
        waitedMs += pauseMs;
        pauseMs = std::min(2 * pauseMs, longestPauseMs);
        std::erase_if(markers, [&](const std::string& name) {
            return FileAttributes((folder + "/" + name).c_str(), nullptr) == ENOENT;
        });
    }
    for (const std::string& name : markers) {
        const int abandonedError = RemoveAbandoned(folder, name);
        if (abandonedError != 0) {
            return abandonedError;
        }
    }
    return 0;
}

bool HasToWait(const FileLockValues& own, const FileLockValues& other) {
    return (own.exclusive || other.exclusive) &&
           std::tie(other.number, other.memberName) < std::tie(own.number, own.memberName);
}

int WaitForMember(const std::string& folder, const FileLockValues& own, const FileLockValues& other,
                  const FileLockPatience& patience) {
    while (patience.Pause()) {
        FileLockValues now;
        const int error = ReadOther(folder, other.memberName, own, &now);
        // Under another number it is that of somebody new, who waits for us.
        if (error == ENOENT || (error == 0 && now.number != other.number)) {
            return 0;
        }
        if (error != 0) {
            return error;
        }
    }
    if (!patience.triesOnce()) {
        const bool local = FileLockMachineIDMatch(own.machineID.c_str(), other.machineID.c_str());
        Log("FILE: %s timeout on '%s' due to %s '%s'\n", "FileLockWaitForPossession",
            (folder + "/" + other.memberName).c_str(),
            local ? "a local process" : "another machine",
            (local ? other.executionID : other.machineID).c_str());
    }
    return EAGAIN;
}

int WaitForOthers(const std::string& folder, const FileLockValues& own,
                  const FileLockPatience& patience) {
    int error = WaitForMarkers(folder);
    if (error != 0) {
        return error;
    }
    // Read after the last marker has gone: one listing could miss both it and its member.
    std::vector<FileLockValues> others;
    error = ReadOthers(folder, own, &others);
    for (size_t i = 0; i < others.size() && error == 0; i++) {
        if (HasToWait(own, others[i])) {
            error = WaitForMember(folder, own, others[i], patience);
        }
    }
    return error;
}

}  // namespace

FileLockPatience::FileLockPatience(uint32_t maximumMs) : mStartMs(NowMs()), mMaximumMs(maximumMs) {}

bool FileLockPatience::Pause() const {
    const uint64_t elapsedMs = NowMs() - mStartMs;
    if (mMaximumMs != FILELOCK_INFINITE_WAIT && elapsedMs >= mMaximumMs) {
        return false;
    }
    if (elapsedMs <= 2000) {
        FileSleeper(50, 100);
    } else if (elapsedMs >= 20000) {
        FileSleeper(1000, 2000);
    } else {
        FileSleeper(elapsedMs / 20, elapsedMs / 10);
    }
    return true;
}

int FileLockJoin(const std::string& lockFolder, bool exclusive, uint32_t maximumWaitMs,
                 std::string* memberPath) {
    const FileLockPatience patience(maximumWaitMs);
    FileLockValues own = {
        .machineID = FileLockGetMachineID(),
        .executionID = Owned<char>(FileLockGetExecutionID()).get(),
        .locationChecksum = std::to_string(Util_HashString(lockFolder.c_str())),
        .memberName = "",
        .exclusive = exclusive,
    };
    Entries entries(lockFolder);
    int error = entries.Enter();
    if (error == ENOSPC) {  // what the dead have left takes room, and may pass for a lock
        std::vector<FileLockValues> others;
        ReadOthers(lockFolder, own, &others);
        error = entries.Enter();
    }
    if ((error == EROFS || error == EACCES) && !exclusive) {
        Warning("FILE: %s implicit %s lock succeeded on '%s'.\n", "FileLockIntrinsicPortable", "S",
                lockFolder.c_str());
        memberPath->clear();
        return 0;
    }
    if (error != 0) {
        return error;
    }
    own.memberName = entries.Name(member);
    error = ChooseNumber(lockFolder, &own);
    if (error == 0) {
        error = entries.Join(own);
    }
    if (error == 0) {
        error = WaitForOthers(lockFolder, own, patience);
    }
    if (error == 0) {
        entries.Keep();
        *memberPath = entries.Path(member);
    }
    return error;
}
