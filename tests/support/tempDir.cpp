/*
 * Makes a uniquely named folder under the system's temporary directory, deletes it with its
 * object, and reads and writes whole files as bytes.
 */
#include "support/tempDir.h"

#include <stdlib.h>

#include <fstream>
#include <sstream>
#include <stdexcept>

TempDir::TempDir() : mPath((std::filesystem::temp_directory_path() / "quellixer-XXXXXX").string()) {
    if (mkdtemp(mPath.data()) == nullptr) {
        throw std::runtime_error("no temporary folder at " + mPath);
    }
}

TempDir::~TempDir() {
    // Errors are dropped, since an exception leaving a destructor would end the process.
    std::error_code ignored;
    std::filesystem::remove_all(mPath, ignored);
}

std::string ReadFile(const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    std::ostringstream contents;
    contents << stream.rdbuf();
    return contents.str();
}

void WriteFile(const std::string& path, const std::string& contents) {
    std::ofstream stream(path, std::ios::binary | std::ios::trunc);
    stream.write(contents.data(), static_cast<std::streamsize>(contents.size()));
    // Flushing here brings out write errors that the stream's destructor would swallow.
    if (!stream.flush()) {
        throw std::runtime_error("can't write " + path);
    }
}
