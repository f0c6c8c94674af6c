/*
 * Carries out file requests on a pool of worker threads and offers this to the AIO layer as a
 * table of functions. AIOGeneric_InitEx must have started the manager before a file is opened,
 * since opening uses its lock and list, and queueing its pool. Requests pass through Dispatch,
 * which has Perform do the work and then calls the completion; without a completion, or in forced
 * synchronous mode, the calling thread does the work itself. Files opened unbuffered have an
 * alignment, and requests that don't meet it go through buffers of whole blocks. Stopping waits
 * for the workers before the manager is freed.
 */
#include "io/genericAIOMgr.h"

#include <errno.h>
#include <string.h>
#include <strings.h>

#include <algorithm>
#include <list>
#include <mutex>
#include <new>
#include <shared_mutex>

#include "base/iov.h"
#include "base/owned.h"
#include "base/poolCtx.h"
#include "base/verify.h"
#include "io/aioMgrInt.h"
#include "io/fileIOInt.h"
#include "system/config.h"
#include "thread/mxUser.h"
#include "thread/worker.h"

namespace {

// The handle's area.
struct OpenFile : AIOMgrQueueingFile {
    // Each open file gets a class from Worker_GetClass, so that waiting for the class is waiting
    // for this file's requests.
    uint64_t workerClass;
    uint32_t alignment;  // what offsets, lengths and buffers must be multiples of; 0 for nothing
    // Of a file with an alignment: a write of part of a block reads and rewrites the whole block,
    // and must be alone; other writes share.
    std::shared_mutex writing;
};

// There is one at a time, held in `running`: AIOGeneric_InitEx makes it and Stop frees it.
struct Manager {
    MXUserExclLock* lock;
    std::list<OpenFile*> files;  // under the lock
    WorkerGroup* group;
    PoolCtx requests;
};

// NULL while the manager isn't started.
Manager* running;
// Kept apart from `running`, because AIOGeneric_Exit stops the manager but leaves it registered. A
// later start must then not register it twice.
bool isRegistered;

enum class Operation { read, write, ioctl, allocate };

// Which fields count depends on the operation. Those that a caller leaves out are zero or null, so
// an ioctl has no entries and an allocation no token.
struct Request {
    OpenFile* open;
    Operation operation;
    uint64_t offset;  // or what the ioctl asks for, or the size to allocate
    uint64_t bytes;   // or the ioctl's argument
    const iovec* entries;
    int count;
    uint32_t token;
    AIOMgrCmplFn completion;
    void* clientData;
    uint64_t moved;  // the outcome
    AIOMgrError error;
};

// A record of the request pool.
struct QueuedRequest {
    AIOMgrDue due;  // of a request that was done before it was queued
    Request request;
    AIOMgrEntries entries;
};

// Valid from GenericOpen, which builds the object in the area, to GenericClose, which destroys it.
OpenFile* Of(AIOHandle* handle) {
    return static_cast<OpenFile*>(handle->area);
}

bool IsAligned(const Request& request) {
    const uint32_t alignment = request.open->alignment;
    if (alignment == 0) {
        return true;
    }
    // All positions, addresses and lengths are joined by OR, so that one division tests them
    // together. This works because the alignment is a power of two: 1024 and 512 join to 1536, a
    // multiple of 512, while an address ending in 0x10 leaves a remainder.
    uint64_t bits = request.offset | request.bytes;
    for (int i = 0; i < request.count; i++) {
        bits |=
            reinterpret_cast<uint64_t>(request.entries[i].iov_base) | request.entries[i].iov_len;
    }
    return bits % alignment == 0;
}

// The whole blocks that a request touches, and memory for them.
struct Blocks {
    // The order of these members matters: they are initialised in this order, and each of the
    // later ones is computed from earlier ones.
    uint64_t start;
    size_t head;  // where the request begins in them
    size_t size;
    Owned<char> buffer;

