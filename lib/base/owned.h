// Ownership of what C allocation calls return.
#pragma once

#include <cstdlib>
#include <memory>

struct FreeDeleter {
    void operator()(void* block) const {
        free(block);
    }
};

// A block from malloc and its kin, freed when the pointer goes: Owned<char>
// text(Str_Asprintf(...)).
template <typename T>
using Owned = std::unique_ptr<T, FreeDeleter>;
