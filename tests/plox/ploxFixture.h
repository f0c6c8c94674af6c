// The virtual-volume client, started, with a daemon of its own.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/owned.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibVolumes.h"
#include "support/logCapture.h"
#include "support/ploxDaemon.h"

constexpr char container[] = "01234567-89ab-cdef-0123-456789abcdef";
// The two ids differ in form and, as bytes, only in the last one: 0f against 10.
constexpr char volumeA[] = "naa.000102030405060708090a0b0c0d0e0f";
constexpr char volumeB[] = "rfc4122.00010203-0405-0607-0809-0a0b0c0d0e10";

#define PLOX_FUNCTION(name) PLOXD__PROTO__PLOXD_FUNCTION_ENUM__##name
#define PLOX_FAULT(name) PLOXD__PROTO__STORAGE_FAULT__ERROR_TYPE__##name

// Members are built before the constructor's body and destroyed after the destructor's, so the
// daemon and the log capture are there during both PloxLib_Init and PloxLib_Exit.
class PloxTest : public testing::Test {
protected:
    // The folder is the daemon's.
    explicit PloxTest(const std::string& folder = "") : daemon(folder) {
        EXPECT_TRUE(PloxLib_Init(nullptr, nullptr));
    }
    ~PloxTest() override {
        PloxLib_Exit();
    }

    // A new volume of the daemon, made as hosts do it.
    static std::string Create(const std::string& name, uint64_t sizeMB = 1,
                              const char* type = "Data") {
        DDB* metadata = DDBCreate();
        DDBSet(metadata, "ZDR_PloxName", "%s", name.c_str());
        PloxLibTaskParams params = {.maxPollMs = 10};
        EXPECT_EQ(PloxLib_CreatePlox(container, sizeMB, type, "profile", metadata, &params),
                  PLOXLIB_SUCCESS);
        // The metadata stays the caller's and is destroyed whether or not the volume was made.
        DDBDestroy(metadata);
        // The new id is the caller's to free. If there is none, the result is an empty string,
        // besides the failed expectation above.
        const Owned<char> id(params.newId);
        return id == nullptr ? "" : id.get();
    }

    PloxDaemon daemon;
    LogCapture log;
};
