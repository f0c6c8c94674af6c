// Sidecars for filters: files of their own that go where the disk goes.
//
// Filters may hand back what they closed long ago, so a sidecar is looked up among the open ones
// before anything of it is read. Any thread may read and write.
#include <map>
#include <memory>
#include <mutex>

#include "companion/diskLibSidecar.h"
#include "filter/diskServicesInt.h"

struct FiltLibSidecar {
    FiltLibDiskFilter* filter;
    std::string key;
    std::atomic<ObjHandle> object;
    std::atomic<int32_t> descriptor;  // for asynchronous requests; -1: they aren't possible
    std::atomic<uint64_t> size;

    DiskLibHandle Disk() const {
        return filter->context->disk;
    }
};

namespace {

constexpr uint64_t alignment = 4096;
constexpr uint32_t anyEvent = 0x7FF;  // stuns and private operations apart

std::mutex lock;  // around the next
std::map<const FiltLibSidecar*, std::shared_ptr<FiltLibSidecar>>& openSidecars =
    *new std::map<const FiltLibSidecar*, std::shared_ptr<FiltLibSidecar>>;

std::shared_ptr<FiltLibSidecar> Find(const char* caller, const FiltLibSidecar* sidecar) {
    const std::lock_guard guard(lock);
    const auto found = openSidecars.find(sidecar);
    if (found == openSidecars.end()) {
        Log("FiltLib: %s: Invalid sidecar handle.\n", caller);
        return nullptr;
    }
    return found->second;
}

std::string KeyOf(const FiltLibDiskFilter* filter, uint32_t key) {
    return std::string(filter->name) + "_" + std::to_string(key);
}

// Whether the filters are being called for one of these.
bool IsAllowed(const FiltLibDiskFilter* filter, uint32_t events, const char* caller,
               const char* operation) {
    if ((filter->context->state & events) != 0) {
        return true;
    }
    Log("FiltLib: %s: Sidecar %s operation not allowed from current filter callback.\n", caller,
        operation);
    return false;
}

bool IsOpen(const FiltLibDiskFilter* filter, const std::string& key) {
    return filter->context->sidecars.count(key) != 0;
}

FiltLibSidecar* Add(FiltLibDiskFilter* filter, const std::string& key, ObjHandle object,
                    uint64_t size) {
    const auto sidecar = std::make_shared<FiltLibSidecar>();
    sidecar->filter = filter;
    sidecar->key = key;
    sidecar->object = object;
    sidecar->descriptor = ObjLib_GetPosixFD(object);
    sidecar->size = size;
    const std::lock_guard guard(lock);
    openSidecars[sidecar.get()] = sidecar;
    filter->context->sidecars[key] = sidecar.get();
    return sidecar.get();
}

void Remove(FiltLibContext* context, const FiltLibSidecar* sidecar) {
    context->sidecars.erase(sidecar->key);
    const std::lock_guard guard(lock);
    openSidecars.erase(sidecar);
}

DulseStatus Failure(const char* caller, const char* what, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("FiltLib: %s: %s failed: \"%s\" (%d).\n", caller, what, DiskLib_Err2String(error),
            error);
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

// What is read or written of a sidecar.
struct Range {
    const void* buffer;
    uint64_t length;
    uint64_t offset;
};

DulseStatus CheckRange(const char* caller, const FiltLibSidecar& sidecar, const Range& range,
                       const char* operation) {
    const uint64_t all = reinterpret_cast<uintptr_t>(range.buffer) | range.length | range.offset;
    if (all % alignment != 0) {
        Log("FiltLib: %s: Unable to %s: one or more of the parameters do not have correct "
            "alignment.\n",
            caller, operation);
        return DULSE_MISALIGNED;
    }
    const uint64_t size = sidecar.size;
    if (range.offset >= size || range.length > size - range.offset) {
        Log("FiltLib: %s: Sidecar %s access out of bounds.\n", caller, operation);
        return DULSE_OUT_OF_RANGE;
    }
    return DULSE_SUCCESS;
}

// --- Asynchronous requests

struct AsyncRequest {
    DULSE_AioRequest aio;
    Heap* heap;
    FiltLibSidecarIOFn callback;
    void* data;
};
static_assert(sizeof(AsyncRequest) == 144);

void AsyncDone(void* data, DulseStatus status) {
    auto* request = static_cast<AsyncRequest*>(data);
    const AsyncRequest done = *request;
    FiltLibFree(done.heap, request);
    done.callback(status, done.aio.buffer, done.data);
}

struct AsyncTarget {
    Heap* heap;
    FiltLibAioContext* aio;
    FiltLibSidecarIOFn callback;
    void* data;
};

DulseStatus Queue(const char* caller, const FiltLibSidecar* handle, const Range& range,
                  DULSE_AioOperation operation, const AsyncTarget& target) {
    const char* name = operation == DULSE_AIO_READ ? "read" : "write";
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(caller, handle);
    DulseStatus status =
        sidecar != nullptr ? CheckRange(caller, *sidecar, range, name) : DULSE_BAD_PARAM;
    if (status != DULSE_SUCCESS) {
        return status;
    }
    const int32_t descriptor = sidecar->descriptor;
    if (descriptor < 0) {
        Log("FiltLib: %s: Async IO is not supported for sidecar '%s'\n", caller,
            sidecar->key.c_str());
        return DULSE_NOT_SUPPORTED;
    }
    auto* request =
        static_cast<AsyncRequest*>(FiltLibAllocate(target.heap, sizeof(AsyncRequest), 0));
    if (request == nullptr) {
        return DULSE_NO_MEMORY;
    }
    *request = {.aio = {.operation = operation,
                        .descriptor = descriptor,
                        .offset = range.offset,
                        .length = range.length,
                        .buffer = const_cast<void*>(range.buffer),
                        .flags = UINT32_MAX,
                        .completion = AsyncDone,
                        .data = request},
                .heap = target.heap,
                .callback = target.callback,
                .data = target.data};
    DULSE_AioRequest* list[] = {&request->aio};
    status = dulseAioApiV1.Submit(target.aio, list, 1, nullptr);
    if (status != DULSE_SUCCESS) {
        Log("FiltLib: %s: Failed to submit the %s IO to the filter sidecar %s. Error: \"%s\" "
            "(%d)\n",
            caller, name, sidecar->key.c_str(), FiltLib_ErrorToString(status), status);
        FiltLibFree(target.heap, request);
    }
    return status;
}

}  // namespace

DulseStatus FiltLibCreateSidecarEx(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                   uint32_t zeroed, FiltLibSidecar** sidecar) {
    constexpr uint32_t lastKey = 5;
    if (size % alignment != 0) {
        Log("FiltLib: %s: Unable to create sidecar: size is not aligned to a 4 KiB boundary.\n",
            __func__);
        return DULSE_MISALIGNED;
    }
    if (key == 0 || key > lastKey) {
        Log("FiltLib: %s: Unsupported sidecar key value, %u.\n", __func__, key);
        return DULSE_SIDECAR_LIMIT;
    }
    if (zeroed > 1) {
        Log("FiltLib: %s: Unsupported sidecar creation flag, %u\n", __func__, zeroed);
        return DULSE_BAD_PARAM;
    }
    if (!IsAllowed(filter, FILTLIB_STATE_ATTACH | FILTLIB_STATE_SET_PROPERTIES, __func__,
                   "create")) {
        return DULSE_NOT_SUPPORTED;
    }
    const std::string name = KeyOf(filter, key);
    if (IsOpen(filter, name)) {
        Log("FiltLib: %s: Duplicate sidecar key detected, '%s'.\n", __func__, name.c_str());
        return DULSE_ALREADY_EXISTS;
    }
    ObjHandle object = 0;
    const DiskLibError error =
        DiskLib_SidecarCreate(filter->context->disk, name.c_str(), size,
                              zeroed != 0 ? SIDECAR_CREATE_ZEROED : SIDECAR_CREATE, &object);
    if (DiskLibOk(error)) {
        *sidecar = Add(filter, name, object, size);
    }
    return Failure(__func__, "Creating sidecar", error);
}

DulseStatus FiltLibCreateSidecar(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                 FiltLibSidecar** sidecar) {
    return FiltLibCreateSidecarEx(filter, key, size, 0, sidecar);
}

DulseStatus FiltLibOpenSidecar(FiltLibDiskFilter* filter, uint32_t key, FiltLibSidecar** sidecar) {
    if (!IsAllowed(filter, anyEvent, __func__, "open")) {
        return DULSE_NOT_SUPPORTED;
    }
    const std::string name = KeyOf(filter, key);
    if (IsOpen(filter, name)) {
        Log("FiltLib: %s: Duplicate sidecar key detected, '%s'.\n", __func__, name.c_str());
        return DULSE_ALREADY_EXISTS;
    }
    DiskLibHandle disk = filter->context->disk;
    ObjHandle object = 0;
    DiskLibError error = DiskLib_SidecarOpen(disk, name.c_str(), SIDECAR_OPEN, &object);
    if (!DiskLibOk(error)) {
        return Failure(__func__, "Opening sidecar", error);
    }
    uint64_t size = 0;
    error = DiskLib_SidecarGetSize(disk, name.c_str(), &size);
    if (!DiskLibOk(error)) {
        DiskLib_SidecarClose(disk, name.c_str(), &object);
        return Failure(__func__, "Retrieving sidecar size", error);
    }
    *sidecar = Add(filter, name, object, size);
    return DULSE_SUCCESS;
}

DulseStatus FiltLibCloseSidecar(FiltLibSidecar* handle) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    if (sidecar == nullptr) {
        return DULSE_BAD_PARAM;
    }
    if (!IsAllowed(sidecar->filter, anyEvent, __func__, "close")) {
        return DULSE_NOT_SUPPORTED;
    }
    ObjHandle object = sidecar->object;
    const DiskLibError error = DiskLib_SidecarClose(sidecar->Disk(), sidecar->key.c_str(), &object);
    if (!DiskLibOk(error)) {
        Log("FiltLib: %s: Failed to close handle for the sidecar '%s', %s.\n", __func__,
            sidecar->key.c_str(), DiskLib_Err2String(error));
        return FiltLibDiskLibErrorToDULSEStatus(error);
    }
    Remove(sidecar->filter->context, handle);
    return DULSE_SUCCESS;
}

