/*
 * Takes a lock between hosts through files in one directory: whoever creates its file and then
 * finds it alone holds the lock. The file is empty, and its name carries the lock's name, the time
 * left, an iteration, the operation id and a lifetime in milliseconds. Lock alternates Try and
 * WaitUntilFree until it wins, fails or runs out of time. While waiting, BreakTheLocksIfNeeded
 * removes files that outlived their lifetime, by the sightings in mSeen. The destructor gives the
 * lock back by removing mHeldPath.
 */
#include "catalog/optimisticFileMutexInt.h"

#include <algorithm>
#include <charconv>
#include <sstream>

#include "base/owned.h"
#include "base/str.h"
#include "system/utilSleep.h"
#include "system/uuid.h"

namespace HrbLib {

namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;

constexpr size_t maximumIdLength = 128;
constexpr nanoseconds reserve = std::chrono::seconds(7);
constexpr milliseconds unreadableLifetime(100);

// Waiting times by the number of hosts that go first.
constexpr milliseconds backOffs[] = {milliseconds(0),  milliseconds(34),  milliseconds(55),
                                     milliseconds(89), milliseconds(144), milliseconds(233)};

ECode Refuse(const char* text, const std::string& operationId) {
    tse::SetError(ECode::InvalidArgument, text);
    tse::gErr->message << ": operationId = " << operationId;
    return ECode::InvalidArgument;
}

bool ToNumber(const std::string& text, int32_t& number) {
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

// What a lock file says of itself. FALSE when its name can't be read.
bool Parse(const std::string& name, std::string& operationId, int32_t& iteration,
           milliseconds& lifetime) {
    std::istringstream words(name);
    std::vector<std::string> fields;
    for (std::string field; words >> field;) {
        fields.push_back(field);
    }
    if (fields.size() != 5) {
        tse::SetError(ECode::InvalidArgument, "Filename is not as expected");
        tse::gErr->message << ": filename = " << name;
        return false;
    }
    int32_t lockedFor = 0;
    if (!ToNumber(fields[2], iteration) || !ToNumber(fields[4], lockedFor)) {
        tse::SetError(ECode::InvalidArgument, "Unable to parse either");
        tse::gErr->message << ": iterationString = " << fields[2]
                           << ", lockedForString = " << fields[4];
        return false;
    }
    operationId = fields[3];
    lifetime = milliseconds(lockedFor);
    return true;
}

}  // namespace

OptimisticFileMutex::~OptimisticFileMutex() {
    if (!mHeldPath.empty()) {
        const ECode result = mFs->Remove(mHeldPath);
        if (result != ECode::Success) {
            tse::LogAndHandleError(result);
        }
    }
}

ECode OptimisticFileMutex::Lock(nanoseconds hold, nanoseconds timeout) {
    const Owned<char> text(UUID_CreateRandom());
    char id[37];
    if (text == nullptr || UUID_PackText(text.get(), id, sizeof id) == nullptr) {
        tse::SetError(ECode::Unexpected);
        return ECode::Unexpected;
    }
    return Lock(id, hold, timeout);
}

ECode OptimisticFileMutex::Lock(const std::string& operationId, nanoseconds hold,
                                nanoseconds timeout) {
    // A space would add a field to the file name, and Parse would reject it.
    if (operationId.find(' ') != std::string::npos) {
        return Refuse("Operation id should not include ' '", operationId);
    }
    if (operationId.size() > maximumIdLength) {
        return Refuse("Operation id is too long", operationId);
    }
    // A hold of 3 s is announced as 10000 ms: the reserve gives the holder 7 s more before others
    // break the lock.
    const auto lockedFor = std::chrono::duration_cast<milliseconds>(hold + reserve);
    const Clock::time_point start = Clock::now();
    uint32_t backOff = 0;
    for (;;) {
        const Clock::time_point now = Clock::now();
        // The time left to get the lock and still hold it in full. With a timeout of 10 s, a hold
        // of 4 s and 1.5 s gone it is 4500 ms, written as 00001194. Padded hex digits sort as text
        // the way their numbers do, which WaitUntilFree needs when it compares names.
        const auto left = std::chrono::duration_cast<milliseconds>(
            std::max(std::max(timeout - hold, nanoseconds(0)) - (now - start), nanoseconds(0)));
        const Owned<char> name(Str_SafeAsprintf(
            nullptr, "%s %08llx 0 %s %lld", mName.c_str(), static_cast<long long>(left.count()),
            operationId.c_str(), static_cast<long long>(lockedFor.count())));
        // Counted from before the file is created, so it falls no later than the deadline others
        // count from first seeing the file.
        mDeadline = now + lockedFor;
        bool locked = false;
        ECode result = Try(name.get(), locked);
        if (result != ECode::Success || locked) {
            return result;
        }
        // Success only means that the lock looked free; the next round still has to win it.
        result = WaitUntilFree(name.get(), start + timeout, backOff);
        if (result != ECode::Success) {
            tse::gErr->message << ": timeout = " << timeout.count() << " nanoseconds";
            return result;
        }
    }
}

// Leaves a file of this name only when it gives the lock.
ECode OptimisticFileMutex::Try(const std::string& name, bool& locked) {
    const std::string path = mDirectory + "/" + name;
    ECode result = mFs->Create(path);
    if (result != ECode::Success && result != ECode::Indecisive) {
        return tse::Modified(result, ECode::Fs);
    }
    const bool created = result == ECode::Success;
    std::vector<std::string> names;
    if (created) {
        result = mFs->List(FS::kNameOnly, mDirectory, mName, names);
        // Creating has to come before listing: two hosts that both keep their files can't each
        // find theirs alone, as the later one to list sees both. Listing first would let both in.
        if (result == ECode::Success && names.size() == 1 && names[0] == name) {
            mHeldPath = path;
            locked = true;
            return ECode::Success;
        }
    }
    tse::IgnoreError();
    // It may exist even if creating it failed.
    result = mFs->Remove(path);
    // A created file that can't be removed would stand in the way of others, so that failure is
    // returned. After an indecisive creation the outcome of removing doesn't count, and the caller
    // goes on to wait.
    return created ? result : (tse::IgnoreError(), ECode::Success);
}

ECode OptimisticFileMutex::WaitUntilFree(const std::string& ownName, Clock::time_point end,
                                         uint32_t& backOff) {
    for (;;) {
        std::vector<std::string> names;
        const ECode listed = mFs->List(FS::kNameOnly, mDirectory, mName, names);
        // A failed listing counts as not free and is tried again until the timeout.
        tse::IgnoreError();
        const Clock::time_point now = Clock::now();
        if (now > end) {
            tse::SetError(ECode::Timeout, "The lock was not obtained");
            return ECode::Timeout;
        }
        BreakTheLocksIfNeeded(names);

        // Those with less time left go first.
        const auto before = static_cast<uint32_t>(
            std::ranges::count_if(names, [&](const auto& name) { return name < ownName; }));
        // Rises at once to the number of names ahead and falls by one a round: from 0 with 3 ahead
        // it becomes 3 (89 ms), then with 1 ahead 2 (55 ms). Subtracting the comparison keeps the
        // unsigned value from wrapping at 0.
        backOff = before > backOff ? before : backOff - (backOff > 0);
        backOff = std::min<uint32_t>(backOff, std::size(backOffs) - 1);
        // A free lock gets a short random pause too, which spreads the hosts so that they are less
        // likely to create their files together.
        if (backOff == 0 || names.empty()) {
            PauseUpTo(5);
        } else {
            Util_Usleep(std::chrono::duration_cast<std::chrono::microseconds>(
                            std::min<nanoseconds>(backOffs[backOff], end - now))
                            .count());
        }
        if (listed == ECode::Success && names.empty()) {
            return ECode::Success;
        }
    }
}

// Deadlines run from this object's first sight of a file, so hosts needn't agree on the time. A
// lifetime of 10000 ms first seen at 0 s lets the file be removed in the first round after 10 s;
// another iteration starts the count afresh.
void OptimisticFileMutex::BreakTheLocksIfNeeded(const std::vector<std::string>& names) {
    const Clock::time_point now = Clock::now();
    std::unordered_map<std::string, Sighting> seen;
    for (const std::string& name : names) {
        std::string key;
        int32_t iteration = 0;
        milliseconds lifetime;
        if (!Parse(name, key, iteration, lifetime)) {
            tse::LogAndHandleError(ECode::InvalidArgument);
            key = name;
            lifetime = unreadableLifetime;
        }
        const auto before = mSeen.find(key);
        const Clock::time_point deadline =
            before != mSeen.end() && before->second.iteration == iteration ? before->second.deadline
                                                                           : now + lifetime;
        if (deadline < now) {
            const ECode result = mFs->Remove(mDirectory + "/" + name);
            if (result != ECode::Success) {
                tse::LogAndHandleError(result);
            }
        }
        // Kept even after a removal: if that failed and the file is listed again, its deadline is
        // still past and the next round retries.
        seen[key] = {iteration, deadline};
    }
    mSeen = std::move(seen);
}

}  // namespace HrbLib
