#include "io/fileLock.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/fileLockInt.h"
#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "system/msgList.h"

namespace {

namespace fs = std::filesystem;

constexpr bool exclusive = false;
constexpr bool shared = true;
constexpr char otherHost[] = "uuid=somewhere-else";

// Takes the lock and gives it back with the object.
class Lock {
public:
    Lock(const std::string& path, bool readOnly, uint32_t maximumWaitMs = 0)
        : mToken(FileLock_Lock(path.c_str(), readOnly, maximumWaitMs, &error, nullptr)) {}
    ~Lock() {
        if (mToken != nullptr) {
            EXPECT_TRUE(FileLock_Unlock(mToken, &error, nullptr)) << strerror(error);
        }
    }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    int error = -1;

private:
    FileLockToken* mToken;
};

std::string ThisProcess() {
    return Owned<char>(FileLockGetExecutionID()).get();
}

// A member file's contents.
std::string Record(const std::string& text) {
    std::string record = text;
    record.resize(512);
    return record;
}

std::string Member(const std::string& host, const std::string& process, const std::string& rest) {
    return Record(host + " " + process + " " + rest);
}

// Runs in a process of its own and gives its exit status.
int InChild(const std::function<int()>& work) {
    const pid_t child = fork();
    if (child == 0) {
        _exit(work());
    }
    int status;
    waitpid(child, &status, 0);
    return status;
}

// The number of a process that has just ended.
std::string DeadProcess() {
    const pid_t child = fork();
    if (child == 0) {
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    return std::to_string(child);
}

TEST(FileLock, ReadersShareAndWritersDoNot) {
    const TempDir dir;
    const std::string path = dir / "disk";
    {
        const Lock first(path, shared);
        const Lock second(path, shared);
        EXPECT_EQ(first.error, 0);
        EXPECT_EQ(second.error, 0);
        EXPECT_EQ(Lock(path, exclusive).error, EAGAIN);
        EXPECT_TRUE(FileLock_IsLocked(path.c_str(), nullptr, nullptr));
        EXPECT_FALSE(FileLock_IsLocked((dir / "other").c_str(), nullptr, nullptr));
    }
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));

    int error;
    FileLockToken* token = FileLock_Lock(path.c_str(), exclusive, 0, &error, nullptr);
    ASSERT_NE(token, nullptr);
    EXPECT_EQ(Owned<char>(FileLock_TokenPathName(token)).get(), path);
    MsgList* messages = nullptr;
    EXPECT_EQ(FileLock_Lock(path.c_str(), shared, 0, &error, &messages), nullptr);
    EXPECT_EQ(error, EAGAIN);
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.fileLock.posix");
    MsgList_Free(messages);
    // Whoever waits gets the lock when it is free.
    std::thread waiter([&] { EXPECT_EQ(Lock(path, exclusive, FILELOCK_INFINITE_WAIT).error, 0); });
    while (std::distance(fs::directory_iterator(dir / "disk.lck"), {}) < 2) {
        std::this_thread::yield();
    }
    EXPECT_TRUE(FileLock_Unlock(token, nullptr, nullptr));
    waiter.join();
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));
    EXPECT_EQ(Lock(dir / "missing/disk", exclusive).error, ENOENT);
}

TEST(FileLock, MembersNameTheirOwner) {
    const TempDir dir;
    const std::string path = dir / "disk";
    const Lock lock(path, exclusive);
    const std::string folder = path + ".lck";
    EXPECT_EQ(fs::status(folder).permissions(), fs::perms::all);
    const fs::path member = fs::directory_iterator(folder)->path();
    EXPECT_TRUE(FileLockValidName(member.filename().c_str()));
    const std::string process = ThisProcess();
    const std::string startTime =
        process.substr(0, process.find('(')).substr(process.find('-') + 1);
    EXPECT_EQ(
        ReadFile(member),
        Member(FileLockGetMachineID(), process,
               "1 X " + startTime + " lc=" + std::to_string(Util_HashString(folder.c_str()))));
}

