/*
 * Gathers log entries in one list for the whole process, filled by a sink that is set while a
 * LogCapture lives. Readers get a copy made under the lock, so other threads may go on logging
 * meanwhile.
 */
#include "support/logCapture.h"

#include <mutex>

#include "platform/log.h"

namespace {

// They outlive every capture, so a thread that is still logging when one ends does no harm.
std::mutex lock;
std::vector<std::string> captured;

void Capture(uint32_t, const char* text, size_t length) {
    std::lock_guard guard(lock);
    captured.emplace_back(text, length);
}

}  // namespace

LogCapture::LogCapture(uint32_t maximumLevel) {
    // The list may still hold the entries of an earlier capture.
    clear();
    Log_SetMaximumLevel(maximumLevel);
    Log_SetSink(Capture);
}

LogCapture::~LogCapture() {
    Log_SetSink(nullptr);
    // This is a fixed level, not the one that was set before the capture.
    Log_SetMaximumLevel(logWarning);
}

std::vector<std::string> LogCapture::entries() const {
    std::lock_guard guard(lock);
    return captured;
}

std::string LogCapture::text() const {
    std::string all;
    for (const auto& entry : entries()) {
        all += entry;
    }
    return all;
}

// Searches the joined entries, so a match may also begin in one and end in the next.
bool LogCapture::has(const std::string& part) const {
    return text().find(part) != std::string::npos;
}

void LogCapture::clear() {
    std::lock_guard guard(lock);
    captured.clear();
}
