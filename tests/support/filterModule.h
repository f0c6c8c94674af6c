// The filters inside a simulated kernel: a node for each disk that has some, and the module
// "FiltMod", which carries the node's requests to the filters outside and back.
//
// The library reaches files through the I/O manager "Filtered" while the object lives. Each
// attachment has a thread, on which the library's handlers run; completions come on another one.
// Rings are short, so that tests go round them often.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/kernelFiltersInt.h"
#include "support/simulatedKernel.h"

class FilterModule {
public:
    // After whoever else makes nodes for the kernel.
    explicit FilterModule(SimulatedKernel* kernel);
    ~FilterModule();
    FilterModule(const FilterModule&) = delete;
    FilterModule& operator=(const FilterModule&) = delete;

    static constexpr const char* aioMgrName = "Filtered";

    uint32_t version = KERNEL_FILTMOD_VERSION;
    bool lendsNoThread = false;  // the kernel has enough of them, or fails with the next
    uint32_t threadStatus = 0;
    int busyAnswers = 0;  // before an attachment ends
    bool measures = false;
    std::atomic<uint32_t> numCarried = 0;  // requests that went to the filters outside
    std::atomic<uint32_t> numOwn = 0;      // of the filters' own
    // Asked before a file is read or written below all filters; a status other than 0 is the
    // answer.
    std::function<uint32_t(bool write, uint64_t offset)> interfere;

    // The requests since the last time, such as "attach FiltMod 0, unstun, control 4".
    std::string TakeRequests();
    size_t NumNodes() const;
    size_t NumAttachments() const;
    // Asks the library something about the only disk.
    uint32_t Ask(KernelUpcallKind kind, uint64_t argument = 0, uint32_t result = 0);
    // By which the kernel knows a request of that disk.
    uint64_t NumberOf(const void* request) const;
    const KernelFilterStatistics* Statistics() const;

    // For the I/O manager.
    struct Operation {
        std::vector<struct iovec> entries;
        bool write;
        uint64_t offset;
        uint64_t bytes;
        std::function<void(uint32_t status)> done;
    };
    struct Node;
    std::shared_ptr<Node> NodeAt(const std::string& path) const;
    // Other nodes may stand before one of the module's.
    std::shared_ptr<Node> NodeBehind(const std::string& path) const;
    void Queue(const std::shared_ptr<Node>& node, Operation operation);

private:
    struct Attachment;

    uint32_t CreateNode(uint64_t fileID, const std::string& name);
    uint32_t Call(uint32_t number, const uint64_t* arguments);
    int Request(const std::string& path, const KernelFilterRequest* request);
    uint32_t Attach(const uint64_t* arguments);
    uint32_t Release(uint64_t fileID);
    uint32_t Join(const uint64_t* arguments);
    uint32_t ServeOnThisThread(const uint64_t* arguments);
    std::shared_ptr<Attachment> Find(uint64_t fileID) const;
    void Tell(const Node& node, KernelUpcallKind kind);
    void PerformDirectly(const std::shared_ptr<Node>& node, Operation operation);
    void Complete(std::function<void()> function);
    void RunCompletions();
    uint32_t Perform(const Node& node, bool write, uint64_t offset, const struct iovec* entries,
                     uint32_t count) const;

    SimulatedKernel* mKernel;
    const std::string mAIOMgrBefore;
    mutable std::mutex mLock;  // around what follows
    std::map<std::string, std::shared_ptr<Node>> mNodes;
    std::map<uint64_t, std::shared_ptr<Attachment>> mAttachments;  // by the disks' files
    std::vector<std::string> mRequests;
    uint32_t mNumHandles = 0;
    std::deque<std::function<void()>> mCompletions;
    std::condition_variable mChanged;
    bool mIsEnding = false;
    std::thread mCompleter;
};
