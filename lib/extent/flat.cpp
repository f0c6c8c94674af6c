// Extents that are a plain image of their sectors, from some offset of a file or device on.
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "base/byteReader.h"
#include "base/escape.h"
#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkInt.h"
#include "extent/extentFileInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/flatInt.h"
#include "io/aioMgr.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/hostDisk.h"

namespace {

constexpr char escapeCharacter = '|';
constexpr uint64_t largestFile = INT64_MAX;

struct FlatExtent : Extent, ExtentFile {
    CryptoSectorCipherCtx* cipher;
    std::string path;
    std::string directory;  // of the descriptor
    uint64_t offset;        // in sectors, like all numbers but the next
    uint64_t sizeInBytes;

    ~FlatExtent() {
        CryptoSector_CipherCtxRelease(cipher);
    }
};

FlatExtent* Flat(Extent* extent) {
    return static_cast<FlatExtent*>(extent);
}

DiskLibError Fail(const char* path, const char* what, const char* reason, DiskLibError error) {
    Log("DISKLIB-FLAT  : \"%s\" : failed to %s (%d): %s.\n", path, what, error, reason);
    return error;
}

// --- The extent's line

// Takes the next word off the line, with its escapes undone; FALSE at the end.
bool TakeWord(const char** line, std::string* word) {
    *line += strspn(*line, " \t");
    const size_t length = strcspn(*line, " \t");
    const Owned<char> text(Escape_Undo(escapeCharacter, *line, length, nullptr));
    *line += length;
    *word = text != nullptr ? text.get() : "";
    return length != 0;
}

DiskLibError ParseLine(const char* line, const char* directory, DiskLibOpenFlags flags,
                       std::string* path, uint64_t* offset) {
    const char* first = strchr(line, '"');
    const char* last = strrchr(line, '"');
    if (first != nullptr) {
        if (first == last) {
            return Fail(line, "parse", "Missing double-quote after file path", DISKLIB_INVALIDDISK);
        }
        path->assign(first + 1, last);
        line = last + 1;
    } else if (!TakeWord(&line, path)) {
        return Fail(line, "parse", "Missing file path", DISKLIB_INVALIDDISK);
    }
    std::string word;
    if (!TakeWord(&line, &word)) {
        return Fail(line, "parse", "Missing offset", DISKLIB_INVALIDDISK);
    }
    if (word[0] < '0' || word[0] > '9') {
        return Fail(line, "parse", "Invalid offset", DISKLIB_INVALIDDISK);
    }
    errno = 0;
    *offset = strtoull(word.c_str(), nullptr, 10);
    if (errno == ERANGE) {
        return Fail(line, "parse", "Invalid offset", DISKLIB_INVALIDDISK);
    }
    if (TakeWord(&line, &word) && word == "partitionUUID") {
        if (!TakeWord(&line, &word)) {
            return Fail(line, "parse", "Missing partition UUID", DISKLIB_INVALIDDISK);
        }
        if ((flags & OPEN_INFO_ONLY) == 0) {
            char* device = nullptr;
            const ObjLibError error = HostDisk_UniqueIDToDevicePath(word.c_str(), &device);
            if (error != OBJLIB_SUCCESS) {
                return Fail(line, "parse", "Failed to convert UUID to device path",
                            DiskLib_MakeErrorFromObj(error));
            }
            *path = Owned<char>(device).get();
        }
    }
    if (!File_IsFullPath(path->c_str()) && ObjLib_IsFile(path->c_str()) && *directory != '\0') {
        *path = std::string(directory) + '/' + *path;
    }
    return DISKLIB_SUCCESS;
}

// --- Opening

DiskLibError OpenObject(FlatExtent* extent) {
    const ExtentOpenParams& params = extent->params;
    const char* defaultManager = diskLibMiscOptions.aioMgrName;
    const char* manager = params.ioMgrName;
    if (manager == nullptr && (params.openFlags & OPEN_DIRECT) != 0) {
        manager = diskLibMiscOptions.aioMgrDirectName;
    }
    if (manager == nullptr) {
        manager = defaultManager;
    }
    ObjOpenParams open = {};
    open.objectID = extent->path.c_str();
    open.openFlags = DiskLibFlagsToObjFlags(params.openFlags) & ~OBJ_OPEN_NO_IO;
    open.openFlags |= FILEIO_OPEN_ACCESS_READ;
    if (params.access == EXTENT_RDONLY) {
        open.openFlags &= ~static_cast<uint32_t>(FILEIO_OPEN_ACCESS_WRITE);
    }
    open.lockRetries =
        (params.openFlags & OPEN_NO_LOCK_RETRY) != 0 ? 0 : diskLibMiscOptions.lockRetries;
    open.ioManager = manager;
    open.basePath = extent->directory.c_str();
    ObjLibError error = ObjLib_Open(&open, &extent->handle);
    if (error == ObjLib_MakeError(OBJLIB_AIOMGR, AIOMGR_INVALID)) {
        Log("DISKLIB-FLAT  : aiomgr '%s' not registered\n", manager);
    } else if (error != OBJLIB_SUCCESS && strcasecmp(manager, defaultManager) != 0 &&
               error != ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_NO_PERMISSION)) {
        Log("DISKLIB-FLAT  : Opening unbuffered failed; trying Simple\n");
        open.ioManager = defaultManager;
        open.openFlags &= ~static_cast<uint32_t>(FILEIO_OPEN_ACCESS_UNBUFFERED);
        error = ObjLib_Open(&open, &extent->handle);
    }
    return error == OBJLIB_SUCCESS ? DISKLIB_SUCCESS
                                   : Fail(extent->path.c_str(), "open", ObjLib_Err2String(error),
                                          DiskLib_MakeErrorFromObj(error));
}

