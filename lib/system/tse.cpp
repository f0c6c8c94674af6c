#include "system/tse.h"

#include <algorithm>

namespace {

struct Name {
    ECode code;
    const char* text;
};

constexpr Name names[] = {
    {ECode::InvalidErrorCode, "invalid error code"},
    {ECode::Success, "success"},
    {ECode::Anticipated, "anticipated"},
    {ECode::Expected, "expected"},
    {ECode::BadEnvironment, "badEnvironment"},
    {ECode::BadState, "badState"},
    {ECode::BadVersion, "badVersion"},
    {ECode::Busy, "busy"},
    {ECode::Canceled, "canceled"},
    {ECode::Indecisive, "indecisive"},
    {ECode::Locked, "locked"},
    {ECode::Suspended, "suspended"},
    {ECode::Unactive, "unactive"},
    {ECode::Corrupted, "corrupted"},
    {ECode::Exists, "exists"},
    {ECode::NotFound, "notFound"},
    {ECode::OutOfRange, "outOfRange"},
    {ECode::TooMany, "tooMany"},
    {ECode::NoUuid, "noUuid"},
    {ECode::Noop, "noop"},
    {ECode::Timeout, "timeout"},
    {ECode::Unable, "unable"},
    {ECode::Db, "db"},
    {ECode::Fs, "fs"},
    {ECode::Os, "os"},
    {ECode::System, "system"},
    {ECode::Overload, "overload"},
    {ECode::Unexpected, "unexpected"},
    {ECode::Unknown, "unknown"},
    {ECode::Disk, "disk"},
    {ECode::Object, "object"},
    {ECode::Jpt, "jpt"},
    {ECode::InvalidArgument, "invalidArgument"},
    {ECode::InvalidData, "invalidData"},
    {ECode::NotImplemented, "notImplemented"},
    {ECode::NotSupported, "notSupported"},
    {ECode::TodoNotImplemented, "todoNotImplemented"},
};

// Starts a new line of the message, if it holds any, for what the caller appends.
std::ostream& NewLine(tse::TSError& error) {
    if (error.message.tellp() > 0) {
        error.message << '\n';
    }
    return error.message;
}

// What an error is marked with once it has been dealt with: it then goes without a report.
void Drop(std::unique_ptr<tse::TSError> error) {
    error->code = ECode::Success;
}

// A new error takes the place of the pending one, which nobody can handle any more.
void Install(std::unique_ptr<tse::TSError> error) {
    if (tse::gErr != nullptr && tse::gErr->code != ECode::Success) {
        NewLine(*tse::gErr) << "New error before the previous is handled";
        tse::LogAndHandleError(tse::gErr->code);
    }
    tse::gErr = std::move(error);
}

tse::TSError& Pending() {
    if (tse::gErr == nullptr) {
        tse::SetError(ECode::Unexpected, "The error must be set already.");
        tse::LogAndHandleError(ECode::Unexpected);
        tse::SetError(ECode::Unexpected,
                      "This handles incorectly created error. If you see this there is a place in "
                      "the code where an error context is appended to be added, but there is no "
                      "error to which it to be added.");
    }
    return *tse::gErr;
}

}  // namespace

const char* CodeName(ECode code) {
    const auto* name = std::ranges::find(names, code, &Name::code);
    return name == std::end(names) ? "n/a" : name->text;
}

namespace tse {

std::vector<std::shared_ptr<ErrorHandler>> gErrorHandlers;
thread_local std::unique_ptr<TSError> gErr;

TSError::~TSError() {
    if (code != ECode::Success) {
        for (const auto& handler : gErrorHandlers) {
            handler->Unhandled(this);
        }
    }
}

void TSError::Log() {
    for (const auto& handler : gErrorHandlers) {
        handler->Log(this);
    }
}

void SetError(ECode code) {
    Install(std::make_unique<TSError>(code));
}

void SetError(ECode code, const char* text) {
    SetError(code);
    AddErrorContext(text);
}

void SetError(TSError* const& error) {
    if (error != gErr.get()) {
        Install(std::unique_ptr<TSError>(error));
    }
}

void AddErrorContext(const char* text) {
    TSError& error = Pending();
    if (text != nullptr) {
        NewLine(error) << text;
    }
}

void ModifyError(ECode code) {
    TSError& error = Pending();
    if (code == error.code) {
        return;
    }
    NewLine(error) << "The error code was generalized from " << CodeName(error.code) << '('
                   << static_cast<uint32_t>(error.code) << ") to " << CodeName(code) << '('
                   << static_cast<uint32_t>(code) << ')';
    error.code = code;
}

void AppendError(TSError* const& source) {
    AppendError(source, &Pending());
}

void AppendError(TSError* const& source, TSError* target) {
    const std::string text = source->message.str();
    if (!text.empty()) {
        NewLine(*target) << text;
    }
}

ECode Modified(ECode result, ECode general) {
    if (result == ECode::Success) {
        return result;
    }
    ModifyError(general);
    return general;
}

ECode Modified(ECode result, ECode keep, ECode general) {
    return result == keep ? result : Modified(result, general);
}

std::unique_ptr<TSError> HandleError(ECode /*code*/) {
    return std::move(gErr);
}

void LogAndHandleError(ECode code) {
    if (gErr == nullptr) {
        SetError(ECode::Unexpected);
    }
    std::unique_ptr<TSError> error = HandleError(code);
    error->Log();
    Drop(std::move(error));
}

void IgnoreError() {
    if (gErr != nullptr) {
        Drop(std::move(gErr));
    }
}

std::string Serialize(const std::vector<std::string>& items) {
    constexpr size_t shown = 5;
    std::string text = '<' + std::to_string(items.size()) + ">: [";
    for (size_t i = 0; i < std::min(items.size(), shown); i++) {
        text += (i == 0 ? "" : ", ") + items[i];
    }
    return text + (items.size() > shown ? ", ...]" : "]");
}

}  // namespace tse
