// Making paths from other paths and from what the user may write in place of one.
#pragma once

extern "C" {

// A new path, freed by the caller, in the folder of `source` unless `name` is absolute. Without a
// name the file is called like the source, with the extension in place of its own; a name gets the
// extension added. NULL without a source, or with neither name nor extension.
char* Util_DeriveFileName(const char* source, const char* name, const char* extension);

// The path with "~" or "~user" at its start replaced by a home folder and each "$NAME" by that
// environment variable, as a new text. "$PID" and "$USER" are known without being set; any other
// unknown variable is left out. NULL when the path has more than 100 pieces.
char* Util_ExpandString(const char* path);
// The folder that stands for every home folder from now on.
void Util_OverrideHomeDir(const char* path);

// Absolute and without links, a new text. NULL with errno when the path doesn't exist.
char* Util_GetCanonicalPath(const char* path);
// Whether both paths exist and lead to the same place.
bool Util_CanonicalPathsIdentical(const char* a, const char* b);
bool Util_IsAbsolutePath(const char* path);  // FALSE for NULL
}
