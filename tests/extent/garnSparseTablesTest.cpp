// What the tables of sparse extents add to what all extents on the hypervisor's volumes do.
#include <atomic>
#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>

#include "base/bitVector.h"
#include "base/util.h"
#include "disk/diskLinkInt.h"
#include "extent/garnInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/genericAIOMgr.h"
#include "platform/hostRuntime.h"
#include "support/brelStore.h"
#include "support/diskFixture.h"
#include "support/hypervisorHost.h"
#include "support/outcome.h"
#include "system/mlbStatus.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t capacity = 1000;

// What the kernel says to an ioctl, as an errno value with 0 for success. It is global because the
// kernel's table holds plain function pointers, which can't capture anything. A test sets it
// before anything can reach the kernel, since calling an empty function throws.
std::function<int(uint32_t command, KernelDeltaDiskRequest* request)> answer;
// Turns the answer into the system's convention of -1 with errno set.
int Ioctl(int, uint32_t command, void* argument) {
    const int error = answer(command, static_cast<KernelDeltaDiskRequest*>(argument));
    errno = error;
    return error == 0 ? 0 : -1;
}
uint32_t Syscall(uint32_t number, const uint64_t* arguments, int32_t*) {
    // The checksum is the only call answered, through the address in the first argument, and it is
    // the very one that this code expects of a kernel.
    if (number != SYSCALL_GET_API_CHECKSUM) {
        return MLB_NOT_FOUND;
    }
    *reinterpret_cast<uint32_t*>(arguments[0]) = kernelApiChecksum;
    return MLB_OK;
}
constexpr KernelInterface kernel = {.Syscall = Syscall, .Ioctl = Ioctl};

// Requests of "Generic" are done by threads.
struct Runtime {
    Runtime() {
        EXPECT_TRUE(HostRuntime_Start());
        EXPECT_TRUE(AIOGeneric_InitEx(4));
    }
    ~Runtime() {
        HostRuntime_Stop();
    }
};

class GarnSparseTablesTest : public DiskTest {
protected:
    // The interface's Close frees it.
    static GarnExtent* Make(const ExtentInterface* interface, const std::string& name) {
        // Filled in by hand instead of by the interface's Open, so the file behind it needn't be a
        // valid sparse extent; the tests get by with four bytes of text.
        auto* extent = new GarnExtent();
        const ObjOpenParams open = {.objectID = name.c_str(),
                                    .openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                                    .ioManager = "Generic",
                                    .objClass = OBJ_CLASS_VDISK};
        EXPECT_EQ(ObjLib_Open(&open, &extent->objHandle), OBJLIB_SUCCESS);
        extent->interface = interface;
        extent->params.size = capacity;
        // Both fields hold the same handle, so there is one object to close, not two.
        extent->handle = extent->objHandle;
        extent->fileName = name;
        extent->objParams.reset(
            static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams))));
        // The type follows from the name, which lets the same function serve plain files and
        // objects of the distributed store.
        ObjLib_GetObjType(name.c_str(), &extent->objParams->objType);
        return extent;
    }
};

TEST_F(GarnSparseTablesTest, TheKernelShrinksSpaceEfficientFiles) {
    const Runtime runtime;
    WriteFile(folder / "file", "data");
    GarnExtent* extent = Make(&seSparseExtentInterface, folder / "file");
    const HypervisorHost host(&kernel);
    constexpr struct {
        int error;
        DiskLibError expected;
    } cases[] = {{0, DISKLIB_SUCCESS}, {ECANCELED, DISKLIB_CANCELLED}, {ENXIO, DISKLIB_CANCELLED}};
    // Being told ECANCELED and finding ENXIO both end as a cancelled shrink, not as an I/O error.
    for (const auto& [error, expected] : cases) {
        // Captures by value, because a worker thread may call it and it stays installed after this
        // turn of the loop.
        answer = [=](uint32_t command, KernelDeltaDiskRequest*) {
            EXPECT_EQ(command, IOCTLCMD_GARN_SHRINK_DISK);
            return error;
        };
        Accounted all(capacity * sectorSize);
        // The call only starts the work; what the kernel answered arrives through the record.
        ASSERT_EQ(ExtentShrink(extent, &all.record, nullptr, false, 1, nullptr), DISKLIB_ASYNC);
        EXPECT_EQ(all.Wait(), expected);
    }
    Accounted none(capacity * sectorSize);
    // Modes 0 and 1 are taken elsewhere in these tests. Mode 2 is refused by the call itself, so
    // there is nothing to wait for.
    EXPECT_EQ(ExtentShrink(extent, &none.record, nullptr, false, 2, nullptr), DISKLIB_INVAL);

    answer = [](uint32_t command, KernelDeltaDiskRequest* request) {
        if (command != IOCTLCMD_GARN_DELTADISKS) {  // whose volume it is
            // This first question may fail without the size request failing with it.
            return ENOTTY;
        }
        EXPECT_EQ(request->operation, KERNEL_DELTA_SIZE);
        request->size = 4711;
        return 0;
    };
    DiskLibSizeInfo size;
    EXPECT_DISK_OK(ExtentGetSize(extent, 1, &size));
    // The kernel's number comes back as it is, with no conversion from sectors.
    EXPECT_EQ(size.sizes[DISKLIB_SIZE_IN_USE], 4711);
    // The previous answer expects a size request, so one that agrees to everything takes its place
    // before closing.
    answer = [](uint32_t, KernelDeltaDiskRequest*) { return 0; };
    EXPECT_DISK_OK(ExtentClose(extent));
}

