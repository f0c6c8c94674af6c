/*
 * Answers the library's kernel calls inside the test process, with ordinary files below /garn in
 * place of volumes, devices and stored objects. The static functions in the table find the
 * instance through `current`. Syscall and Ioctl let `interfere` refuse a call, pass some to the
 * hooks that a test has set, and do the rest under mLock. Files are known by inode number: asking
 * for a handle enters the path in mFiles, where MoveData and FileOf look it up. The folders come
 * from Available(), so call it before making an instance.
 */
#include "support/simulatedKernel.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <ranges>
#include <vector>

#include "base/bitVector.h"
#include "io/fileVolume.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernelCalls.h"
#include "platform/kernelFiltersInt.h"
#include "support/tempDir.h"
#include "system/mlbStatus.h"

namespace fs = std::filesystem;

namespace {

// Everything that "/" has, and folders of our own beside it.
bool EnterOwnRoot() {
    const std::string root = "/mnt";
    const fs::path here = fs::current_path();
    // Static, as /garn stays bound to this folder for the rest of the process.
    static const TempDir garn;
    // The new namespace starts as a copy whose mounts may still be shared with the system, so they
    // are made private before the first mount. Unsharing also separates this thread's root and
    // working folder from those of threads that already run: they stay in the old root.
    if (unshare(CLONE_NEWNS) != 0 ||
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("none", root.c_str(), "tmpfs", 0, nullptr) != 0) {
        return false;
    }
    for (const auto& entry : fs::directory_iterator("/")) {
        const std::string target = root + entry.path().string();
        // Asked first, because is_directory() follows links. "/usr" is bound at "/mnt/usr", a link
        // is copied as it stands, and /mnt itself is left out, since it would contain itself.
        if (entry.is_symlink()) {
            fs::copy_symlink(entry.path(), target);
        } else if (entry.is_directory() && entry.path() != root) {
            mkdir(target.c_str(), 0755);
            mount(entry.path().c_str(), target.c_str(), nullptr, MS_BIND | MS_REC, nullptr);
        }
    }
    mkdir((root + "/garn").c_str(), 0755);
    if (mount(garn.path().c_str(), (root + "/garn").c_str(), nullptr, MS_BIND, nullptr) != 0 ||
        chroot(root.c_str()) != 0) {
        return false;
    }
    // chroot() leaves the working folder outside the new root; the same path is entered again
    // inside it.
    fs::current_path(here);
    fs::create_directories("/garn/volumes");
    fs::create_directories("/garn/store");
    fs::create_directories("/garn/devices/PMemDisk");
    // Programs are still to be started: their loader is one of these links.
    std::map<fs::path, fs::path> links;
    for (const auto& entry : fs::directory_iterator("/usr/lib64")) {
        if (entry.is_symlink()) {
            links[entry.path()] = fs::read_symlink(entry.path());
        }
    }
    // This hides the real folder, so the links were read before. What is made here from now on
    // stays in the tmpfs and doesn't reach the system's own folder.
    if (mount("none", "/usr/lib64", "tmpfs", 0, nullptr) != 0) {
        return false;
    }
    for (const auto& [link, target] : links) {
        fs::create_symlink(target, link);
    }
    return true;
}

// The kernel keeps this link up to date, so it gives the file's present path also after a rename.
std::string PathOf(int descriptor) {
    return fs::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
}

// The names get each other's contents at once, and the descriptors go with the names.
int SwapFiles(int one, int other) {
    // Keeps the first open file alive, as dup3() below closes what `one` referred to.
    const int kept = fcntl(one, F_DUPFD_CLOEXEC, 0);
    if (renameat2(AT_FDCWD, PathOf(one).c_str(), AT_FDCWD, PathOf(other).c_str(),
                  RENAME_EXCHANGE) != 0) {
        close(kept);
        return -1;
    }
    // With "a" open as 5 and "b" as 6, the name "a" now leads to b's old file, and 5 has to as
    // well. The numbers that the caller holds stay valid, and locks move with the open files.
    dup3(other, one, O_CLOEXEC);
    dup3(kept, other, O_CLOEXEC);
    return close(kept);
}

int Fail(int error) {
    errno = error;
    return -1;
}

}  // namespace

