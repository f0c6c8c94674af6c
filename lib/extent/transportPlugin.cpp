/*
 * Serves disks through plug-ins, each chosen by the scheme in front of "://", and shows such a
 * disk as a descriptor with a single extent. Attaching finds the plug-in and keeps it in use,
 * opening stores the plug-in's disk in the attachment and makes the extent, and later calls reach
 * the plug-in through that attachment. Transfers are asynchronous: DoRWv passes a PluginPiece
 * along, and the completion callback frees it and reports the result. Two counters under the
 * extent's lock let Wait sleep until as many transfers have ended as had begun at its call. The
 * extent only borrows the attachment, so the order at the end is Wait, Close, Detach.
 */
#include "extent/transportPluginInt.h"

#include <condition_variable>
#include <cstring>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLinkInt.h"
#include "extent/diskPluginInt.h"
#include "extent/extentInterfacesInt.h"
#include "net/quvError.h"

// Made by DiskLibTransportPluginAttach and freed by DiskLibTransportPluginDetach. Close sets disk
// back to NULL, but the plug-in stays in use until the detach.
struct DiskLibTransportPluginAttachment {
    PluginNode* node;      // in use
    std::string name;      // the path behind "://"
    DiskPluginDisk* disk;  // NULL until it is open

    const DiskPluginTransport& Operations() const {
        return node->plugin->transport;
    }
};

