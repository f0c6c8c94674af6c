// Collects what the library logs while the object lives, instead of writing it to standard error.
// One at a time.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class LogCapture {
public:
    // Entries above this level are not written, as in a process with default settings.
    explicit LogCapture(uint32_t maximumLevel = 6);
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    // What was written so far, in order; each as it was passed, "\n" included.
    std::vector<std::string> entries() const;
    std::string text() const;
    // Whether some entry holds this text.
    bool has(const std::string& part) const;
    void clear();
};
