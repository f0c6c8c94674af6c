/*
 * Plays the kernel's side of plox devices with plain files. A device node is a hard link to the
 * volume's file in the array, and the states locked, bound and unbinding are files named after the
 * volume in a second folder, so other processes can see them too. The constructor hooks Create and
 * Ioctl into the simulated kernel; Ioctl finds out which volume is meant and Command changes or
 * reports its state. The destructor unhooks them and removes both folders.
 */
#include "support/ploxDevices.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "plox/ploxLibDeviceInt.h"
#include "system/mlbStatus.h"

namespace fs = std::filesystem;

namespace {

constexpr char folder[] = "/garn/devices/plox";
constexpr char stateFolder[] = "/garn/devices/.plox";

// For "a" and ".bound" this is /garn/devices/.plox/a.bound.
std::string State(const std::string& ploxId, const char* kind) {
    return std::string(stateFolder) + "/" + ploxId + kind;
}

// Opening the stream is enough to create the file. Removing a mark that isn't there is no error,
// so either state may be set twice.
void Mark(const std::string& path, bool isSet) {
    if (isSet) {
        std::ofstream mark(path);
    } else {
        fs::remove(path);
    }
}

}  // namespace

PloxDevices::PloxDevices(SimulatedKernel* kernel, const std::string& arrayFolder)
    : mKernel(kernel), mArray(arrayFolder) {
    fs::create_directories(folder);
    fs::create_directories(stateFolder);
    std::ofstream control(ploxControlNode);
    // Both hooks hold `this`, so the object must stay where it is until the destructor has cleared
    // them.
    kernel->createDevice = [this](const std::string& driver, const void* request) {
        return driver == "plox" ? Create(request) : MLB_NOT_FOUND;
    };
    kernel->deviceIoctl = [this](const std::string& path, uint32_t command, void* argument) {
        return Ioctl(path, command, argument);
    };
}

PloxDevices::~PloxDevices() {
    mKernel->createDevice = nullptr;
    mKernel->deviceIoctl = nullptr;
    fs::remove_all(folder);
    fs::remove_all(stateFolder);
}

std::string PloxDevices::Node(const std::string& ploxId) {
    return std::string(folder) + "/" + ploxId;
}

bool PloxDevices::IsBound(const std::string& ploxId) const {
    return fs::exists(State(ploxId, ".bound"));
}

// The mark alone is not enough: it may remain after the node has been deleted.
bool PloxDevices::IsLocked(const std::string& ploxId) const {
    return fs::exists(Node(ploxId)) && fs::exists(State(ploxId, ".locked"));
}

void PloxDevices::SetLocked(const std::string& ploxId, bool isLocked) const {
    Mark(State(ploxId, ".locked"), isLocked);
}

void PloxDevices::SetUnbinding(const std::string& ploxId, bool isUnbinding) const {
    Mark(State(ploxId, ".unbinding"), isUnbinding);
}

uint32_t PloxDevices::Create(const void* request) const {
    const std::string ploxId = static_cast<const char*>(request);
    std::error_code error;
    // The link gives the node the same contents as the array's file and fails if the node exists,
    // without a separate check. Other errors, such as a missing volume, are reported as not found.
    fs::create_hard_link(mArray + "/volumes/" + ploxId, Node(ploxId), error);
    if (error == std::errc::file_exists) {
        return MLB_EXISTS;
    }
    if (error) {
        return MLB_NOT_FOUND;
    }
    // A new device starts out locked by its creator, who must unlock it before PLOX_USER_LOCK can
    // succeed.
    SetLocked(ploxId, true);
    return MLB_OK;
}

// Returns 0 or an errno value as the result itself; errno is not set.
int PloxDevices::Ioctl(const std::string& path, uint32_t command, void* argument) {
    if (command == IOCTLCMD_GARN_SET_LOCK_FID) {
        return 0;
    }
    if (command != IOCTLCMD_GARN_PLOX || !path.starts_with(folder)) {
        return ENOTTY;
    }
    const auto* envelope = static_cast<PloxLibDeviceCommand*>(argument);
    // Comes before everything that touches state, so a command that a test wants refused has no
    // effect.
    if (envelope->command == refusedCommand) {
        return refusal;
    }
    // The control node serves all volumes, by their ids.
    const bool isControl = path == ploxControlNode;
    // On the control node the command's data begins with the id as zero-terminated text. On a
    // volume's node the id is the file name: /garn/devices/plox/a means "a".
    const std::string ploxId =
        isControl ? static_cast<const char*>(envelope->data) : fs::path(path).filename().string();
    return fs::exists(Node(ploxId)) ? Command(ploxId, envelope->command, envelope->data) : ENOENT;
}

