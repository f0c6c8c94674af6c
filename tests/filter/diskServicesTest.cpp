// What filters do with disks through the tables of services.
#include <sys/eventfd.h>
#include <unistd.h>

#include <cstring>

#include "base/bitVector.h"
#include "companion/diskLibSidecar.h"
#include "disk/diskLibDBInt.h"
#include "filter/diskServicesInt.h"
#include "filteredDisk.h"

namespace {

class DiskServicesTest : public FilteredDiskTest {
protected:
    const DULSE_DiskApiV2* const apiV2 =
        static_cast<const DULSE_DiskApiV2*>(FiltLib_GetApi(DULSE_DISK_API_V2));
    const DULSE_DiskApiV25* const apiV25 =
        static_cast<const DULSE_DiskApiV25*>(FiltLib_GetApi(DULSE_DISK_API_V25));
};

TEST_F(DiskServicesTest, TablesAreFoundByTheirExactNames) {
    EXPECT_NE(FiltLib_GetApi(DULSE_DISK_API_V27), nullptr);
    EXPECT_EQ(FiltLib_GetApi(PLUGIN_INTERFACE("plugin.iofilter.disk.api", "2.8")), nullptr);
    EXPECT_EQ(FiltLib_GetApi(PLUGIN_INTERFACE("plugin.ioFilter.disk.api", "1.0")), nullptr);
    EXPECT_EQ(apiV2->reserved1[0], nullptr);
    EXPECT_EQ(api->GetMaxOutstandingIOs(), 6144);
}

// More than the ring takes; each is sent twice.
TEST_F(DiskServicesTest, FiltersMakeRequestsOfTheirOwn) {
    static constexpr uint32_t count = 600;
    static std::atomic<uint32_t> done;
    done = 0;
    static const DULSE_DiskApiV25* rearming;
    rearming = apiV25;
    GiveHeap("dataProvider-29");
    ASSERT_EQ(OpenWith("dataProvider-29,cache-29"), DULSE_SUCCESS);
    ASSERT_DISK_OK(Write(0, count, 1));
    filters->TakeCalls();
    const DULSE_IOCompletionFn written = [](FiltLibDiskFilter* filter, DULSE_DiskIO* request,
                                            void* again, DulseStatus status) {
        EXPECT_EQ(status, DULSE_SUCCESS);
        if (again != nullptr) {
            rearming->Rearm(filter, request);
        }
        done++;
        done.notify_all();
        return again != nullptr ? DULSE_ASYNC : DULSE_SUCCESS;
    };
    const auto waitFor = [](uint32_t number) {
        for (uint32_t now = done; now != number; now = done) {
            done.wait(now);
        }
    };
    std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE, 2);
    std::vector<DULSE_DiskIO*> requests(count);
    for (uint32_t i = 0; i < count; i++) {
        ASSERT_EQ(api->AllocIO(handle, heap, 1, &requests[i]), DULSE_SUCCESS);
        requests[i]->flags = DULSE_IO_WRITE;
        requests[i]->offset = uint64_t{i} * DISKLIB_SECTOR_SIZE;
        requests[i]->vectors[0] = {data.data(), data.size()};
        api->SetCompletion(handle, requests[i], written, &data);
        api->HoldAndPassOn(handle, requests[i]);
    }
    waitFor(count);
    std::fill(data.begin(), data.end(), 3);
    for (DULSE_DiskIO* request : requests) {
        api->SetCompletion(handle, request, written, nullptr);
        api->HoldAndPassOn(handle, request);
    }
    waitFor(2 * count);
    EXPECT_DISK_OK(Read(0));  // behind all completions
    for (DULSE_DiskIO* request : requests) {
        EXPECT_EQ(api->AbortBelow(handle, request), DULSE_NOT_SUPPORTED);
        api->Release(handle, request);
    }
    EXPECT_EQ(disk->filtLib->allocated, 0);
    EXPECT_EQ(Stored().substr(0, count * DISKLIB_SECTOR_SIZE),
              std::string(count * DISKLIB_SECTOR_SIZE, 3));
    DULSE_DiskIO* tooLarge = nullptr;
    EXPECT_EQ(api->AllocIO(handle, heap, UINT32_MAX, &tooLarge), DULSE_NO_MEMORY);
}

