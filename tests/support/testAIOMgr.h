// An I/O manager for tests, "Test": it completes requests on threads of its own, in no particular
// order, and can be told to fail some.
#pragma once

#include <cstdint>
#include <functional>

#include "io/aioMgr.h"

struct TestRequest {
    bool write;
    uint64_t offset;
    uint64_t bytes;  // what the completion is told; a test may lower it
};

// While it lives the manager can be used. `outcome` is asked about every request, on any thread:
// what it answers becomes of the request, which is only carried out for AIOMGR_SUCCESS.
class TestAIOMgr {
public:
    using Outcome = std::function<AIOMgrError(TestRequest& request)>;

    explicit TestAIOMgr(Outcome outcome = nullptr);
    ~TestAIOMgr();
    TestAIOMgr(const TestAIOMgr&) = delete;
    TestAIOMgr& operator=(const TestAIOMgr&) = delete;

    static constexpr const char* name = "Test";
};
