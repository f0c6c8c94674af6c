// After a fork, a lock that another thread held stays taken in the child for ever. All that may
// allocate or log therefore happens before; children only call what is safe in a signal handler.
#include "system/hostinfoProcess.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <utility>
#include <vector>

#include "base/str.h"
#include "system/posix.h"
#include "system/posixInt.h"

namespace {

constexpr const char* daemonize = "Hostinfo_Daemonize";

// Owns at most one descriptor, with -1 for none. It can be moved but not copied, so no two objects
// close the same number.
class Descriptor {
public:
    explicit Descriptor(int fd = -1) : mFd(fd) {}
    Descriptor(Descriptor&& other) noexcept : mFd(std::exchange(other.mFd, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(mFd, other.mFd);
        return *this;
    }
    ~Descriptor() {
        close();
    }

    void close() {
        // The member turns -1 before the call, so the destructor does nothing after an early
        // close(). A second close could hit a number that another thread has been given meanwhile.
        if (mFd >= 0) {
            ::close(std::exchange(mFd, -1));
        }
    }
    int get() const {
        return mFd;
    }

private:
    int mFd;
};

// Moves a descriptor out of the way of standard input, output and error, which a host may have
// closed and the daemon opens again.
Descriptor AboveStandard(int fd) {
    Descriptor given(fd);
    if (fd < 0 || fd > STDERR_FILENO) {
        return given;
    }
    // The copy gets the lowest free number from 3 on, so 1 may become 3, and `given` closes the
    // low one on return. A failed copy gives -1, with errno from fcntl().
    return Descriptor(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

// As Warning(), in a child. Returns errno as it found it.
QUELLIXER_PRINTF(1, 2) int WarnInChild(const char* format, ...) {
    const int error = errno;
    char text[PATH_MAX + 256];
    va_list arguments;
    va_start(arguments, format);
    Str_Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, strlen(text));
    return error;
}

// Closes the ranges between the kept descriptors, from 3 upwards; the list needn't be sorted. With
// 9 and 5 kept these are 3 to 4, 6 to 8 and 10 to UINT_MAX - 1. Duplicates and numbers below 3 lie
// under `first` and are passed over. A negative one becomes a number above INT_MAX and ends the
// loop as an exhausted list does. FALSE when close_range() fails, perhaps with some ranges closed
// already.
bool CloseGaps(const int* keepFds, size_t numKeepFds) {
    for (unsigned first = STDERR_FILENO + 1;;) {
        unsigned kept = UINT_MAX;
        for (size_t i = 0; i < numKeepFds; i++) {
            const unsigned fd = static_cast<unsigned>(keepFds[i]);
            kept = fd >= first ? std::min(kept, fd) : kept;
        }
        // Neighbours such as 5 and 6 leave no gap, and close_range() refuses a range from 6 to 5.
        if (kept > first && close_range(first, kept - 1, 0) != 0) {
            return false;
        }
        if (kept > INT_MAX) {
            return true;
        }
        first = kept + 1;
    }
}

// For systems that don't know close_range().
void CloseListed(const int* keepFds, size_t numKeepFds) {
    // getdents64() fills a buffer on the stack, where opendir() would allocate. When the folder
    // can't be opened, the loop ends at once.
    const int folder = open("/proc/self/fd", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    alignas(dirent64) char entries[4096];
    for (ssize_t size; (size = getdents64(folder, entries, sizeof entries)) > 0;) {
        for (const char* at = entries; at < entries + size;) {
            const auto* entry = reinterpret_cast<const dirent64*>(at);
            at += entry->d_reclen;
            int fd = -1;
            std::from_chars(entry->d_name, entry->d_name + strlen(entry->d_name), fd);
            // The entries . and .. are no numbers and leave -1. `folder` is in its own listing and
            // must last until the loop ends.
            if (fd > STDERR_FILENO && fd != folder &&
                std::find(keepFds, keepFds + numKeepFds, fd) == keepFds + numKeepFds) {
                close(fd);
            }
        }
    }
    close(folder);
}

// What the children of one start share; made before the first fork.
struct Daemon {
    const char* path;
    const char* pidPath;
    uint32_t flags;
    LocalText localPath;
    LocalList localArguments;
    // -1 without a PID file.
    int pidFile;
    int errorPipe;  // closed by a successful exec, else it gets an errno value
    // Holds errorPipe and pidFile too, or else Hostinfo_ResetProcessState() would close them.
    std::vector<int> keepFds;
};

// Ends either child after a failure. The exit status of the first makes AwaitDaemon() return
// EINVAL. The caller doesn't wait for the second, so there the number in the pipe is what it gets.
// _exit() leaves out the exit handlers and stdio buffers copied from the caller.
[[noreturn]] void GiveUp(const Daemon& daemon, int error) {
    if (write(daemon.errorPipe, &error, sizeof error) != sizeof error) {
        WarnInChild("%s: Couldn't write to parent pipe: %u, original error: %u.\n", daemonize,
                    errno, error);
    }
    _exit(1);
}

void OpenNull(int standardFd, int access) {
    const int fd = open("/dev/null", access);
    // When the standard descriptor was closed, open() may return that very number, and closing it
    // would undo the work.
    if (fd >= 0 && fd != standardFd) {
        dup2(fd, standardFd);
        close(fd);
    }
}

int WritePid(const Daemon& daemon) {
    char text[32];
    const int length = Str_Snprintf(text, sizeof text, "%ld\n", static_cast<long>(getpid()));
    if (length < 0) {
        return EINVAL;
    }
    // Writing 678 over an old 12345 would otherwise leave the digit 5 on a second line.
    if (ftruncate(daemon.pidFile, 0) != 0) {
        return WarnInChild("%s: Couldn't truncate path [%s], error %d.\n", daemonize,
                           daemon.pidPath, errno);
    }
    errno = ENOSPC;  // what a partial write means
    if (write(daemon.pidFile, text, static_cast<size_t>(length)) != length) {
        return WarnInChild("%s: Couldn't write PID to path [%s], error %d.\n", daemonize,
                           daemon.pidPath, errno);
    }
    if (fsync(daemon.pidFile) != 0) {
        return WarnInChild("%s: Couldn't flush PID to path [%s], error %d.\n", daemonize,
                           daemon.pidPath, errno);
    }
    // The lock lives as long as a descriptor is open, so the program must inherit this one.
    if ((daemon.flags & HOSTINFO_DAEMONIZE_LOCK_PID_FILE) != 0) {
        fcntl(daemon.pidFile, F_SETFD, 0);
    }
    return 0;
}

[[noreturn]] void RunDaemon(const Daemon& daemon) {
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_DIRECTORY) == 0 && chdir("/") != 0) {
        GiveUp(daemon, WarnInChild("%s: Couldn't chdir to /, error %u.\n", daemonize, errno));
    }
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_SESSION) == 0) {
        OpenNull(STDIN_FILENO, O_RDONLY);
        OpenNull(STDOUT_FILENO, O_WRONLY);
        OpenNull(STDERR_FILENO, O_WRONLY);
    }
    // Written before the exec, so the file is complete when the caller learns of the success. The
    // process id stays the same through the exec.
    if (daemon.pidFile >= 0) {
        const int error = WritePid(daemon);
        if (error != 0) {
            GiveUp(daemon, error);
        }
    }
    // Returns only after a failure. A success closes the error pipe, which AwaitDaemon() waits
    // for.
    execv(daemon.localPath, daemon.localArguments);
    GiveUp(daemon, WarnInChild("%s: Couldn't exec %s, error %d.\n", daemonize, daemon.path, errno));
}

