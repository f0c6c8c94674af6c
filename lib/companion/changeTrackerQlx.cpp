/*
 * Puts a kernel node before a disk's data file and reads from it which blocks were written; it
 * also builds mirror nodes over two open files. Attaching points the extent at the node and keeps
 * the data file's own handle in tracker->kernel, and detaching reverses that. In between, fetching
 * brings the node's bitmap into the tracker's maps. Both kinds of node are made by a system call,
 * opened by path and driven by ioctls. To take one down, its handle is closed first, then its name
 * is given to the folder's control node. The disk's requests are waited for before its handles are
 * swapped.
 */
#include "companion/changeTrackerQlx.h"

#include <cerrno>
#include <cstddef>
#include <cstring>
#include <vector>

#include "base/hostType.h"
#include "companion/changeTrackerInt.h"
#include "disk/changeTrackingInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "extent/garnInt.h"
#include "io/file.h"
#include "platform/kernelCalls.h"
#include "system/mlbStatus.h"
#include "system/utilSleep.h"

// The format has to be a string literal, since the prefix and the newline are joined to it at
// compile time. __VA_OPT__ drops the comma when there are no arguments.
#define CBT_LOG(format, ...) Log("DISKLIB-CBT   : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

// Holds copies of both descriptors, so the caller must not close its own while the mirror exists.
struct ChangeTrackerMirror {
    FileIODescriptor source;
    FileIODescriptor destination;
    // Empty until the kernel has made the node. CreateMirror tells by this whether a failed
    // attempt left a node behind that has to be disconnected.
    std::string path;
    ObjHandle node = 0;
};

namespace {

// Both folders end with a slash: "control" is appended directly, and cutting the folder's length
// off a path gives the bare node name back.
constexpr char trackingFolder[] = "/garn/devices/cbt/";
constexpr char mirrorFolder[] = "/garn/devices/svm/";

// One layout serves both drivers; what one of them doesn't use stays zero, because the requests
// are value-initialized. Packing matters: file stands at offset 132, where four bytes of padding
// would otherwise go in. At more than 7 KB, requests are put on the heap.
struct __attribute__((packed)) NodeRequest {
    char name[128];
    uint32_t reserved1;
    uint64_t file;
    uint64_t destination;  // these two of mirrors
    uint8_t reserved2[6];
    uint16_t option;
    uint8_t reserved3[7144];
    uint32_t isUsed;  // these three of tracking nodes
    uint32_t blockSize;
    uint64_t capacity;
    uint8_t reserved4[15];
};
static_assert(offsetof(NodeRequest, option) == 154);
static_assert(offsetof(NodeRequest, isUsed) == 7300);
static_assert(sizeof(NodeRequest) == 7331);

// FETCH, CAPACITY and HANDLE are asked of the open tracking node, DISCONNECT of the control node
// with the name as data. The fixed underlying type keeps the field four bytes wide in the request.
enum TrackingOperation : uint32_t {
    TRACKING_FETCH = 2,
    TRACKING_DISCONNECT = 4,
    TRACKING_CAPACITY = 5,
    TRACKING_HANDLE = 6,
};

struct __attribute__((packed)) TrackingRequest {
    TrackingOperation operation;
    uint32_t length;
    uint64_t reserved;
    void* data;
};
static_assert(sizeof(TrackingRequest) == 24);

enum MirrorOperation : uint32_t {
    MIRROR_DISCONNECT = 0,
    MIRROR_START = 2,
    MIRROR_END = 3,
    MIRROR_PROGRESS = 4,
};

// Without the reserved eight bytes of TrackingRequest this is 4 + 4 + 8 = 16 bytes, so the two
// kinds of request can't share a structure.
struct __attribute__((packed)) MirrorRequest {
    MirrorOperation operation;
    uint32_t length;
    void* data;
};
static_assert(sizeof(MirrorRequest) == 16);

// isComplete lies at 8 + 8 + 9 = 25 and status follows unaligned at 26; natural alignment would
// move it to 28.
struct __attribute__((packed)) MirrorState {
    uint64_t total;
    uint64_t done;
    uint8_t reserved1[9];
    uint8_t isComplete;
    uint32_t status;
    uint8_t reserved2[2];
};
static_assert(offsetof(MirrorState, isComplete) == 25 && sizeof(MirrorState) == 32);

struct __attribute__((packed)) MirrorName {
    uint32_t length;
    const char* name;
    uint32_t status;  // answer: of writes that were lost meanwhile
};
static_assert(sizeof(MirrorName) == 16);

// The type of the operation picks the overload, and with it the ioctl and the layout. data is used
// for input and for answers, and its length is cut to 32 bits.
ObjLibError Ask(ObjHandle node, TrackingOperation operation, void* data, size_t length) {
    TrackingRequest request = {operation, static_cast<uint32_t>(length), 0, data};
    return GarnIoctl(node, IOCTLCMD_GARN_CHANGE_TRACKING, &request);
}

ObjLibError Ask(ObjHandle node, MirrorOperation operation, void* data, size_t length) {
    MirrorRequest request = {operation, static_cast<uint32_t>(length), data};
    return GarnIoctl(node, IOCTLCMD_GARN_MIRROR, &request);
}

// The parameters borrow the characters of path and are zero where nothing is set. After success
// the handle belongs to the caller, who closes it with ObjLib_Close.
ObjLibError OpenNode(const std::string& path, uint32_t flags, ObjHandle* node) {
    ObjOpenParams open = {};
    open.objectID = path.c_str();
    open.openFlags = flags;
    open.ioManager = diskLibMiscOptions.aioMgrName;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.objClass = OBJ_CLASS_VDISK;
    return ObjLib_Open(&open, node);
}

// For what the kernel is asked of a node that isn't open.
ObjLibError OpenControl(const char* folder, ObjHandle* control) {
    const std::string path = std::string(folder) + "control";
    const ObjLibError error = OpenNode(path, GarnFlatGetObjOpenFlags(0), control);
    if (error != OBJLIB_SUCCESS) {
        CBT_LOG("Can't open control node %s: %s", path.c_str(), ObjLib_Err2String(error));
    }
    return error;
}

// sizeof doesn't evaluate its operand, so no request is built for the 128. snprintf cuts longer
// names to 127 characters and a NUL, and MakeNode relies on that when it copies without a check.
// Two 64-bit handles with "-cbtmirror" need at most 16 + 1 + 16 + 10 = 43 characters.
template <typename... Numbers>
std::string NodeName(const char* format, Numbers... numbers) {
    char name[sizeof NodeRequest().name];
    snprintf(name, sizeof name, format, numbers...);
    return name;
}

// Fills in only the name; the fields for the driver have to be set before. The name must fit into
// 128 bytes with its NUL.
bool MakeNode(const char* driver, const std::string& name, NodeRequest* request) {
    memcpy(request->name, name.c_str(), name.size() + 1);
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAKE_NODE, driver, request);
    if (status != MLB_OK) {
        CBT_LOG("Creating %s node %s failed with error 0x%x, %s.", driver, name.c_str(), status,
                MLB_ReturnStatusToString(status));
    }
    return status == MLB_OK;
}

