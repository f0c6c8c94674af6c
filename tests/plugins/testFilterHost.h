// What the test filters call, and what tests see of it.
#pragma once

#include "filter/dulse.h"

// One call of an operation.
struct TestFilterCall {
    const char* filter;         // such as "cache-29"
    const char* operation;      // such as "open"
    FiltLibDiskFilter* handle;  // NULL where the filter gets none
    DULSE_DiskProperty* const* properties;
    void* argument;  // the operation's record, or where its result goes
    uint64_t number;

    template <typename Record>
    Record* Get() const {
        return static_cast<Record*>(argument);
    }
};

struct TestFilterHost {
    DulseStatus (*Call)(const TestFilterCall* call);
    // May change what the filter is about to say of itself.
    const void* (*Query)(const char* filter, const char* interfaceName, const void* answer);
};

// Holds the address of the host's record, in decimal digits.
constexpr char testFilterHostVariable[] = "TEST_FILTER_HOST";

constexpr const char* testFilterClasses[] = {"dataProvider", "inspection",        "dataCapture",
                                             "replication",  "compression",       "encryption",
                                             "cache",        "datastoreIoControl"};
constexpr const char* testFilterVersions[] = {"10", "20", "29"};
