// What a host notes about a disk: texts by keys, in a sidecar of the disk.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <map>
#include <new>
#include <string>
#include <vector>

#include "object/objLib.h"

namespace HrbLib {

// Memory for sidecars, which may be read and written past the host's cache.
template <typename T>
struct AlignedAllocator {
    using value_type = T;
    static constexpr size_t kAlignment = 4096;

    AlignedAllocator() = default;
    template <typename U>
    AlignedAllocator(const AlignedAllocator<U>&) {}

    T* allocate(size_t count) {
        return static_cast<T*>(::operator new (count * sizeof(T), std::align_val_t{kAlignment}));
    }
    void deallocate(T* block, size_t) {
        ::operator delete (block, std::align_val_t{kAlignment});
    }
    bool operator==(const AlignedAllocator&) const = default;
};
using AlignedBuffer = std::vector<uint8_t, AlignedAllocator<uint8_t>>;

// The sidecar of a disk. Hosts that have a disk in use hand in their own.
class IObjLibHandle {
public:
    virtual ~IObjLibHandle() = default;
    // Fills the buffer, which has the size.
    virtual ObjLibError Read(AlignedBuffer& buffer, int64_t offset, int64_t size) = 0;
    virtual ObjLibError Write(const AlignedBuffer& buffer, int64_t offset) = 0;
    virtual ObjLibError Sync() = 0;
};

using DiskMetadata = std::map<std::string, std::string>;

}  // namespace HrbLib
