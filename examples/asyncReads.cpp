// Many reads at once, by the I/O manager "Generic".
#include <atomic>
#include <vector>

#include "io/genericAIOMgr.h"
#include "platform/hostRuntime.h"
#include "quellix/quellix.h"
#include "support.h"

namespace {

struct Reads {
    std::atomic<int> outstanding;
    std::atomic<DiskLibError> error;
};

// Runs on a thread of the library: it must be quick and mustn't close the disk.
void ReadDone(void* clientData, DiskLibError error) {
    auto* reads = static_cast<Reads*>(clientData);
    if (!DiskLibOk(error)) {
        reads->error = error;
    }
    reads->outstanding--;
    reads->outstanding.notify_one();
}

}  // namespace

int main() {
    const ExampleFolder folder;
    // The poll loop and the worker pool first, then the library, then the I/O manager.
    if (!HostRuntime_Start() || !Quellix_Init()) {
        return 1;
    }
    Quellix_InitAsync();
    AIOGeneric_Init();

    std::string path = folder / "disk.qld";
    constexpr int count = 64;
    constexpr uint64_t sectors = 128;
    Check(Quellix_CreateMonoFlat(DISKLIB_ADAPTER_LSILOGIC, nullptr, path.c_str(), count * sectors,
                                 false, 0, 0, nullptr, nullptr),
          "create a disk");
    DiskLibHandle disk = nullptr;
    Check(Quellix_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk), "open a disk");

    // The buffers live until the last callback.
    std::vector<char> buffer(count * sectors * DISKLIB_SECTOR_SIZE);
    Reads reads = {count, DISKLIB_SUCCESS};
    for (int i = 0; i < count; i++) {
        Quellix_Read(disk, i * sectors, sectors, &buffer[i * sectors * DISKLIB_SECTOR_SIZE],
                     ReadDone, &reads);
    }
    for (int left = reads.outstanding; left != 0; left = reads.outstanding) {
        reads.outstanding.wait(left);
    }
    Check(reads.error, "read");
    std::printf("%d reads, %zu KiB\n", count, buffer.size() >> 10);

    Check(Quellix_Close(disk), "close a disk");
    Quellix_Exit();
    HostRuntime_Stop();
    return 0;
}
