#include <algorithm>

#include "catalog/tidyInt.h"

namespace HrbLib {

namespace {

constexpr uint64_t itemsAtOnce = 1024;
constexpr uint64_t itemsInAPage = 4096 / sizeof(TidyItem);
constexpr size_t blockSize = 1 << 20;

ECode Damaged(const char* what, const std::string& path) {
    tse::SetError(ECode::InvalidData, what);
    tse::gErr->message << ": path = " << path;
    return ECode::InvalidData;
}

// Gathers small writes that follow one another.
class BlockWriter {
public:
    BlockWriter(FSFile& file, uint64_t offset) : mFile(file), mOffset(offset) {}

    ECode Write(const void* data, size_t size) {
        mBlock.append(static_cast<const char*>(data), size);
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

ECode Tidy::Find(const CatalogKey& key, bool& found, TidyItem& item) const {
    found = false;
    uint32_t first = 0;
    uint32_t end = mHeader.count;
    while (end - first > itemsInAPage) {
        const uint32_t middle = first + (end - first) / 2;
        const ECode result = ReadItems(middle, 1, &item);
        if (result != ECode::Success) {
            return result;
        }
        (key < item.key ? end : first) = middle;
    }
    if (first == end) {
        return ECode::Success;
    }
    TidyItem items[itemsInAPage];
    const ECode result = ReadItems(first, end - first, items);
    if (result != ECode::Success) {
        return result;
    }
    TidyItem* const last = items + (end - first);
    const TidyItem* const place = std::lower_bound(
        items, last, key, [](const TidyItem& a, const CatalogKey& b) { return a.key < b; });
    found = place != last && place->key == key;
    if (found) {
        item = *place;
    }
    return ECode::Success;
}

ECode Tidy::Load(const TidyItem& item, std::string& value) const {
    if (!Holds(item)) {
        tse::SetError(ECode::InvalidData, "The tidy places a record outside its file");
        tse::gErr->message << ": itemKey = " << item.key.ToString();
        return ECode::InvalidData;
    }
    value.resize(item.size);
    return item.size == 0 ? ECode::Success : mFile->Read(item.offset, item.size, value.data());
}

ECode Tidy::ForEach(uint64_t first, uint64_t count,
                    const std::function<ECode(const TidyItem&)>& visit) const {
    first = std::min<uint64_t>(first, mHeader.count);
    const uint64_t end = first + std::min(count, mHeader.count - first);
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
    std::string copied;
    for (const TidyEntry& entry : entries) {
        ECode result = proceed();
        if (result != ECode::Success) {
            return result;
        }
        const std::string* value = entry.value;
        if (value == nullptr) {
            result = old.Load(entry.old, copied);
            if (result != ECode::Success) {
                return result;
            }
            value = &copied;
        }
        const TidyItem item = {entry.key, offset, static_cast<uint32_t>(value->size())};
        result = items.Write(&item, sizeof item);
        if (result == ECode::Success) {
            result = values.Write(value->data(), value->size());
        }
        if (result != ECode::Success) {
            return result;
        }
        offset += item.size;
    }
    TidyHeader header = {.version = tidyVersion, .index = index};
    header.valueBytes = offset - firstValue;
    header.count = static_cast<uint32_t>(entries.size());
    for (const ECode result :
         {items.Finish(), values.Finish(), file.Write(0, sizeof header, &header), file.Flush()}) {
        if (result != ECode::Success) {
            return result;
        }
    }
    return ECode::Success;
}

}  // namespace HrbLib
