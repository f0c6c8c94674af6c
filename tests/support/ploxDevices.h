// The kernel's side of virtual volumes: their devices, bindings and user locks.
//
// A device is the data of a volume in the daemon's array, whose folder must lie below /garn. All
// state is in files there, so that processes made by fork() share it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "support/simulatedKernel.h"

class PloxDevices {
public:
    PloxDevices(SimulatedKernel* kernel, const std::string& arrayFolder);
    ~PloxDevices();

    static std::string Node(const std::string& ploxId);
    bool IsBound(const std::string& ploxId) const;
    bool IsLocked(const std::string& ploxId) const;
    void SetLocked(const std::string& ploxId, bool isLocked) const;  // by somebody else
    // A change of binding that somebody else has begun.
    void SetUnbinding(const std::string& ploxId, bool isUnbinding) const;

    // What a command (ploxLibDeviceInt.h) fails with, as long as it is set.
    std::atomic<uint32_t> refusedCommand = 0;
    std::atomic<int> refusal = 0;
    // The first offset that was written while a device records that; the test has to tell.
    std::atomic<uint64_t> written = UINT64_MAX;

private:
    uint32_t Create(const void* request) const;
    int Ioctl(const std::string& path, uint32_t command, void* argument);
    int Command(const std::string& node, uint32_t command, void* data);
    void Track(void* request);

    SimulatedKernel* mKernel;
    std::string mArray;
};
