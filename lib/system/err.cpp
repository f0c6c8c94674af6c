#include "system/err.h"

#include <string.h>

#include <atomic>
#include <cerrno>
#include <memory>
#include <string>
#include <utility>

#include "base/bsdFmt.h"

namespace {

struct Entry {
    int32_t errorNumber;
    std::string text;
    const Entry* next;
};

// The newest first. Few different errors ever occur in a process, so a list is searched fast enough
// both ways, by number and by address, and threads can add to it without a lock.
constinit std::atomic<const Entry*> entries = nullptr;

const Entry* Find(const Entry* newest, int32_t errorNumber) {
    const Entry* entry = newest;
    while (entry != nullptr && entry->errorNumber != errorNumber) {
        entry = entry->next;
    }
    return entry;
}

std::string MakeText(int32_t errorNumber) {
    char buffer[2048];
    std::string text = strerror_r(errorNumber, buffer, sizeof buffer);
    text.resize(BSDFmt_WholeCharacters(text.data(), text.size()));
    return text;
}

const Entry* FindOrAdd(int32_t errorNumber) {
    const Entry* newest = entries.load();
    if (const Entry* known = Find(newest, errorNumber)) {
        return known;
    }
    auto added = std::make_unique<Entry>(errorNumber, MakeText(errorNumber), newest);
    while (!entries.compare_exchange_weak(added->next, added.get())) {
        // Other threads were faster; perhaps with this very number.
        if (const Entry* known = Find(added->next, errorNumber)) {
            return known;
        }
    }
    return added.release();
}

}  // namespace

const char* Err_Errno2String(int32_t errorNumber) {
    const int saved = errno;
    const char* text = FindOrAdd(errorNumber)->text.c_str();
    errno = saved;
    return text;
}

const char* Err_ErrString() {
    return Err_Errno2String(errno);
}

int32_t Err_String2Errno(const char* text) {
    const Entry* entry = entries.load();
    while (entry != nullptr && entry->text.c_str() != text) {
        entry = entry->next;
    }
    return entry == nullptr ? -1 : entry->errorNumber;
}

void Err_Exit() {
    const Entry* entry = entries.exchange(nullptr);
    while (entry != nullptr) {
        delete std::exchange(entry, entry->next);
    }
}
