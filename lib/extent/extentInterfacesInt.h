// The tables of this room.
#pragma once

#include "disk/extentInt.h"

extern const ExtentInterface sparseExtentInterface;
extern const ExtentInterface flatExtentInterface;
extern const ExtentInterface zeroExtentInterface;
extern const ExtentInterface vhdxExtentInterface;
extern const ExtentInterface vpcFlatExtentInterface;
extern const ExtentInterface vpcSparseExtentInterface;
extern const ExtentInterface parallelsSparseExtentInterface;
extern const ExtentInterface thirdPartyExtentInterface;
const char* ThirdPartyErrorToMsgString(uint32_t error);  // of a DISKLIB_THIRDPARTY
extern const ExtentInterface nbdExtentInterface;
extern const ExtentInterface pluginExtentInterface;
