#include "plox/ploxLibMetaCache.h"

#include <endian.h>
#include <errno.h>
#include <string.h>

#include <string>
#include <string_view>

#include "base/owned.h"
#include "base/str.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"
#include "system/err.h"
#include "system/posix.h"
#include "system/stdIO.h"

namespace {

constexpr size_t lineLimit = 8192;  // with its end
constexpr int logLevel = 12;

// The key that comes last in a file, so that a file without it was cut.
constexpr char versionKey[] = "version";
// Set while the array may have other metadata than the file.
constexpr char inconsistentKey[] = "metadataInconsistent";

bool IsMarked(const DDB* metadata) {
    const Owned<char> value(DDBGet(metadata, inconsistentKey));
    return value != nullptr && strcmp(value.get(), "TRUE") == 0;
}

// A line is: key = "value"
bool AddLine(const std::string& line, DDB* metadata) {
    constexpr std::string_view equals = " = \"";
    const size_t keyLength = line.find(' ');
    if (keyLength == std::string::npos || keyLength == 0 ||
        line.compare(keyLength, equals.size(), equals) != 0) {
        return false;
    }
    const std::string value = line.substr(keyLength + equals.size());
    const size_t length = value.find('"');
    if (value.empty() || length == 0) {
        return false;
    }
    DDBSet(metadata, line.substr(0, keyLength).c_str(), "%s", value.substr(0, length).c_str());
    return true;
}

// Whether the entry reads back as it is.
bool FitsFormat(const DDBEntry& entry) {
    return *entry.key != '\0' && *entry.key != '#' && strpbrk(entry.key, " \r\n") == nullptr &&
           strpbrk(entry.value, "\"\r\n") == nullptr;
}

// FALSE when the format can't hold the set.
bool Compose(const DDB& metadata, std::string* text) {
    for (const DDBEntry* entry = metadata.entries; entry != nullptr; entry = entry->next) {
        if (*entry->value == '\0') {
            PLOX_LOG_AT(logLevel, "%s: [VP BUG] Empty value for key '%s', dropping!\n",
                        "PloxLibMetaCache_Write", entry->key);
            continue;
        }
        const std::string line = std::string(entry->key) + " = \"" + entry->value + "\"\n";
        if (line.size() > lineLimit) {
            PLOX_LOG_AT(logLevel, " Descriptor maximum line limit exceeded %s:%zu (%zu).\n",
                        line.c_str(), line.size(), lineLimit);
            return false;
        }
        if (!FitsFormat(*entry)) {
            PLOX_LOG_AT(logLevel, " Key or value can't be kept in a file: %s", line.c_str());
            return false;
        }
        *text += line;
    }
    return true;
}

PloxLibError WriteAndClose(FileIODescriptor* file, const char* path, const std::string& text,
                           bool sync) {
    FileIOResult result = FileIO_Write(file, text.data(), text.size(), nullptr);
    if (result == FILEIO_SUCCESS && sync) {
        result = FileIO_Sync(file);
    }
    const FileIOResult closed = FileIO_Close(file);
    if (result == FILEIO_SUCCESS) {
        result = closed;
    }
    if (result != FILEIO_SUCCESS) {
        PLOX_LOG_AT(logLevel, " Error writing to file '%s': %d (%s).\n", path, result,
                    FileIO_ErrorEnglish(result));
    }
    return PloxLib_MakeErrorFromFileIO(result);
}

}  // namespace

char* PloxLibMetaCache_GetFilePath(const char* ploxId, const char* nameSpace) {
    return ploxId == nullptr || nameSpace == nullptr
               ? nullptr
               : Str_SafeAsprintf(nullptr, "%s%s%s%s%s", nameSpace, "/", ".", ploxId, ".meta");
}

bool PloxLibMetaCache_GetRepoPath(const char* containerId, const char* name, char** path) {
    uint64_t halves[2];
    if (!PloxLib_GetContainerIdFromString(containerId, reinterpret_cast<uint8_t*>(halves))) {
        return false;
    }
    *path = Str_SafeAsprintf(nullptr, "/garn/volumes/plox:%016lx-%016lx/%s", be64toh(halves[0]),
                             be64toh(halves[1]), name);
    return true;
}

