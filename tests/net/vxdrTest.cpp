#include "net/vxdr.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "support/fuzz.h"

namespace {

using namespace std::string_literals;

// --- A structure with a field of every type

struct Elements {
    uint32_t count;
    char* data;
};

struct Label {
    char* text;
    uint32_t number;
};

struct Circle {
    uint32_t tag;
    Label label;  // what travels
};

struct Node {
    uint8_t byte;
    uint32_t flag;
    int32_t int32;
    int64_t int64;
    uint32_t uint32;
    uint64_t uint64;
    float single;
    double real;
    char* text;
    Node* child;
    Label label;
    Elements* bytes;
    Elements* numbers;
    Elements* flags;
    Elements* texts;
    Elements* nodes;
    Elements* matrix;
    Circle* shape;
};

VxdrError GetElements(const void* array, void** elements, uint32_t* count) {
    const auto* object = static_cast<const Elements*>(array);
    *elements = object->data;
    *count = object->count;
    return VXDR_SUCCESS;
}

VxdrError SetElements(void** array, void* elements, uint32_t count, size_t width) {
    if (count == 13) {
        return 1300;
    }
    auto* object = static_cast<Elements*>(malloc(sizeof(Elements)));
    object->count = count;
    object->data = static_cast<char*>(malloc(count * width + 1));
    std::copy_n(static_cast<const char*>(elements), count * width, object->data);
    *array = object;
    return VXDR_SUCCESS;
}

void FreeElements(void* array, const VxdrArray*, VxdrDetail element, VxdrType type) {
    auto* object = static_cast<Elements*>(array);
    for (uint32_t i = 0; type >= VXDR_STRING && i < object->count; i++) {
        const VxdrField fields[] = {{type, 1, static_cast<int32_t>(i * sizeof(void*)), element},
                                    {VXDR_END}};
        Vxdr_Free(object->data, fields);
    }
    free(object->data);
    free(object);
}

constexpr VxdrArrayOperations operations = {
    .Get = GetElements, .Set = SetElements, .Free = FreeElements};

template <typename T>
void* Allocate(const VxdrStructure*) {
    return calloc(1, sizeof(T));
}

void Release(void* structure, const VxdrStructure* type) {
    Vxdr_Free(structure, type->fields);
    free(structure);
}

constexpr VxdrField labelFields[] = {
    {VXDR_STRING, 1, offsetof(Label, text), {.maximumLength = 20}},
    {VXDR_UINT32, 2, offsetof(Label, number)},
    {VXDR_END},
};
constexpr VxdrStructure labelType = {Allocate<Label>, Release, labelFields};

void* AllocateCircle(const VxdrStructure*) {
    auto* circle = static_cast<Circle*>(calloc(1, sizeof(Circle)));
    circle->tag = 1;
    return &circle->label;
}
void FreeCircle(void* object) {
    Vxdr_Free(&static_cast<Circle*>(object)->label, labelFields);
    free(object);
}
void ReleaseCircle(void* label, const VxdrStructure*) {
    FreeCircle(static_cast<char*>(label) - offsetof(Circle, label));
}
constexpr VxdrStructure circleType = {AllocateCircle, ReleaseCircle, labelFields};

const void* SplitShape(const void* object, const char** name, const VxdrStructure** type) {
    const auto* circle = static_cast<const Circle*>(object);
    *name = circle->tag == 0 ? "" : "circle";
    *type = &circleType;
    return &circle->label;
}
bool LookUpShape(const char* name, const VxdrStructure** type, size_t* offset) {
    *type = &circleType;
    *offset = offsetof(Circle, label);
    return strcmp(name, "circle") == 0;
}
constexpr VxdrNamed shapes = {SplitShape, LookUpShape, FreeCircle};

extern const VxdrStructure nodeType;

constexpr VxdrArray bytes = {VXDR_BYTE, 1000, {}, &operations};
constexpr VxdrArray numbers = {VXDR_INT64, 0, {}, &operations};
constexpr VxdrArray flags = {VXDR_BOOL, 0, {.width = 1}, &operations};
constexpr VxdrArray texts = {VXDR_STRING, 0, {.maximumLength = 5}, &operations};
constexpr VxdrArray nodes = {VXDR_STRUCTURE, 0, {.structure = &nodeType}, &operations};
constexpr VxdrArray matrix = {VXDR_ARRAY, 0, {.array = &numbers}, &operations};

constexpr VxdrField nodeFields[] = {
    {VXDR_BYTE, 1, offsetof(Node, byte)},
    {VXDR_BOOL, 2, offsetof(Node, flag)},
    {VXDR_INT32, 3, offsetof(Node, int32)},
    {VXDR_INT64, 4, offsetof(Node, int64)},
    {VXDR_UINT32, 5, offsetof(Node, uint32)},
    {VXDR_UINT64, 6, offsetof(Node, uint64)},
    {VXDR_FLOAT, 7, offsetof(Node, single)},
    {VXDR_DOUBLE, 8, offsetof(Node, real)},
    {VXDR_STRING, 9, offsetof(Node, text)},
    {VXDR_STRUCTURE, 10, offsetof(Node, child), {.structure = &nodeType}},
    {VXDR_EMBEDDED, 11, offsetof(Node, label), {.structure = &labelType}},
    {VXDR_ARRAY, 12, offsetof(Node, bytes), {.array = &bytes}},
    {VXDR_ARRAY, 13, offsetof(Node, numbers), {.array = &numbers}},
    {VXDR_ARRAY, 14, offsetof(Node, flags), {.array = &flags}},
    {VXDR_ARRAY, 15, offsetof(Node, texts), {.array = &texts}},
    {VXDR_ARRAY, 16, offsetof(Node, nodes), {.array = &nodes}},
    {VXDR_ARRAY, 17, offsetof(Node, matrix), {.array = &matrix}},
    {VXDR_NAMED, 18, offsetof(Node, shape), {.named = &shapes}},
    {VXDR_END},
};
const VxdrStructure nodeType = {Allocate<Node>, Release, nodeFields};

// --- Helpers

template <typename T, size_t size>
Elements* NewElements(const T (&values)[size]) {
    void* array;
    EXPECT_EQ(SetElements(&array, const_cast<T*>(values), size, sizeof(T)), VXDR_SUCCESS);
    return static_cast<Elements*>(array);
}

Node* NewNode(const char* text) {
    auto* node = static_cast<Node*>(Allocate<Node>(nullptr));
    *node = {.byte = 200,
             .flag = 1,
             .int32 = -3,
             .int64 = INT64_MIN,
             .uint32 = 5,
             .uint64 = UINT64_MAX,
             .single = 1.5,
             .real = -0.1,
             .text = strdup(text)};
    node->label = {strdup("in place"), 7};
    node->bytes = NewElements("abc");
    node->numbers = NewElements({int64_t{1}, INT64_MAX, int64_t{-1}});
    node->flags = NewElements({'\1', '\0'});
    node->texts = NewElements({strdup("one"), static_cast<char*>(nullptr), strdup("three")});
    node->matrix = NewElements({NewElements({int64_t{1}, int64_t{2}}), NewElements({int64_t{3}})});
    node->shape = static_cast<Circle*>(calloc(1, sizeof(Circle)));
    node->shape->tag = 1;
    node->shape->label = {strdup("round"), 8};
    return node;
}

std::string Marshal(const void* object, const VxdrField* fields) {
    void* buffer = nullptr;
    uint32_t length = 0;
    EXPECT_EQ(Vxdr_Marshal(object, fields, &buffer, &length), VXDR_SUCCESS);
    const std::string result(static_cast<char*>(buffer), length);
    Vxdr_FreeBuffer(buffer);
    return result;
}

class VxdrTest : public testing::Test {
protected:
    VxdrTest() {
        root->child = NewNode("child");
        root->nodes = NewElements({NewNode("first"), static_cast<Node*>(nullptr), NewNode("last")});
    }
    ~VxdrTest() override {
        Release(root, &nodeType);
    }

