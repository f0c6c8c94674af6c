// Audit records for the host: an event with its outcome and named parameters.
#pragma once

#include "platform/log.h"

extern "C" {

// Sends one record. Whatever can't be sent as it is (NULL, text that isn't UTF-8, bad names) is
// left out, and the record then counts as a failure and says so. `parameters`, a list that ends
// with a NULL key, may be NULL.
void ZdrAudit_LogList(const char* eventId, const char* subject, const char* object, bool success,
                      const AuditPair* parameters);
}