// Compares what the line says with what is there.
DiskLibError SettleSize(FlatExtent* extent) {
    const char* path = extent->path.c_str();
    uint64_t bytes = 0;
    uint32_t logicalSize = 0;
    uint32_t physicalSize = 0;
    const ObjLibError error =
        HostDisk_IsDisk(path)
            ? HostDisk_GetDeviceCapacity(extent->handle, &bytes, &logicalSize, &physicalSize)
            : ObjLib_GetSize(extent->handle, &bytes);
    if (error != OBJLIB_SUCCESS) {
        return Fail(path, "open", "Failed to get file size", DiskLib_MakeErrorFromObj(error));
    }
    const uint64_t sectors = bytes / DISKLIB_SECTOR_SIZE;
    uint64_t& size = extent->params.size;
    if (size == 0 && sectors >= extent->offset) {
        size = sectors - extent->offset;
    }
    const uint64_t limit = largestFile / DISKLIB_SECTOR_SIZE;
    const bool possible = LiesWithin(extent->offset, size, limit);
    const bool fits = bytes == 0 || extent->offset + size <= sectors;
    if (!possible || (!fits && (extent->params.openFlags & OPEN_FILLER_EXTENTS) == 0)) {
        return Fail(path, "open", "Size of extent in descriptor file larger than real size",
                    DISKLIB_INVALIDDISK);
    }
    extent->sizeInBytes = size * DISKLIB_SECTOR_SIZE;
    return DISKLIB_SUCCESS;
}

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char* directory,
                  CryptoSectorCipherCtx* cipher, Extent** result) {
    auto extent = std::make_unique<FlatExtent>();
    extent->interface = &flatExtentInterface;
    extent->params = *params;
    extent->directory = directory;
    extent->cipher = cipher != nullptr ? CryptoSector_CipherCtxGrab(cipher) : nullptr;
    DiskLibError error =
        ParseLine(text, directory, params->openFlags, &extent->path, &extent->offset);
    if (!DiskLibOk(error)) {
        return error;
    }
    if ((params->openFlags & OPEN_NOIO) != 0 && HostDisk_IsDisk(extent->path.c_str())) {
        Log("DISKLIB-FLAT  : Open: OPEN_NOIO specified for existing block device. Not opening "
            "extent.\n");
        extent->sizeInBytes = params->size * DISKLIB_SECTOR_SIZE;
        *result = extent.release();
        return DISKLIB_SUCCESS;
    }
    error = OpenObject(extent.get());
    if (DiskLibOk(error)) {
        error = SettleSize(extent.get());
        if (!DiskLibOk(error)) {
            ObjLib_Close(&extent->handle);
        }
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    extent->Opened();
    *result = extent.release();
    return DISKLIB_SUCCESS;
}

DiskLibError Close(Extent* base) {
    const std::unique_ptr<FlatExtent> extent(Flat(base));
    if (extent->handle == 0) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_Close(&extent->handle);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-FLAT  :%s: Failed to close \"%s\": %s\n", __func__, extent->path.c_str(),
            ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// --- Reading and writing

uint64_t OffsetOf(const FlatExtent* extent, uint64_t sector) {
    return (extent->offset + sector) * DISKLIB_SECTOR_SIZE;
}

DiskLibError DoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    const FlatExtent* extent = Flat(base);
    if (!IOV_HasData(piece)) {
        DiskLibPointAtZeros(piece);
    }
    // The cipher goes by the sector of the disk, so that the data may lie anywhere in the file.
    ExtentServe(*extent, extent->cipher, extent->params.startSector + piece->startSector, piece,
                OffsetOf(extent, piece->startSector), request.record);
    return DISKLIB_ASYNC;
}

[[gnu::hot]] ExtentDirect Direct(Extent* base, const IOVector* vector, const ExtentAnswer* answer) {
    const FlatExtent* extent = Flat(base);
    const ExtentIO io = {
        extent->cipher,   vector->startSector,
        vector->entries,  vector->numEntries,
        !vector->read,    OffsetOf(extent, vector->startSector - extent->params.startSector),
        vector->numBytes,
    };
    return IOV_HasData(vector) && extent->TransferDirectly(io, answer)
               ? extent->FinishDirectly(answer, false)
               : ExtentDirect::No;
}

DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    if (request.copy != nullptr) {
        return DiskLinkExtentRWvToChain(extent, request, piece, EXTENT_RUN_HELD);
    }
    DoRWv(extent, request, piece);
    IOV_Free(piece);
    return DISKLIB_ASYNC;
}

