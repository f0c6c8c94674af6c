/*
 * Finds the name and message of an error code by a linear search through a table. The row's index
 * also selects the slot that caches its translated text. Slots are filled without a lock and never
 * change afterwards, so returned pointers stay valid.
 */
#include "net/quvError.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "base/owned.h"
#include "system/msg.h"

namespace {

struct Row {
    QuvError code;
    const char* name;
    const char* message;
};

#define ROW(name, code, text) {code, #name, "@&!*@*@(msg.kilneryErrMsgId." #name ")" text},
constexpr Row rows[] = {QUV_ERROR_LIST(ROW)};
// A row added after QUV_E_FAIL would change what Find reports for unknown codes.
static_assert(std::rbegin(rows)->code == QUV_E_FAIL);

// By row, in the user's language, made when they are first asked for.
constinit std::atomic<const char*> localTexts[std::size(rows)] = {};

const Row& Find(QuvError error) {
    const Row* last = std::end(rows) - 1;  // stands for all that aren't found
    // The mask turns 0x10004 into 4, which finds QUV_E_FILE_NOT_FOUND.
    return *std::find_if(rows, last, [=](const Row& row) { return row.code == (error & 0xFFFF); });
}

}  // namespace

const char* Quv_GetErrorText(QuvError error, const char*) {
    const Row& row = Find(error);
    std::atomic<const char*>& slot = localTexts[&row - rows];
    const char* text = slot;
    if (text == nullptr) {
        Owned<char> made(Msg_GetStringSafe(row.message));
        // If another thread was first, the exchange fails and loads that thread's pointer into
        // `text`, and `made` frees the duplicate.
        if (slot.compare_exchange_strong(text, made.get())) {
            text = made.release();
        }
    }
    return text;
}

const char* Quv_GetErrorMsg(QuvError error) {
    return Find(error).message;
}

const char* Quv_GetErrorName(QuvError error) {
    return Find(error).name;
}

bool Quv_CheckForFileError(QuvError error) {
    // Unlike in Find, nothing is masked, so 0x10004 gives false.
    switch (error) {
        case QUV_E_FILE_NOT_FOUND:
        case QUV_E_FILE_ERROR:
        case QUV_E_FILE_READ_ONLY:
        case QUV_E_FILE_ALREADY_EXISTS:
        case QUV_E_FILE_ACCESS_ERROR:
        case QUV_E_FILE_ALREADY_LOCKED:
        case QUV_E_FILE_TOO_BIG:
        case QUV_E_FILE_NAME_INVALID:
        case QUV_E_FILE_NAME_TOO_LONG:
            return true;
        default:
            return false;
    }
}
