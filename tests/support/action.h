// A function object where the library takes a function and its data: pass Act and the address.
#pragma once

#include <functional>

using Action = std::function<void()>;

inline void Act(void* action) {
    (*static_cast<Action*>(action))();
}