TEST_F(DiskServicesTest, SidecarsAreChecked) {
    FiltLibSidecar* sidecar = nullptr;
    FiltLibDiskFilter* filter = nullptr;
    filters->On("open", [&](const TestFilterCall& call) {
        filter = call.handle;
        return DULSE_SUCCESS;
    });
    const auto during = [&](FiltLibStateFlags state, const auto& function) {
        disk->filtLib->state |= state;
        const DulseStatus status = function();
        disk->filtLib->state &= ~uint32_t{state};
        return status;
    };
    const auto create = [&](uint32_t key, uint64_t size) {
        return during(FILTLIB_STATE_ATTACH,
                      [&] { return api->CreateSidecar(filter, key, size, &sidecar); });
    };
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    EXPECT_EQ(create(6, 4096), DULSE_SIDECAR_LIMIT);
    EXPECT_EQ(create(1, 6144), DULSE_MISALIGNED);
    EXPECT_EQ(api->CreateSidecar(filter, 5, 8192, &sidecar), DULSE_NOT_SUPPORTED);
    ASSERT_EQ(create(5, 8192), DULSE_SUCCESS);
    FiltLibSidecar* first = sidecar;
    EXPECT_EQ(create(5, 8192), DULSE_ALREADY_EXISTS);

    alignas(4096) static char data[4096];
    alignas(4096) static char back[4096];
    memset(data, 'x', sizeof data);
    EXPECT_EQ(api->WriteSidecar(first, data, sizeof data, 4096), DULSE_SUCCESS);
    EXPECT_EQ(api->ReadSidecar(first, back, sizeof back, 4096), DULSE_SUCCESS);
    EXPECT_EQ(memcmp(data, back, sizeof data), 0);
    EXPECT_EQ(api->ReadSidecar(first, back, sizeof back, 8192), DULSE_OUT_OF_RANGE);
    EXPECT_EQ(api->ReadSidecar(first, back, UINT64_MAX - 4095, 4096), DULSE_OUT_OF_RANGE);
    EXPECT_EQ(api->ReadSidecar(first, back + 1, 4096, 0), DULSE_MISALIGNED);
    EXPECT_EQ(during(FILTLIB_STATE_GROW, [&] { return api->SetSidecarSize(first, 12288); }),
              DULSE_SUCCESS);
    uint64_t size = 0;
    EXPECT_EQ(api->GetSidecarSize(first, &size), DULSE_SUCCESS);
    EXPECT_EQ(size, 12288);
    const auto remove = [&] { return api->DeleteSidecar(filter, 5); };
    EXPECT_EQ(during(FILTLIB_STATE_CLOSE, remove), DULSE_BUSY);
    const auto close = [&] { return api->CloseSidecar(first); };
    EXPECT_EQ(during(FILTLIB_STATE_STUN, close), DULSE_NOT_SUPPORTED);
    EXPECT_EQ(during(FILTLIB_STATE_OPEN, close), DULSE_SUCCESS);
    EXPECT_EQ(during(FILTLIB_STATE_OPEN, close), DULSE_BAD_PARAM);  // it is gone
    EXPECT_EQ(api->ReadSidecar(first, back, sizeof back, 0), DULSE_BAD_PARAM);

    // What a filter leaves open is closed with the disk.
    const auto open = [&] { return api->OpenSidecar(filter, 5, &sidecar); };
    EXPECT_EQ(during(FILTLIB_STATE_OPEN, open), DULSE_SUCCESS);
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    EXPECT_EQ(during(FILTLIB_STATE_OPEN, open), DULSE_SUCCESS);
    EXPECT_EQ(api->ReadSidecar(sidecar, back, sizeof back, 4096), DULSE_SUCCESS);
    EXPECT_EQ(back[0], 'x');
    first = sidecar;

    // The host may let the sidecar be another object.
    ObjHandle own = 0;
    ASSERT_TRUE(Sidecar_Exists(disk->sidecars, "cache-29_5", nullptr, &own));
    const std::string other = volume + "/other";
    WriteFile(other, std::string(12288, 'o'));
    ObjHandle object = 0;
    ASSERT_DISK_OK(DiskLib_SidecarOpenWithoutDisk(other.c_str(), SIDECAR_OPEN, 0, 0, &object));
    EXPECT_DISK_OK(DiskLib_SidecarChangeHandle(disk, "cache-29_5", object));
    EXPECT_EQ(api->ReadSidecar(sidecar, back, sizeof back, 4096), DULSE_SUCCESS);
    EXPECT_EQ(back[0], 'o');
    EXPECT_EQ(ObjLib_Close(&own), OBJLIB_SUCCESS);
    EXPECT_EQ(during(FILTLIB_STATE_OPEN, close), DULSE_SUCCESS);
    EXPECT_EQ(during(FILTLIB_STATE_CLOSE, remove), DULSE_SUCCESS);
}

