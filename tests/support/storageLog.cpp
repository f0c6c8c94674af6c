/*
 * Records what the process does to the files of one folder, and builds from the record what a
 * crash could have left of them. The functions in the extern "C" block replace the system's; they
 * go through Watch, which makes the call and notes it in the log in use, under that log's lock.
 * Restore then replays the first events into another folder: Contents makes up each file, choosing
 * at random how much was written back since its last sync.
 */
#include "support/storageLog.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>

#include "support/tempDir.h"

namespace {

constexpr uint64_t sectorSize = 512;

std::atomic<StorageLog*> current;

template <typename Function>
Function Next(const char* name) {
    // RTLD_NEXT finds the system's function; the plain name would lead back to the one defined
    // here.
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

// Performs a call and records it if it worked, both before any other.
template <typename Call, typename Record>
auto Watch(Call call, Record record) {
    StorageLog* log = current;
    if (log == nullptr) {
        return call();
    }
    // Held over call and record, so that the events stand in the order in which they took effect.
    const std::lock_guard lock(log->lock);
    const auto result = call();
    if (result >= 0) {
        record(log, result);
    }
    return result;
}

}  // namespace

// These stand in for the system's own functions, also for the library.
extern "C" {

ssize_t pwrite(int descriptor, const void* data, size_t size, off_t offset) {
    static const auto next = Next<decltype(&pwrite)>("pwrite");
    return Watch([=] { return next(descriptor, data, size, offset); },
                 [=](StorageLog* log, ssize_t written) {
                     log->Add(StorageLog::WRITE, descriptor, offset,
                              {static_cast<const char*>(data), static_cast<size_t>(written)});
                 });
}

ssize_t pwritev(int descriptor, const struct iovec* entries, int count, off_t offset) {
    static const auto next = Next<decltype(&pwritev)>("pwritev");
    return Watch([=] { return next(descriptor, entries, count, offset); },
                 [=](StorageLog* log, ssize_t written) {
                     // The pieces are joined and then cut to what was written: of 512 and 1024
                     // bytes with a result of 600, the first 600 remain.
                     std::string data;
                     for (int i = 0; i < count; i++) {
                         data.append(static_cast<const char*>(entries[i].iov_base),
                                     entries[i].iov_len);
                     }
                     data.resize(written);
                     log->Add(StorageLog::WRITE, descriptor, offset, std::move(data));
                 });
}

int ftruncate(int descriptor, off_t size) noexcept {
    static const auto next = Next<decltype(&ftruncate)>("ftruncate");
    return Watch([=] { return next(descriptor, size); },
                 [=](StorageLog* log, int) { log->Add(StorageLog::RESIZE, descriptor, size, {}); });
}

int fallocate(int descriptor, int mode, off_t offset, off_t size) {
    static const auto next = Next<decltype(&fallocate)>("fallocate");
    return Watch([=] { return next(descriptor, mode, offset, size); },
                 [=](StorageLog* log, int) {
                     struct stat status = {};
                     fstat(descriptor, &status);
                     log->Add(StorageLog::RESIZE, descriptor, status.st_size, {});
                 });
}

int fsync(int descriptor) {
    static const auto next = Next<decltype(&fsync)>("fsync");
    // While a log is in use nothing is synced, only noted: Restore works from the events and not
    // from the disk.
    return Watch([=] { return current == nullptr ? next(descriptor) : 0; },
                 [=](StorageLog* log, int) { log->Add(StorageLog::SYNC, descriptor, 0, {}); });
}

int rename(const char* from, const char* to) noexcept {
    static const auto next = Next<decltype(&rename)>("rename");
    return Watch([=] { return next(from, to); },
                 [=](StorageLog* log, int) { log->AddName(StorageLog::RENAME, from, to); });
}

int link(const char* from, const char* to) noexcept {
    static const auto next = Next<decltype(&link)>("link");
    return Watch([=] { return next(from, to); },
                 [=](StorageLog* log, int) { log->AddName(StorageLog::LINK, from, to); });
}

int unlink(const char* path) noexcept {
    static const auto next = Next<decltype(&unlink)>("unlink");
    return Watch([=] { return next(path); },
                 [=](StorageLog* log, int) { log->AddName(StorageLog::REMOVE, path, ""); });
}
}

StorageLog::StorageLog(const std::string& folder)
    : mOuter(current), mFolder(std::filesystem::canonical(folder).string()) {
    for (const auto& entry : std::filesystem::directory_iterator(mFolder)) {
        struct stat status;
        if (entry.is_regular_file() && stat(entry.path().c_str(), &status) == 0) {
            // Events name a file by its place in mFiles, which never changes. The contents read
            // now are what a replay starts from.
            mByInode[status.st_ino] = static_cast<int>(mFiles.size());
            mFiles.push_back({entry.path().filename().string(), ReadFile(entry.path().string())});
        }
    }
    current = this;
}

StorageLog::~StorageLog() {
    // Logs can be nested, and have to end in the opposite order of their making.
    current = mOuter;
}

size_t StorageLog::Count() {
    const std::lock_guard guard(lock);
    return mEvents.size();
}

// Empty for what isn't a file of the folder.
std::string StorageLog::NameOf(const std::string& path) const {
    const std::filesystem::path full(path);
    std::error_code ignored;
    // Only the folder part is resolved, so that a name which was just removed or renamed away
    // still counts.
    return std::filesystem::canonical(full.parent_path(), ignored) == mFolder
               ? full.filename().string()
               : "";
}

void StorageLog::Add(Kind kind, int descriptor, uint64_t offset, std::string data) {
    struct stat status;
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
        return;
    }
    auto file = mByInode.find(status.st_ino);
    if (file == mByInode.end()) {
        const std::string name = NameOf(
            std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string());
        if (name.empty()) {
            return;
        }
        file = mByInode.emplace(status.st_ino, mFiles.size()).first;
        // A file first seen now starts without name and contents, and the RENAME event carries its
        // number, so a replay that ends earlier doesn't have it. A new "a.tmp" gives RENAME, WRITE
        // and, from AddName, another RENAME to "a".
        mFiles.push_back({"", ""});
        mEvents.push_back({RENAME, file->second, 0, "", "", name});  // it gets its name
    }
    mEvents.push_back({kind, file->second, offset, std::move(data), "", ""});
}

