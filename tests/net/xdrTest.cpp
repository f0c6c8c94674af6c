// Streams that grow, and the guest's messages on them.
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "base/owned.h"
#include "net/dynXdr.h"
#include "net/guestRpc.h"
#include "net/xdrUtil.h"
#include "support/fuzz.h"

namespace {

using namespace std::string_literals;

// The bytes of an object, or "failed".
std::string Encode(xdrproc_t routine, void* object) {
    // Passing null makes DynXdr_Create allocate the stream object itself, where the growth test
    // below hands in one of its own.
    XDR* stream = DynXdr_Create(nullptr);
    const bool done = routine(stream, object);
    // The bytes are copied before the stream goes, because destroying it with true releases its
    // buffer too. The position is the number of bytes written so far, which after a failure may be
    // only a part of the message.
    const std::string bytes(static_cast<char*>(DynXdr_Get(stream)), xdr_getpos(stream));
    DynXdr_Destroy(stream, true);
    return done ? bytes : "failed";
}

// The object is variadic because the preprocessor splits an initializer such as {1, {'x'}} at its
// commas, and __VA_ARGS__ puts it together again. The lambda captures nothing, so an initializer
// can't use local variables; messages that point to locals call Encode directly.
#define ENCODE(type, ...)                              \
    [] {                                               \
        type object = __VA_ARGS__;                     \
        return Encode(xdrproc_t(xdr_##type), &object); \
    }()

// One stream goes through growth, a step back, raw bytes and inline space, and the offsets add up:
// 4000 bytes of integers, 3 raw ones and 100000 inline ones make 104003.
TEST(DynXdr, GrowsAndMovesBack) {
    XDR stream;
    ASSERT_EQ(DynXdr_Create(&stream), &stream);
    EXPECT_EQ(DynXdr_AllocGet(&stream), nullptr);
    for (int i = 0; i < 1000; i++) {
        ASSERT_TRUE(xdr_int(&stream, &i));
    }
    int last = -1;
    // Offset 4 is the second integer, so -1 replaces the 1. Going back doesn't cut the stream: the
    // old end at 4000 can still be reached afterwards, but no position far behind it.
    EXPECT_TRUE(xdr_setpos(&stream, 4));
    EXPECT_TRUE(xdr_int(&stream, &last));
    EXPECT_TRUE(xdr_setpos(&stream, 4000));
    EXPECT_FALSE(xdr_setpos(&stream, 1000000));
    EXPECT_TRUE(DynXdr_AppendRaw(&stream, "abc", 3));
    // Asking for zero bytes moves nothing and gives the address of the current position. Raw bytes
    // get no padding, so this is 4003 and not 4004.
    EXPECT_EQ(reinterpret_cast<char*>(xdr_inline(&stream, 0)),
              static_cast<char*>(DynXdr_Get(&stream)) + 4003);
    memcpy(xdr_inline(&stream, 100000), "inline", 6);
    EXPECT_EQ(xdr_getpos(&stream), 104003U);

    // Two different blocks with two owners: AllocGet gives a copy, Get the buffer of the stream
    // itself. That buffer outlives the stream only because Destroy is called with false; with true
    // it would be freed twice.
    const Owned<void> copy(DynXdr_AllocGet(&stream));
    const Owned<void> data(DynXdr_Get(&stream));
    DynXdr_Destroy(&stream, false);
    EXPECT_EQ(memcmp(copy.get(), data.get(), 104003), 0);
    const auto* bytes = static_cast<const char*>(data.get());
    EXPECT_EQ(std::string(bytes, 12), "\0\0\0\0\xFF\xFF\xFF\xFF\0\0\0\2"s);
    // The last integer starts at 999 * 4 = 3996 and is 999 = 3 * 256 + 231, where 231 is octal
    // 347.
    EXPECT_EQ(std::string(bytes + 3996, 13), "\0\0\3\347abcinline"s);
    DynXdr_Destroy(nullptr, true);
}

TEST(XdrUtil, ArraysGrowWithZeros) {
    uint32_t* array = nullptr;
    uint32_t count = 0;
    // Adding 0 elements is allowed and gives the end of the array, here array + 2, rather than
    // null, which means failure.
    for (const uint32_t added : {2U, 0U, 3U}) {
        auto* first = static_cast<uint32_t*>(
            XdrUtil_ArrayAppend(reinterpret_cast<void**>(&array), &count, sizeof *array, added));
        ASSERT_EQ(first, array + count - added);
        for (uint32_t i = 0; i < added; i++) {
            // New elements must be zero. They are left as 1, so a pointer into the older part
            // would be noticed in the next round.
            EXPECT_EQ(std::exchange(first[i], 1), 0U);
        }
    }
    // The owner comes only after the last successful call, since growing may move the array. The
    // calls below must fail without freeing or moving it.
    const Owned<uint32_t> owner(array);
    EXPECT_EQ(count, 5U);
    // 5 + UINT32_MAX would wrap to 4 in the 32-bit count.
    EXPECT_EQ(XdrUtil_ArrayAppend(reinterpret_cast<void**>(&array), &count, 4, UINT32_MAX),
              nullptr);
    // The count would fit this time, but six elements of SIZE_MAX / 5 bytes exceed what size_t can
    // hold.
    EXPECT_EQ(XdrUtil_ArrayAppend(reinterpret_cast<void**>(&array), &count, SIZE_MAX / 5, 1),
              nullptr);
    EXPECT_EQ(count, 5U);
}

TEST(GuestRpc, MessagesLookAsPeersExpect) {
    // In these messages a character takes a whole big-endian word, so 'x' becomes three zeros and
    // the x. The fixed text is written in full: 18 words for its characters, of which 17 are zero
    // here, and then one more word.
    const struct {
        const char* what;
        std::string bytes;
        std::string expected;
    } cases[] = {
        {"no body", ENCODE(GHIAutologonSet, {.ver = 1}), "\0\0\0\1\0\0\0\0"s},
        {"version 2", ENCODE(GHIAutologonSet, {.ver = 2}), "failed"},
        {"no list", ENCODE(GuestNicProto, {.ver = 2}), "\0\0\0\2\0\0\0\0"s},
        {"version 4", ENCODE(GuestNicProto, {.ver = 4}), "failed"},
        {"type alone", ENCODE(GHILaunchMenuItem, {.type = 2}), "\0\0\0\2"s},
        {"type 4", ENCODE(GHILaunchMenuItem, {.type = 4}), "failed"},
        {"characters", ENCODE(SemplaActiveProto, {1, {'x'}}), "\0\0\0\1\0\0\0x"s},
        {"a fixed text", ENCODE(GuestNic, {.macAddress = "a"}),
         "\0\0\0a"s + std::string(17 * 4 + 4, '\0')},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.bytes, one.expected) << one.what;
    }
    // Version 3 has its body behind a pointer, so a word of 1 follows the version to say that it
    // is there. The 24 zeros are the lengths of two empty arrays and the marks of four absent
    // pointers.
    NicInfoV3 info = {};
    GuestNicProto message = {.ver = 3, .GuestNicProto_u = {.v3 = &info}};
    EXPECT_EQ(Encode(xdrproc_t(xdr_GuestNicProto), &message),
              "\0\0\0\3\0\0\0\1"s + std::string(24, '\0'));

    // One byte longer than the limit of 1048576, so that the length that is raised below still
    // lies inside the string. The 16 bytes on top of the accepted size are the other words of the
    // icon.
    std::string large(1048577, 'x');
    GHIGuestAppIcon icon = {.data = {1048576, large.data()}};
    EXPECT_EQ(Encode(xdrproc_t(xdr_GHIGuestAppIcon), &icon).size(), 1048592U);
    icon.data.data_len++;
    EXPECT_EQ(Encode(xdrproc_t(xdr_GHIGuestAppIcon), &icon), "failed");
}

TEST(GuestRpc, MenusHaveALimitedDepth) {
    const std::string folder = "\0\0\0\1\0\0\0\0\0\0\0\1"s;  // with one item
    // The innermost item is a level too: 999 folders and that item make the 1000 levels still
    // accepted, 1000 folders are one too many. With 100000, a message of only 1.2 MB asks for a
    // recursion that could exhaust the stack if nothing stopped it.
    for (const int levels : {1, 999, 1000, 100000}) {
        std::string message;
        for (int i = 0; i < levels; i++) {
            message += folder;
        }
        message += "\0\0\0\2"s;
        GHILaunchMenuItem item = {};
        ASSERT_EQ(XdrUtil_Deserialize(message.data(), message.size(),
                                      xdrproc_t(xdr_GHILaunchMenuItem), &item),
                  levels < 1000);
        if (levels < 1000) {
            // Compared as a bool, so that a failure doesn't print thousands of binary bytes.
            EXPECT_EQ(Encode(xdrproc_t(xdr_GHILaunchMenuItem), &item) == message, true);
            xdr_free(xdrproc_t(xdr_GHILaunchMenuItem), &item);
        }
    }
}

// --- Hostile guests

template <typename T>
void Fuzz(xdrproc_t routine, T* object, size_t largestAllocation) {
    // A valid message is the starting point. For the messages made from it, being refused is as
    // good as being read; what is read must survive another round through Encode.
    FuzzMessage(
        Encode(routine, object),
        [=](const char* message, size_t size) {
            T copy = {};
            if (!XdrUtil_Deserialize(message, size, routine, &copy)) {
                return;
            }
            // The comparison is with our own encoding and not with the message, which may spell
            // the same object differently, for example in its padding.
            const std::string again = Encode(routine, &copy);
            xdr_free(routine, &copy);
            // Decoding takes a pointer that isn't null for memory to fill, so the pointers that
            // were just freed have to be cleared first.
            copy = {};
            ASSERT_TRUE(XdrUtil_Deserialize(again.data(), again.size(), routine, &copy));
            EXPECT_EQ(Encode(routine, &copy) == again, true);
            xdr_free(routine, &copy);
        },
        largestAllocation);
}

// The generated structures want char*, but encoding only reads. An object with such texts must
// never go to xdr_free, which would free the literals.
char* Text(const char* text) {
    return const_cast<char*>(text);
}

TEST(GuestRpc, NoMenuHarmsTheHost) {
    GHILaunchMenuItem items[4] = {};
    items[0].GHILaunchMenuItem_u.app = {Text("name"), Text("path"), Text("hash"), TRUE};
    items[1].type = GHI_LAUNCH_MENU_ITEM_FOLDER;
    GHILaunchMenuItem inner[2] = {items[0], items[0]};
    items[1].GHILaunchMenuItem_u.folder = {Text("folder"), {2, inner}};
    items[2].type = 3;
    // A flat copy, taken after the folder was filled, so both folders point to the same inner
    // items. That is fine for an object that is only encoded; Fuzz frees just the copies it
    // decodes.
    items[3] = items[1];
    GHILaunchMenuCacheV1 menu = {{Text("root"), {4, items}}};
    GHILaunchMenuCache message = {1, {&menu}};
    Fuzz(xdrproc_t(xdr_GHILaunchMenuCache), &message, 1 << 20);
}

TEST(GuestRpc, NoNetworkReportHarmsTheHost) {
    TypedIpAddress address = {1, {4, Text("\1\2\3\4")}};
    IpAddressOrigin origin = 1;
    // Each entry sets another one of its two optional pointers, and the two adapters below
    // complement each other in the same way, so that present and absent ones both occur.
    IpAddressEntry entries[2] = {{address, 24, &origin, nullptr}, {address, 8, nullptr, &origin}};
    DnsHostname name = Text("host");
    DnsConfigInfo dns = {&name, nullptr, {1, &address}, {1, &name}};
    WinsConfigInfo wins = {address, address};
    DhcpConfigInfo dhcp = {TRUE, Text("settings")};
    GuestNicV3 nics[2] = {{Text("00:50"), {2, entries}, &dns, &wins, &dhcp, nullptr},
                          {Text(""), {0, nullptr}, nullptr, nullptr, nullptr, &dhcp}};
    InetCidrRouteEntry route = {address, 0, &address, 1, 2, 3};
    NicInfoV3 info = {{2, nics}, {1, &route}, &dns, nullptr, nullptr, &dhcp};
    GuestNicProto message = {.ver = 3, .GuestNicProto_u = {.v3 = &info}};
    Fuzz(xdrproc_t(xdr_GuestNicProto), &message, 1 << 20);
}

TEST(GuestRpc, NoIconHarmsTheHost) {
    // Five bytes of image aren't a multiple of four, so the encoding has padding for the changes
    // to hit.
    GHITrayIconV1 icon = {Text("id"), 1, 2, 3, 4, {5, Text("image")}, Text("tip"), Text("key")};
    GHITrayIcon message = {1, {&icon}};
    Fuzz(xdrproc_t(xdr_GHITrayIcon), &message, 1 << 20);
}

}  // namespace
