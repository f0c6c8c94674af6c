// Structures as bytes that tell what they hold, so that they can gain fields and still be read by
// those who don't know them.
//
// A table describes the fields of a structure. Each is written with its id and its type, and
// readers pass over ids that their own table lacks. The bytes may come from anywhere: whatever they
// hold, reading them ends with a result, and takes memory in proportion to their length.
#pragma once

#include <cstddef>
#include <cstdint>

// Results; the functions in VxdrArrayOperations may return others, which are passed on.
typedef uint32_t VxdrError;
constexpr VxdrError VXDR_SUCCESS = 0;
constexpr VxdrError VXDR_STREAM = 1;  // cut short, too long, or nested more than 1000 levels deep
constexpr VxdrError VXDR_NO_MEMORY = 2;
constexpr VxdrError VXDR_TOO_LONG = 3;  // above the table's maximum
constexpr VxdrError VXDR_BAD_UTF8 = 4;
constexpr VxdrError VXDR_TYPE_MISMATCH = 5;
constexpr VxdrError VXDR_INVALID = 7;  // an unknown type, or a named structure that was refused
constexpr VxdrError VXDR_CANNOT_SKIP = 8;

enum VxdrType : uint32_t {
    VXDR_END = 0,  // of a table
    VXDR_BYTE = 1,
    VXDR_BOOL = 2,  // 4 bytes in memory, of which only the first is written and read
    VXDR_INT32 = 3,
    VXDR_INT64 = 4,
    VXDR_UINT32 = 5,
    VXDR_UINT64 = 6,
    VXDR_FLOAT = 7,
    VXDR_DOUBLE = 8,
    VXDR_STRING = 9,             // char* to UTF-8; an empty one is read back as NULL
    VXDR_STRUCTURE = 10,         // a pointer; a structure without fields is read back as NULL
    VXDR_ARRAY = 11,             // a pointer to whatever the array's operations make of it
    VXDR_NAMED = 12,             // a pointer to an object with a structure that a name tells
    VXDR_EMBEDDED = 0xFFFFFFFF,  // a structure in place; otherwise as VXDR_STRUCTURE
};

struct VxdrArray;
struct VxdrNamed;
struct VxdrStructure;

// What a type needs beside its code.
union VxdrDetail {
    size_t maximumLength;  // of a string; 0: any
    size_t width;          // of a VXDR_BOOL that is the element of an array; 0: 4 bytes
    const VxdrStructure* structure;
    const VxdrArray* array;
    const VxdrNamed* named;
};

// Tables have their ids in ascending order and end with VXDR_END.
struct VxdrField {
    VxdrType type;
    uint32_t id;
    int32_t offset;  // in the structure
    VxdrDetail detail;
};

struct VxdrStructure {
    // A new one, all zeros; NULL when memory runs out. Neither is called for VXDR_EMBEDDED.
    void* (*Allocate)(const VxdrStructure* type);
    // Frees it with all that its fields hold (Vxdr_Free).
    void (*Release)(void* structure, const VxdrStructure* type);
    const VxdrField* fields;
};

struct VxdrArrayOperations {
    // The elements of an array, one after another.
    VxdrError (*Get)(const void* array, void** elements, uint32_t* count);
    // Makes an array of a copy of the elements, and takes over what they point to. After a failure
    // it has taken nothing. `elements` is NULL when there are none.
    VxdrError (*Set)(void** array, void* elements, uint32_t count, size_t width);
    // Called with what Get returned when it was written; may be NULL.
    void (*ReleaseElements)(void* elements, uint32_t count);
    void (*Free)(void* array, const VxdrArray* type, VxdrDetail element, VxdrType elementType);
};

struct VxdrArray {
    VxdrType elementType;   // any but VXDR_EMBEDDED
    uint32_t maximumCount;  // 0: any
    VxdrDetail element;
    const VxdrArrayOperations* operations;
};

struct VxdrNamed {
    // The structure in the object, its name and its type; NULL refuses.
    const void* (*Split)(const void* object, const char** name, const VxdrStructure** type);
    // The type of a name, and where its structure lies in the object that Allocate makes for it.
    // FALSE for a name that isn't known.
    bool (*Lookup)(const char* name, const VxdrStructure** type, size_t* offset);
    void (*Free)(void* object);  // may be NULL
};

extern "C" {

// The bytes are freed with Vxdr_FreeBuffer. After a failure both results stay as they were.
VxdrError Vxdr_Marshal(const void* object, const VxdrField* fields, void** buffer,
                       uint32_t* length);
void Vxdr_FreeBuffer(void* buffer);

// The object is all zeros before. What is allocated for its fields is freed with Vxdr_Free; after a
// failure nothing is left of it.
VxdrError Vxdr_Unmarshal(void* object, const VxdrField* fields, const void* buffer,
                         uint32_t length);
// Frees what the fields hold, not the object, and sets the pointers to NULL. NULL is ignored.
void Vxdr_Free(void* object, const VxdrField* fields);
}