TEST_F(DiskServicesTest, SidecarsTakeAsynchronousRequests) {
    GiveHeap("cache-29");
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    disk->filtLib->state |= FILTLIB_STATE_ATTACH;
    FiltLibSidecar* sidecar = nullptr;
    ASSERT_EQ(api->CreateSidecar(handle, 1, 8192, &sidecar), DULSE_SUCCESS);
    ASSERT_TRUE(FiltLibSidecarAsyncIoSupported(sidecar));
    const int events = eventfd(0, 0);
    const DULSE_AioParams params = {heap, DULSE_AIO_OWN_EVENTFD, events};
    FiltLibAioContext* aio = nullptr;
    ASSERT_EQ(dulseAioApiV1.Create(&params, &aio), DULSE_SUCCESS);
    alignas(4096) static char data[4096];
    memset(data, 'y', sizeof data);
    static DulseStatus outcome;
    const FiltLibSidecarIOFn done = [](DulseStatus status, void* buffer, void*) {
        outcome = buffer == data ? status : DULSE_INVALID_ADDRESS;
    };
    const auto deliver = [&] {
        outcome = DULSE_ASYNC;
        uint64_t count = 0;
        EXPECT_EQ(read(events, &count, sizeof count), sizeof count);
        dulseAioApiV1.Deliver(aio, count);
        return outcome;
    };
    EXPECT_EQ(FiltLibWriteSidecarAsync(sidecar, heap, aio, data, 4096, 4096, done, nullptr),
              DULSE_SUCCESS);
    EXPECT_EQ(deliver(), DULSE_SUCCESS);
    memset(data, 0, sizeof data);
    EXPECT_EQ(FiltLibReadSidecarAsync(sidecar, heap, aio, data, 4096, 4096, done, nullptr),
              DULSE_SUCCESS);
    EXPECT_EQ(deliver(), DULSE_SUCCESS);
    EXPECT_EQ(data[4095], 'y');
    EXPECT_EQ(FiltLibReadSidecarAsync(sidecar, heap, aio, data, 4096, 8192, done, nullptr),
              DULSE_OUT_OF_RANGE);
    dulseAioApiV1.Destroy(aio);
    close(events);
    EXPECT_EQ(api->CloseSidecar(sidecar), DULSE_SUCCESS);
    disk->filtLib->state = 0;
}

