// Extents: the files and objects that hold the data of a disk's links. Each type is a table of
// operations behind which its format is hidden.
#pragma once

#include <cstdint>
#include <string>

#include "base/owned.h"
#include "disk/diskLibCreateParam.h"
#include "disk/diskLibProgressInt.h"
#include "disk/diskRequestInt.h"
#include "object/objLib.h"

struct AIOMgrQueueingFile;
struct BitVector;
struct CryptoSectorCipherCtx;
struct DiskLibCheckResults;
struct DiskLibSpaceReqList;
struct DiskLink;
struct DiskLinkCompletionRecord;
struct Extent;
struct IOVector;
struct MsgList;

typedef uint32_t ExtentType;
constexpr ExtentType EXTENT_SPARSE = 0;
constexpr ExtentType EXTENT_FLAT = 1;
constexpr ExtentType EXTENT_ZERO = 2;
constexpr ExtentType EXTENT_GARN = 3;
constexpr ExtentType EXTENT_VPC_SPARSE = 4;
constexpr ExtentType EXTENT_VHDX = 5;
constexpr ExtentType EXTENT_NBD = 6;
constexpr ExtentType EXTENT_VPC_FLAT = 7;
constexpr ExtentType EXTENT_GARN_LEGACY = 8;
constexpr ExtentType EXTENT_GARN_SPARSE = 9;
constexpr ExtentType EXTENT_GARN_RDM = 11;
constexpr ExtentType EXTENT_GARN_RAW = 12;
constexpr ExtentType EXTENT_GARN_LEGACY_SPARSE = 14;
constexpr ExtentType EXTENT_GARN_LEGACY_RDM = 15;
constexpr ExtentType EXTENT_PARALLELS_SPARSE = 16;
constexpr ExtentType EXTENT_V2I = 17;
constexpr ExtentType EXTENT_PLUGIN = 18;
constexpr ExtentType EXTENT_SE_SPARSE = 19;
constexpr ExtentType EXTENT_BREL_SPARSE = 20;

struct ExtentOpenParams {
    DiskLibOpenFlags openFlags;
    uint32_t access;       // EXTENT_RDONLY and so on
    uint64_t startSector;  // in the link
    uint64_t size;         // in sectors, as the descriptor says; 0: as the file says
    ExtentType type;
    const char* ioMgrName;  // NULL: as the options say
    uint64_t reserved;
    MsgList** messages;  // for the user, may be NULL
};

// The head of every open extent; each type derives its record from it.
struct Extent {
    const struct ExtentInterface* interface;
    Extent* next;             // in the link
    DiskLink* link;           // NULL until there is one, and for extents without
    ExtentOpenParams params;  // access and size are what Open found
};

// How an extent hands a run of sectors back to its link.
enum ExtentRun : int32_t {
    EXTENT_RUN_HELD = 0,    // its DoRWv has the data
    EXTENT_RUN_ABSENT = 1,  // the parent decides
    EXTENT_RUN_ZERO = 2,    // reads as zeros, whatever a parent holds
};

// What an extent makes of a request that is to be done at once.
enum class ExtentDirect {
    No,          // it has to go the long way, which also tells what went wrong
    Done,        // from one grain, or a type without
    DoneMerged,  // from several
    Answered,    // as either, and its answer was sent: the disk may be closed by now
    Absent,      // the parent has all of it
    Zeros,
};

// Tells the end of a direct request that nobody waits for. An extent sends it when that must happen
// where its file's completions are called.
struct ExtentAnswer {
    void (*Send)(const ExtentAnswer* answer, AIOMgrQueueingFile* file, bool merged);
};

// An open file of the hypervisor's volumes.
struct ExtentVolumeFile {
    uint64_t handleID;  // the volume's own
    uint32_t descriptor;
};

// Freed with ExtentInfoFree. A type fills what it knows.
struct ExtentInfo {
    char* fileName;
    uint64_t capacity;  // in sectors, as the next set by the link
    uint32_t access;
    ExtentType type;
    ObjExtParams* objParams;
    uint32_t grainSize;                  // in sectors
    const ExtentVolumeFile* volumeFile;  // NULL on other volumes; not owned
    ObjHandle kernelObject;              // that the kernel tells the layout of; 0: none
    uint32_t contentID;                  // of legacy types
    uint8_t* deviceInfo;
    char* deviceID;
    uint32_t compressAlgorithm;
    const char* descriptorPath;  // for SetInfo: where the descriptor lies now; not owned
    bool hasAllocation;          // the next two tell something
    DiskLibFileAllocationType allocType;
    uint32_t detail1;  // the details of DiskLibInfo
    uint32_t detail2;
    uint64_t detail3;
    uint64_t detail4;
};

