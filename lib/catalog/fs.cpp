#include <errno.h>
#include <fcntl.h>

#include <random>

#include "base/owned.h"
#include "base/str.h"
#include "catalog/fsInt.h"
#include "io/file.h"
#include "platform/kernel.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

constexpr int mode = 0755;

ECode Failure(FileIOResult result) {
    tse::SetError(ECode::Fs, FileIO_ErrorEnglish(result));
    return ECode::Fs;
}

ECode Failure(FileIOResult result, const std::string& path, ECode code = ECode::Fs) {
    tse::SetError(code, FileIO_ErrorEnglish(result));
    tse::gErr->message << ": path = " << path;
    return code;
}

// Of a file that was to be created.
ECode NotCreated(FileIOResult result, const std::string& path) {
    if (result == FILEIO_EXISTS) {
        tse::SetError(ECode::Exists, "The file already exists");
        tse::gErr->message << ": path = " << path;
        return ECode::Exists;
    }
    if (result == FILEIO_NOT_FOUND) {
        const std::string parent = path.substr(0, path.rfind('/'));
        if (!File_Exists(parent.c_str())) {
            tse::SetError(ECode::NotFound, "Do not exist");
            tse::gErr->message << ": directory = " << parent;
            return ECode::NotFound;
        }
    }
    // With its folder there, a name that can't be created may be on its way at another host.
    const bool passing = result == FILEIO_NOT_FOUND || result == FILEIO_LOCK_FAILED;
    return Failure(result, path, passing ? ECode::Indecisive : ECode::Fs);
}

char* NumberedName(uint32_t number, void* prefix) {
    return Str_SafeAsprintf(nullptr, "%s%u", static_cast<const char*>(prefix), number);
}

}  // namespace

void PauseUpTo(uint32_t maximumMs) {
    thread_local std::minstd_rand random{std::random_device()()};
    Util_Usleep(1000 * std::uniform_int_distribution<int64_t>(1, maximumMs)(random));
}

FSFile::~FSFile() {
    const ECode result = Close();
    if (result != ECode::Success) {
        tse::LogAndHandleError(result);
    }
}

ECode FSFile::Read(uint64_t offset, uint64_t size, void* buffer) const {
    const FileIOResult result = FileIO_Pread(&mFile, buffer, size, offset);
    if (result == FILEIO_SUCCESS) {
        return ECode::Success;
    }
    Failure(result);
    tse::gErr->message << ": offset = " << offset << ", size = " << size;
    return ECode::Fs;
}

ECode FSFile::Write(uint64_t offset, uint64_t size, const void* data) {
    const FileIOResult result = FileIO_Pwrite(&mFile, data, size, offset);
    return result == FILEIO_SUCCESS ? ECode::Success : Failure(result);
}

ECode FSFile::Append(uint64_t size, const void* data) {
    const std::lock_guard lock(mAppendMutex);
    uint64_t end = 0;
    const ECode result = Size(end);
    return result == ECode::Success ? Write(end, size, data) : result;
}

ECode FSFile::Truncate(uint64_t size) {
    const std::lock_guard lock(mAppendMutex);
    if (FileIO_Truncate(&mFile, size)) {
        return ECode::Success;
    }
    const int error = errno;
    tse::SetError(ECode::Fs, "Unable to truncate");
    tse::gErr->message << ": (*__errno_location ()) = " << error << ", size = " << size;
    return ECode::Fs;
}

ECode FSFile::Size(uint64_t& size) const {
    const FileIOResult result = FileIO_GetAllocSize(&mFile, &size, nullptr);
    return result == FILEIO_SUCCESS ? ECode::Success : Failure(result);
}

ECode FSFile::Flush() {
    const FileIOResult result = FileIO_Sync(&mFile);
    return result == FILEIO_SUCCESS ? ECode::Success : Failure(result);
}

ECode FSFile::Close() {
    if (!FileIO_IsValid(&mFile) || FileIO_Close(&mFile) == FILEIO_SUCCESS) {
        return ECode::Success;
    }
    const int error = errno;
    tse::SetError(ECode::Fs, "Failed to close file");
    tse::gErr->message << ": (*__errno_location ()) = " << error;
    return ECode::Fs;
}

ECode FS::EnsureDirectory(const std::string& directory) {
    if (File_CreateDirectoryHierarchyEx(directory.c_str(), mode, nullptr)) {
        return ECode::Success;
    }
    tse::SetError(ECode::Fs, "Failed to create");
    tse::gErr->message << ": directory = " << directory;
    return ECode::Fs;
}

ECode FS::Create(const std::string& path) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    const FileIOResult result =
        FileIO_Create(&file, path.c_str(), FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN_REPLACE, mode);
    if (result != FILEIO_SUCCESS) {
        return NotCreated(result, path);
    }
    FileIO_Close(&file);
    return ECode::Success;
}

ECode FS::Rename(const std::string& source, const std::string& target) {
    const int error = File_Rename(source.c_str(), target.c_str());
    switch (error) {
        case 0:
            return ECode::Success;
        case ENOENT:
            tse::SetError(ECode::NotFound, "Missing file");
            tse::gErr->message << ": source = " << source;
            return ECode::NotFound;
        case EBUSY:
            tse::SetError(ECode::Busy, "The device is busy");
            tse::gErr->message << ": source = " << source << ", target = " << target;
            return ECode::Busy;
        default:
            tse::SetError(ECode::Fs, "Renaming failed");
            tse::gErr->message << ": err = " << error << ", source = " << source
                               << ", target = " << target;
            return ECode::Fs;
    }
}

