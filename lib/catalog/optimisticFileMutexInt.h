// A lock between hosts, made of nothing but empty files in a folder that they share.
//
// Who wants the lock creates a file; whoever then finds it alone has the lock. Otherwise all take
// their files back, wait and try again. A file's name says how long its host may keep the lock:
// those that wait remove it when that time has passed, so that a dead host stops nobody.
//
// The name has five fields with a blank between them: the lock's name, the time left for waiting in
// ms (eight hexadecimal digits, so that names sort by it), 0, the operation's id, and the time that
// the lock may be kept in ms.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "catalog/fsInt.h"

namespace HrbLib {

// For one thread, and for one lock at a time.
class OptimisticFileMutex {
public:
    using Clock = std::chrono::steady_clock;

    // `name` has no blanks.
    OptimisticFileMutex(const std::string& directory, const std::string& name,
                        std::shared_ptr<FS> fs)
        : mFs(std::move(fs)), mDirectory(directory), mName(name) {}
    // Gives the lock back.
    ~OptimisticFileMutex();
    OptimisticFileMutex(const OptimisticFileMutex&) = delete;
    OptimisticFileMutex& operator=(const OptimisticFileMutex&) = delete;

    // Timeout when the lock stays taken. `hold` is how long the caller expects to keep it. The id
    // has no blanks and at most 128 bytes; without one a random one is made.
    ECode Lock(const std::string& operationId, std::chrono::nanoseconds hold,
               std::chrono::nanoseconds timeout);
    ECode Lock(std::chrono::nanoseconds hold, std::chrono::nanoseconds timeout);

    // From here on others may take the lock away.
    Clock::time_point Deadline() const {
        return mDeadline;
    }

private:
    struct Sighting {
        int32_t iteration;
        Clock::time_point deadline;
    };

    ECode Try(const std::string& name, bool& locked);
    ECode WaitUntilFree(const std::string& ownName, Clock::time_point end, uint32_t& backOff);
    void BreakTheLocksIfNeeded(const std::vector<std::string>& names);

    const std::shared_ptr<FS> mFs;
    const std::string mDirectory;
    const std::string mName;
    std::string mHeldPath;
    Clock::time_point mDeadline;
    std::unordered_map<std::string, Sighting> mSeen;  // other hosts' files, by their operations
};

}  // namespace HrbLib