struct ExtentSpaceUsed {
    char* fileName;  // malloc'ed
    uint64_t bytes;
};

// What legacy formats keep in their headers in place of a descriptor. Freed with
// DiskLibFreeLegacyInfo.
struct DiskLibLegacyInfo {
    uint32_t numMembers;
    uint32_t member;
    uint64_t capacity;
    uint64_t maxMemberLength;
    uint32_t CID;
    uint32_t toolsVersion;
    uint32_t virtualHWVersion;
    DiskLibAdapterType adapterType;
    bool hasParent;
    uint32_t parentCID;
    char* parentFileName;
    DiskLibGeometry geometry;  // without a parent
};

extern "C" void DiskLibFreeLegacyInfo(DiskLibLegacyInfo* info);

typedef uint32_t ExtentWork;  // what GetWorkNeeded is asked about
constexpr ExtentWork EXTENT_WORK_DEFRAGMENT = 0;
constexpr ExtentWork EXTENT_WORK_SHRINK = 1;
constexpr ExtentWork EXTENT_WORK_UNMAP = 4;

// Sectors have 512 bytes. Operations that take a completion record return DISKLIB_ASYNC when their
// bytes are or will be accounted to it, exactly once; for any other result nothing was accounted. A
// slot that is NULL means that the type doesn't have the operation: the functions below call what
// is there and answer for the rest.
struct ExtentInterface {
    const char* name;

    // `text` is what follows the type's keyword in the descriptor, `directory` the descriptor's.
    // The extent takes its own reference to the cipher context, which may be NULL.
    DiskLibError (*Open)(const ExtentOpenParams* params, const char* text, const char* directory,
                         CryptoSectorCipherCtx* cipher, Extent** extent);
    DiskLibError (*Close)(Extent* extent);  // frees the record whatever happens

    // Serves a piece in sectors of the extent: hands each run of it to DiskLinkExtentRWvToChain
    // with its disposition. Takes the piece (frees it in the end) unless it returns another result
    // than DISKLIB_ASYNC.
    DiskLibError (*RWv)(Extent* extent, const DiskRequest& request, IOVector* piece);
    // Reads or writes one run that is the extent's. The piece stays the caller's, who frees it as
    // soon as this returns: keep copies of entries that are needed later.
    DiskLibError (*DoRWv)(Extent* extent, const DiskRequest& request, IOVector* piece);

    // Reads or writes on the calling thread when that takes a single transfer, and when the thread
    // waits for it, without an answer, or would be the one to do that anyway. What others would do
    // is only read if it is in memory. The vector is in sectors of the link, and all of it lies in
    // the extent.
    ExtentDirect (*Direct)(Extent* extent, const IOVector* vector, const ExtentAnswer* answer);

    DiskLibError (*IsCreateParamValid)(const DiskLibExtentCreateParam* param);
    // Adds the sectors that the new extent needs; `supported`: the volume can hold such a file.
    DiskLibError (*CreateSpaceRequired)(const DiskLibExtentCreateParam* param,
                                        DiskLibSpaceReqList** list, bool* supported);
    // `firstSector` is that of the extent in its link.
    DiskLibError (*Create)(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                           uint64_t firstSector, DiskLibProgressRecord* progress);
    // Keyword, quoted name and line feed, malloc'ed.
    DiskLibError (*WriteDescriptorLine)(const DiskLibExtentCreateParam* param,
                                        const char* directory, char** line);
    char* (*GetExtentLine)(Extent* extent);  // the text behind the keyword; empty: leave it as is
    uint64_t (*EmbeddedDescriptorOffset)(const DiskLibExtentCreateParam* param);
    DiskLibError (*GetInfo)(Extent* extent, ExtentInfo** info);
    DiskLibError (*SetInfo)(Extent* extent, const ExtentInfo* info);  // texts of NULL stay

