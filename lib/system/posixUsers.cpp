// Mounts, accounts and groups: records of the system whose texts have to be converted.

#include <grp.h>
#include <mntent.h>
#include <pwd.h>
#include <string.h>
#include <sys/mount.h>

#include <algorithm>
#include <vector>

#include "system/posix.h"
#include "system/posixInt.h"

namespace {

// Replaces a text in a record of the process. FALSE when the new one can't be converted; the field
// is then NULL, and will be safe to replace again.
bool Refill(char*& field, const char* text) {
    free(field);
    field = TextFromSystem(text);
    return field != nullptr || text == nullptr;
}

// Converts texts where they stand in records and lays them end to end into the caller's buffer,
// which is also where they come from. 0 or an errno value.
int LayInto(char* buffer, size_t size, const std::vector<char**>& fields) {
    std::vector<Owned<char>> texts;
    for (char** field : fields) {
        texts.emplace_back(TextFromSystem(*field));
        if (texts.back() == nullptr && *field != nullptr) {
            return ENOMEM;
        }
    }
    for (size_t i = 0; i < fields.size(); i++) {
        if (texts[i] == nullptr) {
            continue;
        }
        const size_t length = strlen(texts[i].get()) + 1;
        if (length > size) {
            return ERANGE;
        }
        *fields[i] = static_cast<char*>(memcpy(buffer, texts[i].get(), length));
        buffer += length;
        size -= length;
    }
    return 0;
}

struct passwd* Keep(const struct passwd* found) {
    static struct passwd record;
    if (found == nullptr) {
        return nullptr;
    }
    record.pw_uid = found->pw_uid;
    record.pw_gid = found->pw_gid;
    const bool converted =
        Refill(record.pw_name, found->pw_name) && Refill(record.pw_passwd, found->pw_passwd) &&
        Refill(record.pw_gecos, found->pw_gecos) && Refill(record.pw_dir, found->pw_dir) &&
        Refill(record.pw_shell, found->pw_shell);
    return converted ? &record : nullptr;
}

// Finishes a call that filled the caller's record and buffer.
int Finish(int error, struct passwd* entry, char* buffer, size_t size, struct passwd** result) {
    if (error == 0 && *result != nullptr) {
        error = LayInto(buffer, size,
                        {&entry->pw_name, &entry->pw_passwd, &entry->pw_gecos, &entry->pw_dir,
                         &entry->pw_shell});
    }
    if (error != 0) {
        *result = nullptr;
    }
    return error;
}

// The names of a group's members; NULL when one can't be converted.
char** MembersFromSystem(char* const* members) {
    for (char* const* member = members; *member != nullptr; member++) {
        if (!Unicode_IsBufferValid(*member, -1, STRING_ENCODING_DEFAULT)) {
            return nullptr;
        }
    }
    return Unicode_AllocList(members, -1, STRING_ENCODING_DEFAULT);
}

void FreeMembers(char** members) {
    for (char** member = members; member != nullptr && *member != nullptr; member++) {
        free(*member);
    }
    free(members);
}

// The texts go to the start of the buffer and overwrite the list of members, wherever the system
// put it. A new list takes the end.
int LayInto(char* buffer, size_t size, struct group* entry) {
    std::vector<char*> members;
    for (char** member = entry->gr_mem; *member != nullptr; member++) {
        members.push_back(*member);
    }
    members.push_back(nullptr);
    const size_t listSize = members.size() * sizeof(char*);
    const size_t unaligned = (reinterpret_cast<uintptr_t>(buffer) + size) % sizeof(char*);
    if (size < listSize + unaligned) {
        return ERANGE;
    }
    size -= listSize + unaligned;

    std::vector<char**> fields = {&entry->gr_name, &entry->gr_passwd};
    for (char*& member : members) {
        fields.push_back(&member);
    }
    const int error = LayInto(buffer, size, fields);
    if (error == 0) {
        entry->gr_mem = static_cast<char**>(memcpy(buffer + size, members.data(), listSize));
    }
    return error;
}

}  // namespace

