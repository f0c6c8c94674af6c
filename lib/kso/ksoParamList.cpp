#include "kso/ksoParamList.h"

#include <algorithm>
#include <limits>

#include "base/verify.h"
#include "kso/ksoInt.h"

namespace {

KSO_Param* Params(KSO_ParamListHeader* buffer) {
    return reinterpret_cast<KSO_Param*>(buffer + 1);
}

uint64_t AddressOf(const void* place) {
    return reinterpret_cast<uintptr_t>(place);
}

KsoOwned<KSO_ParamListHeader> NewBuffer(uint32_t type, uint8_t flags, uint32_t capacity,
                                        uint32_t stringAreaSize) {
    const uint64_t paramEnd = sizeof(KSO_ParamListHeader) + capacity * uint64_t{sizeof(KSO_Param)};
    const uint64_t size = paramEnd + stringAreaSize;
    if (size > UINT32_MAX) {
        return nullptr;
    }
    auto buffer = KsoAllocZeroed<KSO_ParamListHeader>(size);
    if (buffer != nullptr) {
        *buffer = {.type = type,
                   .flags = flags,
                   .capacity = capacity,
                   .paramEnd = static_cast<uint32_t>(paramEnd),
                   .stringAreaSize = stringAreaSize,
                   .nextString = stringAreaSize == 0 ? 0 : paramEnd,
                   .address = AddressOf(buffer.get())};
    }
    return buffer;
}

bool IsInArea(const KSO_ParamListHeader* buffer, const KSO_Param& param) {
    return param.type == KSO_PARAM_STRING && param.value == buffer->address;
}

void FreeOwnBuffer(const KSO_ParamListHeader* buffer, const KSO_Param& param) {
    if (param.type == KSO_PARAM_STRING && !IsInArea(buffer, param)) {
        ksoFreeFunc(reinterpret_cast<void*>(param.value));
    }
}

// Strings with a buffer of their own go over as they are.
bool Grow(KSO_ParamList* list) {
    KSO_ParamListHeader* old = list->buffer;
    KSO_ParamListHeader* buffer =
        NewBuffer(old->type, old->flags, old->capacity * 2, old->stringAreaSize).release();
    if (buffer == nullptr) {
        return false;
    }
    const uint32_t shift = buffer->paramEnd - old->paramEnd;
    buffer->used = old->used;
    buffer->instances = old->instances;
    buffer->stringBytes = old->stringBytes;
    std::copy_n(Params(old), old->used, Params(buffer));
    for (uint32_t i = 0; i < old->used; i++) {
        KSO_Param& param = Params(buffer)[i];
        if (IsInArea(old, param)) {
            param.value = buffer->address;
            param.offset += shift;
        }
    }
    if (old->nextString != 0) {
        buffer->nextString = old->nextString + shift;
        memcpy(reinterpret_cast<char*>(buffer) + buffer->paramEnd,
               reinterpret_cast<char*>(old) + old->paramEnd, old->nextString - old->paramEnd);
    }
    ksoFreeFunc(old);
    list->buffer = buffer;
    return true;
}

// A new parameter, all zeros, at the front or at the back.
MLB_ReturnStatus MakeRoom(KSO_ParamList* list, bool atFront, KSO_Param** param) {
    if (list == nullptr) {
        return MLB_BAD_PARAM;
    }
    if (list->buffer->type == KSO_PARAM_LIST_INSTANCES) {
        list->buffer->instances++;
    }
    if (list->buffer->used == list->buffer->capacity) {
        if ((list->buffer->flags & KSO_PARAM_LIST_FIXED) != 0) {
            return MLB_LIMIT_EXCEEDED;
        }
        if (!Grow(list)) {
            return MLB_NO_MEMORY;
        }
    }
    KSO_Param* params = Params(list->buffer);
    const uint32_t used = list->buffer->used++;
    if (atFront) {
        std::copy_backward(params, params + used, params + used + 1);
    }
    *param = &params[atFront ? 0 : used];
    **param = {};
    return MLB_OK;
}

// Takes a parameter out, but leaves its string.
void CloseGap(KSO_ParamListHeader* buffer, uint32_t index) {
    KSO_Param* params = Params(buffer);
    std::copy(params + index + 1, params + buffer->used, params + index);
    params[--buffer->used] = {};
}

MLB_ReturnStatus AddInt(KSO_ParamList* list, uint64_t value, bool atFront) {
    KSO_Param* param;
    const MLB_ReturnStatus status = MakeRoom(list, atFront, &param);
    if (status == MLB_OK) {
        param->value = value;
        param->type = KSO_PARAM_INT;
    }
    return status;
}

MLB_ReturnStatus AddBytes(KSO_ParamList* list, const char* bytes, uint32_t length, bool atFront) {
    KSO_Param* param;
    const MLB_ReturnStatus status = MakeRoom(list, atFront, &param);
    if (status != MLB_OK) {
        return status;
    }
    KSO_ParamListHeader* buffer = list->buffer;
    const uint64_t room = buffer->nextString == 0 ? 0
                                                  : uint64_t{buffer->paramEnd} +
                                                        buffer->stringAreaSize - buffer->nextString;
    if (length <= room) {
        param->value = buffer->address;
        param->offset = buffer->nextString;
        buffer->nextString += length;
    } else {
        const bool areaOnly = (buffer->flags & KSO_PARAM_LIST_AREA_ONLY) != 0;
        void* own = areaOnly ? nullptr : ksoAllocFunc(length);
        if (own == nullptr) {
            CloseGap(buffer, atFront ? 0 : buffer->used - 1);
            return areaOnly ? MLB_NO_MEMORY_RETRY : MLB_NO_MEMORY;
        }
        param->value = AddressOf(own);
    }
    param->type = KSO_PARAM_STRING;
    param->length = length;
    buffer->stringBytes += length;
    memcpy(reinterpret_cast<char*>(param->value + param->offset), bytes, length);
    return MLB_OK;
}

MLB_ReturnStatus AddString(KSO_ParamList* list, const char* text, bool atFront) {
    if (text == nullptr) {
        return MLB_BAD_PARAM;
    }
    const size_t size = strlen(text) + 1;
    return size > KSO_MAX_STRING_SIZE ? MLB_LIMIT_EXCEEDED
                                      : AddBytes(list, text, static_cast<uint32_t>(size), atFront);
}

MLB_ReturnStatus FindParam(const KSO_ParamList* list, uint32_t index, uint32_t type,
                           KSO_Param** param) {
    if (index >= KSO_ParamListUsedCount(list)) {
        return MLB_BAD_PARAM_COUNT;
    }
    *param = KSO_ParamListGetParam(list, index);
    return (*param)->type == type ? MLB_OK : MLB_BAD_PARAM_TYPE;
}

template <typename Integer>
MLB_ReturnStatus GetInt(const KSO_ParamList* list, uint32_t index, Integer* value) {
    KSO_Param* param;
    const MLB_ReturnStatus status = FindParam(list, index, KSO_PARAM_INT, &param);
    if (status != MLB_OK) {
        return status;
    }
    if (std::is_unsigned_v<Integer> && param->value > std::numeric_limits<Integer>::max()) {
        return MLB_BAD_PARAM;
    }
    *value = static_cast<Integer>(param->value);
    return MLB_OK;
}

template <typename Matches>
bool AnyParam(const KSO_ParamList* list, uint32_t type, Matches matches) {
    const KSO_Param* params = list == nullptr ? nullptr : Params(list->buffer);
    return std::any_of(params, params + KSO_ParamListUsedCount(list), [&](const KSO_Param& param) {
        return param.type == type && matches(param);
    });
}

// Whether a parameter that the kernel wrote into a buffer of this size lies in it.
bool IsSound(const KSO_Param& param, const KSO_ParamListHeader* buffer, uint32_t paramEnd,
             uint32_t size) {
    if (param.type == KSO_PARAM_INT) {
        return true;
    }
    return param.type == KSO_PARAM_STRING && param.value == AddressOf(buffer) &&
           param.offset >= paramEnd && param.offset < size && param.length != 0 &&
           param.length <= size - param.offset &&
           KSO_ParamGetString(&param)[param.length - 1] == '\0';
}

}  // namespace

