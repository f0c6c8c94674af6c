// The data mover with all flags of the kernel.
#pragma once

#include "object/objLibVec.h"

constexpr uint32_t OBJ_MOVE_FLAG = 0x1;  // what ObjLib_MoveData passes on
constexpr uint32_t OBJ_MOVE_TO_THIN = 0x8;
constexpr uint32_t OBJ_MOVE_TO_ZEROED_THICK = 0x10;
constexpr uint32_t OBJ_MOVE_TO_EAGER_ZEROED_THICK = 0x20;

ObjLibError ObjLibMoveData(ObjHandle source, ObjHandle destination,
                           const ObjMoveDataExtent* extents, uint32_t count, uint32_t option,
                           ObjMoveProgress* progress, uint32_t flags, uint64_t maximum);
