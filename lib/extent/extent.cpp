// The types of extents that this library opens.
#include "extent/extentInt.h"

#include <cstdlib>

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