MLB_ReturnStatus KsoParamListAppend(KSO_ParamList* list, const KSO_Param& param) {
    return param.type == KSO_PARAM_STRING
               ? AddBytes(list, KSO_ParamGetString(&param), param.length, false)
               : AddInt(list, param.value, false);
}

MLB_ReturnStatus KsoParamListFill(KSO_ParamList* list, const KsoFill& fill) {
    const auto buffer = NewBuffer(list->buffer->type, list->buffer->flags, list->buffer->capacity,
                                  list->buffer->stringAreaSize);
    if (buffer == nullptr) {
        return MLB_NO_MEMORY;
    }
    const uint32_t paramEnd = buffer->paramEnd;
    const uint32_t size = paramEnd + buffer->stringAreaSize;
    const uint32_t capacity = buffer->capacity;
    const uint32_t instancesBefore = list->buffer->instances;

    MLB_ReturnStatus status = fill(buffer.get(), size);
    const KSO_Param* params = Params(buffer.get());
    if (status == MLB_OK &&
        (buffer->used > capacity ||
         !std::all_of(params, params + buffer->used, [&](const KSO_Param& param) {
             return IsSound(param, buffer.get(), paramEnd, size);
         }))) {
        return MLB_READ_ERROR;
    }
    for (uint32_t i = 0; status == MLB_OK && i < buffer->used; i++) {
        status = KsoParamListAppend(list, params[i]);
    }
    list->buffer->instances = instancesBefore + buffer->instances;
    return status;
}

