// An entry is formatted into the caller's stack and written with one call, so logging takes no lock
// of the library and seldom allocates: it also works when memory has run out.
#include "platform/log.h"

#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>
#include <string>

#include "base/bsdVsnprintf.h"
#include "base/owned.h"

namespace {

std::atomic<LogSink> sink{nullptr};
std::atomic<uint32_t> maximumLevel{logWarning};

// Once a file was open its descriptor stays: a thread that is writing must never find it closed or
// given to another file. What it stands for is exchanged instead.
std::atomic<int> logDescriptor{STDERR_FILENO};
std::atomic<const char*> logFileName{nullptr};

// Callers look at errno after logging what went wrong.
class KeepErrno {
public:
    ~KeepErrno() {
        errno = mErrno;
    }

private:
    int mErrno = errno;
};

// A formatted text, in the object itself when it is short. What can't be formatted or, with memory
// exhausted, doesn't fit is cut.
class Text {
public:
    Text(const char* format, va_list arguments) QUELLIXER_PRINTF(2, 0) {
        va_list again;
        va_copy(again, arguments);
        char* output = mShort;
        const int length = bsd_vsnprintf(&output, sizeof mShort, format, arguments);
        mLength = std::min<size_t>(length < 0 ? strlen(mShort) : length, sizeof mShort - 1);
        if (length >= static_cast<int>(sizeof mShort)) {
            char* whole = nullptr;
            if (bsd_vsnprintf(&whole, 0, format, again) == length) {
                mLong.reset(whole);
                mLength = static_cast<size_t>(length);
            }
        }
        va_end(again);
    }

    const char* get() const {
        return mLong ? mLong.get() : mShort;
    }
    size_t length() const {
        return mLength;
    }

private:
    char mShort[1024];
    Owned<char> mLong;
    size_t mLength;
};

void WriteAll(int descriptor, iovec* parts, int count) {
    while (count > 0) {
        ssize_t written = writev(descriptor, parts, count);
        if (written < 0) {
            if (errno == EINTR) {
                continue;
            }
            return;
        }
        while (count > 0 && static_cast<size_t>(written) >= parts->iov_len) {
            written -= static_cast<ssize_t>(parts->iov_len);
            ++parts;
            --count;
        }
        if (count > 0) {
            parts->iov_base = static_cast<char*>(parts->iov_base) + written;
            parts->iov_len -= static_cast<size_t>(written);
        }
    }
}

void WriteToStandardError(const char* text, size_t length) {
    iovec part = {const_cast<char*>(text), length};
    WriteAll(STDERR_FILENO, &part, 1);
}

// Entries of a file begin with their time and thread. The calendar is worked out here because the
// platform's takes a lock.
void WriteToFile(int descriptor, const char* text, size_t length) {
    using namespace std::chrono;
    const auto now = floor<milliseconds>(system_clock::now());
    const auto day = floor<days>(now);
    const year_month_day date(day);
    const hh_mm_ss time(now - day);
    char head[80];
    const int headLength = snprintf(
        head, sizeof head, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ %d ", static_cast<int>(date.year()),
        static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
        static_cast<int>(time.hours().count()), static_cast<int>(time.minutes().count()),
        static_cast<int>(time.seconds().count()), static_cast<int>(time.subseconds().count()),
        static_cast<int>(syscall(SYS_gettid)));
    iovec parts[] = {{head, static_cast<size_t>(headLength)}, {const_cast<char*>(text), length}};
    WriteAll(descriptor, parts, 2);
}

void Write(uint32_t routing, const Text& text) {
    if (const LogSink installed = sink.load(std::memory_order_acquire)) {
        installed(routing, text.get(), text.length());
    } else if (logFileName.load(std::memory_order_acquire) != nullptr) {
        WriteToFile(logDescriptor.load(std::memory_order_acquire), text.get(), text.length());
    } else {
        WriteToStandardError(text.get(), text.length());
    }
}

bool StandardErrorIsTheLog() {
    return sink.load(std::memory_order_acquire) == nullptr &&
           logFileName.load(std::memory_order_acquire) == nullptr;
}

}  // namespace

void LogV(uint32_t routing, const char* format, va_list arguments) {
    if (Log_IsEnabled(routing)) {
        const KeepErrno keep;
        Write(routing, Text(format, arguments));
    }
}

void Log(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogV(logInfo, format, arguments);
    va_end(arguments);
}

void Warning(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogV(logWarning, format, arguments);
    va_end(arguments);
}

void Log_Level(uint32_t routing, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LogV(routing, format, arguments);
    va_end(arguments);
}

