// The log of a VHDX image: changes of its metadata that its last writer didn't bring to their
// places. The image is only read, so they are laid over what is read of the file.
#pragma once

#include <array>
#include <deque>
#include <map>

#include "extent/vhdxFormatInt.h"

class VhdxOverlay {
public:
    // Once, before anything is read through the overlay.
    DiskLibError Replay(ObjHandle file, const VhdxHeader* header);

    // Bytes of the image as they are with the log applied. Any thread may read.
    DiskLibError Read(uint64_t offset, uint64_t length, void* buffer) const;

    // What lies between the file's end and the size that its last writer wanted it to have.
    bool IsBeyondFile(uint64_t offset) const {
        return offset >= fileSize && offset < wantedSize;
    }
    uint64_t fileSize = 0;
    uint64_t wantedSize = 0;

private:
    using Block = std::array<uint8_t, VHDX_LOG_SECTOR>;
    struct Range {
        uint64_t end;
        const uint8_t* data;  // NULL: zeros
    };

    void Cover(uint64_t start, uint64_t end, const uint8_t* data);
    DiskLibError ReadFile(uint64_t offset, uint64_t length, uint8_t* buffer) const;

    ObjHandle handle = 0;
    std::map<uint64_t, Range> ranges;  // by their start; none overlap
    std::deque<Block> blocks;          // the data of the ranges
};