SimulatedKernel* SimulatedKernel::current;
const KernelInterface SimulatedKernel::table = {
    .Syscall = SimulatedKernel::Syscall,
    .Ioctl = SimulatedKernel::Ioctl,
    .Open = SimulatedKernel::Open,
};

bool SimulatedKernel::Available() {
    static const bool entered = EnterOwnRoot();
    return entered;
}

SimulatedKernel::SimulatedKernel() {
    // Set before the host gets the table, whose functions read it; the destructor takes the two
    // down in the opposite order.
    current = this;
    mHost = std::make_unique<HypervisorHost>(&table);
}

SimulatedKernel::~SimulatedKernel() {
    mHost.reset();
    current = nullptr;
    for (const char* folder : {"/garn/volumes", "/garn/store", "/garn/devices/PMemDisk"}) {
        for (const auto& entry : fs::directory_iterator(folder)) {
            fs::remove_all(entry.path());
        }
    }
}

std::string SimulatedKernel::AddVolume(const std::string& name, const std::string& type) {
    const std::string path = "/garn/volumes/" + name;
    fs::create_directories(path);
    mVolumes[path] = type;
    return path;
}

std::string SimulatedKernel::StoredFile(const std::string& uuid) const {
    return "/garn/store/" + uuid;
}

std::string SimulatedKernel::FileOf(uint64_t handle) const {
    const auto file = mFiles.find(handle);
    return file != mFiles.end() ? file->second : "";
}