KSO_ParamList* KSO_ParamListCreate(uint32_t type, uint32_t capacity) {
    return KSO_ParamListCreateAndAllocateParams(type, capacity, 0);
}

KSO_ParamList* KSO_ParamListCreateAndAllocateParams(uint32_t type, uint32_t capacity,
                                                    uint32_t stringAreaSize) {
    constexpr uint32_t leastCapacity = 16;
    if (capacity == 0 && stringAreaSize != 0) {
        return nullptr;
    }
    if (stringAreaSize == 0) {
        capacity = std::max(capacity, leastCapacity);
    }
    auto list = KsoAllocZeroed<KSO_ParamList>();
    if (list == nullptr) {
        return nullptr;
    }
    list->buffer = NewBuffer(type, 0, capacity, stringAreaSize).release();
    return list->buffer == nullptr ? nullptr : list.release();
}

KSO_ParamList* KSO_ParamListCopy(const KSO_ParamList* list, uint32_t firstIndex) {
    return KSO_ParamListCopyAndAllocateParams(list, firstIndex, 0, 0);
}

KSO_ParamList* KSO_ParamListCopyAndAllocateParams(const KSO_ParamList* list, uint32_t firstIndex,
                                                  uint32_t extraParams, uint32_t extraStringBytes) {
    if (list == nullptr || firstIndex > list->buffer->used) {
        return nullptr;
    }
    const KSO_Param* first = Params(list->buffer) + firstIndex;
    const KSO_Param* end = Params(list->buffer) + list->buffer->used;
    const uint64_t capacity = static_cast<uint64_t>(end - first) + extraParams;
    uint64_t stringBytes = extraStringBytes;
    for (const KSO_Param* param = first; param != end; param++) {
        stringBytes += param->length;
    }
    if (capacity > UINT32_MAX || stringBytes > UINT32_MAX) {
        return nullptr;
    }
    OwnedParamList copy(KSO_ParamListCreateAndAllocateParams(
        list->buffer->type, static_cast<uint32_t>(capacity), static_cast<uint32_t>(stringBytes)));
    for (const KSO_Param* param = first; copy != nullptr && param != end; param++) {
        KsoParamListAppend(copy.get(), *param);  // has its room
    }
    if (copy != nullptr) {
        copy->buffer->flags = list->buffer->flags & KSO_PARAM_LIST_FIXED;
    }
    return copy.release();
}