// All ways to name a file lead to the same lock, which stays when the process goes elsewhere.
TEST(FileLock, RelativePathsNameTheSameLock) {
    const TempDir dir;
    fs::create_directory(dir / "a");
    fs::create_directory_symlink("a", dir / "link");
    fs::current_path(dir / "a");
    {
        const Lock lock("disk", exclusive);
        EXPECT_EQ(lock.error, 0);
        for (const std::string& path : {dir / "a/disk", dir / "link/disk", std::string("./disk"),
                                        std::string("../link/disk")}) {
            EXPECT_EQ(Lock(path, exclusive).error, EAGAIN) << path;
        }
        fs::current_path("/");
    }
    EXPECT_FALSE(fs::exists(dir / "a/disk.lck"));
}

TEST(FileLock, WhatNobodyStandsForGoes) {
    const std::string host = FileLockGetMachineID();
    const std::string dead = DeadProcess();
    const std::string living = ThisProcess();
    const struct {
        const char* name;
        std::string contents;
    } cases[] = {
        {"M00001.lck", std::string(511, 'a')},
        {"M00002.lck", std::string(513, 'a')},
        {"M00003.lck", std::string(512, 'a')},
        {"M00004.lck", std::string(512, ' ')},
        {"M00005.lck", Member(otherHost, "1-1(a)", "1 Y 1")},
        {"M00006.lck", Member(otherHost, "1-1(a)", "one X 1")},
        {"M00007.lck", Member(otherHost, "1-1(a)", "1 X 1 lc=")},
        {"M00008.lck", Member(host, dead + "-1(a)", "1 X 1 lc=1")},
        {"M00009.lck", Member(host, dead, "1 X 1 lc=1")},
        {"M00010.lck", Member(host, std::to_string(getpid()) + "-1(a)", "1 X 1")},
        // This process locked it here and then moved the folder.
        {"M00011.lck", Member(host, living, "1 X 1 lc=1")},
        {"M1.lck", ""},
        {"notes", ""},
    };
    const LogCapture log;
    for (const auto& c : cases) {
        const TempDir dir;
        fs::create_directory(dir / "disk.lck");
        WriteFile(dir / "disk.lck/" + c.name, c.contents);
        EXPECT_EQ(Lock(dir / "disk", exclusive).error, 0) << c.name;
        EXPECT_FALSE(fs::exists(dir / "disk.lck")) << c.name;
    }
    const TempDir dir;
    fs::create_directories(dir / "disk.lck/M00002.lck");
    ASSERT_EQ(mkfifo((dir / "disk.lck/M00001.lck").c_str(), 0666), 0);
    EXPECT_EQ(Lock(dir / "disk", exclusive).error, 0);
    // Where a folder should be.
    WriteFile(dir / "disk.lck", "");
    EXPECT_EQ(Lock(dir / "disk", exclusive).error, 0);
}

TEST(FileLock, LivingOwnersAreRespected) {
    const std::string host = FileLockGetMachineID();
    const std::string process = ThisProcess();
    const std::string startTime =
        process.substr(0, process.find('(')).substr(process.find('-') + 1);
    const struct {
        std::string contents;
        int error;
    } cases[] = {
        {Member(otherHost, "1-1(a)", "1 X 1 lc=1"), EAGAIN},
        {Member(otherHost, "1-1(a)", "1 S 1"), EAGAIN},
        {Member(otherHost, process, "1 X 1 lc=1"), EAGAIN},
        {Member(host, std::to_string(getppid()) + "-0", "1 X 1 lc=1"), EAGAIN},
        {Member(host, "who-knows", "1 X 1"), EAGAIN},
        // Older members give the start time apart.
        {Member(host, std::to_string(getpid()), "1 X " + startTime + " lc=1"), EAGAIN},
        // The next number would be 0, and go first.
        {Member(otherHost, "1-1(a)", "4294967295 X 1"), EOVERFLOW},
    };
    const LogCapture log;
    for (const auto& c : cases) {
        const TempDir dir;
        fs::create_directory(dir / "disk.lck");
        WriteFile(dir / "disk.lck/M00001.lck", c.contents);
        EXPECT_EQ(Lock(dir / "disk", exclusive).error, c.error) << c.contents.c_str();
        // Nothing is left of the attempt, and nothing is lost.
        EXPECT_EQ(std::distance(fs::directory_iterator(dir / "disk.lck"), {}), 1);
        EXPECT_EQ(ReadFile(dir / "disk.lck/M00001.lck"), c.contents);
    }
}

