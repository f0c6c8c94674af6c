// The managers that are there from the start.
#include "io/aioMgr.h"

const AIOMgrInterface* const gAIOMgrs[] = {&gSimpleAIOMgr, nullptr};
