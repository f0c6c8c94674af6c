/*
 * Drives the client's request path against a daemon that can be told how to answer. A test usually
 * sets a reaction, sends a request through Ask, and then checks the code, the two result pointers
 * and the log. Transport errors come back as the code of the call, whereas a fault reported by the
 * daemon comes back as a message beside a successful call and has to be translated. Other tests
 * cover the limits on size, depth and time, use from several threads, and messages built on the
 * heap.
 */
#include <sys/syscall.h>

#include <chrono>
#include <thread>

#include "plox/ploxFixture.h"
#include "plox/ploxLibDaemon.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibStats.h"
#include "support/syscallHost.h"

namespace {

class PloxIpcTest : public PloxTest {
protected:
    // Both pointers are cleared first, so a null afterwards belongs to this request. Nothing is
    // freed here: a test that gets a reply or a fault must take ownership of it.
    PloxLibError Ask() {
        reply = nullptr;
        fault = nullptr;
        auto request = PloxMessage(ploxd__proto__ploxd_is_ready_request__init);
        return PloxLib_IpcCommunicate(PLOX_FUNCTION(PloxdIsReady), &request.base,
                                      &ploxd__proto__ploxd_is_ready_response__descriptor, &reply,
                                      &fault);
    }
    // The reaction is set for one request only, so it has to be set anew before each Ask that
    // needs it.
    void React(PloxdReaction reaction, const std::vector<uint8_t>& payload = {}) {
        daemon.Behave({.function = PLOX_FUNCTION(PloxdIsReady), .times = 1, .reaction = reaction},
                      payload);
    }

