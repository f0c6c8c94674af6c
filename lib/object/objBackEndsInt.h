// The list of built-in back ends.
#pragma once

#include "object/objBackEnd.h"

// Adds the type number, for which ObjLibBE has no field.
struct ObjLibBuiltIn {
    const ObjLibBE* backEnd;
    ObjType type;
};

extern const ObjLibBuiltIn objLibBuiltIns[5];

// C linkage has to match between declaration and definition, or linking fails.
extern "C" const ObjLibBEInterface fileBEInterface;
extern "C" const ObjLibBEInterface encFileBEInterface;
extern "C" const ObjLibBEInterface encObjBEInterface;
extern "C" const ObjLibBEInterface pmemObjBEInterface;
extern "C" const ObjLibBEInterface ploxObjBEInterface;
