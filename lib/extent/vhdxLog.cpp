/*
 * Applies an image's log in memory, so that reads see its changes while the file stays as it is.
 * Replay must come first: it notes the file's handle and size, loads the log into a LogRing, finds
 * the active run of entries and hands their changes to Cover, oldest first. Cover keeps them in
 * ranges as disjoint spans sorted by start, with null data for zeros. Read walks these spans and
 * fills the gaps between them through ReadFile.
 */
#include "base/byteReader.h"
#include "extent/vhdxLogInt.h"

#include <algorithm>
#include <vector>

#include "base/crc32.h"
#include "disk/diskLibInt.h"

namespace {

constexpr uint32_t sectorSize = VHDX_LOG_SECTOR;
constexpr uint32_t largestLog = 256 << 20;  // writers make one of a few MiB

// A log in memory. It is a ring of sectors: an entry may go on at the log's start.
class LogRing {
public:
    // The count comes from bytes, as contents has been moved from by then, so bytes must stay
    // declared before count.
    LogRing(std::vector<uint8_t> contents, const VhdxGuid& id)
        : bytes(std::move(contents)),
          guid(id),
          count(static_cast<uint32_t>(bytes.size() / sectorSize)) {}

    // Positions may run past the ring's end: with 256 sectors, 258 means sector 2. The pointer is
    // good for one sector only, since the next may lie at the start of the vector.
    const uint8_t* Sector(uint64_t position) const {
        return &bytes[position % count * sectorSize];
    }
    const VhdxLogEntry* Entry(uint64_t position) const {
        return reinterpret_cast<const VhdxLogEntry*>(Sector(position));
    }
    // Descriptors follow the entry's head and fill whole sectors.
    static uint64_t HeadSectors(const VhdxLogEntry* entry) {
        // 126 descriptors fill the first sector exactly, as 64 + 126 * 32 = 4096, and a 127th
        // takes a second one.
        const uint64_t size =
            sizeof(VhdxLogEntry) + uint64_t{entry->descriptorCount} * sizeof(VhdxLogDescriptor);
        return (size + sectorSize - 1) / sectorSize;
    }
    const VhdxLogDescriptor* Descriptor(uint64_t position, uint64_t index) const {
        const uint64_t offset = sizeof(VhdxLogEntry) + index * sizeof(VhdxLogDescriptor);
        return reinterpret_cast<const VhdxLogDescriptor*>(Sector(position + offset / sectorSize) +
                                                          offset % sectorSize);
    }

    // Whether an entry starts here. Each sector of an entry is marked as what it is, so entries
    // can't overlap, and the checksums of a whole log are computed over each byte once.
    bool IsValid(uint64_t position) const {
        const VhdxLogEntry* entry = Entry(position);
        // A length of 0 would keep FindActive from moving on, and one above the ring's size would
        // make the entry run into itself.
        if (entry->signature != VHDX_LOG_SIGNATURE || !(entry->logGuid == guid) ||
            entry->length == 0 || entry->length % sectorSize != 0 || entry->length > bytes.size()) {
            return false;
        }
        const uint64_t head = HeadSectors(entry);
        const uint64_t sectors = entry->length / sectorSize;
        // This must precede the loop: it keeps a descriptorCount read from the log from leading
        // past the entry's own sectors.
        if (head > sectors) {
            return false;
        }
        uint64_t data = 0;
        for (uint32_t i = 0; i < entry->descriptorCount; i++) {
            const VhdxLogDescriptor* descriptor = Descriptor(position, i);
            const bool isData = descriptor->signature == VHDX_LOG_DESC;
            if ((!isData && descriptor->signature != VHDX_LOG_ZERO) ||
                descriptor->sequenceNumber != entry->sequenceNumber) {
                return false;
            }
            data += isData;
        }
        // A data descriptor owns one sector after the head, a zero descriptor none, so three of
        // the first and one of the second make 1 + 3 = 4 sectors.
        if (head + data != sectors) {
            return false;
        }
        for (uint64_t i = head; i < sectors; i++) {
            const auto* sector = reinterpret_cast<const VhdxLogData*>(Sector(position + i));
            const uint64_t number = uint64_t{sector->sequenceHigh} << 32 | sector->sequenceLow;
            if (sector->signature != VHDX_LOG_DATA || number != entry->sequenceNumber) {
                return false;
            }
        }
        return Checksum(position, sectors) == entry->checksum;
    }

    // The entries from the first to the last one that still count.
    struct Sequence {
        uint64_t tail = 0;
        uint64_t head = 0;  // the position of the last entry
        uint64_t number = 0;
        explicit operator bool() const {
            return number != 0;
        }
    };

