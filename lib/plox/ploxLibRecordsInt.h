// Between the client's records and the daemon's messages. Texts move out of the messages.
#pragma once

#include <memory>
#include <vector>

#include "base/bitVector.h"
#include "base/ddb.h"
#include "base/util.h"
#include "plox/ploxLibIpcInt.h"
#include "plox/ploxLibRecords.h"

// Frees a record with the function that belongs to it.
template <auto freeRecord>
struct PloxRecordDeleter {
    template <typename Record>
    void operator()(Record* record) const {
        freeRecord(record);
    }
};
using OwnedPloxInfo = std::unique_ptr<PloxInfo, PloxRecordDeleter<PloxLib_FreePloxInfo>>;
using OwnedDDB = std::unique_ptr<DDB, PloxRecordDeleter<DDBDestroy>>;

// Records that hosts release with free().
template <typename Record>
Record* PloxNewRecord(const Record& contents) {
    auto* record = static_cast<Record*>(UtilSafeMalloc0(sizeof(Record)));
    *record = contents;
    return record;
}
// A record that ends with `count` pointers.
template <typename List>
List* PloxNewList(size_t count) {
    auto* list = static_cast<List*>(UtilSafeCalloc0(1, sizeof(List) + count * sizeof(void*)));
    list->count = static_cast<decltype(list->count)>(count);
    return list;
}

// The caller's name is for the log.
PloxInfo* PloxLibIpcToPloxInfo(const char* caller, Ploxd__Proto__VirtualVolumeInfo* message);
PloxQueryResult* PloxLibIpcToQueryResult(const char* caller,
                                         Ploxd__Proto__VirtualVolumeInfo** messages, size_t count);
PloxSpaceStatsInfo* PloxLibIpcToSpaceStats(Ploxd__Proto__SpaceStats* message);
PloxContainerSpaceStatsInfo* PloxLibIpcToContainerSpaceStats(
    Ploxd__Proto__ContainerSpaceStats* message);
BitVector* PloxLibIpcToBitVector(const ProtobufCBinaryData& bitmap);

void PloxLibCopyBatchResultIpc(Ploxd__Proto__BatchResult* const* entries, size_t count,
                               PloxLibBatchResult* result);

// What becomes of keys without a value.
enum class PloxMetadataMode {
    Update = 1,  // the daemon removes them
    Create = 2,  // they are left out
};

// A set of metadata for a request, which must not outlive the set.
class PloxLibEncodeKVPairsIpc {
public:
    PloxLibEncodeKVPairsIpc(const DDB* metadata, PloxMetadataMode mode);
    PloxLibEncodeKVPairsIpc(const PloxLibEncodeKVPairsIpc&) = delete;
    PloxLibEncodeKVPairsIpc& operator=(const PloxLibEncodeKVPairsIpc&) = delete;

    size_t count() const {
        return mEntries.size();
    }
    Ploxd__Proto__PloxMetadataInfo** entries() {
        return mEntries.data();
    }

private:
    std::vector<Ploxd__Proto__PloxMetadataInfo> mInfos;
    std::vector<Ploxd__Proto__PloxMetadataInfo*> mEntries;
};

// "Data" and its kin. FALSE for any other text.
bool PloxLibTypeFromText(const char* text, Ploxd__Proto__VirtualVolumeType* type);

// Whether the text is the id of a volume; NULL and "" aren't.
bool PloxLibIsVolumeId(const char* text);
