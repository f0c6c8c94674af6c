// Reads of an open virtual volume beside the same reads of its device.
//
// The devices of volumes have a fixed place, which only a privileged process may make. Where it is
// there already, it belongs to others.
#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>

#include "benchmarks/support/sideBySide.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "object/objLib.h"
#include "platform/kernel.h"
#include "platform/log.h"

namespace {

namespace fs = std::filesystem;

// Device() and the path of the .lck file are built from this name, and uri ends with it.
constexpr char volume[] = "naa.000102030405060708090a0b0c0d0e0f";
constexpr char uri[] =
    "plox://01234567-89ab-cdef-0123-456789abcdef/naa.000102030405060708090a0b0c0d0e0f";
constexpr char folder[] = "/garn/devices/plox";
constexpr size_t block = 4096;
constexpr size_t blocks = 1024;

// Knows files by a number, and nothing else.
constexpr KernelInterface kernel = {
    .Syscall = [](uint32_t, const uint64_t*, int32_t*) -> uint32_t { return 1; },
    .Ioctl =
        [](int, uint32_t, void* argument) {
            *static_cast<uint64_t*>(argument) = 1;
            return 0;
        },
    .Open = [](const char* path, int flags, uint32_t,
               mode_t mode) { return open(path, flags, mode); },
};

class Volume {
public:
    // Makes the folder and the files in it, puts the kernel interface in place and opens the
    // volume both ways. When the place exists already or can't be made, it returns early with
    // isOpen false and leaves the system as it was.
    Volume() {
        std::error_code error;
        // With the error argument, a lack of rights makes create_directories() return false
        // instead of throwing.
        if (fs::exists("/garn") || !fs::create_directories(folder, error)) {
            return;
        }
        // Set before anything is opened, so the destructor clears the folder away even when an
        // open fails later.
        mIsMade = true;
        // The stream is a temporary and closes at the end of the statement, so all 4 MiB are in
        // the file before it is opened below.
        std::ofstream(Device()) << std::string(block * blocks, 'x');
        std::ofstream(std::string(folder) + "/." + volume + ".lck") << "";
        Log_SetMaximumLevel(logWarning);
        Kernel_Install(&kernel);
        Kernel_SetHost(KernelHost::Hypervisor);
        ObjLib_Init();
        const ObjOpenParams params = {.objectID = uri,
                                      .openFlags = FILEIO_OPEN_ACCESS_READ,
                                      .basePath = folder,
                                      .objClass = OBJ_CLASS_GENERIC};
        isOpen = ObjLib_Open(&params, &object) == OBJLIB_SUCCESS &&
                 AIOMgr_Open(&device, Device().c_str(),
                             FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_UNBUFFERED, FILEIO_OPEN,
                             nullptr) == AIOMGR_SUCCESS;
    }
    ~Volume() {
        // Without this, a folder that belongs to others would be deleted below.
        if (!mIsMade) {
            return;
        }
        if (isOpen) {
            AIOMgr_Close(device);
            ObjLib_Close(&object);
        }
        ObjLib_Exit();
        Kernel_SetHost(KernelHost::Detected);
        Kernel_Install(nullptr);
        std::error_code error;
        fs::remove_all(folder, error);
        // Unlike remove_all(), this deletes a directory only when it is empty, so whatever else
        // has been put there stays. The inner one has to go first.
        fs::remove("/garn/devices", error);
        fs::remove("/garn", error);
    }
    Volume(const Volume&) = delete;
    Volume& operator=(const Volume&) = delete;

    ObjHandle object = 0;
    AIOHandle* device = nullptr;
    bool isOpen = false;

private:
    static std::string Device() {
        return std::string(folder) + "/" + volume;
    }

    bool mIsMade = false;
};

void Read(benchmark::State& state) {
    const Volume opened;
    // Returns before any request is made, as object and device can't be used unless both opens
    // succeeded.
    if (!opened.isOpen) {
        state.SkipWithError("no right to make devices");
        return;
    }
    // The device is opened unbuffered, which calls for aligned memory. aligned_alloc() wants a
    // size that is a multiple of the alignment, and its memory goes back through free().
    const std::unique_ptr<void, decltype(&free)> buffer(aligned_alloc(block, block), free);
    const iovec entry = {buffer.get(), block};
    SideBySide(
        state,
        [&] {
            // Reads blocks 0 to 15, the last at offset 61,440, well inside the 4 MiB of the
            // volume. All share one buffer, since the contents don't matter; the other side asks
            // for the same offsets.
            for (size_t i = 0; i < 16; i++) {
                const ObjIORequest request = {
                    .entries = &entry, .count = 1, .offset = i * block, .length = block};
                ObjLib_Queue(opened.object, &request);
            }
        },
        [&] {
            for (size_t i = 0; i < 16; i++) {
                AIOMgr_Queue(opened.device, &entry, 1, false, i * block, block, 0, nullptr,
                             nullptr);
            }
        });
}
BENCHMARK(Read)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
