/*
 * Writes each message as one line of fields separated by tabs, to a log file or to the system log,
 * by the logger's type. Paths, level and datastore are worked out once, in the constructor, and
 * LogMessage drops what lies above the level. The log file is opened and closed for each line, and
 * renamed once it has grown too large. Logging only reads the members, so it takes no lock.
 */
#include <pthread.h>
#include <sys/time.h>
#include <time.h>

#include <array>
#include <cstdio>
#include <memory>

#include "base/owned.h"
#include "base/str.h"
#include "catalog/loggerInt.h"
#include "io/file.h"
#include "platform/log.h"
#include "system/hostinfo.h"
#include "system/posix.h"

namespace HrbLib {

namespace {

using Stream = std::unique_ptr<FILE, int (*)(FILE*)>;

constexpr int64_t maximumSize = 20 << 20;

struct Level {
    const char* marker;
    const char* label;  // all of one length, so that lines stand in columns
    int priority;       // of the system log
};

// Indexed by LogLevel, so the order must follow the enum. Info has no marker because it is the
// level when none is found.
constexpr std::array<Level, 6> levels = {{
    {"/LogLevel.Disable", "Unknown", 6},
    {"/LogLevel.Error", "Error  ", 3},
    {"/LogLevel.Warning", "Warning", 4},
    {nullptr, "Info   ", 6},
    {"/LogLevel.Verbose", "Verbose", 7},
    {"/LogLevel.Trace", "Trace  ", 7},
}};

// Markers are tried from the lowest level up, so with both Error and Trace present the result is
// kError. Mode "r+e" counts a marker only if it opens for reading and writing.
Logger::LogLevel DetermineLogLevel(const std::string& directory) {
    for (size_t i = 0; i < levels.size(); i++) {
        if (levels[i].marker != nullptr &&
            Stream(Posix_Fopen((directory + levels[i].marker).c_str(), "r+e"), fclose) != nullptr) {
            return static_cast<Logger::LogLevel>(i);
        }
    }
    return Logger::kInfo;
}

// The name of the volume that the folder lies on.
std::string DatastoreOf(const std::string& directory) {
    constexpr std::string_view volumes = "/garn/volumes/";
    if (!directory.starts_with(volumes)) {
        return "";
    }
    // For "/garn/volumes/ds1/catalog" the slash is found at 17, and 17 - 14 leaves the three
    // characters "ds1". Without a further slash, npos - 14 is still longer than the rest, so
    // substr takes all of it.
    return directory.substr(volumes.size(), directory.find('/', volumes.size()) - volumes.size());
}

std::string ThreadText() {
    const Owned<char> text(Str_SafeAsprintf(nullptr, "%lx", pthread_self()));
    return text.get();
}

}  // namespace

std::string LocalTimeText() {
    // Not strftime: its names of months are those of the user's language.
    constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    timeval now;
    gettimeofday(&now, nullptr);
    tm local = {};
    localtime_r(&now.tv_sec, &local);
    Owned<char> text(Str_SafeAsprintf(nullptr, "%04d-%s-%02d %02d:%02d:%02d", local.tm_year + 1900,
                                      months[local.tm_mon], local.tm_mday, local.tm_hour,
                                      local.tm_min, local.tm_sec));
    if (now.tv_usec != 0) {
        // The new text is built before reset frees the old one that it reads. Six digits keep the
        // leading zeros: 1234 microseconds become ".001234".
        text.reset(Str_SafeAsprintf(nullptr, "%s.%06ld", text.get(), now.tv_usec));
    }
    return text.get();
}

std::string HostNameText() {
    const char* name = Hostinfo_NameGet();
    return name != nullptr ? name : "";
}

Logger::Logger(const std::string& component, const std::string& directory, const std::string& name,
               LogType type)
    : mComponent(component),
      mHostName(HostNameText()),
      mLogPath(directory + "/" + mHostName + "-" + name + ".log"),
      mRotatedPath(directory + "/" + mHostName + "-" + name + ".0"),
      mLevel(DetermineLogLevel(directory)),
      mType(type),
      mDatastore(DatastoreOf(directory)) {}

// Copies the parent with its level and paths, so the markers aren't looked for again.
Logger::Logger(const std::string& component, const std::shared_ptr<Logger>& parent)
    : Logger(*parent) {
    mComponent = component;
}

void Logger::LogMessage(const std::string& function, int line, LogLevel level,
                        const std::string& message) {
    if (level > mLevel) {
        return;
    }
    const std::string location = function + ":" + std::to_string(line);
    if (mType == kFileLog) {
        WriteToFile(location, level, message);
    } else {
        WriteToSystemLog(location, level, message);
    }
}

void Logger::WriteToFile(const std::string& location, LogLevel level, const std::string& message) {
    const std::string line = mHostName + '\t' + ThreadText() + '\t' + LocalTimeText() + '\t' +
                             mComponent + '\t' + levels[level].label + '\t' + location + '\t' +
                             message + '\n';
    if (const Stream file{Posix_Fopen(mLogPath.c_str(), "ae"), fclose}) {
        fputs(line.c_str(), file.get());
    }
    RotateFileIfNeeded();
}

void Logger::WriteToSystemLog(const std::string& location, LogLevel level,
                              const std::string& message) {
    const std::string record = mDatastore + '\t' + ThreadText() + '\t' + mComponent + '\t' +
                               location + '\t' + message + '\n';
    // The text goes in through "%s", so percent signs in a message aren't read as formats.
    zdrSyslogEx2("catalog", 0, 0, 8, levels[level].priority, 0, 0, "%s", record.c_str());
}

// Runs after the write, so the line that crosses 20 << 20 = 20971520 bytes still lands in the full
// file.
void Logger::RotateFileIfNeeded() {
    if (File_GetSizeByPath(mLogPath.c_str()) > maximumSize) {
        File_Rename(mLogPath.c_str(), mRotatedPath.c_str());
    }
}

}  // namespace HrbLib
