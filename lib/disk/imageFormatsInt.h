// The formats that this library knows. Their code stands in rooms above; imageFormats.cpp is the
// one place that names it, a row a format.
#pragma once

#include "disk/descriptorInt.h"

// A type of extent.
struct ExtentFormat {
    ExtentType type;
    const char* keyword;               // of its lines in descriptors
    const ExtentInterface* interface;  // NULL: lines are understood, but nothing opens them
    bool isRead = true;                // the keyword is understood, not only written
};
// NULL for numbers that aren't types.
const ExtentFormat* ExtentFormatOfType(ExtentType type);
const ExtentFormat* ExtentFormatOfKeyword(const char* keyword);
// NULL for types that this library can't open.
const ExtentInterface* ExtentGetInterface(ExtentType type);

// A kind of file that is a disk although no text describes it.
struct ImageFormat {
    DescriptorType type;
    DiskLibCreateType createType;
    ExtentType extentType;
    bool (*IsImage)(ObjHandle handle, const char* path);
    // Fills a descriptor that has its file's name. `extents` may be NULL.
    DiskLibError (*Open)(Descriptor* descriptor, const DiskLibOpenParam* request,
                         const ImageFormat* format, Extent** extents);
    bool hasTail = false;  // one sector at its end says so, and keeps what a descriptor would
};
// NULL: none of them.
const ImageFormat* ImageFormatOfFile(ObjHandle handle, const char* path, bool hasTail);
const ImageFormat* ImageFormatOfType(DescriptorType type);

// Open for formats whose file is one extent that tells the rest by GetLegacyInfo.
DiskLibError DescriptorOpenImage(Descriptor* descriptor, const DiskLibOpenParam* request,
                                 const ImageFormat* format, Extent** extents);
// The file itself as an extent. Its descriptor's lock covers it.
DiskLibError DescriptorOpenMember(const DiskLibOpenParam* request, ExtentType type,
                                  const char* path, uint64_t start, uint64_t size, Extent** extent);
// Takes over what a file says of itself in place of a descriptor.
void DescriptorLegacyInfo2DescriptorInfo(Descriptor* descriptor, const DiskLibLegacyInfo* info);

// Hosted sparse files, which may have a descriptor inside.
struct SparseFileFormat {
    bool (*IsLegacy)(ObjHandle handle, uint32_t* diskNum, uint32_t* numDisks);
    bool (*IsSparse)(ObjHandle handle, uint64_t sector, const void* buffer, size_t bufferSize,
                     uint64_t* descriptorOffset, uint64_t* descriptorSize, uint64_t* capacity);
    bool (*IsDescriptorAreaValid)(ObjHandle handle);
};
extern const SparseFileFormat sparseFileFormat;
