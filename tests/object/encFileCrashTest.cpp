// What is left of an encrypted file when its process is killed, or the power fails, while it is
// written to.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "object/encFile.h"
#include "support/keys.h"
#include "support/killedProcess.h"
#include "support/logCapture.h"
#include "support/storageLog.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
// The data bytes of one block. Changes are measured in it so that some fill whole blocks and
// others start or end inside one.
constexpr uint64_t blockData = 4064;

// By hand CRASH_TEST_RUNS gives more runs than the suite needs, and CRASH_TEST_SEED one that
// failed.
int Runs() {
    // A value that isn't a number counts as 0, and then nothing is run.
    const char* runs = getenv("CRASH_TEST_RUNS");
    return runs != nullptr ? atoi(runs) : 2;
}

uint64_t Seed() {
    const char* seed = getenv("CRASH_TEST_SEED");
    // A seed from the environment is the same for all runs of a test; without it each run gets a
    // new one, which SCOPED_TRACE prints on failure.
    return seed != nullptr ? strtoull(seed, nullptr, 10) : std::random_device()();
}

// Changes to a file, and what it holds after each. The same seed gives the same ones.
class Changes {
public:
    explicit Changes(uint64_t seed) : mRandom(seed) {}

    // Makes the next change, to the file as well if there is one. Whether it is on storage then.
    bool Perform(EncFile* file) {
        // A null file only works out the states. The random numbers are drawn before the file is
        // looked at, so replaying with the same seed gives the same states as the run that wrote.
        std::string data = mStates.back();
        // Of ten kinds, 0 changes the length, 1 to 6 write, 7 only commits, and 8 and 9 commit and
        // sync.
        const uint64_t kind = mRandom() % 10;
        bool done = true;
        bool synced = false;
        if (kind == 0) {
            data.resize(mRandom() % (data.size() + 3 * blockData));
            done = file == nullptr || EncFile_Truncate(file, data.size());
        } else if (kind < 7) {
            const uint64_t block = mRandom() % 30 * blockData;
            const bool whole = mRandom() % 3 == 0;
            const uint64_t start = whole ? block : block + mRandom() % blockData;
            const uint64_t length = whole ? (1 + mRandom() % 8) * blockData : 1 + mRandom() % 9000;
            data.resize(std::max<uint64_t>(data.size(), start + length));
            // The value depends on the number of the change, 2 for the first one, and is never 0.
            // So bytes of nearby changes differ from each other and from the zeros of a gap.
            const std::string written(length, static_cast<char>(1 + mStates.size() % 255));
            data.replace(start, length, written);
            done = file == nullptr ||
                   (EncFile_Seek(file, static_cast<int64_t>(start), SEEK_SET) == start &&
                    EncFile_Write(file, written.data(), length, nullptr) == FILEIO_SUCCESS);
        } else {
            // A commit alone promises nothing about a power failure, so only a commit followed by
            // a successful sync is reported as synced.
            synced = kind > 7;
            done = file == nullptr ||
                   (EncFile_Commit(file) == FILEIO_SUCCESS &&
                    (!synced || FileIO_Sync(EncFile_GetFileIODescriptor(file)) == FILEIO_SUCCESS));
        }
        EXPECT_TRUE(done) << "change " << mStates.size();
        // State 0 is the empty file and state i the one after change i, so Count() is also the
        // index of the latest state.
        mStates.push_back(std::move(data));
        return synced;
    }

    // What the file holds is that of one state since `synced`, byte by byte, and so is its length.
    void ExpectKept(EncFile* file, size_t synced, size_t begun) const {
        std::string data(EncFile_GetSize(file), '?');
        EncFile_Seek(file, 0, SEEK_SET);
        ASSERT_EQ(EncFile_Read(file, data.data(), data.size(), nullptr), FILEIO_SUCCESS);
        bool knownSize = false;
        for (size_t i = synced; i <= begun; i++) {
            knownSize = knownSize || mStates[i].size() == data.size();
        }
        ASSERT_TRUE(knownSize) << data.size() << " bytes, " << mStates[synced].size() << " synced";
        // Each byte may come from another state, because changes that weren't synced can be kept
        // in part. Where a state is shorter than the file it stands for zero: with 8 bytes in a
        // state and 10 in the file, zeros at 8 and 9 are accepted.
        for (size_t at = 0; at < data.size(); at++) {
            bool known = false;
            for (size_t i = synced; i <= begun && !known; i++) {
                known = data[at] == (at < mStates[i].size() ? mStates[i][at] : '\0');
            }
            ASSERT_TRUE(known) << "byte " << at << " is " << int{data[at]} << " between states "
                               << synced << " and " << begun;
        }
    }

    size_t Count() const {
        return mStates.size() - 1;
    }

private:
    std::mt19937_64 mRandom;
    std::vector<std::string> mStates = {""};
};

class EncFileCrashTest : public testing::TestWithParam<uint32_t> {
protected:
    EncFile* Open(const std::string& path, uint32_t access = readWrite) {
        EncFile* file;
        EXPECT_EQ(EncFile_Open(&file, path.c_str(), access, FILEIO_OPEN, key.get()),
                  FILEIO_SUCCESS);
        return file;
    }
    void ExpectKept(const std::string& path, uint32_t access, const Changes& changes, size_t synced,
                    size_t begun) {
        EncFile* file = Open(path, access);
        if (file != nullptr) {
            changes.ExpectKept(file, synced, begun);
            EXPECT_EQ(EncFile_Close(file), 0);
        }
    }
    void Create(const std::string& path) {
        EncFile* file;
        // The parameter of the test is the flags, so each test runs on files with and without
        // codes.
        ASSERT_EQ(EncFile_Create(&file, path.c_str(), readWrite, FILEIO_OPEN_CREATE_NEW, 0600,
                                 GetParam(), key.get()),
                  FILEIO_SUCCESS);
        ASSERT_EQ(EncFile_Close(file), 0);
    }

