// A new folder for one test, removed with all that is in it.
#pragma once

#include <filesystem>
#include <string>

class TempDir {
public:
    TempDir();
    ~TempDir();
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    const std::string& path() const {
        return mPath;
    }
    std::string operator/(const std::string& name) const {
        return mPath + "/" + name;
    }

private:
    std::string mPath;
};

// The whole contents of a file; an empty text when it can't be read.
std::string ReadFile(const std::string& path);
void WriteFile(const std::string& path, const std::string& contents);
