// The member files in a lock folder: their names, and the record of 512 bytes that each one holds.
#include <errno.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/str.h"
#include "io/fileIO.h"
#include "io/fileInt.h"
#include "io/fileLockInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

constexpr size_t recordSize = 512;
// Machine, process, number, type and start time. With the upper limit of 16 that leaves room for
// 11 pairs.
constexpr size_t leastTokens = 5;
constexpr size_t mostTokens = 16;

using Record = std::array<char, recordSize>;
using Tokens = std::vector<std::string_view>;

// The tokens are views into the text, which has to outlive them. Several spaces in a row give no
// empty tokens.
Tokens Split(std::string_view text) {
    Tokens tokens;
    while (!text.empty()) {
        const std::string_view token = text.substr(0, text.find(' '));
        if (!token.empty()) {
            tokens.push_back(token);
        }
        // Skips the space too, except after the last token, which has none: for "ab" that is
        // min(3, 2) = 2.
        text.remove_prefix(std::min(token.size() + 1, text.size()));
    }
    return tokens;
}

// Takes the pairs "key=value" that follow the five words. Only "lc" means something so far.
bool TakePairs(const Tokens& tokens, FileLockValues* values) {
    for (size_t i = leastTokens; i < tokens.size(); i++) {
        const size_t equals = tokens[i].find('=');
        // Rejects a missing key, a missing "=" (npos is larger than any size) and a missing value:
        // in "lc=" the sign is at 2, and 2 >= 3 - 1. Tokens are not empty, so the subtraction
        // can't wrap. Pairs with other keys pass unread.
        if (equals == 0 || equals >= tokens[i].size() - 1) {
            return false;
        }
        if (tokens[i].substr(0, equals) == "lc") {
            values->locationChecksum = tokens[i].substr(equals + 1);
        }
    }
    return true;
}

// Machine, process, number, type, start time and pairs.
bool Parse(const Tokens& tokens, FileLockValues* values) {
    if (tokens.size() < leastTokens || tokens.size() > mostTokens || !TakePairs(tokens, values)) {
        return false;
    }
    const std::string_view number = tokens[2];
    const std::string_view type = tokens[3];
    // A number that doesn't begin with a digit or doesn't fit 32 bits makes the whole member
    // invalid.
    if (std::from_chars(number.data(), number.data() + number.size(), values->number).ec !=
            std::errc() ||
        (type != "S" && type != "X")) {
        return false;
    }
    values->machineID = tokens[0];
    values->executionID = tokens[1];
    values->exclusive = type == "X";
    // Older members have the bare process id there, and its start time apart.
    if (tokens.size() == leastTokens + 1 &&
        tokens[1].find_first_of("-()") == std::string_view::npos) {
        // The process "1234" with the start time "5678" becomes "1234-5678", the form that carries
        // both in one word.
        values->executionID.append("-").append(tokens[4]);
    }
    return true;
}

void LogTokens(const std::string& path, const Tokens& tokens) {
    Warning("FILE: %s '%s' contents are:\n", "FileLockMemberValues", path.c_str());
    for (size_t i = 0; i < tokens.size(); i++) {
        // A view doesn't end in a zero byte, which "%s" needs, hence the copy.
        Warning("FILE: %s %s argv[%zu]: '%s'\n", "FileLockMemberValues", path.c_str(), i,
                std::string(tokens[i]).c_str());
    }
}

int RemoveProblematic(const std::string& path) {
    Warning("FILE: %s removing problematic lock file '%s'\n", "FileLockMemberValues", path.c_str());
    const int error = FileLockRemoveEntry(path);
    // ENOENT lets callers pass over the member as if it had left. If it can't be removed they get
    // the real error, and don't go on as if it were gone.
    return error == 0 ? ENOENT : error;
}

int Failure(const char* step, const std::string& path, int error) {
    // Members come and go while others read the folder, so a missing one is ordinary and isn't
    // logged.
    if (error != ENOENT) {
        Warning("FILE: %s %s failure on '%s': %s\n", "FileLockMemberValues", step, path.c_str(),
                Err_Errno2String(error));
    }
    return error;
}

int ReadRecord(const std::string& path, Record* record) {
    FileIODescriptor file;
    // Nobody answers for what else may meanwhile have taken the name: never wait for a pipe.
    constexpr uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_NONBLOCK;
    if (FileIO_Create(&file, path.c_str(), access, FILEIO_OPEN, 0444) != FILEIO_SUCCESS) {
        return Failure("open", path, errno);
    }
    size_t length;
    const FileIOResult result = FileIO_Read(&file, record->data(), record->size(), &length);
    // Saved before the close, which may change errno. The end of the file means that it got
    // shorter after its size was checked; that result is given EIO here instead of relying on
    // errno.
    const int error = result == FILEIO_END_OF_FILE ? EIO : errno;
    FileIO_Close(&file);
    return result == FILEIO_SUCCESS ? 0 : Failure("read", path, error);
}

}  // namespace

