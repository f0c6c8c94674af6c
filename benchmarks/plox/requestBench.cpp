// A request to the virtual-volume daemon beside a bare exchange of the same bytes on its socket.
#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "benchmarks/support/sideBySide.h"
#include "platform/log.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibQueries.h"

namespace {

// Times one library query against a plain exchange of the same number of bytes over a Unix socket.
// Daemon forks a child that gives one fixed answer to whatever request of the right size arrives,
// so neither side waits for real work. Request sets up the Daemon first, then SideBySide
// alternates between the library call and BareExchange. The socket's name is relative, so the
// process has to stay in the Daemon's folder while it lives.
constexpr char container[] = "01234567-89ab-cdef-0123-456789abcdef";
constexpr char volume[] = "naa.000102030405060708090a0b0c0d0e0f";
constexpr size_t headerSize = 149;
// Both strings have 36 characters without their terminators, so this is 2 + 36 + 2 + 36 = 76, and
// a whole request takes 149 + 76 = 225 bytes.
constexpr size_t payloadSize = 2 + sizeof container - 1 + 2 + sizeof volume - 1;
constexpr sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "PLOXD_IPC"};

// Nine bytes of header, and a block size of 4096.
constexpr char answer[] = {3, 0, 0, 0, 0, 0, 0, 0, 0, 8, char(0x80), 32};

// A daemon that knows one answer, in a folder of its own.
class Daemon {
public:
    Daemon() {
        if (mkdtemp(mFolder.data()) == nullptr || chdir(mFolder.c_str()) != 0) {
            abort();
        }
        const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
        if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            listen(listener, 8) != 0) {
            abort();
        }
        // The socket listens before the fork, so a connection made before the child reaches accept
        // waits in the queue instead of being refused.
        mProcess = fork();
        if (mProcess == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            for (;;) {
                char request[headerSize + payloadSize];
                const int peer = accept(listener, nullptr, nullptr);
                // Waits for the full 225 bytes; a peer that closes sooner gets no answer.
                if (recv(peer, request, sizeof request, MSG_WAITALL) == sizeof request) {
                    send(peer, answer, sizeof answer, MSG_NOSIGNAL);
                }
                close(peer);
            }
        }
        close(listener);
        Log_SetMaximumLevel(logWarning);
        PloxLib_Init(nullptr, nullptr);
    }
    ~Daemon() {
        PloxLib_Exit();
        kill(mProcess, SIGKILL);
        waitpid(mProcess, nullptr, 0);
        // Found by its relative name in the folder that the constructor entered; rmdir removes
        // only an empty folder.
        unlink("PLOXD_IPC");
        rmdir(mFolder.c_str());
    }

private:
    std::string mFolder = "/tmp/quellixer-bench-XXXXXX";
    pid_t mProcess;
};

void BareExchange() {
    const int peer = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    char request[headerSize + payloadSize] = {};
    char reply[sizeof answer];
    if (connect(peer, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        send(peer, request, sizeof request, MSG_NOSIGNAL) != sizeof request ||
        recv(peer, reply, sizeof reply, MSG_WAITALL) != sizeof reply) {
        abort();
    }
    close(peer);
}

void Request(benchmark::State& state) {
    const Daemon daemon;
    SideBySide(
        state,
        [] {
            PloxBlockSize size;
            if (PloxLib_BlockSizePlox(container, volume, &size) != PLOXLIB_SUCCESS) {
                abort();
            }
        },
        BareExchange);
}
// SideBySide sets the time of each iteration itself.
BENCHMARK(Request)->UseManualTime();

}  // namespace
