// Expanding Parallels images, which are only read.
#pragma once

#include "disk/imageFormatsInt.h"

// A disk of version 2 is one file. One of version 3 is a folder with a text that says which files
// belong together; here it counts as such by the name of one of these files.
bool ParallelsExtentIsParallels2xSparseExtent(ObjHandle handle);
bool ParallelsExtentIsParallels2xFlatExtent(const char* path);
bool ParallelsExtentIsParallels3xExtent(const char* path);

// The disk's first sector in this file lies `startOffset` sectors behind the start of its first
// block.
DiskLibError ParallelsSparseExtentOpen(const ExtentOpenParams* params, const char* fileName,
                                       const char* directory, uint32_t startOffset,
                                       Extent** extent);

// For the list of formats.
DiskLibError DescriptorOpenParallels2xSparse(Descriptor* descriptor,
                                             const DiskLibOpenParam* request,
                                             const ImageFormat* format, Extent** extents);
DiskLibError DescriptorOpenParallels2xFlat(Descriptor* descriptor, const DiskLibOpenParam* request,
                                           const ImageFormat* format, Extent** extents);
DiskLibError DescriptorOpenParallels3x(Descriptor* descriptor, const DiskLibOpenParam* request,
                                       const ImageFormat* format, Extent** extents);
