// Copies first-class disks by the host's copy service.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "hrb/diskUtilInt.h"

struct JptSession;

namespace HrbLib {

// For one copy. Nobody can write to the disk until the client is gone.
class JptClient {
public:
    explicit JptClient(bool isClone) : mIsClone(isClone) {}
    ~JptClient();
    JptClient(const JptClient&) = delete;
    JptClient& operator=(const JptClient&) = delete;

    // The destination is a draft (draftsInt.h).
    ECode CopyFile(const std::shared_ptr<DiskPath>& source, const DiskRelocateParam& param,
                   const std::shared_ptr<DiskPath>& destination);

private:
    struct TransferFileInfo {
        std::string source;
        std::shared_ptr<DiskPath> destination;
        std::shared_ptr<DiskPath> parent;  // of the destination; empty for a base
        uint32_t fileType;
        uint32_t flags;
    };

    ECode InitLocalSession();
    ECode Describe(const DiskRelocateParam& param, TransferFileInfo& file);
    ECode GetFileSize(const std::string& path, uint32_t fileType, uint64_t& size);
    ECode TransferFile(const DiskRelocateParam& param, const TransferFileInfo& file);

    const bool mIsClone;
    OwnedDisk mSource;
    JptSession* mSession = nullptr;
};

}  // namespace HrbLib
