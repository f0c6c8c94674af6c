// Lets one of the system calls fail that change what lies on the datastores. This program never
// syncs files, either: that would take most of its time.
#pragma once

#include <string>

// While it lives, the call with this number fails, once, or ends the process. Calls are counted
// from 1 on. One at a time.
class FailingCall {
public:
    static constexpr int kExitStatus = 77;

    explicit FailingCall(int number, bool ends = false);
    ~FailingCall();
    FailingCall(const FailingCall&) = delete;
    FailingCall& operator=(const FailingCall&) = delete;

    // What failed; empty when there weren't so many calls.
    std::string Name() const;
};
