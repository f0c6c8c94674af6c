// Shared by the message state (msg.cpp) and the catalogue (msgCatalogue.cpp).
#pragma once

#include <string>

#include "system/dictionary.h"
#include "system/msg.h"
#include "thread/mxUser.h"

// One for the process, reached only through MsgLocked.
struct MsgState {
    MsgCallback callback;
    std::string locale;
    bool hasLocale;
    Dictionary* catalogue;  // message ids and their translated formats, or NULL for English
};

// Holds "msgLock" while it lives. Never call the host with one of these in reach.
class MsgLocked {
public:
    MsgLocked();
    ~MsgLocked();
    MsgLocked(const MsgLocked&) = delete;
    MsgLocked& operator=(const MsgLocked&) = delete;

    MsgState* operator->() const;

private:
    MXUserRecLock* mLock;
};

// Removes the underscores that mark mnemonics; two together stand for one.
std::string MsgStripUnderscores(const char* text);