MLB_ReturnStatus KSO_ParamListDestroy(KSO_ParamList* list) {
    if (list == nullptr) {
        return MLB_BAD_PARAM;
    }
    for (uint32_t i = 0; i < list->buffer->used; i++) {
        FreeOwnBuffer(list->buffer, Params(list->buffer)[i]);
    }
    ksoFreeFunc(list->buffer);
    ksoFreeFunc(list);
    return MLB_OK;
}

KSO_ParamList* KSO_ParamListCreateFixed(uint32_t, uint32_t) {
    NOT_REACHED();
}

KSO_ParamList* KSO_ParamListCreateAndAllocateParamsFixed(uint32_t, uint32_t, uint32_t) {
    NOT_REACHED();
}

KSO_ParamList* KSO_ParamListBuild(void*) {
    NOT_REACHED();
}

MLB_ReturnStatus KSO_ParamListDiscard(KSO_ParamList*) {
    NOT_REACHED();
}

uint32_t KSO_ParamListSizeNeeded(uint32_t count) {
    return KSO_ParamListHeaderSize() + count * static_cast<uint32_t>(sizeof(KSO_Param));
}

uint32_t KSO_ParamListHeaderSize() {
    return sizeof(KSO_ParamListHeader);
}

uint32_t KSO_ParamListGetType(const KSO_ParamList* list) {
    return list == nullptr ? 0 : list->buffer->type;
}

void* KSO_ParamListGetBuf(const KSO_ParamList* list) {
    return list == nullptr ? nullptr : list->buffer;
}

uint32_t KSO_ParamListUsedCount(const KSO_ParamList* list) {
    return list == nullptr ? 0 : list->buffer->used;
}

uint32_t KSO_ParamListAllocCount(const KSO_ParamList* list) {
    return list == nullptr ? 0 : list->buffer->capacity;
}

uint32_t KSO_ParamListNumInstances(const KSO_ParamList* list) {
    return list == nullptr ? 0 : list->buffer->instances;
}

uint32_t KSO_ParamListUsedSize(const KSO_ParamList* list) {
    return list == nullptr ? 0 : list->buffer->paramEnd + list->buffer->stringBytes;
}

uint32_t KSO_ParamListAllocSize(const KSO_ParamList* list) {
    return list == nullptr ? 0
                           : list->buffer->paramEnd +
                                 std::max(list->buffer->stringAreaSize, list->buffer->stringBytes);
}

bool KSO_ParamListIsPreAllocated(const KSO_ParamList* list) {
    return list != nullptr && (list->buffer->stringBytes == 0 ||
                               KSO_ParamListUsedSize(list) == list->buffer->nextString);
}

MLB_ReturnStatus KSO_ParamListAddInt(KSO_ParamList* list, uint64_t value) {
    return AddInt(list, value, false);
}

MLB_ReturnStatus KSO_ParamListAddIntAtFront(KSO_ParamList* list, uint64_t value) {
    return AddInt(list, value, true);
}

MLB_ReturnStatus KSO_ParamListAddString(KSO_ParamList* list, const char* text) {
    return AddString(list, text, false);
}

MLB_ReturnStatus KSO_ParamListAddStringAtFront(KSO_ParamList* list, const char* text) {
    return AddString(list, text, true);
}

