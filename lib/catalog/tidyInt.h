// A tidy: one file with all records of the catalog as of one stamp.
//
// A header, an index sorted by the identifiers of the keys, and the records, serialized, in the
// same order. The file is named by its stamp and never changes.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "catalog/catalogKey.h"
#include "catalog/fsInt.h"

namespace HrbLib {

struct TidyHeader {
    uint32_t version;
    uint32_t index;  // the stamp
    uint64_t valueBytes;
    uint8_t reserved1[16];
    uint32_t count;
    uint8_t reserved2[28];
};
static_assert(sizeof(TidyHeader) == 64);

struct TidyItem {
    CatalogKey key;
    uint32_t offset;  // of the record, from the start of the file
    uint32_t size;
};
static_assert(sizeof(TidyItem) == 28);

constexpr uint32_t tidyVersion = 1;

// An open tidy; the default one is empty and has no file. Any thread may read it.
class Tidy {
public:
    // BadVersion for one of a later version, InvalidData for a damaged one.
    static ECode Open(FS& fs, const std::string& path, std::shared_ptr<const Tidy>& tidy);

    uint32_t Index() const {
        return mHeader.index;
    }
    uint32_t Count() const {
        return mHeader.count;
    }
    // Whether nothing is missing at the end of the file.
    bool IsWhole() const;

    ECode Find(const CatalogKey& key, bool& found, TidyItem& item) const;
    // Whether the record lies within the file.
    bool Holds(const TidyItem& item) const {
        return item.size <= mFileSize && item.offset <= mFileSize - item.size;
    }
    ECode Load(const TidyItem& item, std::string& value) const;
    // From the record on, as far as the file goes.
    ECode ReadBlock(const TidyItem& item, size_t size, std::string& block) const;
    // Calls `visit` for up to `count` entries from the number `first` on, until it fails.
    ECode ForEach(uint64_t first, uint64_t count,
                  const std::function<ECode(const TidyItem&)>& visit) const;

private:
    ECode ReadItems(uint64_t first, uint64_t count, TidyItem* items) const;

    std::shared_ptr<FSFile> mFile;
    uint64_t mFileSize = 0;
    TidyHeader mHeader = {};
};

// One record of a tidy that is being written.
struct TidyEntry {
    CatalogKey key;
    TidyItem old;              // where the old tidy has it, when `value` is NULL
    const std::string* value;  // serialized
};

// Writes a tidy into an empty file of its full size, and to stable storage. The entries are sorted.
// It ends with the first failure of `proceed`.
ECode WriteTidy(FSFile& file, uint32_t index, const Tidy& old,
                const std::vector<TidyEntry>& entries, const std::function<ECode()>& proceed);
// The size of that file. Unable when it is more than a tidy can hold.
ECode SizeOfTidy(const std::vector<TidyEntry>& entries, uint64_t& size);

}  // namespace HrbLib