// --- Mounts

FILE* Posix_Setmntent(const char* path, const char* mode) {
    return CallSystem(setmntent, LocalText(path), mode);
}

struct mntent* Posix_Getmntent(FILE* table) {
    static struct mntent record;
    const struct mntent* found = getmntent(table);
    if (found == nullptr) {
        return nullptr;
    }
    record.mnt_freq = found->mnt_freq;
    record.mnt_passno = found->mnt_passno;
    const bool converted =
        Refill(record.mnt_fsname, found->mnt_fsname) && Refill(record.mnt_dir, found->mnt_dir) &&
        Refill(record.mnt_type, found->mnt_type) && Refill(record.mnt_opts, found->mnt_opts);
    return converted ? &record : nullptr;
}

struct mntent* Posix_Getmntent_r(FILE* table, struct mntent* entry, char* buffer, int size) {
    if (getmntent_r(table, entry, buffer, size) == nullptr) {
        return nullptr;
    }
    const int error =
        LayInto(buffer, static_cast<size_t>(size),
                {&entry->mnt_fsname, &entry->mnt_dir, &entry->mnt_type, &entry->mnt_opts});
    if (error != 0) {
        errno = error;
        return nullptr;
    }
    return entry;
}

int Posix_Mount(const char* source, const char* target, const char* type, unsigned long flags,
                const void* data) {
    return CallSystem(mount, LocalText(source), LocalText(target), type, flags, data);
}

int Posix_Umount(const char* target) {
    return CallSystem(umount, LocalText(target));
}

// --- Users and groups

struct passwd* Posix_Getpwnam(const char* name) {
    return Keep(CallSystem(getpwnam, LocalText::Needed(name)));
}

struct passwd* Posix_Getpwuid(uid_t uid) {
    return Keep(getpwuid(uid));
}

struct passwd* Posix_Getpwent() {
    return Keep(getpwent());
}

void Posix_Endpwent() {
    endpwent();
}

int Posix_Getpwnam_r(const char* name, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** result) {
    const LocalText local = LocalText::Needed(name);
    const int error =
        local.error() != 0 ? local.error() : getpwnam_r(local, entry, buffer, size, result);
    return Finish(error, entry, buffer, size, result);
}

int Posix_Getpwuid_r(uid_t uid, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** result) {
    return Finish(getpwuid_r(uid, entry, buffer, size, result), entry, buffer, size, result);
}

struct group* Posix_Getgrnam(const char* name) {
    static struct group record;
    const struct group* found = CallSystem(getgrnam, LocalText::Needed(name));
    if (found == nullptr) {
        return nullptr;
    }
    record.gr_gid = found->gr_gid;
    FreeMembers(record.gr_mem);
    record.gr_mem = MembersFromSystem(found->gr_mem);
    const bool converted =
        Refill(record.gr_name, found->gr_name) && Refill(record.gr_passwd, found->gr_passwd);
    return converted ? &record : nullptr;
}

int Posix_Getgrnam_r(const char* name, struct group* entry, char* buffer, size_t size,
                     struct group** result) {
    const LocalText local = LocalText::Needed(name);
    int error = local.error() != 0 ? local.error() : getgrnam_r(local, entry, buffer, size, result);
    if (error == 0 && *result != nullptr) {
        error = LayInto(buffer, size, entry);
    }
    if (error != 0) {
        *result = nullptr;
    }
    return error;
}

// Without the user's name the given group alone is the answer.
int Posix_GetGroupList(const char* user, gid_t group, gid_t* groups, int* count) {
    const LocalText local = LocalText::Needed(user);
    if (local.error() == 0) {
        return getgrouplist(local, group, groups, count);
    }
    errno = local.error();
    const int room = *count;
    *count = 1;
    if (room < 1) {
        return -1;
    }
    groups[0] = group;
    return 1;
}
