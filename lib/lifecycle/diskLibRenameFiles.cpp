// Renaming the files of a disk.
//
// The data files go first, then the new descriptor is written, and the old one is deleted last:
// until then every step can be taken back without needing any space.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/companionsInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibNamesInt.h"
#include "io/file.h"
#include "lifecycle/diskLibRenameInt.h"
#include "object/objLib.h"
#include "system/posix.h"

namespace {

// The name of a data file beside the descriptor's new name; `index` counts the disk's files. NULL
// for types whose data stays where it is.
char* NewDataFileName(DiskLibCreateType type, const char* destination, uint32_t index) {
    switch (type) {
        // The data file of these types takes the disk's new name itself. When it is also the file
        // that the disk is opened by, Renaming finds the descriptor embedded in it.
        case DISKLIB_CREATE_MONOLITHIC_SPARSE:
        case DISKLIB_CREATE_STREAM_OPTIMIZED:
        case DISKLIB_CREATE_GARN_LEGACY:
        case DISKLIB_CREATE_GARN_LEGACY_SPARSE:
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
            return UtilSafeStrdup0(destination);
        case DISKLIB_CREATE_MONOLITHIC_FLAT:
            return DiskLibMonoFlatExtentName(destination);
        case DISKLIB_CREATE_LEGACY_SPARSE:
            return DiskLibLegacyExtentName(destination, index);
        case DISKLIB_CREATE_TWOGB_SPARSE:
            return DiskLibSplitSparseExtentName(destination, index);
        case DISKLIB_CREATE_TWOGB_FLAT:
        case DISKLIB_CREATE_BREL_SPARSE:
            return DiskLibSplitFlatExtentName(destination, index);
        case DISKLIB_CREATE_GARN:
        case DISKLIB_CREATE_GARN_SPARSE:
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
        case DISKLIB_CREATE_SE_SPARSE:
            return DiskLibGarnExtentName(type, destination);
        // CheckType takes this null as a type that can't be renamed, PlanFiles as a file that
        // keeps its name.
        default:
            return nullptr;
    }
}

DiskLibError CheckType(DiskLibCreateType type) {
    switch (type) {
        case DISKLIB_CREATE_CUSTOM:
            return DISKLIB_INVAL;
        // These types pass although NewDataFileName has nothing for them: their data stays where
        // it is, and the descriptor can still get another name.
        case DISKLIB_CREATE_LEGACY_PLAIN:
        case DISKLIB_CREATE_LEGACY_SAFE_RAW:
        case DISKLIB_CREATE_FULL_DEVICE:
        case DISKLIB_CREATE_PARTITIONED_DEVICE:
        case DISKLIB_CREATE_GARN_RAW:
            return DISKLIB_SUCCESS;
        default: {
            const Owned<char> name(NewDataFileName(type, "", 0));
            return name != nullptr ? DISKLIB_SUCCESS : DISKLIB_NOTSUPPORTED;
        }
    }
}

// Which files get which names. Several extents may lie in one file.
DiskLibError PlanFiles(const DiskLinkInfo* link, const char* destination, DiskLibFilePairs* files) {
    // Fills the list and renames nothing. An empty list is a valid plan: then only the descriptor
    // moves.
    const DiskLibError error = CheckType(link->createType);
    if (!DiskLibOk(error) ||
        (link->objParams != nullptr && link->objParams->objType != OBJ_TYPE_FILE)) {
        return error;  // objects keep their ids
    }
    const Owned<char> oldTables(DiskLibGenerateName(link->fileName, DISKLIB_NO_INDEX, "pt"));
    for (const ExtentInfo* extent : link->extents) {
        const char* name = extent->fileName;
        if (extent->type == EXTENT_ZERO || name == nullptr || *name == '\0') {
            continue;
        }
        // Each file may be renamed only once, so further extents in the same file are passed over.
        // They still get the new name, because WriteNames looks at every extent.
        const auto same = [&](const DiskLibFilePair& pair) { return pair.from == name; };
        if (std::any_of(files->begin(), files->end(), same)) {
            continue;
        }
        // Of a partitioned device's files only the one with the tables is renamed, and it is known
        // by its generated name. The others get null from NewDataFileName and stay.
        const bool isTables = link->createType == DISKLIB_CREATE_PARTITIONED_DEVICE &&
                              strcmp(name, oldTables.get()) == 0;
        // The index is the number of files planned so far, not that of the extent. With extents in
        // files A, A and B, A gets index 0 and B index 1.
        const Owned<char> next(isTables ? DiskLibGenerateName(destination, DISKLIB_NO_INDEX, "pt")
                                        : NewDataFileName(link->createType, destination,
                                                          static_cast<uint32_t>(files->size())));
        if (next == nullptr) {
            continue;
        }
        // Two files must not get one name, or the second would find it taken halfway through the
        // renaming. That would happen to a monolithic flat disk with two data files, as the name
        // for its type doesn't depend on the index.
        const auto taken = [&](const DiskLibFilePair& pair) { return pair.to == next.get(); };
        if (std::any_of(files->begin(), files->end(), taken)) {
            DISKLIB_LOG(logError, "LIB   ", "'%s' has more data files than its type.",
                        link->fileName);
            return DISKLIB_NOTSUPPORTED;
        }
        files->push_back({name, next.get()});
    }
    return DISKLIB_SUCCESS;
}

DiskLibError RenameFile(const std::string& from, const std::string& to) {
    // A rename may silently replace its target, so a taken name is refused beforehand. A symbolic
    // link counts as taken, too, even if it leads nowhere.
    const bool taken = File_Exists(to.c_str()) || File_IsSymLink(to.c_str());
    const int systemError = taken ? EEXIST : File_Rename(from.c_str(), to.c_str());
    if (systemError == 0) {
        return DISKLIB_SUCCESS;
    }
    // EXDEV has a code of its own because DiskLib_Move goes over to copying on it, and SetAside
    // tries another name on DISKLIB_FILEEXISTS.
    const DiskLibError error = systemError == EXDEV ? DISKLIB_X_FS
                               : taken              ? DISKLIB_FILEEXISTS
                                                    : DiskLib_MakeErrorFromSystem(systemError);
    DISKLIB_LOG(logError, "LIB   ", "Failed to rename: '%s' -> '%s': %s (%d)", from.c_str(),
                to.c_str(), DiskLib_Err2String(error), error);
    return error;
}

// One disk on its way to another name. Every step that fails takes back what was done before.
class Renaming {
public:
    // The two names are kept as strings of their own, since the steps below free and replace those
    // in the descriptor and the extents. The handle and the record are borrowed and must outlive
    // this object.
    Renaming(DiskLibHandle disk, const char* newPath, DiskLinkInfo* link, bool mayReplace)
        : handle(disk),
          descriptor(disk->chain->links->descriptor),
          info(link),
          source(link->fileName),
          destination(newPath),
          replace(mayReplace) {}

