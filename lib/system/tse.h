// Errors of the first-class disks: a code is returned, the details wait on the thread.
//
// Each thread has at most one pending error. Its message gathers a line from every layer that the
// error passes on its way up; one of them finally handles it, by logging, taking or ignoring it. An
// error that nobody handled is reported when it is destroyed, at the latest when its thread ends.
// Every function here acts on the calling thread's pending error.
#pragma once

#include <cstdint>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

enum class ECode : uint32_t {
    InvalidErrorCode = 0,
    Success = 100,
    Anticipated = 201,
    Expected = 202,
    BadEnvironment = 301,
    BadState = 302,
    BadVersion = 303,
    Busy = 304,
    Canceled = 305,
    Indecisive = 306,
    Locked = 307,
    Suspended = 308,
    Unactive = 309,
    Corrupted = 401,
    Exists = 402,
    NotFound = 403,
    OutOfRange = 404,
    TooMany = 405,
    NoUuid = 406,
    Noop = 501,
    Timeout = 502,
    Unable = 503,
    Db = 601,
    Fs = 602,
    Os = 603,
    System = 604,
    Overload = 701,
    Unexpected = 702,
    Unknown = 703,
    Disk = 801,
    Object = 802,
    Jpt = 803,
    InvalidArgument = 901,
    InvalidData = 902,
    NotImplemented = 903,
    NotSupported = 904,
    TodoNotImplemented = 1001,

    // These have no name: CodeName answers "n/a".
    ForeignDisk = 407,        // the disk doesn't carry the identity that its record names
    ParentUnavailable = 804,  // a parent link of the disk can't be opened
    KeySafe = 805,
    Filter = 806,
    UnreadableMetadata = 905,  // can't be encoded or parsed
    MetadataTooLarge = 906,
};

extern "C" {

// A constant text, "n/a" for a code without a name.
const char* CodeName(ECode code);
}

namespace tse {

// One error. Destroying it reports it to the handlers as unhandled unless its code is Success.
class TSError {
public:
    explicit TSError(ECode code) : code(code) {}
    ~TSError();
    TSError(const TSError&) = delete;
    TSError& operator=(const TSError&) = delete;

    // Shows the error to every handler.
    void Log();

    ECode code;
    // Callers may append to it: tse::gErr->message << ": path = " << path;
    std::ostringstream message;
};

// A sink for errors; called on the thread that the error belongs to.
class ErrorHandler {
public:
    virtual ~ErrorHandler() = default;
    // The error has been handled by logging it.
    virtual void Log(TSError* /*error*/) {}
    // The error is being destroyed and nobody has handled it.
    virtual void Unhandled(TSError* /*error*/) {}
};

// Called in this order. Read without a lock: register before other threads use the library.
extern std::vector<std::shared_ptr<ErrorHandler>> gErrorHandlers;

// The calling thread's pending error, or empty.
extern thread_local std::unique_ptr<TSError> gErr;

// Starts a new pending error. One that is still pending is logged and handled first.
void SetError(ECode code);
void SetError(ECode code, const char* text);
// Takes ownership of the error.
void SetError(TSError* const& error);

// The next three note a mistake of the caller, as an error with code Unexpected, when no error is
// pending, and go on with that.

// Appends a line; NULL appends none.
void AddErrorContext(const char* text);
// Replaces the code by a more general one and notes the change in the message.
void ModifyError(ECode code);
// Appends the message of another error, which stays with its owner.
void AppendError(TSError* const& source);

void AppendError(TSError* const& source, TSError* target);

// For results on their way up: whatever isn't Success, nor the code to keep, becomes `general`, in
// the pending error as well.
ECode Modified(ECode result, ECode general);
ECode Modified(ECode result, ECode keep, ECode general);

// Three ways to be done with the pending error: take it, log it, drop it. The codes aren't used.
std::unique_ptr<TSError> HandleError(ECode code);
void LogAndHandleError(ECode code);
void IgnoreError();

// "<7>: [a, b, c, d, e, ...]": the count and at most five items.
std::string Serialize(const std::vector<std::string>& items);

}  // namespace tse
