// Virtual volumes that move: to another host, or with their array to another site.
#pragma once

#include <cstdint>

#include "plox/ploxLibTask.h"

struct PloxLibFailoverMapEntry {
    const char* sourceId;  // before the failover
    const char* targetId;
    PloxLibError result;  // set when the call succeeds
};

extern "C" {

// --- The host through which volumes are bound. The change is prepared, and then completed or
// cancelled. Results are new, one for each volume.

// A task (plox/ploxLibTask.h).
PloxLibError PloxLib_PrepareForBindingChange(const char* containerId, const char* const* ploxIds,
                                             uint32_t count, const char* destinationHostId,
                                             PloxLibTaskParams* params);
PloxLibError PloxLib_CancelBindingChange(const char* containerId, const char* const* ploxIds,
                                         uint32_t count, PloxLibBatchResult** result);
PloxLibError PloxLib_BindingChangeComplete(const char* containerId, const char* const* ploxIds,
                                           uint32_t count, PloxLibBatchResult** result);

// --- After a failover

// Brings the metadata of the volumes into line with their new ids.
PloxLibError PloxLib_FailoverFixMetadata(const char* containerId, uint32_t count,
                                         PloxLibFailoverMapEntry* entries);
// Deals with namespaces that the container now has twice.
PloxLibError PloxLib_ResolveDuplicateNSForSC(const char* containerId, uint32_t count,
                                             PloxLibFailoverMapEntry* entries);

// What volumes keep of their last failover: three texts in one. The new text is also returned.
char* PloxLib_EncodeLastFailoverInfo(const char* first, const char* second, const char* third,
                                     char** info);
// Each result may be NULL. 1 for a text of another form.
int32_t PloxLib_DecodeLastFailoverInfo(const char* info, char** first, char** second, char** third);
}
