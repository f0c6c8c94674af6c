// What this process writes to the files of a folder, in order, to see what a power failure would
// have left of it.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <vector>

// Records while it lives and no later one does. Files are told apart by their names in the folder;
// folders in it, such as those of locks, are left out.
class StorageLog {
public:
    explicit StorageLog(const std::string& folder);
    ~StorageLog();
    StorageLog(const StorageLog&) = delete;
    StorageLog& operator=(const StorageLog&) = delete;

    size_t Count();  // of the events so far

    // Puts into another, empty folder what may be on storage when the power fails after so many
    // events. What a file was synced with is there. Of the rest every sector is there as it was at
    // some time since; a file only grows over data that is there, as file systems with a journal
    // have it. Renames and removals last in their order.
    void Restore(size_t events, std::mt19937_64& random, const std::string& folder);

    // For the functions that are watched.
    enum Kind { WRITE, RESIZE, SYNC, RENAME, REMOVE, LINK };
    void Add(Kind kind, int descriptor, uint64_t offset, std::string data);
    void AddName(Kind kind, const char* path, const char* newPath);
    std::mutex lock;

private:
    struct Event {
        Kind kind;
        int file;
        uint64_t offset;  // or the new size
        std::string data;
        std::string name;
        std::string newName;
    };
    struct File {
        std::string name;
        std::string data;  // as the recording found it
    };

    std::string NameOf(const std::string& path) const;
    std::string Contents(int file, size_t events, std::mt19937_64& random) const;

    StorageLog* mOuter;
    std::string mFolder;
    std::vector<File> mFiles;
    std::map<ino_t, int> mByInode;
    std::vector<Event> mEvents;
};
