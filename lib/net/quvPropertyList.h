// Bags of typed values with numeric ids, in which the automation interface passes options and
// results, and their form on the wire.
//
// An id may occur more than once; the occurrences count from 0. A list is used by one thread at a
// time. Strings are UTF-8. What getters return in new blocks is freed by the caller.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/quvError.h"

enum QuvPropertyType : uint32_t {
    QUV_PROPERTY_ANY = 0,  // for searches only
    QUV_PROPERTY_INTEGER = 1,
    QUV_PROPERTY_STRING = 2,
    QUV_PROPERTY_BOOL = 3,
    QUV_PROPERTY_HANDLE = 4,  // never leaves the process
    QUV_PROPERTY_INT64 = 5,
    QUV_PROPERTY_BLOB = 6,
    QUV_PROPERTY_POINTER = 7,  // never leaves the process
};

union QuvPropertyValue {
    int32_t integer;
    bool boolean;
    int64_t int64;
    char* string;  // strings and blobs belong to the list
    void* blob;
    void* pointer;
};

struct QuvProperty {
    uint32_t id;
    QuvPropertyType type;
    QuvPropertyValue value;
    int32_t blobSize;
    bool dirty;      // set with every value, and never cleared here
    bool sensitive;  // the string or blob is wiped before it is freed
    QuvProperty* next;
};

struct QuvPropertyList {
    QuvProperty* first;
};

// What becomes of a received string that isn't valid UTF-8. Any other value keeps its bytes.
constexpr uint32_t QUV_BAD_STRING_REFUSE = 0;
constexpr uint32_t QUV_BAD_STRING_ESCAPE = 1;

extern "C" {

// Makes an empty list and frees nothing.
void QuvPropertyList_Initialize(QuvPropertyList* list);
// Handles and pointers stay with their owners.
void QuvPropertyList_RemoveAllWithoutHandles(QuvPropertyList* list);
void QuvPropertyList_MarkAllSensitive(QuvPropertyList* list);

bool QuvPropertyList_Empty(const QuvPropertyList* list);
int QuvPropertyList_NumItems(const QuvPropertyList* list);
bool QuvPropertyList_PropertyExists(QuvPropertyList* list, uint32_t id, QuvPropertyType type);

// QUV_E_TYPE_MISMATCH when that occurrence has another type, QUV_E_UNRECOGNIZED_PROPERTY when there
// is none and none is to be created.
QuvError QuvPropertyList_FindProperty(QuvPropertyList* list, uint32_t id, QuvPropertyType type,
                                      int index, bool create, QuvProperty** found);
QuvError QuvPropertyListAppendProperty(QuvPropertyList* list, uint32_t id, QuvPropertyType type,
                                       QuvProperty** created);

QuvError QuvPropertyList_GetInteger(QuvPropertyList* list, uint32_t id, int index, int32_t* value);
QuvError QuvPropertyList_GetBool(QuvPropertyList* list, uint32_t id, int index, bool* value);
QuvError QuvPropertyList_GetInt64(QuvPropertyList* list, uint32_t id, int index, int64_t* value);
QuvError QuvPropertyList_GetPtr(QuvPropertyList* list, uint32_t id, int index, void** value);
// A copy; NULL when the property has no string, or no bytes.
QuvError QuvPropertyList_GetString(QuvPropertyList* list, uint32_t id, int index, char** value);
QuvError QuvPropertyList_GetBlob(QuvPropertyList* list, uint32_t id, int index, int* size,
                                 void** value);

// These set the first occurrence, or create one. Strings and blobs are copied; the Sensitive forms
// have the copy wiped later, and the others leave that as it was.
QuvError QuvPropertyList_SetInteger(QuvPropertyList* list, uint32_t id, int32_t value);
QuvError QuvPropertyList_SetBool(QuvPropertyList* list, uint32_t id, bool value);
QuvError QuvPropertyList_SetInt64(QuvPropertyList* list, uint32_t id, int64_t value);
QuvError QuvPropertyList_SetPtr(QuvPropertyList* list, uint32_t id, void* value);
QuvError QuvPropertyList_SetString(QuvPropertyList* list, uint32_t id, const char* value);
QuvError QuvPropertyList_SetStringSensitive(QuvPropertyList* list, uint32_t id, const char* value);
QuvError QuvPropertyList_SetBlob(QuvPropertyList* list, uint32_t id, int size, const void* value);
QuvError QuvPropertyList_SetBlobSensitive(QuvPropertyList* list, uint32_t id, int size,
                                          const void* value);

// The properties, or only the dirty ones, as bytes in a new block. A list with a handle, a pointer,
// or a string or blob without a value can't be written.
QuvError QuvPropertyList_Serialize(const QuvPropertyList* list, bool dirtyOnly, size_t* size,
                                   char** buffer);
// Bytes from anywhere. The first form sets the properties as the functions above do, the second
// appends them. A failure empties the whole list.
QuvError QuvPropertyList_Deserialize(QuvPropertyList* list, const char* buffer, size_t size,
                                     uint32_t badStringAction);
QuvError QuvPropertyList_DeserializeNoClobber(QuvPropertyList* list, const char* buffer,
                                              size_t size, uint32_t badStringAction);
}