    Node* root = NewNode("r\u00F6\u00F6t");
};

std::string Word(uint32_t value) {
    value = __builtin_bswap32(value);
    return std::string(reinterpret_cast<char*>(&value), sizeof value);
}

// A field of the node as it travels.
std::string Field(uint32_t id, uint32_t type, const std::string& value) {
    return Word(id) + Word(type) + value;
}

VxdrError Unmarshal(const std::string& message, Node* node) {
    *node = {};
    return Vxdr_Unmarshal(node, nodeFields, message.data(), message.size());
}

// --- Tests

TEST_F(VxdrTest, EveryTypeComesBack) {
    const std::string message = Marshal(root, nodeFields);
    Node copy;
    ASSERT_EQ(Unmarshal(message, &copy), VXDR_SUCCESS);
    EXPECT_EQ(Marshal(&copy, nodeFields), message);
    EXPECT_EQ(copy.byte, 200);
    EXPECT_EQ(copy.int64, INT64_MIN);
    EXPECT_EQ(copy.real, -0.1);
    EXPECT_STREQ(copy.text, root->text);
    EXPECT_STREQ(copy.child->label.text, "in place");
    EXPECT_STREQ(copy.bytes->data, "abc");
    EXPECT_EQ(copy.flags->data[0], 1);
    const auto* last = reinterpret_cast<Node* const*>(copy.nodes->data)[2];
    EXPECT_STREQ(last->text, "last");
    EXPECT_STREQ(last->shape->label.text, "round");
    EXPECT_EQ(last->child, nullptr);
    Vxdr_Free(&copy, nodeFields);
    EXPECT_EQ(copy.child, nullptr);
    EXPECT_EQ(copy.label.text, nullptr);
}

TEST(Vxdr, ValuesLieInWholeBigEndianWords) {
    Node node = {.uint32 = 5, .text = const_cast<char*>("")};
    Elements three = {3, const_cast<char*>("abc")};
    Elements none = {};
    node.bytes = &three;
    node.numbers = &none;
    const VxdrField fields[] = {nodeFields[4],  nodeFields[8],  nodeFields[11], nodeFields[12],
                                nodeFields[16], nodeFields[17], {VXDR_END}};
    EXPECT_EQ(Marshal(&node, fields),
              Field(5, 5, Word(5)) + Field(9, 9, Word(0)) + Field(12, 11, Word(3) + "abc\0"s) +
                  Field(13, 11, Word(0)) + Field(17, 11, Word(0)) + Field(18, 12, Word(0)));
}

// Each reader knows one field less, and still finds the next.
TEST_F(VxdrTest, ReadersPassOverFieldsThatTheyDontKnow) {
    Node* empty = static_cast<Node*>(Allocate<Node>(nullptr));
    for (const Node* source : {root, empty}) {
        const std::string message = Marshal(source, nodeFields) + Field(30, 5, Word(30));
        for (size_t missing = 0; missing < std::size(nodeFields) - 1; missing++) {
            std::vector<VxdrField> fields(std::begin(nodeFields), std::end(nodeFields) - 1);
            fields.erase(fields.begin() + missing);
            fields.push_back({VXDR_UINT32, 30, offsetof(Node, uint32)});
            fields.push_back({VXDR_END});
            Node copy = {};
            EXPECT_EQ(Vxdr_Unmarshal(&copy, fields.data(), message.data(), message.size()),
                      VXDR_SUCCESS)
                << missing;
            EXPECT_EQ(copy.uint32, 30);
            Vxdr_Free(&copy, fields.data());
        }
    }
    Release(empty, &nodeType);
}

TEST(Vxdr, DamagedMessagesAreRefused) {
    const std::string text = Word(4) + "text";
    const std::string thirteen = Word(13) + std::string(13 * 4, '\0');
    const struct {
        const char* what;
        std::string message;
        VxdrError error;
    } cases[] = {
        {"a field that came already is passed over", Field(9, 9, text) + Field(9, 9, text), 0},
        {"so is one that comes late", Field(9, 9, text) + Field(5, 5, Word(1)), 0},
        {"half a field", Word(9), 1},
        {"a string beyond the end", Field(9, 9, Word(5) + "text"), 1},
        {"a string beyond its structure",
         Field(11, 10, Word(12) + Field(1, 9, text)) + std::string(99, 'x'), 1},
        {"a number beyond its structure", Field(11, 10, Word(10) + Field(2, 5, Word(1))), 1},
        {"a structure beyond the end", Field(10, 10, Word(0x7FFFFFFF) + Field(9, 9, text)), 1},
        {"more elements than fit", Field(13, 11, Word(12) + Word(0x10000000) + Word(0)), 1},
        {"a count of its own length", Field(13, 11, Word(4) + Word(3)), 1},
        {"bytes behind the elements", Field(13, 11, Word(16) + Word(1) + std::string(12, 'x')), 1},
        {"more than the table allows", Field(12, 11, Word(1001) + std::string(1004, 'x')), 3},
        {"a string that is too long",
         Field(11, 10, Word(36) + Field(1, 9, Word(21) + std::string(24, 'x'))), 3},
        {"the longest length", Field(9, 9, Word(UINT32_MAX) + "text"), 3},
        {"a string that isn't UTF-8", Field(9, 9, Word(4) + "te\xFFt"), 4},
        {"another type", Field(9, 9, text) + Field(10, 9, text), 5},
        {"a type that doesn't exist", Field(99, 13, text), 7},
        {"a name that isn't known", Field(18, 12, text + Word(0)), 7},
        {"an unknown field that leads back to its start", Field(99, 9, Word(0xFFFFFFF4)), 8},
        {"an unknown name that does", Field(99, 12, text + Word(0xFFFFFFF4)), 8},
        {"an array that its owner refuses", Field(15, 11, Word(thirteen.size()) + thirteen), 1300},
    };
    for (const auto& one : cases) {
        Node node;
        // What was read before must go, too.
        const std::string before = Field(1, 1, Word(1));
        EXPECT_EQ(Unmarshal(before + one.message, &node), one.error) << one.what;
        EXPECT_EQ(node.text != nullptr, one.error == 0) << one.what;
        Vxdr_Free(&node, nodeFields);
    }
}

TEST(Vxdr, NestingHasALimit) {
    Node* chain = nullptr;
    for (int levels = 1; levels <= 1001; levels++) {
        Node* outer = static_cast<Node*>(Allocate<Node>(nullptr));
        outer->child = chain;
        chain = outer;
        void* buffer = nullptr;
        uint32_t length;
        if (levels >= 1000) {  // the last level is an embedded label
            EXPECT_EQ(Vxdr_Marshal(chain, nodeFields, &buffer, &length),
                      levels == 1000 ? VXDR_SUCCESS : VXDR_STREAM);
        }
        Node copy = {};
        if (buffer != nullptr) {
            EXPECT_EQ(Vxdr_Unmarshal(&copy, nodeFields, buffer, length), VXDR_SUCCESS);
            Vxdr_Free(&copy, nodeFields);
        }
        Vxdr_FreeBuffer(buffer);
    }
    Release(chain, &nodeType);

    std::string message;
    for (int levels = 0; levels < 2000; levels++) {
        message = Field(10, 10, Word(message.size())) + message;
    }
    Node node;
    EXPECT_EQ(Unmarshal(message, &node), VXDR_STREAM);
}

TEST_F(VxdrTest, WhatCannotBeReadBackIsNotWritten) {
    void* buffer = nullptr;
    uint32_t length;
    root->shape->tag = 0;
    EXPECT_EQ(Vxdr_Marshal(root, nodeFields, &buffer, &length), VXDR_INVALID);
    root->text[0] = '\xFF';
    EXPECT_EQ(Vxdr_Marshal(root, nodeFields, &buffer, &length), VXDR_BAD_UTF8);
    EXPECT_EQ(buffer, nullptr);
}

TEST_F(VxdrTest, NoMessageHarmsTheReader) {
    FuzzMessage(Marshal(root, nodeFields), [](const char* message, size_t size) {
        Node node = {};
        if (Vxdr_Unmarshal(&node, nodeFields, message, size) != VXDR_SUCCESS) {
            return;
        }
        const std::string again = Marshal(&node, nodeFields);
        Vxdr_Free(&node, nodeFields);
        ASSERT_EQ(Unmarshal(again, &node), VXDR_SUCCESS);
        EXPECT_EQ(Marshal(&node, nodeFields) == again, true);
        Vxdr_Free(&node, nodeFields);
    });
}

}  // namespace
