// Identifiers of 16 bytes, and that of the host.
#pragma once

extern "C" {

// The identity of this host, as a new text.
char* UUID_GetHostUUID();
}