    // Plan changes no file and DiskLibRenameFileSet takes back its own renames, so after a failure
    // in either there is nothing to undo. From the descriptor on, every failure goes through
    // GoBack. Commit comes last because it removes or replaces a descriptor.
    DiskLibError Run() {
        DiskLibError error = Plan();
        if (!DiskLibOk(error)) {
            return error;
        }
        error = DiskLibRenameFileSet(files);
        if (!DiskLibOk(error)) {
            return error;
        }
        error = MoveDescriptor();
        if (DiskLibOk(error)) {
            error = DiskLibRenameCompanions(handle, source.c_str(), destination.c_str());
        }
        if (DiskLibOk(error)) {
            error = Commit();
            if (!DiskLibOk(error)) {
                // The companions have moved by now and GoBack doesn't know of them, so they have
                // to be brought back here.
                DiskLibRenameCompanions(handle, destination.c_str(), source.c_str());
            }
        }
        if (!DiskLibOk(error)) {
            GoBack();
        }
        return error;
    }

private:
    DiskLibError Plan() {
        DiskLibError error = PlanFiles(info, destination.c_str(), &files);
        if (!DiskLibOk(error)) {
            return error;
        }
        // Must be found out before the old descriptor joins the list below, for that would look
        // like a data file with the disk's name.
        embedded = std::any_of(files.begin(), files.end(),
                               [&](const DiskLibFilePair& pair) { return pair.from == source; });
        // An old descriptor in a file of its own is moved like a data file, because its text isn't
        // rewritten. An error from the check is kept and returned at the end, before any file is
        // touched.
        if (!embedded && descriptor->type == DESCRIPTOR_LEGACY) {
            error = CheckFixedText();
            files.push_back({source, destination});
        }
        // Replacing needs a descriptor that can be rewritten in its own file and then renamed over
        // the destination.
        if (replace && (embedded || descriptor->type == DESCRIPTOR_LEGACY)) {
            return DISKLIB_NOTSUPPORTED;
        }
        std::vector<const char*> names;
        // Every new name must be free, except for the destination when it is to be replaced. The
        // list points into the strings of files, which must not change until the check is over.
        if (!replace) {
            names.push_back(destination.c_str());
        }
        for (const DiskLibFilePair& pair : files) {
            names.push_back(pair.to.c_str());
        }
        return DiskLibOk(error)
                   ? DiskLibFilesExist(static_cast<uint32_t>(names.size()), names.data())
                   : error;
    }