namespace {

constexpr char separator[] = "://";

// The two counters only grow, and their difference is the number of transfers in flight: 5 started
// and 3 ended leave 2. The attachment isn't owned, so deleting the extent leaves it alone.
struct PluginExtent : Extent {
    DiskLibTransportPluginAttachment* attachment;
    std::mutex lock;  // for what follows
    std::condition_variable changed;
    uint64_t numStarted = 0;
    uint64_t numEnded = 0;
};

// The cast is unchecked: the extent must come from DiskLibTransportPluginOpen.
PluginExtent* PluginOf(Extent* extent) {
    return static_cast<PluginExtent*>(extent);
}

// --- Reading and writing

// One transfer, with what is needed when it ends.
struct PluginPiece {
    PluginExtent* extent;
    DiskLinkCompletionRecord* record;
    uint64_t bytes;
    Owned<char> buffer;                 // through which several entries travel; else NULL
    std::vector<struct iovec> entries;  // to fill from it
};

// Ends a transfer, called by the plug-in or by DoRWv itself. It takes ownership of data and
// deletes it, so it must run exactly once for each transfer.
void PluginExtentCompletionCB(void* data, uint64_t error) {
    const std::unique_ptr<PluginPiece> piece(static_cast<PluginPiece*>(data));
    // Entries are kept only for a read that went through the buffer. A failed read leaves the
    // caller's memory as it was.
    if (error == QUV_OK && !piece->entries.empty()) {
        IOV_WriteBufToIov(piece->buffer.get(), piece->bytes, piece->entries.data(),
                          static_cast<int32_t>(piece->entries.size()));
    }
    // Counted first: with its last request the extent may be closed.
    {
        // The notification is sent under the lock on purpose. Outside it, a waiting thread could
        // see the new count, close the extent and delete the condition variable while notify_all
        // still uses it.
        PluginExtent* extent = piece->extent;
        const std::lock_guard guard(extent->lock);
        extent->numEnded++;
        extent->changed.notify_all();
    }
    // From here on the extent must not be touched, as it may be gone. The piece itself lives until
    // the function returns.
    DiskLinkCompletionRecordUpdate(piece->record, piece->bytes, DiskLib_MakeErrorFromPlugin(error));
}

// True when each entry begins where the one before it ends, such as 0x200 bytes at 0x1000 followed
// by an entry at 0x1200. A single entry is always one stretch.
bool IsOneStretch(const IOVector* piece) {
    for (uint32_t i = 1; i < piece->numEntries; i++) {
        const struct iovec& last = piece->entries[i - 1];
        if (static_cast<char*>(last.iov_base) + last.iov_len != piece->entries[i].iov_base) {
            return false;
        }
    }
    return true;
}

// Returns DISKLIB_ASYNC in every case; errors reach the caller through the request's record, by
// way of the completion callback. The piece needs at least one entry, because the first one's
// address is used without a test.
DiskLibError DoRWv(Extent* base, const DiskRequest& request, IOVector* piece) {
    PluginExtent* extent = PluginOf(base);
    if (!IOV_HasData(piece)) {
        DiskLibPointAtZeros(piece);
    }
    auto* transfer = new PluginPiece{extent, request.record, piece->numBytes, nullptr, {}};
    {
        // Counted before the first path that can end the transfer, so that numEnded never
        // overtakes numStarted.
        const std::lock_guard guard(extent->lock);
        extent->numStarted++;
    }
    for (uint32_t i = 0; i < piece->numEntries; i++) {
        if (piece->entries[i].iov_len % DISKLIB_SECTOR_SIZE != 0) {
            // The callback has deleted the transfer when it returns, hence the immediate return.
            PluginExtentCompletionCB(transfer, QUV_E_DISK_INVAL);
            return DISKLIB_ASYNC;
        }
    }
    void* buffer = piece->entries[0].iov_base;
    // The plug-in takes one buffer, so scattered memory goes through a copy. Memory in one stretch
    // is handed over as it is.
    if (!IsOneStretch(piece)) {
        transfer->buffer.reset(static_cast<char*>(malloc(piece->numBytes)));
        buffer = transfer->buffer.get();
        if (buffer == nullptr) {
            PluginExtentCompletionCB(transfer, QUV_E_OUT_OF_MEMORY);
            return DISKLIB_ASYNC;
        }
        if (piece->read) {
            // The entries are copied because the read may end after this function has returned,
            // when the callback has only the transfer to go by.
            transfer->entries.assign(piece->entries, piece->entries + piece->numEntries);
        } else {
            // A write is gathered before the plug-in sees it. The transfer's entries stay empty,
            // so the callback copies nothing back.
            IOV_WriteIovToBuf(piece->entries, static_cast<int32_t>(piece->numEntries), buffer,
                              piece->numBytes);
        }
    }
    const DiskLibTransportPluginAttachment* attachment = extent->attachment;
    const uint64_t error = attachment->Operations().IO(
        attachment->disk, piece->read ? 1 : 0, piece->startSector,
        piece->numBytes / DISKLIB_SECTOR_SIZE, buffer, PluginExtentCompletionCB, transfer);
    // Any result but QUV_ASYNC, QUV_OK included, means that the plug-in is done and won't call
    // back, so the transfer is ended here. After QUV_ASYNC the transfer belongs to the plug-in and
    // may already be deleted.
    if (error != QUV_ASYNC) {
        PluginExtentCompletionCB(transfer, error);
    }
    return DISKLIB_ASYNC;
}

// The whole piece is passed on as held, since this extent has no table that would tell held
// sectors from absent ones.
DiskLibError RWv(Extent* extent, const DiskRequest& request, IOVector* piece) {
    return DiskLinkExtentRWvToChain(extent, request, piece, EXTENT_RUN_HELD);
}

// What is in flight at the call. A plug-in may need to be called to get on with it.
bool Wait(Extent* base) {
    constexpr auto pause = std::chrono::milliseconds(1);
    PluginExtent* extent = PluginOf(base);
    const DiskLibTransportPluginAttachment* attachment = extent->attachment;
    const auto wait = attachment->Operations().Wait;
    std::unique_lock lock(extent->lock);
    // The goal is fixed at the call, so that transfers started during the wait can't move it
    // further away.
    const uint64_t end = extent->numStarted;
    const bool any = extent->numEnded < end;
    while (extent->numEnded < end) {
        // Without a function to call, the completions have to come from another thread, and
        // sleeping until one is counted is enough.
        if (wait == nullptr) {
            extent->changed.wait(lock);
            continue;
        }
        // The plug-in may run completions on this very thread, and they take the same lock.
        // Holding it across the call would deadlock.
        lock.unlock();
        wait(attachment->disk);
        lock.lock();
        if (extent->numEnded < end) {
            // The pause keeps the loop from spinning when the plug-in's function returns at once.
            // A completion ends it early.
            extent->changed.wait_for(lock, pause);
        }
    }
    return any;
}

// The extent is deleted even when the plug-in reports an error. No transfer may be in flight, as
// its completion would still use the extent's lock and counters.
DiskLibError Close(Extent* base) {
    const std::unique_ptr<PluginExtent> extent(PluginOf(base));
    DiskLibTransportPluginAttachment* attachment = extent->attachment;
    const uint64_t error = attachment->Operations().Close(attachment->disk);
    attachment->disk = nullptr;
    return DiskLib_MakeErrorFromPlugin(error);
}

// --- Descriptions

DiskLibError GetInfo(Extent* extent, ExtentInfo** result) {
    const std::string& name = PluginOf(extent)->attachment->name;
    ObjExtParams* objParams = nullptr;
    // Asked for before anything is allocated, so a failure has nothing to free. On success the
    // parameters pass to the info.
    const ObjLibError error = ObjLib_GetExtParams(name.c_str(), 0, &objParams);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    auto* info = static_cast<ExtentInfo*>(UtilSafeCalloc0(1, sizeof(ExtentInfo)));
    info->fileName = UtilSafeStrdup0(name.c_str());
    info->capacity = extent->params.size;
    info->type = EXTENT_PLUGIN;
    info->objParams = objParams;
    *result = info;
    return DISKLIB_SUCCESS;
}

// Reports the full capacity, converted from sectors to bytes, as used; the plug-in isn't asked.
DiskLibError GetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    *used = {UtilSafeStrdup0(PluginOf(extent)->attachment->name.c_str()),
             extent->params.size * DISKLIB_SECTOR_SIZE};
    return DISKLIB_SUCCESS;
}

