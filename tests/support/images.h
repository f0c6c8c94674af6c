// Small writers of other programs' disk images.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

constexpr uint64_t mebibyte = 1 << 20;

// A file in memory that grows as it is written to.
class ImageBytes {
public:
    template <typename T>
    void Put(uint64_t offset, const T& value) {
        Put(offset, &value, sizeof value);
    }
    template <typename T>
    void PutBig(uint64_t offset, T value) {
        if constexpr (sizeof value == 8) {
            Put(offset, __builtin_bswap64(value));
        } else {
            Put(offset, __builtin_bswap32(value));
        }
    }
    void Put(uint64_t offset, const void* data, size_t size) {
        if (bytes.size() < offset + size) {
            bytes.resize(offset + size);
        }
        memcpy(bytes.data() + offset, data, size);
    }
    void PutText(uint64_t offset, const std::string& text) {
        Put(offset, text.data(), text.size());
    }

    std::string bytes;
};

// What a block of an image says of its sectors.
enum class Block { Absent, Zero, Whole, Partial };

// The shape of an image with blocks. A partial one holds the sectors whose number is odd when
// divided by 8.
struct ImageShape {
    std::vector<uint8_t> data;  // whole sectors of 512 bytes
    std::vector<Block> blocks;
    std::string parent;  // its name in the same folder; empty: none

    static bool IsPartOf(uint64_t sector) {
        return sector / 8 % 2 == 1;
    }
};

struct VhdxOptions {
    uint32_t blockSize = mebibyte;
    uint32_t sectorSize = 512;
    bool tableInLog = false;  // the block table is only in the log
};
std::string MakeVhdx(const ImageShape& shape, const VhdxOptions& options = {});
void SealVhdx(std::string* image);  // after changes of its headers

std::string MakeFixedVhd(const std::vector<uint8_t>& data, bool shortFooter = false);
std::string MakeVhd(const ImageShape& shape, uint32_t blockSize = 512 << 10);

// Blocks of `blockSectors`. The disk begins `offset` sectors behind the start of the first.
std::string MakeParallels(const ImageShape& shape, uint32_t blockSectors, uint32_t offset = 0);
