// Descriptors: the texts that say what a disk is made of.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/ddb.h"
#include "disk/diskLibInt.h"
#include "disk/extentInt.h"
#include "io/fileIO.h"
#include "object/objLib.h"

#define DESCRIPTOR_LOG(level, format, ...) \
    DISKLIB_LOG(level, "DSCPTR", format __VA_OPT__(, ) __VA_ARGS__)

struct DiskLibTransportPluginAttachment;
struct DynBuf;
struct KeySafe;

enum DescriptorType : uint32_t {
    DESCRIPTOR_NORMAL = 0,
    DESCRIPTOR_LEGACY = 1,
    DESCRIPTOR_LEGACY_COW = 2,
    DESCRIPTOR_LEGACY_GARN = 3,
    DESCRIPTOR_LEGACY_GARN_SPARSE = 4,
    DESCRIPTOR_LEGACY_GARN_RDM = 5,
    DESCRIPTOR_SPARSE_WITHOUT = 6,  // a sparse extent that holds no descriptor
    DESCRIPTOR_ENCRYPTED = 7,
    DESCRIPTOR_VHDX = 8,
    DESCRIPTOR_VPC_SPARSE = 9,
    DESCRIPTOR_VPC_FLAT = 10,
    DESCRIPTOR_NBD = 11,
    DESCRIPTOR_PARALLELS2_SPARSE = 13,
    DESCRIPTOR_PARALLELS2_FLAT = 14,
    DESCRIPTOR_PARALLELS3 = 15,
    DESCRIPTOR_PLUGIN = 17,
};

struct DescriptorExtent {
    ExtentType type;
    uint32_t access;
    uint64_t size;  // in sectors
    char* text;     // what follows the type's keyword; NULL when nothing does
};

struct Descriptor {
    char* fileName;
    uint32_t encoding;
    bool encodingExplicit;
    char* logName;
    uint64_t embeddedOffset;  // in bytes; 0: the text is the whole file
    uint64_t embeddedSize;
    DescriptorType type;
    DiskLibTransportPluginAttachment* plugin;  // that serves the disk, or NULL
    FileIODescriptor lockFile;
    ObjHandle objectHandle;  // while the file is read
    bool objectOpen;
    bool changed;  // differs from the file
    bool directWrite;
    int32_t version;
    uint32_t CID;
    uint32_t parentCID;
    uint32_t keyID;
    KeySafe* keySafe;            // of the data keys
    KeySafe* descriptorKeySafe;  // of the key that locks the descriptor's own text
    CryptoSectorCipherCtx* cipher;
    char* parentFileNameHint;
    DiskLibCreateType createType;
    char* changeTrackPath;
    DDB* ddb;
    int32_t numExtents;
    DescriptorExtent* extents;
    // As the file had it, for a descriptor that may be written without the disk's lock; else NULL.
    Descriptor* asRead;
};

// `extents` may be NULL for a descriptor that is only to be read. Linked by `next`.
DiskLibError DescriptorOpen(const DiskLibOpenParam* request, DiskLibDataKeys* keys,
                            Descriptor** descriptor, Extent** extents);
// Releases the file's lock too.
void DescriptorFree(Descriptor* descriptor);

DiskLibError DescriptorOpenExtents(Descriptor* descriptor, DiskLibOpenFlags openFlags,
                                   const char* ioMgrName, MsgList** messages, Extent** extents);
// The size of every open extent becomes that of its line.
void DescriptorRefreshExtentLengths(const Descriptor* descriptor, Extent* extents);
bool DescriptorNeedsUriUpdate(const Descriptor* descriptor);
DiskLibError DescriptorExtractExtentName(const char* text, char** name);

// Writes only what `changed` says differs. `extents` are the open ones, for legacy forms.
DiskLibError DescriptorWrite(Descriptor* descriptor, Extent* extents, bool create);
// Whether a descriptor that lies inside a data file has the room that it needs there.
bool DescriptorFits(const Descriptor* descriptor);
DiskLibError DescriptorWriteCompareDDB(Descriptor* descriptor, Extent* extents);
DiskLibError DescriptorWriteFromDescriptor(Descriptor* descriptor);

// The first descriptor of a new disk. `createdFile` tells whether this call made its file.
DiskLibError DescriptorWriteFromCreateParam(const DiskLibCreateParam* param,
                                            CryptoSectorCipherCtx* dataKeyCipher,
                                            const char* changeTrackPath, KeySafeUserRing* keyRing,
                                            bool objectVersion, bool* createdFile);
// The lines of the extents, or with `namesOnly` what follows their keyword. `numExtents` texts.
DiskLibError DescriptorComposeExtentLines(const DiskLibCreateParam* param,
                                          const char* descriptorPath, bool namesOnly,
                                          char*** lines);

DiskLibError DescriptorDuplicate(const Descriptor* descriptor, Descriptor** copy);
DiskLibError DescriptorMove(Descriptor* descriptor, const char* oldPath, const char* newPath);
DiskLibError DescriptorUpdateParent(Descriptor* descriptor, const char* oldPath,
                                    const char* newPath);

// Whether a text may stand in a descriptor: it fits a line and has no line end.
bool DescriptorIsValueStorable(const char* value);
// The same for a pair of the disk database, whose key has no "=" either and isn't one that would be
// read as something else.
bool DescriptorIsEntryStorable(const char* key, const char* value);