bool Log_IsEnabled(uint32_t routing) {
    return (routing & logEverything) <= maximumLevel.load(std::memory_order_relaxed);
}

void Log_HexDumpLevel(uint32_t routing, const char* prefix, const void* data, size_t length) {
    if (!Log_IsEnabled(routing)) {
        return;
    }
    constexpr size_t width = 16;
    const auto* bytes = static_cast<const unsigned char*>(data);
    for (size_t start = 0; start < length; start += width) {
        const size_t count = std::min(width, length - start);
        char digits[3 * width + 1] = "";
        char characters[width + 1] = "";
        for (size_t i = 0; i < count; ++i) {
            const unsigned char byte = bytes[start + i];
            snprintf(digits + 3 * i, 4, "%02x ", byte);
            characters[i] = byte >= 0x20 && byte < 0x7F ? static_cast<char>(byte) : '.';
        }
        Log_Level(routing, "%s%08zx: %-48s%s\n", prefix, start, digits, characters);
    }
}

const char* Log_GetFileName() {
    return logFileName.load(std::memory_order_acquire);
}

void Log_DisableThrottling() {
    if (maximumLevel.load(std::memory_order_relaxed) < logInfo) {
        maximumLevel.store(logInfo, std::memory_order_relaxed);
    }
}

void Log_SetSink(LogSink newSink) {
    sink.store(newSink, std::memory_order_release);
}

void Log_SetMaximumLevel(uint32_t level) {
    maximumLevel.store(level, std::memory_order_relaxed);
}

bool Log_SetFile(const char* path) {
    static std::mutex lock;
    static std::deque<std::string> names;  // callers may hold the name of an earlier file
    std::lock_guard guard(lock);

    if (path == nullptr) {
        logFileName.store(nullptr, std::memory_order_release);
        if (logDescriptor != STDERR_FILENO) {
            dup3(STDERR_FILENO, logDescriptor, O_CLOEXEC);
        }
        return true;
    }
    const int opened = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (opened < 0) {
        return false;
    }
    if (logDescriptor == STDERR_FILENO) {
        logDescriptor.store(opened, std::memory_order_release);
    } else {
        dup3(opened, logDescriptor, O_CLOEXEC);
        close(opened);
    }
    logFileName.store(names.emplace_back(path).c_str(), std::memory_order_release);
    return true;
}

void Panic(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const Text text(format, arguments);
    va_end(arguments);

    // Whoever looks at a dead process looks there first.
    if (!StandardErrorIsTheLog()) {
        WriteToStandardError(text.get(), text.length());
    }
    // A sink that fails in its turn must not bring us back here for ever.
    static thread_local bool panicking = false;
    if (!panicking) {
        panicking = true;
        Write(logPanic, text);
    }
    abort();
}

void Sig_InitThread() {
    // A peer that hangs up is an error for whoever writes to it, not the end of the process.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void Sig_CoreDump() {
    // The core is that of a copy, so that this process can go on. No fork handlers: they take locks
    // that a dying process may hold.
    const pid_t child = _Fork();
    if (child == 0) {
        signal(SIGABRT, SIG_DFL);
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGABRT);
        sigprocmask(SIG_UNBLOCK, &signals, nullptr);
        kill(getpid(), SIGABRT);
        _exit(1);
    }
    while (child > 0 && waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
}

int zdrAuditWithPriorityInt(int priority, const char* eventId, const AuditPair* pairs) {
    std::string record = "AUDIT: priority=" + std::to_string(priority) + " event=" + eventId;
    for (const AuditPair* pair = pairs; pair->key != nullptr; ++pair) {
        record.append(" ").append(pair->key).append("=\"");
        // A value must not be able to end its quotes or to begin a line that looks like a record.
        for (const char* c = pair->value; *c != '\0'; ++c) {
            const auto byte = static_cast<unsigned char>(*c);
            if (byte < 0x20 || byte == 0x7F || *c == '"' || *c == '\\') {
                char escaped[5];
                snprintf(escaped, sizeof escaped, "\\x%02x", byte);
                record += escaped;
            } else {
                record += *c;
            }
        }
        record += '"';
    }
    Log_Level(logWarning, "%s\n", record.c_str());
    return 0;
}

void zdrSyslogEx2(const char* tag, int, int, int facility, int priority, int, int,
                  const char* format, ...) {
    const KeepErrno keep;
    va_list arguments;
    va_start(arguments, format);
    const Text text(format, arguments);
    va_end(arguments);
    syslog(facility | priority, "%s: %s", tag, text.get());
}
