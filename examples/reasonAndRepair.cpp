// Tells a user why something failed, and opens a disk whose host crashed.
#include <algorithm>
#include <deque>
#include <mutex>

#include "platform/log.h"
#include "support.h"

namespace {

// The last lines of the log. Codes say what kind of failure it was, these say which file, which
// number, which line.
std::mutex lock;
std::deque<std::string> lastLines;

void KeepLine(uint32_t, const char* text, size_t length) {
    const std::lock_guard hold(lock);
    lastLines.emplace_back(text, length);
    if (lastLines.size() > 3) {
        lastLines.pop_front();
    }
}

void Explain(const char* what, DiskLibError error) {
    const std::lock_guard hold(lock);
    std::printf("%s: %s\n", what, DiskLib_Err2String(error));
    for (const std::string& line : lastLines) {
        std::printf("    %s", line.c_str());
    }
    lastLines.clear();
}

// Leaves a data file as a crash does: one byte says whether it was closed.
void Crash(const std::string& path) {
    constexpr long uncleanShutdown = 72;
    if (std::FILE* file = std::fopen(path.c_str(), "r+b")) {
        std::fseek(file, uncleanShutdown, SEEK_SET);
        std::fputc(1, file);
        std::fclose(file);
    }
}

}  // namespace

int main() {
    Log_SetSink(KeepLine);
    Log_SetMaximumLevel(logInfo);
    const ExampleFolder folder;
    if (!DiskLib_Init()) {
        return 1;
    }

    std::string path = folder / "disk.qld";
    DiskLibCreateParam create = {};
    create.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    create.fileName = path.data();
    create.capacity = 2048;
    Explain("Without an adapter type", DiskLib_Create(&create, nullptr, nullptr));

    create.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    Check(DiskLib_Create(&create, nullptr, nullptr), "create a disk");
    Crash(folder / "disk-s001.qld");

    // What a repair would cost is known before it is done.
    DiskLibCheckResults* results = nullptr;
    Check(DiskLib_Check(path.c_str(), nullptr, &results), "check a disk");
    std::printf("Needs repair: %s, loses data: %s\n", results->needsRepair ? "yes" : "no",
                results->dataLoss ? "yes" : "no");
    DiskLib_CheckResultsFree(results);

    // With this flag a disk is repaired when it must be, and only if nothing is lost.
    DiskLibHandle disk = nullptr;
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT | OPEN_CHECK_REPAIR, nullptr, &disk),
          "open a disk");
    Check(DiskLib_Close(disk), "close a disk");
    DiskLib_Exit();
    Log_SetSink(nullptr);
    return 0;
}