DulseStatus FiltLibDeleteSidecar(FiltLibDiskFilter* filter, uint32_t key) {
    constexpr uint32_t events = FILTLIB_STATE_ATTACH | FILTLIB_STATE_DETACH | FILTLIB_STATE_CLOSE |
                                FILTLIB_STATE_SET_PROPERTIES;
    if (!IsAllowed(filter, events, __func__, "delete")) {
        return DULSE_NOT_SUPPORTED;
    }
    const std::string name = KeyOf(filter, key);
    if (IsOpen(filter, name)) {
        Log("%s: Failed to delete the sidecar '%s', sidecar already open.\n", __func__,
            name.c_str());
        return DULSE_BUSY;
    }
    return FiltLibDiskLibErrorToDULSEStatus(
        DiskLib_SidecarDelete(filter->context->disk, name.c_str()));
}

DulseStatus FiltLibReadSidecar(FiltLibSidecar* handle, void* buffer, uint64_t length,
                               uint64_t offset) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    const DulseStatus status =
        sidecar != nullptr ? CheckRange(__func__, *sidecar, {buffer, length, offset}, "read")
                           : DULSE_BAD_PARAM;
    if (status != DULSE_SUCCESS) {
        return status;
    }
    const ObjLibError error = ObjLib_Pread(sidecar->object, buffer, length, offset);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib: %s: Failed to read %lu bytes at offset %lu from sidecar '%s', %s.\n",
            __func__, length, offset, sidecar->key.c_str(), ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLibWriteSidecar(FiltLibSidecar* handle, const void* buffer, uint64_t length,
                                uint64_t offset) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    const DulseStatus status =
        sidecar != nullptr ? CheckRange(__func__, *sidecar, {buffer, length, offset}, "write")
                           : DULSE_BAD_PARAM;
    if (status != DULSE_SUCCESS) {
        return status;
    }
    const ObjLibError error = ObjLib_Pwrite(sidecar->object, buffer, length, offset);
    if (error != OBJLIB_SUCCESS) {
        Log("FiltLib: %s: Failed to write %lu bytes at offset %lu to sidecar '%s', %s.\n", __func__,
            length, offset, sidecar->key.c_str(), ObjLib_Err2String(error));
    }
    return FiltLibObjLibErrorToDULSEStatus(error);
}

