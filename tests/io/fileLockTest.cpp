#include "io/fileLock.h"

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/base64.h"
#include "base/owned.h"
#include "base/util.h"
#include "io/fileLockInt.h"
#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "system/hostinfo.h"
#include "system/msgList.h"

static std::atomic<int> namesAsked;

// In place of the system's: what it does may take long.
int gethostbyname_r(const char* name, hostent* entry, char* buffer, size_t size, hostent** found,
                    int* error) {
    namesAsked++;
    static const auto next =
        reinterpret_cast<decltype(&gethostbyname_r)>(dlsym(RTLD_NEXT, "gethostbyname_r"));
    return next(name, entry, buffer, size, found, error);
}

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
    fs::permissions(dir.path(), fs::perms(0555));
    EXPECT_EQ(InChild([&] {
                  const LogCapture log;
                  return (geteuid() != 0 || setresuid(65534, 65534, 65534) == 0) &&
                                 Lock(dir / "disk", shared).error == 0 &&
                                 Lock(dir / "disk", exclusive).error == EACCES
                             ? 0
                             : 1;
              }),
              0);
}

// --- Owners

// Older members have this in place of a UUID.
std::string OldMachineID(uint32_t nameHash, uint64_t hardware) {
    std::string bytes(reinterpret_cast<const char*>(&nameHash), sizeof nameHash);
    bytes.append(reinterpret_cast<const char*>(&hardware), sizeof hardware);
    char* text;
    Base64_EasyEncode(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), &text);
    std::string id = Owned<char>(text).get();
    std::replace(id.begin(), id.end(), '/', '-');
    return id;
}

TEST(FileLockOwner, HostsAreRecognised) {
    uint32_t nameHash;
    uint64_t hardware;
    Hostinfo_MachineID(&nameHash, &hardware);
    const std::string old = OldMachineID(nameHash, hardware);
    const LogCapture log;
    const struct {
        std::string host;
        std::string other;
        bool match;
    } cases[] = {
        {"uuid=1", "uuid=1", true},
        {"uuid=1", "uuid=12", false},
        {"uuid=1", old, true},
        // The hardware stays when the name changes. Hosts without any aren't all the same.
        {"uuid=1", OldMachineID(nameHash + 1, hardware), hardware != 0},
        {"uuid=1", OldMachineID(nameHash, hardware + 1), false},
        {"uuid=1", "AAAA", false},
        {"uuid=1", "no*base64", false},
        {old, old, true},
        {old, "uuid=1", false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FileLockMachineIDMatch(c.host.c_str(), c.other.c_str()), c.match)
            << c.host << " " << c.other;
    }
}

TEST(FileLockOwner, NoNameServerIsAskedForTheHost) {
    uint64_t hardware;
    Hostinfo_MachineID(nullptr, &hardware);
    if (hardware == 0) {
        GTEST_SKIP() << "known by its name alone";
    }
    const int before = namesAsked;
    EXPECT_NE(*FileLockGetMachineID(), '\0');
    EXPECT_EQ(namesAsked, before);
}

TEST(FileLockOwner, CommandsHaveNoBlanks) {
    EXPECT_EQ(InChild([] {
                  prctl(PR_SET_NAME, "my (odd) prog");
                  const std::string process = ThisProcess();
                  return process.ends_with("(my_(odd)_prog)") &&
                                 FileLockValidExecutionID(process.c_str())
                             ? 0
                             : 1;
              }),
              0);
}

// --- Cleaning up

TEST(FileLock, ATakeoverEndsTheLocksOfOtherHosts) {
    const TempDir dir;
    const std::string third = Member("uuid=third", "1-1(a)", "1 S 1");
    const auto reset = [&] {
        for (const char* name : {"disk", "snapshot", "other"}) {
            fs::create_directory(dir / (name + std::string(".lck")));
            WriteFile(dir / (name + std::string(".lck/M00001.lck")),
                      Member(otherHost, "1-1(a)", "1 X 1"));
        }
        WriteFile(dir / "other.lck/M00002.lck", third);
        WriteFile(dir / "disk.lck/M00003.lck",
                  Member(FileLockGetMachineID(), DeadProcess() + "-1(a)", "1 S 1"));
    };
    reset();
    int error = -1;
    EXPECT_TRUE(FileLock_CleanupVM((dir / "disk").c_str(), &error, nullptr));
    EXPECT_EQ(error, 0);
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));
    EXPECT_FALSE(fs::exists(dir / "snapshot.lck"));
    EXPECT_FALSE(fs::exists(dir / "other.lck/M00001.lck"));
    EXPECT_EQ(ReadFile(dir / "other.lck/M00002.lck"), third);

    // Not while a process of this host holds the file.
    reset();
    WriteFile(dir / "disk.lck/M00004.lck", Member(FileLockGetMachineID(), ThisProcess(), "1 S 1"));
    EXPECT_FALSE(FileLock_CleanupVM((dir / "disk").c_str(), &error, nullptr));
    EXPECT_EQ(error, EBUSY);
    EXPECT_TRUE(fs::exists(dir / "disk.lck/M00001.lck"));
    EXPECT_TRUE(fs::exists(dir / "snapshot.lck/M00001.lck"));

    EXPECT_TRUE(FileLock_Remove((dir / "disk").c_str(), &error, nullptr));
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));
    EXPECT_TRUE(FileLock_Remove((dir / "disk").c_str(), &error, nullptr));
    EXPECT_TRUE(FileLock_CleanupVM((dir / "disk").c_str(), &error, nullptr));

    // The hypervisor's locks are files, and a path may be relative.
    fs::current_path(dir.path());
    WriteFile("disk.lck", "");
    WriteFile("second.lck", "");
    EXPECT_TRUE(FileLock_CleanupVM("disk", &error, nullptr));
    EXPECT_FALSE(fs::exists("disk.lck") || fs::exists("second.lck"));
    EXPECT_TRUE(fs::exists("snapshot.lck"));
    fs::current_path("/");
}

// --- The hypervisor's locks

// The simulated kernel grants its locks by those of Linux.
int OpenLocked(const char* path, int flags, uint32_t lock, mode_t mode) {
    const int descriptor = open(path, flags, mode);
    if (descriptor == -1 || lock == 0) {
        return descriptor;
    }
    const bool writes = (flags & O_ACCMODE) != O_RDONLY;
    if (flock(descriptor, (writes ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0) {
        return descriptor;
    }
    close(descriptor);
    errno = EBUSY;
    return -1;
}

TEST(FileLock, TheKernelLocksAFile) {
    const KernelInterface kernel = {.Open = OpenLocked};
    const HypervisorHost host(&kernel);
    const TempDir dir;
    const std::string path = dir / "disk";
    int error;
    EXPECT_FALSE(FileLock_IsLocked(path.c_str(), &error, nullptr));
    EXPECT_EQ(error, 0);
    {
        const Lock first(path, shared);
        const Lock second(path, shared);
        EXPECT_EQ(second.error, 0);
        EXPECT_TRUE(fs::is_regular_file(dir / "disk.lck"));
        EXPECT_TRUE(FileLock_IsLocked(path.c_str(), nullptr, nullptr));
        EXPECT_EQ(Lock(path, exclusive).error, EAGAIN);
        EXPECT_EQ(Lock(path, exclusive, 10).error, EAGAIN);
    }
    EXPECT_FALSE(fs::exists(dir / "disk.lck"));
    EXPECT_EQ(Lock(dir / "missing/disk", exclusive).error, ENOENT);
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
