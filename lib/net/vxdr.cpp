#include "net/vxdr.h"

#include <string.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/dynBuf.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "net/dynXdr.h"

namespace {

constexpr int maximumLevels = 1000;
constexpr size_t wordSize = 4;  // of XDR, in which everything takes whole words

template <typename T, bool_t (*routine)(XDR*, T*)>
bool_t Convert(XDR* xdrs, void* value) {
    return routine(xdrs, static_cast<T*>(value));
}

// By type: the numbers, which take their width but at least a word.
constexpr struct {
    size_t width;
    bool_t (*Convert)(XDR* xdrs, void* value);
} numbers[] = {
    {0, nullptr},
    {1, Convert<u_char, xdr_u_char>},
    {4, Convert<u_char, xdr_u_char>},
    {4, Convert<int32_t, xdr_int32_t>},
    {8, Convert<int64_t, xdr_int64_t>},
    {4, Convert<uint32_t, xdr_uint32_t>},
    {8, Convert<uint64_t, xdr_uint64_t>},
    {4, Convert<float, xdr_float>},
    {8, Convert<double, xdr_double>},
};

bool IsNumber(uint32_t type) {
    return type != VXDR_END && type < std::size(numbers);
}

VxdrType WireType(VxdrType type) {
    return type == VXDR_EMBEDDED ? VXDR_STRUCTURE : type;
}

// In memory; 0 for what can't be an element.
size_t ElementWidth(const VxdrArray& type) {
    if (type.elementType == VXDR_BOOL && type.element.width != 0) {
        return type.element.width;
    }
    if (IsNumber(type.elementType)) {
        return numbers[type.elementType].width;
    }
    return type.elementType >= VXDR_STRING && type.elementType <= VXDR_NAMED ? sizeof(void*) : 0;
}

template <typename T>
T* At(void* place) {
    return static_cast<T*>(place);
}
void* Behind(const void* place, ptrdiff_t offset) {
    return static_cast<char*>(const_cast<void*>(place)) + offset;
}

// --- Freeing

void ReleaseValue(VxdrType type, void* place, const VxdrDetail& detail) {
    if (type == VXDR_EMBEDDED) {
        Vxdr_Free(place, detail.structure->fields);
        return;
    }
    if (type < VXDR_STRING || type > VXDR_NAMED) {
        return;
    }
    void* object = std::exchange(*At<void*>(place), nullptr);
    if (object == nullptr) {
        return;
    }
    switch (type) {
        case VXDR_STRING:
            free(object);
            break;
        case VXDR_STRUCTURE:
            detail.structure->Release(object, detail.structure);
            break;
        case VXDR_ARRAY:
            detail.array->operations->Free(object, detail.array, detail.array->element,
                                           detail.array->elementType);
            break;
        case VXDR_NAMED:
            if (detail.named->Free != nullptr) {
                detail.named->Free(object);
            }
            break;
        default:
            break;
    }
}

// --- Writing

class Writer {
public:
    explicit Writer(XDR* stream) : mStream(stream) {}

    VxdrError Fields(const void* structure, const VxdrField* field) {
        for (; field->type != VXDR_END; field++) {
            if (!Number(field->id) || !Number(WireType(field->type))) {
                return VXDR_STREAM;
            }
            const VxdrError error =
                Value(field->type, Behind(structure, field->offset), field->detail);
            if (error != VXDR_SUCCESS) {
                return error;
            }
        }
        return VXDR_SUCCESS;
    }

private:
    bool Number(uint32_t value) {
        return xdr_uint32_t(mStream, &value);
    }

    // What `write` writes, after its length.
    template <typename Write>
    VxdrError WithLength(Write write) {
        const u_int start = xdr_getpos(mStream);
        if (mLevels == maximumLevels || !Number(0)) {
            return VXDR_STREAM;
        }
        mLevels++;
        const VxdrError error = write();
        mLevels--;
        if (error != VXDR_SUCCESS) {
            return error;
        }
        const u_int end = xdr_getpos(mStream);
        return xdr_setpos(mStream, start) && Number(end - start - wordSize) &&
                       xdr_setpos(mStream, end)
                   ? VXDR_SUCCESS
                   : VXDR_STREAM;
    }

