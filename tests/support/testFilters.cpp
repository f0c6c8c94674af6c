/*
 * Answers the calls of the test plug-ins. The constructor links one plug-in under a name for each
 * class and version and publishes the address of a host table through the environment. Calls
 * through that table reach the current object, where Answer records them, runs the behaviour set
 * with On and keeps the properties after a successful attach or propertiesSet. Behaviours, calls
 * and deferred threads are guarded by mLock, but a behaviour runs without it.
 */
#include "support/testFilters.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "support/simulatedKernel.h"

namespace fs = std::filesystem;

namespace {

const fs::path folder = "/usr/lib64/zandor/plugin";

// The list ends with a null pointer, so two properties take three slots. Everything comes from
// malloc, calloc or strdup because FreeList gives it back with free.
DULSE_DiskProperty** NewList(const TestFilters::Properties& properties) {
    auto** list = static_cast<DULSE_DiskProperty**>(
        calloc(properties.size() + 1, sizeof(DULSE_DiskProperty*)));
    for (size_t i = 0; i < properties.size(); i++) {
        list[i] = static_cast<DULSE_DiskProperty*>(malloc(sizeof(DULSE_DiskProperty)));
        *list[i] = {strdup(properties[i].first.c_str()), strdup(properties[i].second.c_str())};
    }
    return list;
}

void FreeList(DULSE_DiskProperty* const* list) {
    for (size_t i = 0; list[i] != nullptr; i++) {
        free(list[i]->key);
        free(list[i]->value);
        free(list[i]);
    }
    free(const_cast<DULSE_DiskProperty**>(list));
}

}  // namespace

TestFilters* TestFilters::current;
const TestFilterHost TestFilters::host = {.Call = TestFilters::Call, .Query = TestFilters::Query};

bool TestFilters::Available() {
    return SimulatedKernel::Available();
}

void TestFilters::KnowPolicies() {
    fs::copy(TEST_PLUGINS "/testPolicies.so", "/lib64/libsurnelCommon.so",
             fs::copy_options::skip_existing);
}

TestFilters::TestFilters() {
    current = this;
    // The address travels as decimal text and means something only within this process.
    setenv(testFilterHostVariable, std::to_string(reinterpret_cast<uintptr_t>(&host)).c_str(), 1);
    fs::create_directories(folder);
    for (const std::string className : testFilterClasses) {
        for (const std::string version : testFilterVersions) {
            const fs::path path = folder / ("libdulse-disk-" + className + "-" + version + ".so");
            // create_symlink fails when the name exists, so a link left from before goes first.
            fs::remove(path);
            fs::create_symlink(TEST_PLUGINS "/testFilter.so", path);
        }
    }
}

TestFilters::~TestFilters() {
    // Comes first because Call and Query use current unchecked, and because destroying a thread
    // that wasn't joined would end the process.
    Wait();
    fs::remove_all(folder);
    unsetenv(testFilterHostVariable);
    current = nullptr;
}

void TestFilters::On(const std::string& what, const Behaviour& behaviour) {
    const std::lock_guard guard(mLock);
    mBehaviours[what] = behaviour;
}

void TestFilters::On(const std::string& what, DulseStatus status) {
    On(what, [=](const TestFilterCall&) { return status; });
}

// Fits only detach, snapshot, migration and privateOp, as CompletionOf has no function for other
// operations. The completion and the handle are copied before the return, so the thread doesn't
// need the call any more. Taking mLock here works because Answer has released it by then.
TestFilters::Behaviour TestFilters::Later(DulseStatus status) {
    return [=, this](const TestFilterCall& call) {
        const std::lock_guard guard(mLock);
        mThreads.emplace_back([=, completion = CompletionOf(call), handle = call.handle] {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            completion(handle, status);
        });
        return DULSE_ASYNC;
    };
}

void TestFilters::Wait() {
    std::vector<std::thread> threads;
    {
        const std::lock_guard guard(mLock);
        // The threads are joined outside the lock, since a completion that leads to another filter
        // call would need it in Answer.
        threads.swap(mThreads);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

std::string TestFilters::TakeCalls() {
    const std::lock_guard guard(mLock);
    std::string text;
    for (const std::string& call : mCalls) {
        text += (text.empty() ? "" : ", ") + call;
    }
    mCalls.clear();
    return text;
}

DulseStatus TestFilters::Call(const TestFilterCall* call) {
    return current->Answer(*call);
}

const void* TestFilters::Query(const char* filter, const char* interfaceName, const void* answer) {
    return current->query ? current->query(filter, interfaceName, answer) : answer;
}

DulseStatus TestFilters::Answer(const TestFilterCall& call) {
    const std::string operation = call.operation;
    const std::string name = std::string(call.filter) + " " + operation;
    Behaviour behaviour;
    {
        const std::lock_guard guard(mLock);
        if (operation == "propertiesGet") {
            const auto found = properties.find(call.filter);
            *call.Get<DULSE_DiskProperty**>() =
                found != properties.end() ? NewList(found->second) : nullptr;
            return DULSE_SUCCESS;
        }
        if (operation == "propertiesFree") {
            FreeList(call.properties);
            return DULSE_SUCCESS;
        }
        if (operation != "requirements") {
            mCalls.push_back(name);
        }
        // The full name comes second and so wins: with "open" and "cache-29 open" both set,
        // cache-29 uses its own behaviour and the other filters the general one.
        for (const std::string& key : {operation, name}) {
            const auto found = mBehaviours.find(key);
            behaviour = found != mBehaviours.end() ? found->second : behaviour;
        }
    }
    const DulseStatus status = behaviour ? behaviour(call) : DULSE_SUCCESS;
    // Checked after the behaviour, so an attach that fails or answers DULSE_ASYNC leaves the kept
    // properties as they were.
    if (status == DULSE_SUCCESS && (operation == "attach" || operation == "propertiesSet")) {
        KeepProperties(call);
    }
    return status;
}

void TestFilters::KeepProperties(const TestFilterCall& call) {
    const std::lock_guard guard(mLock);
    // Creates the entry even for a null list, so propertiesGet then hands out an empty list
    // instead of null.
    Properties& kept = properties[call.filter];
    kept.clear();
    for (size_t i = 0; call.properties != nullptr && call.properties[i] != nullptr; i++) {
        kept.emplace_back(call.properties[i]->key, call.properties[i]->value);
    }
}

DULSE_CompletionFn CompletionOf(const TestFilterCall& call) {
    const std::string operation = call.operation;
    if (operation == "detach") {
        return call.Get<const DULSE_DiskDetachParams>()->completion;
    }
    if (operation == "snapshot") {
        return call.Get<const DULSE_DiskSnapshotParams>()->completion;
    }
    if (operation == "migration") {
        return call.Get<const DULSE_DiskMigrationParams>()->completion;
    }
    return operation == "privateOp" ? call.Get<const DULSE_DiskPrivateOpParams>()->completion
                                    : nullptr;
}
