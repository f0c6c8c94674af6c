// The virtual-volume daemon of a test: a process of its own on the socket in the working folder,
// which is the object's while it lives. One at a time.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <vector>

#include "plox/ploxLibIpcInt.h"
#include "support/ploxd/control.h"
#include "support/tempDir.h"

// A request as the daemon got it.
struct PloxdRequest {
    uint32_t function;
    std::vector<uint8_t> payload;

    template <typename Message>
    OwnedPloxMessage<Message> As(void (*init)(Message*)) const {
        return OwnedPloxMessage<Message>(reinterpret_cast<Message*>(
            protobuf_c_message_unpack(PloxMessage(init).base.descriptor, &PloxLibIpcAllocator,
                                      payload.size(), payload.data())));
    }
};

class PloxDaemon {
public:
    // In a new folder, or in this one, which is made and removed.
    explicit PloxDaemon(const std::string& folder = "");
    ~PloxDaemon();
    PloxDaemon(const PloxDaemon&) = delete;
    PloxDaemon& operator=(const PloxDaemon&) = delete;

    // Its volumes stay when it is killed.
    void Kill();
    void Start();

    // The next requests of a function get something else than the true answer. Later calls come
    // after earlier ones.
    void Behave(const PloxdBehaviour& behaviour, const std::vector<uint8_t>& payload = {}) const;
    template <typename Message>
    void Reply(uint32_t function, const Message& message, uint32_t times = 1) const {
        Behave({.function = function, .times = times, .reaction = PloxdReaction::Reply},
               PloxLibIpcPack(&message.base));
    }
    void Refuse(uint32_t function, PloxFaultType type, uint32_t times = 1) const;
    void PlanTasks(const PloxdTasks& plan) const;

    // All requests since the last call.
    std::vector<PloxdRequest> TakeRequests() const;

    const std::string& folder() const {
        return mFolder;
    }

private:
    std::vector<uint8_t> Control(uint32_t function, const void* data, size_t length) const;

    TempDir mTempDir;
    std::string mFolder;
    std::string mFormerFolder;
    pid_t mProcess = -1;
};