    VxdrError Value(VxdrType type, void* place, const VxdrDetail& detail) {
        if (IsNumber(type)) {
            return numbers[type].Convert(mStream, place) ? VXDR_SUCCESS : VXDR_STREAM;
        }
        switch (type) {
            case VXDR_STRING:
                return String(*At<const char*>(place), detail.maximumLength);
            case VXDR_STRUCTURE:
                return Structure(*At<const void*>(place), *detail.structure);
            case VXDR_EMBEDDED:
                return Structure(place, *detail.structure);
            case VXDR_ARRAY:
                return Array(*At<const void*>(place), *detail.array);
            case VXDR_NAMED:
                return Named(*At<const void*>(place), *detail.named);
            default:
                return VXDR_INVALID;
        }
    }

    VxdrError String(const char* text, size_t maximumLength) {
        const size_t length = text == nullptr ? 0 : strlen(text);
        if (length >= UINT32_MAX || (maximumLength != 0 && length > maximumLength)) {
            return VXDR_TOO_LONG;
        }
        if (!Unicode_IsBufferValid(text, length, STRING_ENCODING_UTF8)) {
            return VXDR_BAD_UTF8;
        }
        return Number(length) && xdr_opaque(mStream, const_cast<char*>(text), length) ? VXDR_SUCCESS
                                                                                      : VXDR_STREAM;
    }

    VxdrError Structure(const void* structure, const VxdrStructure& type) {
        return WithLength(
            [&] { return structure == nullptr ? VXDR_SUCCESS : Fields(structure, type.fields); });
    }

    VxdrError Array(const void* array, const VxdrArray& type) {
        if (array == nullptr) {
            return Number(0) ? VXDR_SUCCESS : VXDR_STREAM;
        }
        void* elements = nullptr;
        uint32_t count = 0;
        VxdrError error = type.operations->Get(array, &elements, &count);
        if (error != VXDR_SUCCESS) {
            return error;
        }
        if (type.maximumCount != 0 && count > type.maximumCount) {
            error = VXDR_TOO_LONG;
        } else if (type.elementType == VXDR_BYTE) {
            error = Number(count) && xdr_opaque(mStream, At<char>(elements), count) ? VXDR_SUCCESS
                                                                                    : VXDR_STREAM;
        } else {
            error = WithLength([&] { return Elements(elements, count, type); });
        }
        if (type.operations->ReleaseElements != nullptr) {
            type.operations->ReleaseElements(elements, count);
        }
        return error;
    }

    VxdrError Elements(void* elements, uint32_t count, const VxdrArray& type) {
        const size_t width = ElementWidth(type);
        if (width == 0) {
            return VXDR_INVALID;
        }
        if (count == 0) {
            return VXDR_SUCCESS;
        }
        if (!Number(count)) {
            return VXDR_STREAM;
        }
        for (uint32_t i = 0; i < count; i++) {
            const VxdrError error =
                Value(type.elementType, Behind(elements, i * width), type.element);
            if (error != VXDR_SUCCESS) {
                return error;
            }
        }
        return VXDR_SUCCESS;
    }

    VxdrError Named(const void* object, const VxdrNamed& named) {
        if (object == nullptr) {
            return String(nullptr, 0);
        }
        const char* name = nullptr;
        const VxdrStructure* type = nullptr;
        const void* structure = named.Split(object, &name, &type);
        // Without a name, readers would take it for NULL and the structure for something else.
        if (structure == nullptr || type == nullptr || name == nullptr || *name == '\0') {
            return VXDR_INVALID;
        }
        const VxdrError error = String(name, 0);
        return error == VXDR_SUCCESS ? Structure(structure, *type) : error;
    }

    XDR* mStream;
    int mLevels = 0;
};

// --- Reading

class Reader {
public:
    Reader(const void* bytes, uint32_t length) : mBytes(bytes), mEnd(length) {
        xdrmem_create(&mStream, At<char>(const_cast<void*>(bytes)), length, XDR_DECODE);
    }

    // All that is left of the bytes.
    VxdrError Fields(void* structure, const VxdrField* field) {
        while (Left() > 0) {
            uint32_t id;
            uint32_t type;
            if (!Number(&id) || !Number(&type)) {
                return VXDR_STREAM;
            }
            while (field->type != VXDR_END && field->id < id) {
                field++;
            }
            VxdrError error;
            if (field->type == VXDR_END || field->id != id) {
                error = Skip(type);
            } else if (type != WireType(field->type)) {
                error = VXDR_TYPE_MISMATCH;
            } else {
                error = Value(field->type, Behind(structure, field->offset), field->detail);
                field++;  // a second value would overwrite what the first allocated
            }
            if (error != VXDR_SUCCESS) {
                return error;
            }
        }
        return VXDR_SUCCESS;
    }

private:
    // Of the innermost structure or array.
    uint32_t Left() {
        return mEnd - xdr_getpos(&mStream);
    }