// Leaves the caller's session and lets go of the daemon, which then belongs to no one.
[[noreturn]] void RunFirstChild(const Daemon& daemon) {
    // This comes before the unblocking, so a signal let through below meets its default action and
    // not a handler of the caller. The mask outlives an exec, and the program would otherwise
    // start with the caller's.
    Hostinfo_ResetProcessState(daemon.keepFds.data(), daemon.keepFds.size());
    sigset_t all;
    sigfillset(&all);
    sigprocmask(SIG_UNBLOCK, &all, nullptr);
    if ((daemon.flags & HOSTINFO_DAEMONIZE_KEEP_SESSION) == 0 && setsid() == -1) {
        GiveUp(daemon,
               WarnInChild("%s: Couldn't create new session, error %d.\n", daemonize, errno));
    }
    // The daemon doesn't lead the new session and so can't get a controlling terminal by opening
    // one. _Fork() skips the handlers of pthread_atfork(), which may take locks.
    const pid_t child = _Fork();
    if (child == -1) {
        GiveUp(daemon,
               WarnInChild("%s: Couldn't fork second child, error %d.\n", daemonize, errno));
    }
    if (child != 0) {
        _exit(0);
    }
    RunDaemon(daemon);
}

// 0 when the program runs, else an errno value.
int AwaitDaemon(const char* path, pid_t firstChild, int errorPipe) {
    int status = 0;  // stays so when the host has the system reap its children
    while (waitpid(firstChild, &status, 0) == -1 && errno == EINTR) {
    }
    if (WIFSIGNALED(status)) {
        Warning("%s: Child %d exited with signal %d.\n", daemonize, firstChild, WTERMSIG(status));
        return EINVAL;
    }
    if (WEXITSTATUS(status) != 0) {
        Warning("%s: Child %d exited with error %d.\n", daemonize, firstChild, WEXITSTATUS(status));
        return EINVAL;
    }
    int error = EINVAL;
    ssize_t size;
    // Blocks until the daemon writes an errno value or its write end closes. The latter gives 0
    // bytes and is taken for a successful exec.
    do {
        size = read(errorPipe, &error, sizeof error);
    } while (size == -1 && errno == EINTR);
    if (size <= 0) {
        return 0;
    }
    Warning("%s: Child could not exec %s, read %d, error %u.\n", daemonize, path,
            static_cast<int>(size), error);
    return error;
}