// A lock that somebody else's stands in the way of isn't waited for. It goes with the descriptor.
// Those who only read share it.
int SimulatedKernel::Open(const char* path, int flags, uint32_t lock, mode_t mode) {
    constexpr uint32_t mandatory = 0x10000000;
    // Only a mandatory lock on a file opened for writing keeps all others out; every other
    // combination is shared.
    const bool exclusive = lock == mandatory && (flags & O_ACCMODE) != O_RDONLY;
    const int descriptor = open(path, flags, mode);
    if (strncmp(path, "/garn/devices/", strlen("/garn/devices/")) == 0) {
        return descriptor;  // the files behind a node are locked, not the node
    }
    if (descriptor >= 0 && flock(descriptor, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
        close(descriptor);
        return Fail(EBUSY);
    }
    // A rename between open() and flock() leaves the lock on a file that no longer has this name,
    // which the inode numbers show. If the name is gone, the next open() reports it or, with
    // O_CREAT, makes the file.
    struct stat opened, named;
    if (descriptor >= 0 && (fstat(descriptor, &opened) != 0 || stat(path, &named) != 0 ||
                            opened.st_ino != named.st_ino)) {
        close(descriptor);
        return Open(path, flags, lock, mode);  // it was replaced before it was locked
    }
    return descriptor;
}

uint32_t SimulatedKernel::Syscall(uint32_t number, const uint64_t* arguments, int32_t*) {
    const uint32_t refusal = current->interfere ? current->interfere(number) : 0;
    if (refusal != 0) {
        return refusal;
    }
    if (number == SYSCALL_GET_API_CHECKSUM) {
        *reinterpret_cast<uint32_t*>(arguments[0]) = kernelApiChecksum;
        return MLB_OK;
    }
    if (number == SYS_prctl) {
        strcpy(reinterpret_cast<char*>(arguments[1]), "test");
        return MLB_OK;
    }
    if (number >= KSO_SYSCALL_GET && number <= KSO_SYSCALL_TYPE) {
        return current->sysInfo ? current->sysInfo(number, arguments) : MLB_NOT_FOUND;
    }
    const bool isForFilters = (number >= KERNEL_FILTMOD_ATTACH && number <= KERNEL_FILTMOD_RUN) ||
                              number == KERNEL_FILTMOD_RETURN;
    if (isForFilters) {
        return current->filterCall ? current->filterCall(number, arguments) : MLB_NOT_SUPPORTED;
    }
    // The hooks above run without the lock and may come back here. mapDevice and createDevice run
    // with it, and one thread can't take a std::mutex twice, so they mustn't make calls that get
    // this far.
    const std::lock_guard lock(current->mLock);
    if (number == SYSCALL_MAP_DEVICE && current->mapDevice) {
        return current->mapDevice(arguments);
    }
    const auto* driver = reinterpret_cast<const char*>(arguments[0]);
    if (number == SYSCALL_MAKE_NODE && current->createDevice && strcmp(driver, "PMemDisk") != 0) {
        return current->createDevice(driver, reinterpret_cast<const void*>(arguments[1]));
    }
    return current->Store(number, arguments);
}

uint32_t SimulatedKernel::Store(uint32_t number, const uint64_t* arguments) {
    const auto* name = reinterpret_cast<const char*>(arguments[0]);
    const auto found = objects.find(name);
    if (number == SYSCALL_MAKE_NODE) {
        const char* object = reinterpret_cast<const KernelPmemNodeRequest*>(arguments[1])->object;
        const std::string device = std::string("/garn/devices/") + name + "/" + object;
        if (fs::exists(device)) {
            return MLB_EXISTS;
        }
        if (objects.count(object) == 0) {
            return MLB_NOT_FOUND;
        }
        // Node and stored file are one inode: what is written through one shows in the other, and
        // a resize reaches both. "object-1" of PMemDisk becomes /garn/devices/PMemDisk/object-1.
        fs::create_hard_link(StoredFile(object), device);
        return MLB_OK;
    }
    if (number == SYSCALL_PMEM_CREATE) {
        const std::string uuid = "object-" + std::to_string(objects.size() + 1);
        objects[uuid] = arguments[1];
        std::ofstream(StoredFile(uuid)).close();
        fs::resize_file(StoredFile(uuid), arguments[1]);
        strncpy(reinterpret_cast<char*>(arguments[2]), uuid.c_str(), arguments[3]);
        return MLB_OK;
    }
    // An unknown object is a valid question here, so it is answered before the check that ends in
    // MLB_NOT_FOUND.
    if (number == SYSCALL_PMEM_EXISTS) {
        *reinterpret_cast<uint8_t*>(arguments[1]) = found != objects.end() ? 1 : 0;
        return MLB_OK;
    }
    if (number == SYSCALL_PMEM_GET_MAXIMUM_SIZE) {
        *reinterpret_cast<uint64_t*>(arguments[0]) = uint64_t{1} << 40;
        return MLB_OK;
    }
    if (found == objects.end()) {
        return MLB_NOT_FOUND;
    }
    switch (number) {
        case SYSCALL_PMEM_FINALIZE:
            return MLB_OK;
        case SYSCALL_PMEM_RESIZE:
            // Sizes are answered from the map while reads see the file, so both change together.
            found->second = arguments[1];
            fs::resize_file(StoredFile(name), arguments[1]);
            return MLB_OK;
        case SYSCALL_PMEM_REMOVE:
            fs::remove(StoredFile(name));
            objects.erase(found);
            return MLB_OK;
        case SYSCALL_PMEM_GET_SIZES:
            *reinterpret_cast<uint64_t*>(arguments[1]) = found->second;
            *reinterpret_cast<uint64_t*>(arguments[2]) = found->second;
            return MLB_OK;
        case SYSCALL_PMEM_GET_ALLOCATED: {
            auto* bits = reinterpret_cast<BitVector*>(arguments[4]);
            // Every bit of the caller's map is set, whatever range was asked for: the whole object
            // counts as allocated. numBits has to be filled in beforehand.
            BitVector_SetExtent(bits, 0, bits->numBits, true);
            return MLB_OK;
        }
        default:
            return MLB_NOT_SUPPORTED;
    }
}

int SimulatedKernel::Ioctl(int descriptor, uint32_t command, void* argument) {
    const uint32_t refusal = current->interfere ? current->interfere(command) : 0;
    if (refusal != 0) {
        return Fail(static_cast<int>(refusal));
    }
    const std::string path = PathOf(descriptor);
    if (command == IOCTLCMD_GARN_FILTERS && current->filterRequest) {
        const int error = current->filterRequest(path, argument);
        return error == 0 ? 0 : Fail(error);
    }
    const std::lock_guard lock(current->mLock);
    switch (command) {
        case IOCTLCMD_GARN_FS_GET_ATTR: {
            auto* attributes = static_cast<GarnAttributes*>(argument);
            attributes->fileBlockSize = current->fileBlockSize;
            attributes->physicalSectorSize = 512;
            // Folders of a distributed volume can be volumes themselves.
            for (const auto& [root, type] : std::views::reverse(current->mVolumes)) {
                // Backwards, "/garn/volumes/a/b" comes before "/garn/volumes/a", so the innermost
                // volume wins. The added slash keeps "/garn/volumes/ab" from matching
                // "/garn/volumes/a".
                if (path == root || path.starts_with(root + "/")) {
                    strncpy(attributes->subVolume, &root[root.rfind('/') + 1],
                            sizeof attributes->subVolume - 1);
                    strncpy(attributes->fsType, type.c_str(), sizeof attributes->fsType - 1);
                    strcpy(attributes->remote, type.starts_with("NFS") ? "server /share" : "");
                    return 0;
                }
            }
            return Fail(ENOTTY);
        }
        case IOCTLCMD_GARN_GET_FILE_HANDLE: {
            struct stat status;
            fstat(descriptor, &status);
            // A node before the file is another name of it, and goes away.
            std::string& name = current->mFiles[status.st_ino];
            struct stat known;
            // The name is empty at the first request, and out of date when the file was renamed or
            // its number used again. While it still leads to this inode it stays, even if the
            // descriptor was opened by another link.
            if (stat(name.c_str(), &known) != 0 || known.st_ino != status.st_ino) {
                name = path;
            }
            *static_cast<uint64_t*>(argument) = status.st_ino;
            return 0;
        }
        case IOCTLCMD_GARN_SET_FILE_LENGTH:
            // By path, since ftruncate() needs a descriptor that is open for writing.
            return truncate(path.c_str(),
                            static_cast<off_t>(static_cast<KernelFileLength*>(argument)->length));
        case IOCTLCMD_GARN_SWAP_FILES:
            return SwapFiles(descriptor, *static_cast<int32_t*>(argument));
        case IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE:
            *static_cast<uint32_t*>(argument) = current->transferSize;
            return 0;
        case IOCTLCMD_GARN_MOVEDATA:
            return current->MoveData(argument);
        default: {
            const int error =
                current->deviceIoctl ? current->deviceIoctl(path, command, argument) : ENOTTY;
            return error == 0 ? 0 : Fail(error);
        }
    }
}

int SimulatedKernel::MoveData(void* argument) {
    auto* block = static_cast<KernelMoveData*>(argument);
    std::fstream source(mFiles[block->source], std::ios::in | std::ios::binary);
    // `in` together with `out` opens the file without emptying it, which `out` alone would do.
    std::fstream destination(mFiles[block->destination],
                             std::ios::in | std::ios::out | std::ios::binary);
    for (uint32_t i = 0; i < block->numEntries; i++) {
        // An entry is read whole before any of it is written, so its two ranges may overlap.
        std::vector<char> data(block->entries[i].length);
        source.seekg(static_cast<std::streamoff>(block->entries[i].sourceOffset));
        source.read(data.data(), static_cast<std::streamsize>(data.size()));
        destination.seekp(static_cast<std::streamoff>(block->entries[i].destinationOffset));
        destination.write(data.data(), static_cast<std::streamsize>(data.size()));
        // Added to what the block holds, so the caller starts both counters at 0. Two entries of
        // 4096 bytes then give 8192 and 2.
        block->bytesMoved += data.size();
        block->entriesDone++;
    }
    return 0;
}
