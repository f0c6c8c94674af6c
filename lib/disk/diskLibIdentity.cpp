// What tells disks apart and how they name each other: content IDs, UUIDs and paths.
#include <strings.h>

#include <cstring>
#include <mutex>
#include <string>

#include "base/owned.h"
#include "base/random.h"
#include "base/str.h"
#include "base/util.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskPluginsInt.h"
#include "io/file.h"
#include "system/uuid.h"

namespace {

constexpr char uuidStart[] = "60 0D 7E 1";  // of this library, in the form that names companies
// Sixteen bytes of two digits each and the 15 separators between them.
constexpr size_t uuidTextLength = 47;

constexpr uint32_t freshDiskCID = 0xFFFFFFFE;  // of a disk that was never written

// What follows "!" in these names belongs to the session and may not be shown.
constexpr const char* networkCopySchemes[] = {"doder://", "wpqa-jpt://", "wpqa-jptssl://",
                                              "ha-jpt://", "ha-jptssl://"};

// Guards the name and the flag together, so that no reader sees one without the other.
std::mutex brokenFileLock;
std::string brokenFile;
// Tells an empty name from none at all.
bool brokenFileKnown;

// Random, and when the system has nothing random, at least different each time.
uint32_t FreshWord() {
    uint32_t word = 0;
    if (!Random_Crypto(sizeof word, &word)) {
        // The counter's upper half is folded into the lower one, so both influence the 32 bits
        // that are kept.
        const uint64_t now = __builtin_ia32_rdtsc();
        word = static_cast<uint32_t>(now ^ now >> 32);
    }
    return word;
}

// Closes after a query, keeping an earlier failure.
DiskLibError CloseAfter(DiskLibHandle handle, const char* path, DiskLibError error) {
    const DiskLibError closeError = DiskLib_Close(handle);
    if (!DiskLibOk(closeError)) {
        MISC_LOG(logError, "Failed to close disk '%s' after check: %s", path,
                 DiskLib_Err2String(closeError));
    }
    return DiskLibOk(error) ? closeError : error;
}

}  // namespace

uint32_t DiskLibGenerateContentID(uint32_t current, uint32_t parentCID) {
    // Draws until the word is none of the reserved ones. Zero is what DiskLib_UpdateContentID
    // passes when it has no ID to give. The current ID would hide the change, and the parent's or
    // the fresh one would make DiskLibGetInfo report the disk as unchanged.
    for (;;) {
        const uint32_t id = FreshWord();
        if (id != 0 && id != DISKLIB_NO_PARENT && id != freshDiskCID && id != current &&
            id != parentCID) {
            return id;
        }
    }
}

void DiskLibGenerateLongContentID(uint32_t contentID, char text[33]) {
    // Four words of eight digits and the terminator fill the 33 characters. A content ID of 0x1A2B
    // ends the text with "00001a2b"; the other 24 digits are new on each call.
    Str_Sprintf(text, 33, "%08x%08x%08x%08x", FreshWord(), FreshWord(), FreshWord(), contentID);
}

DiskLibError DiskLib_GetContentID(DiskLibHandle handle, uint32_t* contentID) {
    if (contentID == nullptr) {
        MISC_LOG(logError, "Output parameter required.");
        return DISKLIB_INVAL;
    }
    DiskLibInfo* info = nullptr;
    // Partitions and object parameters are left out, as only the ID is wanted. The handle is
    // checked in there.
    const DiskLibError error = DiskLibGetInfo(handle, &info, false, true, nullptr);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get disk info: %s", DiskLib_Err2String(error));
        return error;
    }
    *contentID = info->CID;
    DiskLib_FreeInfo(info);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibUpdateContentIDInt(DiskLibHandle handle, uint32_t contentID) {
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Invalid handle.");
        return DISKLIB_INVAL;
    }
    // Whoever opened the disk asked for its ID to stay, so the change is skipped and still counts
    // as done. This holds for DiskLib_SetContentID too.
    if ((handle->openFlags & OPEN_KEEP_CID) != 0) {
        return DISKLIB_SUCCESS;
    }
    return DiskChainUpdateContentID(handle->chain, contentID);
}

DiskLibError DiskLib_UpdateContentID(DiskLibHandle handle) {
    return DiskLibUpdateContentIDInt(handle, 0);
}

