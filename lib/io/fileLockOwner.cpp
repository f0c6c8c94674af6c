// Who holds a lock: texts that tell this host and a process on it from all others.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>
#include <system_error>

#include "base/base64.h"
#include "base/owned.h"
#include "base/util.h"
#include "io/fileLockInt.h"
#include "platform/log.h"
#include "system/hostinfo.h"
#include "system/uuid.h"

namespace {

constexpr std::string_view uuidPrefix = "uuid=";
constexpr size_t longestCommand = 64;

// --- Hosts

// How a host without a UUID is known, in Base64. Older members name every host like this.
struct [[gnu::packed]] OldMachineID {
    uint32_t nameHash;
    uint64_t hardware;
};
static_assert(sizeof(OldMachineID) == 12);

// File names can't hold "/", so that "-" stands for it.
std::string EncodeOldMachineID(const OldMachineID& id) {
    char* text;
    Base64_EasyEncode(reinterpret_cast<const uint8_t*>(&id), sizeof id, &text);
    const Owned<char> owned(text);
    std::string encoded = text;
    std::replace(encoded.begin(), encoded.end(), '/', '-');
    return encoded;
}

bool DecodeOldMachineID(std::string text, OldMachineID* id) {
    std::replace(text.begin(), text.end(), '-', '/');
    size_t length;
    return Base64_Decode(text.c_str(), reinterpret_cast<uint8_t*>(id), sizeof *id, &length) &&
           length == sizeof *id;
}

const std::string& ThisOldMachineID() {
    static const std::string& text = *new std::string([] {
        uint32_t nameHash;
        uint64_t hardware;
        Hostinfo_MachineID(&nameHash, &hardware);
        return EncodeOldMachineID({nameHash, hardware});
    }());
    return text;
}

// A host may have got another name, but not other hardware. Without any the name must do.
bool OldMachineIDMatch(const char* otherID) {
    OldMachineID host;
    OldMachineID other;
    if (!DecodeOldMachineID(ThisOldMachineID(), &host)) {
        Warning("%s: unexpected decode problem #1 (%s)\n", "OldMachineIDMatch",
                ThisOldMachineID().c_str());
        return false;
    }
    if (!DecodeOldMachineID(otherID, &other)) {
        Warning("%s: unexpected decode problem #2 (%s)\n", "OldMachineIDMatch", otherID);
        return false;
    }
    return host.hardware == other.hardware &&
           (host.hardware != 0 || host.nameHash == other.nameHash);
}

// --- Processes

struct ProcessIdentity {
    int id;
    uint64_t startTime;  // 0 when unknown
};

// "1234-5678(command)", "1234-0" or "1234".
bool ParseExecutionID(std::string_view text, ProcessIdentity* process) {
    const char* end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, process->id);
    if (error != std::errc() || process->id < 0) {
        return false;
    }
    process->startTime = 0;
    if (rest != end && *rest == '-') {
        std::from_chars(rest + 1, end, process->startTime);
    }
    return true;
}

std::string ReadProcessStatus(int process) {
    const std::string path = "/proc/" + std::to_string(process) + "/stat";
    const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor == -1) {
        return "";
    }
    char buffer[1023];
    const ssize_t length = read(descriptor, buffer, sizeof buffer);
    close(descriptor);
    const std::string_view text(buffer, std::max<ssize_t>(0, length));
    return std::string(text.substr(0, text.find('\n')));
}

// The process id, the start time, which is the 20th word after the command, and the command.
std::string ParseProcessStatus(std::string_view status) {
    const size_t open = status.find(" (");
    const size_t close = status.rfind(") ");
    if (open == std::string_view::npos || close == std::string_view::npos || close < open) {
        return "";
    }
    std::string command(status.substr(open + 1, close - open));
    std::replace(command.begin(), command.end(), ' ', '_');
    if (command.size() > longestCommand) {
        command.resize(longestCommand);
        command.back() = ')';
    }
    constexpr int startTimeWord = 20;
    std::string_view rest = status.substr(close + 1);
    std::string_view word;
    for (int i = 0; i < startTimeWord; i++) {
        rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
        word = rest.substr(0, rest.find(' '));
        rest.remove_prefix(word.size());
    }
    if (word.empty()) {
        return "";
    }
    return std::string(status.substr(0, open)).append("-").append(word) + command;
}

// Empty when there is no such process.
std::string ExecutionIDOf(int process) {
    if (Hostinfo_QueryProcessExistence(process) == HOSTINFO_PROCESS_GONE) {
        return "";
    }
    const std::string id = ParseProcessStatus(ReadProcessStatus(process));
    return id.empty() ? std::to_string(process) + "-0" : id;
}

}  // namespace

const char* FileLockGetMachineID() {
    static const std::string& text = *new std::string([] {
        const Owned<char> uuid(UUID_GetHostUUID());
        if (uuid == nullptr) {
            return ThisOldMachineID();
        }
        std::string id = std::string(uuidPrefix) + uuid.get();
        std::replace_if(
            id.begin(), id.end(), [](unsigned char c) { return isspace(c); }, '-');
        return id;
    }());
    return text.c_str();
}

bool FileLockMachineIDMatch(const char* hostID, const char* otherID) {
    const bool hostHasUuid = std::string_view(hostID).starts_with(uuidPrefix);
    const bool otherHasUuid = std::string_view(otherID).starts_with(uuidPrefix);
    if (hostHasUuid == otherHasUuid) {
        return strcmp(hostID, otherID) == 0;
    }
    return hostHasUuid && OldMachineIDMatch(otherID);
}

char* FileLockGetExecutionID() {
    thread_local int process = 0;
    thread_local std::string id;
    if (process != getpid()) {  // a child process has its own
        process = getpid();
        id = ExecutionIDOf(process);
    }
    return UtilSafeStrdup0(id.c_str());
}

bool FileLockValidExecutionID(const char* executionID) {
    ProcessIdentity named;
    if (!ParseExecutionID(executionID, &named)) {
        Warning("FILE: %s parse error on '%s'. Assuming valid.\n", "FileLockValidExecutionID",
                executionID);
        return true;
    }
    const std::string current = ExecutionIDOf(named.id);
    ProcessIdentity running;
    if (current.empty() || !ParseExecutionID(current, &running)) {
        return false;
    }
    return named.startTime == 0 || running.startTime == 0 || named.startTime == running.startTime;
}