    // The newest run of entries with ascending numbers whose last entry names one of them as the
    // first.
    Sequence FindActive() const {
        Sequence best;
        for (uint64_t start = 0; start < count;) {
            uint64_t last = start;
            uint64_t next = start;
            uint64_t number = 0;
            std::vector<uint64_t> positions;
            // A run may cross the ring's end. In a ring of 8, take one-sector entries at 6, 7, 0
            // and 1, the last naming 6 as its tail. From 0 only the last two are seen, without the
            // tail, and are passed over; from 6 the whole run is found, with tail 6 and head 1.
            while (next - start < count && IsValid(next) &&
                   (positions.empty() || Entry(next)->sequenceNumber == number + 1)) {
                last = next;
                number = Entry(last)->sequenceNumber;
                positions.push_back(last % count);
                next += Entry(last)->length / sectorSize;
            }
            if (positions.empty()) {
                start++;
                continue;
            }
            const uint64_t tail = Entry(last)->tail / sectorSize;
            if (number > best.number &&
                std::find(positions.begin(), positions.end(), tail) != positions.end()) {
                best = {tail, last % count, number};
            }
            // What begins later in the same run ends with the same entry.
            start = std::max(last, start) + 1;
        }
        return best;
    }

    // Calls the function with the position of each entry of a sequence, in their order.
    template <typename Function>
    void ForEach(const Sequence& sequence, Function function) const {
        // The loop ends only because FindActive gives tail and head as positions below count in
        // the same run.
        for (uint64_t position = sequence.tail;;) {
            function(position);
            if (position == sequence.head) {
                return;
            }
            position = (position + Entry(position)->length / sectorSize) % count;
        }
    }

private:
    uint32_t Checksum(uint64_t position, uint64_t sectors) const {
        // The sum counts the checksum field as 0, hence the copy. The rest goes sector by sector
        // because the entry may wrap.
        VhdxLogEntry entry = *Entry(position);
        entry.checksum = 0;
        uint32_t sum = Crc32_Compute(0, &entry, sizeof entry);
        sum = Crc32_Compute(sum, Sector(position) + sizeof entry, sectorSize - sizeof entry);
        for (uint64_t i = 1; i < sectors; i++) {
            sum = Crc32_Compute(sum, Sector(position + i), sectorSize);
        }
        return sum;
    }

    std::vector<uint8_t> bytes;
    VhdxGuid guid;
    uint32_t count;  // of sectors
};

}  // namespace

// Lays start..end over ranges and trims, splits or drops what was there, so that spans stay
// disjoint. Laying 40..60 over 0..100 leaves 0..40 and 60..100, the latter with its data pointer
// moved on by 60.
void VhdxOverlay::Cover(uint64_t start, uint64_t end, const uint8_t* data) {
    auto next = ranges.lower_bound(start);
    if (next != ranges.begin()) {
        const auto before = std::prev(next);
        const Range old = before->second;
        if (old.end > start) {
            before->second.end = start;
            if (old.end > end) {
                ranges[end] = {old.end,
                               old.data != nullptr ? old.data + (end - before->first) : nullptr};
            }
        }
    }
    // Spans that begin inside the new one go, but a part beyond its end comes back: 50..80 under
    // 40..60 becomes 60..80, its data moved on by 10.
    while (next != ranges.end() && next->first < end) {
        const auto [oldStart, old] = *next;
        next = ranges.erase(next);
        if (old.end > end) {
            ranges[end] = {old.end, old.data != nullptr ? old.data + (end - oldStart) : nullptr};
            break;
        }
    }
    ranges[start] = {end, data};
}

