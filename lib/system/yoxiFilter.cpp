/*
 * Turns filter texts into records and records back into text. On the way in, a text is split at
 * semicolons into filters and at commas into pairs; each pair fills one part of a record, and the
 * checks that span several pairs come last. A problem travels up as a short reason, which becomes
 * a full message with the filter's position. On the way out, each record is checked and trimmed
 * before it is printed. Both ways share the letter strings, in which a letter's position is its
 * number in the record.
 */
#include "system/yoxiFilter.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/strUtil.h"
#include "base/util.h"

namespace {

constexpr uint32_t invalidPort = 0xFFFFFFFF;

// Ports of protocol "h" below this one can't be filtered: the hypervisor needs them.
constexpr uint32_t firstUnreservedPort = 12;
constexpr uint8_t protocolH = 0;
constexpr uint8_t protocolQ = 1;
constexpr uint8_t directionH = 1;

// protocolH, protocolQ and directionH above are positions in these strings, so a letter may be
// added at the end but not put in between.
constexpr std::string_view actions = "ad";
constexpr std::string_view protocols = "hqnds*";
constexpr std::string_view directions = "gh*";

// What is wrong with a text; nothing when it is fine.
using Reason = std::optional<std::string>;

std::string_view Trim(std::string_view text) {
    constexpr char blanks[] = " \t\n\v\f\r";
    const size_t first = text.find_first_not_of(blanks);
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// Always at least one piece; a separator at the end is followed by an empty one.
std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1)) {
        pieces.push_back(Trim(text.substr(0, end)));
    }
    pieces.push_back(Trim(text));
    return pieces;
}

// Sets the range to all ports, then narrows it: "80" gives 80 to 80, "80-" leaves the end open,
// "-80" starts at 0 and "80-90" sets both ends. A failure can leave the range half set, and
// ParseFilters then drops the record.
Reason ParsePorts(std::string_view value, YoxiFilterDesc& filter) {
    filter.firstPort = 0;
    filter.lastPort = yoxiFilterNoLastPort;
    if (value == "*") {
        return {};
    }
    if (value == "-") {
        return "empty range";
    }
    if (value.empty()) {
        return "invalid port/rid value";
    }
    const size_t dash = value.find('-');
    const std::string begin(Trim(value.substr(0, dash)));
    if (!begin.empty() &&
        (!StrUtil_StrToUint(&filter.firstPort, begin.c_str()) || filter.firstPort == invalidPort)) {
        return "invalid port/rid begin value";
    }
    if (dash == value.npos) {
        filter.lastPort = filter.firstPort;
        return {};
    }
    const std::string end(Trim(value.substr(dash + 1)));
    if (end.empty()) {
        return {};
    }
    int64_t last;
    // The cast lets -1 fail here like 0xFFFFFFFF, while -2 goes on to the next test and gets its
    // own message. Reading 64 bits keeps larger values from wrapping into valid ports.
    if (!StrUtil_StrToInt64(&last, end.c_str()) || static_cast<uint32_t>(last) == invalidPort ||
        last > yoxiFilterNoLastPort) {
        return "invalid port/rid end value";
    }
    if (last < 0) {
        return "negative port/rid end value";
    }
    if (last < filter.firstPort) {
        return "invalid range specification";
    }
    filter.lastPort = static_cast<uint32_t>(last);
    return {};
}

// Takes the hypervisor's ports out of the filter; FALSE when it has no others.
bool SpareReservedPorts(YoxiFilterDesc& filter) {
    if (filter.protocol != protocolH) {
        return true;
    }
    // Tested before the start is raised, so that the range can't turn around: 0 to 11 has nothing
    // left and fails, 5 to 20 becomes 12 to 20.
    if (filter.lastPort < firstUnreservedPort) {
        return false;
    }
    filter.firstPort = std::max(filter.firstPort, firstUnreservedPort);
    return true;
}