    bool Number(uint32_t* value) {
        return Left() >= wordSize && xdr_uint32_t(&mStream, value);
    }

    // The next `length` bytes, and past their padding; NULL when there are fewer.
    const void* Take(uint32_t length) {
        const uint64_t padded = (uint64_t{length} + wordSize - 1) / wordSize * wordSize;
        const u_int position = xdr_getpos(&mStream);
        return padded <= Left() && xdr_setpos(&mStream, position + padded)
                   ? Behind(mBytes, position)
                   : nullptr;
    }

    // Lets `read` read the next `length` bytes and no others; it must read all of them.
    template <typename Read>
    VxdrError Within(uint32_t length, Read read) {
        if (length > Left() || mLevels == maximumLevels) {
            return VXDR_STREAM;
        }
        const uint32_t end = std::exchange(mEnd, xdr_getpos(&mStream) + length);
        mLevels++;
        VxdrError error = read();
        if (error == VXDR_SUCCESS && Left() != 0) {
            error = VXDR_STREAM;
        }
        mLevels--;
        mEnd = end;
        return error;
    }

    VxdrError Skip(uint32_t type) {
        if (IsNumber(type)) {
            return Take(numbers[type].width) != nullptr ? VXDR_SUCCESS : VXDR_STREAM;
        }
        uint32_t length;
        switch (type) {
            case VXDR_STRING:
            case VXDR_STRUCTURE:
            case VXDR_ARRAY:
            case VXDR_EMBEDDED:
                return !Number(&length)          ? VXDR_STREAM
                       : Take(length) == nullptr ? VXDR_CANNOT_SKIP
                                                 : VXDR_SUCCESS;
            case VXDR_NAMED:
                if (!Number(&length)) {
                    return VXDR_STREAM;
                }
                if (length == 0) {
                    return VXDR_SUCCESS;  // no object, and so no structure
                }
                return Take(length) == nullptr ? VXDR_CANNOT_SKIP : Skip(VXDR_STRUCTURE);
            default:
                return VXDR_INVALID;
        }
    }

    VxdrError Value(VxdrType type, void* place, const VxdrDetail& detail) {
        if (IsNumber(type)) {
            return Left() >= std::max(numbers[type].width, wordSize) &&
                           numbers[type].Convert(&mStream, place)
                       ? VXDR_SUCCESS
                       : VXDR_STREAM;
        }
        switch (type) {
            case VXDR_STRING:
                return String(At<char*>(place), detail.maximumLength);
            case VXDR_STRUCTURE:
                return Structure(At<void*>(place), *detail.structure);
            case VXDR_EMBEDDED:
                return Embedded(place, *detail.structure);
            case VXDR_ARRAY:
                return Array(At<void*>(place), *detail.array);
            case VXDR_NAMED:
                return Named(At<void*>(place), *detail.named);
            default:
                return VXDR_INVALID;
        }
    }

    VxdrError String(char** result, size_t maximumLength) {
        uint32_t length;
        if (!Number(&length)) {
            return VXDR_STREAM;
        }
        if (length == UINT32_MAX || (maximumLength != 0 && length > maximumLength)) {
            return VXDR_TOO_LONG;
        }
        if (length == 0) {
            *result = nullptr;
            return VXDR_SUCCESS;
        }
        const void* bytes = Take(length);
        if (bytes == nullptr) {
            return VXDR_STREAM;
        }
        if (!Unicode_IsBufferValid(bytes, length, STRING_ENCODING_UTF8)) {
            return VXDR_BAD_UTF8;
        }
        *result = At<char>(malloc(length + size_t{1}));
        if (*result == nullptr) {
            return VXDR_NO_MEMORY;
        }
        memcpy(*result, bytes, length);
        (*result)[length] = '\0';
        return VXDR_SUCCESS;
    }

    VxdrError Embedded(void* structure, const VxdrStructure& type) {
        uint32_t length;
        if (!Number(&length)) {
            return VXDR_STREAM;
        }
        const VxdrError error = Within(length, [&] { return Fields(structure, type.fields); });
        if (error != VXDR_SUCCESS) {
            Vxdr_Free(structure, type.fields);
        }
        return error;
    }

    VxdrError Structure(void** result, const VxdrStructure& type) {
        uint32_t length;
        if (!Number(&length)) {
            return VXDR_STREAM;
        }
        if (length == 0) {
            *result = nullptr;
            return VXDR_SUCCESS;
        }
        return Within(length, [&] {
            void* structure = type.Allocate(&type);
            if (structure == nullptr) {
                return VXDR_NO_MEMORY;
            }
            const VxdrError error = Fields(structure, type.fields);
            if (error != VXDR_SUCCESS) {
                type.Release(structure, &type);
                return error;
            }
            *result = structure;
            return VXDR_SUCCESS;
        });
    }

