// Reading text files line by line.
#pragma once

#include <cstddef>
#include <cstdio>

enum StdIOStatus {
    StdIO_Error = 0,  // errno tells why
    StdIO_EOF = 1,
    StdIO_Success = 2,
};

extern "C" {

// The next line, without its end ("\n", "\r" or "\r\n"), as a new text; NULL unless it succeeds. It
// may hold NUL bytes: its length goes to `length`, which may be NULL. A line of `maximum` bytes or
// more fails with E2BIG; 0 means no limit.
StdIOStatus StdIO_ReadNextLine(FILE* stream, char** line, size_t maximum, size_t* length);
}
