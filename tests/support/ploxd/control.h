// What tests tell their virtual-volume daemon, on the socket that also takes the library's
// requests.
#pragma once

#include <cstdint>

// Function codes beside those of the schema.
constexpr uint32_t ploxdSetBehaviour =
    10001;  // a PloxdBehaviour, and then the payload it speaks of
constexpr uint32_t ploxdTakeRequests = 10002;  // answers with all since the last time: each a
                                               // PloxdRecord and its payload
constexpr uint32_t ploxdSetTasks = 10003;      // a PloxdTasks

enum class PloxdReaction : uint32_t {
    Normal,     // as without a behaviour
    Reply,      // the payload is the answer
    Fault,      // the payload is a fault
    HangUp,     // closes the connection without an answer
    CutOff,     // in the middle of the answer
    TooLong,    // announces more than anybody takes
    DieBefore,  // the daemon ends before it has done anything
    DieAfter,   // or when all is done but the answer
};

// For the next requests of a function.
struct PloxdBehaviour {
    uint32_t function;
    uint32_t times;
    PloxdReaction reaction;
    uint32_t delayMs;    // before the answer
    uint32_t pieceSize;  // 0: the answer is sent as a whole
};

struct PloxdRecord {
    uint32_t function;
    uint32_t length;
};

// How tasks go from here on.
struct PloxdTasks {
    uint32_t questions;  // answered before a task is done; 0: done at once
    int64_t nextPollMs;
    int64_t estimatedSeconds;
};
