#include "net/quvPropertyList.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <unordered_map>

#include "base/byteReader.h"
#include "base/owned.h"
#include "base/unicode.h"
#include "base/util.h"
#include "platform/log.h"

namespace {

// Before each value on the wire, which is little-endian and has no padding.
struct EntryHeader {
    uint32_t id;
    uint32_t type;
    uint32_t length;
};
constexpr size_t smallestEntry = sizeof(EntryHeader) + 1;

QuvProperty* NewProperty(uint32_t id, QuvPropertyType type) {
    auto* property = static_cast<QuvProperty*>(UtilSafeCalloc0(1, sizeof(QuvProperty)));
    property->id = id;
    property->type = type;
    property->dirty = true;
    return property;
}

void FreeValue(QuvProperty* property) {
    if (property->type != QUV_PROPERTY_STRING && property->type != QUV_PROPERTY_BLOB) {
        return;
    }
    void* block = property->value.pointer;
    if (property->sensitive && block != nullptr) {
        explicit_bzero(block, property->type == QUV_PROPERTY_STRING ? strlen(property->value.string)
                                                                    : property->blobSize);
    }
    free(block);
    property->value = {};
    property->blobSize = 0;
}

// `value` may be NULL for an empty one, else it is now the property's.
void SetBlock(QuvProperty* property, void* value, int32_t size) {
    FreeValue(property);
    property->value.pointer = value;
    property->blobSize = size;
    property->dirty = true;
}

template <typename T>
QuvError Get(QuvPropertyList* list, uint32_t id, int index, QuvPropertyType type,
             T QuvPropertyValue::*member, T* value) {
    if (value == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    QuvProperty* property;
    const QuvError error = QuvPropertyList_FindProperty(list, id, type, index, false, &property);
    if (error == QUV_OK) {
        *value = property->value.*member;
    }
    return error;
}

template <typename T>
QuvError Set(QuvPropertyList* list, uint32_t id, QuvPropertyType type, T QuvPropertyValue::*member,
             T value) {
    QuvProperty* property;
    const QuvError error = QuvPropertyList_FindProperty(list, id, type, 0, true, &property);
    if (error == QUV_OK) {
        property->value.*member = value;
        property->dirty = true;
    }
    return error;
}

QuvError SetString(QuvPropertyList* list, uint32_t id, const char* value, bool sensitive) {
    QuvProperty* property;
    const QuvError error =
        QuvPropertyList_FindProperty(list, id, QUV_PROPERTY_STRING, 0, true, &property);
    if (error == QUV_OK) {
        SetBlock(property, UtilSafeStrdup0(value), 0);
        property->sensitive |= sensitive;
    }
    return error;
}

QuvError SetBlob(QuvPropertyList* list, uint32_t id, int size, const void* value, bool sensitive) {
    QuvProperty* property;
    const QuvError error =
        QuvPropertyList_FindProperty(list, id, QUV_PROPERTY_BLOB, 0, true, &property);
    if (error != QUV_OK) {
        return error;
    }
    void* copy = nullptr;
    if (value == nullptr || size <= 0) {
        size = 0;
    } else {
        copy = memcpy(UtilSafeMalloc0(size), value, size);
    }
    SetBlock(property, copy, size);
    property->sensitive |= sensitive;
    return QUV_OK;
}

// --- Writing

// The bytes of a value in memory, which are those on the wire.
QuvError Bytes(const QuvProperty& property, const void** bytes, size_t* length) {
    *bytes = &property.value;
    switch (property.type) {
        case QUV_PROPERTY_INTEGER:
            *length = sizeof property.value.integer;
            return QUV_OK;
        case QUV_PROPERTY_BOOL:
            *length = sizeof property.value.boolean;
            return QUV_OK;
        case QUV_PROPERTY_INT64:
            *length = sizeof property.value.int64;
            return QUV_OK;
        case QUV_PROPERTY_STRING:
            *bytes = property.value.string;
            *length = *bytes == nullptr ? 0 : strlen(property.value.string) + 1;
            break;
        case QUV_PROPERTY_BLOB:
            *bytes = property.value.blob;
            *length = property.blobSize;
            break;
        case QUV_PROPERTY_POINTER:
            Log("%s:%d, pointer properties cannot be serialized.\n", __FILE_NAME__, __LINE__);
            return QUV_E_INVALID_ARG;
        default:
            return QUV_E_UNRECOGNIZED_PROPERTY;
    }
    return *bytes == nullptr || *length > UINT32_MAX ? QUV_E_INVALID_ARG : QUV_OK;
}

// --- Reading

// Adds properties to a list of any length without walking through it each time.
class Filler {
public:
    Filler(QuvPropertyList* list, bool clobber) : mEnd(&list->first), mClobber(clobber) {
        for (; *mEnd != nullptr; mEnd = &(*mEnd)->next) {
            Note(*mEnd);
        }
    }

    // The one to set.
    QuvError Property(uint32_t id, QuvPropertyType type, QuvProperty** property) {
        if (mClobber) {
            const auto known = mFirst.find(id);
            if (known != mFirst.end()) {
                *property = known->second;
                return known->second->type == type ? QUV_OK : QUV_E_TYPE_MISMATCH;
            }
        }
        *property = *mEnd = NewProperty(id, type);
        mEnd = &(*mEnd)->next;
        Note(*property);
        return QUV_OK;
    }

private:
    void Note(QuvProperty* property) {
        if (mClobber) {
            mFirst.emplace(property->id, property);
        }
    }

    QuvProperty** mEnd;
    const bool mClobber;
    std::unordered_map<uint32_t, QuvProperty*> mFirst;  // of each id
};

// The text to keep for a string as it was received, its NUL included.
QuvError ReceivedString(uint32_t id, const char* bytes, size_t length, uint32_t badStringAction,
                        Owned<char>* text) {
    if (bytes[length - 1] != '\0') {
        return QUV_E_INVALID_SERIALIZED_DATA;
    }
    if (!Unicode_IsBufferValid(bytes, length, STRING_ENCODING_UTF8)) {
        Log("%s: non-UTF-8 string received for property %d.\n", "QuvPropertyListDeserializeImpl",
            id);
        if (badStringAction == QUV_BAD_STRING_REFUSE) {
            return QUV_E_INVALID_UTF8_STRING;
        }
        if (badStringAction == QUV_BAD_STRING_ESCAPE) {
            text->reset(Unicode_EscapeBuffer(bytes, length - 1, STRING_ENCODING_UTF8));
            return *text == nullptr ? QUV_E_OUT_OF_MEMORY : QUV_OK;
        }
    }
    text->reset(strdup(bytes));
    return *text == nullptr ? QUV_E_OUT_OF_MEMORY : QUV_OK;
}

QuvError SetReceived(QuvProperty* property, const char* bytes, uint32_t length,
                     uint32_t badStringAction) {
    size_t expected = 0;
    switch (property->type) {
        case QUV_PROPERTY_INTEGER:
            expected = sizeof property->value.integer;
            break;
        case QUV_PROPERTY_BOOL:
            expected = sizeof property->value.boolean;
            break;
        case QUV_PROPERTY_INT64:
            expected = sizeof property->value.int64;
            break;
        case QUV_PROPERTY_STRING: {
            Owned<char> text;
            const QuvError error =
                ReceivedString(property->id, bytes, length, badStringAction, &text);
            if (error == QUV_OK) {
                SetBlock(property, text.release(), 0);
            }
            return error;
        }
        case QUV_PROPERTY_BLOB: {
            void* copy = Util_Memdup(bytes, length);
            if (copy == nullptr) {
                return QUV_E_OUT_OF_MEMORY;
            }
            SetBlock(property, copy, static_cast<int32_t>(length));
            return QUV_OK;
        }
        default:
            return QUV_E_UNRECOGNIZED_PROPERTY;
    }
    if (length != expected) {
        return QUV_E_INVALID_SERIALIZED_DATA;
    }
    memcpy(&property->value, bytes, length);
    if (property->type == QUV_PROPERTY_BOOL) {
        property->value.boolean = *bytes != 0;  // a peer's TRUE may be any other byte
    }
    property->dirty = true;
    return QUV_OK;
}

QuvError ReadEntries(QuvPropertyList* list, const char* buffer, size_t size,
                     uint32_t badStringAction, bool clobber) {
    Filler filler(list, clobber);
    ByteReader<std::endian::little> reader(buffer, size);
    while (reader.Left() >= smallestEntry) {
        EntryHeader entry;
        memcpy(&entry, reader.Bytes(sizeof entry), sizeof entry);
        const uint8_t* value = reader.Bytes(entry.length);
        if (value == nullptr || entry.length < 1 || entry.length > INT32_MAX) {
            return QUV_E_INVALID_SERIALIZED_DATA;
        }
        if (entry.type == QUV_PROPERTY_POINTER) {
            Log("%s:%d, pointer properties cannot be serialized.\n", __FILE_NAME__, __LINE__);
            return QUV_E_INVALID_SERIALIZED_DATA;
        }
        QuvProperty* property;
        QuvError error =
            filler.Property(entry.id, static_cast<QuvPropertyType>(entry.type), &property);
        if (error == QUV_OK) {
            error = SetReceived(property, reinterpret_cast<const char*>(value), entry.length,
                                badStringAction);
        }
        if (error != QUV_OK) {
            return error;
        }
    }
    return QUV_OK;
}

QuvError Deserialize(QuvPropertyList* list, const char* buffer, size_t size,
                     uint32_t badStringAction, bool clobber) {
    if (list == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    const QuvError error = buffer == nullptr
                               ? QUV_E_INVALID_ARG
                               : ReadEntries(list, buffer, size, badStringAction, clobber);
    if (error != QUV_OK) {
        QuvPropertyList_RemoveAllWithoutHandles(list);
    }
    return error;
}

}  // namespace

void QuvPropertyList_Initialize(QuvPropertyList* list) {
    list->first = nullptr;
}

void QuvPropertyList_RemoveAllWithoutHandles(QuvPropertyList* list) {
    while (list != nullptr && list->first != nullptr) {
        const Owned<QuvProperty> property(list->first);
        list->first = property->next;
        FreeValue(property.get());
    }
}

void QuvPropertyList_MarkAllSensitive(QuvPropertyList* list) {
    for (QuvProperty* property = list->first; property != nullptr; property = property->next) {
        property->sensitive = true;
    }
}

bool QuvPropertyList_Empty(const QuvPropertyList* list) {
    return list == nullptr || list->first == nullptr;
}

int QuvPropertyList_NumItems(const QuvPropertyList* list) {
    int count = 0;
    if (list != nullptr) {
        for (const QuvProperty* one = list->first; one != nullptr; one = one->next) {
            count++;
        }
    }
    return count;
}

bool QuvPropertyList_PropertyExists(QuvPropertyList* list, uint32_t id, QuvPropertyType type) {
    QuvProperty* property;
    return QuvPropertyList_FindProperty(list, id, type, 0, false, &property) == QUV_OK;
}

QuvError QuvPropertyList_FindProperty(QuvPropertyList* list, uint32_t id, QuvPropertyType type,
                                      int index, bool create, QuvProperty** found) {
    if (list == nullptr || found == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    *found = nullptr;
    for (QuvProperty* property = list->first; property != nullptr; property = property->next) {
        if (property->id == id && index-- == 0) {
            if (type != QUV_PROPERTY_ANY && property->type != type) {
                return QUV_E_TYPE_MISMATCH;
            }
            *found = property;
            return QUV_OK;
        }
    }
    return create ? QuvPropertyListAppendProperty(list, id, type, found)
                  : QUV_E_UNRECOGNIZED_PROPERTY;
}

QuvError QuvPropertyListAppendProperty(QuvPropertyList* list, uint32_t id, QuvPropertyType type,
                                       QuvProperty** created) {
    if (list == nullptr || created == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    QuvProperty** end = &list->first;
    while (*end != nullptr) {
        end = &(*end)->next;
    }
    *created = *end = NewProperty(id, type);
    return QUV_OK;
}

QuvError QuvPropertyList_GetInteger(QuvPropertyList* list, uint32_t id, int index, int32_t* value) {
    return Get(list, id, index, QUV_PROPERTY_INTEGER, &QuvPropertyValue::integer, value);
}

QuvError QuvPropertyList_GetBool(QuvPropertyList* list, uint32_t id, int index, bool* value) {
    return Get(list, id, index, QUV_PROPERTY_BOOL, &QuvPropertyValue::boolean, value);
}

QuvError QuvPropertyList_GetInt64(QuvPropertyList* list, uint32_t id, int index, int64_t* value) {
    return Get(list, id, index, QUV_PROPERTY_INT64, &QuvPropertyValue::int64, value);
}

QuvError QuvPropertyList_GetPtr(QuvPropertyList* list, uint32_t id, int index, void** value) {
    return Get(list, id, index, QUV_PROPERTY_POINTER, &QuvPropertyValue::pointer, value);
}

QuvError QuvPropertyList_GetString(QuvPropertyList* list, uint32_t id, int index, char** value) {
    if (value == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    *value = nullptr;
    const QuvError error =
        Get(list, id, index, QUV_PROPERTY_STRING, &QuvPropertyValue::string, value);
    *value = UtilSafeStrdup0(*value);
    return error;
}

QuvError QuvPropertyList_GetBlob(QuvPropertyList* list, uint32_t id, int index, int* size,
                                 void** value) {
    if (size == nullptr || value == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    *size = 0;
    *value = nullptr;
    QuvProperty* property;
    const QuvError error =
        QuvPropertyList_FindProperty(list, id, QUV_PROPERTY_BLOB, index, false, &property);
    if (error == QUV_OK && property->blobSize > 0) {
        *size = property->blobSize;
        *value = memcpy(UtilSafeMalloc0(*size), property->value.blob, *size);
    }
    return error;
}

QuvError QuvPropertyList_SetInteger(QuvPropertyList* list, uint32_t id, int32_t value) {
    return Set(list, id, QUV_PROPERTY_INTEGER, &QuvPropertyValue::integer, value);
}

QuvError QuvPropertyList_SetBool(QuvPropertyList* list, uint32_t id, bool value) {
    return Set(list, id, QUV_PROPERTY_BOOL, &QuvPropertyValue::boolean, value);
}

QuvError QuvPropertyList_SetInt64(QuvPropertyList* list, uint32_t id, int64_t value) {
    return Set(list, id, QUV_PROPERTY_INT64, &QuvPropertyValue::int64, value);
}

QuvError QuvPropertyList_SetPtr(QuvPropertyList* list, uint32_t id, void* value) {
    return Set(list, id, QUV_PROPERTY_POINTER, &QuvPropertyValue::pointer, value);
}

QuvError QuvPropertyList_SetString(QuvPropertyList* list, uint32_t id, const char* value) {
    return SetString(list, id, value, false);
}

QuvError QuvPropertyList_SetStringSensitive(QuvPropertyList* list, uint32_t id, const char* value) {
    return SetString(list, id, value, true);
}

QuvError QuvPropertyList_SetBlob(QuvPropertyList* list, uint32_t id, int size, const void* value) {
    return SetBlob(list, id, size, value, false);
}

QuvError QuvPropertyList_SetBlobSensitive(QuvPropertyList* list, uint32_t id, int size,
                                          const void* value) {
    return SetBlob(list, id, size, value, true);
}

QuvError QuvPropertyList_Serialize(const QuvPropertyList* list, bool dirtyOnly, size_t* size,
                                   char** buffer) {
    if (buffer != nullptr) {
        *buffer = nullptr;
    }
    if (size != nullptr) {
        *size = 0;
    }
    if (list == nullptr || size == nullptr || buffer == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    const void* bytes = nullptr;
    size_t length = 0;
    size_t total = 0;
    QuvError result = QUV_OK;
    for (const QuvProperty* one = list->first; one != nullptr; one = one->next) {
        if (dirtyOnly && !one->dirty) {
            continue;
        }
        const QuvError error = Bytes(*one, &bytes, &length);
        if (error != QUV_OK) {
            return error;
        }
        if (one->type == QUV_PROPERTY_STRING &&
            !Unicode_IsBufferValid(bytes, length, STRING_ENCODING_UTF8)) {
            Log("%s: attempted to send a non-UTF-8 string for property %d.\n",
                "QuvPropertyList_Serialize", one->id);
            result = QUV_E_INVALID_UTF8_STRING;
        }
        total += sizeof(EntryHeader) + length;
    }
    if (result != QUV_OK) {
        return result;
    }
    char* place = static_cast<char*>(malloc(std::max<size_t>(total, 1)));
    if (place == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    *buffer = place;
    *size = total;
    for (const QuvProperty* one = list->first; one != nullptr; one = one->next) {
        if (dirtyOnly && !one->dirty) {
            continue;
        }
        Bytes(*one, &bytes, &length);
        const EntryHeader entry = {one->id, one->type, static_cast<uint32_t>(length)};
        memcpy(place, &entry, sizeof entry);
        memcpy(place + sizeof entry, bytes, length);
        place += sizeof entry + length;
    }
    return QUV_OK;
}

QuvError QuvPropertyList_Deserialize(QuvPropertyList* list, const char* buffer, size_t size,
                                     uint32_t badStringAction) {
    return Deserialize(list, buffer, size, badStringAction, true);
}

QuvError QuvPropertyList_DeserializeNoClobber(QuvPropertyList* list, const char* buffer,
                                              size_t size, uint32_t badStringAction) {
    return Deserialize(list, buffer, size, badStringAction, false);
}
