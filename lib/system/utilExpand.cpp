// "~" and "$NAME" in paths.

#include <errno.h>
#include <pwd.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "system/posix.h"
#include "system/utilPath.h"

namespace {

constexpr size_t maximumPieces = 100;

// Never freed once it was set: somebody may be reading it.
std::atomic<const char*> homeOverride = nullptr;

size_t PieceLength(std::string_view rest, bool first) {
    constexpr std::string_view nameCharacters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_";
    size_t end;
    if (rest[0] == '$') {
        end = rest.find_first_not_of(nameCharacters, 1);
    } else if (first && rest[0] == '~') {
        end = rest.find('/');
    } else {
        end = rest.find('$');
    }
    return std::min(end, rest.size());
}

// The account that `find` looks up, given room that grows until it suffices. Its texts lie in
// `room`.
template <typename Find>
std::optional<struct passwd> FindAccount(std::vector<char>* room, Find find) {
    struct passwd account;
    struct passwd* found = nullptr;
    int error;
    do {
        room->resize(room->size() * 2 + 1024);
        error = find(&account, room->data(), room->size(), &found);
    } while (error == ERANGE && room->size() < 1024 * 1024);
    return error == 0 && found != nullptr ? std::optional(account) : std::nullopt;
}

// What stands for "~" or "~user"; the piece itself when there is no such folder.
std::string HomeFolder(const std::string& piece) {
    if (const char* home = homeOverride) {
        return home;
    }
    if (piece == "~") {
        const char* home = Posix_Getenv("HOME");
        if (home == nullptr) {
            Log("Could not expand environment variable HOME.\n");
        }
        return home == nullptr ? piece : home;
    }
    const char* user = piece.c_str() + 1;
    std::vector<char> room;
    const auto account =
        FindAccount(&room, [user](auto... out) { return Posix_Getpwnam_r(user, out...); });
    if (!account) {
        Log("Could not get passwd for user '%s'.\n", user);
        return piece;
    }
    if (account->pw_dir == nullptr) {
        Log("Could not get home directory for user.\n");
        return piece;
    }
    return account->pw_dir;
}

std::string VariableValue(const std::string& name, const char* path) {
    if (const char* value = Posix_Getenv(name.c_str())) {
        return value;
    }
    if (strcasecmp(name.c_str(), "PID") == 0) {
        return std::to_string(getpid());
    }
    if (strcasecmp(name.c_str(), "USER") == 0) {
        std::vector<char> room;
        const auto account =
            FindAccount(&room, [](auto... out) { return Posix_Getpwuid_r(getuid(), out...); });
        return account ? account->pw_name : "unknown";
    }
    Log("Environment variable '%s' not defined in '%s'.\n", name.c_str(), path);
    return "";
}

}  // namespace

char* Util_ExpandString(const char* path) {
    std::vector<std::string> pieces;
    for (std::string_view rest = path; !rest.empty();) {
        if (pieces.size() == maximumPieces) {
            Log("%s: Filename \"%s\" has too many chunks.\n", __func__, path);
            return nullptr;
        }
        const size_t length = PieceLength(rest, pieces.empty());
        pieces.emplace_back(rest.substr(0, length));
        rest.remove_prefix(length);
    }

    std::string expanded;
    for (const std::string& piece : pieces) {
        if (piece[0] == '~' && &piece == &pieces.front()) {
            expanded += HomeFolder(piece);
        } else if (piece[0] == '$' && piece.size() > 1) {
            expanded += VariableValue(piece.substr(1), path);
        } else {
            expanded += piece;
        }
    }
    return UtilSafeStrdup0(expanded.c_str());
}

void Util_OverrideHomeDir(const char* path) {
    homeOverride = UtilSafeStrdup0(path);
}

char* Util_GetCanonicalPath(const char* path) {
    return Posix_RealPath(path);
}

bool Util_CanonicalPathsIdentical(const char* a, const char* b) {
    const Owned<char> first(Util_GetCanonicalPath(a));
    const Owned<char> second(Util_GetCanonicalPath(b));
    return first != nullptr && second != nullptr && strcmp(first.get(), second.get()) == 0;
}

bool Util_IsAbsolutePath(const char* path) {
    return path != nullptr && path[0] == '/';
}
