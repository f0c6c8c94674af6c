#include "plox/ploxLibAbandoned.h"

#include <string.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "plox/ploxLibIpcInt.h"
#include "plox/ploxLibLogInt.h"
#include "system/stdIO.h"
#include "system/utilPath.h"
#include "system/utilSleep.h"

const char* PloxLib_TrackingFilename = ".ploxObjList";
const char* AbandonedKeyword = "Abandoned";
const char* AsyncDeleteKeyword = "AsyncDelete";

namespace {

constexpr size_t lineLimit = 400;
constexpr int openTries = 30;
constexpr int openPauseUs = 5000;

using Stream = std::unique_ptr<FILE, int (*)(FILE*)>;

struct Entry {
    std::string_view keyword;
    std::string_view object;
};

// "Keyword: object". Neither for any other line.
Entry Parse(std::string_view line) {
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos) {
        return {};
    }
    const size_t object = line.find_first_not_of(" \t\v\f\r\n", colon + 1);
    return {line.substr(0, colon), line.substr(std::min(object, line.size()))};
}

bool Matches(const Entry& entry, const char* keyword) {
    return keyword != nullptr
               ? entry.keyword == keyword
               : entry.keyword == AbandonedKeyword || entry.keyword == AsyncDeleteKeyword;
}

bool WriteEntry(FileIODescriptor* file, const char* keyword, const char* object) {
    const std::string line = std::string(keyword) + ": " + object + "\n";
    return FileIO_Write(file, line.data(), line.size(), nullptr) == FILEIO_SUCCESS;
}

// From the start of the file on, until the callback returns FALSE. The status is that of the last
// line read.
template <typename TakeLine>
StdIOStatus ReadLines(FILE* stream, TakeLine&& takeLine) {
    for (;;) {
        char* text;
        size_t length;
        const StdIOStatus status = StdIO_ReadNextLine(stream, &text, lineLimit, &length);
        const Owned<char> owned(text);
        if (status != StdIO_Success || !takeLine(std::string_view(text, length))) {
            return status;
        }
    }
}

// The tracking file without these entries; FALSE when nothing may be replaced.
bool CopyOthers(FileIODescriptor* file, FileIODescriptor* temporary, uint32_t count,
                const char* const* objects, const char* keyword) {
    const char* caller = "PloxLib_UntrackAbandonedObjects";
    const char* path = FileIO_Filename(file);
    const Stream source(FileIO_DescriptorToStream(file, true), fclose);
    if (source == nullptr) {
        PLOX_REPORT("%s: failed to open stream for tracking file %s", caller, path);
        return false;
    }
    Stream target(FileIO_DescriptorToStream(temporary, true), fclose);
    if (target == nullptr) {
        PLOX_REPORT("%s: failed to open stream for temp tracking file %s", caller,
                    FileIO_Filename(temporary));
        return false;
    }
    bool isWritten = true;
    const StdIOStatus status = ReadLines(source.get(), [&](std::string_view line) {
        const Entry entry = Parse(line);
        if (Matches(entry, keyword) &&
            std::any_of(objects, objects + count,
                        [&](const char* object) { return entry.object == object; })) {
            return true;
        }
        const std::string copy = std::string(line) + "\n";
        isWritten = fwrite(copy.data(), 1, copy.size(), target.get()) == copy.size();
        if (!isWritten) {
            PLOX_REPORT("%s: failed to write line \"%s\" to temp file %s", caller, copy.c_str(),
                        FileIO_Filename(temporary));
        }
        return isWritten;
    });
    if (status == StdIO_Error) {
        PLOX_REPORT("%s: error reading tracking file (%s), leaving unmodified", caller, path);
        return false;
    }
    if (fclose(target.release()) != 0 || !isWritten || FileIO_Sync(temporary) != FILEIO_SUCCESS) {
        PLOX_REPORT("%s: error updating tracking file (%s), leaving unmodified", caller, path);
        return false;
    }
    return true;
}

}  // namespace

char* PloxLib_ObjectTrackingFile(const char* path) {
    constexpr std::string_view root = "/garn/volumes/";
    const Owned<char> canonical(path == nullptr ? nullptr : Util_GetCanonicalPath(path));
    if (canonical == nullptr) {
        return nullptr;
    }
    const std::string_view text = canonical.get();
    const size_t datastoreEnd =
        text.starts_with(root) ? text.find('/', root.size()) : std::string_view::npos;
    if (datastoreEnd == std::string_view::npos) {
        return nullptr;
    }
    const std::string nameSpace(text.substr(0, text.find('/', datastoreEnd + 1)));
    return File_PathJoin(nameSpace.c_str(), PloxLib_TrackingFilename);
}

