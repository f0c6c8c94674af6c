/*
 * Builds disk images in memory, in the VHDX, VHD and Parallels layouts, from one description of a
 * disk's data and block kinds. The makers for block-based images fix the places of headers and
 * tables first, then walk the blocks with a running position, so that a table entry and the data
 * it points to come from the same value. The VHDX and VHD makers take block contents from
 * BlockData and set bitmap bits by the same ImageShape::IsPartOf, which keeps the bitmap and the
 * bytes in step. Checksums of VHDX headers are filled in last, over finished bytes.
 */
#include "support/images.h"

#include <algorithm>
#include <vector>

#include "base/crc32.h"
#include "extent/vhdxFormatInt.h"
#include "extent/vpcUtil.h"

namespace {

// ImageShape::IsPartOf is asked in these units, even when a VHDX image declares larger logical
// sectors.
constexpr uint64_t sectorSize = 512;

// Puts a zero byte after each character, which gives little-endian UTF-16 for ASCII text only. The
// size of the result is in bytes, twice the number of characters, as the locators want it.
std::string Utf16(const std::string& text) {
    std::string result;
    for (const char c : text) {
        result += {c, '\0'};
    }
    return result;
}

// The checksum covers the whole header with its own field zero, so the field is cleared before the
// sum is taken. The header goes through a local copy because the bytes in the string need not be
// aligned for it.
void SealHeader(std::string* image, uint64_t offset) {
    VhdxHeader header;
    memcpy(&header, image->data() + offset, sizeof header);
    header.checksum = 0;
    header.checksum = Crc32_Compute(0, &header, sizeof header);
    memcpy(image->data() + offset, &header, sizeof header);
}

// The piece of the data that lies in a block, as far as the image holds it.
std::string BlockData(const ImageShape& shape, size_t block, uint64_t blockSize) {
    // Blocks follow each other in the data without gaps: with blocks of 2 MiB, block 3 starts at 6
    // MiB. What lies past the end of the data stays zero, but the data must consist of whole
    // sectors, as each copy takes 512 bytes.
    const uint64_t start = block * blockSize;
    std::string data(blockSize, '\0');
    for (uint64_t i = 0; i < blockSize && start + i < shape.data.size(); i += sectorSize) {
        if (shape.blocks[block] == Block::Whole || ImageShape::IsPartOf(i / sectorSize)) {
            memcpy(data.data() + i, &shape.data[start + i], sectorSize);
        }
    }
    return data;
}

}  // namespace

// Has to run again after a test changes a field in either header, or the stored checksum no longer
// matches.
void SealVhdx(std::string* image) {
    for (const uint64_t offset : VHDX_HEADER_OFFSETS) {
        SealHeader(image, offset);
    }
}