DiskLibError VhdxOverlay::Replay(ObjHandle file, const VhdxHeader* header) {
    // Set before the return for an empty log, because Read needs the handle and size then too.
    handle = file;
    DiskLibError error = DiskLib_MakeErrorFromObj(ObjLib_GetSize(file, &fileSize));
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-Vhdx: Failed to get file size.\n");
    }
    if (header->logGuid == VhdxGuid{}) {
        return DISKLIB_SUCCESS;
    }
    const uint32_t length = header->logLength;
    if (length == 0 || length % sectorSize != 0 || length > largestLog ||
        !LiesWithin(header->logOffset, length, fileSize)) {
        return DiskLibRefuse(DISKLIB_INVALIDDISK, "DISKLIB-Vhdx: The log isn't in the file.\n");
    }
    std::vector<uint8_t> contents(length);
    error = VhdxReadBlock(file, header->logOffset, length, contents.data());
    if (!DiskLibOk(error)) {
        return DiskLibRefuse(error, "DISKLIB-Vhdx: Could not read the log.\n");
    }
    const LogRing log(std::move(contents), header->logGuid);
    const LogRing::Sequence active = log.FindActive();
    // The header's guid says there is something to replay, so finding no run is an error, not an
    // empty log.
    if (!active) {
        return DiskLibRefuse(DISKLIB_NEEDSREPAIR,
                             "DISKLIB-Vhdx: Could not find an active sequence in the log.\n");
    }
    if (log.Entry(active.head)->flushedFileOffset > fileSize) {
        return DiskLibRefuse(DISKLIB_NEEDSREPAIR, "DISKLIB-Vhdx: File has been truncated.\n");
    }
    wantedSize = log.Entry(active.head)->lastFileOffset;

    // A later change of the same bytes covers an earlier one.
    log.ForEach(active, [&](uint64_t position) {
        const VhdxLogEntry* entry = log.Entry(position);
        uint64_t dataPosition = position + LogRing::HeadSectors(entry);
        for (uint32_t i = 0; i < entry->descriptorCount; i++) {
            const VhdxLogDescriptor* descriptor = log.Descriptor(position, i);
            const uint64_t start = descriptor->fileOffset;
            const bool isData = descriptor->signature == VHDX_LOG_DESC;
            const uint64_t size = isData ? sectorSize : descriptor->length;
            // Keeps start + size from wrapping. ForEach can't be stopped, so after an error the
            // remaining descriptors are skipped.
            if (size > UINT64_MAX - start) {
                error = DISKLIB_INVALIDDISK;
            }
            if (!DiskLibOk(error) || size == 0) {
                continue;
            }
            const uint8_t* data = nullptr;
            if (isData) {
                const auto* sector =
                    reinterpret_cast<const VhdxLogData*>(log.Sector(dataPosition++));
                // In the log, the sector's marks take the place of its first 8 and last 4 bytes,
                // which the descriptor holds: 8 + 4084 + 4 = 4096. The pointer stays in ranges, so
                // blocks must not move its elements as it grows.
                uint8_t* block = blocks.emplace_back().data();
                memcpy(block, &descriptor->leadingBytes, 8);
                memcpy(block + 8, sector->data, sizeof sector->data);
                memcpy(block + 8 + sizeof sector->data, &descriptor->trailingBytes, 4);
                data = block;
            }
            Cover(start, start + size, data);
        }
    });
    return DiskLibOk(error) ? DISKLIB_SUCCESS
                            : DiskLibRefuse(error, "DISKLIB-Vhdx: A log entry has no end.\n");
}

DiskLibError VhdxOverlay::ReadFile(uint64_t offset, uint64_t length, uint8_t* buffer) const {
    // Only a read that ends within wantedSize is split at the file's end. If 10 MiB are to become
    // 12, a read of 2 MiB at 9 MiB gets 1 MiB from the file and 1 MiB of zeros.
    uint64_t inFile = length;
    if (offset + length > fileSize && offset + length <= wantedSize) {
        inFile = offset < fileSize ? fileSize - offset : 0;
    }
    memset(buffer + inFile, 0, length - inFile);
    return inFile == 0 ? DISKLIB_SUCCESS
                       : VhdxReadBlock(handle, offset, static_cast<uint32_t>(inFile), buffer);
}

DiskLibError VhdxOverlay::Read(uint64_t offset, uint64_t length, void* buffer) const {
    auto* bytes = static_cast<uint8_t*>(buffer);
    // A span that holds offset may begin before it, hence the step back. With 4096..8192 as the
    // only span, 4000 bytes from 6000 on take 2192 from its data at 1904 and the other 1808 from
    // the file.
    auto next = ranges.upper_bound(offset);
    if (next != ranges.begin() && std::prev(next)->second.end > offset) {
        --next;
    }
    while (length > 0) {
        uint64_t count = length;
        if (next == ranges.end() || next->first > offset) {
            if (next != ranges.end()) {
                count = std::min(count, next->first - offset);
            }
            const DiskLibError error = ReadFile(offset, count, bytes);
            if (!DiskLibOk(error)) {
                return error;
            }
        } else {
            const auto& [start, range] = *next++;
            count = std::min(count, range.end - offset);
            if (range.data != nullptr) {
                memcpy(bytes, range.data + (offset - start), count);
            } else {
                memset(bytes, 0, count);
            }
        }
        offset += count;
        length -= count;
        bytes += count;
    }
    return DISKLIB_SUCCESS;
}