TEST(FileLock, AKilledHoldersLockIsFree) {
    const TempDir dir;
    const std::string path = dir / "disk";
    const int status = InChild([&] {
        if (FileLock_Lock(path.c_str(), exclusive, 0, nullptr, nullptr) != nullptr) {
            kill(getpid(), SIGKILL);
        }
        return 1;
    });
    ASSERT_TRUE(WIFSIGNALED(status));
    EXPECT_TRUE(FileLock_IsLocked(path.c_str(), nullptr, nullptr));
    EXPECT_EQ(Lock(path, exclusive).error, 0);
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));
}

// Somebody who is choosing a number is waited for, but not for ever.
TEST(FileLock, MarkersAreWaitedFor) {
    const TempDir dir;
    const std::string member = Member(otherHost, "1-1(a)", "1 X 1");
    fs::create_directories(dir / "live.lck/D00001.lck");
    std::thread chooser([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        WriteFile(dir / "live.lck/M00001.lck", member);
        fs::remove(dir / "live.lck/D00001.lck");
    });
    EXPECT_EQ(Lock(dir / "live", exclusive).error, EAGAIN);
    chooser.join();

    fs::create_directories(dir / "dead.lck/D00001.lck");
    WriteFile(dir / "dead.lck/E00001.lck", "");
    WriteFile(dir / "dead.lck/M00001.lck", member);
    EXPECT_EQ(Lock(dir / "dead", exclusive).error, 0);
    EXPECT_FALSE(fs::exists(dir / "dead.lck"));
}

TEST(FileLock, FoldersThatCannotBeWrittenGrantSharedLocks) {
    const TempDir dir;
    fs::permissions(dir.path(), fs::perms(0755));
    EXPECT_EQ(InChild([&] {
                  const LogCapture log;
                  return setresuid(65534, 65534, 65534) == 0 &&
                                 Lock(dir / "disk", shared).error == 0 &&
                                 Lock(dir / "disk", exclusive).error == EACCES
                             ? 0
                             : 1;
              }),
              0);
}

// --- Contention

struct Contended {
    static constexpr int files = 2;
    std::atomic<int> holders[files];  // -1 for an exclusive one
    std::atomic<int> violations;
    std::atomic<int> granted;
};

void Contend(const TempDir& dir, Contended* state, uint32_t seed, int rounds) {
    std::minstd_rand random(seed);
    for (int i = 0; i < rounds; i++) {
        const int file = static_cast<int>(random() % Contended::files);
        const bool readOnly = random() % 4 == 0;
        const uint32_t waitMs = i % 50 == 0 ? 60000 : 0;
        const Lock lock(dir / std::to_string(file), readOnly, waitMs);
        if (lock.error == EAGAIN && waitMs == 0) {
            continue;
        }
        std::atomic<int>& holders = state->holders[file];
        const int before = readOnly ? holders.fetch_add(1) : holders.exchange(-1);
        if (lock.error != 0 || (readOnly ? before < 0 : before != 0)) {
            state->violations++;
        }
        state->granted++;
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        if (readOnly) {
            holders.fetch_sub(1);
        } else if (holders.exchange(0) != -1) {
            state->violations++;
        }
    }
}

TEST(FileLock, NeverHasTwoExclusiveHolders) {
    const TempDir dir;
    void* memory =
        mmap(nullptr, sizeof(Contended), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    auto* state = new (memory) Contended();
    constexpr int rounds = 1000;
    const pid_t child = fork();
    std::thread first(Contend, std::cref(dir), state, child == 0 ? 1 : 2, rounds);
    std::thread second(Contend, std::cref(dir), state, child == 0 ? 3 : 4, rounds);
    first.join();
    second.join();
    if (child == 0) {
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(state->violations, 0);
    EXPECT_GT(state->granted, rounds);
    EXPECT_TRUE(fs::is_empty(dir.path()));
    munmap(memory, sizeof(Contended));
}

}  // namespace
