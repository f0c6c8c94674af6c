// The placement map of a namespace: which objects have its policy, so that they can follow when it
// changes.
//
// It is a dictionary in the namespace's folder. Whoever changes it has its lock from before he
// reads until he has written, and deletes it together with its last entry. An empty file is one
// that somebody is about to fill, or didn't live to.
#include <algorithm>
#include <cerrno>

#include "io/file.h"
#include "object/objLibInt.h"
#include "plox/ploxObjInt.h"
#include "system/dictionary.h"
#include "system/err.h"
#include "system/utilSleep.h"

namespace {

// Counts the first try too, so there are at most five pauses for a map that somebody else has
// locked, and as many for a write that fails.
constexpr int attempts = 6;
// LoadMap refuses another number, and also a file without one, which reads as 0.
constexpr int32_t mapVersion = 1;

// The index is the ObjAllocType and the text is what the file has, so order and spelling both have
// to stay: "Thin" is read as 4, and 4 is written as "Thin".
const char* const allocNames[] = {"Invalid", "Thick", "Eager Zeroed Thick", "Zeroed thick", "Thin"};

struct DictionaryDeleter {
    void operator()(Dictionary* dictionary) const {
        Dictionary_Free(dictionary);
    }
};
using OwnedDictionary = std::unique_ptr<Dictionary, DictionaryDeleter>;

ObjAllocType ToAllocType(const std::string& name) {
    const auto found = std::find(std::begin(allocNames), std::end(allocNames), name);
    return found == std::end(allocNames)
               ? OBJ_ALLOC_NONE
               : static_cast<ObjAllocType>(found - std::begin(allocNames));
}

ObjLibError OpenMap(const std::string& nameSpaceUri, FileIOOpenAction action, PloxObjNPM* map) {
    const std::string path = PloxObjGetNPMPath(nameSpaceUri);
    if (path.empty()) {
        PLOXOBJ_LOG("Failed to determine NPM Path for '%s'\n", nameSpaceUri.c_str());
        return OBJLIB_INVALID;
    }
    // Write access and the mandatory lock are asked for even when the caller starts by reading,
    // since the lock has to last from there to the write.
    constexpr uint32_t access =
        FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MANDATORY_LOCK;
    FileIOResult result = FileIO_Open(&map->file, path.c_str(), access, action);
    // Waiting helps just with a file that somebody else has locked; other failures are reported at
    // once.
    for (int left = attempts - 1; result == FILEIO_LOCK_FAILED && left > 0; left--) {
        PLOXOBJ_LOG("Retrying to open file '%s'. %d retry/retries left.\n", path.c_str(), left);
        Util_Sleep(1);
        result = FileIO_Open(&map->file, path.c_str(), access, action);
    }
    // Turned into ENOENT without a log line, because callers compare with this very value to tell
    // a missing map from a failure.
    if (result == FILEIO_NOT_FOUND) {
        return ObjLibFromErrno(ENOENT);
    }
    const ObjLibError error = ObjLibFromFileIO(result);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to open file '%s': %s\n", path.c_str(), FileIO_ErrorEnglish(result));
    }
    return error;
}

// Number 3 and name allocType give the key object3.allocType. A missing value comes back empty,
// which LoadMap refuses.
std::string Text(Dictionary* dictionary, int32_t number, const char* name) {
    const Owned<char> value(Dict_GetString(dictionary, nullptr, "object%d.%s", number, name));
    return value == nullptr ? "" : value.get();
}

