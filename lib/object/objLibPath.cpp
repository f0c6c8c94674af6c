// From ids and paths to back ends.
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include <string_view>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/filePath.h"
#include "io/fileVolume.h"
#include "object/objLib.h"
#include "object/objLibInt.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"
#include "system/utilPath.h"

namespace {

constexpr std::string_view volumeRoot = "/garn/volumes/";

// The file system's name as its kernel gives it, or an errno value.
int FileSystemType(const char* root, std::string* type) {
    const int descriptor = Posix_Open(root, O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) {
        return errno;
    }
    GarnAttributes attributes = {};
    attributes.query[0] = 32;
    int error = 0;
    if (Kernel_Ioctl(descriptor, IOCTLCMD_GARN_FS_GET_ATTR, &attributes) != 0) {
        error = errno;
        Log("OBJLIB-LIB: GARN_FS_GET_ATTR ioctl failed for '%s': %s (%d).\n", root,
            Err_Errno2String(error), error);
    }
    close(descriptor);
    type->assign(attributes.fsType, strnlen(attributes.fsType, sizeof attributes.fsType - 1));
    return error;
}

ObjType TypeOfFileSystem(std::string_view name) {
    static constexpr struct {
        std::string_view name;
        ObjType type;
    } types[] = {{"brel", OBJ_TYPE_BREL},
                 {"rero", OBJ_TYPE_RERO},
                 {"plox", OBJ_TYPE_PLOX},
                 {"PMEM", OBJ_TYPE_PMEM}};
    for (const auto& row : types) {
        if (row.name == name) {
            return row.type;
        }
    }
    return OBJ_TYPE_FILE;
}

// The path up to the "/" behind its volume; the whole path when there is none.
std::string_view RootOf(std::string_view path) {
    return path.substr(0, path.find('/', volumeRoot.size()));
}

char* NewText(std::string_view text) {
    return UtilSafeStrndup0(text.data(), text.size());
}

}  // namespace

ObjType ObjLibTypeOfID(const char* objectID) {
    const ObjLibState* state = ObjLibGetState();
    const char* end = objectID == nullptr ? nullptr : strstr(objectID, "://");
    if (state == nullptr || end == nullptr) {
        return OBJ_TYPE_FILE;
    }
    const auto length = static_cast<size_t>(end - objectID);
    for (ObjType type = OBJ_TYPE_PLOX; type < state->numTypes; type++) {
        const char* name = ObjLib_Type2Str(type);
        if (name != nullptr && strlen(name) == length && strncasecmp(objectID, name, length) == 0) {
            return type;
        }
    }
    return OBJ_TYPE_FILE;
}

ObjType ObjLibTypeOfObject(const ObjLibObject* object) {
    return ObjLib_Str2Type(object->backEnd->name);
}

const ObjLibBEInterface* ObjLibInterfaceOfID(const char* objectID) {
    return ObjLib_GetInterface(ObjLibTypeOfID(objectID));
}

ObjLibError ObjLib_GetObjType(const char* objectID, ObjType* type) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (objectID == nullptr || type == nullptr) {
        return OBJLIB_INVALID;
    }
    *type = ObjLibTypeOfID(objectID);
    return OBJLIB_SUCCESS;
}

bool ObjLib_IsFile(const char* objectID) {
    return ObjLibTypeOfID(objectID) == OBJ_TYPE_FILE;
}

bool ObjLib_IsPlox(const char* objectID) {
    return ObjLibTypeOfID(objectID) == OBJ_TYPE_PLOX;
}

bool ObjLib_IsBrel(const char* objectID) {
    return ObjLibTypeOfID(objectID) == OBJ_TYPE_BREL;
}

char* ObjLib_GetURIPrefix(ObjType type) {
    const char* name = ObjLib_Type2Str(type);
    return name == nullptr ? nullptr : NewText(std::string(name) + "://");
}

