// A red-black tree with signed 32-bit keys; see rbtCommon.h. Keys that lie less than 2^31 apart are
// in plain order.
#pragma once

#include "thread/rbtCommon.h"

extern "C" {
RBT_NODE(RbtInt32Node, int32_t);
RBT_DECLARE(RbtInt32, RbtInt32Node, int32_t);
}