int PloxDevices::Command(const std::string& ploxId, uint32_t command, void* data) {
    const std::string locked = State(ploxId, ".locked");
    const std::string bound = State(ploxId, ".bound");
    switch (command) {
        case PLOX_USER_LOCK: {
            // O_EXCL makes the check and the creation one step, so of two processes that lock at
            // the same time just one succeeds.
            const int file = open(locked.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
            if (file < 0) {
                return EBUSY;
            }
            close(file);
            return 0;
        }
        case PLOX_USER_UNLOCK:
            // Without a mark there is nothing to remove, and unlocking what isn't locked fails
            // with EINVAL.
            return fs::remove(locked) ? 0 : EINVAL;
        case PLOX_BIND_START:
        case PLOX_BIND_QUERY: {
            // From the start of an unbinding to its finish, a volume can be neither bound nor
            // queried.
            if (fs::exists(State(ploxId, ".unbinding"))) {
                return EBUSY;
            }
            auto* args = static_cast<PloxLibBindArgs*>(data);
            // The bound file holds the arguments of the last successful binding, which are
            // returned whole with status 1. If there is no such file, the read fails and leaves
            // the caller's arguments alone but for the status, 0. Starting a binding records
            // nothing by itself.
            std::ifstream file(bound, std::ios::binary);
            file.read(reinterpret_cast<char*>(args), sizeof *args);
            args->status = file ? 1 : 0;
            return 0;
        }
        case PLOX_BIND_FINISH: {
            const auto* args = static_cast<const PloxLibBindArgs*>(data);
            // Another status means that the binding didn't come about, so an earlier record stays
            // as it was.
            if (args->status == 1) {
                std::ofstream(bound, std::ios::binary)
                    .write(reinterpret_cast<const char*>(args), sizeof *args);
            }
            return 0;
        }
        case PLOX_UNBIND_START: {
            auto* args = static_cast<PloxLibUnbindArgs*>(data);
            // Zeroed first, so an unbound volume gives an empty handle along with status 0.
            PloxLibBindArgs binding = {};
            std::ifstream file(bound, std::ios::binary);
            file.read(reinterpret_cast<char*>(&binding), sizeof binding);
            args->status = file ? 1 : 0;
            args->handle = binding.handle;
            // Set even if nothing was bound, so each start needs a finish before the volume can be
            // bound again.
            SetUnbinding(ploxId, true);
            return 0;
        }
        case PLOX_UNBIND_FINISH:
            SetUnbinding(ploxId, false);
            // Status 0 drops the binding. With another one the record stays, and the volume still
            // counts as bound.
            if (static_cast<const PloxLibUnbindArgs*>(data)->status == 0) {
                fs::remove(bound);
            }
            return 0;
        case 13:
            Track(data);
            return 0;
        case PLOX_GET_UNMAP_SUPPORT:
            *static_cast<uint8_t*>(data) = 1;
            return 0;
        default:
            return ENOTTY;
    }
}

void PloxDevices::Track(void* data) {
    // Packed, so the fields follow each other without gaps: granularity begins at byte 4, offset
    // at 12 and length at 20.
    struct [[gnu::packed]] Request {
        uint32_t operation;
        uint64_t granularity, offset, length;
    };
    auto* request = static_cast<Request*>(data);
    // Subtracting avoids the overflow that offset + length could have. For offset 4096 and length
    // 8192, a written position of 5000 is inside, as 904 is less than 8192, while 12288 is just
    // outside.
    const bool isInside = written >= request->offset && written - request->offset < request->length;
    if (request->operation == 2) {
        // The answer goes back in the request's offset: the written position if it is in the
        // range, else the end of the range. In the example that is 5000 or 12288.
        request->offset = isInside ? written.load() : request->offset + request->length;
    } else if (request->operation == 3 && isInside) {
        // The highest value stands for nothing written. A position outside the range is kept.
        written = UINT64_MAX;
    }
}
