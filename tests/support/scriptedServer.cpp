/*
 * Runs a small TCP server on the loopback address whose replies come from a callback. The
 * constructor opens the listener and starts an accepting thread, which numbers the clients from 0
 * and gives each a thread that runs the callback and then closes the socket. The destructor ends
 * the accepting first and then waits for those threads, so a callback has to return by itself.
 */
#include "support/scriptedServer.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

namespace {

sockaddr_in Loopback(int port) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

int Listen(int* port) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Port 0 lets the system choose a free port, which getsockname() then reads back.
    sockaddr_in address = Loopback(0);
    socklen_t length = sizeof address;
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), length) != 0 ||
        listen(listener, 16) != 0 ||
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length) != 0) {
        throw std::runtime_error("no port to listen on");
    }
    *port = ntohs(address.sin_port);
    return listener;
}

}  // namespace

ScriptedServer::ScriptedServer(Serve serve)
    : mServe(std::move(serve)), mListener(Listen(&mPort)), mAccepting([this] {
          while (true) {
              const int client = accept4(mListener, nullptr, nullptr, SOCK_CLOEXEC);
              if (client == -1) {
                  return;
              }
              mThreads.emplace_back([this, client, number = mConnections++] {
                  mServe(client, number);
                  close(client);
              });
          }
      }) {}

ScriptedServer::~ScriptedServer() {
    // Makes the blocked accept4() fail, which ends the accepting thread. Only after its join is
    // mThreads complete and the descriptor out of use.
    shutdown(mListener, SHUT_RDWR);
    mAccepting.join();
    close(mListener);
    for (std::thread& thread : mThreads) {
        thread.join();
    }
}

std::string ScriptedServer::url(const std::string& name) const {
    return "http://127.0.0.1:" + std::to_string(mPort) + "/" + name;
}

std::string ScriptedServer::ReadHead(int socket) {
    std::string head;
    char c;
    while (!head.ends_with("\r\n\r\n")) {
        // Single bytes, so that a body after the blank line stays in the socket.
        if (recv(socket, &c, 1, 0) != 1) {
            return "";
        }
        head += c;
    }
    return head;
}

int ScriptedServer::Connect(int port) {
    const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = Loopback(port);
    if (connect(made, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
        return made;
    }
    close(made);
    return -1;
}

void ScriptedServer::Say(int socket, const std::string& text) {
    // Without the flag, a client that has gone would end the process by SIGPIPE.
    send(socket, text.data(), text.size(), MSG_NOSIGNAL);
}
