// Extents on the hypervisor's volumes and in the objects of its storage. The kernel owns their
// formats and does their I/O; the library opens them, and asks for what it needs to know.
//
// Off the hypervisor the few types that still get here are plain files, and what needs the kernel
// isn't supported.
#pragma once

#include <memory>
#include <string>

#include "disk/extentInt.h"
#include "extent/extentFileInt.h"
#include "object/objLib.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"

#define GARN_LOG(format, ...) Log("DISKLIB-GARN  : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

constexpr uint64_t GARN_NO_FILE_ID = UINT64_MAX;

struct ObjExtParamsDeleter {
    void operator()(ObjExtParams* params) const {
        ObjLib_FreeExtParams(&params);
    }
};
using OwnedObjExtParams = std::unique_ptr<ObjExtParams, ObjExtParamsDeleter>;

// ExtentFile has the handle that requests go to: the object's own, or that of the kernel's node
// while the kernel reads the chain.
struct GarnExtent : Extent, ExtentFile {
    ExtentType type;          // of the table; the descriptor may say EXTENT_FLAT
    std::string fileName;     // or the id of the object
    std::string directory;    // of the descriptor
    uint64_t fileSize = 0;    // in bytes, when it was opened
    ObjHandle objHandle = 0;  // 0: opened without I/O, and nobody needs it
    ExtentVolumeFile volume = {GARN_NO_FILE_ID, UINT32_MAX};  // also as long as there is no kernel
    uint64_t ioFileID = GARN_NO_FILE_ID;                      // of `handle`
    bool isInNode = false;                                    // `handle` is a node of the kernel
    DiskLibFileAllocationType allocType = DISKLIB_FILE_ALLOCATION_UNKNOWN;
    OwnedObjExtParams objParams;
    uint32_t grainSize = 0;      // in sectors, of sparse types
    std::string parentFileName;  // these two of legacy sparse types
    uint32_t parentGeneration = 0;

    bool HasIO() const {
        return handle != 0 && (params.openFlags & OPEN_NOIO) == 0;
    }
    // Without the kernel, its tables would pass for the disk's data.
    bool NeedsNode() const {
        return !isInNode && (type == EXTENT_GARN_SPARSE || type == EXTENT_GARN_LEGACY_SPARSE ||
                             type == EXTENT_SE_SPARSE);
    }
};

inline GarnExtent* GarnOf(Extent* extent) {
    return static_cast<GarnExtent*>(extent);
}

// A request to the kernel for an open object, without a completion.
inline ObjLibError GarnIoctl(ObjHandle handle, KernelIoctlCommand command, void* data) {
    const ObjIoctlRequest request = {.command = command, .data = data};
    return ObjLib_Ioctl(handle, &request);
}
// Whether an error says that the kernel or the volume doesn't know a request.
bool GarnIsUnknownRequest(ObjLibError error);

// Tells a progress record, which may be NULL, how far the storage is with what it does for a disk.
class GarnProgress {
public:
    explicit GarnProgress(DiskLibProgressRecord* record);
    GarnProgress(const GarnProgress&) = delete;
    GarnProgress& operator=(const GarnProgress&) = delete;

    // For the back end, which may keep a copy while this object lives.
    ObjProgress block;
    uint64_t BlockAsArgument() {
        return mRecord != nullptr ? reinterpret_cast<uint64_t>(&block) : 0;
    }

private:
    static bool Report(ObjProgress* progress);

    DiskLibProgressRecord* mRecord;
    uint64_t mReported = 0;  // in sectors
};

// Marks the chunks of a range that some sectors from `from` on lie in. All numbers are in sectors.
void GarnMarkChunks(uint64_t chunkSize, uint64_t start, uint64_t count, uint64_t from,
                    uint64_t length, BitVector* chunks);
// The same for what a map of the kernel tells of pieces from `from` on, each with that many
// sectors.
void GarnMarkPieces(uint64_t chunkSize, uint64_t start, uint64_t count, uint64_t from,
                    uint64_t pieceSize, const uint8_t* bits, uint64_t numBits, BitVector* chunks);

// --- What the types have in common

extern "C" {

// Makes and opens the extent for the Open of a type.
DiskLibError GarnExtentCommonOpen(const ExtentInterface* interface, ExtentType type,
                                  const ExtentOpenParams* params, const char* text,
                                  const char* directory, Extent** extent);
DiskLibError GarnExtentCommonClose(Extent* extent);
DiskLibError GarnExtentCommonRWv(Extent* extent, const DiskRequest& request, IOVector* piece);
DiskLibError GarnExtentCommonDoRWv(Extent* extent, const DiskRequest& request, IOVector* piece);
ExtentDirect GarnExtentCommonDirect(Extent* extent, const IOVector* vector,
                                    const ExtentAnswer* answer);
DiskLibError GarnExtentCommonWriteDescriptorLine(const DiskLibExtentCreateParam* param,
                                                 const char* directory, char** line);
char* GarnExtentCommonGetExtentLine(Extent* extent);
DiskLibError GarnExtentCommonGetInfo(Extent* extent, ExtentInfo** info);
DiskLibError GarnExtentCommonSetInfo(Extent* extent, const ExtentInfo* info);
bool GarnExtentCommonWait(Extent* extent);
DiskLibError GarnExtentCommonSyncData(Extent* extent);
DiskLibError GarnExtentCommonGetSize(Extent* extent, uint32_t flags, DiskLibSizeInfo* size);
DiskLibError GarnExtentCommonGetPosixSize(Extent* extent, DiskLibSizeInfo* size);
DiskLibError GarnExtentCommonGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used);
uint32_t GarnExtentCommonGetObjHandle(const Extent* extent);
DiskLibError GarnExtentCommonCloneFileCopy(Extent* source, Extent* destination, uint32_t mode,
                                           uint8_t option, uint32_t optionWord, void* argument1,
                                           void* argument2);