// A shrink goes on while others wait for their requests, until it is cancelled or the disk closed.
TEST_F(GarnSparseTablesTest, ARunningShrinkEndsWhenItIsToldTo) {
    const Runtime runtime;
    WriteFile(folder / "file", "data");
    const HypervisorHost host(&kernel);
    for (const bool byClose : {false, true}) {
        GarnExtent* extent = Make(&seSparseExtentInterface, folder / "file");
        std::atomic<bool> told = false;
        answer = [&](uint32_t command, KernelDeltaDiskRequest* request) {
            if (command == IOCTLCMD_GARN_SHRINK_DISK) {
                // Holds the worker inside the kernel call until the cancel request comes, so the
                // shrink can't end early by itself. If nobody cancelled, the test would hang here.
                told.wait(false);
                return ECANCELED;
            }
            EXPECT_EQ(request->operation, KERNEL_DELTA_SHRINK_CANCEL);
            told = true;
            told.notify_all();
            return 0;
        };
        Accounted shrink(capacity * sectorSize);
        ASSERT_EQ(ExtentShrink(extent, &shrink.record, nullptr, false, 0, nullptr), DISKLIB_ASYNC);
        // Still unfinished for certain, as the flag can't have been set yet.
        EXPECT_EQ(shrink.error, DISKLIB_ASYNC);
        if (!byClose) {
            // Cancelling is a request of its own with its own record. It succeeds, while the
            // shrink that it stops ends as cancelled.
            Accounted cancel(0);
            ASSERT_EQ(ExtentShrinkCancel(extent, &cancel.record), DISKLIB_ASYNC);
            EXPECT_EQ(cancel.Wait(), DISKLIB_SUCCESS);
            EXPECT_EQ(shrink.Wait(), DISKLIB_CANCELLED);
        }
        EXPECT_DISK_OK(ExtentClose(extent));
        // There is no wait before this check: when closed during a shrink, the extent has to
        // cancel it and see it finish before Close returns. That also keeps the flag alive for as
        // long as the worker uses it.
        EXPECT_EQ(shrink.error, DISKLIB_CANCELLED);
    }
}

TEST_F(GarnSparseTablesTest, DistributedStorageKnowsWhatIsAllocated) {
    BrelStore store;
    std::string text(8 * sectorSize, '\0');
    // With chunks of 2 sectors, sector 5 lies in chunk 2 and sector 2 in chunk 1. The base holds
    // only the former, the extent both.
    text[5 * sectorSize] = 'a';
    GarnExtent* base = Make(&brelSparseExtentInterface, store.Add(text));
    text[2 * sectorSize] = 'b';
    GarnExtent* extent = Make(&brelSparseExtentInterface, store.Add(text));
    // Writes the lowest chunk first, so "0110" means that chunks 1 and 2 are set.
    const auto bits = [](const BitVector* chunks) {
        std::string result;
        for (uint32_t i = 0; i < 4; i++) {
            result += BitVector_GetBit(chunks, i) ? '1' : '0';
        }
        return result;
    };

    uint64_t done = 0;
    const std::unique_ptr<DiskLibProgressRecord> progress(DiskLibProgressRecordCreate(
        8,
        [](void* data, uint64_t now, uint64_t) {
            *static_cast<uint64_t*>(data) = now;
            return true;
        },
        &done));
    BitVector* chunks = BitVector_Alloc(4);
    EXPECT_DISK_OK(ExtentGetAllocatedSectorChunks(extent, 2, 0, 8, 0, progress.get(), chunks));
    EXPECT_EQ(bits(chunks), "0110");
    // Progress is counted in sectors: 8, not 4 chunks.
    EXPECT_EQ(done, 8);
    // Clears the map, so that bits of the first question can't pass for results of the second.
    BitVector_SetExtent(chunks, 0, 4, false);
    EXPECT_DISK_OK(ExtentDiffAllocatedSectorChunks(extent, base, 2, 0, 8, chunks));
    // Chunk 2 is allocated in both and holds the same data, so only chunk 1 is left as a
    // difference.
    EXPECT_EQ(bits(chunks), "0100");
    // A base that may not be read can't be compared with.
    base->params.openFlags = OPEN_NOIO;
    EXPECT_EQ(ExtentDiffAllocatedSectorChunks(extent, base, 2, 0, 8, chunks), DISKLIB_INVAL);
    BitVector_Free(chunks);

    ObjExtParams params = {};
    // An extent of this type can't live in a plain file. The request has to fail before the file
    // is made, which the check for its absence confirms.
    params.objType = OBJ_TYPE_FILE;
    std::string path = folder / "file";
    DiskLibExtentCreateParam request = {};
    request.extentType = EXTENT_BREL_SPARSE;
    request.backingFile = path.data();
    request.length = 8;
    request.create = true;
    request.objParams = &params;
    EXPECT_EQ(ExtentCreate(&request, nullptr, 0, nullptr),
              DiskLib_MakeErrorFromObj(OBJLIB_INVALID_BACKEND));
    EXPECT_FALSE(File_Exists(path.c_str()));
    EXPECT_DISK_OK(ExtentClose(extent));
    EXPECT_DISK_OK(ExtentClose(base));
}

}  // namespace