void StorageLog::AddName(Kind kind, const char* path, const char* newPath) {
    const std::string name = NameOf(path);
    if (name.empty()) {
        return;
    }
    // -1 leaves the file to be found by its name in the replay. A new name outside the folder is
    // empty, which makes a rename out of it a removal.
    mEvents.push_back({kind, -1, 0, "", name, kind != REMOVE ? NameOf(newPath) : ""});
    // The system may use the numbers of removed files again.
    std::erase_if(mByInode, [&](const auto& entry) {
        for (const auto& present : std::filesystem::directory_iterator(mFolder)) {
            struct stat status;
            if (stat(present.path().c_str(), &status) == 0 && status.st_ino == entry.first) {
                return false;
            }
        }
        return true;
    });
}

std::string StorageLog::Contents(int file, size_t events, std::mt19937_64& random) const {
    size_t synced = 0;
    for (size_t i = 0; i < events; i++) {
        if (mEvents[i].kind == SYNC && mEvents[i].file == file) {
            // Events before this index are on the disk for certain; without a sync it stays 0.
            synced = i;
        }
    }
    // For every sector the event at which it was written back. Often all of them agree.
    const uint64_t mode = random() % 4;
    // Mode 0 loses all since the sync, mode 1 keeps all, and in the others each call decides anew.
    // With synced 4 and 10 events, 4 + random() % 7 gives 4 to 10.
    const auto WrittenBack = [&] {
        return mode == 0                        ? synced
               : mode == 1 || random() % 4 == 0 ? events
                                                : synced + random() % (events - synced + 1);
    };
    const size_t sizeAt = std::max(synced, WrittenBack());
    uint64_t size = mFiles[file].data.size();
    uint64_t storedSize = size;
    uint64_t grownFrom = size;  // the least since the sync
    for (size_t i = 0; i < events; i++) {
        const Event& event = mEvents[i];
        if (event.file == file && (event.kind == WRITE || event.kind == RESIZE)) {
            size = event.kind == RESIZE ? event.offset
                                        : std::max(size, event.offset + event.data.size());
        }
        // A file cut to 1000 bytes and grown again to 4096 since the sync gives 1000: what lies
        // beyond was given up in between.
        grownFrom = i < synced ? size : std::min(grownFrom, size);
        storedSize = i < sizeAt ? size : storedSize;
    }

    std::string data = mFiles[file].data;
    std::map<uint64_t, size_t> sectors;
    for (size_t i = 0; i < events; i++) {
        const Event& event = mEvents[i];
        if (event.file != file) {
            continue;
        }
        if (event.kind == RESIZE && i < sizeAt) {
            // Shrinking drops the data for good; growing again gives zeros.
            data.resize(event.offset);
        }
        if (event.kind != WRITE) {
            continue;
        }
        // A write is split at sector borders: 600 bytes at 1000 become 24, 512 and 64.
        for (uint64_t done = 0; done < event.data.size();) {
            const uint64_t place = event.offset + done;
            const uint64_t length =
                std::min(sectorSize - place % sectorSize, uint64_t{event.data.size()} - done);
            // The choice is made once for each sector, so it holds all its writes up to one event
            // and none after.
            auto sector = sectors.find(place / sectorSize);
            if (sector == sectors.end()) {
                // Sectors that reach beyond the least size are new to the file and appear together
                // with its size. With grownFrom 1000, sector 1 ends at 1024 and is new, sector 0
                // is not.
                const bool isNew = (place / sectorSize + 1) * sectorSize > grownFrom;
                sector = sectors.emplace(place / sectorSize, isNew ? sizeAt : WrittenBack()).first;
            }
            if (i < std::max(synced, sector->second)) {
                data.resize(std::max<size_t>(data.size(), place + length));
                data.replace(place, length, event.data, done, length);
            }
            done += length;
        }
    }
    // Cuts what lies beyond the stored size, or fills up with zeros where the size got there
    // before the data.
    data.resize(storedSize);
    return data;
}