PloxLibError PloxLibMetaCache_ReadData(const char* ploxId, const char* nameSpace, DDB** metadata) {
    *metadata = nullptr;
    if (nameSpace == nullptr) {
        PLOX_LOG_AT(logLevel, "%s: No namespace provided to read metadata cache for plox '%s'\n",
                    __func__, ploxId);
        return PLOXLIB_BAD_PARAM;
    }
    if (PloxLibMetaCache_MemGetDDB(ploxId, metadata)) {
        return PLOXLIB_SUCCESS;
    }
    const Owned<char> path(PloxLibMetaCache_GetFilePath(ploxId, nameSpace));
    if (path == nullptr || !File_Exists(path.get())) {
        PLOX_LOG_AT(logLevel, "%s: Metadata cache '%s' for Plox '%s' does not exist\n", __func__,
                    path.get(), ploxId);
        return PLOXLIB_NOT_FOUND;
    }
    DDB* found;
    PloxLibError error = PloxLibMetaCache_Read(path.get(), &found);
    OwnedDDB set(found);
    if (error == PLOXLIB_SUCCESS && IsMarked(set.get())) {
        PLOX_LOG_AT(logLevel, " %s: Inconsistent metadata cache '%s' detected!\n", __func__,
                    path.get());
        error = PLOXLIB_BAD_PARAM;
    }
    const Owned<char> version(DDBGet(set.get(), versionKey));
    if (error == PLOXLIB_SUCCESS && version == nullptr) {
        PLOX_LOG_AT(logLevel, "%s: Incomplete metadata cache '%s'\n", __func__, path.get());
        error = PLOXLIB_BAD_PARAM;
    }
    if (error != PLOXLIB_SUCCESS) {
        PloxLibMetaCache_InvalidateCache(ploxId, nameSpace);
        return error;
    }
    PloxLibMetaCache_MemInsertDDB(ploxId, set.get());
    *metadata = set.release();
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLibMetaCache_Read(const char* path, DDB** metadata) {
    *metadata = nullptr;
    FILE* opened = Posix_Fopen(path, "re");
    if (opened == nullptr) {
        return PloxLib_MakeErrorFromSystem(errno);
    }
    const std::unique_ptr<FILE, int (*)(FILE*)> file(opened, fclose);
    PLOX_LOG_AT(logLevel, "%s: Opened metadata cache '%s'\n", __func__, path);
    OwnedDDB set(DDBCreate());
    char* text;
    while (StdIO_ReadNextLine(file.get(), &text, lineLimit, nullptr) == StdIO_Success) {
        const Owned<char> owned(text);
        const std::string line = text;
        if (line.starts_with('#') || line.find_first_not_of(" \t") == std::string::npos) {
            continue;
        }
        if (!AddLine(line, set.get())) {
            PLOX_LOG_AT(logLevel, " Invalid content in DDB File %s.\n", text);
            return PLOXLIB_BAD_PARAM;
        }
    }
    PLOX_LOG_AT(logLevel, "%s: Closed metadata cache '%s'\n", __func__, path);
    if (set->count == 0) {
        PLOX_LOG_AT(logLevel, "%s: No metadata found in cache '%s'\n", __func__, path);
        return PLOXLIB_BAD_PARAM;
    }
    *metadata = set.release();
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLibMetaCache_WriteData(const char* ploxId, const char* nameSpace, DDB* metadata,
                                        bool replace) {
    if (nameSpace == nullptr) {
        PLOX_LOG_AT(logLevel, "%s: No namespace provided to write metadata cache for plox '%s'\n",
                    __func__, ploxId);
        PloxLibMetaCache_PurgeCache(ploxId);
        return PLOXLIB_BAD_PARAM;
    }
    if (metadata == nullptr) {
        PLOX_LOG_AT(logLevel, "%s: No metadata provided to write metadata cache for plox '%s'\n",
                    __func__, ploxId);
        return PLOXLIB_BAD_PARAM;
    }
    DDBSet(metadata, versionKey, "%s", "2");
    const Owned<char> path(PloxLibMetaCache_GetFilePath(ploxId, nameSpace));
    const PloxLibError error = PloxLibMetaCache_Write(path.get(), metadata, replace);
    if (error != PLOXLIB_SUCCESS) {
        PloxLibMetaCache_InvalidateCache(ploxId, nameSpace);
    }
    if (error != PLOXLIB_SUCCESS || IsMarked(metadata)) {
        PloxLibMetaCache_PurgeCache(ploxId);
    } else {
        PloxLibMetaCache_MemInsertDDB(ploxId, metadata);
    }
    return error;
}

PloxLibError PloxLibMetaCache_Write(const char* path, const DDB* metadata, bool replace) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    const FileIOResult result =
        FileIO_Create(&file, path, FILEIO_OPEN_ACCESS_WRITE,
                      replace ? FILEIO_OPEN_REPLACE : FILEIO_OPEN_TRUNCATE, 0600);
    if (result != FILEIO_SUCCESS) {
        PLOX_LOG_AT(logLevel, " Error creating file '%s': %d (%s).\n", path, result,
                    FileIO_ErrorEnglish(result));
        return PloxLib_MakeErrorFromFileIO(result);
    }
    std::string text;
    if (!Compose(*metadata, &text)) {
        FileIO_Close(&file);
        return PLOXLIB_SYSTEM;
    }
    // The mark must be there before the array changes, also after a power cut.
    return WriteAndClose(&file, path, text, IsMarked(metadata));
}

PloxLibError PloxLibMetaCache_InvalidateCache(const char* ploxId, const char* nameSpace) {
    const Owned<char> path(PloxLibMetaCache_GetFilePath(ploxId, nameSpace));
    if (path == nullptr) {
        PLOX_LOG_AT(logLevel, " %s: Invalid ploxID (%s) or namespace (%s)\n", __func__, ploxId,
                    nameSpace);
        return PLOXLIB_BAD_PARAM;
    }
    const int error = File_UnlinkIfExists(path.get());
    if (error != 0) {
        PLOX_LOG_AT(logLevel, " %s: Failed to destroy cache '%s': %s\n", __func__, path.get(),
                    Err_Errno2String(error));
        return PloxLib_MakeErrorFromSystem(error);
    }
    PLOX_LOG_AT(logLevel, " %s: Unlinked metadata cache '%s'\n", __func__, path.get());
    return PLOXLIB_SUCCESS;
}

PloxLibError PloxLibMetaCache_Copy(const DDB* source, DDB* destination) {
    if (source == nullptr || destination == nullptr) {
        PLOX_LOG_AT(logLevel, " %s: Need valid src (%p) and dst (%p) dictionaries!\n", __func__,
                    static_cast<const void*>(source), static_cast<void*>(destination));
        return PLOXLIB_BAD_PARAM;
    }
    for (const DDBEntry* entry = source->entries; entry != nullptr; entry = entry->next) {
        if (*entry->value == '\0') {
            DDBEntryRemove(destination, entry->key);
        } else {
            DDBSet(destination, entry->key, "%s", entry->value);
        }
    }
    return PLOXLIB_SUCCESS;
}

void PloxLibMetaCache_CopyDDB(const DDB* source, DDB* destination) {
    while (destination->entries != nullptr) {
        DDBEntryRemove(destination, destination->entries->key);
    }
    for (const DDBEntry* entry = source->entries; entry != nullptr; entry = entry->next) {
        DDBSet(destination, entry->key, "%s", entry->value);
    }
}

DDB* PloxLibMetaCache_DuplicatedDDB(const DDB* metadata) {
    DDB* copy = DDBCreate();
    PloxLibMetaCache_CopyDDB(metadata, copy);
    return copy;
}

void PloxLibMetaCache_Log(const char* ploxId, const DDB* metadata) {
    if (ploxId == nullptr || metadata == nullptr || ploxLibLogLevel < 14) {
        return;
    }
    PLOX_LOG(" %s got plox %s keys %u\n", __func__, ploxId, metadata->count);
    DDBDumpToLog(metadata);
}