    // The lines of old texts stay as they are: from another folder they must lead to the same
    // files.
    DiskLibError CheckFixedText() const {
        // Compares what stands before the last slash: /v/a.vmdk and /v/b.vmdk both give /v, and
        // then relative names still lead to the same files. From another folder only full paths
        // do, so a single relative name refuses the move.
        if (source.substr(0, source.rfind('/')) == destination.substr(0, destination.rfind('/'))) {
            return DISKLIB_SUCCESS;
        }
        for (int32_t i = 0; i < descriptor->numExtents; i++) {
            char* text = nullptr;
            DescriptorExtractExtentName(descriptor->extents[i].text, &text);
            const Owned<char> name(text);
            if (!File_IsFullPath(name.get())) {
                DISKLIB_LOG(logError, "LIB   ", "'%s' must stay beside its data.", source.c_str());
                return DISKLIB_NOTSUPPORTED;
            }
        }
        return DISKLIB_SUCCESS;
    }

    // Runs after the data files have their new names, which the text must then contain. How
    // depends on the descriptor: old ones keep their text, a replacing one is rewritten in place,
    // a separate one is written anew at the destination, and an embedded one has already moved
    // with its file.
    DiskLibError MoveDescriptor() {
        if (descriptor->type == DESCRIPTOR_LEGACY) {  // moved with the files, and stays as it is
            SetFileName(destination);
            return DISKLIB_SUCCESS;
        }
        if (descriptor->type == DESCRIPTOR_LEGACY_COW) {
            return DISKLIB_SUCCESS;  // names none of its files
        }
        if (replace) {
            // The disk that is replaced passes its owner and mode on to the new files. The text is
            // written to the source, so that the destination stays whole until Commit renames over
            // it.
            CopyAttributes(destination, source);
            for (const DiskLibFilePair& pair : files) {
                CopyAttributes(destination, pair.to);
            }
            return WriteNames(source, true);
        }
        if (!embedded) {
            const DiskLibError error =
                DiskLibCreateFile(destination.c_str(), source.c_str(), false);
            if (!DiskLibOk(error)) {
                return error;
            }
            // Set as soon as the file exists: from now on GoBack has to delete it, and Commit has
            // to delete the old one.
            createdDescriptor = true;
            CopyAttributes(source, destination);
        }
        return WriteNames(destination, true);
    }

    // From here on the disk has its new name.
    DiskLibError Commit() {
        // A replacement is renamed over the destination, and a descriptor that was written anew
        // leaves the old one to be deleted. In the other cases the renaming of the files has done
        // it all.
        const int systemError = replace ? File_Rename(source.c_str(), destination.c_str())
                                : createdDescriptor ? File_Unlink(source.c_str())
                                                    : 0;
        return systemError == 0 ? DISKLIB_SUCCESS : DiskLib_MakeErrorFromSystem(systemError);
    }