    // With alignment 512, offset 700 and 1000 bytes, `start` is 512, `head` is 188 and `size` is
    // 1699 / 512 * 512 = 1536. The blocks then cover 512 to 2048, around the request's 700 to
    // 1700. The alignment must not be 0 here.
    explicit Blocks(const Request& request)
        : start(request.offset - request.offset % request.open->alignment),
          head(request.offset - start),
          size((head + request.bytes + request.open->alignment - 1) / request.open->alignment *
               request.open->alignment),
          buffer(AIOMgrAlignedBuffer(size)) {
        VERIFY(buffer != nullptr);
    }

    // Fills the buffer as far as the file reaches; `arrived` bytes. Only what keeps existing bytes
    // from arriving is a failure.
    FileIOResult Read(const FileIODescriptor* file, size_t* arrived) {
        const iovec entry = {buffer.get(), size};
        const FileIOResult result = FileIO_Preadv(file, &entry, 1, start, size, arrived);
        if (result == FILEIO_SUCCESS || result == FILEIO_END_OF_FILE) {
            return FILEIO_SUCCESS;
        }
        // Asking for the size may change errno, which still has to describe the failed read.
        const int error = errno;
        const int64_t length = FileIO_GetSize(file);
        errno = error;
        // The rest behind an odd end of the file may be refused as unaligned.
        return length > 0 && start + *arrived >= static_cast<uint64_t>(length) ? FILEIO_SUCCESS
                                                                               : result;
    }
};

FileIOResult ReadBlocks(const Request& request) {
    Blocks blocks(request);
    size_t arrived = 0;
    const FileIOResult result = blocks.Read(&request.open->file, &arrived);
    if (result != FILEIO_SUCCESS) {
        return result;
    }
    // A request that reaches beyond the end of the file fails as a whole: nothing is copied to the
    // caller, and the count of bytes moved stays 0.
    if (arrived < blocks.head + request.bytes) {
        return FILEIO_END_OF_FILE;
    }
    IOV_WriteBufToIov(blocks.buffer.get() + blocks.head, request.bytes, request.entries,
                      request.count);
    return FILEIO_SUCCESS;
}

// For requests whose offset and length are aligned but whose memory isn't. `head` is then 0 and
// `size` equals the request's bytes, so the buffer is filled completely and nothing has to be read
// first.
FileIOResult WriteWholeBlocks(const Request& request) {
    const Blocks blocks(request);
    IOV_WriteIovToBuf(request.entries, request.count, blocks.buffer.get(), blocks.size);
    return FileIO_Pwrite(&request.open->file, blocks.buffer.get(), blocks.size, blocks.start);
}

// Nobody else may write meanwhile.
FileIOResult WritePartOfBlocks(const Request& request) {
    const FileIODescriptor* file = &request.open->file;
    Blocks blocks(request);
    size_t arrived = 0;
    // The bytes around the request must come from the file, or writing whole blocks would destroy
    // them. If they can't be read, nothing is written.
    if (const FileIOResult result = blocks.Read(file, &arrived); result != FILEIO_SUCCESS) {
        return result;
    }
    char* const buffer = blocks.buffer.get();
    // Where the file ended before the request begins, the gap must read as zeros and not as
    // leftovers in the buffer.
    memset(buffer + arrived, 0, blocks.size - arrived);
    IOV_WriteIovToBuf(request.entries, request.count, buffer + blocks.head, request.bytes);

    const iovec entry = {buffer, blocks.size};
    size_t written = 0;
    const FileIOResult result =
        FileIO_Pwritev(file, &entry, 1, blocks.start, blocks.size, &written);
    // A file that ended within the blocks now ends where it did or where the request ends, not with
    // a block.
    const size_t length = std::max(arrived, std::min(written, blocks.head + request.bytes));
    const int error = errno;
    // With blocks of 512, a file of 600 bytes and 100 bytes written at 700, `start` is 512, `head`
    // 188 and `arrived` 88. After a full write `length` is max(88, min(512, 288)) = 288, and the
    // file is cut to 800. A failed cut is reported just when the write had succeeded, since an
    // earlier error matters more.
    if (arrived < blocks.size && written > length &&
        !FileIO_Truncate(file, blocks.start + length) && result == FILEIO_SUCCESS) {
        return FILEIO_ERROR;
    }
    // The cut may have changed errno, which belongs to the result of the write.
    errno = error;
    return result;
}

FileIOResult Write(const Request& request, size_t* done) {
    OpenFile* open = request.open;
    const bool isAligned = IsAligned(request);
    // There are three ways: aligned requests go straight to the file, those with just their memory
    // unaligned are copied into whole blocks, and the rest are read, changed and rewritten alone.
    // A file without an alignment counts as aligned, so the division by 0 isn't reached.
    if (!isAligned && (request.offset | request.bytes) % open->alignment != 0) {
        const std::unique_lock alone(open->writing);
        return WritePartOfBlocks(request);
    }
    // Stays empty for a file without an alignment, whose writes need no lock. Otherwise it is held
    // until the write has returned.
    std::shared_lock<std::shared_mutex> shared;
    if (open->alignment != 0) {
        shared = std::shared_lock(open->writing);
    }
    return isAligned ? FileIO_Pwritev(&open->file, request.entries, request.count, request.offset,
                                      request.bytes, done)
                     : WriteWholeBlocks(request);
}

FileIOResult Read(const Request& request, size_t* done) {
    return IsAligned(request) ? FileIO_Preadv(&request.open->file, request.entries, request.count,
                                              request.offset, request.bytes, done)
                              : ReadBlocks(request);
}

// Does the work in whatever thread calls it and leaves the outcome in `moved` and `error`; it
// calls no completion.
void Perform(Request* request) {
    const FileIODescriptor* file = &request->open->file;
    request->moved = 0;
    switch (request->operation) {
        case Operation::read:
        case Operation::write: {
            size_t done = 0;
            const FileIOResult result = request->operation == Operation::read
                                            ? Read(*request, &done)
                                            : Write(*request, &done);
            request->error = AIOMgrFromFileIO(result);
            // The ways through block buffers don't fill `done`, so a success counts as all the
            // bytes asked for.
            request->moved = result == FILEIO_SUCCESS ? request->bytes : done;
            break;
        }
        case Operation::ioctl:
            // The cast gives back the signed number that GenericPosixIoctl stored as an unsigned
            // one.
            request->error =
                AIOMgrIoctl(file, static_cast<int32_t>(request->offset), request->bytes);
            break;
        case Operation::allocate:
            // `moved` stays 0 here, as it does for an ioctl.
            request->error = FileIO_SetAllocSize(file, request->offset) ? AIOMGR_SUCCESS
                                                                        : AIOMgrFromErrno(errno);
            break;
    }
}

void Complete(const Request& request) {
    request.completion(request.clientData, request.token, request.moved, request.error);
}

void QueuedDone(void* data) {
    auto* finished = static_cast<QueuedRequest*>(data);
    // The completion comes first, because the request lies in the record. Once released, the
    // record may serve another request and must not be touched.
    Complete(finished->request);
    finished->entries.Forget();
    PoolCtx_Release(finished);
}

// As AIOMgrQueueingFile::Post.
void Post(AIOMgrQueueingFile* file, AIOMgrDue* due, WorkerFn done, void* data) {
    // The cast holds because GenericOpen sets this function in an OpenFile. `due` must live until
    // `done` has run, which is why it is part of the queued record.
    WorkerQueueDone(due, running->group, static_cast<OpenFile*>(file)->workerClass, done, data);
}

// The calling thread's part of a request: does it or hands it to the pool.
AIOMgrError Dispatch(Request request) {
    // Without a completion the outcome can be returned just as the result, so the work is done
    // before returning.
    if (request.completion == nullptr) {
        Perform(&request);
        return request.error;
    }
    // The completion runs before this returns. The result is still AIOMGR_ASYNC, since the outcome
    // has already gone to the completion and must not be handled twice.
    if (request.open->forcedSync > 0) {
        Perform(&request);
        Complete(request);
        return AIOMGR_ASYNC;
    }
    // A read that memory can serve needs no worker. Its outcome is filled in below, and it is
    // reported through Post, with the same QueuedDone as the others.
    const bool isDone =
        request.operation == Operation::read &&
        AIOMgrReadFromMemory(request.open, request.entries, static_cast<uint32_t>(request.count),
                             request.offset, request.bytes);
    auto* queued = static_cast<QueuedRequest*>(PoolCtx_Get(&running->requests));
    queued->entries.Keep(request.entries, static_cast<uint32_t>(request.count));
    queued->request = request;
    // The queued request takes its entries from the record and no longer from the caller's
    // pointer. QueuedDone ends this with Forget.
    queued->request.entries = queued->entries.entries();
    if (isDone) {
        queued->request.moved = request.bytes;
        queued->request.error = AIOMGR_SUCCESS;
        Post(request.open, &queued->due, QueuedDone, queued);
        return AIOMGR_ASYNC;
    }
    // The worker gets the record for the work and QueuedDone gets it afterwards, so nothing else
    // may release it in between.
    Worker_Queue(
        running->group, request.open->workerClass,
        [](void* data) { Perform(&static_cast<QueuedRequest*>(data)->request); }, queued,
        QueuedDone, queued);
    return AIOMGR_ASYNC;
}

void Stop() {
    Manager* manager = running;
    // The requests under way use the group, the pool and the files, so they must be finished
    // before any of these goes.
    Worker_WaitForGroup(manager->group);
    Worker_FreeGroup(manager->group);
    running = nullptr;
    // Files still open are just named in the log. They keep their descriptors, and GenericClose
    // can still close them, as it leaves the manager out when `running` is null.
    for (const OpenFile* open : manager->files) {
        Warning("AIOGNRC: handle %p not closed '%s'\n", static_cast<const void*>(open),
                FileIO_Filename(&open->file));
    }
    PoolCtx_FreeAll(&manager->requests);
    MXUser_DestroyExclLock(manager->lock);
    delete manager;
}

// The manager needs no area, since its state is in `running`. The handle's area must have room for
// the OpenFile that GenericOpen builds there.
void GenericGetSizes(uint64_t* managerSize, uint64_t* handleSize) {
    *managerSize = 0;
    *handleSize = sizeof(OpenFile);
}

bool GenericInit(AIOMgrEntry*) {
    // The threads and the pool were already started by AIOGeneric_InitEx.
    return true;
}

void GenericExit(AIOMgrEntry*) {
    // After this the next AIOGeneric_InitEx registers the manager again.
    isRegistered = false;
    if (running != nullptr) {
        Stop();
    }
}

AIOMgrError GenericOpen(AIOMgrEntry*, AIOHandle* handle, const char* path, uint32_t access,
                        uint32_t action) {
    // Built in memory that belongs to the handle, so it is never deleted; the destructor is called
    // by hand, here after a failure and otherwise in GenericClose.
    auto* open = new (handle->area) OpenFile;
    const AIOMgrError error = AIOMgrFileOpen(handle, path, access, action);
    if (error != AIOMGR_SUCCESS) {
        Log("AIOGNRC: Failed to open '%s' : %s (%lx) (%#x).\n", path, AIOMgr_Err2String(error),
            error, access);
        open->~OpenFile();
        return error;
    }
    // Unbuffered files take just whole, aligned blocks of 512 bytes. With 0 the other files skip
    // the block buffers and the write lock.
    open->alignment = (access & FILEIO_OPEN_ACCESS_UNBUFFERED) != 0 ? 512 : 0;
    open->workerClass = Worker_GetClass();
    open->Post = Post;
    const MXUserExclGuard locked(running->lock);
    // Comes last, so that the list holds just files that were opened completely.
    running->files.push_back(open);
    return AIOMGR_SUCCESS;
}

AIOMgrError GenericClose(AIOHandle* handle) {
    OpenFile* open = Of(handle);
    if (running != nullptr) {
        // Workers may still be using the descriptor, so their requests must end before it is
        // closed. If the manager is gone, Stop has already waited for them.
        Worker_WaitForClass(open->workerClass);
        const MXUserExclGuard locked(running->lock);
        running->files.remove(open);
    }
    const AIOMgrError error = AIOMgrFromFileIO(FileIO_Close(&open->file));
    open->~OpenFile();
    return error;
}

[[gnu::hot]] AIOMgrError GenericQueue(AIOHandle* handle, const iovec* entries, uint32_t count,
                                      bool write, uint64_t offset, uint64_t bytes, uint32_t token,
                                      AIOMgrCmplFn completion, void* clientData) {
    OpenFile* open = Of(handle);
    // The frequent simple case is done here without building a request. FileIOMoveAtOnce answers
    // true when it has moved everything; otherwise the full functions do the work and give the
    // error. Files with an alignment can't take this way, as their requests may need block buffers
    // and the lock.
    if (completion == nullptr && open->alignment == 0) {
        if (FileIOMoveAtOnce(&open->file, write, entries, count, offset, bytes)) {
            return AIOMGR_SUCCESS;
        }
        return AIOMgrFromFileIO((write ? FileIO_Pwritev : FileIO_Preadv)(
            &open->file, entries, static_cast<int>(count), offset, bytes, nullptr));
    }
    return Dispatch({.open = open,
                     .operation = write ? Operation::write : Operation::read,
                     .offset = offset,
                     .bytes = bytes,
                     .entries = entries,
                     .count = static_cast<int>(count),
                     .token = token,
                     .completion = completion,
                     .clientData = clientData});
}

AIOMgrError GenericPosixIoctl(AIOHandle* handle, int32_t request, uint64_t argument, uint32_t token,
                              AIOMgrCmplFn completion, void* clientData) {
    // The number passes through uint32_t so that a negative one isn't widened with its sign: -1 is
    // kept as 0xFFFFFFFF, and Perform turns it back into -1.
    return Dispatch({.open = Of(handle),
                     .operation = Operation::ioctl,
                     .offset = static_cast<uint32_t>(request),
                     .bytes = argument,
                     .token = token,
                     .completion = completion,
                     .clientData = clientData});
}

AIOMgrError GenericSetAllocSize(AIOHandle* handle, uint64_t size, AIOMgrCmplFn completion,
                                void* clientData) {
    return Dispatch({.open = Of(handle),
                     .operation = Operation::allocate,
                     .offset = size,
                     .completion = completion,
                     .clientData = clientData});
}

bool GenericWait(AIOHandle* handle) {
    // Waits for this file's class and leaves the requests of other files alone.
    return Worker_WaitForQueued(Of(handle)->workerClass);
}

AIOMgrError GenericTruncate(AIOHandle* handle, uint64_t size) {
    // A write of part of a block works out the file's end from what it has read, so the size must
    // not change before it is finished.
    const std::unique_lock alone(Of(handle)->writing);
    return AIOMgrFileTruncate(handle, size);
}

// The devices of the virtual machine that can have requests under way.
struct Devices {
    int ide = 0;
    int scsi = 0;
    int passThrough = 0;

