// The files of the catalog, on a datastore that several hosts share.
//
// Failures that come from sharing have codes of their own, so that callers can tell which to try
// again: Busy, Indecisive, Locked, Exists and NotFound. Every failure leaves the thread's pending
// error set.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "catalog/iObj.h"
#include "io/fileIO.h"

namespace HrbLib {

// An open file, closed with its last owner. Any thread may use it.
class FSFile {
public:
    // Takes the open file over.
    explicit FSFile(const FileIODescriptor& file) : mFile(file) {}
    ~FSFile();
    FSFile(const FSFile&) = delete;
    FSFile& operator=(const FSFile&) = delete;

    // All bytes, or a failure.
    ECode Read(uint64_t offset, uint64_t size, void* buffer) const;
    ECode Write(uint64_t offset, uint64_t size, const void* data);
    ECode Append(uint64_t size, const void* data);
    ECode Truncate(uint64_t size);
    ECode Size(uint64_t& size) const;
    ECode Flush();  // returns when all is on stable storage
    ECode Close();

    std::string Path() const {
        return mFile.path;
    }

private:
    std::mutex mAppendMutex;
    FileIODescriptor mFile;
};

// Without state. Tests put failures in its place.
class FS {
public:
    enum EPathType {
        kNameOnly = 0,
        kFullPath = 1,
    };

    virtual ~FS() = default;

    virtual ECode EnsureDirectory(const std::string& directory);
    // An empty file, also when there was one with contents.
    virtual ECode Create(const std::string& path);
    virtual ECode Rename(const std::string& source, const std::string& target);
    ECode RenameIfExists(const std::string& source, const std::string& target);
    // A missing file is a success.
    virtual ECode Remove(const std::string& path);
    // The file must exist. `access` are bits of FileIO.
    virtual ECode Open(const std::string& path, uint32_t access, std::shared_ptr<FSFile>& file);
    // The file must not exist. `access` is added to writing.
    virtual ECode CreateForWrite(const std::string& path, uint32_t access,
                                 std::shared_ptr<FSFile>& file);
    // The new file is named by the prefix and a number.
    virtual ECode CreateUniqueFileForWriteWithSize(const std::string& directory,
                                                   const std::string& prefix, uint64_t size,
                                                   std::shared_ptr<FSFile>& file);
    // The entries that begin with the prefix. A missing folder has none.
    virtual ECode List(EPathType type, const std::string& directory, const std::string& prefix,
                       std::vector<std::string>& entries);
};

// A folder as the place of a catalog.
class FSObj : public IObj {
public:
    explicit FSObj(const std::string& root) : mRoot(root) {}

    bool SupportsLocks() const override;
    std::string GetRootDirectory() const override {
        return mRoot;
    }
    ECode Ensure() override;
    ECode Clear() override;
    ECode Erase() override;
    bool Exists() override;

private:
    const std::string mRoot;
    FS mFs;
};

// Sleeps for a random time up to this many milliseconds, and at least one.
void PauseUpTo(uint32_t maximumMs);

}  // namespace HrbLib