// --- Adapter and geometry

struct AdapterName {
    uint32_t type;
    const char* name;
};
// Used in both directions, by NameOfAdapter and AdapterOf, so that a type survives the way through
// the database.
constexpr AdapterName adapterNames[] = {{1, "ide"}, {2, "buslogic"}, {3, "lsilogic"}};
constexpr uint32_t unknownAdapter = 256;
constexpr uint32_t usualAdapter = 2;

// Type 256 becomes "buslogic" silently, and other numbers outside the table do so with a warning.
const char* NameOfAdapter(uint32_t type) {
    for (const AdapterName& adapter : adapterNames) {
        if (adapter.type == type) {
            return adapter.name;
        }
    }
    if (type != unknownAdapter) {
        Log("DISKLIB-PLUGIN : Warning: Adapter type %d is unknown, defaulting to "
            "QUVDISKLIB_ADAPTER_BUSLOGIC.\n",
            type);
    }
    return "buslogic";
}

// A missing or unknown name gives 2, the number of "buslogic", which matches the fallback of
// NameOfAdapter.
uint32_t AdapterOf(const DDB* ddb) {
    const Owned<char> name(DDBGet(ddb, "adapterType"));
    for (const AdapterName& adapter : adapterNames) {
        if (name != nullptr && strcmp(name.get(), adapter.name) == 0) {
            return adapter.type;
        }
    }
    return usualAdapter;
}

// Ties a database key to a number in the disk by two member pointers: the geometry first, then the
// value in it. "geometry.biosHeads" thus leads to disk->biosGeometry.heads.
struct GeometryKey {
    const char* key;
    uint32_t DiskPluginGeometry::*value;
    DiskPluginGeometry DiskPluginDisk::*geometry;
};
constexpr GeometryKey geometryKeys[] = {
    {"geometry.cylinders", &DiskPluginGeometry::cylinders, &DiskPluginDisk::geometry},
    {"geometry.heads", &DiskPluginGeometry::heads, &DiskPluginDisk::geometry},
    {"geometry.sectors", &DiskPluginGeometry::sectors, &DiskPluginDisk::geometry},
    {"geometry.biosCylinders", &DiskPluginGeometry::cylinders, &DiskPluginDisk::biosGeometry},
    {"geometry.biosHeads", &DiskPluginGeometry::heads, &DiskPluginDisk::biosGeometry},
    {"geometry.biosSectors", &DiskPluginGeometry::sectors, &DiskPluginDisk::biosGeometry},
};