    // Each further SCSI disk adds half of what the one before it did.
    int Threads() const {
        int threads = 2 * ide + passThrough + 1;
        // One IDE disk, two SCSI disks and one pass-through device give 2 + 1 + 1 + 16 + 8 = 28
        // threads. From the sixth SCSI disk on nothing is added, so these disks bring at most 31.
        for (int i = 0; i < std::min(scsi, 5); i++) {
            threads += 16 >> i;
        }
        return threads;
    }
};

void CountDevice(const char* bus, int controller, int unit, int* disks, int* passThrough) {
    if (!Config_GetBool(false, "%s%d:%d.present", bus, controller, unit)) {
        return;
    }
    // A device without a type counts as a disk. A type in neither list below is not counted at
    // all.
    const Owned<char> type(Config_GetString("disk", "%s%d:%d.deviceType", bus, controller, unit));
    const auto isOneOf = [&type](std::initializer_list<const char*> names) {
        return std::any_of(names.begin(), names.end(),
                           [&type](const char* name) { return strcasecmp(type.get(), name) == 0; });
    };
    if (isOneOf({"disk", "scsi-hardDisk", "ata-hardDisk", "rawDisk", "plainDisk"})) {
        ++*disks;
    } else if (isOneOf({"cdrom-raw", "cdrom-image", "atapi-cdrom", "scsi-passthru"})) {
        ++*passThrough;
    }
}

Devices CountDevices() {
    Devices devices;
    for (int controller = 0; controller < 2; controller++) {
        for (int unit = 0; unit < 2; unit++) {
            CountDevice("ide", controller, unit, &devices.ide, &devices.passThrough);
        }
    }
    for (int controller = 0; controller < 4; controller++) {
        // The units of a controller are looked at just if it is present and has hosted emulation
        // switched on; otherwise its disks add no threads.
        if (Config_GetBool(false, "scsi%d.present", controller) &&
            Config_GetBool(false, "scsi%d.hostedEmulation", controller)) {
            for (int unit = 0; unit < 16; unit++) {
                CountDevice("scsi", controller, unit, &devices.scsi, &devices.passThrough);
            }
        }
    }
    return devices;
}

}  // namespace

