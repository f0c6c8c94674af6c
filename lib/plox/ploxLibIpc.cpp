/*
 * Carries out single exchanges with a daemon over a Unix stream socket, with a new connection for
 * each. A request is packed, put behind a fixed header and sent; the answer comes back as a short
 * header and a payload, which is decoded into either a reply or a fault. The functions at the end
 * turn faults into the library's own errors. The time-outs and the process id are shared by all
 * exchanges without a lock, so PloxLib_IpcInit belongs before the first one.
 */
#include "plox/ploxLibIpcInt.h"

#include <errno.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "platform/kernel.h"
#include "plox/ploxLibLogInt.h"

namespace {

// 5 MiB, for requests and answers alike; a payload of exactly this size still passes.
constexpr uint64_t payloadLimit = 0x500000;
// The outermost message has depth 0 and depth 100 is still accepted, which makes 101 levels.
constexpr int nestingLimit = 100;
constexpr int processNameOption = 4108;  // of the hypervisor kernel's process control

// Goes over the socket as it lies in memory, in the byte order of the host. Packed, it has 8 + 4 +
// 4 + 4 + 129 = 149 bytes; changing a field changes what the daemon has to read.
struct [[gnu::packed]] PloxdIpcRequestHeader {
    uint64_t payloadLength;
    uint32_t one;
    uint32_t function;
    int32_t processId;
    // Up to 128 characters and the end.
    char caller[129];
};
static_assert(sizeof(PloxdIpcRequestHeader) == 149);

// Without packing, padding would make this 16 bytes, and the receiver would wait for 7 bytes that
// belong to the payload or don't exist.
struct [[gnu::packed]] PloxdIpcReplyHeader {
    uint64_t payloadLength;
    uint8_t isFault;
};
static_assert(sizeof(PloxdIpcReplyHeader) == 9);

// In seconds.
struct Timeout {
    const char* variable;
    // Comes back into use when the value is negative.
    int standard;
    int value;
};
Timeout connectTimeout = {"PLOXLIB_IPC_CONN_TIMEOUT_SECS", 30, 30};
Timeout sendTimeout = {"PLOXLIB_IPC_SEND_TIMEOUT_SECS", 30, 30};
Timeout receiveTimeout = {"PLOXLIB_IPC_RECV_TIMEOUT_SECS", 200, 200};
// Stays 0 until PloxLib_IpcInit. A child made by fork() keeps its parent's number unless it calls
// that again.
int32_t processId;

void* Allocate(void*, size_t size) {
    return UtilSafeMalloc0(size);
}

void Free(void*, void* block) {
    free(block);
}

// Owns one descriptor, -1 standing for none. Hand it on by reference or pointer: a copy would
// close the same descriptor a second time.
class Socket {
public:
    ~Socket() {
        Close();
    }
    // FALSE when there is no socket to be had.
    bool Open() {
        // Lets the same object be opened again for a second attempt, without leaking the first
        // descriptor.
        Close();
        mDescriptor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        return mDescriptor >= 0;
    }
    bool Connect() const {
        const timeval limit = {.tv_sec = connectTimeout.value, .tv_usec = 0};
        // Has to come before connect(), whose waiting it limits. The transfers later on don't
        // depend on it, since they use MSG_DONTWAIT and wait in ppoll().
        setsockopt(mDescriptor, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
        const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "PLOXD_IPC"};
        int result;
        // A signal starts the call over, with the whole time limit again.
        do {
            result =
                connect(mDescriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        } while (result != 0 && errno == EINTR);
        return result == 0;
    }
    // As ppoll(), without any signal blocked.
    int Wait(short events, const Timeout& limit) const {
        // An error or a hang-up also ends the wait with a positive result; the next send() or
        // recv() then brings out what happened.
        pollfd ready = {.fd = mDescriptor, .events = static_cast<short>(events | POLLERR)};
        const timespec time = {.tv_sec = limit.value, .tv_nsec = 0};
        // The empty mask replaces the thread's own for the length of the wait, so a signal that is
        // otherwise blocked can end it with EINTR.
        sigset_t none;
        sigemptyset(&none);
        return ppoll(&ready, 1, &time, &none);
    }
    int descriptor() const {
        return mDescriptor;
    }

private:
    void Close() {
        if (mDescriptor >= 0) {
            close(mDescriptor);
            mDescriptor = -1;
        }
    }

    int mDescriptor = -1;
};

// After a transfer that failed: whether another one may do better, for which this may wait. FALSE
// when the time is over, with errno ETIMEDOUT.
bool WaitToRepeat(const Socket& peer, short events, const Timeout& limit) {
    // Reads the errno of the failed transfer, so nothing that may change it can come between that
    // call and this one.
    if (errno == EINTR) {
        return true;
    }
    // With MSG_DONTWAIT this is how a full or empty socket buffer shows; other errors are final.
    if (errno != EAGAIN) {
        return false;
    }
    const int result = peer.Wait(events, limit);
    if (result == 0) {
        // ppoll() doesn't set errno when its time is over. Without this it would still be EAGAIN,
        // and the callers couldn't tell a time-out from a broken connection.
        errno = ETIMEDOUT;
    }
    // After a signal the transfer is tried again and may wait for the full time once more. The
    // limit is thus for each wait and not for the whole transfer: with 200 seconds, a peer that
    // sends one byte every 199 seconds doesn't run into it.
    return result > 0 || errno == EINTR;
}

PloxLibError PloxLib_IpcSend(const Socket& peer, const std::vector<uint8_t>& data, size_t* sent) {
    const size_t length = data.size();
    size_t& done = *sent;
    // Kept up to date through the reference, so the count is right after a failure as well.
    // SendRequest decides by it whether to try again.
    done = 0;
    while (done < length) {
        // MSG_NOSIGNAL turns a closed peer into the error EPIPE; otherwise SIGPIPE would by
        // default end the process.
        const ssize_t result =
            send(peer.descriptor(), data.data() + done, length - done, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (result >= 0) {
            done += static_cast<size_t>(result);
        } else if (!WaitToRepeat(peer, POLLOUT, sendTimeout)) {
            if (errno == ETIMEDOUT) {
                PLOX_LOG("IPC send timeout, %zu bytes were sent.", done);
                return PLOXLIB_TIMEOUT;
            }
            PLOX_LOG("IPC send short write, result is %zd, errno is %d, bytes writen %zu / %zu",
                     result, errno, done, length);
            return PLOXLIB_TRANSPORT;
        }
    }
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_IpcRecv(const Socket& peer, void* data, size_t length) {
    size_t done = 0;
    while (done < length) {
        const ssize_t result =
            recv(peer.descriptor(), static_cast<char*>(data) + done, length - done, MSG_DONTWAIT);
        if (result > 0) {
            done += static_cast<size_t>(result);
        } else if (result == 0) {
            // The loop asks for at least one byte, so 0 means that the peer has closed its end.
            // What came before is given up.
            PLOX_LOG("IPC recv peer disconnected.");
            return PLOXLIB_TRANSPORT;
        } else if (!WaitToRepeat(peer, POLLIN, receiveTimeout)) {
            if (errno == ETIMEDOUT) {
                PLOX_LOG("IPC recv timeout, %zu bytes were received.", done);
                return PLOXLIB_TIMEOUT;
            }
            PLOX_LOG("IPC receive short read, result is %zd, errno is %d, bytes read %zu / %zu",
                     result, errno, done, length);
            return PLOXLIB_TRANSPORT;
        }
    }
    return PLOXLIB_SUCCESS;
}

// Header and payload in one piece, so that the daemon wakes up once.
std::vector<uint8_t> MakeRequest(uint32_t function, const std::vector<uint8_t>& payload) {
    PloxdIpcRequestHeader header = {
        .payloadLength = payload.size(), .one = 1, .function = function, .processId = processId};
    // The number means something else on Linux.
    if (HostType_OSIsMlb() && Kernel_Syscall(SYS_prctl, processNameOption, header.caller) != 0) {
        header.caller[0] = '\0';
    }
    // Ends the text whatever the kernel has put there.
    header.caller[sizeof header.caller - 1] = '\0';
    // A payload of 10 bytes makes 159; an empty one leaves just the header.
    std::vector<uint8_t> request(sizeof header + payload.size());
    memcpy(request.data(), &header, sizeof header);
    std::copy(payload.begin(), payload.end(), request.begin() + sizeof header);
    return request;
}

// A daemon that ends may reset a connection that it never took up. The next daemon gets the request
// as long as nobody can have begun with it.
PloxLibError SendRequest(Socket* peer, const std::vector<uint8_t>& request, bool* hasSocket) {
    PloxLibError error = PLOXLIB_TRANSPORT;
    size_t sent = 0;
    // A request is repeated once at most, and only while fewer than the 149 bytes of the header
    // are out. After 100 bytes a reset leads to a new connection; after 149 it is an error, since
    // the request might otherwise run twice. A time-out has its own error and isn't repeated.
    for (int attempt = 0;
         attempt < 2 && error == PLOXLIB_TRANSPORT && sent < sizeof(PloxdIpcRequestHeader);
         attempt++) {
        *hasSocket = peer->Open();
        // A failed connect ends this without another attempt. The caller can tell it from a
        // missing socket by the flag.
        if (!*hasSocket || !peer->Connect()) {
            return PLOXLIB_TRANSPORT;
        }
        error = PloxLib_IpcSend(*peer, request, &sent);
    }
    return error;
}

// The answer's payload; its length is 0 for an answer without content.
PloxLibError Receive(const Socket& peer, PloxdIpcReplyHeader* header, Owned<uint8_t>* payload) {
    PloxLibError error = PloxLib_IpcRecv(peer, header, sizeof *header);
    // The length comes from the peer and has to be checked before memory is allocated for it.
    if (error == PLOXLIB_SUCCESS && header->payloadLength > payloadLimit) {
        error = PLOXLIB_NO_MEMORY;
    }
    if (error == PLOXLIB_SUCCESS && header->payloadLength > 0) {
        payload->reset(static_cast<uint8_t*>(UtilSafeMalloc0(header->payloadLength)));
        error = PloxLib_IpcRecv(peer, payload->get(), header->payloadLength);
    }
    return error;
}

// Each byte brings 7 bits, the lowest first, and its top bit says that more follow: 0xAC 0x02 is
// 44 + (2 << 7) = 300. Ten bytes are the most. If the input ends early or the tenth byte still
// asks for more, the result is FALSE and the position has moved all the same.
bool ReadVarint(const uint8_t** next, const uint8_t* end, uint64_t* value) {
    *value = 0;
    for (int shift = 0; shift < 64 && *next < end; shift += 7) {
        const uint8_t byte = *(*next)++;
        *value |= uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) {
            return true;
        }
    }
    return false;
}

// Whether messages lie in messages further than any real answer goes: decoding them would use up
// the stack. Whatever else is wrong is left to the decoder.
bool NestsTooDeeply(const ProtobufCMessageDescriptor* type, const uint8_t* next, const uint8_t* end,
                    int depth) {
    // Bounds this function's own recursion as well as the decoder's.
    if (depth > nestingLimit) {
        return true;
    }
    uint64_t tag;
    uint64_t length;
    while (next < end && ReadVarint(&next, end, &tag)) {
        // The low three bits are the wire type, the rest is the field's number: 0x1A is type 2 and
        // field 3.
        switch (tag & 7) {
            case PROTOBUF_C_WIRE_TYPE_VARINT:
                if (!ReadVarint(&next, end, &length)) {
                    return false;
                }
                // The varint has been passed already, so the skipping by length below doesn't
                // apply.
                continue;
            case PROTOBUF_C_WIRE_TYPE_64BIT:
                length = 8;
                break;
            case PROTOBUF_C_WIRE_TYPE_32BIT:
                length = 4;
                break;
            case PROTOBUF_C_WIRE_TYPE_LENGTH_PREFIXED:
                if (!ReadVarint(&next, end, &length)) {
                    return false;
                }
                break;
            default:
                return false;
        }
        // Compared with what is left, because next + length could overflow for a huge length.
        if (length > static_cast<uint64_t>(end - next)) {
            return false;
        }
        // The bytes of a text and of a message look alike, so the descriptor has to tell them
        // apart. A field it doesn't know is skipped.
        const ProtobufCFieldDescriptor* field =
            protobuf_c_message_descriptor_get_field(type, static_cast<unsigned>(tag >> 3));
        if (field != nullptr && field->type == PROTOBUF_C_TYPE_MESSAGE &&
            NestsTooDeeply(static_cast<const ProtobufCMessageDescriptor*>(field->descriptor), next,
                           next + length, depth + 1)) {
            return true;
        }
        next += length;
    }
    return false;
}

// NULL both for too deep a nesting and for what the decoder refuses, so callers need one check.
ProtobufCMessage* Decode(const ProtobufCMessageDescriptor* type, const uint8_t* data,
                         size_t length) {
    return NestsTooDeeply(type, data, data + length, 0)
               ? nullptr
               : protobuf_c_message_unpack(type, &PloxLibIpcAllocator, length, data);
}

// The index is the error type of a fault, so the order is fixed: 13 gives PLOXLIB_NOT_FOUND. Types
// 3, 4 and 10 share one error.
constexpr PloxLibError errorOfFault[] = {
    PLOXLIB_SUCCESS,         PLOXLIB_TRANSPORT,       PLOXLIB_PERMISSION_DENIED,
    PLOXLIB_SESSION_INVALID, PLOXLIB_SESSION_INVALID, PLOXLIB_INACCESSIBLE_ARRAY,
    PLOXLIB_INACTIVE_ARRAY,  PLOXLIB_NOT_IMPLEMENTED, PLOXLIB_NOT_SUPPORTED,
    PLOXLIB_BAD_PARAM,       PLOXLIB_SESSION_INVALID, PLOXLIB_LOST_EVENT,
    PLOXLIB_NOT_CANCELLABLE, PLOXLIB_NOT_FOUND,       PLOXLIB_RESOURCE_IN_USE,
    PLOXLIB_UNKNOWN,         PLOXLIB_OUT_OF_RESOURSE, PLOXLIB_TOO_MANY,
    PLOXLIB_SNAP_TOO_MANY,   PLOXLIB_TIMEOUT,         PLOXLIB_INCOMPAT_VOLUME,
    PLOXLIB_INVALID_PROFILE, PLOXLIB_STORAGE_FAULT,   PLOXLIB_EXISTS,
    PLOXLIB_BAD_RESPONSE,
};

}  // namespace

ProtobufCAllocator PloxLibIpcAllocator = {.alloc = Allocate, .free = Free};

void PloxLib_IpcInit(void) {
    for (Timeout* timeout : {&connectTimeout, &sendTimeout, &receiveTimeout}) {
        const char* text = getenv(timeout->variable);
        if (text != nullptr) {
            // A text without a number gives 0, which is kept. For connecting that means no limit;
            // sending and receiving then give up as soon as they would have to wait.
            timeout->value = atoi(text);
        }
        if (timeout->value < 0) {
            timeout->value = timeout->standard;
        }
    }
    processId = getpid();
    PLOX_LOG("IPC timeouts set to: connect = %d sec, send = %d sec, receive = %d sec",
             connectTimeout.value, sendTimeout.value, receiveTimeout.value);
}

std::vector<uint8_t> PloxLibIpcPack(const ProtobufCMessage* message) {
    std::vector<uint8_t> payload(protobuf_c_message_get_packed_size(message));
    protobuf_c_message_pack(message, payload.data());
    return payload;
}

uint32_t PloxLibIpcFunctionOf(const ProtobufCMessage* request) {
    // The name without its last 7 letters must be a value of the function enum:
    // GetContainerRequest becomes GetContainer. A new request needs a value named that way.
    const std::string name = request->descriptor->short_name;
    const ProtobufCEnumValue* value = protobuf_c_enum_descriptor_get_value_by_name(
        &ploxd__proto__ploxd_function_enum__descriptor,
        name.substr(0, name.size() - strlen("Request")).c_str());
    VERIFY(value != nullptr);
    return static_cast<uint32_t>(value->value);
}

PloxLibError PloxLib_IpcCommunicate(uint32_t function, const ProtobufCMessage* request,
                                    const ProtobufCMessageDescriptor* replyType,
                                    ProtobufCMessage** reply, PloxFault** fault) {
    *reply = nullptr;
    *fault = nullptr;
    // Measured before packing, so that an oversized request isn't built first. The next function
    // checks again for callers that bring a packed one.
    if (protobuf_c_message_get_packed_size(request) > payloadLimit) {
        return PLOXLIB_NO_MEMORY;
    }
    return PloxLibIpcSendPacked(function, PloxLibIpcPack(request), replyType, reply, fault);
}

PloxLibError PloxLibIpcSendPacked(uint32_t function, const std::vector<uint8_t>& payload,
                                  const ProtobufCMessageDescriptor* replyType,
                                  ProtobufCMessage** reply, PloxFault** fault) {
    *reply = nullptr;
    *fault = nullptr;
    if (payload.size() > payloadLimit) {
        return PLOXLIB_NO_MEMORY;
    }
    Socket peer;
    bool hasSocket = false;
    PloxdIpcReplyHeader header = {};
    Owned<uint8_t> answer;
    PloxLibError error = SendRequest(&peer, MakeRequest(function, payload), &hasSocket);
    if (!hasSocket) {
        return error;
    }
    if (error == PLOXLIB_SUCCESS) {
        error = Receive(peer, &header, &answer);
    }
    if (error != PLOXLIB_SUCCESS) {
        PLOX_LOG("Unexpected IPC communication error %s, errno = %d", PloxLib_Err2String(error),
                 errno);
        return error;
    }
    // Whoever can't tell why the daemon refused must not take that for a success.
    const bool isFault = header.isFault != 0;
    // Leaves reply and fault both NULL. A fault without payload goes on to the decoder instead.
    if (header.payloadLength == 0 && !isFault) {
        return PLOXLIB_SUCCESS;
    }
    // The decoded message has its own copies of texts and bytes, so the raw answer can be freed on
    // return. The caller owns the message.
    ProtobufCMessage* message =
        Decode(isFault ? &ploxd__proto__storage_fault__descriptor : replyType, answer.get(),
               header.payloadLength);
    if (message == nullptr) {
        PLOX_LOG("Failure deserializing ploxd IPC response");
        return PLOXLIB_TRANSPORT;
    }
    if (isFault) {
        *fault = reinterpret_cast<PloxFault*>(message);
    } else {
        *reply = message;
    }
    return PLOXLIB_SUCCESS;
}

ProtobufCMessage* PloxLib_IpcAllocMessage(const ProtobufCMessageDescriptor* type) {
    auto* message = static_cast<ProtobufCMessage*>(UtilSafeCalloc0(1, type->sizeof_message));
    if (type->message_init != nullptr) {
        protobuf_c_message_init(type, message);
    } else {
        // The memory is zeroed, but packing and freeing need the descriptor.
        message->descriptor = type;
    }
    return message;
}

char* PloxLib_IpcCopyString(const char* text) {
    return UtilSafeStrdup0(text);
}

ProtobufCMessage** PloxLib_IpcAllocateRepeated(size_t count) {
    return static_cast<ProtobufCMessage**>(UtilSafeCalloc0(count, sizeof(ProtobufCMessage*)));
}

const char* PloxLib_IpcErrorTypeToString(uint32_t type) {
    const ProtobufCEnumValue* value = protobuf_c_enum_descriptor_get_value(
        &ploxd__proto__storage_fault__error_type__descriptor, static_cast<int>(type));
    return value == nullptr ? "UNKNOWN_ERR" : value->name;
}

PloxLibError PloxLib_IpcErrorTypeToPloxLibError(uint32_t type) {
    // The type is unsigned, so a negative enum value becomes a large number and ends as
    // PLOXLIB_UNKNOWN, like 25 and above.
    return type < std::size(errorOfFault) ? errorOfFault[type] : PLOXLIB_UNKNOWN;
}

PloxLibError PloxLib_IpcStorageFaultToPloxLibError(const PloxFault* fault) {
    // A missing fault is an error here, while one of type 0 gives PLOXLIB_SUCCESS.
    if (fault == nullptr) {
        return PLOXLIB_UNKNOWN;
    }
    PLOX_LOG("Storage Fault %s (%d): %s", PloxLib_IpcErrorTypeToString(fault->error_type),
             fault->error_type, fault->error);
    return PloxLib_IpcErrorTypeToPloxLibError(fault->error_type);
}
