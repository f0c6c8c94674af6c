// Several hosts on one catalog: processes that add, change, remove and tidy at random.
#include <errno.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <random>
#include <thread>

#include "catalogFixture.h"

namespace {

using HrbLib::RAStorage;
using std::chrono::milliseconds;

constexpr size_t numHosts = 4;
constexpr uint64_t keysOfEach = 25;

// What a host says it has stored, for others to see after its end.
struct Said {
    std::atomic<uint32_t> done;                           // steps that ended
    // Goes up before the change and back to 0 after its value is noted, so if a host is killed in
    // between, the key in doubt stays named here. Key 0 is written as 1.
    std::atomic<uint32_t> busyKey;                        // that a change is under way for, plus 1
    std::array<std::atomic<uint32_t>, keysOfEach> value;  // 0: there is none
    std::atomic<uint32_t> failures;
};

// Forked hosts report through one mapping that is made before the first fork. What a host wrote
// there outlives its SIGKILL, and the next process with the same index carries on from it.
class HostsTest : public CatalogTest {
protected:
    HostsTest() {
        // MAP_SHARED lets the parent see what its children write; a private mapping would give
        // each process its own copy. Anonymous memory starts as zeros, which here means no steps,
        // no busy key and no values.
        void* const memory = mmap(nullptr, sizeof(Said) * numHosts, PROT_READ | PROT_WRITE,
                                  MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        mSaid = static_cast<Said*>(memory);
    }
    ~HostsTest() override {
        munmap(mSaid, sizeof(Said) * numHosts);
    }

    // Returns in the parent only. The child leaves by _exit, so it neither goes on with the test
    // body nor runs destructors that belong to the parent.
    pid_t Start(size_t host, uint32_t seed) {
        const pid_t process = fork();
        if (process == 0) {
            // Live loops without end, so the kernel has to kill the child should the parent die
            // first.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            Live(host, seed);
            _exit(0);
        }
        return process;
    }

    // Counts in shared memory, since a failed expectation in a child would be noted only in the
    // child's copy of the test's state.
    void Fail(Said& said, const char* what) {
        said.failures++;
        fprintf(stderr, "%s: %s\n", what, Reason().c_str());
        tse::IgnoreError();
    }

    void Live(size_t host, uint32_t seed) {
        Said& said = mSaid[host];
        std::mt19937 random(seed);
        auto storage = Make();
        RAStorage::EInitFeedback feedback;
        if (storage->Init(feedback) != ECode::Success) {
            Fail(said, "init");
            return;
        }
        for (;;) {
            // A key left busy by a killed predecessor or a failed change comes first: busyKey 8
            // leads back to number 7. Its stored value is then adopted before another key can
            // become busy.
            const uint64_t number = said.busyKey != 0 ? said.busyKey - 1 : random() % keysOfEach;
            const HrbLib::CatalogKey key = KeyOf(host * keysOfEach + number);
            const uint32_t next = 1 + random() % 1000000;
            std::atomic<uint32_t>& value = said.value[number];
            uint32_t pts = 0;
            ECode result = ECode::Success;
            if (random() % 40 == 0) {
                const uint32_t index = storage->SelectMigrationTidy();
                result = index != 0 ? storage->MigrateTidy(index) : ECode::Success;
                if (result != ECode::Success && result != ECode::InvalidArgument) {
                    Fail(said, "tidy");
                }
                tse::IgnoreError();
                continue;
            }
            // Nobody else changes this key.
            HrbLib::Proto::StorageData record;
            result = storage->Get(key, record);
            const uint32_t stored =
                result == ECode::Success ? static_cast<uint32_t>(std::stoul(record.path())) : 0;
            // A difference is allowed only for the busy key. If its value was 5 and a change to 9
            // was cut off, the storage may hold either.
            if ((result != ECode::Success && result != ECode::NotFound) ||
                (stored != value && said.busyKey != number + 1)) {
                fprintf(stderr, "%u in place of %u\n", stored, value.load());
                Fail(said, "get");
            }
            tse::IgnoreError();
            value = stored;
            // Must come before the change. If a host were killed after an unannounced change, its
            // successor would take the new value for an error.
            said.busyKey = static_cast<uint32_t>(number + 1);
            uint32_t after = next;
            if (stored == 0) {
                result = storage->Add(key, RecordOf(std::to_string(next)), pts);
            } else if (random() % 3 == 0) {
                result = storage->Remove(key, ::Proto::kShardActionRemove, pts);
                after = 0;
            } else {
                result = SetPath(*storage, key, std::to_string(next));
            }
            if (result == ECode::Success) {
                // The value goes first. Were busyKey cleared before it, a kill between the two
                // lines would leave an old value that counts as certain.
                value = after;
                said.busyKey = 0;
                said.done++;
            } else {
                Fail(said, "change");
            }
        }
    }

    Said* mSaid;
};

TEST_F(HostsTest, AgreeThoughSomeAreStoppedOrDie) {
    std::mt19937 random(11);
    std::array<pid_t, numHosts> hosts;
    for (size_t i = 0; i < numHosts; i++) {
        hosts[i] = Start(i, static_cast<uint32_t>(i));
    }
    const char* const seconds = getenv("CATALOG_TEST_SECONDS");
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::seconds(seconds != nullptr ? atoi(seconds) : 3);
    while (std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(milliseconds(50 + random() % 200));
        const size_t i = random() % numHosts;
        if (random() % 2 == 0) {
            kill(hosts[i], SIGSTOP);
            std::this_thread::sleep_for(milliseconds(random() % 300));
            kill(hosts[i], SIGCONT);
        } else {
            kill(hosts[i], SIGKILL);
            // Waits until the old process is gone, so that two never write to the same Said.
            waitpid(hosts[i], nullptr, 0);
            hosts[i] = Start(i, static_cast<uint32_t>(random()));
        }
    }
    // On a busy machine some haven't come to it yet.
    for (int wait = 0; wait < 600; wait++) {
        if (std::all_of(mSaid, mSaid + numHosts, [](const Said& said) { return said.done > 0; })) {
            break;
        }
        std::this_thread::sleep_for(milliseconds(50));
    }
    for (const pid_t host : hosts) {
        kill(host, SIGKILL);
        waitpid(host, nullptr, 0);
    }

    const auto storage = Open();
    const auto again = Open();
    size_t expected = 0;
    size_t unknown = 0;
    for (size_t i = 0; i < numHosts; i++) {
        EXPECT_EQ(mSaid[i].failures, 0);
        EXPECT_GT(mSaid[i].done, 0);
        for (uint64_t number = 0; number < keysOfEach; number++) {
            const std::string path = PathOf(*storage, i * keysOfEach + number);
            // Both storages must agree even on keys in doubt, where either outcome is right.
            EXPECT_EQ(PathOf(*again, i * keysOfEach + number), path);
            if (mSaid[i].busyKey == number + 1) {  // its change may have come through
                unknown++;
                expected += !path.empty();
                continue;
            }
            const uint32_t value = mSaid[i].value[number];
            EXPECT_EQ(path, value == 0 ? "" : std::to_string(value));
            expected += value != 0;
        }
    }
    // A host has one busyKey, so at most one of its keys is in doubt.
    EXPECT_LE(unknown, numHosts);
    // A killed host may have drawn a stamp that it never wrote, and such a gap holds back what is
    // safe to list. As in ListsPastAChangeThatNeverCame, Sync gets past it after about a second.
    std::this_thread::sleep_for(milliseconds(1100));
    storage->Sync();
    EXPECT_EQ(NumListed(*storage), expected);
}

// Nothing that such hosts store lasts, but none of them may hang or leave a catalog that can't be
// used.
TEST_F(HostsTest, GoOnThoughSomeResetTheCatalog) {
    std::vector<pid_t> hosts;
    for (uint32_t i = 0; i < numHosts; i++) {
        hosts.push_back(fork());
        if (hosts.back() != 0) {
            continue;
        }
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        std::mt19937 random(i);
        const auto storage = Make();
        RAStorage::EInitFeedback feedback;
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
        ECode result = storage->Init(feedback);
        while (std::chrono::steady_clock::now() < end) {
            uint32_t pts = 0;
            // Exists is an ordinary answer, as all hosts draw from the same 1000 keys. After any
            // other failure, such as one from a reset by a neighbour, the host starts over with
            // Init.
            if (result != ECode::Success && result != ECode::Exists) {
                result = storage->Init(feedback);
            } else if (random() % 100 == 0) {
                result = storage->Reset();
            } else {
                result = storage->Add(KeyOf(random() % 1000), RecordOf("path"), pts);
            }
            mSaid[i].done += result == ECode::Success;
            tse::IgnoreError();
        }
        _exit(0);
    }
    for (size_t i = 0; i < numHosts; i++) {
        int status = 0;
        // A status of 0 means that the child came to its _exit; death by a signal gives another
        // value.
        waitpid(hosts[i], &status, 0);
        EXPECT_EQ(status, 0);
        EXPECT_GT(mSaid[i].done, 0);
    }
    const auto storage = Open();
    const auto other = Open();
    uint32_t pts = 0;
    // The hosts used keys 0 to 999, so 1000 can't exist yet.
    EXPECT_EQ(storage->Add(KeyOf(1000), RecordOf("path"), pts), ECode::Success) << Reason();
    EXPECT_EQ(PathOf(*other, 1000), "path");
}

}  // namespace