// Entries named Generic need the pool, the write lock or the list of files. The others come from
// functions that work on the file area alone.
const AIOMgrInterface gGenericAIOMgrInterface = {
    .name = "Generic",
    .GetSizes = GenericGetSizes,
    .Init = GenericInit,
    .Exit = GenericExit,
    .Open = GenericOpen,
    .Close = GenericClose,
    .Queue = GenericQueue,
    .QueueReserved = AIOMgrFileQueueReserved,
    .PosixIoctl = GenericPosixIoctl,
    .Wait = GenericWait,
    .GetSize = AIOMgrFileGetSize,
    .Truncate = GenericTruncate,
    .Sync = AIOMgrFileSync,
    .IsHandleAsync = AIOMgrQueueingFileIsAsync,
    .ForceSyncMode = AIOMgrQueueingFileForceSyncMode,
    .LogStats = nullptr,
    .SupportsFileSize = AIOMgrFileSupportsFileSize,
    .GetAllocSize = AIOMgrFileGetAllocSize,
    .SetAllocSize = GenericSetAllocSize,
    .GetFlags = AIOMgrFileGetFlags,
    .GetFD = AIOMgrFileGetFD,
};

bool AIOGeneric_Init(void) {
    // 0, which is also the default, means that the number is worked out from the configured
    // devices.
    int threads = Config_GetLong(0, "aiomgr.numThreads");
    if (threads != 0) {
        Log("AIOGNRC: numThreads=%d\n", threads);
    } else {
        const Devices devices = CountDevices();
        threads = devices.Threads();
        Log("AIOGNRC: numThreads=%d ide=%d, scsi=%d, passthru=%d\n", threads, devices.ide,
            devices.scsi, devices.passThrough);
    }
    return AIOGeneric_InitEx(static_cast<uint32_t>(threads));
}

