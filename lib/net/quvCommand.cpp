/*
 * Looks up the name and security category of an op code in a table built at compile time. Both
 * getters share one bounds-checked lookup, and a separate check walks the table for misplaced or
 * nameless rows.
 */
#include <array>

#include "net/quvMsg.h"
#include "platform/log.h"

namespace {

struct Command {
    int32_t opCode;
    const char* name;
    uint32_t category;
    bool used;
};

// From op code -1 on.
constexpr auto commands = [] {
    // Codes from -1 to the last one take that code plus 2 rows; gaps stay zeroed, with `used`
    // false.
    std::array<Command, QUV_COMMAND_REMOVE_AUTH_ALIAS_BY_CERT + 2> table = {};
#define COMMAND(opCode, name, category) table[opCode + 1] = {opCode, #name, category, true};
    QUV_COMMAND_LIST(COMMAND)
#undef COMMAND
    return table;
}();

const Command* Find(int opCode) {
    // Widened first, so INT_MAX + 1 can't overflow. Op code -2 becomes a huge index and fails the
    // size check.
    const size_t index = static_cast<size_t>(int64_t{opCode} + 1);
    return index < commands.size() && commands[index].used ? &commands[index] : nullptr;
}

}  // namespace

const char* QuvAsyncOp_GetDebugStrForOpCode(int opCode) {
    const Command* command = Find(opCode);
    return command == nullptr ? "Unrecognized op" : command->name;
}

uint32_t QuvMsg_GetCommandSecurityCategory(int opCode) {
    const Command* command = Find(opCode);
    return command == nullptr ? 0 : command->category;
}

bool QuvMsg_ValidateCommandInfoTable() {
    for (size_t i = 0; i < commands.size(); i++) {
        const Command& command = commands[i];
        // Gaps are skipped except at index 0, where a zeroed row fails because its op code isn't
        // -1.
        if ((i == 0 || command.used) &&
            (command.opCode != static_cast<int32_t>(i) - 1 || command.name == nullptr)) {
            Warning("%s: Mismatch or NULL in command with op code %d at index %zu.\n",
                    "QuvMsg_ValidateCommandInfoTable", command.opCode, i);
            return false;
        }
    }
    return true;
}