std::string MakeVhdx(const ImageShape& shape, const VhdxOptions& options) {
    constexpr uint64_t logOffset = mebibyte;
    constexpr uint64_t metadataOffset = 2 * mebibyte;
    constexpr uint64_t tableOffset = 3 * mebibyte;
    constexpr uint64_t firstBlock = 4 * mebibyte;
    ImageBytes image;
    image.PutText(0, VHDX_FILE_SIGNATURE);
    for (int i = 0; i < 2; i++) {
        VhdxHeader header = {};
        header.signature = VHDX_HEADER_SIGNATURE;
        // The headers get numbers 7 and 8, so the second one is the current one for a reader.
        header.sequenceNumber = 7 + i;
        header.version = 1;
        header.logLength = mebibyte;
        header.logOffset = logOffset;
        // A log identifier other than zero tells the reader that there is a log to replay; it must
        // equal the one in the log entries below.
        if (options.tableInLog) {
            header.logGuid.data1 = 42;
        }
        image.Put(VHDX_HEADER_OFFSETS[i], header);
    }
    image.Put(VHDX_REGION_TABLE_OFFSET, VhdxRegionTable{VHDX_REGION_SIGNATURE, 0, 2, 0});
    image.Put(VHDX_REGION_TABLE_OFFSET + 16, VhdxRegion{VHDX_REGION_BAT, tableOffset, mebibyte, 1});
    image.Put(VHDX_REGION_TABLE_OFFSET + 48,
              VhdxRegion{VHDX_REGION_METADATA, metadataOffset, mebibyte, 1});

    // The items lie behind their table.
    ImageBytes locator;
    if (!shape.parent.empty()) {
        const std::string key = Utf16("relative_path");
        const std::string value = Utf16(".\\" + shape.parent);
        locator.Put(0, VhdxLocatorHeader{VHDX_PARENT_LOCATOR_TYPE, 0, 1});
        // The key takes 26 bytes from 64 on and so ends before the value at 128. The lengths are
        // in bytes.
        locator.Put(20, VhdxLocatorEntry{64, 128, static_cast<uint16_t>(key.size()),
                                         static_cast<uint16_t>(value.size())});
        locator.PutText(64, key);
        locator.PutText(128, value);
    }
    const uint32_t parameters[2] = {options.blockSize, shape.parent.empty() ? 0U : 2U};
    const uint64_t size = shape.data.size();
    const uint32_t physicalSize = 4096;
    const struct {
        VhdxGuid guid;
        const void* data;
        uint32_t length;
    } items[] = {
        {VHDX_FILE_PARAMETERS_ID, parameters, sizeof parameters},
        {VHDX_VIRTUALDISK_SIZE_ID, &size, sizeof size},
        {VHDX_LOGICAL_SECTOR_SIZE_ID, &options.sectorSize, 4},
        {VHDX_PHYSICAL_SECTOR_SIZE_ID, &physicalSize, 4},
        {VHDX_PARENT_LOCATOR_ID, locator.bytes.data(), static_cast<uint32_t>(locator.bytes.size())},
    };
    // The parent locator is the last item, so a count of 4 leaves it out. Being last, it may also
    // grow past the 512 bytes between items.
    const uint16_t count = shape.parent.empty() ? 4 : 5;
    image.Put(metadataOffset, VhdxMetadataTable{VHDX_METADATA_SIGNATURE, 0, count, {}});
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t offset = (64 << 10) + i * 512;
        image.Put(metadataOffset + 32 + i * 32,
                  VhdxMetadataItem{items[i].guid, offset, items[i].length, 4, 0});
        image.Put(metadataOffset + offset, items[i].data, items[i].length);
    }

    // The number of data blocks for each bitmap block. With sectors of 512 bytes and blocks of 32
    // MiB it is 2^32 / 2^25 = 128.
    const uint64_t ratio = (uint64_t{1} << 23) * options.sectorSize / options.blockSize;
    std::string table(mebibyte, '\0');
    const auto setEntry = [&](uint64_t index, uint64_t entry) {
        memcpy(table.data() + index * sizeof entry, &entry, sizeof entry);
    };
    // Only one bitmap is written, for the first group of blocks, so partial blocks must have
    // indexes below the ratio. Its 2^23 bits are just enough for them.
    std::string bitmap(mebibyte, '\0');
    uint64_t next = firstBlock;
    for (size_t i = 0; i < shape.blocks.size(); i++) {
        // Leaves a table slot free for the bitmap after each group: at a ratio of 128, block 127
        // has slot 127, slot 128 is the bitmap's and block 128 has slot 129.
        const uint64_t index = i + i / ratio;
        const Block kind = shape.blocks[i];
        if (kind == Block::Absent || kind == Block::Zero) {
            setEntry(index, kind == Block::Zero ? VHDX_BLOCK_ZERO : VHDX_BLOCK_ABSENT);
            continue;
        }
        // The state shares the entry with the file offset. This works because offsets start at 4
        // MiB and blocks are whole mebibytes, which leaves the low bits zero.
        setEntry(index, next | (kind == Block::Whole ? VHDX_BLOCK_PRESENT : VHDX_BLOCK_PARTIAL));
        image.PutText(next, BlockData(shape, i, options.blockSize));
        next += options.blockSize;
        const uint64_t bits = options.blockSize / options.sectorSize;
        for (uint64_t bit = 0; kind == Block::Partial && bit < bits; bit++) {
            if (ImageShape::IsPartOf(bit * options.sectorSize / sectorSize)) {
                // Lower sectors have lower bits here, the reverse of the VHD bitmap: sector 9 is
                // bit 1 of byte 1.
                bitmap[(i * bits + bit) / 8] |= static_cast<char>(1 << (i * bits + bit) % 8);
            }
        }
    }
    if (!shape.parent.empty()) {
        setEntry(ratio, next | VHDX_BLOCK_PRESENT);
        image.PutText(next, bitmap);
    }
    if (!options.tableInLog) {
        image.PutText(tableOffset, table);
    } else {
        // An older change of the same bytes comes first.
        image.PutText(tableOffset, std::string(mebibyte, '\xEE'));
        image.PutText(logOffset, std::string(mebibyte, '\0'));
        // Zeros for the whole table, then its pages that have something.
        std::vector<uint64_t> pages;
        // A page counts if its first byte other than zero lies before the page's end; with none
        // left the search gives npos, which fails the test.
        for (uint64_t i = 0; i < table.size(); i += VHDX_LOG_SECTOR) {
            if (table.find_first_not_of('\0', i) < i + VHDX_LOG_SECTOR) {
                pages.push_back(i);
            }
        }
        uint64_t place = logOffset;
        // Entry 1 fills the pages with 0x55 and entry 2 with the real table, so only a reader that
        // replays both, in this order, ends with the right table.
        for (uint32_t number = 1; number <= 2; number++) {
            ImageBytes entry;
            const auto count = static_cast<uint32_t>(pages.size());
            const VhdxLogEntry head = {
                .signature = VHDX_LOG_SIGNATURE,
                .length = (1 + count) * VHDX_LOG_SECTOR,
                .tail = 0,
                .sequenceNumber = number,
                .descriptorCount = 1 + count,
                .logGuid = {42, 0, 0, {}},
                .flushedFileOffset = image.bytes.size(),
                .lastFileOffset = image.bytes.size(),
            };
            entry.Put(0, head);
            VhdxLogDescriptor descriptor = {};
            descriptor.signature = VHDX_LOG_ZERO;
            descriptor.length = table.size();
            descriptor.fileOffset = tableOffset;
            descriptor.sequenceNumber = number;
            // The zero descriptor goes before those of the pages, as it clears the whole table,
            // and with it the 0xEE bytes, before they are laid over it. All descriptors must fit
            // in the first log sector, because the data sectors start at the second.
            entry.Put(64, descriptor);
            for (uint32_t i = 0; i < count; i++) {
                const std::string page = number == 2 ? table.substr(pages[i], VHDX_LOG_SECTOR)
                                                     : std::string(VHDX_LOG_SECTOR, '\x55');
                descriptor.signature = VHDX_LOG_DESC;
                // A data sector uses its first 8 and last 4 bytes for its signature and sequence
                // number, so the page's bytes from those places travel in the descriptor.
                memcpy(&descriptor.leadingBytes, page.data(), 8);
                memcpy(&descriptor.trailingBytes, page.data() + page.size() - 4, 4);
                descriptor.fileOffset = tableOffset + pages[i];
                entry.Put(64 + (1 + i) * sizeof descriptor, descriptor);
                VhdxLogData sector = {};
                sector.signature = VHDX_LOG_DATA;
                memcpy(sector.data, page.data() + 8, sizeof sector.data);
                sector.sequenceLow = number;
                entry.Put((1 + i) * VHDX_LOG_SECTOR, sector);
            }
            // The checksum field is still zero at this point, as the sum requires, and all sectors
            // of the entry are in place.
            entry.Put(4, Crc32_Compute(0, entry.bytes.data(), entry.bytes.size()));
            image.PutText(place, entry.bytes);
            place += entry.bytes.size();
        }
    }
    SealVhdx(&image.bytes);
    return image.bytes;
}

