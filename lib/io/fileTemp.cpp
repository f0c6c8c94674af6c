// Temporary files and folders under names of their own.
#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "platform/log.h"
#include "system/posix.h"
#include "system/preference.h"
#include "system/utilPath.h"
#include "thread/mxUser.h"

namespace {

// Starts the names of the users' folders and stands in for a missing tag in File_MakeSafeTemp.
constexpr char productName[] = "zandor";
constexpr uint32_t maximumNames = 0x3FFFFFFF;
// How many random names NumberedSafeFolder tries before it gives up.
constexpr int maximumSafeNames = 251;

// Only its owner may enter or change it, and it is no link that somebody else laid.
bool IsSafeFolder(const char* path, uid_t owner) {
    struct stat status;
    constexpr mode_t ownerOnly = S_IRWXU;
    // Set-group-ID is left out of the comparison, so 02700 passes as 0700 does. The sticky bit is
    // compared: 01700 fails, and so does 0750.
    constexpr mode_t compared = 07777 & ~S_ISGID;  // which a parent folder may hand down
    return Posix_Lstat(path, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == owner &&
           (status.st_mode & compared) == ownerOnly;
}

// Creating comes first and looking second, so there is no gap between a check and the creation. If
// another process of the same user makes the folder first, EEXIST leads to the check and the
// folder is shared. Called with a known folder, this also makes it again after somebody removed
// it.
bool MakeSafeFolder(const char* path, uid_t owner) {
    return Posix_Mkdir(path, S_IRWXU) == 0 || (errno == EEXIST && IsSafeFolder(path, owner));
}

// --- Unique names

char* NumberedName(uint32_t number, void* prefix) {
    // Prefix "vm" and number 7 give "vm7". A null prefix gives a null name, which File_MakeTempEx2
    // reports as EFAULT.
    return prefix == nullptr
               ? nullptr
               : Str_SafeAsprintf(nullptr, "%s%u", static_cast<const char*>(prefix), number);
}

// --- The folder of the user

// The folders found last, for the user who asked.
struct SafeFolders {
    // No user has the ID -1, so the first call of SafeFolder sees a change of user and starts with
    // empty texts.
    uid_t owner = -1;
    std::string plain;
    std::string random;
};

MXUserExclLock* SafeFoldersLock() {
    static std::atomic<MXUserExclLock*> storage;
    return MXUser_CreateSingletonExclLockInt(&storage, "getSafeTmpDirLock", 0xF0007087);
}

std::string Join(const std::string& folder, const std::string& name) {
    // The joined text is freed at the end of this statement, after the returned string has copied
    // it.
    return Owned<char>(File_PathJoin(folder.c_str(), name.c_str())).get();
}

// Where temporary files go on this host; empty when they can go nowhere.
std::string BaseFolder(bool useConf) {
    // Must outlive the array below, which holds just a pointer to its text.
    const Owned<char> configured(useConf ? Preference_GetString(nullptr, "tmpDirectory") : nullptr);
    const char* const candidates[] = {
        configured.get(), Posix_Getenv("TMPDIR"), "/tmp", "~", ".", "/",
    };
    // The order is the preference: the configured folder, then the environment, then fixed places.
    // An unset entry is null and is passed over, as is one that can't be expanded or written to.
    for (const char* candidate : candidates) {
        const Owned<char> folder(candidate == nullptr ? nullptr : Util_ExpandString(candidate));
        if (folder != nullptr && FileIsWritableDir(folder.get())) {
            const Owned<char> full(File_FullPath(folder.get()));
            // A folder whose full path can't be found is still usable, so its expanded text serves
            // instead.
            return full == nullptr ? folder.get() : full.get();
        }
    }
    Warning("%s: Couldn't get a temporary directory\n", "FileGetTmpDir");
    return "";
}

std::string UserName(uid_t user) {
    long size = sysconf(_SC_GETPW_R_SIZE_MAX);
    // The system may name no limit, which sysconf reports as -1; the buffer then gets a size of
    // its own.
    if (size == -1) {
        size = 16384;
    }
    std::vector<char> buffer(size);
    passwd entry;
    passwd* found = nullptr;
    // The call also returns 0 when there is no such user and then leaves `found` null, so both
    // must be tested. The name lies in `buffer` and is copied into the result before the buffer
    // goes.
    if (Posix_Getpwuid_r(user, &entry, buffer.data(), buffer.size(), &found) == 0 &&
        found != nullptr) {
        return found->pw_name;
    }
    Warning("%s: Unable to retrieve the user name associated with UID %u.\n", "FileGetUserName",
            user);
    Warning("%s: Failed to get user name, using UID.\n", "FileGetUserIdentifier");
    // User 1000 without an entry becomes "uid_1000".
    return std::string("uid_").append(std::to_string(user));
}

// The first of the user's folders that is there already under a longer name, or a new one.
std::string NumberedSafeFolder(const std::string& base, const std::string& start, uid_t owner) {
    std::vector<Owned<char>> names;
    FileReadNames(base.c_str(), &names);
    for (const auto& name : names) {
        const std::string path = Join(base, name.get());
        // The start is compared first, so that MakeSafeFolder is called just for names of this
        // user's pattern. For these it normally meets EEXIST and accepts the entry if it passes
        // IsSafeFolder; a plain file or another user's folder is passed over.
        if (std::string_view(name.get()).starts_with(start) &&
            MakeSafeFolder(path.c_str(), owner)) {
            return path;
        }
    }
    std::string path;
    for (int i = 0; i < maximumSafeNames; i++) {
        path = Join(base, start + std::to_string(FileSimpleRandom()));
        if (MakeSafeFolder(path.c_str(), owner)) {
            return path;
        }
    }
    Warning(
        "%s: Failed to create a safe temporary directory, path \"%s\". The maximum number of "
        "attempts was exceeded.\n",
        "FileCreateSafeTmpDir", path.c_str());
    return "";
}

std::string FindSafeFolder(bool useConf, bool random, uid_t owner) {
    const std::string base = BaseFolder(useConf);
    if (base.empty()) {
        return "";
    }
    std::string name = std::string(productName) + "-" + UserName(owner);
    // For user "root" and process 4711 the random kind looks for names starting with
    // "zandor-root_4711-". The plain kind tries "zandor-root" and, if that is taken by something
    // unfit, names starting with "zandor-root-". The underscore keeps the plain search from
    // picking up a folder of the random kind.
    if (random) {
        name.append("_").append(std::to_string(getpid()));
    } else {
        const std::string path = Join(base, name);
        if (MakeSafeFolder(path.c_str(), owner)) {
            return path;
        }
    }
    return NumberedSafeFolder(base, name + "-", owner);
}

// Returns a new text that the caller frees, or null when no folder could be had. `useConf` has a
// say just when a folder is searched for; a remembered one is returned whatever its value.
char* SafeFolder(bool useConf, bool random) {
    static SafeFolders known;
    // Held during the search as well, so that two threads don't each make a folder, and until the
    // text is copied.
    const MXUserExclGuard guard(SafeFoldersLock());
    // The effective user is the one who will own new folders, and the ownership check must compare
    // with the same ID.
    const uid_t owner = geteuid();
    if (known.owner != owner) {
        // Both folders belong to the previous user, so both are forgotten.
        known = {.owner = owner};
    }
    std::string& folder = random ? known.random : known.plain;
    // A remembered folder is tested again on each call: one that was removed is made anew, and one
    // that no longer passes the check is replaced by a new search.
    if (folder.empty() || !MakeSafeFolder(folder.c_str(), owner)) {
        folder = FindSafeFolder(useConf, random, owner);
    }
    return folder.empty() ? nullptr : UtilSafeStrdup0(folder.c_str());
}

}  // namespace

int File_MakeTempEx2(const char* dir, bool createTempFile, FileTempNameFn createName, void* data,
                     char** path) {
    *path = nullptr;
    // The path is set to null before this test, so callers may pass an uninitialised pointer and
    // read it after a failure.
    if (dir == nullptr || createName == nullptr) {
        errno = EFAULT;
        return -1;
    }
    const char* kind = createTempFile ? "file" : "directory";
    uint32_t number = 0;
    // Each round moves on by a random 0 to 255, so that processes that started alike soon try
    // different names. With number 7 and a step of 20, the sum 27 loses its lowest bit and becomes
    // 26; a file then takes 27 and a folder 26.
    for (uint32_t i = 0; i < maximumNames; i++) {
        // Files have odd numbers and folders even ones.
        number = (number + (FileSimpleRandom() >> 8 & 0xFF)) & ~1U;
        number |= createTempFile;
        const Owned<char> name(createName(number, data));
        if (name == nullptr) {
            errno = EFAULT;
            return -1;
        }
        Owned<char> candidate(File_PathJoin(dir, name.get()));
        // Both calls create or fail in one step, so a name that exists, even as a link, gives
        // EEXIST and is not opened. The result is a descriptor for a file and 0 for a folder.
        const int result = createTempFile ? Posix_Open(candidate.get(),
                                                       O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600)
                                          : Posix_Mkdir(candidate.get(), 0700);
        if (result != -1) {
            *path = candidate.release();
            return result;
        }
        // Another name helps just against a name already taken. A missing folder or a lack of
        // permission would fail again with the next one.
        if (errno != EEXIST) {
            Log("FILE: Failed to create temporary %s; dir \"%s\", objName \"%s\", errno %d\n", kind,
                dir, name.get(), errno);
            return -1;
        }
    }
    Warning("FILE: Failed to create temporary %s: The name space is full.\n", kind);
    // Set after the warning, since logging may change errno.
    errno = EAGAIN;
    return -1;
}

int File_MakeTempEx(const char* dir, const char* prefix, char** path) {
    // The cast is there for the void pointer of the callback; NumberedName just reads the prefix.
    return File_MakeTempEx2(dir, true, NumberedName, const_cast<char*>(prefix), path);
}

int File_MakeSafeTemp(const char* tag, char** path) {
    // A tag that is no full path is a prefix within the user's own folder. A full path is split:
    // its last part becomes the prefix and the rest the folder. If the user's folder can't be had,
    // the null folder makes File_MakeTempEx2 fail with EFAULT.
    if (!File_IsFullPath(tag)) {
        const Owned<char> folder(File_GetSafeTmpDir(true));
        return File_MakeTempEx(folder.get(), tag == nullptr ? productName : tag, path);
    }
    char* folder;
    char* prefix;
    File_SplitName(tag, nullptr, &folder, &prefix);
    const Owned<char> ownedFolder(folder);
    const Owned<char> ownedPrefix(prefix);
    return File_MakeTempEx(folder, prefix, path);
}

char* File_MakeSafeTempDir(const char* prefix) {
    const Owned<char> folder(File_GetSafeTmpDir(true));
    char* path;
    // The result needs no test, because the path is null after a failure.
    File_MakeTempEx2(folder.get(), false, NumberedName,
                     const_cast<char*>(prefix == nullptr ? "safeDir" : prefix), &path);
    return path;
}

char* File_MakeSafeTempSubdir(const char* dir, const char* name) {
    const uid_t owner = geteuid();
    // The parent is checked before anything is made: in a folder that others may change, they
    // could swap the new one.
    if (!IsSafeFolder(dir, owner)) {
        return nullptr;
    }
    Owned<char> path(File_PathJoin(dir, name));
    return MakeSafeFolder(path.get(), owner) ? path.release() : nullptr;
}

char* File_GetSafeTmpDir(bool useConf) {
    return SafeFolder(useConf, false);
}

char* File_GetSafeRandomTmpDir(bool useConf) {
    return SafeFolder(useConf, true);
}
