// A disk on the volume of a simulated kernel, whose requests pass filters.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "disk/diskLibInt.h"
#include "filter/diskLibVDFM.h"
#include "filter/filtLibInt.h"
#include "filter/heap.h"
#include "support/diskFixture.h"
#include "support/filterModule.h"
#include "support/garnVolumes.h"
#include "support/testFilters.h"

// Fixture for tests of reads and writes that pass through filters on a simulated kernel's volume.
// `SetUp` starts the kernel, attaches the volumes and the filter module to it and creates one disk
// without filters. `OpenWith` writes a filter list into the disk's database and opens the disk
// again, after which `Write` and `Read` use the handle in `disk`. `Stored` reads the extent's file
// directly, so a test can compare what a filter was given with what reached the volume.
class FilteredDiskTest : public DiskTest {
protected:
    static constexpr uint64_t capacity = 3000;
    static constexpr size_t diskBytes = capacity * DISKLIB_SECTOR_SIZE;

    void SetUp() override {
        if (!TestFilters::Available()) {
            GTEST_SKIP() << "mounting isn't allowed here";
        }
        kernel = std::make_unique<SimulatedKernel>();
        volumes = std::make_unique<GarnVolumes>(kernel.get());
        module = std::make_unique<FilterModule>(kernel.get());
        volume = kernel->AddVolume("datastore", "GARN");
        filters = std::make_unique<TestFilters>();
        path = Make("disk");
    }
    void TearDown() override {
        // The kernel is null when the test was skipped. The disk is closed before the counts are
        // read, because an open one may still have nodes and attachments in the module.
        if (kernel != nullptr) {
            Close();
            EXPECT_EQ(module->NumNodes(), 0);
            EXPECT_EQ(module->NumAttachments(), 0);
        }
    }

    std::string Make(const std::string& name) {
        const std::string made = volume + "/" + name + ".qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, made, capacity);
        param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        return made;
    }

    // Opens the disk with these filters. It doesn't open when one of them fails.
    DulseStatus OpenWith(const std::string& list) {
        Close();
        // `OPEN_NOFILTERS` lets the list be changed even if the filters named in it until now
        // can't be opened. The calls recorded so far are dropped afterwards, so a test sees just
        // those of the last open.
        DiskLibHandle changed = Open(path, OPEN_LOCK | OPEN_NOFILTERS);
        EXPECT_DISK_OK(DiskLib_DBSet(changed, "iofilters", list.c_str()));
        EXPECT_DISK_OK(DiskLib_Close(changed));
        filters->TakeCalls();
        return FiltLibDiskLibErrorToDULSEStatus(
            DiskLib_Open(path.c_str(), OPEN_LOCK, nullptr, &disk));
    }
    void Close() {
        if (disk != nullptr) {
            EXPECT_DISK_OK(DiskLib_Close(disk));
            disk = nullptr;
        }
    }
    DiskLibError Write(uint64_t sector, uint64_t count, uint8_t value) {
        const std::vector<uint8_t> data(count * DISKLIB_SECTOR_SIZE, value);
        return DiskLib_Write(disk, sector, count, data.data(), nullptr, nullptr);
    }
    // `into` must have room for `count` sectors. Without it the data goes to a buffer that is
    // dropped, for tests that look at the result alone.
    DiskLibError Read(uint64_t sector, uint64_t count = 1, void* into = nullptr) {
        std::vector<uint8_t> data(count * DISKLIB_SECTOR_SIZE);
        return DiskLib_Read(disk, sector, count, into != nullptr ? into : data.data(), nullptr,
                            nullptr);
    }
    std::string Stored() const {
        return ReadFile(volume + "/disk-flat.qld");
    }

    // A heap that a filter gets when it is opened.
    void GiveHeap(const std::string& filter) {
        filters->On("requirements", [](const TestFilterCall& call) {
            // The heap made on open is 16 MiB, and the 64 MiB announced here leave room for it. A
            // filter can't create a heap beyond the needs it has told.
            call.Get<DULSE_DiskRequirements>()->fixed = int64_t{64} << 20;
            return DULSE_SUCCESS;
        });
        filters->On(filter + " open", [this](const TestFilterCall& call) {
            handle = call.handle;
            return heaps->CreateHeap(16 << 20, &heap);
        });
        filters->On(filter + " close", [this](const TestFilterCall&) {
            heaps->DestroyHeap(heap);
            return DULSE_SUCCESS;
        });
    }

    const DULSE_DiskApiV1* const api =
        static_cast<const DULSE_DiskApiV1*>(FiltLib_GetApi(DULSE_DISK_API_V1));
    const DULSE_HeapApiV1* const heaps =
        static_cast<const DULSE_HeapApiV1*>(FiltLib_GetApi(DULSE_HEAP_API_V1));
    // Members are destroyed from the last to the first, so the module and the volumes are gone
    // before the kernel whose pointer they were given.
    std::unique_ptr<SimulatedKernel> kernel;
    std::unique_ptr<GarnVolumes> volumes;
    std::unique_ptr<FilterModule> module;
    std::unique_ptr<TestFilters> filters;
    std::string volume;
    std::string path;
    DiskLibHandle disk = nullptr;
    Heap* heap = nullptr;
    FiltLibDiskFilter* handle = nullptr;
};
