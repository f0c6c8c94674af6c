// SCSI commands of filters to the hypervisor's disks.
//
// The host takes a batch of commands at once and signals an event descriptor when some of them
// ended. The poll loop, or who closes the device, then tells the filter. Both hold the poll lock.
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <scsi/sg.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "base/str.h"
#include "filter/filtLibInt.h"
#include "platform/kernel.h"
#include "system/posix.h"
#include "thread/mxUser.h"

namespace {

// Of a command as it is given to the host...
constexpr int batchInterface = 'V';
constexpr uint32_t commonFlags = 0x2C;
constexpr uint32_t alternativeFlag = 0x01;
constexpr uint32_t lastFlag = 0x10;
// ... and what it says of it.
constexpr uint32_t infoTaken = 0x1;
constexpr uint32_t infoEnded = 0x2;

// In the heap of its device.
struct Batch {
    Batch* next;
    FiltLibScsiDevice* device;
    DULSE_PollHandle poll;
    int32_t eventFd;
    DulseStatus submission;  // set with the device's lock held
    uint32_t count;
    sg_io_hdr commands[0];  // each points to the filter's record until that is told of
};

}  // namespace

// In memory of the filter's.
struct FiltLibScsiDevice {
    Heap* heap;
    int32_t descriptor;
    MXUserExclLock* lock;  // guards the batches; held while the host takes one
    Batch* batches;
};

namespace {

enum ScsiCommandFlags : uint32_t {
    toDevice = 1,
    fromDevice = 2,
    alternative = 4,
};

bool IsValid(const DULSE_ScsiCommand* command) {
    return command->completion != nullptr && command->command != nullptr &&
           command->sense != nullptr && command->commandLength >= 1 &&
           command->commandLength <= 16 && command->senseLength >= 1 && command->senseLength <= 252;
}

sg_io_hdr HeaderOf(DULSE_ScsiCommand* command, int eventFd) {
    static constexpr int directions[] = {SG_DXFER_NONE, SG_DXFER_TO_DEV, SG_DXFER_FROM_DEV,
                                         SG_DXFER_TO_FROM_DEV};
    return {
        .interface_id = batchInterface,
        .dxfer_direction = directions[command->flags & (toDevice | fromDevice)],
        .cmd_len = command->commandLength,
        .mx_sb_len = static_cast<uint8_t>(command->senseLength),
        .dxfer_len = static_cast<uint32_t>(command->length),
        .dxferp = command->buffer,
        .cmdp = const_cast<uint8_t*>(command->command),
        .sbp = command->sense,
        .timeout = static_cast<uint32_t>(command->timeout),
        .flags = commonFlags | ((command->flags & alternative) != 0 ? alternativeFlag : 0),
        .pack_id = eventFd,
        .usr_ptr = command,
    };
}

void FreeBatch(Batch* batch) {
    FiltLibScsiDevice* device = batch->device;
    if (batch->poll != 0) {
        FiltLibRemovePollCallback(batch->poll);
    }
    if (batch->eventFd != -1) {
        close(batch->eventFd);
    }
    {
        const MXUserExclGuard guard(device->lock);
        for (Batch** place = &device->batches; *place != nullptr; place = &(*place)->next) {
            if (*place == batch) {
                *place = batch->next;
                break;
            }
        }
    }
    FiltLibFree(device->heap, batch);
}

// FALSE while the host works on it.
bool HasEnded(const Batch* batch, sg_io_hdr& header, DulseStatus* status) {
    const uint32_t info = std::atomic_ref(header.info).load(std::memory_order_acquire);
    if ((info & infoTaken) == 0) {
        *status = batch->submission != DULSE_SUCCESS ? batch->submission : DULSE_FAILURE;
        return true;
    }
    if ((info & infoEnded) == 0) {
        return false;
    }
    auto* command = static_cast<DULSE_ScsiCommand*>(header.usr_ptr);
    command->scsiStatus = header.status;
    command->hostStatus = header.host_status;
    command->driverStatus = header.driver_status;
    // The host may count more than there is room for, or less than nothing.
    command->transferred = static_cast<uint32_t>(
        std::clamp<int64_t>(int64_t{header.dxfer_len} - header.resid, 0, header.dxfer_len));
    // A command that never reached the device has no SCSI status.
    *status = header.status != 0 || header.host_status != 0 ? DULSE_FAILURE : DULSE_SUCCESS;
    return true;
}

// Tells the filter which commands ended. It may do what it likes then, also close the device: the
// batch, which goes with its last command, isn't touched any more.
void Complete(void* data) {
    struct Ended {
        DULSE_ScsiCommand* command;
        DulseStatus status;
    };
    auto* batch = static_cast<Batch*>(data);
    eventfd_t ignored;
    eventfd_read(batch->eventFd, &ignored);
    std::vector<Ended> ended;
    bool isRunning = false;
    {
        // Until the host has taken the whole batch, nothing can be said of a command that it
        // hasn't.
        const MXUserExclGuard guard(batch->device->lock);
        for (sg_io_hdr& header : std::span(batch->commands, batch->count)) {
            DulseStatus status;
            if (header.usr_ptr == nullptr) {
                continue;
            }
            if (!HasEnded(batch, header, &status)) {
                isRunning = true;
                continue;
            }
            ended.push_back({static_cast<DULSE_ScsiCommand*>(header.usr_ptr), status});
            header.usr_ptr = nullptr;
        }
    }
    if (!isRunning) {
        FreeBatch(batch);
    }
    for (const Ended& each : ended) {
        each.command->completion(each.command->data, each.status);
    }
}

DulseStatus FiltLibScsiOpen(Heap* heap, const char* name, FiltLibScsiDevice** result) {
    if (name == nullptr || strchr(name, '/') != nullptr) {
        return DULSE_BAD_PARAM;
    }
    void* memory = FiltLibAllocate(heap, sizeof(FiltLibScsiDevice), 0);
    if (memory == nullptr) {
        return DULSE_NO_MEMORY;
    }
    const std::string path = std::string("/dev/disks/") + name;
    const int descriptor = Posix_Open(path.c_str(), O_RDWR | O_DIRECT | O_CLOEXEC);
    if (descriptor == -1) {
        const DulseStatus status = FiltLibErrnoToDULSEStatus(errno);
        FiltLibFree(heap, memory);
        return status;
    }
    char lockName[32];
    Str_Snprintf(lockName, sizeof lockName, "filtlibScsi-%p", memory);
    *result = new (memory) FiltLibScsiDevice{
        .heap = heap,
        .descriptor = descriptor,
        .lock = MXUser_CreateExclLock(lockName, RANK_LEAF),
        .batches = nullptr,
    };
    return DULSE_SUCCESS;
}

bool WaitForEvent(int descriptor, std::chrono::steady_clock::time_point end) {
    using std::chrono::milliseconds;
    for (;;) {
        const auto left =
            std::chrono::duration_cast<milliseconds>(end - std::chrono::steady_clock::now());
        pollfd event = {.fd = descriptor, .events = POLLIN, .revents = 0};
        const int result =
            poll(&event, 1, static_cast<int>(std::max(left, milliseconds(0)).count()));
        if (result >= 0 || errno != EINTR) {
            return result > 0;
        }
    }
}

DulseStatus FiltLibScsiClose(FiltLibScsiDevice* device) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    {
        const MXUserRecGuard guard(FiltLibPollGetLock());
        while (device->batches != nullptr) {
            if (!WaitForEvent(device->batches->eventFd, end)) {
                Log("FiltLib: SCSI commands are still running; the device stays open.\n");
                return DULSE_BUSY;  // the host will write into their buffers
            }
            Complete(device->batches);
        }
    }
    MXUser_DestroyExclLock(device->lock);
    close(device->descriptor);
    FiltLibFree(device->heap, device);
    return DULSE_SUCCESS;
}

