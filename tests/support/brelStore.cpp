#include "support/brelStore.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/bitVector.h"
#include "base/util.h"
#include "platform/kernel.h"

namespace fs = std::filesystem;

namespace {

constexpr char prefix[] = "brel://";
constexpr char archivePrefix[] = "rero://";  // as long

BrelStore* store;
std::atomic<int> lastNumber;
std::thread preparation;

void EndPreparation() {
    if (preparation.joinable()) {
        preparation.join();
    }
}

struct Object : ObjLibObject {
    int descriptor;
    std::string* id;
};

Object* Of(ObjLibObject* object) {
    return static_cast<Object*>(object);
}

std::string FileOf(ObjLibObject* object) {
    return store->FileOf(*Of(object)->id);
}

ObjLibError Errno() {
    return ObjLib_MakeError(OBJLIB_ERRNO, static_cast<uint64_t>(errno));
}

ObjLibError Ask(const char* operation) {
    return store->interfere ? store->interfere(operation) : OBJLIB_SUCCESS;
}

// Not one that another process has made.
char* NewID(const char* kind = prefix) {
    std::string id;
    do {
        id = kind + std::to_string(++lastNumber);
    } while (fs::exists(store->FileOf(id)));
    return UtilSafeStrdup0(id.c_str());
}

char* NewLike(ObjLibObject* object) {
    return NewID(Of(object)->id->starts_with(archivePrefix) ? archivePrefix : prefix);
}

// Reports the end of a copy, as storage reports each of its steps.
ObjLibError Copy(const std::string& from, const std::string& to, ObjProgress* progress) {
    fs::copy_file(from, to, fs::copy_options::overwrite_existing);
    if (progress == nullptr || progress->function == nullptr) {
        return OBJLIB_SUCCESS;
    }
    progress->done = progress->total;
    return progress->function(progress) ? OBJLIB_SUCCESS : OBJLIB_CANCELLED;
}

void NoteKeys(const ObjExtParams* params) {
    store->lastKeys.clear();
    for (const DDBEntry* entry = params->keys != nullptr ? params->keys->entries : nullptr;
         entry != nullptr; entry = entry->next) {
        store->lastKeys += std::string(entry->key) + "=" + entry->value + " ";
    }
}

extern const ObjLibBE backEnd;
extern const ObjLibBE archives;

std::map<std::string, int> handles;  // open ones, by their objects
std::set<std::string> obsolete;      // objects that go with their last handle

ObjLibError Create(ObjCreateParams* params) {
    const ObjLibError error = Ask("Create");
    const bool isArchive = params->extParams->objType == OBJ_TYPE_RERO;
    if (error == OBJLIB_SUCCESS && isArchive) {
        free(params->objectID);
        params->objectID = NewID(archivePrefix);
        return Copy(store->FileOf(params->extParams->backEndText), store->FileOf(params->objectID),
                    nullptr);
    }
    if (error == OBJLIB_SUCCESS && params->extParams->backEndText != nullptr) {
        free(params->objectID);
        params->objectID = UtilSafeStrdup0(params->extParams->backEndText);
        return error;  // it is there already
    } else if (error == OBJLIB_SUCCESS) {
        free(params->objectID);
        params->objectID = NewID();
    }
    if (error == OBJLIB_SUCCESS) {
        WriteFile(store->FileOf(params->objectID), "");
        fs::resize_file(store->FileOf(params->objectID), params->size);
        NoteKeys(params->extParams);
    }
    return error;
}

ObjLibError Open(const ObjOpenParams* params, size_t recordSize, ObjLibObject** result) {
    ObjLibError error = Ask("Open");
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    const int descriptor = open(store->FileOf(params->objectID).c_str(), O_RDWR | O_CLOEXEC);
    if (descriptor < 0) {
        return Errno();
    }
    auto* object = static_cast<Object*>(UtilSafeCalloc0(1, sizeof(Object) + recordSize));
    object->backEnd =
        std::string(params->objectID).starts_with(archivePrefix) ? &archives : &backEnd;
    object->record = reinterpret_cast<ObjLibHandleRecord*>(object + 1);
    *reinterpret_cast<ObjLibObject**>(object + 1) = object;
    object->descriptor = descriptor;
    object->id = new std::string(params->objectID);
    handles[*object->id]++;
    *result = object;
    return OBJLIB_SUCCESS;
}

ObjLibError Close(ObjLibObject* object) {
    close(Of(object)->descriptor);
    if (--handles[*Of(object)->id] == 0 && obsolete.erase(*Of(object)->id) != 0) {
        unlink(FileOf(object).c_str());
    }
    delete Of(object)->id;
    free(object);
    return OBJLIB_SUCCESS;
}

ObjLibError Unlink(const char* objectID, uint32_t, const char*) {
    const ObjLibError error = Ask("Unlink");
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    return unlink(store->FileOf(objectID).c_str()) == 0 ? OBJLIB_SUCCESS : Errno();
}

ObjLibError Queue(ObjLibObject* object, const ObjIORequest* request) {
    const int descriptor = Of(object)->descriptor;
    const auto count = static_cast<int>(request->count);
    const auto offset = static_cast<off_t>(request->offset);
    const ssize_t done = request->write != 0 ? pwritev(descriptor, request->entries, count, offset)
                                             : preadv(descriptor, request->entries, count, offset);
    if (done < 0) {
        return Errno();
    }
    return static_cast<uint64_t>(done) == request->length ? OBJLIB_SUCCESS : OBJLIB_READ_EOF;
}

ObjLibError Truncate(ObjLibObject* object, uint64_t size, uint64_t) {
    return ftruncate(Of(object)->descriptor, static_cast<off_t>(size)) == 0 ? OBJLIB_SUCCESS
                                                                            : Errno();
}

ObjLibError SizeOf(const std::string& file, ObjAllocSizeInfo* info) {
    struct stat status;
    if (stat(file.c_str(), &status) != 0) {
        return Errno();
    }
    info->logicalSize = static_cast<uint64_t>(status.st_size);
    info->allocatedSize = static_cast<uint64_t>(status.st_blocks) * 512;
    return OBJLIB_SUCCESS;
}

ObjLibError PrepareSnapshot(ObjLibObject* object, ObjSnapshotParams* params, ObjExtParams* copy) {
    store->lastFlags = params->flags;
    store->lastAllocType = copy->allocType;
    params->result = Ask("PrepareSnapshot");
    if (params->result == OBJLIB_SUCCESS) {
        params->objectID = NewLike(object);
        params->result = Copy(FileOf(object), store->FileOf(params->objectID), &params->progress);
    }
    if (!store->preparesLater || params->completion == nullptr) {
        return params->result;
    }
    EndPreparation();
    preparation = std::thread([params] { params->completion(params); });
    return OBJLIB_PENDING;
}

ObjLibError Snapshot(ObjLibObject* object, ObjSnapshotParams* params, ObjExtParams* copy) {
    constexpr uint32_t replaces = 0x100;
    store->lastFlags = params->flags;
    store->lastPriority = params->priority;
    store->lastAllocType = copy->allocType;
    NoteKeys(copy);
    const ObjLibError error = Ask("Snapshot");
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    if ((params->flags & replaces) != 0) {
        obsolete.insert(*Of(object)->id);
    }
    if (params->objectID == nullptr) {
        params->objectID = NewLike(object);
    }
    return Copy(FileOf(object), store->FileOf(params->objectID), &params->progress);
}

ObjLibError Clone(ObjLibObject* object, ObjCloneParams* params, ObjExtParams*) {
    store->lastFlags = params->flags;
    store->lastAllocType = params->allocType;
    const ObjLibError error = Ask("Clone");
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    if (params->objectID == nullptr) {
        params->objectID = NewLike(object);
    }
    return Copy(FileOf(object), store->FileOf(params->objectID), &params->progress);
}

ObjLibError RevertSnapshot(ObjLibObject* object, ObjLibObject* snapshot, uint64_t progress) {
    const ObjLibError error = Ask("RevertSnapshot");
    return error != OBJLIB_SUCCESS
               ? error
               : Copy(FileOf(snapshot), FileOf(object), reinterpret_cast<ObjProgress*>(progress));
}

// Calls the function with each chunk of a range that the condition holds for.
template <typename Condition, typename Function>
void ForEachChunk(uint64_t offset, uint64_t length, uint64_t chunkSize, Condition condition,
                  Function function) {
    for (uint64_t i = 0; i * chunkSize < length; i++) {
        const uint64_t start = offset + i * chunkSize;
        if (condition(start, std::min(chunkSize, offset + length - start))) {
            function(i, start);
        }
    }
}

std::string ReadChunk(ObjLibObject* object, uint64_t start, uint64_t length) {
    std::string chunk(length, '\0');
    EXPECT_GE(pread(Of(object)->descriptor, chunk.data(), length, static_cast<off_t>(start)), 0);
    return chunk;
}

ObjLibError GetAllocatedBitmap(ObjLibObject* object, uint64_t offset, uint64_t length,
                               uint64_t chunkSize, void* bitmap, uint64_t argument) {
    ObjLibError error = Ask("GetAllocatedBitmap");
    auto* progress = reinterpret_cast<ObjProgress*>(argument);
    ForEachChunk(
        offset, length, chunkSize,
        [&](uint64_t start, uint64_t size) {
            if (progress != nullptr) {
                progress->done += size;
                error = progress->function(progress) ? error : OBJLIB_CANCELLED;
            }
            return ReadChunk(object, start, size).find_first_not_of('\0') != std::string::npos;
        },
        [&](uint64_t i, uint64_t) { BitVector_SetBit(static_cast<BitVector*>(bitmap), i, true); });
    return error;
}

ObjLibError DiffAllocatedChunksBV(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                  uint64_t length, uint64_t chunkSize, void* bitVector) {
    ForEachChunk(
        offset, length, chunkSize,
        [&](uint64_t start, uint64_t size) {
            return ReadChunk(object, start, size) != ReadChunk(base, start, size);
        },
        [&](uint64_t i, uint64_t) {
            BitVector_SetBit(static_cast<BitVector*>(bitVector), i, true);
        });
    return Ask("DiffAllocatedChunksBV");
}

// Into the first what the second has and the third hasn't.
ObjLibError CopyDiffs(ObjLibObject* destination, ObjLibObject* source, ObjLibObject* parent,
                      uint64_t) {
    constexpr uint64_t chunkSize = 512;
    ForEachChunk(
        0, fs::file_size(FileOf(source)), chunkSize,
        [&](uint64_t start, uint64_t size) {
            return ReadChunk(source, start, size) != ReadChunk(parent, start, size);
        },
        [&](uint64_t, uint64_t start) {
            const std::string chunk = ReadChunk(source, start, chunkSize);
            EXPECT_GE(pwrite(Of(destination)->descriptor, chunk.data(), chunk.size(),
                             static_cast<off_t>(start)),
                      0);
        });
    return Ask("CopyDiffs");
}

// --- What is known of objects

void CopyKeys(const std::map<std::string, std::string>& keys, DDB* ddb) {
    for (const auto& [key, value] : keys) {
        DDBSet(ddb, key.c_str(), "%s", value.c_str());
    }
}

std::map<std::string, std::string> KeysOf(const DDB* ddb) {
    std::map<std::string, std::string> keys;
    for (const DDBEntry* entry = ddb != nullptr ? ddb->entries : nullptr; entry != nullptr;
         entry = entry->next) {
        keys[entry->key] = entry->value;
    }
    return keys;
}

ObjLibError GetExtParams(const char* id, uint64_t, ObjExtParams* params) {
    params->objClass = OBJ_CLASS_VDISK;
    params->allocType = OBJ_ALLOC_THIN;
    CopyKeys(store->keys[id], params->keys);
    return Ask("GetExtParams");
}

ObjLibError SetExtParams(const char* id, uint32_t mask, ObjExtParams* values, void*,
                         ObjPolicyCompletion*, MsgList**) {
    const ObjLibError error = Ask("SetExtParams");
    if (error == OBJLIB_SUCCESS && (mask & 1) != 0) {
        store->policies[id] = values->policy != nullptr ? values->policy : "";
    }
    if (error == OBJLIB_SUCCESS) {
        for (const auto& [key, value] : KeysOf(values->keys)) {
            store->keys[id][key] = value;
        }
    }
    return error;
}

ObjLibError GetPolicy(const char* id, char** policy) {
    const ObjLibError error = Ask("GetPolicy");
    if (error == OBJLIB_SUCCESS) {
        *policy = UtilSafeStrdup0(store->policies[id].c_str());
    }
    return error;
}

ObjLibError SetObjectId(ObjSetIdentityParams* params) {
    const ObjLibError error = Ask("SetObjectId");
    if (error == OBJLIB_SUCCESS) {
        fs::rename(store->FileOf(params->currentID), store->FileOf(params->newID));
    }
    return error;
}

ObjLibError DemoteWritableSnapshot(const char* id) {
    store->demoted.emplace_back(id);
    return Ask("DemoteWritableSnapshot");
}

// Commits an archive into a new object.
ObjLibError Commit(ObjLibObject* object, const ObjIoctlRequest* request) {
    constexpr size_t payloadAt = 12;
    constexpr size_t progressAt = 4097;
    constexpr size_t baseAt = 4105;
    const ObjLibError error = Ask("Ioctl");
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    char* payload = nullptr;
    ObjProgress* progress = nullptr;
    memcpy(&payload, static_cast<char*>(request->data) + payloadAt, sizeof payload);
    memcpy(&progress, payload + progressAt, sizeof progress);
    char* id = NewID();
    strcpy(payload + baseAt, id);
    free(id);
    return Copy(*payload != '\0' ? store->FileOf(payload) : FileOf(object),
                store->FileOf(payload + baseAt), progress);
}

ObjLibError Ioctl(ObjLibObject* object, const ObjIoctlRequest* request) {
    constexpr uint32_t commit = 3087;
    if (request->command == commit) {
        return Commit(object, request);
    }
    if (request->command != IOCTLCMD_GARN_GET_FILE_HANDLE) {
        return OBJLIB_UNSUPPORTED;
    }
    *static_cast<uint64_t*>(request->data) = std::stoul(Of(object)->id->substr(strlen(prefix)));
    return OBJLIB_SUCCESS;
}

const char* const capabilities[] = {"nativePossible",   "nativeRpUriConst",
                                    "allowSparseChild", "isAttachedAsParentPossible",
                                    "uniqueIdFromPath", nullptr};

constexpr ObjLibBEInterface interface = {
    .Create = Create,
    .Open = Open,
    .Close = Close,
    .GetOpenFlags = [](ObjLibObject*) { return 3U; },
    .GetUniqueID = [](const char* id, char** uniqueID) -> ObjLibError {
        *uniqueID = UtilSafeStrdup0(id + strlen(prefix));
        return OBJLIB_SUCCESS;
    },
    .Unlink = Unlink,
    .Queue = Queue,
    .Ioctl = Ioctl,
    .Truncate = Truncate,
    .GetAllocSize = [](ObjLibObject* object, uint32_t,
                       ObjAllocSizeInfo* info) { return SizeOf(FileOf(object), info); },
    .GetAllocSizeByPath = [](const char* id, uint32_t,
                             ObjAllocSizeInfo* info) { return SizeOf(store->FileOf(id), info); },
    .Sync = [](ObjLibObject*) { return OBJLIB_SUCCESS; },
    .Exists = [](const char* id) { return fs::exists(store->FileOf(id)); },
    .GetExtParams = GetExtParams,
    .CopyExtParams = [](const ObjExtParams* source, ObjExtParams* copy) -> ObjLibError {
        CopyKeys(KeysOf(source->keys), copy->keys);
        return OBJLIB_SUCCESS;
    },
    .SetExtParams = SetExtParams,
    .PrepareSnapshot = PrepareSnapshot,
    .Snapshot = Snapshot,
    .RevertSnapshot = RevertSnapshot,
    .GetAllocatedBitmap = GetAllocatedBitmap,
    .DiffAllocatedChunksBV = DiffAllocatedChunksBV,
    .CopyDiffs = CopyDiffs,
    .Clone = Clone,
    .SetOpenFlags = [](ObjLibObject*, uint32_t, bool) { return Ask("SetOpenFlags"); },
    .GenerateURI = [](const char*, const char* uuid, char** uri) -> ObjLibError {
        *uri = UtilSafeStrdup0((prefix + std::string(uuid)).c_str());
        return OBJLIB_SUCCESS;
    },
    .SetObjectId = SetObjectId,
    .GetPolicy = GetPolicy,
    .IsCapabilitySupportedByObjID = [](const char*, const ObjExtParams*, const char* capability,
                                       bool* capable) -> ObjLibError {
        *capable = strcmp(capability, "snapshotPrepare") == 0 && store->prepares;
        return OBJLIB_SUCCESS;
    },
    .AreInSameDatastore = [](const char*, const char*) { return true; },
    .DemoteWritableSnapshot = DemoteWritableSnapshot,
};
const ObjLibBE backEnd = {"brel", &interface, capabilities, nullptr, nullptr};
const ObjLibBE archives = {"rero", &interface, nullptr, nullptr, nullptr};

}  // namespace

BrelStore::BrelStore() {
    store = this;
    ObjLib_RegisterDynamicBE(&backEnd, nullptr);
    ObjLib_RegisterDynamicBE(&archives, nullptr);
}

BrelStore::~BrelStore() {
    EndPreparation();
}

std::string BrelStore::Add(const std::string& contents) {
    const std::string id = prefix + std::to_string(++lastNumber);
    WriteFile(FileOf(id), contents);
    return id;
}

std::set<std::string> BrelStore::Objects() const {
    std::set<std::string> ids;
    for (const auto& entry : fs::directory_iterator(mFolder.path())) {
        ids.insert(prefix + entry.path().filename().string());
    }
    return ids;
}

std::string BrelStore::FileOf(const std::string& objectID) const {
    return mFolder / objectID.substr(strlen(prefix));
}