    ProtobufCMessage* reply = nullptr;
    PloxFault* fault = nullptr;
};

TEST_F(PloxIpcTest, AnswersArriveWhole) {
    auto ready = PloxMessage(ploxd__proto__ploxd_is_ready_response__init);
    ready.is_ready = true;
    daemon.Behave({.function = PLOX_FUNCTION(PloxdIsReady),
                   .times = 1,
                   .reaction = PloxdReaction::Reply,
                   .pieceSize = 1},
                  PloxLibIpcPack(&ready.base));
    // Starts as false, so the true checked below can only come from the answer, which arrives one
    // byte at a time.
    bool isReady = false;
    EXPECT_EQ(PloxLib_IsPloxdReady(&isReady), PLOXLIB_SUCCESS);
    EXPECT_TRUE(isReady);
}

// A daemon that answers nonsense, or not at all, has never done what it was asked for.
TEST_F(PloxIpcTest, OnlyAnAnswerIsASuccess) {
    // In the second case 0x10 is the tag of field 2 as a varint and 1 its value: well-formed
    // bytes, but not a whole message. An empty payload is a success that leaves the reply null.
    const struct {
        PloxdReaction reaction;
        std::vector<uint8_t> payload;
        PloxLibError error;
    } cases[] = {
        {PloxdReaction::Reply, {0xFF, 0xFF}, PLOXLIB_TRANSPORT},
        {PloxdReaction::Reply, {0x10, 1}, PLOXLIB_TRANSPORT},  // lacks a required field
        {PloxdReaction::Reply, {}, PLOXLIB_SUCCESS},           // has no content
        {PloxdReaction::Fault, {}, PLOXLIB_TRANSPORT},
        {PloxdReaction::Fault, {0xFF, 0xFF}, PLOXLIB_TRANSPORT},
        {PloxdReaction::HangUp, {}, PLOXLIB_TRANSPORT},
        {PloxdReaction::CutOff, {}, PLOXLIB_TRANSPORT},
        {PloxdReaction::TooLong, {}, PLOXLIB_NO_MEMORY},
    };
    // One client goes through all the cases, so it must recover after a broken connection: TooLong
    // gets its own code although CutOff came just before.
    for (const auto& c : cases) {
        React(c.reaction, c.payload);
        EXPECT_EQ(Ask(), c.error) << static_cast<int>(c.reaction) << " " << c.payload.size();
        EXPECT_EQ(reply, nullptr);
        EXPECT_EQ(fault, nullptr);
    }
    // Stands after the table because the daemon does not return: the second Ask fails as well,
    // with no reaction set for it.
    React(PloxdReaction::DieBefore);
    EXPECT_EQ(Ask(), PLOXLIB_TRANSPORT);
    EXPECT_EQ(Ask(), PLOXLIB_TRANSPORT);
    EXPECT_TRUE(log.has("PLOXLIB : PloxLibIpcSendPacked:"));
    EXPECT_TRUE(log.has("Unexpected IPC communication error The Gort transport encountered"));
}

TEST_F(PloxIpcTest, FaultsBecomeCodes) {
    daemon.Refuse(PLOX_FUNCTION(PloxdIsReady), PLOX_FAULT(RESOURCE_BUSY));
    // The exchange itself worked, so the code is a success and only the fault tells of the
    // refusal.
    EXPECT_EQ(Ask(), PLOXLIB_SUCCESS);
    ASSERT_NE(fault, nullptr);
    const OwnedPloxMessage<PloxFault> owned(fault);
    EXPECT_EQ(PloxLib_IpcStorageFaultToPloxLibError(fault), PLOXLIB_RESOURCE_IN_USE);
    EXPECT_TRUE(log.has("Storage Fault RESOURCE_BUSY (14): as the test wants\n"));

    // Translation has a result for any input here: 25 and a null fault give the unknown code, and
    // 99 gives the same text as 34.
    EXPECT_EQ(PloxLib_IpcErrorTypeToPloxLibError(15), PLOXLIB_UNKNOWN);
    EXPECT_EQ(PloxLib_IpcErrorTypeToPloxLibError(24), PLOXLIB_BAD_RESPONSE);
    EXPECT_EQ(PloxLib_IpcErrorTypeToPloxLibError(25), PLOXLIB_UNKNOWN);
    EXPECT_EQ(PloxLib_IpcStorageFaultToPloxLibError(nullptr), PLOXLIB_UNKNOWN);
    EXPECT_STREQ(PloxLib_IpcErrorTypeToString(0), "SUCCESS");
    EXPECT_STREQ(PloxLib_IpcErrorTypeToString(34), "UNKNOWN_ERR");
    EXPECT_STREQ(PloxLib_IpcErrorTypeToString(99), "UNKNOWN_ERR");
}

// The size limit holds for the packed request.
TEST_F(PloxIpcTest, LongRequestsAreRefusedUnsent) {
    auto request = PloxMessage(ploxd__proto__get_container_request__init);
    // With those five bytes the first request packs to exactly 0x500000 and passes. The second is
    // one byte longer and is refused.
    std::string text(0x500000 - 5, 'x');  // one byte of tag, four of length
    for (const PloxLibError expected : {PLOXLIB_SUCCESS, PLOXLIB_NO_MEMORY}) {
        // Taken again in each round, since appending to the string may move its buffer.
        request.container_uuid = text.data();
        EXPECT_EQ(PloxLib_IpcCommunicate(PLOX_FUNCTION(GetContainer), &request.base,
                                         &ploxd__proto__get_container_response__descriptor, &reply,
                                         &fault),
                  expected);
        text += 'x';
    }
    // Only the first request got to the daemon, so the second was refused before sending.
    EXPECT_EQ(daemon.TakeRequests().size(), 1u);
}

TEST_F(PloxIpcTest, TimeOutsComeFromTheEnvironment) {
    // A negative number is not accepted: the log below shows 30 seconds for connecting, while the
    // 1 for receiving is taken as given.
    setenv("PLOXLIB_IPC_CONN_TIMEOUT_SECS", "-5", 1);
    setenv("PLOXLIB_IPC_RECV_TIMEOUT_SECS", "1", 1);
    PloxLib_IpcInit();
    EXPECT_TRUE(log.has("connect = 30 sec, send = 30 sec, receive = 1 sec"));
    daemon.Behave({.function = PLOX_FUNCTION(PloxdIsReady),
                   .times = 1,
                   .reaction = PloxdReaction::Normal,
                   .delayMs = 1500});
    // The answer is delayed by 1500 ms, longer than the one second allowed.
    EXPECT_EQ(Ask(), PLOXLIB_TIMEOUT);
    EXPECT_TRUE(log.has("IPC recv timeout, 0 bytes were received."));
    // The limits outlast this test, so a long one is put back and read again for the tests that
    // follow.
    setenv("PLOXLIB_IPC_RECV_TIMEOUT_SECS", "200", 1);
    PloxLib_IpcInit();
}

// Decoding a message in a message in a message takes stack.
TEST_F(PloxIpcTest, DeepAnswersAreRefused) {
    const PloxLibStatsOpArgs args = {.op = PLOXLIB_STATS_GET};
    for (const int depth : {90, 200000}) {
        // Appending the bytes in reverse avoids moving the whole tree for each new outer level.
        // Depth 2 gives, once turned round, 0A 02 08 00 12 02 1A 00: the error field, then field 2
        // holding an empty field 3.
        std::vector<uint8_t> tree;  // from the inside out, so backwards
        for (int i = 0; i < depth; i++) {
            const size_t length = tree.size();
            std::vector<uint8_t> head = {i + 1 < depth ? uint8_t{0x1A} : uint8_t{0x12}};
            // Writes the length as a varint, seven bits at a time from the lowest, with the top
            // bit set on all bytes but the last. A length of 300 becomes AC 02.
            for (size_t rest = length; head.push_back(rest & 0x7F), rest > 0x7F; rest >>= 7) {
                head.back() |= 0x80;
            }
            tree.insert(tree.end(), head.rbegin(), head.rend());
        }
        tree.insert(tree.end(), {0, 8, 2, 0x0A});  // {error_type: SUCCESS}, the first field
        std::reverse(tree.begin(), tree.end());
        daemon.Behave({.function = PLOX_FUNCTION(ExecuteStatsOp),
                       .times = 1,
                       .reaction = PloxdReaction::Reply},
                      tree);
        PloxLibStatsHolder* holder;
        EXPECT_EQ(PloxLib_RunStatsOp(&args, &holder).code,
                  depth == 90 ? PLOXLIB_SUCCESS : PLOXLIB_TRANSPORT);
        // Runs after the refused answer too, so the call has to set the holder even when it fails.
        PloxLib_FreeStatsNode(holder);
    }
}

TEST_F(PloxIpcTest, TheHypervisorTellsTheCallersName) {
    int calls = 0;
    const SyscallHost host([&](uint32_t number, const uint64_t* arguments) {
        calls++;
        EXPECT_EQ(number, static_cast<uint32_t>(SYS_prctl));
        EXPECT_EQ(arguments[0], 4108u);
        // Fills 129 bytes without a terminating zero, and the request must still go through.
        memset(ArgumentAt<char>(arguments[1]), 'x', 129);
        return 0;
    });
    React(PloxdReaction::Reply);
    EXPECT_EQ(Ask(), PLOXLIB_SUCCESS);
    EXPECT_EQ(calls, 1);
}

TEST_F(PloxIpcTest, ManyThreadsAskAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([] {
            for (int j = 0; j < 25; j++) {
                PloxBlockSize size = {};
                EXPECT_EQ(PloxLib_BlockSizePlox(container, volumeA, &size), PLOXLIB_SUCCESS);
                EXPECT_EQ(size.bytes, 4096u);
            }
        });
    }
    // All threads must end before the test does, because the daemon goes away with the fixture.
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST_F(PloxIpcTest, MessagesCanBeBuiltOnTheHeap) {
    auto* request = reinterpret_cast<Ploxd__Proto__ForceUnbindPloxsRequest*>(
        PloxLib_IpcAllocMessage(&ploxd__proto__force_unbind_ploxs_request__descriptor));
    request->n_plox_uuid = 2;
    // The array and its strings must come from the library's own functions, because free_unpacked
    // below releases them along with the message through PloxLibIpcAllocator. The count has to
    // match the entries filled in.
    request->plox_uuid = reinterpret_cast<char**>(PloxLib_IpcAllocateRepeated(2));
    request->plox_uuid[0] = PloxLib_IpcCopyString(volumeA);
    request->plox_uuid[1] = PloxLib_IpcCopyString(volumeB);
    EXPECT_EQ(PloxLib_IpcCopyString(nullptr), nullptr);
    EXPECT_EQ(PloxLibIpcFunctionOf(&request->base), 46u);
    ploxd__proto__force_unbind_ploxs_request__free_unpacked(request, &PloxLibIpcAllocator);
}

}  // namespace
