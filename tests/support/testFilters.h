// Filters for tests: real plug-ins, one of each class and of the interfaces 1.0, 2.0 and 2.9, by
// names such as "cache-29". They do what the test says, and succeed at everything else.
//
//     filters.On("open", DULSE_NO_IO);                            // all of them
//     filters.On("cache-29 snapshot", filters.Later(DULSE_SUCCESS));
//     filters.On("encryption-29 ioStart", [](const TestFilterCall& call) { ... });
//
// Plug-ins lie in a folder that the process must make for itself: skip the test where that isn't
// Available(), before the library starts its threads.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "plugins/testFilterHost.h"

class TestFilters {
public:
    using Behaviour = std::function<DulseStatus(const TestFilterCall& call)>;
    using Properties = std::vector<std::pair<std::string, std::string>>;

    TestFilters();  // one at a time
    ~TestFilters();

    static bool Available();
    // From here on the host reads storage policies that name filters
    // (tests/plugins/testPolicies.cpp).
    static void KnowPolicies();

    // For an operation of one filter, or of all others. The later call for the same counts.
    void On(const std::string& what, const Behaviour& behaviour);
    void On(const std::string& what, DulseStatus status);
    // Defers the answer, which then comes from another thread.
    Behaviour Later(DulseStatus status);
    void Wait();  // for all such threads

    // The calls since the last time, as "cache-29 open, cache-29 close". Questions for properties
    // and needs aren't among them.
    std::string TakeCalls();

    // What the filters have been given, or the test wants them to have.
    std::map<std::string, Properties> properties;
    // May change what a filter says of itself.
    std::function<const void*(const std::string& filter, const std::string& interfaceName,
                              const void* answer)>
        query;

private:
    static DulseStatus Call(const TestFilterCall* call);
    static const void* Query(const char* filter, const char* interfaceName, const void* answer);
    DulseStatus Answer(const TestFilterCall& call);
    void KeepProperties(const TestFilterCall& call);

    static const TestFilterHost host;
    static TestFilters* current;

    std::mutex mLock;
    std::map<std::string, Behaviour> mBehaviours;
    std::vector<std::string> mCalls;
    std::vector<std::thread> mThreads;
};

// What the filter got to answer with later, or NULL.
DULSE_CompletionFn CompletionOf(const TestFilterCall& call);