// The extent whose file the kernel may write to; NULL for other disks.
GarnExtent* DataOf(DiskLibHandle handle) {
    // The tests depend on their order: the extent is checked for NULL before its interface is
    // read, and the comparison of DoRWv shows that it is of the kind GarnOf may be used on. A
    // handle of 0 counts as not open.
    Extent* extent = handle->chain->links->extents;
    const bool isThere = HostType_OSIsMlb() && extent != nullptr &&
                         extent->interface->DoRWv == GarnExtentCommonDoRWv &&
                         GarnOf(extent)->handle != 0;
    return isThere ? GarnOf(extent) : nullptr;
}

// Handle and file ID belong together and are both replaced before Opened() runs. Callers must have
// waited for the disk's requests, or some could still be using the former handle.
void PointAt(GarnExtent* extent, ObjHandle object, uint64_t fileID) {
    extent->handle = object;
    extent->ioFileID = fileID;
    extent->Opened();
}

// The tracker's error goes above the low eight bits: error 5 gives DISKLIB_CHANGETRACK | 0x500.
// Success must stay plain, without the CHANGETRACK bits.
constexpr DiskLibError FromTracker(ChangeTrackerError error) {
    return error == CHANGETRACKER_OK ? DISKLIB_SUCCESS : DISKLIB_CHANGETRACK | error << 8;
}

// Finds the node of the data file, or makes it.
bool FindNode(const KernelTracking& kernel, const std::string& name, uint64_t fileHandle) {
    // The path is derived from the data file's handle, so a node that exists already was named for
    // this same file and is used again.
    if (File_Exists(kernel.path.c_str())) {
        return true;
    }
    auto request = std::make_unique<NodeRequest>();
    request->file = fileHandle;
    request->isUsed = 1;
    request->blockSize = static_cast<uint32_t>(kernel.blockSize);
    request->capacity = kernel.capacity;
    return MakeNode("cbt", name, request.get());
}