DulseStatus FiltLibGetSidecarSize(FiltLibSidecar* handle, uint64_t* size) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    if (sidecar == nullptr) {
        return DULSE_BAD_PARAM;
    }
    *size = sidecar->size;
    return DULSE_SUCCESS;
}

DulseStatus FiltLibSetSidecarSize(FiltLibSidecar* handle, uint64_t size) {
    constexpr uint32_t events = FILTLIB_STATE_ATTACH | FILTLIB_STATE_DETACH |
                                FILTLIB_STATE_SET_PROPERTIES | FILTLIB_STATE_GROW |
                                FILTLIB_STATE_PRIVATE_OP;
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    if (sidecar == nullptr) {
        return DULSE_BAD_PARAM;
    }
    return IsAllowed(sidecar->filter, events, __func__, "resize")
               ? FiltLib_UncheckedSetSidecarSize(handle, size)
               : DULSE_NOT_SUPPORTED;
}

DulseStatus FiltLib_UncheckedSetSidecarSize(FiltLibSidecar* handle, uint64_t size) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    if (sidecar == nullptr) {
        return DULSE_BAD_PARAM;
    }
    const DiskLibError error = DiskLib_SidecarTruncate(sidecar->Disk(), sidecar->key.c_str(), size);
    if (DiskLibOk(error)) {
        sidecar->size = size;
    }
    return FiltLibDiskLibErrorToDULSEStatus(error);
}

