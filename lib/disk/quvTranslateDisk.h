// What the errors of the disk library, of key safes and of snapshots are called in the automation
// interface. Every function answers for every number.
#pragma once

#include <cstdint>

#include "disk/diskLibError.h"
#include "net/quvError.h"
#include "object/keySafeError.h"

extern "C" {

QuvError Quv_TranslateDiskLibError(DiskLibError error);
QuvError Quv_TranslateKeySafeError(KeySafeError error);
// A code of the converter that reads images of other programs.
QuvError Quv_TranslateV2IError(int error);
// An error of a virtual machine's snapshots. `subError` is a FileIOResult for error 3 and a
// DiskLibError for error 5.
QuvError Quv_TranslateSnapshotError(int error, int subError);
}