bool FileLockValidName(const char* name) {
    const std::string_view text = name;
    constexpr size_t digits = 5;
    // The size of the suffix includes its zero byte, so the length is 1 + 5 + 5 - 1 = 10, as in
    // "M12345.lck". Being tested first, it also keeps text[0] from being read in an empty name.
    return text.size() == 1 + digits + sizeof fileLockSuffix - 1 &&
           std::string_view("MDE").find(text[0]) != std::string_view::npos &&
           text.substr(1, digits).find_first_not_of("0123456789") == std::string_view::npos &&
           text.ends_with(fileLockSuffix);
}

int FileLockMemberValues(const std::string& lockFolder, const char* name, FileLockValues* values) {
    const std::string path = lockFolder + "/" + name;
    FileAttributeData attributes;
    int error = FileAttributes(path.c_str(), &attributes);
    if (error != 0) {
        return Failure("file size", path, error);
    }
    // Checked before the open, so that folders, pipes and files of another size are sorted out by
    // their attributes alone.
    if (attributes.type != FileType::Regular || attributes.size != recordSize) {
        Warning("FILE: %s file '%s': size %lu, required size %zd\n", "FileLockMemberValues",
                path.c_str(), attributes.size, recordSize);
        return RemoveProblematic(path);
    }
    Record record;
    error = ReadRecord(path, &record);
    if (error != 0) {
        return error;
    }
    *values = {.memberName = name};
    // Split takes the record as a text up to its first zero byte. Without one at the end it could
    // read past the array.
    if (record.back() != '\0') {
        return RemoveProblematic(path);
    }
    // These views point into the local record; Parse copies what it keeps into the values.
    const Tokens tokens = Split(record.data());
    if (!Parse(tokens, values)) {
        // Logged first, because the removal destroys the only copy of the contents.
        LogTokens(path, tokens);
        return RemoveProblematic(path);
    }
    return 0;
}

int FileLockWriteMember(const std::string& path, const FileLockValues& values) {
    // The process's start time stands between the "-" and the command.
    const size_t start = values.executionID.find('-') + 1;
    // For "1234-5678(x)" the start is 5 and the end 9, which gives "5678". Without a "-" the start
    // wraps round to 0; without a character after the digits, substr stops at the end of the text.
    const size_t end = values.executionID.find_first_not_of("0123456789", start);
    const std::string startTime = values.executionID.substr(start, end - start);
    // The zeros behind the text pad the record to its full size and supply the last byte that the
    // reader insists on.
    Record record = {};
    // The order is the one that Parse expects. A space inside one of the first words would shift
    // those after it, and an empty checksum would leave "lc=", which TakePairs rejects, so that
    // the next reader removes the member.
    Str_Sprintf(record.data(), record.size(), "%s %s %u %s %s lc=%s", values.machineID.c_str(),
                values.executionID.c_str(), values.number, values.exclusive ? "X" : "S",
                startTime.c_str(), values.locationChecksum.c_str());

    FileIODescriptor file;
    constexpr uint32_t access = FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_NOFOLLOW;
    // Fails when the name exists, so it can't overwrite a file that is already there.
    // Entries::Join passes the name with 'E' and renames it after a success: under 'M' others find
    // only a complete record.
    if (FileIO_Create(&file, path.c_str(), access, FILEIO_OPEN_CREATE_NEW, 0644) !=
        FILEIO_SUCCESS) {
        return errno;
    }
    const char* step = "write";
    int error =
        FileIO_Write(&file, record.data(), record.size(), nullptr) == FILEIO_SUCCESS ? 0 : errno;
    // Closes in any case, but an earlier write error takes precedence. Some file systems report a
    // failed write only here, so the result counts. The file stays after a failure, and the caller
    // has to remove it.
    if (FileIO_Close(&file) != FILEIO_SUCCESS && error == 0) {
        step = "close";
        error = errno;
    }
    if (error != 0) {
        Warning("FILE: %s %s of '%s' failed: %s\n", "FileLockCreateMemberFile", step, path.c_str(),
                Err_Errno2String(error));
    }
    return error;
}

int FileLockRemoveEntry(const std::string& path) {
    int error = FileDeletion(path.c_str(), false);
    // Markers are folders, which the deletion refuses with EISDIR. A folder that still has entries
    // stays, and its error is returned.
    if (error == EISDIR) {
        error = FileRemoveDirectory(path.c_str());
    }
    if (error == 0 || error == ENOENT) {
        return 0;
    }
    Warning("FILE: %s of '%s' failed: %s\n", "FileLockRemoveLockingFile", path.c_str(),
            Err_Errno2String(error));
    return error;
}
