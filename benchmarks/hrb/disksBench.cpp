// First-class disks, beside the least that their work takes. Nothing is measured without the right
// to make a datastore in /garn/volumes.
#include <unistd.h>

#include <filesystem>

#include "benchmarks/support/sideBySide.h"
#include "catalog/catalog.h"
#include "disk/diskLib.h"
#include "hrb/disk.h"
#include "hrb/treeSearch.h"
#include "platform/kernel.h"
#include "platform/log.h"

namespace {

namespace fs = std::filesystem;
using namespace HrbLib;

// Times a query for all that is known of a disk against one DiskLib open, and a search for disks
// against a plain walk through the folder. Both benchmarks share one Shelf, which Get makes at
// first use and which lasts until the process ends; its destructor then removes the folder. The
// process number in the path keeps runs at the same time apart. Where the folder can't be made,
// Get returns null and the benchmarks end without measuring anything.
const std::string root = "/garn/volumes/bench" + std::to_string(getpid());

// A hundred disks with two snapshots each.
class Shelf {
public:
    // Starts the library before it makes the datastore and the disks in it. uuids and paths run in
    // step: the same index means the same disk in both.
    Shelf() {
        Log_SetMaximumLevel(logError);
        Kernel_SetHost(KernelHost::LockingLinux);
        HrbLib_Init();
        DatastorePath::Create(root, datastore);
        gCatalog->SubscribeDatastore(datastore);
        for (int i = 0; i < 100; i++) {
            const IDisk::Uuid uuid = Make();
            IDisk::Snapshot snapshot;
            uint64_t pts = 0;
            disks.CreateSnapshot(datastore, uuid, "one", snapshot, pts);
            disks.CreateSnapshot(datastore, uuid, "two", snapshot, pts);
            uuids.push_back(uuid);
            // Asked after both snapshots, so this is the path as it stands with the whole chain in
            // place.
            paths.push_back(PathOf(uuid));
        }
    }
    // The library is shut down before its files are taken away.
    ~Shelf() {
        HrbLib_Exit();
        fs::remove_all(root);
    }
    // All disks get the same name, so only the identifier returned here tells them apart.
    IDisk::Uuid Make() const {
        DiskCreateParam request;
        request.datastore = datastore;
        request.capacityBytes = 1 << 20;
        request.diskType = DiskType::kThin;
        ObjectName::Create("disk", request.name);
        IDisk::Info info;
        uint64_t pts = 0;
        disks.Create(request, info, pts, nullptr, nullptr);
        return info->uuid;
    }
    std::string PathOf(const IDisk::Uuid& uuid) const {
        IDisk::Info info;
        disks.GetInfo(datastore, uuid, DiskInfo::kPath, info);
        return info->path->Value();
    }
    static Shelf* Get(benchmark::State& state) {
        static std::error_code failure;
        // create_directories gives false on an error, and with an error code it does not throw.
        // Being static, the attempt is made once, and both benchmarks see the same outcome.
        static const bool made = fs::create_directories(root, failure);
        if (made) {
            static Shelf shelf;
            return &shelf;
        }
        // The library wants the loop run and a time for each iteration. A whole second is
        // reported, so that it does not ask for many more.
        for (auto _ : state) {
            state.SetIterationTime(1);
        }
        return nullptr;
    }

    const DiskImpl disks;
    IDisk::Datastore datastore;
    std::vector<IDisk::Uuid> uuids;
    std::vector<std::string> paths;
};

// Against one open of the chain.
void Info(benchmark::State& state) {
    Shelf* const shelf = Shelf::Get(state);
    if (shelf == nullptr) {
        return;
    }
    // A counter for each side, so both go through the hundred disks in the same order, however
    // their turns fall.
    size_t number = 0;
    size_t other = 0;
    SideBySide(
        state,
        [&] {
            IDisk::Info info;
            return shelf->disks.GetInfo(shelf->datastore, shelf->uuids[number++ % 100],
                                        DiskInfo::kAll, info) == ECode::Success;
        },
        [&] {
            // The open, the information and their release all fall within the turn, just as the
            // other side creates and drops its Info within its own.
            DiskLibHandle disk = nullptr;
            DiskLibInfo* info = nullptr;
            const DiskLibError error =
                DiskLib_OpenWithInfo(shelf->paths[other++ % 100].c_str(), OPEN_NOIO | OPEN_PARENT,
                                     nullptr, &disk, &info);
            DiskLib_FreeInfo(info);
            DiskLib_Close(disk);
            return DiskLibOk(error);
        });
}
BENCHMARK(Info)->UseManualTime();

// Against a look at all files.
void Search(benchmark::State& state) {
    if (Shelf::Get(state) == nullptr) {
        return;
    }
    SideBySide(
        state,
        [&] {
            TreeSearch search(root, DiskPath::kExtension);
            std::string path;
            // An empty path marks the end of the search and any other code than Success stops it
            // as well.
            while (search.Next(path) == ECode::Success && !path.empty()) {
            }
        },
        [&] {
            // Looks at each entry below the root, and at the extension only for regular files. The
            // count is handed to DoNotOptimize so that the walk has a result that is used.
            size_t count = 0;
            for (const auto& entry : fs::recursive_directory_iterator(root)) {
                count += entry.is_regular_file() && entry.path().extension() == ".kelp";
            }
            benchmark::DoNotOptimize(count);
        });
}
BENCHMARK(Search)->UseManualTime();

}  // namespace