// Fills the map from the open file. After a failure the map can hold a part of the entries, so it
// must not be written back.
ObjLibError LoadMap(PloxObjNPM* map) {
    const OwnedDictionary dictionary(Dictionary_Create());
    MsgList* messages = nullptr;
    const bool isLoaded = Dictionary_LoadFile(dictionary.get(), &map->file, &messages);
    MsgList_Free(messages);
    if (!isLoaded) {
        PLOXOBJ_LOG("Failed to load dictionary from file.\n");
        return OBJLIB_INVALID;
    }
    const int32_t version = Dict_GetLong(dictionary.get(), 0, "version");
    if (version != mapVersion) {
        PLOXOBJ_LOG("Unsupported NPM version '%d'\n", version);
        return OBJLIB_UNSUPPORTED;
    }
    const Owned<char> uri(Dict_GetString(dictionary.get(), "", "nsObjectUri"));
    const Owned<char> policy(Dict_GetString(dictionary.get(), nullptr, "nsPolicy"));
    map->uri = uri == nullptr ? "" : uri.get();
    map->policy = policy == nullptr ? "" : policy.get();
    // The entries are numbered from 0 without gaps: with a count of 3, object0 to object2 have to
    // be there. PloxObjWriteNPM numbers them anew, so a removed one leaves no hole.
    const int32_t count = Dict_GetLong(dictionary.get(), 0, "numObjects");
    for (int32_t i = 0; i < count; i++) {
        const std::string object = Text(dictionary.get(), i, "objectUri");
        const std::string allocType = Text(dictionary.get(), i, "allocType");
        // One incomplete entry fails the whole map. Skipping it would lose the object for good at
        // the next write.
        if (object.empty() || allocType.empty()) {
            PLOXOBJ_LOG("No valid entry for %s for entry %d in NPM for '%s'!\n",
                        object.empty() ? "objectUri" : "allocType", i, map->uri.c_str());
            return OBJLIB_INVALID;
        }
        map->entries.push_back({object, ToAllocType(allocType)});
    }
    return OBJLIB_SUCCESS;
}

// The comparison is by exact text. The iterator points into map->entries and is good until these
// change; the end stands for no entry.
auto Find(PloxObjNPM* map, const std::string& uri) {
    const auto found = std::find_if(map->entries.begin(), map->entries.end(),
                                    [&](const PloxObjNPMEntry& entry) { return entry.uri == uri; });
    if (found == map->entries.end()) {
        Log("OBJLIB-PLOXOBJ : %s: Unable to find '%s' in NPM for '%s'!\n", "PloxObjReadNPM",
            uri.c_str(), map->uri.c_str());
    }
    return found;
}

// While the lock is held: nobody else's entries go with it.
ObjLibError PloxObjDeleteNPM(const PloxObjNPM& map) {
    // The name comes from the descriptor, so the file still has to be open here.
    const char* path = FileIO_Filename(&map.file);
    const int failure = File_UnlinkIfExists(path);
    if (failure == 0) {
        return OBJLIB_SUCCESS;
    }
    PLOXOBJ_LOG("Failed to unlink NPM '%s' : %s (%d).\n", path, Err_Errno2String(failure), failure);
    return ObjLibFromErrno(failure);
}

}  // namespace

void PloxObjNPM::Close() {
    if (!FileIO_IsValid(&file)) {
        return;
    }
    const FileIOResult result = FileIO_Close(&file);
    if (result != FILEIO_SUCCESS) {
        Warning("OBJLIB-PLOXOBJ : %s: Failed to close NPM: %s (%d)\n", "PloxObjReadNPM",
                FileIO_ErrorEnglish(result), result);
    }
}

// The folder /a/b gives /a/b/.npm. An empty result means that no path was found for the namespace,
// and OpenMap refuses it.
std::string PloxObjGetNPMPath(const std::string& nameSpaceUri) {
    const std::string folder = PloxObjGetNSPathFromUri(nameSpaceUri.c_str());
    if (folder.empty()) {
        PLOXOBJ_LOG("Failed to get path for namespace '%s'.\n", nameSpaceUri.c_str());
        return "";
    }
    return folder + "/.npm";
}

