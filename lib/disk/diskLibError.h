// The results of the disk library.
//
// The low byte is the code; a call succeeded exactly when it is 0. What the upper 24 bits say
// depends on the code: for DISKLIB_OBJLIB the object layer's error, for DISKLIB_SYSTEM the errno in
// the upper half, and so on. Make results with DiskLib_MakeError, which knows these forms and turns
// what several layers call by different names (a missing file, a locked one) into one code.
#pragma once

#include <cstdint>

typedef uint32_t DiskLibError;

constexpr DiskLibError DISKLIB_SUCCESS = 0;
constexpr DiskLibError DISKLIB_INVAL = 1;
constexpr DiskLibError DISKLIB_NOINIT = 2;
constexpr DiskLibError DISKLIB_ASYNC = 3;  // taken; the outcome goes to a completion function
constexpr DiskLibError DISKLIB_NOIO = 4;
constexpr DiskLibError DISKLIB_PARTIALCHAIN = 5;
constexpr DiskLibError DISKLIB_RDONLY = 6;
constexpr DiskLibError DISKLIB_IOMGR = 7;
constexpr DiskLibError DISKLIB_FILEIO = 8;
constexpr DiskLibError DISKLIB_SYSTEM = 9;
constexpr DiskLibError DISKLIB_CRYPTO = 10;
constexpr DiskLibError DISKLIB_KEYSAFE = 11;
constexpr DiskLibError DISKLIB_TOOBIGFORFS = 12;
constexpr DiskLibError DISKLIB_NOSPACE = 13;
constexpr DiskLibError DISKLIB_NEEDSREPAIR = 14;
constexpr DiskLibError DISKLIB_INVALIDDISK = 15;
constexpr DiskLibError DISKLIB_PERMISSIONS = 16;
constexpr DiskLibError DISKLIB_OUTOFRANGE = 17;
constexpr DiskLibError DISKLIB_CID_MISMATCH = 18;
constexpr DiskLibError DISKLIB_CANTSHRINK = 19;
constexpr DiskLibError DISKLIB_INVALIDDEVICE = 20;
constexpr DiskLibError DISKLIB_PARTMISMATCH = 21;
constexpr DiskLibError DISKLIB_UNSUPPORTEDDISKVERSION = 22;
constexpr DiskLibError DISKLIB_OPENPARENT = 23;
constexpr DiskLibError DISKLIB_NOTSUPPORTED = 24;
constexpr DiskLibError DISKLIB_FILENOTFOUND = 25;
constexpr DiskLibError DISKLIB_NEEDKEY = 26;
constexpr DiskLibError DISKLIB_NOKEYOVERRIDE = 27;
constexpr DiskLibError DISKLIB_NOTENCRYPTED = 28;
constexpr DiskLibError DISKLIB_NOKEY = 29;
constexpr DiskLibError DISKLIB_INVALIDPARTITIONTABLE = 30;
constexpr DiskLibError DISKLIB_NOTNORMAL = 31;
constexpr DiskLibError DISKLIB_NOTENCDESC = 32;
constexpr DiskLibError DISKLIB_CANCELLED = 33;
constexpr DiskLibError DISKLIB_NBD = 34;
constexpr DiskLibError DISKLIB_NOTGARN = 35;
constexpr DiskLibError DISKLIB_BLKLSTDEPRECATED = 36;
constexpr DiskLibError DISKLIB_RAWTOOBIG = 37;
constexpr DiskLibError DISKLIB_FILENOPERMISSION = 38;
constexpr DiskLibError DISKLIB_FILEEXISTS = 39;
constexpr DiskLibError DISKLIB_TOOMANYOPENFILES = 40;
constexpr DiskLibError DISKLIB_TOOMANYREDO = 41;
constexpr DiskLibError DISKLIB_RAWTOOSMALL = 42;
constexpr DiskLibError DISKLIB_INVALIDCHAIN = 43;
constexpr DiskLibError DISKLIB_THIRDPARTY = 44;
constexpr DiskLibError DISKLIB_NAMETOOLONG = 45;
constexpr DiskLibError DISKLIB_CMPRDONLY = 46;
constexpr DiskLibError DISKLIB_CANTCMP = 47;
constexpr DiskLibError DISKLIB_CMPUNSUP = 48;
constexpr DiskLibError DISKLIB_INVALIDMULTIWRITER = 49;
constexpr DiskLibError DISKLIB_GENFILE = 50;
constexpr DiskLibError DISKLIB_INVCHILDGEN = 51;
constexpr DiskLibError DISKLIB_INVGENATTACH = 52;
constexpr DiskLibError DISKLIB_INVGENCREATE = 53;
constexpr DiskLibError DISKLIB_INVGENCREATEOPENCHAIN = 54;
constexpr DiskLibError DISKLIB_UPDATEGEN = 55;
constexpr DiskLibError DISKLIB_ZLIB = 56;
constexpr DiskLibError DISKLIB_UNSUPPORTEDFEATURE = 57;
constexpr DiskLibError DISKLIB_NOPERMISSION = 58;
constexpr DiskLibError DISKLIB_MARKEDASNODELETE = 59;
constexpr DiskLibError DISKLIB_CHANGETRACK = 60;
constexpr DiskLibError DISKLIB_ENCODING = 61;
constexpr DiskLibError DISKLIB_PLUGIN = 62;
constexpr DiskLibError DISKLIB_NODEVICE = 63;
constexpr DiskLibError DISKLIB_UNSUPPORTEDDEVICE = 64;
constexpr DiskLibError DISKLIB_FALLBACK = 65;
constexpr DiskLibError DISKLIB_DIGEST = 66;
constexpr DiskLibError DISKLIB_CAPACITY_MISMATCH = 67;
constexpr DiskLibError DISKLIB_PARENT_NOTALLOWED = 68;
constexpr DiskLibError DISKLIB_ATTACH_ROOTLINK = 69;
constexpr DiskLibError DISKLIB_OPENRDONLY = 70;
constexpr DiskLibError DISKLIB_BUSY = 71;
constexpr DiskLibError DISKLIB_SNAPSHOT = 72;
constexpr DiskLibError DISKLIB_RAWDISKINUSE = 73;
constexpr DiskLibError DISKLIB_WRONLY = 74;
constexpr DiskLibError DISKLIB_OBJLIB = 75;
constexpr DiskLibError DISKLIB_OBJ_HOSTEDIO_REQUIRED = 76;
constexpr DiskLibError DISKLIB_INVALID_POLICY = 77;
constexpr DiskLibError DISKLIB_FILTLIB = 78;
constexpr DiskLibError DISKLIB_DIRTY = 79;
constexpr DiskLibError DISKLIB_X_FS = 80;