    // The new file belongs to whom the old one belonged, as far as this process may say so.
    static void CopyAttributes(const std::string& from, const std::string& to) {
        struct stat status;
        if (Posix_Stat(from.c_str(), &status) == 0) {
            // Changing the owner may need privileges that this process lacks, so a failure is only
            // noted. The mode is set afterwards because a change of owner can clear the set-user
            // and set-group bits. The mask drops the file type: 0100644 becomes 0644.
            if (Posix_Chown(to.c_str(), status.st_uid, status.st_gid) != 0) {
                DISKLIB_LOG(logInfo, "LIB   ", "'%s' gets another owner.", to.c_str());
            }
            File_SetFilePermissions(to.c_str(), static_cast<int>(status.st_mode & 07777));
        }
    }

    // Lets the extents and the descriptor at `path` name the files as they are called now.
    DiskLibError WriteNames(const std::string& path, bool forward) {
        // Goes from old to new names if forward is set, and back otherwise. Each extent takes at
        // most one step: without the break, a name just given could match a later pair and be
        // changed again.
        for (ExtentInfo* extent : info->extents) {
            // Only the pointer is stored, so path must outlive the call of DiskLinkSetInfo below.
            extent->descriptorPath = path.c_str();
            for (const DiskLibFilePair& pair : files) {
                if (extent->fileName != nullptr &&
                    (forward ? pair.from : pair.to) == extent->fileName) {
                    free(extent->fileName);
                    extent->fileName = UtilSafeStrdup0((forward ? pair.to : pair.from).c_str());
                    break;
                }
            }
        }
        SetFileName(path);
        descriptor->changed = true;
        return DiskLinkSetInfo(handle->chain->links, info);
    }

    void SetFileName(const std::string& path) {
        free(descriptor->fileName);
        descriptor->fileName = UtilSafeStrdup0(path.c_str());
    }

    // Undoes the files and the text, in that order: an embedded descriptor can be rewritten at the
    // source only when its file is there again. An error here is logged, while Run returns the one
    // that led here.
    void GoBack() {
        if (createdDescriptor) {
            File_UnlinkIfExists(destination.c_str());
        }
        DiskLibFilePairs back;
        for (const DiskLibFilePair& pair : files) {
            back.push_back({pair.to, pair.from});
        }
        DiskLibError error = DiskLibRenameFileSet(back);
        // The text needs restoring only where an existing descriptor was overwritten: when
        // replacing, or when it is embedded and WriteNames has already changed its name. A
        // separate descriptor was written to a new file, so the old one still has its text.
        if ((replace || (embedded && source != descriptor->fileName)) && DiskLibOk(error)) {
            error = WriteNames(source, false);
        }
        descriptor->changed = false;  // the old text stands
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LIB   ", "failed to roll back '%s': %s (%d)", source.c_str(),
                        DiskLib_Err2String(error), error);
        }
    }

    DiskLibHandle handle;
    Descriptor* descriptor;
    DiskLinkInfo* info;
    const std::string source;
    const std::string destination;
    const bool replace;
    DiskLibFilePairs files;
    bool embedded = false;  // the descriptor lies in a data file
    bool createdDescriptor = false;
};

}  // namespace

// Renames all files or, as far as the way back works, none. If the third of three fails, i is 2,
// and the loop takes back files 1 and 0. Going backwards frees each name before an earlier file
// needs it again. The caller gets the first error; those on the way back are only logged.
DiskLibError DiskLibRenameFileSet(const DiskLibFilePairs& files) {
    for (size_t i = 0; i < files.size(); i++) {
        const DiskLibError error = RenameFile(files[i].from, files[i].to);
        if (!DiskLibOk(error)) {
            while (i-- > 0) {
                RenameFile(files[i].to, files[i].from);
            }
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// The new name must be one that a descriptor can store, which is checked before anything is read
// or moved. With replace set, a destination that exists is overwritten instead of refused. The
// handle stays open and remains the caller's.
DiskLibError DiskLibRenameFiles(DiskLibHandle handle, const char* destination, bool replace) {
    if (!DescriptorIsValueStorable(destination)) {
        return DISKLIB_INVAL;
    }
    DiskLinkInfo* link = nullptr;
    DiskLibError error = DiskLinkGetInfo(handle->chain->links, &link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const std::unique_ptr<DiskLinkInfo, void (*)(DiskLinkInfo*)> info(link, DiskLinkFreeInfo);
    return Renaming(handle, destination, link, replace).Run();
}
