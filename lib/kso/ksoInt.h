// What the files of the sys-info client share.
#pragma once

#include <atomic>
#include <cstring>
#include <functional>
#include <memory>
#include <string>

#include "kso/kso.h"

struct KsoDeleter {
    void operator()(const void* block) const {
        if (block != nullptr) {
            ksoFreeFunc(const_cast<void*>(block));
        }
    }
};

// A block of the sys-info allocator, freed when the pointer goes.
template <typename T>
using KsoOwned = std::unique_ptr<T, KsoDeleter>;

template <typename T>
KsoOwned<T> KsoAllocZeroed(size_t size = sizeof(T)) {
    void* block = ksoAllocFunc(size);
    return KsoOwned<T>(static_cast<T*>(block == nullptr ? nullptr : memset(block, 0, size)));
}

inline char* KsoCopyText(const char* text) {
    const size_t size = strlen(text) + 1;
    void* copy = ksoAllocFunc(size);
    return static_cast<char*>(copy == nullptr ? nullptr : memcpy(copy, text, size));
}

struct KsoParamListDeleter {
    void operator()(KSO_ParamList* list) const {
        KSO_ParamListDestroy(list);
    }
};
using OwnedParamList = std::unique_ptr<KSO_ParamList, KsoParamListDeleter>;

// Adds a copy of the parameter.
MLB_ReturnStatus KsoParamListAppend(KSO_ParamList* list, const KSO_Param& param);

// Adds what `fill` writes, as the kernel does, into an empty list buffer of the same sizes. That is
// checked first: MLB_READ_ERROR when it isn't a list.
using KsoFill = std::function<MLB_ReturnStatus(KSO_ParamListHeader* buffer, uint32_t size)>;
MLB_ReturnStatus KsoParamListFill(KSO_ParamList* list, const KsoFill& fill);

struct KsoNodeInfoDeleter {
    void operator()(const KSO_NodeInfo* info) const {
        KSO_NodeInfoRelease(info);
    }
};
using OwnedNodeInfo = std::unique_ptr<const KSO_NodeInfo, KsoNodeInfoDeleter>;
MLB_ReturnStatus KsoLookupNode(uint32_t node, int32_t module, OwnedNodeInfo* info);

// Whether the cache file answers instead of the kernel.
extern std::atomic<bool> ksoCacheInUse;

// Describes types that the library doesn't know. What names a type is up to the source; empty texts
// stand for none.
class KsoTypeSource {
public:
    struct Type {
        std::string name;
        std::string text;
        uint32_t kind = 0;
        uint32_t size = 0;
        uint32_t count = 0;  // of fields or elements
        uint32_t attribute = 0;
        uint64_t elementType = 0;  // of an array
        uint32_t elementTypeId = 0;
    };
    struct Field {
        std::string name;
        std::string description;
        uint64_t type = 0;
        uint32_t typeId = 0;
        uint32_t offset = 0;
    };
    struct Element {
        std::string name;
        std::string description;
        int64_t value = 0;
    };

    virtual MLB_ReturnStatus GetType(uint64_t type, Type* answer) = 0;
    virtual MLB_ReturnStatus GetField(uint64_t type, uint32_t index, Field* answer) = 0;
    virtual MLB_ReturnStatus GetElement(uint64_t type, uint32_t index, Element* answer) = 0;

protected:
    ~KsoTypeSource() = default;
};

// Builds a type with all that it consists of, released with KSO_ReleaseType. Types that are nested
// too deeply or hold too much, as those that hold themselves, are refused.
MLB_ReturnStatus KsoBuildType(KsoTypeSource& source, uint64_t type, const KSO_Type** built);
