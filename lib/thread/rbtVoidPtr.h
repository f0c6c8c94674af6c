// A red-black tree with pointers as keys, in the order of their addresses; see rbtCommon.h.
#pragma once

#include "thread/rbtCommon.h"

extern "C" {
RBT_NODE(RbtVoidPtrNode, const void*);
RBT_DECLARE(RbtVoidPtr, RbtVoidPtrNode, const void*);
}
