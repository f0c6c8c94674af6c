/*
 * Recognizes the names of network disks and turns NBD error numbers into texts, but opens nothing:
 * the interface at the end has only a name and an Open that reports "not implemented". Its other
 * members stay zero. Both text functions draw on one table, the second by cutting the message id
 * off what the first returns.
 */
#include "extent/nbd.h"

#include <cstring>
#include <iterator>

#include "disk/diskLibInt.h"
#include "disk/extentInt.h"
#include "extent/extentInterfacesInt.h"
#include "system/msgId.h"

namespace {

#define NBD_TEXT(name) "@&!*@*@(msg.nbd." name ")" name
// The position is the error number, so the order must not change: NBD_ERR_NOT_IMPLEMENTED is 18
// and picks the nineteenth entry. Numbers from 22 on get the fallback text.
constexpr const char* texts[] = {
    NBD_TEXT("NBD_ERR_SUCCESS"),
    NBD_TEXT("NBD_ERR_GENERIC"),
    NBD_TEXT("NBD_ERR_INVALID_INPUT"),
    NBD_TEXT("NBD_ERR_INSUFFICIENT_RESOURCES"),
    NBD_TEXT("NBD_ERR_SYSTEM_CALL"),
    NBD_TEXT("NBD_ERR_MALFORMED_NAME"),
    NBD_TEXT("NBD_ERR_HANDSHAKE"),
    NBD_TEXT("NBD_ERR_SOCKET_CREATION"),
    NBD_TEXT("NBD_ERR_HOSTNAME_LOOKUP"),
    NBD_TEXT("NBD_ERR_NETWORK_CONNECT"),
    NBD_TEXT("NBD_ERR_SOCKET_IO"),
    NBD_TEXT("NBD_ERR_DEVICE_SERVER"),
    NBD_TEXT("NBD_ERR_LOST_CONNECTION"),
    NBD_TEXT("NBD_ERR_HASHFILE_VOLUME"),
    NBD_TEXT("NBD_ERR_HASHFILE_CREATION"),
    NBD_TEXT("NBD_ERR_HASHFILE_INIT"),
    NBD_TEXT("NBD_ERR_HASHFILE_IO"),
    NBD_TEXT("NBD_ERR_WRITE_FAILED"),
    NBD_TEXT("NBD_ERR_NOT_IMPLEMENTED"),
    NBD_TEXT("NBD_ERR_DISKLIB"),
    NBD_TEXT("NBD_ERR_ASYNC"),
    NBD_TEXT("NBD_ERR_SERVER_SHUTDOWN"),
};
#undef NBD_TEXT

DiskLibError Open(const ExtentOpenParams*, const char*, const char*, CryptoSectorCipherCtx*,
                  Extent**) {
    return DiskLib_MakeErrorFromNBD(NBD_ERR_NOT_IMPLEMENTED);
}

}  // namespace

// The colon must come after the first "@": "disk@server:902" matches, "a:b@c" doesn't.
bool NbdExtentIsNbdExtent(const char* name) {
    const char* at = strchr(name, '@');
    return at != nullptr && strchr(at, ':') != nullptr;
}

const char* NBD_Err2MsgString(NBDError error) {
    return error < std::size(texts) ? texts[error]
                                    : "@&!*@*@(msg.nbd.invalid)invalid NBD error code";
}

const char* NBD_Err2String(NBDError error) {
    return SplitMsgId(NBD_Err2MsgString(error)).english;
}

const ExtentInterface nbdExtentInterface = {
    .name = "nbd",
    .Open = Open,
};
