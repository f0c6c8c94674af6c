/*
 * Looks up, walks and writes tidies. Open makes sure that the index fits into the file, and the
 * lookups build on that; where a single record lies is only checked when it is loaded. WriteTidy
 * fills the index and the values side by side through two buffers, taking each value from memory
 * or from the old tidy, and puts the header in after both. SizeOfTidy must have accepted the same
 * entries before, because WriteTidy counts its offsets in 32 bits without a check.
 */
#include <string.h>

#include <algorithm>
#include <string_view>

#include "catalog/tidyInt.h"

namespace HrbLib {

namespace {

constexpr uint64_t itemsAtOnce = 1024;
// 4096 / 28 = 146 items, so that a step of Find reads no more than a page's worth.
constexpr uint64_t itemsInAPage = 4096 / sizeof(TidyItem);
constexpr size_t blockSize = 1 << 20;

ECode Damaged(const char* what, const std::string& path) {
    tse::SetError(ECode::InvalidData, what);
    tse::gErr->message << ": path = " << path;
    return ECode::InvalidData;
}

// Where the key stands among all possible ones.
double FractionOf(const CatalogKey& key) {
    uint64_t digits;
    // The first eight bytes, taken as a big-endian number: a key that begins with 0x80 and seven
    // zero bytes stands at 0.5.
    memcpy(&digits, &key.Uuid(), sizeof digits);
    return static_cast<double>(__builtin_bswap64(digits)) / 18446744073709551616.0;
}

// Reads records that mostly follow one another.
class RecordReader {
public:
    explicit RecordReader(const Tidy& tidy) : mTidy(tidy) {}

    ECode Read(const TidyItem& item, std::string_view& value) {
        // Reads anew unless the record lies wholly within the block. The new block begins at the
        // record, so records with rising offsets share one read for about each megabyte, and a
        // larger record still gets a block that holds it.
        if (item.offset < mOffset || item.offset + uint64_t(item.size) > mOffset + mBlock.size()) {
            const ECode result =
                mTidy.ReadBlock(item, std::max<size_t>(blockSize, item.size), mBlock);
            if (result != ECode::Success) {
                return result;
            }
            mOffset = item.offset;
        }
        // Points into the block, so the value lasts only until the next call.
        value = std::string_view(mBlock).substr(item.offset - mOffset, item.size);
        return ECode::Success;
    }

private:
    const Tidy& mTidy;
    uint64_t mOffset = 0;
    std::string mBlock;
};

// Gathers small writes that follow one another.
class BlockWriter {
public:
    BlockWriter(FSFile& file, uint64_t offset) : mFile(file), mOffset(offset) {}

