// Starting tasks of the daemon.
#pragma once

#include "plox/ploxLibIpcInt.h"
#include "plox/ploxLibTask.h"

// BAD_PARAM without a record, else what the operation returns to its caller.
PloxLibError PloxLibExecuteGortTask(const ProtobufCMessage* request, PloxLibTaskParams* params);

template <typename Request>
PloxLibError PloxLibStartTask(const Request& request, PloxLibTaskParams* params) {
    return PloxLibExecuteGortTask(&request.base, params);
}