// A geometry with even one zero counts as unset and is replaced as a whole.
bool IsSet(const DiskPluginGeometry& geometry) {
    return geometry.cylinders != 0 && geometry.heads != 0 && geometry.sectors != 0;
}

// The database shows what the plug-in has, or what the disk would have without it.
void RefreshDatabase(DiskPluginDisk* disk, DDB* ddb) {
    constexpr uint32_t heads = 8;
    constexpr uint32_t sectors = 64;
    DDBSet(ddb, "adapterType", "%s", NameOfAdapter(disk->adapterType));
    // The made-up geometry has 8 * 64 = 512 sectors a cylinder, so 2097152 sectors give 4096
    // cylinders. It is stored in the disk as well as in the database.
    if (!IsSet(disk->geometry)) {
        disk->geometry = {static_cast<uint32_t>(disk->capacity / (heads * sectors)), heads,
                          sectors};
    }
    // Has to follow the step above, so that an unset BIOS geometry copies one that is set.
    if (!IsSet(disk->biosGeometry)) {
        disk->biosGeometry = disk->geometry;
    }
    for (const GeometryKey& each : geometryKeys) {
        DDBSet(ddb, each.key, "%d", disk->*each.geometry.*each.value);
    }
}

// Asks a plug-in for a text. NULL when it has none.
template <typename Ask>
uint64_t GetText(const Ask& ask, size_t spare, char** text) {
    size_t size = 0;
    *text = nullptr;
    // The first call only asks for the size, and QUV_E_BUFFER_TOOSMALL is the answer that leads
    // on. Any other result, even QUV_OK, is returned with a NULL text.
    uint64_t error = ask(nullptr, 0, &size);
    if (error != QUV_E_BUFFER_TOOSMALL) {
        return error;
    }
    Owned<char> buffer(static_cast<char*>(calloc(size + spare, 1)));  // plug-ins forget its end
    if (buffer == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    // The plug-in hears of size bytes, not of the spare ones, so these stay zero and end the text.
    error = ask(buffer.get(), size, &size);
    *text = error == QUV_OK ? buffer.release() : nullptr;
    return error;
}

std::string Transports() {
    std::string list = "file:nbdssl:nbd";
    for (const uint32_t type : {DISKPLUGIN_TRANSPORT, DISKPLUGIN_TRANSPORT_RESIDENT}) {
        PluginIterator iterator;
        for (const PluginNode* node = PluginIteratorInit(&iterator, type); node != nullptr;
             node = PluginIteratorNext(&iterator)) {
            list.append(":").append(node->plugin->name);
        }
    }
    return list;
}

}  // namespace

DiskLibTransportPluginAttachment* DiskLibTransportPluginAttach(const char* path) {
    const char* end = strstr(path, separator);
    if (end == nullptr || !DiskLibIsInitialized()) {
        return nullptr;
    }
    const std::string scheme(path, end);
    for (const uint32_t type : {DISKPLUGIN_TRANSPORT, DISKPLUGIN_TRANSPORT_RESIDENT}) {
        if (PluginNode* node = PluginUse(scheme.c_str(), type)) {
            return new DiskLibTransportPluginAttachment{node, end + strlen(separator), nullptr};
        }
    }
    return nullptr;
}

// Doesn't close the disk; that has to happen before, while the plug-in is still in use. NULL is
// accepted.
void DiskLibTransportPluginDetach(DiskLibTransportPluginAttachment* attachment) {
    if (attachment != nullptr) {
        PluginRelease(attachment->node);
        delete attachment;
    }
}

