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

constexpr uint32_t notImplemented = 1;
constexpr uint32_t badCharacters = 9;
constexpr uint32_t noWriting = 10;

DiskLibError ThirdPartyError(uint32_t code) {
    return DISKLIB_THIRDPARTY | code << 8;
}

// The password follows the file's name on a line of its own. Nothing of it stays in memory.
DiskLibError Open(const ExtentOpenParams* params, const char* text, const char*,
                  CryptoSectorCipherCtx*, Extent**) {
    if ((DiskLibFlagsToObjFlags(params->openFlags) & FILEIO_OPEN_ACCESS_WRITE) != 0) {
        return ThirdPartyError(noWriting);
    }
    const char* lineEnd = strrchr(text, '\n');
    if (lineEnd == nullptr) {
        return ThirdPartyError(notImplemented);
    }
    char* password = const_cast<char*>(lineEnd + 1);
    const bool valid = CodeSet_Validate(password, strlen(password), "UTF-8");
    explicit_bzero(password, strlen(password));
    return ThirdPartyError(valid ? notImplemented : badCharacters);
}

}  // namespace

const ExtentInterface thirdPartyExtentInterface = {
    .name = "v2i",
    .Open = Open,
};