    DiskLibError (*GetFragmentation)(Extent* extent, uint32_t* fragmented, uint32_t* allocated);
    DiskLibError (*Defragment)(Extent* extent, DiskLinkCompletionRecord* record,
                               DiskLibProgressRecord* progress, const char* alternateDirectory);
    DiskLibError (*Shrink)(Extent* extent, DiskLinkCompletionRecord* record,
                           DiskLibProgressRecord* progress, bool hasParent, uint32_t mode,
                           const char* alternateDirectory);
    bool (*GetWorkNeeded)(ExtentWork work, Extent* extent, uint64_t argument1, uint64_t argument2,
                          uint64_t* sectors);
    // Adds to the summary what is wrong; `results`, for Repair, are NULL when nothing is.
    DiskLibError (*Check)(Extent* extent, DiskLibCheckResults* summary, void** results);
    DiskLibError (*Repair)(Extent* extent, void* results);
    void (*CheckResultsFree)(void* results);
    DiskLibError (*GetLegacyInfo)(Extent* extent, DiskLibLegacyInfo** info);
    DiskLibError (*SetLegacyInfo)(Extent* extent, const DiskLibLegacyInfo* info);

    bool (*Wait)(Extent* extent);  // whether there was anything to wait for
    DiskLibError (*SetPerformanceHint)(Extent* extent, uint32_t hint);
    void (*Periodic)(Extent* extent);

    DiskLibError (*InvalidateSectorChunks)(Extent* extent, uint64_t chunkSize,
                                           DiskLibProgressRecord* progress,
                                           const BitVector* chunks);  // NULL: only asks
    DiskLibError (*GetAllocatedSectorChunks)(Extent* extent, uint64_t chunkSize, uint64_t start,
                                             uint64_t count, uint32_t option, void* argument,
                                             BitVector* chunks);
    DiskLibError (*DiffAllocatedSectorChunks)(Extent* extent, Extent* other, uint64_t chunkSize,
                                              uint64_t start, uint64_t count, BitVector* chunks);
    DiskLibError (*SyncData)(Extent* extent);
    // Starts writing to storage what is new, and lets go of the memory that holds what is there.
    void (*WriteBehind)(const Extent* extent);
    DiskLibError (*GetSize)(Extent* extent, uint32_t flags, DiskLibSizeInfo* size);
    DiskLibError (*GetSpaceUsedInfo)(Extent* extent, ExtentSpaceUsed* used);

    DiskLibError (*CloneFileCopy)(Extent* source, Extent* destination, uint32_t mode,
                                  uint8_t option, uint32_t optionWord, void* argument1,
                                  void* argument2);
    DiskLibError (*ShrinkCancel)(Extent* extent, DiskLinkCompletionRecord* record);
    DiskLibError (*Unmap)(Extent* extent, uint64_t start, uint64_t count,
                          DiskLibProgressRecord* progress, DiskLinkCompletionRecord* record);

    DiskLibError (*CloneObject)(Extent* source, DiskLibExtentCreateParam* destination,
                                uint32_t flags, DiskLibProgressRecord* progress);
    DiskLibError (*SnapObject)(Extent* source, DiskLibExtentCreateParam* param, uint32_t flags,
                               DiskLibProgressRecord* progress, bool fresh);
    DiskLibError (*PrepareSnap)(Extent* source, DiskLibExtentCreateParam* param, uint32_t flags,
                                DiskLibProgressRecord* progress, DiskLibCompletionCB completion,
                                void* clientData);
    DiskLibError (*Revert)(Extent* extent, Extent* target, DiskLibProgressRecord* progress);
    DiskLibError (*CopyDiffs)(Extent* source, Extent* parent, Extent* destination,
                              DiskLibProgressRecord* progress);
    DiskLibError (*GetUnmapInfo)(Extent* extent, DiskLibUnmapInfo* info);
    bool (*IsPrepareSupported)(Extent* extent);
    DiskLibError (*GetBlockSizes)(Extent* extent, uint32_t sizes[3]);
    DiskLibError (*SetCallback)(Extent* extent, uint32_t kind, void* callback);
    DiskLibError (*ConvertAllocationType)(Extent* extent, DiskLibAllocateType type,
                                          DiskLibProgressRecord* progress);