// The batch belongs to its completion from here on.
void Submit(Batch* batch) {
    FiltLibScsiDevice* device = batch->device;
    const MXUserExclGuard guard(device->lock);
    batch->next = device->batches;
    device->batches = batch;
    if (Kernel_Ioctl(device->descriptor, IOCTLCMD_SCSI, batch->commands) != 0) {
        batch->submission = FiltLibErrnoToDULSEStatus(errno);
        eventfd_write(batch->eventFd, 1);
    }
}

DulseStatus FiltLibScsiSend(FiltLibScsiDevice* device, DULSE_ScsiCommand** commands, uint32_t count,
                            uint32_t* accepted) {
    uint32_t numValid = 0;
    while (numValid < count && IsValid(commands[numValid])) {
        numValid++;
    }
    *accepted = 0;
    const DulseStatus status = numValid == count ? DULSE_SUCCESS : DULSE_BAD_PARAM;
    if (numValid == 0) {
        return status;
    }
    void* memory = FiltLibAllocate(device->heap, sizeof(Batch) + numValid * sizeof(sg_io_hdr), 0);
    if (memory == nullptr) {
        return DULSE_NO_MEMORY;
    }
    auto* batch = new (memory) Batch{
        .next = nullptr,
        .device = device,
        .poll = 0,
        .eventFd = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC),
        .submission = DULSE_SUCCESS,
        .count = numValid,
    };
    if (batch->eventFd == -1 || FiltLibAddPollCallback(batch->eventFd, DULSE_POLL_READ, Complete,
                                                       batch, &batch->poll) != DULSE_SUCCESS) {
        FreeBatch(batch);
        return DULSE_NO_RESOURCES;
    }
    for (uint32_t i = 0; i < numValid; i++) {
        batch->commands[i] = HeaderOf(commands[i], batch->eventFd);
    }
    batch->commands[numValid - 1].flags |= lastFlag;
    *accepted = numValid;
    Submit(batch);
    return status;
}

uint64_t FiltLibScsiHeapSize(uint32_t numDevices, uint32_t numCommands) {
    return numDevices * FiltLibAllocationSize(sizeof(FiltLibScsiDevice), 0) +
           numCommands * (FiltLibAllocationSize(sizeof(Batch), 0) +
                          FiltLibAllocationSize(sizeof(sg_io_hdr), 0));
}

}  // namespace

const DULSE_ScsiApiV1 dulseScsiApiV1 = {
    .Open = FiltLibScsiOpen,
    .Close = FiltLibScsiClose,
    .Send = FiltLibScsiSend,
    .GetHeapSize = FiltLibScsiHeapSize,
};
