// A shelf of first-class disks, which go by identities of their own: a catalog on the datastore
// knows where each of them lies.
#include <unistd.h>

#include "catalog/catalog.h"
#include "catalog/diskInventory.h"
#include "hrb/disk.h"
#include "platform/kernel.h"
#include "support.h"

namespace {

// Creates two disks on a datastore, takes snapshots of one, deletes the other and lists what is
// there before and after. Shelf binds the disk calls to one datastore, and its callers name disks
// by the identity that Make returns. The library has to be initialised before a Shelf is made,
// because the constructor subscribes the datastore with the global catalog.
constexpr char datastores[] = "/garn/volumes";  // the folder of all datastores, on every host

// The code only decides whether the call failed; the text comes from the library's global error,
// so it must be read before another call can change it.
void Check(ECode result, const char* what) {
    if (result != ECode::Success) {
        std::fprintf(stderr, "Could not %s: %s\n", what, tse::gErr->message.str().c_str());
        std::exit(1);
    }
}

class Shelf {
public:
    explicit Shelf(const std::string& folder) {
        Check(HrbLib::DatastorePath::Create(folder, mDatastore), "name a datastore");
        Check(HrbLib::gCatalog->SubscribeDatastore(mDatastore), "use a datastore");
    }

    HrbLib::IDisk::Uuid Make(const char* name, uint64_t mebibytes) {
        HrbLib::DiskCreateParam request;
        request.datastore = mDatastore;
        // Mebibytes to bytes: 1024 << 20 is 1073741824. List shifts back by the same 20 bits.
        request.capacityBytes = mebibytes << 20;
        request.diskType = HrbLib::DiskType::kThin;
        Check(HrbLib::ObjectName::Create(name, request.name), "name a disk");
        HrbLib::IDisk::Info info;
        Check(mDisks.Create(request, info, mStamp, nullptr, nullptr), "make a disk");
        return info->uuid;
    }
    void Snapshot(const HrbLib::IDisk::Uuid& disk, const char* description) {
        HrbLib::IDisk::Snapshot snapshot;
        Check(mDisks.CreateSnapshot(mDatastore, disk, description, snapshot, mStamp),
              "take a snapshot");
    }
    void Delete(const HrbLib::IDisk::Uuid& disk) {
        Check(mDisks.Delete(mDatastore, disk, mStamp), "delete a disk");
    }

    // The inventory yields only identities, so name, size and snapshots are fetched for each disk
    // in turn.
    void List() const {
        std::vector<HrbLib::IDisk::Uuid> disks;
        // The temporary inventory works on this shelf's disks through a pointer and lasts just for
        // this statement.
        Check(HrbLib::DiskInventoryImpl(&mDisks).List(mDatastore, disks), "list the disks");
        std::printf("%zu disk(s)\n", disks.size());
        for (const HrbLib::IDisk::Uuid& disk : disks) {
            HrbLib::IDisk::Info info;
            std::vector<std::shared_ptr<HrbLib::DiskSnapshot>> snapshots;
            Check(mDisks.GetInfo(mDatastore, disk, HrbLib::DiskInfo::kAll, info),
                  "describe a disk");
            Check(mDisks.GetSnapshotInfo(mDatastore, disk, true, snapshots), "list snapshots");
            std::printf("  %s: %lu MiB\n", info->name->CValue(), info->capacityBytes >> 20);
            for (const auto& snapshot : snapshots) {
                std::printf("    %s\n", snapshot->description.c_str());
            }
        }
    }

private:
    const HrbLib::DiskImpl mDisks;
    HrbLib::IDisk::Datastore mDatastore;
    uint64_t mStamp = 0;  // of the last change, for hosts that follow the catalog
};

}  // namespace

int main() {
    std::error_code failure;
    // With an error code the call doesn't throw. The code isn't looked at, since access below
    // settles whether the folder can be used, even when it already existed.
    std::filesystem::create_directories(datastores, failure);
    if (access(datastores, W_OK) != 0) {
        std::printf("First make a folder for datastores: sudo install -d -m 1777 %s\n", datastores);
        return 0;
    }
    const ExampleFolder folder(datastores);
    Kernel_SetHost(KernelHost::LockingLinux);  // all hosts of a datastore lock the catalog's files
    HrbLib::HrbLib_Init();

    Shelf shelf(folder / "");
    const auto system = shelf.Make("system", 1024);
    const auto scratch = shelf.Make("scratch", 100);
    shelf.Snapshot(system, "before the update");
    shelf.Snapshot(system, "after the update");
    shelf.List();
    shelf.Delete(scratch);
    // Only "system" is left now, with its two snapshots.
    shelf.List();
    HrbLib::gCatalog->Prophylactica();  // a real host does this every few seconds, on a thread

    HrbLib::HrbLib_Exit();
    return 0;
}