DiskLibTransportPluginAttachment* DiskLibTransportPluginGetInstance(const Extent* extent) {
    return static_cast<const PluginExtent*>(extent)->attachment;
}

// The descriptor must already carry its attachment. When the plug-in refuses, the descriptor's
// extents and the attachment's disk are left as they were.
DiskLibError DiskLibTransportPluginOpen(Descriptor* descriptor, DiskLibOpenFlags flags,
                                        void* argument, Extent** result) {
    constexpr uint32_t readOnly = 4;
    constexpr uint32_t single = 2;
    constexpr uint32_t direct = 1;
    DiskLibTransportPluginAttachment* attachment = descriptor->plugin;
    Log("DISKLIB-PLUGIN : Sending Open request to plugin.\n");
    // A read-only open of a disk that isn't a parent gives 4 | 2 = 6; a parent opened directly for
    // writing gives 1.
    const uint32_t mode = ((flags & OPEN_RDONLY) != 0 ? readOnly : 0) |
                          ((flags & OPEN_PARENT) == 0 ? single : 0) |
                          ((flags & OPEN_DIRECT) != 0 ? direct : 0);
    DiskPluginDisk* disk = nullptr;
    const DiskLibError error = DiskLib_MakeErrorFromPlugin(
        attachment->Operations().Open(attachment->name.c_str(), mode, argument, &disk));
    if (!DiskLibOk(error)) {
        Log("DISKLIB-PLUGIN : : \"%s\" : Failed to open using plugin: %s\n", descriptor->logName,
            DiskLib_Err2String(error));
        return error;
    }
    attachment->disk = disk;
    descriptor->numExtents = 1;
    descriptor->extents =
        static_cast<DescriptorExtent*>(UtilSafeCalloc0(1, sizeof(DescriptorExtent)));
    descriptor->extents[0] = {EXTENT_PLUGIN, EXTENT_RW, disk->capacity, nullptr};
    descriptor->createType = DISKLIB_CREATE_PLUGIN;
    descriptor->parentCID = DISKLIB_NO_PARENT;
    descriptor->CID = disk->contentID;
    // Zero stands for a version that the plug-in didn't give, and the database keeps what it has.
    if (disk->virtualHWVersion != 0) {
        DDBSet(descriptor->ddb, "virtualHWVersion", "%d", disk->virtualHWVersion);
    }
    RefreshDatabase(disk, descriptor->ddb);

    auto* extent = new PluginExtent();
    extent->interface = &pluginExtentInterface;
    extent->params.openFlags = flags;
    extent->params.access = EXTENT_RW;
    extent->params.size = disk->capacity;
    extent->params.type = EXTENT_PLUGIN;
    extent->attachment = attachment;
    *result = extent;
    return DISKLIB_SUCCESS;
}

// A missing key is a success with a NULL value, as is a plug-in without this function. Callers
// have to test the value too.
DiskLibError DiskLibTransportPluginDDBGet(const DiskLibTransportPluginAttachment* attachment,
                                          const char* key, char** value) {
    *value = nullptr;
    const auto get = attachment->Operations().DDBGet;
    if (get == nullptr) {
        return DISKLIB_SUCCESS;
    }
    const uint64_t error =
        GetText([&](char* buffer, size_t size,
                    size_t* needed) { return get(attachment->disk, key, buffer, size, needed); },
                1, value);
    return error == QUV_E_DISK_KEY_NOTFOUND ? DISKLIB_SUCCESS : DiskLib_MakeErrorFromPlugin(error);
}

DiskLibError DiskLibTransportPluginDDBSet(const DiskLibTransportPluginAttachment* attachment,
                                          const char* key, const char* value) {
    const auto set = attachment->Operations().DDBSet;
    return DiskLib_MakeErrorFromPlugin(set != nullptr ? set(attachment->disk, key, value)
                                                      : QUV_E_NOT_SUPPORTED);
}

