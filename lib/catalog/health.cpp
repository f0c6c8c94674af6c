/*
 * Keeps a health line at the top of a text file by reading and rewriting the whole file. The
 * writer puts date, clock, host, name and status, separated by spaces, in the order in which the
 * reader takes them, so the two have to change together.
 */
#include <cstdio>
#include <memory>
#include <sstream>

#include "catalog/healthInt.h"
#include "catalog/loggerInt.h"
#include "system/posix.h"

namespace HrbLib {

namespace {

using Stream = std::unique_ptr<FILE, int (*)(FILE*)>;

// A file that can't be opened reads as empty text, so callers treat it like a file without lines.
std::string ReadText(const std::string& path) {
    const Stream file(Posix_Fopen(path.c_str(), "re"), fclose);
    std::string text;
    for (int c; file != nullptr && (c = getc(file.get())) != EOF;) {
        text += static_cast<char>(c);
    }
    return text;
}

}  // namespace

Health::Health(const std::string& directory, const std::string& fileName)
    : mPath(directory + "/" + fileName), mHostName(HostNameText()) {}

bool Health::GetHealthStatus(std::string& time, std::string& host, std::string& name,
                             std::string& status, std::string& reason) const {
    std::istringstream file(ReadText(mPath));
    std::string line;
    std::string clock;
    std::getline(file, line);
    std::istringstream words(line);
    reason.clear();
    // A line with fewer than five words fails here, and the first arguments may already be
    // overwritten by then.
    if (!(words >> time >> clock >> host >> name >> status)) {
        return false;
    }
    if (status == "unhealthy") {
        words >> reason;
    }
    time += " " + clock;
    return true;
}

void Health::SetHealthStatus(const std::string& name, const std::string& status,
                             const std::string& reason) {
    std::ostringstream text;
    text << LocalTimeText() << ' ' << mHostName << ' ' << name << ' ' << status
         << (status == "unhealthy" ? " " + reason : "") << '\n';
    // This has to come before the file is opened with "we", which empties it. The first getline
    // drops the line that is being replaced.
    std::istringstream old(ReadText(mPath));
    std::string line;
    std::getline(old, line);
    while (std::getline(old, line)) {
        text << line << '\n';
    }
    if (const Stream file{Posix_Fopen(mPath.c_str(), "we"), fclose}) {
        fputs(text.str().c_str(), file.get());
    }
}

}  // namespace HrbLib
