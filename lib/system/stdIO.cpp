#include "system/stdIO.h"

#include <errno.h>

#include "base/dynBuf.h"

namespace {

// The stream, locked once for a whole line instead of for each byte.
class LockedStream {
public:
    explicit LockedStream(FILE* stream) : mStream(stream) {
        flockfile(stream);
    }
    ~LockedStream() {
        funlockfile(mStream);
    }
    LockedStream(const LockedStream&) = delete;
    LockedStream& operator=(const LockedStream&) = delete;

private:
    FILE* mStream;
};

enum class Stopped { AtRoom, AtLineEnd, AtFileEnd, ByError };

// Takes a "\n" that belongs to the "\r" just read.
bool FinishLineEnd(FILE* stream) {
    const int next = getc_unlocked(stream);
    const bool done = next == '\n' || next == EOF || ungetc(next, stream) != EOF;
    clearerr(stream);
    return done;
}

Stopped FillRoom(FILE* stream, DynBuf* line) {
    errno = 0;
    while (line->size < line->allocated) {
        const int byte = getc_unlocked(stream);
        if (byte == '\n') {
            return Stopped::AtLineEnd;
        }
        if (byte == '\r') {
            return FinishLineEnd(stream) ? Stopped::AtLineEnd : Stopped::ByError;
        }
        if (byte == EOF) {
            return errno == 0 ? Stopped::AtFileEnd : Stopped::ByError;
        }
        line->data[line->size++] = static_cast<char>(byte);
    }
    return Stopped::AtRoom;
}

StdIOStatus ReadLine(FILE* stream, DynBuf* line, size_t maximum) {
    const LockedStream locked(stream);
    Stopped stopped;
    do {
        if (!DynBuf_Enlarge(line, 0)) {
            errno = ENOMEM;
            return StdIO_Error;
        }
        stopped = FillRoom(stream, line);
        if (stopped == Stopped::ByError) {
            return StdIO_Error;
        }
        if (maximum != 0 && line->size >= maximum) {
            errno = E2BIG;
            return StdIO_Error;
        }
    } while (stopped == Stopped::AtRoom);
    return stopped == Stopped::AtFileEnd && line->size == 0 ? StdIO_EOF : StdIO_Success;
}

}  // namespace

StdIOStatus StdIO_ReadNextLine(FILE* stream, char** line, size_t maximum, size_t* length) {
    DynBuf buffer;
    DynBuf_Init(&buffer);
    *line = nullptr;
    const StdIOStatus status = ReadLine(stream, &buffer, maximum);
    if (status != StdIO_Success) {
        DynBuf_Destroy(&buffer);
        return status;
    }
    if (length != nullptr) {
        *length = buffer.size;
    }
    *line = DynBuf_DetachString(&buffer);
    return status;
}
