// The records of a shard file, one after another: a checksum, a length and one serialized change.
#pragma once

#include <cstddef>
#include <string>

#include "catalog/shard_item.pb.h"

namespace HrbLib {

std::string EncodeShardRecord(const ::Proto::ShardItem& item);

// Reads the record that the bytes begin with: its length, or 0 when there is no whole and sound
// one.
size_t DecodeShardRecord(const char* data, size_t size, ::Proto::ShardItem& item);

// Where the first sound record begins behind the start, or `size`.
size_t FindShardRecord(const char* data, size_t size);

}  // namespace HrbLib