bool AIOGeneric_InitEx(uint32_t maxThreads) {
    // A manager that is already running is kept, so `maxThreads` counts just for the call that
    // starts it.
    if (running == nullptr) {
        auto* manager = new Manager{
            .lock = MXUser_CreateExclLock("aioGenericLock", RANK_LEAF),
            .group = Worker_AllocateGroupExImpl(std::max(maxThreads, 1U), 0, "AIOGeneric_InitEx")};
        PoolCtx_Init(&manager->requests, sizeof(QueuedRequest));
        // Set once the pool is ready, so that `running` doesn't point to a half-built manager.
        running = manager;
    }
    if (!isRegistered) {
        isRegistered = AIOMgr_AddMgr(&gGenericAIOMgrInterface);
    }
    // Needed on each call, because AIOGeneric_Exit disables the manager without removing it.
    AIOMgr_EnableMgr(true, &gGenericAIOMgrInterface);
    return true;
}

void AIOGeneric_Exit(void) {
    // Either nothing was started or GenericExit has already stopped it.
    if (!isRegistered) {
        return;
    }
    // Disabled before it is stopped, so that the manager isn't on offer while its threads go away.
    AIOMgr_EnableMgr(false, &gGenericAIOMgrInterface);
    if (running != nullptr) {
        Stop();
    }
}
