// What the files of the lock-file module share.
//
// The lock on /a/b is the folder /a/b.lck. Everybody who holds or wants the lock has a member file
// "M12345.lck" in there, which names its owner and a number; while the number is being chosen there
// is also a folder "D12345.lck", and the member is still called "E12345.lck". A lower number goes
// first. On the hypervisor's host type /a/b.lck is a file instead, which the kernel locks.
#pragma once

#include <cstdint>
#include <string>

struct MsgList;

constexpr char fileLockSuffix[] = ".lck";

// A member file's contents.
struct FileLockValues {
    std::string machineID;
    std::string executionID;
    std::string locationChecksum;  // of the lock folder's path; empty in old members
    std::string memberName;
    uint32_t number;
    bool exclusive;
};

// Measures the time that a caller is ready to wait.
class FileLockPatience {
public:
    explicit FileLockPatience(uint32_t maximumMs);
    // Sleeps for a while, longer the longer it has taken. FALSE at once when the time is up.
    bool Pause() const;
    bool triesOnce() const {
        return mMaximumMs == 0;
    }

private:
    uint64_t mStartMs;
    uint32_t mMaximumMs;
};

extern "C" {

// The identity of this host; the text belongs to the process.
const char* FileLockGetMachineID();
// Whether `otherID`, from a member, names this host, whose identity is `hostID`.
bool FileLockMachineIDMatch(const char* hostID, const char* otherID);
// The identity of the calling process, as a new text.
char* FileLockGetExecutionID();
// FALSE when the process of this host is known to be gone; another one may have its number now.
bool FileLockValidExecutionID(const char* executionID);

// Whether the name can stand in a lock folder.
bool FileLockValidName(const char* name);
}

// All of these return 0 or an errno value.

// Reads a member. One that can't be a member is removed, and gives ENOENT like one that is gone.
int FileLockMemberValues(const std::string& lockFolder, const char* name, FileLockValues* values);
// Writes the own member in the form in which it is read.
int FileLockWriteMember(const std::string& path, const FileLockValues& values);
// Removes a file, a link or an empty folder. A missing one is a success.
int FileLockRemoveEntry(const std::string& path);

// Takes the lock that the folder stands for, and gives the path of the own member. That is empty
// for a shared lock where nothing can be written, which needs no member.
int FileLockJoin(const std::string& lockFolder, bool exclusive, uint32_t maximumWaitMs,
                 std::string* memberPath);

// Hands an errno value to the caller of an exported function; TRUE for 0.
bool FileLockReport(int error, int* errorOut, MsgList** messages);
