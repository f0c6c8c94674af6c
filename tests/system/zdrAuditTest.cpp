/*
 * Checks the audit records that reach the host, by defining the host's function here and keeping
 * what it is given. Each call of ZdrAudit_LogList ends in zdrAuditWithPriorityInt, which flattens
 * priority, event and pairs into one line in `sent` and refuses lines longer than `limit`. The
 * tests empty `sent` before a call and then compare the lines, so `sent` and `limit` are state
 * shared by all of them.
 */
#include "system/zdrAudit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

// What the host was sent, and the longest record that it takes.
std::vector<std::string> sent;
// The largest size_t refuses nothing until a test lowers it.
size_t limit = SIZE_MAX;

}  // namespace

// The list has no count: a null key ends it, so the terminating pair must be there even when there
// are no parameters.
extern "C" int zdrAuditWithPriorityInt(int priority, const char* eventId, const AuditPair* pairs) {
    std::string record = std::to_string(priority) + " " + eventId;
    for (; pairs->key != nullptr; pairs++) {
        record += std::string(" ") + pairs->key + "=" + pairs->value;
    }
    // Refused records are kept too, which lets a test count the attempts and look at each.
    sent.push_back(record);
    return record.size() > limit ? 1 : 0;
}

namespace {

constexpr char problematic[] = "reason=One or more parameters are problematic";

TEST(ZdrAudit, SendsOnlyWhatIsInOrder) {
    // Bad input is replaced by a message.invalid record that names the original event. A key of 33
    // characters, or one the record uses itself such as "result", appears as badParam, while a
    // value that is not valid UTF-8 is emptied and keeps its key.
    const std::string longKey(33, 'k');
    const AuditPair good[] = {{"size", "4 KB"}, {nullptr, nullptr}};
    const AuditPair badKey[] = {{longKey.c_str(), "v"}, {nullptr, nullptr}};
    const AuditPair takenKey[] = {{"result", "success"}, {nullptr, nullptr}};
    const AuditPair badValue[] = {{"name", "\xff"}, {nullptr, nullptr}};
    const struct {
        const char* event;
        const char* subject;
        bool success;
        const AuditPair* parameters;
        std::string record;
    } cases[] = {
        {"disk.open", "me", true, nullptr, "6 disk.open subject=me object=it result=success"},
        {"account.locked", "me", true, good,
         "4 account.locked subject=me object=it size=4 KB result=success"},
        {"audit.failure", "me", false, nullptr,
         "1 audit.failure subject=me object=it result=failure"},
        {"disk.open", "me", true, badKey,
         std::string("3 message.invalid subject=me object=it badParam=v ") + problematic +
             " eventID=disk.open result=failure"},
        {"disk.open", "me", true, takenKey,
         std::string("3 message.invalid subject=me object=it badParam=success ") + problematic +
             " eventID=disk.open result=failure"},
        {"disk.open", "me", true, badValue,
         std::string("3 message.invalid subject=me object=it name= ") + problematic +
             " eventID=disk.open result=failure"},
        {"disk.open", nullptr, true, nullptr,
         std::string("3 message.invalid subject= object=it ") + problematic +
             " eventID=disk.open result=failure"},
        {"a@b", "me", true, nullptr,
         "3 message.invalid subject=me object=it reason=Invalid eventID result=failure"},
    };
    for (const auto& row : cases) {
        sent.clear();
        ZdrAudit_LogList(row.event, row.subject, "it", row.success, row.parameters);
        // Comparing whole vectors also shows that one call sends exactly one record, with no extra
        // one beside a message.invalid.
        EXPECT_EQ(sent, std::vector<std::string>{row.record});
    }
}

TEST(ZdrAudit, LeavesOutTheLongestValuesUntilTheHostTakesIt) {
    const AuditPair parameters[] = {{"a", "longest value"}, {"b", "longer value"}, {}};
    constexpr char rest[] = " result=failure reason=Overall message too long (excess not present)";
    sent.clear();
    // The full record has 78 characters, so the host takes it at the first attempt.
    limit = 120;
    ZdrAudit_LogList("disk.open", "me", "it", true, parameters);
    EXPECT_EQ(sent.size(), 1u);

    sent.clear();
    // Now 78 is too long, and the fixed ending of the replacement alone has 68 characters, so no
    // attempt can succeed. The first replacement empties "a", which has the longest value, and by
    // the fifth attempt "b", subject and object are empty too.
    limit = 60;
    ZdrAudit_LogList("disk.open", "me", "it", true, parameters);
    // Nothing of the caller's is left to leave out after these.
    ASSERT_EQ(sent.size(), 5u);
    EXPECT_EQ(sent[1],
              std::string("3 message.invalid subject=me object=it a= b=longer value") + rest);
    EXPECT_EQ(sent[4], std::string("3 message.invalid subject= object= a= b=") + rest);
}

}  // namespace
