// The client of the hypervisor's daemon for network file servers: one connection for each request.
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/owned.h"
#include "disk/diskLibInt.h"
#include "extent/nasPluginInt.h"
#include "io/file.h"
#include "net/quvError.h"
#include "platform/log.h"
#include "system/utilSleep.h"

namespace {

constexpr char socketName[] = "NELK_NASD_SOCKET";  // in the working folder

// The values are the wire format. 1 to 4 open a request, 5 is this side's reply to a progress
// message, and 11 to 14 come from the daemon.
enum MessageType : uint32_t {
    CLONE = 1,
    RESERVE_SPACE = 2,
    EXT_STATS = 3,
    SUPPORT_STATUS = 4,
    PROGRESS_ANSWER = 5,
    PROGRESS = 11,
    DONE = 12,
    STATS = 13,
    SUPPORT = 14,
};

// Stands before each message in both directions, as 8 bytes in the machine's own byte order. A
// progress answer uses the second field for something else, see Transact.
struct Header {
    uint32_t type;
    uint32_t length;  // of what follows
};

// A request that is put together field by field.
class Message {
public:
    // The length stays 0 until Finish, because the fields that follow aren't known yet.
    explicit Message(MessageType type) {
        Add(Header{type, 0});
    }
    // Copies the bytes of the object as they lie in memory, so the type passed decides how wide
    // the field is on the wire. Only plain values without pointers or padding belong here.
    template <typename Value>
    void Add(const Value& value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    // A 32-bit length, then the characters without a closing zero: "/a/b" takes 4 + 4 bytes.
    void AddText(const std::string& text) {
        Add(static_cast<uint32_t>(text.size()));
        bytes += text;
    }
    // Call it once all fields are in. The length leaves out the header itself: a reservation for a
    // path of 20 characters has 4 + 20 + 8 + 8 = 40 bytes behind the 8 of the header, so 40 is
    // written into a message of 48.
    const std::string& Finish() {
        const auto length = static_cast<uint32_t>(bytes.size() - sizeof(Header));
        bytes.replace(offsetof(Header, length), sizeof length,
                      reinterpret_cast<const char*>(&length), sizeof length);
        return bytes;
    }

    // Open to the functions below, as two of the requests append a path without the length that
    // AddText would put before it.
    std::string bytes;
};

struct Progress {
    DiskLibProgressRecord* record;
    uint32_t weight;
};

class Connection {
public:
    ~Connection() {
        if (file != -1) {
            close(file);
        }
    }
    // Has to be spelled out, since declaring a copy constructor, even a deleted one, takes the
    // implicit default constructor away. Copies are ruled out because both would close the same
    // descriptor.
    Connection() = default;
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    // To be called once, before Send and Receive; the destructor closes the socket on failure too.
    // The caller takes any result but 0 as an error.
    uint64_t Connect() {
        constexpr uint32_t attempts = 10;
        file = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (file == -1) {
            Log("DISKLIB-PLUGIN :Cannot create socket: %s.\n", strerror(errno));
            return QUV_E_FAIL;
        }
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        strcpy(address.sun_path, socketName);
        for (uint32_t i = 0; i < attempts; i++) {
            if (connect(file, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
                return QUV_OK;
            }
            // Only a timeout or a refusal is worth another try, as the daemon may be about to
            // listen. Anything else, such as a socket file that doesn't exist, ends the loop at
            // once and counts as "not supported", while ten failed tries count as a failure.
            if (errno != ETIMEDOUT && errno != ECONNREFUSED) {
                Log("DISKLIB-PLUGIN :Cannot connect to nelk-nasd: %s.\n", strerror(errno));
                return QUV_E_NOT_SUPPORTED;
            }
            // No pause after the last try: ten attempts have nine pauses.
            if (i + 1 < attempts) {
                Util_Sleep(1);
            }
        }
        Log("Cannot connect to nelk-nasd (%u retries).\n", attempts);
        return QUV_E_FAIL;
    }

    bool Send(const void* data, size_t size) {
        return Move(size, "Partial data sent.", [&](size_t done) {
            // Without MSG_NOSIGNAL, a daemon that has hung up would end the whole process with
            // SIGPIPE; with it, send fails with EPIPE.
            return send(file, static_cast<const char*>(data) + done, size - done, MSG_NOSIGNAL);
        });
    }
    bool Receive(void* data, size_t size) {
        return Move(size, "Partial data received.", [&](size_t done) {
            return recv(file, static_cast<char*>(data) + done, size - done, 0);
        });
    }

private:
    template <typename Call>
    bool Move(size_t size, const char* failure, Call call) {
        // A stream socket may move fewer bytes than asked, so the call is repeated from where it
        // stopped. For a size of 0 nothing is called and the result is true, which replies without
        // a payload rely on.
        for (size_t done = 0; done < size;) {
            const ssize_t moved = call(done);
            if (moved == -1 && errno == EINTR) {
                continue;
            }
            // 0 from recv means that the other side closed the connection before everything
            // arrived.
            if (moved <= 0) {
                Warning("%s fd [%d] remaining [%zu] error [%d] [%s]\n", failure, file, size - done,
                        errno, strerror(errno));
                return false;
            }
            done += static_cast<size_t>(moved);
        }
        return true;
    }

    int file = -1;
};

// How long a reply must be at least, and is at most.
bool IsWellFormed(const Header& header, size_t room) {
    // The minimum covers what Transact reads from each type: progress has its 64-bit count at
    // offset 8, hence 16. Unknown types may have any length that fits, so that they can be read to
    // their end and skipped.
    const size_t minimum = header.type == PROGRESS  ? 16
                           : header.type == DONE    ? 4
                           : header.type == STATS   ? sizeof(NasExtStats)
                           : header.type == SUPPORT ? 4
                                                    : 0;
    return header.length >= minimum && header.length <= room;
}

// The result goes back to the daemon: 0 once the record has been cancelled, otherwise 1, also when
// nobody keeps a record.
uint32_t Report(const Progress* progress, uint64_t bytes) {
    if (progress == nullptr || progress->record == nullptr) {
        return 1;
    }
    // Dividing first keeps the product from overflowing for weights up to 100, at the cost of the
    // remainder: 1050 bytes at weight 50 count as 10 * 50 = 500.
    DiskLibProgressRecordUpdate(progress->record, bytes / 100 * progress->weight);
    return progress->record->cancel ? 0 : 1;
}

// `output` gets the answer of requests that have one.
uint64_t Transact(const std::string& request, const Progress* progress, void* output) {
    Connection connection;
    if (const uint64_t error = connection.Connect()) {
        return error;
    }
    if (!connection.Send(request.data(), request.size())) {
        Log("DISKLIB-PLUGIN :Cannot send data size[%zu] to nelk-nasd: %s.\n", request.size(),
            strerror(errno));
        return QUV_E_FAIL;
    }
    for (;;) {
        Header header = {};
        char payload[56] = {};
        // The order matters: the length must be checked against the buffer before that many bytes
        // are received into it.
        if (!connection.Receive(&header, sizeof header) || !IsWellFormed(header, sizeof payload) ||
            !connection.Receive(payload, header.length)) {
            Log("DISKLIB-PLUGIN :Cannot receive data from nelk-nasd: %s.\n", strerror(errno));
            return QUV_E_FAIL;
        }
        // The first four bytes are the result of DONE. A shorter payload of another type reads as
        // zeros, since the buffer is cleared for each message.
        uint32_t number = 0;
        memcpy(&number, payload, sizeof number);
        switch (header.type) {
            case PROGRESS: {
                uint64_t bytes = 0;
                memcpy(&bytes, payload + 8, sizeof bytes);
                // The verdict takes the place of the length, and no payload follows. After a
                // cancel the loop still goes on until the daemon sends its final message.
                const Header answer = {PROGRESS_ANSWER, Report(progress, bytes)};
                if (!connection.Send(&answer, sizeof answer)) {
                    Log("DISKLIB-PLUGIN :Cannot send status to nelk-nasd.\n");
                    return QUV_E_FAIL;
                }
                break;
            }
            case DONE:
                return number;
            case STATS:
            case SUPPORT:
                if (output == nullptr) {
                    return QUV_E_INVALID_ARG;
                }
                memcpy(output, payload, header.type == STATS ? sizeof(NasExtStats) : sizeof number);
                return QUV_OK;
            default:
                Log("Bad response type [%d] received from nelk-nasd\n", header.type);
        }
    }
}

uint64_t StepOf(const DiskLibProgressRecord* progress) {
    return progress != nullptr ? progress->step * DISKLIB_SECTOR_SIZE : 0;
}

}  // namespace

// Paths that can't be resolved end here, before any connection is made. The order and width of the
// fields below are what goes over the wire.
uint64_t NasPluginIpcClone(const char* source, const char* destination, uint32_t flags,
                           DiskLibProgressRecord* progress) {
    const Owned<char> from(File_FullPath(source));
    const std::string to = NasDestinationPath(destination);
    if (from == nullptr || to.empty()) {
        return QUV_E_NOT_SUPPORTED;
    }
    Message message(CLONE);
    message.AddText(from.get());
    message.AddText(to);
    message.Add(flags);
    message.Add(StepOf(progress));
    message.Add(uint64_t{0});
    const Progress whole = {progress, 100};
    return Transact(message.Finish(), &whole, nullptr);
}

uint64_t NasPluginIpcReserveSpace(const char* path, uint32_t weight,
                                  DiskLibProgressRecord* progress) {
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        return QUV_E_NOT_SUPPORTED;
    }
    Message message(RESERVE_SPACE);
    message.AddText(full.get());
    message.Add(StepOf(progress));
    message.Add(uint64_t{0});
    const Progress part = {progress, weight};
    return Transact(message.Finish(), &part, nullptr);
}

uint64_t NasPluginIpcGetExtStats(const char* path, NasExtStats* stats) {
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        return QUV_E_NOT_SUPPORTED;
    }
    Message message(EXT_STATS);
    // The path is all there is behind the header, so the header's length is enough to tell where
    // it ends.
    message.bytes += full.get();
    return Transact(message.Finish(), nullptr, stats);
}

uint64_t NasPluginIpcGetNelkSupportStatus(const char* path, uint32_t* flags) {
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        return QUV_E_NOT_SUPPORTED;
    }
    Message message(SUPPORT_STATUS);
    message.bytes += full.get();
    return Transact(message.Finish(), nullptr, flags);
}
