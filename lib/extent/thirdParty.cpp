// Images of backup programs. The library knows their lines but has no reader for them: such disks
// fail to open with an error that says so.
#include <cstring>

#include "base/codeSet.h"
#include "base/owned.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibInt.h"
#include "disk/extentInt.h"
#include "extent/extentInterfacesInt.h"
#include "io/fileIO.h"

namespace {

#define IMAGE(name, text) "@&!*@*@(msg.v2iutil." #name ")" text
constexpr const char* messages[] = {
    IMAGE(SUCCESS, "The operation completed successfully"),
    IMAGE(NOT_IMPLEMENTED, "This functionality is not implemented"),
    IMAGE(NOT_INITIALIZED, "The library is not initialized"),
    IMAGE(DLL_LOAD_FAILED, "A required DLL could not be loaded"),
    IMAGE(OUT_OF_MEMORY, "Could not allocate memory"),
    IMAGE(API_NOT_FOUND, "A required API was not found"),
    IMAGE(INVALID_INPUT, "Invalid input"),
    IMAGE(MULTIPLE_DISKS, "The source computer has more than one disk"),
    IMAGE(LAYOUT_CREATION, "Unable to create disk partition layout"),
    IMAGE(CHARSET, "A character set specific error occurred"),
    IMAGE(NO_WRITE, "Cannot write to the third-party image"),
    IMAGE(SYSTEM, "A system call failed:"),
    IMAGE(V2ILIB, "A library function call on the third-party extent failed:"),
    IMAGE(DLL_VERSION_ERROR, "Could not determine DLL version"),
};

enum ThirdPartyCode : uint32_t {  // of the messages
    THIRDPARTY_NOT_IMPLEMENTED = 1,
    THIRDPARTY_CHARSET = 9,
    THIRDPARTY_NO_WRITE = 10,
};

DiskLibError ThirdPartyError(ThirdPartyCode code) {
    return DISKLIB_THIRDPARTY | code << 8;
}

// The password follows the file's name on a line of its own. Nothing of it stays in memory.
DiskLibError Open(const ExtentOpenParams* params, const char* text, const char*,
                  CryptoSectorCipherCtx*, Extent**) {
    if ((DiskLibFlagsToObjFlags(params->openFlags) & FILEIO_OPEN_ACCESS_WRITE) != 0) {
        return ThirdPartyError(THIRDPARTY_NO_WRITE);
    }
    const char* lineEnd = strrchr(text, '\n');
    if (lineEnd == nullptr) {
        return ThirdPartyError(THIRDPARTY_NOT_IMPLEMENTED);
    }
    char* password = const_cast<char*>(lineEnd + 1);
    const bool valid = CodeSet_Validate(password, strlen(password), "UTF-8");
    explicit_bzero(password, strlen(password));
    return ThirdPartyError(valid ? THIRDPARTY_NOT_IMPLEMENTED : THIRDPARTY_CHARSET);
}

}  // namespace

const char* ThirdPartyErrorToMsgString(uint32_t error) {
    return error < std::size(messages) ? messages[error] : "invalid V2IErr";
}

const ExtentInterface thirdPartyExtentInterface = {
    .name = "v2i",
    .Open = Open,
};