bool Wait(Extent* extent) {
    return Flat(extent)->handle != 0 && ObjLib_Wait(Flat(extent)->handle, 0, 0) != 0;
}

DiskLibError SetPerformanceHint(Extent* extent, uint32_t hint) {
    constexpr uint32_t asynchronous = 2;
    constexpr uint32_t synchronous = 3;
    if (Flat(extent)->handle != 0 && (hint == asynchronous || hint == synchronous)) {
        ObjLib_ForceSyncMode(Flat(extent)->handle, hint == synchronous);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SyncData(Extent* extent) {
    return Flat(extent)->handle != 0 ? DiskLib_MakeErrorFromObj(ObjLib_Sync(Flat(extent)->handle))
                                     : DISKLIB_SUCCESS;
}

// --- Descriptions

char* GetExtentLine(Extent* base) {
    const FlatExtent* extent = Flat(base);
    return UtilSafeStrdup0((FlatNameForLine(extent->path.c_str(), extent->directory.c_str()) + ' ' +
                            std::to_string(extent->offset))
                               .c_str());
}

DiskLibError WriteDescriptorLine(const DiskLibExtentCreateParam* param, const char* directory,
                                 char** line) {
    const char* name = param->backingName != nullptr ? param->backingName : param->backingFile;
    *line = UtilSafeStrdup0(("FLAT " + FlatNameForLine(name, directory) + ' ' +
                             std::to_string(param->flat.backingFileOffset) + '\n')
                                .c_str());
    return DISKLIB_SUCCESS;
}

DiskLibError GetInfo(Extent* base, ExtentInfo** result) {
    const FlatExtent* extent = Flat(base);
    ObjExtParams* objParams = nullptr;
    const ObjLibError error = ObjLib_GetExtParams(extent->path.c_str(), 0, &objParams);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    auto* info = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    info->fileName = UtilSafeStrdup0(extent->path.c_str());
    info->capacity = extent->params.size;
    info->type = EXTENT_FLAT;
    info->objParams = objParams;
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError SetInfo(Extent* extent, const ExtentInfo* info) {
    if (info->fileName != nullptr) {
        Flat(extent)->path = info->fileName;
    }
    if (info->descriptorPath != nullptr) {
        Flat(extent)->directory = ExtentDirectoryOf(info->descriptorPath);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GetSize(Extent* extent, uint32_t, DiskLibSizeInfo* size) {
    std::fill_n(size->sizes, 3, Flat(extent)->sizeInBytes);
    return DISKLIB_SUCCESS;
}

DiskLibError GetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    *used = {UtilSafeStrdup0(Flat(extent)->path.c_str()), Flat(extent)->sizeInBytes};
    return DISKLIB_SUCCESS;
}

DiskLibError IsCreateParamValid(const DiskLibExtentCreateParam* param) {
    return param->flat.allocateType == DISKLIB_ALLOCATE_ZEROED && !param->create ? DISKLIB_INVAL
                                                                                 : DISKLIB_SUCCESS;
}

DiskLibError CreateSpaceRequired(const DiskLibExtentCreateParam* param, DiskLibSpaceReqList** list,
                                 bool* supported) {
    *supported = true;
    if (param->backingFile == nullptr || HostDisk_IsDisk(param->backingFile)) {
        return DISKLIB_SUCCESS;
    }
    const uint64_t end = param->flat.backingFileOffset + param->length;
    uint64_t sectors = 1;
    const DiskLibAllocateType type = param->flat.allocateType;
    if (type == DISKLIB_ALLOCATE_ZEROED || type == DISKLIB_ALLOCATE_SCRUBBED ||
        type == DISKLIB_ALLOCATE_EAGER_ZEROED) {
        const int64_t size = param->create ? 0 : File_GetSizeByPath(param->backingFile);
        const uint64_t present = std::max<int64_t>(size, 0) / DISKLIB_SECTOR_SIZE;
        sectors = end > present ? end - present : 0;
    }
    DiskLibInternal_AddToSpaceReqList(list, param->backingFile, sectors);
    *supported = DiskLibSupportsSize(param->backingFile, end * DISKLIB_SECTOR_SIZE, param->create);
    return DISKLIB_SUCCESS;
}

}  // namespace

std::string FlatNameForLine(const char* path, const char* directory) {
    const std::string name = ExtentNameInLine(path, directory);
    if (name.find_first_of("\r\n") == std::string::npos) {
        return '"' + name + '"';
    }
    int32_t table[256] = {};
    for (const char c : {'\t', '\r', '\n', ' ', '"', escapeCharacter}) {
        table[static_cast<uint8_t>(c)] = 1;
    }
    const Owned<char> escaped(
        Escape_Do(escapeCharacter, table, name.c_str(), name.size(), nullptr));
    return escaped.get();
}

const ExtentInterface flatExtentInterface = {
    .name = "flat",
    .Open = Open,
    .Close = Close,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .Direct = Direct,
    .IsCreateParamValid = IsCreateParamValid,
    .CreateSpaceRequired = CreateSpaceRequired,
    .Create = FlatCommonExtentCreate,
    .WriteDescriptorLine = WriteDescriptorLine,
    .GetExtentLine = GetExtentLine,
    .GetInfo = GetInfo,
    .SetInfo = SetInfo,
    .Wait = Wait,
    .SetPerformanceHint = SetPerformanceHint,
    .SyncData = SyncData,
    .WriteBehind =
        [](const Extent* extent) { ExtentWriteBehind(*static_cast<const FlatExtent*>(extent)); },
    .GetSize = GetSize,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
    .GetObjHandle =
        [](const Extent* extent) { return static_cast<const FlatExtent*>(extent)->handle; },
};
