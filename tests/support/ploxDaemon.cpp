/*
 * Runs the program testPloxd as a child and steers it over its socket. The socket has a relative
 * name, so the whole test process moves into the daemon's folder before the start and back at the
 * end. Changes of behaviour, plans of tasks and the fetching of requests all go through Control,
 * which makes a new connection for each call and throws if the exchange fails.
 */
#include "support/ploxDaemon.h"

#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <stdexcept>

// The temporary folder is declared before mFolder and so is ready when its path is taken. The
// former folder is noted before the body changes it.
PloxDaemon::PloxDaemon(const std::string& folder)
    : mFolder(folder.empty() ? mTempDir.path() : folder),
      mFormerFolder(std::filesystem::current_path()) {
    std::filesystem::create_directories(mFolder);
    std::filesystem::current_path(mFolder);
    Start();
}

// The daemon is dead before its folder goes, so it can't write there during the removal. The
// process also leaves the folder first, as it would otherwise stand in one that no longer exists.
PloxDaemon::~PloxDaemon() {
    Kill();
    std::filesystem::current_path(mFormerFolder);
    std::filesystem::remove_all(mFolder);
}

void PloxDaemon::Start() {
    // The daemon's program is looked for beside the running test's own, wherever the test was
    // started from.
    const std::string program =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "testPloxd";
    char* const arguments[] = {const_cast<char*>(program.c_str()), nullptr};
    if (posix_spawn(&mProcess, program.c_str(), nullptr, nullptr, arguments, environ) != 0) {
        throw std::runtime_error("the daemon doesn't start");
    }
    // The child needs some time until it listens. An answered request proves that it does; up to
    // 10000 attempts with pauses of 1 ms allow it at least ten seconds. The attempt that succeeds
    // also takes whatever requests were recorded until then.
    for (int i = 0; i < 10000; i++) {
        try {
            TakeRequests();
            return;
        } catch (const std::runtime_error&) {
            usleep(1000);
        }
    }
    throw std::runtime_error("the daemon doesn't answer");
}

void PloxDaemon::Kill() {
    if (mProcess > 0) {
        kill(mProcess, SIGKILL);
        // Waiting makes sure that the process is gone on return and leaves no zombie. The -1 then
        // makes another call do nothing, so a test may kill the daemon before the destructor does.
        waitpid(mProcess, nullptr, 0);
        mProcess = -1;
    }
}

void PloxDaemon::Behave(const PloxdBehaviour& behaviour,
                        const std::vector<uint8_t>& payload) const {
    // The daemon gets the plain struct with the payload right behind it, in one message.
    std::vector<uint8_t> data(sizeof behaviour);
    memcpy(data.data(), &behaviour, sizeof behaviour);
    data.insert(data.end(), payload.begin(), payload.end());
    Control(ploxdSetBehaviour, data.data(), data.size());
}

void PloxDaemon::Refuse(uint32_t function, PloxFaultType type, uint32_t times) const {
    auto fault = PloxMessage(ploxd__proto__storage_fault__init);
    fault.error_type = type;
    fault.error = PloxText("as the test wants");
    Behave({.function = function, .times = times, .reaction = PloxdReaction::Fault},
           PloxLibIpcPack(&fault.base));
}

void PloxDaemon::PlanTasks(const PloxdTasks& plan) const {
    Control(ploxdSetTasks, &plan, sizeof plan);
}

std::vector<PloxdRequest> PloxDaemon::TakeRequests() const {
    const std::vector<uint8_t> data = Control(ploxdTakeRequests, nullptr, 0);
    std::vector<PloxdRequest> requests;
    // The answer is a row of records, each followed by as many bytes of payload as its length
    // says. The header is copied out because it may lie unaligned. A length of 0 gives an empty
    // payload, and the next header follows at once.
    for (size_t next = 0; next < data.size();) {
        PloxdRecord record;
        memcpy(&record, &data[next], sizeof record);
        next += sizeof record;
        const auto payload = data.begin() + static_cast<ptrdiff_t>(next);
        requests.push_back({record.function, {payload, payload + record.length}});
        next += record.length;
    }
    return requests;
}

// Speaks the daemon's language without the library, which is what is tested.
std::vector<uint8_t> PloxDaemon::Control(uint32_t function, const void* data, size_t length) const {
    const int peer = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "PLOXD_IPC"};
    // The request's header has 149 bytes, zero except for the payload's length at 0 and the
    // function at 12. The payload follows from byte 149.
    std::vector<uint8_t> request(149);
    const uint64_t payloadLength = length;
    memcpy(&request[0], &payloadLength, sizeof payloadLength);
    memcpy(&request[12], &function, sizeof function);
    const auto* bytes = static_cast<const uint8_t*>(data);
    request.insert(request.end(), bytes, bytes + length);
    uint8_t header[9];
    std::vector<uint8_t> answer;
    // Each step runs only if the one before succeeded. MSG_WAITALL is needed because a stream may
    // deliver the answer in pieces.
    bool isDone = connect(peer, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                  send(peer, request.data(), request.size(), MSG_NOSIGNAL) ==
                      static_cast<ssize_t>(request.size()) &&
                  recv(peer, header, sizeof header, MSG_WAITALL) == sizeof header;
    if (isDone) {
        uint64_t answerLength;
        memcpy(&answerLength, header, sizeof answerLength);
        answer.resize(answerLength);
        // The first 8 of the 9 header bytes are the answer's length. With a length of 0 nothing
        // more is read, since there is nothing to wait for.
        isDone = answer.empty() || recv(peer, answer.data(), answer.size(), MSG_WAITALL) ==
                                       static_cast<ssize_t>(answer.size());
    }
    // Closed before the throw, or each failed attempt in Start would leave a descriptor open.
    close(peer);
    if (!isDone) {
        throw std::runtime_error("the daemon doesn't listen");
    }
    return answer;
}