// --- Files

// The flags with which the object layer opens a file of the hypervisor's volumes.
uint32_t GarnFlatGetObjOpenFlags(DiskLibOpenFlags flags);
DiskLibError GarnFlatGetFileHandle(ObjHandle handle, uint64_t* fileID);
ObjLibError GarnFlatSetFileLengthArgsWithAllocType(ObjHandle handle, DiskLibAllocateType type,
                                                   uint64_t length);
ObjLibError GarnFlatSetFileType(ObjHandle handle, DiskLibAllocateType type);
// The volume writes the zeros.
DiskLibError Garn_EagerZero(ObjHandle destination, uint64_t length, uint64_t offset,
                            DiskLibProgressRecord* progress);

// --- What the storage does with space and whole objects

DiskLibError GarnExtentCommonUnmap(Extent* extent, uint64_t start, uint64_t count,
                                   DiskLibProgressRecord* progress,
                                   DiskLinkCompletionRecord* record);
DiskLibError GarnExtentCommonGetUnmapInfo(Extent* extent, DiskLibUnmapInfo* info);
DiskLibError GarnExtentCommonCloneObject(Extent* source, DiskLibExtentCreateParam* destination,
                                         uint32_t flags, DiskLibProgressRecord* progress);
DiskLibError GarnExtentCommonSnapObject(Extent* source, DiskLibExtentCreateParam* param,
                                        uint32_t flags, DiskLibProgressRecord* progress,
                                        bool fresh);
// With a completion DISKLIB_ASYNC says that it was or will be called. The record stays until then.
DiskLibError GarnExtentCommonPrepareSnap(Extent* source, DiskLibExtentCreateParam* param,
                                         uint32_t flags, DiskLibProgressRecord* progress,
                                         DiskLibCompletionCB completion, void* clientData);
DiskLibError GarnExtentCommonRevert(Extent* extent, Extent* target,
                                    DiskLibProgressRecord* progress);
DiskLibError GarnExtentCommonCopyDiffs(Extent* source, Extent* parent, Extent* destination,
                                       DiskLibProgressRecord* progress);
bool GarnExtentCommonIsPrepareSupported(Extent* extent);
DiskLibError GarnExtentCommonGetBlockSizes(Extent* extent, uint32_t sizes[3]);

// --- Particular types

// Reads the grain size of an open garnSparse file. `isUnclean`: it is a hosted one that wasn't
// closed, for which the next is to be asked while the file isn't open.
DiskLibError GarnSparseCheckHeader(GarnExtent* extent, bool* isUnclean);
DiskLibError GarnExtentCheckHostedSparse(const GarnExtent* extent);
// Whether the object is a delta disk of the kernel.
bool GarnSparseIsLegacyDisk(ObjHandle handle);
// The object of a new sparse extent, open and empty. `size` in sectors and `metadata` in bytes are
// what it is going to hold. Its name goes to the record.
DiskLibError GarnCreateSparseObject(DiskLibExtentCreateParam* param, uint64_t size,
                                    uint64_t metadata, ObjHandle* handle);
// Of garnSparse and seSparse extents, whose grains the kernel knows.
DiskLibError GarnSparseExtentGetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize,
                                                      uint64_t start, uint64_t count,
                                                      uint32_t option, void* argument,
                                                      BitVector* chunks);
// Old disks of the volumes are told by what their file ends with.
bool GarnExtentIsLegacyDisk(ObjHandle handle);
bool GarnLegacyExtentDestroyTailer(ObjHandle handle);
// Whether the path is a file that maps a device.
bool GarnRDMIsLegacyMapping(const char* path);
DiskLibError GarnRDMExtentPopulateDeviceInfo(const GarnExtent* extent, ExtentInfo* info);
}

extern const ExtentInterface garnExtentInterface;
extern const ExtentInterface garnSparseExtentInterface;
extern const ExtentInterface garnRDMExtentInterface;
extern const ExtentInterface garnRawExtentInterface;
extern const ExtentInterface garnLegacyExtentInterface;
extern const ExtentInterface garnLegacySparseExtentInterface;
extern const ExtentInterface garnLegacyRDMExtentInterface;
extern const ExtentInterface seSparseExtentInterface;
extern const ExtentInterface brelSparseExtentInterface;