DiskLibError DiskLib_SetContentID(DiskLibHandle handle, uint32_t contentID) {
    if (contentID == DISKLIB_NO_PARENT) {  // every child would then count as a base disk
        return DISKLIB_INVAL;
    }
    return DiskLibUpdateContentIDInt(handle, contentID);
}

char* DiskLib_GenerateUUID() {
    char* text = UUID_CreateRandom();
    if (text == nullptr) {
        MISC_LOG(logError, "Failed.");
        return nullptr;
    }
    // Overwrites the first 10 characters and copies no terminator, so the random rest and the
    // length stay as they were.
    memcpy(text, uuidStart, strlen(uuidStart));
    return text;
}

bool DiskLibIsValidUUIDText(const char* text) {
    UUID uuid;
    // Null is simply invalid, which lets DiskLib_SetUUID pass on a missing database entry as it
    // is.
    return text != nullptr && strlen(text) == uuidTextLength && UUID_ConvertToBin(&uuid, text);
}

DiskLibError DiskLib_SetUUID(const char* path, const char* uuid, bool force) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    // Null is allowed and asks for a generated UUID. A bad one is refused before the disk is
    // opened.
    if (uuid != nullptr && !DiskLibIsValidUUIDText(uuid)) {
        MISC_LOG(logError, "UUID is invalid.");
        return DISKLIB_INVAL;
    }
    DiskLibHandle handle = nullptr;
    DiskLibInfo* info = nullptr;
    DiskLibError error = DiskLib_OpenWithInfo(path, OPEN_NOIO, nullptr, &handle, &info);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to open disk: %s", DiskLib_Err2String(error));
        return error;
    }
    // Either trace of a parent makes it a child, whether a content ID or only a native hint.
    const bool isBase = info->parentCID == DISKLIB_NO_PARENT && info->nativeParentHint == nullptr;
    DiskLib_FreeInfo(info);
    if (!isBase) {
        MISC_LOG(logError, "UUID can be added to base disks only.");
        return CloseAfter(handle, path, DISKLIB_INVAL);
    }
    char* text = nullptr;
    // With force the present UUID isn't read. The text then stays null, fails the check below like
    // a missing entry, and the new UUID is written in any case.
    if (!force) {
        error = DiskLib_DBGet(handle, "uuid", &text);
    }
    const Owned<char> current(text);
    // A valid UUID that is already there wins: nothing is written, and the call still succeeds. A
    // malformed one is replaced.
    if (DiskLibOk(error) && !DiskLibIsValidUUIDText(current.get())) {
        // Generated only if the caller gave none, and freed here after it has been stored.
        const Owned<char> fresh(uuid == nullptr ? DiskLib_GenerateUUID() : nullptr);
        error = DiskLib_DBSet(handle, "uuid", uuid != nullptr ? uuid : fresh.get());
        if (!DiskLibOk(error)) {
            MISC_LOG(logError, "Failed to set UUID in the DDB: %s", DiskLib_Err2String(error));
        }
    }
    return CloseAfter(handle, path, error);
}