// Expects a path within trackingFolder and the node's handle closed already. A failure is only
// logged, as Detach has nothing to return it with.
void Disconnect(const std::string& path) {
    constexpr uint32_t pause = 300000;  // microseconds
    const ObjLibError busy = ObjLib_MakeError(OBJLIB_ERRNO, EBUSY);
    std::string name = path.substr(strlen(trackingFolder));
    ObjHandle control = 0;
    ObjLibError error = OpenControl(trackingFolder, &control);
    if (error != OBJLIB_SUCCESS) {
        return;
    }
    const uint32_t retries = diskLibMiscOptions.lockRetries;
    // The first attempt is made even if lockRetries is 0; further ones follow only while the
    // answer is EBUSY. With lockRetries = 3 there are three attempts with two pauses, 0.6 seconds
    // in all, logged as "1 of 2" and "2 of 2".
    for (uint32_t attempt = 0; attempt == 0 || (error == busy && attempt < retries); attempt++) {
        if (attempt > 0) {
            CBT_LOG("CBT disconnect retry %u of %u", attempt, retries - 1);
            Util_Usleep(pause);
        }
        error = Ask(control, TRACKING_DISCONNECT, name.data(), name.size() + 1);
    }
    ObjLib_Close(&control);
    if (error != OBJLIB_SUCCESS) {
        CBT_LOG("Cannot disconnect CBT handle %s: %s", name.c_str(), ObjLib_Err2String(error));
    }
}

bool GetFileHandle(const FileIODescriptor& file, uint64_t* handle) {
    if (Kernel_Ioctl(file.descriptor, IOCTLCMD_GARN_GET_FILE_HANDLE, handle) == 0) {
        return true;
    }
    Warning("DISKLIB-CBT   : Cannot get file handle of %s.\n", FileIO_Filename(&file));
    return false;
}

// Makes the mirror's node and opens it in both ways.
bool BuildMirror(ChangeTrackerMirror* mirror, FileIODescriptor* file) {
    constexpr uint16_t option = 256;
    auto request = std::make_unique<NodeRequest>();
    uint64_t source = 0;
    uint64_t destination = 0;
    // A negative size means failure. It is tested below before the cast to unsigned would turn it
    // into a huge length.
    const int64_t size = FileIO_GetSize(&mirror->source);
    if (!GetFileHandle(mirror->source, &source) ||
        !GetFileHandle(mirror->destination, &destination) || size < 0) {
        return false;
    }
    // The destination gets the source's length before the node is made over both files.
    KernelFileLength length = {static_cast<uint64_t>(size),
                               KERNEL_LENGTH_ALLOCATES | KERNEL_LENGTH_ZEROES};
    if (Kernel_Ioctl(mirror->destination.descriptor, IOCTLCMD_GARN_SET_FILE_LENGTH, &length) != 0) {
        Warning("DISKLIB-CBT   : Failed to grow destination file %s to %ld bytes.\n",
                FileIO_Filename(&mirror->destination), size);
        return false;
    }
    request->file = source;
    request->destination = destination;
    request->option = option;
    // Handles 0x1a and 0x2b give "1a-2b-cbtmirror", so each pair of files has a name of its own.
    const std::string name = NodeName("%lx-%lx-cbtmirror", source, destination);
    if (!MakeNode("svm", name, request.get())) {
        return false;
    }
    // Set only now that the node exists. From here on a failure has to be undone by DestroyMirror,
    // which CreateMirror sees to.
    mirror->path = mirrorFolder + name;
    constexpr uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    // The node is opened twice: as an object for the ioctls, and as a file for the owner's reads
    // and writes. If the first fails, the second isn't tried and file stays invalid.
    return OpenNode(mirror->path, GarnFlatGetObjOpenFlags(0), &mirror->node) == OBJLIB_SUCCESS &&
           FileIO_Open(file, mirror->path.c_str(), access, FILEIO_OPEN) == FILEIO_SUCCESS;
}

}  // namespace

// --- Tracking