bool PloxLib_OpenObjectTrackingFile(FileIODescriptor* file, const char* path, bool create,
                                    bool append) {
    FileIO_Invalidate(file);
    const Owned<char> trackingFile(PloxLib_ObjectTrackingFile(path));
    if (trackingFile == nullptr) {
        PLOX_REPORT("%s: Failed to find tracking file for path %s", __func__, path);
        return false;
    }
    uint32_t access =
        FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MANDATORY_LOCK;
    if (append) {
        access |= FILEIO_OPEN_ACCESS_APPEND;
    }
    FileIOResult result = FILEIO_LOCK_FAILED;
    for (int i = 0; i < openTries && result == FILEIO_LOCK_FAILED; i++) {
        if (i > 0) {
            Util_Usleep(openPauseUs);
        }
        result = FileIO_Open(file, trackingFile.get(), access,
                             create ? FILEIO_OPEN_CREATE : FILEIO_OPEN);
    }
    if (result != FILEIO_SUCCESS) {
        PLOX_REPORT("%s: Failed to open object tracking file %s with error %d", __func__,
                    trackingFile.get(), result);
        return false;
    }
    return true;
}

void PloxLib_CloseObjectTrackingFile(FileIODescriptor* file) {
    if (!FileIO_IsValid(file)) {
        return;
    }
    const std::string path = FileIO_Filename(file);
    const int64_t size = FileIO_GetSize(file);
    if (size < 0) {
        PLOX_WARN("%s: Failed to get size of object tracking file %s", __func__, path.c_str());
    }
    // As long as it is locked: the next one to open it may add an entry at once.
    if (size == 0 && File_Unlink(path.c_str()) != 0) {
        PLOX_REPORT("%s: Failed to unlink empty object tracking file %s", __func__, path.c_str());
    }
    if (FileIO_Close(file) != FILEIO_SUCCESS) {
        PLOX_REPORT("%s: Failed to close object tracking file %s", __func__, path.c_str());
    }
}

void PloxLib_TrackAbandonedObject(const char* path, const char* objectId) {
    PLOX_LOG_AT(10, "%s: Abandoning object %s, basePath = %s", __func__, objectId, path);
    FileIODescriptor file;
    if (!PloxLib_OpenObjectTrackingFile(&file, path, true, true)) {
        PLOX_REPORT("%s: Failed to open tracking file...leaking %s", __func__, objectId);
    } else {
        if (!WriteEntry(&file, AbandonedKeyword, objectId)) {
            PLOX_REPORT("%s: Failed to write abandoned Plox...leaking %s", __func__, objectId);
        } else if (FileIO_Sync(&file) != FILEIO_SUCCESS) {
            PLOX_REPORT("%s: Failed to sync %s to disk, %s might be leaked", __func__,
                        FileIO_Filename(&file), objectId);
        } else {
            PLOX_LOG_AT(10, "%s: Tracking abandoned Plox %s", __func__, objectId);
        }
        PloxLib_CloseObjectTrackingFile(&file);
    }
    PloxLib_QueueNamespaceForAbandonedScan(path, false, objectId);
}

PloxLibError PloxLib_DeletePloxAsync(const char* path, const char* ploxId) {
    FileIODescriptor file;
    if (!PloxLib_OpenObjectTrackingFile(&file, path, true, true)) {
        PLOX_WARN("%s: Failed to open tracking file %s:%s", __func__, path, ploxId);
        return PLOXLIB_SYSTEM;
    }
    PloxLibError error = PLOXLIB_SYSTEM;
    if (!WriteEntry(&file, AsyncDeleteKeyword, ploxId)) {
        PLOX_WARN("%s: Failed to write tracking file %s:%s", __func__, path, ploxId);
    } else if (FileIO_Sync(&file) != FILEIO_SUCCESS) {
        PLOX_WARN("%s: Failed to sync tracking file %s:%s", __func__, path, ploxId);
    } else {
        error = PLOXLIB_SUCCESS;
    }
    PloxLib_CloseObjectTrackingFile(&file);
    if (error == PLOXLIB_SUCCESS) {
        PLOX_LOG_AT(10, "%s: Queuing namespace %s:%s", __func__, path, ploxId);
        PloxLib_QueueNamespaceForAbandonedScan(path, true, ploxId);
    }
    PLOX_LOG_AT(10, "%s: %s:%s Completed with: %s", __func__, path, ploxId,
                PloxLib_Err2String(error));
    return error;
}

