// What the catalog's storage notes about itself, in the system log or in a file beside its data.
//
// An empty file "LogLevel.Error" (or Disable, Warning, Verbose, Trace) in the storage's folder says
// how much; it is looked for when a logger is made. Any thread may use a logger.
#pragma once

#include <memory>
#include <string>

namespace HrbLib {

class Logger {
public:
    enum LogLevel {
        kDisable = 0,
        kError = 1,
        kWarning = 2,
        kInfo = 3,
        kVerbose = 4,
        kTrace = 5,
    };
    enum LogType {
        kFileLog = 0,  // "<host>-<name>.log" in the folder, and "<host>-<name>.0" before it
        kSysLog = 1,
    };

    Logger(const std::string& component, const std::string& directory, const std::string& name,
           LogType type);
    // Writes where its parent does, for another component.
    Logger(const std::string& component, const std::shared_ptr<Logger>& parent);

    // `function` and `line` say where in the source the message comes from.
    void LogMessage(const std::string& function, int line, LogLevel level,
                    const std::string& message);

private:
    void WriteToFile(const std::string& location, LogLevel level, const std::string& message);
    void WriteToSystemLog(const std::string& location, LogLevel level, const std::string& message);
    void RotateFileIfNeeded();

    std::string mComponent;
    std::string mHostName;
    std::string mLogPath;
    std::string mRotatedPath;
    LogLevel mLevel;
    LogType mType;
    std::string mDatastore;
};

// As in "2026-Dec-20 00:49:04.123456"; the fraction is left out when it is 0.
std::string LocalTimeText();
std::string HostNameText();

}  // namespace HrbLib