DiskLibError ChangeTrackerQlx_Attach(DiskLibHandle handle) {
    constexpr DiskLibOpenFlags untracked = OPEN_NOIO | OPEN_RDONLY | OPEN_NOFILTERS;
    ChangeTracker* tracker = handle->changeTracker;
    GarnExtent* extent = tracker != nullptr ? DataOf(handle) : nullptr;
    // Success here also means that no node is needed: for other disks, for these open flags, or
    // because one is attached already. Callers learn from IsActive whether there is one.
    if (extent == nullptr || (handle->openFlags & untracked) != 0 || tracker->kernel != nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Requests in flight still use the data file's handle, which is about to be replaced in the
    // extent.
    DiskLibWaitForRequests(handle);
    auto kernel = std::make_unique<KernelTracking>();
    kernel->dataHandle = extent->handle;
    kernel->dataFileID = extent->ioFileID;
    // The tracker counts in sectors, the kernel in bytes. With sectors of 512 bytes, a block of
    // 128 sectors becomes 65536.
    kernel->capacity = tracker->capacity * DISKLIB_SECTOR_SIZE;
    kernel->blockSize = tracker->blockSize * DISKLIB_SECTOR_SIZE;
    uint64_t fileHandle = 0;
    uint64_t nodeHandle = 0;
    DiskLibError error = GarnFlatGetFileHandle(extent->handle, &fileHandle);
    if (DiskLibOk(error)) {
        const std::string name = NodeName("%lx-cbt", fileHandle);
        kernel->path = trackingFolder + name;
        const bool isThere = FindNode(*kernel, name, fileHandle) &&
                             OpenNode(kernel->path, GarnFlatGetObjOpenFlags(handle->openFlags),
                                      &kernel->node) == OBJLIB_SUCCESS;
        error = isThere ? GarnFlatGetFileHandle(kernel->node, &nodeHandle) : DISKLIB_CHANGETRACK;
    }
    // The extent hasn't been changed yet, so the disk goes on with its data file. kernelFailed
    // makes later calls of UpdateChangeInfo report CHANGETRACKER_NOFILTER instead of success.
    if (!DiskLibOk(error)) {
        CBT_LOG("Cannot track what the kernel writes to %s.", extent->fileName.c_str());
        if (kernel->node != 0) {
            ObjLib_Close(&kernel->node);
        }
        tracker->kernelFailed = true;
        return FromTracker(CHANGETRACKER_ERRFILTER);
    }
    PointAt(extent, kernel->node, nodeHandle);
    tracker->kernel = std::move(kernel);
    return DISKLIB_SUCCESS;
}

// Fetches nothing: changes that are still to be taken over need a call of UpdateChangeInfo before.
// The extent is pointed back at the data file before the node is closed, so that it never holds a
// closed handle.
void ChangeTrackerQlx_Detach(DiskLibHandle handle) {
    ChangeTracker* tracker = handle->changeTracker;
    GarnExtent* extent = tracker != nullptr ? DataOf(handle) : nullptr;
    if (extent == nullptr || tracker->kernel == nullptr) {
        return;
    }
    const std::unique_ptr<KernelTracking> kernel = std::move(tracker->kernel);
    DiskLibWaitForRequests(handle);
    PointAt(extent, kernel->dataHandle, kernel->dataFileID);
    ObjLib_Close(&kernel->node);
    Disconnect(kernel->path);
}

bool ChangeTrackerQlx_IsActive(DiskLibHandle handle) {
    const ChangeTracker* tracker = handle->changeTracker;
    return tracker != nullptr && tracker->kernel != nullptr;
}

DiskLibError ChangeTrackerQlx_UpdateChangeInfo(DiskLibHandle handle, uint64_t* first,
                                               uint64_t* second) {
    constexpr size_t numbers = 2;  // before the bits
    ChangeTracker* tracker = handle->changeTracker;
    // The two numbers are left untouched on these early returns, so callers should set them
    // beforehand.
    if (tracker == nullptr || (handle->openFlags & (OPEN_NOIO | OPEN_RDONLY)) != 0) {
        return DISKLIB_SUCCESS;
    }
    const KernelTracking* kernel = tracker->kernel.get();
    if (kernel == nullptr) {
        return tracker->kernelFailed ? FromTracker(CHANGETRACKER_NOFILTER) : DISKLIB_SUCCESS;
    }
    // A partial block at the end counts as one. For 100 blocks the buffer has 2 + 2 = 4 words, 32
    // bytes, while the kernel is asked for 16 + 13 = 29, so the answer fits.
    const uint64_t blocks = (kernel->capacity + kernel->blockSize - 1) / kernel->blockSize;
    std::vector<uint64_t> answer(numbers + (blocks + 63) / 64);
    const ObjLibError objError = Ask(kernel->node, TRACKING_FETCH, answer.data(),
                                     numbers * sizeof(uint64_t) + (blocks + 7) / 8);
    ChangeTrackerError error = CHANGETRACKER_ERRFILTER;
    if (objError != OBJLIB_SUCCESS) {
        CBT_LOG("Error extracting change info from kernel: %s.", ObjLib_Err2String(objError));
    } else {
        const OwnedChangeMap map = ChangeMapCreate(tracker);
        // Block 70 is bit 6 of the second word.
        const auto isSet = [](void* context, uint64_t index) {
            return (static_cast<const uint64_t*>(context)[index / 64] >> (index % 64) & 1) != 0;
        };
        error = map != nullptr
                    ? ChangeTracker_UpdateChanges(map.get(), 0, blocks, isSet, &answer[numbers])
                    : CHANGETRACKER_NOMEM;
        if (error == CHANGETRACKER_OK) {
            error = ChangeTrackerAddChanges(tracker, map.get());
        }
        // A failed fetch doesn't come here, only a failure after it: those bits can't be asked for
        // again, so the history has a gap.
        if (error != CHANGETRACKER_OK) {  // the kernel has forgotten them
            tracker->invalid = true;
        }
    }
    tracker->kernelFailed = error != CHANGETRACKER_OK;
    if (first != nullptr) {
        *first = answer[0];
    }
    if (second != nullptr) {
        *second = answer[1];
    }
    return FromTracker(error);
}

// Takes the node's handle directly, so no open disk is needed. Bytes are turned into whole
// sectors, and a remainder is dropped.
ObjLibError ChangeTrackerQlx_ChangeDiskCapacity(uint32_t objHandle, uint64_t capacity,
                                                uint32_t flag) {
    struct __attribute__((packed)) {
        uint64_t sectors;
        uint32_t sectorSize;
        uint32_t flag;
    } data = {capacity / DISKLIB_SECTOR_SIZE, DISKLIB_SECTOR_SIZE, flag};
    return Ask(objHandle, TRACKING_CAPACITY, &data, sizeof data);
}

// Without a node this is a success, so callers needn't ask IsActive first.
ObjLibError ChangeTrackerQlx_UpdateHandle(DiskLibHandle handle, uint64_t fileHandle) {
    const ChangeTracker* tracker = handle->changeTracker;
    return tracker != nullptr && tracker->kernel != nullptr
               ? Ask(tracker->kernel->node, TRACKING_HANDLE, &fileHandle, sizeof fileHandle)
               : OBJLIB_SUCCESS;
}

bool ChangeTrackerQlx_GetTarget(DiskLibHandle handle, KernelTarget* target) {
    if (!ChangeTrackerQlx_IsActive(handle)) {
        return ChainQlxGetTarget(handle->chain, target);
    }
    // The extent's own handle is the node's now, so the answer has to come from what Attach saved.
    const KernelTracking& kernel = *handle->changeTracker.load()->kernel;
    *target = {kernel.dataHandle, kernel.dataFileID};
    return true;
}

DiskLibError ChangeTrackerQlx_SetTarget(DiskLibHandle handle, const KernelTarget* target) {
    DiskLibWaitForRequests(handle);
    if (!ChangeTrackerQlx_IsActive(handle)) {
        ChainQlxSetTarget(handle->chain, target);
        return DISKLIB_SUCCESS;
    }
    // The kernel is told first. If it refuses, the saved handles stay as they were and Detach
    // returns to the former file. The extent isn't touched, as it points at the node.
    const ObjLibError error = ChangeTrackerQlx_UpdateHandle(handle, target->fileID);
    if (error == OBJLIB_SUCCESS) {  // the requests go there when the tracking ends
        KernelTracking* kernel = handle->changeTracker.load()->kernel.get();
        kernel->dataHandle = target->handle;
        kernel->dataFileID = target->fileID;
    }
    return DiskLib_MakeErrorFromObj(error);
}

uint32_t ChangeTrackerQlx_GetFD(DiskLibHandle handle) {
    const ChangeTracker* tracker = handle->changeTracker;
    return tracker != nullptr ? static_cast<uint32_t>(tracker->file.descriptor) : UINT32_MAX;
}

bool ChangeTrackerQlx_SetFD(DiskLibHandle handle, uint32_t descriptor) {
    ChangeTracker* tracker = handle->changeTracker;
    if (tracker == nullptr) {
        Warning("%s: cannot reset FD of a NULL changeTracker.\n", __func__);
        return false;
    }
    // Only the number is replaced; the former descriptor isn't closed here.
    tracker->file.descriptor = static_cast<int32_t>(descriptor);
    return true;
}

// --- Mirrors

bool ChangeTrackerQlx_CreateMirror(ChangeTrackerMirror** result, FileIODescriptor* file,
                                   const FileIODescriptor* source,
                                   const FileIODescriptor* destination) {
    // Until this succeeds the caller still owns both files, which is why the cleanup below asks
    // for neither of them back.
    auto* mirror = new ChangeTrackerMirror{*source, *destination, "", 0};
    FileIO_Invalidate(file);
    if (BuildMirror(mirror, file)) {
        *result = mirror;
        return true;
    }
    if (!mirror->path.empty()) {
        Warning("DISKLIB-CBT   : Cannot open mirror node %s. Destroying it.\n",
                mirror->path.c_str());
        ChangeTrackerQlx_DestroyMirror(&mirror, nullptr, nullptr);
    }
    // After DestroyMirror the pointer is NULL and this does nothing; it frees a mirror whose node
    // was never made.
    delete mirror;
    return false;
}

bool ChangeTrackerQlx_MirrorCopyStart(ChangeTrackerMirror* mirror) {
    const ObjLibError error = Ask(mirror->node, MIRROR_START, nullptr, 0);
    if (error != OBJLIB_SUCCESS) {
        CBT_LOG("Mirror node async copy failed for '%s': %s", mirror->path.c_str(),
                ObjLib_Err2String(error));
    }
    return error == OBJLIB_SUCCESS;
}

bool ChangeTrackerQlx_MirrorCopyEnd(ChangeTrackerMirror* mirror) {
    const ObjLibError error = Ask(mirror->node, MIRROR_END, nullptr, 0);
    if (error != OBJLIB_SUCCESS) {
        CBT_LOG("Failed to end async mirror copy: %s.", ObjLib_Err2String(error));
    }
    return error == OBJLIB_SUCCESS;
}

bool ChangeTrackerQlx_GetMirrorCopyProgress(ChangeTrackerMirror* mirror,
                                            ChangeTrackerProgress* progress) {
    MirrorState state = {};
    const ObjLibError error = Ask(mirror->node, MIRROR_PROGRESS, &state, sizeof state);
    if (error != OBJLIB_SUCCESS || state.status != MLB_OK) {
        DISKLIB_LOG(logWarning, "CBT   ", "Failed to copy mirror: %s",
                    error != OBJLIB_SUCCESS ? ObjLib_Err2String(error)
                                            : MLB_ReturnStatusToString(state.status));
        return false;
    }
    // When all is copied but the kernel hasn't finished, one less is reported: 4095 of 4096.
    // Callers may thus take done == total as the end. The test of total keeps 0 - 1 from wrapping
    // around.
    const bool isLate = state.isComplete == 0 && state.done == state.total && state.total > 0;
    *progress = {state.done - (isLate ? 1 : 0), state.total};
    return true;
}

bool ChangeTrackerQlx_DestroyMirror(ChangeTrackerMirror** result, FileIODescriptor* source,
                                    FileIODescriptor* destination) {
    // The mirror is freed on every way out, and the files are handed back before anything can
    // fail. So even after FALSE the caller has both again and must not try a second time.
    const std::unique_ptr<ChangeTrackerMirror> mirror(*result);
    *result = nullptr;
    if (source != nullptr) {
        *source = mirror->source;
    }
    if (destination != nullptr) {
        *destination = mirror->destination;
    }
    if (mirror->node != 0 && ObjLib_Close(&mirror->node) != OBJLIB_SUCCESS) {
        Warning("DISKLIB-CBT   :%s: Failed to close mirror node handle.\n", __func__);
        return false;
    }
    ObjHandle control = 0;
    if (OpenControl(mirrorFolder, &control) != OBJLIB_SUCCESS) {
        return false;
    }
    const std::string name = mirror->path.substr(strlen(mirrorFolder));
    // The request only points to the name, which has to outlive the ioctl. The length counts the
    // NUL.
    MirrorName request = {static_cast<uint32_t>(name.size() + 1), name.c_str(), MLB_OK};
    const ObjLibError error = Ask(control, MIRROR_DISCONNECT, &request, sizeof request);
    ObjLib_Close(&control);
    if (error != OBJLIB_SUCCESS || request.status != MLB_OK) {
        Warning("DISKLIB-CBT   :%s: Failed to disconnect mirror node '%s', or writes were lost.\n",
                __func__, name.c_str());
        return false;
    }
    return true;
}