Reason ParseFilter(std::string_view text, YoxiFilterDesc& filter) {
    struct Keyword {
        std::string name;
        std::string_view letters;
        uint8_t* field;
        bool given = false;
    };
    Keyword keywords[] = {{"action", actions, &filter.action},
                          {"protocol", protocols, &filter.protocol},
                          {"direction", directions, &filter.direction},
                          {"dstport", "", nullptr}};
    for (const std::string_view pair : Split(text, ',')) {
        // The shortest pair has one character on each side of the sign. An empty piece, as after a
        // comma or semicolon at the end, fails here too.
        if (pair.size() < 3) {
            return "too short";
        }
        const size_t equals = pair.find('=');
        if (equals == pair.npos) {
            return "missing =";
        }
        const std::string_view name = Trim(pair.substr(0, equals));
        const std::string_view value = Trim(pair.substr(equals + 1));
        const auto keyword = std::ranges::find(keywords, name, &Keyword::name);
        if (keyword == std::end(keywords)) {
            return std::string(name);
        }
        if (keyword->given) {
            return "duplicate " + keyword->name + " value";
        }
        keyword->given = true;
        if (keyword->field == nullptr) {
            if (Reason reason = ParsePorts(value, filter)) {
                return reason;
            }
            continue;
        }
        // The length has to be tested first, because find() would also accept "ad" or an empty
        // value, both at position 0.
        const size_t letter = value.size() == 1 ? keyword->letters.find(value) : value.npos;
        if (letter == value.npos) {
            return "invalid " + keyword->name + " value";
        }
        *keyword->field = static_cast<uint8_t>(letter);
    }
    for (const Keyword& keyword : keywords) {
        if (!keyword.given) {
            return "missing " + keyword.name + " keyword";
        }
    }
    // Only now are both protocol and ports known, since the pairs come in any order.
    if (!SpareReservedPorts(filter)) {
        return "cannot block reserved hypervisor range";
    }
    // These two protocols get direction "h" whatever the text says, though the keyword must still
    // be there with a valid letter.
    if (filter.protocol == protocolH || filter.protocol == protocolQ) {
        filter.direction = directionH;
    }
    return {};
}

bool IsValid(const YoxiFilterDesc& filter) {
    return filter.action < actions.size() && filter.protocol < protocols.size() &&
           filter.direction < directions.size() && filter.firstPort != invalidPort &&
           filter.lastPort != invalidPort && filter.firstPort <= filter.lastPort;
}

// Writes a form that ParsePorts reads back to the same range: 0 to 80 is "-80", 80 to 80 is "80",
// and 80 without an upper bound is "80-".
std::string PrintPorts(uint32_t first, uint32_t last) {
    if (first == 0) {
        return last == yoxiFilterNoLastPort ? "*" : '-' + std::to_string(last);
    }
    const std::string text = std::to_string(first);
    if (last == yoxiFilterNoLastPort) {
        return text + '-';
    }
    return last == first ? text : text + '-' + std::to_string(last);
}

// On failure the error text is complete and no filters are left.
Reason ParseFilters(std::string_view text, std::vector<YoxiFilterDesc>& filters) {
    if (text.empty()) {
        return {};
    }
    for (const std::string_view part : Split(text, ';')) {
        // The record is added before it is parsed, so the size is already its position counted
        // from 1.
        if (const Reason reason = ParseFilter(part, filters.emplace_back())) {
            const std::string position = std::to_string(filters.size());
            filters.clear();
            return "error: " + *reason + " in filter " + position + " when parsing filters.";
        }
    }
    return {};
}

}  // namespace

bool YOXIFilterParseConfigString(const char* text, YoxiFilterDesc** filters, uint32_t* count,
                                 char** error) {
    std::vector<YoxiFilterDesc> parsed;
    const Reason problem = ParseFilters(Trim(text == nullptr ? "" : text), parsed);
    if (filters != nullptr) {
        const size_t size = parsed.size() * sizeof(YoxiFilterDesc);
        *filters = size == 0 ? nullptr : static_cast<YoxiFilterDesc*>(UtilSafeMalloc0(size));
        std::ranges::copy(parsed, *filters);
    }
    if (count != nullptr) {
        *count = static_cast<uint32_t>(parsed.size());
    }
    if (error != nullptr) {
        *error = problem ? UtilSafeStrdup0(problem->c_str()) : nullptr;
    }
    return !problem;
}

bool YOXIFilterParseFilterDescs(YoxiFilterDesc* filters, uint32_t count, char** text,
                                char** error) {
    if (text != nullptr) {
        *text = nullptr;
    }
    if (error != nullptr) {
        *error = nullptr;
    }
    std::string printed;
    for (uint32_t i = 0; i < count; i++) {
        YoxiFilterDesc& filter = filters[i];
        // The check for valid fields keeps the indexes into the letter strings below in range. A
        // refused record ends the call, but those before it may already have had their first port
        // raised.
        if (!IsValid(filter) || !SpareReservedPorts(filter)) {
            return false;
        }
        printed += i == 0 ? "" : ";";
        printed += std::string("action=") + actions[filter.action];
        printed += std::string(",protocol=") + protocols[filter.protocol];
        printed += std::string(",direction=") + directions[filter.direction];
        printed += ",dstport=" + PrintPorts(filter.firstPort, filter.lastPort);
    }
    if (count == 0) {
        return true;
    }
    if (text == nullptr) {
        return false;
    }
    *text = UtilSafeStrdup0(printed.c_str());
    return true;
}