namespace {

std::string VhdFooter(uint64_t size, uint32_t type) {
    ImageBytes footer;
    footer.PutText(0, VPC_COOKIE);
    footer.PutBig(48, size);
    footer.PutBig(60, type);
    footer.bytes.resize(sectorSize);
    return footer.bytes;
}

}  // namespace

// A short footer lacks its last byte: the flag is subtracted as 1, which leaves 511 bytes of 512.
std::string MakeFixedVhd(const std::vector<uint8_t>& data, bool shortFooter) {
    std::string image(data.begin(), data.end());
    image += VhdFooter(data.size(), VPC_TYPE_FIXED);
    return image.substr(0, image.size() - shortFooter);
}

std::string MakeVhd(const ImageShape& shape, uint32_t blockSize) {
    constexpr uint64_t tableOffset = 1536;
    ImageBytes image;
    const std::string footer = VhdFooter(
        shape.data.size(), shape.parent.empty() ? VPC_TYPE_DYNAMIC : VPC_TYPE_DIFFERENCING);
    const auto entries = static_cast<uint32_t>(shape.blocks.size());
    image.PutText(0, footer);
    image.PutText(512, VPC_SPARSE_COOKIE);
    image.PutBig(512 + 16, tableOffset);
    image.PutBig(512 + 28, entries);
    image.PutBig(512 + 32, blockSize);
    // Rounds the table up to whole sectors: 200 entries take 800 bytes, so 1024 are kept and the
    // next free place is 2560.
    uint64_t next = tableOffset + (entries * 4 + sectorSize - 1) / sectorSize * sectorSize;
    // Entries that stay all ones mean blocks that aren't in the file, so absent blocks need no
    // further work.
    image.PutText(tableOffset, std::string(next - tableOffset, '\xFF'));
    if (!shape.parent.empty()) {
        const std::string name = Utf16(shape.parent);
        image.PutBig<uint32_t>(512 + 576, 0x57327275);
        image.PutBig(512 + 576 + 8, static_cast<uint32_t>(name.size()));
        image.PutBig(512 + 576 + 16, next);
        // The name gets exactly one sector, so the parent's name can have at most 256 characters;
        // a longer one would make the padding length wrap around.
        image.PutText(next, name + std::string(sectorSize - name.size(), '\0'));
        next += sectorSize;
    }
    for (uint32_t i = 0; i < entries; i++) {
        if (shape.blocks[i] == Block::Absent) {
            continue;
        }
        // The entry is a sector number and points to the block's bitmap; the data starts one
        // sector later. A block at byte 2560 has entry 5.
        image.PutBig(tableOffset + i * 4, static_cast<uint32_t>(next / sectorSize));
        std::string bitmap(sectorSize, '\0');
        for (uint64_t bit = 0; bit < blockSize / sectorSize; bit++) {
            if (shape.blocks[i] == Block::Whole ||
                (shape.blocks[i] == Block::Partial && ImageShape::IsPartOf(bit))) {
                // The first sector has the highest bit: sector 9 sets 0x40 in byte 1. One sector
                // of bitmap covers 4096 sectors, so blocks can't be larger than 2 MiB.
                bitmap[bit / 8] |= static_cast<char>(0x80 >> bit % 8);
            }
        }
        image.PutText(next, bitmap + BlockData(shape, i, blockSize));
        next += sectorSize + blockSize;
    }
    // The same footer stands at both ends of the file, and the end is known only after the last
    // block.
    image.PutText(next, footer);
    return image.bytes;
}