    ECode Write(const void* data, size_t size) {
        mBlock.append(static_cast<const char*>(data), size);
        // What is left below a full block stays in memory until the caller calls Finish.
        return mBlock.size() < blockSize ? ECode::Success : Finish();
    }
    ECode Finish() {
        const ECode result = mFile.Write(mOffset, mBlock.size(), mBlock.data());
        mOffset += mBlock.size();
        mBlock.clear();
        return result;
    }

private:
    FSFile& mFile;
    uint64_t mOffset;
    std::string mBlock;
};

}  // namespace

ECode Tidy::Open(FS& fs, const std::string& path, std::shared_ptr<const Tidy>& tidy) {
    const auto opened = std::make_shared<Tidy>();
    ECode result =
        fs.Open(path, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_NONBLOCK, opened->mFile);
    if (result == ECode::Success) {
        result = opened->mFile->Size(opened->mFileSize);
    }
    if (result != ECode::Success) {
        return result;
    }
    if (opened->mFileSize < sizeof(TidyHeader)) {
        return Damaged("The tidy has no header", path);
    }
    result = opened->mFile->Read(0, sizeof(TidyHeader), &opened->mHeader);
    if (result != ECode::Success) {
        return result;
    }
    const TidyHeader& header = opened->mHeader;
    // Compared before the other fields, so that a later version is reported as such and not as
    // damage.
    if (header.version > tidyVersion) {
        tse::SetError(ECode::BadVersion, "Wrong tidy version");
        tse::gErr->message << ": mTidyVersion = " << tidyVersion
                           << ", header.mVersion = " << header.version;
        return ECode::BadVersion;
    }
    // Every later look into the index relies on this.
    if (header.version == 0 || header.index == 0 ||
        header.count > (opened->mFileSize - sizeof header) / sizeof(TidyItem)) {
        return Damaged("The tidy's header is damaged", path);
    }
    tidy = opened;
    return ECode::Success;
}

bool Tidy::IsWhole() const {
    // For an opened tidy this can't wrap, since Open has checked the count. Bytes beyond the
    // values do no harm.
    const uint64_t behindIndex = mFileSize - sizeof mHeader - mHeader.count * sizeof(TidyItem);
    return mHeader.valueBytes <= behindIndex;
}

ECode Tidy::ReadItems(uint64_t first, uint64_t count, TidyItem* items) const {
    const ECode result =
        mFile->Read(sizeof(TidyHeader) + first * sizeof(TidyItem), count * sizeof(TidyItem), items);
    if (result != ECode::Success) {
        tse::AddErrorContext("Failed to read index item");
        tse::gErr->message << ": pos = " << first << ", items = " << mHeader.count;
    }
    return result;
}

// Most identifiers are random, so the place of one can be guessed; every other step halves what is
// left, for those that aren't.
ECode Tidy::Find(const CatalogKey& key, bool& found, TidyItem& item) const {
    found = false;
    TidyItem items[itemsInAPage];
    uint64_t first = 0;
    uint64_t end = mHeader.count;
    double low = 0;  // what the keys in between can be, as fractions of all
    double high = 1;
    for (bool guess = true; first < end; guess = !guess) {
        // A guess takes the keys as evenly spread between the two bounds. When both have the same
        // first eight bytes there is nothing to divide by, and the middle is taken instead.
        const double share = guess && high > low ? (FractionOf(key) - low) / (high - low) : 0.5;
        const uint64_t count = std::min(end - first, itemsInAPage);
        const auto place = first + static_cast<uint64_t>(share * static_cast<double>(end - first));
        // Centers the page on the guessed place and keeps it within what is left. Of 10000 items,
        // a key at 0.25 gives place 2500, so items 2427 to 2572 are read.
        const uint64_t start =
            std::clamp(place < count / 2 ? 0 : place - count / 2, first, end - count);
        const ECode result = ReadItems(start, count, items);
        if (result != ECode::Success) {
            return result;
        }
        // Either side cuts off at least the page just read, so the range shrinks with each step
        // and the loop ends. The bounds take the fraction of the key at the cut, which sharpens
        // the next guess.
        if (key < items[0].key) {
            end = start;
            high = FractionOf(items[0].key);
        } else if (items[count - 1].key < key) {
            first = start + count;
            low = FractionOf(items[count - 1].key);
        } else {
            // The last key of the page isn't below the wanted one, so there is always a match to
            // look at. Without an equal key, `item` gets the next higher one, or stays untouched
            // when the loop runs out; only `found` tells.
            const TidyItem* const match =
                std::lower_bound(items, items + count, key,
                                 [](const TidyItem& a, const CatalogKey& b) { return a.key < b; });
            found = match->key == key;
            item = *match;
            return ECode::Success;
        }
    }
    return ECode::Success;
}

ECode Tidy::ReadBlock(const TidyItem& item, size_t size, std::string& block) const {
    // The offset must lie within the file, or the subtraction wraps; Load asks Holds first. A
    // block at 90 of a file of 100 bytes gets 10 bytes, however many were asked for.
    block.resize(std::min<uint64_t>(size, mFileSize - item.offset));
    return block.empty() ? ECode::Success : mFile->Read(item.offset, block.size(), block.data());
}

ECode Tidy::Load(const TidyItem& item, std::string& value) const {
    if (!Holds(item)) {
        tse::SetError(ECode::InvalidData, "The tidy places a record outside its file");
        tse::gErr->message << ": itemKey = " << item.key.ToString();
        return ECode::InvalidData;
    }
    return ReadBlock(item, item.size, value);
}

ECode Tidy::ForEach(uint64_t first, uint64_t count,
                    const std::function<ECode(const TidyItem&)>& visit) const {
    first = std::min<uint64_t>(first, mHeader.count);
    // Limits the count before adding, so that even the largest one can't overflow: with 10 items,
    // 5 from number 7 on end at 10.
    const uint64_t end = first + std::min(count, mHeader.count - first);
    // One buffer serves all steps, so an item is only valid during its visit.
    std::vector<TidyItem> items(std::min(end - first, itemsAtOnce));
    while (first < end) {
        const uint64_t step = std::min(end - first, itemsAtOnce);
        ECode result = ReadItems(first, step, items.data());
        for (uint64_t i = 0; i < step && result == ECode::Success; i++) {
            result = visit(items[i]);
        }
        if (result != ECode::Success) {
            return result;
        }
        first += step;
    }
    return ECode::Success;
}

ECode SizeOfTidy(const std::vector<TidyEntry>& entries, uint64_t& size) {
    size = sizeof(TidyHeader) + entries.size() * sizeof(TidyItem);
    for (const TidyEntry& entry : entries) {
        // The old item already tells the size, so no record has to be read for the sum.
        size += entry.value != nullptr ? entry.value->size() : entry.old.size;
    }
    if (size <= UINT32_MAX) {  // its offsets have 32 bits
        return ECode::Success;
    }
    tse::SetError(ECode::Unable, "The catalog is too large for a tidy");
    tse::gErr->message << ": size = " << size;
    return ECode::Unable;
}

ECode WriteTidy(FSFile& file, uint32_t index, const Tidy& old,
                const std::vector<TidyEntry>& entries, const std::function<ECode()>& proceed) {
    const auto firstValue =
        static_cast<uint32_t>(sizeof(TidyHeader) + entries.size() * sizeof(TidyItem));
    BlockWriter items(file, sizeof(TidyHeader));
    BlockWriter values(file, firstValue);
    uint32_t offset = firstValue;
    RecordReader records(old);
    for (const TidyEntry& entry : entries) {
        // Asked before each entry, so that a long write can be ended in between.
        ECode result = proceed();
        if (result != ECode::Success) {
            return result;
        }
        std::string_view value;
        if (entry.value != nullptr) {
            value = *entry.value;
        } else {
            result = records.Read(entry.old, value);
        }
        if (result != ECode::Success) {
            return result;
        }
        // Two values of 10 and 5 bytes begin behind the header and two items, at 64 + 56 = 120,
        // and get the offsets 120 and 130; `valueBytes` becomes 15.
        const TidyItem item = {entry.key, offset, static_cast<uint32_t>(value.size())};
        result = items.Write(&item, sizeof item);
        if (result == ECode::Success) {
            // Copies the value into the buffer, which has to happen before the next Read replaces
            // the block it points into.
            result = values.Write(value.data(), value.size());
        }
        if (result != ECode::Success) {
            return result;
        }
        offset += item.size;
    }
    TidyHeader header = {.version = tidyVersion, .index = index};
    header.valueBytes = offset - firstValue;
    header.count = static_cast<uint32_t>(entries.size());
    // The list runs its calls from left to right, so the flush comes after all writes. The first
    // failure in that order is the one returned.
    for (const ECode result :
         {items.Finish(), values.Finish(), file.Write(0, sizeof header, &header), file.Flush()}) {
        if (result != ECode::Success) {
            return result;
        }
    }
    return ECode::Success;
}

}  // namespace HrbLib
