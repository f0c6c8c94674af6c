// The system calls of the hypervisor kernel's sys-info interface.
//
// Every call names a node by its id, module id and signature, and passes the arguments as a list
// buffer with its used size; a block tells the rest.
#pragma once

#include <cstdint>

// After the number, the arguments in order. Texts that the kernel writes may lack their NUL.
enum KsoSyscall : uint32_t {
    KSO_SYSCALL_GET = 1194,  // node, module, signature, arguments, their size, KsoGetBlock
    KSO_SYSCALL_GET_DATA_LENGTH = 1195,    // ..., uint32_t for the length
    KSO_SYSCALL_SET = 1196,                // ..., KsoSetBlock
    KSO_SYSCALL_GET_INSTANCE_LIST = 1197,  // ..., KsoListBlock
    KSO_SYSCALL_CHECK_DEFINITIONS = 1198,  // digest, buffer for the kernel's build date, its size
    KSO_SYSCALL_MAX_NODES = 1199,          // module, uint32_t for the number
    KSO_SYSCALL_MODULE_BY_NAME = 1200,     // name, uint32_t for the module
    KSO_SYSCALL_FIRST_NODE = 1201,         // module, uint32_t for the node
    KSO_SYSCALL_NODE_INFO = 1202,          // node, module, KSO_NodeInfo, name buffer, its size
    KSO_SYSCALL_TYPE = 1203,     // module, type, KsoTypeAnswer, name buffer, its size, KsoTextBlock
    KSO_SYSCALL_ELEMENT = 1204,  // module, type, index, int64_t, name buffer, KsoElementBlock
    KSO_SYSCALL_FIELD = 1205,    // module, type, index, uint32_t for its type, uint32_t for its
                                 // offset, KsoFieldBlock
};

enum KsoOperation : uint32_t {
    KSO_OPERATION_GET = 0,
    KSO_OPERATION_SET = 1,
    KSO_OPERATION_SET_STRUCT = 2,
    KSO_OPERATION_GET_DATA = 3,
    KSO_OPERATION_SET_DATA = 4,
    KSO_OPERATION_GET_INSTANCE_LIST = 5,
    KSO_OPERATION_GET_DATA_LENGTH = 6,
};

struct [[gnu::packed]] KsoGetBlock {
    uint32_t operation;
    void* output;
    uint32_t length;
};

struct [[gnu::packed]] KsoSetBlock {
    uint32_t operation;
    const void* input;
    uint32_t inputLength;
    void* output;
    uint32_t length;
};

struct [[gnu::packed]] KsoListBlock {
    void* buffer;
    uint32_t size;
};

struct [[gnu::packed]] KsoTextBlock {
    char* text;
    uint32_t size;
};

struct [[gnu::packed]] KsoElementBlock {
    uint32_t nameSize;
    KsoTextBlock description;
};

struct [[gnu::packed]] KsoFieldBlock {
    KsoTextBlock name;
    KsoTextBlock description;
};

struct KsoTypeAnswer {
    uint32_t kind;
    uint32_t size;
    uint32_t countOrElementType;
    uint32_t attribute;
};

static_assert(sizeof(KsoGetBlock) == 16 && sizeof(KsoSetBlock) == 28 &&
              sizeof(KsoListBlock) == 12 && sizeof(KsoElementBlock) == 16 &&
              sizeof(KsoFieldBlock) == 24 && sizeof(KsoTypeAnswer) == 16);

// The library's buffers for names and descriptions.
constexpr uint32_t ksoNameSize = 128;
