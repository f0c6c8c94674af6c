#include "system/posix.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/statfs.h>
#include <sys/time.h>
#include <unistd.h>
#include <utime.h>

#include <cstdarg>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/str.h"
#include "system/posixInt.h"

char* TextFromSystem(const char* text) {
    const int kept = errno;
    const bool valid = Unicode_IsBufferValid(text, -1, STRING_ENCODING_DEFAULT);
    char* converted = valid ? Unicode_AllocWithLength(text, -1, STRING_ENCODING_DEFAULT) : nullptr;
    errno = valid ? kept : ENOMEM;
    return converted;
}

// --- Files

int Posix_Open(const char* path, int flags, ...) {
    mode_t mode = 0;
    if ((flags & O_CREAT) != 0) {
        va_list rest;
        va_start(rest, flags);
        mode = va_arg(rest, mode_t);
        va_end(rest);
    }
    return CallSystem(open, LocalText(path), flags, mode);
}

int Posix_Creat(const char* path, mode_t mode) {
    return Posix_Open(path, O_WRONLY | O_CREAT | O_TRUNC, mode);
}

FILE* Posix_Fopen(const char* path, const char* mode) {
    return CallSystem(fopen, LocalText(path), mode);
}

FILE* Posix_Freopen(const char* path, const char* mode, FILE* stream) {
    return CallSystem(freopen, LocalText(path), mode, stream);
}

int Posix_Stat(const char* path, struct stat* status) {
    return CallSystem(stat, LocalText(path), status);
}

int Posix_Lstat(const char* path, struct stat* status) {
    return CallSystem(lstat, LocalText(path), status);
}

int Posix_Statfs(const char* path, struct statfs* status) {
    return CallSystem(statfs, LocalText(path), status);
}

int Posix_Chmod(const char* path, mode_t mode) {
    return CallSystem(chmod, LocalText(path), mode);
}

int Posix_Chown(const char* path, uid_t owner, gid_t group) {
    return CallSystem(chown, LocalText(path), owner, group);
}

int Posix_Lchown(const char* path, uid_t owner, gid_t group) {
    return CallSystem(lchown, LocalText(path), owner, group);
}

int Posix_Rename(const char* from, const char* to) {
    return CallSystem(rename, LocalText(from), LocalText(to));
}

int Posix_Link(const char* from, const char* to) {
    return CallSystem(link, LocalText(from), LocalText(to));
}

int Posix_Symlink(const char* target, const char* path) {
    return CallSystem(symlink, LocalText(target), LocalText(path));
}

int Posix_Unlink(const char* path) {
    return CallSystem(unlink, LocalText(path));
}

int Posix_Rmdir(const char* path) {
    return CallSystem(rmdir, LocalText(path));
}

int Posix_Mkdir(const char* path, mode_t mode) {
    return CallSystem(mkdir, LocalText(path), mode);
}

int Posix_Chdir(const char* path) {
    return CallSystem(chdir, LocalText(path));
}

int Posix_Mknod(const char* path, mode_t mode, dev_t device) {
    return CallSystem(mknod, LocalText(path), mode, device);
}

int Posix_Mkfifo(const char* path, mode_t mode) {
    return CallSystem(mkfifo, LocalText(path), mode);
}

int Posix_Truncate(const char* path, off_t length) {
    return CallSystem(truncate, LocalText(path), length);
}

int Posix_Utime(const char* path, const struct utimbuf* times) {
    return CallSystem(utime, LocalText(path), times);
}

int Posix_Utimes(const char* path, const struct timeval* times) {
    return CallSystem(utimes, LocalText(path), times);
}

int Posix_Access(const char* path, int mode) {
    const LocalText local(path);
    int result;
    do {
        result = CallSystem(access, local, mode);
    } while (result == -1 && errno == EINTR);
    return result;
}

int Posix_EuidAccess(const char* path, int mode) {
    return CallSystem(euidaccess, LocalText(path), mode);
}

long Posix_Pathconf(const char* path, int name) {
    return CallSystem(pathconf, LocalText::Needed(path), name);
}

DIR* Posix_OpenDir(const char* path) {
    return CallSystem(opendir, LocalText::Needed(path));
}

char* Posix_RealPath(const char* path) {
    const Owned<char> resolved(CallSystem(realpath, LocalText(path), nullptr));
    return TextFromSystem(resolved.get());
}

