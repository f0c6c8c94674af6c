/*
 * Builds one record for the host, checks what the caller gave and sends it with a priority looked
 * up by event and outcome. Given pairs come first in the record and the library's own after them,
 * an order that shortening depends on. Problems with names or values turn the record into a failed
 * invalidEvent, which keeps what could be used. A record that is too long is tried again with its
 * longest values emptied.
 */
#include "system/zdrAudit.h"

#include <string.h>

#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

#include "base/codeSet.h"

namespace {

constexpr char invalidEvent[] = "message.invalid";

struct EventPriority {
    std::string_view event;
    int priority;
};

constexpr int otherSuccess = 6;
constexpr EventPriority successes[] = {
    {"account.locked", 4},
    {"api.call", 7},
};

constexpr int otherFailure = 5;
constexpr EventPriority failures[] = {
    {"audit.failure", 1},
    {"audit.net.failure", 1},
    {"audit.storage.failure", 1},
    {"entropy.data.exhausted", 1},
    {"entropy.memory.exhausted", 1},
    {"entropy.rbg.failure", 1},
    {"system.update.add", 2},
    {"system.update.end", 2},
    {"system.update.remove", 2},
    {"system.update.start", 2},
    {"product.issue", 2},
    {invalidEvent, 3},
    {"entropy.failure", 4},
    {"entropy.data.timeout", 4},
    {"entropy.watermark.below", 4},
};

// The tables hold only the exceptions, matched by the whole name: "api.call" gets 7 as a success
// but 5 as a failure, since the failure table lacks it.
int Priority(std::string_view event, bool success) {
    const std::span<const EventPriority> table =
        success ? std::span<const EventPriority>(successes) : failures;
    const auto found = std::find_if(table.begin(), table.end(),
                                    [event](const auto& entry) { return entry.event == event; });
    return found != table.end() ? found->priority : success ? otherSuccess : otherFailure;
}

// Takes printable ASCII without the space; bytes from 0x80 up fail whether char is signed or not.
bool IsName(std::string_view text, size_t longest, std::string_view forbidden) {
    return !text.empty() && text.size() <= longest &&
           std::all_of(text.begin(), text.end(), [forbidden](char c) {
               return c > ' ' && c < 0x7F && forbidden.find(c) == std::string_view::npos;
           });
}

bool IsKey(std::string_view key) {
    constexpr std::string_view taken[] = {"subject", "object", "result", "badParam", "eventID"};
    return IsName(key, 32, "=]\"") &&
           std::find(std::begin(taken), std::end(taken), key) == std::end(taken);
}

bool IsEvent(const char* event) {
    // A caller who passes invalidEvent is treated as having given a bad name, so that event stands
    // only for records turned invalid here.
    return event != nullptr && IsName(event, 24, "=]\"@") && strcmp(event, invalidEvent) != 0;
}

const char* Outcome(bool success) {
    return success ? "success" : "failure";
}

// A record as the host gets it. What the caller gave can be left out when it is too long for the
// host, the library's own pairs behind it can't.
class Record {
public:
    void Add(const char* key, const char* value) {
        mPairs.push_back({key, value});
    }
    // As Add, but puts an empty text in place of one that can't be sent.
    void AddGiven(const char* key, const char* value) {
        const bool isText = value != nullptr && CodeSet_IsStringValidUTF8(value);
        mHasProblems |= !isText;
        Add(key, isText ? value : "");
        // Shorten() looks only at pairs before this mark, so all given pairs have to be added
        // ahead of the library's own.
        mGiven = mPairs.size();
    }
    void AddParameter(const AuditPair& parameter) {
        const bool isKey = IsKey(parameter.key);
        mHasProblems |= !isKey;
        AddGiven(isKey ? parameter.key : "badParam", parameter.value);
    }
    bool hasProblems() const {
        return mHasProblems;
    }

    void Send(const char* event, bool success) {
        Add("result", Outcome(success));
        // An index, since adding a pair can move the vector's storage.
        const size_t result = mPairs.size() - 1;
        if (Try(event, success) || !Shorten()) {
            return;
        }
        mPairs[result].value = Outcome(false);
        Add("reason", "Overall message too long (excess not present)");
        // Each round empties one more value, the longest first. It ends when the host takes the
        // record or every given value is empty.
        while (!Try(invalidEvent, false) && Shorten()) {
        }
    }

private:
    // FALSE when the record is too long.
    bool Try(const char* event, bool success) {
        // The call gets no count, so a NULL pair marks the end; it is removed again so that later
        // pairs don't land behind it.
        mPairs.push_back({nullptr, nullptr});
        const int answer = zdrAuditWithPriorityInt(Priority(event, success), event, mPairs.data());
        mPairs.pop_back();
        return answer == 0 || answer == -1;
    }

    // Takes out the longest value. FALSE when nothing is left.
    bool Shorten() {
        // The range is never empty, as ZdrAudit_LogList gives subject and object to every record.
        const auto longest = std::max_element(
            mPairs.begin(), mPairs.begin() + static_cast<ptrdiff_t>(mGiven),
            [](const auto& a, const auto& b) { return strlen(a.value) < strlen(b.value); });
        const bool hadText = longest->value[0] != '\0';
        longest->value = "";
        return hadText;
    }

    std::vector<AuditPair> mPairs;
    size_t mGiven = 0;
    bool mHasProblems = false;
};

}  // namespace

void ZdrAudit_LogList(const char* eventId, const char* subject, const char* object, bool success,
                      const AuditPair* parameters) {
    Record record;
    record.AddGiven("subject", subject);
    record.AddGiven("object", object);
    for (; parameters != nullptr && parameters->key != nullptr; parameters++) {
        record.AddParameter(*parameters);
    }
    if (record.hasProblems()) {
        record.Add("reason", "One or more parameters are problematic");
    }
    // A bad event name is left out of the record, while a good one with bad parameters is kept as
    // "eventID".
    if (!IsEvent(eventId)) {
        record.Add("reason", "Invalid eventID");
        record.Send(invalidEvent, false);
    } else if (record.hasProblems()) {
        record.Add("eventID", eventId);
        record.Send(invalidEvent, false);
    } else {
        record.Send(eventId, success);
    }
}