// On success the caller has the map and still holds its lock; on failure the file is closed, so
// that others don't wait for it.
ObjLibError PloxObjReadNPM(const std::string& nameSpaceUri, PloxObjNPM* map) {
    ObjLibError error = OpenMap(nameSpaceUri, FILEIO_OPEN, map);
    if (!PloxObjFailed(error)) {
        error = FileIO_GetSize(&map->file) == 0 ? ObjLibFromErrno(ENOENT) : LoadMap(map);
    }
    if (PloxObjFailed(error)) {
        map->Close();
    }
    return error;
}

ObjLibError PloxObjWriteNPM(PloxObjNPM* map) {
    // An empty map is refused since its file is to be deleted instead, and an entry without URI
    // since LoadMap would reject the whole file for it.
    if (map->entries.empty() ||
        std::any_of(map->entries.begin(), map->entries.end(),
                    [](const PloxObjNPMEntry& entry) { return entry.uri.empty(); })) {
        PLOXOBJ_LOG("Invalid npmData.\n");
        return OBJLIB_INVALID;
    }
    const OwnedDictionary dictionary(Dictionary_Create());
    Dictionary* dict = dictionary.get();
    Dict_SetLong(dict, mapVersion, "version");
    Dict_SetString(dict, map->uri.c_str(), "nsObjectUri");
    Dict_SetLong(dict, static_cast<int32_t>(map->entries.size()), "numObjects");
    if (!map->policy.empty()) {
        Dict_SetString(dict, map->policy.c_str(), "nsPolicy");
    }
    for (size_t i = 0; i < map->entries.size(); i++) {
        const PloxObjNPMEntry& entry = map->entries[i];
        const auto number = static_cast<int32_t>(i);
        Dict_SetString(dict, entry.uri.c_str(), "object%d.%s", number, "objectUri");
        // A value beyond OBJ_ALLOC_THIN would read past the end of the table, so it is written as
        // "Invalid".
        Dict_SetString(dict, allocNames[entry.allocType <= OBJ_ALLOC_THIN ? entry.allocType : 0],
                       "object%d.%s", number, "allocType");
    }
    for (int left = attempts; left > 0; left--) {
        MsgList* messages = nullptr;
        const bool isWritten = Dictionary_WriteFile(dict, &map->file, nullptr, &messages);
        MsgList_Free(messages);
        if (isWritten) {
            return OBJLIB_SUCCESS;
        }
        if (left > 1) {
            PLOXOBJ_LOG("Failed to write NPM for '%s', delay and retry.\n", map->uri.c_str());
            Util_Sleep(1);
        }
    }
    PLOXOBJ_LOG("Failed to write NPM for '%s'.\n", map->uri.c_str());
    return OBJLIB_INVALID;
}

// The policy is asked for before the map is locked: the answer may take its time.
ObjLibError PloxObjAddNewObjectToNPM(const PloxObjId& id, const char* nameSpace,
                                     ObjAllocType allocType) {
    const std::string owner = PloxObjGetNSObjUriFromPath(nameSpace);
    if (owner.empty()) {
        PLOXOBJ_LOG("Failed to obtain namespace object URI from path '%s'\n", nameSpace);
        return OBJLIB_INVALID;
    }
    const Owned<char> uri(PloxObjBuildURI(id));
    Owned<char> policy;
    ObjLibError error = OBJLIB_SUCCESS;
    // Just a new map needs the policy to be asked for; an existing one has its own. Should
    // somebody else write the map between this check and the lock, the policy in the file wins and
    // the one fetched here is dropped.
    if (!File_Exists(PloxObjGetNPMPath(owner).c_str())) {
        char* found = nullptr;
        error = PloxObjGetPolicy(owner.c_str(), &found);
        policy.reset(found);
        // An owner that doesn't support policies still gets a map, just without nsPolicy.
        if (error == OBJLIB_UNSUPPORTED) {
            error = OBJLIB_SUCCESS;
        } else if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Failed to acquire policy for namespace object '%s': %s *%lu)\n",
                        owner.c_str(), ObjLib_Err2String(error), error);
        }
    }
    PloxObjNPM map;
    if (!PloxObjFailed(error)) {
        error = OpenMap(owner, FILEIO_OPEN_CREATE, &map);
    }
    if (!PloxObjFailed(error)) {
        // The size tells under the lock who comes first: 0 means that the file was just created or
        // was left empty, and the map starts from here.
        if (FileIO_GetSize(&map.file) != 0) {
            error = LoadMap(&map);
        } else {
            map.uri = owner;
            map.policy = policy == nullptr ? "" : policy.get();
        }
    }
    if (!PloxObjFailed(error)) {
        const bool isNew = map.entries.empty();
        // Two kinds are told apart: OBJ_ALLOC_THIN stays, and other values, such as the one for
        // eager zeroed, are stored as thick.
        map.entries.push_back(
            {uri.get(), allocType == OBJ_ALLOC_THIN ? OBJ_ALLOC_THIN : OBJ_ALLOC_THICK});
        error = PloxObjWriteNPM(&map);
        // A new map that couldn't be written has no earlier entries to lose, so its file goes. The
        // file of one that had entries stays.
        if (PloxObjFailed(error) && isNew) {
            PloxObjDeleteNPM(map);
        }
    }
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to add object '%s' to NPM for '%s': %s (%lu).\n", uri.get(),
                    owner.c_str(), ObjLib_Err2String(error), error);
    }
    return error;
}