ObjLibError ObjLib_PathToVCFSRoot(const char* path, bool fallBack, char** root) {
    *root = nullptr;
    errno = 0;
    Owned<char> full(Util_GetCanonicalPath(path));
    if (full == nullptr) {
        if (!fallBack) {
            return errno == 0 ? OBJLIB_INVALID : ObjLibFromErrno(errno);
        }
        full.reset(File_FullPath(path));
        if (full == nullptr) {
            return ObjLibFromErrno(ENOENT);
        }
    }
    const std::string_view text = full.get();
    if (text.size() <= volumeRoot.size() || !text.starts_with(volumeRoot)) {
        return OBJLIB_INVALID;
    }
    *root = NewText(RootOf(text));
    return OBJLIB_SUCCESS;
}

ObjLibError ObjLib_PathToType(const char* path, ObjType* type) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (path == nullptr || type == nullptr) {
        return OBJLIB_INVALID;
    }
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        Log("OBJLIB-LIB: %s: Failed to get the fullpath for pathName: %s\n", "ObjLib_PathToType",
            path);
        return OBJLIB_INVALID;
    }
    // Whatever can't be asked keeps its objects in files.
    *type = OBJ_TYPE_FILE;
    if (!std::string_view(full.get()).starts_with(volumeRoot)) {
        return OBJLIB_SUCCESS;
    }
    char* found;
    const ObjLibError error = ObjLib_PathToVCFSRoot(full.get(), false, &found);
    const Owned<char> root(found);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB:  Failed to get VCFS root path for '%s': %s (%lu).\n", full.get(),
            ObjLib_Err2String(error), error);
        return OBJLIB_SUCCESS;
    }
    std::string name;
    if (const int failure = FileSystemType(root.get(), &name)) {
        Log("OBJLIB-LIB:  Failed to get fsType for '%s': %s (%lu).\n", root.get(),
            Err_Errno2String(failure), ObjLibFromErrno(failure));
        return OBJLIB_SUCCESS;
    }
    *type = TypeOfFileSystem(name);
    return OBJLIB_SUCCESS;
}

int64_t ObjLib_GetFreeSpace(const char* path) {
    ObjType type;
    if (ObjLib_PathToType(path, &type) != OBJLIB_SUCCESS) {
        return -1;
    }
    if (type != OBJ_TYPE_BREL) {
        return static_cast<int64_t>(File_GetFreeSpace(path, false));
    }
    const std::string root(RootOf(path));
    return static_cast<int64_t>(File_GetFreeSpace(root.c_str(), true));
}

ObjLibError ObjLib_GetNameSpaceObjectUniqueIdFromPath(const char* path, char** uniqueID) {
    constexpr const char* caller = "ObjLib_GetNameSpaceObjectUniqueIdFromPath";
    if (path == nullptr || *path == '\0') {
        Log("OBJLIB-LIB: %s : failed path is null or empty\n", caller);
        return OBJLIB_INVALID;
    }
    errno = 0;
    const Owned<char> canonical(Util_GetCanonicalPath(path));
    if (canonical == nullptr) {
        const int error = errno;
        Log("OBJLIB-LIB: %s : failed to obtain canonical path for '%s': %s (%d)\n", caller, path,
            Err_Errno2String(error), error);
        return error == 0 ? OBJLIB_INVALID : ObjLibFromErrno(error);
    }
    ObjType type;
    const ObjLibError error = ObjLib_PathToType(path, &type);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s: failed to figure out the backend type from the path: %s, Error: %s\n",
            caller, path, ObjLib_Err2String(error));
        return error;
    }
    if (!ObjLib_IsCapabilitySupported(type, "uniqueIdFromPath")) {
        return OBJLIB_UNSUPPORTED;
    }
    // "", "garn", "volumes" and the datastore come before the namespace.
    std::string_view rest = canonical.get();
    for (int i = 0; i < 4; i++) {
        const size_t slash = rest.find('/');
        if (slash == std::string_view::npos) {
            Log("OBJLIB-LIB: %s : failed - the canonical path %s of %s does not have all "
                "elements\n",
                caller, canonical.get(), path);
            return OBJLIB_INVALID;
        }
        rest.remove_prefix(slash + 1);
    }
    rest = rest.substr(0, rest.find('/'));
    if (rest.empty()) {
        Log("OBJLIB-LIB: %s : failed - the canonical path %s has no namespace\n", caller,
            canonical.get());
        return OBJLIB_INVALID;
    }
    *uniqueID = NewText(rest);
    return OBJLIB_SUCCESS;
}