int StartDaemon(const char* path, char* const* arguments, uint32_t flags, const char* pidPath,
                int pidFile, std::vector<int> keepFds) {
    int ends[2] = {-1, -1};
    const int piped = pipe2(ends, O_CLOEXEC);
    const Descriptor readEnd(ends[0]);
    // Only the write end has to be moved, as the children never use the read end.
    Descriptor writeEnd = AboveStandard(ends[1]);
    if (piped != 0 || writeEnd.get() < 0) {
        const int error = errno;
        Warning("%s: Couldn't create pipe, error %u.\n", daemonize, error);
        return error;
    }
    keepFds.push_back(writeEnd.get());
    if (pidFile >= 0) {
        keepFds.push_back(pidFile);
    }
    const Daemon daemon = {
        path,           pidPath,           flags, LocalText(path), LocalList(arguments), pidFile,
        writeEnd.get(), std::move(keepFds)};
    if (daemon.localPath.error() != 0) {
        Warning("%s: Couldn't convert path [%s] to default encoding.\n", daemonize, path);
        return EINVAL;
    }
    if (daemon.localArguments.error() != 0) {
        Warning("%s: Couldn't convert arguments to default encoding.\n", daemonize);
        return EINVAL;
    }

    const pid_t child = fork();
    if (child == 0) {
        RunFirstChild(daemon);
    }
    if (child == -1) {
        const int error = errno;
        Warning("%s: Couldn't fork first child, error %u.\n", daemonize, error);
        return error;
    }
    // If the caller kept its own write end, read() would never see the end of the pipe.
    writeEnd.close();
    return AwaitDaemon(path, child, readEnd.get());
}

}  // namespace