// A missing map and a missing entry both give ENOENT, which the caller can tell from other
// failures.
ObjLibError PloxObjRemoveObjectFromNPM(const std::string& nameSpaceUri, const std::string& uri) {
    PloxObjNPM map;
    ObjLibError error = PloxObjReadNPM(nameSpaceUri, &map);
    if (error == ObjLibFromErrno(ENOENT)) {
        PLOXOBJ_LOG("No NPM exists for '%s'!\n", nameSpaceUri.c_str());
        return error;
    }
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to read NPM for '%s': %s (%lu).\n", nameSpaceUri.c_str(),
                    ObjLib_Err2String(error), error);
        return error;
    }
    const auto entry = Find(&map, uri);
    if (entry == map.entries.end()) {
        return ObjLibFromErrno(ENOENT);
    }
    map.entries.erase(entry);
    // PloxObjWriteNPM refuses an empty map, so the last removal takes the file away, with the lock
    // still held.
    if (map.entries.empty()) {
        return PloxObjDeleteNPM(map);
    }
    error = PloxObjWriteNPM(&map);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to write NPM for '%s': %s (%lu).\n", nameSpaceUri.c_str(),
                    ObjLib_Err2String(error), error);
    }
    return error;
}

// Unlike in removal, a missing map or entry is a success: there is nothing to rename. The entry
// keeps its place and allocation type, so A, B with B renamed to C becomes A, C.
ObjLibError PloxObjUpdateNPMEntry(const std::string& nameSpaceUri, const std::string& oldUri,
                                  const std::string& newUri) {
    PloxObjNPM map;
    ObjLibError error = PloxObjReadNPM(nameSpaceUri, &map);
    if (error == ObjLibFromErrno(ENOENT)) {
        PLOXOBJ_LOG("No NPM exists for '%s'!\n", nameSpaceUri.c_str());
        return OBJLIB_SUCCESS;
    }
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to acquire policy from NPM for '%s': %s (%lu).\n", nameSpaceUri.c_str(),
                    ObjLib_Err2String(error), error);
        return error;
    }
    const auto entry = Find(&map, oldUri);
    if (entry == map.entries.end()) {
        return OBJLIB_SUCCESS;
    }
    entry->uri = newUri;
    // Also replaces the namespace URI that came from the file by the one the caller used.
    map.uri = nameSpaceUri;
    error = PloxObjWriteNPM(&map);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to write NPM for '%s': %s (%lu).\n", nameSpaceUri.c_str(),
                    ObjLib_Err2String(error), error);
    }
    return error;
}
