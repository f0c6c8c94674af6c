// What an open finds in a space-efficient sparse file.
#include <cstring>

#include "extent/seSparseFormatInt.h"
#include "extent/seSparseInt.h"

namespace {

constexpr uint64_t highestJournalVersion = 2;

// Filled by ReadHeaders and not to be relied on before CheckHeaders has accepted them. A replay
// updates the last two in place; the first is only read.
struct Headers {
    SESparseConstHeader constant;
    SESparseVolatileHeader changing;
    SESparseJournalHeader journal;
};

// The headers of a file are its first units.
template <typename Header>
ObjLibError ReadHeader(ObjHandle handle, uint64_t position, Header* header) {
    // Some I/O managers only read whole blocks.
    alignas(4096) uint8_t block[4096];
    // Rounds the position down to a block and copies from inside it: position 512 reads at 0 and
    // copies from byte 512, while 8192 reads at 8192 and copies from the start. The header has to
    // end within the same block. If the read fails, the caller's header is left as it was.
    const uint64_t inBlock = position % sizeof block;
    const ObjLibError error = ObjLib_Pread(handle, block, sizeof block, position - inBlock);
    if (error == OBJLIB_SUCCESS) {
        memcpy(header, block + inBlock, sizeof *header);
    }
    return error;
}

// The constant header comes first, because its major version gives the size of a unit and so the
// places of the other two, at one and two units.
DiskLibError ReadHeaders(ObjHandle handle, const char* path, Headers* headers) {
    ObjLibError error = ReadHeader(handle, 0, &headers->constant);
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("failed to get disk header: %s", ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    const uint32_t major = headers->constant.majorVersion;
    const SESparseVersion* version = SESparseFindVersion(major);
    // The lookups of the same version in CheckHeaders and GarnExtentCheckSparseHeader rely on this
    // test and do not repeat it.
    if (version == nullptr) {
        SESPARSE_LOG("Unsupported sesparse major version %u for '%s'", major, path);
        return DISKLIB_NOTSUPPORTED;
    }
    error = ReadHeader(handle, version->unit, &headers->changing);
    if (error == OBJLIB_SUCCESS) {
        error = ReadHeader(handle, uint64_t{2} * version->unit, &headers->journal);
    }
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("failed to read volatile and jrnl hdr (ver: %u): %s", major,
                     ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError CheckHeaders(ObjHandle handle, const char* path, const Headers& headers) {
    uint64_t fileSize = 0;
    const ObjLibError error = ObjLib_GetSize(handle, &fileSize);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    const SESparseConstHeader& header = headers.constant;
    const SESparseVersion* version = SESparseFindVersion(header.majorVersion);
    // The file's size goes into the check together with the constant and the volatile header. The
    // journal's header is not part of it and is tested below.
    if (!SESparseAreHeadersValid(version, &header, &headers.changing, fileSize)) {
        SESPARSE_LOG("Invalid sesparse headers for '%s'", path);
        return DISKLIB_INVALIDDISK;
    }
    if (headers.journal.magic != SESPARSE_JOURNAL_MAGIC ||
        headers.journal.version > highestJournalVersion) {
        SESPARSE_LOG("Invalid sesparse journal headers for '%s' (ver %u).", path, version->major);
        return DISKLIB_INVALIDDISK;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

// Reads and checks the headers before anything is written, so a file that is refused here stays
// unchanged. The grain size is not set then.
DiskLibError GarnExtentCheckSparseHeader(ObjHandle handle, const char* path, bool readOnly,
                                         uint32_t* grainSize) {
    Headers headers;
    DiskLibError error = ReadHeaders(handle, path, &headers);
    if (DiskLibOk(error)) {
        error = CheckHeaders(handle, path, headers);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    // Turns units into bytes and these into sectors: one unit of 4096 bytes is 8 sectors of 512.
    // This comes before the question of a replay, so the caller has the grain size even when the
    // result is DISKLIB_RDONLY.
    const SESparseConstHeader& header = headers.constant;
    *grainSize = static_cast<uint32_t>(
        header.grainSize * SESparseFindVersion(header.majorVersion)->unit / DISKLIB_SECTOR_SIZE);
    if (headers.changing.replayJournal == 0) {
        return DISKLIB_SUCCESS;
    }
    // The replay needs a place for this answer, but an open has no use for it.
    bool replayed = false;
    return readOnly ? DISKLIB_RDONLY
                    : SESparseExtentReplayJournal(handle, &header, &headers.changing,
                                                  &headers.journal, &replayed);
}