    VxdrError Array(void** result, const VxdrArray& type) {
        uint32_t length;
        if (!Number(&length)) {
            return VXDR_STREAM;
        }
        if (type.elementType == VXDR_BYTE) {
            return Elements(result, length, type);
        }
        return Within(length, [&] {
            uint32_t count = 0;
            return length == 0 || Number(&count) ? Elements(result, count, type) : VXDR_STREAM;
        });
    }

    VxdrError Elements(void** result, uint32_t count, const VxdrArray& type) {
        const size_t width = ElementWidth(type);
        if (width == 0) {
            return VXDR_INVALID;
        }
        if (type.maximumCount != 0 && count > type.maximumCount) {
            return VXDR_TOO_LONG;
        }
        DynBuf elements;
        DynBuf_Init(&elements);
        VxdrError error = type.elementType == VXDR_BYTE ? Bytes(&elements, count)
                                                        : Values(&elements, count, width, type);
        if (error == VXDR_SUCCESS) {
            error = type.operations->Set(result, elements.data, count, width);
        }
        if (error != VXDR_SUCCESS) {
            for (size_t place = 0; place < elements.size; place += width) {
                ReleaseValue(type.elementType, elements.data + place, type.element);
            }
        }
        DynBuf_Destroy(&elements);
        return error;
    }

    VxdrError Bytes(DynBuf* elements, uint32_t count) {
        const void* bytes = Take(count);
        return bytes == nullptr                        ? VXDR_STREAM
               : DynBuf_Append(elements, bytes, count) ? VXDR_SUCCESS
                                                       : VXDR_NO_MEMORY;
    }

    // Memory is taken as the elements come, whatever their count claims.
    VxdrError Values(DynBuf* elements, uint32_t count, size_t width, const VxdrArray& type) {
        for (uint32_t i = 0; i < count; i++) {
            const size_t place = elements->size;
            if (elements->allocated - place < width && !DynBuf_Enlarge(elements, place + width)) {
                return VXDR_NO_MEMORY;
            }
            memset(elements->data + place, 0, width);
            elements->size += width;
            const VxdrError error = Value(type.elementType, elements->data + place, type.element);
            if (error != VXDR_SUCCESS) {
                return error;
            }
        }
        return VXDR_SUCCESS;
    }

    VxdrError Named(void** result, const VxdrNamed& named) {
        char* text = nullptr;
        VxdrError error = String(&text, 0);
        const Owned<char> name(text);
        *result = nullptr;
        if (error != VXDR_SUCCESS || name == nullptr) {
            return error;
        }
        const VxdrStructure* type = nullptr;
        size_t offset = 0;
        if (!named.Lookup(name.get(), &type, &offset) || type == nullptr) {
            return VXDR_INVALID;
        }
        void* structure = nullptr;
        error = Structure(&structure, *type);
        if (structure != nullptr) {
            *result = Behind(structure, -static_cast<ptrdiff_t>(offset));
        }
        return error;
    }

    const void* mBytes;
    uint32_t mEnd;  // of the innermost structure or array
    int mLevels = 0;
    XDR mStream;
};

}  // namespace

VxdrError Vxdr_Marshal(const void* object, const VxdrField* fields, void** buffer,
                       uint32_t* length) {
    XDR stream;
    if (DynXdr_Create(&stream) == nullptr) {
        return VXDR_NO_MEMORY;
    }
    const VxdrError error = Writer(&stream).Fields(object, fields);
    if (error == VXDR_SUCCESS) {
        *buffer = DynXdr_Get(&stream);
        *length = xdr_getpos(&stream);
    }
    DynXdr_Destroy(&stream, error != VXDR_SUCCESS);
    return error;
}

void Vxdr_FreeBuffer(void* buffer) {
    free(buffer);
}

VxdrError Vxdr_Unmarshal(void* object, const VxdrField* fields, const void* buffer,
                         uint32_t length) {
    const VxdrError error = Reader(buffer, length).Fields(object, fields);
    if (error != VXDR_SUCCESS) {
        Vxdr_Free(object, fields);
    }
    return error;
}

void Vxdr_Free(void* object, const VxdrField* fields) {
    if (object == nullptr) {
        return;
    }
    for (const VxdrField* field = fields; field->type != VXDR_END; field++) {
        ReleaseValue(field->type, Behind(object, field->offset), field->detail);
    }
}