// Only whole blocks are stored; the other kinds get entry 0, which can't be a real place since the
// header is there. The running position counts sectors, not bytes.
std::string MakeParallels(const ImageShape& shape, uint32_t blockSectors, uint32_t offset) {
    ImageBytes image;
    const auto entries = static_cast<uint32_t>(shape.blocks.size());
    image.PutText(0, "WithoutFreeSpace");
    image.Put(20, uint32_t{1});
    image.Put(24, entries);
    image.Put(28, blockSectors);
    image.Put(32, entries);
    image.Put(36, static_cast<uint32_t>(shape.data.size() / sectorSize));
    uint64_t next = (64 + entries * 4 + sectorSize - 1) / sectorSize;
    for (uint32_t i = 0; i < entries; i++) {
        image.Put(64 + i * 4, static_cast<uint32_t>(shape.blocks[i] == Block::Whole ? next : 0));
        if (shape.blocks[i] != Block::Whole) {
            continue;
        }
        std::string block(blockSectors * sectorSize, '\0');
        for (uint64_t j = 0; j < blockSectors; j++) {
            const uint64_t place = uint64_t{i} * blockSectors + j;
            // The data begins the given number of sectors into the disk, with zeros before it.
            // With an offset of 63 and blocks of 2048 sectors, block 1 starts with data sector
            // 1985. The blocks must cover the offset too, or the end of the data is dropped.
            if (place >= offset && (place - offset) * sectorSize < shape.data.size()) {
                memcpy(&block[j * sectorSize], &shape.data[(place - offset) * sectorSize],
                       sectorSize);
            }
        }
        image.PutText(next * sectorSize, block);
        next += blockSectors;
    }
    // Leaves 63 sectors of zeros behind the last block; the maximum keeps the file from ever being
    // cut.
    image.bytes.resize(std::max<uint64_t>(image.bytes.size(), (next + 63) * sectorSize));
    return image.bytes;
}
