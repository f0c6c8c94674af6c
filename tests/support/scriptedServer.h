// A server that says what a test tells it to.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

// Calls `serve` with each connection, on a thread of its own, and closes it afterwards.
class ScriptedServer {
public:
    using Serve = std::function<void(int socket, int number)>;

    explicit ScriptedServer(Serve serve);
    ~ScriptedServer();
    ScriptedServer(const ScriptedServer&) = delete;
    ScriptedServer& operator=(const ScriptedServer&) = delete;

    int port() const {
        return mPort;
    }
    std::string url(const std::string& name) const;
    int connections() const {
        return mConnections;
    }

    // The head of the next request; empty when the client is gone.
    static std::string ReadHead(int socket);
    static int Connect(int port);  // a socket, or -1
    static void Say(int socket, const std::string& text);

private:
    const Serve mServe;
    int mListener;
    int mPort;
    std::atomic<int> mConnections = 0;
    std::vector<std::thread> mThreads;
    std::thread mAccepting;
};
