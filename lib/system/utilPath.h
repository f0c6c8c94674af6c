// Names of files that belong to another file.
#pragma once

extern "C" {

// A new path, freed by the caller, in the folder of `source` unless `name` is absolute. Without a
// name the file is called like the source, with the extension in place of its own; a name gets the
// extension added. NULL without a source, or with neither name nor extension.
char* Util_DeriveFileName(const char* source, const char* name, const char* extension);
}
