// An nginx that serves a folder of its own on free ports of the loopback, until the object goes.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

#include "support/tempDir.h"
#include "support/tlsIdentity.h"

// A port that nobody listens on.
uint16_t FreePort();

class WebServer {
public:
    // Keeps a connection for so many requests.
    explicit WebServer(int keepaliveRequests = 1000);
    ~WebServer();
    WebServer(const WebServer&) = delete;
    WebServer& operator=(const WebServer&) = delete;

    void Start();
    void Stop();

    // "/name", in the folder.
    std::string path(const std::string& name) const {
        return mFolder / ("files" + name);
    }
    std::string url(const std::string& name) const {
        return "http://127.0.0.1:" + std::to_string(mPort) + name;
    }
    std::string tlsUrl(const std::string& name) const {
        return "https://localhost:" + std::to_string(mTlsPort) + name;
    }
    const TlsIdentity& identity() const {
        return mIdentity;
    }

private:
    TempDir mFolder;
    TlsIdentity mIdentity;
    uint16_t mPort;
    uint16_t mTlsPort;
    pid_t mProcess = -1;
};
