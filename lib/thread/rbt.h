// A red-black tree with texts as keys, compared by signed bytes; see rbtCommon.h. The tree keeps
// copies of the keys.
#pragma once

#include "thread/rbtCommon.h"

extern "C" {
RBT_NODE(RbtNode, uint64_t);  // the offset of the text, see RBT_GetKey
RBT_DECLARE(RBT, RbtNode, const char*);
const char* RBT_GetKey(const RbtTree* tree, const RbtNode* node);
}
