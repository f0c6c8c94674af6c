// Runs of sectors without storage: they read as zeros, and what is written to them is dropped.
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/iov.h"
#include "base/util.h"
#include "disk/diskLinkInt.h"
#include "extent/extentInterfacesInt.h"
#include "object/objLib.h"

namespace {

// Serves sectors that have no storage: DoRWv fills reads with zeros, logs and drops writes, and
// reports both as complete through the request's record. Open makes the object and, if its text
// holds a quoted name, keeps both the whole line and the name. GetExtentLine and GetInfo give
// these out as copies, and SetInfo changes the name in both places, so that the two stay in step.
// Close frees the object.
struct ZeroExtent : Extent {
    // Of an extent that this one stands in for: its line, and the name in it.
    std::string line;
    // What stands between the first and the last quote of the line; SetInfo counts on its length
    // to find the old name there. Empty when the line is.
    std::string backingFile;
};

DiskLibError Open(const ExtentOpenParams* params, const char* text, const char*,
                  CryptoSectorCipherCtx*, Extent** result) {
    auto* extent = new ZeroExtent();
    extent->interface = &zeroExtentInterface;
    extent->params = *params;
    // No text, no quote and a single quote all give equal pointers, and then nothing is kept. From
    // 'ZERO "a.bin"' the name is a.bin.
    const char* first = text != nullptr ? strchr(text, '"') : nullptr;
    const char* last = text != nullptr ? strrchr(text, '"') : nullptr;
    if (first != last) {
        extent->line = text;
        extent->backingFile.assign(first + 1, last);
        Log("DISKLIB-ZERO  :%s:  backingFile='%s'\n", __func__, extent->backingFile.c_str());
    }
    *result = extent;
    return DISKLIB_SUCCESS;
}

DiskLibError Close(Extent* extent) {
    delete static_cast<ZeroExtent*>(extent);
    return DISKLIB_SUCCESS;
}

DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return DiskLinkExtentRWvToChain(extent, request, piece, EXTENT_RUN_HELD);
}

DiskLibError DoRWv(Extent*, const DiskRequest& request, IOVector* piece) {
    // The return value only says that the result comes through the record, so the record has to be
    // updated for writes too, with the full number of bytes.
    if (piece->read) {
        IOV_Zero(piece);
    } else {
        Log("DISKLIB-ZERO  : Writing to Zero extent!\n");
    }
    DiskLinkCompletionRecordUpdate(request.record, piece->numBytes, DISKLIB_SUCCESS);
    return DISKLIB_ASYNC;
}

DiskLibError Create(DiskLibExtentCreateParam*, CryptoSectorCipherCtx*, uint64_t,
                    DiskLibProgressRecord*) {
    return DISKLIB_SUCCESS;  // it has no storage
}

DiskLibError WriteDescriptorLine(const DiskLibExtentCreateParam*, const char*, char** line) {
    *line = UtilSafeStrdup0("ZERO\n");
    return DISKLIB_SUCCESS;
}

char* GetExtentLine(Extent* extent) {
    return UtilSafeStrdup0(static_cast<ZeroExtent*>(extent)->line.c_str());
}

DiskLibError SetInfo(Extent* base, const ExtentInfo* info) {
    auto* extent = static_cast<ZeroExtent*>(base);
    // Without a line there is no name to change, and the call succeeds without effect.
    if (info->fileName != nullptr && !extent->line.empty() &&
        extent->backingFile != info->fileName) {
        // This needs the old name's length, so it comes before the assignment below. With old as
        // the name, 'ZERO "old"' and newer give 'ZERO "newer"': three characters after the first
        // quote are replaced.
        extent->line.replace(extent->line.find('"') + 1, extent->backingFile.size(),
                             info->fileName);
        extent->backingFile = info->fileName;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError GetInfo(Extent* extent, ExtentInfo** result) {
    const std::string& name = static_cast<ZeroExtent*>(extent)->backingFile;
    auto* info = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    info->fileName = UtilSafeStrdup0(name.c_str());
    info->type = EXTENT_ZERO;
    info->objParams = static_cast<ObjExtParams*>(UtilSafeCalloc0(1, sizeof(ObjExtParams)));
    // Without a name, or when the type can't be found out, the object counts as a file, so this
    // doesn't make the call fail.
    if (name.empty() ||
        ObjLib_GetObjType(name.c_str(), &info->objParams->objType) != OBJLIB_SUCCESS) {
        info->objParams->objType = OBJ_TYPE_FILE;
    }
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError GetSpaceUsedInfo(Extent*, ExtentSpaceUsed* used) {
    *used = {};
    return DISKLIB_SUCCESS;
}

}  // namespace

const ExtentInterface zeroExtentInterface = {
    .name = "Zero",
    .Open = Open,
    .Close = Close,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .Create = Create,
    .WriteDescriptorLine = WriteDescriptorLine,
    .GetExtentLine = GetExtentLine,
    .GetInfo = GetInfo,
    .SetInfo = SetInfo,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
};
