// Super-user rights for the calling thread while the object lives, if it may take them.
#pragma once

#include <cerrno>

#include "system/id.h"

class SuperUser {
public:
    explicit SuperUser(bool wanted) : mPrevious(wanted ? Id_BeginSuperUser() : uid_t(-1)) {}
    ~SuperUser() {
        const int error = errno;
        Id_EndSuperUser(mPrevious);
        errno = error;
    }
    SuperUser(const SuperUser&) = delete;
    SuperUser& operator=(const SuperUser&) = delete;

private:
    const uid_t mPrevious;
};
