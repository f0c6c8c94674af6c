/*
 * Chooses the folder that a new disk goes into and makes further folders as the present ones fill
 * up. Three queues under one mutex carry the state: folders not looked at yet, folders with room
 * for disks, and folders that can take subfolders. Obtain repeats single steps of ObtainDirectory,
 * which move a folder from queue to queue, until one step yields a folder or the attempts run out.
 * No file counts are kept, so a folder is listed afresh before it is offered.
 */
#include "hrb/treeLayout.h"

#include <algorithm>

#include "base/owned.h"
#include "base/str.h"
#include "io/file.h"

namespace HrbLib {

namespace {

// Of one folder.
constexpr size_t maximumFiles = 100;
constexpr size_t filesOfADisk = 2;
constexpr size_t filesInReserve = 4;
constexpr size_t maximumFolders = 20;

constexpr int maximumAttempts = 5;

ECode Failure(ECode code, const char* text, const std::string& directory) {
    tse::SetError(code, text);
    tse::gErr->message << ": directory = " << directory;
    return code;
}

// Goes by the name alone: "_00a1" counts, while "_a1" and "data1" don't.
bool IsLayoutName(std::string_view name) {
    return name.size() == 5 && name.front() == '_';
}

// Keeps the low 16 bits, so 0x1002A gives "_002a", and the name has the five characters that
// IsLayoutName asks for.
char* FolderName(uint32_t number, void*) {
    return Str_SafeAsprintf(nullptr, "_%04x", number & 0xFFFF);
}

// A folder can turn up again when the tree is walked from the root a second time; it must not be
// queued twice.
void AddOnce(std::deque<std::string>& folders, const std::string& folder) {
    if (std::ranges::find(folders, folder) == folders.end()) {
        folders.push_back(folder);
    }
}

}  // namespace

ECode TreeLayout::Init() {
    const ECode result = mObj->Ensure();
    if (result == ECode::Success) {
        const std::lock_guard lock(mMutex);
        mUnvisited = {GetRootDirectory()};
    }
    return result;
}

// Adds to what `contents` already holds, so callers pass a fresh one. An entry without a layout
// name counts as a file, even if it is a folder.
ECode TreeLayout::List(const std::string& directory, Contents& contents) {
    char** names = nullptr;
    const int count = File_ListDirectory(directory.c_str(), &names);
    if (count < 0) {
        return Failure(ECode::Fs, "Failed to obtain the list of files", directory);
    }
    const Owned<char*> array(names);
    for (int i = 0; i < count; i++) {
        const Owned<char> name(names[i]);
        if (IsLayoutName(name.get())) {
            contents.folders.push_back(directory + "/" + name.get());
        } else {
            contents.files++;
        }
    }
    return ECode::Success;
}

// With the mutex held. A nearly full folder gets one more disk and isn't offered again.
void TreeLayout::Offer(const std::string& directory, size_t files, std::string& obtained) {
    // With 98 files a folder is still handed out (98 + 2 = 100), with 99 no more. It returns to
    // the queue up to 96 files (96 + 4 = 100), and to the front, so that one folder fills before
    // the next is used.
    if (files + filesOfADisk > maximumFiles) {
        return;
    }
    obtained = directory;
    if (files + filesInReserve <= maximumFiles) {
        mReady.push_front(directory);
    }
}

// One step; it may find none yet.
ECode TreeLayout::ObtainDirectory(std::string& directory, int& attempts) {
    std::unique_lock lock(mMutex);
    // Folders with room come first, then making a new folder, and only then looking at unvisited
    // ones.
    std::deque<std::string>* const source = !mReady.empty()        ? &mReady
                                            : !mExpandable.empty() ? nullptr
                                                                   : &mUnvisited;
    if (source == nullptr) {
        return Expand(attempts);
    }
    if (source->empty()) {
        return ECode::Success;
    }
    const bool isNew = source == &mUnvisited;
    // Taken out of its queue before the mutex is let go for the slow listing, so no other thread
    // works on the same entry. If the listing fails, it stays out.
    const std::string candidate = std::move(source->front());
    source->pop_front();
    lock.unlock();
    Contents contents;
    const ECode result = List(candidate, contents);
    lock.lock();
    if (result != ECode::Success) {
        return result;
    }
    if (isNew) {
        if (contents.folders.size() < maximumFolders) {
            AddOnce(mExpandable, candidate);
        }
        mUnvisited.insert(mUnvisited.end(), contents.folders.begin(), contents.folders.end());
    }
    Offer(candidate, contents.files, directory);
    return ECode::Success;
}

// With the mutex held: makes one more folder, for the next step.
ECode TreeLayout::Expand(int& attempts) {
    // The parent stays at the front until it has 20 layout folders or can't be listed. Dropping a
    // full one returns Success, which costs no attempt.
    const std::string parent = mExpandable.front();
    Contents contents;
    const ECode result = List(parent, contents);
    if (result != ECode::Success || contents.folders.size() >= maximumFolders) {
        mExpandable.pop_front();
        return result;
    }
    char* path = nullptr;
    if (File_MakeTempEx2(parent.c_str(), false, FolderName, nullptr, &path) < 0) {
        attempts++;
        return Failure(ECode::Fs, "Unable to create unique directory in ", parent);
    }
    const Owned<char> created(path);
    // The new folder can take disks and subfolders alike. The caller's next step finds it in
    // mReady and lists it like any other.
    mReady.push_back(created.get());
    mExpandable.push_back(created.get());
    return ECode::Success;
}

// Suppose the root has 97 files: it is handed out but not queued again. The next call finds only
// mExpandable filled, makes a folder in the root, and returns that folder one step later.
ECode TreeLayout::Obtain(std::string& directory) {
    directory.clear();
    for (int attempts = 0; attempts < maximumAttempts;) {
        const int before = attempts;
        if (ObtainDirectory(directory, attempts) != ECode::Success) {
            tse::IgnoreError();
            // Expand has already counted a failed creation, a failed listing hasn't been counted;
            // either way a failure costs one attempt.
            attempts = std::max(attempts, before + 1);
            continue;
        }
        if (!directory.empty()) {
            return ECode::Success;
        }
        const std::lock_guard lock(mMutex);
        // Nothing is left to try, so the walk starts over at the root. This counts as an attempt,
        // or the loop might not end.
        if (mUnvisited.empty() && mExpandable.empty() && mReady.empty()) {
            const ECode result = mObj->Ensure();
            if (result != ECode::Success) {
                return result;
            }
            mUnvisited.push_back(GetRootDirectory());
            attempts++;
        }
    }
    return Failure(ECode::Unable, "Unable to obtain directory into", GetRootDirectory());
}

ECode TreeLayout::Obtain(const std::string& fileName, std::string& path) {
    // A name such as "_disk" would pass for a layout folder in List.
    if (fileName.empty() || fileName.starts_with('_')) {
        tse::SetError(ECode::InvalidArgument,
                      fileName.empty()
                          ? "empty file name"
                          : "file name starts with '_' it is reserved for directories");
        return ECode::InvalidArgument;
    }
    std::string directory;
    const ECode result = Obtain(directory);
    if (result == ECode::Success) {
        path = directory + "/" + fileName;
    }
    return result;
}

// The folder isn't listed here; a full one drops out when a later step lists it.
void TreeLayout::AddLayoutDirectory(const std::string& directory) {
    const std::lock_guard lock(mMutex);
    AddOnce(mReady, directory);
    AddOnce(mExpandable, directory);
}

ECode TreeLayout::DeleteLayoutDirectory(const std::string& directory) {
    Contents contents;
    if (List(directory, contents) != ECode::Success) {
        tse::IgnoreError();
        return Failure(ECode::Busy, "Unable to delete directory as can not list it", directory);
    }
    if (contents.files > 0 || !contents.folders.empty()) {
        return Failure(ECode::Busy,
                       "Unable to delete directory as it has few files and directories in it",
                       directory);
    }
    if (!File_DeleteEmptyDirectory(directory.c_str())) {
        return Failure(ECode::Fs, "Failed to delete", directory);
    }
    const std::lock_guard lock(mMutex);
    // Otherwise Obtain would spend attempts on listing a folder that is gone.
    for (std::deque<std::string>* folders : {&mReady, &mExpandable, &mUnvisited}) {
        std::erase(*folders, directory);
    }
    return ECode::Success;
}

}  // namespace HrbLib