TEST_F(DiskServicesTest, ADiskTellsAboutItself) {
    const std::string uuid = "60 00 c2 90 11 22 33 44-55 66 77 88 99 aa bb cc";
    DulseStatus dirty = DULSE_FAILURE;
    FiltLibDiskFilter* filter = nullptr;
    filters->On("open", [&](const TestFilterCall& call) {
        filter = call.handle;
        dirty = api->SetDirty(filter, true);
        return DULSE_SUCCESS;
    });
    ASSERT_EQ(OpenWith("cache-10"), DULSE_SUCCESS);
    EXPECT_EQ(dirty, DULSE_SUCCESS);
    bool isDirty = false;
    EXPECT_DISK_OK(DiskLibIsDirtyByFilter(disk, "cache-10", &isDirty));
    EXPECT_TRUE(isDirty);
    EXPECT_EQ(api->SetDirty(filter, false), DULSE_NOT_SUPPORTED);

    uint8_t bytes[16] = {};
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "uuid", uuid.c_str()));
    EXPECT_EQ(api->GetDiskUUID(filter, bytes), DULSE_SUCCESS);
    EXPECT_EQ(bytes[15], 0xCC);
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "uuid", "none"));
    EXPECT_EQ(api->GetDiskUUID(filter, bytes), DULSE_NOT_FOUND);

    uint32_t kind = 9;
    EXPECT_EQ(api->GetDiskAdapter(filter, &kind), DULSE_NOT_FOUND);
    FiltLib_DiskAdapterCallbackSet([](const char*, uint32_t* answer) {
        *answer = 4;
        return true;
    });
    EXPECT_EQ(api->GetDiskAdapter(filter, &kind), DULSE_SUCCESS);
    EXPECT_EQ(kind, 0);  // old filters don't know 4
    FiltLib_DiskAdapterCallbackSet(nullptr);
    DULSE_DiskInfo info = {};
    EXPECT_EQ(apiV2->GetDiskInfo(disk, &info), disk->filtLib);
    EXPECT_EQ(info.capacity, diskBytes);
    EXPECT_EQ(info.logicalSectorSize, 512);
}

TEST_F(DiskServicesTest, FiltersMakeAndOpenOtherDisks) {
    const std::string other = volume + "/other.qld";
    TestFilters::KnowPolicies();
    for (uint32_t type = 0; type < 3; type++) {
        EXPECT_EQ(api->CreateDisk(other.c_str(), type, diskBytes, "", nullptr), DULSE_SUCCESS)
            << type;
        EXPECT_EQ(FiltLib_DiskDelete(other.c_str(), 0), DULSE_SUCCESS);
    }
    EXPECT_EQ(api->CreateDisk(other.c_str(), 3, diskBytes, "", nullptr), DULSE_BAD_PARAM);
    EXPECT_EQ(FiltLib_DiskDelete(other.c_str(), 0), DULSE_NOT_FOUND);
    EXPECT_EQ(FiltLib_DiskRename(other.c_str(), path.c_str()), DULSE_ALREADY_EXISTS);

    DiskLibHandleInt* opened = nullptr;
    EXPECT_EQ(api->OpenDisk(path.c_str(), 0x0A, &opened), DULSE_BAD_PARAM);
    EXPECT_EQ(api->OpenDisk(path.c_str(), 0x04, &opened), DULSE_BAD_PARAM);
    EXPECT_EQ(api->OpenDisk(other.c_str(), 0, &opened), DULSE_NOT_FOUND);
    ASSERT_EQ(api->OpenDisk(path.c_str(), 0, &opened), DULSE_SUCCESS);
    EXPECT_EQ(api->CloseDisk(opened), DULSE_SUCCESS);
    EXPECT_EQ(api->CloseDisk(nullptr), DULSE_BAD_PARAM);
}