// `events` may be at most Count(), and `folder` should be empty, as nothing in it is removed.
void StorageLog::Restore(size_t events, std::mt19937_64& random, const std::string& folder) {
    const std::lock_guard guard(lock);
    // A sync takes all earlier changes of names with it.
    size_t synced = 0;
    for (size_t i = 0; i < events; i++) {
        synced = mEvents[i].kind == SYNC ? i : synced;
    }
    // Changes of names are kept in their order, so one point between sync and crash fits them all.
    const size_t namesAt = synced + random() % (events - synced + 1);
    std::map<std::string, int> names;
    for (size_t i = 0; i < mFiles.size(); i++) {
        if (!mFiles[i].name.empty()) {
            names[mFiles[i].name] = static_cast<int>(i);
        }
    }
    for (size_t i = 0; i < namesAt; i++) {
        const Event& event = mEvents[i];
        if (event.kind == REMOVE) {
            names.erase(event.name);
        } else if (event.kind == RENAME) {
            const int file = event.file >= 0 ? event.file : names[event.name];
            names.erase(event.name);
            if (!event.newName.empty()) {
                names[event.newName] = file;
            }
        } else if (event.kind == LINK) {
            names[event.newName] = names[event.name];
        }
    }
    for (const auto& [name, file] : names) {
        WriteFile(folder + "/" + name, Contents(file, events, random));
    }
}
