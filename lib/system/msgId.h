// Message-id texts: the marker "@&!*@*@", an id in parentheses, then the English text, as in
// "@&!*@*@(msg.disk.full)The disk is full.\n".
#pragma once

#include <cstring>
#include <string_view>

constexpr std::string_view msgIdMarker = "@&!*@*@";

struct MsgIdText {
    std::string_view id;  // no data when the text isn't of this form
    const char* english;  // what follows the id, or the whole text
    explicit operator bool() const {
        return id.data() != nullptr;
    }
};

inline MsgIdText SplitMsgId(const char* text) {
    const size_t marker = msgIdMarker.size();
    if (strncmp(text, msgIdMarker.data(), marker) != 0 || text[marker] != '(') {
        return {{}, text};
    }
    const char* id = text + marker + 1;
    const char* end = strchr(id, ')');
    if (end == nullptr) {
        return {{}, text};
    }
    return {{id, static_cast<size_t>(end - id)}, end + 1};
}
