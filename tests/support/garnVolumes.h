// The volumes' file system of a simulated kernel: what it knows of files, and the nodes through
// which it reads chains of delta disks.
//
// A node is a plain file with all that the chain holds. What was written to it gets to the
// uppermost link as soon as the kernel is asked for another node, or the test calls Settle.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "support/simulatedKernel.h"

// A file that the kernel reads by itself. Grains are numbered from 0.
class DeltaFile {
public:
    virtual ~DeltaFile() = default;
    // By what its header says; anything else is flat.
    static std::unique_ptr<DeltaFile> Open(const std::string& path, uint64_t capacity);

    uint32_t grainSize = 1;  // in sectors
    uint64_t numGrains = 0;
    virtual bool Read(uint64_t grain, char* data) = 0;  // FALSE: it doesn't have the grain
    virtual void Write(uint64_t grain, const char* data) = 0;
};

class GarnVolumes {
public:
    explicit GarnVolumes(SimulatedKernel* kernel);
    ~GarnVolumes();

    void Settle();
    size_t NumNodes() const;  // in the kernel's folder
    // A raw disk of the host, which files may map; its path.
    std::string AddDisk(const std::string& name, uint64_t size);
    // Asked before each request; an errno value is the kernel's answer.
    std::function<int(uint32_t command)> interfere;
    std::map<std::string, uint32_t> fileTypes;  // what the library has set, by path
    // Change tracking: the blocks that the next question finds written, and how many there are.
    std::vector<uint64_t> written;
    size_t NumTrackingNodes() const;
    int busyDisconnects = 0;  // that many times a node can't be taken away
    // The mirror of a file copies half of it for each question about its progress.
    uint32_t lostWrites = 0;     // a status that the end of a mirror tells
    uint32_t combineStep = 500;  // grains that one request combines

private:
    struct Node {
        std::string path;
        std::string contents;                  // a second name, which stays
        std::shared_ptr<std::string> settled;  // of the contents, what the links have
        std::vector<std::string> links;        // the base first
        uint64_t capacity;
        bool readOnly;
    };

    uint32_t CreateNode(const std::string& driver, const void* request);
    uint32_t MapDevice(const uint64_t* arguments);
    // Nodes before one or two files.
    uint32_t CreateFront(const std::string& driver, const void* request);
    int TrackChanges(const std::string& node, void* argument);
    int Mirror(const std::string& path, void* argument);
    int Ioctl(const std::string& path, uint32_t command, void* argument);
    int DeltaDisk(const Node& node, void* argument);
    static std::vector<std::unique_ptr<DeltaFile>> OpenLinks(const Node& node);
    static void Merge(const std::vector<std::unique_ptr<DeltaFile>>& links, uint64_t grain,
                      uint32_t grainSize, char* data);
    void WriteBack(const Node& node);

    struct Front {
        std::vector<std::string> files;
        uint64_t copied;
    };

    SimulatedKernel* mKernel;
    std::map<std::string, Front> mFronts;
    std::map<std::string, Node> mNodes;
    int mNumber = 0;
};
