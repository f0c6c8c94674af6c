/*
 * Runs nginx as a child process with a configuration written into a temporary folder. The
 * constructor picks two loopback ports, one plain and one for TLS, writes the configuration and
 * calls Start, which forks and then polls until both ports accept connections. After Stop, Start
 * can be called again and uses the same ports and files.
 */
#include "support/webServer.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <stdexcept>

namespace {

sockaddr_in Loopback(uint16_t port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

bool IsListening(uint16_t port) {
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = Loopback(port);
    const bool isOpen =
        connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(probe);
    return isOpen;
}

}  // namespace

uint16_t FreePort() {
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Port 0 lets the kernel choose, and getsockname then tells which port it took.
    sockaddr_in address = Loopback(0);
    socklen_t length = sizeof address;
    if (bind(probe, reinterpret_cast<sockaddr*>(&address), length) != 0 ||
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &length) != 0) {
        throw std::runtime_error("no free port");
    }
    close(probe);
    return ntohs(address.sin_port);
}

WebServer::WebServer(int keepaliveRequests) : mPort(FreePort()), mTlsPort(FreePort()) {
    std::filesystem::create_directory(mFolder / "files");
    // Without daemon and master process the forked child is the server itself, so the signal and
    // the waitpid in Stop reach the right process.
    std::string text = "daemon off; master_process off; pid " + (mFolder / "pid") + "; error_log " +
                       (mFolder / "log") +
                       "; events { worker_connections 256; } http { access_log off;";
    // By default nginx puts these folders at paths built into it, which the test's user may not be
    // able to write.
    for (const char* kind : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"}) {
        text += std::string(kind) + "_temp_path " + (mFolder / kind) + ";";
    }
    text += "keepalive_requests " + std::to_string(keepaliveRequests) + "; server { root " +
            (mFolder / "files") +
            "; client_max_body_size 0; listen 127.0.0.1:" + std::to_string(mPort) +
            "; listen 127.0.0.1:" + std::to_string(mTlsPort) + " ssl; ssl_certificate " +
            mIdentity.certificate() + "; ssl_certificate_key " + mIdentity.key() +
            "; location /dav/ { dav_methods PUT DELETE; } } }";
    WriteFile(mFolder / "conf", text);
    Start();
}

WebServer::~WebServer() {
    Stop();
}

void WebServer::Start() {
    const std::string conf = mFolder / "conf";
    const std::string log = mFolder / "log";
    mProcess = fork();
    if (mProcess == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // no server outlives a test that crashes
        const int output = open(log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
        dup2(output, 1);
        dup2(output, 2);
        execlp("nginx", "nginx", "-e", log.c_str(), "-c", conf.c_str(), nullptr);
        // Reached only when the line before failed, for instance because PATH lacks the folder.
        execl("/usr/sbin/nginx", "nginx", "-e", log.c_str(), "-c", conf.c_str(), nullptr);
        _exit(127);
    }
    // 1000 rounds of 10 ms give the server about ten seconds.
    for (int i = 0; i < 1000; i++) {
        if (IsListening(mPort) && IsListening(mTlsPort)) {
            return;
        }
        usleep(10000);
    }
    throw std::runtime_error("no web server: " + ReadFile(log));
}

void WebServer::Stop() {
    // -1 means no child, so the destructor does nothing after an explicit Stop.
    if (mProcess != -1) {
        kill(mProcess, SIGTERM);
        waitpid(mProcess, nullptr, 0);
        mProcess = -1;
    }
}