bool Hostinfo_Daemonize(const char* path, char* const* arguments, uint32_t flags,
                        const char* pidPath, const int* keepFds, size_t numKeepFds) {
    Descriptor pidFile;
    if (pidPath != nullptr) {
        // Opened without O_TRUNC, since the file may hold the id of a running daemon and the lock
        // isn't tested yet. WritePid() empties it later.
        pidFile = AboveStandard(Posix_Open(pidPath, O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
        if (pidFile.get() < 0) {
            const int error = errno;
            Warning("%s: Couldn't open PID path [%s], error %u.\n", daemonize, pidPath, error);
            errno = error;
            return false;
        }
        // Fails at once instead of waiting, and leaves the file to the daemon that holds it. The
        // lock belongs to the open file, which the children share through fork(), so it outlasts
        // the closing of pidFile here.
        if ((flags & HOSTINFO_DAEMONIZE_LOCK_PID_FILE) != 0 &&
            flock(pidFile.get(), LOCK_EX | LOCK_NB) != 0) {
            const int error = errno;
            Warning("%s: Lock held on PID path [%s], error %u, not daemonizing.\n", daemonize,
                    pidPath, error);
            errno = error;
            return false;
        }
    }

    const int error = StartDaemon(path, arguments, flags, pidPath, pidFile.get(),
                                  std::vector<int>(keepFds, keepFds + numKeepFds));
    if (error != 0) {
        if (pidPath != nullptr && Posix_Unlink(pidPath) != 0) {
            Warning("%s: Unable to unlink %s: %u\n", daemonize, pidPath, errno);
        }
        // Set last, since the unlink and the warning may change errno.
        errno = error;
        return false;
    }
    if ((flags & HOSTINFO_DAEMONIZE_EXIT) != 0) {
        exit(0);
    }
    return true;
}

int Hostinfo_Execute(const char* path, char* const* arguments, bool wait, const int* keepFds,
                     size_t numKeepFds) {
    if (path == nullptr) {
        return 1;
    }
    const LocalText localPath(path);
    const LocalList localArguments(arguments);
    if (localPath.error() != 0 || localArguments.error() != 0) {
        errno = ERANGE;
        return -1;
    }
    const pid_t child = fork();
    if (child == 0) {
        Hostinfo_ResetProcessState(keepFds, numKeepFds);
        execvp(localPath, localArguments);
        // Shells use 127 for a command that wasn't found. A waiting caller gets it as the wait
        // status 127 * 256 = 32512.
        _exit(127);
    }
    if (child == -1) {
        return -1;
    }
    int status = 0;
    while (wait && waitpid(child, &status, 0) == -1) {
        if (errno != EINTR) {
            // ECHILD comes when the host has the system reap its children. How the program ended
            // is then unknown, and the result is 0.
            return errno == ECHILD ? 0 : -1;
        }
    }
    return status;
}

int Hostinfo_ResetProcessState(const int* keepFds, size_t numKeepFds) {
    const itimerval off = {};
    // Interval timers survive an exec, and the default action of their signals would end the
    // program.
    for (const auto timer : {ITIMER_REAL, ITIMER_VIRTUAL, ITIMER_PROF}) {
        setitimer(timer, &off, nullptr);
    }

    struct sigaction standard = {};
    standard.sa_handler = SIG_DFL;
    standard.sa_flags = SA_RESTART;
    sigfillset(&standard.sa_mask);
    // An exec resets handlers but leaves ignored signals ignored, so each one is set here. SIGKILL
    // and SIGSTOP can't be changed, and that failure doesn't matter.
    for (int signal = 1; signal <= NSIG; signal++) {
        sigaction(signal, &standard, nullptr);
    }

    // The second way goes over all open descriptors, however far the first one came.
    if (!CloseGaps(keepFds, numKeepFds)) {
        CloseListed(keepFds, numKeepFds);
    }

    rlimit limit;
    if (getrlimit(RLIMIT_AS, &limit) != 0) {
        return -1;
    }
    // The soft limit may be raised up to the hard one without privileges.
    limit.rlim_cur = limit.rlim_max;
    return setrlimit(RLIMIT_AS, &limit);
}
