// The types of extents that this library opens.
#include "disk/extentInt.h"

#include <cstdlib>
#include <cstring>

#include "base/owned.h"
#include "io/file.h"
#include "io/filePath.h"
#include "object/objLib.h"

const ExtentInterface* ExtentGetInterface(ExtentType type) {
    switch (type) {
        case EXTENT_SPARSE:
            return &sparseExtentInterface;
        case EXTENT_FLAT:
            return &flatExtentInterface;
        case EXTENT_ZERO:
            return &zeroExtentInterface;
        default:
            return nullptr;
    }
}

void ExtentInfoFree(ExtentInfo* info) {
    if (info == nullptr) {
        return;
    }
    free(info->fileName);
    free(info->deviceInfo);
    free(info->deviceID);
    if (info->objParams != nullptr) {
        ObjLib_FreeExtParams(&info->objParams);
    }
    free(info);
}

std::string ExtentDirectoryOf(const char* descriptorPath) {
    char* text = nullptr;
    File_GetPathName(descriptorPath, &text, nullptr);
    const Owned<char> folder(text);
    if (*folder != '\0') {
        return folder.get();
    }
    return File_IsFullPath(descriptorPath) ? "/." : ".";
}

std::string ExtentNameInLine(const char* path, const char* directory) {
    char* folderText = nullptr;
    char* baseText = nullptr;
    File_GetPathName(path, &folderText, &baseText);
    const Owned<char> folder(folderText);
    const Owned<char> base(baseText);
    if (strcmp(folder.get(), directory) == 0) {
        return base.get();
    }
    // Elsewhere, and a line's relative names start from the descriptor.
    const Owned<char> full(!File_IsFullPath(path) && ObjLib_IsFile(path) ? File_FullPath(path)
                                                                         : nullptr);
    return full != nullptr ? full.get() : path;
}
