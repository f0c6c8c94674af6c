// What the modules that deal with open files share.
#pragma once

#include "io/fileIO.h"

// The result for a failure with this errno value; FILEIO_ERROR for most.
FileIOResult FileIOErrno2Result(int errorNumber);
