// An encrypted disk that is open without I/O: so filters can have it on every host.
#pragma once

#include <set>

#include "base/owned.h"
#include "filter/filtLibInt.h"
#include "support/diskFixture.h"
#include "support/testFilters.h"
#include "system/msgList.h"

// Fixture for tests that need filters on an encrypted disk but no I/O. `SetUp` creates the disk,
// opens it with `OPEN_NOIO` and the key ring and reads its info; `Use` then builds a filter
// context from that disk and info. Both stay in members until `TearDown`. The owned configuration
// frees what the library returned when a test leaves its scope.
struct FilterConfigDeleter {
    void operator()(FiltLibFilterConfig* config) const {
        FiltLib_FreeFilterConfig(config);
    }
};
using OwnedFilterConfig = std::unique_ptr<FiltLibFilterConfig, FilterConfigDeleter>;

// What went to a completion function.
struct FilterOutcome {
    int count = 0;
    DiskLibError error = 0;
    std::string messages;

    // `data` must point to a `FilterOutcome` that outlives the operation. The count goes up with
    // each call, so a test can tell a second completion from the first. A null text is stored as
    // an empty string.
    static void Store(void* data, MsgList* messages, DiskLibError error) {
        auto* outcome = static_cast<FilterOutcome*>(data);
        outcome->count++;
        outcome->error = error;
        const Owned<char> text(MsgList_ToEnglishString(messages));
        outcome->messages = text != nullptr ? text.get() : "";
    }
};

class FilterTest : public DiskTest {
protected:
    static constexpr uint64_t capacity = 4096;

    void SetUp() override {
        if (!TestFilters::Available()) {
            GTEST_SKIP() << "mounting isn't allowed here";
        }
        filters = std::make_unique<TestFilters>();
        DiskLibCreateParam param =
            Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, folder / "disk.qld", capacity);
        Encrypt(&param);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        disk = Open(folder / "disk.qld", OPEN_NOIO, ring);
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    }
    void TearDown() override {
        // Null when `SetUp` skipped the test, and then there is nothing to take down. The context
        // goes before the info and the disk that it was made from.
        if (filters != nullptr) {
            FiltLib_DestroyContext(context);
            DiskLib_FreeInfo(info);
            DiskLib_Close(disk);
            filters.reset();
        }
    }

    // Lets the disk have these filters and no others.
    DulseStatus Use(const std::string& list) {
        // The member is null before the new context is made, so a creation that fails can't leave
        // a pointer that `TearDown` would destroy again.
        FiltLib_DestroyContext(std::exchange(context, nullptr));
        filters->TakeCalls();
        return FiltLib_CreateContextFromFilters(disk, info, list.c_str(), &context);
    }
    // Of a list as a user writes it.
    static OwnedFilterConfig Config(const std::string& list) {
        FiltLibFilterConfig* config = nullptr;
        EXPECT_EQ(
            FiltLib_GetFilterConfig(nullptr, list.c_str(), nullptr, &config, nullptr, nullptr),
            DULSE_SUCCESS);
        return OwnedFilterConfig(config);
    }
    // What the disk's database says.
    std::set<std::string> Listed(const char* key = "iofilters") const {
        char* value = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &value));
        const Owned<char> text(value);
        std::set<std::string> names;
        for (const FiltLibListedFilter& filter : FiltLibSplitFilterList(text.get())) {
            // A filter from the spec list gets the prefix "spif:", so that `cache` and
            // `spif:cache` stay two entries.
            names.insert((filter.specList ? "spif:" : "") + filter.name);
        }
        return names;
    }

    std::unique_ptr<TestFilters> filters;
    DiskLibHandle disk = nullptr;
    DiskLibInfo* info = nullptr;
    FiltLibContext* context = nullptr;
};