// The plug-in's text is a row of strings with an empty one at the end: "a\0bc\0\0" becomes "a",
// "bc" and NULL. An error gives NULL instead of a list.
char** DiskLibTransportPluginDDBEnumerate(const DiskLibTransportPluginAttachment* attachment) {
    const auto enumerate = attachment->Operations().DDBEnumerate;
    char* text = nullptr;
    if (enumerate != nullptr) {
        // Two spare zeros, one to end the last key and one to end the list.
        GetText([&](char* buffer, size_t size,
                    size_t* needed) { return enumerate(attachment->disk, buffer, size, needed); },
                2, &text);
    }
    const Owned<char> block(text);
    if (block == nullptr) {
        return nullptr;
    }
    std::vector<char*> keys;
    for (const char* key = block.get(); *key != '\0'; key += strlen(key) + 1) {
        keys.push_back(UtilSafeStrdup0(key));
    }
    keys.push_back(nullptr);
    auto** list = static_cast<char**>(UtilSafeCalloc0(keys.size(), sizeof(char*)));
    std::copy(keys.begin(), keys.end(), list);
    return list;
}

DiskLibError DiskLibTransportPluginUpdateGeometry(
    const DiskLibTransportPluginAttachment* attachment, DDB* ddb) {
    DiskPluginDisk* disk = attachment->disk;
    const auto update = attachment->Operations().UpdateGeometry;
    uint64_t error = QUV_OK;
    if (update != nullptr) {
        // The changes go into a copy, so that a refusal leaves the disk's own values untouched.
        DiskPluginDisk wanted = *disk;
        wanted.adapterType = AdapterOf(ddb);
        for (const GeometryKey& each : geometryKeys) {
            const Owned<char> value(DDBGet(ddb, each.key));
            wanted.*each.geometry.*each.value =
                value != nullptr ? static_cast<uint32_t>(strtoul(value.get(), nullptr, 10)) : 0;
        }
        error = update(disk, wanted.adapterType, wanted.geometry, wanted.biosGeometry);
        if (error == QUV_OK) {
            disk->adapterType = wanted.adapterType;
            disk->geometry = wanted.geometry;
            disk->biosGeometry = wanted.biosGeometry;
        }
    }
    // Runs after a refusal too, which puts the disk's values back in place of the rejected ones in
    // the database.
    RefreshDatabase(disk, ddb);
    return DiskLib_MakeErrorFromPlugin(error);
}

char* DiskLibTransportPluginSanitize(const DiskLibTransportPluginAttachment* attachment,
                                     const char* path) {
    const auto sanitize = attachment->Operations().Sanitize;
    if (sanitize == nullptr) {
        return UtilSafeStrdup0(path);
    }
    char* text = nullptr;
    GetText(
        [&](char* buffer, size_t size, size_t* needed) {
            return sanitize(attachment->name.c_str(), buffer, size, needed);
        },
        1, &text);
    const Owned<char> name(text);
    const std::string prefix(path, strstr(path, separator) + strlen(separator));
    return UtilSafeStrdup0((prefix + (name != nullptr ? name.get() : "???")).c_str());
}

char* DiskLibTransportPluginGetList() {
    return UtilSafeStrdup0(Transports().c_str());
}

const char* DiskLib_TransportPluginGetList() {
    // Callers keep the text, whatever is loaded later.
    static std::mutex lock;
    // The elements of a set don't move when others are added, so pointers given out earlier stay
    // valid. Equal lists share one string, and none is removed.
    static std::set<std::string> lists;
    std::string list = DiskLibIsInitialized() ? Transports() : "file:nbdssl:nbd";
    const std::lock_guard guard(lock);
    return lists.insert(std::move(list)).first->c_str();
}

const ExtentInterface pluginExtentInterface = {
    .name = "plugin",
    .Close = Close,
    .RWv = RWv,
    .DoRWv = DoRWv,
    .GetInfo = GetInfo,
    .Wait = Wait,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
};
