// What the extents of other programs' images have in common: one file, named in quotes by the line
// of the extent, whose data is read and written where the format says.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "base/iov.h"
#include "base/owned.h"
#include "disk/diskLinkInt.h"
#include "disk/extentInt.h"
#include "extent/extentFileInt.h"
#include "io/fileIO.h"

struct ImageExtent : Extent, ExtentFile {
    virtual ~ImageExtent() = default;

    const char* component = nullptr;  // begins its log lines
    std::string path;
    std::string directory;  // of the descriptor
};

inline ImageExtent* ImageOf(Extent* extent) {
    return static_cast<ImageExtent*>(extent);
}

// Logs why the extent can't be opened and returns the error.
DiskLibError ImageRefuse(const ImageExtent* extent, DiskLibError error, const char* reason);

// Fills the common part and opens the file, with `accessBits` of the file layer beside those that
// the disk is opened with. The path comes from the extent's line. `extent` stays the caller's.
DiskLibError ImageOpen(ImageExtent* extent, const ExtentInterface* interface,
                       const ExtentOpenParams* params, const char* line, const char* directory,
                       uint32_t accessBits);
// The same for a name that is already taken apart.
DiskLibError ImageOpenFile(ImageExtent* extent, const ExtentInterface* interface,
                           const ExtentOpenParams* params, const char* name, const char* directory,
                           uint32_t accessBits);
DiskLibError ImageFileSize(const ImageExtent* extent, uint64_t* bytes);
// The capacity that the image states, in sectors, becomes the extent's unless its line says less.
void ImageSettleSize(ImageExtent* extent, uint64_t capacity);

// Sectors that follow each other, and who has them.
struct ImageRun {
    uint64_t sectors;
    ExtentRun kind;
};
// Finds what is the same from a sector of the extent on, for at most `limit` sectors.
typedef DiskLibError (*ImageFindRunFn)(Extent* extent, uint64_t sector, uint64_t limit,
                                       ImageRun* run);
// RWv for types that know at once who has a sector.
DiskLibError ImageRWv(Extent* extent, const DiskRequest& request, IOVector* piece,
                      ImageFindRunFn find);

// GetAllocatedSectorChunks for the same types: marks the chunks that something of the extent lies
// in.
DiskLibError ImageMarkHeldChunks(Extent* extent, uint64_t chunkSize, uint64_t start, uint64_t count,
                                 BitVector* chunks, ImageFindRunFn find);

// Calls the function with the part of a piece that lies in each block of so many sectors. The first
// block begins `shift` sectors before the extent.
template <typename Function>
void ImageForEachBlock(const IOVector* piece, uint64_t blockSectors, uint64_t shift,
                       Function function) {
    IOVector* rest = IOV_Duplicate(piece);
    while (rest != nullptr) {
        const uint64_t inBlock = blockSectors - (rest->startSector + shift) % blockSectors;
        const bool last = rest->numSectors <= inBlock;
        IOVector* part = last ? rest : IOV_Split(rest, inBlock, DISKLIB_SECTOR_SIZE);
        function(part);
        IOV_Free(part);
        if (last) {
            rest = nullptr;
        }
    }
}

// How many bits from the first one on are the same, looking up to `end`. Bits count from the
// highest or the lowest one of each byte.
uint64_t ImageCountBits(const uint8_t* bitmap, uint64_t first, uint64_t end, bool highestFirst,
                        bool* set);

// Parts of an image's tables. Each is read when it is first needed and stays until the extent is
// closed, so that threads look at them without a lock.
class ImagePieces {
public:
    ~ImagePieces() {
        for (uint64_t i = 0; i < count; i++) {
            delete[] pieces[i].load(std::memory_order_relaxed);
        }
    }
    void Resize(uint64_t number, uint64_t bytes) {
        count = number;
        size = bytes;
        pieces = std::make_unique<std::atomic<uint8_t*>[]>(number);
    }
    // `read` fills a buffer with the piece and returns a DiskLibError.
    template <typename Read>
    DiskLibError Get(uint64_t index, Read read, uint8_t** result) {
        std::atomic<uint8_t*>& place = pieces[index];
        uint8_t* piece = place.load(std::memory_order_acquire);
        if (piece == nullptr) {
            std::unique_ptr<uint8_t[]> fresh(new uint8_t[size]);
            const DiskLibError error = read(fresh.get(), size);
            if (!DiskLibOk(error)) {
                return error;
            }
            if (place.compare_exchange_strong(piece, fresh.get(), std::memory_order_acq_rel)) {
                piece = fresh.release();
            }
        }
        *result = piece;
        return DISKLIB_SUCCESS;
    }

private:
    uint64_t count = 0;
    uint64_t size = 0;
    std::unique_ptr<std::atomic<uint8_t*>[]> pieces;
};

// For DoRWv of types that can be written: a piece may say "zeros" without having any.
void ImageGiveData(IOVector* piece);
// Reads or writes at a byte of the file for a request, whose record gets the outcome.
void ImageQueue(const ImageExtent* extent, const IOVector* piece, uint64_t offset,
                DiskLinkCompletionRecord* record);
// Reads or writes at once. More or fewer bytes than asked for are an error.
DiskLibError ImageTransfer(ObjHandle handle, bool write, uint64_t offset, void* data,
                           uint64_t length);

// A text of at most 4096 bytes in UTF-16 as UTF-8, with "/" between folders. NULL for other data.
Owned<char> ImageDecodeName(const void* text, size_t length, bool bigEndian);

// --- Operations that are the same for all

DiskLibError ImageClose(Extent* extent);
DiskLibError ImageSetInfo(Extent* extent, const ExtentInfo* info);
DiskLibError ImageSyncData(Extent* extent);
DiskLibError ImageGetSize(Extent* extent, uint32_t flags, DiskLibSizeInfo* size);
DiskLibError ImageGetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used);
bool ImageWait(Extent* extent);
// For the types' GetInfo; all numbers in sectors.
DiskLibError ImageMakeInfo(const ImageExtent* extent, ExtentType type, uint64_t capacity,
                           uint32_t grainSize, ExtentInfo** info);
// For the types' GetLegacyInfo: a single member without a parent.
DiskLibLegacyInfo* ImageMakeLegacyInfo(uint64_t capacity, uint32_t virtualHWVersion);