ECode FS::RenameIfExists(const std::string& source, const std::string& target) {
    const ECode result = Rename(source, target);
    if (result != ECode::NotFound) {
        return result;
    }
    tse::IgnoreError();
    return ECode::Success;
}

ECode FS::Remove(const std::string& path) {
    const int error = File_UnlinkNoFollow(path.c_str());
    if (error == 0 || error == ENOENT) {
        return ECode::Success;
    }
    tse::SetError(ECode::Fs, "Failed to delete the file");
    tse::gErr->message << ": result = " << error << ", path = " << path;
    return ECode::Fs;
}

ECode FS::Open(const std::string& path, uint32_t access, std::shared_ptr<FSFile>& file) {
    FileIODescriptor opened;
    FileIO_Invalidate(&opened);
    FileIOResult result = FileIO_Create(&opened, path.c_str(), access, FILEIO_OPEN, mode);
    if (result == FILEIO_ERROR && errno == EWOULDBLOCK) {
        result = FILEIO_LOCK_FAILED;  // somebody has a lease on it
    }
    switch (result) {
        case FILEIO_SUCCESS:
            file = std::make_shared<FSFile>(opened);
            return ECode::Success;
        case FILEIO_NOT_FOUND:
            return Failure(result, path, ECode::NotFound);
        case FILEIO_LOCK_FAILED:
            tse::SetError(ECode::Locked, "The file is locked");
            tse::gErr->message << ": path = " << path;
            return ECode::Locked;
        default:
            return Failure(result, path);
    }
}

ECode FS::CreateForWrite(const std::string& path, uint32_t access, std::shared_ptr<FSFile>& file) {
    FileIODescriptor created;
    FileIO_Invalidate(&created);
    const FileIOResult result = FileIO_Create(
        &created, path.c_str(), access | FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN_CREATE_NEW, mode);
    if (result != FILEIO_SUCCESS) {
        return NotCreated(result, path);
    }
    file = std::make_shared<FSFile>(created);
    return ECode::Success;
}

ECode FS::CreateUniqueFileForWriteWithSize(const std::string& directory, const std::string& prefix,
                                           uint64_t size, std::shared_ptr<FSFile>& file) {
    char* name = nullptr;
    const int descriptor = File_MakeTempEx2(directory.c_str(), true, NumberedName,
                                            const_cast<char*>(prefix.c_str()), &name);
    if (descriptor < 0) {
        tse::SetError(ECode::Fs, "Unable to create unique file in ");
        tse::gErr->message << ": directory = " << directory << ", handle = " << descriptor;
        return ECode::Fs;
    }
    FileIODescriptor opened = FileIO_CreateFDPosix(descriptor, O_RDWR);
    opened.path = name;
    const auto created = std::make_shared<FSFile>(opened);
    const ECode result = created->Truncate(size);
    if (result != ECode::Success) {
        Remove(name);
        return result;
    }
    file = created;
    return ECode::Success;
}

ECode FS::List(EPathType type, const std::string& directory, const std::string& prefix,
               std::vector<std::string>& entries) {
    char** names = nullptr;
    int count = -1;
    int error = EBUSY;
    for (int attempt = 0; count < 0 && error == EBUSY; attempt++) {
        if (attempt == 64) {
            tse::SetError(ECode::Unable, "Unable to reserve list of length");
            tse::gErr->message << ": numFiles = -1, directory = " << directory;
            return ECode::Unable;
        }
        if (attempt > 0) {
            Util_Sleep(1);
        }
        count = File_ListDirectory(directory.c_str(), &names);
        error = errno;
    }
    if (count < 0 && error != ENOENT) {
        tse::SetError(ECode::Fs, "Failed to obtain the list of files");
        tse::gErr->message << ": errno_ = " << error << ", directory = " << directory;
        return ECode::Fs;
    }
    const Owned<char*> array(names);
    entries.clear();
    for (int i = 0; i < count; i++) {
        const Owned<char> name(names[i]);
        if (std::string_view(name.get()).starts_with(prefix)) {
            entries.push_back(type == kFullPath ? directory + "/" + name.get() : name.get());
        }
    }
    return ECode::Success;
}

bool FSObj::SupportsLocks() const {
    return File_SupportsMandatoryLock(mRoot.c_str()) ||
           Kernel_GetHost() == KernelHost::LockingLinux;
}

ECode FSObj::Ensure() {
    return mFs.EnsureDirectory(mRoot);
}

ECode FSObj::Clear() {
    if (!File_IsDirectory(mRoot.c_str())) {
        return Ensure();
    }
    if (File_DeleteDirectoryContent(mRoot.c_str())) {
        return ECode::Success;
    }
    std::vector<std::string> left;
    const ECode result = mFs.List(FS::kNameOnly, mRoot, "", left);
    if (result != ECode::Success) {
        return result;
    }
    tse::SetError(ECode::Fs, "Failed to delete the content");
    tse::gErr->message << ": directory = " << mRoot
                       << ", tse::Serialize(list) = " << tse::Serialize(left);
    return ECode::Fs;
}

ECode FSObj::Erase() {
    if (File_DeleteDirectoryTree(mRoot.c_str()) || !File_Exists(mRoot.c_str())) {
        return ECode::Success;
    }
    tse::SetError(ECode::Fs, "Failed to delete the content");
    tse::gErr->message << ": directory = " << mRoot;
    return ECode::Fs;
}

bool FSObj::Exists() {
    return File_Exists(mRoot.c_str());
}

}  // namespace HrbLib