    TempDir folder;
    OwnedCryptoKey key = GenerateKey("AES-128");
};

TEST_P(EncFileCrashTest, APowerFailureTakesNothingThatWasSynced) {
    struct Step {
        size_t begun;  // events when the change began
        size_t ended;
        bool synced;
    };
    for (int run = 0; run < Runs(); run++) {
        const uint64_t seed = Seed();
        SCOPED_TRACE("CRASH_TEST_SEED=" + std::to_string(seed));
        const std::string work = folder / "work" + std::to_string(run);
        std::filesystem::create_directory(work);
        // Created before the log starts, because a failure after 0 events must already find a
        // file.
        Create(work + "/file");
        StorageLog log(work);
        Changes changes(seed);
        // Step 0 stands for the empty file, which counts as synced. From there on step i belongs
        // to state i.
        std::vector<Step> steps = {{0, 0, true}};
        EncFile* file = Open(work + "/file");
        for (int i = 0; i < 60; i++) {
            const size_t begun = log.Count();
            const bool synced = changes.Perform(file);
            steps.push_back({begun, log.Count(), synced});
        }
        EXPECT_EQ(EncFile_Close(file), 0);

        // The same seed again, so that the points of failure can be repeated too.
        std::mt19937_64 random(seed);
        for (int failure = 0; failure < 12; failure++) {
            const size_t events = random() % (log.Count() + 1);
            size_t synced = 0;
            size_t begun = 0;
            for (size_t i = 1; i < steps.size(); i++) {
                // For a synced change that began at event 10 and ended at 14, a failure after 12
                // events may show it or not, so it is begun but not synced. After 14 events it has
                // to be there.
                synced = steps[i].synced && steps[i].ended <= events ? i : synced;
                begun = steps[i].begun < events ? i : begun;
            }
            // A synced change without events of its own, begun and ended at 14, counts as synced
            // after 14 events but not as begun. The range must not end before it starts.
            begun = std::max(begun, synced);
            const TempDir restored;
            log.Restore(events, random, restored.path());
            // A reader changes nothing. The first writer repairs, and the power may fail again.
            ExpectKept(restored / "file", FILEIO_OPEN_ACCESS_READ, changes, synced, begun);
            const TempDir again;
            {
                // The log has to watch the folder before the first writer opens the file, so that
                // its repair is recorded. Restoring part of these events elsewhere gives a file
                // whose repair was itself cut short.
                StorageLog repair(restored.path());
                ExpectKept(restored / "file", readWrite, changes, synced, begun);
                repair.Restore(random() % (repair.Count() + 1), random, again.path());
            }
            ExpectKept(restored / "file", readWrite, changes, synced, begun);
            ExpectKept(again / "file", readWrite, changes, synced, begun);
            // Stops here, since the cases after a failure would only bury the message with its
            // event.
            ASSERT_FALSE(HasFailure()) << "after event " << events;
        }
    }
}

TEST_P(EncFileCrashTest, AKilledProcessTakesNothingThatWasSynced) {
    struct Progress {
        std::atomic<size_t> begun;
        std::atomic<size_t> synced;
    };
    // The writer runs in a process of its own and is killed, so its progress must lie in shared
    // memory to outlive it.
    void* shared =
        mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    for (int run = 0; run < Runs(); run++) {
        const uint64_t seed = Seed();
        SCOPED_TRACE("CRASH_TEST_SEED=" + std::to_string(seed));
        const std::string path = folder / "file" + std::to_string(run);
        Create(path);
        // Built anew in each run, which sets both counters back to 0.
        auto* progress = new (shared) Progress();
        // Between 10 and 70 milliseconds, chosen by the seed. The timing isn't exact, so the same
        // seed may still be killed at another change.
        KillAfter(std::chrono::microseconds(10000 + seed % 60000), [&](const Action& begin) {
            begin();
            const LogCapture quiet;
            Changes changes(seed);
            EncFile* file = Open(path);
            for (;;) {
                // Stored before the change, and synced only after it. A kill in between can then
                // neither hide a change that had begun nor claim one that wasn't finished.
                progress->begun = changes.Count() + 1;
                if (changes.Perform(file)) {
                    progress->synced = changes.Count();
                }
            }
        });
        ASSERT_FALSE(HasFailure());
        // The states of the killed process are gone, so they are worked out again without a file,
        // up to the last change that had begun.
        Changes changes(seed);
        while (changes.Count() < progress->begun) {
            changes.Perform(nullptr);
        }
        ExpectKept(path, readWrite, changes, progress->synced, progress->begun);
    }
    munmap(shared, sizeof(Progress));
}

// Names the variants in the output, which would otherwise be numbered.
INSTANTIATE_TEST_SUITE_P(, EncFileCrashTest, testing::Values(0U, ENCFILE_NO_MAC),
                         [](const auto& info) {
                             return info.param == 0 ? "WithMACs" : "WithoutMACs";
                         });

}  // namespace