DulseStatus FiltLib_UpdateSidecarHandle(FiltLibContext* context, const char* key,
                                        ObjHandle object) {
    if (context == nullptr) {
        return DULSE_SUCCESS;
    }
    const auto found = context->sidecars.find(key);
    if (found != context->sidecars.end()) {
        found->second->object = object;
        found->second->descriptor = ObjLib_GetPosixFD(object);
    }
    return DULSE_SUCCESS;
}

bool FiltLibSidecarAsyncIoSupported(FiltLibSidecar* handle) {
    const std::shared_ptr<FiltLibSidecar> sidecar = Find(__func__, handle);
    return sidecar != nullptr && sidecar->descriptor >= 0;
}

uint64_t FiltLibSidecarAsyncIoAllocSize() {
    return sizeof(AsyncRequest);
}

DulseStatus FiltLibReadSidecarAsync(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                    void* buffer, uint64_t length, uint64_t offset,
                                    FiltLibSidecarIOFn callback, void* data) {
    return Queue(__func__, sidecar, {buffer, length, offset}, DULSE_AIO_READ,
                 {heap, aio, callback, data});
}

DulseStatus FiltLibWriteSidecarAsync(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                     const void* buffer, uint64_t length, uint64_t offset,
                                     FiltLibSidecarIOFn callback, void* data) {
    return Queue(__func__, sidecar, {buffer, length, offset}, DULSE_AIO_WRITE,
                 {heap, aio, callback, data});
}

void FiltLibForgetSidecars(FiltLibContext* context) {
    while (!context->sidecars.empty()) {
        FiltLibSidecar* sidecar = context->sidecars.begin()->second;
        Log("FiltLib: The sidecar '%s' was left open.\n", sidecar->key.c_str());
        ObjHandle object = sidecar->object;
        DiskLib_SidecarClose(context->disk, sidecar->key.c_str(), &object);
        Remove(context, sidecar);
    }
}
