#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "catalog/fileVClockInt.h"
#include "io/file.h"

namespace HrbLib {

namespace {

constexpr char prefix[] = "vclock-";
constexpr char unused[] = "vclock-0";
constexpr int attempts = 32;
constexpr uint32_t pauseMs = 5;

uint32_t ValueOf(const std::string& name) {
    return static_cast<uint32_t>(strtol(name.c_str() + strlen(prefix), nullptr, 10));
}

}  // namespace

void FileVClock::Attach(const std::string& directory, const std::shared_ptr<Logger>& logger) {
    mDirectory = directory;
    mLogger = logger;
}

ECode FileVClock::Init() {
    const bool existed = File_Exists(mDirectory.c_str());
    if (!existed) {
        Note(__func__, __LINE__, Logger::kInfo, "Creating vclock dir");
        const ECode result = mFs->EnsureDirectory(mDirectory);
        if (result != ECode::Success) {
            return result;
        }
    }
    // Another host may be renaming the file at this moment.
    std::vector<std::string> names;
    for (int left = 2; left >= 0; left--) {
        const ECode result = Files(names);
        if (result != ECode::Success) {
            return result;
        }
        if (!names.empty() || !existed) {
            break;
        }
        Note(__func__, __LINE__, Logger::kWarning,
             "Uninitialized vclock found. Remaining vclock read attempts: " + std::to_string(left));
        PauseUpTo(pauseMs);
    }
    Note(__func__, __LINE__, Logger::kInfo,
         std::to_string(names.size()) + " vclock file(s) found" + tse::Serialize(names));
    if (names.empty()) {
        Note(__func__, __LINE__, Logger::kInfo, "Initializing vclock file");
        const ECode result = mFs->Create(Filepath(0));
        if (result != ECode::Success) {
            std::unique_ptr<tse::TSError> failure = tse::HandleError(result);
            const ECode listed = Files(names);
            if (listed == ECode::Success && names.empty()) {
                Note(__func__, __LINE__, Logger::kError, "Unable to initialize vclock");
                tse::SetError(failure.release());
                return result;
            }
            failure->code = ECode::Success;  // another host was quicker, or the listing tells more
            if (listed != ECode::Success) {
                return listed;
            }
        }
    }
    Note(__func__, __LINE__, Logger::kVerbose, "Initialized vclock");
    return ECode::Success;
}

ECode FileVClock::Current(uint32_t& value) {
    std::vector<std::string> names;
    for (int attempt = 0; attempt < 3; attempt++) {
        if (attempt > 0) {
            PauseUpTo(pauseMs);
        }
        const ECode result = Files(names);
        if (result != ECode::Success) {
            return result;
        }
        if (names.size() == 1) {
            value = ValueOf(names[0]);
            return ECode::Success;
        }
        Note(__func__, __LINE__, Logger::kWarning,
             "Unexpected number of files." + tse::Serialize(names));
        if (names.size() == 2) {
            // Either the file is being renamed, or a host made a new clock beside one that runs.
            if (names[0] == unused || names[1] == unused) {
                File_UnlinkDelayed(Filepath(0).c_str());
            }
            value = std::max(ValueOf(names[0]), ValueOf(names[1]));
            return ECode::Success;
        }
    }
    tse::SetError(ECode::Unexpected, "Unexpected number of files");
    tse::gErr->message << ": tse::Serialize(list) = " << tse::Serialize(names);
    return ECode::Unexpected;
}

ECode FileVClock::Tick(uint32_t& value) {
    // A busy device weighs less than any other failure.
    int weight = 0;
    while (weight < 10 * attempts) {
        uint32_t current = 0;
        ECode result = Current(current);
        if (result != ECode::Success) {
            return result;
        }
        const uint32_t next = current + 1;
        result = mFs->Rename(Filepath(current), Filepath(next));
        if (result == ECode::Success) {
            Note(__func__, __LINE__, Logger::kInfo,
                 "Tick " + std::to_string(weight) + ": " + std::to_string(next));
            value = next;
            return ECode::Success;
        }
        Note(__func__, __LINE__, Logger::kWarning,
             "failed tick. Required " + std::to_string(next) + ", i=" + std::to_string(weight));
        if (result != ECode::Busy && result != ECode::NotFound) {
            tse::LogAndHandleError(result);
        }
        tse::IgnoreError();
        weight += result == ECode::Busy ? 1 : 10;
        PauseUpTo(pauseMs);
    }
    tse::SetError(ECode::Unable, "Unable to obtain a tick for");
    tse::gErr->message << ": kAttempts = " << attempts;
    return ECode::Unable;
}

ECode FileVClock::Raise(uint32_t value) {
    for (;;) {
        uint32_t current = 0;
        ECode result = Current(current);
        if (result != ECode::Success || current >= value) {
            return result;
        }
        result = mFs->Rename(Filepath(current), Filepath(value));
        if (result != ECode::NotFound) {  // else another host advanced the clock first
            return result;
        }
        tse::IgnoreError();
    }
}

ECode FileVClock::Files(std::vector<std::string>& names) {
    return mFs->List(FS::kNameOnly, mDirectory, prefix, names);
}

std::string FileVClock::Filepath(uint32_t value) const {
    return mDirectory + "/" + prefix + std::to_string(value);
}

void FileVClock::Note(const char* function, int line, Logger::LogLevel level,
                      const std::string& message) {
    if (mLogger != nullptr) {
        mLogger->LogMessage(function, line, level, message);
    }
}

}  // namespace HrbLib
