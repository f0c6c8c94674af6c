/*
 * Frames one serialized change as an 8-byte header and its payload, and gets it back out of raw
 * bytes. Decoding checks the length against the bytes at hand, then the checksum, and parses only
 * after that. The search for the next record runs the same decoding at one offset after another.
 */
#include <string.h>

#include "base/crc32.h"
#include "catalog/shardRecordInt.h"

namespace HrbLib {

namespace {

struct RecordHeader {
    uint32_t checksum;  // of the length and the payload: the CRC-32 of zip files
    uint32_t length;    // of the payload
};
static_assert(sizeof(RecordHeader) == 8);

uint32_t ChecksumOf(const char* record, size_t length) {
    return Crc32_ComputeStd(0, record + sizeof(uint32_t), sizeof(uint32_t) + length);
}

// The length of the payload, or 0 when no record can begin here.
size_t CheckedLength(const char* data, size_t size) {
    RecordHeader header;
    // A header with nothing behind it is no record. This also keeps the subtraction below from
    // wrapping.
    if (size <= sizeof header) {
        return 0;
    }
    memcpy(&header, data, sizeof header);
    // The length comes first, so that the checksum can't run past the data: of 20 bytes, a length
    // of 12 fits and 13 gives 0.
    return header.length <= size - sizeof header &&
                   ChecksumOf(data, header.length) == header.checksum
               ? header.length
               : 0;
}

}  // namespace

std::string EncodeShardRecord(const ::Proto::ShardItem& item) {
    RecordHeader header = {.checksum = 0, .length = static_cast<uint32_t>(item.ByteSizeLong())};
    std::string record(sizeof header + header.length, '\0');
    memcpy(record.data(), &header, sizeof header);
    item.SerializeToArray(record.data() + sizeof header, static_cast<int>(header.length));
    // Covers the length and the payload, so both must be in place by now.
    header.checksum = ChecksumOf(record.data(), header.length);
    memcpy(record.data(), &header.checksum, sizeof header.checksum);
    return record;
}

size_t DecodeShardRecord(const char* data, size_t size, ::Proto::ShardItem& item) {
    const size_t length = CheckedLength(data, size);
    return length > 0 && item.ParseFromArray(data + sizeof(RecordHeader), static_cast<int>(length))
               ? sizeof(RecordHeader) + length
               : 0;
}

size_t FindShardRecord(const char* data, size_t size) {
    constexpr char firstField = 0x08;  // every writer names the action, which is field 1
    ::Proto::ShardItem item;
    for (size_t start = 1; start + sizeof(RecordHeader) < size; start++) {
        // Looking at one byte first spares a checksum over a long stretch at offsets that can't
        // fit.
        if (data[start + sizeof(RecordHeader)] == firstField &&
            DecodeShardRecord(data + start, size - start, item) > 0) {
            return start;
        }
    }
    return size;
}

}  // namespace HrbLib
