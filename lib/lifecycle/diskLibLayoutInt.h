// How each create type lays a disk out in extents.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "disk/diskLibInt.h"

// A record that says exactly which extents to create. It owns what its extents point to.
class DiskLibLayout {
public:
    // Takes over everything that the extents have in common. The parameter must outlive the layout.
    DiskLibLayout(const DiskLibCreateParam* source, bool writeEncoding, uint32_t encoding);
    ~DiskLibLayout();
    DiskLibLayout(const DiskLibLayout&) = delete;
    DiskLibLayout& operator=(const DiskLibLayout&) = delete;

    // Adds an extent that may be read and written, and returns it for its type's fields. The name
    // is copied.
    DiskLibExtentCreateParam* Add(uint32_t type, const char* name, uint64_t length);
    DiskLibLegacyMagic* AddLegacyMagic();

    // The descriptor lies in the first extent.
    void EmbedDescriptor() {
        record.fileName = nullptr;
    }
    uint64_t Capacity() const;

    // Checks the layout and the space for it, and creates the disk.
    DiskLibError Create(DiskLibProgressFunc progress, void* progressData);

private:
    const DiskLibCreateParam* param;
    DiskLibCreateParam record;
    std::deque<DiskLibExtentCreateParam> extents;
    std::deque<std::string> names;
    std::deque<DiskLibLegacyMagic> magics;
    DiskLibError error = DISKLIB_SUCCESS;  // the first that adding met
};

// Checks a record of the type "custom" and the space for it, and creates the disk.
DiskLibError DiskLibCreateCustom(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                                 void* progressData);

// Each adds the extents of a create type.
DiskLibError DiskLibLayOutSplitSparse(const DiskLibCreateParam* param, DiskLibLayout* layout);
void DiskLibLayOutStreamOptimized(const DiskLibCreateParam* param, DiskLibLayout* layout);
// Rounds the capacity of a root disk to a whole geometry.
DiskLibError DiskLibLayOutLegacySparse(DiskLibCreateParam* param, bool isRoot,
                                       DiskLibLayout* layout);
void DiskLibLayOutMonoFlat(const DiskLibCreateParam* param, bool cloneTarget,
                           DiskLibLayout* layout);
DiskLibError DiskLibLayOutSplitFlat(const DiskLibCreateParam* param, bool cloneTarget,
                                    DiskLibLayout* layout);
void DiskLibLayOutFullDevice(const DiskLibCreateParam* param, uint64_t capacity,
                             DiskLibLayout* layout);
// Also writes the partition tables that the disk will have into a file beside it, whose name goes
// to `shadowFile`: the caller deletes it when the disk isn't created.
DiskLibError DiskLibLayOutPartitionedDevice(const DiskLibCreateParam* param, DiskLibLayout* layout,
                                            std::string* shadowFile);
DiskLibError DiskLibLayOutGarn(const DiskLibCreateParam* param, DiskLibLayout* layout);