MLB_ReturnStatus KSO_ParamListAddLongString(KSO_ParamList* list, const char* text) {
    if (list == nullptr || text == nullptr) {
        return MLB_BAD_PARAM;
    }
    const uint32_t usedBefore = list->buffer->used;
    size_t left = strlen(text) + 1;
    MLB_ReturnStatus status = AddInt(list, left, false);
    while (status == MLB_OK && left != 0) {
        const auto length = static_cast<uint32_t>(std::min<size_t>(left, KSO_MAX_STRING_SIZE));
        status = AddBytes(list, text, length, false);
        text += length;
        left -= length;
    }
    while (status != MLB_OK && list->buffer->used > usedBefore) {
        KSO_ParamListRemoveLastParam(list);
    }
    return status;
}

KSO_Param* KSO_ParamListGetParam(const KSO_ParamList* list, uint32_t index) {
    return Params(list->buffer) + index;
}

uint64_t KSO_ParamGetInt(const KSO_Param* param) {
    return param->value;
}

const char* KSO_ParamGetString(const KSO_Param* param) {
    return reinterpret_cast<const char*>(param->value + param->offset);
}

MLB_ReturnStatus KSO_ParamListGetUInt64(const KSO_ParamList* list, uint32_t index,
                                        uint64_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetUInt32(const KSO_ParamList* list, uint32_t index,
                                        uint32_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetUInt16(const KSO_ParamList* list, uint32_t index,
                                        uint16_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetUInt8(const KSO_ParamList* list, uint32_t index, uint8_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetInt64(const KSO_ParamList* list, uint32_t index, int64_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetInt32(const KSO_ParamList* list, uint32_t index, int32_t* value) {
    return GetInt(list, index, value);
}

MLB_ReturnStatus KSO_ParamListGetString(const KSO_ParamList* list, uint32_t index,
                                        const char** text) {
    KSO_Param* param;
    const MLB_ReturnStatus status = FindParam(list, index, KSO_PARAM_STRING, &param);
    if (status != MLB_OK) {
        return status;
    }
    const char* string = KSO_ParamGetString(param);
    if (param->length == 0 || string[param->length - 1] != '\0') {
        return MLB_BAD_PARAM_TYPE;
    }
    *text = string;
    return MLB_OK;
}

MLB_ReturnStatus KSO_ParamListGetLongStringLength(const KSO_ParamList* list, uint32_t index,
                                                  uint32_t* length) {
    return KSO_ParamListGetUInt32(list, index, length);
}

MLB_ReturnStatus KSO_ParamListGetLongString(const KSO_ParamList* list, uint32_t index,
                                            uint32_t capacity, uint32_t* next, char* text) {
    uint32_t unused;
    next = next == nullptr ? &unused : next;
    *next = UINT32_MAX;
    if (capacity != 0) {
        *text = '\0';
    }
    const uint32_t used = KSO_ParamListUsedCount(list);
    if (used == 0 || index >= used - 1) {
        return MLB_BAD_PARAM;
    }
    uint32_t left;
    MLB_ReturnStatus status = KSO_ParamListGetLongStringLength(list, index, &left);
    if (status != MLB_OK) {
        return status;
    }
    if (left > capacity) {
        return MLB_LIMIT_EXCEEDED;
    }
    char* end = text;
    for (index++; left != 0; index++) {
        KSO_Param* param;
        status = FindParam(list, index, KSO_PARAM_STRING, &param);
        const uint32_t length = std::min(left, KSO_MAX_STRING_SIZE);
        if (status == MLB_OK && param->length < length) {
            status = MLB_BAD_PARAM_COUNT;
        } else if (status == MLB_OK && length == left &&
                   strnlen(KSO_ParamGetString(param), length) == length) {
            status = MLB_BAD_PARAM;
        }
        if (status != MLB_OK) {
            *text = '\0';
            return status;
        }
        end = std::copy_n(KSO_ParamGetString(param), length, end);
        left -= length;
    }
    *next = index;
    return MLB_OK;
}

bool KSO_ParamListContainsInt64(const KSO_ParamList* list, int64_t value) {
    return AnyParam(list, KSO_PARAM_INT, [value](const KSO_Param& param) {
        return param.value == static_cast<uint64_t>(value);
    });
}

bool KSO_ParamListContainsInt32(const KSO_ParamList* list, int32_t value) {
    return KSO_ParamListContainsInt64(list, value);
}

bool KSO_ParamListContainsString(const KSO_ParamList* list, const char* text) {
    return text != nullptr && AnyParam(list, KSO_PARAM_STRING, [text](const KSO_Param& param) {
               return strncmp(KSO_ParamGetString(&param), text, param.length) == 0;
           });
}

bool KSO_ParamCompare(const KSO_Param* a, const KSO_Param* b) {
    if (a->type != b->type) {
        return false;
    }
    if (a->type == KSO_PARAM_INT) {
        return a->value == b->value;
    }
    return a->type == KSO_PARAM_STRING && a->length == b->length &&
           memcmp(KSO_ParamGetString(a), KSO_ParamGetString(b), a->length) == 0;
}

MLB_ReturnStatus KSO_ParamListSetInt(KSO_ParamList* list, uint32_t index, uint64_t value) {
    KSO_Param* param;
    const MLB_ReturnStatus status = FindParam(list, index, KSO_PARAM_INT, &param);
    if (status == MLB_OK) {
        param->value = value;
    }
    return status;
}

MLB_ReturnStatus KSO_ParamListRemoveParam(KSO_ParamList* list, uint32_t index) {
    if (index >= KSO_ParamListUsedCount(list)) {
        return MLB_BAD_PARAM;
    }
    KSO_ParamListHeader* buffer = list->buffer;
    const KSO_Param removed = Params(buffer)[index];
    buffer->stringBytes -= removed.length;
    FreeOwnBuffer(buffer, removed);
    CloseGap(buffer, index);
    if (IsInArea(buffer, removed)) {
        char* start = reinterpret_cast<char*>(buffer);
        std::copy(start + removed.offset + removed.length, start + buffer->nextString,
                  start + removed.offset);
        buffer->nextString -= removed.length;
        for (uint32_t i = 0; i < buffer->used; i++) {
            KSO_Param& param = Params(buffer)[i];
            if (IsInArea(buffer, param) && param.offset > removed.offset) {
                param.offset -= removed.length;
            }
        }
    }
    if (buffer->type == KSO_PARAM_LIST_INSTANCES) {
        buffer->instances--;
    }
    return MLB_OK;
}

MLB_ReturnStatus KSO_ParamListRemoveLastParam(KSO_ParamList* list) {
    if (list == nullptr) {
        return MLB_BAD_PARAM;
    }
    const uint32_t used = list->buffer->used;
    return used == 0 ? MLB_LIMIT_EXCEEDED : KSO_ParamListRemoveParam(list, used - 1);
}

MLB_ReturnStatus KSO_ParamSetString(KSO_Param* param, const char* text) {
    if (param == nullptr || text == nullptr) {
        return MLB_BAD_PARAM;
    }
    const size_t size = strlen(text) + 1;
    if (size > KSO_MAX_STRING_SIZE) {
        return MLB_LIMIT_EXCEEDED;
    }
    const char* copy = KsoCopyText(text);
    if (copy == nullptr) {
        return MLB_NO_MEMORY;
    }
    *param = {
        .value = AddressOf(copy), .length = static_cast<uint32_t>(size), .type = KSO_PARAM_STRING};
    return MLB_OK;
}

void KSO_ParamFreeString(KSO_Param* param) {
    if (param->type == KSO_PARAM_STRING && param->offset == 0) {
        ksoFreeFunc(reinterpret_cast<void*>(param->value));
    }
    *param = {};
}
