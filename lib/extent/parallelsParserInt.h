// The XML text that says what a Parallels disk of version 3 is made of: snapshots, and for each
// stretch of the disk the files that hold it, one a snapshot.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

// A file that holds a stretch of the disk as of one snapshot. Numbers count sectors.
struct ParallelsExtentData {
    std::string guid;  // of the snapshot
    std::string type;
    std::string fileName;
    uint32_t start;
    uint32_t end;
    uint32_t blockSize;
};

struct ParallelsDescriptorData {
    uint32_t diskSize;
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;
    uint32_t padding;                              // before the data of the first stretch
    std::map<std::string, std::string> snapshots;  // to the parent's, both in lower case
    std::vector<ParallelsExtentData> extents;      // the last of the text first
};

// FALSE when the text isn't there, isn't whole or can't be parsed for want of libxml2.
bool ParallelsParseDiskDescriptor(const char* path, ParallelsDescriptorData* data);
// The files that hold the disk as of the snapshot that the named file belongs to, from the disk's
// start to its end. FALSE when there is a gap.
bool ParallelsParserGetExtents(const ParallelsDescriptorData& data, const std::string& fileName,
                               std::vector<ParallelsExtentData>* extents);
// A file of the snapshot's parent; an empty name when it has none.
bool ParallelsParserGetParent(const ParallelsDescriptorData& data, const std::string& guid,
                              std::string* fileName);