// DISKLIB_FILEIO with FILEIO_LOCK_FAILED: somebody else has the disk.
constexpr DiskLibError DISKLIB_LOCKED = 0x4008;

constexpr uint32_t DiskLibErrorCode(DiskLibError error) {
    return error & 0xFF;
}
// Whether a call succeeded. DISKLIB_ASYNC is neither: compare with it first where it can occur.
constexpr bool DiskLibOk(DiskLibError error) {
    return DiskLibErrorCode(error) == DISKLIB_SUCCESS;
}

extern "C" {

DiskLibError DiskLib_MakeError(uint32_t code, uint64_t subError);
DiskLibError DiskLib_MakeErrorFromSystem(uint32_t systemError);   // an errno
DiskLibError DiskLib_MakeErrorFromFileIO(uint32_t result);        // a FileIOResult; reads errno too
DiskLibError DiskLib_MakeErrorFromAIOMgr(uint64_t error);         // an AIOMgrError
DiskLibError DiskLib_MakeErrorFromObj(uint64_t error);            // an ObjLibError
DiskLibError DiskLib_MakeErrorFromFiltLib(uint32_t status);       // a DulseStatus
DiskLibError DiskLib_MakeErrorFromChangeTracker(uint32_t error);  // a ChangeTrackerError
DiskLibError DiskLib_MakeErrorFromPlugin(uint64_t error);         // an automation error code
DiskLibError DiskLib_MakeErrorFromNBD(uint32_t error);            // an NBDError

// Texts live as long as the process. The first is localisable: marker, message id and text.
const char* DiskLib_Err2MsgString(DiskLibError error);
const char* DiskLib_Err2String(DiskLibError error);
const char* DiskLib_Err2Name(DiskLibError error);
}
