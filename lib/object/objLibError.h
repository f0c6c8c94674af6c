// Results of the object layer: a type in the low byte, and from bit 16 on a code within that type.
#pragma once

#include <cstdint>

typedef uint64_t ObjLibError;

constexpr ObjLibError OBJLIB_SUCCESS = 0;
constexpr ObjLibError OBJLIB_AIOMGR = 1;  // the code is an I/O manager's error
constexpr ObjLibError OBJLIB_FILEIO = 2;  // the code is a FileIOResult
constexpr ObjLibError OBJLIB_ENCFILE = 3;
constexpr ObjLibError OBJLIB_ERRNO = 4;
constexpr ObjLibError OBJLIB_READ_EOF = 5;
constexpr ObjLibError OBJLIB_WRITE_EOF = 6;
constexpr ObjLibError OBJLIB_READ_ONLY = 7;
constexpr ObjLibError OBJLIB_INVALID_OBJID = 8;
constexpr ObjLibError OBJLIB_INVALID = 9;  // a bad argument
constexpr ObjLibError OBJLIB_INVALID_BACKEND = 10;
constexpr ObjLibError OBJLIB_UNSUPPORTED = 11;
constexpr ObjLibError OBJLIB_UNSUPPORTED_VERSION = 12;
constexpr ObjLibError OBJLIB_NOT_INITED = 13;
constexpr ObjLibError OBJLIB_CANCELLED = 14;
constexpr ObjLibError OBJLIB_PENDING = 15;  // the completion has it, or will
constexpr ObjLibError OBJLIB_PLOX = 17;
constexpr ObjLibError OBJLIB_BREL = 18;
constexpr ObjLibError OBJLIB_RERO = 19;
constexpr ObjLibError OBJLIB_ENCOBJ = 20;
constexpr ObjLibError OBJLIB_TOO_MANY_SNAPSHOTS = 21;
constexpr ObjLibError OBJLIB_INCOMPATIBLE = 22;
constexpr ObjLibError OBJLIB_INVALID_POLICY = 23;
constexpr ObjLibError OBJLIB_MANAGED = 24;
constexpr ObjLibError OBJLIB_UNKNOWN = 25;
constexpr ObjLibError OBJLIB_DYNAMIC = 26;  // stands for the types from 30 on
constexpr ObjLibError OBJLIB_INVALID_DEVICE = 27;
constexpr ObjLibError OBJLIB_NO_PERMISSION = 28;
constexpr ObjLibError OBJLIB_FIRST_DYNAMIC = 30;  // back ends without a type of their own

constexpr ObjLibError ObjLib_MakeError(ObjLibError type, uint64_t code) {
    return code << 16 | type;
}
constexpr uint64_t ObjLib_ErrorCode(ObjLibError error) {
    return error >> 16;
}

// Queued on an I/O manager: the result arrives through the completion.
constexpr ObjLibError OBJLIB_QUEUED = ObjLib_MakeError(OBJLIB_AIOMGR, 1);