char* Posix_ReadLink(const char* path) {
    const LocalText local = LocalText::Needed(path);
    std::string target;
    // A target that fills all the room may have been cut.
    for (size_t room = 2048;; room += 1024) {
        target.resize(room);
        const ssize_t length = CallSystem(readlink, local, target.data(), room);
        if (length < 0) {
            return nullptr;
        }
        if (static_cast<size_t>(length) < room) {
            target.resize(static_cast<size_t>(length));
            return TextFromSystem(target.c_str());
        }
    }
}

char* Posix_MkTemp(const char* pathTemplate) {
    const LocalText path = LocalText::Needed(pathTemplate);
    const int file = CallSystem([](char* text) { return mkostemp(text, O_CLOEXEC); }, path);
    if (file < 0) {
        return nullptr;
    }
    close(file);
    unlink(path);
    return TextFromSystem(path);
}

// --- Processes, libraries and output

FILE* Posix_Popen(const char* command, const char* mode) {
    return CallSystem(popen, LocalText(command), mode);
}

int Posix_System(const char* command) {
    return CallSystem(system, LocalText(command));
}

void* Posix_Dlopen(const char* path, int flags) {
    return CallSystem(dlopen, LocalText(path), flags);
}

namespace {

std::vector<char*> ArgumentList(const char* first, va_list rest) {
    std::vector<char*> arguments;
    for (const char* next = first; next != nullptr; next = va_arg(rest, const char*)) {
        arguments.push_back(const_cast<char*>(next));
    }
    arguments.push_back(nullptr);
    return arguments;
}

int Print(FILE* stream, const char* format, va_list arguments) {
    const Owned<char> text(Str_Vasprintf(nullptr, format, arguments));
    const auto write = [stream](const char* local) { return fprintf(stream, "%s", local); };
    return text == nullptr ? -1 : CallSystem(write, LocalText(text.get()));
}

}  // namespace

int Posix_Execl(const char* path, const char* arg0, ...) {
    va_list rest;
    va_start(rest, arg0);
    const std::vector<char*> arguments = ArgumentList(arg0, rest);
    va_end(rest);
    return Posix_Execv(path, arguments.data());
}

int Posix_Execlp(const char* path, const char* arg0, ...) {
    va_list rest;
    va_start(rest, arg0);
    const std::vector<char*> arguments = ArgumentList(arg0, rest);
    va_end(rest);
    return Posix_Execvp(path, arguments.data());
}

int Posix_Execv(const char* path, char* const* arguments) {
    return CallSystem(execv, LocalText(path), LocalList(arguments));
}

int Posix_Execvp(const char* path, char* const* arguments) {
    return CallSystem(execvp, LocalText::Needed(path), LocalList(arguments));
}

int Posix_Execve(const char* path, char* const* arguments, char* const* environment) {
    return CallSystem(execve, LocalText(path), LocalList(arguments), LocalList(environment));
}

void Posix_Perror(const char* prefix) {
    perror(LocalText(prefix));
}

int Posix_Printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int result = Print(stdout, format, arguments);
    va_end(arguments);
    return result;
}

int Posix_Fprintf(FILE* stream, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int result = Print(stream, format, arguments);
    va_end(arguments);
    return result;
}

// --- Environment

namespace {

// What callers were given for a variable: the last value, and the one before, which they may still
// be reading.
struct Variable {
    Owned<char> current;
    Owned<char> previous;
};

struct Environment {
    std::mutex lock;
    std::unordered_map<std::string, Variable> variables;
};

}  // namespace

char* Posix_Getenv(const char* name) {
    Owned<char> value(TextFromSystem(CallSystem(getenv, LocalText::Needed(name))));
    if (value == nullptr) {
        return nullptr;
    }
    static Environment& environment = *new Environment;  // outlives every caller
    const std::lock_guard guard(environment.lock);
    Variable& variable = environment.variables[name];
    if (variable.current == nullptr || strcmp(variable.current.get(), value.get()) != 0) {
        variable.previous = std::exchange(variable.current, std::move(value));
    }
    return variable.current.get();
}

int Posix_Setenv(const char* name, const char* value, int overwrite) {
    return CallSystem(setenv, LocalText(name), LocalText::Needed(value), overwrite);
}

int Posix_Unsetenv(const char* name) {
    return CallSystem(unsetenv, LocalText(name));
}

int Posix_Putenv(char* assignment) {
    return putenv(assignment);
}