DiskLibError DiskLibGetParentFullPathInt(const char* childPath, const char* parentName,
                                         bool canonicalise, char** path) {
    if (childPath == nullptr || parentName == nullptr || path == nullptr) {
        MISC_LOG(logError, "Invalid {null} parameters.");
        return DISKLIB_INVAL;
    }
    // Tested first, because such a name isn't a file path and mustn't be joined to a folder or
    // canonicalised.
    if (DiskLibIsPluginPath(parentName)) {
        *path = UtilSafeStrdup0(parentName);
        return DISKLIB_SUCCESS;
    }
    Owned<char> result;
    if (File_IsFullPath(parentName)) {
        result.reset(UtilSafeStrdup0(parentName));
    } else {
        // The child's folder is the only clue to where a relative parent lies, so here its path
        // has to be full. For a full parent name it doesn't matter.
        if (!File_IsFullPath(childPath)) {
            MISC_LOG(logError, "Child path is not full.");
            return DISKLIB_INVAL;
        }
        char* directory = nullptr;
        File_GetPathName(childPath, &directory, nullptr);
        const Owned<char> folder(directory);
        // A child "/a/b/c" and a parent "p" give "/a/b/p". For a child in the root the folder is
        // empty, and the slash still makes it "/p".
        result.reset(Str_SafeAsprintf(nullptr, "%s/%s", folder.get(), parentName));
    }
    if (canonicalise) {
        result.reset(File_FullPath(result.get()));
    }
    // Catches a failed canonicalisation, which has already replaced the joined path.
    if (result == nullptr) {
        MISC_LOG(logError, "Failed to get parent full path.");
        return DISKLIB_INVAL;
    }
    *path = result.release();
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetParentFullPath(const char* childPath, const char* parentName, char** path) {
    return DiskLibGetParentFullPathInt(childPath, parentName, false, path);
}

DiskLibError DiskLibGetParentPath(const char* childPath, const char* parentFileNameHint,
                                  const char* nativeParentHint, char** path) {
    const auto isGiven = [](const char* text) { return text != nullptr && *text != '\0'; };
    // The file name hint takes precedence, and an empty one counts as missing.
    const char* hint = isGiven(parentFileNameHint) ? parentFileNameHint : nativeParentHint;
    // No hint means no parent, which isn't an error. Callers have to look at the path as well as
    // the result.
    if (!isGiven(hint)) {
        *path = nullptr;
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLib_GetParentFullPath(childPath, hint, path);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get parent full path: %s", DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskLibGetRelativeFilePath(const char* reference, const char* file, char** name) {
    if (DiskLibIsPluginPath(file)) {
        *name = UtilSafeStrdup0(file);
        return DISKLIB_SUCCESS;
    }
    Owned<char> object(File_FullPath(file));
    if (object == nullptr) {
        MISC_LOG(logError, "Failed to get object path for '%s'.", file);
        return DISKLIB_INVAL;
    }
    const Owned<char> subject(File_FullPath(reference));
    if (subject == nullptr) {
        MISC_LOG(logError, "Failed to get subject path for '%s'.", reference);
        return DISKLIB_INVAL;
    }
    char* objectFolder = nullptr;
    char* objectBase = nullptr;
    char* subjectFolder = nullptr;
    File_GetPathName(object.get(), &objectFolder, &objectBase);
    File_GetPathName(subject.get(), &subjectFolder, nullptr);
    const Owned<char> folder(objectFolder);
    const Owned<char> otherFolder(subjectFolder);
    Owned<char> base(objectBase);
    // The folder of a file in the root comes out as an empty string, which has to be spelled out
    // to be compared.
    const auto orRoot = [](const Owned<char>& path) { return *path != '\0' ? path.get() : "/"; };
    // A disk in the same folder is named by its bare name, which stays right when the folder moves
    // as a whole. Otherwise the full path is given. Only the one handed out is released, and the
    // other is freed on return.
    const bool together = File_IsSameFile(orRoot(folder), orRoot(otherFolder));
    *name = together ? base.release() : object.release();
    return DISKLIB_SUCCESS;
}

char* DiskLibSanitizeFileName(const char* path) {
    if (path != nullptr && DiskLibIsPluginPath(path)) {
        // A plug-in that claims the path knows best what to hide. If none does, the general rule
        // below applies. Either way the caller owns the text.
        if (DiskLibTransportPluginAttachment* plugin = diskPlugins.Attach(path)) {
            char* text = diskPlugins.Sanitize(plugin, path);
            diskPlugins.Detach(plugin);
            return text;
        }
    }
    char* copy = UtilSafeStrdup0(path != nullptr ? path : "(null)");
    char* at = strchr(copy, '@');
    // Searched from the "@" on, so the colon of the scheme isn't taken for the one after the host.
    // Without both marks the copy goes out whole.
    char* colon = at != nullptr ? strchr(at, ':') : nullptr;
    if (colon == nullptr) {
        return copy;
    }
    for (const char* scheme : networkCopySchemes) {
        if (strncasecmp(copy, scheme, strlen(scheme)) == 0) {
            if (char* session = strchr(colon, '!')) {
                *session = '\0';
            }
            break;
        }
    }
    return copy;
}

void DiskLibSetLastBrokenFile(const char* name) {
    const std::lock_guard guard(brokenFileLock);
    // Null forgets the last name.
    brokenFileKnown = name != nullptr;
    brokenFile = brokenFileKnown ? name : "";
}

char* DiskLib_GetLastBrokenFile() {
    const std::lock_guard guard(brokenFileLock);
    // A copy made under the lock, since another thread may replace the string at any time. The
    // caller frees it.
    return brokenFileKnown ? UtilSafeStrdup0(brokenFile.c_str()) : nullptr;
}