void PloxLib_InitiateAbandonedObjectScan(const char* containerId) {
    auto request = PloxMessage(ploxd__proto__initiate_abandoned_object_scan_request__init);
    request.container_uuid = PloxText(containerId);
    const PloxExchange answer(request, ploxd__proto__initiate_abandoned_object_scan_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("Failed with error %d msg %s", answer.error, PloxLib_Err2String(answer.error));
    }
}

void PloxLib_QueueNamespaceForAbandonedScan(const char* path, bool asyncDelete,
                                            const char* ploxId) {
    auto request = PloxMessage(ploxd__proto__queue_namespace_for_abandoned_scan_request__init);
    request.object_namespace = PloxText(path);
    request.async_delete = asyncDelete;
    request.plox = PloxText(ploxId);
    const PloxExchange answer(request,
                              ploxd__proto__queue_namespace_for_abandoned_scan_response__init);
    if (answer.error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("%s: Failed with error %d msg %s", __func__, answer.error,
                    PloxLib_Err2String(answer.error));
    }
}

void PloxLib_GetAbandonedObjects(FileIODescriptor* file, const char* path, const char* keyword,
                                 uint32_t* count, char*** objects) {
    PLOX_LOG_AT(10, "%s: Getting abandoned objects, basePath = %s", __func__, path);
    if (count != nullptr) {
        *count = 0;
    }
    if (objects == nullptr) {
        return;
    }
    *objects = nullptr;
    if (path == nullptr || count == nullptr || !FileIO_IsValid(file)) {
        return;
    }
    const char* name = FileIO_Filename(file);
    if (FileIO_Seek(file, 0, SEEK_SET) != 0) {
        PLOX_REPORT("%s: Failed seeking to beginning of %s", __func__, name);
        return;
    }
    const Stream stream(FileIO_DescriptorToStream(file, true), fclose);
    if (stream == nullptr) {
        PLOX_REPORT("%s: Could not make stream for tracking file %s", __func__, name);
        return;
    }
    std::vector<Owned<char>> found;
    const char* caller = __func__;
    const StdIOStatus status = ReadLines(stream.get(), [&](std::string_view line) {
        const Entry entry = Parse(line);
        if (entry.keyword.data() == nullptr) {
            PLOX_WARN("%s: Unparseable line in tracking file %s: [%s]", caller, name, line.data());
        } else if (Matches(entry, keyword)) {
            found.emplace_back(UtilSafeStrndup0(entry.object.data(), entry.object.size()));
            PLOX_LOG_AT(10, "%s: Adding object, basePath: %s, object: %s", caller, path,
                        found.back().get());
        }
        return true;
    });
    if (status == StdIO_Error) {
        PLOX_REPORT("%s: Tracking file %s could not be completely read, status = %d", __func__,
                    name, status);
        return;
    }
    if (found.empty()) {
        return;
    }
    *count = static_cast<uint32_t>(found.size());
    *objects = static_cast<char**>(UtilSafeCalloc0(found.size(), sizeof(char*)));
    std::transform(found.begin(), found.end(), *objects,
                   [](Owned<char>& object) { return object.release(); });
}

void PloxLib_UntrackAbandonedObjects(FileIODescriptor* file, uint32_t count,
                                     const char* const* objects, const char* keyword) {
    if (!FileIO_IsValid(file)) {
        PLOX_REPORT("%s: tracking file isn't open", __func__);
        return;
    }
    const std::string path = FileIO_Filename(file);
    FileIODescriptor temporary;
    FileIO_Invalidate(&temporary);
    if (FileIO_AtomicTempFile(file, &temporary) != FILEIO_SUCCESS) {
        PLOX_REPORT("%s: can't create temp file for %s", __func__, path.c_str());
        return;
    }
    const std::string temporaryPath = FileIO_Filename(&temporary);
    if (FileIO_Seek(file, 0, SEEK_SET) != 0) {
        PLOX_REPORT("%s: failed to seek to beginning of %s", __func__, path.c_str());
    } else if (CopyOthers(file, &temporary, count, objects, keyword) &&
               !FileIO_AtomicUpdate(&temporary, file)) {
        PLOX_REPORT("%s: error replacing tracking file (%s) with temp file", __func__,
                    path.c_str());
    }
    if (FileIO_IsValid(&temporary) && FileIO_Close(&temporary) != FILEIO_SUCCESS) {
        PLOX_REPORT("%s: failed to close temp file %s", __func__, temporaryPath.c_str());
    }
    if (File_UnlinkIfExists(temporaryPath.c_str()) != 0) {
        PLOX_REPORT("%s: Failed to unlink temporary object tracking file %s", __func__,
                    temporaryPath.c_str());
    }
}
