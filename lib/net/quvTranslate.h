// What the errors of other layers are called in the automation interface.
//
// Every function answers for every number: what it doesn't know is QUV_E_FAIL, unless it says
// otherwise. Those of the disk library are translated by disk/quvTranslateDisk.h.
#pragma once

#include <cstdint>

#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "net/quvError.h"

extern "C" {

QuvError Quv_TranslateFileioError(FileIOResult result);
QuvError Quv_TranslateAioError(AIOMgrError error);
// An errno. Both are the same; each call logs what it made of it.
QuvError Quv_TranslateErrno(int errorNumber);
QuvError Quv_TranslateSystemError(int errorNumber);
QuvError Quv_TranslateNbdError(uint32_t error);  // an NBDError
QuvError Quv_TranslateCryptoError(int error);    // a CryptoError

// Codes of a virtual machine's services. Those of connecting that aren't known are
// QUV_E_CANNOT_CONNECT_TO_VM, those of the state database QUV_E_VMSTORE.
QuvError Quv_TranslateConnectError(int error);
QuvError Quv_TranslateVmStoreError(int error);
QuvError Quv_TranslateVmStoreErrorString(const char* text);
QuvError Quv_TranslateSharedFolderError(int status);
QuvError Quv_TranslateGuestRegistryError(int error);

// Recognises the English text of a message that was posted to the user. FALSE, with nothing
// changed, when it can't. `fileName` may be NULL; it is only set when the message names a file.
bool Quv_TranslateMsgPostError(const char* text, QuvError* error, char** fileName);
// The name between the first two single quotes, now the caller's. Without one `fileName` keeps its
// value, and that is no error.
QuvError Quv_GetFileNameFromMsgPostError(const char* text, char** fileName);
}
