// A counter that all hosts of a datastore advance together.
//
// It is kept in the name of a file, "vclock-<value>". Advancing it is renaming that file, which
// succeeds for only one of several hosts that try at the same moment: every value belongs to one
// caller on all hosts. Any thread may use a clock once it has its directory and its logger.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "catalog/fsInt.h"
#include "catalog/loggerInt.h"

namespace HrbLib {

class FileVClock {
public:
    explicit FileVClock(std::shared_ptr<FS> fs = std::make_shared<FS>()) : mFs(std::move(fs)) {}

    // Where the clock is, and who is told about its steps.
    void Attach(const std::string& directory, const std::shared_ptr<Logger>& logger);

    // Makes sure that there is a clock; a new one stands at 0.
    ECode Init();
    ECode Current(uint32_t& value);
    // Advances the clock; the new value is the caller's alone.
    ECode Tick(uint32_t& value);
    // Sets a clock forward that stands below the value.
    ECode Raise(uint32_t value);

private:
    ECode Files(std::vector<std::string>& names);
    std::string Filepath(uint32_t value) const;
    void Note(const char* function, int line, Logger::LogLevel level, const std::string& message);

    const std::shared_ptr<FS> mFs;
    std::string mDirectory;
    std::shared_ptr<Logger> mLogger;
};

}  // namespace HrbLib
