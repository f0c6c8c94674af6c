// A hypervisor kernel for tests: volumes below /garn/volumes, devices below /garn/devices, and a
// store of persistent memory.
//
// Making one moves the process into a root folder of its own, which it keeps. That takes the rights
// to mount: where they are missing, Available() is false and tests skip.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "support/hypervisorHost.h"

class SimulatedKernel {
public:
    SimulatedKernel();
    ~SimulatedKernel();

    static bool Available();  // with folders of its own at /garn and /usr/lib64/zandor

    // A volume with the kernel's name of its file system, such as "PMEM"; its path.
    std::string AddVolume(const std::string& name, const std::string& type);

    // Called first for each system call and ioctl; a result other than 0 is the kernel's answer: a
    // status, or an errno value.
    std::function<uint32_t(uint32_t number)> interfere;
    // For drivers with nodes of their own below /garn/devices: makes one, and answers the ioctls
    // that the kernel itself doesn't know, with 0 or an errno value.
    std::function<uint32_t(const std::string& driver, const void* request)> createDevice;
    std::function<int(const std::string& path, uint32_t command, void* argument)> deviceIoctl;
    // Makes a file that maps a device: the path, the device's name, two ids and the mode.
    std::function<uint32_t(const uint64_t* arguments)> mapDevice;
    // Answers the questions to the sys-info tree (kso/ksoKernelInt.h).
    std::function<uint32_t(uint32_t number, const uint64_t* arguments)> sysInfo;
    // The calls and requests for filters. No lock is held: they lead back into the library.
    std::function<uint32_t(uint32_t number, const uint64_t* arguments)> filterCall;
    std::function<int(const std::string& path, void* request)> filterRequest;
    uint32_t transferSize = 0;                // of one move of data
    uint32_t fileBlockSize = 0;               // of all volumes
    std::map<std::string, uint64_t> objects;  // sizes in the store, by their UUIDs

    std::string StoredFile(const std::string& uuid) const;
    // Of a file that was asked for its handle; empty for other numbers.
    std::string FileOf(uint64_t handle) const;

private:
    static uint32_t Syscall(uint32_t number, const uint64_t* arguments, int32_t* errorNumber);
    static int Ioctl(int descriptor, uint32_t command, void* argument);
    static int Open(const char* path, int flags, uint32_t lock, mode_t mode);
    uint32_t Store(uint32_t number, const uint64_t* arguments);
    int MoveData(void* block);

    static const KernelInterface table;
    static SimulatedKernel* current;

    std::mutex mLock;
    std::map<std::string, std::string> mVolumes;
    std::map<uint64_t, std::string> mFiles;  // that were asked for their handles
    std::unique_ptr<HypervisorHost> mHost;
};