    uint32_t (*GetObjHandle)(const Extent* extent);  // of the object with the data, or 0
};

// NULL for numbers that aren't types and for types that this library doesn't have.
const ExtentInterface* ExtentGetInterface(ExtentType type);

void ExtentInfoFree(ExtentInfo* info);

// The folder of a descriptor in the form that Open takes, never empty.
std::string ExtentDirectoryOf(const char* descriptorPath);
// A file as an extent's line names it: without the folder when that is the descriptor's.
std::string ExtentNameInLine(const char* path, const char* directory);

// --- Operations of an open extent. A type that lacks one has nothing to do there, and answers so.

DiskLibError ExtentClose(Extent* extent);
// As the slots say; both are called for each run of a request.
inline DiskLibError ExtentRWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return extent->interface->RWv(extent, request, piece);
}
inline DiskLibError ExtentDoRWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return extent->interface->DoRWv(extent, request, piece);
}
Owned<char> ExtentGetLine(Extent* extent);  // empty: leave it as it is
DiskLibError ExtentGetInfo(Extent* extent, ExtentInfo** info);
DiskLibError ExtentSetInfo(Extent* extent, const ExtentInfo* info);
DiskLibError ExtentGetFragmentation(Extent* extent, uint32_t* fragmented, uint32_t* allocated);
DiskLibError ExtentDefragment(Extent* extent, DiskLinkCompletionRecord* record,
                              DiskLibProgressRecord* progress, const char* alternateDirectory);
DiskLibError ExtentShrink(Extent* extent, DiskLinkCompletionRecord* record,
                          DiskLibProgressRecord* progress, bool hasParent, uint32_t mode,
                          const char* alternateDirectory);
DiskLibError ExtentShrinkCancel(Extent* extent, DiskLinkCompletionRecord* record);
DiskLibError ExtentUnmap(Extent* extent, uint64_t start, uint64_t count,
                         DiskLibProgressRecord* progress, DiskLinkCompletionRecord* record);
uint64_t ExtentGetWorkNeeded(ExtentWork work, Extent* extent, uint64_t argument1,
                             uint64_t argument2);  // in sectors
DiskLibError ExtentCheck(Extent* extent, DiskLibCheckResults* summary, void** results);
DiskLibError ExtentRepair(Extent* extent, void* results);
DiskLibError ExtentGetLegacyInfo(Extent* extent, DiskLibLegacyInfo** info);
DiskLibError ExtentSetLegacyInfo(Extent* extent, const DiskLibLegacyInfo* info);
bool ExtentWait(Extent* extent);
DiskLibError ExtentSetPerformanceHint(Extent* extent, uint32_t hint);
void ExtentPeriodic(Extent* extent);
DiskLibError ExtentInvalidateSectorChunks(Extent* extent, uint64_t chunkSize,
                                          DiskLibProgressRecord* progress, const BitVector* chunks);
DiskLibError ExtentGetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize, uint64_t start,
                                            uint64_t count, uint32_t option, void* argument,
                                            BitVector* chunks);
// DISKLIB_NOTSUPPORTED: ask for the allocated ones.
DiskLibError ExtentDiffAllocatedSectorChunks(Extent* extent, Extent* other, uint64_t chunkSize,
                                             uint64_t start, uint64_t count, BitVector* chunks);
DiskLibError ExtentSyncData(Extent* extent);
uint32_t ExtentGetObjHandle(const Extent* extent);  // of the object with the data, or 0
DiskLibError ExtentGetSize(Extent* extent, uint32_t flags, DiskLibSizeInfo* size);
DiskLibError ExtentGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used);
DiskLibError ExtentGetUnmapInfo(Extent* extent, DiskLibUnmapInfo* info);

// --- New extents, by their record. DISKLIB_NOTSUPPORTED for types that can't be made.

DiskLibError ExtentIsCreateParamValid(const DiskLibExtentCreateParam* param);
DiskLibError ExtentCreateSpaceRequired(const DiskLibExtentCreateParam* param,
                                       DiskLibSpaceReqList** list, bool* supported);
DiskLibError ExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                          uint64_t firstSector, DiskLibProgressRecord* progress);
DiskLibError ExtentWriteDescriptorLine(const DiskLibExtentCreateParam* param, const char* directory,
                                       char** line);