TEST_F(DiskServicesTest, AFilterReadsADiskThatItOpened) {
    const std::string other = Make("other");
    DiskLibHandle writing = Open(other);
    const std::vector<uint8_t> written(DISKLIB_SECTOR_SIZE, 7);
    ASSERT_DISK_OK(DiskLib_Write(writing, 5, 1, written.data(), nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(writing));
    GiveHeap("cache-29");
    DiskLibHandleInt* opened = nullptr;
    filters->On("cache-29 stun", [&](const TestFilterCall&) {  // any callback
        return api->OpenDisk(other.c_str(), DULSE_OPEN_READ_ONLY, &opened);
    });
    ASSERT_EQ(OpenWith("cache-29"), DULSE_SUCCESS);
    ASSERT_DISK_OK(Read(0));
    ASSERT_EQ(FiltLib_DiskStun(disk->filtLib, true, nullptr, nullptr, nullptr), DULSE_SUCCESS);
    FiltLibDiskFilter* opener = nullptr;
    EXPECT_EQ(apiV2->GetOpener(disk, &opener), DULSE_NO_ACCESS);
    ASSERT_EQ(apiV2->GetOpener(opened, &opener), DULSE_SUCCESS);

    std::vector<uint8_t> data(DISKLIB_SECTOR_SIZE);
    DULSE_DiskIO* request = nullptr;
    ASSERT_EQ(api->AllocIO(opener, heap, 1, &request), DULSE_SUCCESS);
    request->offset = 5 * DISKLIB_SECTOR_SIZE;
    request->vectors[0] = {data.data(), data.size()};
    static std::atomic<FiltLibDiskFilter*> told;
    told = nullptr;
    api->SetCompletion(
        opener, request,
        [](FiltLibDiskFilter* filter, DULSE_DiskIO*, void*, DulseStatus status) {
            EXPECT_EQ(status, DULSE_SUCCESS);
            told = filter;
            told.notify_all();
            return DULSE_SUCCESS;
        },
        nullptr);
    api->PassOn(opener, request);
    told.wait(nullptr);
    EXPECT_EQ(told, handle);
    EXPECT_EQ(data, written);
    EXPECT_EQ(api->CloseDisk(opened), DULSE_SUCCESS);
}

// The filters show what they want of what the chain holds.
TEST_F(DiskServicesTest, ScansPassTheFiltersAboveTheirOwner) {
    GiveHeap("dataProvider-29");
    ASSERT_EQ(OpenWith("dataProvider-29,cache-29"), DULSE_SUCCESS);
    ASSERT_DISK_OK(Write(128, 64, 1));
    ASSERT_DISK_OK(Write(2000, 8, 1));
    const auto scanAll = [&](uint64_t from) {
        FiltLibDiskScan* scan = nullptr;
        EXPECT_EQ(api->BeginScan(handle, heap, &scan), DULSE_SUCCESS);
        std::string found;
        uint64_t offset = from;
        uint64_t length = 0;
        while (api->NextUsedExtent(scan, &offset, &length) == DULSE_SUCCESS) {
            if (length != 0) {
                found += std::to_string(offset / 512) + "+" + std::to_string(length / 512) + " ";
            }
            offset += length;
        }
        api->EndScan(scan);
        return found;
    };
    EXPECT_EQ(scanAll(0), "128+64 2000+8 ");
    EXPECT_EQ(scanAll(130 * 512), "130+62 2000+8 ");
    filters->On("cache-29 extentGetPost", [](const TestFilterCall& call) {
        auto* query = call.Get<DULSE_DiskExtentQuery>();
        query->length = query->offset == 128 * 512 ? 512 : query->length;
        return DULSE_SUCCESS;
    });
    BitVector* chunks = BitVector_SafeAlloc(capacity / 8 + 1);
    EXPECT_EQ(FiltLib_DiskExtentGetChangedOrUsed(disk->filtLib, 0, 1, 8, 0, capacity, 0, nullptr,
                                                 nullptr, chunks),
              DULSE_SUCCESS);
    EXPECT_TRUE(BitVector_GetBit(chunks, 128 / 8));
    EXPECT_TRUE(BitVector_GetBit(chunks, 2000 / 8));
    EXPECT_FALSE(BitVector_GetBit(chunks, 2008 / 8));
    const DiskLibProgressFunc stop = [](void*, uint64_t, uint64_t) { return false; };
    EXPECT_EQ(FiltLib_DiskExtentGetChangedOrUsed(disk->filtLib, 0, 1, 8, 0, capacity, 0, stop,
                                                 nullptr, chunks),
              DULSE_CANCELLED);
    // A filter that leads back to where the scan was.
    filters->On("cache-29 extentGetPost", [](const TestFilterCall& call) {
        call.Get<DULSE_DiskExtentQuery>()->offset = 0;
        call.Get<DULSE_DiskExtentQuery>()->length = 0;
        return DULSE_SUCCESS;
    });
    EXPECT_EQ(FiltLib_DiskExtentGetChangedOrUsed(disk->filtLib, 0, 1, 8, 0, capacity, 0, nullptr,
                                                 nullptr, chunks),
              DULSE_FILTER_FAILURE);
    EXPECT_EQ(FiltLib_DiskExtentGetChangedOrUsed(nullptr, 0, 1, 8, 0, capacity, 0, nullptr, nullptr,
                                                 chunks),
              DULSE_BAD_PARAM);
    BitVector_Free(chunks);
}

}  // namespace