bool ObjLib_AreInSameDatastore(const char* path1, const char* path2) {
    const Owned<char> id1(File_GetUniqueFileSystemID(path1));
    const Owned<char> id2(File_GetUniqueFileSystemID(path2));
    if (id1 == nullptr || id2 == nullptr) {
        return false;
    }
    if (strcmp(id1.get(), id2.get()) == 0) {
        return true;
    }
    constexpr std::string_view distributed = "/garn/volumes/brel:";
    const bool both = std::string_view(id1.get()).starts_with(distributed) &&
                      std::string_view(id2.get()).starts_with(distributed);
    const ObjLibBEInterface* interface = ObjLib_GetInterface(both ? OBJ_TYPE_BREL : OBJ_TYPE_FILE);
    return interface != nullptr && interface->AreInSameDatastore != nullptr &&
           interface->AreInSameDatastore(id1.get(), id2.get());
}

ObjLibError ObjLib_GenerateURI(const char* path, ObjType type, const char* uuid, char** uri) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (uuid == nullptr || uri == nullptr || path == nullptr) {
        return OBJLIB_INVALID;
    }
    if (type == 0) {
        const ObjLibError error = ObjLib_PathToType(path, &type);
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-LIB: %s: Failed to determine object type for path '%s': %s (%lu).\n",
                "ObjLib_GenerateURI", path, ObjLib_Err2String(error), error);
            return error;
        }
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    if (interface == nullptr || interface->GenerateURI == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const ObjLibError error = interface->GenerateURI(path, uuid, uri);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s: Failed to generate URI for path '%s', uuid '%s': %s (%lu).\n",
            "ObjLib_GenerateURI", path, uuid, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_IsLegacyUri(const char* objectID, bool* legacy) {
    *legacy = false;
    const ObjLibBEInterface* interface =
        objectID == nullptr ? nullptr : ObjLibInterfaceOfID(objectID);
    return interface == nullptr || interface->IsLegacyUri == nullptr
               ? OBJLIB_SUCCESS
               : interface->IsLegacyUri(objectID, legacy);
}

ObjLibError ObjLib_LegacyUri2New(const char* path, const char* legacyID, char** newID) {
    return ObjLibCallByID(legacyID, &ObjLibBEInterface::LegacyUri2New, path, legacyID, newID);
}

ObjLibError ObjLib_GetUniqueID(const char* objectID, char** uniqueID) {
    return uniqueID == nullptr
               ? OBJLIB_INVALID
               : ObjLibCallByID(objectID, &ObjLibBEInterface::GetUniqueID, objectID, uniqueID);
}

ObjLibError ObjLib_GetObjTypeVersion(const char* path, const ObjType* type, uint32_t* version) {
    ObjType found;
    if (type != nullptr) {
        found = *type;
    } else if (const ObjLibError error = ObjLib_PathToType(path, &found)) {
        return error;
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(found);
    return interface == nullptr || interface->GetObjTypeVersion == nullptr
               ? OBJLIB_UNSUPPORTED
               : interface->GetObjTypeVersion(path, version);
}

ObjLibError ObjLib_GetNsObjUsageByPath(const char* path, uint64_t* used, uint64_t* provisioned) {
    ObjType type;
    if (const ObjLibError error = ObjLib_PathToType(path, &type)) {
        Log("OBJLIB-LIB: %s : Failed to figure out the backend type from the path: %s",
            "ObjLib_GetNsObjUsageByPath", path);
        return error;
    }
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    return interface == nullptr || interface->GetNsObjUsageByPath == nullptr
               ? OBJLIB_UNSUPPORTED
               : interface->GetNsObjUsageByPath(path, used, provisioned);
}
